/*
 * Fits the capture controller to the desktop program: it creates the objects that the base class
 * asks for, writes JPEG files and passes requests on to the windows. Construction sets up memory,
 * the progress display and the task servers, and the destructor shuts the flow down. Requests to
 * the windows go through the callbacks in m_windows, which is const and so stays as it was given.
 * Notifications use Tell, which drops them when the callback is empty or the application is
 * quitting, while calls that return something test the callback themselves.
 */
#include "Win/Source/framework/capture/capture_flow_pc.h"

#include "Win/Cross/Source/capture/active_capture_pc.h"
#include "Win/Cross/Source/capture/jpeg_conversion.h"
#include "Win/Cross/Source/capture/progress_in_preview_pc.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/imaging/full_image_reader_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/system/system_version.h"
#include "Win/Cross/Source/threads/task_manager_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/view/preview_line_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/image/raster_image.h"

namespace {

constexpr std::int32_t kPresetPromptText = 44128;
constexpr std::int32_t kCreateText = 44129;
constexpr std::int32_t kUntitledText = 41548;

// For callbacks without a result. The arguments are taken by value, so a file spec given by
// reference is copied here.
template <class Callback, class... Arguments>
void Tell(const Callback& window, Arguments... arguments) {
    if (window && !IsAppQuitting()) window(arguments...);
}

}  // namespace

CCaptureFlowPC::CCaptureFlowPC(CaptureFlowParts parts, CaptureWindows windows)
    : CCaptureFlow(std::move(parts)), m_windows(std::move(windows)) {
    // Running out of memory here is reported and construction goes on without the large copy;
    // other exceptions leave the constructor.
    try {
        if (!IsWindows9x()) AllocateLargeCopy();
    } catch (const std::bad_alloc&) {
        ReportCurrentException(__FILE__, __LINE__);
    }
    SetPreviewProgress(
        std::make_unique<CProgressInPreviewPC>(m_windows.showProgress, m_windows.serveFreeWindows));
    SetUpTasks();
}

// Shutdown runs here because m_windows and this class's overrides still exist. From the base
// destructor, virtual calls would no longer reach them.
CCaptureFlowPC::~CCaptureFlowPC() {
    Shutdown();
}

void CCaptureFlowPC::SetUpTasks() {
    auto imageData = std::make_unique<CImageDataPC>(std::make_unique<CProgress>());
    imageData->TakeColorManager(std::make_unique<CICMColorManager>());
    // The handle is read once and captured by value, so the job notification uses no CWnd. A
    // window that has no handle yet at this point gets no messages later.
    const HWND taskWindow = m_windows.taskWindow ? m_windows.taskWindow->GetSafeHwnd() : nullptr;
    const auto notifyTaskWindow = [taskWindow] {
        // PostMessage returns without waiting for the window's thread. With a null handle it would
        // post to the calling thread's own queue, hence the test.
        if (taskWindow) PostMessage(taskWindow, kMessageTaskDone);
    };
    RegisterTaskServers(std::make_unique<CTaskManagerPC>(notifyTaskWindow), std::move(imageData));
}

// Needs a connected camera, since GetCamera() is dereferenced for the new capture.
std::unique_ptr<CActiveCapture> CCaptureFlowPC::CreateActiveCapture(std::int32_t id, const CFileSpec& target,
                                                                    CaptureKind kind, bool fileExists) {
    return std::make_unique<CActiveCapturePC>(id, *GetCamera(), target, kind, fileExists);
}

std::unique_ptr<CFullImageReader> CCaptureFlowPC::CreateFullImageReader(const CFileSpec& file,
                                                                        std::int64_t pixelBudget,
                                                                        std::uint16_t* output) {
    return std::make_unique<CFullImageReaderPC>(std::make_unique<CRawImageFile>(file), pixelBudget, output);
}

// --- Files ---

bool CCaptureFlowPC::FileExists(const CFileSpec& file) {
    return file.GetFullPath().empty() || FileOrFolderExists(file.GetFullPath());
}

// The stored spec changes only after the move has succeeded, so a failed rename leaves the current
// image under its old name. An empty or unchanged path counts as success and touches nothing.
std::uint32_t CCaptureFlowPC::RenameCurrentImage(const CString& newPath) {
    CFileSpec file = GetCurrentImageSpec();
    if (newPath.IsEmpty() || newPath == file.GetFullPath().c_str()) return 0;
    WaitIfCapturing(file);
    if (!MoveFile(file.GetFullPath(), newPath)) {
        // Read before the message is shown, because showing a window can change the thread's last
        // error.
        const std::uint32_t error = GetLastError();
        ShowSystemErrorMessage();
        // Zero means success to the caller, so a failure without an error number is returned as
        // access denied.
        return error != 0 ? error : ERROR_ACCESS_DENIED;
    }
    SetFileSpecFromPath(file, newPath);
    SetCurrentImageSpec(file);
    return 0;
}

