// The application around the preview window: its start and end, a second instance, crashes, its menus, the
// tool windows' bookkeeping, and the decisions of a save.

#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QApplication>
#include <filesystem>
#include <fstream>
#include <semaphore>
#include <sstream>
#include <thread>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/system/reg_key.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/form_codes.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/crash/map_file_analyser.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/services.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/start/entry_points.h"
#include "Win/Source/shell/start/single_instance.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// Fixture of these journeys. A test may call Run several times: each call starts the application,
// plays the journey and ends it, while the home folder stays, so that a later run finds what an
// earlier one stored. The helpers take file names relative to that home.
class Shell : public Studio {
protected:
    // The callback sets m_scanner when it attaches the simulator, so the pointer can be used
    // inside a journey but is still null right after this call.
    void ConnectScanner() {
        Connect([this](SimulatedDevices& devices) { m_scanner = &devices.Attach<CSimulatedScanner>(); });
    }
    bool Has(const std::string& name) const { return std::filesystem::exists(HostInHome(name)); }
    // The parent folders are made first because an ofstream creates none and would fail silently.
    // The stream is a temporary that closes at the end of its statement, so the whole text is on
    // disk on return. An existing file is replaced.
    void Write(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(HostInHome(name)).parent_path());
        std::ofstream(HostInHome(name)) << text;
    }
    // A file that doesn't exist gives an empty text and no error. A check for a part of the text
    // therefore fails visibly, while a check for emptiness would not notice that the file is
    // absent.
    std::string Read(const std::string& name) const {
        return (std::stringstream() << std::ifstream(HostInHome(name)).rdbuf()).str();
    }
    static void WaitForTheEnd(User& user) {
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    }

    // Not owned: it points to the simulator that the attached devices hold.
    CSimulatedScanner* m_scanner = nullptr;
};

// --- Start ---

TEST_F(Shell, ShowsItsSplashAndAboutWindowsAndRegistersItsFiles) {
    ConnectScanner();
    // Has to be set before Run, since the splash window belongs to the start.
    m_keepsSplash = true;
    Run([&](User& user) {
        // On a busy machine its time may be over already.
        user.Do([] { CAboutDlg::Open(CAboutDlg::Mode::Splash); });
        ShowStartupStatus("Initialize tools...");
        ASSERT_NE(CAboutDlg::GetCurrent(), nullptr);
        EXPECT_EQ(CAboutDlg::GetCurrent()->GetStatusText(), "Initialize tools...");
        user.SavePicture("splash");
        // Shift types nothing, yet it is a key press and enough to close the splash window.
        user.Press(VK_SHIFT);
        EXPECT_EQ(CAboutDlg::GetCurrent(), nullptr);
        // With no splash window open the call must do nothing and bring none up.
        ShowStartupStatus("Nobody shows this");

        user.Choose("Help > About LumiVista");
        CWnd& about = user.WaitForWindow("About");
        // Splash and About are modes of one class and share GetCurrent. The next check sees that
        // the About window still shows the scanner's ID and model instead of this text.
        ShowStartupStatus("Only the splash window shows this");
        EXPECT_THAT(CAboutDlg::GetCurrent()->GetStatusText().String(),
                    AllOf(HasSubstr("ID "), HasSubstr("T50")));
        user.SavePicture("about");
        user.Click(about);
        EXPECT_EQ(CAboutDlg::GetCurrent(), nullptr);
    });
    // Both files lie in the user's own home, and they are read after the run, so they have to
    // outlast the program.
    EXPECT_THAT(Read(".local/share/applications/lumivista.desktop"), HasSubstr("image/x-lumivista-raw"));
    EXPECT_THAT(Read(".local/share/mime/packages/lumivista.xml"), HasSubstr("*.qvx"));
}

// Three runs over one home: the first stores a changed row without a scanner, the second must read
// it back, and the third has a scanner attached, whose own table must replace the stored row.
TEST_F(Shell, TheOpticsTableIsKeptUntilAScannerTellsItsOwn) {
    constexpr std::int32_t key = 2;
    constexpr OpticsRow calibrated{4321, 8765, 0};
    Run([&](User&) {
        COpticsTable optics = GetDeviceScanner()->GetOpticsTable();
        // Only focus and zoom are changed. The row's third number is carried over from the table,
        // so the 0 in the constant is never stored.
        optics.SetRow(key, {calibrated.focus, calibrated.zoom, optics.GetRow(key).value});
        GetDeviceScanner()->SetOpticsTable(optics);
    });
    Run([&](User&) {
        EXPECT_EQ(GetDeviceScanner()->GetOpticsTable().GetRow(key).focus, calibrated.focus);
        EXPECT_EQ(GetDeviceScanner()->GetOpticsTable().GetRow(key).zoom, calibrated.zoom);
    });
    ConnectScanner();
    Run([&](User&) { EXPECT_NE(GetDeviceScanner()->GetOpticsTable().GetRow(key).focus, calibrated.focus); });
}

TEST_F(Shell, TheOpticsOfOneModelDoNotGoToAnother) {
    constexpr std::int32_t key = 3;
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
    });
    Run([&](User&) {
        ASSERT_EQ(GetDeviceScanner()->GetModel(), kScannerBirchIII);
        COpticsTable optics = GetDeviceScanner()->GetOpticsTable();
        optics.SetRow(key, {4321, 8765, optics.GetRow(key).value});
        GetDeviceScanner()->SetOpticsTable(optics);
    });
    // The second run must not meet the BirchIII again, or 4321 would rightly come back and the
    // test would prove nothing.
    m_beforeStart = nullptr;
    Run([&](User&) { EXPECT_NE(GetDeviceScanner()->GetOpticsTable().GetRow(key).focus, 4321); });
}

