#pragma once

// The small topmost window that works a slide show. The show owns it; it keeps its place and its interval
// from one show to the next.

#include "Win/Source/framework/controls/my_tool_tip_ctrl.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "platform/window/controls/scroll_bar.h"

class CSlideShow;

class CSlideShowController : public CThemeDialog {
public:
    // Makes the window, hidden.
    CSlideShowController(CSlideShow& show, CWnd* parent);

    void Show();
    // In seconds.
    int GetInterval() const { return m_interval.GetPos(); }
    // The index counts from 0.
    void ShowPosition(std::int32_t index, std::int32_t count);

    bool OnInitDialog() override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnOK() override {}
    void OnCancel() override { OnStop(); }
    void OnClose() override { OnStop(); }
    void OnHScroll(UINT code, UINT position, CWnd* slider) override;

private:
    void OnStart();
    void OnPause();
    void OnStep(UINT button);
    void OnStop();
    void ShowPlaying(bool playing);

    CSlideShow& m_show;
    CSliderCtrl m_interval;
    CMyToolTipCtrl m_toolTip;
};
