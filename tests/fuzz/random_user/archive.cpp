// A seeded user who works with an archive of pictures and several devices. After each action all files are
// compared with before: only those that the action names may differ, and only in what it names. See `run` in
// this folder.
#include <gtest/gtest-spi.h>

#include <QApplication>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <set>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;

constexpr int kStarts = 3;
constexpr int kDeedsInEachStart = 30;

unsigned GetSeed() {
    const char* seed = std::getenv("SEED");
    return seed ? static_cast<unsigned>(std::stoul(seed)) : 1;
}

// How a picture looks: all settings but those of the device and the names of profiles, which the stored ones
// have in another form.
std::string DescribeLook(const CImageCorrection& correction, const CImageDescription& description) {
    CImageDescription image;
    image.TakeOver(description);
    image.SetFrame(0, -1);
    image.SetMetric(true);
    CStreamMemory copied;
    WriteSettingsToKeyCoder(&correction, &copied, &image);
    CImageCorrection look;
    ReadSettingsFromKeyCoder(&copied, &look, &image);
    look.SetInputProfile({});
    look.SetRGBProfile({});
    look.SetCMYKProfile({});
    look.SetGrayProfile({});
    CStreamMemory text;
    WriteSettingsToKeyCoder(&look, &text, &image);
    return {text.GetBytes().begin(), text.GetBytes().end()};
}

std::string DescribeLook(const CImageSetting& setting) {
    return DescribeLook(*setting.GetCorrection(), *setting.GetDescription());
}

// The lines that differ.
std::string Compare(const std::string& now, const std::string& before) {
    std::istringstream left(now), right(before);
    std::string text;
    for (std::string a, b; std::getline(left, a) && std::getline(right, b);)
        if (a != b) text += "\n" + a + " for " + b;
    return text;
}

// What a file holds. Of a stored picture only what belongs to the user: its development changes the rest.
struct Contents {
    std::string look;
    // Of the other settings in its list.
    std::multiset<std::string> others;
    std::string rest;
};

Contents ReadContents(const fs::path& path) {
    if (path.extension() != ".qvx") {
        std::ifstream file(path, std::ios::binary);
        return {"", {}, std::string(std::istreambuf_iterator<char>(file), {})};
    }
    CRawImageFile file(MakeFileSpec(ProgramPath(path.string())));
    Contents contents;
    for (int index = 0; index < file.GetSettingCount(); ++index) {
        std::string look = DescribeLook(*file.GetSetting(index));
        if (index == file.GetCurrentIndex())
            contents.look = std::move(look);
        else
            contents.others.insert(std::move(look));
    }
    file.LoadIPTC();
    for (const std::uint8_t text : {CTagIPTC::kByline, CTagIPTC::kCaption, CTagIPTC::kRightsNotice})
        contents.rest += file.GetIPTCTag(text).GetText() + "|";
    const CDateTime date = file.GetCaptureDate();
    contents.rest += std::to_string(date.GetDay() * 86400 + date.GetHour() * 3600 + date.GetMinute() * 60 +
                                    date.GetSecond());
    contents.rest += file.IsApproved() ? " approved" : "";
    return contents;
}

class RandomArchivist : public Studio {
protected:
    void Work(User& user, int start);
    void End(User& user);
    void RunWithAnyEnd(const std::function<void(User&)>& journey);

    std::vector<CSimulatedDevice*> m_plugged;

private:
    struct Deed {
        const char* name;
        void (RandomArchivist::*act)();
        // The look of the picture that is shown.
        bool changesPicture = false;
        // Writes pictures under new names.
        bool makesFiles = false;
    };
    static const Deed kDeeds[];

    // ---- Changes of the shown picture

    void MoveSliders() {
        m_user->Do([contrast = Roll(100) - 50, brightness = Roll(60) - 30] {
            GetImageCorrection()->SetContrast(static_cast<std::int8_t>(contrast));
            GetImageCorrection()->SetBrightness(static_cast<std::int8_t>(brightness));
            View().UpdatePreview();
        });
    }
    void Turn() { Press(*m_user, Roll(2) ? kRotateClockwise : kMirror); }
    void DrawCrop() {
        if (!View().HasImage()) return;
        const auto pick = [this](double from) { return from + 0.01 * Roll(30); };
        m_user->Drag(View(), ToView({pick(0.05), pick(0.05)}), ToView({pick(0.6), pick(0.6)}));
    }
    void ChooseMode() {
        constexpr const char* modes[] = {"RGB", "RGB 16 bit", "Grayscale"};
        m_user->Select(m_user->Control(Form(), kModeCombo), modes[Roll(3)]);
    }
    void Undo() {
        const char* command = Roll(3) ? "Edit > Undo" : "Edit > Redo";
        if (m_user->CanChoose(command)) m_user->Choose(command);
    }

