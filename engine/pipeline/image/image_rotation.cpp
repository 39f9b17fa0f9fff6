/*
 * Turns an image by 90, 180 or 270 degrees, either from stream to stream with limited memory or in
 * place for a small RGB image. The stream version works in bands of output rows: it reads the part
 * of the source that a band needs, turns it in memory and writes it, so the output is written
 * strictly forwards while the source is read by seeking. Pixels of one bit are spread to a byte
 * each in the bands and packed again on writing. A cancel ends the work with false, whereas an
 * incomplete source or an unknown pixel size throws.
 */
#include "engine/pipeline/image/image_rotation.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "engine/foundation/streams/stream.h"
#include "engine/foundation/threads/parallel_for.h"

namespace {

// Narrow bands would make a read of a few bytes for each row of the source.
constexpr std::int32_t kLeastMemory = 32 << 20;
constexpr std::int32_t kRowsBetweenChecks = 50;

// Makes the output in bands of whole rows, so that the file grows from its start to its end: small pieces are
// read several times faster than they are written.
class Rotation {
public:
    // Other angles than 90 and 180 are handled as 270. The width and height of the output are
    // exchanged unless the image is turned by 180 degrees.
    Rotation(CStream& source, CStream& output, const ImageToRotate& image, std::int32_t degrees,
             std::int32_t memory, const std::function<bool()>& isCancelled)
        : m_source(source),
          m_output(output),
          m_image(image),
          m_pixelBytes(image.pixelBits == 1 ? 1 : image.pixelBits / 8),
          m_degrees(degrees),
          m_outputWidth(degrees == 180 ? image.width : image.height),
          m_outputHeight(degrees == 180 ? image.height : image.width),
          m_isCancelled(isCancelled) {
        // One half for a band, one for the turned band.
        const std::int64_t half = std::max(memory, kLeastMemory) / 2;
        // With the least memory, half is 16,777,216 bytes. An image of 6000 by 4000 pixels of 3
        // bytes, turned by 90 degrees, has output rows of 12,000 bytes; that gives bands of 1398
        // rows, four full ones and a last one of 408. The lower limit of 1 avoids a division by
        // zero.
        const std::int64_t rowBytes = std::max<std::int64_t>(GetBytes(m_outputWidth), 1);
        // Sized for the longer side, because the same buffer takes packed rows of the source and
        // of the output.
        m_packedRow.resize((std::max(image.width, image.height) + 7) / 8);
        // At least one row, even if it is larger than half the memory.
        m_bandRows = static_cast<std::int32_t>(std::clamp<std::int64_t>(half / rowBytes, 1, m_outputHeight));
        m_band.resize(m_bandRows * rowBytes);
        m_turned.resize(m_band.size());
    }

    // False when it was cancelled.
    bool Run() {
        for (std::int32_t row = 0; row < m_outputHeight; row += m_bandRows) {
            const std::int32_t rows = std::min(m_bandRows, m_outputHeight - row);
            // For 270 degrees and a source 10 pixels wide, bands of 4 rows read columns 6 to 9,
            // then 2 to 5, then 0 and 1. For 180 degrees the source rows are taken from the bottom
            // in the same way.
            const std::int32_t fromEnd = m_outputHeight - row - rows;
            if (m_degrees == 180) {
                ReadPart(0, fromEnd, m_image.width, rows);
                TurnUpsideDown(rows);
            } else {
                ReadPart(m_degrees == 90 ? row : fromEnd, 0, rows, m_image.height);
                TurnSideways(rows);
            }
            if (!WriteRows(row, rows)) return false;
        }
        return true;
    }

private:
    // In the bands, where a bit takes a byte.
    std::int64_t GetBytes(std::int64_t pixels) const { return pixels * m_pixelBytes; }
    bool HasBits() const { return m_image.pixelBits == 1; }

