// Printing. CView::OnFilePrint runs the job; the printer's settings last as long as the program.
#pragma once

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

// One print job, as the view sees it. Pages count from 1.
struct CPrintInfo {
    static constexpr UINT kUnknownPage = 0xFFFF;

    // While the last page is unknown, one page is printed.
    void SetMaxPage(UINT page) { m_nMaxPage = page; }

    CString m_strTitle;  // in the printer's queue; the window's text by default
    UINT m_nMaxPage = kUnknownPage;
    // What the user chose.
    UINT m_nFromPage = 1;
    UINT m_nToPage = kUnknownPage;
    UINT m_nCurPage = 1;
    CRect m_rectDraw;  // the printable area
    bool m_bContinuePrinting = true;
};

// Paper size, orientation and margins. False for Cancel.
bool ShowPrintSetup(CWnd* owner);

// While it lives, jobs go into a PDF file without a dialog.
class PrintToFile {
public:
    explicit PrintToFile(const CString& path, int pixelsPerInch = 600, UINT fromPage = 1,
                         UINT toPage = CPrintInfo::kUnknownPage, CSize paperMillimetres = {210, 297});
    ~PrintToFile();
    PrintToFile(const PrintToFile&) = delete;
    PrintToFile& operator=(const PrintToFile&) = delete;
};
