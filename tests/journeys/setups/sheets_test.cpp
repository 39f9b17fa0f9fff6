// The setup sheet, the comparison with a setup, and the preferences sheet.
#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "engine/camera/camera.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/imagemodel/setups/setup_texts.h"
#include "platform/base/path.h"
#include "platform/colour/profile_files.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/old_back.h"
#include "tests/journeys/setups/setups_fixture.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// Plays journeys through the setup and preferences sheets with a simulated user, and checks what
// comes of them in the records, the form, the picture, the devices and the files. A table of rows
// pairs controls with an input and a question that tells whether the value is in force; two
// journeys walk all of it, once with Cancel and once with OK. The others each follow one story,
// mostly about saving, renaming, deleting or choosing setups. Settings outlast a Run, so a journey
// with several of them checks what a restart keeps. Devices are connected before the Run that
// needs them, and boxes are announced before the step that brings them up.
enum class Input { Tick, Type, Select, SlideToEnd };

// One control, what is done to it, and how to tell that it worked. A new row needs a value that
// differs from the one at the start: the journey with Cancel expects each question to be answered
// with no, the one with OK expects yes.
struct Row {
    const char* sheet;
    const char* page;
    UINT control;
    Input input;
    // What is typed, or the entry that is selected. Tick and SlideToEnd don't read it.
    const char* text;
    // Asks whoever acts on the value, where that is somebody else than its record.
    bool (*isInForce)();
};

// Fetched at each call and not kept, so a question in the table is put to the correction that is
// current when it is asked.
CImageCorrection& Correction() {
    return *GetImageCorrection();
}

CImageDescription& Description() {
    return *GetImageDescription();
}

CPreferences& Prefs() {
    return *GetApp()->GetPreferences();
}

// Goes by the profile that the color manager has settled on, not by the one noted in the
// correction. The name is compared with its extension.
bool UsesProfile(ProfileKind kind, const char* name) {
    return GetApp()->GetColorManager()->GetResolvedProfileSetting(kind).GetName() == name;
}

// Compares the text that the main window displays, so a value that reached the record but not the
// form doesn't pass.
bool FormShows(UINT control, const char* text) {
    return GetMainPreviewWindow()->GetDlgItemText(control) == text;
}

using enum Input;

// clang-format off
const Row kRows[] = {
    {"Setup", "Film", 1010, Select, "Color negative", [] { return Correction().GetFilmType() == kFilmColorNegative; }},
    {"Setup", "Film", 1011, Tick, "", [] { return Correction().GetEnhancedShadow(); }},
    {"Setup", "Scan", 1020, Select, "Speed", [] { return Description().GetResizeLevel() == 2; }},
    {"Setup", "Scan", 1021, Type, "17", [] { return Description().GetDescreen() == 17; }},
    {"Setup", "Scan", 1022, Type, "35", [] { return Description().GetAdaptiveLight() == 35; }},
    {"Setup", "Output", 1030, Select, "Grayscale", [] { return FormShows(1006, "Grayscale"); }},
    {"Setup", "Output", 1031, Type, "450", [] { return Description().GetResolution() == 450; }},
    {"Setup", "Auto", 1040, Type, "7", [] { return Correction().GetAutoShadow() == 7; }},
    {"Setup", "Auto", 1042, Type, "9", [] { return Correction().GetAutoHighlight() == 9; }},
    {"Setup", "End Points", 1050, Select, "Stay at the dot", [] { return Correction().GetEndPoint(0) == kEndStaysAtDot; }},
    {"Setup", "End Points", 1052, Type, "23", [] { return Correction().GetDotColor(1) == 23; }},
    {"Setup", "End Points", 1054, Select, "Become black or white", [] { return Correction().GetEndPoint(1) == kEndIsBlackOrWhite; }},
    {"Setup", "End Points", 1057, Type, "241", [] { return Correction().GetDotColor(9) == 241; }},
    {"Setup", "Color Management", 1060, Select, "Rolvenfax T20.icm", [] { return UsesProfile(kProfileInput, "Rolvenfax T20.icm"); }},
    {"Setup", "Color Management", 1065, Tick, "", [] { return !Correction().GetEmbedProfile(); }},
    {"Preferences", "General", 1110, Select, "Pixels", [] { return Prefs().GetMeasureUnit() == 2 && !FormShows(1050, "cm"); }},
    {"Preferences", "General", 1111, Select, "1 x 1", [] { return Prefs().GetPickerSize() == 0; }},
    {"Preferences", "General", 1112, Tick, "", [] { return Prefs().GetAutoAuto(); }},
    {"Preferences", "General", 1113, Tick, "", [] { return Prefs().GetUseLink(); }},
    {"Preferences", "General", 1114, Type, "/bin/true", [] { return Prefs().GetLinkToApp().GetFullPath() == "C:\\bin\\true"; }},
    {"Preferences", "Scanner", 1120, SlideToEnd, "", [] { return Prefs().GetPowerOff() == 240; }},
    {"Preferences", "Scanner", 1125, Tick, "", [] { return !Prefs().GetUseCCDCalibration(); }},
    {"Preferences", "Camera", 1130, Select, "KorveLunde VA", [] { return Prefs().GetCameraType() == 120; }},
    {"Preferences", "Camera", 1133, Type, "137", [] { return Prefs().GetFlashDelay(120) == 137; }},
    {"Preferences", "Camera", 1131, Tick, "", [] { return !Prefs().GetControlCamera(); }},
    {"Preferences", "Camera", 1132, Select, "4+", [] { return Prefs().GetLiveVideoAperture() == 7; }},
    {"Preferences", "Camera", 1134, Type, "11", [] { return Prefs().GetFlashDelay() == 11; }},
    {"Preferences", "Camera", 1135, Tick, "", [] { return Prefs().GetSaveProcessedData(); }},
    {"Preferences", "Profiles", 1140, Select, "sRGB Profile.icc", [] { return UsesProfile(kProfileRGB, "sRGB Profile.icc"); }},
    {"Preferences", "Qvx", 1007, Type, "40", [] { return Prefs().GetQvxDPIResize() == 40; }},
};
// clang-format on

