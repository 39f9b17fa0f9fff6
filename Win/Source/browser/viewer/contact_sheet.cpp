/*
 * Lays thumbnails out on the printer's pages and prints one page per call. The constructor settles
 * scale, cells per page and grid from the printer's resolution and printable area; counting and
 * printing only read them. The grid works in pixels of the screen, and the scale turns them into
 * the printer's when something is drawn.
 */
#include "Win/Source/browser/viewer/contact_sheet.h"

#include <algorithm>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/file_spec.h"
#include "platform/window/drawing/dc.h"

namespace {

// Of the screen's cells, on paper.
constexpr double kPixelsPerInch = 60;
constexpr int kLineTenthsOfPoint = 40;

}  // namespace

CContactSheet::CContactSheet(const CDC& printer, std::vector<CRawImageFile*> images, const IconCell& style)
    : m_Images(std::move(images)),
      m_Style(style),
      m_PageSize(printer.GetDeviceCaps(HORZRES), printer.GetDeviceCaps(VERTRES)) {
    const CSize cell = CIconGrid::GetCellSize(style.size);
    // The scale at which one cell and a gap on both sides just fill the page.
    const auto largest = [](int page, int edge) { return page / (edge + 2.0 * CIconGrid::kGap); };
    // Smaller where not even one cell would fit.
    m_Style.scale = std::min({printer.GetDeviceCaps(LOGPIXELSX) / kPixelsPerInch,
                              largest(m_PageSize.cx, cell.cx), largest(m_PageSize.cy, cell.cy)});
    // The header stands in the gap before the first row, the footer in the one after the last.
    const auto fit = [this](int page, int edge) {
        // One gap is taken off first, as n cells need n + 1 gaps. A page 4800 pixels wide at scale
        // 10 has 480 units, so cells of 170 give (480 - 6) / 176 = 2 columns.
        return std::max((static_cast<int>(page / m_Style.scale) - CIconGrid::kGap) / (edge + CIconGrid::kGap),
                        1);
    };
    const int columns = fit(m_PageSize.cx, cell.cx);
    m_CellsPerPage = columns * fit(m_PageSize.cy, cell.cy);
    // The width is a whole number of column pitches, so the grid's own division yields the same
    // number of columns again.
    m_PageGrid = CIconGrid(style.size, m_CellsPerPage, columns * (cell.cx + CIconGrid::kGap));
}

int CContactSheet::GetPageCount() const {
    // Rounds up: 13 images at 6 a page give (13 + 5) / 6 = 3 pages.
    return std::max((static_cast<int>(m_Images.size()) + m_CellsPerPage - 1) / m_CellsPerPage, 1);
}

void CContactSheet::PrintPage(CDC& printer, CIconPainter& painter, int page, const CFileSpec& folder) const {
    PrintLine(printer, "Thumbnails - " + folder.GetFullPath(), DT_TOP);
    const int first = (page - 1) * m_CellsPerPage;
    IconCell cell = m_Style;
    // The last page may end before its cells are used up.
    for (int place = 0; place < m_CellsPerPage && first + place < std::ssize(m_Images); ++place) {
        cell.rect = m_PageGrid.GetCellRect(place);
        painter.PrintIcon(printer, *m_Images[first + place], cell);
    }
    CString footer;
    footer.Format("%s %d", GetLocalizedString("Page", 41756), page);
    PrintLine(printer, footer, DT_BOTTOM);
}

void CContactSheet::PrintLine(CDC& printer, const CString& text, std::uint32_t place) const {
    CFont font;
    font.CreatePointFont(static_cast<int>(kLineTenthsOfPoint * m_Style.scale), "Arial");
    // The restore at the end takes the font out of the device context before `font` is destroyed.
    const int saved = printer.SaveDC();
    printer.SelectObject(&font);
    printer.SetBkMode(TRANSPARENT);
    printer.SetTextColor(RGB(0, 0, 0));
    CRect page(CPoint(), m_PageSize);
    printer.DrawText(text, &page, DT_CENTER | DT_SINGLELINE | DT_NOPREFIX | place);
    printer.RestoreDC(saved);
}
