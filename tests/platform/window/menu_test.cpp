/*
 * Checks menus without opening them. Most expectations go through Describe, which writes a whole
 * menu tree as one line, so a single comparison covers order, texts, commands and marks.
 * LoadSample fills a menu from a small script, and the tests then change it by command or by
 * position. The last test reads the program's own menu 111 and toolbar 110 instead, and fails when
 * their items move.
 */
#include "platform/window/menus/menu.h"

#include <gtest/gtest.h>

#include "platform/window/menus/bc_menu.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

namespace {

// "File: Open(1), -, Recent: A(2) B(3); Exit(4)", with ! greyed, * checked, o dotted, _ default.
std::string Describe(const CMenu& menu) {
    std::string text;
    for (const CMenu::Item& item : menu.GetItems()) {
        if (!text.empty()) text += ' ';
        if (item.state & MF_SEPARATOR) {
            text += '-';
            continue;
        }
        if (item.state & (MF_GRAYED | MF_DISABLED)) text += '!';
        if (item.state & MF_CHECKED) text += item.radio ? 'o' : '*';
        if (item.state & MF_DEFAULT) text += '_';
        text += item.text.String();
        // A popup is written by the same function in brackets, and another item shows its command:
        // the sample gives "File[Open(1) - Recent[A(2) !B(3)]] Exit(4)".
        text += item.popup ? "[" + Describe(*item.popup) + "]" : "(" + std::to_string(item.id) + ")";
    }
    return text;
}

void LoadSample(CMenu& menu) {
    static constexpr ResourceFile files[] = {{"menu_test.rc", R"(
        60111 MENU
        BEGIN
            POPUP "File"
            BEGIN
                MENUITEM "Open", 1
                MENUITEM SEPARATOR
                POPUP "Recent" BEGIN MENUITEM "A", 2 MENUITEM "B", 3, GRAYED END
            END
            MENUITEM "Exit", 4
        END)"}};
    // The tests call this more than once in one process, so adding the same files again must do no
    // harm.
    AddResourceFiles(files);
    ASSERT_TRUE(menu.LoadMenu(60111));
}

TEST(Menu, ChangesAtRunTimeByCommandAndByPosition) {
    CMenu menu;
    EXPECT_FALSE(menu.AppendMenu(0, 1, "before it is made"));
    LoadSample(menu);
    EXPECT_EQ(Describe(menu), "File[Open(1) - Recent[A(2) !B(3)]] Exit(4)");

    // A command is looked for in the popups too: 3 stands in Recent, so the new item lands there.
    // A position counts in the called menu alone, and one past the end, such as 99, appends.
    EXPECT_TRUE(menu.InsertMenu(3, MF_BYCOMMAND, 5, "Before B"));
    EXPECT_TRUE(menu.GetSubMenu(0)->InsertMenu(0, MF_BYPOSITION, 6, "First"));
    EXPECT_TRUE(menu.InsertMenu(99, MF_BYPOSITION, 7, "Last"));
    EXPECT_FALSE(menu.InsertMenu(99, MF_BYCOMMAND, 8, "Nowhere"));
    EXPECT_EQ(Describe(menu), "File[First(6) Open(1) - Recent[A(2) Before B(5) !B(3)]] Exit(4) Last(7)");

    // The answer is the state before the change: B was loaded as GRAYED.
    EXPECT_EQ(menu.EnableMenuItem(3, MF_ENABLED), MF_GRAYED);
    EXPECT_EQ(menu.CheckMenuItem(1, MF_CHECKED), 0u);
    EXPECT_TRUE(menu.CheckMenuRadioItem(2, 3, 3, MF_BYCOMMAND));
    EXPECT_TRUE(menu.SetDefaultItem(4));
    EXPECT_EQ(menu.CheckMenuItem(99, MF_CHECKED), CMenu::noItem);
    EXPECT_TRUE(menu.RemoveMenu(6, MF_BYCOMMAND));
    EXPECT_TRUE(menu.ModifyMenu(7, MF_GRAYED, 9, "Changed"));
    // The popup has no command of its own, so GetMenuItemID gives -1, which is handed back here.
    EXPECT_TRUE(menu.ModifyMenu(0, MF_BYPOSITION, menu.GetMenuItemID(0), "Datei"))
        << "a popup keeps its items";
    EXPECT_EQ(Describe(menu), "Datei[*Open(1) - Recent[A(2) Before B(5) oB(3)]] _Exit(4) !Changed(9)");

    EXPECT_EQ(menu.GetMenuItemID(0), -1);
    EXPECT_EQ(menu.GetSubMenu(0)->GetMenuItemID(1), 0);
    EXPECT_TRUE(menu.GetMenuState(0, MF_BYPOSITION) & MF_POPUP);
    CString text;
    EXPECT_EQ(menu.GetMenuString(5, text, MF_BYCOMMAND), 8);
    EXPECT_EQ(text, "Before B");
}

TEST(Menu, TellsAKitMenuAndItsPopupsFromOthers) {
    BCMenu kitMenu;
    CMenu plainMenu;
    LoadSample(kitMenu);
    LoadSample(plainMenu);
    EXPECT_TRUE(BCMenu::From(kitMenu.GetSubMenu(0)));
    EXPECT_FALSE(BCMenu::From(plainMenu.GetSubMenu(0)));
    EXPECT_FALSE(BCMenu::From(nullptr));
}

// The program renames the first and third item of the File menu, finds popups by a command that they hold,
// and adds windows after the last item of the Window menu.
TEST(MainMenu, HoldsItsItemsWhereTheProgramLooksForThem) {
    BCMenu menu;
    ASSERT_TRUE(menu.LoadMenu(111));
    EXPECT_EQ(menu.GetSubMenu(0)->GetMenuItemID(0), 32958);
    EXPECT_EQ(menu.GetSubMenu(0)->GetMenuItemID(2), 32959);
    // The Window menu is the last but one on the bar.
    const auto& windows = menu.GetSubMenu(menu.GetMenuItemCount() - 2)->GetItems();
    EXPECT_EQ(windows.back().id, 33417);

    ASSERT_TRUE(menu.LoadToolbar(110));
    for (const std::int32_t command : FindToolbarTemplate(110)->commands) {
        // A separator in a toolbar has command 0 and needs neither picture nor menu item.
        if (!command) continue;
        EXPECT_TRUE(LoadCommandIcon(command)) << "no picture for " << command;
        EXPECT_NE(menu.GetMenuState(static_cast<std::uint32_t>(command), MF_BYCOMMAND), CMenu::noItem)
            << command;
    }
}

}  // namespace
