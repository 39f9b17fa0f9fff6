#include "Win/Source/service/scanner/line_graph.h"

#include <algorithm>

#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr int kFullScale = 0x3FFF;
constexpr int kGridRows = 4;
constexpr COLORREF kChannelColours[] = {RGB(235, 90, 80), RGB(90, 200, 110), RGB(100, 150, 250)};

}  // namespace

void CLineGraph::SetLine(std::span<const std::uint16_t> samples) {
    m_samples.assign(samples.begin(), samples.end());
    Invalidate(false);
}

// Each column runs from the lowest to the highest of its pixels, so that a single faulty one shows.
std::vector<CPoint> CLineGraph::TraceChannel(int channel, CSize size) const {
    const std::size_t pixels = m_samples.size() / 3;
    const auto toRow = [&](int level) {
        return (kFullScale - std::min(level, kFullScale)) * (size.cy - 1) / kFullScale;
    };
    std::vector<CPoint> points;
    for (int x = 0; x < size.cx; ++x) {
        int lowest = UINT16_MAX;
        int highest = -1;
        for (std::size_t pixel = x * pixels / size.cx; pixel < (x + 1) * pixels / size.cx; ++pixel) {
            lowest = std::min<int>(lowest, m_samples[3 * pixel + channel]);
            highest = std::max<int>(highest, m_samples[3 * pixel + channel]);
        }
        if (highest >= 0) points.insert(points.end(), {{x, toRow(lowest)}, {x, toRow(highest)}});
    }
    return points;
}

void CLineGraph::OnPaint() {
    CPaintDC dc(this);
    const CRect area = GetClientRect();
    dc.FillSolidRect(area, Look::kField);
    for (int row = 1; row < kGridRows; ++row) {
        const int y = row * area.Height() / kGridRows;
        dc.FillSolidRect(CRect(0, y, area.right, y + 1), Look::kLine);
    }
    if (m_samples.empty()) return;
    for (int channel = 0; channel < 3; ++channel) {
        CPen pen(PS_SOLID, 1, kChannelColours[channel]);
        CPen* former = dc.SelectObject(&pen);
        dc.Polyline(TraceChannel(channel, area.Size()));
        dc.SelectObject(former);
    }
}
