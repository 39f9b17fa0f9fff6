// The properties window: what it shows of a file, and what it changes there.
#include <QApplication>
#include <QTest>
#include <fstream>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/properties/capture_texts.h"
#include "Win/Source/browser/properties/info_lists.h"
#include "Win/Source/browser/window/icon_info_tip.h"
#include "Win/Source/shell/busy.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/source/scanner.h"
#include "tests/journeys/browser/browser_journey.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// These numbers have to match the ids that the window gives its controls. TextOf and Caption
// dereference what they find without a check, so a wrong number ends the test run instead of
// failing one expectation.
enum Field : UINT {
    kKeywords = 1043,
    kIso = 1439,
    kByline = 1662,
    kPageCombo = 1666,
    kExposureTime = 1670,
    kAperture = 1672,
    kDevice = 1673,
    kSettings = 1675,
};

// The caption is looked up by its number among the children of the byline's parent, not among the
// descendants of the whole window. The byline therefore has to exist before this is called.
CWnd& Caption(CWnd& window) {
    return *window.GetDescendantWindow(kByline)->GetParent()->GetDlgItem(1664);
}

// Reads the control directly, without any input by the user, so it moves no focus and stores
// nothing. It also works while the window is hidden, which some tests rely on after a close.
std::string TextOf(CWnd& window, UINT id) {
    return window.GetDescendantWindow(id)->GetWindowText().String();
}

// Rows count from 0. The click goes to the middle of the row's rectangle. Passing User::kControl
// adds the row to the selection, while a plain click selects that row alone. The cast throws if
// the id belongs to something other than a list box.
void ClickRow(User& user, CWnd& window, UINT id, int row, int modifiers = 0) {
    auto& list = dynamic_cast<CListBox&>(user.Control(window, id));
    CRect rect;
    list.GetItemRect(row, &rect);
    user.Click(list, rect.CenterPoint(), modifiers);
}

class Properties : public BrowserJourney {
protected:
    // Leaves the first picture on the screen with a change that came from the user and not from
    // the file. A folder has to be chosen before. The wait is needed because the menu command
    // works on the shown picture, which isn't there yet right after the click.
    static void ShowFirstMirrored(User& user) {
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Show"));
        WaitForPicture(user);
        user.Choose("View > Mirror");
    }
};

TEST(CaptureTexts, ThirdsOfAStopArePlusSigns) {
    // The index counts thirds of a stop: index / 3 picks the whole stop and index % 3 is the
    // number of plus signs. So 2 is 1/1000 with two signs, 3 is the next whole stop, 1/500, and 9
    // is three stops on, 1/125. Index 45 is the last one, 30 seconds, and 46 gives an empty text.
    const std::pair<int, const char*> times[] = {{0, "1/1000"}, {1, "1/1000+"}, {2, "1/1000++"}, {3, "1/500"},
                                                 {9, "1/125"},  {45, "30"},     {46, ""}};
    for (const auto& [index, text] : times)
        EXPECT_EQ(FormatExposureTime(index).String(), text);
    // 4 is 3 + 1, which is the second whole aperture and one third, hence one plus sign. 35 lies
    // behind the end of the apertures and gives an empty text, as with the times.
    EXPECT_EQ(FormatAperture(4).String(), "2.8+");
    EXPECT_EQ(FormatAperture(35).String(), "");
}

TEST_F(Properties, ARenameNeverReplacesAnotherFile) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        // Sorting by name makes the icon numbers predictable: 0 is "one" and 1 is "two".
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        CWnd& window = OpenProperties(user, 0);
        // Three different reasons for a refusal: the name is taken, it leads out of the folder, or
        // it contains what can't be part of a name. After each of them the field has to show the
        // old name again, so that the next round starts from the same state.
        for (const auto& [refused, reason] : {std::pair{"two", "no other file"},
                                              {"../one", "the name is allowed"},
                                              {"one ===", "Illegal setting name."}}) {
            // The box is announced before the input that brings it up, because it appears while
            // that input is being handled.
            user.ExpectBox(reason);
            user.Enter(user.Control(window, kNameField), refused);
            user.WaitUntilIdle();
            EXPECT_EQ(TextOf(window, kNameField), "one") << refused;
        }
        // The minute tells the two pictures apart. A 2 shows that two.qvx still holds its own
        // picture and wasn't replaced by the first one.
        EXPECT_EQ(CRawImageFile(InFolder("two.qvx")).ReadSourceInfo()->GetDateTime().GetMinute(), 2);

        user.Click(user.Control(window, kNameField));
        user.Press('A', User::kControl);
        user.Type("hal");
        // Escape drops the half-typed name, so the list stays as it was. Opening the properties of
        // the same picture afterwards has to give the same window object and not a second window
        // for one file.
        user.Press(VK_ESCAPE);
        user.WaitUntilIdle();
        EXPECT_THAT(Listed(), ElementsAre("one", "two"));
        EXPECT_EQ(&OpenProperties(user, 0), &window);

        // A write-protected file can still be renamed, and the protection has to go along to the
        // new name. The name is chosen for its traps: letters outside ASCII, an ampersand, which
        // menus treat specially, and a dot, after which ".2" must not be taken for the extension.
        // The file becomes "ünï & v1.2.qvx".
        SetFileReadOnly(Folder() + "one.qvx", true);
        user.Enter(user.Control(window, kNameField), "ünï & v1.2");
        WaitForList(user);
        EXPECT_THAT(Listed(), ElementsAre("two", "ünï & v1.2"));
        EXPECT_FALSE(FileOrFolderExists(Folder() + "one.qvx"));
        EXPECT_TRUE(gStreamFactory->IsMarkedReadOnly(InFolder("ünï & v1.2.qvx")));
        // The protection has to go before the file is deleted below, since DeleteFile refuses
        // read-only files.
        SetFileReadOnly(Folder() + "ünï & v1.2.qvx", false);

        // The window follows its file: into the Window menu, and out of the program.
        user.Choose("Window > Properties - ünï & v1.2");
        EXPECT_EQ(CWnd::GetActiveWindow(), &window);
        // The handle is copied because the window may be destroyed along with its file. The
        // condition below then asks for the handle and doesn't touch the window object.
        const HWND handle = window.m_hWnd;
        DeleteFile(Folder() + "ünï & v1.2.qvx");
        user.WaitUntil([handle] { return !CWnd::FromHandle(handle); });
        // Submenu 5 is the Window menu. When its last entry is the fixed command 33417 again, the
        // entry of the closed window has been removed.
        const CMenu& menu = *user.MainWindow().GetMenu()->GetSubMenu(5);
        EXPECT_EQ(menu.GetMenuItemID(menu.GetMenuItemCount() - 1), 33417);
    });
}

