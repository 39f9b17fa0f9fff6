// Speed and quality of the interpolation settings, beside AHD in dcraw_emu. It needs the packages libraw-bin
// and mate-backgrounds, whose photographs are halved, for detail in every pixel, and sampled into a mosaic.
// With CROPS=folder it also writes what each method made of each photograph.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cmath>
#include <fstream>
#include <regex>
#include <stdexcept>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/interpolation/bilinear.h"
#include "engine/rawprocessing/interpolation/full_frame.h"
#include "tests/engine/rawprocessing/interpolation/test_mosaic.h"
#include "tests/engine/rawprocessing/test_sensor.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Settings beside the preferences' own.
constexpr std::int64_t kBilinear = -1;
// Interpolate handles this value itself and never passes it on as a setting.
constexpr std::int64_t kAhd = -2;
// In Interpolate this picks the call for the full frame. Develop also has 16 among its arguments,
// but hands it to the preferences like the others.
constexpr std::int64_t kWholeFrame = 16;
// From 8 bits to samples, with room for overshoot.
constexpr double kScale = 200;

// Returns what the command wrote to its standard output, which may be binary, and throws if it
// ended with anything but success. Error messages are not part of the result.
std::string RunCommand(const std::string& command) {
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    char block[65536];
    // The block is appended by its length, so zero bytes in a picture survive. A count of zero
    // ends the loop.
    while (const std::size_t count = std::fread(block, 1, sizeof block, pipe)) {
        output.append(block, count);
    }
    if (pclose(pipe) != 0) throw std::runtime_error("This failed: " + command);
    return output;
}

// Holds a picture of 640 x 480 pixels as plain bytes, red, green and blue in turn, which makes
// 921600 bytes. The external convert command does the reading and scaling, once for each object
// made.
struct Photograph {
    static constexpr RawFrame kFrame{640, 480};

    explicit Photograph(const std::string& name)
        : name(name),
          bytes(RunCommand("convert /usr/share/backgrounds/mate/nature/" + name +
                           ".jpg -resize 50% -gravity center -extent 640x480 -depth 8 rgb:-")) {}
    // Repeats for larger frames. A sensor's filters overlap, so each channel gets some of the others' light:
    // the methods work with colour ratios and are not made for the empty channels of a finished picture.
    Scene GetScene() const {
        // The scene keeps a pointer to this photograph and copies no pixels, so the photograph has
        // to outlive it.
        return [this](std::int32_t x, std::int32_t y, int c) {
            // The remainders make the picture repeat: x = 650 and y = 481 read column 10 of row 1,
            // at byte 3 * (640 + 10) = 1950.
            const auto* pixel = reinterpret_cast<const std::uint8_t*>(&bytes[3 * (y % 480 * 640 + x % 640)]);
            // The weights add up to one for grey: a pixel of 100, 100, 100 gives 55 + 45 = 100,
            // scaled to 20000. Pure red of 255 gives 35700 in red and still 7650 in green and
            // blue. White becomes 51000, which leaves room below 65535.
            return kScale * (0.55 * pixel[c] + 0.15 * (pixel[0] + pixel[1] + pixel[2]));
        };
    }

    std::string name;
    std::string bytes;
};

// The least that dcraw_emu takes for a DNG file of a camera with the colours of sRGB.
void WriteDng(const TestMosaic& mosaic, const std::string& path) {
    const auto width = static_cast<std::uint32_t>(mosaic.image.m_SourceRect.Width());
    const auto height = static_cast<std::uint32_t>(mosaic.image.m_SourceRect.Height());
    // The offsets leave space for what comes before them. The directory of 15 entries ends at 8 +
    // 2 + 15 * 12 = 190 and its closing offset at 194, below 256; the matrix of nine fractions
    // ends at 256 + 72 = 328, below 512. More tags have to respect this.
    constexpr std::uint32_t matrixAt = 256;
    constexpr std::uint32_t samplesAt = 512;
    // Each row is a tag, its type, its count and its value or the offset of it. TIFF wants the
    // tags in rising order. Short values are packed into the 32 bits with the first one lowest:
    // 0x00020002 is a pattern of 2 by 2, and 0x02010100 holds the bytes 0, 1, 1, 2 for red, green,
    // green and blue.
    const std::uint32_t tags[][4] = {{256, 4, 1, width},
                                     {257, 4, 1, height},
                                     {258, 3, 1, 16},
                                     {259, 3, 1, 1},
                                     {262, 3, 1, 32803},
                                     {271, 2, 2, 'A'},
                                     {272, 2, 2, 'B'},
                                     {273, 4, 1, samplesAt},
                                     {277, 3, 1, 1},
                                     {279, 4, 1, 2 * width * height},
                                     {33421, 3, 2, 0x00020002},
                                     {33422, 1, 4, 0x02010100},
                                     {50706, 1, 4, 0x00000101},
                                     {50717, 4, 1, 65535},
                                     {50721, 10, 9, matrixAt}};
    CStreamMemory head;
    head.SetBigEndian(false);
    // The text contains zero bytes, so its length is given: the mark of a little-endian TIFF file,
    // then 8 as the offset of the directory, which follows at once.
    head.Write("II*\0\x08\0\0\0", 8);
    head.WriteUInt16(std::size(tags));
    for (const auto& [tag, type, count, value] : tags) {
        // Tag and type are two fields of 16 bits, written as one number: 256 with type 4 becomes
        // 0x00040100, which is stored as 00 01 04 00.
        head.WriteUInt32(tag | type << 16);
        head.WriteUInt32(count);
        head.WriteUInt32(value);
    }
    head.Seek(matrixAt);
    // The matrix in thousandths, as signed fractions: 3241 / 1000 is 3.241.
    for (const std::int32_t value : {3241, -1537, -499, -969, 1876, 42, 56, -204, 1057}) {
        head.WriteInt32(value);
        head.WriteInt32(1000);
    }
    // Brings the head to the length at which the tag for the samples says that they begin.
    head.SetLength(samplesAt);
    // The samples go out as they lie in memory, which matches the head on a little-endian machine.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(head.GetBytes().data()), samplesAt)
        .write(reinterpret_cast<const char*>(mosaic.plane.data()), 2 * mosaic.plane.size());
}

