/*
 * Puts a downsizer, a resizer, a correction or a column average between the lines that arrive and
 * what follows in the chain. The thumbnail handler passes the source line on, while the resizing
 * and correcting handlers pass on a buffer of their own. The number of lines that come out can
 * differ from the number that went in, so the handlers count lines down or wait for Flush. The
 * averaging handler ends the chain: it passes nothing on and writes its text when the last
 * expected line has come.
 */
#include "engine/pipeline/lines/stage_line_handlers.h"

#include <algorithm>
#include <string>

#include "engine/foundation/streams/stream.h"

namespace {

// 14-bit samples, in the stream's byte order.
void WriteSamples(CStream& output, const std::vector<std::uint16_t>& line) {
    // WriteInt16Array takes a count of samples, not of bytes.
    output.WriteInt16Array(line.data(), static_cast<std::int32_t>(line.size()));
}

}  // namespace

// --- Thumbnail ---

CLineHandlerThumbnail::Size CLineHandlerThumbnail::GetThumbnailSize(std::int32_t maximumEdge,
                                                                    std::int32_t sourceWidth,
                                                                    std::int32_t sourceHeight) {
    // The division rounds up, so the longer side can't exceed the edge. For 4001 by 3000 and an
    // edge of 160, the factor is 4000 / 160 + 1 = 26 and the size 153 by 115. The edge must be
    // above 0.
    const std::int32_t factor = (std::max(sourceWidth, sourceHeight) - 1) / maximumEdge + 1;
    // The short side of a very long image would vanish.
    return {std::max(sourceWidth / factor, 1), std::max(sourceHeight / factor, 1)};
}

CLineHandlerThumbnail::CLineHandlerThumbnail(std::int32_t maximumEdge, std::int32_t sourceWidth,
                                             std::int32_t sourceHeight, std::uint8_t* thumbnail)
    : CLineHandlerThumbnail(GetThumbnailSize(maximumEdge, sourceWidth, sourceHeight), sourceWidth,
                            sourceHeight, thumbnail) {}

CLineHandlerThumbnail::CLineHandlerThumbnail(Size size, std::int32_t sourceWidth, std::int32_t sourceHeight,
                                             std::uint8_t* thumbnail)
    : CLineHandler(sourceWidth, nullptr),
      m_thumbnailWidth(size.width),
      m_thumbnailHeight(size.height),
      m_rowsLeft(size.height),
      m_sourceLinesLeft(sourceHeight),
      m_writePosition(thumbnail),
      m_downsizer(size.width, sourceWidth, sourceHeight, size.height),
      m_row(3 * std::size_t(sourceWidth)) {}

ScanStatus CLineHandlerThumbnail::ProcessLine(std::uint16_t* line) {
    // The next handler may overwrite the line, so the thumbnail takes it first.
    const std::int32_t result = m_downsizer.ProcessLine(line, m_row.data());
    // The check of m_rowsLeft keeps a surplus row from being written past the end of the caller's
    // buffer.
    if (result == CIntegralDownsizer::kLineReady && m_rowsLeft > 0) {
        --m_rowsLeft;
        m_writePosition = std::transform(m_row.begin(), m_row.begin() + 3 * m_thumbnailWidth, m_writePosition,
                                         [](std::uint16_t level) { return level >> 6; });
    }
    // The count reaches 0 on the image's last line, so the missing rows are filled only if all
    // sourceHeight lines come through here.
    if (--m_sourceLinesLeft == 0) RepeatLastRow();
    return PassOn(line);
}

// The downsizer's square cells are sized by the width, so a tall image can end before the last rows.
void CLineHandlerThumbnail::RepeatLastRow() {
    const std::int32_t rowBytes = 3 * m_thumbnailWidth;
    // Without a finished row there is nothing to repeat, and the copy would read in front of the
    // buffer.
    if (m_rowsLeft == m_thumbnailHeight) return;
    for (; m_rowsLeft > 0; --m_rowsLeft) {
        // Each copy is taken from the row just before it. With 10 rows and 2 left, row 7 goes to
        // row 8, and row 8 to row 9.
        m_writePosition = std::copy_n(m_writePosition - rowBytes, rowBytes, m_writePosition);
    }
}

// --- Resizing ---

