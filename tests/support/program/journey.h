// The fixture for tests of the whole program. Each Run is a process of its own that goes through the real
// start-up and end, with the test's private home; a second Run finds what the first one left there.
//
//     TEST_F(Journey, SavesASlide) {
//         m_devices = "scanner";
//         Run([&](User& user) {
//             user.Click(user.Control(user.MainWindow(), "Preview"));
//             user.WaitUntilIdle();
//             user.ExpectFileDialog({InHome("slide.tif")});
//             user.Choose("File > Save");
//             user.WaitUntilIdle();
//         });
//         EXPECT_TRUE(FileOrFolderExists(InHome("slide.tif")));
//     }
//
// Expectations inside the journey count for the test, but variables that it changes are its own copies. The
// process is forked: outside Run a test must not start the window system or leave threads running.
#pragma once

#include <gmock/gmock.h>

#include "tests/platform/base/temporary_folder.h"
#include "tests/support/program/user.h"

class Journey : public testing::Test {
protected:
    // Starts the program, takes the journey, and gives the Exit command unless the journey has ended it.
    void Run(const std::function<void(User&)>& journey);

    // In the program's form; the name may hold folders.
    CString InHome(const std::string& name) const;
    std::string HostInHome(const std::string& name) const { return m_home.Host(name.c_str()); }

    // The simulated devices, as LUMIVISTA_SIMULATE names them.
    std::string m_devices = "none";
    // In units of the screen; it has m_screenScale times as many pixels.
    CSize m_screenSize{1920, 1080};
    double m_screenScale = 1;
    // Otherwise the splash window is gone when the journey begins.
    bool m_keepsSplash = false;
    // On the command line.
    CString m_fileToOpen;
    // Called in the program's process before it starts: for the boxes of start-up, a clock, or the devices'
    // scenes.
    std::function<void(User&)> m_beforeStart;

private:
    void PrepareEnvironment() const;
    [[noreturn]] void RunProgram(const std::function<void(User&)>& journey) const;

    TemporaryFolder m_home;
    TemporaryFolder m_session;
};
