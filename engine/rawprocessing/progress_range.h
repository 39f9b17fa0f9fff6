#pragma once

#include <cstdint>
#include <string_view>

class CProgress;

// A part of a progress object's run, in positions. The camera keeps one on its stack while it drives the raw
// processor. The progress object is not owned and may be null.
class CProgressRange {
public:
    explicit CProgressRange(CProgress* progress = nullptr, std::int32_t base = 0, std::int32_t low = 0,
                            std::int32_t high = 0)
        : m_progress(progress), m_base(base), m_low(low), m_high(high) {}

    // Also tells the progress object, whose SetFraction then moves within base + low ... base + high.
    void SetRange(std::int32_t low, std::int32_t high);
    void SetPosition(std::int32_t position);
    // Moves to a fraction of the way from low to high.
    void SetFraction(double fraction);
    // Keeps at most 255 bytes.
    void SetText(std::string_view text);
    bool CheckCancel() const;

    CProgress* GetProgress() const { return m_progress; }
    std::int32_t GetLow() const { return m_low; }
    std::int32_t GetPosition() const { return m_position; }

private:
    CProgress* m_progress;
    std::int32_t m_base;
    std::int32_t m_low;
    std::int32_t m_high;
    std::int32_t m_position = 0;
};
