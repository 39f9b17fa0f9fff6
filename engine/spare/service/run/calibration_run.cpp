// The order of a calibration's phases, and their shares of the progress.
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// Takes a camera back through one calibration, from resetting the run to the first round of colour
// frames. RunCalibration makes a Plan from the settings and the files already on the host, then
// runs the phases in a fixed order: converter, blemishes, light box flat, lamps, black reference,
// curves, first round. A phase that returns false ends the run. Phases cut their progress from a
// shared step, sized by Plan::SpanOf, and hand results on through m_settings, m_dark, m_defects
// and m_nIntegrationTime, so moving one changes what the later ones work with.
const char* ToText(bool value) {
    return value ? "True" : "False";
}

// Limits are kept as fractions, so 0.3 prints as 30.0%, but the black limit is printed unscaled.
// The false argument keeps a colour's percentages on one line until the empty LogLine ends it.
void LogDeviations(CCalibrationLog& log, const CalibrationSettings& settings) {
    for (const LightColour colour : settings.GetLights()) {
        log.LogLine(StringPrintf("%-23s=", StringPrintf(" Max %s deviation", kLightNames[colour]).c_str()),
                    false);
        for (const float deviation : settings.m_fMaxDeviation[colour])
            log.LogLine(StringPrintf(" %.1f%%", 100 * deviation), false);
        log.LogLine("");
    }
    log.LogLine(StringPrintf(" Max black deviation  = %.2f", settings.m_fMaxBlackDeviation));
}

}  // namespace

// What an earlier run has left to do.
struct CCameraCalibration::Plan {
    bool curves = false;
    bool blemishes = false;
    // Stays true when black is subtracted but no stored black file could be loaded.
    bool blackSeries = false;
    int work = 1;

    // Turns a weight into a share of the progress. With work = 1 the divisor is 9, so a weight of
    // 1000 gives 111; more planned work makes each share smaller. Weights adding up to 1000 * (2 *
    // work + 7) come to at most 1000, since the division rounds down.
    int SpanOf(int weight) const { return weight / (2 * work + 7); }
};

CCameraCalibration::Plan CCameraCalibration::MakePlan() {
    const bool subtractsBlack = GetCameraPreferences().m_bSubtractBlack;
    Plan plan{.blackSeries = subtractsBlack};
    ClearProcessorDark();
    std::optional<BlackSeriesRecord> black;
    if (subtractsBlack && AreBlackFramesSummed() && LoadBlackFile(m_host, m_dark, black))
        plan.blackSeries = false;
    // The stored record replaces the black settings before LogSetup prints them, so the log
    // describes the series that is really in use.
    if (black) {
        m_settings.m_nNumBlackShots = black->shotCount;
        m_settings.m_nBlackIntegrationTime = black->integrationTime;
        // SaveBlackReference can mark defects in the frame itself; a record that says so has them
        // read back from the zero pixels, and otherwise the map comes from its own file. The cast
        // gives both arms the type void.
        black->marksDefects ? m_defects.MarkZeroPixels(m_dark)
                            : (void)m_defects.LoadMap(m_host.ReadFile("Black.map").value_or(FileBytes()));
    }
    // With a colour calibration object the curves are measured whenever the setting asks for it;
    // without one, a curves file that has a length is kept.
    plan.curves =
        m_settings.m_bCalculateCurves && (m_pColorCalibration || m_host.FileLength(kCurvesFileName) == 0);
    // The load stands last, so the file is read into m_defects only when black is subtracted and
    // the mode is not kSensor6M.
    plan.blemishes = subtractsBlack && GetMode() != kSensor6M && !LoadBlemishFile(m_host, m_defects);
    // The flags count as 0 or 1. With lamps and converter adjusted, 4 black and 2 fast shots, no
    // blemishes, curves, and four lights, this is 3 + 5 + 6 + 0 + 20 + 3 = 37, which makes
    // SpanOf(1000) 1000 / 81 = 12.
    plan.work = (m_settings.m_bAdjustLight ? 3 : 1) + 5 * m_settings.m_bAdjustADC +
                plan.blackSeries * (m_settings.m_nNumBlackShots + m_settings.m_nNumFastBlackShots) +
                4 * plan.blemishes + 20 * plan.curves + static_cast<int>(m_settings.GetLights().size()) - 1;
    return plan;
}

