// The start and the end of a scan: checks, take, window, calibration, focus.

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/saturate.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

// Brings a scan from a request to its first lines and winds it up afterwards. StartScan lets
// SetUpScan check the request, choose frame and take, derive output size and window, and calibrate
// if needed; StartLines then focuses and fills the ring. The order is fixed, since the steps leave
// their results in members that later ones read: take and scale, for example, must be known before
// the window. EndScan stops the scanner and clears the scan's flags; StartScan itself calls it
// only after a failed link or in calibration mode.
StartedScan CScannerSCSI::StartScan(const ScanRequest& request) {
    // Drops what an unfinished scan has left, whose progress may be gone by now.
    m_scanOperation.reset();
    m_scanOperation.emplace(m_link, request.progress);
    m_isComplete = false;
    m_link.ReportTransportErrors();
    if (!EnsureConnected()) {
        m_link.ClearErrors();
        m_scanOperation.reset();
        return {GetConnectionFailure()};
    }
    m_scanActive = !m_calibrationMode;
    m_hasRestarted = false;

    const ScanStatus status = m_link.HasFailed() ? ScanStatus::kCancelled : SetUpScan(request);
    // It knows nothing of the place, the focus and the window, and would deliver some picture.
    const bool hasRestarted = m_hasRestarted || (GetTransport() && GetTransport()->MayHaveRestarted());
    if (hasRestarted && !m_link.HasFailed()) m_link.Lose();
    // Asked anew after Lose(), since the status was settled before a restart was noticed and may
    // still say kOK.
    const bool hasFailed = m_link.HasFailed();
    if (hasFailed) {
        m_link.Abort();
        SetScannerMode(kModeHome);
    }
    StartedScan started{hasFailed ? ScanStatus::kCancelled : status};
    // Must come before EndScan, which resets the flags and the line factor that these values
    // depend on.
    if (HasStarted(started.status)) {
        started.sizes = GetImageSizes();
        started.resolution = ChooseScanResolution();
        started.scale = m_scale;
        started.lineCount = GetOutputLineCount();
    }
    if (hasFailed || m_calibrationMode) EndScan();
    return started;
}

ScanStatus CScannerSCSI::SetUpScan(const ScanRequest& request) {
    if (const ScanStatus status = PrepareScan(request); status != ScanStatus::kOK) return status;

    m_scanArmed = false;
    m_link.WaitUntilReady();
    // Opened before the window is computed, because an open dark level log takes the edge margin
    // out of it.
    if (GetDebugValue(DebugValue::kLogDarkLevels) != 0) m_darkLevelLog = OpenDebugFile("darklevels");
    if (GetDebugValue(DebugValue::kRawDumpPixel) != 0) m_rawLineLog = OpenDebugFile("Rawline");
    ComputeOutputSize(request.previewSpec);
    // A border around a crop that is scaled would end up in the picture.
    ComputeWindow(request.unscaled && request.border ? request.border(ChooseScanResolution()) : 0);
    m_unscaledOutput = request.unscaled;
    // The lines need a resizer of their own when no later stage evens out the line factor, as with
    // unscaled output, or when the repair is to see them in their final number. Otherwise the
    // chain's last stage does it along with the scaling.
    m_linesResized = !m_noOffsets && m_window.GetLineFactor() != 1.0 && (m_unscaledOutput || request.repairs);
    ProgramScanWindow();
    m_scanArmed = true;
    if (m_link.IsStopped()) return ScanStatus::kCancelled;

    // Calibrate() does the focusing in this case, so it runs even when the calibration is still
    // valid. StartLines leaves out its own focusing under the same condition.
    const bool focusesInCalibration = Describe().GetAutoFocus() && !m_noOffsets && TakesWhiteEveryScan();
    if (!IsCalibrationValid() || focusesInCalibration) {
        if (const ScanStatus status = Calibrate(); status != ScanStatus::kOK) return status;
    }
    return m_calibrationMode ? ScanStatus::kOK : StartLines();
}

// --- Checks and the take ---

