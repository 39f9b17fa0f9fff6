// Brings the back's converter and the light box's lamps into range.
#include <utility>

#include "engine/spare/service/run/run_helpers.h"

namespace {

// The level sought by SearchBankOffset() and SearchOffset(), and the black that AdjustAdcGain()
// takes off; SearchEditionOffset() has a target of its own.
constexpr int kWantedBlack = 1100;
// Above it, light gets into a dark frame.
constexpr int kLeakLevel = 6000;
// Below it the level is cut off, and says nothing about how far to go.
constexpr int kClippedLevel = 400;

// The curves of an earlier calibration must not bend what is measured.
class CWithoutCurves {
public:
    // m_before is true just when the preferences exist and the curves were on, so the destructor
    // neither follows a null pointer nor turns on curves that were off.
    CWithoutCurves()
        : m_before(gCameraPreferences && std::exchange(gCameraPreferences->m_bUseCalibrationCurves, false)) {}
    ~CWithoutCurves() {
        if (m_before) gCameraPreferences->m_bUseCalibrationCurves = true;
    }

private:
    bool m_before;
};

}  // namespace

// The searches return false when the back fails.
struct CCameraCalibration::OffsetSearch {
    CCameraBackParams& params;
    const CalibrationStep& step;
    AdcSetting setting;
    int tries = 0;
    // Stays false when a search gives up on a level it can't reach. That is no failure of the
    // back, so the search still returns true, and AdjustAdcOffset() needs both.
    bool isFound = false;
};

// Leaves the mean of an unlit shot, without the defects, in m_nBlackLevel, where the searches and
// IsAdcSettingValid() read it.
bool CCameraCalibration::MeasureBlackLevel(int integrationTime, const CalibrationStep& step) {
    if (!ShootLight({}, integrationTime, step)) return false;
    m_nBlackLevel = RegionMean(m_shot, m_layout.active, m_defects);
    m_host.LogLine((Is(BackType::kEdition) ? StringPrintf("OffsetValue = %d ", m_adcCodes.offset) : "") +
                   StringPrintf("level = %d", m_nBlackLevel));
    return true;
}

bool CCameraCalibration::WriteAdcSetting(OffsetSearch& search) {
    // The codes are kept before they are written, so after a failed write m_adcCodes holds what
    // was meant, not what the back took.
    m_adcCodes = search.params.SetGainOffset(search.setting);
    return WriteAdcGainOffset(*m_camera.GetProtocol(), m_adcCodes);
}

bool CCameraCalibration::SearchBankOffset(OffsetSearch& search) {
    const double voltsPerCount = m_camera.GetProtocol()->GetLevelScale();
    for (; search.tries < 5; ++search.tries) {
        if (!MeasureBlackLevel(180, search.step)) return false;
        // The tolerance is a voltage turned into counts, so it follows the scale of the back.
        search.isFound = std::abs(m_nBlackLevel - kWantedBlack) < static_cast<int>(0.002 / voltsPerCount);
        // Giving up: light is leaking in, or the level is still cut off though the offset code is
        // already at 300 or more.
        if (search.isFound || m_nBlackLevel > kLeakLevel ||
            (m_nBlackLevel < kClippedLevel && m_adcCodes.offset >= 300))
            break;
        // A level that is cut off gives no distance, so the offset goes up by a fixed 100.
        // Otherwise the error sets the step: at 0.0001 volts per count, a level of 980 lacks 120
        // counts, which makes a change of about 10.
        const double change =
            m_nBlackLevel < kClippedLevel ? 100 : (kWantedBlack - m_nBlackLevel) * voltsPerCount / 0.0012;
        search.setting.offset = std::clamp(search.setting.offset + change, -300.0, 300.0);
        if (!WriteAdcSetting(search)) return false;
    }
    return true;
}

