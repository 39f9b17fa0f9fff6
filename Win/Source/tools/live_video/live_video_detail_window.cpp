/*
 * Runs the window that shows a small part of the sensor with a focus meter and a tone. ShowDetail
 * aims the view at a sensor point and brings the window up; UpdateFocus then fetches the video
 * step by step and hands the value at the marker to the meter and from there to the tone.
 * HideDetail undoes this and tells the overview window. The tone generator is the application's
 * and may be absent, so it is looked up at each use.
 */
#include "Win/Source/tools/live_video/live_video_detail_window.h"

#include "Win/Source/framework/system/tone_generator.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "engine/camera/live_video/back_live_video.h"
#include "platform/window/desktop.h"

namespace {

enum Item : UINT { kMeter = 1001, kView = 1426, kToneButton = 1872 };
constexpr int kIconToneOn = 418;
constexpr int kIconToneOff = 419;

// Null while it is silent.
CToneGenerator* GetPlayingTone() {
    CToneGenerator* tone = GetApp()->GetToneGenerator();
    return tone && tone->IsPlaying() ? tone : nullptr;
}

}  // namespace

CLiveVideoDetailWindow* CLiveVideoDetailWindow::Get() {
    return FindToolWindow<CLiveVideoDetailWindow>(ToolWindowId::LiveVideoDetail);
}

const MessageMap& CLiveVideoDetailWindow::GetMessageMap() const {
    static const MessageMap map(CToolWindow::GetMessageMap(),
                                {
                                    On::Clicked(kToneButton, &CLiveVideoDetailWindow::OnToneClicked),
                                    On::Command(kCommandCloseWindow, &CLiveVideoDetailWindow::OnCloseCommand),
                                });
    return map;
}

bool CLiveVideoDetailWindow::OnInitDialog() {
    const bool result = CToolWindow::OnInitDialog();
    m_view.SubclassDlgItem(kView, this);
    ResizeWindow(&m_view, {CLiveVideoView::kDetailSide, CLiveVideoView::kDetailSide});
    m_meter.SubclassDlgItem(kMeter, this);
    m_toneButton.SubclassDlgItem(kToneButton, this);
    m_toneButton.SetIcon(kIconToneOn, kIconToneOff);
    return result;
}

void CLiveVideoDetailWindow::ShowDetail(CPoint sensor) {
    m_view.CentreOn(sensor);
    // The button follows the generator, whose state may differ from what the button last showed.
    m_toneButton.SetCheck(GetPlayingTone() != nullptr);
    m_toneButton.EnableWindow(GetApp()->GetToneGenerator() && CWaveOut::HasDevice());
    // Until the user has placed them, both live windows stand in the middle of the screen.
    const bool coversOverview =
        CLiveVideoWindow::Get()->GetWindowRect().PtInRect(GetWindowRect().CenterPoint());
    // The exchange stands first, so the flag is set at the first showing even if the windows do
    // not overlap. Later showings leave the window where it is.
    if (!std::exchange(m_wasShown, true) && coversOverview) PlaceBesideOverview();
    EnableWindow();
    ShowWindow(SW_SHOW);
    BringWindowToTop();
    SetForegroundWindow();
}

void CLiveVideoDetailWindow::PlaceBesideOverview() {
    constexpr int gap = 8;
    const CRect overview = CLiveVideoWindow::Get()->GetWindowRect();
    CRect place(CPoint(overview.right + gap, overview.top), GetWindowRect().Size());
    MoveRectInside(MonitorFromRect(overview).workArea, place);
    MoveWindowTo(this, place.TopLeft());
}

void CLiveVideoDetailWindow::HideDetail() {
    if (CToneGenerator* tone = GetPlayingTone()) tone->ToneOnOff(this, false);
    m_view.Close();
    ShowWindow(SW_HIDE);
    // When the overview itself is closing, it has cleared its live flag before it calls this, so
    // OnDetailHidden does not bring it to the front again.
    if (CLiveVideoWindow* overview = CLiveVideoWindow::Get()) overview->OnDetailHidden();
}

// The close box ends here too.
void CLiveVideoDetailWindow::OnCancel() {
    HideDetail();
    CToolWindow::OnCancel();
}

void CLiveVideoDetailWindow::UpdateFocus() {
    // False is the usual result while a frame is still incomplete; meter and tone then keep their
    // last value. True also proves that there is a camera for the lines below.
    if (!m_view.FetchFrame()) return;
    const CPoint point = m_view.GetMarkerSensorPosition();
    m_meter.SetValue(GetLiveCamera()->GetLiveVideo().GetLiveValueAt(point.x, point.y));
    // The tone gets the value back from the meter, which has clamped it to 0..1.
    if (CToneGenerator* tone = GetPlayingTone()) tone->SetInput(tone->InputFromFraction(m_meter.GetValue()));
}

void CLiveVideoDetailWindow::OnToneClicked() {
    CToneGenerator* tone = GetApp()->GetToneGenerator();
    const bool wanted = m_toneButton.GetCheck() == BST_CHECKED;
    if (tone && tone->IsPlaying() != wanted) tone->ToneOnOff(this, wanted);
}
