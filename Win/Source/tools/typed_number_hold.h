// For a scope in which the adjustment windows are given other values while somebody may be typing a number
// there. The user types on where the scope began.
#pragma once

#include <cstdint>

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

// So many milliseconds after its last key a text counts as whole.
constexpr std::uint64_t kWithinText = 700;

class CTypedNumberHold {
public:
    // The picture that was shown before another one keeps the last number that was whole. What is typed on
    // waits, and is meant for the new one.
    enum class Values { OfSamePicture, OfAnotherPicture };
    explicit CTypedNumberHold(Values values);
    ~CTypedNumberHold();
    CTypedNumberHold(const CTypedNumberHold&) = delete;
    CTypedNumberHold& operator=(const CTypedNumberHold&) = delete;

private:
    static inline bool s_isHeld = false;

    const Values m_values;
    // Null without the focus, or when an outer scope holds it.
    HWND m_field = nullptr;
    bool m_isTyping = false;
    CString m_text;
    int m_start = 0;
    int m_end = 0;
};
