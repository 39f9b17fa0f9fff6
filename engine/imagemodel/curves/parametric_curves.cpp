/*
 * Computes the curves that follow a correction's film type, gamma, contrast, brightness and
 * threshold, or a single point. Most fill tables: templates hold the formulas for both 8 and 14
 * bits, and the classes hand them the settings, with points multiplied by 64 at 14 bits. The base
 * class's update calls a fill only when its table is invalid or a number from GetParameters has
 * changed, so each setting that a fill reads has to be among those numbers. The straight line and
 * the threshold at the end have no tables. Results are cut to whole levels, not rounded.
 */
#include "engine/imagemodel/curves/parametric_curves.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/hot_loop.h"
#include "engine/imagemodel/curves/curve_text.h"
#include "engine/imagemodel/image_correction.h"

namespace {

template <class Entry>
void FillIdentity(Entry* table, std::int32_t levels) {
    // The counter has the table's own type; for bytes it wraps to 0 only after 255 has been
    // written.
    std::iota(table, table + levels, Entry{0});
}

// Of each level's fraction of the maximum. With them a gamma costs an exponential for each level, not a
// power.
std::vector<double> MakeLogarithms(std::int32_t levels) {
    // Entry 0 stays unused, as 0 has no logarithm; FillGamma sets that level itself.
    std::vector<double> logarithms(levels);
    const double step = 1.0 / (levels - 1);
    for (std::int32_t i = 1; i < levels; ++i) {
        logarithms[i] = std::log(i * step);
    }
    return logarithms;
}

// Computes maximum * (i / maximum) ^ exponent. With an exponent of 1 / 0.6, level 128 of 255
// becomes 255 * 0.317, cut to 80.
template <class Entry>
void FillGamma(Entry* table, std::int32_t levels, double exponent) {
    // The division and multiplication below lose some levels by one.
    if (exponent == 1.0) return FillIdentity(table, levels);
    // Made once for each Entry type with the levels of the first call, so a type must always come
    // with the same count: 256 for bytes, 16384 for 16-bit entries.
    static const std::vector<double> logarithms = MakeLogarithms(levels);
    const double maximum = levels - 1;
    table[0] = 0;
    for (std::int32_t i = 1; i < levels; ++i) {
        table[i] = static_cast<Entry>(maximum * std::exp(logarithms[i] * exponent));
    }
}

// The fifth power of 1 - x * x, falling from the maximum to 0. At 8 bits level 0 gives 255, level
// 128 gives 59 and level 255 gives 0.
template <class Entry>
void FillInversion(Entry* table, std::int32_t levels) {
    const double maximum = levels - 1;
    const double step = 1.0 / maximum;
    for (std::int32_t i = 0; i < levels; ++i) {
        const double input = i * step;
        const double transparency = 1 - input * input;
        const double squared = transparency * transparency;
        table[i] =
            static_cast<Entry>(static_cast<std::int32_t>(maximum * (squared * squared * transparency)));
    }
}

// Two quadratic pieces that meet in (x, y) with slope 1.
struct TwoPieces {
    double x;
    double y;
    // The lower piece starts at (0, 0) and the upper one ends at (maximum, maximum). Both bends
    // are 0 when x equals y, which makes the whole curve the identity.
    double lowerBend;
    double lowerSlope;
    double upperBend;

    TwoPieces(double x, double y, double maximum)
        : x(x),
          y(y),
          lowerBend((x - y) / (x * x)),
          lowerSlope(1 - (2 * x - 2 * y) / x),
          upperBend((x - y) / ((maximum - x) * (maximum - x))) {}