// The secant method.
bool CCameraCalibration::SearchEditionOffset(OffsetSearch& search) {
    constexpr int wanted = 1000;
    search.setting = {2.8, 30};
    double codesPerCount = 0.08;
    double& offset = search.setting.offset;
    for (double lastOffset = offset; search.tries < 7; ++search.tries) {
        const int lastLevel = m_nBlackLevel;
        if (!WriteAdcSetting(search) || !MeasureBlackLevel(200, search.step)) return false;
        // The slope is taken from the last two shots, but a flat, falling or very small one is
        // refused and the former kept. In the first pass the offset hasn't moved, so 0.08 stays.
        // Example: offset 30 gives 500, and 500 * 0.08 leads to 70; if that gives 900, the slope
        // becomes 40 / 400 = 0.1, and the next offset is 80.
        if (m_nBlackLevel != lastLevel && (offset - lastOffset) / (m_nBlackLevel - lastLevel) > 0.01)
            codesPerCount = (offset - lastOffset) / (m_nBlackLevel - lastLevel);
        const int error = wanted - m_nBlackLevel;
        search.isFound = std::abs(error) < 50;
        if (search.isFound || m_nBlackLevel > kLeakLevel ||
            (m_nBlackLevel < kClippedLevel && m_adcCodes.offset >= 255))
            break;
        lastOffset = std::exchange(offset, std::clamp(offset + error * codesPerCount, 0.0, 255.0));
        // When the new offset encodes to the codes already in use, another shot would show the
        // same setting again. The level is then accepted with twice the tolerance.
        search.isFound =
            search.params.EncodeGainOffset(search.setting) == m_adcCodes && std::abs(error) < 100;
        if (search.isFound) break;
    }
    return true;
}

// Measures first and corrects afterwards. For a bank back that SearchBankOffset() has already
// brought near, isFound is set on entry, so the loop runs once: one shot and at most one
// correction.
bool CCameraCalibration::SearchOffset(OffsetSearch& search) {
    constexpr double usualSlope = 22.5;
    struct Try {
        // Starting at the wanted level makes the product of the errors 0 while an entry is unused,
        // so it can't pass for one side of a bracket.
        int level = kWantedBlack;
        AdcRegisters codes;
    };
    std::array<Try, 2> lastTwo;
    double& offset = search.setting.offset;
    double lastOffset = offset;
    int own = 0;
    do {
        const int lastLevel = m_nBlackLevel;
        if (!MeasureBlackLevel(200, search.step)) return false;
        lastTwo[own++ % 2] = {m_nBlackLevel, m_adcCodes};
        const int error = kWantedBlack - m_nBlackLevel;
        if (std::abs(error) <= 35) search.isFound = true;
        if (std::abs(error) <= 35 || m_nBlackLevel > kLeakLevel) return true;

        // A level of 0 is cut off and an unmoved offset would divide by 0; in both cases the usual
        // slope is used.
        const bool hasSlope = m_nBlackLevel != 0 && lastLevel != 0 && offset != lastOffset;
        // Averaging with the usual slope damps a noisy measurement. A level of 1010 lacks 90, and
        // 90 / 22.5 moves the offset by 4. If that gives 1050, the measured slope is 10, the one
        // used 16.25, and the next step about 3.1.
        const double slope =
            hasSlope ? ((m_nBlackLevel - lastLevel) / (offset - lastOffset) + usualSlope) / 2 : usualSlope;
        lastOffset = std::exchange(offset, offset + error / (slope != 0 ? slope : usualSlope));
        AdcRegisters codes = search.params.SetGainOffset(search.setting);
        // A correction too small to change the code would repeat the last shot, so the code is
        // moved by one. Bit 0x80 reverses the direction: for a level that is too low, 0x05 becomes
        // 0x06, but 0x85 becomes 0x84.
        if (codes.offset == m_adcCodes.offset) codes.offset += (error > 0) == !(codes.offset & 0x80) ? 1 : -1;
        SetAdcCodes(codes);
    } while (!search.isFound && ++search.tries < 5);
    if (search.isFound || search.tries != 5) return true;

    // No code hits the level: the better of the two around it.
    if ((lastTwo[0].level - kWantedBlack) * std::int64_t{lastTwo[1].level - kWantedBlack} < 0) {
        // Errors of opposite sign mean the target lies between the last two tries. With 1060 and
        // 1150 the errors are -40 and 50, so 1060 wins.
        const Try& best = *std::ranges::min_element(
            lastTwo, {}, [](const Try& one) { return std::abs(one.level - kWantedBlack); });
        SetAdcCodes(best.codes);
        // No new shot is taken, so the level must be put back to the one that belongs to the
        // restored codes.
        m_nBlackLevel = best.level;
        search.isFound = best.level >= 1026 && best.level <= 1175;
    }
    search.isFound = search.isFound || IsAdcSettingValid();
    return true;
}

