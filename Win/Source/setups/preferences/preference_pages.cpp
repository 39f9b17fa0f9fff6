/*
 * Ties the controls of the preferences pages to their settings. The constructors bind each field
 * to a getter and a setter, and CFieldPage moves the values between them and the dialog. Where a
 * plain binding is not enough, a page extends DoDataExchange: the general page checks the linked
 * program, the scanner page locks a box, and the camera page gathers delays for several bodies
 * until StoreFields writes them. The tools page binds nothing and runs commands from its buttons,
 * and the debug page works on the global DebugOptions instead of the preferences.
 */
#include "Win/Source/setups/preferences/preference_pages.h"

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/setups/forms/setting_choices.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/install/file_types.h"
#include "Win/Source/shell/start/installed_settings.h"
#include "common/scsi_device.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/devices/camera_bodies.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/base/process.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

// The ids count up from 6220 and name dialog templates, so a page put in the middle would shift
// those after it.
enum Template : UINT { kGeneralPage = 6220, kScannerPage, kCameraPage, kProfilePage, kToolsPage, kDebugPage };

enum Control : UINT {
    kUnit = 1110,
    kPickerSize,
    kAutoAuto,
    kUseLink,
    kLinkedProgram,
    kBrowse,

    // The two sliders are followed by their numbers.
    kPowerOff = 1120,
    // The step of 2 leaves 1121 to the number beside kPowerOff, and 1123 to the one beside this
    // slider.
    kLightOff = 1122,
    kWhiteCalibration = 1124,
    kCcdCalibration,

    kBody = 1130,
    kControlCamera,
    kLiveAperture,
    kBodyDelay,
    kFlashRecharge,
    kSaveProcessedData,

    // RGB, CMYK and grey.
    kFirstProfile = 1140,

    kRegister = 1150,
    kDeregister,
    kChooseViewer,
    kZap,
    kCollectPresets = 2110,

    kLogEvents = 1160,
    kReportEvents,
    kShowConsole,
    kLoopCaptures,
    kLoopPreviews,
    kLoopFinalScans,
    kAllowStretching,
    kSmallBuffers,
    kMultimediaBuffering,
    kDynamicBuffers,
    kScannerBlockSize,
    kCameraBlockSize,
    kShowOffScreenParameters,
};

using Prefs = CPreferences;

constexpr LocationId kProgramLocation = 12;
constexpr int kLongestIdleMinutes = 240;
// In StoreFields the delay is narrowed to int16_t, so this must not exceed 32767.
constexpr int kLongestBodyDelay = 5000;

// Those that the connected back accepts, whatever adapter is on it now.
Choices GetBodyChoices(std::int32_t current) {
    const CPreviewWindow* form = GetMainPreviewWindow();
    CCamera* camera = form ? form->GetCurrentCamera() : nullptr;
    // A camera that is not connected cannot say what it accepts. It is then treated like none, and
    // the list is not narrowed.
    if (camera && !camera->GetProtocol()->IsConnected()) camera = nullptr;
    Choices bodies = {{GetNoneText(), kBodyNone}};
    for (const CameraBody& body : kCameraBodyNames) {
        // Codes of 0 and below are left out.
        if (body.code > 0 && (!camera || camera->IsBodyAccepted(body.code, true)))
            bodies.push_back({body.name, body.code});
    }
    // A back may have reported one that users don't choose.
    if (GetChoiceText(bodies, current).IsEmpty())
        bodies.push_back({CCamera::GetCameraBodyName(current), current});
    return bodies;
}

// The bodies after kBodyNone index flashDelays, whose length sets the end: with 10 entries,
// kBodyNone + 9 is the last that counts. kBodyGeneric is tested by itself, so it counts wherever
// its code lies.
bool HasOwnDelay(std::int32_t body) {
    return (body > kBodyNone && body < kBodyNone + std::ssize(PreferenceValues().flashDelays)) ||
           body == kBodyGeneric;
}

Setting<int> LoopSetting(LoopFlag flag) {
    // A reference to the options' own word, which the lambdas go on using after this function has
    // returned. The three loop boxes share it, and each changes its own bit: with flags 5,
    // switching 2 on gives 7, and switching it off gives 5 again.
    std::uint32_t& flags = GetDebugOptions()->loopFlags;
    return {[&flags, flag] { return (flags & flag) != 0; },
            [&flags, flag](int on) { flags = on ? flags | flag : flags & ~flag; }};
}

}  // namespace

