/*
 * Loads the edition back's pixel correction from a file into memory and writes it out as raw
 * pictures for diagnosis. The header is read and checked first, because its offsets, sizes and
 * flags tell where the sections lie and how they are coded. Row kernels, defect lists and images
 * are then unpacked in turn, each checking its length before it allocates or reads. A failure in
 * one of them discards the whole object, so the row getters never meet a half-filled state.
 */
#include "engine/calibration/edition/pixel_correction.h"

#include <algorithm>
#include <exception>

#include "engine/calibration/edition/value_code.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawprocessing/dump_file.h"

namespace {

// Both are well above what the sensor needs.
constexpr std::int64_t kLongestFile = 192 << 20;
// Limits the black rows and the image separately, before memory is taken for them.
constexpr std::size_t kMostPixels = 16 << 20;

// The byte count is twice the number of elements, so Value has to be a 16-bit type.
template <class Value>
void DumpIntoWorkingFolder(const char* name, const std::vector<Value>& image) {
    WriteDumpFileInWorkingFolder(name, {reinterpret_cast<const char*>(image.data()), 2 * image.size()});
}

}  // namespace

// The used entries stay sorted by key, each key once. With keys 100 and 300, a new 200 moves 300
// up by one place, while a second 300 just replaces the value.
void CBackPixelCorrection::SetRangeEntry(std::uint16_t key, std::uint16_t value) {
    const auto end = m_header.ranges.begin() + m_header.rangeCount;
    const auto place =
        std::find_if(m_header.ranges.begin(), end, [key](const auto& range) { return range[0] >= key; });
    if (place == end || (*place)[0] != key) {
        if (end == m_header.ranges.end()) return;
        // Copying from the back is needed because source and destination overlap.
        std::copy_backward(place, end, end + 1);
        ++m_header.rangeCount;
    }
    *place = {key, value};
}

bool CBackPixelCorrection::Read(CStream& file) {
    std::vector<std::uint8_t> bytes(std::clamp<std::int64_t>(file.GetSize(), 0, kLongestFile));
    if (!bytes.empty()) {
        file.Seek(0);
        // After a short read just the bytes that arrived count; a header that announces more is
        // then refused.
        bytes.resize(file.Read(bytes.data(), static_cast<std::int32_t>(bytes.size())));
    }
    if (!Read(bytes)) return false;
    DumpIntoWorkingFolder("blackDump.raw", m_blackAndOffsets);
    DumpIntoWorkingFolder("gainDump.raw", m_gains);
    return true;
}

// The reset after a failure also drops attached frames, the crosstalk model and the noise limit.
bool CBackPixelCorrection::Read(std::span<const std::uint8_t> file) {
    if (ReadSections(file)) return true;
    *this = {};
    return false;
}

bool CBackPixelCorrection::ReadSections(std::span<const std::uint8_t> file) {
    const PixelCorrectionHeader& h = m_header;
    if (!m_header.Read(file) || h.fileLength > file.size() || h.headerLength > h.fileLength) return false;
    // With flags of zero, magic, block size and version are not checked.
    if (h.flags != 0 && (h.magic != h.kMagic || h.headerLength > h.kBlockSize || h.version < 5)) return false;
    const std::array offsets{h.defectsOffset, h.rowKernelsOffset, h.blackOffset, h.offsetGainOffset};
    // Offsets within the file keep the calls of subspan below valid. The width must be even
    // because ReadImages takes pixels in pairs, and a count above zero makes IsLoaded true after
    // success.
    if (std::ranges::max(offsets) > h.fileLength || h.rangeCount > h.ranges.size() || h.kernelShift > 30 ||
        h.width % 2 != 0 || h.GetPixelCount() == 0 || h.GetPixelCount() > kMostPixels) {
        return false;
    }
    file = file.first(h.fileLength);
    // The defect lists have no length of their own, so they end at the nearest section behind them
    // or at the end of the file. With defects at 1000 and the others at 800, 5000 and 9000, they
    // end at 5000.
    std::uint32_t defectsEnd = h.fileLength;
    for (const std::uint32_t offset : offsets) {
        if (offset > h.defectsOffset) defectsEnd = std::min(defectsEnd, offset);
    }
    return ReadRowKernels(file.subspan(h.rowKernelsOffset)) &&
           ReadDefectLists(file.first(defectsEnd).subspan(h.defectsOffset)) &&
           ReadImages(file.subspan(h.blackOffset), file.subspan(h.offsetGainOffset));
}

