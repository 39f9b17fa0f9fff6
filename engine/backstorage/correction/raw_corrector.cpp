// The set-up, and the way of the readout's lines into the image.
#include "engine/backstorage/correction/raw_corrector.h"

#include <cmath>

#include "common/hot_loop.h"
#include "common/saturate.h"
#include "engine/backstorage/correction/calibration_set.h"
#include "engine/backstorage/records/image_data.h"
#include "engine/backstorage/records/sensor_variant.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/pipeline/statistics/column_defects.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Columns 0 to 4082 of the image come from the readout in one piece, and the 7 from 4083 to 4089
// in another.
constexpr std::int32_t kLeftEdge = 3;
constexpr std::int32_t kRightEdge = 4083;
// Image rows 0 to 5 are the masked ones. The kGapRows lines behind them in the readout have no
// place in the image.
constexpr std::int32_t kMaskedRows = 6;
constexpr std::int32_t kGapRows = 10;
// The picture's first row in the old mode. The first bank backs send one more row above it.
constexpr std::int32_t kOldModeTop = 8;
constexpr std::int32_t kShortSensorMargin = CY58_ImageData::kShortSensorMargin;
// The black level's slope is fitted anew after each band. Bands are fixed, so that chunks don't matter.
constexpr std::int32_t kBandRows = 256;

// The part of the readout in which bad columns are looked for.
constexpr std::int32_t kColumnBandLeft = 34;
constexpr std::int32_t kColumnBandRows = 17;

// 5 becomes 6 and 6 stays. -1 becomes 0, so that it passes the check in ConfigureReadout, while -3
// becomes -2 and fails there.
std::int32_t RoundUpToEven(std::int32_t value) {
    return value + (value & 1);
}

// The shift works on an int, and the cast drops what goes beyond 16 bits: 0x1234 gives 0x3412. The
// two buffers must not overlap.
HOT_LOOP void CopySwapped(std::span<const std::uint16_t> source, std::uint16_t* __restrict target) {
    for (std::size_t i = 0; i < source.size(); ++i)
        target[i] = static_cast<std::uint16_t>(source[i] << 8 | source[i] >> 8);
}

}  // namespace

// Null clears all three, so nothing of an earlier calibration stays behind. The diffusion, charge
// loss and dark table time are left as they were.
void CY58RawCorrector::SetCalibration(CY58Calibration* calibration) {
    m_gainMap = calibration ? calibration->GetGainMap() : std::span<std::uint16_t>();
    m_darkTable = calibration ? calibration->GetDarkTable() : std::span<const std::uint16_t>();
    m_columns = calibration ? &calibration->GetColumnCorrection() : nullptr;
}

// Without a header, the diffusion, charge loss and dark table time keep their former values.
void CY58RawCorrector::SetCalibration(CRawProcessor& processor) {
    m_gainMap = processor.GetGainPlane();
    m_darkTable = processor.GetDarkPlane();
    m_columns = &processor.GetColumnCorrection();
    if (const CCalibrationSummary* parameters = processor.GetCalibrationHeader())
        SetDiffusionParameters(*parameters);
}

void CY58RawCorrector::SetDiffusionParameters(const CCalibrationSummary& parameters) {
    const auto& values = parameters.coefficients;
    m_diffusion = {{values[0], values[1], values[2], values[3]},
                   {values[4], values[5], values[6], values[7]},
                   values[8]};
    // From a fraction to units of 2^-24: a loss of 2^-20 per row becomes 16.
    m_chargeLoss = SaturateToInt(std::ldexp(values[10], 24));
    m_darkTableTime = parameters.tableParameter;
}

// A gain of 0 is the mark of a defect. It goes straight into the caller's gain map, so it outlasts
// the image. An empty map has 0 rows, and nothing is written.
void CY58RawCorrector::FlagColumnDefects() {
    if (!m_columns) return;
    const auto rows = static_cast<std::int64_t>(m_gainMap.size() / kImageWidth);
    for (const CColumnInfo& entry : m_columns->GetColumns()) {
        if (entry.m_column <= 0 || entry.m_column >= kImageWidth) continue;
        const std::int64_t start = entry.m_startCode;
        // With a start of 100, rows 92 to 102 are marked; with a start of 3, rows 0 to 5. The
        // signed type keeps start - 8 from wrapping.
        for (std::int64_t y = std::max<std::int64_t>(start - 8, 0); y <= start + 2 && y < rows; ++y)
            m_gainMap[y * kImageWidth + entry.m_column] = 0;
    }
}

