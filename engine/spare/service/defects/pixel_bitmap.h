// One bit for each pixel, 32 in a word, the leftmost in the highest bit. Pixels outside are never set.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

struct SensorPoint {
    int x = 0;
    int y = 0;
    auto operator<=>(const SensorPoint&) const = default;
};

class CPixelBitmap {
public:
    CPixelBitmap(int width, int height)
        : m_width(width),
          m_height(height),
          m_wordsPerRow((width + 31) / 32),
          m_words(std::size_t(m_wordsPerRow) * height) {}

    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    int GetWordsPerRow() const { return m_wordsPerRow; }
    std::span<const std::uint32_t> GetWords() const { return m_words; }
    std::span<const std::uint8_t> GetBytes() const {
        return {reinterpret_cast<const std::uint8_t*>(m_words.data()), 4 * m_words.size()};
    }

    bool Holds(int x, int y) const { return x >= 0 && x < m_width && y >= 0 && y < m_height; }
    bool IsSet(int x, int y) const { return Holds(x, y) && (m_words[IndexOf(x, y)] & BitOf(x)) != 0; }
    // Returns true when that changed the bit.
    bool Set(int x, int y, bool value = true) {
        if (!Holds(x, y) || IsSet(x, y) == value) return false;
        m_words[IndexOf(x, y)] ^= BitOf(x);
        return true;
    }
    void Clear() { std::ranges::fill(m_words, 0); }

    // Calls visit(x) from left to right. It may change the bitmap.
    template <class Visit>
    void ForEachInRow(int y, const Visit& visit) const {
        for (int first = 0; first < m_width; first += 32) {
            for (int x = first; x < first + 32 && m_words[IndexOf(first, y)] != 0; ++x) {
                if (IsSet(x, y)) visit(x);
            }
        }
    }
    // Calls visit(x, y), row by row.
    template <class Visit>
    void ForEach(const Visit& visit) const {
        for (int y = 0; y < m_height; ++y)
            ForEachInRow(y, [&](int x) { visit(x, y); });
    }

    // The 8-connected set pixels around the seed, depth first, up to a limit.
    std::vector<SensorPoint> CollectCluster(SensorPoint seed, std::size_t limit) const {
        std::vector<SensorPoint> points;
        Collect(seed, limit, points);
        return points;
    }

private:
    static std::uint32_t BitOf(int x) { return 0x80000000u >> (x & 31); }
    std::size_t IndexOf(int x, int y) const { return std::size_t(y) * m_wordsPerRow + x / 32; }
    void Collect(SensorPoint point, std::size_t limit, std::vector<SensorPoint>& points) const {
        if (points.size() >= limit || !IsSet(point.x, point.y) || std::ranges::count(points, point) > 0)
            return;
        points.push_back(point);
        for (int i = 0; i < 9; ++i)
            Collect({point.x + i % 3 - 1, point.y + i / 3 - 1}, limit, points);
    }

    int m_width;
    int m_height;
    int m_wordsPerRow;
    std::vector<std::uint32_t> m_words;
};
