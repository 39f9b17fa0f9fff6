// The Maintenance menu on the simulated scanner and back.
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QSpinBox>
#include <QTabWidget>
#include <fstream>
#include <future>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/service/calibration/calibration_runs.h"
#include "Win/Source/service/firmware/kvp_firmware_dialog.h"
#include "Win/Source/service/service_commands.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/service/service_mode.h"
#include "Win/Source/tools/color_info/color_info_view.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/base/file_system.h"
#include "platform/window/controls/button.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/mark_target.h"
#include "tests/support/engine/back_with_body.h"
#include "tests/support/engine/kvp_builder.h"
#include "tests/support/program/studio.h"

namespace {

using testing::HasSubstr;

// Drives the Maintenance menu through a scripted user while a simulated scanner or back answers
// the program's commands. A test attaches its device first and does the rest in the callback given
// to Run: it opens a command's window, works its controls, and waits for the command to end. The
// outcome is then compared with what the window shows, what the program's device object reports,
// or what the simulator holds in its pages and trace. Message boxes and file dialogs are announced
// before the click that raises them, since that click needs the answer ready.
constexpr std::uint8_t kDrumPage = 0x22;
constexpr std::uint8_t kFocusPage = 0x23;

class ServiceJourney : public Studio {
protected:
    // The setup is captured by value, so the callback does not depend on the caller's temporary.
    // m_scanner is set inside that callback, and a second call in the same test points it at the
    // newly attached scanner.
    void ConnectScanner(const ScannerSetup& setup) {
        Connect([this, setup](SimulatedDevices& devices) {
            m_scanner = &devices.Attach<CSimulatedScanner>(setup);
        });
    }
    void ConnectBack() {
        Connect(
            [](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    }
    // Focus Calibration, White Calibration and Feeder are also opened by tests that skip this
    // call. The other Maintenance commands are opened here only after it.
    static void EnterServiceMode() {
        SetServiceMode(true);
        AddServiceMenu();
    }
    // The command is the menu's wording and the title is the window's, and they can differ:
    // "Monitor window" opens "Scanner Monitor". The title also names the saved picture, so opening
    // the same window twice saves under the same name. The reference is of use only while the
    // window is open.
    static CWnd& Open(User& user, const std::string& command, const std::string& title) {
        user.Choose("Maintenance > " + command);
        CWnd& window = user.WaitForWindow(title);
        user.SavePicture(title);
        return window;
    }
    // The button must be one that ends the whole command, because the wait is for the command and
    // not just for the window: a calibration started by OK is over when this returns. Where a
    // further window follows or the window stays open, the tests use a plain Click instead. The
    // window must not be used afterwards.
    static void Finish(User& user, CWnd& window, UINT button) {
        user.Click(user.Control(window, button));
        user.WaitUntil([] { return !Form().IsServiceCommandRunning(); });
        user.WaitUntilIdle();
    }
    // The cast is to a reference, so a control of another kind throws std::bad_cast instead of
    // giving a null pointer.
    static CListCtrl& Table(User& user, CWnd& window, UINT id) {
        return dynamic_cast<CListCtrl&>(user.Control(window, id));
    }
    // A cell whose text does not begin with a number makes std::stoi throw, which ends the test
    // rather than yielding 0.
    static int Number(const CListCtrl& table, int row, int column) {
        return std::stoi(table.GetItemText(row, column).String());
    }
    // Gives a copy of the row in the program's own optics table, so a row kept from before a
    // calibration still has its old numbers afterwards.
    static OpticsRow Row(int key) { return GetDeviceScanner()->GetOpticsTable().GetRow(key); }

    // Not owned. It stays null in the tests that attach a back.
    CSimulatedScanner* m_scanner = nullptr;
};

// Row 3 is first put wrong by 5000 through the Motor Positions window, then the calibration has to
// bring it back by measuring the mark target.
TEST_F(ServiceJourney, TheFocusCalibrationMendsAWrongFocus) {
    ConnectScanner({.scenes = {std::make_shared<MarkTarget>(1.27f)}, .filmSag = 0});
    Run([&](User& user) {
        EnterServiceMode();
        const OpticsRow right = Row(3);
        // The flag picks the factory's copy of the page, and false picks the working one. Both
        // must be equal at the start, or the comparison after Cancel would fail.
        const auto factory = m_scanner->GetPage(kFocusPage, true);
        // Cancel goes first with the same entry that OK then writes. After Cancel the row and the
        // working page are unchanged; after OK the row is 5000 higher and the page differs from
        // the factory's.
        for (const UINT button : {IDCANCEL, IDOK}) {
            CWnd& positions = Open(user, "Motor positions", "Motor Positions");
            user.Enter(user.Control(positions, 1001), std::to_string(right.focus + 5000));
            Finish(user, positions, button);
            EXPECT_EQ(Row(3).focus, right.focus + (button == IDOK ? 5000 : 0));
            EXPECT_EQ(m_scanner->GetPage(kFocusPage, false) == factory, button == IDCANCEL);
        }

        CWnd& question = Open(user, "Focus Calibration", "Focus Calibration");
        user.Click(user.Control(question, "Focus evaluation"));
        // Not Finish, because with the evaluation ticked the command goes on to a results window
        // and is still running.
        user.Click(user.Control(question, IDOK));
        CWnd& results = user.WaitForWindow("Focus Evaluation");
        user.SavePicture("Focus Evaluation");
        EXPECT_EQ(Table(user, results, 1003).GetItemCount(), 4);
        EXPECT_GT(Number(Table(user, results, 1003), 3, 1), 0);
        user.ExpectBox("Focus calibration was successfully finished");
        Finish(user, results, IDOK);

        // The scanner has the new values, but only the factory's mode makes them permanent.
        GetDeviceScanner()->Reidentify();
        // The tolerance is well below the 5000 put in before, so a calibration that corrected
        // nothing would fail here.
        EXPECT_NEAR(Row(3).focus, right.focus, 1500);
        EXPECT_EQ(m_scanner->GetPage(kFocusPage, true), factory);
        EXPECT_THAT(m_scanner->GetMalformedCommands(), testing::IsEmpty());
    });
}

TEST_F(ServiceJourney, MotorPositionsAreNotWrittenIntoAnotherScanner) {
    ConnectScanner({});
    Run([&](User& user) {
        EnterServiceMode();
        const int focus = Row(3).focus;
        CWnd& positions = Open(user, "Motor positions", "Motor Positions");
        user.Enter(user.Control(positions, 1001), std::to_string(focus + 5000));
        user.Do([&] { m_scanner->BecomeAnother("RT70009876"); });
        // Taken after the exchange, so the last check compares the second scanner with itself and
        // shows that OK wrote nothing into it.
        const auto ofOther = m_scanner->GetPage(kFocusPage, false);
        user.ExpectBox("Another scanner is connected now");
        user.Click(user.Control(positions, IDOK));
        // OK was refused and left the window open, so it takes Cancel to end the command.
        Finish(user, positions, IDCANCEL);
        EXPECT_EQ(m_scanner->GetPage(kFocusPage, false), ofOther);
    });
}

TEST_F(ServiceJourney, TheFocusOfAnExchangedScannerIsCalibratedAtTheFirstTime) {
    // The scanner is exchanged once for another of the same model and once for a different model.
    // In both cases the former scanner's values must not spoil the first calibration of the new
    // one.
    for (const ScannerProfile former : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        ConnectScanner({.profile = former, .scenes = {std::make_shared<MarkTarget>(1.27f)}, .filmSag = 0});
        Run([&](User& user) {
            user.Do([&] { m_scanner->BecomeAnother("RT70009876", ScannerProfile::T50); });
            // The exchanged scanner has to be recognized before the menu command can work with it.
            user.WaitUntil([] { return GetDeviceScanner()->IsConnected(); });
            CWnd& question = Open(user, "Focus Calibration", "Focus Calibration");
            user.ExpectBox("Focus calibration was successfully finished");
            Finish(user, question, IDOK);
        });
    }
}

TEST_F(ServiceJourney, TheHardwareTestSparesPicturesThatCouldNotBeFetched) {
    // Kept locally because ConnectBack does not hand out the back it attaches.
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        EnterServiceMode();
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        constexpr std::uint8_t readMemory = 0x28;
        // The fault lasts until ClearFaults, so retries fail as well and the picture stays on the
        // back unfetched.
        back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = readMemory});
        std::string told;
        bool isBusy = false;
        // Answers every box with OK while this object lives. The texts pile up in told, but isBusy
        // is overwritten by each message, so the final check speaks of the last one.
        const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
            // The picture may be tried again right after a message.
            told += request.text.String();
            isBusy = CBusyLock::IsBusy();
            return IDOK;
        });
        back->PressShutter();
        // A message alone is not enough: the hardware test can only refuse for the picture's sake
        // once the failed fetch is on record.
        user.WaitUntil([&] { return !told.empty() && Flow().HasFailedFetch(); });
        user.WaitUntil([&] { return user.CanChoose("Solvane Hardware Test"); });
        user.Choose("Solvane Hardware Test");
        // told still holds the fetch error, so the wait looks for the refusal's own words instead
        // of any text.
        user.WaitUntil([&] { return told.find("test would delete them") != std::string::npos; });
        back->ClearFaults();
        user.WaitUntil([&] { return user.CanChoose("Capture"); });
        // With the fault gone, this choice brings in the picture that failed before, and the
        // hardware test no longer has a reason to refuse.
        user.Choose("Capture");
        user.WaitUntil([] { return Flow().IsCurrentImageSet(); });

        // Shots go on while its end is told.
        user.WaitUntil([&] { return user.CanChoose("Solvane Hardware Test"); });
        user.Choose("Solvane Hardware Test");
        // Makes sure the test is really under way, so that unplugging interrupts it rather than
        // preventing its start.
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        // Cleared before the back is unplugged. Otherwise the older texts would end the next wait
        // at once, and isBusy would be that of an earlier message.
        told.clear();
        back->Unplug();
        user.WaitUntil([&] { return !told.empty(); });
        EXPECT_FALSE(isBusy) << told;
    });
}

