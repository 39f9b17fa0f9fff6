// The correction of single pixels, and the chain of stages that follows it down the image.
#include <cmath>

#include "common/wide_loop.h"
#include "engine/backstorage/correction/noise_filters.h"
#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/corrections/column_correction.h"

namespace {

// No stage reads farther, so each sees the rows around its own just as the stage before has left them.
constexpr std::int32_t kStageLag = CRowHistory::kReach;
// Read once, when the stages are built; a later change has no effect on an image already begun.
constexpr auto kPaintBadColumns = DebugValue{9};

using Line = std::array<std::uint16_t, CY58RawCorrector::kImageWidth>;
// They stand in for the tables of steps that are switched off.
constexpr Line kZeros{};
// These go with a divisor of 15 bits, which CorrectRow selects whenever the gains are off.
const Line kUnityGains = [] {
    Line line;
    line.fill(kUnityGain);
    return line;
}();

// Everything CorrectSamples needs for one row. The pointers must not be null: a step that is off
// gets a row of neutral values, so the loop needs no test for it.
struct RowCalibration {
    // Zero marks a pixel without a black value of its own; the column offset, black level and dark
    // table then apply to it instead.
    const std::uint16_t* blackShot;
    const std::uint16_t* columnOffsets;
    const std::int16_t* dark;
    const std::uint16_t* gains;
    std::uint16_t blackLevel;
    // The fraction of the charge that was left to the next row, in units of 2^-16.
    std::uint16_t lostCharge;
    // In units of 1/4096, so 4096 takes the dark table as it is.
    std::int32_t darkScale;
    // The right shift after the multiplication by the gain. A smaller one brightens the result.
    std::int32_t gainDivisorBits;
};

// Raising the value to the amount first prevents wrapping below zero: 5 less 8 becomes 8 - 8 = 0.
inline std::uint16_t SubtractToZero(std::uint16_t value, std::uint16_t amount) {
    return static_cast<std::uint16_t>(std::max(value, amount) - amount);
}

// Negating true gives -1, which is 0xFFFF in 16 bits; false gives 0.
inline std::uint16_t MaskIf(bool condition) {
    return static_cast<std::uint16_t>(-condition);
}

// Masks in place of branches, so that the loop is vectorised, and 16 bits as far as they reach.
WIDE_LOOP void CorrectSamples(std::uint16_t* __restrict row, std::uint16_t* __restrict next,
                              std::int32_t first, std::int32_t end, const RowCalibration tables) {
    // Rows must come in ascending order, since each pass also changes the row below, which has to
    // be raw still.
    for (std::int32_t x = first; x < end; ++x) {
        const std::uint16_t raw = row[x];
        const std::uint16_t below = next[x];
        const std::uint16_t shot = tables.blackShot[x];
        const std::uint16_t lacksShot = MaskIf(shot == 0);
        const std::uint16_t isSaturated = MaskIf(raw == kSaturated);
        // One side of the OR is zero for every pixel: either it has its own black value, or the
        // common level applies.
        const std::uint16_t signal = SubtractToZero(SubtractToZero(raw, tables.columnOffsets[x] & lacksShot),
                                                    shot | (tables.blackLevel & lacksShot));
        // With a signal of 10000 and lostCharge of 656 this is 6560000 >> 16 = 100. The same
        // amount is added here and taken from the row below.
        const auto lost = static_cast<std::uint16_t>(std::uint32_t{signal} * tables.lostCharge >> 16);
        // Nothing is taken if this sample is saturated, as its true signal is unknown, or if the
        // one below is, as it must stay recognisable.
        next[x] = SubtractToZero(below, lost & ~(isSaturated | MaskIf(below == kSaturated)));
        const auto darkEntry = static_cast<std::int16_t>(tables.dark[x] & lacksShot);
        // An entry of 20 with a scale of 6144 gives 30. Entries are signed, so the dark value may
        // also raise the sample.
        const std::int32_t dark = darkEntry * tables.darkScale / 4096;
        // Limited at both ends before it becomes unsigned. Two 16-bit factors then fit into 32
        // bits, as 65535 * 65535 is below 2^32.
        const std::uint32_t level = std::min(std::max(signal + lost - dark, 0), kSaturated);
        const std::uint32_t result = level * tables.gains[x] >> tables.gainDivisorBits;
        // The mask sets all bits of a sample that came in saturated, whatever the tables made of
        // it.
        row[x] = static_cast<std::uint16_t>(std::min<std::uint32_t>(result, kSaturated)) | isSaturated;
    }
}

// The tables come from memory, and the processor's own prefetching stops at every page. So each piece of a
// row asks for its part of the tables' next row.
void CorrectAndPrefetch(std::uint16_t* row, std::uint16_t* next, const CorrectionPlanes& planes,
                        std::int32_t y, const RowCalibration& tables) {
    constexpr std::int32_t pieceLength = 256;
    // 32 samples of two bytes make the usual cache line of 64 bytes. A wrong value costs speed,
    // not correctness.
    constexpr std::int32_t samplesPerCacheLine = 32;
    const std::uint16_t* const sources[] = {planes.darkTable, planes.gainMap, planes.blackShot};
    // The last row asks for itself again, so the offset stays within the tables. One offset serves
    // all three because they share a layout.
    const std::ptrdiff_t ahead = planes.TableRowStart(std::min(y + 1, planes.height - 1));
    for (std::int32_t first = planes.area.m_left; first < planes.area.m_right; first += pieceLength) {
        const std::int32_t end = std::min(first + pieceLength, planes.area.m_right);
        for (const std::uint16_t* table : sources) {
            for (std::int32_t x = first; table && x < end; x += samplesPerCacheLine)
                __builtin_prefetch(table + ahead + x);
        }
        CorrectSamples(row, next, first, end, tables);
    }
}

// Looks for the maximum rather than leaving at the first hit, which keeps the loop simple to
// vectorise. It relies on kSaturated being the highest value a sample can have.
HOT_LOOP bool HasSaturated(const std::uint16_t* row, std::int32_t first, std::int32_t end) {
    std::uint16_t highest = 0;
    for (std::int32_t x = first; x < end; ++x)
        highest = std::max(highest, row[x]);
    return highest == kSaturated;
}

// Of the samples at even and at odd places.
WIDE_LOOP std::array<std::uint32_t, 2> SumPairs(const std::uint16_t* samples, std::size_t pairs) {
    // 32 bits hold the sum of 65537 samples of 65535, so the number of pairs must not exceed that.
    std::uint32_t first = 0;
    std::uint32_t second = 0;
    for (std::size_t i = 0; i < pairs; ++i) {
        first += samples[2 * i];
        second += samples[2 * i + 1];
    }
    return {first, second};
}

NoiseSettings GetNoiseSettings(bool isMultiShot) {
    const CCameraPreferences& preferences = GetCameraPreferences();
    std::uint8_t options = preferences.m_nMultiShotFlags;
    // A dark level of 0 switches all the options off, unless smoothing is asked for. The changes
    // are made to a copy, not to the preferences.
    if (preferences.m_nDarkLevel == 0 && !(options & kSmooth)) options = 0;
    if (isMultiShot && options & kSeriesCleansShadows) options &= ~kCalmShadows;
    return {.options = options, .shadowThreshold = preferences.m_nDarkLevel};
}

}  // namespace

