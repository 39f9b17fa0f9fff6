// A client on loopback works the whole program.
#include <chrono>
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/scsi.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/full_disk.h"
#include "tests/support/program/studio.h"
#include "tests/support/remote_client.h"

namespace {

using enum EEventType;
using testing::ElementsAre;
using testing::HasSubstr;
using Wish = CEventPutCameraSetupRequest;

// StartServer types it and Call sends it, so the two always agree. The first test also looks for
// its second word in the settings file, so a new password has to keep "sesame" or that check must
// change with it.
constexpr const char* kPassword = "open sesame";
// Control ids of the Remote Control window. Its buttons have none here because the tests find them
// by caption.
enum ServerControl : UINT { kPortField = 1000, kPasswordField = 1002, kLogField = 1005 };

// Starts from a default Wish and lets the caller set just the fields that matter, so that all
// others count as left out. It returns the result, which lets a wish be written in the middle of
// an Ask or Send.
Wish With(const std::function<void(Wish&)>& change) {
    Wish wish;
    change(wish);
    return wish;
}

// The code of the entry "code!text".
std::int32_t CodeOf(const std::vector<std::string>& list, const std::string& text) {
    for (const std::string& entry : list) {
        // The text must match as a whole, so "4" doesn't find "1/4". stoi stops at the first
        // character that is no digit: "0!Single Shot" gives 0. In an entry without '!', find
        // returns npos, npos + 1 wraps to 0, and the whole entry is compared.
        if (entry.substr(entry.find('!') + 1) == text) return std::stoi(entry);
    }
    // An exception, not a made-up code, because a test that sent a wrong code would fail far from
    // the cause. The message has the whole list.
    throw std::runtime_error("No " + text + " in " + testing::PrintToString(list));
}

// The fixture of all tests here. The constructor attaches a simulated back, and each test then
// calls Run, in which a User works the windows while one or more clients talk to the server
// through the port in m_port. StartServer has to come before Call. The pictures of clients go to
// the folder "shoot", those of the photographer to the scratchpad, and so a listing of each folder
// tells whose shot was kept.
class RemoteJourney : public Studio {
protected:
    RemoteJourney() {
        // Two tests call Connect again with devices of their own. They keep their own pointers to
        // what they drive and leave m_back alone.
        Connect([this](SimulatedDevices& devices) {
            m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        });
        // The server refuses a path that doesn't exist, so the folder must be there before the
        // first request.
        std::filesystem::create_directory(HostInHome("shoot"));
    }

    // Leaves the window open and returns it, as tests read its log or press "Stop Server" later.
    // The camera has to be in use first: the scanner test therefore starts the server with the
    // back and changes the device afterwards.
    CWnd& StartServer(User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
        user.Choose("Maintenance > Server Setup");
        CWnd& window = user.WaitForWindow("Remote Control");
        // The field is preset to a fixed port. A free one avoids a clash with whatever else
        // listens on this computer.
        user.Enter(user.Control(window, kPortField), std::to_string(m_port));
        user.Enter(user.Control(window, kPasswordField), kPassword);
        user.Click(user.Control(window, "Start Server"));
        return window;
    }
    // The client waits by way of the user's WaitUntil and keeps a reference to that user, so it
    // must not outlive the Run that it was made in. With logsOn false it is connected but has not
    // given the password.
    std::unique_ptr<RemoteClient> Call(User& user, bool logsOn = true) const {
        auto client =
            std::make_unique<RemoteClient>(m_port, [&user](const auto& done) { user.WaitUntil(done); });
        if (logsOn) {
            EXPECT_EQ(client->LogOn(kPassword)->m_lLumiVistaErrorCode, eErrorOK);
        }
        return client;
    }
    static std::string GetSettingsPath() { return HostPath(GetSettingsFolder() + "QZRPServer.ini"); }
    // The cast to a reference throws if the answer is of another type, which ends the test at
    // once. The result is a copy, so it stays valid after the response itself is gone.
    static CEventGetCameraSetupResponse GetSetup(RemoteClient& client) {
        return dynamic_cast<CEventGetCameraSetupResponse&>(*client.Ask(kGetCameraSetup));
    }
    // All but the header.
    static std::vector<std::uint8_t> GetSetupBytes(RemoteClient& client) {
        // Token and user id may differ from one answer to the next and between clients. With both
        // at zero, two setups can be compared byte by byte, even those of different clients.
        CEventGetCameraSetupResponse setup = GetSetup(client);
        setup.m_nToken = setup.m_nUserId = 0;
        return PackEvent(setup);
    }
    // Checks the reason as well as the code, so an answer that reports success but still carries a
    // complaint fails. The event's name in the message tells which request it was.
    static void ExpectSuccess(const RemoteClient::Response& response) {
        EXPECT_EQ(response->m_lLumiVistaErrorCode, eErrorOK) << GetEventName(response->m_nType);
        EXPECT_EQ(response->m_sReason, "");
    }
    // Sets name and folder only. The program adds a number and the extension: "Vase" becomes "Vase
    // 001.qvx", then "Vase 002.qvx".
    Wish IntoShoot(const std::string& name) const {
        return With([&](Wish& wish) { wish.m_sImageName = name, wish.m_sImagePath = HostInHome("shoot"); });
    }
    std::vector<std::string> ListShoot() const { return ListQvx(HostInHome("shoot")); }
    static std::vector<std::string> ListQvx(const std::string& folder) {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            if (entry.path().extension() == ".qvx") names.push_back(entry.path().filename());
        }
        // The iterator's order is unspecified, but the tests compare whole lists and take the
        // first and last name. A folder that doesn't exist makes the iterator throw.
        std::ranges::sort(names);
        return names;
    }

    // Chosen once for each test, since every test gets its own fixture. Two Runs of one test share
    // it.
    const std::uint16_t m_port = RemoteClient::FindFreePort();
    // Set when the devices are connected and owned by them, not by the fixture.
    CSimulatedBack* m_back = nullptr;
};

