// The setups that the build makes beside this program, on pictures of a known scene.

#include <gmock/gmock.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/color_transform.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"
#include "tests/engine/pipeline/image_fixture.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/film_picture.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Greys from white to nearly black, then colours, as they look on the screen.
constexpr std::array<std::array<double, 3>, 12> kPatches = {{{243, 243, 243},
                                                             {200, 200, 200},
                                                             {160, 160, 160},
                                                             {122, 122, 122},
                                                             {85, 85, 85},
                                                             {52, 52, 52},
                                                             {194, 150, 130},
                                                             {98, 122, 157},
                                                             {87, 108, 67},
                                                             {175, 54, 60},
                                                             {231, 199, 31},
                                                             {56, 61, 150}}};
// Patches below this index are grey, those from it on are colours. The greys have to stay in front
// and get darker one by one, because the tests compare neighbours.
constexpr std::size_t kGrayCount = 6;
// The patches stand side by side, this many columns wide. Patch 2 covers columns 16 to 23 and is
// read at column 20, away from the edges where neighbours could mix.
constexpr std::int32_t kPatchPixels = 8;

class ShippedSetupsTest : public CatalogueFixture {
protected:
    ShippedSetupsTest() {
        // The image has begun with a new application.
        UseFolderOfTestProgram();
        // Both folders are set before the list is read, so it doesn't go by folders that were set
        // earlier.
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("").String());
        m_setups.ReadSetupList();
    }

    // The patches as the whole pass makes them, seen through the scanner's profile; grey ones have three
    // equal channels.
    std::vector<std::array<std::uint8_t, 3>> Develop(std::int32_t setupId, Film film) {
        EXPECT_TRUE(m_setups.LoadSettingById(setupId, m_image.correction, m_unusedDescription));
        // Stands for the film in the scanner. The row is ignored, and whole-number division turns
        // the column into a patch: 47 / 8 gives patch 5, the darkest grey. ScanLevel gets light,
        // not screen levels, so the setup has to undo the film to bring the scene back.
        m_image.scanner->picture = [film](std::int32_t x, std::int32_t, std::int32_t channel) {
            const auto& patch = kPatches[x / kPatchPixels];
            return ScanLevel(film, {LightOfLevel(patch[0]), LightOfLevel(patch[1]), LightOfLevel(patch[2])},
                             channel);
        };
        CStreamMemory output;
        EXPECT_EQ(m_image.WriteProcessedImage(output, nullptr), ScanStatus::kFinished);
        // The loaded setup decides the mode, and with it the bytes per pixel, so this is asked
        // only after loading.
        const std::int32_t channels = m_image.correction.GetMode() == kModeGray ? 1 : 3;
        std::vector<std::array<std::uint8_t, 3>> colors;
        for (std::size_t i = 0; i < kPatches.size(); ++i) {
            // Middle pixel of the patch in the first row. In colour, patch 2 is at byte (2 * 8 +
            // 4) * 3 = 60, in grey at byte 20.
            const std::uint8_t* const pixel =
                &output.GetBytes().at((i * kPatchPixels + kPatchPixels / 2) * channels);
            // Three channels give the indices 0, 1 and 2. A single one gives 0 three times, so the
            // tests can treat both kinds of output alike.
            colors.push_back({pixel[0], pixel[channels / 2], pixel[channels - 1]});
        }
        if (channels == 3) ShowOnScreen(colors);
        return colors;
    }

    // Changes the colours in place, as ASSERT_TRUE needs a function that returns nothing. When a
    // translation fails only this function ends: Develop still returns the colours, the remaining
    // ones untranslated.
    static void ShowOnScreen(std::vector<std::array<std::uint8_t, 3>>& colors) {
        const auto scanner = CColorProfile::Open(ShippedProfile("Rolvenfax T50.icm"));
        const auto screen = CColorProfile::Open(ShippedProfile("sRGB Profile.icc"));
        const CColorProfile* const way[] = {scanner.get(), screen.get()};
        const std::uint32_t intents[] = {kPerceptual};
        const auto transform = CColorTransform::Create(way, intents, TransformUse::SingleColors);
        for (auto& color : colors) {
            ColorRecord record{};
            // Times 257 spreads 8 bits over 16, so 255 becomes 65535. The shift below goes back:
            // 122 * 257 = 31354, and 31354 >> 8 = 122.
            std::ranges::transform(color, record.words, [](std::uint8_t level) { return level * 257; });
            ASSERT_TRUE(transform->Translate({&record, 1}, ColorType::RGB, &record, ColorType::RGB));
            std::ranges::transform(std::span(record.words, 3), color.begin(),
                                   [](std::uint16_t level) { return level >> 8; });
        }
    }

    TemporaryFolder m_folder;
    TestImage m_image{kPatchPixels * static_cast<std::int32_t>(kPatches.size()), 4};
    CImageDescription m_unusedDescription;
    CSetupHandler m_setups;
};

