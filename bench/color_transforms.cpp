// Lines of a scan through the transforms of colour profiles, beside Little CMS's own.
#include <benchmark/benchmark.h>
#include <lcms2.h>

#include <vector>

#include "platform/base/path.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/color_transform.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Times the same conversions of a line through CColorTransform and through Little CMS. Translate
// and LibraryTranslate each open two profiles and make the transform before the loop, so only the
// conversion of the pixels is timed. Both use the perceptual intent and the line from MakeLine,
// and count pixels through Count.
constexpr std::size_t kWidth = 8000;

// Neighbouring pixels differ a little, as in a picture.
std::vector<ColorRecord> MakeLine() {
    std::vector<ColorRecord> line(kWidth);
    std::uint32_t random = 1;
    for (std::size_t i = 0; i < kWidth; ++i) {
        for (std::size_t channel = 0; channel < 3; ++channel) {
            random = random * 1664525 + 1013904223;
            // The shift leaves noise of 0 to 1023, and the mask clears the two lowest bits. The
            // largest sum is 8000 + 39995 + 6000 + 1023 = 55018, so 16 bits hold it.
            line[i].words[channel] =
                static_cast<std::uint16_t>((8000 + i * 5 + channel * 3000 + (random >> 22)) & 0xFFFC);
        }
    }
    return line;
}

void Count(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kWidth));
}

void Translate(benchmark::State& state, const char* from, const char* to, ColorType output) {
    const auto source = CColorProfile::Open(ShippedProfile(from));
    const auto destination = CColorProfile::Open(ShippedProfile(to));
    const CColorProfile* const way[] = {source.get(), destination.get()};
    const std::uint32_t intents[] = {kPerceptual};
    const auto transform = CColorTransform::Create(way, intents);
    const std::vector<ColorRecord> line = MakeLine();
    std::vector<ColorRecord> result(kWidth);
    for (auto _ : state) {
        // The input type comes from the transform, so the same records serve a grey source as well
        // as an RGB one.
        transform->Translate(line, transform->GetInputType(), result.data(), output);
        benchmark::DoNotOptimize(result.data());
    }
    Count(state);
}

void LibraryTranslate(benchmark::State& state, const char* from, const char* to, cmsUInt32Number output) {
    const cmsHPROFILE source = cmsOpenProfileFromFile(HostPath(ShippedProfile(from)).c_str(), "r");
    const cmsHPROFILE destination = cmsOpenProfileFromFile(HostPath(ShippedProfile(to)).c_str(), "r");
    // The input format is three words and one that is skipped, 8 bytes a pixel. ColorRecord must
    // have that size, since the library gets the bare pointer. The last flag asks for a finer
    // precalculated table.
    const cmsHTRANSFORM transform =
        cmsCreateTransform(source, CHANNELS_SH(3) | EXTRA_SH(1) | BYTES_SH(2), destination, output,
                           INTENT_PERCEPTUAL, cmsFLAGS_HIGHRESPRECALC);
    const std::vector<ColorRecord> line = MakeLine();
    std::vector<ColorRecord> result(kWidth);
    for (auto _ : state) {
        cmsDoTransform(transform, line.data(), result.data(), kWidth);
        benchmark::DoNotOptimize(result.data());
    }
    Count(state);
    // These handles have no owner that frees them, unlike the profiles in Translate.
    cmsDeleteTransform(transform);
    cmsCloseProfile(source);
    cmsCloseProfile(destination);
}

BENCHMARK_CAPTURE(Translate, RGBToRGB, "AdobeRGB1998.icc", "sRGB Profile.icc", ColorType::RGB);
BENCHMARK_CAPTURE(LibraryTranslate, RGBToRGB, "AdobeRGB1998.icc", "sRGB Profile.icc",
                  CHANNELS_SH(3) | EXTRA_SH(1) | BYTES_SH(2));
BENCHMARK_CAPTURE(Translate, RGBToCMYK, "AdobeRGB1998.icc", "Generic CMYK Profile.icm", ColorType::CMYK);
// Four words of ink fill the same 8 bytes as three words of RGB with the skipped one.
BENCHMARK_CAPTURE(LibraryTranslate, RGBToCMYK, "AdobeRGB1998.icc", "Generic CMYK Profile.icm",
                  CHANNELS_SH(4) | BYTES_SH(2));
// Has no counterpart from the library, as LibraryTranslate always reads three channels.
BENCHMARK_CAPTURE(Translate, GrayToRGB, "Generic Gray Profile.icm", "sRGB Profile.icc", ColorType::RGB);

}  // namespace
