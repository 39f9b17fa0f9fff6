// The dark current all over the sensor, from ever longer dark frames.
#include "engine/spare/service/series/series_scope.h"

namespace {

constexpr int kCellSize = 64;
// The first long frame takes this time, and each logged pair makes the next one longer by it.
constexpr int kTimeStep = 25000;
// The adjusted series ends after this time, so it has at most 12 logged pairs. The gain is chosen
// for the level expected here.
constexpr int kLongestAdjustedTime = 300000;
constexpr int kLastLevel = 33000;
constexpr double kLowestGain = 1.8;
constexpr double kHighestGain = 2.2;

// Starts at the default left edge of a record, which BeginGrid leaves in place, so the area and
// the record's columns agree.
SensorRect GetGridArea(const SensorRect& active) {
    return active.Columns(PatchSeriesRecord{}.left, active.right);
}

SensorRect GetLevelArea(const SensorRect& active) {
    return GetGridArea(active).Inset(2, 2);
}

void BeginGrid(CCalibrationLog& log, PatchSeriesRecord& record, const SensorRect& active,
               const AdcSetting& adc) {
    const SensorRect grid = GetGridArea(active);
    log.LogRow("Width:", std::array{kCellSize});
    log.LogRow("Height:", std::array{kCellSize});
    // Starts the record afresh but keeps its data. Taking 1 off before dividing leaves out a last
    // cell that ends exactly at the edge: a width of 6400 gives 99 columns, 6401 gives 100.
    record = {.gain = adc.gain,
              .offset = adc.offset,
              .patchWidth = kCellSize,
              .patchHeight = kCellSize,
              .top = active.top,
              .columns = (grid.Width() - 1) / kCellSize,
              .rows = (grid.Height() - 1) / kCellSize,
              .data = record.data};
}

// The longest frame shall fill a little more than half of the range.
bool IsGainRight(double longestLevel, int zeroLevel, double gain) {
    // The first level is the one expected at kLongestAdjustedTime. Its upper limit is waived at
    // the lowest gain, because the gain can't go down any further.
    return zeroLevel > 500 && zeroLevel < 1000 && longestLevel > 34000 &&
           (longestLevel < 39000 || gain <= kLowestGain);
}

}  // namespace

// A long frame; the one without any integration that goes with it is in the shot plane.
struct CCameraCalibration::DarkPair {
    int time = kTimeStep;
    // Of the long frame of the step before.
    int level = 0;
    // Empty until ShootDarkPair has taken the long frame, and replaced by each new pair.
    std::optional<CFrameCopy> longFrame{};
};

// Takes the long frame first and copies it, because the frame of time 0 then overwrites the shot
// plane. LogDarkGrid needs both.
bool CCameraCalibration::ShootDarkPair(DarkPair& pair, const char* title, const CalibrationStep& step) {
    const auto shoot = [&](int time) {
        SetCurrentLight({}, time);
        return Shoot(CalibrationShot::kCurrentLight, step.Part(0, 10002)) && step.Report();
    };
    m_host.LogInt(pair.time, true);
    if (!step.Title(StringPrintf("%s = %d(%d)", title, pair.time / 1000, pair.level)) || !shoot(pair.time))
        return false;
    pair.longFrame.emplace(m_shot);
    return shoot(0);
}

// Ends a step.
void CCameraCalibration::LogDarkGrid(DarkPair& pair, PatchSeriesRecord& record) {
    const auto leftOf = [&](int column) { return record.left + column * kCellSize; };
    if (record.rows > 0) {
        m_host.LogEmptyCells(1);
        for (int column = 0; column < record.columns; ++column) {
            m_host.LogInt(leftOf(column));
            m_host.LogEmptyCells(1);
        }
        m_host.LogValue("", true);
    }
    for (int row = 0; row < record.rows; ++row) {
        const int top = record.top + row * kCellSize;
        m_host.LogInt(top);
        for (int column = 0; column < record.columns; ++column) {
            // Leaves out two samples on each side, so 60 by 60 samples of a cell are averaged.
            const SensorRect patch =
                SensorRect{leftOf(column), top, leftOf(column + 1), top + kCellSize}.Inset(2, 2);
            const std::array means{RegionMean(pair.longFrame->Get(), patch, m_defects),
                                   RegionMean(m_shot, patch, m_defects)};
            m_host.LogNumbers(means);
            // The record gets only the difference, long minus zero frame, while the log shows both
            // means.
            record.Store(column, row, std::array{means[0] - means[1]});
        }
        m_host.LogValue("", true);
    }
    ++record.shot;
    pair.time += kTimeStep;
    // The raw level of the long frame, with the zero level still in it. The series compare it with
    // kLastLevel to decide whether another pair follows.
    pair.level = RegionMean(pair.longFrame->Get(), GetLevelArea(m_layout.active), m_defects);
}

