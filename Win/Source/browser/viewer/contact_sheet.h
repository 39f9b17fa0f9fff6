#pragma once

// The pages of one print job: the viewer's cells under the folder's name, at the same size on any printer
// whose paper has room for one.
// The viewer keeps it while the job runs.

#include <vector>

#include "Win/Source/browser/viewer/icon_grid.h"
#include "Win/Source/browser/viewer/icon_painter.h"

class CFileSpec;

class CContactSheet {
public:
    // The images are not owned: no message runs during a job, so they stay. `style` is that of all cells.
    CContactSheet(const CDC& printer, std::vector<CRawImageFile*> images, const IconCell& style);

    // At least one.
    int GetPageCount() const;
    // Pages count from 1.
    void PrintPage(CDC& printer, CIconPainter& painter, int page, const CFileSpec& folder) const;

private:
    void PrintLine(CDC& printer, const CString& text, std::uint32_t place) const;

    const std::vector<CRawImageFile*> m_Images;
    IconCell m_Style;
    // The printable area, in the printer's pixels.
    CSize m_PageSize;
    int m_CellsPerPage = 1;
    CIconGrid m_PageGrid;
};
