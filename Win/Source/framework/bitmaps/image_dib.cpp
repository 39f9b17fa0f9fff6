/*
 * Holds a picture of four bytes a pixel in one block of memory, with a header that describes it,
 * and converts, copies and stretches it onto a device context. Create and SetSize decide whether
 * the block can stay, and Reallocate replaces header and block together. CopyFrom resizes through
 * SetSize before it writes, because the conversions run over the whole picture. Draw and
 * DrawCropMask both pass their rectangles through ComputeRects before they stretch.
 */
#include "Win/Source/framework/bitmaps/image_dib.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/system/system_version.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/drawing/dc.h"

namespace {

constexpr std::uint8_t kFreshByte = 100;
constexpr int kBandBytes = 16384;

// Counted in 64 bits: 40000 by 40000 pixels need 6,400,000,000 bytes, which would wrap around in
// 32. With a height of 1 or a number of rows it also serves for offsets into the block.
std::uint64_t CountBytes(CSize size, int pixelBytes = CImageDIB::kPixelBytes) {
    return static_cast<std::uint64_t>(size.cx) * static_cast<std::uint64_t>(size.cy) *
           static_cast<std::uint64_t>(pixelBytes);
}

// The template's numbers say where blue, green, red and the fourth byte lie in a source pixel; -1 for none.
template <int kStep, int kBlue, int kGreen, int kRed, int kFourth>
void ConvertPixels(const std::uint8_t* from, std::span<std::uint8_t> pixels) {
    // The loop is bounded by the target alone, so the caller must have checked that the source is
    // long enough, as CopyFrom does.
    for (std::size_t place = 0; place < pixels.size(); place += CImageDIB::kPixelBytes, from += kStep) {
        pixels[place] = from[kBlue];
        pixels[place + 1] = from[kGreen];
        pixels[place + 2] = from[kRed];
        // Without a fourth byte in the source, the one in the target keeps its old value.
        if constexpr (kFourth >= 0) pixels[place + 3] = from[kFourth];
    }
}

std::string ToText(const CRect& rect) {
    return FormatStdString("%d, %d, %d, %d", rect.left, rect.top, rect.right, rect.bottom);
}

}  // namespace

CImageDIB::CImageDIB() {
    CString systemName;
    GetOSVersion(systemName, m_systemKind);
}

int CImageDIB::GetHeight() const {
    return std::abs(m_header.bmiHeader.biHeight);
}

// ---- Size

bool CImageDIB::Create(int width, int height, int bitCount) {
    // Also read by Reallocate, which logs only a real change of size.
    m_recreated = CSize(width, height) != GetSize();
    // At an unchanged size the block stays, with its pixels and bit count, only if it has no spare
    // bytes. A larger one left by SetSize is replaced, but OnSizeChanged is not called for that.
    if (!m_recreated && HasBits() && m_bits.GetSize() == GetTotalBytes()) return true;
    const bool made = Reallocate(width, height, bitCount);
    if (m_recreated) OnSizeChanged();
    return made;
}

bool CImageDIB::SetSize(int width, int height) {
    // Held until the return, and so during OnSizeChanged too.
    const CSingleLock lock(&m_mutex, true);
    if (width <= 0 || height <= 0) return false;
    m_recreated = CSize(width, height) != GetSize();
    if (!m_recreated && HasBits()) return true;
    const std::uint64_t needed = CountBytes({width, height});
    // A block of 800 by 600 has 1,920,000 bytes. For 400 by 300 only 480,000 are needed, so the
    // block stays and the header alone changes, unless spare memory is to be freed. The old pixels
    // are then not rearranged for the new width.
    if (m_bits.GetSize() < needed || (m_bits.GetSize() > needed && FreesSpareMemory()))
        Reallocate(width, height, 32);
    else
        SetHeaderSize(width, height);
    OnSizeChanged();
    return HasBits();
}

void CImageDIB::SetHeaderSize(int width, int height) {
    m_header.bmiHeader.biWidth = width;
    // A negative height means that the rows run from the top down. GetHeight takes the sign away
    // again, so sizes compare equal in both modes.
    m_header.bmiHeader.biHeight = GetDebugOptions()->multimediaStretchBuffering ? height : -height;
}

bool CImageDIB::Reallocate(int width, int height, int bitCount) {
    m_header = BITMAPINFO();
    m_header.bmiHeader.biBitCount = static_cast<std::uint16_t>(bitCount);
    // A negative size becomes 0 here; CountBytes would turn it into a huge unsigned number.
    SetHeaderSize(std::max(width, 0), std::max(height, 0));
    // Freed before the new block is requested, so that the two never need memory together. The old
    // pixels are lost even if the allocation fails.
    m_bits.Free();
    const std::uint64_t bytes = CountBytes(GetSize());
    // Allocate is given a 32-bit count; a larger picture gets no block, and the result is false.
    if (bytes <= std::numeric_limits<std::uint32_t>::max())
        m_bits.Allocate(static_cast<std::uint32_t>(bytes));
    if (!HasBits()) ShowDebugMessage("CImageDIB::Create failed!!");
    FillBits(kFreshByte);
    if (m_recreated)
        DebugLog(kDebugLogPreview, "CImageDIB::Created bitmap width:%d height:%d Success:%d", width, height,
                 HasBits());
    return HasBits();
}

