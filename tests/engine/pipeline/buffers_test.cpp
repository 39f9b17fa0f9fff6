#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/line_buffer.h"
#include "engine/pipeline/source/long_aligned_buffer.h"
#include "engine/pipeline/source/read_buffer.h"
#include "engine/pipeline/source/scan_line_analyzer.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

using testing::ElementsAre;
using Line = std::vector<std::uint16_t>;

TEST(ImageBufferTest, TakesLinesUpToItsSize) {
    CImageBuffer buffer(12);
    // The number given to the constructor is not simply the largest pixel count: 3 by 4 makes 12
    // and is refused, 3 by 3 is accepted.
    EXPECT_FALSE(buffer.SetSize(3, 4));
    ASSERT_TRUE(buffer.SetSize(3, 3));
    EXPECT_FALSE(buffer.HasPicture());
    // Four lines go into three rows, and the fourth is ignored. Reading has its own position,
    // which starts at the first row and repeats the last row once it reaches the end.
    for (std::uint16_t y = 1; y <= 4; ++y) {
        buffer.PutLine(Line(9, y).data());
    }
    EXPECT_TRUE(buffer.HasPicture());
    Line line(9);
    for (std::uint16_t y : {1, 2, 3, 3}) {
        buffer.GetLine(line.data());
        EXPECT_EQ(line, Line(9, y));
    }
    EXPECT_EQ(buffer.GetPixel(2, 1).m_green, 2);
    // Column 3 and row -1 lie outside the picture and give a black pixel.
    EXPECT_EQ(buffer.GetPixel(3, 1).m_green, 0);
    EXPECT_EQ(buffer.GetPixel(0, -1).m_green, 0);
    buffer.Clear();
    EXPECT_FALSE(buffer.HasPicture());
    EXPECT_EQ(buffer.GetPixel(2, 1).m_green, 0);
}

TEST(ImageBufferTest, LeavesACopyAsItIsWhenItIsWritten) {
    CImageBuffer buffer(12);
    buffer.SetSize(3, 3);
    buffer.PutLine(Line(9, 7).data());
    const CImageBuffer copy = buffer;
    // A copy shares the samples until one side writes. The next PutLine must therefore separate
    // the two first, while the buffer goes on at row 1 and the copy keeps 0 there.
    EXPECT_EQ(copy.GetData(), buffer.GetData());
    buffer.PutLine(Line(9, 8).data());
    EXPECT_EQ(buffer.GetPixel(0, 0).m_red, 7);
    EXPECT_EQ(buffer.GetPixel(0, 1).m_red, 8);
    EXPECT_EQ(copy.GetPixel(0, 1).m_red, 0);

    const CImageBuffer second = buffer;
    // A new size must not touch shared samples either.
    buffer.SetSize(1, 5);
    buffer.PutLine(Line(3, 9).data());
    EXPECT_EQ(second.GetPixel(0, 0).m_red, 7);
}

TEST(ImageBufferTest, FindsPixelsByFractions) {
    CImageBuffer buffer(20);
    buffer.SetSize(4, 4);
    for (std::uint16_t y = 0; y < 4; ++y) {
        Line line;
        for (std::uint16_t x = 0; x < 4; ++x) {
            // Red holds the column and green the row, so the pixel found tells its own position:
            // 0.5 of 4 is 2 in both directions.
            line.insert(line.end(), {x, y, 0});
        }
        buffer.PutLine(line.data());
    }
    const CRGBPixel middle = buffer.GetPixelAt(0.5, 0.5);
    EXPECT_EQ(middle.m_red, 2);
    EXPECT_EQ(middle.m_green, 2);
}

TEST(LineBufferTest, HoldsOneLineLessThanItHasSlots) {
    CLineBuffer ring(1000, 60000);
    // A line takes 1000 * 3 * 2 = 6000 bytes, so 60000 bytes give ten slots. One stays empty,
    // which keeps a full ring distinct from an empty one; hence nine lines and 10 percent free
    // when full.
    EXPECT_EQ(ring.GetSlotCount(), 10);
    EXPECT_EQ(ring.GetFreePercent(), 100);
    Line line(3000);
    std::uint16_t next = 0;
    // Twice round, so that the indexes wrap.
    for (std::int32_t round = 0; round < 3; ++round) {
        const std::uint16_t first = next;
        for (; !ring.IsFull(); ++next) {
            line[2999] = next;
            ring.Push(line.data());
        }
        EXPECT_EQ(next - first, 9);
        EXPECT_EQ(ring.GetFreePercent(), 10);
        // A push into a full ring is dropped; the pops below still find the nine older lines in
        // order.
        ring.Push(line.data());
        for (std::uint16_t expected = first; !ring.IsEmpty(); ++expected) {
            EXPECT_EQ(ring.Pop()[2999], expected);
        }
    }
}