// Called again as rows arrive; it resumes at rowsCorrected. BeginStages must come before
// MeasureBlack, which reads the switches it sets.
void CY58RawCorrector::ProcessRows() {
    State& state = m_state;
    if (state.rowsCorrected == 0) BeginStages();
    MeasureBlack();
    const bool isComplete = state.rowsReceived == m_record.height;
    // A row takes charge back from the next one.
    const std::int32_t end = isComplete ? state.rowsReceived : state.rowsReceived - 1;
    for (; state.rowsCorrected < end; ++state.rowsCorrected) {
        CorrectRow(state.rowsCorrected);
        RunStages(state.rowsCorrected);
    }
    // The stages lag behind the newest row, so at the end they are driven on with row numbers past
    // the image until the last stage has handled the last row.
    for (std::int32_t y = end; isComplete && state.rowsFinished < end; ++y)
        RunStages(y);
}

// Hands every stage the row that lies kStageLag further back than that of the stage before. For a
// new row n, the second stage works on n - 2 * kStageLag. Numbers outside the image are skipped.
void CY58RawCorrector::RunStages(std::int32_t newestRow) {
    std::int32_t y = newestRow;
    for (const auto& stage : m_state.stages) {
        y -= kStageLag;
        if (y >= 0 && y < m_record.height) stage(y);
    }
    // The last stage's row and all above it are done. While it is still above the image the count
    // stays 0.
    m_state.rowsFinished = std::max(y + 1, 0);
}

