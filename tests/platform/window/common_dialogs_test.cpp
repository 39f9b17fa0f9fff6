// The desktop's own dialogs, with what a user does in them.
#include <gmock/gmock.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QColorDialog>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/colour_dialog.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/printing.h"

namespace {

// DoModal returns only when its dialog has closed, so what the user does is put on timers before
// the call and runs inside the dialog's own event loop. Each test needs a path that closes the
// dialog.
class FileDialogTest : public testing::Test {
protected:
    void SetUp() override {
        StartWindowSystem();
        // The temporary QFile closes at the end of the statement and leaves an empty file.
        QFile(m_folder.filePath("one.TIF")).open(QIODevice::WriteOnly);
        QDir(m_folder.path()).mkdir("inside");
    }

    // Types a name once the dialog is there, and accepts it.
    int Run(CFileDialog& dialog, const QString& name, int typesDown = 0) {
        // Overwrites any folder the test has set, so tests that start elsewhere call DoModal
        // themselves.
        dialog.m_initialFolder = Path("");
        QTimer::singleShot(50, [name, typesDown] {
            auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(shown);
            // The parts of the dialog are found by the object names that Qt's own file dialog
            // gives them.
            shown->findChild<QLineEdit*>("fileNameEdit")->setText(name);
            for (int step = 0; step < typesDown; ++step) {
                // Each press moves one type down the list, so typesDown counts from the first type
                // as 0.
                QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, {});
                QApplication::sendEvent(shown->findChild<QWidget*>("fileTypeCombo"), &down);
            }
            // An empty name stands for a user who cancels.
            if (name.isEmpty()) {
                shown->reject();
            } else {
                // QFileDialog does not make accept public, so it is called by name through the
                // meta-object.
                QMetaObject::invokeMethod(shown, "accept");
            }
        });
        return dialog.DoModal();
    }
    CString Path(const char* name) const {
        // An empty name gives the folder itself, without a backslash at its end.
        return ProgramPath(m_folder.path().toStdString()) + (*name ? CString("\\") + name : CString());
    }

    QTemporaryDir m_folder;
};

// Pairs of a label and a pattern; the first type, TIFF, has index 1.
constexpr char kFilter[] = "TIFF files (*.tif)|*.tif|All files (*.*)|*.*||";

TEST_F(FileDialogTest, AddsTheExtensionToANewName) {
    CFileDialog dialog(false, ".tif", "old", OFN_OVERWRITEPROMPT, kFilter);
    ASSERT_EQ(Run(dialog, "new"), static_cast<int>(IDOK));
    EXPECT_EQ(dialog.GetPathName(), Path("new.tif"));
    EXPECT_EQ(dialog.GetFileName(), "new.tif");
    EXPECT_EQ(dialog.GetFileTitle(), "new");
    EXPECT_EQ(dialog.GetFileExt(), "tif");
    EXPECT_EQ(dialog.GetFolderPath(), Path(""));
    // The typed name is kept apart from the file name, which has gained the extension.
    EXPECT_EQ(dialog.GetTypedName(), "new");
    EXPECT_EQ(dialog.GetFilterIndex(), 1);
}

TEST_F(FileDialogTest, TheChosenTypeGivesTheExtension) {
    // These are numbers of presses on the Down key and start at 0, unlike GetFilterIndex, which
    // starts at 1.
    constexpr int kTiff = 0;
    constexpr int kJpeg = 1;
    constexpr int kAllFiles = 2;
    // An extension that belongs to one of the types is replaced, or kept if it is right in either
    // case of letters. What merely looks like one, as in f1.8, is part of the name and gets the
    // extension added. Under all files the default .tif is added only to a name without an
    // extension.
    const struct {
        const char* typed;
        int type;
        const char* saved;
    } cases[] = {
        {"new", kJpeg, "new.jpg"},
        {"new.tiff", kJpeg, "new.jpg"},
        {"new", kAllFiles, "new.tif"},
        {"new.raw", kAllFiles, "new.raw"},
        {"Portrait f1.8", kTiff, "Portrait f1.8.tif"},
        {"St. Moritz 001", kJpeg, "St. Moritz 001.jpg"},
        {"new.TIF", kTiff, "new.TIF"},
        // The name says it more clearly than the type that happened to be there.
        {"new.jpg", kTiff, "new.jpg"},
    };
    for (const auto& [typed, type, saved] : cases) {
        CFileDialog dialog(false, ".tif", "old", 0, "TIFF|*.tif;*.tiff|JPEG|*.jpg|All files|*.*||");
        ASSERT_EQ(Run(dialog, typed, type), static_cast<int>(IDOK));
        EXPECT_EQ(dialog.GetFileName(), CString(saved));
    }
}