bool CCameraCalibration::IsAdcSettingValid() const {
    const bool isAtEndOfRange =
        m_adcCodes.offset >= 1024 || m_adcCodes.offset == 0x3FF || m_adcCodes.offset == 0x17F;
    // The last resort of SearchOffset(): a wider band around the target, but, except for a bank
    // back, not with a code at the end of its range, where nothing is left to adjust.
    return m_nBlackLevel > 1000 && m_nBlackLevel < 1200 && (Is(BackType::kBank) || !isAtEndOfRange);
}

bool CCameraCalibration::AdjustAdcOffset(const CalibrationStep& step, CCameraBackParams& params) {
    OffsetSearch search{params, step, params.DecodeGainOffset()};
    // An old back's parameters don't follow the adjustment.
    if (Is(BackType::kOld)) search.setting = CCameraBackParams{params.model, m_adcCodes}.DecodeGainOffset();
    m_adcCodes = params.EncodeGainOffset(search.setting);
    // An edition back has its own search. A bank back goes through the coarse search and then the
    // common one; the others go straight to the common one.
    const bool works = Is(BackType::kEdition)
                           ? SearchEditionOffset(search)
                           : (!Is(BackType::kBank) || SearchBankOffset(search)) && SearchOffset(search);
    m_host.LogLine(StringPrintf("Adjust ADC Offset   = %.1f mV (%d) %d level %d times", search.setting.offset,
                                m_adcCodes.offset, m_nBlackLevel, search.tries));
    return works && search.isFound;
}

bool CCameraCalibration::AdjustAdcGain(const CalibrationStep& step, CCameraBackParams& params) {
    SetLightPreset(LightPreset::kAdcGain);
    if (!Shoot(CalibrationShot::kCurrentLight, step)) return false;
    double signal = 0;
    if (Is(BackType::kEdition)) {
        signal = MeanOf(RegionMeanFiltered(m_shot, m_layout.active)) / 42000.0;
    } else {
        constexpr double weights[] = {0.29, 0.295, 0.295, 0.12};
        const PhaseMeans means = RegionPhases(m_shot, m_layout.active);
        // The signal is a fraction of the wanted one, and the weights add up to 1. All phases at
        // 7630 give 1 and leave the gain alone; all at 4365 give 0.5 and double it.
        for (int phase = 0; phase < 4; ++phase)
            signal += weights[phase] * std::max(means[phase] - kWantedBlack, 0) / 6530;
    }
    // No light above the black level gives no gain to compute, and 0 would be divided by.
    if (signal <= 0) return false;
    AdcSetting setting = CCameraBackParams{params.model, m_adcCodes}.DecodeGainOffset();
    setting.gain /= signal;
    m_adcCodes = params.SetGainOffset(setting);
    m_host.LogLine(StringPrintf("Adjust ADC Gain   = %.2f (%d)", setting.gain, m_adcCodes.gain));
    // An old back's code at either end of the range means the wanted gain may lie beyond it.
    return !Is(BackType::kOld) || (m_adcCodes.gain > 0 && m_adcCodes.gain < 1023);
}

