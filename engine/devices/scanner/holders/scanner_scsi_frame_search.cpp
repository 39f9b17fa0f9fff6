// Finding the film in a holder or on a strip, with quick pre-scans that the film detector looks at.

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <ranges>
#include <span>

#include "common/scope_exit.h"
#include "engine/devices/scanner/holders/frame_runs.h"
#include "engine/devices/scanner/scan/description_override.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/film_detection/film_detector.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

using FramePosition = CFrameManager::FramePosition;

// Flat lines that span no more than this belong to the picture.
constexpr double kLongestGapInches = 0.02598;
// In centimetres: so much of a strip is seen again after it has been advanced.
constexpr float kStripOverlap = 0.1f;

std::vector<FramePosition> ListPositions(const FrameSearch& search) {
    const CFrameManager& frames = GetFrameManager();
    std::vector<FramePosition> positions;
    frames.ListFramePositions(search.frameId, frames.ResolveFrameId(search.frameId, search.variant),
                              static_cast<CFrameManager::PositionKind>(search.mode), positions);
    return positions;
}

FoundFrame MakeNominalFrame(const FramePosition& position, const FrameLimits& limits, FoundFrame frame = {}) {
    const auto [frameId, variant] = position;
    const float width = GetFrameManager().GetMaxResolution(frameId, variant);
    const float length = GetFrameManager().GetFrameLength(frameId, variant);
    frame.frameId = frameId;
    frame.variant = static_cast<std::int8_t>(variant);
    frame.left = limits.left * width;
    frame.right = limits.right * width;
    frame.top = limits.top * length;
    frame.bottom = limits.bottom * length;
    return frame;
}

void Append(std::vector<FoundFrame>& frames, FoundFrame frame) {
    frame.index = static_cast<std::uint8_t>(frames.size());
    frames.push_back(frame);
}

// A picture that runs out of the searched stretch, although more of it would fit.
bool IsCutOff(const FoundFrame& frame, double length) {
    constexpr double lineDistance = 0.01;
    return frame.bottom > length - 2 * lineDistance && frame.top > 2 * kStripOverlap;
}

// Of a small-format picture. Too dark a one has no edges that can be found, or only those of its lights.
bool IsWholePicture(const FoundFrame& frame) {
    const auto [shorter, longer] = std::minmax({frame.right - frame.left, frame.bottom - frame.top});
    return shorter >= 2.2f && longer >= 3.3f;
}

// Along the film, with what the holder may cover of them.
constexpr double kSmallPictureLength = 3.5;

// With the levels of all its parts.
FoundFrame WidenToNominalFrame(std::span<const FoundFrame> parts, const FramePosition& position,
                               const FrameLimits& limits) {
    FoundFrame frame = parts.front();
    frame.focusLine = 0;
    for (std::size_t colour = 0; colour < frame.lowLevels.size(); ++colour) {
        const auto low = [colour](const FoundFrame& part) { return part.lowLevels[colour]; };
        const auto high = [colour](const FoundFrame& part) { return part.highLevels[colour]; };
        frame.lowLevels[colour] = std::ranges::min(parts | std::views::transform(low));
        frame.highLevels[colour] = std::ranges::max(parts | std::views::transform(high));
    }
    return MakeNominalFrame(position, limits, frame);
}

// A strip has a whole row of pictures.
bool HasRoomForOne(double length, double width) {
    return length < 1.6 * width;
}

// Whether less was found than the opening of that size shows, or only parts of its picture: a clear sky looks
// like the film between two pictures. Two small ones fill a larger opening.
bool IsCutShort(std::span<const FoundFrame> frames, double length, double width) {
    constexpr double holder = 0.6;
    const double shortest = frames.size() == 1 ? 0.9 * (length - holder) : 0.65 * width;
    const auto isShort = [&](const FoundFrame& frame) { return frame.bottom - frame.top < shortest; };
    return std::ranges::any_of(frames, isShort);
}

// There is one in each mount. A clear sky looks like the film between two pictures.
// True when that was only seen in part.
bool ReplaceDoubtfulSlide(std::vector<FoundFrame>& frames, const FramePosition& position,
                          const FrameLimits& limits) {
    const bool isPart = !std::ranges::all_of(frames, IsWholePicture);
    if (frames.empty()) frames = {MakeNominalFrame(position, limits)};
    if (isPart) frames = {WidenToNominalFrame(frames, position, limits)};
    return isPart;
}