// Two runs of the program. The second begins with the settings that the first has saved, and
// checks what survives of them: the port, the password and the open window, but not the running
// server.
TEST_F(RemoteJourney, OnlyTheUserStartsTheServerAndOnlyItsPasswordOpensIt) {
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.Choose("Maintenance > Server Setup");
        CWnd& window = user.WaitForWindow("Remote Control");
        EXPECT_EQ(window.GetDlgItemText(kPortField), "6000");
        // A box has to be announced before the click that opens it.
        user.ExpectBox("Please enter the password");
        user.Click(user.Control(window, "Start Server"));
        user.Click(user.Control(window, "Close"));
        StartServer(user);

        const auto stranger = Call(user, false);
        stranger->Send(kSingleShot, IntoShoot("Theft"));
        // Null means that the connection has ended without an answer. The wait after it gives a
        // shot that was wrongly accepted the time to show up as a picture.
        EXPECT_EQ(stranger->Receive(), nullptr);
        user.WaitUntilIdle();
        EXPECT_FALSE(View().HasImage());

        std::string settings;
        // With '\0' as the delimiter, getline reads on over the line ends and so takes in the
        // whole text file.
        std::getline(std::ifstream(GetSettingsPath()), settings, '\0');
        EXPECT_THAT(settings, AllOf(HasSubstr("PasswordHash="), Not(HasSubstr("sesame"))));
        // 0600 lets the owner read and write, and nobody else do either.
        EXPECT_EQ(std::filesystem::status(GetSettingsPath()).permissions(), std::filesystem::perms(0600));
        // As earlier versions have left it.
        std::filesystem::permissions(GetSettingsPath(), std::filesystem::perms(0644));
    });
    Run([&](User& user) {
        // Checked before anything is clicked, so the start of the program alone must have narrowed
        // 0644 to 0600 again.
        EXPECT_EQ(std::filesystem::status(GetSettingsPath()).permissions(), std::filesystem::perms(0600));
        CWnd& window = user.WaitForWindow("Remote Control");
        // The window has come back by itself, but the server has not: a connection is refused
        // until somebody presses the button.
        EXPECT_TRUE(Call(user, false)->IsClosed());
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        // Neither port nor password is typed this time. That Call succeeds with m_port and
        // kPassword proves that both were kept.
        user.Click(user.Control(window, "Start Server"));
        const auto client = Call(user);
        EXPECT_EQ(dynamic_cast<CEventLumiVistaLogonResponse&>(*client->Ask(kLumiVistaLogon)).m_sProductName,
                  "LumiVista");
        user.Click(user.Control(window, "Stop Server"));
        EXPECT_EQ(client->Receive(), nullptr);
    });
}

TEST_F(RemoteJourney, WorkOnACaptureOutlivesTheNextShotThoughAScriptHasMovedItsFile) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        std::filesystem::rename(HostInHome("shoot/Vase 001.qvx"), HostInHome("Delivered.qvx"));
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        WaitForPicture(user);
        // The number goes on from the moved file, although 001 would be free again.
        EXPECT_THAT(ListShoot(), ElementsAre("Vase 002.qvx")) << "the script would replace the first one";

        // In the first pass the moved file opens with rotation 0, and Undo brings back the 90
        // degrees that the shot took from the screen. Opening Vase 002 then takes the file off the
        // screen, so the second pass must find 90 in it without an Undo.
        for (int time = 0; time < 2; ++time) {
            user.Do([this] { Form().OpenFiles({InHome("Delivered.qvx")}); });
            WaitForPicture(user);
            EXPECT_EQ(GetImageDescription()->GetRotation(), time == 0 ? 0 : 90);
            if (time == 0) user.Choose("Edit > Undo");
            WaitForPicture(user);
            EXPECT_EQ(GetImageDescription()->GetRotation(), 90);
            user.Do([this] { Form().OpenFiles({InHome("shoot/Vase 002.qvx")}); });
            WaitForPicture(user);
        }
    });
}

TEST_F(RemoteJourney, ASetupIsWrittenWholeOrNotAtAll) {
    Run([&](User& user) {
        CWnd& window = StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse offered = GetSetup(*client);
        EXPECT_EQ(offered.m_nLumiVistaMode, RemoteMode::kCamera);
        EXPECT_THAT(offered.m_CaptureTypes,
                    ElementsAre("3!Preview", "0!Single Shot", "1!Multi Shot", "2!Micro Step"));
        // The rest relies on it: the good wish asks for another type, and the user's own choice is
        // later expected to be "Single Shot" still.
        ASSERT_EQ(offered.m_nCurrentCaptureType, RemoteCaptureType::kSingleShot);

        Wish good = IntoShoot("Vase");
        good.m_nCaptureType = RemoteCaptureType::kMultiShot;
        good.m_nShutterSpeed = CodeOf(offered.m_ShutterSpeeds, "4");
        good.m_nAperture = CodeOf(offered.m_Apertures, "11");
        good.m_sISO = "20000";

        // Each entry spoils one field of a wish that is otherwise good. Type 4 is one past the
        // highest code on offer. "nan" is a text that the usual conversions accept as a number.
        // The names would leave the folder, hold a separator or a line break, are no valid UTF-8
        // (a lone \xe4 before an 's') or consist of blanks.
        const std::pair<EError, std::function<void(Wish&)>> faults[] = {
            {eErrorLumiVistaCaptureTypeInvalid,
             [](Wish& wish) { wish.m_nCaptureType = RemoteCaptureType{4}; }},
            {eErrorLumiVistaExposureInvalid, [](Wish& wish) { wish.m_nShutterSpeed = 9999; }},
            {eErrorLumiVistaApertureInvalid, [](Wish& wish) { wish.m_nAperture = -77; }},
            {eErrorLumiVistaISOInvalid, [](Wish& wish) { wish.m_sISO = "7700"; }},
            {eErrorLumiVistaISOInvalid, [](Wish& wish) { wish.m_sISO = "nan"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImagePath += "/missing"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImageName = "../Vase"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImageName = "a\\b"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImageName = "a\nb"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImageName = "W\xe4sche"; }},
            {eErrorLumiVistaPathInvalid, [](Wish& wish) { wish.m_sImageName = "  "; }},
        };
        // Kept beyond the loop, too: other clients are later expected to see exactly this setup.
        const auto before = GetSetupBytes(*client);
        for (const auto& [error, spoil] : faults) {
            // The copy still asks for a new type, speed, aperture and ISO. If the server wrote
            // fields one by one until it met the bad one, the setup would differ from the bytes in
            // before.
            Wish wish = good;
            spoil(wish);
            const auto response = client->Ask(kPutCameraSetup, wish);
            EXPECT_EQ(response->m_lLumiVistaErrorCode, error);
            EXPECT_NE(response->m_sReason, "");
            EXPECT_EQ(GetSetupBytes(*client), before) << response->m_sReason;
        }
        EXPECT_THAT(client->Ask(kScanQvx)->m_sReason, HasSubstr("not in scanner mode"));
        EXPECT_THAT(window.GetDlgItemText(kLogField).String(), HasSubstr("121 (eErrorLumiVistaISOInvalid)"));
        user.SavePicture("Server");

        // The photographer may release the shutter meanwhile.
        m_back->StartTrace();
        // The second time every value is the current one; then all are left out.
        for (const Wish& wish : {good, good, Wish(), With([](Wish& same) { same.m_sISO = "100"; })})
            ExpectSuccess(client->Ask(kPutCameraSetup, Wish(wish)));
        // The two SCSI commands that write settings to a device; the first byte of a command is
        // its opcode. A setup is only noted for the client, and the back must get neither of them
        // until a shot.
        constexpr std::uint8_t modeSelect6 = 0x15, modeSelect10 = 0x55;
        for (const TracedCommand& command : m_back->GetTrace())
            EXPECT_TRUE(command.cdb.at(0) != modeSelect6 && command.cdb.at(0) != modeSelect10);
        const CEventGetCameraSetupResponse after = GetSetup(*client);
        EXPECT_EQ(after.m_nCurrentCaptureType, good.m_nCaptureType);
        EXPECT_EQ(after.m_nCurrentShutterSpeed, good.m_nShutterSpeed);
        EXPECT_EQ(after.m_nCurrentAperture, good.m_nAperture);
        // The last wish asked for "100" and was accepted, yet the ISO of the good wish has to
        // stay.
        EXPECT_EQ(after.m_sCurrentISO, "20000");
        EXPECT_EQ(after.m_sCurrentImageName, "Vase");
        // Compares the folders and not their spelling, as the answer may write the same path in
        // another way.
        EXPECT_TRUE(std::filesystem::equivalent(after.m_sCurrentImagePath, HostInHome("shoot")));
        EXPECT_FALSE(View().HasImage());
        // All that is the client's. The person at the computer keeps what they have chosen, and so does
        // another client.
        EXPECT_EQ(user.Control(Form(), kTypeCombo).GetWindowText(), "Single Shot");
        // A new connection, so it sees what a client gets that has put no setup of its own.
        EXPECT_EQ(GetSetupBytes(*Call(user)), before);
        // Sent without a wish, so name and folder must come from the setup that this client has
        // put before.
        ExpectSuccess(client->Ask(kSingleShot));
        EXPECT_THAT(ListShoot(), ElementsAre("Vase 001.qvx"));
        EXPECT_EQ(GetSetupBytes(*Call(user)), before);
    });
}

