/*
 * Moves the preview from image to image, singly or as a full-screen show driven by a timer. Steps
 * by key, index or timer meet in Show(), which refuses to be entered again while one is under way.
 * Play() makes a step and then sets the timer through Resume(), so the interval counts from the
 * end of a step and not from its start. EnterSlideShow() takes the view out of the form and
 * ExitSlideShow() puts it back. The timer belongs to the form, which has to pass its ticks to
 * OnTimer().
 */
#include "Win/Source/preview/slide_show/slide_show.h"

#include <ranges>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/slide_show/slide_show_controller.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"

namespace {

constexpr std::uintptr_t kSlideTimer = 5976;
constexpr int kForwardsIcon = 559;
constexpr int kBackwardsIcon = 2043;

bool IsShowWanted() {
    return IsControlKeyDown() && IsShiftKeyDown();
}

// A window manager forgets who owns a window when the owner is hidden, and would leave it behind the owner
// from then on. It asks again when the window is shown.
void ReshowOwnedWindows(const CWnd& mainWindow) {
    // The list is taken before any window is hidden or shown, so the loop does not run over an
    // order that it changes itself.
    const std::vector<CWnd*> windows = CWnd::GetTopLevelWindows();
    for (CWnd* window : windows | std::views::reverse) {
        CWnd* owner = window ? window->GetOwner() : nullptr;
        if (!owner || owner->GetTopLevelParent() != &mainWindow) continue;
        // A hidden or minimized window is passed over, because the calls below would make a hidden
        // one visible.
        if (!window->IsWindowVisible() || window->IsIconic()) continue;
        window->ShowWindow(SW_HIDE);
        // Shows the window without activating it, so the focus does not wander from one tool
        // window to the next.
        window->ShowWindow(SW_SHOWNA);
    }
}

}  // namespace

CSlideShow::CSlideShow(CPreviewWindow& form) : m_form(form) {}
CSlideShow::~CSlideShow() = default;

// Loading an image keeps the message loop alive; clicks and ticks that come meanwhile are dropped.
bool CSlideShow::Show(std::int32_t index, UINT key, bool carrySettingsOver) {
    if (m_isStepping) return false;
    const ScopedValue stepping(m_isStepping, true);
    // An index of -1 leaves it to StepImage() to step from the current image in the key's
    // direction. During a show the current image may be a new capture, so the place is looked up
    // from the last slide instead.
    if (m_isFullScreen && index == -1) index = FindSlideAfterCapture(key);
    const bool isShown = m_form.StepImage(index, key, carrySettingsOver);
    if (const CCaptureFlowPC* flow = m_form.GetCaptureFlow()) m_slide = flow->GetCurrentImageSpec();
    return isShown;
}

// A capture came onto the screen, and the show goes on where it was. -1 when none came.
std::int32_t CSlideShow::FindSlideAfterCapture(UINT key) const {
    const CThumbnailHandler& list = *m_form.GetThumbnailHandler();
    const std::int32_t slide = list.FindImageIndex(m_slide, ImageList::kVisible);
    // If the last slide has left the visible list, or is still the current image, an ordinary step
    // will do.
    if (slide == CThumbnailHandler::kNoImage || m_form.GetCaptureFlow()->IsCurrentImage(m_slide)) return -1;
    if (key == VK_RIGHT) return slide + 1;
    // Going back from the first slide wraps to the last: with 12 images, slide 0 leads to 11, and
    // slide 5 leads to 4.
    return (slide > 0 ? slide : list.GetImageCount()) - 1;
}

bool CSlideShow::Step(UINT key) {
    return Show(-1, key, IsShiftKeyDown());
}

bool CSlideShow::ShowImageAt(std::int32_t index) {
    return Show(index, 0, false);
}

bool CSlideShow::AskStartSlideShow(bool backwards) {
    if (m_isFullScreen) return false;
    // Once the question has been asked the result is true, even after a No, so that the caller
    // does not step as well. Quitting while the box is open counts the same.
    if (ShowMessageBox(GetLocalizedString("Start slide show ?", 46082), MB_YESNO | MB_ICONINFORMATION, 0,
                       backwards ? kBackwardsIcon : kForwardsIcon) != IDYES ||
        IsAppQuitting())
        return true;
    m_backwards = backwards;
    if (!m_pController) m_pController = std::make_unique<CSlideShowController>(*this, &m_form);
    EnterSlideShow();
    Play();
    return true;
}