TEST_F(Properties, ACaptionThatRepeatsTheNameFollowsARename) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"Plate 2"});
        {
            // The block ends the file object before the browser gets to see the folder, so nothing
            // holds the file open during the rename.
            CRawImageFile file(MakeFileSpec(folder + "Plate 2.qvx"));
            file.SetIPTCTag(2, CTagIPTC::kCaption, "Plate 2");
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
        }
        ChooseFolder(user, folder);
        CWnd& window = OpenProperties(user, 0);
        user.Enter(user.Control(window, kNameField), "Plate 1");
        user.WaitUntilIdle();
        // Both places count: the field on the screen and the tag in the renamed file. If just one
        // of them followed, a later save could bring the old name back.
        EXPECT_EQ(Caption(window).GetWindowText(), "Plate 1");
        EXPECT_EQ(CRawImageFile(InFolder("Plate 1.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), "Plate 1");
    });
}

TEST_F(Properties, AnEarlierNameInACaptionFollowsARenameUnlessItWasTyped) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"Plate"});
        {
            CRawImageFile file(MakeFileSpec(folder + "Plate.qvx"));
            file.SetIPTCTag(2, CTagIPTC::kCaption, "Plate");
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
        }
        ChooseFolder(user, folder);
        // The rename happens outside the program, so the caption keeps "Plate" while the file is
        // called "Kiss". The caption now equals an earlier name and not the present one.
        std::filesystem::rename(HostInHome("day/Plate.qvx"), HostInHome("day/Kiss.qvx"));
        user.WaitUntil([] { return Listed() == Names{"Kiss"}; });
        CWnd& window = OpenProperties(user, 0);
        EXPECT_EQ(Caption(window).GetWindowText(), "Plate");
        // The rename to "Dance" takes the caption along although it didn't match "Kiss", because
        // "Plate" had been this file's name before.
        user.Enter(user.Control(window, kNameField), "Dance");
        user.WaitUntilIdle();
        EXPECT_EQ(Caption(window).GetWindowText(), "Dance");

        // The same word is now the user's own text. It still matches an earlier name, but the
        // rename to "Toast" has to leave it alone.
        user.Enter(Caption(window), "Plate");
        user.Enter(user.Control(window, kNameField), "Toast");
        user.WaitUntilIdle();
        EXPECT_EQ(CRawImageFile(InFolder("Toast.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), "Plate");
    });
}

TEST_F(Properties, ACaptionIsForThePictureThatTheWindowWasOpenedFor) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"one", "two"});
        ChooseFolder(user, folder);
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        CWnd& window = OpenProperties(user, 0);
        const auto captionOfOne = [&] {
            return CRawImageFile(InFolder("one.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText();
        };
        // Swaps the two pictures by way of a third name, because a rename onto an existing name
        // would replace that file. Afterwards one.qvx exists as before but holds the other
        // picture, so checking that the file exists isn't enough to notice the change.
        const auto exchange = [&] {
            std::filesystem::rename(HostPath(folder + "one.qvx"), HostPath(folder + "x.tmp"));
            std::filesystem::rename(HostPath(folder + "two.qvx"), HostPath(folder + "one.qvx"));
            std::filesystem::rename(HostPath(folder + "x.tmp"), HostPath(folder + "two.qvx"));
        };
        // Read before the exchange, as this is the caption that one.qvx has to show after it.
        const std::string ofTwo = CRawImageFile(InFolder("two.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText();
        user.Click(Caption(window));
        user.Type("The bride");
        exchange();
        user.ExpectBox("has another one now");
        // Clicking another field takes the focus from the caption, and that is the moment at which
        // its text would be stored. "The bride" was meant for the picture that is now two.qvx, so
        // it must not reach the file at the old path.
        user.Click(user.Control(window, kByline));
        user.WaitUntilIdle();
        EXPECT_EQ(captionOfOne(), ofTwo);
    });
}

TEST_F(Properties, ANameIsForThePictureThatTheWindowWasOpenedFor) {
    Run([&](User& user) {
        const CString folder = MakeFolder("card", {"one"});
        const CString other = MakeFolder("other card", {"none", "one"});
        ChooseFolder(user, folder);
        CWnd& window = OpenProperties(user, 0);
        user.Click(user.Control(window, kNameField));
        user.Press('A', User::kControl);
        user.Type("The bride");
        // This replaces the picture under the open window while a new name is half typed, as when
        // a card with equal file names takes the place of another.
        std::filesystem::rename(HostPath(other + "one.qvx"), HostPath(folder + "one.qvx"));
        // Tells the browser of the replaced file at a known moment, so that the test doesn't
        // depend on when it would notice by itself.
        const auto refresh = [] {
            Browser().GetThumbnailHandler()->RefreshFile(InFolder("one.qvx"), false, true);
        };
        user.Do(refresh);
        user.ExpectBox("has another one now");
        // Leaving the field and refreshing happen in one step, with no events handled in between.
        // The name must not be given to the new picture on this way either, so the list still has
        // "one" at the end.
        user.Do([&] {
            user.Control(window, kByline).SetFocus();
            refresh();
        });
        user.WaitUntilIdle();
        EXPECT_THAT(Listed(), ElementsAre("one"));
    });
}

// The rest of the text would be commands of the main window.
TEST_F(Properties, TheWindowStaysUnderTheTypingWhenItsFileIsMovedAway) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"one", "two"});
        ChooseFolder(user, folder);
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        CWnd& window = OpenProperties(user, 0);
        user.Click(Caption(window));
        user.Type("By the ch");
        // Removed while the caption has the focus. The list loses the file, but the window has to
        // remain active, or the next keys would land in the main window.
        std::filesystem::remove(HostPath(folder + "one.qvx"));
        user.WaitUntil([] { return Listed().size() == 1; });
        EXPECT_EQ(CWnd::GetActiveWindow(), &window);
        user.ExpectBox("moved or deleted");
        // Activating the main window takes the focus from the caption, which tries to store it and
        // fails for want of a file. The text stays in the field and the window stays open, so it
        // can still be copied.
        user.MainWindow().SetForegroundWindow();
        user.WaitUntilIdle();
        EXPECT_EQ(Caption(window).GetWindowText(), "By the ch");
        EXPECT_TRUE(window.IsWindowVisible());
        // The second failure, on closing, is told as well, but this time the text is given up and
        // the window goes.
        user.ExpectBox("moved or deleted");
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        user.WaitUntilIdle();
        EXPECT_FALSE(window.IsWindowVisible());
    });
}

