// What the viewer shows and prints, and how mouse and keys select in it.
#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QTimer>
#include <chrono>
#include <ctime>

#include "platform/window/drawing/look.h"
#include "platform/window/printing.h"
#include "tests/journeys/viewer/viewer_journey.h"
#include "tests/support/output_of.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Drives the thumbnail viewer as a user would, and compares what it lists, selects, paints and
// prints with values worked out beforehand. The first test checks the cell arithmetic of the grid
// without a window. The others hand a script to Run, which fills a folder with two-coloured
// captures, clicks, presses keys or changes files, and reads the result back from the viewer, from
// the pixels of a snapshot or from the text of a PDF. Icons are addressed by index, so the scripts
// wait for the list where files come or go. The last two print timings and run only on request.
bool IsRed(COLORREF colour) {
    return GetRValue(colour) > 2 * GetBValue(colour) && GetRValue(colour) > 130;
}
// The sample's blue of 40, 70, 200 passes with 200 > 80 and 200 > 130, and its red of 200, 60, 40
// fails, as 40 is not above 400.
bool IsBlue(COLORREF colour) {
    return GetBValue(colour) > 2 * GetRValue(colour) && GetBValue(colour) > 130;
}

// Small cells are 85 by 107 and repeat every 91 by 113 pixels after a margin of 6. The width of
// 363 is one short of four steps of 91, so there are three columns, and eight icons make rows of
// 3, 3 and 2. Cell 4 is in column 1 of row 1: left 6 + 91 = 97, top 6 + 113 = 119.
TEST(IconGrid, PlacesAndFindsCells) {
    const CIconGrid grid(IconSize::kSmall, 8, 3 * 91 + 90);
    EXPECT_EQ(grid.GetCellRect(4), CRect(97, 119, 182, 226));
    EXPECT_EQ(grid.GetTotalHeight(), 6 + 3 * 113);
    EXPECT_EQ(grid.HitTest({97, 119}), 4);
    // The right edge is not part of a cell: cell 4 covers x from 97 to 181, and 182 falls in the
    // gap before cell 5, which begins at 188.
    EXPECT_EQ(grid.HitTest({182, 119}), kNoIcon);
    // This point is inside column 2 of row 2, but that cell would have index 8, and the indexes
    // end at 7.
    EXPECT_EQ(grid.HitTest({200, 240}), kNoIcon);
    // The rectangle starts right of column 0, which ends at 91. It touches row 0 with its first
    // line, 112, and row 2 with its last, 232, so all three rows count. Index 8 would be met too,
    // but does not exist.
    EXPECT_THAT(grid.GetCellsMeeting({100, 112, 500, 233}), ElementsAre(1, 2, 4, 5, 7));
    // A width without room for a cell, even a negative one, still gives one column, so five icons
    // take five rows.
    EXPECT_EQ(CIconGrid(IconSize::kLarge, 5, -20).GetRows(), 5);
    // Without icons the height is still that of one row: 182 for a medium cell, with a margin of 6
    // above and below.
    EXPECT_EQ(CIconGrid(IconSize::kMedium, 0, 900).GetTotalHeight(), 12 + 182);

    using enum CIconGrid::Direction;
    // The rows are 0 1 2, 3 4 5 and 6 7. Left and right run through the indexes and wrap at both
    // ends. Up and down stay in their column and wrap there, so 1 goes up to 7. Column 2 has no
    // third cell: up from 2 and down from 5 lead to the missing index 8 and give kNoIcon, not some
    // icon nearby.
    const std::tuple<int, CIconGrid::Direction, int> steps[] = {
        {0, kLeft, 7}, {3, kLeft, 2},     {7, kRight, 0},      {2, kRight, 3}, {1, kUp, 7},
        {4, kUp, 1},   {2, kUp, kNoIcon}, {5, kDown, kNoIcon}, {7, kDown, 1},  {3, kDown, 6}};
    for (const auto& [from, direction, to] : steps)
        EXPECT_EQ(grid.GetNeighbour(from, direction), to) << from;
}

