#pragma once

// Keeps the rectangles of a view that must be rendered again, hands them one at a time to the worker that
// runs an image converter, and collects what is finished in a region. The preview owns one for each converter
// and uses it on the main thread.

#include <array>
#include <memory>
#include <vector>

#include "engine/foundation/geometry/region.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/threads/thread_message.h"

class CImageConverter;

class CBufferHandler {
public:
    virtual ~CBufferHandler();
    CBufferHandler(const CBufferHandler&) = delete;
    CBufferHandler& operator=(const CBufferHandler&) = delete;

    // True when the rectangle is rendered already; otherwise it may be queued. Makes the handler active.
    bool AddRegion(const CXRect& rect, bool queueIfRefused);
    // The whole image interrupts what is being rendered; with `handBack` the part done so far counts as
    // finished.
    void QueueRegion(const CXRect& rect, bool handBack = true);
    // Takes one of the worker's results and gives it more work. Returns the rectangle that was finished.
    CXRect PollResults();
    // Cancels the rectangle that is being rendered and waits until the worker has let go of it.
    void DrainQueue(bool handBack);
    // Forgets all that is finished or queued.
    void Reset(bool requeueWholeImage);

    // The bounds of the outstanding work. Without any, the parent's is taken over for the next time.
    CXRect GetPendingBounds();
    // A rendering of the whole image counts only when asked for.
    bool HasPendingRegions(bool countWholeImage) const;
    // Whether an active, idle handler lacks a part of the image; the whole image is queued then.
    bool NeedsWholeImage();
    // Whether an active handler lacks a part of the image.
    bool OffersWholeImage() const;
    // The bounds of what is finished.
    CXRect GetRegionBounds() const { return m_pRegion->GetBounds(); }

    // An active handler renders the whole image once it has nothing else to do.
    bool IsActive() const { return m_bActive; }

protected:
    // The parent is the handler of a coarser picture, or null. Converter and parent are not owned.
    CBufferHandler(CImageConverter& converter, CBufferHandler* parent, std::unique_ptr<CRegion> region,
                   std::unique_ptr<CThreadMessageQueue> requests,
                   std::unique_ptr<CThreadMessageQueue> results);

    // Whether requests get an answer.
    virtual bool IsWorkerRunning() const = 0;
    // On the worker thread, until the request to quit.
    void RunWorker();
    void RequestQuit();
    std::array<CThreadMessageQueue*, 2> GetQueues() const {
        return {m_pRequestQueue.get(), m_pResultQueue.get()};
    }

private:
    bool IsIdle() const { return m_rcPending.IsEmpty() && m_Regions.empty(); }
    bool IsWholeImage(const CXRect& rect) const;
    void Append(const CXRect& rect);
    void StartNextRegion();
    void TakeOverFromParent();

    CImageConverter& m_converter;
    CBufferHandler* const m_pParent;
    const std::unique_ptr<CRegion> m_pRegion;
    const std::unique_ptr<CThreadMessageQueue> m_pRequestQueue;
    const std::unique_ptr<CThreadMessageQueue> m_pResultQueue;
    bool m_bActive = false;
    // What waits, in the order of arrival, and what the worker has now.
    std::vector<CXRect> m_Regions;
    CXRect m_rcPending;
};
