/*
 * Lets the user choose what a job does to a group of images: apply a setting, rename, change texts
 * and keywords, neutralize, process. OnInitDialog fills the lists and then shows m_options in the
 * controls; the handlers keep the controls, the image count and the OK button in step with the
 * choices. OnOK writes the choices back to m_options through the Store functions, and the caller
 * learns from the result whether to go on. Cancel stores just the layout. The listed setups are
 * loaded while the dialog opens, because the setup list is switched for that time only.
 */
#include "Win/Source/browser/modify_selected_dialog.h"

#include <ranges>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/stored_position.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/setup_list.h"
#include "common/scope_exit.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/source/scanner.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kTemplate = 385;
constexpr std::int32_t kWindowState = 15;
constexpr StoredPosition kPosition{"ModifyDialog", "Left", "Top"};

enum Control : UINT {
    kScope = 2067,
    kAddSetting = 1815,
    kSettingMode = 2069,
    kSettingSource = 2070,
    kRename = 1011,
    kNewName = 1821,
    kChangeIptc = 1014,
    kKeywords = 1043,
    kAddKeyword = 1864,
    kRemoveKeywords = 1865,
    kAddToKeywords = 1868,
    kNeutralize = 1012,
    kNeutralization = 2071,
    kProcess = 1013,
    kProcessing = 2073,
};

// InitIDTypes registers these pairs, and later code names a control by its four characters.
// Shorter codes are filled up with blanks, as in "ok  ".
constexpr std::pair<IDType, UINT> kCodes[] = {
    {"psel", kScope},
    {"sing", 2074},
    {"imgs", 2068},
    {"nimg", 1678},
    {"hdi0", kAddSetting},
    {"setm", kSettingMode},
    {"setf", kSettingSource},
    {"asnt", 1817},
    {"snam", 1818},
    {"hdi1", kRename},
    {"rent", 1820},
    {"name", kNewName},
    {"rnut", 1822},
    {"renu", 1823},
    {"hdi2", kChangeIptc},
    {"bylt", 1861},
    {"byli", 1662},
    {"copt", 1862},
    {"copr", 1663},
    {"keyt", 1863},
    {"keyl", kKeywords},
    {"addk", kAddKeyword},
    {"remo", kRemoveKeywords},
    {"adde", kAddToKeywords},
    {"hdi3", kNeutralize},
    {"neuf", kNeutralization},
    {"hdi4", kProcess},
    {"prop", kProcessing},
    {"ok  ", IDOK},
    {"canc", IDCANCEL},
};

// InitDisclosureGroups walks this by the size of m_themedButtons, so the two must keep the same
// length.
constexpr UINT kThemedButtons[] = {IDOK,    IDCANCEL,    kAddKeyword,    kRemoveKeywords, kAddSetting,
                                   kRename, kChangeIptc, kAddToKeywords, kNeutralize,     kProcess};
// Indexed by group number: 0 settings, 1 renaming, 2 texts, 3 neutralization, 4 processing. The
// numbers don't rise in that order, so don't sort them. m_groups and m_GroupOpen use the same
// index.
constexpr int kGroupButtons[] = {1686, 1687, 1690, 1688, 1689};
constexpr std::size_t kRenameGroup = 1;
constexpr std::size_t kIptcGroup = 2;
// The groups from here on have no button to be seen, and stay open.
constexpr std::size_t kFirstFixedGroup = 3;

constexpr std::int32_t kFirstScopeString = 47042;
constexpr std::int32_t kFirstSettingModeString = 47048;
constexpr std::int32_t kFirstProcessingString = 47058;

// Rows of the list as FillNeutralizationList builds it; 2 and 4 are separators. A preset's number
// is its row less kFirstPreset, so row 7 is preset 2.
enum NeutralizationEntry : int { kCreatePreset = 0, kDeletePreset = 1, kShownImage = 3, kFirstPreset = 5 };
enum ProcessingEntry : int { kUnprocessEntry, kProcessEntry };

}  // namespace

