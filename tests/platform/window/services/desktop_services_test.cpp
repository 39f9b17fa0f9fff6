/*
 * Tests printing, mail, desktop entries, system notices, the splash screen and the memory DC by
 * what they leave behind: files, messages, window shapes and pixels. Temporary folders and
 * replaced environment variables stand in for the user's desktop; Program gives a path as the
 * program writes it, Host as the system does. Where a dialog opens, a timer that answers it is set
 * first, because the call returns only after the dialog has closed. Finished PDF files are read
 * back with command-line tools.
 */
#include <gmock/gmock.h>

#include <QApplication>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFile>
#include <QLineEdit>
#include <QMessageBox>
#include <QPrintDialog>
#include <QPrinter>
#include <QRadioButton>
#include <QTimer>
#include <algorithm>
#include <filesystem>

#include "platform/base/mail.h"
#include "platform/base/volume.h"
#include "platform/window/application.h"
#include "platform/window/desktop.h"
#include "platform/window/desktop_entry.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/view.h"
#include "platform/window/kits/mem_dc.h"
#include "platform/window/kits/splash_screen_ex.h"
#include "platform/window/native/native_window.h"
#include "platform/window/printing.h"
#include "platform/window/system_notices.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/platform/window/canvas.h"
#include "tests/platform/window/event_loop.h"
#include "tests/support/full_disk.h"
#include "tests/support/output_of.h"

using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Prints one word after the other, each with a small photograph.
class WordSheets : public CView {
public:
    // Comes before the first page and sets the number of pages to that of the words.
    void OnBeginPrinting(CDC* dc, CPrintInfo* print) override {
        m_resolution = dc->GetDeviceCaps(LOGPIXELSX);
        m_width = dc->GetDeviceCaps(HORZRES);
        print->SetMaxPage(static_cast<UINT>(m_words.size()));
    }
    void OnPrint(CDC* dc, CPrintInfo* print) override {
        CFont font;
        // The size is in tenths of a point, so this is 20 points.
        font.CreatePointFont(200, "Arial", dc);
        dc->SelectObject(&font);
        // Each call takes the next word, whatever page number `print` holds, so the words show how
        // often OnPrint ran. A view prints its words once; a further job needs a new view.
        dc->DrawText(m_words.at(m_next++), &print->m_rectDraw, DT_CENTER | DT_SINGLELINE);
        const std::uint32_t pixels[6] = {0xFF0000, 0x00FF00, 0x0000FF};
        BITMAPINFO info;
        info.bmiHeader = {.biWidth = 3, .biHeight = 2, .biBitCount = 32};
        // The result is the number of source rows drawn, not the height on the paper.
        EXPECT_EQ(dc->StretchDIBits(100, 300, 900, 600, 0, 0, 3, 2, pixels, &info), 2);
    }

    std::vector<const char*> m_words = {"first", "second", "third", "fourth"};
    std::size_t m_next = 0;
    int m_resolution = 0;
    int m_width = 0;
};

TEST(Printing, WritesTheChosenPagesIntoAPdfFile) {
    StartWindowSystem();
    const TemporaryFolder folder;
    // Sends the job to this file at 300 dots per inch, with pages 2 to 3 only.
    const PrintToFile file(folder.Program("sheets.pdf"), 300, 2, 3);
    WordSheets view;
    view.OnFilePrint();
    EXPECT_EQ(view.m_resolution, 300);
    // 2400 dots are 8 inches at this resolution, and the tolerance of 90 is 0.3 inches.
    EXPECT_NEAR(view.m_width, 2400, 90);
    const std::string path = folder.Host("sheets.pdf");
    // pdftotext ends a page with a form feed. That the file begins with "second" means that page 1
    // was drawn too, taking "first", but was not written.
    EXPECT_EQ(OutputOf("pdftotext " + path + " - | tr -d '\\n'"), "second\fthird\f");
    // Two lines of headings, and one photograph on each page.
    const std::string photographs = OutputOf("pdfimages -list " + path);
    EXPECT_EQ(std::ranges::count(photographs, '\n'), 4) << photographs;
}

