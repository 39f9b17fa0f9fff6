/*
 * Keeps three things in step: the selected list items, the image's description and the camera. A
 * choice by the user goes from the list to the description and then to the camera. A changed image
 * goes from the description into refilled lists first, and the same handlers then send on what
 * differs. Remote clients select an item and call those handlers too. The window also meters the
 * preview, and takes or removes the back's custom white under a device command.
 */
#include "Win/Source/tools/exposure/exposure_window.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/preserve.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/exposure/custom_white_dialog.h"
#include "Win/Source/tools/exposure/exposure_values.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/pipeline/statistics/picture_histograms.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/static.h"

namespace {

enum Item : UINT {
    kShutterList = 1232,
    kApertureList = 1233,
    kMarkOverexposed = 1235,
    kAdvice = 1236,
    kMeter = 1259,
    kWarningIcon = 1270,
    kIsoList = 1302,
    kCustomWhite = 1993,
    kCustomWhiteActive = 1994,
    kCameraControl = 1999,
};
constexpr int kIconWarning = 171;

constexpr std::int32_t kLowestIso = 50;
constexpr std::int32_t kHighestIso = 400;
// With a smaller value than the first code in exposure_values.cpp, the longest times would drop
// out of the list.
constexpr std::int32_t kLongestShutterCode = 45;
// Of a body that the back cannot drive: no aperture, and every time.
constexpr CCamera::BodyLimits kNoBodyLimits{.highestAperture = 0, .lowestAperture = 34, .lowestShutter = 0};

std::vector<ExposureValue> GetIsoValues() {
    std::vector<ExposureValue> values;
    for (std::int32_t iso = kLowestIso; iso <= kHighestIso; iso *= 2)
        values.push_back({iso, IntToString(iso)});
    return values;
}

// Also with the one in use, if any: it may come from another body.
void Fill(CThemeComboBox& list, const std::vector<ExposureValue>& values, std::int32_t lowest,
          std::int32_t highest, std::optional<std::int32_t> inUse) {
    const CPreserveComboItem selection(&list);
    list.ResetContent();
    for (const ExposureValue& value : values) {
        // An empty inUse equals no code, so that only the range counts then. A code in use that is
        // none of the values is not added either.
        if ((value.code >= lowest && value.code <= highest) || value.code == inUse)
            list.SetItemData(list.AddString(value.text), value.code);
    }
}

std::int32_t GetCode(const CComboBox& list, int index) {
    // No selection is index -1 and reads as code 0, which is also a real code: the shortest time
    // or the widest aperture.
    return index < 0 ? 0 : static_cast<std::int32_t>(list.GetItemData(index));
}

// False, and the selection stays, when the list has no such item.
bool SelectCode(CThemeComboBox& list, std::int32_t code) {
    for (int index = 0; index < list.GetCount(); ++index) {
        if (GetCode(list, index) != code) continue;
        // Setting the selection sends no CBN_SELCHANGE, so whoever calls this has to run the
        // handler itself if the camera is to know.
        list.SetCurSel(index);
        return true;
    }
    return false;
}

// Shows the nearest item for a code that the list lacks. True when the body has to be told of the shown one:
// not for a code that is none of the `values`.
bool ShowCode(CThemeComboBox& list, std::int32_t code, const std::vector<ExposureValue>& values) {
    const int former = list.GetCurSel();
    if (SelectCode(list, code)) return list.GetCurSel() != former;
    // When a body's times end at code 6 and the description asks for 2, item 6 is shown. The
    // result is true even if that item was selected before, since the handler still has to write 6
    // into the description. Between two equally near items the earlier one stays.
    int nearest = 0;
    for (int index = 1; index < list.GetCount(); ++index)
        if (std::abs(GetCode(list, index) - code) < std::abs(GetCode(list, nearest) - code)) nearest = index;
    if (list.GetCount() > 0) list.SetCurSel(nearest);
    return list.GetCount() > 0 && std::ranges::count(values, code, &ExposureValue::code) > 0;
}

void SelectHighest(CThemeComboBox& list, float limit) {
    // Relies on rising items, as the last one within the limit wins: among 50, 100, 200 and 400, a
    // limit of 320 selects 200. Below 50 nothing matches, and the selection stays.
    for (int index = 0; index < list.GetCount(); ++index)
        if (static_cast<float>(GetCode(list, index)) <= limit) list.SetCurSel(index);
}

std::vector<CString> ListValues(const CComboBox& list, bool withCodes) {
    std::vector<CString> values;
    // A disabled list offers nothing, so that remote clients are shown no choice that the setters
    // would refuse.
    for (int index = 0; list.IsWindowEnabled() && index < list.GetCount(); ++index) {
        const CString text = list.GetLBText(index);
        values.push_back(withCodes ? FormatCString("%u!%s", GetCode(list, index), text) : text);
    }
    return values;
}

}  // namespace