TEST_F(ServiceJourney, AFocusCalibrationWithoutItsSheetFailsAndChangesNothing) {
    ConnectScanner({});
    Run([&](User& user) {
        // A copy of all rows, so the comparison at the end also catches a change to a row that the
        // calibration should not touch.
        const OpticsRows before = GetDeviceScanner()->GetOpticsTable().GetRows();
        const auto showFilm = [&] {
            user.Click(user.Control(Form(), kCaptureButton));
            user.WaitUntil([] { return View().HasImage() && !CBusyLock::IsBusy(); });
        };
        showFilm();
        CWnd& question = Open(user, "Focus Calibration", "Focus Calibration");
        user.ExpectBox("Unable to detect calibration bar");
        // Cancel declines the doubtful settings, which is what turns the run into the failure
        // announced next.
        user.ExpectBox("use new settings anyway?", IDCANCEL);
        user.ExpectBox("Focus calibration failed!");
        Finish(user, question, IDOK);
        EXPECT_EQ(GetDeviceScanner()->GetOpticsTable().GetRows(), before);
        EXPECT_FALSE(m_scanner->IsScanning());
        // The lens is elsewhere now. A holder that isn't recognized brings a message.
        showFilm();
    });
}

TEST_F(ServiceJourney, TheWhiteCalibrationGivesTheScannerItsTables) {
    ConnectScanner({.film = Film::Blank, .holder = Holder::Print});
    Run([&](User& user) {
        // The path belongs to the scanner connected now. It is kept as text because the same call
        // gives another path once the scanner has been exchanged.
        const CString file = GetDeviceScanner()->GetWhiteCalibrationPath(WhiteSet::kNormal).GetFullPath();
        Finish(user, Open(user, "White Calibration", "White Calibration"), IDCANCEL);
        EXPECT_FALSE(FileOrFolderExists(file));

        // A slide holder instead of the white sheet: the run must end with the message and leave
        // no file behind, just as Cancel did.
        m_scanner->Load(Holder::Medium60x60, Film::Slide);
        user.ExpectBox("has not seen the white sheet");
        Finish(user, Open(user, "White Calibration", "White Calibration"), IDOK);
        EXPECT_FALSE(FileOrFolderExists(file));

        m_scanner->Load(Holder::Print, Film::Blank);
        CWnd& question = Open(user, "White Calibration", "White Calibration");
        EXPECT_THAT(question.GetDlgItemText(1005).String(),
                    AllOf(HasSubstr("A4 original holder"), HasSubstr("210 mm")));
        user.ExpectBox("White calibration was successfully finished");
        Finish(user, question, IDOK);
        EXPECT_TRUE(FileOrFolderExists(file));
        EXPECT_TRUE(user.Control(Form(), kCaptureButton).IsWindowEnabled());

        // Another scanner on the cable has its own file, and no prints are scanned before it is made.
        Press(user, kCaptureButton);
        EXPECT_EQ(user.Control(Form(), kTypeCombo).GetWindowText(), "A4");
        EXPECT_TRUE(GetFrameManager().IsReflective(GetImageDescription()->GetFrame()));
        m_scanner->BecomeAnother("RT70009876");
        // These two boxes come from the save and from the capture after it. The first reports the
        // exchange, the second refuses the print scan, so print.tif must not exist.
        user.ExpectBox("Another scanner is connected");
        SaveAs(user, "print.tif");
        user.ExpectBox("There is no white calibration for prints");
        Press(user, kCaptureButton);
        EXPECT_FALSE(FileOrFolderExists(InHome("print.tif")));
        user.ExpectBox("White calibration was successfully finished");
        Finish(user, Open(user, "White Calibration", "White Calibration"), IDOK);
        const CString ofOther = GetDeviceScanner()->GetWhiteCalibrationPath(WhiteSet::kNormal).GetFullPath();
        EXPECT_NE(ofOther, file);
        EXPECT_TRUE(FileOrFolderExists(ofOther));

        // The file of the normal run is removed first, so that finding it again proves that the
        // selective run wrote it.
        ASSERT_TRUE(DeleteFile(ofOther));
        user.Do([] {
            // Started directly instead of through the menu, but still as a service command, since
            // Finish waits on that state.
            Form().RunServiceCommand([] { RunSelectiveWhiteCalibration(*GetDeviceScanner(), &Form()); });
        });
        CWnd& choice = user.WaitForWindow("Selective");
        user.Select(user.Control(choice, 1312), "A4");
        user.Select(user.Control(choice, 1313), "4");
        user.SavePicture("Selective");
        Finish(user, choice, IDOK);
        EXPECT_TRUE(FileOrFolderExists(ofOther));
    });
}

