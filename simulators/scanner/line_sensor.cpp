/*
 * Turns the light on one line of film into raw 14-bit samples, and ties the places of the two lens
 * motors to magnification and sharpness. GetZoom and GetFocus go from a resolution to motor
 * places; GetResolution and GetPlane go back from a pair of places to the resolution and the shift
 * of the sharp plane. A rendered row passes through BlurLine before Expose converts it. SetTake
 * builds the gains and dark levels that Expose indexes by binned pixel, so it has to run before a
 * window with another binning is exposed.
 */
#include "simulators/scanner/line_sensor.h"

#include <cmath>

#include "simulators/scene/drawing.h"

namespace {

// The focal length in motor steps, and the resolution at which the film is imaged life-size on 9 µm pixels.
constexpr double kFocalLength = 317000;
constexpr double kLifeSizeResolution = 2.54 / 0.0009;

constexpr float kWhiteLevels[] = {13700, 14300, 13200};
constexpr float kLampFalloff = 0.14f;
// Well below the film's grain: the autofocus sees raw lines, and on a plain area has only the grain to go by.
constexpr float kGainSpread = 0.02f;
constexpr float kLowestDarkLevel = 110;
constexpr float kDarkSpread = 120;
constexpr float kNoiseSpread = 10;
constexpr float kHighestSample = 16383;

// Every line takes its noise from another place in this table.
const std::vector<float>& GetNoise() {
    static const std::vector<float> noise = [] {
        // Twice a line's samples: Expose starts within the first half and runs on for at most one
        // full line, so it stays inside the table.
        std::vector<float> values(2 * 3 * CLineSensor::kPixels);
        for (std::uint32_t i = 0; i < values.size(); ++i)
            values[i] = kNoiseSpread * (Random(i, 3) - 0.5f);
        return values;
    }();
    return noise;
}

}  // namespace

std::int32_t Lens::GetZoom(double resolution) const {
    return static_cast<std::int32_t>(
        std::lround(zoomOrigin - kFocalLength * kLifeSizeResolution / resolution));
}

std::int32_t Lens::GetFocus(double resolution) const {
    const double magnification = resolution / kLifeSizeResolution;
    return static_cast<std::int32_t>(
        std::lround(focusOrigin - kFocalLength * (magnification + 1 / magnification)));
}

// Zoom is off its origin by -f / m and focus by -f * (m + 1 / m), so their difference is f * m.
// The clamp keeps later divisions by the magnification finite wherever the motors stand.
double Lens::GetResolution(std::int32_t zoom, std::int32_t focus) const {
    const double magnification = ((zoom - zoomOrigin) - (focus - focusOrigin)) / kFocalLength;
    return std::clamp(magnification, 0.1, 10.0) * kLifeSizeResolution;
}

// The sensor's distance by the film's.
double Lens::GetScale(std::int32_t zoom, std::int32_t focus, double defocus) const {
    const double magnification = GetResolution(zoom, focus) / kLifeSizeResolution;
    // In focal lengths. Without defocus the quotient below is (1 + m) / (1 + 1 / m) = m, the same
    // as GetResolution; the lower bound prevents a division by zero or a negative scale.
    const double filmDistance = std::max(1 + 1 / magnification - defocus / kFocalLength, 0.1);
    return (1 + magnification) / filmDistance * kLifeSizeResolution;
}

double Lens::GetPlane(std::int32_t zoom, std::int32_t focus) const {
    return static_cast<double>(zoom) - GetZoom(GetResolution(zoom, focus));
}

void BlurLine(std::span<SceneColour> pixels, float radius, std::vector<SceneColour>& scratch) {
    if (radius < 0.005f || pixels.empty()) return;
    scratch.assign(pixels.begin(), pixels.end());
    const int last = static_cast<int>(pixels.size()) - 1;
    const auto at = [&](int index) { return scratch[std::clamp(index, 0, last)]; };
    const int whole = static_cast<int>(radius);
    const float fraction = radius - static_cast<float>(whole);
    // The box is 2 * radius + 1 pixels wide. Radius 1.5 gives the weights 0.5, 1, 1, 1, 0.5 and a
    // scale of 1/4.
    const float scale = 1 / (2 * radius + 1);

    SceneColour sum;
    for (int i = -whole; i <= whole; ++i)
        sum = sum + at(i);
    for (int i = 0; i <= last; ++i) {
        const SceneColour entering = at(i + whole + 1);
        pixels[i] = (sum + (at(i - whole - 1) + entering) * fraction) * scale;
        // Slides the sum of whole pixels one place on, so the cost doesn't grow with the radius.
        // It reads the copy in scratch because pixels is already overwritten here.
        sum = sum + entering + at(i - whole) * -1;
    }
}

void CLineSensor::SetTake(int take) {
    if (take == m_take) return;
    m_take = take;
    m_gains.assign(3 * (kPixels / take), 0);
    m_darkLevels.assign(m_gains.size(), 0);
    for (int pixel = 0; pixel < kPixels; ++pixel) {
        const float offAxis = 2.0f * static_cast<float>(pixel) / kPixels - 1;
        const float lamp = pixel < kMaskedPixels ? 0 : 1 - kLampFalloff * offAxis * offAxis;
        for (int colour = 0; colour < 3; ++colour) {
            const auto key = static_cast<std::uint32_t>(3 * pixel + colour);
            const float gain = kWhiteLevels[colour] * lamp * (1 + kGainSpread * (Random(key, 1) - 0.5f));
            // Averages the binned pixels instead of adding them up, so white keeps its level at
            // each take. The take must divide kPixels, or the last pixels would index past the
            // tables.
            m_gains[3 * (pixel / take) + colour] += gain / static_cast<float>(take);
            m_darkLevels[3 * (pixel / take) + colour] +=
                (kLowestDarkLevel + kDarkSpread * Random(key, 2)) / static_cast<float>(take);
        }
    }
}

void CLineSensor::Expose(int first, const std::array<const SceneColour*, 3>& light, float exposure,
                         std::span<std::uint16_t> samples) {
    const std::size_t start = std::min(m_gains.size(), 3 * static_cast<std::size_t>(first));
    const std::size_t count = std::min(samples.size(), m_gains.size() - start);
    const float* noise = GetNoise().data() + Hash(++m_lines) % (3 * kPixels);
    const float* gains = m_gains.data() + start;
    const float* darkLevels = m_darkLevels.data() + start;
    const auto convert = [&](std::size_t sample, float level) {
        // With exposure 0 only the dark level and the noise remain.
        const float value = level * exposure * gains[sample] + darkLevels[sample] + noise[sample];
        samples[sample] = static_cast<std::uint16_t>(std::clamp(value, 0.0f, kHighestSample));
    };
    for (std::size_t pixel = 0; pixel < count / 3; ++pixel) {
        convert(3 * pixel, light[0][pixel].red);
        convert(3 * pixel + 1, light[1][pixel].green);
        convert(3 * pixel + 2, light[2][pixel].blue);
    }
    // A window may reach past the sensor's end.
    std::ranges::fill(samples.subspan(count), static_cast<std::uint16_t>(kLowestDarkLevel));
}
