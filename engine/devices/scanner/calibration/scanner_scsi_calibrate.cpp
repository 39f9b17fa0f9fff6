// The calibration before a scan: when it is needed, its steps, and the dark level.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/statistics/stat_line_variance.h"

namespace {

// Below this resolution the T70's white changes with the focus.
constexpr float kSteadyT70Resolution = 3000;

}  // namespace

std::int32_t CScannerSCSI::GetDarkLineCount() const {
    const std::int32_t chosen = GetDebugValue(DebugValue::kDarkLineCount);
    return chosen != 0 ? chosen : m_lineDelay;
}

std::int32_t CScannerSCSI::GetWhiteLineCount() const {
    const std::int32_t chosen = GetDebugValue(DebugValue::kWhiteLineCount);
    return chosen != 0 ? chosen : IsReflectiveHolder() && !m_isReflective ? 100 : 50;
}

// --- Reusing the last calibration ---

bool CScannerSCSI::TakesWhiteEveryScan() const {
    return HasModePages() &&
           (IsReflectiveHolder() || (m_model == kScannerT70 && m_opticResolution < kSteadyT70Resolution));
}

// When it is, the scanner gets the exposure back that it was made with.
bool CScannerSCSI::IsCalibrationValid() {
    if (!HasModePages() || m_calibrationMode || m_isReflective) return false;
    if (m_model == kScannerT70 && m_opticResolution < kSteadyT70Resolution) return false;
    if (!m_shading.IsValidFor(GetShadingConditions()) || m_light.integrationTime == 0 ||
        GetDebugValue(DebugValue::kCalibrationReuse) == 2)
        return false;

    m_scanIntegration = WithAdaptiveLight(m_light.integrationTime);
    if (ReadIntegrationTime(true) != m_scanIntegration) ProgramScanWindow(m_scanIntegration);
    return true;
}

ShadingConditions CScannerSCSI::GetShadingConditions() const {
    return {.model = m_model,
            .take = m_window.GetTake(),
            .opticResolution = m_opticResolution,
            .onFlatbed = IsReflectiveHolder(),
            .adaptiveLight = m_model == kScannerTQ ? std::uint8_t{0} : Describe().GetAdaptiveLight()};
}

// What was measured while something failed must not serve later scans.
void CScannerSCSI::RecordLightConditions(std::int32_t take, std::int32_t integrationTime) {
    if (m_link.IsStopped() || m_link.HasFailed()) {
        m_light = {};
        return;
    }
    m_light.model = m_model;
    m_light.take = take;
    m_light.opticResolution = m_opticResolution;
    m_light.integrationTime = integrationTime;
}

// --- The steps ---

// The newer scanners calibrate the whole sensor, so that the result serves other crops too. The older ones
// send the dark and white lines of the scan's own window before its picture.
ScanStatus CScannerSCSI::Calibrate() {
    m_shading.Invalidate();
    m_scanIntegration = 0;
    const CSensorWindow scanWindow = m_window;
    if (!HasModePages()) return CalibrateWindow(scanWindow);

    m_window.Widen();
    ProgramScanWindow();
    const ScanStatus status = CalibrateWindow(scanWindow);
    m_window = scanWindow;
    if (status == ScanStatus::kOK) ProgramScanWindow(m_scanIntegration);
    return status;
}

