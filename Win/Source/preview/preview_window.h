#pragma once

#include "platform/window/frames/view.h"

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
    // Answers the state that the image has now.
    bool SetApproved(bool approved) { return false; }
    CameraBackState ReadBackState() const { return {}; }
    // Where the image is shown, on the screen.
    CRect GetPictureRect() const { return GetWindowRect(); }

    // The name of the image, behind that of the program.
    void SetMainWindowTitle(const CString& text);

protected:
    void OnTimer(std::uintptr_t id) override;
};