class SheetJourney : public SetupsJourney {
protected:
    static void Enter(User& user, CWnd& control, const Row& row) {
        if (row.input == Type) return user.Enter(control, row.text);
        if (row.input == Select) return user.Select(control, row.text);
        // Tick and SlideToEnd share this click, 6 pixels from the left and halfway down. On a
        // check box it flips the state, which is why the rows for boxes that start out ticked ask
        // for the opposite, such as no embedded profile. On a slider it comes before the End key.
        user.Click(control, {6, control.GetClientRect().Height() / 2});
        if (row.input == SlideToEnd) user.Press(VK_END);
    }

    static void EnterAllRows(User& user, UINT closingButton) {
        // The variable is a std::string and not a const char*, so that the comparison with the
        // sheet of a row compares texts and not pointers.
        for (const std::string command : {"Setup", "Preferences"}) {
            user.Choose(command);
            CWnd& sheet = user.WaitForWindow(command);
            // Rows are entered in the order of the table, and the order can matter: the camera
            // type 120 is selected before the delay of 137 is typed, which is then looked up for
            // type 120.
            for (const Row& row : kRows) {
                if (row.sheet != command) continue;
                // Turns to the page for each row, even if the row before was on the same one, so
                // the rows of a page need not stand together.
                TurnTo(user, sheet, row.page);
                Enter(user, user.Control(sheet, row.control), row);
            }
            // The first sheet is closed before the second is opened. With IDOK the setup is thus
            // applied before the preferences are entered.
            Close(user, sheet, closingButton);
        }
    }

    // Expectations and not assertions, so one run reports all rows that fail, each by page and
    // control number.
    static void ExpectInForce(bool expected) {
        for (const Row& row : kRows)
            EXPECT_EQ(row.isInForce(), expected) << row.page << ' ' << row.control;
    }

    // Reads the mark on the form that tells the user that the settings differ from the chosen
    // setup.
    static bool IsMarkedAsChanged() { return Form().GetDlgItem(FormItem::kSetupChanged)->IsWindowVisible(); }
};

// Shows too that no row is in force from the start. Without that, the journey that closes with OK
// could pass for a row that does nothing.
TEST_F(SheetJourney, CancelChangesNothing) {
    Run([](User& user) {
        EnterAllRows(user, IDCANCEL);
        ExpectInForce(false);
        EXPECT_FALSE(IsMarkedAsChanged());
    });
}

// Opening the sheet and closing it with OK must not write the positions of the sliders back to the
// scanner.
TEST_F(SheetJourney, UntouchedSlidersLeaveTheScannersTimes) {
    Run([](User& user) {
        // Written before the sheet opens, so that 90 and 25 are what the scanner holds when the
        // page is filled.
        GetDeviceScanner()->WriteTimingSettings({.powerDownMinutes = 90, .lightOff = 25});
        CWnd& sheet = OpenSheet(user, "Preferences", "Scanner");
        // This scanner cannot do without it.
        EXPECT_FALSE(user.Control(sheet, 1124).IsWindowEnabled());
        Close(user, sheet, IDOK);
        EXPECT_EQ(GetDeviceScanner()->ReadTimingSettings()->powerDownMinutes, 90);
        EXPECT_EQ(GetDeviceScanner()->ReadTimingSettings()->lightOff, 25);
    });
}

