/*
 * Feeds a single worker with regions of a picture and records which are done. Begin stops the
 * worker, freezes the settings and sets the converter's source and target. After that Continue
 * queues a region and TakeFinished adds the result to m_rendered, by which Continue picks the next
 * one.
 */
#include "Win/Source/preview/view/hires_renderer.h"

#include "Win/Cross/Source/windows/rect_conversion.h"

namespace {

// Few enough that an area which scrolls into view gets its turn soon.
constexpr int kBandRows = 256;
constexpr int kTile = 16;

// Widens the edges outward to multiples of 16, so 5 to 33 becomes 0 to 48. That can reach beyond
// the target, so Continue clips it.
CRect AlignToTiles(const CRect& rect) {
    const auto up = [](int edge) { return (edge + kTile - 1) / kTile * kTile; };
    return {rect.left / kTile * kTile, rect.top / kTile * kTile, up(rect.right), up(rect.bottom)};
}

}  // namespace

CHiresRenderer::CHiresRenderer(const CLineSettings& settings)
    : m_current(settings), m_converter(settings), m_handler(m_converter) {
    m_handler.StartWorker();
}

void CHiresRenderer::Begin(const Job& job, CImageDIB& target) {
    Reset();
    m_job = job;
    m_frozen = std::make_unique<CFrozenSettings>(m_current);
    m_converter.SetSettings(*m_frozen);
    m_converter.SetSource({0, 0, job.sourceSize.cx, job.sourceSize.cy}, job.source);
    m_converter.SetDestination(ToCXRect(target.GetRect()), static_cast<std::int32_t>(target.GetRowBytes()),
                               target.GetBits(), job.mask);
}

void CHiresRenderer::Reset() {
    m_handler.Reset(false);
    m_job = {};
    m_rendered.Clear();
    m_nextBand = 0;
}

void CHiresRenderer::Pause() {
    m_handler.DrainQueue(false);
}

CRect CHiresRenderer::TakeFinished() {
    const CXRect finished = IsWorking() ? m_handler.PollResults() : CXRect();
    if (!finished.IsEmpty()) m_rendered.AddRect(finished);
    return ToCRect(finished);
}

bool CHiresRenderer::IsRendered(const CRect& rect) const {
    return rect.IsRectEmpty() || CRegionPC(rect).SubtractRegion(m_rendered).IsEmpty();
}

CRect CHiresRenderer::GetNextBand() const {
    return {0, m_nextBand, m_job.targetSize.cx, std::min(m_nextBand + kBandRows, m_job.targetSize.cy)};
}

void CHiresRenderer::Continue(const CRect& visible) {
    if (!m_job.source || IsWorking()) return;
    if (!IsRendered(visible))
        return m_handler.QueueRegion(ToCXRect(AlignToTiles(visible) & CRect(CPoint(), m_job.targetSize)),
                                     false);
    // Skips bands already covered by visible areas. A height of 600 gives bands from 0, 256 and
    // 512, and m_nextBand ends at 768.
    while (!IsComplete() && IsRendered(GetNextBand()))
        m_nextBand += kBandRows;
    if (!IsComplete()) m_handler.QueueRegion(ToCXRect(GetNextBand()), false);
}