TEST_F(Shell, AFileFromASecondInstanceWaitsWhileABoxHoldsTheMainWindow) {
    Write("notes.txt", "no picture");
    Run([&](User& user) {
        user.Do([&] {
            // A disabled main window is what a modal box leaves behind, so no real box is needed
            // here.
            user.MainWindow().EnableWindow(false);
            AddPendingFile(InHome("notes.txt"));
            // SendMessage returns only after the handler has run. The file that is still pending
            // on the next line was therefore refused, not merely late.
            GetApp()->GetPreviewWindow()->SendMessage(kMessageOpenPendingFile);
            EXPECT_FALSE(TakePendingFiles().empty());
            user.MainWindow().EnableWindow(true);
        });
    });
}

// The expected places belong to a screen of 1920 by 1080. A window far off to the left keeps its
// 1300 by 800 and goes to 10, 10. One that sticks out at the lower right is pushed back: 1920 -
// 1300 = 620 and 1080 - 800 = 280. One of 2500 is cut to the width of 1920 and keeps its top and
// bottom.
TEST_F(Shell, AWindowThatWasStoredForALargerScreenFitsThisOne) {
    const struct {
        CRect stored, shown;
    } cases[] = {
        {{-3000, -900, -1700, -100}, {10, 10, 1310, 810}},
        {{1800, 600, 3100, 1400}, {620, 280, 1920, 1080}},
        {{100, 50, 2600, 1050}, {0, 50, 1920, 1050}},
    };
    for (const auto& [stored, shown] : cases) {
        // The place is written before the start because the main window takes it up as it is
        // created. The rectangle is captured by value, as the hook stays set after this turn of
        // the loop.
        m_beforeStart = [stored](User&) {
            WINDOWPLACEMENT placement;
            placement.rcNormalPosition = stored;
            CRegKey().SetBinary("Software\\Korvelunde", "MainWinPos", &placement, sizeof placement);
        };
        Run([&](User& user) { EXPECT_EQ(user.MainWindow().GetWindowRect(), shown) << stored.left; });
    }
}

TEST_F(Shell, StartsWhileAnotherInstanceIsStillEnding) {
    m_beforeStart = [](User&) {
        // The child reports through this pipe that it holds the mutex. Without it the start could
        // come first, and the test would pass without ever meeting another instance.
        int isThere[2];
        ASSERT_EQ(pipe(isThere), 0);
        if (fork() == 0) {
            const CNamedMutex instance("LumiVista:CMainFrame");
            const bool told = write(isThere[1], "!", 1) == 1;
            // The start has to wait for as long as the child holds the name, instead of giving up
            // or handing over to an instance that is about to end.
            Sleep(600);
            // _exit leaves without destructors and exit handlers, so the forked copy doesn't run
            // the test program's own clean-up. The mutex goes with the process.
            _exit(told ? 0 : 1);
        }
        char signal = 0;
        ASSERT_EQ(read(isThere[0], &signal, 1), 1);
    };
    Run([](User& user) { EXPECT_TRUE(user.MainWindow().IsWindowVisible()); });
}

TEST_F(Shell, ASecondInstanceHandsAllItsFilesOver) {
    // The child waits on this pipe until the first instance is up and the captures exist.
    int go[2];
    ASSERT_EQ(pipe(go), 0);
    pid_t second = 0;
    // Forked before the first instance has any thread, and started when the journey says so.
    m_beforeStart = [&](User&) {
        // Only the child goes on below. A fork copies just the calling thread, so a lock that
        // another thread held at that moment would stay locked in the child for good.
        if ((second = fork()) != 0) return;
        // While the child kept its own writing end open, its read could never see the end of the
        // pipe. Closed, a parent that dies early makes the read return 0, and the child ends with
        // 2 instead of waiting forever.
        close(go[1]);
        char signal = 0;
        if (read(go[0], &signal, 1) != 1) _exit(2);
        // As an address, whose blanks are written as codes.
        SetCmdLineArg(("file://" + HostInHome("My%20Roll/Frame%207.qvx")).c_str());
        SetCmdLineArg(HostInHome("My Roll/Frame 8.qvx").c_str());
        SetCmdLineArg(HostInHome("My Roll/notes.txt").c_str());
        // The child acts as a complete second start, and its return value becomes the exit status
        // that the journey checks for 0.
        _exit(RunLumivistaDLL(""));
    };
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("My Roll"));
        TestCapture().Write(MakeFileSpec(InHome("My Roll/Frame 7.qvx")));
        TestCapture().Write(MakeFileSpec(InHome("My Roll/Frame 8.qvx")));
        // Expected before the child is let go, because the box comes up in the first instance as
        // soon as it receives the text file.
        user.ExpectBox("notes.txt");
        ASSERT_EQ(write(go[1], "!", 1), 1);
        int status = 0;
        // WNOHANG makes waitpid return 0 while the child still runs, so it can be asked again and
        // again without blocking the journey.
        user.WaitUntil([&] { return waitpid(second, &status, WNOHANG) != 0; });
        EXPECT_EQ(WEXITSTATUS(status), 0);
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        // The first file handed over is shown, the second only has to be known to the browser. The
        // code %20 must have become a blank by now, or Frame 7 would not have been found.
        EXPECT_TRUE(Flow().GetThumbnailHandler()->FindImage(MakeFileSpec(InHome("My Roll/Frame 8.qvx"))));
        EXPECT_THAT(user.MainWindow().GetWindowText().String(), HasSubstr("Frame 7"));
    });
}

// --- End ---

TEST_F(Shell, ExitIsRefusedDuringACalibration) {
    Run([&](User& user) {
        user.ExpectBox("wait for the calibration");
        // The exit is sent from inside the service command, so it arrives while the calibration is
        // certainly running.
        user.Do(
            [] { Form().RunServiceCommand([] { AfxGetMainWnd()->SendMessage(WM_COMMAND, ID_APP_EXIT); }); });
        user.WaitUntilIdle();
        // Neither flag may be set: the refused exit must not be carried out later, when the
        // calibration is over.
        EXPECT_FALSE(IsAppQuitting() || IsExitPending());
    });
}

