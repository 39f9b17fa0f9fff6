// Finds dust specks, hairs and faint lines and replaces them from the pixels around them. Dust blocks light:
// it is darker than its surroundings in every channel, whatever the film.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/pipeline/film_repair/dust_window.h"
#include "engine/pipeline/film_repair/film_repair_damage.h"
#include "engine/pipeline/film_repair/line_point_search.h"

class CFilmRepairDust2 : public CFilmRepairDamage {
public:
    CFilmRepairDust2(CFilmRepairManager& manager, bool shows);

    std::int32_t GetLookAhead() const override { return m_radius + kKnownLines; }
    std::int32_t GetRingLines() const override { return 2 * m_radius + 50; }
    std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) override;
    void Repair(std::uint8_t* mask, std::int32_t lastLine) override;
    std::int32_t GetFinishedLine() override { return m_lastFinalLine; }

private:
    // Labels are computed so many lines beyond those that are final.
    static constexpr std::int32_t kKnownLines = 3;

    struct Position {
        std::int32_t x;
        std::int32_t line;
    };

    // --- Labelling ---

    DefectMask BeginWorkMask(const DefectMask& band);
    std::int32_t GetContextLines() const { return m_radius + kKnownLines; }
    // What stands above the open line is final.
    void LabelBand(const DefectMask& mask, std::int32_t openLine);
    void LinkLinePoints(const DefectMask& mask, std::int32_t openLine);
    void LabelHalos(const DefectMask& mask, std::int32_t openLine);
    void CloseGaps(const DefectMask& mask, std::int32_t openLine);
    void ExtendLines(const DefectMask& mask, std::int32_t openLine);
    void DrawSegment(const DefectMask& mask, Position from, Position to, std::uint8_t label);
    void TraceLine(const DefectMask& mask, std::int32_t stepX, std::int32_t stepY, std::uint8_t label,
                   Position start);
    // Whether a value is as much darker than the clean pixels around a place as dust is.
    bool ContinuesLine(const DefectMask& mask, std::uint16_t value, Position place);

    // --- Repair ---

    using Positions = std::vector<Position>;
    // The clean pixels above and below a place, and how far they are apart. A span that the end of the band
    // cuts has no lower one.
    struct ColumnSpan {
        std::int32_t top;
        std::int32_t bottom;
        std::int32_t length;
        bool isCut;
    };
    ColumnSpan FindColumnSpan(const DefectMask& mask, Position place, bool mayBeCut) const;
    Positions RepairFromNeighbors(const DefectMask& mask);
    Positions BridgeSpans(const DefectMask& mask, const Positions& open);
    Positions FillFromNeighbors(const DefectMask& mask, const Positions& open);
    // To the right or downwards; both ends are clean.
    void Bridge(const DefectMask& mask, Position from, Position to, Position endColor);
    bool IsClean(const DefectMask& mask, std::int32_t x, std::int32_t line) const;

    const std::int32_t m_radius;
    // Squared, how many standard deviations darker than its surroundings dust is.
    double m_threshold = 0;
    DustWindow m_window;
    // Null where lines are not looked for.
    std::optional<LinePointSearch> m_lineSearch;
    // The band with some lines before it: its labels and its first channel.
    std::vector<std::uint8_t> m_labels;
    std::vector<std::uint16_t> m_firstChannel;
    std::int32_t m_labelsFirstLine = 0;
    struct PackedWindow {
        std::vector<std::uint8_t> labels;
        std::vector<std::uint16_t> samples;
    };
    PackedWindow m_packed;
};
