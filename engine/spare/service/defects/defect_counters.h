// What the entries of DefectSummary::m_nDefectCounts count, for each family of sensors.
#pragma once

namespace Variant2Counter {
enum { kAllPixels, kSingleColumns, kSpots, kClusters, kSinglePixels, kDoubleColumns };
}

namespace Variant3Counter {
// The values are positions in the array, so an entry inserted in the middle shifts all later ones.
// Equal names differ between families: kDeadColumns is 5 here and 4 in Variant4Counter.
enum {
    kBrightColumns1,
    kBrightColumns2,
    kBrightColumns3,
    kFaintPoints,
    kStrongPoints,
    kDeadColumns,
    kNearColumns,
    kAwayColumns,
    kBrightPoints,
    kDarkPoints,
    kClusters,
    kLoliteColumns,
    kExtraColumns
};
}

// Variants 6 and 7 too.
namespace Variant4Counter {
enum {
    kDarkFieldColumns,
    kSaturatedColumns,
    kDarkFieldPixels,
    kDarkFieldClusters,
    kDeadColumns,
    kBrightColumns,
    kDarkColumns,
    kBrightPixels,
    kDarkPixels,
    kBrightFieldClusters,
    kLoliteBrightColumns,
    kLoliteDarkColumns,
    kOtherColumns,
    kLongDarkPixels
};
}

// These variants share one set of tests, in which variant 7 has its own dark limits and window
// size.
constexpr bool UsesVariant4Analysis(int variant) {
    return variant == 4 || variant == 6 || variant == 7;
}
