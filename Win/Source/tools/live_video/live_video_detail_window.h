#pragma once

// A small part of the sensor, live and pixel by pixel, with a focus meter and a tone whose pitch rises with
// the sharpness. A click in the live video window opens it. The application owns it.

#include "Win/Source/tools/live_video/focus_meter.h"
#include "Win/Source/tools/live_video/live_video_view.h"
#include "Win/Source/tools/tool_window.h"

class CLiveVideoDetailWindow : public CToolWindow {
public:
    using CToolWindow::CToolWindow;
    // The application's; null while there is none, and while the program quits.
    static CLiveVideoDetailWindow* Get();

    // Around that point of the sensor.
    void ShowDetail(CPoint sensor);
    void HideDetail();
    // For idle time: one step of the transfer.
    void UpdateFocus();

    bool OnInitDialog() override;
    void OnCancel() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void PlaceBesideOverview();
    void OnToneClicked();
    void OnCloseCommand() { PostMessage(WM_CLOSE); }

    CLiveVideoView m_view;
    CFocusMeter m_meter;
    CXPStyleButtonST m_toneButton;
    bool m_wasShown = false;
};
