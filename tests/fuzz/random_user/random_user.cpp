// Monkey testing: a seeded user who chooses commands, clicks, drags, types and pulls cables at random, in the
// whole program. It fails on a crash, a hang or a picture that vanished unasked. See `run` in this folder.
#include <sys/stat.h>
#include <unistd.h>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QRegularExpression>
#include <QTest>
#include <QWindow>
#include <filesystem>
#include <map>
#include <random>

#include "Win/Source/shell/busy.h"
#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/colour_dialog.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

namespace fs = std::filesystem;
using Widget = QPointer<QWidget>;

// No step of the program may block its message loop for longer.
constexpr unsigned kHangSeconds = 240;

int GetSetting(const char* variable, int otherwise) {
    return qEnvironmentVariableIsSet(variable) ? qEnvironmentVariableIntValue(variable) : otherwise;
}

std::string Describe(const QWidget* widget) {
    const auto* button = qobject_cast<const QAbstractButton*>(widget);
    return (widget->window()->windowTitle() + " / " + widget->metaObject()->className() + " " +
            (button ? button->text() : widget->accessibleName()))
        .toStdString();
}

// Follows the pictures in a folder through renaming and replacing.
class PictureWatch {
public:
    explicit PictureWatch(fs::path folder) : m_folder(std::move(folder)) {}

    // The program has asked or told something that may explain a loss.
    void Hear(const QString& text) {
        static const QRegularExpression deleting("delet|remov|recycle|trash|replace|overwrit",
                                                 QRegularExpression::CaseInsensitiveOption);
        if (text.contains(deleting)) m_excusedChecks = 3;
    }

    void Check() {
        std::map<ino_t, fs::path> pictures;
        std::error_code error;
        for (fs::recursive_directory_iterator file(m_folder, error), end; !error && file != end;
             file.increment(error)) {
            struct stat status;
            const fs::path type = file->path().extension();
            if ((type == ".qvx" || type == ".tif" || type == ".jpg" || type == ".dng") &&
                stat(file->path().c_str(), &status) == 0)
                pictures[status.st_ino] = file->path();
        }
        for (const auto& [node, path] : m_pictures)
            EXPECT_TRUE(m_excusedChecks > 0 || pictures.contains(node) || fs::exists(path))
                << "Lost: " << path;
        m_pictures = std::move(pictures);
        m_excusedChecks = std::max(m_excusedChecks - 1, 0);
    }

    std::vector<fs::path> GetPictures() const {
        std::vector<fs::path> paths;
        for (const auto& picture : m_pictures)
            paths.push_back(picture.second);
        std::ranges::sort(paths);
        return paths;
    }

private:
    fs::path m_folder;
    std::map<ino_t, fs::path> m_pictures;
    int m_excusedChecks = 0;
};

class Monkey {
public:
    Monkey(User& user, unsigned seed, const std::string& home, std::vector<CSimulatedDevice*> devices)
        : m_user(user), m_random(seed), m_home(home), m_watch(home), m_devices(std::move(devices)) {}

    void Step() {
        alarm(kHangSeconds);
        for (const QWidget* window : GetWindows())
            m_watch.Hear(window->windowTitle());
        const int dice = Roll(100);
        if (QWidget* popup = QApplication::activePopupWidget()) return AnswerPopup(popup);
        if (dice < 1) return DisturbDevice();
        if (dice < 9) return Pause();
        const std::vector<Widget> windows = GetWindows();
        if (windows.empty()) return Pause();
        const Widget window = Roll(3) == 0 ? Pick(windows) : windows.front();
        if (dice < 14) return Close(window);
        if (dice < 30 && m_user.MainWindow().IsWindowEnabled()) return ChooseCommand();
        if (dice < 35 && m_user.MainWindow().IsWindowEnabled()) return PressMainButton();
        if (dice < 45) return PressKey(window);
        Use(Pick(GetControls(window)));
    }

    // Closes what is open, stops what runs, and says yes to leaving.
    void Leave() {
        m_isLeaving = true;
        alarm(kHangSeconds);
        while (AfxGetMainWnd()) {
            if (QWidget* popup = QApplication::activePopupWidget())
                Send(popup, [](QWidget* w) { w->close(); });
            if (!AfxGetMainWnd()->IsWindowEnabled() && !GetWindows().empty()) {
                Roll(2) ? Close(GetWindows().front()) : Use(Pick(GetControls(GetWindows().front())));
            } else {
                AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
            }
            Wait(200);
        }
    }

private:
    int Roll(int sides) { return sides > 0 ? static_cast<int>(m_random() % sides) : 0; }
    template <class List>
    auto Pick(const List& list) -> std::decay_t<decltype(*std::begin(list))> {
        return *std::next(std::begin(list), Roll(static_cast<int>(std::size(list))));
    }
    Qt::KeyboardModifiers PickModifiers() {
        constexpr Qt::KeyboardModifier keys[] = {Qt::ShiftModifier, Qt::ControlModifier, Qt::AltModifier};
        return Roll(6) == 0 ? Pick(keys) : Qt::NoModifier;
    }
    void Log(const std::string& action) { std::fprintf(stderr, "%d: %s\n", ++m_steps, action.c_str()); }
    void Send(Widget widget, std::function<void(QWidget*)> action) {
        m_user.Do([=] {
            if (widget && widget->isVisible()) action(widget);
        });
    }
    void Wait(int milliseconds) {
        const QDeadlineTimer end(milliseconds);
        m_user.WaitUntil([&] { return end.hasExpired() || !AfxGetMainWnd(); });
    }

