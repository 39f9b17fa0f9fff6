/*
 * Changes and compares rectangles edge by edge and stores them under four keys. The operations
 * that change a rectangle work in place and, apart from reading, end in Set; Scaled works on a
 * copy. Nothing here puts edges in order, so a result can be inverted, and IsEmpty is the test for
 * that.
 */
#include "engine/foundation/geometry/xrect.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/foundation/archives/key_coder.h"

namespace {

// Rounds by adding half a unit away from zero and cutting off the fraction: 5 * 0.5 = 2.5 becomes
// 3, and -2.5 becomes -3.
std::int32_t ScaleEdge(std::int32_t edge, double factor) {
    const double product = edge * factor;
    // The negated test also catches NaN, for which each comparison is false; NaN then ends as the
    // minimum. Without this branch the cast would be undefined for values out of range.
    if (!(std::abs(product) < std::numeric_limits<std::int32_t>::max())) {
        return product > 0 ? std::numeric_limits<std::int32_t>::max()
                           : std::numeric_limits<std::int32_t>::min();
    }
    return static_cast<std::int32_t>(product < 0 ? product - 0.5 : product + 0.5);
}

}  // namespace

void CXRect::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("Left", m_left);
    coder.WriteLong("Right", m_right);
    coder.WriteLong("Top", m_top);
    coder.WriteLong("Bottom", m_bottom);
}

void CXRect::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_left = coder.ReadLong("Left");
    m_right = coder.ReadLong("Right");
    m_top = coder.ReadLong("Top");
    m_bottom = coder.ReadLong("Bottom");
}

void CXRect::Set(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) {
    m_left = left;
    m_top = top;
    m_right = right;
    m_bottom = bottom;
}

bool CXRect::IsEqual(const CXRect& other) const {
    return m_left == other.m_left && m_top == other.m_top && m_right == other.m_right &&
           m_bottom == other.m_bottom;
}

// Equal edges count as inside, because right and bottom are exclusive on both sides.
bool CXRect::Contains(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) const {
    return left >= m_left && top >= m_top && right <= m_right && bottom <= m_bottom;
}

void CXRect::Offset(std::int32_t dx, std::int32_t dy) {
    Set(m_left + dx, m_top + dy, m_right + dx, m_bottom + dy);
}

void CXRect::Inset(std::int32_t dx, std::int32_t dy) {
    Set(m_left + dx, m_top + dy, m_right - dx, m_bottom - dy);
}

// Without an overlap the edges cross: 0 to 10 with 20 to 30 gives left 20 and right 10, which
// IsEmpty reports as empty while Width is -10.
void CXRect::Intersect(const CXRect& other) {
    Set(std::max(m_left, other.m_left), std::max(m_top, other.m_top), std::min(m_right, other.m_right),
        std::min(m_bottom, other.m_bottom));
}

void CXRect::Scale(double factor) {
    Set(ScaleEdge(m_left, factor), ScaleEdge(m_top, factor), ScaleEdge(m_right, factor),
        ScaleEdge(m_bottom, factor));
}

CXRect CXRect::Scaled(double factor) const {
    CXRect scaled = *this;
    scaled.Scale(factor);
    return scaled;
}

void CXRect::GrowAndClip(std::int32_t minimumWidth, std::int32_t minimumHeight, std::int32_t boundingLeft,
                         std::int32_t boundingTop, std::int32_t boundingRight, std::int32_t boundingBottom) {
    // The added 1 rounds an odd shortfall up. A width of 7 with a minimum of 10 gives -(3 + 1) / 2
    // = -2, so both sides move out by 2 and the width becomes 11.
    if (Width() < minimumWidth) Inset(-(minimumWidth - Width() + 1) / 2, 0);
    if (Height() < minimumHeight) Inset(0, -(minimumHeight - Height() + 1) / 2);
    // Clipping comes last, so the bounds win over the least size and the result can be smaller
    // than asked for.
    Intersect(CXRect(boundingLeft, boundingTop, boundingRight, boundingBottom));
}
