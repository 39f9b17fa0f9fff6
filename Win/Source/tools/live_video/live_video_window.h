#pragma once

// The whole sensor of a camera back, live, for framing a shot. While it is open the other tool windows are
// hidden and the program drives the camera body. The application owns it. Main thread only.

#include <array>
#include <optional>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/tools/live_video/live_video_view.h"
#include "Win/Source/tools/tool_window.h"

class CLiveVideoWindow : public CToolWindow, private CLiveVideoView::Owner {
public:
    using CToolWindow::CToolWindow;
    // The application's; null while there is none, and while the program quits.
    static CLiveVideoWindow* Get();
    // The current device is a back that has live video.
    static bool IsPossible();
    // For idle time: the active one of the two live windows moves a block of its picture. False when neither
    // is active.
    static bool StepActiveWindow();

    void ToggleLiveVideo();
    void OnDetailHidden();
    CLiveVideoView& GetView() { return m_view; }

    bool OnInitDialog() override;
    void OnCancel() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;

private:
    void OpenDetail(CPoint sensor) override;
    void UpdateOverlayControls() override;

    void ShowLive(CCamera& camera);
    void EndLive();
    void EnableCameraControl(CCamera& camera);
    void RestoreCameraControl();
    void OnIdleStep();
    // Of the whole window, when the picture has that many units for each pixel.
    CSize GetSizeForScale(int scale) const;
    CSize GetSmallestSize() const;
    void LayoutView(bool fitWindow);
    void OnCloseCommand() { PostMessage(WM_CLOSE); }

    // live_video_window_controls.cpp
    void AttachControls();
    void InitControls(CCamera& camera);
    void FillApertureList(CCamera& camera);
    void UpdateLevelControls();
    void ShowAutomaticLevels();
    void SetPickMode(bool picks);
    void OnPickMode();
    void OnDetailMode();
    void OnGreyPicture();
    void OnGrid();
    void OnOverlay();
    LRESULT OnOpacityReleased(WPARAM wParam, LPARAM lParam);
    void OnApertureChanged();
    void OnAutoLevels();
    void OnLevelReleased(NMHDR* header, LRESULT* result);

    CLiveVideoView m_view{this};
    std::array<CXPStyleButtonST, 5> m_buttons;
    CNotifySliderCtrl m_opacity;
    CThemeComboBox m_aperture;
    int m_lastAperture = -1;
    // Another tool window may have it, for the next name.
    HWND m_focusBefore = nullptr;
    bool m_isLive = false;
    bool m_wasShown = false;
    // The picture for which the window was last laid out.
    CSize m_pictureSize;
    // From the template: the top of the view, and the width that the controls above it need.
    int m_viewTop = 0;
    int m_controlsWidth = 0;
    // The preference, while it is forced on.
    std::optional<bool> m_formerControlCamera;
};
