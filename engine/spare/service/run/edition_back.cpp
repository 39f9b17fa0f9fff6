// What only the edition back needs: its pixel correction data, and the test of a calibrated back.
#include <numeric>

#include "engine/calibration/edition/pixel_correction.h"
#include "engine/calibration/edition/readout_correction.h"
#include "engine/camera/firmware/firmware_files.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/rawprocessing/sample_codes.h"
#include "engine/spare/service/run/run_helpers.h"

namespace {

// Empty when there is no such file.
FileBytes ReadFirmwareFile(const std::string& name) {
    return ReadFirmwareFolderFile(name).value_or(FileBytes());
}

// The part of a readout that becomes the image.
bool WriteImageDump(CCalibrationHost& host, const char* name, const SensorPlane& readout,
                    const CCDLayout& layout) {
    // The reordering works on a copy, so the caller's frame stays in readout order for later use.
    const CFrameCopy copy(readout);
    return host.WriteFile(name, {layout.ReorderReadout(copy.Get()).Bytes()});
}

void DescribeLayout(PixelCorrectionHeader& header, const CCDLayout& layout) {
    header.leftMargin = ClampToSample(layout.active.left);
    header.topMargin = ClampToSample(layout.active.top);
    // The offset is added on both sides: an active width of 4000 with an offset of 2 gives 4004.
    // The header's offsets must therefore be set before this call.
    header.width = ClampToSample(layout.active.Width() + 2 * header.xOffset);
    header.height = ClampToSample(layout.active.Height() + 2 * header.yOffset);
}

// False when many samples lie further than a standard deviation from their mean, or the greens differ.
bool JudgeFrame(const SensorPlane& frame, const SensorRect& region, CCalibrationLog& log) {
    std::array<double, 4> means;
    bool isGood = true;
    for (int phase = 0; phase < 4; ++phase) {
        const auto forEach = [&](const auto& visit) {
            // Visits one phase of the 2 by 2 pattern: phase 2 starts one row down in the first
            // column, phase 3 one row down and one to the right.
            for (int y = region.top + phase / 2; y < region.bottom; y += 2) {
                for (int x = region.left + phase % 2; x < region.right; x += 2)
                    visit(frame.At(x, y));
            }
        };
        Moments moments;
        // Two passes are needed, because the mean and deviation must be known before outliers can
        // be counted.
        forEach([&](int value) { moments.Add(value); });
        const double mean = means[phase] = moments.Mean();
        const double deviation = moments.Deviation();
        int outliers = 0;
        forEach([&](int value) {
            // Both bounds are cut to whole numbers and only the lower one is inside. With mean
            // 1000.6 and deviation 10, a value of 990 passes and 1010 counts as an outlier.
            outliers +=
                value < static_cast<int>(mean - deviation) || value >= static_cast<int>(mean + deviation);
        });
        log.LogLine(StringPrintf("clr=%d mean=%.0f stdDev=%.0f cnt=%d", phase, mean, deviation, outliers));
        log.LogDouble(mean);
        // The limit is a number of samples, not a share, so it is stricter for a larger region.
        // All four phases are still logged after one fails.
        isGood = isGood && outliers <= 10000;
    }
    log.LogValue("", true);
    // Phases 1 and 2 are the greens and must agree within one percent: against 1000, from 990 to
    // 1010.
    return isGood && means[1] <= 1.01 * means[2] && means[1] >= 0.99 * means[2];
}

}  // namespace

void CCameraCalibration::SetEditionSensorParameters(const EdgeMeasurements& edges,
                                                    const std::vector<Diffusion>& columns) {
    CrosstalkModel model;
    model.rowSlope = edges.verticalInefficiency;
    model.constant = edges.horizontalInefficiency;
    for (const auto& [red, green, blue] : columns)
        model.verticalTable.push_back({red, green, green, blue});
    // It is measured at the left edge, and counts against the left neighbour.
    model.horizontal.fill({-edges.crosstalk, -edges.crosstalk, 0, 0});
    m_pPixelCorrection->SetCrosstalkModel(model);
}

bool CCameraCalibration::ShootEditionLongBlack(const CalibrationStep& step) {
    CalibrationStep rest = step;
    const auto shoot = [&] { return Shoot(CalibrationShot::kCurrentLight, rest.Take(step.GetSpan() / 3)); };
    if (!shoot()) return false;
    // The first frame moves to m_dark, the second to a copy, and the third stays in m_shot, so all
    // three are at hand for the median.
    m_dark.CopyFrom(m_shot);
    if (!shoot()) return false;
    const CFrameCopy second(m_shot);
    if (!shoot()) return false;
    DescribeLayout(m_pPixelCorrection->GetHeader(), m_layout);
    m_pPixelCorrection->SetBlackImageFromMedian(m_dark.All(), second.Get().All(), m_shot.All(),
                                                m_layout.width);
    // The result is not checked, so a failed dump does not fail the calibration.
    m_host.WriteFile("b15s.raw", {m_dark.Bytes()});
    return true;
}

