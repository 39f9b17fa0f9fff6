// Shots at the camera beside everything that can stand on the screen. See `run` in this folder.
#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QFileDialog>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/tool_windows/tool_window_table.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/edit.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/menus/menu.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "tests/support/output_of.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;
using Files = std::set<std::string>;

// An unset variable gives the second argument; one that is set but empty gives an empty string.
std::string GetVariable(const char* name, const char* otherwise) {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

struct Command {
    // With the window and the popups that it lies in.
    std::string name;
    // The window whose menu holds the command, since the same id may be given to several windows.
    HWND window;
    UINT id;
};

// Walks the popups depth first and joins their texts, as in "Main > File > Open...". A grey popup
// is left out with all that is in it.
void ListMenu(CWnd& window, CMenu& menu, const std::string& path, std::vector<Command>& commands) {
    for (int index = 0; index < menu.GetMenuItemCount(); ++index) {
        const CMenu::Item& item = menu.GetItems()[index];
        if (item.state & (MF_GRAYED | MF_DISABLED)) continue;
        const std::string name = path + " > " + item.text.String();
        if (CMenu* popup = menu.GetSubMenu(index)) {
            // Lets the program update the popup as if a user had opened it, so the grey state of
            // its items is current when they are listed.
            window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), MAKELPARAM(index, 0));
            ListMenu(window, *popup, name, commands);
        } else if (item.id > 0 && item.id != ID_APP_EXIT) {
            // Items without an id, such as separators, are left out, and so is the exit, which
            // would end the run.
            commands.push_back({name, window.m_hWnd, static_cast<UINT>(item.id)});
        }
    }
}

QDialog* GetDesktopDialog() {
    return qobject_cast<QDialog*>(QApplication::activeModalWidget());
}

// What has to be closed next; null for nothing.
const void* GetFront() {
    // A popup lies above dialogs, so it comes first. DescribeFront and Cancel look in the same
    // order, so that all three mean the same window. The pointer serves only to tell one window
    // from another.
    if (const QWidget* popup = QApplication::activePopupWidget()) return popup;
    if (const QDialog* dialog = GetDesktopDialog()) return dialog;
    return GetModalDialog();
}

std::string DescribeFront() {
    if (QApplication::activePopupWidget()) return "a menu";
    if (const QDialog* dialog = GetDesktopDialog()) return dialog->windowTitle().toStdString();
    const CWnd* dialog = CWnd::FromHandle(GetModalDialog());
    constexpr UINT text = 0xFFFF;
    if (!dialog) return "nothing";
    // The title of a message box says little, so its text is used instead.
    return (dialog == GetWaitingMessageBox() ? dialog->GetDlgItemText(text) : dialog->GetWindowText())
        .String();
}

// With the controls in them.
std::vector<CWnd*> ListControls(const CWnd& window) {
    std::vector<CWnd*> controls = window.GetChildren();
    // The list grows while it is walked, which brings in children of children. It goes by index,
    // because appending may move the elements.
    for (std::size_t at = 0; at < controls.size(); ++at)
        std::ranges::copy(controls[at]->GetChildren(), std::back_inserter(controls));
    // Done after the walk, as hidden and disabled windows are needed there to reach their
    // children.
    std::erase_if(controls, [](const CWnd* control) {
        return !control->IsWindowVisible() || !control->IsWindowEnabled();
    });
    return controls;
}

// Gives commands and presses buttons, and takes a shot behind each window that they open. Try
// starts a deed and loops until nothing is in front: Shoot presses the shutter and waits for the
// picture, PressButtons goes deeper into a dialog, and Cancel closes what is left. Begin has to
// come first, as it sets the user through whom all of this is done.
class ShotsBesideWindows : public Studio {
protected:
    ShotsBesideWindows() {
        Connect([this](SimulatedDevices& devices) {
            // Every kind but back1 and back5 is a bank back, and only back3-22 has the large
            // sensor.
            const BackSetup setup{.largeSensor = m_kind == "back3-22"};
            if (m_kind == "back1")
                m_back = &devices.Attach<CSimulatedOldBack>(setup);
            else if (m_kind == "back5")
                m_back = &devices.Attach<CSimulatedEditionBack>(setup);
            else
                m_back = &devices.Attach<CSimulatedBankBack>(setup);
        });
    }

