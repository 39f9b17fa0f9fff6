/*
 * Checks the small pictures that a raw processor delivers, both from a simulated sensor and from
 * preview bytes handed to it. The fixture's sink gathers the rows in picture, and a call without
 * pixels marks the end. For a capture, a test fills in the request, calls BeginCapture and then
 * Shoot, and compares pixels with levels worked out from the scene and the preview gains of 2, 1
 * and 0.5. The sink only appends, so picture has to be cleared before a further run is gathered.
 */
#include <gmock/gmock.h>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "tests/engine/rawprocessing/test_sensor.h"

using testing::ElementsAre;

namespace {

class Previews : public testing::Test {
protected:
    Previews() {
        preferences.m_nDarkCorrectionMode = 0;
        preferences.m_bColorDebug = true;
        processor.SetPreviewGains({2, 1, 0.5});
        request.sink = [this](std::int32_t first, std::int32_t rows, std::int32_t rowWidth,
                              const std::uint16_t* pixels) {
            ++calls;
            closed = !pixels;
            if (closed) return;
            width = rowWidth;
            // Rows have to arrive in order and without gaps: the pixels so far must be just those
            // above the row first.
            EXPECT_EQ(picture.size(), 3U * first * width);
            picture.insert(picture.end(), pixels, pixels + 3 * rows * width);
        };
    }
    Samples PixelAt(std::int32_t x, std::int32_t y) const {
        return {picture.at(3 * (y * width + x)), picture.at(3 * (y * width + x) + 1),
                picture.at(3 * (y * width + x) + 2)};
    }
    // Each block of 4 x 4 samples has its own level.
    static double Blocks(std::int32_t row, std::int32_t column) {
        if (row == 15 && column == 12) return 65535;
        // Integer division gives steps that start at row 6 and column 3. Row 82, column 39 lies in
        // block 19 down and 9 across, so red in that block is 1000 + 1900 + 18 = 2918.
        return 1000 * (ChannelAt(row, column) + 1) + (row - 6) / 4 * 100 + (column - 3) / 4 * 2;
    }

