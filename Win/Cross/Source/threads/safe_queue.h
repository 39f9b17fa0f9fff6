#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <utility>

#include "platform/base/sync.h"

// The lock of the system's containers. The thread that holds it may take it again.
using Mutex = CCriticalSection;

// A first-in first-out queue that any thread may use.
template <class Item>
class CSafeQueue {
public:
    virtual ~CSafeQueue() = default;

    virtual void Push(const Item& item) {
        const CSingleLock lock(&m_mutex, true);
        m_items.push_back(item);
    }

    // An item as a line of text, for whoever looks at the queue in a debugger.
    virtual std::string Print(const Item& item) const { return {}; }

    // False, and the item stays as it is, when the queue is empty.
    bool Pop(Item& item) {
        const CSingleLock lock(&m_mutex, true);
        if (m_items.empty()) return false;
        item = std::move(m_items.front());
        m_items.pop_front();
        return true;
    }

    std::int32_t Count() const {
        const CSingleLock lock(&m_mutex, true);
        return static_cast<std::int32_t>(m_items.size());
    }
    bool IsEmpty() const { return Count() == 0; }

    virtual void PopDiscard() {
        const CSingleLock lock(&m_mutex, true);
        if (!m_items.empty()) m_items.pop_front();
    }

    void Clear() {
        const CSingleLock lock(&m_mutex, true);
        m_items.clear();
    }

protected:
    mutable Mutex m_mutex;
    std::deque<Item> m_items;
};
