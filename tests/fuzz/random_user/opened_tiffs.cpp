// A user who corrects opened TIFF files, while other programs delete, rename and replace them: before the
// command, at the same moment, or while the file dialog is open. Goes through all combinations. What is saved
// is the picture on the screen, and no other file changes. See `run` in this folder.
#include <sys/stat.h>

#include <chrono>
#include <map>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "engine/imagemodel/image_description.h"
#include "platform/image/raster_image.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "tests/support/full_disk.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;

// Choose casts 0 to 2 to these values and kMoments is indexed by them, so the order must match.
enum class Moment { kBefore, kAtOnce, kWhileAsked };
constexpr const char* kMoments[] = {"before", "at once", "while asked"};

// Runs numbered cases. Choose unpacks a number into command, event, moment and whether the picture
// is changed first; Work builds the folders, opens t.tif, lets the event happen at its moment and
// gives the command; Check then compares the pictures on disk with those from before the command.
class OpenedTiffs : public Studio {
protected:
    struct Event {
        const char* name;
        void (OpenedTiffs::*act)();
        // Set where the event itself leaves no file with the picture of t.tif, so that Check
        // doesn't report that one as lost.
        bool destroysPicture = false;
    };
    enum class Command { kSaveCopy, kSaveOverItself, kOpenOther };
    static constexpr const char* kCommands[] = {"save a copy", "save over itself", "open another one"};
    static const std::vector<Event> kEvents;

    fs::path Work(const std::string& name) const { return HostInHome("work/" + name); }
    void DoNothing() {}
    void Delete() { fs::remove(Work("t.tif")); }
    void Rename() { fs::rename(Work("t.tif"), Work("z.tif")); }
    // The name t.tif passes to another file in one step, while Overwrite puts other contents under
    // the name by copying.
    void Replace() { fs::rename(Work("x.tif"), Work("t.tif")); }
    void Overwrite() {
        fs::copy_file(Work("x.tif"), Work("t.tif"), fs::copy_options::overwrite_existing);
        fs::remove(Work("x.tif"));
    }
    // The order matters, as `work` has to give up its name before `next` can take it. Afterwards
    // work/t.tif has level 200, and the opened picture of level 100 lies in `former`.
    void ExchangeFolder() {
        fs::rename(HostInHome("work"), HostInHome("former"));
        fs::rename(HostInHome("next"), HostInHome("work"));
    }
    // Only the file loses its write permission. The folder keeps its own, so the name can still be
    // given to another file.
    void Protect() { chmod(Work("t.tif").c_str(), 0444); }
    void FillDisk() { m_fullDisk.emplace(1000); }

