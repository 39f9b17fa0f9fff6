/*
 * Checks the tone curves by the levels that they give in 8 and in 14 bits. Most curves take their
 * settings from a CImageCorrection that the test changes between checks, and the tables have to be
 * built again after each change, which ExpectLevels and ExpectIdentity do before they compare. An
 * 8-bit level stands for 64 times its value in 14 bits, a rule from which many of the expected
 * numbers follow. CPointCurve is also compared with a spline computed here, and its stored forms
 * are read back whole, cut short and overfull.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/imagemodel/curves/composed_curves.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/imagemodel/image_correction.h"
#include "tests/engine/imagemodel/record_bytes.h"

namespace {

using Levels = std::map<std::int32_t, std::int32_t>;

// Rebuilds both tables before it looks at them, so a changed setting takes effect. An empty map
// leaves that depth unchecked.
void ExpectLevels(CCurve& curve, const Levels& levels8, const Levels& levels14) {
    curve.UpdateTable8();
    curve.UpdateTable14();
    for (const auto& [input, output] : levels8) {
        EXPECT_EQ(curve.Evaluate8(input), output) << "8-bit " << input;
    }
    for (const auto& [input, output] : levels14) {
        EXPECT_EQ(curve.Evaluate14(input), output) << "14-bit " << input;
    }
}

// Compares the whole tables and not just samples, so a curve that is off by one at a single level
// fails.
void ExpectIdentity(CCurve& curve) {
    curve.UpdateTable8();
    curve.UpdateTable14();
    std::vector<std::uint8_t> table8(kLevels8), identity8(kLevels8);
    std::vector<std::uint16_t> table14(kLevels14), identity14(kLevels14);
    std::iota(identity8.begin(), identity8.end(), 0);
    std::iota(identity14.begin(), identity14.end(), 0);
    curve.FillTable8(table8.data());
    curve.FillTable14(table14.data());
    EXPECT_EQ(table8, identity8);
    EXPECT_EQ(table14, identity14);
}

TEST(CurveTest, GammaFollowsTheCorrection) {
    CImageCorrection correction;
    CGammaCurve curve(&correction);
    correction.SetGamma(2.0f);
    // A gamma of 2.0 is the neutral setting, not 1.0.
    ExpectIdentity(curve);
    correction.SetGamma(1.0f);
    ExpectLevels(curve, {{0, 0}, {128, 8}, {255, 255}}, {{0, 0}, {16383, 16383}});
    correction.SetGamma(3.0f);
    // The numbers fit an exponent of 1 / (gamma - 1). For 3.0 that is a square root: 255 * sqrt(64
    // / 255) = 127.7, cut to 127. For 2.2 below, 14-bit level 1 gives 16383 to the power 1/6,
    // which is 5.04. At 1.0 the exponent would have no bound, and the 8 above fits a fifth power
    // instead.
    ExpectLevels(curve, {{64, 127}, {255, 255}}, {{16383, 16383}});
    correction.SetGamma(2.2f);
    ExpectLevels(curve, {}, {{1, 5}, {16383, 16383}});
    curve.SetEnabled(false);
    ExpectIdentity(curve);
    curve.SetEnabled(true);
    // Not what a user can choose, but what a damaged record can hold.
    for (const float gamma : {0.75f, 0.0f, -100.0f, std::nanf("")}) {
        correction.SetGamma(gamma);
        ExpectLevels(curve, {{0, 0}}, {{0, 0}});
    }
}

TEST(CurveTest, NegativeFilmIsTurned) {
    CImageCorrection correction;
    CGammaNegCurve inversion(&correction, 2);
    CNegativeCurve balance(&correction, 158.7f, 100.6f);
    // Until the film type says negative, neither curve changes a level.
    ExpectIdentity(inversion);
    ExpectIdentity(balance);
    correction.SetFilmType(kFilmColorNegative);
    ExpectLevels(inversion, {{0, 255}, {64, 184}, {128, 59}, {255, 0}},
                 {{0, 16383}, {8192, 3886}, {16383, 0}});
    ExpectLevels(balance, {{0, 0}, {100, 49}, {200, 152}, {255, 255}}, {{0, 0}, {16383, 16383}});
    balance.SetEnabled(false);
    // Switching this curve off has no effect on its levels: 100 still becomes 49.
    ExpectLevels(balance, {{100, 49}}, {});
    correction.SetFilmType(kFilmBlackWhiteNegative);
    ExpectLevels(inversion, {{64, 184}}, {});
    // The balance belongs to colour film, so black and white film is inverted but not balanced.
    ExpectIdentity(balance);
    // A curve without a correction has no film type to go by and must pass the levels on as they
    // are.
    CGammaNegCurve withoutOwner(nullptr, 0);
    ExpectIdentity(withoutOwner);
}

TEST(CurveTest, SinglePointBendsTheTones) {
    CSinglePointCurve curve;
    ExpectIdentity(curve);
    curve.SetPoint(100, 120);
    // The point is given in 8-bit levels. In 14 bits it stands at 100 * 64 = 6400 and 120 * 64 =
    // 7680, while the ends of the range stay fixed.
    ExpectLevels(curve, {{0, 0}, {100, 120}, {255, 255}}, {{6400, 7680}, {16383, 16383}});
    // Points at and beyond the ends.
    for (const auto& [x, y] :
         {std::pair(0, 0), std::pair(0, 255), std::pair(255, 0), std::pair(65535, 128)}) {
        // No shape is demanded for such points, only that the tables are built and no 14-bit entry
        // passes 16383.
        curve.SetPoint(static_cast<float>(x), static_cast<float>(y));
        curve.UpdateTable8();
        curve.UpdateTable14();
        EXPECT_LE(*std::max_element(curve.GetTable14(), curve.GetTable14() + kLevels14), 16383);
    }
    curve.SetPoint(100, 120);
    curve.SetEnabled(false);
    ExpectLevels(curve, {{100, 100}}, {{6400, 6400}});
}

TEST(CurveTest, ContrastAndBrightness) {
    CImageCorrection correction;
    CContrastCurve curve(&correction);
    ExpectIdentity(curve);
    correction.SetContrast(50);
    // Contrast turns the line about the middle, 8192, with a slope of 1 + 50 / 100. For 4096 that
    // gives 8192 - 4096 * 1.5 = 2048.
    ExpectLevels(curve, {{128, 128}}, {{4096, 2048}, {12288, 14336}});
    correction.SetContrast(0);
    correction.SetBrightness(50);
    // More brightness steepens the line from black: 4096 doubles to 8192, and 8192 would reach
    // 16384 and is held at 16383.
    ExpectLevels(curve, {{0, 0}}, {{0, 0}, {4096, 8192}, {8192, 16383}, {16383, 16383}});
    correction.SetBrightness(-50);
    // Less brightness keeps white in place instead: 16383 - 2 * (16383 - 8192) = 1. The 8-bit
    // level 255 stands for 16320, which gives 16257 and so 254.
    ExpectLevels(curve, {{255, 254}}, {{0, 0}, {8192, 1}, {16383, 16383}});

    CContrastBrightnessCurve line;
    correction.SetContrast(-50);
    correction.SetBrightness(0);
    line.SetOwner(&correction);
    // At a contrast of -50 this curve has lost its slope and gives the middle level everywhere.
    ExpectLevels(line, {{0, 128}, {255, 128}}, {{0, 8192}, {16383, 8192}});
    correction.SetContrast(50);
    correction.SetBrightness(50);
    // With slope 8/3 and an offset of about 7680, 3263 gives 16381.3, and 3264 is the first level
    // to reach the top.
    ExpectLevels(line, {}, {{3263, 16381}, {3264, 16383}, {16383, 16383}});
    EXPECT_FLOAT_EQ(line.GetSlope(), 2.6666667f);
    EXPECT_FLOAT_EQ(line.GetOffset(), 7679.9995f);
}

TEST(CurveTest, ThresholdCountsForLineArtOnly) {
    CImageCorrection correction;
    CThresholdCurve curve(&correction);
    ExpectIdentity(curve);
    correction.SetMode(kModeLineArt);
    // The threshold level itself still counts as black; white begins one level above it, in both
    // depths.
    ExpectLevels(curve, {{128, 0}, {129, 255}}, {{8192, 0}, {8193, 16383}});
}

TEST(CurveTest, AggregateAddsBeforeItSubtracts) {
    CPointCurve identity;
    CPointCurve lifted;
    lifted.AddPoint(128, 200);
    CAggregateCurve aggregate;
    aggregate.AddCurve(&identity, CAggregateCurve::kCompose);
    aggregate.AddCurve(&identity, CAggregateCurve::kAdd);
    aggregate.AddCurve(&identity, CAggregateCurve::kSubtract);
    // At the top level this is 16383 + 16383 - 16383. If the sum were cut to the range before the
    // subtraction, the result would be 0.
    ExpectIdentity(aggregate);
    aggregate.Clear();
    // 8192 + 10496 - 8192
    aggregate.AddCurve(&lifted, CAggregateCurve::kAdd);
    aggregate.AddCurve(&identity, CAggregateCurve::kSubtract);
    // A kind that the aggregate does not know leaves the levels alone.
    aggregate.AddCurve(&identity, 7);
    ExpectLevels(aggregate, {{128, 164}}, {{8192, 10496}});
    // There is room for 30 curves. Further ones are dropped without an error, and an index past
    // the end gives null.
    for (int i = 0; i < 40; ++i) {
        aggregate.AddCurve(&identity, CAggregateCurve::kCompose);
    }
    EXPECT_EQ(aggregate.GetCurve(29), &identity);
    EXPECT_EQ(aggregate.GetCurve(30), nullptr);
}

TEST(CurveTest, HighlightAndShadowStretchTheRange) {
    CImageCorrection correction;
    CAggregateCurve inner;
    // The second argument picks the channel, so the shadow and highlight below are set for the
    // same 1.
    CHighShadowCurve curve(&correction, 1, &inner);
    correction.SetApplyHistogram(false);
    ExpectIdentity(curve);

    correction.SetApplyHistogram(true);
    correction.SetShadow(1, 4096);
    correction.SetHighlight(1, 12288);
    correction.SetDotColor(0, 51);
    correction.SetDotColor(7, 204);
    // The dots are 3276 and 13106.
    const struct {
        std::int32_t mode;
        Levels levels;
    } cases[] = {
        {0, {{0, 3276}, {2048, 3276}, {4096, 3276}, {8192, 8190}, {12288, 13106}, {16383, 13106}}},
        {1, {{0, 0}, {2048, 1638}, {12288, 13106}, {14336, 14744}, {16383, 16382}}},
        {2, {{0, 0}, {4095, 0}, {12288, 16383}}},
        {9, {{0, 0}, {100, 100}, {16000, 16000}}},
    };
    for (const auto& test : cases) {
        correction.SetEndPoint(0, test.mode);
        correction.SetEndPoint(1, test.mode);
        SCOPED_TRACE(test.mode);
        ExpectLevels(curve, {}, test.levels);
    }
    correction.SetEndPoint(0, 0);
    correction.SetEndPoint(1, 0);
    // Levels 64 and 192 are the shadow and the highlight in 8 bits, 4096 / 64 and 12288 / 64, so
    // each gives exactly its dot.
    ExpectLevels(curve, {{0, 51}, {64, 51}, {192, 204}, {255, 204}}, {});

    // Levels that have met or crossed leave nothing between them.
    for (const std::uint16_t highlight : {4096, 100}) {
        // With 4096 the two levels are equal, so their distance cannot be divided by; with 100
        // they are in the wrong order. Both ends must still give their dots.
        correction.SetHighlight(1, highlight);
        ExpectLevels(curve, {{0, 51}, {255, 204}}, {{0, 3276}, {16383, 13106}});
    }
}

TEST(CurveTest, LevelsBeyondTheRangeGoOnWhereTheInnerCurveEnds) {
    CImageCorrection correction;
    CPointCurve gradation;
    CAggregateCurve inner;
    inner.AddCurve(&gradation, CAggregateCurve::kCompose);
    CHighShadowCurve curve(&correction, 1, &inner);
    correction.SetApplyHistogram(true);
    correction.SetShadow(1, 4096);
    correction.SetHighlight(1, 12288);
    // Levels 642 and 16383.
    correction.SetDotColor(0, 10);
    correction.SetDotColor(7, 255);
    correction.SetEndPoint(0, kEndRunsOn);
    correction.SetEndPoint(1, kEndRunsOn);

    // The inner curve now falls, so the shadow side has to go on upwards from the curve's end and
    // not down towards black.
    gradation.MovePoint(0, 0, 255);
    gradation.MovePoint(1, 255, 0);
    ExpectLevels(curve, {{0, 255}, {255, 10}}, {{0, 16383}, {4095, 16323}, {8192, 8483}, {16383, 642}});

    // A matte look has no black.
    gradation.MovePoint(0, 0, 51);
    gradation.MovePoint(1, 255, 204);
    // The inner curve starts at 51 * 64 = 3264. Set between the dots, that is 642 + 3264 * (16383
    // - 642) / 16383 = 3778, the level at the shadow. Below it the line runs on to 3136, which is
    // 642 less.
    ExpectLevels(curve, {}, {{0, 3136}, {4096, 3778}, {12288, 13187}, {16383, 13187}});
}

TEST(CurveTest, PointCurveRunsThroughItsPoints) {
    CPointCurve curve;
    ExpectIdentity(curve);
    // The result is the index of the new point, between the two end points that a fresh curve has.
    EXPECT_EQ(curve.AddPoint(100, 100), 1);
    curve.UpdateTable14();
    EXPECT_EQ(curve.Evaluate14(9999), 9999);

    curve.Reset();
    EXPECT_EQ(curve.AddPoint(128, 200), 1);
    // Two points cannot share an x, so the second one is refused with -1.
    EXPECT_EQ(curve.AddPoint(128, 10), -1);
    // The curve is drawn towards an inner point but does not reach it. Halfway along, the weights
    // are 1/4, 1/2 and 1/4, so x = 128 / 2 + 255 / 4 = 127.75 and y = 200 / 2 + 255 / 4 = 163.75,
    // which is why 128 gives 164 and not 200.
    ExpectLevels(curve, {{0, 1}, {64, 91}, {128, 164}, {192, 218}, {255, 255}},
                 {{4096, 5826}, {8192, 10496}, {16383, 16383}});
    curve.RemovePoint(1);
    ExpectIdentity(curve);
    curve.MovePoint(1, 255, 128);
    ExpectLevels(curve, {{255, 128}, {128, 64}}, {{16383, 8192}});
}

// The textbook recursion for the basis of a spline over clamped knots.
double Basis(const std::vector<double>& knots, int i, int order, double t) {
    // The interval is open on the right, so at t = 1 no basis function would count. The caller
    // stays below 1.
    if (order == 1) return knots[i] <= t && t < knots[i + 1] ? 1.0 : 0.0;
    double value = 0;
    // Knots that coincide make these differences 0. Such a term is left out, as it would otherwise
    // divide zero by zero.
    const double left = knots[i + order - 1] - knots[i];
    const double right = knots[i + order] - knots[i + 1];
    if (left != 0) value += (t - knots[i]) / left * Basis(knots, i, order - 1, t);
    if (right != 0) value += (knots[i + order] - t) / right * Basis(knots, i + 1, order - 1, t);
    return value;
}

TEST(CurveTest, PointCurveAgreesWithTheSplineThatItIs) {
    CPointCurve curve;
    for (const auto& [x, y] : {std::pair(20, 90), std::pair(60, 10), std::pair(100, 180), std::pair(130, 130),
                               std::pair(200, 40)}) {
        curve.AddPoint(static_cast<std::uint8_t>(x), static_cast<std::uint8_t>(y));
    }
    curve.UpdateTable14();
    const int count = curve.GetPointCount();
    // The order equals the number of points, so there are no knots between 0 and 1 and a single
    // polynomial runs through the whole range.
    std::vector<double> knots(2 * count, 0.0);
    std::fill(knots.begin() + count, knots.end(), 1.0);
    std::vector<std::uint16_t> expected(kLevels14);
    // Joins two points by a straight line in integer arithmetic. When x has not moved on, nothing
    // is drawn, so there is no division by zero.
    const auto fill = [&](int x0, int y0, int x1, int y1) {
        for (int j = 0; x1 > x0 && j <= x1 - x0; ++j) {
            expected[x0 + j] = static_cast<std::uint16_t>(y0 + j * (y1 - y0) / (x1 - x0));
        }
    };
    int previousX = 0, previousY = 0;
    double t = 0;
    // The tables must agree exactly, so rounding is part of the comparison: t is summed up step by
    // step, and x and y are cut to whole numbers after every term and not once at the end.
    for (int evaluation = 0; evaluation < 16383; ++evaluation, t += 1.0 / 16383) {
        if (evaluation == 0) continue;
        int x = 0, y = 0;
        for (int i = 0; i < count; ++i) {
            const double weight = Basis(knots, i, count, t);
            x = static_cast<int>(weight * (64 * curve.GetPoint(i).GetX()) + x);
            y = static_cast<int>(weight * (64 * curve.GetPoint(i).GetY()) + y);
        }
        fill(previousX, previousY, x, y);
        previousX = x, previousY = y;
    }
    // The last point stands at 255 * 64 = 16320, so a final line is needed to reach the corner at
    // 16383.
    fill(previousX, previousY, 16383, 16383);
    EXPECT_EQ(std::vector<std::uint16_t>(curve.GetTable14(), curve.GetTable14() + kLevels14), expected);
}

TEST(CurveTest, PointCurveHoldsTenPoints) {
    CPointCurve curve;
    // Eight points join the two ends and fill the ten places. The next one is refused, even though
    // its x is free.
    for (std::uint8_t x = 10; x <= 80; x += 10) {
        EXPECT_EQ(curve.AddPoint(x, 255), x / 10);
    }
    EXPECT_EQ(curve.GetPointCount(), 10);
    EXPECT_EQ(curve.AddPoint(90, 90), -1);
    EXPECT_EQ(curve.FindPoint(80), 8);
    curve.UpdateTable8();
    curve.UpdateTable14();
    EXPECT_EQ(curve.Evaluate14(16383), 16383);
    // The indexes end at 9. One past them gives a neutral slope and does not read beyond the
    // points.
    EXPECT_EQ(curve.GetPoint(10).GetDY(), 1.0);
}

TEST(CurveTest, DeltaTableShowsAnEdit) {
    CPointCurve curve;
    std::vector<std::uint8_t> delta(kLevels8, 77);
    // No table has been built yet, so the buffer must stay as it was.
    curve.BuildDeltaTable(delta.data(), false);
    EXPECT_EQ(delta[0], 77);
    curve.UpdateTable8();
    curve.GetLookupTable();
    curve.AddPoint(128, 200);
    curve.UpdateTable8();
    curve.BuildDeltaTable(delta.data(), false);
    EXPECT_EQ(delta[128], 164);
    EXPECT_EQ(delta[255], 255);
    // The edit lifted level 128 by 36. Plainly that shows as 128 + 36 = 164, and turned round as
    // 128 - 36 = 92.
    curve.BuildDeltaTable(delta.data(), true);
    EXPECT_EQ(delta[128], 92);
}

TEST(CurveTest, DumpsItselfAsText) {
    CImageCorrection correction;
    correction.SetContrast(50);
    CContrastCurve contrast(&correction);
    CPointCurve points;
    CAggregateCurve aggregate;
    aggregate.AddCurve(&contrast, CAggregateCurve::kCompose);
    aggregate.AddCurve(&points, CAggregateCurve::kCompose);
    // Only the aggregate is updated, yet its parts print their own levels below, so the update has
    // to reach them too.
    aggregate.UpdateTable14();

    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* file = open_memstream(&text, &size);
    // Every 4096th level is printed, four in all. The aggregate is named level 1, No 5, as passed
    // in, and its parts are level 2, counted from 1.
    aggregate.Dump(file, 4096, 1, 5, 1);
    // The text and its size can be relied on only after the stream has been closed, and the buffer
    // then belongs to the caller, who frees it.
    std::fclose(file);
    EXPECT_STREQ(text,
                 "\n\nEj cross\tLevel 1, No 5\nContain 2 curves\n0\t2048\t8192\t14336\t\n"
                 "\n\nEj cross\tLevel 2, No 1\nParameters:\tc 50\tb 0\n0\t2048\t8192\t14336\t\n"
                 "\n\nEj cross\tLevel 2, No 2\nParameters:\tNumOfPoints (X,Y): 2\t(0 , 0)\t(255 , 255)\t\n"
                 "0\t4096\t8192\t12288\t\n");
    std::free(text);
}

TEST(CurveTest, PointCurveKeepsItsStoredForms) {
    CPointCurve curve;
    // After the leading 01 come the count in two bytes, high byte first, then x, y and a four-byte
    // float for each point, and last the selected point, FF FF when there is none.
    EXPECT_EQ(ToHex(WriteRecord(curve)), "01 00 02 00 00 3F 80 00 00 FF FF 3F 80 00 00 FF FF");
    curve.AddPoint(16, 32, 2.5);
    curve.SetSelectedPoint(1);
    const std::vector<std::uint8_t> bytes = WriteRecord(curve);
    EXPECT_EQ(ToHex(bytes), "01 00 03 00 00 3F 80 00 00 10 20 40 20 00 00 FF FF 3F 80 00 00 00 01");

    CPointCurve copy;
    // The return value is the number of bytes read: 3 + 3 * 6 + 2 = 23.
    EXPECT_EQ(ReadRecord(copy, bytes), 23);
    EXPECT_EQ(copy.GetPoint(1).GetDY(), 2.5);
    EXPECT_EQ(copy.GetSelectedPoint(), 1);

    CXmlKeyCoder coder;
    curve.WriteTagged(coder);
    // Empties the copy, so that what is checked next can only come from the tagged form.
    copy.Reset();
    copy.ReadTagged(coder);
    ASSERT_EQ(copy.GetPointCount(), 3);
    EXPECT_EQ(copy.GetPoint(1).GetY(), 32);
    // The tagged form holds the slope as a whole number, so 2.5 comes back as 2.
    EXPECT_EQ(copy.GetPoint(1).GetDY(), 2.0);

    // A record may break off at any byte. Whatever was read by then, at least two points must
    // remain for the table to be built from.
    for (std::size_t length = 0; length < bytes.size(); ++length) {
        ReadRecord(copy, {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)});
        copy.UpdateTable14();
        EXPECT_GE(copy.GetPointCount(), 2);
    }
}

// Twelve points, the last two of which have no room.
TEST(CurveTest, PointCurveReadsPastPointsThatItCannotHold) {
    std::string record = "01 00 0C";
    for (int i = 0; i < 12; ++i) {
        record += " 0" + std::string(1, "0123456789AB"[i]) + " 05 3F 80 00 00";
    }
    CPointCurve curve;
    // All twelve points are consumed, 3 + 12 * 6 + 2 = 77 bytes, so the selected point is found in
    // its right place. The byte 99 behind the record is left unread.
    EXPECT_EQ(ReadRecord(curve, FromHex(record + " 00 03 99")), 77);
    EXPECT_EQ(curve.GetPointCount(), 10);
    EXPECT_EQ(curve.GetSelectedPoint(), 3);

    // Points that stand on one another must not stop the program.
    ReadRecord(curve, FromHex("01 00 02 80 00 3F 80 00 00 80 FF 3F 80 00 00 FF FF"));
    curve.UpdateTable14();
    // Here x runs backwards, from FF over 80 to 00.
    ReadRecord(curve, FromHex("01 00 03 FF 00 3F 80 00 00 80 FF 3F 80 00 00 00 FF 3F 80 00 00 FF FF"));
    curve.UpdateTable14();
}

}  // namespace
