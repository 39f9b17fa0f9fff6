#include "tests/support/program/user.h"

#include <gtest/gtest.h>

#include <QAbstractEventDispatcher>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QTest>
#include <QTimer>
#include <QWindow>
#include <chrono>
#include <cstdlib>
#include <deque>

#include "Win/Source/shell/busy.h"
#include "Win/Source/tools/live_video/live_video_view.h"
#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/menus/menu.h"
#include "platform/window/messages/virtual_keys.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"
#include "tests/support/program/fiber.h"
#include "tests/support/program/letter.h"

namespace {

// Real time, also under a test's clock; long enough for the sanitizers on a busy machine. Under the thread
// sanitizer a whole scan can take minutes there.
#ifdef __SANITIZE_THREAD__
constexpr std::chrono::seconds kPatience(900);
#elif defined __SANITIZE_ADDRESS__
constexpr std::chrono::seconds kPatience(240);
#else
constexpr std::chrono::seconds kPatience(120);
#endif

// A run with a low priority asks for more.
std::chrono::seconds GetPatience() {
    const char* wanted = std::getenv("PATIENCE_SECONDS");
    return wanted ? std::chrono::seconds(std::stoi(wanted)) : kPatience;
}

// A step that runs messages this often without ever waiting is a long one.
constexpr int kTurnsOfLongStep = 100;
constexpr int kRestOverdueMilliseconds = 2000;
// For a message box, or on the way to another program.
constexpr int kLookMilliseconds = 500;

struct JourneyEnded {};

// What a person would call a menu item or a button.
QString SpokenText(const QString& label) {
    QString text = label.section('\t', 0, 0).remove('&').trimmed();
    while (text.endsWith('.') || text.endsWith(' '))
        text.chop(1);
    return text;
}
QString SpokenText(const CString& label) {
    return SpokenText(ToQString(label.String()));
}

QStringList SplitMenuPath(const std::string& path) {
    QStringList steps;
    for (const QString& step : ToQString(path).split(" > "))
        steps += SpokenText(step);
    return steps;
}

struct MenuChoice {
    UINT command = 0;
    bool isEnabled = false;
};

// Opens each popup on the way, as far as the program can tell.
MenuChoice FindMenuItem(CWnd& window, CMenu& menu, const QStringList& steps) {
    for (int index = 0; index < menu.GetMenuItemCount(); ++index) {
        const CMenu::Item& item = menu.GetItems()[static_cast<std::size_t>(index)];
        const bool matches = SpokenText(item.text) == steps.first();
        const bool isEnabled = !(item.state & (MF_GRAYED | MF_DISABLED));
        CMenu* popup = menu.GetSubMenu(index);
        if (!popup && matches && steps.size() == 1) return {static_cast<UINT>(item.id), isEnabled};
        if (!popup) continue;
        window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), MAKELPARAM(index, 0));
        const MenuChoice choice =
            FindMenuItem(window, *popup, matches && steps.size() > 1 ? steps.mid(1) : steps);
        if (choice.command) return {choice.command, choice.isEnabled && isEnabled};
    }
    return {};
}

CWnd* FindControl(CWnd& window, const std::function<bool(const CWnd&)>& isWanted) {
    for (CWnd* child : window.GetChildren())
        if (child->IsWindowVisible() && isWanted(*child)) return child;
    for (CWnd* child : window.GetChildren())
        if (CWnd* control = FindControl(*child, isWanted)) return control;
    return nullptr;
}

std::string ListVisibleWindows() {
    std::string titles = "\nWindows:";
    for (const CWnd* window : CWnd::GetTopLevelWindows())
        if (window->IsWindowVisible()) titles += " \"" + window->GetWindowText().String() + '"';
    return titles;
}

std::vector<HWND> ListModalDialogs() {
    std::vector<HWND> dialogs;
    for (const CWnd* window : CWnd::GetTopLevelWindows())
        if (window->IsInModalLoop()) dialogs.push_back(window->m_hWnd);
    std::ranges::sort(dialogs);
    return dialogs;
}

Qt::KeyboardModifiers ToQt(int modifiers) {
    Qt::KeyboardModifiers keys;
    keys.setFlag(Qt::ShiftModifier, modifiers & User::kShift);
    keys.setFlag(Qt::ControlModifier, modifiers & User::kControl);
    keys.setFlag(Qt::AltModifier, modifiers & User::kAlt);
    return keys;
}

