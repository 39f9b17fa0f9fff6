// The form's fields, combos, buttons and keys, worked as a person does.
#include "Win/Source/preview/controls/form_controls.h"

#include <fstream>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/spare/compact_sheet/control_lite_sheet.h"
#include "common/clock.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "platform/window/controls/static.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

using namespace FormItem;
using testing::ElementsAre;

// Fixture for the tests below. They work the form through a User and compare what the fields show
// with what the image and its correction hold, because either can be right while the other is
// stale. Several tests call Run a second time to see which settings a restart keeps and which it
// drops.
class FormControls : public Studio {
protected:
    // A simulated scanner is attached for each test. Tests that need a camera back, or one
    // particular device, set m_devices themselves before Run.
    FormControls() {
        Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedScanner>(ScannerSetup{}); });
    }

    // Image and Correction look the object up again at each call and return a reference to the
    // live one. A test that compares with an earlier state has to copy it first, as
    // ASetupKeepsWhatIsFramed does.
    static CImageDescription& Image() { return *GetImageDescription(); }
    static CImageCorrection& Correction() { return *GetImageCorrection(); }
    static std::string Text(UINT id) { return Form().GetDlgItemText(id).String(); }
    // The order is width, height, zoom, resolution, file size. The ElementsAre lists rely on it,
    // and ACaptureKeepsItsPixelsAtAnyResolution picks entries 0, 1 and 4 by index.
    static std::vector<std::string> Size() {
        return {Text(kWidth), Text(kHeight), Text(kZoom), Text(kResolution), Text(kFileSize)};
    }
    // Waits for the picture after the entry, so that sizes read on the next line are settled. A
    // message box that the entry will raise must be announced with ExpectBox before this call.
    static void Enter(User& user, UINT id, const std::string& text) {
        user.Enter(user.Control(Form(), id), text);
        WaitForPicture(user);
    }
    static void Select(User& user, UINT id, const std::string& item) {
        user.Select(user.Control(Form(), id), item);
        WaitForPicture(user);
    }
    // Unit 0 shows centimetres, 1 inches and 2 pixels. Setting the preference is followed by an
    // update of the form, so that the fields are written again in the new unit.
    static void ShowUnit(User& user, int unit) {
        user.Do([unit] {
            GetApp()->GetPreferences()->SetMeasureUnit(unit);
            Form().UpdateFromImageSetting(true);
        });
        WaitForPicture(user);
    }

    // One inch by half an inch, at 300 pixels per inch.
    static void PreviewAndCrop(User& user) {
        Press(user, kCaptureButton);
        user.Do([] {
            // Left, top, right and bottom in centimetres: 3.04 - 0.5 = 2.54 wide and 2.27 - 1 =
            // 1.27 high. At 300 pixels per inch and a zoom of 100 that gives 300 x 150 pixels, the
            // base for the sizes expected in the tests. The tracker is then brought in line, as
            // the crop was set behind its back.
            Image().SetCrop(0.5f, 1, 3.04f, 2.27f);
            Image().SetResolution(300);
            View().GetCropTracker()->UpdateFromCrop();
        });
        ShowUnit(user, 0);
    }
};

// Each step keeps the crop of 1 x 0.5 inch and changes one factor of the output. The expected
// strings can be worked out from crop, zoom, resolution and bytes per pixel, with the file size in
// units of 1024 x 1024 bytes: 1200 x 600 x 3 = 2160000 bytes, shown as 2.06.
TEST_F(FormControls, ShowTheOutputSizeInEachUnit) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        Enter(user, kZoom, "400");
        // 1200 x 600 pixels of three bytes.
        EXPECT_THAT(Size(), ElementsAre("10.16", "5.08", "400", "300", "2.06"));
        ShowUnit(user, 1);
        // Sixteen bit gray takes two bytes per pixel instead of three, so the same 1200 x 600
        // pixels fall from 2.06 to 1.37.
        Select(user, FormItem::kModeCombo, "Grayscale 16 bit");
        EXPECT_THAT(Size(), ElementsAre("4.00", "2.00", "400", "300", "1.37"));
        EXPECT_EQ(Correction().GetMode(), kModeGray16);
        ShowUnit(user, 2);
        // Twice the resolution doubles both sides in pixels and leaves the zoom at 400: 2400 x
        // 1200 x 2 bytes is 5.49.
        Select(user, kResolution, "600");
        EXPECT_THAT(Size(), ElementsAre("2400", "1200", "400", "600", "5.49"));
        EXPECT_EQ(Text(kWidthUnit), "pix.");
        // A width in pixels is reached through the zoom: the crop gives 600 pixels at 600 per
        // inch, so 1200 needs a zoom of 200, and the height follows.
        Enter(user, kWidth, "1200");
        EXPECT_THAT(Size(), ElementsAre("1200", "600", "200", "600", "1.37"));
        // A length may carry its own unit whatever the form shows. 50.8 mm is 2 inches, which is
        // 1200 pixels at 600 per inch, and 4 inches is 2400.
        Enter(user, kWidth, "50.8 mm");
        EXPECT_EQ(Text(kWidth), "1200");
        Enter(user, kWidth, "4\"");
        EXPECT_EQ(Text(kWidth), "2400");
        // The fraction counts although the field shows 33: 600 x 0.333 is 199.8, shown as 200,
        // while a zoom of exactly 33 would give 198.
        Enter(user, kZoom, "33.3");
        EXPECT_THAT(Size(), ElementsAre("200", "100", "33", "600", "0.04"));
    });
}