// Settles which corrections apply and builds the chain. The order of the additions is the order of
// processing: defects, noise, crosstalk, columns, then the sums. The stages hold pointers to this
// object and its planes, so the object must stay in place while they exist.
void CY58RawCorrector::BeginStages() {
    const CCameraPreferences& preferences = GetCameraPreferences();
    const CorrectionPlanes& planes = m_state.planes;
    const bool enabled = m_isShortSensor || !preferences.m_bBypassCorrections;
    // A step whose bit is set was done before the image came here; doing it again would correct
    // twice.
    const auto isLeftToUs = [&](std::uint8_t step) { return enabled && !(m_record.imageCorrection & step); };
    m_state.switches = {
        .blackLevel = enabled && preferences.m_bSubtractBlack,
        .darkTable =
            planes.darkTable && preferences.m_bSubtractBlack && isLeftToUs(BackShotValues::kDarkSubtracted),
        .gains = planes.gainMap && (m_isShortSensor || (preferences.m_bApplyGainMap &&
                                                        isLeftToUs(BackShotValues::kGainsApplied))),
        .chargeTransfer = preferences.m_bUseCalibrationCurves && isLeftToUs(BackShotValues::kChargeReturned)};
    // CorrectRow writes just the entries listed in offsetColumns, so the others have to start at
    // 0.
    m_state.columnOffsets.assign(kImageWidth, 0);
    if (!enabled) m_state.offsetColumns.clear();

    auto& stages = m_state.stages;
    const DefectInterpolation mode = preferences.m_nDefectInterpolation;
    if (planes.gainMap && mode != DefectInterpolation::kOff && isLeftToUs(BackShotValues::kDefectsRepaired)) {
        // The repair object lives in the stage and keeps its state from row to row, as do the
        // histories of later stages. Each stage therefore needs its rows in ascending order.
        stages.emplace_back([&planes, repair = CDefectRepair(mode == DefectInterpolation::kAverage)](
                                std::int32_t y) mutable { repair.RepairRow(planes, y); });
    }
    if (m_state.switches.darkTable) AddNoiseStages();
    if (enabled && preferences.m_bUseCalibrationCurves && m_diffusion != Diffusion{}) {
        stages.emplace_back([this, &planes, history = CRowHistory()](std::int32_t y) mutable {
            // The kernel reaches one row up and down, so the first and last active rows are left
            // unchanged.
            if (!planes.IsActiveRow(y - 1) || !planes.IsActiveRow(y + 1)) return;
            CorrectCrosstalk(planes, history, y, planes.area.m_left + 1, planes.area.m_right - 1,
                             MakeCrosstalkKernels(m_diffusion, y), true);
        });
    }
    if (m_columns) AddColumnStages();
    // Both branches fill the channel sums, so these exist with or without a preview, and they are
    // taken from fully corrected rows.
    stages.emplace_back(
        [this](std::int32_t y) { m_preview.IsEmpty() ? AddToStatistics(y) : AddToPreview(y); });
}

void CY58RawCorrector::AddNoiseStages() {
    NoiseSettings settings = GetNoiseSettings(m_isMultiShot);
    settings.integrationTime = m_integrationTime;
    settings.gainShift = m_gainShift;
    const CorrectionPlanes& planes = m_state.planes;
    auto& stages = m_state.stages;
    // Smoothing replaces the other noise stages. Samples are clamped to their neighbours first, so
    // that outliers are not spread by the smoothing.
    if (settings.options & kSmooth) {
        stages.emplace_back([&planes, history = CRowHistory()](std::int32_t y) mutable {
            ClampToNeighbours(planes, history, y);
        });
        // The noise variance is fetched for each row rather than captured here, so the stage uses
        // the current measurement.
        stages.emplace_back([this, &planes, history = CRowHistory()](std::int32_t y) mutable {
            SmoothShadows(planes, history, y, m_state.black.GetNoiseVariance());
        });
        return;
    }
    // Dark outliers are repaired after an integration time above 499, and in a multi-shot image
    // whatever its time.
    if (m_integrationTime > 499 || m_isMultiShot) {
        stages.emplace_back([&planes, limit = GetDarkLimit(m_integrationTime)](std::int32_t y) {
            RepairDarkOutliers(planes, y, limit);
        });
    }
    // The two filters exclude each other; with both options set, kLimitOutliers wins. The settings
    // are captured by value because the local variable is gone when the stages run.
    if (settings.options & kLimitOutliers) {
        stages.emplace_back([&planes, settings, history = CRowHistory()](std::int32_t y) mutable {
            LimitOutliers(planes, history, y, settings);
        });
    } else if (settings.options & kRaiseCold) {
        stages.emplace_back(
            [&planes, settings](std::int32_t y) { LimitSpikes(planes, y, settings.gainShift); });
    }
}

