// How the sensor's signal follows rising light.
#include "common/saturate.h"
#include "engine/spare/service/series/series_scope.h"

namespace {

// 95 % of full scale.
constexpr double kHighestShadingLevel = 62258.25;
// The share of progress of one dark or lit frame. MeasureShading uses two shares for its reference
// pair and two for each of ten levels, 990 in all.
constexpr int kShadingShare = 45;

// Skips element 0 and lamps that are off. With no lamp lit it returns 100000, so the result can
// serve as a divisor.
float GetShortestLamp(const LightSetting& light) {
    float shortest = 100000;
    for (const float lamp : std::span(light).subspan(1)) {
        if (lamp > 0) shortest = std::min(shortest, lamp);
    }
    return shortest;
}

// Channels 0 to 3 keep just one lamp, the one numbered channel + 1: channel 1 gives {0, 0, 3, 0,
// 0}. A negative channel keeps all four with their weights.
LightSetting GetLinearityWeights(int channel) {
    LightSetting weights{0, 1, 3, 2, 3};
    for (int lamp = 1; lamp <= 4 && channel >= 0; ++lamp) {
        if (lamp != channel + 1) weights[lamp] = 0;
    }
    return weights;
}

// Near the top of the area, and near its bottom.
std::array<SensorRect, 2> GetShadingBands(const SensorRect& active) {
    // The bands are ten rows high and stay 350 rows from the edges: an area from row 0 to 5000
    // gives rows 350 to 360 and 4640 to 4650. They stay apart only if the area has at least 720
    // rows.
    const SensorRect inner = active.Inset(20, 350);
    return {inner.Rows(inner.top, inner.top + 10), inner.Rows(inner.bottom - 10, inner.bottom)};
}

}  // namespace

// --- Pairs of a dark and a lit frame, with lamps that grow geometrically ---

bool CCameraCalibration::ShootLinearityPair(int number, const LightSetting& light,
                                            const CalibrationStep& step) {
    // Despite its name this only places the pair in the progress; both frames are exposed for
    // m_nIntegrationTime.
    const int time = 1000 + 2000 * number;
    if (!ShootLight({}, m_nIntegrationTime, step.Part((time - 1000) / 70, time / 70)) ||
        !m_host.WriteFile(StringPrintf("black%d", number), {m_shot.Bytes()}))
        return false;
    // The lit frame will overwrite the shot plane, so its dark frame is kept in m_dark, where
    // MeasureLinearity finds it for the means.
    m_dark.CopyFrom(m_shot);
    return ShootLight(light, m_nIntegrationTime, step.Part(time / 35, (time + 1000) / 35)) &&
           m_host.WriteFile(StringPrintf("light%d", number), {m_shot.Bytes()});
}

// Takes pairs at a fixed time and a raised gain while the lamps burn ever longer, and logs the
// four phase means of each pair. It ends after 35 pairs, at the lamp limit, or soon after the
// signal nears full scale.
bool CCameraCalibration::MeasureLinearity(int channel, const CalibrationStep& step,
                                          const CCameraBackParams& params) {
    constexpr int mostSteps = 35;
    const CSeriesScope scope(*this, "Linearity", "Linearity done");
    m_nIntegrationTime = 1100;
    AdcRegisters codes = params.EncodeGainOffset(params.DecodeGainOffset());
    codes.gain += 85;
    if (!WriteAdcGainOffset(*m_camera.GetProtocol(), codes)) return false;

    for (int number = 0, level = 0, end = mostSteps; number < end; ++number) {
        // Grows by a quarter, but by at least 1 because the integer division would otherwise stand
        // still: 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 15 and so on.
        level = std::max(level * 5 / 4, level + 1);
        const LightSetting light = GetLinearityWeights(channel) * level;
        if (!ShootLinearityPair(number, light, step)) return false;
        const PhaseMeans means = RegionMeanFiltered(m_shot, m_layout.active, m_dark);
        m_host.LogInt(number);
        m_host.LogNumbers(std::span(light).subspan(1, 4));
        m_host.LogNumbers(means, true);
        // Keeps the longest lamp from growing much further against the integration time of 1100.
        if (GetLongest(light) >= 1000) break;
        // One more pair follows the first bright one: at number 20 the end becomes 22. The minimum
        // keeps later bright pairs from moving the end again.
        if (std::ranges::max(means) > 55000) end = std::min(end, number + 2);
    }
    return step.Report(1);
}

