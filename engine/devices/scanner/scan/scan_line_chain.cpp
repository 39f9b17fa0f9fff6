/*
 * Delivers scan lines of three 16-bit samples per pixel on demand, after film repair and resizing
 * where the route asks for them. Start links the stages; ReadLine pulls from the last, which pulls
 * from the one before, and a line that fails to come passes back as false. The source and the
 * repair pointer are only borrowed and must outlive the reading.
 */
#include "engine/devices/scanner/scan/scan_line_chain.h"

#include <algorithm>

#include "engine/pipeline/film_repair/film_repair_manager.h"

void RepeatLastPixel(std::span<std::uint16_t> line, std::int32_t validPixels) {
    if (validPixels <= 0) return;
    // Each sample copies its own colour three places back: with 2 valid pixels of 4, samples 6 to
    // 11 repeat 3, 4, 5.
    for (std::size_t i = 3 * std::size_t(validPixels); i < line.size(); ++i) {
        line[i] = line[i - 3];
    }
}

void CResizedLines::Start(CLineSupply& source, LineArea from, LineArea to) {
    m_source = &source;
    m_resize.Init(from.pixels, from.lines, to.pixels, to.lines);
    m_input.assign(3 * std::size_t(from.pixels), 0);
    m_needInput = true;
    m_linesLeft = to.lines;
}

bool CResizedLines::SupplyLine(std::uint16_t* line) {
    if (IsExhausted()) return true;
    bool ready = false;
    // Reducing takes several input lines for one output and enlarging gives several from one, so
    // m_needInput lasts between calls.
    do {
        if (m_needInput && !m_source->SupplyLine(m_input.data())) return false;
        m_resize.ProcessLine(m_input.data(), line, m_needInput, ready);
    } while (!ready && m_needInput);
    --m_linesLeft;
    return true;
}

void CRepairedLines::Start(CLineSupply& source, std::int32_t pixels, CFilmRepairManager* const& repair) {
    m_source = &source;
    // The pointer's address is kept, so a manager exchanged later is seen at the next line.
    m_repair = &repair;
    m_pixels = pixels;
}

bool CRepairedLines::SupplyLine(std::uint16_t* line) {
    CFilmRepairManager* const repair = *m_repair;
    if (!repair || !repair->IsActive()) return m_source->SupplyLine(line);

    m_line.resize(3 * std::size_t(std::max(m_pixels, repair->GetWidth())));
    for (bool hasLine = false; !hasLine;) {
        const bool hasInput = !m_source->IsExhausted();
        if (hasInput) {
            if (!m_source->SupplyLine(m_line.data())) return false;
            RepeatLastPixel(m_line, m_pixels);
            (void)repair->PutLine(m_line.data());
            if (m_source->IsExhausted()) repair->SetInputFinished();
        }
        // Without input the loop ends even when no line is ready; it would never end otherwise.
        hasLine = repair->GetLine(m_line.data()) != CFilmRepairManager::kNeedsMoreLines || !hasInput;
    }
    RepeatLastPixel(m_line, repair->GetWidth());
    std::copy_n(m_line.data(), 3 * m_pixels, line);
    return true;
}

void CScanLineChain::Start(CLineSupply& source, LineArea from, LineArea to, Route route,
                           CFilmRepairManager* const& repair) {
    m_last = &source;
    m_suppliedPixels = m_deliveredPixels = from.pixels;
    if (route == Route::kUnchanged) return;

    m_repaired.Start(source, from.pixels, repair);
    m_last = &m_repaired;
    m_deliveredPixels = to.pixels;
    // A wider output is only padded: from 3000 to 3200 pixels, ReadLine repeats the last pixel 200
    // times.
    if (route == Route::kRepair && from.pixels <= to.pixels) return;

    m_resized.Start(m_repaired, from, to);
    m_last = &m_resized;
    m_suppliedPixels = to.pixels;
}

bool CScanLineChain::ReadLine(std::uint16_t* line) {
    if (!m_last || !m_last->SupplyLine(line)) return false;
    RepeatLastPixel({line, 3 * std::size_t(m_deliveredPixels)}, m_suppliedPixels);
    return true;
}
