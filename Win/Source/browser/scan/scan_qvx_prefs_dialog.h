#pragma once

#include <array>

#include "Win/Source/framework/controls/truncation_tip.h"
#include "platform/window/dialogs/property_sheet.h"

// The page of the preferences with the defaults for scans into raw capture files: their size, and the texts
// that are written into them. The preferences sheet owns it.
class CScanQvxPrefsDialog : public CPropertyPage {
public:
    CScanQvxPrefsDialog();

    // Before the page is shown.
    void LoadFromPreferences();
    // When the sheet is accepted. True when something has changed.
    bool StoreToPreferences();

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnLeavePercentage();
    void OnLeaveMaximumSize();
    void CorrectNumber(UINT id, int highest, int fallback);

    CString m_byline;
    CString m_copyright;
    int m_maximumSize;
    int m_percentage;
    bool m_correcting = false;
    std::array<CExEdit, 4> m_fields;
};
