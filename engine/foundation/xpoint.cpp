/*
 * Keeps a point's coordinates as tagged values after those of the base class. The keys must match
 * in both directions, and both return 0.
 */
#include "engine/foundation/xpoint.h"

#include "engine/foundation/key_coder.h"

std::int16_t CXPoint::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("PointX", m_x);
    coder.WriteLong("PointY", m_y);
    return 0;
}

std::int16_t CXPoint::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_x = coder.ReadLong("PointX");
    m_y = coder.ReadLong("PointY");
    return 0;
}

void CXPoint::Set(std::int32_t x, std::int32_t y) {
    m_x = x;
    m_y = y;
}
