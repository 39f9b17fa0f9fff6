/*
 * Keeps the window for raw scans in step with scanner, image and preferences, and starts the scan
 * from it. Refresh compares the scanner present with m_scanner: a difference fills all controls
 * through RefreshFully, otherwise RefreshLightly follows the image and the feeder. m_refreshed
 * says that the window is in use and its choices count, and m_updating keeps handlers and
 * refreshes quiet while code writes to the controls. A scan goes through FollowScanner, which
 * detects a changed scanner or holder, and then ScanAsShown, which stores the choices from inside
 * the preview window's scan and refreshes afterwards.
 */
#include "Win/Source/browser/scan/scan_qvx_window.h"

#include <algorithm>
#include <optional>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/scan/scan_size.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/stored_position.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/image_description.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"

using namespace ScanQvx;

namespace {

constexpr std::int32_t kFirstCropString = 64500;
constexpr std::int32_t kFirstFilmTypeString = 64505;
constexpr std::int32_t kNoScannerText = 3;

constexpr const char* kSection = "QvxScan40";
constexpr StoredPosition kPosition{kSection, "Left", "Top"};

struct GroupLine {
    const char* name;
    // The disclosure button first.
    std::vector<int> header;
    // Names the entry that holds the group's state between sessions. The buttons have none, so the
    // loops in LoadLayout and SaveLayout end before kButtonsGroup, which has to stay last.
    const char* key;
};
// In the order of the Group enumerators, which serve as indices here and as group numbers for the
// disclosure manager.
const GroupLine kGroups[] = {
    {"Destination", {2066, 2068, kDestination}, "DisclosureDest"},
    {"ScanSize", {1002, 2054}, "DisclosureScanSize"},
    {"IPTCInfo", {1004, 2059}, "DisclosureIPTC"},
    {"Feeder", {kFeederGroupButton, kUseFeeder}, "DisclosureFeeder"},
    {"Rollfilm", {1009, kRollFilmHeader}, "DisclosureRollFilm"},
    {"Buttons", {1005}, nullptr},
};

// InitDisclosureGroups attaches m_edits by index into this list, so a new field needs a place in
// both.
constexpr UINT kEdits[] = {kJob, kPercentage, kMaximumSize, kByline, kCopyright, kFrom, kTo};

struct RollFilmButton {
    UINT id;
    int icon;
    int tip;
};
// Attached to m_rollFilmButtons by index, with icon and tip from the same line.
constexpr RollFilmButton kRollFilmButtons[] = {
    {kForward, 554, 44185}, {kStop, 553, 44186}, {kRewind, 552, 44187}};

// A layout of another version of the program may not fit this one's window.
bool IsStoredLayoutValid(const LTCIniFile& links) {
    const std::string version = links.GetString("kApplicationVersionSection", "kApplicationVersionKey", "-1");
    // A file that names no version is accepted. The fallback -1 stands for a missing entry.
    if (version.empty() || version == "-1") return true;
    // The stored version has to contain this program's version text, and one with 4.5 in it is
    // refused even then.
    return version.find("4.5") == version.npos &&
           version.find(GetApp()->GetVersionText().String()) != version.npos;
}

}  // namespace

const MessageMap& CScanQvxWindow::GetMessageMap() const {
    using Self = CScanQvxWindow;
    // ControlRange hands the control's id to the handler, which is why even single fields use it
    // where two share a handler. Real ranges rely on adjacent ids, such as 1007 and 1008 for the
    // scan size. Forward is 2133, far from Stop and Rewind at 32928 and 32929, and so has its own
    // entry.
    static const MessageMap map(
        CToolWindow::GetMessageMap(),
        {
            On::Control(CBN_SELCHANGE, kFrame, &Self::OnFrameChosen),
            On::Control(CBN_SELCHANGE, kCrop, &Self::OnCropChosen),
            On::Control(CBN_SELCHANGE, kFilmType, &Self::OnFilmTypeChosen),
            On::ControlRange(CBN_SELCHANGE, kFirstSetup, kSecondSetup, &Self::OnSetupChosen),
            On::Control(CBN_SELCHANGE, kDestination, &Self::OnDestinationChosen),
            On::ControlRange(EN_CHANGE, kPercentage, kMaximumSize, &Self::OnScanSizeChanged),
            On::ControlRange(EN_KILLFOCUS, kPercentage, kMaximumSize, &Self::OnScanSizeLeft),
            On::Clicked(kUseFeeder, &Self::OnUseFeeder),
            On::ControlRange(EN_CHANGE, kFrom, kFrom, &Self::OnPositionChanged),
            On::ControlRange(EN_CHANGE, kTo, kTo, &Self::OnPositionChanged),
            On::ControlRange(EN_KILLFOCUS, kFrom, kFrom, &Self::OnPositionLeft),
            On::ControlRange(EN_KILLFOCUS, kTo, kTo, &Self::OnPositionLeft),
            On::Clicked(kMaintenance, &Self::OnMaintenance),
            On::Clicked(kRollFilmHeader, &Self::OnRollFilmHeader),
            On::ControlRange(BN_CLICKED, kForward, kForward, &Self::OnRollFilmButton),
            On::ControlRange(BN_CLICKED, kStop, kRewind, &Self::OnRollFilmButton),
            On::Clicked(kScan, &Self::OnScan),
        });
    return map;
}

