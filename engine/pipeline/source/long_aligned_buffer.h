#pragma once

#include <cstdint>
#include <vector>

// Bytes for device transfers, whose length the transport counts in 32-bit words: at least one byte more than
// asked for, and whole words.
class CLongAlignedBuffer {
public:
    explicit CLongAlignedBuffer(std::size_t size) : m_words(size / 4 + 1) {}

    std::uint8_t* GetData() { return reinterpret_cast<std::uint8_t*>(m_words.data()); }
    const std::uint8_t* GetData() const { return reinterpret_cast<const std::uint8_t*>(m_words.data()); }
    std::size_t GetSize() const { return m_words.size() * 4; }

private:
    std::vector<std::uint32_t> m_words;
};