TEST(LineBufferTest, HoldsALineWhateverTheBudget) {
    // Ten bytes are far less than the 6000 of one line, yet the ring must still take one.
    CLineBuffer ring(1000, 10);
    ASSERT_TRUE(ring.IsValid());
    EXPECT_TRUE(ring.IsEmpty());
    EXPECT_FALSE(ring.IsFull());
    ring.Push(Line(3000, 5).data());
    EXPECT_TRUE(ring.IsFull());
    EXPECT_EQ(ring.Pop()[0], 5);
}

TEST(LongAlignedBufferTest, HasWholeWords) {
    EXPECT_EQ(CLongAlignedBuffer(5).GetSize(), 8u);
    // A size that is already a multiple of four still grows by a word, so 8 becomes 12.
    EXPECT_EQ(CLongAlignedBuffer(8).GetSize(), 12u);
}

class LineSource : public CScanDataSource {
public:
    std::int32_t maxTransfer = 0x100000;
    bool severalLines = true;
    std::vector<std::int32_t> reads;

    std::int16_t ReadScanData(std::uint16_t* buffer, std::int32_t sampleCount, std::uint8_t,
                              std::int32_t lineCount) override {
        reads.push_back(lineCount);
        for (std::int32_t i = 0; i < lineCount; ++i) {
            // sampleCount covers the whole block: 1200 samples for 4 lines are 300 for each. Every
            // line is filled with its running number.
            std::fill_n(buffer + i * sampleCount / lineCount, sampleCount / lineCount, m_line++);
        }
        return 0;
    }
    std::int32_t GetMaxTransferSize() const override { return maxTransfer; }
    bool ReadsSeveralLines() const override { return severalLines; }

private:
    std::uint16_t m_line = 0;
};

std::vector<std::int32_t> ReadAll(LineSource& source) {
    CReadBuffer buffer(10, 100, 81, source, 4);
    for (std::uint16_t i = 0; i < 10; ++i) {
        EXPECT_EQ(buffer.NextLine()[299], i);
    }
    // An eleventh call repeats the last line and reads nothing more, as the recorded blocks add up
    // to ten lines.
    EXPECT_EQ(buffer.NextLine()[299], 9);
    return source.reads;
}

TEST(ReadBufferTest, ReadsBlocksThatFit) {
    LineSource source;
    EXPECT_THAT(ReadAll(source), ElementsAre(4, 4, 2));
    LineSource older;
    older.severalLines = false;
    EXPECT_EQ(ReadAll(older), std::vector<std::int32_t>(10, 1));
    // A line that is longer than a transfer.
    LineSource narrow;
    // A line has 300 samples, or 600 bytes, so 500 cannot hold it and lines are read singly.
    narrow.maxTransfer = 500;
    EXPECT_EQ(ReadAll(narrow), std::vector<std::int32_t>(10, 1));
}

class FocusMeter : public CLineFocusMeter {
public:
    std::int32_t start, length;
    LevelRange range;

    Result MeasureLineFocus(const std::uint16_t*, std::int32_t segmentStart, std::int32_t segmentLength,
                            const LevelRange& levels) override {
        start = segmentStart;
        length = segmentLength;
        range = levels;
        return {1, 2, 3, 4};
    }
};

TEST(ScanLineAnalyzerTest, MeasuresASegmentInTheRangeOfTheLine) {
    ResetApplicationStandIn();
    Line line;
    for (std::uint16_t x = 0; x < 100; ++x) {
        line.insert(line.end(), {x, std::uint16_t(200 - x), 7});
    }
    FocusMeter meter;
    const CScanLineAnalyzer analyzer(line.data(), 100, meter);
    // Segment 1 of 4 begins at pixel 25 and is 25 long. The last argument picks from the four
    // results: index 2 gives 3. The levels come from the whole line, not from the segment.
    EXPECT_EQ(analyzer.Analyze(4, 1, 2), 3);
    EXPECT_EQ(meter.start, 25);
    EXPECT_EQ(meter.length, 25);
    EXPECT_THAT(meter.range.minimum, ElementsAre(0, 101, 7));
    EXPECT_THAT(meter.range.maximum, ElementsAre(99, 200, 7));

    // With this debug value the range comes from the segment alone: red ends at 49 in segment 1
    // and begins at 50 in segment 2.
    GetApplicationStandIn().debugValues[47] = 74;
    analyzer.Analyze(4, 1, 0);
    EXPECT_EQ(meter.range.maximum[0], 49);
    analyzer.Analyze(4, 2, 0);
    EXPECT_EQ(meter.range.minimum[0], 50);
}

}  // namespace
