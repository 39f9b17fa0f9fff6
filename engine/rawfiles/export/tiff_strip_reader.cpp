/*
 * Opens a TIFF file in two steps: the first directory is loaded into memory, then the fields that
 * describe the image are looked up and checked. The byte order found in the header governs every
 * number read afterwards. Field values may lie elsewhere in the file, so lookups can move the
 * stream, and it is set to the first pixel at the very end.
 */
#include "engine/rawfiles/export/tiff_strip_reader.h"

#include <algorithm>
#include <tuple>

#include "engine/foundation/streams/stream.h"

namespace {

enum Tag : std::uint16_t {
    kImageWidth = 256,
    kImageLength = 257,
    kBitsPerSample = 258,
    kCompression = 259,
    kPhotometric = 262,
    kStripOffsets = 273,
    kSamplesPerPixel = 277,
};

// Bytes of one number of a field type, and the numbers of one value: a fraction has two.
struct FieldType {
    std::int32_t size;
    std::int32_t numbers;
};

// Signed types share the entry of their unsigned counterparts, and types not listed are read as
// single bytes.
FieldType GetFieldType(std::uint16_t type) {
    switch (type) {
        case 3:
        case 8:
            return {2, 1};
        case 4:
        case 9:
            return {4, 1};
        case 5:
        case 10:
            return {4, 2};
        default:
            return {1, 1};
    }
}

// As Image::colorMode has it; 0 for pictures of another kind.
std::uint16_t GetColorMode(std::uint32_t photometric) {
    switch (photometric) {
        case 1:
            return 1;
        case 2:
            return 3;
        case 5:
            return 4;
        default:
            return 0;
    }
}

bool ReadAll(CStream& stream, void* destination, std::int32_t count) {
    return stream.Read(destination, count) == count;
}

}  // namespace

// Samples per pixel and the strip offset are left out: they affect how a file is read, not the
// picture that comes out.
bool CTiffStripReader::Image::IsLike(const Image& other) const {
    const auto key = [](const Image& image) {
        return std::tie(image.width, image.height, image.bitsPerSample, image.colorMode);
    };
    return key(*this) == key(other);
}

// Takes the most significant byte first. The bytes 01 02 give 258 in a big-endian file and 513 in
// a little-endian one; `size` may be at most 4.
std::uint32_t CTiffStripReader::GetNumber(const std::uint8_t* bytes, std::int32_t size) const {
    std::uint32_t number = 0;
    for (std::int32_t i = 0; i < size; ++i) {
        number = number << 8 | bytes[m_bigEndian ? i : size - 1 - i];
    }
    return number;
}

// The header is read from the current position, so the stream must stand at its start. After
// false, the image may hold values of the refused file.
bool CTiffStripReader::Open(CStream& stream) {
    return ReadDirectory(stream) && ReadImage(stream);
}

bool CTiffStripReader::ReadDirectory(CStream& stream) {
    m_entries.clear();
    std::uint8_t header[8];
    if (!ReadAll(stream, header, 8)) return false;
    // Must be set before the first GetNumber. Any first byte other than 'M' is taken for 'I' and
    // then fails the comparison below unless it is one.
    m_bigEndian = header[0] == 'M';
    const char order = m_bigEndian ? 'M' : 'I';
    if (header[0] != order || header[1] != order || GetNumber(header + 2, 2) != 42) return false;

    stream.Seek(GetNumber(header + 4, 4));
    std::uint8_t number[4];
    if (!ReadAll(stream, number, 2)) return false;
    const std::uint32_t count = GetNumber(number, 2);
    for (std::uint32_t i = 0; i < count; ++i) {
        std::uint8_t bytes[12];
        if (!ReadAll(stream, bytes, 12)) return false;
        Entry entry{static_cast<std::uint16_t>(GetNumber(bytes, 2)),
                    static_cast<std::uint16_t>(GetNumber(bytes + 2, 2)),
                    GetNumber(bytes + 4, 4),
                    {}};
        // Kept as raw bytes, because how they are to be read depends on the field type.
        std::copy_n(bytes + 8, 4, entry.value.begin());
        m_entries.push_back(entry);
    }
    // Where the next directory is.
    return ReadAll(stream, number, 4);
}

