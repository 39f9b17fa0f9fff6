// White frames at rising light, measured on a grid of patches.
#include "common/saturate.h"
#include "engine/spare/service/series/series_scope.h"

namespace {

constexpr int kPatchWidth = 300;
constexpr int kPatchHeight = 100;
constexpr int kPatchRows = 10;
// From the active area's left edge: three in each third of the sensor.
constexpr std::array kPatchCentres{190, 512, 834, 1214, 1536, 1858, 2238, 2560, 2882};
constexpr int kPatchColumns = kPatchCentres.size();

// Spreads the rows evenly between 100 below the top and 100 above the bottom, the inner ones
// rounded down to an even number. With top 0 and bottom 4000, row 5 gives 100 + 5 * 3800 / 9 =
// 2211, so 2210. The first and last rows keep their exact place.
SensorRect GetPatch(const SensorRect& active, int column, int row) {
    const int first = active.top + 100;
    const int last = active.bottom - 100;
    const int even = (first + row * (last - first) / (kPatchRows - 1)) & ~1;
    const int y = row == 0 ? first : row == kPatchRows - 1 ? last : even;
    const int x = active.left + kPatchCentres[column];
    return SensorRect{x, y, x, y}.Inset(-kPatchWidth / 2, -kPatchHeight / 2);
}

void LogSeriesSetup(CCalibrationLog& log, const LightSetting& light, int integrationTime,
                    const PatchSeriesRecord& record) {
    log.LogRow("Light time:", light);
    log.LogRow("Integration time:", std::array{integrationTime});
    log.LogRow("ADC:", std::array{record.gain, record.offset});
    log.LogRow("Width:", std::array{kPatchWidth});
    log.LogRow("Height:", std::array{kPatchHeight});
}

void LogPatches(CCalibrationLog& log, const SensorPlane& image, const SensorRect& active,
                const PatchSeriesRecord& record) {
    log.LogEmptyCells(1);
    for (int column = 0; column < kPatchColumns; ++column) {
        const bool isLast = column + 1 == kPatchColumns;
        log.LogInt(GetPatch(active, column, 0).left, isLast);
        // A heading takes five cells, one number and four empty ones, to match the four phase
        // means and the gap below it.
        log.LogEmptyCells(isLast ? 0 : 4);
    }
    for (int row = 0; row < kPatchRows; ++row) {
        log.LogInt(GetPatch(active, 0, row).top);
        for (int column = 0; column < kPatchColumns; ++column) {
            const bool isLast = column + 1 == kPatchColumns;
            const PhaseMeans means = RegionPhases(image, GetPatch(active, column, row));
            log.LogNumbers(means, isLast);
            log.LogEmptyCells(isLast ? 0 : 1);
            record.Store(column, row, means);
        }
    }
}

// Each of the four phases has to agree: 10000 and 10299 are alike, 10000 and 10300 are not.
bool AreAlike(const PhaseMeans& one, const PhaseMeans& other) {
    return std::ranges::equal(one, other,
                              [](int first, int second) { return std::abs(first - second) < 300; });
}

}  // namespace

// Takes up to four frames, until one is like an earlier one.
bool CCameraCalibration::ShootSteadyWhite(int level, int share, CalibrationStep& rest) {
    std::vector<PhaseMeans> earlier;
    for (int frame = 0; frame < 4; ++frame) {
        // The caller's share is half a level, so two frames use the level up. A third or fourth
        // frame gets a Part instead of taking a further share.
        if (!Shoot(CalibrationShot::kCurrentLight, frame < 2 ? rest.Take(share) : rest.Part(0, share)) ||
            !rest.Report())
            return false;
        const PhaseMeans means = RegionPhases(m_shot, m_layout.active);
        m_host.LogLine(StringPrintf("Average RGGB(%d,%d) = [%d %d %d %d]", level, frame, means[0], means[1],
                                    means[2], means[3]));
        // The list is empty for the first frame, so at least two are taken. Without a match the
        // fourth frame stands, and the series goes on with it.
        if (std::ranges::any_of(earlier, [&](const PhaseMeans& other) { return AreAlike(means, other); }))
            break;
        earlier.push_back(means);
    }
    return rest.Report();
}

bool CCameraCalibration::ShootWhiteSeries(const CalibrationStep& step, const CCameraBackParams* params,
                                          int count, PatchSeriesRecord* record) {
    // The gain and offset come from the parameters or else from the record, so one of the two has
    // to be there.
    if (count < 1 || (!params && !record)) return false;
    const CSeriesScope scope(*this, "White Shots", "White Shots Done");
    const LightSetting& white = m_settings.m_Light[kWhiteLight];
    // Taken from the full light, so that all levels share one integration time and differ in light
    // alone.
    const int time = SaturateToInt(GetLongest(white) + m_settings.m_fIntegrationMargin);
    PatchSeriesRecord unwanted;
    PatchSeriesRecord& results = record ? *record : unwanted;
    const AdcSetting adc = params ? params->DecodeGainOffset() : AdcSetting{results.gain, results.offset};
    // Starts the record afresh, with shot at 0, but keeps the caller's buffer. The old gain and
    // offset have to be read before this.
    results = {.gain = adc.gain,
               .offset = adc.offset,
               .patchWidth = kPatchWidth,
               .patchHeight = kPatchHeight,
               .top = m_layout.active.top,
               .columns = kPatchColumns,
               .rows = kPatchRows,
               .data = results.data};
    LogSeriesSetup(m_host, white, time, results);

    CalibrationStep rest = step;
    // shot trails level by one and moves on only after a level is complete, so after an early
    // return it holds the number of finished levels.
    for (int level = 1; level <= count; ++level, ++results.shot) {
        SetCurrentLight(ScaleWithoutDelay(white, static_cast<double>(level) / count), time);
        if (!rest.Title(StringPrintf("CTE Shot #%d / %d", level, count)) ||
            !ShootSteadyWhite(level, step.GetSpan() / count / 2, rest))
            return false;
        m_host.LogInt(level, true);
        LogPatches(m_host, m_shot, m_layout.active, results);
    }
    return step.Report(1);
}
