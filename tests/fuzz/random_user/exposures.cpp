// A seeded studio with several camera backs on one cable, and a film scanner. The photographer, a remote
// client, setups, Undo and the backs' own displays set exposures, and cables are pulled at any moment. A
// small model says which shutter time, aperture and ISO each back has to have: each picture must carry it,
// and the program must show it. See `run` in this folder.
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/fuzz/random_user/picture_user.h"
#include "tests/support/remote_client.h"

namespace {

namespace fs = std::filesystem;

// The model has to outlast the program: each start ends with WriteNotes, and ReadNotes takes up
// the same exposures, so a later start can tell whether the program still knows them.
constexpr int kStarts = 3;
constexpr int kDeedsOfStart = 17;

// In the codes of the description.
struct Exposure {
    int shutter = 0;
    int aperture = 0;
    int iso = 0;

    bool operator==(const Exposure&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Exposure& exposure) {
        return out << "shutter " << exposure.shutter << ", aperture " << exposure.aperture << ", ISO "
                   << exposure.iso;
    }
};

// One back and what the model expects of it. The device is shared with the cable, so a back that
// is unplugged lives on here with its settings until it is plugged in again.
struct Back {
    const char* model;
    std::shared_ptr<CSimulatedBack> device;
    // Once it has been on the cable.
    std::optional<Exposure> exposure = std::nullopt;

    // Such a back's exposures are not compared: ExpectShown and ExpectPicture return early for it.
    bool ExposesItself() const { return dynamic_cast<CSimulatedEditionBack*>(device.get()); }
    bool IsOld() const { return dynamic_cast<CSimulatedOldBack*>(device.get()); }
    int GetHighestIso() const { return IsOld() ? 100 : 400; }
};

// One plug, for one back after the other.
class Cable : public CPluggableScsiDevice {
public:
    explicit Cable(std::shared_ptr<CSimulatedBack> back) : m_back(std::move(back)) {}
    void Plug(const std::shared_ptr<CSimulatedBack>& back) {
        // Held for the whole exchange, so Get returns either the old back or the new one after its
        // Plug. The new back gets the cable's target before it is plugged in, so that it answers
        // at the address of its predecessor.
        const std::lock_guard lock(m_guard);
        if (m_back) m_back->Unplug();
        m_back = back;
        m_back->SetTarget(m_target);
        m_back->Plug();
    }
    ScsiResult Execute(const ScsiCommand& command) override { return Get()->Execute(command); }
    std::optional<ScsiAddress> GetAddress() const override { return Get()->GetAddress(); }
    bool ResetBus() override { return Get()->ResetBus(); }
    bool Blocks() const override { return false; }
    std::optional<ScsiIdentity> GetIdentity() const override { return Get()->GetIdentity(); }
    void SetTarget(std::uint8_t target) override {
        // Kept for the backs that follow, which were not there when the bus gave the target.
        m_target = target;
        Get()->SetTarget(target);
    }

private:
    // Returns a copy of the pointer. The lock is released before the command runs, so a long
    // command doesn't hold up Plug, and the copy keeps the back alive until the command is done.
    std::shared_ptr<CSimulatedBack> Get() const {
        const std::lock_guard lock(m_guard);
        return m_back;
    }
    mutable std::mutex m_guard;
    std::shared_ptr<CSimulatedBack> m_back;
    std::uint8_t m_target = 0;
};

// Each deed does something to the program or a back and makes the same change to Now(), the
// model's exposure of the current back. Work then compares the two after the deed. A deed that
// sets an exposure without telling the model, or the other way round, shows up as a failure.
class RandomStudio : public PictureUser {
protected:
    void Work(User& user, int start);
    void MakeBacks(SimulatedDevices& bus);

private:
    enum Control : UINT { kShutterList = 1232, kApertureList = 1233, kIsoList = 1302, kNeutralPicker = 1735 };
    struct Deed {
        const char* name;
        void (RandomStudio::*act)();
    };
    static const Deed kDeeds[];

    // ---- The person at the computer

