// What turns a readout of the edition back's sensor into a clean Bayer image: black reference rows, an offset
// and a gain for each pixel, and crosstalk kernels and a list of defects for each row. The raw import reads
// it from "Marlo.ccd"; the service calibration attaches its frames, and writes that file.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/calibration/edition/pixel_correction_header.h"

class CStream;

struct PixelDefect {
    // Bits 0 to 7 tell which of these neighbours, given as column and row, are usable.
    static constexpr std::array<std::array<std::int32_t, 2>, 8> kNeighbours{
        {{-2, -2}, {0, -2}, {2, -2}, {-2, 0}, {2, 0}, {-2, 2}, {0, 2}, {2, 2}}};
    static constexpr std::uint16_t kInBadColumn = 0x100;
    static constexpr std::uint16_t kUncorrected = 0x200;

    std::uint16_t column = 0;
    std::uint16_t flags = 0;
    bool operator==(const PixelDefect&) const = default;
};

// In units of 2^-kernelShift.
struct RowKernel {
    std::int16_t up = 0;
    std::int16_t left = 0;
    std::int16_t centre = 0;
    std::int16_t right = 0;
    std::int16_t down = 0;
    bool operator==(const RowKernel&) const = default;
};
// For even and odd columns.
using RowKernels = std::array<RowKernel, 2>;

// What the writer makes the kernels from; all are fractions of a pixel's charge.
struct CrosstalkModel {
    // Lost to the next row for each row that the charge is moved, and to the next column.
    double rowSlope = 0;
    double constant = 0;
    // Vertical diffusion, for even and odd columns of odd rows, then of even rows: a table that is spread
    // over the rows or, without one, values for the middle row.
    std::vector<std::array<double, 4>> verticalTable;
    std::array<double, 4> vertical{};
    // Horizontal diffusion for even and for odd rows: from the left into even and odd columns, then from the
    // right.
    std::array<std::array<double, 4>, 2> horizontal{};
};

class CBackPixelCorrection {
public:
    // A whole readout; not owned.
    struct Frame {
        std::span<const std::uint16_t> samples;
        std::int32_t stride = 0;
    };

    PixelCorrectionHeader& GetHeader() { return m_header; }
    const PixelCorrectionHeader& GetHeader() const { return m_header; }
    // Ignored when the key is new and the list is full.
    void SetRangeEntry(std::uint16_t key, std::uint16_t value);

    // --- Reading. After a failure the object is as new. ---

    // Also writes "blackDump.raw" and "gainDump.raw" into the working folder.
    bool Read(CStream& file);
    bool Read(std::span<const std::uint8_t> file);

    bool IsLoaded() const { return !m_gains.empty(); }
    // Each has the image's width; a gain of 16384 is 1.0.
    std::span<const std::int16_t> GetBlackRow(std::int32_t row) const {
        return GetRow(m_blackAndOffsets, row);
    }
    std::span<const std::int16_t> GetOffsetRow(std::int32_t row) const {
        return GetBlackRow(m_header.blackRows + row);
    }
    std::span<const std::uint16_t> GetGainRow(std::int32_t row) const { return GetRow(m_gains, row); }
    const RowKernels& GetKernels(std::int32_t row) const { return m_kernels[row]; }
    std::span<const PixelDefect> GetDefects(std::int32_t row) const { return m_defects[row]; }
    // For diagnosis: black rows, offsets, gains and defects, one below the other as a picture.
    void WriteDumpFile(CStream& file) const;

    // --- Writing (pixel_correction_writing.cpp) ---

    // What is not attached is written as neutral. A frame that doesn't cover the image throws
    // std::invalid_argument.

    // 32768 is 1.0.
    void SetGainImage(const Frame& frame) { m_gainFrame = frame; }
    void SetBlackImage(const Frame& frame);
    // The first frame becomes the median of the three.
    void SetBlackImageFromMedian(std::span<std::uint16_t> first, std::span<const std::uint16_t> second,
                                 std::span<const std::uint16_t> third, std::int32_t stride);
    // A bit for each pixel, the most significant first; not owned. The offsets are those of the image in it.
    void SetDefectBitmap(std::span<const std::uint32_t> words, std::int32_t wordsPerRow,
                         std::int32_t columnOffset, std::int32_t rowOffset);
    void SetCrosstalkModel(CrosstalkModel model) { m_model = std::move(model); }
    void SetNoiseLimit(double limit) { m_noiseLimit = limit; }

    // The whole file. It lays the sections out in the header, whose Write gives the first block again after a
    // change such as that of the check sum.
    std::vector<std::uint8_t> Write();

private:
    template <class Value>
    std::span<const Value> GetRow(const std::vector<Value>& image, std::int32_t row) const {
        return std::span(image).subspan(std::size_t(row) * m_header.width, m_header.width);
    }
    bool ReadSections(std::span<const std::uint8_t> file);
    bool ReadRowKernels(std::span<const std::uint8_t> section);
    bool ReadDefectLists(std::span<const std::uint8_t> section);
    bool ReadImages(std::span<const std::uint8_t> blackSection, std::span<const std::uint8_t> pixelSection);

    bool IsDefect(std::int32_t column, std::int32_t row) const;
    std::uint16_t BuildDefectFlags(std::int32_t column, std::int32_t row) const;
    RowKernels MakeRowKernels(std::int32_t row) const;
    // The image's columns of a readout row.
    std::span<const std::uint16_t> GetFrameRow(const Frame& frame, std::int32_t readoutRow) const;
    // For each image row.
    std::vector<std::int32_t> MeasureRowBlackLevels() const;
    std::vector<std::uint8_t> WriteDefectLists() const;
    std::vector<std::uint8_t> WriteRowKernels() const;
    std::vector<std::uint8_t> WriteBlackRows() const;
    std::vector<std::uint8_t> WriteOffsetGainRows() const;

    PixelCorrectionHeader m_header;
    std::vector<std::int16_t> m_blackAndOffsets;
    std::vector<std::uint16_t> m_gains;
    std::vector<RowKernels> m_kernels;
    std::vector<std::vector<PixelDefect>> m_defects;

    Frame m_blackFrame;
    Frame m_gainFrame;
    std::span<const std::uint32_t> m_defectWords;
    std::int32_t m_defectWordsPerRow = 0;
    std::int32_t m_defectColumnOffset = 0;
    std::int32_t m_defectRowOffset = 0;
    CrosstalkModel m_model;
    // Smaller offsets are mostly noise, and are halved.
    double m_noiseLimit = 1000;
};

// The running black level follows the masked columns by a fixed step in each row.
constexpr double StepTowards(double level, double measured) {
    return measured > level ? level + 0.2 : measured < level ? level - 0.2 : level;
}

// The taps of a row's two kernels in the order of the file.
template <class Kernels>
auto GetStoredTaps(Kernels& kernels) {
    auto& [even, odd] = kernels;
    return std::array{&even.up,    &odd.up,    &even.centre, &odd.left,  &even.right,
                      &odd.centre, &even.down, &odd.down,    &even.left, &odd.right};
}
