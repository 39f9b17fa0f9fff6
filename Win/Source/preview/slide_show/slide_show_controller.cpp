/*
 * Works a CSlideShow from a small window with buttons, an interval slider and keys. The handlers
 * for start, pause and stepping set the start and pause buttons as a pair and then call the show,
 * which in return reads the interval and reports the position for the title. Creating the window
 * fills it through OnInitDialog(); Show() only brings it up, so the slider keeps its setting.
 * Arrow, escape and quit keys are caught in PreTranslateMessage(), before the dialog can use them
 * to move the focus or close.
 */
#include "Win/Source/preview/slide_show/slide_show_controller.h"

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/slide_show/slide_show.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"

namespace {

constexpr UINT kTemplate = 555;
constexpr UINT kStart = 2139;
constexpr UINT kPause = 2138;
constexpr UINT kPrevious = 32925;
constexpr UINT kNext = 32924;
constexpr UINT kStop = 32927;
constexpr UINT kInterval = 2140;
constexpr int kLongestInterval = 5;
constexpr int kUsualInterval = 2;

constexpr struct {
    UINT id;
    int icon;
    std::int32_t tipId;
    const char* tip;
} kButtons[] = {
    {kStart, 556, 46079, "Start Slide"},       {kPause, 558, 46080, "Pause Slide"},
    {kPrevious, 478, 44140, "Previous image"}, {kNext, 477, 44141, "Next image"},
    {kStop, 557, 46081, "Stop Slide"},
};

}  // namespace

CSlideShowController::CSlideShowController(CSlideShow& show, CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_show(show) {
    // OnInitDialog() runs within this call, so the slider has its range and position before the
    // constructor ends.
    Create(kTemplate, parent);
    // Below the middle of the picture.
    const CRect screen = MonitorFromWindow(parent).workArea;
    const CSize size = GetWindowRect().Size();
    // Centred, with one window height left free below it. In a work area of 1920 by 1040 from the
    // origin, a window of 300 by 100 goes to 810, 840.
    MoveWindowTo(this, {screen.CenterPoint().x - size.cx / 2, screen.bottom - 2 * size.cy});
}

const MessageMap& CSlideShowController::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Clicked(kStart, &CSlideShowController::OnStart),
                                    On::Clicked(kPause, &CSlideShowController::OnPause),
                                    On::Clicked(kPrevious, &CSlideShowController::OnStep),
                                    On::Clicked(kNext, &CSlideShowController::OnStep),
                                    On::Clicked(kStop, &CSlideShowController::OnStop),
                                });
    return map;
}

bool CSlideShowController::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    m_toolTip.Create(this);
    for (const auto& button : kButtons) {
        ThemeButton(button.id)->SetIcon(button.icon);
        m_toolTip.AddWindowTool(GetDlgItem(button.id), GetLocalizedString(button.tip, button.tipId));
    }
    m_interval.SubclassDlgItem(kInterval, this);
    m_interval.SetRange(1, kLongestInterval);
    m_interval.SetPos(kUsualInterval);
    m_toolTip.AddWindowTool(&m_interval, GetLocalizedString("Set frequency", 45047));
    return true;
}

void CSlideShowController::Show() {
    // The show calls Play() right after this, so the start button is already shown as pressed.
    ShowPlaying(true);
    SetWindowPos(&wndTopMost, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_SHOWWINDOW);
    SetForegroundWindow();
    GetDlgItem(kStart)->SetFocus();
}

void CSlideShowController::ShowPosition(std::int32_t index, std::int32_t count) {
    // Index 0 of 12 reads "#1 of 12".
    SetWindowText(FormatCString("%s #%i of %i", GetLocalizedString("Slide Show", 46083), index + 1, count));
}

void CSlideShowController::ShowPlaying(bool playing) {
    CheckDlgButton(kStart, playing);
    CheckDlgButton(kPause, !playing);
}

void CSlideShowController::OnStart() {
    // Marked before Play(), because a click on pause can arrive while the image loads, and marking
    // afterwards would cover it up.
    ShowPlaying(true);
    m_show.Play();
}

void CSlideShowController::OnPause() {
    ShowPlaying(false);
    m_show.Pause();
}

void CSlideShowController::OnStep(UINT button) {
    // Stepping by button leaves the show paused. The timer is stopped before the step, so no tick
    // can follow it.
    OnPause();
    m_show.Step(button == kPrevious ? VK_LEFT : VK_RIGHT);
    // The show may have ended during the step, and then this window is hidden and must not come
    // forward.
    if (IsWindowVisible()) SetForegroundWindow();
}

void CSlideShowController::OnStop() {
    m_show.ExitSlideShow();
}

void CSlideShowController::OnHScroll(UINT code, UINT position, CWnd* slider) {
    // Restarts the running timer with the new interval. While paused nothing is needed, since the
    // next Resume() reads the slider.
    if (m_show.IsPlaying()) m_show.Resume();
}

bool CSlideShowController::PreTranslateMessage(MSG* message) {
    if (message->message != WM_KEYDOWN || IsAppQuitting()) return CThemeDialog::PreTranslateMessage(message);
    const WPARAM key = message->wParam;
    if (key == VK_LEFT || key == VK_RIGHT) {
        // Unlike the buttons, an arrow key lets the show play on, even if it was paused. If the
        // show ended during the step, Resume() does nothing.
        OnStep(key == VK_LEFT ? kPrevious : kNext);
        ShowPlaying(true);
        m_show.Resume();
        return true;
    }
    const bool quits = key == 'Q' || (key == VK_F2 && IsControlKeyDown());
    if (key != VK_ESCAPE && !quits) return CThemeDialog::PreTranslateMessage(message);
    // Both commands are posted, so this handler returns before the show ends. Stop is queued ahead
    // of the exit, so the main window is back before the application is told to close.
    PostMessage(WM_COMMAND, kStop);
    if (quits) AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
    return true;
}
