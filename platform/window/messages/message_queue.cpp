/*
 * Carries messages to the program on the main thread. Posted messages, timer ticks and collected
 * input wait in one list, and a single Qt event at a time brings the main thread back to it: it
 * first answers what other threads have sent, then delivers what waits. While m_collecting is set,
 * that delivery is left out and the loop that set the flag takes the messages itself. Program code
 * runs through CallProgram, which clears the flag meanwhile and holds exceptions back from Qt
 * until HandleEvents throws them again. m_guard covers the lists that other threads reach and is
 * released before handlers run.
 */
#include "platform/window/messages/message_queue.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QTimerEvent>

#include "common/clock.h"
#include "common/scoped_value.h"
#include "platform/base/error.h"
#include "platform/base/thread_messages.h"
#include "platform/window/application.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/user_beside_work.h"

// A window that posts to itself without end must not hold up the work.
constexpr int kMostAtOnce = 50;

// Posted messages and timer ticks carry no event, which tells them from input in the same list.
static bool IsInput(const InputEvent& waiting) {
    return waiting.event != nullptr;
}

// Receives the events that bring the main thread back to its messages, and the ticks of all timers.
class MessageQueue::Waker : public QObject {
public:
    explicit Waker(MessageQueue& queue) : m_queue(queue) {}

protected:
    // It doesn't read the event: the thread sanitizer cannot see how Qt hands one over from a worker.
    void customEvent(QEvent*) override { m_queue.Wake(); }

    void timerEvent(QTimerEvent* event) override {
        // Qt reports only its own timer number, so the window and id are found by searching the
        // values. Tick merely queues a message, so the map doesn't change under this loop.
        for (const auto& [key, timer] : m_queue.m_timers) {
            if (timer != event->timerId()) continue;
            m_queue.Tick(key.first, key.second);
            return;
        }
    }

private:
    MessageQueue& m_queue;
};

MessageQueue& MessageQueue::Get() {
    // Global objects use it before main() and after it, so it is never destroyed.
    static MessageQueue& queue = *new MessageQueue;
    return queue;
}

// Until m_waker exists, ScheduleWake does nothing and posted messages simply stay in m_waiting;
// the call at the end gets them delivered. A second call only sets the thread again and returns.
void MessageQueue::Start() {
    m_mainThread = std::this_thread::get_id();
    {
        const std::lock_guard lock(m_guard);
        if (m_waker) return;
        m_waker = new Waker(*this);
        m_wakeScheduled = false;
    }
    const auto threadMessages = CThreadMessages::GetCurrent();
    // Messages for the thread join the same list with a null window, which Enqueue accepts without
    // looking it up.
    threadMessages->SetWakeUp([this, messages = threadMessages.get()] {
        PostedMessage posted;
        while (messages->Take(posted))
            Post({nullptr, posted.message, posted.wParam, posted.lParam, GetTickCount(), {}});
    });
    ScheduleWake();
}

void MessageQueue::AddWindow(HWND window) {
    const std::lock_guard lock(m_guard);
    m_windows.insert(window);
}

// Timers go first, so that no new tick comes for the window. Once it has left m_windows, Enqueue
// and SendFromThread refuse it, so nothing can be added after the lists are cleared.
void MessageQueue::RemoveWindow(HWND window) {
    for (auto timer = m_timers.begin(); timer != m_timers.end();) {
        if (timer->first.first == window) {
            m_waker->killTimer(timer->second);
            timer = m_timers.erase(timer);
        } else {
            ++timer;
        }
    }
    const std::lock_guard lock(m_guard);
    m_windows.erase(window);
    std::erase_if(m_waiting, [&](const InputEvent& input) { return input.message.hwnd == window; });
    // The threads that wait for this window are let go with the result 0. A message whose handler
    // is running has already left m_sent, so its sender still waits for the real answer.
    std::erase_if(m_sent, [&](SentMessage* sent) {
        if (sent->message.hwnd == window) sent->answered = true;
        return sent->answered;
    });
    m_answered.notify_all();
}

