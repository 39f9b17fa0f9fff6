// What a correction does to pictures: its tables, and the steps that run on each line.

#include <algorithm>
#include <cmath>

#include "common/hot_loop.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/curves/curve_network.h"
#include "engine/imagemodel/image_correction.h"

namespace {

// Above this noise of the source the steps behave as at it.
constexpr float kMaxNoiseLevel = 10.0f;

// The width grows with the square root of the noise: 10 levels at a noise of 0, 16 at 4 and about
// 19.5 at the cap of 10. A negative noise counts as 0, which keeps the root defined.
double GetNoiseWidth(float noiseLevel) {
    return 3 * std::sqrt(std::clamp(noiseLevel, 0.0f, kMaxNoiseLevel)) + 10;
}

// A steeper rise would tear smooth tones apart.
constexpr std::int32_t kMaxRise = 64;

// Starts from 0, so a table that only falls or stays level has a steepest rise of 0.
HOT_LOOP std::int32_t GetSteepestRise(const std::uint16_t* table) {
    std::int32_t steepest = 0;
    for (std::int32_t i = 1; i < kLevels14; ++i) {
        steepest = std::max(steepest, table[i] - table[i - 1]);
    }
    return steepest;
}

void LimitRise(std::uint16_t* table) {
    // The loop below would leave such a table as it is, so returning here only saves the writes.
    if (GetSteepestRise(table) <= kMaxRise) return;
    std::int32_t previous = table[0];
    for (std::int32_t i = 1; i < kLevels14; ++i) {
        // Each entry is held against its already limited predecessor, which spreads a jump over
        // the entries after it: 0, 200, 200, 200, 200 becomes 0, 64, 128, 192, 200. Falls pass
        // unchanged.
        previous = std::min<std::int32_t>(table[i], previous + kMaxRise);
        table[i] = static_cast<std::uint16_t>(previous);
    }
}

// Limits before narrowing; a negative level would otherwise wrap to a bright one.
std::uint16_t ClampLevel(std::int32_t level) {
    return static_cast<std::uint16_t>(std::clamp(level, 0, kMaxLevel14));
}

}  // namespace

// --- Curves and tables ---

void CImageCorrection::BuildCurveNetwork() {
    m_network = std::make_shared<CCurveNetwork>(*this);
    // SetLightness later moves points 1 and 2 of this curve by their index, so it relies on the
    // curve being set up in this way first.
    m_lightnessCurve = CPointCurve();
    m_lightnessCurve.AddPoint(2, 2);
    m_lightnessCurve.AddPoint(100, 100);
}

// Without a network the curve getters of the copy return null and SetLightness only stores its
// value.
std::unique_ptr<const CImageCorrection> CImageCorrection::Freeze() const {
    std::unique_ptr<CImageCorrection> copy(new CImageCorrection(*this));
    // Its curves follow this correction.
    copy->m_network = nullptr;
    return copy;
}

// Each group of curves follows its own switch. The gradations belong to the correction itself and
// are set even when there is no network yet.
void CImageCorrection::UpdateCurveStates() {
    for (CPointCurve& gradation : m_gradations) {
        gradation.SetEnabled(m_applyCurves);
    }
    if (!m_network) return;
    m_network->contrast.SetEnabled(m_applySliders);
    m_network->gamma.SetEnabled(m_applySliders);
    for (CCurveNetwork::Channel& channel : m_network->channels) {
        channel.grayBalance.SetEnabled(m_applyHistogram && !m_grayBalanceSuspended);
    }
}

// Fills one table of kLevels14 entries per channel, laid end to end. The states of the curves have
// to be set before the results are computed from them.
void CImageCorrection::BuildLookupTables() {
    if (!m_network) BuildCurveNetwork();
    UpdateCurveStates();
    // Setting the present value again is needed: a network built just above comes with a fresh,
    // straight lightness curve, and SetLightness leaves the curve alone while there is no network.
    SetLightness(m_lightness);

    m_channelTables.resize(3 * kLevels14);
    std::uint16_t* table = m_channelTables.data();
    for (CCurveNetwork::Channel& channel : m_network->channels) {
        channel.inversion.SetEnabled(true);
        channel.result.UpdateTable14();
        channel.result.FillTable14(table);
        // BuildPreviewTables has no such limit, so its tables may rise more steeply than these.
        LimitRise(table);
        table += kLevels14;
    }
    // Has to stay behind the loop, during which the gradations are off if curves are not applied.
    EnableGradations();
}

