// Finds scratches and hairs: thin lines that are darker than both their sides. While lines come in, points of
// them are looked for on a coarse grid; in each band these seeds are joined to paths, and what is long and
// straight enough is repaired across its direction.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/pipeline/film_repair/film_repair_damage.h"

class CFilmRepairScratch : public CFilmRepairDamage {
public:
    CFilmRepairScratch(CFilmRepairManager& manager, bool shows);

    std::int32_t GetExtraLines() const override { return m_gridSpacing + m_minimumPathLength; }
    std::int32_t GetEarlyLag() const override { return 4; }
    std::int32_t GetRingLines() const override { return 40; }
    bool WantsEarlyExamination() const override { return true; }
    // Leaves the seeds in the manager's mask.
    void ExamineLine(std::int32_t line) override;
    std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) override;
    void Repair(std::uint8_t* mask, std::int32_t lastLine) override;

private:
    static constexpr std::int32_t kNoResponse = 2147483647;
    // A band begins so many lines above the end of the one before it.
    static constexpr std::int32_t kRepairLag = 4;

    // How much darker than its sides a line through a pixel is: the lower the darker. Without a label there
    // is none.
    struct Response {
        std::uint8_t label = 0;
        std::int32_t strength = kNoResponse;
    };
    struct Point {
        std::int32_t x = 0;
        std::int32_t y = 0;
        bool operator==(const Point&) const = default;
        Point operator+(Point other) const { return {x + other.x, y + other.y}; }
        Point operator-(Point other) const { return {x - other.x, y - other.y}; }
        friend Point operator*(std::int32_t factor, Point point) {
            return {factor * point.x, factor * point.y};
        }
    };
    using Path = std::vector<Point>;

    // --- Examination ---

    // The lines that an examination looks at are looked up once.
    void FillLineTable(std::int32_t firstLine, std::int32_t lastLine);
    Response LineResponse(std::int32_t x, std::int32_t line, std::int32_t channel) const;
    Response PixelResponse(Point place) const { return LineResponse(place.x, place.y, 0); }
    template <class GetPoint>
    void ScanForSeeds(std::int32_t first, std::int32_t last, std::uint8_t label, std::uint8_t otherLabel,
                      GetPoint getPoint);
    bool TraceSquare(Point corner);
    bool TraceInward(Point border, Point inward, Point corner);
    Response FindNextInward(Point& place, Point inward) const;
    void CloseGaps(Point corner);

    // --- Paths ---

    struct Follow;
    struct Heading;
    // How many seeds were met on a way, and where the last ones that follow each other begin.
    struct Trace {
        std::int32_t hits = 0;
        bool hasEnd = false;
        Point end;
    };
    // The first and the last of some points; none while the last is negative.
    struct PointRange {
        std::int32_t first = 0;
        std::int32_t last = -1;
    };

    bool IsSeed(Point point) const;
    // Strictly inside the line and the lines whose seeds are complete.
    bool IsInside(Point point) const;
    bool IsUsableSeed(Point point) const;
    void TraceSeeds(const DefectMask& mask);
    Path StartPath(std::int32_t maximum, Point seed, const DefectMask& mask) const;
    // Appends up to so many points to a path. Continuing, it takes its step from the points that are there
    // already.
    void FollowPath(Point start, Point step, bool continues, Path& path, std::int32_t maximum,
                    const DefectMask& mask) const;
    static Point GetStepTo(Point place, const Path& path);
    bool FindContinuation(Path& path, Point step, std::int32_t maximum, Point& place) const;
    bool BridgeGap(Path& path, std::int32_t room, Follow& follow, Point& next) const;
    bool FindNextSeed(const Follow& follow, Point current, Point& next) const;
    bool WalkBack(Point seed, Point current, Point& next) const;
    bool ExtendPath(Path& path, std::int32_t distance) const;
    Trace TraceParallel(const Heading& heading, std::int32_t line, std::int32_t distance) const;
    PointRange FindStraightPart(const Path& path, std::int32_t wantedLength) const;
    static std::uint8_t GetDirection(const Path& path, std::int32_t index);
    void LabelPath(const Path& path, const DefectMask& mask, std::int32_t straightLength);
    void CarryOver(const DefectMask& mask);
    void ContinueCarriedPath(Point end, const DefectMask& mask);
    Path TraceUp(Point start, std::int32_t maximum) const;
    static double CircleRadius(Point first, Point middle, Point last);

    void Widen(const DefectMask& mask) const;
    void WidenPixel(const DefectMask& mask, Point centre) const;

    // --- Repair ---

    bool BridgeScratches(const DefectMask& mask);
    bool BridgePixel(const DefectMask& mask, Point pixel);
    std::array<std::uint16_t, 3> GetColorAround(const DefectMask& mask, Point place) const;
    void FillFromNeighbors(const DefectMask& mask);

    const std::int32_t m_minimumPathLength;
    const std::int32_t m_gridSpacing;
    const std::int32_t m_wideningRadius;
    // Paths are followed only down to this line.
    std::int32_t m_seedLimit = 0;
    std::vector<const std::uint16_t*> m_lineTable;
    std::int32_t m_tableFirstLine = 0;

    // The labels of paths around the end of a band, from which the next band goes on.
    struct LabelBuffer {
        std::int32_t firstLine = 0;
        std::vector<std::uint8_t> labels;
    };
    std::uint8_t GetCarriedLabel(Point point) const;
    const std::int32_t m_bufferHeight;
    LabelBuffer m_current;
    LabelBuffer m_carried;
};
