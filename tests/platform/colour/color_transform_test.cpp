/*
 * Compares CColorTransform with lcms2 called directly, and its two uses, Lines and SingleColors,
 * with each other or with a conversion in two steps. The colours come from MakeColors, which
 * yields the same ones on each run, so a failure can be repeated. Translate is given the same
 * buffer for input and output throughout, which also tests conversion in place. Words have 16
 * bits; the limits of the parameterized test count 14-bit levels, those of the other tests count
 * words.
 */
#include "platform/colour/color_transform.h"

#include <gmock/gmock.h>
#include <lcms2.h>

#include <cmath>

#include "platform/base/path.h"
#include "platform/colour/color_profile.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/shipped_profiles.h"

namespace {

using testing::ElementsAre;

// Starts with corner and near-corner values, where clamping and rounding show, and fills up with
// pseudo-random ones. A count below nine still gives the nine fixed colours.
std::vector<ColorRecord> MakeColors(std::size_t count) {
    std::vector<ColorRecord> colors = {
        {{0, 0, 0, 0}},       {{65532, 65532, 65532, 0}}, {{65535, 0, 0, 0}},
        {{0, 65535, 0, 0}},   {{0, 0, 65535, 0}},         {{4, 4, 4, 0}},
        {{40, 400, 4000, 0}}, {{65535, 65535, 0, 0}},     {{65535, 65535, 65535, 0}}};
    std::uint32_t random = 1;
    const auto next = [&] {
        // The 32-bit product wraps around on purpose. The upper half is taken because the low bits
        // of such a generator repeat quickly. From the seed 1 the first state is 1015568748, which
        // gives the word 15496.
        return static_cast<std::uint16_t>((random = random * 1664525 + 1013904223) >> 16);
    };
    while (colors.size() < count) {
        colors.push_back({{next(), next(), next(), next()}});
    }
    return colors;
}

struct Case {
    std::vector<const char*> profiles;
    // One intent for each step between neighbouring profiles: one for two profiles, two for three.
    std::vector<std::uint32_t> intents;
    ColorType input;
    ColorType output;
    // How far the result may be off the library's own, in 14-bit levels. What leads through inks comes from
    // steep tables, in which the library's last bit shows; inks have 8 bits, of 64 such levels each.
    double largest;
};

// GoogleTest finds this by the type of its argument and names the profiles of a failing case with
// it, instead of printing raw bytes.
void PrintTo(const Case& example, std::ostream* stream) {
    for (const char* profile : example.profiles) {
        *stream << profile << "; ";
    }
}

class TransformsAgree : public testing::TestWithParam<Case> {};

cmsUInt32Number Format(ColorType type) {
    const cmsUInt32Number channels = type == ColorType::Gray ? 1 : type == ColorType::RGB ? 3 : 4;
    // A colour takes four words whatever its type. The extra channels make the library step over
    // the unused ones: gray is 1 + 3, RGB 3 + 1, CMYK 4 + 0, each of 2 bytes, so 8 bytes in all.
    return CHANNELS_SH(channels) | EXTRA_SH(4 - channels) | BYTES_SH(2);
}

TEST_P(TransformsAgree, WithTheLibraryCalledDirectly) {
    const Case& example = GetParam();
    std::vector<std::shared_ptr<CColorProfile>> profiles;
    std::vector<const CColorProfile*> pointers;
    std::vector<cmsHPROFILE> opened;
    for (std::size_t i = 0; i < example.profiles.size(); ++i) {
        const CString path = ShippedProfile(example.profiles[i]);
        // The shared pointers in profiles keep the objects alive; pointers only borrows them, and
        // stays valid when profiles grows because the objects themselves do not move.
        pointers.push_back(profiles.emplace_back(CColorProfile::Open(path)).get());
        ASSERT_TRUE(profiles.back());
        opened.push_back(cmsOpenProfileFromFile(HostPath(path).c_str(), "r"));
    }
    // The library wants to see a printer twice: on the way in and on the way out.
    std::vector<cmsHPROFILE> steps = opened;
    // Three profiles A, B, C become A, B, B, C: into the inks of B and out of them again.
    if (steps.size() == 3) steps.insert(steps.begin() + 1, steps[1]);
    std::vector<cmsUInt32Number> intents(example.intents.begin(), example.intents.end());
    // The library takes an intent for each profile and not for each step, so the first is doubled
    // and the last repeated. Perceptual, relative for three profiles becomes perceptual,
    // perceptual, relative, relative; a single intent for two profiles becomes that intent twice.
    intents.insert(intents.begin(), intents.front());
    intents.resize(steps.size(), intents.back());
    // The values start at zero, which turns black point compensation off for each profile.
    std::vector<cmsBool> noCompensation(steps.size());
    std::vector<cmsFloat64Number> adaptation(steps.size(), 1);
    // Without optimization the library computes each colour through the full chain of stages
    // instead of a table prepared in advance, which makes its result fit to measure against.
    const cmsHTRANSFORM direct = cmsCreateExtendedTransform(
        nullptr, steps.size(), steps.data(), noCompensation.data(), intents.data(), adaptation.data(),
        nullptr, 0, Format(example.input), Format(example.output), cmsFLAGS_NOOPTIMIZE);
    ASSERT_TRUE(direct);

    const std::vector<ColorRecord> colors = MakeColors(20000);
    std::vector<ColorRecord> expected(colors.size());
    cmsDoTransform(direct, colors.data(), expected.data(), colors.size());
    // The results are complete here, so the library's transform and its handles can go before the
    // class under test is run.
    cmsDeleteTransform(direct);
    for (cmsHPROFILE profile : opened) {
        cmsCloseProfile(profile);
    }

    for (const TransformUse use : {TransformUse::Lines, TransformUse::SingleColors}) {
        const auto transform = CColorTransform::Create(pointers, example.intents, use);
        ASSERT_TRUE(transform);
        // A fresh copy for each use, because Translate overwrites its input.
        std::vector<ColorRecord> result = colors;
        ASSERT_TRUE(transform->Translate(result, example.input, result.data(), example.output));
        double largest = 0;
        // Only the channels of the output type are compared; the remaining words of a record carry
        // no colour.
        const int channels = example.output == ColorType::Gray ? 1 : example.output == ColorType::RGB ? 3 : 4;
        for (std::size_t i = 0; i < colors.size(); ++i) {
            for (int channel = 0; channel < channels; ++channel) {
                // The words are promoted to int before the subtraction, so a negative difference
                // does not wrap around. Dividing by 4 turns 16-bit words into 14-bit levels: 6
                // words apart are 1.5 levels.
                const double difference =
                    std::abs(result[i].words[channel] - expected[i].words[channel]) / 4.0;
                largest = std::max(largest, difference);
            }
        }
        // Lines are held to the limit of the case, single colours to 4 levels, or 16 words, in
        // every case.
        EXPECT_LE(largest, use == TransformUse::Lines ? example.largest : 4);
    }
}

// A limit of 0 demands the library's exact words. The one case with three profiles passes through
// inks and therefore names two intents.
INSTANTIATE_TEST_SUITE_P(
    ShippedProfiles, TransformsAgree,
    testing::Values(
        Case{{"Solvane Default.icm", "AdobeRGB1998.icc"}, {kPerceptual}, ColorType::RGB, ColorType::RGB, 0},
        Case{{"AdobeRGB1998.icc", "sRGB Profile.icc"}, {kPerceptual}, ColorType::RGB, ColorType::RGB, 1.5},
        Case{{"sRGB Profile.icc", "AdobeRGB1998.icc"}, {kPerceptual}, ColorType::RGB, ColorType::RGB, 1},
        Case{{"AdobeRGB1998.icc", "Generic CMYK Profile.icm"},
             {kPerceptual},
             ColorType::RGB,
             ColorType::CMYK,
             8},
        Case{{"Generic CMYK Profile.icm", "sRGB Profile.icc"},
             {kPerceptual},
             ColorType::CMYK,
             ColorType::RGB,
             16},
        Case{{"AdobeRGB1998.icc", "Generic CMYK Profile.icm", "sRGB Profile.icc"},
             {kPerceptual, kRelativeColorimetric},
             ColorType::RGB,
             ColorType::RGB,
             16},
        Case{{"Generic Gray Profile.icm", "sRGB Profile.icc"},
             {kPerceptual},
             ColorType::Gray,
             ColorType::RGB,
             0},
        Case{{"sRGB Profile.icc", "Generic Gray Profile.icm"},
             {kPerceptual},
             ColorType::RGB,
             ColorType::Gray,
             1}));

// A version-4 table profile whose matrix overshoots into the parametric curves that follow it.
TEST(ColorTransform, DoesNotClampBetweenStages) {
    const TemporaryFolder folder;
    const cmsHPROFILE made = cmsCreateProfilePlaceholder(nullptr);
    cmsSetProfileVersion(made, 4.3);
    cmsSetDeviceClass(made, cmsSigInputClass);
    cmsSetColorSpace(made, cmsSigRgbData);
    cmsSetPCS(made, cmsSigXYZData);
    // An exponent of 1 leaves values as they are, so any difference in the result comes from
    // clamping and not from the curve.
    cmsToneCurve* const gamma = cmsBuildGamma(nullptr, 1.0);
    cmsToneCurve* const curves[] = {gamma, gamma, gamma};
    // The rows are the outputs. Full blue alone gives -0.12, -0.05 and 0.66, so two channels go
    // below zero and a clamp before the next curves would change the colour.
    const double matrix[] = {0.4, 0.2, -0.12, 0.1, 0.45, -0.05, -0.15, -0.1, 0.66};
    const double offsets[3] = {};
    cmsPipeline* const table = cmsPipelineAlloc(nullptr, 3, 3);
    // The stages run in the order they are appended: curves, matrix, curves. The pipeline owns
    // them from here and frees them with itself.
    cmsPipelineInsertStage(table, cmsAT_END, cmsStageAllocToneCurves(nullptr, 3, curves));
    cmsPipelineInsertStage(table, cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 3, matrix, offsets));
    cmsPipelineInsertStage(table, cmsAT_END, cmsStageAllocToneCurves(nullptr, 3, curves));
    ASSERT_TRUE(cmsWriteTag(made, cmsSigAToB0Tag, table));
    ASSERT_TRUE(cmsSaveProfileToFile(made, folder.Host("table.icc").c_str()));
    // Only after the profile has been saved are its parts given back. The one curve stood for
    // three channels and is freed once.
    cmsPipelineFree(table);
    cmsFreeToneCurve(gamma);
    cmsCloseProfile(made);

