#pragma once

#include "Win/Source/preview/undo/camera_neutral_command.h"
#include "Win/Source/tools/tool_kind.h"
#include "platform/window/frames/view.h"

class CCamera;
class CPreview;

// Posted to the preview window: open the file that waits in GetPendingFilePath().
constexpr UINT kMessageOpenPendingFile = 30332;
// Posted to the preview window: the system has another colour profile for the current device.
constexpr UINT kMessageDeviceProfileChanged = 30317;

struct CameraBackState {
    bool controllerIdentified = false;
    bool bodyConnected = false;
};

// The main control form, which fills the main frame. There is one, made by the document template when the
// program starts. Devices and images are not connected to it yet.
class CPreviewWindow : public CFormView {
public:
    CPreviewWindow();
    ~CPreviewWindow() override;

    // Start-up calls it once, when everything else exists.
    void SetupDevices();
    // Runs the application's idle handler, also while a dialog is open.
    void StartTimer();
    void StopTimer();

    bool IsCameraMode() const { return false; }
    bool IsTiffSourceActive() const { return false; }
    // Returns the state that the image has now.
    bool SetApproved(bool approved) { return false; }
    CameraBackState ReadBackState() const { return {}; }
    // Where the image is shown, on the screen.
    CRect GetPictureRect() const { return GetWindowRect(); }

    // The name of the image, after that of the program.
    void SetMainWindowTitle(const CString& text);

    // ---- PENDING(preview): what tool windows and undo commands call; see preview_pending.cpp.

    CPreview* GetPreview() const { return nullptr; }
    bool IsFullScreen() const { return false; }
    // Of the current device; null unless that is a camera back.
    virtual CCamera* GetCurrentCamera() const { return nullptr; }
    // SetToolButtonState for the check state alone, in the form and in the tool bar.
    virtual void CheckToolButton(ToolKind kind, bool checked);
    // With a point (not negative) it measures the gains there, otherwise it applies them. Returns whether the
    // colour chart was found.
    virtual bool SetCameraGain(double x, double y, NeutralGains& gains, NeutralGains& formerGains,
                               bool detectChart);

protected:
    void OnTimer(std::uintptr_t id) override;
};
