/*
 * Evaluates tone curves and keeps their results in tables. CCurve fills a table by evaluating each
 * level; CBufferedCurve goes the other way and evaluates by reading tables that the fills have
 * made. Evaluation reads these tables as they stand, so an update has to follow a change of
 * settings, and a curve whose table was never made returns its input. Around an edit,
 * GetLookupTable comes first, then the change and UpdateTable8, and BuildDeltaTable last.
 */
#include "engine/imagemodel/curves/curve.h"

#include <algorithm>
#include <numeric>

#include "common/hot_loop.h"
#include "engine/imagemodel/curves/curve_text.h"

namespace {

// Does not check the levels: each has to lie in 0..16383, or the read leaves the table.
HOT_LOOP void LookUp(std::int32_t* levels, std::int32_t count, const std::uint16_t* table) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = table[levels[i]];
    }
}

bool IsIdentity(const std::vector<std::uint16_t>& table) {
    std::int32_t i = 0;
    while (i < kLevels14 && table[i] == i) {
        ++i;
    }
    return i == kLevels14;
}

}  // namespace

// --- CCurve ---

void CCurve::FillTable8(std::uint8_t* table) const {
    for (std::int32_t i = 0; i < kLevels8; ++i) {
        table[i] = static_cast<std::uint8_t>(m_enabled ? Evaluate8(i) : i);
    }
}

void CCurve::FillTable14(std::uint16_t* table) const {
    std::int32_t levels[kLevelBlock];
    // kLevelBlock has to divide kLevels14, as it does with 16 blocks of 1024; a remainder would be
    // written past the table's end.
    for (std::int32_t start = 0; start < kLevels14; start += kLevelBlock) {
        std::iota(levels, levels + kLevelBlock, start);
        if (m_enabled) EvaluateAll14(levels, kLevelBlock);
        std::copy_n(levels, kLevelBlock, table + start);
    }
}

void CCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = Evaluate14(levels[i]);
    }
}

void CCurve::Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                  std::int32_t mode, const std::uint16_t* table) const {
    if (mode < 2 || level == 1) {
        std::fprintf(file, "\n\n%s\tLevel %i, No %i\n", "Ej cross", level, number);
        DumpParameters(file);
    }
    if (mode == 1 || level == 1) {
        DumpLevels(file, step, [this](std::int32_t input) { return Evaluate14(input); });
    }
}

// --- CBufferedCurve ---

std::int32_t CBufferedCurve::Evaluate8(std::int32_t level) const {
    // Levels outside 0..255 wrap, so 256 reads entry 0, whereas Evaluate14 clamps to the ends.
    return m_table8.empty() ? level : m_table8[level & kMaxLevel8];
}

std::int32_t CBufferedCurve::Evaluate14(std::int32_t level) const {
    return m_table14.empty() ? level : m_table14[std::clamp(level, 0, kMaxLevel14)];
}

void CBufferedCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    // Most corrections leave most of their curves alone.
    if (!m_table14.empty() && !m_isIdentity14) LookUp(levels, count, m_table14.data());
}

void CBufferedCurve::UpdateTable14() {
    const Parameters parameters = GetParameters();
    // Comparing is not enough: m_parameters14 starts as zeros, which is also what the default
    // GetParameters returns, so without the flag such a curve would never be filled.
    if (m_table14Valid && parameters == m_parameters14) return;
    m_table14.resize(kLevels14);
    // A subclass needs its own fill, since the inherited one would evaluate through the very table
    // being filled here.
    FillTable14(m_table14.data());
    m_isIdentity14 = IsIdentity(m_table14);
    m_parameters14 = parameters;
    m_table14Valid = true;
}

void CBufferedCurve::UpdateTable8() {
    const Parameters parameters = GetParameters();
    if (m_table8Valid && parameters == m_parameters8) return;
    m_table8.resize(kLevels8);
    FillTable8(m_table8.data());
    m_parameters8 = parameters;
    m_table8Valid = true;
}

void CBufferedCurve::SetEnabled(bool enabled) {
    if (enabled != m_enabled) InvalidateTables();
    m_enabled = enabled;
}

const std::uint8_t* CBufferedCurve::GetLookupTable() {
    m_lookupTable.resize(kLevels8);
    FillTable8(m_lookupTable.data());
    return m_lookupTable.data();
}

void CBufferedCurve::BuildDeltaTable(std::uint8_t* table, bool reverse) const {
    if (m_lookupTable.empty()) return;
    for (std::int32_t i = 0; i < kLevels8; ++i) {
        // If level 100 gave 120 when kept and gives 130 now, the change is 10 and entry 100
        // becomes 110, or 90 in reverse.
        const std::int32_t change = Evaluate8(i) - m_lookupTable[i];
        table[i] = static_cast<std::uint8_t>(std::clamp(reverse ? i - change : i + change, 0, kMaxLevel8));
    }
}
