// Which camera bodies go with which backs and adapters.
#pragma once

#include <cstdint>

// Codes of the adapter plate between a bank back and its body.
constexpr std::uint8_t kAdapterZ7S = 10;
constexpr std::uint8_t kAdapterFlashSync = 11;

// Bodies whose shutter and aperture a back can set.
bool IsControlledByAllBacks(std::int32_t body);
bool IsControlledByBankBacks(std::int32_t body);
bool IsRolleiWithControls(std::int32_t body);

// The code that a bank back has for a body, kBodyUnsupported when it has none; and the way back.
std::int32_t ToBankBodyCode(std::int32_t body);
std::int32_t FromBankBodyCode(std::int32_t code);

// What the user may choose for a bank back: at all, and with a certain adapter.
bool IsOfferedForBankBacks(std::int32_t body);
bool IsOfferedForAdapter(std::int32_t body, std::uint8_t adapter);
// False only where the back must not be told of that body.
bool FitsAdapter(std::int32_t body, std::uint8_t adapter);
