// A day's work in the Thumbnails and Import windows.
#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QMenu>
#include <QTest>
#include <QTimer>
#include <fstream>
#include <thread>

#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/window/name_hold.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/busy.h"
#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/progress.h"
#include "platform/base/volume.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/input_block.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/native_window.h"
#include "platform/window/user_beside_work.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/journeys/browser/browser_journey.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/output_of.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Plays a user's work with lists of thumbnails against simulated backs and scanners, and checks
// lists, selections, fields and files afterwards. Devices are attached with Connect before Run
// starts the program; within Run, the user's steps alternate with direct calls through Do. As
// shots arrive between the steps, many waits ask both for the number of listed pictures and for a
// free CBusyLock. ClassPhotos adds a back that is released by the test, and helpers for names,
// failed transfers and settings. ReadBarcode sends keys with times of its own, because the pace
// tells a reader from a hand.
constexpr UINT kSortDirection = 1381;

TEST_F(BrowserJourney, CapturesAreApprovedSortedRenamedDescribedAndSaved) {
    // The back starts without stored pictures, so those in the lists come from this test.
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        OpenBrowser(user);
        // New captures take their name from this field and add a number, so two of them become
        // Vase 001 and Vase 002.
        user.Enter(user.Control(Browser(), kNameField), "Vase");
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
        Press(user, kCaptureButton);
        EXPECT_THAT(Listed(), ElementsAre("Vase 001", "Vase 002"));

        // The shortcut works on the selection while this window is active, not on the preview's image.
        ClickIcon(user, 0);
        user.Press('A', User::kControl | User::kShift);
        // The approval is looked up through the file's path, so it must have been written by now.
        EXPECT_TRUE(CRawImageFile(InFolder("Vase 001.qvx")).IsApproved());
        EXPECT_FALSE(CRawImageFile(InFolder("Vase 002.qvx")).IsApproved());

        // With the main window in front, the command means the picture shown there. That is the
        // second capture, though the first one is selected in the browser.
        user.Do([&] { user.MainWindow().SetForegroundWindow(); });
        user.Choose("File > Properties");
        CWnd& window = user.WaitForWindow("Properties - Vase 002");
        user.Enter(user.Control(window, kNameField), "Best");
        // A name typed here replaces the whole one and gets no number. The title of the main
        // window has to follow without a new load.
        EXPECT_THAT(user.MainWindow().GetWindowText().String(), HasSubstr("Best.qvx"));
        user.Enter(user.Control(window, 1662), "Åsa Lind");
        user.Click(user.Control(window, "Add..."));
        // The keyword is typed to whatever has the keyboard, so the entry field must be there
        // first.
        user.WaitUntilIdle();
        user.Type("still life");
        user.Press(VK_RETURN);
        WaitForList(user);
        user.SavePicture("browser_and_properties");

        // The function tells where a point of the scene lies in the picture: the point (1, 0.5) is
        // at the fractions (0.5, 0.25).
        CropToChart(user, [](ScenePoint point) { return Fraction{point.x / 2, point.y / 2}; });
        SaveAs(user, "best.tif");
        // Another program reads the tags from the saved file, so the check doesn't depend on the
        // program's own reader. It prints the values alone, one in a line.
        EXPECT_EQ(OutputOf("exiv2 -P v -g Byline -g Keywords " + HostInHome("best.tif")),
                  "Åsa Lind\nstill life\n");
        EXPECT_THAT(Listed(), ElementsAre("Vase 001", "Best"));
    });
}

TEST_F(BrowserJourney, ACaptureThatComesWhileTheUserSelectsIsNotDeletedInsteadUnseen) {
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        // The pointer is set when the devices are made, and is used by the steps in Run.
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        MakeFolder("party", {"a", "b", "c"});
        ChooseFolder(user, InHome("party"));
        user.Enter(user.Control(Browser(), kNameField), "New");
        const auto takeShotAtCamera = [&](std::size_t count) {
            back->PressShutter();
            // The count is that of the whole list after the shot. The picture can be listed before
            // the shot's work is over, hence the second condition.
            user.WaitUntil([&] { return Listed().size() == count && !CBusyLock::IsBusy(); });
            user.WaitUntilIdle();
        };
        const auto isSelected = [](int index) { return Browser().GetIconViewer()->IsIconSelected(index); };

        // A command that follows at once is for the picture that was clicked, or reached by key.
        ClickIcon(user, 0);
        ForgetClick(user);
        const auto start = std::chrono::steady_clock::now();
        // The click on the first icon has expired by now, so it is this key that has to protect
        // the selection. It moves it from 0 to 1.
        user.Press(VK_RIGHT);
        // Three files are in the folder, so the new picture becomes the fourth and has index 3.
        takeShotAtCamera(4);
        // On a slow machine the shot may take longer than a click counts.
        if (std::chrono::steady_clock::now() - start < std::chrono::seconds(8)) {
            EXPECT_TRUE(isSelected(1) && !isSelected(3));
        }
        ClickIcon(user, 0);
        ForgetClick(user);
        takeShotAtCamera(5);
        // Nobody has touched the list for a while, so the newest picture takes the selection from
        // the first one.
        EXPECT_TRUE(isSelected(4) && !isSelected(0));
        // With Shift it would go without a question.
        user.Press(VK_DELETE, User::kShift);
        // The question comes in spite of Shift, as the selection went to the new picture by
        // itself. Cancel keeps the five pictures.
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDCANCEL));

        ClickIcon(user, 0);
        ClickIcon(user, 1, User::kControl);
        // The shot follows the two clicks at once, so both icons stay selected and the new one at
        // index 5 does not join them.
        takeShotAtCamera(6);
        EXPECT_TRUE(isSelected(0) && isSelected(1));
        EXPECT_FALSE(isSelected(3) || isSelected(4) || isSelected(5));

        // The same with a dialog of the window.
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        back->PressShutter();
        // The shot is shown though the dialog is open. It is the fourth one of this name, as three
        // were taken before.
        user.WaitUntil([] { return Flow().GetCurrentImageSpec().GetName() == "New 004.qvx"; });
        user.WaitUntilIdle();
        user.Click(user.Control(dialog, IDCANCEL));
        user.WaitUntilIdle();
        EXPECT_TRUE(isSelected(0) && isSelected(1));
        // Three files and four shots make seven icons, and the last has index 6.
        EXPECT_FALSE(isSelected(6));

        ClickIcon(user, 2);
        // The browser refuses input while the block stands, as it does in a shot. A click was
        // lost, so the user may believe something else selected, and the deletion that follows has
        // to ask.
        user.Do([] {
            const CInputBlock shot(&Browser());
            QTest::mouseClick(QApplication::widgetAt(QCursor::pos()), Qt::LeftButton);
        });
        user.Press(VK_DELETE, User::kShift);
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDCANCEL));

        ClickIcon(user, 2);
        user.Do([] {
            const CInputBlock shot(&Browser());
            // A lost arrow key raises the same doubt as a lost click.
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Left);
        });
        user.Press(VK_DELETE, User::kShift);
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDCANCEL));

        // This click is served and nothing is lost after it. So the same keys delete the third
        // file without a question, and six of seven pictures remain.
        ClickIcon(user, 2);
        user.Press(VK_DELETE, User::kShift);
        user.WaitUntilIdle();
        EXPECT_THAT(Listed(), ElementsAre("a", "b", "New 001", "New 002", "New 003", "New 004"));
        // Undo would take back the changes of the shown picture.
        user.Do([] { Form().OnRotateClockwise(); });
        user.WaitUntilIdle();
        const int rotation = GetImageDescription()->GetRotation();
        ASSERT_NE(rotation, 0);
        // The last thing the user did was the deletion, so Undo explains that instead of turning
        // the picture back.
        user.ExpectBox("in the trash can be restored");
        user.Press('Z', User::kControl);
        EXPECT_EQ(GetImageDescription()->GetRotation(), rotation);
        ClickIcon(user, 1);
        user.Click(user.Control(Browser(), "Approve"));
        // Approving was the last deed now, and it can't be undone here. The rotation has to
        // outlive this first Undo too.
        user.ExpectBox("doesn't change approvals");
        user.Press('Z', User::kControl);
        EXPECT_EQ(GetImageDescription()->GetRotation(), rotation);
        // The explanation has been given, so a second Undo in a row reaches the rotation.
        user.Press('Z', User::kControl);
        EXPECT_EQ(GetImageDescription()->GetRotation(), 0);
    });
}

TEST_F(BrowserJourney, ACaptureThatComesWhileModifyIsOpenIsNoneOfThoseThatItIsFor) {
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        ChooseFolder(user, MakeFolder("party", {"a"}));
        user.Enter(user.Control(Browser(), kNameField), "New");
        // Opens the groups of the dialog, so that the controls in them can be clicked.
        user.Do([] { Form().GetThumbnailHandler()->GetJobOptions().m_GroupOpen.fill(true); });
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        constexpr UINT scope = 2067, texts = 1014, byline = 1662;
        const auto shoot = [&](std::size_t count) {
            back->PressShutter();
            // The dialog stays open meanwhile, so the list has to grow beside it.
            user.WaitUntil([&] { return Listed().size() == count && !CBusyLock::IsBusy(); });
            user.WaitUntilIdle();
        };
        // This shot comes before the scope is chosen, so it belongs to the pictures that the user
        // means by All.
        shoot(2);
        // Its number is told here.
        user.Select(user.Control(dialog, scope), "All");
        // This one comes after the choice. It is the picture that must be left out, as the last
        // check shows.
        shoot(3);
        user.Click(user.Control(dialog, texts));
        user.Enter(user.Control(dialog, byline), "Ann");
        user.Click(user.Control(dialog, IDOK));
        // The job may change the shown picture, so its new preview is awaited before the files are
        // read.
        WaitForPicture(user);
        const auto getByline = [](const char* name) {
            return CRawImageFile(InFolder(name)).GetIPTCTag(CTagIPTC::kByline).GetText();
        };
        EXPECT_EQ(getByline("a.qvx"), "Ann");
        EXPECT_EQ(getByline("New 001.qvx"), "Ann");
        // Checked as unequal, because just the absence of the new text matters here.
        EXPECT_NE(getByline("New 002.qvx"), "Ann");
    });
}

TEST_F(BrowserJourney, AFileThatIsOpenedThroughALinkedFolderIsListedOnce) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        // Both paths lead to the same file, so comparing them as texts would find two pictures.
        std::filesystem::create_directory_symlink(HostInHome("day"), HostInHome("link"));
        user.Do([&] { Form().OpenFiles({InHome("link") + "\\one.qvx"}); });
        WaitForPicture(user);
        EXPECT_THAT(Listed(), ElementsAre("one"));
        // The path that counts is that of the listed folder, not the one through which the file
        // was opened.
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetFullPath(), InFolder("one.qvx").GetFullPath());

        // Now the folder itself is entered through the link. The shown picture has to be
        // recognised under its other path as well.
        ChooseFolder(user, InHome("link") + "\\");
        user.WaitUntil([&] { return Flow().IsCurrentImage(MakeFileSpec(InHome("link") + "\\one.qvx")); });
    });
}

TEST_F(BrowserJourney, AFileThatIsOpenedFromAnotherFolderIsOnlySelectedByItself) {
    Run([&](User& user) {
        // This folder isn't chosen. Its file comes into the list when it is opened from there.
        MakeFolder("plates", {"two"});
        ChooseFolder(user, MakeFolder("slides", {"one", "three"}));
        // In order of name the foreign picture stands last: one, three, two. So index 2 means it
        // in the checks below.
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        user.Do([&] { Form().OpenFiles({InHome("plates") + "\\two.qvx"}); });
        WaitForPicture(user);
        ASSERT_THAT(Listed(), ElementsAre("one", "three", "two"));
        const auto getSelected = [] {
            const CIconViewer& icons = *Browser().GetIconViewer();
            return std::tuple(icons.IsIconSelected(0), icons.IsIconSelected(1), icons.IsIconSelected(2));
        };
        ClickIcon(user, 0);
        user.Press('A', User::kControl);
        EXPECT_EQ(getSelected(), std::tuple(true, true, false));
        // A job over all pictures counts two as well, so the foreign one is no more reached by a
        // scope than by Ctrl+A.
        EXPECT_EQ(Form().GetThumbnailHandler()->BuildWorkList(JobScope::kAll), 2);
        ClickIcon(user, 2);
        EXPECT_EQ(getSelected(), std::tuple(false, false, true));

        // However several are selected, it isn't among them.
        const auto selectFrom = [&](int first, const std::function<void()>& extend) {
            ClickIcon(user, first);
            extend();
            return getSelected();
        };
        // The functions that are returned outlive index and keys, and therefore hold copies of
        // them.
        const auto click = [&](int index, int keys) { return [=, &user] { ClickIcon(user, index, keys); }; };
        const auto press = [&](int key) { return [=, &user] { user.Press(key, User::kShift); }; };
        // A range is tried from both ends, and in both cases the two pictures of the folder are
        // what remains.
        EXPECT_EQ(selectFrom(0, click(2, User::kShift)), std::tuple(true, true, false));
        EXPECT_EQ(selectFrom(2, click(0, User::kShift)), std::tuple(true, true, false));
        // Adding one of the folder lets go of the foreign picture that was selected before.
        EXPECT_EQ(selectFrom(2, click(1, User::kControl)), std::tuple(false, true, false));
        EXPECT_EQ(selectFrom(1, press(VK_RIGHT)), std::tuple(false, true, false));
        EXPECT_EQ(selectFrom(2, press(VK_LEFT)), std::tuple(false, true, false));
        // Shift+End would reach from the first to the foreign picture. The selection stays at the
        // first one.
        EXPECT_EQ(selectFrom(0, press(VK_END)), std::tuple(true, false, false));
        // Adding the foreign picture with Control is refused with a message that names its path.
        user.ExpectBox("plates/two.qvx");
        EXPECT_EQ(selectFrom(0, click(2, User::kControl)), std::tuple(true, false, false));

        // With Shift, one of the folder would go without a question.
        ClickIcon(user, 2);
        user.Press(VK_DELETE, User::kShift);
        CWnd& question = user.WaitForWindow("Recycle");
        user.SavePicture("recycle_from_elsewhere");
        // The file must still be in its own folder after Cancel.
        user.Click(user.Control(question, IDCANCEL));
        EXPECT_TRUE(std::filesystem::exists(HostInHome("plates/two.qvx")));
    });
}

TEST_F(BrowserJourney, KeywordsAreOnlyTakenAwayByTheJobThatSaysSo) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        CThumbnailJobOptions& options = Form().GetThumbnailHandler()->GetJobOptions();
        options.m_GroupOpen.fill(true);
        // Three rounds work on one file: keywords are replaced by none, then replaced by sea, then
        // sky is added.
        for (const auto& [removes, keyword] : {std::pair(true, ""), {true, "sea"}, {false, "sky"}}) {
            options.m_Keywords.clear();
            if (*keyword) options.m_Keywords.emplace_back(keyword);
            CRawImageFile file(InFolder("one.qvx"));
            // Put in before the dialog is opened, so that each round has a keyword which the job
            // could take away.
            file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kKeywords, "Alps");
            ASSERT_EQ(file.SaveIPTC(), RawFileStatus::kOK);
            ClickIcon(user, 0);
            user.Click(user.Control(Browser(), "Modify..."));
            CWnd& dialog = user.WaitForWindow("Modify");
            constexpr UINT texts = 1014, addsToKeywords = 1868;
            user.Click(user.Control(dialog, texts));
            // The click turns adding off. The rounds rely on the box being on again when the
            // dialog opens the next time.
            if (removes) user.Click(user.Control(dialog, addsToKeywords));
            user.Click(user.Control(dialog, IDOK));
            WaitForList(user);
            const CRawImageFile changed(InFolder("one.qvx"));
            // The last round finds sea from the round before. As the job only adds there, the text
            // that is read still begins with it, and sky isn't what comes first.
            EXPECT_EQ(changed.GetIPTCTag(CTagIPTC::kKeywords).GetText(), removes ? keyword : "sea");
        }
    });
}

TEST_F(BrowserJourney, NothingIsDoneWhereALinkLeadsToAnotherFolderByNow) {
    Run([&](User& user) {
        MakeFolder("monday", {"one"});
        MakeFolder("tuesday", {"zero", "one"});
        // The files named one are told apart by more than their folder: this one gets a time an
        // hour back.
        std::filesystem::last_write_time(
            HostInHome("monday/one.qvx"),
            std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
        // Removing the link leaves its target alone. In the first call there is none yet, which
        // remove accepts.
        const auto lead = [&](const char* folder) {
            std::filesystem::remove(HostInHome("today"));
            std::filesystem::create_directory_symlink(HostInHome(folder), HostInHome("today"));
        };
        lead("monday");
        ChooseFolder(user, InHome("today") + "\\");
        // Deleting and approving both change files, so both must notice that the link leads
        // elsewhere.
        for (const int key : {int(VK_DELETE), int('A')}) {
            user.WaitUntil([] { return Listed().size() == 1; });
            ClickIcon(user, 0);
            // The change comes between the click and the key. The picture that was clicked is then
            // no longer the one under that path.
            lead("tuesday");
            user.ExpectBox("has another one now");
            user.Press(key);
            // The list must show the other folder now, which has two pictures where the first had
            // one.
            user.WaitUntil([] { return Listed().size() == 2; });
            EXPECT_TRUE(std::filesystem::exists(HostInHome("monday/one.qvx")));
            EXPECT_TRUE(std::filesystem::exists(HostInHome("tuesday/one.qvx")));
            EXPECT_FALSE(CRawImageFile(MakeFileSpec(InHome("tuesday/one.qvx"))).IsApproved());
            lead("monday");
            // The link leads back to the first folder, and the list is read anew for the next key.
            user.Press(VK_F5);
        }
    });
}

TEST_F(BrowserJourney, TheNextNameIsTypedWhileAShotArrives) {
    Run([&](User& user) {
        OpenBrowser(user);
        CWnd& name = user.Control(Browser(), kNameField);
        for (const bool isServed : {true, false}) {
            user.Enter(name, "Anna");
            // The whole shot happens in one step of the program: it is busy and the browser
            // blocked while the click and the keys come in.
            user.Do([&] {
                const CBusyLock shot;
                const CInputBlock block(&Browser());
                const CPoint middle = name.GetWindowRect().CenterPoint();
                QWidget* const field = QApplication::widgetAt(middle.x, middle.y);
                // The timer fires when events are served, thus in ServeWindow below and not before
                // the locks stand.
                QTimer::singleShot(0, field, [field] {
                    QTest::mouseClick(field, Qt::LeftButton);
                    QTest::keyClick(QApplication::focusWidget(), Qt::Key_A, Qt::ControlModifier);
                    QTest::keyClicks(QApplication::focusWidget(), "Ben");
                });
                // What is not served waits, and a long wait opens a window of its own.
                ServeWindow(isServed ? &name : &Form());
                // The keyboard leaves the field before the shot ends. The letters must still
                // arrive there and replace the former name.
                Form().GetDlgItem(kCaptureButton)->SetFocus();
            });
            user.WaitUntilIdle();
            EXPECT_EQ(name.GetWindowText(), "Ben");
        }

        user.Click(name);
        user.Type("Clara");
        // The first Escape gives up the typed name and brings back the last one; the second, with
        // nothing to give up, closes the window.
        user.Press(VK_ESCAPE);
        EXPECT_EQ(name.GetWindowText(), "Ben");
        EXPECT_TRUE(Browser().IsWindowVisible());
        user.Press(VK_ESCAPE);
        EXPECT_FALSE(Browser().IsWindowVisible());
    });
}

TEST_F(BrowserJourney, WhoChoosesSomethingBetweenTwoNamesGoesOnWithTheNextName) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        ClickIcon(user, 0);
        CWnd& name = user.Control(Browser(), kNameField);
        user.Click(name);
        // Each of these takes the keyboard to another control: a list, a button, and a list of the
        // main window.
        const std::function<void()> deeds[] = {
            [&] { user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name"); },
            [&] { user.Click(user.Control(Browser(), "...and approval")); },
            [&] { user.Select(user.Control(Form(), FormItem::kModeCombo), "Grayscale"); },
        };
        for (const auto& deed : deeds) {
            user.Type("Anna");
            user.Press(VK_RETURN);
            deed();
            // The field isn't clicked again. The new name has to find it from wherever the deed
            // left the keyboard.
            user.Type("Clara Ott");
            user.Press(VK_RETURN);
            EXPECT_EQ(name.GetWindowText(), "Clara Ott");
        }
        // A double click in an edit field commonly selects one word. The name has two, so a part
        // of it would be left if it didn't take them both.
        user.DoubleClick(name);
        user.Type("Ben Lund");
        EXPECT_EQ(name.GetWindowText(), "Ben Lund");
        // A click into the field is for another name, a second one for a letter.
        ClickIcon(user, 0);
        user.Click(name);
        user.Type("Max Amn");
        // Three pixels from the right edge is behind the last letter, so Backspace takes the n and
        // leaves the rest.
        user.Click(name, CPoint(name.GetClientRect().right - 3, name.GetClientRect().CenterPoint().y));
        user.Press(VK_BACK);
        EXPECT_EQ(name.GetWindowText(), "Max Am");
        user.Press(VK_RETURN);
        ForgetClick(user);
        // After some time a single click starts another name again, as the whole text is replaced.
        user.Click(name);
        user.Type("Ida Ros");
        EXPECT_EQ(name.GetWindowText(), "Ida Ros");
    });
}

