/*
 * Teaches libtiff two private thumbnail tags, and reads, writes and decodes their data.
 * RegisterThumbnailTags has to run before a file is opened, since that is when the fields are
 * added to it. GetOwnData looks at one tag alone; the public functions build on it to make the two
 * tags act as one.
 */
#include "engine/spare/thumbnail_tags.h"

#include <tiffio.h>

#include <mutex>

#include "engine/rawfiles/capture_file/capture_file_tags.h"

namespace {

TIFFExtendProc previousExtender = nullptr;

void AddThumbnailFields(TIFF* file) {
    static char name[] = "Korvelunde Hardware Thumbnail";
    static char newerName[] = "Korvelunde Hardware Thumbnail Version 3";
    // Static, because libtiff goes on using the name pointers after the merge.
    static const TIFFFieldInfo fields[] = {
        {kTagThumbnail, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_BYTE, FIELD_CUSTOM, false, true, name},
        {kTagNewerThumbnail, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_BYTE, FIELD_CUSTOM, false, true, newerName},
    };
    TIFFMergeFieldInfo(file, fields, std::size(fields));
    // Keeps the tags of an extender that was installed earlier.
    if (previousExtender) previousExtender(file);
}

std::span<const std::uint8_t> GetOwnData(TIFF* file, std::uint16_t tag) {
    std::uint32_t count = 0;
    const std::uint8_t* data = nullptr;
    if (!TIFFGetField(file, tag, &count, &data) || !data) return {};
    return {data, count};
}

}  // namespace

void RegisterThumbnailTags() {
    static std::once_flag once;
    // A second installation would get AddThumbnailFields back as the previous extender, and it
    // would then call itself without end.
    std::call_once(once, [] { previousExtender = TIFFSetTagExtender(AddThumbnailFields); });
}

bool SetThumbnailTag(TIFF* file, std::uint16_t tag, std::span<const std::uint8_t> data) {
    // The data may be the library's own, which it frees before it copies.
    const std::vector<std::uint8_t> copy(data.begin(), data.end());
    const auto set = [&](std::uint16_t number) {
        return TIFFSetField(file, number, static_cast<std::uint32_t>(copy.size()), copy.data()) == 1;
    };
    const std::uint16_t other = tag == kTagThumbnail ? kTagNewerThumbnail : kTagThumbnail;
    // Without the second write, a newer tag already in the file would go on hiding the data just
    // set under the older one.
    return set(tag) && (GetOwnData(file, other).empty() || set(other));
}

std::span<const std::uint8_t> GetThumbnailTag(TIFF* file, std::uint16_t tag) {
    const std::span<const std::uint8_t> own = GetOwnData(file, tag);
    const std::span<const std::uint8_t> later = GetOwnData(file, kTagNewerThumbnail);
    return own.empty() || later.empty() ? own : later;
}

std::optional<HardwareThumbnail> ReadHardwareThumbnail(TIFF* file) {
    std::span<const std::uint8_t> record = GetThumbnailTag(file, kTagThumbnail);
    if (record.empty()) record = GetThumbnailTag(file, kTagNewerThumbnail);
    if (record.size() < kThumbnailHeaderBytes) return std::nullopt;

    // libtiff doesn't swap byte arrays, so the words are still in the file's order: the bytes 40
    // 01 (hex) in a little-endian file are 0x0140 = 320.
    const std::size_t high = TIFFIsBigEndian(file) ? 0 : 1;
    const auto word = [&](std::size_t index) {
        return record[2 * index + high] << 8 | record[2 * index + 1 - high];
    };
    const std::size_t start =
        kThumbnailHeaderBytes + (word(0) <= kThumbnailVersion ? kThumbnailReservedBytes : 0);
    // Multiplied as size_t, as two 16-bit sides times 3 can exceed 32 bits. 160 by 120 needs 57600
    // bytes after the start; surplus bytes are ignored.
    const std::size_t byteCount = std::size_t{3} * word(1) * word(2);
    if (byteCount == 0 || start + byteCount > record.size()) return std::nullopt;
    const auto pixels = record.subspan(start, byteCount);
    return HardwareThumbnail{word(1), word(2), {pixels.begin(), pixels.end()}};
}
