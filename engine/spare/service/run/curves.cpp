// The response curves of the older sensors, and the transfer losses and the crosstalk of the newer ones.
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/spare/service/files/curve_tables.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// Measures how a sensor answers to light. CalculateCurves sends the newer sensors to
// CharacteriseSensor, which works out transfer losses, crosstalk and diffusion from a blue, a
// green and a red exposure. The older ones go to MeasureCurves, which shoots a dark frame and then
// a rising series, gathers block means in CurveMeasurements and writes the curves file. Each
// exposure replaces m_shot, so a frame must be measured before the next is taken.
// InstallStoredCurves hands a stored file to the raw processor.
constexpr int kExtraShots = 10;
// Multiplied by 1 to 10 over the extra shots, so the 45 reaches 450 in the last one. MeasureCurves
// makes the integration time long enough for that.
constexpr LightSetting kExtraLight{0, 14, 45, 25, 25};

int CountCurveShots(const CurveMeasurements& measured) {
    return measured.signalPhase == 0 ? 10 : 8;
}

// Null when a block is saturated.
std::optional<std::vector<PhaseMeans>> MeasureBlocks(const CurveMeasurements& grid, const SensorPlane& image,
                                                     CSensorDefects& defects) {
    std::vector<PhaseMeans> blocks;
    // Blocks are stored row by row, so the one at (column, row) has index row * columns + column.
    // LogBlocks and ShootExtraCurves count on this order.
    for (int row = 0; row < grid.GetRows(); ++row) {
        for (int column = 0; column < grid.GetColumns(); ++column) {
            const std::optional<PhaseMeans> means =
                RegionPhaseMeans(image, grid.GetBlock(column, row), defects);
            if (!means) return std::nullopt;
            blocks.push_back(*means);
        }
    }
    return blocks;
}

// A result below zero becomes zero: a mean of 850 less a black of 900 gives 0.
void Subtract(PhaseMeans& means, const PhaseMeans& black) {
    for (int phase = 0; phase < 4; ++phase)
        means[phase] = std::max(means[phase] - black[phase], 0);
}

void LogBlocks(CCalibrationLog& log, const CurveMeasurements& grid, const std::vector<PhaseMeans>& blocks) {
    for (int row = 0; row < grid.GetRows(); ++row) {
        log.LogInt(grid.GetBlock(0, row).top);
        for (int column = 0; column < grid.GetColumns(); ++column) {
            log.LogNumbers(blocks[row * grid.GetColumns() + column]);
            log.LogEmptyCells(1);
        }
        log.LogValue("", true);
    }
}

void LogGrid(CCalibrationLog& log, const CurveMeasurements& grid, const AdcSetting& adc) {
    log.LogRow("Width:", std::array{grid.blockSize});
    log.LogRow("Height:", std::array{grid.blockSize});
    log.LogRow("ADC:", std::array{adc.gain, adc.offset});
    log.LogValue("Columns:");
    for (int column = 0; column < grid.GetColumns(); ++column) {
        log.LogInt(grid.GetBlock(column, 0).left);
        // The left edge, three empty cells and the closing value make five cells, matching the
        // four means and one empty cell that LogBlocks writes for a block.
        log.LogEmptyCells(3);
        log.LogValue("", column + 1 == grid.GetColumns());
    }
}

// Outside the edition back the band is the eight rows from 20 to 12 above the active area, which
// therefore has to start at row 20 or lower down.
SensorRect GetBlackBand(const CCDLayout& layout, bool isEdition) {
    const SensorRect& active = layout.active;
    return isEdition ? layout.GetSensorAreaRect(SensorArea::kDarkRows)
                     : active.Rows(active.top - 20, active.top - 12);
}

// The start delay grows with the lamps.
LightSetting ScaleWhole(LightSetting light, double factor) {
    light[0] = static_cast<float>(light[0] * factor);
    return light * factor;
}

// Column by column.
using CellLevels = std::vector<std::vector<PhaseLevels>>;

