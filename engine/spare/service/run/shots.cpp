// The kinds of shot, and the correction of a light frame.
#include "engine/rawprocessing/dump_file.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/spare/service/measuring/frame_correction.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// What MakeOrder hands to Shoot: the log line, the lamps and the exposure. Shoot may still change
// the exposure's time and dump flag, and an empty logLine logs nothing.
struct ShotOrder {
    std::string logLine;
    LightSetting light{};
    Exposure exposure{};
    // Such a light is only sent while the calibration controls the light box.
    bool hasOwnLight = false;
};

std::string DescribeLight(const LightSetting& light, int integrationTime) {
    return StringPrintf("[%.0f %.0f %.0f %.0f] integration time = %d", light[1], light[2], light[3], light[4],
                        integrationTime);
}

// The normal frames come at full time after the fast ones, alternating with frames of time 0. With
// two fast shots, index 3 gets 0, index 4 the black integration time and index 5 gets 0 again.
int GetSummedBlackFrameTime(const CalibrationSettings& settings, int index) {
    return IsSubtractedBlackFrame(index, settings.m_nNumFastBlackShots) ? 0
                                                                        : settings.m_nBlackIntegrationTime;
}

// Turns a kind into its order without touching the hardware. Several kinds take the current light
// and time passed in, others bring lamps from the settings or fixed ones. A kind without a case of
// its own is cast to LightColour, so its number must be a valid index of kLightNames and m_Light.
ShotOrder MakeOrder(CalibrationShot kind, const CalibrationSettings& settings, const LightSetting& light,
                    int time, int index) {
    using enum CalibrationShot;
    // Built before the switch because several kinds share it. All lamps at zero count as a dark
    // shot.
    const std::string usualLine = GetLongest(light) > 0
                                      ? "Shoot light = " + DescribeLight(light, time)
                                      : StringPrintf("Shoot dark integration time = %d", time);
    switch (kind) {
        case kImage:
            return {usualLine, light, {time, BackShot::kSingle}};
        case kCteArea:
            return {"Shoot CTE area", light, {time}};
        case kHorizontalClockArea:
            return {"Shoot HOCLK area", light, {time}};
        case kVerticalClockArea:
            return {"Shoot VOCLK area", light, {time}};
        case kPlainReadout:
        case kCurrentLight:
            return {usualLine, light, {time}};
        case kLinearity2:
            return {"Shoot linearity shot2", settings.m_Light[kWhiteLight], {time}, true};
        case kFastBlack:
            return {StringPrintf("Shoot fast black calibration #%d", index), {}, {.firstChunksOnly = true}};
        case kLinearity:
            return {"Shoot linearity shot", light, {time}};
        case kBlank:
            return {"",
                    {},
                    {.integrationTime = 100, .kind = BackShot::kSeries, .count = 4, .firstChunksOnly = true}};
        case kTiming:
            return {"Shoot timing shot", {200, 0, 100}, {}, true};
        case kBlack:
            return {StringPrintf("Shoot black calibration #%d", index), {}, {time}};
        default:
            const auto colour = static_cast<LightColour>(kind);
            return {StringPrintf("Shoot %s shot #%d ", kLightNames[colour], index) +
                        DescribeLight(settings.m_Light[colour], time),
                    settings.m_Light[colour],
                    {time},
                    true};
    }
}

// The kinds between these two take no frame.
bool IsUnused(CalibrationShot kind) {
    // Relies on the numeric order of the enumerators, as do the range checks in GetFrameOf and
    // Shoot.
    return kind > CalibrationShot::kPlainReadout && kind < CalibrationShot::kCteArea;
}

}  // namespace

