/*
 * Checks drawing contexts, regions and image lists by drawing on canvases of a few pixels and
 * comparing what comes out. Canvas::Read gives the picture as text, with one letter per pixel and
 * a newline after each row: # is black, . is white, and r, g and b are the colours below. Where
 * scaling, blending or fonts leave room for rounding, the tests look at single pixels or at the
 * bounds of the ink and allow a small tolerance. The tests share no state, so their order does not
 * matter.
 */
#include "platform/window/drawing/dc.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "tests/platform/window/canvas.h"

namespace {

constexpr COLORREF red = RGB(255, 0, 0);
constexpr COLORREF green = RGB(0, 255, 0);
constexpr COLORREF blue = RGB(0, 0, 255);

// The expected text in pixels also sets the size of the canvas that draw is given, so its rows
// must have equal lengths and each must end with a newline.
struct DrawingCase {
    const char* name;
    std::function<void(Canvas&)> draw;
    const char* pixels;
};

TEST(DeviceContext, SetsExactPixels) {
    CPen redPen(PS_SOLID, 1, red);
    CPen dotted(PS_DOT, 1, RGB(0, 0, 0));
    CBrush greenBrush(green);
    const DrawingCase cases[] = {
        {"a line leaves its last pixel out, in each direction",
         [&](Canvas& dc) {
             // The first line paints x = 1 to 3 of row 0. The pixel at (4, 0) comes from the
             // second line, which starts there, and (4, 2) stays white because that line ends on
             // it. Going left, the third one paints x = 3, 2, 1 and leaves out 0.
             dc.SelectObject(&redPen);
             dc.MoveTo(1, 0);
             dc.LineTo(4, 0);
             dc.LineTo(4, 2);
             dc.MoveTo(3, 2);
             dc.LineTo(0, 2);
         },
         ".rrrr.\n"
         "....r.\n"
         ".rrr..\n"},
        {"a dotted pen",
         [&](Canvas& dc) {
             // Dots are three pixels on and three off, so eight pixels hold one dot, one gap and
             // two pixels of the next dot.
             dc.SelectObject(&dotted);
             dc.MoveTo(0, 0);
             dc.LineTo(8, 0);
         },
         "###...##\n"},
        {"the frame of what is dragged takes the former one away",
         [&](Canvas& dc) {
             // The frame is dithered: of its pixels, those with an even x + y turn black. In the
             // middle row that spares x = 2 and takes x = 5. Both frames cover (2, 0) and (4, 0),
             // which must still be black at the end, while the rest of the former frame turns
             // white again.
             const CRect former(0, 0, 5, 3);
             dc.DrawDragRect(former, CSize(1, 1));
             dc.DrawDragRect(CRect(2, 0, 6, 3), CSize(1, 1), &former, CSize(1, 1));
         },
         "..#.#.\n"
         ".....#\n"
         "..#.#.\n"},
        {"frames and three-dimensional edges",
         [&](Canvas& dc) {
             // Both shapes are one pixel thick. In the three-dimensional edge the second colour
             // owns the two corners where the colours meet, upper right and lower left.
             dc.FrameRect(CRect(0, 0, 4, 4), &greenBrush);
             dc.Draw3dRect(CRect(4, 0, 8, 4), red, blue);
         },
         "ggggrrrb\n"
         "g..gr..b\n"
         "g..gr..b\n"
         "ggggbbbb\n"},
        {"the origin moves everything, also the clipping",
         [&](Canvas& dc) {
             // With the origin at (2, 1) the clip rectangle covers x = 2 to 4 and y = 1 to 2 of
             // the canvas, and the excluded pixel is (3, 1). The fill is far larger than the
             // canvas, so the clipping alone shapes the result.
             dc.SetViewportOrg(2, 1);
             dc.IntersectClipRect(CRect(0, 0, 3, 2));
             dc.ExcludeClipRect(CRect(1, 0, 2, 1));
             dc.FillSolidRect(CRect(-10, -10, 10, 10), red);
         },
         "......\n"
         "..r.r.\n"
         "..rrr.\n"
         "......\n"},
        {"a saved state comes back",
         [&](Canvas& dc) {
             // Origin, pen and clipping all change after the save, and each would show if it
             // stayed: the line would start at x = 3, be red, or be cut to one pixel.
             const int saved = dc.SaveDC();
             dc.SetViewportOrg(3, 0);
             dc.SelectObject(&redPen);
             dc.IntersectClipRect(CRect(0, 0, 1, 1));
             dc.RestoreDC(saved);
             dc.MoveTo(0, 0);
             dc.LineTo(2, 0);
         },
         "##..\n"},
    };
    for (const DrawingCase& test : cases) {
        const std::string expected = test.pixels;
        // Every row takes width + 1 characters with its newline. For the first case the width is 6
        // and the text has 21 characters, which gives 21 / 7 = 3 rows.
        const int width = static_cast<int>(expected.find('\n'));
        Canvas dc(width, static_cast<int>(expected.size()) / (width + 1));
        test.draw(dc);
        EXPECT_EQ(dc.Read(), expected) << test.name;
    }
}

TEST(DeviceContext, CopiesWithRasterOperations) {
    // Source and destination meet in all four ways: black and white of each.
    const struct {
        RasterOperation operation;
        const char* pixels;
    } cases[] = {
        {SRCCOPY, "#.#."},    {SRCAND, "###."},    {SRCPAINT, "#..."},  {SRCINVERT, "#..#"},
        {NOTSRCCOPY, ".#.#"}, {DSna, "##.#"},      {SRCERASE, "#.##"},  {NOTSRCERASE, ".###"},
        {BLACKNESS, "####"},  {WHITENESS, "...."}, {DSTINVERT, "..##"}, {MERGEPAINT, ".#.."},
    };
    for (const auto& test : cases) {
        Canvas source(4, 1), to(4, 1);
        // The source becomes "#.#." and the destination "##..", so the four columns are black on
        // black, white on black, black on white and white on white. DSna, for example, keeps the
        // destination where the source is black: only the third column is white in both respects,
        // hence "##.#". Both canvases are made anew for each operation, because the blit
        // overwrites the destination.
        source.FillSolidRect(CRect(0, 0, 1, 1), 0);
        source.FillSolidRect(CRect(2, 0, 3, 1), 0);
        to.FillSolidRect(CRect(0, 0, 2, 1), 0);
        EXPECT_TRUE(to.BitBlt(0, 0, 4, 1, &source, 0, 0, test.operation));
        EXPECT_EQ(to.Read(), std::string(test.pixels) + "\n") << std::hex << test.operation;
    }
    Canvas dc(1, 1);
    EXPECT_FALSE(dc.BitBlt(0, 0, 1, 1, &dc, 0, 0, 0x00AC0744))
        << "an operation that is not supported says so";
}

TEST(DeviceContext, DrawsPartsOfPixelBlocksInAllDepthsAndRowOrders) {
    // red, green
    // blue, white
    struct Block {
        BITMAPINFO info = {};
        RGBQUAD moreColours[255] = {};
        std::vector<std::uint8_t> rows[2];
    };
    const auto makeBlock = [](int bits) {
        Block block;
        block.info.bmiHeader.biWidth = 2;
        // A negative height means that the upper row comes first in memory. Callers that want the
        // lower row first change the sign.
        block.info.bmiHeader.biHeight = -2;
        block.info.bmiHeader.biBitCount = static_cast<std::uint16_t>(bits);
        RGBQUAD* colours = block.info.bmiColors;
        // An RGBQUAD holds blue, green, red and an unused byte, so {0, 0, 255, 0} is red.
        const RGBQUAD table[] = {{0, 0, 255, 0}, {0, 255, 0, 0}, {255, 0, 0, 0}, {255, 255, 255, 0}};
        std::copy(std::begin(table), std::end(table), colours);
        switch (bits) {
            case 32:
                // The pixels have the byte order of the colour table. The 9 in the fourth byte of
                // the lower row must have no effect on the colours.
                block.rows[0] = {0, 0, 255, 0, 0, 255, 0, 0},
                block.rows[1] = {255, 0, 0, 9, 255, 255, 255, 9};
                break;
            case 24:
                // Two pixels take six bytes, and two more fill the row up to a multiple of four,
                // as pixel blocks require.
                block.rows[0] = {0, 0, 255, 0, 255, 0, 0, 0},
                block.rows[1] = {255, 0, 0, 255, 255, 255, 0, 0};
                break;
            case 16:
                // Each pixel is a little-endian word with five bits per colour: 0x7C00 is red,
                // 0x03E0 green, 0x001F blue and 0x7FFF white.
                block.rows[0] = {0x00, 0x7C, 0xE0, 0x03}, block.rows[1] = {0x1F, 0x00, 0xFF, 0x7F};
                break;
            case 8:
                // From here on the pixels are indices into the colour table, again with rows
                // padded to four bytes.
                block.rows[0] = {0, 1, 0, 0}, block.rows[1] = {2, 3, 0, 0};
                break;
            case 4:
                // The high half of a byte is the left pixel: 0x01 is entry 0, then entry 1.
                block.rows[0] = {0x01, 0, 0, 0}, block.rows[1] = {0x23, 0, 0, 0};
                break;
            // Other depths get the header and the colour table but no pixels; the one-bit case
            // below brings its own row.
            default:
                break;
        }
        return block;
    };
    for (const int bits : {32, 24, 16, 8, 4}) {
        for (const bool bottomUp : {false, true}) {
            Block block = makeBlock(bits);
            if (bottomUp) block.info.bmiHeader.biHeight = 2;
            // As an index, bottomUp picks the row that comes first in memory: rows[1], the lower
            // one, if it is true.
            std::vector<std::uint8_t> pixels = block.rows[bottomUp];
            pixels.insert(pixels.end(), block.rows[!bottomUp].begin(), block.rows[!bottomUp].end());
            Canvas dc(4, 4);
            // The result counts rows of the source, so it is 2 although four rows are painted.
            EXPECT_EQ(dc.StretchDIBits(0, 0, 4, 4, 0, 0, 2, 2, pixels.data(), &block.info), 2);
            EXPECT_EQ(dc.Read(), "rrgg\nrrgg\nbb..\nbb..\n") << bits << " bits, bottom-up " << bottomUp;
            // The source counts from the picture's lower edge in both orders.
            dc.StretchDIBits(0, 0, 4, 4, 0, 1, 2, 1, pixels.data(), &block.info);
            // Row 1 from below is the upper row, red and green, which now fills the whole canvas.
            EXPECT_EQ(dc.Read(), "rrgg\nrrgg\nrrgg\nrrgg\n") << bits << " bits, bottom-up " << bottomUp;
        }
    }
    Block mask = makeBlock(1);
    mask.info.bmiHeader.biHeight = -1;
    // The highest bit is the leftmost pixel: 0x40 is 01000000 in binary, so entry 0 (red) is
    // followed by entry 1 (green).
    const std::uint8_t maskRow[] = {0x40, 0, 0, 0};
    Canvas twoColours(2, 1);
    twoColours.StretchDIBits(0, 0, 2, 1, 0, 0, 2, 1, maskRow, &mask.info);
    EXPECT_EQ(twoColours.Read(), "rg\n");

    // What was drawn comes out again in both orders.
    for (const int height : {2, -2}) {
        Canvas picture(2, 2);
        BITMAPINFO info = makeBlock(32).info;
        info.bmiHeader.biHeight = height;
        std::vector<std::uint32_t> pixels(4);
        picture.FillSolidRect(CRect(0, 0, 1, 1), red);
        EXPECT_EQ(picture.m_bitmap.GetDIBits(info.bmiHeader, pixels.data()), 2);
        // The red pixel is at the upper left. With the lower row first, the upper row starts at
        // index 2 of the four pixels, otherwise at 0. The mask drops the fourth byte, which
        // carries no colour.
        EXPECT_EQ(pixels[height > 0 ? 2 : 0] & 0xFFFFFF, 0xFF0000u);
        // Painting over everything makes sure that the red pixel seen below comes from the pixels
        // read out before.
        picture.FillSolidRect(CRect(0, 0, 2, 2), green);
        picture.StretchDIBits(0, 0, 2, 2, 0, 0, 2, 2, pixels.data(), &info);
        EXPECT_EQ(picture.Read(), "r.\n..\n");
    }
    Canvas dc(2, 2);
    Block odd = makeBlock(32);
    // No pixel format has seven bits. The refusal is -1, which cannot be mistaken for a count of
    // rows.
    odd.info.bmiHeader.biBitCount = 7;
    EXPECT_EQ(dc.StretchDIBits(0, 0, 2, 2, 0, 0, 2, 2, odd.rows[0].data(), &odd.info), -1);
}

TEST(DeviceContext, ShrinksAPictureToTheMeansOfWhatItsPixelsCover) {
    // Nine pixels become six: each covers one and a half. Down the picture, five rows become two.
    constexpr int width = 9, height = 5;
    constexpr int levels[width] = {0, 90, 240, 30, 30, 30, 255, 0, 150};
    // Pixel 0 covers level 0 and half of 90: (0 + 45) / 1.5 = 30. Pixel 1 covers the other half
    // and 240: (45 + 240) / 1.5 = 190.
    constexpr int means[] = {30, 190, 30, 30, 170, 100};
    std::vector<std::uint32_t> pixels;
    for (int y = 0; y < height; ++y) {
        // Red varies with the column alone and green with the row alone, so that the two
        // directions can be checked apart. Blue is the same throughout and has to survive the
        // averaging exactly.
        for (const int level : levels)
            pixels.push_back(level << 16 | (y < 2 ? 200u : 50u) << 8 | 7);
    }
    BITMAPINFO info;
    info.bmiHeader = {.biWidth = width, .biHeight = -height, .biBitCount = 32};
    Canvas whole(6, 2), part(6, 2);
    whole.StretchDIBits(0, 0, 6, 2, 0, 0, width, height, pixels.data(), &info);
    // Clipping must not shift what a pixel averages: inside the clip rectangle, part has to match
    // whole exactly.
    part.IntersectClipRect(CRect(2, 1, 6, 2));
    part.StretchDIBits(0, 0, 6, 2, 0, 0, width, height, pixels.data(), &info);
    for (int x = 0; x < 6; ++x) {
        for (int y = 0; y < 2; ++y) {
            const COLORREF colour = whole.GetPixel({x, y});
            EXPECT_NEAR(GetRValue(colour), means[x], 3) << x;
            // The upper row covers two and a half source rows: (200 + 200 + 25) / 2.5 = 170. The
            // lower one covers rows of 50 only.
            EXPECT_NEAR(GetGValue(colour), y == 0 ? 170 : 50, 3) << y;
            EXPECT_EQ(GetBValue(colour), 7);
            if (x >= 2 && y == 1) {
                EXPECT_EQ(part.GetPixel({x, y}), colour) << x;
            }
        }
    }
}

TEST(DeviceContext, DrawsAroundATransparentColourAsAMaskDoes) {
    Canvas picture(3, 1, RGB(255, 0, 255));
    picture.FillSolidRect(CRect(1, 0, 2, 1), red);
    Canvas direct(3, 1, green);
    direct.DrawBitmap(CPoint(0, 0), &picture.m_bitmap, RGB(255, 0, 255));
    EXPECT_EQ(direct.Read(), "grg\n");

    // The same with a mask: white where the source has its background's colour.
    CDC maskDc;
    CBitmap mask;
    mask.CreateBitmap(3, 1, 1);
    maskDc.CreateCompatibleDC(&picture);
    maskDc.SelectObject(&mask);
    // Must come before the copy into the one-bit mask, since this colour decides which pixels turn
    // white there. The mask becomes ".#.".
    picture.SetBkColor(RGB(255, 0, 255));
    maskDc.BitBlt(0, 0, 3, 1, &picture, 0, 0, SRCCOPY);
    // Blackens the picture where the mask is white and leaves the red pixel, giving "#r#". The
    // exclusive-or at the end needs this black, because it leaves the destination unchanged.
    picture.BitBlt(0, 0, 3, 1, &maskDc, 0, 0, DSna);
    Canvas masked(3, 1, green);
    // Cuts a black hole in the green where the red pixel will go: "g#g". On black, the
    // exclusive-or then yields the source's own colour.
    masked.BitBlt(0, 0, 3, 1, &maskDc, 0, 0, SRCAND);
    masked.BitBlt(0, 0, 3, 1, &picture, 0, 0, SRCINVERT);
    EXPECT_EQ(masked.Read(), "grg\n");
}

TEST(DeviceContext, BlendsWithAlphaAndOpacity) {
    CBitmap picture;
    QImage pixels(2, 1, QImage::Format_ARGB32_Premultiplied);
    pixels.setPixelColor(0, 0, QColor(0, 0, 0, 255));
    pixels.setPixelColor(1, 0, QColor(0, 0, 0, 0));
    picture.SetPicture(pixels);
    CDC source;
    source.CreateCompatibleDC(nullptr);
    source.SelectObject(&picture);
    Canvas dc(2, 1);
    // The opacity multiplies with the alpha of each pixel. Opaque black at 128 of 255 leaves 127
    // of the white ground, and the transparent pixel changes nothing.
    dc.AlphaBlend(CRect(0, 0, 2, 1), &source, CRect(0, 0, 2, 1), 128);
    EXPECT_NEAR(GetRValue(dc.GetPixel(CPoint(0, 0))), 127, 1);
    EXPECT_EQ(dc.GetPixel(CPoint(1, 0)), RGB(255, 255, 255));
}

TEST(DeviceContext, PlacesTextByItsFlags) {
    Canvas dc(120, 60);
    CFont font;
    font.CreatePointFont(80, "Arial");
    dc.SelectObject(&font);
    // Clears the canvas, draws the text into the area from (10, 10) to (110, 50) and returns the
    // smallest rectangle around its dark pixels. The limit of 200 leaves out the faint edges of
    // smoothed letters.
    const auto inkBounds = [&](const char* text, std::uint32_t format) {
        dc.FillSolidRect(CRect(0, 0, 120, 60), RGB(255, 255, 255));
        CRect area(10, 10, 110, 50);
        dc.DrawText(text, &area, format);
        // Starts inside out, so that the first dark pixel sets all four sides. Without any ink it
        // would come back like this.
        CRect ink(1000, 1000, -1, -1);
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 120; ++x)
                if (GetGValue(dc.GetPixel(CPoint(x, y))) < 200)
                    ink = CRect(std::min(ink.left, x), std::min(ink.top, y), std::max(ink.right, x + 1),
                                std::max(ink.bottom, y + 1));
        return ink;
    };
    const CRect upperLeft = inkBounds("Text", DT_LEFT);
    EXPECT_NEAR(upperLeft.left, 10, 1);
    EXPECT_NEAR(upperLeft.top, 12, 2);
    EXPECT_NEAR(inkBounds("Text", DT_RIGHT).right, 110, 1);
    const CRect centred = inkBounds("Text", DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    EXPECT_NEAR(centred.CenterPoint().x, 60, 1);
    EXPECT_NEAR(centred.CenterPoint().y, 30, 2);
    // The line ends at 50, but "Text" has nothing below its baseline, so the ink stops a little
    // higher.
    EXPECT_NEAR(inkBounds("Text", DT_BOTTOM | DT_SINGLELINE).bottom, 47, 2);

    const char* longText = "A text that is much too long for one line of this width";
    EXPECT_GT(inkBounds(longText, DT_WORDBREAK).Height(), 25);
    const CRect shortened = inkBounds(longText, DT_SINGLELINE | DT_END_ELLIPSIS);
    EXPECT_LT(shortened.Height(), 14);
    EXPECT_LE(shortened.right, 110);

    // DT_CALCRECT resizes the rectangle to what the text needs, here from a single pixel, and the
    // height is returned as well.
    CRect needed(5, 5, 6, 6);
    const int height = dc.DrawText("Text", &needed, DT_CALCRECT);
    EXPECT_EQ(needed.Size(), dc.GetTextExtent("Text"));
    EXPECT_EQ(height, needed.Height());
    // Without DT_NOPREFIX the ampersand marks a mnemonic and is not drawn as a character; with it,
    // it is, which makes the text wider.
    EXPECT_LT(inkBounds("&T", DT_NOPREFIX).left, inkBounds("&T", DT_LEFT).left + 1);
    EXPECT_GT(inkBounds("&T", DT_NOPREFIX).Width(), inkBounds("&T", DT_LEFT).Width());
}

TEST(DeviceContext, UsesAllPixelsOfAFineScreen) {
    QImage screen(8, 4, QImage::Format_RGB32);
    // Two pixels per unit in each direction: the 8 by 4 pixels are 4 by 2 units to the contexts.
    screen.setDevicePixelRatio(2);
    CBitmap window;
    window.SetPicture(screen);
    CDC windowDc, memoryDc;
    windowDc.CreateCompatibleDC(nullptr);
    windowDc.SelectObject(&window);
    memoryDc.CreateCompatibleDC(&windowDc);
    CBitmap copy;
    copy.CreateCompatibleBitmap(&windowDc, 4, 2);
    EXPECT_EQ(copy.GetSize(), CSize(4, 2));
    EXPECT_EQ(copy.GetPicture()->width(), 8);
    memoryDc.SelectObject(&copy);
    memoryDc.FillSolidRect(CRect(0, 0, 4, 2), red);
    // A single pixel survives the next copy only if that copy works in pixels and not in whole
    // units.
    copy.GetPicture()->setPixelColor(3, 1, Qt::blue);  // half a unit
    windowDc.BitBlt(0, 0, 4, 2, &memoryDc, 0, 0, SRCCOPY);
    EXPECT_EQ(window.GetPicture()->copy(), copy.GetPicture()->copy());
    // Source and destination overlap by one unit. The source starts one unit, or two pixels,
    // further right, so the blue pixel moves from x = 3 to x = 1.
    windowDc.BitBlt(0, 0, 2, 1, &windowDc, 1, 0, SRCCOPY);
    EXPECT_EQ(window.GetPicture()->pixelColor(1, 1), QColor(Qt::blue)) << "a context copies inside itself";
}

TEST(DeviceContext, WorksWithoutAnythingToDrawOn) {
    // Without a bitmap, drawing fails and the clip box is empty, but text can still be measured.
    CDC none;
    EXPECT_FALSE(none);
    EXPECT_FALSE(none.LineTo(5, 5));
    EXPECT_GT(none.GetTextExtent("Hello World").cx, 30);
    CRect box;
    EXPECT_EQ(none.GetClipBox(&box), NULLREGION);
}

TEST(Region, CombinesExactlyAlsoOnWorkerThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([i] {
            CRgn a, b, result;
            // The two squares overlap in five by five pixels. Shifting them by i gives each thread
            // results of its own, so that state shared between threads would show.
            a.CreateRectRgn(i, 0, i + 10, 10);
            b.CreateRectRgn(i + 5, 5, i + 15, 15);
            CRect box;
            EXPECT_EQ(result.CombineRgn(&a, &b, RGN_OR), COMPLEXREGION);
            result.GetRgnBox(&box);
            EXPECT_EQ(box, CRect(i, 0, i + 15, 15));
            // The point is inside the bounding box but in neither square: a ends at x = i + 10,
            // and b begins at y = 5.
            EXPECT_FALSE(result.PtInRegion(CPoint(i + 12, 2)));
            EXPECT_EQ(result.CombineRgn(&a, &b, RGN_AND), SIMPLEREGION);
            EXPECT_EQ(result.CombineRgn(&a, &a, RGN_DIFF), NULLREGION);
            result.GetRgnBox(&box);
            EXPECT_EQ(box, CRect());
            result.CopyRgn(&a);
            EXPECT_TRUE(result.EqualRgn(&a));
            EXPECT_FALSE(result.EqualRgn(&b));
            EXPECT_EQ(result.CombineRgn(&result, nullptr, RGN_OR), REGION_ERROR);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

TEST(ImageList, CutsAStripAndMasksItsColour) {
    Canvas strip(4, 2, RGB(255, 0, 255));
    // The strip is ".rr." with magenta at the dots, so image 0 is red in its right column and
    // image 1 in its left.
    strip.FillSolidRect(CRect(1, 0, 3, 2), red);
    CImageList list;
    list.Create(2, 2);
    // Add returns the index of the first new image. Four columns make two images of width 2.
    EXPECT_EQ(list.Add(&strip.m_bitmap, RGB(255, 0, 255)), 0);
    EXPECT_EQ(list.GetImageCount(), 2);
    Canvas dc(4, 2);
    list.Draw(&dc, 0, CPoint(0, 0));
    list.Draw(&dc, 1, CPoint(2, 0));
    EXPECT_EQ(dc.Read(), ".rr.\n.rr.\n");
    EXPECT_FALSE(list.Draw(&dc, 2, CPoint()));
    EXPECT_TRUE(list.Remove(0));
    EXPECT_EQ(list.GetImageCount(), 1);
}

}  // namespace
