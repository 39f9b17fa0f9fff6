// Pixels a second through the correction stage, beside a plain pass of table look-ups over the same lines.

#include <benchmark/benchmark.h>

#include <numeric>
#include <random>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/output_line_handlers.h"
#include "engine/pipeline/statistics/picture_histograms.h"
#include "tests/support/engine/plain_colors.h"
#include "tests/support/engine/scripted_scanner.h"

namespace {

// Sends one made-up line of 8000 pixels again and again through the correction stage, with
// different steps switched on, and compares that with bare table look-ups. BenchImage brings
// together the settings, colours and scanner that the stage asks for. A benchmark makes its
// changes to them first and then calls MeasureStage, which prepares the corrections from them
// before it builds the stage. The last benchmarks measure drawing into a view and the histograms
// of a preview.
constexpr std::int32_t kWidth = 8000;

// The base class is given the addresses of the members below, so a benchmark changes the settings
// through them directly.
class BenchImage : public CImageData {
public:
    CImageCorrection correction;
    CImageDescription description;
    PlainColors colors;

    BenchImage() {
        SetDeviceScanner(std::make_unique<ScriptedScanner>(kWidth, 100));
        SetColorManager(&colors);
        SetCorrection(&correction);
        SetDescription(&description);
    }
};

// A picture whose neighbouring pixels are alike, as in a photograph.
std::vector<std::uint16_t> MakeLine() {
    std::mt19937 random(7);
    std::normal_distribution<double> grain(0, 60);
    std::vector<std::uint16_t> line;
    for (std::int32_t x = 0; x < kWidth; ++x) {
        // The three channels run through the same wave a little apart, so the pixels are coloured
        // and not grey.
        for (const double phase : {0.0, 0.4, 0.9}) {
            const double level = 8000 + 6000 * std::sin(x * 0.002 + phase) + grain(random);
            // The wave lies between 2000 and 14000 and the grain has no fixed limit. Clamping
            // keeps a rare outlier within 14 bits and from wrapping below zero.
            line.push_back(static_cast<std::uint16_t>(std::clamp(level, 0.0, 16383.0)));
        }
    }
    return line;
}

// Drops what it is given, so a benchmark measures the making of the output and not the growth of a
// stream in memory.
class NullStream : public CStreamMemory {
public:
    void Write(const void* source, std::int32_t) override { benchmark::DoNotOptimize(source); }
};

void CountPixels(benchmark::State& state) {
    // One pass of the loop is one line here, so no height comes in.
    state.SetItemsProcessed(state.iterations() * kWidth);
}

void PlainTableLookUps(benchmark::State& state) {
    BenchImage image;
    // The tables belong to the settings as prepared, so this comes before they are fetched.
    image.PrepareCorrections();
    const std::vector<std::uint16_t> line = MakeLine();
    std::vector<std::uint16_t> output(line.size());
    // The channels are numbered from 1. The pointers are taken once, so the loop below holds
    // nothing but the look-ups.
    const std::uint16_t* const red = image.correction.GetChannelTable(1);
    const std::uint16_t* const green = image.correction.GetChannelTable(2);
    const std::uint16_t* const blue = image.correction.GetChannelTable(3);
    for (auto _ : state) {
        for (std::size_t i = 0; i < line.size(); i += 3) {
            output[i] = red[line[i]];
            output[i + 1] = green[line[i + 1]];
            output[i + 2] = blue[line[i + 2]];
        }
        benchmark::DoNotOptimize(output.data());
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(PlainTableLookUps);

// Expects an image whose settings are complete, since they are prepared here and not looked at
// again by this function. Without an output stream the stage still corrects the line but has
// nowhere to write it.
void MeasureStage(benchmark::State& state, BenchImage& image, CStream* output) {
    image.PrepareCorrections();
    CLineCorrection correction(kWidth, image, output, 0.0f, nullptr);
    const std::vector<std::uint16_t> line = MakeLine();
    for (auto _ : state) {
        correction.ProcessLine(line.data());
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}

// A new image sharpens by default, which CorrectionStageWithSharpening makes use of. Here the
// sharpening is taken away through its amount, while the flag stays on.
void SwitchSharpeningOff(BenchImage& image) {
    image.correction.SetApplyUSM(true);
    image.correction.SetUSMAmount(-120);
}

// The same work as the plain pass.
void CorrectionStage(benchmark::State& state) {
    BenchImage image;
    SwitchSharpeningOff(image);
    MeasureStage(state, image, nullptr);
}
BENCHMARK(CorrectionStage);

void CorrectionStageWithAllSteps(benchmark::State& state) {
    BenchImage image;
    SwitchSharpeningOff(image);
    image.correction.SetEnhancedShadow(true);
    image.correction.SetLightness(20);
    image.correction.SetSaturation(20);
    // Mirroring belongs to the description of the picture, not to its correction, but the stage
    // does it on the same line.
    image.description.SetMirror(true);
    MeasureStage(state, image, nullptr);
}
BENCHMARK(CorrectionStageWithAllSteps);

void CorrectionStageWithSharpening(benchmark::State& state) {
    BenchImage image;
    MeasureStage(state, image, nullptr);
}
BENCHMARK(CorrectionStageWithSharpening);

void CorrectionStageToStream(benchmark::State& state) {
    BenchImage image;
    SwitchSharpeningOff(image);
    image.correction.SetMode(static_cast<OutputMode>(state.range(0)));
    NullStream stream;
    MeasureStage(state, image, &stream);
}
// Runs once for every mode from the first to the last named, so the two have to stay the ends of
// the range.
BENCHMARK(CorrectionStageToStream)->DenseRange(kModeRGB, kModeGray16);

// Drawing a line into a view: upright, and turned by 90 degrees.
void ViewLine(benchmark::State& state) {
    BenchImage image;
    image.description.SetRotation(static_cast<std::int16_t>(state.range(0)));
    const std::vector<std::uint16_t> line = MakeLine();
    constexpr std::int32_t rows = 100;
    std::vector<std::uint32_t> pixels(std::size_t(kWidth) * rows);
    // The second value is the length of a view row in bytes: 32000 upright, but 400 when turned,
    // where a line of the picture becomes a column. The buffer of 800000 pixels fits both shapes.
    const ViewBits view{reinterpret_cast<std::uint8_t*>(pixels.data()),
                        state.range(0) ? rows * 4 : kWidth * 4, kWidth, rows};
    std::int32_t row = 0;
    for (auto _ : state) {
        // The row runs from 0 to 99 and starts over, so drawing stays inside the view however many
        // passes there are.
        image.PutViewLine(line.data(), view, 0, row++ % rows, kWidth);
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(ViewLine)->Arg(0)->Arg(90);

// The histograms of the largest preview, beside one read of its samples.
template <class Step>
void MeasurePreview(benchmark::State& state, Step step) {
    constexpr std::int32_t width = 900;
    BenchImage image;
    image.CreatePreviewBuffer();
    CImageBuffer& preview = *image.GetPreviewBuffer();
    // One row less than would fit keeps the preview below its limit: were the limit 900000 pixels,
    // it would get 999 rows.
    preview.SetSize(width, preview.GetPixelLimit() / width - 1);
    const std::vector<std::uint16_t> line = MakeLine();
    for (std::int32_t row = 0; row < preview.GetHeight(); ++row) {
        // Each row starts three pixels further along the line, so row 100 begins at pixel 300 and
        // neighbouring rows are alike but not equal. A start has to leave 900 pixels of the 8000,
        // which holds up to row 2366.
        preview.PutLine(line.data() + 3 * (3 * row));
    }
    for (auto _ : state) {
        step(image, preview);
    }
    state.SetItemsProcessed(state.iterations() * width * preview.GetHeight());
}

void PreviewRead(benchmark::State& state) {
    MeasurePreview(state, [](BenchImage&, const CImageBuffer& preview) {
        const std::uint16_t* const samples = preview.GetData();
        // The sum may wrap, which is harmless for an unsigned number. It is there to make every
        // sample be read.
        benchmark::DoNotOptimize(std::accumulate(samples, samples + 3 * preview.GetPixelsWritten(), 0U));
    });
}
BENCHMARK(PreviewRead)->Unit(benchmark::kMillisecond);

void PreviewHistograms(benchmark::State& state) {
    MeasurePreview(state, [](BenchImage& image, const CImageBuffer&) {
        benchmark::DoNotOptimize(image.ComputeHistograms(false).GetBins());
    });
}
BENCHMARK(PreviewHistograms)->Unit(benchmark::kMillisecond);

}  // namespace
