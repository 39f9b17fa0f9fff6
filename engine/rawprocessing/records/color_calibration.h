#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/rawprocessing/records/calibration_header.h"

class CStream;

// The colour calibration of a back of type 3 or 5, as a block of the back's memory and as a ".cvb" file:
// gains and a matrix for each illuminant, the sensor's coefficients, and its dark table. Grid and table lie
// in buffers of the caller's and are skipped without one. A reader fails, and fills neither, when a buffer or
// the data are too small.
class CY58_ColorCalibration {
public:
    static constexpr std::uint32_t kSignature = 0xFFFF8001;
    enum Flag : std::uint16_t {
        kTablePacked = 2,
        kTableLevelled = 4,
    };
    struct Illuminant {
        std::int16_t temperature = 0;
        std::array<float, 3> gains{};
        std::array<float, 9> matrix{};
    };

    CY58_ColorCalibration();

    void SetDefaults();
    void SetGeometry(std::uint16_t tableWidth, std::uint16_t tableHeight, std::uint16_t auxiliary,
                     std::uint32_t serial);
    void SetVersion(std::uint16_t version) { m_header.version = version; }
    void SetDate(const BackDate& date) { m_header.date = date; }
    void SetFlags(std::uint16_t flags);
    // In the order K2, K4, K1, K3, D2, D1, D4, D3, D6, D5, D8, D7, D9. Negative ones become 0.
    void SetCoefficients(const std::array<double, 13>& coefficients);
    void SetIlluminant(std::size_t index, double temperature, const std::array<double, 3>& gains,
                       const std::array<double, 9>& matrix);
    void SetTable(std::uint16_t parameter1, std::uint16_t parameter2, std::span<std::uint16_t> table,
                  bool packed);
    // For reading: where the table shall go.
    void SetTableBuffer(std::span<std::uint16_t> table) { m_table = table; }
    void SetGrid(std::uint8_t columns, std::uint8_t rows, std::uint8_t entries,
                 std::span<std::uint16_t> grid);
    std::int32_t ComputeSize();

    const CalibrationHeader& GetHeader() const { return m_header; }
    std::uint32_t GetSerial() const { return m_serial; }
    const std::vector<Illuminant>& GetIlluminants() const { return m_illuminants; }
    // K1 to K4 and D1 to D9.
    const std::array<float, 4>& GetK() const { return m_k; }
    const std::array<float, 9>& GetD() const { return m_d; }
    const std::array<std::uint16_t, 2>& GetTableParameters() const { return m_tableParameters; }

    bool Unpack(std::span<const std::uint8_t> block, bool expand);
    // The size is odd, so the block needs one byte more: see StoredSizeOfBlock.
    bool Pack(std::span<std::uint8_t> block) const;
    // Leaves a packed table packed.
    bool Read(CStream& stream);
    void Write(CStream& stream) const;
    // Expands the attached table if it is packed. False when its buffer is too small for that.
    bool ExpandTable();

private:
    template <class Source>
    bool ReadRecord(Source& source);
    template <class Sink>
    void WriteRecord(Sink& sink) const;
    bool IsPlausible() const;
    bool BuffersSuffice() const;
    std::size_t GetGridWords() const;
    std::size_t GetTableWords() const;

    CalibrationHeader m_header{.signature = kSignature, .date = {}};
    std::uint32_t m_serial = 0;
    std::uint32_t m_tableOffset = 0;
    std::vector<Illuminant> m_illuminants;
    std::array<float, 4> m_k{};
    std::array<float, 9> m_d{};
    std::uint8_t m_gridColumns = 0;
    std::uint8_t m_gridRows = 0;
    std::uint8_t m_gridEntries = 0;
    std::span<std::uint16_t> m_grid;
    std::array<std::uint16_t, 2> m_tableParameters{};
    std::span<std::uint16_t> m_table;
};

// What the correction of a back's raw data needs of its colour calibration: the diffusion parameters.
struct CCalibrationSummary {
    CCalibrationSummary() = default;
    explicit CCalibrationSummary(std::int32_t backSerial) : serial(backSerial) {}
    CCalibrationSummary(std::int32_t backSerial, const CY58_ColorCalibration& calibration);

    std::int32_t serial = 0;
    std::int32_t tableParameter = 0;
    // D1, D3, D5, D7, D2, D4, D6, D8, D9, K1, K2, K3, K4.
    std::array<double, 13> coefficients{};
};