CLineHandlerResize::CLineHandlerResize(CStream* output, std::int32_t sourceWidth, std::int32_t sourceHeight,
                                       std::int32_t width, std::int32_t height)
    : CLineHandler(width, output),
      m_linesLeft(height),
      m_resize(sourceWidth, sourceHeight, width, height),
      m_resizedLine(3 * std::size_t(width)) {}

// The resizer may give several lines before it takes one, and takes the last one only when all are given.
ScanStatus CLineHandlerResize::ProcessLine(std::uint16_t* line) {
    ScanStatus status = ScanStatus::kOK;
    // Ends when the resizer has taken the source line, the last output line is out or a handler
    // fails. Once m_linesLeft is 0, further source lines are ignored and give kOK.
    for (bool taken = false; !taken && m_linesLeft > 0 && status == ScanStatus::kOK;) {
        bool ready = false;
        m_resize.ProcessLine(line, m_resizedLine.data(), taken, ready);
        if (!ready) continue;
        --m_linesLeft;
        if (m_output) WriteSamples(*m_output, m_resizedLine);
        status = PassOn(m_resizedLine.data());
    }
    return status;
}

// --- Correction ---

CLineHandlerCorrection::CLineHandlerCorrection(CImageData& imageData, std::unique_ptr<CStream> output,
                                               std::int32_t width)
    : CLineHandler(width, output.get()),
      m_ownedOutput(std::move(output)),
      m_correction(width, imageData, nullptr, 0.0f, nullptr),
      m_correctedLine(3 * std::size_t(width)) {
    // The correction keeps this address, so m_correctedLine must not be resized afterwards.
    // HandOut reads each finished line from it.
    m_correction.SetCopyOut(m_correctedLine.data());
    m_correction.SetMirrorAllowed(false);
}

CLineHandlerCorrection::~CLineHandlerCorrection() = default;

ScanStatus CLineHandlerCorrection::ProcessLine(std::uint16_t* line) {
    // While the correction holds lines back there is nothing to hand out, and kOK tells the caller
    // to go on.
    return m_correction.ProcessLine(line) ? HandOut() : ScanStatus::kOK;
}

ScanStatus CLineHandlerCorrection::Flush() {
    ScanStatus status = ScanStatus::kOK;
    // The held lines must go out before the next handler is flushed, or they would reach it after
    // its end.
    while (status == ScanStatus::kOK && m_correction.DrainOne()) {
        status = HandOut();
    }
    const ScanStatus nextStatus = CLineHandler::Flush();
    // The next handler is flushed even after a failure here, but the first failure is the one
    // reported.
    return status != ScanStatus::kOK ? status : nextStatus;
}

ScanStatus CLineHandlerCorrection::HandOut() {
    // Written before it is passed on, since the next handler may overwrite the line.
    if (m_output) WriteSamples(*m_output, m_correctedLine);
    return PassOn(m_correctedLine.data());
}

// --- Column means ---

CCalibrateLineHandler::CCalibrateLineHandler(std::int32_t width, CStream* output, std::int32_t lineCount)
    : CLineHandler(width, output), m_lineCount(lineCount), m_sums(3 * std::size_t(width)) {}

ScanStatus CCalibrateLineHandler::ProcessLine(std::uint16_t* line) {
    for (std::size_t i = 0; i < m_sums.size(); ++i) {
        m_sums[i] += line[i];
    }
    // Equality makes the means come out once, at line m_lineCount. With fewer lines nothing is
    // written.
    return ++m_linesTaken == m_lineCount ? WriteMeans() : ScanStatus::kOK;
}

ScanStatus CCalibrateLineHandler::WriteMeans() {
    std::string text;
    for (std::size_t i = 0; i < m_sums.size(); ++i) {
        // The cast drops the fraction. Means of 100.7, 200 and 300 give 100, 200 and 300, each
        // with a tab and a zero byte, and a carriage return after the third closes the pixel.
        text += std::to_string(static_cast<std::int32_t>(m_sums[i] / m_lineCount)) + '\t';
        // Each value ends like a C string.
        text += '\0';
        if (i % 3 == 2) text += '\r';
    }
    m_output->Write(text.data(), static_cast<std::int32_t>(text.size()));
    return ScanStatus::kOK;
}
