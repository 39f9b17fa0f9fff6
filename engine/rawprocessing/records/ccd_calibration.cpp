#include "engine/rawprocessing/records/ccd_calibration.h"

#include <algorithm>
#include <stdexcept>

#include "engine/rawprocessing/records/word_arrays.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

constexpr std::size_t kVersionOffset = 8;
constexpr std::size_t kShortestHeader = 32;
// Up to the end of the serial number.
constexpr std::size_t kUsedHeaderBytes = 37;

constexpr std::uint16_t kActiveWidth = 4090;
constexpr std::uint16_t kSensorWidth = 4134;

std::uint16_t ActiveHeightFor(std::uint16_t storedHeight) {
    return storedHeight <= 4500 ? 4090 : 5450;
}

// A linear congruential generator, whose values hide the gains at the corners of a scrambled map.
class CScramblingKey {
public:
    std::uint16_t Apply(std::uint16_t value) {
        if (value < CY58_CCDCalibration::kLowestGain) return value;
        const auto scrambled = static_cast<std::uint16_t>(value ^ m_key);
        m_key = static_cast<std::uint16_t>(m_key * 25173U + 13849U);
        return scrambled;
    }

private:
    std::uint16_t m_key = 0x5A3C;
};

bool IsWithin(std::int64_t value, std::int64_t lowest, std::int64_t highest) {
    return value >= lowest && value <= highest;
}

}  // namespace

void CY58_CCDCalibration::SetGeometry(std::uint16_t width, std::uint16_t height, std::uint16_t auxiliary,
                                      std::uint32_t serial, std::span<std::uint16_t> data) {
    m_header.width = width;
    m_header.height = height;
    m_header.auxiliary = auxiliary;
    m_header.size = static_cast<std::int32_t>(kHeaderSize + 2 * m_header.ValueCount());
    m_serial = serial;
    m_data = data;
}

void CY58_CCDCalibration::UnpackHeader(CPackedReader& reader) {
    m_header.Read(reader);
    m_swapped = m_header.version >= 256;
    if (m_swapped) ByteSwapInt16Array({&m_header.version, 1});
}

template <class Source>
bool CY58_CCDCalibration::ReadRestOfHeader(Source& source) {
    if (m_header.version > CalibrationHeader::kHighestVersion) return false;
    if (static_cast<std::uint32_t>(m_header.size) < 2 * m_header.ValueCount() + kShortestHeader) return false;
    if (m_header.version >= 1) {
        for (std::uint16_t& level : m_levels) {
            level = source.ReadUInt16();
        }
    }
    if (m_header.version >= 2) m_serial = source.ReadUInt32();
    return true;
}

template <class Sink>
void CY58_CCDCalibration::WriteHeader(Sink& sink) const {
    m_header.Write(sink);
    WriteWords(sink, m_levels);
    sink.WriteUInt32(m_serial);
    for (std::size_t i = kUsedHeaderBytes; i < kHeaderSize; ++i) {
        sink.WriteUInt8(0);
    }
}

bool CY58_CCDCalibration::Unpack(std::span<const std::uint8_t> block) {
    CPackedReader reader(block);
    UnpackHeader(reader);
    return reader.IsOK() && m_header.version <= CalibrationHeader::kHighestVersion &&
           m_header.signature >> 16 == 0xFFFF;
}

bool CY58_CCDCalibration::UnpackBlock(std::span<const std::uint8_t> block, bool convert) {
    CPackedReader reader(block);
    UnpackHeader(reader);
    if (!ReadRestOfHeader(reader) || !reader.IsOK()) return false;

    const std::uint16_t activeHeight = ActiveHeightFor(m_header.height);
    const bool cut = convert && (m_header.width != kActiveWidth || m_header.height != activeHeight);
    if (!m_data.empty() && !(cut ? UnpackActiveArea(block) : UnpackValues(block))) return false;
    if (convert) {
        m_header.version = 2;
        SetGeometry(kActiveWidth, activeHeight, m_header.auxiliary, m_serial, m_data);
    }
    return true;
}

bool CY58_CCDCalibration::UnpackValues(std::span<const std::uint8_t> block) {
    if (m_data.size() < m_header.ValueCount()) return false;
    const std::span<std::uint16_t> values = m_data.first(m_header.ValueCount());
    if (!CPackedReader(block, GetDataOffset()).ReadArray(values)) return false;
    if (m_swapped) ByteSwapInt16Array(values);
    return true;
}

