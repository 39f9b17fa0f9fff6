#include "tests/support/program/journey.h"

#include <gtest/gtest-spi.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QString>
#include <QThreadPool>
#include <csignal>
#include <fstream>

#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/start/entry_points.h"
#include "platform/base/path.h"
#include "platform/window/application.h"

namespace {

// Writes each failure of the program's process down at once, for the test's process to report.
class FailureWriter : public testing::ScopedFakeTestPartResultReporter {
public:
    FailureWriter(InterceptMode threads, std::ostream& file)
        : ScopedFakeTestPartResultReporter(threads, nullptr), m_file(file) {}

    void ReportTestPartResult(const testing::TestPartResult& result) override {
        if (!result.failed()) return;
        // Shows where among the user's steps it happened.
        std::fprintf(stderr, "failure in line %d\n", result.line_number());
        m_file << (result.file_name() ? result.file_name() : "") << '\0' << result.line_number() << '\0'
               << result.message() << '\0' << std::flush;
    }

private:
    std::ostream& m_file;
};

// What Qt says of a desktop without a screen, and of a drag that leaves its window, is no news.
void PrintQtMessage(QtMsgType, const QMessageLogContext&, const QString& text) {
    EXPECT_FALSE(text.startsWith("Missing picture")) << qPrintable(text);
    if (!text.startsWith("This plugin does not support") && !text.startsWith("Mouse event at"))
        std::fprintf(stderr, "%s\n", qPrintable(text));
}

void ReportFailures(const std::string& path) {
    std::ifstream file(path);
    for (std::string source, line, text; std::getline(file, source, '\0') && std::getline(file, line, '\0') &&
                                         std::getline(file, text, '\0');)
        ADD_FAILURE_AT(source.c_str(), std::stoi(line)) << text;
}

}  // namespace

#ifdef __SANITIZE_THREAD__
// Qt paints large areas on a pool of threads whose locks the sanitizer cannot see. Without the pool it paints
// on the calling thread, which is checked.
QThreadPool* QThreadPool::globalInstance() {
    return nullptr;
}

// Nor can it see the lock of Qt's list of posted events. This leaves out the copies and allocations that the
// library makes itself, and one access of the program's: it asks each event that arrives whether it is input,
// also those that a worker has made and posted behind that lock.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
    return "called_from_lib:libQt6Core.so\n"
           "race:QEvent::isInputEvent\n";
}
#endif

CString Journey::InHome(const std::string& name) const {
    return ProgramPath(HostInHome(name));
}

void Journey::PrepareEnvironment() const {
    setenv("HOME", HostInHome("").c_str(), 1);
    setenv("XDG_RUNTIME_DIR", m_session.Host("").c_str(), 1);
    setenv("TMPDIR", m_session.Host("").c_str(), 1);
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        unsetenv(variable);
    setenv("LUMIVISTA_SIMULATE", m_devices.c_str(), 1);
    // Qt's own event loop says when it has nothing to do; that of GLib does not say so reliably.
    setenv("QT_NO_GLIB", "1", 1);
    if (std::getenv("JOURNEY_LETTER")) return;
    const std::string screens = m_session.Host("screens.json");
    std::ofstream(screens)
        << R"({"screens": [{"name": "screen", "logicalDpi": 96, "logicalBaseDpi": 96, "width": )"
        << m_screenSize.cx * m_screenScale << R"(, "height": )" << m_screenSize.cy * m_screenScale << "}]}";
    setenv("QT_QPA_PLATFORM", ("offscreen:configfile=" + screens).c_str(), 1);
    setenv("QT_SCALE_FACTOR", std::to_string(m_screenScale).c_str(), 1);
}

void Journey::RunProgram(const std::function<void(User&)>& journey) const {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    std::ofstream failures(m_session.Host("failures"));
    const FailureWriter ofWorkers(FailureWriter::INTERCEPT_ALL_THREADS, failures);
    const FailureWriter ofThisThread(FailureWriter::INTERCEPT_ONLY_CURRENT_THREAD, failures);
    qInstallMessageHandler(PrintQtMessage);
    PrepareEnvironment();
    int exitCode = 0;
    {
        User user([&](User& person) {
            if (!m_keepsSplash) CAboutDlg::DestroyCurrent();
            journey(person);
        });
        if (m_beforeStart) m_beforeStart(user);
        StartWindowSystem();
        user.Begin();
        SetCmdLineArg(HostPath(m_fileToOpen).c_str());
        OLEInitialiseLumivistaDLL();
        try {
            exitCode = RunLumivistaDLL("");
        } catch (...) {
            // It must not reach the copy of the test runner in this process.
            std::terminate();
        }
        user.Finish();
    }
    std::exit(exitCode);
}

void Journey::Run(const std::function<void(User&)>& journey) {
    std::fflush(nullptr);
    const pid_t program = fork();
    ASSERT_GE(program, 0);
    if (program == 0) RunProgram(journey);
    int status = 0;
    ASSERT_EQ(waitpid(program, &status, 0), program);
    ReportFailures(m_session.Host("failures"));
    EXPECT_FALSE(WIFSIGNALED(status)) << "The program was ended by signal " << WTERMSIG(status);
    EXPECT_EQ(WEXITSTATUS(status), 0) << "The program's exit code";
}
