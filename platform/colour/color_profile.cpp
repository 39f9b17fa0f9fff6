/*
 * Reads, changes and saves ICC profiles as one string of bytes: a header of 128 bytes, a count of
 * elements, a table with 12 bytes for each, then their data. Open() and Read() let in what the
 * lcms2 library can open and convert with, while Create starts from an empty profile that isn't
 * tested. The getters decode the bytes at each call, and the setters change them in memory.
 * Nothing reaches the file before Save().
 */
#include "platform/colour/color_profile.h"

#include <lcms2.h>

#include <algorithm>

#include "common/clock.h"
#include "platform/base/error.h"
#include "platform/base/file.h"

namespace {

// All numbers in a profile are big-endian.
constexpr std::size_t kHeaderSize = 128;
constexpr std::size_t kTableEntrySize = 12;
// Some printers' profiles have tens of megabytes.
constexpr std::uint64_t kLargestProfile = 256 << 20;

// The caller sees to it that four bytes lie at the offset. The cast to unsigned matters: a char
// such as 0xFF could otherwise be negative and set all the higher bits.
std::uint32_t ReadWord(std::string_view bytes, std::size_t offset) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < 4; ++i) {
        value = value << 8 | static_cast<std::uint8_t>(bytes[offset + i]);
    }
    return value;
}

void WriteWord(std::string& bytes, std::size_t offset, std::uint32_t value) {
    for (std::size_t i = 0; i < 4; ++i) {
        bytes[offset + i] = static_cast<char>(value >> (24 - 8 * i));
    }
}

void AppendWord(std::string& bytes, std::uint32_t value) {
    bytes.append(4, '\0');
    WriteWord(bytes, bytes.size() - 4, value);
}

// Header and a count of zero elements, 132 bytes in all, so that GetHeader() and ReadElements()
// find every word they read. The size goes to offset 0, and the time to offset 24 as six numbers
// of two bytes: the year 2024 becomes 07 E8.
std::string MakeEmptyProfile() {
    std::string bytes(kHeaderSize + 4, '\0');
    WriteWord(bytes, 0, static_cast<std::uint32_t>(bytes.size()));
    const LocalTime now = GetLocalTime();
    int offset = 24;
    for (const int part : {now.year, now.month, now.day, now.hour, now.minute, now.second}) {
        bytes[offset++] = static_cast<char>(part >> 8);
        bytes[offset++] = static_cast<char>(part);
    }
    WriteWord(bytes, 36, ProfileSignature("acsp"));
    return bytes;
}

// A display and a printer are converted to, and from for a proof; a scanner only from.
bool HasConversions(cmsHPROFILE profile) {
    // Matrices and curves can be inverted, so such a profile serves both directions. Tables work
    // one way, which is why the two are asked for separately below.
    if (cmsIsMatrixShaper(profile)) return true;
    const bool from = cmsIsCLUT(profile, INTENT_PERCEPTUAL, LCMS_USED_AS_INPUT);
    const bool to = cmsIsCLUT(profile, INTENT_PERCEPTUAL, LCMS_USED_AS_OUTPUT);
    const cmsProfileClassSignature deviceClass = cmsGetDeviceClass(profile);
    const bool needsBoth = deviceClass == cmsSigDisplayClass || deviceClass == cmsSigOutputClass;
    return needsBoth ? from && to : from || to;
}

// Reading goes through the library, which refuses what no program could use. But of a file that was cut short
// it only leaves out the lost elements.
bool IsProfile(const std::string& bytes) {
    const cmsHPROFILE profile =
        cmsOpenProfileFromMem(bytes.data(), static_cast<cmsUInt32Number>(bytes.size()));
    if (!profile) return false;
    const bool isUsable = HasConversions(profile);
    cmsCloseProfile(profile);
    return isUsable;
}

}  // namespace

CColorProfile::CColorProfile(const CString& path, std::string bytes, bool writable)
    : m_path(path), m_bytes(std::move(bytes)), m_writable(writable) {}

std::shared_ptr<CColorProfile> CColorProfile::Read(std::string bytes) {
    if (IsProfile(bytes))
        return std::shared_ptr<CColorProfile>(new CColorProfile("", std::move(bytes), false));
    SetLastError(ERROR_INVALID_DATA);
    return nullptr;
}

std::shared_ptr<CColorProfile> CColorProfile::Open(const CString& path, Access access) {
    try {
        if (access == Access::Create) {
            return std::shared_ptr<CColorProfile>(new CColorProfile(path, MakeEmptyProfile(), true));
        }
        // Opening for writing here makes a file that can't be written fail now and not at Save().
        // The handle is closed on return; later work is done on the bytes alone.
        CFile file(path, access == Access::Write ? CFile::modeReadWrite : CFile::modeRead);
        const std::uint64_t length = file.GetLength();
        // A file above the limit is not read at all: the buffer stays empty, IsProfile() refuses
        // it, and the caller gets ERROR_INVALID_DATA. The second resize drops the rest of the
        // buffer when fewer bytes arrive than the length promised.
        std::string bytes(length <= kLargestProfile ? length : 0, '\0');
        bytes.resize(file.Read(bytes.data(), bytes.size()));
        if (!IsProfile(bytes)) {
            SetLastError(ERROR_INVALID_DATA);
            return nullptr;
        }
        return std::shared_ptr<CColorProfile>(
            new CColorProfile(path, std::move(bytes), access == Access::Write));
    } catch (const CFileException& failure) {
        SetLastError(failure.m_lOsError);
        return nullptr;
    }
}

