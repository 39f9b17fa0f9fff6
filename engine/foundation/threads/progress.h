#pragma once

#include <cstdint>

// Through it long operations tell how far they are, and ask whether the user wants to stop them. The base
// shows nothing and never cancels. One object may serve several runs.
class CProgress {
public:
    CProgress() = default;
    CProgress(const CProgress&) = delete;
    CProgress& operator=(const CProgress&) = delete;
    virtual ~CProgress() = default;

    // From 0 to the run's total.
    virtual void SetPosition(std::uint32_t position) {}
    // The title is a text, or one of the letters that stand for the texts of common runs: "R" preview,
    // "P" preparing the scanner, "W" white calibration, "C" calibration of the sensor.
    virtual void Start(std::uint32_t total, const char* title);
    virtual void End() { m_active = false; }
    virtual bool CheckCancel() { return false; }
    // Whether the user has stopped a run that has ended since the last call.
    virtual bool TakeStopOfEndedRun() { return false; }
    virtual void SetTitle(const char* text) {}
    virtual void SetText(const char* text) {}
    // Names the calibration sweep that runs.
    virtual void ReportStatus(bool transmission, std::int32_t resolution, std::int32_t sweep) {}
    // Notices and questions that scanners have for the user, by number.
    virtual void ShowNotice(std::int32_t index) {}
    virtual bool AskContinue(std::int32_t index) { return true; }
    virtual void SetCancelable(bool cancelable) { m_cancelable = cancelable; }

    // From 0 to 1 within the part of the run that SetSubRange chose.
    void SetFraction(double fraction);
    void SetSubRange(double low, double high);
    double GetSubRangeLow() const { return m_subRangeLow; }
    double GetSubRangeHigh() const { return m_subRangeHigh; }
    std::uint32_t GetTotal() const { return m_rangeEnd; }
    bool IsActive() const { return m_active; }

protected:
    std::uint32_t m_rangeStart = 0;
    std::uint32_t m_rangeEnd = 1000;
    double m_subRangeLow = 0.0;
    double m_subRangeHigh = 1.0;
    bool m_active = false;
    double m_position = 0.0;
    bool m_cancelable = true;
};
