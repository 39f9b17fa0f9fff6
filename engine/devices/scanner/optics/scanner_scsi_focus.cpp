// The autofocus of a scan, and the evaluation of how sharp the calibrated optics are.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/devices/scanner/optics/focus_target.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"

namespace {

// Distance in motor steps between two lines of the focus sweep. A range of 20000 therefore takes
// 400 lines.
constexpr std::int32_t kAutofocusStep = 50;
constexpr std::int32_t kEvaluationLines = 100;
// The drum needs these to settle.
constexpr std::int32_t kSkippedEvaluationLines = 50;

}  // namespace

// Start and length count pixels. Each pixel has three interleaved samples, so both are tripled to
// address the line.
CLineFocusMeter::Result CScannerSCSI::MeasureLineFocus(const std::uint16_t* line, std::int32_t segmentStart,
                                                       std::int32_t segmentLength, const LevelRange& range) {
    return Sharpness({line + 3 * segmentStart, 3 * std::size_t(segmentLength)}, m_opticResolution, range);
}

// --- Autofocus ---

std::int32_t CScannerSCSI::GetAutofocusRange() const {
    constexpr std::int32_t usualRange = 20000;
    if (m_opticResolution >= 800) return usualRange;
    const MotorPositions positions = GetSharpPositions();
    // The smallest of the three is half the range, so below 800 neither motor is sent under 5000.
    // With the sharp focus at 12000 and the zoom at 30000, the half is 7000 and the sweep runs
    // from 19000 down to 5000. A position at or below 5000 gives zero or less, which Autofocus
    // takes as a reason to skip.
    return 2 * std::min({usualRange, positions.zoom - 5000, positions.focus - 5000});
}

// Descreening blurs the film on purpose, so its shift comes on top of the focus that is found without it.
MotorPositions CScannerSCSI::GetSharpPositions() const {
    const MotorPositions shift = GetOpticsTable().Defocus({}, m_opticResolution, Describe().GetDescreen());
    return {m_positions.focus - shift.focus, m_positions.zoom - shift.zoom};
}

// The parts of pictures that lie in a window, the longest first.
std::vector<CScannerSCSI::Stretch> CScannerSCSI::ListSeenPictures(const Stretch& window) const {
    const CFrameManager& frames = GetFrameManager();
    const FrameId frameId = Describe().GetFrame();
    std::vector<CFrameManager::FramePosition> positions;
    frames.ListFramePositions(frameId, frameId, CFrameManager::kAllPositions, positions);

    std::vector<Stretch> pictures;
    for (const auto& [id, index] : positions) {
        // A position without a length of its own falls back on the frame's factor and length.
        const bool hasAperture = frames.GetPositionLength(id, index) > 0;
        const double top =
            hasAperture ? frames.GetPositionScanStart(id, index) : frames.GetFrameFactor(id, index);
        const double length =
            hasAperture ? frames.GetPositionLength(id, index) : frames.GetFrameLength(id, index);
        const Stretch seen = {std::max(top, window.top), std::min(top + length, window.bottom)};
        // A picture that merely touches the edge of the window has no height left after clipping
        // and drops out.
        if (seen.top < seen.bottom) pictures.push_back(seen);
    }
    // The list is never empty, and ListFocusPlaces relies on that when it takes the first entry.
    if (pictures.empty()) return {window};
    // Lengths are compared in whole millimetres and the sort is stable, so pictures of nearly the
    // same size keep their order on the holder: 3.601 cm and 3.598 cm both count as 36.
    std::ranges::stable_sort(pictures, std::greater(), [](const Stretch& picture) {
        const double millimetres = 10 * (picture.bottom - picture.top);
        return std::lround(millimetres);
    });
    return pictures;
}

