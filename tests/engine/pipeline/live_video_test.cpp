/*
 * Drives the live-video correction with made-up sensor frames and checks the pixels it draws.
 * MakeFrame turns a scene into samples behind colour filters, SetupLiveVideoCorrection passes the
 * parameters on, ProcessFrame8 or RenderFrame16 draws through PixelWriter into a View, and the
 * checks read colours and written marks back from there. The correction keeps settings, gains and
 * exposure from call to call, so the setup comes first, and the tone table, gains and exposure
 * have to be read after the call that changes them. The drawing functions at the end need no
 * correction, just a block with a bitmap.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/pipeline/live_video/live_video_correction.h"
#include "engine/pipeline/live_video/live_video_drawing.h"

namespace {

using Color = std::array<std::int32_t, 3>;

// Four bytes for each pixel; the last one tells that it was written.
class PixelWriter : public CLiveVideoPixelWriter {
public:
    // std::copy_n returns the place just behind the four bytes, which is how the caller learns the
    // size of a pixel.
    std::uint8_t* PutPixel(std::uint8_t* destination, std::uint8_t first, std::uint8_t second,
                           std::uint8_t third) const override {
        const std::uint8_t pixel[] = {first, second, third, 1};
        return std::copy_n(pixel, 4, destination);
    }
};

// The bytes start as zeros, so IsWritten stays false for a pixel until PixelWriter puts its 1 into
// the fourth byte. Rows follow each other without padding, and x and y are not checked against the
// size.
struct View {
    View(std::int32_t viewWidth, std::int32_t viewHeight)
        : width(viewWidth), height(viewHeight), bits(std::size_t(4) * viewWidth * viewHeight) {}

    std::int32_t GetStride() const { return 4 * width; }
    Color At(std::int32_t x, std::int32_t y) const {
        const std::uint8_t* const pixel = &bits[std::size_t(4) * (y * width + x)];
        return {pixel[0], pixel[1], pixel[2]};
    }
    bool IsWritten(std::int32_t x, std::int32_t y) const {
        return bits[std::size_t(4) * (y * width + x) + 3] != 0;
    }

    std::int32_t width;
    std::int32_t height;
    std::vector<std::uint8_t> bits;
};

// The colour filters of a sensor, whose first sample has the given phase.
std::size_t GetChannel(std::int32_t x, std::int32_t y, std::int32_t phase) {
    // Bit 1 of the phase swaps the rows of the 2 x 2 filter cell and bit 0 its columns. With phase
    // 0 the upper left sample is the first colour and the lower right one the third; with phase 3
    // the upper left one has place 3 and so is the third colour.
    const std::int32_t place = phase ^ (2 * (y & 1) + (x & 1));
    return place == 0 ? 0 : place == 3 ? 2 : 1;
}

// Calls the scene once for each sample, row by row from the top, and keeps the one channel that
// the filter there lets through. Scenes may rely on this order, as the smear test does when it
// sums up the light of a column.
template <class Sample, class Scene>
std::vector<Sample> MakeFrame(std::int32_t width, std::int32_t height, std::int32_t phase, Scene scene) {
    std::vector<Sample> frame;
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x) {
            frame.push_back(static_cast<Sample>(scene(x, y)[GetChannel(x, y, phase)]));
        }
    }
    return frame;
}

class LiveVideoTest : public testing::Test {
protected:
    static CLiveVideoParams MakeParams(std::int32_t kind, std::int32_t width, std::int32_t height) {
        CLiveVideoParams params;
        params.kind = kind;
        params.columns = static_cast<std::int16_t>(width);
        params.rows = static_cast<std::int16_t>(height);
        // The stride counts samples, not bytes, while the size of the frame counts two bytes for
        // each sample.
        params.rowStride = static_cast<std::uint16_t>(width);
        params.frameBytes = 2 * width * height;
        return params;
    }

    PixelWriter m_writer;
    // Members are built in the order of their declaration, so the writer has to stand before the
    // correction that is made from it.
    CLiveVideoCorrection m_correction{m_writer};
};

// --- Settings ---

TEST_F(LiveVideoTest, ToneTableKeepsARangeOfFifteenLevels) {
    struct Case {
        std::int32_t low, high, lastBlack, firstWhite;
    };
    // A range narrower than 15 levels starts at its middle, rounded down, and ends 15 above: 100
    // to 105 gives (100 + 105) / 2 = 102 and 117. White stops at 255 and black at 254, as the
    // cases from 250 and 255 show. Wider ranges stay as they are.
    for (const Case& each : {Case{100, 105, 102, 117}, Case{0, 255, 0, 255}, Case{250, 252, 251, 255},
                             Case{255, 255, 254, 255}, Case{40, 200, 40, 200}, Case{0, 0, 0, 15}}) {
        m_correction.BuildToneTable(each.low, each.high);
        const auto& tones = m_correction.GetToneTable();
        EXPECT_EQ(tones[each.lastBlack], 0);
        // Checking the neighbours too pins the ends exactly: the level after the last black is no
        // longer black, and the one before the first white is not yet white.
        EXPECT_GT(tones[each.lastBlack + 1], 0);
        EXPECT_LT(tones[each.firstWhite - 1], 255);
        EXPECT_EQ(tones[each.firstWhite], 255);
        EXPECT_TRUE(std::is_sorted(tones.begin(), tones.end()));
    }
}

TEST_F(LiveVideoTest, ExposureIsHalvedIntoItsRange) {
    EXPECT_TRUE(m_correction.SetExposure(100));
    EXPECT_DOUBLE_EQ(m_correction.GetExposure(), 100);
    // The answer tells whether the exposure has changed, so setting the same value again gives
    // false.
    EXPECT_FALSE(m_correction.SetExposure(100));
    EXPECT_TRUE(m_correction.SetExposure(1));
    // Values outside the range are not refused but end at its limits, 4.08 at the bottom and 10 x
    // 128 = 1280 at the top.
    EXPECT_DOUBLE_EQ(m_correction.GetExposure(), 4.08);
    m_correction.SetExposure(1e9);
    EXPECT_DOUBLE_EQ(m_correction.GetExposure(), 10.0 * 128);
}

TEST(LiveVideoLevels, FollowTheParameters) {
    CLiveVideoParams params;
    params.exposure = 10;
    double position = 0;
    double level = 0;
    EXPECT_TRUE(GetLiveVideoLevels(params, position, level));
    EXPECT_DOUBLE_EQ(position, 0.5);
    EXPECT_DOUBLE_EQ(level, 0.57);
    params.exposure = 1000;
    GetLiveVideoLevels(params, position, level);
    EXPECT_EQ(position, 1);
    // The 16-bit kind has no levels to tell. The position must then go back to 0 instead of
    // keeping the 1 of the call before.
    params.kind = CLiveVideoParams::kSixteenBit;
    EXPECT_FALSE(GetLiveVideoLevels(params, position, level));
    EXPECT_EQ(position, 0);
}

// --- 8-bit frames ---

// An even colour has to come out even, from the corners to the middle, wherever the frame begins on the
// sensor.
TEST_F(LiveVideoTest, ShowsAnEvenColorInEveryPhase) {
    const Color scene{90, 80, 100};
    for (std::int32_t phase = 0; phase < 4; ++phase) {
        CLiveVideoParams params = MakeParams(CLiveVideoParams::kPlain, 12, 9);
        // Splits the phase the way GetChannel puts it together, twice the row plus the column.
        // Phase 2 means that the frame begins in the second row and first column of a filter cell,
        // on a green.
        params.rowOrigin = static_cast<std::int16_t>(phase / 2);
        params.columnOrigin = static_cast<std::int16_t>(phase % 2);
        SetupLiveVideoCorrection(params, m_correction);
        const auto frame =
            MakeFrame<std::uint8_t>(12, 9, phase, [&](std::int32_t, std::int32_t) { return scene; });
        View view(12, 9);
        m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, false);
        // Processing a frame can build the table anew, so it is read only now.
        const auto& tones = m_correction.GetToneTable();
        // The distance of a colour from the green is doubled before the tone table is applied: 80
        // + 2 x (90 - 80) = 100 for the first colour and 80 + 2 x (100 - 80) = 120 for the third.
        const Color expected{tones[2 * 90 - 80], tones[80], tones[2 * 100 - 80]};
        for (std::int32_t y = 0; y < 9; ++y) {
            for (std::int32_t x = 0; x < 12; ++x) {
                ASSERT_EQ(view.At(x, y), expected) << phase << ": " << x << ", " << y;
            }
        }
    }
}

// The greens beside the first colour and those beside the third may differ, which would show as a pattern.
TEST_F(LiveVideoTest, EvensTheTwoGreensOut) {
    SetupLiveVideoCorrection(MakeParams(CLiveVideoParams::kPlain, 12, 9), m_correction);
    // With phase 0 the greens of even rows lie beside the first colour and get 100, those of odd
    // rows lie beside the third and get 110. Both have to come out as their mean, 105.
    const auto frame = MakeFrame<std::uint8_t>(12, 9, 0, [](std::int32_t, std::int32_t y) {
        return Color{100, y % 2 == 0 ? 100 : 110, 100};
    });
    View view(12, 9);
    m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, false);
    // Only pixels with neighbours on all sides are checked.
    for (std::int32_t y = 1; y < 8; ++y) {
        for (std::int32_t x = 1; x < 11; ++x) {
            ASSERT_EQ(view.At(x, y)[1], m_correction.GetToneTable()[105]) << x << ", " << y;
        }
    }
}

// The whole picture keeps half of what is darker than its darkest place, a detail nothing.
TEST_F(LiveVideoTest, StretchesTheContrast) {
    SetupLiveVideoCorrection(MakeParams(CLiveVideoParams::kPlain, 30, 30), m_correction);
    std::vector<std::uint8_t> frame(900, 200);
    // One dark sample among 900 is enough to set the black level: 60 / 2 = 30 for the whole
    // picture and 60 itself for a detail. White follows the 200 of the rest.
    frame[15 * 30 + 15] = 60;
    View view(30, 30);
    for (const bool detail : {false, true}) {
        m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), detail, !detail);
        const auto& tones = m_correction.GetToneTable();
        const std::int32_t black = detail ? 60 : 30;
        EXPECT_EQ(tones[black], 0);
        EXPECT_GT(tones[black + 1], 0);
        EXPECT_LT(tones[199], 255);
        EXPECT_EQ(tones[200], 255);
    }
}

TEST_F(LiveVideoTest, TurnsThePicture) {
    struct Case {
        std::int16_t rotation;
        // Where the brightest corner, the upper left one, has to be.
        std::int32_t x, y;
    };
    // The picture turns clockwise: at 90 degrees the upper left corner of 8 x 6 samples becomes
    // the upper right one of 6 x 8, which is 5, 0. Negative angles count backwards, so -90 has to
    // match 270.
    for (const Case& each :
         {Case{0, 0, 0}, Case{90, 5, 0}, Case{180, 7, 5}, Case{270, 0, 7}, Case{-90, 0, 7}}) {
        for (const std::int32_t kind : {CLiveVideoParams::kPlain, CLiveVideoParams::kSixteenBit}) {
            CLiveVideoParams params = MakeParams(kind, 8, 6);
            params.rotation = each.rotation;
            params.color = false;
            params.binned = true;
            SetupLiveVideoCorrection(params, m_correction);
            const auto scene = [&](std::int32_t x, std::int32_t y) {
                // The bright patch covers a whole filter cell, and the rest reaches 20 + 7 + 5 =
                // 32 at most, so no mixing of neighbours can make another corner the brightest.
                const std::int32_t value = x < 2 && y < 2 ? 250 : 20 + x + y;
                return Color{value, value, value};
            };
            // The remainder keeps the sign, -90 for -90, so it is compared with 0 and not with 90.
            const bool isTurned = each.rotation % 180 != 0;
            View view(isTurned ? 6 : 8, isTurned ? 8 : 6);
            if (kind == CLiveVideoParams::kPlain) {
                const auto frame = MakeFrame<std::uint8_t>(8, 6, 0, scene);
                m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, false);
            } else {
                auto frame = MakeFrame<std::uint16_t>(8, 6, 0, scene);
                // MakeFrame leaves the samples in the byte order of the machine. Without this call
                // they would be taken as swapped, the way the test of the bad columns delivers
                // them.
                m_correction.SetNativeOrder(true);
                m_correction.RenderFrame16(view.bits.data(), view.GetStride(), frame.data(), 1);
            }
            for (std::int32_t y = 0; y < view.height; ++y) {
                for (std::int32_t x = 0; x < view.width; ++x) {
                    // With cells of four samples the last column has no neighbour.
                    ASSERT_TRUE(view.IsWritten(x, y) || kind == CLiveVideoParams::kSixteenBit);
                    ASSERT_LE(view.At(x, y)[0], view.At(each.x, each.y)[0]) << each.rotation;
                }
            }
            // An even picture would pass the comparison above, so the opposite corner has to be
            // really darker.
            EXPECT_GT(view.At(each.x, each.y)[0],
                      view.At(view.width - 1 - each.x, view.height - 1 - each.y)[0]);
        }
    }
}

TEST_F(LiveVideoTest, TakesSmearAndDarkLevelsAway) {
    constexpr std::int32_t width = 10;
    constexpr std::int32_t height = 200;
    // Gives the difference between three places that get the same light of 100, so whatever is
    // left of it comes from the addition that was not taken away.
    const auto getSpread = [&](std::int32_t kind, auto addition) {
        CLiveVideoParams params = MakeParams(kind, width, height);
        params.color = false;
        params.smear = 1000;
        SetupLiveVideoCorrection(params, m_correction);
        std::vector<double> sums(width);
        const auto frame = MakeFrame<std::uint8_t>(width, height, 0, [&](std::int32_t x, std::int32_t y) {
            // The last row of this kind gets no light and holds the addition alone, from which the
            // correction can learn it.
            const bool isReference = y == height - 1 && kind == CLiveVideoParams::kReferenceRow;
            const std::int32_t value =
                (isReference ? 0 : 100) + static_cast<std::int32_t>(addition(x, sums[x]));
            // The sum is taken before the light of this row is added, so a sample gets smear only
            // from the rows above it.
            if (!isReference) sums[x] += 100;
            return Color{value, value, value};
        });
        View view(width, height);
        m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, false);
        // Given a braced list, std::minmax returns values. With two plain arguments it would
        // return references to temporaries that are gone after this statement.
        const auto [lowest, highest] =
            std::minmax({view.At(3, 5)[0], view.At(3, 150)[0], view.At(7, 150)[0]});
        return highest - lowest;
    };
    // At a thousandth of the light above, row 5 gets 500 / 1000 = 0 and row 150 gets 15000 / 1000
    // = 15. Of these 15 levels at most 2 may stay.
    EXPECT_LE(getSpread(CLiveVideoParams::kSmearCorrected, [](auto, double sum) { return sum / 1000; }), 2);
    // Columns 3 and 7 differ by 40 - 10 = 30 before the correction.
    EXPECT_LE(
        getSpread(CLiveVideoParams::kReferenceRow, [](std::int32_t x, auto) { return x < 5 ? 10 : 40; }), 2);
}

TEST_F(LiveVideoTest, AutomaticExposureSeeksTheMiddleOfTheWindow) {
    struct Case {
        std::int32_t level;
        double factor;
    };
    // Levels 127 and 200 lie inside the window and leave the exposure alone. Above it the exposure
    // falls from 20 to 14, and at 102 it doubles to 40.
    for (const Case& each : {Case{255, 0.7}, Case{200, 1}, Case{127, 1}, Case{102, 2}}) {
        CLiveVideoParams params = MakeParams(CLiveVideoParams::kPlain, 30, 30);
        SetupLiveVideoCorrection(params, m_correction);
        // Set after the setup, so that each case starts from 20 whatever the one before has left.
        m_correction.SetExposure(20);
        const std::vector<std::uint8_t> frame(900, static_cast<std::uint8_t>(each.level));
        View view(30, 30);
        const bool changed =
            m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, true);
        EXPECT_EQ(changed, each.factor != 1) << each.level;
        EXPECT_NEAR(m_correction.GetExposure(), 20 * each.factor, 1e-9);
    }
    // A black frame opens fully.
    const std::vector<std::uint8_t> frame(900, 0);
    View view(30, 30);
    // The correction still has the exposure of 40 from the last case, so a result above 500 is
    // more than twelve times as much in a single frame.
    m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), frame.data(), false, true);
    EXPECT_GT(m_correction.GetExposure(), 500);
}

// --- 16-bit frames ---

// Brighter from left to right, with a colour of its own.
Color MakeSlope(std::int32_t x, std::int32_t) {
    // All rows are the same and neighbouring columns differ by 100, so a repaired column has a
    // known value to come close to. The brightest sample, 16300 in column 63, leaves room for the
    // dark levels on top.
    return {8000 + 100 * x, 10000 + 100 * x, 6000 + 100 * x};
}

TEST_F(LiveVideoTest, BadColumnsDontShow) {
    constexpr std::int32_t width = 64;
    constexpr std::int32_t height = 20;
    for (const bool hasReference : {false, true}) {
        CLiveVideoParams params = MakeParams(CLiveVideoParams::kSixteenBit, width, height);
        params.hasReferenceRow = hasReference;
        params.referenceRow = height;
        // The reference row lies right below the picture and has to count as part of the frame.
        params.frameBytes = 2 * width * (height + 1);
        SetupLiveVideoCorrection(params, m_correction);
        // Dark levels run from 500 to 1100 and start again every seven columns.
        const auto addDark = [&](std::int32_t x) { return hasReference ? 500 + x % 7 * 100 : 0; };
        const auto makeFrame = [&] {
            auto frame = MakeFrame<std::uint16_t>(width, height + 1, 0, [&](std::int32_t x, std::int32_t y) {
                // The row below the picture gets no light, only the dark level of its column.
                Color color = y < height ? MakeSlope(x, y) : Color{0, 0, 0};
                for (std::int32_t& value : color)
                    value += addDark(x);
                return color;
            });
            // Swaps the two bytes of each sample, since native order is not switched on here.
            for (std::uint16_t& sample : frame)
                sample = static_cast<std::uint16_t>(sample << 8 | sample >> 8);
            return frame;
        };
        View clean(width, height);
        auto frame = makeFrame();
        m_correction.RenderFrame16(clean.bits.data(), clean.GetStride(), frame.data(), 1);
        for (std::int32_t x = 2; x < width - 1; ++x) {
            // Checks that the dark levels are gone. Left in, they would drop from 1100 to 500
            // between columns 6 and 7 and outweigh the rise of 100.
            ASSERT_GE(clean.At(x, 10)[1], clean.At(x - 1, 10)[1]);
        }

        // The entry of column 0 stands at index 34. A bad column is told by its low value, 100
        // against 30000.
        std::vector<std::uint16_t> columns(34 + width, 30000);
        // Made anew, so that nothing the first rendering may do to the samples reaches the second.
        frame = makeFrame();
        // Columns 1 and 62 have just one column between them and the edge.
        for (const std::int32_t bad : {1, 20, 33, 62}) {
            columns[34 + bad] = 100;
            for (std::int32_t y = 0; y <= height; ++y) {
                // 0xFFFF reads the same in both byte orders, so it can be written after the swap.
                // The reference row is spoilt too, so the dark level of such a column is wrong as
                // well.
                frame[y * width + bad] = 0xFFFF;
            }
        }
        m_correction.BuildBadColumnMap(static_cast<std::int32_t>(columns.size()), columns.data());
        View repaired(width, height);
        m_correction.RenderFrame16(repaired.bits.data(), repaired.GetStride(), frame.data(), 1);
        for (std::int32_t y = 1; y < height - 1; ++y) {
            for (std::int32_t x = 1; x < width - 1; ++x) {
                for (std::size_t channel = 0; channel < 3; ++channel) {
                    ASSERT_NEAR(repaired.At(x, y)[channel], clean.At(x, y)[channel], 8) << x << ", " << y;
                }
            }
        }
        // Both passes share the correction, so the map has to go before the next clean picture is
        // rendered.
        m_correction.BuildBadColumnMap(0, nullptr);
    }
}

TEST_F(LiveVideoTest, ANeutralPointMakesTheNextSixteenBitFrameNeutral) {
    constexpr std::int32_t width = 64;
    constexpr std::int32_t factor = 2;
    CLiveVideoParams params = MakeParams(CLiveVideoParams::kSixteenBit, width / factor, 32);
    // The picture is half as wide as the frame, but the stride still has to span all 64 samples of
    // a row.
    params.rowStride = width;
    params.frameBytes = 2 * width * 32;
    params.binned = true;
    SetupLiveVideoCorrection(params, m_correction);
    m_correction.SetNativeOrder(true);
    const auto scene = [](std::int32_t x, std::int32_t) {
        // Clearing the lowest bit gives both samples of a pair the same light, so the colours keep
        // their ratio of 1 to 2 to 0.5 when they are combined.
        const std::int32_t light = 1000 + 20 * (x & ~1);
        return Color{light, 2 * light, light / 2};
    };
    auto frame = MakeFrame<std::uint16_t>(width, 32, 0, scene);
    View view(width / factor, 32);
    m_correction.RenderFrame16(view.bits.data(), view.GetStride(), frame.data(), factor);
    EXPECT_GT(view.At(15, 15)[1], view.At(15, 15)[2] + 50);

    CLiveVideoCorrection::Gains gains{};
    // The measured point takes effect with the next rendering, so gains has to stay alive until
    // then and is checked only afterwards.
    m_correction.MeasureWhiteBalance(15, 15);
    m_correction.SetWhiteBalanceTarget(&gains);
    m_correction.RenderFrame16(view.bits.data(), view.GetStride(), frame.data(), factor);
    // Each gain is the mean of the three colours divided by the colour itself. The mean of 1, 2
    // and 0.5 is 3.5 / 3, which gives 3.5 / 3, 3.5 / 6 and 3.5 / 1.5.
    EXPECT_NEAR(gains[0], 3.5 / 3, 0.01);
    EXPECT_NEAR(gains[1], 3.5 / 6, 0.01);
    EXPECT_NEAR(gains[2], 3.5 / 1.5, 0.01);
    const auto [lowest, highest] = std::minmax({view.At(15, 15)[0], view.At(15, 15)[1], view.At(15, 15)[2]});
    EXPECT_LE(highest - lowest, 3);
}

TEST_F(LiveVideoTest, AFrameThatIsTooShortShowsWhatItHas) {
    CLiveVideoParams params = MakeParams(CLiveVideoParams::kSixteenBit, 32, 32);
    // There is data for 10 of the 32 rows, and the reference row lies behind its end too. Row 5
    // can be drawn, row 15 has to stay untouched, and a focus measured beyond the data is 0.
    params.frameBytes = 2 * 32 * 10;
    params.hasReferenceRow = true;
    params.referenceRow = 32;
    SetupLiveVideoCorrection(params, m_correction);
    auto frame = MakeFrame<std::uint16_t>(32, 10, 0, MakeSlope);
    View view(32, 32);
    m_correction.RenderFrame16(view.bits.data(), view.GetStride(), frame.data(), 3);
    EXPECT_TRUE(view.IsWritten(5, 5));
    EXPECT_FALSE(view.IsWritten(5, 15));
    EXPECT_EQ(m_correction.MeasureFocus16(frame.data(), 16, 60), 0);
}

// --- Measurements ---

TEST_F(LiveVideoTest, WhiteBalanceStaysInsideTheFrame) {
    SetupLiveVideoCorrection(MakeParams(CLiveVideoParams::kPlain, 8, 8), m_correction);
    const auto frame = MakeFrame<std::uint8_t>(8, 8, 0, [](std::int32_t, std::int32_t) {
        return Color{50, 100, 150};
    });
    View view(8, 8);
    const auto show = [&](const std::vector<std::uint8_t>& shown) {
        m_correction.ProcessFrame8(view.bits.data(), view.GetStride(), shown.data(), false, false);
    };
    m_correction.MeasureWhiteBalance(4, 4);
    // Before the first frame there is nothing to measure, and the gains keep their neutral value
    // of 256.
    EXPECT_EQ(m_correction.GetGains()[0], 256);
    show(frame);
    // Gains are in units of 1/256 and bring each colour to the mean, (50 + 100 + 150) / 3 = 100.
    // That makes 512, 256 and 170.
    const std::array<std::int32_t, 3> expected{100 * 256 / 50, 256, 100 * 256 / 150};
    // Around the corners part of the surroundings lies outside the frame, which must not change
    // the result.
    for (const auto& [x, y] : {std::pair{4, 4}, {0, 0}, {7, 7}, {0, 7}}) {
        m_correction.MeasureWhiteBalance(x, y);
        EXPECT_EQ(m_correction.GetGains(), expected) << x << ", " << y;
    }
    // Far outside there is nothing to measure, and too dark a place says nothing.
    m_correction.MeasureWhiteBalance(100, 100);
    show(std::vector<std::uint8_t>(64, 5));
    m_correction.MeasureWhiteBalance(4, 4);
    EXPECT_EQ(m_correction.GetGains(), expected);

    // A channel that is nearly dark counts as a sixth of the mean of 80, which makes the white 84.
    const auto yellow = MakeFrame<std::uint8_t>(8, 8, 0, [](std::int32_t, std::int32_t) {
        return Color{120, 120, 2};
    });
    show(yellow);
    m_correction.MeasureWhiteBalance(4, 4);
    // The mean of 120, 120 and 2 is 80 and a sixth of it 13. With 13 in place of the 2 the mean
    // becomes 253 / 3 = 84.
    EXPECT_EQ(m_correction.GetGains()[2], 84 * 256 / 13);
}

TEST_F(LiveVideoTest, FocusGrowsWithSharpness) {
    constexpr std::int32_t size = 100;
    // The first argument only carries the sample type. The softness is half the width of the edge
    // in pixels.
    const auto measure = [&](auto sampleKind, double softness) {
        using Sample = decltype(sampleKind);
        const bool isWide = sizeof(Sample) == 2;
        SetupLiveVideoCorrection(
            MakeParams(isWide ? CLiveVideoParams::kSixteenBit : CLiveVideoParams::kPlain, size, size),
            m_correction);
        const auto frame = MakeFrame<Sample>(size, size, 0, [&](std::int32_t x, std::int32_t) {
            // The edge lies between columns 50 and 51. A softness of 0.1 gives a clean step from
            // 20 to 220, one of 10 a slope over about 20 columns.
            const double edge = std::clamp((x - 50.5) / softness, -1.0, 1.0);
            const std::int32_t value = static_cast<std::int32_t>(120 + 100 * edge) * (isWide ? 100 : 1);
            return Color{value, value, value};
        });
        // The choice has to be made while compiling, as the pointer fits only one of the two
        // functions.
        if constexpr (sizeof(Sample) == 2) {
            return m_correction.MeasureFocus16(frame.data(), -1, -1);
        } else {
            return m_correction.MeasureFocus(-1, -1, frame.data());
        }
    };
    EXPECT_NEAR(measure(std::uint8_t{}, 0.1), 1, 0.01);
    EXPECT_LT(measure(std::uint8_t{}, 10), 0.3);
    EXPECT_NEAR(measure(std::uint16_t{}, 0.1), 1, 0.01);
    EXPECT_LT(measure(std::uint16_t{}, 10), 0.3);
    // So soft an edge still leaves a step of one level, since the cast cuts 119.99 down to 119 on
    // the left and keeps 120 on the right. It must not count as sharpness.
    EXPECT_EQ(measure(std::uint8_t{}, 1e9), 0);
}

// --- Drawing ---

TEST(LiveVideoDrawing, StaysInsideThePicture) {
    struct Case {
        const char* name;
        void (*draw)(LiveVideoBlock& block, const LiveVideoColor& color);
        std::int32_t dots;
    };
    // The dots expected on a picture of 10 x 10. A double dot covers 2 x 2 pixels, so at column 9
    // only the two of that column are left. The level line runs backwards from 50 to -9 and is cut
    // to the 10 columns, the thick upright one covers rows 3 to 6 twice, and a slanted line draws
    // nothing.
    const Case cases[] = {
        {"dot", [](auto& block, auto& color) { PutLiveVideoDot(block, true, 3, 4, color, false); }, 1},
        {"double dot", [](auto& block, auto& color) { PutLiveVideoDot(block, true, 3, 4, color, true); }, 4},
        {"double dot at the edge",
         [](auto& block, auto& color) { PutLiveVideoDot(block, true, 9, 4, color, true); }, 2},
        {"dot outside", [](auto& block, auto& color) { PutLiveVideoDot(block, true, 10, 4, color, true); },
         0},
        {"slanted line",
         [](auto& block, auto& color) { DrawLiveVideoLine(block, true, 2, 5, 7, 9, color, true); }, 0},
        {"level line",
         [](auto& block, auto& color) { DrawLiveVideoLine(block, true, 50, 5, -9, 5, color, false); }, 10},
        {"thick upright line",
         [](auto& block, auto& color) { DrawLiveVideoLine(block, true, 2, 3, 2, 6, color, true); }, 8},
        {"point circle",
         [](auto& block, auto& color) { DrawLiveVideoCircle(block, true, 4, 4, 0, color, false); }, 1},
        {"circle", [](auto& block, auto& color) { DrawLiveVideoCircle(block, true, 4, 4, 3, color, false); },
         16},
        {"large circle",
         [](auto& block, auto& color) { DrawLiveVideoCircle(block, true, 4, 4, 40, color, false); }, 0},
    };
    for (const Case& each : cases) {
        View view(10, 10);
        LiveVideoBlock block;
        // The block has no bitmap yet, so this call has to return without drawing.
        each.draw(block, {9, 9, 9, 9});
        EXPECT_TRUE(SetLiveVideoBitmap(block, true, view.bits.data(), 10, 10, view.GetStride()));
        each.draw(block, {9, 9, 9, 9});
        // The view starts with zeros and all four bytes of the colour are 9, so each dot adds four
        // to the count.
        EXPECT_EQ(std::count(view.bits.begin(), view.bits.end(), 9), 4 * each.dots) << each.name;
    }
}

}  // namespace
