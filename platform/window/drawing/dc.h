// A device context draws on something: a window, a bitmap in memory, a printer's page. It has the current
// pen, brush, font, colours, clipping and origin. Messages and owner-draw records carry a pointer to it.
//
// CClientDC, CWindowDC and CPaintDC are in window_dc.h.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/base/string.h"
#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/drawing/icons.h"

class DrawingSurface;
class QRegion;

enum StockObject : int {
    WHITE_BRUSH = 0,
    LTGRAY_BRUSH = 1,
    GRAY_BRUSH = 2,
    DKGRAY_BRUSH = 3,
    BLACK_BRUSH = 4,
    NULL_BRUSH = 5,
    HOLLOW_BRUSH = 5,
    WHITE_PEN = 6,
    BLACK_PEN = 7,
    NULL_PEN = 8,
    SYSTEM_FONT = 13,
    DEFAULT_GUI_FONT = 17,
};

enum BackgroundMode : int { TRANSPARENT = 1, OPAQUE = 2 };

// How a pen or brush meets what is there.
enum DrawMode : int {
    R2_BLACK = 1,
    R2_NOTMERGEPEN = 2,
    R2_MASKNOTPEN = 3,
    R2_NOTCOPYPEN = 4,
    R2_MASKPENNOT = 5,
    R2_NOT = 6,
    R2_XORPEN = 7,
    R2_NOTMASKPEN = 8,
    R2_MASKPEN = 9,
    R2_NOTXORPEN = 10,
    R2_NOP = 11,
    R2_MERGENOTPEN = 12,
    R2_COPYPEN = 13,
    R2_MERGEPENNOT = 14,
    R2_MERGEPEN = 15,
    R2_WHITE = 16,
};

// How copied pixels meet what is there. The others of the 256 codes are not supported: such a call
// draws nothing and returns false.
enum RasterOperation : std::uint32_t {
    BLACKNESS = 0x00000042,
    NOTSRCERASE = 0x001100A6,
    DSna = 0x00220326,
    NOTSRCCOPY = 0x00330008,
    SRCERASE = 0x00440328,
    DSTINVERT = 0x00550009,
    PATINVERT = 0x005A0049,
    SRCINVERT = 0x00660046,
    SRCAND = 0x008800C6,
    MERGEPAINT = 0x00BB0226,
    SRCCOPY = 0x00CC0020,
    SRCPAINT = 0x00EE0086,
    PATCOPY = 0x00F00021,
    WHITENESS = 0x00FF0062,
};

enum TextFormat : std::uint32_t {
    DT_LEFT = 0x0,
    DT_TOP = 0x0,
    DT_CENTER = 0x1,
    DT_RIGHT = 0x2,
    DT_VCENTER = 0x4,
    DT_BOTTOM = 0x8,
    DT_WORDBREAK = 0x10,
    DT_SINGLELINE = 0x20,
    DT_EXPANDTABS = 0x40,
    DT_NOCLIP = 0x100,
    DT_CALCRECT = 0x400,
    DT_NOPREFIX = 0x800,
    DT_PATH_ELLIPSIS = 0x4000,
    DT_END_ELLIPSIS = 0x8000,
    DT_WORD_ELLIPSIS = 0x40000,
    DT_HIDEPREFIX = 0x100000,
};

enum EdgeStyle : std::uint32_t {
    BDR_RAISEDOUTER = 0x1,
    BDR_SUNKENOUTER = 0x2,
    BDR_RAISEDINNER = 0x4,
    BDR_SUNKENINNER = 0x8,
    EDGE_RAISED = BDR_RAISEDOUTER | BDR_RAISEDINNER,
    EDGE_SUNKEN = BDR_SUNKENOUTER | BDR_SUNKENINNER,
    EDGE_ETCHED = BDR_SUNKENOUTER | BDR_RAISEDINNER,
    EDGE_BUMP = BDR_RAISEDOUTER | BDR_SUNKENINNER,
};
enum EdgeSides : std::uint32_t {
    BF_LEFT = 0x1,
    BF_TOP = 0x2,
    BF_RIGHT = 0x4,
    BF_BOTTOM = 0x8,
    BF_RECT = 0xF,
    BF_MIDDLE = 0x800,
};

enum DeviceCapability : int {
    HORZSIZE = 4,
    VERTSIZE = 6,
    HORZRES = 8,
    VERTRES = 10,
    BITSPIXEL = 12,
    PLANES = 14,
    RASTERCAPS = 38,
    LOGPIXELSX = 88,
    LOGPIXELSY = 90,
};

struct TEXTMETRIC {
    int tmHeight = 0;
    int tmAscent = 0;
    int tmDescent = 0;
    int tmExternalLeading = 0;
    int tmAveCharWidth = 0;
    int tmMaxCharWidth = 0;
    int tmWeight = 0;
};

// Sets a part of a photograph off from the rest while it is drawn.
struct CropMask {
    CRect kept;  // in pixels of the bitmap, from its top left corner
    // The rest takes this colour; with CLR_NONE it is darkened to brightness / 255.
    COLORREF colour = CLR_NONE;
    std::uint8_t brightness = 0;
};

class CDC {
public:
    CDC();
    virtual ~CDC();
    CDC(const CDC&) = delete;
    CDC& operator=(const CDC&) = delete;

    // A context in memory; it draws once a bitmap is selected into it.
    bool CreateCompatibleDC(const CDC* like);
    // False before a context is made, and for one whose window is gone.
    explicit operator bool() const;

