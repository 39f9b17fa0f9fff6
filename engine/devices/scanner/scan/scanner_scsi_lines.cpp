// Reading raw lines and composing the scan's lines from them.

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/devices/scanner/calibration/faulty_pixels.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/film_detection/film_detector.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// Reads raw lines into a ring, subtracts the dark signal, joins the three colours of one film row
// from different ring entries and passes the result through m_chain to ReadLine or ReadAllLines.
// FillRing has to run first: it loads the ring, resets the counters and starts the chain. From
// then on the chain pulls from SupplyLine, which composes a line and then reads the next raw one.
// m_linesRead ties both sides together, as it picks the entry to overwrite and the entries to
// compose from.
constexpr std::int32_t kLinesPerBlock = 10;
constexpr std::int32_t kLinesBetweenBufferChecks = 30;

std::span<std::uint8_t> AsBytes(std::span<std::uint16_t> samples) {
    return {reinterpret_cast<std::uint8_t*>(samples.data()), samples.size_bytes()};
}

// Swaps whole pixels from both ends, so the order of the three samples within each stays. Four
// pixels exchange samples 0-2 with 9-11, then 3-5 with 6-8. The line must hold at least one pixel,
// as size() - 3 is unsigned.
void MirrorPixels(std::span<std::uint16_t> line) {
    for (std::size_t left = 0, right = line.size() - 3; left < right; left += 3, right -= 3) {
        std::swap_ranges(&line[left], &line[left] + 3, &line[right]);
    }
}

}  // namespace

// --- Raw lines ---

std::uint32_t CScannerSCSI::GetReadAddress(std::uint8_t dataType, std::int32_t lineCount) const {
    if (!HasModePages()) return std::uint32_t{GetReadDataType()} << 8;
    return std::uint32_t{dataType} << 24 | static_cast<std::uint32_t>(lineCount) << 8;
}

std::int32_t CScannerSCSI::GetMaxTransferSize() const {
    return GetTransport() ? GetTransport()->GetMaxBlockSize() : 0;
}

std::int16_t CScannerSCSI::ReadScanData(std::uint16_t* buffer, std::int32_t sampleCount,
                                        std::uint8_t dataType, std::int32_t lineCount) {
    const Samples samples(buffer, sampleCount);
    // A failed read leaves black samples instead of old ones, which matters because ReadRawLine
    // and FillRing do not look at the result.
    if (!m_link.ReadData(GetReadAddress(dataType, lineCount), AsBytes(samples))) {
        std::ranges::fill(samples, 0);
        return -1;
    }
    ConvertRawLine(samples);
    return 0;
}

// The result is a view of m_singleLine, so the next call overwrites it.
CScannerSCSI::Samples CScannerSCSI::ReadRawLine(std::int32_t pixels) {
    ReadScanData(m_singleLine.data(), 3 * pixels, kSixteenBitSamples, 1);
    return Samples(m_singleLine).first(3 * pixels);
}

CScannerSCSI::Samples CScannerSCSI::ReadFullLine(std::int32_t take) {
    return ReadRawLine(GetSensor().pixels / take + (HasModePages() ? GetSensor().GetEdgeMargin(take) : 0));
}

bool CScannerSCSI::ReadRawLines(std::int32_t count, const std::function<void(std::int32_t, Samples)>& take) {
    if (m_link.IsStopped()) return false;
    CReadBuffer buffer(count, m_window.GetRawPixels(), kSixteenBitSamples, *this, kLinesPerBlock);
    for (std::int32_t number = 0; number < count; ++number) {
        const Samples line(buffer.NextLine(), m_window.GetRawSamples());
        if (m_link.IsStopped()) return false;
        take(number, line);
    }
    return true;
}

void CScannerSCSI::DarkMonitor(Samples line) {
    if (!m_window.FollowsDrift()) return;
    // At take 4 this starts at pixel 2 for sensor kind 1 and at pixel 1 for the others, two pixels
    // long: samples 6-11 or 3-8. Lines too short for that are passed over.
    const std::size_t first = 3 * ((GetSensor().kind == 1 ? 8 : 6) / m_window.GetTake());
    const std::size_t count = 3 * (8 / m_window.GetTake());
    if (first + count <= line.size()) m_shading.DarkMonitor(line.subspan(first, count));
}

void CScannerSCSI::CorrectDark(Samples line) {
    // Has to see the line before SubtractDark changes it.
    DarkMonitor(line);
    const double factor = m_window.FollowsDrift() ? m_shading.GetDarkFactor() : 1.0;
    if (m_darkLevelLog.IsOpen() && m_linesRead % 20 == 0 && GetDebugValue(DebugValue::kLogDarkLevels) == 2) {
        m_darkLevelLog.Print("%i\t%f\n", m_shading.GetLongDarkMean(), factor);
    }
    m_shading.SubtractDark(line, m_window.GetFirstShadingSample(), factor);
}