TEST_F(BrowserJourney, OnePictureAfterTheOtherIsApprovedThoughThatSortsThem) {
    Run([&](User& user) {
        OpenBrowser(user);
        ChooseFolder(user, MakeFolder("party", {"a", "b", "c", "d"}));
        // Sorted by approval, a picture moves to the front when it is approved, and the others
        // change places under the selection.
        user.Click(user.Control(Browser(), "...and approval"));
        ClickIcon(user, 1);
        for (int count = 0; count < 2; ++count) {
            user.Press('A');
            user.WaitUntilIdle();
            // The next picture is meant by the order that the user saw: from b the key goes to c,
            // though b has gone to the front and a now follows it.
            user.Press(VK_RIGHT);
        }
        for (const auto& [name, isApproved] : {std::pair("a", false), {"b", true}, {"c", true}, {"d", false}})
            EXPECT_EQ(CRawImageFile(MakeFileSpec(InHome("party") + "\\" + name + ".qvx")).IsApproved(),
                      isApproved)
                << name;
        // The list is b, c, a, d in the end. The second arrow goes from c to d, which has index 3.
        EXPECT_TRUE(Browser().GetIconViewer()->IsIconSelected(3)) << "d";
    });
}

TEST_F(BrowserJourney, ARangeBeginsAtTheClickedPictureThoughNewOnesCameIn) {
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        ChooseFolder(user, MakeFolder("party", {"a", "b", "c", "d"}));
        // This click is where the later range begins. It is given time to expire, so that the
        // shots take the selection.
        ClickIcon(user, 1);
        ForgetClick(user);
        // The count is that of the whole list, so two shots are taken after the four files.
        for (std::size_t count = 5; count < 7; ++count) {
            back->PressShutter();
            user.WaitUntil([&] { return Listed().size() == count && !CBusyLock::IsBusy(); });
            user.WaitUntilIdle();
        }
        ASSERT_TRUE(Browser().GetIconViewer()->IsIconSelected(5));
        const auto getSelected = [] {
            std::vector<int> selected;
            // Covers the six pictures that are there at first. Shots that come later lie outside
            // this view.
            for (int index = 0; index < 6; ++index)
                if (Browser().GetIconViewer()->IsIconSelected(index)) selected.push_back(index);
            return selected;
        };
        // Although the last shot is selected, the range goes from the clicked index 1 to 3, and
        // not from 5 to 3.
        ClickIcon(user, 3, User::kShift);
        EXPECT_THAT(getSelected(), ElementsAre(1, 2, 3));
        ClickIcon(user, 4);
        // A new click sets a new beginning, so the range is 4 to 5.
        ClickIcon(user, 5, User::kShift);
        EXPECT_THAT(getSelected(), ElementsAre(4, 5));

        const auto clickDuringShot = [&](bool isDouble) {
            const std::size_t before = Listed().size();
            back->PressShutter();
            // The click must fall into the shot itself, so the viewer is asked and not just the
            // shutter released.
            user.WaitUntil([] { return Browser().GetIconViewer()->IsInShot(); });
            user.Do([isDouble] {
                const CIconViewer& viewer = *Browser().GetIconViewer();
                CPoint place = viewer.GetIconRect(0).CenterPoint();
                viewer.ClientToScreen(&place);
                QWidget* const widget = QApplication::widgetAt(place.x, place.y);
                // The icon's middle is converted from the viewer to the screen and from there to
                // the Qt widget at that place, as the event takes local coordinates.
                const QPoint local = widget->mapFromGlobal(QPoint(place.x, place.y));
                QTest::mouseClick(widget, Qt::LeftButton, {}, local);
                if (isDouble) QTest::mouseDClick(widget, Qt::LeftButton, {}, local);
            });
            user.WaitUntil([&] { return Listed().size() > before && !CBusyLock::IsBusy(); });
            user.WaitUntil([end = GetTickCount64() + 500] { return GetTickCount64() > end; });
        };
        // The next keys are for that picture, and not for the name of new ones.
        user.Click(user.Control(Browser(), kNameField));
        clickDuringShot(false);
        EXPECT_THAT(getSelected(), ElementsAre(0));
        EXPECT_EQ(CWnd::GetFocus(), Browser().GetIconViewer());
        // Who opens it sees that one after the shot.
        clickDuringShot(true);
        // The shot would show its own picture, but the double click came from the user and
        // decides.
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "a.qvx");

        // The approved one goes to the front. The keys go on where it was, in the midst of a shot too.
        user.Click(user.Control(Browser(), "...and approval"));
        ClickIcon(user, 2);
        user.Press('A');
        const std::size_t before = Listed().size();
        back->PressShutter();
        user.WaitUntil([] { return Browser().GetIconViewer()->IsInShot(); });
        // From the third picture c, the key means d. With c at the front the order is c, a, b, d,
        // and d has kept index 3.
        user.Do([] { QTest::keyClick(QApplication::focusWidget(), Qt::Key_Right); });
        user.WaitUntil([&] { return Listed().size() > before && !CBusyLock::IsBusy(); });
        user.WaitUntilIdle();
        EXPECT_THAT(Listed().front(), "c");
        EXPECT_THAT(getSelected(), ElementsAre(3)) << "d";
    });
}

TEST_F(BrowserJourney, PicturesArePickedOutWhileOthersComeIn) {
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        ChooseFolder(user, MakeFolder("party", {"a", "b", "c", "d"}));
        CWnd& approve = user.Control(Browser(), "Approve");
        const auto getApproved = [this] {
            std::string names;
            // The names are tried in a fixed order, so the text doesn't depend on the sorting. A
            // picture that isn't there yet is not found and adds nothing.
            for (const char* name : {"a", "b", "c", "d", "Image 001", "Image 002"}) {
                const CRawImageFile* image = Form().GetThumbnailHandler()->FindImage(
                    MakeFileSpec(InHome("party") + "\\" + name + ".qvx"));
                if (image && image->IsApproved()) names += name;
            }
            return names;
        };
        // Runs the given deeds while the viewer is in the shot, and returns when the list has that
        // many pictures and the program is free.
        const auto takeShot = [&](std::size_t count, const std::function<void()>& meanwhile) {
            back->PressShutter();
            user.WaitUntil([] { return Browser().GetIconViewer()->IsInShot(); });
            meanwhile();
            user.WaitUntil([&] { return Listed().size() == count && !CBusyLock::IsBusy(); });
            user.WaitUntilIdle();
        };
        // The click goes straight to the widget and nothing waits for its effect, as the shot is
        // still under way.
        const auto clickInVain = [](const CWnd& window, CPoint place) {
            window.ClientToScreen(&place);
            QWidget* const widget = QApplication::widgetAt(place.x, place.y);
            QTest::mouseClick(widget, Qt::LeftButton, {}, widget->mapFromGlobal(QPoint(place.x, place.y)));
        };
        const auto clickIconInVain = [&](int index) {
            const CIconViewer& viewer = *Browser().GetIconViewer();
            clickInVain(viewer, viewer.GetIconRect(index).CenterPoint());
        };
        ClickIcon(user, 0);
        user.Click(approve);
        // The click on c falls into the shot. Approve afterwards must work on c and neither on a
        // nor on the new picture.
        takeShot(5, [&] { clickIconInVain(2); });
        user.Click(approve);
        EXPECT_EQ(getApproved(), "ac");
        // Three deeds in one shot: b is selected, approved, and then d selected. Their order must
        // be kept, so b is approved by the end and d is not.
        takeShot(6, [&] {
            clickIconInVain(1);
            clickInVain(approve, {9, 9});
            clickIconInVain(3);
        });
        EXPECT_EQ(getApproved(), "abc");
        // The selection left by that shot is d, so one more click completes the four.
        user.Click(approve);
        EXPECT_EQ(getApproved(), "abcd");

        // With the keyboard, too.
        for (int picture = 0; picture < 4; ++picture) {
            ClickIcon(user, picture);
            user.Click(approve);
        }
        ASSERT_EQ(getApproved(), "");
        const auto pressInVain = [](Qt::Key key) { QTest::keyClick(QApplication::focusWidget(), key); };
        ClickIcon(user, 0);
        // The arrow goes from a to b in the shot, and the letter after it approves b.
        takeShot(7, [&] { pressInVain(Qt::Key_Right); });
        user.Press('A');
        EXPECT_EQ(getApproved(), "b");
        // From b, two steps to the right reach d, which is approved, and one to the left leaves c
        // selected. The next letter shows that it is c.
        takeShot(8, [&] {
            pressInVain(Qt::Key_Right);
            pressInVain(Qt::Key_Right);
            pressInVain(Qt::Key_A);
            pressInVain(Qt::Key_Left);
        });
        EXPECT_EQ(getApproved(), "bd");
        user.Press('A');
        EXPECT_EQ(getApproved(), "bcd");
        takeShot(9, [] {});
        // The selection may not be the one that is meant.
        Browser().GetIconViewer()->SelectIconsInRect(Browser().GetIconViewer()->GetIconRect(3), false);
        // The last selection was made by the program, not by a click or key, and d is approved.
        // Approve would take that away, so it asks first; with No nothing changes.
        user.ExpectBox("take the approval away", IDNO);
        user.Click(approve);
        EXPECT_EQ(getApproved(), "bcd");
        ClickIcon(user, 0);
        takeShot(10, [] { QTest::keyClick(QApplication::focusWidget(), Qt::Key_A, Qt::ControlModifier); });
        // Nine pictures were listed when the key came. The tenth is the shot itself, which Ctrl+A
        // includes.
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 10);
        // By the menu's shortcut, too, of which the program may have been told the first key only.
        ClickIcon(user, 0);
        takeShot(11, [] {
            HeldKeys keys{};
            // Control alone is reported as held, while the key event carries Shift as well. The
            // shortcut has to be recognised from the event.
            keys[VK_CONTROL] = true;
            SetHeldKeys(keys);
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_A, Qt::ControlModifier | Qt::ShiftModifier);
            SetHeldKeys({});
        });
        EXPECT_EQ(getApproved(), "abcd");
        // The picture a is still selected, so the letter takes the approval away again.
        user.Press('A');
        EXPECT_EQ(getApproved(), "bcd");
        // In the main window, it means the picture that is shown there.
        user.Do([&] { Form().ShowImage(MakeFileSpec(InHome("party") + "\\a.qvx")); });
        user.WaitUntilIdle();
        // With the keyboard in the preview, the same shortcut approves the shown picture a,
        // whatever is selected in the browser.
        user.Do([] { Form().GetPreview()->SetFocus(); });
        takeShot(12, [] {
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_A, Qt::ControlModifier | Qt::ShiftModifier);
        });
        EXPECT_EQ(getApproved(), "abcd");
        // The last shot has taken the place of a on the screen, so it is shown again before the
        // shortcut is tried outside a shot.
        user.Do([&] { Form().ShowImage(MakeFileSpec(InHome("party") + "\\a.qvx")); });
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        user.Press('A', User::kControl | User::kShift);
        EXPECT_EQ(getApproved(), "bcd");
        // The next key is for the picture that was clicked, and not for the name.
        user.Click(user.Control(Browser(), Viewer::kNewImageNameEdit));
        const CString name = user.Control(Browser(), Viewer::kNewImageNameEdit).GetWindowText();
        // The thirteen pictures show that Delete removed none, and the unchanged name shows that
        // it removed no letter.
        takeShot(13, [&] {
            clickIconInVain(1);
            pressInVain(Qt::Key_Delete);
        });
        EXPECT_EQ(CWnd::GetFocus(), Browser().GetIconViewer());
        EXPECT_EQ(user.Control(Browser(), Viewer::kNewImageNameEdit).GetWindowText(), name);
        // A name that is scanned with the keyboard there has no commands in it.
        takeShot(14, [&] { QTest::keyClicks(QApplication::focusWidget(), "Tina"); });
        EXPECT_EQ(getApproved(), "bcd");
        // A shot within a longer run leaves the run's Stop button to the user, also after Return.
        std::optional<CProgressPC> run;
        // The progress window belongs to the program, so it is made and removed in steps of the
        // program.
        user.Do([&] { run.emplace().Start(100, "Modifying images"); });
        // Return could press the button that has the keyboard. The run's window must still stand
        // after the shot.
        takeShot(15, [&] { pressInVain(Qt::Key_Return); });
        EXPECT_TRUE(run->IsWindowVisible());
        takeShot(16, [&] {
            const CWnd& stop = *run->GetDlgItem(IDCANCEL);
            clickInVain(stop, stop.GetClientRect().CenterPoint());
        });
        // The click on Stop came in the midst of the shot and is still heard by the longer run.
        EXPECT_TRUE(run->CheckCancel());
        user.Do([&] { run.reset(); });
        // The pictures on their way are still for this folder.
        user.Click(user.Control(Browser(), Viewer::kNewImageNameEdit));
        const CString folder = Browser().GetIconViewer()->GetLocation().GetFullPath();
        // The answer waits for the file dialog that the shortcut opens once the shot lets it.
        user.ExpectFileDialog({MakeFolder("next", {})});
        back->PressShutter();
        user.WaitUntil([] { return Browser().GetIconViewer()->IsInShot(); });
        // The command is given in the midst of the shot, whose picture still belongs to the folder
        // that is being left.
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_L, Qt::ControlModifier | Qt::ShiftModifier);
        user.WaitUntil([] { return CWnd::GetFocus() == Browser().GetIconViewer(); });
        // The letter after the command must not become part of the name, which stays Image.
        pressInVain(Qt::Key_N);
        WaitForList(user);
        user.WaitUntil([] { return Listed().empty(); });
        EXPECT_EQ(user.Control(Browser(), Viewer::kNewImageNameEdit).GetWindowText(), "Image");
        ChooseFolder(user, folder);
        // Four files, twelve shots up to the sixteenth picture and the one during the change of
        // folder make seventeen.
        EXPECT_EQ(Listed().size(), 17u);
    });
}

TEST_F(BrowserJourney, PicturesAreApprovedInImportWhileOthersAreTaken) {
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) { back = &devices.Attach<CSimulatedBankBack>(); });
    const auto expectApproved = [](CIconViewer& viewer) {
        std::string approved;
        // The handler's first three pictures give one letter each, so x-x means that the first and
        // third are approved.
        for (int index = 0; index < 3; ++index)
            approved += viewer.GetThumbnailHandler()->GetImage(index)->IsApproved() ? 'x' : '-';
        EXPECT_EQ(approved, "x-x");
    };
    Run([&](User& user) {
        WaitForBack(user);
        CIconViewer& viewer = *Import().GetIconViewer();
        user.WaitUntil([&] { return viewer.GetIconCount() > 2; });
        ClickIcon(user, 0, 0, Import());
        back->PressShutter();
        user.WaitUntil([&] { return viewer.IsInShot(); });
        // The four keys come within one shot: approve the first, go two to the right, approve the
        // third. They may neither be lost nor change their order.
        for (const Qt::Key key : {Qt::Key_A, Qt::Key_Right, Qt::Key_Right, Qt::Key_A})
            QTest::keyClick(QApplication::focusWidget(), key);
        user.WaitUntil([&] { return !viewer.IsInShot() && !CBusyLock::IsBusy(); });
        expectApproved(viewer);
    });
    // They are loaded the next morning.
    Run([&](User& user) {
        WaitForBack(user);
        CIconViewer& viewer = *Import().GetIconViewer();
        user.WaitUntil([&] { return viewer.GetIconCount() > 2; });
        expectApproved(viewer);
    });
}

