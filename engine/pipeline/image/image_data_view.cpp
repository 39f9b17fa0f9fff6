// The passes that draw the preview.

#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/image/scan_guards.h"
#include "engine/pipeline/view/display_correction.h"
#include "engine/pipeline/view/preview_snapshot.h"
#include "engine/pipeline/view/sharpened_view.h"

// Relates the resolution of the preview scan to that of the output, so that sharpening looks alike
// in both. Equal resolutions give 1, which is also the answer without a source.
float CImageData::GetPreviewSharpening() const {
    CScanner* const source = GetActiveSource();
    return source ? source->GetScanResolution() / m_description->GetEffectiveResolution() : 1;
}

bool CImageData::RenderPreview(std::uint8_t* view, std::int32_t rowBytes, bool showClipping) {
    // Cleared first, or a stop meant for an earlier drawing would end this one at its first row.
    m_stopRequested = false;
    PrepareCorrections();
    // Yields at rows 20, 40, 60 and so on, but asks for a stop at every call, so that a request
    // made during a yield takes effect at once.
    return CPreviewSnapshot(*this).Draw(view, rowBytes, showClipping, [this](std::int32_t row) {
        if (row > 0 && row % 20 == 0) Yield();
        return IsStopRequested();
    });
}

ScanStatus CImageData::ApplyCorrectionsToPreview(std::uint8_t* bits, std::int32_t rowBytes,
                                                 const RowsDrawn& rowsDrawn, std::uint16_t* reducedImage,
                                                 std::int32_t reducedWidth) {
    if (!GetActiveSource() || !m_previewBuffer) return ScanStatus::kCancelled;
    const CProfileHold profiles(m_colorManager);
    UpdateColorWorld();
    CScanner& source = *GetActiveSource();
    const ViewBits view{bits, rowBytes, source.GetSpecPixels(), source.GetSpecLines()};
    // Checked before the line buffer is made, whose size would be enormous for a negative width.
    if (view.width <= 0 || view.height <= 0) return ScanStatus::kCancelled;
    if (!m_previewBuffer->SetSize(view.width, view.height)) return ScanStatus::kCancelled;
    m_previewBuffer->Clear();
    // The display correction and the sharpened view are made from this object, so the corrections
    // must be ready before them.
    PrepareCorrections();
    CDisplayCorrection correction(*this, view.width);
    CSharpenedView sharpened(*this, GetPreviewSharpening(), view, rowsDrawn);

    const ProgressRun progressRun(*m_progress, true);
    m_progress->Start(view.height, "P");
    ScanRun scan(source);
    ScanStatus status = source
                            .StartScan({.description = m_description,
                                        .progress = m_progress.get(),
                                        .wholeArea = true,
                                        .reducedImage = reducedImage,
                                        .reducedWidth = reducedWidth})
                            .status;
    // The loop runs for kOK alone. Any other status of the start, or a cancel during it, skips the
    // lines and is returned.
    if (status == ScanStatus::kOK && m_progress->CheckCancel()) status = ScanStatus::kCancelled;

    std::vector<std::uint16_t> line(3 * std::size_t(view.width));
    while (status == ScanStatus::kOK) {
        std::int32_t sampleCount = 0;
        status = scan.ReadLine(line.data(), sampleCount);
        if (status != ScanStatus::kOK) break;
        source.ApplyOutputTable(line.data(), view.width);
        // The buffer gets the line before the display correction, so that it holds pixels to which
        // changed settings can be applied afresh.
        m_previewBuffer->PutLine(line.data());
        sharpened.PutLine(correction.Correct(line.data(), view.width));

        // Progress follows the rows of the sharpened view, not the lines read. The position moves
        // every 4 rows, and a cancel is looked for every 20.
        const std::int32_t rows = sharpened.GetRowCount();
        if (rows > 0 && rows % 4 == 0) m_progress->SetPosition(rows);
        if (rows > 0 && rows % 20 == 0 && m_progress->CheckCancel()) status = ScanStatus::kCancelled;
    }
    // Done after a cancel or an error too, so that rows still held back are drawn.
    sharpened.Drain();
    return status;
}
