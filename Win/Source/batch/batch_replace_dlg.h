// Asks what becomes of a file that a batch would replace.
#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

class CBatchEntry;

enum class ReplaceAnswer { Cancel = 0, Replace = 1, ReplaceAll = 2, NewDestination = 3 };

class CBatchReplaceDlg : public CThemeDialog {
public:
    // With NewDestination the entry has its new path.
    static ReplaceAnswer AskReplaceExisting(CBatchEntry& entry, CWnd* parent);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    CBatchReplaceDlg(CBatchEntry& entry, CWnd* parent);

    void OnButton(UINT id);

    CBatchEntry& m_entry;
    ReplaceAnswer m_answer = ReplaceAnswer::Cancel;
};
