/*
 * Stores a point's two coordinates under named keys and reads them back; the base class goes first
 * in both directions, and the key names must match.
 */
#include "engine/foundation/geometry/xpoint.h"

#include "engine/foundation/archives/key_coder.h"

void CXPoint::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("PointX", m_x);
    coder.WriteLong("PointY", m_y);
}

void CXPoint::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_x = coder.ReadLong("PointX");
    m_y = coder.ReadLong("PointY");
}

void CXPoint::Set(std::int32_t x, std::int32_t y) {
    m_x = x;
    m_y = y;
}
