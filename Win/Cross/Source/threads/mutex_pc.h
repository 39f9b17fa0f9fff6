#pragma once

#include "engine/foundation/threads/mutex.h"
#include "platform/base/sync.h"

// The engine's lock over a critical section.
class CMutexPC : public CXMutex {
public:
    bool Lock(bool wait) override { return m_section.Lock(wait ? kWaitForever : 0); }
    void Unlock() override { m_section.Unlock(); }

private:
    CCriticalSection m_section;
};