TEST_F(Shell, AnApprovalThatCannotBeStoredIsNotShown) {
    Run([&](User& user) {
        const CFileSpec capture = MakeFileSpec(InHome("capture.qvx"));
        TestCapture().Write(capture);
        user.Do([&] { ASSERT_TRUE(Form().ShowImage(capture)); });
        WaitForPicture(user);
        CXMutex& lock = Flow().GetRawFileLock();
        // Declared before the thread, so that both semaphores outlive it. The first tells that the
        // lock is taken, the second how long to keep it.
        std::binary_semaphore held(0), done(0);
        std::jthread job([&] {
            const CMutexProtector working(lock);
            held.release();
            done.acquire();
        });
        // Without this wait SetApproved could win the race for the lock and succeed.
        held.acquire();
        user.ExpectBox("modification failed");
        EXPECT_FALSE(Form().SetApproved(true));
        done.release();
        // After the join the lock is surely free, as the thread's protector has been destroyed.
        job.join();
        user.WaitUntil([] { return Form().SetApproved(true); });
    });
}

// The changed contrast is the witness throughout. At 31 it must survive refused saves and then
// reach the file by a step to the next picture. At 7 it is given up, and the file's 31 must
// return.
TEST_F(Shell, APictureWhoseChangesCannotBeStoredMayStay) {
    Run([&](User& user) {
        const CFileSpec changed = MakeFileSpec(InHome("changed.qvx"));
        const CFileSpec other = MakeFileSpec(InHome("other.qvx"));
        TestCapture().Write(changed);
        TestCapture().Write(other);
        // Gives back what ShowImage decided, and waits for the picture in either case, so that the
        // following step doesn't act on a half-loaded one.
        const auto show = [&](const CFileSpec& file) {
            bool isShown = false;
            user.Do([&] { isShown = Form().ShowImage(file); });
            WaitForPicture(user);
            return isShown;
        };
        ASSERT_TRUE(show(changed));
        user.Do([] { GetImageCorrection()->SetContrast(31); });
        // From here on the contrast of 31 can't be written, and every way to leave the picture has
        // to ask first.
        SetFileReadOnly(changed.GetFullPath(), true);
        // No means that the user doesn't accept the loss: the change of picture is called off and
        // the unsaved contrast stays.
        user.ExpectBox("could not be saved", IDNO);
        EXPECT_FALSE(show(other));
        // Another of its settings.
        user.ExpectBox("Do you want to discard them?", IDNO);
        user.Do([&] { EXPECT_FALSE(Form().ShowImage(changed, 0)); });
        // Asking for the picture that is already shown must succeed without reading it anew, which
        // would lose the 31.
        EXPECT_TRUE(show(changed));
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
        // The exit puts the same question, and No has to stop it as well.
        user.ExpectBox("could not be saved", IDNO);
        user.Do([] { AfxGetMainWnd()->SendMessage(WM_COMMAND, ID_APP_EXIT); });
        EXPECT_FALSE(IsAppQuitting());
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);

        SetFileReadOnly(changed.GetFullPath(), false);
        // The browser reads the changed file anew while it looks for the next one.
        CThumbnailHandlerPC& folder = *Form().GetThumbnailHandler();
        user.Do([&] { folder.ShowFolder(MakeFileSpec(InHome(""))); });
        // The step needs both files in the browser's list; with one of them absent there would be
        // no neighbour to go to.
        user.WaitUntil([&] { return folder.FindImage(changed) && folder.FindImage(other); });
        user.Do([] { EXPECT_TRUE(Form().StepImage(-1, VK_RIGHT, false)); });
        WaitForPicture(user);
        EXPECT_TRUE(Flow().IsCurrentImage(other));
        // The picture is read from its file again here, so the 31 below proves that the step had
        // stored it.
        EXPECT_TRUE(show(changed));
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
        // Given up.
        user.Do([] { GetImageCorrection()->SetContrast(7); });
        SetFileReadOnly(changed.GetFullPath(), true);
        // Yes accepts the loss. The 7 never reaches the file, and the picture comes back with the
        // 31 stored before.
        user.ExpectBox("could not be saved", IDYES);
        EXPECT_TRUE(show(other));
        EXPECT_TRUE(show(changed));
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
    });
}

