/*
 * Tracks the captures in m_waiting and the single running one in m_active. Start fills m_active;
 * Stop and TakeFinished empty it and hand the capture to the caller. Only TakeFinished also clears
 * the waiting entry, so a stopped capture that is listed there can still be found.
 */
#include "engine/capture/flow/capture_queue.h"

#include <algorithm>
#include <utility>

namespace {

bool UsesFile(const CActiveCapture& capture, const CFileSpec& file) {
    // All temporary files count as the same one, so removing one removes every waiting temporary
    // capture.
    return file.IsTempFile() ? capture.GetFileSpec().IsTempFile() : capture.GetFileSpec().IsEqual(file);
}

bool IsStopped(const CActiveCapture& capture) {
    return capture.GetState() == CActiveCapture::State::kStopped;
}

}  // namespace

// --- Those that wait ---

void CCaptureQueue::Remove(const CFileSpec& file) {
    std::erase_if(m_waiting, [&file](const auto& entry) { return UsesFile(*entry.second, file); });
}

CCaptureQueue::Capture CCaptureQueue::Find(const CFileSpec& file) const {
    // Compares exact paths, unlike UsesFile.
    const auto found = std::ranges::find_if(
        m_waiting, [&file](const auto& entry) { return entry.second->GetFileSpec().IsEqual(file); });
    return found == m_waiting.end() ? nullptr : found->second;
}

CCaptureQueue::Capture CCaptureQueue::FindStopped(const CFileSpec& file) const {
    const Capture capture = Find(file);
    return capture && IsStopped(*capture) ? capture : nullptr;
}

CCaptureQueue::Capture CCaptureQueue::GetNextStopped() const {
    const auto found =
        std::ranges::find_if(m_waiting, [](const auto& entry) { return IsStopped(*entry.second); });
    return found == m_waiting.end() ? nullptr : found->second;
}

// --- The active one ---

bool CCaptureQueue::IsActive(const CFileSpec& file) const {
    return m_active && UsesFile(*m_active, file);
}

CCaptureQueue::Capture CCaptureQueue::EndShot() {
    return std::exchange(m_active, nullptr);
}

// The unused lease makes callers prove that they hold one.
bool CCaptureQueue::Start(const CPlanesLease&, const Capture& capture) {
    if (capture->Start()) {
        m_active = capture;
        return true;
    }
    // A failed start leaves m_active untouched.
    Remove(*capture);
    return false;
}

CCaptureQueue::Capture CCaptureQueue::Stop() {
    // A capture still in state kCreated stays active.
    if (!m_active || m_active->GetState() == CActiveCapture::State::kCreated) return nullptr;
    Capture capture = std::exchange(m_active, nullptr);
    capture->StopAndMark();
    return capture;
}

CCaptureQueue::Capture CCaptureQueue::TakeFinished() {
    if (!m_active || !m_active->IsFinished()) return nullptr;
    // Removed first, while m_active still refers to the capture.
    Remove(*m_active);
    return std::exchange(m_active, nullptr);
}