TEST_F(BrowserJourney, TheUserIsToldWhenTheDiskOfTheScratchpadIsGone) {
    // The name holds the process number, so tests that run side by side don't share the folder.
    const std::filesystem::path disk = "/dev/shm/lumivista-" + std::to_string(getpid());
    std::filesystem::create_directory(disk);
    // The program's own folder is known while it runs. Its path is written to a file, from which
    // the test reads it after the run.
    Run([&](User&) { std::ofstream(HostInHome("path")) << HostPath(GetScratchpadFolder()); });
    std::string scratchpad;
    std::getline(std::ifstream(HostInHome("path")), scratchpad);
    // With a separator at its end.
    const std::filesystem::path pictures = std::filesystem::path(scratchpad).parent_path().parent_path();
    std::filesystem::remove_all(pictures);
    std::filesystem::create_directory_symlink(disk, pictures);
    // This run works through the link, so the program can note on which disk its pictures are.
    Run([](User&) {});
    // The link gives way to an empty folder with the same name. The path still exists, but on
    // another disk.
    std::filesystem::remove(pictures);
    std::filesystem::create_directory(pictures);
    // The message may come during the start, so it has to be expected before the steps in Run
    // begin.
    m_beforeStart = [](User& user) { user.ExpectBox("on another disk now"); };
    Run([](User&) {});
    std::filesystem::remove_all(disk);
}

TEST_F(BrowserJourney, AClickIsForThePictureThatIsSeenThere) {
    using namespace std::chrono_literals;
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"a", "b", "c", "d"}));
        CIconViewer& viewer = *Browser().GetIconViewer();
        // The place stays the same throughout the test; what lies there changes with the order.
        const CPoint place = viewer.GetIconRect(1).CenterPoint();
        const auto expectClicked = [&](const char* name) {
            // Nothing is selected before the message, and Control toggles the icon under the
            // place. So exactly one selected icon tells which one was hit.
            viewer.DeselectAll();
            // The message is sent directly, so no event loop runs and draws the window between the
            // sorting and the click.
            viewer.SendMessage(WM_LBUTTONDOWN, MK_CONTROL, MAKELPARAM(place.x, place.y));
            EXPECT_EQ(viewer.CountSelected(), 1);
            EXPECT_TRUE(viewer.IsIconSelected(viewer.FindFileIndex(InFolder(name)))) << name;
        };
        // What the user moves is expected to move.
        std::this_thread::sleep_for(600ms);
        user.Do([&] {
            CThumbnailHandler& list = *Form().GetThumbnailHandler();
            // Turned round, the order is d, c, b, a: index 1 is c, while the screen still shows b
            // there.
            list.SetSortDescending(true);
            list.SortList();
            ASSERT_EQ(viewer.GetIconFileSpec(1).GetName(), "c.qvx");
            // Nothing has been drawn since.
            expectClicked("b.qvx");
            // The new order is on the screen from here on, but for a moment too short to react to.
            viewer.Invalidate();
            viewer.UpdateWindow();
            // Nobody can have seen the new order yet.
            expectClicked("b.qvx");
            EXPECT_TRUE(viewer.IsSelectionInDoubt());
        });
        // After half a second the user can have seen the new order, so the same place means c.
        std::this_thread::sleep_for(500ms);
        user.Press(VK_SHIFT);
        user.Do([&] { expectClicked("c.qvx"); });
    });
}

TEST_F(BrowserJourney, NoPictureGoesIntoTheEmptyFolderUnderADiskThatIsGone) {
    // As a disk is mounted into a folder.
    const std::filesystem::path disk = "/dev/shm/lumivista-" + std::to_string(getpid());
    std::filesystem::create_directory(disk);
    const std::string folder = HostInHome("disk");
    // The link plays the mounted disk. When it goes, a folder of the same name lies under it, as
    // with a mount point.
    std::filesystem::create_directory_symlink(disk, folder);
    Run([&](User& user) {
        ChooseFolder(user, InHome("disk"));
        CThumbnailHandlerPC& pictures = *Browser().GetThumbnailHandler();
        const auto getNextFolder = [&] { return pictures.GetNewImageFileSpec().GetPath(); };
        user.Do([&] {
            EXPECT_THAT(getNextFolder(), HasSubstr("disk"));
            // The path exists the whole time, so asking just for its existence would put the
            // picture on the wrong disk.
            std::filesystem::remove(folder);
            std::filesystem::create_directory(folder);
            EXPECT_THAT(getNextFolder(), HasSubstr("Scratchpad"));
            std::filesystem::remove(folder);
            std::filesystem::create_directory_symlink(disk, folder);
            // With the disk back, the next picture goes there again, without a new choice of the
            // folder.
            EXPECT_THAT(getNextFolder(), HasSubstr("disk"));
        });
        // This time the folder stays away while the program runs on, so that it notices this by
        // itself and tells the user.
        std::filesystem::remove(folder);
        std::filesystem::create_directory(folder);
        user.ExpectBox("The folder for new pictures is not there any more:");
        user.WaitUntil([&] {
            return pictures.GetCurrentFolder().GetFullPath().find("Scratchpad") != std::string::npos;
        });
    });
    std::filesystem::remove(disk);
}

TEST_F(BrowserJourney, ANewPictureLeavesTheClickedOneInView) {
    Run([&](User& user) {
        std::vector<std::string> names;
        // Fifty names of two digits, from p10 to p59, sort alike as text and as numbers, and are
        // too many for one view.
        for (int i = 10; i < 60; ++i)
            names.push_back("p" + std::to_string(i));
        ChooseFolder(user, MakeFolder("day", names));
        CIconViewer& viewer = *Browser().GetIconViewer();
        ClickIcon(user, 0);
        // The click on the first icon has just been made, so showing the last file makes it
        // current without scrolling to it.
        user.Do([&] { EXPECT_TRUE(viewer.SetCurrentFileAndShow(InFolder("p59.qvx"))); });
        EXPECT_EQ(viewer.GetScrollPosition().y, 0);
        // The click takes the user to the main window, and the protection of the clicked icon
        // ends.
        user.Click(View());
        user.Do([&] { EXPECT_TRUE(viewer.SetCurrentFileAndShow(InFolder("p59.qvx"))); });
        EXPECT_GT(viewer.GetScrollPosition().y, 0) << "in the main window the new one counts";
    });
}

TEST_F(BrowserJourney, AFileWhosePathIsTooLongIsNotTakenForTheSelectedOne) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        ClickIcon(user, 1);
        user.ExpectBox("Illegal file path");
        // With the folder of 250 letters the path goes beyond the 260 characters of MAX_PATH.
        user.Do([&] { Form().OpenFiles({InHome(std::string(250, 'x')) + "\\far.qvx"}); });
        // No picture is opened. An empty name shows that the selected one wasn't taken in its
        // place.
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "");
    });
}

TEST_F(BrowserJourney, ANameThatIsTypedIntoTheListApprovesNothing) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        ClickIcon(user, 0);
        const auto isApproved = [] { return Form().GetThumbnailHandler()->GetImage(0)->IsApproved(); };
        const bool before = isApproved();
        // The text holds the letter that approves, and Return would open the selected picture.
        // Coming as a word, they do neither.
        user.Type("Mark Ott");
        user.Press(VK_RETURN);
        EXPECT_EQ(isApproved(), before);
        EXPECT_FALSE(Flow().IsFileShown());
        // The pause separates the text from the next key, so that the letter alone is a command
        // again.
        user.WaitUntil([end = GetTickCount64() + 800] { return GetTickCount64() > end; });
        user.Press('A');
        EXPECT_NE(isApproved(), before);
    });
}

TEST_F(BrowserJourney, ATextWhoseBeginningWasRefusedIsRefusedWhole) {
    Run([&](User& user) {
        CWnd& width = user.Control(Form(), FormItem::kWidth);
        const CString before = width.GetWindowText();
        const auto typeAtEndOfShot = [&](const char* refused, const char* rest) {
            user.Click(width);
            // The former value is selected, so what is accepted replaces it.
            user.Press('A', User::kControl);
            user.Do([&] {
                {
                    // The block ends with this scope, right between the two parts of the text, and
                    // no events are served between them.
                    const CInputBlock shot(&Form());
                    QTest::keyClicks(QApplication::focusWidget(), refused);
                }
                QTest::keyClicks(QApplication::focusWidget(), rest);
            });
            return width.GetWindowText();
        };
        // Without its beginning, the rest would read as .5 and give a width that nobody typed. So
        // it is refused too and the former value stays.
        EXPECT_EQ(typeAtEndOfShot("20", ".5"), before);
        // With nothing refused before it, a text is taken as usual, which shows that the refusal
        // doesn't stay.
        EXPECT_EQ(typeAtEndOfShot("", "7"), "7");
    });
}

TEST_F(BrowserJourney, TextsOfDialogsAreTypedWhileAShotArrives) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        const auto typeDuringShot = [&](CWnd& dialog, UINT id) {
            CWnd& field = user.Control(dialog, id);
            user.Click(field);
            // Both locks stand while the letters come, as in a shot that arrives when the dialog
            // has the keyboard.
            user.Do([&] {
                const CBusyLock shot;
                const CInputBlock block(&dialog);
                QTest::keyClicks(QApplication::focusWidget(), "Quay");
            });
            user.WaitUntilIdle();
            return field.GetWindowText();
        };
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        user.Click(user.Control(dialog, "Rename"));
        // The field is read after the shot, when the letters that were held back must have been
        // delivered to it.
        EXPECT_EQ(typeDuringShot(dialog, 1821), "Quay");

        user.Click(user.Control(dialog, 1690));
        user.Click(user.Control(dialog, 1014));
        user.Click(user.Control(dialog, 1864));
        // The last click has opened another dialog above Modify, and it is reached as the active
        // window.
        CWnd& question = *CWnd::GetActiveWindow();
        EXPECT_EQ(typeDuringShot(question, 1005), "Quay");
        user.Click(user.Control(question, IDCANCEL));

        // A barcode reader only types: the next name takes the place of the last one.
        user.Click(user.Control(dialog, "Rename"));
        user.Click(user.Control(dialog, "Rename"));
        user.Type("Pier");
        // The typed name replaces the former one as a whole; it isn't added to it.
        EXPECT_EQ(dialog.GetDlgItemText(1821), "Pier");
        user.Click(user.Control(dialog, IDCANCEL));
    });
}

TEST_F(BrowserJourney, ATextThatWasBegunBeforeAShotIsTypedToItsEnd) {
    Run([&](User& user) {
        constexpr UINT saturation = 1059;
        user.Choose("Color Correction");
        CWnd& window = user.WaitForWindow("Color Correction");
        CWnd& field = user.Control(window, saturation);
        // The beginning is typed normally, and the function sends the rest while the locks stand.
        // It is given the widget that has the keyboard.
        const auto typeIntoShot = [&](const char* beginning, const std::function<void(QWidget*)>& rest) {
            user.Click(field);
            user.Press('A', User::kControl);
            user.Type(beginning);
            user.Do([&] {
                const CBusyLock shot;
                const CInputBlock block(&window);
                rest(QApplication::focusWidget());
            });
            user.WaitUntilIdle();
            return field.GetWindowText();
        };
        // Here the beginning was accepted, so the digit from the shot completes it: 4 and 1 give
        // 41.
        EXPECT_EQ(typeIntoShot("4", [](QWidget* focus) { QTest::keyClicks(focus, "1"); }), "41");
        // The whole picture may come, or a cable be pulled.
        user.Click(field);
        user.Press('A', User::kControl);
        // This writes the picture's values into the tool windows. The selection in the field must
        // outlive it, or the next digit would be added to the old value.
        user.Do([] { GetApp()->UpdateToolWindows(); });
        user.Type("3");
        EXPECT_EQ(field.GetWindowText(), "3");
        EXPECT_EQ(typeIntoShot("-",
                               [](QWidget* focus) {
                                   // A lone minus is no number yet. The update must not replace
                                   // it, so that 42 still makes it -42.
                                   GetApp()->UpdateToolWindows();
                                   QTest::keyClicks(focus, "42");
                               }),
                  "-42");
        // It was for the next field.
        EXPECT_EQ(typeIntoShot("5",
                               [](QWidget* focus) {
                                   // Tab ends the text in this field. The digits after it must not
                                   // be added, or it would read 528.
                                   QTest::keyClick(focus, Qt::Key_Tab);
                                   QTest::keyClicks(focus, "28");
                               }),
                  "5");
    });
}

// A photographer at the camera, and somebody who types and chooses beside it.
class ClassPhotos : public BrowserJourney {
protected:
    ClassPhotos() {
        Connect([this](SimulatedDevices& devices) {
            // Tests with other devices call Connect again and keep a pointer of their own, or set
            // this one anew.
            m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        });
    }
    void PhotographClass(const std::function<void(User&)>& journey) {
        Run([&](User& user) {
            WaitForBack(user);
            user.Choose("File > Close", &Import());
            // The folder starts empty, so the number of listed pictures is the number of shots
            // that have arrived in it.
            ChooseFolder(user, MakeFolder("class", {}));
            journey(user);
        });
    }
    // The picture stays in the back, and a message tells so.
    void ShootInVain(User& user, const int& told) const {
        constexpr std::uint8_t readMemory = 0x28;
        // The error stays until ClearFaults is called, so repeated attempts to fetch the picture
        // fail too.
        m_back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = readMemory});
        m_back->PressShutter();
        // The caller's MessageBoxAnswers has to count into this variable. It is taken by
        // reference, so the wait sees the count rise.
        user.WaitUntil([&] { return told > 0 && Flow().HasFailedFetch(); });
    }
    // The next one can be typed.
    static CWnd& SelectName(User& user, const char* current) {
        CWnd& name = user.Control(Browser(), kNameField);
        user.Enter(name, current);
        user.Click(name);
        user.Press('A', User::kControl);
        // Waits until the last keys and clicks are 1.5 seconds old, so that what is typed next
        // counts as a new beginning.
        user.WaitUntil([] { return !IsUserInAMove(1500); });
        return name;
    }
    // Its changes can't be stored when the next one takes its place: the file is away.
    CFileSpec ChangePictureWithoutFile(User& user) const {
        Press(user, kCaptureButton);
        const CFileSpec picture = Flow().GetCurrentImageSpec();
        const std::string file = HostPath(picture.GetFullPath());
        // The preview is updated along with the value, so that the change belongs to the shown
        // picture before its file goes away.
        user.Do([] { GetImageCorrection()->SetContrast(31), View().UpdatePreview(); });
        WaitForPicture(user);
        std::filesystem::rename(file, HostInHome("away.qvx"));
        // Expected before the shutter is released, since the attempt to save comes when the next
        // picture takes this one's place.
        user.ExpectBox("The changes to this picture could not be saved.");
        m_back->PressShutter();
        user.WaitUntil([&] { return HostPath(Flow().GetCurrentImageSpec().GetFullPath()) != file; });
        WaitForPicture(user);
        // The file comes back as it was, without the new contrast. What becomes of the changes is
        // up to the calling test.
        std::filesystem::rename(HostInHome("away.qvx"), file);
        return picture;
    }
    // By Modify, which asks that question.
    static void GiveFirstSetting(User& user, const char* source, const char* question, int answer) {
        ClickIcon(user, 0);
        // The shown picture is the last one taken, while the job is for the first icon. The test
        // chooses which of them it checks.
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        enum Item : UINT { kSetting = 1815, kSettingMode = 2069, kSource = 2070 };
        user.Click(user.Control(dialog, kSetting));
        user.Select(user.Control(dialog, kSettingMode), "Add Default Setting");
        user.Select(user.Control(dialog, kSource), source);
        // The box comes after OK, so the answer has to be ready by then. Yes gives the pictures
        // the setting's value, and No leaves them their own.
        user.ExpectBox(question, answer);
        user.Click(user.Control(dialog, IDOK));
        user.WaitUntilIdle();
    }
    // With a back that has room for one picture only. The function takes the next one.
    void PhotographWithSmallMemory(
        const std::function<void(User&, const std::function<void()>& shoot)>& journey) {
        CSimulatedEditionBack* back = nullptr;
        Connect([&](SimulatedDevices& devices) {
            back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
        });
        PhotographClass([&](User& user) {
            // The function counts its own calls and expects as many pictures in the list. The
            // count lives in the function, so a copy would go on counting for itself.
            journey(user, [&, count = std::size_t{0}]() mutable {
                back->PressShutter();
                ++count;
                user.WaitUntil([&] { return Listed().size() == count && !CBusyLock::IsBusy(); });
                // The shot's preview is awaited as well, so that a test can work on the picture at
                // once.
                WaitForPicture(user);
            });
        });
    }

    static QWindow* GetWindowOfView() {
        const CRect view = View().GetWindowRect();
        // Drags are sent to the window of the whole dialog or frame, as the desktop does, and Qt
        // finds the widget. The point lies nine pixels inside the view.
        return QApplication::widgetAt(view.left + 9, view.top + 9)->window()->windowHandle();
    }

    // On its diagonal, in eighths.
    static QPoint GetPlace(int part) {
        // In a view of 800 by 600, part 2 lies 200 to the right and 150 down from its corner.
        const CRect view = View().GetWindowRect();
        return GetWindowOfView()->mapFromGlobal(
            QPoint(view.left + view.Width() * part / 8, view.top + view.Height() * part / 8));
    }

    CSimulatedBankBack* m_back = nullptr;
};

// A barcode reader types it wherever the keyboard is.
TEST_F(ClassPhotos, TheNextNameArrivesAfterAClickOnCaptureAndChangesNoList) {
    // The first name is ended with Return, so that the text after the click on Capture is a name
    // of its own.
    PhotographClass([&](User& user) {
        SelectName(user, "Anna");
        user.Press(VK_RETURN);
        Press(user, kCaptureButton);
        user.Type("Paul");
        user.Press(VK_RETURN);
        Press(user, kCaptureButton);
        // The numbers begin anew with each name, so both pictures have 001.
        EXPECT_THAT(Listed(), testing::ElementsAre("Anna 001", "Paul 001"));
        // A series shows its progress in front.
        user.Select(user.Control(Form(), FormItem::kTypeCombo), "Multi Shot");
        // The third picture comes from this series; it is counted further down.
        Press(user, kCaptureButton);
        user.Type("Rosa");
        user.Press(VK_RETURN);
        EXPECT_EQ(user.Control(Browser(), kNameField).GetWindowText(), "Rosa");
        user.Select(user.Control(Form(), FormItem::kTypeCombo), "Single Shot");
        // What is meant for the picture leaves the name alone.
        user.Press('Z', User::kControl);
        user.Press(VK_DELETE);
        EXPECT_EQ(user.Control(Browser(), kNameField).GetWindowText(), "Rosa");

        CWnd& type = user.Control(Form(), FormItem::kTypeCombo);
        // In a list, letters choose an entry that begins with them. The whole text must go to the
        // name and leave the choice alone.
        user.Do([&] { type.SetFocus(); });
        user.Type("Pia Moll");
        EXPECT_EQ(type.GetWindowText(), "Single Shot");
        // Nor does it press the buttons there.
        Press(user, kRotateClockwise);
        user.Do([&] { user.Control(Form(), kRotateClockwise).SetFocus(); });
        user.Type("Clara C");
        user.Press(VK_RETURN);
        // The text has a space and a Return after it, and both would press a button that has the
        // keyboard. One turn gives 90, so there was none but the deliberate one.
        EXPECT_EQ(GetImageDescription()->GetRotation(), 90);
        // It answers no question either.
        user.Choose("File > Delete");
        CWnd& question = user.WaitForWindow("Recycle");
        user.Type("Uwe Berg");
        user.Press(VK_RETURN);
        // Return would answer the question. It only ends the name, and the question still stands.
        EXPECT_TRUE(question.IsWindowVisible());
        // The same with the keyboard on one of the question's own controls.
        user.Do([&] { user.Control(question, 2013).SetFocus(); });
        user.Type("Uwe Berg");
        user.Press(VK_RETURN);
        EXPECT_TRUE(question.IsWindowVisible());
        user.Click(user.Control(question, IDCANCEL));
        // Two single captures and the series are still there, so nothing was deleted by the names.
        EXPECT_EQ(Listed().size(), 3u);
        // In a dialog's list one letter chooses, but no name.
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        CWnd& scope = user.Control(dialog, 2067);
        user.Select(scope, "Selection Only");
        user.Do([&] { scope.SetFocus(); });
        user.Type("Anna Lutz");
        user.Press(VK_RETURN);
        EXPECT_EQ(scope.GetWindowText(), "Selection Only");
        EXPECT_TRUE(dialog.IsWindowVisible());
        // After a pause of more than a second, the next letter stands alone and chooses from the
        // list again.
        user.WaitUntil([end = GetTickCount64() + 1100] { return GetTickCount64() > end; });
        user.Type("a");
        EXPECT_EQ(scope.GetWindowText(), "All");
        user.Click(user.Control(dialog, IDCANCEL));
    });
}

