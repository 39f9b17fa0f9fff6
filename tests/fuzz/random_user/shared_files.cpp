// A user whose pictures others touch too. Goes through all commands on some pictures, with everything that
// another program, a script or an exchanged stick can do to them: noticed before the command, at the same
// moment, or while the command asks its question. Only the pictures that the user saw may change, none is
// lost, and what was not done is told. See `run` in this folder.
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <map>
#include <optional>

#include "Win/Source/browser/viewer/viewer_codes.h"
#include "Win/Source/preview/controls/form_items.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "tests/fuzz/random_user/watched_file.h"
#include "tests/journeys/export/export_studio.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/full_disk.h"

namespace {

namespace fs = std::filesystem;

// An unset variable gives the fallback. A set one must begin with a number, since std::stoi throws
// otherwise, on an empty text too.
int GetSetting(const char* variable, int otherwise) {
    const char* text = std::getenv(variable);
    return text ? std::stoi(text) : otherwise;
}

// The order counts: Choose leaves out whatever lies after kAtOnce for commands that do not ask,
// the file dialogs compare with kWhileAsked, and kMoments is indexed by the value.
enum class Moment { kBefore, kAtOnce, kWhileAsked, kWithTheAnswer };
constexpr const char* kMoments[] = {"before", "at once", "while asked", "with the answer"};

// A case is one command, one event, one moment and a flag for unsaved corrections. Choose sets
// these four, Perform then goes through Prepare, the command, Leave and Check. Check compares the
// pictures read before with those read after, matched by date, so that a renamed or moved picture
// is still recognized.
class SharedFiles : public ExportStudio {
protected:
    // A picture is known by the time at which it was taken, wherever it lies and whatever it is called.
    struct Picture {
        fs::path path;
        WatchedFile contents;
        // Of the current setting in the file. Tells whether corrections that were pending in the
        // preview have been written.
        int contrast = 0;
    };
    using Pictures = std::map<std::string, Picture>;

    // Touch runs the act, at most once in a case, at the moment that the case prescribes.
    struct Event {
        const char* name;
        void (SharedFiles::*act)();
        // The first of the pictures that the user has selected.
        bool destroysPicture = false;
    };
    // What was asked for is judged by isDone, for each picture that was meant. It gets null when
    // no picture of that date is left; the date is there for checks that look into m_saved or
    // m_before.
    struct Command {
        const char* name;
        void (SharedFiles::*act)();
        bool (SharedFiles::*isDone)(const std::string& date, const Picture* now);
        // Of the picture in the preview, in place of those selected among the thumbnails.
        bool isForShown = false;
        // Without a question the two later moments do not exist, and Choose leaves them out.
        bool asks = true;
    };
    static const Event kEvents[];
    static const Command kCommands[];

    // ---- What others do. "work" is a link to "disk", as a stick or a share is reached by some.

    fs::path Work(const std::string& name) const { return HostInHome("work/" + name); }
    // The control case: Check then accepts no message at all.
    void DoNothing() {}
    void Delete() { fs::remove(Work("b.qvx")); }
    void Rename() { fs::rename(Work("b.qvx"), Work("z.qvx")); }
    void MoveAway() { fs::rename(Work("b.qvx"), HostInHome("elsewhere/b.qvx")); }
    // Another file takes over the name in one step, and the picture that was called b.qvx is
    // destroyed.
    void Replace() { fs::rename(HostInHome("elsewhere/x.qvx"), Work("b.qvx")); }
    // Unlike Replace, this writes other bytes into the existing file. The source has to go
    // afterwards, or ReadPictures would find its date twice.
    void Overwrite() {
        fs::copy_file(HostInHome("elsewhere/x.qvx"), Work("b.qvx"), fs::copy_options::overwrite_existing);
        fs::remove(HostInHome("elsewhere/x.qvx"));
    }
    // Both names remain and both pictures live on, but b.qvx now holds picture "3 3" and c.qvx
    // picture "3 2". A program that goes by names alone would change the wrong one.
    void Swap() {
        fs::rename(Work("b.qvx"), Work("tmp"));
        fs::rename(Work("c.qvx"), Work("b.qvx"));
        fs::rename(Work("tmp"), Work("c.qvx"));
    }
    // As after a removal with closing up: the name b.qvx now means the former c.qvx, and the
    // former b.qvx is e.qvx.
    void Renumber() {
        fs::rename(Work("b.qvx"), Work("e.qvx"));
        fs::rename(Work("c.qvx"), Work("b.qvx"));
    }
    // Removes the link, not what it leads to. The same four names then lead to pictures 11 to 14,
    // while those of "disk" stay where they are and must remain unchanged.
    void ExchangeStick() {
        fs::remove(HostInHome("work"));
        fs::create_directory_symlink(HostInHome("other"), HostInHome("work"));
    }
    // The link stays as it is, but the folder behind its target is another one. The pictures that
    // the user saw are in "former" from now on.
    void ExchangeFolder() {
        fs::rename(HostInHome("disk"), HostInHome("former"));
        fs::rename(HostInHome("other"), HostInHome("disk"));
    }
    void PullStick() { fs::remove(HostInHome("work")); }
    // Bars writing into the file. Renaming or deleting it depends on the rights of the folder,
    // which ProtectFolder takes away.
    void Protect() { chmod(Work("b.qvx").c_str(), 0444); }
    void ProtectFolder() { chmod(HostInHome("disk").c_str(), 0555); }
    // Lasts until Leave resets m_fullDisk, thus through the whole command.
    void FillDisk() { m_fullDisk.emplace(1000); }
    // By name it belongs between a.qvx and b.qvx, so positions in a sorted list shift while the
    // user's selection must stay with its pictures.
    void AddPicture() { fs::rename(HostInHome("elsewhere/x.qvx"), Work("a0.qvx")); }

