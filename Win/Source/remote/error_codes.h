#pragma once

#include <cstdint>

// The remote-control protocol's name of an error code; null for a code without one.
const char* ErrorCodeName(std::int32_t code);
