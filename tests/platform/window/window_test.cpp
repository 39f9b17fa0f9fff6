/*
 * Drives windows through Qt events, posted messages and direct calls, and checks which messages,
 * places, focus and pixels come of it. WindowTest gives its tests a shown window, m_top, with a
 * child, m_child, at (50, 60); both are Recorders, which note the wanted messages and run a test's
 * hook before the normal handling. Input goes in on the Qt side or through the queue, and
 * RunPending or RunUntil then runs the loop that delivers it. Window messages are handled in the
 * main thread even when workers send them, so the counters in the hooks need no lock.
 */
#include <gmock/gmock.h>

#include <QComboBox>
#include <QDeadlineTimer>
#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QTest>
#include <QTimer>
#include <QWindow>
#include <future>
#include <optional>
#include <thread>

#include "common/clock.h"
#include "platform/window/application.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/view.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/messages/lost_reading.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/user_beside_work.h"
#include "platform/window/window.h"
#include "tests/platform/window/event_loop.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr UINT kPrivate = WM_APP + 1;

// Writes down the messages that a test asks for.
class Recorder : public CWnd {
public:
    // The window has to go while this class is still whole: once the destructor of CWnd runs,
    // WindowProc is no longer the one below and the members are gone.
    ~Recorder() override { DestroyWindow(); }

    // Notes the message before the hook runs, so that m_seen has the order of arrival even if the
    // hook runs a loop that delivers more. The hook can't hold a message back from CWnd, but what
    // it throws does.
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (std::ranges::find(m_wanted, message) != m_wanted.end()) m_seen.push_back(message);
        if (m_before) m_before(message, wParam, lParam);
        return CWnd::WindowProc(message, wParam, lParam);
    }

    std::vector<UINT> m_wanted;
    std::vector<UINT> m_seen;
    // May be empty. It outlives the locals of the test that it refers to, since TearDown still
    // sends messages through it, so it should touch them only for messages that the test itself
    // brings about.
    std::function<void(UINT, WPARAM, LPARAM)> m_before;
};

class WindowTest : public testing::Test {
protected:
    void SetUp() override {
        StartWindowSystem();
        ASSERT_TRUE(
            m_top.CreateEx(0, "Dialog", "Top", WS_OVERLAPPEDWINDOW, CRect(10, 20, 410, 320), nullptr));
        ASSERT_TRUE(m_child.Create("", "", WS_CHILD | WS_VISIBLE, CRect(50, 60, 250, 160), &m_top, 7));
        m_top.ShowWindow(SW_SHOW);
        // Delivers what creating and showing have left in the queue. The lists of wanted messages
        // are still empty, so none of it is recorded and a test starts with empty m_seen.
        RunPending();
    }
    void TearDown() override {
        m_top.DestroyWindow();
        RunPending();
    }
    QWidget* ChildWidget() { return NativeWindow::WidgetOf(&m_child); }

    // A line edit as the controls make it.
    HWND MakeEdit(UINT id) {
        auto* edit =
            new NativeWindow(new QLineEdit(NativeWindow::WidgetOf(&m_top)), NativeWindow::Kind::Control);
        // The tab stop is what lets MakesTabOfReturn move from one edit to the next. No CWnd of
        // the test belongs to the edit yet; tests reach it by FromHandle or SubclassWindow.
        edit->m_style = WS_CHILD | WS_TABSTOP;
        edit->m_id = id;
        edit->SetWindowRect(CRect(0, 0, 100, 20));
        edit->m_widget->show();
        return edit->m_handle;
    }
    // Asks the Qt widget rather than the window, so that reading the text sends no message to a
    // Recorder that has taken over the edit.
    static QString TextOf(HWND edit) {
        return qobject_cast<QLineEdit*>(NativeWindow::Find(edit)->m_widget)->text();
    }

    Recorder m_top;
    Recorder m_child;
};

TEST_F(WindowTest, FindsRelativesAndPlaces) {
    EXPECT_EQ(m_top.GetDlgItem(7), &m_child);
    EXPECT_EQ(m_child.GetParent(), &m_top);
    EXPECT_EQ(m_child.GetTopLevelParent(), &m_top);
    EXPECT_TRUE(m_top.IsChild(&m_child));
    EXPECT_EQ(m_child.GetClientRect(), CRect(0, 0, 200, 100));
    // This is in screen coordinates, so it must be brought into the client area of m_top before it
    // can equal the rectangle that Create was given.
    CRect place = m_child.GetWindowRect();
    m_top.ScreenToClient(&place);
    EXPECT_EQ(place, CRect(50, 60, 250, 160));
    EXPECT_EQ(m_top.GetWindowRect(), CRect(10, 20, 410, 320));
}

TEST_F(WindowTest, SizesHiddenWindowsAtOnce) {
    m_child.ShowWindow(SW_HIDE);
    m_child.m_wanted = {WM_SIZE, WM_MOVE};
    m_child.MoveWindow(0, 0, 30, 40);
    EXPECT_THAT(m_child.m_seen, ElementsAre(WM_MOVE, WM_SIZE));
    m_child.m_seen.clear();
    // Qt tells a hidden widget of a new size only when it is shown. The messages have come
    // already, so neither the same move again nor that late event may bring them a second time.
    m_child.MoveWindow(0, 0, 30, 40);
    m_child.ShowWindow(SW_SHOW);
    RunPending();
    EXPECT_THAT(m_child.m_seen, IsEmpty());
}

TEST_F(WindowTest, TurnsAClickIntoMessages) {
    CPoint clicked;
    m_child.m_wanted = {WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDBLCLK, WM_RBUTTONDOWN};
    m_child.m_before = [&](UINT message, WPARAM wParam, LPARAM lParam) {
        if (message != WM_LBUTTONDOWN) return;
        clicked = PointFromParameter(lParam);
        EXPECT_EQ(wParam, MK_LBUTTON | MK_CONTROL);
        EXPECT_TRUE(IsKeyDown(VK_CONTROL));
        EXPECT_TRUE(IsPrimaryButtonDown());
    };
    // No Control key is pressed here. What IsKeyDown answers in the hook comes from the modifiers
    // of the mouse event alone.
    QTest::mouseClick(ChildWidget(), Qt::LeftButton, Qt::ControlModifier, {12, 34});
    EXPECT_EQ(clicked, CPoint(12, 34));
    EXPECT_THAT(m_child.m_seen, ElementsAre(WM_LBUTTONDOWN, WM_LBUTTONUP));
    EXPECT_FALSE(IsPrimaryButtonDown());
}