// Gives false without a handler, the app or its preferences, just as after Cancel. A first gain of
// 0 means that the shown image has no gains to neutralize with.
bool RunModifySelectedDialog(CWnd* parent, CThumbnailHandler* handler, CThumbnailJobOptions& options,
                             const std::array<float, 3>& shownGains, bool offersCameraSetups) {
    const CApp* app = GetApp();
    if (!handler || !app || !app->GetPreferences()) return false;
    CNewModifySelectedDialog dialog(
        {*handler, options, *app->GetPreferences(), app->GetSetups(), shownGains[0] != 0, offersCameraSetups},
        parent);
    return DoModalWithAppDisabled(&dialog) == IDOK;
}

CNewModifySelectedDialog::CNewModifySelectedDialog(const Context& context, CWnd* parent)
    : CDisclosureWindow(kTemplate, parent), m_context(context), m_options(context.options) {
    CIDTypeMap::SetWnd(this);
}

const MessageMap& CNewModifySelectedDialog::GetMessageMap() const {
    using Self = CNewModifySelectedDialog;
    // Built once and shared by all instances. The command range runs from 1012 to 1013 and so
    // covers the two check boxes for neutralizing and processing; a control with a number between
    // them would be caught too.
    static const MessageMap map(
        CDialog::GetMessageMap(),
        {
            On::Clicked(kAddSetting, &Self::EnableControls),
            On::Clicked(kRename, &Self::OnRename),
            On::Clicked(kChangeIptc, &Self::OnChangeIptc),
            On::CommandRange(kNeutralize, kProcess, &Self::EnableControls),
            On::Control(EN_CHANGE, kNewName, &Self::EnableControls),
            On::Control(CBN_SELCHANGE, kScope, &Self::OnScopeChanged),
            On::Control(CBN_SELCHANGE, kSettingSource, &Self::OnSettingSourceChanged),
            On::Control(CBN_SELCHANGE, kNeutralization, &Self::OnNeutralizationChanged),
            On::Clicked(kAddKeyword, &Self::OnAddKeyword),
            On::Clicked(kRemoveKeywords, &Self::OnRemoveKeywords),
            On::Notify(UDM_TOOLTIP_DISPLAY, 0, &Self::OnToolTipDisplay),
        });
    return map;
}

// ---- Opening

bool CNewModifySelectedDialog::OnInitDialog() {
    // Has to come before anything that looks up a control by its code, as InitDisclosureGroups
    // does for the tips.
    InitIDTypes();
    CDisclosureWindow::OnInitDialog();
    // Row 0 stands for the setting of the shown image. ReadListedSettings therefore starts at row
    // 1, and IsSetupChosen decides between the two kinds.
    m_settingSource.AddString(GetLocalizedString("Current", 44154));
    if (CSetupHandler* const setups = m_context.setups) {
        // The list is switched for this block only. The settings must be read before it ends,
        // since their ids are looked up in the switched list; OnOK then needs only the copies.
        const bool wereCameras = setups->SwitchList(m_context.offersCameraSetups);
        const ScopeExit switchBack([&] { setups->SwitchList(wereCameras); });
        setups->ReadSetupList();
        FillSetupComboBox(&m_settingSource, setups, false);
        ReadListedSettings();
    }
    // The order matters from here: rows must exist before they are selected, the name is derived
    // from the selected source, and the count depends on the selected scope.
    FillNeutralizationList();
    ShowOptions();
    ShowSettingAndPreset();
    DeriveSettingName();
    CountImages();
    for (std::size_t group = 0; group < m_groups.size(); ++group)
        GetDisclosureManager()->ExpandGroup(m_groups[group],
                                            group >= kFirstFixedGroup || m_options.m_GroupOpen[group]);
    // Comes after the loop, which would otherwise close the group again if it was stored as
    // closed.
    if (m_options.m_bApplyIPTC) OnChangeIptc();
    // Needs the count of CountImages, as OK stays disabled at 0 images.
    EnableControls();
    kPosition.Restore(*this);
    m_context.preferences.RestoreWindowState(kWindowState, *this, false);
    // It may have been smaller when it was there.
    CRect place = CWnd::GetWindowRect();
    MoveRectInside(MonitorFromWindow(this).workArea, place);
    MoveWindowTo(this, place.TopLeft());
    // A window that was stored as hidden comes back disabled.
    EnableWindow();
    // While shots arrive, somebody names the former ones.
    for (const IDType code : {IDType("name"), IDType("renu"), IDType("byli"), IDType("copr")})
        LetUserTypeAlways(*GetItem(this, code));
    SetFirstFocus();
    // Tells Windows that the focus has been set here. With true it would move it to the first
    // control.
    return false;
}