// The application and its preferences have to exist before this is called.
CPreferences& CScanQvxWindow::GetPreferences() {
    return *GetApp()->GetPreferences();
}

// --- The window and its groups ---

bool CScanQvxWindow::OnInitDialog() {
    // Setting up the controls must not count as the user's input, and a refresh in the meantime
    // returns at once. The first filling is left to OnShowWindow.
    const ScopedValue updating(m_updating, true);
    const bool result = CDisclosureWindow::OnInitDialog();
    LoadLayout();
    return result;
}

void CScanQvxWindow::InitDisclosureGroups() {
    m_frames.SubclassDlgItem(kFrame, this);
    m_crops.SubclassDlgItem(kCrop, this);
    m_filmTypes.SubclassDlgItem(kFilmType, this);
    m_setupLists[0].combo.SubclassDlgItem(kFirstSetup, this);
    m_setupLists[1].combo.SubclassDlgItem(kSecondSetup, this);
    m_destinations.SubclassDlgItem(kDestination, this);
    // The combo boxes have to be attached before their menus are filled.
    m_crops.SyncMenu(kFirstCropString);
    m_filmTypes.SyncMenu(kFirstFilmTypeString);
    for (std::size_t i = 0; i < m_edits.size(); ++i) {
        m_edits[i].SubclassDlgItem(kEdits[i], this);
        m_edits[i].SetOwnerWindow(this);
    }
    m_fromSpin.SubclassDlgItem(kFromSpin, this);
    m_toSpin.SubclassDlgItem(kToSpin, this);
    for (std::size_t i = 0; i < m_rollFilmButtons.size(); ++i) {
        m_rollFilmButtons[i].SubclassDlgItem(kRollFilmButtons[i].id, this);
        m_rollFilmButtons[i].SetIcon(kRollFilmButtons[i].icon);
        m_rollFilmButtons[i].SetTooltipText(kRollFilmButtons[i].tip);
    }
    // Stop is the pressed button at rest. OnCancel takes its absence as a sign that the film may
    // be running.
    DlgItemSetCheck(this, kStop, true);
    for (std::size_t i = 0; i < m_groupButtons.size(); ++i)
        m_groupButtons[i].SubclassDlgItem(static_cast<UINT>(kGroups[i].header.front()), this);
}

std::unique_ptr<CDisclosureManager> CScanQvxWindow::CreateDisclosureManager() {
    auto manager = std::make_unique<CDisclosureManager>();
    for (std::size_t i = 0; i < m_groups.size(); ++i)
        manager->RegisterGroup(m_groups[i], this, kGroups[i].name, kGroups[i].header);
    return manager;
}

void CScanQvxWindow::SetAllGroupsExpanded(bool expanded) {
    CDisclosureWindow::SetAllGroupsExpanded(expanded);
    // Collapsing all groups would take the buttons along, so their group is opened again.
    GetDisclosureManager()->SetGroupExpanded(kButtonsGroup, true);
}

void CScanQvxWindow::ToggleGroupOfButton(int buttonId) {
    CDisclosureWindow::ToggleGroupOfButton(buttonId);
    if (buttonId == kFeederGroupButton) ShowFeeder();
}

// The groups of feeder and roll film follow the scanner when the window is shown.
void CScanQvxWindow::LoadLayout() {
    {
        LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
        // A file that can't be loaded or doesn't fit skips the position too, and the window stays
        // where it was created.
        if (!links.Load() || !IsStoredLayoutValid(links)) return;
        for (int group = 0; group < kButtonsGroup; ++group)
            GetDisclosureManager()->SetGroupExpanded(
                group, links.GetString(kSection, kGroups[group].key, "0") == "1");
        // The next film would get fewer pixels unseen.
        if (GetPreferences().GetQvxDPIResize() != 100)
            GetDisclosureManager()->SetGroupExpanded(kSizeGroup, true);
    }
    kPosition.Restore(*this);
}

