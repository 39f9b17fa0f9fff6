#pragma once

// The tool window that sets a camera back's shutter time, aperture and ISO speed, and meters the exposure.
// The values live in the image's description; for their codes see exposure_values.h. The application owns
// it. Main thread only.

#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/tools/exposure/exposure_view.h"
#include "Win/Source/tools/tool_window.h"

class CCamera;

class CExposureWindow : public CToolWindow {
public:
    using CToolWindow::CToolWindow;
    // The application's; null while there is none, and while the program quits.
    static CExposureWindow* Get();

    // Refills the lists for the camera body, and sends the camera what has changed.
    void OnImageChanged() override;
    // From the preview's pixels inside the crop.
    void UpdateExposureMeter();
    bool IsMarkOverexposed() const;
    bool IsCameraControlEnabled() const;

    // --- For remote clients ---

    // What is selected; 0, 0 and 50 when nothing is.
    std::int32_t GetShutterCode() const;
    std::int32_t GetApertureCode() const;
    float GetIso() const;
    // The first two as "code!text".
    std::vector<CString> ListShutterValues() const;
    std::vector<CString> ListApertureValues() const;
    std::vector<CString> ListIsoValues() const;
    // False, and nothing has changed, for a value that the list doesn't offer. Who only tries changes
    // nothing.
    bool SetShutterCode(std::int32_t code, bool tries = false);
    bool SetApertureCode(std::int32_t code, bool tries = false);
    bool SetIso(float iso, bool tries = false);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    // Null unless the current device is a camera back.
    CCamera* GetCamera() const;
    bool IsBackReady() const;
    void RefreshControls();
    bool SelectIso(float iso);
    void OnShutterChanged();
    void OnApertureChanged();
    void OnIsoChanged();
    void OnEnableCameraControl();
    void OnMarkOverexposed();
    void OnCustomWhite();

    // Each item's data is its code, or its ISO speed.
    CThemeComboBox m_shutter;
    CThemeComboBox m_aperture;
    CThemeComboBox m_iso;
    CExposureView m_meter;
};