void CNewModifySelectedDialog::InitIDTypes() {
    for (const auto& [code, id] : kCodes)
        SetID(code, id);
}

void CNewModifySelectedDialog::InitDisclosureGroups() {
    for (std::size_t i = 0; i < m_themedButtons.size(); ++i)
        SetupThemedButton(this, kThemedButtons[i], &m_themedButtons[i], 0, true);
    for (std::size_t i = 0; i < m_groupButtons.size(); ++i)
        m_groupButtons[i].SubclassDlgItem(static_cast<UINT>(kGroupButtons[i]), this);
    m_keywords.SubclassDlgItem(kKeywords, this);
    m_scope.SubclassDlgItem(kScope, this);
    m_settingMode.SubclassDlgItem(kSettingMode, this);
    m_settingSource.SubclassDlgItem(kSettingSource, this);
    m_neutralization.SubclassDlgItem(kNeutralization, this);
    m_processing.SubclassDlgItem(kProcessing, this);
    m_scope.SyncMenu(kFirstScopeString);
    m_settingMode.SyncMenu(kFirstSettingModeString);
    m_processing.SyncMenu(kFirstProcessingString);

    // Gets its mouse messages through PreTranslateMessage.
    m_toolTip.Create(this);
    // The blank is a placeholder. OnToolTipDisplay puts in the real text each time a tip is about
    // to be shown.
    for (const IDType code : {IDType("keyl"), IDType("byli"), IDType("copr"), IDType("snam"), IDType("name")})
        m_toolTip.AddTool(GetItem(this, code), " ");
}

std::unique_ptr<CDisclosureManager> CNewModifySelectedDialog::CreateDisclosureManager() {
    auto manager = std::make_unique<CDisclosureManager>();
    manager->RegisterGroup(m_groups[0], this, "AddSettings",
                           {kGroupButtons[0], kSettingMode, kSettingSource});
    manager->RegisterGroup(m_groups[kRenameGroup], this, "Rename", {kGroupButtons[kRenameGroup], kRename});
    manager->RegisterGroup(m_groups[kIptcGroup], this, "ChangeIPTC",
                           {kGroupButtons[kIptcGroup], kChangeIptc});
    manager->RegisterGroup(m_groups[3], this, "Neutralize", {kGroupButtons[3], kNeutralize, kNeutralization});
    manager->RegisterGroup(m_groups[4], this, "Process", {kGroupButtons[4], kProcess, kProcessing});
    return manager;
}

void CNewModifySelectedDialog::ShowOptions() {
    // A job for one named file shows that file's name in place of the list of scopes, and the
    // scope can't be changed then.
    const bool isOneFile = m_options.m_JobScope == JobScope::kNamedFile;
    Show(this, "psel", !isOneFile);
    Show(this, "sing", isOneFile);
    SetOwnerItemText("sing", m_options.m_ScopeFile.GetName());
    // The row is the value of the enum, and OnOK casts it back. The entries of this list and of
    // the setting modes must stay in the order of their enums.
    m_scope.SetCurSel(static_cast<int>(m_options.m_JobScope));

    SetOwnerItemCheck("hdi0", m_options.m_bApplySetting);
    m_settingMode.SetCurSel(static_cast<int>(m_options.m_SettingMode));

    SetOwnerItemCheck("hdi1", m_options.m_bRename);
    SetOwnerItemText("name", m_options.m_RenameBase);
    SetOwnerItemInt("renu", m_options.m_RenameCounter);

    SetOwnerItemCheck("hdi2", m_options.m_bApplyIPTC);
    SetOwnerItemText("byli", m_options.m_Byline);
    SetOwnerItemText("copr", m_options.m_RightsNotice);
    for (const std::string& keyword : m_options.m_Keywords)
        m_keywords.AddString(keyword.c_str());
    // To take all keywords away is chosen for one job, not for the next change of a copyright too.
    // Whoever has replaced some may only want to give a byline now.
    SetOwnerItemCheck("adde", true);

    SetOwnerItemCheck("hdi3", m_options.m_bNeutralise);
    // The check box and the list together hold one value: unchecked is kNone, and the list then
    // shows the entry for unprocessing.
    SetOwnerItemCheck("hdi4", m_options.m_Processing != JobProcessing::kNone);
    m_processing.SetCurSel(m_options.m_Processing == JobProcessing::kProcess ? kProcessEntry
                                                                             : kUnprocessEntry);
}

