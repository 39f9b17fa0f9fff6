// A picture of 100 million pixels on its whole way into a file, and how long reading and writing take
// of that. The peer is libvips (package libvips-tools), which converts the same picture on all cores.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <random>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/scripted_scanner.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Saves a picture of 12000 x 8400 pixels as a TIFF file the way the program does and splits the
// time into source, reading and writing. Bench puts the profiles in place and installs a
// TimedFactory, whose streams add their time to global sums; QuickScanner adds its own. SaveImage
// clears the sums, saves through a new BenchImage in every pass and reports them. Vips converts a
// file that was saved in the same way before its timed loop.
constexpr std::int32_t kWidth = 12000;
constexpr std::int32_t kHeight = 8400;

// Adds up the time that it lives.
class StageTimer {
public:
    explicit StageTimer(double& seconds) : m_seconds(seconds) {}
    ~StageTimer() {
        m_seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - m_start).count();
    }

private:
    // Refers to one of the sums below, which lives longer than any timer.
    double& m_seconds;
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

// These are global because the scanner and the streams that add to them are created deep inside
// the saving, out of the benchmark's reach.
double sourceSeconds;
double readSeconds;
double writeSeconds;

// Delivers lines that were made before, with grain that differs from line to line.
class QuickScanner : public ScriptedScanner {
public:
    // A single row of 20400 pixels serves as the whole picture, since line n starts at its pixel
    // n. The last line, 8399, ends at pixel 20399. This takes about 122 kilobytes, where the full
    // picture would take 605 megabytes.
    QuickScanner() : ScriptedScanner(kWidth, kHeight), m_picture(3 * (kWidth + kHeight)) {
        std::mt19937 random(7);
        std::normal_distribution<double> grain(0, 60);
        for (std::size_t i = 0; i < m_picture.size(); ++i) {
            // The first division is between whole numbers and gives the pixel; the remainder gives
            // the channel, shifted by 0, 0.4 or 0.8.
            const double level = 8000 + 6000 * std::sin(i / 3 * 0.002 + i % 3 * 0.4) + grain(random);
            m_picture[i] = static_cast<std::uint16_t>(std::clamp(level, 0.0, 16383.0));
        }
    }
    ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount) override {
        const StageTimer timer(sourceSeconds);
        // After the last line the scan ends, and neither the buffer nor the count is touched.
        if (linesRead == kHeight) {
            EndScan();
            return ScanStatus::kFinished;
        }
        // Raising linesRead both counts the line and moves the next one's start by a pixel.
        std::copy_n(m_picture.begin() + 3 * linesRead++, 3 * kWidth, line);
        // The count is added to what the caller has, not set.
        sampleCount += 3 * kWidth;
        return ScanStatus::kOK;
    }

private:
    std::vector<std::uint16_t> m_picture;
};

// Passes everything on to another stream and times the calls that can be slow. It either borrows
// that stream or owns it; m_file is used in both cases, and m_owned decides who closes it.
class TimedStream : public CStream {
public:
    explicit TimedStream(CStream& file) : m_file(&file) {}
    // The order of the members matters: m_file is declared first, so it gets the address before
    // the move empties `file`.
    explicit TimedStream(std::unique_ptr<CStream> file) : m_file(file.get()), m_owned(std::move(file)) {}
    ~TimedStream() override {
        const StageTimer timer(writeSeconds);
        // Closing may still write what was buffered, so it counts as writing, even for a file that
        // was just read. With a borrowed stream there is nothing to close.
        m_owned.reset();
    }
    std::int32_t Read(void* destination, std::int32_t count) override {
        const StageTimer timer(readSeconds);
        return m_file->Read(destination, count);
    }
    void Write(const void* source, std::int32_t count) override {
        const StageTimer timer(writeSeconds);
        m_file->Write(source, count);
    }
    void Seek(std::int64_t position) override {
        // All seeking is booked as writing, whichever kind of access it prepares.
        const StageTimer timer(writeSeconds);
        m_file->Seek(position);
    }
    std::int64_t Tell() override { return m_file->Tell(); }
    void Flush() override { m_file->Flush(); }
    std::int64_t GetSize() override { return m_file->GetSize(); }
    void SetLength(std::int64_t length) override { m_file->SetLength(length); }

private:
    CStream* m_file;
    std::unique_ptr<CStream> m_owned;
};

class TimedNewFile : public CNewFile {
public:
    // The file has to be declared before the stream, which is built from it and borrows from it.
    // On the way out the stream goes first.
    explicit TimedNewFile(std::unique_ptr<CNewFile> file)
        : m_file(std::move(file)), m_stream(m_file->GetStream()) {}
    CStream& GetStream() override { return m_stream; }
    void Commit() override {
        // The commit is part of the way to the finished file, so its time belongs to the writing.
        const StageTimer timer(writeSeconds);
        m_file->Commit();
    }

private:
    std::unique_ptr<CNewFile> m_file;
    TimedStream m_stream;
};

class TimedFactory : public CStreamFactoryPC {
public:
    // Puts itself in the place of the global factory for as long as it lives and remembers the one
    // before, which the destructor brings back. Two of them therefore have to end in the reverse
    // order of their making.
    TimedFactory() : m_previous(std::exchange(gStreamFactory, this)) {}
    ~TimedFactory() override { gStreamFactory = m_previous; }
    std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override {
        // Naming the base class is necessary, as a plain call would come back to this override.
        return std::make_unique<TimedStream>(CStreamFactoryPC::OpenFileStream(spec));
    }
    std::unique_ptr<CNewFile> MakeNewFile(const CFileSpec& spec) override {
        return std::make_unique<TimedNewFile>(CStreamFactoryPC::MakeNewFile(spec));
    }

private:
    CStreamFactory* m_previous;
};

