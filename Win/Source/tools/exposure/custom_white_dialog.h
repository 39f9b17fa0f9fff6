#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

// Asks whether the current capture becomes the back's white reference (IDOK), or the back's own one returns.
class CCustomWhiteDialog : public CThemeDialog {
public:
    static constexpr int kReset = 1995;

    explicit CCustomWhiteDialog(CWnd* parent) : CThemeDialog(448, parent) {}

protected:
    const MessageMap& GetMessageMap() const override {
        static const MessageMap map(CThemeDialog::GetMessageMap(),
                                    {On::Clicked(kReset, &CCustomWhiteDialog::OnReset)});
        return map;
    }

private:
    void OnReset() { EndDialog(kReset); }
};