    void ChooseExposure() {
        CWnd& window = Open("Exposure");
        // Ties each list to the member of Exposure that it sets, so one assignment below serves
        // all three.
        constexpr std::pair<UINT, int Exposure::*> lists[] = {{kShutterList, &Exposure::shutter},
                                                              {kApertureList, &Exposure::aperture},
                                                              {kIsoList, &Exposure::iso}};
        for (int count = 1 + Roll(2); count > 0; --count) {
            const auto& [id, value] = Pick(lists);
            auto& list = dynamic_cast<CComboBox&>(m_user->Control(window, id));
            // A disabled list uses up its turn, and the model stays as it is.
            if (!list.IsWindowEnabled()) continue;
            int item = Roll(list.GetCount());
            // Nobody wants to wait for long ones.
            constexpr int quarterOfASecond = 24;
            // The item data is the code that the model stores. Three codes make one stop and 12
            // stands for 1/60 s, so 24 is four stops longer, 16/60 s or about a quarter of a
            // second. Only the shutter list is rolled again, and it needs at least one item up to
            // 24 for the loop to end.
            while (id == kShutterList && static_cast<int>(list.GetItemData(item)) > quarterOfASecond)
                item = Roll(list.GetCount());
            m_user->Select(list, list.GetLBText(item).String());
            Now().*value = static_cast<int>(list.GetItemData(item));
            std::cerr << "   chosen " << Now() << '\n';
        }
    }
    void CloseExposureWindow() {
        CWnd& window = *CExposureWindow::Get();
        if (window.IsWindowVisible()) m_user->Do([&window] { window.SendMessage(WM_CLOSE); });
    }
    void Capture() {
        // ExpectPicture takes the last light in this list for the light of the shot, so those of
        // earlier shots have to go first.
        m_lights.clear();
        const std::size_t before = ListFiles().size();
        Press(*m_user, kCaptureButton);
        // An old back measures its black after live video, and the button is grey meanwhile.
        if (ListFiles().size() == before && !Form().CanCapture()) {
            WaitForBack();
            Press(*m_user, kCaptureButton);
        }
        EXPECT_EQ(ListFiles().size(), before + 1) << "Lost: a picture";
        ExpectPicture(Flow().GetCurrentImageSpec(), Now());
    }
    void LookAtOlder() {
        const std::vector<fs::path> files = ListFiles();
        if (files.empty()) return;
        const fs::path& file = files[Roll(static_cast<int>(files.size()))];
        m_user->Do([&] { Form().ShowImage(SpecOf(file)); });
        WaitForPicture(*m_user);
        if (Roll(2)) return;
        // It is developed again, with the means of the camera.
        Press(*m_user, kNeutralPicker);
        m_user->Click(View(), ToView({0.4, 0.5}));
        WaitForPicture(*m_user);
    }
    void ChooseOwnSetup() {
        const auto& [name, exposure] = Pick(kOwnSetups);
        // A copy, as Now() is a reference that is overwritten below, and Undo needs the old
        // values.
        const Exposure before = Now();
        Select(kSetupCombo, name);
        WaitForPicture(*m_user);
        Now() = exposure;
        // The model caps the ISO as the back does. "Table" asks for 200, so an old back, which
        // ends at 100, is expected to have shutter 9, aperture 10 and ISO 100.
        Now().iso = std::min(exposure.iso, m_current->GetHighestIso());
        ExpectShown("after the setup");
        // A second time the setup changes nothing, and is no step.
        if (Roll(2) || Now() == before || !m_user->CanChoose("Edit > Undo")) return;
        const Exposure after = Now();
        Choose("Edit > Undo");
        Now() = before;
        ExpectShown("after Undo");
        if (Roll(2)) return;
        Choose("Edit > Redo");
        Now() = after;
        ExpectShown("after Redo");
    }
    // Leaves the model alone: the check after the deed demands that this setup changes no
    // exposure.
    void ChooseShippedSetup() { Select(kSetupCombo, "Standard Camera"); }
    void UseLiveVideo() {
        if (!m_user->CanChoose("Window > Live Video")) return;
        CWnd& window = Open("Live Video");
        Pause(500);
        if (Roll(2)) ChooseExposure();
        m_user->Do([&window] { window.SendMessage(WM_CLOSE); });
    }

    // ---- At the camera

