#include "Win/Source/framework/system/platform_ptr.h"

#include <atomic>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/system/system_version.h"
#include "platform/base/system_memory.h"

// Previews lie in these blocks, and SIMD registers are slow to write across the border of two cache lines.
constexpr std::align_val_t kCacheLine{64};

static std::atomic<bool> usesSystemMemory = false;

void InitPlatformMemoryMode() {
    static const bool decided = IsWindows9x() || !GetDebugOptions()->useCppAllocation;
    usesSystemMemory = decided;
}

void PlatformBlockDeleter::operator()(std::uint8_t* data) const {
    if (systemBytes > 0)
        FreeSystemMemory(data, systemBytes);
    else
        ::operator delete[](data, kCacheLine);
}

CPlatformPtr::Block CPlatformPtr::MakeBlock(std::size_t bytes) {
    if (usesSystemMemory) {
        if (std::uint8_t* data = AllocateSystemMemory(bytes)) return Block(data, PlatformBlockDeleter{bytes});
    }
    return Block(new (kCacheLine, std::nothrow) std::uint8_t[bytes]);
}