TEST_F(ViewerJourney, ASelectionOfOneFollowsThePictureOnTheScreen) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c", "d"});
        user.DoubleClick(Icons(), Middle(1));
        WaitForPicture(user);
        user.Choose("Next Image");
        WaitForPicture(user);
        EXPECT_THAT(Selected(), ElementsAre("c"));
        // Now c is on the screen while a is selected. The next step must leave this selection
        // alone, because it follows only when the selected picture is the one shown.
        ClickIcon(user, 0);
        user.Choose("Next Image");
        WaitForPicture(user);
        EXPECT_THAT(Selected(), ElementsAre("a")) << "it was another one";
    });
}

TEST_F(ViewerJourney, MouseAndKeysSelect) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c", "d", "e", "f"});
        // The steps below rely on this layout: a b c d in the first row, e f in the second, and
        // the places of indexes 6 and 7 as empty ground.
        ASSERT_EQ(Icons().GetColumns(), 4);
        ClickIcon(user, 1);
        ClickIcon(user, 3, User::kShift);
        EXPECT_THAT(Selected(), ElementsAre("b", "c", "d"));
        // The button is for a single picture: disabled with three selected, enabled again after
        // the next plain click.
        EXPECT_FALSE(Window().GetDlgItem(Viewer::kShowButton)->IsWindowEnabled());
        ClickIcon(user, 2, User::kControl);
        EXPECT_THAT(Selected(), ElementsAre("b", "d"));
        ClickIcon(user, 1);
        EXPECT_TRUE(Window().GetDlgItem(Viewer::kShowButton)->IsWindowEnabled());
        // From b, index 1, down leads to index 5, which is f. Right wraps from there to index 0,
        // and Shift adds a to f without taking the icons between them.
        user.Press(VK_DOWN);
        user.Press(VK_RIGHT, User::kShift);
        EXPECT_THAT(Selected(), ElementsAre("a", "f"));
        user.Press(VK_END);
        EXPECT_THAT(Selected(), ElementsAre("f"));

        // The drag starts on empty ground, so it spans a selection rectangle instead of moving a
        // picture. From the place of index 7 to the middle of c it meets columns 2 and 3 of both
        // rows, where only c and d have icons.
        user.Drag(Icons(), Middle(7), Middle(2));
        EXPECT_THAT(Selected(), ElementsAre("c", "d"));
        user.Click(Icons(), Middle(7));
        EXPECT_THAT(Selected(), IsEmpty());

        // A picture that is not selected is dragged alone.
        ClickIcon(user, 1);
        ClickIcon(user, 2, User::kControl);
        user.Drag(Icons(), Middle(4), View(), {View().GetClientRect().right - 50, 50});
        WaitForPicture(user);
        EXPECT_THAT(Selected(), ElementsAre("e"));

        user.RightClick(Icons(), Middle(4));
        user.SavePicture("viewer_menu");
        user.ChooseFromPopup("Approve");
        user.WaitUntilIdle();
        EXPECT_THAT(Selected(), ElementsAre("e"));
        EXPECT_TRUE(CRawImageFile(File("e.qvx")).IsApproved());
        // Left goes from e, index 4, across the row end to d, index 3: the menu command has left
        // the focus where it was.
        user.Press(VK_LEFT);
        EXPECT_THAT(Selected(), ElementsAre("d"));
        user.Press('A', User::kControl);
        EXPECT_EQ(Icons().CountSelected(), 6);
        // Goes back to one selected icon first, or the 6 below could be left over from Ctrl+A.
        ClickIcon(user, 1);
        user.Choose("Edit > Select All", &Window());
        EXPECT_EQ(Icons().CountSelected(), 6);
    });
}

