/*
 * Converts between JPEG data and rows of 8-bit samples with libjpeg. Both directions set up an
 * error handler that throws, then a guard that frees the codec, and then follow the library's
 * fixed order: settings, header, rows. Compressed output is gathered in a buffer that goes to the
 * CFile whenever it is full and once more at the end.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <stdexcept>

// After <cstdio>, which it needs.
#include <jpeglib.h>

#include "platform/base/file.h"
#include "platform/image/codecs.h"

namespace {

constexpr int kDotsPerInch = 1;

// The library wants its error handler not to return. It holds nothing that jpeg_destroy would not free, so an
// exception may pass through it.
struct Errors : jpeg_error_mgr {
    Errors() {
        // This fills in every handler, so the replacements have to come after it.
        jpeg_std_error(this);
        output_message = [](j_common_ptr) {};
        error_exit = [](j_common_ptr codec) {
            char text[JMSG_LENGTH_MAX];
            codec->err->format_message(codec, text);
            throw std::runtime_error(text);
        };
    }
};

// Hands the library a buffer and passes its content on to the file. The file must outlive this
// object, and this object the compression.
struct FileDestination : jpeg_destination_mgr {
    explicit FileDestination(CFile& file) : m_file(file) {
        // Writes nothing yet, but points the library at the empty buffer.
        Write(0);
        init_destination = [](j_compress_ptr) {};
        empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            // The library expects the whole buffer to be written here, whatever free_in_buffer
            // says at that moment.
            Of(codec).Write(kBufferSize);
            return TRUE;
        };
        term_destination = [](j_compress_ptr codec) {
            // Only the used part: with 262144 bytes of buffer and 262000 still free, 144 are
            // written.
            Of(codec).Write(kBufferSize - codec->dest->free_in_buffer);
        };
    }

private:
    static constexpr std::size_t kBufferSize = 1 << 18;
    static FileDestination& Of(j_compress_ptr codec) { return static_cast<FileDestination&>(*codec->dest); }

    void Write(std::size_t count) {
        if (count > 0) m_file.Write(m_buffer.data(), count);
        next_output_byte = m_buffer.data();
        free_in_buffer = kBufferSize;
    }

    CFile& m_file;
    std::vector<JOCTET> m_buffer = std::vector<JOCTET>(kBufferSize);
};

// Calls the library's destroy function for a codec on the stack, also when an exception leaves the
// function.
template <class Codec>
using CodecGuard = std::unique_ptr<Codec, void (*)(Codec*)>;

// The library's row type is not const even for input; compression only reads through it. The
// product is formed in std::size_t, as a gigapixel of RGB would overflow 32 bits.
JSAMPROW GetRow(const ImagePixels& pixels, std::size_t row) {
    return const_cast<JSAMPROW>(pixels.samples.data() + row * pixels.width * pixels.channels);
}

std::vector<std::uint8_t> ReadProfile(jpeg_decompress_struct& codec) {
    JOCTET* bytes = nullptr;
    unsigned int size = 0;
    if (!jpeg_read_icc_profile(&codec, &bytes, &size)) return {};
    // The library allocates the profile with malloc and leaves it to the caller, so it is freed
    // even if the copy throws.
    const std::unique_ptr<JOCTET, void (*)(void*)> owner(bytes, std::free);
    return {bytes, bytes + size};
}

// Readers join the parts of a block that needs several APP13 segments.
void WriteResources(jpeg_compress_struct& codec, std::span<const std::uint8_t> resources) {
    constexpr char signature[] = "Photoshop 3.0";
    // A segment's 16-bit length counts its own 2 bytes, which leaves 65533. The signature takes 14
    // with its closing zero, so 100000 bytes of resources become parts of 65519 and 34481.
    constexpr std::size_t longestPart = 65533 - sizeof signature;
    for (std::size_t start = 0; start < resources.size(); start += longestPart) {
        const auto part = resources.subspan(start, std::min(longestPart, resources.size() - start));
        jpeg_write_m_header(&codec, JPEG_APP0 + 13, static_cast<unsigned>(sizeof signature + part.size()));
        for (const char letter : signature)
            jpeg_write_m_byte(&codec, letter);
        for (const std::uint8_t byte : part)
            jpeg_write_m_byte(&codec, byte);
    }
}

}  // namespace

ImagePixels DecodeJpeg(std::span<const std::uint8_t> file, std::int64_t mostPixels) {
    Errors errors;
    // Zeroed, so that the guard can destroy it even if creating it fails.
    jpeg_decompress_struct codec{};
    codec.err = &errors;
    const CodecGuard<jpeg_decompress_struct> guard(&codec, jpeg_destroy_decompress);
    jpeg_create_decompress(&codec);
    jpeg_mem_src(&codec, file.data(), file.size());
    constexpr int profileMarker = JPEG_APP0 + 2;
    // Must come before the header is read, or the profile's segments are skipped and ReadProfile
    // finds nothing.
    jpeg_save_markers(&codec, profileMarker, 0xFFFF);
    jpeg_read_header(&codec, TRUE);
    const bool grey = codec.jpeg_color_space == JCS_GRAYSCALE;
    codec.out_color_space = grey ? JCS_GRAYSCALE : JCS_RGB;
    // The size is known from the header alone, so a picture that is too large is refused before
    // any decoding.
    ImagePixels pixels = MakePixels(codec.image_width, codec.image_height, grey ? 1 : 3, mostPixels);
    if (codec.density_unit == kDotsPerInch) pixels.resolution = codec.X_density;
    pixels.profile = ReadProfile(codec);
    jpeg_start_decompress(&codec);
    while (codec.output_scanline < codec.output_height) {
        JSAMPROW row = GetRow(pixels, codec.output_scanline);
        jpeg_read_scanlines(&codec, &row, 1);
    }
    return pixels;
}

void EncodeJpeg(const ImagePixels& pixels, std::int32_t quality, CFile& file) {
    Errors errors;
    FileDestination destination(file);
    jpeg_compress_struct codec{};
    codec.err = &errors;
    const CodecGuard<jpeg_compress_struct> guard(&codec, jpeg_destroy_compress);
    jpeg_create_compress(&codec);
    // Has to be set before jpeg_start_compress, which starts writing through it.
    codec.dest = &destination;
    codec.image_width = pixels.width;
    codec.image_height = pixels.height;
    codec.input_components = pixels.channels;
    // The defaults depend on this, so it precedes jpeg_set_defaults. With four channels the
    // library skips the last byte of each pixel; colours are not blended with alpha.
    codec.in_color_space = pixels.channels == 1   ? JCS_GRAYSCALE
                           : pixels.channels == 3 ? JCS_RGB
                                                  : JCS_EXT_RGBX;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, quality, TRUE);
    // The library halves the colours' resolution. Fine lines of pure colours don't bear that.
    constexpr std::int32_t leastWithWholeColours = 80;
    // Component 0 is brightness, by default sampled twice as densely as the colours each way. A
    // factor of 1 makes them equal.
    if (quality >= leastWithWholeColours)
        codec.comp_info[0].h_samp_factor = codec.comp_info[0].v_samp_factor = 1;
    // After jpeg_set_defaults, which resets the density. The file has 16 bits for it: 299.72 is
    // stored as 300, and 0.2 as 1.
    codec.density_unit = kDotsPerInch;
    codec.X_density = codec.Y_density =
        static_cast<UINT16>(std::clamp(std::lround(pixels.resolution), 1L, 65535L));
    jpeg_start_compress(&codec, TRUE);
    // Profile and resources belong between jpeg_start_compress and the first row; the library
    // accepts no markers at other times.
    if (!pixels.profile.empty()) jpeg_write_icc_profile(&codec, pixels.profile.data(), pixels.profile.size());
    WriteResources(codec, pixels.resources);
    while (codec.next_scanline < codec.image_height) {
        JSAMPROW row = GetRow(pixels, codec.next_scanline);
        jpeg_write_scanlines(&codec, &row, 1);
    }
    // Also empties the rest of the buffer into the file through term_destination.
    jpeg_finish_compress(&codec);
}
