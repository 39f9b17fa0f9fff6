#pragma once

// A picture of the preview, which owns two. It knows how its pixels are turned, and draws the crop mask.

#include "Win/Source/framework/bitmaps/image_dib.h"

// The image is mirrored left to right first, then turned clockwise.
struct Orientation {
    std::int16_t rotation = 0;
    bool mirror = false;

    // That of the application's image.
    static Orientation Current();
    bool operator==(const Orientation&) const = default;
    bool IsSideways() const { return rotation == 90 || rotation == 270; }
    CSize Turn(CSize size) const { return IsSideways() ? CSize(size.cy, size.cx) : size; }
    // Between the upright image and the picture as it is shown, in fractions of width and height.
    void ToView(double& x, double& y) const;
    void ToImage(double& x, double& y) const;
};

class CPreviewImageDIB : public CImageDIB {
public:
    Orientation GetOrientation() const { return m_orientation; }
    // Says how the pixels lie; it doesn't move them.
    void SetOrientation(Orientation orientation) { m_orientation = orientation; }
    bool HasCropMask() const { return m_hasCropMask; }
    void SetCropMask(bool on) { m_hasCropMask = on; }

    // Fills this picture, as large and as turned as it is, with the nearest pixels of another.
    void Resample(const CPreviewImageDIB& source);
    // From a picture of the same size.
    void CopyRectFrom(const CImageDIB& source, const CRect& rect);
    // The whole picture into `display`. With the mask on, what lies outside a crop is covered or darkened.
    void DrawWhole(CDC& dc, const CRect& display, const CRect& crop);

protected:
    void OnSizeChanged() override;

private:
    Orientation m_orientation;
    bool m_hasCropMask = false;
};