// --- General ---

CGeneralPrefsPage::CGeneralPrefsPage(CPreferences& preferences) : CFieldPage(kGeneralPage) {
    BindChoice(kUnit,
               {{GetLocalizedString("Centimeters", 62112), 0},
                {GetLocalizedString("Inches", 62113), 1},
                {GetLocalizedString("Pixels", 62114), 2}},
               SettingOf(preferences, &Prefs::GetMeasureUnit, &Prefs::SetMeasureUnit));
    BindChoice(kPickerSize, GetPickerSizeChoices(),
               SettingOf(preferences, &Prefs::GetPickerSize, &Prefs::SetPickerSize));
    BindCheck(kAutoAuto, SettingOf(preferences, &Prefs::GetAutoAuto, &Prefs::SetAutoAuto));
    BindCheck(kUseLink, SettingOf(preferences, &Prefs::GetUseLink, &Prefs::SetUseLink));
    // The field holds a path and the preferences hold a file spec, so the lambdas convert in both
    // directions. They refer to the preferences, which therefore have to outlive the page.
    BindText(kLinkedProgram,
             {[&preferences] { return preferences.GetLinkToApp().GetFullPath(); },
              [&preferences](const std::string& path) { preferences.SetLinkToApp(MakeFileSpec(path)); }});
}

const MessageMap& CGeneralPrefsPage::GetMessageMap() const {
    static const MessageMap map(CFieldPage::GetMessageMap(),
                                {On::Clicked(kBrowse, &CGeneralPrefsPage::OnBrowse)});
    return map;
}

void CGeneralPrefsPage::DoDataExchange(CDataExchange* exchange) {
    CFieldPage::DoDataExchange(exchange);
    const CString program = GetDlgItemText(kLinkedProgram);
    // The path matters just when it is about to be used: with the link off, any text is accepted.
    if (!exchange->m_bSaveAndValidate || !DlgItemGetCheck(this, kUseLink)) return;
    // An empty path passes even with the link on.
    if (program.IsEmpty() || IsProgram(program)) return;
    ShowMessageBox(CString(GetLocalizedString("The file cannot be opened", 62021)) + "\n" + program);
    // Has to come before Fail, which leaves by an exception; it names the field that gets the
    // focus.
    exchange->PrepareEditCtrl(kLinkedProgram);
    exchange->Fail();
}

void CGeneralPrefsPage::OnBrowse() {
    const auto dialog = CreateFileDialog(
        OFN_FILEMUSTEXIST | OFN_HIDEREADONLY, nullptr, true, nullptr, "All Files (*.*)|*.*||", GetSheet(),
        kProgramLocation, GetLocalizedString("Choose the program that opens saved images", 62115));
    if (DoModalWithAppDisabled(dialog.get()) != IDOK) return;
    SetDlgItemText(kLinkedProgram, dialog->GetPathName());
    // Choosing a program switches the link on too. Both changes are in the controls alone until
    // the page is stored.
    DlgItemSetCheck(this, kUseLink, true);
}

// --- Scanner ---

CScannerPrefsPage::CScannerPrefsPage(CPreferences& preferences)
    : CFieldPage(kScannerPage),
      m_needsWhiteCalibration(GetDeviceScanner() && GetDeviceScanner()->NeedsStoredWhite()) {
    BindSlider(kPowerOff, kLongestIdleMinutes,
               SettingOf(preferences, &Prefs::GetPowerOff, &Prefs::SetPowerOff));
    BindSlider(kLightOff, kLongestIdleMinutes,
               SettingOf(preferences, &Prefs::GetLightOff, &Prefs::SetLightOff));
    const Setting<int> choice = SettingOf(preferences, &Prefs::GetUseExternalWhiteCalibration,
                                          &Prefs::SetUseExternalWhiteCalibration);
    // For a scanner that needs the stored white: the box reads as ticked, and storing the page
    // writes nothing, so the user's own choice survives for other scanners.
    const Setting<int> always{[] { return 1; }, [](int) {}};
    BindCheck(kWhiteCalibration, m_needsWhiteCalibration ? always : choice);
    BindCheck(kCcdCalibration,
              SettingOf(preferences, &Prefs::GetUseCCDCalibration, &Prefs::SetUseCCDCalibration));
}

