/*
 * Tests the steps a line of the image goes through, each of which works on it in ProcessLine and
 * can pass it on to the handler given to SetNext. A plain CLineHandler with a memory stream closes
 * the chain, so the tests can count the bytes that arrive. A pixel has three 16-bit samples, which
 * makes 6 bytes.
 */
#include "engine/pipeline/lines/stage_line_handlers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using Line = std::vector<std::uint16_t>;

TEST(ThumbnailHandlerTest, FitsTheMaximumEdge) {
    struct {
        std::int32_t width, height, thumbnailWidth, thumbnailHeight;
    } const cases[] = {
        {4000, 3000, 160, 120}, {100, 100, 100, 100}, {161, 10, 80, 5},
        {10, 5000, 1, 156},     {8, 20000, 1, 160},
    };
    // Both sides are divided by the smallest whole number that makes the long one fit: 161 needs
    // 2, which gives 80 by 5, and 5000 needs 32, which gives 156. A side that would become 0 is
    // kept at 1.
    for (const auto& c : cases) {
        const auto size = CLineHandlerThumbnail::GetThumbnailSize(160, c.width, c.height);
        EXPECT_EQ(size.width, c.thumbnailWidth);
        EXPECT_EQ(size.height, c.thumbnailHeight);
    }
}

TEST(ThumbnailHandlerTest, MakesASmallCopyOnTheWay) {
    // The extra byte behind the 10 by 5 pixels stays 9 unless the handler writes too far.
    std::vector<std::uint8_t> thumbnail(10 * 5 * 3 + 1, 9);
    CLineHandlerThumbnail handler(10, 40, 20, thumbnail.data());
    CStreamMemory stream;
    handler.SetNext(std::make_unique<CLineHandler>(40, &stream));
    Line line(120);
    for (std::int32_t y = 0; y < 20; ++y) {
        // Four lines make one row of the thumbnail, and level 64 is 1 in 8 bits, so the last row
        // holds 4.
        std::fill(line.begin(), line.end(), static_cast<std::uint16_t>(y / 4 * 64));
        EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    }
    EXPECT_EQ(thumbnail[0], 0);
    EXPECT_EQ(thumbnail[149], 4);
    EXPECT_EQ(thumbnail[150], 9);
    EXPECT_EQ(stream.GetSize(), 40 * 20 * 6);
}

TEST(ThumbnailHandlerTest, FillsEveryRowOfATallImage) {
    const auto size = CLineHandlerThumbnail::GetThumbnailSize(30, 76, 210);
    std::vector<std::uint8_t> thumbnail(3 * size.width * size.height);
    // The divisor is 7, which gives 10 by 30 and leaves 6 columns over. No handler follows, which
    // is allowed.
    CLineHandlerThumbnail handler(30, 76, 210, thumbnail.data());
    Line line(3 * 76, 77 << 6);
    for (std::int32_t y = 0; y < 210; ++y) {
        EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    }
    EXPECT_THAT(thumbnail, testing::Each(77));
}

// Also the last ones, which need the lines below the image.
TEST(ResizeHandlerTest, WritesEveryLine) {
    for (const std::int32_t height : {1, 5, 7, 13, 19, 20, 33}) {
        CStreamMemory stream;
        CStreamMemory next;
        CLineHandlerResize handler(&stream, 40, 20, 10, height);
        handler.SetNext(std::make_unique<CLineHandler>(10, &next));
        Line line(120, 4000);
        for (std::int32_t y = 0; y < 20; ++y) {
            EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
        }
        // No flush comes after the 20 lines, so the calls above must have brought out the last
        // lines too.
        ASSERT_EQ(stream.GetSize(), 10 * height * 6);
        // Big-endian.
        EXPECT_EQ(stream.GetBytes()[0], 4000 >> 8);
        EXPECT_EQ(next.GetSize(), 10 * height * 6);
    }
}

TEST(CorrectionHandlerTest, WritesAndPassesEveryLine) {
    TestImage image(4, 10);
    image.description.SetMirror(true);
    image.PrepareCorrections();
    CStreamMemory next;
    CLineHandlerCorrection handler(image, nullptr, 4);
    handler.SetNext(std::make_unique<CLineHandler>(4, &next));
    Line line(12, 4000);
    line[0] = 3000;
    for (std::int32_t y = 0; y < 10; ++y) {
        EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    }
    // Brings out lines that may still be held back, so it has to come before the count.
    EXPECT_EQ(handler.Flush(), ScanStatus::kOK);
    ASSERT_EQ(next.GetSize(), 10 * 4 * 6);
    const auto* const samples = reinterpret_cast<const std::uint16_t*>(next.GetBytes().data());
    // The dark red stays in the first pixel though the description asks for a mirrored picture:
    // this step leaves the order of the pixels alone.
    EXPECT_LT(samples[0], samples[9]);
}

TEST(CalibrateHandlerTest, WritesTheMeansOfWideLines) {
    constexpr std::int32_t width = 12000;
    CStreamMemory stream;
    CCalibrateLineHandler handler(width, &stream, 2);
    Line line(3 * width, 10);
    EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    line[1] = 21;
    line.back() = 14;
    EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    // The means are written after two lines, so (10 + 21) / 2 gives 15. A third line adds nothing
    // to the text, or its size would not fit.
    EXPECT_EQ(handler.ProcessLine(line.data()), ScanStatus::kOK);
    const std::string text(stream.GetBytes().begin(), stream.GetBytes().end());
    EXPECT_EQ(text.substr(0, 13), std::string("10\t\0"
                                              "15\t\0"
                                              "10\t\0"
                                              "\r",
                                              13));
    EXPECT_EQ(text.substr(text.size() - 5), std::string("12\t\0\r", 5));
    // A pixel takes 13 bytes: three values of two digits, each with a tab and a zero, and a
    // carriage return.
    EXPECT_EQ(text.size(), width * 13u);
}

}  // namespace
