#pragma once

// "Load Images": which images are fetched from a camera back, and what their files are called. A modal
// dialog.

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "engine/capture/browser/thumbnail_handler.h"

class CLoadSolvaneImages : public CThemeDialog {
public:
    CLoadSolvaneImages(JobScope transferMode, CWnd* parent);

    // After IDOK. The name holds no path separator.
    TransferOptions GetOptions() const;

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnChangeName();
    void OnRenumber();
    void EnableField(UINT id, bool enable);

    CThemeComboBox m_TransferCombo;
    int m_TransferMode;
    bool m_bDeleteAfter = false;
    bool m_bChangeName = false;
    CString m_Name;
    bool m_bRenumber = false;
    UINT m_StartNumber = 0;
};