    template <class Entry>
    HOT_LOOP void Fill(Entry* table, std::int32_t levels) const {
        // A point at the edge makes a bend infinite; what comes of it counts as out of range.
        const std::int32_t split = static_cast<std::int32_t>(std::clamp<double>(std::ceil(x), 0, levels));
        const float limit = static_cast<float>(levels);
        for (std::int32_t i = 0; i < split; ++i) {
            // For the point (158.7, 100.6) at 8 bits, lowerBend is about 0.002307 and lowerSlope
            // 0.2678, so level 100 gives 49.8, cut to 49.
            const float value = static_cast<float>(i * (i * lowerBend + lowerSlope));
            table[i] =
                static_cast<Entry>(static_cast<std::int32_t>(value > 0 && value < limit ? value : 0.0f));
        }
        for (std::int32_t i = split; i < levels; ++i) {
            // A result that is not a number fails both tests too. With the point (255, 200) at 8
            // bits, level 255 multiplies 0 by infinity and so takes limit - 1, which is 255.
            const float value = static_cast<float>(y + (i - x) * (upperBend * (i - x) + 1));
            table[i] =
                static_cast<Entry>(static_cast<std::int32_t>(value > 0 && value < limit ? value : limit - 1));
        }
    }
};

template <class Entry>
HOT_LOOP void FillContrast(Entry* table, std::int32_t levels, double contrast, double brightness) {
    const std::int32_t half = levels / 2;
    const double middle = half;
    const double maximum = levels - 1;
    // The weight of a darker image ends at 0 in the 14-bit table and one step above it in the 8-bit table.
    const double weightEnd = levels == kLevels8 ? levels : maximum;
    for (std::int32_t i = 0; i < half; ++i) {
        const double bend = contrast * i * (i - half) / middle;
        // A lighter image gets its full shift only from the middle up, so that level 0 stays at 0.
        // A brightness of 0.5 lifts level 64 of 256 by 0.5 * 128 * 0.5 = 32.
        const double weight = brightness > 0 ? i / middle : 1.0;
        const double value = i + (brightness * middle * weight + bend);
        table[i] = static_cast<Entry>(static_cast<std::int32_t>(std::clamp(value, 0.0, maximum)));
    }
    for (std::int32_t i = half; i < levels; ++i) {
        const double bend = contrast * (levels - i) * (i - half) / middle;
        const double weight = brightness > 0 ? 1.0 : (weightEnd - i) / middle;
        const double value = i + (brightness * middle * weight + bend);
        table[i] = static_cast<Entry>(static_cast<std::int32_t>(std::clamp(value, 0.0, maximum)));
    }
}

// Points are held in 8-bit units but written on the 14-bit scale: 128 appears as 8.192e+03.
void DumpPoint(std::FILE* file, float x1, float y1) {
    std::fprintf(file, "Parameters (X1,Y1):\t(%s , %s)\n", FormatScientific(x1 * 64, 3).c_str(),
                 FormatScientific(y1 * 64, 3).c_str());
}

}  // namespace

// --- CGammaCurve ---

double CGammaCurve::GetStrength() const {
    // A gamma of 2, also taken when there is no owner, gives strength 1 and thus the identity.
    // Lower ones are softened: 1.5 gives 0.5, which becomes 0.6.
    const double strength = (m_owner ? m_owner->GetGamma() : 2.0) - 1;
    // Below 0.75 a gamma would turn the curve over; damaged settings get the steepest one instead.
    constexpr double steepest = 0.001;
    const double softened = strength < 1 ? 1 - (1 - strength) * 0.8 : strength;
    return softened > steepest ? softened : steepest;
}

CBufferedCurve::Parameters CGammaCurve::GetParameters() const {
    return {GetStrength()};
}

void CGammaCurve::FillTable8(std::uint8_t* table) const {
    // The exponent 1.0 stands for a curve that is off. GetParameters need not report that state,
    // because SetEnabled invalidates the tables.
    FillGamma(table, kLevels8, m_enabled ? 1 / GetStrength() : 1.0);
}

void CGammaCurve::FillTable14(std::uint16_t* table) const {
    FillGamma(table, kLevels14, m_enabled ? 1 / GetStrength() : 1.0);
}

void CGammaCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tGamma %s\n", FormatScientific(GetStrength(), 2).c_str());
}

// --- CGammaNegCurve ---

void CGammaNegCurve::SetOwner(const CImageCorrection* owner, std::int32_t channel) {
    m_owner = owner;
    m_channel = channel;
}

bool CGammaNegCurve::IsNegative() const {
    // Every film type but positive counts as negative; without an owner the curve is the identity.
    return m_owner && m_owner->GetFilmType() != kFilmPositive;
}

CBufferedCurve::Parameters CGammaNegCurve::GetParameters() const {
    return {IsNegative() ? 1.0 : 0.0};
}

void CGammaNegCurve::FillTable8(std::uint8_t* table) const {
    if (!m_enabled || !IsNegative()) return FillIdentity(table, kLevels8);
    FillInversion(table, kLevels8);
}

void CGammaNegCurve::FillTable14(std::uint16_t* table) const {
    if (!m_enabled || !IsNegative()) return FillIdentity(table, kLevels14);
    FillInversion(table, kLevels14);
}

void CGammaNegCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tGamma %s\n", FormatScientific(IsNegative() ? 0.2 : 2.0, 2).c_str());
}

// --- CNegativeCurve ---

bool CNegativeCurve::IsColorNegative() const {
    return m_owner && m_owner->GetFilmType() == kFilmColorNegative;
}

CBufferedCurve::Parameters CNegativeCurve::GetParameters() const {
    return {IsColorNegative() ? 1.0 : 0.0};
}

void CNegativeCurve::FillTable8(std::uint8_t* table) const {
    if (!IsColorNegative()) return FillIdentity(table, kLevels8);
    TwoPieces(m_x1, m_y1, kLevels8 - 1).Fill(table, kLevels8);
}

void CNegativeCurve::FillTable14(std::uint16_t* table) const {
    if (!IsColorNegative()) return FillIdentity(table, kLevels14);
    // The upper piece ends at 16383, not at 255 * 64 = 16320, so this table is not simply the
    // 8-bit one times 64.
    TwoPieces(m_x1 * 64.0, m_y1 * 64.0, kLevels14 - 1).Fill(table, kLevels14);
}

void CNegativeCurve::DumpParameters(std::FILE* file) const {
    DumpPoint(file, m_x1, m_y1);
}

// --- CContrastCurve ---

CBufferedCurve::Parameters CContrastCurve::GetParameters() const {
    // Needs an owner, here and in the fills, unlike the gamma and film curves, which also work
    // without one.
    return {static_cast<double>(m_owner->GetContrast()), static_cast<double>(m_owner->GetBrightness())};
}

void CContrastCurve::FillTable8(std::uint8_t* table) const {
    if (!m_enabled) return FillIdentity(table, kLevels8);
    // The factor turns a setting of 50 into 1.0, and one of 25 into 0.5.
    FillContrast(table, kLevels8, m_owner->GetContrast() * 0.02, m_owner->GetBrightness() * 0.02);
}

void CContrastCurve::FillTable14(std::uint16_t* table) const {
    if (!m_enabled) return FillIdentity(table, kLevels14);
    FillContrast(table, kLevels14, m_owner->GetContrast() * 0.02, m_owner->GetBrightness() * 0.02);
}

void CContrastCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tc %i\tb %i\n", m_owner->GetContrast(), m_owner->GetBrightness());
}

// --- CSinglePointCurve ---

void CSinglePointCurve::SetPoint(float x1, float y1) {
    // The tables keep the old point until the next update, which notices the new one through
    // GetParameters.
    m_x1 = x1;
    m_y1 = y1;
}

CBufferedCurve::Parameters CSinglePointCurve::GetParameters() const {
    return {m_x1, m_y1};
}

