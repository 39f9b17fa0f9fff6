#pragma once

// The commands that open the service windows. Each runs as the form's service command, and so does nothing
// while another one runs.

class CPreviewWindow;

void OpenCCDCalibration(CPreviewWindow& form);
void OpenScannerMonitor(CPreviewWindow& form);
void OpenMotorPositions(CPreviewWindow& form);
void OpenServicePositions(CPreviewWindow& form);
void OpenScannerInfo(CPreviewWindow& form);

// The Setup command with Shift and Ctrl held: a scanner's motor positions, or in service mode a camera's
// debug sheet.
void RunSetupServiceCommand();
