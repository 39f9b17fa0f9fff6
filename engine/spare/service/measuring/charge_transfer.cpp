/*
 * Derives charge transfer, flash timing, green balance and diffusion from the levels of test
 * frames. Transfer is measured in two ways: inside the active area, from how the two greens drift
 * apart between top and bottom, and at its edges, from the signal that spills into masked lines.
 * The edge figures rest on medians of differences between neighbouring lines, which keep single
 * defects out. Most quotients go through a helper that yields 0 for a zero divisor.
 */
#include "engine/spare/service/measuring/charge_transfer.h"

#include <cmath>
#include <numeric>

#include "engine/pipeline/statistics/linear_regression.h"
#include "engine/spare/service/calibration_log.h"
#include "engine/spare/service/ccd_layout.h"
#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

double Ratio(double dividend, double divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

// The odd places of a row or column, which are those of the blue pixels.
struct Line {
    const std::uint16_t* first;
    std::ptrdiff_t step;
    int count;
};

std::vector<int> MediansOfDifference(const Line& line, const Line& other) {
    const auto at = [&](int i) { return line.first[i * line.step] - other.first[i * other.step]; };
    std::vector<int> medians;
    // The window of seven slides by one place, so a line of 100 gives 94 medians and one shorter
    // than 7 gives none.
    for (int i = 0; i + 6 < line.count; ++i)
        medians.push_back(
            MedianOf7<int>({at(i), at(i + 1), at(i + 2), at(i + 3), at(i + 4), at(i + 5), at(i + 6)}));
    return medians;
}

double SumOfDifference(const Line& line, const Line& other) {
    const std::vector<int> medians = MediansOfDifference(line, other);
    return std::accumulate(medians.begin(), medians.end(), 0.0);
}

// The step from the first masked line to the second, as a fraction of the step into the first.
double MeasureTransferRatio(const Line& lit, const Line& first, const Line& second) {
    return Ratio(SumOfDifference(first, second), SumOfDifference(lit, first));
}

// The fraction by which the signal falls from one pixel to the next along the edge.
double MeasureTransferSlope(const Line& lit, const Line& masked) {
    CLinearRegression line;
    // Neighbouring places are two pixels apart, hence positions 0, 2, 4 and so on. An intercept of
    // 1000 with a slope of -0.02 gives a fall of 0.00002 per pixel.
    for (const int median : MediansOfDifference(lit, masked))
        line.Add(2 * line.GetCount(), median);
    double slope = 0;
    double intercept = 0;
    line.Solve(slope, intercept);
    return -Ratio(slope, intercept);
}

}  // namespace

double MeasureVerticalCte(const SensorPlane& image, const SensorRect& active, CCalibrationLog& log) {
    constexpr int bands = 15;
    const int margin = active.Height() / 20;
    const int bandWidth = active.Width() / bands;
    const PhaseMeans whole = RegionPhases(image, active);
    const bool isRed = whole[0] > whole[3];
    // The green in the signal's rows, and the one in its columns.
    const int signal = isRed ? 0 : 3;
    const int beside = isRed ? 1 : 2;
    const int below = isRed ? 2 : 1;

    std::string line = StringPrintf("ChargeTransferEfficiency: %ud [", whole[signal]);
    double worst = 1;
    for (int i = 0; i < bands; ++i) {
        const SensorRect band =
            active.Columns(active.left + i * bandWidth, active.left + (i + 1) * bandWidth).Inset(0, margin);
        const PhaseMeans top = RegionPhases(image, band.Rows(band.top, band.top + margin));
        const PhaseMeans bottom = RegionPhases(image, band.Rows(band.bottom - margin, band.bottom));
        const PhaseMeans all = RegionPhases(image, band);
        // Shading that affects both greens alike cancels out. What remains is the extra signal
        // that the green in the signal's columns gains from top to bottom.
        const int loss = (top[beside] - top[below]) - (bottom[beside] - bottom[below]);
        // The centres of the two strips are the band's height less one margin apart. A loss of 17
        // on a signal of 10000 over 1700 rows gives 0.999999, logged as 1. No loss, or a negative
        // one, counts as perfect.
        const double efficiency =
            loss > 0 ? 1 - Ratio(Ratio(loss, all[signal] - all[below]), band.Height() - margin) : 1;
        line += StringPrintf(" %.0f", (1 - efficiency) * 1e6);
        // The outermost bands are logged but do not decide the result.
        if (i > 0 && i < bands - 1) worst = std::min(worst, efficiency);
    }
    log.LogLine(line + "]");
    return worst;
}

double MeasureTransferLoss(const SensorPlane& image, const SensorRect& active) {
    const int middle = (active.left + active.right) / 2;
    const SensorRect band = active.Columns(middle - 400, middle + 400).Within(active);
    const PhaseMeans top = RegionPhases(image, band.Rows(band.top + 10, band.top + 20));
    const PhaseMeans bottom = RegionPhases(image, band.Rows(band.bottom - 20, band.bottom - 10));
    // The strips' centres lie 15 rows inside either end, hence the 30. Unlike the banded
    // measurement, this can turn negative.
    return Ratio(Ratio((top[1] - top[2]) - (bottom[1] - bottom[2]), top[0] - (top[1] + top[2] + 1) / 2),
                 band.Height() - 30);
}

