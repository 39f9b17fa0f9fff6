// A round is one frame under each light. The finish makes clean images from all rounds.
#include "engine/spare/service/measuring/cell_grid.h"
#include "engine/spare/service/run/run_helpers.h"

// Rounds are saved and later read back through this grid. The cell size and active area must
// therefore stay the same from the first round to the finish, or the stored cells would land
// elsewhere.
CCellGrid CCameraCalibration::GetCellGrid() const {
    return {m_layout.active, m_settings.m_nCellWidth, m_settings.m_nCellHeight};
}

bool CCameraCalibration::AreRoundLevelsGood() const {
    // The first round has nothing to be compared with, so it is checked without a reference.
    return !m_settings.CheckLightLevels(m_LightLevel, m_nShotIndex > 0 ? &m_RefLightLevel : nullptr);
}

// A frame whose light has drifted is taken up to three times.
bool CCameraCalibration::ShootRoundFrame(LightColour colour, const CalibrationStep& step, PhaseMeans& means) {
    for (int attempt = 0;; ++attempt) {
        if (!Shoot(static_cast<CalibrationShot>(colour), step)) return false;
        FillDefectsSameColor(m_shot, m_defects);
        means = RegionPhases(m_shot, m_layout.active);
        m_LightLevel[colour] = ToLevels(means);
        // The first round becomes the reference and is then compared with itself, so its first
        // frame is accepted. Later rounds are held to these levels.
        if (m_nShotIndex == 0) m_RefLightLevel[colour] = m_LightLevel[colour];
        // The third attempt is accepted however far it is off; the levels are checked again once
        // the round is complete.
        if (attempt == 2 || IsPatchNear(m_LightLevel[colour], m_RefLightLevel[colour], 0.004)) return true;
        m_host.LogLine(StringPrintf("Redo shot %d level = ", colour) + FormatLevels(m_LightLevel[colour]) +
                       " W");
    }
}

bool CCameraCalibration::StoreRoundFrame(LightColour colour, const std::array<double, 4>& drift) {
    LightLevels& levels = m_LightLevel[colour];
    // The levels get the same factors as the stored samples, so that the later check sees what was
    // saved. The single green level takes the mean of both green factors: 0.99 and 1.01 leave it
    // as it is.
    levels = {levels[0] * drift[0], levels[1] * (drift[1] + drift[2]) / 2, levels[2] * drift[3]};
    return m_host.SaveSeriesFrame(colour, m_nShotIndex, GetCellGrid().CopyCellsOut(m_shot, drift));
}

// The factors that bring the white frame to the first round's.
std::array<double, 4> CCameraCalibration::MeasureDrift(PhaseMeans means) {
    m_blockMap.BlockPhaseMeans(m_shot, m_defects, means);
    // In the first round the means are their own reference, so all factors come out as 1 where
    // there is light.
    if (m_nShotIndex == 0) m_RefPhaseMeans = means;
    std::array<double, 4> drift;
    // With a reference of 8000 and a mean of 7900 now, the factor is about 1.0127. A phase without
    // any signal keeps 1, which avoids a division by zero.
    for (int phase = 0; phase < 4; ++phase)
        drift[phase] = means[phase] > 0 ? static_cast<double>(m_RefPhaseMeans[phase]) / means[phase] : 1;
    const LightLevels& levels = m_LightLevel[kWhiteLight];
    // Green counts twice, as in the colour pattern: levels of 1 and 1.5 give 32 / 4 = 8. The lower
    // bound keeps a dark frame from dividing by zero.
    m_fBlockParam = 32 / std::max(levels[0] + 2 * levels[1], 0.001);
    return drift;
}

