// The optics calibration: for one format key, the zoom that gives its resolution and the focus that goes with
// it.

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "common/scope_exit.h"
#include "engine/devices/scanner/optics/focus_target.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/threads/progress.h"

namespace {

constexpr const char* kLogRule = "--------------------------------------------\n";
// The sensor's centre follows from where these two keys see the middle of the target.
constexpr std::int32_t kNarrowKey = 3;
constexpr std::int32_t kWideKey = 7;
// Floor for the focus motor, both in the positions of a sweep and after a correction of the zoom.
constexpr std::int32_t kLowestFocus = 1000;

}  // namespace

// One run for one key. Run loads the key's stored positions and then alternates between a focus
// sweep, which finds the sharpest line and measures the target in it, and a correction of the
// zoom, until the size fits. The positions are the scanner's own, held by reference, so a change
// here goes into the windows sent afterwards.
class CScannerSCSI::OpticsRun {
public:
    OpticsRun(CScannerSCSI& scanner, FrameCategory category, std::int32_t key, bool transmission,
              bool fixedWindows)
        : m_scanner(scanner),
          m_link(scanner.m_link),
          m_positions(scanner.m_positions),
          m_formatKind(category),
          m_key(key),
          m_transmission(transmission),
          m_fixedWindows(fixedWindows) {}

    ScanStatus Run() {
        // Preparation is done once for a series of keys; BeginOpticsCalibration clears the flag to
        // start a new series.
        if (!m_scanner.m_calibrationPrepared) {
            if (!m_scanner.EnsureConnected()) return m_scanner.GetConnectionFailure();
            PrepareScanner();
        }
        m_resolution = m_scanner.GetOpticsTable().KeyResolution(m_key);
        if (m_resolution <= 0) return ScanStatus::kCancelled;
        // PrepareScanner has loaded the positions too, but it runs only for the first key of a
        // series, so every run loads them here.
        TakeKeyPositions();
        PrepareLight();

        m_log = m_scanner.OpenDebugFile("Calibration");
        LogHeading();
        const ScanStatus status = Search();
        m_log.Print("%s", kLogRule);
        return status;
    }

private:
    // kPeakAtEdge also covers a sweep in which nothing was sharp enough.
    enum class SweepResult { kPeakFound, kStopped, kPeakAtEdge };
    struct Peak {
        // Stays at -1 until a line exceeds the least sharpness. FocusSweep needs no separate test
        // for that, because a negative index falls under its lower edge.
        std::int32_t index = -1;
        std::int32_t position = 0;
        std::int32_t sharpness = 0;
        TargetMeasure target;
    };

    // --- Preparations ---

    void TakeKeyPositions() {
        const OpticsRow& row = m_scanner.GetOpticsTable().GetRow(m_key);
        m_scanner.ResetScanCounters();
        m_scanner.m_shading.Invalidate();
        m_scanner.m_formatKind = m_formatKind;
        m_scanner.m_isReflective = !m_transmission;
        // The row stores hundredths. A row without a value yet falls back on the nominal
        // resolution of the key.
        m_scanner.m_opticResolution =
            row.value > 0 ? row.value / 100.0f : m_scanner.GetOpticsTable().KeyResolution(m_key);
        m_scanner.SetStartPosition(true);
        m_positions = {row.focus, row.zoom};
    }

    void PrepareScanner() {
        TakeKeyPositions();
        if (m_scanner.HasModePages()) {
            m_scanner.SendWindow({.purpose = WindowPurpose::kWhiteLines,
                                  .width = m_scanner.GetSensor().pixels,
                                  .length = m_scanner.GetWhiteLineCount()});
            m_scanner.CheckLightWarmUp(true);
            (void)m_scanner.MoveFeederToCurrentSlot();
        } else {
            // The drum gets its motor reset, one image line and an empty window, in this order,
            // before it is sent home like the other older scanners.
            if (m_scanner.m_kind == ScannerKind::kDrum) {
                SendOneLine(WindowPurpose::kMotorReset);
                SendOneLine(WindowPurpose::kImage);
                m_scanner.SendEmptyWindow();
            }
            m_scanner.MoveHome();
            m_scanner.ReadTestLines();
        }
        // Set last, so that preparation which throws halfway is repeated by the next run.
        m_scanner.m_calibrationPrepared = true;
    }

