#pragma once

// A film scanner's calibrations from the first question to the result, in the image data's progress window.
// The caller holds the device; `owner` owns the dialogs and boxes.

class CScannerSCSI;
class CWnd;

void RunFocusCalibration(CScannerSCSI& scanner, CWnd* owner);
// Finds the sensor's faulty pixels, or goes back to the factory's list of them.
void RunCCDCalibration(CScannerSCSI& scanner, CWnd* owner);
// For prints: all formats and takes, or one of each.
void RunExternalWhiteCalibration(CScannerSCSI& scanner, CWnd* owner);
void RunSelectiveWhiteCalibration(CScannerSCSI& scanner, CWnd* owner);
