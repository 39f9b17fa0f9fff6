// A seeded user who types numbers for a picture while others arrive. What is typed counts whole or not at
// all, for the picture that was shown or for the one that came meanwhile, and the field shows what counts.
// See `run` in this folder.
#include <chrono>
#include <cmath>
#include <filesystem>
#include <map>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/output/edit_up_down_arrow.h"
#include "Win/Source/shell/busy.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/user_beside_work.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "tests/fuzz/random_user/picture_user.h"

namespace {

namespace fs = std::filesystem;

constexpr int kRounds = 40;
// Has to match the entries in `Read` and the highest `number` in `kFields` plus one. An
// initializer with too few entries would still compile and leave zeros at the end.
constexpr int kNumberCount = 7;
using Numbers = std::array<double, kNumberCount>;

// One field that the user can type into. `number` is the index into `Numbers`, so it depends on
// the order in `Read`. Width and height have 0, as does zoom, because typing a size changes the
// zoom.
struct Field {
    const char* name;
    // Null for the form.
    const char* window;
    UINT id;
    // The number that the image keeps, which width and height share.
    int number;
};
constexpr Field kFields[] = {
    {"width", nullptr, FormItem::kWidth, 0},     {"height", nullptr, FormItem::kHeight, 0},
    {"zoom", nullptr, FormItem::kZoom, 0},       {"resolution", nullptr, FormItem::kResolution, 1},
    {"contrast", "Gradations", 1005, 2},         {"brightness", "Gradations", 1006, 3},
    {"saturation", "Color Correction", 1059, 4}, {"red", "Color Correction", 1048, 5},
    {"sharpening", "Texture", 1063, 6}};

// The order carries meaning. Events up to `kOtherProgram` can come between two letters, while
// those after it are the user's own commands and come only after the whole text. A new event
// belongs on the right side of that border and at the same place in `kEvents`.
enum Event {
    kNothing,
    kShot,
    kThreeShots,
    kCable,
    kIsoAtBack,
    kOtherProgram,
    kOlderPicture,
    kOtherWindow,
    kMenuCommand,
    kEventCount
};
constexpr const char* kEvents[] = {
    "nothing",         "a shot",        "three shots",    "a pulled cable", "another ISO at the back",
    "another program", "older picture", "another window", "a menu command"};

Numbers Read(const CImageDescription& description, const CImageCorrection& correction) {
    return {description.GetZoom(),
            1.0 * description.GetResolution(),
            1.0 * correction.GetContrast(),
            1.0 * correction.GetBrightness(),
            1.0 * correction.GetSaturation(),
            1.0 * correction.GetColorCorr(0),
            1.0 * correction.GetUSMAmount()};
}

// The tolerance grows with `one`: at 55 it is 0.475, at 311 it is 1.755. That absorbs rounding but
// still tells a half-typed 5 or 31 from the whole number.
bool IsSame(double one, double other) {
    return std::abs(one - other) < 0.2 + 0.005 * std::abs(one);
}

class RandomNumbers : public PictureUser {
protected:
    void Work(User& user);

    // The parity of the seed picks the back, so a run with one seed covers one kind only: seed 7
    // takes the edition back, seed 8 the bank back.
    const bool m_isEditionBack = GetSeed() % 2 == 1;
    CSimulatedBack* m_back = nullptr;

private:
    std::string HostOf(const std::string& file) const { return HostInHome("Pictures/Scratchpad/" + file); }
    std::vector<std::string> ListFiles() const {
        std::vector<std::string> files;
        // An empty file doesn't count as a picture yet, so `WaitForAll` goes on waiting for it.
        for (const auto& entry : fs::directory_iterator(HostOf("")))
            if (entry.path().extension() == ".qvx" && fs::file_size(entry.path()) > 0)
                files.push_back(entry.path().filename());
        std::ranges::sort(files);
        return files;
    }
    static std::string GetShown() { return Flow().GetCurrentImageSpec().GetName(); }
    std::map<std::string, Numbers> ReadAll() const {
        std::map<std::string, Numbers> all;
        for (const std::string& file : ListFiles()) {
            CRawImageFile image(MakeFileSpec(InHome("Pictures") + "\\Scratchpad\\" + file.c_str()));
            const CImageSetting& setting = *image.GetCurrentSetting();
            all[file] = Read(*setting.GetDescription(), *setting.GetCorrection());
        }
        // The picture on screen is read from memory and replaces what its file gave, since a
        // change just typed need not be in the file yet. It also guarantees an entry for
        // `GetShown()`, which the `at` calls in `TypeBesideEvent` rely on.
        all[GetShown()] = Read(*GetImageDescription(), *GetImageCorrection());
        return all;
    }