    void Begin(User& user) {
        m_user = &user;
        // No function answers the boxes and file dialogs, because they have to stay open while a
        // shot is taken.
        m_boxes.emplace(nullptr);
        m_fileDialogs.emplace(nullptr);
    }
    // What the program asks at its end.
    void End() {
        m_boxes.reset();
        m_boxes.emplace([](const MessageBoxRequest& box) {
            // The mask takes the icon and other flags away, so that only the set of buttons is
            // compared. Yes is the answer to yes or no, except where the text speaks of Zap; all
            // other boxes get OK.
            const UINT buttons = box.type & MB_TYPEMASK;
            const bool isZap = box.text.Find("Zap") >= 0;
            return static_cast<int>(buttons != MB_YESNO ? IDOK : isZap ? IDNO : IDYES);
        });
    }

    int CountPictures() const {
        const fs::recursive_directory_iterator entries(HostInHome("Pictures"));
        // Empty files don't count, so a picture that has been created but not yet written is not
        // taken for a fetched one.
        return static_cast<int>(std::ranges::count_if(entries, [](const auto& entry) {
            return entry.path().extension() == ".qvx" && entry.file_size() > 0;
        }));
    }
    // Asks once more at the end, so the result tells whether the condition holds and not whether
    // the time was up.
    bool WaitFor(int seconds, const std::function<bool()>& done) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
        m_user->WaitUntil([&] { return done() || std::chrono::steady_clock::now() > end; });
        return done();
    }
    // Dialogs take no input during a shot, so nobody answers before the picture is there.
    void Shoot(const std::string& command) {
        constexpr int patience = 40;
        // Described before the shot, since another window may be in front once the picture is
        // there.
        const std::string front = DescribeFront();
        const auto start = std::chrono::steady_clock::now();
        // Counted before the shutter is pressed; a quick picture would otherwise be part of the
        // old number, and the wait would run out.
        const int before = CountPictures();
        m_back->PressShutter();
        const bool isFetched =
            WaitFor(patience, [&] { return CountPictures() > before && !CBusyLock::IsBusy(); });
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        std::printf("%4.1f s  %s: %s\n", time.count(), command.c_str(), front.c_str());
        std::fflush(stdout);
        // Only expected, not asserted, so that one lost shot does not keep the other windows from
        // their turn.
        EXPECT_TRUE(isFetched) << "Lost: a shot behind " << front << ", " << command;
    }

    void Cancel() {
        // Remembered to see whether closing had an effect. If the same window is still in front
        // after two seconds and a message box is waiting, No is clicked, as a box with only Yes
        // and No can't be closed otherwise.
        const void* const front = GetFront();
        m_user->Do([] {
            if (QWidget* popup = QApplication::activePopupWidget())
                popup->close();
            else if (QDialog* dialog = GetDesktopDialog())
                dialog->reject();
            else if (CWnd* own = CWnd::FromHandle(GetModalDialog()))
                own->PostMessage(WM_CLOSE);
        });
        if (WaitFor(2, [front] { return GetFront() != front; })) return;
        // A question that needs an answer.
        if (CWnd* box = GetWaitingMessageBox()) m_user->Click(m_user->Control(*box, IDNO));
    }

    void WaitForEnd(const bool& isHandled) {
        CAboutDlg::DestroyCurrent();
        // The next command must find the program at rest: the deed has returned, and no lock,
        // rendering or task of it is left.
        m_user->WaitUntil([&] {
            return isHandled && !CBusyLock::IsBusy() && !View().IsRendering() &&
                   !Flow().GetTaskManager().HasOpenTasks();
        });
    }

    // Takes a shot beside each window that the deed brings, and beside each that a button there brings.
    void Try(const std::string& name, const std::function<void()>& deed) {
        // Shared with the deed, which may still be inside a dialog's own loop while this function
        // goes on.
        const auto isHandled = std::make_shared<bool>(false);
        m_user->Do([=] {
            deed();
            *isHandled = true;
        });
        for (;;) {
            // A deed that opens a modal dialog doesn't return until that is closed, so either
            // event ends the wait. With nothing in front after it, the deed is done.
            m_user->WaitUntil([&] { return *isHandled || GetFront(); });
            const void* const front = GetFront();
            if (!front) break;
            Shoot(name);
            // Not for message boxes, where each button is an answer and would close the box.
            if (front == GetModalDialog() && !GetWaitingMessageBox()) PressButtons(name, GetModalDialog());
            // A button may have closed the dialog already. What is in front then has not had its
            // shot, and must stay for the next round.
            if (GetFront() == front) Cancel();
        }
        WaitForEnd(*isHandled);
    }

    CButton* FindNewButton(HWND window) {
        for (CWnd* control : ListControls(*CWnd::FromHandle(window))) {
            auto* const button = dynamic_cast<CButton*>(control);
            const UINT id = control->GetDlgCtrlID();
            // The insertion stands last, so only a button that is about to be returned is
            // recorded. OK and Cancel are passed over, since they would close the dialog before
            // its other buttons had their turn.
            if (button && id != IDOK && id != IDCANCEL && m_pressed.insert({button->GetParent(), id}).second)
                return button;
        }
        return nullptr;
    }
    // The id tells buttons with the same text apart, or with none.
    static std::string GetName(const CButton& button) {
        return " / " + std::string(button.GetWindowText().String()) + " " +
               std::to_string(button.GetDlgCtrlID());
    }

    void PressButtons(const std::string& name, HWND dialog) {
        auto* const sheet = dynamic_cast<CPropertySheet*>(CWnd::FromHandle(dialog));
        // A dialog that is no property sheet counts as a single page. A page has to be active
        // before its buttons are sought, because hidden controls are not listed.
        for (int page = 0; page < (sheet ? sheet->GetPageCount() : 1); ++page) {
            if (sheet) m_user->Do([=] { sheet->SetActivePage(page); });
            // Sought anew after each press, which may have shown, enabled or destroyed controls.
            while (CButton* const button = FindNewButton(dialog)) {
                const std::string pressed = name + GetName(*button);
                m_user->Do([=] { button->Click(); });
                while (GetFront() != dialog) {
                    // The button has closed its own dialog, which will not come to the front
                    // again; without this the loop would not end.
                    if (!CWnd::FromHandle(dialog)) return;
                    const void* const front = GetFront();
                    Shoot(pressed);
                    if (GetFront() == front) Cancel();
                }
            }
        }
    }

    // One command may enable another.
    void GiveCommands(CWnd& window, const std::string& title) {
        std::set<UINT> given;
        for (;;) {
            const std::vector<Command> commands = ListCommands(window, title);
            // An empty wish is found in every name. The id is recorded as soon as it is chosen, so
            // a command that stands in two menus is given once, and the loop ends when a fresh
            // list brings no new id.
            const auto next = std::ranges::find_if(commands, [&](const Command& command) {
                return command.name.find(m_wanted) != std::string::npos && given.insert(command.id).second;
            });
            if (next == commands.end()) return;
            // The id is copied, as the list that it comes from is gone after this round.
            Try(next->name, [&window, id = next->id] { window.OnCmdMsg(id, 0, CommandStep::Execute); });
        }
    }
    std::vector<Command> ListCommands(CWnd& window, const std::string& title) {
        m_user->Do([&] {
            window.ShowWindow(SW_SHOW);
            window.SetForegroundWindow();
        });
        // What would disturb a shot is grey.
        m_user->WaitUntilIdle();
        std::vector<Command> commands;
        ListMenu(window, *window.GetMenu(), title, commands);
        return commands;
    }

    void PressButtonsOf(CWnd& window) {
        for (;;) {
            // In each round, since the last button may have hidden the window, and hidden buttons
            // are not found.
            m_user->Do([&] { window.ShowWindow(SW_SHOW); });
            CButton* const button = FindNewButton(window.m_hWnd);
            if (!button) return;
            Try(window.GetWindowText().String() + GetName(*button), [button] { button->Click(); });
        }
    }

    void SelectFirst(CIconWindow& window) {
        CIconViewer& viewer = *window.GetIconViewer();
        m_user->Do([&] {
            window.ShowWindow(SW_SHOW);
            window.SetForegroundWindow();
        });
        // The icons may appear some time after the window, and the click needs the place of the
        // first.
        m_user->WaitUntil([&] { return viewer.GetIconCount() > 0 && !CBusyLock::IsBusy(); });
        m_user->Click(viewer, viewer.GetIconRect(0).CenterPoint());
    }
    void SelectFirstPictures() {
        if (CIconWindow* import = GetApp()->GetImportWindow()) SelectFirst(*import);
        SelectFirst(*GetApp()->GetBrowserWindow());
    }

    const std::string m_kind = GetVariable("BACK", "back3");
    // Part of the name of the commands to try. When it is set, the buttons of the tool windows and
    // the form are left out.
    const std::string m_wanted = GetVariable("COMMAND", "");
    User* m_user = nullptr;
    CSimulatedBack* m_back = nullptr;