// Some kinds of shot fill only the start of the plane, with shorter rows.
SensorPlane CCameraCalibration::GetFrameOf(CalibrationShot kind) const {
    // The view starts at the same samples as m_shot but has its own width, so a row must be found
    // through the returned plane and not through m_shot.
    if (kind == CalibrationShot::kImage && Is(BackType::kEdition))
        return {m_shot.samples, static_cast<int>(m_layout.GetImageColumns().size()),
                static_cast<int>(m_layout.GetImageRows().size())};
    // The three area kinds must stay consecutive in the enum. If the layout has no transfer test
    // area, they get the whole plane.
    const bool isArea = kind >= CalibrationShot::kCteArea && kind <= CalibrationShot::kVerticalClockArea;
    const auto area = m_layout.areas.find(SensorArea::kTransferTest);
    return isArea && area != m_layout.areas.end()
               ? SensorPlane{m_shot.samples, area->second.Width(), area->second.Height()}
               : m_shot;
}

// Sets the lamps, takes the frame into the shot plane, repeats and compares it if double shots are
// on, then corrects it. A false result means that the lamps, the exposure or the comparison
// failed. Unused kinds succeed at once and leave the plane as it was.
bool CCameraCalibration::Shoot(CalibrationShot kind, const CalibrationStep& step, ShotOptions options) {
    if (IsUnused(kind)) return true;
    ShotOrder order = MakeOrder(kind, m_settings, m_LightCurrent, m_nIntegrationTime, m_nShotIndex);
    // Replaces the current time that MakeOrder put in, since summed series alternate between two
    // times.
    if (kind == CalibrationShot::kBlack && AreBlackFramesSummed())
        order.exposure.integrationTime = GetSummedBlackFrameTime(m_settings, m_nShotIndex);
    // The kinds numbered from kLinearity2 to kTiming are not dumped, even if the caller asks for
    // it.
    order.exposure.dump =
        options.dump && (kind < CalibrationShot::kLinearity2 || kind > CalibrationShot::kTiming);
    const bool controlsLight = m_settings.m_bLightBoxControl;
    const auto take = [&](const CalibrationStep& part) {
        if (!order.logLine.empty()) m_host.LogLine(order.logLine);
        // A long burn first warms the lamps up.
        if (kind == CalibrationShot::kLinearity && controlsLight && !m_rig.SetLight({0, 150, 2500, 100, 100}))
            return false;
        // Without light box control, a shot with its own light leaves the lamps as they are, while
        // one with the current light still sends it.
        if ((controlsLight || !order.hasOwnLight) && !m_rig.SetLight(order.light)) return false;
        return m_rig.TakeExposures(order.exposure, GetFrameOf(kind), part);
    };
    CalibrationStep rest = step;
    // A double shot gives half of the progress span to the first frame and what remains to the
    // second.
    if (!take(rest.Take(step.GetSpan() / (m_settings.m_bDoubleShot ? 2 : 1)))) return false;
    if (m_settings.m_bDoubleShot) {
        // The second take writes to the same samples, so the first frame must be copied before it.
        // Both are compared before CorrectShot changes the plane.
        const CFrameCopy first(m_shot);
        if (!take(rest) || !DoubleShotMatches(first.Get().All())) return false;
    }
    if (options.correct || kind >= CalibrationShot::kWhite) CorrectShot();
    return true;
}

// Compares the shot plane with an earlier copy of it, sample by sample. The tolerance grows with
// brightness: for 10000 and 10800 it is 450 + 20800 / 64 = 775, so their difference of 800 counts.
bool CCameraCalibration::DoubleShotMatches(std::span<const std::uint16_t> first) const {
    constexpr int tolerance = 450;
    std::size_t different = 0;
    for (std::size_t i = 0; i < first.size(); ++i)
        different +=
            std::abs(first[i] - m_shot.samples[i]) > tolerance + ((first[i] + m_shot.samples[i]) >> 6);
    // Fewer than one sample in 5000 may differ. The division is integral, so a plane of less than
    // 5000 samples gives a limit of 0 and can't match.
    if (different < first.size() / 5000) return true;
    WriteDumpFile("DoubleShotA.raw", {reinterpret_cast<const char*>(first.data()), first.size_bytes()});
    WriteDumpFile("DoubleShotB.raw", {reinterpret_cast<const char*>(m_shot.samples), first.size_bytes()});
    return false;
}

