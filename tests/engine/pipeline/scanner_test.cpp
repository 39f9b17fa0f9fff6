#include <gtest/gtest.h>

#include "tests/support/engine/scripted_scanner.h"

namespace {

TEST(ScanSpecTest, RescalesAllSizes) {
    CScanSpec spec(300, 1001, 700, 30, 61);
    spec.Rescale(300);
    EXPECT_EQ(spec.GetWidth(), 1001u);
    spec.Rescale(150);
    EXPECT_EQ(spec.GetWidth(), 500u);
    EXPECT_EQ(spec.GetHeight(), 350u);
    EXPECT_EQ(spec.GetLeft(), 15u);
    EXPECT_EQ(spec.GetTop(), 30u);
    EXPECT_EQ(spec.GetResolution(), 150u);
}

TEST(ScannerTest, PreviewFitsItsLimits) {
    struct {
        std::int32_t width, height;
        std::uint32_t pixelLimit, resolution, longSide;
    } const cases[] = {
        {500, 500, 810000, 900, 900},
        {500, 500, 400000, 444, 444},
        // 900 x 9000 has a long side of more than 3900 pixels.
        {500, 5000, 100000000, 390, 3900},
    };
    for (const auto& c : cases) {
        ScriptedScanner scanner(c.width, c.height);
        const CScanSpec spec = scanner.MakePreviewScanSpec(c.pixelLimit);
        EXPECT_EQ(spec.GetResolution(), c.resolution);
        EXPECT_EQ(std::max(spec.GetWidth(), spec.GetHeight()), c.longSide);
        EXPECT_EQ(scanner.GetSpecLines(), static_cast<std::int32_t>(spec.GetHeight()));
    }
}

}  // namespace