TEST(Printing, AFullDiskIsToldAndLeavesTheOlderFile) {
    StartWindowSystem();
    const TemporaryFolder folder;
    folder.Write("sheets.pdf", "older");
    const PrintToFile file(folder.Program("sheets.pdf"));
    std::vector<std::string> messages;
    // Answers the message boxes in place of a user and keeps their texts.
    const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
        messages.push_back(request.text.String());
        return static_cast<int>(IDOK);
    });
    {
        // Only the job inside this block meets the full disk; the one after it has room again.
        const FullDisk full(2000);
        WordSheets().OnFilePrint();
    }
    EXPECT_THAT(messages, ElementsAre(HasSubstr("could not be printed")));
    // The failed job must leave the earlier file as it was, not cut short or removed.
    EXPECT_EQ(folder.Read("sheets.pdf"), "older");
    WordSheets().OnFilePrint();
    EXPECT_THAT(folder.Read("sheets.pdf"), testing::StartsWith("%PDF"));
    // Still the one message of the failed job: a successful one says nothing.
    EXPECT_EQ(messages.size(), 1);
}

TEST(Printing, OffersAllPagesAgainForTheNextJob) {
    StartWindowSystem();
    for (int job = 0; job < 2; ++job) {
        // Set before OnFilePrint, which runs the dialog and returns only when it is closed.
        QTimer::singleShot(0, [] {
            auto* dialog = qobject_cast<QPrintDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            EXPECT_EQ(dialog->printer()->printRange(), QPrinter::AllPages);
            EXPECT_EQ(dialog->printer()->copyCount(), 1);
            // Leaves other settings behind and cancels. If they were kept, the second round would
            // find them in the checks above.
            dialog->printer()->setPrintRange(QPrinter::PageRange);
            dialog->printer()->setCopyCount(3);
            dialog->reject();
        });
        WordSheets().OnFilePrint();
    }
}

// A real printer is needed to offer it, but not to take it.
TEST(Printing, LeavesAListOfPagesToThePrintServer) {
    StartWindowSystem();
    const TemporaryFolder folder;
    const QString path = QString::fromStdString(folder.Host("job.pdf"));
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QPrintDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit*>("filename")->setText(path);
        auto* isList = dialog->findChild<QRadioButton*>("pagesRadioButton");
        // The button is not on offer when printing to a file, so it is enabled by hand.
        isList->setEnabled(true);
        isList->click();
        dialog->findChild<QLineEdit*>("pagesLineEdit")->setText("2,4");
        // Accepting may open a message box that waits for an answer. This timer then fires inside
        // it, reports its text and closes both, so that the test fails instead of hanging. As the
        // timer belongs to the dialog, it goes with it.
        QTimer::singleShot(0, dialog, [dialog] {
            auto* refusal = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            if (!refusal) return;
            ADD_FAILURE() << refusal->text().toStdString();
            refusal->reject();
            dialog->reject();
        });
        dialog->accept();
    });
    WordSheets().OnFilePrint();
    // All four pages are in the file although 2 and 4 were chosen: the program does not pick them
    // out itself.
    EXPECT_THAT(OutputOf("pdfinfo " + path.toStdString()), ContainsRegex("Pages: +4"));
}

TEST(Printing, UsesThePageThatWasChosenBefore) {
    StartWindowSystem();
    const TemporaryFolder folder;
    QTimer::singleShot(0, [] {
        QWidget* const dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        dialog->findChild<QComboBox*>("pageSizeCombo")->setCurrentText("Custom");
        // The unit is set before the numbers that are counted in it; the first one is millimetres.
        dialog->findChild<QComboBox*>("unitCombo")->setCurrentIndex(0);
        dialog->findChild<QDoubleSpinBox*>("pageWidth")->setValue(127);
        dialog->findChild<QDoubleSpinBox*>("pageHeight")->setValue(178);
        qobject_cast<QDialog*>(dialog)->accept();
    });
    EXPECT_TRUE(ShowPrintSetup(nullptr));
    // Two jobs, as the chosen page has to outlast the first one.
    for (int job = 0; job < 2; ++job) {
        const QString path = QString::fromStdString(folder.Host("job.pdf"));
        // Without the former file, the size read below can only come from this job.
        QFile::remove(path);
        QTimer::singleShot(0, [&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            dialog->findChild<QLineEdit*>("filename")->setText(path);
            qobject_cast<QDialog*>(dialog)->accept();
        });
        WordSheets().OnFilePrint();
        // 127 mm are 5 inches or 360 points, and 178 mm are 504.6 points, given as 505.
        EXPECT_THAT(OutputOf("pdfinfo " + path.toStdString()), HasSubstr("360 x 505 pts"));
    }
}