    // ---- What leaves or keeps it

    void ShowStored() {
        std::vector<fs::path> pictures;
        for (const auto& [path, contents] : m_files)
            if (path.extension() == ".qvx") pictures.push_back(path);
        if (pictures.empty()) return;
        const CFileSpec file = MakeFileSpec(ProgramPath(pictures[Roll(int(pictures.size()))].string()));
        m_user->Do([file] { EXPECT_TRUE(Form().ShowImage(file)); });
    }
    void ShowTheSameAgain() {
        const CFileSpec file = Flow().GetCurrentImageSpec();
        if (!file.GetName().empty()) m_user->Do([file] { EXPECT_TRUE(Form().ShowImage(file)); });
    }
    void TakePicture() {
        if (CanPress(kCaptureButton)) Press(*m_user, kCaptureButton);
    }
    void ArchiveFilm() {
        if (Form().IsCameraMode()) return;
        m_user->Do([] { static_cast<void>(Form().ScanToQvxFiles()); });
    }
    void AddToBatch() {
        if (Form().IsCameraMode()) return;
        CWnd& window = OpenBatch();
        CWnd& add = m_user->Control(window, "Add...");
        if (!add.IsWindowEnabled()) return;
        const std::string name = NewName(".tif");
        m_batchFiles.insert(HostInHome(name));
        m_user->ExpectFileDialog({InHome(name)});
        m_user->Click(add);
    }
    void ShowOrScanBatch() {
        if (Form().IsCameraMode()) return;
        CWnd& window = OpenBatch();
        CWnd& scan = m_user->Control(window, Roll(2) ? "Scan" : "Show");
        if (!scan.IsWindowEnabled()) return;
        m_user->Click(scan);
        if (CWnd* question = FindWindow("Replace File"))
            m_user->Click(m_user->Control(*question, "Replace all"));
    }
    // Null when it isn't open.
    static CWnd* FindWindow(const char* title) {
        const std::vector<CWnd*> windows = CWnd::GetTopLevelWindows();
        const auto found = std::ranges::find_if(windows, [title](const CWnd* window) {
            return window->IsWindowVisible() && window->GetWindowText() == title;
        });
        return found == windows.end() ? nullptr : *found;
    }
    CWnd& OpenBatch() {
        if (CWnd* window = FindWindow("Batch Scan")) return *window;
        m_user->Choose("Batch Scan");
        return m_user->WaitForWindow("Batch Scan");
    }
    void ChooseOtherDevice() {
        if (m_devicesInList > 1)
            ChooseDevice(*m_user, Form().IsCameraMode() ? "Film scanner" : "Camera back");
    }
    void PullCable() {
        CSimulatedDevice& device = *m_plugged[Roll(int(m_plugged.size()))];
        device.Inject({.kind = Fault::Kind::Unplug});
        AnnounceDeviceChange(*m_user);
        for (CSimulatedDevice* each : m_plugged)
            each->ClearFaults();
        AnnounceDeviceChange(*m_user);
    }
    // The user goes on while the file is written.
    void Save() {
        if (!CanPress(kSaveButton) || !View().HasImage()) return;
        m_user->ExpectFileDialog({InHome(NewName(".tif"))});
        m_user->Click(m_user->Control(Form(), kSaveButton));
    }
    void WaitForSaves() {
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    }
    void LookAtSheet() {
        const char* command = Roll(2) ? "Setup" : "Preferences";
        if (!m_user->CanChoose(command)) return;
        m_user->Choose(command);
        m_user->Click(m_user->Control(m_user->WaitForWindow(command), Roll(2) ? IDOK : IDCANCEL));
    }
    void OpenTiff() {
        for (const auto& [path, contents] : m_files) {
            if (path.extension() != ".tif") continue;
            const CFileSpec file = MakeFileSpec(ProgramPath(path.string()));
            return m_user->Do([file] { Form().OpenTiff(file); });
        }
    }

    // ---- The rule

    int Roll(int sides) { return static_cast<int>(m_random() % static_cast<unsigned>(sides)); }
    bool CanPress(UINT button) { return Form().GetDlgItem(button)->IsWindowEnabled(); }
    std::string NewName(const char* type) { return "new" + std::to_string(++m_number) + type; }