// Returns the seconds that dcraw_emu took from the mosaic to the coloured picture, on one thread.
double InterpolateWithAhd(TestMosaic& mosaic) {
    // The folder holds both the DNG file and the result, so it has to live until the picture is
    // read.
    const TemporaryFolder folder;
    WriteDng(mosaic, folder.Host("a.dng"));
    // Of the options, -q 3 chooses AHD, -o 0 keeps the camera's own colours, -4 asks for 16 linear
    // bits, and the four ones leave the channels unbalanced. Otherwise the result could not be
    // compared with the scene.
    const std::string report = RunCommand(
        "OMP_NUM_THREADS=1 dcraw_emu -timing -q 3 -o 0 -4 -c 0 -r 1 1 1 1 " + folder.Host("a.dng"));
    const std::string picture = folder.Read("a.dng.ppm");
    // The text at the head of a PPM file varies in length, so the samples are found by counting
    // back from the end, two bytes for each.
    const auto* bytes =
        reinterpret_cast<const std::uint8_t*>(picture.data() + picture.size() - 2 * mosaic.output.size());
    for (std::size_t i = 0; i < mosaic.output.size(); ++i) {
        // PPM stores the high byte first: 0x12 and 0x34 become 0x1234.
        mosaic.output[i] = static_cast<std::uint16_t>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
    }
    std::smatch time;
    std::regex_search(report, time, std::regex("dcraw_process[^0-9]*([0-9.]+) msec"));
    // The report is in milliseconds, so 1500 gives 1.5. If the report has no such line, the match
    // is empty and stod throws.
    return std::stod(time[1]) / 1000;
}

// Makes the coloured picture with the method that the setting stands for. The time that AHD
// reports is dropped here, as only the picture is wanted.
void Interpolate(TestMosaic& mosaic, std::int64_t setting) {
    if (setting == kAhd) {
        InterpolateWithAhd(mosaic);
    } else if (setting == kWholeFrame) {
        InterpolateFullFrame(mosaic.image, {});
    } else {
        mosaic.Interpolate(static_cast<std::uint8_t>(setting), setting == kBilinear
                                                                   ? InterpolationMode::kBilinear
                                                                   : InterpolationMode::kPreferred);
    }
}

// In decibels, after the brightness was matched: the kernels lift it. With `ofColor`, of the differences of
// red and blue from green, which sharpening hardly changes.
double MeasurePsnr(const TestMosaic& mosaic, const Scene& scene, bool ofColor) {
    // Averages a term over all channels of the pixels that are at least 16 from the edge, where
    // methods lack neighbours. The bounds and the divisor, 448 * 608 * 3, are fixed for a frame of
    // 640 x 480.
    const auto sum = [&](const auto& term) {
        double total = 0;
        for (std::int32_t y = 16; y < 464; ++y) {
            for (std::int32_t x = 16; x < 624; ++x) {
                for (int c = 0; c < 3; ++c) {
                    total += term(mosaic.image.OutputPixel(x, y), x, y, c);
                }
            }
        }
        return total / (448 * 608 * 3);
    };
    // The ratio of the two means. If the output averages 22000 and the scene 20000, it is 1.1, and
    // every output sample is divided by that before the comparison.
    const double lift = sum([](auto* pixel, auto, auto, int c) { return pixel[c]; }) /
                        sum([&](auto*, auto x, auto y, int c) { return scene(x, y, c); });
    const double error = sum([&](auto* pixel, auto x, auto y, int c) {
        const auto errorOf = [&](int channel) { return pixel[channel] / lift - scene(x, y, channel); };
        // The flag counts as 0 or 1, so green's error is taken off only for the colour measure:
        // errors of 50 in red and 30 in green leave 20. Green itself then adds nothing but still
        // counts in the mean, which shifts all methods alike.
        return std::pow(errorOf(c) - ofColor * errorOf(1), 2);
    });
    // The peak is white at 51000. A root mean square error of 510 is a hundredth of it and gives
    // 40 decibels.
    return 10 * std::log10(std::pow(255 * kScale, 2) / error);
}

