// Dust on the cover glass comes and goes, so its shadows must not get into the gains.
#include <bit>

#include "engine/rawprocessing/rgb_image.h"
#include "engine/spare/service/calibration_step.h"
#include "engine/spare/service/defects/pixel_bitmap.h"
#include "engine/spare/service/measuring/flat_gains.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

int AreaOf(const SensorRect& rect) {
    return rect.Width() * rect.Height();
}

class CShadowSearch {
public:
    CShadowSearch(const SensorPlane& source, int spotWidth, int spotHeight, int box)
        : m_source(source),
          m_spotWidth(spotWidth),
          m_spotHeight(spotHeight),
          m_box(box),
          m_reach(3 * spotHeight + box),
          m_rowMask(std::bit_ceil(2u * m_reach + 1) - 1),
          m_table(std::size_t(source.width + 1) * (std::min<int>(source.height, m_rowMask) + 1)) {}

    // Before shadows are looked for from that row. The search only goes down.
    void MoveToRow(int row) {
        for (; m_rowsSummed < std::min(row + m_reach, m_source.height); ++m_rowsSummed) {
            const std::uint16_t* samples = m_source.Row(m_rowsSummed);
            const std::uint32_t* above = &m_table[Index(1, m_rowsSummed)];
            std::uint32_t* sums = &m_table[Index(1, m_rowsSummed + 1)];
            std::uint32_t inRow = 0;
            for (int x = 0; x < m_source.width; ++x)
                sums[x] = above[x] + (inRow += samples[x]);
        }
    }

    // Darker than the boxes one spot away on all four sides.
    bool IsInShadow(int x, int y) const {
        return BoxSum(x, y) < std::min({BoxSum(x - m_spotWidth, y), BoxSum(x + m_spotWidth, y),
                                        BoxSum(x, y - m_spotHeight), BoxSum(x, y + m_spotHeight)});
    }

    SensorRect FindExtent(int x, int y) const {
        SensorRect shadow{x, y, x, y};
        for (int pass = 0; pass < 2; ++pass) {
            x = (shadow.left + shadow.right) / 2;
            y = (shadow.top + shadow.bottom) / 2;
            shadow = {
                std::min(shadow.left, x - Walk(x, y, -1, 0)), std::min(shadow.top, y - Walk(x, y, 0, -1)),
                std::max(shadow.right, x + Walk(x, y, 1, 0)), std::max(shadow.bottom, y + Walk(x, y, 0, 1))};
        }
        return shadow.Within(m_source.Bounds());
    }

    // Lifts the shadow to the level of the ring around it. False when it is too small or no darker.
    bool Correct(const SensorPlane& target, const SensorRect& shadow) const {
        const SensorRect core = shadow.Inset(m_box / 2, m_box / 2);
        const SensorRect grown = shadow.Inset(-m_box, -m_box).Within(m_source.Bounds());
        if (shadow.Width() < m_spotWidth - m_box || shadow.Height() < m_spotHeight - m_box ||
            core.IsEmpty() || grown == shadow)
            return false;
        const double ring = static_cast<double>(SumRegion(m_source, grown) - SumRegion(m_source, shadow)) /
                            (AreaOf(grown) - AreaOf(shadow));
        if (SumRegion(m_source, core) >= ring * AreaOf(core)) return false;
        for (int y = shadow.top; y < shadow.bottom; ++y) {
            for (int x = shadow.left; x < shadow.right; ++x)
                target.At(x, y) =
                    ClampToSample(ring * m_source.At(x, y) * m_box * m_box / std::max(BoxSum(x, y), 1u));
        }
        return true;
    }

private:
    std::size_t Index(int x, int y) const { return std::size_t(y & m_rowMask) * (m_source.width + 1) + x; }

    std::uint32_t BoxSum(int x, int y) const {
        const int left = StartOfWindow(x, m_box, 0, m_source.width);
        const int top = StartOfWindow(y, m_box, 0, m_source.height);
        return m_table[Index(left + m_box, top + m_box)] - m_table[Index(left, top + m_box)] -
               m_table[Index(left + m_box, top)] + m_table[Index(left, top)];
    }

    // Returns how far the shadow goes on in a direction.
    int Walk(int x, int y, int dx, int dy) const {
        int distance = 0;
        while (distance + 2 < (dx != 0 ? m_spotWidth : m_spotHeight) &&
               IsInShadow(x + dx * (distance + 2), y + dy * (distance + 2)))
            distance += 2;
        return distance;
    }

    SensorPlane m_source;
    int m_spotWidth;
    int m_spotHeight;
    int m_box;
    // No box lies farther from the row: a shadow extends for one and a half spots, and is compared with the
    // boxes one spot beyond.
    int m_reach;
    unsigned m_rowMask;
    int m_rowsSummed = 0;
    // A summed-area table, as a ring of the rows within reach. Its entries wrap, but the sum of a box comes
    // out right.
    std::vector<std::uint32_t> m_table;
};

}  // namespace

bool RemoveDustShadows(const SensorPlane& target, const SensorPlane& source, const SensorRect& active,
                       int spotWidth, int spotHeight, const CalibrationStep& step) {
    target.CopyFrom(source);
    const int box = std::min(std::min(spotWidth, spotHeight) / 3 / 2 * 2, 256);
    if (box < 2) return true;
    const SensorRect grid =
        active.Rows(active.top, source.height).Inset(spotWidth + box / 2, spotHeight + box / 2);
    if (grid.IsEmpty()) return true;
    CShadowSearch search(source, spotWidth, spotHeight, box);
    CPixelBitmap visited(source.width / box + 1, source.height / box + 1);
    for (int y = grid.top; y < grid.bottom; y += box) {
        if (y % 100 < box && !step.Report(y, source.height)) return false;
        search.MoveToRow(y);
        for (int x = grid.left; x < grid.right; x += box) {
            if (visited.IsSet(x / box, y / box) || !search.IsInShadow(x, y)) continue;
            const SensorRect shadow = search.FindExtent(x, y);
            if (!search.Correct(target, shadow)) continue;
            for (int row = shadow.top / box; row <= shadow.bottom / box; ++row) {
                for (int column = shadow.left / box; column <= shadow.right / box; ++column)
                    visited.Set(column, row);
            }
        }
    }
    return true;
}