    std::map<fs::path, Contents> ReadFiles() const {
        std::map<fs::path, Contents> files;
        for (const fs::directory_entry& entry : fs::directory_iterator(HostInHome(""))) {
            const std::string name = entry.path().filename().string();
            if (entry.is_regular_file() && !name.starts_with('.') && name != kNotes)
                files.emplace(entry.path(), ReadContents(entry.path()));
        }
        return files;
    }
    static fs::path GetShownFile() {
        return Flow().IsCurrentImageReal() ? HostPath(Flow().GetCurrentImageSpec().GetFullPath()) : "";
    }
    static std::string GetLookInUse() { return DescribeLook(*GetImageCorrection(), *GetImageDescription()); }

    void Perform(const Deed& deed);
    void Check(const Deed& deed);
    void CompareFile(const Deed& deed, const fs::path& path, const Contents& now);
    void NoteLooks() const;
    void ReadNotes();

    static constexpr const char* kNotes = "looks";

    User* m_user = nullptr;
    std::mt19937 m_random;
    std::map<fs::path, Contents> m_files;
    // How the user has left each picture, or has it now.
    std::map<fs::path, std::string> m_looks;
    // Each run of the batch writes them anew.
    std::set<fs::path> m_batchFiles;
    int m_devicesInList = 0;
    int m_steps = 0;
    int m_number = 0;
};

const RandomArchivist::Deed RandomArchivist::kDeeds[] = {
    {"move sliders", &RandomArchivist::MoveSliders, true},
    {"move sliders again", &RandomArchivist::MoveSliders, true},
    {"turn", &RandomArchivist::Turn, true},
    {"draw a crop", &RandomArchivist::DrawCrop, true},
    {"choose a mode", &RandomArchivist::ChooseMode, true},
    {"undo or redo", &RandomArchivist::Undo, true},
    {"look at a picture", &RandomArchivist::ShowStored},
    {"look at another picture", &RandomArchivist::ShowStored},
    {"look at the same picture", &RandomArchivist::ShowTheSameAgain},
    {"take a picture", &RandomArchivist::TakePicture, false, true},
    {"archive the film", &RandomArchivist::ArchiveFilm, false, true},
    {"add to the batch", &RandomArchivist::AddToBatch},
    {"show or scan the batch", &RandomArchivist::ShowOrScanBatch, false, true},
    {"choose the other device", &RandomArchivist::ChooseOtherDevice},
    {"pull a cable", &RandomArchivist::PullCable},
    {"save", &RandomArchivist::Save, false, true},
    {"wait for the saves", &RandomArchivist::WaitForSaves, false, true},
    {"look at a sheet", &RandomArchivist::LookAtSheet},
    {"open a finished file", &RandomArchivist::OpenTiff},
};

void RandomArchivist::Perform(const Deed& deed) {
    std::fprintf(stderr, "%d: %s\n", ++m_steps, deed.name);
    SCOPED_TRACE(std::to_string(m_steps) + ": " + deed.name);
    (this->*deed.act)();
    WaitForPicture(*m_user);
    Check(deed);
}

void RandomArchivist::Check(const Deed& deed) {
    const fs::path shown = GetShownFile();
    const std::string inUse = GetLookInUse();
    std::map<fs::path, Contents> files = ReadFiles();
    for (const auto& [path, contents] : m_files)
        EXPECT_TRUE(files.contains(path)) << "Lost: " << path;
    for (const auto& [path, contents] : files) {
        const bool isNew = !m_files.contains(path);
        // A save that goes on in the background may end at any time.
        EXPECT_TRUE(!isNew || deed.makesFiles || path.extension() == ".tif") << "Broken: new file " << path;
        if (isNew || (path == shown && deed.changesPicture))
            m_looks[path] = path == shown ? inUse : contents.look;
        if (!isNew) CompareFile(deed, path, contents);
    }
    if (!shown.empty() && m_looks.contains(shown)) {
        EXPECT_EQ(Compare(inUse, m_looks[shown]), "") << "Broken: shown otherwise than the user left it";
        m_looks[shown] = inUse;
    }
    m_files = std::move(files);
    NoteLooks();
}

void RandomArchivist::CompareFile(const Deed& deed, const fs::path& path, const Contents& now) {
    const Contents& before = m_files.at(path);
    EXPECT_TRUE(now.rest == before.rest || (deed.makesFiles && m_batchFiles.contains(path)))
        << "Broken: contents of " << path;
    // What the user does to the shown picture may wait until it is left.
    const bool isPending = path == GetShownFile() && now.look == before.look;
    EXPECT_EQ(isPending ? "" : Compare(now.look, m_looks[path]), "") << "Broken: settings of " << path;
    EXPECT_TRUE(std::ranges::includes(now.others, before.others) || now.others.contains(before.look))
        << "Broken: older settings of " << path;
}