TEST_F(ViewerJourney, TheKeysGoOnFromThePictureWhereverTheListMovesIt) {
    Run([&](User& user) {
        Open(user, Numbered(60));
        ClickIcon(user, 9);
        // The new names sort before the p names, so p0009 moves from index 9 to 12 and p0011 to
        // 14. The Shift click must take its range from p0009, and not from index 9, which now
        // holds p0006.
        MakeFiles({"a", "b", "c"});
        user.WaitUntil([] { return Listed().size() == 63; });
        ClickIcon(user, 14, User::kShift);
        EXPECT_THAT(Selected(), ElementsAre("p0009", "p0010", "p0011"));
        fs::remove(Host("a.qvx"));
        user.WaitUntil([] { return Listed().size() == 62; });
        // The key goes on from p0009, where the range began, and not from p0011, where it was
        // clicked to. The removal of a has meanwhile moved p0009 to index 11.
        user.Press(VK_RIGHT);
        EXPECT_THAT(Selected(), ElementsAre("p0010"));

        // At the other end of the list it is still in view.
        const auto whereItIs = [] {
            // Middle gives a point in client coordinates, so an icon that has been scrolled away
            // falls outside the client rectangle.
            const int index = Icons().GetFocusIndex();
            return Icons().GetClientRect().PtInRect(Middle(index)) ? Listed()[index] : "out of view";
        };
        user.Do([] {
            // Descending order puts the p names first and c and b last, which takes p0010 from
            // index 12 to 49.
            Icons().SetSortType(IconSortType::kNameDescending);
            Icons().SortIcons();
        });
        EXPECT_EQ(whereItIs(), "p0010");
        // Renamed outside the program, the picture jumps from near the end to the front of the
        // list, and the focus has to go with it under the new name.
        fs::rename(Host("p0010.qvx"), Host("z.qvx"));
        user.WaitUntil([] { return Listed().front() == "z"; });
        EXPECT_EQ(whereItIs(), "z");

        // The one that has moved up comes next.
        user.Press(VK_DOWN);
        // Down has led from z, index 0, to index 4, p0056, which is deleted here. Then p0055 moves
        // up to index 4, and right must select it. Counting on from index 4 would skip it and give
        // p0054.
        user.Click(user.Control(Window(), Viewer::kDeleteButton), User::kMiddle, User::kShift);
        user.WaitUntilIdle();
        EXPECT_THAT(Selected(), IsEmpty());
        user.Press(VK_RIGHT);
        EXPECT_THAT(Selected(), ElementsAre("p0055"));
    });
}

