#include "platform/base/system_memory.h"

#include <sys/mman.h>

std::uint8_t* AllocateSystemMemory(std::size_t bytes) {
    void* data = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return data == MAP_FAILED ? nullptr : static_cast<std::uint8_t*>(data);
}

void FreeSystemMemory(std::uint8_t* data, std::size_t bytes) {
    munmap(data, bytes);
}