// Corrects the shot in one of three ways: by rows if there is a colour calibration, directly with
// the dark and flat planes if this object owns its planes, and otherwise through the camera's raw
// processor.
void CCameraCalibration::CorrectShot() {
    if (m_pColorCalibration)
        return CorrectType3Rows(m_shot, m_dark, m_flat, m_layout.active, m_defects, *m_pColorCalibration);
    if (m_bOwnsPlanes) return CorrectDarkAndFlat(m_shot, m_dark, m_flat);
    CRawProcessor& processor = *m_camera.GetRawProcessor();
    // It must know the defects found so far, and no others: those of the back's last calibration would be
    // repaired, and so get lost.
    CDefectMap& known = processor.GetDefectMap();
    known.Clear();
    m_defects.GetMap().ForEach([&](int x, int y) { known.Mark(y, x); });
    // Without a black reference before, it wouldn't use its dark plane and its gains.
    processor.InstallBlackShot(nullptr, nullptr, nullptr);
    // Leads the processor through a capture of one image, in the order of a real one. The whole
    // plane is reported as received in a single call.
    processor.BeginCapture(1, GetVariant(), nullptr, processor.GetRotation());
    processor.StartShot(0, RawShotKind::kImage);
    processor.AnalyzeImage();
    processor.ProcessReceivedData(m_shot.Bytes().size());
    processor.FinishShot();
}

// Only stores the values; the lamps are set by the next Shoot that uses them. The time also serves
// kinds that take their lamps from the settings, such as the colour shots.
void CCameraCalibration::SetCurrentLight(const LightSetting& light, int integrationTime) {
    m_LightCurrent = light;
    m_nIntegrationTime = integrationTime;
}

// The time holds for this shot only and is put back even after a failure. The light is not: it
// stays the current light for later shots.
bool CCameraCalibration::ShootLight(const LightSetting& light, int integrationTime,
                                    const CalibrationStep& step, ShotOptions options) {
    const int before = m_nIntegrationTime;
    SetCurrentLight(light, integrationTime);
    const bool isGood = Shoot(CalibrationShot::kCurrentLight, step, options);
    m_nIntegrationTime = before;
    return isGood;
}

// Sets lamps and time for the next shots, with the lamps passed through ScaleLamps. Backs without
// a bright setting of their own fall through to the old one, with time 300 instead of 430.
// kAdcGain and kWhite keep the current time.
void CCameraCalibration::SetLightPreset(LightPreset preset) {
    const auto set = [&](const LightSetting& light, int time) {
        SetCurrentLight(m_settings.ScaleLamps(light), time);
    };
    switch (preset) {
        case LightPreset::kBright:
            if (Is(BackType::kBank)) return set({0, 30, 380, 80, 220}, 430);
            if (Is(BackType::kEdition)) return set({0, 111, 109, 233, 71}, 430);
            [[fallthrough]];
        case LightPreset::kOldBright:
            return set({0, 28, 260, 140, 260}, 300);
        case LightPreset::kLowLight:
            return Is(BackType::kBank) ? set({0, 0, 5}, 33) : set({0, 0, 8}, 50);
        case LightPreset::kRed:
            return set({0, 50}, 250);
        case LightPreset::kBlue:
            return set({0, 0, 0, 50}, 250);
        case LightPreset::kLowRed:
            return set({0, 10}, 250);
        case LightPreset::kLowBlue:
            return set({0, 0, 0, 10}, 250);
        case LightPreset::kAdcGain:
            if (Is(BackType::kEdition)) return set({0, 80, 240, 160, 240}, m_nIntegrationTime);
            [[fallthrough]];
        case LightPreset::kWhite:
            return set({0, 14, 45, 25, 25}, m_nIntegrationTime);
    }
}

void CCameraCalibration::SetAdcCodes(const AdcRegisters& codes) {
    m_adcCodes = codes;
    m_rig.SetPendingCodes(codes);
}