TEST_F(SheetJourney, ValuesTakeEffectAndSurviveARestart) {
    Run([](User& user) {
        EnterAllRows(user, IDOK);
        ExpectInForce(true);
        // Asked while the program is still running, so the file has to be there before the end of
        // the program.
        EXPECT_TRUE(PathExists(CPreferencesPC::GetPrefPath(true)));
        // The slider row has checked 240 in the preferences; here the scanner itself is asked.
        EXPECT_EQ(GetDeviceScanner()->ReadTimingSettings()->powerDownMinutes, 240);
        EXPECT_TRUE(IsMarkedAsChanged());
    });
    // Nothing is entered in this run, so the rows can be in force just through what the first one
    // stored.
    Run([](User&) { ExpectInForce(true); });
}

TEST_F(SheetJourney, ThePictureFollowsTheSheetAndTheComparisonNamesTheChanges) {
    Run([](User& user) {
        Press(user, kCaptureButton);
        const CRect picture = View().GetImageRect();
        // Pulls up a crop, whose width must come through the changes in the sheet unharmed.
        user.Drag(View(), {40, 40}, {200, 160});
        WaitForPicture(user);
        // A copy, because the description itself changes with the sheet.
        const CImageDescription before = Description();
        const COLORREF colour = user.GetPixel(View(), picture.CenterPoint());

        CWnd& sheet = OpenSheet(user, "Setup", "Scan");
        // One more than the limit of 100. OK brings up a box that names the limit, and the sheet
        // stays open, as the next value is entered into the same window.
        user.Enter(user.Control(sheet, 1021), "101");
        user.ExpectBox("100");
        // A plain click instead of Close, since the sheet isn't meant to go away yet.
        user.Click(user.Control(sheet, IDOK));
        user.Enter(user.Control(sheet, 1021), "12");
        TurnTo(user, sheet, "Film");
        user.Select(user.Control(sheet, 1010), "Color negative");
        Close(user, sheet, IDOK);
        EXPECT_NE(user.GetPixel(View(), picture.CenterPoint()), colour);
        EXPECT_FLOAT_EQ(Description().GetCropWidth(), before.GetCropWidth());

        // A middle click with Alt on the mark opens the comparison.
        user.Click(user.Control(Form(), FormItem::kSetupChanged), User::kMiddle, User::kAlt);
        CWnd& comparison = user.WaitForWindow("Changes");
        user.SavePicture("comparison");
        // The crop was changed as well but isn't listed. Each row has the name of the setting, its
        // value in the setup and its present value, here 0 and 12 for the descreening.
        EXPECT_THAT(Column(user, comparison, 0), ElementsAre("Film type", "Descreen"));
        EXPECT_THAT(Column(user, comparison, 1), ElementsAre("Positive", "0"));
        EXPECT_THAT(Column(user, comparison, 2), ElementsAre("Color negative", "12"));
        Close(user, comparison, IDOK);
    });
}

TEST_F(SheetJourney, ASetupIsSavedRenamedAndDeleted) {
    Run([](User& user) {
        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        // The setup that is chosen at the start can't be deleted.
        EXPECT_FALSE(user.Control(sheet, "Delete...").IsWindowEnabled());
        ClickRow(user, sheet, "Standard Color Negative");
        Push(user, sheet, "Save As...");
        // The suggested name is that of the chosen setup with a number added, so that accepting it
        // wouldn't replace the original.
        EXPECT_EQ(user.Control(user.WaitForWindow("Name"), 1005).GetWindowText(),
                  "Standard Color Negative#1");
        // The slash in the name becomes a hyphen: the form shows "..-Mine" below. The name thus
        // stays a single file name and doesn't lead to another folder.
        Answer(user, "Name", "../Mine");
        TurnTo(user, sheet, "Scan");
        user.Enter(user.Control(sheet, 1022), "44");
        TurnTo(user, sheet, "Setups");
        // Puts the light of 44 into the new setup, so after OK nothing differs from it and the
        // mark stays hidden.
        Push(user, sheet, "Save");
        Close(user, sheet, IDOK);
        EXPECT_TRUE(FormShows(kSetupCombo, "..-Mine"));
        EXPECT_FALSE(IsMarkedAsChanged());

        CWnd& again = OpenSheet(user, "Setup", "Setups");
        Push(user, again, "Rename...");
        Answer(user, "Name", "Portraits");
        // Renaming takes effect at once; Cancel doesn't take it back.
        Close(user, again, IDCANCEL);
        EXPECT_TRUE(FormShows(kSetupCombo, "Portraits"));
    });
    Run([](User& user) {
        // The new name, the light and the film type come from what the first run left, as nothing
        // has been chosen in this one.
        EXPECT_EQ(Form().GetCurrentSetupName(), "Portraits");
        EXPECT_EQ(Description().GetAdaptiveLight(), 44);
        EXPECT_EQ(Correction().GetFilmType(), kFilmColorNegative);
        EXPECT_FALSE(IsMarkedAsChanged());

        // The path is fetched before the deletion, while the setup is still the current one.
        // Afterwards the form has the default setup, and its id would lead to another file.
        const CString file = GetApp()->GetSetups()->GetFileSpec(Form().GetCurrentSetupId()).GetFullPath();
        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        user.ExpectBox("Portraits", IDYES);
        Push(user, sheet, "Delete...");
        EXPECT_THAT(Column(user, sheet, 0), Not(Contains("Portraits")));
        Close(user, sheet, IDCANCEL);
        EXPECT_FALSE(FileOrFolderExists(file));
        // The form falls back to the default setup, but the picture keeps the color negative
        // settings of the deleted one. The two now differ, hence the mark.
        EXPECT_EQ(Form().GetCurrentSetupId(), GetApp()->GetSetups()->GetDefaultSetupId());
        EXPECT_EQ(Correction().GetFilmType(), kFilmColorNegative) << "the picture keeps its settings";
        EXPECT_TRUE(IsMarkedAsChanged());

        // The one that is shown already is chosen to begin anew.
        CWnd& setups = user.Control(Form(), kSetupCombo);
        // Selecting the entry that is already shown must load it again: the film goes back to
        // positive and the mark disappears.
        user.Select(setups, setups.GetWindowText().String());
        EXPECT_EQ(Correction().GetFilmType(), kFilmPositive);
        EXPECT_FALSE(IsMarkedAsChanged());
    });
}

