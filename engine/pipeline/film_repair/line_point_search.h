// Finds points of hairs and scratches that are too faint for the search for dust: pixels through which a line
// is dark. It goes down the picture with the dust window, which it asks for the surroundings.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/pipeline/film_repair/defect_mask.h"

class DustWindow;

class LinePointSearch {
public:
    // Lines are looked for along every third line and down every third column.
    static constexpr std::int32_t kGrid = 3;

    // The window is not owned.
    LinePointSearch(const DustWindow& window, std::int32_t width);

    // Begins a band.
    void Begin();
    // The window is at this line and has labelled its dust. A point gets the label of its direction when the
    // search has passed it by a pixel.
    void LabelPoints(const DefectMask& mask, std::int32_t line);

private:
    // The strongest response since the last one that was none.
    struct Peak {
        std::int32_t strength = 0;
        std::uint8_t direction = 0;
    };

    void FindResponses(const DefectMask& mask, std::int32_t line);

    const DustWindow& m_window;
    const std::int32_t m_width;
    std::int32_t m_line = -1;
    // The first channel of the line above, the line itself and the one below.
    std::vector<std::uint16_t> m_samples[3];
    std::vector<std::uint16_t> m_contrasts;
    std::vector<std::uint16_t> m_directions;
    std::vector<std::int32_t> m_strengths;
    // For each column whether the horizontal direction counts: 0, or more than any brightness.
    std::vector<std::uint16_t> m_horizontalPenalty;
    std::vector<Peak> m_columnPeaks;
};