TEST_F(ServiceJourney, TheMonitorShowsWhatTheSensorSees) {
    for (const ScannerProfile profile : {ScannerProfile::T50, ScannerProfile::BirchIII}) {
        ConnectScanner({.profile = profile, .holder = Holder::None});
        Run([&](User& user) {
            EnterServiceMode();
            CWnd& monitor = Open(user, "Monitor window", "Scanner Monitor");
            const auto& highest = dynamic_cast<CColorInfoView&>(user.Control(monitor, 1010));
            // With no holder in the way the reading must rise above 5000. Switching the light off,
            // tried on the T50 only, must then bring the same reading below 2000.
            user.WaitUntil([&] { return highest.GetValues().colors[1] > 5000; });
            user.SavePicture(profile == ScannerProfile::T50 ? "Monitor" : "Older Monitor");
            if (profile == ScannerProfile::T50) {
                user.Click(user.Control(monitor, "Light on"));
                user.WaitUntil([&] { return highest.GetValues().colors[1] < 2000; });
            }
            Finish(user, monitor, IDCANCEL);
            // A normal scan after the monitor has closed shows that the monitor left the scanner
            // fit for work.
            m_scanner->Load(Holder::Medium60x60, Film::Slide);
            Press(user, kCaptureButton);
            EXPECT_EQ(Form().GetLastCaptureError(), 0);
        });
    }
}