// Clicks that were made while the program was at work come all at once, to Qt or to a loop of the program.
TEST_F(WindowTest, FinishesWhatAClickHasBegunBeforeTheNextOne) {
    m_child.m_wanted = {WM_LBUTTONDOWN, kPrivate};
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        if (message == WM_LBUTTONDOWN) m_child.PostMessage(kPrivate);
    };
    QWindow* const desktopWindow = NativeWindow::WidgetOf(&m_top)->windowHandle();
    // Both ways have the two clicks waiting before the first is handled. Without collecting, Qt
    // gets the four events in one go; otherwise KeepWindowsAlive takes them up and RunPending
    // delivers them. What the first press posts must come before the second press either way.
    for (const bool isCollected : {false, true}) {
        m_child.m_seen.clear();
        for (int click = 0; click < 2; ++click) {
            for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
                // In the coordinates of m_top, so it lies in m_child, 10 to the right of and below
                // its corner at (50, 60). The global place adds where m_top stands on the screen.
                const QPointF place(60, 70);
                const Qt::MouseButtons held =
                    type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
                QCoreApplication::postEvent(
                    desktopWindow, new QMouseEvent(type, place, place + QPointF(10, 20), Qt::LeftButton, held,
                                                   Qt::NoModifier));
            }
        }
        isCollected ? static_cast<void>(KeepWindowsAlive())
                    : QCoreApplication::sendPostedEvents(desktopWindow);
        RunPending();
        EXPECT_THAT(m_child.m_seen, ElementsAre(WM_LBUTTONDOWN, kPrivate, WM_LBUTTONDOWN, kPrivate));
    }
}

TEST_F(WindowTest, LeavesInputOfADisabledWindowToItsParent) {
    m_top.m_wanted = m_child.m_wanted = {WM_LBUTTONDOWN};
    m_child.EnableWindow(false);
    QTest::mousePress(ChildWidget(), Qt::LeftButton, {}, {1, 2});
    EXPECT_THAT(m_child.m_seen, IsEmpty());
    EXPECT_THAT(m_top.m_seen, ElementsAre(WM_LBUTTONDOWN));
    // With both disabled nobody gets the press, so the list of m_top still holds just the one from
    // before.
    m_top.EnableWindow(false);
    QTest::mousePress(ChildWidget(), Qt::LeftButton, {}, {1, 2});
    EXPECT_THAT(m_top.m_seen, ElementsAre(WM_LBUTTONDOWN));
}

TEST_F(WindowTest, GivesKeysToTheEditUnlessTheProgramKeepsThem) {
    const HWND edit = MakeEdit(9);
    Recorder keys;
    ASSERT_TRUE(keys.SubclassWindow(edit));
    keys.m_wanted = {WM_KEYDOWN, WM_CHAR, WM_KEYUP};
    keys.SetFocus();
    QTest::keyClicks(QApplication::focusWidget(), "ab");
    EXPECT_EQ(TextOf(edit), "ab");
    EXPECT_THAT(keys.m_seen, ElementsAre(WM_KEYDOWN, WM_CHAR, WM_KEYUP, WM_KEYDOWN, WM_CHAR, WM_KEYUP));
    // A character that is sent without any key before it is typed as well, here one beyond ASCII.
    keys.SendMessage(WM_CHAR, 0xE9);
    EXPECT_EQ(TextOf(edit), QString::fromUtf8("ab\u00e9"));

    class Digits : public CWnd {
        bool PreTranslateMessage(MSG* message) override {
            // True ends the message here, so the edit never gets the x, while its WM_KEYDOWN
            // passes. Of "x1" only the 1 arrives.
            return message->message == WM_CHAR && message->wParam == 'x';
        }
    } digits;
    keys.UnsubclassWindow();
    ASSERT_TRUE(digits.SubclassWindow(edit));
    QTest::keyClicks(QApplication::focusWidget(), "x1");
    // The escape takes exactly four hex digits, so the last 1 is the digit that was typed.
    EXPECT_EQ(TextOf(edit), QString::fromUtf8("ab\u00e91"));
}

TEST_F(WindowTest, ComposedLettersThatWaitKeepTheirPlace) {
    const HWND edit = MakeEdit(9);
    CWnd::FromHandle(edit)->SetFocus();
    QWidget* const field = QApplication::focusWidget();
    const auto compose = [field](const char* letter) {
        QInputMethodEvent composed;
        composed.setCommitString(QString::fromUtf8(letter));
        QCoreApplication::sendEvent(field, &composed);
    };
    // Fires inside KeepWindowsAlive below, when input may only be collected. The composed letter
    // comes by another kind of event than the keys, and would overtake the R if it went straight
    // to the field.
    QTimer::singleShot(0, [&] {
        QTest::keyClicks(field, "R");
        compose("\u00e9");
        QTest::keyClicks(field, "n");
    });
    const QDeadlineTimer soon(50);
    while (!soon.hasExpired())
        EXPECT_TRUE(KeepWindowsAlive());
    // 50 ms have passed and nothing has been typed yet. RunPending then delivers the three letters
    // in their order, and the last one, composed when nothing waits any more, goes in at once.
    EXPECT_EQ(TextOf(edit), "");
    RunPending();
    compose("\u00eb");
    EXPECT_EQ(TextOf(edit), QString::fromUtf8("R\u00e9n\u00eb"));
}

TEST_F(WindowTest, AHeldKeyRepeatsWithoutGoingUp) {
    Recorder keys;
    ASSERT_TRUE(keys.SubclassWindow(MakeEdit(9)));
    keys.m_wanted = {WM_KEYDOWN, WM_KEYUP};
    keys.SetFocus();
    // Qt reports a held key as pairs of a release and a press that are marked as repeats. The
    // marked release must neither send WM_KEYUP nor make IsKeyDown false, so four events give two
    // messages down and one up.
    const auto send = [](bool down, bool repeats) {
        QTest::simulateEvent(QApplication::focusWidget(), down, Qt::Key_Left, {}, {}, repeats);
    };
    send(true, false);
    send(false, true);
    EXPECT_TRUE(IsKeyDown(VK_LEFT));
    send(true, true);
    send(false, false);
    EXPECT_THAT(keys.m_seen, ElementsAre(WM_KEYDOWN, WM_KEYDOWN, WM_KEYUP));
}

// Qt asks who wants a key, then handles what is posted, and sends the key itself when that has ended.
TEST_F(WindowTest, AKeyIsTranslatedOnceThoughItsCommandAsksAQuestion) {
    class Shortcuts : public CWnd {
    public:
        int m_translated = 0;

    private:
        bool PreTranslateMessage(MSG* message) override {
            // Adds one for each Ctrl+Q that comes by, since the comparison counts as 0 or 1. The
            // key must not be counted again when Qt sends the press after asking.
            m_translated += message->message == WM_KEYDOWN && message->wParam == 'Q';
            return false;
        }
    } shortcuts;
    ASSERT_TRUE(shortcuts.SubclassWindow(MakeEdit(9)));
    shortcuts.SetFocus();
    const auto send = [](QEvent::Type type, int key, ulong time, const QString& text = {}) {
        QKeyEvent event(type, key, type == QEvent::KeyRelease ? Qt::NoModifier : Qt::ControlModifier, text);
        event.setTimestamp(time);
        // Marks the event as one from the system instead of one that the program made, and notify
        // then delivers it as it is.
        QSpontaneKeyEvent::setSpontaneous(&event);
        qApp->notify(QApplication::focusWidget(), &event);
    };
    for (const bool isAnsweredByKey : {false, true}) {
        // The press bears the time of the question that went before it, though later events come
        // in between: 1000, 1080, then 1000 again. In the second round another key at 2500 answers
        // the question meanwhile, and the press of 2000 still mustn't be translated anew.
        const ulong pressed = isAnsweredByKey ? 2000 : 1000;
        send(QEvent::ShortcutOverride, Qt::Key_Q, pressed, "\x11");
        send(QEvent::KeyRelease, Qt::Key_Q, pressed + 80);
        if (isAnsweredByKey) {
            send(QEvent::ShortcutOverride, Qt::Key_N, pressed + 500);
            send(QEvent::KeyPress, Qt::Key_N, pressed + 500);
            send(QEvent::KeyRelease, Qt::Key_N, pressed + 580);
        }
        send(QEvent::KeyPress, Qt::Key_Q, pressed, "\x11");
    }
    EXPECT_EQ(shortcuts.m_translated, 2);
}

