// What the reply to INQUIRY tells of a camera back.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "engine/camera/protocol/back_codes.h"

// Below this a bank back runs its boot program.
constexpr std::uint32_t kFirstBankFirmware = 100;

// Null for a device that the protocol cannot drive.
std::optional<BackType> GetBackTypeOfInquiry(std::span<const std::uint8_t> inquiry);
// Whether the device search offers the device to the camera; its list of names differs a little.
bool IsCameraBackInquiry(std::span<const std::uint8_t> inquiry);
// The first run of digits, at most ten of them; 0 when there is none.
std::uint64_t ReadFirstNumber(std::span<const std::uint8_t> text);