    // Each returns what was selected before.
    CPen* SelectObject(CPen* pen);
    CBrush* SelectObject(CBrush* brush);
    CFont* SelectObject(CFont* font);
    CBitmap* SelectObject(CBitmap* bitmap);
    void SelectStockObject(int stockObject);
    CFont* GetCurrentFont() const;
    CBitmap* GetCurrentBitmap() const;

    int SaveDC();
    // The number that SaveDC gave, or -1 for the last one.
    bool RestoreDC(int saved);

    COLORREF SetTextColor(COLORREF colour);
    COLORREF SetBkColor(COLORREF colour);
    int SetBkMode(int mode);
    COLORREF GetTextColor() const;
    COLORREF GetBkColor() const;

    // Where the logical point (0, 0) lies on the device.
    CPoint SetViewportOrg(CPoint origin);
    CPoint SetViewportOrg(int x, int y) { return SetViewportOrg(CPoint(x, y)); }
    CPoint GetViewportOrg() const;
    void DPtoLP(CRect* rect) const;

    // Regions count in device units, rectangles in logical ones. A null region means no clipping.
    int SelectClipRgn(const CRgn* region, int mode = RGN_COPY);
    int IntersectClipRect(const CRect& rect);
    int ExcludeClipRect(const CRect& rect);
    int GetClipBox(CRect* box) const;
    // 1 and the region that the program selected; 0 when it selected none, -1 on failure.
    int GetClipRgn(CRgn* region) const;
    bool PtVisible(CPoint point) const;
    bool RectVisible(const CRect& rect) const;

    int GetDeviceCaps(int capability) const;
    bool IsPrinting() const;
    // See CWnd::UseScreenPixels.
    double GetPixelScale() const;

    // Lines are drawn up to their last point, without it.
    CPoint MoveTo(CPoint point);
    CPoint MoveTo(int x, int y) { return MoveTo(CPoint(x, y)); }
    bool LineTo(CPoint point);
    bool LineTo(int x, int y) { return LineTo(CPoint(x, y)); }
    bool Polyline(std::span<const CPoint> points);
    bool Polyline(const CPoint* points, int count) {
        return Polyline({points, static_cast<std::size_t>(count)});
    }

    void FillRect(const CRect& rect, const CBrush* brush);
    void FillSolidRect(const CRect& rect, COLORREF colour);
    void FrameRect(const CRect& rect, const CBrush* brush);
    void Draw3dRect(const CRect& rect, COLORREF topLeft, COLORREF bottomRight);
    bool DrawEdge(const CRect& rect, std::uint32_t edge, std::uint32_t sides);
    // Drawn twice, it is gone again.
    void DrawFocusRect(const CRect& rect);
    // The frame of something that is being dragged; takes the former one away. An empty rectangle draws none.
    void DrawDragRect(const CRect& rect, CSize border, const CRect* former = nullptr,
                      CSize formerBorder = {});
    bool FillRgn(const CRgn* region, const CBrush* brush);
    bool FrameRgn(const CRgn* region, const CBrush* brush, int width, int height);

    COLORREF GetPixel(CPoint point) const;

    bool PatBlt(int x, int y, int width, int height, std::uint32_t operation);
    bool BitBlt(int x, int y, int width, int height, const CDC* source, int sourceX, int sourceY,
                std::uint32_t operation);
    // Takes the nearest pixel.
    bool StretchBlt(const CRect& to, const CDC* source, const CRect& from, std::uint32_t operation);
    // With the source's own alpha channel, where it has one, times opacity / 255.
    bool AlphaBlend(const CRect& to, const CDC* source, const CRect& from, int opacity);
    bool DrawBitmap(CPoint at, const CBitmap* bitmap, COLORREF transparent = CLR_NONE);

    // Draws part of a block of pixels, nearest neighbour. `sourceY` counts up from the picture's lower edge,
    // in whichever order its rows come. Returns the number of rows drawn, or -1.
    int StretchDIBits(int x, int y, int width, int height, int sourceX, int sourceY, int sourceWidth,
                      int sourceHeight, const void* bits, const BITMAPINFO* header,
                      std::uint32_t operation = SRCCOPY, const CropMask* mask = nullptr);

    // The icon's own size when none is given.
    bool DrawIcon(CPoint at, HICON icon, CSize size = CSize());
    bool DrawIcon(int x, int y, HICON icon) { return DrawIcon(CPoint(x, y), icon); }

    // "&" underlines the next letter unless DT_NOPREFIX is set. Returns the text's height; with
    // DT_CALCRECT it only sets the rectangle to what the text needs.
    int DrawText(const char* text, CRect* rect, std::uint32_t format);
    int DrawText(const CString& text, CRect* rect, std::uint32_t format) {
        return DrawText(text.String().c_str(), rect, format);
    }
    bool TextOut(int x, int y, const char* text);
    CSize GetTextExtent(const char* text) const;
    CSize GetTextExtent(const char* text, int length) const;

protected:
    // Windows hand in their picture, and while they paint, the region that may change (device units).
    void SetSurface(std::shared_ptr<DrawingSurface> surface);
    void SetLimit(const QRegion& region);

private:
    void InvertDottedFrame(const CRect& rect, CSize border);

    friend class CBitmap;
    struct State;
    std::unique_ptr<State> m_state;
};

CPen* GetStockPen(int stockObject);
CBrush* GetStockBrush(int stockObject);
CFont* GetStockFont(int stockObject);