// With the size lock off, a length changes the zoom and leaves the crop alone. With the lock on,
// it changes the crop and keeps the zoom, until the crop can grow no further. The saved files show
// that the output has the size that the fields promise.
TEST_F(FormControls, ALengthScalesTheOutputOrResizesTheCrop) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        // 5 / 2.54 is a zoom of 196.85, shown as 197. The width in pixels is 5 / 2.54 x 300 =
        // 590.55, which the file rounds to 591.
        Enter(user, kWidth, "5");
        EXPECT_THAT(Size(), ElementsAre("5.00", "2.50", "197", "300", "0.50"));
        EXPECT_NEAR(Image().GetCropRight(), 3.04, 0.001);
        SaveAs(user, "five.tif");
        EXPECT_EQ(Load("five.tif").width, 591);

        // Turned, the field Height stands for the crop's width.
        Press(user, kRotateRight);
        Press(user, kSizeLock);
        ShowUnit(user, 2);
        Enter(user, kHeight, "400");
        user.Click(user.Control(Form(), kWidth));
        // Shift with the arrow key goes in steps of ten, so the width rises from 295 to 305
        // pixels.
        user.Press(VK_UP, User::kShift);
        EXPECT_THAT(Size(), ElementsAre("305", "400", "197", "300", "0.35"));
        // The crop grows and shrinks about its middle. Left and right added up stay at 0.5 + 3.04
        // = 3.54, though both edges have moved.
        EXPECT_NEAR(Image().GetCropLeft() + Image().GetCropRight(), 3.54, 0.001);
        SaveAs(user, "turned.tif");
        EXPECT_EQ(Load("turned.tif").width, 305);
        EXPECT_EQ(Load("turned.tif").height, 400);

        // The crop is moved without changing its size.
        const CPoint middle = View().GetCropTracker()->GetRect().CenterPoint();
        user.Drag(View(), middle, middle + CPoint(-20, 33));
        EXPECT_THAT(Size(), ElementsAre("305", "400", "197", "300", "0.35"));

        // The whole area is too small, so the zoom grows. The other side keeps its length.
        Enter(user, kHeight, "6000");
        EXPECT_NEAR(Image().GetCropWidth(), GetImageData()->GetActiveSource()->GetMaxWidth(), 0.001);
        EXPECT_EQ(Text(kWidth), "305");
        // Here even the largest zoom isn't enough for the height asked for. The box tells so, the
        // zoom stops at the device's greatest scale, and the width still keeps its 305 pixels.
        user.ExpectBox("height is too large");
        Enter(user, kHeight, "999999");
        EXPECT_EQ(Image().GetZoom(), GetImageData()->GetActiveSource()->GetMaxScale());
        EXPECT_EQ(Text(kWidth), "305");
        // The entry that was cut down to the limit is one step, so a single undo brings back the
        // 6000 from before it.
        user.Choose("Edit > Undo");
        EXPECT_EQ(Text(kHeight), "6000");
    });
    // The lock was on when the first run ended, and a new start begins without it.
    Run([&](User&) { EXPECT_FALSE(Form().IsSizeLocked()); });
}

// While the field has the focus, an empty text is taken as typing in progress and is neither
// filled in nor complained about. Leaving the field ends that patience: the box comes up, and the
// last value that counted, 250, is shown again.
TEST_F(FormControls, AnEmptiedFieldWaitsForItsValueUntilItIsLeft) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        Enter(user, kZoom, "400");
        const auto typeAndPause = [&user](const char* text) {
            user.Do([text] { Form().SetDlgItemText(kZoom, text); });
            constexpr WPARAM commitTimer = 1;
            // The timer message stands for the pause in typing after which the form takes over the
            // text. Sending it directly spares the test a real wait.
            user.Do([] { Form().SendMessage(WM_TIMER, commitTimer); });
        };
        user.Click(user.Control(Form(), kZoom));
        typeAndPause("");
        EXPECT_EQ(Text(kZoom), "");
        typeAndPause("250");
        EXPECT_EQ(Image().GetZoom(), 250);
        typeAndPause("");
        user.ExpectBox("zoom factor");
        user.Press(VK_TAB);
        EXPECT_EQ(Text(kZoom), "250");
    });
}

// When the pause commits a value, the text being typed must stay as it is. If the form wrote
// \"3.00\" over \"3\", the comma and the 5 that follow would land in the wrong place. The height,
// which isn't being typed in, is updated at each step.
TEST_F(FormControls, DecimalsCanBeTypedAfterAPause) {
    Run([&](User& user) {
        constexpr WPARAM commitTimer = 1;
        PreviewAndCrop(user);
        user.Click(user.Control(Form(), kWidth));
        user.Press('A', User::kControl);
        const struct {
            const char *typed, *shown, *height;
        } steps[] = {{"3", "3", "1.50"}, {",", "3,", "1.50"}, {"5", "3,5", "1.75"}};
        for (const auto& step : steps) {
            user.Type(step.typed);
            user.Do([] { Form().SendMessage(WM_TIMER, commitTimer); });
            EXPECT_EQ(Text(kWidth), step.shown);
            EXPECT_EQ(Text(kHeight), step.height);
        }
        user.Press(VK_TAB);
        EXPECT_EQ(Text(kWidth), "3.50");

        // 24 is less than there is, and 72 is in the list.
        for (const auto& [first, whole] : {std::pair("24", 240), std::pair("72", 720)}) {
            user.Click(user.Control(Form(), kResolutionCombo), {10, 10});
            user.Press('A', User::kControl);
            for (const char* typed : {first, "0"}) {
                user.Type(typed);
                user.Do([] { Form().SendMessage(WM_TIMER, commitTimer); });
                // Going to another program and back between the digits must not end the entry, nor
                // select the text so that the next digit wipes it out.
                user.VisitOtherProgram();
            }
            EXPECT_EQ(Image().GetResolution(), whole);
        }
    });
}

// The fields show rounded values: a crop width of 2.551 cm is 1.0043 inch and appears as 1.00. If
// a field wrote back its text when left, the right edge would slip from 3.051 to 3.04 and the zoom
// from 100.4 to 100. That is why both are compared exactly.
TEST_F(FormControls, PassingThroughTheFieldsChangesNothing) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        user.Do([] {
            Image().SetCropRight(3.051f);
            Image().SetZoom(100.4f);
        });
        ShowUnit(user, 1);
        user.Click(user.Control(Form(), kWidth));
        for (int field = 0; field < 6; ++field)
            user.Press(VK_TAB);
        EXPECT_EQ(Image().GetCropRight(), 3.051f);
        EXPECT_EQ(Image().GetZoom(), 100.4f);
    });
}

