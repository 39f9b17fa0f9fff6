/*
 * UpdateRect turns a requested rectangle upright, widens it, lets a RowSource bring the buffer's
 * rows to the size of the view and sends them through the correction to the preview handler, which
 * draws them. The geometry is worked out upright, while requests and replies are in the view's own
 * coordinates. Source and destination have to be set first, as the ratio between buffer and view
 * comes from their rectangles. The chain and its line buffers outlive a rendering and are rebuilt
 * for a wider line or other settings.
 */
#include "engine/pipeline/view/image_converter_offscreen.h"

#include <algorithm>
#include <cmath>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/filters/integral_downsizer.h"
#include "engine/pipeline/filters/resize.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/view/preview_line_handler.h"

namespace {

// The chain is built at least this wide, so that a view growing up to it needs no new one.
constexpr std::int32_t kUsualWidth = 6000;
constexpr std::int32_t kSmallestSide = 16;
// So many rows are drawn before a new command is looked for.
constexpr std::int32_t kRowsBetweenPolls = 40;
constexpr std::int32_t kUnfinishedRows = 5;
// So far sharpening looks around a pixel. Without these pixels every piece of a scrolled picture would have
// edges of its own.
constexpr std::int32_t kSurroundings = 4;

// Moves an edge of the view outwards by the surroundings, and on to where a pixel of the source begins:
// pieces that begin within one would be shifted against each other.
std::int32_t MoveEdge(std::int32_t edge, std::int32_t step, double ratio, std::int32_t end) {
    constexpr std::int32_t farthest = 20;
    const auto missesPixel = [ratio](std::int32_t place) {
        return std::abs(place * ratio - std::round(place * ratio));
    };
    // With edge 103, step -1 and ratio 2.5 this starts at 99, which falls on 247.5 in the source;
    // 98 falls on 245 and is taken.
    std::int32_t best = edge + step * kSurroundings;
    if ((end - best) * step <= 0) return end;
    for (std::int32_t distance = kSurroundings + 1; distance <= farthest; ++distance) {
        const std::int32_t place = edge + step * distance;
        // The margin keeps rounding errors from choosing a farther place, so of equally good ones
        // the nearest stays.
        if (missesPixel(place) < missesPixel(best) - 1e-6) best = place;
        if (place == end) break;
    }
    return best;
}

// Whether cells of whole pixels cover the source but for less than a cell.
bool HasWholeCells(std::int32_t sourceSize, std::int32_t size) {
    // 1202 pixels to 400 give cells of 3 and leave 2, which fits; 1000 to 300 leave 100 and do
    // not. The size must not be 0.
    return sourceSize >= size && sourceSize % size < sourceSize / size;
}

}  // namespace

CImageConverterOffscreen::CImageConverterOffscreen(const CLineSettings& settings) : m_settings(&settings) {}

CImageConverterOffscreen::~CImageConverterOffscreen() = default;

void CImageConverterOffscreen::BuildChain(std::int32_t width) {
    auto handler = std::make_unique<CPreviewLineHandler>(width, *m_settings);
    // Taken before the move, which leaves the local pointer empty.
    m_previewHandler = handler.get();
    m_correction =
        std::make_unique<CLineCorrection>(width, *m_settings, std::move(handler), nullptr, 0.0f, 1.0f, false);
    m_downsizer = std::make_unique<CIntegralDownsizer>(width, width, width, width);
    if (!m_resizer) m_resizer = std::make_unique<CResize>();
    m_sourceLine.resize(3 * std::size_t(width));
    m_line.resize(3 * std::size_t(width));
    m_chainWidth = width;
}

void CImageConverterOffscreen::SetSettings(const CLineSettings& settings) {
    m_settings = &settings;
    // Makes the next UpdateRect build a new chain; the handler of the present one still refers to
    // the former settings.
    m_chainWidth = 0;
}

void CImageConverterOffscreen::SetSource(const CXRect& rect, const std::uint16_t* pixels) {
    m_offscreenRect = rect;
    m_source = pixels;
}

void CImageConverterOffscreen::SetDestination(const CXRect& rect, std::int32_t stride, std::uint8_t* bits,
                                              const CBitMap32Buffer* mask) {
    m_imageRect = rect;
    m_stride = stride;
    m_bits = bits;
    m_mask = mask;
}

