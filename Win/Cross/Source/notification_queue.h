#pragma once

#include <memory>

#include "Win/Cross/Source/safe_queue.h"

// A queue whose readers can wait until something may have arrived. A wake-up doesn't count items: whoever
// wakes reads the queue again until it is empty.
template <class Item>
class CNotificationQueue : public CSafeQueue<Item> {
public:
    // Wakes a reader that still waits; it must not use the queue any more.
    ~CNotificationQueue() override { m_arrived->Unlock(); }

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

private:
    const std::shared_ptr<CSemaphore> m_arrived = std::make_shared<CSemaphore>(0, 1);
};
