/*
 * Takes scan lines in with PutLine, keeps them in a ring as 16-bit samples mapped by a gamma
 * table, and hands them out in order through the inverse table. GetLine drives the work: when too
 * few lines are repaired, it has RepairMore send a band through the damage objects one after
 * another. The counters m_linesPut, m_linesRepaired and m_linesGot tell how far each stage has
 * come, and delivery never overtakes the other two. Setup sizes the ring from what the damage
 * objects ask for and must precede the first line; Release empties all this but keeps width,
 * gamma, film type and settings.
 */
#include "engine/pipeline/film_repair/film_repair_manager.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/pipeline/film_repair/film_repair_damage.h"
#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/pipeline/film_repair/film_repair_scratch.h"
#include "engine/pipeline/film_repair/median_rule.h"

namespace {

constexpr std::int32_t kTableSize = 65536;
// The ring keeps this many lines more than the damage objects look ahead.
constexpr std::int32_t kReserveLines = 10;
// Damage objects need a band that is higher than what they leave open at its end.
constexpr std::int32_t kLeastBandLines = 20;
// With smoothing a line waits until its lower neighbour is repaired too.
constexpr std::int32_t kSmoothingLines = 2;

}  // namespace

CFilmRepairManager::CFilmRepairManager(std::int16_t inputBits, double gamma)
    : m_gamma(gamma), m_inputBits(inputBits) {}

// Defined here because the header only declares CFilmRepairDamage, and deleting the list's objects
// needs the complete type.
CFilmRepairManager::~CFilmRepairManager() = default;

// Asks a temporary scratch object that never joins m_damages, so the answer is available before
// Setup.
std::int32_t CFilmRepairManager::GetScratchExtraLines() {
    const std::int32_t mode = m_settings.GetScratchMode();
    if (mode == CFilmRepairSettings::kOff) return 0;
    return CFilmRepairScratch(*this, mode == CFilmRepairSettings::kShow).GetExtraLines();
}

// --- Setup ---

bool CFilmRepairManager::IsValid() const {
    // With 0 bits BuildLut would divide by a maximum of zero, above 16 bits the samples would
    // outgrow its table, and the inverse table needs 1 / gamma.
    return m_inputBits >= 1 && m_inputBits <= 16 && m_gamma > 0 && m_filmType >= 0 && m_filmType <= 2 &&
           m_width > 0;
}

CFilmRepairManager::Status CFilmRepairManager::Setup() {
    Release();
    if (!IsValid()) return kInvalidParameters;
    DamageList damages;
    const std::int32_t mode = m_settings.GetDustMode();
    if (mode != CFilmRepairSettings::kOff && m_settings.GetDustLevel() > 0) {
        try {
            damages.push_back(std::make_unique<CFilmRepairDust2>(*this, mode == CFilmRepairSettings::kShow));
        } catch (const std::bad_alloc&) {
            return kOutOfMemory;
        }
    }
    // The other Setup releases again; the new list is still local here and survives that.
    return Setup(std::move(damages));
}

CFilmRepairManager::Status CFilmRepairManager::Setup(DamageList damages) {
    Release();
    if (!IsValid()) return kInvalidParameters;
    try {
        Activate(std::move(damages));
    } catch (const std::bad_alloc&) {
        // Activate may have sized some of the buffers before memory ran out; this takes the
        // manager back to the inactive state.
        Release();
        return kOutOfMemory;
    }
    return kOK;
}

// Adds up the ring: the band height, plus extra lines, plus look-ahead with its reserve. If the
// objects ask for at most 30 ring lines, 8 of look-ahead and 4 extra, without smoothing, the
// look-ahead becomes 18 and the ring 30 + 4 + 18 = 52 lines. Without objects or smoothing it is 1
// + 10 = 11, so each line can be delivered right after it was put in.
void CFilmRepairManager::Activate(DamageList damages) {
    m_damages = std::move(damages);
    m_ringLength = m_damages.empty() ? 1 : kLeastBandLines;
    bool shows = false;
    for (const auto& damage : m_damages) {
        m_ringLength = std::max(m_ringLength, damage->GetRingLines());
        m_lookAhead = std::max(m_lookAhead, damage->GetLookAhead());
        m_extraLines = std::max(m_extraLines, damage->GetExtraLines());
        shows = shows || damage->Shows();
    }
    if (m_settings.GetSmoothing()) {
        m_ringLength += 2;
        ++m_lookAhead;
    }
    m_lookAhead += kReserveLines;
    m_ringLength += m_extraLines + m_lookAhead;

    BuildLut(m_forwardTable, m_inputBits, 16, m_gamma);
    BuildLut(m_inverseTable, 16, m_inputBits, 1 / m_gamma);
    m_samplesPerLine = 3 * m_width;
    m_ring.resize(std::size_t(m_ringLength) * m_samplesPerLine + 1);
    m_mask.resize(std::size_t(m_ringLength) * m_width);
    if (shows) {
        // Takes off again what was added above, which leaves the band height: 30 lines in a ring
        // of 52.
        m_labelLength = m_ringLength - m_lookAhead - m_extraLines;
        m_labels.resize(std::size_t(m_labelLength) * m_width);
    }
    // Set last, so that a failed allocation above never leaves the manager active.
    m_active = true;
}