namespace {

// Two of the values are kept in single precision, unlike those of the negative curves.
TwoPieces MakeSinglePoint(double x, double y, double maximum) {
    TwoPieces pieces(x, y, maximum);
    pieces.lowerSlope = static_cast<float>(pieces.lowerSlope);
    pieces.upperBend = static_cast<float>(pieces.upperBend);
    return pieces;
}

}  // namespace

void CSinglePointCurve::FillTable8(std::uint8_t* table) const {
    MakeSinglePoint(m_x1, m_y1, kLevels8 - 1).Fill(table, kLevels8);
}

void CSinglePointCurve::FillTable14(std::uint16_t* table) const {
    MakeSinglePoint(m_x1 * 64.0, m_y1 * 64.0, kLevels14 - 1).Fill(table, kLevels14);
}

std::int32_t CSinglePointCurve::Evaluate8(std::int32_t level) const {
    // Switching the curve on or off is decided here, not in the tables, so it takes effect at once
    // and needs no refill.
    return m_active ? CBufferedCurve::Evaluate8(level) : level;
}

std::int32_t CSinglePointCurve::Evaluate14(std::int32_t level) const {
    return m_active ? CBufferedCurve::Evaluate14(level) : level;
}

void CSinglePointCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    if (m_active) CBufferedCurve::EvaluateAll14(levels, count);
}

void CSinglePointCurve::DumpParameters(std::FILE* file) const {
    DumpPoint(file, m_x1, m_y1);
}

// --- CContrastBrightnessCurve ---

void CContrastBrightnessCurve::SetOwner(const CImageCorrection* owner) {
    // Both updates lead to UpdateParameters. With a null owner the line keeps its earlier slope
    // and offset.
    m_owner = owner;
    UpdateTable8();
    UpdateTable14();
}

void CContrastBrightnessCurve::UpdateParameters() {
    if (!m_owner) return;
    // Single-precision constants in double-precision sums.
    const double contrast = m_owner->GetContrast();
    const double brightness = m_owner->GetBrightness();
    // A contrast of -50 gives slope 0, a flat line; 0 gives 1 and 30 gives 2.
    m_slope = static_cast<float>(contrast < 0 ? (contrast + 50) * 0.02f : contrast * 0.033333335f + 1);
    // Without brightness the line turns around level 8192, which stays where it is. Slope 2 then
    // gives offset -8192, so level 10000 becomes 11808. Brightness moves the input before the
    // slope applies: 25 adds 4000 levels, which slope 2 doubles.
    m_offset = static_cast<float>(8192 - (8192 - brightness * 0.02f * 8000) * m_slope);
}

std::int32_t CContrastBrightnessCurve::Evaluate14(std::int32_t level) const {
    const double value = static_cast<double>(level) * m_slope + m_offset;
    // Steep slopes leave the range at both ends: with slope 2 and offset -8192, level 4096 and
    // those below it give 0.
    return static_cast<std::int32_t>(std::clamp<double>(value, 0, kMaxLevel14));
}

void CContrastBrightnessCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\ta %s\tb %s\n", FormatScientific(m_slope, 3).c_str(),
                 FormatScientific(m_offset, 3).c_str());
}

// --- CThresholdCurve ---

std::int32_t CThresholdCurve::Evaluate8(std::int32_t level) const {
    if (m_owner->GetMode() != kModeLineArt) return level;
    // The threshold itself still gives black: at 128, level 128 becomes 0 and level 129 becomes
    // 255. Settings are read on each call, so no update is needed.
    return level > m_owner->GetThreshold() ? kMaxLevel8 : 0;
}

std::int32_t CThresholdCurve::Evaluate14(std::int32_t level) const {
    if (m_owner->GetMode() != kModeLineArt) return level;
    // The threshold is an 8-bit level: 128 means that 8192 gives 0 and 8193 gives 16383.
    return level > m_owner->GetThreshold() * 64 ? kMaxLevel14 : 0;
}
