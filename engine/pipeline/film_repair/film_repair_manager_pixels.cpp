// What the repair manager does for the damage objects: pixels, their colours and their grain.

#include <algorithm>
#include <cmath>

#include "engine/pipeline/film_repair/defect_mask.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

// Limits the value to the 16-bit range and then drops the fraction: 12.9 becomes 12, -3.5 becomes
// 0 and 70000 becomes 65535.
constexpr std::uint16_t ClampToSample(double value) {
    return static_cast<std::uint16_t>(std::clamp(value, 0.0, 65535.0));
}

}  // namespace

// A negative value leaves its channel as it is, so one colour of a pixel can be changed alone.
// Values above 65535 are not limited here but wrap, 65536 to 0; a caller that cannot rule them out
// uses SetPixelClamped.
void CFilmRepairManager::SetPixel(std::int32_t x, std::int32_t line, std::int32_t red, std::int32_t green,
                                  std::int32_t blue) {
    // GetPixel returns a pointer to const, so its distance from the start of the ring serves to
    // get a writable pointer to the same place.
    std::uint16_t* const pixel = m_ring.data() + (GetPixel(x, line) - m_ring.data());
    if (red >= 0) pixel[0] = static_cast<std::uint16_t>(red);
    if (green >= 0) pixel[1] = static_cast<std::uint16_t>(green);
    if (blue >= 0) pixel[2] = static_cast<std::uint16_t>(blue);
}

// After clamping no value is negative, so all three channels are written: -5 stores 0 and does not
// keep the old sample.
void CFilmRepairManager::SetPixelClamped(std::int32_t x, std::int32_t line, double red, double green,
                                         double blue) {
    SetPixel(x, line, ClampToSample(red), ClampToSample(green), ClampToSample(blue));
}

namespace {

constexpr double kRedWeight = 0.299;
constexpr double kGreenWeight = 0.587;
constexpr double kBlueWeight = 0.114;

constexpr double GetLuma(double red, double green, double blue) {
    return kRedWeight * red + kGreenWeight * green + kBlueWeight * blue;
}

}  // namespace

CFilmRepairManager::Color CFilmRepairManager::ToLumaChroma(const Color& color) const {
    const double luma = GetLuma(color[0], color[1], color[2]);
    return {luma, color[0] - luma, color[2] - luma};
}

std::array<std::uint16_t, 3> CFilmRepairManager::FromLumaChroma(const Color& lumaChroma) const {
    const auto& [luma, redDifference, blueDifference] = lumaChroma;
    // The weights add up to 1, so the weighted differences from the luma add up to 0 and green's
    // follows from the other two. Red 1000 with green and blue 0 has luma 299 and differences 701
    // and -299; here -(209.6 - 34.1) / 0.587 = -299 brings green back to 0.
    const double greenDifference =
        -(kRedWeight * redDifference + kBlueWeight * blueDifference) / kGreenWeight;
    return {ClampToSample(luma + redDifference), ClampToSample(luma + greenDifference),
            ClampToSample(luma + blueDifference)};
}

std::uint16_t CFilmRepairManager::CrossMean(std::int32_t x, std::int32_t line, std::int32_t channel) const {
    const std::int32_t sum = GetSample(x, line, channel) + GetSample(x - 1, line, channel) +
                             GetSample(x + 1, line, channel) + GetSample(x, line - 1, channel) +
                             GetSample(x, line + 1, channel);
    return static_cast<std::uint16_t>(sum / 5);
}

// Adds up the three pixels along the direction and takes off a third of the sum of the six others,
// so a flat area keeps its value: with 900 everywhere, 2700 - 5400 / 3 = 900. A line darker than
// its sides falls below that, down to 0.
std::uint16_t CFilmRepairManager::DirectionalContrast(std::int32_t x, std::int32_t line, std::int32_t channel,
                                                      std::int32_t direction) const {
    const std::uint16_t* const above = GetPixel(x, line - 1) + channel;
    const std::uint16_t* const middle = GetPixel(x, line) + channel;
    const std::uint16_t* const below = GetPixel(x, line + 1) + channel;
    const std::int32_t all = above[-3] + above[0] + above[3] + middle[-3] + middle[0] + middle[3] +
                             below[-3] + below[0] + below[3];
    std::int32_t along = middle[0];
    switch (direction) {
        case kVerticalLine:
            along += above[0] + below[0];
            break;
        case kHorizontalLine:
            along += middle[-3] + middle[3];
            break;
        case kFallingLine:
            along += above[-3] + below[3];
            break;
        default:
            along += above[3] + below[-3];
            break;
    }
    return static_cast<std::uint16_t>(std::clamp(along - (all - along) / 3, 0, 65535));
}

// values[0] belongs to the given line and the next ones go upwards. Taking off the mean leaves the
// variation along the column: 10, 20, 30 become -10, 0, 10.
void CFilmRepairManager::LumaColumn(std::int32_t x, std::int32_t line, double* values,
                                    std::int32_t count) const {
    double sum = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint16_t* const pixel = GetPixel(x, line - i);
        values[i] = GetLuma(pixel[0], pixel[1], pixel[2]);
        sum += values[i];
    }
    for (std::int32_t i = 0; i < count; ++i) {
        values[i] -= sum / count;
    }
}

// details[i] belongs to line - 1 - i, so the column is read from line up to line - 1 - count.
// Samples 10, 40, 10 give 40 - 20 = 20.
void CFilmRepairManager::ColumnDetail(std::int32_t x, std::int32_t line, std::array<std::int32_t, 3>* details,
                                      std::int32_t count) const {
    const std::uint16_t* below = GetPixel(x, line);
    const std::uint16_t* middle = GetPixel(x, line - 1);
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint16_t* const above = GetPixel(x, line - 2 - i);
        for (std::size_t channel = 0; channel < 3; ++channel) {
            details[i][channel] = middle[channel] - (below[channel] + middle[channel] + above[channel]) / 3;
        }
        below = middle;
        middle = above;
    }
}

void CFilmRepairManager::TextureBlock(std::uint16_t* block, std::int32_t x, std::int32_t line) const {
    constexpr std::int32_t size = 8;
    constexpr double middle = 262144;
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        std::array<std::uint16_t, size * size> samples;
        for (std::int32_t row = 0; row < size; ++row) {
            for (std::int32_t column = 0; column < size; ++column) {
                samples[row * size + column] = GetSample(x + column, line + row, channel);
            }
        }
        std::array<double, size * size> coefficients;
        m_transform.Forward(1, samples.data(), coefficients.data(), size);
        // Coarse structure belongs to the picture, fine structure to the grain.
        for (std::int32_t v = 0; v <= 3; ++v) {
            for (std::int32_t u = 0; u <= 3; ++u) {
                // The factor is 0 at u = v = 0, 0.25 at (1, 0), 0.75 at (3, 0) and limited to 1 at
                // (3, 3). Coefficients with u or v above 3 stay whole.
                coefficients[u + v * size] *= std::min(1.0, 0.25 * std::hypot(u, v));
            }
        }
        coefficients[0] = middle;
        std::array<std::int16_t, size * size> grain;
        m_transform.Inverse(size, grain.data(), 1, coefficients.data());
        for (std::int32_t i = 0; i < size * size; ++i) {
            // The cast keeps the 16 bits of the signed value, so -1 is stored as 65535.
            block[3 * i + channel] = static_cast<std::uint16_t>(grain[i]);
        }
    }
}