// The cases run in one session, so each begins with what the one before has left behind. Most
// entries that are refused bring back the old value. A resolution just under the least one, 29, is
// raised to 30 instead, and for that reason stands behind the other resolutions.
TEST_F(FormControls, ValuesBeyondTheLimitsAreToldOnce) {
    // A null message means that the entry is dropped without a box, as with -3. The width 0.01 is
    // refused as a zoom, since 0.01 / 2.54 is about 0.4 percent. 65836 is 65536 + 300: cut to 16
    // bits it would pass for a valid 300, so the box is what proves the check.
    const struct {
        UINT field;
        const char* typed;
        const char* message;
        const char* shown;
    } cases[] = {
        {kZoom, "0", "between 1 and", "100"},      {kZoom, "99999", "between 1 and", "100"},
        {kWidth, "0.01", "between 1 and", "2.54"}, {kResolution, "65836", "between 30 and", "300"},
        {kResolution, "3x", "only digits", "300"}, {kResolution, "29", "between 30 and", "30"},
        {kWidth, "-3", nullptr, "2.54"},
    };
    Run([&](User& user) {
        PreviewAndCrop(user);
        for (const auto& test : cases) {
            if (test.message) user.ExpectBox(test.message);
            Enter(user, test.field, test.typed);
            EXPECT_EQ(Text(test.field), test.shown) << test.typed;
        }
        // A width that is too large is told like the others, but the zoom goes to its greatest
        // value instead of returning to the old one.
        user.ExpectBox("width is too large");
        Enter(user, kWidth, "90000");
        EXPECT_EQ(Image().GetZoom(), GetImageData()->GetActiveSource()->GetMaxScale());
    });
}

// The first Return commits the 0 and raises the box, the second has to close it. The waits between
// them make sure that each key arrives in the right state, and that the box neither vanishes with
// the first key nor comes up again after the second.
TEST_F(FormControls, ReturnClosesTheBoxThatItHasRaised) {
    Run([&](User& user) {
        const MessageBoxAnswers none(nullptr);
        user.DoubleClick(user.Control(Form(), kZoom), {10, 10});
        user.Type("0");
        user.Press(VK_RETURN);
        user.WaitUntil([] { return IsModalDialogOpen(); });
        user.Press(VK_RETURN);
        user.WaitUntil([] { return !IsModalDialogOpen(); });
        EXPECT_EQ(Text(kZoom), "100");
    });
}

// A typed number reaches the image in several ways: after a pause, with Return, when the field is
// left, or when a preview is started. Until then the image keeps its old value.
TEST_F(FormControls, TypingCountsAfterAPauseOrWithReturn) {
    Run([&](User& user) {
        const auto type = [&](const char* text) {
            user.DoubleClick(user.Control(Form(), kZoom), {10, 10});
            user.Type(text);
        };
        type("250");
        // Read right after typing, before the pause is over. The wait below then leaves the commit
        // to the form's own timer.
        EXPECT_EQ(Image().GetZoom(), 100);
        user.WaitUntil([] { return Image().GetZoom() != 100; });
        EXPECT_EQ(Image().GetZoom(), 250);
        type("130");
        user.Press(VK_RETURN);
        EXPECT_EQ(Image().GetZoom(), 130);
        // Return goes on like Tab, and presses no button on its way.
        EXPECT_NE(CWnd::GetFocus(), Form().GetDlgItem(kZoom));
        // Shift with Return goes back to the zoom field, where the down arrow takes one from 130.
        user.Press(VK_RETURN, User::kShift);
        user.Press(VK_DOWN);
        EXPECT_EQ(Image().GetZoom(), 129);
        type("140");
        // An update of the form in the middle of typing must not put the old 129 over the 140 that
        // isn't committed yet.
        user.Do([] { Form().UpdateOutputSize(); });
        user.Press(VK_TAB);
        EXPECT_EQ(Image().GetZoom(), 140);
        // Twelve times Return walks on through the controls of the form. Had one of them been
        // pressed on the way, a preview could have started and there would be an image.
        for (int control = 0; control < 12; ++control)
            user.Press(VK_RETURN);
        WaitForPicture(user);
        EXPECT_FALSE(View().HasImage());
        type("150");
        // The key starts the preview with the focus still in the field. The pending 150 has to be
        // committed first, or the picture would be made with the old zoom.
        user.Press(VK_F9);
        WaitForPicture(user);
        EXPECT_TRUE(View().HasImage());
        EXPECT_EQ(Image().GetZoom(), 150);
    });
}

// Text that isn't committed is a layer above the undo list. Undo and Escape remove that layer and
// leave the steps below it alone.
TEST_F(FormControls, UndoAndEscapeTakeBackWhatIsBeingTypedAndNoMore) {
    Run([&](User& user) {
        const auto type = [&](UINT field, const char* text) {
            user.DoubleClick(user.Control(Form(), field), {10, 10});
            user.Press('A', User::kControl);
            user.Type(text);
        };
        type(kZoom, "150");
        user.Press('Z', User::kControl);
        EXPECT_EQ(Image().GetZoom(), 100) << "before the first preview";
        PreviewAndCrop(user);
        Enter(user, kZoom, "200");
        type(kWidth, "7.62");
        // Undo takes back the 7.62 and shows 5.08, but the zoom entered before stays at 200. Redo
        // then brings the typed width back as a real change: 7.62 / 2.54 is a zoom of 300.
        user.Press('Z', User::kControl);
        EXPECT_EQ(Text(kWidth), "5.08");
        EXPECT_EQ(Image().GetZoom(), 200);
        user.Press('R', User::kControl);
        EXPECT_EQ(Text(kWidth), "7.62");
        EXPECT_EQ(Image().GetZoom(), 300);

        type(kZoom, "0");
        // The 0 is out of range, so undo meets a value that can't be kept. The box is raised, and
        // the field returns to 300.
        user.ExpectBox("between 1 and");
        user.Press('Z', User::kControl);
        EXPECT_EQ(Text(kZoom), "300");
        // Tab after Escape shows that nothing is left waiting: leaving the field would commit a
        // text that had merely been hidden.
        for (const UINT field : {kWidth, kZoom, kResolution}) {
            const std::string before = Text(field);
            type(field, "150");
            user.Press(VK_ESCAPE);
            EXPECT_EQ(Text(field), before);
            user.Press(VK_TAB);
            EXPECT_EQ(Text(field), before);
        }
        // One undo goes from 300 straight to 200. The entries that were refused or taken back with
        // Escape have left no steps in between.
        user.Choose("Edit > Undo");
        EXPECT_EQ(Image().GetZoom(), 200);
    });
}