TEST_F(RemoteJourney, RequestsDuringACaptureWaitAndAreAnsweredOnceEach) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        auto leaver = Call(user);
        std::vector<std::int32_t> tokens;
        m_back->SetShotFilter([&](auto&&...) {
            // The filter runs for each shot, and leaver is its flag as well: after the reset at
            // the end it is null, so the requests are sent once only, and from the midst of a
            // running capture.
            if (!leaver || !IsRemoteRequestRunning()) return;
            tokens.push_back(client->Send(kSingleShot, IntoShoot("Second")));
            tokens.push_back(client->Send(kPreview, IntoShoot("Trial")));
            tokens.push_back(client->Send(kGetCameraSetup));
            leaver->Send(kSingleShot, IntoShoot("Orphan"));
            // Closes the connection while its request still waits. No "Orphan" may be among the
            // files at the end.
            leaver.reset();
        });
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("First")));
        m_back->SetShotFilter({});
        // Three tokens also prove that the filter has run its body exactly once.
        ASSERT_EQ(tokens.size(), 3U);
        // The answers have to come in the order in which the requests were sent.
        for (const std::int32_t token : tokens) {
            const auto response = client->Receive();
            EXPECT_EQ(response->m_nToken, token);
            ExpectSuccess(response);
        }
        WaitForPicture(user);
        // A second answer to any of them would come before this one.
        client->Ask(kLumiVistaLogoff);
        // "Trial" is missing because a preview leaves no file, "Orphan" because its client had
        // gone.
        EXPECT_THAT(ListShoot(), ElementsAre("First 001.qvx", "Second 001.qvx"));
    });
}

TEST_F(RemoteJourney, TheUserHasATurnBetweenShotsThatCameInOneGo) {
    Run([&](User& user) {
        CWnd& window = StartServer(user);
        const auto client = Call(user);
        // Enough shots that some are still waiting when the click on "Stop Server" comes after the
        // first answer.
        constexpr std::size_t wanted = 8;
        for (std::size_t shot = 0; shot < wanted; ++shot)
            client->Send(kSingleShot, IntoShoot("Burst"));
        ExpectSuccess(client->Receive());
        user.Click(user.Control(window, "Stop Server"));
        // Shots that were finished before the stop may still have their answers on the way. Null
        // marks the end of the connection.
        while (client->Receive()) {
        }
        user.WaitUntilIdle();
        // All eight files would mean that the click had its turn only after the last shot.
        EXPECT_LT(ListShoot().size(), wanted);
    });
}

// A shot after the first digit would take that for the size.
TEST_F(RemoteJourney, ARequestWaitsUntilASizeIsTyped) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // The size field needs a picture, so the user takes one first. It goes to the scratchpad
        // and doesn't count in "shoot".
        user.Click(user.Control(Form(), kCaptureButton));
        user.WaitUntilIdle();
        user.DoubleClick(user.Control(Form(), FormItem::kWidth), {10, 10});
        // Selects the old size, so that the digit replaces it instead of being added to it.
        user.Press('A', User::kControl);
        user.Type("2");
        client->Send(kSingleShot, IntoShoot("Vase"));
        // The ping follows the shot on the same connection. Once it is answered, the server has
        // had the shot as well, and an empty folder means that the shot waits, not that it is
        // still on its way.
        client->Ask(kPing);
        user.WaitUntilIdle();
        EXPECT_THAT(ListShoot(), testing::IsEmpty());
        user.Type("5");
        user.Press(VK_RETURN);
        // The "2" from before the request and the "5" from after it make one number. A shot in
        // between would have left 2.
        EXPECT_EQ(Form().GetDlgItemText(FormItem::kWidth), "25.00");
        ExpectSuccess(client->Receive());
    });
}

TEST_F(RemoteJourney, TheServerCanBeStoppedWhileAShotWaitsForTheFlash) {
    Run([&](User& user) {
        CWnd& window = StartServer(user);
        const auto client = Call(user);
        // The delay applies from one shot to the next. In the tests that set it, the first shot is
        // therefore answered at once and a later one waits.
        user.Do([] {
            GetApp()->GetPreferences()->SetFlashDelay(60);
            Form().ApplyCameraPreferences();
        });
        for (int shot = 0; shot < 2; ++shot)
            client->Send(kSingleShot, IntoShoot("Flash"));
        ExpectSuccess(client->Receive());
        user.Click(user.Control(window, "Stop Server"));
        // The connection ends while the second shot is still waiting, so it gets no answer at all.
        EXPECT_EQ(client->Receive(), nullptr) << "the second shot was taken first";
        user.WaitUntilIdle();
    });
}

