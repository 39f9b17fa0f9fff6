/*
 * Estimates the level, the noise and the dark table's scale from masked rows, then follows the
 * level down the image. Start must come first, since it resets everything. FitSlope extends the
 * line as rows arrive, and Advance adds its slope once per row. At the drift row the line is begun
 * anew, while the level goes on from where it was.
 */
#include "engine/backstorage/correction/black_level.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

constexpr double kReadNoise = 12;
constexpr double kUnityScale = 4096;

// The sum of squared deviations over count - 1. Rounding can push the difference slightly below
// zero, hence the floor at 0.
double GetVariance(const Moments& moments) {
    if (moments.count <= 1) return 0;
    return std::max(moments.sumOfSquares - moments.Mean() * moments.sum, 0.0) / (moments.count - 1);
}

// How much of the dark table's pattern the image holds, judged by the noise that is no read noise.
double ScaleByNoise(const Moments& image, const Moments& table) {
    // Variances of independent noise add, so the read noise comes off as 12 * 12 = 144. Variances
    // of 544 and 244 leave 400 and 100, a scale of 2. If either has nothing left, the scale is 0.
    const double inImage = GetVariance(image) - kReadNoise * kReadNoise;
    const double inTable = GetVariance(table) - kReadNoise * kReadNoise;
    return inImage > 0 && inTable > 0 ? std::sqrt(inImage / inTable) : 0;
}

// The median of two rows: a mean of so few samples would follow a hot one, and the fit then all rows below.
double GetMaskedLevel(const CorrectionPlanes& planes, std::int32_t y) {
    // Two columns beside the active area are skipped; its distance of three from the edge leaves
    // at least one. Row y + 1 must have arrived as well.
    const std::int32_t first = planes.area.m_right + 2;
    std::vector<std::uint16_t> samples(planes.Row(y) + first, planes.Row(y) + planes.width);
    samples.insert(samples.end(), planes.Row(y + 1) + first, planes.Row(y + 1) + planes.width);
    std::ranges::sort(samples);
    return (samples[(samples.size() - 1) / 2] + samples[samples.size() / 2]) / 2.0;
}

}  // namespace

void CBlackLevel::Start(const CorrectionPlanes& planes, const Settings& settings) {
    *this = {};
    const CXRect& area = planes.area;
    Moments image;
    Moments table;
    // The row directly above the active area is left out.
    for (const std::int32_t y : {area.m_top - 3, area.m_top - 2}) {
        const std::uint16_t* row = planes.Row(y);
        const std::uint16_t* gains = planes.gainMap ? planes.GainRow(y) : nullptr;
        const std::int16_t* dark =
            planes.darkTable && settings.darkTableTime == 0 ? planes.DarkRow(y) : nullptr;
        for (std::int32_t x = area.m_left + 1; x < area.m_right - 1; ++x) {
            // The median reads both neighbours, so a defect in any of the three entries rules the
            // position out.
            if (gains && !std::all_of(gains + x - 1, gains + x + 2, IsGain)) continue;
            image.Add(MedianOf3(row[x - 1], row[x], row[x + 1]));
            if (dark) table.Add(MedianOf3(dark[x - 1], dark[x], dark[x + 1]));
        }
    }
    m_level = image.count > 0 ? std::floor(image.Mean()) : 1000;
    if (image.count > 100)
        m_noiseVariance = ClampToSample(std::ldexp(GetVariance(image), settings.gainShift));
    // Known times give the scale directly: 2000 ms against a table of 1000 ms is 2.0, stored as
    // 8192. Otherwise the noise has to tell.
    const bool knowsTimes = settings.darkTableTime > 0 && settings.integrationTime > 0;
    const double scale =
        knowsTimes ? double(settings.integrationTime) / settings.darkTableTime : ScaleByNoise(image, table);
    m_darkScale = ClampToSample(std::round(scale * kUnityScale));
    m_nextFitRow = area.m_top;
    m_driftRow = settings.driftRow > area.m_top ? settings.driftRow : kNoDrift;
}

// Continues at m_nextFitRow, so repeated calls add only new rows. The end lies one row before the
// last received because GetMaskedLevel reads two rows.
void CBlackLevel::FitSlope(const CorrectionPlanes& planes, std::int32_t rowsReceived) {
    // True for one call only, which drops the old line. That call also damps the new slope: 50
    // rows past the drift row give 0, 75 give half, 100 or more the full slope.
    const bool restarts = !m_isDrifting && m_row >= m_driftRow;
    if (restarts) {
        m_isDrifting = true;
        m_fit.Reset();
        m_nextFitRow = m_driftRow;
    }
    const std::int32_t end =
        std::min({m_isDrifting ? kNoDrift : m_driftRow, planes.area.m_bottom - 1, rowsReceived - 1});
    for (; m_nextFitRow < end; ++m_nextFitRow)
        m_fit.Add(m_nextFitRow, GetMaskedLevel(planes, m_nextFitRow));
    m_slope = m_fit.Slope();
    // A line through few rows is mostly noise.
    if (restarts) m_slope *= std::clamp((end - m_driftRow - 50) * 0.02, 0.0, 1.0);
}

void CBlackLevel::Advance(const CorrectionPlanes& planes, std::int32_t rowsReceived) {
    m_level += m_slope;
    // Refits at once, or the old line's slope would carry on below the drift row until the next
    // call of FitSlope.
    if (++m_row == m_driftRow) FitSlope(planes, rowsReceived);
}
