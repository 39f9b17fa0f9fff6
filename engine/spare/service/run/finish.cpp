// From the stored rounds to the verdict on the sensor and the files for the back.
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/spare/service/measuring/cell_grid.h"
#include "engine/spare/service/measuring/flat_gains.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// Bounds how many stored frames are averaged, and with it the number of read buffers. With 40
// stored rounds, only rounds 0 to 31 enter the clean images.
constexpr int kMostRounds = 32;
// Of one frame at a time. Larger buffers cost more in page faults than they save in reads.
constexpr int kMostCellsPerPass = 128;

BackDate ToBackDate(const CDateTime& time) {
    return {time.GetYear(), time.GetMonth(),  time.GetDay(),
            time.GetHour(), time.GetMinute(), time.GetSecond()};
}

// The middle third, in whole cells of the colour pattern.
SensorRect GetCentre(const SensorRect& active) {
    // A third comes off each side, so an active area from 0 to 100 leaves 33 to 67. Clearing the
    // lowest bit of the far edges turns 67 into 66. With even near edges this gives each of the
    // four colour phases the same number of pixels.
    const SensorRect centre = active.Inset(active.Width() / 3, active.Height() / 3);
    return {FirstOfParity(centre.left, 0), FirstOfParity(centre.top, 0), centre.right & ~1,
            centre.bottom & ~1};
}

}  // namespace

// False means that the shot failed. The efficiency itself is only logged here; the limits for it
// are in CheckSensor, which measures again on a clean image.
bool CCameraCalibration::MeasureCteShot(const CalibrationStep& step, double lightFactor) {
    m_host.LogLine("Measure ChargeTransferEfficiency:");
    const LightSetting light =
        m_settings.m_Light[GetMode() == kSensorOld16M ? kBlueLight : kRedLight] * lightFactor;
    // The exposure must last as long as the lamps burn one after the other, so their times are
    // summed on top of the margin. light[0] is the start delay and isn't in the sum. The cast
    // drops the fraction of a millisecond.
    if (!ShootLight(light,
                    static_cast<int>(m_settings.m_fIntegrationMargin + light[1] + light[2] + light[3] +
                                     light[4] + light[5]),
                    step))
        return false;
    m_host.LogLine(StringPrintf("%.6f", MeasureVerticalCte(m_shot, m_layout.active, m_host)));
    return true;
}

// Of the long black frame, as a whole and in cells.
bool CCameraCalibration::IsTooNoisy() {
    constexpr int size = 300;
    const SensorRect& active = m_layout.active;
    // Centres the grid by halving what doesn't fill a cell: a width of 1000 leaves 100, so the
    // grid starts 50 pixels in and holds three cells. An odd remainder leaves one pixel over,
    // which the loop conditions drop.
    const SensorRect grid = active.Inset(active.Width() % size / 2, active.Height() % size / 2);
    const double overall = RegionMoments(m_shot, active, m_defects).Deviation();
    m_host.LogLine(StringPrintf("Noise over all [%d %d %d %d] %.1f", grid.top, grid.left,
                                grid.top + grid.Height() / size * size,
                                grid.left + grid.Width() / size * size, overall));
    // Stays 0 when the active area is smaller than one cell, and then only the limit on the
    // overall noise counts.
    double worst = 0;
    for (int top = grid.top; top + size <= grid.bottom; top += size) {
        for (int left = grid.left; left + size <= grid.right; left += size) {
            const double noise =
                RegionMoments(m_shot, {left, top, left + size, top + size}, m_defects).Deviation();
            // The flag is true for the last cell of a row, when no further whole cell fits to its
            // right.
            m_host.LogLine(StringPrintf("%9.1f", noise), left + 2 * size > grid.right);
            // The amplifier of that sensor warms its corner.
            if (GetVariant() != kSensor16M || top != grid.top || left != grid.left)
                worst = std::max(worst, noise);
        }
    }
    m_host.LogLine(StringPrintf("Noise Max %.1f", worst));
    // The first limit finds a region that is much noisier than the whole, the second a sensor that
    // is noisy all over. With an overall deviation of 20, a cell of 51 fails and one of 50 passes.
    return worst > 2.5 * overall || overall > 500;
}