// Fills all 65536 entries, so any 16-bit sample is a legal index; those beyond the input range get
// the output maximum. From 8 to 16 bits with exponent 1, entry 128 becomes 32896, and 255 and
// everything above it 65535. The 0.5 rounds to nearest.
void CFilmRepairManager::BuildLut(std::vector<std::uint16_t>& table, std::int32_t inputBits,
                                  std::int32_t outputBits, double exponent) {
    table.resize(kTableSize);
    const double inputMaximum = (1 << inputBits) - 1;
    const double outputMaximum = (1 << outputBits) - 1;
    for (std::int32_t i = 0; i < kTableSize; ++i) {
        const double t = i / inputMaximum;
        table[i] = static_cast<std::uint16_t>(
            t >= 1 ? outputMaximum : std::min(std::pow(t, exponent) * outputMaximum + 0.5, outputMaximum));
    }
}

void CFilmRepairManager::Release() {
    m_damages.clear();
    for (auto* table : {&m_forwardTable, &m_inverseTable, &m_ring}) {
        *table = {};
    }
    for (auto* labels : {&m_mask, &m_bandMask, &m_labels}) {
        *labels = {};
    }
    m_median = {};
    m_ringLength = m_extraLines = m_samplesPerLine = m_lookAhead = 0;
    m_labelLength = m_nextLineToPaint = 0;
    m_linesPut = m_linesGot = m_linesRepaired = 0;
    m_active = m_inputFinished = false;
}

// --- Lines in and out ---

namespace {

void MapSamples(const std::uint16_t* samples, std::uint16_t* mapped, std::int32_t count,
                const std::uint16_t* table) {
    for (std::int32_t i = 0; i < count; ++i) {
        mapped[i] = table[samples[i]];
    }
}

}  // namespace

CFilmRepairManager::Status CFilmRepairManager::PutLine(const std::uint16_t* line) {
    if (!m_active) return kNotActive;
    // Smoothing still needs the line before the next one to deliver.
    const std::int32_t oldestNeeded = Smooths() ? std::max(m_linesGot - 1, 0) : m_linesGot;
    // Line n overwrites line n - m_ringLength, so that one must no longer be needed. The second
    // test keeps m_lookAhead lines before the first unrepaired one in the ring. A refused line is
    // not stored; the caller has to offer it again.
    if (m_linesPut - oldestNeeded >= m_ringLength ||
        m_linesPut - m_linesRepaired >= m_ringLength - m_lookAhead) {
        return kRingFull;
    }
    std::uint16_t* const ringLine = m_ring.data() + std::size_t(m_linesPut % m_ringLength) * m_samplesPerLine;
    MapSamples(line, ringLine, m_samplesPerLine, m_forwardTable.data());
    // The slot still holds the labels of the line that was there one ring length ago.
    std::fill_n(GetMaskLine(m_linesPut), m_width, std::uint8_t{kClean});
    ++m_linesPut;

    if (m_damages.empty() || !m_damages.front()->WantsEarlyExamination()) return kOK;
    const std::int32_t lag = m_damages.front()->GetEarlyLag();
    if (m_linesPut > 2 * lag) m_damages.front()->ExamineLine(m_linesPut - lag - 1);
    return kOK;
}