// Selects what the last job used, if it is still listed. Presets are compared from the last row up
// to kFirstPreset, so that of several with the same name the first one wins.
void CNewModifySelectedDialog::ShowSettingAndPreset() {
    // Stays selected when the last setting is no longer in the list.
    m_settingSource.SetCurSel(0);
    if (const CImageSetting* const last = m_options.m_pSettingSource.get()) {
        // Finds a row by name alone. The loop below corrects it to the row whose name and content
        // both match.
        SelectString(this, "setf", last->GetName());
        // A setup of the user may be named like one that the program brings.
        for (const auto& [item, setting] : m_listedSettings)
            if (m_settingSource.GetLBText(item).String() == last->GetName() && LookTheSame(*setting, *last))
                m_settingSource.SetCurSel(item);
    }

    // Without gains "Shown Image" can't be used, so the first preset is taken instead. With two
    // presets the list has 7 rows, which is more than 5, and row 5 is chosen; with none it has 5
    // and row 3 stays.
    const bool needsPreset = m_options.m_bCanNeutralise && !m_context.shownImageHasGains;
    m_neutralizationEntry =
        needsPreset && m_neutralization.GetCount() > kFirstPreset ? kFirstPreset : kShownImage;
    // A preset may be named like one of the commands.
    for (int entry = m_neutralization.GetCount() - 1; m_options.m_pNeutralisation && entry >= kFirstPreset;
         --entry)
        if (m_neutralization.GetLBText(entry).String() == m_options.m_pNeutralisation->GetName())
            m_neutralizationEntry = entry;
    m_neutralization.SetCurSel(m_neutralizationEntry);
}

void CNewModifySelectedDialog::SetFirstFocus() {
    for (const IDType code :
         {IDType("snam"), IDType("name"), IDType("renu"), IDType("ok  "), IDType("canc")}) {
        // Asks for the control's own style, because the dialog isn't on the screen yet and
        // IsWindowVisible would be false for everything in it.
        if (!(GetItem(this, code)->GetStyle() & WS_VISIBLE) || !IsEnabled(this, code)) continue;
        FocusSelectAll(this, code);
        return;
    }
}

// ---- What follows from the user's choices

CImageData* CNewModifySelectedDialog::GetShownImage() const {
    // Null when there is no capture flow, so callers have to test it. The image belongs to the
    // flow.
    const CCaptureFlow* flow = m_context.handler.GetCaptureFlow();
    return flow ? &flow->GetImageData() : nullptr;
}

// Takes the name of the chosen setup, else a copy name made from the shown image, else "Untitled".
// It replaces what the user has typed, and so runs only at the start and when the source changes.
void CNewModifySelectedDialog::DeriveSettingName() {
    CString name = GetLocalizedString("Untitled", 41548);
    if (IsSetupChosen())
        name = GetSelectedText(this, "setf");
    else if (CImageData* image = GetShownImage(); image && !image->GetName().empty())
        name = image->GetNameOfCopy();
    SetOwnerItemText("snam", name);
}

