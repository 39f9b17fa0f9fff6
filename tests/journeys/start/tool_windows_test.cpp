// What all tool windows and the debug windows share, in the running program.
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/debug/debug_value_dialog.h"
#include "Win/Source/shell/tool_windows/arrangement.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

using testing::HasSubstr;

class ToolWindows : public Studio {
protected:
    // The scanner is attached when the devices are set up, not here, so m_scanner stays null until
    // then and may be used inside a journey only.
    ToolWindows() {
        Connect([this](SimulatedDevices& devices) {
            m_scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Slide});
        });
    }
    // A window that doesn't exist and one that is merely hidden both count as not shown.
    static bool IsShown(const char* title) {
        const CWnd* window = CWnd::FindWindow(title);
        return window && window->IsWindowVisible();
    }

    CSimulatedScanner* m_scanner = nullptr;
};

TEST_F(ToolWindows, TheirFieldsKeepTheClipboardKeysAndRunAShortcutOnce) {
    Run([](User& user) {
        for (const auto& [title, id] : {std::pair("Texture", 1063), {"Color Correction", 1048}}) {
            user.Choose(title);
            CWnd& window = user.WaitForWindow(title);
            CWnd& field = user.Control(window, id);
            user.Click(field);
            user.Press('A', User::kControl);
            user.Type("1");
            // The field holds "1". A and X cut it, and two V paste it twice, hence "11". A key
            // that was also handled elsewhere would give another text.
            for (const int key : {'A', 'X', 'V', 'V'})
                user.Press(key, User::kControl);
            EXPECT_EQ(field.GetWindowText(), "11") << title;

            // The shortcut toggles the window. Handled twice for one press, it would open the
            // window and close it again at once.
            user.Press('2', User::kControl);
            EXPECT_TRUE(IsShown("Gradations")) << title;
            user.WaitForWindow("Gradations");
            user.Press('2', User::kControl);
            EXPECT_FALSE(IsShown("Gradations")) << title;
            // Closes the tool window again, so the next one is tested without it.
            user.Choose(title);
        }
    });
}

TEST_F(ToolWindows, ThoseOfAScreenThatHasGoneAreWhollyOnThisOne) {
    const auto leaveScreen = [](CWnd& window) {
        const CRect screen = GetPrimaryScreenRect();
        // Leaves just a corner of 40 by 30 pixels on the screen. SWP_NOSIZE makes the two zeros
        // for the size irrelevant.
        window.SetWindowPos(nullptr, screen.right - 40, screen.bottom - 30, 0, 0, SWP_NOSIZE);
    };
    const auto expectWhole = [](const CWnd& window) {
        const CRect place = window.GetWindowRect();
        // The part on the screen equals the whole place only if nothing sticks out.
        EXPECT_EQ(place & GetPrimaryScreenRect(), place);
    };
    Run([&](User& user) {
        user.Choose("Texture");
        CWnd& window = user.WaitForWindow("Texture");
        user.Do([&] { leaveScreen(window); });
    });
    Run([&](User& user) {
        CWnd& window = user.WaitForWindow("Texture");
        expectWhole(window);
        user.Choose("Texture");
        // The window was closed by the menu just before and is moved while hidden, so this time
        // opening it has to bring it back, not the start of the program.
        user.Do([&] { leaveScreen(window); });
        user.Choose("Texture");
        expectWhole(user.WaitForWindow("Texture"));
    });
}

TEST_F(ToolWindows, AnExitWaitsUntilTheyAreRearranged) {
    Run([](User& user) {
        user.Do([] {
            // Posted and not sent, so the exit is still in the queue when the rearranging begins.
            // It must be waiting there afterwards too.
            AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
            RearrangeAllWindows(*GetApp());
            EXPECT_TRUE(IsExitPending());
        });
    });
}

TEST_F(ToolWindows, DebugValuesSendTheScannersCommandOnce) {
    Run([this](User& user) {
        // The trace starts here, so commands from the start of the program don't count.
        m_scanner->StartTrace();
        user.Do([] { CDebugValueDialog().DoModal(); });
        CWnd& dialog = user.WaitForWindow("Debug values");
        for (const auto& [index, text] : {std::pair(40, "5"), {41, "262"}, {42, "7"}, {49, "12"}})
            user.Enter(user.Control(dialog, 1214 + index), text);
        user.Click(user.Control(dialog, IDOK));
        user.WaitUntilIdle();
        std::vector<std::vector<int>> sent;
        for (const TracedCommand& command : m_scanner->GetTrace()) {
            // Takes the four bytes 2 to 5; the end pointer is not included.
            if (command.cdb[0] == 0xEF) sent.emplace_back(&command.cdb[2], &command.cdb[6]);
        }
        // A single element means a single command. 262 is 256 + 6 and arrives as 6, and 12 arrives
        // as 4.
        EXPECT_THAT(sent, testing::ElementsAre(std::vector{5, 6, 7, 4}));
        EXPECT_EQ(DebugValues[40] + DebugValues[41] + DebugValues[42] + DebugValues[49], 0);
    });
}

TEST_F(ToolWindows, TheConsolesLogOpensInTheDesktopsEditor) {
    const std::string editor = HostInHome("xdg-open");
    const std::string shown = HostInHome("shown");
    // The copy is made under a name with "~" and then renamed, so the file that the journey waits
    // for appears only when it is complete.
    std::ofstream(editor) << "#!/bin/sh\ncp \"$1\" '" << shown << "~' && mv '" << shown << "~' '" << shown
                          << "'\n";
    std::filesystem::permissions(editor, std::filesystem::perms::owner_all);
    Run([&](User& user) {
        // The home comes first in the path, so the script is found before the system's own
        // xdg-open.
        setenv("PATH", (HostInHome("") + ":/usr/bin:/bin").c_str(), true);
        user.Do([] { ShowDebugConsole(true); });
        CWnd& console = user.WaitForWindow("Debug Log");
        user.Click(user.Control(console, 1875));
        // The "%s" has to come out as typed and must not be taken for a format.
        user.Type("100%s sure");
        user.Click(user.Control(console, 2091));
        user.WaitUntil([&] { return std::filesystem::exists(shown); });
    });
    std::string text;
    // A log without null characters is read whole, as the delimiter never turns up.
    std::getline(std::ifstream(shown), text, '\0');
    EXPECT_THAT(text, HasSubstr("Hardware information:"));
    EXPECT_THAT(text, HasSubstr("T50"));
    EXPECT_THAT(text, HasSubstr("LogTrace:\n100%s sure"));
}

}  // namespace
