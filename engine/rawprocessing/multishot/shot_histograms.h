#pragma once

#include <array>
#include <cstdint>
#include <optional>

class CRawProcessor;

// Brings the samples of one colour site to the level of a series' first shot.
struct SiteGain {
    std::int32_t offset = 0;
    std::int32_t numerator = 1;
    std::int32_t denominator = 1;

    // No change when a level is not above 0.
    static SiteGain FromLevels(std::int32_t offset, std::int64_t firstLevel, std::int64_t ownLevel);
    bool IsNeutral() const { return offset == 0 && numerator == denominator; }
};
// By SiteAt.
using SiteGains = std::array<SiteGain, 4>;

// The black level and the brightness of a series' first shot, as its histograms tell them.
class CShotHistograms {
public:
    explicit CShotHistograms(const CRawProcessor& firstShot);

    // None when the first shot has no samples below the highlights to compare with.
    std::optional<SiteGains> Match(const CRawProcessor& laterShot) const;

private:
    struct Site {
        // The darkest 5 % and the level that they reach; no samples when they are not dark, or when that
        // level depends on a few of them.
        std::int64_t darkCount = 0;
        std::int32_t darkLevel = 0;
        // Those below the highlights whose mean can be compared.
        std::int64_t linearCount = 0;
        double linearMean = 0;
    };

    std::array<Site, 4> m_sites;
};
