// The black reference, and the long black frame that the newer backs keep.
#include <numeric>

#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/rawprocessing/sample_codes.h"
#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/measuring/column_pattern.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// Keeps the noise of the differences above 0.
constexpr int kSumStart = 1000;

// A hot pixel may overflow; when its neighbours are about to as well, the sum is full.
bool WouldSaturate(const SensorPlane& sum, const SensorPlane& frame, const SensorRect& active) {
    for (int y = active.top; y < active.bottom; ++y) {
        // `run` counts the pixels just to the left, in the same row, whose totals exceed 62000.
        // Totals of 62500, 63000, 64000 and 66000 in a row mean a full sum; a lone 70000 among
        // 40000s doesn't.
        for (int x = active.left + 3, run = 0; x < active.right; ++x) {
            const int total = sum.At(x, y) + frame.At(x, y);
            if (total > UINT16_MAX && run >= 3) return true;
            run = total > 62000 ? run + 1 : 0;
        }
    }
    return false;
}

void AccumulateFrame(const SensorPlane& sum, const SensorPlane& frame, int sign) {
    // The sum is held in 16-bit samples, so each step is clamped, and what is cut off there can't
    // be won back by a later frame.
    std::ranges::transform(sum.All(), frame.All(), sum.samples,
                           [sign](int total, int value) { return ClampToSample(total + sign * value); });
}

// False on cancel.
bool DivideSum(const SensorPlane& sum, int start, int count, const CalibrationStep& step) {
    for (int y = 0; y < sum.height; ++y) {
        if (y % 100 == 0 && !step.Report(y, sum.height)) return false;
        // Takes off what the sum started with, then divides: with a start of 1000 and 4 pairs,
        // 1420 becomes 105.
        for (std::uint16_t& sample : std::span(sum.Row(y), sum.width))
            sample = ClampToSample((sample - start) / count);
    }
    return true;
}

}  // namespace

double CCameraCalibration::MeasureNoise(SensorArea area) const {
    const SensorRect region = m_layout.GetSensorAreaRect(area);
    // An old back's column offsets are subtracted first, or its fixed pattern would count as
    // noise. For the others the pattern is empty and nothing is taken off.
    return RegionMoments(m_shot, region, m_defects,
                         Is(BackType::kOld) ? ColumnOffsetProfile(m_shot, region) : std::vector<int>())
        .Deviation();
}

bool CCameraCalibration::ShootBlackFrame(int index, const CalibrationStep& step) {
    m_nShotIndex = index;
    if (!step.Title(StringPrintf("Black shot # %d", index + 1)) || !Shoot(CalibrationShot::kBlack, step))
        return false;
    // The first frame alone is kept as a file, whichever way the series is combined.
    if (index == 0) m_host.WriteFile("ShortBlack.raw", {m_shot.Bytes()});
    return true;
}

// Only the raw processor finds a frame's offset by itself. The newer backs' frames lose nothing but the dark
// plane, so it must hold the offset, which would else pass for light and bend the gains.
bool CCameraCalibration::AreBlackFramesSummed() const {
    return !m_bOwnsPlanes && GetCameraPreferences().m_nDarkCorrectionMode != 0;
}

// Leaves the dark current alone, without the offset.
bool CCameraCalibration::SumBlackFrames(CalibrationStep& rest) {
    const int fast = m_settings.m_nNumFastBlackShots;
    const int total = FirstOfParity(m_settings.m_nNumBlackShots, 0) + fast;
    // The three parts beyond the shots are for the calculation and what ShootBlackSeries() does
    // after it.
    const int share = rest.GetSpan() / (total + 3);
    std::ranges::fill(m_dark.All(), kSumStart);
    int taken = 0;
    while (taken < total) {
        const int index = taken++;
        if (!ShootBlackFrame(index, rest.Take(share))) return false;
        // The fast frames are shot but kept out of the sum.
        if (index < fast) continue;
        const bool subtracts = IsSubtractedBlackFrame(index, fast);
        // Must be asked before the frame is added, as clamping would spoil the sum. The refused
        // frame is already in `taken`: with 2 fast ones, a stop at index 6 leaves 7 - 2 = 5 shots,
        // and 5 / 2 = 2 pairs for the 4 frames summed.
        if (!subtracts && WouldSaturate(m_dark, m_shot, m_layout.active)) break;
        AccumulateFrame(m_dark, m_shot, subtracts ? -1 : 1);
    }
    m_settings.m_nNumBlackShots = taken - fast;
    const int pairs = m_settings.m_nNumBlackShots / 2;
    if (pairs < 1 || !rest.Title("Calculating black")) return false;
    // Each pair leaves one difference in the sum, so the divisor is the number of pairs, not of
    // frames.
    return DivideSum(m_dark, kSumStart, pairs, rest.Take(share));
}