void CNewModifySelectedDialog::CountImages() {
    m_options.m_CountedFiles.clear();
    // All files of the handler are noted here, whatever the scope is. With the time below, this
    // records which files were there when the user saw the number.
    for (const CFileSpec& file : m_context.handler.GetFilesOfScope(JobScope::kAll))
        m_options.m_CountedFiles.insert(file.GetFullPath());
    m_options.m_CountedAt = GetLocalDateTime();
    const int count = m_options.m_JobScope == JobScope::kNamedFile
                          ? 1
                          : m_context.handler.BuildWorkList(static_cast<JobScope>(m_scope.GetCurSel()));
    SetOwnerItemInt("nimg", count);
    SetOwnerItemText("imgs",
                     count == 1 ? GetLocalizedString("Image", 44148) : GetLocalizedString("Images", 44149));
}

// Brings all controls in line with the check boxes, the count and the new name. Handlers call it
// after they have changed one of these, so it must not depend on what was enabled before.
void CNewModifySelectedDialog::EnableControls() {
    const bool canProcess = m_options.m_bCanProcess || m_options.m_bCanUnprocess;
    Enable(this, "hdi3", m_options.m_bCanNeutralise);
    Enable(this, "hdi4", canProcess);
    Enable(this, "prop", canProcess && GetOwnerItemCheck("hdi4"));

    // Enables the controls of a group exactly when its check box is set.
    const auto follow = [this](IDType checkBox, std::initializer_list<IDType> controls) {
        for (const IDType control : controls)
            Enable(this, control, GetOwnerItemCheck(checkBox));
    };
    follow("hdi0", {"setf", "asnt", "snam", "setm"});
    follow("hdi1", {"rent", "name", "rnut", "renu"});
    follow("hdi2", {"copt", "bylt", "byli", "copr", "keyt", "addk", "remo", "adde", "keyl"});
    EnableNeutralizationList();

    bool changesSomething = false;
    for (const IDType code : {IDType("hdi0"), IDType("hdi1"), IDType("hdi2"), IDType("hdi3"), IDType("hdi4")})
        changesSomething |= GetOwnerItemCheck(code);
    // OK needs at least one kind of change, a name if files are renamed, and at least one image.
    Enable(this, "ok  ", changesSomething && !LacksNewName() && GetOwnerItemInt("nimg") != 0);
}

bool CNewModifySelectedDialog::LacksNewName() {
    // A name of nothing but blanks counts as missing, and so does an empty one: in both cases no
    // other character is found.
    return GetOwnerItemCheck("hdi1") && GetStdText(this, "name").find_first_not_of(' ') == std::string::npos;
}

void CNewModifySelectedDialog::OnRename() {
    // Comes first, as the name field can't take the focus while it is disabled.
    EnableControls();
    if (!GetOwnerItemCheck("hdi1")) return;
    // The next name takes the place of the last one, also when a barcode reader types it. The field may be in
    // a closed section.
    GetDisclosureManager()->ExpandGroup(m_groups[kRenameGroup], true);
    FocusSelectAll(this, "name");
}

void CNewModifySelectedDialog::OnChangeIptc() {
    EnableControls();
    // The texts are those of the last job, maybe another customer's.
    if (GetOwnerItemCheck("hdi2")) GetDisclosureManager()->ExpandGroup(m_groups[kIptcGroup], true);
}

void CNewModifySelectedDialog::EnableNeutralizationList() {
    const bool hasGains = m_context.shownImageHasGains;
    const bool hasPresets = m_neutralization.GetCount() > kFirstPreset;
    // Without gains and without presets nothing in the list could be chosen, so it is disabled as
    // a whole.
    Enable(this, "neuf", GetOwnerItemCheck("hdi3") && (hasGains || hasPresets));
    m_neutralization.SetItemEnabled(kCreatePreset, hasGains);
    m_neutralization.SetItemEnabled(kShownImage, hasGains);
    // Deleting needs a preset to be selected at this moment, which means row 5 or higher.
    m_neutralization.SetItemEnabled(kDeletePreset, m_neutralization.GetCurSel() >= kFirstPreset);
}

