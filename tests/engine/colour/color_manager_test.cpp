/*
 * Checks CColorManager in two ways. A plain manager runs its own formulas on 14-bit samples, while
 * a derived one answers profile lookups from a list of names, so the choice of profiles can be
 * tested without profile files. Tests fill that list before they set profiles, because validation
 * clears a name that is not in it. The device tests also change the name associated with the
 * device between calls and watch which profile the manager then settles on.
 */
#include "engine/colour/color_manager.h"

#include <algorithm>

#include <gmock/gmock.h>

#include "tests/support/engine/application_stand_in.h"

namespace {

using testing::ElementsAre;

// 16383 is full scale for 14 bits.
constexpr std::uint16_t kWhite[] = {16383, 16383, 16383};
constexpr std::uint16_t kBlack[] = {0, 0, 0};

// Profiles are those whose names were registered; no colours are converted.
class ListedProfiles : public CColorManager {
public:
    std::vector<std::string> profiles;
    // Collects the names in call order, so a test sees both what was registered and how often.
    std::vector<std::string> registered;
    // The profile that the device is said to have. An empty name is not in the list and so stands
    // for none.
    std::string associated;
    bool prepared = true;

    bool IsAvailable() const override { return true; }
    bool PrepareTransform(ColorTarget, ColorKind) override { return prepared; }
    ProfileCheck ValidateProfile(ProfileKind, CFileSpec& profile, std::string* name) override {
        // A name with a leading dot is a placeholder. It returns before the list is searched, so
        // the profile stays as it is and *name is not written.
        if (profile.GetName().starts_with('.')) return ProfileCheck::kPlaceholder;
        // An unknown profile still counts as checked; the caller recognises it by the emptied
        // profile. The name is copied after this step and is therefore that of the cleared
        // profile.
        if (std::ranges::find(profiles, profile.GetName()) == profiles.end()) profile.Clear();
        if (name) *name = profile.GetName();
        return ProfileCheck::kChecked;
    }
    CFileSpec GetProfile(ProfileKind kind) override {
        CFileSpec profile = GetProfileSetting(kind);
        ValidateProfile(kind, profile, nullptr);
        return profile;
    }
    CFileSpec GetProfileFileLocation(const std::string& name) override {
        CFileSpec profile;
        profile.SetName(name);
        // The kind has no effect here, because the list is searched by name alone.
        ValidateProfile(kProfileInput, profile, nullptr);
        return profile;
    }
    CFileSpec GetDeviceProfile() override {
        // The associated name is used only while the manager is active; otherwise the base class
        // decides.
        if (!IsActive(true)) return CColorManager::GetDeviceProfile();
        return GetProfileFileLocation(associated);
    }
    std::int32_t RegisterDeviceProfile(const std::string& name) override {
        registered.push_back(name);
        return 0;
    }
    bool GetOptionB() const override { return optionB; }
    void SetOptionB(bool on) override { optionB = on; }
    bool optionB = false;

    // Sets the resolved device profile directly, which gives CheckDeviceProfileChanged something
    // to compare the associated profile with.
    void Open(const std::string& resolved) { m_resolvedDeviceProfile = GetProfileFileLocation(resolved); }
};

CFileSpec Named(const char* name) {
    CFileSpec profile;
    profile.SetName(name);
    return profile;
}

class ColorManagerTest : public testing::Test {
protected:
    // The two managers are members, so they already exist when this body resets the application.
    ColorManagerTest() { ResetApplicationStandIn(); }

