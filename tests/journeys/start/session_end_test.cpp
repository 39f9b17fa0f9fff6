/*
 * Ends the program in many ways, by session requests, signals, exit() and a kill, and checks that
 * the user's work outlives it. Every test hands Run a journey, which changes something and then
 * brings about the end; proof comes from the files in the home folder or from a further Run that
 * finds them there. ChangePicture and GetStoredContrast work as a pair: the first alters the
 * contrast in the program alone, the second reads it back from picture.qvx. Memory can't carry
 * results from one Run to the next, since a killed program leaves the test alive.
 */
#include <gtest/gtest-spi.h>

#include <QGuiApplication>
#include <QSessionManager>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "platform/base/file_system.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

namespace {

class SessionEnd : public Studio {
protected:
    // Leaves it shown with that contrast.
    void ChangePicture(User& user, std::int8_t contrast) const {
        const CFileSpec file = MakeFileSpec(InHome("picture.qvx"));
        // Written just once per home, so a second call in the same test goes on with the settings
        // that the file already holds.
        if (!gStreamFactory->FileExists(file)) TestCapture().Write(file);
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(file)); });
        WaitForPicture(user);
        user.Do([contrast] {
            GetImageCorrection()->SetContrast(contrast);
            View().UpdatePreview();
        });
        WaitForPicture(user);
        // The new contrast must not be in the file yet, or a later check of the stored value would
        // prove nothing about the end of the program.
        EXPECT_NE(GetStoredContrast(), contrast);
    }

    // Opens the file afresh at each call, so it sees what has been stored and not what the program
    // holds in memory.
    int GetStoredContrast() const {
        CRawImageFile file(MakeFileSpec(InHome("picture.qvx")));
        return file.GetCurrentSetting()->GetCorrection()->GetContrast();
    }
};

// Only the session has such an object, and nobody looks at it.
void SaveSession() {
    alignas(QSessionManager) static char manager[sizeof(QSessionManager)];
    emit qApp->commitDataRequest(reinterpret_cast<QSessionManager&>(manager));
}

// sendEvent has the event handled before it returns, so the event may live on the stack. postEvent
// would take ownership and need one from the heap.
void QuitSession() {
    QEvent quit(QEvent::Quit);
    QCoreApplication::sendEvent(qApp, &quit);
}

// A dialog keeps the program from ending, and nobody may be there to close it.
TEST_F(SessionEnd, StoresTheChangesOfTheShownPictureWhileADialogIsOpen) {
    // The cases share one picture, so each needs a contrast of its own: with 31 twice, the second
    // round would find its value already stored. SIGHUP is raised twice because the program must
    // also bear one that arrives when it is already ending.
    const struct {
        const char* name;
        std::int8_t contrast;
        std::function<void()> request;
        bool ends;
    } cases[] = {{"a session that is saved", 31, SaveSession, false},
                 {"the end of a session", 32, QuitSession, true},
                 {"a closing terminal", 33, [] { raise(SIGHUP), raise(SIGHUP); }, true},
                 {"a shutdown", 34, [] { raise(SIGTERM); }, true}};
    for (const auto& end : cases) {
        SCOPED_TRACE(end.name);
        Run([&](User& user) {
            ChangePicture(user, end.contrast);
            user.Choose("Preferences");
            CWnd& dialog = user.WaitForWindow("Preferences");
            user.Do(end.request);
            // This wait has to come before the click on Cancel, since the changes must be stored
            // while the dialog is still open.
            user.WaitUntil([&] { return GetStoredContrast() == end.contrast; });
            user.Click(user.Control(dialog, IDCANCEL));
            if (end.ends) user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
        });
    }
}