CExposureWindow* CExposureWindow::Get() {
    return FindToolWindow<CExposureWindow>(ToolWindowId::Exposure);
}

const MessageMap& CExposureWindow::GetMessageMap() const {
    static const MessageMap map(
        CToolWindow::GetMessageMap(),
        {
            On::Control(CBN_SELCHANGE, kShutterList, &CExposureWindow::OnShutterChanged),
            On::Control(CBN_SELCHANGE, kApertureList, &CExposureWindow::OnApertureChanged),
            On::Control(CBN_SELCHANGE, kIsoList, &CExposureWindow::OnIsoChanged),
            On::Clicked(kMarkOverexposed, &CExposureWindow::OnMarkOverexposed),
            On::Clicked(kCameraControl, &CExposureWindow::OnEnableCameraControl),
            On::Clicked(kCustomWhite, &CExposureWindow::OnCustomWhite),
        });
    return map;
}

bool CExposureWindow::OnInitDialog() {
    const bool result = CToolWindow::OnInitDialog();
    m_shutter.SubclassDlgItem(kShutterList, this);
    m_aperture.SubclassDlgItem(kApertureList, this);
    m_iso.SubclassDlgItem(kIsoList, this);
    m_meter.SubclassDlgItem(kMeter, this);
    DlgItemGetAs<CStatic>(this, kWarningIcon)->SetIcon(LoadIcon(kIconWarning));
    return result;
}

CCamera* CExposureWindow::GetCamera() const {
    return GetMainPreviewWindow() ? GetMainPreviewWindow()->GetCurrentCamera() : nullptr;
}

bool CExposureWindow::IsBackReady() const {
    return GetCamera() && GetMainPreviewWindow()->IsCameraInUse();
}

// --- The lists ---

void CExposureWindow::RefreshControls() {
    CCamera* camera = GetCamera();
    const bool isDriven = camera && camera->BodyHasShutterControl();
    const CCamera::BodyLimits limits =
        isDriven ? camera->GetBodySettings().value_or(kNoBodyLimits) : kNoBodyLimits;
    const CImageDescription& description = *GetImageDescription();
    constexpr std::int32_t fullStop = 3;
    // Without a driven body the short list of full stops is enough, unless the picture has a time
    // between them: code 9 is a full stop, code 10 needs the thirds.
    const bool hasThirds = isDriven || description.GetExposure() % fullStop != 0;
    // A bank back keeps to what its body can do, and another one passes on what it is told.
    const bool keepsLimits = isDriven && camera->GetProtocol()->GetBackType() == BackType::kBank;
    const auto getInUse = [&](std::int32_t code) { return keepsLimits ? std::nullopt : std::optional(code); };
    Fill(m_shutter, GetShutterValues(hasThirds), limits.lowestShutter, kLongestShutterCode,
         getInUse(description.GetExposure()));
    // Without body limits this range runs from 34 to 0 and holds no code, so that at most the
    // aperture in use is listed.
    Fill(m_aperture, GetApertureValues(), limits.lowestAperture, limits.highestAperture,
         getInUse(description.GetAperture()));
    // 50 is passed as the one in use, so it is offered even if the sensitivity limit lies below
    // it, and the list is never empty.
    Fill(m_iso, GetIsoValues(), kLowestIso, camera ? camera->GetSensitivityLimit() : kHighestIso, kLowestIso);

    // An edition back exposes by itself, and doesn't say how.
    const bool exposesItself = camera && camera->GetProtocol()->GetBackType() == BackType::kEdition;
    // Disabling has effects beyond the look: ListValues then returns nothing, the setters refuse
    // new values, and OnImageChanged sends no speed.
    m_shutter.EnableWindow(!exposesItself);
    m_iso.EnableWindow(!exposesItself);

    DlgItemShow(this, kCustomWhiteActive, camera && camera->HasCustomWhite());

    const bool canControl = isDriven && IsBackReady();
    const bool isOn = GetApp()->GetPreferences()->GetControlCamera();
    // The box is cleared while control is impossible, but the preference stays and shows again at
    // a refresh with a driven back that is ready.
    DlgItemSetCheck(this, kCameraControl, canControl && isOn);
    DlgItemEnable(this, kCameraControl, canControl);
    m_aperture.EnableWindow(IsBackReady() && isOn && camera->BodyHasApertureControl());
}

bool CExposureWindow::SelectIso(float iso) {
    // The range is tested before the cast, and a fraction is refused instead of cut off. 320
    // passes these tests but fails in SelectCode, as no item has it.
    return iso >= kLowestIso && iso <= kHighestIso && iso == std::floor(iso) &&
           SelectCode(m_iso, static_cast<std::int32_t>(iso));
}