TEST_F(FileDialogTest, SaysWhatIsWrongWithAName) {
    // Typed without its extension below, so the dialog has to complete the name before it looks
    // for an existing file.
    QFile(m_folder.filePath("f1.8.tif")).open(QIODevice::WriteOnly);
    // The second file is not on disk but is claimed by m_isPromised. The third name is refused for
    // its characters.
    for (const auto& [name, reason] : {std::pair("f1.8", "f1.8.tif already exists"),
                                       {"in the queue", "in the queue.tif already exists"},
                                       {"Print 8\"x10\"", "quotation marks"}}) {
        QString said;
        QString selected;
        // Has to come after the 50 ms at which Run accepts the name. The message box runs its own
        // event loop within that accept, so the timer still fires.
        QTimer::singleShot(400, [&] {
            auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            said = box->text();
            box->reject();
            // Rejecting the box only asks its loop to end. The next turn of the event loop comes
            // when the file dialog is the active one again.
            QTimer::singleShot(0, [&] {
                auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
                // The name that was refused is selected, so that typing replaces it.
                selected = dialog->findChild<QLineEdit*>("fileNameEdit")->selectedText();
                dialog->reject();
            });
        });
        CFileDialog dialog(false, ".tif", "old", OFN_OVERWRITEPROMPT, kFilter);
        dialog.m_isPromised = [this](const CString& path) { return path == Path("in the queue.tif"); };
        EXPECT_EQ(Run(dialog, name), static_cast<int>(IDCANCEL));
        EXPECT_THAT(said.toStdString(), testing::HasSubstr(reason));
        // The next name takes its place.
        EXPECT_THAT(selected.toStdString(), testing::HasSubstr(name));
    }
}

TEST_F(FileDialogTest, ATypedFolderIsEnteredAndTheProposedNameComesBack) {
    // The folder is typed once relative to the shown one and once as a full path.
    for (const QString& folder : {QString("inside"), m_folder.filePath("inside")}) {
        CFileDialog dialog(false, ".tif", "old \"1\"", 0, kFilter);
        // Run's accept only enters the folder. This timer repeats until the dialog shows it and
        // then accepts the name that has come back.
        QTimer secondSave;
        QObject::connect(&secondSave, &QTimer::timeout, [] {
            auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            if (!shown || shown->directory().dirName() != "inside") return;
            // Delivers what entering the folder has posted, so the proposed name is back in the
            // field before it is accepted.
            QApplication::sendPostedEvents();
            QMetaObject::invokeMethod(shown, "accept");
            // A dialog that refuses the name is closed, so the test fails instead of trying for
            // ever.
            if (shown->isVisible()) shown->reject();
        });
        secondSave.start(20);
        ASSERT_EQ(Run(dialog, folder), static_cast<int>(IDOK));
        // The double quotes of the proposed name have become single ones, since a name with double
        // quotes is refused.
        EXPECT_EQ(dialog.GetPathName(), Path("inside\\old '1'.tif"));
    }
}

TEST_F(FileDialogTest, ANameIsTypedAfterAClickThatHasEnteredAFolder) {
    CFileDialog dialog(false, ".tif", "old", 0, kFilter);
    dialog.m_initialFolder = Path("");
    QTimer::singleShot(50, [] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        auto* field = shown->findChild<QLineEdit*>("fileNameEdit");
        field->setText("inside");
        QPushButton* save = shown->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
        // A mouse click would move the focus to the button first, which click alone does not do.
        save->setFocus();
        save->click();
        // Work posted by the click runs here, before the folder and the focus are looked at.
        QApplication::sendPostedEvents();
        EXPECT_EQ(shown->directory().dirName(), "inside");
        EXPECT_EQ(shown->focusWidget(), field);
        shown->reject();
    });
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
}

