// Makes libtiff know the two private tags in which raw capture files keep their thumbnail, for those who open
// such files with it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

typedef struct tiff TIFF;

// For the files that are opened from now on. It may be called any number of times.
void RegisterThumbnailTags();

// The two tags (capture_file/capture_file_tags.h) share their data: setting one replaces that of both, and in
// a file with both the later one holds.
bool SetThumbnailTag(TIFF* file, std::uint16_t tag, std::span<const std::uint8_t> data);
// The library's, as long as the directory is the current one. Empty without the tag.
std::span<const std::uint8_t> GetThumbnailTag(TIFF* file, std::uint16_t tag);

struct HardwareThumbnail {
    std::int32_t width;
    std::int32_t height;
    std::vector<std::uint8_t> rgb;
};
// Nothing when there is none, or it is damaged.
std::optional<HardwareThumbnail> ReadHardwareThumbnail(TIFF* file);
