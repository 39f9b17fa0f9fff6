#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

struct SourcePlace;

// For developers: turns a crash address into module, function and line, by a linker's map file. Modal.
class CMapFileAnaLyser : public CThemeDialog {
public:
    explicit CMapFileAnaLyser(CWnd* parent = nullptr);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnBrowse();
    void OnClear();
    void OnAnalyze();
    void ShowPlace(const SourcePlace& place);
};
