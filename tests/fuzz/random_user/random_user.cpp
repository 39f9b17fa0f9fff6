// Monkey testing: a seeded user who chooses commands, clicks, drags, types and pulls cables at random, in the
// whole program. It fails on a crash, a hang or a picture that vanished unasked. See `run` in this folder.
#include <sys/stat.h>
#include <unistd.h>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QMimeData>
#include <QRegularExpression>
#include <QTest>
#include <QWindow>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <set>

#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/service/service_mode.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/colour_dialog.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/fuzz/random_user/watched_file.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;
using Widget = QPointer<QWidget>;

// No step of the program may block its message loop for longer.
#ifdef __SANITIZE_THREAD__
constexpr unsigned kHangSeconds = 900;
#else
// The alarm is set afresh at the start of `MakePicture` and of each `Step`, but only once for the
// whole of `Leave`, so closing everything must fit into one such span.
constexpr unsigned kHangSeconds = 240;
#endif

// A variable that is set but isn't a number counts as 0, not as the default.
int GetSetting(const char* variable, int otherwise) {
    return qEnvironmentVariableIsSet(variable) ? qEnvironmentVariableIntValue(variable) : otherwise;
}

// The text does more than label the log: `Monkey::Use` passes it to `PictureWatch::Hear`, so a
// word in the window's title or on the button can excuse a loss. The widget must not be null.
std::string Describe(const QWidget* widget) {
    const auto* button = qobject_cast<const QAbstractButton*>(widget);
    return (widget->window()->windowTitle() + " / " + widget->metaObject()->className() + " " +
            (button ? button->text() : widget->accessibleName()))
        .toStdString();
}

// A line for the summary that `run` prints of how far the user got.
void LogReached(const std::string& what) {
    std::fprintf(stderr, "reached %s\n", what.c_str());
}

// The comparison is case-sensitive, so a file named `.TIF` is not watched.
bool IsPicture(const fs::path& path) {
    const fs::path type = path.extension();
    return type == ".qvx" || type == ".tif" || type == ".jpg" || type == ".dng";
}

// The pictures that a command may mean: the shown one, those that are selected in the browser, and those
// whose properties are open.
std::set<fs::path> ListPicturesInUse() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    // During start and exit there may be no preview window yet or any more; then nothing counts as
    // in use.
    if (!form || !form->GetCaptureFlow() || !form->GetThumbnailHandler()) return {};
    std::set<fs::path> pictures{HostPath(form->GetCaptureFlow()->GetCurrentImageSpec().GetFullPath())};
    const CThumbnailHandler& browser = *form->GetThumbnailHandler();
    // Properties may be open of one that the browser's filter hides.
    for (std::int32_t index = 0; index < browser.GetImageCount(ImageList::kFull); ++index) {
        const CRawImageFile& image = *browser.GetImage(index, ImageList::kFull);
        // An open properties window is known only by its title. Two pictures of the same base name
        // in different folders therefore both count as in use, which errs on the side of excusing
        // a change.
        const bool isOpen = std::ranges::any_of(CWnd::GetTopLevelWindows(), [&](const CWnd* window) {
            return window->GetWindowText() == ("Properties - " + image.GetBaseName()).c_str();
        });
        if (image.IsSelected() || isOpen) pictures.insert(HostPath(image.GetFileSpec().GetFullPath()));
    }
    return pictures;
}

// Follows the pictures in a folder through renaming and replacing. Those that nobody has to do with stay as
// they are.
class PictureWatch {
public:
    // Nothing is read here. The first `Check` has nothing to compare with and only records what it
    // finds.
    explicit PictureWatch(fs::path folder) : m_folder(std::move(folder)) {}

    // The program has asked or told something that may explain a loss.
    void Hear(const QString& text) {
        // Word stems catch all forms, such as "Delete", "deleting" and "deletion".
        static const QRegularExpression deleting("delet|remov|recycle|trash|replace|overwrit",
                                                 QRegularExpression::CaseInsensitiveOption);
        // `Check` counts this down at its end, so the next three checks are lenient and the fourth
        // is strict again. Hearing another such word sets it back to 3 and doesn't add up.
        if (text.contains(deleting)) m_excusedChecks = 3;
        // It can change all that the browser lists.
        if (text.startsWith("Modify")) m_excusedChanges = 3;
    }

    // Between two checks the user may turn from one picture to the next.
    void NotePicturesInUse() { m_inUse.merge(ListPicturesInUse()); }

