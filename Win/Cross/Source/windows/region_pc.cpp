/*
 * Does the region arithmetic on one GDI region and answers questions about it from its bounding
 * rectangle. Combining works on the exact shape, while assigning, setting and offsetting leave a
 * single rectangle. The engine's rectangles are converted on their way in and out.
 */
#include "Win/Cross/Source/windows/region_pc.h"

#include "Win/Cross/Source/windows/rect_conversion.h"

CRegionPC::CRegionPC(const CRgn* region) {
    Clear();
    if (region) m_region.CopyRgn(region);
}

CRegionPC& CRegionPC::operator=(const CRegionPC& other) {
    // Without the test, assigning a region to itself would flatten its shape to its bounds.
    if (this != &other) SetRect(other.GetBounds());
    return *this;
}

CRect CRegionPC::GetBoundsRect() const {
    CRect bounds;
    m_region.GetRgnBox(&bounds);
    return bounds;
}

CXRect CRegionPC::GetBounds() const {
    return ToCXRect(GetBoundsRect());
}

bool CRegionPC::ContainsRect(const CXRect& rect) const {
    // Tests the bounds, not the shape: (0,0,10,10) joined with (20,20,30,30) also contains
    // (12,12,15,15).
    return rect.IsEmpty() || GetBounds().Contains(rect.m_left, rect.m_top, rect.m_right, rect.m_bottom);
}

CRegionPC& CRegionPC::AddRect(const CXRect& rect) {
    CRgn added;
    added.CreateRectRgnIndirect(ToCRect(rect));
    m_region.CombineRgn(&m_region, &added, RGN_OR);
    return *this;
}

CRegionPC& CRegionPC::SubtractRegion(const CRegion& other) {
    // There is one kind of region in the program; any other could only be taken by its bounds.
    const auto* region = dynamic_cast<const CRegionPC*>(&other);
    if (!region) return SubtractRect(other.GetBounds());
    m_region.CombineRgn(&m_region, &region->m_region, RGN_DIFF);
    return *this;
}

CRegionPC& CRegionPC::SubtractRect(const CXRect& rect) {
    // The temporary is a CRegionPC, so the cast in SubtractRegion succeeds and the two don't call
    // each other endlessly.
    return SubtractRegion(CRegionPC(rect));
}

void CRegionPC::SetRect(const CXRect& rect) {
    SetRect(ToCRect(rect));
}

void CRegionPC::SetRect(const CRect& rect) {
    m_region.SetRectRgn(rect);
}

CRegionPC& CRegionPC::AddRegion(const CRegionPC& other) {
    m_region.CombineRgn(&m_region, &other.m_region, RGN_OR);
    return *this;
}

CRegionPC& CRegionPC::IntersectRect(const CXRect& rect) {
    const CRegionPC region(rect);
    m_region.CombineRgn(&m_region, &region.m_region, RGN_AND);
    return *this;
}

void CRegionPC::Offset(int dx, int dy) {
    CRect bounds = GetBoundsRect();
    bounds.OffsetRect(dx, dy);
    SetRect(bounds);
}

std::unique_ptr<CRgn> CRegionPC::CopyRgn() const {
    // The caller owns the copy.
    auto copy = std::make_unique<CRgn>();
    copy->CopyRgn(&m_region);
    return copy;
}