void CScannerPrefsPage::DoDataExchange(CDataExchange* exchange) {
    CFieldPage::DoDataExchange(exchange);
    // Done at each exchange, so the box is locked from the first time that the page is shown.
    DlgItemEnable(this, kWhiteCalibration, !m_needsWhiteCalibration);
}

// --- Camera ---

CCameraPrefsPage::CCameraPrefsPage(CPreferences& preferences)
    : CFieldPage(kCameraPage),
      m_preferences(preferences),
      m_bodies(GetBodyChoices(preferences.GetCameraType())),
      m_shownBody(preferences.GetCameraType()) {
    // OnBodyChanged looks up the box's position in m_bodies, so the box has to show this very list
    // in this order.
    BindChoice(kBody, m_bodies, SettingOf(preferences, &Prefs::GetCameraType, &Prefs::SetCameraType));
    BindCheck(kControlCamera, SettingOf(preferences, &Prefs::GetControlCamera, &Prefs::SetControlCamera));
    BindChoice(kLiveAperture, GetApertureChoices(),
               SettingOf(preferences, &Prefs::GetLiveVideoAperture, &Prefs::SetLiveVideoAperture));
    BindNumber(kFlashRecharge, 0, 60, SettingOf(preferences, &Prefs::GetFlashDelay, &Prefs::SetFlashDelay));
    BindCheck(kSaveProcessedData,
              SettingOf(preferences, &Prefs::GetSaveProcessedData, &Prefs::SetSaveProcessedData));
}

const MessageMap& CCameraPrefsPage::GetMessageMap() const {
    static const MessageMap map(CFieldPage::GetMessageMap(),
                                {On::Control(CBN_SELCHANGE, kBody, &CCameraPrefsPage::OnBodyChanged)});
    return map;
}

// Looks first at what was typed in this sheet, then at the stored delay, and last at the body's
// default. A stored -1 stands for no delay of its own, whereas 0 is a real one and is used.
int CCameraPrefsPage::GetDelay(std::int32_t body) const {
    if (m_changedDelays.contains(body)) return m_changedDelays.at(body);
    const int stored = m_preferences.GetFlashDelay(body);
    return stored != -1 ? stored : CCamera::GetDefaultBodyTiming(body);
}

void CCameraPrefsPage::ShowDelay() {
    DlgItemSetInt(this, kBodyDelay, GetDelay(m_shownBody));
    // A body without a delay of its own still shows its number, but the user cannot change it.
    DlgItemEnable(this, kBodyDelay, HasOwnDelay(m_shownBody));
}

void CCameraPrefsPage::DoDataExchange(CDataExchange* exchange) {
    CFieldPage::DoDataExchange(exchange);
    if (!exchange->m_bSaveAndValidate) return ShowDelay();

    int delay = 0;
    DDX_Text(exchange, kBodyDelay, delay);
    // An untouched number is not noted, so a default stays a default instead of being stored as
    // the user's choice. It is not checked against the limits either.
    if (delay == GetDelay(m_shownBody)) return;
    // A number outside the limits leaves by an exception here, so m_changedDelays takes in just 0
    // to 5000.
    DDV_MinMaxInt(exchange, delay, 0, kLongestBodyDelay);
    m_changedDelays[m_shownBody] = delay;
}

void CCameraPrefsPage::OnBodyChanged() {
    // Takes the former body's delay; one that is refused is dropped.
    UpdateData(true);
    // Must follow the exchange above, which notes the typed delay under m_shownBody. Changed
    // earlier, the old body's delay would go to the new one.
    m_shownBody = m_bodies.at(DlgItemGetCurSel(this, kBody)).value;
    ShowDelay();
}

bool CCameraPrefsPage::StoreFields() {
    for (const auto& [body, delay] : m_changedDelays)
        m_preferences.SetFlashDelay(body, static_cast<std::int16_t>(delay));
    // The base comes first so that its fields are stored in any case. The other way round, a
    // changed delay would end the expression and skip them.
    return CFieldPage::StoreFields() || !m_changedDelays.empty();
}

// --- Default profiles ---