    void PressShutter() {
        // Files are counted and lights cleared before the shutter is pressed, since the shot may
        // be through at once. This path doesn't touch the program's capture button; the picture
        // has to arrive by the back alone.
        const std::size_t before = ListFiles().size();
        m_lights.clear();
        m_current->device->PressShutter();
        m_user->WaitUntil([&] { return ListFiles().size() > before && !CBusyLock::IsBusy(); });
        WaitForPicture(*m_user);
        ExpectPicture(Flow().GetCurrentImageSpec(), Now());
    }
    void SetIsoAtBack() {
        TurnIsoDial();
        // It tells of it when it is asked next.
        Pause(1500);
    }
    void TurnIsoDial() {
        // Only a bank back has this dial; with another one the deed does nothing and the model
        // keeps its ISO. The roll gives 50, 100, 200 or 400, as 50 is shifted left by 0 to 3.
        auto* back = dynamic_cast<CSimulatedBankBack*>(m_current->device.get());
        if (!back) return;
        // Turning it to what the display has anyway would be no choice.
        do
            Now().iso = 50 << Roll(4);
        while (static_cast<int>(back->GetIso()) == Now().iso);
        std::cerr << "   at the back " << Now() << '\n';
        back->SetIso(Now().iso);
    }
    // Unplugs the device itself and not the cable's choice, so the same back returns. If the dial
    // was turned meanwhile, nothing is chosen in the program before WaitForBack, which then waits
    // until the back's display and the model agree.
    void PullCable() {
        m_current->device->Unplug();
        const bool isDialTurned = Roll(2) && WorkWithoutBack();
        m_current->device->Plug();
        // The program couldn't know what was chosen last.
        if (!isDialTurned && Roll(2)) ChooseExposure();
        WaitForBack();
    }
    // True when the ISO was chosen at the back.
    bool WorkWithoutBack() {
        // The program has to notice the loss first; otherwise the choice would still be made with
        // the back in use.
        m_user->WaitUntil([] { return !Form().IsCameraInUse(); });
        // A roll of 3 means that nothing is done.
        const int work = Roll(4);
        if (work == 0) ChooseExposure();
        if (work == 1) ChooseOwnSetup();
        if (work == 2) TurnIsoDial();
        return work == 2;
    }
    // What is chosen after the unplugging belongs to the back that leaves, as m_current changes
    // only in Plug. The roll may draw the same back again, which then is simply plugged in anew.
    void ExchangeBack() {
        if (Roll(2)) {
            m_current->device->Unplug();
            WorkWithoutBack();
        }
        Plug(m_backs[Roll(static_cast<int>(m_backs.size()))]);
    }
    void UseScanner() {
        ChooseDevice(*m_user, "Film scanner");
        ComeFromScanner();
    }
    // What is chosen for an older picture meanwhile holds for the back, too.
    void ComeFromScanner() {
        const std::vector<fs::path> files = ListFiles();
        // Without a file there is no older picture to choose anything for, so the scanner is only
        // visited.
        const int work = files.empty() ? 0 : Roll(4);
        if (work > 0) {
            m_user->Do([&] { Form().ShowImage(SpecOf(files.back())); });
            WaitForPicture(*m_user);
        }
        if (work == 1) ChooseExposure();
        if (work == 2) ChooseOwnSetup();
        if (work == 3) TurnIsoDial();
        // An older picture may get an ISO that the waiting back doesn't have. With 400 chosen and
        // an old back, the model expects 100 on the return.
        Now().iso = std::min(Now().iso, m_current->GetHighestIso());
        ChooseDevice(*m_user, "Camera back");
    }

    // ---- The client

