// Seeded remote clients beside a seeded photographer, with one camera back. Every exposure sees another
// scene, so each file shows for whom it was taken. What a client asks for is in its own files, and the
// person's things are afterwards as they were. See `run` in this folder.
#include <tiffio.h>

#include <QApplication>
#include <QTest>
#include <QWindow>
#include <chrono>
#include <filesystem>
#include <map>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/remote/events.h"
#include "Win/Source/shell/busy.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/fuzz/random_user/numbered_scene.h"
#include "tests/fuzz/random_user/watched_file.h"
#include "tests/support/full_disk.h"
#include "tests/support/remote_client.h"

namespace {

namespace fs = std::filesystem;
using enum EEventType;
using Wish = CEventPutCameraSetupRequest;

// Each takes room in memory, and the next exposures begin anew.
constexpr int kScenes = 5;
// StartServer types it into the setup window and both tests log on with it, so the two ends agree
// as long as they share this constant.
constexpr const char* kPassword = "open sesame";
constexpr const char* kScratchpad = "Pictures/Scratchpad";

// Has to come before a RemoteClient logs on, as the port and the password are known to the program
// only after this. Control 1000 takes the port and 1002 the password.
void StartServer(User& user, std::uint16_t port) {
    user.Choose("Maintenance > Server Setup");
    CWnd& window = user.WaitForWindow("Remote Control");
    user.Enter(user.Control(window, 1000), std::to_string(port));
    user.Enter(user.Control(window, 1002), kPassword);
    user.Click(user.Control(window, "Start Server"));
    user.Click(user.Control(window, "Close"));
}

// Makes an RGB picture of 60 by 40 whose rows go from black to light gray: row 0 has the value 0
// and row 39 has 6 * 39 = 234, which still fits a byte. The fields are set before the first row,
// because libtiff needs the layout to write one. The file is complete only when TIFFClose runs at
// the end of the scope.
void WriteTiff(const std::string& path) {
    constexpr int width = 60, height = 40;
    const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(path.c_str(), "w"), TIFFClose);
    TIFFSetField(file.get(), TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(file.get(), TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(file.get(), TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(file.get(), TIFFTAG_SAMPLESPERPIXEL, 3);
    TIFFSetField(file.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
    TIFFSetField(file.get(), TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(file.get(), TIFFTAG_ROWSPERSTRIP, height);
    for (int y = 0; y < height; ++y) {
        std::vector<std::uint8_t> line(3 * width, static_cast<std::uint8_t>(6 * y));
        TIFFWriteScanline(file.get(), line.data(), y);
    }
}

int GetRounds() {
    return std::stoi(GetVariable("DEEDS", "14"));
}

// Work plays the rounds. In a round the person begins something from kSituations, one or two
// requests go out, an entry of kAccidents may strike, and Check then compares files, exposures and
// settings with what was noted before the clients had their turn.
class RandomClients : public PictureUser {
protected:
    void Work(User& user);

    // Not owned. The test body sets it while it attaches the devices, before Work runs.
    CSimulatedBack* m_back = nullptr;
    // 0 is a bank back, 1 a bank back with a film scanner beside it, 2 an edition back and 3 an
    // old back; seed 6 gives 6 % 4 = 2. It has to stand before m_hasScanner, which is initialized
    // from it.
    const unsigned m_kind = GetSeed() % 4;
    const bool m_hasScanner = m_kind == 1;

private:
    enum Control : UINT { kNameField = 1012, kShutterCombo = 1232 };

    // ---- Clients

    struct Client {
        // Null while the client has no connection, that is after a refusal or after it has left.
        // Work calls the server anew for such a client at the start of the next round.
        std::unique_ptr<RemoteClient> line;
        // What it has asked for, and keeps.
        Wish wishes;
    };
    struct Request {
        int client = 0;
        EEventType type = kSingleShot;
        // All that it has asked for until then.
        Wish wishes;
        // Stays null if the client's line was gone before its answer could be fetched.
        RemoteClient::Response response{};
        bool isAnswered = false;
    };
    // An exposure for the host, or one at the camera. Those of a series count as one.
    struct Exposure {
        // Index into m_scenes, from 0 to kScenes - 1.
        int scene = 0;
        // True if the exposure came while PressShutter was running, so its picture belongs to the
        // person and not to a client.
        bool isAtCamera = false;
        // What the camera body was set to at that moment, kept for comparing the real shutter time
        // with the one the file claims.
        SimulatedBody body;
    };

    void CallServer(int client);
    void SendRequests();
    Wish MakeWish();
    void Receive();

    // ---- What the person is at. The second function ends it.

    struct Situation {
        const char* name;
        // Runs before the requests are sent. What it leaves unfinished is for `end`, which comes
        // either before the program's clock moves on or after the responses.
        void (RandomClients::*begin)();
        void (RandomClients::*end)();
        // Nobody waits for its end.
        bool isLeft = true;
    };
    static const Situation kSituations[];

    void DoNothing() {}
    void LookAtOlder();
    void ChangeShown();
    void OpenSheet();
    // Cancel, so that the sheet changes nothing the person would find different afterwards.
    void CloseSheet() { m_user->Click(m_user->Control(*m_dialog, IDCANCEL)); }
    void BeginName();
    void EndName();
    void BeginSize();
    void EndSize();
    void PullCrop();
    void ReleaseCrop();
    void SelectSome();
    void WatchLiveVideo();
    void ChooseType();
    void ChooseExposure();
    void ShowFolder();
    void BeginByline();
    void EndByline();
    void OpenTiff();
    void SaveShown();
    void SelectOne();
    void DeleteIt();
    void ChooseScanner();
    void ChooseBack();

    // ---- What else happens, at any moment

    struct Accident {
        const char* name;
        // For an accident at the device it runs inside the back's answer filter, in the middle of
        // a command; otherwise Work calls it directly.
        void (RandomClients::*strike)();
        // With any command of the host; else it is the person's, between any two messages.
        bool isAtDevice = true;
        // If true the round isn't calm, and then a client may get an error. At the device, only
        // accidents with this flag are put into the answer filter, so "nothing" leaves the back
        // alone.
        bool mayFail = false;
    };
    static const Accident kAccidents[];

    void PressShutter();
    // Both releases fall into the same command of the host, so the second follows before the first
    // could be fetched. Work notes this as m_isReleasedTwice.
    void PressTwice() { PressShutter(), PressShutter(); }
    void PullCable() { m_back->Unplug(); }
    void ExchangeBack();
    void FailCommand() { m_back->Inject({.kind = Fault::Kind::SenseError}); }
    void StayBusy() { m_back->Inject({.kind = Fault::Kind::Busy, .count = 2}); }
    void CutAnswer() { m_back->Inject({.kind = Fault::Kind::ShortAnswer}); }
    // The disk stays full until Settle resets m_fullDisk, so it also covers the rest of the
    // requests.
    void FillDisk() { m_fullDisk.emplace(1'000'000); }
    // Needs a sent request; SendRequests makes at least one, so front() exists. The client's
    // requests then stay unanswered, and CheckResponse passes over them.
    void LeaveServer() { m_clients[m_requests.front().client].line.reset(); }
    void ClickTurn();

    // ---- The rules

    // What a client has to leave alone.
    struct Mind {
        std::string type, folder, name, shutter, aperture, crop;
        float iso = 0;
        std::int32_t exposure = 0, fNumber = 0;
        // As the camera has them, for what is released there.
        std::uint32_t microseconds = 0, opening = 0;
        // Check compares whole minds with EXPECT_EQ, so a new field is guarded as soon as it is
        // here and ReadMind fills it. It should be added to PrintTo too, or a difference in it
        // can't be seen in the output.
        bool operator==(const Mind&) const = default;
        friend void PrintTo(const Mind& mind, std::ostream* out) {
            *out << mind.type << " | " << mind.folder << " | " << mind.name << " | " << mind.shutter << " | "
                 << mind.aperture << " | ISO " << mind.iso << " | codes " << mind.exposure << ' '
                 << mind.fNumber << " | camera " << mind.microseconds << " us f/" << mind.opening
                 << " | crop " << mind.crop;
        }
    };
    Mind ReadMind() const;
    void NoteMind();
    void Expose(Shot& shot, const SimulatedBody& body);
    void Settle();
    void Check();
    void CheckByline();
    void CheckResponse(const Request& request, std::set<fs::path>& files);
    void CheckExposure(const Request& request, const fs::path& file, const Exposure& exposure);
    int FindSceneOf(const fs::path& file) const;
    std::set<fs::path> ListFiles() const;
    // The look as the program holds it in memory, which may be ahead of what the file has.
    static std::string GetLookInUse() { return DescribeLook(*GetImageCorrection(), *GetImageDescription()); }
    // Empty if the current picture has no file of its own, as with a preview or an opened TIFF.
    // Callers use the empty path as "nothing to look up".
    static fs::path GetShown() {
        return Flow().IsCurrentImageReal() ? HostPath(Flow().GetCurrentImageSpec().GetFullPath()) : "";
    }
    static CFileSpec SpecOf(const fs::path& path) { return MakeFileSpec(ProgramPath(path.string())); }
    std::vector<fs::path> ListOwn() const;
    void Pause(int milliseconds);
    void Mouse(QTest::MouseAction action, CWnd& window, CPoint point);

    const std::uint16_t m_port = RemoteClient::FindFreePort();
    // Two of them; SendRequests takes the second for about one request in four.
    std::array<Client, 2> m_clients;
    std::vector<Request> m_requests;
    std::vector<std::shared_ptr<COpticalImage>> m_scenes;
    // Exposures of this round for which no file has been found yet. Expose adds them, the checks
    // take out each one that is matched, and Check empties the rest.
    std::vector<Exposure> m_exposures;
    int m_lastScene = 0;
    // Set just around the back's PressShutter, so that Expose can tell the person's exposures from
    // the host's.
    bool m_isPressing = false;
    // Kept apart from m_lastScene, because a release at the camera in the middle of a series moves
    // that one on.
    int m_sceneOfHost = 0;
    std::optional<FullDisk> m_fullDisk;
    // What the server offers, asked for once at the start. Its entries have the form code!text:
    // the code goes into a request, the text is what the program shows.
    CEventGetCameraSetupResponse m_offered;
    CWnd* m_dialog = nullptr;
    // The text that a situation types in two parts. BeginSize leaves it empty to tell EndSize that
    // there is nothing to finish.
    std::string m_text;
    // The settings as the person last had them. The clients must leave them so, and what a client
    // didn't ask for is expected from here.
    Mind m_mind;
    // All files there are, and how the person has left their pictures.
    std::map<fs::path, std::string> m_looks;
    // The picture whose Properties window is open, or empty if there is none. EndByline and
    // CheckByline do nothing when it is empty.
    fs::path m_described;
    std::string m_byline;
    // Counts for clients and person together, so that no two names, bylines or saved files get the
    // same number.
    int m_names = 0;
    // False if something may go wrong in this round; then errors, and pictures that no client can
    // claim, are accepted.
    bool m_isCalm = true;
    bool m_losesPower = false;
    bool m_isReleasedTwice = false;
    bool m_hadTiff = false;
    // With the film scanner.
    bool m_isAway = false;
    // The picture that SelectOne chose, the single one that DeleteIt may remove.
    fs::path m_selected;
    // The program may notice it only in the next round.
    bool m_isOtherBack = false;
    // Carries the exchange into the following round. After a strike in round 3, m_isOtherBack is
    // true in the checks of rounds 3 and 4 and false again in round 5.
    bool m_isOtherBackSoon = false;
    // Static, because the callback that answers message boxes captures nothing. Work clears it at
    // the start of a round.
    static inline bool s_wasTold = false;
    // By the person, meanwhile.
    fs::path m_changed;
};

// ---- Clients

void RandomClients::CallServer(int client) {
    // Drops the old line and the old wishes together: a new connection starts with nothing asked
    // for, so the expectations have to start anew as well.
    m_clients[client] = {};
    // The client and the program live in the same process. While the client waits, WaitUntil keeps
    // the program going, without which no answer would come.
    m_clients[client].line =
        std::make_unique<RemoteClient>(m_port, [this](const auto& done) { m_user->WaitUntil(done); });
    EXPECT_EQ(m_clients[client].line->LogOn(kPassword)->m_lLumiVistaErrorCode, eErrorOK) << "Broken: logon";
}

// Each part is left out at random, and what is left out keeps the Wish's own "same" value.
// CheckExposure and CheckResponse rely on that value to know what wasn't asked for.
Wish RandomClients::MakeWish() {
    Wish wish;
    const auto pick = [this](const std::vector<std::string>& list) { return list[Roll(std::ssize(list))]; };
    // For 7!1/60 it gives 1/60. An entry without the mark comes back whole, since npos + 1 is 0.
    const auto getText = [](const std::string& entry) { return entry.substr(entry.find('!') + 1); };
    if (Roll(2) && !m_offered.m_ShutterSpeeds.empty()) {
        std::string shutter = pick(m_offered.m_ShutterSpeeds);
        // Draws again until it is a fraction of a second, so the offered list must have at least
        // one such time.
        while (!getText(shutter).starts_with("1/"))
            shutter = pick(m_offered.m_ShutterSpeeds);
        // std::stoi stops at the exclamation mark, so 7!1/60 gives the code 7.
        wish.m_nShutterSpeed = std::stoi(shutter);
    }
    if (Roll(2) && !m_offered.m_Apertures.empty()) wish.m_nAperture = std::stoi(pick(m_offered.m_Apertures));
    // The request carries the ISO in hundredths: the text 200 is sent as 20000, and CheckExposure
    // divides by 100 again.
    if (Roll(2) && !m_offered.m_ISOs.empty()) wish.m_sISO = getText(pick(m_offered.m_ISOs)) + "00";
    if (Roll(4)) wish.m_sImageName = "Vase" + std::to_string(++m_names);
    // "shoot" stands twice, so that it comes up more often and the two clients often meet in one
    // folder.
    constexpr const char* folders[] = {"shoot", "shoot", "other", kScratchpad};
    if (Roll(4)) wish.m_sImagePath = HostInHome(Pick(folders));
    return wish;
}

void RandomClients::SendRequests() {
    m_requests.clear();
    // Without more than two offered types there is no series to ask for, and a multi-shot request
    // is sent as a single shot instead.
    const bool canTakeSeries = m_offered.m_CaptureTypes.size() > 2;
    // Roll(3) / 2 is 0 for 0 and 1, and 1 for 2, so two rounds in three have one request and the
    // others two.
    for (int count = 1 + Roll(3) / 2; count > 0; --count) {
        constexpr EEventType types[] = {kSingleShot, kSingleShot, kSingleShot, kSingleShot,    kSingleShot,
                                        kSingleShot, kPreview,    kMultiShot,  kPutCameraSetup};
        Request request{.client = Roll(4) == 0, .type = Pick(types), .wishes = {}};
        if (request.type == kMultiShot && !canTakeSeries) request.type = kSingleShot;
        Client& client = m_clients[request.client];
        Wish wish = MakeWish();
        // The server keeps what a client asked for earlier, so only the parts that this wish sets
        // replace the old ones. A client that asked for an aperture and now just sends a name is
        // still due that aperture.
        Wish& all = client.wishes;
        if (wish.m_nShutterSpeed != Wish::kSameNumber) all.m_nShutterSpeed = wish.m_nShutterSpeed;
        if (wish.m_nAperture != Wish::kSameNumber) all.m_nAperture = wish.m_nAperture;
        if (wish.m_sISO != Wish::kSameText) all.m_sISO = wish.m_sISO;
        if (wish.m_sImageName != Wish::kSameText) all.m_sImageName = wish.m_sImageName;
        if (wish.m_sImagePath != Wish::kSameText) all.m_sImagePath = wish.m_sImagePath;
        // A copy as of now, because a second request of the same client may change the wishes
        // further before the first is checked.
        request.wishes = all;
        std::fprintf(stderr, "   client %d: %s %s into %s, %d %d %s\n", request.client,
                     GetEventName(request.type).c_str(), all.m_sImageName.c_str(), all.m_sImagePath.c_str(),
                     all.m_nShutterSpeed, all.m_nAperture, all.m_sISO.c_str());
        // Only the new wish is sent, not the sum of all; that the server adds it to the earlier
        // ones is part of what is tested.
        client.line->Send(request.type, std::move(wish));
        m_requests.push_back(std::move(request));
    }
}

void RandomClients::Receive() {
    for (Request& request : m_requests) {
        Client& client = m_clients[request.client];
        // A refusal drops the line below, so a second request of the same client in this round
        // stays unanswered.
        if (client.line) request.response = client.line->Receive();
        request.isAnswered = request.response != nullptr;
        if (!request.isAnswered) continue;
        std::fprintf(stderr, "   response %d %s\n", request.response->m_lLumiVistaErrorCode,
                     request.response->m_sReason.c_str());
        // After a refusal it doesn't know what holds for its next shots, and calls again.
        if (request.response->m_lLumiVistaErrorCode != eErrorOK) client.line.reset();
    }
}

// ---- What the person is at

void RandomClients::LookAtOlder() {
    // Only pictures that were there at the last check, so the person doesn't open a file that a
    // client is just getting.
    const std::vector<fs::path> files = ListOwn();
    if (files.empty()) return;
    const fs::path file = files[Roll(static_cast<int>(files.size()))];
    std::fprintf(stderr, "   %s\n", file.c_str());
    m_user->Do([spec = SpecOf(file)] { Form().ShowImage(spec); });
    WaitForPicture(*m_user);
}

// The changes made here are the person's own. NoteMind takes the look over afterwards, so they
// aren't held against a client.
void RandomClients::ChangeShown() {
    LookAtOlder();
    if (!View().HasImage()) return;
    if (Roll(2)) Turn();
    if (Roll(2)) DrawCrop();
    if (Roll(2)) MoveSlider();
}

void RandomClients::OpenSheet() {
    constexpr const char* sheets[] = {"Devices", "Preferences", "Setup"};
    const char* sheet = Pick(sheets);
    // The command may be disabled while the program is busy, so wait until it can be chosen.
    m_user->WaitUntil([&] { return m_user->CanChoose(sheet); });
    m_user->Choose(sheet);
    m_dialog = &m_user->WaitForWindow(sheet);
}

void RandomClients::BeginName() {
    if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    m_user->Click(m_user->Control(*GetApp()->GetBrowserWindow(), kNameField));
    m_user->Press('A', User::kControl);
    m_text = "Child" + std::to_string(++m_names);
    // Leaves the name half typed: of Child7 the field has Chil when the clients' turn comes.
    // CheckResponse compares just these four characters for that reason.
    m_user->Type(m_text.substr(0, 4));
}

void RandomClients::EndName() {
    m_user->Type(m_text.substr(4));
    m_user->Press(VK_RETURN);
    // Set here by hand, because after a late end NoteMind isn't called again before Check compares
    // the name.
    m_mind.name = m_text;
}

void RandomClients::BeginSize() {
    m_text.clear();
    // Typing a size changes this picture, so Check doesn't compare its look in this round but
    // reads it again.
    m_changed = GetShown();
    CWnd& width = m_user->Control(Form(), FormItem::kWidth);
    if (!View().HasImage() || !width.IsWindowEnabled()) return;
    m_user->DoubleClick(width, {10, 10});
    m_user->Press('A', User::kControl);
    m_user->Type("1");
    // Nothing reads the digits; a text that isn't empty tells EndSize that the field has a 1 and
    // waits for its 2.
    m_text = "12";
}

void RandomClients::EndSize() {
    if (m_text.empty()) return;
    m_user->Type("2");
    m_user->Press(VK_RETURN);
}

void RandomClients::Mouse(QTest::MouseAction action, CWnd& window, CPoint point) {
    window.ClientToScreen(&point);
    // The QPointer becomes null if the window is destroyed before the event is delivered. The
    // point goes through screen coordinates, as the native window can lie elsewhere than the child
    // window it was given for.
    m_user->Do([action, point, window = QPointer(NativeWindow::WidgetOf(&window)->window()->windowHandle())] {
        if (window)
            QTest::mouseEvent(action, window, Qt::LeftButton, {}, window->mapFromGlobal(ToQPoint(point)));
    });
}

// Leaves the button down after the first move. The table marks it as one that isn't left, so
// ReleaseCrop follows before the program's clock is moved on.
void RandomClients::PullCrop() {
    if (!View().HasImage()) return;
    m_user->Click(m_user->Control(Form(), FormItem::kWidth), {10, 10});
    Mouse(QTest::MousePress, View(), ToView({0.2, 0.2}));
    Mouse(QTest::MouseMove, View(), ToView({0.5, 0.6}));
}

void RandomClients::ReleaseCrop() {
    Mouse(QTest::MouseMove, View(), ToView({0.7, 0.8}));
    Mouse(QTest::MouseRelease, View(), ToView({0.7, 0.8}));
}

void RandomClients::SelectSome() {
    if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    m_user->Do([this] {
        CThumbnailHandlerPC& model = *Form().GetThumbnailHandler();
        for (std::int32_t index = 0; index < model.GetImageCount(); ++index)
            model.SetSelected(index, Roll(2));
        model.UpdateControls();
    });
}

void RandomClients::WatchLiveVideo() {
    if (!m_user->CanChoose("Window > Live Video")) return;
    m_user->Choose("Window > Live Video");
    Pause(300);
}

// The list shows the text after the exclamation mark, without the code. There must be at least one
// offered type.
void RandomClients::ChooseType() {
    const std::vector<std::string>& types = m_offered.m_CaptureTypes;
    const std::string type = types[Roll(static_cast<int>(types.size()))];
    m_user->Select(m_user->Control(Form(), kTypeCombo), type.substr(type.find('!') + 1));
}

void RandomClients::ChooseExposure() {
    CWnd& window = Open("Exposure");
    CWnd* shutter = window.GetDlgItem(kShutterCombo);
    // Not every device lets the time be chosen here; then the person goes without.
    if (!shutter || !shutter->IsWindowEnabled()) return;
    constexpr const char* times[] = {"1/30", "1/60", "1/125"};
    m_user->Select(*shutter, Pick(times));
}

void RandomClients::ShowFolder() {
    constexpr const char* folders[] = {"mine", kScratchpad};
    const CFileSpec folder = MakeFileSpec(ProgramPath(HostInHome(Pick(folders)) + "/"));
    m_user->Do([&] { Form().GetThumbnailHandler()->ShowFolder(folder); });
    WaitForPicture(*m_user);
}

void RandomClients::BeginByline() {
    constexpr UINT byline = 1662;
    // Cleared first, so that after an early return neither EndByline nor CheckByline looks for a
    // window that wasn't opened.
    m_described.clear();
    if (GetShown().empty()) LookAtOlder();
    // While Thumbnails is in front the command is for what is selected there.
    m_user->Do([] { AfxGetMainWnd()->SetForegroundWindow(); });
    if (GetShown().empty() || !m_user->CanChoose("File > Properties")) return;
    m_described = GetShown();
    m_user->Choose("File > Properties");
    m_dialog = &m_user->WaitForWindow("Properties - ");
    m_user->Click(m_user->Control(*m_dialog, byline));
    m_user->Press('A', User::kControl);
    m_byline = "Author" + std::to_string(++m_names);
    // Types Aut of Author5; the rest comes in EndByline, maybe after a client has had its pictures
    // taken.
    m_user->Type(m_byline.substr(0, 3));
}

void RandomClients::EndByline() {
    if (m_described.empty()) return;
    m_user->Type(m_byline.substr(3));
    // Tab leaves the field, which is how the program learns that the text is complete. The window
    // stays open until CheckByline closes it.
    m_user->Press(VK_TAB);
    m_user->WaitUntilIdle();
}

void RandomClients::OpenTiff() {
    m_user->Do([this] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
    WaitForPicture(*m_user);
    Turn();
}

void RandomClients::SaveShown() {
    if (GetShown().empty()) LookAtOlder();
    if (GetShown().empty()) return;
    // The answer has to be there before the click that opens the dialog. The saved TIFF lies
    // outside the watched folders and isn't a .qvx, so ListFiles doesn't count it.
    m_user->ExpectFileDialog({InHome("saved" + std::to_string(++m_names) + ".tif")});
    m_user->Click(m_user->Control(Form(), kSaveButton));
}

void RandomClients::SelectOne() {
    if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    const CThumbnailHandlerPC& model = *Form().GetThumbnailHandler();
    m_selected.clear();
    if (model.GetImageCount() == 0) return;
    // The file is remembered and not its index, because the list can change before the selection
    // is set; the index is looked up again at that moment.
    const CFileSpec file = model.GetImage(Roll(model.GetImageCount()))->GetFileSpec();
    m_selected = HostPath(file.GetFullPath());
    std::fprintf(stderr, "   %s\n", m_selected.c_str());
    m_user->Click(*GetApp()->GetBrowserWindow(), {5, 5});
    m_user->Do([&file] {
        CThumbnailHandlerPC& list = *Form().GetThumbnailHandler();
        list.SetSelected(CThumbnailHandler::kAllImages, false);
        list.SetSelected(list.FindImageIndex(file, ImageList::kVisible), true);
        list.UpdateControls();
    });
}

// With Shift it asks nothing, unless it may be another one by now.
void RandomClients::DeleteIt() {
    if (m_selected.empty()) return;
    CWnd& button = m_user->Control(*GetApp()->GetBrowserWindow(), "Delete...");
    if (!button.IsWindowEnabled()) return;
    // The list before and after the click shows which files are gone, whatever the program
    // believes it deleted.
    const std::set<fs::path> before = ListFiles();
    m_user->Click(button, User::kMiddle, User::kShift);
    // If the program asks after all, the person cancels and nothing may be deleted, so there is
    // nothing to compare.
    for (CWnd* window : CWnd::GetTopLevelWindows())
        if (window->IsWindowVisible() && window->GetWindowText().Find("Recycle") >= 0)
            return m_user->Click(m_user->Control(*window, IDCANCEL));
    m_user->WaitUntilIdle();
    const std::set<fs::path> now = ListFiles();
    for (const fs::path& file : before) {
        if (now.contains(file)) continue;
        std::fprintf(stderr, "   deleted %s\n", file.c_str());
        EXPECT_EQ(file, m_selected) << "Lost: another picture was deleted";
        // Without this Check would report the file as lost.
        m_looks.erase(file);
    }
}

void RandomClients::ChooseScanner() {
    if (!m_hasScanner) return;
    // From here on NoteMind keeps what it had, since with the scanner the form shows other
    // settings. Check compares only after ChooseBack has returned to the camera.
    m_isAway = true;
    ChooseDevice(*m_user, "Film scanner");
}

void RandomClients::ChooseBack() {
    if (!m_isAway) return;
    // Nobody chooses one whose cable is out.
    m_back->SetAnswerFilter({});
    // An accident may have pulled the cable while the scanner was in use. The filter goes first,
    // so that no further accident strikes during the change.
    m_back->Plug();
    ChooseDevice(*m_user, "Camera back");
    m_isAway = false;
}

// The entries with false end before the clock moves on. Changing a picture is listed twice, so it
// comes up more often.
const RandomClients::Situation RandomClients::kSituations[] = {
    {"nothing", &RandomClients::DoNothing, &RandomClients::DoNothing},
    {"look at an older picture", &RandomClients::LookAtOlder, &RandomClients::DoNothing},
    {"change a picture", &RandomClients::ChangeShown, &RandomClients::DoNothing},
    {"change another picture", &RandomClients::ChangeShown, &RandomClients::DoNothing},
    {"open a sheet", &RandomClients::OpenSheet, &RandomClients::CloseSheet, false},
    {"type a name", &RandomClients::BeginName, &RandomClients::EndName},
    {"type a size", &RandomClients::BeginSize, &RandomClients::EndSize},
    {"pull a crop", &RandomClients::PullCrop, &RandomClients::ReleaseCrop, false},
    {"select some", &RandomClients::SelectSome, &RandomClients::DoNothing},
    {"watch live video", &RandomClients::WatchLiveVideo, &RandomClients::DoNothing},
    {"choose a type", &RandomClients::ChooseType, &RandomClients::DoNothing},
    {"choose an exposure", &RandomClients::ChooseExposure, &RandomClients::DoNothing},
    {"show a folder", &RandomClients::ShowFolder, &RandomClients::DoNothing},
    {"type a byline", &RandomClients::BeginByline, &RandomClients::EndByline},
    {"turn an opened TIFF", &RandomClients::OpenTiff, &RandomClients::DoNothing},
    {"save a picture", &RandomClients::SaveShown, &RandomClients::DoNothing},
    {"delete a picture", &RandomClients::SelectOne, &RandomClients::DeleteIt},
    {"choose the scanner", &RandomClients::ChooseScanner, &RandomClients::ChooseBack},
};

// ---- What else happens

void RandomClients::PressShutter() {
    // The back calls Expose from within PressShutter, so the flag must be up before the call and
    // down again right after it.
    m_isPressing = true;
    m_back->PressShutter();
    m_isPressing = false;
}

// It shows its own ISO. For an old one somebody would have to choose the camera again.
void RandomClients::ExchangeBack() {
    // For the old back the exchange is only a pulled cable, and m_isOtherBack stays false, so
    // Check then expects crop and type unchanged.
    if (m_kind == 3) return PullCable();
    m_isOtherBack = m_isOtherBackSoon = true;
    m_back->BecomeAnother(4711 + Roll(2));
    // The new back gets the ISO the person had, because otherwise its own would show up in Check
    // as a changed setting. Where the cast fails there is none to set.
    if (auto* back = dynamic_cast<CSimulatedBankBack*>(m_back)) back->SetIso(std::lround(m_mind.iso));
}

void RandomClients::ClickTurn() {
    // Nobody sees a picture and clicks for it in less.
    CFileSpec seen;
    std::uint64_t since = 0;
    m_user->WaitUntil([&] {
        const CFileSpec shown = Flow().GetCurrentImageSpec();
        // The time begins again with each change of the picture. If the last change was at tick
        // 1000, the click comes at 1351 or later.
        if (!shown.IsEqual(seen)) since = GetTickCount64();
        seen = shown;
        return GetTickCount64() - since > 350;
    });
    // Noted before the click, so that Check doesn't take the turned picture for one that a client
    // has changed.
    m_changed = GetShown();
    CWnd* button = Form().GetDlgItem(FormItem::kRotateRight);
    // A disabled window on top, as behind a modal dialog, takes no clicks from a person either.
    if (button->IsWindowEnabled() && button->GetTopLevelParent()->IsWindowEnabled()) m_user->Click(*button);
}

// "Nothing" has to stay first, because Work takes entry 0 for every round without an accident.
// Turning a picture is the one real accident after which the clients must still get what they
// asked for.
const RandomClients::Accident RandomClients::kAccidents[] = {
    {"nothing", &RandomClients::DoNothing},
    {"press the shutter", &RandomClients::PressShutter, true, true},
    {"press the shutter", &RandomClients::PressShutter, true, true},
    {"press the shutter twice", &RandomClients::PressTwice, true, true},
    {"pull the cable", &RandomClients::PullCable, true, true},
    {"exchange the back", &RandomClients::ExchangeBack, true, true},
    {"fail a command", &RandomClients::FailCommand, true, true},
    {"be busy", &RandomClients::StayBusy, true, true},
    {"cut an answer", &RandomClients::CutAnswer, true, true},
    {"fill the disk", &RandomClients::FillDisk, true, true},
    {"leave the server", &RandomClients::LeaveServer, false, true},
    {"click Turn", &RandomClients::ClickTurn, false, false},
};

// ---- The rules

// Called for each exposure, maybe by another thread.
void RandomClients::Expose(Shot& shot, const SimulatedBody& body) {
    if (!shot.image) return;
    // A series moves the sensor, and begins without.
    const bool isFurther = !m_isPressing && (shot.shift.x != 0 || shot.shift.y != 0);
    // The later shots of a series have a shift and come here as further ones. They add no exposure
    // and get the scene of the first.
    if (!isFurther) {
        // After scene 4 comes 0 again. Within one round the numbers tell the exposures apart as
        // long as there are no more than kScenes of them.
        m_lastScene = (m_lastScene + 1) % kScenes;
        m_exposures.push_back({m_lastScene, m_isPressing, body});
        if (!m_isPressing) m_sceneOfHost = m_lastScene;
    }
    // If a series began with scene 2 and the shutter is then pressed for scene 3, the next shifted
    // shot gets 2 again. Otherwise one file would be put together from two scenes.
    shot.image = m_scenes[m_isPressing ? m_lastScene : m_sceneOfHost];
    // Also with the highest ISO it isn't too light.
    shot.exposure = 0.12f;
}

// Gathers the settings from where a person would see them, from the image description and from the
// camera body itself, so that a change in just one of these places is found.
RandomClients::Mind RandomClients::ReadMind() const {
    Mind mind;
    mind.type = Form().GetDlgItemText(kTypeCombo).String();
    const CWnd& browser = *GetApp()->GetBrowserWindow();
    mind.folder = HostPath(Form().GetThumbnailHandler()->GetCurrentFolder().GetFullPath());
    mind.name = browser.GetDlgItemText(kNameField).String();
    mind.shutter = std::to_string(Form().GetRemoteShutterSpeed());
    mind.aperture = std::to_string(Form().GetRemoteAperture());
    mind.iso = GetImageDescription()->GetISO();
    mind.exposure = GetImageDescription()->GetExposure();
    mind.fNumber = GetImageDescription()->GetAperture();
    mind.microseconds = m_back->GetBody().shutterMicroseconds;
    mind.opening = m_back->GetBody().aperture;
    // As parts of the whole: a Micro Step has twice the pixels on each side.
    const CImageDescription& description = *GetImageDescription();
    // Without a file the width is that of the next capture: pixels divided by the resolution,
    // times 2.54, so 3000 pixels at 300 give 25.4. With a file it is the width of the active
    // source.
    const double whole = GetShown().empty()
                             ? Flow().GetSizeOfNextCapture().width * 2.54 / description.GetResolution()
                             : GetImageData()->GetActiveSource()->GetMaxWidth();
    // Each side is rounded to 200ths of the width, also top and bottom. A side of 5 in a width of
    // 10 gives 100, and small differences from rounding disappear.
    for (const float side : {description.GetCropLeft(), description.GetCropTop(), description.GetCropRight(),
                             description.GetCropBottom()})
        mind.crop += std::to_string(std::lround(200 * side / whole)) + ' ';
    return mind;
}

// Takes the present state as the person's, but only if no client can have touched it yet. In the
// other cases the older note stays, which is stricter: whatever the client has changed is then
// found by Check.
void RandomClients::NoteMind() {
    if (m_isAway) return;
    // A back that is polled slowly makes the clock hurry, and the client may be at it already.
    if (IsRemoteRequestRunning()) return;
    // A response that has arrived but wasn't fetched means that the request has already run.
    for (const Request& request : m_requests)
        if (m_clients[request.client].line && m_clients[request.client].line->HasResponse()) return;
    m_mind = ReadMind();
    // Taken from memory, because a change the person has just made need not be in the file yet.
    // Only known files are updated, none is added here.
    if (m_looks.contains(GetShown())) m_looks[GetShown()] = GetLookInUse();
}

std::set<fs::path> RandomClients::ListFiles() const {
    std::set<fs::path> files;
    // The four folders must exist, as directory_iterator throws for one that doesn't. Folders
    // below them aren't searched.
    for (const char* folder : {kScratchpad, "shoot", "other", "mine"})
        for (const auto& entry : fs::directory_iterator(HostInHome(folder)))
            if (entry.path().extension() == ".qvx") files.insert(entry.path());
    return files;
}

std::vector<fs::path> RandomClients::ListOwn() const {
    std::vector<fs::path> files;
    for (const auto& [file, look] : m_looks)
        files.push_back(file);
    return files;
}

void RandomClients::Pause(int milliseconds) {
    // Real time, unlike m_clock, which Work moves forward by hand. The program goes on working
    // during the wait.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    m_user->WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
}

// -1 for a file without a picture.
int RandomClients::FindSceneOf(const fs::path& path) const {
    // Recognizes a scene by its colors. The preview is divided into kFields by kFields fields,
    // each field's mean becomes a level, and FindScene compares the levels with the numbered
    // scenes.
    CRawImageFile file(SpecOf(path));
    std::int32_t width = 10'000, height = 10'000;
    // The first call has no room for samples and is there for the size; the second fills a buffer
    // made from that width and height, with three channels for each pixel.
    if (file.ReadPreviewImage({}, PreviewDepth::k16Bit, width, height) != RawFileStatus::kOK) return -1;
    std::vector<std::uint16_t> samples(std::size_t(3) * width * height);
    if (file.ReadPreviewImage(samples, PreviewDepth::k16Bit, width, height) != RawFileStatus::kOK) return -1;
    Fields fields;
    for (int field = 0; field < kFields * kFields; ++field) {
        std::array<double, 3> sums{};
        int count = 0;
        // The integer division puts the borders so that neighbors meet without a gap. With 10 rows
        // and 4 fields, field row 1 would go from 10 / 4 = 2 up to, but not including, 20 / 4 = 5,
        // where row 2 begins.
        for (int y = field / kFields * height / kFields; y < (field / kFields + 1) * height / kFields; ++y) {
            for (int x = field % kFields * width / kFields; x < (field % kFields + 1) * width / kFields;
                 ++x) {
                for (int channel = 0; channel < 3; ++channel)
                    sums[channel] += samples[std::size_t(3) * (std::size_t(y) * width + x) + channel];
                ++count;
            }
        }
        Rgb level{};
        // The root brings 16-bit means to a scale of 0 to 511: a mean of 10000 gives 200. A
        // preview smaller than the fields can leave one empty, and then the count of 1 avoids a
        // division by zero.
        for (int channel = 0; channel < 3; ++channel)
            level[channel] = static_cast<int>(2 * std::sqrt(sums[channel] / std::max(count, 1)));
        fields.push_back(level);
    }
    const FoundScene found = FindScene(fields, kScenes);
    // A poor likeness counts as no scene, so a damaged or mixed picture isn't given to some
    // exposure by chance.
    return found.likeness > 0.8 ? found.number : -1;
}

// Brings the program to rest so that files and settings can be compared. The situation must have
// ended by now, since the first wait needs the camera in use again.
void RandomClients::Settle() {
    // The obstacles go first: with a full disk, a filter or a fault still there, the waits below
    // might not end.
    m_fullDisk.reset();
    m_back->SetAnswerFilter({});
    m_back->ClearFaults();
    // After a pulled cable or an exchange the program hears of the device again only through this
    // message.
    if (m_losesPower) AnnounceDeviceChange(*m_user);
    m_user->WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture() && !CBusyLock::IsBusy(); });
    // A back that was away, or was used, is asked again.
    Pause(m_isCalm ? 300 : 1500);
    // The same conditions once more, because the pause may have started new work. Settings that
    // are still unread or a fetch that failed would let Check compare too early.
    m_user->WaitUntil([] {
        return Form().IsCameraInUse() && Form().CanCapture() && !CBusyLock::IsBusy() &&
               !Flow().GetCamera()->GetProtocol()->HasUnreadSettings() && !Flow().HasFailedFetch();
    });
    WaitForPicture(*m_user);
    // Check reads the files from disk, so tasks that may still write them have to be finished.
    m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
}

void RandomClients::CheckExposure(const Request& request, const fs::path& file, const Exposure& exposure) {
    CRawImageFile picture(SpecOf(file));
    const CImageSetting* setting = picture.GetCurrentSetting();
    ASSERT_NE(setting, nullptr) << "Broken: " << file;
    const CImageDescription& description = *setting->GetDescription();
    const Wish& wish = request.wishes;
    // Where the client left a value open, the file must have the person's own one.
    const auto expect = [&](const char* what, std::int32_t value, std::int32_t wanted, std::int32_t own) {
        EXPECT_EQ(value, wanted == Wish::kSameNumber ? own : wanted) << "Broken: " << what << " of " << file;
    };
    expect("shutter", description.GetExposure(), wish.m_nShutterSpeed, m_mind.exposure);
    expect("aperture", description.GetAperture(), wish.m_nAperture, m_mind.fNumber);
    const float iso = wish.m_sISO == Wish::kSameText ? m_mind.iso : std::stof(wish.m_sISO) / 100;
    EXPECT_NEAR(description.GetISO(), iso, 0.1) << "Broken: ISO of " << file;
    if (!Flow().GetCamera()->BodyHasShutterControl()) return;
    // Compares what the camera really did with what the file says. Only the offered entry with the
    // file's code counts, and only if it is a fraction of a second.
    for (const std::string& entry : m_offered.m_ShutterSpeeds) {
        const std::string text = entry.substr(entry.find('!') + 1);
        if (std::stoi(entry) != description.GetExposure() || !text.starts_with("1/")) continue;
        // Each + is a third of a stop more.
        const double wanted =
            1e6 / std::stod(text.substr(2)) * std::exp2(std::ranges::count(text, '+') / 3.0);
        // For 1/60+ std::stod reads 60 and stops at the plus. 1e6 / 60 is 16667 microseconds,
        // times 2^(1/3) about 21000, and a tenth more or less is accepted.
        EXPECT_NEAR(exposure.body.shutterMicroseconds, wanted, 0.1 * wanted) << "Broken: time of " << file;
    }
}

// Takes the request's file out of the new ones.
void RandomClients::CheckResponse(const Request& request, std::set<fs::path>& files) {
    if (!request.isAnswered) return;
    const std::int32_t error = request.response->m_lLumiVistaErrorCode;
    // In a calm round there is no excuse: each answered request must have succeeded.
    EXPECT_TRUE(error == eErrorOK || !m_isCalm)
        << "Broken: the client gets " << error << ' ' << request.response->m_sReason;
    // These two aren't expected to leave a file, so there is none to look for.
    if (request.type == kPutCameraSetup || request.type == kPreview) return;
    const bool isOwnName = request.wishes.m_sImageName != Wish::kSameText;
    const bool isOwnFolder = request.wishes.m_sImagePath != Wish::kSameText;
    const std::string folder = isOwnFolder ? request.wishes.m_sImagePath : m_mind.folder;
    // The person's may have been half typed.
    const std::string name = isOwnName ? request.wishes.m_sImageName + ' ' : m_mind.name.substr(0, 4);
    // A name the client chose is followed by a space in the comparison, so that Vase1 doesn't also
    // match the file of Vase12.
    const auto hasPlace = [&](const fs::path& file) {
        return fs::equivalent(file.parent_path(), folder) && file.filename().string().starts_with(name);
    };
    const auto isOfClient = [&](const fs::path& file) {
        // A file without a recognizable scene gives -1, which no exposure has, so it can't be
        // taken for the client's here.
        const int scene = hasPlace(file) ? FindSceneOf(file) : -1;
        return std::ranges::any_of(
            m_exposures, [&](const Exposure& each) { return !each.isAtCamera && each.scene == scene; });
    };
    // The photographer may have taken one before, which has the same name then.
    auto found = std::ranges::find_if(files, isOfClient);
    // If no file has both the right place and a scene taken for the host, one at the right place
    // is taken. A wrong picture is then reported as wrong below, and not as missing.
    if (found == files.end()) found = std::ranges::find_if(files, hasPlace);
    // After an error no file is demanded. One that exists all the same stays in the set, and Check
    // judges it with the rest.
    if (error != eErrorOK) return;
    ASSERT_NE(found, files.end()) << "Lost: no " << name << " in " << folder;
    // Copied, because erasing from the set invalidates the iterator.
    const fs::path file = *found;
    files.erase(found);
    const int scene = FindSceneOf(file);
    const auto exposure = std::ranges::find_if(
        m_exposures, [&](const Exposure& each) { return !each.isAtCamera && each.scene == scene; });
    if (exposure == m_exposures.end()) {
        ADD_FAILURE() << "Broken: " << file << " shows " << scene << ", which was taken for nobody";
        return;
    }
    const Exposure own = *exposure;
    // Each exposure can be claimed once. A second file with the same scene finds none any more and
    // is reported as doubled.
    m_exposures.erase(exposure);
    CheckExposure(request, file, own);
}

// A file that was in use gets the text when the window is closed.
void RandomClients::CheckByline() {
    if (m_described.empty()) return;
    m_user->Do([this] { m_dialog->SendMessage(WM_CLOSE); });
    // A back that starts takes no keys meanwhile.
    EXPECT_TRUE(m_isOtherBack || ReadWatchedFile(m_described).byline == m_byline)
        << "Broken: byline of " << m_described << ' ' << ReadWatchedFile(m_described).byline;
    m_described.clear();
}

// The order matters: first the known files are taken out, then each request takes its own, and
// what remains must come from the shutter at the camera. Last, the present state becomes the basis
// for the next round.
void RandomClients::Check() {
    std::set<fs::path> files = ListFiles();
    // erase gives 0 if the file isn't there any more, and that makes the expectation fail.
    for (const auto& [file, look] : m_looks)
        EXPECT_TRUE(files.erase(file)) << "Lost: " << file;
    for (const Exposure& exposure : m_exposures)
        std::fprintf(stderr, "   exposure %d%s\n", exposure.scene,
                     exposure.isAtCamera ? " at the camera" : "");
    // Kept before the requests take their files out, because further down all the new ones get
    // their looks noted.
    const std::set<fs::path> all = files;
    for (const Request& request : m_requests)
        CheckResponse(request, files);
    // The rest are the person's.
    for (const fs::path& file : files) {
        const int scene = FindSceneOf(file);
        std::fprintf(stderr, "   %s shows %d\n", file.c_str(), scene);
        // Here any exposure with the scene counts, also one for the host; whose it was is judged
        // separately below.
        const auto exposure =
            std::ranges::find_if(m_exposures, [&](const Exposure& each) { return each.scene == scene; });
        if (exposure == m_exposures.end()) {
            // A file that matches no exposure is accepted only from the edition back, in a round
            // with an accident, and if it has no recognizable picture at all.
            EXPECT_TRUE(scene < 0 && m_kind == 2 && !m_isCalm) << "Broken: doubled or damaged, " << file;
            continue;
        }
        EXPECT_TRUE(exposure->isAtCamera || !m_isCalm) << "Broken: a client's picture in " << file;
        // The person's pictures belong in the person's folder, even if a client was shooting into
        // another one at the time.
        if (exposure->isAtCamera) {
            EXPECT_TRUE(fs::equivalent(file.parent_path(), m_mind.folder) || s_wasTold)
                << "Broken: place of " << file;
        }
        m_exposures.erase(exposure);
    }
    // Only the edition back has no room for a second one, and then its photographer is told. Nobody can tell
    // of one that is replaced within a moment, as no camera does it.
    const bool mayLose = m_losesPower || (m_kind == 2 && (s_wasTold || m_isReleasedTwice));
    // What is left has no file. For the host's exposures that is allowed here, since an expected
    // file was already demanded in CheckResponse; for the person's it is a loss.
    for (const Exposure& exposure : m_exposures)
        EXPECT_TRUE(!exposure.isAtCamera || mayLose) << "Lost: a picture of the photographer";
    m_exposures.clear();

    CheckByline();
    Mind mind = ReadMind();
    // The camera's crop comes back after a TIFF. Another back begins without it, and with single shots.
    if (m_hadTiff || m_isOtherBack) mind.crop = m_mind.crop;
    if (m_isOtherBack) mind.type = m_mind.type;
    EXPECT_EQ(mind, m_mind) << "Broken: the person's settings";
    const fs::path shown = GetShown();
    for (auto& [file, look] : m_looks) {
        // The shown picture may have changes that are only in memory, and the other was changed by
        // the person during the round.
        if (file == shown || file == m_changed) continue;
        const std::string now = ReadWatchedFile(file).look;
        EXPECT_EQ(CompareLooks(now, look), "") << "Broken: settings of " << file;
        // The next round compares with the file as it is now, so that a difference CompareLooks
        // accepts doesn't add up over the rounds.
        look = now;
    }
    // New pictures, the clients' too, are watched from now on, and the person may look at them or
    // delete them in later rounds.
    for (const fs::path& file : all)
        m_looks[file] = ReadWatchedFile(file).look;
    if (m_looks.contains(m_changed)) m_looks[m_changed] = ReadWatchedFile(m_changed).look;
    if (m_looks.contains(shown)) m_looks[shown] = GetLookInUse();
    m_changed.clear();
}

void RandomClients::Work(User& user) {
    m_user = &user;
    // Situations, requests and accidents are drawn from this generator, so the same seed draws the
    // same again.
    m_random.seed(GetSeed());
    // Yes to a question, OK to anything else, so that no box stops the run. One of the texts is
    // also noted, as it excuses a lost picture in Check.
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
        s_wasTold |= request.text.Find("take them again") >= 0;
        return (request.type & MB_TYPEMASK) == MB_YESNO ? int(IDYES) : int(IDOK);
    });
    for (const char* folder : {"shoot", "other", "mine"})
        fs::create_directory(HostInHome(folder));
    PrepareBack(user, m_kind == 3);
    // The scenes use the optics of the sensor, so the back has to be there. They are made once and
    // shared by the exposures.
    for (int scene = 0; scene < kScenes; ++scene)
        m_scenes.push_back(std::make_shared<COpticalImage>(std::make_shared<NumberedScene>(scene),
                                                           m_back->GetSensorModel().optics, 0));
    m_back->SetShotFilter([this](Shot& shot, const SimulatedBody& body, auto&&...) { Expose(shot, body); });

    StartServer(user, m_port);
    CallServer(0);
    // Asked once, by the first client, and used for wishes and for the person's choices alike. The
    // cast to a reference throws if the server answers with something else.
    m_offered = dynamic_cast<CEventGetCameraSetupResponse&>(*m_clients[0].line->Ask(kGetCameraSetup));
    // Ends with the first round that fails, since later ones would start from a state that is
    // already wrong.
    for (int round = 0; round < GetRounds() && !HasFailure(); ++round) {
        for (int client = 0; client < 2; ++client)
            if (!m_clients[client].line) CallServer(client);
        const Situation& situation = Pick(kSituations);
        // One round in three has no accident for sure; in the others "nothing" can still be drawn.
        const Accident& accident = Roll(3) ? Pick(kAccidents) : kAccidents[0];
        // How many commands or turns pass before the accident. Two times in three it is below 40
        // and so early in the work, otherwise anywhere below 400.
        const int moment = Roll(3) ? Roll(40) : Roll(400);
        std::fprintf(stderr, "%d: %s, %s after %d\n", ++m_steps, situation.name, accident.name, moment);
        SCOPED_TRACE(std::to_string(m_steps) + ": " + situation.name + ", " + accident.name);
        m_isCalm = !accident.mayFail;
        m_losesPower =
            accident.strike == &RandomClients::PullCable || accident.strike == &RandomClients::ExchangeBack;
        m_isReleasedTwice = accident.strike == &RandomClients::PressTwice;
        // Takes over the exchange of the round before and clears the mark for the next one.
        m_isOtherBack = std::exchange(m_isOtherBackSoon, false);
        s_wasTold = false;
        m_requests.clear();
        // Noted before the situation too, because the call after it may do nothing, as with the
        // scanner, and then this one holds.
        NoteMind();
        (this->*situation.begin)();
        NoteMind();
        m_hadTiff = IsTiffSourceActive() && GetShown().empty();
        SendRequests();
        // Whether the person leaves it unfinished while the clients have their turn. With an
        // accident that the person causes it is ended first, as the person can't do two things at
        // once.
        const bool isLeft = situation.isLeft && accident.isAtDevice && Roll(2);
        // Then it is in the wrong mode for a client.
        if (isLeft && m_isAway) m_isCalm = false;
        if (!isLeft) {
            (this->*situation.end)();
            NoteMind();
        }
        // From here until Settle removes the filter, the commands to the back are counted.
        if (accident.isAtDevice && accident.mayFail) {
            m_back->SetAnswerFilter([&, left = moment](auto&&...) mutable {
                // With a moment of 2 the calls see 2, 1 and 0, so the third one is struck. After
                // that the count is below zero and it doesn't happen again. With too few commands
                // it doesn't happen at all.
                if (left-- != 0) return;
                std::fprintf(stderr, "   %s now\n", accident.name);
                (this->*accident.strike)();
            });
        }
        // The person's turn is over.
        m_clock->Advance(isLeft ? 31'000 : 3'100);
        if (!accident.isAtDevice) {
            // The condition counts how often it is asked: with a moment of 2 it is true at the
            // third time. So the accident can fall between any two steps of the program.
            user.WaitUntil([left = moment]() mutable { return left-- <= 0; });
            (this->*accident.strike)();
            // The person has just done something again, so time must pass once more before the
            // clients go on.
            m_clock->Advance(3'100);
        }
        Receive();
        // The end comes after the responses but before Settle, which needs closed windows and the
        // camera in use.
        if (isLeft) (this->*situation.end)();
        Settle();
        Check();
    }
}

TEST_F(RandomClients, LeaveThePersonsThingsAlone) {
    // OpenTiff needs this file, so it is written before the program runs.
    WriteTiff(HostInHome("slide.tif"));
    Connect([this](SimulatedDevices& devices) {
        const BackSetup setup{.stored = {}};
        if (m_kind == 3)
            m_back = &devices.Attach<CSimulatedOldBack>(setup);
        else if (m_kind == 2)
            m_back = &devices.Attach<CSimulatedEditionBack>(setup);
        else
            m_back = &devices.Attach<CSimulatedBankBack>(setup);
        if (m_hasScanner) devices.Attach<CSimulatedScanner>();
    });
    Run([&](User& user) { Work(user); });
}

// ---- Film scans for a client

// A person who works on a film, in the Scan Qvx window too, while a client has the film scanned into raw
// files.
class RandomArchivingClient : public PictureUser {
protected:
    void Work(User& user);

    // Attached in the test body and not owned; Work injects its faults here.
    CSimulatedScanner* m_scanner = nullptr;

private:
    struct Mind {
        std::string folder, destination, name, texts;
        bool operator==(const Mind&) const = default;
        friend void PrintTo(const Mind& mind, std::ostream* out) {
            *out << mind.folder << " | " << mind.destination << " | " << mind.name << " | " << mind.texts;
        }
    };
    // Reads what the person has chosen for folder, destination and name, and the fields of the
    // Scan Qvx window. If that window isn't open the texts stay empty, which also reveals a window
    // that a client's scan has opened or closed.
    Mind ReadMind() const {
        Mind mind;
        mind.folder = Form().GetThumbnailHandler()->GetCurrentFolder().GetFullPath();
        mind.destination = gScanQvxDestination.GetFullPath();
        mind.name = GetApp()->GetBrowserWindow()->GetDlgItemText(1012).String();
        if (const CWnd* window = FindScanWindow())
            for (const UINT item :
                 {ScanQvx::kJob, ScanQvx::kPercentage, ScanQvx::kMaximumSize, ScanQvx::kByline,
                  ScanQvx::kCopyright, ScanQvx::kCrop, ScanQvx::kFilmType, ScanQvx::kFrame})
                mind.texts += window->GetDlgItemText(item).String() + ", ";
        return mind;
    }
    static CWnd* FindScanWindow() {
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText() == "Scan Qvx") return window;
        return nullptr;
    }
    // Reads the looks anew from the files each time; Work compares the result before a scan with
    // the one after it.
    std::map<fs::path, std::string> ReadFiles() const {
        std::map<fs::path, std::string> files;
        for (const char* folder : {kScratchpad, "mine", "chosen"})
            for (const auto& entry : fs::directory_iterator(HostInHome(folder)))
                if (entry.path().extension() == ".qvx")
                    files[entry.path()] = ReadWatchedFile(entry.path()).look;
        return files;
    }
    static std::string GetLookInUse() { return DescribeLook(*GetImageCorrection(), *GetImageDescription()); }
    static fs::path GetShown() {
        return Flow().IsCurrentImageReal() ? HostPath(Flow().GetCurrentImageSpec().GetFullPath()) : "";
    }

    void TypeIntoScanWindow() {
        constexpr std::pair<UINT, const char*> fields[] = {{ScanQvx::kPercentage, "14"},
                                                           {ScanQvx::kPercentage, "11"},
                                                           {ScanQvx::kByline, "Anna"},
                                                           {ScanQvx::kCopyright, "Ben"}};
        CWnd& window = Open("Scan Qvx");
        const auto [field, text] = Pick(fields);
        const CWnd* control = window.GetDlgItem(field);
        // A hidden field can't be typed into by a person either, so that deed is passed over.
        if (control->IsWindowVisible()) m_user->Enter(m_user->Control(window, field), text);
    }
    void ShowFolder() {
        constexpr const char* folders[] = {"mine", kScratchpad};
        const CFileSpec folder = MakeFileSpec(ProgramPath(HostInHome(Pick(folders)) + "/"));
        m_user->Do([&] { Form().GetThumbnailHandler()->ShowFolder(folder); });
        WaitForPicture(*m_user);
    }
    void LookAtOlder() {
        const auto files = ReadFiles();
        if (files.empty()) return;
        const fs::path file = std::next(files.begin(), Roll(static_cast<int>(files.size())))->first;
        m_user->Do([spec = MakeFileSpec(ProgramPath(file.string()))] { Form().ShowImage(spec); });
        WaitForPicture(*m_user);
        if (Roll(2)) Turn();
        if (Roll(2)) MoveSlider();
    }
    // The film now has settings that belong to no file. Work checks after the client's scan that
    // they are still there.
    void PreviewFilm() {
        Press(*m_user, kCaptureButton);
        if (Roll(2)) DrawCrop();
        if (Roll(2)) MoveSlider();
        if (Roll(2)) Turn();
    }
    void DoNothing() {}
    struct Deed {
        const char* name;
        void (RandomArchivingClient::*act)();
    };
    static const Deed kDeeds[];
};

// The preview is listed twice, because a film on show is the case where the client's scan has the
// most to disturb.
const RandomArchivingClient::Deed RandomArchivingClient::kDeeds[] = {
    {"nothing", &RandomArchivingClient::DoNothing},
    {"type into Scan Qvx", &RandomArchivingClient::TypeIntoScanWindow},
    {"show a folder", &RandomArchivingClient::ShowFolder},
    {"look at an older picture", &RandomArchivingClient::LookAtOlder},
    {"preview the film", &RandomArchivingClient::PreviewFilm},
    {"preview the film", &RandomArchivingClient::PreviewFilm},
};

void RandomArchivingClient::Work(User& user) {
    m_user = &user;
    m_random.seed(GetSeed());
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
        return (request.type & MB_TYPEMASK) == MB_YESNO ? int(IDYES) : int(IDOK);
    });
    // All folders that ReadFiles goes through must exist before the first round, as it throws for
    // one that doesn't.
    fs::create_directories(HostInHome(kScratchpad));
    for (const char* folder : {"mine", "chosen"})
        fs::create_directory(HostInHome(folder));
    ChooseDevice(user, "Camera back");
    const std::uint16_t port = RemoteClient::FindFreePort();
    StartServer(user, port);
    ChooseDevice(user, "Film scanner");
    GetApp()->GetPreferences()->SetQvxDPIResize(12);
    // One connection serves all rounds, also after an error. Its waits run through the user, so
    // the program goes on meanwhile.
    RemoteClient client(port, [&](const auto& done) { user.WaitUntil(done); });
    EXPECT_EQ(client.LogOn(kPassword)->m_lLumiVistaErrorCode, eErrorOK);

