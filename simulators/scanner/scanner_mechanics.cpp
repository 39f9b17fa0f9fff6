// Windows, modes and motors of the simulated scanner.
#include <cmath>
#include <limits>

#include "simulators/scanner/scanner_facts.h"
#include "simulators/scanner/simulated_scanner.h"

namespace {

constexpr std::uint32_t kMoveMilliseconds = 10;
constexpr std::uint32_t kLongestWindow = 1'000'000;
// Keeps sums and differences of positions within 32 bits, also when GetRow takes off a lens sweep
// of up to 1e7 steps.
constexpr std::int32_t kLongestTravel = 10'000'000;
// Smaller values in a window's time field are percentages of the exposure that the scanner finds itself.
constexpr std::uint32_t kShortestIntegration = 1001;

// The values index the table of positions in SetMode, so the two must keep the same order.
enum Mode { kBlack, kWhite, kHolderCode, kMonitor, kHome, kScanStart };
enum ScanKind { kPicture = 1, kFocusSweep = 4, kAutofocus = 6 };
enum Operation { kMoveTo = 3, kReference = 5, kFeed = 7, kSetCounter = 8 };
enum Motor { kDrum = 1, kFocus = 2, kFeeder = 8, kSecondCounter = 16, kStrip = 24 };

int ToCount(std::uint32_t value, std::uint32_t limit) {
    Require(value <= limit, kSenseInvalidParameter);
    return static_cast<int>(value);
}

std::int32_t ToSteps(std::uint32_t value) {
    // Reads the field as two's complement: 0xFFFFFFFF is -1 step. The range is tested after that,
    // in both directions.
    const auto steps = static_cast<std::int32_t>(value);
    Require(steps >= -kLongestTravel && steps <= kLongestTravel, kSenseInvalidParameter);
    return steps;
}

}  // namespace

void CSimulatedScanner::Show(View view) {
    m_view = view;
    m_nextLine = 0;
    const std::size_t rows = view == View::Picture ? 2 * m_window.lineDistance + 1 : 1;
    m_rows.resize(std::max(rows, m_rows.size()));
    // The length of this vector is the length of GetRow's ring; m_rows may stay longer to keep its
    // buffers. The lowest integer marks a slot as empty.
    m_rowNumbers.assign(rows, std::numeric_limits<int>::min());
}

void CSimulatedScanner::SetWindow(Exchange& exchange) {
    const auto list = exchange.Receive(exchange.GetField(6, 3));
    // Four zero bytes, then the length of what follows these eight bytes. This header is
    // big-endian on both classes, while the class 2 fields after it are little-endian.
    Require(list.size() > 8 && GetBigEndian(list, 0, 4) == 0 && GetBigEndian(list, 4, 4) == list.size() - 8,
            kSenseInvalidParameter);
    IsClass2() ? TakeClass2Window(list) : TakeClass1Window(list);
    m_sensor.SetTake(m_window.take);
}

void CSimulatedScanner::TakeClass2Window(std::span<const std::uint8_t> list) {
    const auto field = [list](std::size_t offset) { return GetLittleEndian(list, offset, 4); };
    // The size is tested first, so the fields are read only from a full list. The resolution comes
    // in ten-thousandths of a line per inch: 28000000 means 2800.
    Require(list.size() == 68 && field(10) >= 100 && list[48] <= 1 && list[49] >= 1 && list[49] <= 4,
            kSenseInvalidParameter);
    // The values gather in a local window and reach the members after the last check.
    Window window{.linesPerInch = field(10) / 10000.0, .take = list[49]};
    window.left = ToCount(field(14), CLineSensor::kPixels / window.take);
    window.top = ToCount(field(18), kLongestWindow);
    // The host gets as many pixels more as the sensor has masked ones.
    const int width = ToCount(field(22), CLineSensor::kPixels / window.take);
    const int masked = CLineSensor::kMaskedPixels / window.take;
    // The masked pixels count too: at take 1 and left 0 the widest window is 7992, which makes
    // 8016 pixels with the 24 masked ones.
    Require(window.left + masked + width <= CLineSensor::kPixels / window.take, kSenseInvalidParameter);
    window.pixels = width + masked;
    window.lines = ToCount(field(26), kLongestWindow);
    window.reflective = list[48] == 0;
    window.start = ToSteps(field(62));
    const std::int32_t focus = ToSteps(field(54)), zoom = ToSteps(field(58));
    m_focus = focus;
    m_zoom = zoom;

    // The sensor's rows are 12 pixels apart at the lens's resolution; scanning 1440 lines per inch
    // through a lens set to 2880 makes that 6 lines. It needs the new zoom and focus, so they are
    // stored first.
    const double distance =
        CLineSensor::kRowDistance * window.linesPerInch / m_lens.GetResolution(m_zoom, m_focus);
    window.lineDistance = static_cast<int>(std::lround(std::min(distance, 2.0 * CLineSensor::kRowDistance)));
    // 0 keeps the exposure. From 1 to 1000 it is a percentage of light at the film exposure. From
    // 1001 on it is a time, multiplied by the take: 6000 at take 4 counts as 24000.
    if (field(50) != 0)
        m_exposure = field(50) < kShortestIntegration ? kFilmExposure : 1.0 * field(50) * window.take;
    if (field(50) != 0 && field(50) < kShortestIntegration) window.lightPercent = static_cast<int>(field(50));
    m_window = window;
    // A window that arrives during a scan ends it. Otherwise the view stays, but starts again at
    // its first line.
    Show(IsScanning() ? View::Still : m_view);
}