TEST_F(Shell, ExitAsksAboutOpenTasksAndCanBeRefused) {
    Run([&](User& user) {
        const CFileSpec capture = MakeFileSpec(InHome("capture.qvx"));
        TestCapture().Write(capture);
        CTaskManager& tasks = Flow().GetTaskManager();
        // The job cannot get past this lock.
        tasks.AcquireLock(TaskLock::kRawFile, true);
        // The task number must not be 0, which means that nothing was queued.
        ASSERT_NE(Flow().QueueSaveTask(capture, MakeFileSpec(InHome("out.tif")), nullptr), 0U);
        user.Do([&] { Form().ShowImage(capture); });
        {
            bool isPromised = false;
            // The file doesn't exist yet, since its job is held up, so a look at the disk alone
            // would call the name free. The dialog must learn from the open tasks that out.tif is
            // taken, while in.tif is not. The empty answer cancels the dialog.
            const FileDialogAnswers answers([&](const CFileDialog& dialog) {
                isPromised = dialog.m_isPromised(InHome("out.tif")) && !dialog.m_isPromised(InHome("in.tif"));
                return std::vector<CString>();
            });
            user.Choose("File > Save");
            EXPECT_TRUE(isPromised) << "another picture would take its place without a question";
        }
        user.ExpectBox("", IDNO);
        user.Choose("File > Exit");
        ASSERT_FALSE(IsAppQuitting());
        // Now the job can go on: the refused exit must not have dropped it, and out.tif has to
        // appear.
        tasks.ReleaseLock(TaskLock::kRawFile);
        // Only the form's timer learns of the job's end.
        user.WaitUntil([&] { return !tasks.HasOpenTasks(); });
        EXPECT_TRUE(Has("out.tif"));

        // One that fails while the question stands is not passed over.
        tasks.AcquireLock(TaskLock::kRawFile, true);
        // The capture gone.qvx was never written, so this job fails as soon as it gets the lock.
        ASSERT_NE(
            Flow().QueueSaveTask(MakeFileSpec(InHome("gone.qvx")), MakeFileSpec(InHome("lost.tif")), nullptr),
            0U);
        {
            // Lets the job run while the question stands, then asks for the box's own answer every
            // 10 ms; 0 means that there is none yet. The test presses no button, so the program
            // itself has to end the question once the job has failed.
            const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
                tasks.ReleaseLock(TaskLock::kRawFile);
                int answer = 0;
                while ((answer = request.findAnswer()) == 0)
                    std::this_thread::sleep_for(std::chrono::milliseconds(10));
                return answer;
            });
            user.Choose("File > Exit");
            // The exit must not go through, or the user would never hear of the lost file.
            ASSERT_FALSE(IsAppQuitting());
        }

        ASSERT_NE(Flow().QueueSaveTask(capture, MakeFileSpec(InHome("second.tif")), nullptr), 0U);
        user.ExpectBox("", IDYES);
        user.Choose("File > Exit");
        WaitForTheEnd(user);
    });
    EXPECT_TRUE(Has(".config/LumiVista/Pref.xml"));
}

TEST_F(Shell, ZapsOnlyItsOwnSettingsAndOnlyAfterASecondYes) {
    Write(".config/other.conf", "kept");
    // No comes first, so that the folder is still there to be deleted in the second turn.
    for (const int answer : {IDNO, IDYES}) {
        Run([&](User& user) {
            user.ExpectBox("will be deleted");
            user.Do([] { GetApp()->WarnPreferencesFolderZap(); });
            // The last step of the journey, because this second question comes only as the program
            // ends. The result is therefore checked after Run.
            user.ExpectBox("Zap", answer);
        });
        EXPECT_EQ(Has(".config/LumiVista"), answer == IDNO);
    }
    EXPECT_TRUE(Has(".config/other.conf"));
}

// Acts on a dialog of start-up, which comes before the journey begins.
class StartUpWatcher : public CWnd {
public:
    // Polls by a timer of a tiny hidden window, since no journey runs yet that could wait for the
    // dialog. The window system is started first because CreateEx needs it. The title is kept as a
    // bare pointer and must outlive the watcher, as a literal does.
    StartUpWatcher(const char* title, std::function<void(CWnd&)> act)
        : m_title(title), m_act(std::move(act)) {
        StartWindowSystem();
        CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 1, 1), nullptr);
        SetTimer(1, 10);
    }
    void OnTimer(std::uintptr_t) override {
        CWnd* dialog = FindWindow(m_title);
        if (!dialog || !dialog->IsWindowVisible()) return;
        // Stopped before the action, so that a tick which arrives while the action runs can't
        // start it a second time.
        KillTimer(1);
        m_act(*dialog);
    }

private:
    const char* m_title;
    std::function<void(CWnd&)> m_act;
};

TEST_F(Shell, ReportsACrashAndOffersTheReportAtTheNextStart) {
    const std::string log = ".config/LumiVista/QZLogs/qzbomblog.txt";
    ConnectScanner();
    const auto crash = [](User& user) {
        // Without this limit the deliberate abort could leave a core file behind.
        const rlimit noCoreFile{0, 0};
        setrlimit(RLIMIT_CORE, &noCoreFile);
        // The abort runs where the program handles its messages, which is why the stack trace is
        // expected to contain CWinThread::Run.
        user.Do(std::abort);
    };
    // Run reports the death of the program as a test failure. Here that failure is the wanted
    // result, and the test fails if it doesn't come; 6 is the number of SIGABRT on Linux.
    EXPECT_NONFATAL_FAILURE(Run(crash), "signal 6");
    EXPECT_THAT(Read(log), AllOf(HasSubstr("OS Platform: Linux"), HasSubstr("Application version: 1.0.0"),
                                 HasSubstr("T50"), HasSubstr("SIGABRT"), HasSubstr("Stack trace:"),
                                 HasSubstr("!CWinThread::Run()")));

    // The order matters: OK keeps the log, so the next start offers it again, and only then does
    // the button 1486 delete it.
    for (const UINT button : {UINT{IDOK}, 1486U}) {
        m_beforeStart = [&](User& user) {
            // Static, because the dialog appears after this hook has returned, and the watcher
            // with its timer must still be alive then.
            static StartUpWatcher watcher("LumiVista bomblog notification", [&](CWnd& dialog) {
                EXPECT_FALSE(dialog.GetDlgItem(1487)->IsWindowEnabled())
                    << "There is no address to send it to";
                dialog.SetDlgItemText(1485, "I pressed Scan");
                user.SavePicture("crash_dialog");
                // Posted and not sent, so the dialog ends only after the timer's handler has
                // returned.
                dialog.PostMessage(WM_COMMAND, button);
            });
        };
        Run([](User&) {});
        EXPECT_EQ(Has(log), button == IDOK);
        if (button == IDOK) {
            EXPECT_THAT(Read(log), HasSubstr("Report Information:\n\nI pressed Scan"));
        }
    }
}

// --- Menus ---

