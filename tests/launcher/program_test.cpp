// Runs the whole program, each time in a process of its own, and uses it as a person would.
#include <gtest/gtest.h>

#include <unistd.h>

#include <QApplication>
#include <QMenuBar>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>

#include "launcher/run_lumivista.h"

namespace {

// Starts the program in child processes and acts on its main window from inside. RunProgram stores
// an action; a timer set at the start of the Qt application confirms message boxes until the main
// window is there, then calls the action, which has to end the program. EXPECT_EXIT compares the
// exit code in the parent. All processes of a test share one home folder, so a later start finds
// what an earlier one stored. A child runs the test body again up to its own EXPECT_EXIT, so the
// steps before it must bear repeating.
const std::string kProgramFolder = PROGRAM_FOLDER;
// The exit code of a child in which an expectation failed. The parent expects another code, so the
// failure shows there too.
constexpr int kTestFailed = 99;

using UserAction = std::function<void(QWidget& mainWindow)>;
UserAction s_userAction;
// The texts of the boxes that were confirmed.
QStringList s_messages;

QWidget* FindMainWindow() {
    // The menu bar tells the main window from a message box, which has none.
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->isVisible() && window->findChild<QMenuBar*>()) return window;
    return nullptr;
}

void ConfirmMessageBox() {
    // Without a focus no box is ready, and the timer tries again later. The texts are read before
    // Return closes the box.
    QWidget* button = QApplication::focusWidget();
    if (!button) return;
    for (const QWidget* control : button->window()->findChildren<QWidget*>())
        s_messages += control->accessibleName();
    QTest::keyClick(button, Qt::Key_Return);
}

// The program makes the Qt application: this is called when it has.
void WaitForMainWindow() {
    auto* timer = new QTimer(qApp);
    QObject::connect(timer, &QTimer::timeout, [timer] {
        QWidget* mainWindow = FindMainWindow();
        // A box at the start can hold back the main window, so it is confirmed here and the next
        // tick looks again.
        if (!mainWindow) ConfirmMessageBox();
        if (!mainWindow) return;
        // Stopped first, because the action may run an event loop, in which the timer would call
        // it a second time.
        timer->stop();
        s_userAction(*mainWindow);
    });
    timer->start(10);
}
Q_COREAPP_STARTUP_FUNCTION(WaitForMainWindow)

void PressCtrlQ(QWidget& mainWindow) {
    QTest::keyClick(&mainWindow, Qt::Key_Q, Qt::ControlModifier);
}

// Takes the last entry of the first menu, so it depends on their order. Opening the menu first
// emits aboutToShow, as it does for a user.
void ChooseFileExit(QWidget& mainWindow) {
    QMenu* file = mainWindow.findChild<QMenuBar*>()->actions().front()->menu();
    file->popup({0, 0});
    file->actions().back()->trigger();
    file->close();
}

void CloseMainWindow(QWidget& mainWindow) {
    mainWindow.close();
}

class ProgramTest : public testing::Test {
protected:
    void SetUp() override {
        // In this style a child starts the test binary afresh instead of going on from a fork, and
        // so passes through SetUp itself.
        testing::FLAGS_gtest_death_test_style = "threadsafe";
        // The processes that run the program find it in the environment.
        if (qEnvironmentVariableIsSet("LUMIVISTA_TEST_HOME")) return;
        const QByteArray home = m_home.emplace().path().toUtf8();
        for (const char* variable : {"LUMIVISTA_TEST_HOME", "HOME", "XDG_RUNTIME_DIR"})
            qputenv(variable, home);
        // Without these variables the folders fall back to places below HOME, such as .config,
        // where the tests look for the files.
        for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
            qunsetenv(variable);
        qputenv("QT_QPA_PLATFORM", "offscreen");
    }
    // Lets the next test make a home of its own.
    void TearDown() override { qunsetenv("LUMIVISTA_TEST_HOME"); }