    // The window, once it is open, follows the thumbnails.
    if (Roll(2) == 0) gScanQvxDestination = MakeFileSpec(ProgramPath(HostInHome("chosen") + "/"));

    for (int round = 0; round < GetRounds() && !HasFailure(); ++round) {
        for (int deeds = 1 + Roll(2); deeds > 0; --deeds) {
            const Deed& deed = Pick(kDeeds);
            Perform(deed.name, [&] { (this->*deed.act)(); });
        }
        // A picture without a file that isn't a TIFF either is the preview of the film.
        const bool isFilmShown = View().HasImage() && GetShown().empty() && !IsTiffSourceActive();
        // A copy, so that taking the crop out for the comparison leaves the person's own crop in
        // place.
        CImageDescription uncropped = *GetImageDescription();
        if (isFilmShown) uncropped.RemoveCrop();
        const std::string look = DescribeLook(*GetImageCorrection(), uncropped);
        const fs::path shown = GetShown();
        const Mind mind = ReadMind();
        std::map<fs::path, std::string> files = ReadFiles();
        // The shown picture may have changes that aren't in its file yet, so what is in use counts
        // as its look.
        if (files.contains(shown)) files[shown] = look;

        // 1 fills the disk, 2 fails a command, 3 pulls the scanner's cable and 4 presses Escape.
        // With 0 and from 5 to 7 nothing disturbs the scan, and it must succeed.
        const int kind = Roll(8);
        std::fprintf(stderr, "%d: the client scans, %d\n", ++m_steps, kind);
        SCOPED_TRACE(m_steps);
        std::optional<FullDisk> full;
        if (kind == 1) full.emplace(100'000);
        // The fault waits for up to 299 commands, so it can strike at the start, in the middle or
        // not before the scan is over.
        if (kind == 2) m_scanner->Inject({.kind = Fault::Kind::SenseError, .after = std::size_t(Roll(300))});
        if (kind == 3) m_scanner->Inject({.kind = Fault::Kind::Unplug, .after = std::size_t(Roll(300))});
        client.Send(kScanQvx);
        m_clock->Advance(31'000);
        if (kind == 4) {
            // Escape is meant for the running scan, so it waits until the request has begun and
            // then for up to 99 further steps.
            user.WaitUntil([] { return IsRemoteRequestRunning(); });
            user.WaitUntil([left = Roll(100)]() mutable { return left-- <= 0; });
            user.Press(VK_ESCAPE);
        }
        const RemoteClient::Response response = client.Receive();
        const std::int32_t error = response->m_lLumiVistaErrorCode;
        std::fprintf(stderr, "   response %d %s\n", error, response->m_sReason.c_str());
        // The disk and the scanner are put right before the files are read and the film is
        // previewed again, so that only the effects of the scan are compared.
        full.reset();
        m_scanner->ClearFaults();
        WaitForPicture(user);
        EXPECT_TRUE(error == eErrorOK || (kind > 0 && kind < 5)) << "Broken: error " << error;

        std::map<fs::path, std::string> now = ReadFiles();
        const bool isChosen = mind.destination.find("chosen") != std::string::npos;
        // An open window follows the thumbnails when it looks the next time.
        const auto isPlace = [&](const fs::path& folder) {
            // An empty destination is tested first, since fs::equivalent needs folders that exist.
            // The folder of the thumbnails counts only if the person hasn't chosen another.
            return (!mind.destination.empty() &&
                    fs::equivalent(folder, HostPath(mind.destination.c_str()))) ||
                   (!isChosen && fs::equivalent(folder, HostPath(mind.folder.c_str())));
        };
        int count = 0;
        for (const auto& [file, ownLook] : now) {
            if (files.contains(file)) continue;
            EXPECT_TRUE(isPlace(file.parent_path())) << "Broken: place of " << file;
            ++count;
        }
        // A scan without an error has to bring exactly two new files. After one the number is
        // open, as some may have been written before it.
        EXPECT_TRUE(error == eErrorOK ? count == 2 : kind > 0) << "Lost: " << count << " files";
        for (const auto& [file, ownLook] : files) {
            EXPECT_TRUE(now.contains(file)) << "Lost: " << file;
            // On a full disk they are kept for an Undo.
            EXPECT_EQ(kind == 1 ? "" : CompareLooks(now[file], ownLook), "")
                << "Broken: settings of " << file;
        }
        // Where nobody has chosen a place, the window takes that of the thumbnails once it looks.
        Mind wanted = mind;
        // The destination may have moved on by itself in this case, so the present one is
        // accepted. A chosen one must be the same as before.
        if (!isChosen) wanted.destination = ReadMind().destination;
        EXPECT_EQ(ReadMind(), wanted) << "Broken: the person's choices";
        // Without a film on show there were no settings to keep, and after a pulled cable the
        // comparison is left out.
        if (!isFilmShown || kind == 3) continue;
        // Each preview begins without a crop.
        Press(user, kCaptureButton);
        // The crop is taken out here as it was before the scan, so that both looks are compared
        // without one.
        CImageDescription description = *GetImageDescription();
        description.RemoveCrop();
        EXPECT_EQ(CompareLooks(DescribeLook(*GetImageCorrection(), description), look), "")
            << "Broken: the film's settings";
    }
}

// An odd seed scans a slide and an even one a negative. The camera back is attached as well,
// because Work starts the server with it before it changes to the scanner.
TEST_F(RandomArchivingClient, LeavesThePersonsFilmAlone) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        m_scanner = &devices.Attach<CSimulatedScanner>(
            ScannerSetup{.film = GetSeed() % 2 ? Film::Slide : Film::Negative});
    });
    Run([&](User& user) { Work(user); });
}

}  // namespace
