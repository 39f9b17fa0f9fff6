#include "engine/foundation/pixels/bitmap32_buffer.h"

#include <gmock/gmock.h>

#include "engine/foundation/streams/stream_memory.h"

using testing::ElementsAre;

namespace {

testing::AssertionResult HasBounds(const CBitMap32Buffer& mask, std::int32_t minX, std::int32_t maxX,
                                   std::int32_t minY, std::int32_t maxY) {
    if (mask.GetMinX() == minX && mask.GetMaxX() == maxX && mask.GetMinY() == minY &&
        mask.GetMaxY() == maxY) {
        return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "columns " << mask.GetMinX() << " to " << mask.GetMaxX()
                                       << ", rows " << mask.GetMinY() << " to " << mask.GetMaxY();
}

TEST(BitMap32Buffer, TheLeftmostPixelIsTheMostSignificantBit) {
    CBitMap32Buffer mask(33, 2);
    EXPECT_FALSE(mask.AnyBitInRect(0, 0, 33, 2));
    mask.SetBit(32, 1);
    mask.SetBit(33, 0);
    mask.SetBit(0, -1);
    EXPECT_THAT(mask.GetWords(), ElementsAre(0, 0, 0, 0x80000000U));
    EXPECT_TRUE(HasBounds(mask, 32, 32, 1, 1));
    EXPECT_TRUE(mask.GetBit(32, 1));
    EXPECT_FALSE(mask.GetBit(33, 1));
    EXPECT_EQ(mask.GetRow(0), nullptr);
    EXPECT_EQ(mask.GetRow(1), &mask.GetWords()[2]);
}

TEST(BitMap32Buffer, TurnsThePointsThatAreSet) {
    struct Case {
        std::int16_t degrees;
        std::int32_t x, y;
    };
    for (const Case& example : {Case{0, 3, 4}, Case{90, 95, 3}, Case{180, 96, 45}, Case{270, 4, 46}}) {
        CBitMap32Buffer mask(100, 50);
        mask.SetRotation(example.degrees);
        mask.SetBit(3, 4);
        EXPECT_TRUE(mask.GetBit(example.x, example.y)) << example.degrees;
    }
}

TEST(BitMap32Buffer, FindsEveryBitFromEveryRectangle) {
    for (const std::int32_t x : {0, 1, 31, 32, 63, 64, 99}) {
        CBitMap32Buffer mask(100, 3);
        mask.SetBit(x, 1);
        // Two bits further out, so that the search doesn't end at the box around the set bits.
        mask.SetBit(0, 0);
        mask.SetBit(99, 2);
        for (std::int32_t left = 0; left <= 100; ++left) {
            for (std::int32_t right = left; right <= 100; ++right) {
                ASSERT_EQ(mask.AnyBitInRect(left, 1, right, 2), left <= x && x < right)
                    << x << " " << left << " " << right;
            }
        }
        EXPECT_TRUE(mask.AnyBitInRect(-50, -50, 500, 500));
    }
}

TEST(BitMap32Buffer, KeepsItsBitsInARecord) {
    CBitMap32Buffer mask(40, 3);
    mask.SetBit(5, 1);
    mask.SetBit(39, 2);
    CStreamMemory stream;
    mask.Write(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(1, 0, 0, 0, 40, 0, 0, 0, 3, 0, 0, 0, 40, 0, 0, 0, 3,  //
                                               0, 0, 0, 0, 0, 0, 0, 0,                               //
                                               0x04, 0, 0, 0, 0, 0, 0, 0,                            //
                                               0, 0, 0, 0, 0x01, 0, 0, 0));

    CBitMap32Buffer read(0, 0);
    stream.Seek(0);
    read.Read(stream);
    EXPECT_TRUE(HasBounds(read, 5, 39, 1, 2));
    EXPECT_THAT(read.GetWords(), ElementsAre(0, 0, 0x04000000U, 0, 0, 0x01000000U));

    CStreamMemory again;
    read.Write(again);
    EXPECT_EQ(again.GetBytes(), stream.GetBytes());
}

TEST(BitMap32Buffer, ADamagedRecordLeavesAnEmptyMask) {
    CBitMap32Buffer mask(40, 3);
    mask.SetBit(5, 1);
    CStreamMemory stream;
    mask.Write(stream);
    for (std::size_t length = 0; length < stream.GetBytes().size(); ++length) {
        CStreamMemory part({stream.GetBytes().begin(), stream.GetBytes().begin() + length});
        CBitMap32Buffer read(40, 3);
        read.SetBit(1, 1);
        read.Read(part);
        EXPECT_FALSE(read.AnyBitInRect(0, 0, 40, 3)) << length;
    }
    std::vector<std::uint8_t> huge = stream.GetBytes();
    for (std::size_t i = 1; i < 17; ++i)
        huge.at(i) = 0x7F;
    CStreamMemory damaged(huge);
    CBitMap32Buffer read(40, 3);
    read.Read(damaged);
    EXPECT_EQ(read.GetWidth(), 0);
}

TEST(BitMap32Buffer, ReadsAWindowOfAStoredMask) {
    CBitMap32Buffer mask(100, 4);
    mask.SetBit(33, 1);
    mask.SetBit(64, 2);
    mask.SetBit(96, 2);
    CStreamMemory stream;
    mask.Write(stream);

    std::vector<std::uint32_t> words(6, 7);
    stream.Seek(0);
    CBitMap32Buffer(words, CXRect(40, 1, 90, 4), 2).Read(stream);
    EXPECT_THAT(words, ElementsAre(0x40000000U, 0, 0, 0x80000000U, 0, 0));

    // A window that reaches beyond the mask, and one that is larger than the caller's words.
    stream.Seek(0);
    CBitMap32Buffer(words, CXRect(64, 2, 160, 9), 3).Read(stream);
    EXPECT_THAT(words, ElementsAre(0x80000000U, 0x80000000U, 0, 0, 0, 0));
}

}  // namespace