// Where to look for the focus until it is found. The middle of a whole holder is often the bar between two
// pictures, an aperture may be empty, and the middle of a picture may show nothing but sky.
std::vector<double> CScannerSCSI::ListFocusPlaces() const {
    // Height of one scan line in centimetres, the unit in which the frame positions are compared
    // with the window.
    const double lineLength =
        kCentimetresPerInch * m_window.GetTake() / (m_opticResolution * m_window.GetLineFactor());
    const Stretch window = {m_window.GetTop() * lineLength,
                            (m_window.GetTop() + m_window.GetLines()) * lineLength};
    // A focus line above 0.01 is a share of the window's height and becomes the only place to try;
    // 0.25 lies a quarter of the way down. Smaller values count as not chosen.
    if (m_focusLine > 0.01f) return {std::lerp(window.top, window.bottom, m_focusLine)};
    const std::vector<Stretch> pictures = ListSeenPictures(window);
    std::vector<double> places;
    for (const Stretch& picture : pictures) {
        places.push_back(std::midpoint(picture.top, picture.bottom));
    }
    // Last resort, two more places in the longest picture. If it reaches from 2 to 6 cm, its
    // middle at 4 was tried first, and 3.2 and 4.8 follow here.
    for (const double share : {0.3, 0.7}) {
        places.push_back(std::lerp(pictures[0].top, pictures[0].bottom, share));
    }
    return places;
}

// A line of the film, standing still while the optics move from above the calibrated position to below it.
// Focus lines always come at take 1.
ScanWindow CScannerSCSI::MakeAutofocusWindow(std::int32_t range, double place) {
    CModePageMotorConv conversion;
    m_link.RefreshPage(conversion);
    const double stepsPerCentimetre = 10 * conversion.GetMotorRatio(IsReflectiveHolder());
    const std::int32_t take = m_window.GetTake();

    // The scan window counts pixels after the take has been applied, while focus lines have the
    // full pixel count, so left and width are multiplied back. The width is then cut where the
    // sensor ends.
    const std::int32_t left = m_window.GetLeft() * take;
    ScanWindow window = MakeWindow({.purpose = WindowPurpose::kFocusLines,
                                    .left = left,
                                    .width = std::min(m_window.GetPixels() * take, GetSensor().pixels - left),
                                    .length = range / kAutofocusStep});
    window.startPosition += ClampPosition(stepsPerCentimetre * place);
    // Both motors start half a range above the sharp position, so line i stands at that position
    // plus range / 2 - 50 * i and the middle line meets the calibrated focus. Autofocus turns the
    // peak's index into a shift on this assumption.
    window.zoomPosition = GetSharpPositions().zoom + range / 2;
    window.focusPosition = GetSharpPositions().focus + range / 2;
    // For focus lines this field carries the speed of the focus motor, not a resolution of the
    // picture.
    window.opticResolution = GetSweepResolution(kAutofocusStep);
    return window;
}

// False when stopped.
bool CScannerSCSI::Autofocus() {
    constexpr std::int32_t narrowestWindow = 81;
    // Cleared before the early return, so that a skipped autofocus does not leave the result of an
    // earlier scan behind.
    m_focusResult = kNoFocusFound;
    const std::int32_t range = GetAutofocusRange();
    // Leaving the autofocus out is no failure: the scan goes on with the calibrated focus, hence
    // true.
    if (!HasModePages() || m_model == kScannerT20 || m_window.GetPixels() < narrowestWindow || range <= 0)
        return true;
    ShowProgressTitle(kTextAutofocus);
    CScannerLog log =
        GetDebugValue(DebugValue::kScannerService) == 151 ? OpenDebugFile("AFDump") : CScannerLog();

    for (const double place : ListFocusPlaces()) {
        const FocusSweep sweep = SweepFocus(MakeAutofocusWindow(range, place));
        // A stopped sweep is shorter than planned, so its middle is no longer the calibrated
        // position. It must be left before the peak is worked out.
        if (m_link.IsStopped()) return false;
        for (const std::int32_t sharpness : sweep.whole)
            log.Print("%i\n", sharpness);
        // An empty aperture, or a picture of nothing but sky, shows no focus.
        const std::optional<std::int32_t> peak = sweep.FindPeak();
        // Lines run from above to below, so a peak before the middle gives a positive shift. With
        // 400 lines, a peak at 180 gives (200 - 180) * 50 = 1000 and one at 230 gives -1500.
        if (peak) m_focusResult = (std::ssize(sweep.whole) / 2 - *peak) * kAutofocusStep;
        log.Print("Best index %i - corr %i\n", peak.value_or(-1), m_focusResult);
        if (peak) break;
    }
    return true;
}