    // Acts once in each case, even if the file dialog is answered several times; Work clears the
    // flag.
    void Touch() {
        if (!std::exchange(m_isTouched, true)) (this->*m_event->act)();
    }
    void LetNoticesCome() {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(700);
        // The condition looks at nothing but the clock, so the wait lasts its 700 ms even when
        // nothing comes.
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() >= end; });
        WaitForPicture(*m_user);
    }

    // ---- Pictures of one grey level, by which they are known

    static constexpr int kWidth = 120, kHeight = 80;
    // Builds the smallest layout by hand: 8 bytes of header, then a directory of 2 + 9 * 12 + 4 =
    // 114 bytes, which ends at 122. Zeros fill up to 126, where tag 273 says that the pixels
    // begin.
    static void WriteTiff(const fs::path& path, int level) {
        std::string bytes("II*\0\x08\0\0\0", 8);
        // Lowest byte first, as the "II" of the header announces. That also lets a short be
        // written as four bytes: its value lands in the first two, provided it stays below 65536.
        const auto add = [&bytes](std::uint32_t value, int count) {
            for (int byte = 0; byte < count; ++byte)
                bytes += static_cast<char>(value >> 8 * byte);
        };
        constexpr int tags = 9, shorts = 3;
        // TIFF wants the tags in ascending order.
        const std::pair<int, std::uint32_t> entries[tags] = {
            {256, kWidth},  {257, kHeight},         {258, 8}, {259, 1}, {262, 1}, {273, 126}, {277, 1},
            {278, kHeight}, {279, kWidth * kHeight}};
        add(tags, 2);
        for (const auto& [tag, value] : entries)
            add(tag, 2), add(shorts, 2), add(1, 4), add(value, 4);
        add(0, 4);
        bytes.resize(126);
        bytes.append(std::size_t(kWidth) * kHeight, static_cast<char>(level));
        std::ofstream(path, std::ios::binary) << bytes;
    }
    struct Picture {
        int level = 0;
        bool isTurned = false;
        bool operator==(const Picture&) const = default;
    };
    // Without an entry where there is no whole picture.
    std::map<std::string, Picture> ReadPictures() const {
        std::map<std::string, Picture> pictures;
        for (const char* folder : {"work", "next", "former"}) {
            // `former` exists only after ExchangeFolder, and directory_iterator throws for a
            // folder that isn't there.
            if (!fs::exists(HostInHome(folder))) continue;
            for (const fs::directory_entry& entry : fs::directory_iterator(HostInHome(folder))) {
                CRasterImage image;
                if (!image.Load(ProgramPath(entry.path().string()))) continue;
                const ImagePixels& pixels = image.GetPixels();
                const int level = pixels.samples[pixels.samples.size() / 2];
                // Rounds to the nearest multiple of 20, so 90 to 109 all count as 100. The levels
                // that Work writes are multiples of 20 and differ from each other, which lets a
                // level tell the file it came from.
                pictures[std::string(folder) + '/' + entry.path().filename().string()] = {
                    (level + 10) / 20 * 20, pixels.width < pixels.height};
            }
        }
        return pictures;
    }
    Picture GetShown() {
        if (!View().HasImage()) return {};
        const CRect image = View().GetImageRect();
        const int level = GetRValue(m_user->GetPixel(View(), {image.Width() / 2, image.Height() / 2}));
        // A rotation of 90 or 270 counts as turned and 180 doesn't, which agrees with the
        // comparison of width and height in ReadPictures.
        return {(level + 10) / 20 * 20, GetImageDescription()->GetRotation() % 180 != 0};
    }

    void Open(const char* name) {
        m_user->Do([&] { Form().OpenTiff(MakeFileSpec(InHome("work") + "\\" + name)); });
        WaitForPicture(*m_user);
    }
    void Work(int number) {
        const std::string name = std::string(kCommands[static_cast<int>(m_command)]) + ", " + m_event->name +
                                 ' ' + kMoments[static_cast<int>(m_moment)] +
                                 (m_isChanged ? ", changed" : "");
        std::fprintf(stderr, "%d: %s\n", number, name.c_str());
        // Also clears what an earlier ExchangeFolder left; its rename would fail on a `former`
        // that still holds files.
        for (const char* folder : {"work", "next", "former"})
            fs::remove_all(HostInHome(folder));
        fs::create_directory(HostInHome("work"));
        fs::create_directory(HostInHome("next"));
        WriteTiff(Work("t.tif"), 100);
        WriteTiff(Work("x.tif"), 160);
        WriteTiff(Work("o.tif"), 60);
        WriteTiff(HostInHome("next/t.tif"), 200);
        WriteTiff(HostInHome("next/o.tif"), 220);
        m_isTouched = m_wasAsked = false;
        Open("t.tif");
        if (m_isChanged) Press(*m_user, kRotateClockwise);
        // Boxes that came up while opening or turning must not count as an answer to the command.
        m_told.clear();
        if (m_moment == Moment::kBefore) {
            m_user->Do([this] { Touch(); });
            LetNoticesCome();
        }
        // Taken after an event of kBefore but ahead of the other two moments. What the screen
        // shows now is what has to be saved, even if the program has already reacted to the event.
        const Picture shown = GetShown();
        const std::map<std::string, Picture> before = ReadPictures();
        m_user->Do([&] {
            // The event comes first within the same call. OpenTiff then runs directly, whereas
            // saving is only posted and is handled once this call has returned.
            if (m_moment == Moment::kAtOnce) Touch();
            if (m_command == Command::kOpenOther)
                Form().OpenTiff(MakeFileSpec(InHome("work") + "\\o.tif"));
            else
                Form().PostMessage(WM_COMMAND, kSaveButton);
        });
        WaitForPicture(*m_user);
        // A task still open could be writing the file that Check is about to read.
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        m_fullDisk.reset();
        Check(shown, before);
        Open("o.tif");
    }

    static void Complain(const std::string& text) {
        std::fprintf(stderr, "   %s\n", text.c_str());
        ADD_FAILURE() << text;
    }
    // Complains of four things: an unsaved picture without any message box, a copy with the wrong
    // picture, a picture that vanished, and a turn given up without a message box.
    void Check(const Picture& shown, const std::map<std::string, Picture>& before) {
        const std::map<std::string, Picture> after = ReadPictures();
        const std::string target = m_command == Command::kSaveCopy ? "work/copy.tif" : "work/t.tif";
        const bool saves = m_command != Command::kOpenOther;
        const auto saved = after.find(target);
        const bool isSaved = saved != after.end() && saved->second == shown;
        // A command that never got as far as the file dialog is not held against the program.
        if (m_wasAsked && !isSaved && m_told.empty()) Complain("Broken: not saved, untold");
        if (m_command == Command::kSaveCopy && saved != after.end() && !isSaved)
            Complain("Broken: saved another picture, " + std::to_string(saved->second.level));
        for (const auto& [path, picture] : before) {
            // Searched by content in all three folders, because renaming a file or exchanging the
            // folder moves a picture without losing it.
            const bool isThere =
                std::ranges::any_of(after, [&](const auto& now) { return now.second == picture; });
            // Saving a turned picture over itself leaves {100, true} where {100, false} was, and
            // that is no loss.
            const bool isReplaced = saves && target == "work/t.tif" && picture.level == 100;
            if (!isThere && !isReplaced && !(m_event->destroysPicture && picture.level == 100))
                Complain("Lost: " + path);
        }
        if (!saves && m_isChanged && shown.isTurned && m_told.empty()) Complain("Lost: changes");
    }

    // Reads the number as digits of mixed base, 2 * 3 * 3 * 8 = 144 cases in all. Number 77 is
    // odd, hence changed; 77 / 2 % 3 = 2 is kWhileAsked; 77 / 6 = 12 gives event 12 % 8 = 4,
    // "overwritten", and command 12 / 8 = 1, kSaveOverItself.
    bool Choose(int number) {
        const int events = static_cast<int>(kEvents.size());
        if (number >= 2 * 3 * 3 * events) return false;
        m_isChanged = number % 2;
        m_moment = static_cast<Moment>(number / 2 % 3);
        m_event = &kEvents[number / 6 % events];
        m_command = static_cast<Command>(number / 6 / events);
        return true;
    }

    // Belongs to the current Run, which sets it before anything else here uses it.
    User* m_user = nullptr;
    const Event* m_event = nullptr;
    Moment m_moment = Moment::kBefore;
    Command m_command = Command::kSaveCopy;
    bool m_isChanged = false;
    bool m_isTouched = false;
    // For the name of a file. While a picture is being shown anew, commands are refused.
    bool m_wasAsked = false;
    // Texts of the message boxes since the picture was opened; Check only asks whether there are
    // any.
    std::vector<std::string> m_told;
    std::optional<FullDisk> m_fullDisk;
};

