// Evening out the slow drift of colour across the frame, in the gain map.
#include <algorithm>
#include <functional>
#include <numeric>

#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/ccd_calibration.h"

namespace {

// By (row & 1) * 2 + (column & 1).
using SiteSums = std::array<std::int64_t, 4>;
using SiteFactors = std::array<double, 4>;

// Slides a square window of 2 x 2 cells over the active area of the raw plane; at the edges it stays inside.
class CShadingWindow {
public:
    // The window is at least one cell and at most the active area in each direction. The sizes
    // depend on the cell counts, so those members must stay declared before them. An odd last row
    // or column belongs to no cell.
    CShadingWindow(const CRawProcessor& processor, std::int32_t cells)
        : m_plane(processor.GetRawPlane()),
          m_frame(processor.GetFrame()),
          m_cellsAcross(m_frame.ActiveWidth() / 2),
          m_cellsDown(m_frame.ActiveHeight() / 2),
          m_windowWidth(std::min(std::max(cells, 1), m_cellsAcross)),
          m_windowHeight(std::min(std::max(cells, 1), m_cellsDown)),
          m_columns(m_cellsAcross),
          m_factors(m_cellsAcross) {
        MeasureOverallShares();
    }

    // For each cell of the row, the factors that give its window the colour of the whole frame. Rows must
    // rise.
    const std::vector<SiteFactors>& GetFactors(std::int32_t cellRow) {
        // Near the edges the window stops instead of shrinking: with 100 cell rows and a height of
        // 20, row 3 starts at 0, row 50 at 40 and row 95 at 80.
        const std::int32_t top = std::clamp(cellRow - m_windowHeight / 2, 0, m_cellsDown - m_windowHeight);
        // Each cell row that enters is added and the one a window height above it is taken out, so
        // the cost doesn't grow with the window. Nothing moves m_bottom back, which is why rows
        // must rise.
        for (; m_bottom < top + m_windowHeight; ++m_bottom) {
            AddCellRow(m_bottom, 1);
            if (m_bottom >= m_windowHeight) AddCellRow(m_bottom - m_windowHeight, -1);
        }
        SiteSums window{};
        // The same sliding again, now across the column sums and from the left for each row.
        std::int32_t right = 0;
        for (std::int32_t cell = 0; cell < m_cellsAcross; ++cell) {
            const std::int32_t left = std::clamp(cell - m_windowWidth / 2, 0, m_cellsAcross - m_windowWidth);
            for (; right < left + m_windowWidth; ++right) {
                for (std::size_t site = 0; site < 4; ++site) {
                    window[site] += m_columns[right][site] -
                                    (right >= m_windowWidth ? m_columns[right - m_windowWidth][site] : 0);
                }
            }
            const double total = std::accumulate(window.begin(), window.end(), 0.0);
            for (std::size_t site = 0; site < 4; ++site) {
                // An overall share of 0.25, a window total of 4000 and a site sum of 800 give 0.25
                // * 4000 / 800 = 1.25. A site without signal keeps factor 1, which also avoids
                // dividing by zero.
                m_factors[cell][site] = window[site] > 0 ? m_overallShares[site] * total / window[site] : 1.0;
            }
        }
        return m_factors;
    }

private:
    void AddCellRow(std::int32_t cellRow, std::int32_t sign) {
        for (const std::int32_t row :
             {m_frame.topMargin + 2 * cellRow, m_frame.topMargin + 2 * cellRow + 1}) {
            for (std::int32_t x = 0; x < 2 * m_cellsAcross; ++x) {
                const std::int32_t column = m_frame.leftMargin + x;
                // Subtracting undoes an earlier addition exactly, provided the raw plane hasn't
                // changed since.
                m_columns[x / 2][SiteAt(row, column)] += sign * m_plane[m_frame.RowStart(row) + column];
            }
        }
    }