TEST_F(ViewerJourney, CellsShowThumbnailsBadgesAndCrops) {
    m_screenScale = 2;
    Run([&](User& user) {
        MakeFiles({"b turned", "c, a name that is too long & more", "d снимок"});
        {
            // The left half of the picture, which the turn brings to the top.
            CRawImageFile turned(File("b turned.qvx"));
            // Written into the file before the viewer lists it, so the viewer learns of the crop,
            // the turn and the approval from the file alone.
            CImageDescription& description = *turned.GetCurrentSetting()->GetDescription();
            description.SetResolution(254);
            description.SetCrop(0, 0, 0.2f, 0.3f);
            description.SetRotation(90);
            ASSERT_EQ(turned.SaveChanges(), RawFileStatus::kOK);
            ASSERT_TRUE(turned.SetApproved(true));
        }
        // Together with the three files made above, name order gives a the index 0, "b turned" 1,
        // the long name 2 and the last one 3.
        Open(user, {"a"});
        ClickIcon(user, 2);
        user.Do([&] {
            Icons().SetCurrentFile(File("a.qvx"), true, false);
            Icons().SetProgressValue(6, File("a.qvx"));
            Icons().SetShowCropMask(true);
        });
        WaitForThumbnails(user, 4);
        user.SavePicture("viewer_cells");

        // The points are offsets from the middle of a cell: up left and down right for the two
        // colours of the picture, and 28 straight down for the ground of the cell, which is
        // kAccent at the clicked icon 2 and kPanel at icon 0.
        const auto screen = user.TakeSnapshot(Icons());
        EXPECT_TRUE(IsRed(screen(Middle(0) + CSize(-34, -22))));
        EXPECT_TRUE(IsBlue(screen(Middle(0) + CSize(34, 22))));
        EXPECT_EQ(screen(Middle(0) + CSize(0, 28)), Look::kPanel);
        EXPECT_EQ(screen(Middle(2) + CSize(0, 28)), Look::kAccent);
        // The turn brings red to the top and blue to the bottom. The crop keeps the red half, so
        // its mask must stop the lower half from showing as blue.
        EXPECT_TRUE(IsRed(screen(Middle(1) + CSize(10, -20))));
        EXPECT_FALSE(IsBlue(screen(Middle(1) + CSize(10, 20))));
        const auto badge = [&](int index) {
            return screen({Icons().GetIconRect(index).left + 11, Icons().GetIconRect(index).bottom - 26});
        };
        // Icon 1 was approved above; icon 0 was not, so it must have another colour at the same
        // place.
        EXPECT_EQ(badge(1), RGB(0x2e, 0x9e, 0x5b));
        EXPECT_NE(badge(0), badge(1));

        user.Select(user.Control(Window(), Viewer::kSizeCombo), "Medium");
        // Medium cells are 170 by 182. Icon 2 is at the left margin of the second row, 6 + 182 + 6
        // = 194 down, so there are two columns.
        EXPECT_EQ(Icons().GetIconRect(2), CRect(6, 194, 176, 376));
        user.SavePicture("viewer_medium");
        // This is too narrow for a large cell, so choosing that size has to widen the window until
        // one column fits.
        user.Do([] { Window().MoveWindow(0, 0, 100, 100); });
        user.Select(user.Control(Window(), Viewer::kSizeCombo), "Large");
        EXPECT_LE(Icons().GetIconRect(0).right, Icons().GetClientRect().right);
        user.Do([] { Window().MoveWindow(-200, 0, 900, 400); });
        user.Select(user.Control(Window(), Viewer::kSizeCombo), "Small");
        EXPECT_LT(Window().GetWindowRect().left, 0) << "it is wide enough, so it stays";
    });
}

TEST_F(ViewerJourney, ThumbnailsComeAlthoughTheOtherWindowHasEndedTheirReading) {
    Run([&](User& user) {
        Open(user, Numbered(20));
        WaitForThumbnails(user, 20);
        user.Do([] {
            CThumbnailHandlerPC& model = *Icons().GetThumbnailHandler();
            ASSERT_FALSE(model.QueueThumbnailReads(1)) << "or idle time would read them too";
            for (int index = 0; index < 20; ++index)
                model.GetImage(index)->InvalidateThumbnail();
            // The repaint asks again for the thumbnails in view, and DeleteTasks takes those reads
            // away before they are done. The viewer has to notice this and ask once more for the
            // 16 in its first four rows.
            Icons().RedrawWindow();
            ASSERT_GT(model.DeleteTasks(), 10);
        });
        WaitForThumbnails(user, 16);
    });
}

TEST_F(ViewerJourney, WhatWasOnlyScrolledPastIsNotReadFirst) {
    Run([&](User& user) {
        Open(user, Numbered(80));
        WaitForThumbnails(user, 80);
        user.Do([] {
            CThumbnailHandlerPC& model = *Icons().GetThumbnailHandler();
            // Nothing may be left for idle time to queue, so that the reads counted below come
            // from painting.
            ASSERT_FALSE(model.QueueThumbnailReads(1));
            for (int index = 0; index < 80; ++index)
                model.GetImage(index)->InvalidateThumbnail();
            // UpdateWindow paints at once, so every scroll position queues reads for what it
            // shows. Without it the scrolls would merge into one later paint, and too few reads
            // would be waiting.
            for (int index = 0; index < 80; ++index) {
                Icons().ScrollToPosition({0, Icons().GetIconRect(index).top});
                Icons().UpdateWindow();
            }
            const auto countWaiting = [] {
                return std::ssize(Flow().GetTaskManager().GetOpenTasks(TaskKind::kReadImageFiles));
            };
            ASSERT_GT(countWaiting(), 60);
            constexpr std::uintptr_t readerTimer = 6667;
            // SendMessage returns when the timer message has been handled, so the count can be
            // checked right away. By then the reads for icons that are out of view must be gone.
            Icons().SendMessage(WM_TIMER, readerTimer);
            EXPECT_LE(countWaiting(), Icons().CountVisibleIcons(false));
        });
    });
}