// Keeps some of the masked rows and columns as the margins of the frame.
bool CY58_CCDCalibration::UnpackActiveArea(std::span<const std::uint8_t> block) {
    struct ColumnRun {
        std::size_t first, count;
    };
    constexpr ColumnRun runs[] = {{24, 3}, {37, 4080}, {4127, 7}};
    constexpr std::size_t marginRows = 6;
    constexpr std::size_t rowsBeforeMargin = 10;
    constexpr std::size_t rowsSkipped = 22;

    const std::size_t rows = ActiveHeightFor(m_header.height);
    CPackedReader reader(block, GetDataOffset());
    if (m_header.width < kSensorWidth || m_header.height < rows + rowsSkipped) return false;
    if (m_data.size() < rows * kActiveWidth || !reader.Holds(2 * m_header.ValueCount())) return false;

    std::size_t filled = 0;
    for (std::size_t row = 0; row < rows; ++row) {
        const std::size_t storedRow = row + (row < marginRows ? rowsBeforeMargin : rowsSkipped);
        for (const ColumnRun& run : runs) {
            reader.Seek(GetDataOffset() + 2 * (storedRow * m_header.width + run.first));
            reader.ReadArray(m_data.subspan(filled, run.count));
            filled += run.count;
        }
    }
    if (m_swapped) ByteSwapInt16Array(m_data.first(filled));
    return true;
}

bool CY58_CCDCalibration::Pack(std::span<std::uint8_t> block) const {
    CPackedWriter writer(block);
    WriteHeader(writer);
    if (m_data.empty()) return writer.IsOK();
    if (m_data.size() < m_header.ValueCount() || block.size() < static_cast<std::uint32_t>(m_header.size)) {
        return false;
    }
    if (m_swapped) {
        PackScrambled(writer);
    } else {
        writer.WriteArray(m_data.first(m_header.ValueCount()));
    }
    m_header.StoreCheckWord(block);
    return writer.IsOK();
}

void CY58_CCDCalibration::PackScrambled(CPackedWriter& writer) const {
    constexpr std::int32_t cornerSize = 500;
    CScramblingKey key;
    const std::uint16_t* value = m_data.data();
    for (std::int32_t row = 0; row < m_header.height; ++row) {
        const bool isCornerRow = IsWithin(row, 20, 518) || row > m_header.height - cornerSize;
        for (std::int32_t column = 0; column < m_header.width; ++column, ++value) {
            const bool isCornerColumn = column < cornerSize || column >= m_header.width - cornerSize;
            writer.WriteUInt16(isCornerRow && isCornerColumn ? key.Apply(*value) : *value);
        }
    }
}

bool CY58_CCDCalibration::Read(CStream& stream) {
    const std::int64_t start = stream.Tell();
    if (!HoldsBytes(stream, kShortestHeader)) return false;
    m_header.Read(stream);
    if (!ReadRestOfHeader(stream)) return false;
    const std::int64_t dataStart = start + static_cast<std::int64_t>(GetDataOffset());
    if (stream.GetSize() < dataStart) return false;
    stream.Seek(dataStart);
    if (m_data.empty()) return true;
    return m_data.size() >= m_header.ValueCount() && ReadWords(stream, m_data.first(m_header.ValueCount()));
}

void CY58_CCDCalibration::Write(CStream& stream) const {
    if (!m_data.empty() && m_data.size() < m_header.ValueCount()) {
        throw std::length_error("The gain map is smaller than its header says.");
    }
    WriteHeader(stream);
    if (!m_data.empty()) WriteWords(stream, m_data.first(m_header.ValueCount()));
}

std::int32_t CY58_CCDCalibration::CheckBlock(std::span<const std::uint8_t> block) {
    CY58_CCDCalibration record;
    CPackedReader reader(block);
    record.UnpackHeader(reader);
    const CalibrationHeader& header = record.m_header;
    const auto values = static_cast<std::int64_t>(header.ValueCount());
    const bool plausible = reader.IsOK() && header.version <= 100 && header.auxiliary <= 100 &&
                           IsWithin(header.date.year, 2000, 2100) && IsWithin(header.date.month, 1, 12) &&
                           IsWithin(header.date.day, 1, 31) && IsWithin(header.width, 500, 10000) &&
                           IsWithin(header.height, 500, 10000) &&
                           IsWithin(header.size, 14 * values / 8, 2 * values + 2000);
    return plausible ? header.size : 0;
}

void CY58_CCDCalibration::SwapBlockData(std::span<std::uint8_t> chunk, std::size_t offset) {
    if (offset <= kVersionOffset && offset + chunk.size() >= kVersionOffset + 2) {
        std::uint8_t* version = &chunk[kVersionOffset - offset];
        if (version[0] == 0) std::swap(version[0], version[1]);
    }
    for (std::size_t i = std::max(offset, kHeaderSize) - offset; i + 1 < chunk.size(); i += 2) {
        std::swap(chunk[i], chunk[i + 1]);
    }
}
