// The row of controls above the live picture.

#include <cmath>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/controls/view_options.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/tools/exposure/exposure_values.h"
#include "Win/Source/tools/live_video/live_video_items.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "platform/window/controls/notifications.h"

using namespace LiveVideoItem;

namespace {

// Control and icon.
constexpr std::pair<UINT, int> kButtonIcons[] = {
    {kDetailMode, 319}, {kPickMode, 318}, {kGreyPicture, 354}, {kGrid, 320}, {kOverlay, 481}};
// Both level sliders run from 0 to this, and it is the scale between their positions and
// fractions: 0.5 stands at 50.
constexpr int kHighestLevel = 100;

// The pictures of bank backs level themselves.
bool HasLevels() {
    // Also false while there is no live camera, so a handler that has asked this may use
    // GetLiveCamera() without a further check.
    return GetLiveCamera() && GetLiveCamera()->GetProtocol()->GetBackType() != BackType::kBank;
}

}  // namespace

const MessageMap& CLiveVideoWindow::GetMessageMap() const {
    using Window = CLiveVideoWindow;
    static const MessageMap map(CToolWindow::GetMessageMap(),
                                {
                                    On::Clicked(kPickMode, &Window::OnPickMode),
                                    On::Clicked(kDetailMode, &Window::OnDetailMode),
                                    On::Clicked(kGreyPicture, &Window::OnGreyPicture),
                                    On::Clicked(kGrid, &Window::OnGrid),
                                    On::Clicked(kOverlay, &Window::OnOverlay),
                                    On::Clicked(kAutoLevels, &Window::OnAutoLevels),
                                    On::Control(CBN_SELCHANGE, kAperture, &Window::OnApertureChanged),
                                    On::Notify(NM_RELEASEDCAPTURE, kContrast, &Window::OnLevelReleased),
                                    On::Notify(NM_RELEASEDCAPTURE, kLight, &Window::OnLevelReleased),
                                    On::Message(kMessageSliderReleased, &Window::OnOpacityReleased),
                                    On::Command(kCommandCloseWindow, &Window::OnCloseCommand),
                                });
    return map;
}

void CLiveVideoWindow::AttachControls() {
    m_view.SubclassDlgItem(kView, this);
    // The loop runs over m_buttons but reads kButtonIcons by the same index, so the table needs at
    // least as many rows as the array has buttons. Both have five.
    for (std::size_t index = 0; index < m_buttons.size(); ++index) {
        m_buttons[index].SubclassDlgItem(kButtonIcons[index].first, this);
        m_buttons[index].SetIcon(kButtonIcons[index].second);
        m_buttons[index].SetTooltipText(m_buttons[index].GetWindowText());
    }
    m_opacity.SubclassDlgItem(kOpacity, this);
    // OnOpacityReleased casts the position to a byte, so the range must not go beyond 255.
    m_opacity.SetRange(0, 255);
    m_aperture.SubclassDlgItem(kAperture, this);
    for (const UINT id : {kLight, kContrast}) {
        DlgItemGetAs<CSliderCtrl>(this, id)->SetRange(0, kHighestLevel);
        DlgItemSetSliderPos(this, id, kHighestLevel / 2);
    }
}

void CLiveVideoWindow::InitControls(CCamera& camera) {
    FillApertureList(camera);
    // Only the first showing ticks automatic levels; later ones keep the user's last choice. The
    // tick has to come before UpdateLevelControls, which reads it to enable or disable the
    // sliders.
    if (!std::exchange(m_wasShown, true)) DlgItemSetCheck(this, kAutoLevels, true);
    UpdateLevelControls();
    UpdateOverlayControls();
    SetPickMode(false);
}

// --- What the mouse does, and what lies over the picture ---

void CLiveVideoWindow::SetPickMode(bool picks) {
    DlgItemSetCheck(this, kPickMode, picks);
    DlgItemSetCheck(this, kDetailMode, !picks);
    m_view.SetPickMode(picks);
}

void CLiveVideoWindow::OnPickMode() {
    SetPickMode(DlgItemGetCheck(this, kPickMode));
}

void CLiveVideoWindow::OnDetailMode() {
    // Reads its own button after the click and passes on the opposite, so releasing the pressed
    // button of the pair presses the other one.
    SetPickMode(!DlgItemGetCheck(this, kDetailMode));
}

void CLiveVideoWindow::OnGreyPicture() {
    CLiveVideoView::SetGreyPicture(DlgItemGetCheck(this, kGreyPicture));
}

void CLiveVideoWindow::OnGrid() {
    const bool options = AreOptionsWanted();
    // With options wanted the grid stays as it is, otherwise it flips: shown with options stays
    // shown, shown without them becomes hidden, hidden without them becomes shown. The button is
    // then set to match, whatever the click did to it.
    const bool shown = m_view.IsGridShown() == options;
    DlgItemSetCheck(this, kGrid, shown);
    if (options) EditGridOptions(*this, m_view.GetUnitSize());
    m_view.ShowGrid(shown);
}

