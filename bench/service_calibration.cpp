// The defect analyses and the finish of a calibration, on sensors of one width and growing height: their
// pixels a second shall not fall. Beside them, a copy of the frame.
#include <benchmark/benchmark.h>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/spare/service/camera_calibration.h"
#include "simulators/back/bank_back.h"
#include "simulators/light_box/light_box.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/engine/simulated_transport.h"
#include "tests/support/test_clock.h"

namespace {

// Rig joins a simulated back and light box to a camera and brings a calibration to the point where
// it can shoot. The benchmarks then time one part each: copying a frame, detecting defects in a
// dark and a white frame, or finishing a calibration whose rounds were run beforehand. The shots
// are taken outside the timed loops. Rates use the layout's sample count, so runs of different
// heights can be compared.
constexpr int kWidth = 4080;

// A camera that returns no stream for the CCD file or the pixel file, and makes SetRawSize public
// so Rig can set the size.
struct Camera : CCamera {
    Camera() : CCamera(nullptr) {}
    using CCamera::SetRawSize;
    std::string GetSoftwareVersion() override { return "Bench"; }
    std::unique_ptr<CStream> FetchCCDFile() override { return nullptr; }
    std::unique_ptr<CStream> FetchPixelFile() override { return nullptr; }
};

// A hot pixel in every fourth row, and two bad columns.
SensorTraits MakeSensor(int height) {
    SensorTraits sensor{.height = height,
                        .flaws = {SensorFlaw::DeadColumn(200), SensorFlaw::BrightColumn(3351)}};
    // The flaws grow with the height, which keeps their density even: 160 hot pixels at 680 rows,
    // 1350 at 5440. The column stays from 60 to 4059, within the width; row 40 gives 60 + 5240 %
    // 4000 = 1300.
    for (int row = 40; row < height; row += 4)
        sensor.flaws.push_back(SensorFlaw::HotPixel(60 + row * 131 % 4000, row));
    return sensor;
}

// The larger bank back on the light box.
struct Rig {
    explicit Rig(int height) : lightBox(back, MakeSensor(height)) {
        CreateCameraPreferences();
        camera.AttachInterface(&transport, false);
        bool isNew = false;
        camera.SetRawSize(kWidth + 10, height + 10, isNew);
        camera.GetRawProcessor()->SetupSensorKind46(kSensor22M);
        // Made only here, after the camera has its interface, raw size and sensor kind; hence the
        // std::optional.
        calibration.emplace(camera, host);
        // The constructor returns only once PrepareBack has answered true, so the benchmarks get a
        // prepared calibration.
        while (!calibration->PrepareBack())
            Sleep(50);
    }

    void CountPixels(benchmark::State& state) const {
        state.SetItemsProcessed(state.iterations() * calibration->GetLayout().SampleCount());
    }

    TestClock clock;
    // The order of the members matters: the light box and the transport take the back in their
    // constructors, and the calibration, declared last, is destroyed before the camera and the
    // host it was given.
    CSimulatedBankBack back{{.largeSensor = true}};
    CSimulatedLightBox lightBox;
    SimulatedTransport transport{back};
    Camera camera;
    MemoryStreamFactory files;
    CCalibrationHost host{CFileSpec()};
    std::optional<CCameraCalibration> calibration;
};

void CopyFrame(benchmark::State& state) {
    Rig rig(static_cast<int>(state.range()));
    for (auto _ : state)
        rig.calibration->CopyProcessorDark();
    rig.CountPixels(state);
}
BENCHMARK(CopyFrame)->Arg(5440)->Unit(benchmark::kMillisecond);

// All tests of a dark and of a white frame. The second argument is the variant whose analysis runs.
void AnalyseDefects(benchmark::State& state) {
    Rig rig(static_cast<int>(state.range(0)));
    CCameraCalibration& calibration = *rig.calibration;
    calibration.ShootLight({}, 230, {});
    // The dark frame is put aside first, because the next shot takes its place as the shot image.
    calibration.GetDarkImage().CopyFrom(calibration.GetShotImage());
    calibration.ShootLight({0, 30, 380, 80, 220}, 430, {});
    DefectAnalysis analysis{.layout = calibration.GetLayout(),
                            .defects = calibration.GetDefects(),
                            .log = rig.host,
                            .image = {},
                            .variant = static_cast<int>(state.range(1)),
                            .voltsPerCount = 2e-5,
                            .allowedDeviation = {0.12f, 0.12f, 0.12f, 0.12f}};
    for (auto _ : state) {
        // Cleared once a pass, before both frames, so each pass starts alike and the white frame
        // is analysed after the dark one's findings.
        calibration.GetDefects().ClearDefects();
        for (const AnalysisKind kind : {AnalysisKind::kDark, AnalysisKind::kWhite}) {
            analysis.image =
                kind == AnalysisKind::kDark ? calibration.GetDarkImage() : calibration.GetShotImage();
            DetectDefects(analysis, kind, AnalysisPass::kColumns);
            // Only this variant gets a separate pass for pixels; the others make the column pass
            // alone.
            if (analysis.variant == kSensorOld16M) DetectDefects(analysis, kind, AnalysisPass::kPixels);
        }
    }
    // A pass analyses two frames but counts the samples of one.
    rig.CountPixels(state);
}
// Two heights by four variants make eight runs. The variant changes only the analysis; Rig sets up
// the same sensor kind for all of them.
BENCHMARK(AnalyseDefects)->ArgsProduct({{680, 5440}, {2, 3, 6, 7}})->Unit(benchmark::kMillisecond);

// Of three rounds, with its long black frame and its files.
void Finish(benchmark::State& state) {
    Rig rig(static_cast<int>(state.range()));
    CCameraCalibration& calibration = *rig.calibration;
    // A reference, so the changes below reach the calibration itself. They are made before
    // RunCalibration starts the first round.
    CalibrationSettings& settings = calibration.GetSettings();
    settings.m_nNumBlackShots = 2;
    settings.m_bShootRed = settings.m_bShootGreen = settings.m_bShootBlue = false;
    CCameraBackParams params = CCameraBackParams::Of(*rig.camera.GetProtocol());
    // One round by RunCalibration and two by ContinueCalibration. The && stops at the first
    // failure, which the loop then reports.
    const bool isReady = calibration.RunCalibration({}, "1", params, false) &&
                         calibration.ContinueCalibration(nullptr, {}) &&
                         calibration.ContinueCalibration(nullptr, {});
    for (auto _ : state) {
        if (!isReady || !calibration.FinishCalibration({})) state.SkipWithError("The calibration failed.");
    }
    rig.CountPixels(state);
}
// The number of passes is fixed at two, and both finish the same calibration, as the rounds are
// not repeated.
BENCHMARK(Finish)->Arg(680)->Arg(2720)->Arg(5440)->Iterations(2)->Unit(benchmark::kMillisecond);

}  // namespace