TEST_F(RemoteJourney, TheUserOpensWindowsDuringAShotAndTurnsThePictureBetweenTwo) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        user.Do([] {
            GetApp()->GetPreferences()->SetFlashDelay(240);
            Form().ApplyCameraPreferences();
        });
        for (int shot = 0; shot < 3; ++shot)
            client->Send(kSingleShot, IntoShoot("Vase"));
        ExpectSuccess(client->Receive());
        // It waits for the flash in the queue first.
        user.Do([&] { m_clock->Advance(10'000); });

        // From here on the second shot is running and stays so until line after line below has
        // been tried: its answer is not fetched before the clicks are done.
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        user.Choose("Maintenance > Server Setup");
        const auto other = Call(user);
        EXPECT_TRUE(CBusyLock::IsBusy()) << "the logon has waited for the shot";
        user.Choose("Texture");
        EXPECT_TRUE(user.WaitForWindow("Texture").IsWindowVisible());
        // Windows may open during a shot, but what changes the device or the picture is barred.
        EXPECT_FALSE(user.CanChoose("Maintenance > Devices"));
        EXPECT_FALSE(user.CanChoose("View > Rotate Clockwise"));
        CWnd& turn = user.Control(Form(), FormItem::kRotateRight);
        user.Click(turn);
        EXPECT_TRUE(CBusyLock::IsBusy()) << "the shot has not waited for the flash";

        ExpectSuccess(client->Receive());
        EXPECT_EQ(GetImageDescription()->GetRotation(), 0) << "a click during the shot came after it";
        // The same click now counts, because the third shot is still waiting in the queue and the
        // program isn't busy. Only the next advance of the clock lets that shot begin.
        user.Click(turn);
        EXPECT_FALSE(CBusyLock::IsBusy());
        EXPECT_NE(GetImageDescription()->GetRotation(), 0);
        user.Do([&] { m_clock->Advance(10'000); });
        ExpectSuccess(client->Receive());
    });
}

TEST_F(RemoteJourney, AShotAtTheCameraHasThePersonsExposureWhileAClientsWaitsForTheFlash) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // The green value of one fixed point of the picture stands for its brightness. The wait
        // comes first, or the pixel could still belong to the picture before.
        const auto readTone = [&] {
            WaitForPicture(user);
            return GetGValue(user.GetPixel(View(), ToView({0.5, 0.2})));
        };
        const std::string folder = HostPath(GetScratchpadFolder());
        // Takes a shot at the back and waits until the scratchpad has that many files in all, so
        // the number must grow by one with each call.
        const auto release = [&](std::size_t files) {
            m_back->PressShutter();
            user.WaitUntil([&] { return ListQvx(folder).size() == files && !CBusyLock::IsBusy(); });
            return readTone();
        };
        const int persons = release(1);
        user.Do([] {
            GetApp()->GetPreferences()->SetFlashDelay(90);
            Form().ApplyCameraPreferences();
        });
        const std::int32_t shutter = CodeOf(GetSetup(*client).m_ShutterSpeeds, "1/250");
        int clients = 0;
        for (int shot = 0; shot < 2; ++shot) {
            Wish wish = IntoShoot("Vase");
            wish.m_nShutterSpeed = shutter;
            client->Send(kSingleShot, std::move(wish));
            // In the second pass the photographer's shot comes in while the client's waits for the
            // flash. It must be as bright as the one before any client, and the client's must then
            // still be as dark as its first.
            if (shot == 1) {
                EXPECT_NEAR(release(2), persons, 6);
                EXPECT_EQ(ListShoot().size(), 1U) << "the client's shot has not waited";
                user.Do([&] { m_clock->Advance(9000); });
            }
            ExpectSuccess(client->Receive());
            const int tone = readTone();
            if (shot == 0) clients = tone;
            // In the first pass this compares the value with itself; the check counts in the
            // second.
            EXPECT_NEAR(tone, clients, 6);
        }
        // Without a clear gap between the two exposures, the checks for nearness above would pass
        // with either of them.
        EXPECT_LT(clients, persons - 40);
    });
}

TEST_F(RemoteJourney, ACaptureThatIsPressedDuringAClientsShotFollowsIt) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        user.Do([] {
            GetApp()->GetPreferences()->SetFlashDelay(240);
            Form().ApplyCameraPreferences();
        });
        for (int shot = 0; shot < 2; ++shot)
            client->Send(kSingleShot, IntoShoot("Vase"));
        ExpectSuccess(client->Receive());
        // It waits for the flash in the queue first.
        user.Do([&] { m_clock->Advance(10'000); });
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        // It is grey.
        const CPoint place = Form().GetDlgItem(kCaptureButton)->GetWindowRect().CenterPoint();
        // A disabled button takes no clicks, so they go to the form, in coordinates from its
        // corner. With the form at (100, 50) and the button's centre at (500, 300), the click is
        // at (400, 250).
        for (int click = 0; click < 2; ++click)
            user.Click(Form(), place - CSize(Form().GetWindowRect().left, Form().GetWindowRect().top));
        ExpectSuccess(client->Receive());
        const std::string folder = HostPath(GetScratchpadFolder());
        user.WaitUntil([&] { return !ListQvx(folder).empty() && !CBusyLock::IsBusy(); });
        // Leaves time for a second capture, which the list would then show: two clicks have to
        // make one picture.
        user.WaitUntilIdle();
        EXPECT_THAT(ListQvx(folder), ElementsAre("Image 001.qvx"));
        EXPECT_EQ(ListShoot().size(), 2);
    });
}

TEST_F(RemoteJourney, ARequestWaitsForADialogAndAFailedShotOpensNoBox) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        user.Choose("Maintenance > Devices");
        CWnd& dialog = user.WaitForWindow("Devices");
        // Sent while the dialog is open, so it has to wait. The pings are answered all the same
        // and show that the server itself goes on.
        const std::int32_t token = client->Send(kLumiVistaLogon);
        client->Ask(kPing);
        client->Ask(kPing);
        user.Click(user.Control(dialog, IDCANCEL));
        // Only after the dialog has closed does the logon's answer come, and it is the next one to
        // arrive.
        EXPECT_EQ(client->Receive()->m_nToken, token);

        user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        // The error lasts, so that no repeated read can rescue the picture. No box is announced
        // here: the failure is told to the client alone.
        m_back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = kHwiReadExt});
        const auto response = client->Ask(kSingleShot, IntoShoot("Lost"));
        EXPECT_EQ(response->m_lLumiVistaErrorCode, eErrorGeneralCaptureError);
        EXPECT_NE(response->m_sReason, "");
    });
}

TEST_F(RemoteJourney, AShotIntoAnotherFolderLeavesTheUsersListAndWindows) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        user.Click(user.Control(Form(), kCaptureButton));
        user.WaitUntilIdle();
        user.Choose("File > Properties");
        const CWnd& properties = user.WaitForWindow("Properties - Image 001");
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        EXPECT_TRUE(properties.IsWindowVisible());

        // Delete works on the picture on the screen, which is the client's by now. The folder
        // "shoot" must be empty afterwards.
        user.Choose("File > Delete");
        CWnd& question = user.WaitForWindow("Recycle");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(ListShoot(), testing::IsEmpty());
    });
}

// Nobody was there to read it.
TEST_F(RemoteJourney, AMessageThatMakesWayForARequestComesAgain) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // With no answers at hand, a box stays open and waits, as it would with nobody at the
        // computer.
        const MessageBoxAnswers none(nullptr);
        user.Do([] { ShowMessageBox("Please take it again."); });
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        // The next request doesn't wait for it again.
        const std::uint64_t start = GetTickCount64();
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Glass")));
        // The first request may have to wait until the box makes way. The second finds the same
        // box open again and must not go through that wait once more.
        EXPECT_LT(GetTickCount64() - start, 25'000u);
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        user.Press(VK_RETURN);
        user.WaitUntil([] { return GetWaitingMessageBox() == nullptr; });
    });
}