void CLiveVideoWindow::OnOverlay() {
    static CString extension = "jpg";
    const bool options = AreOptionsWanted();
    if (!options) m_view.ShowOverlay(!m_view.IsOverlayShown());
    // Needed in both cases: when the click only asks for the options the overlay has not changed,
    // and the button must still say so.
    UpdateOverlayControls();
    if (options)
        ChooseOverlayImage(*this, extension,
                           [this](const CString& path) { return m_view.LoadOverlay(path, true); });
}

void CLiveVideoWindow::UpdateOverlayControls() {
    DlgItemSetCheck(this, kOverlay, m_view.IsOverlayShown());
    m_opacity.SetPos(m_view.GetOverlayOpacity());
    DlgItemShow(this, kOpacity, m_view.IsOverlayShown());
}

LRESULT CLiveVideoWindow::OnOpacityReleased(WPARAM wParam, LPARAM lParam) {
    m_view.SetOverlayOpacity(static_cast<std::uint8_t>(m_opacity.GetPos()));
    return 0;
}

// --- The aperture. The list holds all codes, so an item's position is its code. ---

void CLiveVideoWindow::FillApertureList(CCamera& camera) {
    const bool isDriven = camera.BodyHasApertureControl();
    // Without limits no item is disabled. That happens when the body gives no settings, and when
    // it has no aperture control, but then the whole box is disabled below.
    const std::optional<CCamera::BodyLimits> limits = isDriven ? camera.GetBodySettings() : std::nullopt;
    m_aperture.ResetContent();
    for (const ExposureValue& value : GetApertureValues()) {
        // Codes outside the body's limits are disabled, not left out: a missing item would shift
        // the positions after it.
        const int index = m_aperture.AddString(value.text);
        if (limits && (value.code < limits->lowestAperture || value.code > limits->highestAperture))
            m_aperture.DisableItem(index);
    }
    m_lastAperture = m_aperture.SetCurSel(camera.GetLiveAperture());
    m_aperture.EnableWindow(isDriven);
}

void CLiveVideoWindow::OnApertureChanged() {
    CCamera* camera = GetLiveCamera();
    const int code = m_aperture.GetCurSel();
    // The box already shows the new choice when this runs, so a refused one, or one made without a
    // camera, has to be put back here.
    if (!camera || !m_aperture.IsSelectableItem(code)) {
        m_aperture.SetCurSel(m_lastAperture);
        return;
    }
    camera->SetLiveAperture(code);
    GetApp()->GetPreferences()->SetLiveVideoAperture(code);
    m_lastAperture = code;
}

// --- Light and contrast ---

void CLiveVideoWindow::UpdateLevelControls() {
    const bool byHand = !DlgItemGetCheck(this, kAutoLevels);
    for (const UINT id : {kLevelGroup, kAutoLevels, kLight, kLightLabel, kContrast, kContrastLabel})
        DlgItemShow(this, id, HasLevels());
    for (const UINT id : {kLight, kLightLabel, kContrast, kContrastLabel})
        DlgItemEnable(this, id, byHand);
}

void CLiveVideoWindow::ShowAutomaticLevels() {
    double contrast = 0;
    double light = 0;
    if (!DlgItemGetCheck(this, kAutoLevels) ||
        !GetLiveVideoLevels(GetLiveCamera()->GetLiveVideoSettings(), contrast, light))
        return;
    // The cast cuts off the fraction: 0.256 becomes position 25. Moving a slider from code sends
    // no release notice, so OnLevelReleased does not run and automatic levels stay on.
    DlgItemSetSliderPos(this, kContrast, static_cast<int>(contrast * kHighestLevel));
    DlgItemSetSliderPos(this, kLight, static_cast<int>(light * kHighestLevel));
}

void CLiveVideoWindow::OnAutoLevels() {
    UpdateLevelControls();
    if (!HasLevels()) return;
    CBackLiveVideo& video = GetLiveCamera()->GetLiveVideo();
    // The whole exposure is read, changed and written back, so gain and level keep their values
    // when only the switch changes.
    LiveExposure exposure = video.GetLiveExposure();
    exposure.automatic = DlgItemGetCheck(this, kAutoLevels);
    video.SetNeutralValues(exposure);
}

void CLiveVideoWindow::OnLevelReleased(NMHDR* header, LRESULT* result) {
    const auto id = static_cast<UINT>(header->idFrom);
    if (!HasLevels() || DlgItemGetCheck(this, kAutoLevels)) return;
    CBackLiveVideo& video = GetLiveCamera()->GetLiveVideo();
    LiveExposure exposure = video.GetLiveExposure();
    const int position = DlgItemGetSliderPos(this, id);
    exposure.automatic = false;
    // The gain is 100 to the power of the position's share of the range: position 0 gives 1, 50
    // gives 10 and 100 gives 100. The factor 1.0 forces a floating division; with integers each
    // position below 100 would give a gain of 1. The light level is the position itself.
    if (id == kContrast)
        exposure.gain = std::pow(100.0, 1.0 * position / kHighestLevel);
    else
        exposure.level = position;
    video.SetNeutralValues(exposure);
}