// Where a frame lies in its holder.
std::pair<float, float> GetSpan(const FoundFrame& frame) {
    const float start = GetFrameManager().GetFrameFactor(frame.frameId, frame.variant);
    return {start + frame.top, start + frame.bottom};
}

// The same for a strip in a holder with windows.
void ReplaceDoubtfulPictures(std::vector<FoundFrame>& frames, std::span<const FramePosition> windows,
                             std::int16_t filmType, const FrameLimits& limits,
                             const std::function<void(FoundFrame&, const FramePosition&)>& widenLevels) {
    for (const FramePosition& window : windows) {
        const FoundFrame missed = MakeNominalFrame(window, limits, {.filmType = filmType});
        const auto [top, bottom] = GetSpan(missed);
        const float mostOverlap = 0.15f * (bottom - top);
        const auto isInWindow = [&](const FoundFrame& frame) {
            const auto [start, end] = GetSpan(frame);
            return std::min(end, bottom) - std::max(start, top) > mostOverlap;
        };
        const auto isPart = [&](const FoundFrame& frame) {
            const auto [start, end] = GetSpan(frame);
            return start + end > 2 * top && start + end < 2 * bottom;
        };
        std::vector<FoundFrame> parts;
        std::ranges::copy_if(frames, std::back_inserter(parts), isPart);
        float covered = 0;
        for (const FoundFrame& part : parts)
            covered += part.bottom - part.top;
        // Two pictures of half the size fill it.
        const bool mayBeOne = parts.size() == 1 || covered < 0.85f * (bottom - top);
        const bool hasWhole = std::ranges::any_of(
            frames, [&](const FoundFrame& frame) { return isInWindow(frame) && IsWholePicture(frame); });
        if (std::ranges::none_of(frames, isInWindow) && parts.empty()) {
            frames.push_back(missed);
        } else if (!parts.empty() && !hasWhole && mayBeOne) {
            std::erase_if(frames, isPart);
            widenLevels(frames.emplace_back(WidenToNominalFrame(parts, window, limits)), window);
        }
    }
    std::ranges::sort(frames, {}, GetSpan);
    for (std::size_t i = 0; i < frames.size(); ++i)
        frames[i].index = static_cast<std::uint8_t>(i);
}

// The levels between which a frame's film lies, as the automatic corrections find them in a preview: single
// pixels don't count, nor does what is as small as a speck of dust. Where the holder's edge blurs into the
// film, pixels are darker than any of the picture, and would become the white point of a negative.
class FilmRange {
public:
    void Clear() { m_lines.clear(); }

    // The film lies between these pixels.
    void AddLine(const CFilmDetector& detector, const CFilmDetector::Edges& film,
                 std::int32_t pixelsOfDetail) {
        const std::int32_t width = std::max(pixelsOfDetail, 1);
        if (film.right - film.left < width) return;
        const std::uint16_t* const line = detector.GetLineBuffer();
        LineRange& range = m_lines.emplace_back();
        for (std::int32_t colour = 0; colour < 3; ++colour) {
            std::int32_t sum = 0;
            for (std::int32_t x = film.left; x < film.right; ++x) {
                sum += line[3 * x + colour];
                if (x + 1 - film.left < width) continue;
                range.darkest[colour] = std::min(range.darkest[colour], sum / width);
                range.brightest[colour] = std::max(range.brightest[colour], sum / width);
                sum -= line[3 * (x + 1 - width) + colour];
            }
        }
    }

    // What three lines in a row reach. Nothing with too few lines.
    std::optional<std::pair<std::int32_t, std::int32_t>> Get(std::int32_t colour) const {
        if (m_lines.size() < 3) return std::nullopt;
        std::int32_t darkest = kMaxLevel, brightest = 0;
        for (std::size_t i = 2; i < m_lines.size(); ++i) {
            const auto lines = std::span(m_lines).subspan(i - 2, 3);
            const auto dark = [&](const LineRange& line) { return line.darkest[colour]; };
            const auto bright = [&](const LineRange& line) { return line.brightest[colour]; };
            darkest = std::min(darkest, std::ranges::max(lines | std::views::transform(dark)));
            brightest = std::max(brightest, std::ranges::min(lines | std::views::transform(bright)));
        }
        return {{std::min(darkest, brightest), brightest}};
    }

private:
    struct LineRange {
        std::array<std::int32_t, 3> darkest{kMaxLevel, kMaxLevel, kMaxLevel};
        std::array<std::int32_t, 3> brightest{};
    };
    std::vector<LineRange> m_lines;
};

}  // namespace