bool CBackPixelCorrection::ReadRowKernels(std::span<const std::uint8_t> section) {
    if (section.size() < m_header.height * m_header.kKernelRecordSize) return false;
    m_kernels.resize(m_header.height);
    std::size_t offset = 0;
    for (RowKernels& kernels : m_kernels) {
        // Ten taps of two bytes for each row, with the even and odd kernels interleaved as
        // GetStoredTaps lists them.
        for (std::int16_t* tap : GetStoredTaps(kernels))
            *tap = static_cast<std::int16_t>(ReadLittleEndian(section, std::exchange(offset, offset + 2), 2));
    }
    return true;
}

bool CBackPixelCorrection::ReadDefectLists(std::span<const std::uint8_t> section) {
    // It doesn't check the length itself, so each use needs enough bytes ensured before it.
    const auto take = [&] {
        const auto word = static_cast<std::uint16_t>(ReadLittleEndian(section, 0, 2));
        section = section.subspan(2);
        return word;
    };
    m_defects.assign(m_header.height, {});
    for (std::vector<PixelDefect>& row : m_defects) {
        if (section.size() < 2) return false;
        const std::size_t count = take();
        if (count > INT16_MAX || section.size() < 4 * count) return false;
        row.resize(count);
        // The braces evaluate from left to right, so the column is taken before the flags. The
        // words 2, 10, 255, 40, 3 make two defects, in columns 10 and 40.
        for (PixelDefect& defect : row)
            defect = {take(), take()};
    }
    return true;
}

bool CBackPixelCorrection::ReadImages(std::span<const std::uint8_t> blackSection,
                                      std::span<const std::uint8_t> pixelSection) {
    const std::size_t blackCount = std::size_t{m_header.blackRows} * m_header.width;
    const std::size_t pixelCount = m_header.GetPixelCount();
    CValueReader black(blackSection, m_header.flags);
    CValueReader pixels(pixelSection, m_header.flags);
    if (blackCount > kMostPixels || !black.CanHold(blackCount) || !pixels.CanHold(2 * pixelCount))
        return false;
    // The offsets follow the black rows in one vector, which is why GetOffsetRow can add blackRows
    // to its row.
    m_blackAndOffsets.resize(blackCount + pixelCount);
    m_gains.resize(pixelCount);

    // Coarse values are stored divided: with these flags a stored 5 means an offset of 20 or a
    // gain of 80.
    const std::int32_t offsetUnit = m_header.flags & m_header.kCoarseOffsets ? 4 : 1;
    const std::int32_t gainUnit = m_header.flags & m_header.kCoarseGains ? 16 : 1;
    CPredictor levels;
    for (std::size_t i = 0; i < blackCount; ++i)
        m_blackAndOffsets[i] = static_cast<std::int16_t>(black.Read(levels) * offsetUnit);
    // Offsets and gains alternate in one stream, so each needs a predictor of its own that runs on
    // through the whole image.
    CPredictor offsets;
    CPredictor gains;
    // The order is two offsets, then the two gains of the same pixels.
    for (std::size_t i = 0; i < pixelCount; i += 2) {
        for (const std::size_t pixel : {i, i + 1})
            m_blackAndOffsets[blackCount + pixel] =
                static_cast<std::int16_t>(pixels.Read(offsets) * offsetUnit);
        for (const std::size_t pixel : {i, i + 1})
            m_gains[pixel] = static_cast<std::uint16_t>(pixels.Read(gains) * gainUnit);
    }
    return black.IsOK() && pixels.IsOK();
}

void CBackPixelCorrection::WriteDumpFile(CStream& file) const {
    if (!IsLoaded()) return;
    const auto write = [&](auto values) {
        file.Write(values.data(), static_cast<std::int32_t>(values.size_bytes()));
    };
    std::vector<std::uint16_t> row(m_header.width);
    for (std::int32_t y = 0; y < m_header.blackRows; ++y)
        write(GetBlackRow(y));
    for (std::int32_t y = 0; y < m_header.height; ++y) {
        // Signed offsets are shifted into the unsigned range, so that zero appears as 32768.
        std::ranges::transform(GetOffsetRow(y), row.begin(),
                               [](std::int32_t offset) { return offset + 32768; });
        write(std::span(row));
    }
    write(std::span(m_gains));
    for (const std::vector<PixelDefect>& defects : m_defects) {
        std::ranges::fill(row, 0);
        for (const PixelDefect& defect : defects) {
            // Columns are not limited when they are read, so those beyond the width are skipped
            // here. The shift makes the flags visible: kUncorrected, 0x200, becomes 0x8000.
            if (defect.column < row.size())
                row[defect.column] = static_cast<std::uint16_t>(defect.flags << 6);
        }
        write(std::span(row));
    }
}
