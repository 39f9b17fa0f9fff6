// A seeded user who works with an archive of pictures and several devices. After each action all files are
// compared with before: only those that the action names may differ, and only in what it names. See `run` in
// this folder.
#include <gtest/gtest-spi.h>

#include <QApplication>
#include <chrono>
#include <csignal>
#include <map>
#include <random>
#include <sstream>

#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/framework/combo_boxes/separator_combo_box.h"
#include "Win/Source/preview/controls/form_items.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/dialogs/property_sheet.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "tests/fuzz/random_user/watched_file.h"
#include "tests/journeys/export/export_studio.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

namespace fs = std::filesystem;

// Performs random actions in the program over several starts and keeps a model of the files beside
// it. Work begins a start with the notes of the one before and then performs deeds. Each deed
// drives the windows and enters in the model what it changes in files; Check then reads the
// folder, compares it with the model and takes it over as the next model. Notes in the home folder
// carry the looks from one start to the next.
constexpr int kStarts = 3;

// A variable that is set but doesn't begin with a number makes stoi throw. Only an unset one gives
// the other value.
int GetSetting(const char* variable, int otherwise) {
    const char* text = std::getenv(variable);
    return text ? std::stoi(text) : otherwise;
}

// Three records make up what is expected: m_files for the contents, m_looks for the settings that
// the user gave each picture, and m_shown for the one in the form. m_looks may be ahead of
// m_files, because a change of the shown picture can reach its file later.
class RandomArchivist : public ExportStudio {
protected:
    void Work(User& user, int start);
    void End(User& user);
    void RunWithAnyEnd(const std::function<void(User&)>& journey);

