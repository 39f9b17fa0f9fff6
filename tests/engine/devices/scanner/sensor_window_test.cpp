#include "engine/devices/scanner/scan/sensor_window.h"

#include <gtest/gtest.h>

namespace {

// Pixels 100 to 599 at a take, with a border of 10: what SET WINDOW and a raw line have of them.
TEST(SensorWindow, EachProtocolCountsTheMaskedPixelsInItsOwnWay) {
    struct Case {
        std::int32_t model, sensorKind, take;
        std::int32_t left, width, rawPixels, rawLeftSkip;
        std::size_t firstShadingSample;
    };
    const Case cases[] = {
        // Sent before each line, and not counted.
        {kScannerT50, 1, 2, 90, 520, 532, 12, 270},
        // The dark level drifts, so the line starts at the masked pixels.
        {kScannerBirchII, 1, 2, 0, 610, 610, 90, 0},
        {kScannerBirchII, 1, 3, 90, 520, 520, 0, 0},
        {kScannerBirch, 0, 1, 0, 610, 610, 90, 0},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.model * 10 + each.take);
        CSensorWindow window(GetSensorLayout(each.model, each.sensorKind));
        window.SetTake(each.take);
        window.SetPixels(100, 500, 10);
        const ScanWindow area = window.GetArea();
        EXPECT_EQ(area.left, each.left);
        EXPECT_EQ(area.width, each.width);
        EXPECT_EQ(window.GetRawPixels(), each.rawPixels);
        EXPECT_EQ(window.GetRawLeftSkip(), each.rawLeftSkip);
        EXPECT_EQ(window.GetFirstShadingSample(), each.firstShadingSample);
        EXPECT_EQ(window.GetSizes().linePixels, 520);
    }
}

TEST(SensorWindow, ABorderEndsWhereTheHolderAndTheSensorDo) {
    CSensorWindow window(GetSensorLayout(kScannerT40, 1));
    window.SetLineFactor(2);
    window.SetPixels(4, 7980, 10);
    window.SetLines(6, 200, 20);
    EXPECT_EQ(window.GetLeft(), 0);
    EXPECT_EQ(window.GetTop(), 0);
    EXPECT_EQ(window.GetSizes().linePixels, 7992);
    EXPECT_EQ(window.GetSizes().marginPixels, 4);
    EXPECT_EQ(window.GetLines(), 226);
    // Twelve lines at one for each pixel.
    EXPECT_EQ(window.GetColourLineOffset(), 24);

    window.CountResizedLines();
    EXPECT_EQ(window.GetLines(), 113);
    EXPECT_EQ(window.GetSizes().marginLines, 3);
}

}  // namespace
