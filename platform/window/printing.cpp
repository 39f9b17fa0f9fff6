#include "platform/window/printing.h"

#include <QApplication>
#include <QPageSetupDialog>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QRadioButton>
#include <algorithm>
#include <memory>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/path.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/dialog_owner.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/frames/view.h"
#include "platform/window/native/qt_convert.h"

namespace {

std::unique_ptr<QPrinter> s_filePrinter;
// By the user, for this printer or another one.
bool s_isPageChosen = false;

QPrinter& GetPrinter() {
    if (s_filePrinter) return *s_filePrinter;
    // Never destroyed: Qt is gone by the time that static objects are.
    static QPrinter& printer = *new QPrinter(QPrinter::HighResolution);
    return printer;
}

class PrinterDC : public CDC {
public:
    explicit PrinterDC(QPainter& page) { SetSurface(std::make_shared<DrawingSurface>(page)); }
    using CDC::SetLimit;
};

// What is chosen for one job is not for the next one, whose dialog hides it at first.
void ForgetLastJob(QPrinter& printer) {
    printer.setPrintRange(QPrinter::AllPages);
    // Without any range the dialog refuses every list of pages.
    printer.setFromTo(1, 1);
    printer.setPageOrder(QPrinter::FirstPageFirst);
    printer.setCopyCount(1);
    printer.setColorMode(QPrinter::Color);
    // A file would be named after it.
    printer.setDocName({});
}

// The dialog gives the printer its usual page, unless the user has chosen one in the dialog's properties.
bool AskForJob(QPrinter& printer, QPrintDialog& dialog) {
    const QPageLayout page = printer.pageLayout();
    if (dialog.exec() != QDialog::Accepted) return false;
    // The print server picks the pages of a list, and needs the whole job for that.
    const auto* isList = dialog.findChild<QRadioButton*>("pagesRadioButton");
    if (isList && isList->isChecked()) printer.setPrintRange(QPrinter::AllPages);
    const auto isAccepted = [](const QDialog* inner) { return inner->result() == QDialog::Accepted; };
    if (std::ranges::any_of(dialog.findChildren<QDialog*>(), isAccepted))
        s_isPageChosen = true;
    else if (s_isPageChosen)
        printer.setPageLayout(page);
    return true;
}

// False when the printer refuses a page.
bool PrintPages(QPrinter& printer, CView& view, PrinterDC& dc, CPrintInfo& print) {
    const bool isOpenEnded = print.m_nMaxPage == CPrintInfo::kUnknownPage;
    const UINT last = isOpenEnded ? 1 : std::min(print.m_nToPage, print.m_nMaxPage);
    for (print.m_nCurPage = 1; print.m_nCurPage <= last; ++print.m_nCurPage) {
        const int saved = dc.SaveDC();
        view.OnPrepareDC(&dc, &print);
        if (!print.m_bContinuePrinting) break;
        // A view goes on where its last page ended, so it also draws the pages before the first one wanted.
        dc.SetLimit(print.m_nCurPage < print.m_nFromPage ? QRect() : ToQRect(print.m_rectDraw));
        if (print.m_nCurPage > print.m_nFromPage && !printer.newPage()) return false;
        view.OnPrint(&dc, &print);
        dc.RestoreDC(saved);
    }
    return true;
}

bool RunPrintJob(QPrinter& printer, CView& view, CPrintInfo& print) {
    const CWaitCursor wait;
    printer.setDocName(ToQString(print.m_strTitle.String()));
    QPainter page;
    if (!page.begin(&printer)) return false;
    PrinterDC dc(page);
    print.m_rectDraw = CRect(0, 0, dc.GetDeviceCaps(HORZRES), dc.GetDeviceCaps(VERTRES));
    view.OnBeginPrinting(&dc, &print);
    const bool printed = PrintPages(printer, view, dc, print);
    view.OnEndPrinting(&dc, &print);
    return page.end() && printed && printer.printerState() != QPrinter::Error;
}

// Qt doesn't tell of a full disk.
bool IsWholePdf(CFile& file) {
    constexpr std::string_view end = "%%EOF\n";
    char last[end.size()];
    if (file.GetLength() < end.size()) return false;
    file.Seek(-static_cast<std::int64_t>(end.size()), CFile::end);
    return file.Read(last, end.size()) == end.size() && std::string_view(last, end.size()) == end;
}

// With a printer of its own: one whose file could not be written writes nothing any more.
bool RunPdfJob(CView& view, CPrintInfo& print) try {
    const QPrinter& chosen = GetPrinter();
    CSafeFile file(ProgramPath(chosen.outputFileName().toStdString()));
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFormat(QPrinter::PdfFormat);
    printer.setOutputFileName("/proc/self/fd/" + QString::number(file.GetHostFile()));
    printer.setPageLayout(chosen.pageLayout());
    printer.setResolution(chosen.resolution());
    printer.setColorMode(chosen.colorMode());
    if (!RunPrintJob(printer, view, print) || !IsWholePdf(file)) return false;
    file.Commit();
    return true;
} catch (const CFileException&) {
    return false;
}

}  // namespace

