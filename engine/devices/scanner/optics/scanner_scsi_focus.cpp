// The autofocus of a scan, and the evaluation of how sharp the calibrated optics are.

#include <algorithm>
#include <cmath>

#include "engine/devices/scanner/optics/focus_target.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/catalogue.h"
#include "engine/foundation/debug_values.h"
#include "engine/foundation/progress.h"

namespace {

constexpr std::int32_t kAutofocusStep = 50;
constexpr std::int32_t kEvaluationLines = 100;
// The drum needs these to settle.
constexpr std::int32_t kSkippedEvaluationLines = 50;

}  // namespace

CLineFocusMeter::Result CScannerSCSI::MeasureLineFocus(const std::uint16_t* line, std::int32_t segmentStart,
                                                       std::int32_t segmentLength, const LevelRange& range) {
    return Sharpness({line + 3 * segmentStart, 3 * std::size_t(segmentLength)}, m_opticResolution, range);
}

// --- Autofocus ---

std::int32_t CScannerSCSI::GetAutofocusRange() const {
    constexpr std::int32_t usualRange = 20000;
    if (m_opticResolution >= 800) return usualRange;
    return 2 * std::min({usualRange, m_positions.zoom - 5000, m_positions.focus - 5000});
}

// A line of the scan's window, standing still while the optics move from above the calibrated position to
// below it. Focus lines always come at take 1.
ScanWindow CScannerSCSI::MakeAutofocusWindow(std::int32_t range) {
    const double line = (m_windowTop + m_lastRawLine * (m_focusLine > 0.01f ? m_focusLine : 0.5)) / m_scale2;
    CModePageMotorConv conversion;
    m_link.ReadPage(conversion);
    const double stepsPerLine =
        25.4 / (m_opticResolution / m_take) * conversion.GetMotorRatio(IsReflectiveHolder());

    const std::int32_t left = m_windowLeft * m_take;
    ScanWindow window = MakeWindow({.purpose = WindowPurpose::kFocusLines,
                                    .left = left,
                                    .width = std::min(m_linePixels * m_take, m_sensorPixels - left),
                                    .length = range / kAutofocusStep});
    window.startPosition += ClampPosition(stepsPerLine * line);
    window.zoomPosition += range / 2;
    window.focusPosition += range / 2;
    window.opticResolution = GetSweepResolution(kAutofocusStep);
    return window;
}

bool CScannerSCSI::Autofocus() {
    constexpr std::int32_t narrowestWindow = 81;
    m_focusResult = kNoFocusFound;
    const std::int32_t range = GetAutofocusRange();
    if (!HasModePages() || m_model == kScannerT20 || m_linePixels < narrowestWindow || range <= 0)
        return true;
    ShowProgressTitle(kTextAutofocus);
    CScannerLog log =
        GetDebugValue(DebugValue::kScannerService) == 151 ? OpenDebugFile("AFDump") : CScannerLog();

    const ScanWindow window = MakeAutofocusWindow(range);
    SetWindow(window);
    SendScanCommand(ScanCommand::kAutofocus, 8);
    const std::int32_t masked = GetEdgeMargin(1);
    std::int32_t bestIndex = 0;
    std::int32_t bestSharpness = 0;
    for (std::int32_t index = 0; index < window.length && !m_link.IsStopped(); ++index) {
        const std::int32_t sharpness =
            Sharpness(ReadRawLine(masked + window.width).subspan(3 * masked), m_opticResolution)[3];
        log.Print("%i\n", sharpness);
        if (sharpness <= bestSharpness) continue;
        bestSharpness = sharpness;
        bestIndex = index;
    }
    StopScanMotion();
    if (m_link.IsStopped()) return false;

    // A peak at either end may be the slope of one outside of the range.
    if (bestIndex > 1 && bestIndex < window.length - 2)
        m_focusResult = (window.length / 2 - bestIndex) * kAutofocusStep;
    log.Print("Best index %i - corr %i\n", bestIndex, m_focusResult);
    return true;
}

// --- Evaluation ---

