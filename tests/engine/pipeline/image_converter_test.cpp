/*
 * Runs the offscreen converter on the test's own thread and reads the result from a plain array of
 * view pixels. A rectangle goes into the command queue, RunLoop draws until that queue says quit,
 * and answers land in a second queue of the same kind. The source picture codes column and row in
 * its red and green samples, so a view pixel tells which place it came from. Views start out
 * filled with 0x12345678, which marks pixels that were not drawn. SetView has to come before
 * Render, or there is nothing to draw into.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/pipeline/view/image_converter_offscreen.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

// A queue for one thread. A rendering that looks for commands finds those that were put in as "later" after
// so many looks.
class TestQueue : public CThreadMessageQueue {
public:
    std::deque<CThreadMessage> messages;
    std::int32_t looksBeforeLater = 0;
    std::deque<CThreadMessage> later;
    // After so many returns the program quits, which the queue tells without a message.
    std::int32_t answersBeforeQuit = 1000000;

    // Waiting reads take from messages, looks without waiting take from later, so a rectangle that
    // is still queued does not interrupt the one being drawn. Both kinds of call count down
    // answersBeforeQuit: with 1, the first call is answered as usual and the second returns false
    // with quit as the command.
    bool GetMessage(CThreadMessage& message, bool wait) override {
        if (answersBeforeQuit-- <= 0) {
            message.SetCommand(kThreadCommandQuit);
            return false;
        }
        // The countdown runs just while a late message is there to be found. With 0 the first look
        // gets it, and the count stays below zero afterwards, so a refill is found at the first
        // look too.
        if (!wait && !later.empty() && looksBeforeLater-- <= 0) {
            message = later.front();
            later.pop_front();
            return true;
        }
        if (!wait) return false;
        // An empty queue answers a waiting read with quit instead of blocking, which lets RunLoop
        // return in these tests.
        if (messages.empty()) messages.emplace_back(kThreadCommandQuit);
        message = messages.front();
        messages.pop_front();
        return true;
    }
    void PutMessage(const CThreadMessage& message) override { messages.push_back(message); }
};

// Two samples tell a pixel's place in the buffer.
struct ConverterTest : testing::Test {
    static constexpr std::int32_t kWidth = 120;
    static constexpr std::int32_t kHeight = 80;

    TestImage image{kWidth, kHeight};
    CImageConverterOffscreen converter{image};
    TestQueue commands;
    TestQueue replies;
    std::vector<std::uint16_t> source;
    std::vector<std::uint32_t> view;

    ConverterTest() {
        image.correction.SetUSMAmount(-120);
        image.correction.SetApplyUSM(true);
        image.PrepareCorrections();
        for (std::int32_t y = 0; y < kHeight; ++y) {
            for (std::int32_t x = 0; x < kWidth; ++x) {
                for (const std::int32_t level : {x, y, 255}) {
                    source.push_back(static_cast<std::uint16_t>(level << 8));
                }
            }
        }
        // The converter gets the bare pointer, so the samples must be in place first; tests that
        // change the picture later overwrite elements and leave the vector's size alone.
        converter.SetSource({0, 0, kWidth, kHeight}, source.data());
        converter.SetCommandQueue(&commands);
        converter.SetReplyQueue(&replies);
    }

    void SetView(std::int32_t width, std::int32_t height, const CBitMap32Buffer* mask = nullptr) {
        view.assign(std::size_t(width) * height, 0x12345678);
        converter.SetDestination({0, 0, width, height}, width * 4,
                                 reinterpret_cast<std::uint8_t*>(view.data()), mask);
    }
    void Render(const CXRect& rect) {
        commands.messages.emplace_back(kThreadCommandUpdateRect, rect);
        converter.RunLoop();
    }
};

// The place in the buffer that a view pixel shows.
std::pair<std::uint32_t, std::uint32_t> GetPlace(std::uint32_t pixel) {
    // Red holds the column and green the row: 0x774FFF gives 119 and 79. The first part is not
    // masked, so a set top byte would spoil the comparison.
    return {pixel >> 16, pixel >> 8 & 0xFF};
}

TEST_F(ConverterTest, DrawsTheImageInEveryOrientation) {
    struct {
        std::int16_t rotation;
        bool mirror;
        // What the view's upper left corner and its right neighbour show.
        std::pair<std::uint32_t, std::uint32_t> corner, neighbor;
    } const cases[] = {
        {0, false, {0, 0}, {1, 0}},       {0, true, {119, 0}, {118, 0}},      {90, false, {0, 79}, {0, 78}},
        {90, true, {119, 79}, {119, 78}}, {180, false, {119, 79}, {118, 79}}, {180, true, {0, 79}, {1, 79}},
        {270, false, {119, 0}, {119, 1}}, {270, true, {0, 0}, {0, 1}},
    };
    for (const auto& c : cases) {
        image.description.SetRotation(c.rotation);
        image.description.SetMirror(c.mirror);
        std::int32_t width = kWidth;
        std::int32_t height = kHeight;
        image.description.SwapForRotation(width, height);
        SetView(width, height);
        Render({0, 0, width, height});
        EXPECT_EQ(GetPlace(view[0]), c.corner) << c.rotation << c.mirror;
        EXPECT_EQ(GetPlace(view[1]), c.neighbor) << c.rotation << c.mirror;
        EXPECT_EQ(std::count(view.begin(), view.end(), 0x12345678u), 0);

        // A part of the view becomes the same part of the picture.
        const std::vector<std::uint32_t> whole = view;
        SetView(width, height);
        Render({10, 20, 50, 60});
        for (std::int32_t y = 0; y < height; ++y) {
            for (std::int32_t x = 0; x < width; ++x) {
                const bool inside = x >= 10 && x < 50 && y >= 20 && y < 60;
                ASSERT_EQ(view[y * width + x], inside ? whole[y * width + x] : 0x12345678u) << x << " " << y;
            }
        }
    }
}

TEST_F(ConverterTest, ReachesTheEndsOfTheImageAtEverySize) {
    const std::pair<std::int32_t, std::int32_t> sizes[] = {
        {60, 40}, {40, 26}, {80, 53}, {30, 20}, {240, 160}};
    for (const auto& [width, height] : sizes) {
        SetView(width, height);
        Render({0, 0, width, height});
        EXPECT_EQ(std::count(view.begin(), view.end(), 0x12345678u), 0) << width;
        const auto [left, top] = GetPlace(view.front());
        const auto [right, bottom] = GetPlace(view.back());
        // The ends may be off by a few places, since a reduced pixel stands for several: at a
        // width of 30 the last one covers columns 116 to 119, and 114 is the least allowed.
        EXPECT_LE(left + top, 4u) << width;
        EXPECT_GE(right, 114u) << width;
        EXPECT_GE(bottom, 74u) << width;
    }
}

TEST_F(ConverterTest, PaintsMaskedPixels) {
    CBitMap32Buffer mask(kWidth, kHeight);
    mask.SetBit(31, 21);
    SetView(kWidth, kHeight, &mask);
    Render({0, 0, kWidth, kHeight});
    EXPECT_EQ(view[21 * kWidth + 31], 0xFF00FFu);
    EXPECT_NE(view[21 * kWidth + 32], 0xFF00FFu);
    // Half the size: a view pixel covers four pixels of the mask.
    SetView(kWidth / 2, kHeight / 2, &mask);
    Render({0, 0, kWidth / 2, kHeight / 2});
    EXPECT_EQ(std::count(view.begin(), view.end(), 0xFF00FFu), 1);
    // Bit 31, 21 falls to view pixel 15, 10 after halving, at index 10 * 60 + 15.
    EXPECT_EQ(view[10 * kWidth / 2 + 15], 0xFF00FFu);
}

TEST_F(ConverterTest, RepliesWithTheFinishedRectangle) {
    SetView(kWidth, kHeight);
    Render({53, 44, 55, 46});
    ASSERT_EQ(replies.messages.size(), 1u);
    EXPECT_EQ(replies.messages[0].GetCommand(), kThreadCommandUpdateRect);
    EXPECT_TRUE(replies.messages[0].GetRect().IsEqual({53, 44, 55, 46}));
    // The smallest rendering is 16 pixels a side.
    EXPECT_EQ(std::count(view.begin(), view.end(), 0x12345678u), kWidth * kHeight - 16 * 16);
}

TEST_F(ConverterTest, StopsForNewCommands) {
    SetView(kWidth, kHeight);
    // The first look during the rendering finds the cancel. The reply then carries the 35 rows
    // finished so far, and the last row of the view is still untouched.
    commands.later = {CThreadMessage(kThreadCommandCancel)};
    Render({0, 0, kWidth, kHeight});
    ASSERT_EQ(replies.messages.size(), 1u);
    EXPECT_EQ(replies.messages[0].GetCommand(), kThreadCommandCancel);
    EXPECT_TRUE(replies.messages[0].GetRect().IsEqual({0, 0, kWidth, 35}));
    EXPECT_EQ(view.back(), 0x12345678u);

    // Another rectangle takes the place of the first.
    replies.messages.clear();
    commands.later = {CThreadMessage(kThreadCommandUpdateRect, {80, 60, 120, 80})};
    Render({0, 0, kWidth, kHeight});
    ASSERT_EQ(replies.messages.size(), 2u);
    EXPECT_TRUE(replies.messages[1].GetRect().IsEqual({80, 60, 120, 80}));
    EXPECT_NE(view.back(), 0x12345678u);

    // To quit ends the loop in the middle.
    replies.messages.clear();
    commands.later = {CThreadMessage(kThreadCommandQuit)};
    commands.messages.emplace_back(kThreadCommandUpdateRect, CXRect(0, 0, kWidth, kHeight));
    // This message lies behind the rectangle and must still be there afterwards; a loop that went
    // on would have taken it.
    commands.messages.emplace_back(kThreadCommandCancel);
    converter.RunLoop();
    EXPECT_EQ(commands.messages.size(), 1u);
}

// What a user sees who scrolls a sharpened picture.
TEST_F(ConverterTest, JoinsPiecesWithoutSeams) {
    image.correction.SetUSMAmount(300);
    image.correction.SetUSMRadius(30);
    for (std::size_t i = 0; i < source.size(); ++i) {
        // Gray levels from 0 to 54000 that repeat after seven pixels. As 120 is one more than a
        // multiple of seven, the pattern shifts by one column from row to row, so there are edges
        // in both directions.
        source[i] = static_cast<std::uint16_t>(i / 3 % 7 * 9000);
    }
    for (const std::int32_t size : {1, 2}) {
        const std::int32_t width = kWidth / size;
        const std::int32_t height = kHeight / size;
        SetView(width, height);
        Render({0, 0, width, height});
        const std::vector<std::uint32_t> whole = view;
        SetView(width, height);
        // Twelve pieces at full size, six at half; 20 divides both widths, so the pieces cover the
        // view exactly. Sharpening at a piece's border needs pixels beyond it, and leaving them
        // out would show here.
        for (std::int32_t left = 0; left < width; left += 20) {
            Render({left, 0, left + 20, height / 2});
            Render({left, height / 2, left + 20, height});
        }
        EXPECT_EQ(view, whole) << size;
    }
}

// Sharpening reaches as far in a reduced view as it does in the picture.
TEST_F(ConverterTest, SharpensAReducedViewLess) {
    image.correction.SetUSMAmount(300);
    image.correction.SetUSMRadius(40);
    for (std::size_t i = 0; i < source.size(); ++i) {
        source[i] = i / 3 % kWidth < kWidth / 2 ? 100 << 8 : 150 << 8;
    }
    for (const std::int32_t size : {1, 4}) {
        const std::int32_t width = kWidth / size;
        SetView(width, kHeight / size);
        Render({0, 0, width, kHeight / size});
        // Two view pixels right of the step. At full size that is column 62, where sharpening
        // overshoots 150; at a quarter it is column 17, which stands for picture columns 68 to 71,
        // out of its reach.
        const std::uint32_t besideEdge = view[10 * width + width / 2 + 2] & 0xFF;
        EXPECT_EQ(besideEdge > 150, size == 1) << besideEdge;
    }
}

TEST_F(ConverterTest, ToldRowsAreDrawnWhenItStops) {
    image.correction.SetUSMAmount(300);
    image.correction.SetUSMRadius(50);
    SetView(kWidth, kHeight);
    commands.later = {CThreadMessage(kThreadCommandCancel)};
    Render({0, 0, kWidth, kHeight});
    ASSERT_EQ(replies.messages.size(), 1u);
    // Sharpening a row needs rows below it, so fewer rows are finished than read; the reply may
    // count just the finished ones.
    const std::int32_t bottom = replies.messages[0].GetRect().m_bottom;
    EXPECT_GE(bottom, 20);
    EXPECT_EQ(std::count(view.begin(), view.begin() + bottom * kWidth, 0x12345678u), 0);
}

TEST_F(ConverterTest, DoesNothingWithoutAView) {
    Render({0, 0, 10, 10});
    EXPECT_TRUE(replies.messages.empty());
}

TEST_F(ConverterTest, EndsWithTheProgram) {
    SetView(kWidth, kHeight);
    // The rectangle is still delivered, but the next call reports quit, and the converter has to
    // stop though that call returns false.
    commands.answersBeforeQuit = 1;
    Render({0, 0, kWidth, kHeight});
    EXPECT_EQ(view.back(), 0x12345678u);
    commands.answersBeforeQuit = 0;
    converter.RunLoop();
}

}  // namespace