private:
    // Kept for the whole test, so a button that is met again on another way is not pressed twice.
    std::set<std::pair<const CWnd*, UINT>> m_pressed;
    std::optional<MessageBoxAnswers> m_boxes;
    std::optional<FileDialogAnswers> m_fileDialogs;
};

TEST_F(ShotsBesideWindows, AreFetched) {
    Run([&](User& user) {
        PrepareBack(user, m_kind == "back1");
        for (int picture = 0; picture < 2; ++picture)
            Press(user, kCaptureButton);
        Begin(user);
        SelectFirstPictures();
        GiveCommands(user.MainWindow(), "Main");
        // Selected again, as the commands of the main window may have changed the selection or the
        // pictures.
        SelectFirstPictures();
        GiveCommands(*GetApp()->GetBrowserWindow(), "Thumbnails");
        if (CIconWindow* import = GetApp()->GetImportWindow()) GiveCommands(*import, "Import");
        for (const ToolWindowEntry& entry : GetToolWindowTable()) {
            CWnd* const window = GetApp()->GetToolWindows().Get(entry.id);
            if (window && !entry.Has(kToolForScanner) && m_wanted.empty()) PressButtonsOf(*window);
        }
        if (m_wanted.empty()) PressButtonsOf(Form());
        // From here on the boxes are answered, so that a question at the end does not hold up the
        // program.
        End();
    });
}

