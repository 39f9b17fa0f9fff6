/*
 * Reads the raw files of a folder in parallel, or the thumbnail of a single file, and passes the
 * results to the browser's handler. CheckTask first copies what the handler lists into the
 * context, RunTask then reads on the worker, and OnProgress and FinishTask hand over what is
 * ready. The threads share m_pieces under m_guard. Pieces may be finished in any order but are
 * taken strictly from the front, which keeps the files in order of name.
 */
#include "engine/capture/task_servers/task_server_image_file_reader.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "common/clock.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

using Context = CTaskContextImageFileReader;

constexpr std::int32_t kFilesPerPiece = 8;
// Nearly all of the time goes into waiting for the disk, which serves many files at once.
constexpr std::int32_t kFilesAtOnce = 32;
constexpr std::uint64_t kMillisecondsOfAPart = 250;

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

// Runs on several threads at once. It needs no lock of its own, because m_listedDates is filled
// before the reading and cleared after it, and the piece belongs to the calling thread alone.
void ReadListedFile(const Context& context, const CFileSpec& file, FolderContents& contents) try {
    const std::optional<FileTimes> times = context.m_handler.GetFileTimes(file);
    if (!times) return;
    const auto listed = context.m_listedDates.find(file.GetFullPath());
    // A file with the date that is already listed is reported by name and not opened, which saves
    // most of the work when a folder is read again.
    if (listed != context.m_listedDates.end() && listed->second.IsEqual(times->modified)) {
        contents.unchanged.push_back(file);
        return;
    }
    std::unique_ptr<CRawImageFile> image = CThumbnailHandler::ReadImage(file, *times);
    // Comparing the two truth values keeps DNG files when they are wanted and the other kinds when
    // they are not, so a list does not mix them.
    if (image && (image->GetFileKind() == RawFileKind::kDNG) == context.m_wantsDNG) {
        contents.images.push_back(std::move(image));
    }
} catch (const std::exception& failure) {
    // One unreadable file must not hide the rest of the folder.
    DebugLog(kDebugLogAlways, "%s was not listed: %s", file.GetFullPath().c_str(), failure.what());
}

// So that what is listed while the rest is read mostly keeps its place.
std::vector<CFileSpec> ListByName(const CFileSpec& folder) {
    // A multimap, because two files whose names give the same key must both be listed.
    std::multimap<std::string, CFileSpec> files;
    for (const CFileSpec& file : gStreamFactory->ListFiles(folder, {"qvx", "ibi", "raw", "dng"}, true))
        files.emplace(MakeNameKey(file.GetName()), file);
    std::vector<CFileSpec> sorted;
    std::ranges::copy(std::views::values(files), std::back_inserter(sorted));
    return sorted;
}

// The pieces that are read and not yet taken, up to the first that is missing.
FolderContents TakePieces(Context& context) {
    FolderContents contents;
    contents.folder = context.m_fileSpec;
    const std::lock_guard guard(context.m_guard);
    // With pieces 0, 1 and 3 read, this takes 0 and 1 and leaves m_nextPiece at 2. Piece 3 waits
    // until 2 is there, even if that takes until the next call. For a thumbnail task there are no
    // pieces and the result is empty.
    for (; context.m_nextPiece < context.m_pieces.size(); ++context.m_nextPiece) {
        std::optional<FolderContents>& piece = context.m_pieces[context.m_nextPiece];
        if (!piece) break;
        std::ranges::move(piece->unchanged, std::back_inserter(contents.unchanged));
        std::ranges::move(piece->images, std::back_inserter(contents.images));
        piece.reset();
    }
    return contents;
}

void ClearRequest(const Context& context) {
    if (CRawImageFile* image = context.m_handler.FindImage(context.m_fileSpec))
        image->SetThumbnailRequested(false);
}

// The worker read into an object of its own, and the listed image takes the thumbnail from that
// one here. The image is looked up anew because it may have left the list meanwhile. FinishTask
// calls this just for a task that succeeded without being cancelled, when m_thumbnailReader is
// set.
void HandThumbnailOver(Context& context) {
    CRawImageFile* image = context.m_handler.FindImage(context.m_fileSpec);
    if (!image) return;
    image->TakeThumbnail(*context.m_thumbnailReader, context.m_crop);
    image->SetThumbnailRequested(false);
}

