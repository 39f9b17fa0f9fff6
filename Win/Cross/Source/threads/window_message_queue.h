#pragma once

#include <atomic>

#include "Win/Cross/Source/threads/safe_queue.h"
#include "platform/window/messages/message.h"

// A queue such as CSafeQueue whose reader is a window: any thread adds items and then wakes the window with a
// message. One message may stand for several items, or for none that are left.
template <class Queue>
class CWindowMessageQueue : public Queue {
public:
    static constexpr UINT kNoMessage = 0xFFFFFFFF;

    void SetTargetWindow(HWND window) { m_target = window; }
    void SetMessage(UINT message) { m_message = message; }

    // Does nothing while the queue is empty, or without a window or message.
    void Notify() const {
        const HWND target = m_target;
        if (target && m_message != kNoMessage && !this->IsEmpty()) ::PostMessage(target, m_message);
    }

private:
    std::atomic<HWND> m_target = nullptr;
    std::atomic<UINT> m_message = kNoMessage;
};
