// The lines that the simulated scanner delivers.
#include <cmath>

#include "simulators/scanner/scanner_facts.h"
#include "simulators/scanner/simulated_scanner.h"

namespace {

constexpr std::size_t kBytesPerPixel = 6;
// The middle of the unmasked pixels 24 to 8016, which is 4020, and not the middle of the whole
// sensor.
constexpr double kAxisPixel = (CLineSensor::kPixels + CLineSensor::kMaskedPixels) / 2.0;
// In a sweep the lens motors move as far as the drum would.
constexpr double kLensStepsPerInch = 25.4 * 12800 / 3;
// The radius of the blur on the film, in centimetres, for each step out of focus.
constexpr double kBlurPerStep = 0.7e-6;
constexpr float kWidestBlur = 60;

// Below the drum's white position: the reference mark, a slit, and then the drum's closed part.
constexpr std::int32_t kSlitPosition = -12000;
constexpr std::int32_t kClosedPosition = -18000;
constexpr float kSlitHalfWidth = 1.0f;

// Where each kind of holder has its film, in steps from the plane that the lens is calibrated for.
int GetFilmPlane(Holder holder) {
    if (holder == Holder::SlideMount || holder == Holder::SlideFeeder || holder == Holder::BatchFeeder)
        return -12000;
    return holder == Holder::Small24x36 || holder == Holder::Strip24x36x4 ? -1000 : 0;
}

}  // namespace

// A read is a number of whole lines, or the beginning of one.
void CSimulatedScanner::ReadLines(Exchange& exchange) {
    const std::size_t length = exchange.GetField(6, 3);
    const std::size_t lineSize = kBytesPerPixel * m_window.pixels;
    Require(lineSize != 0, kSenseWrongSequence);
    // A read shorter than a line still uses that line up: MakeLine counts it, and the next read
    // begins with the following one.
    Require(length != 0 && length % 2 == 0 && (length < lineSize || length % lineSize == 0));
    const std::span<std::uint8_t> data = exchange.BeginSend(length);

    // With an interval of 3, picture reads 3, 6 and 9 bring only 0xFF. They return before
    // MakeLine, so no line is lost and the next read goes on where the last good one stopped.
    if (m_view == View::Picture && m_setup.busyMarkerInterval != 0 &&
        ++m_pictureReads % m_setup.busyMarkerInterval == 0) {
        std::ranges::fill(data, 0xFF);
        return;
    }
    for (std::size_t offset = 0; offset < length; offset += lineSize) {
        Require(!IsClass2() || !IsScanning() || m_nextLine < m_window.lines, kSenseEndOfScan);
        MakeLine(data.subspan(offset, std::min(lineSize, length)));
    }
}

void CSimulatedScanner::MakeLine(std::span<std::uint8_t> bytes) {
    const int line = m_nextLine++;
    const bool lit = m_lampOn && m_view != View::Dark && line >= m_window.darkLines;
    const bool dimmed =
        !m_gainsAdjusted && m_view == View::Picture && line >= m_window.darkLines + m_window.whiteLines;
    // The ratio is 1 at the exposure that suits the kind of original, which brings white to about
    // 14000. A light percentage of 50 halves it, but only on picture lines and while the gains
    // aren't adjusted.
    const double exposure = m_exposure / (m_window.reflective ? kPrintExposure : kFilmExposure) *
                            m_setup.lampBrightness * (dimmed ? m_window.lightPercent / 100.0 : 1);
    m_samples.resize(3 * static_cast<std::size_t>(m_window.pixels));
    m_sensor.Expose(m_window.left, GetLight(line - m_window.darkLines - m_window.whiteLines),
                    lit ? static_cast<float>(exposure) : 0, m_samples);

    // The newer scanners fill 16 bits.
    const int shift = IsClass2() ? 2 : 0;
    const std::size_t high = m_window.bigEndian ? 0 : 1;
    for (std::size_t i = 0; i < bytes.size() / 2; ++i) {
        const int sample = m_samples[i] << shift;
        bytes[2 * i + high] = static_cast<std::uint8_t>(sample >> 8);
        bytes[2 * i + 1 - high] = static_cast<std::uint8_t>(sample);
    }
}