TEST_F(WindowTest, MakesTabOfReturn) {
    class Top : public CWnd {
        bool PreTranslateMessage(MSG* message) override {
            // Changing the message in place and returning false lets it go on as Tab, which moves
            // the focus to the second edit.
            if (message->message == WM_KEYDOWN && message->wParam == VK_RETURN) message->wParam = VK_TAB;
            return false;
        }
    } top;
    const HWND first = MakeEdit(9);
    const HWND second = MakeEdit(10);
    // The handle passes from m_top to top, so that top can see the messages for its children
    // first. From here on the window is no longer that of m_top, hence the DestroyWindow at the
    // end.
    const HWND handle = m_top.UnsubclassWindow();
    ASSERT_TRUE(top.SubclassWindow(handle));
    CWnd::FromHandle(first)->SetFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(CWnd::GetFocus()->m_hWnd, second);
    top.DestroyWindow();
}

TEST_F(WindowTest, DragsInALoopOfItsOwn) {
    std::vector<CPoint> track;
    bool finished = false;
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        if (message != WM_LBUTTONDOWN) return;
        m_child.SetCapture();
        // What the user does next arrives while the handler runs.
        QWidget* widget = ChildWidget();
        // Runs once GetMessage below waits, while the press is still being handled. The second
        // move is at (300, 200) of the top window, outside m_child, and reaches it only by the
        // capture: less its corner at (50, 60) that is (250, 140).
        QTimer::singleShot(0, [widget] {
            QTest::mouseMove(widget, {20, 20});
            QTest::mouseMove(widget->window(), {300, 200});
            QTest::mouseRelease(widget, Qt::LeftButton, {}, {30, 30});
        });
        MSG message2;
        while (CWnd::GetCapture() == &m_child && GetMessage(message2)) {
            if (message2.message == WM_MOUSEMOVE) track.push_back(PointFromParameter(message2.lParam));
            // The release is taken out of the queue but never dispatched, so the Recorder sees
            // only the WM_CAPTURECHANGED that ReleaseCapture brings.
            if (message2.message == WM_LBUTTONUP) {
                finished = true;
                break;
            }
            DispatchMessage(message2);
        }
        ReleaseCapture();
    };
    m_child.m_wanted = {WM_LBUTTONUP, WM_CAPTURECHANGED};
    QTest::mousePress(ChildWidget(), Qt::LeftButton, {}, {10, 10});
    EXPECT_TRUE(finished);
    EXPECT_FALSE(track.empty());
    EXPECT_EQ(track.back(), CPoint(250, 140));
    EXPECT_EQ(CWnd::GetCapture(), nullptr);
    EXPECT_THAT(m_child.m_seen, ElementsAre(WM_CAPTURECHANGED));
}

TEST_F(WindowTest, InputThatHasWaitedComesWithTheKeysOfItsMoment) {
    std::vector<std::string> seen;
    m_child.m_before = [&](UINT message, WPARAM wParam, LPARAM) {
        if (message == kPrivate) {
            // All three keys are pressed in one go, so Control has gone up and Shift has gone down
            // before the first of them is handled. Each message must still find the keys as they
            // were when it was made: A with Control, and B without Shift.
            QTimer::singleShot(0, [widget = ChildWidget()] {
                QTest::keyClick(widget, Qt::Key_A, Qt::ControlModifier);
                QTest::keyClick(widget, Qt::Key_B);
                QTest::keyPress(widget, Qt::Key_Shift, Qt::ShiftModifier);
            });
            // Busy work that answers no input yet.
            MSG waiting;
            // Looks without taking anything out, and ends as soon as a key press is in the queue.
            // The keys are handled only after this handler has returned.
            while (!PeekMessage(waiting, nullptr, WM_KEYDOWN, WM_KEYDOWN, Peek::Leave)) {
            }
            return;
        }
        const bool isFollowUp = message == kPrivate + 1;
        // The codes of Control and Shift lie below 'A', so their own presses aren't written down.
        if ((message != WM_KEYDOWN && !isFollowUp) || wParam < 'A') return;
        seen.push_back(std::string(isFollowUp ? "then " : "") + static_cast<char>(wParam) +
                       (IsKeyDown(VK_CONTROL) ? " Ctrl" : "") + (IsKeyDown(VK_SHIFT) ? " Shift" : ""));
        // What a key's handler posts must see the same keys as the handler did, and must come
        // before the next key. Hence "then A Ctrl" stands before "B".
        if (!isFollowUp) m_child.PostMessage(kPrivate + 1, wParam);
    };
    m_child.PostMessage(kPrivate);
    RunUntil([&] { return seen.size() == 4; });
    EXPECT_THAT(seen, ElementsAre("A Ctrl", "then A Ctrl", "B", "then B"));
}

TEST_F(WindowTest, DeliversWhatALoopLeft) {
    std::vector<WPARAM> order;
    m_child.m_before = [&](UINT message, WPARAM wParam, LPARAM) {
        if (message == kPrivate) order.push_back(wParam);
    };
    for (WPARAM i = 0; i < 4; ++i)
        m_child.PostMessage(i == 2 ? kPrivate + 1 : kPrivate, i);
    MSG message;
    // The filter picks out number 2 from the midst of the queue without delivering 0 and 1, which
    // came before it. RunPending then finds 0, 1 and 3 in their old order.
    ASSERT_TRUE(PeekMessage(message, &m_child, kPrivate + 1, kPrivate + 1));
    EXPECT_EQ(message.wParam, 2U);
    EXPECT_THAT(order, IsEmpty());
    RunPending();
    EXPECT_THAT(order, ElementsAre(0, 1, 3));
}

TEST_F(WindowTest, KeptAliveItPaintsAndLeavesAllElseForLater) {
    std::vector<UINT> seen;
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        if (message == WM_PAINT || message == WM_TIMER || message == kPrivate) seen.push_back(message);
    };
    m_child.SetTimer(1, 1);
    m_child.PostMessage(kPrivate);
    m_child.Invalidate();
    const QDeadlineTimer soon(50);
    // The timer of 1 ms is long due by the end and kPrivate is waiting, yet only the painting may
    // happen here.
    while (!soon.hasExpired())
        EXPECT_TRUE(KeepWindowsAlive());
    EXPECT_THAT(seen, ElementsAre(WM_PAINT));
    // Outside the main thread it can't serve the windows, and says so by false.
    EXPECT_FALSE(std::async(std::launch::async, KeepWindowsAlive).get());
    RunUntil([&] { return seen.size() >= 3; });
    EXPECT_THAT(seen, testing::Contains(kPrivate));
}