QPointer<QWindow> DesktopWindowOf(const CWnd& window) {
    return NativeWindow::WidgetOf(&window)->window()->windowHandle();
}

// Takes the way of the desktop's own events.
std::function<void()> MouseAction(QTest::MouseAction action, QPointer<QWindow> window, CPoint screen,
                                  Qt::MouseButton button = Qt::LeftButton, int modifiers = 0) {
    return [=] {
        if (window)
            QTest::mouseEvent(action, window, button, ToQt(modifiers),
                              window->mapFromGlobal(ToQPoint(screen)));
    };
}

std::function<void()> KeyAction(QTest::KeyAction action, int key, QString text, int modifiers) {
    return [=] {
        QWidget* focus =
            QApplication::focusWidget() ? QApplication::focusWidget() : QApplication::activeWindow();
        if (focus) QTest::sendKeyEvent(action, focus, static_cast<Qt::Key>(key), text, ToQt(modifiers));
    };
}

}  // namespace

struct User::State {
    struct Box {
        std::string partOfText;
        int answer;
    };

    // Whoever writes a letter sees the real box.
    int AnswerShownBox(const MessageBoxRequest& request) {
        const int answer = AnswerBox(request);
        if (!letter) return answer;
        const MessageBoxAnswers none(nullptr);
        const ScopedValue showing(isBoxShown, true);
        MessageBoxRequest shown = request;
        const QDeadlineTimer end(kLookMilliseconds);
        shown.findAnswer = [=] { return end.hasExpired() ? answer : 0; };
        return RunMessageBox(shown);
    }

    int AnswerBox(const MessageBoxRequest& request) {
        const std::string text = WithHostPaths(request.text).String();
        if (!boxes.empty() && text.find(boxes.front().partOfText) != std::string::npos) {
            const int answer = boxes.front().answer;
            boxes.pop_front();
            return answer;
        }
        for (const auto& box : usualBoxes)
            if (text.find(box.partOfText) != std::string::npos) return box.answer;
        ADD_FAILURE() << "Unexpected message box: " << text;
        const UINT kind = request.type & MB_TYPEMASK;
        return static_cast<int>(kind == MB_OK ? IDOK : kind == MB_YESNO ? IDNO : IDCANCEL);
    }

    std::vector<CString> AnswerFileDialog(const CFileDialog& dialog) {
        if (files.empty()) {
            ADD_FAILURE() << "Unexpected file dialog: " << dialog.m_title.String();
            return {};
        }
        const std::vector<CString> paths = files.front();
        files.pop_front();
        return paths;
    }

    // Qt announces a rest also in the turn in which it has just handled something; only the next one counts.
    bool HasRestedSince(int formerRests) const { return rests > formerRests + 1; }

    // Under a sanitizer the next frame is always due, so the loop takes input but never waits.
    bool IsKeptAwakeByLiveVideo() const {
        return restIsOverdue.hasExpired() && GetLiveCamera() && GetLiveCamera()->IsLiveVideoOn() &&
               !CBusyLock::IsBusy();
    }

    void WatchLetter() {
        if (!isWriting || letter->HasKeyboard()) return;
        isWriting = false;
        // Some journeys click and type by themselves.
        if (GetLastPress() && GetLastPress()->time > letterTime) return;
        std::string taker = "nobody";
        for (const QWindow* window : QGuiApplication::topLevelWindows())
            if (window->handle() && window->winId() == letter->QueryFocus())
                taker = window->title().toStdString();
        ADD_FAILURE() << "The letter lost the keyboard to " << taker;
    }

    std::function<void(User&)> journey;
    std::unique_ptr<Fiber> fiber;
    std::unique_ptr<Letter> letter{qEnvironmentVariableIsSet("JOURNEY_LETTER") ? new Letter : nullptr};
    bool isWriting = false;
    std::uint64_t letterTime = 0;
    bool isBoxShown = false;
    bool isInJourney = false;
    QPointer<QWindow> left;
    std::deque<Box> boxes;
    std::vector<Box> usualBoxes;
    std::deque<std::vector<CString>> files;
    MessageBoxAnswers boxAnswers{
        [this](const MessageBoxRequest& request) { return AnswerShownBox(request); }};
    FileDialogAnswers fileAnswers{[this](const CFileDialog& dialog) { return AnswerFileDialog(dialog); }};
    // How often a message loop has found nothing more to do.
    int rests = 0;
    QDeadlineTimer restIsOverdue{QDeadlineTimer::Forever};
    bool programHasEnded = false;
    QPointer<QTimer> turns;
};

