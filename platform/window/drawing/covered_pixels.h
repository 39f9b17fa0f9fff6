// Along one axis of a picture that is being shrunk: what some neighbouring target pixels cover of the source.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

class CoveredPixels {
public:
    // Taps are weighted in groups of four.
    static constexpr int kGroup = 4;
    static constexpr int kWeightBits = 6;
    static constexpr int kWeightSum = 1 << kWeightBits;

    // The pixels `fromStart` to `fromStart + from` are drawn as `to` pixels. `first` is the first of these
    // that counts, and `nearest` has the source pixel at the middle of each from there on.
    CoveredPixels(int fromStart, int from, int to, int first, std::span<const int> nearest, int sourceLength);

    std::size_t GetCount() const { return m_firsts.size(); }
    int GetGroups() const { return m_groups; }
    // The most source pixels that so many neighbours cover: both edges may lie across one more.
    int GetReach(int neighbours) const {
        return static_cast<int>(std::int64_t{neighbours} * m_from / m_to) + 2;
    }
    int GetFirst(std::size_t place) const { return m_firsts[place]; }
    // One for each tap.
    std::span<const std::int8_t> GetWeights(std::size_t place) const {
        return std::span(m_weights).subspan(place * m_groups * kGroup, m_groups * kGroup);
    }

private:
    void AddArea(std::int64_t start, int fromStart, int from, int to, int sourceLength);

    int m_from, m_to;
    std::size_t m_groups;
    std::vector<int> m_firsts;
    std::vector<std::int8_t> m_weights;
};