// Turning the picture and changing the resolution both alter its size in pixels. The view has to
// fit it anew each time instead of holding on to the old scale.
TEST_F(FormControls, AFittedPictureStaysFittedAtAnyResolution) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        for (const char* resolution : {"72", "200", "300", "200", "400"}) {
            Press(user, kRotateLeft);
            Select(user, kResolution, resolution);
            EXPECT_TRUE(View().IsFitted()) << resolution;
        }
    });
}

TEST_F(FormControls, TheViewTellsItsZoomAlsoWhenAnOutputSizeIsUndone) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const std::string fitted = Text(kZoomLabel);
        Select(user, kResolution, "600");
        Enter(user, kZoom, "200");
        EXPECT_NE(Text(kZoomLabel), fitted);
        // The first undo takes back the zoom, the second the resolution. The label must follow
        // both, though the size changes here without an entry in a field.
        user.Choose("Edit > Undo");
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        EXPECT_EQ(Text(kResolution), "300");
        EXPECT_TRUE(View().IsFitted());
        EXPECT_EQ(Text(kZoomLabel), fitted);
    });
}

// A setup replaces the corrections, such as film type and levels, and leaves alone what belongs to
// the picture at hand: crop, rotation, mirror, frame, focus and feeder position. Reloading returns
// to the setup's own corrections.
TEST_F(FormControls, ASetupKeepsWhatIsFramed) {
    Run([&](User& user) {
        const auto isChanged = [] { return Form().GetDlgItem(kSetupChanged)->IsWindowVisible(); };
        CComboBox& combo = Form().GetControls().setupCombo;
        std::string negative;
        for (int item = 0; item < combo.GetCount(); ++item) {
            const std::string name = combo.GetLBText(item).String();
            // Without its first letter the word is found in either case. Names that begin with <
            // are the captions of groups and can't be chosen.
            if (negative.empty() && name.find("egative") != name.npos && name[0] != '<') negative = name;
        }
        PreviewAndCrop(user);
        Press(user, kRotateLeft);
        Press(user, FormItem::kMirror);
        Press(user, kAutoFocus);
        user.Do([] { Image().SetFeederPosition(3); });
        const CImageDescription before = Image();

        Select(user, FormItem::kSetupCombo, negative);
        EXPECT_NE(Correction().GetFilmType(), kFilmPositive);
        EXPECT_EQ(GetApp()->GetPreferences()->GetCurrentSetup(), negative);
        user.Do([&combo] {
            // Setting the selection in code sends no notification, so the message that a click
            // would cause is sent by hand. Entry 0 is a caption, and the form has to go back to
            // the setup that was chosen before.
            combo.SetCurSel(0);
            Form().SendMessage(WM_COMMAND, MAKEWPARAM(FormItem::kSetupCombo, CBN_SELCHANGE),
                               reinterpret_cast<LPARAM>(combo.m_hWnd));
        });
        EXPECT_EQ(Text(FormItem::kSetupCombo), negative) << "the caption of a group was chosen";
        EXPECT_EQ(Image().GetRotation(), before.GetRotation());
        EXPECT_TRUE(Image().GetMirror());
        EXPECT_EQ(Image().GetCropRight(), before.GetCropRight());
        EXPECT_EQ(Image().GetFrame(), before.GetFrame());
        EXPECT_EQ(Image().GetAutoFocus(), before.GetAutoFocus());
        EXPECT_EQ(Image().GetFeederPosition(), 3);

        const int highlight = Correction().GetHighlight(1);
        const int sharpening = Correction().GetUSMAmount();
        // Two changes of different kinds, one made directly and one by the automatic. The reload
        // below has to take back both.
        user.Do([] { Correction().SetUSMAmount(Correction().GetUSMAmount() + 7); });
        Press(user, FormItem::kAutoCorrections);
        EXPECT_NE(Correction().GetHighlight(1), highlight);
        EXPECT_TRUE(isChanged());
        Press(user, kReloadCorrections);
        EXPECT_EQ(Correction().GetHighlight(1), highlight);
        EXPECT_EQ(Correction().GetUSMAmount(), sharpening);
    });
    Run([&](User&) {
        EXPECT_THAT(Text(FormItem::kSetupCombo), testing::HasSubstr("egative"));
        EXPECT_NE(Correction().GetFilmType(), kFilmPositive);
    });
}

// With the preference on, a new crop has its levels measured at once. Ctrl during the drag holds
// that back, and the crop is made all the same.
TEST_F(FormControls, ANewCropSetsItsLevelsUnlessCtrlIsHeld) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Do([] { GetApp()->GetPreferences()->SetAutoAuto(true); });
        const int highlight = Correction().GetHighlight(1);
        user.Drag(View(), ToView({0.2, 0.1}), ToView({0.5, 0.2}), User::kControl);
        WaitForPicture(user);
        EXPECT_TRUE(Image().HasCrop());
        EXPECT_EQ(Correction().GetHighlight(1), highlight);
        // Begins at 0.25, below the first crop, which ends at 0.2. A drag from inside would move
        // the old crop instead of framing a new one.
        user.Drag(View(), ToView({0.3, 0.25}), ToView({0.6, 0.35}));
        WaitForPicture(user);
        EXPECT_NE(Correction().GetHighlight(1), highlight);
    });
}

