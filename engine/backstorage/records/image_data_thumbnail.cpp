// From the thumbnail that a back stores with an image to 8-bit RGB for display.
#include <algorithm>
#include <cmath>

#include "engine/backstorage/records/image_data.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

enum class Coding {
    // Nothing to decode: there is no thumbnail, or it is RGB already.
    kNone,
    // Sensor values, in the first backs' code or in that of DecodeCompandedSample.
    kEarlySensor,
    kSensor,
    // Developed colours, with two or three samples for each pixel.
    kDevelopedPairs,
    kDeveloped,
};

using Codes = std::array<std::uint8_t, 3>;

Coding GetCoding(const CY58_ImageData& image) {
    if (image.previewType == 1) return image.model >= 15 ? Coding::kSensor : Coding::kEarlySensor;
    if (image.previewType != 3) return Coding::kNone;
    return image.model == image.kEditionModel ? Coding::kDeveloped : Coding::kDevelopedPairs;
}

// Steps between codes widen from 16 in the darkest range to 512 in the brightest. Code 100 gives
// (100 - 64) * 256 = 9216, and 255 gives 65024, which still fits 16 bits.
std::int32_t ExpandEarlyCode(std::int32_t code) {
    if (code < 16) return code * 16;
    if (code < 28) return (code - 8) * 32;
    if (code < 48) return (code - 16) * 64;
    if (code < 96) return (code - 32) * 128;
    return code < 192 ? (code - 64) * 256 : (code - 128) * 512;
}

// Here y counts the visible rows, while the parity of a row and its place in the buffer count from
// the first stored one, so the cut rows are added first.
Codes GetCodes(const CY58_ImageData& image, Coding coding, std::size_t x, std::size_t y) {
    const std::size_t width = image.previewWidth;
    const std::size_t row = y + image.thumbnailCropRows;
    if (coding != Coding::kDevelopedPairs) {
        const std::uint8_t* pixel = &image.thumbnail[3 * (row * width + x)];
        return {pixel[0], pixel[1], pixel[2]};
    }
    // Even rows hold red and green, odd ones green and blue; the third colour is the other row's.
    const std::size_t rows = image.previewHeight + 2 * image.thumbnailCropRows;
    // Rows pair up as 0 and 1, 2 and 3. With an odd number of rows the last has no partner below
    // and takes the row above: of 5 rows, row 4 uses row 3. A single row is its own partner.
    const std::size_t partner = (row ^ 1) < rows ? row ^ 1 : row - (row > 0);
    const std::uint8_t* own = &image.thumbnail[2 * (row * width + x)];
    const std::uint8_t* other = &image.thumbnail[2 * (partner * width + x)];
    return row % 2 == 0 ? Codes{own[0], own[1], other[1]} : Codes{other[0], own[0], own[1]};
}

// From the decoded codes to white-balanced sensor values.
CColorMatrix GetBalancingMatrix(const CY58_ImageData& image, Coding coding) {
    // The early code has its own fixed balance, about 2.44 for red and 1.13 for blue, whatever the
    // image's gains are.
    if (coding == Coding::kEarlySensor) return CColorMatrix().ScaleRows({39.0 / 16, 1, 289.0 / 256});
    bool isRegular = false;
    const CColorMatrix toSensor =
        coding == Coding::kSensor ? CColorMatrix() : image.thumbnailMatrix.InverseChecked(isRegular);
    // Developed colours first go back through the inverse of thumbnailMatrix; the sensor code
    // needs no such step. Scaling the rows then applies the gains to the resulting channels.
    return toSensor.ScaleRows(image.gains);
}

}  // namespace