ColorProfileHeader CColorProfile::GetHeader() const {
    const auto word = [this](std::size_t offset) { return ReadWord(m_bytes, offset); };
    return {.preferredCMM = word(4),
            .version = word(8),
            .deviceClass = word(12),
            .dataColorSpace = word(16),
            .connectionSpace = word(20),
            .platform = word(40),
            .manufacturer = word(48),
            .renderingIntent = word(64),
            .illuminant = {word(68), word(72), word(76)},
            .creator = word(80)};
}

CString CColorProfile::GetDescription() const {
    const cmsHPROFILE profile =
        cmsOpenProfileFromMem(m_bytes.data(), static_cast<cmsUInt32Number>(m_bytes.size()));
    if (!profile) return {};
    // Zeroed beforehand, so that the text is empty when the library finds no description and
    // writes nothing.
    char text[256] = {};
    cmsGetProfileInfoASCII(profile, cmsInfoDescription, "en", "US", text, sizeof text);
    cmsCloseProfile(profile);
    std::string name = text;
    std::erase_if(name, [](unsigned char character) { return character < ' ' || character == 0x7F; });
    return name;
}

bool CColorProfile::SetHeader(const ColorProfileHeader& header) {
    if (!m_writable) {
        SetLastError(ERROR_ACCESS_DENIED);
        return false;
    }
    // The offsets are those that GetHeader() reads; a field added to one belongs in the other. The
    // size, the time and the signature "acsp" are left as they are.
    const std::pair<std::size_t, std::uint32_t> fields[] = {
        {4, header.preferredCMM},    {8, header.version},          {12, header.deviceClass},
        {16, header.dataColorSpace}, {20, header.connectionSpace}, {40, header.platform},
        {48, header.manufacturer},   {64, header.renderingIntent}, {68, header.illuminant[0]},
        {72, header.illuminant[1]},  {76, header.illuminant[2]},   {80, header.creator},
    };
    for (const auto& [offset, value] : fields) {
        WriteWord(m_bytes, offset, value);
    }
    return true;
}

// The views point into m_bytes and are good until it next changes. Entries whose data reach beyond
// the end are left out, so SetElement(), which builds on this list, drops them from the profile.
std::vector<CColorProfile::Element> CColorProfile::ReadElements() const {
    std::vector<Element> elements;
    const std::uint64_t count = ReadWord(m_bytes, kHeaderSize);
    // The count comes from the file and may be far too high; the break ends the loop where the
    // bytes do. In 64 bits neither the entry's place nor offset + size can wrap around.
    for (std::uint64_t i = 0; i < count; ++i) {
        const std::uint64_t entry = kHeaderSize + 4 + i * kTableEntrySize;
        if (entry + kTableEntrySize > m_bytes.size()) break;
        const std::uint64_t offset = ReadWord(m_bytes, entry + 4);
        const std::uint64_t size = ReadWord(m_bytes, entry + 8);
        if (offset + size > m_bytes.size()) continue;
        elements.push_back({ReadWord(m_bytes, entry), std::string_view(m_bytes).substr(offset, size)});
    }
    return elements;
}

std::string CColorProfile::GetElement(std::uint32_t signature) const {
    const std::vector<Element> elements = ReadElements();
    const auto found = std::ranges::find(elements, signature, &Element::signature);
    return found == elements.end() ? std::string() : std::string(found->data);
}

// Adds the element or replaces the first of its signature, then lays out table and data anew.
// Elements that shared their data get a copy each. Empty data are refused, so nothing can be
// removed this way.
bool CColorProfile::SetElement(std::uint32_t signature, std::string_view data) {
    if (!m_writable || data.empty()) {
        SetLastError(m_writable ? ERROR_INVALID_PARAMETER : ERROR_ACCESS_DENIED);
        return false;
    }
    std::vector<Element> elements = ReadElements();
    const auto found = std::ranges::find(elements, signature, &Element::signature);
    if (found == elements.end())
        elements.push_back({signature, data});
    else
        found->data = data;

    std::string table;
    std::string contents;
    AppendWord(table, static_cast<std::uint32_t>(elements.size()));
    // The data begin behind the whole table: with two elements at 132 + 2 * 12 = 156.
    const std::size_t start = kHeaderSize + 4 + elements.size() * kTableEntrySize;
    for (const Element& element : elements) {
        AppendWord(table, element.signature);
        AppendWord(table, static_cast<std::uint32_t>(start + contents.size()));
        AppendWord(table, static_cast<std::uint32_t>(element.data.size()));
        contents += element.data;
        // Each element starts at a multiple of four, while the table keeps its true size. After 5
        // bytes at 156 come three zeros, and the next offset is 164.
        contents.resize((contents.size() + 3) / 4 * 4);
    }
    // The elements, and perhaps the caller's data, are views into the old bytes, so these are
    // replaced only once everything has been copied out of them.
    m_bytes = m_bytes.substr(0, kHeaderSize) + table + contents;
    WriteWord(m_bytes, 0, static_cast<std::uint32_t>(m_bytes.size()));
    return true;
}

bool CColorProfile::Save() const {
    try {
        // The path is written through a CSafeFile, and Commit() comes after the last byte, so a
        // Write() that throws never gets to it.
        CSafeFile file(m_path);
        file.Write(m_bytes.data(), m_bytes.size());
        file.Commit();
        return true;
    } catch (const CFileException& failure) {
        SetLastError(failure.m_lOsError);
        return false;
    }
}
