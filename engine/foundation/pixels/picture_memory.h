// Memory for the samples of whole pictures. The system hands out new memory in small pages, and to take over
// tens of thousands of them costs more time than to fill them; so this asks for large ones.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

struct FreePicture {
    void operator()(std::uint16_t* samples) const { std::free(samples); }
};
using PictureMemory = std::unique_ptr<std::uint16_t[], FreePicture>;

// Not initialised. Throws std::bad_alloc.
PictureMemory AllocatePicture(std::size_t sampleCount);