ScanStatus CScannerSCSI::PrepareScan(const ScanRequest& request) {
    if (request.description) m_description = request.description;
    if (!m_description) return ScanStatus::kInvalidFrame;
    m_noOffsets = request.wholeArea;
    if (m_noOffsets && request.previewSpec) m_scanSpec = *request.previewSpec;
    ResetScanCounters();

    if (HasModePages()) {
        CheckLightWarmUp();
        // Both holder checks below read this page, so it must be fresh.
        m_link.RefreshPage(m_pageStatus);
        if (m_link.HasFailed()) return ScanStatus::kCancelled;
        if (IsHolderStateRefused()) return ScanStatus::kUnusableHolder;
        if (MoveFeederToCurrentSlot() != FeederResult::kOK) return ScanStatus::kCancelled;
    }
    if (!m_description->ValidateFrame()) return ScanStatus::kInvalidFrame;
    const bool scansCrop = !m_noOffsets && !m_calibrationMode;
    if (scansCrop && !IsCropInFrame(*m_description)) return ScanStatus::kCropOutsideFrame;
    if (!CheckHolderAgainstFrame(m_description->GetFrame(), true)) return ScanStatus::kCancelled;
    // Sets m_opticResolution, on which the light test and a preview's take depend.
    SetFrame(m_description->GetFrame(), m_description->GetFrameVariant());

    m_window.SetTake(ChooseTake(request.previewSpec));
    // The failed test has raised the threshold, so GetTakeIndex now starts one index lower.
    if (!PassesLightTest()) m_window.SetTake(ChooseTake(request.previewSpec));
    return WaitForFlatbed() ? ScanStatus::kOK : ScanStatus::kCancelled;
}

void CScannerSCSI::ResetScanCounters() {
    m_window = CSensorWindow(GetSensor());
    m_resolutionFactor = 1.0;
    m_linesResized = m_unscaledOutput = m_lastLineRead = m_readStarted = false;
    m_linesRead = m_focusResult = m_scanIntegration = 0;
    m_linesDelivered = 0;
    m_output = {};
    // Kept while the feeder must not move, since StartLines does not measure it anew then.
    if (!m_noFeederMoves) m_drumOffset = 0;
}

// The T40's switches report the other way round.
bool CScannerSCSI::IsHolderStateRefused() const {
    const bool isUnusable =
        !m_pageStatus.IsLightTableOn() && m_pageStatus.IsSlideInPosition() && !m_pageStatus.HasHolder();
    if (m_model == kScannerT40) return !isUnusable;
    return isUnusable && IsModel({kScannerT50, kScannerT55, kScannerT70});
}

// Parks and tells the user when they do not match.
bool CScannerSCSI::CheckHolderAgainstFrame(FrameId frameId, bool checkSlideHolder) {
    if (!IsModel({kScannerT50, kScannerT70})) return true;
    const FrameFormat* const frame = GetFrameManager().FindFrame(frameId, false);
    const FrameId holder = frame ? frame->holderKind : kNoFrame;
    const bool hasSlideHolder = m_pageStatus.IsSlideInPosition();

    ScannerMessage message;
    // Unequal in either direction is a mismatch: a feeder frame without the feeder, or the feeder
    // with some other frame. The slide position counts only when no holder is in.
    if ((holder == kFrameFeeder) != (GetHolderType() == kHolderStripFeeder)) {
        message = holder == kFrameFeeder ? kTextNeedsFeeder : kTextNeedsFeederFrame;
    } else if (checkSlideHolder && GetHolderType() == kHolderNone &&
               (holder == kFrameSlide) != hasSlideHolder) {
        message = hasSlideHolder ? kTextNeedsSlideFrame : kTextNeedsSlideHolder;
    } else {
        return true;
    }
    SetScannerMode(kModeHome);
    ShowCatalogueText(kMessScanner, message);
    return false;
}

std::int32_t CScannerSCSI::ChooseTake(const CScanSpec* spec) {
    if (!m_noOffsets || !spec) return GetTakeFactor(false);
    std::int32_t takeIndex = m_isReflective ? m_takeCount : GetTakeIndex(m_opticResolution);
    // Goes down from the largest take that the light allows until a line has enough pixels. With
    // 10000 sensor pixels, takes of 1, 2 and 4 and a width of 3000, take 4 gives only 2500, so
    // take 2 with 5000 is chosen. Index 1 is accepted even when it falls short.
    while (takeIndex > 1 && std::cmp_less(GetSensor().pixels / GetTake(takeIndex), spec->GetWidth()))
        --takeIndex;
    return GetTake(takeIndex);
}