ScanStatus CScannerSCSI::CalibrateWindow(const CSensorWindow& scanWindow) {
    if (const ScanStatus status = PrepareStoredWhite(); status != ScanStatus::kOK) return status;
    RestartDriftMonitor();
    m_shading.ClearDarkSums();
    if (!HasModePages()) MeasureDarkLines();
    m_link.WaitUntilReady();
    if (m_link.IsStopped()) return ScanStatus::kCancelled;

    if (m_isReflective) {
        // The lamp for prints has just been switched on.
        m_link.Delay(150);
    } else if (HasModePages()) {
        SetWhiteExposure();
        if (!FocusDuringCalibration(scanWindow)) return ScanStatus::kCancelled;
    }
    RunWhitePass();
    m_link.WaitUntilReady();
    if (m_link.HasFailed() || m_link.IsStopped()) {
        // The white may have been seen in the dark, and the holder's code would be looked for with it.
        m_light = {};
        return ScanStatus::kCancelled;
    }

    if (HasModePages()) RunDarkPass();
    AdjustDarkLevels();
    if (m_link.HasFailed() || m_link.IsStopped()) return ScanStatus::kCancelled;
    // A print's gains come from its table, and serve no film.
    if (!m_isReflective) m_shading.SetValidFor(GetShadingConditions());
    return ScanStatus::kOK;
}

ScanStatus CScannerSCSI::PrepareStoredWhite() {
    if (!m_isReflective) return ScanStatus::kOK;
    const FrameId frameId = Describe().GetFrame();
    const std::int32_t exposure = GetWhiteWindowIntegration(frameId);
    if (!LoadWhiteTables(ChooseWhiteSet(frameId))) {
        return NeedsStoredWhite() ? ScanStatus::kNoWhiteCalibration : ScanStatus::kOK;
    }
    // The older flatbeds' lamp value has only now been read, with the tables.
    if (GetWhiteWindowIntegration(frameId) != exposure) ProgramScanWindow();
    return m_whiteTables.GetVersion() == CWhiteTables::kVersionOnTheFly && m_model == kScannerT55
               ? WhiteOnFly()
               : ScanStatus::kOK;
}

void CScannerSCSI::RestartDriftMonitor() {
    if (m_window.FollowsDrift()) m_shading.StartDriftMonitor();
}

// The scanner finds its exposure in the empty light path.
void CScannerSCSI::SetWhiteExposure() {
    SetScannerMode(kModeWhiteCalibration, kTrimAll);
    m_scanIntegration = LimitIntegrationTime();
    if (m_scanIntegration > 0) ProgramScanWindow(m_scanIntegration);
}

// 0 when the scanner's own choice is fine.
std::int32_t CScannerSCSI::LimitIntegrationTime() {
    const std::int32_t take = m_window.GetTake();
    const std::int32_t time = ReadIntegrationTime(true);
    const std::int32_t longest = (m_model == kScannerT20               ? 90000
                                  : IsModel({kScannerT70, kScannerTQ}) ? 12000
                                                                       : 25000) /
                                 take;
    const std::int32_t shortest = (m_model == kScannerT20 ? 50000 : 0) / take;
    if (time < shortest || time > longest) return std::clamp(time, shortest, longest);
    if (m_model != kScannerT55 || !IsReflectiveHolder()) return 0;

    // The flatbed's carriage resonates at some speeds, in millimetres a second, and is run faster than those.
    const double speed = 1000000 / (m_opticResolution / take / 25.4 * m_window.GetLineFactor() * time);
    if (speed > 10 && speed < 16) return SaturateToInt(time * speed / 16);
    return speed > 25 && speed < 32 ? SaturateToInt(time * speed / 32) : 0;
}

// Where the white depends on the focus, the focus comes first. False when stopped.
bool CScannerSCSI::FocusDuringCalibration(const CSensorWindow& scanWindow) {
    if (!Describe().GetAutoFocus() || m_noOffsets || !TakesWhiteEveryScan() || m_calibrationMode) return true;
    const CSensorWindow wholeWindow = std::exchange(m_window, scanWindow);
    const bool isDone = Focus();
    m_window = wholeWindow;
    ProgramScanWindow(m_scanIntegration);
    SetScannerMode(kModeWhiteCalibration, kTrimAll);
    return isDone;
}