TEST_F(SheetJourney, ThePictureKeepsItsSettingsWhenAnotherSetupIsDeleted) {
    Run([](User& user) {
        CWnd& first = OpenSheet(user, "Setup", "Setups");
        ClickRow(user, first, "Standard Color Negative");
        Push(user, first, "Save As...");
        Answer(user, "Name", "Old");
        // The new setup stays in the list, but Cancel keeps it from being applied: the film type
        // is still positive at the end.
        Close(user, first, IDCANCEL);
        // Set past the sheet and saved nowhere, so loading any setup again would be likely to lose
        // it.
        Correction().SetBrightness(17);

        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        const CString inUse = Form().GetCurrentSetupName();
        // The row that is chosen in the sheet is not the setup of the picture. Deleting it and
        // closing with OK must leave the name, the film type and the brightness of 17 alone.
        ClickRow(user, sheet, "Old");
        user.ExpectBox("Old", IDYES);
        Push(user, sheet, "Delete...");
        Close(user, sheet, IDOK);
        EXPECT_EQ(Form().GetCurrentSetupName(), inUse);
        EXPECT_EQ(Correction().GetFilmType(), kFilmPositive);
        EXPECT_EQ(Correction().GetBrightness(), 17);
    });
}

// Two sets of settings are in play: those of the stored scan on display, and those of the film,
// which the next preview takes up. Renaming or deleting a setup while the stored scan is shown
// must also reach the film.
TEST_F(SheetJourney, TheFilmKeepsItsSettingsWhenTheirSetupGoesBesideAStoredScan) {
    Run([this](User& user) {
        CWnd& first = OpenSheet(user, "Setup", "Setups");
        ClickRow(user, first, "Standard Color Negative");
        Push(user, first, "Save As...");
        Answer(user, "Name", "Old");
        // Closed with OK, so that "Old" becomes the setup of the film before the first scan is
        // stored.
        Close(user, first, IDOK);
        Preferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        // The order matters: the first pass renames "Old" to "New", and the second deletes "New".
        for (const bool isDeleted : {false, true}) {
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            // Gives the stored scan a setup and a brightness of its own. If they leaked into the
            // film, the type after the next preview would be positive.
            user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
            Correction().SetBrightness(17);
            CWnd& sheet = OpenSheet(user, "Setup", "Setups");
            ClickRow(user, sheet, isDeleted ? "New" : "Old");
            if (isDeleted) user.ExpectBox("New", IDYES);
            Push(user, sheet, isDeleted ? "Delete..." : "Rename...");
            if (!isDeleted) Answer(user, "Name", "New");
            Close(user, sheet, IDCANCEL);
            Press(user, kCaptureButton);
            // The film stays color negative in both passes. Its setup is called "New" after the
            // renaming, and "Standard Positive" once "New" is gone.
            EXPECT_EQ(Correction().GetFilmType(), kFilmColorNegative) << isDeleted;
            EXPECT_EQ(Form().GetCurrentSetupName(), isDeleted ? "Standard Positive" : "New");
        }
    });
}