void CNewModifySelectedDialog::OnScopeChanged() {
    if (!m_scope.ValidateSelection()) return;
    // The count goes first, since EnableControls reads it from its field.
    CountImages();
    EnableControls();
}

void CNewModifySelectedDialog::OnSettingSourceChanged() {
    if (m_settingSource.ValidateSelection()) DeriveSettingName();
}

// ---- Neutralization presets

void CNewModifySelectedDialog::FillNeutralizationList() {
    // The five fixed rows must match NeutralizationEntry. The selection is lost here, so whoever
    // calls this has to set it again, as ShowSettingAndPreset and OnNeutralizationChanged do.
    m_neutralization.ResetContent();
    for (const char* text : {GetLocalizedString("Create Preset from Shown Image...", 44151),
                             GetLocalizedString("Delete...", 44152), kComboSeparator,
                             GetLocalizedString("Shown Image", 44153), kComboSeparator})
        m_neutralization.AddString(text);
    for (std::int32_t preset = 0; preset < m_context.preferences.GetNeutralizationCount(); ++preset)
        m_neutralization.AddString(m_context.preferences.GetNeutralization(preset)->GetName().c_str());
}

// Two rows of the list are commands and not choices. m_neutralizationEntry keeps the last real
// choice while a command is carried out.
void CNewModifySelectedDialog::OnNeutralizationChanged() {
    // Stepping on from a greyed "Delete..." would create a preset; without one to delete it does nothing.
    if (m_neutralization.GetCurSel() == kDeletePreset || m_neutralization.ValidateSelection()) {
        // Read again, since ValidateSelection may have moved the selection.
        const int entry = m_neutralization.GetCurSel();
        if (entry == kCreatePreset)
            CreatePreset();
        else if (entry == kDeletePreset)
            DeletePreset();
        else
            m_neutralizationEntry = entry;
    }
    // Puts the real choice back in place of a command. DeletePreset may have changed it by now.
    m_neutralization.SetCurSel(m_neutralizationEntry);
    EnableControls();
    CIDTypeMap::SetFocus(this, "neuf");
}

void CNewModifySelectedDialog::CreatePreset() {
    CCaptureFlow* flow = m_context.handler.GetCaptureFlow();
    // A preset is made from the file of the shown image, so without one there is nothing to do.
    if (!flow || flow->GetCurrentImageSpec().GetName().empty()) return;
    CRawImageFile file(flow->GetCurrentImageSpec());
    // Only the list is filled anew. The new preset isn't selected; the former choice comes back in
    // OnNeutralizationChanged.
    if (flow->AddNeutralizationPreset(file)) FillNeutralizationList();
}

void CNewModifySelectedDialog::DeletePreset() {
    CPreferences& preferences = m_context.preferences;
    // The list now stands on "Delete...", so the preset is taken from the last real choice: row 6
    // gives number 1.
    const std::int32_t number = m_neutralizationEntry - kFirstPreset;
    const CNeutralization* preset = preferences.GetNeutralization(number);
    if (!preset) return;
    const CString question = GetLocalizedString("Do you really want to delete neutralization:", 44150);
    if (ShowMessageBoxEx(question + "\n" + preset->GetName().c_str(), -1, nullptr, MB_ICONWARNING | MB_YESNO,
                         this) != IDYES)
        return;

    // Preferences and list lose the same entry, so that a row less kFirstPreset is still the
    // number of its preset.
    preferences.RemoveNeutralization(number);
    m_neutralization.DeleteItem(m_neutralizationEntry);
    // Counted after the removal. If no preset is left and there are no gains, the choice falls
    // back to "Shown Image" and the list gets disabled.
    const bool needsPreset = !m_context.shownImageHasGains && preferences.GetNeutralizationCount() > 0;
    m_neutralizationEntry = needsPreset ? kFirstPreset : kShownImage;
    if (CCaptureFlow* flow = m_context.handler.GetCaptureFlow()) flow->OnNeutralizationPresetsChanged();
}

// ---- Keywords and tips

