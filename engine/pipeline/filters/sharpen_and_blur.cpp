/*
 * While the filter is active, each input line is split into one or three planes, averaged along
 * its length and stored in a ring with one slot for each kernel tap. Once enough lines below it
 * have arrived, the slots are averaged across, and the line is finished from its unfiltered
 * samples and their difference from that mean. Amount and sigmas must be settled before the tables
 * are built, and the tables before the buffers are sized, since each step reads what the one
 * before has set.
 */
#include "engine/pipeline/filters/sharpen_and_blur.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "common/hot_loop.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/lines/line_settings.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

constexpr std::int32_t kLargestRadius = 4;
constexpr std::int32_t kMostTaps = 2 * kLargestRadius + 1;

// The kernels are symmetric, so two samples at the same distance from the middle are added first
// and share one multiplication; weights beyond the middle are not read. The sum has to fit into 32
// bits: with 14-bit samples it does for totals up to 131000.
template <std::int32_t tapCount>
[[gnu::always_inline]] inline void AverageLinesOf(const std::uint16_t* const* lines,
                                                  const std::int32_t* weights, std::int32_t total,
                                                  std::int32_t count, std::uint16_t* output) {
    constexpr std::int32_t radius = tapCount / 2;
    const std::uint16_t* line[tapCount];
    std::copy_n(lines, tapCount, line);
    // A trace too small, so that a quotient is right or one too low.
    const float reciprocal = (1 - 1e-6f) / static_cast<float>(total);
    for (std::int32_t i = 0; i < count; ++i) {
        std::int32_t sum = line[radius][i] * weights[radius];
        for (std::int32_t tap = 0; tap < radius; ++tap) {
            sum += (line[tap][i] + line[tapCount - 1 - tap][i]) * weights[tap];
        }
        // With a total of 3 and a sum of 6 the product is about 1.999998 and is cut to 1. The
        // remainder of 3 is not below the total, so 1 is added and the mean is 2.
        const auto quotient = static_cast<std::int32_t>(static_cast<float>(sum) * reciprocal);
        const bool isTooLow = sum - quotient * total >= total;
        output[i] = static_cast<std::uint16_t>(std::min(quotient + isTooLow, kMaxLevel));
    }
}

HOT_LOOP void AverageLinesPlainly(const std::uint16_t* const* lines, const SharpeningKernels::Taps& taps,
                                  std::int32_t count, std::uint16_t* output) {
    std::int32_t weights[kMostTaps];
    std::copy(taps.weights.begin(), taps.weights.end(), weights);
    // Turns a tap count known only at run time into a loop of fixed length. No other counts than
    // 3, 5, 7 and 9 may arrive here, since the default reads nine lines and nine weights.
    switch (taps.weights.size()) {
        case 3:
            return AverageLinesOf<3>(lines, weights, taps.total, count, output);
        case 5:
            return AverageLinesOf<5>(lines, weights, taps.total, count, output);
        case 7:
            return AverageLinesOf<7>(lines, weights, taps.total, count, output);
        default:
            return AverageLinesOf<9>(lines, weights, taps.total, count, output);
    }
}

// The amount for each pixel, in per cent of its difference from the surroundings.
void FindAmounts(const std::uint16_t* pixels, std::int32_t count, const std::int16_t* amountTable,
                 std::int16_t* amounts) {
    for (std::int32_t i = 0; i < count; ++i) {
        // Samples have 16 bits but the table ends at kMaxLevel, so brighter ones take its last
        // entry.
        amounts[i] = amountTable[std::min<std::int32_t>(pixels[i], kMaxLevel)];
    }
}

// A difference of 10000 at 1000 per cent asks for a change of 100000, which 16 bits cannot hold,
// so the limit has to come before the cast. ChangeSamples relies on this bound too.
[[gnu::always_inline]] inline std::int16_t LimitChange(float change) {
    const float limited = std::min(std::max(change, -float{kMaxLevel}), float{kMaxLevel});
    return static_cast<std::int16_t>(static_cast<std::int32_t>(limited));
}

