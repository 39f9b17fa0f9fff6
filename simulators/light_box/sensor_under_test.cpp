/*
 * Turns the light of a row into the 16-bit samples that the converter gives for it. The
 * constructor cuts the sensor to the size that the traits ask for and works out what depends on
 * the column alone. ReadRow adds what depends on the row and the exposure, converts the whole row
 * in one tight loop, and then converts the flawed pixels again over the result. Nothing in the
 * sensor changes after construction, and patterns and noise come from fixed tables, so the same
 * arguments give the same samples.
 */
#include "simulators/light_box/sensor_under_test.h"

#include <algorithm>
#include <cmath>

#include "common/hot_loop.h"
#include "simulators/scene/drawing.h"

namespace {

constexpr float kPixelSpread = 0.02f;
constexpr float kColumnSpread = 0.003f;
// For each square millimetre of the distance from the centre.
constexpr float kFalloff = 0.00012f;
// In counts a second at gain 1.
constexpr float kDarkCurrent = 55;
constexpr float kReadNoise = 4;
// For each count of signal, on top of the read noise: at 30000 counts the deviation is 4 + 60 =
// 64.
constexpr float kNoisePerSignal = 0.002f;
constexpr int kOldPatternPeriod = 20;

// Each row takes its pixels' values from its own place in these tables. They range from -1 to 1, but for the
// noise, which has the deviation 1.
struct Tables {
    // A row starts at a place below this. The entries beyond let one that starts at the last
    // place, 16383, run on for 4201 pixels; a wider row would read past the end.
    static constexpr std::uint32_t kStarts = 16384;
    using Table = std::array<float, kStarts + 4200>;

    Tables() {
        for (std::uint32_t i = 0; i < noise.size(); ++i) {
            sensitivity[i] = 2 * Random(i, 21) - 1;
            dark[i] = 2 * Random(i, 22) - 1;
            // Three even random numbers from 0 to 1 add up to 1.5 on average, with the variance
            // 3/12. Twice the sum less 3 thus has the mean 0 and the deviation 1.
            noise[i] = 2 * (Random(i, 23) + Random(i, 24) + Random(i, 25)) - 3;
        }
    }
    static const Tables& Get() {
        static const Tables tables;
        return tables;
    }
    // The place depends on the row alone, so a row keeps its pattern from shot to shot. Only the
    // noise takes the seed as well.
    static const float* Sensitivities(int row) { return &Get().sensitivity[Hash(row, 26) % kStarts]; }
    static const float* Dark(int row) { return &Get().dark[Hash(row, 27) % kStarts]; }
    static const float* Noise(int row, std::uint32_t seed) {
        return &Get().noise[Hash(row, 28 + seed) % kStarts];
    }

