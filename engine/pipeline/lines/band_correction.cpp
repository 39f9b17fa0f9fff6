/*
 * Corrects an image in batches of bands, each band with a line chain of its own that writes into
 * memory. Append fills one buffer; once it is full, CorrectBatch runs the bands in parallel with
 * writing the previous batch, and then swaps the new bytes into place. So the output lags one
 * batch behind, and Flush has to write the last one. Neighbouring bands and batches share twice
 * the margin of lines, which lets sharpening see the same neighbours as in one pass.
 */
#include "engine/pipeline/lines/band_correction.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "engine/foundation/streams/stream_null.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/output_line_handlers.h"

namespace {

constexpr std::int32_t kBandLines = 16;

// More bands than cores even out the thread that writes.
std::int32_t CountBands() {
    return std::clamp(2 * static_cast<std::int32_t>(std::thread::hardware_concurrency()), 2, 32);
}

// Drops the lines that were sharpened with those of another band.
class CLineGate : public CLineHandler {
public:
    // The gate refers to the band's own flag, so Correct can open and close it although the chain
    // owns the gate.
    explicit CLineGate(const bool& isOpen) : m_isOpen(isOpen) {}
    ScanStatus ProcessLine(std::uint16_t* line) override { return m_isOpen ? PassOn(line) : ScanStatus::kOK; }

private:
    const bool& m_isOpen;
};

class CByteCollector : public CStreamNull {
public:
    void Write(const void* source, std::int32_t count) override {
        const auto* first = static_cast<const std::uint8_t*>(source);
        bytes.insert(bytes.end(), first, first + count);
    }

    std::vector<std::uint8_t> bytes;
};

}  // namespace

// A line chain of its own that ends in memory. To the chain, its bands are one tall image.
class CBandCorrection::Band {
public:
    explicit Band(const CBandCorrection& owner)
        : m_correction(owner.m_width, owner.m_imageData, MakeChain(owner), owner.m_preTransform,
                       owner.m_noiseLevel, 1.0f, false) {}

    std::int32_t GetMargin() const { return m_correction.GetDelayLines(); }

    // The lines begin with the upper margin.
    void Correct(const std::uint16_t* lines, std::size_t lineSamples, std::int32_t count) {
        // The filter answers a margin late, so what comes out at step i was fed a margin earlier.
        // With a margin of 2, a band of 16 takes 20 lines; the gate drops what comes out in the
        // first 4 steps, and the 16 that pass are the band's own.
        for (std::int32_t i = -2 * GetMargin(); i < count; ++i, lines += lineSamples) {
            m_isOpen = i >= 0;
            m_correction.ProcessLine(lines);
        }
    }

    // WriteTo must have emptied m_finished by now, since the swap hands that vector to the stream
    // for the next batch.
    void EndBatch() { m_finished.swap(m_stream.bytes); }

    void WriteTo(CStream& output) {
        if (!m_finished.empty())
            output.Write(m_finished.data(), static_cast<std::int32_t>(m_finished.size()));
        m_finished.clear();
    }

private:
    std::unique_ptr<CLineHandler> MakeChain(const CBandCorrection& owner) {
        m_stream.SetBigEndian(owner.m_output.IsBigEndian());
        auto gate = std::make_unique<CLineGate>(m_isOpen);
        gate->SetNext(MakeOutputHandler(*owner.m_imageData.GetCorrection(), owner.m_width,
                                        owner.m_imageData.GetColorManager(), &m_stream,
                                        owner.m_imageData.MakesJpeg()));
        return gate;
    }

    CByteCollector m_stream;
    std::vector<std::uint8_t> m_finished;
    bool m_isOpen = false;
    // Declared last, because its initialiser calls MakeChain, which already uses the stream and
    // the flag above.
    CLineCorrection m_correction;
};

CBandCorrection::CBandCorrection(std::int32_t width, CImageData& imageData, CStream& output, float noiseLevel,
                                 CPixelCorrection* preTransform)
    : m_imageData(imageData),
      m_output(output),
      m_preTransform(preTransform),
      m_noiseLevel(noiseLevel),
      m_width(width),
      m_lineSamples(3 * std::size_t(width)) {
    // The buffer's size depends on the margin, which a band has to tell, so one is made first.
    m_bands.push_back(std::make_unique<Band>(*this));
    m_margin = m_bands.front()->GetMargin();
    m_capacity = CountBands() * kBandLines + 2 * m_margin;
    m_lines = std::make_unique_for_overwrite<std::uint16_t[]>(m_capacity * m_lineSamples);
}

CBandCorrection::~CBandCorrection() = default;

// The first and the last line stand for the lines beyond the image.
std::optional<ScanStatus> CBandCorrection::ProcessLine(const std::uint16_t* source) {
    for (std::int32_t copies = std::exchange(m_hasBegun, true) ? 1 : m_margin + 1; copies > 0; --copies)
        Append(source);
    return std::nullopt;
}

ScanStatus CBandCorrection::Flush() {
    for (std::int32_t i = 0; m_hasBegun && i < m_margin; ++i)
        Append(GetLine(m_lineCount - 1));
    if (m_lineCount > 2 * m_margin) CorrectBatch();
    WriteBatch();
    return ScanStatus::kOK;
}

void CBandCorrection::Append(const std::uint16_t* line) {
    std::copy_n(line, m_lineSamples, GetLine(m_lineCount));
    if (++m_lineCount == m_capacity) CorrectBatch();
}

void CBandCorrection::CorrectBatch() {
    const std::int32_t lines = m_lineCount - 2 * m_margin;
    const std::int32_t bands = (lines + kBandLines - 1) / kBandLines;
    // The bands are made before the parallel loop starts, because the vector must not grow while
    // its threads use it.
    while (std::ssize(m_bands) < bands)
        m_bands.push_back(std::make_unique<Band>(*this));
    const auto correct = [&](std::int32_t band) {
        const std::int32_t first = band * kBandLines;
        m_bands[band]->Correct(GetLine(first), m_lineSamples, std::min(kBandLines, lines - first));
    };
    // The first line builds the colour transform, which may have something to tell the user.
    const std::int32_t done = std::exchange(m_hasTransform, true) ? 0 : 1;
    if (done) correct(0);
    // In the first batch, band 0 is already done, so its index stands for writing. Later batches
    // start at -1 for that, and all their bands are corrected in the loop.
    ParallelFor(done - 1, bands, 1, [&](std::int32_t band, std::int32_t) {
        if (band < done) return WriteBatch();
        correct(band);
    });
    for (const auto& band : m_bands)
        band->EndBatch();
    // The last two margins of lines begin the next batch. The target lies before the source, so a
    // forward copy is right even where they overlap.
    std::copy(GetLine(lines), GetLine(m_lineCount), GetLine(0));
    m_lineCount = 2 * m_margin;
}

void CBandCorrection::WriteBatch() {
    for (const auto& band : m_bands)
        band->WriteTo(m_output);
}