    void ReadPart(std::int32_t left, std::int32_t top, std::int32_t width, std::int32_t height) {
        const std::int64_t byteCount = GetBytes(width);
        for (std::int32_t y = 0; y < height; ++y) {
            std::uint8_t* const pixels = m_band.data() + y * byteCount;
            if (HasBits()) {
                ReadBits(left, top + y, width, pixels);
            } else {
                // The pixels must begin at the start of the source, with no padding between rows.
                // The place is computed in 64 bits, since files can exceed 2 GB.
                ReadBytes(GetBytes(std::int64_t{top + y} * m_image.width + left), pixels, byteCount);
            }
        }
    }

    void ReadBytes(std::int64_t place, std::uint8_t* bytes, std::int64_t count) {
        m_source.Seek(place);
        // A short read throws, because false from Run would be taken for a cancel.
        if (m_source.Read(bytes, static_cast<std::int32_t>(count)) != count)
            throw std::runtime_error("The image to rotate is not complete.");
    }

    void ReadBits(std::int32_t left, std::int32_t row, std::int32_t width, std::uint8_t* pixels) {
        const std::int32_t firstByte = left / 8;
        const std::int64_t rowBytes = (m_image.width + 7) / 8;
        // Packed rows begin on a whole byte. For left 10 and width 12, firstByte is 1 and 2 bytes
        // are read; the first pixel is then bit 2 of the first byte, counted from the highest.
        ReadBytes(row * rowBytes + firstByte, m_packedRow.data(), (left + width + 7) / 8 - firstByte);
        for (std::int32_t x = 0; x < width; ++x) {
            const std::int32_t bit = left % 8 + x;
            pixels[x] = m_packedRow[bit / 8] >> (7 - bit % 8) & 1;
        }
    }

    void TurnUpsideDown(std::int32_t rows) {
        const std::int32_t pixels = rows * m_image.width;
        // Reading backwards from the last pixel reverses rows and columns in one go: a b over c d
        // becomes d c over b a.
        MovePixels(m_band.data() + GetBytes(pixels - 1), -m_pixelBytes, m_turned.data(), m_pixelBytes,
                   pixels);
    }

    // The band's columns become rows. Square by square, so that both sides stay in the processor's cache.
    void TurnSideways(std::int32_t columns) {
        constexpr std::int32_t square = 32;
        const bool clockwise = m_degrees == 90;
        const std::int64_t rowBytes = GetBytes(m_outputWidth);
        // Each source row fills one output column of its own, so the threads do not write to the
        // same bytes.
        ParallelFor(0, m_image.height, square, [&](std::int32_t top, std::int32_t bottom) {
            for (std::int32_t left = 0; left < columns; left += square) {
                const std::int32_t width = std::min(square, columns - left);
                for (std::int32_t y = top; y < bottom; ++y) {
                    // Clockwise, the bottom left pixel goes to the top left: row 0, column 0. For
                    // 270 degrees the top right one does, so the columns are laid down from the
                    // last row upwards with a negative step.
                    const std::int32_t firstRow = clockwise ? left : columns - 1 - left;
                    const std::int32_t column = clockwise ? m_image.height - 1 - y : y;
                    MovePixels(m_band.data() + GetBytes(std::int64_t{y} * columns + left), m_pixelBytes,
                               m_turned.data() + firstRow * rowBytes + GetBytes(column),
                               clockwise ? rowBytes : -rowBytes, width);
                }
            }
        });
    }

    bool WriteRows(std::int32_t first, std::int32_t count) {
        const std::int64_t rowBytes = GetBytes(m_outputWidth);
        for (std::int32_t row = 0; row < count; ++row) {
            const std::uint8_t* const pixels = m_turned.data() + row * rowBytes;
            if (HasBits()) {
                WriteBits(pixels);
            } else {
                m_output.Write(pixels, static_cast<std::int32_t>(rowBytes));
            }
            // Counts rows of the whole output, so the checks come after rows 49, 99 and so on,
            // wherever the bands begin.
            if ((first + row) % kRowsBetweenChecks == kRowsBetweenChecks - 1 && m_isCancelled()) return false;
        }
        return true;
    }

