/*
 * Develops stored captures for the task servers and keeps the task list, browser and preview up to
 * date. ProcessCapture waits for the capture lock and then calls Render, which passes the work to
 * the camera and turns exceptions into false. A caller that already holds the lock uses Render
 * directly. The browser may be absent, so its pointer is tested before use.
 */
#include "engine/capture/task_servers/task_server_raw_files.h"

#include <algorithm>

#include "engine/camera/camera.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"

namespace {

constexpr std::int32_t kTaskThumbnailSide = 75;

// The file's thumbnail comes in its own size; this picks every n-th pixel of it.
void Shrink(std::span<std::uint8_t> rgb, std::int32_t& width, std::int32_t& height) {
    // Rounds up so that the longer side fits: 160 by 120 gives a step of 3 and a result of 54 by
    // 40. The copy works in place because the write position never gets ahead of the pixel being
    // read.
    const std::int32_t step = (std::max(width, height) + kTaskThumbnailSide - 1) / kTaskThumbnailSide;
    if (step <= 1) return;
    auto out = rgb.begin();
    for (std::int32_t y = 0; y < height; y += step) {
        for (std::int32_t x = 0; x < width; x += step) {
            for (int channel = 0; channel < 3; ++channel)
                *out++ = rgb[3 * (y * width + x) + channel];
        }
    }
    width = (width + step - 1) / step;
    height = (height + step - 1) / step;
}

}  // namespace

bool CTaskServerRawFiles::ProcessCapture(CRawImageFile& file, std::span<std::uint16_t> output,
                                         const CXRect* region, CProgress& progress) {
    SendStatus("Waiting");
    const CMutexProtector onlyOne(GetManager().GetLock(TaskLock::kCapture));
    // Checked after the lock is obtained, since the wait can be long and the camera may be gone or
    // the job cancelled by then. Render relies on this check and does not repeat it.
    if (!m_flow.GetCamera() || progress.CheckCancel()) return false;
    SendStatus("Processing...");
    return Render(file, output, region, progress);
}

bool CTaskServerRawFiles::Render(CRawImageFile& file, std::span<std::uint16_t> output, const CXRect* region,
                                 CProgress& progress) try {
    // The raw file lock is passed on and not taken here, so the camera can decide when to hold it.
    return m_flow.GetCamera()->RenderRawFile(output, file, &progress,
                                             &GetManager().GetLock(TaskLock::kRawFile), region);
} catch (const std::exception& failure) {
    DebugLog(kDebugLogAlways, "%s was not processed: %s", file.GetBaseName().c_str(), failure.what());
    return false;
}

void CTaskServerRawFiles::LoadThumbnail(CTask& client, const CFileSpec& file) try {
    if (!gStreamFactory->FileExists(file)) return;
    CRawImageFile image(file);
    if (!image.IsKnownRawFile()) return;
    std::vector<std::uint8_t> pixels(kThumbnailBytes);
    std::int32_t width = kTaskThumbnailSide;
    std::int32_t height = kTaskThumbnailSide;
    // Asked before the thumbnail is fetched, because fetching may fill the cache. No colour
    // manager is given below, so a thumbnail first made here is dropped again, while one that was
    // cached before stays.
    const bool wasCached = image.IsThumbnailCached();
    bool fromCache = false;
    if (image.GetThumbnailImage(width, height, pixels, fromCache, nullptr) != RawFileStatus::kOK) return;
    // The browser wants its thumbnails in the monitor's colours.
    if (!wasCached) image.InvalidateThumbnail();
    Shrink(pixels, width, height);
    client.SetThumbnail(width, height, pixels);
} catch (const std::exception& failure) {
    // The job does not need its picture, and reports its own errors.
    DebugLog(kDebugLogAlways, "No thumbnail of %s: %s", file.GetName().c_str(), failure.what());
}

void CTaskServerRawFiles::ShowProcessingProgress(const CFileSpec& file, double fraction) {
    if (CThumbnailHandler* browser = m_flow.GetThumbnailHandler()) {
        // The browser gets whole tenths, cut off and not rounded: 0.57 becomes 5, and 10 appears
        // only at the very end.
        browser->SetProcessingProgress(static_cast<std::int16_t>(std::clamp(fraction, 0.0, 1.0) * 10), file);
    }
}

void CTaskServerRawFiles::RefreshFile(const CFileSpec& file) {
    // Reloads just when the preview still shows the unprocessed capture and the file now holds a
    // processed one. The file is opened last, after the cheaper tests and after making sure that
    // it exists, as opening a vanished file would create an empty one.
    if (m_flow.IsCurrentImage(file) && m_flow.IsCurrentUnprocessed() && gStreamFactory->FileExists(file) &&
        !CRawImageFile(file).IsUnprocessedCapture()) {
        m_flow.ReloadCurrentImage();
    }
    if (CThumbnailHandler* browser = m_flow.GetThumbnailHandler()) {
        browser->SetProcessingProgress(CThumbnailHandler::kNoProgress, file);
        browser->RefreshFile(file, false, true);
    }
}
