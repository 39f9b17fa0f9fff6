#pragma once

#include <functional>

#include "engine/foundation/streams/streamable.h"
#include "platform/base/string.h"

// Protects the program against settings that a newer one wrote: it tells the user and begins with new ones.
class CPreferencesVersionCheck {
public:
    // `beginAnew` gives the record its defaults and stores it.
    CPreferencesVersionCheck(const CStreamable& record, const CString& message,
                             std::function<void()> beginAnew)
        : m_record(record), m_message(message), m_beginAnew(std::move(beginAnew)) {}

    // After the record was read. True when its version is known here.
    bool Check() const;

private:
    const CStreamable& m_record;
    CString m_message;
    std::function<void()> m_beginAnew;
};