// One pre-scan over the sensor's whole width, at the scanner's present take and optics.
class CScannerSCSI::FrameSweep {
public:
    // The start and the length are in centimetres along the holder.
    FrameSweep(CScannerSCSI& scanner, double start, double length, double linesPerInch)
        : m_scanner(scanner),
          m_linesPerCm(linesPerInch / kCentimetresPerInch),
          m_pixelsPerCm(scanner.m_opticResolution / (scanner.m_window.GetTake() * kCentimetresPerInch)),
          m_nextLine(ToLines(start)),
          m_endLine(m_nextLine + std::max(ToLines(length), 1)),
          m_whiteExposure(scanner.m_light.integrationTime * std::max(scanner.m_light.take, 1) /
                          scanner.m_window.GetTake()),
          m_exposure(std::min(m_whiteExposure, kLongestPreScanExposure)) {
        const ScopeExit resetFactor([&] { scanner.m_window.SetLineFactor(1.0); });
        scanner.m_window.SetLineFactor(scanner.m_window.GetTake() * linesPerInch / scanner.m_opticResolution);
        scanner.m_window.SetFullWidth(scanner.m_window.GetTake(), m_endLine - m_nextLine, m_nextLine);
        scanner.SendWindow(scanner.GetScanArea(m_exposure));
    }

    // Of the film in the middle of a frame of that width; -1 without any.
    std::int32_t FindFilmType(double width) {
        CFilmDetector& detector = PrepareDetector({.seenWidth = width}, false);
        detector.Begin();
        for (std::int32_t count = 0; const std::uint16_t* line = ReadLine(); ++count) {
            if (count < m_scanner.m_window.GetRingDepth()) continue;
            detector.ProcessLine(line);
            std::array<std::int32_t, 3> means;
            detector.IsEdgeLine(means);
            CountLine(means);
        }
        detector.Evaluate();
        const std::int32_t type = detector.GetFilmType(true);
        return type == -1 && m_closedLines > 0 && m_openLines == 0 ? GetTypeOfDarkFilm() : type;
    }

    struct Rules {
        // Of the frame, in centimetres, and of the part of it that is looked at.
        double width = 0;
        double seenWidth = 0;
        bool findsEdges = false;
        bool mayHaveMask = true;
        std::int32_t longestGap = 0;
        std::int32_t leastFilmLines = 0;
        std::size_t mostFrames = std::numeric_limits<std::size_t>::max();
    };

    // The frames at one position of the holder, which must not lie before those asked for earlier.
    std::vector<FoundFrame> FindFrames(const FramePosition& position, double start, double length,
                                       const Rules& rules) {
        m_endsInFilm = false;
        m_openLines = 0;
        m_closedLines = 0;
        m_levelSums = {};
        const std::int32_t firstLine = ToLines(start);
        const std::int32_t endLine = std::min(firstLine + ToLines(length), m_endLine);
        while (m_nextLine < firstLine && ReadLine()) {
        }
        // The position may begin between two lines.
        const double missedLines = m_nextLine - start * m_linesPerCm;
        CFilmDetector& detector = PrepareDetector(rules, true);
        detector.Begin();
        CFrameRuns runs(rules.longestGap);
        std::vector<FoundFrame> frames;
        const auto endFrame = [&] {
            detector.Evaluate();
            if (runs.GetFilmLines() >= rules.leastFilmLines && detector.HasFilm()) {
                frames.push_back(Describe(position, runs, missedLines, rules));
            }
            detector.Begin();
        };
        while (m_nextLine < endLine && frames.size() < rules.mostFrames) {
            const std::uint16_t* const line = ReadLine();
            if (!line) return frames;
            detector.AddLine(line);
            std::array<std::int32_t, 3> means;
            const bool isFilm = !detector.IsEdgeLine(means);
            if (m_nextLine == std::max(endLine - 50, firstLine + 1))
                m_endsInFilm = means[kGreen] < kOpenLight;
            CountLine(means);
            NoteLight(means);
            LookIntoWindows(detector, means[kGreen]);
            const CFrameRuns::Event event = runs.AddLine(isFilm);
            if (event == CFrameRuns::Event::kFrameStarts) {
                detector.Begin();
                m_levels.Clear();
            }
            if (event == CFrameRuns::Event::kFrameEnds) endFrame();
            if (!runs.IsInFrame() || !isFilm) continue;
            detector.CollectStatistics();
            // The detector's limits lie some pixels inside the film.
            m_levels.AddLine(detector, detector.GetPixelLimits(), SaturateToInt(kDetail * m_pixelsPerCm));
        }
        if (runs.IsInFrame()) endFrame();
        return frames;
    }