// As its keys come from the desktop, each so many milliseconds after the other. An apostrophe stands for a
// dead key. The function is called after the first letter.
static quint64 s_lastLetterTime;
// The pauses are written into the events' times and not waited for, so the pace is exact on a slow
// machine too. A pauseBeforeReturn of 0 gives Return the same pause as the letters.
static void ReadBarcode(const std::string& text, int pause, const std::function<void()>& between = {},
                        int pauseBeforeReturn = 0) {
    // Notes the time of the last key that passes, and returns false so that the key goes on to its
    // receiver.
    struct Look : QObject {
        bool eventFilter(QObject*, QEvent* event) override {
            if (event->type() == QEvent::KeyPress) time = static_cast<QKeyEvent*>(event)->timestamp();
            return false;
        }
        quint64 time = 0;
    } look;
    // The next card.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    qApp->installEventFilter(&look);
    // This key shows what time Qt gives to events now. The letters have to follow it, or they
    // would lie before keys that came earlier.
    QTest::keyClick(QGuiApplication::focusWindow(), Qt::Key_Shift);
    quint64 time = look.time;
    qApp->removeEventFilter(&look);
    for (const char letter : text + "\r") {
        // Counted on from that time: after 5000 and with a pause of 4, the letters have 5004 and
        // 5008, and so on.
        time += letter == '\r' && pauseBeforeReturn > 0 ? pauseBeforeReturn : pause;
        const int key = letter == '\r'   ? Qt::Key_Return
                        : letter == '\'' ? Qt::Key_Dead_Acute
                                         : std::toupper(letter);
        // A dead key has no text of its own. It shows in the letter after it, so the apostrophe
        // and e become é.
        const QString shown = letter == '\'' ? QString() : QString(QChar(letter));
        // The window with the keyboard is asked for again at each event, since a letter may have
        // moved it.
        for (const QEvent::Type type : {QEvent::ShortcutOverride, QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, {}, shown);
            event.setTimestamp(time);
            QObject* const window = QGuiApplication::focusWindow();
            QCoreApplication::sendEvent(
                type == QEvent::ShortcutOverride ? QGuiApplication::focusObject() : window, &event);
        }
        s_lastLetterTime = time;
        // It is called after letters that equal the first one. The texts used with it have that
        // letter once, so it is called once.
        if (between && letter == text[0]) between();
    }
}

TEST_F(ClassPhotos, ANameIsTypedAfterOneThatWasRead) {
    PhotographClass([&](User& user) {
        const CWnd& name = user.Control(Browser(), kNameField);
        const auto readAndType = [&](const char* read, const char* typed) {
            user.Do([&] { ReadBarcode(read, 1); });
            // The reader's keys are sent within one step. What they cause is awaited before the
            // name is compared.
            user.WaitUntilIdle();
            EXPECT_EQ(name.GetWindowText(), read);
            user.Type(typed);
            user.Press(VK_RETURN);
        };
        Press(user, kCaptureButton);
        user.Click(View());
        // The typed name begins right after the one that was read, and replaces it instead of
        // being added.
        readAndType("Kim Lutz", "Mia Neu");
        EXPECT_EQ(name.GetWindowText(), "Mia Neu");
        user.Click(View());
        // A single sign is no name, so the one that was read stays.
        readAndType("Kim Lutz", "+");
        EXPECT_EQ(name.GetWindowText(), "Kim Lutz");
        // The new picture is selected, and is approved by that letter.
        user.Do([] { Browser().SetForegroundWindow(); });
        // The keyboard is in the list of icons, where a lone letter is a command.
        user.Do([] { Browser().GetIconViewer()->SetFocus(); });
        user.Do([] { ReadBarcode("Kim Lutz", 1); });
        // The pause parts the letter from the reading before it, so it approves the picture and
        // doesn't begin a name.
        user.WaitUntil([end = GetTickCount64() + 900] { return GetTickCount64() > end; });
        user.Press('A');
        EXPECT_EQ(name.GetWindowText(), "Kim Lutz");
        EXPECT_TRUE(CRawImageFile(Flow().GetCurrentImageSpec()).IsApproved());
        // Who has just gone to a size types that.
        user.Click(user.Control(Form(), FormItem::kWidth));
        user.Press('A', User::kControl);
        // The reading goes to the name although the width was selected, and what is typed by hand
        // goes to the width.
        readAndType("Emil", "9.5");
        EXPECT_EQ(name.GetWindowText(), "Emil");
        EXPECT_EQ(Form().GetDlgItemText(FormItem::kWidth), "9.50");
    });
}

TEST_F(ClassPhotos, ANameThatIsReadDuringLongWorkIsForWhatIsTakenAfterIt) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Anna");
        user.Press(VK_RETURN);
        Press(user, kCaptureButton);
        std::optional<CNameHold> work;
        // While this object exists, a name that is read is held back, so the field still shows the
        // former one.
        user.Do([&] { work.emplace(); });
        user.Do([] { Browser().GetIconViewer()->SetFocus(); });
        user.Do([] { ReadBarcode("Rosa", 1); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Anna");
        // Nobody has asked the back meanwhile, so it may be either one.
        user.ExpectBox("Please check the name");
        // The shutter and the end of the work come in one step, so the program can't ask the back
        // between them.
        user.Do([&] {
            m_back->PressShutter();
            work.reset();
        });
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        EXPECT_EQ(name.GetWindowText(), "Rosa");
        Press(user, kCaptureButton);
        // The shot from the time of the work keeps the former name as its second picture. The one
        // taken after it has the new name.
        EXPECT_THAT(Listed(), testing::UnorderedElementsAre("Anna 001", "Anna 002", "Rosa 001"));
        // Import has other names for what it loads.
        user.Do([&] { work.emplace(true); });
        user.Do([] { Browser().GetIconViewer()->SetFocus(); });
        user.Do([] { ReadBarcode("Emil", 1); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Emil");
        user.Do([&] { work.reset(); });
    });
}

TEST_F(ClassPhotos, ANameThatIsReadWhileNoFieldHasTheKeyboardArrives) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Anna");
        // Reads a text at the given pace and returns what the name field shows afterwards.
        const auto read = [&](const char* text, int pause = 1) {
            user.Do([&] { ReadBarcode(text, pause); });
            user.WaitUntilIdle();
            return name.GetWindowText();
        };
        user.Do([&] { user.Control(Form(), kRotateClockwise).SetFocus(); });
        EXPECT_EQ(read("Ren'e Ott"), "René Ott");
        // Somebody who types after a click elsewhere.
        user.Click(View());
        // At 70 milliseconds a letter, this is a hand and no reader, so the name stays.
        EXPECT_EQ(read("sa", 70), "René Ott");
        // The last key and Return may be quick.
        user.Do([] { ReadBarcode("20", 70, {}, 5); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "René Ott");
        // The end of a shot gives the field the keyboard.
        user.Do([&] { ReadBarcode("Mia", 1, [&] { user.Control(Browser(), kNameField).SetFocus(); }); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Mia");
        user.Click(*Browser().GetIconViewer());
        // One digit with its Return, at the reader's pace, is already a name.
        EXPECT_EQ(read("8"), "8");
        user.Click(user.Control(Browser(), kNameField));
        EXPECT_EQ(read("Lea"), "Lea");
        Press(user, kCaptureButton);
        // Somebody has typed a name and no Return.
        SelectName(user, "Max");
        // The typed name is old enough to be a finished one, and the End key takes the selection
        // from it.
        user.WaitUntil([end = GetTickCount64() + 1600] { return GetTickCount64() > end; });
        user.Press(VK_END);
        // The reading replaces the text, though the caret stands at its end and nothing is
        // selected.
        EXPECT_EQ(read("Ada"), "Ada");
        user.Do([&] { user.Control(Form(), kRotateClockwise).SetFocus(); });
        EXPECT_EQ(read("Nino"), "Nino");
        Press(user, kCaptureButton);
        // The names that were read in between gave no pictures, so two captures have exactly the
        // last name before each.
        EXPECT_THAT(Listed(), testing::UnorderedElementsAre("Lea 001", "Nino 001"));
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        // The reading's Return would press Cancel here. The dialog is still there for the click
        // below.
        user.Do([&] { user.Control(dialog, IDCANCEL).SetFocus(); });
        EXPECT_EQ(read("Rosa"), "Rosa");
        user.Click(user.Control(dialog, IDCANCEL));
        // It is no number, and its Return goes to no other field.
        user.Choose("Color Correction");
        const std::array numbers = {&user.Control(Form(), FormItem::kWidth),
                                    &user.Control(Form(), FormItem::kResolution),
                                    &user.Control(user.WaitForWindow("Color Correction"), 1059)};
        for (CWnd* number : numbers) {
            const CString former = number->GetWindowText();
            user.Do([&] { number->SetFocus(); });
            // One text begins with a digit, one has nothing but digits and one has none. None of
            // them may change the number.
            for (const char* next : {"4a Mara", "021", "Rosa"}) {
                EXPECT_EQ(read(next), next);
                EXPECT_EQ(number->GetWindowText(), former);
                // The keyboard stays too, so the reading's Return hasn't moved on to a next field.
                EXPECT_EQ(CWnd::GetFocus(), number);
            }
        }
        // Whoever only looks at a picture's properties has chosen no field there.
        user.Click(user.Control(Browser(), "Properties..."));
        CWnd& info = user.WaitForWindow("Properties");
        // The window has a name field with the same number as the browser's, so the two must be
        // told apart by their window.
        const CString shownName = info.GetDlgItemText(kNameField);
        EXPECT_EQ(read("Fee"), "Fee");
        EXPECT_EQ(info.GetDlgItemText(kNameField), shownName);
        user.Click(user.Control(info, kNameField));
        // After a click, the field there is chosen: the reading goes into it, and the name for new
        // pictures stays as it was.
        EXPECT_EQ(read("Rosa"), "Fee");
        user.Do([&] { info.SendMessage(WM_CLOSE); });
        EXPECT_EQ(read("Rosa"), "Rosa");
        // Another field keeps what it gets.
        user.Click(user.Control(Browser(), kSearch));
        // The search was clicked, so the text stays there and the name is not touched.
        EXPECT_EQ(read("Emre"), "Rosa");
        // As beside live video.
        user.Do([&] {
            Browser().ShowWindow(SW_HIDE);
            Form().SetFocus();
        });
        // The browser is hidden, and its name still changes with the reading.
        EXPECT_EQ(read("Jan"), "Jan");
    });
}

TEST_F(ClassPhotos, AClickInTheMidstOfAReadingWaitsForItsEnd) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Anna");
        user.Press(VK_RETURN);
        Press(user, kCaptureButton);
        const QWidget* const button = NativeWindow::WidgetOf(&user.Control(Browser(), "Modify..."));
        QWindow* const window = button->window()->windowHandle();
        const QPoint place = button->mapTo(button->window(), QPoint(9, 9));
        user.Do([&] {
            ReadBarcode("Ben Lange", 4, [&] {
                // The first letter alone must not have opened anything yet.
                EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
                for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
                    QMouseEvent click(type, place, window->mapToGlobal(place), Qt::LeftButton,
                                      type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, {});
                    // The click lies one millisecond after the first letter, while the second
                    // comes after four. So it falls into the reading.
                    click.setTimestamp(s_lastLetterTime + 1);
                    QCoreApplication::sendEvent(window, &click);
                }
            });
            // The reading is complete, but the step has not ended, so the dialog still isn't
            // there.
            EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
        });
        // The click is only postponed: the dialog opens after the reading, and the name has
        // arrived whole.
        user.Click(user.Control(user.WaitForWindow("Modify"), IDCANCEL));
        EXPECT_EQ(name.GetWindowText(), "Ben Lange");
    });
}

TEST_F(ClassPhotos, ANameIsReadWhileAnotherPictureIsRenamed) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Vito Sals");
        user.Press(VK_RETURN);
        Press(user, kCaptureButton);
        // Its name is selected. Nobody has clicked there.
        user.Click(user.Control(Browser(), "Properties..."));
        CWnd& info = user.WaitForWindow("Properties");
        const auto typeByHand = [&](const char* letters) {
            // Sixty milliseconds between the keys are a hand's pace, against the one of the
            // readings in this test.
            constexpr int pause = 60;
            for (; *letters; ++letters)
                user.Do([=] { QTest::keyClick(QGuiApplication::focusWindow(), *letters, {}, pause); });
            user.WaitUntilIdle();
        };
        typeByHand("Vito Sal");
        // The reading comes in the midst of typing in the other window. It goes to the name for
        // new pictures and leaves the begun text alone.
        user.Do([] { ReadBarcode("Wera Zogg", 1); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Wera Zogg");
        // The typing goes on where it stopped, so the renamed picture gets its whole name.
        typeByHand("is");
        user.Press(VK_RETURN);
        EXPECT_EQ(info.GetDlgItemText(kNameField), "Vito Salis");
        EXPECT_EQ(name.GetWindowText(), "Wera Zogg");
        Press(user, kCaptureButton);
        EXPECT_THAT(Listed(), testing::UnorderedElementsAre("Vito Salis", "Wera Zogg 001"));
        // His card has turned up.
        SelectName(user, "Wera Zogg");
        typeByHand("Jo");
        // Two letters were typed by hand when the card was read. The name that is read takes their
        // place and isn't put behind them.
        user.Do([] { ReadBarcode("Jonas Rey", 1); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Jonas Rey");
        // The end of a name that is typed may be as quick.
        SelectName(user, "Wera Zogg");
        typeByHand("Joha");
        // These two letters are quick, but they belong to what was typed just before. So they are
        // added: Joha and na give Johana.
        user.Do([] { ReadBarcode("na", 1); });
        user.WaitUntilIdle();
        EXPECT_EQ(name.GetWindowText(), "Johana");
    });
}

TEST_F(ClassPhotos, ANameArrivesRightAfterARefusedClickOnCapture) {
    PhotographClass([&](User& user) {
        SelectName(user, "Lea");
        user.Press(VK_RETURN);
        m_back->PressShutter();
        // The program is busy with the first shot, so the click on Capture that follows is
        // refused.
        user.WaitUntil(&CBusyLock::IsBusy);
        const QWidget* const capture = NativeWindow::WidgetOf(&user.Control(Form(), kCaptureButton));
        QWindow* const window = capture->window()->windowHandle();
        const QPoint place = capture->mapTo(capture->window(), QPoint(9, 9));
        user.Do([&] {
            Form().SetFocus();
            // Click, name and Return follow in one step, without time for the program to put the
            // keyboard elsewhere.
            QTest::mouseClick(window, Qt::LeftButton, {}, place);
            QTest::keyClicks(QApplication::focusWidget(), "Nino Orth");
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        });
        // One picture is listed at the end, the one from the camera; the refused click has taken
        // none.
        user.WaitUntil([] { return Listed().size() == 1 && !CBusyLock::IsBusy(); });
        user.WaitUntilIdle();
        EXPECT_EQ(user.Control(Browser(), kNameField).GetWindowText(), "Nino Orth");
    });
}

TEST_F(ClassPhotos, ANameGoesOnBesideAMessageThatReturnAloneCloses) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Anna");
        // Without a function for the answers, the boxes of this test stay open until the user
        // closes them.
        const MessageBoxAnswers none(nullptr);
        user.Do([] { ShowMessageBox("The capture failed."); });
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        user.Type("Paul Ott");
        user.Press(VK_RETURN);
        EXPECT_EQ(name.GetWindowText(), "Paul Ott");
        // The Return after the name ends the name, and the message has to stay for someone to
        // read.
        EXPECT_TRUE(GetWaitingMessageBox());
        user.WaitUntil([end = GetTickCount64() + 1100] { return GetTickCount64() > end; });
        // After the pause, Return stands alone and is meant for the message.
        user.Press(VK_RETURN);
        user.WaitUntil([] { return GetWaitingMessageBox() == nullptr; });

        user.Do([&] { user.Control(Form(), kRotateClockwise).SetFocus(); });
        user.Do([] { ShowMessageBox("The camera is no longer available!"); });
        user.WaitUntil([] { return GetWaitingMessageBox() != nullptr; });
        // This click chooses the name field, and it counts more than the window which comes to the
        // front afterwards.
        user.Click(user.Control(Browser(), kNameField));
        // As some desktops do.
        user.Do([] { GetWaitingMessageBox()->SetForegroundWindow(); });
        user.Type("Rosa");
        user.Press(VK_RETURN);
        EXPECT_EQ(name.GetWindowText(), "Rosa");
        ASSERT_TRUE(GetWaitingMessageBox());
        // The name's Return has not closed this message either, so it is closed by a click.
        user.Click(user.Control(*GetWaitingMessageBox(), IDOK));
    });
}

