#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

// The defective sites of a sensor: one bit for each sample, 16 in a word, the leftmost in the highest bit.
// The raw processor owns it. Positions outside the frame are never marked.
class CDefectMap {
public:
    CDefectMap(std::int32_t width, std::int32_t height)
        : m_width(width),
          m_height(height),
          m_wordsPerRow((width + 15) / 16),
          m_words(std::size_t(m_wordsPerRow) * height) {}

    void Clear() { std::ranges::fill(m_words, 0); }
    void Mark(std::int32_t row, std::int32_t column) {
        if (Holds(row, column)) m_words[IndexOf(row, column)] |= BitOf(column);
    }
    bool IsMarked(std::int32_t row, std::int32_t column) const {
        return Holds(row, column) && (m_words[IndexOf(row, column)] & BitOf(column)) != 0;
    }

    // Calls visit(column) for the marked samples of a row within [first, end), from left to right.
    template <class Visit>
    void ForEachInRow(std::int32_t row, std::int32_t first, std::int32_t end, const Visit& visit) const {
        const std::uint16_t* words = &m_words[IndexOf(row, 0)];
        for (std::int32_t word = first / 16; word * 16 < end; ++word) {
            for (std::uint16_t bits = words[word]; bits != 0;) {
                const std::int32_t column = word * 16 + std::countl_zero(bits);
                bits ^= BitOf(column);
                if (column >= first && column < end) visit(column);
            }
        }
    }

    std::int32_t GetWordsPerRow() const { return m_wordsPerRow; }
    std::span<std::uint16_t> GetWords() { return m_words; }
    std::span<const std::uint16_t> GetWords() const { return m_words; }

private:
    static std::uint16_t BitOf(std::int32_t column) { return 0x8000 >> (column & 15); }
    bool Holds(std::int32_t row, std::int32_t column) const {
        return row >= 0 && row < m_height && column >= 0 && column < m_width;
    }
    std::size_t IndexOf(std::int32_t row, std::int32_t column) const {
        return std::size_t(row) * m_wordsPerRow + column / 16;
    }

    std::int32_t m_width;
    std::int32_t m_height;
    std::int32_t m_wordsPerRow;
    std::vector<std::uint16_t> m_words;
};