TEST_F(FormControls, AClickThatOnlyBringsUpTheWindowLeavesTheCrop) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Drag(View(), ToView({0.3, 0.3}), ToView({0.7, 0.7}));
        WaitForPicture(user);
        // Tried with a still hand and with one that slips by two pixels. The place lies outside
        // the crop, where a click would otherwise remove it.
        for (const int way : {0, 2}) {
            user.VisitOtherProgram();
            const CPoint place = ToView({0.1, 0.1});
            user.Drag(View(), place, place + CPoint(way, way));
            EXPECT_TRUE(View().HasCrop()) << way;
        }
        // A click soon after the activation counts as the one that brought up the window. After
        // half a second it stands for itself and drops the crop.
        user.WaitUntil([] { return GetTickCount64() > GetLastActivation() + 500; });
        user.Click(View(), ToView({0.9, 0.9}));
        EXPECT_FALSE(View().HasCrop());
    });
}

// The steps are the crop, then two turns to the left: 0, 270, 180. Saving and clicking in between
// must add no step, as that would shift what undo reaches and cut off what can be redone.
TEST_F(FormControls, NeitherASaveNorAClickTakesAStepFromUndoOrRedo) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Drag(View(), ToView({0.3, 0.3}), ToView({0.7, 0.7}));
        WaitForPicture(user);
        Press(user, kRotateLeft);
        Press(user, kRotateLeft);
        const auto after = [&](const char* command) {
            user.Choose(command);
            WaitForPicture(user);
            return Image().GetRotation();
        };
        EXPECT_EQ(after("Edit > Undo"), 270);
        SaveAs(user, "turned.tif");
        // Inside the crop.
        user.Click(View(), ToView({0.5, 0.5}));
        WaitForPicture(user);
        // Two undos give rotation 0 for different reasons: the first takes back the turn and still
        // has the crop, the second removes the crop.
        EXPECT_EQ(after("Edit > Undo"), 0);
        EXPECT_TRUE(Image().HasCrop());
        EXPECT_EQ(after("Edit > Undo"), 0);
        EXPECT_FALSE(Image().HasCrop());
        // Where there is no crop, also with a hand that isn't still.
        const CPoint middle = ToView({0.5, 0.5});
        user.Click(View(), middle);
        // A drag of 14 x 10 pixels is too small to make a crop. If it made one, undo would be
        // offered again and the three redos below would be lost.
        user.Drag(View(), middle, middle + CPoint(14, 10));
        WaitForPicture(user);
        EXPECT_FALSE(user.CanChoose("Edit > Undo"));
        EXPECT_EQ(after("Edit > Redo"), 0);
        EXPECT_EQ(after("Edit > Redo"), 270);
        EXPECT_EQ(after("Edit > Redo"), 180);
    });
}

// Run once with nothing changed by hand and once with a contrast of 9. Levels measured for a crop
// don't count as a change of the setup: with contrast 0 they are gone after the restart and the
// setup's own are back. With contrast 9 the setup is marked as changed, and the whole correction
// returns, measured levels included. Rotation and mirror begin anew in both cases.
TEST_F(FormControls, ARestartBeginsWithTheSetupThatTheFormNames) {
    std::uint16_t highlight = 0;
    for (const int contrast : {0, 9}) {
        Run([&](User& user) {
            // Its levels are measured in the new crop.
            GetApp()->GetPreferences()->SetAutoAuto(true);
            Press(user, kCaptureButton);
            user.Drag(View(), ToView({0.3, 0.3}), ToView({0.7, 0.7}));
            WaitForPicture(user);
            Press(user, kRotateLeft);
            Press(user, FormItem::kMirror);
            Correction().SetContrast(contrast);
            // Hands the measured highlight to the next run. The temporary stream is closed at the
            // end of the statement, so the file is complete before it is read.
            std::ofstream(HostInHome("highlight")) << Correction().GetHighlight(1);
        });
        Run([&](User&) {
            EXPECT_EQ(Image().GetRotation(), 0);
            EXPECT_FALSE(Image().GetMirror());
            EXPECT_EQ(Correction().GetContrast(), contrast);
            std::ifstream(HostInHome("highlight")) >> highlight;
            const bool isMarked = Form().GetDlgItem(FormItem::kSetupChanged)->IsWindowVisible();
            EXPECT_EQ(isMarked, contrast != 0);
            // Holds in both directions: equal to the measured value when marked, and different
            // from it when not.
            EXPECT_EQ(Correction().GetHighlight(1) == highlight, isMarked);
        });
    }
}

// Each change of device has to put away the settings of the one and bring out those of the other.
// The Exposure window belongs to the camera, so it is hidden with the scanner and comes back
// without being opened again.
TEST_F(FormControls, ScannerAndCameraEachKeepTheirSettings) {
    m_devices = "scanner,back3";
    m_beforeStart = [](User&) { m_clock = new HurriedClock; };
    Run([&](User& user) {
        ChooseDevice(user, "Film scanner");
        const std::string setup = Text(FormItem::kSetupCombo);
        Select(user, FormItem::kModeCombo, "Grayscale");
        Enter(user, kZoom, "220");
        ChooseDevice(user, "Camera back");
        EXPECT_NE(Text(FormItem::kModeCombo), "Grayscale");
        EXPECT_NE(Text(FormItem::kSetupCombo), setup);
        Select(user, FormItem::kModeCombo, "Lineart");
        user.Choose("Window > Exposure");
        const CWnd& exposure = user.WaitForWindow("Exposure");

        ChooseDevice(user, "Film scanner");
        EXPECT_FALSE(exposure.IsWindowVisible());
        // The inner parentheses keep the macro from taking the commas inside the braces as
        // separators of its arguments.
        EXPECT_THAT((std::vector{Text(FormItem::kSetupCombo), Text(FormItem::kModeCombo), Text(kZoom)}),
                    ElementsAre(setup, "Grayscale", "220"));
        ChooseDevice(user, "Camera back");
        EXPECT_EQ(Correction().GetMode(), kModeLineArt);
        EXPECT_TRUE(exposure.IsWindowVisible());
        // The camera may still have tasks under way. They are waited for, so that the run doesn't
        // end in the middle of one.
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    });
}

