// Previews from the raw plane.
#include "engine/rawprocessing/previews/raw_preview.h"

#include <algorithm>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/previews/bayer_bins.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// An even step keeps whole 2 x 2 cells in a block, so that it holds all colours: 3 becomes 4, 5
// becomes 6 and 20 becomes 16.
std::int32_t ToValidStep(std::int32_t step) {
    return step <= 1 ? 1 : (std::min(step, 16) + 1) & ~1;
}

// A step of 1 takes the 2 x 2 cell in which the sample lies.
inline CXRect GetBlock(const PreviewRequest& request, const RawFrame& frame, std::int32_t x, std::int32_t y) {
    const CXRect& region = request.region;
    if (request.step > 1) {
        const std::int32_t left = region.m_left + x * request.step;
        const std::int32_t top = region.m_top + y * request.step;
        return {left, top, left + request.step, top + request.step};
    }
    // Neighbours such as x = 2 and 3 share a cell. At the end of an odd region the cell moves back
    // inside: in a region from 10 to 15, x = 4 takes columns 13 and 14, which still have both
    // parities.
    const std::int32_t left = std::max(std::min(region.m_left + (x & ~1), region.m_right - 2), 0);
    const std::int32_t top = std::max(std::min(region.m_top + (y & ~1), region.m_bottom - 2), 0);
    return {left, top, std::min(left + 2, frame.width), std::min(top + 2, frame.height)};
}

CBayerBins::Sums SumBlock(const std::uint16_t* plane, const RawFrame& frame, const CXRect& block) {
    CBayerBins::Sums sums{};
    for (std::int32_t row = block.m_top; row < block.m_bottom; ++row) {
        for (std::int32_t column = block.m_left; column < block.m_right; ++column) {
            sums[ChannelAt(row, column)] += plane[frame.RowStart(row) + column];
        }
    }
    return sums;
}

// Of square blocks side by side, which is much quicker than one by one.
CBayerBins SumBlocks(const std::uint16_t* plane, const RawFrame& frame, const CXRect& first,
                     std::int32_t count) {
    // The width of the first block becomes the bin size, so it must be even, and count blocks must
    // fit into the row.
    CBayerBins bins(first.m_left, count, first.Width());
    for (std::int32_t row = first.m_top; row < first.m_bottom; ++row)
        bins.AddRow(plane + frame.RowStart(row), row);
    return bins;
}

}  // namespace

// Starts a new preview. The region is clipped to the frame before its size is taken. What is left
// over after whole steps is not shown: 1003 columns at a step of 4 give 250 pixels.
void CRawProcessor::SetPreviewSampling(const PreviewRequest& request) {
    m_Preview.request = request;
    m_Preview.request.step = ToValidStep(request.step);
    CXRect& region = m_Preview.request.region;
    region.Intersect(CXRect(0, 0, m_frame.width, m_frame.height));
    if (region.IsEmpty()) region = GetActiveRect();
    m_Preview.size = {region.Width() / m_Preview.request.step, region.Height() / m_Preview.request.step};
    m_Preview.rowsDelivered = 0;
}

// The tables hold the means of the dark and the gain plane in a band across the middle of the frame.
void CRawProcessor::AllocatePreview(bool withColumnTables) {
    // Within one preview the size stays the same, so rows made earlier survive this.
    m_Preview.pixels.resize(std::size_t{3} * m_Preview.size.width * m_Preview.size.height);
    if (!withColumnTables) return;
    // A step of 4 in a frame of 6000 rows takes the rows 2950 to 3049.
    const std::int32_t bandRows = std::min(25 * m_Preview.request.step, m_frame.height);
    const std::int32_t top = (m_frame.height - bandRows) / 2;
    m_Preview.columnOffsets.clear();
    m_Preview.columnScales.clear();
    for (std::int32_t x = 0; x < m_Preview.size.width; ++x) {
        const CXRect block = GetBlock(m_Preview.request, m_frame, x, 0);
        Moments dark;
        Moments gain;
        for (std::int32_t row = top; row < top + bandRows; ++row) {
            for (std::int32_t column = block.m_left; column < block.m_right; ++column) {
                // Dark values are signed; without the cast, slightly negative ones would count as
                // almost 65536.
                dark.Add(static_cast<std::int16_t>(DarkRow(row)[column]));
                gain.Add(GainRow(row)[column]);
            }
        }
        m_Preview.columnOffsets.push_back(ClampToSample(dark.Mean()));
        m_Preview.columnScales.push_back(ClampToSample(gain.Mean()));
    }
}

