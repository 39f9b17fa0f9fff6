#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class CLevelTable;

// The fraction of its charge that a pixel loses over the sensor's height, 32768 for all of it: from 0 it
// rises to `low` at the first breakpoint, to `middle` at the second, and goes on to `high` at full scale. A
// second breakpoint of 1 means `middle` at every level.
struct LossCurve {
    std::int32_t firstBreakpoint = INT32_MAX;
    std::int32_t secondBreakpoint = INT32_MAX;
    std::int32_t low = 0;
    std::int32_t middle = 0;
    std::int32_t high = 0;

    bool operator==(const LossCurve&) const = default;
};

// False when the points show no rise; the curve is then a constant or none.
bool FitLossCurve(std::span<const std::uint16_t> keys, std::span<const std::int32_t> losses,
                  LossCurve& curve);

// How a sensor loses charge, and how the gains of its four colour sites drift with the level in each cell of
// a grid. The CCD correction owns one.
class CCCDModel {
public:
    struct Section {
        std::int32_t startColumn = 0;
        LossCurve curve;
    };

    // Fits the loss curves. The key list, if any, has each section's own level keys, section by section.
    void BuildModelFromTable(const CLevelTable& table, std::span<const std::uint16_t> keyList = {});
    // The words of the packed model at the start of the data; none when it would pass their end.
    static std::optional<std::size_t> PackedSize(std::span<const std::uint16_t> data, std::uint16_t kind);
    static bool HasSections(std::span<const std::uint16_t> data);
    // The data must hold all of the model.
    void ReadModelBlock(std::span<const std::uint16_t> data, std::uint16_t kind);

    const LossCurve& GetCurve() const { return m_curve; }
    // Empty when one curve serves the whole width.
    const std::vector<Section>& GetSections() const { return m_sections; }
    std::int32_t GetHorizontalCoefficient() const { return m_horizontalCoefficient; }
    // 65536 for 1.0.
    std::int32_t GetCrosstalk(std::int32_t row) const {
        return row & 1 ? m_oddRowCrosstalk : m_evenRowCrosstalk;
    }

    // The samples are those of a row from a column on.
    void CorrectGain(std::span<std::uint16_t> samples, std::int32_t row, std::int32_t firstColumn) const;

private:
    static constexpr std::int32_t kLevelShift = 12;
    static constexpr std::int32_t kLevelCount = 16;
    // By level and colour site; level 0 stands for 4096.
    using CellGains = std::array<std::array<std::uint16_t, 4>, kLevelCount>;

    void ReadSections(std::span<const std::uint16_t> sections, std::span<const std::uint16_t> highs);
    void ReadGains(std::span<const std::uint16_t> levels, std::size_t cellCount);

    LossCurve m_curve{100000, 100000};
    std::vector<Section> m_sections;
    std::int32_t m_horizontalCoefficient = 3;
    std::int32_t m_oddRowCrosstalk = 793;
    std::int32_t m_evenRowCrosstalk = 472;

    std::int32_t m_cellsAcross = 0;
    std::int32_t m_cellsDown = 0;
    std::int32_t m_cellShift = 0;
    std::int32_t m_rowOrigin = 0;
    std::int32_t m_columnOrigin = 0;
    std::vector<CellGains> m_gains;
};