User::User(std::function<void(User&)> journey) : m_state(std::make_unique<State>()) {
    m_state->journey = std::move(journey);
    m_state->fiber = std::make_unique<Fiber>([this] { RunJourney(); });
}

User::~User() {
    delete m_state->turns;
}

void User::Begin() {
    m_state->turns = new QTimer;
    QObject::connect(m_state->turns, &QTimer::timeout, [this] {
        if (m_state->IsKeptAwakeByLiveVideo()) ++m_state->rests;
        m_state->WatchLetter();
        if (!m_state->isBoxShown) m_state->fiber->Resume();
    });
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
                     m_state->turns, [this] {
                         ++m_state->rests;
                         m_state->restIsOverdue.setRemainingTime(kRestOverdueMilliseconds);
                     });
    m_state->turns->start(1);
}

void User::RunJourney() {
    try {
        WaitUntil([] { return AfxGetApp()->IsRunning(); });
        WaitUntilIdle();
        m_state->isInJourney = true;
        m_state->journey(*this);
        // The questions of the end come in front.
        ComeBack();
        m_state->isInJourney = false;
        if (AfxGetMainWnd()) AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
        WaitUntil([this] { return m_state->programHasEnded; });
        return;
    } catch (const JourneyEnded&) {
    } catch (const std::exception& exception) {
        ADD_FAILURE() << "The journey threw: " << exception.what();
    }
    // The program may be anywhere, and unable to end.
    SavePicture("failure");
    std::_Exit(0);
}

void User::Finish() {
    m_state->programHasEnded = true;
    m_state->fiber->Resume();
    for (const State::Box& box : m_state->boxes)
        ADD_FAILURE() << "This message box never came: " << box.partOfText;
    EXPECT_TRUE(m_state->files.empty()) << "A file dialog never came.";
}

void User::Fail(const std::string& text, Here here) {
    ADD_FAILURE_AT(here.file_name(), static_cast<int>(here.line())) << text << ListVisibleWindows();
    throw JourneyEnded();
}

// ---- Waiting

// Whoever has just pressed a button is still here, and so is who has opened a menu.
void User::GoToLetter() {
    const auto isFree = [] { return !QApplication::activePopupWidget() && !CWnd::GetCapture(); };
    if (!m_state->letter || !m_state->isInJourney || m_state->isWriting || !isFree()) return;
    const auto pause = [this](const std::function<bool()>& isOver) {
        const QDeadlineTimer end(kLookMilliseconds);
        while (!end.hasExpired() && !isOver())
            m_state->fiber->Yield();
    };
    pause([] { return false; });
    if (!isFree()) return;
    m_state->left = QGuiApplication::focusWindow();
    m_state->letter->Click();
    pause([this] { return m_state->letter->HasKeyboard(); });
    m_state->isWriting = m_state->letter->HasKeyboard();
    m_state->letterTime = GetTickCount64();
}

void User::ComeBack() {
    if (!m_state->letter) return;
    m_state->isWriting = false;
    if (QGuiApplication::focusWindow()) return;
    const bool isThere = m_state->left && m_state->left->isVisible();
    const CWnd* main = AfxGetMainWnd();
    const QPointer<QWindow> window = isThere ? m_state->left : main ? DesktopWindowOf(*main) : nullptr;
    if (window) m_state->letter->Leave(static_cast<xcb_window_t>(window->winId()));
    const QDeadlineTimer patience(kRestOverdueMilliseconds);
    while (!QGuiApplication::focusWindow() && !patience.hasExpired())
        m_state->fiber->Yield();
}

void User::WaitUntil(const std::function<bool()>& done, Here here) {
    if (m_state->letter && !done()) GoToLetter();
    Wait(done, here);
}

void User::Wait(const std::function<bool()>& done, Here here) {
    const QDeadlineTimer patience(GetPatience());
    while (!done()) {
        if (m_state->programHasEnded) Fail("The program has ended.", here);
        if (patience.hasExpired()) Fail("Waited in vain.", here);
        m_state->fiber->Yield();
    }
}