TEST_F(RemoteJourney, UndoBringsTheChangesOfOpenedFilesThatShotsHaveTaken) {
    // ImageMagick makes two small uncompressed files. A result other than 0, as when the tool
    // isn't installed, ends the test here.
    for (const char* name : {"slide.tif", "second.tif"})
        ASSERT_EQ(
            std::system(
                ("convert -size 60x40 gradient: -type TrueColor -compress None " + HostInHome(name)).c_str()),
            0);
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // Returns the rotation as it is right after opening, before any Undo, so that it tells
        // what the file itself holds.
        const auto open = [&](const char* name) {
            user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome(name))); });
            WaitForPicture(user);
            return GetImageDescription()->GetRotation();
        };
        const auto upright = open("slide.tif");
        Press(user, kRotateClockwise);
        const auto turned = GetImageDescription()->GetRotation();
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        open("second.tif");
        Press(user, kRotateClockwise);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        // A look at it, and nothing else.
        EXPECT_EQ(open("slide.tif"), upright);
        // The turned slide was looked at but not brought back. This shot takes it from the screen
        // a second time, and the turn remembered from the first time must not be lost by that.
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        for (const char* name : {"slide.tif", "second.tif"}) {
            ASSERT_EQ(open(name), upright);
            user.Choose("Edit > Undo");
            EXPECT_EQ(GetImageDescription()->GetRotation(), turned) << name;
            // The Undo has made an unsaved change again. The question comes when the picture
            // leaves the screen, with the next file or at the end of the run, so it is announced
            // here.
            user.ExpectBox("discard them?", IDYES);
        }
    });
}

TEST_F(RemoteJourney, UndoTakesBackWhatSlippedOnACaptureBeforeAShot) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Portrait")));
        WaitForPicture(user);
        // Kept because the shots below make other pictures the current one.
        const CFileSpec portrait = Form().GetCaptureFlow()->GetCurrentImageSpec();
        Press(user, kRotateClockwise);
        const auto turned = GetImageDescription()->GetRotation();
        user.Drag(View(), {40, 30}, {160, 110});
        WaitForPicture(user);
        ASSERT_TRUE(GetImageDescription()->HasCrop());
        // Each pass puts a shot over the portrait and shows it again. The crop must be there both
        // times, and the way back must last through more than one shot.
        for (const char* name : {"Vase", "Glass"}) {
            ExpectSuccess(client->Ask(kSingleShot, IntoShoot(name)));
            user.Do([&] { Form().ShowImage(portrait); });
            WaitForPicture(user);
            EXPECT_TRUE(GetImageDescription()->HasCrop());
        }
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        // One Undo takes back the last step only: the crop goes, the turn from before it stays.
        EXPECT_FALSE(GetImageDescription()->HasCrop());
        EXPECT_EQ(GetImageDescription()->GetRotation(), turned);

        // Another look that the picture got since isn't that change.
        Press(user, kRotateClockwise);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Spoon")));
        // Changes the capture's file from outside the view, as another program might. The current
        // setting is replaced by a copy with saturation 37.
        user.Do([&] {
            CRawImageFile file(portrait);
            ASSERT_EQ(file.LoadInfo(), RawFileStatus::kOK);
            auto look = std::make_unique<CImageSetting>(*file.GetCurrentSetting());
            look->GetCorrection()->SetSaturation(37);
            file.ReplaceSetting(file.GetCurrentIndex(), std::move(look));
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
            Form().ShowImage(portrait);
        });
        WaitForPicture(user);
        EXPECT_EQ(GetImageCorrection()->GetSaturation(), 37);
        // The remembered step belongs to a setting that the file no longer has. Undo would
        // overwrite the new one with it.
        EXPECT_FALSE(View().CanUndo());
    });
}

TEST_F(RemoteJourney, ChangesThatAShotHasTakenFromTheScreenAreAskedAboutAtTheEnd) {
    const std::string file = HostInHome("slide.tif");
    ASSERT_EQ(std::system(("convert -size 60x40 gradient: -type TrueColor -compress None " + file).c_str()),
              0);
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Moved")));
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        // With its file gone, the turn of this capture can't be saved when the next shot takes it
        // from the screen, so it is still open at the exit.
        std::filesystem::remove(HostInHome("shoot/Moved 001.qvx"));
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        WaitForPicture(user);
        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        // One question names both pictures. The answer No calls off the exit, which is why the
        // image is still there; the box after it belongs to the end of the run.
        user.ExpectBox("slide.tif\n" + HostInHome("shoot/Moved 001.qvx"), IDNO);
        user.Choose("File > Exit");
        EXPECT_TRUE(View().HasImage());
        user.ExpectBox("slide.tif", IDYES);
    });
}

TEST_F(RemoteJourney, AShotIntoAFolderThatTakesNoFileFails) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // The folder exists, but new files can't be made in it. So it differs from a missing path,
        // and any error will do.
        const auto response =
            client->Ask(kSingleShot, With([](Wish& wish) { wish.m_sImagePath = "/proc/sys"; }));
        EXPECT_NE(response->m_lLumiVistaErrorCode, eErrorOK);
        {
            // The disk is short of space only up to the closing brace; the shot after it needs
            // room again.
            const FullDisk full(1'000'000);
            const auto refused = client->Ask(kSingleShot, IntoShoot("Large"));
            EXPECT_EQ(refused->m_lLumiVistaErrorCode, eErrorCaptureNoDiskSpace);
            EXPECT_THAT(refused->m_sReason, HasSubstr("disk space"));
        }
        // The name holds printf conversions and has to come out letter for letter, so it must
        // never serve as a format string.
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("100%s %n")));
        EXPECT_THAT(ListShoot(), ElementsAre("100%s %n 001.qvx"));
    });
}

