#pragma once

#include <memory>

#include "engine/foundation/geometry/region.h"
#include "platform/window/drawing/gdi_objects.h"

// The engine's region over one of the window layer. A copy is the bounding rectangle of its source, and two
// regions are equal when their bounding rectangles are; CopyRgn keeps the shape.
class CRegionPC : public CRegion {
public:
    CRegionPC() { Clear(); }
    explicit CRegionPC(const CXRect& rect) { SetRect(rect); }
    explicit CRegionPC(const CRect& rect) { SetRect(rect); }
    // Keeps the shape. An empty region for null.
    explicit CRegionPC(const CRgn* region);
    CRegionPC(const CRegionPC& other) { SetRect(other.GetBounds()); }
    CRegionPC& operator=(const CRegionPC& other);

    bool IsEmpty() const override { return GetBounds().IsEmpty(); }
    CXRect GetBounds() const override;
    void Clear() override { m_region.SetRectRgn(CRect()); }
    bool ContainsRect(const CXRect& rect) const override;
    CRegionPC& AddRect(const CXRect& rect) override;
    CRegionPC& SubtractRegion(const CRegion& other) override;
    CRegionPC& SubtractRect(const CXRect& rect) override;

    void SetRect(const CXRect& rect);
    void SetRect(const CRect& rect);
    CRect GetBoundsRect() const;
    CRegionPC& AddRegion(const CRegionPC& other);
    CRegionPC& IntersectRect(const CXRect& rect);
    // Leaves the moved bounding rectangle.
    void Offset(int dx, int dy);
    std::unique_ptr<CRgn> CopyRgn() const;

    bool operator==(const CRegionPC& other) const { return GetBounds().IsEqual(other.GetBounds()); }

private:
    CRgn m_region;
};