bool CCameraCalibration::LogSetup(const Plan& plan) {
    const SensorRect& active = m_layout.active;
    m_host.LogLine(
        StringPrintf(" - - - - - - Start calibration of camera back %s, temperature %d - - - - - - ",
                     m_files.GetBackName().c_str(), m_rig.GetTemperature()));
    m_host.LogLine("Setup:");
    m_host.LogLine(StringPrintf(" NumBlackShots     = %d(%d)", m_settings.m_nNumBlackShots,
                                m_settings.m_nNumFastBlackShots));
    m_host.LogLine(StringPrintf(" MinCleanShots     = %d", m_settings.m_nMinCleanShots));
    m_host.LogLine(StringPrintf("  CalculateCurves  = %s", ToText(plan.curves)));
    m_host.LogLine(StringPrintf(" ShootRed          = %s", ToText(m_settings.m_bShootRed)));
    m_host.LogLine(StringPrintf(" ShootGreen        = %s", ToText(m_settings.m_bShootGreen)));
    m_host.LogLine(StringPrintf(" ShootBlue         = %s", ToText(m_settings.m_bShootBlue)));
    m_host.LogLine(StringPrintf(" Black Integration = %d", m_nIntegrationTime));
    // Bottom and right are logged as margins from the sensor's edge, not as coordinates: a height
    // of 100 with bottom at 90 prints 10.
    m_host.LogLine(StringPrintf(" Area              = [t: %d  l: %d  b: %d  r: %d]", active.top, active.left,
                                m_layout.height - active.bottom, m_layout.width - active.right));
    if (!m_rig.LogFirmware()) return false;
    if (GetMode() == kSensor6M) LogDeviations(m_host, m_settings);
    m_host.LogLine(StringPrintf(" Integration time     = %d", m_nIntegrationTime));
    m_host.LogLine("");
    return true;
}

bool CCameraCalibration::AdjustAdc(const Plan& plan, CCameraBackParams& params, const CalibrationStep& step) {
    const CalibrationStep forOffset = step.Part(0, plan.SpanOf(2000));
    const CalibrationStep forGain = step.Part(0, plan.SpanOf(1000));
    if (!step.Title("Adjust ADC") || !AdjustAdcOffset(forOffset, params)) return false;
    // This variant goes offset, gain, offset, because a new gain shifts what the first offset
    // search settled on.
    if (GetVariant() == kSensor6M) {
        if (!AdjustAdcGain(forGain, params)) return false;
        // The offset is searched at the new gain.
        SetAdcCodes(m_adcCodes);
        return AdjustAdcOffset(forOffset, params);
    }
    if (GetVariant() != kSensorEdition) return true;
    // The frame in m_shot is kept in m_dark before the gain search begins. The codes are written
    // to the back only if that search succeeds.
    m_dark.CopyFrom(m_shot);
    return AdjustAdcGain(forGain, params) && WriteAdcGainOffset(*m_camera.GetProtocol(), m_adcCodes);
}

bool CCameraCalibration::DetectBlemishes(const CalibrationStep& step) {
    if (!step.Title("Blemish Detection") || !ShootBlemishSeries(step)) return false;
    // Saved before the second count, so the first result stays on the host even if that count
    // fails or is cancelled.
    if (!Is(BackType::kEdition) && !SaveBlemishFile(m_host, m_defects)) return false;
    // A sensor near the limit is counted again by its maker's rule, which is milder.
    const int points = m_defects.GetSummary().m_nDefectCounts[Variant4Counter::kDarkFieldPixels];
    // The limits themselves still pass: 2000 points on kSensor16M is not near, 2001 is. Other
    // modes have no limit here.
    const bool isNearLimit =
        (GetMode() == kSensor16M && points > 2000) || (GetMode() == kSensor22M && points > 2700);
    // Starts where the first detection's span ends and is equally long.
    const CalibrationStep next = step.Part(step.GetSpan(), step.GetSpan());
    return !isNearLimit || (next.Title("Kodak Blemish Detection") && ShootDarkBrightPoints(next));
}