TEST_F(RemoteJourney, AScannerScansIntoRawFilesAndTakesNoShots) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) {
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Small24x36});
    });
    Run([&](User& user) {
        // StartServer waits for a camera in use, which a scanner never is. Hence the back first
        // and the scanner only when the server runs.
        ChooseDevice(user, "Camera back");
        StartServer(user);
        ChooseDevice(user, "Film scanner");
        GetApp()->GetPreferences()->SetQvxDPIResize(6);
        const CFileSpec shoot = MakeFileSpec(InHome("shoot") + "\\");
        gScanQvxDestination = shoot;
        const auto client = Call(user);
        EXPECT_THAT(client->Ask(kSingleShot)->m_sReason, HasSubstr("not in camera mode"));
        // Remembered before the scan, as scanning for a client must not change the folder that the
        // user is looking at.
        const CFileSpec folder = Form().GetThumbnailHandler()->GetCurrentFolder();
        const auto response = client->Ask(kScanQvx);
        ExpectSuccess(response);
        EXPECT_EQ(response->m_nLumiVistaMode, RemoteMode::kScanner);
        const std::size_t count = ListShoot().size();
        // With no files at all, the doubled count further down would hold without a second scan.
        ASSERT_GT(count, 0U);

        user.WaitUntilIdle();
        EXPECT_TRUE(Form().GetThumbnailHandler()->GetCurrentFolder().IsEqual(folder)) << "The user's own";

        // What the window shows by now, though nobody has scanned with it.
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        // An id in the Scan Qvx window. It has nothing to do with the same number in
        // ServerControl.
        constexpr UINT scanSizeButton = 1002;
        user.Click(user.Control(window, scanSizeButton));
        user.Enter(user.Control(window, ScanQvx::kPercentage), "15");
        gScanQvxDestination = shoot;
        ExpectSuccess(client->Ask(kScanQvx));
        const std::vector<std::string> files = ListShoot();
        // The second scan adds as many files as the first and replaces none of them.
        ASSERT_EQ(files.size(), 2 * count);
        // By name, the first file is from the first scan and the last from the second. A step from
        // 6 to 15 makes each side 2.5 times as long and the area 6.25 times as large; a factor of
        // 3 leaves room for what doesn't grow with it.
        EXPECT_GT(std::filesystem::file_size(HostInHome("shoot/" + files.back())),
                  3 * std::filesystem::file_size(HostInHome("shoot/" + files.front())));

        scanner->Load(Holder::Strip24x36x4, Film::Blank);
        EXPECT_EQ(client->Ask(kScanQvx)->m_lLumiVistaErrorCode, eErrorGeneralCaptureError);
        scanner->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever});
        const auto failure = client->Ask(kScanQvx);
        EXPECT_EQ(failure->m_lLumiVistaErrorCode, eErrorGeneralCaptureError);
        EXPECT_EQ(failure->m_sReason, "Qvx scan failed!");
        // Neither the blank film nor the broken scan may leave a file behind.
        EXPECT_EQ(ListShoot(), files);
    });
}

TEST_F(RemoteJourney, ABackThatExposesByItselfTakesNoExposure) {
    CSimulatedEditionBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) { back = &devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse offered = GetSetup(*client);
        EXPECT_THAT(offered.m_ShutterSpeeds, testing::IsEmpty());
        EXPECT_THAT(offered.m_ISOs, testing::IsEmpty());
        const auto response = client->Ask(kSingleShot, With([&](Wish& wish) {
                                              // Ten away from the current value, so it asks for a
                                              // real change. The back offers no speeds, and the
                                              // request must be refused before any picture is
                                              // taken.
                                              wish.m_nShutterSpeed = offered.m_nCurrentShutterSpeed + 10;
                                          }));
        EXPECT_EQ(response->m_lLumiVistaErrorCode, eErrorLumiVistaExposureInvalid);
        EXPECT_FALSE(View().HasImage());

        // Its memory has room for one picture. The photographer's takes the place of the client's before that
        // is read, or in the midst of it.
        for (const std::size_t smallest : {1, 100'000}) {
            bool isTaken = false;
            // True for the first shot only, which is the client's. The photographer's press is
            // itself a shot and sets it back to false. Each pass installs a new filter, whose
            // count starts at 0.
            back->SetShotFilter([&, shots = 0](auto&&...) mutable { isTaken = ++shots == 1; });
            back->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t> answer) {
                // The exchange clears the flag before the press, so one shot of the client's
                // brings one press.
                if (answer.size() >= smallest && std::exchange(isTaken, false)) back->PressShutter();
            });
            // Who has pressed there has to know, too.
            user.ExpectBox("take them again");
            const auto damaged = client->Ask(kSingleShot);
            EXPECT_EQ(damaged->m_lLumiVistaErrorCode, eErrorGeneralCaptureError) << smallest;
            EXPECT_THAT(damaged->m_sReason, HasSubstr("take them again"));
            user.WaitUntilIdle();
        }
        back->SetShotFilter({});

        // Two of the photographer's, while a request waits for the first of them.
        user.ExpectBox("take them again");
        // Press, filter and request go in one Do, so the program has no turn between them and the
        // request is already there when it starts to read the first picture.
        user.Do([&] {
            back->PressShutter();
            back->SetAnswerFilter([&, isPressed = false](auto, std::span<std::uint8_t> answer) mutable {
                if (answer.size() > 100'000 && !std::exchange(isPressed, true)) back->PressShutter();
            });
            client->Send(kSingleShot);
        });
        ExpectSuccess(client->Receive());
    });
}

// What was set at the back has to be read before it takes other settings.
TEST_F(RemoteJourney, AShotRightAfterAChangeAtTheBackHasTheClientsExposure) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse offered = GetSetup(*client);
        // The change at the back and the request are made in one Do. Otherwise the program could
        // read the new settings in between, and the case would not arise.
        const auto shoot = [&](const std::function<void()>& before) {
            user.Do([&] {
                before();
                Wish wish = IntoShoot("Vase");
                wish.m_sISO = "10000";
                wish.m_nShutterSpeed = CodeOf(offered.m_ShutterSpeeds, "1/500");
                client->Send(kSingleShot, std::move(wish));
            });
            ExpectSuccess(client->Receive());
            WaitForPicture(user);
            return GetGValue(user.GetPixel(View(), ToView({0.5, 0.2})));
        };
        const int usual = shoot([] {});
        const int after = shoot([&] {
            dynamic_cast<CSimulatedBankBack&>(*m_back).SetIso(100);
            BackStatusReport report;
            // The report isn't looked at. What counts is that the status has been asked for after
            // the change at the back and before the client's request.
            static_cast<void>(Flow().GetCamera()->GetProtocol()->GetStatus(0, report));
        });
        // The ISO set at the back must not show: both pictures have the client's ISO and speed,
        // and so the same brightness.
        EXPECT_NEAR(after, usual, 6);
    });
}

