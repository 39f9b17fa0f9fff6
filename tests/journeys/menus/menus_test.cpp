// Every command of the menu bars is given once: with a scanner, with a back, and in the service mode.
#include <QAbstractButton>
#include <QAccessible>
#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QRegularExpression>
#include <map>
#include <set>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/service/service_mode.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "engine/camera/camera.h"
#include "platform/window/controls/edit.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

// Walks the menus of the main window and of two browser windows, gives each enabled command once
// per window title, and checks that a handler takes it. MenuWalker lists the commands afresh,
// gives the first enabled one it has not given before, cancels the dialogs that come up, and lists
// again until nothing new is enabled. What was seen and given is kept from walk to walk, so a
// later walk gives only what a new device, picture or mode has enabled since. The test therefore
// changes the state of the program between walks and asks at the end which commands never had
// their turn.
struct MenuCommand {
    UINT id;
    // With the window and the popups that it lies in.
    std::string name;
    bool isEnabled;
};

// Goes down into the popups and appends their commands in menu order. A grey popup makes
// everything below it count as disabled, whatever the state of the items themselves.
void ListCommands(CWnd& window, CMenu& menu, const std::string& path, bool isEnabled,
                  std::vector<MenuCommand>& commands) {
    for (int index = 0; index < menu.GetMenuItemCount(); ++index) {
        const CMenu::Item& item = menu.GetItems()[index];
        const std::string name = path + " > " + item.text.String();
        const bool isItemEnabled = isEnabled && !(item.state & (MF_GRAYED | MF_DISABLED));
        if (CMenu* popup = menu.GetSubMenu(index)) {
            // Handlers of this message set the states of the popup's items, as before it opens on
            // the screen. It has to come before the popup is listed, or the states would be those
            // of an earlier look.
            window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), MAKELPARAM(index, 0));
            ListCommands(window, *popup, name, isItemEnabled, commands);
        } else if (item.id > 0) {
            // Items with an id of zero or less, such as separators, are no commands and are left
            // out.
            commands.push_back({static_cast<UINT>(item.id), name, isItemEnabled});
        }
    }
}

// For those who listen to the screen. The text of a button that the program draws may be its picture's name.
void ExpectSpokenNames() {
    // Uses EXPECT rather than ASSERT, so that one run names every control without a proper name.
    for (CWnd* window : CWnd::GetTopLevelWindows()) {
        if (!window->IsWindowVisible()) continue;
        for (QWidget* control : NativeWindow::WidgetOf(window)->findChildren<QWidget*>()) {
            const bool isSpoken =
                qobject_cast<QAbstractButton*>(control) || qobject_cast<QLineEdit*>(control);
            // The desktop's own dialogs lie in the program's windows, too.
            const NativeWindow* own = NativeWindow::FromWidget(control);
            // FromWidget gives null for a widget that is not the program's own. Controls that
            // refuse the focus cannot be reached with the keyboard and are left out as well.
            if (!isSpoken || !own || !control->isVisible() || control->focusPolicy() == Qt::NoFocus) continue;
            const QString name = QAccessible::queryAccessibleInterface(control)->text(QAccessible::Name);
            // Four or more capitals and nothing else count as a picture's name: "ROTATE" fails,
            // while "OK", "ISO" and "Rotate" pass.
            EXPECT_FALSE(name.isEmpty() || QRegularExpression("^[A-Z]{4,}$").match(name).hasMatch())
                << '"' << name.toStdString() << "\" in " << window->GetWindowText() << ", control "
                << own->m_id;
        }
    }
}

// Gives each command when it first finds it enabled, and cancels whatever that asks.
class MenuWalker {
public:
    explicit MenuWalker(User& user) : m_user(user) {}