TEST_F(ShippedSetupsTest, GiveFilmTheColorsOfItsScene) {
    // The film type serves as index here, so the order must match the numbers the setups use.
    const Film films[] = {Film::Slide, Film::ColorNegative, Film::BlackWhiteNegative};
    for (std::int32_t filmType = 0; filmType < 3; ++filmType) {
        SCOPED_TRACE(filmType);
        // A slide shows the scene itself; how a negative shows it is a matter of taste.
        const int grayTolerance = filmType == 0 ? 8 : 35, colorTolerance = filmType == 0 ? 10 : 45;
        const std::int32_t id = m_setups.GetDefaultSetupIdForFilmType(filmType);
        ASSERT_GE(id, 0);
        const auto colors = Develop(id, films[filmType]);
        EXPECT_EQ(m_image.correction.GetFilmType(), filmType);
        for (std::size_t i = 0; i < kGrayCount; ++i) {
            // Below, only the middle channel is compared with the patch. Without this limit on the
            // spread a strongly tinted grey could pass.
            const auto [lowest, highest] = std::minmax_element(colors[i].begin(), colors[i].end());
            EXPECT_LE(*highest - *lowest, 25) << i;
            EXPECT_NEAR(colors[i][1], kPatches[i][1], grayTolerance) << i;
        }
        // The wide tolerance for negatives isn't enough by itself: 85 and 52 could both come out
        // as 70 and pass. So each grey must also be more than 12 levels darker than the one before
        // it.
        for (std::size_t i = 1; i < kGrayCount; ++i) {
            EXPECT_LT(colors[i][1], colors[i - 1][1] - 12) << i;
        }
        // Black and white film can't give the colours back, so type 2 is left out.
        for (std::size_t i = kGrayCount; i < kPatches.size() && filmType != 2; ++i) {
            for (std::size_t c = 0; c < 3; ++c) {
                EXPECT_NEAR(colors[i][c], kPatches[i][c], colorTolerance) << i << " " << c;
            }
        }
    }
}

TEST_F(ShippedSetupsTest, AreTheDefaultsUnderTheirNames) {
    EXPECT_EQ(m_setups.GetSetupName(m_setups.GetDefaultSetupId()), "Standard Positive");
    EXPECT_EQ(m_setups.GetDefaultSetupId(), m_setups.GetDefaultSetupIdForFilmType(0));
    for (std::int32_t filmType = 0; filmType < 3; ++filmType) {
        // The names of the film types' defaults are the texts 2 to 4 of this message.
        const char* const name = gMessageFactory->GetMessage(kMessDefaultSetup, filmType + 2);
        EXPECT_EQ(m_setups.GetDefaultSetupIdForFilmType(filmType), m_setups.FindSetupByName(name, false));
    }
    // Switching comes before reading again; the default asked for afterwards is that of the other
    // list.
    m_setups.SwitchList(true);
    m_setups.ReadSetupList();
    const std::int32_t camera = m_setups.GetDefaultSetupId();
    EXPECT_EQ(m_setups.GetSetupName(camera), "Standard Camera");
    ASSERT_TRUE(m_setups.LoadSettingById(camera, m_image.correction, m_unusedDescription));
    EXPECT_EQ(m_image.correction.GetShadow(1), 1024);
    EXPECT_EQ(m_image.correction.GetGamma(), 2.0f);
}

}  // namespace