// The white light comes first, and sets the drift for the others.
bool CCameraCalibration::ShootRoundLight(LightColour colour, const CalibrationStep& step,
                                         std::array<double, 4>& drift) {
    const int forShot = step.GetSpan() * 4 / 5;
    const auto title = [&](const char* action, int offset) {
        return step.Title(StringPrintf("%s %s # %d", action, kLightTitles[colour], m_nShotIndex + 1), offset);
    };
    PhaseMeans means{};
    const bool isShot = title("Shoot", 0) && ShootRoundFrame(colour, step.Part(0, forShot), means);
    // Has to happen while m_shot still holds the white frame. The caller owns the factors and
    // passes them on to the colour frames of the same round.
    if (isShot && colour == kWhiteLight) drift = MeasureDrift(means);
    if (isShot) m_blockMap.DrawColorBlockMap(m_shot, means, colour, static_cast<int>(m_fBlockParam));
    if (!title("Save", forShot) || !isShot) return false;
    if (colour == kWhiteLight && m_nShotIndex > 0)
        m_host.LogLine(
            StringPrintf("RGGB Scale = %.4f/%.4f/%.4f/%.4f", drift[0], drift[1], drift[2], drift[3]));
    return StoreRoundFrame(colour, drift);
}

bool CCameraCalibration::ShootRgbRound(const CalibrationStep& step) {
    const std::vector<LightColour> lights = m_settings.GetLights();
    const int count = static_cast<int>(lights.size());
    // Leaves about a third of a share free ahead of the lights. With a span of 1000 and four
    // lights, each gets 3000 / 13 = 230, and the first 80 remain.
    const int share = 3 * step.GetSpan() / (3 * count + 1);
    CalibrationStep rest = step.Part(step.GetSpan() - count * share, count * share);
    if (!step.Title(StringPrintf("Calibration # %d", m_nShotIndex + 1))) return false;
    m_blockMap.ClearDirtyBlocks();
    m_fBlockParam = 32;
    // A finish or a measurement may have left another one.
    m_nIntegrationTime = m_settings.ComputeIntegrationTime();

    std::array<double, 4> drift{1, 1, 1, 1};
    // White is shot without looking at the list, and the loop below skips the first entry, so
    // GetLights has to put white first.
    bool isGood = ShootRoundLight(kWhiteLight, rest.Take(share), drift);
    if (isGood && count > 1) {
        // The colour shots overwrite m_shot. The copy brings the white frame back afterwards, even
        // when one of them has failed.
        const CFrameCopy white(m_shot);
        for (const LightColour colour : std::span(lights).subspan(1))
            isGood = isGood && ShootRoundLight(colour, rest.Take(share), drift);
        m_shot.CopyFrom(white.Get());
    }

    if (isGood && AreRoundLevelsGood())
        m_host.LogLine(StringPrintf("Dirty Spots      = %d", m_blockMap.CountMarked()));
    for (const LightColour colour : lights) {
        m_host.LogLine(StringPrintf("%-19s", colour == kWhiteLight ? "Exposure Level   =" : "") +
                       FormatLevels(m_LightLevel[colour]) + ' ' + kLightTitles[colour][0]);
    }
    return isGood;
}

// Goes round by round, and within a round in the order of the lights. Rounds that were not counted
// are left out.
void CCameraCalibration::VisitSeriesFrames(const std::function<void(LightColour, int)>& visit) const {
    for (int round = 0; round < m_nShotIndex; ++round) {
        for (const LightColour colour : m_settings.GetLights())
            visit(colour, round);
    }
}

bool CCameraCalibration::ContinueCalibration(const CCameraBackParams* params, const CalibrationStep& step) {
    m_host.LogLine(StringPrintf(" - - - - - - Continue calibration, temperature %d - - - - - - ",
                                m_rig.GetTemperature()));
    if (params && Is(BackType::kOld)) SetAdcCodes(params->EncodeGainOffset(params->DecodeGainOffset()));
    if (!ShootRgbRound(step)) return false;
    // Adds 1 only for good levels. A bad round still returns true, but the index stays, so the
    // next call shoots the round again and saves it under the same number.
    m_nShotIndex += AreRoundLevelsGood();
    return true;
}