    // One command may enable another. `prepare` comes before each look at the menus.
    void Walk(CWnd& window, const std::string& title, const std::function<void()>& prepare) {
        // Ends because each round adds a new key to m_given, and a menu has only so many ids.
        for (;;) {
            // The command given last may have moved the focus or changed the selection, on which
            // the states of the items depend.
            prepare();
            std::vector<MenuCommand> commands;
            ListCommands(window, *window.GetMenu(), title, true, commands);
            // Grey commands are noted too; these are the ones that ListNeverGiven can report.
            for (const MenuCommand& command : commands)
                m_seen[{title, command.id}] = command.name;
            // The insertion stands last in the condition, so a grey command is not marked as given
            // and can still have its turn later. The search stops at the first success, so a round
            // marks exactly one command.
            const auto next = std::ranges::find_if(commands, [&](const MenuCommand& command) {
                return command.isEnabled && command.id != ID_APP_EXIT &&
                       m_given.insert({title, command.id}).second;
            });
            if (next == commands.end()) return;
            Give(window, *next);
        }
    }

    std::vector<std::string> ListNeverGiven() const {
        std::vector<std::string> names;
        for (const auto& [key, name] : m_seen) {
            // The fixture gives Exit, and the program has no help pages.
            if (!m_given.contains(key) && key.second != ID_APP_EXIT && key.second != ID_HELP_FINDER)
                names.push_back(name);
        }
        return names;
    }

private:
    using Key = std::pair<std::string, UINT>;

    // While a command shows a modal dialog, OnCmdMsg does not return and isHandled stays empty.
    // The loop cancels one dialog after the other until the call is back, which also keeps the
    // captured isHandled alive long enough.
    void Give(CWnd& window, const MenuCommand& command) {
        SCOPED_TRACE(command.name);
        std::optional<bool> isHandled;
        m_user.Do([&] { isHandled = window.OnCmdMsg(command.id, 0, CommandStep::Execute); });
        while (!isHandled) {
            m_user.WaitUntil([&] { return isHandled || FindDialog() || QApplication::activeModalWidget(); });
            m_user.Do(ExpectSpokenNames);
            // The wait also ends when the command does, and then there is nothing to cancel.
            if (!isHandled) CancelDialog();
        }
        // False means that no handler took the command, although the menu offered it.
        EXPECT_TRUE(*isHandled);
        // The loop above closes modal windows only, so the about window is taken down here.
        CAboutDlg::DestroyCurrent();
        m_user.Do(ExpectSpokenNames);
        m_user.WaitUntilIdle();
        // Menu states may depend on rendering and capture tasks, so both must be over before the
        // next look.
        m_user.WaitUntil([] {
            return !GetPreview()->IsRendering() &&
                   !GetMainPreviewWindow()->GetCaptureFlow()->GetTaskManager().HasOpenTasks();
        });
    }

    // Finds the program's own modal windows. Dialogs of Qt are found through activeModalWidget
    // instead.
    static CWnd* FindDialog() {
        for (CWnd* window : CWnd::GetTopLevelWindows()) {
            if (window->IsInModalLoop() && window->IsWindowVisible()) return window;
        }
        return nullptr;
    }

    void CancelDialog() {
        if (const CWnd* dialog = FindDialog()) {
            EXPECT_GT(dialog->GetChildren().size(), 1U) << "The window is empty.";
            // The window may be gone after the message, so the wait looks up the handle and does
            // not touch the pointer.
            const HWND handle = dialog->m_hWnd;
            // Posted, not sent, so that the dialog's own modal loop handles it.
            dialog->PostMessage(WM_CLOSE);
            m_user.WaitUntil([handle] { return !CWnd::FromHandle(handle); });
        } else {
            m_user.Do([] { qobject_cast<QDialog*>(QApplication::activeModalWidget())->reject(); });
            m_user.WaitUntil([] { return !QApplication::activeModalWidget(); });
        }
    }

    // The mask strips icon and default button flags, so MB_YESNO with a question icon is still
    // MB_YESNO. That box has no Cancel, hence No.
    MessageBoxAnswers m_boxes{[](const MessageBoxRequest& box) {
        const UINT buttons = box.type & MB_TYPEMASK;
        return static_cast<int>(buttons == MB_OK ? IDOK : buttons == MB_YESNO ? IDNO : IDCANCEL);
    }};
    // An empty list stands for a cancelled file dialog.
    FileDialogAnswers m_files{[](const CFileDialog&) { return std::vector<CString>(); }};
    User& m_user;
    std::map<Key, std::string> m_seen;
    // Keyed by title and id, because the same id may lie in the menus of several windows and is to
    // be tried in each.
    std::set<Key> m_given;
};

