#pragma once

// What the form tells the windows beside it, and asks of them. A window that does not exist is told nothing.

#include <cstdint>

class CFileSpec;
class CThumbnailHandler;
class CWnd;
struct CaptureDestination;
struct CaptureWindows;

namespace Companions {

// --- Tool windows ---

void SetHistogramPickers(bool cameraMode);
void CloseLiveVideo();
void ResetDetailViews();
void ReprocessDetailViews();
void InvalidateTextureWindow();
void OnCameraGainChanged();
// True when the colour information window was open.
bool CloseColorInfoWindow();
// What the batch scan window offers depends on the holder and on what is shown.
void UpdateBatchSource();
// What the batch scan window and the one for scans into raw files offer depends on the scanner.
void FollowScanner();
// The window for scans into raw files offers the picture's crop. It must show so before the click that
// activates it, which may be the one on Scan.
void FollowImage();
// Adds the task window, the detail views and the menus of neutralizations.
void ConnectCaptureFlow(CaptureWindows& windows);

// --- For the form's controls ---

// The image's settings were replaced: by a setup, an undo step or a file.
void OnImageSettingChanged();
void OnNeutralizationPickerChosen();
void FollowDeviceMode(bool cameraImage, bool cameraDevice);

// --- The browser's windows. Their models are told directly. ---

// Gives the viewers the form's model and capture controller, or takes both away.
void ConnectBrowser(bool connect);
void ScrollBrowserTo(const CFileSpec& file);
bool DoesBrowserKeepSelection();
// So that what is typed next takes its place.
void SelectUntouchedName();
// The folder and the name of the next captures.
CaptureDestination GetDestination();
// How many images a step up or down passes.
std::int32_t GetBrowserColumnCount();
// The model of the images inside a camera back; null without its window.
CThumbnailHandler* GetImportHandler();
// After the form's model has changed; `sender` is the window that has asked for it, or null.
void RefreshBrowserLists(const CWnd* sender);
void ClosePropertyWindows();

}  // namespace Companions
