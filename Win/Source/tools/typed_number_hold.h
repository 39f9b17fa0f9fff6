// A number that is being typed into an adjustment window while a shot arrives that cannot wait. The picture
// that is shown keeps the last one that was whole. What is typed on waits, and is meant for the new picture.
#pragma once

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

class CTypedNumberHold {
public:
    CTypedNumberHold();
    ~CTypedNumberHold();
    CTypedNumberHold(const CTypedNumberHold&) = delete;
    CTypedNumberHold& operator=(const CTypedNumberHold&) = delete;

private:
    // Null when there is none.
    HWND m_field = nullptr;
    CString m_text;
    int m_start = 0;
    int m_end = 0;
};