TEST_F(FileDialogTest, TheNameCountsAndNotWhatIsSelectedInTheList) {
    for (const auto& [name, saved] : {std::pair(QString("new.tif"), "new.tif"),
                                      {m_folder.filePath("inside/other.tif"), "inside\\other.tif"}}) {
        CFileDialog dialog(false, ".tif", "old", 0, kFilter);
        // Fires before the 50 ms of Run, so one.TIF is already selected in the list when the name
        // is typed.
        QTimer::singleShot(20, [this] {
            auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            shown->selectFile(m_folder.filePath("one.TIF"));
        });
        ASSERT_EQ(Run(dialog, name), static_cast<int>(IDOK));
        EXPECT_EQ(dialog.GetPathName(), Path(saved));
    }
}

TEST_F(FileDialogTest, SaveStaysUsableWhenTheShownFolderIsTyped) {
    CFileDialog dialog(false, ".tif", "old", 0, kFilter);
    dialog.m_initialFolder = Path("");
    QTimer::singleShot(50, [this] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        auto* field = shown->findChild<QLineEdit*>("fileNameEdit");
        auto* save = shown->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
        // The folder typed is the one already shown, so there is nothing to enter. The click must
        // bring back the proposed name and leave the button enabled.
        field->setText(m_folder.path());
        EXPECT_TRUE(save->isEnabled());
        save->click();
        EXPECT_EQ(field->text(), "old");
        EXPECT_TRUE(save->isEnabled());
        shown->reject();
    });
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
}

// Else the user would go on in windows that take no input yet.
TEST_F(FileDialogTest, EndsOnceItsCallerCanGoOn) {
    CFileDialog dialog(false, ".tif", "old", 0, kFilter);
    // While the hold exists, an accepted dialog stays visible but disabled and DoModal does not
    // return.
    auto hold = std::make_unique<CFileDialogHold>();
    // Looks 100 ms after Run has accepted the name, then lets the dialog go.
    QTimer::singleShot(150, [&hold] {
        const auto* const shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        EXPECT_TRUE(shown->isVisible() && !shown->isEnabled());
        hold.reset();
    });
    ASSERT_EQ(Run(dialog, "new"), static_cast<int>(IDOK));
    // An empty hold proves that DoModal came back only after the timer had released it.
    EXPECT_FALSE(hold);
    EXPECT_EQ(dialog.GetPathName(), Path("new.tif"));
}

TEST_F(FileDialogTest, NoListOfCompletionsStaysOpenInATypedFolder) {
    CFileDialog dialog(false, ".tif", "old", 0, kFilter);
    dialog.m_initialFolder = Path("");
    const QString folder = m_folder.filePath("inside");
    QTimer::singleShot(50, [folder] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        auto* field = shown->findChild<QLineEdit*>("fileNameEdit");
        // The path arrives as text of a key press, because completions react to typing and not to
        // setText.
        QKeyEvent typing(QEvent::KeyPress, Qt::Key_unknown, {}, folder);
        QApplication::sendEvent(field, &typing);
        QMetaObject::invokeMethod(shown, "accept");
        QApplication::sendPostedEvents();
        // The folder is read by another thread, whenever that gets to it.
        Q_EMIT shown->findChild<QFileSystemModel*>("qt_filesystem_model")->directoryLoaded(folder);
        EXPECT_EQ(field->text(), "old");
        // The signal that the folder has been read must not open the list again for a text that
        // has already been taken.
        EXPECT_FALSE(QApplication::activePopupWidget());
        shown->reject();
    });
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
}

TEST_F(FileDialogTest, StartsAtHomeWhenItsFolderHasGone) {
    CFileDialog dialog(false, ".tif", "new", 0, kFilter);
    // Nothing of this name was ever made, which looks the same as a folder that was deleted.
    dialog.m_initialFolder = Path("gone");
    QTimer::singleShot(50, [] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->directory(), QDir::home());
        shown->reject();
    });
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
}

