// Measuring the light: the white pass of a calibration, and the quick figures that the pre-scans go by.

#include <algorithm>
#include <cmath>

#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// No film is as clear as the empty light path, so that may lie above full scale.
constexpr float kDrumWhite = 17406;

std::array<std::int32_t, 3> ToIntegers(const std::array<double, 3>& means) {
    return {SaturateToInt(means[0]), SaturateToInt(means[1]), SaturateToInt(means[2])};
}

}  // namespace

// --- The white pass ---

// Forgets the last white, and returns the room for the new one.
std::span<float> CScannerSCSI::ClearWhite() {
    // Zero means not measured. MeasureLight won't reuse figures whose centre mean is 0, GetLitSpan
    // ignores a right edge of 0, and GetWhiteCord falls back to a fixed width.
    m_light.centreMeans = {};
    m_light.leftEdge = m_light.rightEdge = 0;
    // The returned room is the same storage that GetRawGains gives, so a caller's levels and the
    // later gains replace each other in place.
    return m_shading.ClearWhite(m_window.GetTake(), m_window.GetRawSamples());
}

// Levels are gathered first, judged while they are still levels, and only then turned into gains.
// Smoothness and lit edges cannot be found after ConvertToGains has run.
void CScannerSCSI::MeasureWhite() {
    constexpr std::int32_t printSmoothing = 18;
    m_whiteBad = false;
    // The old gains stay in use, but the lines are still read, so that the drift monitor gets its
    // data.
    if (GetDebugValue(DebugValue::kCalibrationReuse) == 1) {
        ReadRawLines(GetWhiteLineCount(), [this](std::int32_t, Samples line) { DarkMonitor(line); });
        return;
    }

    const std::span<float> white = ClearWhite();
    // With mode pages no white line is read here for a print. Its gains come from the stored table
    // further down.
    if (m_isReflective) {
        if (!HasModePages()) SumWhiteLines(white, printSmoothing);
    } else if (IsReflectiveHolder()) {
        // A read that was cut short is not judged: the white then counts as unjudged rather than
        // bad, and m_whiteBad stays false.
        m_whiteBad = KeepBrightestLevels(GetWhiteLineCount(), white) && !CheckWhiteSmoothness();
    } else if (SumWhiteLines(white, 1) && HasModePages()) {
        // The edges are looked for only in a whole measurement. The older scanners keep edges of
        // 0, so GetLitSpan relies on the lamp's length alone.
        FindLitEdges();
    }
    m_rawLineLog.Print("\n\n\n\n\n");
    if (GetDebugValue(DebugValue::kDumpWhiteGains) == 1) DumpPixels(OpenDebugFile("WhiteCal"), white);

    ConvertToGains(white, GetWhiteTarget());
    if (!m_isReflective) return;
    SmoothGains(white);
    // The table's gains replace the measured ones, apart from the skipped pixels at the left.
    // Without a loaded set the smoothed measurement stays.
    if (m_whiteTables.GetLoadedSet() && (m_useStoredWhite || NeedsStoredWhite())) TakeGainsFromTable();
}

// The level that white is to reach after its gain. Prints are tested first, so a print on a
// flatbed gets 8192 and not the flatbed's value.
float CScannerSCSI::GetWhiteTarget() const {
    if (m_isReflective) return 8192;
    if (m_kind != ScannerKind::kFlatbed) return kDrumWhite;
    const FrameId frameId = Describe().GetFrame();
    return frameId == kFrameFlatbedA4 || frameId == kFrameFlatbedA3 ? 14744.7f : kMaxLevel;
}

// Leaves the mean of the lines from the seventh on.
bool CScannerSCSI::SumWhiteLines(std::span<float> white, std::int32_t smoothing) {
    constexpr std::int32_t settlingLines = 6;
    std::int32_t linesSummed = 0;
    const bool isWhole = ReadRawLines(GetWhiteLineCount(), [&](std::int32_t number, Samples line) {
        // The dump comes before CorrectDark, so it shows the levels as read. It begins one line
        // before the sum does.
        if (number >= settlingLines - 1) DumpRawPixels(line);
        CorrectDark(line);
        if (number < settlingLines) return;
        if (smoothing > 1) SmoothLine(line, smoothing);
        std::ranges::transform(white, line, white.begin(), std::plus());
        ++linesSummed;
    });
    for (float& level : white) {
        // When no line was summed, the divisor of 1 avoids a division by zero.
        level /= std::max(linesSummed, 1);
    }
    return isWhole;
}

