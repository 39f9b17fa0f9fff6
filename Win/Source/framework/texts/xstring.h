#pragma once

#include <cstdint>

#include "engine/foundation/application/application_services.h"
#include "platform/base/string.h"

// A text that is made where it is used: from a format, or from the string table.
class CXString : public CString {
public:
    CXString() = default;
    CXString(const char* text) : CString(text) {}
    CXString(const CString& text) : CString(text) {}
    template <typename First, typename... Others>
    CXString(const char* format, const First& first, const Others&... others) {
        if (format) Format(format, first, others...);
    }
    CXString(std::int32_t id, const char* defaultText) : CString(GetLocalizedString(defaultText, id)) {}
};