// Averages the rounds light by light and writes the result into the given images. It needs at
// least one stored round and one image, since both counts are divisors below; FinishCalibration
// turns away a calibration without rounds before it gets here.
bool CCameraCalibration::AssembleCleanImages(const CleanImages& images, const CalibrationStep& step) {
    const CCellGrid grid = GetCellGrid();
    const std::size_t cellSize = grid.GetCellSize();
    const int rounds = std::min(m_nShotIndex, kMostRounds);
    const int channels = static_cast<int>(std::ranges::count_if(images, &SensorPlane::operator bool));
    // The cell budget is split over rounds and channels: 4000 cells, 10 rounds and 4 channels give
    // 100 cells per pass, and a budget of 8000 would give 200, cut to 128. A budget smaller than
    // rounds times channels gives 0, and the function gives up.
    const int perPass =
        std::min({m_settings.m_nCellCount / (rounds * channels), grid.GetCellCount(), kMostCellsPerPass});
    if (perPass < 1 || !step.Title("Assembeling clean images")) return false;
    std::vector<std::vector<std::uint16_t>> frames(rounds, std::vector<std::uint16_t>(perPass * cellSize));
    std::vector<const std::uint16_t*> starts;
    // These pointers stay valid because the buffers are never resized afterwards; each pass
    // overwrites their contents in place.
    for (const auto& frame : frames)
        starts.push_back(frame.data());
    std::vector<std::uint16_t> clean(perPass * cellSize);

    // A pass takes the same run of cells from each round. With 300 cells and 128 per pass, the
    // runs start at 0, 128 and 256, and the last one has 44 cells.
    for (int first = 0; first < grid.GetCellCount(); first += perPass) {
        const int cells = std::min(perPass, grid.GetCellCount() - first);
        for (int channel = 0; channel < std::ssize(images); ++channel) {
            if (!images[channel]) continue;
            for (int round = 0; round < rounds; ++round) {
                // The offset counts samples, not bytes or rows. It works because StoreRoundFrame
                // saves the frames cell after cell, so a run of cells is one contiguous piece of
                // the stored frame.
                if (!m_host.LoadSeriesFrame(channel, round, first * cellSize,
                                            std::span(frames[round]).first(cells * cellSize)))
                    return false;
            }
            AverageBrightFrames(starts, std::span(clean).first(cells * cellSize));
            for (int cell = 0; cell < cells; ++cell)
                grid.CopyCellIn(std::span(clean).subspan(cell * cellSize), images[channel], first + cell);
        }
        if (!step.Report(first + cells, grid.GetCellCount())) return false;
    }
    return true;
}

// Finds the fainter defects of a small sensor, fills all defects, and stores the images.
bool CCameraCalibration::CleanUpImages(const CleanImages& images, CalibrationStep& rest) {
    // Splits a fixed piece of the progress among the images: four images get 75 each, a single one
    // gets 300.
    const int share = 300 / static_cast<int>(std::ranges::count_if(images, &SensorPlane::operator bool));
    // White is searched only for the 6M variant. Other variants start with red, so with nothing
    // but a white image there is no search at all. The loop relies on the light constants being
    // consecutive from white to blue.
    for (int colour = GetVariant() == kSensor6M ? kWhiteLight : kRedLight; colour <= kBlueLight; ++colour) {
        if (!images[colour]) continue;
        if (!rest.Title(StringPrintf("Detecting Blemishes in %s", kLightTitles[colour]))) return false;
        DefectAnalysis analysis = Analyse(images[colour], rest.Take(share));
        analysis.allowedDeviation = m_settings.m_fMaxDeviation[colour];
        const int found = DetectDefects(analysis, static_cast<AnalysisKind>(colour), AnalysisPass::kColumns);
        const auto& counts = analysis.phaseCounts;
        m_host.LogLine(StringPrintf("%d bad pixels found in %s [%d %d %d %d]", found, kLightNames[colour],
                                    counts[0], counts[1], counts[2], counts[3]));
    }
    // Filling waits until the search has gone through all colours, so that a defect seen only
    // under blue is filled in the white and red images too before these are written.
    for (int colour = kWhiteLight; colour <= kBlueLight; ++colour) {
        if (!images[colour]) continue;
        FillDefectsSameColor(images[colour], m_defects);
        if (rest.IsCancelled() ||
            !m_host.WriteFile(StringPrintf("%s.raw", kLightTitles[colour]), {images[colour].Bytes()}))
            return false;
    }
    return true;
}

