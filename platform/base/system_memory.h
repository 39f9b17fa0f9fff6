// Memory straight from the system, in whole pages. Freeing it gives it back at once.
#pragma once

#include <cstddef>
#include <cstdint>

// Null when there is not enough.
std::uint8_t* AllocateSystemMemory(std::size_t bytes);
// With the size that was asked for.
void FreeSystemMemory(std::uint8_t* data, std::size_t bytes);

// For a large block that nothing has touched yet: the system may supply it in huge pages, which makes filling
// it several times faster.
void PreferHugePages(void* data, std::size_t bytes);
