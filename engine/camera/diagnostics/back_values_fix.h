// Rewrites the values in a bank back's EEPROM from a file that service has made for that very back.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

class CCameraBackProtocol;

struct BackValuesResult {
    bool succeeded = false;
    // For the user; empty when the file asked for no change.
    std::string_view text;
};

BackValuesResult FixBackValues(CCameraBackProtocol& protocol, std::span<const std::uint8_t> file);