    CColorManager m_plain;
    ListedProfiles m_listed;
};

TEST_F(ColorManagerTest, PlainFormulasGiveKnownColours) {
    // Starts at a value that white cannot give, so a conversion that writes nothing is noticed.
    std::uint16_t gray = 1;
    m_plain.RGBToGray(kWhite, &gray, 1);
    EXPECT_EQ(gray, 16383);
    m_plain.RGBToGrayWeighted(nullptr, kWhite, &gray, 1);
    EXPECT_EQ(gray, 16383);

    std::uint8_t inks[4];
    m_plain.RGBToCMYK(kSourceDestination, kBlack, inks, 1);
    EXPECT_THAT(inks, ElementsAre(243, 243, 243, 255));
    m_plain.RGBToCMYK(kSourceDestination, kWhite, inks, 1);
    EXPECT_THAT(inks, ElementsAre(0, 0, 0, 0));

    const std::uint16_t onlyBlackInk[] = {0, 0, 0, 16383};
    std::uint16_t pixel[3];
    m_plain.CMYKToRGB(onlyBlackInk, pixel, 1);
    EXPECT_THAT(pixel, ElementsAre(16383, 16383, 16383));

    m_plain.RGBToLab(kWhite, pixel, 1);
    EXPECT_EQ(pixel[0], 16383);
    m_plain.RGBToIntensityChroma(kBlack, pixel, 1);
    EXPECT_THAT(pixel, ElementsAre(0, 0, 0));
}

TEST_F(ColorManagerTest, EverySampleOfALineIsWeighedAlikeEvenOverItself) {
    std::vector<std::uint16_t> line;
    std::vector<std::uint16_t> expected;
    for (std::uint32_t i = 0; i < 1000; ++i) {
        // The factors scatter the three channels over the 14-bit range without a random generator.
        // Even 999 * 1299709 stays below 2^32, so nothing wraps before the remainder is taken.
        const std::uint32_t red = i * 7919 % 16384;
        const std::uint32_t green = i * 104729 % 16384;
        const std::uint32_t blue = i * 1299709 % 16384;
        line.insert(line.end(), {static_cast<std::uint16_t>(red), static_cast<std::uint16_t>(green),
                                 static_cast<std::uint16_t>(blue)});
        // The weights add up to 10000, so grey keeps its level. For i = 1 the channels are 7919,
        // 6425 and 5373, which gives 66666258 / 10000 = 6666.
        expected.push_back(static_cast<std::uint16_t>((2125 * red + 7154 * green + 721 * blue) / 10000));
    }
    // One bit for each of the 1000 pixels. All bits start set, so the clear ones must have been
    // written too.
    std::vector<std::uint8_t> bits(125, 0xFF);
    // Has to come before the grey conversion, which overwrites the colours that this call reads.
    m_plain.RGBToLineArt(line.data(), bits.data(), 1000, 128);
    // Source and destination are the same line. The grey samples fill its first third and the rest
    // is cut off before the comparison.
    m_plain.RGBToGray(line.data(), line.data(), 1000);
    line.resize(1000);
    EXPECT_EQ(line, expected);
    for (std::size_t i = 0; i < 1000; ++i) {
        // The first pixel is the highest bit of its byte. A shift by 6 brings 14 bits to 8, and
        // the threshold itself counts as dark: 6666 becomes 104 and leaves its bit clear, as 128
        // would.
        ASSERT_EQ((bits[i / 8] & (0x80 >> i % 8)) != 0, expected[i] >> 6 > 128) << i;
    }
}

TEST_F(ColorManagerTest, ColoursComeBackFromTheOtherSpaces) {
    using Round = void (*)(const CColorManager&, const std::uint16_t*, std::uint16_t*);
    // Each entry goes to another space and back for one pixel. The lambdas capture nothing, which
    // lets them convert to the plain function pointer.
    const std::pair<const char*, Round> rounds[] = {
        {"Lab",
         [](const CColorManager& colors, const std::uint16_t* pixel, std::uint16_t* result) {
             std::uint16_t lab[3];
             colors.RGBToLab(pixel, lab, 1);
             colors.LabToRGB(lab, result, 1);
         }},
        {"Ycc",
         [](const CColorManager& colors, const std::uint16_t* pixel, std::uint16_t* result) {
             std::int16_t ycc[3];
             colors.RGBToYcc(pixel, ycc, 1);
             colors.YccToRGB(ycc, result, 1);
         }},
        {"intensity and chroma",
         [](const CColorManager& colors, const std::uint16_t* pixel, std::uint16_t* result) {
             std::uint16_t triple[3];
             colors.RGBToIntensityChroma(pixel, triple, 1);
             colors.IntensityChromaToRGB(triple, result, 1);
         }},
    };
    // The channels are 1000 apart, far more than the tolerance of 60, so two exchanged channels
    // cannot pass.
    const std::uint16_t pixel[] = {9000, 7000, 8000};
    for (const auto& [name, round] : rounds) {
        std::uint16_t result[3] = {};
        round(m_plain, pixel, result);
        for (int channel = 0; channel < 3; ++channel) {
            EXPECT_NEAR(result[channel], pixel[channel], 60) << name << ' ' << channel;
        }
    }
}

TEST_F(ColorManagerTest, EmbedsTheProfileThatTheOutputWasConvertedTo) {
    m_listed.profiles = {"scan", "wide", "press", "tone"};
    m_listed.SetProfileByName(kProfileInput, "scan");
    m_listed.SetProfileByName(kProfileRGB, "wide");
    m_listed.SetProfileByName(kProfileCMYK, "press");
    // This name is not in the list, so there is no grey profile to convert to. That is why Gray16
    // gets the grey input key below even with conversion on.
    m_listed.SetProfileByName(kProfileGray, "missing");
    struct Case {
        OutputMode mode;
        bool convert;
        bool result;
        const char* name;
        std::int32_t kind;
    };
    // With conversion on, the profile is that of the output space; with it off, the input profile
    // describes the samples. Line art gets none in spite of conversion.
    for (const Case& expected :
         {Case{kModeRGB, true, true, "wide", kProfileRGB}, Case{kModeCMYK, true, true, "press", kProfileCMYK},
          Case{kModeRGB16, false, true, "scan", kProfileInput}, Case{kModeLineArt, true, false, "", -1},
          Case{kModeGray, false, true, kGrayInputKey, kProfileInput},
          Case{kModeGray16, true, true, kGrayInputKey, kProfileInput}}) {
        m_listed.SetConvert(expected.convert);
        CFileSpec profile;
        // Starts at the value that the line art case expects back, where no kind is chosen.
        ProfileKind kind{-1};
        EXPECT_EQ(m_listed.GetProfileToEmbed(expected.mode, profile, kind), expected.result);
        EXPECT_EQ(profile.GetName(), expected.name) << expected.mode;
        EXPECT_EQ(kind, expected.kind) << expected.mode;
    }
    m_listed.SetConvert(true);
    EXPECT_TRUE(m_listed.CanOutputCMYK());
    // Being able to embed is a narrower question than GetProfileToEmbed, which does return true
    // for grey with the key.
    EXPECT_FALSE(m_listed.CanEmbedProfile(kModeGray));
}

TEST_F(ColorManagerTest, APlaceholderFollowsItsDefaultProfile) {
    m_listed.profiles = {"wide", "wider"};
    m_listed.SetDefaultProfile(kProfileRGB, "wide");
    EXPECT_TRUE(m_listed.SetRGBProfile(Named(kDefaultRGBKey)));
    EXPECT_FALSE(m_listed.SetRGBProfile(Named(".DFr:")));
    EXPECT_EQ(m_listed.GetResolvedProfileSetting(kProfileRGB).GetName(), "wide");
    EXPECT_TRUE(m_listed.SetDefaultProfile(kProfileRGB, "wider"));
    // The setting keeps the placeholder itself and only its resolution moves from wide to wider.
    // Storing the resolved name instead would cut the link to the default.
    EXPECT_EQ(m_listed.GetProfileSetting(kProfileRGB).GetName(), kDefaultRGBKey);
    EXPECT_EQ(m_listed.GetResolvedProfileSetting(kProfileRGB).GetName(), "wider");
    m_listed.SetDefaultProfile(kProfileRGB, "");
}

TEST_F(ColorManagerTest, AForcedDeviceStaysUntilAnotherIsForced) {
    m_listed.profiles = {"film", "back"};
    m_listed.associated = "back";
    m_listed.ForceDevice("Cbback-7", "back");
    EXPECT_EQ(m_listed.GetDeviceName(), "Cbback-7");
    // Without the last argument set, the call still reports 0 but leaves the forced device in
    // place.
    EXPECT_EQ(m_listed.SelectDevice("film", "Scscanner", false), 0);
    EXPECT_EQ(m_listed.GetDeviceName(), "Cbback-7");
    // With no associated profile, the next selection has a reason to register film.
    m_listed.associated = "";
    EXPECT_EQ(m_listed.SelectDevice("film", "Scscanner", true), 0);
    // The system name is the device name without its first two letters.
    EXPECT_EQ(m_listed.GetDeviceSystemName(), "scanner");
    // Covers the whole test: film was registered once and back not at all.
    EXPECT_THAT(m_listed.registered, ElementsAre("film"));
}

TEST_F(ColorManagerTest, AskingForADevicesProfileChangesNothing) {
    m_listed.profiles = {"film", "back"};
    m_listed.SelectDevice("film", "", true);
    // The profile is looked up and returned, but film stays the profile of the device and its name
    // stays empty.
    EXPECT_EQ(m_listed.SetDeviceProfile("back", "").GetName(), "back");
    EXPECT_EQ(m_listed.GetDeviceProfile().GetName(), "film");
    EXPECT_EQ(m_listed.GetDeviceName(), "");
}

TEST_F(ColorManagerTest, NoticesThatTheDeviceHasAnotherProfileNow) {
    m_listed.profiles = {"film", "new film"};
    m_listed.associated = "film";
    m_listed.SetDeviceName("Scscanner");
    m_listed.SetInputProfile(Named(kDeviceProfileKey));
    m_listed.Open("film");
    m_listed.SetOptionB(true);
    EXPECT_FALSE(m_listed.CheckDeviceProfileChanged());
    m_listed.associated = "new film";
    // The associated profile has changed, yet the check passes over it because the check before
    // has used up the option. It has to be set again for each check.
    EXPECT_FALSE(m_listed.CheckDeviceProfileChanged());
    m_listed.SetOptionB(true);
    EXPECT_TRUE(m_listed.CheckDeviceProfileChanged());
    // A changed device profile does not replace the placeholder in the setting.
    EXPECT_EQ(m_listed.GetProfileSetting(kProfileInput).GetName(), kDeviceProfileKey);
}

TEST_F(ColorManagerTest, WorldsAreEqualWithoutRegardToCase) {
    const CColorWorld world(Named("Scan"), Named("sRGB"));
    EXPECT_TRUE(world.IsEqual(CColorWorld(Named("SCAN"), Named("srgb"))));
    // The order of the profiles counts, even though the case of their names does not.
    EXPECT_FALSE(world.IsEqual(CColorWorld(Named("sRGB"), Named("Scan"))));
    // An index outside the world gives an empty profile or the default intent.
    EXPECT_EQ(world.GetProfileAt(2).GetName(), "");
    EXPECT_EQ(world.GetIntentAt(-1), kProfileOwnIntent);
}

}  // namespace