// Another browser's change of folder ends the reading for both. Its cell asks anew once it is painted.
void AskAgain(const Context& context) {
    if (context.m_mode != Context::Mode::kThumbnail) return;
    // The mark goes first: a file that still carries it would not be asked for again when its cell
    // is painted.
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
    // Starting the clock here means that the first part of the list is handed over after 250 ms at
    // the earliest.
    context.m_lastListed = GetTickCount64();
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
    const std::vector<CFileSpec> files = ListByName(context.m_fileSpec);
    const auto count = static_cast<std::int32_t>(files.size());
    {
        const std::lock_guard guard(context.m_guard);
        // Rounds up, so 20 files make 3 pieces, the last with 4 files. The lock is needed because
        // the main thread may already be looking for pieces.
        context.m_pieces.resize((count + kFilesPerPiece - 1) / kFilesPerPiece);
    }
    // The files are read into a local piece without the lock, which is held just for the move into
    // its slot, so slow disk reads block nobody. The slot follows from the first index: files 16
    // to 23 go to slot 2. This needs ranges that start at multiples of kFilesPerPiece.
    const auto readPiece = [&](std::int32_t first, std::int32_t end) {
        FolderContents piece;
        for (std::int32_t i = first; i < end; ++i)
            ReadListedFile(context, files[i], piece);
        const std::lock_guard guard(context.m_guard);
        context.m_pieces[first / kFilesPerPiece] = std::move(piece);
    };
    const auto keepGoing = [&](std::int32_t done) {
        // An empty folder has a count of 0, and the maximum avoids dividing by it.
        SendProgress(static_cast<float>(done) / std::max(count, 1));
        return !IsCancelled();
    };
    const CThreadLimit readers(kFilesAtOnce);
    // The second check catches a cancellation that arrives after the last piece. The task still
    // returns kOK; FinishTask learns of the cancellation from m_cancelled.
    context.m_cancelled = !ParallelFor(0, count, kFilesPerPiece, readPiece, keepGoing) || IsCancelled();
    if (context.m_cancelled)
        LogCancel("CTaskServerImageFileReader::ReadDirectory: halted", client, kTaskActive);
    LogStep("ReadDirectory:DONE", client);
    return TaskResult::kOK;
}

TaskResult CTaskServerImageFileReader::ReadThumbnail(CTask& client) {
    LogStep("ReadThumbnail:ENTRY", client);
    Context& context = GetContext(client);
    // This returns kOK while m_thumbnailReader is still null. FinishTask therefore has to test
    // m_cancelled before it hands anything over.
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
    // The object is kept in the context because FinishTask needs it after this method has ended.
    // The pixel buffer and the sides serve the call below and are then discarded.
    context.m_thumbnailReader = CThumbnailHandler::MakeImage(context.m_fileSpec);
    CRawImageFile& file = *context.m_thumbnailReader;
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
    const RawFileStatus status =
        file.GetThumbnailImage(width, height, pixels, fromCache, context.m_pColorManager);
    if (status == RawFileStatus::kOK) context.m_crop = FindCropInThumbnail(file);
    LogStep("ReadThumbnail:DONE", client);
    return static_cast<TaskResult>(status);
}

void CTaskServerImageFileReader::OnProgress(CTask& client) {
    Context& context = GetContext(client);
    if (GetTickCount64() - context.m_lastListed < kMillisecondsOfAPart) return;
    context.m_handler.OnReaderProgress(TakePieces(context));
    // The clock is read again after the handover, so the time that the browser spends on it does
    // not shorten the next interval.
    context.m_lastListed = GetTickCount64();
}

void CTaskServerImageFileReader::FinishTask(CTask& client) {
    LogStep("FinishTask:ENTRY", client);
    Context& context = GetContext(client);
    const bool folder = context.m_mode == Context::Mode::kFolder;
    // A task that has failed stays in the list; what it has found does not.
    FolderContents contents = TakePieces(context);
    // The pieces must be taken before this. Clearing also drops those behind a gap, which a halted
    // reading can leave.
    context.m_pieces.clear();
    context.m_listedDates.clear();
    // The status text covers a task whose cancellation the worker did not record in m_cancelled.
    if (context.m_cancelled || client.GetStatusText() == kTaskCancelledText) {
        LogCancel("CTaskServerImageFileReader::FinishTask: SKIPPED", client, client.GetState());
        AskAgain(context);
    } else if (!folder) {
        // A file whose thumbnail cannot be read keeps its mark and is not tried again.
        if (client.GetState() == kTaskSucceeded) HandThumbnailOver(context);
        context.m_handler.RefreshFile(context.m_fileSpec, true, true);
    } else if (client.GetState() == kTaskSucceeded) {
        // Holds just the pieces that OnProgress has not passed on already, so the handler has to
        // add them to the earlier parts.
        context.m_handler.OnReaderFinished(std::move(contents));
    }
    LogStep("FinishTask:DONE", client);
}

void CTaskServerImageFileReader::ReleaseTask(CTask& client) {
    AskAgain(GetContext(client));
}