std::vector<std::uint8_t> CY58_ImageData::DecodeThumbnail(CRawColorCorrection* correction) const {
    std::vector<std::uint8_t> rgb(GetThumbnailSize());
    const std::size_t rowLength = std::size_t{3} * previewWidth;
    // Counting the cut rows too keeps each index of GetCodes within the buffer. A thumbnail that
    // is too short gives a black picture of the full size, and a record without a preview an empty
    // vector.
    if (rgb.empty() || thumbnail.size() < rgb.size() + 2 * thumbnailCropRows * rowLength) return rgb;
    const Coding coding = GetCoding(*this);
    if (coding == Coding::kNone) {
        std::copy_n(&thumbnail[thumbnailCropRows * rowLength], rgb.size(), rgb.begin());
        return rgb;
    }

    const CColorMatrix balance = GetBalancingMatrix(*this, coding);
    // A code has just 256 values, so each is expanded once here instead of for each sample.
    std::array<double, 256> levels;
    for (std::int32_t code = 0; code < 256; ++code)
        levels[code] = coding == Coding::kEarlySensor ? ExpandEarlyCode(code) : DecodeCompandedSample(code);
    std::vector<std::uint16_t> row(rowLength);
    for (std::int32_t y = 0; y < previewHeight; ++y) {
        for (std::int32_t x = 0; x < previewWidth; ++x) {
            const Codes codes = GetCodes(*this, coding, x, y);
            const CColorVector color = balance.Apply({levels[codes[0]], levels[codes[1]], levels[codes[2]]});
            for (std::size_t channel = 0; channel < 3; ++channel)
                row[3 * x + channel] = ClampToSample(color[channel]);
        }
        ConvertPreviewRow(correction, row, &rgb[y * rowLength]);
    }
    // The profile conversion works in place on finished 8-bit rows, so it has to wait for the loop
    // to end.
    if (coding == Coding::kDeveloped && m_toDisplay) m_toDisplay(m_sourceFile, rgb);
    return rgb;
}

void CY58_ImageData::ConvertPreviewRow(CRawColorCorrection* correction, std::span<std::uint16_t> row,
                                       std::uint8_t* rgb) const {
    if (correction) {
        correction->CorrectLine(row, row);
        // The high byte is kept, so 0x8034 becomes 0x80.
        std::ranges::transform(row, rgb, [](std::uint16_t sample) { return sample >> 8; });
        return;
    }
    const CColorMatrix toDisplay = CColorMatrix(matrix).ScaleColumns(gains);
    for (std::size_t i = 0; i < row.size(); i += 3) {
        // Without a correction the record's own matrix is used, and the square root acts as a
        // gamma of 2: a sample of 16384 becomes 127.
        const CColorVector color = toDisplay.Apply({1.0 * row[i], 1.0 * row[i + 1], 1.0 * row[i + 2]});
        for (std::size_t channel = 0; channel < 3; ++channel)
            rgb[i + channel] =
                static_cast<std::uint8_t>(255 * std::sqrt(ClampToSample(color[channel]) / 65535.0));
    }
}

// A second call returns at once, because the new previewType has no coding. The thumbnail must be
// filled beforehand: one that is too short would be replaced by black and marked as converted.
void CY58_ImageData::ConvertPreview(CRawColorCorrection* correction) {
    if (GetCoding(*this) == Coding::kNone) return;
    const std::vector<std::uint8_t> rgb = DecodeThumbnail(correction);
    // It keeps its place among the rows that are cut off, so that a refresh of the header changes nothing.
    const std::size_t margin = std::size_t{3} * previewWidth * thumbnailCropRows;
    // The buffer keeps the length of all stored rows, which DecodeThumbnail checks for; the cut
    // rows become zero.
    thumbnail.assign(rgb.size() + 2 * margin, 0);
    std::ranges::copy(rgb, thumbnail.begin() + margin);
    previewType = kPreviewConverted;
}

void CY58_ImageData::CopyRotatedThumbnail(std::span<std::uint8_t> destination) const {
    const std::vector<std::uint8_t> rgb = DecodeThumbnail(getCorrection ? getCorrection() : nullptr);
    // A destination that is too small stays untouched.
    if (rgb.empty() || destination.size() < rgb.size()) return;
    const std::size_t w = previewWidth;
    const std::size_t h = previewHeight;
    const std::int16_t turn = GetQuarterTurn();
    for (std::size_t y = 0; y < h; ++y) {
        for (std::size_t x = 0; x < w; ++x) {
            // At a quarter turn the destination's rows are h pixels long. With 4 by 3 pixels the
            // first one goes to index 2, the top right corner, at 90 degrees, and to index 9, the
            // bottom left, at 270.
            const std::size_t target = turn == 0     ? y * w + x
                                       : turn == 90  ? x * h + (h - 1 - y)
                                       : turn == 180 ? (h - 1 - y) * w + (w - 1 - x)
                                                     : (w - 1 - x) * h + y;
            std::copy_n(&rgb[3 * (y * w + x)], 3, &destination[3 * target]);
        }
    }
}