void CY58RawCorrector::AddColumnStages() {
    // The threshold is doubled and scaled like the samples: 50 with a gainShift of 1 gives 2 * 50
    // * 2 = 200.
    m_state.stages.emplace_back(
        [this, tolerance = std::ldexp(2 * m_columnThreshold, m_gainShift)](std::int32_t y) {
            if (m_state.black.GetNoiseVariance() == 0) return;
            for (const CColumnInfo& entry : m_columns->GetColumns())
                RepairBadColumn(m_state.planes, entry.m_column, y, tolerance);
        });
    // Painting is a later stage than the repair, so the repair does not take painted samples for
    // picture content.
    if (GetDebugValue(kPaintBadColumns) != 0)
        m_state.stages.emplace_back([this](std::int32_t y) { PaintBadColumns(y); });
}

// The length of a mark tells the service what is known of the column.
void CY58RawCorrector::PaintBadColumns(std::int32_t y) const {
    constexpr std::uint16_t paint = 32700;
    if (m_state.black.GetNoiseVariance() == 0) return;
    std::uint16_t* row = m_state.planes.Row(y);
    for (const CColumnInfo& entry : m_columns->GetColumns()) {
        const std::int32_t x = entry.m_column;
        if (x < m_record.crop.m_left || x >= m_record.crop.m_right) continue;
        // A column that is bad as a whole is marked by its two neighbours in the first 50 rows,
        // which leaves the column itself visible. Others are painted over, for 100 rows if they
        // have a level and 150 if not. Rows count from the top of the plane, not of the crop.
        if (entry.m_startCode == CColumnInfo::kWholeColumn) {
            if (y < 50) row[x - 1] = row[x + 1] = paint;
        } else if (y < (m_columns->GetLevels()[x] != 0 ? 100 : 150)) {
            row[x] = paint;
        }
    }
}

// Must run before the rows are corrected, as CorrectRow reads the level and the dark scale from
// it. Start belongs to the time before the first corrected row; the slope is fitted anew with
// every batch.
void CY58RawCorrector::MeasureBlack() {
    if (!m_state.switches.blackLevel) return;
    if (m_state.rowsCorrected == 0)
        m_state.black.Start(m_state.planes,
                            {m_darkTableTime, m_integrationTime, m_gainShift, FindDriftRow()});
    m_state.black.FitSlope(m_state.planes, m_state.rowsReceived);
}

// A slow flush leaves the last rows of the sensor with more dark signal than the others.
std::int32_t CY58RawCorrector::FindDriftRow() const {
    if (m_record.flushRate <= 0 || m_record.flushRate > 19999) return CBlackLevel::kNoDrift;
    const std::int64_t rows = m_readout.rows;
    // The time of a whole flush in milliseconds. 4000 rows at 8000 a second take 500; a flushTime
    // of 125 then covers 4000 * 125 / 500 = 1000 rows, and the drift begins 1000 rows before the
    // end, less the gap and leading rows.
    const std::int64_t wholeFlush = rows * 1000 / m_record.flushRate;
    const std::int64_t flushed = std::clamp<std::int64_t>(rows * m_record.flushTime / wholeFlush, 0, rows);
    return static_cast<std::int32_t>(rows - m_readout.gapRows - m_readout.leadingRows - flushed);
}