TEST_F(RemoteJourney, ThePersonsExposureComesBackThoughTheCableWasPulledInAClientsShot) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse before = GetSetup(*client);
        const float iso = GetImageDescription()->GetISO();
        // Lets the simulated back turn into another one and later into itself again.
        const std::uint32_t serial = m_back->GetSerial();
        // A usable camera isn't enough. The settings of the back must have been read as well, or
        // the checks would look at values from before.
        const auto waitForBack = [&user] {
            user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
            // Its display still has the client's ISO.
            user.WaitUntil([] { return !Flow().GetCamera()->GetProtocol()->HasUnreadSettings(); });
            user.WaitUntilIdle();
        };
        // First the same back returns directly; then another one is used in between, and what
        // belongs to the first must neither be lost nor go to the second.
        for (const bool isAnotherUsedMeanwhile : {false, true}) {
            SCOPED_TRACE(isAnotherUsedMeanwhile);
            m_back->SetShotFilter([this](Shot&, auto&&...) { m_back->Unplug(); });
            Wish wish = IntoShoot("Vase");
            wish.m_nShutterSpeed = CodeOf(before.m_ShutterSpeeds, "1/500");
            wish.m_sISO = "40000";
            wish.m_nCaptureType = RemoteCaptureType::kMultiShot;
            // If the wish had the person's own speed, the check after the return could not tell
            // the two apart.
            ASSERT_NE(wish.m_nShutterSpeed, before.m_nCurrentShutterSpeed);
            client->Send(kMultiShot, std::move(wish));
            EXPECT_NE(client->Receive()->m_lLumiVistaErrorCode, eErrorOK);
            m_back->SetShotFilter({});
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
            if (isAnotherUsedMeanwhile) {
                m_back->BecomeAnother(4711);
                waitForBack();
                m_back->Unplug();
                user.WaitUntil([] { return !Form().IsCameraInUse(); });
            }
            // No Plug is needed: BecomeAnother also brings the back on again.
            m_back->BecomeAnother(serial);
            // The second time its display must have the person's again.
            for (int time = 0; time < 2; ++time) {
                waitForBack();
                EXPECT_EQ(GetImageDescription()->GetExposure(), before.m_nCurrentShutterSpeed);
                EXPECT_EQ(GetImageDescription()->GetISO(), iso);
                EXPECT_EQ(GetImageDescription()->GetCaptureType(), CaptureType::kSingleShot);
                if (time > 0) break;
                m_back->Unplug();
                user.WaitUntil([] { return !Form().IsCameraInUse(); });
                m_back->Plug();
            }
        }
    });
}

TEST_F(RemoteJourney, ABackThatHasJustComeAgainGetsTheClientsExposure) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse offered = GetSetup(*client);
        Wish wish = IntoShoot("Vase");
        wish.m_nShutterSpeed = CodeOf(offered.m_ShutterSpeeds, "1/500");
        wish.m_nAperture = CodeOf(offered.m_Apertures, "11");
        SimulatedBody body;
        // Copies the camera's state at the moment of the shot, which shows what was really set and
        // not just what was asked for.
        m_back->SetShotFilter([&](Shot&, const SimulatedBody& ofShot, auto&&...) { body = ofShot; });
        // Out and in without a wait, so the request comes right behind the return of the back.
        m_back->Unplug();
        m_back->Plug();
        ExpectSuccess(client->Ask(kSingleShot, std::move(wish)));
        m_back->SetShotFilter({});
        // The simulated body counts in tenths: 11 is 110.
        EXPECT_NEAR(body.aperture, 110, 4);
        // 1/500 of a second is 2000 microseconds; the tolerance is 5 percent.
        EXPECT_NEAR(body.shutterMicroseconds, 2000, 100);
    });
}

// The photographer has pressed the release at that moment, and later the cable is out.
TEST_F(RemoteJourney, ABackThatComesAgainBringsNoExposureOfAClient) {
    Run([&](User& user) {
        // Lets real time pass, measured by the steady clock, while the program goes on working
        // under WaitUntil.
        const auto pause = [&user](int milliseconds) {
            const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
            user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
        };
        StartServer(user);
        const auto client = Call(user);
        const CEventGetCameraSetupResponse before = GetSetup(*client);
        m_back->SetShotFilter([this, isPressed = false](Shot&, auto&&...) mutable {
            // The press causes a shot that runs through this filter again. The exchange lets it
            // happen once, or each shot would bring the next.
            if (!std::exchange(isPressed, true)) m_back->PressShutter();
        });
        Wish wish = IntoShoot("Vase");
        wish.m_nShutterSpeed = CodeOf(before.m_ShutterSpeeds, "1/500");
        client->Send(kSingleShot, std::move(wish));
        ExpectSuccess(client->Receive());
        user.WaitUntil([this] { return ListQvx(HostInHome("Pictures/Scratchpad")).size() == 1; });
        WaitForPicture(user);
        user.WaitUntil([] { return Form().PollDeviceStatus() == BackStatus::kReady; });
        user.Do([] { Form().HandleDeviceStatus(BackStatus::kReady); });
        m_back->Unplug();
        pause(1200);
        m_back->Plug();
        user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        // Time for values that the back reports late. A check right after the return could pass
        // before they arrive.
        pause(4000);
        EXPECT_EQ(GetImageDescription()->GetExposure(), before.m_nCurrentShutterSpeed);
    });
}

// It shows the client's while it works on the picture, and begins with what it shows.
TEST_F(RemoteJourney, ABackThatStartsAnewBringsNoIsoOfAClient) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const float iso = GetImageDescription()->GetISO();
        const CEventGetCameraSetupResponse offered = GetSetup(*client);
        for (const char* wanted : {"20000", "10000", "40000"}) {
            Wish wish;
            wish.m_sISO = wanted;
            // "20000" goes with 1/500 and 11, the other two with 1/125 and 8, so speed and
            // aperture change between the passes along with the ISO.
            wish.m_nShutterSpeed = CodeOf(offered.m_ShutterSpeeds, wanted[0] == '2' ? "1/500" : "1/125");
            wish.m_nAperture = CodeOf(offered.m_Apertures, wanted[0] == '2' ? "11" : "8");
            // The preview and the shot that follows it at once have different ISOs, so the back
            // gets two settings of the client's in a row before the cable is pulled.
            client->Send(kPreview, std::move(wish));
            client->Send(kSingleShot, With([](Wish& same) { same.m_sISO = "5000"; }));
            ExpectSuccess(client->Receive());
            ExpectSuccess(client->Receive());
            WaitForPicture(user);
            const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
            user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
            m_back->Unplug();
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
            m_back->Plug();
            user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
            user.WaitUntil([] { return !Flow().GetCamera()->GetProtocol()->HasUnreadSettings(); });
            user.WaitUntilIdle();
            // The client's ISOs must leave no trace: after each return the value is the one from
            // before the first request.
            EXPECT_EQ(GetImageDescription()->GetISO(), iso) << wanted;
        }
    });
}

TEST_F(RemoteJourney, AClientGetsAPictureOfItsOwnBesideThoseOfThePhotographer) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        const auto shoot = [&](int pressed) {
            // The photographer's pictures are taken in weak light and the client's in full light,
            // so the tone shows at once if the client got the wrong one.
            m_back->SetLight(0.3f);
            for (int press = 0; press < pressed; ++press)
                m_back->PressShutter();
            // The program has begun with the photographer's picture by then, and the client's
            // request meets it at work.
            if (pressed > 0) user.WaitUntil(&CBusyLock::IsBusy);
            m_back->SetLight(1);
            client->Send(kSingleShot, IntoShoot("Vase"));
            ExpectSuccess(client->Receive());
            WaitForPicture(user);
            return GetGValue(user.GetPixel(View(), ToView({0.5, 0.2})));
        };
        const int usual = shoot(0);
        for (const int pressed : {1, 2, 3})
            EXPECT_NEAR(shoot(pressed), usual, 6) << pressed;
        // One for each call of shoot, with 0, 1, 2 and 3 presses.
        EXPECT_EQ(ListShoot().size(), 4U);
        // The photographer's 1 + 2 + 3 presses. None may be lost or land in the client's folder.
        user.WaitUntil([this] { return ListQvx(HostInHome("Pictures/Scratchpad")).size() == 6; });
    });
}

