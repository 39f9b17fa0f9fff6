// The dust repair of a grainy picture with dirt, in pixels a second on one thread. Its search for dust has to
// cost the same at every resolution, though its window grows from 3 x 3 to 27 x 27 pixels.

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "engine/pipeline/film_repair/dust_window.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "tests/engine/pipeline/damaged_picture.h"

namespace {

// Makes one synthetic picture and times what the film repair needs for it, with parts of the work
// switched off in turn, beside a plain copy of the same samples. MeasurePass gives a manager its
// settings, puts the picture in line by line and takes out what is ready. DustSearch instead fills
// a manager with 60 lines and times the labelling alone. The order of calls matters: Configure
// resets the settings, so changes come after it, and Setup follows them before the first line.
constexpr std::int32_t kWidth = 6000;
constexpr std::int32_t kHeight = 800;

// The picture is made at the first call and then shared, which in these benchmarks falls before
// the timed loop.
const Picture& GetPicture() {
    static const Picture picture = [] {
        Picture made = MakeGrainyPicture(kWidth, kHeight, 250);
        AddDirt(made);
        return made;
    }();
    return picture;
}

// The resolution is the benchmark's argument, so a benchmark that comes here has to be registered
// with one.
void Configure(CFilmRepairManager& manager, benchmark::State& state) {
    manager.SetResolution(static_cast<double>(state.range(0)));
    manager.SetWidth(kWidth);
    manager.ResetSettings();
}

void CopyLines(benchmark::State& state) {
    const Picture& picture = GetPicture();
    std::vector<std::uint16_t> copy(picture.samples.size());
    for (auto _ : state) {
        // Samples have 16 bits, hence two bytes for each.
        std::memcpy(copy.data(), picture.samples.data(), copy.size() * 2);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
BENCHMARK(CopyLines);

void MeasurePass(benchmark::State& state, void (*change)(CFilmRepairSettings&)) {
    const Picture& picture = GetPicture();
    CFilmRepairManager manager(14, 1.0);
    std::vector<std::uint16_t> line(3 * kWidth);
    for (auto _ : state) {
        // Setting up is inside the timed loop, because a manager whose input was finished has to
        // start anew for the next pass.
        Configure(manager, state);
        change(manager.GetSettings());
        manager.Setup();
        for (std::int32_t y = 0; y < kHeight; ++y) {
            manager.PutLine(picture.Line(y));
            // One line put in may make none or several ready, so this asks until the answer is no
            // longer kOK. The lines overwrite one another, as nobody looks at them.
            while (manager.GetLine(line.data()) == CFilmRepairManager::kOK) {
            }
        }
        // After this the second loop takes out what was still held back, so the end of the picture
        // is timed too.
        manager.SetInputFinished();
        while (manager.GetLine(line.data()) == CFilmRepairManager::kOK) {
        }
    }
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

void WholePass(benchmark::State& state) {
    MeasurePass(state, [](CFilmRepairSettings&) {});
}
BENCHMARK(WholePass)->Arg(600)->Arg(1200)->Arg(2400)->Arg(4000)->Arg(6000)->Unit(benchmark::kMillisecond);

void PassWithoutSmoothing(benchmark::State& state) {
    MeasurePass(state, [](CFilmRepairSettings& settings) { settings.SetSmoothing(false); });
}
BENCHMARK(PassWithoutSmoothing)->Arg(4000)->Unit(benchmark::kMillisecond);

void PassWithoutLineSearch(benchmark::State& state) {
    MeasurePass(state, [](CFilmRepairSettings& settings) {
        // Smoothing is off here too, so the difference from PassWithoutSmoothing is the second
        // level alone.
        settings.SetSmoothing(false);
        settings.SetSecondLevel(0);
    });
}
BENCHMARK(PassWithoutLineSearch)->Arg(4000)->Unit(benchmark::kMillisecond);

void PassWithoutDust(benchmark::State& state) {
    MeasurePass(state,
                [](CFilmRepairSettings& settings) { settings.SetDustMode(CFilmRepairSettings::kOff); });
}
BENCHMARK(PassWithoutDust)->Arg(4000)->Unit(benchmark::kMillisecond);

void DustSearch(benchmark::State& state) {
    const Picture& picture = GetPicture();
    CFilmRepairManager manager(14, 1.0);
    Configure(manager, state);
    manager.Setup();
    constexpr std::int32_t lines = 60;
    for (std::int32_t y = 0; y < lines; ++y) {
        manager.PutLine(picture.Line(y));
    }
    // Rounds to the nearest pixel: 600 gives 1.83, cut to 1 and a window of 3 x 3; 6000 gives
    // 13.83, cut to 13 and 27 x 27.
    const std::int32_t radius = static_cast<std::int32_t>(state.range(0) / 450.0 + 0.5);
    DustWindow window(manager, kWidth, radius);
    window.SetThreshold(2);
    std::vector<std::uint8_t> labels(kWidth);
    // Leaves out the lines whose window would not fit into the 60: radius 1 leaves 57 lines,
    // radius 13 leaves 33. The pixel count below uses the same number, so the speeds stay
    // comparable.
    const std::int32_t searched = lines - 2 * radius - 1;
    for (auto _ : state) {
        state.PauseTiming();
        // Every pass searches the same lines again, and the way back to the first is not timed.
        window.MoveTo(radius);
        state.ResumeTiming();
        for (std::int32_t i = 0; i < searched; ++i) {
            window.LabelNextLine(labels.data());
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kWidth * searched);
}
BENCHMARK(DustSearch)->Arg(600)->Arg(1200)->Arg(2400)->Arg(4000)->Arg(6000)->Unit(benchmark::kMicrosecond);

}  // namespace