    // Pictures are keyed by inode. Renaming keeps the inode, so the file is found under its new
    // name; replacing gives a new inode but keeps the path, which `fs::exists` finds. Only a
    // picture that has lost both is reported.
    void Check() {
        std::map<ino_t, fs::path> pictures;
        std::error_code error;
        // The program may alter folders during the walk. The error code ends the walk instead of
        // throwing, and pictures it didn't reach still pass through `fs::exists` below.
        for (fs::recursive_directory_iterator file(m_folder, error), end; !error && file != end;
             file.increment(error)) {
            struct stat status;
            if (IsPicture(file->path()) && stat(file->path().c_str(), &status) == 0)
                pictures[status.st_ino] = file->path();
        }
        for (const auto& [node, path] : m_pictures)
            EXPECT_TRUE(m_excusedChecks > 0 || pictures.contains(node) || fs::exists(path))
                << "Lost: " << path;
        for (const auto& [node, path] : pictures)
            if (!m_pictures.contains(node)) LogReached("file " + path.extension().string());
        // This must come before `CompareCaptures`, which takes its paths from `m_pictures`. The
        // excuses are counted down only after it, because it reads them too.
        m_pictures = std::move(pictures);
        CompareCaptures();
        m_excusedChecks = std::max(m_excusedChecks - 1, 0);
        m_excusedChanges = std::max(m_excusedChanges - 1, 0);
    }

    std::vector<fs::path> GetPictures() const {
        std::vector<fs::path> paths;
        for (const auto& picture : m_pictures)
            paths.push_back(picture.second);
        // The map is in inode order, which can differ from run to run. Sorting by path lets the
        // same random number pick the same picture.
        std::ranges::sort(paths);
        return paths;
    }

private:
    // Compares each `.qvx` file with its state at the previous check. One that is new, excused or
    // in use is not compared, but what was read of it now still becomes the state that the next
    // check compares with.
    void CompareCaptures() {
        std::map<fs::path, WatchedFile> captures;
        for (const auto& [node, path] : m_pictures)
            if (path.extension() == ".qvx") captures.emplace(path, ReadWatchedFile(path));
        // Asked after the files are read, so that a picture the user turned to during the reading
        // is left out as well.
        NotePicturesInUse();
        // `now` is a reference into `captures`: when a file is read a second time, the newer state
        // is also the one kept for the next check.
        for (auto& [path, now] : captures) {
            const auto before = m_captures.find(path);
            if (before == m_captures.end() || m_excusedChecks + m_excusedChanges > 0 ||
                m_inUse.contains(path))
                continue;
            const auto getTexts = [](const WatchedFile& file) {
                return file.byline + " / " + file.caption + (file.isApproved ? " / approved" : "");
            };
            // A task may have written it meanwhile.
            if (getTexts(now) != getTexts(before->second)) now = ReadWatchedFile(path);
            EXPECT_EQ(CompareLooks(now.look, before->second.look), "") << "Broken: settings of " << path;
            EXPECT_EQ(getTexts(now), getTexts(before->second)) << "Broken: texts of " << path;
        }
        m_captures = std::move(captures);
        // The set starts again with what is in use at this moment, not empty. If A is shown now
        // and the user then turns to B, the next check skips both; the one after it compares A
        // again, unless it was used meanwhile.
        m_inUse = ListPicturesInUse();
    }

    fs::path m_folder;
    // As of the last `Check`, so a picture may have been renamed or deleted since.
    std::map<ino_t, fs::path> m_pictures;
    std::map<fs::path, WatchedFile> m_captures;
    // Since the last check.
    std::set<fs::path> m_inUse;
    // Both count checks, not steps or time. `m_excusedChecks` forgives lost files and changed
    // captures, `m_excusedChanges` only changed captures.
    int m_excusedChecks = 0;
    int m_excusedChanges = 0;
};

// Each `Step` draws one action at random and hands its events to the program through `Send`, or
// posts a command. Whatever the action may do to pictures is first told to `m_watch`, which
// compares the files whenever `WaitWhileBusy` finds the program idle. Message boxes, file dialogs
// and colour dialogs don't appear as windows to click; the handlers in the last three members
// answer them. All choices come from `m_random`, so adding or removing a single `Roll` changes
// everything that follows for a given seed.
class Monkey {
public:
    // The devices are borrowed: the pointers must stay valid as long as the monkey acts.
    Monkey(User& user, unsigned seed, const std::string& home, std::vector<CSimulatedDevice*> devices)
        : m_user(user), m_random(seed), m_home(home), m_watch(home), m_devices(std::move(devices)) {}