void CExposureWindow::OnImageChanged() {
    const CImageDescription* description = GetImageDescription();
    if (!description || !GetMainPreviewWindow()) return;
    // The lists have to be refilled first: only then do they hold the items in which ShowCode
    // looks for the new codes.
    RefreshControls();
    const bool hasNewShutter = ShowCode(m_shutter, description->GetExposure(), GetShutterValues(true));
    const bool hasNewAperture = ShowCode(m_aperture, description->GetAperture(), GetApertureValues());
    // A setup may bring one that only another back has.
    if (!SelectIso(description->GetISO())) SelectHighest(m_iso, description->GetISO());

    // This is how the values of a setup or a file reach the camera. The speed is the back's, whatever its
    // body.
    if (!IsBackReady()) return;
    // Both have to agree with the list. For a setup with ISO 320 the list shows 200, and even if
    // the camera is at 200 already, the description still has to be changed.
    const bool hasIso =
        GetCamera()->GetChosenExposureScale() == GetIso() && description->GetISO() == GetIso();
    if (m_iso.IsWindowEnabled() && !hasIso) OnIsoChanged();
    if (!GetCamera()->BodyHasApertureControl()) return;
    if (hasNewShutter) OnShutterChanged();
    if (hasNewAperture && m_aperture.IsWindowEnabled()) OnApertureChanged();
}

// The description is written before the camera is looked for, so a choice is kept with the picture
// also for a device that is no camera back. The other two handlers follow the same order.
void CExposureWindow::OnShutterChanged() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !form->GetCurrentDevice()) return;
    GetImageDescription()->SetExposure(GetShutterCode());
    if (!GetCamera()) return;
    GetCamera()->SetShutterIndex(GetShutterCode());
    form->UpdateSetupChangedIndicator();
}

void CExposureWindow::OnApertureChanged() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !form->GetCurrentDevice()) return;
    GetImageDescription()->SetAperture(GetApertureCode());
    if (!GetCamera()) return;
    GetCamera()->SetAperture(GetApertureCode());
    form->UpdateSetupChangedIndicator();
}

void CExposureWindow::OnIsoChanged() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !form->GetCurrentDevice()) return;
    // GetIso gives at least 50, so an empty selection does not put a speed of 0 into the
    // description or the camera.
    GetImageDescription()->SetISO(GetIso());
    if (!GetCamera()) return;
    GetCamera()->SetExposureScaleAndDisplay(GetIso());
    form->UpdateSetupChangedIndicator();
}

// --- For remote clients, who can choose what the user can ---

std::int32_t CExposureWindow::GetShutterCode() const {
    return GetCode(m_shutter, m_shutter.GetCurSel());
}

std::int32_t CExposureWindow::GetApertureCode() const {
    return GetCode(m_aperture, m_aperture.GetCurSel());
}

float CExposureWindow::GetIso() const {
    return static_cast<float>(std::max(GetCode(m_iso, m_iso.GetCurSel()), kLowestIso));
}

std::vector<CString> CExposureWindow::ListShutterValues() const {
    return ListValues(m_shutter, true);
}

std::vector<CString> CExposureWindow::ListApertureValues() const {
    return ListValues(m_aperture, true);
}

std::vector<CString> CExposureWindow::ListIsoValues() const {
    return ListValues(m_iso, false);
}

// A value that the picture already has succeeds at once, even with a disabled list. Otherwise
// selecting the item is itself the test whether it is offered, so a mere try has to put the former
// selection back.
bool CExposureWindow::SetShutterCode(std::int32_t code, bool tries) {
    CImageDescription* description = GetImageDescription();
    if (description && description->GetExposure() == code) return true;
    const int former = m_shutter.GetCurSel();
    if (!description || !m_shutter.IsWindowEnabled() || !SelectCode(m_shutter, code)) return false;
    if (tries) {
        m_shutter.SetCurSel(former);
        return true;
    }
    // Written here as well, since the handler returns early when there is no preview window or
    // device.
    description->SetExposure(code);
    OnShutterChanged();
    return true;
}

bool CExposureWindow::SetApertureCode(std::int32_t code, bool tries) {
    CImageDescription* description = GetImageDescription();
    if (description && description->GetAperture() == code) return true;
    const int former = m_aperture.GetCurSel();
    if (!description || !m_aperture.IsWindowEnabled() || !SelectCode(m_aperture, code)) return false;
    if (tries) {
        m_aperture.SetCurSel(former);
        return true;
    }
    description->SetAperture(code);
    OnApertureChanged();
    return true;
}