// Lines below 0 come before the picture and look at the bare lamp.
std::array<const SceneColour*, 3> CSimulatedScanner::GetLight(int line) {
    // The bare-lamp row lives in m_scratch, which RenderFilm also hands to BlurLine, so these
    // pointers hold only until the next row is made.
    if (line < 0 || m_view == View::White || m_view == View::Dark) {
        m_scratch.assign(m_window.pixels, {1, 1, 1});
        return {m_scratch.data(), m_scratch.data(), m_scratch.data()};
    }
    // The colours' sensor rows lie apart, so one line shows three film rows: red sees the row that
    // blue saw 2 * lineDistance lines earlier.
    if (m_view == View::Picture)
        return {GetRow(line - 2 * m_window.lineDistance), GetRow(line - m_window.lineDistance), GetRow(line)};
    const SceneColour* row = GetRow(m_view == View::Still ? 0 : line);
    return {row, row, row};
}

const SceneColour* CSimulatedScanner::GetRow(int number) {
    const int count = static_cast<int>(m_rowNumbers.size());
    // A ring of rows. Show makes it 2 * lineDistance + 1 long, so the three rows of one line get
    // different slots and each is rendered once. The second modulo serves negative numbers: with
    // 25 slots, row -24 goes to slot 1.
    const int slot = (number % count + count) % count;
    std::vector<SceneColour>& row = m_rows[slot];
    if (m_rowNumbers[slot] == number) return row.data();
    m_rowNumbers[slot] = number;

    const float start = GetAlong(m_window.start);
    // Limited before the cast, so that a long sweep at few lines per inch can't overflow the
    // integer.
    const auto swept =
        static_cast<std::int32_t>(std::min(number * kLensStepsPerInch / m_window.linesPerInch, 1e7));
    if (m_view == View::Picture)
        RenderFilm(start + static_cast<float>((m_window.top + number + 0.5) * 2.54 / m_window.linesPerInch),
                   m_zoom, m_focus, row);
    else if (m_view == View::Still)
        RenderStill(row);
    else
        RenderFilm(start, m_view == View::AutofocusSweep ? m_zoom - swept : m_zoom, m_focus - swept, row);
    // An autofocus sweep has moved both motors alike, which shifts the sharp plane and keeps the
    // magnification; a focus sweep has moved only the focus, so the magnification changes too.
    return row.data();
}

void CSimulatedScanner::RenderFilm(float along, std::int32_t zoom, std::int32_t focus,
                                   std::vector<SceneColour>& row) {
    const double defocus = GetDefocus(zoom, focus);
    // Centimetres on the film for each binned pixel: 0.0009 at life size and take 1. The blur
    // below is divided by it, so 1000 steps out of focus blur by about 0.78 pixels there.
    const double step = 2.54 * m_window.take / m_lens.GetScale(zoom, focus, defocus);
    const double across = (m_window.left + 0.5 - kAxisPixel / m_window.take) * step;
    row.resize(m_window.pixels);
    m_holder.Render({static_cast<float>(across), along}, static_cast<float>(step), m_window.reflective, row);
    BlurLine(row, std::min(static_cast<float>(std::abs(defocus) * kBlurPerStep / step), kWidestBlur),
             m_scratch);
}

void CSimulatedScanner::RenderStill(std::vector<SceneColour>& row) {
    RenderFilm(static_cast<float>((m_position - kFilmOrigin) / kStepsPerCentimetre), m_zoom, m_focus, row);
    if (m_position > kSlitPosition) return;
    // In sensor pixels at take 1. In the closed part it is 0, so the test below blackens each
    // pixel.
    const double halfWidth =
        m_position > kClosedPosition ? kSlitHalfWidth * m_lens.GetResolution(m_zoom, m_focus) / 2.54 : 0;
    for (int i = 0; i < m_window.pixels; ++i) {
        if (std::abs((m_window.left + i) * m_window.take - kAxisPixel) >= halfWidth) row[i] = {};
    }
}

double CSimulatedScanner::GetDefocus(std::int32_t zoom, std::int32_t focus) const {
    return m_lens.GetPlane(zoom, focus) - GetFilmPlane(m_holder.GetKind()) - m_setup.filmSag;
}

float CSimulatedScanner::GetAlong(std::int32_t windowStart) const {
    const std::int32_t print = IsClass2() ? kClass2PrintStart : kClass1PrintStart;
    const std::int32_t film = IsClass2() ? kClass2FilmStart : kClass1FilmStart;
    // The class and the holder choose the zero point: on a class 2 scanner with film, a start of
    // 26800 lies (26800 - 15500) / 11300 = 1 cm into the scan area.
    return static_cast<float>((windowStart - (m_holder.GetKind() == Holder::Print ? print : film)) /
                              kStepsPerCentimetre);
}
