/*
 * Turns a field's text into a number and, on an arrow key, hands that number plus one signed step
 * to the callback that its owner gave.
 */
#include "Win/Source/preview/output/edit_up_down_arrow.h"

#include <charconv>
#include <cmath>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/texts/text_functions.h"

float ReadFieldNumber(const CString& text) {
    std::string digits = LocalizeString(text).String();
    TrimSpaces(digits);
    float number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // from_chars also reads "inf" and "nan", which must not get into the callers' arithmetic.
    return std::isfinite(number) ? number : 0;
}

bool CEditUpDownArrow::IsShortcutCandidate(const MSG* message) const {
    return message->wParam == VK_UP || message->wParam == VK_DOWN || IsControlKeyDown();
}

bool CEditUpDownArrow::Step(float by) {
    m_commit(ReadFieldNumber(GetWindowText()) + (IsShiftKeyDown() ? 10 * by : by));
    return true;
}