TEST_F(Shell, FourLettersOpenTheServiceMenu) {
    ConnectScanner();
    Run([&](User& user) {
        // The X within the letters spoils the sequence, although L, V, S and M all come in the
        // right order.
        for (const char key : std::string("LVXSM"))
            user.Press(key);
        EXPECT_FALSE(IsServiceMode());
        user.Press(VK_SPACE);
        // Shift is held for the V alone: the key press of Shift between the letters must not break
        // the sequence.
        for (const char key : std::string("LVSM"))
            user.Press(key, key == 'V' ? User::kShift : 0);
        EXPECT_TRUE(IsServiceMode());
        user.ExpectBox("SDRam verified OK");
        user.Choose("Maintenance > Ram test");
        user.WaitUntilIdle();
    });
    // The other way in: a new run without any letters typed has to offer the Maintenance menu from
    // its start.
    Write(".config/LumiVista/Service.on", "");
    Run([](User& user) { EXPECT_TRUE(user.CanChoose("Maintenance > Ram test")); });
}

TEST_F(Shell, ListsThePresetsThatHaveAName) {
    Run([](User& user) {
        CPreferences& preferences = *GetApp()->GetPreferences();
        while (preferences.GetNeutralizationCount() > 0)
            preferences.RemoveNeutralization(0);
        BuildNeutralisationMenu();
        // With an empty list no number may count as a preset's command, not even the first of the
        // range, 13525.
        for (const std::int32_t id : {-1, 100, 13525})
            EXPECT_FALSE(IsNeutralisationCommand(id)) << id;

        for (const char* name : {"Studio", "", "Window light"})
            preferences.AddNeutralization({name, false, 1.2, 1, 0.8});
        BuildNeutralisationMenu();
        EXPECT_FALSE(user.CanChoose("Window light")) << "There is no capture to apply it to";
        // Commands are numbered without gaps, but the index counts nameless presets too. Studio is
        // index 0 with 13525, the empty name at index 1 gets no command, and so 13526 belongs to
        // "Window light" at index 2. Reading the index straight off the number would give 1.
        EXPECT_EQ(GetNeutralisationOfCommand(13526), 2);
        EXPECT_FALSE(IsNeutralisationCommand(13527));
    });
}

TEST_F(Shell, TheMenusFollowAndChangeThePicture) {
    ConnectScanner();
    Run([&](User& user) {
        for (const char* item : {"Undo", "Deselect", "Approve", "Help Topics"})
            EXPECT_FALSE(user.CanChoose(item)) << item;
        // Grey in the menu exactly when its button is.
        for (const bool enabled : {false, true}) {
            user.Do([enabled] { Form().GetDlgItem(FormItem::kMirror)->EnableWindow(enabled); });
            EXPECT_EQ(user.CanChoose("Mirror"), enabled);
        }
        user.Press('N', User::kControl);
        WaitForPicture(user);
        user.Choose("View > Mirror");
        user.Choose("View > Rotate Counter Clockwise");
        user.Choose("View > Grid");
        WaitForPicture(user);
        EXPECT_TRUE(GetImageDescription()->GetMirror());
        // The remainder accepts 90 as well as 270, so the check doesn't depend on the rotation the
        // picture had before.
        EXPECT_EQ(GetImageDescription()->GetRotation() % 180, 90);
        EXPECT_TRUE(View().IsGridShown());

        CImageDescription description;
        // A side given as -1 is left open. Left and right are open here, which gives the scanner's
        // full width, while top 0.5 and bottom 2 give a height of 1.5.
        EXPECT_TRUE(GetApp()->SetCropRect(&description, -1, 0.5f, -1, 2));
        EXPECT_EQ(description.GetCropWidth(), GetDeviceScanner()->GetMaxWidth());
        EXPECT_EQ(description.GetCropHeight(), 1.5f);
    });
}

TEST_F(Shell, AFileThatComesUnderAMessageBoxWaitsForItsEnd) {
    Run([&](User& user) {
        TestCapture(1120, 300).Write(MakeFileSpec(InHome("capture.qvx")));
        // The box itself, in place of the journey's answers.
        const MessageBoxAnswers none(nullptr);
        user.Do([] { RunMessageBox({.text = "Well?", .caption = "A question"}); });
        CWnd& box = user.WaitForWindow("A question");
        AddPendingFile(InHome("capture.qvx"));
        Form().PostMessage(kMessageOpenPendingFile);
        // Once this flag is set, the message posted before it has had its turn too. The file that
        // still waits was held back by the box and is not just unhandled.
        bool wasSeen = false;
        user.Do([&] { wasSeen = true; });
        user.WaitUntil([&] { return wasSeen; });
        EXPECT_TRUE(HasPendingFiles());
        EXPECT_FALSE(user.MainWindow().IsWindowEnabled());
        // Nothing is sent again after this click: the end of the box alone has to bring up the
        // file.
        user.Click(user.Control(box, IDOK));
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        EXPECT_TRUE(user.MainWindow().IsWindowEnabled());
    });
}

TEST_F(Shell, AFileThatComesWhileTheUserTypesWaitsForTheEndOfTheText) {
    Run([&](User& user) {
        TestCapture(1120, 300).Write(MakeFileSpec(InHome("capture.qvx")));
        user.Choose("Window > Thumbnails");
        CWnd& search = *GetApp()->GetBrowserWindow()->GetDlgItem(1014);
        user.Click(search);
        user.Type("Ju");
        AddPendingFile(InHome("capture.qvx"));
        user.Do([] { Form().SendMessage(kMessageOpenPendingFile); });
        // The rest of the word must still reach the search field. Had the file opened, it could
        // have taken the focus and the text would have stopped at "Ju".
        user.Type("ly");
        EXPECT_TRUE(HasPendingFiles());
        EXPECT_EQ(search.GetWindowText(), "July");
        user.Press(VK_RETURN);
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
    });
}

