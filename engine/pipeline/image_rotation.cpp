/*
 * Turns an image in bands of rows, with two buffers of equal size: m_band holds rows as they were
 * read, m_turned the same pixels turned. For 180 degrees the bands are read from the bottom up and
 * written one after the other. For 90 and 270 degrees each band is transposed, and its columns are
 * written as pieces of the output rows, with a seek for each piece. The source is read from its
 * position 0, while the output begins where it stands when the Rotation is made.
 */
#include "engine/pipeline/image_rotation.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "engine/foundation/stream.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Narrow bands would make a write of a few bytes for each row of the output.
constexpr std::int32_t kLeastMemory = 32 << 20;
constexpr std::int32_t kRowsBetweenChecks = 50;

class Rotation {
public:
    Rotation(CStream& source, CStream& output, const ImageToRotate& image, std::int32_t memory,
             const std::function<bool()>& isCancelled)
        : m_source(source),
          m_output(output),
          m_image(image),
          m_rowBytes(std::int64_t{image.width} * image.pixelBytes),
          m_outputStart(output.Tell()),
          m_isCancelled(isCancelled) {
        // One half for a band, one for the turned band.
        const std::int64_t half = std::max(memory, kLeastMemory) / 2;
        // Less memory than the minimum is raised to it, so 5000000 becomes 33554432 and each half
        // 16777216 bytes. Rows of 36000 bytes then give bands of 466 rows. A row larger than the
        // half still gets a band of one, and a small image one band of its full height.
        m_bandRows = static_cast<std::int32_t>(
            std::clamp<std::int64_t>(half / std::max<std::int64_t>(m_rowBytes, 1), 1, image.height));
        m_band.resize(m_bandRows * m_rowBytes);
        m_turned.resize(m_band.size());
    }

    // The last row of the image becomes the first.
    bool TurnUpsideDown() {
        // With 1000 rows and bands of 466, this reads rows 534 to 999, then 68 to 533, then 0 to
        // 67.
        for (std::int32_t end = m_image.height; end > 0; end -= m_bandRows) {
            const std::int32_t first = std::max(end - m_bandRows, 0);
            ReadRows(first, end - first);
            const std::int32_t pixels = (end - first) * m_image.width;
            // Walking backwards from the band's last pixel reverses the order of the rows and the
            // pixels within them in one go, which together is a turn by 180 degrees.
            MovePixels(m_band.data() + std::int64_t{pixels - 1} * m_image.pixelBytes, -m_image.pixelBytes,
                       m_turned.data(), m_image.pixelBytes, pixels);
            m_output.Write(m_turned.data(), pixels * m_image.pixelBytes);
            if (CheckRows(end - first)) return false;
        }
        return true;
    }

    // Rows become columns: the first one the rightmost when it turns clockwise, else the leftmost and upside
    // down.
    bool TurnSideways(bool clockwise) {
        for (std::int32_t first = 0; first < m_image.height; first += m_bandRows) {
            const std::int32_t rows = std::min(m_bandRows, m_image.height - first);
            ReadRows(first, rows);
            TransposeBand(rows, clockwise);
            // For 1000 rows in bands of 466, the bands start at output columns 534, 68 and 0 when
            // turning clockwise, else at 0, 466 and 932.
            const std::int32_t column = clockwise ? m_image.height - first - rows : first;
            if (!WriteColumns(column, rows, clockwise)) return false;
        }
        return true;
    }

private:
    void ReadRows(std::int32_t first, std::int32_t count) {
        const auto byteCount = static_cast<std::int32_t>(count * m_rowBytes);
        m_source.Seek(first * m_rowBytes);
        // A short read throws instead of returning false, which is kept for a cancel.
        if (m_source.Read(m_band.data(), byteCount) != byteCount) {
            throw std::runtime_error("The image to rotate is not complete.");
        }
    }