void User::WaitUntilIdle(Here here) {
    int restsWhenBusy = m_state->rests;
    WaitUntil(
        [&] {
            if (CBusyLock::IsBusy()) restsWhenBusy = m_state->rests;
            return m_state->HasRestedSince(restsWhenBusy);
        },
        here);
}

void User::Do(std::function<void()> action) {
    GoToLetter();
    Act(std::move(action));
}

void User::Act(std::function<void()> action) {
    const auto restsAtStart = std::make_shared<std::optional<int>>();
    QMetaObject::invokeMethod(
        qApp,
        [this, restsAtStart, action = std::move(action)] {
            *restsAtStart = m_state->rests;
            action();
        },
        Qt::QueuedConnection);
    // Many commands hold the busy lock around their dialog. Then it does not tell of a long step, and a
    // dialog that the action has ended is still there for a turn or two.
    const std::vector<HWND> dialogs = ListModalDialogs();
    const auto isInLongStep = [&] {
        return CBusyLock::IsBusy() && (dialogs.empty() || ListModalDialogs() != dialogs);
    };
    int turns = 0;
    const auto isDealtWith = [&] {
        if (!*restsAtStart) return false;
        return m_state->programHasEnded || m_state->HasRestedSince(**restsAtStart) || isInLongStep() ||
               ++turns > kTurnsOfLongStep;
    };
    Wait(isDealtWith, Here::current());
}

void User::ExpectBox(const std::string& partOfText, int answer) {
    m_state->boxes.push_back({partOfText, answer});
}

void User::AnswerUsualBox(const std::string& partOfText, int answer) {
    m_state->usualBoxes.push_back({partOfText, answer});
}

void User::ExpectFileDialog(const std::vector<CString>& paths) {
    m_state->files.push_back(paths);
}

// ---- Windows and menus

CWnd& User::MainWindow() {
    if (!AfxGetMainWnd()) Fail("There is no main window.", Here::current());
    return *AfxGetMainWnd();
}

CWnd& User::WaitForWindow(const std::string& title, Here here) {
    CWnd* found = nullptr;
    WaitUntil(
        [&] {
            for (CWnd* window : CWnd::GetTopLevelWindows())
                if (!found && window->IsWindowVisible() && window->GetWindowText().Find(title.c_str()) >= 0)
                    found = window;
            return found != nullptr;
        },
        here);
    return *found;
}

CWnd& User::Control(CWnd& window, UINT id, Here here) {
    CWnd* control = FindControl(window, [&](const CWnd& other) { return other.GetDlgCtrlID() == id; });
    if (!control) Fail("No visible control " + std::to_string(id), here);
    return *control;
}

CWnd& User::Control(CWnd& window, const std::string& text, Here here) {
    const QString wanted = SpokenText(ToQString(text));
    CWnd* control =
        FindControl(window, [&](const CWnd& other) { return SpokenText(other.GetWindowText()) == wanted; });
    if (!control) Fail("No visible control \"" + text + '"', here);
    return *control;
}

bool User::CanChoose(const std::string& path, CWnd* window, Here here) {
    CWnd& owner = window ? *window : MainWindow();
    const MenuChoice choice =
        owner.GetMenu() ? FindMenuItem(owner, *owner.GetMenu(), SplitMenuPath(path)) : MenuChoice();
    if (!choice.command) Fail("No menu item \"" + path + '"', here);
    return choice.isEnabled && owner.IsWindowEnabled();
}

void User::Choose(const std::string& path, CWnd* window, Here here) {
    ComeBack();
    if (!CanChoose(path, window, here)) Fail('"' + path + "\" is disabled.", here);
    CWnd& owner = window ? *window : MainWindow();
    const UINT command = FindMenuItem(owner, *owner.GetMenu(), SplitMenuPath(path)).command;
    Act([handle = owner.m_hWnd, command] { PostMessage(handle, WM_COMMAND, command); });
}

void User::ChooseFromPopup(const std::string& path, Here here) {
    for (const QString& step : SplitMenuPath(path)) {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        const QList<QAction*> items = menu ? menu->actions() : QList<QAction*>();
        const auto item =
            std::ranges::find(items, step, [](const QAction* action) { return SpokenText(action->text()); });
        if (item == items.end() || !(*item)->isEnabled()) Fail("No open menu offers \"" + path + '"', here);
        Act([menu, action = *item] {
            menu->setActiveAction(action);
            if (!action->menu()) QTest::keyPress(menu, Qt::Key_Return);
        });
    }
}