TEST_F(ServiceJourney, TheMonitorLeavesTheLightOnWhenAReadHasEndedIt) {
    ConnectScanner({.holder = Holder::None});
    Run([&](User& user) {
        EnterServiceMode();
        CWnd& monitor = Open(user, "Monitor window", "Scanner Monitor");
        const auto& light = dynamic_cast<CButton&>(user.Control(monitor, "Light on"));
        user.Click(user.Control(monitor, "Light on"));
        // The button becomes usable again when the switching is done. Only then is its state worth
        // reading, and only then does the fault below hit a read of the monitor.
        user.WaitUntil([&] { return light.IsWindowEnabled(); });
        EXPECT_EQ(light.GetCheck(), 0);
        user.ExpectBox("");
        // With no count given, unlike the lasting fault in the hardware test, this is meant to end
        // the monitor's reading and not to spoil the scan that follows.
        m_scanner->Inject({.kind = Fault::Kind::SenseError, .opcode = 0x28});
        user.WaitUntil([&] { return !light.IsWindowEnabled(); });
        Finish(user, monitor, IDCANCEL);
        // The light was off when the reading ended, so closing the window must switch it on again
        // even though the monitor had already stopped.
        EXPECT_TRUE(GetDeviceScanner()->IsLightOn());
        m_scanner->Load(Holder::Medium60x60, Film::Slide);
        Press(user, kCaptureButton);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        // A capture can report no error and still be dark, so a bright spot of the picture is
        // checked too.
        const COLORREF sky = user.GetPixel(View(), ToView({0.5, 0.2}));
        EXPECT_GT(GetGValue(sky), 40) << "it would be black";
    });
}