// Dust throws the shadow of the light source.
bool CCameraCalibration::ComputeGains(const CalibrationStep& step) {
    const LightModel& light = m_settings.m_LightModel;
    // By similar triangles, a light of width w throws a shadow w * glassDistance / lightDistance
    // wide, and the pixel pitch turns that into pixels. With distances of 1.5 and 300 and a pitch
    // of 0.01 the factor is 0.5, so a light 40 wide gives a shadow of 20 pixels.
    const double pixelsPerMillimetre = m_layout.glassDistance / light.m_fLightDistance / m_layout.pixelPitch;
    const int fifth = step.GetSpan() / 5;
    if (!step.Title("Calculating CCD Gain") ||
        !RemoveDustShadows(
            m_flat, m_shot, m_layout.active, ClampToSample(light.m_fLightWidth * pixelsPerMillimetre),
            ClampToSample(light.m_fLightHeight * pixelsPerMillimetre), step.Part(0, step.GetSpan() / 10)))
        return false;
    // The gain step reads m_shot and leaves its gains in m_flat, so the image has to move over
    // first. From here on the white image that CheckSensor sees is this copy, because it shares
    // the memory of m_shot.
    m_shot.CopyFrom(m_flat);
    return ComputeFlatGains(m_flat, m_shot, m_layout.active, GetMode() != kSensorEdition, m_defects,
                            step.Part(fifth, fifth));
}

// Logs the verdict and leaves it in m_nFailureCode. It returns nothing, so a sensor that fails
// still gets its gain files.
void CCameraCalibration::CheckSensor(const CleanImages& images) {
    bool isGood = true;
    // One refused line settles the verdict; later accepted lines can't lift it again.
    const auto report = [&](const std::string& line, bool accepted) {
        m_host.LogLine(line + (accepted ? "" : " - NOT Accepted"));
        isGood = isGood && accepted;
    };
    // Red is preferred and blue stands in for it. With neither image the check is left out and
    // doesn't count against the sensor.
    if (const SensorPlane& image = images[kRedLight] ? images[kRedLight] : images[kBlueLight]) {
        const double efficiency = MeasureVerticalCte(image, m_layout.active, m_host);
        // More than 1 would mean that charge was gained on the way, so it is refused as well. The
        // comparison uses the unrounded value: 0.9999896 is printed as 0.999990 and still fails.
        report(StringPrintf("Vertical Charge Transfer Efficiency: %.6f", efficiency),
               efficiency >= 0.99999 && efficiency <= 1);
    }
    for (int colour = kWhiteLight; colour <= kBlueLight; ++colour) {
        if (!images[colour]) continue;
        const PhaseMeans means = RegionPhases(images[colour], GetCentre(m_layout.active));
        bool accepted = false;
        const double balance = GreenBalance(means, 0, accepted);
        report(StringPrintf("%-19s[R=%d G(b)=%d G(r)=%d B=%d] Gb/Gr=%.1f%%",
                            StringPrintf("%s Shot Center:", kLightTitles[colour]).c_str(), means[0], means[1],
                            means[2], means[3], 100 * balance),
               accepted);
    }
    // Called on its own line so that the defects are summarized even when an earlier check has
    // failed; inside the condition below it would be skipped.
    const bool hasPassed = SummarizeDefects();
    m_host.LogLine(isGood && hasPassed ? "The sensor is OK" : "The sensor is   N O T   OK !!");
    // A code set earlier is kept. When both checks fail, the second assignment wins and the
    // defects code is lost.
    if (m_nFailureCode != CalibrationFailure::kNone) return;
    if (!hasPassed) m_nFailureCode = CalibrationFailure::kDefects;
    if (!isGood) m_nFailureCode = CalibrationFailure::kChargeTransferOrBalance;
}

// Needs a colour calibration, which the caller checks. The file is written before the images are
// assembled, so it remains when a later step fails.
bool CCameraCalibration::WriteColorCalibration() {
    m_pColorCalibration->SetDate(ToBackDate(m_camera.GetHostDateTime()));
    FileBytes block(StoredSizeOfBlock(m_pColorCalibration->ComputeSize()));
    return m_pColorCalibration->Pack(block) && m_host.WriteFile(kCurvesFileName, {block});
}