// Takes the end of each raw line, as many samples as there is room for.
bool CScannerSCSI::KeepBrightestLevels(std::int32_t lineCount, std::span<float> white) {
    CBrightestLevels brightest(white.size());
    const bool isWhole = ReadRawLines(lineCount, [&](std::int32_t number, Samples line) {
        if (number >= 5) DumpRawPixels(line);
        CorrectDark(line);
        // WhiteOnFly's room leaves out the skipped pixels at the left, so counting from the end
        // keeps both callers' columns in step.
        brightest.AddLine(line.last(white.size()));
    });
    if (isWhole) brightest.GetMeans(white);
    return isWhole;
}

void CScannerSCSI::FindLitEdges() {
    const std::span<const float> white = GetRawGains();
    const std::int32_t centre = GetCentreAtTake(m_window.GetTake());
    // Taken from levels, so this has to run before the same storage is converted to gains.
    m_light.centreMeans = ToIntegers(GetColourMeans(white, centre - 50, centre + 50));
    // The member of the same name hides the free function, hence the leading colons. The edges
    // count raw pixels at the current take, as GetLitSpan expects.
    const LitEdges edges = ::FindLitEdges(white, centre, m_window.GetRawLeftSkip());
    m_light.leftEdge = edges.left;
    m_light.rightEdge = edges.right;
}

// How many pixels at each end of the sensor see no even white, and are not judged.
std::int32_t CScannerSCSI::GetWhiteCord() const {
    const FrameId frameId = Describe().GetFrame();
    if (frameId != kFrameStrip24x36) return frameId == kFrameFlatbedA3 ? 128 : 0;
    // No edges have been found since ClearWhite, so a fixed margin is used.
    if (m_light.leftEdge == 0 || m_light.rightEdge == 0) return 1500;
    const std::int32_t take = m_window.GetTake();
    // The worse side decides for both, in sensor pixels. With 10000 pixels, take 2, edges at 80
    // and 4900 and no margin or offset, the right lacks 200 and the left 160, so 200 counts. At
    // 4000 dpi another 80 are added.
    const std::int32_t unlit =
        std::max(GetSensor().pixels - take * (m_light.rightEdge - m_window.GetEdgeMargin()),
                 take * (m_light.leftEdge - m_window.GetLeft()));
    return std::max(SaturateToInt(m_opticResolution * 0.02 + unlit), 0);
}

// Must run while GetRawGains still holds levels. The cord is in sensor pixels and is divided by
// the take to get places in the raw line.
bool CScannerSCSI::CheckWhiteSmoothness() {
    const std::int32_t cord = GetWhiteCord();
    const std::int32_t take = m_window.GetTake();
    const double ratio = Describe().GetFrame() == kFrameStrip24x36 ? 25 : 8.3;
    const std::int32_t first = std::min(cord / take + m_window.GetRawLeftSkip(), m_window.GetRawPixels());
    const std::int32_t stripEnd =
        (GetSensor().pixels - cord) / take + m_window.GetEdgeMargin() - m_window.GetLeft();
    // Keeps the end from falling before the start, which would give the section below a negative
    // length. It may be empty.
    const std::int32_t end = std::clamp(stripEnd, first, m_window.GetRawPixels());
    // Three samples make a pixel, hence the factor 3. The 36 shrinks with the take as pixel counts
    // do, to 9 at take 4.
    const WhiteSmoothness result =
        MeasureSmoothness(GetRawGains().subspan(3 * first, 3 * (end - first)), 36 / take, ratio);

    // The found pixel counts from the start of the judged section. With first 64, pixel 100 and
    // take 2 this gives 328.
    const std::int32_t pixel = (first + result.pixel) * take;
    const char* const verdict = result.isSmooth ? "\n" : "Error!\n";
    if (GetDebugValue(DebugValue::kLogWhiteQuality) != 0) {
        OpenDebugFile("whiteQ").Print("MaxDrop:%.4i\tPix:%.4i\tCord:%.3i\tLp:%i\tRp:%i\t%s",
                                      result.largestDrop, pixel, cord, m_light.leftEdge, m_light.rightEdge,
                                      verdict);
    }
    if (IsServiceMode()) {
        // Pixel 4000 lies at 165 mm, and other pixels are placed from there in proportion to the
        // bed's width.
        const std::int32_t bedPosition =
            SaturateToInt(GetMaxWidth(true) * 5 * (pixel - 4000) * 0.00025 + 165);
        OpenDebugFile("Smoothness")
            .Print("%.4i\tPix:%.4i\tBedPos:%.3i mm\tTake:%i\t%s", result.largestDrop, pixel, bedPosition,
                   take, verdict);
    }
    return result.isSmooth;
}