// Pictures one pixel wide or high are refused with a message and leave the view empty. The 60x40
// file is made and opened in the same way, which shows that the refusal comes from the shape and
// not from the kind of file.
TEST_F(FormControls, ALineOfPixelsIsNoPictureToOpen) {
    m_devices = "scanner";
    for (const char* size : {"1x9000", "9000x1", "60x40"}) {
        const std::string command = std::string("convert -size ") + size +
                                    " xc:red -type TrueColor -depth 8 -compress none " + HostInHome(size) +
                                    ".tif";
        ASSERT_EQ(std::system(command.c_str()), 0);
    }
    Run([&](User& user) {
        const auto open = [&](const char* size) {
            user.ExpectFileDialog({InHome(size) + ".tif"});
            // Ctrl and Alt turn the capture button into a command that opens a file, so the file
            // dialog has to be announced first.
            user.Click(user.Control(Form(), kCaptureButton), User::kMiddle, User::kControl | User::kAlt);
            user.WaitUntilIdle();
        };
        for (const char* size : {"1x9000", "9000x1"}) {
            user.ExpectBox("Failed loading image");
            open(size);
            EXPECT_FALSE(View().HasImage()) << size;
        }
        open("60x40");
        EXPECT_TRUE(View().HasImage());
    });
}

// The pixels of a camera are given by its sensor, so the size shown before the shot must be that
// of the picture. Unlike with the scanner, a lower resolution changes neither the pixels nor the
// file size, and the zoom stays at 100.
TEST_F(FormControls, ACaptureKeepsItsPixelsAtAnyResolution) {
    m_devices = "back3";
    m_beforeStart = [](User&) { m_clock = new HurriedClock; };
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        ShowUnit(user, 2);
        const std::vector<std::string> expected = Size();
        user.SavePicture("camera_empty");
        // The focus is put into a field on purpose, as the function keys have to work from there
        // too.
        user.Click(user.Control(Form(), kZoom));
        user.Press(VK_F6);
        ASSERT_EQ(Text(FormItem::kTypeCombo), "Single Shot");
        user.Press(VK_F9);
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        EXPECT_EQ(Size(), expected);

        user.Drag(View(), {50, 60}, {250, 160});
        WaitForPicture(user);
        const std::vector<std::string> cropped = Size();
        Select(user, kResolution, "72");
        EXPECT_THAT(Size(), ElementsAre(cropped[0], cropped[1], "100", "72", cropped[4]));
        Press(user, kRotateLeft);
        EXPECT_TRUE(View().IsFitted());
        user.SavePicture("camera_image");
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    });
}

TEST_F(FormControls, AnotherFrameDropsThePicture) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        CFrameComboBox& combo = Form().GetControls().typeCombo;
        const int frame = Image().GetFrame();
        // Choosing the frame that is already set is no change, and the picture stays.
        Select(user, FormItem::kTypeCombo, Text(FormItem::kTypeCombo));
        EXPECT_TRUE(View().HasImage());

        user.Do([&] { combo.SetFocus(); });
        user.Press(VK_DOWN);
        WaitForPicture(user);
        EXPECT_NE(Image().GetFrame(), frame);
        EXPECT_EQ(Text(FormItem::kTypeCombo), GetFrameManager().GetFrameName(Image().GetFrame(), -1));
        // A picture and a crop belong to the frame they were made in. With another frame both go,
        // while stepping back up restores the frame alone.
        EXPECT_FALSE(View().HasImage() || Image().HasCrop());
        user.Press(VK_UP);
        EXPECT_EQ(Image().GetFrame(), frame);
    });
}

// Without Alt a setup leaves the frame as it is, as ASetupKeepsWhatIsFramed shows. With Alt it
// also sets its own frame, here 60x60, and then the picture no longer fits and can't be saved.
// Undo brings back the frame that was recognized.
TEST_F(FormControls, ASetupChosenWithAltBringsItsFrameAndDropsThePictureOfAnother) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const int recognized = Image().GetFrame();
        user.Select(user.Control(Form(), FormItem::kSetupCombo), "Standard B&W Negative", User::kAlt);
        WaitForPicture(user);
        EXPECT_EQ(Text(FormItem::kTypeCombo), "60x60");
        EXPECT_NE(Image().GetFrame(), recognized);
        EXPECT_FALSE(View().HasImage() || Form().CanSave());
        user.Choose("Edit > Undo");
        EXPECT_EQ(Image().GetFrame(), recognized);
    });
}

TEST_F(FormControls, LineartLeavesTheCurvesAlone) {
    Run([&](User& user) {
        user.Do([] { Correction().GetGradation(2).AddPoint(100, 130); });
        for (const char* mode : {"Lineart", "RGB"})
            Select(user, FormItem::kModeCombo, mode);
        // The added point follows the curve's first one and so has index 1. Going through Lineart
        // and back must not reset the curve.
        EXPECT_EQ(Correction().GetGradation(2).GetPoint(1).GetY(), 130);
    });
}