// What a command does when its questions are answered must not depend on shots that come meanwhile.
class ShotsBesideAnswers : public ShotsBesideWindows {
protected:
    // The names are relative to the home folder. A file that was renamed is in both added and
    // removed.
    struct Outcome {
        int shots = 0;
        Files added, removed, changed;
    };

    // Of the commands that may ask something.
    std::vector<std::string> Prepare() {
        Run([&](User& user) {
            PrepareBack(user, m_kind == "back1");
            fs::create_directory(HostInHome("out"));
            for (int picture = 0; picture < 3; ++picture)
                Press(user, kCaptureButton);
            Begin(user);
            SelectFirstPictures();
            // The names leave the run through a file, as the number of shots does in Give.
            std::ofstream list(m_copy.Host("names"));
            for (const Command& command : ListAllCommands())
                if (command.name.find("...") != std::string::npos &&
                    command.name.find(m_wanted) != std::string::npos)
                    list << command.name << '\n';
            End();
        });
        // Copied after the program has ended, when its files are complete. Each call of Give
        // starts from this copy.
        OutputOf("cp -a " + HostInHome("") + " " + m_copy.Host("home"));
        std::ifstream list(m_copy.Host("names"));
        std::vector<std::string> names;
        for (std::string name; std::getline(list, name);)
            names.push_back(name);
        return names;
    }