// The edition back's sensor is measured all over, without what crosstalk and charge transfer have moved.
CellLevels MeasureDiffusionCells(const SensorPlane& image, const SensorRect& area, int black,
                                 const EdgeMeasurements* edges) {
    constexpr int size = 100;
    // Without edges a single cell is measured, one pixel inside the area. With them an area of
    // 1050 by 420 gives 10 columns and 4 rows, spread evenly over it.
    const int columns = edges ? std::max(area.Width() / size, 1) : 1;
    const int rows = edges ? std::max(area.Height() / size, 1) : 1;
    CellLevels cells(columns);
    for (int cell = 0; cell < columns * rows; ++cell) {
        // The cells run down a column first. With 4 rows, cell 5 is column 1, row 1; in an area of
        // 1050 by 420 it lies 105 to the right and 105 down.
        const int left = area.left + (edges ? cell / rows * area.Width() / columns : 1);
        const int top = area.top + (edges ? cell % rows * area.Height() / rows : 1);
        const PhaseMeans means = RegionMeanFiltered(image, {left, top, left + size, top + size});
        const double beside = edges ? edges->crosstalk : 0;
        // The charge a row loses on its way grows with its distance, so the rate is multiplied by
        // the row at the cell's middle: 155 for a cell whose top is 105.
        const double above = edges ? (top + size / 2) * edges->verticalInefficiency : 0;
        // phase ^ 1 is the neighbour in the same row and phase ^ 2 the one in the same column. The
        // row neighbour's share is added back and the column neighbour's taken off, both counted
        // above black. A crosstalk of 0.01 beside a level of 2000 adds 20.
        PhaseLevels& levels = cells[cell / rows].emplace_back();
        for (int phase = 0; phase < 4; ++phase)
            levels[phase] = means[phase] - black + beside * (means[phase ^ 1] - black) -
                            above * (means[phase ^ 2] - black);
    }
    return cells;
}

Diffusion Average(const std::vector<Diffusion>& values) {
    Diffusion mean{};
    // Dividing inside the loop means an empty list never divides by zero and gives a mean of
    // zeros.
    for (const Diffusion& value : values) {
        for (int colour = 0; colour < 3; ++colour)
            mean[colour] += value[colour] / values.size();
    }
    return mean;
}

// Empty when a cell has no solution.
std::vector<Diffusion> SolveColumns(const CellLevels& red, const CellLevels& blue) {
    // Red and blue must have the same shape, since red's sizes index both. One unsolved cell
    // discards all columns, so that no mean is formed from a part of the sensor.
    std::vector<Diffusion> columns;
    for (std::size_t column = 0; column < red.size(); ++column) {
        std::vector<Diffusion> cells;
        for (std::size_t row = 0; row < red[column].size(); ++row) {
            const std::optional<Diffusion> cell = SolveDiffusion(red[column][row], blue[column][row]);
            if (!cell) return {};
            cells.push_back(*cell);
        }
        columns.push_back(Average(cells));
    }
    return columns;
}

}  // namespace

bool CCameraCalibration::CalculateCurves(const CalibrationStep& step, bool extraCurves) {
    m_host.LogLine("CCDCalibration");
    m_host.LogValue("CCDCalibration", true);
    if (!step.Title("CCDCalibration")) return false;
    if (UsesVariant4Analysis(GetVariant())) return CharacteriseSensor(step);
    // The codes are sent again before the series, and after it.
    SetAdcCodes(m_adcCodes);
    // The result is held rather than returned at once, so that the codes are sent again after a
    // failed or cancelled series too.
    const bool isGood = MeasureCurves(step, extraCurves);
    SetAdcCodes(m_adcCodes);
    return isGood;
}

