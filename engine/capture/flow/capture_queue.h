#pragma once

// The captures whose full-size processing has not ended: the one that the camera works on, and the temporary
// ones, which wait until they are processed. One can be both, and waits on when it is stopped.

#include <cstdint>
#include <map>
#include <memory>

#include "engine/capture/flow/active_capture.h"

class CPlanesLease;

class CCaptureQueue {
public:
    using Capture = std::shared_ptr<CActiveCapture>;

    // For a capture that is being made. The ids grow, so that the oldest one is processed first.
    std::int32_t MakeId() { return ++m_lastId; }

    // --- Those that wait ---

    void Add(const Capture& capture) { m_waiting[capture->GetId()] = capture; }
    void Remove(const CActiveCapture& capture) { m_waiting.erase(capture.GetId()); }
    // All temporary captures share one file.
    void Remove(const CFileSpec& file);
    void Clear() { m_waiting.clear(); }
    // These give null for none.
    Capture Find(const CFileSpec& file) const;
    Capture FindStopped(const CFileSpec& file) const;
    Capture GetNextStopped() const;

    // --- The one that is shot or processed; null for none ---

    const Capture& GetActive() const { return m_active; }
    // Whether it goes with the file, as in Remove.
    bool IsActive(const CFileSpec& file) const;
    void BeginShot(const Capture& capture) { m_active = capture; }
    Capture EndShot();
    // The camera holds the capture, and keeps its planes when the lease has gone, until somebody else takes
    // one. A capture that can't be started is given up.
    bool Start(const CPlanesLease& planes, const Capture& capture);
    // A shot goes on.
    Capture Stop();
    // Once, after the processing has ended.
    Capture TakeFinished();

private:
    std::int32_t m_lastId = 0;
    Capture m_active;
    std::map<std::int32_t, Capture> m_waiting;
};