    Outcome Give(const std::string& name, bool shoots, bool ticks) {
        // Deletes what is in the home folder but not the folder itself. The "/." makes cp bring
        // the contents, hidden files included.
        OutputOf("find " + HostInHome("") + " -mindepth 1 -delete; cp -a " + m_copy.Host("home/.") + " " +
                 HostInHome(""));
        // Read before the program starts, so that its own start and end count in the outcome too;
        // they are the same with and without shots.
        const auto before = ReadHome();
        Run([&](User& user) {
            user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
            Begin(user);
            SelectFirstPictures();
            user.Press(VK_RETURN);
            WaitForPicture(user);
            std::ofstream(m_copy.Host("shots")) << Answer(name, shoots, ticks);
            End();
        });
        Outcome outcome;
        std::ifstream(m_copy.Host("shots")) >> outcome.shots;
        const auto after = ReadHome();
        for (const auto& [file, sum] : after) {
            if (!before.contains(file))
                outcome.added.insert(file);
            else if (before.at(file) != sum)
                outcome.changed.insert(file);
        }
        for (const auto& [file, sum] : before)
            if (!after.contains(file)) outcome.removed.insert(file);
        return outcome;
    }

private:
    std::vector<Command> ListAllCommands() {
        std::vector<Command> commands = ListCommands(m_user->MainWindow(), "Main");
        std::ranges::copy(ListCommands(*GetApp()->GetBrowserWindow(), "Thumbnails"),
                          std::back_inserter(commands));
        if (CIconWindow* import = GetApp()->GetImportWindow())
            std::ranges::copy(ListCommands(*import, "Import"), std::back_inserter(commands));
        return commands;
    }

    // The user's own files, with what is in them.
    std::map<std::string, std::string> ReadHome() const {
        // Folders that don't exist yet are no error: the message is dropped, and "true" makes the
        // whole command succeed.
        std::istringstream lines(OutputOf("cd " + HostInHome("") +
                                          " && find Pictures out .local/share/Trash/files -type f "
                                          "-exec md5sum {} + 2>/dev/null; true"));
        std::map<std::string, std::string> files;
        // The sum ends at the first space and the name takes the rest of the line, so names with
        // spaces stay whole.
        for (std::string sum, name; lines >> sum && std::getline(lines >> std::ws, name);)
            files[name] = sum;
        return files;
    }

    // Returns the number of shots, one for each question.
    int Answer(const std::string& name, bool shoots, bool ticks) {
        const std::vector<Command> commands = ListAllCommands();
        const auto command = std::ranges::find(commands, name, &Command::name);
        // The list was made in another run, so the name is looked up again among the commands that
        // are enabled now.
        if (command == commands.end()) {
            ADD_FAILURE() << "Grey after a new start";
            return 0;
        }
        const auto isHandled = std::make_shared<bool>(false);
        m_user->Do([window = command->window] { CWnd::FromHandle(window)->SetForegroundWindow(); });
        m_user->Do([window = command->window, id = command->id, isHandled] {
            CWnd::FromHandle(window)->OnCmdMsg(id, 0, CommandStep::Execute);
            *isHandled = true;
        });
        // The first eight questions are answered and any further ones cancelled, so a command that
        // asks again after each answer comes to an end.
        constexpr int mostQuestions = 8;
        int questions = 0;
        for (;; ++questions) {
            m_user->WaitUntil([&] { return *isHandled || GetFront(); });
            if (!GetFront()) break;
            // Before the answer, while the question is still in front.
            if (shoots) Shoot(name);
            questions < mostQuestions ? AnswerFront(ticks) : Cancel();
        }
        WaitForEnd(*isHandled);
        return shoots ? questions : 0;
    }

