// One accident in each journey: the k-th command of a kind fails, comes short, is refused as busy, gets no
// answer, or finds the device unplugged, and sometimes each later one of that kind does, too. Whatever the
// user does then must end well or with a true message, the device must keep its data, and the next picture
// must be as good as ever. See `run` in this folder.
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <set>

#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/service/service_mode.h"
#include "engine/camera/camera.h"
#include "engine/capture/devices/device.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;

// An unset variable gives the default. One that is set but doesn't begin with a number makes stoi
// throw.
int GetSetting(const char* variable, int otherwise) {
    const char* value = std::getenv(variable);
    return value ? std::stoi(value) : otherwise;
}

// What one start of the program has left: lines of a word for their kind and a text.
class Record {
public:
    // The kind includes the digit of the job, as in "1box". A file that isn't there gives an empty
    // record.
    explicit Record(const std::string& path) {
        std::ifstream file(path);
        for (std::string kind, text; file >> kind && std::getline(file >> std::ws, text);)
            m_lines[kind].push_back(text);
    }
    // A kind that was never noted gives an empty list, so callers needn't ask first. The lookup
    // may insert that list, which is why a Record can't be const here.
    const Lines& Get(const std::string& kind) { return m_lines[kind]; }

private:
    std::map<std::string, Lines> m_lines;
};

// As far as two pictures of one scene differ by their noise, and by the part of a line that its neighbour has
// lent after a short read.
constexpr double kUsualMean = 2;
// In samples per million that are more than 30 levels off, as Compare counts them.
constexpr double kUsualStray = 100;

// What the device forgets: windows, motions and the like.
bool IsPassing(std::uint8_t opcode) {
    constexpr std::uint8_t passing[] = {0x1B, 0x24, 0xE0, 0xE4, 0xF0};
    return std::ranges::count(passing, opcode) > 0;
}

// The pages by which the host sets a back's clock, describes the next shot, the body and the display, and
// chooses a file to read; and an old back's step to a place in the picture, for what is read again.
bool IsForNextShot(const TracedCommand& command) {
    constexpr std::uint8_t oldWrite = 0x0A, seek = 0x59;
    if (command.cdb[0] == oldWrite && command.cdb[5] == seek) return true;
    constexpr std::uint8_t modeSelect = 0x55;
    constexpr std::uint8_t pages[] = {0x21, 0x23, 0x25, 0x2B, 0x2C};
    // The header of this command's data takes eight bytes, so the page code is byte 8 where no
    // block descriptor comes between. The size is tested first to keep the index in range.
    return command.cdb[0] == modeSelect && command.written.size() > 8 &&
           std::ranges::count(pages, command.written[8]) > 0;
}

std::string ToHex(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes)
        for (const int digit : {byte >> 4, byte & 15})
            text += "0123456789abcdef"[digit];
    return text;
}

// The four numbers in front are what Explore reads back from ACCIDENT, so the two must change
// together. Kind 3, opcode 0x28 and two commands let through give "3:40:2:0 (command 28 number 3
// is failed)". The opcode must be set, and the words must stand in the order of Fault::Kind.
std::string Format(const Fault& fault) {
    constexpr const char* kinds[] = {"unplugged", "busy", "short", "failed", "silent"};
    const bool lasts = fault.count > 1;
    char text[100];
    std::snprintf(text, sizeof text, "%d:%d:%zu:%d (command %02x number %zu%s is %s)",
                  static_cast<int>(fault.kind), *fault.opcode, fault.after, lasts, *fault.opcode,
                  fault.after + 1, lasts ? " and each later one" : "", kinds[static_cast<int>(fault.kind)]);
    return text;
}

// Explore starts a journey once without a fault and keeps its record and pictures as the usual
// ones. Then it starts the same journey with one fault after another, and Judge compares each with
// the usual one. What happens inside a start reaches Judge through files alone: the record that
// Note appends to, and the saved pictures.
class Accidents : public Studio {
protected:
    void Explore(unsigned seed);

private:
    // A journey: attach builds the device it needs, and act is what the user does before the first
    // picture.
    struct Deed {
        const char* name;
        CSimulatedDevice& (*attach)(SimulatedDevices&);
        void (Accidents::*act)();
    };
    static const Deed kDeeds[];