    // Those that take input, front to back.
    static std::vector<Widget> GetWindows() {
        std::vector<Widget> windows;
        for (const CWnd* window : CWnd::GetTopLevelWindows()) {
            if (window->IsWindowVisible() && window->IsWindowEnabled())
                windows.push_back(NativeWindow::WidgetOf(window));
        }
        return windows;
    }

    static std::vector<Widget> GetControls(QWidget* window) {
        std::vector<Widget> controls{window};
        for (QWidget* child : window->findChildren<QWidget*>()) {
            if (child->window() == window && child->isVisible() && child->isEnabled() &&
                !qobject_cast<QLabel*>(child) && !qobject_cast<QMenuBar*>(child))
                controls.push_back(child);
        }
        return controls;
    }

    // Lets a scan or a capture get somewhere, but not always to its end.
    void Pause() {
        Log("pause");
        const QDeadlineTimer end(Roll(2) ? 8000 : 300);
        Wait(50);
        m_user.WaitUntil([&] { return end.hasExpired() || !CBusyLock::IsBusy(); });
        if (!CBusyLock::IsBusy()) m_watch.Check();
    }

    void DisturbDevice() {
        CSimulatedDevice& device = *Pick(m_devices);
        if (!device.GetIdentity() || Roll(2)) {
            Log("plug all devices in");
            for (CSimulatedDevice* each : m_devices)
                each->ClearFaults();
        } else {
            const Fault fault{.kind = static_cast<Fault::Kind>(Roll(5)),
                              .after = std::size_t(Roll(2) * Roll(60))};
            Log("device fault " + std::to_string(static_cast<int>(fault.kind)));
            device.Inject(fault);
        }
        m_user.Do(RaiseDeviceNotice);
    }