CFilmRepairManager::Status CFilmRepairManager::GetLine(std::uint16_t* line) {
    if (!m_active) return kNotActive;
    if (m_linesGot >= m_linesPut) return m_inputFinished ? kAllDelivered : kNothingPut;
    const bool smooths = Smooths();
    if (m_linesGot >= m_linesRepaired - (smooths ? kSmoothingLines : 0)) {
        RepairMore();
        // When no more input can come, the smoothing margin is dropped; otherwise the last two
        // lines would never be delivered.
        if (m_linesGot >= m_linesRepaired - (smooths && !m_inputFinished ? kSmoothingLines : 0)) {
            return kNeedsMoreLines;
        }
    }
    // The first line and the last two go out without the median: of ten lines, these are 0, 8 and
    // 9.
    if (smooths && m_linesGot > 0 && m_linesGot < m_linesPut - 2) {
        MedianOutputLine(m_linesGot, line);
    } else {
        MapSamples(GetRingLine(m_linesGot), line, m_samplesPerLine, m_inverseTable.data());
    }
    ++m_linesGot;
    return kOK;
}

// Applies the rule down the columns, then along the row to that result. Both steps write to
// buffers of their own, so the ring keeps the unsmoothed line that the next call reads as its
// upper neighbour. The outermost pixels lack a neighbour in the row and keep their vertical
// result.
void CFilmRepairManager::MedianOutputLine(std::int32_t line, std::uint16_t* output) {
    m_median.vertical.resize(m_samplesPerLine);
    m_median.horizontal.resize(m_samplesPerLine);
    std::uint16_t* const vertical = m_median.vertical.data();
    std::uint16_t* const horizontal = m_median.horizontal.data();
    ApplyMedianRule(GetRingLine(line - 1), GetRingLine(line), GetRingLine(line + 1), vertical, m_width);
    std::copy_n(vertical, 3, horizontal);
    std::copy_n(vertical + m_samplesPerLine - 3, 3, horizontal + m_samplesPerLine - 3);
    ApplyMedianRule(vertical, vertical + 3, vertical + 6, horizontal + 3, m_width - 2);
    MapSamples(horizontal, output, m_samplesPerLine, m_inverseTable.data());
}

// Works in place: a line is delivered only after it was put in, so output never overtakes input. A
// full ring does not end the loop, since the GetLine that follows can make room, and the same line
// is offered again. An image without lines gives kOK.
CFilmRepairManager::Status CFilmRepairManager::RepairImage(std::int32_t width, std::uint16_t* image,
                                                           std::int32_t lineCount) {
    SetWidth(width);
    Status status = Setup();
    const std::uint16_t* input = image;
    std::uint16_t* output = image;
    std::int32_t linesLeft = lineCount;
    // Has to follow Setup, which clears the flag.
    if (linesLeft <= 0) SetInputFinished();
    while (status == kOK || status == kNeedsMoreLines) {
        if (linesLeft > 0) {
            status = PutLine(input);
            if (status == kOK) {
                input += m_samplesPerLine;
                if (--linesLeft == 0) SetInputFinished();
            } else if (status != kRingFull) {
                break;
            }
        }
        status = GetLine(output);
        if (status == kOK) output += m_samplesPerLine;
    }
    Release();
    return status == kAllDelivered ? kOK : status;
}

// --- Repair ---

void CFilmRepairManager::RepairMore() {
    // In a ring of 52 with a look-ahead of 18 and 4 extra lines, this waits for 34 undelivered
    // lines and then repairs up to the 30th of them.
    if (m_linesPut - m_linesGot >= m_ringLength - m_lookAhead) {
        RepairBand(m_linesPut - m_extraLines - 1);
    } else if (m_inputFinished && m_linesRepaired < m_linesPut) {
        // Shows whether the band made progress; without this check the last lines would be held
        // back forever.
        const std::int32_t repairedBefore = m_linesRepaired;
        RepairBand(std::min(m_ringLength - m_extraLines + m_linesRepaired, m_linesPut - 1));
        // What is left is too close to the end to be examined.
        if (m_linesRepaired == repairedBefore) m_linesRepaired = m_linesPut;
    }
}