bool CCameraCalibration::WriteSensorCorrectionFile() {
    PixelCorrectionHeader& header = m_pPixelCorrection->GetHeader();
    const CDateTime now = m_camera.GetHostDateTime();
    header.date = {now.GetYear(), now.GetMonth(),  now.GetDay(),
                   now.GetHour(), now.GetMinute(), now.GetSecond()};
    // Both start at zero because the result of the query is ignored.
    double power = 0;
    double sensor = 0;
    (void)m_camera.GetProtocol()->GetSensorTemperatures(power, sensor);
    // Stored in steps of 1/256 degree, so 25.5 becomes 6528.
    header.temperature = ClampToSample(256 * sensor);
    // The sum is taken over the whole file, header included, so its own field must be zero while
    // the bytes are added up.
    header.checkSum = 0;
    const CPixelBitmap& map = m_defects.GetMap();
    m_pPixelCorrection->SetDefectBitmap(map.GetWords(), map.GetWordsPerRow(), header.GetFirstColumn(),
                                        header.GetFirstRow());
    m_pPixelCorrection->SetGainImage({m_flat.All(), m_layout.width});
    // These files come first, and a failure in one of them keeps the correction file from being
    // written.
    if (!m_host.WriteFile("Gain.raw", {m_flat.Bytes()}) || !m_host.WriteFile("Bad.raw", {map.GetBytes()}) ||
        !WriteImageDump(m_host, "BDump.raw", m_dark, m_layout) ||
        !WriteImageDump(m_host, "GDump.raw", m_flat, m_layout))
        return false;

    FileBytes file = m_pPixelCorrection->Write();
    // Only the low 16 bits are kept: a sum of 70000 is stored as 4464. The header is then written
    // again over the start of the file, now with the sum in it.
    header.checkSum = static_cast<std::uint16_t>(std::accumulate(file.begin(), file.end(), 0u));
    std::ranges::copy(header.Write(), file.begin());
    return m_host.WriteFile(m_files.GetCcdName(), {file});
}

void CCameraCalibration::CorrectStoredReadouts() {
    CBackPixelCorrection correction;
    // The frame must hold a full edition readout, since m_shot serves as the working buffer below.
    if (m_layout.SampleCount() < kEditionReadoutWidth * kEditionReadoutHeight ||
        !correction.Read(ReadFirmwareFile("Marlo.ccd")))
        return;
    for (int number = 1; number <= 3; ++number) {
        const FileBytes dump = ReadFirmwareFile(StringPrintf("dump%d.raw", number));
        if (dump.empty()) continue;
        // Copies no more than the smaller of the two sizes; after a short dump the rest of m_shot
        // keeps its old samples.
        std::copy_n(dump.begin(), std::min(dump.size(), m_shot.Bytes().size()), m_shot.Bytes().begin());
        if (!CorrectBackRawImage(correction, m_shot.All(), {.swapsInput = true, .swapsOutput = true}))
            continue;
        WriteDumpFile(StringPrintf("corr%d.raw", number), {reinterpret_cast<const char*>(m_shot.samples),
                                                           2 * correction.GetHeader().GetPixelCount()});
    }
}

bool CCameraCalibration::TestCalibration(const CalibrationStep& step) {
    step.Title("Test calibration", step.GetSpan());
    m_host.LogLine("Test calibration");
    // Overwrites m_shot, so it runs before the test frames are shot.
    CorrectStoredReadouts();
    const SensorPlane image = GetFrameOf(CalibrationShot::kImage);
    CalibrationStep rest = step;
    bool isGood = true;
    // Frames 0 and 1 use light 0, and frames 2 to 4 use lights 1 to 3; frames 5 to 9 repeat this.
    // The first five are judged in the image frame, the others in m_shot.
    for (int frame = 0; frame < 10; ++frame) {
        // The first frame of each five only warms the lamps up.
        const int colour = std::max(frame % 5 - 1, 0);
        const bool isImage = frame < 5;
        const LightSetting& light = m_settings.m_Light[colour];
        SetCurrentLight(light, static_cast<int>(std::ranges::max(light) + m_settings.m_fIntegrationMargin));
        if (!Shoot(isImage ? CalibrationShot::kImage : CalibrationShot::kCurrentLight,
                   rest.Take(step.GetSpan() / 10), {.correct = false, .dump = true}))
            return false;
        if (frame % 5 == 0) continue;
        m_host.LogValue(isImage ? "Raw" : "Bayer");
        m_host.LogValue(StringPrintf("%s light", kLightTitles[colour]));
        // A poor frame only clears the flag, so the remaining lights are still shot and logged,
        // whereas a failed shot ends the test at once.
        isGood &= isImage ? JudgeFrame(image, image.Bounds().Inset(4, 4), m_host)
                          : JudgeFrame(m_shot, m_layout.active, m_host);
    }
    return isGood;
}