PreviewSize CRawProcessor::GetSampledSize() const {
    return GetRegionSize(m_Preview.request.step);
}

PreviewSize CRawProcessor::GetRegionSize(std::int32_t step) const {
    const CXRect region = m_Preview.request.region.IsEmpty() ? GetActiveRect() : m_Preview.request.region;
    // The step may be one that SetPreviewSampling has not seen, so it is made valid here; a valid
    // one stays as it is.
    const std::int32_t width = region.Width() / ToValidStep(step);
    const std::int32_t height = region.Height() / ToValidStep(step);
    return IsSideways() ? PreviewSize{height, width} : PreviewSize{width, height};
}

std::span<const std::uint16_t> CRawProcessor::GetPreviewPixels() const {
    // Gives the whole buffer once a first row is there, including rows that are still to come.
    return m_Preview.rowsDelivered > 0 ? m_Preview.pixels : std::span<const std::uint16_t>();
}

void CRawProcessor::ProducePreviewLines(std::int32_t rowsAvailable) {
    ProducePreviewRows(rowsAvailable, true);
}

void CRawProcessor::ProduceRegionPreviewLines(std::int32_t rowsAvailable) {
    ProducePreviewRows(rowsAvailable, true);
}

// For rows to which dark level and gain have not been applied; the column tables stand in for
// them.
void CRawProcessor::ProduceSampledPreviewLines(std::int32_t rowsAvailable) {
    ProducePreviewRows(rowsAvailable, false);
}

// The map begins at the active area and has 2 pixels per sample for sixteen shots: with a left
// margin of 10, column 14 lies at 8. In a rotated preview no block counts as clipped.
bool CRawProcessor::IsBlockClipped(const CXRect& block) const {
    if (!m_ClipMap || m_Rotation != 0) return false;
    const std::int32_t scale = PixelsPerSample(MultiShotKindOf(m_ShotCount));
    const auto x = [&](std::int32_t column) { return (column - m_frame.leftMargin) * scale; };
    const auto y = [&](std::int32_t row) { return (row - m_frame.topMargin) * scale; };
    return m_ClipMap->AnyBitInRect(x(block.m_left), y(block.m_top), x(block.m_right), y(block.m_bottom));
}

void CRawProcessor::SamplePreviewRow(std::int32_t y, bool corrected, std::span<std::uint16_t> line) const {
    const CXRect first = GetBlock(m_Preview.request, m_frame, 0, y);
    // Asked once for the whole row, which spares the question for each block where nothing is
    // clipped.
    const bool hasClipped = IsBlockClipped({0, first.m_top, m_frame.width, first.m_bottom});
    const bool isBinned = m_Preview.request.step > 1;
    const CBayerBins bins =
        isBinned ? SumBlocks(m_RawPlane.data(), m_frame, first, m_Preview.size.width) : CBayerBins();
    // A cell has one red, two green and one blue sample. With a step of 4 the area is 16, so the
    // red and blue sums are divided by 4 and the green one by 8.
    const double perCell = 4.0 / first.Area();
    const ChannelGains perSample{perCell, perCell / 2, perCell};
    for (std::int32_t x = 0; x < m_Preview.size.width; ++x) {
        const auto block = [&] { return GetBlock(m_Preview.request, m_frame, x, y); };
        const bool clipped = hasClipped && IsBlockClipped(block());
        const CBayerBins::Sums sums =
            isBinned ? bins.GetSums(x) : SumBlock(m_RawPlane.data(), m_frame, block());
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            double level = static_cast<std::uint32_t>(sums[channel]) * perSample[channel];
            // A level of 1000 with an offset of 200 and a scale of 0xC000, which is 1.5, becomes
            // 1200.
            if (!corrected)
                level = (level - m_Preview.columnOffsets[x]) * m_Preview.columnScales[x] / kUnityGain;
            // All three channels go to the maximum, so a clipped block enters the colour
            // correction without a tint.
            line[3 * x + channel] = clipped ? 65535 : ClampToSample(level * m_PreviewGains[channel]);
        }
    }
    if (m_ColorCorrection) m_ColorCorrection->CorrectLine(line, line);
}