bool CCameraCalibration::LevelLamps(const Plan& plan, CalibrationStep& rest) {
    constexpr float factors[] = {1, 2.83f, 1.57f, 1.63f};
    for (const LightColour colour : {kWhiteLight, kRedLight, kGreenLight, kBlueLight}) {
        LightSetting& light = m_settings.m_Light[colour];
        for (std::size_t lamp = 0; lamp < light.size(); ++lamp) {
            // White sets every lamp, while a colour sets only those already in use, so a zero in a
            // colour's setting keeps that lamp off. An adjustment of 10 gives red 28.3.
            if (colour == kWhiteLight || light[lamp] != 0)
                light[lamp] = m_settings.m_LightAdjust[lamp] * factors[colour];
        }
    }
    const std::vector<LightColour> lights = m_settings.GetLights();
    // The integration time is computed anew on each call, because the lamp settings have changed
    // since the last one.
    const auto adjust = [&](bool withDark, std::span<const LightColour> which) {
        m_nIntegrationTime = m_settings.ComputeIntegrationTime();
        return AdjustLight(withDark, which, rest.Take(plan.SpanOf(1000)));
    };
    // Colours go first and white last. The dark flag is true on just one of the two calls, and on
    // the white one when white is the only light. The list must hold at least one light.
    if (lights.size() > 1) {
        if (!adjust(true, std::span(lights).subspan(1))) return false;
        m_bLevelsInRange = m_settings.ScaleColourLamps(m_LightLevel, 0.333);
    }
    // A white patch outside 0.1 to 0.7 ends the run, whereas the results kept in m_bLevelsInRange
    // are only noted.
    if (!adjust(lights.size() == 1, std::span(lights).first(1)) ||
        !IsPatchInRange(m_LightLevel[kWhiteLight], {0.1f, 0.1f, 0.1f}, {0.7f, 0.7f, 0.7f}))
        return false;
    m_bLevelsInRange &= m_settings.BalanceWhiteLamps(m_LightLevel[kWhiteLight], {0.281, 0.333, 0.26});
    return true;
}

bool CCameraCalibration::SaveBlackReference(const CalibrationStep& step) {
    // Without a summed series there is no record to store, so the bare samples are written.
    if (m_settings.m_nNumBlackShots < 2 || !AreBlackFramesSummed())
        return m_host.WriteFile(kBlackFileName, {m_dark.Bytes()});
    // Marking changes m_dark itself, so that the defects travel inside the file;
    // MakeBlackReference fills them in afterwards.
    MarkDefectsInImage(m_dark, m_defects);
    return step.Title("Save black") &&
           SaveBlackFile(m_host, m_dark, {m_settings.m_nNumBlackShots, m_settings.m_nBlackIntegrationTime},
                         m_camera.GetHostDateTime());
}

bool CCameraCalibration::MakeBlackReference(const Plan& plan, CalibrationStep& rest) {
    if (plan.blackSeries && m_settings.m_nNumBlackShots >= 1) {
        // Six shots weigh 12000. The phase takes 14000 from the progress but gives the series
        // 13000, leaving the end of the span for the steps that follow it.
        const int weight = 2000 * (m_settings.m_nNumBlackShots + m_settings.m_nNumFastBlackShots);
        if (!ShootBlackSeries(rest.Take(plan.SpanOf(weight + 2000)).Part(0, plan.SpanOf(weight + 1000))))
            return false;
        if (!Is(BackType::kEdition) && !SaveBlackReference(rest)) return false;
    }
    // From here on a loaded black frame is treated like a new one.
    SummarizeDefects();
    FillDefects(m_dark, m_defects);
    if (!m_bOwnsPlanes) m_camera.GetRawProcessor()->DarkStatistics(false);
    m_blockMap.DrawDarkShadingMap(m_dark, m_defects);
    return SaveBlemishFile(m_host, m_defects);
}

// Single frames are noisy, so only the gross defects are taken from them.
bool CCameraCalibration::DetectBlemishesInColours(const Plan& plan, CalibrationStep& rest) {
    for (const LightColour colour : {kWhiteLight, kRedLight, kGreenLight, kBlueLight}) {
        const CalibrationStep step = rest.Take(plan.SpanOf(250));
        if (!step.Title(StringPrintf("Shoot Blemishes in %s light", kLightNames[colour])) ||
            !Shoot(static_cast<CalibrationShot>(colour), step))
            return false;
        // The second title is placed at 125, halfway through the 250 of this colour.
        if (!step.Title(colour == kWhiteLight
                            ? "Detecting Blemishes in White Light"
                            : StringPrintf("Detecting Blemishes in %s light", kLightNames[colour]),
                        plan.SpanOf(125)))
            return false;
        DefectAnalysis analysis = Analyse(m_shot, rest.Part(0, 0));
        analysis.allowedDeviation.fill(colour == kRedLight ? 0.4f : 0.3f);
        DetectDefects(analysis, AnalysisKind::kWhite, AnalysisPass::kPixels);
    }
    // The result of DetectDefects is not used, so a cancel during the last detection is noticed
    // here.
    return !rest.IsCancelled();
}

