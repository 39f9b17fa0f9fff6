// Finds the pixels that are darker than their surroundings in all three channels, in a square window that
// moves down the picture line by line. Running sums make the cost of a pixel the same for every window size.
#pragma once

#include <cstdint>
#include <vector>

class CFilmRepairManager;

class DustWindow {
public:
    DustWindow(const CFilmRepairManager& manager, std::int32_t width, std::int32_t radius);

    // A pixel is dust when its distance from the window's mean is above so many standard deviations.
    void SetThreshold(double deviations);
    // Brings the window to a line. Going back a few lines keeps the samples as they were before the repair.
    void MoveTo(std::int32_t line);
    // Goes one line down and labels its dust. The row has a zero for each pixel.
    void LabelNextLine(std::uint8_t* row);

    std::int32_t GetRadius() const { return m_radius; }
    std::int32_t GetSide() const { return 2 * m_radius + 1; }
    // Samples are kept around 0: less this.
    std::int32_t GetOffset() const { return 32768 >> m_shift; }

    // --- The first channel around the current line, for the search for lines ---

    // What a pixel has to differ from its mean by, squared; for the pixels from the radius on.
    const float* GetLimits() const { return m_limits.data(); }
    // The sum over the window, in samples less GetOffset().
    const std::int32_t* GetSums() const { return m_sums.data(); }
    // Copies the first channel of a line near the current one.
    void CopyFirstChannel(std::int32_t line, std::uint16_t* samples) const;

private:
    // The repair may be told to go back by this many lines.
    static constexpr std::int32_t kReturnLines = 3;
    // Three channels and a fourth value that nobody looks at, so that a pixel is one vector.
    static constexpr std::int32_t kLanes = 4;

    std::int16_t* GetSlot(std::int32_t line) {
        return m_samples.data() + std::size_t(line % (GetSide() + kReturnLines)) * kLanes * m_width;
    }
    const std::int16_t* GetSlot(std::int32_t line) const {
        return const_cast<DustWindow*>(this)->GetSlot(line);
    }
    void Load(std::int32_t line);
    void ChangeColumns(const std::int16_t* entering, const std::int16_t* leaving);

    const CFilmRepairManager& m_manager;
    const std::int32_t m_width;
    const std::int32_t m_radius;
    // Samples are shifted so far that the sums of their squares over the window fit into 32 bits.
    std::int32_t m_shift = 0;
    double m_factor = 0;
    std::int32_t m_line = -1;
    std::vector<std::int16_t> m_samples;
    // For each column of the window the sums of its samples, then those of their squares.
    std::vector<std::int32_t> m_columns;
    std::vector<float> m_limits;
    std::vector<std::int32_t> m_sums;
};