    // ---- What the user does

    static constexpr const char* kNewText = "New text";

    // Goes by the dates in the program's own list, not by the disk, since that is what the user
    // has before him. With kBefore the event is already in it, with the other moments not yet.
    void NoteMeant() {
        m_meant.clear();
        if (m_command->isForShown) {
            if (View().HasImage()) m_meant.insert(m_shown);
            return;
        }
        for (std::int32_t index = 0; index < Folder().GetImageCount(); ++index)
            if (Folder().IsSelected(index)) m_meant.insert(GetDate(*Folder().GetImage(index)));
    }
    void Touch() {
        // Several places may call this in one case, such as Answer and the file dialog after it.
        // The exchange lets the first one through alone.
        if (std::exchange(m_isTouched, true)) return;
        std::fprintf(stderr, "   now\n");
        (this->*m_event->act)();
    }
    // False when it is grey.
    bool Give(CWnd& window, UINT command, bool isEnabled) {
        // Comes before the test for grey, so that a command which cannot be given still counts as
        // not done, and Check asks whether the user was told.
        NoteMeant();
        if (!isEnabled) return false;
        // The change and the command go in one step, with no waiting for notices in between. The
        // command is posted and not sent, because a sent one would return only after its modal
        // window had closed.
        m_user->Do([&] {
            if (m_moment == Moment::kAtOnce) Touch();
            window.PostMessage(WM_COMMAND, command);
        });
        m_user->WaitUntilIdle();
        return true;
    }
    bool Press(UINT button) {
        CWnd& browser = *GetApp()->GetBrowserWindow();
        return Give(browser, button, browser.GetDlgItem(button)->IsWindowEnabled());
    }
    static CWnd* FindWindow(const std::string& title) {
        // Any part of the title may match, so "Properties - " finds the window whatever picture it
        // names.
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText().Find(title.c_str()) >= 0) return window;
        return nullptr;
    }
    // Null when the program has refused before.
    CWnd* FindQuestion(const std::string& title) {
        CWnd* const question = FindWindow(title);
        if (question && m_moment == Moment::kWhileAsked) {
            // The window is open and unanswered here. The program gets time to notice the change
            // and may close the window or show something else in it.
            m_user->Do([this] { Touch(); });
            LetNoticesCome();
            // With its folder it may be gone.
            if (FindWindow(title) != question) return nullptr;
            // Such a window goes on with what has its name now.
            const std::string shown = question->GetWindowText().String().substr(title.size()) + ".qvx";
            // The title gives the name: "Properties - b" leads to "b.qvx". After Swap that name
            // lists picture "3 3", which then is the one meant. If nothing of that name is listed,
            // m_meant stays as it was.
            const CRawImageFile* listed = Folder().FindImage(SpecOf(Work(shown)));
            if (title == "Properties - " && listed) m_meant = {GetDate(*listed)};
        }
        return question;
    }
    void Answer(CWnd& question, UINT button = IDOK) {
        m_user->Do([&] {
            // In the same step as the answer, so that the program has no pause in which to notice
            // the change first.
            if (m_moment == Moment::kWithTheAnswer) Touch();
            question.PostMessage(WM_COMMAND, button);
        });
        m_user->WaitUntilIdle();
    }
    // Waits by the clock, as there is no condition to wait for: a change that the program rightly
    // ignores shows nowhere.
    void LetNoticesCome() {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(400);
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() >= end; });
        m_user->WaitUntilIdle();
    }

    void Approve() { Press(Viewer::kApproveButton); }
    void Recycle() {
        // Returning early is no pass: Check still wants the meant pictures in the trash, or a
        // message, unless they are away.
        if (!Press(Viewer::kDeleteButton)) return;
        if (CWnd* question = FindQuestion("Recycle")) Answer(*question);
    }
    void DeleteForGood() {
        constexpr UINT permanently = 2012;
        if (!Press(Viewer::kDeleteButton)) return;
        CWnd* question = FindQuestion("Recycle");
        // The program may ask under either title. The event can happen in either call, but only
        // once.
        if (!question) question = FindQuestion("Delete Files");
        if (!question) return;
        CWnd& tick = m_user->Control(*question, permanently);
        // Only the window that offers recycling needs the tick; the other one already deletes for
        // good.
        if (question->GetWindowText().Find("Recycle") >= 0) m_user->Click(tick);
        Answer(*question);
    }
    void ModifyTexts() { Modify(1014, 1662, kNewText); }
    void ModifyNames() { Modify(1011, 1821, kNewText); }
    void ModifySettings() { Modify(1815, 0, ""); }
    // A field of 0 means that there is no text to enter, and a default setting is chosen in a list
    // instead.
    void Modify(UINT group, UINT field, const char* text) {
        m_user->Do([] { Folder().GetJobOptions().m_GroupOpen.fill(true); });
        if (!Press(Viewer::kModifyButton)) return;
        CWnd* question = FindWindow("Modify");
        if (!question) return;
        m_user->Click(m_user->Control(*question, group));
        if (field != 0) m_user->Enter(m_user->Control(*question, field), text);
        if (field == 0) m_user->Select(m_user->Control(*question, 2069), "Add Default Setting");
        // Called for the change that it may make, now that the window is filled in. FindWindow was
        // used above because the event must not come before that.
        FindQuestion("Modify");
        Answer(*question);
    }
    void Process() {
        CWnd& browser = *GetApp()->GetBrowserWindow();
        // There is no button to look at, so the state of the browser window itself tells whether
        // the command can be given.
        Give(browser, Viewer::kProcess, browser.IsWindowEnabled());
    }
    void SaveNormal() { Save("Normal"); }
    void SavePreview() { Save("Preview"); }
    void SaveDng() { Save("DNG"); }
    void Save(const char* mode) {
        constexpr UINT saveMode = 1696, save = 1258;
        if (!Press(Viewer::kSaveOrLoadButton)) return;
        CWnd* question = FindWindow("Batch save");
        if (!question) return;
        m_user->Select(m_user->Control(*question, saveMode), mode);
        // As in Modify, the change comes after the choice has been made and before the answer. The
        // folder is asked for in a file dialog, which the test answers with "saved".
        FindQuestion("Batch save");
        Answer(*question, save);
    }
    void RenameInProperties() { Describe(1012); }
    void DescribeInProperties() { Describe(1662); }
    void Describe(UINT field) {
        // One picture instead of the usual two. z.qvx is what b.qvx is called after Rename, so the
        // same picture is selected even when the event came before.
        m_user->Do([] { SelectOnly(Folder(), {"b.qvx", "z.qvx"}); });
        if (!Press(Viewer::kPropertiesButton)) return;
        CWnd* window = FindQuestion("Properties - ");
        if (!window || !window->IsWindowVisible()) return;
        CWnd& edit = m_user->Control(*window, field);
        if (!edit.IsWindowEnabled()) return;
        m_user->Click(edit);
        // Selects the old text, so that typing replaces it rather than adding to it.
        m_user->Press('A', User::kControl);
        m_user->Type(kNewText);
        // There is no answer to post here. The moment of the answer lies between the typing and
        // the Tab that leaves the field.
        m_user->Do([&] {
            if (m_moment == Moment::kWithTheAnswer) Touch();
        });
        m_user->Press(VK_TAB);
        m_user->WaitUntilIdle();
    }
    void DeleteShown() {
        constexpr UINT deleteImage = 33050;
        if (!Give(m_user->MainWindow(), deleteImage, m_user->CanChoose("File > Delete"))) return;
        if (CWnd* question = FindQuestion("Recycle")) Answer(*question);
    }
    void ApproveShown() {
        constexpr UINT approve = 32962;
        m_user->Do([this] { m_user->MainWindow().SetForegroundWindow(); });
        Give(m_user->MainWindow(), approve, m_user->CanChoose("Image > Approve"));
    }
    void SaveShown() {
        CWnd* save = Form().GetDlgItem(kSaveButton);
        Give(Form(), kSaveButton, save->IsWindowEnabled());
    }
    // Needs no button and so does not go through Give, but has to note the meant picture and let
    // the event happen just as Give does. What matters here is the fate of unsaved corrections
    // when the preview moves on.
    void LookOn() {
        NoteMeant();
        m_user->Do([&] {
            if (m_moment == Moment::kAtOnce) Touch();
            Form().ShowImage(SpecOf(Work("a.qvx")));
        });
        m_user->WaitUntilIdle();
    }

    // ---- What has to come of it

    bool IsApproved(const std::string&, const Picture* now) { return now && now->contents.isApproved; }
    bool IsInTrash(const std::string&, const Picture* now) {
        return now && now->path.string().find("Trash") != std::string::npos;
    }
    // Nowhere below the home folder, the trash included: a picture that was merely recycled does
    // not pass.
    bool IsGone(const std::string&, const Picture* now) { return !now; }
    bool HasText(const std::string&, const Picture* now) { return now && now->contents.byline == kNewText; }
    bool HasName(const std::string&, const Picture* now) {
        // Only the beginning is compared, since the extension follows and two pictures renamed
        // together cannot have the same name in one folder.
        return now && now->path.filename().string().starts_with(kNewText);
    }
    bool HasSetting(const std::string& date, const Picture* now) {
        // The setting must have been added to the others; replacing one would leave the number as
        // it was.
        return now && now->contents.otherLooks.size() > m_before.at(date).contents.otherLooks.size();
    }
    // Does not look at the picture itself: it may have been deleted after it was saved.
    bool IsSaved(const std::string& date, const Picture*) { return m_saved.contains(date); }
    bool IsAnything(const std::string&, const Picture*) { return true; }

    // ---- The world

    static CFileSpec SpecOf(const fs::path& path) { return MakeFileSpec(ProgramPath(path.string())); }
    // Day and minute are enough to tell the samples apart: 3 November, 14:02, gives "3 2".
    // GetSample writes the same text into the byline, and Prepare expects it for b.qvx, so the
    // three must agree.
    static std::string GetDate(const CRawImageFile& file) {
        const CDateTime date = file.GetCaptureDate();
        return std::to_string(date.GetDay()) + ' ' + std::to_string(date.GetMinute());
    }
    // The brackets let ReadSavedFiles cut the date out of the bytes of a saved file.
    static std::string GetAuthor(const std::string& date) { return "Author <" + date + ">"; }

    // Each picture is there once.
    fs::path GetSample(int number) const {
        // Without an extension, so that ReadPictures passes over the samples. Cases work on
        // copies, and a sample is written only when it is missing.
        const fs::path sample = HostInHome("samples/" + std::to_string(number));
        if (fs::exists(sample)) return sample;
        fs::create_directories(sample.parent_path());
        TestCapture capture(250, 190);
        capture.width = 240;
        capture.height = 180;
        // The number becomes the minute and has to be below 60 and different for each picture.
        capture.source.SetDateTime(CDateTime(2005, 11, 3, 14, static_cast<std::uint8_t>(number), 0));
        capture.byline = GetAuthor("3 " + std::to_string(number));
        capture.Write(SpecOf(sample));
        return sample;
    }
    void MakeWorld() {
        for (const char* folder : {"disk", "other", "elsewhere", "former", "saved", ".local/share/Trash"}) {
            const fs::path path = HostInHome(folder);
            // A former case may have left the folder protected, and then nothing in it could be
            // removed.
            if (fs::exists(path)) fs::permissions(path, fs::perms::owner_all);
            fs::remove_all(path);
            // "former" comes into being when ExchangeFolder renames "disk" to it.
            if (std::string(folder) != "former") fs::create_directories(path);
        }
        fs::remove(HostInHome("work"));
        fs::create_directory_symlink(HostInHome("disk"), HostInHome("work"));
        int number = 0;
        for (const char* name : {"a", "b", "c", "d"}) {
            // The letters a to d get pictures 1 to 4 here and 11 to 14 in "other": equal names,
            // different pictures.
            fs::copy_file(GetSample(++number), HostInHome("disk/") + name + ".qvx");
            fs::copy_file(GetSample(10 + number), HostInHome("other/") + name + ".qvx");
        }
        fs::copy_file(GetSample(20), HostInHome("elsewhere/x.qvx"));
    }
    Pictures ReadPictures() const {
        // Held during the whole walk, so that no file is read while the program is writing it
        // under this lock.
        const CMutexProtector lock(Flow().GetRawFileLock());
        Pictures pictures;
        // The iterator does not follow links to folders. It passes by "work", through which each
        // picture would otherwise be found a second time.
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(HostInHome(""))) {
            if (entry.path().extension() != ".qvx" || !entry.is_regular_file()) continue;
            CRawImageFile file(SpecOf(entry.path()));
            if (!file.IsKnownRawFile()) {
                // A broken file is left out of the result, so its picture is also reported as lost
                // later on.
                Complain("Broken: no picture in " + entry.path().string() +
                         ", bytes: " + std::to_string(entry.file_size()));
                continue;
            }
            const Picture picture{entry.path(), ReadWatchedFile(entry.path()),
                                  file.GetCurrentSetting()->GetCorrection()->GetContrast()};
            // The same date twice means that a copy was left behind, for instance in the folder as
            // well as in the trash. The first one found is kept.
            if (!pictures.emplace(GetDate(file), picture).second)
                Complain("Broken: twice there " + entry.path().string());
        }
        return pictures;
    }
    // Whose pictures the saved files show.
    void ReadSavedFiles() {
        m_saved.clear();
        for (const fs::directory_entry& entry : fs::directory_iterator(HostInHome("saved"))) {
            const std::string bytes = ReadFile(entry.path());
            const std::size_t start = bytes.find("Author <");
            if (start == bytes.npos) {
                Complain("Broken: nobody's picture in " + entry.path().string());
                continue;
            }
            // "Author <" has 8 characters. With start at 100 and '>' at 111, the date begins at
            // 108 and is 111 - 100 - 8 = 3 long, as in "3 2". The file's name is kept for the
            // complaint.
            m_saved[bytes.substr(start + 8, bytes.find('>', start) - start - 8)] = entry.path().stem();
        }
    }

    // The log shows each complaint beside what happened.
    static void Complain(const std::string& text) {
        std::fprintf(stderr, "   %s\n", text.c_str());
        // Does not end the test, so the other checks and the cases after this one still run.
        ADD_FAILURE() << text;
    }
    void Check() {
        // Has to come before the pictures are checked, because IsSaved looks into m_saved.
        ReadSavedFiles();
        const Pictures after = ReadPictures();
        for (const auto& [date, name] : m_saved)
            if (!m_meant.contains(date)) Complain("Broken: saved another picture, " + date + " as " + name);
        for (const auto& [date, before] : m_before) {
            // The event itself has destroyed this one, which cannot be held against the program.
            // The other selected picture, d.qvx, is still checked.
            if (date == m_shown && m_event->destroysPicture) continue;
            const auto now = after.find(date);
            CheckPicture(date, before, now == after.end() ? nullptr : &now->second);
        }
        if (m_event->act == &SharedFiles::DoNothing && !m_told.empty())
            Complain("Broken: complains about nothing");
    }
    void CheckPicture(const std::string& date, const Picture& before, const Picture* now) {
        const std::string name = before.path.filename().string() + " (" + date + ")";
        const bool isMeant = m_meant.contains(date);
        const bool isDeletion =
            m_command->isDone == &SharedFiles::IsGone || m_command->isDone == &SharedFiles::IsInTrash;
        // Being in the trash is a loss too, unless the user wanted just this picture deleted.
        if ((!now || IsInTrash(date, now)) && !(isMeant && isDeletion)) Complain("Lost: " + name);
        // In the shown picture, pending corrections may be written although the command was not
        // meant for it. Its texts, approval and name must stay all the same.
        if (now && !isMeant) CheckOther(name, before, *now, date == m_shown && m_isChanged);
        // Others have taken it away from where the user saw it.
        const bool isAway = !fs::exists(Work(before.path.filename()));
        // After PullStick nothing is found at the old path, and silence is accepted. After Swap
        // there is still a b.qvx, so the command must have reached the right picture or a message
        // must have come. One message is enough for all pictures of the case.
        if (isMeant && !(this->*m_command->isDone)(date, now) && !isAway && m_told.empty())
            Complain("Broken: not done, untold: " + name);
        const bool keepsChanges =
            !now || IsInTrash(date, now) || now->contrast == kContrast || !m_told.empty();
        if (date == m_shown && m_isChanged && !keepsChanges) Complain("Lost: corrections of " + name);
    }
    static void CheckOther(const std::string& name, const Picture& before, const Picture& now,
                           bool hasNewLook) {
        const WatchedFile &former = before.contents, &present = now.contents;
        const bool hasSameLook =
            CompareLooks(present.look, former.look).empty() && present.otherLooks == former.otherLooks;
        if (!hasNewLook && !hasSameLook) Complain("Broken: settings of " + name);
        if (present.byline != former.byline || present.caption != former.caption)
            Complain("Broken: texts of " + name + ": " + present.byline + ", " + present.caption);
        if (present.isApproved != former.isApproved) Complain("Broken: approval of " + name);
        // The events give names such as z.qvx or e.qvx. A name that begins with the new text can
        // only come from the command.
        if (now.path.filename().string().starts_with(kNewText)) Complain("Broken: name of " + name);
    }

    // ---- One case

    static std::ptrdiff_t CountFailedTasks() {
        // Failed tasks of former cases may still be listed, so the number means something only in
        // comparison with m_formerFailures.
        return std::ranges::count(Flow().GetTaskManager().GetListedTasks(), kTaskFailed, &CTask::GetState);
    }
    void Prepare() {
        MakeWorld();
        m_formerFailures = CountFailedTasks();
        m_isTouched = false;
        m_saved.clear();
        m_meant.clear();
        const CFileSpec folder = MakeFileSpec(InHome("work") + "\\");
        m_user->Do([&] { Folder().ShowFolder(folder); });
        // The list may still show what a former case left behind. Going on before all four names
        // are there would select the wrong pictures or none.
        m_user->WaitUntil([] { return List(Folder()) == Names{"a.qvx", "b.qvx", "c.qvx", "d.qvx"}; });
        CWnd& browser = *GetApp()->GetBrowserWindow();
        if (!browser.IsWindowVisible()) m_user->Choose("Window > Thumbnails");
        // Through "work", as the user reaches it, so that the events on the link concern the
        // preview too.
        m_user->Do([this] { EXPECT_TRUE(Form().ShowImage(SpecOf(Work("b.qvx")))); });
        WaitForPicture(*m_user);
        // b.qvx is a copy of sample 2, taken on the 3rd at minute 2.
        m_shown = "3 2";
        m_user->Do([this] {
            // Changes the picture in the preview without a command to save it. CheckPicture later
            // wants this contrast in the file, unless something was told.
            if (m_isChanged) GetImageCorrection()->SetContrast(kContrast);
            // a.qvx and c.qvx stay unselected, as the ones that must not change.
            SelectOnly(Folder(), {"b.qvx", "d.qvx"});
        });
        m_user->WaitUntilIdle();
        // Read last, when the program is idle, so that whatever the preparation writes is not
        // taken for an effect of the command. Messages from the preparation are dropped for the
        // same reason.
        m_before = ReadPictures();
        m_told.clear();
    }
    void Leave() {
        // The disk has room again before the preview moves on below, where corrections may still
        // have to be written.
        m_fullDisk.reset();
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText().Find("Properties - ") >= 0)
                m_user->Do([window] { window->SendMessage(WM_CLOSE); });
        WaitForTasks(*m_user);
        const CWnd* const tasks = FindWindow("Tasks");
        // A failure counts as told only if the user can see it: the window with the tasks must be
        // visible and list more failures than before.
        if (tasks && CountFailedTasks() > m_formerFailures) m_told.push_back("Tasks");
        // Leaving the picture is the last occasion for its corrections to reach the file. It also
        // keeps the preview off the pictures that the next MakeWorld removes.
        m_user->Do([this] { Form().ShowImage(SpecOf(HostInHome("rest/rest.qvx"))); });
        WaitForPicture(*m_user);
        // Only now, so that leaving the picture also happens under the protection.
        if (fs::exists(HostInHome("disk"))) fs::permissions(HostInHome("disk"), fs::perms::owner_all);
    }
    void Perform(int number) {
        SCOPED_TRACE(m_name);
        std::fprintf(stderr, "%d: %s\n", number, m_name.c_str());
        Prepare();
        if (m_moment == Moment::kBefore) {
            m_user->Do([this] { Touch(); });
            // With kBefore the program is to have noticed the change before the command is given.
            LetNoticesCome();
        }
        (this->*m_command->act)();
        WaitForTasks(*m_user);
        // Must come before Check: it adds failed tasks to m_told and makes the program leave the
        // shown picture.
        Leave();
        Check();
    }
    // False after the last one.
    bool Choose(int number) {
        // Counts the valid cases down until the number is used up. A command that does not ask has
        // 2 + 14 * 2 * 2 = 58 cases, one that asks 2 + 14 * 4 * 2 = 114. So 0 is "approve, nothing
        // happens before", 3 is "approve, deleted before, changed", and 58 is the first case of
        // "recycle".
        for (const Command& command : std::span(kCommands, GetCommandCount())) {
            for (const Event& event : std::span(kEvents, GetEventCount())) {
                for (const Moment moment :
                     {Moment::kBefore, Moment::kAtOnce, Moment::kWhileAsked, Moment::kWithTheAnswer}) {
                    if (moment > Moment::kAtOnce && !command.asks) continue;
                    // When nothing happens, the moment makes no difference, and one is enough.
                    if (event.act == &SharedFiles::DoNothing && moment != Moment::kBefore) continue;
                    for (const bool isChanged : {false, true}) {
                        if (number-- != 0) continue;
                        m_command = &command;
                        m_event = &event;
                        m_moment = moment;
                        m_isChanged = isChanged;
                        m_name = std::string(command.name) + ", " + event.name + " " +
                                 kMoments[static_cast<int>(moment)] + (isChanged ? ", changed" : "");
                        return true;
                    }
                }
            }
        }
        return false;
    }
    // The tables have no known size inside the class, so the counts are defined below them.
    static std::size_t GetCommandCount();
    static std::size_t GetEventCount();

    // Must differ from the contrast that the samples start with, or lost corrections would go
    // unnoticed.
    static constexpr int kContrast = 31;

    User* m_user = nullptr;
    const Command* m_command = nullptr;
    const Event* m_event = nullptr;
    Moment m_moment = Moment::kBefore;
    bool m_isChanged = false;
    std::string m_name;
    bool m_isTouched = false;
    Pictures m_before;
    std::string m_shown;
    // Those that the user saw when the command was given.
    std::set<std::string> m_meant;
    // From the date of a picture to the name of the file saved from it.
    std::map<std::string, std::string> m_saved;
    // Messages of the program during the case, and "Tasks" for a visible failure. Anything in here
    // excuses a command that was not done.
    std::vector<std::string> m_told;
    std::ptrdiff_t m_formerFailures = 0;
    std::optional<FullDisk> m_fullDisk;
};

