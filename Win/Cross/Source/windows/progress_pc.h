#pragma once

#include <functional>
#include <utility>

#include "Win/Cross/Source/windows/dlg_info.h"
#include "engine/foundation/threads/progress.h"

// Shows the engine's progress in a window. Only the main thread uses it: it handles waiting window messages
// whenever the operation asks whether it shall stop.
class CProgressPC : public CDlgInfo, public CProgress {
public:
    // Learns of every position, with the range that it lies in.
    using PositionCallback =
        std::function<void(std::uint32_t position, std::uint32_t rangeStart, std::uint32_t rangeEnd)>;

    // A template of -1 is the standard one.
    explicit CProgressPC(int templateId = -1, PositionCallback callback = {}, CWnd* parent = nullptr,
                         bool createNow = true);
    ~CProgressPC() override;

    void SetPosition(std::uint32_t position) override;
    void Start(std::uint32_t total, const char* title) override;
    void End() override;
    bool CheckCancel() override;
    bool TakeStopOfEndedRun() override { return std::exchange(m_wasStopped, false); }
    // As CheckCancel, for a wait in which nothing else may happen: handles only this window's messages.
    bool CheckStopButton();
    void SetTitle(const char* text) override { SetDetailText(text); }
    void SetText(const char* text) override { SetHeadingText(text); }
    void ReportStatus(bool transmission, std::int32_t resolution, std::int32_t sweep) override;
    void ShowNotice(std::int32_t index) override;
    bool AskContinue(std::int32_t index) override;
    // A run that cannot be stopped is a message without a progress bar.
    void SetCancelable(bool cancelable) override;

    // The run at hand; null when there is none.
    static CProgressPC* GetCurrent();
    // Hides the window of the run at hand, or shows it again. True when there is one and it was visible.
    static bool ShowCurrent(bool show);

protected:
    void OnCancel() override;

private:
    void HandleMessages(const CWnd* window);
    CString GetPercentageText(std::uint32_t position) const;

    PositionCallback m_callback;
    std::int64_t m_shownPosition = -1;
    bool m_wasStopped = false;
};