    void ShootForClient() {
        // The client's wishes are compared with its picture only. Now() stays unchanged, so the
        // check after the deed also demands that the program goes back to the photographer's own
        // exposure.
        const Exposure wanted = SendShot();
        const auto response = m_client->Receive();
        ASSERT_TRUE(response);
        EXPECT_EQ(response->m_lLumiVistaErrorCode, eErrorOK) << "Broken: " << response->m_sReason;
        WaitForPicture(*m_user);
        ExpectPicture(Flow().GetCurrentImageSpec(), wanted);
    }
    void PullCableInClientsShot() {
        // The filter is called in the middle of the shot, so the cable goes just when the program
        // waits for the picture. WatchLight has to put the usual filter back afterwards, or later
        // shots would pull the cable too.
        m_current->device->SetShotFilter([this](Shot&, auto&&...) { m_current->device->Unplug(); });
        SendShot();
        EXPECT_NE(m_client->Receive()->m_lLumiVistaErrorCode, eErrorOK)
            << "Broken: no picture, but a success";
        WatchLight(*m_current);
        // Both cases matter: a cable that returns after the program has given up the camera, and
        // one that is back before it has noticed.
        if (Roll(2)) m_user->WaitUntil([] { return !Form().IsCameraInUse(); });
        if (Roll(2)) return ExchangeBack();
        m_current->device->Plug();
        WaitForBack();
    }
    Exposure SendShot() {
        Exposure wanted = Now();
        CEventPutCameraSetupRequest wish;
        // In one of three cases, or when the program offers nothing, the current value stays.
        // Otherwise the wish is one of the values that the program lists for remote clients.
        const auto ask = [&](auto list, int current) {
            if (Roll(3) == 0) return current;
            std::vector<std::string> values;
            m_user->Do([&] { values = (Form().*list)(); });
            return values.empty() ? current : std::stoi(values[Roll(static_cast<int>(values.size()))]);
        };
        wanted.shutter = std::min(ask(&CPreviewWindow::ListRemoteShutterSpeeds, wanted.shutter), 24);
        wanted.aperture = ask(&CPreviewWindow::ListRemoteApertures, wanted.aperture);
        wanted.iso = ask(&CPreviewWindow::ListRemoteISOs, wanted.iso);
        // Only what differs is sent; a field left out has to keep the photographer's value. The
        // ISO travels as text in hundredths, so 200 is sent as "20000".
        if (wanted.shutter != Now().shutter) wish.m_nShutterSpeed = wanted.shutter;
        if (wanted.aperture != Now().aperture) wish.m_nAperture = wanted.aperture;
        if (wanted.iso != Now().iso) wish.m_sISO = std::to_string(100 * wanted.iso);
        std::cerr << "   client " << wanted << '\n';
        // What it has set holds for its connection.
        m_client = Call();
        m_lights.clear();
        m_client->Send(EEventType::kSingleShot, std::move(wish));
        return wanted;
    }
    // The client waits through the user's WaitUntil, as everything else in this test does. Its
    // port and password have to be those that StartServer enters.
    std::unique_ptr<RemoteClient> Call() const {
        auto client =
            std::make_unique<RemoteClient>(m_port, [this](const auto& done) { m_user->WaitUntil(done); });
        client->LogOn("open sesame");
        return client;
    }
    void StartServer() const;

    // ---- What they are made of

    static constexpr std::pair<const char*, Exposure> kOwnSetups[] = {{"Table", {9, 10, 200}},
                                                                      {"Window", {15, 7, 100}}};

