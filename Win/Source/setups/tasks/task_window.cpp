/*
 * Lists the capture flow's tasks with their progress and lets the user cancel them, open a result
 * or clear what has ended. Rows hold task ids, and each action looks its task up anew, since tasks
 * can vanish between two events. RefreshTaskList decides whether the window comes up by itself,
 * and FillTable brings the table, the progress bar and the buttons up to date. Two sets of ids
 * remember which failures have been listed and which count as brought into view.
 */
#include "Win/Source/setups/tasks/task_window.h"

#include <algorithm>
#include <cmath>

#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/progress_bar.h"

namespace {

enum Control : UINT { kProgress = 1002, kCancelTask, kCancelAll, kClearFinished };

// Null when there is no main form. The task list is then empty and no task counts as selected, so
// UpdateButtons greys all three buttons.
CCaptureFlow* GetFlow() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    return form ? form->GetCaptureFlow() : nullptr;
}

std::vector<CTask*> GetListedTasks() {
    return GetFlow() ? GetFlow()->GetTaskManager().GetListedTasks() : std::vector<CTask*>();
}

// Cancelling or deleting one task may delete others, so these go by ids.
std::vector<std::uint32_t> GetListedIds(bool ended) {
    std::vector<std::uint32_t> ids;
    for (const CTask* task : GetListedTasks()) {
        if (task->HasEnded() == ended) ids.push_back(task->GetId());
    }
    return ids;
}

int GetPercent(const CTask& task) {
    // A task that has succeeded counts as 100 whatever progress it last reported. Otherwise the
    // fraction is rounded: 0.374 gives 37.
    return task.GetState() == kTaskSucceeded ? 100 : static_cast<int>(std::lround(100 * task.GetProgress()));
}

CString DescribeState(const CTask& task) {
    const CString text = task.GetStatusText();
    switch (task.GetState()) {
        case kTaskNotStarted:
            return GetLocalizedString("Waiting", 62013);
        case kTaskActive:
            return text.IsEmpty() ? CString(GetLocalizedString("Running", 62124)) : text;
        case kTaskSucceeded:
            return task.GetNote().empty() ? GetLocalizedString("Done", 62015) : task.GetNote().c_str();
        case kTaskFailed:
            // Cancelled tasks are in this state too, so the lines below have to tell them from
            // real failures.
            break;
    }
    // One that was dropped before it started has no result.
    if (text.IsEmpty() && task.GetResultCode() == TaskResult::kOK) return kTaskCancelledText;
    // The task's own text goes before the number: code 7 without a text gives "Failed (7)".
    return text.IsEmpty() ? FormatText(GetLocalizedString("Failed (%i)", 62010), {task.GetResultCode()})
                          : text;
}

// What the user has to read: a failure, or a remark about a job that has succeeded.
bool HasNews(const CTask& task) {
    // Cancelled tasks are known only by their text. For a task that has not ended the answer would
    // be true, so callers ask only about failed or ended ones.
    return task.GetState() == kTaskSucceeded ? !task.GetNote().empty()
                                             : DescribeState(task) != kTaskCancelledText;
}

CString DescribeTime(const CDateTime& time) {
    return FormatText("%02i:%02i:%02i", {time.GetHour(), time.GetMinute(), time.GetSecond()});
}

}  // namespace

const MessageMap& CTaskWindow::GetMessageMap() const {
    static const MessageMap map(CTableWindow::GetMessageMap(),
                                {
                                    On::Message(kMessageTaskDone, &CTaskWindow::OnTaskDone),
                                    On::Notify(LVN_ITEMCHANGED, kTable, &CTaskWindow::UpdateButtons),
                                    On::Notify(NM_DBLCLK, kTable, &CTaskWindow::OnOpen),
                                    On::Clicked(kCancelTask, &CTaskWindow::OnCancelTask),
                                    On::Clicked(kCancelAll, &CTaskWindow::OnCancelAll),
                                    On::Clicked(kClearFinished, &CTaskWindow::OnClearFinished),
                                });
    return map;
}

bool CTaskWindow::OnInitDialog() {
    CTableWindow::OnInitDialog();
    AttachTable({{GetLocalizedString("Task", 62125), 29},
                 {GetLocalizedString("Added", 62126), 12},
                 {GetLocalizedString("Progress", 62127), 11},
                 {GetLocalizedString("Status", 62020), 48}});
    DlgItemGetAs<CProgressCtrl>(this, kProgress)->SetRange(0, 100);
    UpdateButtons();
    return true;
}

void CTaskWindow::OnShowWindow(bool show, UINT status) {
    CTableWindow::OnShowWindow(show, status);
    // RefreshTaskList leaves a hidden table alone, so it has to catch up here.
    if (show) FillTable();
}

void CTaskWindow::RefreshTaskList() {
    // The user has closed it before the job has failed.
    const auto isUnread = [this](const CTask* task) {
        // Leaves out cancelled tasks and failures that the table has listed before, so a window
        // that the user closes stays closed until another task fails.
        return task->GetState() == kTaskFailed && HasNews(*task) && !m_shownFailures.contains(task->GetId());
    };
    if (!IsWindowVisible() && !IsAppQuitting() && std::ranges::any_of(GetListedTasks(), isUnread))
        ShowWindow(SW_SHOWNA);
    if (IsWindowVisible()) FillTable();
}

