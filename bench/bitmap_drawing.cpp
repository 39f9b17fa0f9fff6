// Drawing a photograph of 6 million pixels, plain and under the crop mask, beside a copy of its pixels.
#include <benchmark/benchmark.h>

#include <cstring>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Source/framework/bitmaps/image_dib.h"
#include "platform/window/drawing/dc.h"

namespace {

// Times the drawing of a bitmap into a memory device context. Measure builds a Scene from the
// benchmark's argument outside the timing, then calls the given drawing once a pass; PeerCopy
// replaces the drawing by a memcpy between the same two bitmaps.
constexpr CRect kWhole(0, 0, 3072, 2048);

struct Scene {
    explicit Scene(bool bottomUp) {
        GetDebugOptions()->multimediaStretchBuffering = bottomUp;
        photograph.Create(kWhole.Width(), kWhole.Height());
        // Sets screenPixels to the bitmap's own memory, where PeerCopy writes.
        screen.CreateDIBSection(kWhole.Width(), kWhole.Height(), &screenPixels);
        dc.CreateCompatibleDC(nullptr);
        dc.SelectObject(&screen);
    }
    CImageDIB photograph;
    CBitmap screen;
    void* screenPixels = nullptr;
    // Declared last and so destroyed first, before the bitmap that is selected into it.
    CDC dc;
};

template <typename Draw>
void Measure(benchmark::State& state, Draw draw) {
    Scene scene(state.range(0) != 0);
    for (auto _ : state) {
        draw(scene);
        benchmark::ClobberMemory();
    }
    // Counts the pixels of the whole photograph, also for DrawAtTwoThirds, which fills only 2048 x
    // 1365.
    state.SetItemsProcessed(state.iterations() * kWhole.Width() * kWhole.Height());
}

void PeerCopy(benchmark::State& state) {
    Measure(state, [](Scene& scene) {
        std::memcpy(scene.screenPixels, scene.photograph.GetBits(), scene.photograph.GetTotalBytes());
    });
}

void Draw(benchmark::State& state) {
    Measure(state, [](Scene& scene) { scene.photograph.Draw(&scene.dc, kWhole, kWhole); });
}

void DrawAtTwoThirds(benchmark::State& state) {
    // Two thirds of 3072 x 2048, with 1365.33 cut to 1365.
    Measure(state, [](Scene& scene) { scene.photograph.Draw(&scene.dc, CRect(0, 0, 2048, 1365), kWhole); });
}

void DrawCropMask(benchmark::State& state) {
    Measure(state, [](Scene& scene) {
        scene.photograph.DrawCropMask(100, CRect(900, 600, 2100, 1400), &scene.dc, kWhole, kWhole, kWhole);
    });
}

BENCHMARK(PeerCopy)->Arg(0)->Unit(benchmark::kMillisecond);
// Runs twice, with the option off and on.
BENCHMARK(Draw)->ArgName("bottomUp")->DenseRange(0, 1)->Unit(benchmark::kMillisecond);
BENCHMARK(DrawAtTwoThirds)->Arg(0)->Unit(benchmark::kMillisecond);
BENCHMARK(DrawCropMask)->ArgName("bottomUp")->DenseRange(0, 1)->Unit(benchmark::kMillisecond);

}  // namespace