    const auto input = CColorProfile::Open(folder.Program("table.icc"));
    const auto output = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    const CColorProfile* const profiles[] = {input.get(), output.get()};
    const std::uint32_t intents[] = {kRelativeColorimetric};
    std::vector<ColorRecord> results[2];
    for (const TransformUse use : {TransformUse::Lines, TransformUse::SingleColors}) {
        // The comparison yields 0 or 1, so the lines land in results[1] and the single colours in
        // results[0].
        std::vector<ColorRecord>& colors = results[use == TransformUse::Lines] = MakeColors(2000);
        ASSERT_TRUE(CColorTransform::Create(profiles, intents, use)
                        ->Translate(colors, ColorType::RGB, colors.data(), ColorType::RGB));
    }
    // Runs over words and not records: i = 7 is channel 1 of record 2. The fourth word is left
    // out, as RGB does not use it.
    for (std::size_t i = 0; i < 3 * results[0].size(); ++i) {
        ASSERT_NEAR(results[0][i / 3].words[i % 3], results[1][i / 3].words[i % 3], 16) << i;
    }
}

// The profile in the middle is that of a file, which keeps no colours beyond those of its profile.
TEST(ColorTransform, AProofShowsWhatTheFileCannotHold) {
    const auto wide = CColorProfile::Open(ShippedProfile("AdobeRGB1998.icc"));
    const auto file = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    // The way out of the file's profile leads back to the wide one, so what the file cannot hold
    // is lost on the first step and stays lost.
    const CColorProfile* const proof[] = {wide.get(), file.get(), wide.get()};
    const std::uint32_t intents[] = {kPerceptual, kRelativeColorimetric};
    const auto convert = [&](std::span<const CColorProfile* const> profiles, TransformUse use,
                             std::vector<ColorRecord>& colors) {
        CColorTransform::Create(profiles, intents, use)
            ->Translate(colors, ColorType::RGB, colors.data(), ColorType::RGB);
    };
    for (const TransformUse use : {TransformUse::Lines, TransformUse::SingleColors}) {
        std::vector<ColorRecord> shown = MakeColors(2000);
        std::vector<ColorRecord> saved = shown;
        // The proof goes through three profiles at once, while saved is converted twice and
        // rounded to words in between. The limit of 40 words, or 10 levels, leaves room for that.
        convert(proof, use, shown);
        convert(std::span(proof).first(2), use, saved);
        convert(std::span(proof).last(2), use, saved);
        for (std::size_t i = 0; i < 3 * shown.size(); ++i) {
            ASSERT_NEAR(shown[i / 3].words[i % 3], saved[i / 3].words[i % 3], 40) << i;
        }
    }
}