    // ---- What the user does before the picture, while everything that is there can be used

    void Nothing() {}
    void LookAtPreferences() {
        m_user->Choose("Edit > Preferences");
        m_user->Click(m_user->Control(m_user->WaitForWindow("Preferences"), IDOK));
        WaitForPicture(*m_user);
    }
    void EnterServiceMode() {
        m_user->Do([] { SetServiceMode(true), AddServiceMenu(); });
    }
    // An accident may keep the window away, or close it.
    void UseService(const char* command, const char* title, const char* button) {
        EnterServiceMode();
        const std::string path = std::string("Maintenance > ") + command;
        // After an accident the menu may not offer the command, and then there is nothing to use.
        if (!m_user->CanChoose(path)) return;
        m_user->Choose(path);
        // The device is looked for first.
        const auto hasEnded = [] { return !Form().IsServiceCommandRunning() && !CBusyLock::IsBusy(); };
        // Waits until the window can be used or the command is over, whichever comes first.
        // Without the second condition a window that an accident has kept away would be awaited in
        // vain.
        const auto find = [&]() -> CWnd* {
            m_user->WaitUntil([&] {
                const CWnd* window = FindWindow(title);
                return hasEnded() || (window && window->IsWindowEnabled());
            });
            return hasEnded() ? nullptr : FindWindow(title);
        };
        if (CWnd* window = find()) Click(*window, button);
        // The window is looked up again, since the button may have closed it. While it is disabled
        // by the work that the button began, find goes on waiting.
        if (CWnd* window = find()) m_user->Click(m_user->Control(*window, IDCANCEL));
        m_user->WaitUntil(hasEnded);
        WaitForPicture(*m_user);
    }
    void SwitchLampOffInMonitor() { UseService("Monitor window", "Scanner Monitor", "Light on"); }
    void FindDrumHome() {
        UseService("Positions", "Positions", "Find Drum Home");
        // This journey starts with no holder in the scanner, and the pictures that follow need
        // one.
        LoadSlide();
    }
    void CalibrateSensor() {
        UseService("CCD calibration", "CCD Calibration", "Calibrate");
        // The calibration runs with a blank film, which would make the pictures worthless for
        // Compare.
        LoadSlide();
    }
    void LoadSlide() {
        // The cast throws for a back, so this is for the scanner journeys.
        dynamic_cast<CSimulatedScanner&>(*m_device).Load(Holder::Medium60x60, Film::Slide);
        m_user->WaitUntilIdle();
    }
    void TestHardware() {
        EnterServiceMode();
        if (!m_user->CanChoose("Solvane Hardware Test")) return;
        m_user->Choose("Solvane Hardware Test");
        WaitForPicture(*m_user);
    }
    void LoadAllFromBack() {
        CIconWindow* import = GetApp()->GetImportWindow();
        // Leaving here notes neither "listed" nor "loaded". Judge sees that they differ from the
        // usual run and then asks for a message.
        if (!import || !import->IsWindowVisible()) return;
        WaitForPicture(*m_user);
        Note("listed", std::to_string(import->GetThumbnailHandler()->GetImageCount()));
        CWnd& load = m_user->Control(*import, "Load...");
        if (!load.IsWindowEnabled()) return;
        m_user->Click(load);
        CWnd& dialog = m_user->WaitForWindow("Load Images");
        m_user->Select(m_user->Control(dialog, 1851), "All");
        m_user->Click(m_user->Control(dialog, 1852));
        m_user->Click(m_user->Control(dialog, IDOK));
        m_user->WaitUntilIdle();
        // The images are loaded by tasks, and a count taken before these end would be too low.
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        WaitForPicture(*m_user);
        Note("loaded", std::to_string(Form().GetThumbnailHandler()->GetImageCount()));
    }