bool CCameraCalibration::MeasureLight(LightColour colour, const CalibrationStep& step) {
    // Holds for the whole function, the shot included, and puts the curves back on each return.
    const CWithoutCurves withoutCurves;
    if (!ShootLight(m_settings.m_Light[colour], m_nIntegrationTime, step, {.correct = true, .dump = false}))
        return false;
    PhaseMeans means{};
    m_blockMap.BlockPhaseMeans(m_shot, m_defects, means);
    m_LightLevel[colour] = ToLevels(means);
    m_host.LogLine("Adjust Light Level   = " + FormatLevels(m_LightLevel[colour]) + " W");
    return true;
}

bool CCameraCalibration::AdjustLight(bool withDark, std::span<const LightColour> lights,
                                     const CalibrationStep& step) {
    CalibrationStep rest = step;
    const CalibrationStep firstHalf = rest.Take(step.GetSpan() / 2);
    if (!step.Title("Adjust light") || (withDark && !ShootLight({}, m_nIntegrationTime, firstHalf)))
        return false;
    for (const LightColour colour : lights) {
        if (!MeasureLight(colour, rest)) return false;
        // White is measured but not adjusted. Lamps count red from 1 and levels from 0, hence
        // colour - 1. A lamp below 0.7 in its own colour stays as it is.
        if (colour == kWhiteLight || m_LightLevel[colour][colour - 1] < 0.7) continue;
        // Aims at 0.35, supposing that the level follows the lamp: 0.8 scales the lamp by 0.4375.
        // The second measurement checks the result, since the lamp may not follow.
        m_settings.m_Light[colour][colour] *= static_cast<float>(0.35 / m_LightLevel[colour][colour - 1]);
        LightLevels lowest{};
        LightLevels highest{0.5, 0.5, 0.5};
        lowest[colour - 1] = 0.05;
        highest[colour - 1] = 0.7;
        if (!MeasureLight(colour, rest) || !IsPatchInRange(m_LightLevel[colour], lowest, highest))
            return false;
    }
    return true;
}

bool CCameraCalibration::CalibrateLightBox(const CalibrationStep& step) {
    // The grid and the flat both come from the model, so a change of the model needs another call.
    m_lightGrid.emplace(m_settings.m_LightModel, m_layout.width, m_layout.height, m_layout.pixelPitch);
    return ComputeLightBoxFlat(m_settings.m_LightModel, *m_lightGrid, m_flat, step);
}

bool CCameraCalibration::MeasureLightBoxTilt(const CalibrationStep& step) {
    const CWithoutCurves withoutCurves;
    // Four equal parts: the flat, the dark shot and the two orientations.
    const int share = step.GetSpan() / 4;
    CalibrationStep rest = step;
    // The flat must be computed without slopes, or the frames would show just what the old slopes
    // had left over. If a later step fails, the slopes stay 0.
    m_settings.m_LightModel.m_fLightSlopes = {};
    SetCurrentLight({}, 100);
    if (!CalibrateLightBox(rest.Take(share)) || !Shoot(CalibrationShot::kCurrentLight, rest.Take(share)))
        return false;
    m_dark.CopyFrom(m_shot);
    std::array<EdgeRatios, 2> orientations;
    for (EdgeRatios& ratios : orientations) {
        SetLightPreset(LightPreset::kWhite);
        // Asked before each of the two shots, so the back ends up the way it lay at the start.
        if (!step.Instruct("Please rotate back 180°") ||
            !Shoot(CalibrationShot::kCurrentLight, rest.Take(share), {.correct = true, .dump = false}))
            return false;
        ratios = MeasureEdgeRatios(m_shot, m_layout.active);
    }
    m_settings.m_LightModel.m_fLightSlopes = ComputeLightSlopes(orientations[0], orientations[1]);
    return true;
}
