#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/statistics/picture_histograms.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using testing::ElementsAre;

// A preview of 100 x 80 pixels without a scan.
struct MeasurementTest : testing::Test {
    TestImage image{100, 80};

    void Fill(const std::function<std::array<std::uint16_t, 3>(std::int32_t, std::int32_t)>& picture) {
        image.CreatePreviewBuffer();
        ASSERT_TRUE(image.GetPreviewBuffer()->SetSize(100, 80));
        for (std::int32_t y = 0; y < 80; ++y) {
            std::vector<std::uint16_t> line;
            for (std::int32_t x = 0; x < 100; ++x) {
                const auto pixel = picture(x, y);
                line.insert(line.end(), pixel.begin(), pixel.end());
            }
            image.GetPreviewBuffer()->PutLine(line.data());
        }
    }
    void SetCropPixels(float left, float top, float right, float bottom) {
        const float pixel = 2.54f / 300;
        image.description.SetCrop(left * pixel, top * pixel, right * pixel, bottom * pixel);
    }
};

TEST_F(MeasurementTest, CountsTheLevelsOfTheCrop) {
    // The left half is darker; the crop takes a quarter of the picture from its middle.
    Fill([](std::int32_t x, std::int32_t) {
        return x < 50 ? std::array<std::uint16_t, 3>{100 * 64, 50 * 64, 10 * 64}
                      : std::array<std::uint16_t, 3>{200 * 64, 200 * 64, 16383};
    });
    SetCropPixels(25, 20, 75, 60);
    const CPictureHistograms histograms = image.ComputeHistograms(true);
    EXPECT_EQ(histograms.GetHistogram(1).GetCounts()[100], 1000u);
    EXPECT_EQ(histograms.GetHistogram(1).GetCounts()[200], 1000u);
    EXPECT_EQ(histograms.GetHistogram(2).GetCounts()[50], 1000u);
    EXPECT_EQ(histograms.GetHistogram(3).GetCounts()[255], 1000u);

    // The corrected levels have their own.
    image.correction.SetGamma(1.0f);
    image.PrepareCorrections();
    EXPECT_EQ(image.ComputeHistograms(true).GetHistogram(1).GetCounts()[100], 1000u);
    EXPECT_EQ(image.ComputeHistograms(false).GetHistogram(1).GetCounts()[100], 0u);

    SetCropPixels(25, 20, 27, 60);
    EXPECT_EQ(image.ComputeHistograms(false).GetHistogram(0).GetTotal(), 0u);
}

TEST_F(MeasurementTest, PicksPixelsThroughRotation) {
    Fill([](std::int32_t x, std::int32_t y) {
        return std::array<std::uint16_t, 3>{std::uint16_t(x * 100), std::uint16_t(y * 100), 7};
    });
    EXPECT_THAT(image.GetPixelValues(false, 0, 0.105, 0.505), ElementsAre(1000, 4000, 7));
    EXPECT_THAT(image.GetPixelValues(false, 2, 0.105, 0.505), ElementsAre(1000, 4000, 7));
    // At the corner only the pixels that exist count.
    EXPECT_THAT(image.GetPixelValues(false, 1, 0, 0), ElementsAre(50, 50, 7));
    // The upper left corner of the turned view is the lower left one of the image.
    image.description.SetRotation(90);
    EXPECT_THAT(image.GetPixelValues(true, 0, 0.005, 0.005), ElementsAre(0, 7900, 7));

    const std::vector<std::uint16_t> capture(3 * 4, 400);
    const CImageData::PixelSource source{capture.data(), 2, 2};
    EXPECT_THAT(image.GetPixelValues(true, 5, 1, 1, &source), ElementsAre(100, 100, 100));
}

TEST_F(MeasurementTest, FindsShadowsAndHighlights) {
    // A dark field, a bright one, and a speck that smoothing removes.
    Fill([](std::int32_t x, std::int32_t y) {
        if (x == 50 && y == 40) return std::array<std::uint16_t, 3>{16383, 16383, 0};
        if (x < 10 && y < 10) return std::array<std::uint16_t, 3>{1000, 2000, 3000};
        if (x > 80 && y > 60) return std::array<std::uint16_t, 3>{14000, 13000, 12000};
        return std::array<std::uint16_t, 3>{8000, 8000, 8000};
    });
    image.correction.SetRemoveCastShadow(true);
    image.correction.SetRemoveCastHighlight(true);
    image.MeasureLevels(0);
    const auto getLevels = [this] {
        std::vector<std::int32_t> levels;
        for (std::int32_t channel = 1; channel <= 3; ++channel) {
            levels.push_back(image.correction.GetShadow(channel));
        }
        for (std::int32_t channel = 1; channel <= 3; ++channel) {
            levels.push_back(image.correction.GetHighlight(channel));
        }
        return levels;
    };
    EXPECT_THAT(getLevels(), ElementsAre(1000, 2000, 3000, 14000, 13000, 12000));

    image.correction.SetRemoveCastShadow(false);
    image.correction.SetRemoveCastHighlight(false);
    image.correction.SetAutoShadow(10);
    image.correction.SetAutoHighlight(20);
    image.MeasureLevels(0);
    EXPECT_THAT(getLevels(), ElementsAre(2300, 2300, 2300, 11400, 11400, 11400));

    // From the histograms: 1.25 per cent of the pixels are dark.
    image.correction.SetAutoShadow(1);
    image.correction.SetAutoHighlight(1);
    image.MeasureLevels(1);
    EXPECT_THAT(getLevels(), ElementsAre(960, 960, 960, 13952, 13952, 13952));

    // A negative share leaves room beyond what the histograms give.
    image.correction.SetRemoveCastShadow(true);
    image.correction.SetAutoShadow(-5);
    image.MeasureLevels(1);
    EXPECT_EQ(image.correction.GetShadow(1), 960 - (13952 - 960) * 5 / 100);

    // The darkest places of a negative are the highlights of the picture.
    image.correction.SetFilmType(kFilmColorNegative);
    image.PrepareCorrections();
    image.correction.SetAutoShadow(0);
    image.correction.SetAutoHighlight(0);
    image.MeasureLevels(0);
    EXPECT_LT(image.correction.GetShadow(1), image.correction.GetHighlight(1));

    // Too small a crop leaves the levels alone.
    image.correction.SetShadow(1, 5);
    SetCropPixels(0, 0, 2, 2);
    image.MeasureLevels(0);
    EXPECT_EQ(image.correction.GetShadow(1), 5);
}

}  // namespace