TEST_F(Shell, AFileOpensAtOnceForWhoComesBackFromAnotherProgramToAHalfTypedText) {
    Run([&](User& user) {
        TestCapture(1120, 300).Write(MakeFileSpec(InHome("capture.qvx")));
        user.Choose("Window > Thumbnails");
        user.Click(*GetApp()->GetBrowserWindow()->GetDlgItem(1014));
        user.Type("Ju");
        // Played by Qt's own signals for leaving and returning to the program. After that the
        // unfinished "Ju" must no longer count as typing, though the field still holds it.
        user.Do([] {
            emit qApp->applicationStateChanged(Qt::ApplicationInactive);
            emit qApp->applicationStateChanged(Qt::ApplicationActive);
        });
        EXPECT_FALSE(WouldInterruptUser());
        AddPendingFile(InHome("capture.qvx"));
        user.Do([] { Form().SendMessage(kMessageOpenPendingFile); });
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
    });
}

// The box appears in the middle of typing, and its Yes and No can be chosen by letter. Letters
// that belong to a text must not answer it; a single Y that nothing follows must.
TEST_F(Shell, ATextGivesNoAnswerToABoxThatComesByItself) {
    Run([&](User& user) {
        user.Choose("Window > Thumbnails");
        user.Click(*GetApp()->GetBrowserWindow()->GetDlgItem(1014));
        user.Type("Ru");
        const MessageBoxAnswers none(nullptr);
        int answer = 0;
        user.Do(
            [&] { answer = RunMessageBox({.text = "Well?", .caption = "A question", .type = MB_YESNO}); });
        CWnd& box = user.WaitForWindow("A question");
        user.Type("ye in May");
        // The text begins with a Y right after "Ru", so it must be taken as more of the same
        // typing. A value of 0 means that the box is still open.
        EXPECT_EQ(answer, 0);
        // An answer that was only held back would have come through by the end of this pause.
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        EXPECT_TRUE(box.IsWindowVisible());
        // The blanks and the Return of a whole name are none either.
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        // Each name starts after a pause, so its first letter could pass for an answer: Yara for
        // Yes, Nora for No. The letters that follow have to take that meaning away, and the Return
        // must not press the default button.
        for (const char* name : {"4a Ulrich Karl", "Yara Noll", "Nora"}) {
            user.Type(name);
            user.Press(VK_RETURN);
            std::this_thread::sleep_for(std::chrono::milliseconds(1100));
            EXPECT_EQ(answer, 0) << name;
        }
        // The same letter that began Yara, but with nothing after it, so now it does answer.
        user.Type("y");
        user.WaitUntil([&] { return answer != 0; });
        EXPECT_EQ(answer, static_cast<int>(IDYES));
    });
}

TEST_F(Shell, TheImageMenuWorksOnTheCaptureThatIsShown) {
    Run([&](User& user) {
        const CFileSpec capture = MakeFileSpec(InHome("capture.qvx"));
        // A narrower image never counts as processed.
        TestCapture(1120, 300).Write(capture);
        AddPendingFile(InHome("capture.qvx"));
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        CThumbnailHandler& browser = *Flow().GetThumbnailHandler();

        // Approve is a toggle, so the result is compared with the state before and not with a
        // fixed value.
        const bool wasApproved = browser.IsApproved(capture);
        user.Choose("Image > Approve");
        EXPECT_NE(browser.IsApproved(capture), wasApproved);

        ASSERT_FALSE(user.CanChoose("Image > Unprocess"));
        user.Choose("Image > Process");
        // Processing runs as a task in the background; the menu shows the new state only after its
        // end.
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        WaitForPicture(user);
        ASSERT_FALSE(user.CanChoose("Image > Process"));
        user.Choose("Image > Unprocess");
        WaitForPicture(user);
        EXPECT_TRUE(browser.IsUnprocessedCapture(capture));
    });
}

// --- Devices ---

TEST_F(Shell, AChangeOfOtherDevicesKeepsTheScannerAndNoSearchRunsUnderAScan) {
    ConnectScanner();
    Run([&](User& user) {
        // The address serves as the mark: a new search for devices would replace the manager, and
        // the pointers would differ.
        const CDeviceManagerPC* manager = Form().GetDeviceManager();
        AnnounceDeviceChange(user);
        EXPECT_EQ(Form().GetDeviceManager(), manager);

        m_scanner->Unplug();
        user.Do(RaiseDeviceNotice);
        user.WaitUntilIdle();
        // Stands for a running scan. It is taken only after the notice of the unplugged scanner
        // has been dealt with, so the search is due and just the lock holds it back.
        const CBusyLock scan;
        user.Do([&] { user.MainWindow().SendMessage(WM_TIMER, 666); });
        EXPECT_EQ(Form().GetDeviceManager(), manager);
        // The lock ends with the journey. The timer is stopped before that, or the search could
        // still start afterwards.
        user.MainWindow().KillTimer(666);
    });
}

// --- Tool windows ---

constexpr UINT kAnyDialog = 505;
constexpr auto kMake = MakeToolWindow<CToolWindow>;
// Numbers that the program's own tool windows don't store their states under at the exit.
constexpr ToolWindowId kFirstTool{12};
constexpr ToolWindowId kSecondTool{13};
// The table covers the cases that differ: two plain tools made at the start, Tasks, which is made
// on first use and is raised instead of hidden, and Import, which needs a camera. The numbers 1 to
// 4 are the commands that toggle them.
constexpr ToolWindowEntry kTools[] = {
    {kFirstTool, kMake, ToolCreation::AtStart, kAnyDialog, 1, kNoToolButton, 0, kToolHides},
    {kSecondTool, kMake, ToolCreation::AtStart, kAnyDialog, 2, kNoToolButton, 0, kToolHides},
    {ToolWindowId::Tasks, kMake, ToolCreation::OnFirstUse, kAnyDialog, 3, kNoToolButton, 0,
     kToolRaises | kToolStartsHidden},
    {ToolWindowId::Import, kMake, ToolCreation::OnFirstUse, kAnyDialog, 4, kNoToolButton, 0, kToolForCamera},
};

