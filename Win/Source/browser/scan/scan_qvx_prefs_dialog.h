#pragma once

#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/kits/pp_tool_tip.h"

// The page of the preferences with the defaults for scans into raw capture files: their size, and the texts
// that are written into them. The preferences sheet owns it.
class CScanQvxPrefsDialog : public CPropertyPage {
public:
    CScanQvxPrefsDialog();

    // Before the page is shown.
    void LoadFromPreferences();
    // When the sheet is accepted. True when something has changed.
    bool StoreToPreferences();

    bool OnInitDialog() override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnLeavePercentage();
    void OnLeaveMaximumSize();
    void CorrectNumber(UINT id, int highest, int fallback);
    void OnToolTipDisplay(NMHDR* notification);

    CString m_byline;
    CString m_copyright;
    int m_maximumSize;
    int m_percentage;
    bool m_correcting = false;
    CPPToolTip m_toolTip;
};
