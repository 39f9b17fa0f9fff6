/*
 * Corrects a readout row by row with a calibration file. The constructor checks the file once and
 * notes where each row's defect list begins; CorrectRow then subtracts black, applies gains and
 * has the defects repaired. If the file was refused, the lists stay empty, and that is how
 * CorrectRow knows to use a gain of 1 and repair nothing.
 */
#include "simulators/back/edition_correction.h"

#include <algorithm>
#include <numeric>

namespace {

enum Place : std::size_t {
    kFileLength = 4,
    kCompression = 28,
    kWidth = 44,
    kHeight = 46,
    kOffsetsAndGains = 96,
    kDefects = 104,
    kHeaderSize = 192
};
enum DefectFlag : std::uint32_t { kLeftIsGood = 0x08, kRightIsGood = 0x10, kInBadColumn = 0x100 };
constexpr std::uint32_t kUnity = 16384;

}  // namespace

CEditionCorrection::CEditionCorrection(Bytes file, int width, int height) : m_file(std::move(file)) {
    const auto getLong = [&](std::size_t offset) { return GetLittleEndian(m_file, offset, 4); };
    // The size comes first, because the other checks read fields of the header.
    if (m_file.size() < kHeaderSize || !std::equal(&m_file[0], &m_file[4], "GAIN") ||
        getLong(kFileLength) > m_file.size() || getLong(kCompression) != 0 ||
        static_cast<int>(GetWord(kWidth)) != width || static_cast<int>(GetWord(kHeight)) != height ||
        getLong(kOffsetsAndGains) + std::size_t{4} * width * height > m_file.size())
        return;
    // A list is a count and 4 bytes for each defect, so one with 3 defects is 14 bytes long.
    // Offsets, unlike pointers, stay valid when the object is copied.
    for (std::size_t list = getLong(kDefects); std::ssize(m_defectLists) < height;
         list += 2 + 4 * GetWord(list))
        m_defectLists.push_back(list);
}

void CEditionCorrection::CorrectRow(std::span<const std::uint16_t> readout, int row,
                                    std::span<std::uint16_t> image) const {
    // In a readout of 4012 columns these are 3965 to 3982, to the right of the image.
    const std::span masked = readout.last(47).first(18);
    const int black = std::accumulate(masked.begin(), masked.end(), 0) / static_cast<int>(masked.size());
    const bool isCalibrated = !m_defectLists.empty();
    // Two offsets, then two gains.
    const std::uint8_t* pairs =
        isCalibrated ? &m_file[GetLittleEndian(m_file, kOffsetsAndGains, 4) + 4 * image.size() * row]
                     : nullptr;
    for (std::size_t x = 0; x < image.size(); ++x) {
        // Two pixels share 8 bytes, with the gains in the last 4: pixel 5 has its gain at 2 * 8 +
        // 4 + 2 = 22.
        const std::size_t place = x / 2 * 8 + 4 + x % 2 * 2;
        const std::uint32_t gain = pairs ? pairs[place] | pairs[place + 1] << 8 : kUnity;
        // Even 65535 * 65535 fits in 32 unsigned bits. A sample 1000 above black with a gain of
        // 24576 becomes 1500.
        image[x] = static_cast<std::uint16_t>(
            std::min(std::max(readout[kLeft + x] - black, 0) * gain / kUnity, 65535u));
    }
    if (isCalibrated) RepairDefects(row, image);
}

void CEditionCorrection::RepairDefects(int row, std::span<std::uint16_t> image) const {
    const std::size_t list = m_defectLists[row];
    for (std::size_t i = 0; i < GetWord(list); ++i) {
        const std::size_t x = GetWord(list + 2 + 4 * i);
        const std::uint32_t flags = GetWord(list + 4 + 4 * i);
        // Neighbours two columns away have the same colour in the mosaic. If just one side can be
        // used it counts twice, and with neither the pixel stays as it is.
        const bool usesLeft = flags & (kLeftIsGood | kInBadColumn) && x >= 2;
        const bool usesRight = flags & (kRightIsGood | kInBadColumn) && x + 2 < image.size();
        if (x < image.size() && (usesLeft || usesRight))
            image[x] = static_cast<std::uint16_t>(
                (image[usesLeft ? x - 2 : x + 2] + image[usesRight ? x + 2 : x - 2]) / 2);
    }
}
