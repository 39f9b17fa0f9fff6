// The main thread's messages on their way: posted ones from all threads, those that other threads wait for,
// and copies of input events while a loop of the program takes the messages itself. It lives as long as the
// process.
#pragma once

#include <QEvent>
#include <QEventLoop>
#include <QPointer>
#include <atomic>
#include <bitset>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <unordered_set>

#include "platform/window/messages/message.h"

// The keys and mouse buttons that are held, by their virtual keys.
using HeldKeys = std::bitset<256>;

// An event of Qt on its way to the program as a message. When the program asks for the default handling of
// that message, the event goes on to the widget it was meant for.
struct InputEvent {
    MSG message;
    std::shared_ptr<QEvent> event;
    QPointer<QObject> receiver;
    // At the event, or at the one whose handler posted the message. Without any the present state counts.
    std::optional<HeldKeys> keys = {};
};

class MessageQueue {
public:
    static MessageQueue& Get();

    // ---- From any thread
    bool Post(const MSG& message);
    LRESULT SendFromThread(const MSG& message);
    bool IsMainThread() const { return std::this_thread::get_id() == m_mainThread; }

    // ---- Main thread
    // Once the Qt application exists; delivers what was posted before.
    void Start();
    void AddWindow(HWND window);
    void RemoveWindow(HWND window);
    void SetTimer(HWND window, std::uintptr_t id, UINT milliseconds);
    bool KillTimer(HWND window, std::uintptr_t id);

    // Input that has waited for a busy program, and what its handlers have posted, comes before newer input,
    // which is about its outcome.
    void FinishEarlierInput();
    // While this is true, input events must be collected instead of delivered.
    bool IsCollecting() const { return m_collecting; }
    void Collect(InputEvent input);
    // Qt keeps the user's input for later.
    bool IsLeavingInput() const { return m_leavesInput; }
    // Work on the main thread lets windows be used in between.
    bool IsBetweenWork() const { return m_collecting && m_isBetweenWork; }
    // Delivers through PreTranslateMessage, then to the window or thread; exceptions stop here.
    void Deliver(const InputEvent& input);

    // Lets Qt work once. Returns whether anything happened; throws what program code threw meanwhile.
    bool ProcessEvents(bool wait);
    bool KeepWindowsAlive();
    void ServeWindow(const CWnd& window, UINT first, UINT last);
    // Whether a message since the last call is a reason for idle processing.
    bool TakeActivity() { return std::exchange(m_activity, false); }
    void NoteActivity(const MSG& message);

    bool GetMessage(MSG& message, const CWnd* window, UINT first, UINT last);
    bool PeekMessage(MSG& message, const CWnd* window, UINT first, UINT last, bool remove);
    // The event behind a message that GetMessage handed out.
    InputEvent TakeEventOf(const MSG& message);

    void RequestQuit(int exitCode);
    bool IsQuitRequested() const { return m_quit; }
    int TakeQuitCode();

    // Calls program code from inside Qt. It may open a box or run another loop, whose input must be delivered
    // even though a loop further out collects its own.
    void CallProgram(const std::function<void()>& call);
    void KeepException(std::exception_ptr exception);

private:
    class Waker;
    struct SentMessage {
        MSG message;
        LRESULT result = 0;
        bool answered = false;
    };

    bool Enqueue(InputEvent input);
    void ScheduleWake();
    void Wake();
    void AnswerSentMessages();
    bool HandleEvents(QEventLoop::ProcessEventsFlags flags);
    void CollectEvents(QEventLoop::ProcessEventsFlags flags);
    bool Take(InputEvent& input, const CWnd* window, UINT first, UINT last, bool remove);
    void Tick(HWND window, std::uintptr_t id);

    std::atomic<std::thread::id> m_mainThread = std::this_thread::get_id();
    std::mutex m_guard;  // for what follows, up to the empty line
    std::deque<InputEvent> m_waiting;
    std::list<SentMessage*> m_sent;
    std::condition_variable m_answered;
    std::unordered_set<HWND> m_windows;
    Waker* m_waker = nullptr;
    bool m_wakeScheduled = false;

    std::map<std::pair<HWND, std::uintptr_t>, int> m_timers;
    InputEvent m_handedOut;
    bool m_collecting = false;
    bool m_leavesInput = false;
    bool m_isBetweenWork = false;
    bool m_activity = false;
    bool m_quit = false;
    int m_quitCode = 0;
    std::exception_ptr m_exception;
};