TEST_F(SheetJourney, SaveAsReplacesASetupOfTheSameNameOnlyWithLeave) {
    Run([](User& user) {
        // Saves a setup with the given light and returns the light that the setup "Mine-1" then
        // has. An answer of 0 means that no question is expected.
        const auto saveWith = [&](const char* light, const char* name, int answer) {
            CWnd& sheet = OpenSheet(user, "Setup", "Setups");
            // The row is chosen before the light is typed, because it brings its own settings into
            // the sheet.
            ClickRow(user, sheet, "Standard Color Negative");
            TurnTo(user, sheet, "Scan");
            user.Enter(user.Control(sheet, 1022), light);
            TurnTo(user, sheet, "Setups");
            if (answer) user.ExpectBox("Replace the setup \"Mine-1\"?", answer);
            Push(user, sheet, "Save As...");
            Answer(user, "Name", name);
            // However the question is answered, the list has the name once, and no numbered copy
            // beside it.
            EXPECT_THAT(Column(user, sheet, 0), testing::Contains("Mine-1").Times(1));
            EXPECT_THAT(Column(user, sheet, 0), Not(Contains("Mine-1#1")));
            Close(user, sheet, IDCANCEL);
            // Goes to another setup and back, so that the light returned is the stored one and not
            // what was left over from the sheet.
            user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
            user.Select(user.Control(Form(), kSetupCombo), "Mine-1");
            return Description().GetAdaptiveLight();
        };
        EXPECT_EQ(saveWith("44", "Mine/1", 0), 44);
        // "Mine/1" turns into "Mine-1" and so meets the setup of the first call. With No the light
        // stays at 44; with Yes, in the next call, it becomes 66.
        EXPECT_EQ(saveWith("55", "Mine/1", IDNO), 44);
        EXPECT_EQ(saveWith("66", "Mine-1", IDYES), 66);
    });
}

// The profile in use changes along with the default, yet the setup itself does not, so the mark
// must stay hidden.
TEST_F(SheetJourney, AnotherDefaultProfileIsNoChangeOfTheSetup) {
    Run([](User& user) {
        CWnd& sheet = OpenSheet(user, "Preferences", "Profiles");
        user.Select(user.Control(sheet, 1140), "sRGB Profile.icc");
        Close(user, sheet, IDOK);
        EXPECT_TRUE(UsesProfile(kProfileRGB, "sRGB Profile.icc"));
        EXPECT_FALSE(IsMarkedAsChanged());
    });
}

// A setup that is saved while a stored capture is shown must not pin the profile of that capture
// if it was just the default. If it is no longer the default, it has to be kept by name.
TEST_F(SheetJourney, ASetupMadeBesideAStoredCaptureFollowsTheDefaultProfile) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([](User& user) {
        const auto chooseDefault = [&](const char* profile) {
            CWnd& sheet = OpenSheet(user, "Preferences", "Profiles");
            user.Select(user.Control(sheet, 1140), profile);
            Close(user, sheet, IDOK);
        };
        PrepareBack(user, false);
        chooseDefault("AdobeRGB1998.icc");
        Press(user, kCaptureButton);
        // Remembered now, because the second capture becomes the current image.
        const CFileSpec first = Form().GetCaptureFlow()->GetCurrentImageSpec();
        Press(user, kCaptureButton);
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Studio");
        Close(user, sheet, IDOK);
        EXPECT_FALSE(IsMarkedAsChanged());
        Press(user, kCaptureButton);
        // Announced for the change of the default in the next line.
        user.ExpectBox("default profile", IDOK);
        chooseDefault("sRGB Profile.icc");
        Press(user, kCaptureButton);
        // "Studio" was saved while AdobeRGB1998 was the default. That the next capture uses sRGB
        // shows that the setup stands for the default, whichever it is.
        EXPECT_TRUE(UsesProfile(kProfileRGB, "sRGB Profile.icc"));
        // One that isn't the default any more was seen there, and is meant.
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        CWnd& again = OpenSheet(user, "Setup", "Setups");
        Push(user, again, "Save As...");
        Answer(user, "Name", "Archive");
        Close(user, again, IDOK);
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kSetupCombo), "Archive");
        // Asks the correction and not the color manager, and gets the name without its extension.
        EXPECT_EQ(Correction().GetRGBProfile().GetName(), "AdobeRGB1998");
    });
}

TEST_F(SheetJourney, ASetupThatIsSavedAgainBesideAStoredCaptureKeepsItsSize) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([](User& user) {
        // A null resolution leaves that field untouched. The second value goes into control 1040,
        // which is read back as the automatic shadow.
        const auto save = [&](const char* resolution, const char* contrast) {
            CWnd& sheet = OpenSheet(user, "Setup", "Output");
            if (resolution) user.Enter(user.Control(sheet, 1031), resolution);
            TurnTo(user, sheet, "Auto");
            user.Enter(user.Control(sheet, 1040), contrast);
            TurnTo(user, sheet, "Setups");
            Push(user, sheet, "Save As...");
            Answer(user, "Name", "Print");
            Close(user, sheet, IDOK);
        };
        PrepareBack(user, false);
        save("450", "3");
        Press(user, kCaptureButton);
        const CFileSpec first = Form().GetCaptureFlow()->GetCurrentImageSpec();
        user.Enter(user.Control(Form(), FormItem::kResolution), "200");
        Press(user, kCaptureButton);
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        // The precondition of the journey: the picture now has 200 while the setup "Print" holds
        // 450. Without this difference the check at the end would prove nothing.
        ASSERT_EQ(Description().GetResolution(), 200);
        user.ExpectBox("Replace the setup", IDYES);
        // Replaces "Print" without typing a resolution. The 200 of the picture must not get into
        // the setup, but the 7 must.
        save(nullptr, "7");
        EXPECT_EQ(Description().GetResolution(), 200);
        // Another setup comes in between, so that 450 and 7 are read from "Print" and not left
        // over from the picture.
        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        user.Select(user.Control(Form(), kSetupCombo), "Print");
        EXPECT_EQ(Description().GetResolution(), 450);
        EXPECT_EQ(Correction().GetAutoShadow(), 7);
    });
}