TEST_F(FormControls, TurnAndMirrorThePicture) {
    // Mirroring works on the picture as it is seen, from left to right, so it turns the rotation r
    // into 360 - r: 90 becomes 270, and 180 stays. The icon is 210 + rotation / 90, plus 4 when
    // mirrored: 270 mirrored gives 210 + 3 + 4 = 217.
    const struct {
        UINT button;
        int rotation;
        bool mirrored;
        int icon;
    } steps[] = {{kRotateRight, 90, false, 211}, {FormItem::kMirror, 270, true, 217},
                 {kRotateRight, 0, true, 214},   {kRotateLeft, 270, true, 217},
                 {kRotateLeft, 180, true, 216},  {FormItem::kMirror, 180, false, 212},
                 {kRotateLeft, 90, false, 211}};
    Run([&](User& user) {
        PreviewAndCrop(user);
        for (const auto& step : steps) {
            const CPoint before = View().GetCropTracker()->GetRect().CenterPoint();
            Press(user, step.button);
            if (step.button == FormItem::kMirror) {
                const CPoint after = View().GetCropTracker()->GetRect().CenterPoint();
                // The middle of the crop lands as far from the right edge as it was from the left,
                // and keeps its height. Two pixels are allowed for rounding.
                EXPECT_NEAR(after.x, View().GetImageRect().Width() - before.x, 2) << "from left to right";
                EXPECT_NEAR(after.y, before.y, 2);
            }
            EXPECT_EQ(Image().GetRotation(), step.rotation);
            EXPECT_EQ(Image().GetMirror(), step.mirrored);
            EXPECT_EQ(Form().IsDlgButtonChecked(FormItem::kMirror), step.mirrored);
            EXPECT_EQ(dynamic_cast<CStatic*>(Form().GetDlgItem(kOrientation))->GetIcon(),
                      LoadIcon(step.icon));
            const CRect crop = View().GetCropTracker()->GetRect();
            // The crop is twice as wide as high, and the other way round after a quarter turn. The
            // factor 1.0 keeps the division from being done in whole numbers.
            EXPECT_NEAR(1.0 * crop.Width() / crop.Height(), step.rotation % 180 ? 0.5 : 2, 0.03);
        }
    });
}

// Drawing a crop must not leave the mouse captured by the view, or the next click would be spent
// on releasing it instead of setting the focus.
TEST_F(FormControls, TheFirstClickAfterACropReachesAField) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Drag(View(), {40, 50}, {200, 160});
        WaitForPicture(user);
        CWnd& zoom = user.Control(Form(), kZoom);
        user.Click(zoom);
        EXPECT_EQ(CWnd::GetFocus(), &zoom);
    });
}

// Opening the menu with Alt+E must not cost the field its focus or its selection. Cut has to take
// the selected 100, and the digits typed next have to arrive in the same field.
TEST_F(FormControls, TheEditMenuWorksOnAFieldWhenOpenedByKey) {
    Run([&](User& user) {
        CWnd& zoom = user.Control(Form(), kZoom);
        user.DoubleClick(zoom, {10, 10});
        user.Press('E', User::kAlt);
        user.ChooseFromPopup("Cut");
        user.WaitUntilIdle();
        EXPECT_EQ(CWnd::GetFocus(), &zoom);
        EXPECT_EQ(Clipboard::GetText(), "100");
        user.Type("25");
        EXPECT_EQ(Text(kZoom), "25");
    });
}

// Ctrl with plus, Ctrl+Alt+0 and Ctrl+0 enlarge the view, show it at 100% and fit it again. The
// focus is in a field, which must pass these keys on instead of taking them as typing.
TEST_F(FormControls, ZoomKeysWorkInAField) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const std::string fitted = Text(kZoomLabel);
        const int width = View().GetImageRect().Width();
        user.Click(user.Control(Form(), kHeight));
        user.Press(VK_ADD, User::kControl);
        EXPECT_GT(View().GetImageRect().Width(), width);
        user.Press('0', User::kControl | User::kAlt);
        EXPECT_EQ(Text(kZoomLabel), "100%");
        user.Press('0', User::kControl);
        EXPECT_EQ(Text(kZoomLabel), fitted);
    });
}

TEST_F(FormControls, TheGridsOptionsLastAndLeaveItsButtonAlone) {
    Run([&](User& user) {
        user.Click(user.Control(Form(), kGrid), User::kMiddle, User::kAlt);
        CWnd& dialog = user.WaitForWindow("Grid options");
        user.Enter(user.Control(dialog, 2032), "7");
        user.Select(user.Control(dialog, 2108), "Pixels");
        user.Enter(user.Control(dialog, 2110), "33");
        // The 5 lies below the least value of 8 and is refused, so the 33 entered before stays.
        // The second run finds it again.
        user.ExpectBox("between 8 and");
        user.Enter(user.Control(dialog, 2110), "5");
        user.Enter(user.Control(dialog, 1006), "21");
        user.SavePicture("grid_options");
        user.Click(user.Control(dialog, IDOK));
        user.WaitUntilIdle();
        // Confirming the options stores them but doesn't switch on the grid. That takes the click
        // with Alt and Ctrl below.
        EXPECT_FALSE(Form().IsDlgButtonChecked(kGrid) || View().IsGridShown());
        user.Click(user.Control(Form(), kGrid), User::kMiddle, User::kAlt | User::kControl);
        EXPECT_TRUE(Form().IsDlgButtonChecked(kGrid) && View().IsGridShown());
    });
    Run([&](User&) {
        EXPECT_EQ(GetApp()->GetPreferences()->GetGridLines(), 7);
        EXPECT_THAT(GetGridPixels(), testing::FieldsAre(true, 33, 21));
        EXPECT_EQ(ToScreenColour(GetApp()->GetPreferences()->GetGridColor()), RGB(128, 128, 128));
    });
}

// A window manager keeps it above the main window only when it was shown after that.
struct OwnedWindow : CWnd {
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        // A nonzero wParam means that the window is being shown, not hidden. Whether the main
        // window is visible at that very moment tells if the order was right.
        if (message == WM_SHOWWINDOW) isTiedToOwner = wParam && AfxGetMainWnd()->IsWindowVisible();
        return CWnd::WindowProc(message, wParam, lParam);
    }
    bool isTiedToOwner = false;
};