// The position of an entry is part of the case number, so inserting one renumbers the cases behind
// it.
const std::vector<OpenedTiffs::Event> OpenedTiffs::kEvents = {
    {"nothing happens", &OpenedTiffs::DoNothing},
    {"deleted", &OpenedTiffs::Delete, true},
    {"renamed", &OpenedTiffs::Rename},
    {"replaced", &OpenedTiffs::Replace, true},
    {"overwritten", &OpenedTiffs::Overwrite, true},
    {"folder exchanged", &OpenedTiffs::ExchangeFolder},
    {"protected", &OpenedTiffs::Protect},
    {"disk full", &OpenedTiffs::FillDisk},
};

TEST_F(OpenedTiffs, AreSavedAsTheyAreShownWhateverOthersDo) {
    // The number is kept in a file, which each Run reads to learn where to begin.
    std::ofstream(HostInHome("next case")) << 0;
    const auto readNext = [this] {
        int next = 0;
        std::ifstream(HostInHome("next case")) >> next;
        return next;
    };
    while (Choose(readNext())) {
        Run([&](User& user) {
            m_user = &user;
            // Made on the first pass only, as it is static, and kept for later Runs in the same
            // process. It reaches the current case through `this`.
            static const MessageBoxAnswers answers([this](const MessageBoxRequest& request) {
                std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
                m_told.push_back(request.text.String());
                // Questions are answered with yes, so that a save over an existing file goes
                // ahead.
                return int((request.type & MB_TYPEMASK) == MB_YESNO ? IDYES : IDOK);
            });
            static const FileDialogAnswers files([this](const CFileDialog&) {
                m_wasAsked = true;
                // The dialog has been asked for but has not answered yet, which is the moment
                // kWhileAsked means.
                if (m_moment == Moment::kWhileAsked) Touch();
                // Must name the same file as `target` in Check.
                return std::vector{InHome(m_command == Command::kSaveCopy ? "work/copy.tif" : "work/t.tif")};
            });
            for (int number = readNext(); Choose(number); ++number) {
                // Written before the case runs: if a Run ends in the middle of it, the next one
                // goes on with the following case instead of repeating this one.
                std::ofstream(HostInHome("next case")) << number + 1;
                Work(number);
            }
        });
    }
}

}  // namespace
