#pragma once

// Shows a capture's progress in the status bar instead of a window, and keeps the preview painted meanwhile.
// It cannot be cancelled. The capture controller owns it; main thread only.

#include <functional>
#include <optional>
#include <utility>

#include "engine/foundation/threads/progress.h"

class CProgressInPreviewPC : public CProgress {
public:
    // Shows a label with a fraction; a negative one clears the pane. May be empty.
    using Pane = std::function<void(const char* label, double fraction)>;

    // What CheckCancel lets through, beside the input for windows that stay free. With all messages the user
    // can give commands during a capture.
    enum class PumpFlags { kPaintOnly, kAllMessages };

    explicit CProgressInPreviewPC(Pane pane, std::function<void()> serveFreeWindows = {})
        : m_pane(std::move(pane)), m_serveFreeWindows(std::move(serveFreeWindows)) {}

    // Returns the former ones.
    PumpFlags SetPumpFlags(PumpFlags flags) { return std::exchange(m_pumpFlags, flags); }

    void Start(std::uint32_t total, const char* title) override;
    void SetPosition(std::uint32_t position) override;
    // What the capture waits for before the position begins to move.
    void SetText(const char* text) override;
    void End() override;
    bool CheckCancel() override;

private:
    void Pump() const;

    const Pane m_pane;
    const std::function<void()> m_serveFreeWindows;
    PumpFlags m_pumpFlags = PumpFlags::kPaintOnly;
    std::optional<std::uint32_t> m_shownPosition;
    std::uint32_t m_lastPaintTime = 0;
};