bool MessageQueue::Post(const MSG& message) {
    // The held keys are noted only for what a handler of input posts. Having them is also what
    // marks a message as a consequence of input in Enqueue and FinishEarlierInput.
    const bool isFromInput = IsMainThread() && EventTranslator::IsHandlingInput();
    return Enqueue({message, nullptr, nullptr, isFromInput ? std::optional(GetHeldKeys()) : std::nullopt});
}

// A message with keys goes before the first waiting input event, others to the end. With A
// (posted), I1 and I2 (input) waiting, a consequence P gives A, P, I1, I2; a second one, Q, lands
// behind P, so their own order is kept.
bool MessageQueue::Enqueue(InputEvent input) {
    {
        const std::lock_guard lock(m_guard);
        if (input.message.hwnd && !m_windows.contains(input.message.hwnd)) return false;
        // What input has begun comes before newer input, which is about its outcome.
        const auto newerInput = input.keys ? std::ranges::find_if(m_waiting, &IsInput) : m_waiting.end();
        m_waiting.insert(newerInput, std::move(input));
    }
    ScheduleWake();
    return true;
}

// The record lives on this thread's stack and m_sent holds only its address, so this must not
// return before `answered` is set. If the answer comes before the wait begins, the condition is
// already true and no notification is missed.
LRESULT MessageQueue::SendFromThread(const MSG& message) {
    SentMessage sent{message};
    {
        const std::lock_guard lock(m_guard);
        if (!m_windows.contains(message.hwnd)) return 0;
        m_sent.push_back(&sent);
    }
    ScheduleWake();
    std::unique_lock lock(m_guard);
    m_answered.wait(lock, [&] { return sent.answered; });
    return sent.result;
}

// Takes m_guard itself, so callers must have released it. However many messages are posted, only
// one event is under way until Wake clears the flag.
void MessageQueue::ScheduleWake() {
    const std::lock_guard lock(m_guard);
    if (!m_waker || m_wakeScheduled) return;
    m_wakeScheduled = true;
    QCoreApplication::postEvent(m_waker, new QEvent(QEvent::User));
}

void MessageQueue::Wake() {
    std::size_t count;
    {
        const std::lock_guard lock(m_guard);
        // Cleared before anything is delivered, so that a message posted from now on schedules an
        // event of its own.
        m_wakeScheduled = false;
        count = m_waiting.size();
    }
    AnswerSentMessages();
    // Sent messages are answered even while a loop collects, since their threads stand still until
    // then.
    if (m_collecting) return;
    // What handlers post meanwhile waits for the next turn, so that input and painting are not shut out.
    InputEvent input;
    // The count was taken at the start: with 3 waiting, at most 3 are delivered, even if their
    // handlers post more. Take fails earlier when a handler has removed some, for example by
    // destroying a window.
    while (count-- > 0 && Take(input, nullptr, 0, 0, true)) {
        // A loop inside the handler has to find the rest.
        if (count > 0) ScheduleWake();
        Deliver(input);
    }
}

// Delivers only entries that have keys and leaves other posted messages where they are. Each turn
// searches from the front again, because the handler may have changed the list. It stops as soon
// as a loop collects.
void MessageQueue::FinishEarlierInput() {
    for (int count = 0; count < kMostAtOnce && !m_collecting; ++count) {
        InputEvent input;
        {
            const std::lock_guard lock(m_guard);
            const auto earlier =
                std::ranges::find_if(m_waiting, [](const auto& waiting) { return waiting.keys.has_value(); });
            if (earlier == m_waiting.end()) return;
            input = *earlier;
            m_waiting.erase(earlier);
        }
        Deliver(input);
    }
}

void MessageQueue::AnswerSentMessages() {
    for (;;) {
        SentMessage* sent;
        {
            const std::lock_guard lock(m_guard);
            if (m_sent.empty()) return;
            sent = m_sent.front();
            m_sent.pop_front();
        }
        LRESULT result = 0;
        // The sender's record stays valid without the lock, since its thread waits for `answered`.
        // If the handler throws, CallGuarded ends normally, the result stays 0 and the sender is
        // released all the same.
        const MSG message = sent->message;
        CallGuarded(
            [&] { result = SendMessage(message.hwnd, message.message, message.wParam, message.lParam); });
        // After `answered` is set and the lock released, the sender may return and its record is
        // gone, so nothing may touch `sent` beyond this block.
        const std::lock_guard lock(m_guard);
        sent->result = result;
        sent->answered = true;
        m_answered.notify_all();
    }
}

