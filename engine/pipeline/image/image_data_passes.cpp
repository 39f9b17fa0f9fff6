// The passes that scan an image through its corrections into a preview, a stream or a file.

#include <cmath>
#include <cstdio>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/color_services.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/image/line_pass.h"
#include "engine/pipeline/image/scan_guards.h"
#include "engine/pipeline/lines/band_correction.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/output_line_handlers.h"
#include "engine/pipeline/lines/stage_line_handlers.h"
#include "engine/pipeline/view/preview_line_handler.h"

namespace {

// While a title is shown, the user cannot start anything else; so its end must not be missed.
constexpr const char* kPreparingTitle = "P";
// The bar runs over this range while the source starts, since the line count is known only from
// what StartScan returns. Start is then called again with that count.
constexpr std::uint32_t kPreparingSteps = 1000;

// For service staff.
void ShowIntegrationTime(CProgress& progress, std::int32_t time) {
    // A time of zero or less leaves the title as it is. Call this after the pass has started its
    // progress with the ordinary title, because the number takes that title's place.
    if (time <= 0) return;
    char text[20];
    std::snprintf(text, sizeof text, "%i", time);
    progress.SetTitle(text);
}

// A whole image is still one that was scanned without finding the focus.
ScanStatus EndPass(ScanStatus start, ScanStatus end) {
    // The missing focus replaces a plain kFinished and nothing else. A start with kNoAutoFocus
    // that ends in kCancelled gives kCancelled, so a broken pass is not reported as a whole image.
    return end == ScanStatus::kFinished && start == ScanStatus::kNoAutoFocus ? start : end;
}

}  // namespace

CScanSpec CImageData::MakePreviewScanSpec() {
    if (!GetActiveSource() || !m_previewBuffer) return {};
    // An image that fills the buffer does not fit it.
    return GetActiveSource()->MakePreviewScanSpec(m_previewBuffer->GetPixelLimit() - 1);
}

// Scans the whole area at preview size, filling the buffer and drawing into the view in the same
// pass. The profile hold is a local so that it lasts until the last line is done, and the colour
// world is brought up to date before the handler is made.
ScanStatus CImageData::ScanPreview(const ViewBits& view, const RowsDrawn& rowsDrawn) {
    const CProfileHold profiles(m_colorManager);
    UpdateColorWorld();
    const CScanSpec spec = MakePreviewScanSpec();
    const auto width = static_cast<std::int32_t>(spec.GetWidth());
    const auto height = static_cast<std::int32_t>(spec.GetHeight());
    // Nothing is left of an area that is very long and narrow.
    if (spec.GetPixelCount() == 0 || !m_previewBuffer->SetSize(width, height)) return ScanStatus::kCancelled;
    // Cleared after the size is set, so that no rows of an earlier image remain below those
    // scanned so far.
    m_previewBuffer->Clear();

    auto handler = std::make_unique<CPreviewLineHandler>(width, *this, view);
    handler->SetProgressCallback(rowsDrawn);
    // The spec makes this a preview pass. It is passed by address and is a local, which is enough
    // because ScanToHandler does not return before the pass has ended.
    return ScanToHandler(std::move(handler), "R", m_previewBuffer.get(), &spec);
}