// ---- Mouse

// Brings the window to the front and the mouse to the point. Returns that point on the screen.
CPoint User::Reach(CWnd& window, CPoint point, Here here) {
    ComeBack();
    const CWnd* top = window.GetTopLevelParent();
    if (!window.IsWindowVisible() || !window.IsWindowEnabled() || !top->IsWindowEnabled())
        Fail("Hidden or disabled: " + std::to_string(window.GetDlgCtrlID()) + " \"" +
                 window.GetWindowText().String() + '"',
             here);
    if (point == kMiddle) point = window.GetClientRect().CenterPoint();
    window.ClientToScreen(&point);
    Act([handle = top->m_hWnd, point] {
        if (GetActiveWindowHandle() != handle) ActivateNativeWindow(handle);
        QCursor::setPos(ToQPoint(point));
    });
    return point;
}

void User::Click(CWnd& window, CPoint point, int modifiers, Here here) {
    const CPoint screen = Reach(window, point, here);
    const QPointer<QWindow> onDesktop = DesktopWindowOf(window);
    for (const QTest::MouseAction action : {QTest::MousePress, QTest::MouseRelease})
        Act(MouseAction(action, onDesktop, screen, Qt::LeftButton, modifiers));
}

void User::DoubleClick(CWnd& window, CPoint point, Here here) {
    const CPoint screen = Reach(window, point, here);
    const QPointer<QWindow> onDesktop = DesktopWindowOf(window);
    Act(MouseAction(QTest::MousePress, onDesktop, screen));
    const int pressTime = QTest::lastMouseTimestamp;
    Act(MouseAction(QTest::MouseRelease, onDesktop, screen));
    // Qt's test library lets time pass after each release, just so that no double click comes of it.
    QTest::lastMouseTimestamp = pressTime;
    for (const QTest::MouseAction action : {QTest::MousePress, QTest::MouseRelease})
        Act(MouseAction(action, onDesktop, screen));
}

void User::RightClick(CWnd& window, CPoint point, Here here) {
    const CPoint screen = Reach(window, point, here);
    const QPointer<QWindow> onDesktop = DesktopWindowOf(window);
    for (const QTest::MouseAction action : {QTest::MousePress, QTest::MouseRelease})
        Act(MouseAction(action, onDesktop, screen, Qt::RightButton));
}

void User::Drag(CWnd& window, CPoint from, CPoint to, int modifiers, Here here) {
    Drag(window, from, window, to, modifiers, here);
}

void User::Drag(CWnd& window, CPoint from, CWnd& target, CPoint to, int modifiers, Here here) {
    constexpr int steps = 4;
    const CPoint start = Reach(window, from, here);
    if (to == kMiddle) to = target.GetClientRect().CenterPoint();
    target.ClientToScreen(&to);
    const QPointer<QWindow> onDesktop = DesktopWindowOf(window);
    Act(MouseAction(QTest::MousePress, onDesktop, start, Qt::LeftButton, modifiers));
    for (int step = 1; step <= steps; ++step) {
        const CPoint between(start.x + (to.x - start.x) * step / steps,
                             start.y + (to.y - start.y) * step / steps);
        Act(MouseAction(QTest::MouseMove, onDesktop, between, Qt::NoButton, modifiers));
    }
    Act(MouseAction(QTest::MouseRelease, onDesktop, to, Qt::LeftButton, modifiers));
}

void User::TurnWheel(CWnd& window, int steps, int modifiers, Here here) {
    const QPoint screen = ToQPoint(Reach(window, kMiddle, here));
    Act([widget = NativeWindow::WidgetOf(&window), screen, steps, modifiers] {
        QWheelEvent event(widget->mapFromGlobal(screen), screen, {}, {0, steps * WHEEL_DELTA}, Qt::NoButton,
                          ToQt(modifiers), Qt::NoScrollPhase, false);
        QApplication::sendEvent(widget, &event);
    });
}