// --- Frames whose light rises in equal steps ---

struct CCameraCalibration::LightRamp {
    // Where the phase means are taken that decide on acceptance and on the end of the ramp.
    SensorRect region;
    // The steps count from 1.
    std::function<LightSetting(int number)> lightOf;
    // Whether a step's mean continues the line. A lamp that flickered spoils a frame.
    std::function<bool(int number, int mean, int previous)> fits;
    // The ramp ends once the brightest of the four phases reaches this.
    int lastLevel = 0;
    bool logsTransferLoss = false;
};

// Takes frames until one reaches lastLevel. The number rises only when a frame is accepted, so a
// rejected one is taken again with the same light and isn't logged. The first has no predecessor
// and is accepted unchecked.
bool CCameraCalibration::ShootLightRamp(const LightRamp& ramp, const CalibrationStep& step) {
    for (int number = 1, previous = 0;;) {
        const int position = 50 + 12 * number;
        const CalibrationStep part = step.Part(position, position + 12);
        // A kLinearity2 shot takes its lamps from the white setting, so each step must be written
        // there. Callers therefore work from a copy of the light they start with.
        m_settings.m_Light[kWhiteLight] = ramp.lightOf(number);
        if (!part.Report() || !Shoot(CalibrationShot::kLinearity2, part)) return false;
        const PhaseMeans means = RegionPhases(m_shot, ramp.region);
        if (number == 1 || ramp.fits(number, MeanOf(means), previous)) {
            m_host.LogInt(number++);
            m_host.LogNumbers(means, !ramp.logsTransferLoss);
            if (ramp.logsTransferLoss)
                m_host.LogDouble(1e6 * MeasureTransferLoss(m_shot, m_layout.active), true);
            previous = MeanOf(means);
        }
        // Also checked for a rejected frame, so one that is bright enough ends the ramp without
        // being logged.
        if (std::ranges::max(means) >= ramp.lastLevel) return true;
    }
}

// Two frames tell how long the lamps will have to burn at the end of the series.
bool CCameraCalibration::FitLinearityTime(const CalibrationStep& step, const SensorRect& region) {
    // A reference: the doubled light of the second frame stays in the settings on return.
    LightSetting& white = m_settings.m_Light[kWhiteLight];
    const float longest = GetLongest(white);
    std::array<int, 2> levels{};
    for (int i = 0; i < 2; ++i) {
        const CalibrationStep part = i == 0 ? step.Part(5, 25) : step.Part(25, 50);
        if (i == 1) white = ScaleWithoutDelay(white, 2);
        if (!part.Report() || !Shoot(CalibrationShot::kLinearity2, part)) return false;
        levels[i] = RegionMean(m_shot, region, m_defects);
    }
    // Without a difference there is no slope, and the next line would divide by zero.
    if (levels[0] == levels[1]) return false;
    // Extends the line through both levels to 20000, with double room for the lamps. For a longest
    // lamp of 10 and levels 1000 and 2000, it gives 2 * 10 * 19000 / 1000 + 100 = 480.
    m_nIntegrationTime = SaturateToInt(2.0 * longest * (20000 - levels[0]) / (levels[1] - levels[0]) + 100);
    return true;
}

bool CCameraCalibration::MeasureLinearity2(const CalibrationStep& step, const SensorRect& region) {
    const CSeriesScope scope(*this, "Linearity2", "Linearity done");
    // Must be copied before FitLinearityTime and the ramp, which both overwrite the setting.
    const LightSetting white = m_settings.m_Light[kWhiteLight];
    // The unit of the steps: each adds 1 to the shortest lamp and the others in proportion. With a
    // shortest lamp of 5, step 1 scales by 6 / 5, so a lamp of 20 becomes 24.
    const double shortest = GetShortestLamp(white);
    return FitLinearityTime(step, region) &&
           ShootLightRamp(
               {.region = region,
                .lightOf =
                    [&](int number) { return ScaleWithoutDelay(white, (number + shortest) / shortest); },
                .fits = [](int, int mean,
                           int previous) { return mean >= previous + 150 && mean <= previous + 750; },
                .lastLevel = 20000},
               step);
}