void CRawProcessor::ProducePreviewRows(std::int32_t rowsAvailable, bool corrected) {
    const PreviewRequest& request = m_Preview.request;
    // With a step of 1 a row needs the other one of its cells.
    if (request.step == 1 && rowsAvailable < request.region.m_bottom) --rowsAvailable;
    const std::int32_t first = m_Preview.rowsDelivered;
    // The available rows count from the top of the frame, and only whole steps yield a row: 130 of
    // them, with a region from 100 and a step of 4, give 7. Before the region is reached there is
    // nothing to do.
    const std::int32_t end =
        std::min((rowsAvailable - request.region.m_top) / request.step, m_Preview.size.height);
    if (end <= first || m_Preview.size.width == 0) return;
    // The tables are made at the first row, and again if their number doesn't fit the width.
    AllocatePreview(!corrected && (first == 0 || std::ssize(m_Preview.columnScales) != m_Preview.size.width));

    const PreviewSize size = GetSampledSize();
    const RgbImage image = RgbImage::Packed(m_Preview.pixels.data(), size.width, size.height);
    // Sensor rows are written through this view, so they may land as columns of the rotated
    // picture.
    const RgbImage unrotated = image.Unrotated(m_Rotation);
    std::vector<std::uint16_t> line(std::size_t{3} * unrotated.width);
    for (std::int32_t y = first; y < end; ++y) {
        SamplePreviewRow(y, corrected, line);
        CopyPixels(RgbImage::Packed(line.data(), unrotated.width, 1),
                   unrotated.Part(0, y, unrotated.width, 1));
    }
    // Set before the sink is called, so that GetPreviewPixels already gives the pixels inside it.
    m_Preview.rowsDelivered = end;

    if (!request.sink) return;
    if (m_Rotation == 0) {
        request.sink(first, end - first, image.width, image.Row(first));
    } else if (end == m_Preview.size.height) {
        // A rotated preview has its first row only when the last one of the sensor is there.
        request.sink(0, image.height, image.width, image.origin);
    }
}

void CRawProcessor::MakePreviewFromRaw(std::int32_t step, bool ignoreSink,
                                       std::span<std::uint16_t> destination, CProgressRange* progress) {
    // A copy, since the next line may replace the sink; it is put back after the loop.
    const PreviewSink sink = m_Preview.request.sink;
    SetPreviewSampling({ignoreSink ? PreviewSink() : sink, step, m_Preview.request.region});
    const CXRect& region = m_Preview.request.region;
    const std::int32_t start = progress ? progress->GetPosition() : 0;
    for (std::int32_t done = 0; done < region.Height();) {
        // Stays below 700 above the start: 3000 of 6000 rows give 350.
        if (progress) progress->SetPosition(start + done * 700 / region.Height());
        // May pass the end of the region; ProducePreviewRows stops at the height of the preview.
        done += 10 * m_Preview.request.step;
        ProducePreviewLines(region.m_top + done);
    }
    m_Preview.request.sink = sink;
    const std::span<const std::uint16_t> pixels = GetPreviewPixels();
    std::copy_n(pixels.begin(), std::min(pixels.size(), destination.size()), destination.begin());
}
