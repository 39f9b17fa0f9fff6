/*
 * Carries out UpdateData: it makes a CDataExchange, and the window's DoDataExchange passes that to
 * the DDX and DDV functions, which move one value each or check it. The flag in the exchange sets
 * the direction, and checks of a value happen only on the way from the controls to the members.
 * The exchange remembers the last control, so a check has to follow the transfer of its own value.
 * A refused value ends everything through an exception that UpdateData turns into false; members
 * saved before it keep their new values.
 */
#include "platform/window/dialogs/data_exchange.h"

#include <charconv>
#include <cmath>
#include <type_traits>

#include "common/scoped_value.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/list_box.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resources.h"

namespace {

// Carries no text, because the user has been told before Fail throws it.
struct ExchangeFailed {};

HWND s_exchanging = nullptr;

// The class library's own texts, which translations may replace.
constexpr int needsIntegerText = 61712;
constexpr int needsNumberText = 61713;
constexpr int integerRangeText = 61714;
constexpr int numberRangeText = 61715;
constexpr int tooLongText = 61716;

// Fifteen digits hide the noise of binary fractions: 0.1 + 0.2 appears as 0.3. The longest
// results, such as -1.23456789012345e-308 with 22 characters, fit the buffer, and the decimal sign
// is a point in every locale.
CString FormatNumber(double value) {
    char text[32];
    const auto result = std::to_chars(text, text + sizeof text, value, std::chars_format::general, 15);
    return CString(text, static_cast<int>(result.ptr - text));
}

// The second value is filled into the result of the first, so the first must not contain %2
// itself. The callers here pass numbers.
CString Fill(const CString& text, const CString& first, const CString& second = {}) {
    CString filled = text;
    filled.Replace("%1", first);
    filled.Replace("%2", second);
    return filled;
}

void ShowNumberRange(const CString& lowest, const CString& highest, bool isInteger) {
    const CString text = isInteger
                             ? GetResourceString(integerRangeText, "Enter a whole number from %1 to %2.")
                             : GetResourceString(numberRangeText, "Enter a number from %1 to %2.");
    AfxMessageBox(Fill(text, lowest, highest), MB_ICONEXCLAMATION);
}

// The whole text must be the number. Half of all keyboards have a comma where others have the decimal point.
template <typename Number>
bool ReadNumber(CString text, Number& number) {
    text.Trim();
    // "1,5" is read as 1.5, and "1,234" as 1.234, since a comma never groups thousands here.
    // "1,234.5" ends up with two points and is refused.
    if (std::is_floating_point_v<Number>) text.Replace(",", ".");
    // from_chars does not accept a leading plus. A lone "+" is left as it is and fails below.
    if (text.GetLength() > 1 && text[0] == '+') text = text.Mid(1);
    const std::string& digits = text.String();
    const char* end = digits.data() + digits.size();
    const auto result = std::from_chars(digits.data(), end, number);
    // Reading stops at the first character that doesn't fit, so the end must be compared too:
    // "12px" would otherwise pass as 12. Empty text is an error already.
    return result.ec == std::errc() && result.ptr == end;
}

// Null when the control is missing or of another class; the callers then leave the value as it is.
// The control counts as the last one even so.
template <typename Control>
Control* Prepare(CDataExchange* exchange, UINT id) {
    return dynamic_cast<Control*>(exchange->PrepareCtrl(id));
}

}  // namespace

bool IsExchangingData(const CWnd* window) {
    // Without the first test, a window that has no handle would match the null that stands for no
    // exchange.
    return s_exchanging && window->m_hWnd == s_exchanging;
}

bool CWnd::UpdateData(bool saveAndValidate) {
    CDataExchange exchange(this, saveAndValidate);
    const ScopedValue exchanging(s_exchanging, m_hWnd);
    try {
        DoDataExchange(&exchange);
        return true;
    } catch (const ExchangeFailed&) {
        return false;
    }
}

CWnd* CDataExchange::PrepareCtrl(UINT id) {
    m_lastControl = id;
    return m_pDlgWnd->GetDlgItem(id);
}

// The focus moves only when saving, where the user has something to correct. This never returns,
// so code after a call can rely on the value being good.
void CDataExchange::Fail() {
    if (CWnd* control = GetLastControl(); control && m_bSaveAndValidate) {
        control->SetFocus();
        SelectWholeText(*control);
    }
    throw ExchangeFailed();
}

void DDX_Control(CDataExchange* exchange, UINT id, CWnd& control) {
    // DoDataExchange runs again with each UpdateData, but an object that has its handle must not
    // be attached twice.
    if (!control.m_hWnd) control.SubclassDlgItem(id, exchange->m_pDlgWnd);
    exchange->PrepareCtrl(id);
}

void DDX_Text(CDataExchange* exchange, UINT id, CString& value) {
    CWnd* control = exchange->PrepareEditCtrl(id);
    if (!control) return;
    if (exchange->m_bSaveAndValidate) {
        value = control->GetWindowText();
    } else if (control->GetWindowText() != value) {
        control->SetWindowText(value);
    }
}

