// The colour manager's work on whole lines, and the making of its grey profiles.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "platform/colour/profile_files.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Times the colour manager's conversions on a line of kWidth pixels and the making of grey
// profiles. GetColors sets up one manager on its first call, with its own data folder and
// installed profiles, and the benchmarks share it. MeasureLines hands a fresh copy of a synthetic
// line to the conversion given to it, together with a byte buffer for those that write inks or
// bits.
constexpr std::int32_t kWidth = 8000;

// Settings and profiles of a user who exists for this measurement only.
CICMColorManager& GetColors() {
    static const TemporaryFolder folder;
    static CICMColorManager* colors = [] {
        // Has to come before the profiles are installed and the manager is made, so that both find
        // the temporary folder. The 1 replaces a value that is already set.
        setenv("XDG_DATA_HOME", folder.Host("").c_str(), 1);
        for (const char* name : {"AdobeRGB1998.icc", "sRGB Profile.icc", "Generic CMYK Profile.icm",
                                 "Generic Gray Profile.icm"}) {
            InstallColorProfile(ShippedProfile(name));
        }
        auto* made = new CICMColorManager;
        made->SetConvert(true);
        // The names are those of the files installed above, without the extension.
        made->SetProfileByName(kProfileInput, "AdobeRGB1998");
        made->SetProfileByName(kProfileRGB, "sRGB Profile");
        made->SetProfileByName(kProfileCMYK, "Generic CMYK Profile");
        made->SetProfileByName(kProfileGray, "Generic Gray Profile");
        return made;
    }();
    return *colors;
}

std::vector<std::uint16_t> MakeLine() {
    std::vector<std::uint16_t> line(3 * kWidth);
    std::uint32_t random = 1;
    for (std::size_t i = 0; i < line.size(); ++i) {
        random = random * 1664525 + 1013904223;
        // The shift leaves noise of 0 to 255. The largest sum is 2000 + 11999 + 1600 + 255 =
        // 15854, so the mask to 14 bits cuts nothing off.
        line[i] = static_cast<std::uint16_t>((2000 + i / 2 + i % 3 * 800 + (random >> 24)) & 0x3FFF);
    }
    return line;
}

template <class Convert>
void MeasureLines(benchmark::State& state, const Convert& convert) {
    const std::vector<std::uint16_t> original = MakeLine();
    std::vector<std::uint16_t> line = original;
    // Room for four inks a pixel.
    std::vector<std::uint8_t> bytes(4 * kWidth);
    for (auto _ : state) {
        // The conversions may overwrite the line, so each pass starts from the original. The copy
        // is part of the time.
        line = original;
        convert(GetColors(), line.data(), bytes.data());
        benchmark::DoNotOptimize(line.data());
    }
    state.SetItemsProcessed(state.iterations() * kWidth);
}

BENCHMARK_CAPTURE(MeasureLines, RGBToRGB, [](CColorManager& colors, std::uint16_t* line, std::uint8_t*) {
    colors.RGBToRGB(kSourceDestination, line, kWidth, kOutRGB);
});
BENCHMARK_CAPTURE(MeasureLines, RGBToCMYK,
                  [](CColorManager& colors, std::uint16_t* line, std::uint8_t* inks) {
                      colors.RGBToCMYK(kSourceDestination, line, inks, kWidth);
                  });
BENCHMARK_CAPTURE(MeasureLines, RGBToGrayThroughProfiles,
                  [](CColorManager& colors, std::uint16_t* line, std::uint8_t*) {
                      // The grey values overwrite the line they come from, and the second step
                      // goes on with them.
                      colors.RGBToGray(line, line, kWidth);
                      colors.GrayToGray(line, kWidth);
                  });
BENCHMARK_CAPTURE(MeasureLines, PlainRGBToCMYK,
                  [](CColorManager& colors, std::uint16_t* line, std::uint8_t* inks) {
                      // The qualified name calls the base class's conversion even though the
                      // object is a CICMColorManager.
                      colors.CColorManager::RGBToCMYK(kSourceDestination, line, inks, kWidth);
                  });
BENCHMARK_CAPTURE(MeasureLines, RGBToLineArt,
                  [](CColorManager& colors, std::uint16_t* line, std::uint8_t* bits) {
                      colors.RGBToLineArt(line, bits, kWidth, 128);
                  });

void FitGrayProfiles(benchmark::State& state) {
    // Called for the set-up it does, not for its result.
    GetColors();
    const auto profile = CColorProfile::Open(ShippedProfile("AdobeRGB1998.icc"));
    for (auto _ : state) {
        benchmark::DoNotOptimize(MakeGrayProfiles(*profile, "AdobeRGB1998"));
    }
}
BENCHMARK(FitGrayProfiles);

}  // namespace
