// The raw processor on 22 million samples, in samples or output pixels a second, beside a copy of the plane.
// The argument of the series is the number of threads.

#include <benchmark/benchmark.h>

#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "tests/engine/rawprocessing/test_sensor.h"

namespace {

// Exposure prepares a processor with a patterned raw plane, marked defects and a saved readout.
// Receive restores the readout in each pass and takes it through the steps of one shot, while
// AssembleFourShots joins four shots into a three-channel picture. DevelopSeries starts from such
// a picture, made synthetically, and runs the full-size processing on it. CopyPlane gives the cost
// of the bare copy to judge the others by.
constexpr std::int32_t kWidth = 4080;
constexpr std::int32_t kHeight = 5440;

struct Exposure {
    Exposure() {
        sensor.processor.SetupSensorKind46(6);
        sensor.Fill(RawPlane::kRaw, [this](std::int32_t row, std::int32_t column) {
            // Active samples form tiles of 50 rows by 70 columns in five levels, 6000 apart. Row
            // 120, column 300 gives (2 + 4) % 5 = 1, so 1000 + 6000 plus noise; samples outside
            // the active area get 1000 plus noise.
            return 1000 + NoiseAt(row, column, 200) +
                   (sensor.IsActive(row, column) ? (row / 50 + column / 70) % 5 * 6000 : 0);
        });
        readout = sensor.Raw();
        for (std::int32_t i = 0; i < 5000; ++i) {
            // One defect in each of the first 5000 rows, the column moving by 37 and wrapping at
            // the width: row 111 gives 4107 % 4080 = 27.
            sensor.processor.GetDefectMap().Mark(i, i * 37 % kWidth);
        }
    }

    // Declared before the sensor, so the preferences exist before its processor is made and are
    // still there when it is destroyed.
    TestPreferences preferences;
    TestSensor sensor{kWidth, kHeight};
    // Kept apart from the raw plane, so a pass can start again from unprocessed samples.
    Samples readout;
};

void CountPixels(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

void CopyPlane(benchmark::State& state) {
    Exposure exposure;
    for (auto _ : state) {
        std::ranges::copy(exposure.readout, exposure.sensor.processor.GetRawPlane().begin());
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(CopyPlane)->Unit(benchmark::kMillisecond);

void Receive(benchmark::State& state, std::uint8_t darkCorrectionMode, bool withCurves, bool withPreview) {
    Exposure exposure;
    CRawProcessor& processor = exposure.sensor.processor;
    exposure.preferences.m_nDarkCorrectionMode = darkCorrectionMode;
    processor.InstallBlackShot(nullptr, nullptr, nullptr);
    CCDCalibrationBlock curves{
        4, 3, {0, 1, 1, 0, 0, 0, 0, 0, 2, 1, 1, 0, 0, 0, 4000, 0, 3000, 20, 20000, 90}};
    curves.data.insert(curves.data.end(), {1, 1, 1, 9, 0, 0, 793, 472, 0, 3000, 0, 0, 1, 0, 0, 0});
    // Only the new elements get the value 4096, so the 20 + 16 = 36 values grow to 44.
    curves.data.resize(curves.data.size() + 8, 4096);
    if (withCurves) processor.SetCCDCalibration(&curves, false);
    // The receiver does nothing, so what this adds to the time is the making of the preview, not
    // its use.
    if (withPreview)
        processor.SetPreviewSampling(
            {[](std::int32_t, std::int32_t, std::int32_t, const std::uint16_t*) {}, 8, {}});
    for (auto _ : state) {
        // Timed with the rest; subtract the time of CopyPlane to get the processing alone.
        std::ranges::copy(exposure.readout, processor.GetRawPlane().begin());
        // The three calls make up one shot and must stay in this order: start, analyse, finish.
        processor.StartShot(0, RawShotKind::kImage);
        processor.AnalyzeImage();
        processor.FinishShot();
    }
    CountPixels(state);
}
BENCHMARK_CAPTURE(Receive, BlackShot, 4, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Receive, BlackShotAndPreview, 4, false, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Receive, BlackShotAndCurves, 4, true, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Receive, DarkFrame, 0, false, false)->Unit(benchmark::kMillisecond);

// The work is spread over threads, so CPU time is taken from the whole process and the rates
// follow the wall clock. By default only the CPU time of the main thread would count.
void OnThreads(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}

void AssembleFourShots(benchmark::State& state, std::int32_t rotation) {
    // Holds for as long as the object lives, so it stands before all the work of the benchmark.
    const CThreadLimit limit(static_cast<std::int32_t>(state.range(0)));
    Exposure exposure;
    CRawProcessor& processor = exposure.sensor.processor;
    processor.SetRotation(rotation);
    // The first factor is a std::size_t, so the product is computed in that type. The size holds
    // for both rotations, as turning only swaps the sides.
    Samples picture(std::size_t{3} * kWidth * kHeight);
    for (auto _ : state) {
        CMultiShotImage series(MultiShotKind::kFourShots, true);
        // The output sizes are asked of the processor after SetRotation. The first number is a
        // line's length in samples, three to a pixel.
        series.SetTarget(picture, 3 * processor.OutputWidth(true), processor.OutputWidth(true),
                         processor.OutputHeight(true));
        for (std::uint32_t shot = 0; shot < 4; ++shot) {
            // All four shots use the same raw plane; only the levels differ, from 9000 for shot 0
            // to 9003 for shot 3.
            const ChannelLevels levels{9000 + shot, 9000 + shot, 9000 + shot};
            series.AddShot(processor, &levels, nullptr, false);
        }
    }
    CountPixels(state);
}
BENCHMARK_CAPTURE(AssembleFourShots, Upright, 0)->Apply(OnThreads);
BENCHMARK_CAPTURE(AssembleFourShots, Sideways, 90)->Apply(OnThreads);

// 16 shots of a sensor of half the size give the same number of pixels.
void DevelopSeries(benchmark::State& state, std::int32_t shots, bool render) {
    const CThreadLimit limit(static_cast<std::int32_t>(state.range(0)));
    const TestPreferences preferences;
    TestSensor sensor(shots == 16 ? kWidth / 2 : kWidth, shots == 16 ? kHeight / 2 : kHeight);
    sensor.processor.BeginCapture(shots, 3, nullptr, 0);
    Samples assembled(std::size_t{3} * kWidth * kHeight);
    for (std::int32_t i = 0; i < std::ssize(assembled); ++i) {
        // Tiles of 37 columns by 41 rows in three levels, with 2000 more for each further channel.
        // Pixel 40 of row 0 lies in tile 1, so its samples are 12000, 14000 and 16000 plus noise.
        assembled[i] =
            3000 + (i / 3 % kWidth / 37 + i / 3 / kWidth / 41) % 3 * 9000 + i % 3 * 2000 + NoiseAt(0, i, 200);
    }
    Samples picture = assembled;
    std::vector<std::uint8_t> scratch(CRawProcessor::ScratchSize(kWidth));
    for (auto _ : state) {
        // ProcessFullSize works on picture itself, so each pass refills it from the untouched
        // copy.
        std::ranges::copy(assembled, picture.begin());
        CTaskQueues queues;
        sensor.processor.ProcessFullSize(scratch, picture, queues, true, 0, render);
    }
    CountPixels(state);
}
BENCHMARK_CAPTURE(DevelopSeries, FourShots, 4, true)->Apply(OnThreads);
BENCHMARK_CAPTURE(DevelopSeries, SixteenShots, 16, true)->Apply(OnThreads);
BENCHMARK_CAPTURE(DevelopSeries, FourShotsFiltered, 4, false)->Apply(OnThreads);

}  // namespace