    // Square by square, so that both sides stay in the processor's cache.
    void TransposeBand(std::int32_t rows, bool clockwise) {
        constexpr std::int32_t square = 32;
        const std::int32_t pixelBytes = m_image.pixelBytes;
        // In m_turned each column of the band is one unbroken run, so that WriteColumns can write
        // it with a single call. 466 rows of 6 bytes make runs of 2796 bytes.
        const std::int32_t columnBytes = rows * pixelBytes;
        for (std::int32_t top = 0; top < rows; top += square) {
            for (std::int32_t left = 0; left < m_image.width; left += square) {
                const std::int32_t width = std::min(square, m_image.width - left);
                for (std::int32_t y = top; y < std::min(top + square, rows); ++y) {
                    // Clockwise, the bottom row comes first in each run: of 466 rows, row 0 goes
                    // to place 465.
                    const std::int32_t column = clockwise ? rows - 1 - y : y;
                    // One pixel to the right in the band is one whole run further in m_turned,
                    // hence the different steps.
                    MovePixels(m_band.data() + y * m_rowBytes + left * pixelBytes, pixelBytes,
                               m_turned.data() + std::int64_t{left} * columnBytes + column * pixelBytes,
                               columnBytes, width);
                }
            }
        }
    }

    bool WriteColumns(std::int32_t column, std::int32_t count, bool clockwise) {
        const std::int32_t columnBytes = count * m_image.pixelBytes;
        const std::int64_t outputRowBytes = std::int64_t{m_image.height} * m_image.pixelBytes;
        for (std::int32_t row = 0; row < m_image.width; ++row) {
            // Turned the other way, the image's right edge becomes the top: at a width of 600,
            // output row 0 takes column 599.
            const std::int32_t sourceColumn = clockwise ? row : m_image.width - 1 - row;
            // Each band fills only its own piece of every output row, and the gaps are closed by
            // the other bands. The output is complete only after the last one.
            m_output.Seek(m_outputStart + row * outputRowBytes + std::int64_t{column} * m_image.pixelBytes);
            m_output.Write(m_turned.data() + std::int64_t{sourceColumn} * columnBytes, columnBytes);
            if (CheckRows(1)) return false;
        }
        return true;
    }

    // With the size fixed at compile time, the copy of a pixel can become a few plain moves
    // instead of a call.
    template <std::size_t pixelBytes>
    static void MovePixels(const std::uint8_t* from, std::ptrdiff_t fromStep, std::uint8_t* to,
                           std::ptrdiff_t toStep, std::int32_t count) {
        for (; count > 0; --count, from += fromStep, to += toStep) {
            std::memcpy(to, from, pixelBytes);
        }
    }

    void MovePixels(const std::uint8_t* from, std::ptrdiff_t fromStep, std::uint8_t* to,
                    std::ptrdiff_t toStep, std::int32_t count) const {
        // The size is chosen once for a run of pixels, not for each pixel.
        switch (m_image.pixelBytes) {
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

    // True when the user cancelled.
    bool CheckRows(std::int32_t rows) {
        // Rows add up over several calls. Bands of 50 rows or more ask after each band, single
        // rows after every 50th.
        m_rowsSinceCheck += rows;
        if (m_rowsSinceCheck < kRowsBetweenChecks) return false;
        m_rowsSinceCheck = 0;
        return m_isCancelled();
    }

    CStream& m_source;
    CStream& m_output;
    const ImageToRotate m_image;
    const std::int64_t m_rowBytes;
    const std::int64_t m_outputStart;
    // A reference, so the caller's function must live as long as the Rotation.
    const std::function<bool()>& m_isCancelled;
    std::int32_t m_bandRows;
    Bytes m_band;
    Bytes m_turned;
    std::int32_t m_rowsSinceCheck = 0;
};

}  // namespace

bool RotateImage(CStream& source, CStream& output, const ImageToRotate& image, std::int32_t degrees,
                 std::int32_t memory, const std::function<bool()>& isCancelled) {
    Rotation rotation(source, output, image, memory, isCancelled);
    // Anything but 180 and 90 is turned as 270 degrees, 0 included, so callers must leave out
    // images that need no turning.
    return degrees == 180 ? rotation.TurnUpsideDown() : rotation.TurnSideways(degrees == 90);
}