// With a spec this is a preview of the whole area in the spec's size; without one it scans the
// output size of the description. The handler is owned by the line correction from then on. A null
// title means that the progress is not started here.
ScanStatus CImageData::ScanToHandler(std::unique_ptr<CLineHandler> handler, const char* title,
                                     CImageBuffer* buffer, const CScanSpec* spec) {
    if (!GetActiveSource()) return ScanStatus::kCancelled;
    if (!m_rawMode) PrepareCorrections();
    LinePassPlan plan;
    plan.width = spec ? static_cast<std::int32_t>(spec->GetWidth()) : m_description->GetOutputWidth();
    plan.lineCount = spec ? static_cast<std::int32_t>(spec->GetHeight()) : m_description->GetOutputHeight();
    // Three samples of 16 bits make 6 bytes per pixel, so 1000 by 700 pixels need 4,200,000 bytes.
    // The product is formed in 64 bits because a large output exceeds 32. A preview gets room for
    // all of its lines, while an output is held to the budget below.
    plan.ringBytes = std::int64_t{6} * plan.width * plan.lineCount;
    if (!spec) plan.ringBytes = std::min<std::int64_t>(plan.ringBytes, GetLineBufferBudget());
    plan.worksFirst = spec != nullptr;
    plan.copy = buffer;

    CScanner& source = *GetActiveSource();
    const ProgressRun progressRun(*m_progress, title != nullptr);
    if (title) m_progress->Start(kPreparingSteps, kPreparingTitle);
    // Made before StartScan, so that its destructor also runs when the start fails. Locals go in
    // reverse order: the correction and the pass end before the scan, and the scan before the
    // progress.
    ScanRun scan(source);
    const StartedScan started = source.StartScan({.description = m_description,
                                                  .progress = m_progress.get(),
                                                  .wholeArea = spec != nullptr,
                                                  .previewSpec = spec});
    if (!HasStarted(started.status)) return started.status;
    CLinePass pass(scan, *m_progress, plan);
    if (m_progress->CheckCancel() || !pass.IsValid()) return ScanStatus::kCancelled;

    // The output is sharpened at full strength. The preview has a different resolution, so its
    // strength is scaled by the ratio of the two.
    const float strength = spec ? GetPreviewSharpening() : 1.0f;
    CLineCorrection correction(plan.width, *this, std::move(handler), m_preConverter, source.GetNoiseLevel(),
                               strength, m_rawMode);
    if (title) {
        m_progress->Start(started.lineCount, title);
        if (IsServiceMode() && source.GetProtocolClass() == 2) {
            ShowIntegrationTime(*m_progress, source.ReadIntegrationTime(false));
        }
    }
    return EndPass(started.status, pass.Run(correction));
}

// Writes the corrected image to the output, from a scanner or from a file. A file gets a small
// fixed ring, and its integration time is not read.
ScanStatus CImageData::WriteProcessedImage(CStream& output, const char* title) {
    if (!GetActiveSource()) return ScanStatus::kCancelled;
    CScanner& source = *GetActiveSource();
    const bool readsFile = ReadsFile();
    PrepareCorrections();

    LinePassPlan plan;
    plan.width = m_description->GetOutputWidth();
    plan.lineCount = m_description->GetOutputHeight();
    plan.ringBytes = readsFile ? 1000000 : GetLineBufferBudget();
    plan.worksFirst = readsFile;
    plan.busyPercent = 25;

    const ProgressRun progressRun(*m_progress, title != nullptr);
    if (title) m_progress->Start(kPreparingSteps, kPreparingTitle);
    // Declared before the scan although it begins later, so that on every return the scan's
    // destructor runs first and the repair's after it.
    RepairRun repair;
    ScanRun scan(source, !readsFile);
    const StartedScan started = source.StartScan({.description = m_description,
                                                  .progress = m_progress.get(),
                                                  .repairs = m_correction->GetApplyDust()});
    if (!HasStarted(started.status)) return started.status;
    // The repair needs the line size and resolution that the started scan reports, so it cannot be
    // set up earlier. It must be set up before it begins, and begin before the pass reads lines.
    if (m_correction->GetApplyDust()) {
        SetupDustRepair(started.sizes.linePixels, started.resolution,
                        GetDebugValue(DebugValue::kShowRepairs) == 1);
        repair.Begin(m_repair.get(), &source);
    }
    CLinePass pass(scan, *m_progress, plan);
    if (m_progress->CheckCancel() || !pass.IsValid()) return ScanStatus::kCancelled;

    CBandCorrection correction(plan.width, *this, output, source.GetNoiseLevel(), m_preConverter);
    if (title) m_progress->Start(started.lineCount, title);
    if (!readsFile) {
        const std::int32_t time = source.ReadIntegrationTime(false);
        if (IsServiceMode()) ShowIntegrationTime(*m_progress, time);
    }
    const ScanStatus result = pass.Run(correction);
    // The file's directory promises all lines.
    const bool endedEarly = result == ScanStatus::kFinished && pass.GetLinesDone() < plan.lineCount;
    // If 3000 lines were planned and the source finished after 2990, the result is
    // kImageIncomplete. This goes before a missing focus, which EndPass would report for a whole
    // image.
    return endedEarly ? ScanStatus::kImageIncomplete : EndPass(started.status, result);
}