// By how much sharpening changes each pixel, cut off to whole levels. Half a step away from 0 is added where
// single precision might fall short of a whole quotient.
HOT_LOOP void FindChanges(const std::uint16_t* pixels, const std::uint16_t* blurred,
                          const std::int16_t* amounts, std::int32_t count, std::int16_t* changes) {
    for (std::int32_t i = 0; i < count; ++i) {
        const auto difference = static_cast<std::int16_t>(pixels[i] - blurred[i]);
        // A pixel of 1000 in surroundings of 900 at 120 per cent gives 12000; with the half step
        // that is 120.005, cut to 120. The half step is worth only 0.005 of a level, so a product
        // of 12099 still gives 120.
        const auto product = static_cast<float>(difference * amounts[i]);
        changes[i] = LimitChange((product + std::copysign(0.5f, product)) * 0.01f);
    }
}

// Small differences are grain and count less.
void FindNoiseWeights(const std::uint16_t* pixels, const std::uint16_t* blurred, std::int32_t count,
                      const std::uint8_t* noiseRamp, std::uint8_t* weights) {
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t level = std::min<std::int32_t>(pixels[i], kMaxLevel);
        weights[i] = noiseRamp[std::min(std::abs(level - blurred[i]), kMaxLevel)];
    }
}

// As above, with weights of up to 255. The reciprocal is a trace too large, so that whole quotients stay
// whole.
HOT_LOOP void FindWeightedChanges(const std::uint16_t* pixels, const std::uint16_t* blurred,
                                  const std::int16_t* amounts, const std::uint8_t* weights,
                                  std::int32_t count, std::int16_t* changes) {
    // 25500 is 100 per cent times the full weight of 255. A difference of 100 at 120 per cent with
    // a weight of 51 gives 612000, which is exactly 24 and must not be cut to 23. The products can
    // outgrow what single precision holds exactly, hence the doubles.
    constexpr double reciprocal = (1 + 1e-12) / 25500;
    for (std::int32_t i = 0; i < count; ++i) {
        const auto difference = static_cast<std::int16_t>(pixels[i] - blurred[i]);
        const double product = static_cast<double>(difference * amounts[i]) * weights[i];
        const double limited =
            std::min(std::max(product * reciprocal, -double{kMaxLevel}), double{kMaxLevel});
        changes[i] = static_cast<std::int16_t>(static_cast<std::int32_t>(limited));
    }
}

// Eight samples, or the changes of eight pixels.
typedef std::int16_t Samples __attribute__((vector_size(16)));
typedef std::uint16_t InputSamples __attribute__((vector_size(16)));
constexpr std::int32_t kGroup = 8;

// The input is capped while still unsigned, so that samples above 32767 count as bright and not as
// negative. A level of at most 16383 plus a change of at most 16383 either way then stays between
// -16383 and 32766, and the 16-bit sum cannot wrap before it is limited.
[[gnu::always_inline]] inline void ChangeSamples(const std::uint16_t* line, Samples changes,
                                                 std::uint16_t* output) {
    constexpr std::int16_t maximum = kMaxLevel;
    InputSamples input;
    std::memcpy(&input, line, sizeof input);
    input = input > maximum ? InputSamples{} + maximum : input;
    Samples samples = reinterpret_cast<Samples>(input) + changes;
    samples = samples < 0 ? Samples{} : samples;
    samples = samples > maximum ? Samples{} + maximum : samples;
    std::memcpy(output, &samples, sizeof samples);
}

// The three samples of a pixel change alike.
HOT_LOOP void AddChanges(const std::uint16_t* line, const std::int16_t* changes, std::int32_t pixelCount,
                         std::uint16_t* output) {
    const std::int32_t wholeGroups = pixelCount / kGroup * kGroup;
    // Eight pixels are 24 samples, or three groups, and the shuffles repeat each change three
    // times across them. Each group is loaded before it is stored, so line and output may be the
    // same buffer, as they are when FinishLine has joined colours.
    for (std::int32_t i = 0; i < wholeGroups; i += kGroup) {
        Samples change;
        std::memcpy(&change, changes + i, sizeof change);
        const std::int32_t first = 3 * i;
        ChangeSamples(line + first, __builtin_shufflevector(change, change, 0, 0, 0, 1, 1, 1, 2, 2),
                      output + first);
        ChangeSamples(line + first + kGroup, __builtin_shufflevector(change, change, 2, 3, 3, 3, 4, 4, 4, 5),
                      output + first + kGroup);
        ChangeSamples(line + first + 2 * kGroup,
                      __builtin_shufflevector(change, change, 5, 5, 6, 6, 6, 7, 7, 7),
                      output + first + 2 * kGroup);
    }
    // Of 10 pixels, samples 24 to 29 are left over, and i / 3 finds changes 8 and 9 for them.
    for (std::int32_t i = 3 * wholeGroups; i < 3 * pixelCount; ++i) {
        const std::int32_t level = std::min<std::int32_t>(line[i], kMaxLevel) + changes[i / 3];
        output[i] = static_cast<std::uint16_t>(std::clamp(level, 0, kMaxLevel));
    }
}