    // Whether there was still film shortly before the end.
    bool EndsInFilm() const { return m_endsInFilm; }

    // Of the stretch that was searched last.
    int CountOpenLines() const { return m_openLines; }

    // Looks into a window of the holder while the frames are searched.
    void Watch(const FramePosition& position, double start, double length) {
        // Its neighbours may reach into it.
        constexpr double margin = 0.15;
        m_windows.push_back(
            {position, ToLines(start + margin * length), ToLines(start + (1 - margin) * length)});
    }
    // Those with film in them. A blank picture can't be told from stars over the sea, and can be thrown away.
    std::vector<FramePosition> GetWindowsWithFilm() const {
        std::vector<FramePosition> positions;
        for (const Window& window : m_windows) {
            if (!window.isOpen) positions.push_back(window.position);
        }
        return positions;
    }

    // Even lines count for no picture while the frames are searched, but the sky has levels too.
    void WidenLevels(FoundFrame& frame, const FramePosition& position) const {
        const auto window = std::ranges::find(m_windows, position, &Window::position);
        for (std::int32_t colour = 0; window != m_windows.end() && colour < 3; ++colour) {
            const auto range = window->levels.Get(colour);
            if (!range) continue;
            const auto [darkest, brightest] = *range;
            frame.lowLevels[colour] = std::min(frame.lowLevels[colour], static_cast<std::uint16_t>(darkest));
            frame.highLevels[colour] =
                std::max(frame.highLevels[colour], static_cast<std::uint16_t>(brightest));
        }
    }

    // An even strip along a picture's end looks like the film beside it. Up to that length of the picture, it
    // belongs to it as far as light passes.
    void TakeInEvenEnds(FoundFrame& frame, double start, double length) const {
        // So much of the film beside a picture is often seen, too.
        constexpr double usual = 0.055;
        const double most = length - (frame.bottom - frame.top);
        const auto measure = [&](double end, std::int32_t step) {
            // One line is left to the holder.
            const std::int32_t first = ToLines(start + end) + (step < 0 ? -1 : 0);
            std::int32_t count = 0;
            while (count < ToLines(most) &&
                   std::ranges::binary_search(m_litLines, first + step * (count + 1)))
                ++count;
            const double size = count / m_linesPerCm;
            return static_cast<float>(size > usual ? size : 0);
        };
        const float above = measure(frame.top, -1);
        frame.bottom += measure(frame.bottom, 1);
        frame.top -= above;
    }

    // Of film that shows no picture to the detector. A negative is nearly clear then.
    std::int16_t GetTypeOfDarkFilm() const {
        constexpr std::int64_t clear = 1000;
        const std::int64_t lines = std::max(m_closedLines, 1);
        if (m_levelSums[kGreen] < clear * lines) return kFilmPositive;
        return m_levelSums[kRed] > 3 * m_levelSums[kBlue] / 2 ? kFilmColorNegative : kFilmBlackWhiteNegative;
    }

private:
    enum Colour { kRed, kGreen, kBlue };
    static constexpr std::int32_t kOpenLight = 15000;
    // In centimetres: three pixels of a preview.
    static constexpr double kDetail = 0.02;

    struct Window {
        FramePosition position;
        std::int32_t firstLine;
        std::int32_t endLine;
        bool isOpen = false;
        FilmRange levels{};
    };

    void CountLine(const std::array<std::int32_t, 3>& means) {
        if (means[kGreen] >= kOpenLight) {
            ++m_openLines;
        } else {
            ++m_closedLines;
            std::ranges::transform(m_levelSums, means, m_levelSums.begin(), std::plus());
        }
    }

    void NoteLight(const std::array<std::int32_t, 3>& means) {
        constexpr std::int32_t dark = 120;
        if (std::ranges::max(means) >= dark && means[kGreen] < kOpenLight)
            m_litLines.push_back(m_nextLine - 1);
    }

    void LookIntoWindows(CFilmDetector& detector, std::int32_t green) {
        for (Window& window : m_windows) {
            if (m_nextLine <= window.firstLine || m_nextLine > window.endLine) continue;
            window.isOpen |= green >= kOpenLight;
            // An even line has no limits to be found.
            const std::int32_t margin = (m_seen.right - m_seen.left) / 8;
            if (green < kOpenLight)
                window.levels.AddLine(detector, {m_seen.left + margin, m_seen.right - margin},
                                      SaturateToInt(kDetail * m_pixelsPerCm));
        }
    }