// Fills the gains with the table's white levels, then converts them like measured ones, but with
// targets of its own.
void CScannerSCSI::TakeGainsFromTable() {
    const float target = m_kind == ScannerKind::kFlatbed ? 13500 : HasModePages() ? 13000 : 15000;
    // Such a table holds ten-thousandths of the strip that WhiteOnFly measured, so that must have
    // run first. An entry of 9500 on a reference of 12000 gives a level of 11400.
    const bool isRelative =
        m_model == kScannerT55 && m_whiteTables.GetVersion() == CWhiteTables::kVersionOnTheFly;
    // A table starts after the masked pixels.
    const std::int32_t firstPixel =
        std::max(m_window.GetLeft() + m_window.GetRawLeftSkip() - m_window.GetEdgeMargin(), 0);
    const Samples section = GetWhiteTableSection();
    const std::span<float> gains = GetRawGains().subspan(3 * m_window.GetRawLeftSkip());
    for (std::size_t i = 0; i < gains.size(); ++i) {
        const std::size_t entry = 3 * firstPixel + i;
        // A window that reaches past the table gets 0 there instead of a read beyond its end.
        gains[i] = entry < section.size() ? section[entry] : 0;
        if (isRelative) gains[i] *= 0.0001f * m_whiteReference[i];
    }
    ConvertToGains(gains, target);
}

// Measures the white strip just before the frame, for the tables that are relative to it.
ScanStatus CScannerSCSI::WhiteOnFly() {
    if (!HasModePages()) return ScanStatus::kOK;
    // The length of 100 lines, but at most 20 mm. At 1200 dpi and take 2 that is 4.2 mm. At 800
    // dpi and take 8 it would be 25.4 mm, so the cap leaves 79 lines.
    const double millimetres = std::min(20.0, m_window.GetTake() * 2540.0 / m_opticResolution);
    ScanWindow window = MakeWindow(GetScanArea(GetWhiteWindowIntegration(Describe().GetFrame())));
    window.top = 0;
    window.length = SaturateToInt(std::round(millimetres * m_opticResolution / (m_window.GetTake() * 25.4)));
    // The start moves back further for a longer strip: by 13200 for 20 mm.
    window.startPosition -= SaturateToInt(8000 + 260 * millimetres);
    SetWindow(window);
    m_scanArmed = true;
    SetScannerMode(kModeBlackCalibration, kTrimExposure);
    MeasureDarkLines();
    m_link.WaitUntilReady();
    SendScanCommand(ScanCommand::kScan, 0);
    ShowProgressTitle(kTextWhiteOnFilm);

    const std::span<float> white = std::span(m_whiteReference).first(3 * m_window.GetPixels());
    // After a broken read the reference keeps its former values, and nothing is dumped.
    if (KeepBrightestLevels(window.length, white) && GetDebugValue(DebugValue::kDumpWhiteTables) == 3) {
        CScannerLog log = OpenDebugFile("fwdump");
        log.Print("WhiteOnFly - %i pixels\n", m_window.GetPixels());
        for (std::size_t i = 0; i < white.size(); i += 3) {
            log.Print("%i\t%i\t%i\n", int(white[i]), int(white[i + 1]), int(white[i + 2]));
        }
        log.Print("\n");
    }
    StopScanMotion();
    m_link.WaitUntilReady();
    return GetStopStatus();
}

// --- The pre-scans' figures ---

