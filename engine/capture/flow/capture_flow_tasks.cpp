// The background tasks that the controller queues.

#include "engine/camera/calibration/task_server_read_calibrations.h"
#include "engine/camera/camera.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/capture/task_servers/task_server_image_file_reader.h"
#include "engine/capture/task_servers/task_server_preprocess.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/export/export_job.h"
#include "engine/rawfiles/tasks/task_manager.h"

namespace {

using ReaderContext = CTaskContextImageFileReader;

// Queues the background work and looks after it while it runs. RegisterTaskServers has to come
// first, because the other methods use m_pTaskManager without a check. The queue methods build a
// context and hand it to StartTask; those that decline a request return 0. PollTasks is meant to
// be called repeatedly: it reports changes, deletes captures that no save needs any longer, and
// asks for this many thumbnails once no task is open.
constexpr std::int32_t kThumbnailsPerPoll = 4;

// Finds out by trying: the new file is dropped at once, and an exception becomes a log line and
// false.
bool CanWrite(const CFileSpec& file) try {
    // Without a commit it leaves no trace.
    gStreamFactory->MakeNewFile(file);
    return true;
} catch (const std::exception& failure) {
    DebugLog(kDebugLogAlways, "%s cannot be written: %s", file.GetFullPath().c_str(), failure.what());
    return false;
}

}  // namespace

void CCaptureFlow::RegisterTaskServers(std::unique_ptr<CTaskManager> manager,
                                       std::unique_ptr<CImageData> saveImageData) {
    m_pTaskManager = std::move(manager);
    m_pTaskManager->RegisterServer(std::make_unique<CTaskServerSaveFromQvx>(std::move(saveImageData), *this));
    m_pTaskManager->RegisterServer(std::make_unique<CTaskServerPreprocess>(*this));
    m_pTaskManager->RegisterServer(std::make_unique<CTaskServerImageFileReader>());
    m_pTaskManager->RegisterServer(std::make_unique<CTaskServerReadCalibrations>());
    // The camera gets a plain pointer, while m_pTaskManager remains the owner.
    if (m_pCamera) m_pCamera->SetTaskManager(m_pTaskManager.get());
}

std::uint32_t CCaptureFlow::StartTask(std::unique_ptr<CTaskContext> context, const std::string& title) {
    // Read before the context is moved into the task manager, after which it is no longer
    // available here.
    const bool unseen = context->GetKind() == TaskKind::kReadImageFiles;
    if (auto* save = dynamic_cast<CTaskContextSaveFromQvx*>(context.get())) {
        // Both notes describe the destination as it is at queueing time. They are taken before
        // CreateTask, so this task itself cannot count as the one already saving there.
        save->m_replaced = gStreamFactory->GetFileVersion(save->m_destination);
        save->m_replacesSaved = IsSaveDestination(*m_pTaskManager, save->m_destination);
    }
    // Cuts one leading colon at most: ":Export" becomes "Export", and "::a" becomes ":a".
    const std::uint32_t id =
        m_pTaskManager->CreateTask(std::move(context), title.substr(title.starts_with(':') ? 1 : 0));
    if (!unseen) ShowTaskWindow(true);
    return id;
}

std::uint32_t CCaptureFlow::QueueReadThumbnail(const CFileSpec& file) {
    CRawImageFile* image = FindInBrowser(file);
    return image ? QueueReadThumbnail(*image, *m_pThumbnailHandler) : 0;
}

std::uint32_t CCaptureFlow::QueueReadThumbnail(CRawImageFile& image, CThumbnailHandler& owner) {
    if (image.IsThumbnailRequested()) return 0;
    // Marked before queueing, so a second request for the same image returns 0 instead of starting
    // another task.
    image.SetThumbnailRequested(true);
    auto* colors = dynamic_cast<CColorManager*>(m_imageData.GetColorManager());
    return StartTask(
        std::make_unique<ReaderContext>(owner, colors, ReaderContext::Mode::kThumbnail, image.GetFileSpec()),
        "Read thumbnail");
}

std::uint32_t CCaptureFlow::QueueReadDirectory(const CFileSpec& folder, CThumbnailHandler& owner) {
    return StartTask(std::make_unique<ReaderContext>(owner, nullptr, ReaderContext::Mode::kFolder, folder),
                     "Read directory");
}

std::uint32_t CCaptureFlow::QueuePreprocessTask(const CFileSpec& file, const std::string& name) {
    // Only one may write the full-size image into a file.
    ForgetCaptures(file);
    return StartTask(std::make_unique<CTaskContextPreprocess>(file), "Preprocess " + name);
}

std::uint32_t CCaptureFlow::QueueSaveTask(const CFileSpec& source, const CFileSpec& target,
                                          std::unique_ptr<CImageSetting> setting,
                                          const SaveOptions& options) {
    // A file is never saved over its source. When the target is refused, the export job has to
    // forget it too, as no task will ever produce it.
    if (target.IsEqual(source) || !CanWrite(target)) {
        if (options.exportJob) options.exportJob->RemoveFile(target);
        return 0;
    }
    // Applies only when the settings on screen are to be saved. A failure to store them is logged
    // and does not stop the save.
    if (!setting && IsCurrentImage(source)) {
        m_pShown->KeepSetup();
        // The file's list will only have a note of what was saved.
        StoreChangedSettingsIfPossible();
    }
    auto context = std::make_unique<CTaskContextSaveFromQvx>(target, options);
    // Without a given setting, the present ones are copied now, so later changes on screen do not
    // reach the waiting task.
    context->AddFile(source, setting ? std::move(setting) : m_imageData.MakeImageSetting());
    context->m_processInPlace = m_preferences.GetSaveProcessedData();
    // Processing in place writes into the source, so its captures are let go first, as in
    // QueuePreprocessTask.
    if (context->m_processInPlace) ForgetCaptures(source);
    return StartTask(std::move(context), target.GetDisplayName(true));
}

void CCaptureFlow::PollTasks() {
    if (!m_pTaskManager->IsRunning()) return;
    const bool changed = m_pTaskManager->PollTasks();
    // The flag is asked first so that it is taken at each poll. In the other order, a true changed
    // would skip it and cause a second report at the next poll.
    if (m_pTaskManager->TakeChangedFlag1() || changed) OnTasksChanged();
    // An entry goes only if no save reads the file and its removal succeeds. Otherwise it stays
    // and is tried again at the next poll.
    std::erase_if(m_capturesToSave, [this](const CFileSpec& file) {
        return !IsSaveSource(*m_pTaskManager, file) && gStreamFactory->RemoveFile(file);
    });
    if (m_pThumbnailHandler && !m_pTaskManager->HasOpenTasks())
        m_pThumbnailHandler->QueueThumbnailReads(kThumbnailsPerPoll);
}