    // Chooses the devices too, not just the deeds.
    const int m_seed = GetSetting("SEED", 1);
    // Filled while the devices are connected, before the first start. PullCable picks from it and
    // needs at least one.
    std::vector<CSimulatedDevice*> m_plugged;

private:
    // What an action changes of other files, it writes into m_files and m_looks itself.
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
        // Contrast goes from -50 to 49 and brightness from -30 to 29, so both fit into an int8_t.
        // They are rolled before the call is handed over.
        m_user->Do([contrast = Roll(100) - 50, brightness = Roll(60) - 30] {
            GetImageCorrection()->SetContrast(static_cast<std::int8_t>(contrast));
            GetImageCorrection()->SetBrightness(static_cast<std::int8_t>(brightness));
            View().UpdatePreview();
        });
    }
    void Turn() { Press(*m_user, Roll(2) ? kRotateClockwise : kMirror); }
    void DrawCrop() {
        if (!View().HasImage()) return;
        // The first corner lies between 0.05 and 0.34 and the second between 0.6 and 0.89, so the
        // crop is at least 0.26 wide and high and never turned inside out.
        const auto pick = [this](double from) { return from + 0.01 * Roll(30); };
        m_user->Drag(View(), ToView({pick(0.05), pick(0.05)}), ToView({pick(0.6), pick(0.6)}));
    }
    void TypeSize() {
        constexpr UINT fields[] = {FormItem::kWidth, FormItem::kHeight, FormItem::kZoom,
                                   FormItem::kResolution};
        CWnd& field = m_user->Control(Form(), fields[Roll(4)]);
        if (!field.IsWindowEnabled()) return;
        // The factor goes from 0.6 to 1.29: a field with 100 gets 60 to 129. atof stops at the
        // first character that isn't part of the number, so a unit behind it does no harm.
        const double number = std::atof(field.GetWindowText().String().c_str()) * (0.6 + 0.01 * Roll(70));
        m_user->Enter(field, std::to_string(std::lround(number)));
    }
    void ChooseMode() {
        constexpr const char* modes[] = {"RGB", "RGB 16 bit", "Grayscale"};
        m_user->Select(m_user->Control(Form(), kModeCombo), modes[Roll(3)]);
    }
    void ChooseSetup() { SelectAnyItem(m_user->Control(Form(), kSetupCombo)); }
    // Rolls until it hits an item that can be selected. The list must have one, or the loop
    // doesn't end, and an empty list would make Roll divide by zero.
    void SelectAnyItem(CWnd& control) {
        const auto& combo = dynamic_cast<CSeparatorComboBox&>(control);
        int item = 0;
        do
            item = Roll(combo.GetCount());
        while (!combo.IsSelectableItem(item));
        m_user->Select(control, combo.GetLBText(item).String());
    }
    // Not back to what another picture had.
    void Undo() {
        // Roll(3) is zero once in three times, so Undo comes twice as often as Redo.
        const char* command = Roll(3) ? "Edit > Undo" : "Edit > Redo";
        // One to four steps, or fewer when the command is no longer offered.
        for (int steps = 1 + Roll(4); steps > 0 && m_user->CanChoose(command); --steps) {
            m_user->Choose(command);
            WaitForPicture(*m_user);
            // pastLooks holds what FollowShownPicture has seen after each deed since the picture
            // came up. With no file shown there is nothing to compare with.
            EXPECT_TRUE(m_shown.file.empty() || m_shown.pastLooks.contains(GetLookInUse()))
                << "Broken: " << command << " gives a look that the picture never had"
                << CompareLooks(GetLookInUse(), m_shown.look);
        }
    }

    // ---- What leaves or keeps it

    void ShowStored() {
        const std::vector<fs::path> pictures = ListPictures();
        if (!pictures.empty()) Show(Pick(pictures));
    }
    void ShowTheSameAgain() {
        // A copy, because Show may clear m_shown while it still needs the path. With nothing shown
        // the path is empty, doesn't exist, and the deed does nothing.
        const fs::path picture = m_shown.file;
        if (fs::exists(picture)) Show(picture);
    }
    // Clearing m_shown makes FollowShownPicture take the file for a new one, although its name is
    // the same as before.
    void Show(const fs::path& picture) {
        Log(picture);
        // Then it is another one.
        if (m_shown.isReplaced) m_shown = {};
        m_user->Do([file = SpecOf(picture)] { EXPECT_TRUE(Form().ShowImage(file)); });
    }
    void TakePicture() {
        if (CanPress(kCaptureButton)) Press(*m_user, kCaptureButton);
    }
    void ArchiveFilm() {
        if (Form().IsCameraMode()) return;
        m_user->Do([] { static_cast<void>(Form().ScanToQvxFiles()); });
    }
    // The path goes into the notes for the next start and into m_batchFiles, by which CompareFile
    // accepts new contents once the batch runs. The file itself doesn't exist yet.
    void AddToBatch() {
        if (Form().IsCameraMode()) return;
        CWnd& window = OpenBatch();
        CWnd& add = m_user->Control(window, "Add...");
        if (!add.IsWindowEnabled()) return;
        const std::string name = NewName(".tif");
        // The program keeps the list over its end.
        std::ofstream(HostInHome(kBatchNotes), std::ios::app) << HostInHome(name) << '\n';
        m_batchFiles.insert(HostInHome(name));
        // Comes before the click, so that the answer is ready when the dialog opens.
        m_user->ExpectFileDialog({InHome(name)});
        m_user->Click(add);
    }
    void ShowOrScanBatch() {
        if (Form().IsCameraMode()) return;
        CWnd& window = OpenBatch();
        CWnd& scan = m_user->Control(window, Roll(2) ? "Scan" : "Show");
        if (!scan.IsWindowEnabled()) return;
        m_user->Click(scan);
        // The question doesn't come each time, so it is looked for and not waited for.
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
        // An earlier deed may have left the window open.
        if (CWnd* window = FindWindow("Batch Scan")) return *window;
        m_user->Choose("Batch Scan");
        return m_user->WaitForWindow("Batch Scan");
    }
    void ChooseOtherDevice() {
        // With a single device there is no other to choose.
        if (m_devicesInList < 2) return;
        ChooseDevice(*m_user, Form().IsCameraMode() ? "Film scanner" : "Camera back");
        if (Form().IsCameraMode()) ChooseBody();
    }
    // The oldest backs can't tell theirs. The program keeps the choice for each back.
    void ChooseBody() {
        constexpr std::int32_t body = 120;
        m_user->Do([] { Preferences().SetCameraType(body); });
        m_user->WaitUntil([] { return Form().IsCameraInUse(); });
    }
    void PullCable() {
        // The program is told twice: first while the device is gone, then when it is back. A
        // replacement takes its new number in between, while nobody can reach the device.
        CSimulatedDevice& device = *Pick(m_plugged);
        device.Inject({.kind = Fault::Kind::Unplug});
        AnnounceDeviceChange(*m_user);
        // Another one of the same model may come in its place.
        const bool isReplaced = Roll(2) == 0;
        if (isReplaced) {
            // Only 4711 or 4712, so a later swap may bring back a unit that was there before. A
            // scanner becomes RT70004711 or RT70004712.
            const int unit = 4711 + Roll(2);
            if (auto* back = dynamic_cast<CSimulatedBack*>(&device)) back->BecomeAnother(unit);
            if (auto* scanner = dynamic_cast<CSimulatedScanner*>(&device))
                scanner->BecomeAnother("RT7000" + std::to_string(unit));
        }
        for (CSimulatedDevice* each : m_plugged)
            each->ClearFaults();
        AnnounceDeviceChange(*m_user);
        // Then a back soon begins to hand over its calibration.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(isReplaced ? 3 : 0);
        // Gives a replaced device three seconds. For the same device the end is already reached,
        // and the wait is over at its first check.
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() >= end; });
    }
    // The user goes on while the file is written.
    void Save() {
        if (!CanPress(kSaveButton) || !View().HasImage()) return;
        // The new file isn't entered in m_files here. Check takes it in when it appears, which may
        // be several deeds later.
        m_user->ExpectFileDialog({InHome(NewName(".tif"))});
        m_user->Click(m_user->Control(Form(), kSaveButton));
    }
    void WaitForSaves() { WaitForTasks(*m_user); }
    void OpenTiff() {
        // The map is sorted by path, so this opens the first TIFF by name. Without one the deed
        // does nothing.
        for (const auto& [path, contents] : m_files) {
            if (path.extension() != ".tif") continue;
            return m_user->Do([file = SpecOf(path)] { Form().OpenTiff(file); });
        }
    }

    // ---- Sheets

    void LookAtSheet() {
        const char* command = Roll(2) ? "Setup" : "Preferences";
        if (!m_user->CanChoose(command)) return;
        m_user->Choose(command);
        // Nothing in the sheet was changed, and the deed may not change the picture. Check
        // therefore expects the same after OK as after Cancel.
        m_user->Click(m_user->Control(m_user->WaitForWindow(command), Roll(2) ? IDOK : IDCANCEL));
    }
    void TendSetups() {
        if (!m_user->CanChoose("Setup")) return;
        m_user->Choose("Setup");
        CWnd& sheet = m_user->WaitForWindow("Setup");
        // The buttons below are looked up with the first page in front, whichever page the sheet
        // opened with.
        m_user->Do([&sheet] { dynamic_cast<CPropertySheet&>(sheet).SetActivePage(0); });
        // Saving stands here twice and so comes in half of the cases.
        constexpr const char* commands[] = {"Save As...", "Save As...", "Rename...", "Delete..."};
        const std::string command = commands[Roll(4)];
        CWnd& button = m_user->Control(sheet, command);
        // Kept from before the click, which may change it. The steps below depend on whether the
        // command was really given.
        const bool isEnabled = button.IsWindowEnabled();
        if (isEnabled) m_user->Click(button);
        if (isEnabled && command != "Delete...") {
            CWnd& question = m_user->WaitForWindow("Name");
            // Selects the name that is offered, so that typing replaces it.
            m_user->Press('A', User::kControl);
            m_user->Type(NewName(""));
            m_user->Click(m_user->Control(question, "OK"));
        }
        // After a deletion the sheet offers the default setup, and OK takes it.
        const bool takesOther = isEnabled && command == "Delete..." && Roll(2);
        // A deletion ends with OK only when its outcome is to be taken. After the other commands
        // OK and Cancel are equally likely.
        m_user->Click(
            m_user->Control(sheet, takesOther || (command != "Delete..." && Roll(2)) ? IDOK : IDCANCEL));
        // Replaces what Perform has set from the deed: only here is it known whether the shown
        // picture may get another look.
        m_mayChangePicture = takesOther;
    }

    // ---- The browser's commands, on pictures that needn't be shown

    // Some that it lists, which are now selected.
    std::vector<fs::path> SelectPictures(int most) {
        std::vector<fs::path> pictures = ListPictures();
        std::ranges::shuffle(pictures, m_random);
        // Takes one to `most` of the shuffled pictures, but no more than there are. With most = 3
        // and two pictures that is one or two, and an empty list stays empty.
        pictures.resize(std::min(std::ssize(pictures), 1 + std::ptrdiff_t(Roll(most))));
        Names names;
        for (const fs::path& picture : pictures) {
            Log(picture);
            names.push_back(picture.filename());
        }
        m_user->Do([names] { SelectOnly(Folder(), names); });
        return pictures;
    }
    // It would cover the form.
    void CloseBrowser() {
        // What the browser has begun gets to its end before the window closes.
        m_user->WaitUntilIdle();
        CWnd& browser = *GetApp()->GetBrowserWindow();
        if (browser.IsWindowVisible()) m_user->Do([&browser] { browser.SendMessage(WM_CLOSE); });
    }

    void RenameOrDescribe() {
        constexpr UINT name = 1012, byline = 1662;
        const std::vector<fs::path> pictures = SelectPictures(1);
        if (pictures.empty()) return;
        PressInBrowser(*m_user, "Properties...");
        CWnd& window = m_user->WaitForWindow("Properties - ");
        const std::string text = NewName("");
        if (Roll(2)) {
            m_user->Enter(m_user->Control(window, name), text);
            // Only the stem is typed, but the file is expected with its type: new12 becomes
            // new12.qvx.
            FollowRename(pictures[0], text + ".qvx", true);
        } else {
            m_user->Enter(m_user->Control(window, byline), text);
            m_files.at(pictures[0]).byline = text;
        }
        m_user->WaitUntilIdle();
        m_user->Do([&window] { window.SendMessage(WM_CLOSE); });
        CloseBrowser();
    }
    void Approve() {
        const std::vector<fs::path> pictures = SelectPictures(3);
        if (pictures.empty()) return;
        const auto isApproved = [this](const fs::path& picture) { return m_files.at(picture).isApproved; };
        // The command works as a switch for the whole selection. One approved picture and one that
        // isn't both end up approved, and only when all are approved do they all lose it.
        const bool approves = !std::ranges::all_of(pictures, isApproved);
        PressInBrowser(*m_user, "Approve");
        for (const fs::path& picture : pictures)
            m_files.at(picture).isApproved = approves;
        CloseBrowser();
    }
    void Delete() {
        const std::vector<fs::path> pictures = SelectPictures(2);
        if (pictures.empty()) return;
        PressInBrowser(*m_user, "Delete...");
        // Agrees in two of three cases. After Cancel nothing is forgotten, so Check complains
        // about a picture that went nevertheless.
        const bool agrees = Roll(3) != 0;
        m_user->Click(m_user->Control(m_user->WaitForWindow("Recycle"), agrees ? IDOK : IDCANCEL));
        CloseBrowser();
        // One that is still to be saved stays.
        for (const fs::path& picture : pictures)
            if (agrees && !fs::exists(picture)) Forget(picture);
    }
    void SaveFromBrowser() {
        constexpr UINT saveMode = 1696, save = 1258;
        if (SelectPictures(3).empty()) return;
        PressInBrowser(*m_user, "Save...");
        CWnd& dialog = m_user->WaitForWindow("Batch save");
        m_user->Select(m_user->Control(dialog, saveMode), Roll(3) ? "Normal" : "Preview");
        const std::string folder = NewName("");
        // The saved files go into a folder of their own. ReadFiles doesn't look into folders, so
        // they never count as new files.
        fs::create_directory(HostInHome(folder));
        m_user->ExpectFileDialog({InHome(folder)});
        m_user->Click(m_user->Control(dialog, save));
        CloseBrowser();
    }
    void Modify();
    void ExpectNewSetting(const fs::path& picture, bool isAdded, bool isDefault);

    // ---- Another program

    void WorkElsewhere() {
        const std::vector<fs::path> pictures = ListPictures();
        if (pictures.empty()) return;
        const fs::path picture = Pick(pictures);
        Log(picture);
        // 0 deletes, 1 renames, and both 2 and 3 replace, which makes replacing as likely as the
        // other two together.
        const int kind = Roll(4);
        if (kind == 0) {
            fs::remove(picture);
            Forget(picture);
            // Until the browser has noticed, it would still list the picture.
            m_user->WaitUntil([&] { return !Folder().FindImage(SpecOf(picture)); });
        } else if (kind == 1) {
            const std::string name = NewName(".qvx");
            fs::rename(picture, HostInHome(name));
            FollowRename(picture, name, false);
            m_user->WaitUntil([&] { return Folder().FindImage(SpecOf(HostInHome(name))); });
        } else {
            Replace(picture);
        }
    }
    // Large enough for a crop that is carried over from any other picture.
    static void WriteCapture(const fs::path& file, const CDateTime& date) {
        TestCapture capture(250, 190);
        capture.width = 240;
        capture.height = 180;
        capture.source.SetDateTime(date);
        capture.Write(SpecOf(file));
    }
    void Replace(const fs::path& picture) {
        // The capture is written in another folder and then moved over the picture in one step, so
        // that nobody finds half a file under its name. It doesn't matter if the folder is there
        // already.
        fs::create_directory(HostInHome("elsewhere"));
        const fs::path made = HostInHome("elsewhere/made.qvx");
        // Tells the new picture from the former one, which the wait below relies on. The year
        // follows m_number, and the day stays within 28, so that it exists in each month. With
        // m_number 105 and step 30 it is 3 February 2007.
        const CDateTime date(2006 + m_number / 100, 1 + m_steps / 28 % 12, 1 + m_steps % 28, 9, 30, 0);
        WriteCapture(made, date);
        fs::rename(made, picture);
        // Everything about the file is new, so the model is read from it instead of being derived.
        m_files[picture] = ReadWatchedFile(picture);
        m_looks[picture] = m_files[picture].look;
        // Stays set once it is, until another picture is shown.
        m_shown.isReplaced |= m_shown.file == picture;
        // The browser shows it as it is now.
        m_user->WaitUntil([&] {
            const CRawImageFile* image = Folder().FindImage(SpecOf(picture));
            return image && image->GetCaptureDate().IsEqual(date);
        });
    }

    // ---- The rule

    int Roll(int sides) { return static_cast<int>(m_random() % static_cast<unsigned>(sides)); }
    // Needs at least one item, since Roll(0) would divide by zero. Callers look for an empty list
    // first.
    template <class Item>
    Item Pick(const std::vector<Item>& items) {
        return items[Roll(static_cast<int>(items.size()))];
    }
    static void Log(const fs::path& picture) { std::fprintf(stderr, "   %s\n", picture.filename().c_str()); }
    bool CanPress(UINT button) { return Form().GetDlgItem(button)->IsWindowEnabled(); }
    // Counts up from 100 times the start, so names of different starts don't meet as long as a
    // start needs fewer than 100. The first file of start 1 is new101.
    std::string NewName(const char* type) { return "new" + std::to_string(++m_number) + type; }
    static CFileSpec SpecOf(const fs::path& path) { return MakeFileSpec(ProgramPath(path.string())); }

    // Those that the browser lists.
    std::vector<fs::path> ListPictures() const {
        // The browser may list a file that the model doesn't know yet. Deeds look up their
        // pictures with at(), which would throw for it.
        std::vector<fs::path> pictures;
        for (const std::string& name : List(Folder()))
            if (m_files.contains(HostInHome(name))) pictures.emplace_back(HostInHome(name));
        return pictures;
    }
    void Forget(const fs::path& picture) {
        m_files.erase(picture);
        m_looks.erase(picture);
    }
    // Another program leaves a caption that repeats the name.
    void FollowRename(const fs::path& picture, const std::string& name, bool isInCaption) {
        const fs::path renamed = HostInHome(name);
        // The reference stays valid while other entries come and go, as std::map doesn't move
        // them.
        WatchedFile& file = m_files[renamed] = m_files[picture];
        // Another program's new name may have left the former one there.
        const auto former = m_formerNames.extract(picture);
        // Another program renames a.qvx to new5.qvx: the caption stays "a", and m_formerNames
        // keeps that for new5.qvx. When this program then renames it to new6.qvx, "a" still counts
        // as the name, and the caption has to become new6.
        const bool isNameInCaption =
            file.caption == picture.stem() || (former && file.caption == former.mapped());
        if (isNameInCaption && !isInCaption) m_formerNames[renamed] = file.caption;
        if (isNameInCaption && isInCaption) file.caption = renamed.stem();
        m_looks[renamed] = m_looks[picture];
        if (m_shown.file == picture) m_shown.file = renamed;
        // Comes last, because the entries under the old name are what is copied above.
        Forget(picture);
    }

    std::map<fs::path, WatchedFile> ReadFiles() const {
        // Held over the whole loop, so that a thread that takes the same lock can't write to a
        // file while it is read.
        const CMutexProtector lock(Flow().GetRawFileLock());
        std::map<fs::path, WatchedFile> files;
        for (const fs::directory_entry& entry : fs::directory_iterator(HostInHome(""))) {
            const std::string name = entry.path().filename().string();
            // Hidden files and the notes of the test itself are left out. The notes change after
            // each deed and would be reported.
            if (entry.is_regular_file() && !name.starts_with('.') && name != kNotes && name != kBatchNotes &&
                name != kLastShown)
                files.emplace(entry.path(), ReadWatchedFile(entry.path()));
        }
        return files;
    }
    // That the last action has raised.
    static inline std::string m_lastBox;

    // Empty when no real picture is shown. Otherwise it is a path of the host, so that it compares
    // with the keys of m_files.
    static fs::path GetShownFile() {
        return Flow().IsCurrentImageReal() ? HostPath(Flow().GetCurrentImageSpec().GetFullPath()) : "";
    }
    static std::string GetLookInUse() { return DescribeLook(*GetImageCorrection(), *GetImageDescription()); }

    void Perform(const Deed& deed);
    void Check(const Deed& deed);
    void FollowShownPicture(const Deed& deed);
    void CompareFile(const Deed& deed, const fs::path& path, const WatchedFile& now);
    void NoteLooks() const;
    void ReadNotes();

    // By present name, the caption that a picture still has from an earlier one. The next rename
    // takes the entry out.
    std::map<fs::path, std::string> m_formerNames;
    // Files of the test in the home folder. Another one has to be named in ReadFiles too, or Check
    // takes it for a new picture.
    static constexpr const char* kNotes = "looks";
    static constexpr const char* kLastShown = "last shown";
    static constexpr const char* kBatchNotes = "batch files";

    // Set at the start of Work, before any deed runs.
    User* m_user = nullptr;
    std::mt19937 m_random;
    // As they have to be.
    std::map<fs::path, WatchedFile> m_files;
    // How the user has left each picture, or has it now.
    std::map<fs::path, std::string> m_looks;
    // Begins anew as a whole as soon as another file is shown.
    struct {
        fs::path file;
        std::string look;
        // Since it is shown.
        std::set<std::string> pastLooks;
        // Another picture has its name now.
        bool isReplaced = false;
    } m_shown;
    // While it is still shown.
    fs::path m_lastOfRun;
    bool m_mayChangePicture = false;
    // Each run of the batch writes them anew.
    std::set<fs::path> m_batchFiles;
    int m_devicesInList = 0;
    int m_steps = 0;
    int m_number = 0;
};

