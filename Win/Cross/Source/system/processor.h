#pragma once

#include <cstdint>

// What the processor can do, as ProcessorFeature bits of platform/base/system_info.h. Asked once.
std::uint32_t GetCPUFeatureFlags();
// True when it has all of them.
bool HasCPUFeature(std::uint32_t features);
bool IsGenuineIntel();
// How many bytes its SIMD instructions work on: 16, 8 or 2.
std::int32_t GetCPUVectorBytes();