void CScannerSCSI::RunWhitePass() {
    if (!HasModePages()) {
        m_link.Delay(45);
        MeasureWhite();
        m_link.Delay(45);
    } else if (IsReflectiveHolder()) {
        ScanWindow strip = GetScanArea(m_scanIntegration);
        strip.purpose = WindowPurpose::kWhiteLines;
        strip.top = 0;
        strip.length = GetWhiteLineCount();
        SendWindow(strip);
        SendScanCommand(ScanCommand::kScan, 1);
        MeasureWhite();
        StopScanMotion();
        ProgramScanWindow(m_scanIntegration);
    } else {
        MeasureWhite();
    }
}

// A dark level that stays bad is worth a message, but the scan goes on.
void CScannerSCSI::RunDarkPass() {
    SetScannerMode(kModeBlackCalibration, kTrimExposure);
    DarkResult result = MeasureDarkWithAdaptiveLight();
    if (result != DarkResult::kGood) {
        // Light gets in when the drum has lost its position.
        if (result == DarkResult::kTooHigh)
            WriteParameter(0, MotorOperation::kReference, ScannerMotor::kPosition);
        SetScannerMode(kModeBlackCalibration, kTrimAll);
        m_link.GetProgress().SetTitle("*");
        result = MeasureDarkWithAdaptiveLight();
    }
    if (result == DarkResult::kTooHigh) ShowMessageText("Dark calibration values too high!");
    if (result == DarkResult::kTooLow && IsServiceMode()) ShowMessageText("Dark calibration values too low!");

    const std::int32_t time = ReadIntegrationTime(true);
    if (Describe().GetAdaptiveLight() != 0) m_scanIntegration = WithAdaptiveLight(time);
}

// For the service scans, whose window has been sent.
void CScannerSCSI::MeasureDarkAndWhite() {
    m_shading.ClearDarkSums();
    if (HasModePages()) {
        SetScannerMode(kModeWhiteCalibration, kTrimOffsets);
        MeasureWhite();
        SetScannerMode(kModeBlackCalibration);
        MeasureDarkLines();
        // The white lines came first. Their dark level would show as faults of the sensor.
        RemoveDark(GetRawGains(), m_shading.GetDarkLevels(), GetWhiteTarget());
        ReadIntegrationTime(true);
    } else {
        MeasureDarkLines();
        m_link.Delay(150);
        MeasureWhite();
    }
}

// --- The dark level ---

// Dense film gets more light than the empty light path can take.
std::int32_t CScannerSCSI::WithAdaptiveLight(std::int32_t time) const {
    return time * (Describe().GetAdaptiveLight() + 100) / 100;
}

CScannerSCSI::DarkResult CScannerSCSI::MeasureDarkWithAdaptiveLight() {
    if (Describe().GetAdaptiveLight() == 0) return MeasureDarkLines();
    const std::int32_t time = ReadIntegrationTime(true);
    ProgramScanWindow(WithAdaptiveLight(time));
    const DarkResult result = MeasureDarkLines();
    ProgramScanWindow(time);
    return result;
}

