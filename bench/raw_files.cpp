// A capture of 22 million pixels: its raw block beside a plain file of the same bytes, its compressed DNG
// beside libtiff's LZW, and the raw colour corrections beside a copy of their lines.

#include <benchmark/benchmark.h>
#include <tiffio.h>

#include <filesystem>
#include <random>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "platform/base/known_folders.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

// The benchmarks share a synthetic scene: Files writes it as a capture before the timing starts
// and removes its files afterwards. The file benchmarks then write, read or export that capture,
// each beside a plain or libtiff counterpart moving the same number of samples. The line
// benchmarks need no files and pass their conversion to ConvertLines, which runs it over 64 lines
// in memory. CountPixels turns the passes into pixels a second.
constexpr std::int32_t kWidth = 4090;
constexpr std::int32_t kHeight = 5450;
constexpr std::int32_t kBytes = 2 * kWidth * kHeight;

// Slopes with a sensor's noise.
std::vector<std::uint16_t> MakeScene(std::size_t count) {
    std::minstd_rand random;
    std::vector<std::uint16_t> samples(count);
    for (std::size_t i = 0; i < count; ++i) {
        samples[i] =
            static_cast<std::uint16_t>(500 + i % kWidth * (3 + 4 * (i % 2)) + i / kWidth + random() % 200);
    }
    return samples;
}

// Owns the two paths of one benchmark: raw holds the finished capture, other is where the writing
// benchmarks put their output.
struct Files {
    TestCapture capture{kWidth, kHeight};
    CFileSpec raw;
    CFileSpec other;

    Files() {
        // The separator and the stream factory are set up before the first path is made and the
        // capture written.
        CFileSpec::SetPathSeparator('\\');
        CreateStreamFactory();
        raw = MakeFileSpec(GetTemporaryFolder() + "bench-capture.qvx");
        other = MakeFileSpec(GetTemporaryFolder() + "bench-capture.other");
        capture.samples = MakeScene(capture.samples.size());
        capture.Write(raw);
    }
    ~Files() {
        gStreamFactory->RemoveFile(raw);
        // The reading benchmarks never create this file, so the removal may find nothing.
        gStreamFactory->RemoveFile(other);
    }
};

// The default is the full frame; ConvertLines passes its own smaller count. Call it after the
// loop, when the number of iterations is final.
void CountPixels(benchmark::State& state, std::int64_t pixels = kWidth * kHeight) {
    state.SetItemsProcessed(state.iterations() * pixels);
}

void RawBlockWrite(benchmark::State& state) {
    const Files files;
    for (auto step : state) {
        // Both writing benchmarks remove the old file inside the timed loop, so each pass creates
        // a new one and the cost of removal is the same on both sides.
        gStreamFactory->RemoveFile(files.other);
        benchmark::DoNotOptimize(CRawImageFile(files.other).WriteRawData(files.capture.samples));
    }
    CountPixels(state);
}

void PlainWrite(benchmark::State& state) {
    const Files files;
    for (auto step : state) {
        gStreamFactory->RemoveFile(files.other);
        // The stream lives for one pass, so opening, flushing and closing are all part of the
        // time.
        const auto stream = gStreamFactory->OpenFileStream(files.other);
        stream->Write(files.capture.samples.data(), kBytes);
        stream->Flush();
    }
    CountPixels(state);
}

void RawBlockRead(benchmark::State& state) {
    // Not const, unlike in the writing benchmarks, because reading overwrites the samples.
    Files files;
    for (auto step : state)
        CRawImageFile(files.raw).ReadRawData(files.capture.samples);
    CountPixels(state);
}

void PlainRead(benchmark::State& state) {
    Files files;
    for (auto step : state)
        gStreamFactory->OpenFileStream(files.raw)->Read(files.capture.samples.data(), kBytes);
    CountPixels(state);
}

void CompressedDNG(benchmark::State& state) {
    const Files files;
    for (auto step : state) {
        if (CRawImageFile(files.raw).ExportDNG(files.other, nullptr) != RawFileStatus::kOK)
            state.SkipWithError("No DNG.");
    }
    CountPixels(state);
}

