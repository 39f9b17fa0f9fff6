// Sharpening and resizing, in source pixels a second on one thread, beside OpenCV's filters of the same kind.

#include <benchmark/benchmark.h>

#include <cmath>
#include <opencv2/imgproc.hpp>
#include <random>

#include "Win/Cross/Source/imaging/sharpen_and_blur_pc.h"
#include "engine/colour/color_manager.h"
#include "engine/pipeline/filters/integral_downsizer.h"
#include "engine/pipeline/filters/resize.h"
#include "engine/pipeline/image/image_data.h"
#include "platform/base/system_info.h"

namespace {

// Runs one grainy picture of 4000 x 1000 pixels through the sharpening and resizing filters and
// through OpenCV calls that do similar work. The program's own filters get it line by line from
// GetLine, while OpenCV sees the same memory as a whole image. The picture is made once and must
// not be changed, because all benchmarks here share it. Speeds count source pixels, so they can be
// compared even where the output has another size.
constexpr std::int32_t kWidth = 4000;
constexpr std::int32_t kHeight = 1000;

const std::vector<std::uint16_t>& GetPicture() {
    static const std::vector<std::uint16_t> picture = [] {
        // The fixed seed gives the same grain in every run.
        std::mt19937 random(7);
        std::uniform_int_distribution<int> grain(-300, 300);
        std::vector<std::uint16_t> pixels;
        for (std::int32_t y = 0; y < kHeight; ++y) {
            for (std::int32_t x = 0; x < 3 * kWidth; ++x) {
                // Samples stay between 2700 and 13300, so the conversion to 16 bits cannot wrap.
                // Here x counts samples, three to a pixel.
                pixels.push_back(
                    static_cast<std::uint16_t>(8000 + 5000 * std::sin(x * 0.003 + y * 0.01) + grain(random)));
            }
        }
        return pixels;
    }();
    return picture;
}

// The row has to be from 0 to 999; nothing is checked.
const std::uint16_t* GetLine(std::int32_t y) {
    return GetPicture().data() + std::size_t(y) * 3 * kWidth;
}

void CountPixels(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

void PrepareOpenCV() {
    // Without this OpenCV may spread its work over the cores, and the comparison is for one
    // thread.
    cv::setNumThreads(1);
}

// --- Sharpening: the grey value of each pixel is filtered with 3, 5, 7 or 9 taps both ways. ---

void FilterPicture(benchmark::State& state, CSharpenAndBlur& filter) {
    std::vector<std::uint16_t> output(3 * kWidth);
    for (auto _ : state) {
        for (std::int32_t y = 0; y < kHeight; ++y) {
            // The filter is not reset between passes, so the first lines of a pass follow the last
            // ones of the pass before. That does not change the amount of work.
            filter.ProcessLine(GetLine(y), output.data());
        }
        benchmark::ClobberMemory();
    }
    // The filter waits for as many lines below as it uses above: a delay of 1 means 3 taps, a
    // delay of 4 means 9.
    state.counters["taps"] = 2 * filter.GetDelayLines() + 1;
    CountPixels(state);
}

void Sharpen(benchmark::State& state) {
    CColorManager colors;
    // Benchmark arguments are whole numbers, so the radius comes in tenths: 17 stands for 1.7.
    CSharpenAndBlur filter(640, 120, &colors, kWidth, 0, static_cast<float>(state.range(0)) / 10);
    FilterPicture(state, filter);
}
BENCHMARK(Sharpen)->Arg(10)->Arg(17)->Arg(23)->Arg(30)->Unit(benchmark::kMillisecond);

// Small differences are looked up, since they count as grain.
void SharpenAboveNoise(benchmark::State& state) {
    constexpr std::uint16_t noiseLimit = 512;
    CColorManager colors;
    CSharpenAndBlur filter(640, 120, &colors, kWidth, noiseLimit, 1.0f);
    FilterPicture(state, filter);
}
BENCHMARK(SharpenAboveNoise)->Unit(benchmark::kMillisecond);

// The same with as many taps, but for the amount that depends on the level: grey values, the two passes, and
// the difference added to the three samples of each pixel.
void OpenCVUnsharpMask(benchmark::State& state) {
    PrepareOpenCV();
    const auto taps = static_cast<int>(state.range(0));
    // A plain mean: with 5 taps each one weighs 0.2. The same kernel serves both directions.
    const cv::Mat kernel(taps, 1, CV_32F, cv::Scalar(1.0 / taps));
    // The matrix refers to the shared samples without copying them. It needs a pointer that is not
    // const, but is used as input alone.
    const cv::Mat picture(kHeight, kWidth, CV_16UC3, const_cast<std::uint16_t*>(GetPicture().data()));
    cv::Mat gray, blurred, change, output;
    for (auto _ : state) {
        cv::cvtColor(picture, gray, cv::COLOR_RGB2GRAY);
        cv::sepFilter2D(gray, blurred, CV_16U, kernel, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
        // This is 1.2 times the difference between grey and blurred, and it needs a signed type:
        // 8000 against 8100 gives -120, which darkens the pixel.
        cv::addWeighted(gray, 1.2, blurred, -1.2, 0, change, CV_16S);
        // The addition needs as many channels in both images, so the one plane is repeated three
        // times. The copies in the vector keep that plane alive while `change` gets its new
        // content.
        cv::merge(std::vector<cv::Mat>(3, change), change);
        // The inputs are of different types, so OpenCV has to be told the type of the sum. Results
        // outside 16 bits are clipped and do not wrap.
        cv::add(picture, change, output, cv::noArray(), CV_16U);
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(OpenCVUnsharpMask)->Arg(3)->Arg(5)->Arg(7)->Arg(9)->Unit(benchmark::kMillisecond);

// The two passes alone, on grey pixels.
void OpenCVSeparableFilter(benchmark::State& state) {
    PrepareOpenCV();
    const auto taps = static_cast<int>(state.range(0));
    // Takes the first four million samples of the coloured picture as grey pixels. As an image
    // this makes no sense, but it is the right amount of data.
    const cv::Mat picture(kHeight, kWidth, CV_16U, const_cast<std::uint16_t*>(GetPicture().data()));
    const cv::Mat kernel(taps, 1, CV_32F, cv::Scalar(1.0 / taps));
    cv::Mat output;
    for (auto _ : state) {
        cv::sepFilter2D(picture, output, CV_16U, kernel, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(OpenCVSeparableFilter)->Arg(3)->Arg(5)->Arg(7)->Arg(9)->Unit(benchmark::kMillisecond);

// Three planes are filtered, and colours converted to them and back; with or without hand-written SIMD
// instructions.
void SharpenAndBlurColors(benchmark::State& state) {
    CColorManager colors;
    CImageCorrection correction;
    correction.SetApplyUSM(true);
    correction.SetApplyCNFilter(true);
    correction.SetColorNoiseRadius(static_cast<std::int32_t>(state.range(0)));
    correction.SetUSMNoiseLimit(0);
    CSharpenAndBlurPC filter(&colors, kWidth, &correction, nullptr, 0, 1);
    filter.SelectPaths(static_cast<std::uint32_t>(state.range(1)));
    FilterPicture(state, filter);
}
BENCHMARK(SharpenAndBlurColors)
    ->ArgsProduct({{10, 30}, {0, kProcessorSSE2}})
    ->ArgNames({"radius", "features"})
    ->Unit(benchmark::kMillisecond);

// --- Resizing ---

void Resize(benchmark::State& state) {
    const auto width = static_cast<std::int32_t>(state.range(0));
    // Keeps the shape of the picture: a width of 3000 gives 750 rows, and 6000 gives 1500.
    const std::int32_t height = width * kHeight / kWidth;
    CResize resizer;
    std::vector<std::uint16_t> output(3 * std::size_t(width));
    for (auto _ : state) {
        // Each pass is a new picture, so the resizer has to forget where the last one ended.
        resizer.Init(kWidth, kHeight, width, height);
        std::int32_t y = 0;
        // Counts finished rows, not lines read, because the two differ. A call can take the line,
        // deliver a row, or do both; when enlarging, one line may have to be offered several
        // times.
        for (std::int32_t rows = 0; rows < height;) {
            bool taken = false;
            bool ready = false;
            resizer.ProcessLine(GetLine(y), output.data(), taken, ready);
            // The flag adds 0 or 1. At the bottom the index stays at 999, so the last line is
            // offered again if rows are still due.
            y = std::min(y + taken, kHeight - 1);
            rows += ready;
        }
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(Resize)->Arg(1000)->Arg(2000)->Arg(3000)->Arg(6000)->Unit(benchmark::kMillisecond);

void OpenCVResize(benchmark::State& state) {
    PrepareOpenCV();
    const auto width = static_cast<int>(state.range(0));
    const cv::Mat picture(kHeight, kWidth, CV_16UC3, const_cast<std::uint16_t*>(GetPicture().data()));
    cv::Mat output;
    for (auto _ : state) {
        // Whole factors use the mean of the covered area, as for 1000 and 2000. The widths 3000
        // and 6000 leave a remainder and use the cubic filter.
        cv::resize(picture, output, {width, width * kHeight / kWidth}, 0, 0,
                   kWidth % width == 0 ? cv::INTER_AREA : cv::INTER_CUBIC);
        benchmark::ClobberMemory();
    }
    CountPixels(state);
}
BENCHMARK(OpenCVResize)->Arg(1000)->Arg(2000)->Arg(3000)->Arg(6000)->Unit(benchmark::kMillisecond);

}  // namespace