// The first entry wins when a tag occurs twice. The pointer is good until the next Open.
const CTiffStripReader::Entry* CTiffStripReader::FindTag(std::uint16_t tag) const {
    const auto found = std::find_if(m_entries.begin(), m_entries.end(),
                                    [&](const Entry& entry) { return entry.tag == tag; });
    return found == m_entries.end() ? nullptr : &*found;
}

void CTiffStripReader::ReadValues(CStream& stream, const Entry& entry, std::uint32_t* values,
                                  std::int32_t& count) const {
    const auto [size, numbers] = GetFieldType(entry.type);
    const std::uint64_t stored = static_cast<std::uint64_t>(entry.count) * numbers;
    // Two 16-bit numbers fill the 4 bytes of the entry; three need 6, and then the entry holds
    // their position instead.
    const bool isInEntry = stored * size <= entry.value.size();
    if (!isInEntry) stream.Seek(GetNumber(entry.value.data(), 4));
    const std::int32_t wanted =
        static_cast<std::int32_t>(std::min<std::uint64_t>(stored, std::max(count, 0)));
    // `count` is the loop variable itself, so a read that fails midway leaves the number of values
    // actually stored.
    for (count = 0; count < wanted; ++count) {
        std::uint8_t bytes[4];
        if (isInEntry) {
            std::copy_n(entry.value.begin() + count * size, size, bytes);
        } else if (!ReadAll(stream, bytes, size)) {
            return;
        }
        values[count] = GetNumber(bytes, size);
    }
}

// Gives 0 for a missing tag or a failed read. ReadImage refuses 0 in every field but the strip
// offset.
std::uint32_t CTiffStripReader::ReadFirstValue(CStream& stream, std::uint16_t tag) const {
    std::uint32_t value = 0;
    std::int32_t count = 1;
    if (const Entry* entry = FindTag(tag)) ReadValues(stream, *entry, &value, count);
    return value;
}

bool CTiffStripReader::ReadImage(CStream& stream) {
    for (const std::uint16_t tag : {kImageWidth, kImageLength, kStripOffsets}) {
        const Entry* entry = FindTag(tag);
        if (!entry || entry->count != 1) return false;
    }
    constexpr std::uint32_t uncompressed = 1;
    if (ReadFirstValue(stream, kCompression) != uncompressed) return false;

    m_image.width = ReadFirstValue(stream, kImageWidth);
    m_image.height = ReadFirstValue(stream, kImageLength);
    m_image.bitsPerSample = static_cast<std::uint16_t>(ReadFirstValue(stream, kBitsPerSample));
    m_image.samplesPerPixel = static_cast<std::uint16_t>(ReadFirstValue(stream, kSamplesPerPixel));
    m_image.stripOffset = ReadFirstValue(stream, kStripOffsets);
    m_image.colorMode = GetColorMode(ReadFirstValue(stream, kPhotometric));
    if (m_image.colorMode == 0 || m_image.samplesPerPixel < m_image.colorMode) return false;
    if (m_image.bitsPerSample != 8 && m_image.bitsPerSample != 16) return false;

    // Divided instead of multiplied, because sizes from a file may be anything.
    const std::int64_t available = stream.GetSize() - m_image.stripOffset;
    // The tests for zero come first because of the division. With 100 x 50 pixels of 6 bytes,
    // 30000 bytes give 30000 / 6 / 100 = 50 rows, which is enough; 29999 give 49 and are refused.
    if (m_image.width == 0 || m_image.height == 0 || available < 0 ||
        available / m_image.GetBytesPerPixel() / m_image.width < m_image.height) {
        return false;
    }
    stream.Seek(m_image.stripOffset);
    return true;
}
