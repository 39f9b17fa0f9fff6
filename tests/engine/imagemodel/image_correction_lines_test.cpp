/*
 * Checks the arithmetic of CImageCorrection on 14-bit levels: channel tables, grey balance, colour
 * correction, lightness and shadow noise. Expected results are either worked out again with a
 * plain formula or given as fixed numbers. The setters store settings, and a separate step makes
 * them usable: UpdateGrayBalance ahead of BuildLookupTables for the curves, PrepareColorCorrection
 * ahead of ApplyColorCorrection for the colours. Lines hold red, green and blue samples in turn;
 * ApplyLightness counts pixels, while ApplyColorCorrection and SuppressShadowNoise count samples.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/imagemodel/curves/composed_curves.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/imagemodel/image_correction.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/plain_colors.h"

namespace {

using Line = std::vector<std::uint16_t>;

// The fixed seed gives the same samples for the same arguments, so a failure can be repeated. A
// line has three samples per pixel, each from 0 up to and including maximum; 16383 is the highest
// 14-bit level.
Line MakeLine(int pixels, int maximum = 16383) {
    std::mt19937 random(7);
    std::uniform_int_distribution<int> level(0, maximum);
    Line line(3 * pixels);
    for (std::uint16_t& sample : line) {
        sample = static_cast<std::uint16_t>(level(random));
    }
    return line;
}

TEST(CorrectionTablesTest, NeutralSettingsChangeNothing) {
    CImageCorrection correction;
    correction.SetSourceKind(kSourceFile);
    correction.SetDefaults();
    // For a file source SetDefaults leaves the shadow points above zero, which would bend the
    // curves. They go back to 0 for the common channel 0 and the three colours.
    for (int channel = 0; channel < 4; ++channel) {
        correction.SetShadow(channel, 0);
    }
    correction.BuildLookupTables();
    for (int channel = 1; channel <= 3; ++channel) {
        for (int level = 0; level < kLevels14; ++level) {
            ASSERT_EQ(correction.GetChannelTable(channel)[level], level);
        }
    }
    std::vector<std::uint8_t> preview(3 * kLevels8);
    correction.BuildPreviewTables(preview.data());
    // The preview holds 256 entries per channel, one channel after the other. Entry 300 is in the
    // second channel and must be 300 - 256 = 44.
    for (int i = 0; i < 3 * kLevels8; ++i) {
        ASSERT_EQ(preview[i], i % kLevels8);
    }
}

// The tables are made whole lists at a time; the curves are evaluated level by level.
TEST(CorrectionTablesTest, TablesAgreeWithTheCurves) {
    for (const int film : {kFilmPositive, kFilmColorNegative, kFilmBlackWhiteNegative}) {
        CImageCorrection correction;
        correction.SetFilmType(FilmType{film});
        correction.SetContrast(20);
        correction.SetBrightness(-10);
        correction.SetGray(1, 100);
        correction.SetShadow(2, 500);
        correction.SetHighlight(2, 15000);
        correction.GetGradation(0).AddPoint(100, 140);
        correction.GetGradation(1).AddPoint(100, 80);
        correction.GetGradation(5).AddPoint(200, 150);
        // The targets of the grey curves are worked out here from the grey points, so this call
        // comes after SetGray and before the tables are built.
        correction.UpdateGrayBalance(nullptr);
        correction.BuildLookupTables();
        for (int channel = 1; channel <= 3; ++channel) {
            // The limited table value is carried on, not the value of the curve. After a sudden
            // jump of 200 the table climbs by 64, 128, 192 and 200, and lags behind the curve
            // until it has caught up.
            std::int32_t previous = correction.GetResultCurve(channel)->Evaluate14(0);
            ASSERT_EQ(correction.GetChannelTable(channel)[0], previous);
            for (int level = 1; level < kLevels14; ++level) {
                // No step of a table rises by more than 64.
                previous = std::min(correction.GetResultCurve(channel)->Evaluate14(level), previous + 64);
                ASSERT_EQ(correction.GetChannelTable(channel)[level], previous) << film << " " << level;
            }
        }
    }
}

TEST(CorrectionTablesTest, SwitchesTurnCurvesOff) {
    CImageCorrection correction;
    correction.SetGamma(2.0f);
    correction.SetContrast(50);
    correction.GetGradation(0).AddPoint(100, 200);
    correction.SetShadow(1, 8000);
    correction.SetGray(1, 60);
    correction.UpdateGrayBalance(nullptr);
    // Between them the three switches take out the contrast, the gradation, and the shadow and
    // grey points. What remains is gamma 2.0, with which level 4000 maps to itself.
    correction.SetApplySliders(false);
    correction.SetApplyCurves(false);
    correction.SetApplyHistogram(false);
    correction.BuildLookupTables();
    EXPECT_EQ(correction.GetChannelTable(1)[4000], 4000);
    EXPECT_TRUE(correction.GetGradation(0).IsEnabled()) << "for the window that edits it";
    correction.SetApplyCurves(true);
    correction.BuildLookupTables();
    EXPECT_NE(correction.GetChannelTable(1)[4000], 4000);

    // The colour picker measures without the grey balance that it is about to set.
    correction.SetApplyCurves(false);
    correction.SetApplyHistogram(true);
    // With the shadow point at 0 and the sliders and curves off, the grey point of 60 is all that
    // can still move level 4000. A neutral entry therefore shows that the balance is suspended.
    correction.SetShadow(1, 0);
    for (const bool suspended : {false, true}) {
        correction.SetGrayBalanceSuspended(suspended);
        correction.BuildLookupTables();
        EXPECT_EQ(correction.GetChannelTable(1)[4000] == 4000, suspended);
    }
}

TEST(CorrectionTablesTest, LimitsASuddenRise) {
    CImageCorrection correction;
    correction.SetGamma(2.0f);
    correction.SetShadow(1, 8000);
    correction.SetDotColor(0, 0);
    // The curve runs from bottom to top between 8000 and 8010, but the table gains at most 64 per
    // level. Level 8100 gives 100 * 64 = 6400, and the top is reached at level 8256, so 8300 reads
    // 16383.
    correction.SetHighlight(1, 8010);
    correction.BuildLookupTables();
    const std::uint16_t* table = correction.GetChannelTable(1);
    EXPECT_EQ(table[8000], 0);
    EXPECT_EQ(table[8001], 64);
    EXPECT_EQ(table[8100], 6400);
    EXPECT_EQ(table[8300], 16383);
}

// A transform with a known cast: the first value rises by ten 8-bit steps, 10 * 64 = 640, and the
// third falls by as much. The third value must be at least 640, or the unsigned subtraction would
// wrap. The assertion pins that the grey balance sends a single pixel.
class CastingColors : public PlainColors {
public:
    void RGBToRGB(ColorTarget, std::uint16_t* pixels, std::int32_t count, ColorKind) override {
        ASSERT_EQ(count, 1);
        pixels[0] += 640;
        pixels[2] -= 640;
    }
};

TEST(GrayBalanceTest, MovesGreyPointsToTheirMean) {
    CImageCorrection correction;
    CastingColors colors;
    correction.SetGray(1, 100);
    correction.SetGray(2, 120);
    correction.SetGray(3, 143);
    // The input of a grey curve stays at the measured point and the output is its target. The
    // check is an EXPECT because an ASSERT needs a function that returns void.
    const auto getTargets = [&] {
        std::vector<float> targets;
        for (int channel = 1; channel <= 3; ++channel) {
            EXPECT_EQ(correction.GetGrayBalanceCurve(channel)->GetX1(), correction.GetGray(channel));
            targets.push_back(correction.GetGrayBalanceCurve(channel)->GetY1());
        }
        return targets;
    };
    correction.UpdateGrayBalance(&colors);
    // The mean is (100 + 120 + 143) / 3 = 121.
    EXPECT_EQ(getTargets(), (std::vector<float>{121, 121, 121}));
    // The cast of the output transform is taken away beforehand.
    correction.SetConvert(true);
    correction.UpdateGrayBalance(&colors);
    // The targets move against the cast: 121 - 10 = 111 for the first channel and 121 + 10 = 131
    // for the third.
    EXPECT_EQ(getTargets(), (std::vector<float>{111, 121, 131}));
    // The same when the file only carries the profile, but never for a negative.
    correction.SetConvert(false);
    correction.SetEmbedProfile(true);
    correction.UpdateGrayBalance(&colors);
    EXPECT_EQ(getTargets(), (std::vector<float>{111, 121, 131}));
    correction.SetFilmType(kFilmColorNegative);
    correction.UpdateGrayBalance(&colors);
    EXPECT_EQ(getTargets(), (std::vector<float>{121, 121, 121}));
    correction.SetFilmType(kFilmPositive);
    // Grey points that all stand at 128 keep their targets, although the film is positive again
    // and the profile is still embedded.
    for (int channel = 1; channel <= 3; ++channel) {
        correction.SetGray(channel, 128);
    }
    correction.UpdateGrayBalance(&colors);
    EXPECT_EQ(getTargets(), (std::vector<float>{128, 128, 128}));
}

// The formula with real numbers, sector by sector.
TEST(ColorCorrectionTest, FollowsTheSectorsOfAColour) {
    CImageCorrection correction;
    std::mt19937 random(3);
    std::uniform_int_distribution<int> amount(-500, 500);
    int amounts[6][6];
    for (int sector = 0; sector < 6; ++sector) {
        for (int k = 0; k < 6; ++k) {
            amounts[sector][k] = amount(random);
            correction.SetColorCorr(6 * sector + k, static_cast<std::int16_t>(amounts[sector][k]));
        }
    }
    const int saturation = 60;
    correction.SetSaturation(saturation);
    // This has to follow the last change of an amount or of the saturation, since the lines are
    // corrected with what is prepared here.
    correction.PrepareColorCorrection();

    // Red, green and blue are parts of the sectors red; green; blue; green and blue (cyan); ...
    constexpr bool isPart[6][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 1, 1}, {1, 0, 1}, {1, 1, 0}};
    const Line line = MakeLine(5000);
    Line output(line.size());
    correction.ApplyColorCorrection(line.data(), static_cast<std::int32_t>(line.size()), output.data());
    for (std::size_t i = 0; i < line.size(); i += 3) {
        const int r = line[i], g = line[i + 1], b = line[i + 2];
        // A pixel has at most one primary excess, the highest minus the middle value, and one
        // mixed excess, the middle minus the lowest. For (9, 8, 1) red is 1, yellow is 7 and the
        // rest are 0.
        const int excesses[6] = {std::max(0, r - std::max(g, b)), std::max(0, g - std::max(r, b)),
                                 std::max(0, b - std::max(r, g)), std::max(0, std::min(g, b) - r),
                                 std::max(0, std::min(r, b) - g), std::max(0, std::min(r, g) - b)};
        for (int channel = 0; channel < 3; ++channel) {
            // Saturation skips the channels that make up a sector. With all amounts at 0 and a
            // saturation of 60, a red excess of 1000 takes 600 from green and from blue and leaves
            // red as it is.
            long double sum = 0;
            for (int sector = 0; sector < 6; ++sector) {
                // Amounts 0 to 2 act on the two other channels, 3 to 5 on one.
                int weight = amounts[sector][3 + channel] + (isPart[sector][channel] ? 0 : saturation);
                for (int k = 0; k < 3; ++k) {
                    if (k != channel) weight += amounts[sector][k];
                }
                sum += excesses[sector] * weight;
            }
            // The result is cut, not rounded, so the float constant matters: 0.01f is slightly
            // less than a hundredth. A value of 5 with a sum of -100 gives 5.99999998 and becomes
            // 5, where an exact hundredth would give 6.
            const long double value = line[i + channel] - 0.01f * sum;
            ASSERT_EQ(output[i + channel], value < 0 ? 0 : value > 16383 ? 16383 : static_cast<int>(value));
        }
    }
}

TEST(ColorCorrectionTest, LeavesLinesAlone) {
    CImageCorrection correction;
    const Line line = MakeLine(100);
    Line copy = line;
    // Input and output are the same buffer, so this also checks that a line can be corrected in
    // place. The 300 are samples, for 100 pixels.
    const auto apply = [&] { correction.ApplyColorCorrection(copy.data(), 300, copy.data()); };
    correction.SetSaturation(30);
    for (int i = 0; i < CImageCorrection::kColorCorrCount; ++i) {
        correction.SetColorCorr(i, -30);
    }
    correction.PrepareColorCorrection();
    apply();
    EXPECT_EQ(copy, line);

    correction.SetColorCorr(3, 500);
    correction.PrepareColorCorrection();
    // The switch acts when a line is corrected, so turning it off and on again needs no new
    // preparation.
    correction.SetApplyCC(false);
    apply();
    EXPECT_EQ(copy, line);
    correction.SetApplyCC(true);
    apply();
    EXPECT_NE(copy, line);

    // Equal channels have no excess in any sector, so no amount can change them, at either end of
    // the range.
    Line gray{5, 5, 5, 16383, 16383, 16383};
    correction.ApplyColorCorrection(gray.data(), 6, gray.data());
    EXPECT_EQ(gray, (Line{5, 5, 5, 16383, 16383, 16383}));
}

// Sectors count from 1 here, in the order red, green, blue, cyan, magenta, yellow, and the largest
// excess decides. For (9, 1, 8) red has 1 and magenta 7, so the answer is 5. A grey has no excess
// and falls to sector 1.
TEST(ColorCorrectionTest, NamesTheSectorOfAColour) {
    EXPECT_EQ(CImageCorrection::GetHueSector(16383, 0, 0), 1);
    EXPECT_EQ(CImageCorrection::GetHueSector(1, 9, 2), 2);
    EXPECT_EQ(CImageCorrection::GetHueSector(1, 2, 9), 3);
    EXPECT_EQ(CImageCorrection::GetHueSector(0, 16383, 16383), 4);
    EXPECT_EQ(CImageCorrection::GetHueSector(9, 1, 8), 5);
    EXPECT_EQ(CImageCorrection::GetHueSector(9, 8, 1), 6);
    EXPECT_EQ(CImageCorrection::GetHueSector(100, 100, 100), 1);
    // The red and the yellow excess are the same.
    EXPECT_EQ(CImageCorrection::GetHueSector(10, 6, 2), 1);
}

TEST(LightnessTest, LiftsShadowsAndKeepsColours) {
    ResetApplicationStandIn();
    CImageCorrection correction;
    correction.SetGamma(2.0f);
    const Line line{1000, 800, 600, 12000, 9000, 16383};
    Line lifted = line;
    // The next three calls must all leave the line alone: before the tables exist, with no
    // lightness set, and with a negative one. They work on the same copy, so one comparison covers
    // them.
    correction.ApplyLightness(lifted.data(), 2);
    correction.BuildLookupTables();
    correction.ApplyLightness(lifted.data(), 2);
    correction.SetLightness(-5);
    correction.ApplyLightness(lifted.data(), 2);
    EXPECT_EQ(lifted, line);

    correction.SetLightness(50);
    correction.ApplyLightness(lifted.data(), 2);
    EXPECT_GT(lifted[0], line[0]);
    // All channels of a pixel are raised by the same amount, so the distances 1000 - 800 and 800 -
    // 600 stay 200.
    EXPECT_EQ(lifted[0] - lifted[1], 200);
    EXPECT_EQ(lifted[1] - lifted[2], 200);

    // Service staff can move the level up to which shadows are lifted.
    GetApplicationStandIn().debugValues[12] = 200;
    Line other = line;
    // The lightness is set again after the debug value has changed, so the lift can take up the
    // new level.
    correction.SetLightness(50);
    correction.ApplyLightness(other.data(), 2);
    EXPECT_NE(other, lifted);
    ResetApplicationStandIn();

    // A line of any length is treated as its pixels are.
    Line longLine = MakeLine(1000, 3000);
    Line pixels = longLine;
    // One call for 1000 pixels must equal 1000 calls for one pixel, so nothing may be carried from
    // a pixel to its neighbour.
    correction.ApplyLightness(longLine.data(), 1000);
    for (std::size_t i = 0; i < pixels.size(); i += 3) {
        correction.ApplyLightness(&pixels[i], 1);
    }
    EXPECT_EQ(longLine, pixels);

    Line untouched = line;
    // The lightness is still 50 here, so it is the switch that stops the lift.
    correction.SetApplySliders(false);
    correction.ApplyLightness(untouched.data(), 2);
    EXPECT_EQ(untouched, line);
}

TEST(ShadowNoiseTest, TakesTheColourOutOfDeepShadows) {
    CImageCorrection correction;
    correction.SetEnhancedShadow(true);
    // Squaring makes the points linear: 1280 * 1280 / 16383 gives 100, 1810 gives 199 and 2217
    // gives 300, with fractions cut off.
    correction.SetShadow(1, 1280);
    correction.SetShadow(2, 1810);
    correction.SetShadow(3, 2217);
    // The shadow point is (100, 199, 300), their mean 199; noise of 0 counts up to 209 and fades to 239.
    const Line line{130, 199, 270, 300, 200, 175, 500, 10, 300, 0, 0, 0};
    Line softened = line;
    correction.SuppressShadowNoise(softened.data(), 12, 0.0f);
    // Full effect replaces a pixel by its mean plus the shadow's own offsets of -99, 0 and 101.
    // The second pixel has mean 225, so 16/30 of its colour is kept: red is 126 + 174 * 16/30 =
    // 218. The third, with mean 270, is past the fade. The last would get -99 in red and is held
    // at 0.
    EXPECT_EQ(softened, (Line{100, 199, 300, 218, 211, 245, 500, 10, 300, 0, 0, 101}));

    Line strong = line, strongest = line;
    correction.SuppressShadowNoise(strong.data(), 12, 10.0f);
    correction.SuppressShadowNoise(strongest.data(), 12, 100.0f);
    // The effect of noise has a ceiling, which 10 already reaches.
    EXPECT_EQ(strong, strongest);

    Line untouched = line;
    // Three separate reasons to do nothing: an empty line, a negative film, and enhanced shadows
    // turned off.
    correction.SuppressShadowNoise(untouched.data(), 0, 10.0f);
    correction.SetFilmType(kFilmColorNegative);
    correction.SuppressShadowNoise(untouched.data(), 12, 10.0f);
    correction.SetFilmType(kFilmPositive);
    correction.SetEnhancedShadow(false);
    correction.SuppressShadowNoise(untouched.data(), 12, 10.0f);
    EXPECT_EQ(untouched, line);
}

TEST(ShadowLevelsTest, GoThroughTheTables) {
    using Levels = CImageCorrection::RGBLevels;
    CImageCorrection correction;
    correction.SetGamma(2.0f);
    // Without tables there is nothing to look the levels up in, and the answer is zero.
    EXPECT_EQ(correction.GetShadowLevels(0.0f), (Levels{0, 0, 0}));
    correction.BuildLookupTables();
    EXPECT_EQ(correction.GetShadowLevels(0.0f), (Levels{40, 40, 40}));
    EXPECT_EQ(correction.GetShadowLevels(4.0f), (Levels{64, 64, 64}));
    correction.SetFilmType(kFilmColorNegative);
    EXPECT_EQ(correction.GetShadowLevels(0.0f), (Levels{0, 0, 0}));
}

TEST(CorrectionTablesTest, EachChannelEndsAtItsOwnDots) {
    CImageCorrection correction;
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        correction.SetDotColor(channel, static_cast<std::uint8_t>(5 + 4 * channel));
        correction.SetDotColor(7 + channel, static_cast<std::uint8_t>(250 - 10 * channel));
    }
    correction.SetEndPoint(0, kEndStaysAtDot);
    correction.SetEndPoint(1, kEndStaysAtDot);
    correction.BuildLookupTables();
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        // Dots are 8-bit values and tables are 14-bit, and 16383 / 255 is about 64.25. Dots count
        // channels from 0 and tables from 1, as table 0 is not a colour.
        EXPECT_NEAR(correction.GetChannelTable(1 + channel)[0] / 64.25, 5 + 4 * channel, 0.5);
        EXPECT_NEAR(correction.GetChannelTable(1 + channel)[16383] / 64.25, 250 - 10 * channel, 0.5);
    }
}

TEST(CorrectionTablesTest, NoCurveKeepsItsTableWhenASettingChanges) {
    const std::function<void(CImageCorrection&)> changes[] = {
        [](auto& c) { c.SetGamma(2.9f); },
        [](auto& c) { c.SetContrast(20); },
        [](auto& c) { c.SetBrightness(-15); },
        [](auto& c) { c.SetGray(2, 140); },
        [](auto& c) { c.SetFilmType(kFilmColorNegative); },
        [](auto& c) { c.SetFilmType(kFilmBlackWhiteNegative); },
    };
    const auto build = [](CImageCorrection& correction) {
        correction.UpdateGrayBalance(nullptr);
        correction.BuildLookupTables();
        std::uint8_t preview[3 * 256];
        correction.BuildPreviewTables(preview);
        std::vector<std::uint16_t> tables(correction.GetChannelTable(2),
                                          correction.GetChannelTable(2) + 16384);
        tables.insert(tables.end(), std::begin(preview), std::end(preview));
        return tables;
    };
    for (const auto& change : changes) {
        CImageCorrection used;
        const auto before = build(used);
        // The used correction has already built its tables once, the fresh one has not. Equal
        // results show that no table from before the change is reused.
        change(used);
        CImageCorrection fresh;
        change(fresh);
        const auto after = build(used);
        // The second condition guards the test itself: a change without effect would pass the
        // first one even if old tables were kept. The printed number is the position in the list
        // of changes.
        EXPECT_TRUE(after == build(fresh) && after != before) << &change - changes;
    }
}

}  // namespace