std::ptrdiff_t CTaskWindow::CountFailuresOutOfView() const {
    return std::ranges::count_if(GetListedTasks(), [this](const CTask* task) {
        return task->GetState() == kTaskFailed && !m_failuresBroughtIntoView.contains(task->GetId());
    });
}

void CTaskWindow::FillTable() {
    // Fetched before the rows are rewritten, since its row may now get another task.
    const CTask* selected = GetSelectedTask();
    const std::vector<CTask*> tasks = GetListedTasks();
    // Compared before the loop below adds rows: with 5 rows and 7 tasks the table later scrolls to
    // row 6.
    const bool hasNewTasks = std::ssize(tasks) > m_table.GetItemCount();
    int selectedRow = -1;
    int newFailure = -1;
    int row = 0;
    for (const CTask* task : tasks) {
        m_table.SetRow(row, {task->GetName(), DescribeTime(task->GetCreated()),
                             FormatText("%i %%", {GetPercent(*task)}), DescribeState(*task)});
        m_table.SetItemData(row, task->GetId());
        // Includes cancelled tasks, which do no harm here because the set is only asked about
        // failures.
        if (task->GetState() == kTaskFailed) m_shownFailures.insert(task->GetId());
        const bool isNewFailure = task->GetState() == kTaskFailed && HasNews(*task) &&
                                  !m_failuresBroughtIntoView.contains(task->GetId());
        // Keeps the topmost of several new failures.
        if (newFailure == -1 && isNewFailure) newFailure = row;
        if (task == selected) selectedRow = row;
        ++row;
    }
    // Rows are overwritten in place, so 5 tasks in a table of 7 rows leave rows 5 and 6 to remove.
    m_table.RemoveRowsFrom(row);
    // The selection follows the task and not the row number; it is -1 when the task is no longer
    // listed.
    m_table.SelectRow(selectedRow);
    if (hasNewTasks) m_table.EnsureVisible(row - 1);
    // Among hundreds of rows it is easily missed.
    if (newFailure != -1 && GetListedIds(false).empty()) {
        m_table.EnsureVisible(newFailure);
        // Takes in all failures listed so far, not just this one, so the table jumps once for the
        // whole batch.
        m_failuresBroughtIntoView = m_shownFailures;
    }

    const auto active = std::ranges::find(tasks, kTaskActive, &CTask::GetState);
    // The bar shows the first active task, and 0 when none is running.
    DlgItemGetAs<CProgressCtrl>(this, kProgress)->SetPos(active == tasks.end() ? 0 : GetPercent(**active));
    UpdateButtons();
}

CTask* CTaskWindow::GetSelectedTask() const {
    const int row = m_table.GetSelectedRow();
    if (row == -1 || !GetFlow()) return nullptr;
    return GetFlow()->GetTaskManager().FindTask(static_cast<std::uint32_t>(m_table.GetItemData(row)));
}

void CTaskWindow::UpdateButtons() {
    const CTask* selected = GetSelectedTask();
    DlgItemEnable(this, kCancelTask, selected && !selected->HasEnded());
    DlgItemEnable(this, kCancelAll, !GetListedIds(false).empty());
    DlgItemEnable(this, kClearFinished, !GetListedIds(true).empty());
}

// The next job then starts without waiting for the form's timer.
void CTaskWindow::OnTaskDone() {
    // While the program is busy the poll is left to that timer.
    if (GetFlow() && !CBusyLock::IsBusy()) GetFlow()->PollTasks();
}

void CTaskWindow::OnOpen() {
    if (CTask* task = GetSelectedTask(); task && task->GetState() == kTaskSucceeded) task->OpenResult();
}

void CTaskWindow::OnCancelTask() {
    // A selected task implies a flow, since GetSelectedTask returns null without one.
    if (const CTask* task = GetSelectedTask()) GetFlow()->GetTaskManager().CancelTask(task->GetId(), false);
    RefreshTaskList();
}

void CTaskWindow::OnCancelAll() {
    for (const std::uint32_t id : GetListedIds(false))
        GetFlow()->GetTaskManager().CancelTask(id, false);
    RefreshTaskList();
}

// Among hundreds of rows a failure is easily missed, so it stays until nothing else is left to clear.
void CTaskWindow::OnClearFinished() {
    CTaskManager& tasks = GetFlow()->GetTaskManager();
    const std::vector<std::uint32_t> ended = GetListedIds(true);
    std::vector<std::uint32_t> cleared = ended;
    // Done before the first deletion, while each id still leads to its task. Jobs that succeeded
    // with a remark are kept back too.
    std::erase_if(cleared, [&](std::uint32_t id) { return HasNews(*tasks.FindTask(id)); });
    // With three plain successes and one failure, the first click clears the three and the second
    // one the failure.
    for (const std::uint32_t id : cleared.empty() ? ended : cleared)
        (void)tasks.DeleteTask(id);
    RefreshTaskList();
}