TEST_F(WindowTest, KeepsTheOrderOfEachThread) {
    constexpr int kThreads = 8;
    constexpr int kMessages = 500;
    std::vector<int> next(kThreads);
    int count = 0;
    m_child.m_before = [&](UINT message, WPARAM wParam, LPARAM lParam) {
        if (message != kPrivate) return;
        // The first parameter tells the thread and the second its running number, so next holds
        // the number that is due from each thread. Messages of different threads may mix freely.
        EXPECT_EQ(next[wParam]++, lParam);
        ++count;
    };
    std::vector<std::jthread> threads;
    for (WPARAM thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < kMessages; ++i)
                EXPECT_TRUE(m_child.PostMessage(kPrivate, thread, i));
        });
    RunUntil([&] { return count == kThreads * kMessages; });
}

TEST_F(WindowTest, AnswersAMessageFromAnotherThread) {
    class Answering : public CWnd {
        LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
            if (message != kPrivate) return CWnd::WindowProc(message, wParam, lParam);
            EXPECT_TRUE(MessageQueue::Get().IsMainThread());
            return static_cast<LRESULT>(wParam) * 2;
        }
    } window;
    ASSERT_TRUE(window.Create("", "", WS_CHILD, CRect(), &m_top, 3));
    std::atomic<LRESULT> answer = 0;
    // SendMessage holds up this thread until the main one has handled the message, so the main
    // thread must run its loop and not join first. The answer is 21 * 2, and 0 means that there is
    // none yet.
    std::jthread thread([&] { answer = window.SendMessage(kPrivate, 21); });
    RunUntil([&] { return answer != 0; });
    EXPECT_EQ(answer, 42);
}

TEST_F(WindowTest, ForgetsTheMessagesOfAClosedWindow) {
    // Kept apart, because the window no longer has its handle once it is closed, and both the
    // worker and the last PostMessage still use it.
    const HWND handle = m_child.m_hWnd;
    m_child.m_wanted = {kPrivate};
    m_child.PostMessage(kPrivate);
    std::atomic<bool> returned = false;
    std::jthread thread([&] {
        EXPECT_EQ(SendMessage(handle, kPrivate), 0);
        returned = true;
    });
    // Gives the worker time to be waiting in SendMessage. Closing the window must let it go with
    // 0, or RunUntil would never end, and must drop the message that was posted before.
    QTest::qSleep(20);
    m_child.DestroyWindow();
    RunUntil([&] { return returned.load(); });
    EXPECT_FALSE(PostMessage(handle, kPrivate));
    EXPECT_THAT(m_child.m_seen, IsEmpty());
}

TEST_F(WindowTest, ClosesWhileManyThreadsWriteToIt) {
    int count = 0;
    const HWND handle = m_child.m_hWnd;
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        // Closes the window in its own handler while the other threads go on. Messages still in
        // the queue mustn't be delivered after that, so the count stays at 200.
        if (message == kPrivate && ++count == 200) m_child.DestroyWindow();
    };
    std::atomic<int> running = 8;
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            // PostMessage fails once the window is gone, which ends the loop. Every other thread
            // may just then be waiting in SendMessage and has to be released too, or running never
            // reaches 0.
            while (PostMessage(handle, kPrivate))
                if (thread % 2) SendMessage(handle, kPrivate);
            --running;
        });
    RunUntil([&] { return running == 0; });
    EXPECT_EQ(count, 200);
    EXPECT_EQ(m_child.m_hWnd, nullptr);
}

TEST_F(WindowTest, TicksInModalLoopsOfItsOwnHandler) {
    int ticks = 0;
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        if (message != WM_TIMER) return;
        // The first tick stays in its handler until the modal loop ends. The second and third must
        // therefore come while that handler still runs, and the third ends the loop with 5, the
        // value that RunModalLoop returns.
        if (++ticks == 1) {
            EXPECT_EQ(m_top.RunModalLoop(), 5);
        }
        if (ticks == 3) m_top.EndModalLoop(5);
    };
    m_child.SetTimer(6666, 5);
    RunUntil([&] { return ticks >= 4; });
    m_child.KillTimer(6666);
    const int last = ticks;
    // Four periods of the timer pass, and yet no tick may come, not even one that was due before
    // KillTimer.
    QTest::qSleep(20);
    RunPending();
    EXPECT_EQ(ticks, last);
}

TEST_F(WindowTest, ClosesInTwoSteps) {
    class TwoSteps : public Recorder {
        void OnClose() override {
            // The exchange gives the former value: false at the first question, so nothing is
            // closed, and true at the second, which goes on to CWnd and destroys the window.
            if (std::exchange(m_asked, true)) CWnd::OnClose();
        }
        bool m_asked = false;
    } window;
    ASSERT_TRUE(
        window.CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, CRect(0, 0, 100, 100), nullptr));
    window.m_wanted = {WM_CLOSE, WM_DESTROY, WM_NCDESTROY};
    // While the window is disabled, closing it on the Qt side must not even send WM_CLOSE. The
    // first of the two in the list below comes only after it is enabled again.
    window.EnableWindow(false);
    NativeWindow::WidgetOf(&window)->close();
    RunPending();
    window.EnableWindow(true);
    EXPECT_THAT(window.m_seen, IsEmpty());
    NativeWindow::WidgetOf(&window)->close();
    RunPending();
    ASSERT_NE(window.m_hWnd, nullptr);
    NativeWindow::WidgetOf(&window)->close();
    RunPending();
    EXPECT_EQ(window.m_hWnd, nullptr);
    EXPECT_THAT(window.m_seen, ElementsAre(WM_CLOSE, WM_CLOSE, WM_DESTROY, WM_NCDESTROY));
}

TEST_F(WindowTest, EndsWithItsOwner) {
    class SelfDeleting : public CWnd {
    public:
        explicit SelfDeleting(bool& gone) : m_gone(gone) {}
        ~SelfDeleting() override { m_gone = true; }
        // The last call that a window gets, so the object may end here, provided that it was made
        // with new. That is why gone lies outside it and is set by the destructor.
        void PostNcDestroy() override { delete this; }
        bool& m_gone;
    };
    bool gone = false;
    auto* tool = new SelfDeleting(gone);
    ASSERT_TRUE(tool->CreateEx(WS_EX_TOOLWINDOW, "Dialog", "", WS_POPUP | WS_CAPTION | WS_VISIBLE,
                               CRect(0, 0, 50, 50), &m_child));
    // A child can't own a window on the desktop, so its top level window is taken instead, and
    // destroying that one ends the tool window too.
    EXPECT_EQ(tool->GetOwner(), &m_top);
    m_top.DestroyWindow();
    EXPECT_TRUE(gone);
}

// Some desktops never bring the same one up again.
TEST_F(WindowTest, GivesBackADesktopWindowThatIsHiddenBeforeItHasComeUp) {
    Recorder window;
    const CRect place(30, 40, 230, 140);
    ASSERT_TRUE(window.CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, place, &m_top));
    // The QWindow stays the same throughout, while its handle, the window of the platform beneath
    // it, may be given up and made anew. A null handle tells that it was given back.
    const QWindow& onDesktop = *NativeWindow::WidgetOf(&window)->windowHandle();
    window.ShowWindow(SW_HIDE);
    EXPECT_EQ(onDesktop.handle(), nullptr);
    window.ShowWindow(SW_SHOW);
    RunUntil([&] { return onDesktop.isExposed(); });
    EXPECT_EQ(window.GetWindowRect(), place);
    window.ShowWindow(SW_HIDE);
    // It had come up before it was hidden, so here the platform's window is kept. Showing and
    // hiding it again without waiting for the desktop in between gives it back after all.
    EXPECT_NE(onDesktop.handle(), nullptr);
    // The desktop hasn't taken it away yet.
    window.ShowWindow(SW_SHOW);
    window.ShowWindow(SW_HIDE);
    EXPECT_EQ(onDesktop.handle(), nullptr);
}