TEST_F(ServiceJourney, TheTechnicianSetsAPositionAndReadsTheCounters) {
    ConnectScanner({});
    Run([&](User& user) {
        EnterServiceMode();
        const auto factory = m_scanner->GetPage(kDrumPage, true);
        CWnd& positions = Open(user, "Positions", "Positions");
        user.Enter(user.Control(positions, 1001), "27123");
        user.Click(user.Control(positions, "Move There"));
        // Moving takes effect at once, but the position is stored as the home position only by OK.
        EXPECT_EQ(GetDeviceScanner()->ReadPositionCounter(), 27123);
        Finish(user, positions, IDOK);
        EXPECT_EQ(GetDeviceScanner()->GetHomePosition(false), 27123);
        EXPECT_EQ(m_scanner->GetPage(kDrumPage, true), factory);

        CWnd& again = Open(user, "Positions", "Positions");
        // The first search is made with a holder still mounted, so it stops at the message and the
        // field keeps 27123. Once the holder is unloaded, the same button finds another value.
        user.ExpectBox("no original holder is mounted");
        user.Click(user.Control(again, "Find Drum Home"));
        EXPECT_EQ(again.GetDlgItemText(1001), "27123");
        m_scanner->Load(Holder::None, Film::Slide);
        user.Click(user.Control(again, "Find Drum Home"));
        user.WaitUntil([&] { return again.GetDlgItemText(1001) != "27123"; });
        // Cancel drops the position just found, so the stored home position must still be 27123
        // below.
        Finish(user, again, IDCANCEL);
        m_scanner->Load(Holder::Medium60x60, Film::Slide);
        EXPECT_EQ(GetDeviceScanner()->GetHomePosition(false), 27123);

        // Raises the scan count above 0, without which the reset below would prove nothing.
        Press(user, kCaptureButton);
        SetDebugValue(DebugValue::kServiceMode, 1);
        CWnd& info = Open(user, "Info", "Scanner Information");
        const CListCtrl& table = Table(user, info, 1000);
        constexpr int scanCountRow = 3;
        EXPECT_GT(Number(table, scanCountRow, 1), 0);
        user.ExpectBox("reset the log counters", IDYES);
        user.Click(user.Control(info, "Reset Log"));
        EXPECT_EQ(Number(table, scanCountRow, 1), 0);

        Finish(user, info, IDOK);

        Press(user, kCaptureButton);
        CWnd& former = Open(user, "Info", "Scanner Information");
        // The scanner is exchanged while the window still shows the former one. The reset is
        // confirmed, yet the new scanner's counters must stay, so the count read in a fresh window
        // is above 0.
        user.Do([&] { m_scanner->BecomeAnother("RT70009876"); });
        user.ExpectBox("reset the log counters", IDYES);
        user.ExpectBox("Another scanner is connected now");
        user.Click(user.Control(former, "Reset Log"));
        Finish(user, former, IDOK);
        CWnd& present = Open(user, "Info", "Scanner Information");
        EXPECT_GT(Number(Table(user, present, 1000), scanCountRow, 1), 0);
        Finish(user, present, IDOK);
    });
}

TEST_F(ServiceJourney, TheCcdCalibrationIsSwitchedOffAndOn) {
    ConnectScanner({.profile = ScannerProfile::BirchIII, .film = Film::Blank});
    Run([&](User& user) {
        EnterServiceMode();
        EXPECT_FALSE(user.CanChoose("Maintenance > Feeder") || user.CanChoose("Maintenance > Info"));
        constexpr UINT calibrate = 1319;
        // One round through the window. The result is checked in the preferences and in the
        // scanner object, as the two must agree after each way of closing.
        const auto close = [&](bool changesTick, UINT button, bool usesCalibration) {
            CWnd& question = Open(user, "CCD calibration", "CCD Calibration");
            EXPECT_FALSE(user.Control(question, "Use factory").IsWindowEnabled());
            if (changesTick) user.Click(user.Control(question, "Use calibration"));
            Finish(user, question, button);
            EXPECT_EQ(GetApp()->GetPreferences()->GetUseCCDCalibration(), usesCalibration);
            EXPECT_EQ(GetDeviceScanner()->GetFixFaultyPixels(), usesCalibration);
        };
        // The use of the calibration starts switched on. A changed tick with Cancel keeps it on,
        // and with OK switches it off. A calibration refused because of the film leaves it off,
        // and a successful one switches it on without the tick being touched.
        close(true, IDCANCEL, true);
        close(true, IDOK, false);
        m_scanner->Load(Holder::Medium60x60, Film::Slide);
        user.ExpectBox("take all film out");
        close(false, calibrate, false);
        m_scanner->Load(Holder::Medium60x60, Film::Blank);
        user.ExpectBox("successfully finished");
        close(false, calibrate, true);
    });
}