bool CCaptureFlowPC::ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg,
                                       const JpegOptions& options) {
    // The leading :: picks the free function; without it this method would call itself.
    return ::ConvertTIFFToJPEG(tiff, jpeg, options);
}

bool CCaptureFlowPC::SavePreviewAsJpeg(CRawImageFile& file, const CImageSetting* setting, PreviewImage image,
                                       const CFileSpec& target, const JpegOptions& options) {
    std::vector<std::uint8_t> profile;
    // A manager of another class gives null here. The pixels are then written unconverted and
    // without a profile, as they are when the setting is null or doesn't ask for embedding.
    auto* colors = dynamic_cast<CColorManager*>(GetImageData().GetColorManager());
    if (colors && setting && setting->GetCorrection()->GetEmbedProfile()) {
        profile = ConvertToSRGB(image.rgb, *setting->GetCorrection(), *colors);
    }
    // The samples are moved out of the image, so the conversion above has to come first.
    ImagePixels pixels{.width = image.width,
                       .height = image.height,
                       .samples = std::move(image.rgb),
                       .profile = std::move(profile)};
    CIPTCHandler& texts = file.GetIPTCHandler();
    if (texts.GetCount() > 0) pixels.resources = texts.MakeImageResource();
    return MakeJPEG(target, std::move(pixels), options);
}

// True means that the request was handed on, not that an editor has opened the file.
bool CCaptureFlowPC::OpenInEditor(const CFileSpec& file, bool force) {
    if (!m_windows.openInExternalEditor || file.GetFullPath().empty()) return false;
    m_windows.openInExternalEditor(file.GetFullPath(), force);
    return true;
}

// --- Windows ---

ViewBits CCaptureFlowPC::GetPreviewView(std::int32_t width, std::int32_t height) {
    return m_windows.getPreviewView ? m_windows.getPreviewView(width, height) : ViewBits();
}

// The callback is handed over as it is, so neither Tell's test for an empty one nor its test for
// quitting applies.
void CCaptureFlowPC::AttachPreviewCallback(CPreviewLineHandler& handler) {
    handler.SetProgressCallback(m_windows.previewLinesRendered);
}

void CCaptureFlowPC::StopPreviewRendering() {
    Tell(m_windows.stopPreviewRendering);
}

std::string CCaptureFlowPC::AskNeutralizationPresetName(const std::string& baseName) {
    // A base name of "Daylight" gives "Neutralization Preset based on Daylight" in English.
    CGetText dialog(GetLocalizedString("Neutralization Preset based on ", kPresetPromptText) + baseName,
                    CWnd::GetForegroundWindow());
    dialog.SetOKText(GetLocalizedString("Create", kCreateText));
    return dialog.AskStdText(GetLocalizedString("Untitled", kUntitledText));
}

// A minimised window needs SW_SHOWNOACTIVATE, which restores it; SW_SHOWNA would show it still
// minimised. Neither activates it.
void CCaptureFlowPC::ShowTaskWindow(bool show) {
    CWnd* window = m_windows.taskWindow;
    if (!window || IsAppQuitting()) return;
    // The keyboard stays where the user is working, who may go on with the next picture by keys.
    window->ShowWindow(!show ? SW_HIDE : window->IsIconic() ? SW_SHOWNOACTIVATE : SW_SHOWNA);
    // Showing a window doesn't undo an earlier disabling, so that takes a call of its own. Hiding
    // leaves the enabled state alone.
    if (show) window->EnableWindow(true);
}

void CCaptureFlowPC::OnTasksChanged() {
    // The argument is evaluated before Tell looks at the callback, so the flag is taken even when
    // no window is told.
    Tell(m_windows.refreshTaskList, GetTaskManager().TakeChangedFlag2());
}

void CCaptureFlowPC::OnSettingListChanged() {
    Tell(m_windows.refreshSetupList);
}

void CCaptureFlowPC::OnNeutralizationPresetsChanged() {
    Tell(m_windows.neutralizationPresetsChanged);
}

void CCaptureFlowPC::RefreshDetailViews() {
    Tell(m_windows.refreshDetailViews);
}

void CCaptureFlowPC::ShowFileInPreview(const CFileSpec& file) {
    Tell(m_windows.displayImageFile, file);
}
