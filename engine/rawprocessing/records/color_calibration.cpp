/*
 * Turns a colour calibration into bytes and back. ReadRecord and WriteRecord walk the same field
 * order and are templates over source and sink, so the memory block and the stream share one
 * layout. SetGeometry, SetFlags, SetIlluminant, SetTable and SetGrid end in ComputeSize, which
 * renews the size and table offset that WriteRecord stores. Grid and table stay in the caller's
 * memory, which must outlive their use here. For reading, their buffers have to be attached first,
 * since an empty span means that the part is skipped.
 */
#include "engine/rawprocessing/records/color_calibration.h"

#include <algorithm>
#include <stdexcept>

#include "engine/rawprocessing/records/word_arrays.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

constexpr std::size_t kDefaultIlluminants = 6;
// A temperature word, three gains and nine matrix factors: 2 + 6 + 18 bytes.
constexpr std::size_t kIlluminantBytes = 26;
// Up to the first illuminant, from the last one to the grid, and between the grid and the table.
constexpr std::size_t kLeadingBytes = 38;
// Four K words, nine D words and the three bytes of the grid's shape: 8 + 18 + 3.
constexpr std::size_t kCoefficientBytes = 29;
constexpr std::size_t kParameterBytes = 4;

// Signed words in steps of 1/4096 span -8 to just under 8; 1.6829 is stored as 6893 and comes back
// as about 1.68286.
constexpr double kMatrixScale = 4096;
constexpr double kKScale = 1e9;
constexpr double kDScale = 1e5;

constexpr std::array<float, 9> kDefaultMatrix = {1.6829F,  -1.0597F, 0.3768F,  -0.0335F, 1.9389F,
                                                 -0.9054F, -0.0198F, -0.9829F, 2.0026F};

// Clamps before the cast, which would be undefined for a double out of range, and truncates toward
// zero. NaN becomes -32768, because std::max keeps its first argument when the comparison fails.
std::int16_t ToSignedWord(double value) {
    return static_cast<std::int16_t>(std::min(std::max(-32768.0, value), 32767.0));
}

template <class Source>
void ReadFactors(Source& source, std::span<float> values) {
    for (float& value : values) {
        value = static_cast<float>(source.ReadInt16() / kMatrixScale);
    }
}

template <class Sink>
void WriteFactors(Sink& sink, std::span<const float> values) {
    for (const float value : values) {
        sink.WriteInt16(ToSignedWord(value * kMatrixScale));
    }
}

template <class Source>
void ReadCoefficients(Source& source, std::span<float> values, double scale) {
    for (float& value : values) {
        value = static_cast<float>(source.ReadUInt16() / scale);
    }
}

// A float that was read from a word can lie just below it, and must not lose a unit on its way back.
template <class Sink>
void WriteCoefficients(Sink& sink, std::span<const float> values, double scale) {
    // Rounding to float is off by at most about 6e-8 of the value, so this lifts it back over the
    // integer, while even 65535 rises by only 0.007 and stays below the next unit.
    constexpr double floatPrecision = 1e-7;
    for (const float value : values) {
        sink.WriteUInt16(ClampToSample(value * scale * (1 + floatPrecision)));
    }
}

}  // namespace

CY58_ColorCalibration::CY58_ColorCalibration() : m_illuminants(kDefaultIlluminants) {
    SetDefaults();
}

// Keeps the number of illuminants, hence the size checks, and the header's flags and geometry.
// Grid and table are detached, not overwritten; SetGrid comes last so that its ComputeSize sees
// both gone.
void CY58_ColorCalibration::SetDefaults() {
    std::ranges::fill(m_illuminants, Illuminant{10000, {1, 1, 1}, kDefaultMatrix});
    if (m_illuminants.size() > 0) m_illuminants[0] = {5400, {2.0194F, 1, 1.1799F}, kDefaultMatrix};
    if (m_illuminants.size() > 1) m_illuminants[1] = {3200, {1.3692F, 1, 2.0761F}, kDefaultMatrix};
    m_k = {};
    m_d = {};
    m_table = {};
    m_tableParameters = {};
    SetGrid(0, 0, 0, {});
}

void CY58_ColorCalibration::SetGeometry(std::uint16_t tableWidth, std::uint16_t tableHeight,
                                        std::uint16_t auxiliary, std::uint32_t serial) {
    m_header.width = tableWidth;
    m_header.height = tableHeight;
    m_header.auxiliary = auxiliary;
    m_serial = serial;
    ComputeSize();
}

void CY58_ColorCalibration::SetFlags(std::uint16_t flags) {
    m_header.flags = flags;
    ComputeSize();
}