HOT_LOOP void SplitTriples(const std::uint16_t* triples, std::int32_t count, std::uint16_t* first,
                           std::uint16_t* second, std::uint16_t* third) {
    for (std::int32_t i = 0; i < count; ++i) {
        first[i] = triples[3 * i];
        second[i] = triples[3 * i + 1];
        third[i] = triples[3 * i + 2];
    }
}

HOT_LOOP void JoinTriples(const std::uint16_t* first, const std::uint16_t* second, const std::uint16_t* third,
                          std::int32_t count, std::uint16_t* triples) {
    for (std::int32_t i = 0; i < count; ++i) {
        triples[3 * i] = first[i];
        triples[3 * i + 1] = second[i];
        triples[3 * i + 2] = third[i];
    }
}

}  // namespace

CSharpenAndBlur::CSharpenAndBlur(CColorServices* colorManager, std::int32_t width,
                                 const CImageCorrection* correction, const CLineSettings* settings,
                                 float noiseLevel, float strength) {
    Setup(colorManager, width, correction, settings, noiseLevel, strength);
}

// The colour blur stays off here, because m_blurSigma keeps its 0.
CSharpenAndBlur::CSharpenAndBlur(std::uint16_t darkLimit, std::int32_t amount, CColorServices* colorManager,
                                 std::int32_t width, std::uint16_t noiseLimit, float sharpSigma)
    : m_colorManager(colorManager), m_amount(amount), m_sharpSigma(sharpSigma) {
    BuildTables(darkLimit, noiseLimit, false);
    BeginImage(width);
}

CSharpenAndBlur::~CSharpenAndBlur() = default;

// The correction and the settings are read only during this call, while the colour manager is kept
// for the lines to come. Without settings the correction alone decides.
void CSharpenAndBlur::Setup(CColorServices* colorManager, std::int32_t width,
                            const CImageCorrection* correction, const CLineSettings* settings,
                            float noiseLevel, float strength) {
    m_colorManager = colorManager;
    // A colour noise radius of 15 becomes a sigma of 1.5. At a strength of 0.8 or less colours are
    // not blurred, whatever the correction says.
    const bool blursColors = strength > 0.8f && correction->GetApplyCNFilter();
    m_blurSigma = blursColors ? correction->GetColorNoiseRadius() * 0.1f : 0.0f;

    strength = std::min(strength, 1.0f);
    // Low strengths are moved halfway towards 0.5, so 0.2 becomes 0.35 and even 0 still leaves a
    // quarter of the radius.
    if (strength < 0.5f) strength = 0.5f - (0.5f - strength) * 0.5f;
    m_sharpSigma = correction->GetUSMRadius() * strength * 0.1f;
    if (strength < 1) m_sharpSigma = std::max(m_sharpSigma, 0.5f);

    // This limit is used when the correction does not sharpen, but the automatic choice or the
    // addition for scanners below still does.
    std::int32_t darkLimit = 640;
    std::int32_t noiseLimit = 0;
    m_amount = 0;
    if (correction->GetApplyUSM()) {
        const CImageCorrection::RGBLevels shadow = correction->GetShadowLevels(noiseLevel);
        // The correction counts its limits in steps of 64 levels, so 10 means 640. The mean of the
        // shadow levels can raise the dark limit but not lower it.
        darkLimit = std::max(correction->GetUSMDarkLimit() * 64, (shadow[0] + shadow[1] + shadow[2]) / 3);
        noiseLimit = correction->GetUSMNoiseLimit() * 64;
        m_amount = correction->GetUSMAmount();
    }
    CLineSettings::AutoSharpening automatic;
    // An automatic choice replaces sigma and amount but keeps the limits found above, and nothing
    // is added for a scanner then.
    if (settings && settings->GetAutoSharpening(strength, automatic)) {
        m_sharpSigma = automatic.sigma;
        m_amount = automatic.amount;
    } else if (correction->GetSourceKind() == kSourceScanner) {
        // The optics of film scanners are a little soft.
        m_amount += 120;
    }
    BuildTables(static_cast<std::uint16_t>(std::clamp(darkLimit, 0, kMaxLevel)),
                static_cast<std::uint16_t>(noiseLimit), correction->GetFilmType() == kFilmColorNegative);
    BeginImage(width);
}