void CNewModifySelectedDialog::OnAddKeyword() {
    const CString keyword = CGetText(GetLocalizedString("Add keyword:", 41683), this).AskText();
    // An empty answer adds nothing.
    if (!keyword.IsEmpty()) m_keywords.AddString(keyword);
}

void CNewModifySelectedDialog::OnRemoveKeywords() {
    const std::vector<int> selected = m_keywords.GetSelItems();
    // From the last row to the first, because deleting a row moves up those below it. With rows 1
    // and 3 selected, deleting 1 first would make the old row 3 row 2, and the wrong one would go.
    for (const int row : selected | std::views::reverse)
        m_keywords.DeleteString(row);
}

bool CNewModifySelectedDialog::PreTranslateMessage(MSG* message) {
    // Passed on before the message is handled, so that the tip sees the mouse move over the
    // controls.
    m_toolTip.RelayEvent(message);
    return CDisclosureWindow::PreTranslateMessage(message);
}

// Shows a text in full where it doesn't fit.
void CNewModifySelectedDialog::OnToolTipDisplay(NMHDR* notification) {
    auto& display = *reinterpret_cast<NM_PPTOOLTIP_DISPLAY*>(notification);
    // For a text field it is the whole text and the whole field. For the keywords, both are
    // replaced by those of the row under the mouse.
    CString text = display.tool->GetWindowText();
    CRect place = display.tool->GetClientRect();
    if (display.tool == &m_keywords) {
        bool outside = false;
        const int row = m_keywords.ItemFromPoint(display.point, outside);
        text = outside ? CString() : m_keywords.GetText(row);
        m_keywords.GetItemRect(row, &place);
        // A row that is partly scrolled out counts only with its visible part.
        place &= m_keywords.GetClientRect();
    }
    // A text of 180 pixels in a field of 150 gets a tip, one of 120 doesn't. A text that fits
    // exactly counts as cut.
    const bool isCut = !text.IsEmpty() && GetWindowTextExtent(text, display.tool).cx >= place.Width();
    display.ti->text = isCut ? text : CString();
    display.tool->ClientToScreen(&place);
    // The tip lies over the field or row itself, in screen coordinates, so that the text is read
    // in its own place.
    display.position = place.TopLeft();
}

// ---- Closing

void CNewModifySelectedDialog::OnOK() {
    // Lists of settings would take such a name for the header of a group.
    if (GetOwnerItemCheck("hdi0") && GetStdText(this, "snam").ends_with(" ===")) {
        ShowMessageBox(GetLocalizedString("Illegal setting name.", 41918));
        // Nothing has been stored yet, so the name of the last job can be put back, and the dialog
        // stays open.
        SetOwnerItemText("snam", m_options.m_SettingName);
        return;
    }
    // Set before StoreSetting, which returns at once without it.
    m_options.m_bApplySetting = GetOwnerItemCheck("hdi0");
    StoreSetting();
    StoreTexts();
    StoreNeutralization();
    m_options.m_Processing = !GetOwnerItemCheck("hdi4")                  ? JobProcessing::kNone
                             : m_processing.GetCurSel() == kProcessEntry ? JobProcessing::kProcess
                                                                         : JobProcessing::kUnprocess;
    // A named file stays the scope, as the hidden list has no say in it.
    if (m_options.m_JobScope != JobScope::kNamedFile)
        m_options.m_JobScope = static_cast<JobScope>(m_scope.GetCurSel());
    StoreLayout();
    EndDialog(IDOK);
}

void CNewModifySelectedDialog::OnCancel() {
    StoreLayout();
    EndDialog(IDCANCEL);
}

