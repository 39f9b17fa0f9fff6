/*
 * Lets the user load, save, replace and delete named presets for one group of the image
 * correction, and switch that group on or off. CreateInToolWindow has to run first, since it sets
 * the owner window, the group and the preset handler that the rest relies on. The menu button
 * reads the presets anew, builds a menu and runs the chosen action on the handler. After a load or
 * save, the preset's name and the group's bytes are noted, and the next menu uses them to tick the
 * preset still in use. The switch only posts a message to the tool window.
 */
#include "Win/Source/tools/presets/reload_tools.h"

#include <utility>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/window/menus/menu.h"

namespace {

constexpr UINT kDialog = 494;
constexpr UINT kMenuButton = 2030;
constexpr UINT kToggle = 2031;
constexpr int kMenuIcon = 2030;
constexpr int kOnIcon = 2031;
constexpr int kOffIcon = 2033;

// A menu item's number holds what it does and the id of its preset.
enum class Action { None, FromSetup, SaveNew, Load, Replace, Delete, Count };

std::int32_t MakeCommand(Action action, std::int32_t id = 0) {
    // Count is 6, so Load, which is 3, with id 7 gives 45; OnMenuButton gets the 7 back as 45 / 6
    // and the 3 as 45 % 6. Ids must not be negative, as the remainder would then match no action.
    return id * static_cast<int>(Action::Count) + static_cast<int>(action);
}

CString ToMenuText(const std::string& name) {
    CString text(name.c_str());
    // A single & in a menu text would vanish and underline the letter after it.
    text.Replace("&", "&&");
    return text;
}

void AppendPopup(CMenu& menu, const char* text, Action action, const std::vector<SetupItem>& presets) {
    menu.AppendMenu(MF_POPUP | (presets.empty() ? MF_GRAYED : MF_ENABLED), -1, text);
    CMenu& popup = *menu.GetSubMenu(menu.GetMenuItemCount() - 1);
    for (const SetupItem& preset : presets)
        popup.AppendMenu(MF_STRING, MakeCommand(action, preset.id), ToMenuText(preset.name));
}

// The group's values in the settings in use, as a preset's file holds them.
std::vector<std::uint8_t> WriteGroup(CorrectionGroup group) {
    // Without a correction there are no bytes. NotePreset keeps the result and FillMenu compares
    // it with a fresh one, which spares a comparison value by value.
    if (!GetImageCorrection()) return {};
    const std::unique_ptr<CKeyCoder> archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
    GetImageCorrection()->WriteTaggedGroup(group, *archive);
    CStreamMemory stream;
    archive->SaveToStream(stream, false);
    return stream.GetBytes();
}

void ReportWriteFailure() {
    ShowErrorBox(GetLocalizedString("The preset's file could not be changed.", 63009));
}

}  // namespace

CReloadTools::CReloadTools() = default;
CReloadTools::~CReloadTools() = default;

const MessageMap& CReloadTools::GetMessageMap() const {
    static const MessageMap map(CDialog::GetMessageMap(),
                                {On::Clicked(kMenuButton, &CReloadTools::OnMenuButton),
                                 On::Clicked(kToggle, &CReloadTools::OnToggle)});
    return map;
}

bool CReloadTools::CreateInToolWindow(const CRect& rect, CToolWindow& window, bool on,
                                      CorrectionGroup group) {
    m_window = &window;
    m_group = group;
    m_presets = std::make_unique<CSetupHandlerPart>(GetCatalogueText(kMessCorrPartNames, group + 1));
    if (!Create(kDialog, &window)) return false;
    m_menuButton.SubclassDlgItem(kMenuButton, this);
    m_menuButton.SetIcon(kMenuIcon);
    m_menuButton.SetFlat();
    m_menuButton.SetTooltipText(GetLocalizedString("Presets", 63000));
    m_toggle.SubclassDlgItem(kToggle, this);
    m_toggle.SetIcon(kOnIcon, kOffIcon);
    m_toggle.SetFlat();
    m_toggle.SetTooltipText(GetLocalizedString("Apply these settings", 63001));
    // Not SetButtonState, which would post a toggle message for a state that the window itself has
    // just passed in.
    ShowButtonState(on);
    MoveWindow(rect);
    ShowWindow(SW_SHOWNA);
    return true;
}

// ---- The switch

bool CReloadTools::SetButtonState(bool on) {
    const bool former = m_on;
    ShowButtonState(on);
    // Posted, not sent, so the window reacts after the caller has finished. The cast to CWnd*
    // comes first because the class has two bases, and the receiver can turn the number back only
    // into the pointer type it was made from.
    m_window->PostMessage(kMessagePresetToggled, reinterpret_cast<WPARAM>(static_cast<CWnd*>(this)), on);
    return former;
}

void CReloadTools::ShowButtonState(bool on) {
    m_on = on;
    m_toggle.SetCheck(on);
}

void CReloadTools::EnablePanel(bool enable) {
    m_menuButton.EnableWindow(enable);
    m_toggle.EnableWindow(enable);
}

