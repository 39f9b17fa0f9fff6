// What the preview does for one step of a slider, a rotation or a zoom on a picture of 2 million pixels,
// beside a copy of them.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "Win/Source/preview/view/preview_updater.h"
#include "engine/foundation/threads/parallel_for.h"
#include "platform/window/drawing/dc.h"

namespace {

// Each benchmark hands its step to Measure, which builds a new Scene, holds the work to one thread
// and times the step from the random backup bitmap into the picture. SliderStep also draws the
// result into the scene's device context. The rate counts the pixels of the whole picture even
// when it is drawn smaller, so the runs compare directly.
constexpr CRect kWhole(0, 0, 1760, 1136);

struct Scene {
    Scene() {
        for (CImageDIB* bitmap : {&backup, &picture})
            bitmap->Create(kWhole.Width(), kWhole.Height());
        std::minstd_rand random;
        // The generator keeps its default seed, so every run works on the same bytes.
        for (std::uint8_t& byte : backup.GetPixels())
            byte = static_cast<std::uint8_t>(random());
        screen.CreateDIBSection(kWhole.Width(), kWhole.Height(), &screenPixels);
        dc.CreateCompatibleDC(nullptr);
        dc.SelectObject(&screen);
    }
    CPreviewImageDIB backup;
    CPreviewImageDIB picture;
    CBitmap screen;
    void* screenPixels = nullptr;
    // Declared after screen, so it is destroyed first and the bitmap outlives the context it is
    // selected into.
    CDC dc;
};

template <typename Step>
void Measure(benchmark::State& state, Step step) {
    const CThreadLimit oneThread(1);
    Scene scene;
    for (auto _ : state) {
        step(scene);
        // Makes the compiler treat the written pixels as read, so the step cannot be dropped.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kWhole.Width() * kWhole.Height());
}

void PeerCopy(benchmark::State& state) {
    Measure(state, [](Scene& scene) {
        std::memcpy(scene.picture.GetBits(), scene.backup.GetBits(), scene.backup.GetTotalBytes());
    });
}

void SliderStep(benchmark::State& state) {
    LevelTables tables{};
    // Hides from the compiler that the tables are all zero, which it could otherwise use to
    // shorten the lookup.
    benchmark::DoNotOptimize(tables);
    Measure(state, [&](Scene& scene) {
        PixelLookup(tables).Apply(scene.backup.GetPixels(), scene.picture.GetBits());
        // As a preview lies in its window: as large as it is, or shrunk to fit.
        const auto percent = static_cast<int>(state.range(0));
        // Multiplies before dividing, as percent / 100 alone would be 0 below 100. At 60 percent
        // the target is 1056 by 681.
        scene.picture.Draw(&scene.dc, {0, 0, kWhole.Width() * percent / 100, kWhole.Height() * percent / 100},
                           kWhole);
    });
}

void Resample(benchmark::State& state) {
    Measure(state, [&](Scene& scene) {
        scene.picture.SetOrientation({.rotation = static_cast<std::int16_t>(state.range(0))});
        scene.picture.Resample(scene.backup);
    });
}

BENCHMARK(PeerCopy)->Unit(benchmark::kMillisecond);
BENCHMARK(SliderStep)->ArgName("percent")->Arg(100)->Arg(60)->Arg(30)->Unit(benchmark::kMillisecond);
BENCHMARK(Resample)->ArgName("rotation")->Arg(0)->Arg(90)->Unit(benchmark::kMillisecond);

}  // namespace
