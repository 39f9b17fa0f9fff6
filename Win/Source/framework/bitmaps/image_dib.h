// A photograph for the screen: 32-bit pixels (blue, green, red, unused) with their bitmap header. It belongs
// to the window that shows it. Only SetSize takes the mutex; for all else the owner locks.
#pragma once

#include <cstdint>
#include <span>

#include "Win/Source/framework/system/platform_ptr.h"
#include "platform/base/sync.h"
#include "platform/window/drawing/gdi_objects.h"

struct CropMask;

class CImageDIB {
public:
    static constexpr int kPixelBytes = 4;
    // What a draw returns when it fails; otherwise it returns the number of rows.
    static constexpr int kDrawFailed = -1;

    // The bytes of a pixel that is copied in.
    enum class PixelOrder {
        BlueGreenRedUnused = 1,
        UnusedRedGreenBlue = 2,
        RedGreenBlue = 3,
        RedGreenBlueUnused = 4
    };

    // As StretchDIBits takes them: the source's y counts from the bottom edge.
    struct StretchRects {
        CRect destination;
        CRect source;
    };

    CImageDIB();
    virtual ~CImageDIB() = default;

    // New pixels are mid grey. False when there are none.
    bool Create(int width, int height, int bitCount = 32);
    // Keeps a block that is large enough, with whatever it holds.
    bool SetSize(int width, int height);
    // Whether the last Create or SetSize changed the width or the height.
    bool WasRecreated() const { return m_recreated; }

    int GetWidth() const { return m_header.bmiHeader.biWidth; }
    int GetHeight() const;
    CSize GetSize() const { return {GetWidth(), GetHeight()}; }
    CRect GetRect() const { return {CPoint(), GetSize()}; }
    std::uint32_t GetRowBytes() const { return static_cast<std::uint32_t>(GetWidth()) * kPixelBytes; }
    std::uint32_t GetTotalBytes() const { return GetRowBytes() * static_cast<std::uint32_t>(GetHeight()); }
    const BITMAPINFO& GetHeader() const { return m_header; }
    bool HasBits() const { return m_bits.GetData() != nullptr; }
    bool IsValid() const { return HasBits(); }
    // Null and empty without pixels.
    std::uint8_t* GetBits() const { return m_bits.GetData(); }
    std::span<std::uint8_t> GetPixels() const { return {GetBits(), HasBits() ? GetTotalBytes() : 0}; }

    void Lock() { m_mutex.Lock(); }
    void Unlock() { m_mutex.Unlock(); }
    CMutex& GetMutex() { return m_mutex; }

    void FillBits(std::uint8_t value);
    void ToGrey();
    bool MirrorHorizontal();

    // Gives the other bitmap this size and these pixels.
    bool CopyTo(CImageDIB& other) const;
    // Takes the rectangle's size, and that many packed pixels. False before Create and for too few of them.
    bool CopyFrom(std::span<const std::uint8_t> source, PixelOrder order, const CRect& rect);
    // Packed rows. False for a rectangle that isn't inside the bitmap, and for a buffer that is too small.
    virtual bool CopyRectTo(std::span<std::uint8_t> buffer, const CRect& rect) const;

    virtual int Draw(CDC* dc, const CRect& destination, const CRect& source);
    // `crop` is a part of `display`, which is where the whole bitmap would be drawn. What lies outside it is
    // darkened to opacity / 255 or, without `blend`, covered with the colour.
    int DrawCropMask(std::uint8_t opacity, const CRect& crop, CDC* dc, const CRect& destination,
                     const CRect& source, const CRect& display, bool blend = true, COLORREF maskColour = 0);
    virtual StretchRects ComputeRects(const CRect& destination, const CRect& source) const;

    // While the switch is on, the crop is mapped by scale / bitmap size in place of bitmap size / display
    // size.
    void SetScale(float x, float y);
    void SetScaleSwitch(bool on) { m_usesScale = on; }
    bool GetScaleSwitch() const { return m_usesScale; }

protected:
    // For a subclass whose size is shown somewhere.
    virtual void OnSizeChanged() {}

private:
    bool Reallocate(int width, int height, int bitCount);
    void SetHeaderSize(int width, int height);
    bool FreesSpareMemory() const;
    CRect MapCrop(const CRect& crop, const CRect& destination, const CRect& source,
                  const CRect& display) const;
    int Stretch(CDC& dc, const StretchRects& rects, const CropMask* mask) const;
    int DrawInBands(CDC& dc, const StretchRects& rects) const;

    CMutex m_mutex;
    bool m_recreated = false;
    bool m_usesScale = false;
    float m_scaleX = 1;
    float m_scaleY = 1;
    CPlatformPtr m_bits;
    BITMAPINFO m_header;
    std::int32_t m_systemKind = 0;
};