// Holder codes and slides are looked at with optics that show the holder's whole width. True when they
// changed.
bool CScannerSCSI::SelectCalibrationFrame() {
    const bool hasFeeder = GetHolderType() == kHolderStripFeeder;
    const FrameCategory kind = hasFeeder ? kCategorySlideFeeder : kCategoryFilm;
    const ScannerModel::Range range = GetScannerModel(m_model).GetRange(kind);
    // The margin of 0.4 lets a resolution at either limit pass in spite of rounding. The upper
    // limit is never taken above 6300.
    if (m_formatKind == kind && !m_isReflective && m_opticResolution > range.lowest - 0.4f &&
        m_opticResolution < std::min(range.highest, 6300.0f) + 0.4f) {
        return false;
    }
    FrameId frameId = GetFrameManager().ResolveFrameId(Describe().GetFrame(), Describe().GetFrameVariant());
    // The high-resolution frames are tested first and go to their plain counterparts, even with a
    // feeder. What is left gets the widest choice for its holder.
    frameId = frameId == kFrame24x36HiRes    ? kFrame24x36
              : frameId == kFrameFeederHiRes ? kFrameFeeder24x36
              : hasFeeder                    ? kFrameFeeder
                                             : kFrame60x60;
    const DescriptionOverride plain(*this, frameId);
    SetFrame(frameId, -1);
    return true;
}

// Leaves centre means, mean gains and a dark mean in m_light without a full calibration. It does
// nothing when the figures at hand still fit.
void CScannerSCSI::MeasureLight() {
    CheckLightWarmUp();
    const bool hasNewFrame = SelectCalibrationFrame();
    const std::int32_t take = GetTake(GetTakeIndex(m_opticResolution));
    // Figures from a finer take also serve a coarser one, but not the reverse. A zero exposure or
    // centre mean marks figures that are incomplete.
    const bool isKnown = m_light.model == m_model && m_light.opticResolution == m_opticResolution &&
                         m_light.take <= take && m_light.integrationTime != 0 && m_light.centreMeans[1] != 0;
    if (isKnown && !hasNewFrame) return;

    m_shading.Invalidate();
    // All other figures become zero, so nothing from the former optics can be mixed with the new
    // ones.
    m_light = {.take = take};
    const auto switchTo = [this](ScannerMode mode, std::uint8_t options) {
        SetScannerMode(mode, options);
        m_link.WaitUntilIdle();
        m_link.RemoveError(kSenseLightOutOfRange);
    };
    // This window names no exposure, so the scanner can find one. The window is then sent again
    // with that time, capped for a pre-scan.
    SendLineWindow(take);
    switchTo(kModeWhiteCalibration, kTrimAll);
    const std::int32_t time = std::min(ReadIntegrationTime(true), kLongestPreScanExposure);
    SendLineWindow(take, time);

    const std::int32_t pixels = GetSensor().pixels / take;
    // A twelfth at each end is left out of the white mean. A sensor of 10000 pixels at take 4
    // gives 2500, of which 208 to 2292 count.
    const std::int32_t border = pixels / 12;
    const std::int32_t centre = GetCentreAtTake(take);
    const Samples white = ReadFullLine(take);
    m_light.centreMeans = ToIntegers(GetColourMeans(white, centre - 50, centre + 50));
    const std::array<double, 3> means = GetColourMeans(white, border, pixels - border);
    // The gains hold mean levels only until ConvertToGains changes them in place.
    std::ranges::transform(means, m_light.gains.begin(),
                           [](double mean) { return static_cast<float>(mean); });
    ConvertToGains(m_light.gains, kDrumWhite);

    switchTo(kModeBlackCalibration, 0);
    const std::array<double, 3> dark = GetColourMeans(ReadFullLine(take), border, pixels);
    m_light.darkMean = SaturateToInt((dark[0] + dark[1] + dark[2]) / 3);
    // Comes last, because it throws all these figures away if the link failed or was stopped
    // meanwhile.
    RecordLightConditions(take, time);
}