// Each line is equally likely, so moving sliders and looking at a picture, which stand here twice,
// come in 2 of 28 rolls. Adding, removing or moving a line changes what a seed does.
const RandomArchivist::Deed RandomArchivist::kDeeds[] = {
    {"move sliders", &RandomArchivist::MoveSliders, true},
    {"move sliders again", &RandomArchivist::MoveSliders, true},
    {"turn", &RandomArchivist::Turn, true},
    {"draw a crop", &RandomArchivist::DrawCrop, true},
    {"type a size", &RandomArchivist::TypeSize, true},
    {"choose a mode", &RandomArchivist::ChooseMode, true},
    {"choose a setup", &RandomArchivist::ChooseSetup, true},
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
    {"open a finished file", &RandomArchivist::OpenTiff},
    {"look at a sheet", &RandomArchivist::LookAtSheet},
    {"tend the setups", &RandomArchivist::TendSetups},
    {"rename or describe", &RandomArchivist::RenameOrDescribe},
    {"approve", &RandomArchivist::Approve},
    {"delete", &RandomArchivist::Delete},
    {"save from the browser", &RandomArchivist::SaveFromBrowser},
    {"modify", &RandomArchivist::Modify},
    {"work with another program", &RandomArchivist::WorkElsewhere},
};

// Ticks some of three parts, a setting, a byline and a new name, and then enters in m_files what
// each of them must have done. With none ticked it cancels and expects no change.
void RandomArchivist::Modify() {
    enum Control : UINT {
        kSetting = 1815,
        kSettingMode = 2069,
        kSettingSource = 2070,
        kRename = 1011,
        kNewName = 1821,
        kNumber = 1823,
        kTexts = 1014,
        kByline = 1662
    };
    const std::vector<fs::path> pictures = SelectPictures(3);
    if (pictures.empty()) return;
    m_user->Do([] { Folder().GetJobOptions().m_GroupOpen.fill(true); });
    PressInBrowser(*m_user, "Modify...");
    CWnd& dialog = m_user->WaitForWindow("Modify");
    // Returns what was rolled and not what the box shows, so the boxes have to be unticked when
    // the dialog opens.
    const auto tick = [&](UINT box) {
        const bool isTicked = Roll(2);
        if (isTicked) m_user->Click(m_user->Control(dialog, box));
        return isTicked;
    };
    // The index into the modes below: 0 adds, 1 adds and makes it the default, 2 updates the
    // default. The last line of this method depends on that order.
    const int mode = Roll(3);
    const bool givesSetting = tick(kSetting);
    if (givesSetting) {
        constexpr const char* modes[] = {"Add Setting", "Add Default Setting", "Update Default Setting"};
        m_user->Select(m_user->Control(dialog, kSettingMode), modes[mode]);
        if (Roll(2)) SelectAnyItem(m_user->Control(dialog, kSettingSource));
    }
    const std::string text = NewName("");
    const bool givesByline = tick(kTexts);
    if (givesByline) m_user->Enter(m_user->Control(dialog, kByline), text);
    // Tried with a single picture only, whose name can then be foretold: new12 and number 7 give
    // "new12 0007.qvx".
    const bool renames = pictures.size() == 1 && tick(kRename);
    if (renames) {
        m_user->Enter(m_user->Control(dialog, kNewName), text);
        m_user->Enter(m_user->Control(dialog, kNumber), "7");
    }
    const bool agrees = givesSetting || givesByline || renames;
    m_user->Click(m_user->Control(dialog, agrees ? IDOK : IDCANCEL));
    WaitForPicture(*m_user);
    CloseBrowser();

    // Has to come before the loop, which looks the picture up by its new name.
    if (renames) FollowRename(pictures[0], text + " 0007.qvx", true);
    for (const fs::path& picture :
         renames ? std::vector<fs::path>{HostInHome(text + " 0007.qvx")} : pictures) {
        // One that another program has replaced stays as it is.
        if (m_lastBox.find("no longer in its file") != m_lastBox.npos &&
            m_lastBox.find(picture.filename()) != m_lastBox.npos)
            continue;
        if (givesByline) m_files.at(picture).byline = text;
        // Mode 0 is added but not the default, mode 1 is both, and mode 2 is the default without
        // being added.
        if (givesSetting) ExpectNewSetting(picture, mode != 2, mode != 0);
    }
}