// A color transform that was kept under the name of its profile would still show the old colors
// here.
TEST_F(SheetJourney, AProfileThatIsReplacedUnderItsNameShows) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // Copies an installed profile over "Shot.icc". Overwriting has to be allowed, since the
        // second call finds the file of the first.
        const auto install = [](const char* profile) {
            std::filesystem::copy_file(HostPath(GetInstalledProfilePath(profile)),
                                       HostPath(GetInstalledProfilePath("Shot.icc")),
                                       std::filesystem::copy_options::overwrite_existing);
        };
        install("Rolvenfax T20.icm");
        CWnd& sheet = OpenSheet(user, "Setup", "Color Management");
        user.Select(user.Control(sheet, 1060), "Shot.icc");
        Close(user, sheet, IDOK);
        WaitForPicture(user);
        const COLORREF before = user.GetPixel(View(), ToView({0.5, 0.1}));
        install("sRGB Profile.icc");
        // The replaced file changes no setting, so the preview is told to update.
        user.Do([] { View().UpdatePreview(0, false, false); });
        WaitForPicture(user);
        EXPECT_NE(user.GetPixel(View(), ToView({0.5, 0.1})), before);
    });
}

TEST_F(SheetJourney, AnOpenedPictureKeepsItsOwnProfile) {
    Run([&](User& user) {
        const std::string profile = HostPath(GetInstalledProfilePath("AdobeRGB1998.icc"));
        // The profile is embedded in the picture. Its path is quoted for the shell, as it may
        // contain spaces.
        const std::string command =
            "convert -size 60x40 gradient: -type TrueColor -compress None -profile '" + profile + "' " +
            HostInHome("slide.tif");
        ASSERT_EQ(std::system(command.c_str()), 0);
        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
        WaitForPicture(user);
        CWnd& sheet = OpenSheet(user, "Setup", "Color Management");
        // The sheet names the profile that came with the file, not that of the scanner.
        EXPECT_EQ(user.Control(sheet, 1060).GetWindowText(), "AdobeRGB1998.icc");
        TurnTo(user, sheet, "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Look");
        Close(user, sheet, IDCANCEL);
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        // Choosing a setup changes the look of an opened picture but leaves it its own profile.
        EXPECT_TRUE(UsesProfile(kProfileInput, "AdobeRGB1998.icc"));
        // The next scan has the chosen setup, and the scanner's profile.
        Press(user, kCaptureButton);
        EXPECT_EQ(Correction().GetFilmType(), kFilmColorNegative);
        EXPECT_FALSE(UsesProfile(kProfileInput, "AdobeRGB1998.icc"));
        user.Select(user.Control(Form(), kSetupCombo), "Look");
        // "Look" was saved while the picture with the embedded profile was open, and still must
        // not carry that profile over to a scan.
        EXPECT_FALSE(UsesProfile(kProfileInput, "AdobeRGB1998.icc"));
    });
}

TEST_F(SheetJourney, ASetupKeepsTheSizeThatACropWasPulledTo) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        PrepareBack(user, false);
        Press(user, kCaptureButton);
        user.Drag(View(), ToView({0.2, 0.2}), ToView({0.7, 0.7}));
        WaitForPicture(user);
        user.Enter(user.Control(Form(), FormItem::kWidth), "12");
        const float typed = Description().GetZoom();
        // At 100 the typed width would have made no difference, and the checks below would say
        // little.
        ASSERT_NE(typed, 100);
        const CPoint corner = View().GetCropTracker()->GetRect().BottomRight();
        const CPoint scrolled = View().GetScrollPosition();
        // The rectangle of the crop doesn't take scrolling into account, so the scroll position is
        // subtracted to get the point in the window that the mouse has to grab.
        user.Drag(View(), {corner.x - scrolled.x, corner.y - scrolled.y}, ToView({0.6, 0.6}));
        WaitForPicture(user);
        const float pulled = Description().GetZoom();
        // The crop ran from 0.2 to 0.7 and now ends at 0.6, so its width falls from 0.5 to 0.4. At
        // an unchanged output size the zoom grows by 0.5 / 0.4 = 1.25, which is above the 1.2
        // asked for.
        ASSERT_GT(pulled, 1.2 * typed);
        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Catalogue");
        Close(user, sheet, IDOK);
        EXPECT_FALSE(IsMarkedAsChanged());

        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        // From 0.1 to 0.5 is 0.4 again, as wide as the crop that was saved, so the same output
        // size needs the same zoom.
        user.Drag(View(), ToView({0.1, 0.1}), ToView({0.5, 0.5}));
        WaitForPicture(user);
        user.Select(user.Control(Form(), kSetupCombo), "Catalogue");
        EXPECT_NEAR(Description().GetZoom(), pulled, 0.01);
        EXPECT_FALSE(IsMarkedAsChanged());
    });
}

