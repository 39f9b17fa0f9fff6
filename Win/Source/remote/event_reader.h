#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Win/Source/remote/events.h"

// The event as it travels: its length, then its record.
std::vector<std::uint8_t> PackEvent(const CEventHeader& event);

// Cuts the bytes of one connection into events, however they were split on the way. It trusts none of them.
class CEventReader {
public:
    static constexpr std::uint32_t kLargestEvent = 16 * 1024;

    void Append(std::span<const std::uint8_t> bytes);
    // Null while the next one is not whole. Throws std::runtime_error for one that is malformed or too
    // large; nothing after it can be read.
    std::unique_ptr<CEventHeader> TakeEvent();
    bool IsEmpty() const { return m_taken == m_bytes.size(); }

private:
    std::vector<std::uint8_t> m_bytes;
    std::size_t m_taken = 0;
};