// Works out the cut from the crop that the back reported, then replaces that crop with the one of
// the corrected image. On failure the record stays untouched, but the readout is emptied and the
// state is reset.
bool CY58RawCorrector::ConfigureReadout(BackShotValues& record) {
    Readout readout{.lineLength = record.width, .rows = record.height};
    // An even number, so that the colours keep their places.
    readout.leadingValues = RoundUpToEven(record.crop.m_left - kLeftEdge);
    // The 4 beyond the image width are values at the line's end that PlaceRow leaves unread. With
    // 4120 values and a left edge of 13, 10 values lead and 16 form the gap.
    readout.gapValues = readout.lineLength - readout.leadingValues - (kImageWidth + 4);
    readout.leadingRows = m_isOldMode ? record.crop.m_top - kOldModeTop
                                      : RoundUpToEven(record.crop.m_top - kMaskedRows - kGapRows);
    readout.gapRows = m_isOldMode ? 0 : kGapRows + (m_isShortSensor ? kShortSensorMargin : 0);
    // The old mode goes before the sensor kind, and the kind before the short sensor.
    const std::int32_t height = m_isOldMode                       ? 4090
                                : record.sensorKind == kSensor22M ? 5450
                                : m_isShortSensor                 ? 3070
                                                                  : 4090;
    const bool isPossible = readout.leadingValues >= 0 && readout.gapValues >= 0 &&
                            readout.leadingRows >= 0 &&
                            readout.leadingRows + readout.gapRows + height <= readout.rows;
    m_readout = isPossible ? readout : Readout{};
    // Must come after m_readout is set, because the new line splitter takes its length from there.
    Reset();
    if (!isPossible) return false;

    record.width = kImageWidth;
    record.height = static_cast<std::uint16_t>(height);
    record.crop = m_isOldMode ? CXRect(kLeftEdge, kOldModeTop, kRightEdge, 4088)
                              : CXRect(kLeftEdge, kMaskedRows, kRightEdge, height - 4);
    SetIntegrationTime(record.integrationTime);
    // Both were made for the former crop. The saturation map or sink and the preview therefore
    // have to be set after Configure, not before.
    m_onSaturated = {};
    m_preview = {};
    return true;
}

bool CY58RawCorrector::Configure(CY58_ImageCaptureData& record) {
    if (!ConfigureReadout(record)) return false;
    // Copied only now, so that m_record holds the new size and crop, on which the planes, the map
    // and the preview depend.
    m_record = record;
    return true;
}

bool CY58RawCorrector::ConfigureForImage(CY58_ImageData& record) {
    CY58_ImageCaptureData capture(record);
    // The image may come from another back than the connected one. Its crop already leaves the margin out,
    // which the gap after the masked rows would skip a second time.
    const bool hasMargin = record.model == record.kShortSensorModel;
    if (hasMargin) capture.crop.m_top -= kShortSensorMargin;
    // Overrides what the constructor was told, and stays in force for the images that follow.
    m_isShortSensor = hasMargin && record.sensorKind != kSensor22M;
    if (!Configure(capture)) return false;
    record.SetGeometry(capture.width, capture.height, capture.crop);
    SetIsoSpeed(record.iso);
    return true;
}

void CY58RawCorrector::SetIntegrationTime(std::int32_t milliseconds) {
    const bool isPlain = GetCameraPreferences().m_bScaleBlackByExposure;
    // Unless the preference is set, 2000 ms count as 400, and everything up to 1725 ms counts as
    // 125.
    m_integrationTime = isPlain ? milliseconds : std::max(milliseconds - 1600, 125);
}

void CY58RawCorrector::SetIsoSpeed(double iso) {
    // Whole stops above ISO 50: 50 gives 0, 100 gives 1 and 400 gives 3. An ISO of 0 or less gives
    // 0 and never reaches the logarithm.
    m_gainShift =
        iso > 0 ? static_cast<std::int32_t>(std::clamp(std::round(std::log2(iso * 0.02)), -8.0, 15.0)) : 0;
}

// Null switches the reporting off, also that of a sink set earlier. The map is kept by pointer and
// must live as long as rows are processed.
void CY58RawCorrector::SetSaturationMap(CBitMap32Buffer* map) {
    m_onSaturated = {};
    if (!map) return;
    const CXRect area = m_record.crop;
    const bool sideways = m_record.IsSideways();
    map->SetSize(sideways ? area.Height() : area.Width(), true, sideways ? area.Width() : area.Height());
    map->SetRotation(m_record.GetQuarterTurn());
    // The coordinates are those of the sensor, counted from the crop's corner. The turn is left to
    // the map, which was told of it above.
    m_onSaturated = [map, area](std::int32_t y, std::int32_t x) {
        map->SetBit(x - area.m_left, y - area.m_top);
    };
}