bool CImageDIB::FreesSpareMemory() const {
    const DebugOptions& options = *GetDebugOptions();
    const bool isModern = m_systemKind == kSystemWindowsNT || m_systemKind == kSystemWindows2000 ||
                          m_systemKind == kSystemWindowsXP || m_systemKind == kSystemServer2003 ||
                          m_systemKind == kSystemWindowsVista;
    return options.dynamicBufferAllocation || options.SimulateWin98SE || !isModern;
}

// ---- Pixels

void CImageDIB::FillBits(std::uint8_t value) {
    std::fill_n(GetBits(), m_bits.GetSize(), value);
}

void CImageDIB::ToGrey() {
    const std::span<std::uint8_t> pixels = GetPixels();
    for (std::size_t place = 0; place < pixels.size(); place += kPixelBytes) {
        std::uint8_t* pixel = &pixels[place];
        // In whole numbers, so that a grey pixel keeps its level.
        const int grey = (721 * pixel[0] + 7154 * pixel[1] + 2125 * pixel[2]) / 10000;
        // The weights add up to 10000, so the result never exceeds 255: pure green of 255 gives
        // 182. The fourth byte is left alone.
        std::fill_n(pixel, 3, static_cast<std::uint8_t>(grey));
    }
}

bool CImageDIB::MirrorHorizontal() {
    const std::span<std::uint8_t> pixels = GetPixels();
    for (std::size_t row = 0; row < pixels.size(); row += GetRowBytes()) {
        std::uint8_t* left = &pixels[row];
        // The two pointers meet in the middle: of five pixels, 0 and 4 change places, then 1 and
        // 3, and 2 stays. The fourth bytes do not move.
        for (std::uint8_t* right = left + GetRowBytes() - kPixelBytes; left < right;
             left += kPixelBytes, right -= kPixelBytes)
            std::swap_ranges(left, left + 3, right);
    }
    return HasBits();
}

bool CImageDIB::CopyTo(CImageDIB& other) const {
    // Once the other picture has this size, CopyFrom takes its shortcut and moves the block in one
    // piece.
    return HasBits() && other.SetSize(GetWidth(), GetHeight()) &&
           other.CopyFrom(GetPixels(), PixelOrder::BlueGreenRedUnused, GetRect());
}

bool CImageDIB::CopyFrom(std::span<const std::uint8_t> source, PixelOrder order, const CRect& rect) {
    if (rect.IsRectEmpty() || !HasBits()) return false;
    // A source of 100 by 100 pixels must have 30,000 bytes in three-byte order, and 40,000 in the
    // others.
    if (source.size() < CountBytes(rect.Size(), order == PixelOrder::RedGreenBlue ? 3 : kPixelBytes))
        return false;
    const bool isWholeBlock = rect.Size() == GetSize() && order == PixelOrder::BlueGreenRedUnused;
    // This may free the block, so a source that needs a change of size must not lie in it.
    if (!isWholeBlock && !SetSize(rect.Width(), rect.Height())) return false;
    switch (order) {
        case PixelOrder::BlueGreenRedUnused:
            // Unlike memcpy, memmove allows the source to overlap this block.
            std::memmove(GetBits(), source.data(), GetTotalBytes());
            return true;
        case PixelOrder::UnusedRedGreenBlue:
            ConvertPixels<4, 3, 2, 1, 0>(source.data(), GetPixels());
            return true;
        case PixelOrder::RedGreenBlue:
            ConvertPixels<3, 2, 1, 0, -1>(source.data(), GetPixels());
            return true;
        case PixelOrder::RedGreenBlueUnused:
            ConvertPixels<4, 2, 1, 0, 3>(source.data(), GetPixels());
            return true;
    }
    return false;
}

bool CImageDIB::CopyRectTo(std::span<std::uint8_t> buffer, const CRect& rect) const {
    // The intersection equals the rectangle only if no part of it lies outside the picture.
    if (!HasBits() || rect.IsRectEmpty() || (rect & GetRect()) != rect ||
        buffer.size() < CountBytes(rect.Size()))
        return false;
    const std::size_t rowBytes = CountBytes({rect.Width(), 1});
    // Whole rows above, then the pixels to the left: in a picture 100 wide, top 2 and left 10 give
    // 800 + 40 bytes.
    const std::uint8_t* from = GetBits() + CountBytes({GetWidth(), rect.top}) + CountBytes({rect.left, 1});
    for (std::size_t row = 0; row < static_cast<std::size_t>(rect.Height()); ++row)
        std::memcpy(&buffer[row * rowBytes], from + row * GetRowBytes(), rowBytes);
    return true;
}

// ---- Drawing