// At take 4 and a wide frame the sensor may get more light than its shortest exposure can take.
bool CScannerSCSI::PassesLightTest() {
    if (!IsModel({kScannerT50, kScannerT40}) || m_isReflective || m_window.GetTake() != 4) return true;
    // Passing at 1500 sets the limit to 1499, so the same or a higher resolution is not tested
    // again.
    if (m_opticResolution >= m_lightTest.testedLimit || m_link.HasFailed()) return true;

    m_window.SetFullWidth(m_window.GetTake(), 1);
    ProgramScanWindow();
    SetScannerMode(kModeWhiteCalibration, kTrimAll);
    // Any other error stays queued, and ends the scan.
    const bool isOutOfRange =
        m_link.RemoveError(kSenseLightOutOfRange) | m_link.RemoveError(kSenseExposureOutOfRange);
    // Both errors must be removed whatever the first call returns, hence | and not || above. A
    // failure at 1500 lifts the threshold to at least 1501, so GetTakeIndex gives one index less
    // from then on; the extra 1 also covers the rounding of the optical resolution.
    if (isOutOfRange) {
        m_lightTest.takeReductionThreshold =
            std::max(m_lightTest.takeReductionThreshold, m_opticResolution + 1);
    } else if (!m_link.HasFailed() && !m_link.IsStopped()) {
        m_lightTest.testedLimit = m_opticResolution - 1;
    }
    return !isOutOfRange;
}

bool CScannerSCSI::WaitForFlatbed() {
    if (!IsReflectiveHolder()) return true;
    while (!(HasModePages() ? m_pageStatus.IsFlatbedReady() : m_inquiry.IsFlatbedReady())) {
        // Without progress nobody can be asked, so the wait ends at once.
        if (!m_link.HasProgress() || !m_link.GetProgress().AskContinue(kQuestionOpenDrawer)) return false;
        if (!Identify() || m_link.IsStopped()) return false;
    }
    return true;
}

// --- The window ---

void CScannerSCSI::ComputeOutputSize(const CScanSpec* spec) {
    if (!m_noOffsets) {
        m_output = {Describe().GetOutputWidth(), Describe().GetOutputHeight()};
        m_scale = GetScanScale();
        if (m_model == kScannerT40 && !m_isReflective) m_window.SetLineFactor(2.0);
    } else {
        m_output = {std::max(GetSpecPixels(), 1), std::max(GetSpecLines(), 1)};
        // A preview 500 pixels wide from 2000 whole ones has scale 0.25. With mode pages its line
        // factor is then 0.25 too, or 0.5 on the flatbed below 960.
        m_scale = spec ? static_cast<float>(spec->GetResolution()) / (m_window.GetWholePixels()) : 1.0f;
        // The newer scanners step straight to the lines of a preview.
        if (spec && HasModePages())
            m_window.SetLineFactor(m_scale * (IsReflectiveHolder() && m_opticResolution < 960 ? 2 : 1));
    }
    if (m_model == kScannerTQ) m_resolutionFactor = 0.67;
}

void CScannerSCSI::ComputeWindow(std::int32_t border) {
    const std::int32_t margin = HasModePages() || m_darkLevelLog.IsOpen() ? 0 : m_window.GetEdgeMargin();

    // The crop starts where it was drawn, also when its pixels are passed on as they are read.
    const double scale = m_noOffsets ? m_scale : GetExactScale();
    const double cropLeft = GetFrameCropOffset() + std::trunc(GetLeftOffset() / scale);
    const std::int32_t left = std::clamp(SaturateToInt(cropLeft), 0, m_window.GetWholePixels() - 1) + margin;
    // The size follows the scale that is really applied, while a crop's position follows the exact
    // one. 3000 output pixels at scale 0.5 need 6000 raw ones.
    const std::int32_t pixels = std::clamp(SaturateToInt(m_output.pixels / m_scale + 0.5), 1, kMaxRawPixels);
    // A line factor of 2 at scale 0.5 reads 4 raw lines for each output line; a preview with both
    // at 0.25 reads 1.
    const double linesPerOutputLine = m_window.GetLineFactor() / m_scale;
    const std::int32_t borderLines = m_noOffsets ? border : SaturateToInt(border * m_window.GetLineFactor());
    m_window.SetPixels(left, pixels, border);
    m_window.SetLines(GetTopOffset() * m_window.GetLineFactor() / scale, m_output.lines * linesPerOutputLine,
                      borderLines);
}

ScanWindow CScannerSCSI::GetScanArea(std::int32_t integration) const {
    ScanWindow area = m_window.GetArea();
    area.modeBits = GetWindowModeBits();
    area.integration = integration;
    return area;
}