void CSlideShow::EnterSlideShow() {
    CPreview& view = *m_form.GetPreview();
    const CRect screen = MonitorFromWindow(&m_form).bounds;
    CToolWindows& tools = GetApp()->GetToolWindows();
    // Remembered so that ExitSlideShow() brings the tools back only if the show has hidden them.
    m_hasHiddenTools = tools.AreToolsShown();
    if (m_hasHiddenTools) tools.ToggleAllTools();
    m_isFullScreen = true;
    // The image on the screen counts as the last slide, so the first step of the show starts from
    // it.
    m_slide = m_form.GetCaptureFlow()->GetCurrentImageSpec();
    // As a child of the form the view would vanish with the main window, so it is detached before
    // that is hidden.
    view.SetParent(nullptr);
    view.MoveWindow(screen);
    view.ShowWindow(SW_SHOW);
    AfxGetMainWnd()->ShowWindow(SW_HIDE);
    view.FitToPage();
    m_pController->Show();
}

void CSlideShow::ExitSlideShow() {
    // Playing stops even when no show covers the screen. The exchange below then lets a second
    // call return without undoing anything twice.
    Pause();
    if (!std::exchange(m_isFullScreen, false)) return;
    CPreview& view = *m_form.GetPreview();
    AfxGetMainWnd()->ShowWindow(SW_SHOW);
    m_pController->ShowWindow(SW_HIDE);
    view.SetParent(&m_form);
    view.ShowWindow(SW_SHOW);
    // When the application quits, the view is back in its form, but layout, tools and controls are
    // no longer touched.
    if (IsAppQuitting()) return;
    ReshowOwnedWindows(*AfxGetMainWnd());
    CToolWindows& tools = GetApp()->GetToolWindows();
    if (m_hasHiddenTools && !tools.AreToolsShown()) tools.ToggleAllTools();
    m_form.LayoutPreviewView();
    AfxGetMainWnd()->SetForegroundWindow();
    view.SetFocus();
    view.FitToPage();
    m_form.ShowZoomPercent();
    m_form.SetupControlsForDevice(false);
    if (view.HasImage()) view.UpdatePreview(0, false, false);
}

void CSlideShow::Play() {
    // The old timer is stopped first, so that it cannot tick while the next image loads. The flag
    // is set again before the step, so that a pause during it can be noticed.
    Pause();
    m_isPlaying = true;
    Show(-1, m_backwards ? VK_LEFT : VK_RIGHT, false);
    // The user may have paused or ended the show during the step.
    if (m_isPlaying) Resume();
}

void CSlideShow::Resume() {
    if (!m_isFullScreen || IsAppQuitting()) return;
    m_isPlaying = true;
    // Setting a timer whose id is already in use replaces it, so a call during play starts the
    // interval afresh. A setting of 2 gives 2000 ms.
    m_form.SetTimer(kSlideTimer, static_cast<UINT>(m_pController->GetInterval()) * 1000);
    // The show may run on another workspace, while its user writes in another program.
    if (CWnd::GetForegroundWindow()) m_pController->SetForegroundWindow();
}

void CSlideShow::Pause() {
    if (std::exchange(m_isPlaying, false)) m_form.KillTimer(kSlideTimer);
}

bool CSlideShow::OnTimer(std::uintptr_t id) {
    if (id == kSlideTimer) Play();
    return id == kSlideTimer;
}

void CSlideShow::ShowPosition(std::int32_t index, std::int32_t count) {
    if (m_isFullScreen) m_pController->ShowPosition(index, count);
}

// --- The preview window's commands ---

void CPreviewWindow::OnPreviousImage() {
    CSlideShow& show = m_pControls->slideShow;
    // With both keys down the question takes the place of the step. During a show it is not asked,
    // and the image steps as usual.
    if (!IsShowWanted() || !show.AskStartSlideShow(true)) show.Step(VK_LEFT);
}

void CPreviewWindow::OnNextImage() {
    CSlideShow& show = m_pControls->slideShow;
    if (!IsShowWanted() || !show.AskStartSlideShow(false)) show.Step(VK_RIGHT);
}

void CPreviewWindow::ShowImageAt(std::int32_t index) {
    m_pControls->slideShow.ShowImageAt(index);
}

bool CPreviewWindow::IsFullScreen() const {
    return m_pControls->slideShow.IsFullScreen();
}

void CPreviewWindow::ExitSlideShow() {
    m_pControls->slideShow.ExitSlideShow();
}

void CPreviewWindow::ShowSlidePosition(std::int32_t index, std::int32_t count) {
    m_pControls->slideShow.ShowPosition(index, count);
}