TEST_F(ViewerJourney, TheNextRunBeginsAtTheSameRow) {
    Run([&](User& user) {
        Open(user, Numbered(60));
        ClickIcon(user, 0);
        user.Press(VK_NEXT);
        user.Press(VK_NEXT);
        user.TurnWheel(Icons(), -5);
        // A small row takes 113 pixels. The keys and the wheel end near row 7 but not exactly on
        // it, so the position is then set to 7 * 113 = 791 for the second run to find.
        EXPECT_NEAR(Icons().GetScrollPosition().y, 7 * 113, 10);
        user.Do([] { Icons().ScrollToPosition({0, 7 * 113}); });
    });
    // There is no SetLocation here: the folder and the row must both come from what the first run
    // has stored. With four columns row 7 begins at index 7 * 4 = 28, hence p0028. The offset of
    // 12 steps over the margin of 6 into that cell.
    Run([&](User& user) {
        ShowWindow(user);
        WaitForList(user);
        EXPECT_EQ(
            Icons().GetIconFileSpec(Icons().HitTest(Icons().GetScrollPosition() + CSize(12, 12))).GetName(),
            "p0028.qvx");
    });
}

TEST_F(ViewerJourney, WhatWasSelectedIsPrintedThoughTheSelectionChangesMeanwhile) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c"});
        ClickIcon(user, 1);
        user.Do([&] {
            // The dialog is modal and runs an event loop of its own, so its steps are set up
            // before Ctrl+P and fire while it is open. SelectAll thus comes between the command
            // and the printing.
            QTimer::singleShot(500, [this] {
                QWidget* const dialog = QApplication::activeModalWidget();
                ASSERT_TRUE(dialog);
                Icons().SelectAll();
                dialog->findChild<QLineEdit*>("filename")
                    ->setText(QString::fromStdString(HostInHome("sheet.pdf")));
                qobject_cast<QDialog*>(dialog)->accept();
            });
        });
        user.Press('P', User::kControl);
        user.WaitUntil([&] { return std::filesystem::exists(HostInHome("sheet.pdf")); });
        user.WaitUntilIdle();
    });
    const std::string text = OutputOf("pdftotext " + HostInHome("sheet.pdf") + " - 2>&1");
    // The names are looked for as whole lines, because the letters a and b also occur in the
    // heading.
    EXPECT_THAT(text, AllOf(HasSubstr("\nb\n"), Not(HasSubstr("\na\n"))));
}

