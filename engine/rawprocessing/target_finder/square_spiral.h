// Visits the points of growing square rings around a centre, each ring clockwise from its top left corner,
// and skips those outside a window.
#pragma once

#include <cstdint>

class CSquareSpiral {
public:
    // The maxima are exclusive.
    void Init(std::int32_t centerX, std::int32_t centerY, std::int32_t minY, std::int32_t minX,
              std::int32_t maxY, std::int32_t maxX, std::int32_t step);
    // Narrows the window to that distance from the centre.
    void Clip(std::int32_t reach);
    // Moves on from the position of the last call; the first is the centre. False at the end.
    bool Next(std::int32_t& x, std::int32_t& y);
    std::int32_t GetRadius() const { return m_radius; }

private:
    enum class Leg { kCenter, kFirstRing, kTop, kRight, kBottom, kLeft };

    // Returns what the move adds to the count of rings that were begun.
    std::int32_t Move(std::int32_t& x, std::int32_t& y);
    void BeginRing(std::int32_t& x, std::int32_t& y);

    std::int32_t m_radius = 0;
    std::int32_t m_centerX = 0;
    std::int32_t m_centerY = 0;
    std::int32_t m_minY = 0;
    std::int32_t m_minX = 0;
    std::int32_t m_maxY = 0;
    std::int32_t m_maxX = 0;
    std::int32_t m_step = 1;
    Leg m_leg = Leg::kCenter;
};