// Plain gains and dark levels for the window, which is the whole sensor's.
void CScannerSCSI::CalibrateForFrameScan() {
    RestartDriftMonitor();
    ProgramScanWindow();
    SetWhiteExposure();
    // Read while the white exposure is set. At the end it replaces the time that AdjustDarkLevels
    // records.
    const std::int32_t time = ReadIntegrationTime(true);
    // Old dark levels must not be taken off the new white lines.
    m_shading.ClearDarkSums();
    // Also on the flatbed the lamp is seen standing still, so the lines are simply averaged.
    const std::span<float> white = ClearWhite();
    // The edges are found before the conversion, which overwrites the levels they are read from.
    if (SumWhiteLines(white, 1)) FindLitEdges();
    ConvertToGains(white, m_kind == ScannerKind::kFlatbed ? kMaxLevel : kDrumWhite);
    SetScannerMode(kModeBlackCalibration, kTrimExposure);
    MeasureDarkWithAdaptiveLight();
    // The scan needs no full exposure.
    m_link.RemoveError(kSenseLightOutOfRange);
    m_link.RemoveError(kSenseExposureOutOfRange);
    // The levels that are found count for the lines of a scan.
    AdjustDarkLevels();
    // The means and edges are new, and belong to this take and exposure.
    RecordLightConditions(m_window.GetTake(), time);
}

// Clear means bright and even.
bool CScannerSCSI::CheckWhiteLevels(std::int32_t position) {
    constexpr std::int32_t take = 4;
    const Operation operation(m_link);
    const FrameId frameId = m_model == kScannerTQ ? GetFrameManager().GetDefaultFrame() : kFrame60x60;
    const DescriptionOverride plain(*this, frameId);
    CheckLightWarmUp();
    SetFrame(frameId, -1);
    // The exposure is fixed, so that the levels can be held against a fixed limit below.
    SendLineWindow(take, 6000);
    // -1 asks for the scanner's own white position. Other values are positions for the motor.
    if (position == -1) {
        SetScannerMode(kModeWhiteCalibration);
        m_link.WaitUntilIdle();
    } else {
        MovePositionMotor(position);
    }
    ReadIntegrationTime(true);
    const Samples line = ReadFullLine(take);

    CScannerLog log =
        GetDebugValue(DebugValue::kLogWhiteQuality) != 0 ? OpenDebugFile("whiteQ") : CScannerLog();
    std::vector<std::int32_t> levels;
    for (std::int32_t colour = 0; colour < 3; ++colour) {
        log.Print("Cannel:%.1i\t", colour);
        // At take 4 these are sensor pixels 2000, 4000 and 6000. Each level is a mean over 40
        // pixels around its column.
        for (const std::int32_t column : {500, 1000, 1500}) {
            levels.push_back(SaturateToInt(GetColourMeans(line, column - 20, column + 20)[colour]));
            log.Print("pos:%.1i\t%.4i\t", column, levels.back());
        }
    }
    const auto [lowest, highest] = std::ranges::minmax(levels);
    // All nine levels are compared together, so a colour cast is declined as well as a shadow.
    // They may differ by less than a fifth of the highest: with 15000, the lowest must be above
    // 12000.
    const bool isClear = lowest > 10000 && (highest - lowest) * 5 < highest;
    log.Print("%s", isClear ? "Accepted\n" : "Declined\n");
    return isClear;
}

// Dims the lamp of the older scanners until hardly any sample is near full scale.
void CScannerSCSI::AdjustLightLevel(std::int32_t take) {
    if (HasModePages()) return;
    const auto countBrightSamples = [&] {
        const ScanWindow window{.purpose = WindowPurpose::kTestLines,
                                .width = GetSensor().pixels / take,
                                .length = 1,
                                .take = take,
                                .modeBits = kWindowExtended | kWindowHoldsPosition};
        SendWindow(window);
        // Counts samples, not pixels, so one bright pixel can count three times.
        const auto count =
            std::ranges::count_if(ReadFullLine(take), [](std::uint16_t level) { return level > 14500; });
        SendWindow(window);
        return count;
    };
    m_flashSetting = 100;
    // The lamp needs these lines to reach its brightness.
    for (std::int32_t line = 0; line < 10 && !m_link.IsStopped(); ++line) {
        countBrightSamples();
    }
    // One test line is read for each step down. It ends with fewer than 99 bright samples, at a
    // setting of 10, or when stopped.
    while (m_flashSetting > 10 && !m_link.IsStopped() && countBrightSamples() >= 99)
        --m_flashSetting;
}