void CSharpenAndBlur::BuildTables(std::uint16_t darkLimit, std::uint16_t noiseLimit, bool negative) {
    m_amountTable = MakeSharpeningAmounts(m_amount, darkLimit, negative);
    m_noiseRamp = MakeNoiseRamp(noiseLimit);
    m_kernels = MakeSharpeningKernels(m_sharpSigma, m_blurSigma);
}

// Resetting the line count makes ProcessLine repeat the next line upwards as a first one. The
// kernels must be the new ones, as they set the size of the ring and the padding. An inactive
// filter only copies lines and needs no buffers.
void CSharpenAndBlur::BeginImage(std::int32_t width) {
    m_width = width;
    m_position = 0;
    m_linesTaken = 0;
    if (!IsActive()) return;
    m_ring.resize(m_kernels.sharp.weights.size());
    const std::size_t paddedWidth = width + 2 * std::size_t(m_kernels.radius);
    for (RingLine& line : m_ring) {
        for (std::int32_t plane = 0; plane < GetPlaneCount(); ++plane) {
            line.planes[plane].resize(paddedWidth);
            line.filteredPlanes[plane].resize(width);
        }
        line.base.resize(BlursColors() ? width : 3 * std::size_t(width));
    }
    for (std::vector<std::uint16_t>& plane : m_blurred) {
        plane.resize(width);
    }
    m_amounts.resize(width);
    m_noiseWeights.resize(width);
    m_changes.resize(width);
    if (BlursColors()) m_triples.resize(3 * std::size_t(width));
}

// With a radius of 2 the ring has five slots. The first line fills slots 0, 1 and 2, and the next
// two go into 3 and 4. The third call finds m_linesTaken at 2, averages all five slots and
// finishes slot 2, the first line. From then on each call overwrites the oldest slot and finishes
// one line. Until then the result is false and the destination stays untouched.
bool CSharpenAndBlur::ProcessLine(const std::uint16_t* source, std::uint16_t* destination) {
    if (!IsActive()) {
        std::copy_n(source, 3 * m_width, destination);
        return true;
    }
    const auto ringSize = static_cast<std::int32_t>(m_ring.size());
    TakeLine(source, m_ring[m_position]);
    // The first line stands for the lines above the image.
    for (std::int32_t i = 0; m_linesTaken == 0 && i < m_kernels.radius; ++i) {
        m_position = (m_position + 1) % ringSize;
        TakeLine(source, m_ring[m_position]);
    }
    const bool isReady = m_linesTaken >= m_kernels.radius;
    if (isReady) {
        VerticalPass();
        FinishLine(m_ring[(m_position - m_kernels.radius + ringSize) % ringSize], destination);
    }
    ++m_linesTaken;
    m_position = (m_position + 1) % ringSize;
    return isReady;
}

// Pixels begin at index radius in a plane. With a radius of 2 the pixels a, b, c are stored as a,
// a, a, b, c, c, c, so taps beyond the edges need no special case. The line needs at least one
// pixel, since its first and last are read.
void CSharpenAndBlur::TakeLine(const std::uint16_t* source, RingLine& line) {
    const std::int32_t radius = m_kernels.radius;
    if (BlursColors()) {
        SplitColors(source, line);
    } else {
        std::copy_n(source, 3 * m_width, line.base.data());
        m_colorManager->RGBToGrayWeighted(nullptr, source, line.planes[0].data() + radius, m_width);
    }
    for (std::int32_t plane = 0; plane < GetPlaneCount(); ++plane) {
        std::uint16_t* const first = line.planes[plane].data() + radius;
        std::fill_n(first - radius, radius, first[0]);
        std::fill_n(first + m_width, radius, first[m_width - 1]);
    }
    HorizontalPass(line);
}

