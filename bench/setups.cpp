// The list of setups as it is read at the program's start, beside reading the same files alone; and the
// question whether the settings are still those of the setup.

#include <benchmark/benchmark.h>

#include <fstream>

#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_data.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// StoredSetups writes 400 setups into a temporary home once, and the benchmarks share them.
// ReadSetupList lets the handler read them back, and ReadFilesAlone reads the same files as bare
// text, so the difference is what the handler adds. CompareWithSnapshot instead loads one setup
// into an image and times only the comparison.
constexpr std::int32_t kSetupCount = 400;

// Setups of a user of our own.
class StoredSetups {
public:
    StoredSetups() {
        // The environment is changed before the factories and the handler are made, so the setups
        // go into the temporary folder and not to the real user.
        setenv("HOME", m_folder.Host("").c_str(), 1);
        setenv("XDG_CONFIG_HOME", m_folder.Host("config").c_str(), 1);
        CFileSpec::SetPathSeparator('\\');
        CreateStreamFactory();
        CreateMessageFactory();
        CSetupHandler setups;
        setups.ReadSetupList();
        std::int32_t id = 0;
        for (std::int32_t i = 0; i < kSetupCount; ++i) {
            setups.AddSetup("Setup " + std::to_string(i), CImageCorrection(), CImageDescription(), id);
            // Keeps the path of each setup added, so ReadFilesAlone needs no handler to find the
            // files.
            files.push_back(setups.GetFileSpec(id));
        }
    }

    std::vector<CFileSpec> files;

private:
    TemporaryFolder m_folder;
};

// The static object is built on the first call, outside any timed loop, and its folder lasts until
// the program ends. Some callers need only this effect and ignore the result.
const StoredSetups& GetStoredSetups() {
    static const StoredSetups setups;
    return setups;
}

void ReadSetupList(benchmark::State& state) {
    GetStoredSetups();
    CSetupHandler setups;
    for (auto step : state) {
        setups.ReadSetupList(true);
        // Tests for fewer, not for a different count, so further setups in the list do no harm.
        if (setups.GetItemCount() < kSetupCount) state.SkipWithError("Some setups are missing.");
    }
}
BENCHMARK(ReadSetupList)->Unit(benchmark::kMillisecond);

void ReadFilesAlone(benchmark::State& state) {
    const StoredSetups& setups = GetStoredSetups();
    for (auto step : state) {
        for (const CFileSpec& file : setups.files) {
            std::ifstream stream(HostPath(file.GetFullPath()), std::ios::binary);
            // Stream buffer iterators take every byte, whitespace included, so the whole file is
            // read.
            std::string text{std::istreambuf_iterator<char>(stream), {}};
            benchmark::DoNotOptimize(text.data());
        }
    }
}
BENCHMARK(ReadFilesAlone)->Unit(benchmark::kMillisecond);

void CompareWithSnapshot(benchmark::State& state) {
    GetStoredSetups();
    // The image is given the addresses of these two, so they are declared before it and outlive
    // it.
    CImageCorrection correction;
    CImageDescription description;
    CImageData image;
    image.SetCorrection(&correction);
    image.SetDescription(&description);
    image.LoadSetup(1, &correction, &description);
    for (auto step : state)
        benchmark::DoNotOptimize(image.CompareWithSnapshot());
}
BENCHMARK(CompareWithSnapshot)->Unit(benchmark::kMicrosecond);

}  // namespace