void LibtiffLZW(benchmark::State& state) {
    // Made by MakeScene with the same count and seed as a full capture, so LZW gets the same kind
    // of data as the DNG export.
    std::vector<std::uint16_t> samples = MakeScene(kWidth * kHeight);
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "bench-capture.tif";
    for (auto step : state) {
        TIFF* const file = TIFFOpen(path.c_str(), "w");
        TIFFSetField(file, TIFFTAG_IMAGEWIDTH, kWidth);
        TIFFSetField(file, TIFFTAG_IMAGELENGTH, kHeight);
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 16);
        TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
        // No rows per strip are set, so strip 0 holds the whole picture and takes all kBytes at
        // once.
        TIFFWriteEncodedStrip(file, 0, samples.data(), kBytes);
        TIFFClose(file);
    }
    // Removed only after the loop; the mode "w" truncates the file that the former pass left.
    std::filesystem::remove(path);
    CountPixels(state);
}

void ThumbnailAndRecords(benchmark::State& state) {
    const Files files;
    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    for (auto step : state) {
        // A new object in each pass, so nothing that an earlier object held in memory shortens the
        // work. Approval instead keeps one object for all passes.
        CRawImageFile file(files.raw);
        std::int32_t width = 0, height = 0;
        bool fromCache = false;
        benchmark::DoNotOptimize(file.GetThumbnailImage(width, height, rgb, fromCache, nullptr));
    }
}

void Approval(benchmark::State& state) {
    const Files files;
    CRawImageFile file(files.raw);
    for (auto step : state)
        file.SetApproved(true);
}

template <class Convert>
void ConvertLines(benchmark::State& state, Convert convert) {
    // 64 lines of 4090 pixels are 261760 pixels, each of three samples, so the buffers hold 785280
    // samples.
    constexpr std::size_t pixels = 64 * kWidth;
    const std::vector<std::uint16_t> source = MakeScene(3 * pixels);
    std::vector<std::uint16_t> destination(source.size());
    for (auto step : state) {
        // Every converter is called with the destination first.
        convert(destination, source);
        benchmark::ClobberMemory();
    }
    CountPixels(state, pixels);
}

// Takes the temporary made in the registration, so its shadow parameters can be set once before
// the lines are timed.
void Correct(benchmark::State& state, CRawColorCorrection&& correction) {
    correction.SetShadowParameters({0.299, 0.587, 0.114}, 100, 1200);
    ConvertLines(state,
                 [&](auto& destination, auto& source) { correction.CorrectLine(destination, source); });
}

void CopyLines(benchmark::State& state) {
    // Both vectors have the same size, so the assignment copies into existing memory and allocates
    // nothing.
    ConvertLines(state, [](auto& destination, auto& source) { destination = source; });
}

// RGBLineToLab16 and RawToLumaChroma take the source first, so the lambdas here and in LumaLines
// turn the order round.
void LabLines(benchmark::State& state) {
    const CLabConverter converter;
    ConvertLines(state,
                 [&](auto& destination, auto& source) { converter.RGBLineToLab16(source, destination); });
}

void LumaLines(benchmark::State& state) {
    const CLabConverter converter;
    ConvertLines(state,
                 [&](auto& destination, auto& source) { RawToLumaChroma(converter, source, destination); });
}

// BENCHMARK_CAPTURE puts its arguments into the benchmark's body, so the preferences are asked
// when a benchmark runs, not while it is registered.
CColorMatrix GetMatrix() {
    return GetCameraPreferences().m_aafColorMatrix[0];
}

}  // namespace

BENCHMARK(RawBlockWrite)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainWrite)->Unit(benchmark::kMillisecond);
BENCHMARK(RawBlockRead)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainRead)->Unit(benchmark::kMillisecond);
BENCHMARK(CompressedDNG)->Unit(benchmark::kMillisecond);
BENCHMARK(LibtiffLZW)->Unit(benchmark::kMillisecond);
BENCHMARK(ThumbnailAndRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(Approval)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyLines);
BENCHMARK(LabLines);
BENCHMARK(LumaLines);
BENCHMARK_CAPTURE(Correct, Base, CRawColorCorrection(GetMatrix(), 2));
// These three classes take the number before the matrix, the others after it.
BENCHMARK_CAPTURE(Correct, Kinds1And2, CRawColorCorrectionPhilips(2, GetMatrix()));
BENCHMARK_CAPTURE(Correct, Kind3, CRawColorCorrectionKodak(2, GetMatrix()));
BENCHMARK_CAPTURE(Correct, Kinds4And6, CRawColorCorrectionKAF_16802C(2, GetMatrix()));
BENCHMARK_CAPTURE(Correct, Simple, CSimpleColorCorrection(GetMatrix(), 2));
BENCHMARK_CAPTURE(Correct, Edition, CMarloColorCorrection(GetMatrix(), 2));
