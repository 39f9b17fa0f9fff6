// Telling a flat shot, from which uneven colour can be measured, from any other picture.
#include <algorithm>
#include <vector>

#include "engine/rawprocessing/raw_processor.h"

namespace {

constexpr double kDarkest = 2000;
constexpr double kBrightest = 62000;
// From one block to the next. A lens can take two stops away towards the corners, but it does so gradually.
constexpr double kLargestStep = 0.08;
// Of the strongest channel. Lamps are far from neutral before the balance.
constexpr double kWeakestChannel = 0.25;

// Means over square blocks of the active area, by channel.
class CBlockMeans {
public:
    explicit CBlockMeans(const CRawProcessor& processor) {
        const RawFrame& frame = processor.GetFrame();
        const std::int32_t side = std::max(frame.width / 64, 8) & ~1;
        m_across = frame.ActiveWidth() / side;
        m_means.reserve(std::size_t(m_across) * (frame.ActiveHeight() / side));
        for (std::int32_t row = frame.topMargin; row + side <= frame.EndRow(); row += side) {
            for (std::int32_t left = frame.leftMargin; left + side <= frame.EndColumn(); left += side)
                m_means.push_back(Measure(processor, row, left, side));
        }
    }

    const std::vector<ChannelGains>& GetAll() const { return m_means; }
    // Whether the block looks like those to the right of it and below.
    bool IsSmoothAt(std::size_t index) const {
        const bool hasRight = (index + 1) % m_across != 0;
        const bool hasBelow = index + m_across < m_means.size();
        return (!hasRight || AreClose(m_means[index], m_means[index + 1])) &&
               (!hasBelow || AreClose(m_means[index], m_means[index + m_across]));
    }

private:
    static ChannelGains Measure(const CRawProcessor& processor, std::int32_t top, std::int32_t left,
                                std::int32_t side) {
        ChannelGains sums{};
        for (std::int32_t row = top; row < top + side; ++row) {
            const std::uint16_t* samples = &processor.GetRawPlane()[processor.GetFrame().RowStart(row)];
            for (std::int32_t column = left; column < left + side; ++column)
                sums[ChannelAt(row, column)] += samples[column];
        }
        const double cells = side * side / 4.0;
        return {sums[0] / cells, sums[1] / cells / 2, sums[2] / cells};
    }
    static bool AreClose(const ChannelGains& a, const ChannelGains& b) {
        return std::ranges::equal(a, b, [](double one, double other) {
            return std::abs(one - other) <= kLargestStep * std::max(one, other);
        });
    }

    std::size_t m_across = 0;
    std::vector<ChannelGains> m_means;
};

}  // namespace

bool CRawProcessor::ShowsWhiteSurface() const {
    const CBlockMeans blocks(*this);
    const std::size_t count = blocks.GetAll().size();
    std::size_t faults = 0;
    ChannelGains balanced{};
    for (std::size_t i = 0; i < count; ++i) {
        const ChannelGains& mean = blocks.GetAll()[i];
        const bool isExposed = std::ranges::max(mean) >= kDarkest && std::ranges::max(mean) <= kBrightest;
        faults += !isExposed || !blocks.IsSmoothAt(i);
        for (std::size_t c = 0; c < balanced.size(); ++c)
            balanced[c] += mean[c] * GetGains()[c] * GetPreviewGains()[c];
    }
    const auto [weakest, strongest] = std::ranges::minmax(balanced);
    // Some dust does no harm.
    return count > 0 && 100 * faults <= count && weakest >= kWeakestChannel * strongest;
}
