#pragma once

// The Image menu, which works on the capture that the preview shows. While a browser window is active, that
// window takes these commands for its selection.

class CPreviewWindow;

bool ShowsRawFile(CPreviewWindow& form);
bool ShowsListedFile(CPreviewWindow& form);
bool ShowsCameraCapture(CPreviewWindow& form);
bool CanProcess(CPreviewWindow& form);
bool CanUnprocess(CPreviewWindow& form);

void OnProperties(CPreviewWindow& form);
void OnModify(CPreviewWindow& form);
void OnApprove(CPreviewWindow& form);
void OnCreatePreset(CPreviewWindow& form);
void OnProcess(CPreviewWindow& form);
void OnUnprocess(CPreviewWindow& form);