TEST_F(ServiceJourney, TheFactorysCcdCalibrationComesBack) {
    ConnectScanner({.profile = ScannerProfile::BirchIII, .film = Film::Blank});
    Run([&](User& user) {
        EnterServiceMode();
        CScannerSCSI& scanner = *GetDeviceScanner();
        // Gives a reference into the scanner's own table, with const cast away, so that changes
        // made through it are what StoreCalibration writes. It is called anew each time rather
        // than kept, because the table may be replaced when the scanner is identified again.
        const auto getRed = [&]() -> auto& {
            return const_cast<FaultyPixelTable*>(scanner.ReadFaultyPixelTable(false))->colours[0].pixels;
        };
        // As the factory does; then the working copy is lost.
        SetDebugValue(DebugValue::kServiceMode, 1);
        getRed().push_back({1524, -90});
        ASSERT_TRUE(scanner.StoreCalibration({.ccd = true}));
        SetDebugValue(DebugValue::kServiceMode, 0);
        // The factory's copy now has one red pixel and the working copy has none, so the number of
        // pixels tells which of the two is in use.
        getRed().clear();
        ASSERT_TRUE(scanner.StoreCalibration());

        // Declining the question leaves 0 pixels, and agreeing brings back the factory's 1. Cancel
        // has to come first, as the list would no longer be empty after OK.
        for (const UINT answer : {IDCANCEL, IDOK}) {
            CWnd& question = Open(user, "CCD calibration", "CCD Calibration");
            user.ExpectBox("with the factory calibration?", answer);
            Finish(user, question, 1318);
            scanner.Reidentify();
            EXPECT_EQ(getRed().size(), answer == IDOK ? 1U : 0U);
        }
    });
}

TEST_F(ServiceJourney, OnlyACcdLogReplacesTheFaultyPixels) {
    // The stream is a temporary, so the file is flushed and closed at the end of the statement,
    // before the program reads it.
    std::ofstream(HostInHome("log")) << "Blue limit:\t50\nGreen:\t1524\t-90\n";
    std::ofstream(HostInHome("letter")) << "Dear Sir";
    ConnectScanner({});
    Run([&](User& user) {
        EnterServiceMode();
        // The log goes first and leaves one green pixel. The letter must then fail without
        // emptying the list, so the count is 1 after both.
        for (const std::string file : {"log", "letter"}) {
            CWnd& positions = Open(user, "Motor positions", "Motor Positions");
            user.ExpectFileDialog({InHome(file)});
            user.ExpectBox("Replace the scanner's list");
            if (file == "letter") user.ExpectBox("could not be imported");
            user.Click(user.Control(positions, "Import CCD Log"));
            // The window is left with Cancel, and still the page read from the scanner has the
            // log's pixel: the import writes at once and does not wait for OK.
            Finish(user, positions, IDCANCEL);
            const auto page = GetDeviceScanner()->ReadPage<CModePageCCD>();
            ASSERT_TRUE(page);
            EXPECT_EQ(page->GetTable().colours[1].pixels.size(), 1U) << file;
        }
    });
}

TEST_F(ServiceJourney, TheRailIsParkedOnlyAfterTheQuestion) {
    ConnectScanner({.profile = ScannerProfile::BirchIII, .holder = Holder::None});
    Run([&](User& user) {
        EnterServiceMode();
        CWnd& positions = Open(user, "Positions", "Positions");
        // Begun after the window has opened, so commands sent while opening it cannot be taken for
        // the one searched for.
        m_scanner->StartTrace();
        const auto isSwitchedOff = [&] {
            return std::ranges::any_of(m_scanner->GetTrace(), [](const auto& command) {
                return command.cdb == Cdb{0x3B, 1, 0, 0, 0, 0, 0, 0, 11};
            });
        };
        user.ExpectBox("calibration rail", IDCANCEL);
        user.Click(user.Control(positions, "Park Rail for Cleaning"));
        EXPECT_FALSE(isSwitchedOff());
        user.ExpectBox("calibration rail");
        // Once the question is accepted, the button ends the command by itself, so its own id is
        // passed to Finish. After the refusal above, the window stayed open.
        Finish(user, positions, user.Control(positions, "Park Rail for Cleaning").GetDlgCtrlID());
        EXPECT_TRUE(isSwitchedOff());
    });
}