void CY58RawCorrector::SetBinnedPreview(std::int32_t binSize, const ChannelGains& gains,
                                        std::span<std::uint16_t> output) {
    // An even bin holds whole 2 x 2 Bayer cells. For a bad size, 6 only keeps the divisions below
    // from failing, as the preview stays empty.
    const bool isValid = binSize > 0 && binSize % 2 == 0;
    m_binSize = isValid ? binSize : 6;
    m_previewGains = gains;
    std::int32_t width = m_record.crop.Width() / m_binSize;
    std::int32_t height = m_record.crop.Height() / m_binSize;
    if (m_record.IsSideways()) std::swap(width, height);
    // The output is laid out as the viewer sees it, then viewed unrotated, so that bins can be
    // written in sensor order. An upright picture 4080 wide with bins of 6 gives 680 columns.
    const RgbImage rotated = RgbImage::Packed(output.data(), width, height);
    m_preview = isValid && output.size() >= rotated.SampleCount()
                    ? rotated.Unrotated(m_record.GetQuarterTurn())
                    : RgbImage{};
}

void CY58RawCorrector::Reset() {
    m_state = {};
    m_state.lines = CLineSplitter(m_readout.lineLength);
}

CorrectionPlanes CY58RawCorrector::MakePlanes() const {
    // In the tables of later backs the picture follows the masked rows, whatever the mode.
    const std::int32_t oldModeGap = m_readout.leadingRows > 1 ? kMaskedRows - kOldModeTop : 0;
    // How many more rows a table has between the masked rows and the picture than the image has.
    // In the old mode it can be -2, as the image then has 8 rows above the picture where the table
    // has 6.
    const std::int32_t gap = m_isOldMode ? oldModeGap : m_isShortSensor ? kShortSensorMargin : 0;
    // A table must cover the image and the gap. Otherwise it becomes null, which counts as
    // missing.
    const auto ifWhole = [&](auto table) {
        return table.size() >= std::size_t(m_record.height + gap) * kImageWidth ? table.data() : nullptr;
    };
    return {m_record.rawBuffer.data(), m_record.width,       m_record.height,      m_record.crop,
            ifWhole(m_gainMap),        ifWhole(m_darkTable), ifWhole(m_blackShot), gap};
}

std::int32_t CY58RawCorrector::GetImageRow(std::int32_t line) const {
    const std::int32_t row = line - m_readout.leadingRows;
    if (row < kMaskedRows) return row;
    const std::int32_t afterGap = row - m_readout.gapRows;
    return afterGap >= kMaskedRows && afterGap < m_record.height ? afterGap : -1;
}

void CY58RawCorrector::CopySamples(std::span<const std::uint16_t> source, std::uint16_t* target) const {
    if (m_record.imageCorrection & BackShotValues::kBigEndian) return CopySwapped(source, target);
    std::copy(source.begin(), source.end(), target);
}

void CY58RawCorrector::PlaceRow(std::span<const std::uint16_t> line, std::uint16_t* row) const {
    if (m_isOldMode) return PlaceOldModeRow(line, row);
    const auto rest = line.subspan(m_readout.leadingValues);
    CopySamples(rest.first(kRightEdge), row);
    // Skips the gap, so that the masked columns follow the active area directly.
    CopySamples(rest.subspan(kRightEdge + m_readout.gapValues, kImageWidth - kRightEdge), row + kRightEdge);
}

std::int32_t CY58RawCorrector::ProcessChunk(std::span<const std::uint16_t> values) {
    // The chunk is dropped, not kept for later, when the buffer cannot hold the whole image.
    if (m_record.rawBuffer.size() < m_record.GetSampleCount()) return 0;
    // Made anew for each chunk, so that a table or buffer set in between is used.
    // MarkListedColumns needs them while the lines are being received.
    m_state.planes = MakePlanes();
    m_state.lines.Add(values, [this](auto line, std::int32_t index) { ReceiveLine(line, index); });
    return m_state.rowsFinished;
}