TEST_F(ViewerJourney, ContactSheetsHoldEveryCellWhole) {
    Run([&](User& user) {
        Open(user, Numbered(32));
        const auto print = [&](const char* name, int resolution, const char* command,
                               CSize paper = {210, 297}) {
            // This object must outlive the printing, which is why the lambda waits until the
            // program is idle before it returns. The paper is in millimetres, A4 unless given.
            const PrintToFile printer(InHome(name), resolution, 1, CPrintInfo::kUnknownPage, paper);
            user.RightClick(Icons(), Middle(1));
            user.ChooseFromPopup(command);
            user.WaitUntilIdle();
        };
        print("all.pdf", 600, "Print > All Images");
        // Adds p0006 to p0001, which the right click of the first print has selected. The later
        // right clicks hit p0001 again, now one of two selected icons, and leave both selected.
        ClickIcon(user, 6, User::kControl);
        print("selected.pdf", 300, "Print > Selected Images");
        user.Select(user.Control(Window(), Viewer::kSizeCombo), "Large");
        print("postcard.pdf", 300, "Print > Selected Images", {148, 105});
    });
    const auto readPage = [&](const char* name, int page) {
        const std::string number = std::to_string(page);
        return OutputOf("pdftotext -f " + number + " -l " + number + " " + HostInHome(name) + " - 2>&1");
    };
    // Five columns and six rows fit on A4.
    EXPECT_THAT(readPage("all.pdf", 1),
                AllOf(HasSubstr("Thumbnails - " + HostInHome("shoot")), HasSubstr("p0029"),
                      Not(HasSubstr("p0030")), HasSubstr("Page 1")));
    // At 30 to a page, 32 pictures leave p0030 and p0031 for the second.
    EXPECT_THAT(readPage("all.pdf", 2), AllOf(HasSubstr("p0030"), HasSubstr("p0031"), HasSubstr("Page 2")));
    EXPECT_THAT(readPage("selected.pdf", 1),
                AllOf(HasSubstr("p0001"), HasSubstr("p0006"), Not(HasSubstr("p0002"))));
    // A cell that is larger than the paper is made smaller.
    EXPECT_THAT(readPage("postcard.pdf", 2), AllOf(HasSubstr("p0006"), HasSubstr("Page 2")));
    // Also those that were never on the screen have their picture.
    const std::string images = OutputOf("pdfimages -list -f 2 -l 2 " + HostInHome("all.pdf"));
    // 300 by 200 is the full size of the sample's thumbnail. The two icons on this page are in row
    // 7 of the window, far below the rows it shows.
    EXPECT_THAT(images, testing::ContainsRegex("300 +200")) << images;
    // These pictures are for looking at; nothing is checked in them.
    if (const char* pictures = std::getenv("JOURNEY_PICTURES"))
        for (const std::string name : {"all", "postcard"})
            OutputOf("pdftoppm -png -r 90 " + HostInHome(name + ".pdf") + " " + pictures + "/sheet_" + name);
}

// A measurement, for --gtest_also_run_disabled_tests: milliseconds of the main thread, and of the wall clock
// where the user waits for the reader.
TEST_F(ViewerJourney, DISABLED_Speed) {
    for (const int count : {200, 2000}) {
        // Each count begins without the folder, since MakeFiles cannot copy over files that exist.
        fs::remove_all(Host(""));
        Run([&](User& user) {
            ShowWindow(user);
            WaitForList(user);
            MakeFiles(Numbered(count));
            const auto measure = [&](const char* what, int times, const std::function<void(int)>& action) {
                const auto now = [](clockid_t clock) {
                    timespec time;
                    clock_gettime(clock, &time);
                    return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
                };
                // The thread clock counts only the thread that reads it and the process clock all
                // threads together, so the difference between them is the work of the others. What
                // is printed is the average of one turn.
                const double wall = now(CLOCK_MONOTONIC), main = now(CLOCK_THREAD_CPUTIME_ID),
                             all = now(CLOCK_PROCESS_CPUTIME_ID);
                for (int turn = 0; turn < times; ++turn)
                    action(turn);
                std::printf("%4d files, %-12s wall %7.2f  main thread %7.2f  all threads %7.2f\n", count,
                            what, (now(CLOCK_MONOTONIC) - wall) / times,
                            (now(CLOCK_THREAD_CPUTIME_ID) - main) / times,
                            (now(CLOCK_PROCESS_CPUTIME_ID) - all) / times);
                std::fflush(stdout);
            };
            measure("first screen", 1, [&](int) {
                user.Do([&] { Icons().SetLocation(File(""), true); });
                WaitForThumbnails(user, 16);
            });
            user.Do([&] {
                measure("paint", 50, [](int) { Icons().RedrawWindow(); });
                measure("scroll", 50, [](int turn) {
                    // The position alternates between 0 and 30, so the view stays at the first
                    // rows.
                    Icons().ScrollToPosition({0, turn % 2 * 30});
                    Icons().UpdateWindow();
                });
                measure("select", 50, [](int) {
                    // Once the focus is on 1 it goes back and forth between 0 and 1, so every turn
                    // paints a changed selection without scrolling.
                    Icons().OnKeyDown(Icons().GetFocusIndex() == 1 ? VK_LEFT : VK_RIGHT, 1, 0);
                    Icons().UpdateWindow();
                });
                // The files are copied before the clock starts, one for each of the 20 turns. The
                // viewer is then told of them by a direct call.
                for (int turn = 0; turn < 20; ++turn)
                    MakeFiles({"z" + std::to_string(turn)});
                measure("arrival", 20, [&](int turn) {
                    Icons().On_ExploreFileAdded(File("z" + std::to_string(turn) + ".qvx").GetFullPath());
                    Icons().UpdateWindow();
                });
                // Leaves the folder, which the next count deletes, so that the next run does not
                // begin in it.
                Icons().SetLocation(MakeFileSpec(InHome("")), true);
            });
        });
    }
}

