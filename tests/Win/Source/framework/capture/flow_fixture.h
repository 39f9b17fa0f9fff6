// A capture controller without windows over a temporary folder, with a scripted scanner.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/base/file_system.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/window_constants.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/scripted_scanner.h"

// A browser that lists what it is told of, as the real view does, and names new files "Image 1.qvx" and so
// on.
class PlainBrowser : public CThumbnailHandler {
public:
    // 8 TiB, so space is short only where a test lowers it.
    std::int64_t freeKB = std::int64_t{1} << 33;
    // In place of the next free name, unless it is empty.
    std::string forcedName;
    CFileSpec highlighted;
    std::vector<std::string> infoWindowUpdates;

    // Gives nothing for a missing file, which the functions below use as their test for existence.
    // The time of the last write stands for both times.
    std::optional<FileTimes> GetFileTimes(const CFileSpec& file) const override {
        FileInformation information;
        if (!GetFileInformation(file.GetFullPath(), information)) return std::nullopt;
        const CDateTime time = ToDateTime(ToLocalTime(information.writeTime));
        return FileTimes{time, time};
    }
    std::uint64_t GetFileSize(const CFileSpec&) const override { return 0; }
    // The scope operator is needed, since this member's name hides the system function.
    bool DeleteFile(const CFileSpec& file) override { return ::DeleteFile(file.GetFullPath()); }
    bool RenameFile(const CFileSpec& file, const std::string& newName) override {
        CFileSpec renamed = file;
        renamed.SetName(newName);
        return MoveFile(file.GetFullPath(), renamed.GetFullPath());
    }
    CFileSpec GetNewImageFileSpec() override {
        CFileSpec file = GetCurrentFolder();
        // The condition sets the name first and then looks whether such a file exists, so the loop
        // ends with the first free one: with "Image 1.qvx" present it gives "Image 2.qvx". No file
        // is created, so a second call may return the same name.
        for (int i = 1; file.SetName("Image " + std::to_string(i) + ".qvx"), GetFileTimes(file); ++i) {
        }
        if (!forcedName.empty()) file.SetName(forcedName);
        return file;
    }
    std::int64_t GetFreeSpaceKB() override { return freeKB; }
    // The entry is removed and added anew, which updates its time without listing the file twice.
    // A file that has gone just drops out of the list.
    void RefreshFile(const CFileSpec& file, bool redrawOnly, bool) override {
        if (redrawOnly) return;
        RemoveImage(file);
        if (const auto times = GetFileTimes(file)) AddFile(file, *times);
    }
    bool SetViewCurrentFile(const CFileSpec& file) override {
        highlighted = file;
        return true;
    }
    void SetProcessingProgress(std::int16_t, const CFileSpec&) override {}
    void InvalidateIcon(const CFileSpec&) override {}
    void RefreshView() override {}
    void UpdateControls() override {}
    void UpdateStatus() override {}
    std::unique_ptr<CProgress> CreateProgress() override { return nullptr; }
    bool OpenInfoWindow(const CFileSpec&) override { return false; }
    void UpdateInfoWindowImage(const CFileSpec& file) override {
        infoWindowUpdates.push_back(file.GetName());
    }
};

// The program's files and texts, and a user who reads every message and answers yes.
class ProgramFixture : public testing::Test {
protected:
    // The members exist before this body runs, so the folder for temporary files is there although
    // it is declared last.
    ProgramFixture() {
        // Other tests run beside this one, and temporary files have the same names in all.
        setenv("TMPDIR", m_temporaryFiles.Host("").c_str(), 1);
        CreateStreamFactory();
        SetLanguageFolder();
        CreateMessageFactory();
    }
    // Undoes the setup in reverse. These are settings of the whole process and would otherwise
    // reach the next test.
    ~ProgramFixture() override {
        SetAppQuitting(false);
        DestroyMessageFactory();
        ReleaseStreamFactory();
        unsetenv("TMPDIR");
    }

    std::vector<std::string> messages;
    bool saysYes = true;
    // Declared after the list and the flag that its function uses, so it is destroyed before them.
    // The texts are kept in the order in which they appeared.
    const MessageBoxAnswers answers{[this](const MessageBoxRequest& request) {
        messages.push_back(request.text.String());
        return static_cast<int>(saysYes ? IDYES : IDNO);
    }};

private:
    const TemporaryFolder m_temporaryFiles;
};