TEST_F(ClassPhotos, WhatIsTypedAfterAClickBesideADialogOfQtIsTheName) {
    PhotographClass([&](User& user) {
        CWnd& name = SelectName(user, "Anna");
        QDialog dialog;
        // Declared after the dialog, the field is destroyed before it, so its parent never deletes
        // it.
        QLineEdit file("slide.tif", &dialog);
        user.Do([&] {
            dialog.setModal(true);
            dialog.show();
            dialog.activateWindow();
        });
        user.WaitUntil([&] { return QApplication::focusWidget() == &file; });
        user.Do([&] {
            const CPoint place = name.GetWindowRect().CenterPoint();
            // A modal dialog keeps other windows from the mouse, so the click on the name field is
            // handed over with its place on the screen.
            EventTranslator::ClickBesideDialog({place.x, place.y});
        });
        for (const char* text : {"Rosa", "Ott"}) {
            // Qt still sends the keys to the dialog, as it is modal. They are passed on to the
            // name from there, Ctrl+A included.
            user.Do([&] { QTest::keyClick(dialog.windowHandle(), 'A', Qt::ControlModifier); });
            for (const char* letter = text; *letter; ++letter)
                user.Do([&] { QTest::keyClick(dialog.windowHandle(), *letter); });
            user.WaitUntil([end = GetTickCount64() + 1100] { return GetTickCount64() > end; });
            // Late, and still no answer to the dialog.
            user.Do([&] { QTest::keyClick(dialog.windowHandle(), Qt::Key_Return); });
            EXPECT_EQ(name.GetWindowText(), text);
        }
        EXPECT_TRUE(dialog.isVisible());
        // The dialog's own field has got none of the letters.
        EXPECT_EQ(file.text(), "slide.tif");
        user.Do([&] { dialog.close(); });
    });
}

TEST_F(ClassPhotos, ANameGoesOnBesideTwoMessages) {
    PhotographClass([&](User& user) {
        const CWnd& name = SelectName(user, "Anna");
        const MessageBoxAnswers none(nullptr);
        for (const char* text : {"The capture failed.", "The disk is full."}) {
            const CWnd* const former = GetWaitingMessageBox();
            user.Do([&] { ShowMessageBox(text); });
            // For the first message, the former box is null. For the second, the wait lasts until
            // another box is the one in front.
            user.WaitUntil([&] { return GetWaitingMessageBox() != former; });
        }
        for (const char* next : {"Paul", "Rosa"}) {
            user.Type(next);
            // This Return ends the name. The one after the pause closes a box, so each round does
            // away with one message.
            user.Press(VK_RETURN);
            EXPECT_EQ(name.GetWindowText(), next);
            user.WaitUntil([end = GetTickCount64() + 1100] { return GetTickCount64() > end; });
            const CWnd* const box = GetWaitingMessageBox();
            ASSERT_TRUE(box);
            user.Press(VK_RETURN);
            // When the box in front is closed, the one behind it, or none, is waiting.
            user.WaitUntil([&] { return GetWaitingMessageBox() != box; });
        }
        EXPECT_FALSE(GetWaitingMessageBox());
    });
}

// A window that was in front may have cost it.
TEST_F(ClassPhotos, TheNextNameTakesThePlaceOfTheLastOneWithoutASelection) {
    PhotographClass([&](User& user) {
        // The cast gives access to SetSel, which places the caret without a user's click or key.
        auto& name = dynamic_cast<CEdit&>(SelectName(user, "Otto"));
        const auto typeAfter = [&](const char* text, UINT key) {
            user.Press(VK_RETURN);
            // The caret goes behind the fourth letter and nothing is selected. Yet after Return,
            // the next text replaces the former name.
            user.Do([&] { name.SetSel(4, 4); });
            if (key) user.Press(key);
            user.Type(text);
            return name.GetWindowText();
        };
        EXPECT_EQ(typeAfter("Paula", 0), "Paula");
        // An arrow key shows that the user edits the text. In Paula it moves the caret from 4 to
        // 3, so the o comes between u and l.
        EXPECT_EQ(typeAfter("o", VK_LEFT), "Pauola");
        // Composed, or with a dead key.
        user.Press(VK_RETURN);
        user.Do([&] {
            name.SetSel(6, 6);
            QInputMethodEvent letter;
            // The letter arrives as a finished text of the input method, without a key press of
            // its own.
            letter.setCommitString(QStringLiteral("É"));
            QApplication::sendEvent(QApplication::focusWidget(), &letter);
        });
        user.Type("va");
        EXPECT_EQ(name.GetWindowText(), "Éva");
        user.Press(VK_RETURN);
        // The caret stands in the midst of the name, and the click after it starts another name
        // all the same.
        user.Do([&] { name.SetSel(2, 2); });
        user.Click(name);
        user.Type("Ida");
        EXPECT_EQ(name.GetWindowText(), "Ida");
        // With a progress window in front, the field loses the selection.
        user.DoubleClick(name);
        // The double click has begun a new name. Losing its selection afterwards doesn't change
        // that.
        user.Do([&] { name.SetSel(3, 3); });
        user.Type("Leo");
        EXPECT_EQ(name.GetWindowText(), "Leo");
    });
}

TEST_F(ClassPhotos, AShotGetsTheNameAndTheFolderOfTheMomentInWhichItWasTaken) {
    PhotographClass([&](User& user) {
        user.Click(user.Control(Browser(), kNameField));
        user.Press('A', User::kControl);
        // The name has no Return yet, so the shots also have to count it as it stands in the
        // field.
        user.Type("Anna");
        m_back->PressShutter();
        m_back->PressShutter();
        // A slow machine may have fetched the first one by then.
        user.WaitUntil([] {
            // An image that waits in the back shows that the program knows of the shot. Otherwise
            // the list shows that it has already arrived.
            return Flow().GetCamera()->GetBackStatus() == BackStatus::kImageWaiting || !Listed().empty();
        });
        user.Press('A', User::kControl);
        user.Type("Ben");
        // The folder changes together with the name while the second picture may still be in the
        // back.
        user.Do([&] { Browser().GetIconViewer()->GoToLocation(MakeFileSpec(MakeFolder("next", {}))); });
        user.WaitUntil([&] {
            return std::filesystem::exists(HostInHome("class/Anna 002.qvx")) && !CBusyLock::IsBusy();
        });
        // Both pictures have the former name and lie in the former folder, and the new folder
        // stays empty.
        EXPECT_TRUE(std::filesystem::exists(HostInHome("class/Anna 001.qvx")));
        EXPECT_TRUE(std::filesystem::is_empty(HostInHome("next")));
    });
}

TEST_F(ClassPhotos, AFolderChosenDuringAShotGetsThoseThatAreTakenSince) {
    PhotographClass([&](User& user) {
        ChooseFolder(user, MakeFolder("next", {}));
        // The folder becomes the first favourite, which Ctrl+Alt+1 reaches further down.
        user.Select(user.Control(Browser(), Viewer::kLocationCombo), "Add to Favorites");
        ChooseFolder(user, InHome("class") + "\\");
        CIconViewer& viewer = *Browser().GetIconViewer();
        user.Click(viewer);
        m_back->PressShutter();
        user.WaitUntil([&] { return viewer.IsInShot(); });
        // The key is sent straight to the widget, as the shot is still going on.
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_1, Qt::ControlModifier | Qt::AltModifier);
        // The choice is noted as the next location while the list still shows the present one. The
        // shots below are released after that moment.
        user.WaitUntil([&] { return !viewer.GetNextLocation().IsEqual(viewer.GetLocation()); });
        m_back->PressShutter();
        m_back->PressShutter();
        // The list shows the new folder by now, so it has the two later shots and not the first.
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        // Here the second picture is in the new folder, and the former folder has just the first
        // one.
        EXPECT_TRUE(std::filesystem::exists(HostInHome("next/Image 002.qvx")));
        EXPECT_TRUE(std::filesystem::exists(HostInHome("class/Image 001.qvx")));
        EXPECT_FALSE(std::filesystem::exists(HostInHome("class/Image 002.qvx")));
    });
}

TEST_F(ClassPhotos, AShotRightAfterTheNextNameHasThatOne) {
    PhotographClass([&](User& user) {
        user.Click(user.Control(Browser(), kNameField));
        user.Press('A', User::kControl);
        user.Type("Anna");
        m_back->PressShutter();
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        user.Press('A', User::kControl);
        user.Type("Ben");
        user.WaitUntil([&] {
            const bool isFetched = !Listed().empty() && !CBusyLock::IsBusy();
            // The shutter is released from within the wait, at the first moment when the last
            // picture is in and the program is free. That leaves the program the least time to
            // take over the new name.
            if (isFetched) m_back->PressShutter();
            return isFetched;
        });
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        EXPECT_THAT(Listed(), ElementsAre("Anna 001", "Ben 001"));
    });
}

// It is asked between the blocks of the picture that it hands over.
TEST_F(ClassPhotos, AnOldBacksShotDuringATransferHasTheNameThatWasJustTyped) {
    CSimulatedOldBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedOldBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        // Run is used directly, because PhotographClass waits for the Import window.
        PrepareBack(user, true);
        OpenBrowser(user);
        ChooseFolder(user, MakeFolder("class", {}));
        user.Click(user.Control(Browser(), kNameField));
        user.Press('A', User::kControl);
        user.Type("Anna");
        back->PressShutter();
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        user.Press('A', User::kControl);
        user.Type("Ben");
        // Return ends the second name while the first picture is still on its way, and so before
        // the second shot.
        user.Press(VK_RETURN);
        back->PressShutter();
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        EXPECT_THAT(Listed(), ElementsAre("Anna 001", "Ben 001"));
    });
}

// It ends each name with Return, and may be quicker than the last child's picture.
TEST_F(ClassPhotos, ABarcodeReaderGivesOneNameAfterTheOther) {
    PhotographClass([&](User& user) {
        // The cast gives access to the selection, which shows whether Return has been dealt with.
        const auto& field = dynamic_cast<const CEdit&>(SelectName(user, "3a Amelie"));
        user.Press(VK_RETURN);
        // Return selects the name, after which nobody releases at once.
        const auto isFinished = [&] {
            int start = 0;
            int end = 0;
            field.GetSel(start, end);
            // An empty field would have a selection as long as its text, too, so the selection
            // must also have a length.
            return end > start && end - start == field.GetWindowText().GetLength();
        };
        // The shutter comes before the name in each round, so a shot gets the name of the round
        // before. The last name read here has no shot.
        for (const char* name : {"3a Jonas", "3a Emre", "3b Jonas"}) {
            m_back->PressShutter();
            user.WaitUntil(&CBusyLock::IsBusy);
            user.Type(name);
            user.Press(VK_RETURN);
            user.WaitUntil(isFinished);
        }
        user.WaitUntil([] { return Listed().size() == 3 && !CBusyLock::IsBusy(); });
        // This name replaces one that wasn't used, which therefore doesn't appear among the
        // pictures.
        user.Type("3b Lea");
        user.Press(VK_RETURN);
        m_back->PressShutter();
        user.WaitUntil([] { return Listed().size() == 4 && !CBusyLock::IsBusy(); });
        // Two of one second stand in the order of their names.
        EXPECT_THAT(Listed(), testing::UnorderedElementsAre("3a Amelie 001", "3a Jonas 001", "3a Emre 001",
                                                            "3b Lea 001"));
    });
}

// The back holds them while the first ones are fetched.
TEST_F(ClassPhotos, AShotOfASeriesHasItsNameThoughTheNextOneIsTypedBeforeItIsFetched) {
    PhotographClass([&](User& user) {
        user.Click(user.Control(Browser(), kNameField));
        user.Press('A', User::kControl);
        user.Type("Karin");
        for (std::size_t shots = 1; shots <= 3; ++shots) {
            m_back->PressShutter();
            // One picture fewer is listed than was taken, and the program is busy: the last one is
            // being fetched at this moment.
            user.WaitUntil([&] { return Listed().size() + 1 == shots && CBusyLock::IsBusy(); });
        }
        // The fourth shot comes while the third is being fetched, so it waits in the back when the
        // next name is typed.
        m_back->PressShutter();
        user.Press('A', User::kControl);
        user.Type("Lutz");
        // Then nobody is typing any more.
        user.Press(VK_RETURN);
        user.WaitUntil([] { return Listed().size() == 4 && !CBusyLock::IsBusy(); });
        // This shot is released after the name was finished, so it is the first with the new one.
        m_back->PressShutter();
        user.WaitUntil([] { return Listed().size() == 5 && !CBusyLock::IsBusy(); });
        EXPECT_THAT(Listed(), ElementsAre("Karin 001", "Karin 002", "Karin 003", "Karin 004", "Lutz 001"));
    });
}

// A pasted name is whole at once. The back hasn't told of the shot by then.
TEST_F(ClassPhotos, AShotBeforeAPastedNameHasTheFormerOneThoughTheLastIsStillFetched) {
    PhotographClass([&](User& user) {
        CWnd& name = SelectName(user, "Karin");
        // Two shots are taken in a round, so the number rises by two: the lists have 2, 4 and 6
        // pictures.
        for (std::size_t shots = 1; shots <= 5; shots += 2) {
            m_back->PressShutter();
            user.WaitUntil(&CBusyLock::IsBusy);
            m_back->SetAnswerFilter(
                [](auto&&...) { std::this_thread::sleep_for(std::chrono::milliseconds(200)); });
            m_back->PressShutter();
            // Set as a whole, the text has no keys whose times could tell when the name was begun.
            user.Do([&] { name.SetWindowText("Lutz"); });
            m_back->SetAnswerFilter({});
            user.WaitUntil([&] { return Listed().size() == shots + 1 && !CBusyLock::IsBusy(); });
            // The former name returns for the next round, so six pictures in a row have it.
            user.Do([&] { name.SetWindowText("Karin"); });
        }
        EXPECT_THAT(Listed(), ElementsAre("Karin 001", "Karin 002", "Karin 003", "Karin 004", "Karin 005",
                                          "Karin 006"));
    });
}