CImageDIB::StretchRects CImageDIB::ComputeRects(const CRect& destination, const CRect& source) const {
    // With the same rectangle on both sides nothing is scaled.
    if (!GetDebugOptions()->allowStretching) return {destination, destination};
    const CSize size(std::min(source.Width(), GetWidth()), std::min(source.Height(), GetHeight()));
    // The top is counted from the lower edge of the picture: at a height of 100, a source from 10
    // to 30 starts at 70. The size is cut to that of the picture.
    return {destination, CRect(CPoint(source.left, GetHeight() - source.bottom), size)};
}

int CImageDIB::Stretch(CDC& dc, const StretchRects& rects, const CropMask* mask) const {
    const auto& [to, from] = rects;
    return dc.StretchDIBits(to.left, to.top, to.Width(), to.Height(), from.left, from.top, from.Width(),
                            from.Height(), GetBits(), &m_header, SRCCOPY, mask);
}

// For diagnosis: bands from the start of the block, of the same height on both sides.
int CImageDIB::DrawInBands(CDC& dc, const StretchRects& rects) const {
    const auto& [to, from] = rects;
    if (to.IsRectEmpty() || from.IsRectEmpty()) return 0;
    // At a width of 512 a band has 16384 / 4 / 512 = 8 rows. Above 4096 the division gives 0, and
    // the band is one row.
    const int bandHeight = std::max(kBandBytes / kPixelBytes / std::max(from.Width(), to.Width()), 1);
    BITMAPINFO band = m_header;
    band.bmiHeader.biWidth = from.Width();
    int rowsDrawn = 0;
    for (int row = 0; row < to.Height() && rowsDrawn != kDrawFailed; row += bandHeight) {
        const int height = std::min(bandHeight, to.Height() - row);
        // A band that would read past the end of the block ends the drawing.
        if (CountBytes({from.Width(), row + height}) > m_bits.GetSize()) break;
        // Each band is described as a small top-down picture of its own, whatever the sign in
        // m_header.
        band.bmiHeader.biHeight = -height;
        rowsDrawn = dc.StretchDIBits(to.left, to.top + row, to.Width(), height, 0, 0, from.Width(), height,
                                     GetBits() + CountBytes({from.Width(), row}), &band);
    }
    // The result of the last band drawn, not a sum.
    return rowsDrawn;
}

int CImageDIB::Draw(CDC* dc, const CRect& destination, const CRect& source) {
    if (!dc || !HasBits()) return kDrawFailed;
    const DebugOptions& options = *GetDebugOptions();
    const StretchRects rects = ComputeRects(destination, source);
    // With the multimedia option the whole picture would be drawn over the bands.
    if (options.smallStretchBuffers && !options.multimediaStretchBuffering) return DrawInBands(*dc, rects);
    return Stretch(*dc, rects, nullptr);
}

void CImageDIB::SetScale(float x, float y) {
    m_scaleX = x;
    m_scaleY = y;
}

CRect CImageDIB::MapCrop(const CRect& crop, const CRect& destination, const CRect& source,
                         const CRect& display) const {
    // Converts from display to picture pixels: 1000 shown at 400 gives 2.5, and an edge at 33
    // becomes 83 after rounding. DrawCropMask has already ruled out an empty display, which would
    // mean a division by zero.
    const double factorX = m_usesScale ? double{m_scaleX} / GetWidth() : 1.0 * GetWidth() / display.Width();
    const double factorY =
        m_usesScale ? double{m_scaleY} / GetHeight() : 1.0 * GetHeight() / display.Height();
    const auto map = [](int edge, double factor) { return static_cast<int>(edge * factor + 0.5); };
    const CRect mapped(map(crop.left, factorX), map(crop.top, factorY), map(crop.right, factorX),
                       map(crop.bottom, factorY));
    // Tested here as well, so that the texts of the rectangles are not built for nothing.
    if (IsDebugLogEnabled())
        DebugLog(
            kDebugLogPreview,
            "DrawCropMask: rcDst: %s\nrcSrc: %s\nexcludeRect: %s\nrcDisplayRect: %s\nfx: %0.3f fy: %0.3f",
            ToText(destination).c_str(), ToText(source).c_str(), ToText(mapped).c_str(),
            ToText(display).c_str(), factorX, factorY);
    return mapped;
}

// Draws the picture with a mask described by the crop rectangle. A crop that covers the whole
// destination leaves nothing to mask, so the picture is then drawn plainly, as it is when one of
// the rectangles is empty.
int CImageDIB::DrawCropMask(std::uint8_t opacity, const CRect& crop, CDC* dc, const CRect& destination,
                            const CRect& source, const CRect& display, bool blend, COLORREF maskColour) {
    if (!dc) return 0;
    // Not the virtual function: that of a subclass may be what called this one.
    if (destination.IsRectEmpty() || source.IsRectEmpty() || display.IsRectEmpty() ||
        (crop & destination) == destination)
        return CImageDIB::Draw(dc, destination, source);
    if (!HasBits()) return kDrawFailed;
    // The mask is given in picture pixels, not in those of the destination. For blending, CLR_NONE
    // takes the place of the mask colour.
    const CropMask mask{MapCrop(crop, destination, source, display), blend ? CLR_NONE : maskColour, opacity};
    return Stretch(*dc, ComputeRects(destination, source), &mask);
}
