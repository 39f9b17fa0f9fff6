/*
 * Allocates sample memory in aligned blocks of 2 MiB and, where the system can, asks for large
 * pages before anything touches it.
 */
#include "engine/foundation/pixels/picture_memory.h"

#include <new>

#if __has_include(<sys/mman.h>)
#include <sys/mman.h>
#endif

PictureMemory AllocatePicture(std::size_t sampleCount) {
    constexpr std::size_t pageBytes = std::size_t{2} << 20;
    // aligned_alloc wants a multiple of the alignment. An exact multiple gets one page more, and 0
    // samples still get one.
    const std::size_t byteCount = (sampleCount * sizeof(std::uint16_t) / pageBytes + 1) * pageBytes;
    PictureMemory memory(static_cast<std::uint16_t*>(std::aligned_alloc(pageBytes, byteCount)));
    if (!memory) throw std::bad_alloc();
#ifdef MADV_HUGEPAGE
    // Without them small pages do.
    madvise(memory.get(), byteCount, MADV_HUGEPAGE);
#endif
    return memory;
}