    // Needs a back whose exposure is known; reading an empty optional is undefined. The reference
    // belongs to the back that is current at the call, so take it anew after Plug.
    Exposure& Now() { return *m_current->exposure; }
    void Pause(int milliseconds) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
    }
    // A camera in use is not enough. After an exchange the program may still hold the back before,
    // hence the serial number, and it may not have read the new one's settings yet. Whether a
    // camera is in use is asked first, before anything is asked of the camera.
    void WaitForBack() {
        m_user->WaitUntil([this] {
            return Form().IsCameraInUse() && Form().CanCapture() &&
                   Flow().GetCamera()->GetProtocol()->GetSerialNumber() == m_current->device->GetSerial() &&
                   !Flow().GetCamera()->GetProtocol()->HasUnreadSettings() && HasDisplayItsIso();
        });
        WaitForPicture(*m_user);
    }
    // It may have missed the last one, or have a client's.
    bool HasDisplayItsIso() const {
        auto* bank = dynamic_cast<CSimulatedBankBack*>(m_current->device.get());
        return !bank || !m_current->exposure || static_cast<int>(bank->GetIso()) == m_current->exposure->iso;
    }
    // Shots with no exposure are left out, so the last entry is one that had light.
    void WatchLight(const Back& back) {
        back.device->SetShotFilter([this](const Shot& shot, auto&&...) {
            if (shot.exposure > 0) m_lights.push_back(shot.exposure);
        });
    }
    void Plug(Back& back) {
        std::cerr << "   " << back.model << ' ' << back.device->GetSerial() << '\n';
        // Comes before the cable's Plug, because WaitForBack compares the program's serial number
        // with that of m_current.
        m_current = &back;
        m_cable->Plug(back.device);
        // The oldest ones can't tell their body, and the program keeps it for each back.
        constexpr std::int32_t body = 108;
        const auto needsBody = [] { return GetApp()->GetPreferences()->GetCameraType() == kBodyNone; };
        // Asked for once per back: afterwards its exposure is known, and the program has to
        // remember the body by itself. Waiting for the missing body first makes sure that the
        // preferences already belong to this back.
        if (back.IsOld() && !back.exposure) {
            m_user->WaitUntil(needsBody);
            m_user->Do([] {
                GetApp()->GetPreferences()->SetCameraType(body);
                Form().ApplyCameraPreferences();
            });
        }
        WaitForBack();
        // At its first visit the model takes over what the program shows. At later ones the old
        // value stays and is demanded.
        if (!back.exposure) {
            back.exposure = GetShown();
            std::cerr << "   begins with " << *back.exposure << '\n';
        }
    }
    static Exposure GetShown() {
        const CImageDescription& description = *GetImageDescription();
        return {description.GetExposure(), description.GetAperture(),
                static_cast<int>(std::lround(description.GetISO()))};
    }
    // The journey's own failures are only known at its end.
    void Expect(const std::string& what, const Exposure& found, const Exposure& expected) {
        // Reports only the first difference. One wrong exposure tends to carry on into later
        // pictures, and the flag also ends the loop in Work.
        if (found == expected || m_isBroken) return;
        m_isBroken = true;
        ADD_FAILURE() << "Broken: " << what << " has " << found << " instead of " << expected;
    }
    void ExpectShown(const std::string& when) {
        // Without a back nobody knows its highest ISO.
        if (m_current->ExposesItself() || !Form().IsCameraInUse()) return;
        // The image description and the exposure window are compared one by one, so a window that
        // wasn't refreshed is found even when the description is right.
        Expect("the picture to come, " + when + ',', GetShown(), Now());
        const CExposureWindow& window = *CExposureWindow::Get();
        const Exposure listed = {window.GetShutterCode(), window.GetApertureCode(),
                                 static_cast<int>(std::lround(window.GetIso()))};
        Expect("the window, " + when + ',', listed, Now());
    }
    void ExpectPicture(const CFileSpec& file, const Exposure& exposure) {
        if (m_current->ExposesItself()) return;
        // Noted before the check, so that Work can read the file once more at the end.
        m_taken.emplace_back(file, exposure);
        ExpectStated(file, exposure);
        // When the body has no shutter control, the light of the shot isn't compared.
        if (!Flow().GetCamera()->BodyHasShutterControl()) return;
        // The scene is well exposed at 1/60 s and f/5.6.
        const double stops = (exposure.shutter - 12) / 3.0 - (exposure.aperture - 9) / 3.0;
        ASSERT_FALSE(m_lights.empty());
        EXPECT_NEAR(std::log2(m_lights.back()), stops, 0.25) << "Broken: the light of the shot";
    }
    void ExpectStated(const CFileSpec& file, const Exposure& exposure) {
        // Reads the file itself, so the comparison doesn't depend on what the program shows at the
        // moment.
        const std::optional<CSourceInfo> source = CRawImageFile(file).ReadSourceInfo();
        ASSERT_TRUE(source && source->GetCaptureInfo());
        const CRawCaptureInfo& info = *source->GetCaptureInfo();
        Expect("the file", {info.m_nShutterCode, info.m_nApertureCode, info.m_nExposureIndex}, exposure);
    }
    std::vector<fs::path> ListFiles() const {
        std::vector<fs::path> files;
        for (const auto& entry : fs::directory_iterator(HostInHome("Pictures/Scratchpad")))
            if (entry.path().extension() == ".qvx" && fs::file_size(entry.path()) > 0)
                files.push_back(entry.path());
        // ComeFromScanner takes the last entry, and rolls index this list, so its order must not
        // depend on the directory.
        std::ranges::sort(files);
        return files;
    }
    static CFileSpec SpecOf(const fs::path& path) { return MakeFileSpec(ProgramPath(path.string())); }
    void MakeOwnSetups();
    void ReadNotes();
    void WriteNotes();