void CScannerSCSI::DumpRawPixels(Samples line) {
    if (!m_rawLineLog.IsOpen()) return;
    const std::size_t first = 3 * std::size_t{GetDebugValue(DebugValue::kRawDumpPixel)};
    const std::size_t count = 3 * std::max<std::size_t>(GetDebugValue(DebugValue::kRawDumpPixelCount), 1);
    for (std::size_t i = first; i < std::min(first + count, line.size()); ++i) {
        m_rawLineLog.Print("%i\t", line[i]);
    }
    m_rawLineLog.Print("\n");
}

// --- The ring ---

bool CScannerSCSI::FillRing() {
    m_linesRead = 0;
    m_linesDelivered = 0;
    m_readStarted = m_lastLineRead = false;
    for (std::int32_t entry = 0; entry < m_window.GetRingDepth(); ++entry) {
        ReadScanData(m_lineRing[entry].data(), m_window.GetRawSamples(), kSixteenBitSamples, 1);
        if (m_link.IsStopped()) return false;
        CorrectDark(Samples(m_lineRing[entry]).first(m_window.GetRawSamples()));
    }
    m_shading.PrepareComposing(GetDebugValue(DebugValue::kNoShading) == 0);
    StartLineChain();
    return true;
}

void CScannerSCSI::StartLineChain() {
    CLineSupply* source = this;
    const LineArea area{m_window.GetPixels(), GetImageSizes().lines};
    if (m_linesResized) {
        m_lineResizer.Start(*this, {m_window.GetPixels(), m_window.GetLines()}, area);
        source = &m_lineResizer;
    }
    using enum CScanLineChain::Route;
    // A line factor of 2 at scale 1 still needs the chain's resizer, unless m_lineResizer has
    // already brought the lines to their final number.
    const bool keepsSize = m_scale == 1.0f && (m_window.GetLineFactor() == 1.0 || m_linesResized);
    const auto route = m_unscaledOutput ? kUnchanged : keepsSize ? kRepair : kRepairAndResize;
    m_chain.Start(*source, area, m_output, route, m_repair);
}

// The oldest line of the ring saw the present row of the film with the sensor's first colour, the newest with
// its last. The flatbed moves the other way.
void CScannerSCSI::ComposeLine(Samples line) {
    const auto entry = [this](std::int32_t colourRow) {
        // With an offset of 4 and a ring of 9, m_linesRead 5 gives entries 5, 0 and 4 for the rows
        // 0, 1 and 2. Entry 5 is the one that the next read replaces.
        const std::int32_t number = m_linesRead + colourRow * m_window.GetColourLineOffset();
        return m_lineRing[number % m_window.GetRingDepth()].data() + 3 * m_window.GetRawLeftSkip();
    };
    const std::int32_t redRow = IsReflectiveHolder() ? 0 : 2;
    m_shading.Compose(entry(redRow), entry(1), entry(2 - redRow),
                      m_window.GetFirstShadingSample() + 3 * m_window.GetRawLeftSkip(), line);
    // The shading goes by the position on the sensor, so the line is mirrored only after it. The
    // faulty pixels come later still, and GetFirstColumn is told of the mirroring.
    if (IsMirrored()) MirrorPixels(line);
    const FaultyPixelTable* const faultyPixels = m_calibration.GetFaultyPixels();
    if (m_fixFaultyPixels && m_window.GetTake() == 1 && faultyPixels) {
        const bool showsThem = GetDebugValue(DebugValue::kShowFaultyPixels) == 2;
        FixFaultyPixels(*faultyPixels, line, m_window.GetFirstColumn(IsMirrored()),
                        showsThem ? std::optional(m_linesRead) : std::nullopt);
    }
}

// One read is always under way, so the scanner transfers the next line while this one is worked on.
bool CScannerSCSI::ReadNextRawLine() {
    const std::size_t sampleCount = m_window.GetRawSamples();
    const auto startRead = [&] {
        m_link.StartRead(GetReadAddress(kSixteenBitSamples, 1),
                         AsBytes(Samples(m_rawLine).first(sampleCount)));
    };
    // Only the first call after FillRing starts a read here; later ones find the read that the
    // previous call has started.
    if (!std::exchange(m_readStarted, true)) startRead();
    if (!m_link.WaitForData()) return false;
    std::vector<std::uint16_t>& entry = m_lineRing[m_linesRead % m_window.GetRingDepth()];
    // Hands the data over without copying, and the entry's old memory becomes the next read's
    // buffer. It must come before startRead(), which lets m_rawLine be filled again while the
    // entry is being corrected.
    entry.swap(m_rawLine);

    if (m_linesRead % kLinesBetweenBufferChecks == 1 && UsesExtendedWindow()) RefreshBufferCounters();
    if (m_link.HasFailed()) return false;
    startRead();

    const Samples line = Samples(entry).first(sampleCount);
    ConvertRawLine(line);
    DumpRawPixels(line);
    CorrectDark(line);
    ++m_linesRead;
    return true;
}

bool CScannerSCSI::SupplyLine(std::uint16_t* line) {
    // Composes first and reads ahead afterwards, so false speaks of the next raw line and not of
    // the one written. With 3 lines in the window, calls 1 to 3 each read one; from the fourth on
    // the same line is composed again.
    ComposeLine({line, 3 * std::size_t(m_window.GetPixels())});
    m_lastLineRead = m_linesRead >= m_window.GetLines();
    return m_lastLineRead || ReadNextRawLine();
}