void CY58_ColorCalibration::SetCoefficients(const std::array<double, 13>& coefficients) {
    // Entry i is the place of coefficients[i], so coefficients[2] goes to m_k[0]. NaN becomes 0 as
    // well, since std::max then keeps 0.0.
    float* const places[] = {&m_k[1], &m_k[3], &m_k[0], &m_k[2], &m_d[1], &m_d[0], &m_d[3],
                             &m_d[2], &m_d[5], &m_d[4], &m_d[7], &m_d[6], &m_d[8]};
    for (std::size_t i = 0; i < coefficients.size(); ++i) {
        *places[i] = static_cast<float>(std::max(0.0, coefficients[i]));
    }
}

void CY58_ColorCalibration::SetIlluminant(std::size_t index, double temperature,
                                          const std::array<double, 3>& gains,
                                          const std::array<double, 9>& matrix) {
    // Growing fills a gap with zeroed illuminants, not with the defaults: index 8 on a list of six
    // leaves 6 and 7 with zero gains and matrices.
    if (index >= m_illuminants.size()) m_illuminants.resize(index + 1);
    Illuminant& illuminant = m_illuminants[index];
    illuminant.temperature = ToSignedWord(temperature);
    std::ranges::copy(gains, illuminant.gains.begin());
    std::ranges::copy(matrix, illuminant.matrix.begin());
    ComputeSize();
}

void CY58_ColorCalibration::SetTable(std::uint16_t parameter1, std::uint16_t parameter2,
                                     std::span<std::uint16_t> table, bool packed) {
    m_tableParameters = {parameter1, parameter2};
    // Must precede SetFlags, whose ComputeSize counts the table only if one is attached.
    m_table = table;
    SetFlags(packed ? m_header.flags | kTablePacked : m_header.flags & ~kTablePacked);
}

void CY58_ColorCalibration::SetGrid(std::uint8_t columns, std::uint8_t rows, std::uint8_t entries,
                                    std::span<std::uint16_t> grid) {
    m_gridColumns = columns;
    m_gridRows = rows;
    m_gridEntries = entries;
    m_grid = grid;
    ComputeSize();
}

std::size_t CY58_ColorCalibration::GetGridWords() const {
    // For 2 columns, 3 rows and 5 entries this is 5 * (24 + 1) = 125 words; without entries it is
    // 0.
    return m_gridEntries * (std::size_t{4} * m_gridColumns * m_gridRows + 1);
}

std::size_t CY58_ColorCalibration::GetTableWords() const {
    if (!(m_header.flags & kTablePacked)) return m_header.ValueCount();
    // A packed row counts 14 bits a value, rounded up to whole words: 4080 values take 3570 words.
    return m_header.height * ((std::size_t{14} * m_header.width + 15) / 16);
}

// Six illuminants without grid and table give 38 + 156 + 29 + 4 = 227 bytes. The grid counts even
// when no buffer is attached, the table only when one is. Whatever their lengths, the size stays
// odd, which is why Pack adds one byte.
std::int32_t CY58_ColorCalibration::ComputeSize() {
    const std::size_t beforeTable = kLeadingBytes + kIlluminantBytes * m_illuminants.size() +
                                    kCoefficientBytes + 2 * GetGridWords() + kParameterBytes;
    m_tableOffset = m_table.empty() ? 0 : static_cast<std::uint32_t>(beforeTable);
    m_header.size = static_cast<std::int32_t>(beforeTable + (m_table.empty() ? 0 : 2 * GetTableWords()));
    return m_header.size;
}

bool CY58_ColorCalibration::IsPlausible() const {
    const std::uint16_t height = m_header.height;
    // The limits themselves are excluded: a width of 4000 or 4200 fails.
    return m_header.version <= CalibrationHeader::kHighestVersion && m_header.width > 4000 &&
           m_header.width < 4200 && ((height > 4000 && height < 4200) || (height > 5400 && height < 5600));
}

bool CY58_ColorCalibration::BuffersSuffice() const {
    // An empty span means not attached, and passes.
    return (m_grid.empty() || m_grid.size() >= GetGridWords()) &&
           (m_table.empty() || m_table.size() >= GetTableWords());
}