TEST_F(Properties, ANameGoesOnAfterALookIntoAnotherProgram) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        CWnd& window = OpenProperties(user, 0);
        user.Click(user.Control(window, kNameField));
        user.Press('A', User::kControl);
        user.Type("River");
        // Losing the focus to another program must neither store "River" as the name nor select
        // the text on return. In the first case a file "River" would appear in between, in the
        // second "bank" would replace what was typed. Expected is the joined "Riverbank".
        user.VisitOtherProgram();
        user.Type("bank");
        user.Press(VK_TAB);
        user.WaitUntilIdle();
        EXPECT_THAT(Listed(), ElementsAre("Riverbank"));
    });
}

TEST_F(Properties, AChangedPictureIsSafeFromAPowerCutOnceTheUserPauses) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        ShowFirstMirrored(user);
        // No command to save is given here; the change has to reach the file by itself. The
        // condition opens the file anew each time it is asked, so it sees what is on the disk and
        // not what the program has in memory.
        user.WaitUntil([] {
            CRawImageFile file(InFolder("one.qvx"));
            return file.GetCurrentSetting()->GetDescription()->GetMirror();
        });
        // Storing the change in between must not cost the user the undo step.
        user.Choose("Edit > Undo");
        EXPECT_FALSE(GetImageDescription()->GetMirror());
    });
}

TEST_F(Properties, AChangeThatAPulledStickDidNotGetIsToldAndFollowsWhenItIsBack) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("stick", {"one"}));
        // The copy is made before the picture is mirrored, so "backup" has the same picture
        // without the change. That makes it possible to see later where the change was written.
        std::filesystem::copy(HostInHome("stick"), HostInHome("backup"));
        const auto isMirroredIn = [&](const char* folder) {
            CRawImageFile file(MakeFileSpec(InHome(folder) + "\\one.qvx"));
            return file.GetCurrentSetting()->GetDescription()->GetMirror();
        };
        ShowFirstMirrored(user);
        user.ExpectBox("stick/one.qvx");
        // Renaming the folder stands for pulling the stick: its path is gone, while the file,
        // without the change, lives on in "pocket".
        std::filesystem::rename(HostInHome("stick"), HostInHome("pocket"));
        user.WaitUntil([] { return Folder().find("stick") == std::string::npos; });
        ChooseFolder(user, InHome("backup"));
        // Choosing another folder has to tell once more that the change is still not stored. The
        // picture of the same name in "backup" must then show up without the mirror.
        user.ExpectBox("The changes to this picture could not be saved.");
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Show"));
        WaitForPicture(user);
        EXPECT_FALSE(GetImageDescription()->GetMirror());
        // Another stick has copies in a folder of that name.
        std::filesystem::copy(HostInHome("backup"), HostInHome("stick"));
        // A wrong write has no event to wait for, so the test lets three and a half seconds pass.
        // It waits through the user object and not with a sleep, so that the program goes on
        // working and would have the chance to make the mistake.
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(3500);
        user.WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
        EXPECT_FALSE(isMirroredIn("stick"));
        // The foreign copy has to go first, since a folder can't be renamed onto one that has
        // files in it.
        std::filesystem::remove_all(HostInHome("stick"));
        user.WaitUntilIdle();
        std::filesystem::rename(HostInHome("pocket"), HostInHome("stick"));
        // With the real folder back at its old path the change follows by itself, without a
        // further action by the user. The last check makes sure that it went there and not into
        // the copy.
        user.WaitUntil([&] { return isMirroredIn("stick"); });
        EXPECT_FALSE(isMirroredIn("backup"));
    });
}

TEST_F(Properties, WhatIsTypedGoesOnWhenAScriptHasUsedAnotherFolder) {
    Run([&](User& user) {
        const CString day = MakeFolder("day", {"one"});
        const CString scans = MakeFolder("scans", {"two"});
        ChooseFolder(user, day);
        CWnd& window = OpenProperties(user, 0);
        // Shows the other folder and then the first one again, waiting for the list both times.
        // The second wait matters: the typing goes on after the file is listed again, which is
        // when a window could have lost its text or its focus.
        const auto visitOtherFolder = [&] {
            for (const CString& folder : {scans, day}) {
                user.Do([&] { Browser().GetThumbnailHandler()->ShowFolder(MakeFileSpec(folder)); });
                WaitForList(user);
            }
        };
        user.Click(user.Control(window, kNameField));
        user.Press('A', User::kControl);
        // The first visit comes while the old name is selected but nothing is typed. The selection
        // has to survive it, or "River" would be added to "one" instead of replacing it. The
        // second visit comes in the middle of the word.
        visitOtherFolder();
        user.Type("River");
        visitOtherFolder();
        user.Type("bank");
        user.Press(VK_TAB);
        user.WaitUntilIdle();
        EXPECT_THAT(Listed(), ElementsAre("Riverbank"));

        user.Click(Caption(window));
        user.Type("By the ");
        visitOtherFolder();
        user.Type("church");
        // Closing stores the caption that still has the focus. It has to go to the renamed file,
        // and as one text from before and after the visit.
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        user.WaitUntilIdle();
        const CRawImageFile file(MakeFileSpec(day + "Riverbank.qvx"));
        EXPECT_EQ(file.GetIPTCTag(CTagIPTC::kCaption).GetText(), "By the church");
    });
}