// The intensities stay unfiltered in the base. The triples are needed only until they are split,
// so JoinColors can use the same buffer again.
void CSharpenAndBlur::SplitColors(const std::uint16_t* source, RingLine& line) {
    const std::int32_t radius = m_kernels.radius;
    m_colorManager->RGBToIntensityChromaLine(m_width, m_triples.data(), line.base.data(), source);
    SplitTriples(m_triples.data(), m_width, line.planes[0].data() + radius, line.planes[1].data() + radius,
                 line.planes[2].data() + radius);
}

// This and VerticalPass only choose the averaging function, so a derived class can override them
// to pass another one.
void CSharpenAndBlur::HorizontalPass(RingLine& line) {
    FilterHorizontally(line, AverageLinesPlainly);
}

void CSharpenAndBlur::VerticalPass() {
    FilterVertically(AverageLinesPlainly);
}

// The line is averaged with itself, shifted by a pixel each.
void CSharpenAndBlur::FilterHorizontally(RingLine& line, AverageLines averageLines) const {
    // Tap t reads the plane from index t on, so for pixel i the middle tap reads index i + radius,
    // which is the pixel itself. The last tap ends with the last padded sample.
    const std::uint16_t* shifted[kMostTaps];
    for (std::int32_t plane = 0; plane < GetPlaneCount(); ++plane) {
        for (std::size_t tap = 0; tap < m_ring.size(); ++tap) {
            shifted[tap] = line.planes[plane].data() + tap;
        }
        averageLines(shifted, GetTaps(plane), m_width, line.filteredPlanes[plane].data());
    }
}

// The taps run from the oldest slot to the newest, which puts the middle weight on the line that
// ProcessLine finishes next.
void CSharpenAndBlur::FilterVertically(AverageLines averageLines) {
    const std::uint16_t* lines[kMostTaps];
    for (std::int32_t plane = 0; plane < GetPlaneCount(); ++plane) {
        for (std::size_t tap = 0; tap < m_ring.size(); ++tap) {
            // After the newest line comes the oldest.
            lines[tap] = m_ring[(m_position + 1 + tap) % m_ring.size()].filteredPlanes[plane].data();
        }
        averageLines(lines, GetTaps(plane), m_width, m_blurred[plane].data());
    }
}

// Plane 0 as it was before the passes is compared with its mean over both directions. When colours
// are blurred, the joined RGB line is already in the destination and is changed in place; an
// amount of 0 or less ends the work there, so a negative amount softens only while colours are not
// blurred.
void CSharpenAndBlur::FinishLine(const RingLine& line, std::uint16_t* destination) {
    const std::uint16_t* base = line.base.data();
    if (BlursColors()) {
        JoinColors(line, destination);
        if (m_amount <= 0) return;
        base = destination;
    }
    const std::uint16_t* const pixels = line.planes[0].data() + m_kernels.radius;
    const std::uint16_t* const blurred = m_blurred[0].data();
    FindAmounts(pixels, m_width, m_amountTable.data(), m_amounts.data());
    if (m_noiseRamp.empty()) {
        FindChanges(pixels, blurred, m_amounts.data(), m_width, m_changes.data());
    } else {
        FindNoiseWeights(pixels, blurred, m_width, m_noiseRamp.data(), m_noiseWeights.data());
        FindWeightedChanges(pixels, blurred, m_amounts.data(), m_noiseWeights.data(), m_width,
                            m_changes.data());
    }
    AddChanges(base, m_changes.data(), m_width, destination);
}

// The averaged planes meet the unfiltered intensities from SplitColors again, so the blur does not
// act on the intensities themselves.
void CSharpenAndBlur::JoinColors(const RingLine& line, std::uint16_t* destination) {
    JoinTriples(m_blurred[0].data(), m_blurred[1].data(), m_blurred[2].data(), m_width, m_triples.data());
    m_colorManager->IntensityChromaToRGBLine(m_width, line.base.data(), m_triples.data(), destination);
}