    // ---- What these are made of

    static CWnd* FindWindow(const std::string& title) {
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText().Find(title.c_str()) >= 0) return window;
        return nullptr;
    }
    void Click(CWnd& window, const char* button) {
        CWnd& control = m_user->Control(window, button);
        // A disabled button is passed over, as an accident may have left it so.
        if (control.IsWindowEnabled()) m_user->Click(control);
    }
    void Note(const char* kind, const std::string& text) const {
        // The record has one entry a line, so only the first line of a text is kept. Whatever
        // searches a box's text later can find no more than that.
        std::string line = text.substr(0, text.find('\n'));
        std::ofstream(m_record, std::ios::app) << m_job << kind << ' ' << line << '\n';
    }
    int AnswerBox(const MessageBoxRequest& request) const {
        Note("box", request.text.String());
        const UINT type = request.type & MB_TYPEMASK;
        // Boxes with OK get OK and plain yes-or-no questions get yes. The rest are cancelled,
        // among them retry or cancel, so that a lasting fault can't keep the user retrying for
        // ever.
        return type == MB_OK || type == MB_OKCANCEL ? IDOK : type == MB_YESNO ? IDYES : IDCANCEL;
    }

    // It follows m_job at the moment of asking, so the first job saves 1.tif and the second 2.tif.
    std::string GetFileName() const { return std::string{m_job} + ".tif"; }

    void Start(const Deed& deed, const std::optional<Fault>& fault);
    void ChooseCameraBody();
    void WaitForBack();
    void TakePicture();
    void NoteCommands() const;
    void NoteWritten() const;
    bool WasToldToRestartBack() const;
    void MendDevice();
    void Judge(Record& usual) const;
    std::string Compare(const std::string& name) const;

    User* m_user = nullptr;
    CSimulatedDevice* m_device = nullptr;
    TemporaryFolder m_folder;
    // Members are initialized in the order of their declaration, so this must stay below m_folder.
    const std::string m_record = m_folder.Host("record");
    // The job of the accident, or the next one. It begins the kinds in the record.
    char m_job = '1';
};

template <class Back>
CSimulatedDevice& AttachBack(SimulatedDevices& devices) {
    const BackSetup setup;
    return devices.Attach<Back>(setup);
}
// What differs between the scanners is a template argument, so that each instance is a plain
// function that fits Deed::attach.
template <ScannerProfile profile, Film film = Film::Slide, Holder holder = Holder::Medium60x60>
CSimulatedDevice& AttachScanner(SimulatedDevices& devices) {
    const ScannerSetup setup{.profile = profile, .film = film, .holder = holder};
    return devices.Attach<CSimulatedScanner>(setup);
}

// Explore takes the entry at the seed modulo the size, 12 at present, so seeds 1 and 13 both mean
// the older scanner. A new entry changes which journey a seed stands for.
const Accidents::Deed Accidents::kDeeds[] = {
    {"scan", AttachScanner<ScannerProfile::T50>, &Accidents::Nothing},
    {"scan of an older scanner", AttachScanner<ScannerProfile::BirchIII>, &Accidents::Nothing},
    {"capture of an old back", AttachBack<CSimulatedOldBack>, &Accidents::Nothing},
    {"capture of a bank back", AttachBack<CSimulatedBankBack>, &Accidents::Nothing},
    {"capture of an edition back", AttachBack<CSimulatedEditionBack>, &Accidents::Nothing},
    {"preferences", AttachScanner<ScannerProfile::T50>, &Accidents::LookAtPreferences},
    {"monitor", AttachScanner<ScannerProfile::T50>, &Accidents::SwitchLampOffInMonitor},
    {"drum home", AttachScanner<ScannerProfile::T50, Film::Slide, Holder::None>, &Accidents::FindDrumHome},
    {"sensor calibration", AttachScanner<ScannerProfile::BirchIII, Film::Blank>, &Accidents::CalibrateSensor},
    {"import from a bank back", AttachBack<CSimulatedBankBack>, &Accidents::LoadAllFromBack},
    {"import from an edition back", AttachBack<CSimulatedEditionBack>, &Accidents::LoadAllFromBack},
    {"hardware test", AttachBack<CSimulatedBankBack>, &Accidents::TestHardware},
};