bool CExposureWindow::SetIso(float iso, bool tries) {
    CImageDescription* description = GetImageDescription();
    // Within 0.1 the speed counts as present: with 100 in the description 100.05 succeeds, while
    // 100.2 goes on to SelectIso and is refused for its fraction.
    if (description && std::abs(description->GetISO() - iso) < 0.1f) return true;
    const int former = m_iso.GetCurSel();
    if (!description || !m_iso.IsWindowEnabled() || !SelectIso(iso)) return false;
    if (tries) {
        m_iso.SetCurSel(former);
        return true;
    }
    description->SetISO(iso);
    OnIsoChanged();
    return true;
}

// --- The meter ---

void CExposureWindow::UpdateExposureMeter() {
    CImageData* image = GetImageData();
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!image || !form || !form->UseCameraSetups() || !GetPreview()->HasImage()) return;
    const CPictureHistograms histograms = image->ComputeHistograms(true);
    const int level =
        CExposureView::ComputeLevel(histograms.GetHistogramClipLevel(), histograms.GetClippedShare());
    m_meter.SetLevel(level);
    form->GetControls().exposureMeter.SetLevel(level);

    // Stays empty from 75 to 90, which also wipes the former advice and hides the icon; 74 asks
    // for more exposure and 91 for less.
    CString advice;
    if (level < CExposureView::kLowestGoodLevel)
        advice = GetLocalizedString("Increase exposure level", 41657);
    if (level > CExposureView::kHighestGoodLevel)
        advice = GetLocalizedString("Decrease exposure level", 41658);
    SetDlgItemText(kAdvice, advice);
    DlgItemShow(this, kWarningIcon, !advice.IsEmpty());
}

// --- The other controls ---

bool CExposureWindow::IsMarkOverexposed() const {
    return DlgItemGetCheck(this, kMarkOverexposed);
}

bool CExposureWindow::IsCameraControlEnabled() const {
    return DlgItemGetCheck(this, kCameraControl);
}

void CExposureWindow::OnMarkOverexposed() {
    GetPreview()->UpdateHiresDestination();
    GetPreview()->UpdatePreview();
}

void CExposureWindow::OnEnableCameraControl() {
    if (!GetCamera()) return;
    // Stored before the refresh, since RefreshControls reads the preference back to set the box
    // and to enable the aperture list.
    GetApp()->GetPreferences()->SetControlCamera(IsCameraControlEnabled());
    RefreshControls();
    GetCamera()->RefreshBody();
}

void CExposureWindow::OnCustomWhite() {
    if (!GetCamera() || CBusyLock::IsBusy()) return;
    constexpr std::int32_t notSupported = 14;
    if (GetCamera()->GetProtocol()->GetBackType() == BackType::kEdition)
        return ShowCatalogueText(kMessCaptureError, notSupported);
    CCustomWhiteDialog dialog(this);
    const int choice = DoModalWithAppDisabled(&dialog);
    // Fetched again, as messages are still handled while the dialog is open and the current device
    // may have changed.
    CCamera* camera = GetCamera();
    if (!camera || (choice != IDOK && choice != CCustomWhiteDialog::kReset)) return;

    WhiteResult result = WhiteResult::kOK;
    {
        // The block ends the command before a message box can wait for the user. The planes lease
        // is a temporary and lasts just as long as the call that removes the white.
        const CDeviceCommand command;
        if (choice == IDOK)
            result =
                GetMainPreviewWindow()->GetCaptureFlow()->UseAsCustomWhite(*GetImageData()->GetProgress());
        else
            result = camera->RemoveCustomWhite(CPlanesLease(*camera));
    }
    // The program may have begun to quit during the command, and then the window is left alone.
    if (IsAppQuitting()) return;
    DlgItemShow(this, kCustomWhiteActive, camera->HasCustomWhite());
    // kOK matches none of these tests, so that success shows no message.
    if (result == WhiteResult::kOtherWhite) {
        ShowMessageBox(
            "This picture was taken with another custom white than the present one. Please take a "
            "new picture of the white surface.");
    }
    if (result == WhiteResult::kNoBack) {
        ShowMessageBox(
            "The custom white stays as it was: the camera back does not answer. Please check its cables, "
            "and try again.",
            MB_ICONERROR);
    }
    if (result == WhiteResult::kNotStored) {
        ShowMessageBox(
            "The custom white is in use, but could not be stored: it ends with the program. Please check the "
            "free disk space.",
            MB_ICONWARNING);
    }
    if (result == WhiteResult::kNotWhite) {
        ShowMessageBox(
            GetLocalizedString("Please take a picture of a white or gray surface with this camera "
                               "back first. It must fill the frame, be evenly lit, and be neither "
                               "too dark nor overexposed.",
                               64541));
    }
}