// Each step adds that fraction of the light.
bool CCameraCalibration::ShootProportionalRamp(const LightSetting& light, double fraction,
                                               const SensorRect& region, bool logsLoss,
                                               const CalibrationStep& step) {
    // The mean should grow as number / (number - 1), give or take half a step. At step 5 after a
    // mean of 8000, 10000 is ideal and 9000 to 11000 is accepted. The ramp calls this from step 2
    // on, so the divisor isn't zero.
    const auto fits = [](int number, int mean, int previous) {
        return mean >= previous * (number - 0.5) / (number - 1) &&
               mean <= previous * (number + 0.5) / (number - 1);
    };
    // Leaves room for lamps up to 2.5 times the given light; a longest lamp of 40 gives 110.
    m_nIntegrationTime = SaturateToInt(GetLongest(light) * 2.5 + 10);
    return ShootLightRamp({region, [=](int number) { return ScaleWithoutDelay(light, number * fraction); },
                           fits, 65000, logsLoss},
                          step);
}

bool CCameraCalibration::MeasureLinearity3(const CalibrationStep& step, const SensorRect& region) {
    const CSeriesScope scope(*this, "Linearity3", "Linearity done");
    return ShootProportionalRamp(m_settings.m_Light[kWhiteLight], 0.05, region, false, step);
}

// The ramp starts from the red light but sends it through the white setting, the one that its kind
// of shot reads.
bool CCameraCalibration::MeasureLinearityCte(const CalibrationStep& step) {
    const CSeriesScope scope(*this, "LinearityCTE", "LinearityCTE done");
    return ShootProportionalRamp(m_settings.m_Light[kRedLight], 0.1, m_layout.active, true, step);
}

// --- The top of the sensor beside its bottom, at ten levels ---

bool CCameraCalibration::ShootShadingLevel(int level, const LightSetting& light,
                                           const CalibrationStep& step) {
    const auto [upper, lower] = GetShadingBands(m_layout.active);
    const auto meanOf = [&](const SensorRect& band) { return RegionMean(m_shot, band, m_defects); };
    // The time follows the lamps of this level, so every level needs a dark frame of its own.
    m_nIntegrationTime = SaturateToInt(GetLongest(light) + m_settings.m_fIntegrationMargin);
    if (!ShootLight({}, m_nIntegrationTime, step.Part(0, kShadingShare))) return false;
    const std::array dark{meanOf(upper), meanOf(lower)};
    std::uint16_t signal = 0;
    // Repeats the lit frame up to three times until the lower band lies within 10 % of its target.
    // For level 5 the target is about 31129, and 28017 to 34242 is accepted. After the third miss
    // the last values are logged all the same.
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (!ShootLight(light, m_nIntegrationTime, step.Part(kShadingShare, kShadingShare))) return false;
        signal = static_cast<std::uint16_t>(meanOf(lower) - dark[1]);
        if (signal > 0.09 * level * kHighestShadingLevel && signal < 0.11 * level * kHighestShadingLevel)
            break;
    }
    m_host.LogNumbers(std::array<int, 3>{level, static_cast<std::uint16_t>(meanOf(upper) - dark[0]), signal},
                      true);
    return true;
}

// A dark and a lit reference frame tell how much signal the white light gives in the lower band.
// From that, the light for each tenth of kHighestShadingLevel is calculated.
bool CCameraCalibration::MeasureShading(const CalibrationStep& step) {
    const CSeriesScope scope(*this, "Measure shading", "Measure shading done");
    const LightSetting white = ScaleWithoutDelay(m_settings.m_Light[kWhiteLight], 1);
    const SensorRect lower = GetShadingBands(m_layout.active)[1];
    CalibrationStep rest = step;
    m_nIntegrationTime = SaturateToInt(GetLongest(white) + m_settings.m_fIntegrationMargin);
    if (!ShootLight({}, m_nIntegrationTime, rest.Take(kShadingShare))) return false;
    const int dark = RegionMean(m_shot, lower, m_defects);
    if (!ShootLight(white, m_nIntegrationTime, rest.Take(kShadingShare))) return false;
    const int signal = RegionMean(m_shot, lower, m_defects) - dark;
    // The signal is the divisor for all ten levels, so it must be positive.
    if (signal <= 0) return false;
    for (int level = 1; level <= 10; ++level) {
        // Assumes that signal is proportional to light. With a reference signal of 12000, level 5
        // scales the lamps by 5 * 62258.25 / 12000 * 0.1, about 2.59.
        if (!ShootShadingLevel(level, white * (level * kHighestShadingLevel / signal * 0.1),
                               rest.Take(2 * kShadingShare)))
            return false;
    }
    return true;
}
