#include "engine/capture/task_servers/task_server_image_file_reader.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

using Context = CTaskContextImageFileReader;

constexpr std::int32_t kFilesPerPiece = 16;

Context& GetContext(const CTask& client) {
    return static_cast<Context&>(client.GetContext());
}

void LogStep(const char* step, const CTask& client) {
    DebugLog(kDebugLogTasks, "CTaskServerImageFileReader::%s pTask:0x%lx  taskID:%u name:%s\n", step,
             GetLogAddress(client), client.GetId(), client.GetName().c_str());
}

void LogCancel(const char* step, const CTask& client, TaskState state) {
    DebugLog(kDebugLogTasks, "%s was cancelled pTask:0x%lx taskID:%u fState:%i name:%s\n", step,
             GetLogAddress(client), client.GetId(), state, client.GetName().c_str());
}

void ReadListedFile(const Context& context, const CFileSpec& file, FolderContents& contents) try {
    const std::optional<FileTimes> times = context.m_handler.GetFileTimes(file);
    if (!times) return;
    const auto listed = context.m_listedDates.find(file.GetFullPath());
    if (listed != context.m_listedDates.end() && listed->second.IsEqual(times->modified)) {
        contents.unchanged.push_back(file);
        return;
    }
    std::unique_ptr<CRawImageFile> image = CThumbnailHandler::ReadImage(file, *times);
    if (image && (image->GetFileKind() == RawFileKind::kDNG) == context.m_wantsDNG) {
        contents.images.push_back(std::move(image));
    }
} catch (const std::exception& failure) {
    // One unreadable file must not hide the rest of the folder.
    DebugLog(kDebugLogAlways, "%s was not listed: %s", file.GetFullPath().c_str(), failure.what());
}

void ClearRequest(const Context& context) {
    if (CRawImageFile* image = context.m_handler.FindImage(context.m_fileSpec))
        image->SetThumbnailRequested(false);
}

// Another browser's change of folder ends the reading for both. Its cell asks anew once it is painted.
void AskAgain(const Context& context) {
    if (context.m_mode != Context::Mode::kThumbnail) return;
    ClearRequest(context);
    context.m_handler.InvalidateIcon(context.m_fileSpec);
}

}  // namespace

CTaskContextImageFileReader::CTaskContextImageFileReader(CThumbnailHandler& handler,
                                                         CColorManager* colorManager, Mode mode,
                                                         const CFileSpec& fileSpec)
    : CTaskContext(TaskKind::kReadImageFiles),
      m_handler(handler),
      m_pColorManager(colorManager),
      m_mode(mode),
      m_fileSpec(fileSpec) {}

CTaskContextImageFileReader::~CTaskContextImageFileReader() = default;

TaskResult CTaskServerImageFileReader::CheckTask(CTask& client) {
    Context& context = GetContext(client);
    if (context.m_mode != Context::Mode::kFolder) return TaskResult::kOK;
    context.m_wantsDNG = context.m_handler.ShowsDNG();
    context.m_listedDates.clear();
    for (std::int32_t i = 0; const CRawImageFile* image = context.m_handler.GetImage(i, ImageList::kFull);
         ++i) {
        context.m_listedDates[image->GetFileSpec().GetFullPath()] = image->GetFileDate();
    }
    return TaskResult::kOK;
}

TaskResult CTaskServerImageFileReader::RunTask(CTask& client) {
    LogStep("RunTask:ENTRY", client);
    const bool folder = GetContext(client).m_mode == Context::Mode::kFolder;
    const TaskResult result = folder ? ReadDirectory(client) : ReadThumbnail(client);
    LogStep("SignalTaskDone:", client);
    LogStep("RunTask:DONE", client);
    return result;
}

TaskResult CTaskServerImageFileReader::ReadDirectory(CTask& client) {
    LogStep("ReadDirectory:ENTRY", client);
    Context& context = GetContext(client);
    context.m_contents.folder = context.m_fileSpec;
    const std::vector<CFileSpec> files =
        gStreamFactory->ListFiles(context.m_fileSpec, {"qvx", "ibi", "raw", "dng"}, true);
    // Each piece has contents of its own, so the order is the folder's on any number of threads.
    const auto count = static_cast<std::int32_t>(files.size());
    std::vector<FolderContents> pieces(count / kFilesPerPiece + 1);
    const auto readPiece = [&](std::int32_t first, std::int32_t end) {
        for (std::int32_t i = first; i < end; ++i)
            ReadListedFile(context, files[i], pieces[first / kFilesPerPiece]);
    };
    const auto keepGoing = [&](std::int32_t done) {
        SendProgress(static_cast<float>(done) / std::max(count, 1));
        return !IsCancelled();
    };
    context.m_cancelled = !ParallelFor(0, count, kFilesPerPiece, readPiece, keepGoing) || IsCancelled();
    if (context.m_cancelled)
        LogCancel("CTaskServerImageFileReader::ReadDirectory: halted", client, kTaskActive);
    for (FolderContents& piece : pieces) {
        std::ranges::move(piece.unchanged, std::back_inserter(context.m_contents.unchanged));
        std::ranges::move(piece.images, std::back_inserter(context.m_contents.images));
    }
    LogStep("ReadDirectory:DONE", client);
    return TaskResult::kOK;
}

TaskResult CTaskServerImageFileReader::ReadThumbnail(CTask& client) {
    LogStep("ReadThumbnail:ENTRY", client);
    Context& context = GetContext(client);
    if ((context.m_cancelled = IsCancelled())) {
        LogCancel("1.CTaskServerImageFileReader::ReadThumbnail: SKIPPED", client, kTaskActive);
        return TaskResult::kOK;
    }
    // Opening a file that has vanished would make an empty one.
    if (!gStreamFactory->FileExists(context.m_fileSpec)) return TaskResult::kFailed;
    std::vector<std::uint8_t> pixels(kThumbnailBytes);
    std::int32_t width = kThumbnailSide;
    std::int32_t height = kThumbnailSide;
    bool fromCache = false;
    const RawFileStatus status =
        CThumbnailHandler::MakeImage(context.m_fileSpec)
            ->GetThumbnailImage(width, height, pixels, fromCache, context.m_pColorManager);
    LogStep("ReadThumbnail:DONE", client);
    return static_cast<TaskResult>(status);
}

void CTaskServerImageFileReader::FinishTask(CTask& client) {
    LogStep("FinishTask:ENTRY", client);
    Context& context = GetContext(client);
    const bool folder = context.m_mode == Context::Mode::kFolder;
    // A task that has failed stays in the list; what it has found does not.
    FolderContents contents = std::exchange(context.m_contents, {});
    context.m_listedDates.clear();
    if (context.m_cancelled || client.GetStatusText() == kTaskCancelledText) {
        LogCancel("CTaskServerImageFileReader::FinishTask: SKIPPED", client, client.GetState());
        AskAgain(context);
    } else if (!folder) {
        // A file whose thumbnail cannot be read keeps its mark and is not tried again.
        if (client.GetState() == kTaskSucceeded) ClearRequest(context);
        context.m_handler.RefreshFile(context.m_fileSpec, true, true);
    } else if (client.GetState() == kTaskSucceeded) {
        context.m_handler.OnReaderFinished(std::move(contents));
    }
    LogStep("FinishTask:DONE", client);
}

void CTaskServerImageFileReader::ReleaseTask(CTask& client) {
    AskAgain(GetContext(client));
}
