#pragma once

#include "engine/foundation/streams/streamable.h"

// An integer rectangle. Its right and bottom edges lie outside of it.
class CXRect : public CStreamable {
public:
    CXRect() = default;
    CXRect(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom)
        : m_left(left), m_top(top), m_right(right), m_bottom(bottom) {}

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    void Set(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom);
    std::int32_t Width() const { return Distance(m_left, m_right); }
    std::int32_t Height() const { return Distance(m_top, m_bottom); }
    std::int64_t Area() const { return std::int64_t{Height()} * Width(); }
    bool IsEmpty() const { return !(m_left < m_right && m_top < m_bottom); }
    bool IsEqual(const CXRect& other) const;
    bool Contains(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) const;

    void Offset(std::int32_t dx, std::int32_t dy);
    void Inset(std::int32_t dx, std::int32_t dy);
    void Intersect(const CXRect& other);

    // Every edge is rounded to the nearest integer, halves away from zero.
    void Scale(double factor);
    void Divide(double factor) { Scale(1 / factor); }
    CXRect Scaled(double factor) const;
    CXRect Divided(double factor) const { return Scaled(1 / factor); }

    // Grows the rectangle evenly to a least size and cuts it at the bounds.
    void GrowAndClip(std::int32_t minimumWidth, std::int32_t minimumHeight, std::int32_t boundingLeft,
                     std::int32_t boundingTop, std::int32_t boundingRight, std::int32_t boundingBottom);

    std::int32_t m_left = 0;
    std::int32_t m_top = 0;
    std::int32_t m_right = 0;
    std::int32_t m_bottom = 0;

private:
    // Wraps around for what a damaged file may hold.
    static std::int32_t Distance(std::int32_t from, std::int32_t to) {
        return static_cast<std::int32_t>(static_cast<std::uint32_t>(to) - static_cast<std::uint32_t>(from));
    }
};