    void PrepareLight() {
        m_link.WaitUntilReady();
        m_scanner.m_flashSetting = 0;
        if (m_scanner.UsesExtendedWindow() && m_transmission) m_scanner.AdjustLightLevel(1);
        // The first window carries zero for zoom and focus, which sends the optics to their
        // origin; the second brings them back to the key's positions.
        if (m_scanner.m_kind == ScannerKind::kFlatbed && !m_scanner.HasModePages()) {
            SendOneLine(WindowPurpose::kOpticsToZero);
            SendOneLine(WindowPurpose::kTestLines);
        }
    }

    void SendOneLine(WindowPurpose purpose, std::uint16_t moreModeBits = 0) {
        // The | operator yields an int, and the braces below do not accept a narrowing conversion,
        // hence the cast.
        const auto modeBits = static_cast<std::uint16_t>(m_scanner.GetWindowModeBits() | moreModeBits);
        m_scanner.SendWindow(
            {.purpose = purpose, .width = m_scanner.GetSensor().pixels, .length = 1, .modeBits = modeBits});
    }

    void LogHeading() {
        m_log.Print("%sFormat:\t%i\tT\nFlash: ", kLogRule, static_cast<int>(m_resolution));
        for (std::size_t text = 0; text < CScannerIdentity::kTextCount; ++text) {
            m_log.Print("\t%s", m_scanner.m_calibration.GetIdentity().GetText(text).c_str());
        }
        m_log.Print("\n");
    }

    // --- The search for the zoom ---

    ScanStatus Search() {
        constexpr std::int32_t mostSweeps = 100;
        const bool isNearEnd = m_positions.focus < 75000;
        std::int32_t range = isNearEnd ? 10000 : 40000;
        // The step is fixed here and does not grow with the range, so a wider sweep takes more
        // lines and is no coarser. Near the end it is 10000 / 50 = 200, otherwise 40000 / 100 =
        // 400.
        const std::int32_t step = range / (isNearEnd ? 50 : 100);
        // The first step of the zoom is half a percent, such as 600 at 120000. CorrectZoom halves
        // it as it closes in.
        m_zoomStep = m_positions.zoom / 200;
        for (std::int32_t sweep = 1; sweep <= mostSweeps; ++sweep) {
            m_link.GetProgress().ReportStatus(m_transmission, static_cast<std::int32_t>(m_resolution), sweep);
            m_log.Print("Sweep %i\n", sweep);
            const SweepResult result = FocusSweep(range, step);
            if (result == SweepResult::kStopped) return ScanStatus::kCancelled;
            if (result == SweepResult::kPeakAtEdge) {
                // The range doubles until it equals the zoom position: at a zoom of 60000 it goes
                // 10000, 20000, 40000, 60000. If the peak is still at the edge then, the search
                // gives up.
                if (range >= m_positions.zoom) break;
                range = std::min(2 * range, m_positions.zoom);
            } else if (m_peak.target.size == 0) {
                // Something was sharp, but no target was recognised in it, so there is no size to
                // correct the zoom by.
                return KeepFocusAlone();
            } else if (!CorrectZoom()) {
                // The size is in pixels per centimetre and the row in hundredths of pixels per
                // inch, hence 254: a size of 400 is stored as 101600. The row thus gets the
                // resolution that was measured, not the nominal one.
                return StoreRow(m_peak.target.size * 254);
            }
        }
        m_link.GetProgress().ShowNotice(kNoticeNoTarget);
        return ScanStatus::kCancelled;
    }

    ScanStatus KeepFocusAlone() {
        m_link.GetProgress().ShowNotice(kNoticeNoTarget);
        // Without a progress there is nobody to ask, and the answer counts as no.
        const bool keeps = m_link.HasProgress() && m_link.GetProgress().AskContinue(kQuestionKeepFocus);
        // With no measured size, the nominal resolution goes into the row.
        return keeps ? StoreRow(static_cast<std::int32_t>(100 * m_resolution)) : ScanStatus::kCancelled;
    }

    ScanStatus StoreRow(std::int32_t resolution) {
        m_scanner.m_calibration.GetOptics().SetRow(m_key, {m_positions.focus, m_positions.zoom, resolution});
        // The row has to be stored first, because the centre is computed from the resolutions in
        // both rows.
        if (m_key == kWideKey) ComputeSensorCentre();
        return ScanStatus::kOK;
    }