// What lies beside the window, mostly a mount, comes into view at its ends and goes again, which looks like a
// focus. That of the film shows further inside too.
std::optional<std::int32_t> CScannerSCSI::FocusSweep::FindPeak() const {
    constexpr std::int32_t tolerance = 6;
    const std::optional<std::int32_t> peak = FindFocusPeak(whole);
    const std::optional<std::int32_t> peakInside = peak ? FindFocusPeak(inside) : std::nullopt;
    // The two peaks may differ by 6 lines, which is 300 motor steps. The inner peak is searched
    // only if the whole line has one, so a value in it implies a value in the other. The position
    // returned is that of the whole line.
    return peakInside && std::abs(*peak - *peakInside) <= tolerance ? peak : std::nullopt;
}

// Takes one sharpness for the whole line and one for its inner part from every line read. The two
// lists stay equally long, so an index means the same position in both.
CScannerSCSI::FocusSweep CScannerSCSI::SweepFocus(const ScanWindow& window) {
    SetWindow(window);
    SendScanCommand(ScanCommand::kAutofocus, 8);
    const std::int32_t masked = GetSensor().maskedPixels;
    // The scale changes by up to 2 % either way, and a blurred edge reaches some pixels further.
    const auto getMargin = [&](std::int32_t end) {
        const double travel = 0.04 * std::abs(end - GetOpticsTable().GetSensorCentre());
        // An end 3000 pixels from the centre gets a margin of 120 + 12 = 132. The cap of a quarter
        // on each side leaves at least half of a narrow window for the inner part.
        return std::min(static_cast<std::int32_t>(travel) + 12, window.width / 4);
    };
    const std::int32_t left = getMargin(window.left);
    const std::int32_t inner = window.width - left - getMargin(window.left + window.width);
    FocusSweep sweep;
    while (std::cmp_less(sweep.whole.size(), window.length) && !m_link.IsStopped()) {
        // The raw line begins with the masked pixels. They are read along with the rest and cut
        // off before anything is measured.
        const std::span<const std::uint16_t> line = ReadRawLine(masked + window.width).subspan(3 * masked);
        // Element 3 is the overall sharpness, after those of red, green and blue.
        sweep.whole.push_back(Sharpness(line, m_opticResolution)[3]);
        sweep.inside.push_back(Sharpness(line.subspan(3 * left, 3 * inner), m_opticResolution)[3]);
    }
    // Reached after a stop as well, so the motors are halted on both ways out of the loop.
    StopScanMotion();
    return sweep;
}

// --- Evaluation ---

ScanStatus CScannerSCSI::EvaluateFocusAtKey(std::int32_t index, FrameCategory category,
                                            std::int32_t& resolution, FocusEvaluation& results,
                                            CProgress* progress) {
    const auto keys = GetStandardKeys(category);
    if (index < 0 || index >= std::ssize(keys)) return ScanStatus::kCancelled;
    // The row holds hundredths, so 101960 becomes 1020. The caller gets this value even when
    // EvaluateFocus then refuses it for being below 100.
    resolution = (GetOpticsTable().GetRow(keys[index]).value + 50) / 100;
    return EvaluateFocus(static_cast<float>(resolution), category, results, progress);
}