CFileSpec Named(const char* name) {
    CFileSpec file;
    file.SetName(name);
    return file;
}

// The whole scan, converted to the output's profile, which it carries.
class BenchImage : public CImageDataPC {
public:
    BenchImage(OutputMode mode, std::int16_t rotation) : CImageDataPC(std::make_unique<CProgress>()) {
        SetDeviceScanner(std::make_unique<QuickScanner>());
        SelectImageSource(kSourceScanner);
        SetColorManager(&m_colors);
        SetCorrection(&m_correction);
        SetDescription(&m_description);
        m_description.SetResolution(3000);
        // The crop is in centimetres and covers the whole scan: 12000 pixels at 3000 to the inch
        // are 10.16 wide, and 8400 are 7.112 high.
        m_description.SetCrop(0, 0, kWidth * 2.54f / 3000, kHeight * 2.54f / 3000);
        m_description.SetRotation(rotation);
        m_correction.SetMode(mode);
        m_correction.SetConvert(true);
        m_correction.SetEmbedProfile(true);
        m_correction.SetInputProfile(Named("Solvane Default.icm"));
        m_correction.SetRGBProfile(Named("sRGB Profile.icc"));
        m_correction.SetCMYKProfile(Named("Generic CMYK Profile.icm"));
        // Comes last, after the mode and the three profiles that it has to work from are set.
        UpdateColorWorld();
    }

private:
    CICMColorManager m_colors;
    CImageCorrection m_correction;
    CImageDescription m_description;
};

struct Bench {
    Bench() {
        CFileSpec::SetPathSeparator('\\');
        std::filesystem::create_directory(folder.Host("data"));
        std::filesystem::copy(HostPath(ShippedProfile("")), folder.Host("data/icc"));
        // Points the data folder at the copy made above, so that the profiles are found by their
        // bare names. It has to be done before the first BenchImage.
        setenv("XDG_DATA_HOME", folder.Host("data").c_str(), 1);
    }

    bool Save(OutputMode mode, std::int16_t rotation) const {
        CFileSpec file = Named("image.tif");
        file.SetPath(folder.Program("").String());
        // The new file comes from the global factory, which is the timing one while this object
        // lives. Any status but kFinished counts as a failure.
        return BenchImage(mode, rotation).SaveProcessedImage(*gStreamFactory->MakeNewFile(file)) ==
               ScanStatus::kFinished;
    }

    TemporaryFolder folder;
    TimedFactory factory;
};

void SaveImage(benchmark::State& state, OutputMode mode, std::int16_t rotation) {
    const Bench bench;
    // Starts from zero, since an earlier benchmark, Vips included, has added to the same sums.
    sourceSeconds = readSeconds = writeSeconds = 0;
    for (auto _ : state) {
        if (!bench.Save(mode, rotation)) state.SkipWithError("The image was not saved.");
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t{kWidth} * kHeight);
    const auto report = [&](const char* name, double seconds) {
        // The sums cover all passes, and this kind of counter divides them by the number of
        // passes.
        state.counters[name] = benchmark::Counter(seconds, benchmark::Counter::kAvgIterations);
    };
    report("source", sourceSeconds);
    report("read", readSeconds);
    report("write", writeSeconds);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // The system gives kilobytes. The value is the highest of the whole process so far, so a small
    // picture after a large one shows the large one's peak.
    state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

// From our own file of 8 or 16 bits, which is in the page cache. It neither sharpens nor waits for the disk.
void Vips(benchmark::State& state, OutputMode source, const char* profile) {
    const Bench bench;
    if (!bench.Save(source, 0)) return state.SkipWithError("The image was not saved.");
    // The quotes are needed because the profiles have spaces in their names. The result has 8 bits
    // whatever the source has, so the pairs from 8 and from 16 bits differ in their input alone.
    const std::string command = "vips icc_transform '" + bench.folder.Host("image.tif") + "' '" +
                                bench.folder.Host("peer.tif") + "' '" + HostPath(ShippedProfile(profile)) +
                                "' --depth 8 --input-profile '" +
                                HostPath(ShippedProfile("Solvane Default.icm")) + "'";
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0) state.SkipWithError("vips failed.");
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t{kWidth} * kHeight);
}

// One pass takes long enough to measure. Real time is needed because vips runs as a process of its
// own, whose work does not show in the processor time of this one.
void Once(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kSecond)->Iterations(1)->UseRealTime();
}

BENCHMARK_CAPTURE(Vips, rgb_from_8, kModeRGB, "sRGB Profile.icc")->Apply(Once);
BENCHMARK_CAPTURE(Vips, rgb_from_16, kModeRGB16, "sRGB Profile.icc")->Apply(Once);
BENCHMARK_CAPTURE(Vips, cmyk_from_8, kModeRGB, "Generic CMYK Profile.icm")->Apply(Once);
BENCHMARK_CAPTURE(Vips, cmyk_from_16, kModeRGB16, "Generic CMYK Profile.icm")->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, cmyk, kModeCMYK, 0)->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, rgb, kModeRGB, 0)->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, rgb_turned, kModeRGB, 90)->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, rgb16, kModeRGB16, 0)->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, rgb16_turned, kModeRGB16, 270)->Apply(Once);
BENCHMARK_CAPTURE(SaveImage, cmyk_turned, kModeCMYK, 90)->Apply(Once);

}  // namespace
