// Fetches the raw lines of a film scanner in blocks as large as its transport takes.
#pragma once

#include <cstdint>
#include <vector>

// What the buffer asks of the scanner.
class CScanDataSource {
public:
    virtual ~CScanDataSource() = default;

    // Reads whole lines of 16-bit samples. Reports transport errors itself.
    virtual std::int16_t ReadScanData(std::uint16_t* buffer, std::int32_t sampleCount, std::uint8_t dataType,
                                      std::int32_t lineCount) = 0;
    // The largest transfer in bytes.
    virtual std::int32_t GetMaxTransferSize() const = 0;
    // Older protocols deliver one line for each read.
    virtual bool ReadsSeveralLines() const = 0;
};

class CReadBuffer {
public:
    // Reads the first block at once.
    CReadBuffer(std::int32_t totalLines, std::int32_t width, std::uint8_t dataType, CScanDataSource& scanner,
                std::int32_t maximumLines);

    // Valid until the next call. Behind the last line of the scan it is the last line again.
    std::uint16_t* NextLine();
    // Reads this many lines at once, at most a block.
    void Refill(std::int32_t lines);

private:
    CScanDataSource& m_scanner;
    std::int32_t m_totalLines;
    std::int32_t m_samplesPerLine;
    std::uint8_t m_dataType;
    std::int32_t m_blockLines;
    std::vector<std::uint16_t> m_block;
    std::int32_t m_linesInBlock = 0;
    std::int32_t m_nextInBlock = 0;
    std::int32_t m_linesDelivered = 0;
};