TEST_F(FileDialogTest, OpensFilesAndChoosesFolders) {
    CFileDialog open(true, nullptr, nullptr, 0, kFilter);
    EXPECT_EQ(Run(open, "one.TIF"), static_cast<int>(IDOK));
    EXPECT_EQ(open.GetPathName(), Path("one.TIF"));

    CFileDialog folder(true);
    // In this mode the result is a folder, and GetFolderPath gives the chosen one itself and not
    // its parent.
    folder.m_chooseFolder = true;
    EXPECT_EQ(Run(folder, "inside"), static_cast<int>(IDOK));
    EXPECT_EQ(folder.GetFolderPath(), Path("inside"));

    CFileDialog cancelled(true);
    EXPECT_EQ(Run(cancelled, ""), static_cast<int>(IDCANCEL));
    // After a cancel there is no path left to be taken for a choice.
    EXPECT_TRUE(cancelled.GetPathName().IsEmpty());
}

TEST_F(FileDialogTest, AFolderWhoseNameBeginsTheTypedOneIsNotTaken) {
    // Now inside is both a folder and the beginning of another one's name, so a completion could
    // settle on the shorter.
    QDir(m_folder.path()).mkdir("inside 2");
    for (const QString& typed : {QString("inside 2"), m_folder.filePath("inside 2")}) {
        CFileDialog dialog(true);
        dialog.m_chooseFolder = true;
        dialog.m_initialFolder = Path("");
        QTimer::singleShot(50, [typed] {
            auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(shown);
            // One key press for each letter, so the completion is at work at every stage,
            // including the one where the text reads inside.
            for (const QChar letter : typed) {
                QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, {}, letter);
                QApplication::sendEvent(shown->findChild<QLineEdit*>("fileNameEdit"), &key);
                // As when another thread has read more of the folders.
                auto* files = shown->findChild<QFileSystemModel*>("qt_filesystem_model");
                // Sorting both ways moves the rows about and ends in ascending order, so a row
                // number remembered from before may stand for another folder.
                files->sort(0, Qt::DescendingOrder);
                files->sort(0, Qt::AscendingOrder);
            }
            QMetaObject::invokeMethod(shown, "accept");
        });
        ASSERT_EQ(dialog.DoModal(), static_cast<int>(IDOK));
        EXPECT_EQ(dialog.GetPathName(), Path("inside 2"));
    }
}

TEST_F(FileDialogTest, ACompletionGivesTheFolderThatItShows) {
    QDir(m_folder.path()).mkdir("inside 2");
    CFileDialog dialog(true);
    dialog.m_chooseFolder = true;
    // Starts in inside, so the folder asked for below lies next to the shown one and not in it.
    dialog.m_initialFolder = Path("inside");
    QTimer::singleShot(50, [this] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        const QCompleter& completer = *shown->findChild<QLineEdit*>("fileNameEdit")->completer();
        const auto* files = shown->findChild<QFileSystemModel*>("qt_filesystem_model");
        // The completer has to give the full path; a bare name would be looked for in the shown
        // folder.
        EXPECT_EQ(completer.pathFromIndex(files->index(m_folder.filePath("inside 2"))),
                  m_folder.filePath("inside 2"));
        shown->reject();
    });
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
}

TEST_F(FileDialogTest, ATypedPathStaysWholeWhenSaveIsClicked) {
    // Without OFN_OVERWRITEPROMPT the existing file raises no question, so the dialog closes at
    // once.
    QFile(m_folder.filePath("inside/new.tif")).open(QIODevice::WriteOnly);
    CFileDialog dialog(false, ".tif", "old", 0, kFilter);
    dialog.m_initialFolder = Path("");
    QTimer::singleShot(50, [this] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        shown->findChild<QLineEdit*>("fileNameEdit")->setText(m_folder.filePath("inside/new"));
        QPushButton* save = shown->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
        // The field loses the focus before the click. The path in it must not be cut down to its
        // last part by that, or the file would end up in the wrong folder.
        save->setFocus();
        save->click();
    });
    ASSERT_EQ(dialog.DoModal(), static_cast<int>(IDOK));
    EXPECT_EQ(dialog.GetPathName(), Path("inside\\new.tif"));
}