    // Without pictures most of the program has nothing to do.
    void MakePicture() {
        alarm(kHangSeconds);
        WaitWhileBusy(20'000);
        // Before each of the two buttons there is a one in four chance to stop, so both are
        // pressed in at most 9 of 16 runs. A disabled main window means that a dialog is open,
        // which `Step` then deals with.
        for (const char* buttons : {"^(Preview|Capture)", "^(Scan\\.|Capture|Save)"}) {
            if (Roll(4) == 0 || !m_user.MainWindow().IsWindowEnabled()) return;
            PressMainButton(buttons);
            WaitWhileBusy(20'000);
        }
    }

    void Step() {
        alarm(kHangSeconds);
        m_watch.NotePicturesInUse();
        for (const QWidget* window : GetWindows()) {
            // Titles are heard at every step, so as long as a window with a telling title stays
            // open, its excuse is renewed.
            m_watch.Hear(window->windowTitle());
            // Only the part before " - " is kept, so that "Properties - a" and "Properties - b"
            // are logged once, as "Properties".
            const std::string title = window->windowTitle().section(" - ", 0, 0).toStdString();
            if (m_seenWindows.insert(title).second) LogReached("window " + title);
        }
        // In percent: 1 device, 3 pause, 4 close, 14 command, 4 main button, 1 drop, 27 any
        // control, 10 button, 6 combo box, 15 largest view, 12 key, 3 wheel. While a modal dialog
        // is open, the 19 for command, main button and drop go to any control, which then has 46.
        const int dice = Roll(100);
        // An open popup takes the input before any window does, so it is answered first, whatever
        // the dice say.
        if (QWidget* popup = QApplication::activePopupWidget()) return AnswerPopup(popup);
        if (dice < 1) return DisturbDevice();
        if (dice < 4) return Pause();
        const std::vector<Widget> windows = GetWindows();
        if (windows.empty()) return Pause();
        // The front window gets two thirds of the actions, and its share of the last third.
        const Widget window = Roll(3) == 0 ? Pick(windows) : windows.front();
        // A modal dialog disables the main window.
        const bool isModal = !m_user.MainWindow().IsWindowEnabled();
        if (dice < 8) return Close(window);
        if (dice < 22 && !isModal) return ChooseCommand();
        if (dice < 26 && !isModal) return PressMainButton("^(Preview|Capture|Scan\\.|Save|Stop)");
        if (dice < 27 && !isModal) return DropPicture(window);
        if (dice >= 97) return TurnWheel(Pick(GetControls(window)));
        if (dice >= 85) return PressKey(window);
        if (dice >= 70) return Use(GetLargestView(window));
        if (dice >= 64) return UseOneOf<QComboBox>(window);
        if (dice >= 54) return UseOneOf<QAbstractButton>(window);
        Use(Pick(GetControls(window)));
    }

    // Closes what is open, stops what runs, and says yes to leaving.
    void Leave() {
        // Changes the odds in `AnswerBox`.
        m_isLeaving = true;
        alarm(kHangSeconds);
        while (AfxGetMainWnd()) {
            if (QWidget* popup = QApplication::activePopupWidget())
                Send(popup, [](QWidget* w) { w->close(); });
            // A dialog blocks the exit command, so it must go first. Closing it and using one of
            // its controls are equally likely, and the loop tries again until the main window is
            // gone.
            if (!AfxGetMainWnd()->IsWindowEnabled() && !GetWindows().empty()) {
                Roll(2) ? Close(GetWindows().front()) : Use(Pick(GetControls(GetWindows().front())));
            } else {
                // Posted, not sent, so that this loop goes on and can answer whatever the exit
                // asks.
                AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
            }
            Wait(200);
        }
    }

private:
    // Gives 0 to `sides` - 1. For a control of no width or height, `sides` is 0; the result is
    // then 0 and no number is drawn.
    int Roll(int sides) { return sides > 0 ? static_cast<int>(m_random() % sides) : 0; }
    template <class List>
    auto Pick(const List& list) -> std::decay_t<decltype(*std::begin(list))> {
        // The list must not be empty, as there would be nothing to dereference. Callers check
        // this, or pass the result of `GetControls`, which holds at least the window.
        return *std::next(std::begin(list), Roll(static_cast<int>(std::size(list))));
    }
    Qt::KeyboardModifiers PickModifiers() {
        constexpr Qt::KeyboardModifier keys[] = {Qt::ShiftModifier, Qt::ControlModifier, Qt::AltModifier};
        return Roll(6) == 0 ? Pick(keys) : Qt::NoModifier;
    }
    // Counts logged actions, not calls of `Step`: using a text field logs both "use" and "type".
    void Log(const std::string& action) { std::fprintf(stderr, "%d: %s\n", ++m_steps, action.c_str()); }
    // An earlier event may have closed or deleted the widget by the time the action runs. The
    // `QPointer` is then null, or the widget hidden, and the action is dropped.
    void Send(Widget widget, std::function<void(QWidget*)> action) {
        m_user.Do([=] {
            if (widget && widget->isVisible()) action(widget);
        });
    }
    // What was clicked during a long command comes after it at once, and may go through several pictures.
    void WaitUntil(const std::function<bool()>& done) {
        m_user.WaitUntil([&] {
            m_watch.NotePicturesInUse();
            return done();
        });
    }
    // Ends early once the main window is gone.
    void Wait(int milliseconds) {
        const QDeadlineTimer end(milliseconds);
        WaitUntil([&] { return end.hasExpired() || !AfxGetMainWnd(); });
    }

    // Those that take input, front to back.
    static std::vector<Widget> GetWindows() {
        // The print and page setup dialogs are Qt's own.
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) return {dialog};
        std::vector<Widget> windows;
        for (const CWnd* window : CWnd::GetTopLevelWindows()) {
            // Windows that a modal dialog has disabled are left out, since a user couldn't click
            // them either.
            if (window->IsWindowVisible() && window->IsWindowEnabled())
                windows.push_back(NativeWindow::WidgetOf(window));
        }
        return windows;
    }

    static std::vector<Widget> GetControls(QWidget* window) {
        // The window itself comes first, so the list is never empty.
        std::vector<Widget> controls{window};
        for (QWidget* child : window->findChildren<QWidget*>()) {
            // A child that is a window of its own is skipped, because `findChildren` also returns
            // dialogs owned by this window and their controls.
            if (child->window() == window && child->isVisible() && child->isEnabled() &&
                !qobject_cast<QLabel*>(child) && !qobject_cast<QMenuBar*>(child))
                controls.push_back(child);
        }
        return controls;
    }

    // The preview, the thumbnails, a diagram or a list, which would else be one among dozens of controls.
    static Widget GetLargestView(QWidget* window) {
        // The window and all containers with visible buttons count as area 0, or they would beat
        // the views inside them. If nothing has an area, the first entry wins, which is the
        // window.
        return std::ranges::max(GetControls(window), {}, [](const Widget& control) {
            const bool holdsOthers =
                std::ranges::any_of(control->findChildren<QAbstractButton*>(), &QWidget::isVisible);
            return holdsOthers || control->isWindow() ? 0 : control->width() * control->height();
        });
    }

    // The only place that calls `Check`, reached through `MakePicture` and `Pause`.
    void WaitWhileBusy(int milliseconds) {
        const QDeadlineTimer end(milliseconds);
        // Gives the last action time to begin; without it the program could look idle before it
        // has started.
        Wait(50);
        WaitUntil([&] { return end.hasExpired() || !CBusyLock::IsBusy() || IsAsking(); });
        // While the program is still busy, files may be half written or about to be renamed, so
        // they are not compared.
        if (!CBusyLock::IsBusy()) m_watch.Check();
    }

    // A dialog with more buttons than a progress window has.
    static bool IsAsking() {
        // A question holds up the work until it is answered, so `WaitWhileBusy` stops waiting for
        // it. A lone button, as for cancelling, doesn't count as a question.
        const std::vector<Widget> windows = GetWindows();
        return AfxGetMainWnd() && !AfxGetMainWnd()->IsWindowEnabled() && !windows.empty() &&
               windows.front()->findChildren<QAbstractButton*>().size() > 1;
    }

    // Lets a scan or a capture get somewhere, but not always to its end.
    void Pause() {
        Log("pause");
        // Half of the pauses wait for up to 8 seconds, the others for 0.3.
        WaitWhileBusy(Roll(2) ? 8000 : 300);
    }

    void DisturbDevice() {
        CSimulatedDevice& device = *Pick(m_devices);
        // A device that no longer gives its identity leads to all faults being cleared; otherwise
        // that happens half of the time. Thus a fault doesn't last for the rest of the run.
        if (!device.GetIdentity() || Roll(2)) {
            Log("plug all devices in");
            for (CSimulatedDevice* each : m_devices)
                each->ClearFaults();
        } else {
            // `after` is 0 in about half of the cases and otherwise at most 59.
            const Fault fault{.kind = static_cast<Fault::Kind>(Roll(5)),
                              .after = std::size_t(Roll(2) * Roll(60))};
            Log("device fault " + std::to_string(static_cast<int>(fault.kind)));
            device.Inject(fault);
        }
        // Tells the program of the change from within its own message loop.
        m_user.Do(RaiseDeviceNotice);
    }

    static void ListCommands(CWnd& window, CMenu& menu, std::vector<std::pair<UINT, std::string>>& commands) {
        for (int index = 0; index < menu.GetMenuItemCount(); ++index) {
            const CMenu::Item& item = menu.GetItems()[index];
            // A greyed submenu is skipped with all that it holds.
            if (item.state & (MF_GRAYED | MF_DISABLED)) continue;
            if (CMenu* popup = menu.GetSubMenu(index)) {
                // The program updates the state of a popup's entries on this message, as it would
                // when the user opens it. It is sent, not posted, so that the states are current
                // before the entries are listed.
                window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), MAKELPARAM(index, 0));
                ListCommands(window, *popup, commands);
            } else if (item.id != 0 && item.id != ID_APP_EXIT) {
                commands.emplace_back(item.id, item.text.String());
            }
        }
    }

    // Prefers those that are seldom enabled, by taking the least used of three.
    void ChooseCommand() {
        CWnd& window = m_user.MainWindow();
        std::vector<std::pair<UINT, std::string>> commands;
        if (window.GetMenu()) ListCommands(window, *window.GetMenu(), commands);
        if (commands.empty()) return;
        // If the three picks have been used 4, 0 and 2 times, the second is taken. A command not
        // yet in `m_uses` gets an entry of 0 here.
        const auto [id, text] = std::ranges::min({Pick(commands), Pick(commands), Pick(commands)}, {},
                                                 [&](const auto& command) { return m_uses[command.first]; });
        ++m_uses[id];
        Log("choose " + text);
        // Heard before the command is posted, so that the excuse is in place when its effect
        // shows.
        m_watch.Hear(QString::fromStdString(text));
        m_user.Do([handle = window.m_hWnd, id = id] { PostMessage(handle, WM_COMMAND, id); });
    }

    void DropPicture(Widget window) {
        const std::vector<fs::path> pictures = m_watch.GetPictures();
        if (pictures.empty()) return;
        const fs::path path = Pick(pictures);
        Log("drop " + path.string() + " on " + Describe(window));
        // Both events are delivered at once, so `data` may live on the stack. The drop follows
        // only if the window accepted the drag and still exists, as handling the first event may
        // have closed it.
        Send(window, [path](QWidget* widget) {
            QMimeData data;
            data.setUrls({QUrl::fromLocalFile(QString::fromStdString(path.string()))});
            const QPointer<QWindow> target = widget->windowHandle();
            QDragEnterEvent enter(widget->rect().center(), Qt::CopyAction, &data, Qt::LeftButton, {});
            QApplication::sendEvent(target, &enter);
            QDropEvent drop(enter.position(), Qt::CopyAction, &data, Qt::NoButton, {});
            if (target && enter.isAccepted()) QApplication::sendEvent(target, &drop);
        });
    }

    void TurnWheel(Widget control) {
        Log("wheel " + Describe(control));
        // Gives -3 to 3 notches, 0 included. Steps and modifiers are drawn here and not inside the
        // action, so a dropped action doesn't shift the random sequence.
        Send(control, [steps = Roll(7) - 3, modifiers = PickModifiers()](QWidget* widget) {
            const QPoint point = widget->rect().center();
            QWheelEvent event(point, widget->mapToGlobal(point), {}, {0, steps * WHEEL_DELTA}, Qt::NoButton,
                              modifiers, Qt::NoScrollPhase, false);
            QApplication::sendEvent(widget, &event);
        });
    }

    void PressMainButton(const char* texts) {
        const QRegularExpression wanted(texts);
        std::vector<Widget> buttons = GetControls(NativeWindow::WidgetOf(&m_user.MainWindow()));
        // The "&" that marks the shortcut letter is taken out of a copy of the label, since
        // "&Preview" would not match "^Preview".
        std::erase_if(buttons, [&](QWidget* widget) {
            const auto* button = qobject_cast<QAbstractButton*>(widget);
            return !button || !button->text().remove('&').contains(wanted);
        });
        if (!buttons.empty()) Use(Pick(buttons));
    }

    template <class Kind>
    void UseOneOf(Widget window) {
        std::vector<Widget> controls = GetControls(window);
        std::erase_if(controls, [](QWidget* widget) { return !qobject_cast<Kind*>(widget); });
        if (!controls.empty()) Use(Pick(controls));
    }

    void Close(Widget window) {
        // Closing the main window would end the run early; that is left to `Leave`.
        if (window == NativeWindow::WidgetOf(&m_user.MainWindow())) return;
        Log("close " + Describe(window));
        Send(window, [](QWidget* widget) { widget->windowHandle()->close(); });
    }

    void AnswerPopup(Widget popup) {
        Log("popup " + Describe(popup));
        if (Roll(3) == 0) SendKey(popup, Roll(2) ? Qt::Key_Home : Qt::Key_End);
        // Half of the time up to 7 moves, else at most one; down is twice as likely as up.
        for (int moves = Roll(2) ? Roll(8) : Roll(2); moves > 0; --moves)
            SendKey(popup, Roll(3) ? Qt::Key_Down : Qt::Key_Up);
        const auto* menu = qobject_cast<QMenu*>(popup);
        // Read after the moves, because they decide which entry is active. For a popup that isn't
        // a menu, such as a combo box's list, the text stays empty.
        const QString item = menu && menu->activeAction() ? menu->activeAction()->text().remove('&') : "";
        m_watch.Hear(item);
        // Leaving is for the end of the run.
        SendKey(popup, Roll(5) && !item.startsWith("Exit") ? Qt::Key_Return : Qt::Key_Escape);
    }

    void SendKey(Widget window, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        // Press and release are sent separately: if the press closes the window, the release is
        // dropped, and if it moves the focus, the release goes to the new place.
        for (const QTest::KeyAction action : {QTest::Press, QTest::Release}) {
            Send(window, [=](QWidget* widget) {
                QTest::keyEvent(action, widget->focusWidget() ? widget->focusWidget() : widget, key,
                                modifiers);
            });
        }
    }

    void PressKey(Widget window) {
        constexpr Qt::Key keys[] = {Qt::Key_Left,   Qt::Key_Right,    Qt::Key_Up,     Qt::Key_Down,
                                    Qt::Key_Tab,    Qt::Key_Space,    Qt::Key_Return, Qt::Key_Escape,
                                    Qt::Key_Delete, Qt::Key_Home,     Qt::Key_End,    Qt::Key_PageUp,
                                    Qt::Key_Plus,   Qt::Key_PageDown, Qt::Key_Minus};
        // Digits and capital letters have the same values as `Qt::Key` and as characters, which
        // makes the cast valid. J, Q and X are not in the list.
        const auto key =
            Roll(3) ? Pick(keys)
                    : static_cast<Qt::Key>(Pick(std::string_view("0123456789ABCDEFGHIKLMNOPRSTUVWYZ")));
        // Only digits and letters lie in this range, so half of them become Ctrl shortcuts.
        const Qt::KeyboardModifiers modifiers =
            key >= Qt::Key_0 && key <= Qt::Key_Z && Roll(2) ? Qt::ControlModifier : PickModifiers();
        Log("key " + QKeySequence(QKeyCombination(modifiers, key)).toString().toStdString() + " in " +
            Describe(window));
        // The key shows no text that could be heard, so the excuse is given by hand.
        if (key == Qt::Key_Delete) m_watch.Hear("delete");
        SendKey(window, key, modifiers);
    }

    void Use(Widget control) {
        Log("use " + Describe(control));
        m_watch.Hear(QString::fromStdString(Describe(control)));
        // Points lie inside the control. The end of a drag is stretched and shifted: for a width
        // of 100, a picked 0 becomes -20 and 99 becomes 119.
        const auto pickPoint = [&, size = control->size()] {
            return QPoint(Roll(size.width()), Roll(size.height()));
        };
        const Widget window = control->window();
        const bool isButton = qobject_cast<QAbstractButton*>(control);
        // Buttons are hit near their left edge, where a check box or radio button has its mark;
        // the empty space to the right of its text doesn't react.
        const QPoint from = control->mapTo(window, isButton ? QPoint(8, control->height() / 2) : pickPoint());
        // A drag may leave the control.
        const QPoint to =
            control->mapTo(window, pickPoint() * 1.4 - QPoint(control->width(), control->height()) / 5);
        const Qt::MouseButton button = Roll(10) == 0 ? Qt::RightButton : Qt::LeftButton;
        const Qt::KeyboardModifiers modifiers = PickModifiers();
        // Events go to the window in its coordinates, and Qt finds the control beneath. The cursor
        // is moved too, so that code asking for its position gets the same point as the event.
        const auto mouse = [&](QTest::MouseAction action, QPoint point) {
            Send(window, [=](QWidget* widget) {
                if (action == QTest::MousePress) widget->activateWindow();
                QCursor::setPos(widget->mapToGlobal(point));
                QTest::mouseEvent(action, widget->windowHandle(),
                                  action == QTest::MouseMove ? Qt::NoButton : button, modifiers, point);
            });
        };
        const bool drags = !isButton && Roll(2);
        mouse(QTest::MousePress, from);
        // `QTest` moves its clock on after a release so that two clicks don't merge into a double
        // click. Setting it back to the time of the press, as below for one click in five, makes
        // the second press a double click.
        const int pressTime = QTest::lastMouseTimestamp;
        if (drags) mouse(QTest::MouseMove, (from + to) / 2), mouse(QTest::MouseMove, to);
        mouse(QTest::MouseRelease, drags ? to : from);
        if (!drags && Roll(5) == 0) {
            QTest::lastMouseTimestamp = pressTime;
            mouse(QTest::MousePress, from), mouse(QTest::MouseRelease, from);
        }
        // The click has to come first, as it puts the focus into the field.
        if (qobject_cast<QLineEdit*>(control)) TypeInto(control);
    }

    void TypeInto(Widget field) {
        constexpr const char* texts[] = {"",    "0",   "1",   "-1",          "2.5", "7",    "35",
                                         "100", "255", "1e9", "99999999999", "abc", "%s%n", "../x"};
        const QString text = Pick(texts);
        Log("type " + text.toStdString());
        // The old content is removed first, so the empty text leaves an empty field.
        Send(field, [=](QWidget* widget) {
            static_cast<QLineEdit*>(widget)->selectAll();
            QTest::keyClick(widget, Qt::Key_Backspace);
        });
        // Each character is an action of its own; if the field disappears midway, the rest is
        // dropped.
        for (const QChar character : text)
            Send(field, [=](QWidget* widget) { QTest::keyClick(widget, character.toLatin1()); });
        if (field) SendKey(field->window(), Roll(3) ? Qt::Key_Tab : Qt::Key_Return);
    }

    int AnswerBox(const MessageBoxRequest& request) {
        Log("box " + request.text.String());
        m_watch.Hear(QString::fromStdString(request.text.String()));
        // Agrees three times out of four, but only every other time while leaving.
        const bool agrees = m_isLeaving ? Roll(2) : Roll(4);
        // The mask removes the flags for icon and default button, leaving the set of buttons.
        switch (request.type & MB_TYPEMASK) {
            case MB_OK:
                return IDOK;
            case MB_YESNO:
                return agrees ? IDYES : IDNO;
            case MB_YESNOCANCEL:
                return agrees ? IDYES : Roll(2) ? IDNO : IDCANCEL;
            default:
                // Any other set of buttons, such as retry and cancel, gets the answer to cancel.
                return agrees && (request.type & MB_TYPEMASK) == MB_OKCANCEL ? IDOK : IDCANCEL;
        }
    }

    std::vector<CString> AnswerFileDialog(const CFileDialog& dialog) {
        const std::vector<fs::path> pictures = m_watch.GetPictures();
        // No file is given in one of six cases, or when a picture is to be opened and none is
        // known.
        if (Roll(6) == 0 || (dialog.m_open && !dialog.m_chooseFolder && pictures.empty())) return {};
        // Two folders, four names and four endings make only 32 paths, so saving soon meets files
        // that exist.
        fs::path path = m_home / ("folder" + std::to_string(Roll(2)));
        fs::create_directory(path);
        if (!dialog.m_chooseFolder) {
            constexpr const char* types[] = {".tif", ".jpg", ".qvx", ""};
            path =
                dialog.m_open ? Pick(pictures) : path / ("picture" + std::to_string(Roll(4)) + Pick(types));
        }
        Log("file " + path.string());
        return {ProgramPath(path.string())};
    }

    User& m_user;
    std::mt19937 m_random;
    fs::path m_home;
    PictureWatch m_watch;
    std::vector<CSimulatedDevice*> m_devices;
    std::set<std::string> m_seenWindows;
    // By command id, so one command in two menus shares a count.
    std::map<UINT, int> m_uses;
    int m_steps = 0;
    bool m_isLeaving = false;
    // The handlers capture `this`, so the object must stay where it is. They come after the
    // members they use, which are therefore constructed before them and destroyed after them.
    MessageBoxAnswers m_boxes{[this](const MessageBoxRequest& request) { return AnswerBox(request); }};
    FileDialogAnswers m_files{[this](const CFileDialog& dialog) { return AnswerFileDialog(dialog); }};
    ColourDialogAnswers m_colours{[this](COLORREF) { return COLORREF(Roll(1 << 24)); }};
};