TEST_F(ServiceJourney, TheFeedersPositionIsTakenOver) {
    ConnectScanner({.holder = Holder::SlideFeeder});
    Run([&](User& user) {
        // With a null position the window is only opened and closed, which must leave the feeder
        // and the picture as they are.
        const auto moveFeeder = [&](const char* position) {
            CWnd& window = Open(user, "Feeder", "Feeder Maintenance");
            if (position) {
                user.Enter(user.Control(window, 1003), position);
                user.Click(user.Control(window, "Go"));
                EXPECT_EQ(window.GetDlgItemText(1000),
                          FormatText("A feeder with 10 places, at position %s.", {position}));
            }
            Finish(user, window, IDCANCEL);
        };
        moveFeeder("4");
        EXPECT_EQ(GetImageDescription()->GetFeederPosition(), 4);

        // Only the preview of another slide goes, and no opened picture.
        user.Click(user.Control(Form(), kCaptureButton));
        user.WaitUntil([] { return View().HasImage() && !CBusyLock::IsBusy(); });
        // The preview shows the slide at position 4. Opening the window without moving keeps it,
        // while going to 6 removes it.
        moveFeeder(nullptr);
        EXPECT_TRUE(View().HasImage());
        moveFeeder("6");
        EXPECT_FALSE(View().HasImage());
        gScanQvxDestination = MakeFileSpec(InHome(""));
        Flow().GetPreferences().SetQvxDPIResize(12);
        // From 6 to 6 makes a run of a single slide, at the position where the feeder already
        // stands.
        Flow().GetPreferences().SetFeederFromPosition(6);
        Flow().GetPreferences().SetFeederToPosition(6);
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        // The feeder moves again, but now a real picture is open instead of a preview, and it must
        // survive.
        moveFeeder("2");
        EXPECT_TRUE(View().HasImage() && Flow().IsCurrentImageReal());
    });
}

TEST_F(ServiceJourney, TheFirmwareWindowLogsDownloadsThatDoNotStart) {
    std::ofstream(HostInHome("body.kvp")) << "ZQXW";
    ConnectBack();
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
        EXPECT_FALSE(Form().IsCameraSystemUpgradeAvailable());
        // Set before EnterServiceMode adds the menu, since the entry chosen below carries this
        // body's name.
        Form().GetCurrentCamera()->SetCameraBodyCode(kBodyZ7);
        EnterServiceMode();
        EXPECT_FALSE(user.CanChoose("Maintenance > Focus Calibration"));
        CWnd& window = Open(user, "Z7 Firmware Upgrade", "Firmware Upgrade");
        EXPECT_FALSE(user.Control(window, IDOK).IsWindowEnabled());
        user.ExpectFileDialog({InHome("body.kvp")});
        user.Click(user.Control(window, "Browse"));
        // The first try ends at the question, and OK becomes usable again for a second. The second
        // passes the question and stops at the missing key file. The log keeps both, so both texts
        // are looked for at the end.
        user.ExpectBox("viewfinder", IDNO);
        user.Click(user.Control(window, IDOK));
        user.WaitUntil([&] { return user.Control(window, IDOK).IsWindowEnabled(); });
        // The body's keys do not come with the program.
        user.ExpectBox("viewfinder", IDYES);
        user.ExpectBox("BodyFirmwareKeys.txt");
        user.Click(user.Control(window, IDOK));
        user.WaitUntil([&] { return user.Control(window, IDCANCEL).IsWindowEnabled(); });
        user.SavePicture("Firmware Log");
        EXPECT_THAT(window.GetDlgItemText(1002).String(),
                    AllOf(HasSubstr("Operator cancelled"), HasSubstr("was not upgraded")));
        Finish(user, window, IDCANCEL);
    });
}