void CScanQvxWindow::SaveLayout() const {
    kPosition.Save(*this);
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (!links.Load()) return;
    for (int group = 0; group < kButtonsGroup; ++group)
        links.SetString(kSection, kGroups[group].key, IsGroupExpanded(group) ? "1" : "0");
}

void CScanQvxWindow::OnDestroyDisclosure() {
    // Position and groups are read from the live window, so this comes before the base class takes
    // it down.
    SaveLayout();
    CDisclosureWindow::OnDestroyDisclosure();
}

void CScanQvxWindow::OnShowWindow(bool show, UINT status) {
    if (show) Refresh();
    CDisclosureWindow::OnShowWindow(show, status);
}

void CScanQvxWindow::OnActivate(UINT state, CWnd* other, bool minimized) {
    // Catches a scanner or holder that was changed while the user was elsewhere. Before the first
    // filling there is nothing to follow, and OnShowWindow does that.
    if (state != WA_INACTIVE && m_refreshed) Refresh();
    CDisclosureWindow::OnActivate(state, other, minimized);
}

// Closing the window comes here too.
void CScanQvxWindow::OnCancel() {
    if (!DlgItemGetCheck(this, kStop)) DriveRollFilm(kStop);
    // Makes the next showing a full refresh that reads preferences and destination anew. Until
    // then ScanForClient ignores this window's choices.
    m_refreshed = false;
    CDisclosureWindow::OnCancel();
}

bool CScanQvxWindow::HandleKeyDown(MSG* message) {
    if (message->wParam != 'F') return CDisclosureWindow::HandleKeyDown(message);
    // F without Ctrl is left unhandled. Ctrl+F hides the window without passing through OnCancel,
    // so m_refreshed stays set and the choices still count.
    if (!IsControlKeyDown()) return false;
    ShowWindow(SW_HIDE);
    EnableWindow(false);
    return true;
}

// --- Following the scanner ---

bool CScanQvxWindow::Scanner::HasModePages() const {
    return GetScannerModel(model).protocolClass == kModePageProtocol;
}

bool CScanQvxWindow::Scanner::IsRollFilm() const {
    return model == kScannerTQ;
}

// For each roll or magazine, inside the destination.
bool CScanQvxWindow::Scanner::MakesFolders() const {
    return IsRollFilm() || feederPlaces > kSlideFeederPlaces;
}

bool CScanQvxWindow::Scanner::CanFocus() const {
    return HasModePages() && model != kScannerT20;
}

CScanQvxWindow::Scanner CScanQvxWindow::ReadScanner() {
    const CScannerSCSI* scanner = GetDeviceScanner();
    // The number of holder slots is part of the comparison in Refresh, so another holder on the
    // same scanner counts as a change as well.
    return scanner ? Scanner{scanner->GetModel(), scanner->GetHolderSlotCount()} : Scanner();
}

void CScanQvxWindow::Refresh(bool readPreferences) {
    // The test of m_updating also holds off refreshes at the start of a scan, where ScanAsShown
    // sets the flag until the choices are stored.
    if (IsAppQuitting() || m_updating || !m_hWnd || !GetImageDescription()) return;
    // A closed window reads them when it is shown, and takes the browser's folder of that time.
    if (readPreferences && !m_refreshed) return;
    const Scanner scanner = ReadScanner();
    if (readPreferences || !m_refreshed || scanner != m_scanner) {
        RefreshFully(scanner, readPreferences);
    } else if (!CBusyLock::IsBusy()) {
        // A running scan has the device, and changes the image's frame as it goes.
        FollowFolder();
        RefreshLightly();
    }
}

// Both refreshes keep this pair in m_image, and FollowImage compares against it to see whether the
// controls are out of date.
std::pair<bool, FrameId> CScanQvxWindow::ReadImage() const {
    return {HasUsableCrop(), GetImageDescription()->GetFrame()};
}

void CScanQvxWindow::FollowImage() {
    if (m_refreshed && IsWindowVisible()) FollowFolder();
    // The folder is followed on every call for a visible window, but the controls are refreshed
    // only when the frame or the usability of the crop has changed.
    if (m_refreshed && IsWindowVisible() && ReadImage() != m_image) Refresh();
}