template <class Source>
bool CY58_ColorCalibration::ReadRecord(Source& source) {
    // Lengths are checked ahead of the fields, because a packed reader would deliver zeros past
    // its end.
    if (!HoldsBytes(source, kLeadingBytes)) return false;
    m_header.Read(source);
    m_serial = source.ReadUInt32();
    source.ReadUInt8();
    // Only kept: the table is read from where the parameters end, not from this offset.
    m_tableOffset = source.ReadUInt32();
    const std::size_t count = source.ReadUInt16();
    // The count comes from the data, so its bytes must be present before the list is resized to
    // it.
    if (!HoldsBytes(source, count * kIlluminantBytes + kCoefficientBytes)) return false;

    m_illuminants.resize(count);
    for (Illuminant& illuminant : m_illuminants) {
        illuminant.temperature = source.ReadInt16();
        ReadFactors(source, illuminant.gains);
        ReadFactors(source, illuminant.matrix);
    }
    ReadCoefficients(source, m_k, kKScale);
    ReadCoefficients(source, m_d, kDScale);
    m_gridColumns = source.ReadUInt8();
    m_gridRows = source.ReadUInt8();
    m_gridEntries = source.ReadUInt8();

    // Uses the flags and geometry just read, so a packed table asks for less room. Without a table
    // buffer, the table's bytes need not be present.
    const std::size_t tableBytes = m_table.empty() ? 0 : 2 * GetTableWords();
    if (!BuffersSuffice() || !HoldsBytes(source, 2 * GetGridWords() + kParameterBytes + tableBytes))
        return false;
    if (m_grid.empty()) {
        source.Seek(source.Tell() + 2 * GetGridWords());
    } else if (!ReadWords(source, m_grid.first(GetGridWords()))) {
        return false;
    }
    if (!ReadWords(source, m_tableParameters) || !IsPlausible()) return false;
    return m_table.empty() || ReadWords(source, m_table.first(GetTableWords()));
}

template <class Sink>
void CY58_ColorCalibration::WriteRecord(Sink& sink) const {
    m_header.Write(sink);
    sink.WriteUInt32(m_serial);
    sink.WriteUInt8(0);
    sink.WriteUInt32(m_tableOffset);
    sink.WriteUInt16(static_cast<std::uint16_t>(m_illuminants.size()));
    for (const Illuminant& illuminant : m_illuminants) {
        sink.WriteInt16(illuminant.temperature);
        WriteFactors(sink, illuminant.gains);
        WriteFactors(sink, illuminant.matrix);
    }
    WriteCoefficients(sink, m_k, kKScale);
    WriteCoefficients(sink, m_d, kDScale);
    sink.WriteUInt8(m_gridColumns);
    sink.WriteUInt8(m_gridRows);
    sink.WriteUInt8(m_gridEntries);
    // The size counts the grid, so zeros stand in for one that is not attached.
    for (std::size_t i = 0; i < GetGridWords(); ++i) {
        sink.WriteUInt16(m_grid.empty() ? 0 : m_grid[i]);
    }
    WriteWords(sink, m_tableParameters);
    if (!m_table.empty()) WriteWords(sink, m_table.first(GetTableWords()));
}

bool CY58_ColorCalibration::Unpack(std::span<const std::uint8_t> block, bool expand) {
    CPackedReader reader(block);
    if (expand && !m_table.empty()) {
        // A packed table takes fewer words than it has values, so ReadRecord alone would accept a
        // buffer too small to expand in. Reading the header ahead finds that out before the
        // buffers are touched.
        CalibrationHeader header;
        header.Read(reader);
        if (m_table.size() < header.ValueCount()) return false;
        reader.Seek(0);
    }
    return ReadRecord(reader) && (!expand || ExpandTable());
}

bool CY58_ColorCalibration::ExpandTable() {
    if (m_table.empty() || !(m_header.flags & kTablePacked)) return true;
    if (m_table.size() < m_header.ValueCount()) return false;
    ExpandTable14Bit(m_table.first(m_header.ValueCount()));
    // Recomputes the size for one word a value, and makes a second call do nothing.
    SetFlags(m_header.flags & ~kTablePacked);
    return true;
}

bool CY58_ColorCalibration::Pack(std::span<std::uint8_t> block) const {
    const std::size_t storedSize = StoredSizeOfBlock(static_cast<std::uint32_t>(m_header.size));
    if (!BuffersSuffice() || block.size() < storedSize) return false;
    CPackedWriter writer(block);
    WriteRecord(writer);
    // The byte that fills the last word.
    writer.WriteUInt8(0);
    // The sum runs over the bytes as stored, so it has to wait for all fields and the filler. With
    // a size of 227, the filler lies at position 226 and the record's last byte at 227, just
    // outside the sum.
    if (!m_table.empty()) m_header.StoreCheckWord(block);
    return writer.IsOK();
}

bool CY58_ColorCalibration::Read(CStream& stream) {
    return ReadRecord(stream);
}

void CY58_ColorCalibration::Write(CStream& stream) const {
    // Checked before the first byte goes out. Unlike Pack, this form adds no filler byte and does
    // not call StoreCheckWord.
    if (!BuffersSuffice()) throw std::length_error("The dark table is smaller than its header says.");
    WriteRecord(stream);
}

CCalibrationSummary::CCalibrationSummary(std::int32_t backSerial, const CY58_ColorCalibration& calibration)
    : serial(backSerial), tableParameter(calibration.GetTableParameters()[0]) {
    const auto& d = calibration.GetD();
    const auto& k = calibration.GetK();
    // SetCoefficients expects another order, so this array cannot be handed to it.
    coefficients = {d[0], d[2], d[4], d[6], d[1], d[3], d[5], d[7], d[8], k[0], k[1], k[2], k[3]};
}
