// What happens around a save job on the main thread.

#include <algorithm>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/task_servers/task_server_preprocess.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/colour/color_manager.h"
#include "engine/colour/conversion_profiles.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/export/export_job.h"
#include "engine/rawfiles/tasks/task_manager.h"

namespace {

// Does the main thread's share of save jobs. Before a job runs, LoadTaskThumbnail notes its colour
// profiles, and CheckTask gives the worker its list of sources and a copy of what the next job
// will develop; RunTask depends on that list. Afterwards FinishTask updates the raw files and the
// export order. The free functions look through the open save and preprocess tasks to tell whether
// a file is in use, or to carry a new name into them. State shared with the worker is touched only
// under m_nextGuard and m_processingGuard.
const CTaskContextSaveFromQvx& GetContext(const CTask& client) {
    return static_cast<const CTaskContextSaveFromQvx&>(client.GetContext());
}

// Null when no job is at work on the file.
const CTask* FindConversion(const CTaskManager& tasks, const CFileSpec& file) {
    const auto isTheFile = [&file](const CFileSpec& source) { return source.IsEqual(file); };
    for (const CTask* task : tasks.GetOpenTasks(TaskKind::kSave)) {
        // Jobs that only wait don't count, and a layered job counts for each of its files.
        if (task->GetState() == kTaskActive && std::ranges::any_of(GetContext(*task).m_files, isTheFile))
            return task;
    }
    for (const CTask* task : tasks.GetOpenTasks(TaskKind::kPreprocess)) {
        const auto& context = static_cast<const CTaskContextPreprocess&>(task->GetContext());
        if (task->GetState() == kTaskActive && isTheFile(context.m_file)) return task;
    }
    return nullptr;
}

}  // namespace

// Looks at open jobs in whatever state, so one that still waits also claims its destination.
bool IsSaveDestination(const CTaskManager& tasks, const CFileSpec& file) {
    return std::ranges::any_of(tasks.GetOpenTasks(TaskKind::kSave), [&file](const CTask* task) {
        return GetContext(*task).m_destination.IsEqual(file);
    });
}

bool IsSaveSource(const CTaskManager& tasks, const CFileSpec& file) {
    return std::ranges::any_of(tasks.GetOpenTasks(TaskKind::kSave), [&file](const CTask* task) {
        return std::ranges::any_of(GetContext(*task).m_files,
                                   [&file](const CFileSpec& source) { return source.IsEqual(file); });
    });
}

std::optional<CFileSpec> FindTemporarySource(const CTaskManager& tasks) {
    for (const CTask* task : tasks.GetOpenTasks(TaskKind::kSave)) {
        const std::vector<CFileSpec>& files = GetContext(*task).m_files;
        // The first temporary file of the first job that has one is returned, as a copy that stays
        // valid when the job goes.
        const auto found = std::ranges::find_if(files, &CFileSpec::IsTempFile);
        if (found != files.end()) return *found;
    }
    return std::nullopt;
}

bool IsBeingConverted(const CTaskManager& tasks, const CFileSpec& file) {
    return FindConversion(tasks, file) != nullptr;
}

void WaitForConversions(CTaskManager& tasks, const CFileSpec& file) {
    // The search starts afresh after each wait, because another job may have started on the same
    // file meanwhile.
    while (const CTask* task = FindConversion(tasks, file))
        tasks.WaitForTask(task->GetId(), true);
}

void FollowRename(const CTaskManager& tasks, const CFileSpec& from, const CFileSpec& to) {
    const auto follow = [&](CFileSpec& file) {
        if (file.IsEqual(from)) file = to;
    };
    for (const CTask* task : tasks.GetOpenTasks(TaskKind::kSave)) {
        auto& context = static_cast<CTaskContextSaveFromQvx&>(task->GetContext());
        // An export order keeps its own list of sources, which has to follow the rename as well.
        if (context.m_options.exportJob) context.m_options.exportJob->RenameSource(from, to);
        // Changed even for a running job: the worker reads its own copy in m_sources and finds
        // renamed files through FindPictures, while FinishTask uses this list.
        std::ranges::for_each(context.m_files, follow);
    }
    for (const CTask* task : tasks.GetOpenTasks(TaskKind::kPreprocess)) {
        auto& context = static_cast<CTaskContextPreprocess&>(task->GetContext());
        // Unlike a save job, a preprocess job that has started keeps the name it began with.
        if (task->GetState() == kTaskNotStarted) follow(context.m_file);
    }
}

void CTaskServerSaveFromQvx::LoadTaskThumbnail(CTask& client) {
    auto& context = static_cast<Context&>(client.GetContext());
    auto* const colors = dynamic_cast<CColorManager*>(m_flow.GetImageData().GetColorManager());
    for (const auto& setting : context.m_settings) {
        // Without a setting or an active colour manager no names are noted, and HasProfiles then
        // has nothing to object to.
        if (!setting || !colors || !colors->IsActive(false)) continue;
        // A profile that can't be found now is left out, so only one that disappears later makes
        // the job fail.
        for (const std::string& name :
             GetConversionProfiles(*setting->GetCorrection(), m_flow.GetPreferences()))
            if (!IsProfileMissing(name, *colors)) context.m_profiles.push_back(name);
    }
    if (!GetContext(client).m_files.empty()) LoadThumbnail(client, GetContext(client).m_files.front());
}

