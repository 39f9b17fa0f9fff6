/*
 * Runs a whole sensor calibration against a simulated old back, and the defect analysis alone on
 * invented images of a bank back. In the first part a shot filter replaces the samples of a shot
 * with values computed from lamp times and exposure, so the tests know which pixels are defective
 * and how sensitive each one is. A calibration goes through Run, ContinueCalibration and
 * FinishCalibration before its result is written to the back. The second part fills one sample
 * buffer, analyses it and collects the findings of several images in the same defect map.
 */
#include "engine/calibration/service/camera_calibration.h"
#include "engine/calibration/service/defects/defect_summary.h"
#include "engine/foundation/progress.h"
#include "simulators/back/old_back.h"
#include "simulators/scene/drawing.h"
#include "tests/support/engine/simulated_back_camera.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The default of -1 matches no column. Passing a defective column leaves just the single pixels in
// the list.
std::vector<SensorPoint> ListDefects(const CSensorDefects& defects, int skippedColumn = -1) {
    std::vector<SensorPoint> points;
    defects.GetMap().ForEach([&](int x, int y) {
        if (x != skippedColumn) points.push_back({x, y});
    });
    return points;
}

struct HostFolder {
    // mkdtemp replaces the X's inside path itself, so after this path names the new folder. The
    // member's initializer has run by then, although it is written further down.
    HostFolder() { EXPECT_TRUE(mkdtemp(path.data())); }
    ~HostFolder() { std::filesystem::remove_all(path); }
    // A file that doesn't exist reads as an empty string.
    std::string Read(const std::string& name) const {
        std::ifstream file(path + "/" + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::string path = testing::TempDir() + "calibration-XXXXXX";
};

// Used both to make the samples and to check the result, so it must give the same value each time
// for one position.
double SensitivityAt(int x, int y) {
    return 0.96 + 0.08 * Random(x, y);
}

// The first rows of an old back on a light box, with a dead and a hot pixel.
class OldBackCalibration : public SimulatedBackTest {
protected:
    OldBackCalibration() {
        Attach<CSimulatedOldBack>().SetShotFilter([](Shot& shot, const SimulatedBody& body, auto) {
            const auto& lamps = body.timings;
            // Indexed by x % 2 + y % 2: 0 where both coordinates are even, 1 where one is odd, 2
            // where both are. Lamp 4 adds equally to all three levels.
            const double levels[] = {0.006 * lamps[1] + 0.003 * lamps[4], 0.003 * (lamps[2] + lamps[4]),
                                     0.0044 * lamps[3] + 0.003 * lamps[4]};
            // Everything is captured by value, because the replacement outlives the locals of this
            // filter. The dark current grows with the exposure: 1000 ms adds 100 counts to the
            // base of 1100, and 900 at the hot pixel.
            shot.replacement = [=, darkCurrent = shot.milliseconds / 10.0](int y,
                                                                           std::span<std::uint16_t> samples) {
                for (int x = 0; x < std::ssize(samples); ++x) {
                    // A pixel gets 85% of its own level and 5% of each of the other two, so the
                    // colours are never fully separated. The dead pixel gets no light but still
                    // has its base and dark current.
                    const double light =
                        x == 700 && y == 40
                            ? 0
                            : 65535 * SensitivityAt(x, y) *
                                  (0.8 * levels[x % 2 + y % 2] + 0.05 * (levels[0] + levels[1] + levels[2]));
                    // The limit comes before the cast, since converting a double beyond the range
                    // of 16 bits is undefined.
                    samples[x] = static_cast<std::uint16_t>(
                        std::min(1100 + darkCurrent * (x == 1501 && y == 33 ? 9 : 1) + light, 65535.0));
                }
            };
        });
        preferences.m_nDarkCorrectionMode = 0;
        // The active area is 3072 by 128 samples, and both planted pixels lie inside it. Their
        // coordinates count from the corner of the full 3120 by 140 frame, as do those in the
        // defect map.
        calibration.emplace(camera, host, CCDLayout::Plain(3120, 140, {26, 6, 3098, 134}));
        CalibrationSettings& settings = calibration->GetSettings();
        settings.m_bAdjustADC = settings.m_bLightBoxCalibration = false;
        settings.m_nNumBlackShots = 2;
        settings.m_Light[kRedLight][1] = 90;
    }
    bool Run(const CalibrationStep& step = {}) {
        CCameraBackParams params = CCameraBackParams::Of(*camera.GetProtocol());
        return calibration->RunCalibration(step, "6417_3", params, true);
    }

    // The host takes the folder's path, and the calibration takes the host, so they must be
    // declared in this order and are destroyed in reverse.
    HostFolder folder;
    CCalibrationHost host{folder.path};
    std::optional<CCameraCalibration> calibration;
};

TEST_F(OldBackCalibration, FindsTheDefectsEvensTheGainsAndWritesThemBack) {
    ASSERT_TRUE(Run()) << folder.Read(host.kRunLogName);
    ASSERT_TRUE(calibration->ContinueCalibration(nullptr, {}));
    ASSERT_EQ(calibration->GetRoundCount(), 2) << folder.Read(host.kRunLogName);
    ASSERT_TRUE(calibration->FinishCalibration({}));
    EXPECT_THAT(ListDefects(calibration->GetDefects()), testing::Contains(SensorPoint{700, 40}));
    // The dead pixel must be found. The hot one may be listed too, but no healthy pixel besides.
    EXPECT_LE(ListDefects(calibration->GetDefects()).size(), 2);
    EXPECT_THAT(folder.Read(host.kRunLogName), HasSubstr("The sensor is OK"));
    // The flat image holds the correction, which is the inverse of the sensitivity: about 33275
    // where that is 1, and 34661 where it is 0.96. Row 70 avoids both planted pixels.
    for (int x = 1000; x < 1100; ++x)
        ASSERT_NEAR(calibration->GetFlatImage().At(x, 70) * SensitivityAt(x, 70) / 33275, 1, 0.005) << x;

    CProgress progress;
    EXPECT_EQ(calibration->WriteToBack(progress), BackResult::kOK);
}

TEST_F(OldBackCalibration, ACancelledFinishLeavesNoGainFile) {
    ASSERT_TRUE(Run());
    for (const int position : {0, 100, 600, 870}) {
        // The callback cancels as soon as the reported position reaches the given one; 0 cancels
        // at the first report. The same run can be finished again after each cancelled attempt.
        EXPECT_FALSE(calibration->FinishCalibration({[=](int now, const char*) { return now >= position; }}));
        EXPECT_EQ(host.FileLength("Back_6417_3.ccd"), 0) << position;
    }
    EXPECT_FALSE(host.WriteFile("Back_../x.ccd", {}));
}

class NewerSensors : public testing::TestWithParam<int> {};

// The parameter serves as calibration mode and as variant. The defects object lives through all
// analyses, so the bright column 200 from the dark image still counts when column 203 is found
// later.
TEST_P(NewerSensors, ShowTheirDefectsAndAreRefusedForCloseColumns) {
    const HostFolder folder;
    CCalibrationHost host(folder.path);
    const CCDLayout layout = CCDLayout::OfBankBack(640, 480);
    CSensorDefects defects(layout.width, layout.height, host);
    defects.GetSummary().m_nCalibrationMode = GetParam();
    // The analysis sees this buffer through a view, and each call of analyse overwrites it
    // completely.
    std::vector<std::uint16_t> samples(layout.SampleCount());
    DefectAnalysis analysis{.layout = layout,
                            .defects = defects,
                            .log = host,
                            .image = {samples.data(), layout.width, layout.height},
                            .variant = GetParam(),
                            .voltsPerCount = 2e-5};
    const auto analyse = [&](AnalysisKind kind, const auto& signal) {
        for (int y = 0; y < layout.height; ++y) {
            for (int x = 0; x < layout.width; ++x)
                analysis.image.At(x, y) = static_cast<std::uint16_t>(
                    1090 + 20 * Random(x, y) + (layout.active.Contains(x, y) ? signal(x, y) : 0));
        }
        DetectDefects(analysis, kind, AnalysisPass::kColumns);
        // Variant 3 needs a second pass for its pixels. For the others the column pass must
        // already find them, as the expectations are the same.
        if (GetParam() == 3) DetectDefects(analysis, kind, AnalysisPass::kPixels);
    };
    analyse(AnalysisKind::kDark, [](int x, int y) { return x == 200 ? 150 : x == 91 && y == 77 ? 3000 : 0; });
    // x & y & 1 is 1 where both coordinates are odd, so those pixels are brighter, as if of
    // another colour. The pixel at 410, 300 must be compared with the 30000 of its own kind.
    analyse(AnalysisKind::kWhite,
            [](int x, int y) { return x == 410 && y == 300 ? 24000 : 30000 + 4000 * (x & y & 1); });
    EXPECT_EQ(defects.GetColumnState(200), ColumnDefect::kBrightInDark);
    EXPECT_THAT(ListDefects(defects, 200), ElementsAre(SensorPoint{91, 77}, SensorPoint{410, 300}));
    EXPECT_TRUE(SummarizeDefects(defects, layout.active, host));

    // Column 203 is three away from column 200. One bad column was accepted above, but two this
    // close are refused.
    analyse(AnalysisKind::kWhite, [](int x, int) { return x == 203 ? 2000 : 30000; });
    EXPECT_EQ(defects.GetColumnState(203), ColumnDefect::kDead);
    EXPECT_FALSE(SummarizeDefects(defects, layout.active, host));
    EXPECT_EQ(defects.GetSummary().m_szSummary, "Too little defect separation!");
}

INSTANTIATE_TEST_SUITE_P(Variants, NewerSensors, testing::Values(3, 4, 6, 7));

}  // namespace
