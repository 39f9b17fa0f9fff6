// This test program runs on a screen of 150 %.
#include <gmock/gmock.h>

#include <QTest>
#include <numeric>

#include "platform/window/application.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/view.h"
#include "platform/window/native/native_window.h"
#include "tests/platform/window/event_loop.h"

namespace {

// Initialised before main runs, because Qt reads the factor when the application object is made.
[[maybe_unused]] const bool isScaled = qputenv("QT_SCALE_FACTOR", "1.5");

// Shows a bitmap in which each pixel holds its own place.
class PhotoView : public CScrollView {
public:
    static constexpr int kSize = 600;

    PhotoView() : m_pixels(kSize * kSize) {
        // The view is a member of the test fixture, so it must not delete itself when its window
        // is destroyed.
        m_bAutoDelete = false;
        // The column stands above bit 12 and the row below it, which works as 600 is less than
        // 4096. The pixel in column 37 of row 5 is 37 << 12 | 5 = 0x25005.
        for (std::uint32_t i = 0; i < m_pixels.size(); ++i)
            m_pixels[i] = i % kSize << 12 | i / kSize;
    }
    // Ends the window while the object is still a whole PhotoView.
    ~PhotoView() override { DestroyWindow(); }

    void OnDraw(CDC* dc) override {
        BITMAPINFO info;
        // The negative height says that the first row in memory is the top one.
        info.bmiHeader = {.biWidth = kSize, .biHeight = -kSize, .biBitCount = 32};
        dc->StretchDIBits(0, 0, kSize, kSize, 0, 0, kSize, kSize, m_pixels.data(), &info);
        m_textHeight = dc->GetTextExtent("Ag").cy;
    }
    void OnLButtonDown(UINT, CPoint point) override { m_clicked = point; }

    std::vector<std::uint32_t> m_pixels;
    CPoint m_clicked;
    int m_textHeight = 0;
};

class ScaledScreen : public testing::Test {
protected:
    void Show() {
        StartWindowSystem();
        ASSERT_TRUE(m_top.CreateEx(0, "Dialog", "", WS_POPUP | WS_VISIBLE, CRect(0, 0, 300, 300), nullptr));
        // Its corner lies between two pixels.
        ASSERT_TRUE(m_view.Create("", "", WS_CHILD | WS_VISIBLE, CRect(11, 7, 212, 158), &m_top, 1));
        m_view.SetScrollSizes(MM_TEXT, {PhotoView::kSize, PhotoView::kSize});
        // Lets the first drawing happen, which also sets m_textHeight.
        RunPending();
    }
    QImage Screen() { return NativeWindow::WidgetOf(&m_top)->grab().toImage(); }

    CWnd m_top;
    PhotoView m_view;
};

TEST_F(ScaledScreen, ShowsOneImagePixelOnEachScreenPixel) {
    m_view.UseScreenPixels();
    Show();
    const CRect client = m_view.GetClientRect();
    // The view's left and top edges, 16.5 and 10.5 screen pixels, count as 17 and 11, its right
    // and lower ones are 318 and 237. The client area is 19 smaller each way than the 301 by 226
    // between them.
    EXPECT_EQ(client.Size(), CSize(282, 207));
    m_view.ScrollToPosition({37, 5});
    RunPending();
    const QImage screen = Screen();
    const QPoint corner(17, 11);
    // Wrong pixels are counted, so that a shift gives one failure and not thousands. The expected
    // colour is the pixel's own place plus the scroll position, made opaque.
    int wrong = 0;
    for (int y = 0; y < client.bottom - 1; ++y)
        for (int x = 0; x < client.right - 1; ++x)
            wrong += screen.pixel(corner + QPoint(x, y)) !=
                     (0xFF000000 | static_cast<QRgb>((x + 37) << 12 | (y + 5)));
    EXPECT_EQ(wrong, 0);
    m_view.ScrollToPosition({9999, 9999});
    // A position past the end stops where the last image pixel meets the edge of the client area.
    EXPECT_EQ(m_view.GetScrollPosition(), CPoint(600 - 282, 600 - 207));
}

TEST_F(ScaledScreen, CountsTheMouseAndTextsInScreenPixelsToo) {
    Show();
    const int usualTextHeight = m_view.m_textHeight;
    // Switched on in a view that is already shown, which must be drawn again for the text to be
    // measured anew.
    m_view.UseScreenPixels();
    RunPending();
    EXPECT_NEAR(m_view.m_textHeight, usualTextHeight * 1.5, 2);
    QTest::mouseClick(NativeWindow::WidgetOf(&m_view), Qt::LeftButton, {}, {20, 30});
    // 20 and 30 units of Qt are 30 and 45 screen pixels.
    EXPECT_EQ(m_view.m_clicked, CPoint(30, 45));
    CPoint point = m_view.m_clicked;
    m_view.ClientToScreen(&point);
    m_top.ScreenToClient(&point);
    // The outer window still counts in Qt's units: (17 + 30) / 1.5 is 31.3 and (11 + 45) / 1.5 is
    // 37.3.
    EXPECT_EQ(point, CPoint(31, 37));
}

TEST_F(ScaledScreen, ScrollsAnOrdinaryViewWithoutTearing) {
    Show();
    // At 150 % a step of 1 or 3 ends on half a screen pixel, one of 2 or 4 on a whole one. Either
    // way the scrolled picture must equal a complete redraw.
    for (const CSize step : {CSize(1, 3), CSize(4, 2), CSize(3, 0), CSize(-2, -4)}) {
        m_view.OnScrollBy(step);
        RunPending();
        const QImage scrolled = Screen();
        m_view.RedrawWindow();
        EXPECT_TRUE(scrolled == Screen()) << step.cx << ", " << step.cy;
    }
}

TEST_F(ScaledScreen, ScrollsOnlyTheGivenRectangle) {
    m_view.UseScreenPixels();
    Show();
    const CRect part(10, 10, 60, 40);
    const CRect clip(0, 0, 50, 100);
    const CClientDC dc(&m_view);
    // Three pixels are kept from before: one that moves 5 to the right, one within `part` but
    // outside `clip`, and one below `part`. The last two must stay.
    const COLORREF moved = dc.GetPixel({20, 20});
    const COLORREF clipped = dc.GetPixel({52, 20});
    const COLORREF beside = dc.GetPixel({25, 45});
    m_view.ScrollWindow(5, 0, &part, &clip);
    EXPECT_EQ(dc.GetPixel({25, 20}), moved);
    EXPECT_EQ(dc.GetPixel({52, 20}), clipped);
    EXPECT_EQ(dc.GetPixel({25, 45}), beside);
    CRect invalid;
    m_view.GetUpdateRect(&invalid);
    // Only the strip that the movement left empty, 5 pixels wide, has to be drawn again.
    EXPECT_EQ(invalid, CRect(10, 10, 15, 40));
}

}  // namespace
