/*
 * Checks how CLargeCopy fits an image into the memory given to it and which preview size it
 * reports. The limit passed to the constructor bounds the preview, while Allocate sets how many
 * pixels the copy may hold. The last test follows a background reader that writes into the same
 * pixels and has to end before they are replaced.
 */
#include "engine/capture/flow/large_copy.h"

#include <gtest/gtest.h>

#include "tests/support/engine/raw_image_stand_in.h"

namespace {

TEST(LargeCopy, AStoredImageIsHalvedUntilItFits) {
    CLargeCopy copy({900, 900});
    copy.Allocate(700000);
    copy.MakeRoomFor({5440, 4080});
    // 1360 x 1020 is 1387200 pixels, too many for 700000, so the size is halved once more to
    // 346800 pixels.
    EXPECT_EQ(copy.GetSize(), (ImageSize{680, 510}));
    EXPECT_EQ(copy.GetFullSize(), (ImageSize{5440, 4080}));
    EXPECT_EQ(copy.GetPreviewSize(), (ImageSize{340, 255}));
    EXPECT_EQ(copy.GetPixels().size(), 3u * 680 * 510);
}

TEST(LargeCopy, WithoutMemoryThePreviewFollowsFromTheFullSize) {
    CLargeCopy copy({900, 900});
    copy.MakeRoomFor({5440, 4080});
    // Divided by 7 and truncated, since 5440 / 6 is 906 and still over 900.
    EXPECT_EQ(copy.GetPreviewSize(), (ImageSize{777, 582}));
    EXPECT_TRUE(copy.GetPixels().empty());
}

TEST(LargeCopy, ADevelopedPictureLeavesThePreviewAsItIs) {
    const std::vector<std::uint16_t> levels(3 * 700 * 900, 7);
    // 700 x 900 is 630000 pixels and fits; 700 x 1200 is 840000 and leaves the copy empty. The
    // second must be refused before it is read, as levels holds only 900 rows.
    for (const std::int32_t height : {900, 1200}) {
        CLargeCopy copy({900, 900});
        copy.Allocate(700000);
        copy.ExpectPicture({3072, 2048});
        EXPECT_EQ(copy.GetPreviewSize(), (ImageSize{768, 512}));
        copy.Replace({700, height, levels.data()});
        EXPECT_EQ(copy.GetPreviewSize(), (ImageSize{768, 512}));
        EXPECT_EQ(copy.GetPixels().size(), height == 900 ? levels.size() : 0);
    }
}

TEST(LargeCopy, AReaderEndsBeforeAnotherImageTakesItsPlace) {
    struct RunningReader : CFullImageReader {
        RunningReader(std::span<std::uint16_t> pixels, std::uint16_t& levelAtEnd)
            : CFullImageReader(std::make_unique<RawImageStandIn>(4, 2, 2), 8, pixels.data()),
              pixels(pixels),
              levelAtEnd(levelAtEnd) {}
        void Start() override { m_running = true; }
        void Wait() override {
            m_running = false;
            // Notes what the pixels hold at the moment of waiting: 3 if the wait comes before the
            // replacement, 7 if after.
            levelAtEnd = pixels[0];
        }
        std::span<std::uint16_t> pixels;
        std::uint16_t& levelAtEnd;
    };
    CLargeCopy copy({900, 900});
    copy.Allocate(8);
    copy.MakeRoomFor({4, 2});
    copy.GetPixels()[0] = 3;
    std::uint16_t levelAtEnd = 0;
    copy.StartReader(std::make_unique<RunningReader>(copy.GetPixels(), levelAtEnd));
    EXPECT_TRUE(copy.IsReading());
    const std::vector<std::uint16_t> levels(24, 7);
    copy.Replace({2, 4, levels.data()});
    EXPECT_EQ(levelAtEnd, 3);
    EXPECT_EQ(copy.GetPixels()[0], 7);
    // What was stopped has not come to its end.
    EXPECT_FALSE(copy.TakeEndOfReading());
}

}  // namespace