    void Pause(int milliseconds) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
    }
    // Relies on `m_shots` counting each press of the shutter. The picture is waited for last, once
    // the files are there and the busy lock is free.
    void WaitForAll() {
        m_user->WaitUntil([this] { return std::ssize(ListFiles()) >= m_shots && !CBusyLock::IsBusy(); });
        WaitForPicture(*m_user);
    }
    void Shoot(int shots) {
        for (; shots > 0; --shots) {
            m_back->PressShutter();
            ++m_shots;
        }
        // Another back keeps it until nobody has typed for a while, and then the number counts as it stands.
        if (m_isEditionBack && Roll(2))
            m_user->WaitUntil([this] { return CBusyLock::IsBusy() || std::ssize(ListFiles()) == m_shots; });
    }
    void Happen(Event event) {
        if (event == kShot) Shoot(1);
        // The edition back gets a single shot here, so "three shots" in the log means one for odd
        // seeds.
        if (event == kThreeShots) Shoot(m_isEditionBack ? 1 : 3);
        if (event == kCable) {
            m_back->Unplug();
            // Half of the time the typing goes on only after the form has noticed the loss,
            // otherwise right away, perhaps before it has.
            if (Roll(2)) m_user->WaitUntil([] { return !Form().IsCameraInUse(); });
        }
        if (event == kIsoAtBack) {
            // The cast gives null for the edition back, and then this event does nothing. The bank
            // back gets 50, 100, 200 or 400.
            if (auto* back = dynamic_cast<CSimulatedBankBack*>(m_back)) back->SetIso(50 << Roll(4));
        }
        if (event == kOtherProgram) m_user->VisitOtherProgram();
        if (event == kOlderPicture) m_user->Click(m_user->Control(Form(), FormItem::kPreviousImage));
        if (event == kOtherWindow) m_user->Click(Open("Histogram"), {3, 3});
        if (event == kMenuCommand) Choose("View > Fit to Window");
    }

    // The next number, which none of its beginnings is near.
    std::string MakeText(const Field& field, CWnd& edit) {
        const int roll = Roll(7);
        const double shown = ReadFieldNumber(edit.GetWindowText());
        const double zoom = GetImageDescription()->GetZoom();
        const int percent = 41 + 7 * roll;
        if (field.number == 1) return std::to_string(311 + 17 * roll);
        if (field.number > 1) return std::to_string(23 + 3 * roll);
        if (field.id == FormItem::kZoom) return std::to_string(percent);
        // A size is scaled from the one shown to reach `percent`. With 10.00 shown at zoom 100 and
        // a roll of 2, `percent` is 55 and the text is "5.50".
        return FormatCString("%.2f", shown * percent / zoom).String();
    }
    // Turns the text into the number that the image should keep. For a size this is the zoom:
    // "5.50" typed over 10.00 at zoom 100 means 55. It works from the text, so rounding to two
    // decimals is included. Call it before typing, while the field and the zoom still have their
    // old values.
    double GetMeant(const Field& field, CWnd& edit, const std::string& text) {
        if (field.number != 0 || field.id == FormItem::kZoom) return std::stod(text);
        return std::stod(text) * GetImageDescription()->GetZoom() / ReadFieldNumber(edit.GetWindowText());
    }

    void TypeBesideEvent();

    int m_shots = 0;
};

