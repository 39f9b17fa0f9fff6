// The progress of a run over many files.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "common/clock.h"
#include "engine/foundation/threads/progress.h"

// Names the item that comes next. False when the user has cancelled.
inline bool BeginItem(CProgress& progress, std::size_t index, std::size_t count, const std::string& title) {
    if (progress.CheckCancel()) return false;
    progress.SetTitle(title.c_str());
    progress.SetSubRange(static_cast<double>(index) / count, static_cast<double>(index + 1) / count);
    progress.SetFraction(0);
    return !progress.CheckCancel();
}

// Comes only when the run lasts: a window for a few files would flash.
class CLateProgress {
public:
    // `make` may return null; then nobody can cancel.
    CLateProgress(const char* title, std::size_t count, std::function<std::unique_ptr<CProgress>()> make)
        : m_title(title), m_count(count), m_make(std::move(make)) {}
    ~CLateProgress() { End(); }
    CLateProgress(const CLateProgress&) = delete;
    CLateProgress& operator=(const CLateProgress&) = delete;

    // False when the user has cancelled.
    bool BeginItem(std::size_t index, const std::string& title) {
        if (!m_progress && GetTickCount64() - m_start >= kMillisecondsWithout) {
            m_progress = m_make();
            if (!m_progress) m_progress = std::make_unique<CProgress>();
            m_progress->Start(kSteps, m_title);
        }
        return !m_progress || ::BeginItem(*m_progress, index, m_count, title);
    }
    // Before the user is told of the result.
    void End() {
        if (m_progress) m_progress->End();
        m_progress.reset();
    }

private:
    static constexpr std::uint64_t kMillisecondsWithout = 500;
    static constexpr std::uint32_t kSteps = 1000;

    const char* const m_title;
    const std::size_t m_count;
    const std::function<std::unique_ptr<CProgress>()> m_make;
    const std::uint64_t m_start = GetTickCount64();
    std::unique_ptr<CProgress> m_progress;
};