    Table sensitivity, dark, noise;
};

bool IsOld(const SensorModel& model) {
    return model.variant <= 3;
}

struct Converter {
    float gain = 1;
    float blackLevel = 0;
    // The gain at which the lamps' responses hold.
    float fullGain = 1;
};

// The amplifier's gain also works on a small offset of the sensor, so the black level moves with it.
Converter GetConverter(const SensorModel& model, AdcCodes codes) {
    const auto bits = [](std::uint32_t code, std::uint32_t mask) { return static_cast<float>(code & mask); };
    if (IsOld(model)) {
        constexpr float ranges[] = {0, 200, -200, -400};
        const float gain = 1 + bits(codes.gain, 0x3FF) * 9 / 1024;
        // Bits 8 and 9 choose the range, bit 7 the sign and the rest the size. Offset 0x1C0 gives
        // 200 - 300 * 64 / 128 = 50 mV; with the gain code 512, which is a gain of 5.5, the black
        // level is 22.5 * (50 + 110) = 3600 counts.
        const float millivolts = ranges[codes.offset >> 8 & 3] +
                                 (codes.offset & 0x80 ? -300 : 300) * bits(codes.offset, 0x7F) / 128;
        return {gain, 22.5f * (millivolts + 20 * gain), 2.85f};
    }
    if (model.variant == 7) {
        // Equal steps of the code multiply the gain by equal factors, from 1.84 at 0 to 92.26 at
        // 1023.
        const float gain = 1.84f * std::pow(92.26f / 1.84f, bits(codes.gain, 0x3FF) / 1023);
        return {gain, 12.5f * bits(codes.offset, 0xFF) + 150 * gain, 6.7f};
    }
    // Runs from 1 at code 0 to 6 at code 63, with steps that grow towards the top. Bit 8 of the
    // offset is its sign.
    const float gain = 6 / (6 - 5 * bits(codes.gain, 0x3F) / 63);
    const float millivolts = (codes.offset & 0x100 ? -300 : 300) * bits(codes.offset, 0xFF) / 255;
    return {gain, 61 * (millivolts - 5 * gain), 3.05f};
}

// Borrows its arrays from the sensor and the tables, so it must not outlive the sensor. Each array
// needs an entry for every column that is converted.
struct RowSignal {
    const float* columnSensitivities;
    const float* offAxis;
    const float* columnOffsets;
    const float* sensitivities;
    const float* dark;
    const float* noise;
    // In counts, of even and of odd columns.
    std::array<float, 2> levels;
    float falloff;
    // With the usual dark signal.
    float blackLevel;
    float darkSpread;

    float GetLight(int x) const {
        // Picks the even or the odd level by arithmetic, which spares the inner loop a branch.
        const float level = levels[0] + static_cast<float>(x & 1) * (levels[1] - levels[0]);
        return level * columnSensitivities[x] * (1 + kPixelSpread * sensitivities[x]) *
               (1 - falloff * offAxis[x]);
    }
    std::uint16_t Convert(int x, float signal) const {
        const float level = signal + blackLevel + columnOffsets[x] + darkSpread * dark[x] +
                            noise[x] * (kReadNoise + kNoisePerSignal * signal);
        // The clamp follows the cast, so the level must already fit an int; ReadRow's limits see
        // to that.
        return static_cast<std::uint16_t>(std::clamp(static_cast<int>(level + 0.5f), 0, 65535));
    }
};

HOT_LOOP void ConvertRow(const RowSignal row, std::uint16_t* __restrict samples, int width) {
    for (int x = 0; x < width; ++x)
        samples[x] = row.Convert(x, row.GetLight(x));
}

float GetFalloff(double millimetres) {
    return 1 - kFalloff * static_cast<float>(millimetres * millimetres);
}

}  // namespace

CSensorUnderTest::CSensorUnderTest(const SensorModel& wholeSensor, const SensorTraits& traits)
    : m_model(wholeSensor), m_traits(traits) {
    if (traits.width > 0) m_model.optics.width = std::min(traits.width, wholeSensor.optics.width);
    if (traits.height > 0) m_model.optics.height = std::min(traits.height, wholeSensor.optics.height);
    // The margins keep their width: a readout of 4100 columns with 4000 lit ones, cut to 1000 lit
    // ones, is 1100 wide. The loop below needs the new width.
    m_model.width -= wholeSensor.optics.width - m_model.optics.width;
    m_model.height -= wholeSensor.optics.height - m_model.optics.height;
    for (int x = 0; x < m_model.width; ++x) {
        const bool isLit = x >= m_model.left && x < m_model.left + m_model.optics.width;
        const float place = 2 * static_cast<float>(x) / static_cast<float>(m_model.width) - 1;
        m_columnSensitivities.push_back(isLit ? GetFalloff(GetPixelPitch() * (x - m_model.width / 2)) *
                                                    (1 + kColumnSpread * (2 * Random(x, 29) - 1))
                                              : 0);
        m_offAxis.push_back(place * place);
        // A zigzag that falls from 20 counts at column 0 to 0 at column 10 and rises again. It is
        // added after the gain, which therefore doesn't change it.
        m_columnOffsets.push_back(
            IsOld(m_model) ? static_cast<float>(2 * std::abs(x % kOldPatternPeriod - kOldPatternPeriod / 2))
                           : 0);
    }
}