TEST_F(Properties, ACaptionIsTypedWhileAShotArrives) {
    Run([&](User& user) {
        const CFileSpec spec = MakeFileSpec(MakeFolder("day", {"one"}) + "one.qvx");
        ChooseFolder(user, spec.GetPath());
        CWnd& window = OpenProperties(user, 0);
        const auto readCaption = [&] { return CRawImageFile(spec).GetIPTCTag(CTagIPTC::kCaption).GetText(); };
        // Sends the click straight to the widget under the middle of the field, so that it happens
        // inside the running step, while the lock there is still held.
        const auto clickInto = [](const CWnd& field) {
            const CPoint middle = field.GetWindowRect().CenterPoint();
            QTest::mouseClick(QApplication::widgetAt(middle.x, middle.y), Qt::LeftButton);
        };
        user.Do([&] {
            // The lock lasts until the end of the lambda, so click and typing both fall into the
            // busy time. The text has to arrive in the field nevertheless.
            const CBusyLock shot;
            clickInto(Caption(window));
            QTest::keyClicks(QApplication::focusWidget(), "Harbour");
        });
        user.WaitUntilIdle();
        EXPECT_EQ(Caption(window).GetWindowText(), "Harbour");

        // The file waits for the end of the shot.
        user.Do([&] {
            const CBusyLock shot;
            // Going to the byline would normally store the caption at once. While the lock is held
            // the file has to stay untouched, so the caption read from it is still empty. It is
            // written after the lock has gone, without another action by the user.
            clickInto(user.Control(window, kByline));
            EXPECT_EQ(readCaption(), "");
        });
        user.WaitUntil([&] { return readCaption() == "Harbour"; });
    });
}

TEST_F(Properties, ANameIsGivenAfterTheWorkBesideWhichTheWindowWasClosed) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        CWnd& window = OpenProperties(user, 0);
        user.Do([&] {
            // The new name is set and the window closed while the program is busy, so the rename
            // can't happen on closing. It has to be remembered and carried out after the lock is
            // gone, although the window is no longer visible by then.
            const CBusyLock import;
            user.Control(window, kNameField).SetWindowText("Harbour");
            window.SendMessage(WM_CLOSE);
        });
        user.WaitUntil([] { return Listed().front() == "Harbour"; });
        EXPECT_FALSE(window.IsWindowVisible());
    });
}

TEST_F(Properties, TextsAreWrittenWhenTheyChangeAndNoKeywordIsLost) {
    Run([&](User& user) {
        const CFileSpec spec = MakeFileSpec(MakeFolder("day", {"one"}) + "one.qvx");
        {
            CRawImageFile file(spec);
            // The empty keyword between the two others is there on purpose: code that takes an
            // empty text for the end of the list would lose "boat".
            for (const char* keyword : {"lake", "", "boat"})
                file.SetIPTCTag(2, CTagIPTC::kKeywords, keyword);
            file.SetIPTCTag(2, CTagIPTC::kCaption, "Two\nlines");
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
        }
        // Opens the file anew for each question, so the answers come from the disk. The occurrence
        // counts from 0 for tags that can be there more than once.
        const auto text = [&](CTagIPTC::DataSet dataSet, int occurrence = 0) {
            return CRawImageFile(spec).GetIPTCTag(dataSet, occurrence).GetText();
        };
        ChooseFolder(user, spec.GetPath());
        CWnd& window = OpenProperties(user, 0);
        EXPECT_EQ(TextOf(window, kDevice), "Solvane 40 - Contax 645");
        // The capture has an exposure time and a sensitivity but no aperture, and the missing
        // value has to leave its field empty. This gives the two commas with nothing between them.
        EXPECT_EQ(
            TextOf(window, kExposureTime) + ", " + TextOf(window, kAperture) + ", " + TextOf(window, kIso),
            "1/60, , 100");

        // The caption is visited but not changed before the byline is filled in. It must not be
        // written, and the line end shows it: stored from the field it would become "\r\n", as it
        // does after the real edit further down.
        user.Click(Caption(window));
        user.Enter(user.Control(window, kByline), "Åsa Lind");
        EXPECT_EQ(text(CTagIPTC::kByline), "Åsa Lind");
        EXPECT_EQ(text(CTagIPTC::kCaption), "Two\nlines");

        // Removes "lake", the first row. The joined text "boat|" means that "boat" is now the
        // first keyword and that no text follows it.
        ClickRow(user, window, kKeywords, 0);
        user.Click(user.Control(window, "Remove"));
        EXPECT_EQ(text(CTagIPTC::kKeywords, 0) + "|" + text(CTagIPTC::kKeywords, 1), "boat|");

        // A field that still has the focus counts when the window closes.
        user.Click(Caption(window));
        // Control+End puts the cursor behind the last line, so the new line is added and nothing
        // is replaced.
        user.Press(VK_END, User::kControl);
        user.Press(VK_RETURN);
        user.Type("more");
        user.Press('W', User::kControl);
        user.WaitUntilIdle();
        EXPECT_FALSE(window.IsWindowVisible());
        EXPECT_EQ(text(CTagIPTC::kCaption), "Two\r\nlines\r\nmore");

        // A second object holds the file open for writing, so the window can't store its text.
        // That must be told, and the file must keep the old byline.
        CRawImageFile otherWriter(spec);
        ASSERT_TRUE(otherWriter.Open(CRawImageFile::kReadWrite));
        user.ExpectBox("read/write operation failed");
        user.Enter(user.Control(OpenProperties(user, 0), kByline), "Somebody");
        user.WaitUntilIdle();
        EXPECT_EQ(text(CTagIPTC::kByline), "Åsa Lind");

        // What was typed is still there, and stored as soon as that is possible.
        otherWriter.Close();
        EXPECT_EQ(TextOf(window, kByline), "Somebody");
        // The byline is pending from the failed attempt. Leaving another field, here the caption,
        // is enough to store it, without typing it again.
        user.Click(Caption(window));
        user.Press(VK_TAB);
        user.WaitUntilIdle();
        EXPECT_EQ(text(CTagIPTC::kByline), "Somebody");

        SetFileReadOnly(spec.GetFullPath(), true);
        user.Click(user.Control(window, kByline));
        user.Press('A', User::kControl);
        user.Type("Ann");
        // The first time the user can still copy the text, the second time it's given up.
        for (const auto& [isOpen, shown] : {std::pair{true, "Ann"}, {false, "Somebody"}}) {
            user.ExpectBox("write-protected");
            user.Press('W', User::kControl);
            user.WaitUntilIdle();
            EXPECT_EQ(window.IsWindowVisible(), isOpen);
            EXPECT_EQ(TextOf(window, kByline), shown);
        }
        SetFileReadOnly(spec.GetFullPath(), false);
        // With the protection gone, opening the window again must not store "Ann" after all, since
        // it was given up.
        OpenProperties(user, 0);
        EXPECT_EQ(text(CTagIPTC::kByline), "Somebody");

        // The program ends while this is being typed, but not while it would be lost.
        user.Click(Caption(window));
        user.Type("Unfinished");
        SetFileReadOnly(spec.GetFullPath(), true);
        user.ExpectBox("write-protected");
        // The file is protected, so the wish to quit is answered with the box and the program goes
        // on. The protection is taken off afterwards, and the caption can be stored when the
        // journey ends.
        user.Press('Q', User::kControl);
        user.WaitUntilIdle();
        SetFileReadOnly(spec.GetFullPath(), false);
    });
    std::ostringstream bytes;
    // The program has ended here, so the file is read with a plain stream instead of the program's
    // own classes. Finding the text anywhere in the bytes is enough.
    bytes << std::ifstream(HostInHome("day/one.qvx")).rdbuf();
    EXPECT_NE(bytes.str().find("Unfinished"), std::string::npos);
}

