#pragma once

// The capture controller with its threads, dialogs and JPEG files. The preview window makes the one object
// after the camera, the device manager and the browser's model, and deletes it before them.

#include "engine/capture/flow/capture_flow.h"
#include "engine/pipeline/lines/line_settings.h"
#include "engine/pipeline/view/drawn_rows.h"
#include "platform/base/string.h"

class CWnd;

// Posted to the task window when a background job has ended.
constexpr std::uint32_t kMessageTaskDone = 30322;

// What the controller asks of the windows above it. Each may be left empty; all are called on the main
// thread.
struct CaptureWindows {
    // The preview's picture for an image of this size, which is the one before mirroring and rotation.
    std::function<ViewBits(std::int32_t width, std::int32_t height)> getPreviewView;
    RowsDrawn previewLinesRendered;
    // Returns when no worker draws the preview.
    std::function<void()> stopPreviewRendering;
    // In the status bar; a negative fraction clears it.
    std::function<void(const char* label, double fraction)> showProgress;
    // Handles what the user does in the windows that stay free during a capture.
    std::function<void()> serveFreeWindows;
    // Also selects the current file's setting again.
    std::function<void()> refreshSetupList;
    std::function<void()> neutralizationPresetsChanged;
    // Those that are not held.
    std::function<void()> refreshDetailViews;
    std::function<void(const CFileSpec& file)> displayImageFile;
    // Not owned. Its list comes from GetTaskManager().
    CWnd* taskWindow = nullptr;
    std::function<void(bool listChanged)> refreshTaskList;
    std::function<void(const CString& path, bool force)> openInExternalEditor;
    std::string softwareVersion;
};

class CCaptureFlowPC : public CCaptureFlow {
public:
    CCaptureFlowPC(CaptureFlowParts parts, CaptureWindows windows);
    ~CCaptureFlowPC() override;

    // Renames the file, but never over another one. Returns 0, or the system's error number after showing it.
    std::uint32_t RenameCurrentImage(const CString& newPath);
    // True also for an empty path, which is no free name either.
    static bool FileExists(const CFileSpec& file);

    std::string GetSoftwareName() override { return m_windows.softwareVersion; }
    bool ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg, const JpegOptions& options) override;
    bool OpenInEditor(const CFileSpec& file, bool force) override;
    void ShowTaskWindow(bool show) override;
    void OnSettingListChanged() override;
    void OnNeutralizationPresetsChanged() override;
    void RefreshDetailViews() override;
    void ShowFileInPreview(const CFileSpec& file) override;

protected:
    std::string AskNeutralizationPresetName(const std::string& baseName) override;
    std::unique_ptr<CActiveCapture> CreateActiveCapture(std::int32_t id, const CFileSpec& target,
                                                        CaptureKind kind, bool fileExists) override;
    std::unique_ptr<CFullImageReader> CreateFullImageReader(const CFileSpec& file, std::int64_t pixelBudget,
                                                            std::uint16_t* output) override;
    ViewBits GetPreviewView(std::int32_t width, std::int32_t height) override;
    void AttachPreviewCallback(CPreviewLineHandler& handler) override;
    void StopPreviewRendering() override;
    bool SavePreviewAsJpeg(CRawImageFile& file, const CImageSetting* setting, PreviewImage image,
                           const CFileSpec& target, const JpegOptions& options) override;
    void OnTasksChanged() override;

private:
    void SetUpTasks();

    const CaptureWindows m_windows;
};