double CSensorUnderTest::GetPixelPitch() const {
    return m_model.variant <= 2 ? 0.012 : m_model.variant == 7 ? 0.0068 : 0.009;
}

bool CSensorUnderTest::IsFlawed(int column, int row) const {
    return std::ranges::any_of(
        m_traits.flaws, [&](const SensorFlaw& flaw) { return flaw.column == column && flaw.Covers(row); });
}

float CSensorUnderTest::GetRowSensitivity(int row) const {
    return GetFalloff(GetPixelPitch() * (row - m_model.height / 2));
}

// Takes the same table entries as ReadRow. It is 0 in masked columns, but takes no account of
// masked rows.
float CSensorUnderTest::GetSensitivity(int column, int row) const {
    return GetRowSensitivity(row) * m_columnSensitivities[column] *
           (1 + kPixelSpread * Tables::Sensitivities(row)[column]);
}

// Of the even and the odd columns, with what comes from the rows above and below and what goes to them.
std::array<float, 2> CSensorUnderTest::GetCharges(const RowLight& light, int row) const {
    // Grows with the row, since a lower row is moved more often: a loss of 0.00001 makes row 2000
    // leave 2% behind and take up 2% of the row above.
    const float lost = m_traits.transferLoss * static_cast<float>(row);
    std::array<float, 2> charges;
    for (int column = 0; column < 2; ++column) {
        // Even rows see red and green, odd rows green and blue, so charge from the next row brings
        // another colour. Masked rows give nothing, but the first one below the lit area still
        // receives some.
        const auto at = [&](int y) { return IsLit(y) ? light.levels[(y & 1) + column] : 0; };
        charges[column] = at(row) + lost * (at(row - 1) - at(row)) +
                          m_traits.diffusion * (at(row - 1) + at(row + 1) - 2 * at(row));
    }
    return charges;
}

void CSensorUnderTest::ReadRow(const SensorExposure& exposure, const RowLight& light, int row,
                               std::span<std::uint16_t> samples) const {
    // Far beyond saturation, and within what the conversion to integers can take.
    constexpr float mostCounts = 1e8f;
    const Converter converter = GetConverter(m_model, exposure.codes);
    const float scale = 65535 * converter.gain / converter.fullGain * GetRowSensitivity(row);
    const std::array<float, 2> charges = GetCharges(light, row);
    // Gain times seconds, so 2 s at gain 3 give 6 * 55 = 330 counts of dark signal. The limit
    // keeps long exposures within an int.
    const float darkScale = std::min(converter.gain * static_cast<float>(exposure.milliseconds) / 1000, 1e4f);
    const RowSignal signal{
        .columnSensitivities = m_columnSensitivities.data(),
        .offAxis = m_offAxis.data(),
        .columnOffsets = m_columnOffsets.data(),
        .sensitivities = Tables::Sensitivities(row),
        .dark = Tables::Dark(row),
        .noise = Tables::Noise(row, exposure.noiseSeed),
        .levels = {std::min(scale * charges[0], mostCounts), std::min(scale * charges[1], mostCounts)},
        .falloff = light.falloff,
        .blackLevel = converter.blackLevel + kDarkCurrent * darkScale,
        .darkSpread = m_traits.darkSpread * kDarkCurrent * darkScale};
    ConvertRow(signal, samples.data(), m_model.width);
    for (const SensorFlaw& flaw : m_traits.flaws) {
        if (!flaw.Covers(row) || flaw.column >= m_model.width) continue;
        // Starts from the light again and not from the sample, so of two flaws on one pixel the
        // later in the list wins. A dead pixel still shows black level and noise. The dark current
        // counts as signal and so adds noise too.
        samples[flaw.column] = signal.Convert(
            flaw.column, flaw.sensitivity * signal.GetLight(flaw.column) + flaw.darkCurrent * darkScale);
    }
}
