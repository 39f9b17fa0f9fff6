// The fixture for journeys through the browser's windows.
#pragma once

#include <chrono>
#include <filesystem>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/shell/app.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "simulators/back/bank_back.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

// Gives journeys access to the Thumbnails and Import windows and does their common steps. Captures
// are written into folders of the test's home, a folder is chosen through the file dialog, and the
// list is then read back by its display names. Import() needs a window that exists, so WaitForBack
// has to come first where a back brings it. Steps that start loading end with WaitForList, as the
// list is filled by tasks.
class BrowserJourney : public Studio {
protected:
    enum Control : UINT { kNameField = 1012, kSearch = 1014, kImageCount = 1678 };
    using Names = std::vector<std::string>;

    static CIconWindow& Browser() { return *GetApp()->GetBrowserWindow(); }
    static CIconWindow& Import() { return *GetApp()->GetImportWindow(); }

    // The names stand in the order of the icons and without the extension, so tests check sorting
    // and content at once.
    static Names Listed(const CIconWindow& window = Browser()) {
        Names names;
        for (std::int32_t index = 0; index < window.GetIconViewer()->GetIconCount(); ++index)
            names.push_back(window.GetIconViewer()->GetIconFileSpec(index).GetDisplayName(false));
        return names;
    }
    static std::string Folder(const CIconWindow& window = Browser()) {
        return window.GetIconViewer()->GetLocation().GetFullPath();
    }
    static CFileSpec InFolder(const std::string& name) { return MakeFileSpec(Folder() + name); }

    static void OpenBrowser(User& user) {
        if (!Browser().IsWindowVisible()) user.Choose("Window > Thumbnails");
        user.WaitUntilIdle();
    }
    static void WaitForList(User& user) {
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        user.WaitUntilIdle();
    }
    static void ClickIcon(User& user, int index, int modifiers = 0, const CIconWindow& window = Browser()) {
        CIconViewer& viewer = *window.GetIconViewer();
        user.Click(viewer, viewer.GetIconRect(index).CenterPoint(), modifiers);
    }
    static CWnd& OpenProperties(User& user, int index) {
        ClickIcon(user, index);
        user.Click(user.Control(Browser(), "Properties..."));
        // The list is read after the click, and the window's title must begin with the name at
        // that index.
        return user.WaitForWindow("Properties - " + Listed().at(index));
    }

    // With a small capture for each name, taken in that order.
    CString MakeFolder(const std::string& folder, const Names& names) const {
        std::filesystem::create_directories(HostInHome(folder));
        std::uint8_t minute = 0;
        for (const std::string& name : names) {
            TestCapture capture;
            // The times rise with the names: the first is taken at 14:01, the second at 14:02. So
            // a list in order of time shows them as they were given.
            capture.source.SetDateTime(CDateTime(2005, 11, 30, 14, ++minute, 0));
            capture.Write(MakeFileSpec(InHome(folder) + "\\" + name.c_str() + ".qvx"));
        }
        return InHome(folder) + "\\";
    }
    static void ChooseFolder(User& user, const CString& folder) {
        OpenBrowser(user);
        user.Click(user.Control(Browser(), kSearch));
        // The answer has to be ready before the shortcut opens the dialog.
        user.ExpectFileDialog({folder});
        user.Press('L', User::kControl | User::kShift);
        WaitForList(user);
    }

    // Until a new picture may take the selection from the one that was clicked.
    static void ForgetClick(User& user) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(8100);
        user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
    }
    static void WaitForBack(User& user) {
        // The camera may be in use before the window has been made, so both are awaited.
        user.WaitUntil([] { return Form().IsCameraInUse() && GetApp()->GetImportWindow(); });
        user.WaitUntilIdle();
    }
};