std::optional<FlashTiming> FindFlashTiming(const SensorPlane& image, const SensorRect& active) {
    // Two rows and an even number of columns put all four phases into each sum, so the colour
    // pattern does not show up as steps.
    const auto sumAt = [&](int y) {
        return SumRegion(image, {image.width / 2 - 10, y, image.width / 2 + 10, y + 2});
    };
    const int rows = active.Height() - 2;
    const std::int64_t first = sumAt(active.top);
    const std::int64_t rise = sumAt(active.bottom - 2) - first;
    if (rise <= 0 || rows <= 0) return std::nullopt;
    // The two corners of the ramp lie farthest from the straight line between its ends.
    std::vector<std::int64_t> deviations;
    for (int i = 0; i < rows; ++i)
        deviations.push_back(sumAt(active.top + i) - first - i * rise / rows);
    // If the level is flat to row 300, climbs evenly to row 700 and is flat up to 1000, the
    // deviations are lowest at 300 and highest at 700. A straight ramp has no corners and is
    // refused above or below.
    const auto lowest = std::ranges::min_element(deviations);
    const auto highest = std::ranges::max_element(deviations);
    if (*lowest >= *highest) return std::nullopt;
    const double perRow = 0.002 / image.height;
    return FlashTiming{(active.top + (lowest - deviations.begin())) * perRow + 0.00002 - 0.2,
                       (highest - lowest) * perRow - 0.1};
}

double GreenBalance(const PhaseMeans& means, double reference, bool& accepted) {
    const double green = (means[1] + means[2]) / 2.0;
    const double balance = Ratio(means[1] - means[2], green);
    const double expected = reference * Ratio(means[3] - means[0], green);
    // The tolerance is three quarters of the expected value, but at least 0.15, so small
    // expectations do not reject everything. The balance is returned either way.
    accepted = std::abs(balance - expected) < std::max(0.75 * std::abs(expected), 0.15);
    return balance;
}

EdgeMeasurements MeasureEdges(const SensorPlane& image, const CCDLayout& layout) {
    const SensorRect lit = layout.GetSensorAreaRect(SensorArea::kCrosstalk);
    const auto column = [&](int x) {
        // Setting the lowest bit moves an even start to the next odd row. Clamping repeats the
        // border column where masked ones are lacking, and the difference is then 0.
        return Line{&image.At(std::clamp(x, 0, image.width - 1), lit.top | 1), 2 * image.width,
                    lit.Height() / 2};
    };
    const auto row = [&](int y) {
        return Line{&image.At(lit.left | 1, std::clamp(y, 0, image.height - 1)), 2, lit.Width() / 2};
    };
    const int right = layout.GetSensorAreaRect(SensorArea::kHorizontalOverscan).left;
    const int bottom = layout.GetSensorAreaRect(SensorArea::kVerticalOverscan).top;

    // Charge is left behind towards the overscan only, so the opposite edge shows the crosstalk alone.
    const double crosstalk =
        MeasureTransferRatio(column(lit.left), column(lit.left - 1), column(lit.left - 2));
    // Dividing by the edge's position spreads the loss over the transfers: a ratio of 0.012 less
    // 0.002 of crosstalk at column 5000 gives 0.000002.
    return {
        crosstalk,
        Ratio(MeasureTransferRatio(column(right - 1), column(right), column(right + 1)) - crosstalk, right),
        MeasureTransferSlope(column(right - 1), column(right)),
        Ratio(MeasureTransferRatio(row(bottom - 1), row(bottom), row(bottom + 1)), bottom),
        MeasureTransferSlope(row(bottom - 1), row(bottom))};
}

std::optional<Diffusion> SolveDiffusion(const PhaseLevels& red, const PhaseLevels& blue) {
    // Both frames must satisfy level[0] * A - level[3] * B = level[2] - level[1], and the halves
    // of A and B are returned with their mean. Red levels of 1000, 10, 30, 0 and blue ones of 0,
    // 30, 20, 1000 give 0.01, 0.0075 and 0.005. Frames with proportional outer levels have no
    // single solution.
    const double determinant = blue[0] * red[3] - red[0] * blue[3];
    if (std::abs(determinant) <= 1e-15) return std::nullopt;
    const double inRed = red[2] - red[1];
    const double inBlue = blue[1] - blue[2];
    const double ofRed = (-red[3] * inBlue - inRed * blue[3]) / determinant / 2;
    const double ofBlue = (-inRed * blue[0] - red[0] * inBlue) / determinant / 2;
    return Diffusion{ofRed, (ofRed + ofBlue) / 2, ofBlue};
}
