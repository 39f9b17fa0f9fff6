#pragma once

#include <cstdint>
#include <memory>
#include <new>

// Decides once, at the program's start, whether the blocks come from the system (on older systems, and when
// the debug options ask for it) or from the run time. Before that they come from the run time.
void InitPlatformMemoryMode();

// Knows where a block is from.
struct PlatformBlockDeleter {
    std::size_t systemBytes = 0;
    void operator()(std::uint8_t* data) const;
};

// One block of raw memory with a label of its owner's.
class CPlatformPtr {
public:
    // The new block, whose contents are left to chance, takes the former one's place; -1 keeps the label.
    // Null when there is not enough memory. For 0 bytes nothing changes.
    std::uint8_t* Allocate(std::uint32_t bytes, std::int32_t tag = -1) {
        if (bytes == 0) return nullptr;
        Free();
        if (tag != -1) m_tag = tag;
        m_data = MakeBlock(bytes);
        m_size = m_data ? bytes : 0;
        return m_data.get();
    }
    void Free() {
        m_data.reset();
        m_size = 0;
    }

    std::uint8_t* GetData() const { return m_data.get(); }
    std::uint32_t GetSize() const { return m_size; }
    std::int32_t GetTag() const { return m_tag; }

private:
    using Block = std::unique_ptr<std::uint8_t[], PlatformBlockDeleter>;
    static Block MakeBlock(std::size_t bytes);

    Block m_data;
    std::uint32_t m_size = 0;
    std::int32_t m_tag = -1;
};

// Null for 0 bytes, too.
inline std::unique_ptr<std::uint8_t[]> NewByteArrayNoThrow(std::size_t bytes) {
    return std::unique_ptr<std::uint8_t[]>(bytes > 0 ? new (std::nothrow) std::uint8_t[bytes] : nullptr);
}