void CNewModifySelectedDialog::ReadListedSettings() {
    for (int item = 1; item < m_settingSource.GetCount(); ++item) {
        // Headers of groups and the like have no setting to load.
        if (!m_settingSource.IsSelectableItem(item)) continue;
        auto correction = std::make_unique<CImageCorrection>();
        auto description = std::make_unique<CImageDescription>();
        // A setting that can't be loaded gets no entry, and StoreSetting then leaves the job
        // without a source.
        if (!m_context.setups->LoadSettingById(m_settingSource.GetItemValue(item), *correction, *description))
            continue;
        // Pictures keep their crops, and a size that was kept while the shown one's was pulled belongs to
        // that.
        if (description->HasCrop() && GetShownImage() &&
            HasSameCrop(*description, *GetShownImage()->GetDescription()))
            description->SetCrop(0, 0, 0, 0);
        else
            description->RemoveCrop();
        // The key is the row. This holds because the list of sources isn't changed after the
        // dialog has opened.
        m_listedSettings[item] =
            std::make_unique<CImageSetting>(std::move(correction), std::move(description));
    }
}

void CNewModifySelectedDialog::StoreSetting() {
    if (!m_options.m_bApplySetting) return;
    m_options.m_SettingMode = static_cast<JobSettingMode>(m_settingMode.GetCurSel());
    // No source means that the setting of the shown image is used, so the one of the last job must
    // not stay.
    m_options.m_pSettingSource.reset();
    m_options.m_bKeepCrop = IsSetupChosen();
    // For the shown image its crop is stored as fractions. With a setup the images keep their own
    // crops, and m_Crop is cleared below.
    if (!IsSetupChosen()) return StoreCropOfShownImage();

    const auto chosen = m_listedSettings.find(m_settingSource.GetCurSel());
    if (chosen == m_listedSettings.end()) return;
    // A copy, because m_listedSettings goes away with the dialog while the options are still
    // needed by the job.
    m_options.m_pSettingSource = std::make_unique<CImageSetting>(*chosen->second);
    m_options.m_pSettingSource->SetName(GetSelectedText(this, "setf").String());
    m_options.m_Crop = {};
}

void CNewModifySelectedDialog::StoreCropOfShownImage() {
    const CImageData* image = GetShownImage();
    if (image) m_options.m_Crop = GetCropFractions(*image);
}

// The texts are stored even when their check box is off, so that they are there the next time the
// dialog opens.
void CNewModifySelectedDialog::StoreTexts() {
    m_options.m_SettingName = GetStdText(this, "snam");
    m_options.m_bRename = GetOwnerItemCheck("hdi1");
    m_options.m_RenameBase = GetStdText(this, "name");
    m_options.m_RenameCounter = GetOwnerItemInt("renu");
    m_options.m_bApplyIPTC = GetOwnerItemCheck("hdi2");
    m_options.m_Byline = GetStdText(this, "byli");
    m_options.m_RightsNotice = GetStdText(this, "copr");
    // The list already holds the former keywords from ShowOptions. Without clearing, they would be
    // stored twice.
    m_options.m_Keywords.clear();
    for (int row = 0; row < m_keywords.GetCount(); ++row)
        m_options.m_Keywords.push_back(m_keywords.GetText(row).String());
    m_options.m_bAddToKeywords = GetOwnerItemCheck("adde");
}

void CNewModifySelectedDialog::StoreNeutralization() {
    m_options.m_bNeutralise = GetOwnerItemCheck("hdi3");
    // The former preset is left in the options, so that it is selected again the next time.
    if (!m_options.m_bNeutralise) return;
    // For "Shown Image" the number is 3 - 5 = -2. The code counts on getting null for it, and null
    // in the options then stands for the shown image.
    const CNeutralization* preset =
        m_context.preferences.GetNeutralization(m_neutralizationEntry - kFirstPreset);
    m_options.m_pNeutralisation = preset ? std::make_unique<CNeutralization>(*preset) : nullptr;
}

// Called for OK and Cancel alike, so the open groups and the window state are kept even when the
// job isn't run.
void CNewModifySelectedDialog::StoreLayout() {
    for (std::size_t group = 0; group < m_groups.size(); ++group)
        m_options.m_GroupOpen[group] = m_groups[group].IsExpanded();
    m_context.preferences.StoreWindowState(*this, kWindowState, false);
}

void CNewModifySelectedDialog::OnDestroy() {
    // Saved while the window still exists and has a position to read.
    kPosition.Save(*this);
    CDisclosureWindow::OnDestroy();
}