// The caller provides room for 3 * kLevels8 bytes. The stored channel tables are not touched.
void CImageCorrection::BuildPreviewTables(std::uint8_t* tables) {
    if (!m_network) BuildCurveNetwork();
    UpdateCurveStates();
    for (CCurveNetwork::Channel& channel : m_network->channels) {
        channel.inversion.SetEnabled(true);
        channel.result.UpdateTable8();
        channel.result.FillTable8(tables);
        tables += kLevels8;
    }
    EnableGradations();
}

// The curve editors show the gradations even while they are not applied.
void CImageCorrection::EnableGradations() {
    for (CPointCurve& gradation : m_gradations) {
        gradation.SetEnabled(true);
    }
}

// Moves the gray point of each channel to a common level, so that the measured gray turns neutral:
// 120, 130 and 140 all get the target 130. If the colours are converted afterwards, the targets
// also lean against the cast of that conversion.
void CImageCorrection::UpdateGrayBalance(CColorServices* colors) {
    if (!m_network) BuildCurveNetwork();
    const float mean = static_cast<float>((m_gray[1] + m_gray[2] + m_gray[3]) * (1.0 / 3.0));
    std::array<std::int32_t, 3> targets;
    targets.fill(static_cast<std::int32_t>(mean));

    const bool isNeutral = m_gray[1] == 128 && m_gray[2] == 128 && m_gray[3] == 128;
    if (colors && (m_embedProfile || m_convert) && !isNeutral && m_filmType == kFilmPositive) {
        // Brings the mean from the 8-bit to the 14-bit scale: 130 becomes 8320.
        const std::uint16_t level = ClampLevel(static_cast<std::int32_t>(mean * 64));
        RGBLevels converted{level, level, level};
        colors->RGBToRGB(kSourceSystem, converted.data(), 1, kOutRGB);
        // The average change is mere brightness and is taken out, which leaves the cast of each
        // channel. If 8320 turns into 8512, 8384 and 8256, the shift is 64, the casts are 2, 0 and
        // -2, and the targets become 128, 130 and 132.
        const std::int32_t shift = (converted[0] + converted[1] + converted[2] - 3 * level) / 3;
        for (std::size_t c = 0; c < targets.size(); ++c) {
            const std::int32_t cast = (converted[c] - level - shift) / 64;
            targets[c] = static_cast<std::int32_t>(mean - static_cast<float>(cast));
        }
    }

    for (std::size_t c = 0; c < targets.size(); ++c) {
        // The network counts channels from 0, m_gray from 1.
        m_network->channels[c].grayBalance.SetPoint(m_gray[c + 1], static_cast<float>(targets[c]));
    }
}

void CImageCorrection::SetLightness(std::int16_t lightness) {
    m_lightness = lightness;
    if (!m_network) return;
    // A lightness of 0 leaves the point on the diagonal at 2; 40 lifts it to 102 and 100 to 252.
    m_lightnessCurve.MovePoint(1, 2, static_cast<std::uint8_t>(lightness * 250 / 100 + 2));
    // The level from which on a picture keeps its tones.
    const std::uint16_t chosenPivot = GetDebugValue(DebugValue::kLightnessPivot);
    // A value outside 1 to 255 falls back to 50, so the chosen one fits into the byte.
    const std::uint8_t pivot = chosenPivot >= 1 && chosenPivot <= 255 ? chosenPivot : 50;
    m_lightnessCurve.MovePoint(2, pivot, pivot);
    // ApplyLightness reads only the table, so moved points have no effect before this.
    m_lightnessCurve.UpdateTable14();
}

