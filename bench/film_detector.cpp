// Pixels a second through the film detector and the statistics of scan lines, beside OpenCV's histograms.

#include "engine/pipeline/film_detection/film_detector.h"

#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>

#include "engine/pipeline/statistics/stat_line_variance.h"
#include "engine/pipeline/statistics/stat_v_stribes.h"
#include "tests/support/engine/film_strip.h"

namespace {

// Times the film detector and two line statistics on a synthetic piece of film, with OpenCV's
// histograms beside them. GetPicture makes the lines once and keeps them, and TakePicture hands
// them one by one to whatever is measured. The measured object is made and begun before the loop
// and isn't begun again, so it goes on collecting over all passes.
constexpr std::int32_t kWidth = 4000;
constexpr std::int32_t kHeight = 200;

// Lines of a frame.
const std::vector<std::uint16_t>& GetPicture() {
    static const std::vector<std::uint16_t> picture = [] {
        FilmStrip strip;
        strip.width = kWidth;
        // Leaves 200 pixels beside the film on either side, so its edges lie within the line, at
        // 200 and 3800.
        strip.leftEdge = 200;
        strip.rightEdge = kWidth - 200;
        std::vector<std::uint16_t> lines;
        for (std::int32_t y = 0; y < kHeight; ++y) {
            // Starts one gap length into the strip, so the lines come from the frame and not from
            // the gap before it.
            const std::vector<std::uint16_t> line = strip.MakeLine(strip.gapLength + y);
            lines.insert(lines.end(), line.begin(), line.end());
        }
        return lines;
    }();
    return picture;
}

template <typename Take>
void TakePicture(benchmark::State& state, Take take) {
    for (auto _ : state) {
        for (std::int32_t y = 0; y < kHeight; ++y) {
            take(GetPicture().data() + std::size_t(y) * 3 * kWidth);
        }
    }
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

// The first variant below has all four switches off and shows what the detector costs in any case.
// Each of the others turns on one, so its difference from the first is the price of that part.
void Detect(benchmark::State& state, bool findsEdges, bool tracksGaps, bool countsColors,
            bool profilesJumps) {
    CFilmDetector::Setup setup;
    setup.findsEdges = findsEdges;
    setup.tracksGaps = tracksGaps;
    setup.countsColors = countsColors;
    setup.profilesJumps = profilesJumps;
    // The analysis covers the full line.
    setup.lineWidth = setup.analysisLength = kWidth;
    setup.horizontalResolution = 1e6;
    CFilmDetector detector(setup);
    detector.SetFrameLengths(3.6f, 0.2f);
    detector.Begin();
    TakePicture(state, [&](const std::uint16_t* line) { detector.ProcessLine(line); });
}
BENCHMARK_CAPTURE(Detect, levels, false, false, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Detect, edges, true, false, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Detect, gaps, false, true, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Detect, colors, false, false, true, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Detect, jumps, false, false, false, true)->Unit(benchmark::kMillisecond);

void Stripes(benchmark::State& state) {
    // The width is given in samples, three for each pixel, as for the variance below.
    CStatVStribes stripes(3 * kWidth);
    stripes.Begin();
    TakePicture(state, [&](const std::uint16_t* line) { stripes.AddLine(line); });
}
BENCHMARK(Stripes)->Unit(benchmark::kMillisecond);

void LineVariance(benchmark::State& state) {
    CStatLineVariance variance(3 * kWidth, 1, 20);
    variance.Begin();
    TakePicture(state, [&](const std::uint16_t* line) { variance.AddLine(line); });
}
BENCHMARK(LineVariance)->Unit(benchmark::kMillisecond);

// The levels alone, without the median that the detector takes first.
void OpenCVHistograms(benchmark::State& state) {
    // Keeps OpenCV to a single thread. The setting is global and stays after this benchmark.
    cv::setNumThreads(1);
    cv::Mat histograms[3];
    // 8192 bins over 16384 levels make two levels a bin, so level 5 falls into bin 2. The upper
    // end of the range is exclusive, and 16383 still falls into the last bin.
    const int size = 8192;
    const float range[] = {0, 16384};
    const float* ranges = range;
    TakePicture(state, [&](const std::uint16_t* line) {
        // Wraps the line without a copy. The constructor takes only a pointer to non-const data,
        // hence the cast; calcHist just reads from it.
        const cv::Mat picture(1, kWidth, CV_16UC3, const_cast<std::uint16_t*>(line));
        for (int channel = 0; channel < 3; ++channel) {
            // The last argument makes the counts add up from line to line instead of starting anew
            // with each call.
            cv::calcHist(&picture, 1, &channel, cv::noArray(), histograms[channel], 1, &size, &ranges, true,
                         true);
        }
    });
}
BENCHMARK(OpenCVHistograms)->Unit(benchmark::kMillisecond);

}  // namespace