void CScanQvxWindow::LoadTypedFields() {
    const CPreferences& preferences = GetPreferences();
    // Limited here because the preferences may hold other numbers. Members and fields start out
    // equal, and the members then hold the last valid number while the user types.
    m_percentage = std::clamp<int>(preferences.GetQvxDPIResize(), 1, kHighestPercentage);
    m_maximumSize = std::clamp<int>(preferences.GetQvxMaxSize(), 1, kMostMegabytes);
    DlgItemSetInt(this, kPercentage, m_percentage);
    DlgItemSetInt(this, kMaximumSize, m_maximumSize);
    const Credits credits = preferences.GetCreditsOfScans();
    DlgItemSetStdText(this, kByline, credits.byline);
    // They are the last customer's, and the next one's pictures would get them unseen.
    if (credits != Credits()) GetDisclosureManager()->SetGroupExpanded(kIptcGroup, true);
    DlgItemSetStdText(this, kCopyright, credits.copyright);
    DlgItemSetStdText(this, kJob, preferences.GetJobName());
}

void CScanQvxWindow::RefreshFully(const Scanner& scanner, bool readPreferences) {
    const ScopedValue updating(m_updating, true);
    m_image = ReadImage();
    const CPreferences& preferences = GetPreferences();
    // Has to be set before the loading below, since LoadFeeder, OnRollFilmHeader and
    // ScansFeederRange read m_scanner.
    m_scanner = scanner;
    LoadFrame(!m_refreshed);
    // A destination chosen by hand lasts until the window is closed, even across a change of
    // scanner.
    if (!m_refreshed) m_hasChosenDestination = false;
    if (!m_hasChosenDestination) ChooseDefaultDestination();
    ShowDestination();
    DlgItemEnable(this, kJob, scanner.MakesFolders());

    DlgItemEnable(this, kAutoFocus, scanner.CanFocus());
    DlgItemSetCheck(this, kAutoFocus, scanner.CanFocus() && GetImageDescription()->GetAutoFocus());
    // Unchecked where the scanner can't focus, whatever the preferences say. ScanAsShown therefore
    // puts the preference back after StoreChoices has written this box.
    DlgItemSetCheck(this, kAutoLevels, scanner.CanFocus() && preferences.GetAutoLevels());
    LoadCropAndFilmType();
    LoadSetups();

    // What was typed stays when another holder or scanner is found.
    if (readPreferences || !m_refreshed) LoadTypedFields();
    // The range comes from the preferences again, limited to the places of the new holder.
    // FollowScanner stores the choices beforehand so that they survive this.
    LoadFeeder();
    OnRollFilmHeader();
    ApplyFrameRules();
    // Set last, because the steps above use it to tell the first filling from a later one.
    m_refreshed = true;
}

void CScanQvxWindow::RefreshLightly() {
    const ScopedValue updating(m_updating, true);
    m_image = ReadImage();
    FollowImageFrame();
    FillFrames();
    OfferCurrentCrop();
    if (m_scanner.feederPlaces != 0) {
        // When the scanner reports no position, the last known one stays.
        const int position = std::max(GetDeviceScanner()->ReadFeederPosition().value_or(m_feederPosition), 1);
        // The exchange stores the new position and returns the old one. Going from 3 to 4 updates
        // the fields, while an unchanged 3 leaves them alone, with anything the user is typing
        // there.
        if (std::exchange(m_feederPosition, position) != position) ShowFeeder();
    }
    ApplyFrameRules();
    FillSetups();
}

// --- Scanning ---

void CScanQvxWindow::OnScanSizeChanged(UINT id) {
    if (m_updating) return;
    const int highest = id == kPercentage ? kHighestPercentage : kMostMegabytes;
    // A number that is half typed or out of range leaves the member as it was, so a scan started
    // now uses the last valid one.
    if (const auto number = ReadFieldInRange(1, DlgItemGetText(this, id), highest))
        (id == kPercentage ? m_percentage : m_maximumSize) = static_cast<int>(*number);
}

void CScanQvxWindow::OnScanSizeLeft(UINT id) {
    const int highest = id == kPercentage ? kHighestPercentage : kMostMegabytes;
    // The typed text is taken before the field gets the valid number back. With 80 in effect, a
    // typed 0 is replaced by 80, and CheckLeftField still receives the 0.
    const CString typed = LeaveNumberField(id, 1, highest);
    const ScopedValue updating(m_updating, true);
    DlgItemSetInt(this, id, id == kPercentage ? m_percentage : m_maximumSize);
    CheckLeftField(1, typed, highest);
}