namespace {

// Line by line, without a ring between the source and the line correction or handler that takes them.
template <class Stage>
ScanStatus PassLines(ScanRun& scan, CProgress& progress, std::int32_t width, Stage&& stage) {
    std::vector<std::uint16_t> line(3 * std::size_t(width));
    for (std::uint32_t lineCount = 1;; ++lineCount) {
        std::int32_t sampleCount = 0;
        const ScanStatus sourceStatus = scan.ReadLine(line.data(), sampleCount);
        if (sourceStatus != ScanStatus::kOK) {
            // Any end of the source comes here, kFinished as well as an error, so that lines the
            // stage still holds are written. If the flush fails, its status is returned instead of
            // the source's.
            const ScanStatus flushStatus = stage.Flush();
            return flushStatus != ScanStatus::kOK ? flushStatus : sourceStatus;
        }
        scan.GetSource().ApplyOutputTable(line.data(), width);
        // Some stages return a status and others an optional one. Wrapping both in an optional
        // lets one line serve them all, with an empty one counted as kOK.
        const ScanStatus status =
            std::optional<ScanStatus>(stage.ProcessLine(line.data())).value_or(ScanStatus::kOK);
        if (status != ScanStatus::kOK) return status;
        progress.SetPosition(lineCount);
        if (lineCount % 4 == 0 && progress.CheckCancel()) return ScanStatus::kCancelled;
    }
}

}  // namespace

// Writes lines to a stream by one of three routes: as they come, through the column means, or
// through the line correction. The native width excludes correction, repair and scaling together.
// The result tells how the lines ended; the status of the start is passed on in scanned.
ScanStatus CImageData::ScanToStream(CStream& output, const char* title, bool correct, bool nativeWidth,
                                    StartedScan* scanned) {
    if (!GetActiveSource()) return ScanStatus::kCancelled;
    if (nativeWidth) correct = false;
    if (correct) PrepareCorrections();
    CScanner& source = *GetActiveSource();
    const ProgressRun progressRun(*m_progress, true);
    m_progress->Start(kPreparingSteps, kPreparingTitle);
    const bool repairs = !nativeWidth && m_correction->GetApplyDust();
    RepairRun repair;
    ScanRun scan(source);
    const StartedScan started =
        source.StartScan({.description = m_description,
                          .progress = m_progress.get(),
                          .repairs = repairs,
                          .unscaled = nativeWidth,
                          .border = std::bind_front(&CImageData::GetRepairBorder, this)});
    // Asked before the start's status, so that a user's cancel is reported as such even when it
    // made the start fail.
    if (m_progress->CheckCancel()) return ScanStatus::kCancelled;
    if (!HasStarted(started.status)) return started.status;
    // Filled once the scan has started; after an earlier return the caller's struct is unchanged.
    if (scanned) *scanned = started;
    if (repairs) {
        SetupDustRepair(started.sizes.linePixels, started.resolution, false);
        repair.Begin(m_repair.get(), &source);
    }
    m_progress->Start(started.lineCount, title);
    if (GetDebugValue(DebugValue::kShowIntegrationTime) != 0) {
        ShowIntegrationTime(*m_progress, source.ReadIntegrationTime(false));
    }

    // This sizes the line buffer in PassLines, so it must match what the source delivers: its own
    // pixels when unscaled, the output width otherwise.
    const std::int32_t width = nativeWidth ? started.sizes.linePixels : m_description->GetOutputWidth();
    if (!correct) return PassLines(scan, *m_progress, width, CLineHandler(width, &output));
    if (GetDebugValue(DebugValue::kColumnMeansOutput) == 1) {
        const std::int32_t height = m_description->GetOutputHeight();
        return PassLines(scan, *m_progress, width, CCalibrateLineHandler(width, &output, height));
    }
    CLineCorrection correction(width, *this, &output, source.GetNoiseLevel(), m_preConverter);
    correction.SetMirrorAllowed(false);
    return PassLines(scan, *m_progress, width, correction);
}