void MessageQueue::SetTimer(HWND window, std::uintptr_t id, UINT milliseconds) {
    // Without this, the new entry would overwrite the number of the old Qt timer, which would run
    // on with nobody able to stop it.
    KillTimer(window, id);
    // 0 becomes 1 millisecond, and anything above 0x7FFFFFFF is cut to that, the largest value an
    // int holds.
    const int interval = static_cast<int>(std::clamp<UINT>(milliseconds, 1, 0x7FFFFFFF));
    m_timers[{window, id}] = m_waker->startTimer(interval, Qt::PreciseTimer);
}

bool MessageQueue::KillTimer(HWND window, std::uintptr_t id) {
    const auto timer = m_timers.find({window, id});
    if (timer == m_timers.end()) return false;
    m_waker->killTimer(timer->second);
    m_timers.erase(timer);
    const std::lock_guard lock(m_guard);
    // A tick may already wait; it must not reach the program once the timer has been stopped or
    // set anew.
    std::erase_if(m_waiting, [&](const InputEvent& input) {
        return input.message.hwnd == window && input.message.message == WM_TIMER &&
               input.message.wParam == id;
    });
    return true;
}

// Ticks wait with the posted messages: Qt would hold back a timer whose handler runs a loop of its own.
void MessageQueue::Tick(HWND window, std::uintptr_t id) {
    {
        const std::lock_guard lock(m_guard);
        // At most one tick of a timer waits at a time, so a slow handler doesn't find a pile of
        // them afterwards.
        for (const InputEvent& input : m_waiting)
            if (input.message.hwnd == window && input.message.message == WM_TIMER &&
                input.message.wParam == id)
                return;
    }
    Enqueue({{window, WM_TIMER, id, 0, GetTickCount(), {}}, nullptr, nullptr});
}

void MessageQueue::Collect(InputEvent input) {
    const std::lock_guard lock(m_guard);
    // Successive moves over one window shrink to the latest. Only the last entry is compared, so a
    // move before a click stays and the click keeps its place.
    if (input.message.message == WM_MOUSEMOVE && !m_waiting.empty()) {
        const MSG& last = m_waiting.back().message;
        if (last.message == WM_MOUSEMOVE && last.hwnd == input.message.hwnd) m_waiting.pop_back();
    }
    m_waiting.push_back(std::move(input));
}

void MessageQueue::NoteActivity(const MSG& message) {
    const CWinApp* application = AfxGetApp();
    // Without an application object each message counts as activity.
    if (!application || application->IsIdleMessage(message)) m_activity = true;
}

void MessageQueue::Deliver(const InputEvent& input) {
    NoteActivity(input.message);
    CallGuarded([&] { EventTranslator::Deliver(input); });
}

bool MessageQueue::ProcessEvents(bool wait) {
    if (wait) {
        TakeFocusFromHiddenWindow();
        FlushRequestsToDisplay();
    }
    return HandleEvents(wait ? QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents : QEventLoop::AllEvents);
}

bool MessageQueue::HandleEvents(QEventLoop::ProcessEventsFlags flags) {
    // Qt ends the program then. Who only looks in between still has a picture to write.
    if (!flags.testFlag(QEventLoop::WaitForMoreEvents) && IsDisplayGone()) return false;
    const bool happened = QAbstractEventDispatcher::instance()->processEvents(flags);
    // Program code that ran inside Qt could not throw through it, so its exception comes out here.
    // The exchange empties the member first, so it is thrown once.
    if (m_exception) std::rethrow_exception(std::exchange(m_exception, nullptr));
    return happened;
}

