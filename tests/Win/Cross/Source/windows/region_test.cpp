/*
 * Checks CRegionPC, which gathers rectangles into a shape, and where it works with that exact
 * shape or with its bounding rectangle. Adding, subtracting, offsetting and intersecting change
 * the shape; ContainsRect and copying the object go by the bounds.
 */
#include <gtest/gtest.h>

#include "Win/Cross/Source/windows/region_pc.h"

namespace {

// So that failures show the edges.
std::string Text(const CXRect& rect) {
    return std::to_string(rect.m_left) + " " + std::to_string(rect.m_top) + " " +
           std::to_string(rect.m_right) + " " + std::to_string(rect.m_bottom);
}

TEST(RegionTest, CollectsAndSubtractsRectangles) {
    CRegionPC region;
    EXPECT_TRUE(region.IsEmpty());
    EXPECT_TRUE(region.AddRect(CXRect()).AddRect(CXRect(0, 0, 0, 5)).IsEmpty());

    region.AddRect(CXRect(5, 5, 10, 10));
    EXPECT_EQ(Text(region.GetBounds()), "5 5 10 10");
    region.AddRect(CXRect(20, 0, 30, 10));
    EXPECT_EQ(Text(region.GetBounds()), "5 0 30 10");
    // Inside the bounds, though not covered.
    EXPECT_TRUE(region.ContainsRect(CXRect(12, 2, 18, 8)));
    EXPECT_FALSE(region.ContainsRect(CXRect(12, 2, 31, 8)));
    // An empty rectangle counts as contained even when it lies outside the bounds.
    EXPECT_TRUE(region.ContainsRect(CXRect(50, 50, 50, 60)));

    // This moves the left edge of the second rectangle from 20 to 25. The next line removes the
    // whole first one, which leaves 25 0 30 10.
    region.SubtractRect(CXRect()).SubtractRect(CXRect(20, 0, 25, 10));
    region.SubtractRegion(CRegionPC(CXRect(0, 0, 10, 10)));
    EXPECT_EQ(Text(region.GetBounds()), "25 0 30 10");
    region.SubtractRegion(region);
    EXPECT_EQ(Text(region.GetBounds()), "0 0 0 0");
}

TEST(RegionTest, CopiesAreBoundingRectangles) {
    // The two rectangles form an L. The point (20, 5) is inside the bounds but in neither of them,
    // so it tells a copy of the bounds from the true shape.
    CRegionPC corner(CXRect(0, 0, 10, 30));
    corner.AddRect(CXRect(0, 20, 30, 30));
    const CRegionPC copy = corner;
    EXPECT_TRUE(copy == corner);
    EXPECT_TRUE(copy.CopyRgn()->PtInRegion(CPoint(20, 5)));

    const std::unique_ptr<CRgn> shape = corner.CopyRgn();
    EXPECT_FALSE(shape->PtInRegion(CPoint(20, 5)));
    EXPECT_FALSE(CRegionPC(shape.get()).CopyRgn()->PtInRegion(CPoint(20, 5)));
    EXPECT_TRUE(CRegionPC(static_cast<const CRgn*>(nullptr)).IsEmpty());

    corner.Offset(5, -5);
    EXPECT_EQ(Text(corner.GetBounds()), "5 -5 35 25");
    EXPECT_TRUE(corner.CopyRgn()->PtInRegion(CPoint(25, 0)));
    EXPECT_EQ(Text(corner.IntersectRect(CXRect(0, 0, 10, 10)).GetBounds()), "5 0 10 10");
}

}  // namespace