TEST_F(WindowTest, TellsWhenTheUserStopsSizing) {
    m_top.m_wanted = {WM_EXITSIZEMOVE};
    // A size that the program sets isn't the user's sizing, so no end of it may be told, however
    // long the wait.
    m_top.MoveWindow(0, 0, 300, 300);
    QTest::qWait(400);
    EXPECT_THAT(m_top.m_seen, IsEmpty());
    // Resizing the widget itself stands for the user's drag. The four sizes from 310 to 340 follow
    // one another by 20 ms, too soon for a pause, so together they bring one message; the wait
    // after it would show a second.
    for (int size = 310; size < 350; size += 10) {
        NativeWindow::WidgetOf(&m_top)->resize(size, size);
        QTest::qWait(20);
    }
    RunUntil([&] { return !m_top.m_seen.empty(); });
    QTest::qWait(300);
    EXPECT_THAT(m_top.m_seen, ElementsAre(WM_EXITSIZEMOVE));
}

TEST_F(WindowTest, KeepsItsSizeLimits) {
    class Limited : public CWnd {
        void OnGetMinMaxInfo(MINMAXINFO* info) override {
            info->ptMinTrackSize = CPoint(200, 150);
            // Only the height has an upper limit here; the width keeps the default. So 10 by 1000
            // becomes 200 by 400.
            info->ptMaxTrackSize.y = 400;
        }
    } window;
    ASSERT_TRUE(
        window.CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, CRect(0, 0, 300, 300), nullptr));
    window.MoveWindow(0, 0, 10, 1000);
    EXPECT_EQ(window.GetWindowRect().Size(), CSize(200, 400));
}

TEST_F(WindowTest, OrdersWindowsWithoutActivatingThem) {
    Recorder second, third;
    for (Recorder* window : {&second, &third})
        ASSERT_TRUE(window->CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, CRect(), nullptr));
    // Puts the window right behind the other one, or at the top or bottom for the two special
    // values, and returns the new order from top to bottom.
    const auto place = [](CWnd& window, const CWnd* behind) {
        window.SetWindowPos(behind, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        return CWnd::GetTopLevelWindows();
    };
    EXPECT_THAT(place(m_top, &CWnd::wndTop), ElementsAre(&m_top, &third, &second));
    EXPECT_THAT(place(m_top, &third), ElementsAre(&third, &m_top, &second));
    EXPECT_THAT(place(third, &CWnd::wndBottom), ElementsAre(&m_top, &second, &third));
    // The window created last stays active, even now that it lies at the bottom.
    EXPECT_EQ(CWnd::GetActiveWindow(), &third);
}

TEST_F(WindowTest, LeavesItsParentForTheWholeScreenAndComesBack) {
    const CRect screen(0, 0, 800, 600);
    // Without a parent the child becomes a window of the desktop and is listed there, above m_top
    // as it is made topmost. Back under its parent it leaves that list and is found by its id
    // again.
    m_child.SetParent(nullptr);
    m_child.SetWindowPos(&CWnd::wndTopMost, 0, 0, screen.right, screen.bottom, SWP_SHOWWINDOW);
    EXPECT_EQ(m_child.GetClientRect(), screen);
    EXPECT_THAT(CWnd::GetTopLevelWindows(), ElementsAre(&m_child, &m_top));
    m_child.SetParent(&m_top);
    m_child.MoveWindow(5, 6, 70, 80);
    EXPECT_EQ(m_child.GetClientRect(), CRect(0, 0, 70, 80));
    EXPECT_EQ(m_top.GetDlgItem(7), &m_child);
    EXPECT_THAT(CWnd::GetTopLevelWindows(), ElementsAre(&m_top));
}

TEST_F(WindowTest, GrowsToItsLargestPlaceAndBackWhenMaximized) {
    class Growing : public CWnd {
        void OnGetMinMaxInfo(MINMAXINFO* info) override {
            // The largest place begins where the window stands, so it grows to the right and
            // downwards: from (50, 60) it reaches (450, 360). Maximizing it once more brings back
            // the old place.
            info->ptMaxPosition = GetWindowRect().TopLeft();
            info->ptMaxSize = info->ptMaxTrackSize = CPoint(400, 300);
        }
    } window;
    const CRect place(50, 60, 250, 160);
    ASSERT_TRUE(window.CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, place, nullptr));
    window.ShowWindow(SW_SHOWMAXIMIZED);
    EXPECT_EQ(window.GetWindowRect(), CRect(place.TopLeft(), CSize(400, 300)));
    window.ShowWindow(SW_SHOWMAXIMIZED);
    EXPECT_EQ(window.GetWindowRect(), place);
}

