// A modal dialog with the values in which the image's settings differ from their setup.
#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "Win/Source/setups/comparison/setting_differences.h"
#include "Win/Source/setups/forms/table_ctrl.h"

class CPreviewWindow;

class CSetupCompare : public CThemeDialog {
public:
    // Compares, and runs the dialog.
    static void Show(CPreviewWindow& form);

    bool OnInitDialog() override;

private:
    CSetupCompare(const CString& setupName, std::vector<SettingDifference> differences, CWnd* parent);

    const CString m_setupName;
    const std::vector<SettingDifference> m_differences;
    CTableCtrl m_list;
};