void User::DropFiles(CWnd& window, const std::vector<CString>& paths, Here here) {
    const QPoint screen = ToQPoint(Reach(window, kMiddle, here));
    QList<QUrl> files;
    for (const CString& path : paths)
        files += QUrl::fromLocalFile(QString::fromStdString(HostPath(path)));
    Act([onDesktop = DesktopWindowOf(window), screen, files] {
        QMimeData data;
        data.setUrls(files);
        QDragEnterEvent enter(onDesktop->mapFromGlobal(screen), Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(onDesktop, &enter);
        QDropEvent drop(enter.position(), Qt::CopyAction, &data, Qt::NoButton, {});
        if (enter.isAccepted()) QApplication::sendEvent(onDesktop, &drop);
    });
}

// ---- Keyboard

void User::Press(int virtualKey, int modifiers) {
    ComeBack();
    const int key = QtKeyOf(static_cast<UINT>(virtualKey));
    const char character = modifiers & kControl ? '\0' : QTest::keyToAscii(static_cast<Qt::Key>(key));
    const QString text = character ? QString(QChar(character)) : QString();
    for (const QTest::KeyAction action : {QTest::Press, QTest::Release})
        Act(KeyAction(action, key, modifiers & kShift ? text.toUpper() : text, modifiers));
}

void User::VisitOtherProgram() {
    const QPointer<QWidget> window = QApplication::activeWindow();
    Do([] { SetActiveWindowAtOnce(nullptr); });
    Do([&] { SetActiveWindowAtOnce(window); });
}

void User::Type(const std::string& text) {
    ComeBack();
    for (const char32_t character : QString::fromStdString(text).toUcs4())
        Act(KeyAction(QTest::Click, static_cast<int>(QChar::toUpper(character)),
                      QString::fromUcs4(&character, 1), 0));
}

void User::Enter(CWnd& field, const std::string& text, Here here) {
    Click(field, CPoint(4, field.GetClientRect().CenterPoint().y), 0, here);
    Press(VK_HOME);
    Press(VK_END, kShift);
    if (text.empty()) Press(VK_BACK);
    Type(text);
    Press(VK_TAB);
}

void User::Select(CWnd& comboBox, const std::string& item, int modifiers, Here here) {
    Reach(comboBox, kMiddle, here);
    auto* widget = qobject_cast<QComboBox*>(NativeWindow::WidgetOf(&comboBox));
    if (!widget) Fail("This is no combo box.", here);
    Act([widget] {
        widget->setFocus();
        widget->showPopup();
    });
    const int row = widget->findText(ToQString(item));
    if (row < 0) Fail("The list has no \"" + item + '"', here);
    Act([widget, row, modifiers] {
        widget->view()->setCurrentIndex(widget->model()->index(row, 0));
        QTest::keyPress(widget->view(), Qt::Key_Return, ToQt(modifiers));
    });
}

// ---- Pictures

std::function<COLORREF(CPoint)> User::TakeSnapshot(CWnd& window) {
    const NativeWindow& native = *NativeWindow::Find(&window);
    const QImage picture = native.m_widget->grab(native.ClientArea()).toImage();
    const double scale = picture.devicePixelRatio() / native.PixelScale();
    return [picture, scale](CPoint point) { return FromQColor(picture.pixelColor(ToQPoint(point) * scale)); };
}

void User::SavePicture(const std::string& name) {
    const QString folder = qEnvironmentVariable("JOURNEY_PICTURES");
    QList<QWidget*> windows;
    for (const HWND handle : TopLevelWindows())
        if (QWidget* widget = NativeWindow::Find(handle)->m_widget; widget->isVisible())
            windows.prepend(widget);
    if (QWidget* popup = QApplication::activePopupWidget()) windows += popup;
    if (folder.isEmpty() || windows.isEmpty()) return;
    QRect all;
    for (const QWidget* widget : windows)
        all |= widget->geometry().adjusted(-1, -1, 1, 1);
    QImage picture(all.size() * qApp->devicePixelRatio(), QImage::Format_RGB32);
    picture.setDevicePixelRatio(qApp->devicePixelRatio());
    picture.fill(Qt::gray);
    QPainter painter(&picture);
    painter.translate(-all.topLeft());
    for (QWidget* widget : windows) {
        painter.fillRect(widget->geometry().adjusted(-1, -1, 1, 1), Qt::black);
        painter.drawPixmap(widget->geometry().topLeft(), widget->grab());
    }
    painter.end();
    picture.save(folder + '/' + QString::fromStdString(name) + ".png");
}