// No other setting of the file goes, and the shown picture is shown as it is now.
void RandomArchivist::ExpectNewSetting(const fs::path& picture, bool isAdded, bool isDefault) {
    WatchedFile& expected = m_files.at(picture);
    const WatchedFile now = ReadWatchedFile(picture);
    // A look that is in the list already isn't stored twice.
    if (isAdded && isDefault && !expected.otherLooks.contains(m_looks[picture]))
        expected.otherLooks.insert(m_looks[picture]);
    // Another one of its own that the user has chosen is the one that gives way.
    if (const auto chosen = expected.otherLooks.find(m_looks[picture]);
        !isAdded && chosen != expected.otherLooks.end())
        expected.otherLooks.erase(chosen);
    // What the user has changed may be one of them, which the picture then has.
    std::multiset<std::string> kept = now.otherLooks;
    kept.insert(now.look);
    // Both sets are sorted, as includes needs it, and copies count: if a look is expected twice,
    // finding it once isn't enough.
    EXPECT_TRUE(std::ranges::includes(kept, expected.otherLooks))
        << "Broken: Modify has taken settings from " << picture;
    // The list was compared just now, so the real one is taken over and Check doesn't judge the
    // same change again.
    expected.otherLooks = now.otherLooks;
    if (isDefault) expected.look = m_looks[picture] = now.look;
    // A replaced picture is still shown as it was before, so it can't be compared with the new
    // file of that name.
    if (isDefault && picture == m_shown.file && !m_shown.isReplaced) {
        EXPECT_EQ(CompareLooks(GetLookInUse(), now.look), "")
            << "Broken: Modify has changed the shown picture, but not what is shown";
    }
}

