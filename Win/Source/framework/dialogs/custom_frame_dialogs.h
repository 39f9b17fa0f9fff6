#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

// What the editor of custom frames asks the user. They only collect values; the editor checks the names. Run
// them with DoModalWithAppDisabled().

class CNewCustomFrameDialog : public CThemeDialog {
public:
    CNewCustomFrameDialog(const CString& name, bool scanHolder, bool holderScanAllowed,
                          CWnd* parent = nullptr);

    const CString& GetName() const { return m_name; }
    // Never true where it isn't allowed.
    bool GetScanHolder() const { return m_scanHolder; }

    bool OnInitDialog() override;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    CString m_name;
    bool m_scanHolder;
    const bool m_holderScanAllowed;
};

class CRenameCustomFrame : public CThemeDialog {
public:
    CRenameCustomFrame(const CString& prompt, const CString& name, CWnd* parent = nullptr);

    const CString& GetName() const { return m_name; }

    bool OnInitDialog() override;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    CString m_prompt;
    CString m_name;
};

// Accepts from 2 parts up to a maximum.
class CSplitCustomFrameDialog : public CThemeDialog {
public:
    CSplitCustomFrameDialog(const CString& prompt, std::uint32_t partCount, std::uint32_t maximum,
                            CWnd* parent = nullptr);

    std::uint32_t GetPartCount() const { return m_partCount; }

    bool OnInitDialog() override;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    CString m_prompt;
    std::uint32_t m_partCount;
    std::uint32_t m_maximum;
};