class MenuJourney : public Studio {
protected:
    // The Edit menu works on the text that has the focus.
    static void SelectText(User& user, CWnd& window, UINT id) {
        auto& field = dynamic_cast<CEdit&>(user.Control(window, id));
        user.Do([&] {
            // The window comes to the front first, then the field gets the focus, then the text is
            // selected. An empty field gets a text, as there would be nothing to select otherwise.
            window.GetTopLevelParent()->SetForegroundWindow();
            field.SetFocus();
            if (field.GetWindowTextLength() == 0) field.SetWindowText("100");
            field.SetSel(0, -1);
        });
    }

    static void WalkMainMenu(User& user, MenuWalker& walker) {
        walker.Walk(user.MainWindow(), "Main", [&] { SelectText(user, Form(), kZoomField); });
    }

    // Walks the browser with an image selected, then the main menu with that browser active, then
    // the browser again with the focus in its search field.
    static void WalkBrowserMenu(User& user, MenuWalker& walker, CIconWindow& window,
                                const std::string& title) {
        constexpr UINT searchField = 1014;
        const auto selectImage = [&] {
            user.Do([&] {
                window.ShowWindow(SW_SHOW);
                window.SetForegroundWindow();
            });
            CIconViewer& viewer = *window.GetIconViewer();
            // The icons may come after the window is shown, and the click below needs the
            // rectangle of the first one.
            user.WaitUntil([&] { return viewer.GetIconCount() > 0; });
            if (window.GetThumbnailHandler()->CountSelected() == 0)
                user.Click(viewer, viewer.GetIconRect(0).CenterPoint());
        };
        walker.Walk(window, title, selectImage);
        // Printing works on the active browser, also from the main menu.
        walker.Walk(user.MainWindow(), "Main", selectImage);
        if (&window == GetApp()->GetBrowserWindow()) {
            // A real click on the main menu activates the main window.
            selectImage();
            user.Do([&] { user.MainWindow().SetForegroundWindow(); });
            // The selection in the thumbnail browser must still count after the main window has
            // come to the front.
            EXPECT_TRUE(user.CanChoose("File > Print Thumbnails"));
        }
        // Something to redo. What there is to undo is the text.
        user.Choose("View > Mirror");
        // The change has to be rendered before it is undone, and the undo before the menus are
        // looked at again.
        WaitForPicture(user);
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        walker.Walk(window, title, [&] { SelectText(user, window, searchField); });
    }
};

// The order of the states matters: scanner without a picture, then with one and the service menu,
// then the back with each browser, and last another camera body.
TEST_F(MenuJourney, NoCommandIsAlwaysGreyOrWithoutAHandler) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{});
        devices.Attach<CSimulatedBankBack>(BackSetup{});
    });
    Run([](User& user) {
        ChooseDevice(user, "Film scanner");
        MenuWalker walker(user);
        WalkMainMenu(user, walker);
        Press(user, kCaptureButton);
        user.Drag(View(), {40, 40}, {200, 160});
        WaitForPicture(user);

        SetServiceMode(true);
        AddServiceMenu();
        WalkMainMenu(user, walker);

        ChooseDevice(user, "Camera back");
        // Choosing the back does not mean that it is ready, and the capture below needs it to be.
        user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
        WalkBrowserMenu(user, walker, *GetApp()->GetImportWindow(), "Import");
        WalkMainMenu(user, walker);
        WalkBrowserMenu(user, walker, *GetApp()->GetBrowserWindow(), "Thumbnails");

        // The last walk is for main menu commands that were still grey with the former body and
        // without the upgrade item.
        Form().GetCurrentCamera()->SetCameraBodyCode(kBodyZ7);
        Form().UpdateUpgradeMenuItem(true);
        WalkMainMenu(user, walker);
        // On failure this prints the names, with window and popups, of the commands that stayed
        // grey.
        EXPECT_THAT(walker.ListNeverGiven(), testing::IsEmpty());
    });
}

}  // namespace