// The first device is the one that the program starts with: a back for odd seeds, else a scanner.
std::vector<CSimulatedDevice*> AttachDevices(SimulatedDevices& bus, int seed) {
    // Seed 24 shows how the remainders combine: 24 % 2 is 0, so the scanner comes first, as
    // `BirchIII` with `Slide` and the fifth holder; 24 % 6 is 0, so a back follows, and 24 % 5 is
    // 4, which makes it a `CSimulatedEditionBack`.
    const auto attachBack = [&]() -> CSimulatedDevice* {
        if (seed % 5 == 3) return &bus.Attach<CSimulatedOldBack>(BackSetup{});
        if (seed % 5 == 4) return &bus.Attach<CSimulatedEditionBack>(BackSetup{});
        return &bus.Attach<CSimulatedBankBack>(BackSetup{});
    };
    // Indexed by `seed % 5`, so it needs five entries.
    constexpr Holder holders[] = {Holder::Medium60x60, Holder::Small24x36, Holder::Strip24x36x4,
                                  Holder::BatchFeeder, Holder::Medium60x60};
    std::vector<CSimulatedDevice*> devices;
    if (seed % 2) devices.push_back(attachBack());
    devices.push_back(&bus.Attach<CSimulatedScanner>(
        ScannerSetup{.profile = seed % 10 == 4 ? ScannerProfile::BirchIII : ScannerProfile::T50,
                     .film = seed % 4 ? Film::Negative : Film::Slide,
                     .holder = holders[seed % 5]}));
    if (seed % 6 == 0) devices.push_back(attachBack());
    return devices;
}

