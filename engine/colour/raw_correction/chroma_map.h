// The edition back's colour map: a grid over the chroma plane that gives each colour another chroma. Both
// axes are 20 x chroma / luma. A plain value.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

class CKeyCoder;

class ChromaMap {
public:
    struct Chroma {
        double cb;
        double cr;
    };

    // The grid that changes nothing.
    ChromaMap();
    // Nothing when the archive doesn't hold a whole grid.
    static std::optional<ChromaMap> Read(CKeyCoder& archive);

    // Bilinear interpolation. Outside of the grid its edge holds.
    Chroma Map(Chroma chroma) const {
        const Span across = Locate(chroma.cb, m_nCbMin, m_columns);
        const Span down = Locate(chroma.cr, m_nCrMin, m_rows);
        const auto alongRow = [&](std::size_t row) {
            const Chroma* const points = &m_points[row * m_columns];
            return Mix(points[across.first], points[across.second], across.fraction);
        };
        return Mix(alongRow(down.first), alongRow(down.second), down.fraction);
    }

private:
    // Two neighbouring grid lines, and the way from the first to the second.
    struct Span {
        std::int32_t first;
        std::int32_t second;
        double fraction;
    };
    static Span Locate(double value, std::int32_t minimum, std::int32_t count) {
        const double position = std::clamp<double>(value - minimum, 0, count - 1);
        const auto first = static_cast<std::int32_t>(position);
        return {first, std::min(first + 1, count - 1), position - first};
    }
    static Chroma Mix(Chroma from, Chroma to, double fraction) {
        return {from.cb * (1 - fraction) + to.cb * fraction, from.cr * (1 - fraction) + to.cr * fraction};
    }

    std::int32_t m_nCbMin = -13;
    std::int32_t m_nCrMin = -19;
    std::int32_t m_columns = 67;
    std::int32_t m_rows = 54;
    // Row by row.
    std::vector<Chroma> m_points;
};
