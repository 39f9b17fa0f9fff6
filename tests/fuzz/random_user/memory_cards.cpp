// A user who loads and deletes the pictures of memory cards, while cards are exchanged, pulled and changed:
// before the command, at the same moment, or while it asks its question. Goes through all combinations. Only
// the pictures that the user saw are loaded or deleted, and none is lost. See `run` in this folder.
#include <chrono>
#include <map>
#include <set>

#include "Win/Source/browser/viewer/viewer_codes.h"
#include "platform/base/volume.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "tests/journeys/export/export_studio.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/full_disk.h"

namespace {

namespace fs = std::filesystem;

// Choose casts a number from 0 to 3 to this type, and Work uses the value as an index into
// kMoments, so both lists must keep the same order and length.
enum class Moment { kBefore, kAtOnce, kWhileAsked, kWithTheAnswer };
constexpr const char* kMoments[] = {"before", "at once", "while asked", "with the answer"};

// Choose turns a case number into a command, an event and a moment; Work then builds the folders,
// lets Perform act as the user and calls Check. Check weighs the files on disk against m_meant,
// noted before the button is pressed, and m_told, filled by the message boxes.
class MemoryCards : public ExportStudio {
protected:
    struct Event {
        const char* name;
        void (MemoryCards::*act)();
    };
    struct Command {
        const char* name;
        // Of the transfer; empty for none.
        const char* scope;
        bool deletes;
        bool searches = false;
    };
    static const std::vector<Event> kEvents;
    static const std::vector<Command> kCommands;

    // ---- What happens to the cards

    void DoNothing() {}
    // The card moves to `former`, still under the home folder, so Check finds its pictures there.
    // The new card has the same file names, L1 to L3, but minutes 21 to 23 instead of 11 to 13, so
    // a name alone can't tell the two apart.
    void Exchange() {
        fs::rename(HostInHome("card"), HostInHome("former"));
        fs::rename(HostInHome("next"), HostInHome("card"));
    }
    void ExchangeInSight() {
        RaiseMediaNotice(SHCNE_MEDIAREMOVED, m_root);
        Exchange();
        RaiseMediaNotice(SHCNE_MEDIAINSERTED, m_root);
    }
    void Pull() { fs::rename(HostInHome("card"), HostInHome("former")); }
    // The picture of minute 11 leaves the card but stays on disk as former.DNG, so Check doesn't
    // take this event for a deletion by the program.
    void DeleteOne() { fs::rename(HostInHome("card/L1.DNG"), HostInHome("former.DNG")); }
    // L1 has to make room first, since a rename onto an existing file replaces it and picture 11
    // would be gone. Afterwards L4 holds 11, L2 still 12 and L1 holds 13.
    void Renumber() {
        fs::rename(HostInHome("card/L1.DNG"), HostInHome("card/L4.DNG"));
        fs::rename(HostInHome("card/L3.DNG"), HostInHome("card/L1.DNG"));
    }
    void FillDisk() { m_fullDisk.emplace(1000); }

    // ---- What the user does

    static CIconWindow& Import() { return *GetApp()->GetImportWindow(); }
    static CThumbnailHandlerPC& Card() { return *Import().GetThumbnailHandler(); }