    bool m_isBroken = false;
    std::vector<Back> m_backs;
    // Points into m_backs, and WriteNotes derives an index from it. The vector must not grow or be
    // moved once this is set.
    Back* m_current = nullptr;
    // Not owned; the bus holds the cable, and MakeBacks sets this before any deed can call Plug.
    Cable* m_cable = nullptr;
    // Of the last shots.
    std::vector<float> m_lights;
    std::vector<std::pair<CFileSpec, Exposure>> m_taken;
    const std::uint16_t m_port = RemoteClient::FindFreePort();
    std::unique_ptr<RemoteClient> m_client;
};

// Choosing an exposure and exchanging the back stand here twice and so have two chances each.
const RandomStudio::Deed RandomStudio::kDeeds[] = {
    {"choose an exposure", &RandomStudio::ChooseExposure},
    {"choose an exposure", &RandomStudio::ChooseExposure},
    {"close the window", &RandomStudio::CloseExposureWindow},
    {"capture", &RandomStudio::Capture},
    {"look at an older picture", &RandomStudio::LookAtOlder},
    {"choose an own setup", &RandomStudio::ChooseOwnSetup},
    {"choose a shipped setup", &RandomStudio::ChooseShippedSetup},
    {"use live video", &RandomStudio::UseLiveVideo},
    {"press the shutter", &RandomStudio::PressShutter},
    {"set the ISO at the back", &RandomStudio::SetIsoAtBack},
    {"pull the cable", &RandomStudio::PullCable},
    {"exchange the back", &RandomStudio::ExchangeBack},
    {"exchange the back", &RandomStudio::ExchangeBack},
    {"use the scanner meanwhile", &RandomStudio::UseScanner},
    {"shoot for a client", &RandomStudio::ShootForClient},
    {"pull the cable in a client's shot", &RandomStudio::PullCableInClientsShot},
};

void RandomStudio::StartServer() const {
    enum ServerControl : UINT { kPortField = 1000, kPasswordField = 1002 };
    m_user->Choose("Maintenance > Server Setup");
    CWnd& window = m_user->WaitForWindow("Remote Control");
    m_user->Enter(m_user->Control(window, kPortField), std::to_string(m_port));
    m_user->Enter(m_user->Control(window, kPasswordField), "open sesame");
    m_user->Click(m_user->Control(window, "Start Server"));
    m_user->Click(m_user->Control(window, "Close"));
}

void RandomStudio::MakeOwnSetups() {
    for (const auto& [name, exposure] : kOwnSetups) {
        m_user->Do([name = name, exposure = exposure] {
            // Starts from the current description, so that the setup differs from it only in the
            // three values of the exposure.
            CImageDescription description = *GetImageDescription();
            description.SetExposure(exposure.shutter);
            description.SetAperture(exposure.aperture);
            description.SetISO(static_cast<float>(exposure.iso));
            std::int32_t id = -1;
            GetApp()->GetSetups()->AddSetup(name, *GetImageCorrection(), description, id);
            // The list has to be filled again, as ChooseOwnSetup selects the new setups in it by
            // name.
            Form().SetState(kStateRefillSetups);
            Form().ReloadSetupList(true);
        });
    }
}

// The backs keep what they were told, too.
void RandomStudio::ReadNotes() {
    std::ifstream notes(HostInHome("exposures"));
    int current = 0;
    // Without notes, as at the first start, the first back stays current and no exposure is known.
    if (!(notes >> current)) return;
    for (Back& back : m_backs) {
        bool isKnown = false;
        Exposure exposure;
        std::uint32_t microseconds = 0, aperture = 0, isoOfDisplay = 0;
        // Seven values for each back, in the order in which WriteNotes puts them. They are read
        // even for an unknown back, since the next one's values follow directly.
        notes >> isKnown >> exposure.shutter >> exposure.aperture >> exposure.iso >> microseconds >>
            aperture >> isoOfDisplay;
        if (!isKnown) continue;
        back.exposure = exposure;
        back.device->SetShutterAndAperture(microseconds, aperture);
        if (auto* bank = dynamic_cast<CSimulatedBankBack*>(back.device.get())) bank->SetIso(isoOfDisplay);
    }
    m_current = &m_backs[current];
}

