// An image, a calibration table or a file as a back sends it: a few bytes, then rows of 16-bit samples that
// are made only when they are read. Zeros follow its end.
#pragma once

#include <functional>

#include "simulators/exchange.h"

class CDataStream {
public:
    enum class Order {
        BigEndian,
        LittleEndian,
        // Little-endian, and then the two bytes of each word of the whole stream are exchanged.
        Packed,
    };
    using RowMaker = std::function<void(int row, std::span<std::uint16_t> samples)>;

    CDataStream() = default;
    explicit CDataStream(Bytes head, int width = 0, int height = 0, RowMaker makeRow = {},
                         Order order = Order::BigEndian);

    std::size_t GetSize() const { return m_head.size() + 2 * m_row.size() * m_height; }
    std::size_t GetPosition() const { return m_position; }
    void Seek(std::size_t position) { m_position = position; }
    // A packed stream is read in whole words.
    void Read(std::span<std::uint8_t> target);

private:
    std::span<const std::uint8_t> GetBytesAt(std::size_t position);

    Bytes m_head;
    int m_height = 0;
    RowMaker m_makeRow;
    Order m_order = Order::BigEndian;
    std::vector<std::uint16_t> m_row;
    int m_rowNumber = -1;
    std::size_t m_position = 0;
};

// Exchanges the two bytes of each word.
void SwapWords(std::span<std::uint8_t> bytes);

constexpr std::size_t RoundUp(std::size_t size, std::size_t block) {
    return (size + block - 1) / block * block;
}