void Accidents::Start(const Deed& deed, const std::optional<Fault>& fault) {
    // Files left by the start before could pass for pictures of this one.
    for (const auto& entry : fs::directory_iterator(HostInHome("")))
        fs::remove_all(entry);
    // Note appends, so an old record would mix with the new one.
    fs::remove(m_record);
    Connect([&](SimulatedDevices& devices) {
        m_device = &deed.attach(devices);
        // Trace and fault are set before the program runs, so the commands by which it finds the
        // device are counted and can fail, too.
        m_device->StartTrace();
        if (fault) m_device->Inject(*fault);
        // They answer until the process ends.
        static const MessageBoxAnswers boxes(
            [this](const MessageBoxRequest& request) { return AnswerBox(request); });
        static const FileDialogAnswers files(
            [this](const CFileDialog&) { return std::vector{InHome(GetFileName())}; });
    });
    Run([&](User& user) {
        m_user = &user;
        ChooseCameraBody();
        (this->*deed.act)();
        TakePicture();
        // This must come before the second job: Explore draws its accidents from the commands
        // counted here, under "1sent".
        NoteCommands();
        m_job = '2';
        MendDevice();
        TakePicture();
        // The trace still holds the first job as well, so what the device was told during the
        // accident is judged along with the rest.
        NoteWritten();
    });
}

// Without one an old back doesn't start.
void Accidents::ChooseCameraBody() {
    if (!dynamic_cast<CSimulatedOldBack*>(m_device) || !Form().IsCameraMode()) return;
    m_user->Choose("Edit > Preferences");
    CWnd& preferences = m_user->WaitForWindow("Preferences");
    m_user->Select(m_user->Control(preferences, 1130), "KorveLunde VA");
    m_user->Click(m_user->Control(preferences, IDOK));
    m_user->WaitUntilIdle();
}

void Accidents::WaitForBack() {
    // A lasting fault may keep the back from ever getting ready, so real time sets a limit. A
    // scanner passes at once, as the form isn't in camera mode.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    m_user->WaitUntil([&] {
        return !Form().IsCameraMode() || (Form().IsCameraInUse() && Form().CanCapture()) ||
               std::chrono::steady_clock::now() > end;
    });
    m_user->WaitUntilIdle();
}

void Accidents::TakePicture() {
    WaitForBack();
    const auto press = [this](UINT button) {
        CWnd& control = m_user->Control(Form(), button);
        // The refusal goes into the record, where Judge takes it as a message to the user.
        if (!control.IsWindowEnabled()) return Note("refused", control.GetWindowText().String());
        Press(*m_user, button);
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    };
    press(kCaptureButton);
    // A click is refused while a back that has started anew takes its black reference.
    if (m_job == '2' && Form().IsCameraMode() && !View().HasImage()) {
        WaitForBack();
        press(kCaptureButton);
    }
    // After a failed capture nothing is saved, and Compare then reports the picture as missing.
    if (Form().GetLastCaptureError() == 0 && View().HasImage()) press(kSaveButton);
}

// One line for each opcode, both numbers decimal: "1sent 40 12" stands for twelve commands 0x28.
// Explore reads them in this order.
void Accidents::NoteCommands() const {
    std::map<int, int> counts;
    for (const TracedCommand& command : m_device->GetTrace())
        ++counts[command.cdb[0]];
    for (const auto& [opcode, count] : counts)
        Note("sent", std::to_string(opcode) + ' ' + std::to_string(count));
}