bool CCameraCalibration::MakeLightBoxFlat(const Plan& plan, CalibrationStep& rest) {
    const bool isWanted = m_settings.m_bLightBoxCalibration;
    m_host.LogLine(isWanted ? " Light Box Calibration" : " No Light Box Calibration");
    // Done even when no light box is wanted, so that no flat of an earlier run stays in use.
    ResetFlat();
    return !isWanted ||
           (rest.Title("Light Box Calibration") && CalibrateLightBox(rest.Take(plan.SpanOf(1000))));
}

bool CCameraCalibration::MakeCurves(const Plan& plan, CalibrationStep& rest) {
    // Must come before the curves, whose block means are taken with the defects found here.
    if (GetMode() == kSensor6M && !DetectBlemishesInColours(plan, rest)) return false;
    if (!CalculateCurves(rest.Take(plan.SpanOf(19000)), false)) return false;
    if (!Is(BackType::kEdition)) m_host.LogSection("Curves Data");
    return true;
}

bool CCameraCalibration::ShootFirstRound(const CalibrationStep& step) {
    m_blockMap.ClearCleanRounds();
    // Those of an earlier run would count as further rounds of this one.
    m_host.DiscardSeriesFrames();
    if (!ShootRgbRound(step)) return false;
    // A round with poor levels does not fail the run; it leaves the index at zero.
    m_nShotIndex = AreRoundLevelsGood();
    return true;
}

void CCameraCalibration::BeginRun(std::string_view backName, const CCameraBackParams& params) {
    m_files = CBackFiles(m_host, backName);
    m_szMessage.clear();
    m_nBlackLevel = 1100;
    m_bLevelsInRange = true;
    m_rig.ForgetLightFailure();
    m_nFailureCode = CalibrationFailure::kNone;
    m_nShotIndex = 0;
    ResetSummary();
    // Must happen before MakePlan, which loads stored defects into the same object.
    m_defects.ClearDefects();
    const FileBytes columns = m_host.ReadFile("PositiveColumnList.txt").value_or(FileBytes());
    m_defects.SetPositiveColumns(std::string(columns.begin(), columns.end()));
    // Decoding and encoding again starts the run from codes that match the gain and offset in
    // params.
    m_adcCodes = params.EncodeGainOffset(params.DecodeGainOffset());
    if (Is(BackType::kOld)) SetAdcCodes(m_adcCodes);
    if (m_pColorCalibration) m_pColorCalibration->SetDefaults();
}

bool CCameraCalibration::RunCalibration(const CalibrationStep& step, std::string_view backName,
                                        CCameraBackParams& params, bool coolDown) {
    BeginRun(backName, params);
    const Plan plan = MakePlan();
    m_nIntegrationTime = m_settings.ComputeIntegrationTime();
    if (!LogSetup(plan)) return false;

    CalibrationStep rest = step;
    if (m_settings.m_bAdjustADC) {
        if (!AdjustAdc(plan, params, rest)) return false;
        // Further rounds take an old back's codes from there, and must meet the first.
        params.codes = m_adcCodes;
    }
    if (plan.blemishes && !DetectBlemishes(rest.Take(plan.SpanOf(4000)))) return false;
    (void)m_camera.GetProtocol()->SendCaptureMode(0, 26, 31);
    if (coolDown && !m_rig.CoolDown(rest)) return false;
    if (!MakeLightBoxFlat(plan, rest)) return false;
    if (m_settings.m_bAdjustLight && !LevelLamps(plan, rest)) return false;
    // LevelLamps may have changed the lamps, and the black frames must be shot with the time that
    // the later exposures use.
    m_nIntegrationTime = m_settings.ComputeIntegrationTime();
    if (GetCameraPreferences().m_bSubtractBlack && !MakeBlackReference(plan, rest)) return false;
    if (plan.curves && !MakeCurves(plan, rest)) return false;
    // Also runs when no curves were measured, so a file from an earlier run is put to use.
    InstallStoredCurves();
    return ShootFirstRound(rest);
}