void RandomStudio::WriteNotes() {
    std::ofstream notes(HostInHome("exposures"));
    // The current back is noted by its position, so MakeBacks has to list the backs in the same
    // order each time.
    notes << m_current - m_backs.data() << '\n';
    for (const Back& back : m_backs) {
        // An unknown exposure is written as zeros behind a 0 flag, which keeps the number of
        // values the same. The body's values follow in its own units, as SetShutterAndAperture
        // takes them, not as codes.
        const Exposure exposure = back.exposure.value_or(Exposure());
        const SimulatedBody body = back.device->GetBody();
        auto* bank = dynamic_cast<CSimulatedBankBack*>(back.device.get());
        notes << back.exposure.has_value() << ' ' << exposure.shutter << ' ' << exposure.aperture << ' '
              << exposure.iso << ' ' << body.shutterMicroseconds << ' ' << body.aperture << ' '
              << (bank ? bank->GetIso() : 0) << '\n';
    }
}

void RandomStudio::MakeBacks(SimulatedDevices& bus) {
    const auto setup = [](std::uint32_t serial, bool isLarge = false) {
        return BackSetup{.serial = serial, .largeSensor = isLarge, .stored = {}};
    };
    m_backs = {{"back3", std::make_shared<CSimulatedBankBack>(setup(2'041'016))},
               {"back3", std::make_shared<CSimulatedBankBack>(setup(2'041'017))},
               {"back3-22", std::make_shared<CSimulatedBankBack>(setup(2'054'022, true))},
               {"back1", std::make_shared<CSimulatedOldBack>(setup(6417))},
               {"back5", std::make_shared<CSimulatedEditionBack>(setup(0))}};
    m_current = m_backs.data();
    // Has to run between making the backs and attaching the cable: it restores their settings and
    // may choose another current back, which is then the one on the cable from the beginning.
    ReadNotes();
    auto& cable = bus.Attach<Cable>(m_current->device);
    m_cable = &cable;
    bus.Attach<CSimulatedScanner>();
}

void RandomStudio::Work(User& user, int start) {
    m_user = &user;
    // Gives each start its own row of rolls without overlap between seeds: seed 4 uses 12, 13 and
    // 14, and seed 5 goes on with 15.
    m_random.seed(kStarts * GetSeed() + start);
    // Such as the end of a live video whose back has gone.
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        std::cerr << "   box " << request.text.String() << '\n';
        return int(IDOK);
    });
    // Every back is watched from the start, as any of them can be plugged in later.
    for (const Back& back : m_backs)
        WatchLight(back);
    m_user->WaitUntilIdle();
    // The start before may have ended with the scanner chosen. The camera has to be chosen again
    // first, or WaitForBack would wait for a back that the program isn't using.
    if (!Form().IsCameraMode()) ComeFromScanner();
    WaitForBack();
    // Only the first start prepares anything. The later ones must find the setups in the program
    // and take the exposures from the notes.
    if (start == 0) {
        PrepareBack(user, false);
        MakeOwnSetups();
        // Taken after the preparation, which may have changed what is shown; from here on Now()
        // can be used.
        m_current->exposure = GetShown();
    }
    StartServer();
    ExpectShown("after the start");
    for (int deeds = kDeedsOfStart; deeds > 0; --deeds) {
        const Deed& deed = Pick(kDeeds);
        std::cerr << ++m_steps << ": " << deed.name << '\n';
        SCOPED_TRACE(std::to_string(m_steps) + ": " + deed.name);
        (this->*deed.act)();
        // Some deeds return while the program is still occupied with the back, and a comparison
        // before it has settled would be too early.
        WaitForBack();
        ExpectShown("afterwards");
        if (m_isBroken) break;
    }
    // Some were still being developed when the next exposure was chosen.
    for (const auto& [file, exposure] : m_taken)
        ExpectStated(file, exposure);
    // Half of the starts end at the scanner, so that the next one can begin without the camera.
    if (Roll(2)) ChooseDevice(user, "Film scanner");
    WriteNotes();
}

TEST_F(RandomStudio, GivesEachPictureItsExposure) {
    Connect([this](SimulatedDevices& bus) { MakeBacks(bus); });
    // Stops at the first start with a failure, since the next would begin with notes that no
    // longer match the program.
    for (int start = 0; start < kStarts && !HasFailure(); ++start)
        Run([&](User& user) { Work(user, start); });
}

}  // namespace