// --- Between the view and the buffer ---

bool CImageConverterOffscreen::IsSideways() const {
    const std::int16_t rotation = m_settings->GetDescription()->GetRotation();
    return rotation == 90 || rotation == 270;
}

// The view moved to the origin, with its sides swapped for a quarter turn: 600 by 800 becomes 800
// by 600.
CXRect CImageConverterOffscreen::GetUprightView() const {
    CXRect view(0, 0, m_imageRect.Width(), m_imageRect.Height());
    if (IsSideways()) std::swap(view.m_right, view.m_bottom);
    return view;
}

CXRect CImageConverterOffscreen::ToUprightRect(CXRect rect) const {
    m_settings->GetDescription()->MapRect(true, rect.m_left, rect.m_top, rect.m_right, rect.m_bottom,
                                          m_imageRect.Width(), m_imageRect.Height());
    return rect;
}

CXRect CImageConverterOffscreen::FromUprightRect(CXRect rect) const {
    const CXRect view = GetUprightView();
    m_settings->GetDescription()->MapRect(false, rect.m_left, rect.m_top, rect.m_right, rect.m_bottom,
                                          view.Width(), view.Height());
    return rect;
}

// Pixels of the buffer for each pixel of the view.
double CImageConverterOffscreen::GetRatio() const {
    // The ratio of the widths serves for both directions. The lower limit of 1 avoids a division
    // by zero for an empty view.
    return static_cast<double>(m_offscreenRect.Width()) / std::max(GetUprightView().Width(), 1);
}

CXRect CImageConverterOffscreen::ImageToOffscreenRect(const CXRect& rect) const {
    CXRect offscreen = ToUprightRect(rect).Scaled(GetRatio());
    offscreen.Intersect(m_offscreenRect);
    return offscreen;
}

CXRect CImageConverterOffscreen::OffscreenToImageRect(const CXRect& rect) const {
    CXRect image = FromUprightRect(rect.Divided(GetRatio()));
    image.Intersect(m_imageRect);
    return image;
}

// --- Rendering ---

class CImageConverterOffscreen::RowSource {
public:
    // Brings the pixels of a rectangle of the buffer to a size.
    RowSource(CImageConverterOffscreen& converter, const CXRect& source, std::int32_t width,
              std::int32_t height)
        : m_converter(converter), m_source(source) {
        // 4000 by 3000 pixels to 1000 by 750 make cells of 4 and suit the downsizer; to 1600 by
        // 1200 they leave 800 columns over and need the resizer.
        const bool hasCells = HasWholeCells(source.Width(), width) && HasWholeCells(source.Height(), height);
        if (source.Width() == width) {
            m_method = kCopy;
        } else if (hasCells && GetDebugValue(DebugValue::kPreviewSpline) != 15) {
            m_method = kDownsize;
            converter.m_downsizer->Init(width, source.Width(), source.Height(), height);
        } else {
            m_method = kResize;
            converter.m_resizer->Init(source.Width(), source.Height(), width, height);
        }
    }

    // The next row of the view; null when the source cannot give one.
    const std::uint16_t* GetNext() {
        std::uint16_t* const line = m_converter.m_line.data();
        if (m_method == kCopy) {
            ReadRow(line);
            ++m_row;
            return line;
        }
        // More turns than a cell of the downsizer has rows would never bring a line out.
        for (std::int32_t turn = 0; turn <= m_source.Height(); ++turn) {
            // The resizer may bring out a line without using up the row, as when it enlarges. The
            // row then stays in the buffer for the next turn, and m_row does not move on.
            if (m_rowTaken) ReadRow(m_converter.m_sourceLine.data());
            bool ready = false;
            if (m_method == kResize) {
                m_converter.m_resizer->ProcessLine(m_converter.m_sourceLine.data(), line, m_rowTaken, ready);
            } else {
                ready = m_converter.m_downsizer->ProcessLine(m_converter.m_sourceLine.data(), line) ==
                        CIntegralDownsizer::kLineReady;
            }
            if (m_rowTaken) ++m_row;
            if (ready) return line;
        }
        return nullptr;
    }

private:
    enum Method { kCopy, kResize, kDownsize };

