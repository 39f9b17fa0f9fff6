/*
 * Looks up the preview window, the image and their parts through the application at each call and
 * keeps no pointers, so a caller gets null as soon as a link of the chain is gone. The one piece
 * of state is the flag for a running remote request, which silences the message boxes and failure
 * reports here. Around these stand helpers that report failures, copy settings through a memory
 * stream, and translate between output modes and combo entries.
 */
#include "Win/Source/preview/form_access.h"

#include <algorithm>
#include <array>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/preview/form_codes.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/keyed_settings.h"
#include "platform/base/file_system.h"
#include "platform/window/user_beside_work.h"

namespace {

// Nothing here resets it by itself. Whoever sets it must clear it on every way out, or the boxes
// stay silent afterwards.
bool g_bRemoteRequestRunning = false;

// The order has to match the entries of the mode combo, since both conversions at the end use the
// position as the index. kModeRGB stands first and is also the fallback in both directions.
constexpr std::array kModeComboOrder{kModeRGB, kModeRGB16, kModeGray, kModeGray16, kModeLineArt, kModeCMYK};

// Takes the profile by value, so the caller's own spec keeps its location.
CFileSpec WithoutLocation(CFileSpec profile) {
    profile.SetVRefNum(0);
    profile.SetParID(0);
    return profile;
}

}  // namespace

CPreviewWindow* GetMainPreviewWindow() {
    // While the program quits this gives null even though the application still exists.
    // GetImageData has no such test and can still give the image then.
    return GetApp() && !IsAppQuitting() ? GetApp()->GetPreviewWindow() : nullptr;
}

CPreview* GetPreview() {
    const CPreviewWindow* window = GetMainPreviewWindow();
    return window ? window->GetPreview() : nullptr;
}

CImageDataPC* GetImageData() {
    return GetApp() ? GetApp()->GetImageData() : nullptr;
}

CImageDescription* GetImageDescription() {
    return GetImageData() ? GetImageData()->GetDescription() : nullptr;
}

CImageCorrection* GetImageCorrection() {
    return GetImageData() ? GetImageData()->GetCorrection() : nullptr;
}

CScannerSCSI* GetDeviceScanner() {
    // The cast gives null as well when the scanner in that place is of another class.
    return GetImageData() ? dynamic_cast<CScannerSCSI*>(GetImageData()->GetScanner(kSourceScanner)) : nullptr;
}

FrameId GetCurrentFrameNumber() {
    return GetImageDescription() ? GetImageDescription()->GetFrame() : kNoFrame;
}

bool IsTiffSourceActive() {
    CImageData* image = GetImageData();
    // The active source is tested for null first; otherwise two missing scanners would compare
    // equal and count as a file.
    return image && image->GetActiveSource() && image->GetActiveSource() == image->GetScanner(kSourceFile);
}

bool IsRemoteRequestRunning() {
    return g_bRemoteRequestRunning;
}

void SetRemoteRequestRunning(bool running) {
    g_bRemoteRequestRunning = running;
}

void ResumeRemoteEvents() {
    if (CMainFrame* frame = GetApp() ? GetApp()->GetMainFrame() : nullptr) frame->ResumeRemoteEvents();
}

void ShowNoticesSoon() {
    // Posting only queues the message, so the caller finishes its work before the notices come up.
    if (CPreviewWindow* form = GetMainPreviewWindow()) form->PostMessage(kMessageShowNotices);
}

void ShowFormMessage(const char* text) {
    CPreviewWindow* form = GetMainPreviewWindow();
    // During a remote request the text is dropped, not kept for later.
    if (form && !IsRemoteRequestRunning()) ShowMessageBoxEx(text, -1, nullptr, MB_OK, form);
}

void ReportNotLoaded(const CFileSpec& file, const CString& reason) {
    CString text = GetLocalizedString("Failed loading image %1!", 41755);
    text.Replace("%1", file.GetFullPath().c_str());
    // The disk is asked only when the caller gave no reason, so a given reason is never replaced.
    // Without a reason and with the file present, the box shows the first line alone.
    const bool isMissing = reason.IsEmpty() && !FileOrFolderExists(file.GetFullPath());
    CString why = reason;
    if (isMissing) why = GetLocalizedString("There is no such file.", 62212);
    ShowFormMessage(why.IsEmpty() ? text : text + "\n" + why);
}

void EndShownProgress() {
    if (IsAppQuitting() || !GetImageData()) return;
    auto* progress = dynamic_cast<CProgressPC*>(GetImageData()->GetProgress());
    // The window handle is tested before the visibility, as a progress object may exist without a
    // window.
    if (progress && progress->m_hWnd && progress->IsWindowVisible()) progress->End();
}

void ReportCommandFailure(const char* sourceFile, int line) {
    // The progress ends in a remote request too; only the report is left out then.
    EndShownProgress();
    if (!IsRemoteRequestRunning()) ReportCurrentException(sourceFile, line);
}

bool IsTypingBesideMainWindow() {
    const std::optional<UserPress> press = GetLastPress();
    // Both must hold: the last press was typing, and another window than the main one is active.
    // Without a recorded press the answer is no.
    return press && press->isTyping && CWnd::GetActiveWindow() != AfxGetMainWnd();
}

void SetMainStatusText(std::int32_t stringId) {
    if (CMainFrame* frame = GetApp() ? GetApp()->GetMainFrame() : nullptr)
        frame->SetStatusText(CSbEx::kMessagePane, stringId == 0 ? "" : GetLocalizedString("", stringId));
}

CString GetMainWindowText() {
    const CWnd* window = AfxGetMainWnd();
    return window ? window->GetWindowText() : CString();
}

void CopyImageSetting(const CImageCorrection* sourceCorrection, const CImageDescription* sourceDescription,
                      CImageDescription* targetDescription, CImageCorrection* targetCorrection) {
    if (!sourceCorrection || !sourceDescription || !targetDescription || !targetCorrection) return;
    try {
        // The settings travel in their stored form, so only what the key coder writes reaches the
        // targets. A failure is reported here and not passed on, and the targets may then be
        // filled in part.
        CStreamMemory stream;
        WriteSettingsToKeyCoder(sourceCorrection, &stream, sourceDescription);
        // Writing leaves the position at the end, where the reader would find nothing.
        stream.Seek(0);
        ReadSettingsFromKeyCoder(&stream, targetCorrection, targetDescription);
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
}

void ClearProfileLocations(CImageCorrection& correction) {
    correction.SetInputProfile(WithoutLocation(correction.GetInputProfile()));
    correction.SetRGBProfile(WithoutLocation(correction.GetRGBProfile()));
    correction.SetCMYKProfile(WithoutLocation(correction.GetCMYKProfile()));
    correction.SetGrayProfile(WithoutLocation(correction.GetGrayProfile()));
}

// kModeGray16 gives 3. A mode that the combo doesn't list gives 0, so on the way back it becomes
// kModeRGB.
int OutputTypeToModeIndex(OutputMode type) {
    const auto found = std::ranges::find(kModeComboOrder, type);
    return found == kModeComboOrder.end() ? 0 : static_cast<int>(found - kModeComboOrder.begin());
}

OutputMode ModeIndexToOutputType(int index) {
    // The index -1 of a combo without a selection gives kModeRGB, like one past the end.
    return index >= 0 && index < std::ssize(kModeComboOrder) ? kModeComboOrder[index] : kModeRGB;
}