// --- The scan's lines ---

ScanStatus CScannerSCSI::ReadLine(std::uint16_t* line, std::int32_t& sampleCount) {
    CFilmDetector* const detector = m_detectFilm ? m_filmDetector.get() : nullptr;
    // A scan of 100 lines takes 101 calls: the 100th sets m_isComplete but still returns kOK, and
    // the next one evaluates the film and ends the scan.
    if (!m_scanActive || m_isComplete) {
        if (detector) detector->Evaluate();
        EndScan();
        return m_isComplete ? ScanStatus::kFinished : ScanStatus::kCancelled;
    }
    if (m_link.IsAborted() || !m_chain.ReadLine(line)) {
        m_link.Abort();
        return ScanStatus::kCancelled;
    }
    m_isComplete = ++m_linesDelivered >= GetOutputLineCount();
    sampleCount += 3 * m_chain.GetDeliveredPixels();
    if (detector && detector->IsActive()) detector->ProcessLine(line);
    return ScanStatus::kOK;
}

ScanStatus CScannerSCSI::ReadAllLines(const std::function<void(std::int32_t, Samples)>& take) {
    std::vector<std::uint16_t> line(3 * std::size_t(m_window.GetPixels()));
    // StartLineChain, called by FillRing, chooses its route from the output size and the scale, so
    // both must be set before.
    m_output = {m_window.GetPixels(), m_window.GetLines()};
    m_scale = 1.0f;
    if (!FillRing()) return ScanStatus::kCancelled;
    for (std::int32_t number = 0; number < m_output.lines; ++number) {
        if (!m_chain.ReadLine(line.data()) || m_link.IsStopped()) return ScanStatus::kCancelled;
        // The same buffer serves each line, so the callback must copy what it wants to keep.
        take(number, line);
        m_link.GetProgress().SetPosition(number + 1);
    }
    return ScanStatus::kOK;
}

bool CScannerSCSI::IsLineReady() {
    if (m_link.IsDataReady()) return true;
    m_link.GetProgress().CheckCancel();
    return false;
}

void CScannerSCSI::RefreshBufferCounters() {
    InquiryData data;
    if (HasModePages()) {
        m_link.RefreshPage(m_pageMainboard);
    } else if (m_link.Inquire(data)) {
        m_inquiry = CScannerInquiry(data);
    }
}

std::int32_t CScannerSCSI::GetBufferFreePercent() {
    if (!UsesExtendedWindow() || m_window.GetRawPixels() == 0) return 100;
    // These counters are as old as the last RefreshBufferCounters. Without mode pages, take 4 has
    // room for 3670016 / 12036 = 304 lines, so 76 held lines leave 75 percent free.
    std::int64_t held = m_inquiry.GetBufferedLines();
    std::int64_t room = 3670016 / (48144 / m_window.GetTake());
    if (HasModePages()) {
        held = std::int64_t{m_pageMainboard.GetScannedLines()} - m_linesDelivered;
        room =
            (IsModel({kScannerT70, kScannerTQ}) ? 500'000'000 : 240'000'000) / (6 * m_window.GetRawPixels());
    }
    // The delivered lines may have overtaken the stale counter, which makes held negative; the
    // clamp then yields 100.
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(100 - held * 100 / room, 0, 100));
}

void CScannerSCSI::ApplyOutputTable(std::uint16_t* line, std::int32_t pixelCount) {
    if (m_outputTable.empty()) return;
    for (std::uint16_t& sample : Samples(line, 3 * std::size_t(pixelCount))) {
        sample = m_outputTable[std::min<std::int32_t>(sample, kMaxLevel)];
    }
}

float CScannerSCSI::GetNoiseLevel() {
    // Runs from 10 without noise to about 19.5 from a dark noise of 10 on; a noise of 4 gives 16.
    return 3 * std::sqrt(std::min(m_darkNoise, 10.0f)) + 10;
}

// --- Film detection during a scan ---

void CScannerSCSI::SetStripLengths(float frameLength, float gapLength) {
    m_stripFrameLength = frameLength;
    m_stripGapLength = gapLength;
}

void CScannerSCSI::BeginFilmDetection() {
    const std::int32_t width = m_unscaledOutput ? m_window.GetPixels() : m_output.pixels;
    // Dropped first, so that a line too narrow to judge does not keep the detector of an earlier
    // scan. ReadLine copes with having none.
    m_filmDetector.reset();
    if (width < kNarrowestDetectedLine) return;
    // The resolution is that of the delivered line: optics at 2400, take 2 and scale 0.5 give 600,
    // unscaled output 1200.
    m_filmDetector = std::make_unique<CFilmDetector>(CFilmDetector::Setup{
        .tracksGaps = true,
        .countsColors = true,
        .lineWidth = width,
        .analysisLength = width,
        .horizontalResolution = m_opticResolution * (m_unscaledOutput ? 1 : m_scale) / m_window.GetTake()});
    m_filmDetector->SetFrameLengths(m_stripFrameLength, m_stripGapLength);
    m_filmDetector->Begin();
}