ScanStatus CScannerSCSI::EvaluateFocus(float resolution, FrameCategory category, FocusEvaluation& results,
                                       CProgress* progress) {
    // Emptied first and filled only after a complete scan, so a caller sees zeros on every
    // failure.
    results = {};
    if (resolution < 100) return ScanStatus::kCancelled;
    const Operation operation(m_link, progress);
    if (!EnsureConnected()) return GetConnectionFailure();
    CheckLightWarmUp();
    PlaceFocusEvaluation(resolution, category);
    const std::int32_t descreen = Describe().GetDescreen();
    m_link.GetProgress().Start(kEvaluationLines,
                               GetCatalogueText(kMessScannerProgress, kTextFocusEvaluation).c_str());
    if (descreen != 0) {
        m_link.GetProgress().SetTitle(
            GetCatalogueText(kMessScannerProgress, kTextFocusEvaluationWithOffset, {std::to_string(descreen)})
                .c_str());
    }
    CalibrateForFocusEvaluation();

    FocusEvaluation sums{};
    const ScanStatus status = ReadAllLines([&](std::int32_t number, Samples line) {
        if (number < kSkippedEvaluationLines) return;
        constexpr std::int32_t weighted = 3;
        const CScanLineAnalyzer analyzer(line.data(), m_window.GetPixels(), *this);
        for (std::int32_t zone = 0; zone < std::ssize(sums); ++zone) {
            // Zone 0 judges the line as a whole, the later zones one quarter of it each.
            const std::int64_t sharpness =
                zone == 0 ? analyzer.Analyze(1, 0, weighted) : analyzer.Analyze(4, zone - 1, weighted);
            // Scaled down by 256 with rounding before it is added: 895 counts as 3 and 896 as 4.
            sums[zone] += static_cast<std::int32_t>((sharpness + 128) / 256);
        }
    });
    if (status == ScanStatus::kOK) {
        std::ranges::transform(sums, results.begin(), [](std::int32_t sum) {
            // The skipped lines are not in the sums, so the divisor is 50 and not 100.
            return sum / (kEvaluationLines - kSkippedEvaluationLines);
        });
        CScannerLog(GetFirmwareFileSpec("Focus evaluation"))
            .Print("%s\t%i\t%i\t%i\t%i\t%i\t%i\t%i\t%i\t%i\n", m_serialText.c_str(),
                   SaturateToInt(resolution + 0.5), descreen, m_positions.focus, m_positions.zoom, results[0],
                   results[1], results[2], results[3], results[4]);
    }
    return FinishCalibrationScan(status);
}

// 45 mm around the sensor's centre, as far down the holder as it is wide.
void CScannerSCSI::PlaceFocusEvaluation(float resolution, FrameCategory category) {
    ResetScanCounters();
    m_shading.StopDriftMonitor();
    m_scanActive = true;
    m_isReflective = false;
    m_formatKind = category;
    SetStartPosition(false);
    SetOptics(resolution);
    ApplyDescreen();

    const std::int32_t centre = GetOpticsTable().GetSensorCentre();
    // The sensor's centre need not be its middle, so the shorter side sets the limit, less 50
    // pixels at each end. A centre at 4000 on 8200 pixels allows 7900.
    const std::int32_t widest = 2 * std::min(centre, GetSensor().pixels - centre) - 100;
    // 1.7716535 inches are 45 mm. The width is rounded down to a multiple of four, so that the
    // four zones are equally wide: at 2000 the 3543 pixels become 3540.
    const std::int32_t width = std::min(SaturateToInt(resolution * 1.7716535), widest) / 4 * 4;
    m_window.SetFullWidth(1, kEvaluationLines, width);
    m_window.Narrow(centre - width / 2, width);
}

// Scanners with mode pages measure dark and white over the widened window, then get the narrow one
// back, sent anew, and an explicit scan command. The others keep one window throughout, so for
// them the work ends after the dark levels.
void CScannerSCSI::CalibrateForFocusEvaluation() {
    // Copied before Widen changes the window, as the evaluation needs the narrow one again.
    const CSensorWindow target = m_window;
    if (HasModePages()) m_window.Widen();
    SendWindow(GetScanArea(0));
    MeasureDarkAndWhite();
    AdjustDarkLevels();
    if (!HasModePages()) return;
    m_window = target;
    SendWindow(GetScanArea(0));
    SendScanCommand(ScanCommand::kScan, 0);
}
