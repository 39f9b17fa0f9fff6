// Sharpens corrected lines of a preview and draws each one that comes out.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/pipeline/lines/line_settings.h"
#include "engine/pipeline/view/drawn_rows.h"

class CSharpenedView {
public:
    CSharpenedView(const CLineSettings& settings, float strength, const ViewBits& view,
                   const RowsDrawn& rowsDrawn = nullptr);
    ~CSharpenedView();

    void PutLine(const std::uint16_t* line);
    // Draws the lines that the filter holds. The last line stands for those below the image.
    void Drain();
    std::int32_t GetRowCount() const { return m_rows.GetCount(); }

private:
    void Draw(const std::uint16_t* line);

    const CLineSettings& m_settings;
    const ViewBits m_view;
    const std::unique_ptr<CSharpenAndBlur> m_filter;
    std::vector<std::uint16_t> m_line;
    const std::uint16_t* m_lastLine = nullptr;
    DrawnRows m_rows;
};
