// The batch scan window's presets: whole lists under a name.
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/batch/dlg_tool_batch_scan.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/shell/busy.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/combo_box.h"

CComboBox& CDlgToolBatchScan::GetPresetCombo() const {
    return *DlgItemGetAs<CComboBox>(this, BatchItem::kPresets);
}

// The item data of the chosen line, as set by FillPresetCombo, or -1 when nothing is chosen.
std::int32_t CDlgToolBatchScan::GetPresetId() const {
    const CComboBox& combo = GetPresetCombo();
    return combo.GetCurSel() == CB_ERR ? -1 : static_cast<std::int32_t>(combo.GetItemData(combo.GetCurSel()));
}

// Rebuilds the list from the stored presets, whose numbers start at 1 and end at the first that
// gives no item. An id that isn't among them, such as -1 or that of a deleted preset, leaves
// nothing chosen.
void CDlgToolBatchScan::FillPresetCombo(std::int32_t selectedId) {
    CComboBox& combo = GetPresetCombo();
    combo.ResetContent();
    int selectedItem = CB_ERR;
    for (std::int32_t number = 1; const std::optional<SetupItem> preset = m_presets.GetItem(number);
         ++number) {
        const int item = combo.AddString(preset->name.c_str());
        combo.SetItemData(item, preset->id);
        if (preset->id == selectedId) selectedItem = item;
    }
    combo.SetCurSel(selectedItem);
    // Keeps OnPresetConfirmed comparing with what the combo box shows now.
    m_shownPreset = GetPresetId();
    UpdateButtons();
}

// The binary presets of older versions are listed, but give no entries.
void CDlgToolBatchScan::OnPresetChosen() {
    // A list that is itself a preset can be dropped without a question. While the program is busy
    // nothing is asked, and a refusal clears the choice.
    if (CBusyLock::IsBusy() || !(m_isPreset || ConfirmDropping(this))) return FillPresetCombo(-1);
    m_shownPreset = GetPresetId();
    BatchList entries;
    const bool wasRead = m_presets.LoadPreset(GetPresetId(), [&](CKeyCoder* archive, CStream*) {
        // Without an archive the entries stay empty, which leads to the error message below.
        if (archive) entries = ReadBatchList(*archive);
    });
    for (const auto& entry : entries)
        entry->AcceptAnyScannerOfModel();
    // The present list is given up only for one that was read and has entries. Otherwise it stays,
    // along with m_isPreset.
    if (wasRead && !entries.empty()) {
        m_entries = std::move(entries);
        m_isPreset = true;
    } else {
        ShowErrorMessage(GetLocalizedString("The preset cannot be read.", 62001));
    }
    ShowEntries();
}

// The same one is chosen again for the next film. Another one brings a notice of its own.
void CDlgToolBatchScan::OnPresetConfirmed() {
    // With nothing chosen both would be -1, and an equal pair alone would load a preset that isn't
    // there.
    if (m_shownPreset != -1 && GetPresetId() == m_shownPreset) OnPresetChosen();
}

void CDlgToolBatchScan::OnSavePreset() try {
    CGetText dialog(GetLocalizedString("Name of the preset:", 62002), this);
    dialog.SetCaption(GetLocalizedString("Save Preset", 62003));
    const std::string name = dialog.AskStdText(m_presets.GetSetupName(GetPresetId()));
    if (name.empty()) return;

    // From here on -1 means that the name is free and a preset is added; any other id is replaced
    // after a question.
    std::int32_t id = m_presets.FindSetupByName(name, true);
    if (id != -1 &&
        !AskYesNoMessage(this, FormatText(GetLocalizedString("Replace the preset \"%s\"?", 62004), {name})))
        return;
    // Writes the finished entries too, unlike StoreWaitingFrames.
    const auto write = [this](CKeyCoder& archive) { WriteBatchList(m_entries, archive); };
    const bool saved = id != -1 ? m_presets.ReplacePreset(id, write)
                                : m_presets.AddPreset(m_presets.MakeUniqueName(name), write, id);
    if (saved)
        m_isPreset = true;
    else
        ShowErrorMessage(GetLocalizedString("The file of the preset cannot be changed.", 62005));
    // Also after a failure, so that the combo box shows what is really stored.
    FillPresetCombo(id);
    static_cast<void>(StoreWaitingFrames());
} catch (...) {
    ReportCurrentException(__FILE__, __LINE__);
}

void CDlgToolBatchScan::OnDeletePreset() {
    const std::int32_t id = GetPresetId();
    if (!AskYesNoMessage(this, FormatText(GetLocalizedString("Delete the preset \"%s\"?", 62006),
                                          {m_presets.GetSetupName(id)})))
        return;
    if (m_presets.DeleteSetup(id))
        m_isPreset = false;
    else
        ShowErrorMessage(GetLocalizedString("The file of the preset cannot be changed.", 62005));
    // After a deletion the id is no longer found and nothing is chosen; after a failure the preset
    // stays chosen.
    FillPresetCombo(id);
    static_cast<void>(StoreWaitingFrames());
}

// The list works without it, on a full disk for example.
bool CDlgToolBatchScan::StoreWaitingFrames() const try {
    // With nothing unsaved, what was stored earlier is removed, and this counts as success.
    if (!HasUnsavedFrames())
        ForgetStoredFrames();
    else if (!m_presets.StoreUnsaved([this](CKeyCoder& file) { WriteWaitingEntries(m_entries, file); }))
        return DebugLog(kDebugLogAlways, "The frames in the batch list were not stored"), false;
    return true;
} catch (const std::exception& failure) {
    // A standard exception becomes false here, so a failed write doesn't stop the caller.
    DebugLog(kDebugLogAlways, "The frames in the batch list were not stored: %s", failure.what());
    return false;
}