// The simulated backs have no body that takes firmware, so the window gets a camera of its own.
TEST_F(ServiceJourney, TheFirmwareWindowInstallsAPackage) {
    // One block of three bytes from address 0x1000: 7, 8 and 9. The last one lands at 0x1002,
    // which is the byte checked in the body's flash afterwards.
    const Bytes package = KvpBuilder().AddFile(0x84, 0, {{0x1000, {7, 8, 9}}}).Build();
    std::ofstream(HostInHome("body.kvp")) << std::string(package.begin(), package.end());
    std::ofstream(HostInHome("BodyFirmwareKeys.txt")) << BackWithBody::kKeys;
    ConnectScanner({});
    Run([&](User& user) {
        struct FirmwareInHome : CStreamFactoryPC {
            std::string GetFirmwarePath(const std::string& name) override {
                // Looking up a path during the installation serves as a probe: it notes whether
                // the download flag was set at that moment. A later call overwrites the note.
                wasDownloading = CDriverDevices::Get().IsFirmwareDownload();
                return folder + name;
            }
            std::string folder;
            bool wasDownloading = false;
        } files;
        files.folder = InHome("").String();
        // Declared after files, so the former factory is put back before files is destroyed and
        // the global never points at a dead object.
        const ScopedValue<CStreamFactory*> replaced(gStreamFactory, &files);
        BackWithBody body;
        body.Connect();
        CCameraPC camera(nullptr, &body, CCameraPC::kLargestSensorPixels);
        camera.SetCameraBodyCode(kBodyZ7);
        // The command's callback refers to locals of this test, and the dialog to the camera and,
        // through it, the body. They must outlive the command, which Finish ensures by waiting for
        // its end.
        user.Do([&] {
            Form().RunServiceCommand([&] {
                CKVPFirmwareDialog dialog(camera, &Form());
                DoModalWithAppDisabled(&dialog);
            });
        });
        CWnd& window = user.WaitForWindow("Firmware Upgrade");
        user.ExpectFileDialog({InHome("body.kvp")});
        user.Click(user.Control(window, "Browse"));
        user.ExpectBox("viewfinder", IDYES);
        user.ExpectBox("Spring", IDYES);
        user.ExpectBox("");
        user.Click(user.Control(window, IDOK));
        // The reset alone is not the end: the window still has to finish its log, which shows when
        // its Cancel button can be used again.
        user.WaitUntil([&] { return body.resets > 0 && user.Control(window, IDCANCEL).IsWindowEnabled(); });
        user.SavePicture("Firmware Installed");
        EXPECT_EQ(body.flash.at(0x1002), 9);
        EXPECT_TRUE(body.finalized);
        // The flag keeps device searches away, so it must not outlast the download.
        EXPECT_TRUE(files.wasDownloading);
        EXPECT_FALSE(CDriverDevices::Get().IsFirmwareDownload());
        EXPECT_THAT(window.GetDlgItemText(1002).String(), HasSubstr("runs its new firmware"));
        Finish(user, window, IDCANCEL);
    });
}

TEST_F(ServiceJourney, TheDebugSheetOfTheLoadedLibraryEditsTheCameraPreferences) {
    ConnectBack();
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        // Run once without service mode, where no sheet is expected: none is handled here before
        // the test goes on.
        user.Do(RunSetupServiceCommand);
        user.WaitUntilIdle();

        EnterServiceMode();
        // Tries the capture lock from another thread, as a try from this one could succeed wrongly
        // if the lock lets its holder in again. It is given back at once, and get() waits for the
        // answer.
        const auto canJobDevelop = [&tasks = Form().GetCaptureFlow()->GetTaskManager()] {
            const auto tryLock = [&tasks] {
                const bool isFree = tasks.AcquireLock(TaskLock::kCapture, false);
                if (isFree) tasks.ReleaseLock(TaskLock::kCapture);
                return isFree;
            };
            return std::async(std::launch::async, tryLock).get();
        };
        // Rejecting goes first, because accepting changes the record and the original values could
        // no longer be checked.
        for (const bool accepts : {false, true}) {
            user.Do(RunSetupServiceCommand);
            user.WaitUntil([] { return QApplication::activeModalWidget(); });
            // Shots go on.
            EXPECT_TRUE(canJobDevelop() && !CBusyLock::IsBusy());
            auto* sheet = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            auto* pages = sheet->findChild<QTabWidget*>();
            // The fields are found by kind and order only, so a new field ahead of them in the
            // sheet would shift which one is edited.
            pages->widget(0)->findChildren<QDoubleSpinBox*>()[1]->setValue(9.5);
            pages->widget(0)->findChildren<QComboBox*>()[1]->setCurrentIndex(2);
            pages->widget(1)->findChildren<QCheckBox*>()[1]->setChecked(false);
            pages->widget(1)->findChildren<QSpinBox*>()[1]->setValue(77);
            // The bool becomes 0 or 1, which are Qt's codes for a rejected and an accepted dialog.
            sheet->done(accepts);
            user.WaitUntilIdle();
            EXPECT_TRUE(canJobDevelop());

            const CCameraPreferences& record = GetCameraPreferences();
            // The neighbour of the edited field must keep its value in both rounds, which shows
            // that the entry reached the right member.
            EXPECT_EQ(record.m_fGammaLow, 2.02f);
            EXPECT_EQ(record.m_fGammaHigh, accepts ? 9.5f : 13.1f);
            EXPECT_EQ(record.m_nOutputColors, accepts ? OutputColors::kSRGB : OutputColors::kOwnColors);
            EXPECT_EQ(record.m_bUseBlackShot, !accepts);
            EXPECT_EQ(record.m_nColumnNoiseLevel, accepts ? 77 : 4);
        }
    });
}

}  // namespace