// The same for what a user waits for while the folder changes, in seconds by the clock.
TEST_F(ViewerJourney, DISABLED_SpeedOfChanges) {
    Run([&](User& user) {
        Open(user, Numbered(2000));
        const auto measure = [](const char* what, const std::function<void()>& action) {
            const auto start = std::chrono::steady_clock::now();
            action();
            const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
            std::printf("%-50s %7.3f s\n", what, time.count());
            std::fflush(stdout);
        };
        // Paints the whole list in steps of 300 pixels, so that reads are queued for all of it
        // when the click comes.
        for (int top = 0; top < Icons().GetTotalSize().cy; top += 300) {
            user.Do([top] {
                Icons().ScrollToPosition({0, top});
                Icons().UpdateWindow();
            });
        }
        measure("a click while thumbnails are read", [&] { ClickIcon(user, Icons().GetIconCount() - 1); });
        EXPECT_EQ(Icons().CountSelected(), 1);
        measure("the rest of the thumbnails",
                [&] { user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); }); });

        user.Press('A', User::kControl);
        measure("2000 are approved", [&] { user.Press('A'); });

        // All are written by another program, which closes them in the end.
        const Names arriving = Numbered(2060);
        // The streams stay open after the flush, so the captures are complete but not yet closed.
        // Clearing the vector closes them, and the time counts from there.
        std::vector<std::ofstream> writers;
        for (int number = 2000; number < 2060; ++number) {
            writers.emplace_back(Host(arriving[number] + ".qvx"), std::ios::binary);
            writers.back() << std::ifstream(GetSample(), std::ios::binary).rdbuf() << std::flush;
        }
        user.WaitUntilIdle();
        measure("60 arriving captures are listed", [&] {
            writers.clear();
            user.WaitUntil([] { return Icons().GetIconCount() == 2060; });
        });
        // Without what the disk needs for it, which is more.
        for (int number = 100; number < 700; ++number)
            fs::remove(Host(arriving[number] + ".qvx"));
        measure("600 removed outside the program", [&] {
            user.WaitUntil([] { return Icons().GetIconCount() == 1460; });
            user.WaitUntilIdle();
        });
        user.Do([] {
            // Leaves icon 0 alone selected, and the loop adds 1 to 499, which makes 500. The
            // buttons are brought up to date afterwards, as the delete button is clicked next. Of
            // the 1460 icons 960 then remain.
            Icons().SelectIconsInRect(Icons().GetIconRect(0), false);
            for (int index = 1; index < 500; ++index)
                Icons().SelectIcon(true, index);
            Icons().UpdateWindowButtons();
        });
        measure("500 deleted in the program", [&] {
            user.Click(user.Control(Window(), Viewer::kDeleteButton), User::kMiddle, User::kShift);
            user.WaitUntil([] { return Icons().GetIconCount() == 960; });
            user.WaitUntilIdle();
        });
    });
}

}  // namespace