void RandomArchivist::Perform(const Deed& deed) {
    std::fprintf(stderr, "%d: %s\n", ++m_steps, deed.name);
    SCOPED_TRACE(std::to_string(m_steps) + ": " + deed.name);
    // Set before the deed runs, because TendSetups may overrule it.
    m_mayChangePicture = deed.changesPicture;
    // Modify reads the box afterwards and must not find one from an earlier deed.
    m_lastBox.clear();
    // Progress that an earlier deed has left on screen has to end first.
    m_user->WaitUntil([] { return !CProgressPC::GetCurrent(); });
    (this->*deed.act)();
    WaitForPicture(*m_user);
    Check(deed);
}

// The order counts. New files get their look first, then the shown picture is followed, and only
// then are the files compared, which needs both. At the end the folder as it is becomes the model,
// so that a complaint isn't repeated after each later deed.
void RandomArchivist::Check(const Deed& deed) {
    std::map<fs::path, WatchedFile> files = ReadFiles();
    for (const auto& [path, contents] : m_files)
        EXPECT_TRUE(files.contains(path)) << "Lost: " << path;
    for (const auto& [path, contents] : files) {
        if (m_files.contains(path)) continue;
        // A save that goes on in the background may end at any time.
        EXPECT_TRUE(deed.makesFiles || path.extension() == ".tif") << "Broken: new file " << path;
        // For a new picture that is shown already, the look in use counts, since the file may not
        // have it yet.
        m_looks[path] = path == GetShownFile() ? GetLookInUse() : contents.look;
    }
    FollowShownPicture(deed);
    // After a film this is the frame that was left on screen. It is forgotten as soon as another
    // picture is shown, and Work treats it differently after the next start.
    if (deed.act == &RandomArchivist::ArchiveFilm)
        m_lastOfRun = m_shown.file;
    else if (m_lastOfRun != m_shown.file)
        m_lastOfRun.clear();
    for (const auto& [path, contents] : files)
        if (m_files.contains(path)) CompareFile(deed, path, contents);
    m_files = std::move(files);
    NoteLooks();
}