TEST_F(ClassPhotos, AShotAfterTheNextNameHasThatOneThoughTheLastIsStillFetched) {
    PhotographClass([&](User& user) {
        CWnd& name = SelectName(user, "Karin");
        m_back->PressShutter();
        user.WaitUntil(&CBusyLock::IsBusy);
        // This second shot waits in the back while the first is fetched, and both were taken
        // before the new name.
        m_back->PressShutter();
        // So the fetch can't end before the name.
        m_back->SetAnswerFilter(
            [](auto&&...) { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
        user.Type("Lutz");
        user.Press(VK_RETURN);
        user.WaitUntil([&] { return name.GetWindowText() == "Lutz"; });
        // Makes sure that the case is really the one meant: the first picture is still on its way
        // when the new name is complete.
        EXPECT_TRUE(CBusyLock::IsBusy() && Listed().empty());
        m_back->SetAnswerFilter({});
        // The third shot comes in the same transfer's time but after the name, so it alone gets
        // the new one.
        m_back->PressShutter();
        user.WaitUntil([] { return Listed().size() == 3 && !CBusyLock::IsBusy(); });
        EXPECT_THAT(Listed(), ElementsAre("Karin 001", "Karin 002", "Lutz 001"));
    });
}

TEST_F(ClassPhotos, AShotAfterTheNextNameHasThatOneThoughACaptureIsStillTaken) {
    PhotographClass([&](User& user) {
        CWnd& name = SelectName(user, "Karin");
        // As from a client: the keyboard stays where it is.
        Form().PostMessage(WM_COMMAND, kCaptureButton);
        user.WaitUntil(&CBusyLock::IsBusy);
        // So the capture can't end before the shot.
        m_back->SetAnswerFilter(
            [](auto&&...) { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
        user.Type("Lutz");
        user.Press(VK_RETURN);
        user.WaitUntil([&] { return name.GetWindowText() == "Lutz"; });
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
        // Half a second lies between the name and the shot, so their order is clear.
        user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
        EXPECT_TRUE(CBusyLock::IsBusy() && Listed().empty());
        // The shutter is released while the answers are still slow, and therefore before the
        // capture can have ended.
        m_back->PressShutter();
        m_back->SetAnswerFilter({});
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        EXPECT_THAT(Listed(), ElementsAre("Karin 001", "Lutz 001"));
    });
}

// Somebody types it while the last child is still being photographed.
TEST_F(ClassPhotos, AShotInTheMidstOfTheNextNameHasTheFormerOne) {
    PhotographClass([&](User& user) {
        const auto hasStatus = [](BackStatus wanted) {
            // Polls the back and passes the status on by hand, so the program learns of a shot at
            // a moment that the test knows.
            const BackStatus status = Form().PollDeviceStatus();
            Form().HandleDeviceStatus(status);
            return status == wanted;
        };
        CWnd& name = user.Control(Browser(), kNameField);
        std::size_t shots = 0;
        // The next name may also begin with the former one, have a slip, or lack its first letter.
        constexpr char home = '<';
        // A shot falls between begun and rest, and another follows at the end. The first gets the
        // former name and the second the complete one.
        for (const auto& [former, begun, rest] : {std::tuple("Anna", "Bene", "dikt"),
                                                  {"Tim", "Timo", "thea"},
                                                  {"Ida", "Karï", "\bin"},
                                                  {"Ada", "lse", "<E"}}) {
            user.Enter(name, former);
            user.WaitUntil([&] { return hasStatus(BackStatus::kReady) && !IsUserInAMove(1500); });
            user.Click(name);
            user.Press('A', User::kControl);
            user.Type(begun);
            // Nothing has ended the typing yet. The begun text may be half a name, so it must not
            // be used for this picture.
            m_back->PressShutter();
            // It is noticed, but not fetched yet.
            user.WaitUntil([&] { return hasStatus(BackStatus::kImageWaiting); });
            for (const char key : std::string(rest)) {
                if (key == '\b' || key == home) {
                    // Backspace takes the wrong letter, so Kar and in give Karin. Home goes to the
                    // front, so E before lse gives Else.
                    user.Press(key == home ? VK_HOME : VK_BACK);
                    // The program hears of the waiting picture in the midst of the correction as
                    // well, and still has to leave it there.
                    hasStatus(BackStatus::kImageWaiting);
                } else {
                    user.Type(std::string(1, key));
                }
            }
            ++shots;
            // As soon as the typing is over, the waiting picture is fetched without another
            // command.
            user.WaitUntil([&] { return Listed().size() == shots && !CBusyLock::IsBusy(); });
            m_back->PressShutter();
            ++shots;
            user.WaitUntil([&] { return Listed().size() == shots && !CBusyLock::IsBusy(); });
        }
        EXPECT_THAT(Listed(), ElementsAre("Anna 001", "Benedikt 001", "Tim 001", "Timothea 001", "Ida 001",
                                          "Karin 001", "Ada 001", "Else 001"));
    });
}

// The photographer stays in the field all day.
TEST_F(ClassPhotos, ANameThatIsGivenUpGivesWayToTheLastThatCounted) {
    PhotographClass([&](User& user) {
        // The field is clicked once. The later names are typed into it without a new click.
        CWnd& name = user.Control(Browser(), kNameField);
        user.Click(name);
        std::size_t shots = 0;
        const auto waitForShot = [&] {
            ++shots;
            user.WaitUntil([&] { return Listed().size() == shots && !CBusyLock::IsBusy(); });
        };
        const auto type = [&](const char* text) {
            user.Press('A', User::kControl);
            user.Type(text);
        };
        for (const char* article : {"7001", "7002"}) {
            type(article);
            m_back->PressShutter();
            waitForShot();
        }
        // A shot falls into half a number, which is then given up. The picture gets the last name
        // that had counted and is its second one.
        type("70");
        m_back->PressShutter();
        user.Press(VK_ESCAPE);
        EXPECT_EQ(name.GetWindowText(), "7002");
        waitForShot();

        // Who has emptied the field, and looks for the number, has given it no name.
        user.Press('A', User::kControl);
        user.Press(VK_BACK);
        // The field stays empty for a while, which doesn't make the empty text a name to return
        // to.
        user.WaitUntil([] { return !IsUserInAMove(2000); });
        user.Type("8");
        user.Press(VK_ESCAPE);
        EXPECT_EQ(name.GetWindowText(), "7002");
        // A text that has stood there for a while is given up too, and doesn't come back.
        type("71");
        user.WaitUntil([] { return !IsUserInAMove(2000); });
        user.Press(VK_ESCAPE);
        EXPECT_EQ(name.GetWindowText(), "7002");
        user.Press(VK_ESCAPE);
        // With nothing more to give up, the next Escape closes the window, and the given up text
        // isn't taken as the name then.
        EXPECT_FALSE(Browser().IsWindowVisible());
        EXPECT_EQ(name.GetWindowText(), "7002");
        EXPECT_THAT(Listed(), ElementsAre("7001 001", "7002 001", "7002 002"));
    });
}

// It has room for one picture only, so its shots can't wait for the end of the name.
TEST_F(ClassPhotos, AShotOfTheEditionBackHasNoHalfName) {
    CSimulatedEditionBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    PhotographClass([&](User& user) {
        CWnd& name = user.Control(Browser(), kNameField);
        for (const auto& [former, begun, rest, whole] :
             {std::tuple("Anna", "Bene", "dikt", "Benedikt"), {"Zoe", "Ottxx", "\b\bo", "Otto"}}) {
            user.Enter(name, former);
            user.WaitUntil([&] {
                // The back is polled by hand in this wait, so its state is known to the program
                // before the typing begins.
                Form().HandleDeviceStatus(Form().PollDeviceStatus());
                return !IsUserInAMove(1500);
            });
            user.Click(name);
            user.Press('A', User::kControl);
            user.Type(begun);
            const std::size_t shots = Listed().size();
            // Sends one key and leaves the next to a timer, so that the keys arrive one by one
            // while the program serves events. It refers to itself, so it has to live until the
            // last key.
            const std::function<void(const char*)> typeOn = [&](const char* keys) {
                // Letters are counted from a: d is three further, which gives Key_D. A \b stands
                // for Backspace.
                const int key = *keys == '\b' ? int(Qt::Key_Backspace) : *keys - 'a' + Qt::Key_A;
                if (*keys) QTest::keyClick(QApplication::focusWidget(), Qt::Key(key));
                if (*keys) QTimer::singleShot(0, [&typeOn, keys] { typeOn(keys + 1); });
            };
            user.Do([&] {
                back->PressShutter();
                QTimer::singleShot(0, [&, rest = rest] { typeOn(rest); });
                // Polls until the picture is listed. The rest of the name can arrive meanwhile
                // through the timers, during the transfer.
                while (Listed().size() == shots)
                    Form().HandleDeviceStatus(Form().PollDeviceStatus());
            });
            user.WaitUntilIdle();
            // The letters that came in the transfer are in the field, with the two wrong ones
            // taken back in the second round.
            EXPECT_EQ(name.GetWindowText(), whole);
        }
        // Neither picture has a part of the new name; both have the one before it.
        EXPECT_THAT(Listed(), ElementsAre("Anna 001", "Zoe 001"));
    });
}

// The photographer goes on beside a run over many pictures, one shot for each.
class ProgressBesideShots : public CProgress {
public:
    explicit ProgressBesideShots(CSimulatedBack& back) : m_back(back) {}
    // The run sets a title for each picture that it takes up, so this releases one shot per
    // picture.
    void SetTitle(const char*) override { m_back.PressShutter(); }

private:
    CSimulatedBack& m_back;
};

TEST_F(ClassPhotos, ShotsBesideAModifyRunAreFetchedAndDoNotChangeWhatItGives) {
    CSimulatedEditionBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    PhotographClass([&](User& user) {
        MakeFolder("class", {"a", "b", "c", "d"});
        // The files are written into a folder that is already open, so the list has to find them
        // first.
        user.WaitUntil([] { return Listed().size() == 4; });
        user.Do([this] { Form().ShowImage(MakeFileSpec(InHome("class/d.qvx"))); });
        WaitForPicture(user);
        CThumbnailHandler& browser = *Form().GetThumbnailHandler();
        user.Do([&] {
            GetImageCorrection()->SetContrast(23);
            // The job's pictures are fixed by the selection here. The shots that come in between
            // are not to join it.
            browser.SetSelected(CThumbnailHandler::kAllImages, true);
            CThumbnailJobOptions& options = browser.GetJobOptions();
            options.m_JobScope = JobScope::kSelected;
            options.m_bApplySetting = true;
            // The other parts of the job are off, so a changed contrast comes from the applied
            // setting alone.
            options.m_bRename = options.m_bApplyIPTC = options.m_bNeutralise = false;
            options.m_Processing = JobProcessing::kNone;
            ProgressBesideShots progress(*back);
            EXPECT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);
        });
        // Four pictures gave four shots, so the list has eight.
        user.WaitUntil([] { return Listed().size() == 8 && !CBusyLock::IsBusy(); });
        WaitForPicture(user);
        std::vector<CFileSpec> files;
        for (const char* name : {"a", "b", "c", "d"})
            files.push_back(MakeFileSpec(InHome("class/") + name + ".qvx"));
        user.Do([&] {
            // Taking the processing back is a run over the same four files, with four more shots
            // beside it.
            ProgressBesideShots progress(*back);
            EXPECT_TRUE(browser.UnprocessFiles(files, &progress));
        });
        user.WaitUntil([] { return Listed().size() == 12 && !CBusyLock::IsBusy(); });
        WaitForPicture(user);
        for (const CFileSpec& file : files)
            EXPECT_EQ(CRawImageFile(file).GetCurrentSetting()->GetCorrection()->GetContrast(), 23);
    });
}

TEST_F(ClassPhotos, AShotEndsTheCropThatIsBeingDrawnAndIsThere) {
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        shoot();
        QWindow* const window = GetWindowOfView();
        user.Do([&] { QTest::mousePress(window, Qt::LeftButton, {}, GetPlace(2)); });
        // The press and the first move are separate steps, so that a crop is begun before the shot
        // comes.
        user.Do([&] { QTest::mouseMove(window, GetPlace(3)); });
        user.WaitUntil([] { return GetImageDescription()->HasCrop(); });
        shoot();
        // The mouse goes on as if nothing had happened. The button is still held, but the drag
        // ended with the shot, so the new picture gets no crop.
        user.Do([&] { QTest::mouseMove(window, GetPlace(4)); });
        user.Do([&] { QTest::mouseRelease(window, Qt::LeftButton, {}, GetPlace(4)); });
        EXPECT_FALSE(View().HasCrop());
        // The begun crop isn't left on the first picture either.
        user.Do([this] { Form().ShowImage(MakeFileSpec(InHome("class/Image 001.qvx"))); });
        WaitForPicture(user);
        EXPECT_FALSE(View().HasCrop());
    });
}

TEST_F(ClassPhotos, ACropIsDrawnToItsEndWhileThreeShotsWaitInTheBack) {
    PhotographClass([&](User& user) {
        Press(user, kCaptureButton);
        const CFileSpec first = Flow().GetCurrentImageSpec();
        QWindow* const window = GetWindowOfView();
        user.Do([&] { QTest::mousePress(window, Qt::LeftButton, {}, GetPlace(2)); });
        user.Do([&] { QTest::mouseMove(window, GetPlace(3)); });
        // This back has room for the three pictures, so they need not be fetched until the drag is
        // over.
        for (int shot = 0; shot < 3; ++shot)
            m_back->PressShutter();
        // For two and a half seconds, the mouse stands still with its button held, and the shots
        // must still wait.
        user.WaitUntil([end = GetTickCount64() + 2500] { return GetTickCount64() > end; });
        user.Do([&] { QTest::mouseMove(window, GetPlace(6)); });
        user.Do([&] { QTest::mouseRelease(window, Qt::LeftButton, {}, GetPlace(6)); });
        user.WaitUntil([] { return Listed().size() == 4 && !CBusyLock::IsBusy(); });
        // The shots have taken the screen after the drag, so the cropped picture is fetched back.
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        // From part 2 to part 6 of 8 is half the view's height: about 300 of 600, give or take 40
        // pixels.
        EXPECT_NEAR(View().GetCropTracker()->GetRect().Height(), View().GetWindowRect().Height() / 2, 40);
    });
}

TEST_F(ClassPhotos, AShotEndsThePullOfASlider) {
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        constexpr UINT brightness = 1017;
        shoot();
        user.Choose("Window > Gradations");
        const CPoint handle =
            user.Control(user.WaitForWindow("Gradations"), brightness).GetWindowRect().CenterPoint();
        QWindow* const window = QApplication::widgetAt(handle.x, handle.y)->window()->windowHandle();
        const auto getPlace = [&](int way) {
            // The way is counted in pixels to the right of the slider's middle, where the pull
            // begins.
            return window->mapFromGlobal(QPoint(handle.x + way, handle.y));
        };
        user.Do([&] { QTest::mousePress(window, Qt::LeftButton, {}, getPlace(0)); });
        user.Do([&] { QTest::mouseMove(window, getPlace(20)); });
        user.WaitUntil([] { return GetImageCorrection()->GetBrightness() > 0; });
        // Noted before the shot, with the slider 20 pixels from its start.
        const int reached = GetImageCorrection()->GetBrightness();
        shoot();
        user.Do([&] { QTest::mouseMove(window, getPlace(50)); });
        user.Do([&] { QTest::mouseRelease(window, Qt::LeftButton, {}, getPlace(50)); });
        // The new picture has the brightness reached before the shot. The further way to 50 pixels
        // adds nothing.
        EXPECT_EQ(GetImageCorrection()->GetBrightness(), reached);
    });
}

TEST_F(ClassPhotos, AShotLeavesSeveralPicturesSelectedBesideTheMainWindow) {
    PhotographClass([&](User& user) {
        for (int shot = 0; shot < 3; ++shot)
            Press(user, kCaptureButton);
        ClickIcon(user, 0);
        ClickIcon(user, 1, User::kControl);
        // This click takes the user to the main window, so the browser's clicks no longer protect
        // the selection by being recent.
        Press(user, FormItem::kZoomIn);
        Press(user, kCaptureButton);
        EXPECT_TRUE(Browser().GetIconViewer()->IsIconSelected(0));
        EXPECT_TRUE(Browser().GetIconViewer()->IsIconSelected(1));
        // Two remain, so the new picture hasn't joined them.
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 2);
    });
}

TEST_F(ClassPhotos, AShotThatComesBeforeAnOlderPictureIsDeletedStaysOnTheScreen) {
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        for (int shot = 0; shot < 3; ++shot)
            shoot();
        const CFileSpec older = MakeFileSpec(InHome("class/Image 001.qvx"));
        // The older picture is on the screen when the deletion is asked about, and the shot then
        // takes its place.
        user.Do([&] { Form().ShowImage(older); });
        WaitForPicture(user);
        user.Choose("File > Delete");
        CWnd& question = user.WaitForWindow("Recycle");
        shoot();
        // The answer is still for the older picture, whose file goes. What is shown is the fourth
        // shot, which must stay.
        user.Click(user.Control(question, IDOK));
        user.WaitUntil([&] { return !FileOrFolderExists(older.GetFullPath()) && !CBusyLock::IsBusy(); });
        user.WaitUntilIdle();
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "Image 004.qvx");
    });
}

// Its commands would be for the new picture.
TEST_F(ClassPhotos, AShotClosesAnOpenMenu) {
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        user.Do([] {
            auto* menu = new QMenu;
            // The menu has no owner that would delete it, so it does so itself when the shot
            // closes it.
            menu->setAttribute(Qt::WA_DeleteOnClose);
            menu->addAction("Delete...");
            menu->popup({});
        });
        ASSERT_TRUE(IsPopupOpen());
        shoot();
        EXPECT_FALSE(IsPopupOpen());
    });
}

TEST_F(ClassPhotos, ASizeThatIsTypedOverAShotCountsWhenItIsWhole) {
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        shoot();
        CWnd& width = user.Control(Form(), FormItem::kWidth);
        user.Click(width);
        user.Press('A', User::kControl);
        user.Type("1");
        // The digit is typed but not ended when the new picture arrives. It is neither applied to
        // the old picture nor lost.
        shoot();
        user.Type("5.25");
        user.Press(VK_TAB);
        WaitForPicture(user);
        // The digit from before the shot and the rest from after it make one number for the new
        // picture.
        EXPECT_EQ(width.GetWindowText(), "15.25");
        const float zoom = GetImageDescription()->GetZoom();

        user.Click(width);
        user.Press('A', User::kControl);
        // Twice the width from before, so twice the zoom is expected further down.
        user.Type("30.5");
        // After a pause, the number counts as whole, though no Tab has ended it. So it is applied
        // before the next shot.
        user.WaitUntil([] { return !IsUserInAMove(700); });
        shoot();
        const auto getZoom = [this](const char* file) {
            return CRawImageFile(InFolder(file)).GetCurrentSetting()->GetDescription()->GetZoom();
        };
        // The first picture has kept its zoom and got nothing from the lone digit.
        EXPECT_EQ(getZoom("Image 001.qvx"), 100);
        EXPECT_NEAR(getZoom("Image 002.qvx"), 2 * zoom, 0.01);
        // The third picture takes the size over from the second.
        EXPECT_NEAR(GetImageDescription()->GetZoom(), 2 * zoom, 0.01);

        user.Click(width);
        user.Press('A', User::kControl);
        user.Type("12");
        // Opening another window ends the number too, and it must outlive the update after OK.
        user.Choose("Setup");
        user.Click(user.Control(user.WaitForWindow("Setup"), IDOK));
        WaitForPicture(user);
        EXPECT_EQ(width.GetWindowText(), "12.00");
    });
}

TEST_F(ClassPhotos, ANumberOfAToolWindowThatIsTypedOverAShotCountsWhenItIsWhole) {
    struct Field {
        const char* window;
        UINT id;
        // Reads the value from a correction, so the same steps serve the shown picture and the
        // stored one.
        std::function<int(const CImageCorrection&)> read;
    };
    const Field fields[] = {{"Color Correction", 1059, &CImageCorrection::GetSaturation},
                            {"Gradations", 1005, &CImageCorrection::GetContrast},
                            {"Texture", 1063, &CImageCorrection::GetUSMAmount}};
    PhotographWithSmallMemory([&](User& user, const auto& shoot) {
        shoot();
        for (const Field& field : fields) {
            SCOPED_TRACE(field.window);
            user.Choose(field.window);
            CWnd& edit = user.Control(user.WaitForWindow(field.window), field.id);
            // A known value goes first, so that the begun digit can be told from what was there
            // before.
            user.Enter(edit, "17");
            user.Click(edit);
            user.Press('A', User::kControl);
            user.Type("4");
            // Noted before the shot, since the new picture is the current one afterwards.
            const CFileSpec former = Flow().GetCurrentImageSpec();
            shoot();
            // The former picture was stored with 17 and not with the 4 of a half number.
            EXPECT_EQ(field.read(*CRawImageFile(former).GetCurrentSetting()->GetCorrection()), 17);
            user.Type("1");
            // The digits 4 and 1 from both sides of the shot give 41, which counts for the new
            // picture without a Tab.
            EXPECT_EQ(field.read(*GetImageCorrection()), 41);
            user.Press(VK_TAB);
            EXPECT_EQ(edit.GetWindowText(), "41");
        }
    });
}

TEST_F(ClassPhotos, ASearchIsTypedOverAShot) {
    PhotographClass([&](User& user) {
        CWnd& search = user.Control(Browser(), kSearch);
        user.Click(search);
        // The click is old by the time of the shot, so nothing but the typing itself keeps the
        // keyboard here.
        user.WaitUntil([] { return !IsUserInAMove(1500); });
        m_back->PressShutter();
        user.WaitUntil([] { return CBusyLock::IsBusy(); });
        user.Type("Ben");
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        user.WaitUntilIdle();
        // The letters have arrived in order in the search and not in the name for new pictures.
        EXPECT_EQ(search.GetWindowText(), "Ben");
    });
}

TEST_F(ClassPhotos, ASearchThatHidesTheNewShotLeavesNoOlderOneSelected) {
    PhotographClass([&](User& user) {
        user.Enter(user.Control(Browser(), kNameField), "Anna");
        const auto shoot = [&](const char* file) {
            m_back->PressShutter();
            // The file is awaited and not a number of icons, because the search can hide the new
            // picture.
            user.WaitUntil([&] { return std::filesystem::exists(HostInHome(file)) && !CBusyLock::IsBusy(); });
            WaitForList(user);
        };
        shoot("class/Anna 001.qvx");
        user.Enter(user.Control(Browser(), kNameField), "Ben");
        user.Enter(user.Control(Browser(), kSearch), "Anna");
        ClickIcon(user, 0);
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 1);
        // With the click expired, the new picture would take the selection. It is hidden by the
        // search, and so nothing stays selected, least of all the older one.
        ForgetClick(user);
        shoot("class/Ben 001.qvx");
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 0);
    });
}

TEST_F(ClassPhotos, TheBackIsNotFilledWhileSomebodyTypesOn) {
    PhotographClass([&](User& user) {
        // Typing in the search is as good as any other: it delays the fetching, but must not stop
        // it for good.
        user.Click(user.Control(Browser(), kSearch));
        // Counts the files in the folder, since the search hides what is listed.
        const auto countFetched = [&] {
            const std::filesystem::directory_iterator files(HostInHome("class"));
            return std::distance(begin(files), end(files));
        };
        constexpr int waiting = 2;
        for (int shots = 1; shots <= 6; ++shots) {
            user.Type("x");
            m_back->PressShutter();
            // Types without a pause until at most two pictures wait in the back. After the fourth
            // shot, at least two must have come. The limit on the keys ends the test when none
            // comes.
            for (int key = 0; key < 5000 && countFetched() + waiting < shots; ++key)
                user.Type("x");
            ASSERT_GE(countFetched() + waiting, shots);
        }
    });
}

