// Menus on the screen, used as a person would.
#include <gmock/gmock.h>

#include <QAction>
#include <QApplication>
#include <QMenu>
#include <QMenuBar>
#include <QTest>
#include <QTimer>
#include <optional>

#include "platform/window/input_block.h"
#include "platform/window/menus/accelerators.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resource_templates.h"

namespace {

// A window with the bar File > Open (101), Recent > First (102). It logs the menu messages in the
// order of their arrival, and the tests compare that log.
class MenuOwner : public CWnd {
public:
    MenuOwner() {
        CreateEx(0, "", "Owner", WS_OVERLAPPEDWINDOW, CRect(0, 0, 300, 200), nullptr);
        m_menu.CreateMenu();
        m_menu.AppendMenu(MF_POPUP, -1, "&File");
        // Points to the popup within m_menu.
        m_file = m_menu.GetSubMenu(0);
        m_file->AppendMenu(0, 101, "&Open\tCtrl+O");
        m_file->AppendMenu(MF_POPUP, -1, "Recent");
        m_file->GetSubMenu(1)->AppendMenu(0, 102, "First");
        SetMenu(&m_menu);
        ShowWindow(SW_SHOW);
    }

    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_COMMAND) m_log += "command " + std::to_string(LOWORD(wParam)) + "; ";
        // The menu comes in wParam and its position in the low word of lParam, so File gives "open
        // 0; ". m_onOpen runs inside this message and can still change the items before they are
        // shown.
        if (message == WM_INITMENUPOPUP) {
            m_log += "open " + std::to_string(LOWORD(static_cast<WPARAM>(lParam))) + "; ";
            if (m_onOpen) m_onOpen(*FromParameter<CMenu>(wParam));
        }
        if (message == WM_MENUSELECT) m_log += "select " + std::to_string(LOWORD(wParam)) + "; ";
        return CWnd::WindowProc(message, wParam, lParam);
    }

    QMenuBar* Bar() { return NativeWindow::Find(this)->m_menuBar; }
    void DeliverMessages() {
        MSG message;
        // Qt's events go first, because handling them can post messages that the loop below then
        // dispatches.
        QApplication::processEvents();
        while (PeekMessage(message))
            DispatchMessage(message);
    }

    CMenu m_menu;
    CMenu* m_file = nullptr;
    std::function<void(CMenu&)> m_onOpen;
    std::string m_log;
};

// Runs when the menu stands on the screen.
void WithOpenMenu(std::function<void(QMenu&)> act) {
    // The timer fires only in an event loop, here the one that TrackPopupMenu runs until the menu
    // closes. So this has to be called before TrackPopupMenu, which would otherwise wait for input
    // that nobody gives.
    QTimer::singleShot(0, [act = std::move(act)] {
        if (auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
            act(*menu);
        } else {
            ADD_FAILURE() << "no menu is open";
        }
    });
}

// The way of the desktop's events: a menu takes a click only when it knows where the mouse was as it opened.
void Click(const QWidget& widget, QPoint place) {
    const QWidget* window = widget.window();
    QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, widget.mapTo(window, place));
}