// Decides whether a changed look is the user's doing. If the deed may change the picture, the new
// look goes into m_looks and the comparison holds. If sliders move it from A to B, B is noted; if
// it turns to B while pictures are approved, m_looks still has A and the test complains.
void RandomArchivist::FollowShownPicture(const Deed& deed) {
    const fs::path file = GetShownFile();
    const std::string look = GetLookInUse();
    // The look starts out empty, so a picture that has just come up counts as changed and is
    // compared with how the user left it.
    if (file != m_shown.file) m_shown = {.file = file, .look = {}, .pastLooks = {}, .isReplaced = false};
    if (file.empty()) return;
    if (m_mayChangePicture && look != m_shown.look && !m_shown.isReplaced) m_looks[file] = look;
    if (!m_shown.isReplaced && look != m_shown.look) {
        EXPECT_EQ(CompareLooks(look, m_looks[file]), "") << "Broken: shown otherwise than the user left it";
    }
    m_shown.look = look;
    m_shown.pastLooks.insert(look);
}

// Tells whether each difference is about one of the keys. A part of the name is enough, so "Mode"
// also fits a longer key that contains it. With no differences at all the answer is true.
static bool AreOnly(const std::string& differences, std::initializer_list<const char*> keys) {
    std::istringstream lines(differences);
    std::string line;
    // The first line names no difference and is skipped.
    std::getline(lines, line);
    while (std::getline(lines, line)) {
        const std::string key = line.substr(0, line.find(": "));
        if (std::ranges::none_of(keys, [&](const char* one) { return key.find(one) != key.npos; }))
            return false;
    }
    return true;
}

