// The tables of a correction while the user drags something, which have a millisecond, and the steps that run
// on each line, beside a plain pass of table look-ups over the same line.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

#include "engine/imagemodel/image_correction.h"

namespace {

// Times two things: the rebuilding of a correction's tables after a change, and the steps that
// work on a line of pixels. PrepareWorst sets many adjustments at once, so that the table
// benchmarks start from a full set; MeasureTables then makes one change a pass and rebuilds.
// MeasureLine prepares a different correction once and runs a single step on a fresh copy of a
// line from MakeLine. Gray values have to be followed by UpdateGrayBalance, and changes by
// BuildLookupTables, before the tables are read.
void PrepareWorst(CImageCorrection& correction) {
    correction.SetFilmType(kFilmColorNegative);
    correction.SetContrast(20);
    correction.SetBrightness(10);
    correction.SetLightness(40);
    for (std::int32_t channel = 1; channel <= 3; ++channel) {
        correction.SetShadow(channel, 500);
        correction.SetHighlight(channel, 15000);
        correction.SetGray(channel, 110);
    }
    for (std::int32_t n = 0; n < CImageCorrection::kGradationCount; ++n) {
        correction.GetGradation(n).AddPoint(60, 50);
        correction.GetGradation(n).AddPoint(190, 200);
    }
    correction.UpdateGrayBalance(nullptr);
    correction.BuildLookupTables();
}

// The step counts from 1 and goes up before each change, so change can derive a new value from it
// in each pass. The change itself is part of the time.
template <class Change>
void MeasureTables(benchmark::State& state, Change change) {
    CImageCorrection correction;
    PrepareWorst(correction);
    std::int32_t step = 0;
    for (auto _ : state) {
        change(correction, ++step);
        correction.BuildLookupTables();
        benchmark::DoNotOptimize(correction.GetChannelTable(1));
    }
}

void DragGradationPoint(benchmark::State& state) {
    MeasureTables(state, [](CImageCorrection& correction, std::int32_t step) {
        // Only y moves, while x stays at 60. The cast wraps, so step 256 gives 0 again, but two
        // steps in a row never give the same y.
        correction.GetGradation(0).MovePoint(1, 60, static_cast<std::uint8_t>(step));
    });
}
BENCHMARK(DragGradationPoint)->Unit(benchmark::kMicrosecond);

void DragPointOfTen(benchmark::State& state) {
    CImageCorrection correction;
    PrepareWorst(correction);
    // x runs from 80 to 170 and adds seven points between those at 60 and 190 from PrepareWorst.
    // They are added before the loop, which is why this benchmark doesn't go through
    // MeasureTables.
    for (std::uint8_t x = 80; x < 180; x += 15) {
        correction.GetGradation(0).AddPoint(x, x + 10);
    }
    std::int32_t step = 0;
    for (auto _ : state) {
        correction.GetGradation(0).MovePoint(1, 60, static_cast<std::uint8_t>(++step));
        correction.BuildLookupTables();
    }
}
BENCHMARK(DragPointOfTen)->Unit(benchmark::kMicrosecond);

void DragGamma(benchmark::State& state) {
    MeasureTables(state, [](CImageCorrection& correction, std::int32_t step) {
        // Goes from 2.00 to 2.99 and starts again every 100 steps.
        correction.SetGamma(2.0f + static_cast<float>(step % 100) / 100.0f);
    });
}
BENCHMARK(DragGamma)->Unit(benchmark::kMicrosecond);

void DragContrast(benchmark::State& state) {
    MeasureTables(state, [](CImageCorrection& correction, std::int32_t step) {
        // Stays within -50 to 49: step 1 gives -49, step 99 gives 49 and step 100 gives -50.
        correction.SetContrast(static_cast<std::int8_t>(step % 100 - 50));
    });
}
BENCHMARK(DragContrast)->Unit(benchmark::kMicrosecond);

void DragLightness(benchmark::State& state) {
    MeasureTables(state, [](CImageCorrection& correction, std::int32_t step) {
        correction.SetLightness(static_cast<std::int16_t>(step % 100));
    });
}
BENCHMARK(DragLightness)->Unit(benchmark::kMicrosecond);

// As after a new setup: every curve is new.
void ChangeEverything(benchmark::State& state) {
    MeasureTables(state, [](CImageCorrection& correction, std::int32_t step) {
        correction.SetGamma(2.0f + static_cast<float>(step % 100) / 100.0f);
        correction.SetContrast(static_cast<std::int8_t>(step % 100 - 50));
        correction.SetLightness(static_cast<std::int16_t>(step % 100));
        for (std::int32_t n = 0; n < CImageCorrection::kGradationCount; ++n) {
            correction.GetGradation(n).MovePoint(1, 60, static_cast<std::uint8_t>(step));
        }
        for (std::int32_t channel = 1; channel <= 3; ++channel) {
            // Stays within 100 to 149, and the three channels always differ: step 1 gives 102, 103
            // and 104.
            correction.SetGray(channel, static_cast<std::uint16_t>(100 + (step + channel) % 50));
        }
        // Takes in the gray values just set, before MeasureTables rebuilds the tables.
        correction.UpdateGrayBalance(nullptr);
    });
}
BENCHMARK(ChangeEverything)->Unit(benchmark::kMicrosecond);

void PreviewTables(benchmark::State& state) {
    CImageCorrection correction;
    PrepareWorst(correction);
    // One table of kLevels8 bytes for each of the three channels, one after the other. The caller
    // owns the buffer, and BuildLookupTables isn't called here.
    std::vector<std::uint8_t> tables(3 * kLevels8);
    std::int32_t step = 0;
    for (auto _ : state) {
        correction.GetGradation(0).MovePoint(1, 60, static_cast<std::uint8_t>(++step));
        correction.BuildPreviewTables(tables.data());
    }
}
BENCHMARK(PreviewTables)->Unit(benchmark::kMicrosecond);

constexpr std::int32_t kPixels = 8000;

// Makes a noisy ramp of interleaved pixels, the second channel raised by 300 and the third by 600.
// The seed is fixed, so the line is the same in each run.
std::vector<std::uint16_t> MakeLine(std::int32_t maximum = 16383) {
    std::mt19937 random(1);
    std::uniform_int_distribution<int> noise(-200, 200);
    std::vector<std::uint16_t> line(3 * kPixels);
    for (std::int32_t i = 0; i < 3 * kPixels; ++i) {
        // Multiplies before it divides, as 16383 / 8000 alone would be cut to 1. Pixel 4000 has
        // 16383 * 4000 / 8000 = 8191 in its first channel, before the noise.
        const std::int32_t level = maximum * (i / 3) / kPixels + (i % 3) * 300 + noise(random);
        // Noise can push the dark end below zero and the offsets can push the bright end above the
        // maximum. Without the clamp a negative level would wrap to a large sample.
        line[i] = static_cast<std::uint16_t>(std::clamp(level, 0, maximum));
    }
    return line;
}

template <class Step>
void MeasureLine(benchmark::State& state, const std::vector<std::uint16_t>& line, Step step) {
    CImageCorrection correction;
    correction.SetColorCorr(3, 100);
    correction.SetColorCorr(20, -50);
    correction.SetSaturation(20);
    correction.SetLightness(40);
    correction.SetEnhancedShadow(true);
    // Both preparations come before the loop, because the steps get the correction as const and
    // only read from it.
    correction.BuildLookupTables();
    correction.PrepareColorCorrection();
    std::vector<std::uint16_t> work(line.size());
    for (auto _ : state) {
        // The steps work in place, so each pass needs the original again. The copy counts in every
        // line benchmark, the plain look-ups included.
        std::copy(line.begin(), line.end(), work.begin());
        step(correction, work.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kPixels);
}

void LineTableLookUps(benchmark::State& state) {
    MeasureLine(state, MakeLine(), [](const CImageCorrection& correction, std::uint16_t* line) {
        const std::uint16_t* red = correction.GetChannelTable(1);
        const std::uint16_t* green = correction.GetChannelTable(2);
        const std::uint16_t* blue = correction.GetChannelTable(3);
        for (std::int32_t i = 0; i < 3 * kPixels; i += 3) {
            // The sample is the index, with no check of its range. MakeLine's clamp keeps it at
            // 16383 or below, so a table needs 16384 entries.
            line[i] = red[line[i]];
            line[i + 1] = green[line[i + 1]];
            line[i + 2] = blue[line[i + 2]];
        }
    });
}
BENCHMARK(LineTableLookUps);

void LineColorCorrection(benchmark::State& state) {
    MeasureLine(state, MakeLine(), [](const CImageCorrection& correction, std::uint16_t* line) {
        // Source and destination are the same line. The length is in samples, 24000, whereas
        // ApplyLightness below is given the 8000 pixels.
        correction.ApplyColorCorrection(line, 3 * kPixels, line);
    });
}
BENCHMARK(LineColorCorrection);

void LineLightness(benchmark::State& state) {
    MeasureLine(state, MakeLine(), [](const CImageCorrection& correction, std::uint16_t* line) {
        correction.ApplyLightness(line, kPixels);
    });
}
BENCHMARK(LineLightness);

void LineShadowNoise(benchmark::State& state) {
    MeasureLine(state, MakeLine(), [](const CImageCorrection& correction, std::uint16_t* line) {
        correction.SuppressShadowNoise(line, 3 * kPixels, 10.0f);
    });
}
BENCHMARK(LineShadowNoise);

void DarkLineShadowNoise(benchmark::State& state) {
    // With a maximum of 60 the offsets of 300 and 600 outweigh the noise of at most 200, so the
    // second and third channels are 60 throughout. Only the first one varies, between 0 and 60.
    MeasureLine(state, MakeLine(60), [](const CImageCorrection& correction, std::uint16_t* line) {
        correction.SuppressShadowNoise(line, 3 * kPixels, 10.0f);
    });
}
BENCHMARK(DarkLineShadowNoise);

}  // namespace
