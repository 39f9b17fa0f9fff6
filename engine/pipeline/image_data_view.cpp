// How processed lines become pixels on the screen.

#include <algorithm>
#include <cstring>

#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/display_correction.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/pipeline/image_buffer.h"
#include "engine/pipeline/image_data.h"
#include "engine/pipeline/scan_guards.h"

// --- Passes that draw the preview ---

namespace {

// Sharpens corrected lines and draws each one that comes out.
class SharpenedView {
public:
    // Without a filter the lines are drawn as they come. With one, m_line receives its result, so
    // the caller's line is not the target.
    SharpenedView(const CLineSettings& settings, const PreviewFacts& facts, const ViewBits& view,
                  const RowsDrawn& rowsDrawn = nullptr)
        : m_settings(settings), m_view(view), m_line(3 * std::size_t(view.width)), m_rows(rowsDrawn) {
        m_filter = settings.CreateSharpenFilter(view.width, facts.noiseLevel, facts.sharpeningStrength);
    }

    void PutLine(const std::uint16_t* line) {
        // Only the pointer is kept. The buffer behind it must still exist, with the last line in
        // it, when Drain is called.
        m_lastLine = line;
        if (!m_filter) return Draw(line);
        // The filter returns false while it has no finished line to give, so drawn rows lag behind
        // the lines put in.
        if (m_filter->ProcessLine(line, m_line.data())) Draw(m_line.data());
    }

    // The last line stands for the lines below the image.
    void Drain() {
        // With a delay of 2 the last line is put in twice more, which brings out the two rows
        // still held back. Without a filter, or when no line ever came, nothing is repeated.
        const std::int32_t delay = m_filter && m_lastLine ? m_filter->GetDelayLines() : 0;
        for (std::int32_t i = 0; i < delay; ++i) {
            if (m_filter->ProcessLine(m_lastLine, m_line.data())) Draw(m_line.data());
        }
        m_rows.Finish();
    }

    std::int32_t GetRowCount() const { return m_rows.GetCount(); }

private:
    void Draw(const std::uint16_t* line) {
        // The number of rows drawn so far is also the index of the next one, so AddRow has to come
        // after drawing.
        m_settings.PutViewLine(line, m_view, 0, m_rows.GetCount(), m_view.width);
        m_rows.AddRow();
    }

    const CLineSettings& m_settings;
    const ViewBits m_view;
    std::unique_ptr<CSharpenAndBlur> m_filter;
    std::vector<std::uint16_t> m_line;
    const std::uint16_t* m_lastLine = nullptr;
    DrawnRows m_rows;
};

}  // namespace

bool CImageData::RenderPreview(std::uint8_t* bits, std::int32_t rowBytes, bool showClipping) {
    PrepareCorrections();
    // RenderPreparedPreview does not prepare the corrections itself; whoever calls it directly
    // must have done so.
    return RenderPreparedPreview(GetPreviewFacts(), bits, rowBytes, showClipping);
}

PreviewFacts CImageData::GetPreviewFacts() const {
    if (!m_activeSource) return {};
    CScanner& source = *m_activeSource;
    // The last value compares the scan's resolution with the effective one, so a coarser scan
    // gives a smaller value.
    return {source.GetSpecPixels(), source.GetSpecLines(), source.GetNoiseLevel(),
            source.GetScanResolution() / m_description->GetEffectiveResolution()};
}

bool CImageData::RenderPreparedPreview(const PreviewFacts& facts, std::uint8_t* bits, std::int32_t rowBytes,
                                       bool showClipping) {
    // A stop requested before this point is forgotten; only one that comes during the drawing
    // counts.
    m_stopRequested = false;
    if (!m_previewBuffer) return false;
    const ViewBits view{bits, rowBytes, facts.width, facts.height};
    // A picture of another size was scanned before the source or its frame changed.
    if (view.width <= 0 || view.width != m_previewBuffer->GetWidth() ||
        view.height != m_previewBuffer->GetHeight()) {
        return false;
    }
    CDisplayCorrection correction(*this, view.width, facts.noiseLevel);
    SharpenedView sharpened(*this, facts, view);
    for (std::int32_t row = 0; row < view.height; ++row) {
        // Stopping leaves the rows drawn so far in the bits and skips Drain.
        if (IsStopRequested()) return false;
        const std::uint16_t* const source = m_previewBuffer->GetData() + 3 * std::size_t(row) * view.width;
        const std::uint16_t* const line = correction.Correct(source, view.width);
        // Has to run after Correct and before the line is passed on for drawing. It gets the
        // uncorrected line as well.
        if (showClipping) correction.ShowClipping(source, view.width);
        sharpened.PutLine(line);
        if (row % 20 == 19) Yield();
    }
    sharpened.Drain();
    return true;
}

ScanStatus CImageData::ApplyCorrectionsToPreview(std::uint8_t* bits, std::int32_t rowBytes,
                                                 const RowsDrawn& rowsDrawn, std::uint16_t* reducedImage,
                                                 std::int32_t reducedWidth) {
    if (!m_activeSource || !m_previewBuffer) return ScanStatus::kCancelled;
    CScanner& source = *m_activeSource;
    const ViewBits view{bits, rowBytes, source.GetSpecPixels(), source.GetSpecLines()};
    if (view.width <= 0 || view.height <= 0) return ScanStatus::kCancelled;
    // From here on the former preview is gone, even if the scan then fails or is cancelled.
    if (!m_previewBuffer->SetSize(view.width, view.height)) return ScanStatus::kCancelled;
    m_previewBuffer->Clear();
    m_previewPixelCount = 0;
    PrepareCorrections();
    CDisplayCorrection correction(*this, view.width, GetNoiseLevel());
    SharpenedView sharpened(*this, GetPreviewFacts(), view, rowsDrawn);

    // Made before the ScanRun and so destroyed after it: on every way out, also by an exception,
    // the scan is stopped first and the progress ended last.
    const ProgressRun progressRun(*m_progress, true);
    m_progress->Start(view.height, "P");
    ScanRun scan(source);
    ScanStatus status = source.StartScan({.description = m_description,
                                          .progress = m_progress.get(),
                                          .wholeArea = true,
                                          .reducedImage = reducedImage,
                                          .reducedWidth = reducedWidth});
    if (status == ScanStatus::kOK && m_progress->CheckCancel()) status = ScanStatus::kCancelled;

    std::vector<std::uint16_t> line(3 * std::size_t(view.width));
    while (status == ScanStatus::kOK) {
        std::int32_t sampleCount = 0;
        status = scan.ReadLine(line.data(), sampleCount);
        if (status != ScanStatus::kOK) break;
        source.ApplyOutputTable(line.data(), view.width);
        // The buffer keeps the line as it was before the correction, so RenderPreview can later
        // apply other settings without a new scan.
        m_previewBuffer->PutLine(line.data());
        m_previewPixelCount += sampleCount / 3;
        sharpened.PutLine(correction.Correct(line.data(), view.width));

        // These are rows drawn, not lines read. Zero is a multiple of 4 and 20 too, hence the test
        // for more than zero while the filter is still filling.
        const std::int32_t rows = sharpened.GetRowCount();
        if (rows > 0 && rows % 4 == 0) m_progress->SetPosition(rows);
        if (rows > 0 && rows % 20 == 0 && m_progress->CheckCancel()) status = ScanStatus::kCancelled;
    }
    // Also runs after a cancel or an error, so that the rows held back still appear. When the scan
    // never started, no line was put in and only the row count is finished.
    sharpened.Drain();
    return status;
}
