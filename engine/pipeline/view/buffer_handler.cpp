/*
 * Feeds a converter's worker one rectangle at a time through a request queue and takes its answers
 * from a result queue. m_rcPending is what the worker has now, and m_Regions is what waits behind
 * it. PollResults has to be called again and again: it books a finished rectangle, sends the next,
 * and when nothing is left turns to the whole image or to the parent's outstanding work.
 */
#include "engine/pipeline/view/buffer_handler.h"

#include <algorithm>

#include "engine/pipeline/view/image_converter.h"

namespace {

CXRect Join(const CXRect& a, const CXRect& b) {
    // Only the first may be empty, as the start of a union; queued rectangles never are, since
    // QueueRegion turns empty ones away.
    if (a.IsEmpty()) return b;
    return {std::min(a.m_left, b.m_left), std::min(a.m_top, b.m_top), std::max(a.m_right, b.m_right),
            std::max(a.m_bottom, b.m_bottom)};
}

bool Overlap(CXRect a, const CXRect& b) {
    a.Intersect(b);
    return !a.IsEmpty();
}

}  // namespace

CBufferHandler::CBufferHandler(CImageConverter& converter, CBufferHandler* parent,
                               std::unique_ptr<CRegion> region, std::unique_ptr<CThreadMessageQueue> requests,
                               std::unique_ptr<CThreadMessageQueue> results)
    : m_converter(converter),
      m_pParent(parent),
      m_pRegion(std::move(region)),
      m_pRequestQueue(std::move(requests)),
      m_pResultQueue(std::move(results)) {
    m_converter.SetOwner(this);
    m_converter.SetCommandQueue(m_pRequestQueue.get());
    m_converter.SetReplyQueue(m_pResultQueue.get());
}

CBufferHandler::~CBufferHandler() {
    // The queues are destroyed with this object while the converter lives on, so it must not keep
    // pointers to them.
    m_converter.SetOwner(nullptr);
    m_converter.SetCommandQueue(nullptr);
    m_converter.SetReplyQueue(nullptr);
}

// The last reply ends a DrainQueue that would otherwise wait for ever.
void CBufferHandler::RunWorker() {
    const CThreadMessage quit(kThreadCommandQuit);
    try {
        m_converter.RunLoop();
    } catch (...) {
        m_pResultQueue->PutMessage(quit);
        throw;
    }
    m_pResultQueue->PutMessage(quit);
}

void CBufferHandler::RequestQuit() {
    m_pRequestQueue->PutMessage(CThreadMessage(kThreadCommandQuit));
}

bool CBufferHandler::IsWholeImage(const CXRect& rect) const {
    return rect.IsEqual(m_converter.GetImageRect());
}

bool CBufferHandler::AddRegion(const CXRect& rect, bool queueIfRefused) {
    const bool finished = m_pRegion->ContainsRect(rect);
    if (!finished && queueIfRefused) QueueRegion(rect);
    m_bActive = true;
    return finished;
}

void CBufferHandler::QueueRegion(const CXRect& rect, bool handBack) {
    if (rect.IsEmpty()) return;
    // The parent gets the same area in its own coordinates, even when this handler drops the
    // rectangle below as already pending.
    if (m_pParent) m_pParent->AddRegion(m_converter.ImageToOffscreenRect(rect), true);
    if (m_rcPending.Contains(rect.m_left, rect.m_top, rect.m_right, rect.m_bottom)) return;
    // Draining empties m_rcPending, so the whole image is sent at once instead of waiting in
    // m_Regions.
    if (IsWholeImage(rect)) DrainQueue(handBack);
    if (!m_rcPending.IsEmpty()) return Append(rect);
    m_rcPending = rect;
    m_pRequestQueue->PutMessage(CThreadMessage(kThreadCommandUpdateRect, rect));
}