// ---- The presets

void CReloadTools::OnMenuButton() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!form) return;
    // The handler is set to camera or file setups before it reads the list. The list is read for
    // each menu, since the item numbers are built from its ids.
    m_presets->SwitchList(form->UseCameraSetups());
    m_presets->ReadSetupList(true);
    CMenu menu;
    FillMenu(menu);
    const CRect button = m_menuButton.GetWindowRect();
    // The choice comes back as the return value, not as a command message. A menu closed without a
    // choice gives 0, which splits into Action::None and does nothing.
    const std::int32_t command =
        menu.TrackPopupMenu(TPM_RETURNCMD | TPM_NONOTIFY, button.left, button.bottom, this);

    const std::int32_t id = command / static_cast<int>(Action::Count);
    switch (static_cast<Action>(command % static_cast<int>(Action::Count))) {
        case Action::FromSetup:
            return Load(*GetApp()->GetSetups(), form->GetCurrentSetupId());
        case Action::SaveNew:
            return SaveNew();
        case Action::Load:
            return Load(*m_presets, id);
        case Action::Replace:
            return Replace(id);
        case Action::Delete:
            return Delete(id);
        default:
            break;
    }
}

void CReloadTools::NotePreset(const std::string& name) {
    m_presetName = name;
    // Taken from the correction in use, so the preset's values have to be in it before this is
    // called.
    m_presetValues = WriteGroup(m_group);
}

void CReloadTools::FillMenu(CMenu& menu) const {
    // False as soon as one stored value of the group differs from the noted ones, and true again
    // when it is set back.
    const bool isPresetInUse = m_presetValues == WriteGroup(m_group);
    menu.CreatePopupMenu();
    menu.AppendMenu(MF_STRING, MakeCommand(Action::FromSetup),
                    GetLocalizedString("Reload from Setup", 63002));
    menu.AppendMenu(MF_SEPARATOR);
    std::vector<SetupItem> own;
    for (std::int32_t index = 1; index <= m_presets->GetItemCount(); ++index) {
        const std::optional<SetupItem> item = m_presets->GetItem(index);
        if (!item || item->isHeader) continue;
        menu.AppendMenu(isPresetInUse && item->name == m_presetName ? MF_CHECKED : MF_STRING,
                        MakeCommand(Action::Load, item->id), ToMenuText(item->name));
        // Presets that are not the user's can be loaded but stay out of the Replace and Delete
        // submenus.
        if (item->isUserSetup) own.push_back(*item);
    }
    // The first item and its separator make two, so without presets no second separator follows
    // directly on the first.
    if (menu.GetMenuItemCount() > 2) menu.AppendMenu(MF_SEPARATOR);
    menu.AppendMenu(MF_STRING, MakeCommand(Action::SaveNew), GetLocalizedString("Save Preset...", 63003));
    AppendPopup(menu, GetLocalizedString("Replace", 63004), Action::Replace, own);
    AppendPopup(menu, GetLocalizedString("Delete", 63005), Action::Delete, own);
}

void CReloadTools::Load(CSetupHandlerPart& source, std::int32_t id) {
    if (!source.LoadPart(id, m_group, *GetImageCorrection())) {
        ShowErrorBox(GetLocalizedString("The settings could not be read.", 63008));
        return;
    }
    GetMainPreviewWindow()->UpdateFromImageSetting(false);
    // Only a preset is noted by name. A setup is noted with an empty name, so the menu does not
    // tick the preset that was in use before.
    NotePreset(&source == m_presets.get() ? source.GetSetupName(id) : "");
    m_window->UpdatePreview(0);
}

void CReloadTools::SaveNew() {
    // A shot may come while the name is typed, with values of its own.
    const std::unique_ptr<CImageSetting> shown = GetImageData()->MakeImageSetting();
    const std::string wanted =
        CGetText(GetLocalizedString("Name of the preset:", 63006), m_window, true).AskStdText();
    if (wanted.empty()) return;
    const std::string name = m_presets->MakeUniqueName(wanted);
    std::int32_t id = -1;
    if (name.empty() || !m_presets->AddPart(name, m_group, *shown->GetCorrection(), id))
        return ReportWriteFailure();
    NotePreset(name);
}

void CReloadTools::Replace(std::int32_t id) {
    if (!m_presets->ReplacePart(id, m_group, *GetImageCorrection())) return ReportWriteFailure();
    // The preset now holds the current values, so it becomes the one in use.
    NotePreset(m_presets->GetSetupName(id));
}

void CReloadTools::Delete(std::int32_t id) {
    const CString question = FormatCString(GetLocalizedString("Delete the preset \"%s\"?", 63007),
                                           m_presets->GetSetupName(id).c_str());
    // The second half runs only after a yes, so a refusal neither deletes nor reports anything.
    if (AskYesNo(question) == IDYES && !m_presets->DeleteSetup(id)) ReportWriteFailure();
}