    std::int32_t ToLines(double centimetres) const { return SaturateToInt(centimetres * m_linesPerCm); }
    double GetCentre() const {
        return m_scanner.m_window.GetRawLeftSkip() + m_scanner.m_window.GetPixels() / 2.0;
    }

    // Null at the end, and when stopped.
    const std::uint16_t* ReadLine() {
        if (m_nextLine >= m_endLine || m_scanner.m_link.IsStopped()) return nullptr;
        ++m_nextLine;
        const std::uint16_t* const line = m_scanner.ReadRawLine(m_scanner.m_window.GetRawPixels()).data();
        return m_scanner.m_link.IsAborted() ? nullptr : line;
    }

    CFilmDetector& PrepareDetector(const Rules& rules, bool mayUseShading) {
        const LightFigures& light = m_scanner.m_light;
        const bool usesShading =
            mayUseShading && m_scanner.m_shading.GetTake() == m_scanner.m_window.GetTake();
        const bool knowsEdges = usesShading && light.rightEdge > 0;
        const double reach = std::max(rules.seenWidth * m_pixelsPerCm, double{kNarrowestDetectedLine}) / 2;
        m_seen = {std::max(SaturateToInt(GetCentre() - reach),
                           knowsEdges ? light.leftEdge : m_scanner.m_window.GetRawLeftSkip()),
                  std::min(SaturateToInt(GetCentre() + reach),
                           knowsEdges ? light.rightEdge : m_scanner.m_window.GetRawPixels())};
        // Light that was measured under a fault may have its edges anywhere.
        const std::int32_t pixels = std::max(m_scanner.m_window.GetRawPixels(), kNarrowestDetectedLine);
        m_seen.left = std::clamp(m_seen.left, 0, pixels - kNarrowestDetectedLine);
        m_seen.right = std::clamp(m_seen.right, m_seen.left + kNarrowestDetectedLine, pixels);

        CFilmDetector& detector = m_detector.emplace(CFilmDetector::Setup{
            .findsEdges = rules.findsEdges,
            .profilesJumps = true,
            .countsColors = true,
            .mayHaveMask = rules.mayHaveMask,
            .lineWidth = m_scanner.m_window.GetRawPixels(),
            .analysisStart = m_seen.left,
            .analysisLength = m_seen.right - m_seen.left,
            .horizontalResolution = static_cast<float>(m_pixelsPerCm * kCentimetresPerInch),
            .lineResolution = static_cast<float>(m_linesPerCm * kCentimetresPerInch),
            // The holder and the bare lamp are no film.
            .reducedRange = true});
        const float brightening = m_exposure > 0 ? static_cast<float>(m_whiteExposure) / m_exposure : 1.0f;
        if (usesShading) {
            detector.SetPixelCorrection(m_scanner.m_shading.GetWhiteGains().data(),
                                        m_scanner.m_shading.GetDarkLevels().data(), brightening);
        } else {
            detector.SetChannelCorrection(&light.gains, light.darkMean, brightening);
        }
        return detector;
    }

    FoundFrame Describe(const FramePosition& position, const CFrameRuns& runs, double missedLines,
                        const Rules& rules) const {
        const CFilmDetector::Edges edges = rules.findsEdges ? m_detector->GetFilmEdges() : m_seen;
        const double direction = m_scanner.IsMirrored() ? -1 : 1;
        const auto across = [&](std::int32_t column) {
            return static_cast<float>(std::clamp(
                rules.width / 2 + direction * (column - GetCentre()) / m_pixelsPerCm, 0.0, rules.width));
        };
        // The holder may cover a part of the first and of the last line, as of the outermost pixels.
        const std::int32_t inset = rules.findsEdges ? 1 : 0;
        FoundFrame frame{
            .variant = static_cast<std::int8_t>(position.second),
            .frameId = position.first,
            .top = static_cast<float>((missedLines + runs.GetTop() + inset) / m_linesPerCm),
            .bottom = static_cast<float>((missedLines + runs.GetBottom() - inset) / m_linesPerCm),
            .left = std::min(across(edges.left), across(edges.right)),
            .right = std::max(across(edges.left), across(edges.right)),
            .filmType = static_cast<std::int16_t>(m_detector->GetFilmType(true)),
            .focusLine = static_cast<float>(std::max(m_detector->GetEdgeLine(), 0)) / runs.GetFilmLines()};
        for (std::int32_t colour = 0; colour < 3; ++colour) {
            const CStatHistogram& histogram = m_detector->GetChannelHistogram(colour);
            const auto [low, high] = m_levels.Get(colour).value_or(
                std::pair(histogram.GetPercentileValue(0, true), histogram.GetPercentileValue(1000, true)));
            frame.lowLevels[colour] = static_cast<std::uint16_t>(low);
            frame.highLevels[colour] = static_cast<std::uint16_t>(high);
        }
        return frame;
    }

