/*
 * Checks a 32-bit picture buffer through its bytes and through what it draws. Number fills the
 * buffer with counting bytes, so a pixel's blue tells its place: 10 + 4 * its index. Screen is a
 * bitmap in memory that the drawing calls paint on and whose blues are read back. The options that
 * steer allocation and drawing are global, which is why the fixture resets them after its tests.
 * The last tests cover an image file with alpha and two number formats.
 */
#include "Win/Source/framework/bitmaps/image_dib.h"

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Source/framework/bitmaps/rotated_image_dib.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "platform/window/drawing/dc.h"
#include "tests/platform/base/temporary_folder.h"

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Bytes = std::vector<std::uint8_t>;
using Order = CImageDIB::PixelOrder;

namespace {

class Screen : public CDC {
public:
    Screen(int width, int height) {
        m_bitmap.CreateBitmap(width, height, 32);
        CreateCompatibleDC(nullptr);
        SelectObject(&m_bitmap);
    }
    // The blue of each pixel, row after row.
    std::vector<int> Blues() const {
        std::vector<int> blues;
        // GetPixel takes logical coordinates, so the viewport's origin is subtracted to reach the
        // bitmap's own pixels: with an origin of (-2, -3), pixel (0, 0) is read at (2, 3).
        for (int y = 0; y < m_bitmap.GetSize().cy; ++y)
            for (int x = 0; x < m_bitmap.GetSize().cx; ++x)
                blues.push_back(
                    GetBValue(GetPixel(CPoint(x, y) - CSize(GetViewportOrg().x, GetViewportOrg().y))));
        return blues;
    }
    CBitmap m_bitmap;
};

class ImageDIB : public testing::Test {
protected:
    void TearDown() override { ResetDebugOptions(); }
    // Its bytes count up from 10.
    void Number(int width, int height) {
        ASSERT_TRUE(m_dib.Create(width, height));
        std::iota(m_dib.GetPixels().begin(), m_dib.GetPixels().end(), 10);
    }
    Bytes Pixels() const { return {m_dib.GetPixels().begin(), m_dib.GetPixels().end()}; }
    CImageDIB m_dib;
};

TEST_F(ImageDIB, KeepsItsBlockWhereItCan) {
    Number(4, 3);
    EXPECT_TRUE(m_dib.Create(4, 3));
    EXPECT_FALSE(m_dib.WasRecreated());
    EXPECT_TRUE(m_dib.SetSize(2, 3));
    EXPECT_TRUE(m_dib.WasRecreated());
    EXPECT_EQ(m_dib.GetTotalBytes(), 24U);
    // Byte 5 was numbered 10 + 5 = 15, so the smaller picture still shows the old contents
    // although it counts as recreated.
    EXPECT_EQ(Pixels()[5], 15);
    GetDebugOptions()->dynamicBufferAllocation = true;
    EXPECT_TRUE(m_dib.SetSize(2, 2));
    EXPECT_THAT(Pixels(), Each(100));
    EXPECT_FALSE(m_dib.SetSize(0, 2));
    // Exactly 4 GiB, which is 0 in 32 bits.
    EXPECT_FALSE(m_dib.SetSize(32768, 32768));
    EXPECT_TRUE(m_dib.GetPixels().empty());
}

TEST_F(ImageDIB, TakesEachOrderOfBytes) {
    const Bytes source = {1, 2, 3, 4, 5, 6, 7, 8};
    const std::pair<Order, Bytes> cases[] = {{Order::BlueGreenRedUnused, source},
                                             {Order::UnusedRedGreenBlue, {4, 3, 2, 1, 8, 7, 6, 5}},
                                             {Order::RedGreenBlue, {3, 2, 1, 100, 6, 5, 4, 100}},
                                             {Order::RedGreenBlueUnused, {3, 2, 1, 4, 7, 6, 5, 8}}};
    for (const auto& [order, wanted] : cases) {
        m_dib.Create(1, 1);
        EXPECT_TRUE(m_dib.CopyFrom(source, order, CRect(0, 0, 1, 2)));
        EXPECT_EQ(Pixels(), wanted);
        // Three pixels of three or four bytes need 9 or 12, and the source has 8.
        EXPECT_FALSE(m_dib.CopyFrom(source, order, CRect(0, 0, 3, 1)));
    }
}

TEST_F(ImageDIB, CopiesMirrorsAndGreys) {
    Number(3, 2);
    Bytes part(8);
    EXPECT_TRUE(m_dib.CopyRectTo(part, CRect(1, 0, 2, 2)));
    EXPECT_THAT(part, ElementsAre(14, 15, 16, 17, 26, 27, 28, 29));
    EXPECT_FALSE(m_dib.CopyRectTo(part, CRect(2, 1, 4, 2)));
    EXPECT_FALSE(m_dib.CopyRectTo(part, m_dib.GetRect()));
    CImageDIB copy;
    // The second row was 22 to 33. Mirroring swaps the colours of the outer pixels but leaves the
    // fourth bytes 25, 29 and 33 in their places.
    EXPECT_TRUE(m_dib.MirrorHorizontal() && m_dib.CopyTo(copy));
    EXPECT_THAT(Bytes(copy.GetBits() + 12, copy.GetBits() + 24),
                ElementsAre(30, 31, 32, 25, 26, 27, 28, 29, 22, 23, 24, 33));
    m_dib.CopyFrom(Bytes{10, 200, 50, 7}, Order::BlueGreenRedUnused, CRect(0, 0, 1, 1));
    // 154 fits the Rec. 709 weights: 0.2126 * 50 + 0.7152 * 200 + 0.0722 * 10 is about 154.4. The
    // fourth byte stays 7.
    m_dib.ToGrey();
    EXPECT_THAT(Pixels(), ElementsAre(154, 154, 154, 7));
}

TEST_F(ImageDIB, DrawsAPartInEitherRowOrder) {
    for (const bool bottomUp : {false, true}) {
        GetDebugOptions()->multimediaStretchBuffering = bottomUp;
        // Create keeps a block of the same size, so going through 1 x 1 makes the second pass
        // build its 3 x 3 block anew, with the option already set.
        m_dib.Create(1, 1);
        Number(3, 3);
        Screen screen(4, 2);
        EXPECT_EQ(m_dib.Draw(&screen, CRect(0, 0, 4, 2), CRect(1, 0, 3, 2)), 2);
        // Bottom-up, the rectangle's rows count from the last row: rows 2 and 1 are shown, whose
        // columns 1 and 2 hold 38, 42 and 26, 30.
        if (bottomUp)
            EXPECT_THAT(screen.Blues(), ElementsAre(38, 38, 42, 42, 26, 26, 30, 30));
        else
            EXPECT_THAT(screen.Blues(), ElementsAre(14, 14, 18, 18, 26, 26, 30, 30));
        EXPECT_EQ(screen.m_bitmap.GetBits()[3], 255);
    }
}

TEST_F(ImageDIB, FollowsTheDebugOptionsForDrawing) {
    Number(2, 2);
    Screen screen(3, 2);
    GetDebugOptions()->smallStretchBuffers = true;
    m_dib.Draw(&screen, CRect(1, 0, 3, 2), m_dib.GetRect());
    EXPECT_THAT(screen.Blues(), ElementsAre(0, 10, 14, 0, 18, 22));
    GetDebugOptions()->allowStretching = false;
    EXPECT_EQ(m_dib.ComputeRects(CRect(0, 0, 5, 6), m_dib.GetRect()).source, CRect(0, 0, 5, 6));
}

TEST_F(ImageDIB, MasksWhatLiesOutsideTheCrop) {
    Number(3, 3);
    // Shown twice as large, and only the lower right part of that.
    const CRect display(0, 0, 6, 6);
    const CRect crop(2, 2, 4, 4);
    Screen screen(4, 3);
    screen.SetViewportOrg(-2, -3);
    // Display pixel (2, 3) lands in the bitmap's corner. It lies in the crop and shows picture
    // pixel (1, 1), which is 26; the next picture pixel lies outside and becomes 30 * 100 / 255 =
    // 11.
    m_dib.DrawCropMask(100, crop, &screen, CRect(2, 2, 6, 6), CRect(1, 1, 3, 3), display);
    EXPECT_THAT(screen.Blues(), ElementsAre(26, 26, 11, 11, 14, 14, 16, 16, 14, 14, 16, 16));
    m_dib.DrawCropMask(100, crop, &screen, display, m_dib.GetRect(), display, false, RGB(1, 2, 3));
    EXPECT_THAT(screen.Blues(), ElementsAre(26, 26, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3));
}

TEST_F(ImageDIB, DarkensEveryLevelExactly) {
    // The 268 bytes run past 255 and go on from 0. The crop is empty, so the whole row is darkened
    // and rounded down: 200 at opacity 100 becomes 78.
    Number(67, 1);
    Screen screen(67, 1);
    for (int opacity = 0; opacity <= 255; ++opacity) {
        m_dib.DrawCropMask(static_cast<std::uint8_t>(opacity), CRect(), &screen, m_dib.GetRect(),
                           m_dib.GetRect(), m_dib.GetRect());
        Bytes wanted = Pixels();
        for (std::size_t i = 0; i < wanted.size(); ++i)
            wanted[i] = static_cast<std::uint8_t>(i % 4 == 3 ? 255 : wanted[i] * opacity / 255);
        EXPECT_THAT(wanted, ElementsAreArray(screen.m_bitmap.GetBits(), wanted.size())) << opacity;
    }
}

TEST_F(ImageDIB, TurnsACopyByTheDifference) {
    Number(3, 2);
    CRotatedImageDIB rotated;
    ASSERT_TRUE(rotated.CreateFrom(m_dib));
    EXPECT_TRUE(rotated.RotateTo(270));
    // Both calls run and both have to fail: the picture is turned by 270 already, and 45 is no
    // quarter turn.
    EXPECT_FALSE(rotated.RotateTo(270) || rotated.RotateTo(45));
    Screen upright(2, 3);
    rotated.Draw(&upright, CRect(0, 0, 2, 3));
    EXPECT_THAT(upright.Blues(), ElementsAre(18, 30, 14, 26, 10, 22));
    EXPECT_TRUE(rotated.RotateTo(0));
    Screen level(3, 2);
    rotated.Draw(&level, CRect(0, 0, 3, 2));
    EXPECT_THAT(level.Blues(), ElementsAre(10, 14, 18, 22, 26, 30));
}

TEST(PictureFile, BlendsWithItsAlphaTimesItsOpacity) {
    const TemporaryFolder folder;
    ASSERT_EQ(std::system(
                  ("convert xc:blue xc:'rgba(0,0,255,0.4)' xc:none +append PNG32:" + folder.Host("logo.tif"))
                      .c_str()),
              0);
    CxImage picture;
    ASSERT_TRUE(picture.Load(folder.Program("logo.tif")));
    // The alpha is scaled by 128 / 255: 255 gives 128, and 0.4 * 255 = 102 gives 51. The screen
    // begins black, so these are also the blues expected below.
    picture.AlphaSetMax(128);
    Screen screen(6, 1);
    picture.Draw(&screen, CRect(0, 0, 6, 1));
    const auto near = [](int level) {
        return testing::AllOf(testing::Ge(level - 1), testing::Le(level + 1));
    };
    EXPECT_THAT(screen.Blues(), ElementsAre(near(128), near(128), near(51), near(51), 0, 0));
    folder.Write("text.png", "no picture");
    EXPECT_FALSE(picture.Load(folder.Program("text.png")) || picture.GetLastError().IsEmpty());
}

TEST(NumberTexts, ShowMegabytesAndDurations) {
    EXPECT_EQ(FormatMegabytes(1572864), "1.50");
    // 3 * 2^30 is beyond a signed 32-bit number, which would turn it negative.
    EXPECT_EQ(FormatMegabytes(0xC0000000), "3072.00");
    EXPECT_EQ(FormatHoursMinutesSeconds(3725), "01:02:05");
    EXPECT_EQ(FormatHoursMinutesSeconds(360000), "100:00:00");
}

}  // namespace