TEST_F(FileDialogTest, ItsListDeletesAndMovesNothing) {
    bool hasAsked = false;
    QTimer::singleShot(50, [&] {
        auto* shown = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        // Only one of the two views is visible at a time. Dragging is checked for both, the Delete
        // key for the one that is shown.
        for (const char* name : {"listView", "treeView"}) {
            auto* list = shown->findChild<QAbstractItemView*>(name);
            EXPECT_EQ(list->dragDropMode(), QAbstractItemView::NoDragDrop);
            if (!list->isVisible()) continue;
            // Asked anew on each call, because the model fills in the background and has no first
            // row until then.
            const auto first = [list] { return list->model()->index(0, 0, list->rootIndex()); };
            ASSERT_TRUE(QTest::qWaitFor([&] { return first().isValid(); }));
            list->setCurrentIndex(first());
            list->setFocus();
            // Set before the key is pressed: a question would run its own event loop inside
            // keyClick, and only a timer could close it. Without one the cast gives null and
            // hasAsked stays false.
            QTimer::singleShot(100, [&] {
                auto* question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
                hasAsked = question;
                if (question) question->reject();
            });
            QTest::keyClick(list, Qt::Key_Delete);
            // Outlasts the 100 ms of the timer, so it fires while the dialog is still open and its
            // result counts.
            QTest::qWait(200);
        }
        shown->reject();
    });
    CFileDialog dialog(true, "", "", 0, kFilter);
    dialog.m_initialFolder = Path("");
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDCANCEL));
    EXPECT_FALSE(hasAsked);
}

TEST(ColourDialog, StartsWithItsColourAndKeepsMixedOnes) {
    StartWindowSystem();
    // The saved colours outlive a dialog, so they are set to a known state first.
    CColorDialog::GetSavedCustomColors().fill(0);
    QTimer::singleShot(50, [] {
        auto* shown = qobject_cast<QColorDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->currentColor(), QColor(10, 20, 30));
        // The dialog has handed the saved colours to Qt, whose custom colours belong to the whole
        // program.
        EXPECT_EQ(QColorDialog::customColor(3), QColor(0, 0, 0));
        // Changes one mixed colour as the user would; the last check finds it among the saved ones
        // after DoModal.
        QColorDialog::setCustomColor(3, QColor(1, 2, 3));
        shown->setCurrentColor(QColor(40, 50, 60));
        shown->accept();
    });
    // The flag makes the dialog start with the given colour.
    CColorDialog dialog(RGB(10, 20, 30), CC_RGBINIT);
    EXPECT_EQ(dialog.DoModal(), static_cast<int>(IDOK));
    EXPECT_EQ(dialog.GetColor(), RGB(40, 50, 60));
    EXPECT_EQ(CColorDialog::GetSavedCustomColors()[3], RGB(1, 2, 3));
}

TEST(PageSetup, FindsASizeForTheTextOfItsSamplePage) {
    StartWindowSystem();
    // Static because the message handler is a plain function pointer, and a lambda that captures a
    // local cannot become one.
    static QStringList warnings;
    const QtMessageHandler former = qInstallMessageHandler(
        [](QtMsgType, const QMessageLogContext&, const QString& text) { warnings += text; });
    QTimer::singleShot(50, [] {
        auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        // Draws the whole dialog with its sample page at once, so that warnings from the drawing
        // arrive before it closes.
        dialog->grab();
        dialog->reject();
    });
    ShowPrintSetup(nullptr);
    // The former handler returns before the check, so later messages go their usual way.
    qInstallMessageHandler(former);
    // Qt warns with these words when a font is given a size of zero or less.
    EXPECT_THAT(warnings.join('\n').toStdString(), testing::Not(testing::HasSubstr("Point size")));
}

}  // namespace