class FlowFixture : public ProgramFixture {
protected:
    // Reports the resolution set by the test, whatever source or description it is asked about.
    struct Scanner : ScriptedScanner {
        using ScriptedScanner::ScriptedScanner;
        float GetTakeResolution(std::int32_t, const CImageDescription*) override { return scanResolution; }
    };

    // The image data share the correction and the description with the preferences, so a test that
    // changes these reaches both.
    FlowFixture() {
        imageData.SetColorManager(&colors);
        imageData.SetCorrection(preferences.GetImageCorrection());
        imageData.SetDescription(preferences.GetImageDescription());
        imageData.CreatePreviewBuffer();
        auto source = std::make_unique<Scanner>(240, 160);
        // Kept before the ownership moves to the image data. The pointer is good only as long as
        // they hold this scanner.
        scanner = source.get();
        scanner->scanResolution = 1200;
        scanner->picture = Quarters;
        imageData.SetDeviceScanner(std::move(source));
        imageData.SelectImageSource(kSourceScanner);
        correction.SetApplyUSM(false);
        browser.SetCurrentFolder(File(""));
    }
    void SetUp() override { MakeFlow(nullptr); }
    void TearDown() override { flow.reset(); }

    // Can be called again to replace the controller, for instance with one that has a camera.
    void MakeFlow(CCamera* camera, CDeviceManager* devices = nullptr) {
        CaptureWindows windows;
        windows.softwareVersion = "Test 1.0";
        windows.getPreviewView = [this](std::int32_t width, std::int32_t height) {
            // Each request starts with a blank view of four bytes per pixel. It may move the
            // buffer, so bits handed out earlier are no longer valid.
            view.assign(4 * std::size_t(width) * height, 0);
            return ViewBits{view.data(), 4 * width, width, height};
        };
        windows.stopPreviewRendering = [this] {
            // Looked up at the time of the call, so a test can set it after the controller was
            // made.
            if (onStopRendering) onStopRendering();
        };
        flow.reset();
        flow.emplace(CaptureFlowParts{.imageData = imageData,
                                      .preferences = preferences,
                                      .deviceManager = devices,
                                      .camera = camera,
                                      .thumbnailHandler = &browser,
                                      .notify = [this](CaptureEvent event) { events.push_back(event); }},
                     windows);
        // The browser needs the new controller each time, as the one it knew has been destroyed.
        browser.SetCaptureFlow(&*flow);
    }

    // Red in the upper left quarter, green beside it, blue below it, grey in the last.
    static std::uint16_t Quarters(std::int32_t x, std::int32_t y, std::int32_t channel) {
        // Numbers the quarters from 0 to 3: at x 130, y 10 it is 1, so channel 1 gets 12000 and
        // the others 2000. At x 130, y 90 it is 3, where all channels get 6000.
        const std::int32_t quarter = (x >= 120) + 2 * (y >= 80);
        return quarter == 3 ? 6000 : quarter == channel ? 12000 : 2000;
    }

    CFileSpec File(const char* name) const { return MakeFileSpec(folder.Program(name)); }

    CFileSpec Scan() {
        std::string errors;
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), ScanStatus::kOK);
        return flow->GetLastScannedFile();
    }

    // Waits for the end of the task, whether it succeeded or not, so the caller has to check the
    // state.
    CTask& Finish(std::uint32_t id) {
        flow->GetTaskManager().WaitForTask(id, true);
        return *flow->GetTaskManager().FindTask(id);
    }

    // As the preview's timer does.
    PendingStatus WaitForPending() {
        // Returns only when there is a result, so it must not be called with nothing under way.
        for (;; std::this_thread::yield()) {
            const PendingStatus status = flow->ProcessPending();
            if (status != PendingStatus::kNothing && status != PendingStatus::kCopying) return status;
        }
    }

    TemporaryFolder folder;
    CPreferences preferences;
    // Refers into the preferences and therefore has to be declared after them.
    CImageCorrection& correction = *preferences.GetImageCorrection();
    CImageDescription& description = *preferences.GetImageDescription();
    CColorManager colors;
    CImageDataPC imageData{std::make_unique<CProgress>()};
    Scanner* scanner;
    PlainBrowser browser;
    std::vector<std::uint8_t> view;
    std::function<void()> onStopRendering;
    std::vector<CaptureEvent> events;
    // Declared last and so destroyed first, since it refers to the image data, the preferences and
    // the browser above.
    std::optional<CCaptureFlowPC> flow;
};
