#include "engine/foundation/application/constants.h"

#include <algorithm>
#include <string>

#include "engine/foundation/texts/text_helpers.h"

namespace {

constexpr std::string_view kScsiVendors[] = {"BRANTV", "TAVRIN", "MARLO", "KORVEL"};

}  // namespace

bool IsAcceptedScsiVendor(std::string_view vendor) {
    const std::size_t first = vendor.find_first_not_of(' ');
    if (first == std::string_view::npos) return false;
    const std::string name = UpperCase(vendor.substr(first, vendor.find_last_not_of(' ') - first + 1));
    return std::find(std::begin(kScsiVendors), std::end(kScsiVendors), name) != std::end(kScsiVendors);
}