// Finds the first match in waiting order. The range is ignored only if both ends are 0; with
// `first` set and `last` left at 0 nothing matches. Without `remove` the entry stays and `input`
// gets a copy that shares the event.
bool MessageQueue::Take(InputEvent& input, const CWnd* window, UINT first, UINT last, bool remove) {
    const std::lock_guard lock(m_guard);
    for (auto waiting = m_waiting.begin(); waiting != m_waiting.end(); ++waiting) {
        const MSG& message = waiting->message;
        if ((first || last) && (message.message < first || message.message > last)) continue;
        if (window && message.hwnd != window->m_hWnd && !window->IsChild(CWnd::FromHandle(message.hwnd)))
            continue;
        input = *waiting;
        if (remove) m_waiting.erase(waiting);
        return true;
    }
    return false;
}

void MessageQueue::CollectEvents(QEventLoop::ProcessEventsFlags flags) {
    // The former value is put back on both ways out, since these loops can be nested. If the flag
    // stayed set after an exception, Wake would deliver nothing any more.
    const bool collecting = std::exchange(m_collecting, true);
    const ScopedValue leaving(m_leavesInput, flags.testFlag(QEventLoop::ExcludeUserInputEvents));
    const ScopedValue between(m_isBetweenWork, true);
    try {
        HandleEvents(flags);
    } catch (...) {
        m_collecting = collecting;
        throw;
    }
    m_collecting = collecting;
    // Other loops deliver what this one leaves.
    ScheduleWake();
}

// The user's input stays with Qt, since menu bars and scroll bars take theirs without a message.
bool MessageQueue::KeepWindowsAlive() {
    if (!IsMainThread() || !QAbstractEventDispatcher::instance()) return false;
    CollectEvents(QEventLoop::ExcludeUserInputEvents);
    return true;
}

void MessageQueue::ServeWindow(const CWnd& window, UINT first, UINT last) {
    CollectEvents(QEventLoop::AllEvents);
    InputEvent input;
    // The handle is checked before each message because a handler may destroy the window. What
    // remains after the limit is delivered by the wake that CollectEvents has scheduled.
    for (int count = 0; count < kMostAtOnce && window.m_hWnd && Take(input, &window, first, last, true);
         ++count)
        Deliver(input);
}

bool MessageQueue::PeekMessage(MSG& message, const CWnd* window, UINT first, UINT last, bool remove) {
    // What already waits is handed out first; Qt gets to work only if nothing there matches.
    if (!Take(m_handedOut, window, first, last, remove)) {
        CollectEvents(QEventLoop::AllEvents);
        if (!Take(m_handedOut, window, first, last, remove)) return false;
    }
    if (remove) EventTranslator::TakeOverState(m_handedOut);
    message = m_handedOut.message;
    return true;
}

bool MessageQueue::GetMessage(MSG& message, const CWnd* window, UINT first, UINT last) {
    const bool collecting = std::exchange(m_collecting, true);
    const ScopedValue between(m_isBetweenWork, false);
    bool found = false;
    try {
        // A request to quit is looked at before the list, so it wins over waiting messages. m_quit
        // stays set here, which lets the loops outside end as well.
        while (!m_quit && !(found = Take(m_handedOut, window, first, last, true)))
            ProcessEvents(true);
    } catch (...) {
        m_collecting = collecting;
        throw;
    }
    m_collecting = collecting;
    ScheduleWake();
    if (!found) return false;
    EventTranslator::TakeOverState(m_handedOut);
    message = m_handedOut.message;
    return true;
}

// Window and time identify the message last handed out; the program may have changed its other
// values, and those are used. The event is moved out, so dispatching the same message twice passes
// the event on only once.
InputEvent MessageQueue::TakeEventOf(const MSG& message) {
    const MSG& handedOut = m_handedOut.message;
    if (handedOut.hwnd != message.hwnd || handedOut.time != message.time) return {message, nullptr, nullptr};
    return {message, std::exchange(m_handedOut.event, nullptr), m_handedOut.receiver, m_handedOut.keys};
}

void MessageQueue::RequestQuit(int exitCode) {
    m_quitCode = exitCode;
    m_quit = true;
    // A loop that sleeps in Qt has to return before it can see m_quit.
    if (QAbstractEventDispatcher* dispatcher = QAbstractEventDispatcher::instance()) dispatcher->wakeUp();
}

