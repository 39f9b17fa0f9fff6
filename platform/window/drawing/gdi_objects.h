// What a device context draws with: pens, brushes, fonts, bitmaps, and regions. They are values with an
// owner like any other; a device context keeps using what was selected into it, also when the object that
// it came from is gone. Regions may be used on any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/window/drawing/colours.h"
#include "platform/window/geometry.h"

class CDC;
class QFont;
class QImage;
class QRegion;

enum PenStyle : int {
    PS_SOLID = 0,
    PS_DASH = 1,
    PS_DOT = 2,
    PS_DASHDOT = 3,
    PS_NULL = 5,
    PS_INSIDEFRAME = 6
};

class CPen {
public:
    CPen() = default;
    CPen(int style, int width, COLORREF colour) { CreatePen(style, width, colour); }
    bool CreatePen(int style, int width, COLORREF colour);

    int GetStyle() const { return m_style; }
    int GetWidth() const { return m_width; }
    COLORREF GetColour() const { return m_colour; }

private:
    int m_style = PS_NULL;
    int m_width = 0;
    COLORREF m_colour = 0;
};

class CBrush {
public:
    CBrush() = default;
    explicit CBrush(COLORREF colour) { CreateSolidBrush(colour); }
    bool CreateSolidBrush(COLORREF colour);

    bool IsHollow() const { return m_hollow; }
    COLORREF GetColour() const { return m_colour; }

private:
    bool m_hollow = true;
    COLORREF m_colour = 0;
};

enum FontWeight : int { FW_DONTCARE = 0, FW_NORMAL = 400, FW_MEDIUM = 500, FW_SEMIBOLD = 600, FW_BOLD = 700 };

// What a font is made from. A negative height is that of the letters, a positive one that of the line.
struct LOGFONT {
    int lfHeight = 0;
    int lfWeight = FW_NORMAL;
    bool lfItalic = false;
    bool lfUnderline = false;
    bool lfStrikeOut = false;
    std::string lfFaceName;
};

class CFont {
public:
    bool CreateFontIndirect(const LOGFONT& description);
    // Counts 96 pixels to the inch, or as many as the given device context has.
    bool CreatePointFont(int tenthsOfPoint, const char* faceName, const CDC* device = nullptr);
    bool GetLogFont(LOGFONT* description) const;
    explicit operator bool() const { return m_description != nullptr; }

    QFont ToQFont() const;

private:
    std::shared_ptr<const LOGFONT> m_description;
};

// The header of a block of pixels. A positive height means that the last row comes first.
struct BITMAPINFOHEADER {
    std::uint32_t biSize = 40;
    std::int32_t biWidth = 0;
    std::int32_t biHeight = 0;
    std::uint16_t biPlanes = 1;
    std::uint16_t biBitCount = 0;
    std::uint32_t biCompression = 0;
    std::uint32_t biSizeImage = 0;
    std::int32_t biXPelsPerMeter = 0;
    std::int32_t biYPelsPerMeter = 0;
    std::uint32_t biClrUsed = 0;
    std::uint32_t biClrImportant = 0;
};
struct RGBQUAD {
    std::uint8_t rgbBlue = 0;
    std::uint8_t rgbGreen = 0;
    std::uint8_t rgbRed = 0;
    std::uint8_t rgbReserved = 0;
};
// With 8 bits or fewer for a pixel, the whole colour table follows the header in memory.
struct BITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    RGBQUAD bmiColors[1];
};
static_assert(sizeof(BITMAPINFO) == 44);

// A picture in memory, with an alpha channel where its file has one.
class CBitmap {
public:
    CBitmap();
    ~CBitmap();
    CBitmap(CBitmap&&) noexcept;
    CBitmap& operator=(CBitmap&&) noexcept;

    // One bit for a pixel makes a mask: what is copied into it becomes white where it has the source's
    // background colour, and black elsewhere.
    bool CreateBitmap(int width, int height, int bitsPerPixel);
    bool CreateCompatibleBitmap(const CDC* device, int width, int height);
    // Rows top-down, 4 bytes for a pixel (blue, green, red, unused); `bits` is valid as long as the bitmap.
    bool CreateDIBSection(int width, int height, void** bits);
    // Packed rows top-down; a pixel is grey (1 channel), RGB (3), or RGB with straight alpha (4).
    bool CreateFromSamples(CSize size, int channels, std::span<const std::uint8_t> samples);
    // Clockwise, by a multiple of 90 degrees.
    bool Rotate(int degrees);
    // Rows top-down, 4 bytes for a pixel; null before the bitmap is made.
    const std::uint8_t* GetBits() const;
    // Copies the pixels out, as the header describes them: 32 bits, either order of rows. Returns the number
    // of rows, or 0.
    int GetDIBits(const BITMAPINFOHEADER& header, void* bits) const;
    // From the resources, at the size that the picture was drawn for.
    bool LoadBitmap(int resourceId);
    bool LoadBitmap(const char* resourceName);
    void DeleteObject();

    explicit operator bool() const { return m_picture != nullptr; }
    CSize GetSize() const;

    // The pixels themselves; null before the bitmap is made.
    QImage* GetPicture() const { return m_picture.get(); }
    void SetPicture(const QImage& picture);

private:
    friend class CDC;
    std::shared_ptr<QImage> m_picture;
    int m_bitsPerPixel = 32;
};

enum RegionMode : int { RGN_AND = 1, RGN_OR = 2, RGN_XOR = 3, RGN_DIFF = 4, RGN_COPY = 5 };
enum RegionKind : int { REGION_ERROR = 0, NULLREGION = 1, SIMPLEREGION = 2, COMPLEXREGION = 3 };

class CRgn {
public:
    CRgn();
    ~CRgn();
    CRgn(CRgn&&) noexcept;
    CRgn& operator=(CRgn&&) noexcept;

    bool CreateRectRgn(int left, int top, int right, int bottom);
    bool CreateRectRgnIndirect(const CRect& rect);
    void SetRectRgn(const CRect& rect);
    // False before the region is made; an empty region is true.
    explicit operator bool() const { return m_region != nullptr; }

    // `a` and `b` may be this region. Makes this region when it does not exist yet.
    int CombineRgn(const CRgn* a, const CRgn* b, int mode);
    int CopyRgn(const CRgn* source);
    bool EqualRgn(const CRgn* other) const;
    int GetRgnBox(CRect* box) const;
    bool PtInRegion(CPoint point) const;

    const QRegion& ToQRegion() const;
    void SetQRegion(const QRegion& region);

private:
    std::unique_ptr<QRegion> m_region;
};
