// The names of camera backs and of camera bodies, by the codes that the backs report and captures store.
#pragma once

#include <cstdint>

inline constexpr const char* kUnknownModelName = "Unknown";

const char* BackModelName(std::int32_t modelCode);
// "Generic" for a body code, 100 to 255, without a name of its own.
const char* CameraBodyName(std::int32_t bodyCode);