// The worker may not look at the other jobs.
TaskResult CTaskServerSaveFromQvx::CheckTask(CTask& client) {
    // The worker gets a copy, so that FollowRename can change the context's list while the job
    // runs.
    m_sources = GetContext(client).m_files;
    std::optional<NextJob> next;
    for (const CTask* task : GetManager().GetOpenTasks(TaskKind::kSave)) {
        // Passes over this job and those already started, to reach the first one that waits.
        if (task == &client || task->GetState() != kTaskNotStarted) continue;
        const Context& context = GetContext(*task);
        // Only a single capture with a setting, developed in memory, is worth beginning ahead. The
        // size is tested first, so that front has an element.
        if (context.m_files.size() == 1 && !context.m_processInPlace && context.m_settings.front())
            next = NextJob{context.m_files.front(), *context.m_settings.front()->GetDescription()};
        // Stops at the first waiting job even if it does not qualify. With a layered job next and
        // a single capture behind it, nothing is begun ahead.
        break;
    }
    const std::lock_guard guard(m_nextGuard);
    // An empty value is stored as well, which removes a candidate left from an earlier job.
    m_next = std::move(next);
    return TaskResult::kOK;
}

void CTaskServerSaveFromQvx::OnProgress(CTask& client) {
    std::unique_lock lock(m_processingGuard);
    const std::optional<Processing> processing = m_processing;
    // Unlocked before anything is shown, so that the worker does not wait for the display.
    lock.unlock();
    if (!processing || client.GetProgress() > processing->range.high) return;
    // Turns the job's progress into that of the development alone: with a range from 0 to 0.667, a
    // job at 0.333 shows the capture half done. Beyond the range, while the picture is being
    // saved, nothing is shown.
    const auto [low, high] = processing->range;
    ShowProcessingProgress(processing->file, (client.GetProgress() - low) / (high - low));
}

void CTaskServerSaveFromQvx::FinishTask(CTask& client) {
    const Context& context = GetContext(client);
    const bool written = client.GetState() == kTaskSucceeded;
    // The files may have been renamed during the job, and setting and thumbnail must go to the
    // right ones.
    const std::vector<CFileSpec> files = context.FindPictures(context.m_files);
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (written && context.m_options.addSettingToFile && context.m_settings[i] &&
            !m_flow.AddSettingToFile(files[i], context.m_destination.GetDisplayName(false),
                                     *context.m_settings[i])) {
            // The picture itself is written, so the job still counts as succeeded and only carries
            // a note.
            client.SetNote(
                GetLocalizedString("Done, but the settings could not be added to the raw file", 62128));
        }
        // Done for failed jobs too, since a capture may have been processed in place before the
        // failure.
        RefreshFile(files[i]);
    }
    if (context.m_options.openWhenDone && m_flow.GetPreferences().GetUseLink()) OpenResult(client);
    EndExport(context, written);
}

void CTaskServerSaveFromQvx::ReleaseTask(CTask& client) {
    const Context& context = GetContext(client);
    {
        const std::lock_guard guard(m_nextGuard);
        // Ends a development begun ahead for this job. One that RunTask has already taken over is
        // no longer found here.
        if (m_nextBegun && !context.m_files.empty() && m_nextBegun->GetFile().IsEqual(context.m_files[0]))
            m_nextBegun->Cancel();
    }
    EndExport(context, false);
}

void CTaskServerSaveFromQvx::OpenResult(CTask& client) {
    // The test makes it possible for FinishTask to call this for failed jobs as well.
    if (client.GetState() == kTaskSucceeded) m_flow.OpenInEditor(GetContext(client).m_destination, true);
}

// A file that was not written leaves its order: it is not listed there, and its capture is not deleted.
void CTaskServerSaveFromQvx::EndExport(const Context& context, bool written) {
    // This copy keeps the order alive while the user is asked and the browser handles it.
    const std::shared_ptr<CExportJob> job = context.m_options.exportJob;
    if (!job) return;
    // Must come before AllDone, as this file may be the last one the order was waiting for.
    written ? job->SetDone(context.m_destination) : job->RemoveFile(context.m_destination);
    // An order that the end of the program has cut short is not handed in.
    CThumbnailHandler* browser = m_flow.GetThumbnailHandler();
    if (!browser || !GetManager().IsRunning() || !job->AllDone() || !job->GetSourceFile(0)) return;
    if (job->GetDeleteSources()) {
        // The answer replaces the order's own wish before the browser sees it, so a no keeps the
        // captures.
        job->SetDeleteSources(
            gMessageFactory->AskYesNo("Brisel export job completed - delete associated Qvx files?"));
    }
    browser->OnExportJobFileSaved(*job);
}
