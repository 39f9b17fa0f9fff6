/*
 * Corrects a line in two stages: a matrix with desaturation of near-greys, then a film curve
 * followed by a gamma, both read from tables. The constructor fills the curve table and finds its
 * knee, and CorrectLine uses the fast path if there is one or else works pixel by pixel. Either
 * way ApplyCurves finishes the destination in place.
 */
#include "engine/colour/raw_correction/pixel_steps.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

namespace {

// Selector 0 is a straight line with a toe, 1 has a shoulder too, and from 2 on it is the default film curve.
double FilmCurve(double x, double selector, double gamma) {
    // Only this branch uses the gamma. The limits just under 2 and 1 tolerate a selector that is
    // stored slightly too low.
    if (selector >= 1.99) return std::pow(std::pow(x, 1 / (11.08 * x + 2.02)), gamma);
    if (x < 0.02) return std::pow(50 * x, 1.7) * 0.02;
    if (x < 0.5 || selector < 0.99) return 1.7 * x - 0.011764705882352941;
    // The shoulder ends at 1 for x = 1.
    return std::cbrt((x - 0.495246) * 1.981163101233) * 0.227443 + 0.772557;
}

// Where the curve, once it has been steep, first runs flat.
std::uint16_t FindKnee(std::span<const std::uint16_t> curve) {
    // The first loop passes the start, where the curve gains at most 1 per entry; the second stops
    // at two equal neighbours. For 0, 1, 2, 4, 6, 6 the knee is 4. A curve that never flattens
    // gives full scale.
    std::uint16_t knee = 0;
    while (knee < kFullScale && curve[knee] + 1 >= curve[knee + 1])
        ++knee;
    while (knee < kFullScale && curve[knee] != curve[knee + 1])
        ++knee;
    return knee;
}

// Unlike the other corrections it desaturates toward the mean of the corrected colour.
inline CColorVector CorrectColor(const CColorVector& pixel, const CColorMatrix& matrix,
                                 const ChromaLimits& limits) {
    constexpr double darkestWithChroma = 100;
    const CColorVector color = SuppressShadowChroma(matrix.Apply(pixel), limits);
    const double mean = Mean(pixel);
    const double deviation = LargestDeviation(pixel, mean);
    // A black pixel leaves here too, as 0 < 0 is false, which keeps the division by the mean below
    // from meeting zero.
    if (!(deviation < mean * limits.desatHigh)) return color;
    if (mean < darkestWithChroma) return Gray(Mean(color));
    return Desaturate(color, Mean(color), deviation / mean, limits);
}

}  // namespace

CSimpleColorCorrection::CSimpleColorCorrection(const CColorMatrix& matrix, double gamma)
    : CRawColorCorrection(matrix, gamma), m_pGammaTable(m_pToneTable) {
    m_bLocked = true;
    const double selector = GetCameraPreferences().m_fGammaHigh;
    // The gamma table was copied in the initialiser list; this loop then overwrites the original
    // with the film curve, so the copy must come first.
    for (std::size_t i = 0; i < m_pToneTable.size(); ++i) {
        m_pToneTable[i] =
            ToSample(FilmCurve(static_cast<double>(i) / kFullScale, selector, gamma) * kFullScale);
    }
    m_bToneTableSorted = std::ranges::is_sorted(m_pToneTable);
    m_nKnee = FindKnee(m_pToneTable);
}

void CSimpleColorCorrection::CorrectLine(std::span<std::uint16_t> destination,
                                         std::span<const std::uint16_t> source) {
    if (CopyIfBypassed(destination, source)) return;
    // Keeps ApplyCurves from touching samples for which there was no source.
    destination = destination.first(std::min(destination.size(), source.size()));
    if (m_pFastPath) {
        m_pFastPath->CorrectLine(destination, source, m_dMatrix.ToFloats(), m_limits.lumaWeights.ToFloats(),
                                 m_limits);
        return ApplyCurves(destination, m_nKnee);
    }
    ForEachPixel(source, destination, [this](const std::uint16_t* input, std::uint16_t* output) {
        StorePixel(CorrectColor(LoadPixel(input), m_dMatrix, m_limits), output);
    });
    constexpr std::uint16_t halfScale = 32768;
    ApplyCurves(destination, halfScale);
}

// Above the knee all channels follow the brightest one, so that highlights keep their hue.
void CSimpleColorCorrection::ApplyCurves(std::span<std::uint16_t> pixels, std::uint16_t knee) const {
    const std::uint16_t* const curve = m_pToneTable.data();
    const std::uint16_t* const gamma = m_pGammaTable.data();
    ForEachPixel(pixels, pixels, [=](const std::uint16_t*, std::uint16_t* pixel) {
        const std::uint16_t brightest = std::max({pixel[0], pixel[1], pixel[2]});
        if (brightest <= knee) {
            for (int channel = 0; channel < 3; ++channel)
                pixel[channel] = gamma[curve[pixel[channel]]];
            return;
        }
        // The brightest channel exceeds the knee here, so it is not zero. If the curve lifts 40000
        // to 60000, a channel at 20000 becomes 30000, whatever its own curve entry says.
        const double ratio = static_cast<double>(curve[brightest]) / brightest;
        for (int channel = 0; channel < 3; ++channel)
            pixel[channel] = gamma[ToSample(ratio * pixel[channel])];
    });
}
