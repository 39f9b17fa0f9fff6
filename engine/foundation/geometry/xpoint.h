/*
 * Holds two public coordinates, zero by default, which code may change directly or through Set;
 * only the keyed form is overridden.
 */
#pragma once

#include "engine/foundation/streams/streamable.h"

// An integer point.
class CXPoint : public CStreamable {
public:
    CXPoint() = default;
    CXPoint(std::int32_t x, std::int32_t y) : m_x(x), m_y(y) {}

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    void Set(std::int32_t x, std::int32_t y);

    std::int32_t m_x = 0;
    std::int32_t m_y = 0;
};