    // The flag lets the event happen once in a case, and Work clears it. With the two later
    // moments it doesn't happen at all if no question appears.
    void Touch() {
        if (!std::exchange(m_isTouched, true)) (this->*m_event->act)();
    }
    void LetNoticesCome() {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(600);
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() >= end; });
        m_user->WaitUntilIdle();
    }
    // Keeps minutes and not names, which both cards share. For a delete the scope is empty, so the
    // selection counts: with L1 and L2 of the first card selected, m_meant becomes {11, 12}.
    void NoteMeant() {
        m_meant.clear();
        const bool meansAll = std::string(m_command->scope) == "All";
        for (std::int32_t index = 0; index < Card().GetImageCount(); ++index)
            if (meansAll || Card().IsSelected(index))
                m_meant.insert(Card().GetImage(index)->GetCaptureDate().GetMinute());
    }
    void Perform() {
        if (m_moment == Moment::kBefore) {
            m_user->Do([this] { Touch(); });
            LetNoticesCome();
        }
        const bool loads = *m_command->scope;
        const UINT button = loads ? Viewer::kSaveOrLoadButton : Viewer::kDeleteButton;
        // Without a visible window or an enabled button the user can't act. m_meant then stays
        // empty, and Check takes the loading or deletion of a picture as an error.
        if (!Import().IsWindowVisible() || !Import().GetDlgItem(button)->IsWindowEnabled()) return;
        NoteMeant();
        // An event at this moment can't change m_meant, which is already noted. The command is
        // posted, not sent, so the lambda returns without waiting for its handler.
        m_user->Do([&] {
            if (m_moment == Moment::kAtOnce) Touch();
            Import().PostMessage(WM_COMMAND, button);
        });
        m_user->WaitUntilIdle();
        CWnd* question = nullptr;
        for (CWnd* window : CWnd::GetTopLevelWindows()) {
            const std::string title = window->GetWindowText().String();
            if (window->IsWindowVisible() && (title == "Load Images" || title == "Delete Files"))
                question = window;
        }
        if (!question) return;
        if (loads) m_user->Select(m_user->Control(*question, 1851), m_command->scope);
        if (loads && m_command->deletes) m_user->Click(m_user->Control(*question, 1852));
        if (m_moment == Moment::kWhileAsked) {
            m_user->Do([this] { Touch(); });
            LetNoticesCome();
        }
        m_user->Do([&] {
            if (m_moment == Moment::kWithTheAnswer) Touch();
            question->PostMessage(WM_COMMAND, IDOK);
        });
        WaitForTasks(*m_user);
    }

    // ---- The world. A picture is known by the minute at which it was taken.

    static void WritePicture(const fs::path& path, int minute) {
        const std::vector<std::uint8_t> sample = MakeEditionRawFile(8, 4);
        std::string bytes(sample.begin(), sample.end());
        const std::string time = "2005:11:30 14:";
        bytes.replace(bytes.find(time) + time.size(), 2, std::to_string(minute));
        std::ofstream(path, std::ios::binary) << bytes;
        fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::minutes(100 - minute));
    }
    void MakeWorld() {
        // Clears what the last case left. `former` is removed but not made again, because Exchange
        // and Pull need that name free for their rename.
        for (const char* folder : {"card", "next", "former", "shoot"})
            fs::remove_all(HostInHome(folder));
        fs::remove(HostInHome("former.DNG"));
        for (const char* folder : {"card", "next", "shoot"})
            fs::create_directory(HostInHome(folder));
        for (int number = 1; number <= 3; ++number) {
            const std::string name = "/L" + std::to_string(number) + ".DNG";
            WritePicture(HostInHome("card" + name), 10 + number);
            WritePicture(HostInHome("next" + name), 20 + number);
        }
    }
    // Searches the whole home folder, so a picture counts wherever an event has moved it, and
    // copies count once.
    std::set<int> ReadPictures(const std::string& type) const {
        std::set<int> pictures;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(HostInHome("")))
            if (entry.path().extension() == type && entry.is_regular_file())
                pictures.insert(ReadMinute(entry.path()));
        return pictures;
    }
    static int ReadMinute(const fs::path& path) {
        const CFileSpec file = MakeFileSpec(ProgramPath(path.string()));
        if (path.extension() == ".qvx") return CRawImageFile(file).GetCaptureDate().GetMinute();
        const std::string bytes = ReadFile(path);
        const std::size_t start = bytes.find("2005:11:30 14:");
        // The text sought is 14 characters long, so the two digits behind it are the minute, the
        // same ones that WritePicture sets. A file without it gives -1.
        return start == bytes.npos ? -1 : std::stoi(bytes.substr(start + 14, 2));
    }

    static void Complain(const std::string& text) {
        std::fprintf(stderr, "   %s\n", text.c_str());
        ADD_FAILURE() << text;
    }
    void Check() {
        const std::set<int> loaded = ReadPictures(".qvx"), onCards = ReadPictures(".DNG");
        const bool loads = *m_command->scope;
        for (const int card : {10, 20}) {
            for (int picture = card + 1; picture <= card + 3; ++picture) {
                const std::string name = std::to_string(picture);
                const bool isMeant = m_meant.contains(picture);
                const bool isLoaded = loaded.contains(picture);
                const bool isOnCard = onCards.contains(picture);
                if (isLoaded && !isMeant) Complain("Broken: loaded another picture: " + name);
                // A picture may be in neither place only after a plain delete of one that was
                // meant.
                if (!isOnCard && !isLoaded && (loads || !isMeant)) Complain("Lost: " + name);
                if (!isOnCard && !(m_command->deletes && isMeant)) Complain("Broken: deleted " + name);
                // A command that loads and deletes needs both: 11 loaded and gone from the card is
                // done, while 12 loaded but still on the card is not. One message in m_told then
                // excuses it, whichever picture that is about.
                const bool isDone = (!loads || isLoaded) && (!m_command->deletes || !isOnCard);
                if (isMeant && !isDone && m_told.empty()) Complain("Broken: not done, untold: " + name);
            }
        }
        if (loaded.contains(-1) || loaded.contains(0)) Complain("Broken: a file without a picture");
        if (m_event->act == &MemoryCards::DoNothing && !m_told.empty())
            Complain("Broken: complains about nothing");
    }

    void Work(int number) {
        std::fprintf(stderr, "%d: %s, %s %s\n", number, m_command->name, m_event->name,
                     kMoments[static_cast<int>(m_moment)]);
        MakeWorld();
        m_isTouched = false;
        m_meant.clear();
        const CFileSpec folder = MakeFileSpec(InHome("shoot") + "\\");
        m_user->Do([&] { Folder().ShowFolder(folder); });
        WaitForTasks(*m_user);
        // MakeWorld replaces the card without raising a notice, so a removal and an insertion are
        // announced to have the program read it anew.
        m_user->Do([this] {
            RaiseMediaNotice(SHCNE_MEDIAREMOVED, m_root);
            RaiseMediaNotice(SHCNE_MEDIAINSERTED, m_root);
        });
        // An old list with the same three names would meet the next condition at once, so the
        // notices get their time first.
        LetNoticesCome();
        m_user->WaitUntil([] {
            return Import().IsWindowVisible() && List(Card()) == Names{"L1.DNG", "L2.DNG", "L3.DNG"};
        });
        WaitForTasks(*m_user);
        const auto search = [this](const char* text) {
            m_user->Enter(m_user->Control(Import(), 1014), text);
            m_user->WaitUntilIdle();
        };
        if (m_command->searches) search("L1");
        m_user->Do([] { SelectOnly(Card(), {"L1.DNG", "L2.DNG"}); });
        m_told.clear();
        Perform();
        WaitForTasks(*m_user);
        m_fullDisk.reset();
        if (m_command->searches) search("");
        Check();
    }
    // Takes the number apart: the remainder by 4 is the moment, the quotient's remainder by 7 the
    // event, and the rest the command. 37 gives moment 1, event 2 (37 / 4 = 9, 9 % 7 = 2) and
    // command 1: load all, card exchanged in sight, at once. From 4 * 7 * 6 = 168 on it returns
    // false, which ends both loops of the test.
    bool Choose(int number) {
        constexpr int moments = 4;
        const int events = static_cast<int>(kEvents.size());
        if (number >= moments * events * std::ssize(kCommands)) return false;
        m_moment = static_cast<Moment>(number % moments);
        m_event = &kEvents[number / moments % events];
        m_command = &kCommands[number / moments / events];
        return true;
    }

    const CString m_root = InHome("card") + "\\";
    User* m_user = nullptr;
    const Command* m_command = nullptr;
    const Event* m_event = nullptr;
    Moment m_moment = Moment::kBefore;
    bool m_isTouched = false;
    std::set<int> m_meant;
    std::vector<std::string> m_told;
    std::optional<FullDisk> m_fullDisk;
};