void CScanQvxWindow::OnScan() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || CBusyLock::IsBusy() || IsModalDialogOpen()) return;
    if (form->IsCameraMode() || !form->IsCurrentDeviceHardware(true) || !GetDeviceScanner())
        return ShowCatalogueText(kMessScannerErrors, kNoScannerText);
    // Another scanner or feeder has other choices, which the user shall see first.
    const bool wasShown = m_refreshed;
    // wasShown is read before this call, because the refresh inside sets m_refreshed. A window
    // filled for the first time here doesn't scan either, but gives no message.
    if (FollowScanner()) {
        if (wasShown)
            ShowMessageBox(
                GetLocalizedString("Another scanner or film holder is there now. Please check what is "
                                   "chosen here, and press Scan again.",
                                   62260));
        return;
    }
    if (!form->ConfirmLeavingImage()) return;
    ScanAsShown(*form);
}

// Callers check first that there is a device scanner, as it is used here without a test. True
// means that the window was filled anew, for the first time or for another scanner or holder.
bool CScanQvxWindow::FollowScanner() {
    // Only the scanner knows what is inserted now.
    (void)GetDeviceScanner()->EnsureConnected();
    const Scanner present = ReadScanner();
    if (m_refreshed && present == m_scanner) return false;
    // What was chosen for the next film isn't for another scanner, but for another holder.
    if (m_refreshed && present.model == m_scanner.model) {
        // RefreshFully reads the preferences again, so the choices have to be stored before it.
        // For another model they are dropped.
        StoreChoices();
        GetPreferences().ForceAutoFrame({});
    }
    Refresh();
    return true;
}

void CScanQvxWindow::ScanForClient(CPreviewWindow& form) {
    // Without a window in use, the scan runs on the preferences as they stand.
    auto* window = FindToolWindow<CScanQvxWindow>(ToolWindowId::ScanQvx);
    // A window that is closed forgets what it was not used for.
    if (!window || !window->m_refreshed || !GetDeviceScanner()) return void(form.ScanToQvxFiles());
    // The result doesn't matter here: unlike OnScan, this goes on with the scan after a change,
    // without a message or a question.
    window->FollowScanner();
    window->ScanAsShown(form);
}

void CScanQvxWindow::ScanAsShown(CPreviewWindow& form) {
    // Has to be read before the scan, where StoreChoices overwrites it with the box, which is
    // unchecked for a scanner that can't focus.
    const bool chosenAutoLevels = GetPreferences().GetAutoLevels();
    {
        // While the scanner's settings come back, the lists show what the user has chosen for them.
        std::optional<ScopedValue<bool>> updating(std::in_place, m_updating, true);
        // The choices are stored when the scan calls back, not before it starts. From then on
        // refreshes get through again. If the call never comes, the end of the block releases the
        // flag.
        form.ScanToQvxFiles([&] {
            StoreChoices();
            updating.reset();
        });
    }
    KeepChosenCropAndFilmType();
    // Such a scanner begins without them, whatever was chosen for another one.
    if (!m_scanner.CanFocus()) GetPreferences().SetAutoLevels(chosenAutoLevels);
    if (IsAppQuitting()) return;
    GetPreferences().ForceAutoFrame({});
    // Compares the range that was just scanned, so it comes before the refresh. A capture error of
    // 0 counts as a finished magazine.
    FollowMagazine(form.GetLastCaptureError() == 0);
    form.SyncFeederPosition();
    Refresh();
}

void CScanQvxWindow::StoreChoices() {
    // Writing the numbers back below would otherwise reach the change handlers as if they were
    // typed.
    const ScopedValue updating(m_updating, true);
    CPreferences& preferences = GetPreferences();
    StoreSetups();
    StoreFrameAndCrop();
    // Where the scanner can't focus, the box is unchecked for that reason alone, so the image
    // keeps its own setting.
    if (m_scanner.CanFocus()) GetImageDescription()->SetAutoFocus(DlgItemGetCheck(this, kAutoFocus));
    preferences.SetAutoLevels(DlgItemGetCheck(this, kAutoLevels));

    // Replaces anything half typed, so that the fields show the numbers the preferences get.
    DlgItemSetInt(this, kPercentage, m_percentage);
    DlgItemSetInt(this, kMaximumSize, m_maximumSize);
    preferences.SetQvxDPIResize(static_cast<std::int16_t>(m_percentage));
    preferences.SetQvxMaxSize(m_maximumSize);
    // Goes to the credits of scans alone. The defaults on the preferences page stay as they are.
    preferences.SetCreditsOfScans({DlgItemGetStdText(this, kByline), DlgItemGetStdText(this, kCopyright)});
    preferences.SetJobName(DlgItemGetStdText(this, kJob));
    StoreFeeder();
}