// However a save was stopped, what it leaves under a picture's name is whole.
void ExpectWholePictures(const fs::path& home) {
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(home)) {
        const fs::path type = file.path().extension();
        if (!file.is_regular_file() || !IsPicture(file.path())) continue;
        EXPECT_GT(file.file_size(), 0u) << "Damaged: " << file.path();
        // `.qvx` and `.dng` files are only checked for not being empty; the other two are loaded
        // in full.
        if (type != ".tif" && type != ".jpg") continue;
        CRasterImage image;
        EXPECT_TRUE(image.Load(ProgramPath(file.path().string())))
            << "Damaged: " << file.path() << ": " << image.GetLastError();
    }
}

using RandomUser = Studio;

// The second start finds what the first one left.
TEST_F(RandomUser, BreaksNothing) {
    const int seed = GetSetting("SEED", 1);
    std::vector<CSimulatedDevice*> devices;
    // Done once, before the first start, so both starts use the same devices.
    Connect([&](SimulatedDevices& bus) { devices = AttachDevices(bus, seed); });
    for (const int start : {0, 1}) {
        // The alarm may reach any thread. On Linux the main thread's id equals the process id, so
        // `tgkill` aborts just that one.
        Run([&](User& user) {
            // The crash report then tells where the main thread hangs.
            std::signal(SIGALRM, [](int) { tgkill(getpid(), getpid(), SIGABRT); });
            // It answers until the process ends.
            static Monkey* monkey;
            // Seed 3 gives 6 and 7, seed 4 gives 8 and 9, so no two runs share a sequence. The
            // object is deliberately not deleted, since its handlers may still be called after
            // this function returns.
            monkey = new Monkey(user, 2 * seed + start, HostInHome(""), devices);
            if (seed % 7 < 2) user.Do([] { SetServiceMode(true), AddServiceMenu(); });
            monkey->MakePicture();
            // In milliseconds, and half of the setting for each of the two starts: 60 gives
            // 30,000. `MakePicture` and `Leave` come on top.
            const QDeadlineTimer end(GetSetting("SECONDS_PER_SEED", 60) * 500);
            while (!end.hasExpired() && AfxGetMainWnd())
                monkey->Step();
            monkey->Leave();
        });
        // Looked for after each start. `FAIL` leaves the test, so a crash in the first start skips
        // the second and the check of the pictures.
        if (std::ifstream report{HostInHome(".config/LumiVista/QZLogs/qzbomblog.txt")})
            FAIL() << "The program crashed:\n" << report.rdbuf();
    }
    ExpectWholePictures(HostInHome(""));
}

}  // namespace
