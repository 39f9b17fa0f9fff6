// An ICC profile, held in memory. One that is only read keeps its file's bytes as they are.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/string.h"

// The number of a four-letter signature such as "RGB ".
constexpr std::uint32_t ProfileSignature(const char (&letters)[5]) {
    std::uint32_t number = 0;
    for (int i = 0; i < 4; ++i) {
        number = number << 8 | static_cast<std::uint8_t>(letters[i]);
    }
    return number;
}

// The fields of a profile's header that a program sets or asks for.
struct ColorProfileHeader {
    std::uint32_t preferredCMM = 0;
    std::uint32_t version = 0x02100000;
    std::uint32_t deviceClass = 0;
    std::uint32_t dataColorSpace = 0;
    std::uint32_t connectionSpace = 0;
    std::uint32_t platform = 0;
    std::uint32_t manufacturer = 0;
    std::uint32_t renderingIntent = 0;
    // X, Y and Z with 16 bits after the point.
    std::array<std::uint32_t, 3> illuminant{};
    std::uint32_t creator = 0;
};

class CColorProfile {
public:
    // Create begins with an empty profile, which Save() puts in place of a file that exists.
    enum class Access { Read, Write, Create };

    // Null, with the last error set, when the file is missing or holds no profile.
    static std::shared_ptr<CColorProfile> Open(const CString& path, Access access = Access::Read);
    // One that a picture carries, for instance.
    static std::shared_ptr<CColorProfile> Read(std::string bytes);

    // What the file holds, or will hold.
    const std::string& GetBytes() const { return m_bytes; }
    const CString& GetPath() const { return m_path; }
    ColorProfileHeader GetHeader() const;
    // Its name for people, in English, without control characters. Empty when it has none.
    CString GetDescription() const;

    // For profiles that were opened for writing; the changes are in the file after Save(). These answer
    // false, with the last error set, when it didn't work.
    bool SetHeader(const ColorProfileHeader& header);
    bool SetElement(std::uint32_t signature, std::string_view data);
    bool Save() const;

    // Empty when the profile has none.
    std::string GetElement(std::uint32_t signature) const;

private:
    // The data lie in m_bytes.
    struct Element {
        std::uint32_t signature;
        std::string_view data;
    };

    CColorProfile(const CString& path, std::string bytes, bool writable);
    std::vector<Element> ReadElements() const;

    CString m_path;
    std::string m_bytes;
    bool m_writable;
};
