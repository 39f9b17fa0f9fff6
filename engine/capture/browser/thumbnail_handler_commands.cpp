// What the browser's model does together with the capture controller.

#include <algorithm>
#include <utility>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/pipeline/view/image_cache.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"

namespace {

constexpr std::int32_t kCacheMemoryBytes = 3000000;
// A thumbnail and its two sizes.
constexpr std::int32_t kCacheRecordBytes = kThumbnailBytes + 8;

}  // namespace

// A handler makes the cache just when it isn't the bank handler and no shared cache exists yet. It
// keeps ownership in m_pCache, while gThumbnailCache merely points to it. The flow has to be there
// first, because its task manager supplies the cache's lock.
void CThumbnailHandler::SetCaptureFlow(CCaptureFlow* flow) {
    m_pCaptureFlow = flow;
    if (!flow || m_bIsBankHandler || gThumbnailCache) return;
    m_pCache = std::make_unique<CImageCache>(kCacheMemoryBytes, kCacheRecordBytes,
                                             flow->GetTaskManager().CreateLock());
    gThumbnailCache = m_pCache.get();
}

void CThumbnailHandler::LeaveCaptureFlow() {
    // The member is cleared before the tasks are deleted, so code that reaches this model
    // meanwhile finds no flow. A second call finds null here and returns.
    CCaptureFlow* flow = std::exchange(m_pCaptureFlow, nullptr);
    if (!flow) return;
    // The one that runs uses this model.
    flow->GetTaskManager().DeleteTasks(true);
    if (flow->GetThumbnailHandler() == this) flow->ExchangeThumbnailHandler(nullptr);
    if (flow->GetBankHandler() == this) flow->SetBankHandler(nullptr);
}

// Returns 0 when nothing was queued, be it for want of a flow or because the thumbnail is known.
// QueueThumbnailReads relies on this to count real reads.
std::uint32_t CThumbnailHandler::QueueThumbnailRead(CRawImageFile& image) {
    return m_pCaptureFlow && !image.IsThumbnailKnown() ? m_pCaptureFlow->QueueReadThumbnail(image, *this) : 0;
}

bool CThumbnailHandler::QueueThumbnailReads(std::int32_t count) {
    if (m_bAllThumbnailsQueued) return false;
    // More than the cache can hold would push each other out for ever.
    const std::size_t room = gThumbnailCache ? gThumbnailCache->GetCapacity() : m_VisibleList.size();
    const auto end =
        m_VisibleList.begin() + static_cast<std::ptrdiff_t>(std::min(room, m_VisibleList.size()));
    // Each call walks from the front again, and known thumbnails use up nothing of the count. With
    // ten visible images, the first four known, room for all and a count of 3, it queues the fifth
    // to the seventh and returns true, as three are still to come.
    auto next = m_VisibleList.begin();
    while (next != end && count > 0) {
        if (QueueThumbnailRead(**next++) != 0) --count;
    }
    m_bAllThumbnailsQueued = next == end;
    return !m_bAllThumbnailsQueued;
}

std::int32_t CThumbnailHandler::DeleteTasks() {
    return m_pCaptureFlow ? m_pCaptureFlow->GetTaskManager().DeleteTasks() : 0;
}

void CThumbnailHandler::OpenInfoWindowsOfSelection() {
    for (std::int32_t i = 0; i < GetImageCount(); ++i) {
        if (IsSelected(i)) OpenInfoWindow(GetImage(i)->GetFileSpec());
    }
}

void CThumbnailHandler::Show(const CRawImageFile* image) {
    if (image && m_pCaptureFlow) m_pCaptureFlow->PreprocessFile(image->GetFileSpec());
}

void CThumbnailHandler::OpenFirstSelected() {
    Show(GetFirstSelected());
}

void CThumbnailHandler::StepCurrentImage(bool forward) {
    if (!m_pCaptureFlow) return;
    const std::int32_t current = FindImageIndex(m_pCaptureFlow->GetCurrentImageSpec(), ImageList::kVisible);
    // An image that isn't in the visible list leads to index 0 in either direction. From index 4
    // the step goes to 5 or 3.
    Show(GetImage(current == kNoImage ? 0 : current + (forward ? 1 : -1)));
}

std::vector<CFileSpec> CThumbnailHandler::GetFilesOfScope(JobScope scope) {
    BuildWorkList(scope);
    std::vector<CFileSpec> files;
    // The member list serves as working space and is empty again afterwards.
    while (!m_WorkList.empty())
        files.push_back(PopWorkListFile());
    return files;
}

void CThumbnailHandler::ReloadShownImage() {
    m_pCaptureFlow->ReloadCurrentImage();
}