    TestPreferences preferences;
    TestSensor sensor{40, 80};
    CRawProcessor& processor = sensor.processor;
    PreviewRequest request;
    Samples picture;
    std::int32_t width = 0;
    std::int32_t calls = 0;
    bool closed = false;
};

TEST_F(Previews, RowsAreDeliveredWhileDataArrive) {
    request.step = 3;
    processor.BeginCapture(1, 3, &request, 0);
    sensor.Shoot(Blocks, 500);
    EXPECT_GT(calls, 5);
    EXPECT_TRUE(closed);
    // A step of 3 yields blocks of 4, as 40 / 4 = 10 columns and 80 / 4 = 20 rows show.
    EXPECT_EQ(picture.size(), 3U * 10 * 20);
    EXPECT_THAT(PixelAt(9, 19), ElementsAre(2 * 2918, 3918, 4918 / 2));
    // This block covers the clipped sample at row 15, column 12. One clipped sample turns the
    // whole pixel white, blue too in spite of its gain of 0.5.
    EXPECT_THAT(PixelAt(2, 2), ElementsAre(65535, 65535, 65535));

    Samples again(picture.size());
    processor.MakePreviewFromRaw(4, true, again, nullptr);
    EXPECT_EQ(again, picture);
    EXPECT_TRUE(closed);
}

TEST_F(Previews, EachPixelIsThePlainMeanOfItsBlock) {
    const auto level = [](std::int32_t row, std::int32_t column) {
        return (row * 7919 + column * column * 31) % 30000;
    };
    sensor.Fill(RawPlane::kRaw, level);
    for (const auto& [step, left, top] : {std::array{2, 4, 6}, {6, 5, 8}, {16, 4, 7}}) {
        processor.SetPreviewSampling({{}, step, CXRect(left, top, 43, 80)});
        processor.MakePreviewFromRaw(step, true, {}, nullptr);
        Samples expected;
        for (std::int32_t y = top; y + step <= 80; y += step) {
            for (std::int32_t x = left; x + step <= 43; x += step) {
                std::array<double, 3> sums{};
                for (std::int32_t i = 0; i < step * step; ++i)
                    sums[ChannelAt(y + i / step, x + i % step)] += level(y + i / step, x + i % step);
                // A quarter of a block's samples are red, so their sum times this is their mean.
                // Green has twice as many and is halved for that, while the factors of 2 and 1/2
                // on red and blue are the preview gains.
                const double perCell = 4.0 / (step * step);
                for (const double mean :
                     {sums[0] * perCell * 2, sums[1] * perCell / 2, sums[2] * perCell / 2})
                    expected.push_back(static_cast<std::uint16_t>(mean));
            }
        }
        EXPECT_THAT(processor.GetPreviewPixels(), testing::ElementsAreArray(expected)) << step;
    }
}

TEST_F(Previews, AreRotated) {
    const std::array<std::int32_t, 4> cases[] = {{90, 20, 19, 9}, {180, 10, 0, 19}, {270, 20, 0, 0}};
    for (const auto& [rotation, expectedWidth, x, y] : cases) {
        picture.clear();
        processor.BeginCapture(1, 3, &request, rotation);
        sensor.Shoot(Blocks, 500);
        EXPECT_EQ(width, expectedWidth);
        EXPECT_EQ(PixelAt(x, y)[1], 2018) << "the sensor's top right corner at " << rotation;
    }
}

TEST_F(Previews, ARegionIsCorrectedAtEveryStep) {
    sensor.Fill(RawPlane::kDark, [](auto, auto) { return 400; });
    sensor.Fill(RawPlane::kGain, [](auto, auto) { return 1.5 * kUnityGain; });
    request.region = CXRect(19, 26, 27, 38);
    for (const std::int32_t step : {1, 2}) {
        picture.clear();
        request.step = step;
        processor.BeginCapture(1, 3, &request, 0);
        sensor.Shoot(Blocks, 70, 0, RawShotKind::kRegionPreview);
        EXPECT_EQ(picture.size(), 3U * 8 * 12 / step / step);
        // The region starts in block 5 down and 4 across, so red is 1508. Less the dark 400 and
        // times the gains 1.5 and 2, that is 1108 * 3.
        EXPECT_THAT(PixelAt(0, 0), ElementsAre(1108 * 3, 2108 * 1.5, 3108 * 0.75)) << step;
    }
}

TEST_F(Previews, TheBacksOwnIsDecodedTurnedAndBrightened) {
    processor.SetPreviewSampling(request);
    const std::vector<std::uint8_t> words = {0x01, 0x00, 0x02, 0x00, 0x04, 0x00,
                                             0x70, 0x00, 0x00, 0x01, 0x00, 0x00};
    EXPECT_FALSE(processor.ProcessHardwarePreview(std::span(words).first(11), {0, 3, 1, 2}, 0, false));
    ASSERT_TRUE(processor.ProcessHardwarePreview(words, {260, 3, 1, 2}, 1, false));
    EXPECT_EQ(width, 1);
    // The words are 16 bits, high byte first, and the two pixels swap places. 0x7000 = 28672 times
    // the gain 2 and a brightening by 2 is cut to 65535, while 256 * 2 * 2, 512 * 1 * 2 and 1024 *
    // 0.5 * 2 all give 1024.
    EXPECT_THAT(picture, ElementsAre(65535, 2, 0, 1024, 1024, 1024));
    EXPECT_TRUE(closed && processor.GetRotation() == 0);

    picture.clear();
    std::vector<std::uint8_t> codes(3 * 8, 40);
    codes[3] = 16;
    ASSERT_TRUE(processor.ProcessHardwarePreview(codes, {0, 4, 2, 8}, 0, true));
    EXPECT_EQ(width, 6);
    EXPECT_THAT(PixelAt(0, 1), ElementsAre(512, 1024, 512));
}

TEST_F(Previews, BothKindsAreColourCorrected) {
    preferences.m_bColorDebug = false;
    Samples expected{2 * 2918, 3918, 4918 / 2};
    processor.BeginCapture(1, 3, &request, 0);
    // The expected value comes from the processor's own correction, so the test shows that
    // previews use it and says nothing of its figures.
    processor.GetColorCorrection()->CorrectLine(expected, expected);
    sensor.Shoot(Blocks);
    EXPECT_EQ(PixelAt(9, 19), expected);

    picture.clear();
    const std::vector<std::uint8_t> words = {2918 >> 8,  2918 & 255, 3918 >> 8,
                                             3918 & 255, 4918 >> 8,  4918 & 255};
    ASSERT_TRUE(processor.ProcessHardwarePreview(words, {0, 3, 1, 1}, 0, false));
    EXPECT_EQ(picture, expected);
}

}  // namespace
