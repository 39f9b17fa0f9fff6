// The batch scan window: a list of frames, each with the settings that the form had when it was added and a
// file of its own, which are scanned in one run. Lists can be kept as presets. The application owns it.
#pragma once

#include "Win/Cross/Source/settings/setup_handler_batch_pc.h"
#include "Win/Source/batch/batch_entry.h"
#include "Win/Source/setups/forms/table_window.h"

class CBatchRun;
class CComboBox;

class CDlgToolBatchScan : public CTableWindow {
public:
    using CTableWindow::CTableWindow;

    // Follows the device, its feeder, and the feeder position of the image's description.
    void UpdateSourceButtons();
    // The progress of any long operation.
    void OnBatchNotification(std::uint32_t position, std::uint32_t rangeStart, std::uint32_t rangeEnd);

    // Asks when frames still wait that no preset has. False when the user wants to keep them.
    bool ConfirmDropping(CWnd* owner) const;
    // For a session that ends before anybody is asked about them. The next one begins with the same frames.
    // False when they couldn't be stored.
    bool StoreWaitingFrames() const;
    // The user has agreed.
    void ForgetStoredFrames() const { m_presets.ForgetUnsaved(); }

    bool OnInitDialog() override;
    bool IsTextInputFocused() const override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    // Whether frames wait that no preset has.
    bool HasUnsavedFrames() const;
    void ShowEntries();
    void ListEntries();
    void UpdateButtons();
    // Null for none, and while a command runs.
    CBatchEntry* GetEntryToChange() const;
    void TakeCurrentSettings(CBatchEntry& entry, std::int16_t place) const;
    CString ProposePath() const;
    bool AskForOwnPath(CBatchEntry& entry);

    void OnAdd();
    void OnShow();
    void OnRowChanged();
    void OnUpdateEntry();
    void OnChangeFile();
    void OnRemove();
    void OnClear();
    void OnPositionEntered();
    void OnPreviewEach();
    bool ConfirmFilm();
    void OnScan();
    void OnStop();

    // batch_presets.cpp
    CComboBox& GetPresetCombo() const;
    // -1 for none.
    std::int32_t GetPresetId() const;
    void FillPresetCombo(std::int32_t selectedId);
    void OnPresetChosen();
    void OnPresetConfirmed();
    void OnSavePreset();
    void OnDeletePreset();

    BatchList m_entries;
    // They are a preset's.
    bool m_isPreset = false;
    // That the list of presets shows; -1 for none.
    std::int32_t m_shownPreset = -1;
    // Typed since the selected row was chosen.
    bool m_hasNewPosition = false;
    CSetupHandlerBatchPC m_presets;
    // Not owned; null unless the batch runs.
    CBatchRun* m_pRun = nullptr;
};