CScannerSCSI::DarkResult CScannerSCSI::MeasureDarkLines() {
    const std::uint16_t debugChoice = GetDebugValue(DebugValue::kDarkPass);
    const bool switchesLight = HasModePages() && debugChoice == 3;
    if (switchesLight) (void)m_link.Send({kHwiLightSet, 0, 0, 1});

    m_shading.ClearDarkSums();
    const std::span<std::int32_t> dark = m_shading.GetDarkLevels().first(m_window.GetRawSamples());
    CStatLineVariance variance(m_window.GetRawSamples(), 1, 10);
    variance.Begin();
    const std::int32_t lineCount = GetDarkLineCount();
    std::int32_t linesAdded = 0;
    // The first and the last lines may hold some light.
    const bool isWhole = ReadRawLines(lineCount, [&](std::int32_t number, Samples line) {
        if (number == lineCount - 4 && !HasModePages()) m_link.Delay(30);
        if (number < 6 || number > lineCount - 5) return;
        DarkMonitor(line);
        std::ranges::transform(dark, line, dark.begin(), std::plus());
        variance.AddLine(line.data());
        ++linesAdded;
    });
    if (switchesLight) (void)m_link.Send({kHwiLightSet});
    if (linesAdded == 0) return DarkResult::kGood;
    for (std::int32_t& level : dark) {
        level /= linesAdded;
    }
    if (!isWhole) return DarkResult::kGood;

    variance.End();
    const std::vector<double>& variances = variance.GetVariances();
    const double meanVariance = std::accumulate(variances.begin(), variances.end(), 0.0) / variances.size();
    m_darkNoise = static_cast<float>(std::sqrt(std::max(meanVariance, 0.0)));
    if (debugChoice == 2) DumpPixels(OpenDebugFile("DarkCal"), dark);

    if (!HasModePages()) return DarkResult::kGood;
    const auto [lowest, highest] = std::ranges::minmax(dark.subspan(3 * m_window.GetRawLeftSkip()));
    return lowest < 3 ? DarkResult::kTooLow : highest > 800 ? DarkResult::kTooHigh : DarkResult::kGood;
}

// The pixels of the raw line that the lamp reaches: it is 11.5 cm long.
std::pair<std::int32_t, std::int32_t> CScannerSCSI::GetLitSpan() {
    constexpr double lampLength = 11.5;
    const double width = GetMaxWidth();
    const bool isTooWide = !m_isReflective && m_formatKind == 0 && width > lampLength;
    const std::int32_t unlit =
        isTooWide ? SaturateToInt(GetSensor().pixels * (1 - lampLength / width) / (2 * m_window.GetTake()))
                  : 0;
    const std::int32_t masked = m_window.GetEdgeMargin();
    // Never a masked pixel: it sees no white, and its huge gain would swamp the mean.
    std::int32_t first = std::max(
        {unlit + masked - m_window.GetLeft() - m_window.GetRawLeftSkip(), masked - m_window.GetLeft(), 0});
    std::int32_t end =
        std::min(m_window.GetRawPixels(), m_window.GetWholePixels() + masked - unlit - m_window.GetLeft());
    if (m_light.rightEdge > 0) {
        first = std::max(first, m_light.leftEdge);
        end = std::min(end, m_light.rightEdge);
    }
    return {first, end};
}

// Leaves a little of the dark level in the picture, equally much in every column after its gain, so that the
// noise around black is not clipped.
void CScannerSCSI::AdjustDarkLevels() {
    const std::span<std::int32_t> dark = m_shading.GetDarkLevels().first(m_window.GetRawSamples());
    const std::span<float> gains = GetRawGains();
    const auto [first, end] = GetLitSpan();
    const std::array<double, 3> darkMeans = GetColourMeans(dark, first, end);
    const std::array<double, 3> gainMeans = GetColourMeans(gains, first, end);
    const double darkMean = (darkMeans[0] + darkMeans[1] + darkMeans[2]) / 3;

    double pedestal = 12000 * 35;
    if (!HasModePages()) {
        const double usualGain = (gainMeans[0] + gainMeans[1] + gainMeans[2]) / 3 - darkMean +
                                 12000.0 / std::max(3 * (end - first), 1);
        pedestal = usualGain * std::min(m_darkNoise, 10.0f) * (m_isReflective ? 5 : 10);
    } else if (!m_isReflective) {
        m_light.darkMean = SaturateToInt(darkMean);
        std::ranges::transform(gainMeans, m_light.gains.begin(),
                               [](double gain) { return static_cast<float>(gain); });
        RecordLightConditions(m_window.GetTake(), ReadIntegrationTime(false));
    }
    std::ranges::transform(dark, gains, dark.begin(), [pedestal](std::int32_t level, float gain) {
        return gain > 0 ? std::clamp(SaturateToInt(level - pedestal / gain), -0xFFFF, 0xFFFF) : level;
    });
}
