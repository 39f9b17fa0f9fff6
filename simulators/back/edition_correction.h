// What the edition back does to its readout with the calibration that the host has written: it subtracts the
// black level, applies the gains, and repairs the listed defects from their row. The pixels' own dark offsets
// and the crosstalk kernels are not applied.
#pragma once

#include "simulators/exchange.h"

class CEditionCorrection {
public:
    // Where the image lies in a readout, and how much of that is no image.
    static constexpr int kLeft = 60;
    static constexpr int kTop = 44;
    static constexpr int kOtherColumns = 128;
    static constexpr int kOtherRows = 92;

    // A file that is not whole, compressed or for another size is ignored.
    CEditionCorrection(Bytes file, int width, int height);

    void CorrectRow(std::span<const std::uint16_t> readout, int row, std::span<std::uint16_t> image) const;

private:
    std::uint32_t GetWord(std::size_t offset) const { return GetLittleEndian(m_file, offset, 2); }
    void RepairDefects(int row, std::span<std::uint16_t> image) const;

    Bytes m_file;
    // Where the defect list of each row begins; empty without a calibration.
    std::vector<std::size_t> m_defectLists;
};