void CSimulatedScanner::TakeClass1Window(std::span<const std::uint8_t> list) {
    const auto field = [list](std::size_t offset, std::size_t size = 4) {
        return GetBigEndian(list, offset, size);
    };
    const std::uint32_t mode = field(70, 2), take = field(50, 2);
    const bool extended = mode & 2;
    // The take must divide 12, so the distance between the colour rows is a whole number of binned
    // pixels. Those takes also divide the sensor's 8016 pixels, as SetTake needs.
    Require(list.size() == (extended ? 84u : 72u) && take >= 1 && CLineSensor::kRowDistance % take == 0,
            kSenseInvalidParameter);
    // At least 1, because GetRow divides by the lines per inch.
    Window window{.linesPerInch = std::max(field(10), 1u) / 10000.0, .take = static_cast<int>(take)};
    window.left = ToCount(field(14), CLineSensor::kPixels / take);
    window.top = ToCount(field(18), kLongestWindow);
    window.pixels = ToCount(field(22), CLineSensor::kPixels / take);
    Require(window.left + window.pixels <= CLineSensor::kPixels / window.take, kSenseInvalidParameter);
    window.lines = ToCount(field(26), kLongestWindow);
    window.reflective = list[69] != 0;
    window.start = ToSteps(field(64)) + (mode == 2 ? kClass1RunUp : 0);
    window.lineDistance = ToCount(field(54, 2), 2 * CLineSensor::kRowDistance);
    const std::int32_t focus = ToSteps(field(56)), zoom = ToSteps(field(60));
    m_focus = focus;
    m_zoom = zoom;

    // Service windows have two lines before the picture; with mode bit 0 they show one line of film at once.
    const int leadingLines = static_cast<int>(field(52, 2));
    const bool service = leadingLines == 2;
    // Outside service windows up to 60 leading lines, or as many as an extended window names, are
    // dark and the rest white: 100 leading lines make 60 dark and 40 white. Mode bit 0 drops the
    // white ones, so the picture follows the dark lines directly.
    window.darkLines = service ? 0 : std::min(leadingLines, extended ? static_cast<int>(field(82, 2)) : 60);
    window.whiteLines = mode & 1 ? 0 : leadingLines - window.darkLines;
    m_exposure = window.reflective ? kPrintExposure : kFilmExposure;
    if (extended && list[76] != 0) window.lightPercent = list[76];
    m_window = window;

    // This window starts the picture by itself, without StartScan, so the focus error is noted
    // here as StartScan does it. An empty or a service window shows the still line at the drum's
    // position instead.
    const bool scans = window.pixels != 0 && window.lines != 0 && !service;
    if (scans) m_focusError = GetDefocus(m_zoom, m_focus);
    m_position = kFilmOrigin + static_cast<std::int32_t>(GetAlong(window.start) * kStepsPerCentimetre);
    Show(scans ? View::Picture : View::Still);
}

void CSimulatedScanner::SetMode(Exchange& exchange) {
    // The limit on byte 3 also guards the index into the positions below.
    Require(exchange.GetField(6, 3) == 2 && exchange[2] <= 1 && exchange[3] <= kScanStart &&
            exchange[4] <= 1 && exchange[5] <= 1);
    exchange.Receive(2);
    const bool adjust = exchange[4] != 0;
    const int mode = exchange[3];
    if (mode == kWhite && adjust && !m_window.reflective) m_exposure = kFilmExposure;
    if (mode == kWhite) m_gainsAdjusted = exchange[2] != 0;
    if (mode == kBlack && adjust) m_offsetsAdjusted = true;

    if (exchange[5] != 0) {
        const auto windowStart =
            kFilmOrigin + static_cast<std::int32_t>(GetAlong(m_window.start) * kStepsPerCentimetre);
        // In the order of Mode. The monitor and the scan start both go to where the window begins.
        const std::int32_t positions[] = {kBlackPosition, kWhitePosition, kCodePosition,
                                          windowStart,    kHomePosition,  windowStart};
        m_position = positions[mode];
        m_movingUntil = exchange.GetMilliseconds() + kMoveMilliseconds;
    }
    Show(mode == kBlack ? View::Dark : mode == kWhite ? View::White : View::Still);
    // Tested last: the drum, the flags and the view have already changed when the command is
    // refused. It concerns only an adjusting white calibration for film with a take of 4 or more,
    // below the lowest binned resolution.
    Require(mode != kWhite || !adjust || m_window.reflective || m_window.take < 4 ||
                m_lens.GetResolution(m_zoom, m_focus) >= m_setup.lowestBinnedResolution,
            kSenseTooMuchLight);
}

