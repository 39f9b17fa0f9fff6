// The first page of the setup sheet, which owns it: chooses, saves, renames and deletes setups.
#pragma once

#include <functional>

#include "Win/Source/setups/forms/table_ctrl.h"
#include "platform/window/dialogs/property_sheet.h"

class CSetupDraft;

class CSetupListPage : public CPropertyPage {
public:
    explicit CSetupListPage(CSetupDraft& draft);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void FillList();
    void ShowCurrentSetup();
    // Tells the user when the change fails.
    void ChangeSetups(const std::function<bool()>& change);

    void OnSelectionChanged();
    void OnSave();
    void OnSaveAs();
    void OnRename();
    void OnDelete();

    CSetupDraft& m_draft;
    CTableCtrl m_list;
    bool m_filling = false;
};

// "Setup - " and the name.
CString GetSetupSheetTitle(const CSetupDraft& draft);