int MessageQueue::TakeQuitCode() {
    m_quit = false;
    return m_quitCode;
}

void MessageQueue::KeepException(std::exception_ptr exception) {
    // The first exception wins; later ones are dropped until HandleEvents has thrown it.
    if (!m_exception) m_exception = exception;
    QAbstractEventDispatcher::instance()->wakeUp();
}

void MessageQueue::CallProgram(const std::function<void()>& call) {
    const bool wasCollecting = std::exchange(m_collecting, false);
    // Wake may have left messages alone while the outer loop collected. A loop that the program
    // opens now needs a new event to get them.
    if (wasCollecting) ScheduleWake();
    try {
        call();
    } catch (const CException& exception) {
        exception.ReportError();
    } catch (...) {
        KeepException(std::current_exception());
    }
    m_collecting = wasCollecting;
}

void CallGuarded(const std::function<void()>& call) {
    MessageQueue::Get().CallProgram(call);
}

bool PostMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return window && MessageQueue::Get().Post({window, message, wParam, lParam, GetTickCount(), {}});
}

// On the main thread the window is called directly, past everything that waits. The result is 0 if
// the window doesn't exist.
LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (!MessageQueue::Get().IsMainThread())
        return MessageQueue::Get().SendFromThread({window, message, wParam, lParam, GetTickCount(), {}});
    NativeWindow* native = NativeWindow::Find(window);
    return native ? native->Send(message, wParam, lParam) : 0;
}

void PostQuitMessage(int exitCode) {
    MessageQueue::Get().RequestQuit(exitCode);
}

UINT RegisterWindowMessage(const char* name) {
    // All processes must come to the same number by themselves: FNV-1a over the name.
    std::uint32_t hash = 2166136261U;
    for (const char* character = name; *character; ++character)
        hash = (hash ^ static_cast<std::uint8_t>(*character)) * 16777619U;
    // The remainder lies between 0 and 0x3FFF, so the sum stays within 0xC000 to 0xFFFF. For "a"
    // the hash is 0xE40C292C, its remainder 0x292C and the result 0xE92C. Different names can
    // share a number.
    return 0xC000 + hash % 0x4000;
}

bool GetMessage(MSG& message, const CWnd* window, UINT first, UINT last) {
    return MessageQueue::Get().GetMessage(message, window, first, last);
}

bool PeekMessage(MSG& message, const CWnd* window, UINT first, UINT last, Peek peek) {
    return MessageQueue::Get().PeekMessage(message, window, first, last, peek == Peek::Remove);
}

// Also windows that the desktop does not show yet paint their picture.
static void PaintInvalid(HWND handle) {
    if (NativeWindow* window = NativeWindow::Find(handle);
        window && window->m_kind == NativeWindow::Kind::Drawn)
        window->PaintNow();
    // Looked up again, since painting runs program code that may have destroyed the window.
    if (const NativeWindow* window = NativeWindow::Find(handle))
        for (const HWND child : window->Children())
            PaintInvalid(child);
}

void DispatchPaintMessages() {
    // Goes through a copy, because painting may open or close windows; a handle that has gone by
    // then is simply not found.
    for (const HWND window : std::vector<HWND>(TopLevelWindows()))
        PaintInvalid(window);
    // Only update requests are sent; other events posted to these widgets keep waiting.
    for (QWidget* widget : QApplication::topLevelWidgets())
        QCoreApplication::sendPostedEvents(widget, QEvent::UpdateRequest);
}

bool KeepWindowsAlive() {
    return MessageQueue::Get().KeepWindowsAlive();
}

void ServeWindow(const CWnd* window, UINT first, UINT last) {
    if (window && window->m_hWnd) MessageQueue::Get().ServeWindow(*window, first, last);
}

LRESULT DispatchMessage(const MSG& message) {
    // The event is joined to its message again, so that default handling can pass it on to the
    // widget.
    return EventTranslator::Dispatch(MessageQueue::Get().TakeEventOf(message));
}