// The position in this table enters into the number of a case, so a new row in the middle shifts
// the numbers after it. Marked as destroying are the rows after which the picture of b.qvx exists
// nowhere.
const SharedFiles::Event SharedFiles::kEvents[] = {
    {"nothing happens", &SharedFiles::DoNothing},
    {"deleted", &SharedFiles::Delete, true},
    {"renamed", &SharedFiles::Rename},
    {"moved away", &SharedFiles::MoveAway},
    {"replaced", &SharedFiles::Replace, true},
    {"overwritten", &SharedFiles::Overwrite, true},
    {"swapped", &SharedFiles::Swap},
    {"renumbered", &SharedFiles::Renumber},
    {"stick exchanged", &SharedFiles::ExchangeStick},
    {"folder exchanged", &SharedFiles::ExchangeFolder},
    {"stick pulled", &SharedFiles::PullStick},
    {"protected", &SharedFiles::Protect},
    {"folder protected", &SharedFiles::ProtectFolder},
    {"disk full", &SharedFiles::FillDisk},
    {"another one added", &SharedFiles::AddPicture},
};

// The two flags at the end are isForShown and asks. Left out, they mean the selected thumbnails
// and a command that asks.
const SharedFiles::Command SharedFiles::kCommands[] = {
    {"approve", &SharedFiles::Approve, &SharedFiles::IsApproved, false, false},
    {"recycle", &SharedFiles::Recycle, &SharedFiles::IsInTrash},
    {"delete for good", &SharedFiles::DeleteForGood, &SharedFiles::IsGone},
    {"modify texts", &SharedFiles::ModifyTexts, &SharedFiles::HasText},
    {"modify names", &SharedFiles::ModifyNames, &SharedFiles::HasName},
    {"modify settings", &SharedFiles::ModifySettings, &SharedFiles::HasSetting},
    {"process", &SharedFiles::Process, &SharedFiles::IsAnything, false, false},
    {"save", &SharedFiles::SaveNormal, &SharedFiles::IsSaved},
    {"save previews", &SharedFiles::SavePreview, &SharedFiles::IsSaved},
    {"save DNG", &SharedFiles::SaveDng, &SharedFiles::IsSaved},
    {"rename in properties", &SharedFiles::RenameInProperties, &SharedFiles::HasName},
    {"describe in properties", &SharedFiles::DescribeInProperties, &SharedFiles::HasText},
    {"delete the shown one", &SharedFiles::DeleteShown, &SharedFiles::IsInTrash, true},
    {"approve the shown one", &SharedFiles::ApproveShown, &SharedFiles::IsApproved, true, false},
    {"save the shown one", &SharedFiles::SaveShown, &SharedFiles::IsSaved, true, false},
    {"look at another one", &SharedFiles::LookOn, &SharedFiles::IsAnything, true, false},
};