    // False when the size is as good as it gets. Both values are reciprocal magnifications.
    bool CorrectZoom() {
        const double target = 1 / m_scanner.GetOpticsTable().GetMagnification(m_resolution);
        const double actual = 1 / (m_scanner.GetOpticsTable().GetPixelPitch() * m_peak.target.size);
        m_log.Print("Magnification\tActual\t%f\tTarget\t%f\n", actual, target);
        // Five percent is enough, since the row records the size that was reached. A target of
        // 1.25 accepts an actual 1.20, which is 4 percent off.
        if (std::abs(target - actual) / target < 0.05) {
            m_log.Print("Size OK!\n");
            return false;
        }
        // The lens formula is used once per run, for the big move. After that the zoom goes in
        // steps, which correct what the formula leaves over.
        if (!std::exchange(m_hasJumped, true)) {
            JumpByLensFormula(actual, target);
        } else {
            // A target below the actual reciprocal asks for more magnification, and the zoom has
            // to go up for that.
            const std::int32_t direction = target < actual ? 1 : -1;
            // Only a change of direction halves the step, as the right zoom then lies between the
            // last two. The direction starts at 0, so the first step never halves.
            if (std::exchange(m_direction, direction) == -direction) m_zoomStep /= 2;
            if (m_zoomStep < 3) return false;
            m_positions.zoom += direction * m_zoomStep;
        }
        // The zoom is limited before the focus because its limit sets the focus's upper bound. At
        // the lowest zoom of 2000 that bound is 1000, just equal to kLowestFocus, so the range
        // given to clamp is never reversed.
        m_positions.zoom = std::clamp(m_positions.zoom, 2000, 1300000);
        m_positions.focus = std::clamp(m_positions.focus, kLowestFocus, m_positions.zoom - 1000);
        return true;
    }

    // With a reciprocal magnification r, the film is (r + 1) * f from the lens and the sensor that
    // distance / r. The zoom moves by the change of the first, the focus by the change of their
    // sum. From 1 to 2 the distances go from 150 and 150 to 225 and 112.5 mm, so the zoom drops by
    // about 320000 steps and the focus by about 160000.
    void JumpByLensFormula(double actual, double target) {
        constexpr double focalLength = 75;
        constexpr double stepsPerMillimetre = 12800.0 / 3;
        const double distance = (actual + 1) * focalLength;
        const double wanted = (target + 1) * focalLength;
        m_positions.focus +=
            ClampPosition((distance + distance / actual - wanted - wanted / target) * stepsPerMillimetre);
        m_positions.zoom += ClampPosition((distance - wanted) * stepsPerMillimetre);
    }

    // The target's middle wanders across the sensor in proportion to the resolution; at 0 it is the lens's
    // axis.
    void ComputeSensorCentre() {
        COpticsTable& optics = m_scanner.m_calibration.GetOptics();
        // Both centres are taken and cleared together, so a pair is used once at most.
        const std::int32_t narrow = std::exchange(m_scanner.m_centreA, 0);
        const std::int32_t wide = std::exchange(m_scanner.m_centreB, 0);
        if (narrow <= 0 || wide <= 0) return;
        const double narrowResolution = optics.GetRow(kNarrowKey).value;
        // Extends the line through both measurements to resolution 0. With 50000 and 100000 in the
        // rows the share is -1, and centres of 4010 and 4030 give 4010 - 20 = 3990.
        const double share = narrowResolution / (narrowResolution - optics.GetRow(kWideKey).value);
        const std::int32_t centre = narrow + ClampPosition(std::round(share * (wide - narrow)));
        const std::int32_t usual = optics.GetSensorCentreDefault();
        // A result more than 100 pixels from the default is not believed. The default is used
        // instead, and an error appears only in service mode.
        if (std::abs(centre - usual) <= 100) {
            m_log.Print("CCD center: %i\n", centre);
            return optics.SetSensorCentre(centre);
        }
        m_log.Print("CCD center calculated: %i\tCCD center used:%i\n", centre, usual);
        if (GetDebugValue(DebugValue::kServiceMode) == 1)
            m_scanner.ShowScannerError(ScanStatus::kSensorCentreOutOfRange);
        optics.SetSensorCentre(usual);
    }

    // --- One sweep of the focus, from the top down ---