void CScannerSCSI::ProgramScanWindow(std::int32_t integration) {
    const CImageDescription& description = Describe();
    // Repeated for each window, because SetFrame adds m_focusResult to the motor positions.
    // Programming the window again after Focus() is what puts the new focus to use.
    SetFrame(description.GetFrame(), description.GetFrameVariant());
    if (integration == 0) integration = GetWhiteWindowIntegration(description.GetFrame());
    const bool isLargestPreview = m_noOffsets && description.GetFrame() == kFrameFlatbedA3;
    // Zero means that no time has been set yet: the caller's value comes first, then that of the
    // white window, and only then the short one for speed.
    if (integration == 0 && HasModePages() && description.GetResizeLevel() == kResizeSpeed &&
        !isLargestPreview) {
        constexpr std::int32_t halfExposure = 1050;
        integration = halfExposure;
    }
    SendWindow(GetScanArea(integration));
}

// --- The first lines ---

ScanStatus CScannerSCSI::StartLines() {
    if (m_detectFilm) BeginFilmDetection();
    if (HasModePages()) {
        if (GetHolderType() != kHolderNone && !m_noFeederMoves) MeasureDrumOffset();
        if (Describe().GetAutoFocus() && !m_noOffsets && !m_isReflective && m_model != kScannerT20 &&
            !TakesWhiteEveryScan()) {
            if (!Focus()) return ScanStatus::kCancelled;
            ProgramScanWindow(m_scanIntegration);
        }
        if (m_link.HasFailed()) return ScanStatus::kCancelled;
        SendScanCommand(ScanCommand::kScan, GetScanFlags());
    }
    if (!FillRing()) return ScanStatus::kCancelled;
    // A focus that was not found does not stop the scan; the ring is full, and the status only
    // tells the caller.
    return m_focusResult == kNoFocusFound ? ScanStatus::kNoAutoFocus : ScanStatus::kOK;
}

// False when stopped.
bool CScannerSCSI::Focus() {
    if (!m_presetFocus) return Autofocus();
    m_focusResult = ClampPosition(*std::exchange(m_presetFocus, std::nullopt));
    return true;
}

// --- The end ---

void CScannerSCSI::EndScan() {
    // Outlives the scan's own, so that a lost scanner is reported once all has been tidied up.
    const Operation operation(m_link);
    // Cleared before stopping, so that a further call, which ReadLine makes when it is asked again
    // after the end, does not stop twice.
    if (std::exchange(m_scanActive, false)) StopScan();
    m_link.ReportTransportErrors();
    m_darkLevelLog = {};
    m_rawLineLog = {};

    // GetImageSizes stops converting once m_linesResized is false, so m_window itself takes over
    // the resized line count here.
    if (m_linesResized) m_window.CountResizedLines();
    m_noOffsets = m_linesResized = m_unscaledOutput = m_readStarted = m_scanArmed = false;
    m_window.SetLineFactor(1.0);
    m_resolutionFactor = 1.0;
    m_repair = nullptr;
    m_scanOperation.reset();
}

void CScannerSCSI::StopScan() {
    // ReadNextRawLine leaves a read under way, which has to end before other commands go out.
    m_link.WaitForData();
    m_darkLevelLog.Print("End of scan\n");
    if (HasModePages()) {
        StopScanMotion();
    } else {
        SendEmptyWindow();
        SendEmptyWindow();
    }
    if (std::exchange(m_whiteBad, false)) ShowScannerError(ScanStatus::kBadWhite);
    m_link.ReportTransportErrors();
    m_link.ResumeUnlessLost();
    m_focusLine = 0;
    m_presetFocus.reset();
    // Relies on m_noOffsets still being that of the scan; EndScan clears it only afterwards.
    if (!m_noOffsets && !m_noFeederMoves) PutSlideBack();
}

ScannedSizes CScannerSCSI::GetImageSizes() const {
    // Works on a copy, because SupplyLine compares m_linesRead with the unresized line count in
    // m_window.
    CSensorWindow window = m_window;
    if (m_linesResized) window.CountResizedLines();
    return window.GetSizes();
}

std::uint32_t CScannerSCSI::GetOutputLineCount() const {
    return static_cast<std::uint32_t>(m_unscaledOutput ? GetImageSizes().lines : m_output.lines);
}
