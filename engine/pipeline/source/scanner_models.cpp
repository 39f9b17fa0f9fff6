/*
 * Holds the scanner models and the take factors in constant tables and looks them up with checked
 * indexes. A model's code is its row number, so the rows must keep the order of ScannerModelCode,
 * and new models belong at the end because the codes are stored in files.
 */
#include "engine/pipeline/source/scanner_models.h"

#include <initializer_list>
#include <iterator>

namespace {

using Range = ScannerModel::Range;
using enum ScannerKind;

// Each listed category gets the same range and the others stay at 0, which means not taken.
// Holders({0}, {1200, 6300}, {650, 3300}) fills category 0 and the flatbed.
constexpr auto Holders(std::initializer_list<int> kinds, Range range, Range flatbed = {}) {
    std::array<Range, kCategoryCount> ranges{};
    for (const int kind : kinds) {
        ranges[kind] = range;
    }
    // Assigned last, so the flatbed's range comes from its own argument even if the list names
    // that category.
    ranges[kCategoryFlatbed] = flatbed;
    return ranges;
}

// clang-format off
// Name, optics class, variant optics, protocol class, kind, profile family, holder kinds with their resolutions.
constexpr ScannerModel kScannerModelTable[] = {
    {"",                    0, false, 0, kDrum,            0, {}},
    {"Rolvenfax T10",       0, false, 0, kDrum,            1, Holders({0, 4}, {715, 4800})},
    {"Rolvenfax Birch",     0, false, 1, kDrum,            1, Holders({0, 2, 4}, {715, 4800})},
    {"Rolvenfax Birch II",  1, true,  1, kDrum,            1, Holders({0, 2, 4}, {950, 6300})},
    {"Rolvenfax Birch III", 1, true,  1, kDrum,            1, Holders({0, 2, 4}, {950, 6300})},
    {"Rolvenfax T50",       1, true,  2, kDrum,            5, Holders({0, 2, 3, 4}, {950, 8000})},
    {"Rolvenfax Alder",     1, false, 1, kFixedResolution, 2, Holders({0, 1}, {3200, 3200})},
    {"Rolvenfax Cedar",     1, false, 1, kFlatbed,         3, Holders({0}, {1200, 6300}, {650, 3300})},
    {"Rolvenfax Cedar III", 1, true,  1, kFlatbed,         3, Holders({0}, {1200, 6300}, {650, 3300})},
    {"Rolvenfax T55",       1, true,  2, kFlatbed,         4, Holders({0}, {1200, 6800}, {650, 3300})},
    {"Rolvenfax T40",       1, true,  2, kDrum,            5, Holders({0, 4}, {950, 6300})},
    {"Rolvenfax T20",       1, false, 2, kFixedResolution, 6, Holders({0, 1}, {3200, 3200})},
    {"Rolvenfax T70",       1, true,  2, kDrum,            7, Holders({0, 2, 3, 4}, {950, 8000})},
    {"Rolvenfax TQ",        1, true,  2, kDrum,            7, Holders({0, 6, 7}, {950, 8000})},
};
// clang-format on

constexpr std::uint8_t kTakeFactorTable[2][6] = {{1, 2, 4, 8, 0, 0}, {1, 2, 3, 4, 6, 12}};

}  // namespace

const ScannerModel& GetScannerModel(std::int32_t code) {
    // Codes such as -1 or 14 give row 0, the nameless model with empty ranges. The reference is to
    // a constant table and stays valid.
    return kScannerModelTable[code > 0 && code < std::ssize(kScannerModelTable) ? code : 0];
}

std::int32_t GetTakeTableFactor(std::int32_t sensorKind, std::int32_t index) {
    // Any kind other than 1 uses the first row.
    const auto& row = kTakeFactorTable[sensorKind == 1];
    // Index 4 gives 6 for kind 1, but 0 for kind 0, whose row is padded. Check for 0 before
    // dividing by the result.
    return index >= 0 && index < std::ssize(row) ? row[index] : 0;
}