    SweepResult FocusSweep(std::int32_t range, std::int32_t step) {
        const std::int32_t centre = m_positions.focus;
        // The focus never starts above the zoom. With a centre of 50000, a range of 10000 and a
        // zoom of 53000, the sweep starts at 53000 and not at 55000, and its lower end moves down
        // as well.
        const std::int32_t top = std::min(centre + range / 2, m_positions.zoom);
        const std::int32_t count = range / step;
        // Every sweep of the narrow key discards both centres, so a wide centre from an earlier
        // series cannot be paired with a new narrow one.
        if (m_key == kNarrowKey) m_scanner.m_centreA = m_scanner.m_centreB = 0;
        m_log.Print("Sweep %i Optic %i\n", centre, m_positions.zoom);

        const bool dimsSensor = m_scanner.HasModePages() && StartMotorSweep(top, count, step);
        FindPeak(centre, top, count, step);
        // Reading line by line moves the stored focus on the older scanners. It is put back so
        // that a wider sweep is laid around the same centre.
        m_positions.focus = centre;
        if (m_scanner.HasModePages()) EndMotorSweep(top + range / 2, dimsSensor);
        if (m_link.ReportTransportErrors() || m_link.IsStopped()) return SweepResult::kStopped;

        m_log.Print("Best:\t%i\tSize:\t%i\n", m_peak.position, m_peak.target.size);
        // The first and last tenth count as the edge, because the true peak may lie beyond. Of 50
        // lines, indexes 5 to 45 are accepted.
        if (10 * m_peak.index < count || 10 * m_peak.index > 9 * count) return SweepResult::kPeakAtEdge;
        m_positions.focus = m_peak.position;
        if (m_key == kNarrowKey) m_scanner.m_centreA = m_peak.target.centre;
        if (m_key == kWideKey) m_scanner.m_centreB = m_peak.target.centre;
        return SweepResult::kPeakFound;
    }

    void SendSweepWindow(std::int32_t focus, std::int32_t lines, std::int32_t step) {
        ScanWindow window = m_scanner.MakeWindow(
            {.purpose = WindowPurpose::kFocusLines, .width = m_scanner.GetSensor().pixels, .length = lines});
        window.startPosition = 46000;
        window.focusPosition = focus;
        window.opticResolution = GetSweepResolution(step);
        m_scanner.SetWindow(window);
    }

    // The newer scanners run the focus motor while they deliver lines. True when the sensor had to be dimmed.
    bool StartMotorSweep(std::int32_t top, std::int32_t count, std::int32_t step) {
        // With fixed windows each line gets a window of its own in ReadLineAt, so this one asks
        // for a single line and no sweep command follows.
        SendSweepWindow(top, m_fixedWindows ? 1 : count, step);
        m_scanner.SetScannerMode(kModeScanStart);
        m_scanner.SetScannerMode(kModeWhiteCalibration, kTrimAll, false);
        // Too much light is expected here. The error is taken off the link and answered by
        // dimming, and the result tells EndMotorSweep to undo that.
        const bool isTooBright = m_link.RemoveError(kSenseLightOutOfRange);
        if (isTooBright) m_scanner.WriteExposureRegisters(50);
        if (!m_fixedWindows) m_scanner.SendScanCommand(ScanCommand::kFocusSweep, m_scanner.GetScanFlags());
        return isTooBright;
    }

    void EndMotorSweep(std::int32_t reach, bool dimsSensor) {
        m_scanner.StopScanMotion();
        // If the zoom is less than 12800 steps above the sweep's reach, the focus motor is moved
        // to a place relative to the zoom. At a reach of 65000 this happens for a zoom below
        // 77800.
        if (m_positions.zoom < reach + 12800) {
            const std::int32_t clearance = m_scanner.IsReflectiveHolder() ? 16566 : -500;
            m_scanner.WriteParameter(m_positions.zoom + clearance, MotorOperation::kMoveTo,
                                     ScannerMotor::kFocus);
        }
        if (dimsSensor) m_scanner.WriteExposureRegisters(0);
    }

    Samples ReadLineAt(std::int32_t focus, std::int32_t step) {
        if (m_scanner.HasModePages()) {
            // In a running sweep the lines come in order while the motor moves, so the position
            // asked for is not sent; FindPeak works it out from the index.
            if (m_fixedWindows) SendSweepWindow(focus, 1, step);
            return m_scanner.ReadFullLine(1);
        }
        m_positions.focus = focus;
        SendOneLine(WindowPurpose::kTestLines, kWindowHoldsPosition);
        const Samples line = m_scanner.ReadFullLine(1);
        const auto modeBits =
            static_cast<std::uint16_t>(m_scanner.GetWindowModeBits() | kWindowHoldsPosition);
        m_scanner.SendWindow({.purpose = WindowPurpose::kTestLines, .modeBits = modeBits});
        return line;
    }