    static std::string InHome(const std::string& name) {
        return qgetenv("LUMIVISTA_TEST_HOME").toStdString() + "/" + name;
    }

private:
    // Filled only in the process that makes the folder, which is deleted with it. In a child it
    // stays empty, so the home outlives the child.
    std::optional<QTemporaryDir> m_home;
};

// Ends this process with the program's exit code.
[[noreturn]] void RunProgram(UserAction action) {
    s_userAction = std::move(action);
    // A program that hangs is ended by SIGALRM after 90 seconds. That is not an exit with a code,
    // so the expectation fails.
    alarm(90);
    const int exitCode = RunLumiVista(kProgramFolder + "/DLLS/LumiVista.so");
    std::exit(testing::Test::HasFailure() ? kTestFailed : exitCode);
}

TEST_F(ProgramTest, EndsInOrderHoweverTheUserLeaves) {
    // The second and third start find the settings that the one before has written.
    for (const auto& leave : {ChooseFileExit, PressCtrlQ, CloseMainWindow})
        EXPECT_EXIT(RunProgram(leave), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(std::ifstream(InHome(".config/LumiVista/Pref.xml")));
}

TEST_F(ProgramTest, SaysWhatIsMissingWithoutAnXDisplay) {
    const auto runWithoutX = [](const char* platform, const char* waylandDisplay) {
        // These changes happen in the child, so the parent keeps its environment.
        qunsetenv("DISPLAY");
        qputenv("QT_QPA_PLATFORM", platform);
        qputenv("WAYLAND_DISPLAY", waylandDisplay);
        RunProgram(PressCtrlQ);
    };
    // The pattern spans all that is written to stderr: a single line with these words in it.
    EXPECT_EXIT(runWithoutX("", ""), testing::ExitedWithCode(1), "^[^\n]*no display[^\n]*\n$");
    EXPECT_EXIT(runWithoutX("wayland", "wayland-0"), testing::ExitedWithCode(1), "^[^\n]*xwayland[^\n]*\n$");
}

TEST_F(ProgramTest, KeepsTheStoredFrames) {
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    // Opens the file anew at each call. The temporary stream closes at the end of its statement,
    // so the bytes are written before the program starts again.
    const auto framesFile = [&] {
        return std::fstream(InHome(".config/LumiVista/FramesPref.prf"),
                            std::ios::in | std::ios::out | std::ios::binary);
    };
    // Which models show the first frame, after the version, the number of frames and two fields of the
    // frame.
    constexpr int place = 1 + 2 + 2 + 2;
    // The place is byte 7. The length is passed because the first byte is zero, where a C string
    // would end.
    framesFile().seekp(place).write("\0\1", 2);
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    char mask[2] = {};
    framesFile().seekg(place).read(mask, 2);
    EXPECT_EQ(std::string(mask, 2), std::string("\0\1", 2));
}

TEST_F(ProgramTest, TellsOfDamagedFramesAndBeginsWithNewOnes) {
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    const std::string framesPath = InHome(".config/LumiVista/FramesPref.prf");
    const auto wholeSize = std::filesystem::file_size(framesPath);
    // The next child runs this line again and halves the file once more, which damages it just the
    // same. The parent still holds the whole size for the comparison at the end.
    std::filesystem::resize_file(framesPath, wholeSize / 2);
    const auto look = [](QWidget& mainWindow) {
        EXPECT_TRUE(s_messages.join('\n').contains("preferences have been reset"));
        PressCtrlQ(mainWindow);
    };
    EXPECT_EXIT(RunProgram(look), testing::ExitedWithCode(0), "");
    EXPECT_EQ(std::filesystem::file_size(framesPath), wholeSize);
}

TEST_F(ProgramTest, StartsWithDamagedSettingsAndKeepsThem) {
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    const std::string files[] = {"LumiVista/Pref.xml", "LumiVista/FramesPref.prf",
                                 "lumivista-registry/current_user"};
    // Each file gets 9 bytes: one control character, a space and seven letters. By this size the
    // checks below tell the damaged copy from the newly written file.
    for (const std::string& file : files)
        std::ofstream(InHome(".config/" + file)) << "\1 damaged";
    // Of these nothing is left to keep.
    for (const char* file : {"LumiVista/Pref.prf", "LumiVista/UserLinks.ini"})
        std::filesystem::resize_file(InHome(std::string(".config/") + file), 0);
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    for (const std::string& file : files) {
        EXPECT_EQ(std::filesystem::file_size(InHome(".config/" + file + "-damaged")), 9u) << file;
        EXPECT_GT(std::filesystem::file_size(InHome(".config/" + file)), 9u) << file;
    }
}

TEST_F(ProgramTest, MakesTheFoldersOfTheUsersSetups) {
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(std::filesystem::is_directory(InHome(".config/LumiVista/Settings/Rolvenfax/User defined")));
}

TEST_F(ProgramTest, ComesBackToItsPlace) {
    const auto move = [](QWidget& mainWindow) {
        mainWindow.setGeometry(70, 60, 500, 400);
        PressCtrlQ(mainWindow);
    };
    const auto look = [](QWidget& mainWindow) {
        EXPECT_EQ(mainWindow.geometry(), QRect(70, 60, 500, 400));
        PressCtrlQ(mainWindow);
    };
    // The two starts are separate processes, so the place can only get from one to the other
    // through the home folder.
    EXPECT_EXIT(RunProgram(move), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(RunProgram(look), testing::ExitedWithCode(0), "");
}

TEST_F(ProgramTest, ComesBackFromAMonitorThatIsGone) {
    EXPECT_EXIT(RunProgram(PressCtrlQ), testing::ExitedWithCode(0), "");
    // Minimized at 5000, 4000, with a size of 300 by 200.
    std::ofstream(InHome(".config/lumivista-registry/current_user"))
        << "[Software\\Korvelunde]\n\"MainWinPos\"=hex(3):2c,00,00,00,00,00,00,00,02,00,00,00,00,00,00,00,00,"
           "00,00,00,"
           "00,00,00,00,00,00,00,00,88,13,00,00,a0,0f,00,00,b4,14,00,00,68,10,00,00\n";
    // The size of 300 by 200 is kept, while the corner moves to 10, 10 and the minimized state is
    // dropped.
    const auto look = [](QWidget& mainWindow) {
        EXPECT_FALSE(mainWindow.isMinimized());
        EXPECT_EQ(mainWindow.frameGeometry(), QRect(10, 10, 300, 200));
        PressCtrlQ(mainWindow);
    };
    EXPECT_EXIT(RunProgram(look), testing::ExitedWithCode(0), "");
}

TEST_F(ProgramTest, RunsOnceAndTakesTheFileOfASecondInstance) {
    const auto startAgain = [](QWidget& mainWindow) {
        mainWindow.showMinimized();
        auto* second = new QProcess(&mainWindow);
        second->setWorkingDirectory("/tmp");
        // The file name is relative. The message must show it below /tmp, so the working directory
        // of the second instance has to count, not that of the first.
        second->start(QString::fromStdString(kProgramFolder + "/lumivista"), {"some file.qvx"});
        QObject::connect(second, &QProcess::finished, &mainWindow, [&mainWindow](int exitCode) {
            EXPECT_EQ(exitCode, 0);
            // The first instance has tried to open the file, and says in a box that there is none.
            auto* timer = new QTimer(&mainWindow);
            QObject::connect(timer, &QTimer::timeout, [&mainWindow, timer] {
                // While a box is open the main window is not active, so each tick confirms what
                // has the focus and collects its texts. If the expected text never comes, the
                // timer goes on until the alarm ends the process.
                if (!mainWindow.isActiveWindow()) return ConfirmMessageBox();
                if (!s_messages.join('\n').contains("/tmp/some file.qvx")) return;
                timer->stop();
                EXPECT_FALSE(mainWindow.isMinimized());
                PressCtrlQ(mainWindow);
            });
            timer->start(10);
        });
    };
    EXPECT_EXIT(RunProgram(startAgain), testing::ExitedWithCode(0), "");
}

}  // namespace
