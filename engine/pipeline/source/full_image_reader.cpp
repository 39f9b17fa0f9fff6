/*
 * Reads a raw file line by line and lets the resizer write the reduced lines straight into the
 * caller's buffer. The constructor prepares everything and creates the input buffer last, so a
 * missing buffer marks a reader that must not be stepped. Each ReadStep then consumes one file
 * line, until it returns true. Progress and cancelling go through the task queues, which may be
 * absent.
 */
#include "engine/pipeline/source/full_image_reader.h"

#include <stdexcept>

#include "engine/foundation/streams/stream_buffer.h"
#include "engine/pipeline/tasks/task_queues.h"

namespace {

constexpr std::int32_t kInputBufferSize = 4 << 20;
// Progress is told in per cent.
constexpr std::int32_t kProgressSteps = 100;
constexpr std::int32_t kLinesBetweenReports = 50;

}  // namespace

CFullImageReader::Size CFullImageReader::GetReducedSize(std::int32_t width, std::int32_t height,
                                                        std::int64_t pixelBudget) {
    std::int32_t factor = 1;
    // Finds the smallest whole factor that fits: 6000 by 4000 pixels with a budget of 6000000 stop
    // at factor 2, as 3000 by 2000 is just within it.
    while (std::int64_t{width / factor} * (height / factor) > pixelBudget) {
        ++factor;
    }
    return {width / factor, height / factor, factor};
}

CFullImageReader::CFullImageReader(std::unique_ptr<CRawImageInput> file, std::int64_t pixelBudget,
                                   std::uint16_t* output)
    : m_file(std::move(file)), m_output(output) {
    if (!m_file || !m_file->IsKnownRawFile() || !m_file->Open(true)) return;
    m_imageWidth = m_file->GetImageWidth();
    m_imageHeight = m_file->GetImageHeight();
    m_size = GetReducedSize(m_imageWidth, m_imageHeight, pixelBudget);
    CStream* const stream = m_file->SeekImageData();
    if (!stream || m_size.width <= 0 || m_size.height <= 0) return;
    // The source size is rounded down to whole blocks: at factor 2 a line of 4001 pixels is
    // resized from its first 4000.
    m_resizer.Init(m_size.factor * m_size.width, m_size.factor * m_size.height, m_size.width, m_size.height,
                   true);
    m_line.resize(3 * std::size_t(m_imageWidth));
    m_input = std::make_unique<CStreamBuffer>(kInputBufferSize, stream);
    m_input->SetBigEndian(stream->IsBigEndian());
}

CFullImageReader::~CFullImageReader() = default;

bool CFullImageReader::ReadStep() {
    const auto sampleCount = static_cast<std::int32_t>(m_line.size());
    if (m_input->ReadInt16Array(m_line.data(), sampleCount) < sampleCount) {
        throw std::runtime_error("The raw file ends inside its image.");
    }
    bool taken = false;
    bool ready = false;
    // Rows left over below the last whole block are still read and counted, but no longer reach
    // the resizer.
    if (m_linesRead < m_size.factor * m_size.height) {
        m_resizer.ProcessLine(m_line.data(), m_output, taken, ready);
    }
    // Several file lines go into one output line, so the pointer moves on only when that line is
    // complete.
    if (ready) m_output += 3 * std::size_t(m_size.width);
    if (++m_linesRead == m_imageHeight) {
        if (m_taskQueues) m_taskQueues->AddProgress(kProgressSteps);
        return true;
    }
    if (m_linesRead % kLinesBetweenReports != 0 || !m_taskQueues) return false;
    // Looked at only every 50 lines, so a cancelled reading may go on for some lines. The result
    // is the same as for a complete image.
    if (m_taskQueues->IsCancelRequested()) return true;
    const std::int64_t percent = std::int64_t{kProgressSteps} * m_linesRead / m_imageHeight;
    m_taskQueues->AddProgress(static_cast<std::uint16_t>(percent));
    return false;
}

void CFullImageReader::Stop() {
    if (!m_running) return;
    // The request has to come before the wait, or Stop would last until the whole file is read.
    if (m_taskQueues) m_taskQueues->RequestCancel();
    Wait();
}

float CFullImageReader::GetProgressFraction() {
    std::uint16_t done = 0;
    std::uint16_t total = 0;
    if (m_taskQueues) m_taskQueues->ReadProgress(done, total);
    return total > 0 ? static_cast<float>(done) / total : 0.0f;
}

CFileSpec CFullImageReader::GetFileSpec() const {
    return m_file ? m_file->GetFileSpec() : CFileSpec();
}