// Channels count from 1 to 3. The pointer leads into m_channelTables, which the next
// BuildLookupTables fills anew.
const std::uint16_t* CImageCorrection::GetChannelTable(std::int32_t channel) const {
    return m_channelTables.empty() ? nullptr : &m_channelTables[(channel - 1) * kLevels14];
}

// Null until a network exists. The curve belongs to the network, so the caller must not delete it.
CAggregateCurve* CImageCorrection::GetResultCurve(std::int32_t channel) const {
    return m_network ? &m_network->channels[channel - 1].result : nullptr;
}

CGammaNegCurve* CImageCorrection::GetInversionCurve(std::int32_t channel) const {
    return m_network ? &m_network->channels[channel - 1].inversion : nullptr;
}

CSinglePointCurve* CImageCorrection::GetGrayBalanceCurve(std::int32_t channel) const {
    return m_network ? &m_network->channels[channel - 1].grayBalance : nullptr;
}

// --- Shadow noise ---

// The deepest shadows take the colour of the shadow point and keep only their common deviation from it. The
// effect fades out up to the end of the source's noise.
void CImageCorrection::SuppressShadowNoise(std::uint16_t* line, std::int32_t sampleCount,
                                           float noiseLevel) const {
    if (!m_enhancedShadow || m_filmType != kFilmPositive) return;

    // Squaring keeps both ends of the scale and darkens what lies between: half of kMaxLevel14
    // becomes a quarter.
    const auto getShadow = [this](std::int32_t channel) {
        const std::uint32_t level = m_shadow[channel];
        return static_cast<std::int32_t>(level * level / kMaxLevel14);
    };
    const std::int32_t shadowRed = getShadow(1);
    const std::int32_t shadowGreen = getShadow(2);
    const std::int32_t shadowBlue = getShadow(3);
    const std::int32_t shadowSum = shadowRed + shadowGreen + shadowBlue;
    const double width = GetNoiseWidth(noiseLevel);
    // The effect is full up to `lower` and gone `fade` levels above it. With a shadowSum of 300
    // and no noise the width is 10, so it is full up to a mean of 110 and ends at 140.
    const std::int32_t lower = shadowSum / 3 + static_cast<std::int32_t>(width);
    const std::int32_t fade = static_cast<std::int32_t>(4 * width) - static_cast<std::int32_t>(width);

    // Samples beyond the last whole pixel are left alone.
    std::uint16_t* const end = line + sampleCount / 3 * 3;
    for (std::uint16_t* pixel = line; pixel < end; pixel += 3) {
        const std::int32_t sum = pixel[0] + pixel[1] + pixel[2];
        // The pixel's own fraction, in parts of `fade`.
        const std::int32_t share = std::max(sum / 3 - lower, 0);
        if (share >= fade) continue;
        // One deviation for all three channels gives the pixel the shadow's colour. With a shadow
        // of 90, 100, 110 and a pixel of 100, 130, 100 it is 10, and the pixel becomes 100, 110,
        // 120.
        const std::int32_t commonDeviation = (sum - shadowSum) / 3;
        const auto soften = [&](std::int32_t sample, std::int32_t shadow) {
            // The blend below gives the same for a share of 0; this spares the division.
            if (share == 0) return ClampLevel(shadow + commonDeviation);
            return ClampLevel((sample * share + (shadow + commonDeviation) * (fade - share)) / fade);
        };
        pixel[0] = soften(pixel[0], shadowRed);
        pixel[1] = soften(pixel[1], shadowGreen);
        pixel[2] = soften(pixel[2], shadowBlue);
    }
}

