#pragma once

// How the rest of the user interface reaches the preview window and the image, and small helpers of the
// form's commands. Main thread only.

#include <cstdint>

#include "engine/imagemodel/image_kinds.h"
#include "platform/base/string.h"

class CFileSpec;
class CImageCorrection;
class CImageDataPC;
class CImageDescription;
class CPreview;
class CPreviewWindow;
class CScannerSCSI;
class CStream;
enum FrameId : std::int32_t;

// Both null while there is none, and while the program quits.
CPreviewWindow* GetMainPreviewWindow();
CPreview* GetPreview();

// The application's; null while there is none.
CImageDataPC* GetImageData();
CImageDescription* GetImageDescription();
CImageCorrection* GetImageCorrection();
CScannerSCSI* GetDeviceScanner();
// -1 while there is no image description.
FrameId GetCurrentFrameNumber();
// The image comes from a file or a camera, not from the film scanner.
bool IsTiffSourceActive();

// While a remote request runs no box may open: it would stop the server.
bool IsRemoteRequestRunning();
void SetRemoteRequestRunning(bool running);
// Lets the remote requests run that had to wait for a command.
void ResumeRemoteEvents();

// A box with an OK button, owned by the form; nothing during a remote request.
void ShowFormMessage(const char* text);
void ReportNotLoaded(const CFileSpec& file, const CString& reason = {});
// Somebody who types a text beside a run would go on in the main window, where a space presses a button.
bool IsTypingBesideMainWindow();
// For CNoticesForLater: as soon as the program is free again.
void ShowNoticesSoon();
// Closes the progress window of the image data, if it is shown.
void EndShownProgress();
// For the catch (...) block of a command: ends the progress and tells the user what was thrown.
void ReportCommandFailure(const char* sourceFile, int line);

// A string of the string table in the status bar's first pane; 0 clears it.
void SetMainStatusText(std::int32_t stringId);
// "Undo restores your changes."
constexpr std::int32_t kUndoBringsChangesText = 62225;
constexpr std::int32_t kUndoTakesBackChangeText = 62239;
CString GetMainWindowText();

// Nothing happens when one of the four is null.
void CopyImageSetting(const CImageCorrection* sourceCorrection, const CImageDescription* sourceDescription,
                      CImageDescription* targetDescription, CImageCorrection* targetCorrection);
// So that the correction's profiles are found by their paths.
void ClearProfileLocations(CImageCorrection& correction);
// The index in the mode combo.
int OutputTypeToModeIndex(OutputMode type);
OutputMode ModeIndexToOutputType(int index);