const std::vector<MemoryCards::Event> MemoryCards::kEvents = {
    {"nothing happens", &MemoryCards::DoNothing},
    {"card exchanged", &MemoryCards::Exchange},
    {"card exchanged in sight", &MemoryCards::ExchangeInSight},
    {"card pulled", &MemoryCards::Pull},
    {"picture deleted", &MemoryCards::DeleteOne},
    {"renumbered", &MemoryCards::Renumber},
    {"disk full", &MemoryCards::FillDisk},
};
const std::vector<MemoryCards::Command> MemoryCards::kCommands = {
    {"load the selected", "Selection Only", false}, {"load all", "All", false},
    {"load and delete", "Selection Only", true},    {"load and delete all", "All", true},
    {"load what is found", "All", true, true},      {"delete", "", true},
};

TEST_F(MemoryCards, OnlyWhatWasSeenIsLoadedAndDeleted) {
    fs::create_directory(HostInHome("card"));
    std::ofstream(HostInHome("next case")) << 0;
    const auto readNext = [this] {
        int next = 0;
        std::ifstream(HostInHome("next case")) >> next;
        return next;
    };
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    while (Choose(readNext())) {
        Run([&](User& user) {
            m_user = &user;
            static const MessageBoxAnswers answers([this](const MessageBoxRequest& request) {
                std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
                // The question before a permanent deletion is expected, so it's no message about a
                // failure and stays out of m_told.
                if (request.text.Find("permanently delete") < 0) m_told.push_back(request.text.String());
                return int((request.type & MB_TYPEMASK) == MB_YESNO ? IDYES : IDOK);
            });
            static const SimulatedVolume card(InHome("card"), DRIVE_REMOVABLE);
            user.WaitUntil([] { return Form().IsCameraInUse() && GetApp()->GetImportWindow(); });
            user.WaitUntilIdle();
            for (int number = readNext(); Choose(number); ++number) {
                // Written before the work, so a case that breaks off the run is skipped when the
                // outer loop starts the next one, instead of being repeated for ever.
                std::ofstream(HostInHome("next case")) << number + 1;
                Work(number);
            }
        });
    }
}

}  // namespace