ScanStatus CScannerSCSI::EvaluateFocusAtKey(std::int32_t index, std::int32_t formatKind,
                                            std::int32_t& resolution, FocusEvaluation& results,
                                            CProgress* progress) {
    const auto keys = GetStandardKeys(formatKind);
    if (index < 0 || index >= std::ssize(keys)) return ScanStatus::kCancelled;
    resolution = (m_optics.GetRow(keys[index]).value + 50) / 100;
    return EvaluateFocus(static_cast<float>(resolution), formatKind, results, progress);
}

ScanStatus CScannerSCSI::EvaluateFocus(float resolution, std::int32_t formatKind, FocusEvaluation& results,
                                       CProgress* progress) {
    results = {};
    if (resolution < 100) return ScanStatus::kCancelled;
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return ScanStatus::kNotConnected;
    CheckLightWarmUp();
    PlaceFocusEvaluation(resolution, formatKind);
    const std::int32_t descreen = Describe().GetDescreen();
    m_link.GetProgress().Start(kEvaluationLines,
                               GetCatalogueText(kMessScannerProgress, kTextFocusEvaluation).c_str());
    if (descreen != 0) {
        m_link.GetProgress().SetTitle(
            GetCatalogueText(kMessScannerProgress, kTextFocusEvaluationWithOffset, {std::to_string(descreen)})
                .c_str());
    }
    CalibrateForFocusEvaluation();

    FocusEvaluation sums{};
    const ScanStatus status = ReadAllLines([&](std::int32_t number, Samples line) {
        if (number < kSkippedEvaluationLines) return;
        constexpr std::int32_t weighted = 3;
        const CScanLineAnalyzer analyzer(line.data(), m_linePixels, *this);
        for (std::int32_t zone = 0; zone < std::ssize(sums); ++zone) {
            const std::int64_t sharpness =
                zone == 0 ? analyzer.Analyze(1, 0, weighted) : analyzer.Analyze(4, zone - 1, weighted);
            sums[zone] += static_cast<std::int32_t>((sharpness + 128) / 256);
        }
    });
    if (status == ScanStatus::kOK) {
        std::ranges::transform(sums, results.begin(), [](std::int32_t sum) {
            return sum / (kEvaluationLines - kSkippedEvaluationLines);
        });
        CScannerLog(GetFirmwareFileSpec("Focus evaluation"))
            .Print("%s\t%i\t%i\t%i\t%i\t%i\t%i\t%i\t%i\t%i\n", m_serialText.c_str(),
                   SaturateToInt(resolution + 0.5), descreen, m_positions.focus, m_positions.zoom, results[0],
                   results[1], results[2], results[3], results[4]);
    }
    return FinishCalibrationScan(status);
}

// 45 mm around the sensor's centre, as far down the holder as it is wide.
void CScannerSCSI::PlaceFocusEvaluation(float resolution, std::int32_t formatKind) {
    ResetScanCounters();
    m_shading.StopDriftMonitor();
    m_scanActive = true;
    m_calibrated = m_calibrating = false;
    m_formatKind = formatKind;
    SetStartPosition(false);
    SetOptics(resolution);
    ApplyDescreen();

    const std::int32_t centre = m_optics.GetSensorCentre();
    const std::int32_t widest = 2 * std::min(centre, m_sensorPixels - centre) - 100;
    const std::int32_t width = std::min(SaturateToInt(resolution * 1.7716535), widest) / 4 * 4;
    SetFullWidthWindow(1, kEvaluationLines);
    m_windowLeft += centre - width / 2;
    m_windowTop = m_linePixels = width;
    m_rawPixels = m_rawLeftSkip + width;
}

void CScannerSCSI::CalibrateForFocusEvaluation() {
    const std::int32_t left = m_windowLeft;
    const std::int32_t width = m_linePixels;
    if (HasModePages()) SetWindowPixels(0, m_sensorPixels);
    SendWindow(GetScanArea(0));
    MeasureDarkAndWhite();
    AdjustDarkLevels();
    if (!HasModePages()) return;
    SetWindowPixels(left, width);
    SendWindow(GetScanArea(0));
    SendScanCommand(ScanCommand::kScan, 0);
}
