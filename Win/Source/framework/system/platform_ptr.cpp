#include "Win/Source/framework/system/platform_ptr.h"

#include <atomic>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/system/system_version.h"
#include "platform/base/system_memory.h"

static std::atomic<bool> usesSystemMemory = false;

void InitPlatformMemoryMode() {
    static const bool decided = IsWindows9x() || !GetDebugOptions()->useCppAllocation;
    usesSystemMemory = decided;
}

void PlatformBlockDeleter::operator()(std::uint8_t* data) const {
    if (systemBytes > 0)
        FreeSystemMemory(data, systemBytes);
    else
        delete[] data;
}

CPlatformPtr::Block CPlatformPtr::MakeBlock(std::size_t bytes) {
    if (usesSystemMemory) {
        if (std::uint8_t* data = AllocateSystemMemory(bytes)) return Block(data, PlatformBlockDeleter{bytes});
    }
    return Block(new (std::nothrow) std::uint8_t[bytes]);
}