TEST(MemoryDC, ShowsItsDrawingAtTheEndInTheTargetsCoordinates) {
    Canvas canvas(5, 2);
    // Moves the drawing one pixel to the right: x = 1 in the calls below is column 2 of the
    // canvas.
    canvas.SetViewportOrg(1, 0);
    canvas.SetBkColor(RGB(0, 0, 255));
    {
        const CRect part(1, 0, 3, 2);
        CMemDC memory(&canvas, &part);
        ASSERT_TRUE(memory.IsValid());
        memory.FillSolidRect(CRect(2, 1, 9, 9), RGB(255, 0, 0));
        // The drawing stays in memory until the object ends, so the canvas is still empty here.
        EXPECT_EQ(canvas.Read(), ".....\n.....\n");
    }
    // `part` covers columns 2 and 3. It is filled with the canvas's background, blue, and of the
    // red rectangle only the pixel at (2, 1) lies inside it.
    EXPECT_EQ(canvas.Read(), "..bb.\n..br.\n");
}

TEST(SplashScreen, HasTheShapeOfItsPicture) {
    constexpr int threeSymbols = 474;
    CSplashScreenEx splash;
    ASSERT_TRUE(splash.Create(nullptr));
    // A number without a picture is refused, and the window can still take another one afterwards.
    EXPECT_FALSE(splash.SetBitmap(1));
    ASSERT_TRUE(splash.SetBitmap(threeSymbols));
    EXPECT_EQ(splash.GetWindowRect().Size(), CSize(48, 16));
    EXPECT_EQ(splash.GetWindowRect().CenterPoint(), GetPrimaryScreenRect().CenterPoint());
    const QRegion shape = NativeWindow::WidgetOf(&splash)->mask();
    const QImage& picture = *splash.GetBitmap().GetPicture();
    // Goes along the middle row: a pixel belongs to the window if it is at least half opaque.
    for (int x = 0; x < picture.width(); ++x)
        EXPECT_EQ(shape.contains(QPoint(x, 8)), qAlpha(picture.pixel(x, 8)) >= 128) << x;
}

// Notes the notices that reach its window, in order. Media notices come under the number kMedia,
// which the test registers, with the event in lParam and the volume's root in wParam; the root is
// noted only if it is known as a removable drive.
class Listener : public CWnd {
public:
    static constexpr UINT kMedia = 1112;
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_DEVICECHANGE && wParam == DBT_DEVNODES_CHANGED) m_heard.push_back("devices");
        if (message == kMedia && lParam == SHCNE_MEDIAINSERTED &&
            GetDriveType(*FromParameter<CString>(wParam)) == DRIVE_REMOVABLE)
            m_heard.push_back(FromParameter<CString>(wParam)->String());
        return CWnd::WindowProc(message, wParam, lParam);
    }
    std::vector<std::string> m_heard;
};

TEST(SystemNotices, ReachTheWindowFromAnyThread) {
    const TemporaryFolder folder;
    const SimulatedVolume card(folder.Program("card"), DRIVE_REMOVABLE);
    // A file's volume is the folder that was declared as one, with a backslash at the end.
    EXPECT_EQ(GetVolumeRoot(folder.Program("card\\DCIM\\one.qvx")), folder.Program("card\\"));
    // The name only begins like the card's, so whole folder names must be compared, not their
    // first letters.
    EXPECT_NE(GetDriveType(folder.Program("cardboard")), DRIVE_REMOVABLE);
    Listener window;
    ASSERT_TRUE(window.CreateEx(0, "Dialog", "", WS_POPUP, {}, nullptr));
    ReceiveSystemNotices(window.m_hWnd, Listener::kMedia);
    // Joined at once, so both notices have been raised before this thread looks for them.
    std::jthread([&] {
        RaiseMediaNotice(SHCNE_MEDIAINSERTED, card.m_root);
        RaiseDeviceNotice();
    }).join();
    // The window hears the notices when its own thread handles its messages, in the order in which
    // they were raised.
    RunPending();
    EXPECT_THAT(window.m_heard, ElementsAre(folder.Program("card\\").String(), "devices"));
}