TEST_F(ClassPhotos, AShotThatCouldNotBeFetchedAtOnceKeepsItsName) {
    PhotographClass([&](User& user) {
        user.Enter(user.Control(Browser(), kNameField), "Anna");
        int told = 0;
        // Counts the messages and answers them with OK, so that the failed attempts don't stop the
        // journey.
        const MessageBoxAnswers answers([&](const MessageBoxRequest&) { return ++told, IDOK; });
        ShootInVain(user, told);
        // The program may just try it again.
        user.Do([] { Browser().SetDlgItemText(kNameField, "Ben"); });
        m_back->ClearFaults();
        // A back that didn't answer can't tell what was taken before the name was changed.
        user.WaitUntil([end = GetTickCount64() + 1500] { return GetTickCount64() > end; });
        // The pause before this shot makes it clear that it comes after the new name.
        m_back->PressShutter();
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        // The first picture arrives late, but with its old name, and the second has the new one.
        EXPECT_THAT(Listed(), ElementsAre("Anna 001", "Ben 001"));
    });
}

// A shot at the camera asks nothing when it takes the picture's place.
TEST_F(ClassPhotos, NoPictureIsSavedUnaskedWithoutChangesThatItsFileDidNotTake) {
    PhotographClass([&](User& user) {
        // Else it would get them after a while.
        SetFileReadOnly(ChangePictureWithoutFile(user).GetFullPath(), true);
        user.WaitUntil([] { return Listed().size() == 2; });
        // The click makes the browser the window that the next keys go to. The batch then takes
        // both pictures, one of which has changes that its file lacks.
        ClickIcon(user, 0);
        user.Press('A', User::kControl);
        user.Click(user.Control(Browser(), "Save..."));
        // With No, the batch doesn't save the picture without its changes. The question comes
        // after the click on save, so the answer is prepared here.
        user.ExpectBox("Do you want to go on without them?", IDNO);
        constexpr UINT save = 1258;
        user.Click(user.Control(user.WaitForWindow("Batch save"), save));
        user.WaitUntilIdle();
        // At the end.
        user.ExpectBox("Do you want to discard them?", IDYES);
    });
}

TEST_F(ClassPhotos, APictureWhoseDiskHasComeBackIsShownWithItsChanges) {
    PhotographClass([&](User& user) {
        const CFileSpec picture = ChangePictureWithoutFile(user);
        // The changes were set aside when the file couldn't be written. Showing the picture now
        // brings them back.
        user.Do([&] { Form().ShowImage(picture); });
        WaitForPicture(user);
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
        // They are in the file as well, so it was written when it was back.
        EXPECT_EQ(CRawImageFile(picture).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);
    });
}

TEST_F(ClassPhotos, ANewDefaultSettingLeavesTheLookThatWasThereBeforeASetup) {
    PhotographClass([&](User& user) {
        Press(user, kCaptureButton);
        const CFileSpec file = Flow().GetCurrentImageSpec();
        user.Do([] { GetImageCorrection()->SetContrast(31), View().UpdatePreview(); });
        WaitForPicture(user);
        // Choosing a setup changes the look, and the contrast of 31 from before must not be lost
        // by what follows.
        user.Select(user.Control(Form(), FormItem::kSetupCombo), "Standard Camera");
        user.Do([&] {
            GetImageCorrection()->SetBrightness(12);
            CThumbnailJobOptions options;
            options.m_JobScope = JobScope::kAll;
            options.m_bNeutralise = false;
            options.m_bApplySetting = true;
            options.m_SettingMode = JobSettingMode::kUpdateDefault;
            options.m_pSettingSource =
                std::make_unique<CImageSetting>(*CRawImageFile(file).GetCurrentSetting());
            options.m_pSettingSource->GetCorrection()->SetContrast(17);
            Form().GetThumbnailHandler()->RunModifyJob(options, nullptr, true);
        });
        user.WaitUntilIdle();
        CRawImageFile stored(file);
        std::vector<int> contrasts;
        for (std::int32_t index = 0; index < stored.GetSettingCount(); ++index)
            contrasts.push_back(stored.GetSetting(index)->GetCorrection()->GetContrast());
        // The former look with 31 is still in the file's list beside the new one with 17. Other
        // settings may be there too.
        EXPECT_THAT(contrasts, testing::IsSupersetOf({17, 31}));
        // Of the two, the one from the job is in effect.
        EXPECT_EQ(stored.GetCurrentSetting()->GetCorrection()->GetContrast(), 17);
    });
}

TEST_F(ClassPhotos, ACardThatIsReadIntoModifyDoesNotRunIt) {
    PhotographClass([&](User& user) {
        user.Enter(user.Control(Browser(), kNameField), "Ida");
        Press(user, kCaptureButton);
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Modify..."));
        CWnd& dialog = user.WaitForWindow("Modify");
        enum Item : UINT { kRename = 1011, kNewName = 1821 };
        user.Click(user.Control(dialog, kRename));
        CWnd& name = user.Control(dialog, kNewName);
        user.Click(name);
        // The field was clicked and text was typed in it, so the reading goes there and is added
        // at the caret.
        user.Type("5b ");
        user.Do([] { ReadBarcode("Pia", 1); });
        user.WaitUntilIdle();
        // The reader's Return would press OK. The dialog is still open and the text has both
        // parts.
        EXPECT_EQ(name.GetWindowText(), "5b Pia");
        user.Click(user.Control(dialog, IDCANCEL));
        user.WaitUntilIdle();
        // After Cancel the picture has its old name.
        EXPECT_THAT(Listed(), ElementsAre("Ida 001"));
    });
}

TEST_F(ClassPhotos, ModifyGivesTheSizeThatAFormerSettingHadWithItsPulledCrop) {
    PhotographClass([&](User& user) {
        Press(user, kCaptureButton);
        const CFileSpec file = Flow().GetCurrentImageSpec();
        user.Do([&] {
            CImageDescription& shown = *GetImageDescription();
            shown.ChooseZoom(67);
            shown.SetCrop(2, 3, 21, 17);
            // The crop is chosen first and then pulled to another zoom. This differs from a zoom
            // that is typed, as with ChooseZoom.
            shown.PullZoom(52);
            EXPECT_TRUE(Flow().AddSettingToFile(file, "pulled", *GetImageData()->MakeImageSetting()));
            // The shown picture goes to another size, so 52 can come from the stored setting
            // alone.
            shown.ChooseZoom(20);
        });
        GiveFirstSetting(user, "pulled", "output size of their own", IDYES);
        // After Yes, the picture has the size that was pulled, not the 67 chosen before it nor its
        // own 20.
        EXPECT_NEAR(CRawImageFile(file).GetCurrentSetting()->GetDescription()->GetZoom(), 52, 0.1);
    });
}

TEST_F(ClassPhotos, ModifyAsksAboutATypedSizeThatHappensToHaveAllPixels) {
    PhotographClass([&](User& user) {
        Press(user, kCaptureButton);
        const CFileSpec file = Flow().GetCurrentImageSpec();
        user.Do([&] {
            CImageDescription& shown = *GetImageDescription();
            shown.ChooseZoom(80);
            // The stored setting has 80 and no crop. What the picture gets afterwards differs in
            // both.
            EXPECT_TRUE(Flow().AddSettingToFile(file, "small", *GetImageData()->MakeImageSetting()));
            shown.SetCrop(2, 3, 21, 17);
            // The value 100 was chosen deliberately, though it is also what a picture with its
            // full pixels has. The job has to ask about it like about another size.
            shown.ChooseZoom(100);
        });
        GiveFirstSetting(user, "small", "output size of their own", IDNO);
        // With No, the picture keeps its own size and doesn't get the 80 of the setting.
        EXPECT_EQ(CRawImageFile(file).GetCurrentSetting()->GetDescription()->GetZoom(), 100);
    });
}

TEST_F(ClassPhotos, ModifyLeavesACroppedPictureAllItsPixels) {
    PhotographClass([&](User& user) {
        Press(user, kCaptureButton);
        const CFileSpec cropped = Flow().GetCurrentImageSpec();
        // The crop reaches from 2 to 21, so it is 19 wide.
        user.Do([] { GetImageDescription()->SetCrop(2, 3, 21, 17); });
        Press(user, kCaptureButton);
        user.Do([] {
            GetImageDescription()->SetCrop(5, 3, 15, 17);
            // The source is the second picture, which has another crop and a resolution of 150.
            GetImageDescription()->SetResolution(150);
        });
        GiveFirstSetting(user, "Current", "another crop or output size of their own", IDNO);
        const CImageDescription given = *CRawImageFile(cropped).GetCurrentSetting()->GetDescription();
        // With No, the picture keeps its crop but takes the resolution. At half of it, the 19
        // become 38 with the same pixels.
        EXPECT_NEAR(given.GetCropWidth(), 38, 0.1) << "as many pixels at half the resolution";
        EXPECT_EQ(given.GetZoom(), 100);
    });
}

TEST_F(ClassPhotos, TheEndAsksAboutAShotThatWaitsInABackThatWasLeft) {
    Connect([&](SimulatedDevices& devices) {
        // The pointer of the fixture is set anew, as ShootInVain uses it.
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    PhotographClass([&](User& user) {
        {
            int told = 0;
            // These answers end with the scope, before the question at the end is expected.
            // Otherwise they would take that one too.
            const MessageBoxAnswers answers([&](const MessageBoxRequest&) { return ++told, IDOK; });
            ShootInVain(user, told);
            // The other back is chosen while the first still holds the picture that couldn't be
            // fetched.
            ChooseDevice(user, "MarloRuk", kDeviceModel);
        }
        // The question comes when the program is closed after these steps; Yes lets it end.
        user.ExpectBox("still waits in the camera back", IDYES);
    });
}

TEST_F(ClassPhotos, TheNextCaptureLiesAsTheLastOneDoesWithALookFromItsList) {
    PhotographClass([&](User& user) {
        // Stores the look as it is, mirrors the picture and then chooses the stored look. So the
        // picture lies upright by a choice from its list, not by the menu.
        const auto chooseUpright = [&] {
            Press(user, kCaptureButton);
            const CFileSpec file = Flow().GetCurrentImageSpec();
            user.Do([&] {
                EXPECT_TRUE(Flow().AddSettingToFile(file, "upright", *GetImageData()->MakeImageSetting()));
            });
            user.Choose("View > Mirror");
            user.Select(user.Control(Form(), FormItem::kSetupCombo), "upright");
            EXPECT_FALSE(GetImageDescription()->GetMirror());
            return file;
        };
        const CFileSpec first = chooseUpright();
        chooseUpright();
        // Undo takes back that choice on the second picture, which is then mirrored again.
        user.Press('Z', User::kControl);
        ASSERT_TRUE(GetImageDescription()->GetMirror());
        // The first picture is upright, while the last capture is mirrored. This tells which of
        // the two the next capture follows.
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        Press(user, kCaptureButton);
        // It follows the last capture and not the picture that is shown.
        EXPECT_TRUE(GetImageDescription()->GetMirror());
        // Mirroring the newest capture back with the menu counts for the next one as well.
        user.Choose("View > Mirror");
        ASSERT_FALSE(GetImageDescription()->GetMirror());
        Press(user, kCaptureButton);
        EXPECT_FALSE(GetImageDescription()->GetMirror());
    });
}

TEST_F(ClassPhotos, AShotThatWaitsInABackKeepsItsNameWhileAnotherOneIsUsed) {
    CSimulatedEditionBack* other = nullptr;
    Connect([&](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
        other = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    PhotographClass([&](User& user) {
        user.Enter(user.Control(Browser(), kNameField), "Anna");
        int told = 0;
        const MessageBoxAnswers answers([&](const MessageBoxRequest&) { return ++told, IDOK; });
        // The first shot stays in its back, taken under the first name.
        ShootInVain(user, told);
        ChooseDevice(user, "MarloRuk", kDeviceModel);
        user.Enter(user.Control(Browser(), kNameField), "Ben");
        // A shot from the second back gets the new name, though the first one's picture hasn't
        // come yet.
        other->PressShutter();
        user.WaitUntil([] { return Listed().size() == 1 && !CBusyLock::IsBusy(); });
        // The picture can be fetched from here on, but it is asked for when its back is chosen
        // again.
        m_back->ClearFaults();
        ChooseDevice(user, "Solvane", kDeviceModel);
        user.WaitUntil([] { return Listed().size() == 2 && !CBusyLock::IsBusy(); });
        // Both numbers are 001, so the late picture wasn't counted under the new name.
        EXPECT_THAT(Listed(), testing::UnorderedElementsAre("Anna 001", "Ben 001"));
    });
}

TEST_F(BrowserJourney, OrderSizeAndFolderLastToTheNextStart) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"pear", "apple", "plum"}));
        // As they were taken in this order, this is the list sorted by time.
        EXPECT_THAT(Listed(), ElementsAre("pear", "apple", "plum"));
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        user.Click(user.Control(Browser(), kSortDirection));
        EXPECT_THAT(Listed(), ElementsAre("plum", "pear", "apple"));

        ClickIcon(user, 1);
        // The arrow goes from pear to apple at index 2, which the next key approves.
        user.Press(VK_RIGHT);
        user.Press('A');
        user.Click(user.Control(Browser(), "...and approval"));
        // The approved picture goes to the front, and the other two keep their descending order.
        EXPECT_THAT(Listed(), ElementsAre("apple", "plum", "pear"));

        // In a field the keys edit its text, also after Enter, and what a search hides is not selected.
        ClickIcon(user, 2);
        user.Click(user.Control(Browser(), kSearch));
        user.Type("plax");
        // Two letters are taken back, which leaves pl. That is found in apple and plum, but not in
        // pear, which was selected.
        user.Press(VK_BACK);
        user.Press(VK_BACK);
        user.Press(VK_RETURN);
        EXPECT_THAT(Listed(), ElementsAre("apple", "plum"));
        EXPECT_EQ(Browser().GetDlgItemText(kImageCount), "2");
        ClickIcon(user, 1);
        user.Click(user.Control(Browser(), kSearch));
        user.Press('A', User::kControl);
        // Ctrl+A has selected the text and not the pictures, so Backspace empties the search.
        user.Press(VK_BACK);
        EXPECT_EQ(Browser().GetDlgItemText(kSearch), "") << "and no image is to be deleted";
        EXPECT_THAT(Listed(), ElementsAre("apple", "plum", "pear"));
        user.Press(VK_RETURN);
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 1);
        // The selection from before the search is still plum, now as the second of three.
        EXPECT_TRUE(Browser().GetIconViewer()->IsIconSelected(1));

        // A click is meant for what is seen, not for what the search brings to that place.
        user.Click(user.Control(Browser(), kSearch));
        user.Type("pear");
        // The click comes before the list follows the search. The user aimed at another picture
        // than pear, so nothing is selected.
        ClickIcon(user, 0);
        EXPECT_THAT(Listed(), ElementsAre("pear"));
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 0);
        user.Enter(user.Control(Browser(), kSearch), "");
        // So is a double click, whose first one ends the search.
        user.Click(user.Control(Browser(), kSearch));
        user.Type("pear");
        CIconViewer& viewer = *Browser().GetIconViewer();
        user.DoubleClick(viewer, viewer.GetIconRect(0).CenterPoint());
        WaitForPicture(user);
        // Neither of the two clicks has opened the picture that the search brought there.
        EXPECT_FALSE(Flow().IsFileShown());
        user.Enter(user.Control(Browser(), kSearch), "");
        // A command is for what the search leaves of the selection.
        ClickIcon(user, 1);
        ClickIcon(user, 2, User::kControl);
        user.Click(user.Control(Browser(), kSearch));
        user.Type("plum");
        user.Click(user.Control(Browser(), "Approve"));
        EXPECT_THAT(Listed(), ElementsAre("plum"));
        EXPECT_EQ(Browser().GetIconViewer()->CountSelected(), 1);
        user.Enter(user.Control(Browser(), kSearch), "");
        EXPECT_FALSE(CRawImageFile(InFolder("pear.qvx")).IsApproved());
        // Plum is approved now and goes to the front with apple, in descending order. Pear was
        // hidden and has stayed as it was.
        EXPECT_THAT(Listed(), ElementsAre("plum", "apple", "pear"));
        ClickIcon(user, 0);
        // Plum is approved already, so this takes it back and restores the order from before.
        user.Click(user.Control(Browser(), "Approve"));
        // Without one it is for what the search leaves.
        user.Click(user.Control(Browser(), kSearch));
        user.Press('A', User::kControl);
        user.Type("pl");
        // The shortcut comes right after the letters. The search has to be carried out before the
        // dialog decides which pictures it is for.
        user.Press('M', User::kControl | User::kShift);
        CWnd& all = user.WaitForWindow("Modify");
        EXPECT_THAT(Listed(), ElementsAre("apple", "plum"));
        user.Click(user.Control(all, IDCANCEL));
        user.Enter(user.Control(Browser(), kSearch), "");

        user.Enter(user.Control(Browser(), kSearch), "pl");
        // The name kiwi has no pl in it, so it would be hidden if the search still held.
        ChooseFolder(user, MakeFolder("next card", {"kiwi"}));
        EXPECT_THAT(Listed(), ElementsAre("kiwi")) << "the search is over";
        // Goes back, so that this folder is the last one used at the end of the run.
        ChooseFolder(user, InHome("day") + "\\");

        user.Select(user.Control(Browser(), Viewer::kSizeCombo), "Medium");
        // The name isn't used for a capture here. The next start must still know it.
        user.Enter(user.Control(Browser(), kNameField), "Fruit");
    });
    Run([&](User& user) {
        WaitForList(user);
        EXPECT_TRUE(Browser().IsWindowVisible());
        // Direction, sorting by name and sorting by approval are all needed for this order.
        EXPECT_THAT(Listed(), ElementsAre("apple", "plum", "pear"));
        EXPECT_EQ(Browser().GetIconViewer()->GetIconSize(), IconSize::kMedium);
        // The next name is made from the stored text with the number 001, as the folder has no
        // picture of that name.
        EXPECT_EQ(Form().GetThumbnailHandler()->GetNewImageFileSpec().GetName(), "Fruit 001.qvx");
        ClickIcon(user, 0);
        // The shortcut closes the window that is open already.
        user.Press('8', User::kControl);
        EXPECT_FALSE(Browser().IsWindowVisible());
    });
}

TEST_F(BrowserJourney, APictureThatAnotherOneReplacesIsNoLongerShown) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"apple", "plum"}));
        // Apple is the second name here and has a time a minute later than the one in the first
        // folder, so the two files differ.
        MakeFolder("other day", {"pear", "apple"});
        user.Do([] { EXPECT_TRUE(Form().ShowImage(InFolder("apple.qvx"))); });
        // The rename replaces the file in one step, and the path exists throughout. So the program
        // has to notice that it is another picture.
        std::filesystem::rename(HostInHome("other day/apple.qvx"), HostInHome("day/apple.qvx"));
        user.WaitUntil([] { return !View().HasImage(); });
        // The list still has two pictures, as the new file stands in for the old one.
        user.WaitUntil([] { return Listed().size() == 2; });
    });
}