TEST_F(WindowTest, RemembersItsNormalPlaceWhereTheDesktopTellsTheMaximizedSizeFirst) {
    CWnd window;
    const CRect place(50, 60, 250, 160);
    ASSERT_TRUE(window.CreateEx(0, "Dialog", "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, place, nullptr));
    QWidget& widget = *NativeWindow::WidgetOf(&window);
    // Gives the widget the size of the screen before it is told to be maximized. That size must
    // not be taken for the normal place, which stays the one the window was created with.
    widget.setGeometry(widget.screen()->availableGeometry());
    widget.showMaximized();
    ASSERT_TRUE(window.IsZoomed());
    WINDOWPLACEMENT placement;
    window.GetWindowPlacement(&placement);
    EXPECT_EQ(placement.rcNormalPosition, place);
}

TEST_F(WindowTest, LetsExceptionsOutOfTheLoopOnly) {
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        if (message == kPrivate) throw std::runtime_error("from a handler");
    };
    m_child.PostMessage(kPrivate);
    // Qt doesn't support exceptions that pass through its event handling, so what the handler
    // throws has to come out here, at the call that runs the loop.
    EXPECT_THROW(RunPending(), std::runtime_error);
    m_child.m_before = nullptr;
}

TEST_F(WindowTest, TellsWhoTakesTheFocus) {
    const HWND edit = MakeEdit(9);
    Recorder first;
    ASSERT_TRUE(first.SubclassWindow(edit));
    first.m_wanted = {WM_SETFOCUS, WM_KILLFOCUS};
    m_child.m_wanted = {WM_SETFOCUS, WM_KILLFOCUS};
    HWND winner = nullptr;
    first.m_before = [&](UINT message, WPARAM wParam, LPARAM) {
        // With WM_KILLFOCUS the first parameter is the handle of the window that gets the focus.
        // SetFocus in turn returns the one that had it.
        if (message == WM_KILLFOCUS) winner = reinterpret_cast<HWND>(wParam);
    };
    first.SetFocus();
    EXPECT_EQ(m_child.SetFocus(), &first);
    EXPECT_EQ(CWnd::GetFocus(), &m_child);
    EXPECT_EQ(winner, m_child.m_hWnd);
    EXPECT_THAT(first.m_seen, ElementsAre(WM_SETFOCUS, WM_KILLFOCUS));
    EXPECT_THAT(m_child.m_seen, ElementsAre(WM_SETFOCUS));
}

// ---- Painting

class Painted : public CWnd {
public:
    ~Painted() override { DestroyWindow(); }
    // Writes down the rectangle that was to be painted, then paints everything red, so that a
    // pixel of another colour shows what no painting has touched since.
    void OnPaint() override {
        CPaintDC dc(this);
        m_painted.push_back(dc.m_ps.rcPaint);
        dc.FillSolidRect(GetClientRect(), RGB(255, 0, 0));
    }
    QColor ShownAt(int x, int y) {
        const QImage shown = NativeWindow::WidgetOf(this)->grab().toImage();
        // The picture is in pixels of the device, which can be more than those of the window: with
        // a ratio of 2, (7, 7) is found at (14, 14).
        return shown.pixelColor((QPointF(x, y) * shown.devicePixelRatio()).toPoint());
    }

    std::vector<CRect> m_painted;
};

TEST_F(WindowTest, PaintsOnlyWhatIsInvalidAndKeepsTheRest) {
    Painted window;
    ASSERT_TRUE(window.Create("", "", WS_CHILD | WS_VISIBLE, CRect(0, 0, 40, 30), &m_top, 5));
    window.UpdateWindow();
    EXPECT_THAT(window.m_painted, ElementsAre(CRect(0, 0, 40, 30)));
    const CRect part(5, 5, 10, 10);
    {
        // Drawn outside of painting, this stays on the window and asks for no WM_PAINT. Only when
        // that part is made invalid does the red come back over it.
        CClientDC dc(&window);
        dc.FillSolidRect(part, RGB(0, 255, 255));
    }
    EXPECT_EQ(window.ShownAt(7, 7), QColor(0, 255, 255));
    EXPECT_EQ(window.ShownAt(20, 20), QColor(255, 0, 0));
    EXPECT_EQ(window.m_painted.size(), 1U);
    window.InvalidateRect(&part);
    EXPECT_TRUE(window.GetUpdateRect(nullptr));
    window.UpdateWindow();
    EXPECT_EQ(window.m_painted.back(), part);
    EXPECT_EQ(window.ShownAt(7, 7), QColor(255, 0, 0));
    window.ValidateRect(nullptr);
    EXPECT_FALSE(window.GetUpdateRect(nullptr));
}

TEST_F(WindowTest, WaitsWithPaintingWhileRedrawIsOff) {
    Painted window;
    ASSERT_TRUE(window.Create("", "", WS_CHILD | WS_VISIBLE, CRect(0, 0, 40, 30), &m_top, 5));
    window.UpdateWindow();
    window.SetRedraw(false);
    window.Invalidate();
    // Neither the direct request nor the loop may paint while redraw is off. The count goes to 2
    // only with RedrawWindow, after it has been switched on again.
    window.UpdateWindow();
    RunPending();
    EXPECT_EQ(window.m_painted.size(), 1U);
    window.SetRedraw(true);
    window.RedrawWindow();
    EXPECT_EQ(window.m_painted.size(), 2U);
}

TEST_F(WindowTest, PaintsWithoutLettingAnythingElseHappen) {
    Painted window;
    ASSERT_TRUE(window.Create("", "", WS_CHILD | WS_VISIBLE, CRect(0, 0, 40, 30), &m_top, 5));
    window.UpdateWindow();
    m_child.m_wanted = {kPrivate};
    m_child.PostMessage(kPrivate);
    window.Invalidate();
    // Serves the invalid window at once, but leaves the message that has been waiting for m_child
    // longer than that in the queue.
    DispatchPaintMessages();
    EXPECT_EQ(window.m_painted.size(), 2U);
    EXPECT_THAT(m_child.m_seen, IsEmpty());
}

TEST_F(WindowTest, AnswersAWorkersBoxThatOpensInsideATrackingLoop) {
    QTimer user;
    // Stands for the user: looks every millisecond whether the box is there yet, and cancels it
    // once it is found.
    QObject::connect(&user, &QTimer::timeout, [] {
        if (CWnd* box = CWnd::FindWindow("From a worker")) box->PostMessage(WM_COMMAND, IDCANCEL);
    });
    user.start(1);
    int answer = 0;
    std::jthread worker([&] {
        answer = RunMessageBox({.text = "Go on?", .caption = "From a worker", .type = MB_OKCANCEL});
        // Ends the GetMessage below. As it is posted after answer has been written, the main
        // thread can read the answer once it has the message.
        m_child.PostMessage(kPrivate);
    });
    MSG message;
    // The filter lets through only kPrivate for m_child, and yet the worker's box must be opened
    // and answered meanwhile. Otherwise both threads would wait for each other.
    EXPECT_TRUE(GetMessage(message, &m_child, kPrivate, kPrivate));
    EXPECT_EQ(answer, static_cast<int>(IDCANCEL));
}

TEST_F(WindowTest, LetsAWorkerInvalidateButNothingElse) {
    const CRect lower(0, 50, 200, 100);
    CRect painted;
    m_child.m_before = [&](UINT message, WPARAM, LPARAM) {
        // Reads the invalid part before CWnd handles the message, since painting makes it valid.
        if (message == WM_PAINT) m_child.GetUpdateRect(&painted);
    };
    std::jthread([&] {
        m_child.Invalidate();
        m_child.ValidateRect(&lower);
    }).join();
    // The worker's requests take effect only when the main thread runs its loop. Then both count
    // in their order: all of 200 by 100 less the lower half leaves the upper 50 rows.
    EXPECT_FALSE(m_child.GetUpdateRect(nullptr));
    RunPending();
    EXPECT_EQ(painted, CRect(0, 0, 200, 50));
    // Runs the death test in a process that starts the test program anew, as a mere fork is
    // unreliable once there are threads.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_DEATH(std::jthread([&] { m_child.ShowWindow(SW_HIDE); }), "outside the main thread");
}

TEST_F(WindowTest, EndsSizingOnlyWhenTheUserLetsGo) {
    constexpr UINT longerThanAPause = 400;
    m_top.m_wanted = {WM_EXITSIZEMOVE, WM_TIMER};
    QWidget* widget = NativeWindow::WidgetOf(&m_top);
    SetHeldKeys(HeldKeys().set(VK_LBUTTON));
    for (const int width : {420, 440})
        widget->resize(width, 300);
    // Fires after a pause that would end the sizing if no button were held. The timer's message
    // must come first, and WM_EXITSIZEMOVE only after the button is let go.
    m_top.SetTimer(1, longerThanAPause);
    RunUntil([&] { return !m_top.m_seen.empty(); });
    m_top.KillTimer(1);
    SetHeldKeys({});
    RunUntil([&] { return m_top.m_seen.size() > 1; });
    EXPECT_THAT(m_top.m_seen, ElementsAre(WM_TIMER, WM_EXITSIZEMOVE));
}

TEST_F(WindowTest, TakesMaximizingByTheDesktopForADoubleClickOnTheTitle) {
    m_top.m_wanted = {WM_NCLBUTTONDBLCLK};
    // When the program itself maximizes the window, no double click is told. Only the change of
    // state below, which comes from the desktop's side, counts as one.
    m_top.ShowWindow(SW_SHOWMAXIMIZED);
    RunPending();
    EXPECT_THAT(m_top.m_seen, IsEmpty());
    // Past the widget, as the desktop does it.
    NativeWindow::WidgetOf(&m_top)->windowHandle()->setWindowStates(Qt::WindowNoState);
    RunPending();
    EXPECT_THAT(m_top.m_seen, ElementsAre(WM_NCLBUTTONDBLCLK));
}

// A scroll view whose vertical bar is a control of the program, or none if m_verticalBar is null.
// The tests keep it on the stack, so it mustn't delete itself.
class WideView : public CScrollView {
public:
    WideView() { m_bAutoDelete = false; }
    CScrollBar* GetScrollBarCtrl(int bar) const override { return bar == SB_VERT ? m_verticalBar : nullptr; }
    CScrollBar* m_verticalBar = nullptr;
};

TEST_F(WindowTest, ScrollsThroughABarOfTheProgram) {
    CScrollBar bar;
    ASSERT_TRUE(bar.Create(WS_CHILD | SBS_VERT, CRect(0, 0, 13, 100), &m_top, 8));
    WideView view;
    view.m_verticalBar = &bar;
    ASSERT_TRUE(view.Create("", "", WS_CHILD, CRect(0, 0, 100, 100), &m_top, 9));
    view.SetScrollSizes(MM_TEXT, {100, 1000});
    // The program's bar lies outside the view and takes nothing from its width.
    EXPECT_EQ(view.GetClientRect().Size(), CSize(100, 100));
    view.SendMessage(WM_VSCROLL, SB_PAGEDOWN, reinterpret_cast<LPARAM>(bar.m_hWnd));
    view.DoMouseWheel(0, -WHEEL_DELTA, {});
    // The page moves it by 100 and the notch of the wheel by 30; the bar of the program must
    // follow both.
    EXPECT_EQ(bar.GetScrollPos(), 130);
}

// A question that it asks in the midst of a shot would hold that up.
TEST_F(WindowTest, AClickInADialogOfQtWaitsForTheEndOfTheWork) {
    QDialog dialog;
    QPushButton button("Print", &dialog);
    int clicks = 0;
    QObject::connect(&button, &QPushButton::clicked, [&] { ++clicks; });
    dialog.show();
    RunPending();
    // Empty until the timer has clicked, which ends the loop below. It then holds the clicks
    // counted right after the press, while ServeWindow is still running.
    std::optional<int> clicksBetween;
    QTimer::singleShot(0, [&] {
        // Goes to the window of the desktop and not to the button, so that it takes the same way
        // as the user's clicks.
        QTest::mouseClick(dialog.windowHandle(), Qt::LeftButton, {}, button.geometry().center());
        clicksBetween = clicks;
    });
    while (!clicksBetween)
        ServeWindow(&m_top);
    EXPECT_EQ(clicksBetween, 0);
    RunUntil([&] { return clicks == 1; });
}

// Who types a name, or has it read, doesn't answer a question.
TEST_F(WindowTest, OnlyALetterAloneAnswersAQuestionOfQt) {
    QMessageBox question(QMessageBox::Question, "Save", "Replace it?", QMessageBox::Yes | QMessageBox::No);
    question.show();
    RunPending();
    const auto wait = [](int milliseconds) {
        const auto end = GetTickCount64() + milliseconds;
        // Runs the loop instead of sleeping, so that an answer that was only put off would still
        // come through and close the box.
        RunUntil([end] { return GetTickCount64() > end; });
    };
    // The y alone would mean Yes, and Space or Return would press a button, but in quick
    // succession they are a text. After more than a second of rest, a single y counts.
    for (const char letter : {'y', 'a', 'c', 'h', 't', ' ', '1', '\r'})
        QTest::keyClick(question.windowHandle(), letter);
    wait(1100);
    EXPECT_TRUE(question.isVisible());
    QTest::keyClick(question.windowHandle(), 'y');
    RunUntil([&] { return !question.isVisible(); });
    EXPECT_EQ(question.result(), QMessageBox::Yes);
}

TEST_F(WindowTest, AReadingIsOnlyForAFieldThatSomebodyHasUsed) {
    QLineEdit field;
    field.show();
    SetActiveWindowAtOnce(&field);
    field.setFocus();
    RunUntil([&] { return QApplication::focusWidget() == &field; });
    LostReading reading;
    quint64 time = 70'000;
    // Moves the common clock on by the pause and gives the letter to the reading only; the field's
    // text doesn't change. The default of 9 ms is the pace of a reader, 400 and more that of a
    // hand.
    const auto add = [&](const char* letter, quint64 pause = 9) {
        QKeyEvent event(QEvent::KeyPress, *letter, {}, letter);
        event.setTimestamp(time += pause);
        reading.Add(event);
    };
    // By hand, before a click elsewhere.
    add("a", 400);
    // Something else was used last, so the field has the focus but nobody has used it. The text
    // that is read next therefore counts as lost, and the "a" typed long before isn't part of it.
    reading.NoteUse(*NativeWindow::WidgetOf(&m_top));
    time += 5000;
    // Some wireless ones are slow.
    add("N");
    add("o", 45);
    // The field has the dead key and the letter.
    reading.AddComposed("\u00E9", time += 35);
    add("k");
    QKeyEvent end(QEvent::KeyPress, Qt::Key_Return, {}, "\r");
    const auto isLost = [&] {
        // The closing Return comes 9 ms after the last letter. The clock itself isn't moved, so
        // asking changes nothing for what follows.
        end.setTimestamp(time + 9);
        return reading.IsEndedBy(end);
    };
    EXPECT_TRUE(isLost());
    EXPECT_EQ(reading.GetText(), "No\u00E9k");
    reading.Add(end);

    // Somebody else clicks and presses keys, before it and meanwhile.
    QKeyEvent undo(QEvent::KeyPress, 'Z', Qt::ControlModifier, "\x1A");
    undo.setTimestamp(time += 5000);
    reading.Add(undo);
    add("L", 110);
    add("i");
    // A click in the midst of the reading must not break it off, nor may the Ctrl+Z before and
    // within it leave anything in its text.
    reading.NoteUse(*NativeWindow::WidgetOf(&m_top), time + 4);
    add("s");
    undo.setTimestamp(time += 3);
    reading.Add(undo);
    add("a");
    EXPECT_TRUE(isLost());
    EXPECT_EQ(reading.GetText(), "Lisa");
    reading.Add(end);

    // By hand two letters can come at once.
    add("o", 5000);
    add("k", 45);
    // The same 45 ms were accepted between letters of a longer text above, but two letters alone
    // at that distance may be typed.
    EXPECT_FALSE(isLost());

    reading.NoteUse(field);
    {
        QMessageBox question;
        // Now the field has been used, and a message box that came and went since doesn't change
        // that. The text is the field's own and not lost.
        reading.NoteUse(question);
    }
    time += 5000;
    add("K");
    add("2");
    EXPECT_FALSE(isLost());

    // It goes on no text that was typed there.
    for (const char* typed : {"Vito Salis", "Two prints. ", ""}) {
        reading.NoteUse(field);
        field.setText(typed);
        add("x", 5000);
        add("K", 5000);
        add("2");
        // Text that somebody typed makes the reading lost although the field was used, while an
        // empty field may take it. The former caret is where setText leaves it, at the end.
        EXPECT_EQ(isLost(), *typed != 0) << typed;
        EXPECT_EQ(reading.GetFormerCaret(), field.text().size()) << typed;
        reading.Add(end);
    }

    // The next letter of that text comes beside it, and is held down for longer than the reader's keys.
    const auto release = [&](char letter) {
        QKeyEvent event(QEvent::KeyRelease, letter, {}, QString(QChar(letter)));
        event.setTimestamp(time);
        reading.NoteRelease(event);
    };
    for (const bool isFirst : {true, false}) {
        reading.NoteUse(field);
        field.setText("the moth");
        // This h is the last letter of "the moth", which the field holds already; it isn't added
        // to that text again.
        add("h", 5000);
        release('h');
        if (isFirst) add("e", 150);
        for (const char* letter : {"P", "i", "a"}) {
            // In the first round the user's e comes 150 ms after the h and the reading 4 ms after
            // that. In the second the P comes after 150 ms, and the e falls 2 ms behind it,
            // between the reader's letters.
            add(letter, isFirst || *letter != 'P' ? 4 : 150);
            release(*letter);
            if (!isFirst && *letter == 'P') add("e", 2);
        }
        EXPECT_TRUE(isLost());
        EXPECT_EQ(reading.GetText(), "Pia");
        // The e belongs to what the user typed, in both rounds, as it is still held down when the
        // reader's keys have long been released. With it the text has 9 letters and the caret
        // stands behind them.
        EXPECT_EQ(reading.GetFormerText(), "the mothe");
        EXPECT_EQ(reading.GetFormerCaret(), 9);
        reading.Add(end);
        release('e');
    }

    // As on the way to another folder.
    QDialog dialog;
    const QPushButton up("Up", &dialog);
    QLineEdit folder(&dialog);
    dialog.show();
    SetActiveWindowAtOnce(&dialog);
    folder.setFocus();
    RunUntil([&] { return QApplication::focusWidget() == &folder; });
    // The focus was set by the program and the user has used only the button, so the folder's
    // field mustn't get the reading.
    reading.NoteUse(up);
    time += 5000;
    add("K");
    add("3");
    EXPECT_TRUE(isLost());

    // A folder that was just made there gets its name.
    QListWidget list(&dialog);
    list.addItem("New Folder");
    list.item(0)->setFlags(list.item(0)->flags() | Qt::ItemIsEditable);
    list.show();
    // Opens a line edit of the list's own for the name. Nobody has used that one either, but here
    // the reading is kept for the field.
    list.editItem(list.item(0));
    RunUntil([&] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()) != &folder; });
    time += 5000;
    add("4");
    add("7");
    EXPECT_FALSE(isLost());

    // Nobody means a number by it, though he has typed one there before.
    CEdit number;
    number.Create(WS_CHILD | WS_VISIBLE | ES_NUMBER, CRect(0, 0, 80, 20), &m_top, 1);
    SetActiveWindowAtOnce(NativeWindow::WidgetOf(&m_top));
    number.SetFocus();
    RunUntil([&] { return QApplication::focusWidget() == NativeWindow::WidgetOf(&number); });
    // Used like a field that takes a reading, yet the reading is lost, because the edit is only
    // for numbers. IsInNumbers tells this case apart.
    reading.NoteUse(*NativeWindow::WidgetOf(&number));
    time += 5000;
    add("4");
    add("a");
    EXPECT_TRUE(isLost());
    EXPECT_TRUE(reading.IsInNumbers());
}