// Puts a folder in the place of an environment variable.
class FolderInEnvironment : public TemporaryFolder {
public:
    // The folder is the base class and so exists before the variable names it. The former value is
    // read before it is replaced.
    explicit FolderInEnvironment(const char* variable) : m_variable(variable), m_former(qgetenv(variable)) {
        qputenv(variable, QByteArray::fromStdString(Host("")));
    }
    // Runs before the base class's destructor, so the variable no longer names the folder when
    // that ends.
    ~FolderInEnvironment() { qputenv(m_variable, m_former); }

private:
    const char* m_variable;
    QByteArray m_former;
};

TEST(Mail, GoesToTheDesktopsProgramWordByWord) {
    StartWindowSystem();
    // The folder is still empty, so no program can be found.
    const FolderInEnvironment programs("PATH");
    EXPECT_FALSE(HasMailProgram());
    // Stands in for the desktop's mail program and writes down its arguments, each followed by a
    // bar, so that their limits can be seen.
    programs.Write("xdg-email", "#!/bin/sh\nprintf '%s|' \"$@\" > " + programs.Host("arguments") + "\n");
    // A file is found as a program only if it may be executed.
    std::filesystem::permissions(programs.Host("xdg-email"), std::filesystem::perms::owner_all);
    EXPECT_TRUE(HasMailProgram());
    EXPECT_TRUE(ComposeMail({{"help@example.org"}, {}, {}, "Crash; $(log)", "", {"C:\\no such\\log.txt"}}));
    // ComposeMail does not wait for the program. The address is the last argument, so the file is
    // complete once it ends with it.
    RunUntil([&] { return programs.Read("arguments").ends_with("org|"); });
    // The subject arrives as it was written, so no shell has read its semicolon or $(log). The
    // path has taken the system's form, and the empty fields have left no arguments.
    EXPECT_EQ(programs.Read("arguments"),
              "--utf8|--subject|Crash; $(log)|--attach|/no such/log.txt|help@example.org|");
}

TEST(DesktopEntry, NamesTheProgramAndItsFiles) {
    const FolderInEnvironment noPrograms("PATH");
    const FolderInEnvironment data("XDG_DATA_HOME");
    // Succeeds although PATH holds no programs: the files alone make the entry.
    EXPECT_TRUE(InstallDesktopEntry({"lumivista", "LumiVista", "C:\\my $100%\\lumivista", 110, "image/x-raw",
                                     "Raw & more", ".qvx", 111}));
    // In the Exec line a dollar sign gets a backslash, which is itself doubled, and a percent sign
    // is doubled, because a single one would begin a code such as %F.
    EXPECT_THAT(data.Read("applications/lumivista.desktop"),
                HasSubstr("\nExec=\"/my \\\\$100%%/lumivista\" %F\n"));
    // The text is escaped for XML, and the ending .qvx becomes a pattern for file names.
    EXPECT_THAT(data.Read("mime/packages/lumivista.xml"),
                testing::AllOf(HasSubstr("Raw &amp; more"), HasSubstr("\"*.qvx\"")));
    // The icon is named after the file type, with a hyphen in place of the slash.
    EXPECT_TRUE(data.Has("icons/hicolor/scalable/mimetypes/image-x-raw.svg"));
}

TEST(DesktopEntry, AViewerFailsWithoutTheDesktopsToolAndGoesWithTheEntry) {
    const FolderInEnvironment noPrograms("PATH");
    const FolderInEnvironment data("XDG_DATA_HOME");
    const DesktopEntry entry{"lumivista",   "LumiVista", "C:\\lumivista", 110,
                             "image/x-raw", "Raw",       ".qvx",          111};
    ASSERT_TRUE(InstallDesktopEntry(entry));
    // Reports failure because the desktop's tool is not to be found, but the viewer's entry has
    // been written by then.
    EXPECT_FALSE(SetDefaultViewer(entry, "C:\\opt\\look"));
    EXPECT_THAT(data.Read("applications/lumivista-viewer.desktop"),
                HasSubstr("Exec=\"/opt/look\" %f\nMimeType=image/x-raw;\nNoDisplay=true\n"));

    EXPECT_TRUE(RemoveDesktopEntry(entry));
    // Folders may remain, but no file, and so not the viewer's entry either.
    for (const auto& left : std::filesystem::recursive_directory_iterator(data.Host("")))
        EXPECT_TRUE(left.is_directory()) << left;
    // Removing what is already gone counts as success.
    EXPECT_TRUE(RemoveDesktopEntry(entry));
}

}  // namespace
