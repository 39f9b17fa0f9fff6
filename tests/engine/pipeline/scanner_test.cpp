/*
 * Checks the arithmetic of scan specs, the limits put on a preview scan, and the way a set of
 * image sources hands its description to its scanners. A scripted scanner takes the place of a
 * device, so the cases need nothing but numbers. The set owns its scanners, and the tests keep
 * plain pointers to look at them.
 */
#include <gtest/gtest.h>

#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/source/image_sources.h"
#include "tests/support/engine/scripted_scanner.h"

namespace {

TEST(ScanSpecTest, RescalesAllSizes) {
    CScanSpec spec(300, 1001, 700, 30, 61);
    spec.Rescale(300);
    EXPECT_EQ(spec.GetWidth(), 1001u);
    spec.Rescale(150);
    // Sizes and offsets are cut off, not rounded: 1001 * 150 / 300 is 500.5 and gives 500, and the
    // top of 61 gives 30.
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
    // The limit itself is allowed, as 900 * 900 is exactly 810000. The last case stays far below
    // its limit of pixels, so only the long side holds it back.
    for (const auto& c : cases) {
        ScriptedScanner scanner(c.width, c.height);
        const CScanSpec spec = scanner.MakePreviewScanSpec(c.pixelLimit);
        EXPECT_EQ(spec.GetResolution(), c.resolution);
        EXPECT_EQ(std::max(spec.GetWidth(), spec.GetHeight()), c.longSide);
        EXPECT_EQ(scanner.GetSpecLines(), static_cast<std::int32_t>(spec.GetHeight()));
    }
}

TEST(ImageSourcesTest, WorkWithTheImagesDescription) {
    constexpr auto anyOther = ImageSourceKind{0};
    CImageDescription first;
    CImageDescription second;
    CImageSources sources;
    EXPECT_EQ(sources.GetActive(), nullptr);
    sources.SetDescription(&first);
    sources.SetDeviceScanner(std::make_unique<ScriptedScanner>(1, 1));
    sources.SetFileScanner(std::make_unique<ScriptedScanner>(1, 1));
    CScanner* const device = sources.GetScanner(kSourceScanner);
    CScanner* const file = sources.GetScanner(kSourceFile);
    // A kind that is neither scanner nor file gets the active source, which is the first one that
    // was set.
    EXPECT_EQ(sources.GetScanner(anyOther), device);
    EXPECT_EQ(device->GetDescription(), &first);
    EXPECT_EQ(file->GetDescription(), &first);

    // Also the one that is not active.
    sources.SetDescription(&second);
    EXPECT_EQ(device->GetDescription(), &second);
    EXPECT_EQ(file->GetDescription(), &second);
    sources.Activate(kSourceFile);
    EXPECT_EQ(sources.GetScanner(anyOther), file);
    // A scanner that comes later does not become active.
    sources.SetDeviceScanner(std::make_unique<ScriptedScanner>(1, 1));
    EXPECT_EQ(sources.GetActive(), file);
    EXPECT_EQ(sources.GetScanner(kSourceScanner)->GetDescription(), &second);
}

}  // namespace
