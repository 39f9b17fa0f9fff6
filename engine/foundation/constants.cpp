#include "engine/foundation/constants.h"

#include <algorithm>
#include <cctype>
#include <string>

namespace {

constexpr std::string_view kScsiVendors[] = {"BRANTV", "TAVRIN", "MARLO", "KORVEL"};

}  // namespace

bool IsAcceptedScsiVendor(std::string_view vendor) {
    const std::size_t first = vendor.find_first_not_of(' ');
    if (first == std::string_view::npos) return false;
    std::string name(vendor.substr(first, vendor.find_last_not_of(' ') - first + 1));
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::toupper(c); });
    return std::find(std::begin(kScsiVendors), std::end(kScsiVendors), name) != std::end(kScsiVendors);
}