    CScannerSCSI& m_scanner;
    double m_linesPerCm;
    double m_pixelsPerCm;
    // Counted from the holder's start.
    std::int32_t m_nextLine;
    std::int32_t m_endLine;
    // What the light's figures hold for. They may come from another take, and binned pixels add up.
    std::int32_t m_whiteExposure;
    std::int32_t m_exposure;
    std::optional<CFilmDetector> m_detector;
    CFilmDetector::Edges m_seen;
    FilmRange m_levels;
    std::vector<Window> m_windows;
    bool m_endsInFilm = false;
    int m_openLines = 0;
    int m_closedLines = 0;
    std::array<std::int64_t, 3> m_levelSums{};
    // Those in which light comes through film.
    std::vector<std::int32_t> m_litLines;
};

// --- One position ---

bool CScannerSCSI::FindFramePosition(FrameId frameId, std::int32_t variant, std::int32_t& filmType) {
    const CFrameManager& frames = GetFrameManager();
    filmType = -1;
    if (!HasModePages() || frames.IsReflective(frameId)) return true;
    const Operation operation(m_link);
    if (variant == 1 && !CheckHolderAgainstFrame(frameId, false)) return false;
    if (MoveFeederToCurrentSlot() != FeederResult::kOK) return false;
    MeasureLight();
    ShowProgressTitle(kTextFrameSearch);
    if (m_link.IsStopped() || m_light.integrationTime == 0) return false;

    // The middle four fifths of the frame, in as many lines as take the same time at any exposure.
    const double length = frames.GetFrameLength(frameId, variant);
    const double linesPerInch = 160000.0 /
                                std::clamp(m_light.integrationTime, 1000, kLongestPreScanExposure) / 0.8 *
                                kCentimetresPerInch;
    m_window.SetTake(m_light.take);
    FrameSweep sweep(*this, frames.GetFrameFactor(frameId, variant) + length / 10, 0.8 * length,
                     linesPerInch);
    SetScannerMode(kModeScanStart);
    m_link.WaitUntilIdle();
    SendScanCommand(ScanCommand::kScan, 1);
    filmType = sweep.FindFilmType(0.8 * frames.GetMaxResolution(frameId, variant));
    StopScanMotion();
    return filmType != -1;
}

// --- A whole holder ---

std::vector<FoundFrame> CScannerSCSI::ListFramesWithoutScan(const FrameSearch& search) const {
    std::vector<FoundFrame> frames;
    for (const FramePosition& position : ListPositions(search)) {
        Append(frames, MakeNominalFrame(position, search.limits));
    }
    return frames;
}

// The optics of the description's frame, at the coarsest take.
void CScannerSCSI::PlacePreScan() {
    ResetScanCounters();
    SetFrame(Describe().GetFrame(), Describe().GetFrameVariant());
    m_window.SetFullWidth(GetTake(GetTakeIndex(m_opticResolution)), 1);
}

ScanStatus CScannerSCSI::FindFramesOnHolder(std::vector<FoundFrame>& frames, const FrameSearch& search,
                                            CProgress* progress) {
    frames.clear();
    const bool needsNoScan =
        search.mode != FrameSearchMode::kDetectEdges && search.nominalAllowed && !Describe().GetAutoFocus();
    if (!HasModePages() || GetFrameManager().IsReflective(search.frameId) || m_model == kScannerTQ ||
        needsNoScan) {
        frames = ListFramesWithoutScan(search);
        return ScanStatus::kOK;
    }
    const Operation operation(m_link, progress);
    if (!CheckHolderAgainstFrame(search.frameId, false)) return ScanStatus::kCancelled;
    if (!m_link.GetProgress().IsActive()) m_link.GetProgress().Start(1000, "P");
    ShowProgressTitle(kTextFrameSearch);
    if (MoveFeederToCurrentSlot() != FeederResult::kOK) return ScanStatus::kCancelled;

    DescriptionOverride wholeHolder(*this, search.frameId,
                                    GetFrameManager().GetDefaultVariant(search.frameId));
    PlacePreScan();
    if (!IsCalibrationValid()) {
        m_link.ReportTransportErrors();
        CalibrateForFrameScan();
    }
    m_link.WaitUntilIdle();
    if (!m_link.IsStopped()) SweepHolder(frames, search);
    for (FoundFrame& frame : frames | std::views::reverse) {
        FocusFrame(frame, search);
    }
    return FinishFrameSearch();
}

