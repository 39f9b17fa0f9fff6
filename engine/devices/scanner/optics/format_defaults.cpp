// The optics of each scanner model as it leaves the factory, before its own calibration.

#include "engine/devices/scanner/optics/optics_table.h"
#include "engine/pipeline/source/scanner_models.h"

namespace {

// Combines the bits of the given models into one mask. At least one code is needed, since a fold
// over | has no value for an empty pack. The cast undoes the promotion to int.
constexpr std::uint16_t Models(auto... codes) {
    return static_cast<std::uint16_t>((GetScannerModelBit(codes) | ...));
}

// Each model stands in one group only, and no two rows give the same model the same key. Were two
// to match, FindDefault would take the first and ApplyFormatDefaults would leave the last.
constexpr std::uint16_t kBirch = Models(kScannerBirch);
// These differ from kBirch in their fixed formats: key 8 takes the place of key 0, and key 1 means
// 3200 instead of 2400.
constexpr std::uint16_t kLaterBirch = Models(kScannerBirchII, kScannerBirchIII);
constexpr std::uint16_t kDrums = Models(kScannerT50, kScannerT40, kScannerT70, kScannerTQ);
// Neither this model nor kT20 has rows for the calibrated keys 3, 16, 7 and 18, so no lens can be
// fitted from their defaults alone.
constexpr std::uint16_t kAlder = Models(kScannerAlder);
constexpr std::uint16_t kT20 = Models(kScannerT20);
// They share their calibrated rows with kT55. The masks must stay constants: kCedars | kT55 is an
// int, which braces narrow to 16 bits only when its value is known to fit.
constexpr std::uint16_t kCedars = Models(kScannerCedar, kScannerCedarIII);
constexpr std::uint16_t kT55 = Models(kScannerT55);

// clang-format off
// Models, frame category, key, nominal resolution, {focus, zoom, value}.
constexpr FormatDefault kFormatDefaults[] = {
    {kBirch, kCategoryFilm, 0, 4800, {242250, 1009850, 43000}},
    {kBirch, kCategoryFilm, 1, 2400, {460600, 869750, 25800}},
    {kBirch, kCategoryFilm, 2, 1600, {439650, 729500, 25800}},
    {kBirch, kCategoryFilm, 3, 0, {242250, 1009850, 480000}},
    {kBirch, kCategoryFilm, 4, 687, {13950, 167800, 18000}},
    {kBirch, kCategoryFilm, 5, 1600, {439650, 729500, 25800}},
    {kBirch, kCategoryFilm, 6, 1200, {359350, 589000, 25800}},
    {kBirch, kCategoryFilm, 7, 0, {359350, 589000, 120000}},
    {kBirch, kCategoryFilm, 15, 0, {0, 0, 3000}},
    {kBirch, kCategoryFilm, 16, 0, {460600, 869750, 240000}},
    {kBirch, kCategoryFilm, 18, 0, {13950, 167800, 68700}},

    {kLaterBirch, kCategoryFilm, 1, 3200, {461200, 875800, 25800}},
    {kLaterBirch, kCategoryFilm, 2, 1800, {399600, 655700, 25800}},
    {kLaterBirch, kCategoryFilm, 3, 0, {299500, 1000000, 576000}},
    {kLaterBirch, kCategoryFilm, 4, 960, {60000, 218000, 18000}},
    {kLaterBirch, kCategoryFilm, 5, 1800, {399600, 655700, 25800}},
    {kLaterBirch, kCategoryFilm, 6, 1440, {316000, 530000, 25800}},
    {kLaterBirch, kCategoryFilm, 7, 0, {316000, 530000, 144000}},
    {kLaterBirch, kCategoryFilm, 8, 5760, {299500, 1000000, 43000}},
    {kLaterBirch, kCategoryFilm, 15, 0, {0, 0, 4000}},
    {kLaterBirch, kCategoryFilm, 16, 0, {466000, 834000, 280000}},
    {kLaterBirch, kCategoryFilm, 18, 0, {60000, 218000, 96000}},

    {kDrums, kCategoryFilm, 1, 1, {0, 0, 15500}},
    {kDrums, kCategoryFilm, 3, 0, {289000, 980000, 576000}},
    {kDrums, kCategoryPrint, 4, 1, {0, 0, -7000}},
    {kDrums, kCategoryFilm, 7, 0, {309000, 514000, 144000}},
    {kDrums, kCategoryFilm, 15, 0, {0, 0, 4000}},
    {kDrums, kCategoryFilm, 16, 0, {458000, 816000, 280000}},
    {kDrums, kCategoryFilm, 18, 0, {51000, 203000, 96000}},

    {kAlder, kCategoryLongFilm, 0, 1, {0, 0, 14000}},
    {kAlder, kCategoryFilm, 1, 1, {0, 0, 23000}},
    {kT20, kCategoryLongFilm, 0, 1, {0, 0, 20500}},
    {kT20, kCategoryFilm, 1, 1, {0, 0, 48500}},
    {kAlder | kT20, kCategoryFilm, 15, 1, {0, 0, 4000}},

    {kCedars | kT55, kCategoryFilm, 3, 0, {131500, 713624, 576000}},
    {kCedars | kT55, kCategoryFilm, 7, 0, {236400, 375200, 180000}},
    {kCedars | kT55, kCategoryFlatbed, 9, 0, {847800, 1146300, 320000}},
    {kCedars | kT55, kCategoryFlatbed, 14, 0, {30000, 37700, 65000}},
    {kCedars | kT55, kCategoryFilm, 15, 0, {0, 0, 4000}},
    {kCedars | kT55, kCategoryFilm, 16, 0, {302000, 552500, 280000}},
    {kCedars | kT55, kCategoryFlatbed, 17, 0, {795700, 939100, 180000}},
    {kCedars | kT55, kCategoryFilm, 18, 0, {154200, 252600, 144000}},
    {kCedars | kT55, kCategoryFlatbed, 19, 0, {415500, 454700, 92800}},

    {kCedars, kCategoryFilm, 1, 3200, {294800, 588800, 67000}},
    {kCedars, kCategoryFilm, 2, 1800, {236400, 375200, 67000}},
    {kCedars, kCategoryFilm, 6, 1440, {154200, 252600, 67000}},
    {kCedars, kCategoryFilm, 8, 5760, {131500, 713624, 85000}},
    {kCedars, kCategoryFlatbed, 10, 3251, {847800, 1146300, 16500}},
    {kCedars, kCategoryFlatbed, 11, 1858, {795700, 939100, 16500}},
    {kCedars, kCategoryFlatbed, 12, 928, {415500, 454700, 16500}},
    {kCedars, kCategoryFlatbed, 13, 650, {30000, 37700, 16500}},

    {kT55, kCategoryFilm, 1, 1, {0, 0, 16000}},
    {kT55, kCategoryFlatbed, 10, 1, {0, 0, 0}},
};
// clang-format on

}  // namespace

// The view reaches into a constant that lasts as long as the program, so the row pointers that
// FindDefault returns stay valid.
std::span<const FormatDefault> GetFormatDefaults() {
    return kFormatDefaults;
}

// Every category but the flatbed gets the drum keys. The arrays must be static, as the returned
// span only points to them.
std::span<const std::int32_t, 4> GetStandardKeys(FrameCategory category) {
    // The order is by falling resolution, which GetFormatKeyForResolution relies on: the defaults
    // of kBirch are 4800, 2400, 1200 and 687.
    static constexpr std::int32_t drumKeys[] = {3, 16, 7, 18};
    static constexpr std::int32_t flatbedKeys[] = {9, 17, 19, 14};
    return category == kCategoryFlatbed ? flatbedKeys : drumKeys;
}