bool CCameraCalibration::ShootLongDarkSeries(const CalibrationStep& step, const CCameraBackParams& params,
                                             PatchSeriesRecord* record) {
    const CSeriesScope scope(*this, "Long Dark Shots", "Long Dark Shots Done");
    PatchSeriesRecord unwanted;
    // Without a record from the caller, a local one carries the grid's geometry, so the log is the
    // same.
    PatchSeriesRecord& results = record ? *record : unwanted;
    BeginGrid(m_host, results, m_layout.active, params.DecodeGainOffset());
    for (DarkPair pair; pair.level < kLastLevel && ShootDarkPair(pair, "Integration time", step);)
        LogDarkGrid(pair, results);
    return false;
}

void CCameraCalibration::UseAdcOfRecord(const CCameraBackParams& params, const PatchSeriesRecord& record) {
    m_host.LogLine(StringPrintf("ADC Gain = %.2f Offset = %.1f", record.gain, record.offset));
    SetAdcCodes(params.EncodeGainOffset({record.gain, record.offset}));
}

// Moves the offset until the frame without integration lies near 750. Returns its level, or null on failure.
std::optional<int> CCameraCalibration::CentreZeroFrame(const CCameraBackParams& params,
                                                       PatchSeriesRecord& record,
                                                       const CalibrationStep& step) {
    // Repeats until the zero frame lies between 500 and 1000. A level of 1200 lowers the offset by
    // 450 * 2 / 45 = 20. The accepted frame stays in the shot plane, where LogDarkGrid reads it.
    for (;;) {
        const int level = RegionMean(m_shot, GetLevelArea(m_layout.active), m_defects);
        if (level >= 500 && level <= 1000) return level;
        record.offset -= (level - 750) * 2.0 / 45;
        UseAdcOfRecord(params, record);
        if (!ShootLight({}, 0, step.Part(0, 10002))) return std::nullopt;
    }
}

// Repeats the first pair until gain and offset suit, then keeps them and logs ever longer pairs.
// Attempts that are given up reach neither the grid nor the record's data.
bool CCameraCalibration::ShootAdjustedDarkPairs(const CCameraBackParams& params, PatchSeriesRecord& record,
                                                const CalibrationStep& step) {
    bool isAdjusting = true;
    for (DarkPair pair; pair.level < kLastLevel && pair.time <= kLongestAdjustedTime;) {
        if (isAdjusting) UseAdcOfRecord(params, record);
        if (!ShootDarkPair(pair, "Dark time", step)) return false;
        if (isAdjusting) {
            const int longLevel = RegionMean(pair.longFrame->Get(), GetLevelArea(m_layout.active), m_defects);
            const std::optional<int> zero = CentreZeroFrame(params, record, step);
            if (!zero) return false;
            // Extends the dark signal in proportion to time: 3750 over a zero of 750 at time 25000
            // gives 3000 * 12 = 36000.
            const double longest = static_cast<double>(longLevel - *zero) * kLongestAdjustedTime / pair.time;
            m_host.LogLine(StringPrintf("ADC Level(300) = %.0f Zero = %d", longest, *zero));
            isAdjusting = !IsGainRight(longest, *zero, record.gain);
            // The gain can't rise further, so the series ends here without a grid, yet counts as
            // complete. The exact comparison works because clamp returns the limit itself.
            if (isAdjusting && record.gain == kHighestGain) return true;
            if (isAdjusting) {
                // Aims at 36000: gain 2 with an expected level of 33000 becomes about 2.18. The
                // lower bound of 1 keeps a zero or negative level from spoiling the division and
                // leads to the highest gain.
                record.gain =
                    std::clamp(record.gain / std::max(longest, 1.0) * 36000, kLowestGain, kHighestGain);
                // Skips LogDarkGrid, which alone advances the time, so the next attempt has the
                // same length.
                continue;
            }
        }
        LogDarkGrid(pair, record);
        m_host.LogLine(StringPrintf("Average Level = %d", pair.level));
    }
    return true;
}

bool CCameraCalibration::ShootLongDarkSeriesWithAdc(const CalibrationStep& step,
                                                    const CCameraBackParams& params,
                                                    PatchSeriesRecord& record) {
    constexpr double firstGain = 2;
    const CSeriesScope scope(*this, "Long Dark Shots2", "Long Dark Shots Done");
    m_host.LogLine("Long Dark Shots2");
    BeginGrid(m_host, record, m_layout.active, {firstGain, OffsetToLevel(params, firstGain)});
    const bool isComplete = ShootAdjustedDarkPairs(params, record, step);
    // Goes back to the codes of the parameters whether the series succeeded or not. The adjusted
    // gain and offset remain in the record.
    SetAdcCodes(params.codes);
    return isComplete;
}