TEST(MenuOnScreen, UpdatesBeforeItOpensAndSendsTheCommand) {
    MenuOwner owner;
    owner.m_onOpen = [](CMenu& menu) {
        menu.EnableMenuItem(101, MF_GRAYED);
        // The check keeps a second opening from adding the item twice.
        if (menu.GetMenuState(103, MF_BYCOMMAND) == CMenu::noItem) menu.AppendMenu(0, 103, "Added");
    };
    ASSERT_TRUE(owner.Bar());
    Click(*owner.Bar(), owner.Bar()->actionGeometry(owner.Bar()->actions()[0]).center());
    auto* popup = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(popup);
    EXPECT_FALSE(popup->actions()[0]->isEnabled());
    // Open, Recent and the item that was added during the opening.
    ASSERT_EQ(popup->actions().size(), 3);
    Click(*popup, popup->actionGeometry(popup->actions()[2]).center());
    owner.DeliverMessages();
    // The selection may be told more than once, but the command comes once and last.
    EXPECT_THAT(owner.m_log, testing::MatchesRegex("open 0; (select 103; )+command 103; "));
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST(MenuOnScreen, OpensByKeyboard) {
    MenuOwner owner;
    // The window must be active for Alt+F, the letter marked in "&File", to reach its bar.
    owner.SetActiveWindow();
    owner.DeliverMessages();
    QTest::keyClick(NativeWindow::WidgetOf(&owner), Qt::Key_F, Qt::AltModifier);
    owner.DeliverMessages();
    auto* popup = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(popup);
    // A barcode reader's text is no choice.
    QTest::keyClicks(popup, "O-4711");
    // The text begins with O, the letter of Open, and a reader ends it with Return. Neither may
    // choose anything, and the wait gives a delayed choice the time to show itself.
    QTest::keyClick(popup, Qt::Key_Return);
    QTest::qWait(400);
    owner.DeliverMessages();
    EXPECT_EQ(owner.m_log.find("command"), std::string::npos) << owner.m_log;
    EXPECT_TRUE(popup->isVisible());
    // With the 400 ms before, more than a second has passed since the text, so the next O stands
    // alone and counts as a choice.
    QTest::qWait(700);
    QTest::keyClick(popup, Qt::Key_O);
    QTest::qWait(400);
    owner.DeliverMessages();
    EXPECT_TRUE(owner.m_log.ends_with("command 101; ")) << owner.m_log;
}

TEST(MenuOnScreen, StaysOpenWhenAnotherTextChanges) {
    MenuOwner owner;
    const auto open = [&] {
        Click(*owner.Bar(), owner.Bar()->actionGeometry(owner.Bar()->actions()[0]).center());
        return qobject_cast<QMenu*>(QApplication::activePopupWidget());
    };
    QMenu* popup = open();
    ASSERT_TRUE(popup);
    // Only an item inside File changes and the bar's own texts stay, so DrawMenuBar has to leave
    // the open popup alone. The new text is seen at the next opening.
    owner.m_file->ModifyMenu(101, MF_BYCOMMAND, 101, "Load");
    owner.DrawMenuBar();
    EXPECT_EQ(QApplication::activePopupWidget(), popup);
    popup->close();
    EXPECT_EQ(open()->actions()[0]->text(), "Load");
    while (QWidget* menu = QApplication::activePopupWidget())
        menu->close();

    // Here the bar itself gets an entry, and DrawMenuBar must show it.
    owner.m_menu.AppendMenu(MF_POPUP, -1, "&Edit");
    owner.DrawMenuBar();
    EXPECT_EQ(owner.Bar()->actions().size(), 2);
}

TEST(MenuOnScreen, AnswersTheChosenCommandOrNone) {
    MenuOwner owner;
    CMenu& menu = *owner.m_file;
    WithOpenMenu([](QMenu& popup) { QTest::keyClicks(&popup, "o"); });
    // TPM_RETURNCMD makes the chosen command the result, and 0 means that nothing was chosen. With
    // TPM_NONOTIFY the owner hears nothing at all, hence the empty log below.
    EXPECT_EQ(menu.TrackPopupMenu(TPM_RETURNCMD | TPM_NONOTIFY, 10, 10, &owner), 101);
    WithOpenMenu([](QMenu& popup) { QTest::keyClick(&popup, Qt::Key_Escape); });
    EXPECT_EQ(menu.TrackPopupMenu(TPM_RETURNCMD | TPM_NONOTIFY, 10, 10, &owner), 0);
    owner.DeliverMessages();
    EXPECT_EQ(owner.m_log, "");

    WithOpenMenu([](QMenu& popup) {
        QTest::keyClick(&popup, Qt::Key_Up);     // the last item, a popup
        QTest::keyClick(&popup, Qt::Key_Right);  // opens it
        // The opened popup is now the active one, so Return must go to it and not to the outer
        // menu.
        QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Return);
    });
    // Without TPM_RETURNCMD the choice reaches the owner as WM_COMMAND.
    menu.TrackPopupMenu(0, 10, 10, &owner);
    owner.DeliverMessages();
    EXPECT_TRUE(owner.m_log.ends_with("command 102; ")) << owner.m_log;
}

TEST(MenuOnScreen, ClosesWhenItsWindowTakesNoInputAnyMore) {
    MenuOwner owner;
    // Lives outside the lambda so that the block lasts after the menu has closed, and is declared
    // after the owner so that it ends before the window does.
    std::optional<CInputBlock> block;
    WithOpenMenu([&](QMenu& popup) {
        block.emplace(&owner);
        EXPECT_FALSE(popup.isVisible());
        // Should the menu still be open, this lets TrackPopupMenu return, and the test fails
        // instead of hanging.
        popup.close();
    });
    EXPECT_EQ(owner.m_file->TrackPopupMenu(TPM_RETURNCMD, 10, 10, &owner), 0);
}

TEST(MenuOnScreen, SurvivesAMenuThatIsDestroyedMeanwhile) {
    MenuOwner owner;
    WithOpenMenu([&](QMenu& popup) {
        // Position 1 is Recent. It goes while the menu is on the screen, and the keys then move to
        // the last item and try to open it.
        owner.m_file->RemoveMenu(1, MF_BYPOSITION);
        QTest::keyClick(&popup, Qt::Key_Up);
        QTest::keyClick(&popup, Qt::Key_Right);
        while (QWidget* open = QApplication::activePopupWidget())
            open->close();
    });
    EXPECT_EQ(owner.m_file->TrackPopupMenu(TPM_RETURNCMD, 10, 10, &owner), 0);
}

TEST(Accelerators, SendEnabledCommandsOnly) {
    MenuOwner owner;
    AcceleratorTemplate table;
    // The first flag after the key is the control key: P needs it, O does not.
    table.entries = {{'O', false, false, false, 101}, {'P', true, false, false, 102}};
    MSG key;
    key.message = WM_KEYDOWN;
    key.wParam = 'O';
    EXPECT_TRUE(TranslateAccelerator(&owner, &table, &key));
    // The popup that holds the command is announced first, as if it were opened, so the program
    // can grey the item before it is used. The log is complete without DeliverMessages, so both
    // messages are sent directly.
    EXPECT_EQ(owner.m_log, "open 0; command 101; ");
    owner.m_onOpen = [](CMenu& menu) { menu.EnableMenuItem(101, MF_GRAYED); };
    owner.m_log.clear();
    // The item is greyed during that announcement: no command follows, yet the key counts as used.
    EXPECT_TRUE(TranslateAccelerator(&owner, &table, &key)) << "the key is the table's all the same";
    EXPECT_EQ(owner.m_log, "open 0; ");
    key.wParam = 'P';
    EXPECT_FALSE(TranslateAccelerator(&owner, &table, &key)) << "the control key is up";
    key.message = WM_KEYUP;
    EXPECT_FALSE(TranslateAccelerator(&owner, &table, &key));
}

}  // namespace