bool CCameraCalibration::WriteGainRecord(bool scramble) {
    // The means have to be taken first, because the gain table is then built in m_shot over the
    // image.
    const PhaseMeans means = RegionPhases(m_shot, m_layout.active);
    ZeroDefectGains(m_flat, m_defects);
    BuildSensorGainTable(m_shot, m_flat, m_layout, m_defects);
    CY58_CCDCalibration record;
    record.SetGeometry(ClampToSample(m_layout.width), ClampToSample(m_layout.height),
                       ClampToSample(m_rig.ReadLightBoxValue()), m_camera.GetProtocol()->GetSerialNumber(),
                       m_shot.All());
    // Level 0 keeps the value the new record came with. Level 1 is the mean of both green phases,
    // so 8000 and 8100 give 8050, and level 2 is blue.
    record.SetLevels(
        {record.GetLevels()[0], ClampToSample((means[1] + means[2]) / 2), ClampToSample(means[3])});
    record.SetDate(ToBackDate(m_camera.GetHostDateTime()));
    record.SetSwapped(scramble);
    FileBytes block(record.GetHeader().size);
    return record.Pack(block) && m_host.WriteFile(m_files.GetCcdName(), {block});
}

// The gain file is what counts as a finished calibration, so it doesn't stay without its companion.
bool CCameraCalibration::WriteGainFiles(bool scramble) {
    // The order of the checks decides the format: an edition back gets its own file, a back with a
    // colour calibration gets one record, and the others get the gain file, joined in 6M mode by a
    // pixel map.
    if (Is(BackType::kEdition)) return WriteSensorCorrectionFile();
    if (m_pColorCalibration) return WriteGainRecord(scramble);
    if (!m_files.WriteCcdFile(m_flat, m_defects, GetVariant())) return false;
    const bool isComplete =
        GetMode() != kSensor6M ||
        m_files.WritePixelMapFile(m_defects, GetVariant() == kSensor6M ? CBackFiles::kLatePixels : 0);
    if (!isComplete) m_host.DiscardFile(m_files.GetCcdName());
    return isComplete;
}

// Returns true when the files are written, not when the sensor is good; for that, see
// m_nFailureCode. m_szMessage is set only for missing rounds and for noise, and with acceptNoisy
// the noise message remains although the work goes on.
bool CCameraCalibration::FinishCalibration(const CalibrationStep& step, bool scramble, bool acceptNoisy) {
    const auto complain = [&](const char* message) { m_host.LogLine(m_szMessage = message); };
    m_host.LogLine(" - - - - - - Finish calibration - - - - - - ");
    m_szMessage.clear();
    if (m_nShotIndex < 1) return complain("No valid shots !"), false;

    CalibrationStep rest = step;
    const CalibrationStep forShot = rest.Take(50);
    const bool hasLongBlack = UsesVariant4Analysis(GetVariant());
    if (!step.Title(hasLongBlack ? "Dark calibration" : "Measuring CTE") ||
        !(hasLongBlack ? ShootLongBlack(forShot) : MeasureCteShot(forShot, 2.0)))
        return false;
    // Has to come before the clean images, which overwrite the frame that is judged here.
    if (m_pColorCalibration && IsTooNoisy()) {
        complain("Too noisy !");
        if (!acceptNoisy) return false;
    }
    if (m_pColorCalibration && !WriteColorCalibration()) return false;

    // The white image is m_shot itself, not a copy: assembling it replaces the last exposure, and
    // ComputeGains later finds the clean white frame there.
    CleanImages images{m_shot};
    // Owns the memory behind the colour images, so it must live as long as they are used. Outside
    // 6M mode it stays empty and only white is averaged.
    std::array<std::optional<CFrameCopy>, 4> colourImages;
    for (const LightColour colour : m_settings.GetLights()) {
        if (colour != kWhiteLight && GetMode() == kSensor6M)
            images[colour] = colourImages[colour].emplace(m_shot).Get();
    }
    // The order matters: the images must be averaged before the search for faint defects, and the
    // defects filled before gains are computed from the white image.
    if (!AssembleCleanImages(images, rest.Take(500)) || !CleanUpImages(images, rest) || !ComputeGains(rest))
        return false;
    // Continues the fifths of ComputeGains, which gets the same step. Of a span of 1000, gains end
    // at 400, where the report begins, and the writing begins at 800.
    const int fifth = rest.GetSpan() / 5;
    if (!rest.Title("Writing report", 2 * fifth)) return false;
    CheckSensor(images);
    return rest.Title("Writing CCD Gain", 4 * fifth) && WriteGainFiles(scramble);
}
