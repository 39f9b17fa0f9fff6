// A ring of lines between a scanner and the correction of its lines, sized from a memory budget. One thread
// fills and empties it.
#pragma once

#include <cstdint>
#include <memory>

class CLineBuffer {
public:
    // The budget is in bytes; a ring has at least two slots and holds one line less than it has slots. With
    // too little memory it becomes shorter, and is not valid when not even a short one can be had.
    CLineBuffer(std::int32_t width, std::int64_t budget);

    bool IsValid() const { return m_data != nullptr; }
    // A full ring drops the line.
    void Push(const std::uint16_t* line);
    // The line stays valid until the ring comes round to it. An empty ring returns the line after the last.
    std::uint16_t* Pop();
    bool IsEmpty() const { return m_writeIndex == m_readIndex; }
    bool IsFull() const { return NextIndex(m_writeIndex) == m_readIndex; }
    std::int32_t GetFreePercent() const;
    std::int32_t GetSlotCount() const { return m_slotCount; }

private:
    std::int32_t NextIndex(std::int32_t index) const { return index + 1 < m_slotCount ? index + 1 : 0; }
    std::uint16_t* GetSlot(std::int32_t index) const;

    std::unique_ptr<std::uint16_t[]> m_data;
    std::int32_t m_slotCount = 0;
    std::int32_t m_writeIndex = 0;
    std::int32_t m_readIndex = 0;
    std::int32_t m_samplesPerLine;
};
