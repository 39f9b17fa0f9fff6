// Memory straight from the system, in whole pages. Freeing it gives it back at once.
#pragma once

#include <cstddef>
#include <cstdint>

// Null when there is not enough.
std::uint8_t* AllocateSystemMemory(std::size_t bytes);
// With the size that was asked for.
void FreeSystemMemory(std::uint8_t* data, std::size_t bytes);