// Looks up where the shadow point ends in the output. Other film types start from 0, and without
// tables all levels are 0.
CImageCorrection::RGBLevels CImageCorrection::GetShadowLevels(float noiseLevel) const {
    RGBLevels levels{};
    if (m_channelTables.empty()) return levels;
    if (m_filmType == kFilmPositive) {
        // Four widths above the shadow is where SuppressShadowNoise has faded out.
        const float offset = static_cast<float>(GetNoiseWidth(noiseLevel) * 4);
        for (std::int32_t channel = 1; channel <= 3; ++channel) {
            const double shadow = m_shadow[channel];
            const double input = shadow * shadow / kMaxLevel14 + offset;
            levels[channel - 1] = GetChannelTable(channel)[ClampLevel(static_cast<std::int32_t>(input))];
        }
    }
    ApplyLightness(levels.data(), 1);
    return levels;
}

// --- Selective colour correction ---

namespace {

// Which amounts of a sector's row act on an output channel, and whether the saturation does: it lowers the
// channels that are not part of the sector's own colour.
constexpr std::int32_t kAmountsOfChannel[3][3] = {{1, 2, 3}, {0, 2, 4}, {0, 1, 5}};
// Rows are output channels, columns the sectors in the order of Excesses. The red row leaves out
// red, magenta and yellow, the colours that contain red.
constexpr bool kSaturationActs[3][6] = {
    {false, true, true, true, false, false},
    {true, false, true, false, true, false},
    {true, true, false, false, false, true},
};

// Splits a pixel's colour into at most one primary and one secondary part: largest minus middle
// sample, and middle minus smallest. For 100, 70, 20 red is 30 and yellow 50; a gray has none.
struct Excesses {
    std::int32_t red, green, blue, cyan, magenta, yellow;

    Excesses(std::int32_t r, std::int32_t g, std::int32_t b)
        : red(std::max(0, r - std::max(g, b))),
          green(std::max(0, g - std::max(r, b))),
          blue(std::max(0, b - std::max(r, g))),
          cyan(std::max(0, std::min(g, b) - r)),
          magenta(std::max(0, std::min(r, b) - g)),
          yellow(std::max(0, std::min(r, g) - b)) {}
};

using SectorWeights = std::array<std::int16_t, 6>;

std::uint16_t CorrectSample(std::int32_t sample, const SectorWeights& weights, const Excesses& excesses) {
    // A weight of 1 takes a hundredth of the excess: the single-precision 0.01, as a whole number of 2^-30.
    constexpr std::int64_t hundredth = 10737418;
    constexpr std::int32_t fractionBits = 30;
    // The non-zero excesses together make up the span from the smallest to the largest sample, so
    // with 16-bit weights this fits into 32 bits.
    const std::int32_t sum = weights[0] * excesses.red + weights[1] * excesses.green +
                             weights[2] * excesses.blue + weights[3] * excesses.cyan +
                             weights[4] * excesses.magenta + weights[5] * excesses.yellow;
    // Positive weights lower the sample. At 8000 with an excess of 1000, a weight of 50 gives
    // 7500, but -50 gives 8499, because the factor is just below 0.01 and the shift rounds down.
    const std::int64_t value = (static_cast<std::int64_t>(sample) << fractionBits) - sum * hundredth;
    return static_cast<std::uint16_t>(std::clamp<std::int64_t>(value >> fractionBits, 0, kMaxLevel14));
}

HOT_LOOP void CorrectColors(const std::uint16_t* line, std::int32_t sampleCount, std::uint16_t* output,
                            const std::array<SectorWeights, 3>& channelWeights) {
    // A copy, because the compiler cannot know that the output is not among the weights.
    const std::array<SectorWeights, 3> weights = channelWeights;
    // A pixel's samples are all read before its output is written, so the output may be the line
    // itself. An incomplete last pixel is not written.
    for (std::int32_t i = 0; i + 2 < sampleCount; i += 3) {
        const std::int32_t red = line[i];
        const std::int32_t green = line[i + 1];
        const std::int32_t blue = line[i + 2];
        const Excesses excesses(red, green, blue);
        output[i] = CorrectSample(red, weights[0], excesses);
        output[i + 1] = CorrectSample(green, weights[1], excesses);
        output[i + 2] = CorrectSample(blue, weights[2], excesses);
    }
}

}  // namespace

