/*
 * Boils whole sensor frames down to one entry per block, numbered row by row. Dirt is found in two
 * steps: one pass compares each block with the brightness profile of its strip and sets bits, then
 * the end of the round folds these bits into counters per block. The bits pile up until they are
 * cleared, so separate rounds need a clear in between. The drawing methods touch neither bits nor
 * counters, and overwrite just their own plane.
 */
#include "engine/spare/service/measuring/block_map.h"

#include "engine/spare/service/defects/sensor_defects.h"
#include "engine/spare/service/measuring/light_box_model.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

std::uint8_t ToByte(std::int64_t value) {
    return static_cast<std::uint8_t>(std::clamp<std::int64_t>(value, 0, 255));
}

// The level along a strip of rows, in 16 segments.
class CStripProfile {
public:
    static constexpr int kRows = 30;

    CStripProfile(const SensorPlane& image, const SensorRect& active, const CSensorDefects& defects,
                  int strip)
        : m_strip(strip), m_segmentWidth(std::max(active.Width() / kSegments, 1)) {
        const int top = active.top + strip * kRows;
        for (int i = 0; i < kSegments; ++i) {
            const int left = active.left + i * m_segmentWidth;
            m_levels[i] = RegionMean(
                image, SensorRect{left, top, left + m_segmentWidth, top + kRows}.Within(active), defects);
        }
    }

    int GetStrip() const { return m_strip; }

    // The edges of the sensor get more room.
    double GetLowestCleanLevel(int fromLeft) const {
        const int segment = std::min(fromLeft / m_segmentWidth, kSegments - 1);
        const double fromCentre = static_cast<double>(fromLeft % m_segmentWidth) / m_segmentWidth - 0.5;
        const int neighbour = std::clamp(segment + (fromCentre < 0 ? -1 : 1), 0, kSegments - 1);
        const bool isEdge = m_strip == 0 || segment == 0 || segment == kSegments - 1;
        // With segments 100 wide, a block at 130 lies 0.2 left of the centre of segment 1. Levels
        // of 1000 there and 900 in segment 0 blend to 980, and the limit away from the edges is
        // 975.1.
        return (m_levels[segment] + (m_levels[neighbour] - m_levels[segment]) * std::abs(fromCentre)) *
               (isEdge ? 0.985 : 0.995);
    }

private:
    static constexpr int kSegments = 16;

    int m_strip;
    int m_segmentWidth;
    std::array<int, kSegments> m_levels;
};

}  // namespace

// Rounding up gives the remainder its own block: 100 columns make 7 blocks, the last 4 wide.
// m_dirty must stay declared ahead of the byte vectors, since GetBlockCount reads its size.
CCDBlockMap::CCDBlockMap(const SensorRect& active)
    : m_active(active),
      m_dirty((active.Width() + kBlockSize - 1) / kBlockSize,
              (active.Height() + kBlockSize - 1) / kBlockSize),
      m_defectBlocks(m_dirty),
      m_cleanRounds(GetBlockCount()),
      m_flat(GetBlockCount()) {
    m_colours.fill(std::vector<Colour>(GetBlockCount()));
}

SensorRect CCDBlockMap::GetBlockRect(int block) const {
    const int left = m_active.left + block % GetColumns() * kBlockSize;
    const int top = m_active.top + block / GetColumns() * kBlockSize;
    return SensorRect{left, top, left + kBlockSize, top + kBlockSize}.Within(m_active);
}

void CCDBlockMap::BlockPhaseMeans(const SensorPlane& image, const CSensorDefects& defects,
                                  PhaseMeans& means) {
    CStripProfile profile(image, m_active, defects, 0);
    std::array<std::int64_t, 4> sums{};
    int clean = 0;
    for (int block = 0; block < GetBlockCount(); ++block) {
        const SensorRect rect = GetBlockRect(block);
        const int strip = (rect.top - m_active.top) / CStripProfile::kRows;
        // Blocks come row by row, so the profile is rebuilt only at a new strip. Block rows at 0
        // and 16 use strip 0, those at 32 and 48 strip 1.
        if (strip != profile.GetStrip()) profile = CStripProfile(image, m_active, defects, strip);
        const PhaseMeans own = RegionPhases(image, rect);
        if (MeanOf(own) < profile.GetLowestCleanLevel(rect.left - m_active.left)) {
            m_dirty.Set(block % GetColumns(), block / GetColumns());
            continue;
        }
        std::ranges::transform(sums, own, sums.begin(), std::plus{});
        ++clean;
    }
    // Each clean block weighs the same, even a clipped one. If none is clean, the caller's means
    // stay as they were.
    if (clean > 0)
        std::ranges::transform(sums, means.begin(),
                               [&](std::int64_t sum) { return static_cast<int>(sum / clean); });
}

