#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "Win/Cross/Source/threads/safe_queue.h"
#include "Win/Cross/Source/threads/thread_manager.h"

// A queue whose readers can wait until something may have arrived. A wake-up doesn't count items: whoever
// wakes reads the queue again until it is empty.
//
// With a callback the queue has a thread of its own that hands the items over one after the other. The queue
// stays locked meanwhile: the callback may push onto it, all others wait. It must not delete the queue.
template <class Item>
class CNotificationQueue : public CSafeQueue<Item> {
public:
    using Callback = void (*)(const Item& item, std::intptr_t userValue);

    explicit CNotificationQueue(Callback callback = nullptr, std::intptr_t userValue = 0)
        : m_callback(callback), m_userValue(userValue) {
        if (m_callback) {
            CreateManagedThread(m_thread, "CNotificationQueue", [this] { return NotificationThread(); });
        }
    }
    // Wakes a reader that still waits; it must not use the queue any more. The callback's thread has ended
    // afterwards.
    ~CNotificationQueue() override {
        SetStop(true);
        m_thread.RequestStop();
        m_thread.Wait();
    }

    void Push(const Item& item) override {
        // A reader may end the queue as soon as it has the item.
        const std::shared_ptr<CSemaphore> arrived = m_arrived;
        CSafeQueue<Item>::Push(item);
        arrived->Unlock();
    }

    // Touches nothing of the queue after it began to wait. Ends also when the calling thread shall stop.
    WaitResult Wait() {
        const std::shared_ptr<CSemaphore> arrived = m_arrived;
        return arrived->LockUnlessStopped();
    }

    // Ends the callback's thread after the item that it is at; it does not begin again.
    void SetStop(bool stop) {
        m_bStop = stop;
        if (stop) m_arrived->Unlock();
    }

private:
    std::uint32_t NotificationThread() {
        while (!m_bStop && Wait() == WaitResult::Signalled) {
            // One wake-up may stand for several items.
            while (!m_bStop && HandOverFront()) {
            }
        }
        return 0;
    }

    bool HandOverFront() {
        const CSingleLock lock(&this->m_mutex, true);
        Item item;
        if (!this->Pop(item)) return false;
        m_callback(item, m_userValue);
        return true;
    }

    const std::shared_ptr<CSemaphore> m_arrived = std::make_shared<CSemaphore>(0, 1);
    std::atomic<bool> m_bStop = false;
    const Callback m_callback;
    const std::intptr_t m_userValue;
    CThread m_thread;
};