// The show hides the main window and its companions and gives the view the whole screen. Escape
// has to restore places and visibility, and also the order: the main window first, then the
// windows that it owns.
TEST_F(FormControls, ASlideShowTakesTheScreenAndGivesItBack) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        OwnedWindow tool;
        user.Do([&] {
            tool.CreateEx(0, "", "Tool", WS_POPUP | WS_CAPTION, CRect(600, 300, 700, 400), &Form(), 0);
            tool.ShowWindow(SW_SHOWNA);
        });
        user.Choose("Histogram");
        const CWnd& histogram = user.WaitForWindow("Histogram");
        const CRect place = View().GetWindowRect();
        const CSlideShow& show = Form().GetControls().slideShow;
        user.ExpectBox("Start slide", IDYES);
        user.Click(user.Control(Form(), kNextImage), User::kMiddle, User::kControl | User::kShift);
        CWnd& controller = user.WaitForWindow("Slide Show");
        WaitForPicture(user);
        user.SavePicture("slide_show");
        EXPECT_EQ(View().GetWindowRect().Size(), m_screenSize);
        EXPECT_FALSE(user.MainWindow().IsWindowVisible() || histogram.IsWindowVisible());
        EXPECT_TRUE(show.IsPlaying());
        // Stepping by hand halts the show, and the right arrow key sets it going again.
        user.Click(user.Control(controller, kNextImage));
        EXPECT_FALSE(show.IsPlaying());
        user.Press(VK_RIGHT);
        EXPECT_TRUE(show.IsPlaying());

        // Cleared first, because the flag may already be set from the window's first appearance.
        // It can then become true again just by being shown after the main window.
        tool.isTiedToOwner = false;
        user.Press(VK_ESCAPE);
        WaitForPicture(user);
        EXPECT_FALSE(show.IsPlaying() || controller.IsWindowVisible());
        EXPECT_TRUE(View().IsWindowVisible() && histogram.IsWindowVisible());
        EXPECT_EQ(View().GetWindowRect(), place);
        EXPECT_TRUE(tool.isTiedToOwner);
        // The window is destroyed while the object still lives, since its messages go to
        // WindowProc and write into that object.
        user.Do([&] { tool.DestroyWindow(); });
    });
}

// The sheet and the form work on the same image. What is entered in one must appear in the other,
// and the corrections must be seen in the picture.
TEST_F(FormControls, TheCompactSheetCorrectsAndSizesTheImage) {
    using Sheet = CControlLiteSheet;
    Run([&](User& user) {
        const auto open = [&](Sheet& sheet) {
            user.Do([&] {
                sheet.CreateInRect(CRect(300, 20, 560, 270), &Form());
                sheet.BringWindowToTop();
            });
            user.WaitUntilIdle();
        };
        // Takes the green part of the pixel in the middle of the picture, so the caller has to
        // wait until the view has been drawn again.
        const auto brightness = [&] {
            return GetGValue(user.GetPixel(View(), View().GetImageRect().CenterPoint()));
        };
        PreviewAndCrop(user);
        Sheet sheet;
        open(sheet);
        user.Do([&] { sheet.SetActivePage(Sheet::kOutputPage); });
        // The zoom of 200 doubles both sides of the crop: the sheet shows the height 1.27 x 2 =
        // 2.54, the form the width 2.54 x 2 = 5.08.
        user.Enter(*sheet.GetPageControl(kZoom, Sheet::kOutputPage), "200");
        WaitForPicture(user);
        EXPECT_EQ(sheet.GetPageControl(kHeight, Sheet::kOutputPage)->GetWindowText(), "2.54");
        EXPECT_EQ(Text(kWidth), "5.08");
        user.SavePicture("output_page");

        user.Do([&] { sheet.SetActivePage(Sheet::kCorrectionsPage); });
        user.Enter(user.Control(sheet, 1059), "-70");
        user.ExpectBox("between -50 and 50");
        user.Enter(user.Control(sheet, 1005), "51");
        EXPECT_EQ(Correction().GetSaturation(), -70);
        // The 51 is beyond the range and never reaches the image. The correction and the page's
        // own value both stand at 5.
        EXPECT_EQ(Correction().GetContrast(), 5);
        EXPECT_EQ(sheet.GetCorrectionsPage().GetValue(CCorrectionsPage::Index::Contrast), 5);
        WaitForPicture(user);

        // Measured after the saturation and contrast have been drawn, so that the difference below
        // comes from the brightness alone.
        const int before = brightness();
        CWnd& slider = user.Control(sheet, 1017);
        // Dragged to its right end, the slider gives the greatest value, 50. It keeps the focus,
        // so the left arrow then takes one away.
        user.Drag(slider, slider.GetClientRect().CenterPoint(), {slider.GetClientRect().right, 10});
        WaitForPicture(user);
        EXPECT_EQ(Correction().GetBrightness(), 50);
        EXPECT_GT(brightness(), before + 10);
        user.SavePicture("corrections_page");
        user.Press(VK_LEFT);
        WaitForPicture(user);
        EXPECT_EQ(Correction().GetBrightness(), 49);

        user.Do([&] { sheet.DestroyWindow(); });
        // Asks for the output page, yet the sheet opens on the corrections page, because the page
        // that was last in use goes before the one given here.
        Sheet second("", nullptr, Sheet::kOutputPage);
        open(second);
        EXPECT_EQ(second.GetActiveIndex(), Sheet::kCorrectionsPage);
    });
}

// The window is opened before there is a picture and stays open through the capture, so its values
// have to change by themselves. The width it shows is compared with that of the view's own bitmap.
TEST_F(FormControls, TheDiagnosticWindowFollowsTheView) {
    Run([&](User& user) {
        user.Do([] { ShowOffScreenParamWindow(true); });
        CWnd& window = user.WaitForWindow("Imaging Parameters");
        EXPECT_EQ(window.GetDlgItemText(1797), "No");
        user.Do([] { Form().OnCapture(); });
        WaitForPicture(user);
        user.Do([&] { window.BringWindowToTop(); });
        user.SavePicture("diagnostics");
        EXPECT_EQ(window.GetDlgItemText(1797), "Yes");
        EXPECT_EQ(window.GetDlgItemInt(1765), View().GetImageDIB().GetWidth());
    });
}

}  // namespace