bool CCameraCalibration::AverageBlackFrames(CalibrationStep& rest) {
    const int total = m_settings.m_nNumBlackShots;
    const int share = rest.GetSpan() / (total + 3);
    // Each pixel's extremes over the series start at the wrong ends, so that the first frame
    // replaces both.
    std::vector<std::uint16_t> lowest(m_layout.SampleCount(), UINT16_MAX);
    std::vector<std::uint16_t> highest(m_layout.SampleCount(), 0);
    std::ranges::fill(m_dark.All(), 0);
    for (int index = 0; index < total; ++index) {
        if (!ShootBlackFrame(index, rest.Take(share))) return false;
        // The sum has to fit 16 bits: at a level of 1100 a pixel has room for 59 frames.
        AccumulateFrame(m_dark, m_shot, 1);
        std::ranges::transform(lowest, m_shot.All(), lowest.begin(), std::ranges::min);
        std::ranges::transform(highest, m_shot.All(), highest.begin(), std::ranges::max);
        m_host.LogLine(StringPrintf("Noise: Top=%g Bottom=%g", MeasureNoise(SensorArea::kNear),
                                    MeasureNoise(SensorArea::kAway)));
        double power = 0;
        double sensor = 0;
        (void)m_camera.GetProtocol()->GetSensorTemperatures(power, sensor);
        m_host.LogLine(StringPrintf("Temperature = %.2f(Power) %.2f(CCD)", power, sensor));
    }
    // The count is tested first, because DivideSum() would divide by it.
    if (total < 1 || !rest.Title("Calculating black") || !DivideSum(m_dark, 0, total, rest.Take(share)))
        return false;

    const int allowedSpread = GetMode() == kSensorEdition ? 1000 : 350;
    // A pixel that varies too much from frame to frame is no use as a reference, even if its mean
    // looks right. The first 20 rows are not tested. The index runs over whole rows, so with a
    // width of 3000, 60005 is column 5 of row 20.
    for (int i = 20 * m_layout.width; i < std::ssize(lowest); ++i) {
        if (highest[i] - lowest[i] <= allowedSpread ||
            !m_defects.MarkDefect(i % m_layout.width, i / m_layout.width))
            continue;
        m_host.LogLine(StringPrintf("Bad black(%d, %d) %d [%d %d]", i % m_layout.width, i / m_layout.width,
                                    m_dark.samples[i], lowest[i], highest[i]));
    }
    return true;
}

bool CCameraCalibration::ShootBlackSeries(const CalibrationStep& step) {
    CalibrationStep rest = step;
    const bool isShot = AreBlackFramesSummed() ? SumBlackFrames(rest) : AverageBlackFrames(rest);
    // It counts rounds from here on.
    m_nShotIndex = 0;
    if (!isShot) return false;
    if (GetMode() == kSensor6M) {
        // The search has to come before FillDefects(), which would cover up what it looks for.
        DefectAnalysis analysis = Analyse(m_dark, rest);
        if (rest.Title("Detecting Blemishes in Black"))
            DetectDefects(analysis, AnalysisKind::kDark, AnalysisPass::kPixels);
    }
    FillDefects(m_dark, m_defects);
    return !step.IsCancelled();
}

bool CCameraCalibration::ShootLongBlack(const CalibrationStep& step) {
    // With the release delay it makes 15 seconds.
    SetCurrentLight({}, 14880);
    if (Is(BackType::kEdition)) return ShootEditionLongBlack(step);
    // Without a colour calibration there is nowhere to put the table, so the shot is spared and
    // the step counts as done.
    if (!m_pColorCalibration) return true;
    if (!Shoot(CalibrationShot::kCurrentLight, step)) return false;

    const SensorRect overscan = m_layout.GetSensorAreaRect(SensorArea::kHorizontalOverscan);
    const ColumnValues levels = AverageColumnMedians(m_shot, overscan);
    // The mean of the column medians, so single hot pixels in the overscan hardly move the offset.
    const auto offset =
        static_cast<std::uint16_t>(std::reduce(levels.begin(), levels.end()) / overscan.Width());
    // The table is reordered and packed in its own copy, which leaves m_shot as it was read.
    m_darkTable.assign(m_shot.All().begin(), m_shot.All().end());
    const SensorPlane table = m_layout.ReorderReadout({m_darkTable.data(), m_layout.width, m_layout.height});
    const bool packs = GetMode() == kSensor16M;
    // Must come before SetTable(), which is told by the same flag that the samples are packed.
    if (packs) PackTable14Bit(table.All());
    m_pColorCalibration->SetGeometry(ClampToSample(table.width), ClampToSample(table.height),
                                     ClampToSample(m_rig.ReadLightBoxValue()),
                                     m_camera.GetProtocol()->GetSerialNumber());
    m_pColorCalibration->SetTable(15000, offset, table.All(), packs);
    m_pColorCalibration->SetVersion(2);
    return true;
}
