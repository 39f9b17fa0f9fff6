/*
 * Develops one stored capture at full size as a background task. RunTask turns away missing and
 * write-protected files, then calls ProcessCapture without an output buffer, so that the result
 * goes into the capture's own file. FinishTask afterwards refreshes the browser and the preview,
 * whatever the outcome.
 */
#include "engine/capture/task_servers/task_server_preprocess.h"

#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

const CFileSpec& GetFile(const CTask& client) {
    return static_cast<const CTaskContextPreprocess&>(client.GetContext()).m_file;
}

}  // namespace

void CTaskServerPreprocess::LoadTaskThumbnail(CTask& client) {
    LoadThumbnail(client, GetFile(client));
}

TaskResult CTaskServerPreprocess::RunTask(CTask& client) {
    CProgressBackground progress(this);
    if (!gStreamFactory->FileExists(GetFile(client))) {
        SendStatus(GetCatalogueText(kMessMiscErrors, kFileNotOpenedText).c_str());
        return TaskResult::kCancelled;
    }
    if (gStreamFactory->IsMarkedReadOnly(GetFile(client))) {
        SendStatus(GetLocalizedString("A write-protected file is not changed.", 64523));
        return TaskResult::kCancelled;
    }
    CRawImageFile file(GetFile(client));
    const bool processed = ProcessCapture(file, {}, nullptr, progress);
    // ProcessCapture returns false for a failure and a cancellation alike, so the progress is
    // asked first. Both end as kCancelled, and the status text alone tells them apart.
    SendStatus(progress.CheckCancel() ? kTaskCancelledText : processed ? "" : kTaskFailedText);
    return processed ? TaskResult::kOK : TaskResult::kCancelled;
}

void CTaskServerPreprocess::OnProgress(CTask& client) {
    ShowProcessingProgress(GetFile(client), client.GetProgress());
}

void CTaskServerPreprocess::FinishTask(CTask& client) {
    RefreshFile(GetFile(client));
}

void CTaskServerPreprocess::OpenResult(CTask& client) {
    m_flow.PreprocessFile(GetFile(client));
}