TEST_F(Properties, UndoTakesBackWhatIsTypedAndLeavesThePicture) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        ShowFirstMirrored(user);
        WaitForPicture(user);
        CWnd& window = OpenProperties(user, 0);
        // Two fields of the properties window and the search field of the browser. In each of them
        // Control+Z must take back the typed letter and leave the mirrored picture alone.
        CWnd* fields[] = {&Caption(window), &user.Control(window, kByline),
                          &user.Control(Browser(), kSearch)};
        for (CWnd* field : fields) {
            const CString before = field->GetWindowText();
            user.Click(*field);
            user.Type("x");
            EXPECT_NE(field->GetWindowText(), before);
            user.Press('Z', User::kControl);
            EXPECT_EQ(field->GetWindowText(), before);
            EXPECT_TRUE(GetImageDescription()->GetMirror());
        }
        // With the main window in front the same keys mean the picture again, and the mirror is
        // undone. This also shows that the change could have been undone all along, so the checks
        // in the loop weren't empty.
        user.Do([&] { user.MainWindow().SetForegroundWindow(); });
        user.Press('Z', User::kControl);
        EXPECT_FALSE(GetImageDescription()->GetMirror());
    });
}

TEST_F(Properties, TheDefaultSettingSurvivesADeletion) {
    // Both values are set before Run, which starts the program with them.
    m_screenSize = {1280, 800};
    m_screenScale = 2;
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        // Lists the names of the settings as they are in the file and marks the default one with
        // "!".
        const auto settings = [] {
            CRawImageFile file(InFolder("one.qvx"));
            Names names;
            for (int index = 0; index < file.GetSettingCount(); ++index)
                names.push_back(file.GetSetting(index)->GetName() +
                                (index == file.GetCurrentIndex() ? "!" : ""));
            return names;
        };
        CWnd& window = OpenProperties(user, 0);
        user.Press(VK_F10);
        // Adding a setting appends it and leaves the default where it was, on "Second". The next
        // click makes the new one the default without selecting it first, so the added row has to
        // be the selected one.
        user.Click(user.Control(window, "Add Current"));
        EXPECT_THAT(settings(), ElementsAre("First", "Second!", "* one"));
        user.Click(user.Control(window, "Make Default"));
        EXPECT_THAT(settings(), ElementsAre("First", "Second", "* one!"));

        ClickRow(user, window, kSettings, 1);
        user.Click(user.Control(window, "Show"));
        WaitForPicture(user);
        // The contrast of 20 identifies "Second", the setting of the clicked row 1.
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 20);
        user.Do([&] {
            Browser().SetForegroundWindow();
            window.SetForegroundWindow();
        });
        user.SavePicture("properties_history");

        // Rows 0 and 2 are selected, which are "First" and the default "* one". The deletion takes
        // "First" and spares the default.
        ClickRow(user, window, kSettings, 0);
        ClickRow(user, window, kSettings, 2, User::kControl);
        user.ExpectBox("delete the selected settings", IDYES);
        user.Press(VK_DELETE);
        EXPECT_THAT(settings(), ElementsAre("Second", "* one!"));
        // The picture was shown with "Second", at index 1. With "First" gone that setting has
        // moved to index 0, and the shown picture has to follow it, or its next change would be
        // stored in the wrong setting.
        EXPECT_EQ(Flow().GetSettingIndex(), 0);
    });
}