bool CCameraCalibration::CharacteriseSensor(const CalibrationStep& step) {
    const auto& lights = m_settings.m_Light;
    const auto largestOf = [&](LightColour colour) { return std::ranges::max(lights[colour]); };
    // The blue exposure lasts long enough for the longest lamp time of the three colours, plus the
    // margin.
    const float longest = std::max({largestOf(kRedLight), largestOf(kGreenLight), largestOf(kBlueLight)});
    if (!ShootLight(lights[kBlueLight], static_cast<int>(m_settings.m_fIntegrationMargin + longest), step))
        return false;
    // Edges and black level are taken from the blue frame while it is still in m_shot. The same
    // black is used for the red frame later.
    const EdgeMeasurements edges = MeasureEdges(m_shot, m_layout);
    const int black = MeanOf(RegionMeanFiltered(m_shot, GetBlackBand(m_layout, Is(BackType::kEdition))));
    // Reads whatever m_shot holds when it is called: the blue frame the first time, the red one
    // the second.
    const auto measure = [&] {
        return MeasureDiffusionCells(m_shot, m_layout.GetSensorAreaRect(SensorArea::kDiffusion), black,
                                     Is(BackType::kEdition) ? &edges : nullptr);
    };
    const CellLevels blue = measure();
    // Red has to be shot last, because the measurement after the loop takes the frame left in
    // m_shot as red.
    for (const LightColour colour : {kGreenLight, kRedLight}) {
        if (!ShootLight(lights[colour], static_cast<int>(largestOf(colour)), step)) return false;
    }
    const std::vector<Diffusion> columns = SolveColumns(measure(), blue);
    if (columns.empty()) return false;
    for (std::size_t i = 0; i < columns.size(); ++i) {
        m_host.LogLine(" RGB Diffusion: " + (Is(BackType::kEdition) ? StringPrintf("%3zu ", i) : "") +
                       StringPrintf("%g %g %g", columns[i][0], columns[i][1], columns[i][2]));
    }

    const Diffusion mean = Average(columns);
    if (Is(BackType::kEdition)) SetEditionSensorParameters(edges, columns);
    if (m_pColorCalibration) {
        // The coefficients are known by their position alone. Green's mean stands twice, between
        // those of red and blue.
        m_pColorCalibration->SetCoefficients({edges.verticalInefficiency, edges.horizontalLoss,
                                              edges.horizontalInefficiency, edges.verticalLoss, mean[0], 0,
                                              mean[1], 0, mean[1], 0, mean[2], 0, edges.crosstalk});
    }
    // The rates are plain fractions, so 0.00001 is logged as 10 ppm.
    m_host.LogLine(StringPrintf(" Charge Transfer Ineffeciency %gppm %gppm",
                                edges.horizontalInefficiency * 1e6, edges.verticalInefficiency * 1e6));
    m_host.LogLine(StringPrintf(" Charge Transfer Loss %gppm %gppm", edges.verticalLoss * 1e6,
                                edges.horizontalLoss * 1e6));
    m_host.LogLine(StringPrintf(" Cross talk %g%%", edges.crosstalk * 100));
    return true;
}

bool CCameraCalibration::MeasureCurves(const CalibrationStep& step, bool extraCurves) {
    const bool isLarge = GetVariant() == kSensorOld16M;
    // The blocks of a row have no limit: the whole sensors have 15 and 48.
    CurveMeasurements measured{m_layout.active, isLarge ? 256 : 64, isLarge ? 3 : 0};
    const LightSetting& light = m_settings.m_Light[isLarge ? kBlueLight : kRedLight];
    CalibrationStep rest = step;
    if (!ShootLight(light, m_nIntegrationTime, rest.Take(step.GetSpan() / 20))) return false;
    // The level comes from the last ten rows of the active area, in the phase that carries the
    // signal.
    const int level = RegionPhases(
        m_shot,
        m_layout.active.Rows(m_layout.active.bottom - 10, m_layout.active.bottom))[measured.signalPhase];
    // The level is a divisor below, so a frame without signal has to stop here.
    if (level <= 0) return false;
    m_host.LogRow("Light Gain", std::array{65000.0 / level});

    // One time serves the dark frame and both series, so the black measured here fits the later
    // shots. It covers the light's longest lamp or, with extra curves, ten times the longest extra
    // one.
    const int time = static_cast<int>(
        m_settings.m_fIntegrationMargin +
        std::max(std::ranges::max(light), extraCurves ? kExtraShots * GetLongest(kExtraLight) : 0));
    if (!ShootLight({}, time, rest.Take(step.GetSpan() / 20))) return false;
    const std::optional<std::vector<PhaseMeans>> black = MeasureBlocks(measured, m_shot, m_defects);
    if (!black) return false;
    m_host.LogRow("Integration Time:", std::array{time});
    LogGrid(m_host, measured, CCameraBackParams{GetVariant(), m_adcCodes}.DecodeGainOffset());
    m_host.LogValue("Black:", true);
    LogBlocks(m_host, measured, *black);

    const int total = CountCurveShots(measured) + (extraCurves ? kExtraShots : 0);
    // The light is scaled to bring the level to 65000: a level of 13000 makes it five times as
    // strong. The extra shots need the first series, and the file is written only when everything
    // before it succeeded.
    return ShootCurves(measured, ScaleWhole(light, 65000.0 / level), time, total, rest) &&
           (!extraCurves || ShootExtraCurves(measured, *black, time, total, rest)) &&
           WriteCurvesV3(m_camera, m_host, kCurvesFileName, measured);
}