// Beside the last scan of a run they are for the next film.
static bool AreOfOutput(const std::string& differences) {
    return AreOnly(differences, {"Mode", "Zoom", "Resolution"});
}

void RandomArchivist::CompareFile(const Deed& deed, const fs::path& path, const WatchedFile& now) {
    const WatchedFile& before = m_files.at(path);
    // Only files of the batch may get new contents, and only in a deed that makes files.
    EXPECT_TRUE(now.bytes == before.bytes || (deed.makesFiles && m_batchFiles.contains(path)))
        << "Broken: contents of " << path;
    EXPECT_EQ(now.captureDate, before.captureDate) << "Broken: " << path;
    EXPECT_EQ(now.byline, before.byline) << "Broken: " << path;
    EXPECT_EQ(now.caption, before.caption) << "Broken: " << path;
    EXPECT_EQ(now.isApproved, before.isApproved) << "Broken: " << path;
    // What the user does to the shown picture may wait until it is left. When another of its looks is chosen,
    // the changes before it are in the file. The last frame of a film may have got its turn alone, when a
    // setup for the next film is chosen beside it.
    const bool isPending =
        path == m_shown.file && (AreOnly(CompareLooks(before.look, now.look), {"Mirror", "Rotation"}) ||
                                 m_shown.pastLooks.contains(now.look));
    // A setup for the last frame of a film is for the next film, and the frame has it in its list.
    const bool isForNextFilm = now.look == before.look && now.otherLooks.contains(m_looks[path]);
    // A file normally has the look that the user gave it. Nothing is compared while a change of
    // the shown picture may still be waiting, and m_looks then keeps what is to come, so the file
    // is measured by it once the picture is left.
    EXPECT_EQ(isPending || isForNextFilm ? "" : CompareLooks(now.look, m_looks[path]), "")
        << "Broken: settings of " << path;
    // One complaint is enough.
    if (!isPending) m_looks[path] = now.look;
    // The list may grow but not shrink, except when the look that the file had before is now in
    // it.
    EXPECT_TRUE(std::ranges::includes(now.otherLooks, before.otherLooks) ||
                now.otherLooks.contains(before.look))
        << "Broken: older settings of " << path;
}

// The next start compares with them.
void RandomArchivist::NoteLooks() const {
    // Written anew after each deed and not at the end, because some ends never return here. Zero
    // bytes part the entries, as a look may have several lines.
    std::ofstream notes(HostInHome(kNotes), std::ios::binary);
    for (const auto& [path, look] : m_looks)
        if (m_files.contains(path)) notes << path.string() << '\0' << look << '\0';
    std::ofstream(HostInHome(kLastShown)) << m_shown.file.string() << '\n' << m_lastOfRun.string();
}

void RandomArchivist::ReadNotes() {
    std::ifstream notes(HostInHome(kNotes), std::ios::binary);
    // A path counts only when its look could be read too, so an entry that was cut off is dropped.
    // Before the first deed there is no file, and nothing is read.
    for (std::string path, look; std::getline(notes, path, '\0') && std::getline(notes, look, '\0');)
        m_looks[path] = look;
    std::ifstream batch(HostInHome(kBatchNotes));
    for (std::string path; std::getline(batch, path);)
        m_batchFiles.insert(path);
}

