/*
 * Decodes a PNG file in memory with libpng's simplified interface, which reports failures as
 * results that become exceptions here.
 */
#include <png.h>

#include <memory>
#include <stdexcept>

#include "platform/image/codecs.h"

ImagePixels DecodePng(std::span<const std::uint8_t> file, std::int64_t mostPixels) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, void (*)(png_image*)> release(&image, png_image_free);
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size())) {
        throw std::runtime_error(image.message);
    }
    const bool hasAlpha = image.format & PNG_FORMAT_FLAG_ALPHA;
    // Set between the two reading calls, this makes libpng convert palettes, grey and 16-bit
    // samples to 8-bit RGB or RGBA.
    image.format = hasAlpha ? PNG_FORMAT_RGBA : PNG_FORMAT_RGB;
    ImagePixels pixels = MakePixels(image.width, image.height, hasAlpha ? 4 : 3, mostPixels);
    if (!png_image_finish_read(&image, nullptr, pixels.samples.data(), 0, nullptr)) {
        throw std::runtime_error(image.message);
    }
    return pixels;
}