    // The middle of the line, as far as the target reaches.
    Samples GetTargetPixels(Samples line) const {
        const double targetInches = (m_scanner.IsReflectiveHolder() ? 190 : 55) * 0.03937;
        const std::int32_t sensor = m_scanner.GetSensor().pixels;
        // 100 pixels are dropped at either end of the target, and at least 2 remain. On film at
        // 1000, 55 mm are 2165 pixels, of which the middle 1965 are judged.
        const std::int32_t count =
            std::max(std::min(SaturateToInt(m_resolution * targetInches), sensor) - 200, 2);
        return line.subspan(3 * ((sensor - count) / 2), 3 * count);
    }

    void FindPeak(std::int32_t centre, std::int32_t top, std::int32_t count, std::int32_t step) {
        constexpr std::int32_t leastSharpness = 2000;
        constexpr std::int32_t clearPeak = 25000;
        const TargetSearch search{m_resolution, m_scanner.GetOpticsTable().GetSensorCentreDefault(),
                                  m_formatKind == kCategoryFlatbed};
        m_peak = {};
        for (std::int32_t index = 0; index < count && !m_link.IsStopped(); ++index) {
            const std::int32_t position = std::max(top - index * step, kLowestFocus);
            const Samples line = ReadLineAt(position, step);
            const auto [red, green, blue, sharpness] =
                Sharpness(GetTargetPixels(line), m_scanner.m_opticResolution);
            m_log.Print("%i\t%i\t%i\t%i\t%i\n", position, sharpness, red, green, blue);
            // Below 2000 nothing counts as a peak. Of equally sharp lines the first wins.
            if (sharpness > std::max(m_peak.sharpness, leastSharpness)) {
                // The target is measured only in a line that beats the best so far, so size and
                // centre belong to the sharpest line.
                m_peak = {index, position, sharpness, MeasureTargetPeriod(line, search)};
            }
            ShowSweep(centre, sharpness, double(index + 1) / count);
            // Stepping line by line is slow, so the older scanners stop once the peak is behind them.
            const bool isPast =
                m_peak.sharpness > clearPeak && sharpness < m_peak.sharpness / 2 && position < centre;
            if (isPast && !m_scanner.HasModePages()) return;
        }
    }

    void ShowSweep(std::int32_t centre, std::int32_t sharpness, double fraction) {
        char text[100];
        std::snprintf(text, sizeof text, "%i/%i/%i/%i/%.1f", centre, m_peak.position, m_peak.sharpness,
                      sharpness, m_peak.target.size * kCentimetresPerInch);
        m_link.GetProgress().SetTitle(text);
        m_link.GetProgress().SetFraction(fraction);
    }

    CScannerSCSI& m_scanner;
    CScannerLink& m_link;
    // Refers to the scanner's member, not to a copy.
    MotorPositions& m_positions;
    FrameCategory m_formatKind;
    std::int32_t m_key;
    bool m_transmission;
    bool m_fixedWindows;
    float m_resolution = 0;
    CScannerLog m_log;
    Peak m_peak;
    bool m_hasJumped = false;
    std::int32_t m_zoomStep = 0;
    // 1 when the zoom last went up, -1 when it went down, 0 before the first step.
    std::int32_t m_direction = 0;
};

// To be called before the first key of a series, so that the next CalibrateOptics prepares the
// scanner afresh.
void CScannerSCSI::BeginOpticsCalibration() {
    m_calibrationPrepared = false;
    m_scanFlag = false;
    m_scanActive = true;
}

ScanStatus CScannerSCSI::CalibrateOptics(CProgress* progress, FrameCategory category, std::int32_t key,
                                         bool transmission, bool fixedWindows) {
    // Checked before the operation begins, so a key out of range leaves the link and the stored
    // resolution untouched.
    if (key < 0 || key >= kFormatKeyCount) return ScanStatus::kCancelled;
    const Operation operation(m_link, progress);
    // The lens is left where the search ended, which suits no film.
    const ScopeExit forgetOptics([this] { m_opticResolution = 0; });
    return OpticsRun(*this, category, key, transmission, fixedWindows).Run();
}

void CScannerSCSI::SetOpticsTable(const COpticsTable& optics) {
    m_calibration.GetOptics() = optics;
    // The lens stands where the former table wanted it.
    m_opticResolution = 0;
}

void CScannerSCSI::FillDefaultTables(FrameCategory category) {
    m_calibration.FillDefaultTables(category);
}