void CY58RawCorrector::CorrectRow(std::int32_t y) {
    const CorrectionPlanes& planes = m_state.planes;
    const Switches& on = m_state.switches;
    // A column has one offset above its start row and another from there on. The list must be
    // empty when there is no column data, since m_columns is used without a test.
    for (const std::int32_t x : m_state.offsetColumns) {
        const bool isAboveStart = y < m_columns->GetStartCodes()[x];
        m_state.columnOffsets[x] = isAboveStart ? m_columns->GetLevels()[x] : m_columns->GetAmounts()[x];
    }
    // The same fraction as in MakeOldKernels, in other units: y = 2048 and a loss of 3 give 24 /
    // 65536, there 6 / 16384. The limit keeps it below one half.
    const std::int64_t lostCharge = on.chargeTransfer ? std::int64_t{y} * m_chargeLoss / 256 : 0;
    // Without gains the divisor stays at 15 bits, so gainShift has no effect on the samples
    // either.
    const RowCalibration tables{
        .blackShot =
            planes.blackShot && on.blackLevel ? planes.blackShot + planes.TableRowStart(y) : kZeros.data(),
        .columnOffsets = m_state.columnOffsets.data(),
        .dark = on.darkTable ? planes.DarkRow(y) : reinterpret_cast<const std::int16_t*>(kZeros.data()),
        .gains = on.gains ? planes.GainRow(y) : kUnityGains.data(),
        .blackLevel = ClampToSample(m_state.black.GetLevel()),
        .lostCharge = static_cast<std::uint16_t>(std::clamp<std::int64_t>(lostCharge, 0, INT16_MAX)),
        .darkScale = m_state.black.GetDarkScale(),
        .gainDivisorBits = on.gains ? 15 - m_gainShift : 15};

    // Must precede the correction, which rewrites the row. The row above has already taken its
    // charge from this one, but spares saturated samples, so none is missed.
    ReportSaturated(y);
    // The row after the last one.
    std::vector<std::uint16_t> spare(y + 1 < planes.height ? 0 : kImageWidth);
    // The last row has no successor, so what it takes back goes to a spare row of zeros, which is
    // then dropped.
    CorrectAndPrefetch(planes.Row(y), spare.empty() ? planes.Row(y + 1) : spare.data(), planes, y, tables);
    // Comes after the row is corrected, so the level used for a row is the one that held before
    // this step.
    if (on.blackLevel) m_state.black.Advance(planes, m_state.rowsReceived);
}

void CY58RawCorrector::ReportSaturated(std::int32_t y) const {
    const CXRect& area = m_record.crop;
    const std::uint16_t* row = m_state.planes.Row(y);
    // The quick scan spares most rows the call per pixel. Positions are reported as row, then
    // column, in the plane and not in the crop.
    if (!m_onSaturated || !m_state.planes.IsActiveRow(y) || !HasSaturated(row, area.m_left, area.m_right))
        return;
    for (std::int32_t x = area.m_left; x < area.m_right; ++x) {
        if (row[x] == kSaturated) m_onSaturated(y, x);
    }
}

void CY58RawCorrector::AddToStatistics(std::int32_t y) {
    if (!m_state.planes.IsActiveRow(y)) return;
    const CXRect& area = m_record.crop;
    // With an odd width the last column is left out, so both sums have the same count.
    const std::int32_t pairs = area.Width() / 2;
    const auto sums = SumPairs(m_state.planes.Row(y) + area.m_left, pairs);
    for (std::int32_t i = 0; i < 2; ++i) {
        m_state.channelSums[ChannelAt(y, area.m_left + i)] += sums[i];
        m_state.channelCounts[ChannelAt(y, area.m_left + i)] += pairs;
    }
}

// Expects the rows in ascending order: the crop's first row sets up the bins, and later ones add
// to them. Rows outside the preview's area are ignored.
void CY58RawCorrector::AddToPreview(std::int32_t y) {
    const std::int32_t row = y - m_record.crop.m_top;
    if (row < 0 || row >= m_preview.height * m_binSize) return;
    CBayerBins& bins = m_state.bins;
    if (row == 0) bins = CBayerBins(m_record.crop.m_left, m_preview.width, m_binSize);
    bins.AddRow(m_state.planes.Row(y), y);
    // With a bin size of 4, rows 0 to 3 are gathered and row 3 writes the first preview row.
    if ((row + 1) % m_binSize != 0) return;
    for (std::int32_t bin = 0; bin < m_preview.width; ++bin) {
        const CBayerBins::Sums sums = bins.GetSums(bin);
        for (std::size_t channel = 0; channel < 3; ++channel) {
            const auto sum = static_cast<double>(sums[channel]);
            // The preview gains go into the pixel alone; the channel sums below take the samples
            // without them.
            m_preview.Pixel(bin, row / m_binSize)[channel] =
                ClampToSample(sum * m_previewGains[channel] / bins.CountSamples(channel));
            m_state.channelSums[channel] += sum;
            m_state.channelCounts[channel] += bins.CountSamples(channel);
        }
    }
    bins.Clear();
}
