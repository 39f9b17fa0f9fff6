/*
 * Maps and unmaps anonymous memory, which arrives filled with zeros, and can ask for huge pages.
 */
#include "platform/base/system_memory.h"

#include <sys/mman.h>

#include <memory>

std::uint8_t* AllocateSystemMemory(std::size_t bytes) {
    void* data = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return data == MAP_FAILED ? nullptr : static_cast<std::uint8_t*>(data);
}

void FreeSystemMemory(std::uint8_t* data, std::size_t bytes) {
    munmap(data, bytes);
}

void PreferHugePages(void* data, std::size_t bytes) {
    constexpr std::size_t hugePage = 2 * 1024 * 1024;
    // std::align moves data up to a 2 MB boundary and shortens bytes to match; it fails when no
    // whole huge page fits.
    if (data && std::align(hugePage, hugePage, data, bytes))
        madvise(data, bytes / hugePage * hugePage, MADV_HUGEPAGE);
}
