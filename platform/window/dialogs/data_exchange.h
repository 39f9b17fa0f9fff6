// Moves values between the controls of a dialog and the members of its object, in DoDataExchange:
//
//     void CSplitDialog::DoDataExchange(CDataExchange* exchange) {
//         CDialog::DoDataExchange(exchange);
//         DDX_Control(exchange, 1737, m_name);
//         DDX_Text(exchange, 1736, m_parts);
//         DDV_MinMaxUInt(exchange, m_parts, 2, m_largest);
//     }
//
// A value that cannot be taken is told to the user, its control gets the focus, and UpdateData returns false.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <string>

#include "platform/window/window.h"

class CDataExchange {
public:
    CDataExchange(CWnd* dialog, bool saveAndValidate)
        : m_bSaveAndValidate(saveAndValidate), m_pDlgWnd(dialog) {}

    // The control of that number. Fail() then goes back to it; an edit gets its text selected.
    CWnd* PrepareCtrl(UINT id);
    CWnd* PrepareEditCtrl(UINT id) { return PrepareCtrl(id); }
    CWnd* GetLastControl() const { return m_pDlgWnd->GetDlgItem(m_lastControl); }
    // Ends the exchange. Say why first.
    [[noreturn]] void Fail();

    const bool m_bSaveAndValidate;  // from the controls to the members
    CWnd* const m_pDlgWnd;

private:
    UINT m_lastControl = 0;
};

// Attaches the object to the control, the first time.
void DDX_Control(CDataExchange* exchange, UINT id, CWnd& control);

void DDX_Text(CDataExchange* exchange, UINT id, CString& value);
void DDX_Text(CDataExchange* exchange, UINT id, std::string& value);
void DDX_Text(CDataExchange* exchange, UINT id, double& value);
void DDX_Text(CDataExchange* exchange, UINT id, float& value);
std::int64_t ExchangeInteger(CDataExchange* exchange, UINT id, std::int64_t value, std::int64_t lowest,
                             std::int64_t highest);
template <std::integral Integer>
void DDX_Text(CDataExchange* exchange, UINT id, Integer& value) {
    using Limits = std::numeric_limits<Integer>;
    constexpr std::int64_t highest =
        sizeof(Integer) < 8 ? static_cast<std::int64_t>(Limits::max()) : INT64_MAX;
    value = static_cast<Integer>(ExchangeInteger(exchange, id, static_cast<std::int64_t>(value),
                                                 static_cast<std::int64_t>(Limits::min()), highest));
}

// 0, 1, or 2 for neither.
void DDX_Check(CDataExchange* exchange, UINT id, int& value);
void DDX_Check(CDataExchange* exchange, UINT id, bool& value);
void DDX_CBIndex(CDataExchange* exchange, UINT id, int& index);
void DDX_Slider(CDataExchange* exchange, UINT id, int& position);

// Each follows the exchange of its value.
void CheckIntegerRange(CDataExchange* exchange, std::int64_t value, std::int64_t lowest,
                       std::int64_t highest);
void DDV_MinMaxDouble(CDataExchange* exchange, double value, double lowest, double highest);
void DDV_MaxChars(CDataExchange* exchange, const CString& value, int maximum);
inline void DDV_MinMaxInt(CDataExchange* exchange, int value, int lowest, int highest) {
    CheckIntegerRange(exchange, value, lowest, highest);
}
inline void DDV_MinMaxUInt(CDataExchange* exchange, std::uint32_t value, std::uint32_t lowest,
                           std::uint32_t highest) {
    CheckIntegerRange(exchange, value, lowest, highest);
}

// The message for a number outside its range, for windows that check by themselves.
void ShowRangeMessage(std::int64_t lowest, std::int64_t highest);

// Whether a window is moving its data at this moment: what its controls report meanwhile is no news for it.
bool IsExchangingData(const CWnd* window);