    void ChooseCommand() {
        CWnd& window = m_user.MainWindow();
        for (CMenu* menu = window.GetMenu(); menu && menu->GetMenuItemCount() > 0;) {
            const int index = Roll(menu->GetMenuItemCount());
            const CMenu::Item& item = menu->GetItems()[index];
            if (item.state & (MF_GRAYED | MF_DISABLED)) return;
            menu = menu->GetSubMenu(index);
            if (menu) {
                window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(menu), MAKELPARAM(index, 0));
            } else if (item.id != 0 && item.id != ID_APP_EXIT) {
                Log("choose " + item.text.String());
                m_watch.Hear(QString::fromStdString(item.text.String()));
                m_user.Do([handle = window.m_hWnd, id = item.id] { PostMessage(handle, WM_COMMAND, id); });
            }
        }
    }

    // Without pictures most of the program has nothing to do.
    void PressMainButton() {
        static const QRegularExpression wanted("^(Preview|Capture|Scan|Save|Stop)");
        std::vector<Widget> buttons = GetControls(NativeWindow::WidgetOf(&m_user.MainWindow()));
        std::erase_if(buttons, [](QWidget* widget) {
            const auto* button = qobject_cast<QAbstractButton*>(widget);
            return !button || !button->text().remove('&').contains(wanted);
        });
        if (!buttons.empty()) Use(Pick(buttons));
    }

    void Close(Widget window) {
        if (window == NativeWindow::WidgetOf(&m_user.MainWindow())) return;
        Log("close " + Describe(window));
        Send(window, [](QWidget* widget) { widget->windowHandle()->close(); });
    }

    void AnswerPopup(Widget popup) {
        Log("popup " + Describe(popup));
        for (int moves = Roll(8); moves > 0; --moves)
            SendKey(popup, Roll(3) ? Qt::Key_Down : Qt::Key_Up);
        if (const auto* menu = qobject_cast<QMenu*>(popup); menu && menu->activeAction())
            m_watch.Hear(menu->activeAction()->text());
        SendKey(popup, Roll(5) ? Qt::Key_Return : Qt::Key_Escape);
    }

    void SendKey(Widget window, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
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
        const auto key =
            Roll(3) ? Pick(keys)
                    : static_cast<Qt::Key>(Pick(std::string_view("0123456789ABCDEFGHIKLMNOPRSTUVWYZ")));
        const Qt::KeyboardModifiers modifiers =
            key >= Qt::Key_0 && key <= Qt::Key_Z && Roll(2) ? Qt::ControlModifier : PickModifiers();
        Log("key " + QKeySequence(QKeyCombination(modifiers, key)).toString().toStdString() + " in " +
            Describe(window));
        if (key == Qt::Key_Delete) m_watch.Hear("delete");
        SendKey(window, key, modifiers);
    }

    void Use(Widget control) {
        Log("use " + Describe(control));
        m_watch.Hear(QString::fromStdString(Describe(control)));
        const auto pickPoint = [&, size = control->size()] {
            return QPoint(Roll(size.width()), Roll(size.height()));
        };
        const Widget window = control->window();
        const bool isButton = qobject_cast<QAbstractButton*>(control);
        const QPoint from = control->mapTo(window, isButton ? QPoint(8, control->height() / 2) : pickPoint());
        // A drag may leave the control.
        const QPoint to =
            control->mapTo(window, pickPoint() * 1.4 - QPoint(control->width(), control->height()) / 5);
        const Qt::MouseButton button = Roll(10) == 0 ? Qt::RightButton : Qt::LeftButton;
        const Qt::KeyboardModifiers modifiers = PickModifiers();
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
        const int pressTime = QTest::lastMouseTimestamp;
        if (drags) mouse(QTest::MouseMove, (from + to) / 2), mouse(QTest::MouseMove, to);
        mouse(QTest::MouseRelease, drags ? to : from);
        if (!drags && Roll(5) == 0) {
            QTest::lastMouseTimestamp = pressTime;
            mouse(QTest::MousePress, from), mouse(QTest::MouseRelease, from);
        }
        if (qobject_cast<QLineEdit*>(control)) TypeInto(control);
    }

    void TypeInto(Widget field) {
        constexpr const char* texts[] = {"",    "0",   "1",   "-1",          "2.5", "7",    "35",
                                         "100", "255", "1e9", "99999999999", "abc", "%s%n", "../x"};
        const QString text = Pick(texts);
        Log("type " + text.toStdString());
        Send(field, [=](QWidget* widget) {
            static_cast<QLineEdit*>(widget)->selectAll();
            QTest::keyClick(widget, Qt::Key_Backspace);
        });
        for (const QChar character : text)
            Send(field, [=](QWidget* widget) { QTest::keyClick(widget, character.toLatin1()); });
        if (field) SendKey(field->window(), Roll(3) ? Qt::Key_Tab : Qt::Key_Return);
    }

    int AnswerBox(const MessageBoxRequest& request) {
        Log("box " + request.text.String());
        m_watch.Hear(QString::fromStdString(request.text.String()));
        const bool agrees = m_isLeaving ? Roll(2) : Roll(4);
        switch (request.type & MB_TYPEMASK) {
            case MB_OK:
                return IDOK;
            case MB_YESNO:
                return agrees ? IDYES : IDNO;
            case MB_YESNOCANCEL:
                return agrees ? IDYES : Roll(2) ? IDNO : IDCANCEL;
            default:
                return agrees && (request.type & MB_TYPEMASK) == MB_OKCANCEL ? IDOK : IDCANCEL;
        }
    }

    std::vector<CString> AnswerFileDialog(const CFileDialog& dialog) {
        const std::vector<fs::path> pictures = m_watch.GetPictures();
        if (Roll(6) == 0 || (dialog.m_open && !dialog.m_chooseFolder && pictures.empty())) return {};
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
    int m_steps = 0;
    bool m_isLeaving = false;
    MessageBoxAnswers m_boxes{[this](const MessageBoxRequest& request) { return AnswerBox(request); }};
    FileDialogAnswers m_files{[this](const CFileDialog& dialog) { return AnswerFileDialog(dialog); }};
    ColourDialogAnswers m_colours{[this](COLORREF) { return COLORREF(Roll(1 << 24)); }};
};

using RandomUser = Studio;

// The second start finds what the first one left.
TEST_F(RandomUser, BreaksNothing) {
    const int seed = GetSetting("SEED", 1);
    std::vector<CSimulatedDevice*> devices;
    Connect([&](SimulatedDevices& bus) {
        // The first device is the one that the program starts with.
        if (seed % 2) devices.push_back(&bus.Attach<CSimulatedBankBack>(BackSetup{}));
        devices.push_back(
            &bus.Attach<CSimulatedScanner>(ScannerSetup{.film = seed % 4 ? Film::Negative : Film::Slide}));
        if (seed % 6 == 0) devices.push_back(&bus.Attach<CSimulatedBankBack>(BackSetup{}));
    });
    for (const int start : {0, 1}) {
        Run([&](User& user) {
            // It answers until the process ends.
            static Monkey* monkey;
            monkey = new Monkey(user, 2 * seed + start, HostInHome(""), devices);
            const QDeadlineTimer end(GetSetting("SECONDS_PER_SEED", 60) * 500);
            while (!end.hasExpired() && AfxGetMainWnd())
                monkey->Step();
            monkey->Leave();
        });
    }
}

}  // namespace