TEST_F(SheetJourney, ASetupGivesTheSizeOfAScanToScansOnly) {
    // The picture is made before the program starts. A failure of the command ends the test here,
    // before any window is opened.
    ASSERT_EQ(std::system(
                  ("convert -size 60x40 gradient: -type TrueColor -compress None " + HostInHome("slide.tif"))
                      .c_str()),
              0);
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // Widens the output so that the zoom leaves 100; otherwise the scan and the opened file
        // couldn't be told apart below.
        user.Enter(user.Control(Form(), FormItem::kWidth), "8.8");
        const float zoom = Description().GetZoom();
        EXPECT_GT(zoom, 110);
        CWnd& sheet = OpenSheet(user, "Setup", "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Prints");
        Close(user, sheet, IDOK);
        EXPECT_FALSE(IsMarkedAsChanged());

        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
        WaitForPicture(user);
        user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
        user.Select(user.Control(Form(), kSetupCombo), "Prints");
        // The setup holds a zoom of more than 110, but an opened file stays at 100.
        EXPECT_EQ(Description().GetZoom(), 100);

        // The next film gets it, though the setup was chosen before.
        Press(user, kCaptureButton);
        EXPECT_NEAR(Description().GetZoom(), zoom, 0.01);
        EXPECT_FALSE(IsMarkedAsChanged());
    });
}

TEST_F(SheetJourney, WithABackTheSheetsReachTheCameraAndItsCapture) {
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedOldBack>(BackSetup{}); });
    Run([](User& user) {
        user.Choose("Preferences");
        CWnd& preferences = user.WaitForWindow("Preferences");
        user.Select(user.Control(preferences, 1130), "KorveLunde VA");
        Close(user, preferences, IDOK);
        // The camera isn't necessarily ready when the sheet has closed, so both its use and its
        // readiness are waited for.
        user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        // 120 is the number that the preferences store for the "KorveLunde VA".
        EXPECT_EQ(Form().GetCurrentCamera()->GetCameraBody(), 120);
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage());

        CWnd& sheet = OpenSheet(user, "Setup", "Film");
        // The film type can't be chosen while a camera is in use.
        EXPECT_FALSE(user.Control(sheet, 1010).IsWindowEnabled());
        TurnTo(user, sheet, "Output");
        user.Select(user.Control(sheet, 1030), "Grayscale");
        TurnTo(user, sheet, "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Grey");
        user.SavePicture("camera_setups");
        Close(user, sheet, IDOK);
        user.SavePicture("camera_grey");
        EXPECT_TRUE(FormShows(kSetupCombo, "Grey"));
        const COLORREF sky = user.GetPixel(View(), ToView({0.5, 0.1}));
        // In a gray picture red and blue are equal; 2 steps are allowed for rounding.
        EXPECT_NEAR(GetRValue(sky), GetBValue(sky), 2);
        Press(user, kCaptureButton);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        // The new capture has to take the mode from the setup too, not just the picture that was
        // on display when it was saved.
        EXPECT_EQ(Correction().GetMode(), kModeGray);
    });
}

TEST_F(SheetJourney, TheDebugPageActsAndTheZapClearsTheSettingsAtTheEnd) {
    Run([](User& user) {
        SetServiceMode(true);
        CWnd& sheet = OpenSheet(user, "Preferences", "Debug");
        user.SavePicture("debug_page");
        user.Click(user.Control(sheet, "Report events"), {6, 6});
        user.Click(user.Control(sheet, "Show the off-screen parameters"), {6, 6});
        user.Enter(user.Control(sheet, 1170), "48");
        // Read after the box was ticked but before OK. The comparison after closing therefore
        // shows that OK applies the option, and not the tick.
        const bool reported = GetDebugOptions()->ReportEvent;
        TurnTo(user, sheet, "General");
        // Serves as a trace for the next runs: a picker size of 0 means that the preferences were
        // kept, another value that they were cleared.
        user.Select(user.Control(sheet, 1111), "1 x 1");
        Close(user, sheet, IDOK);
        EXPECT_NE(GetDebugOptions()->ReportEvent, reported);
        // The field counts in units of 1024, so 48 becomes 49152.
        EXPECT_EQ(GetDebugOptions()->scannerMaxBlockSize, 48U * 1024);
        user.WaitForWindow("Imaging Parameters");
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().HasImage()) << "the scanner was found again";
    });
    Run([](User& user) {
        EXPECT_EQ(Prefs().GetPickerSize(), 0);
        CWnd& sheet = OpenSheet(user, "Preferences", "Tools");
        user.ExpectBox("will be deleted");
        Push(user, sheet, "Zap...");
        Close(user, sheet, IDOK);
        // Stands last because the question comes up when the program ends, after the steps of this
        // run. Pushing the button merely announces the deletion.
        user.ExpectBox("Zap LumiVista Preferences Folder now?", IDYES);
    });
    // The size chosen in the first run is gone, so the program has started with fresh preferences.
    Run([](User&) { EXPECT_NE(Prefs().GetPickerSize(), 0); });
}

