#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/rawprocessing/records/calibration_header.h"

class CStream;

// The gain map of a back of type 3 or 5, as a block of the back's memory and as a ".ccd" file: 0x8000 is 1.0,
// and values below 4096 mark defects. The values lie in a buffer of the caller's; without one only the header
// is read or written. A reader fails, and fills nothing, when buffer or data are too small.
class CY58_CCDCalibration {
public:
    static constexpr std::uint32_t kSignature = 0xFFFF0001;
    static constexpr std::uint16_t kLowestGain = 4096;
    static constexpr std::size_t kHeaderSize = 64;

    void SetGeometry(std::uint16_t width, std::uint16_t height, std::uint16_t auxiliary, std::uint32_t serial,
                     std::span<std::uint16_t> data);
    void SetData(std::span<std::uint16_t> data) { m_data = data; }
    void SetLevels(const std::array<std::uint16_t, 3>& levels) { m_levels = levels; }
    void SetDate(const BackDate& date) { m_header.date = date; }
    // Pack then scrambles the corners of the map.
    void SetSwapped(bool swapped) { m_swapped = swapped; }

    const CalibrationHeader& GetHeader() const { return m_header; }
    const std::array<std::uint16_t, 3>& GetLevels() const { return m_levels; }
    // 0 before version 2.
    std::uint32_t GetSerial() const { return m_serial; }
    bool IsSwapped() const { return m_swapped; }

    // Reads the first 27 bytes only; true when they are those of a calibration record.
    bool Unpack(std::span<const std::uint8_t> block);
    // With `convert`, the active area is cut out of a map of the whole sensor.
    bool UnpackBlock(std::span<const std::uint8_t> block, bool convert);
    bool Pack(std::span<std::uint8_t> block) const;
    bool Read(CStream& stream);
    void Write(CStream& stream) const;

    // The size of a block whose header is plausible, else 0.
    static std::int32_t CheckBlock(std::span<const std::uint8_t> block);
    // Turns a chunk that begins at this offset of a packed block into the swapped form.
    static void SwapBlockData(std::span<std::uint8_t> chunk, std::size_t offset);

private:
    void UnpackHeader(CPackedReader& reader);
    template <class Source>
    bool ReadRestOfHeader(Source& source);
    template <class Sink>
    void WriteHeader(Sink& sink) const;
    std::size_t GetDataOffset() const { return m_header.version == 0 ? 32 : kHeaderSize; }
    bool UnpackValues(std::span<const std::uint8_t> block);
    bool UnpackActiveArea(std::span<const std::uint8_t> block);
    void PackScrambled(CPackedWriter& writer) const;

    CalibrationHeader m_header{.signature = kSignature, .version = 2, .date = {}};
    std::array<std::uint16_t, 3> m_levels{0x8000, 0x8000, 0x8000};
    std::uint32_t m_serial = 0;
    std::span<std::uint16_t> m_data;
    bool m_swapped = false;
};
