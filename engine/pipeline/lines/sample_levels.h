#pragma once

#include <cstdint>

// The highest level of the 14-bit samples that lines have.
constexpr std::int32_t kMaxLevel = 16383;