void RandomNumbers::TypeBesideEvent() {
    const Field& field = Pick(kFields);
    CWnd& window = field.window ? Open(field.window) : Form();
    WaitForAll();
    Pause(Roll(2) ? 800 : 1600);
    CWnd& edit = m_user->Control(window, field.id);
    const std::string shown = GetShown();
    // Taken after the waits, so that any later difference comes from this round.
    const std::map<std::string, Numbers> before = ReadAll();
    const std::string text = MakeText(field, edit);
    const double meant = GetMeant(field, edit, text);
    const auto event = static_cast<Event>(Roll(kEventCount));
    // A person's own commands come after the text.
    const std::size_t place = event <= kOtherProgram ? Roll(static_cast<int>(text.size()) + 1) : text.size();
    const int pause = Roll(3) * 150;
    constexpr int kClearPause = 1000;
    const int lastPause = Roll(3) * kClearPause / 2;
    std::fprintf(stderr, "%d: %s \"%s\", %s after %zu letters, pauses %d %d\n", ++m_steps, field.name,
                 text.c_str(), kEvents[event], place, pause, lastPause);

    m_user->Click(edit);
    // Selects the old content, so that the first letter replaces it. An event at place 0 arrives
    // while it is still selected.
    m_user->Press('A', User::kControl);
    // Runs one step past the last letter, so that an event can also follow the whole text. With
    // "55" and place 1 the order is 5, event, 5; with place 2 it is 5, 5, `lastPause`, event.
    for (std::size_t typed = 0; typed <= text.size(); ++typed) {
        if (typed == text.size() && typed == place) Pause(lastPause);
        if (typed == place) Happen(event);
        if (typed < text.size()) m_user->Type(text.substr(typed, 1));
        Pause(pause);
    }
    if (event <= kOtherProgram && Roll(2)) m_user->Press(VK_TAB);
    // The back has to be connected again before the waits below and the next round, which may need
    // a shot.
    if (event == kCable) {
        m_back->Plug();
        m_user->WaitUntil([] { return Form().IsCameraInUse(); });
    }
    WaitForAll();
    // Work that starts only some time after the last key gets its chance here, and the second wait
    // sees it through.
    Pause(1600);
    WaitForAll();

    const std::map<std::string, Numbers> after = ReadAll();
    const auto describe = [&](const std::string& file) {
        return "Broken: " + file + ", " + field.name + ' ' + text + " beside " + kEvents[event];
    };
    bool counts = false;
    for (const auto& [file, numbers] : after) {
        const bool isNew = !before.contains(file);
        // A new picture has no former numbers of its own. It is compared with the picture shown
        // when typing began, whose settings it is expected to take over.
        const Numbers& former = before.at(isNew ? shown : file);
        for (int number = 0; number < kNumberCount; ++number) {
            // The typed number may turn up only in the picture that was shown or in new ones. In
            // other files, and for the other numbers, a change is a failure, as is a half-typed
            // value anywhere.
            const bool isTyped = number == field.number && (isNew || file == shown);
            const bool isMeant = isTyped && IsSame(numbers[number], meant);
            // Serves only the log line below. It is also set when the picture already had the
            // typed value.
            counts |= isMeant;
            EXPECT_TRUE(isMeant || IsSame(numbers[number], former[number]))
                << describe(file) << ": number " << number << " was " << former[number] << ", is "
                << numbers[number] << ", meant " << meant;
        }
    }
    // What was whole before the event belongs to the picture that was shown. Right after the last key, a shot
    // can't know that.
    if (place == text.size() && (event > kOtherProgram || lastPause == kClearPause)) {
        // Here "not at all" is no longer allowed: the text was complete, and either a command of
        // the user or the full pause of 1000 followed it.
        EXPECT_TRUE(IsSame(after.at(shown)[field.number], meant))
            << describe(shown) << ": has " << after.at(shown)[field.number] << ", meant " << meant;
    }
    std::fprintf(stderr, "   %s\n", counts ? "counts" : "doesn't count");
    const double now = after.at(GetShown())[field.number];
    // Width and height show a size while `now` is a zoom, so they can't be compared. For the
    // others, 0.6 leaves room for a field that rounds to whole numbers.
    if (field.number != 0 || field.id == FormItem::kZoom) {
        EXPECT_NEAR(ReadFieldNumber(edit.GetWindowText()), now, 0.6) << describe(GetShown()) << ": shown";
    }
}

void RandomNumbers::Work(User& user) {
    m_user = &user;
    // Has to come before the first `Shoot`, which may already roll, so that a seed repeats the
    // same choices.
    m_random.seed(GetSeed());
    PrepareBack(user, false);
    Shoot(1);
    WaitForAll();
    // The second shot gives `kOlderPicture` an earlier picture to go to, even in the first round.
    Shoot(1);
    WaitForAll();
    for (int round = 0; round < kRounds; ++round)
        TypeBesideEvent();
}

TEST_F(RandomNumbers, CountWholeOrNotAtAll) {
    // Sets `m_back` before `Work` uses it. The pointer only borrows the device that `Attach`
    // returns by reference.
    Connect([this](SimulatedDevices& devices) {
        const BackSetup setup{.stored = {}};
        if (m_isEditionBack)
            m_back = &devices.Attach<CSimulatedEditionBack>(setup);
        else
            m_back = &devices.Attach<CSimulatedBankBack>(setup);
    });
    Run([&](User& user) { Work(user); });
}

}  // namespace