TEST_F(Shell, ToolWindowsAreShownHiddenAndRemembered) {
    using enum ToolWindowId;
    ConnectScanner();
    const CPoint place(700, 400);
    Run([&](User& user) {
        CToolWindows tools(*GetApp(), kTools);
        const auto toggle = [&](UINT command) {
            user.Do([&] { tools.Toggle(*tools.FindCommand(command)); });
        };
        tools.Create(ToolCreation::AtStart, nullptr);
        // Brings both tools to the same visible state, whatever states this home has stored.
        for (const UINT command : {1, 2}) {
            if (!tools.IsVisible(tools.FindCommand(command)->id)) toggle(command);
        }
        // A scanner is connected, so the camera's Import window must not be offered.
        EXPECT_FALSE(tools.CanToggle(*tools.FindCommand(4)));
        toggle(3);
        ASSERT_TRUE(tools.IsVisible(Tasks));

        tools.Get(kFirstTool)->BringWindowToTop();
        tools.ToggleAllTools();
        // Only the plain tools give way; Tasks is not one of them and stays.
        EXPECT_FALSE(tools.IsVisible(kFirstTool) || tools.IsVisible(kSecondTool));
        EXPECT_TRUE(tools.IsVisible(Tasks));
        tools.ToggleAllTools();
        EXPECT_THAT(tools.GetWindowsOfMode(),
                    ElementsAre(tools.Get(kFirstTool), tools.Get(kSecondTool), tools.Get(Tasks)));

        // Another window that is opened meanwhile doesn't make it forget them.
        tools.ToggleAllTools();
        toggle(3);
        tools.ToggleAllTools();
        // The first call after Tasks was toggled must not bring the tools back yet, the second has
        // to restore both.
        EXPECT_FALSE(tools.IsVisible(kFirstTool));
        tools.ToggleAllTools();
        EXPECT_TRUE(tools.IsVisible(kFirstTool) && tools.IsVisible(kSecondTool));
        // Gives Tasks a known state for the steps about the focus.
        tools.Show(Tasks, true);

        user.Do([&] { tools.Get(kFirstTool)->SetForegroundWindow(); });
        // Called by hand after each change of the foreground window, because the toggle of Tasks
        // depends on the focus last noted. After a tool had it, Tasks is raised; after the main
        // window had it, Tasks is hidden.
        tools.TrackFocus();
        toggle(3);
        EXPECT_TRUE(tools.IsVisible(Tasks)) << "Another one may have covered it";
        user.Do([&] { user.MainWindow().SetForegroundWindow(); });
        tools.TrackFocus();
        toggle(3);
        EXPECT_FALSE(tools.IsVisible(Tasks));

        toggle(2);
        tools.Get(kFirstTool)->SetWindowPos(nullptr, place.x, place.y, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
        // Hides the first tool just for the moment. SaveStates must still store it as shown and
        // the second, which was closed by its own command, as hidden; the next run checks both.
        tools.ToggleAllTools();
        tools.SaveStates();
        EXPECT_FALSE(tools.IsVisible(kFirstTool)) << "The session may go on";
        // Ends the windows while their manager still exists, as it is a local of the journey.
        tools.DestroyAll();
    });
    Run([&](User&) {
        CToolWindows tools(*GetApp(), kTools);
        tools.Create(ToolCreation::AtStart, nullptr);
        EXPECT_TRUE(tools.IsVisible(kFirstTool));
        EXPECT_FALSE(tools.IsVisible(kSecondTool));
        EXPECT_EQ(tools.Get(kFirstTool)->GetWindowRect().TopLeft(), place);
        tools.DestroyAll();
    });
}

// --- Saving ---

TEST_F(Shell, TheExtensionAloneChoosesJpegAndOtherFilesStay) {
    ConnectScanner();
    // These two occupy the names that the scan's intermediate TIFF would take beside name.JPG.
    // Neither may be overwritten, and name1.tif may not be left behind.
    Write("old.jpg files/name.tif", "first");
    Write("old.jpg files/name0.tif", "second");
    // Appends each argument with a bar behind it. A path that was split at its blank, semicolon or
    // dollar sign would leave more than one bar or another text.
    Write("linked program", "#!/bin/sh\nprintf '%s|' \"$@\" >> \"$HOME/arguments\"\n");
    std::filesystem::permissions(HostInHome("linked program"), std::filesystem::perms::owner_all);
    Run([&](User& user) {
        Press(user, kCaptureButton);
        std::vector<std::string> proposals;
        const auto save = [&](const std::string& name) {
            const FileDialogAnswers answers([&](const CFileDialog& dialog) {
                if (proposals.empty()) {
                    EXPECT_THAT(dialog.m_initialFolder.String(), HasSubstr("Pictures"));
                }
                proposals.push_back((dialog.m_fileName + " " + dialog.m_filters[0].patterns).String());
                // An empty list of files means that the dialog was cancelled.
                return name.empty() ? std::vector<CString>() : std::vector{InHome(name)};
            });
            user.Choose("File > Scan");
            // A JPEG name brings up one more dialog, which has to be confirmed before the file is
            // written.
            if (name.ends_with("JPG") || name.ends_with("jpeg"))
                user.Click(user.Control(user.WaitForWindow("JPEG"), IDOK));
            user.WaitUntilIdle();
        };
        // The proposals follow from these four saves. The cancelled one uses up no number, so
        // Untitled0 is offered twice; after that each saved file raises it. A saved JPEG makes the
        // next dialog propose JPEG.
        save("");
        save("old.jpg files/name.JPG");
        Flow().GetPreferences().SetLinkToApp(MakeFileSpec(InHome("linked program")));
        save("long.jpeg");
        // The program was set before long.jpeg was saved, but is used only from here on, so its
        // output must name the last file alone.
        Flow().GetPreferences().SetUseLink(true);
        GetImageCorrection()->SetApplyDust(true);
        // Both the folder and the file have .jpg within their names, but only the last extension
        // counts, so this is a TIFF.
        save("old.jpg files/a;b $c.jpg.tif");
        // The linked program runs as a process of its own, so its output may come after the save
        // is done.
        user.WaitUntil([&] { return Has("arguments"); });
        EXPECT_THAT(proposals, ElementsAre("Untitled0 *.tif;*.tiff", "Untitled0 *.tif;*.tiff",
                                           "Untitled1 *.jpg;*.jpeg", "Untitled2 *.jpg;*.jpeg"));

        EXPECT_TRUE(GetImageCorrection()->GetApplyDust());
        CString given = InHome("batch.jpg");
        user.Do([&] {
            const CBusyLock batch;
            EXPECT_TRUE(IsSaved(GetApp()->FinalScanAndSave(given)));
        });
        user.WaitUntilIdle();
        EXPECT_FALSE(GetImageCorrection()->GetApplyDust());
    });
    // A JPEG file begins with the bytes FF D8, a TIFF file with II or MM for its byte order. The
    // contents are checked, as a name proves nothing.
    for (const char* jpeg : {"old.jpg files/name.JPG", "long.jpeg"})
        EXPECT_TRUE(Read(jpeg).starts_with("\xFF\xD8")) << jpeg;
    for (const char* tiff : {"old.jpg files/a;b $c.jpg.tif", "batch.jpg"})
        EXPECT_THAT(Read(tiff).substr(0, 2), testing::AnyOf("II", "MM")) << tiff;
    EXPECT_EQ(Read("old.jpg files/name.tif") + Read("old.jpg files/name0.tif"), "firstsecond");
    EXPECT_FALSE(Has("old.jpg files/name1.tif"));
    EXPECT_EQ(Read("arguments"), HostInHome("old.jpg files/a;b $c.jpg.tif") + "|");
}

TEST_F(Shell, AScanIsKeptWhenItsJpegFailsAndOneTooLargeIsNotBegun) {
    ConnectScanner();
    // A folder that bears the file's name makes the writing of the JPEG fail, whatever rights the
    // test runs with.
    std::filesystem::create_directory(HostInHome("taken.jpg"));
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.ExpectBox("taken.tif");
        SaveAs(user, "taken.jpg");
        // The scan itself must survive as a TIFF, the one that the box named, and it must hold a
        // real picture.
        EXPECT_GT(Load("taken.tif").width, 100);

        GetImageCorrection()->SetMode(kModeRGB16);
        GetImageDescription()->SetResolution(30000);
        // Makes sure that the settings really pass 2 to the power of 32 bytes, or the missing file
        // would say nothing about the limit.
        ASSERT_GT(GetImageData()->GetOutputByteSize(), std::int64_t{1} << 32);
        user.ExpectBox("4 GB");
        SaveAs(user, "huge.tif");
        EXPECT_FALSE(Has("huge.tif"));

        // 6 cm at these resolutions are 65,540 and 65,510 pixels.
        GetImageCorrection()->SetMode(kModeGray);
        // The first height is above 65,535 and is refused even as a TIFF. The second is 65,510 and
        // below that limit, so its refusal must come from a lower one for JPEG.
        for (const auto& [resolution, name, text] :
             {std::tuple(27745, "tall.tif", "65,535"), {27732, "tall.jpg", "JPEG"}}) {
            GetImageDescription()->SetResolution(static_cast<std::uint16_t>(resolution));
            // Only 0.1 wide, about 1,100 pixels, so that the amount of data stays far below 4 GB
            // and the height alone can be the reason.
            GetImageDescription()->SetCrop(0, 0, 0.1f, 6);
            user.ExpectBox(text);
            user.ExpectFileDialog({InHome(name)});
            user.Click(user.Control(Form(), kSaveButton));
            user.WaitUntilIdle();
            EXPECT_FALSE(Has(name));
        }
    });
}

