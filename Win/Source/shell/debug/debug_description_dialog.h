#pragma once

#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"

// The window of the debug console (debug_console.h owns it): the log's lines, the switches and levels of the
// log, and a way to write a note into the log file.
class CDebugDescriptionDialog : public CThemeDialog {
public:
    static constexpr UINT kTemplate = 403;

    ~CDebugDescriptionDialog() override;

    void AppendLines(const CString& lines);
    void ShowOptions(bool withLevels);

    bool OnInitDialog() override;
    void OnOK() override {}
    void OnCancel() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnShowWindow(bool show, UINT status) override;
    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;
    void OnDestroy() override;

private:
    void FillLevels();
    void ShowLevelTicks();
    void LayOut();

    void OnLevelChosen();
    void OnLogClicked();
    void OnLogFileClicked();
    void OnClear();
    void OnWriteNote();
    void OnOpenInEditor();

    CThemeComboBox m_levels;
    // What was handed to a text editor. Nothing tells when the editor has read it, so it stays until the end.
    std::vector<CString> m_temporaryFiles;
};