TEST_F(WindowTest, AListThatComesUnderTheMouseByTheWheelKeepsItsChoice) {
    CComboBox list;
    ASSERT_TRUE(list.Create(WS_CHILD | WS_VISIBLE | CBS_DROPDOWNLIST, CRect(0, 0, 100, 200), &m_top, 7));
    for (const char* text : {"Gray", "RGB", "RGB 16 bit"})
        list.AddString(text);
    list.SetCurSel(2);
    auto& widget = *NativeWindow::WidgetOf(&m_top)->findChild<QComboBox*>();
    m_top.ShowWindow(SW_SHOW);
    widget.window()->activateWindow();
    widget.setFocus(Qt::TabFocusReason);
    RunUntil([&] { return widget.hasFocus(); });
    const QPointF entry(5, 5);
    // Tells the list that the mouse is now over it, at the very place where the first turn of the
    // wheel comes. The mouse hasn't moved in between, so the list must have come under it by
    // scrolling, and the choice stays.
    QEnterEvent enter(entry, entry, widget.mapToGlobal(entry));
    QApplication::sendEvent(&widget, &enter);
    const auto turnAt = [&](QPointF place) {
        QWheelEvent step(place, widget.mapToGlobal(place), {}, {0, 120}, Qt::NoButton, {}, Qt::NoScrollPhase,
                         false);
        QApplication::sendEvent(&widget, &step);
        return list.GetCurSel();
    };
    EXPECT_EQ(turnAt(entry), 2);
    // Here the mouse has moved by 4 pixels, so the user means the list: one notch goes from entry
    // 2 to entry 1.
    EXPECT_EQ(turnAt({9, 5}), 1);
}