    // Past the end it repeats the last row.
    void ReadRow(std::uint16_t* line) const {
        const std::int32_t y = std::min(m_source.m_top + m_row, m_source.m_bottom - 1);
        // Rows follow each other without padding: in a buffer 3000 pixels wide, row 10 from column
        // 5 begins at pixel 30005, which is sample 90015.
        const std::size_t first = std::size_t(y) * m_converter.m_offscreenRect.Width() + m_source.m_left;
        const std::uint16_t* const row = m_converter.m_source + 3 * first;
        for (std::int32_t i = 0; i < 3 * m_source.Width(); ++i) {
            // Back to 14 bits: 65532 becomes 16383.
            line[i] = row[i] >> 2;
        }
    }

    CImageConverterOffscreen& m_converter;
    const CXRect m_source;
    Method m_method;
    std::int32_t m_row = 0;
    bool m_rowTaken = true;
};

void CImageConverterOffscreen::UpdateRect(const CXRect& requested) {
    if (!m_bits || !m_source) return;
    CXRect rect = requested;
    rect.GrowAndClip(kSmallestSide, kSmallestSide, m_imageRect.m_left, m_imageRect.m_top, m_imageRect.m_right,
                     m_imageRect.m_bottom);
    const CXRect upright = ToUprightRect(rect);
    const CXRect view = GetUprightView();
    // These lines go through the chain, but of them just the upright rectangle is drawn; the rest
    // gives sharpening its surroundings.
    const CXRect lines(MoveEdge(upright.m_left, -1, GetRatio(), view.m_left),
                       MoveEdge(upright.m_top, -1, GetRatio(), view.m_top),
                       MoveEdge(upright.m_right, 1, GetRatio(), view.m_right),
                       MoveEdge(upright.m_bottom, 1, GetRatio(), view.m_bottom));
    CXRect source = lines.Scaled(GetRatio());
    source.Intersect(m_offscreenRect);
    if (source.IsEmpty() || upright.IsEmpty()) return;
    const std::int32_t widest = std::max(source.Width(), lines.Width());
    if (widest > m_chainWidth) BuildChain(std::max(widest, kUsualWidth));

    // The mask and the sharpening take a whole ratio: 2.5 is rounded to 3, and an enlarged view
    // with 0.3 gets 1 instead of 0.
    const std::int32_t ratio = std::max(static_cast<std::int32_t>(std::lround(GetRatio())), 1);
    // Has to follow BuildChain, which may have replaced the handler, and to precede the first
    // line, as it restarts the row count.
    m_previewHandler->Setup({m_bits, m_stride, view.Width(), view.Height()}, lines, upright, m_mask, ratio);
    // A view that shows fewer pixels than there are is sharpened less.
    m_correction->Reconfigure(lines.Width(), 0.0f, 1.0f / ratio);

    RowSource rows(*this, source, lines.Width(), lines.Height());
    for (std::int32_t row = lines.m_top; row < lines.m_bottom; ++row) {
        const std::uint16_t* const line = rows.GetNext();
        if (!line) break;
        m_correction->ProcessLine(line);
        // Counted from the bottom: of 100 rows from 0, commands are looked for after rows 19 and
        // 59. The last row needs no look, since the final reply follows.
        const std::int32_t rowsLeft = upright.m_bottom - row - 1;
        if (row < upright.m_top || rowsLeft <= 0 || rowsLeft % kRowsBetweenPolls != 0) continue;
        // The handler draws rows in blocks, and sharpening holds some back.
        const std::int32_t bottom =
            std::min(upright.m_bottom - rowsLeft - kUnfinishedRows, m_previewHandler->GetNextRow());
        CXRect finished = upright;
        // After row 59 of 100 this is at most 55, or 50 if the handler has drawn no further. The
        // upper limit keeps the rectangle from ending above its top.
        finished.m_bottom = std::max(bottom, upright.m_top);
        // PollCommand has already replied. What the chain still holds is not flushed, and the next
        // Setup drops the handler's unfinished block.
        if (PollCommand(FromUprightRect(finished))) return;
    }
    (void)m_correction->Flush();
    // Sent after Flush, because the handler draws its last, partly filled block there.
    Reply(kThreadCommandUpdateRect, requested);
}