CProfilePrefsPage::CProfilePrefsPage(CPreferences& preferences) : CFieldPage(kProfilePage) {
    for (const ProfileKind kind : {kProfileRGB, kProfileCMYK, kProfileGray}) {
        // The control's id follows from the distance to kProfileRGB, which itself gets 1140. The
        // kinds therefore have to be numbered in the order of the controls, and ProfileListKind
        // has to use the same values for them.
        BindProfile(kFirstProfile + (kind - kProfileRGB), static_cast<ProfileListKind>(kind),
                    [] { return std::vector<ProfilePlaceholder>(); },
                    {[&preferences, kind] { return preferences.GetDefaultOutProfile(kind).GetName(); },
                     [&preferences, kind](const std::string& name) {
                         preferences.SetDefaultOutProfile(kind, MakeProfileSpec(name));
                     }});
    }
}

// --- Tools ---

CToolsPrefsPage::CToolsPrefsPage() : CPropertyPage(kToolsPage) {}

const MessageMap& CToolsPrefsPage::GetMessageMap() const {
    // The range covers all ids from kRegister to kDeregister, now 1150 and 1151. Another control's
    // id must not be put between them, since OnShellHandlers would take it for kDeregister.
    static const MessageMap map(
        CPropertyPage::GetMessageMap(),
        {
            On::CommandRange(kRegister, kDeregister, &CToolsPrefsPage::OnShellHandlers),
            On::Clicked(kChooseViewer, &CToolsPrefsPage::OnChooseViewer),
            On::Clicked(kZap, &CToolsPrefsPage::OnZap),
            On::Clicked(kCollectPresets, &CToolsPrefsPage::OnCollectPresets),
        });
    return map;
}

void CToolsPrefsPage::OnShellHandlers(UINT id) {
    RunShellHandlerCommand(id == kRegister);
}

void CToolsPrefsPage::OnChooseViewer() {
    ChooseQvxViewer();
}

void CToolsPrefsPage::OnZap() {
    GetApp()->WarnPreferencesFolderZap();
}

void CToolsPrefsPage::OnCollectPresets() {
    CollectLanguagePresets(GetInstallerIniPath(), true);
    ShowMessageBox("Presets that were found in such folders are among your own from the next start on.",
                   MB_ICONINFORMATION);
}

// --- Debug ---

CDebugPrefsPage::CDebugPrefsPage() : CFieldPage(kDebugPage) {
    // The options belong to the program, not to the page, so the references bound below stay valid
    // after the sheet has closed.
    DebugOptions& options = *GetDebugOptions();
    // LogEvent is a static member that is read with load(), so it gets lambdas of its own where
    // the other options are bound by reference.
    BindCheck(kLogEvents, {[] { return DebugOptions::LogEvent.load(); },
                           [](int on) { DebugOptions::LogEvent = on != 0; }});
    BindCheck(kReportEvents, SettingOf(options.ReportEvent));
    BindCheck(kShowConsole, SettingOf(options.ShowLogMessageDialog));
    BindCheck(kLoopCaptures, LoopSetting(kLoopCapture));
    BindCheck(kLoopPreviews, LoopSetting(kLoopPreview));
    BindCheck(kLoopFinalScans, LoopSetting(kLoopFinalScan));
    BindCheck(kAllowStretching, SettingOf(options.allowStretching));
    BindCheck(kSmallBuffers, SettingOf(options.smallStretchBuffers));
    BindCheck(kMultimediaBuffering, SettingOf(options.multimediaStretchBuffering));
    BindCheck(kDynamicBuffers, SettingOf(options.dynamicBufferAllocation));
    BindCheck(kShowOffScreenParameters, SettingOf(options.ShowDebugWindow));
    BindBlockSize(kScannerBlockSize, options.scannerMaxBlockSize);
    BindBlockSize(kCameraBlockSize, options.cameraMaxBlockSize);
}

void CDebugPrefsPage::BindBlockSize(UINT id, std::uint32_t& bytes) {
    constexpr int kilobyte = 1024;
    // Static because std::min takes it by reference inside a lambda that does not capture it.
    static constexpr int most = kLongestScsiTransfer / kilobyte;
    // Runs when the page is stored. It captures this to raise the flag that
    // HasChangedDeviceSetting reports, and both block sizes share that flag.
    const auto set = [this, &bytes](int kilobytes) {
        bytes = kilobytes * kilobyte;
        m_deviceSettingChanged = true;
    };
    // The field counts in kilobytes and the option in bytes: 64 is stored as 65536, and 100000
    // bytes are shown as 97. A larger option than the longest transfer is shown as that limit.
    BindNumber(id, 32, most, {[&bytes] { return std::min(static_cast<int>(bytes / kilobyte), most); }, set});
}