    void AnswerFront(bool ticks) {
        const void* const front = GetFront();
        m_user->Do([&] {
            if (QDialog* dialog = GetDesktopDialog()) {
                auto* const files = qobject_cast<QFileDialog*>(dialog);
                // A dialog for folders gets the one that Prepare has made, which is also among
                // those that ReadHome looks into.
                if (files && files->fileMode() == QFileDialog::Directory)
                    files->selectFile(QDir::homePath() + "/out");
                return dialog->accept();
            }
            CWnd* const dialog = CWnd::FromHandle(GetModalDialog());
            if (!dialog) return;
            if (dialog != GetWaitingMessageBox() && !dynamic_cast<CPropertySheet*>(dialog))
                FillIn(*dialog, ticks);
            // Yes comes before OK. Only an enabled button is clicked; if there is none, nothing
            // happens here and the wait below leads to Cancel.
            for (const UINT id : {UINT{IDYES}, UINT{IDOK}}) {
                auto* const button = dynamic_cast<CButton*>(dialog->GetDlgItem(id));
                if (button && button->IsWindowEnabled()) return button->Click();
            }
        });
        // An accepted answer changes the front or starts some work. If neither happens within two
        // seconds, the dialog has refused it and is cancelled.
        if (!WaitFor(2, [&] { return GetFront() != front || CBusyLock::IsBusy(); })) Cancel();
    }
    static void FillIn(CWnd& dialog, bool ticks) {
        for (CWnd* const control : ListControls(dialog)) {
            auto* const button = dynamic_cast<CButton*>(control);
            // The low four bits hold the kind of button: 0x50010003 & 0xF is 3, which is
            // BS_AUTOCHECKBOX.
            const UINT style = button ? button->GetButtonStyle() & 0xF : 0;
            // A box that is ticked already is left alone, as a click would clear it.
            if (ticks && style == BS_AUTOCHECKBOX && !button->GetCheck()) button->Click();
            auto* const field = dynamic_cast<CEdit*>(control);
            // Fields with a text keep it. The fixed word gives both runs the same input, and so
            // the same file names.
            if (field && field->GetWindowTextLength() == 0) field->SetWindowText("Seven");
        }
    }

    // Holds the copy of the home folder and the files that bring results out of a run. It lies
    // outside the home folder, which Give empties.
    const TemporaryFolder m_copy;
};

// Each command runs twice from the same state, without shots and with them. What the second run
// adds beyond the first must be the pictures of its shots, and nothing else may differ.
TEST_F(ShotsBesideAnswers, ChangeNothing) {
    for (const std::string& name : Prepare()) {
        for (const bool ticks : {false, true}) {
            SCOPED_TRACE(name + (ticks ? ", with all ticks" : ""));
            const Outcome alone = Give(name, false, ticks);
            const Outcome beside = Give(name, true, ticks);
            Files shots;
            // If the command alone adds {a} and beside two shots {a, p1, p2}, the difference is
            // {p1, p2}, and its size must be 2.
            std::ranges::set_difference(beside.added, alone.added, std::inserter(shots, shots.end()));
            EXPECT_EQ(std::ssize(shots), beside.shots) << "Lost: " << testing::PrintToString(shots);
            // The difference above would not show a file that only the run without shots has
            // added.
            EXPECT_TRUE(std::ranges::includes(beside.added, alone.added))
                << testing::PrintToString(beside.added) << testing::PrintToString(alone.added);
            EXPECT_EQ(beside.removed, alone.removed);
            EXPECT_EQ(beside.changed, alone.changed);
        }
    }
}

}  // namespace
