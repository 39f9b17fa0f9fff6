#pragma once

#include <string>

#include "Win/Source/framework/dialogs/theme_dialog.h"

// Asks for one line of text: the name of a preset or setup, a keyword.
class CGetText : public CThemeDialog {
public:
    // With `checkCharacters` a text that the program's code page can't hold needs the user's consent.
    explicit CGetText(const CString& prompt, CWnd* parent = nullptr, bool checkCharacters = false);

    // Where one of these is empty, the dialog keeps its own text.
    void SetCaption(const CString& caption) { m_caption = caption; }
    void SetOKText(const CString& text) { m_okText = text; }
    void SetCancelText(const CString& text) { m_cancelText = text; }

    // Both run the dialog. Empty when the user cancelled.
    CString AskText(const CString& initialText = {});
    std::string AskStdText(const CString& initialText = {}) { return AskText(initialText).String(); }

    bool OnInitDialog() override;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    CString m_text;
    CString m_prompt;
    CString m_caption;
    CString m_okText;
    CString m_cancelText;
    const bool m_checkCharacters;
};