bool CView::OnPreparePrinting(CPrintInfo* print) {
    QPrinter& printer = GetPrinter();
    if (!s_filePrinter) {
        const DialogOwner owner(this);
        ForgetLastJob(printer);
        QPrintDialog dialog(&printer, owner.GetWidget());
        dialog.setMinMax(1, static_cast<int>(print->m_nMaxPage));
        if (!AskForJob(printer, dialog)) return false;
    }
    if (printer.printRange() == QPrinter::PageRange && printer.fromPage() > 0) {
        print->m_nFromPage = static_cast<UINT>(printer.fromPage());
        print->m_nToPage = static_cast<UINT>(printer.toPage());
    }
    return true;
}

void CView::OnFilePrint() {
    CPrintInfo print;
    print.m_strTitle = GetTopLevelParent() ? GetTopLevelParent()->GetWindowText() : CString();
    if (!OnPreparePrinting(&print)) return;
    const bool isPdf = GetPrinter().outputFormat() == QPrinter::PdfFormat;
    if (!(isPdf ? RunPdfJob(*this, print) : RunPrintJob(GetPrinter(), *this, print)))
        AfxMessageBox("The pages could not be printed.", MB_ICONERROR);
}

bool ShowPrintSetup(CWnd* owner) {
    if (s_filePrinter) return true;
    // Its sample page reckons with the points of the application's font, and ours is given in pixels.
    const QFont font = QApplication::font();
    QFont inPoints = font;
    inPoints.setPointSizeF(QFontInfo(font).pointSizeF());
    QApplication::setFont(inPoints);
    const DialogOwner dialogOwner(owner);
    // The dialog begins without margins. A printer that needs some would refuse the whole page for them.
    GetPrinter().setFullPage(true);
    const bool isAccepted =
        QPageSetupDialog(&GetPrinter(), dialogOwner.GetWidget()).exec() == QDialog::Accepted;
    GetPrinter().setFullPage(false);
    QApplication::setFont(font);
    s_isPageChosen |= isAccepted;
    return isAccepted;
}

PrintToFile::PrintToFile(const CString& path, int pixelsPerInch, UINT fromPage, UINT toPage,
                         CSize paperMillimetres) {
    s_filePrinter = std::make_unique<QPrinter>(QPrinter::HighResolution);
    s_filePrinter->setOutputFormat(QPrinter::PdfFormat);
    s_filePrinter->setOutputFileName(QString::fromStdString(HostPath(path)));
    s_filePrinter->setPageSize(QPageSize(QSizeF(ToQSize(paperMillimetres)), QPageSize::Millimeter));
    s_filePrinter->setResolution(pixelsPerInch);
    s_filePrinter->setPrintRange(QPrinter::PageRange);
    s_filePrinter->setFromTo(static_cast<int>(fromPage), static_cast<int>(toPage));
}

PrintToFile::~PrintToFile() {
    s_filePrinter.reset();
}