    void WriteBits(const std::uint8_t* pixels) {
        const std::int32_t byteCount = (m_outputWidth + 7) / 8;
        // The bits are added with OR, so those of the previous row must go first. It also leaves
        // the unused bits of the last byte zero.
        std::fill_n(m_packedRow.begin(), byteCount, std::uint8_t{0});
        for (std::int32_t x = 0; x < m_outputWidth; ++x)
            m_packedRow[x / 8] |= pixels[x] << (7 - x % 8);
        m_output.Write(m_packedRow.data(), byteCount);
    }

    // The size is a template argument so that memcpy becomes a simple move of fixed length. Steps
    // are in bytes and may be negative.
    template <std::size_t pixelBytes>
    static void MovePixels(const std::uint8_t* from, std::ptrdiff_t fromStep, std::uint8_t* to,
                           std::ptrdiff_t toStep, std::int32_t count) {
        for (; count > 0; --count, from += fromStep, to += toStep) {
            std::memcpy(to, from, pixelBytes);
        }
    }

    void MovePixels(const std::uint8_t* from, std::ptrdiff_t fromStep, std::uint8_t* to,
                    std::ptrdiff_t toStep, std::int32_t count) const {
        switch (m_pixelBytes) {
            case 1:
                return MovePixels<1>(from, fromStep, to, toStep, count);
            case 2:
                return MovePixels<2>(from, fromStep, to, toStep, count);
            case 3:
                return MovePixels<3>(from, fromStep, to, toStep, count);
            case 4:
                return MovePixels<4>(from, fromStep, to, toStep, count);
            case 6:
                return MovePixels<6>(from, fromStep, to, toStep, count);
            default:
                throw std::invalid_argument("No output type has pixels of this size.");
        }
    }

    CStream& m_source;
    CStream& m_output;
    const ImageToRotate m_image;
    const std::int32_t m_pixelBytes;
    const std::int32_t m_degrees;
    const std::int32_t m_outputWidth;
    const std::int32_t m_outputHeight;
    // Like the streams, a reference to the caller's object, which must outlive the rotation.
    const std::function<bool()>& m_isCancelled;
    std::int32_t m_bandRows;
    std::vector<std::uint8_t> m_band;
    std::vector<std::uint8_t> m_turned;
    std::vector<std::uint8_t> m_packedRow;
};

}  // namespace

bool RotateImage(CStream& source, CStream& output, const ImageToRotate& image, std::int32_t degrees,
                 std::int32_t memory, const std::function<bool()>& isCancelled) {
    return Rotation(source, output, image, degrees, memory, isCancelled).Run();
}

// Mirrors first and turns afterwards. Width and height are updated to the turned image, and rgb
// must hold 3 bytes for every pixel.
void MirrorAndRotate(std::span<std::uint8_t> rgb, std::int32_t& width, std::int32_t& height, bool mirror,
                     std::int32_t degrees) {
    // A copy is needed because pixels land on places that have not been read yet.
    const std::vector<std::uint8_t> source(rgb.begin(), rgb.end());
    // Captures the old width and height by value. For 3 by 2 pixels and 90 degrees, the bottom
    // left one at x 0, y 1 goes to 0 * 2 + (2 - 1 - 1) = 0, the first place. Any angle not listed
    // leaves pixels where they are.
    const auto placeOf = [=](std::int32_t x, std::int32_t y) {
        switch (degrees) {
            case 90:
                return x * height + (height - 1 - y);
            case 180:
                return (height - 1 - y) * width + (width - 1 - x);
            case 270:
                return (width - 1 - x) * height + y;
            default:
                return y * width + x;
        }
    };
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x) {
            const std::int32_t column = mirror ? width - 1 - x : x;
            std::copy_n(&source[3 * (y * width + column)], 3, &rgb[3 * placeOf(x, y)]);
        }
    }
    if (degrees == 90 || degrees == 270) std::swap(width, height);
}
