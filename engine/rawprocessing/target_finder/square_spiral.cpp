/*
 * Walks a square spiral outward from a centre and hands out the points that fall in a window. Init
 * sets the centre, window and step and must precede the first Next, while Clip can shrink the
 * window later. The object keeps the leg and the radius, but the position lives in the caller's x
 * and y, which must go back unchanged into the following call.
 */
#include "engine/rawprocessing/target_finder/square_spiral.h"

#include <algorithm>

void CSquareSpiral::Init(std::int32_t centerX, std::int32_t centerY, std::int32_t minY, std::int32_t minX,
                         std::int32_t maxY, std::int32_t maxX, std::int32_t step) {
    m_radius = 0;
    m_centerX = centerX;
    m_centerY = centerY;
    m_minY = minY;
    m_minX = minX;
    m_maxY = maxY;
    m_maxX = maxX;
    // With a step of zero the walk would never leave the centre.
    m_step = std::max(step, 1);
    m_leg = Leg::kCenter;
}

void CSquareSpiral::Clip(std::int32_t reach) {
    m_minY = std::max(m_minY, m_centerY - reach);
    m_minX = std::max(m_minX, m_centerX - reach);
    m_maxY = std::min(m_maxY, m_centerY + reach);
    m_maxX = std::min(m_maxX, m_centerX + reach);
}

bool CSquareSpiral::Next(std::int32_t& x, std::int32_t& y) {
    for (std::int32_t rings = 0; rings < 2;) {
        rings += Move(x, y);
        if (x >= m_minX && x < m_maxX && y >= m_minY && y < m_maxY) return true;
    }
    return false;
}

void CSquareSpiral::BeginRing(std::int32_t& x, std::int32_t& y) {
    m_radius += m_step;
    x = m_centerX - m_radius;
    y = m_centerY - m_radius;
    m_leg = Leg::kTop;
}

std::int32_t CSquareSpiral::Move(std::int32_t& x, std::int32_t& y) {
    if (m_leg == Leg::kTop && x >= m_centerX + m_radius) {
        m_leg = Leg::kRight;
    } else if (m_leg == Leg::kRight && y >= m_centerY + m_radius) {
        m_leg = Leg::kBottom;
    } else if (m_leg == Leg::kBottom && x <= m_centerX - m_radius) {
        m_leg = Leg::kLeft;
    }
    switch (m_leg) {
        case Leg::kCenter:
            x = m_centerX;
            y = m_centerY;
            m_leg = Leg::kFirstRing;
            break;
        case Leg::kFirstRing:
            BeginRing(x, y);
            return 1;
        case Leg::kTop:
            x += m_step;
            break;
        case Leg::kRight:
            y += m_step;
            break;
        case Leg::kBottom:
            x -= m_step;
            break;
        case Leg::kLeft:
            // The ring's top left corner was its first point, so the left leg stops short of it.
            // With step 1, the first ring has 8 points and the second begins at (-2, -2) from the
            // centre.
            y -= m_step;
            if (y > m_centerY - m_radius) break;
            BeginRing(x, y);
            return m_step;
    }
    return 0;
}