void CY58RawCorrector::ReceiveLine(std::span<const std::uint16_t> line, std::int32_t index) {
    // Before the row is looked up, because the analysis also needs the lines that the image drops.
    if (m_columns && m_wantsCorrections && !m_isOldMode) KeepForColumnAnalysis(line, index);
    const std::int32_t y = GetImageRow(index);
    if (y < 0) return;
    PlaceRow(line, m_state.planes.Row(y));
    m_state.rowsReceived = y + 1;
    const bool isLast = m_state.rowsReceived == m_record.height;
    // In the old mode FinishOldMode runs only when there is a preview. Otherwise a row is final as
    // soon as it is placed.
    if (!m_wantsCorrections || (m_isOldMode && m_preview.IsEmpty())) {
        m_state.rowsFinished = m_state.rowsReceived;
    } else if (m_isOldMode) {
        if (isLast) FinishOldMode();
    } else if (isLast || m_state.rowsReceived % kBandRows == 0) {
        // An image of 4090 rows is processed in 15 bands of 256 and a last one of 250.
        ProcessRows();
    }
}

void CY58RawCorrector::KeepForColumnAnalysis(std::span<const std::uint16_t> line, std::int32_t index) {
    if (index >= kColumnBandRows) return;
    m_state.firstRows.resize(kColumnBandRows * line.size());
    CopySamples(line, &m_state.firstRows[index * line.size()]);
    // The 17th line comes long before the first band is full, so the result is there when
    // ProcessRows first runs.
    if (index == kColumnBandRows - 1) AnalyzeColumns();
}

void CY58RawCorrector::AnalyzeColumns() {
    if (m_columns->GetWidth() != kImageWidth) m_columns->SetWidth(kImageWidth);
    m_columns->PrepareArrays();
    std::vector<std::uint16_t> levels(kImageWidth);
    std::uint16_t noise = 0;
    std::uint16_t threshold = 0;
    std::int32_t count = 0;
    // Never more than the 4090 columns that levels can take.
    const std::int32_t right = std::min(kColumnBandLeft + kImageWidth, m_readout.lineLength);
    FindColumnDefects(levels.data(), m_state.firstRows.data(), m_readout.lineLength, nullptr, noise,
                      threshold, count, CXRect(kColumnBandLeft, 1, right, kColumnBandRows));
    // Noise goes before number, as a count found in noise means little. 49 columns are still
    // accepted, 50 are not.
    m_columnStatus = threshold > 200 ? ColumnStatus::kTooNoisy
                     : count > 49    ? ColumnStatus::kTooMany
                                     : ColumnStatus::kFine;
    if (m_columnStatus != ColumnStatus::kFine || count == 0) return;

    m_columnThreshold = threshold;
    // Only then does the level above the picture tell the offset within it.
    const bool isPreFlushed =
        m_record.preFlushRate != m_record.readRate && m_record.preFlushRate != m_record.flushRate;
    isPreFlushed ? RecordColumnOffsets(levels) : MarkListedColumns(levels);
}

void CY58RawCorrector::RecordColumnOffsets(std::span<const std::uint16_t> levels) {
    for (std::int32_t x = 0; x < kImageWidth; ++x) {
        // Only columns whose level is accepted get into offsetColumns, in ascending order.
        if (!m_columns->SetColumnLevel(x, levels[x])) continue;
        m_state.offsetColumns.push_back(x);
        if (m_columns->AddColumn(x)) m_columnStatus = ColumnStatus::kNewColumns;
    }
    const std::int32_t readRate = m_record.sensorKind == kSensor16M   ? 2320
                                  : m_record.sensorKind == kSensor22M ? 2833
                                                                      : m_record.readRate;
    // After the loop, since it scales the levels that the loop has set.
    m_columns->ScaleLevels(static_cast<std::uint16_t>(m_record.preFlushRate),
                           static_cast<std::uint16_t>(readRate));
}

void CY58RawCorrector::MarkListedColumns(std::span<const std::uint16_t> levels) {
    const CorrectionPlanes& planes = m_state.planes;
    // Without a gain map nothing can be marked, and the status stays kFine.
    for (std::int32_t x = 0; planes.gainMap && x < kImageWidth; ++x) {
        // A column must be both listed and conspicuous in this readout. Its gains then stay 0 in
        // the caller's map for later images too.
        if (levels[x] == 0 || !m_columns->ContainsColumn(x)) continue;
        m_columnStatus = ColumnStatus::kMarkedAsDefects;
        for (std::int32_t y = 0; y < planes.height; ++y)
            planes.GainRow(y)[x] = 0;
    }
}

ChannelLevels CY58RawCorrector::GetChannelMeans() const {
    ChannelLevels means{};
    for (std::size_t channel = 0; channel < 3; ++channel) {
        // A channel without samples keeps a mean of 0. Fractions are cut off.
        if (const std::int64_t count = m_state.channelCounts[channel])
            means[channel] = static_cast<std::uint32_t>(m_state.channelSums[channel] / count);
    }
    return means;
}
