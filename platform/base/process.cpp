#include "platform/base/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <mutex>

// Otherwise `signals` would be a word of its own.
#define QT_NO_KEYWORDS
#include <QStandardPaths>

#include "platform/base/error.h"
#include "platform/base/path.h"

namespace {

constexpr std::uint32_t kBadFormat = 11;
constexpr std::uint32_t kFirstGoodResult = 32;

bool HasFolder(const CString& program) {
    return program.FindOneOf("\\/:") >= 0;
}

CString WithoutEnding(const CString& program) {
    return program.Right(4).CompareNoCase(".exe") == 0 ? program.Left(program.GetLength() - 4) : program;
}

// Programs of our own are called by names that end in ".exe", and built without that ending.
std::string FindProgramByPath(const CString& program) {
    const std::string path = HostPath(program);
    return access(path.c_str(), F_OK) == 0 ? path : HostPath(WithoutEnding(program));
}

std::string NameOfSystemProgram(const CString& program) {
    const CString name = WithoutEnding(program);
    const bool showsTexts = name.CompareNoCase("WordPad") == 0 || name.CompareNoCase("NotePad") == 0;
    return showsTexts ? "xdg-open" : name.String();
}

// How the program begins its life: with its own session, so that it outlives this one, and with the signals
// as the system has them.
class StartSettings {
public:
    explicit StartSettings(ProgramWindow window) {
        posix_spawn_file_actions_init(&m_files);
        if (window == ProgramWindow::Hidden) {
            for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
                posix_spawn_file_actions_addopen(&m_files, stream, "/dev/null", O_RDWR, 0);
            }
        }
        posix_spawnattr_init(&m_attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&m_attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&m_attributes, &signals);
        posix_spawnattr_setflags(&m_attributes,
                                 POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~StartSettings() {
        posix_spawn_file_actions_destroy(&m_files);
        posix_spawnattr_destroy(&m_attributes);
    }
    StartSettings(const StartSettings&) = delete;
    StartSettings& operator=(const StartSettings&) = delete;

    int Spawn(pid_t& process, const std::string& program, char* const* arguments) const {
        return posix_spawnp(&process, program.c_str(), &m_files, &m_attributes, arguments, environ);
    }

private:
    posix_spawn_file_actions_t m_files{};
    posix_spawnattr_t m_attributes{};
};

// The system keeps a program that has ended until somebody asked for it.
void RememberAndForgetEnded(pid_t started) {
    static std::mutex& guard = *new std::mutex;
    static auto& processes = *new std::vector<pid_t>;
    const std::lock_guard lock(guard);
    std::erase_if(processes, [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
    processes.push_back(started);
}

std::uint32_t Start(std::string program, std::vector<std::string> arguments, ProgramWindow window) {
    if (program.empty()) {
        return ERROR_FILE_NOT_FOUND;
    }
    std::vector<char*> pointers = {program.data()};
    for (std::string& argument : arguments) {
        pointers.push_back(argument.data());
    }
    pointers.push_back(nullptr);
    pid_t process = 0;
    const int error = StartSettings(window).Spawn(process, program, pointers.data());
    if (error != 0) {
        return error == ENOEXEC ? kBadFormat : ErrorFromHost(error);
    }
    RememberAndForgetEnded(process);
    return ERROR_SUCCESS;
}

}  // namespace

std::uint32_t StartProgram(const CString& program, const std::vector<std::string>& arguments,
                           ProgramWindow window) {
    const std::string found = HasFolder(program) ? FindProgramByPath(program) : NameOfSystemProgram(program);
    // A name without a folder would be looked for among the system's programs.
    const std::string path = HasFolder(program) && found[0] != '/' ? "./" + found : found;
    const std::uint32_t error = Start(path, arguments, window);
    if (error == ERROR_SUCCESS) {
        return kProgramStarted;
    }
    SetLastError(error);
    return error < kFirstGoodResult ? error : 0;
}

bool IsProgram(const CString& program) {
    const std::string name = HasFolder(program) ? FindProgramByPath(program) : NameOfSystemProgram(program);
    return !QStandardPaths::findExecutable(QString::fromStdString(name)).isEmpty();
}