// The next start compares with them.
void RandomArchivist::NoteLooks() const {
    std::ofstream notes(HostInHome(kNotes), std::ios::binary);
    for (const auto& [path, look] : m_looks)
        if (m_files.contains(path)) notes << path.string() << '\0' << look << '\0';
}

void RandomArchivist::ReadNotes() {
    std::ifstream notes(HostInHome(kNotes), std::ios::binary);
    for (std::string path, look; std::getline(notes, path, '\0') && std::getline(notes, look, '\0');)
        m_looks[path] = look;
}

void RandomArchivist::Work(User& user, int start) {
    m_user = &user;
    m_random.seed(kStarts * GetSeed() + start);
    m_number = 100 * start;
    m_devicesInList = static_cast<int>(m_plugged.size());
    // Nobody else answers, and each question is one about going on.
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
        return (request.type & MB_TYPEMASK) == MB_YESNO ? int(IDYES) : int(IDOK);
    });
    // The oldest backs can't tell their body.
    if (Form().IsCameraMode()) PrepareBack(user, start == 0 && GetSeed() % 3 == 0);
    const CFileSpec folder = MakeFileSpec(InHome(""));
    gScanQvxDestination = folder;
    Flow().GetPreferences().SetQvxDPIResize(12);
    user.Do([&] { Form().GetThumbnailHandler()->ShowFolder(folder); });
    for (int index = 0; start == 0 && index < 3; ++index) {
        TestCapture capture;
        capture.source.SetDateTime(CDateTime(2005, 11, 1 + index, 14, 5, 59));
        capture.Write(MakeFileSpec(InHome("old" + std::to_string(index) + ".qvx")));
    }
    WaitForPicture(user);

    ReadNotes();
    m_files = ReadFiles();
    for (const auto& [path, contents] : m_files) {
        if (path.extension() != ".qvx") continue;
        const auto [left, isNew] = m_looks.emplace(path, contents.look);
        EXPECT_EQ(Compare(contents.look, left->second), "") << "Broken: settings after the end of " << path;
    }
    for (int deed = 0; deed < kDeedsInEachStart; ++deed)
        Perform(kDeeds[Roll(std::size(kDeeds))]);
    End(user);
}

void RandomArchivist::End(User& user) {
    const int kind = Roll(5);
    std::fprintf(stderr, "%d: end %d\n", ++m_steps, kind);
    const auto end = [kind] {
        if (kind == 1) raise(SIGHUP), raise(SIGHUP);
        if (kind == 2) raise(SIGTERM);
        // As the window system does it when it loses its display.
        if (kind == 3) std::exit(EXIT_FAILURE);
        if (kind == 4) {
            QEvent quit(QEvent::Quit);
            QCoreApplication::sendEvent(qApp, &quit);
        }
    };
    if (kind != 0) user.Do(end), user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
}

// One without a display has another exit code.
void RandomArchivist::RunWithAnyEnd(const std::function<void(User&)>& journey) {
    testing::TestPartResultArray results;
    {
        const testing::ScopedFakeTestPartResultReporter reporter(&results);
        Run(journey);
    }
    for (int index = 0; index < results.size(); ++index) {
        const testing::TestPartResult& result = results.GetTestPartResult(index);
        if (result.failed() && std::string(result.message()).find("exit code") == std::string::npos)
            ADD_FAILURE_AT(result.file_name(), result.line_number()) << result.message();
    }
}

TEST_F(RandomArchivist, FindsEachFileAsItWasLeft) {
    const unsigned seed = GetSeed();
    Connect([&](SimulatedDevices& bus) {
        const BackSetup back{.stored = {}};
        if (seed % 4 != 3) {
            constexpr Holder holders[] = {Holder::Medium60x60, Holder::Small24x36, Holder::Strip24x36x4};
            m_plugged.push_back(&bus.Attach<CSimulatedScanner>(
                ScannerSetup{.film = seed % 2 ? Film::Slide : Film::Negative, .holder = holders[seed % 3]}));
        }
        if (seed % 4 == 0) return;
        if (seed % 3 == 0) m_plugged.push_back(&bus.Attach<CSimulatedOldBack>(back));
        if (seed % 3 == 1) m_plugged.push_back(&bus.Attach<CSimulatedEditionBack>(back));
        if (seed % 3 == 2) m_plugged.push_back(&bus.Attach<CSimulatedBankBack>(back));
    });
    for (int start = 0; start < kStarts; ++start)
        RunWithAnyEnd([this, start](User& user) { Work(user, start); });
}

}  // namespace