// The transport doesn't count SCAN among the commands that send data, so its two bytes may go either way.
void CSimulatedScanner::StartScan(Exchange& exchange) {
    Require(exchange[4] == 1 && exchange.GetLength() == 2);
    Require(m_window.pixels != 0, kSenseWrongSequence);
    exchange.AcceptEitherWay();
    switch (exchange[3]) {
        case kPicture:
            m_focusError = GetDefocus(m_zoom, m_focus);
            // Index 0 counts film scans and index 1 reflective ones; SenseLog reports both.
            ++m_scanCounts[m_window.reflective];
            return Show(View::Picture);
        case kFocusSweep:
            return Show(View::FocusSweep);
        case kAutofocus:
            return Show(View::AutofocusSweep);
        default:
            Refuse(kSenseInvalidField);
    }
}

void CSimulatedScanner::MoveMotor(Exchange& exchange) {
    Require(exchange.GetField(6, 3) == 4);
    const std::int32_t value = ToSteps(GetLittleEndian(exchange.Receive(4), 0, 4));
    const auto is = [&exchange](Operation operation, Motor motor) {
        return exchange[2] == operation && exchange[3] == motor;
    };
    if (is(kMoveTo, kDrum))
        m_position = value;
    else if (is(kReference, kDrum))
        m_position = kHomePosition;
    else if (is(kMoveTo, kFocus))
        m_focus = value;
    else if (is(kFeed, kFeeder) || is(kReference, kFeeder))
        MoveFeeder(value);
    else if (is(kSetCounter, kSecondCounter))
        m_stripCounters[1] = value;
    else if (is(kMoveTo, kStrip))
        m_stripCounters[0] = m_stripCounters[1] = value;
    else
        Refuse(kSenseInvalidField);
    // Moving the drum or interrupting a scan leads to the still line. Other moves keep the view,
    // yet Show must run for them too, because a new focus or feeder place makes the cached rows
    // stale.
    Show(exchange[3] == kDrum || IsScanning() ? View::Still : m_view);
}

void CSimulatedScanner::MoveFeeder(std::int32_t place) {
    // Place 0, the empty gate, is valid. A holder that is no feeder has 0 places and so accepts
    // nothing else.
    Require(place >= 0 && place <= m_holder.GetPlaceCount(), kSenseFeederFault);
    // Once at the jammed place, the feeder stays there and reports no fault; the host can tell
    // only by asking ReportMotor for the place. A jammed place of 0 means no jam.
    const bool jammed = m_setup.jammedPlace != 0 && m_place == m_setup.jammedPlace;
    if (!jammed) m_place = place;
    m_holder.SetPlace(m_place);
}

void CSimulatedScanner::ReportMotor(Exchange& exchange) {
    Require(exchange.GetField(6, 3) == 4);
    std::int32_t value = 0;
    switch (exchange[5]) {
        case kDrum:
            value = m_position;
            break;
        case kFocus:
            value = m_focus;
            break;
        case kFeeder:
            // The feeder's number serves two values: byte 4 chooses between the place and the
            // first strip counter.
            value = exchange[4] == 1 ? m_place : m_stripCounters[0];
            break;
        case kSecondCounter:
            value = m_stripCounters[1];
            break;
        default:
            Refuse(kSenseInvalidField);
    }
    PutLittleEndian(exchange.BeginSend(4), 0, 4, value);
}

void CSimulatedScanner::ReportStatusWord(Exchange& exchange) {
    Require(exchange[4] == 2);
    // An end more than 10 ms ahead counts as stale, as when the clock has started afresh. With an
    // end at 5010, 5003 is moving, but 20 is not.
    const bool moving = exchange.GetMilliseconds() < m_movingUntil &&
                        m_movingUntil - exchange.GetMilliseconds() <= kMoveMilliseconds;
    PutLittleEndian(exchange.BeginSend(2), 0, 2, moving ? 1 : 0);
}