void Accidents::NoteWritten() const {
    const bool isBack = !dynamic_cast<CSimulatedScanner*>(m_device);
    // A set, because neither the order nor the number of repeats matters, just whether something
    // was written that the usual run never writes.
    std::set<std::string> written;
    for (const TracedCommand& command : m_device->GetTrace()) {
        if (command.written.empty() || IsPassing(command.cdb[0]) || (isBack && IsForNextShot(command)))
            continue;
        std::string text = ToHex(std::span(command.cdb)) + ":";
        // Long data goes in as a hash to keep the line short. Both runs are made by the same
        // program, so equal data gives equal hashes.
        if (command.written.size() < 400) {
            text += ToHex(command.written);
        } else {
            const std::string bytes(command.written.begin(), command.written.end());
            text += std::to_string(std::hash<std::string>()(bytes));
        }
        written.insert(text);
    }
    for (const std::string& text : written)
        Note("written", text);
}

// As a back whose calibration couldn't be read.
bool Accidents::WasToldToRestartBack() const {
    // Only the messages of the first job count, and the words must stand in the first line of the
    // box, as Note drops the rest.
    return std::ranges::any_of(Record(m_record).Get("1box"), [](const std::string& text) {
        return text.find("switch the camera back off and on") != std::string::npos;
    });
}

void Accidents::MendDevice() {
    // The user was told to search again for a device that the first search has missed.
    const CDevice* chosen = Form().GetCurrentDevice();
    // Asked before the faults are cleared, because it concerns the state in which the accident has
    // left the device.
    const bool isAway = !m_device->GetIdentity() || !chosen || chosen->IsVirtual();
    m_device->ClearFaults();
    if (!isAway && WasToldToRestartBack()) {
        m_device->Unplug();
        // The program must notice that the back is gone before it returns, or it might take it for
        // the same one and never read it anew.
        m_user->WaitUntil([] { return Flow().GetCamera()->GetBackStatus() == BackStatus::kNoBack; });
        m_device->Plug();
    }
    if (isAway) AnnounceDeviceChange(*m_user);
    // Nobody is quicker.
    m_clock->Advance(1000);
    m_user->WaitUntilIdle();
}

// Empty when the picture is as it should be.
std::string Accidents::Compare(const std::string& name) const {
    CRasterImage usual, image;
    // Without a usual picture there is nothing to compare with.
    if (!usual.Load(ProgramPath(m_folder.Host(name)))) return "";
    if (!fs::exists(HostInHome(name))) return "is missing";
    if (!image.Load(InHome(name))) return "cannot be read";
    const ImagePixels expected = usual.GetPixels(), pixels = image.GetPixels();
    if (pixels.samples.size() != expected.samples.size()) return "has another size";
    double sum = 0;
    std::size_t stray = 0;
    for (std::size_t at = 0; at < pixels.samples.size(); ++at) {
        const int difference = std::abs(pixels.samples[at] - expected.samples[at]);
        sum += difference;
        // Counted apart from the mean, which hides a few bad lines: 400 samples of 3 million that
        // are 31 off move the mean by 0.004, yet make 133 per million, above the limit of 100.
        stray += difference > 30;
    }
    const double mean = sum / pixels.samples.size(), share = 1e6 * stray / pixels.samples.size();
    if (std::getenv("VERBOSE")) std::printf("%s: mean %.3f, stray %.0f ppm\n", name.c_str(), mean, share);
    char text[80];
    std::snprintf(text, sizeof text, "differs by %.2f levels, and %.0f ppm much more", mean, share);
    return mean > kUsualMean || share > kUsualStray ? text : "";
}