TEST_F(BrowserJourney, ChangesOutliveTheMoveOfTheirFileByAnotherProgram) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"apple", "plum"}));
        const CFileSpec moved = MakeFileSpec(MakeFolder("archive", {"fig", "lime", "pear"}) + "apple.qvx");
        // Returns whether the program agreed to show the file, which it doesn't when the user
        // wants to keep the changes.
        const auto show = [&](const CFileSpec& file) {
            bool isShown = false;
            user.Do([&] { isShown = Form().ShowImage(file); });
            WaitForPicture(user);
            return isShown;
        };
        ASSERT_TRUE(show(InFolder("apple.qvx")));
        user.Do([] { GetImageCorrection()->SetContrast(31); });
        // The changes haven't been saved when the file leaves the folder.
        std::filesystem::rename(HostInHome("day/apple.qvx"), HostInHome("archive/apple.qvx"));
        user.WaitUntil([] { return Listed().size() == 1; });
        EXPECT_TRUE(View().HasImage());
        // The file isn't under its path any more, so the changes can't be stored there. With No,
        // the picture stays on the screen.
        user.ExpectBox("Do you want to discard them?", IDNO);
        EXPECT_FALSE(show(InFolder("plum.qvx")));
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);

        // At its new place the picture is recognised, and leaving it afterwards stores the
        // contrast in the moved file.
        EXPECT_TRUE(show(moved));
        EXPECT_TRUE(show(InFolder("plum.qvx")));
        EXPECT_EQ(CRawImageFile(moved).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);

        // A script exchanges two names, and a shot takes the picture from the screen.
        ASSERT_TRUE(show(moved));
        user.Do([] { GetImageCorrection()->SetContrast(42); });
        const std::string archive = HostInHome("archive/");
        // Three renames exchange the two files, so each path exists again but leads to the other
        // picture.
        std::filesystem::rename(archive + "apple.qvx", archive + "x");
        std::filesystem::rename(archive + "pear.qvx", archive + "apple.qvx");
        std::filesystem::rename(archive + "x", archive + "pear.qvx");
        // Does directly what happens to unsaved changes when a shot replaces the picture.
        user.Do([] { Flow().SetChangesAside(); });
        ASSERT_TRUE(show(MakeFileSpec(InHome("archive") + "\\pear.qvx")));
        user.Choose("Edit > Undo");
        // The changes belong to the picture, which is now called pear, and are found there and not
        // under the old name.
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 42);
    });
}

TEST_F(BrowserJourney, TheContextMenuAndTheMenuBarFollowTheSelection) {
    Run([&](User& user) {
        Names names;
        for (char letter = 'a'; letter < 'a' + 16; ++letter)
            names.emplace_back(1, letter);
        ChooseFolder(user, MakeFolder("day", names));
        // Nothing is selected yet, so the command is not available.
        EXPECT_FALSE(user.CanChoose("File > Delete", &Browser()));
        CIconViewer& viewer = *Browser().GetIconViewer();
        // The right click also selects the icon beneath it, so the menu's command is for b.
        user.RightClick(viewer, viewer.GetIconRect(1).CenterPoint());
        user.ChooseFromPopup("Delete");
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDOK));
        WaitForList(user);
        EXPECT_FALSE(FileOrFolderExists(Folder() + "b.qvx"));
        // After the menu and the question, the browser is the active window again, and its keys
        // work without a click.
        EXPECT_EQ(CWnd::GetActiveWindow(), &Browser());

        MakeFolder("day", {"b"});
        // The new file appears without a command, and the list is full again with sixteen.
        user.WaitUntil([] { return Listed().size() == 16; });
        user.Press('A', User::kControl);
        EXPECT_TRUE(user.CanChoose("Image > Process", &Browser()));
        // The pictures are unprocessed captures, so one of the two opposite commands is open and
        // the other isn't.
        EXPECT_FALSE(user.CanChoose("Image > Unprocess", &Browser()));
        user.ExpectBox("Do you want to open 16 windows?", IDNO);
        user.Press('I', User::kControl);
        // With No, not even one of the sixteen windows may have been opened.
        EXPECT_EQ(Browser().GetThumbnailHandler()->FindVisibleInfoWindow(), nullptr);
    });
}

TEST_F(BrowserJourney, FavouritesAreReachedByKeyAndALostFolderIsLeft) {
    // Stands in for the desktop's folder opener.
    std::ofstream(HostInHome("xdg-open"))
        << "#!/bin/sh\nprintf %s \"$#$1\" > \"$0.tmp\"; mv \"$0.tmp\" \"$0.log\"\n";
    std::filesystem::permissions(HostInHome("xdg-open"), std::filesystem::perms::owner_all);
    // The test's home goes to the front of PATH in the program's environment, so the script is
    // found before a real opener.
    m_beforeStart = [&](User&) { setenv("PATH", (HostInHome("") + ":" + getenv("PATH")).c_str(), 1); };
    Run([&](User& user) {
        // The folder at the start, to which the program returns when the chosen one is lost.
        const std::string scratch = Folder();
        // A space and a semicolon would split the path if it went through a shell unquoted.
        const CString first = MakeFolder("a; b", {"one"});
        ChooseFolder(user, first);
        CWnd& chooser = user.Control(Browser(), Viewer::kLocationCombo);
        user.Select(chooser, "Add to Favorites");
        ChooseFolder(user, MakeFolder("second", {"two"}));
        EXPECT_THAT(Listed(), ElementsAre("two"));
        // A scan into another folder takes the chooser along.
        user.Do(
            [&] { Browser().GetThumbnailHandler()->ShowFolder(MakeFileSpec(MakeFolder("third", {"two"}))); });
        WaitForList(user);
        EXPECT_THAT(chooser.GetWindowText().String(), HasSubstr("third"));

        // There is just one favourite, so the second key leads nowhere and the list stays.
        user.Press('2', User::kControl | User::kAlt);
        EXPECT_THAT(Listed(), ElementsAre("two"));
        user.Press('1', User::kControl | User::kAlt);
        WaitForList(user);
        EXPECT_THAT(Listed(), ElementsAre("one"));
        user.Click(chooser);
        user.SavePicture("browser_locations");
        user.Press(VK_ESCAPE);

        user.Press('O', User::kControl | User::kShift);
        // The script writes to another file and renames it, so the log is complete as soon as it
        // exists.
        user.WaitUntil([&] { return std::filesystem::exists(HostInHome("xdg-open.log")); });
        // The log begins with the number of arguments. A 1 before the path shows that it came as
        // one piece.
        EXPECT_THAT(OutputOf("cat " + HostInHome("xdg-open.log")),
                    testing::StartsWith("1" + HostInHome("a; b")));

        // The loss is noticed while the folder is open, so the message is expected before the
        // files are removed.
        user.ExpectBox("not there any more");
        std::filesystem::remove_all(HostInHome("a; b"));
        user.WaitUntil([&] { return Folder() == scratch; });
        user.WaitUntilIdle();
        // The lost folder must also be gone from the list of recent ones, or it would be offered
        // again.
        EXPECT_FALSE(GetApp()->GetPreferences()->IsRecent(CIconWindow::kThumbnailFolders, first.String()));
    });
}

TEST_F(BrowserJourney, ADiskThatIsMissingAtTheStartIsToldOf) {
    // This run leaves the folder as the last one used, and the next start will look for it.
    Run([&](User& user) { ChooseFolder(user, MakeFolder("disk", {"one"})); });
    std::filesystem::remove_all(HostInHome("disk"));
    // The message can come before the start is finished, so it is prepared outside Run.
    m_beforeStart = [](User& user) { user.ExpectBox("not there any more"); };
    Run([&](User& user) {
        user.WaitUntilIdle();
        EXPECT_THAT(Folder(), HasSubstr("Scratchpad"));
        // It goes again.
        ChooseFolder(user, MakeFolder("disk", {"one"}));
        user.ExpectBox("not there any more");
        // The same loss in a running program has to be told again, though the start has told of it
        // once.
        std::filesystem::remove_all(HostInHome("disk"));
        user.WaitUntil([] { return Folder().find("Scratchpad") != std::string::npos; });
        user.WaitUntilIdle();
    });
}

TEST_F(BrowserJourney, ADiskThatIsMissingForTheTimeOfAPictureIsToldOfEachTime) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("disk", {"one"}));
        int told = 0;
        const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
            // Counts this message alone; others are answered with OK as well.
            if (request.text.Find("missing for a while") >= 0) ++told;
            return int(IDOK);
        });
        const auto takePicture = [this](bool isMissing) {
            CThumbnailHandlerPC& pictures = *Form().GetThumbnailHandler();
            // The folder is away just while the place for the picture is asked for. It is back
            // before the step ends, so the program can't notice the loss by its regular look.
            if (isMissing) std::filesystem::rename(HostInHome("disk"), HostInHome("away"));
            const CFileSpec picture = pictures.GetNewImageFileSpec();
            if (isMissing) std::filesystem::rename(HostInHome("away"), HostInHome("disk"));
            EXPECT_THAT(picture.GetFullPath(), HasSubstr(isMissing ? "Scratchpad" : "disk"));
            // Completes the picture's way as a capture would, so the next round asks for a new
            // name.
            pictures.KeepName(picture);
        };
        // Two losses in a row are told once. A picture that finds its folder ends the matter, so
        // the loss after it is told anew and the count goes to 2.
        for (const auto& [isMissing, count] : {std::pair(true, 1), {true, 1}, {false, 1}, {true, 2}}) {
            user.Do([&] { takePicture(isMissing); });
            user.WaitUntilIdle();
            EXPECT_EQ(told, count);
        }
    });
}

TEST_F(BrowserJourney, WhereNoFolderIsLeftTheUserIsAskedOnceAndSeesTheFilesWhenTheyAreBack) {
    namespace fs = std::filesystem;
    Run([&](User& user) {
        OpenBrowser(user);
        TestCapture().Write(InFolder("one.qvx"));
        user.WaitUntil([] { return Listed() == Names{"one"}; });
        const fs::path pictures = fs::path(HostPath(Folder())).parent_path().parent_path();
        // The user gives no folder when asked. This one answer has to do, since the question may
        // come once.
        user.ExpectFileDialog({});
        fs::rename(pictures, HostInHome("away"));
        // It can't be made again.
        std::ofstream(pictures) << "x";
        user.WaitUntil([] { return Listed().empty(); });
        // Further idle time would bring the question again if the program didn't remember the
        // refusal.
        for (int idle = 0; idle < 5; ++idle)
            user.Do([] { GetApp()->OnIdle(0); });
        fs::remove(pictures);
        fs::rename(HostInHome("away"), pictures);
        // The folder is read again by itself once it is back, without the user choosing it.
        user.WaitUntil([] { return Listed() == Names{"one"}; });
    });
}

TEST_F(BrowserJourney, TheImportWindowComesAndGoesWithTheBack) {
    Connect([](SimulatedDevices& devices) {
        // The scanner comes first and is the one in use at the start, so there is no Import yet.
        devices.Attach<CSimulatedScanner>();
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {{"Lake", 0}}});
    });
    Run([&](User& user) {
        // Looks for the command in the menus, since it is taken out when there is nothing to
        // import.
        const auto isListed = [] { return FindMenuOfCommand(nullptr, kCommandRaiseImportWindow) != nullptr; };
        EXPECT_FALSE(user.CanChoose("Window > Import"));
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        EXPECT_THAT(Listed(Import()), ElementsAre("Lake"));
        EXPECT_TRUE(isListed());
        // It opens by itself, so it must not hide the window that captures go to.
        EXPECT_TRUE((Import().GetWindowRect() & GetApp()->GetBrowserWindow()->GetWindowRect()).IsRectEmpty());

        ClickIcon(user, 0, 0, Import());
        user.Click(user.Control(Import(), "Properties..."));
        // The pictures in the back can be looked at there, but not renamed.
        EXPECT_FALSE(user.Control(user.WaitForWindow("Properties - "), kNameField).IsWindowEnabled());
        user.SavePicture("import_bank");

        ChooseDevice(user, "Film scanner");
        // With the other device, the window and its menu entry go together.
        EXPECT_FALSE(Import().IsWindowVisible() || isListed());
        // The Properties window belonged to a picture of the back, so it must not outlive the
        // change either.
        EXPECT_EQ(Import().GetThumbnailHandler()->FindVisibleInfoWindow(), nullptr);
    });
}

TEST_F(BrowserJourney, AMemoryCardOpensItsNewestFolder) {
    namespace fs = std::filesystem;
    for (const auto& [folder, name] :
         {std::pair("100MARLO", "L001.DNG"), std::pair("101MARLO", "L002.DNG")}) {
        const fs::path path = fs::path(HostInHome("card/DCIM")) / folder;
        fs::create_directories(path);
        const std::vector<std::uint8_t> bytes = MakeEditionRawFile(32, 24);
        std::ofstream(path / name).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }
    // Both folders are made at nearly the same time. An hour's difference makes it certain which
    // one is the newest.
    fs::last_write_time(HostInHome("card/DCIM/101MARLO"),
                        fs::file_time_type::clock::now() + std::chrono::hours(1));
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        WaitForBack(user);
        user.Choose("File > Close", &Import());
        // Lets the folder appear as a removable drive as long as the object lives.
        const SimulatedVolume card(InHome("card"), DRIVE_REMOVABLE);
        // Gives the notice that the system sends for an inserted card.
        RaiseMediaNotice(SHCNE_MEDIAINSERTED, card.m_root);
        user.WaitUntil([] { return Import().IsWindowVisible(); });
        WaitForList(user);
        // One file is listed, so just the newest folder is shown and not the card as a whole.
        ASSERT_EQ(Listed(Import()).size(), 1);
        EXPECT_THAT(Listed(Import())[0], HasSubstr("L002"));

        ClickIcon(user, 0, 0, Import());
        user.Click(user.Control(Import(), "Load..."));
        user.Click(user.Control(user.WaitForWindow("Load"), IDOK));
        // The loaded picture has come into the browser's list, which is another one than Import's.
        user.WaitUntil([] { return Listed().size() == 1; });
        WaitForList(user);

        // The next card is meant then, and no other folder.
        const auto getPlace = [] { return Import().GetThumbnailHandler()->GetCurrentFolder().GetFullPath(); };
        const std::string place = getPlace();
        // Renaming takes the card's path away and keeps its files for the second card.
        fs::rename(HostInHome("card"), HostInHome("first card"));
        RaiseMediaNotice(SHCNE_MEDIAREMOVED, card.m_root);
        user.WaitUntil([] { return Listed(Import()).empty(); });
        user.WaitUntilIdle();
        // The window stays at the card's place though it is empty, ready for another one.
        EXPECT_EQ(getPlace(), place);
        // The second card has a folder of the same name but another file, and no notice is given.
        // The list must find it by itself.
        fs::create_directories(HostInHome("card/DCIM/101MARLO"));
        fs::copy(HostInHome("first card/DCIM/100MARLO/L001.DNG"), HostInHome("card/DCIM/101MARLO/L003.DNG"));
        user.WaitUntil([] { return Listed(Import()).size() == 1; });
        EXPECT_THAT(Listed(Import())[0], HasSubstr("L003"));
    });
}

// The next customer's name may be typed in the midst of the film.
TEST_F(BrowserJourney, AllFramesOfAFilmGetTheNameOfItsStart) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) { scanner = &devices.Attach<CSimulatedScanner>(); });
    Run([&](User& user) {
        GetApp()->GetPreferences()->SetQvxDPIResize(12);
        user.Choose("Window > Thumbnails");
        CWnd& field = user.Control(Browser(), kNameField);
        user.Enter(field, "Ott");
        user.Choose("Scan Qvx");
        user.Click(user.Control(user.WaitForWindow("Scan Qvx"), "Scan"));
        // The name is to change after the scan has begun, so the scanner itself is asked.
        user.WaitUntil([&] { return scanner->IsScanning(); });
        user.Do([&] {
            // The events go straight to the field's widget, in a step of the program, while the
            // scan goes on.
            QTest::mouseClick(NativeWindow::WidgetOf(&field), Qt::LeftButton);
            QTest::keyClicks(NativeWindow::WidgetOf(&field), "Fuchs");
        });
        user.WaitUntilIdle();
        // More than one frame is needed to show that the later ones keep the name too.
        EXPECT_GT(Listed().size(), 1U);
        // The name is followed by a space and the first digit of the number, so no frame has the
        // new name.
        EXPECT_THAT(Listed(), testing::Each(HasSubstr("Ott 0")));
    });
}

TEST_F(BrowserJourney, AFolderThatIsRenamedLeavesTheNextPicturesToNoOtherJob) {
    Run([&](User& user) {
        // The folder chosen before belongs to another job and still exists, so it would be a
        // likely but wrong refuge.
        ChooseFolder(user, MakeFolder("monday", {"one"}));
        ChooseFolder(user, MakeFolder("tuesday", {"two"}));
        user.ExpectBox("tuesday");
        std::filesystem::rename(HostInHome("tuesday"), HostInHome("tuesday, done"));
        const auto getFolder = [] { return Form().GetThumbnailHandler()->GetCurrentFolder().GetFullPath(); };
        // The folder's path is gone with the renaming, so the program has to leave it on its own.
        user.WaitUntil([&] { return getFolder().find("tuesday") == std::string::npos; });
        EXPECT_THAT(getFolder(), HasSubstr("Scratchpad"));
    });
}

// An old back has no pictures of its own, so Import has nothing to show.
TEST_F(BrowserJourney, ShotsComeBesideAPulledStick) {
    CSimulatedOldBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) { back = &devices.Attach<CSimulatedOldBack>(); });
    Run([&](User& user) {
        constexpr std::int32_t body = 120;
        user.Do([] { GetApp()->GetPreferences()->SetCameraType(body); });
        // The Import window isn't awaited here, as WaitForBack would do, because this back brings
        // none.
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        ChooseFolder(user, MakeFolder("day", {}));
        // The folder isn't chosen by the user; it gets into Import through the notice below.
        MakeFolder("stick", {"old"});
        const SimulatedVolume stick(InHome("stick"), DRIVE_REMOVABLE);
        RaiseMediaNotice(SHCNE_MEDIAINSERTED, stick.m_root);
        user.WaitUntil([] { return GetApp()->GetImportWindow() && Import().IsWindowVisible(); });
        WaitForList(user);

        // The files go before the notice comes, as with a stick that is pulled without a word.
        std::filesystem::remove_all(HostInHome("stick"));
        RaiseMediaNotice(SHCNE_MEDIAREMOVED, stick.m_root);
        user.WaitUntil([] { return Listed(Import()).empty(); });
        back->PressShutter();
        // The shot still arrives in the browser, so the empty Import window hasn't stopped the
        // fetching.
        user.WaitUntil([] { return Listed().size() == 1; });
    });
}

}  // namespace