// Whoever holds Space down and uses the mouse reads no card.
TEST_F(WindowTest, AClickWaitsForACardAndForNoHeldKey) {
    for (const bool isHeld : {false, true}) {
        LostReading reading;
        quint64 time = 5000;
        for (int letter = 0; letter < 3; ++letter) {
            // From the second press on, a held key is marked as repeating. Pace and letters are
            // the same in both rounds, so only this mark can make the difference.
            QKeyEvent press(QEvent::KeyPress, Qt::Key_Space, Qt::NoModifier, " ", isHeld && letter > 0);
            press.setTimestamp(time += 30);
            reading.Add(press);
        }
        QMouseEvent click(QEvent::MouseButtonPress, {5, 5}, {5, 5}, Qt::LeftButton, Qt::LeftButton, {});
        // 20 ms after the last letter a reading may still go on and the click has to wait. After
        // 200 ms it is over, whether or not a key is held.
        click.setTimestamp(time + 20);
        EXPECT_EQ(reading.IsGoingOn(&click), !isHeld);
        EXPECT_EQ(reading.IsGoingOn(), !isHeld);
        click.setTimestamp(time + 200);
        EXPECT_FALSE(reading.IsGoingOn(&click));
    }
}

TEST_F(WindowTest, TurnsTheWheelSidewaysWithoutTheVerticalStyle) {
    WideView view;
    ASSERT_TRUE(view.Create("", "", WS_CHILD, CRect(0, 0, 100, 100), &m_top, 9));
    view.SetScrollSizes(MM_TEXT, {1000, 1000});
    // The first argument takes styles away and the second adds them. Without the vertical one the
    // notch that would go 30 down goes 30 to the right, though the view could scroll both ways.
    view.ModifyStyle(WS_VSCROLL, 0);
    view.DoMouseWheel(0, -WHEEL_DELTA, {});
    view.ModifyStyle(0, WS_VSCROLL);
    EXPECT_EQ(view.GetScrollPosition(), CPoint(30, 0));
}

}  // namespace