void Quality(benchmark::State& state) {
    // Loaded once and kept for all settings, since each photograph starts a command.
    static const std::vector<Photograph> photographs{Photograph("Blinds"),   Photograph("Dune"),
                                                     Photograph("Garden"),   Photograph("LadyBird"),
                                                     Photograph("TwoWings"), Photograph("Wood")};
    for (auto _ : state) {
        for (const Photograph& photograph : photographs) {
            TestMosaic mosaic(Photograph::kFrame, photograph.GetScene());
            Interpolate(mosaic, state.range(0));
            state.counters[photograph.name] = MeasurePsnr(mosaic, photograph.GetScene(), false);
            // Each photograph adds its share of the mean. The sums would grow with a second
            // iteration, so the benchmark is registered with exactly one.
            state.counters["PSNR"] += MeasurePsnr(mosaic, photograph.GetScene(), false) / photographs.size();
            state.counters["colour_PSNR"] +=
                MeasurePsnr(mosaic, photograph.GetScene(), true) / photographs.size();
            // The files have no header, just three samples of 16 bits for each pixel in the
            // machine's byte order. AHD's picture of the dune is called Dune-2.rgb. The folder has
            // to exist already.
            if (const char* folder = std::getenv("CROPS")) {
                std::ofstream(folder + ("/" + photograph.name + std::to_string(state.range(0)) + ".rgb"),
                              std::ios::binary)
                    .write(reinterpret_cast<const char*>(mosaic.output.data()), 2 * mosaic.output.size());
            }
        }
    }
}
BENCHMARK(Quality)
    ->ArgsProduct({{kBilinear, kAhd, kWholeFrame, 7, 32, 33, 48, 64, 40, 41, 42}})
    ->Iterations(1);

constexpr RawFrame kLargeFrame{4080, 5440};

// From the corrected mosaic to the coloured picture. The arguments are the setting and the number of threads.
void Develop(benchmark::State& state) {
    TestPreferences preferences;
    // The setting reaches the processor through the preferences and is not an argument of
    // ProcessFullSize.
    preferences.m_nDemosaicOptions = static_cast<std::uint8_t>(state.range(0));
    TestSensor sensor(kLargeFrame.width, kLargeFrame.height);
    const Photograph photograph("Dune");
    // The sensor asks with the row first and the scene wants the column first. ChannelAt picks the
    // one colour that the filter at this place lets through.
    sensor.Fill(RawPlane::kRaw, [scene = photograph.GetScene()](std::int32_t y, std::int32_t x) {
        return scene(x, y, ChannelAt(y, x));
    });
    sensor.processor.SetupSensorKind46(6);
    // The buffers are made before the loop, so neither their allocation nor the filling of the
    // sensor is timed.
    std::vector<std::uint8_t> scratch(CRawProcessor::ScratchSize(sensor.frame.width));
    std::vector<std::uint16_t> output(3 * sensor.frame.SampleCount());
    const CThreadLimit limit(static_cast<std::int32_t>(state.range(1)));
    // The system reports the peak of the whole process in kilobytes, and it never falls. The
    // counter more_MB is therefore what the work needed beyond everything that ran before it.
    const auto peakMegabytes = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024.0;
    };
    const double planes = peakMegabytes();
    for (auto _ : state) {
        CTaskQueues progress;
        sensor.processor.ProcessFullSize(scratch, output, progress, true, 0, true);
    }
    state.counters["planes_MB"] = planes;
    state.counters["more_MB"] = peakMegabytes() - planes;
}
BENCHMARK(Develop)
    ->Args({40, 8})
    ->ArgsProduct({{40, 41, 42, 12, 16, 7, 32, 33, 48, 64}, {1}})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

void DevelopWithAhd(benchmark::State& state) {
    const Photograph photograph("Dune");
    TestMosaic mosaic(kLargeFrame, photograph.GetScene());
    for (auto _ : state) {
        // Reports the time that dcraw_emu measured itself, so writing the mosaic, starting the
        // program and reading its picture back do not count.
        state.SetIterationTime(InterpolateWithAhd(mosaic));
    }
}
BENCHMARK(DevelopWithAhd)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
