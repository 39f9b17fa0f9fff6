// Finds scratches and hairs: thin lines that are darker than both their sides. Points of them are looked for
// on a coarse grid while lines come in and joined to paths in each band; what is long and straight enough is
// repaired across its direction.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/pipeline/film_repair_damage.h"

class CFilmRepairScratch : public CFilmRepairDamage {
public:
    CFilmRepairScratch(CFilmRepairManager& manager, bool shows);

    std::int32_t GetExtraLines() const override { return m_gridSpacing + m_minimumPathLength; }
    std::int32_t GetEarlyLag() const override { return kEarlyLag; }
    std::int32_t GetRingLines() const override { return 40; }
    bool WantsEarlyExamination() const override { return true; }
    // Leaves points of lines in the manager's mask.
    void ExamineLine(std::int32_t line) override;
    std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) override;
    void Repair(std::uint8_t* mask, std::int32_t lastLine) override;

private:
    static constexpr std::int32_t kEarlyLag = 4;
    static constexpr std::int32_t kRepairLag = 4;
    static constexpr std::int32_t kNoResponse = 2147483647;

    // How much darker than its sides a line through a pixel is; without a label there is none.
    struct Response {
        std::uint8_t label = 0;
        std::int32_t strength = kNoResponse;
    };
    struct Point {
        std::int16_t x;
        std::int16_t y;
    };
    using Path = std::vector<Point>;
    struct Step {
        std::int32_t x;
        std::int32_t y;
    };

    // --- Examination ---

    // The lines that an examination looks at are looked up once.
    void FillLineTable(std::int32_t firstLine, std::int32_t lastLine);
    const std::uint16_t* GetTableLine(std::int32_t line) const {
        return m_lineTable[line - m_tableFirstLine];
    }
    Response LineResponse(std::int32_t x, std::int32_t line, std::int32_t channel) const;
    Response PixelResponse(std::int32_t x, std::int32_t line) const { return LineResponse(x, line, 0); }
    void ScanLine(std::int32_t line);
    void ScanColumn(std::int32_t x, std::int32_t lastLine);
    bool TraceSquare(std::int32_t left, std::int32_t top);
    bool TraceInward(std::int32_t x, std::int32_t line, Step inward, std::uint8_t straightLabel);
    void CloseGaps(std::int32_t left, std::int32_t top);

    // --- Paths ---

    // Whether early examination left a label there, in the lines that paths may use.
    bool IsSeed(std::int32_t x, std::int32_t line) const;
    bool IsUsable(std::int32_t x, std::int32_t line) const;
    void TraceSeeds(const DefectMask& mask);
    void CarryOver(const DefectMask& mask);
    void ContinueCarriedRun(const DefectMask& mask, std::int32_t x, std::int32_t line);
    Path StartPath(std::int32_t maximum, std::int32_t x, std::int32_t line, const DefectMask& mask) const;
    // Appends to a path; the first points of it that are older than the follow itself give its direction.
    struct Follow;
    std::int32_t FollowPath(Point start, Step step, bool continues, Path& path, std::int32_t maximum,
                            const DefectMask& mask) const;
    bool FindNextPoint(const Follow& follow, const Path& path, Step& next) const;
    bool WalkBack(Step seed, Step current, Step& next) const;
    std::int32_t ExtendPath(Path& path, std::int32_t distance) const;
    void LabelPath(const Path& path, const DefectMask& mask, std::int32_t straightLength);
    Path TraceUp(std::int32_t x, std::int32_t line, std::int32_t maximum) const;
    static double CircleRadius(Point first, Point middle, Point last);

    void Widen(const DefectMask& mask) const;

    // --- Repair ---

    bool BridgeScratches(const DefectMask& mask);
    bool BridgePixel(const DefectMask& mask, std::int32_t x, std::int32_t line);
    void FillFromNeighbors(const DefectMask& mask);

    const std::int32_t m_minimumPathLength;
    const std::int32_t m_gridSpacing;
    const std::int32_t m_wideningRadius;
    std::int32_t m_seedLimit = 0;
    std::vector<const std::uint16_t*> m_lineTable;
    std::int32_t m_tableFirstLine = 0;

    // The labels near the end of a band, from which the next band goes on.
    struct LabelBuffer {
        std::int32_t firstLine = 0;
        std::vector<std::uint8_t> labels;
    };
    LabelBuffer m_current;
    LabelBuffer m_carried;
    const std::int32_t m_bufferHeight;

    std::vector<std::uint8_t> m_done;
};