TEST_F(SheetJourney, DeregisteringLastsUntilTheUserRegistersAgain) {
    const CString entry = InHome(".local/share/applications/lumivista.desktop");
    // Deregistering comes first, as the entry exists after the first start. The second pass starts
    // the program again and registers.
    for (const bool registers : {false, true}) {
        Run([&](User& user) {
            // At the start of the first pass the entry must be there. At the start of the second
            // it must be missing, which shows that a restart doesn't bring it back.
            EXPECT_NE(FileOrFolderExists(entry), registers);
            CWnd& sheet = OpenSheet(user, "Preferences", "Tools");
            // Two boxes are announced in the order in which they come, first the question and then
            // the report.
            user.ExpectBox("your desktop", IDOK);
            user.ExpectBox("registration done");
            Push(user, sheet, registers ? "Register" : "Deregister");
            EXPECT_EQ(FileOrFolderExists(entry), registers);
            Close(user, sheet, IDCANCEL);
        });
    }
}

TEST_F(SheetJourney, TheToolsPageCollectsPresets) {
    Run([](User& user) {
        const CString setups = GetSettingsFolder() + "Settings\\Rolvenfax\\";
        ASSERT_TRUE(CreateFolderTree(setups + "Benutzerdefiniert\\"));
        // The stream is a temporary, so the file is written and closed at the end of this line,
        // before the presets are collected.
        std::ofstream(HostPath(setups + "Benutzerdefiniert\\Dia.txt")) << "warm";
        CWnd& sheet = OpenSheet(user, "Preferences", "Tools");
        user.SavePicture("tools_page");
        user.ExpectBox("among your own");
        Push(user, sheet, "Collect");
        // The preset was put into a folder with a German name, and has to turn up in the one that
        // carries the program's own text for user-defined setups.
        EXPECT_TRUE(FileOrFolderExists(JoinFolder(setups, GetSetupText(kTextUserDefined)) + "Dia.txt"));
        Close(user, sheet, IDCANCEL);
    });
}

TEST_F(SheetJourney, EveryPageOpensAndTheSheetComesBackToTheLastOne) {
    // Set before the run, so that the windows are opened at the doubled scale.
    m_screenScale = 2;
    Run([](User& user) {
        for (const std::string command : {"Setup", "Preferences"}) {
            user.Choose(command);
            auto& sheet = dynamic_cast<CPropertySheet&>(user.WaitForWindow(command));
            // Kept in a variable, as it is still needed when this sheet is closed and the next one
            // is open.
            const int count = sheet.GetPageCount();
            for (int page = 0; page < count; ++page) {
                TurnTo(user, sheet, sheet.GetPage(page)->GetCaption().String());
                EXPECT_EQ(sheet.GetActiveIndex(), page);
                user.SavePicture(command + std::to_string(page));
            }
            Close(user, sheet, IDOK);
            // Going through the pages and pressing OK without an entry must not count as a change.
            EXPECT_FALSE(IsMarkedAsChanged());

            user.Choose(command);
            auto& again = dynamic_cast<CPropertySheet&>(user.WaitForWindow(command));
            // The last page that was turned to has the index count - 1, and the reopened sheet
            // must start there.
            EXPECT_EQ(again.GetActiveIndex(), count - 1);
            Close(user, again, IDCANCEL);
        }
    });
}

// The light belongs to the scan itself, so a preview that was taken in another light can't be kept
// and has to give way.
TEST_F(SheetJourney, APreviewInOtherLightMakesRoomForANewOne) {
    Run([](User& user) {
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage());
        const auto enterLight = [&](const char* percent) {
            CWnd& sheet = OpenSheet(user, "Setup", "Scan");
            user.Enter(user.Control(sheet, 1022), percent);
            Close(user, sheet, IDOK);
        };
        // Closing the sheet with OK isn't enough to lose the picture: with 0 it stays.
        enterLight("0");
        EXPECT_TRUE(View().HasImage());
        enterLight("40");
        // Both must be false: the picture is gone, and there is nothing left to save.
        EXPECT_FALSE(View().HasImage() || Form().CanSave());
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().HasImage());
        // Choosing a setup acts like typing a value: the preview that was taken at 40 goes too.
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        WaitForPicture(user);
        EXPECT_FALSE(View().HasImage());
    });
}

}  // namespace