// Folds the amounts and the saturation into one weight per channel and sector, the only values
// CorrectColors uses. It must run again after either changes. The weight of green for the red
// channel is the saturation plus m_colorCorr[7], [8] and [9].
void CImageCorrection::PrepareColorCorrection() {
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        for (std::int32_t sector = 0; sector < 6; ++sector) {
            std::int32_t sum = kSaturationActs[channel][sector] ? m_saturation : 0;
            for (const std::int32_t amount : kAmountsOfChannel[channel]) {
                sum += m_colorCorr[6 * sector + amount];
            }
            m_colorCorrSums[channel][sector] = static_cast<std::int16_t>(sum);
        }
    }
}

// Amounts that are all 0 still count as a correction while the saturation is not 0.
bool CImageCorrection::HasColorCorrection() const {
    return std::any_of(m_colorCorr.begin(), m_colorCorr.end(),
                       [this](std::int16_t amount) { return amount != -m_saturation; });
}

// If there is nothing to correct, the output is not written at all, not even with a copy of the
// line.
void CImageCorrection::ApplyColorCorrection(const std::uint16_t* line, std::int32_t sampleCount,
                                            std::uint16_t* output) const {
    if (m_applyCC && HasColorCorrection()) CorrectColors(line, sampleCount, output, m_colorCorrSums);
}

// Numbers the sectors from 1, red, to 6, yellow. The first of equal excesses wins, so a gray gives
// 1, and so does 100, 60, 20, where red and yellow are both 40.
std::int32_t CImageCorrection::GetHueSector(std::int32_t red, std::int32_t green, std::int32_t blue) {
    const Excesses excesses(red, green, blue);
    const std::int32_t sectors[] = {excesses.red,  excesses.green,   excesses.blue,
                                    excesses.cyan, excesses.magenta, excesses.yellow};
    return 1 + static_cast<std::int32_t>(std::max_element(std::begin(sectors), std::end(sectors)) - sectors);
}

// --- Shadow depth ---

namespace {

// Pixels per step; it bounds the buffer that ApplyLightness keeps on the stack.
constexpr std::int32_t kLightnessBlock = 256;

// How far the curve moves a pixel's level, for each of its samples.
void FindLevelChanges(const std::uint16_t* line, std::int32_t pixelCount, const std::uint16_t* table,
                      std::int16_t* changes) {
    for (std::int32_t i = 0; i < 3 * pixelCount; i += 3) {
        // 333/1000 stands for a third and falls slightly short: 300, 600, 900 give 599. The limit
        // keeps the index inside the table.
        const std::int32_t level = std::min(333 * (line[i] + line[i + 1] + line[i + 2]) / 1000, kMaxLevel14);
        changes[i] = changes[i + 1] = changes[i + 2] = static_cast<std::int16_t>(table[level] - level);
    }
}

// The sum is formed as an int, so it cannot wrap before it is limited.
HOT_LOOP void AddChanges(std::uint16_t* line, std::int32_t sampleCount, const std::int16_t* changes) {
    for (std::int32_t i = 0; i < sampleCount; ++i) {
        line[i] = static_cast<std::uint16_t>(std::clamp(line[i] + changes[i], 0, kMaxLevel14));
    }
}

}  // namespace

// Moves a pixel's level along the lightness curve and keeps its colour.
void CImageCorrection::ApplyLightness(std::uint16_t* line, std::int32_t pixelCount) const {
    // A lightness of 0 or below leaves the line as it is, whatever the curve holds.
    if (m_lightness <= 0 || !m_applySliders) return;
    const std::uint16_t* table = m_lightnessCurve.GetTable14();
    if (!table) return;
    std::int16_t changes[3 * kLightnessBlock];
    // 600 pixels are done as 256, 256 and 88.
    for (std::int32_t done = 0; done < pixelCount; done += kLightnessBlock, line += 3 * kLightnessBlock) {
        const std::int32_t blockCount = std::min(kLightnessBlock, pixelCount - done);
        FindLevelChanges(line, blockCount, table, changes);
        AddChanges(line, 3 * blockCount, changes);
    }
}