void DDX_Text(CDataExchange* exchange, UINT id, std::string& value) {
    CString text = value;
    DDX_Text(exchange, id, text);
    value = text.String();
}

void DDX_Text(CDataExchange* exchange, UINT id, double& value) {
    CString text = FormatNumber(value);
    DDX_Text(exchange, id, text);
    if (!exchange->m_bSaveAndValidate) return;
    double number = 0;
    // from_chars also reads "inf" and "nan" as numbers, which the second test refuses.
    if (!ReadNumber(text, number) || !std::isfinite(number)) {
        AfxMessageBox(GetResourceString(needsNumberText, "Enter a number."), MB_ICONEXCLAMATION);
        exchange->Fail();
    }
    value = number;
}

// Widened directly, 0.1f would show as 0.100000001490116. By way of its shortest text, "0.1", it
// reaches the control as 0.1.
void DDX_Text(CDataExchange* exchange, UINT id, float& value) {
    // The shortest text that stands for the same number.
    char text[32];
    const auto result = std::to_chars(text, text + sizeof text, value);
    double number = 0;
    std::from_chars(text, result.ptr, number);
    DDX_Text(exchange, id, number);
    value = static_cast<float>(number);
}

// The template in the header passes the limits of the member's type, so 3000000000 for an int is
// read correctly but refused here instead of being cut off. When loading, the value comes back
// unchanged.
std::int64_t ExchangeInteger(CDataExchange* exchange, UINT id, std::int64_t value, std::int64_t lowest,
                             std::int64_t highest) {
    CString text = std::to_string(value);
    DDX_Text(exchange, id, text);
    if (!exchange->m_bSaveAndValidate) return value;
    std::int64_t number = 0;
    if (!ReadNumber(text, number) || number < lowest || number > highest) {
        AfxMessageBox(GetResourceString(needsIntegerText, "Enter a whole number."), MB_ICONEXCLAMATION);
        exchange->Fail();
    }
    return number;
}

void DDX_Check(CDataExchange* exchange, UINT id, int& value) {
    auto* button = Prepare<CButton>(exchange, id);
    if (!button) return;
    if (exchange->m_bSaveAndValidate) {
        value = button->GetCheck();
    } else {
        // A number that is no check state is shown as unchecked.
        button->SetCheck(value < 0 || value > 2 ? 0 : value);
    }
}

void DDX_Check(CDataExchange* exchange, UINT id, bool& value) {
    int check = value;
    DDX_Check(exchange, id, check);
    // The third state, 2, counts as true as well.
    value = check != BST_UNCHECKED;
}

void DDX_CBIndex(CDataExchange* exchange, UINT id, int& index) {
    auto* comboBox = Prepare<CComboBox>(exchange, id);
    if (!comboBox) return;
    if (exchange->m_bSaveAndValidate) {
        index = comboBox->GetCurSel();
    } else {
        comboBox->SetCurSel(index);
    }
}

void DDX_Slider(CDataExchange* exchange, UINT id, int& position) {
    auto* slider = Prepare<CSliderCtrl>(exchange, id);
    if (!slider) return;
    if (exchange->m_bSaveAndValidate) {
        position = slider->GetPos();
    } else {
        slider->SetPos(position);
    }
}

void ShowRangeMessage(std::int64_t lowest, std::int64_t highest) {
    ShowNumberRange(std::to_string(lowest), std::to_string(highest), true);
}

void CheckIntegerRange(CDataExchange* exchange, std::int64_t value, std::int64_t lowest,
                       std::int64_t highest) {
    if (!exchange->m_bSaveAndValidate || (value >= lowest && value <= highest)) return;
    ShowRangeMessage(lowest, highest);
    exchange->Fail();
}

void DDV_MinMaxDouble(CDataExchange* exchange, double value, double lowest, double highest) {
    // Both limits are allowed values. NaN fails both comparisons and is refused.
    if (!exchange->m_bSaveAndValidate || (value >= lowest && value <= highest)) return;
    ShowNumberRange(FormatNumber(lowest), FormatNumber(highest), false);
    exchange->Fail();
}

void DDV_MaxChars(CDataExchange* exchange, const CString& value, int maximum) {
    if (!exchange->m_bSaveAndValidate) {
        // From now on the user cannot type more.
        if (auto* edit = dynamic_cast<CEdit*>(exchange->GetLastControl()))
            edit->SetLimitText(static_cast<UINT>(maximum));
        return;
    }
    // The length is counted in the UTF-16 units of QString, not in bytes: an é is one character
    // here.
    if (ToQString(value.String()).size() <= maximum) return;
    const CString text = GetResourceString(tooLongText, "Enter no more than %1 characters.");
    AfxMessageBox(Fill(text, std::to_string(maximum)), MB_ICONEXCLAMATION);
    exchange->Fail();
}