// --- The map file analyser ---

TEST_F(Shell, FindsACrashAddressInAMapFile) {
    Write("Program.map", R"( Preferred load address is 00400000

  Address         Publics by Value              Rva+Base     Lib:Object
 0001:00000000       ?Open@@YAXXZ               00401000 f   open.obj
 0001:00000a00       ?Scan@@YAXXZ               00401a00 f   scan.obj
 0001:00000c00       ?Save@@YAXXZ               00401c00 f   save.obj

 Static symbols

Line numbers for .\open.obj(open.cpp) segment .text
     7 0001:00000000     8 0001:00000a2b
Line numbers for .\scan.obj(scan.cpp) segment .text
    10 0001:00000a00    12 0001:00000a2b    15 0001:00000a40
    19 0001:00000a80
)");
    Run([&](User& user) {
        CMapFileAnaLyser analyser;
        user.Do([&] { analyser.DoModal(); });
        CWnd& dialog = user.WaitForWindow("Mapfile");
        dialog.SetDlgItemText(1905, InHome("Program.map"));
        const struct {
            const char* address;
            const char* line;
            const char* box;
        } cases[] = {{"40zz", "", "Invalid hex"},    {"401d00", "", "failed"},
                     {"0x00401a2b", "12", nullptr},  {"401a00", "10", nullptr},
                     {"401a30", "12 - 15", nullptr}, {"401a50", "", "failed"}};
        for (const auto& [address, line, box] : cases) {
            dialog.SetDlgItemText(1897, address);
            if (box) user.ExpectBox(box);
            user.Click(user.Control(dialog, "Analyze Mapfile"));
            // The last case follows a successful one, so its empty fields show that a failure also
            // clears the former result.
            EXPECT_EQ(dialog.GetDlgItemText(1899), line) << address;
            EXPECT_EQ(dialog.GetDlgItemText(1898), box ? "" : "SCAN.OBJ") << address;
        }
        user.SavePicture("map_file");
        // The dialog has to be closed before the journey ends, because the analyser is a local
        // variable.
        user.Click(user.Control(dialog, IDOK));
    });
}

}  // namespace