TEST_F(Properties, ADefaultSettingStaysItWhenTheShownPictureHasChanges) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        ShowFirstMirrored(user);
        CWnd& window = OpenProperties(user, 0);
        user.Press(VK_F10);
        ClickRow(user, window, kSettings, 0);
        user.Click(user.Control(window, "Make Default"));
        // Showing another picture stores the pending mirror of the first one. It is added as a
        // third setting but must not take the default from "First", which the user has chosen in
        // the meantime.
        user.Do([] { Form().ShowImage(InFolder("two.qvx")); });
        WaitForPicture(user);
        CRawImageFile file(InFolder("one.qvx"));
        EXPECT_EQ(file.GetCurrentSetting()->GetName(), "First");
        EXPECT_EQ(file.GetSettingCount(), 3) << "with the mirrored one";
    });
}

TEST_F(Properties, TheLooksOfTheShownPictureAreThereWhenTheBrowserHasGoneOn) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        // Kept now, because InFolder goes by the folder that the browser shows, and that changes
        // below while the picture stays on the screen.
        const CFileSpec shown = InFolder("one.qvx");
        ShowFirstMirrored(user);
        ChooseFolder(user, MakeFolder("next", {"two"}));
        // Choosing another look stores the mirror as a setting of its own, behind the two that the
        // file had. It can then be found at index 2 and chosen by its name, although the browser
        // is in another folder.
        user.Select(user.Control(Form(), kSetupCombo), "First");
        EXPECT_FALSE(GetImageDescription()->GetMirror());
        CRawImageFile file(shown);
        ASSERT_EQ(file.GetSettingCount(), 3);
        user.Select(user.Control(Form(), kSetupCombo), file.GetSetting(2)->GetName());
        EXPECT_TRUE(GetImageDescription()->GetMirror());
    });
}

TEST_F(Properties, AnotherLookInTheSetupListLeavesTheChangesInTheirOwn) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        ShowFirstMirrored(user);
        user.Select(user.Control(Form(), kSetupCombo), "First");
        EXPECT_FALSE(GetImageDescription()->GetMirror());
        CRawImageFile file(InFolder("one.qvx"));
        ASSERT_EQ(file.GetSettingCount(), 3);
        EXPECT_TRUE(file.GetSetting(2)->GetDescription()->GetMirror());
        // What is on the screen is saved.
        EXPECT_FALSE(Flow().CopySettingAsSeen(file)->GetDescription()->GetMirror());
        user.Select(user.Control(Form(), kSetupCombo), file.GetSetting(2)->GetName());
        EXPECT_TRUE(GetImageDescription()->GetMirror());

        // A setup that was only tried leaves nothing; work that began with it does.
        for (const auto& [contrast, count] : {std::pair(0, 3), std::pair(27, 4)}) {
            user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
            if (contrast) user.Do([contrast] { GetImageCorrection()->SetContrast(contrast); });
            user.Select(user.Control(Form(), kSetupCombo), "First");
            EXPECT_NE(GetImageCorrection()->GetContrast(), 27);
            CRawImageFile changed(InFolder("one.qvx"));
            ASSERT_EQ(changed.GetSettingCount(), count);
            // Both sides are true in the second round and false in the first, so one line checks
            // that the last setting has the 27 exactly when it was set.
            EXPECT_EQ(changed.GetSetting(count - 1)->GetCorrection()->GetContrast() == 27, contrast == 27);
        }
    });
}

// The shown look is the default one as soon as its changes are stored.
TEST_F(Properties, ANewDefaultSettingReplacesTheShownLookAndNoOther) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Show"));
        WaitForPicture(user);
        CRawImageFile before(InFolder("one.qvx"));
        // Picks a setting that isn't the default one, so that the shown look and the default
        // differ before the change.
        const std::int32_t other = before.GetCurrentIndex() == 0 ? 1 : 0;
        user.Select(user.Control(Form(), kSetupCombo), before.GetSetting(other)->GetName());
        user.Do([&] {
            // The contrast is changed and the job run in one step, so the job meets a change that
            // isn't stored yet.
            GetImageCorrection()->SetContrast(27);
            CThumbnailJobOptions options;
            options.m_JobScope = JobScope::kAll;
            options.m_bNeutralise = false;
            options.m_bApplySetting = true;
            options.m_SettingMode = JobSettingMode::kUpdateDefault;
            // The job's options own a copy of the default setting. The contrast of 33 is set in
            // the copy, and the object read from the file stays as it was.
            options.m_pSettingSource = std::make_unique<CImageSetting>(*before.GetCurrentSetting());
            options.m_pSettingSource->GetCorrection()->SetContrast(33);
            Form().GetThumbnailHandler()->RunModifyJob(options, nullptr, true);
        });
        user.WaitUntilIdle();
        CRawImageFile after(InFolder("one.qvx"));
        std::vector<int> contrasts;
        for (std::int32_t setting = 0; setting < after.GetSettingCount(); ++setting)
            contrasts.push_back(after.GetSetting(setting)->GetCorrection()->GetContrast());
        // The settings began with 10 and 20. The shown look with 27 was stored as a third and
        // became the default, and the job then replaced it by 33. So 27 is gone, while the two
        // older looks are untouched.
        EXPECT_THAT(contrasts, ElementsAre(10, 20, 33));
    });
}