int CCDBlockMap::CountMarked() {
    int dirty = 0;
    for (int block = 0; block < GetBlockCount(); ++block) {
        const bool isDirty = m_dirty.IsSet(block % GetColumns(), block / GetColumns());
        const int rounds = m_cleanRounds[block] & 0x7F;
        // The low 7 bits count up to 126. From 0x83 a clean round makes 0x84 and a dirty one 0x03,
        // so dirt keeps the count but drops the flag.
        m_cleanRounds[block] = ToByte(isDirty ? rounds : std::min(rounds + 1, 126) | 0x80);
        dirty += isDirty;
    }
    return dirty;
}

void CCDBlockMap::DrawDarkShadingMap(const SensorPlane& dark, const CSensorDefects& defects) {
    const int mean = RegionMean(dark, m_active, defects);
    for (int block = 0; block < GetBlockCount(); ++block) {
        // With a mean of 200, a block at 250 becomes 128 + 32 = 160. A mean of 0 cannot be a
        // divisor and gives plain 128.
        m_colours[kDarkPlane][block].fill(ToByte(
            128 + (mean > 0 ? (RegionMean(dark, GetBlockRect(block), defects) - mean) * 128 / mean : 0)));
    }
}

void CCDBlockMap::DrawColorBlockMap(const SensorPlane& image, const PhaseMeans& reference, int plane,
                                    int scale) {
    for (int block = 0; block < GetBlockCount(); ++block) {
        const PhaseMeans own = RegionPhases(image, GetBlockRect(block));
        const auto channel = [&](int index, int first, int second) {
            // Red and blue count their single phase twice to match the two greens, so at a scale
            // of 256 one level is one step. Planes 1 to 3 start their own colour at 192, which
            // tints them.
            return ToByte((plane == index + 1 ? 192 : 128) +
                          std::int64_t{scale} *
                              (own[first] + own[second] - reference[first] - reference[second]) / 512);
        };
        m_colours[plane][block] = {channel(0, 0, 0), channel(1, 1, 2), channel(2, 3, 3)};
    }
}

void CCDBlockMap::DrawFlatBlockMap(const SensorPlane& flat, const CLightGrid* grid,
                                   const CSensorDefects& defects) {
    const int mean = grid ? 0 : RegionMean(flat, m_active, defects);
    for (int block = 0; block < GetBlockCount(); ++block) {
        const SensorRect rect = GetBlockRect(block);
        // The grid is read at the block's top left corner, where 1.5 times its mean gives 148.
        // Without it, 300 levels above the mean give 158.
        m_flat[block] = ToByte(
            grid ? static_cast<int>((grid->Interpolate(rect.left, rect.top) / grid->GetMean() - 1) * 40 + 128)
                 : (RegionMean(flat, rect, defects) - mean) / 10 + 128);
    }
}

void CCDBlockMap::DrawDefectBlockBitmap(const CSensorDefects& defects, bool withNeighbours) {
    m_defectBlocks.Clear();
    defects.GetMap().ForEach([&](int x, int y) {
        if (!m_active.Contains(x, y)) return;
        const bool isAtColumn =
            defects.IsBadColumn(x - 1, y) || defects.IsBadColumn(x, y) || defects.IsBadColumn(x + 1, y);
        const bool isInCluster = defects.IsDefect(x - 1, y) || defects.IsDefect(x + 1, y) ||
                                 defects.IsDefect(x, y - 1) || defects.IsDefect(x, y + 1);
        // A reach of 0 sets the same block nine times, a reach of 1 also the eight around it.
        // Pixels on or beside a bad column keep 0.
        const int reach = withNeighbours && isInCluster && !isAtColumn;
        for (int i = 0; i < 9; ++i)
            m_defectBlocks.Set((x - m_active.left) / kBlockSize + reach * (i % 3 - 1),
                               (y - m_active.top) / kBlockSize + reach * (i / 3 - 1));
    });
}
