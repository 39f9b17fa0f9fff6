#pragma once

#include "engine/foundation/geometry/xrect.h"

// A set of pixels made of rectangles: the parts of a picture that must be computed or drawn again.
// Its owner guards it when several threads use it.
class CRegion {
public:
    virtual ~CRegion() = default;

    virtual bool IsEmpty() const = 0;
    // All zero for an empty region.
    virtual CXRect GetBounds() const = 0;
    virtual void Clear() = 0;
    // True for every rectangle inside the bounds, also where the region has a gap.
    virtual bool ContainsRect(const CXRect& rect) const = 0;
    virtual CRegion& AddRect(const CXRect& rect) = 0;
    virtual CRegion& SubtractRegion(const CRegion& other) = 0;
    virtual CRegion& SubtractRect(const CXRect& rect) = 0;
};