TEST_F(Properties, AddCurrentKeepsTheFormerLookBesideTheNewOne) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"one"});
        {
            CRawImageFile file(MakeFileSpec(folder + "one.qvx"));
            // Keeps the file open for writing over both the removal and the save, and closes it at
            // the end of the block.
            const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
            // One setting remains, so the look that was there before has no second one to stand in
            // for it if it gets overwritten.
            file.RemoveSetting(1);
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
        }
        ChooseFolder(user, folder);
        ShowFirstMirrored(user);
        CWnd& window = OpenProperties(user, 0);
        user.Press(VK_F10);
        user.Click(user.Control(window, "Add Current"));
        // Neither does what is changed afterwards take it away.
        user.Do([] { GetImageCorrection()->SetContrast(27); });
        // Showing the added look leaves the one with contrast 27, which has to be stored on the
        // way. The file then has three: the former one without the mirror, the added one with it,
        // and the later change.
        ClickRow(user, window, kSettings, 1);
        user.Click(user.Control(window, "Show"));
        WaitForPicture(user);
        CRawImageFile file(InFolder("one.qvx"));
        ASSERT_EQ(file.GetSettingCount(), 3);
        EXPECT_FALSE(file.GetSetting(0)->GetDescription()->GetMirror());
        EXPECT_TRUE(file.GetSetting(1)->GetDescription()->GetMirror());
        EXPECT_EQ(file.GetSetting(2)->GetCorrection()->GetContrast(), 27);
    });
}

TEST_F(Properties, AddCurrentCropsTheSamePartOfALargerPictureAndOfAPortrait) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"one"});
        // The names are chosen for their order: sorted they are one, two, upright, wide, wider and
        // youth, which are the icons 0 to 5 used below.
        TestCapture(90, 70).Write(MakeFileSpec(folder + "two.qvx"));
        TestCapture(40, 50).Write(MakeFileSpec(folder + "upright.qvx"));
        TestCapture(70, 40).Write(MakeFileSpec(folder + "wide.qvx"));
        TestCapture(70, 40).Write(MakeFileSpec(folder + "wider.qvx"));
        TestCapture(40, 50).Write(MakeFileSpec(folder + "youth.qvx"));
        ChooseFolder(user, folder);
        user.Select(user.Control(Browser(), Viewer::kSortCombo), "Name");
        ClickIcon(user, 0);
        user.Click(user.Control(Browser(), "Show"));
        WaitForPicture(user);
        user.Do([] {
            // The crop is the right half and the lower two thirds. Of 40 by 30 pixels that is 20
            // by 20, starting at the fractions 0.5 and 0.33.
            CScanner& shown = *GetImageData()->GetActiveSource();
            GetImageDescription()->SetCrop(shown.GetMaxWidth() / 2, shown.GetMaxHeight() / 3,
                                           shown.GetMaxWidth(), shown.GetMaxHeight());
        });
        // Adds the shown look to another picture and returns the crop stored there as fractions of
        // that picture. The pictures have two settings of their own, so the added one is at index
        // 2. The window is closed again to have one at a time.
        const auto addCurrent = [&](int icon, const char* name) {
            CWnd& window = OpenProperties(user, icon);
            user.Press(VK_F10);
            user.Click(user.Control(window, "Add Current"));
            user.Do([&] { window.SendMessage(WM_CLOSE); });
            CRawImageFile file(InFolder(name));
            return GetCropFractions(*file.GetSetting(2)->GetDescription(), file);
        };
        // A larger picture of the same shape gets the same fractions, whatever its number of
        // pixels.
        const CropFractions crop = addCurrent(1, "two.qvx");
        EXPECT_NEAR(crop.m_CropX0, 0.5, 0.05);
        EXPECT_NEAR(crop.m_CropY0, 0.33, 0.05);
        EXPECT_NEAR(crop.m_CropX1, 1, 0.05);
        // In a portrait the two directions change places: the 0.33 that was vertical becomes
        // horizontal, and the 0.5 vertical.
        const CropFractions upright = addCurrent(2, "upright.qvx");
        EXPECT_NEAR(upright.m_CropX0, 0.33, 0.05);
        EXPECT_NEAR(upright.m_CropY0, 0.5, 0.05);
        const CropFractions wide = addCurrent(3, "wide.qvx");
        // The picture has another shape, so equal fractions would distort the crop. Multiplied by
        // its 60 by 30 pixels, the fractions have to give 20 by 20 again.
        EXPECT_NEAR((wide.m_CropX1 - wide.m_CropX0) * 60, 20, 1) << "as many pixels as in the shown one";
        EXPECT_NEAR((wide.m_CropY1 - wide.m_CropY0) * 30, 20, 1);

        // The crop now covers the whole picture, which means no crop. It must not turn into one on
        // a picture of another shape, where the same number of pixels would cut something off.
        user.Do([] {
            CScanner& shown = *GetImageData()->GetActiveSource();
            GetImageDescription()->SetCrop(0, 0, shown.GetMaxWidth(), shown.GetMaxHeight());
            GetImageDescription()->SetZoom(60);
        });
        EXPECT_FALSE(IsCrop(addCurrent(4, "wider.qvx"))) << "a whole picture of another shape";
        CRawImageFile file(InFolder("wider.qvx"));
        // The zoom is adjusted to keep the width: 60 percent of 40 pixels are 24, and 24 of 60
        // pixels are 40 percent.
        EXPECT_NEAR(file.GetSetting(2)->GetDescription()->GetZoom(), 40, 0.1) << "60 pixels as wide as 40";

        // Turned by hand it looks like a portrait, and so does its crop.
        user.Do([] {
            CScanner& shown = *GetImageData()->GetActiveSource();
            // Turned by 90 degrees, the lower left quarter of the picture appears at the top left.
            // In a file that is upright by itself the crop therefore has to start at 0 and 0.
            GetImageDescription()->SetRotation(90);
            GetImageDescription()->SetCrop(0, shown.GetMaxHeight() / 2, shown.GetMaxWidth() / 2,
                                           shown.GetMaxHeight());
        });
        const CropFractions topLeft = addCurrent(5, "youth.qvx");
        EXPECT_NEAR(topLeft.m_CropX0, 0, 0.05);
        EXPECT_NEAR(topLeft.m_CropY0, 0, 0.05);
    });
}