void CScannerSCSI::SweepHolder(std::vector<FoundFrame>& frames, const FrameSearch& search) {
    const CFrameManager& manager = GetFrameManager();
    const std::vector<FramePosition> positions = ListPositions(search);
    if (positions.empty()) return;
    const auto startOf = [&](const FramePosition& at) -> double {
        return manager.GetFrameFactor(at.first, at.second);
    };
    const auto lengthOf = [&](const FramePosition& at) -> double {
        return manager.GetFrameLength(at.first, at.second);
    };
    const double start = std::ranges::min(positions | std::views::transform(startOf));
    const double end = std::ranges::max(positions | std::views::transform([&](const FramePosition& at) {
                                            return startOf(at) + lengthOf(at);
                                        }));
    const double linesPerInch = m_model == kScannerT70 ? 200 : 100;
    FrameSweep sweep(*this, start, end - start, linesPerInch);

    // A strip is searched as a whole, and a picture by night shows the detector nothing. But its window is
    // known.
    const bool isMounted = GetHolderType() == kHolderStripFeeder || search.frameId == kFrameSlide;
    const bool detectsEdges = search.mode == FrameSearchMode::kDetectEdges;
    std::vector<FramePosition> windows;
    if (detectsEdges && !isMounted && positions.size() == 1) {
        manager.ListFramePositions(search.frameId, search.frameId, CFrameManager::kAllPositions, windows);
    }
    for (const FramePosition& window : windows.empty() ? positions : windows)
        sweep.Watch(window, startOf(window), lengthOf(window));
    SendScanCommand(ScanCommand::kScan, 8);

    // A nominal frame is one frame, whatever gaps its picture seems to have.
    const std::int32_t longestGap = detectsEdges ? SaturateToInt(linesPerInch * kLongestGapInches)
                                                 : std::numeric_limits<std::int32_t>::max();
    for (const FramePosition& position : positions) {
        const double width = GetFrameWidth(position.first, position.second);
        const double aperture =
            m_model == kScannerT20 ? manager.GetVariantMaxResolution(position.first, position.second) : 0;
        const FrameSweep::Rules rules{.width = width,
                                      .seenWidth = aperture > 0 ? aperture : width,
                                      .findsEdges = detectsEdges,
                                      .mayHaveMask = !search.isPositive && !isMounted,
                                      .longestGap = longestGap,
                                      .leastFilmLines = 26};
        std::vector<FoundFrame> found =
            sweep.FindFrames(position, startOf(position), lengthOf(position), rules);
        // A picture by night shows nothing to the detector. An empty place would be open light.
        if (found.empty() && windows.size() <= 1 && sweep.EndsInFilm() && !m_link.IsStopped())
            found = {MakeNominalFrame(position, search.limits, {.filmType = sweep.GetTypeOfDarkFilm()})};
        // What is as dark as the holder may be the road under an evening sky. Where a smaller film ends,
        // light passes. On the T20's glass the film may lie anywhere.
        if (detectsEdges && !isMounted && m_model != kScannerT20 && sweep.CountOpenLines() == 0 &&
            HasRoomForOne(lengthOf(position), width)) {
            if (IsCutShort(found, lengthOf(position), width))
                found = {WidenToNominalFrame(found, position, search.limits)};
            if (found.size() == 1) {
                sweep.TakeInEvenEnds(found.front(), startOf(position), lengthOf(position));
                sweep.WidenLevels(found.front(), position);
            }
        }
        for (const FoundFrame& frame : found) {
            Append(frames, detectsEdges ? frame : MakeNominalFrame(position, search.limits, frame));
        }
    }
    StopScanMotion();
    if (!detectsEdges || m_link.IsStopped()) return;
    if (isMounted && ReplaceDoubtfulSlide(frames, positions.front(), search.limits))
        sweep.WidenLevels(frames.front(), positions.front());
    if (windows.size() > 1) {
        for (FoundFrame& frame : frames)
            if (IsWholePicture(frame))
                sweep.TakeInEvenEnds(frame, startOf({frame.frameId, frame.variant}), kSmallPictureLength);
        const std::int16_t filmType = frames.empty() ? sweep.GetTypeOfDarkFilm() : frames.front().filmType;
        ReplaceDoubtfulPictures(
            frames, sweep.GetWindowsWithFilm(), filmType, search.limits,
            [&](FoundFrame& frame, const auto& window) { sweep.WidenLevels(frame, window); });
    }
}