// The back takes it all the same. Nobody has released anything at the camera.
TEST_F(RemoteJourney, AClientGetsItsShotThoughTheNumberOfItWasLostOnTheWay) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // The opcode whose answer is cut short below.
        constexpr std::uint8_t arm = 0xE1;
        for (const EEventType shot : {kSingleShot, kMultiShot}) {
            m_back->Inject({.kind = Fault::Kind::ShortAnswer, .opcode = arm});
            ExpectSuccess(client->Ask(shot, IntoShoot(GetEventName(shot))));
            // Without this check the test would also pass if the fault had never come into play.
            EXPECT_TRUE(m_back->HasFaultStruck());
        }
        EXPECT_EQ(ListShoot().size(), 2U);
        // A picture taken for the photographer's would be fetched a little later, so the empty
        // scratchpad is checked only after two seconds.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
        user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
        EXPECT_THAT(ListQvx(HostInHome("Pictures/Scratchpad")), testing::IsEmpty());
    });
}

TEST_F(RemoteJourney, AClientShootsWhileAPictureOfThePhotographerHasNoRoomOnTheDisk) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        WaitForPicture(user);
        const int usual = GetGValue(user.GetPixel(View(), ToView({0.5, 0.2})));
        {
            const FullDisk full(1'000'000);
            user.ExpectBox("disk space");
            // Weak light marks the picture that finds no room. The client's next one has to be as
            // bright as the first, or the waiting one was handed out in its place.
            m_back->SetLight(0.3f);
            m_back->PressShutter();
            // The light may change only when the fetch has failed and the program is at rest.
            user.WaitUntil([] { return Flow().HasFailedFetch() && !CBusyLock::IsBusy(); });
            m_back->SetLight(1);
        }
        ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Vase")));
        WaitForPicture(user);
        EXPECT_NEAR(GetGValue(user.GetPixel(View(), ToView({0.5, 0.2}))), usual, 6);
        EXPECT_EQ(ListShoot().size(), 2U);
        // The next one brings along what waits, of which the exit would tell.
        m_back->PressShutter();
        user.WaitUntil([] { return !Flow().HasFailedFetch() && !CBusyLock::IsBusy(); });
    });
}

// Nobody may be there to choose another folder.
TEST_F(RemoteJourney, ShootsOnWhenAScriptHasTakenTheFolderAway) {
    namespace fs = std::filesystem;
    Run([&](User& user) {
        StartServer(user);
        user.Choose("Window > Thumbnails");
        const auto client = Call(user);
        // No folder is given, so the picture goes to the scratchpad.
        ExpectSuccess(client->Ask(kSingleShot));
        const fs::path folder = HostInHome("Pictures/Scratchpad");
        fs::rename(folder, HostInHome("yesterday"));
        // The program makes the folder anew by itself. The second shot must then land in it and
        // not in the renamed one.
        user.WaitUntil([&] { return fs::exists(folder); });
        ExpectSuccess(client->Ask(kSingleShot));
        EXPECT_FALSE(fs::is_empty(folder));
    });
}

TEST_F(RemoteJourney, AClientLearnsThatTheLightHasChangedInItsSeries) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        // Halves the light at the third shot of a series of four. The count runs on, so the light
        // stays the same all through the second series, which has to succeed.
        m_back->SetShotFilter([this, shots = 0](Shot&, auto&&...) mutable {
            if (++shots == 3) m_back->SetLight(0.5f);
        });
        const auto response = client->Ask(kMultiShot);
        EXPECT_EQ(response->m_lLumiVistaErrorCode, eErrorCaptureBadMultiLight);
        EXPECT_THAT(response->m_sReason, HasSubstr("Light changed"));
        ExpectSuccess(client->Ask(kMultiShot));
    });
}

// A micro step has twice the pixels on each side.
TEST_F(RemoteJourney, ShotsBetweenMicroStepsHandTheirCropBack) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        user.Select(user.Control(Form(), kTypeCombo), "Micro Step");
        Press(user, kCaptureButton);
        user.Drag(View(), {40, 30}, {160, 110});
        user.Enter(user.Control(Form(), FormItem::kZoom), "50");
        // A copy, because the shots below change the description that it is compared with.
        const CImageDescription framed = *GetImageDescription();
        ASSERT_TRUE(framed.HasCrop());
        for (const bool isOfClient : {true, false}) {
            const CFileSpec former = Flow().GetCurrentImageSpec();
            if (isOfClient)
                ExpectSuccess(client->Ask(kSingleShot, IntoShoot("Between")));
            else
                m_back->PressShutter();
            // Waits for another picture to become the current one. Idle time alone would not tell
            // that a press at the back has been dealt with.
            user.WaitUntil([&] { return !Flow().GetCurrentImageSpec().IsEqual(former); });
            WaitForPicture(user);
            // The same part of the scene has half as many pixels across in a single shot.
            EXPECT_NEAR(GetImageDescription()->GetCropWidth(), framed.GetCropWidth() / 2, 0.05f);
        }
        Press(user, kCaptureButton);
        // The micro step gets the very crop from before, not one doubled from the rounded half.
        EXPECT_FLOAT_EQ(GetImageDescription()->GetCropLeft(), framed.GetCropLeft());
        EXPECT_FLOAT_EQ(GetImageDescription()->GetCropWidth(), framed.GetCropWidth());
        EXPECT_EQ(GetImageDescription()->GetZoom(), 50);
    });
}

// The parameter is the request to send, one for each kind of series.
class RemoteSeries : public RemoteJourney, public testing::WithParamInterface<EEventType> {};

TEST_P(RemoteSeries, IsTakenIntoTheClientsFolder) {
    Run([&](User& user) {
        StartServer(user);
        const auto client = Call(user);
        ExpectSuccess(client->Ask(GetParam(), IntoShoot("Still")));
        // The flow has the type of the client's series, while the description still has what the
        // user has chosen.
        EXPECT_EQ(Flow().GetCaptureType(),
                  GetParam() == kMultiShot ? CaptureType::kFourShot : CaptureType::kSixteenShot);
        EXPECT_EQ(GetImageDescription()->GetCaptureType(), CaptureType::kSingleShot) << "the user's";
        // The exposures of a series make up one file.
        EXPECT_THAT(ListShoot(), ElementsAre("Still 001.qvx"));
    });
}
// The event's name becomes part of the test's name, for which GoogleTest takes only letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(Shots, RemoteSeries, testing::Values(kMultiShot, kMicroStep),
                         [](const auto& info) { return GetEventName(info.param); });

}  // namespace
