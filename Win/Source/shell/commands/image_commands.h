#pragma once

// The Image menu, which works on the capture that the preview shows.
//
// PENDING(browser): while a thumbnail window is active, these commands work on its selection instead.

class CPreviewWindow;

bool ShowsRawFile(CPreviewWindow& form);
bool ShowsCameraCapture(CPreviewWindow& form);
bool CanProcess(CPreviewWindow& form);
bool CanUnprocess(CPreviewWindow& form);

void OnApprove(CPreviewWindow& form);
void OnCreatePreset(CPreviewWindow& form);
void OnProcess(CPreviewWindow& form);
void OnUnprocess(CPreviewWindow& form);