void RandomArchivist::Work(User& user, int start) {
    m_user = &user;
    // Gives each start of each seed its own number: seed 1 uses 3, 4 and 5, seed 2 uses 6, 7 and
    // 8.
    m_random.seed(kStarts * m_seed + start);
    m_number = 100 * start;
    m_devicesInList = static_cast<int>(m_plugged.size());
    // Nobody else answers, and each question is one about going on. Trying again can't help where the file
    // has another picture, and nobody names a file for a save that is offered.
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        // Static, so the answers need no object and can stay in place. Modify looks here for the
        // pictures that were refused.
        m_lastBox = request.text.String();
        std::fprintf(stderr, "   box %s\n", m_lastBox.c_str());
        // All boxes but those with Yes and No are answered with OK.
        if ((request.type & MB_TYPEMASK) != MB_YESNO) return int(IDOK);
        const bool isOffer = request.text.Find("try again") >= 0 || request.text.Find("save it now") >= 0;
        return isOffer ? int(IDNO) : int(IDYES);
    });
    if (Form().IsCameraMode()) ChooseBody(), PrepareBack(user, false);
    const CFileSpec folder = MakeFileSpec(InHome(""));
    // Scans of films go to the folder that the browser shows and ReadFiles reads, or Check would
    // not see them.
    gScanQvxDestination = folder;
    Preferences().SetQvxDPIResize(12);
    user.Do([&] { Folder().ShowFolder(folder); });
    // Only the first start makes pictures. The later ones work with what is left in the folder.
    for (int index = 0; start == 0 && index < 3; ++index)
        WriteCapture(HostInHome("old" + std::to_string(index) + ".qvx"),
                     CDateTime(2005, 11, 1 + index, 14, 5, 59));
    WaitForPicture(user);

    ReadNotes();
    m_files = ReadFiles();
    std::string lastShown, lastOfRun;
    std::ifstream shown(HostInHome(kLastShown));
    // Both stay empty when there is no such file, as at the first start.
    std::getline(std::getline(shown, lastShown), lastOfRun);
    for (const auto& [path, contents] : m_files) {
        if (path.extension() != ".qvx") continue;
        // emplace keeps the look from the notes. A picture without one gets the look of its file,
        // so the comparison below holds for it.
        const auto [left, isNew] = m_looks.emplace(path, contents.look);
        // A setup that was chosen for the next film alone.
        const bool isForNextFilm =
            path == lastShown &&
            (contents.otherLooks.contains(left->second) ||
             (path == lastOfRun && AreOfOutput(CompareLooks(contents.look, left->second))));
        EXPECT_EQ(isForNextFilm ? "" : CompareLooks(contents.look, left->second), "")
            << "Broken: settings after the end of " << path;
        // From now on the file counts, and the setup for the next film is dropped.
        if (isForNextFilm) left->second = contents.look;
    }
    for (int deeds = GetSetting("DEEDS", 30); deeds > 0; --deeds)
        Perform(kDeeds[Roll(std::size(kDeeds))]);
    End(user);
}

// Leaves the program in one of five ways. Kind 0 adds nothing to the regular end of the journey,
// while the others come from outside: hangup, termination, a sudden exit and a quit event.
void RandomArchivist::End(User& user) {
    const int kind = Roll(5);
    std::fprintf(stderr, "%d: end %d\n", ++m_steps, kind);
    const auto end = [kind] {
        // The second signal follows at once, so the program is asked to end while it may already
        // be doing so.
        if (kind == 1) raise(SIGHUP), raise(SIGHUP);
        if (kind == 2) raise(SIGTERM);
        // As the window system does it when it loses its display.
        if (kind == 3) std::exit(EXIT_FAILURE);
        if (kind == 4) {
            QEvent quit(QEvent::Quit);
            QCoreApplication::sendEvent(qApp, &quit);
        }
    };
    // Waits until the main window is gone, so that the journey doesn't go on in a program that is
    // still closing.
    if (kind != 0) user.Do(end), user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
}

// One without a display has another exit code.
void RandomArchivist::RunWithAnyEnd(const std::function<void(User&)>& journey) {
    testing::TestPartResultArray results;
    {
        // Collects the results instead of reporting them. Its block has to end before the loop, or
        // the failures that are passed on there would be caught again.
        const testing::ScopedFakeTestPartResultReporter reporter(&results);
        Run(journey);
    }
    for (int index = 0; index < results.size(); ++index) {
        const testing::TestPartResult& result = results.GetTestPartResult(index);
        const std::string message = result.message();
        // The next start tells of a save that was cut off.
        const bool isExpected = message.find("exit code") != std::string::npos ||
                                message.find("The last session ended before") != std::string::npos;
        // Reports the failure at its own place. It also makes HasFailure true, which keeps the
        // test from starting once more.
        if (result.failed() && !isExpected)
            ADD_FAILURE_AT(result.file_name(), result.line_number()) << result.message();
    }
}

TEST_F(RandomArchivist, FindsEachFileAsItWasLeft) {
    Connect([&](SimulatedDevices& bus) {
        const BackSetup back{.stored = {}};
        // The rest by 4 decides on the scanner and the rest by 3 on the back. Seed 1 has a scanner
        // and an edition back, seed 3 an old back alone, and seed 4 a scanner alone. So each seed
        // from 0 up has one or two devices.
        if (m_seed % 4 != 3) {
            constexpr Holder holders[] = {Holder::Medium60x60, Holder::Small24x36, Holder::Strip24x36x4};
            m_plugged.push_back(&bus.Attach<CSimulatedScanner>(ScannerSetup{
                .film = m_seed % 2 ? Film::Slide : Film::Negative, .holder = holders[m_seed % 3]}));
        }
        if (m_seed % 4 == 0) return;
        if (m_seed % 3 == 0) m_plugged.push_back(&bus.Attach<CSimulatedOldBack>(back));
        if (m_seed % 3 == 1) m_plugged.push_back(&bus.Attach<CSimulatedEditionBack>(back));
        if (m_seed % 3 == 2) m_plugged.push_back(&bus.Attach<CSimulatedBankBack>(back));
    });
    // After a complaint the next start would find what a regular end never leaves.
    for (int start = 0; start < kStarts && !HasFailure(); ++start)
        RunWithAnyEnd([this, start](User& user) { Work(user, start); });
}

}  // namespace
