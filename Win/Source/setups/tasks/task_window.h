// Lists the background jobs that the user has started, with their progress and results. The application owns
// it; the capture controller shows it and tells it of changes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <set>

#include "Win/Source/setups/forms/table_window.h"

class CTask;

class CTaskWindow : public CTableWindow {
public:
    using CTableWindow::CTableWindow;

    // Shows the window when a job has failed that nobody has seen fail.
    void RefreshTaskList();
    // Those of a run are only brought into view at its end.
    std::ptrdiff_t CountFailuresOutOfView() const;

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnShowWindow(bool show, UINT status) override;

private:
    // Null for none.
    CTask* GetSelectedTask() const;
    void FillTable();
    void UpdateButtons();

    void OnTaskDone();
    void OnOpen();
    void OnCancelTask();
    void OnCancelAll();
    void OnClearFinished();

    std::set<std::uint32_t> m_shownFailures;
    std::set<std::uint32_t> m_failuresBroughtIntoView;
};
