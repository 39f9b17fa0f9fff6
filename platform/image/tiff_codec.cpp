/*
 * Reads TIFF files through libtiff, which gets at the CFile by callbacks. One way decodes the
 * picture; the other looks only at tags and strip positions to name the first obstacle in a file.
 * Both use a TiffReader, whose constructor opens the file and throws if that fails. The library's
 * messages land in the reader's error text, which Check throws when a call fails.
 */
#include <tiffio.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string_view>

#include "platform/base/file.h"
#include "platform/image/codecs.h"
#include "platform/image/tiff_obstacle.h"

namespace {

// The library is handed failures as results: an exception would leak its memory.
tmsize_t ReadFile(thandle_t file, void* buffer, tmsize_t count) try {
    return static_cast<CFile*>(file)->Read(buffer, count);
} catch (const CFileException&) {
    return -1;
}

toff_t SeekFile(thandle_t file, toff_t offset, int whence) try {
    const auto from = whence == SEEK_SET ? CFile::begin : whence == SEEK_CUR ? CFile::current : CFile::end;
    return static_cast<CFile*>(file)->Seek(static_cast<std::int64_t>(offset), from);
} catch (const CFileException&) {
    return static_cast<toff_t>(-1);
}

// The latest message replaces earlier ones, cut to 255 characters. Returning 1 tells the library
// that the message is dealt with, so its global handler stays silent.
int KeepError(TIFF*, void* error, const char*, const char* format, va_list arguments) {
    char text[256];
    std::vsnprintf(text, sizeof text, format, arguments);
    *static_cast<std::string*>(error) = text;
    return 1;
}

// The library keeps pointers to the CFile and to m_error, so the file must outlive the reader and
// the reader must stay where it is.
class TiffReader {
public:
    TiffReader(CFile& file, std::int64_t mostPixels) : m_mostPixels(mostPixels) {
        TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
        TIFFOpenOptionsSetErrorHandlerExtR(options, KeepError, &m_error);
        TIFFOpenOptionsSetWarningHandlerExtR(
            options, [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
        // In the mode, "m" turns memory mapping off, which is why the two mapping functions can be
        // null. Writing always fails, and closing does nothing because the caller owns the file.
        m_tiff.reset(TIFFClientOpenExt(
            "TIFF", "rm", &file, ReadFile, [](thandle_t, void*, tmsize_t) -> tmsize_t { return -1; },
            SeekFile, [](thandle_t) { return 0; },
            [](thandle_t f) -> toff_t { return static_cast<CFile*>(f)->GetLength(); }, nullptr, nullptr,
            options));
        // The library has copied the options by now, so they are freed before Check can throw.
        TIFFOpenOptionsFree(options);
        Check(m_tiff != nullptr);
    }

    ImagePixels Read() {
        const auto photometric = Get<std::uint16_t>(TIFFTAG_PHOTOMETRIC);
        const auto samples = Get<std::uint16_t>(TIFFTAG_SAMPLESPERPIXEL);
        const auto bits = Get<std::uint16_t>(TIFFTAG_BITSPERSAMPLE);
        const bool plainColours = (photometric == PHOTOMETRIC_RGB && samples == 3) ||
                                  (photometric == PHOTOMETRIC_MINISBLACK && samples == 1);
        // ReadRows takes rows just as they lie in the file. Tiles, separate colour planes and
        // turned pictures need the library's own conversion in ReadAsRgba.
        const bool plainRows = (bits == 8 || bits == 16) && !TIFFIsTiled(m_tiff.get()) &&
                               Get<std::uint16_t>(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG &&
                               Get<std::uint16_t>(TIFFTAG_ORIENTATION) == ORIENTATION_TOPLEFT;
        ImagePixels pixels = plainColours && plainRows ? ReadRows(samples, bits) : ReadAsRgba();
        // A profile of other colours would not describe the converted pixels.
        if (photometric == PHOTOMETRIC_RGB || pixels.channels == 1) ReadProfileAndResources(pixels);
        ReadResolution(pixels);
        return pixels;
    }

    // The order matters: the first obstacle found is the answer, and HoldsAllRows relies on the
    // earlier tests. No pixels are read.
    TiffObstacle FindObstacle(std::uint64_t fileSize) const {
        const auto samples = Get<std::uint16_t>(TIFFTAG_SAMPLESPERPIXEL);
        const auto bits = Get<std::uint16_t>(TIFFTAG_BITSPERSAMPLE);
        const auto format = Get<std::uint16_t>(TIFFTAG_SAMPLEFORMAT);
        if (Get<std::uint32_t>(TIFFTAG_SUBFILETYPE) & FILETYPE_REDUCEDIMAGE) return TiffObstacle::OnlyPreview;
        if (TIFFIsBigTIFF(m_tiff.get())) return TiffObstacle::BigTiff;
        if (!HasPlainColours(samples)) return TiffObstacle::OtherColours;
        if (Get<std::uint16_t>(TIFFTAG_COMPRESSION) != COMPRESSION_NONE) return TiffObstacle::Compressed;
        // With a single sample per pixel, separate planes and interleaved ones are the same.
        const bool separate = Get<std::uint16_t>(TIFFTAG_PLANARCONFIG) != PLANARCONFIG_CONTIG && samples > 1;
        if (TIFFIsTiled(m_tiff.get()) || separate) return TiffObstacle::Scattered;
        // Samples of undefined type count as unsigned integers.
        if ((bits != 8 && bits != 16) || (format != SAMPLEFORMAT_UINT && format != SAMPLEFORMAT_VOID))
            return TiffObstacle::OtherSamples;
        return HoldsAllRows(fileSize) ? TiffObstacle::None : TiffObstacle::Incomplete;
    }

private:
    // Beside the three of RGB there may be an alpha channel.
    bool HasPlainColours(std::uint16_t samples) const {
        const auto photometric = Get<std::uint16_t>(TIFFTAG_PHOTOMETRIC);
        return photometric == PHOTOMETRIC_RGB ? samples == 3 || samples == 4
                                              : samples == 1 && (photometric == PHOTOMETRIC_MINISBLACK ||
                                                                 photometric == PHOTOMETRIC_MINISWHITE);
    }

    // Needs an uncompressed file without tiles or separate planes. Otherwise strips would have
    // other sizes than computed here, or there would be more of them than the height accounts for.
    bool HoldsAllRows(std::uint64_t fileSize) const {
        const auto height = Get<std::uint32_t>(TIFFTAG_IMAGELENGTH);
        // Without the tag the library's default is a huge number, which means one strip for the
        // whole picture.
        const auto stripRows = std::min(Get<std::uint32_t>(TIFFTAG_ROWSPERSTRIP), height);
        const std::uint32_t stripCount = TIFFNumberOfStrips(m_tiff.get());
        for (std::uint32_t strip = 0; strip < stripCount; ++strip) {
            // The last strip may be shorter: 1000 rows in strips of 300 make four strips, the last
            // with 1000 - 900 = 100 rows.
            const std::uint32_t rows = std::min(stripRows, height - strip * stripRows);
            const std::uint64_t offset = TIFFGetStrileOffset(m_tiff.get(), strip);
            // An offset of 0 marks a strip that was never written.
            if (offset == 0 || offset + TIFFVStripSize64(m_tiff.get(), rows) > fileSize) return false;
        }
        return stripCount > 0;
    }

    void Check(bool succeeded) const {
        if (!succeeded) throw std::runtime_error(m_error);
    }

    // Value must be exactly the type that the library uses for the tag, since it writes through an
    // untyped pointer. A missing tag gives the library's default, or 0 if there is none.
    template <class Value>
    Value Get(std::uint32_t tag) const {
        Value value{};
        TIFFGetFieldDefaulted(m_tiff.get(), tag, &value);
        return value;
    }

    // The picture's size is checked here, before memory is taken for it.
    ImagePixels Allocate(std::int32_t channels) const {
        return MakePixels(Get<std::uint32_t>(TIFFTAG_IMAGEWIDTH), Get<std::uint32_t>(TIFFTAG_IMAGELENGTH),
                          channels, m_mostPixels);
    }

    // Row by row, so that a large scan is in memory only once.
    ImagePixels ReadRows(std::int32_t channels, std::int32_t bits) {
        ImagePixels pixels = Allocate(channels);
        const std::size_t rowSamples = std::size_t(pixels.width) * channels;
        std::vector<std::uint16_t> wideRow(rowSamples);
        for (std::int32_t y = 0; y < pixels.height; ++y) {
            std::uint8_t* row = &pixels.samples[y * rowSamples];
            Check(TIFFReadScanline(m_tiff.get(), bits == 8 ? static_cast<void*>(row) : wideRow.data(), y) >
                  0);
            if (bits == 8) continue;
            // Keeps the upper byte: 65535 becomes 255, and 33023 (0x80FF) becomes 128.
            for (std::size_t i = 0; i < rowSamples; ++i)
                row[i] = wideRow[i] >> 8;
        }
        return pixels;
    }

    // Lets the library convert any layout it knows. The result has four channels even if the file
    // has no alpha, which then is 255 throughout.
    ImagePixels ReadAsRgba() {
        ImagePixels pixels = Allocate(4);
        auto* raster = reinterpret_cast<std::uint32_t*>(pixels.samples.data());
        // The last argument makes the library stop at the first error instead of returning a
        // partly filled picture.
        Check(TIFFReadRGBAImageOriented(m_tiff.get(), pixels.width, pixels.height, raster,
                                        ORIENTATION_TOPLEFT, 1));
        for (std::size_t i = 0; i < pixels.samples.size(); i += 4) {
            std::uint32_t pixel;
            // The pixel is copied out first, as its four bytes are then overwritten in place, in
            // the order R, G, B, A on any machine.
            std::memcpy(&pixel, &pixels.samples[i], sizeof pixel);
            // The library delivers premultiplied colours.
            const std::uint32_t alpha = TIFFGetA(pixel);
            const auto straight = [&](std::uint32_t value) {
                // With alpha 128 a stored 64 becomes 64 * 255 / 128 = 127. Alpha 0 gives black
                // without dividing, and a colour greater than its alpha is capped at 255.
                return alpha ? std::min(value * 255 / alpha, 255u) : 0;
            };
            pixels.samples[i] = straight(TIFFGetR(pixel));
            pixels.samples[i + 1] = straight(TIFFGetG(pixel));
            pixels.samples[i + 2] = straight(TIFFGetB(pixel));
            pixels.samples[i + 3] = alpha;
        }
        return pixels;
    }

    // The bytes belong to the library and vanish when the file is closed, so they are copied. A
    // missing tag leaves its vector empty.
    void ReadProfileAndResources(ImagePixels& pixels) const {
        std::uint32_t size = 0;
        const std::uint8_t* bytes = nullptr;
        if (TIFFGetField(m_tiff.get(), TIFFTAG_ICCPROFILE, &size, &bytes))
            pixels.profile.assign(bytes, bytes + size);
        if (TIFFGetField(m_tiff.get(), TIFFTAG_PHOTOSHOP, &size, &bytes))
            pixels.resources.assign(bytes, bytes + size);
    }

    // 118.11 pixels per centimetre become 300 per inch. Without a positive resolution or a unit of
    // length the default of 72 stays.
    void ReadResolution(ImagePixels& pixels) const {
        const auto resolution = Get<float>(TIFFTAG_XRESOLUTION);
        const auto unit = Get<std::uint16_t>(TIFFTAG_RESOLUTIONUNIT);
        if (resolution > 0 && unit != RESUNIT_NONE) {
            pixels.resolution = unit == RESUNIT_CENTIMETER ? resolution * 2.54 : resolution;
        }
    }

    const std::int64_t m_mostPixels;
    // Stays in place when the library fails without a message.
    std::string m_error = "Not a TIFF file";
    // Declared last, so it is closed first, while the error text it may still write to exists.
    std::unique_ptr<TIFF, void (*)(TIFF*)> m_tiff{nullptr, TIFFClose};
};

}  // namespace

ImagePixels DecodeTiff(CFile& file, std::int64_t mostPixels) {
    return TiffReader(file, mostPixels).Read();
}

// The lengths are given because the signatures contain a zero, at which a plain string would end.
static bool HasTiffSignature(CFile& file) {
    char start[4] = {};
    file.Read(start, sizeof start);
    file.SeekToBegin();
    const std::string_view signature(start, sizeof start);
    return signature == std::string_view("II*\0", 4) || signature == std::string_view("MM\0*", 4);
}

TiffObstacle FindTiffObstacle(const CString& path) {
    // Outside the try block, so that the handler can tell a damaged TIFF file from one that is
    // something else or cannot be opened.
    bool isTiff = false;
    try {
        CFile file(path, CFile::modeRead);
        isTiff = HasTiffSignature(file);
        return TiffReader(file, CRasterImage::kMostPixels).FindObstacle(file.GetLength());
    } catch (const std::exception&) {
        return isTiff ? TiffObstacle::Incomplete : TiffObstacle::NotReadable;
    }
}
