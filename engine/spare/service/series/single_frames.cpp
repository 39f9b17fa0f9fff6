// Measurements of one frame each.
#include <cmath>
#include <utility>

#include "engine/spare/service/measuring/column_pattern.h"
#include "engine/spare/service/run/run_helpers.h"

bool CCameraCalibration::ShootBlankFrame(const CalibrationStep& step) {
    return step.Report() && Shoot(CalibrationShot::kBlank, step) && step.Report(1);
}

bool CCameraCalibration::ShootBlackWithoutLightBox(const CalibrationStep& step) {
    // The outcome is kept in a variable so that the setting is put back after a failed shot as
    // well.
    const bool before = std::exchange(m_settings.m_bLightBoxControl, false);
    const bool isShot = Shoot(CalibrationShot::kBlack, step);
    m_settings.m_bLightBoxControl = before;
    return isShot;
}

std::optional<int> CCameraCalibration::MeasureDarkLevel(const CalibrationStep& step) {
    SetCurrentLight({}, 200);
    // The list goes to RegionMean below, so entries from earlier frames have to go first.
    m_defects.ClearDefects();
    if (!Shoot(CalibrationShot::kCurrentLight, step)) return std::nullopt;
    return RegionMean(m_shot, m_layout.active, m_defects);
}

std::optional<int> CCameraCalibration::MeasureFastBlackLevel() {
    if (!Shoot(CalibrationShot::kFastBlack, {})) return std::nullopt;
    return MeanAbovePattern(m_shot, m_layout.GetSensorAreaRect(SensorArea::kDarkRows), m_defects);
}

std::optional<CCameraCalibration::Timing> CCameraCalibration::MeasureTiming(const CalibrationStep& step) {
    // A transfer time of 0 counts as a failure, as the rate below divides by it.
    if (!Shoot(CalibrationShot::kTiming, step) || m_rig.GetTransferTime() == 0) return std::nullopt;
    const std::optional<FlashTiming> flash = FindFlashTiming(m_shot, m_layout.active);
    if (!flash) return std::nullopt;
    // In 64 bits, as the product soon exceeds 32: 30,000,000 samples in a transfer time of 1000
    // give 60,000,000,000 / 1000 = 60,000,000. The result is capped before it becomes an int.
    const std::uint64_t rate = std::uint64_t{2000} * m_layout.SampleCount() / m_rig.GetTransferTime();
    return Timing{static_cast<int>(std::min<std::uint64_t>(rate, INT32_MAX)), *flash};
}

bool CCameraCalibration::RecordTiming(const CalibrationStep& step) {
    // Cleared first, so a failed measurement leaves no timing rather than the previous one.
    m_timing.reset();
    const std::optional<Timing> timing = MeasureTiming(step);
    if (!timing) return false;
    const double start = 1000 * timing->flash.start;
    const double length = 1000 * timing->flash.length;
    m_host.LogLine(StringPrintf(" Data rate            = %d bytes per second", timing->bytesPerSecond));
    m_host.LogLine(StringPrintf(" Timing               = %.1fms %.1fms", start, length));
    // The log shows tenths of a millisecond, the stored values are whole ones: a start of 0.0124
    // is logged as 12.4ms and stored as 12.
    m_timing = {
        timing->bytesPerSecond,
        {static_cast<std::int16_t>(std::lround(start)), static_cast<std::int16_t>(std::lround(length))}};
    return true;
}

bool CCameraCalibration::MeasureColourLevels(LightColour colour, const CalibrationStep& step) {
    if (!ShootLight(m_settings.m_Light[colour], m_nIntegrationTime, step, {.correct = false, .dump = true}))
        return false;
    // Reached only after a successful shot, so a failure leaves the colour's former level in
    // place.
    const PhaseMeans means = RegionPhases(m_shot, m_layout.active);
    m_LightLevel[colour] = ToLevels(means);
    m_blockMap.DrawColorBlockMap(m_shot, means, colour, static_cast<int>(m_fBlockParam));
    return true;
}
