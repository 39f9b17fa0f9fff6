/*
 * Starts a second process while the first holds a named mutex, and checks that the paths queued in
 * the second arrive in the first, in order, although the first begins to listen about 300
 * milliseconds later.
 */
#include "Win/Source/shell/start/single_instance.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "common/clock.h"
#include "platform/base/sync.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

TEST(SingleInstance, FilesReachAProgramThatIsStillStarting) {
    const TemporaryFolder home;
    setenv("XDG_CONFIG_HOME", home.Host("config").c_str(), 1);
    std::filesystem::create_directories(home.Host("config/LumiVista"));
    setenv("XDG_RUNTIME_DIR", home.Host("").c_str(), 1);
    const CNamedMutex first("LumiVista:CMainFrame");
    // The child inherits the environment set above, so both processes use the same folders.
    const pid_t second = fork();
    if (second == 0) {
        // A message box would wait for ever.
        alarm(20);
        AddPendingFile("C:\\Slides\\Frame 7.qvx");
        AddPendingFile("C:\\Slides\\Frame 8.qvx");
        // _exit runs no destructors, so the child leaves its copies of home and first alone.
        _exit(!CheckSingleInstance() && HasHandedOver() ? 0 : 1);
    }
    Sleep(300);
    ListenForInstances();
    int status = -1;
    waitpid(second, &status, 0);
    EXPECT_EQ(status, 0);
    ReceiveHandedOverFiles();
    EXPECT_THAT(TakePendingFiles(),
                testing::ElementsAre("C:\\Slides\\Frame 7.qvx", "C:\\Slides\\Frame 8.qvx"));
}

}  // namespace
