/*
 * Passes lines through an optional sharpening filter, which brings them out late, and numbers the
 * rows by what has come out. PutLine takes the lines from the top, and Drain has to follow the
 * last.
 */
#include "engine/pipeline/view/sharpened_view.h"

#include "engine/pipeline/filters/sharpen_and_blur.h"

CSharpenedView::CSharpenedView(const CLineSettings& settings, float strength, const ViewBits& view,
                               const RowsDrawn& rowsDrawn)
    : m_settings(settings),
      m_view(view),
      m_filter(settings.CreateSharpenFilter(view.width, settings.GetNoiseLevel(), strength)),
      m_line(3 * std::size_t(view.width)),
      m_rows(rowsDrawn) {}

CSharpenedView::~CSharpenedView() = default;

void CSharpenedView::PutLine(const std::uint16_t* line) {
    // Just the pointer is kept, so the last line must stay readable until Drain has run.
    m_lastLine = line;
    if (!m_filter) return Draw(line);
    if (m_filter->ProcessLine(line, m_line.data())) Draw(m_line.data());
}

void CSharpenedView::Drain() {
    // Without a filter or a line nothing is held back.
    const std::int32_t delay = m_filter && m_lastLine ? m_filter->GetDelayLines() : 0;
    for (std::int32_t i = 0; i < delay; ++i) {
        if (m_filter->ProcessLine(m_lastLine, m_line.data())) Draw(m_line.data());
    }
    m_rows.Finish();
}

void CSharpenedView::Draw(const std::uint16_t* line) {
    m_settings.PutViewLine(line, m_view, 0, m_rows.GetCount(), m_view.width);
    m_rows.AddRow();
}