TEST(ColorTransform, FollowsTheRenderingIntent) {
    const auto press = CColorProfile::Open(ShippedProfile("Generic CMYK Profile.icm"));
    const auto screen = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    const CColorProfile* const profiles[] = {press.get(), screen.get()};
    const auto paperBlue = [&](std::uint32_t intent) {
        // No ink at all is the bare paper. Its blue is word 2 of the RGB result.
        ColorRecord paper = {{0, 0, 0, 0}};
        CColorTransform::Create(profiles, {&intent, 1})
            ->Translate({&paper, 1}, ColorType::CMYK, &paper, ColorType::RGB);
        return paper.words[2];
    };
    // Only the absolute intent shows that paper is darker than the screen's white.
    EXPECT_GT(paperBlue(kRelativeColorimetric), 65300);
    EXPECT_LT(paperBlue(kAbsoluteColorimetric), 64500);
}

TEST(ColorTransform, RefusesColoursOfAnotherType) {
    const auto profile = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
    const CColorProfile* const way[] = {profile.get(), profile.get()};
    const std::uint32_t intents[] = {kPerceptual};
    const auto transform = CColorTransform::Create(way, intents);
    ColorRecord color = {{1, 2, 3, 4}};
    // The transform was made for RGB on both sides. A refusal must come before anything is
    // written, which the unchanged words show.
    EXPECT_FALSE(transform->Translate({&color, 1}, ColorType::RGB, &color, ColorType::CMYK));
    EXPECT_THAT(color.words, ElementsAre(1, 2, 3, 4));
    // A single profile leads nowhere, so Create returns nothing that can be used.
    EXPECT_FALSE(CColorTransform::Create({way, 1}, intents));
}

}  // namespace