// The first picture may fail or be missing as long as the user was told. The second has no such
// excuse: the picture, its messages and what was written must all be as usual.
void Accidents::Judge(Record& usual) const {
    Record now(m_record);
    const auto list = [&](const char* kind) {
        std::string text;
        for (const std::string& line : now.Get(kind))
            text += "\n    " + line.substr(0, 300);
        return text;
    };
    const std::string first = Compare("1.tif"), second = Compare("2.tif");
    // A box that the usual run shows as well says nothing about the accident.
    const auto isNew = [&](const std::string& box) { return !std::ranges::count(usual.Get("1box"), box); };
    // A button that is disabled tells, too.
    const bool wasTold = std::ranges::any_of(now.Get("1box"), isNew) || !now.Get("1refused").empty();
    if (!first.empty()) {
        std::printf("  the picture %s:%s\n", first.c_str(), list("1box").c_str());
        EXPECT_TRUE(wasTold) << "Silent: the picture " << first;
    }
    for (const char* kind : {"1listed", "1loaded"})
        EXPECT_TRUE(wasTold || now.Get(kind) == usual.Get(kind)) << "Silent: " << kind << list(kind);
    EXPECT_EQ(second, "") << "Lasting: the next picture";
    EXPECT_EQ(now.Get("2box"), usual.Get("2box")) << "Lasting: the next job's messages";
    // One direction only: the run may write less than usual, but nothing that the usual run
    // doesn't write.
    for (const std::string& written : now.Get("2written"))
        EXPECT_THAT(usual.Get("2written"), testing::Contains(written)) << "Written";
}

// The same seed gives the same journey and the same rolls, so a run can be repeated as long as the
// usual run sends the same commands.
void Accidents::Explore(unsigned seed) {
    std::mt19937 random(seed);
    const auto roll = [&](std::size_t sides) { return random() % sides; };
    const Deed& deed = kDeeds[seed % std::size(kDeeds)];
    std::printf("%s\n", deed.name);
    Start(deed, std::nullopt);
    Record usual(m_record);
    // The usual pictures move out of the home folder, which the next Start empties.
    for (const char* name : {"1.tif", "2.tif"})
        if (fs::exists(HostInHome(name)))
            fs::copy_file(HostInHome(name), m_folder.Host(name), fs::copy_options::overwrite_existing);
    ASSERT_TRUE(fs::exists(m_folder.Host("1.tif")) && fs::exists(m_folder.Host("2.tif")));

    for (int number = GetSetting("ACCIDENTS", 10); number > 0; --number) {
        const Lines& sent = usual.Get("1sent");
        std::istringstream command(sent.at(roll(sent.size())));
        int opcode = 0;
        std::size_t count = 0;
        command >> opcode >> count;
        // The initializers run from left to right, so the rolls keep a fixed order. The kind is
        // one of the five that Format names, after lies between 0 and count - 1 so that the
        // command does come up, and one fault in four lasts.
        Fault fault{.kind = static_cast<Fault::Kind>(roll(5)),
                    .after = roll(count),
                    .count = roll(4) == 0 ? Fault::kForever : 1,
                    .opcode = static_cast<std::uint8_t>(opcode)};
        // One that was seen before, as it was printed.
        if (const char* wanted = std::getenv("ACCIDENT")) {
            int kind = 0, lasts = 0;
            // Reading stops after the fourth number, so the whole printed text can be given with
            // its brackets. The journey isn't part of it and still follows from SEED.
            std::sscanf(wanted, "%d:%d:%zu:%d", &kind, &opcode, &fault.after, &lasts);
            fault.count = lasts ? Fault::kForever : 1;
            fault.kind = static_cast<Fault::Kind>(kind);
            fault.opcode = static_cast<std::uint8_t>(opcode);
            // Makes this the last round.
            number = 1;
        }
        const std::string name = Format(fault);
        std::printf("%s\n", name.c_str());
        // Puts the journey and the accident into each failure message, in the form that ACCIDENT
        // takes.
        const testing::ScopedTrace trace("", 0, std::string(deed.name) + ", ACCIDENT=" + name);
        Start(deed, fault);
        Judge(usual);
    }
}

TEST_F(Accidents, CostNothing) {
    // Without SEED this is the journey at index 1, the scan of an older scanner.
    Explore(static_cast<unsigned>(GetSetting("SEED", 1)));
}

}  // namespace