// Grows the first waiting rectangle that overlaps, which keeps its turn: columns 0 to 10 and 5 to
// 20 become 0 to 20. The result may then overlap others in the list.
void CBufferHandler::Append(const CXRect& rect) {
    const auto overlapping =
        std::ranges::find_if(m_Regions, [&](const CXRect& queued) { return Overlap(queued, rect); });
    if (overlapping == m_Regions.end()) {
        m_Regions.push_back(rect);
    } else {
        *overlapping = Join(*overlapping, rect);
    }
}

void CBufferHandler::StartNextRegion() {
    if (m_Regions.empty()) return;
    // Copied and removed first, because QueueRegion may itself add to the list.
    const CXRect next = m_Regions.front();
    m_Regions.erase(m_Regions.begin());
    QueueRegion(next);
}

CXRect CBufferHandler::PollResults() {
    CXRect finished;
    CThreadMessage result;
    // Doesn't wait. Without a message the command stays that of an empty one, and nothing is
    // booked.
    m_pResultQueue->GetMessage(result, false);
    if (result.GetCommand() == kThreadCommandUpdateRect) {
        finished = result.GetRect();
        m_rcPending = {};
        if (!finished.IsEmpty()) m_pRegion->AddRect(finished);
    }
    // Also after DrainQueue, which leaves the queued rectangles without a result to wait for.
    if (m_rcPending.IsEmpty()) StartNextRegion();
    // Called for its effect: an active handler that has run out of work queues the whole image
    // here. Only if it is still idle after that does it look to the parent.
    NeedsWholeImage();
    if (IsIdle()) TakeOverFromParent();
    return finished;
}

void CBufferHandler::DrainQueue(bool handBack) {
    if (m_rcPending.IsEmpty()) return;
    m_rcPending = {};
    CThreadMessage result;
    if (!IsWorkerRunning()) {
        // Nobody would answer: take the request back.
        while (m_pRequestQueue->GetMessage(result, false) || m_pResultQueue->GetMessage(result, false)) {
        }
        return;
    }
    // The worker's answers come in order, so all that arrive before the reply to the cancel belong
    // to the old request. A quit ends the wait too, as a worker that has left its loop sends
    // nothing more.
    m_pRequestQueue->PutMessage(CThreadMessage(kThreadCommandCancel));
    while (result.GetCommand() != kThreadCommandCancel && result.GetCommand() != kThreadCommandQuit) {
        result = {};
        m_pResultQueue->GetMessage(result, true);
        if (handBack && !result.GetRect().IsEmpty()) m_pRegion->AddRect(result.GetRect());
    }
}

void CBufferHandler::Reset(bool requeueWholeImage) {
    m_pRegion->Clear();
    m_Regions.clear();
    m_bActive = false;
    // Without handing back, or the interrupted rendering would put its part into the region just
    // cleared.
    DrainQueue(false);
    if (requeueWholeImage) AddRegion(m_converter.GetImageRect(), true);
}

CXRect CBufferHandler::GetPendingBounds() {
    CXRect bounds = m_rcPending;
    for (const CXRect& queued : m_Regions)
        bounds = Join(bounds, queued);
    if (bounds.IsEmpty()) TakeOverFromParent();
    return bounds;
}

// Climbs the whole chain, since an idle parent asks its own parent in GetPendingBounds. What it
// finds there is queued for the parent's next call, not returned in this one.
void CBufferHandler::TakeOverFromParent() {
    if (!m_pParent) return;
    const CXRect bounds = m_pParent->GetPendingBounds();
    if (!bounds.IsEmpty()) QueueRegion(m_converter.OffscreenToImageRect(bounds));
}

bool CBufferHandler::HasPendingRegions(bool countWholeImage) const {
    return !m_Regions.empty() || (!m_rcPending.IsEmpty() && (countWholeImage || !IsWholeImage(m_rcPending)));
}

bool CBufferHandler::NeedsWholeImage() {
    // The order matters: AddRegion queues and activates, so it may run only for a handler that is
    // active and idle.
    return m_bActive && IsIdle() && !AddRegion(m_converter.GetImageRect(), true);
}

bool CBufferHandler::OffersWholeImage() const {
    return m_bActive && !m_pRegion->ContainsRect(m_converter.GetImageRect());
}
