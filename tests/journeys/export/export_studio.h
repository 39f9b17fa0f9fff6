// What the journeys that change, save and fetch many files share. All of it belongs inside Run.
#pragma once

#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/shell/app.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/output_of.h"
#include "tests/support/program/studio.h"

// Gives export journeys the steps they repeat: naming paths in the folder that the browser shows,
// listing and reading results on the host's disk, pressing browser buttons and running the Scan
// Qvx window. Names from the program's model and names from the disk are both sorted, so the two
// lists can be compared directly. A journey attaches its scanner before Run; the static helpers
// then reach the running program through Form, Flow and GetApp.
class ExportStudio : public Studio {
protected:
    using Names = std::vector<std::string>;

    static CThumbnailHandlerPC& Folder() { return *Form().GetThumbnailHandler(); }
    static CPreferences& Preferences() { return *GetApp()->GetPreferences(); }
    // The name is appended without a separator, so the folder's full path has to end in one.
    static std::string HostInFolder(const std::string& name) {
        return HostPath(Folder().GetCurrentFolder().GetFullPath() + name);
    }
    static CFileSpec InFolder(const std::string& name) {
        return MakeFileSpec(ProgramPath(HostInFolder(name)));
    }

    static Names ListDisk(const std::string& hostFolder) {
        Names names;
        // The iterator promises no order, hence the sort below. Subfolders are listed like files,
        // and a missing folder throws.
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
    static Names List(const CThumbnailHandler& model) {
        Names names;
        for (std::int32_t i = 0; i < model.GetImageCount(); ++i)
            names.push_back(model.GetImage(i)->GetFileSpec().GetName());
        std::ranges::sort(names);
        return names;
    }
    static std::string ReadFile(const std::string& hostPath) {
        std::ostringstream contents;
        contents << std::ifstream(hostPath, std::ios::binary).rdbuf();
        return contents.str();
    }
    // The output of another program.
    static std::string Ask(const std::string& command, const std::string& hostPath) {
        return OutputOf(command + " '" + hostPath + "'");
    }

    // Sets the state of each image, so whatever was selected before and is not named gets cleared.
    static void SelectOnly(CThumbnailHandler& model, const Names& names) {
        for (std::int32_t i = 0; i < model.GetImageCount(); ++i)
            model.SetSelected(i, std::ranges::count(names, model.GetImage(i)->GetFileSpec().GetName()) > 0);
        model.UpdateControls();
    }
    static void PressInBrowser(User& user, const std::string& button) {
        CWnd& browser = *GetApp()->GetBrowserWindow();
        if (!browser.IsWindowVisible()) user.Choose("Window > Thumbnails");
        user.Click(user.Control(browser, button));
    }
    static void WaitForTasks(User& user) {
        user.WaitUntilIdle();
        // An idle program may still have tasks open, so these are waited for before the picture.
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        WaitForPicture(user);
    }

    // --- Scans ---

    enum ScanItem : UINT {
        kPercentage = 1007,
        kUseFeeder = 2046,
        kFrom = 2051,
        kTo = 1006,
        kDestination = 2067,
        kScan = 2142,
    };

    void Insert(Holder holder) {
        Connect([holder](SimulatedDevices& devices) {
            devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = holder});
        });
    }
    static CWnd& OpenScanWindow(User& user) {
        user.WaitUntilIdle();
        user.Choose("Scan Qvx");
        return user.WaitForWindow("Scan Qvx");
    }
    static void ScanPlaces(User& user, CWnd& window, int first, int last) {
        // The end goes in first, because a start beyond the current end is refused. To get from
        // 1–5 to 49–50, 50 has to be there before 49 is typed.
        user.Enter(user.Control(window, kTo), std::to_string(last));
        user.Enter(user.Control(window, kFrom), std::to_string(first));
        user.SavePicture("scan_window");
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
    }
};