TEST_F(Properties, EscapeGivesUpTheTextThatIsBeingTyped) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one"}));
        const auto readByline = [this] {
            CRawImageFile file(InFolder("one.qvx"));
            return file.GetIPTCTag(CTagIPTC::kByline).GetText();
        };
        CWnd& window = OpenProperties(user, 0);
        user.Enter(user.Control(window, kByline), "Zoe Mueller");
        // The first text has to be in the file before the second one is typed, so that there is a
        // stored value which the dropped "x" could have overwritten.
        user.WaitUntil([&] { return readByline() == "Zoe Mueller"; });
        user.Click(user.Control(window, kByline));
        user.Press('A', User::kControl);
        user.Type("x");
        user.Press(VK_ESCAPE);
        user.WaitUntilIdle();
        EXPECT_EQ(readByline(), "Zoe Mueller");
    });
}

TEST_F(Properties, ClosingGivesTheKeysBackToTheThumbnails) {
    Run([&](User& user) {
        ChooseFolder(user, MakeFolder("day", {"one", "two"}));
        OpenProperties(user, 0);
        // Escape closes the window. The next keys have to reach the thumbnails with the first one
        // still selected: Right goes on to "two" and A approves it. If they were lost or the
        // selection had moved, the wrong picture or none would be approved.
        user.Press(VK_ESCAPE);
        user.Press(VK_RIGHT);
        user.Press('A');
        EXPECT_FALSE(CRawImageFile(InFolder("one.qvx")).IsApproved());
        EXPECT_TRUE(CRawImageFile(InFolder("two.qvx")).IsApproved());
    });
}

TEST_F(Properties, ManyWindowsStayOnTheScreen) {
    m_screenSize = {1000, 700};
    Run([&](User& user) {
        Names names;
        // Fifteen pictures, "a" to "o", enough for windows that are each placed a little further
        // on to run off a screen of this size.
        for (char letter = 'a'; letter < 'a' + 15; ++letter)
            names.emplace_back(1, letter);
        ChooseFolder(user, MakeFolder("day", names));
        ClickIcon(user, 0);
        user.Press('A', User::kControl);
        user.Press('I', User::kControl);
        user.WaitUntilIdle();
        const CRect screen({0, 0}, m_screenSize);
        for (const std::string& name : names) {
            const CRect place = user.WaitForWindow("Properties - " + name).GetWindowRect();
            // The part of the window that lies on the screen equals the whole window just when
            // nothing sticks out.
            EXPECT_EQ(place & screen, place) << name;
        }
    });
}

TEST_F(Properties, AScanShowsItsResolutionAndBothWindowsFollowTheirSize) {
    Run([&](User& user) {
        const CString folder = MakeFolder("day", {"b", "c", "d", "e", "f", "g"});
        TestCapture scan;
        // Starts from an empty description instead of the one a test capture has, so that no
        // exposure data is left over beside the values of the scan.
        scan.source = CSourceInfo();
        scan.source.SetSourceKind(RawSourceKind::kFilmScan);
        scan.source.SetDateTime(CDateTime(2001, 2, 3, 4, 5, 6));
        scan.source.SetDeviceModel(5);
        scan.source.SetScanValueA(-1);
        scan.source.SetScanValueB(3200);
        scan.Write(MakeFileSpec(folder + "scan.qvx"));
        ChooseFolder(user, folder);
        // The same seven pictures in two widths: the wider window has to rearrange them from four
        // columns to six.
        for (const auto& [width, columns] : {std::pair(640, 4), {830, 6}}) {
            user.Do([&] { Browser().SetWindowPos(nullptr, 620, 60, width, 560, SWP_NOZORDER); });
            user.WaitUntilIdle();
            EXPECT_EQ(Browser().GetIconViewer()->GetColumns(), columns);
        }

        // Icon 0 is the scan here. Sorted by name it would be the last one, so this test doesn't
        // choose that order as others do.
        CWnd& window = OpenProperties(user, 0);
        // For a scan the aperture field is used for the resolution and the label beside it changes
        // to PPI. The sensitivity means nothing for a scan, so its field is hidden.
        EXPECT_EQ(TextOf(window, kAperture), "3200");
        EXPECT_EQ(TextOf(window, 1681), "PPI");
        EXPECT_FALSE(window.GetDescendantWindow(kIso)->IsWindowVisible());
        const CRect before = window.GetWindowRect();
        const int captionHeight = Caption(window).GetWindowRect().Height();
        user.Do([&] {
            window.SetWindowPos(nullptr, 40, 40, before.Width(), before.Height() + 90, SWP_NOZORDER);
        });
        user.WaitUntilIdle();
        // The whole gain in height goes to the caption: 90 pixels more for the window are 90 more
        // for the field.
        EXPECT_EQ(Caption(window).GetWindowRect().Height(), captionHeight + 90);
        user.SavePicture("scan_properties");
    });
}

TEST_F(Properties, TheTipShowsATextThatLooksLikeATag) {
    Run([&](User& user) {
        const CFileSpec spec = MakeFileSpec(MakeFolder("day", {"one"}) + "one.qvx");
        OpenBrowser(user);
        CRawImageFile file(spec);
        CSourceInfo source = *file.ReadSourceInfo();
        // Both a tag and an entity, since the tip has to show them as they stand. Taken for
        // markup, "<b>" would vanish and "&lt;" would turn into "<".
        source.SetSoftware("<b>&lt;");
        ASSERT_EQ(file.WriteSourceInfo(source), RawFileStatus::kOK);
        CPPToolTip tip;
        tip.Create(&Form());
        // 39 << 20 is 39 times 1,048,576 bytes, which the tip has to show as "39 MB".
        tip.AddTool(&View(), BuildIconInfoText(file, 39 << 20, true, Form()));
        tip.ShowTip(&View(), {10, 10});
        EXPECT_THAT(tip.GetShownText().String(),
                    testing::AllOf(HasSubstr("<b>&lt;"), HasSubstr("40 x 30    39 MB")));
    });
}

}  // namespace