// Nobody may be there to read it, nor the one that follows.
TEST_F(SessionEnd, AMessageThatAsksNothingHoldsUpNoShutdown) {
    Run([this](User& user) {
        ChangePicture(user, 71);
        // The boxes themselves, in place of the journey's answers.
        const MessageBoxAnswers none(nullptr);
        user.Do([] {
            ShowMessageBox("The battery is low.");
            ShowMessageBox("The card is full.");
        });
        // The signal must meet an open box. Raised earlier, it could end the program before the
        // first message appears.
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        user.Do([] { raise(SIGTERM); });
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    Run([this](User&) { EXPECT_EQ(GetStoredContrast(), 71); });
}

TEST_F(SessionEnd, ASizeThatWasJustTypedIsThePictures) {
    Run([this](User& user) {
        ChangePicture(user, 61);
        user.Click(user.Control(Form(), kZoomField));
        // Selects the old text so that the digits replace it. No Enter and no change of focus
        // follows, so the 55 is still being edited when the journey ends.
        user.Press('A', User::kControl);
        user.Type("55");
    });
    Run([this](User&) {
        CRawImageFile file(MakeFileSpec(InHome("picture.qvx")));
        EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetZoom(), 55);
    });
}

TEST_F(SessionEnd, EachShutdownAsksAboutWorkThatWasNotSaved) {
    const std::string slide = HostInHome("slide.tif");
    // Needs ImageMagick's convert. Without it the test stops here, before the program is started.
    ASSERT_EQ(std::system(("convert -size 60x40 gradient: -type TrueColor -compress None " + slide).c_str()),
              0);
    Run([this](User& user) {
        user.Do([this] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        // One that comes during a calibration is refused without that question.
        user.ExpectBox("wait for the calibration");
        // The signal is raised and the events are processed inside the command, so the request to
        // end arrives before the calibration has returned.
        user.Do([] {
            Form().RunServiceCommand([] {
                raise(SIGTERM);
                QCoreApplication::processEvents();
                ServeWindow(AfxGetMainWnd(), WM_COMMAND, WM_COMMAND);
            });
        });
        user.WaitUntilIdle();
        // Two refusals and then a consent: the program must survive the first two signals, ask
        // again each time, and end with the third.
        for (const int answer : {IDNO, IDNO, IDYES}) {
            user.ExpectBox("lost unless you save", answer);
            user.Do([] { raise(SIGTERM); });
            // After a No the program has to settle before the next signal. After a Yes it is about
            // to go, so the wait for the main window's end takes over.
            if (answer == IDNO) user.WaitUntilIdle();
        }
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
}

// The window system calls exit() when it loses its display.
TEST_F(SessionEnd, TheEndOfTheDisplayIsNoCrashAndLosesNothing) {
    const auto loseDisplay = [this](User& user) {
        ChangePicture(user, 41);
        // exit() runs the destructors of static objects but not those of the locals on the stack,
        // and it does so from the middle of the event handling.
        user.Do([] { std::exit(1); });
    };
    // Run reports the exit code 1 as a failure. The macro demands exactly one failure with this
    // text, so another one inside the journey still fails the test.
    EXPECT_NONFATAL_FAILURE(Run(loseDisplay), "exit code");
    EXPECT_FALSE(FileOrFolderExists(InHome(".config/LumiVista/QZLogs/qzbomblog.txt")));
    Run([&](User&) { EXPECT_EQ(GetStoredContrast(), 41); });
}

TEST_F(SessionEnd, AfterAPowerCutNewPicturesGoOnInTheirFolderUnderTheirName) {
    const auto getBrowser = [] { return GetApp()->GetBrowserWindow()->GetIconViewer(); };
    const auto losePower = [&](User& user) {
        std::filesystem::create_directory(HostInHome("Beta"));
        user.Do([&] {
            Form().GetThumbnailHandler()->ShowFolder(MakeFileSpec(InHome("Beta") + "\\"));
            getBrowser()->SetNewImageName("Lighthouse");
        });
        // SIGKILL can't be handled, so nothing can be stored at the end itself. Both names have to
        // be on the disk before it; a file that doesn't exist yet reads as empty text and the wait
        // goes on.
        user.WaitUntil([&] {
            std::ifstream file(HostInHome(".config/LumiVista/Pref.xml"));
            const std::string text(std::istreambuf_iterator<char>(file), {});
            return text.find("Beta") != text.npos && text.find("Lighthouse") != text.npos;
        });
        user.Do([] { raise(SIGKILL); });
    };
    EXPECT_NONFATAL_FAILURE(Run(losePower), "signal 9");
    Run([&](User&) {
        EXPECT_EQ(getBrowser()->GetNewImageName(), "Lighthouse");
        EXPECT_TRUE(getBrowser()->GetLocation().IsEqual(MakeFileSpec(InHome("Beta") + "\\")));
    });
}

// The tasks that it asks about go on meanwhile, and with the last one there is nothing left to ask.
TEST_F(SessionEnd, TheQuestionAboutRunningTasksClosesItself) {
    Run([this](User& user) {
        ChangePicture(user, 51);
        // The development of the picture has to wait for this.
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        // The answer has to be ready before the click that opens the file dialog.
        user.ExpectFileDialog({InHome("picture.tif")});
        user.Click(user.Control(Form(), kSaveButton));
        user.WaitUntilIdle();
        // The box itself, in place of the journey's answers.
        const MessageBoxAnswers none(nullptr);
        user.Choose("File > Exit");
        // A disabled main window is the sign that the question is open.
        user.WaitUntil([&user] { return !user.MainWindow().IsWindowEnabled(); });
        user.SavePicture("running_tasks");
        // Shows that the lock really holds the task back. Otherwise the question could have closed
        // for another reason than the task's end.
        EXPECT_FALSE(FileOrFolderExists(InHome("picture.tif")));
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    EXPECT_TRUE(FileOrFolderExists(InHome("picture.tif")));
}

TEST_F(SessionEnd, TheNextStartTellsOfFilesThatCouldNotBeSavedBesideALogout) {
    std::filesystem::create_directory(HostInHome("stick"));
    Run([this](User& user) {
        ChangePicture(user, 52);
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        user.ExpectFileDialog({InHome("stick/delivery.tif")});
        user.Click(user.Control(Form(), kSaveButton));
        user.WaitUntilIdle();
        const MessageBoxAnswers none(nullptr);
        user.Do([] { raise(SIGTERM); });
        user.WaitUntil([&user] { return !user.MainWindow().IsWindowEnabled(); });
        // The folder goes after the question has opened and before the lock is released, so the
        // waiting task finds its target missing when it comes to write.
        std::filesystem::remove_all(HostInHome("stick"));
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    // It comes before anybody can expect it.
    const auto start = [this] { Run([](User& user) { user.WaitUntilIdle(); }); };
    EXPECT_NONFATAL_FAILURE(start(), "delivery.tif");
    // The second start has to pass without that failure: the files are told of once.
    start();
}

}  // namespace
