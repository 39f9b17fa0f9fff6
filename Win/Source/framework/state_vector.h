#pragma once

#include <cstdint>

// 32 flags. Windows remember with it which of their controls were enabled or shown.
class CStateVector {
public:
    void Set(std::uint32_t bits) { m_word |= bits; }
    void Clear(std::uint32_t bits) { m_word &= ~bits; }
    // Clears the bits when any of them is set, and returns the whole word; otherwise sets and returns them.
    std::uint32_t Toggle(std::uint32_t bits) {
        if (IsAnySet(bits)) return m_word &= ~bits;
        m_word |= bits;
        return bits;
    }

    bool IsAnySet(std::uint32_t bits) const { return (m_word & bits) != 0; }

    void ClearAll() { m_word = 0; }
    bool IsEmpty() const { return m_word == 0; }

private:
    std::uint32_t m_word = 0;
};