std::size_t SharedFiles::GetCommandCount() {
    return std::size(kCommands);
}
std::size_t SharedFiles::GetEventCount() {
    return std::size(kEvents);
}

// Where a person could do nothing more, the program starts anew.
TEST_F(SharedFiles, OnlyWhatWasMeantChangesWhateverOthersDo) {
    // Each run takes every STEP-th case, starting at SEED % STEP. With 30 and a seed of 0 these
    // are 0, 30, 60 and so on; the seeds 0 to 29 together cover all cases. STEP must not be 0.
    const int step = GetSetting("STEP", 30);
    // An empty text is found in every name, so without ONLY no case is left out.
    const std::string only = std::getenv("ONLY") ? std::getenv("ONLY") : "";
    // The number of the next case is kept in a file, so that it outlasts a run of the program.
    std::ofstream(HostInHome("next")) << GetSetting("SEED", 0) % step;
    const auto readNext = [this] {
        int next = 0;
        std::ifstream(HostInHome("next")) >> next;
        return next;
    };
    while (Choose(readNext())) {
        Run([&](User& user) {
            m_user = &user;
            // Static, so made once and kept for later runs. It therefore captures the fixture and
            // none of the variables around it.
            static const MessageBoxAnswers answers([this](const MessageBoxRequest& request) {
                std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
                // Part of the command, not a complaint.
                const bool isQuestion = request.text.Find("permanently delete") >= 0;
                if (!isQuestion) m_told.push_back(request.text.String());
                // The mask removes the icon and other flags, leaving the kind of buttons.
                if ((request.type & MB_TYPEMASK) != MB_YESNO) return int(IDOK);
                // Yes to another try could go on forever while the disk is full or the file
                // protected.
                return request.text.Find("try again") >= 0 ? int(IDNO) : int(IDYES);
            });
            static const FileDialogAnswers files([this](const CFileDialog& dialog) {
                // A file dialog is a question as well. Both late moments may happen here, unless
                // Touch has already run in this case.
                if (m_moment >= Moment::kWhileAsked) Touch();
                // Both answers lie in "saved", the one folder where ReadSavedFiles looks.
                return std::vector{dialog.m_chooseFolder ? InHome("saved") : InHome("saved/shown.tif")};
            });
            fs::create_directory(HostInHome("rest"));
            // A picture outside the folders that MakeWorld clears, for Leave to show between the
            // cases.
            if (!fs::exists(HostInHome("rest/rest.qvx")))
                fs::copy_file(GetSample(59), HostInHome("rest/rest.qvx"));
            for (int number = readNext(); Choose(number); number += step) {
                // Written before the case is performed: if the program ends in the middle of it,
                // the next run goes on with the following case instead of repeating this one.
                std::ofstream(HostInHome("next")) << number + step;
                if (m_name.find(only) == m_name.npos) continue;
                Perform(number);
            }
        });
    }
}

}  // namespace