// Each object may shorten the band: lastLine becomes what Detect could label and then what Repair
// finished, and the next object gets no further than that.
void CFilmRepairManager::RepairBand(std::int32_t lastLine) {
    for (std::size_t i = 0; i < m_damages.size(); ++i) {
        CFilmRepairDamage& damage = *m_damages[i];
        const std::int32_t firstLine = damage.GetFirstOpenLine();
        if (lastLine < firstLine) break;
        const std::size_t labelCount = std::size_t(lastLine - firstLine + 1) * m_width;
        if (m_bandMask.size() < labelCount) m_bandMask.resize(labelCount);
        lastLine = damage.Detect(m_bandMask.data(), lastLine);
        if (!m_labels.empty()) CopyLabels(m_bandMask.data(), firstLine, lastLine, i == 0);
        // When defects are shown, the last object only detects, so its finds stay in the picture
        // under the paint. Earlier objects still repair, because the next one builds on their
        // finished lines.
        if (!m_labels.empty() && i + 1 == m_damages.size()) break;
        const std::int32_t firstUnrepaired = damage.GetFirstUnrepairedLine();
        // The mask starts at the first open line, but Repair expects it from the first unrepaired
        // one. With 40 and 44 and a width of 100, the first 400 labels are skipped.
        damage.Repair(m_bandMask.data() + std::size_t(firstUnrepaired - firstLine) * m_width, lastLine);
        lastLine = damage.GetFinishedLine();
    }
    if (!m_labels.empty()) PaintLabels(lastLine);
    // A band that got less far than an earlier one must not take back lines already counted as
    // repaired.
    m_linesRepaired = std::max(m_linesRepaired, lastLine + 1);
}

// --- Showing defects ---

void CFilmRepairManager::CopyLabels(const std::uint8_t* mask, std::int32_t firstLine, std::int32_t lastLine,
                                    bool isFirst) {
    for (std::int32_t line = firstLine; line <= lastLine; ++line, mask += m_width) {
        std::uint8_t* const labels = GetLabelLine(line);
        // The first object overwrites the row and so removes labels left from an older line in
        // that slot. Later objects fill only clean pixels, so the earliest label wins.
        if (isFirst) {
            std::copy_n(mask, m_width, labels);
            continue;
        }
        for (std::int32_t x = 0; x < m_width; ++x) {
            if (labels[x] == kClean) labels[x] = mask[x];
        }
    }
}

namespace {

struct SignalColor {
    bool painted = false;
    std::array<std::uint16_t, 3> color{};
};

// The colours that the finished image shows for each label.
using SignalColors = std::array<SignalColor, 13>;
SignalColors GetSignalColors(bool isColorNegative) {
    constexpr std::uint16_t full = 65535;
    constexpr std::array<std::uint16_t, 3> red{full, 0, 0}, green{0, full, 0}, blue{0, 0, full},
        yellow{full, full, 0}, cyan{0, full, full};
    const std::uint16_t debugValue = GetDebugValue(DebugValue::kShowRepairs);

    SignalColors colors;
    colors[kIsolatedPoint] = {(debugValue & 4) != 0, red};
    // The end is exclusive: yellow covers the labels from kVerticalLine up to the one before
    // kDust.
    std::fill(&colors[kVerticalLine], &colors[kDust], SignalColor{true, yellow});
    colors[kDust] = {true, green};
    colors[kDustHalo] = {true, (debugValue & 2) != 0 ? red : green};
    colors[kHole] = {true, cyan};
    // No search gives these labels at present.
    colors[10] = {true, cyan};
    colors[12] = {true, blue};
    // A colour negative is inverted later.
    if (isColorNegative) {
        // Red, for example, is stored as 0, 65535, 65535 and turns red again when the picture is
        // inverted.
        for (SignalColor& signal : colors) {
            for (std::uint16_t& sample : signal.color) {
                sample = full - sample;
            }
        }
    }
    return colors;
}

}  // namespace

void CFilmRepairManager::PaintLabels(std::int32_t lastLine) {
    const SignalColors colors = GetSignalColors(m_filmType == 1);
    // The position is kept between calls, so each line is painted once, after the objects have
    // finished with this band.
    for (; m_nextLineToPaint <= lastLine; ++m_nextLineToPaint) {
        const std::uint8_t* const labels = GetLabelLine(m_nextLineToPaint);
        for (std::int32_t x = FindLabel(labels, 0, m_width); x < m_width;
             x = FindLabel(labels, x + 1, m_width)) {
            // Labels outside the table or without a colour leave the picture as it is.
            if (labels[x] >= colors.size() || !colors[labels[x]].painted) continue;
            const auto& [red, green, blue] = colors[labels[x]].color;
            SetPixel(x, m_nextLineToPaint, red, green, blue);
        }
    }
}