// With the optics that the frame's scan will have.
void CScannerSCSI::FocusFrame(FoundFrame& frame, const FrameSearch& search) {
    if (!Describe().GetAutoFocus() || m_model == kScannerT20 || m_link.IsStopped()) return;
    DescriptionOverride description(*this, frame.frameId, frame.variant);
    description->SetCrop(frame.left, frame.top, frame.right, frame.bottom);
    description->SetZoom(100);
    double resolution = GetFrameOpticalResolution() * search.zoomPercent / 100;
    const double megabytes = 6 * std::pow(resolution / kCentimetresPerInch, 2) * description->GetCropWidth() *
                             description->GetCropHeight() / (1 << 20);
    if (search.maxMegabytes > 0 && megabytes > search.maxMegabytes)
        resolution /= std::sqrt(megabytes / search.maxMegabytes);
    description->SetResolution(static_cast<std::uint16_t>(std::clamp(std::round(resolution), 1.0, 65535.0)));
    if (GetVariantFlag()) description->SetResizeLevel(kResizeTrueResolution);

    ResetScanCounters();
    const ScopeExit reset([this] {
        m_window.SetLineFactor(1.0);
        m_resolutionFactor = 1.0;
        m_focusLine = 0;
    });
    SetFrame(frame.frameId, frame.variant);
    m_window.SetTake(GetTakeFactor(false));
    ComputeOutputSize(nullptr);
    ComputeWindow(0);
    m_focusLine = frame.focusLine;
    m_link.WaitUntilIdle();
    if (Autofocus()) frame.focus = m_focusResult == kNoFocusFound ? 0 : m_focusResult;
}

ScanStatus CScannerSCSI::FinishFrameSearch() {
    const ScanStatus status = ReportStop();
    m_link.ResumeUnlessLost();
    SetScannerMode(kModeHome);
    m_link.WaitUntilIdle();
    return status;
}

// --- A strip ---

ScanStatus CScannerSCSI::FindFramesOnStrip(std::vector<FoundFrame>& frames, FrameId frameId,
                                           CProgress* progress) {
    // More than the longest roll of film has.
    constexpr std::int32_t mostAdvances = 100;
    frames.clear();
    if (!HasModePages()) return ScanStatus::kNotSupported;
    const Operation operation(m_link, progress);
    ShowProgressTitle(kTextFrameSearch);
    const DescriptionOverride description(*this, frameId, 1);
    PlacePreScan();
    const double length = GetMaxHeight();
    constexpr double linesPerInch = 300;
    const double longestGap =
        m_stripGapLength > 0 ? m_stripGapLength * 190.5 : linesPerInch * kLongestGapInches;
    const FrameSweep::Rules rules{.width = GetMaxWidth(),
                                  .seenWidth = GetMaxWidth(),
                                  .longestGap = SaturateToInt(longestGap),
                                  .leastFilmLines = 75,
                                  .mostFrames = 2};
    for (std::int32_t advance = 0; advance < mostAdvances; ++advance) {
        m_link.WaitUntilIdle();
        if (m_link.IsStopped() || m_link.HasErrors()) break;
        FrameSweep sweep(*this, 0, length, linesPerInch);
        SendScanCommand(ScanCommand::kScan, 8);
        for (const FoundFrame& frame : sweep.FindFrames({frameId, 1}, 0, length, rules)) {
            Append(frames, frame);
        }
        StopScanMotion();
        if (m_link.IsStopped()) break;
        if (!frames.empty() && IsCutOff(frames.front(), length)) {
            MoveStrip(frames.front().top - kStripOverlap);
            frames.clear();
            continue;
        }
        if (!frames.empty() || !sweep.EndsInFilm()) break;
        MoveStrip(frameId == kFrameStrip24x36 ? 3.5f : static_cast<float>(length - kStripOverlap));
    }
    if (!frames.empty()) FocusFrame(frames.front(), {});
    return FinishFrameSearch();
}