    void MeasureOverallShares() {
        for (std::int32_t cellRow = 0; cellRow < m_cellsDown; ++cellRow) {
            AddCellRow(cellRow, 1);
        }
        SiteFactors sums{};
        for (SiteSums& column : m_columns) {
            std::ranges::transform(sums, column, sums.begin(), std::plus());
            // The sliding sums must start from zero, as m_bottom does.
            column = {};
        }
        const double total = std::max(std::accumulate(sums.begin(), sums.end(), 0.0), 1.0);
        // Sites 1 and 2 share one target, so a difference between the two greens is evened out as
        // well.
        const double green = (sums[1] + sums[2]) / 2;
        m_overallShares = {sums[0] / total, green / total, green / total, sums[3] / total};
    }

    std::span<const std::uint16_t> m_plane;
    const RawFrame& m_frame;
    std::int32_t m_cellsAcross;
    std::int32_t m_cellsDown;
    std::int32_t m_windowWidth;
    std::int32_t m_windowHeight;
    // The sums of each column of cells over the window's rows, which end before m_bottom.
    std::vector<SiteSums> m_columns;
    std::int32_t m_bottom = 0;
    SiteFactors m_overallShares{};
    std::vector<SiteFactors> m_factors;
};

// Calls adjust(gain, factor) for each active sample. False on cancel.
template <class Adjust>
bool AdjustGains(CRawProcessor& processor, std::int32_t windowCells, CProgress* progress,
                 const Adjust& adjust) {
    const RawFrame& frame = processor.GetFrame();
    // Without one whole cell there are no factors to look up, and the gains stay as they are.
    if (frame.ActiveWidth() < 2 || frame.ActiveHeight() < 2) return true;
    CShadingWindow window(processor, windowCells);
    const std::vector<SiteFactors>* factors = nullptr;
    for (std::int32_t y = 0; y < frame.ActiveHeight(); ++y) {
        if (progress && y % 25 == 0) {
            progress->SetFraction(0.1 + 0.9 * y / frame.ActiveHeight());
            if (progress->CheckCancel()) return false;
        }
        // Both rows of a cell use the same factors. With an odd height the last row asks for one
        // cell row too many, which the clamp in GetFactors turns into the lowest window.
        if (y % 2 == 0) factors = &window.GetFactors(y / 2);
        const std::int32_t row = frame.topMargin + y;
        std::uint16_t* gains = processor.GetPlaneRow(RawPlane::kGain, row);
        for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
            // An odd last column borrows the factors of the last whole cell.
            const std::size_t cell =
                std::min<std::size_t>((column - frame.leftMargin) / 2, factors->size() - 1);
            adjust(gains[column], (*factors)[cell][SiteAt(row, column)]);
        }
    }
    return true;
}

}  // namespace

bool CRawProcessor::ComputeShadingMap(CProgress* progress) {
    // The colour is measured in the raw plane, while the gain plane is changed. The window is in
    // cells: a width of 6400 gives 200 cells, or 400 pixels. After a cancel the rows already done
    // stay adjusted.
    return AdjustGains(*this, m_frame.width / 32, progress, [](std::uint16_t& gain, double factor) {
        const double adjusted = gain * factor;
        // Gains below the lowest valid one stay untouched, so defect marks survive, and so do
        // gains that would leave the range from a quarter to twice unity.
        if (gain >= CY58_CCDCalibration::kLowestGain && adjusted > 0.25 * kUnityGain &&
            adjusted < 2 * kUnityGain) {
            gain = ClampToSample(adjusted + 0.5);
        }
    });
}

void CRawProcessor::NormalizeGainMapColor(std::int32_t window) {
    // The window measures the raw plane, so the map is copied there, at the cost of the picture in
    // it. The copy also keeps the sums right while the gains themselves change.
    std::ranges::copy(m_GainPlane, m_RawPlane.begin());
    AdjustGains(*this, window, nullptr,
                [](std::uint16_t& gain, double factor) { gain = ClampToSample(gain * factor + 0.5); });
    m_gainMapNormalized = true;
}