// Ends early when the sensor saturates.
bool CCameraCalibration::ShootCurves(CurveMeasurements& measured, const LightSetting& fullLight, int time,
                                     int total, CalibrationStep& rest) {
    constexpr PhaseMeans offset{900, 900, 900, 900};
    const int count = CountCurveShots(measured);
    for (int shot = 0; shot < count; ++shot) {
        // Rises in equal steps up to full light: with ten shots, 0.1 for the first and 1.0 for the
        // last.
        const LightSetting light = ScaleWhole(fullLight, (shot + 1.0) / count);
        if (!rest.Title(StringPrintf("CCD Curve %d / %d", shot + 1, total))) return false;
        m_host.LogRow("Shot:", std::array{shot});
        m_host.LogRow("Light:", light);
        // What is left is divided by the shots still to come, which keeps the shares equal: 2000 /
        // 20 is 100, then 1900 / 19 is 100 again.
        if (!ShootLight(light, time, rest.Take(rest.GetSpan() / (total - shot)))) return false;
        const std::optional<PhaseMeans> average = RegionPhaseMeans(m_shot, m_layout.active, m_defects);
        // Saturation ends the series without failing it; the shots measured so far are kept.
        if (!average) break;
        // value() throws on an empty result, so this line relies on the test above having stopped
        // a saturated frame.
        std::vector<PhaseMeans> blocks = MeasureBlocks(measured, m_shot, m_defects).value();
        for (PhaseMeans& means : blocks)
            Subtract(means, offset);
        m_host.LogInt((*average)[measured.signalPhase], true);
        LogBlocks(m_host, measured, blocks);
        measured.shots.push_back({*average, std::move(blocks)});
    }
    // False only when the very first shot was saturated.
    return !measured.shots.empty();
}

bool CCameraCalibration::ShootExtraCurves(CurveMeasurements& measured, const std::vector<PhaseMeans>& black,
                                          int time, int total, CalibrationStep& rest) {
    // The tables are built from the first series and given to the processor, so that the extra
    // shots are corrected with the curves just measured.
    const CCDCalibrationBlock tables = BuildCurveTables(measured);
    CRawProcessor& processor = *m_camera.GetRawProcessor();
    processor.SetCCDCalibration(&tables, GetVariant() == kSensor6M);
    // The numbering goes on from the first series: with a total of 20 the shots are 10 to 19,
    // titled 11 to 20.
    for (int shot = total - kExtraShots; shot < total; ++shot) {
        const LightSetting light = kExtraLight * (measured.extraShots.size() + 1.0);
        if (!rest.Title(StringPrintf("Calculating CCD Curve %d / %d", shot + 1, total))) return false;
        m_host.LogRow("Shot:", std::array{shot});
        m_host.LogRow("Light:", std::span(light).subspan(1, 4));
        if (!ShootLight(light, time, rest.Take(rest.GetSpan() / (total - shot)))) return false;
        // Has to come before the block means, which are meant to show the corrected level.
        processor.ApplyRowCorrections(0, m_layout.height);

        CurveMeasurements::Shot& extra = measured.extraShots.emplace_back();
        // Follows the order of MeasureBlocks, so each block meets its own black. In a grid of 3
        // columns, block 7 is column 1, row 2.
        for (int block = 0; block < std::ssize(black); ++block) {
            PhaseMeans& means = extra.blocks.emplace_back(RegionPhases(
                m_shot, measured.GetBlock(block % measured.GetColumns(), block / measured.GetColumns())));
            Subtract(means, black[block]);
            std::ranges::transform(extra.average, means, extra.average.begin(), std::plus{});
        }
        // The sums become means here; the lower bound of 1 avoids a division by zero when there
        // are no blocks.
        for (int& sum : extra.average)
            sum /= std::max(static_cast<int>(black.size()), 1);
        m_host.LogRow("Level:", extra.average);
        LogBlocks(m_host, measured, extra.blocks);
    }
    return true;
}

void CCameraCalibration::InstallStoredCurves() {
    // Relies on the order of the modes: those after kSensorOld16M take no curves from this file.
    if (!GetCameraPreferences().m_bUseCalibrationCurves || GetMode() > kSensorOld16M) return;
    const std::optional<CCDCalibrationBlock> curves =
        UnpackCurvesFile(m_host.ReadFile(kCurvesFileName).value_or(FileBytes()));
    // When nothing could be unpacked, the processor is left as it is.
    if (curves) m_camera.GetRawProcessor()->SetCCDCalibration(&*curves, GetVariant() == kSensor6M);
}
