/*
 * Evaluates tone curves on 8-bit and 14-bit levels, by formula or through tables. Buffered curves
 * rebuild a table only when their parameters differ from those of the last build. An aggregate
 * runs blocks of levels through its members in order, and the high and shadow curve wraps an inner
 * curve between two changes of scale. Settings of the owning correction reach the wrapping curve
 * only through UpdateTable8 or UpdateTable14, so one of them must run after a change and before
 * evaluation.
 */
#include "engine/imagemodel/curve.h"

#include <algorithm>
#include <numeric>

#include "engine/imagemodel/curve_text.h"
#include "engine/imagemodel/hot_loop.h"
#include "engine/imagemodel/image_correction.h"

namespace {

// Small enough to stay in the first-level cache while every member of a composed curve passes over it.
constexpr std::int32_t kBlockSize = 1024;

constexpr std::int32_t kMax8 = kLevels8 - 1;
constexpr std::int32_t kMax14 = kLevels14 - 1;

// The index is not checked: levels must already lie between 0 and 16383.
HOT_LOOP void LookUp(std::int32_t* levels, std::int32_t count, const std::uint16_t* table) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = table[levels[i]];
    }
}

// Leaves sums above the range on purpose; EvaluateBlock limits them when another curve follows.
HOT_LOOP void Add(std::int32_t* levels, const std::int32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] += values[i];
    }
}

HOT_LOOP void LimitToRange(std::int32_t* levels, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = std::clamp(levels[i], 0, kMax14);
    }
}

HOT_LOOP void Subtract(std::int32_t* levels, const std::int32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = std::clamp(levels[i] - values[i], 0, kMax14);
    }
}

// Levels outside the range come out as its ends.
HOT_LOOP void StretchRange(const std::int32_t* levels, std::int32_t* stretched, std::int32_t count,
                           std::int32_t shadow, std::int32_t highlight, double scale) {
    for (std::int32_t i = 0; i < count; ++i) {
        // Min and max, unlike a clamp, also work when the highlight lies below the shadow: the
        // result is then 0.
        const std::int32_t inside = std::max(std::min(levels[i], highlight) - shadow, 0);
        // With shadow 0 and highlight 8191 the scale is about 2.0001, so level 4096 becomes 8192;
        // the fraction is cut off.
        stretched[i] = static_cast<std::int32_t>(inside * scale);
    }
}

HOT_LOOP void ScaleAndShift(std::int32_t* levels, std::int32_t count, double scale, double shift) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = static_cast<std::int32_t>(levels[i] * scale + shift);
    }
}

// Stops at the first level that the table changes. The answer lets EvaluateAll14 skip the lookup.
bool IsIdentity(const std::vector<std::uint16_t>& table) {
    std::int32_t i = 0;
    while (i < kLevels14 && table[i] == i) {
        ++i;
    }
    return i == kLevels14;
}

void DumpLevels(std::FILE* file, std::int32_t step, const auto& evaluate) {
    // A step of 0 would never reach the end. A step of 4096 prints the values for 0, 4096, 8192
    // and 12288.
    if (step <= 0) return;
    for (std::int32_t level = 0; level < kLevels14; level += step) {
        std::fprintf(file, "%i\t", evaluate(level));
    }
    std::fprintf(file, "\n");
}

}  // namespace

// --- CCurve ---

void CCurve::FillTable8(std::uint8_t* table) const {
    for (std::int32_t i = 0; i < kLevels8; ++i) {
        // A disabled curve still fills the table, with each level mapped to itself.
        table[i] = static_cast<std::uint8_t>(m_enabled ? Evaluate8(i) : i);
    }
}

void CCurve::FillTable14(std::uint16_t* table) const {
    std::int32_t levels[kBlockSize];
    // The 14-bit range is 16 whole blocks, so there is no shorter last one to handle. Whoever
    // changes the block size must keep it a divisor of the range.
    for (std::int32_t start = 0; start < kLevels14; start += kBlockSize) {
        std::iota(levels, levels + kBlockSize, start);
        if (m_enabled) EvaluateAll14(levels, kBlockSize);
        std::copy_n(levels, kBlockSize, table + start);
    }
}

// The plain way, level by level. Curves that can do a whole block faster override it.
void CCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = Evaluate14(levels[i]);
    }
}

void CCurve::Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                  std::int32_t mode, const std::uint16_t* table) const {
    // At level 1 parameters and values are printed in every mode. Further down, mode 1 prints
    // both, lower modes only the parameters, and higher modes neither.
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
    // Until a table is built, levels pass unchanged. The mask keeps the index inside the table by
    // wrapping, so 256 reads entry 0, while Evaluate14 limits its index to the ends.
    return m_table8.empty() ? level : m_table8[level & kMax8];
}

std::int32_t CBufferedCurve::Evaluate14(std::int32_t level) const {
    return m_table14.empty() ? level : m_table14[std::clamp(level, 0, kMax14)];
}

void CBufferedCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    // Most corrections leave most of their curves alone.
    if (!m_table14.empty() && !m_isIdentity14) LookUp(levels, count, m_table14.data());
}

void CBufferedCurve::UpdateTable14() {
    const Parameters parameters = GetParameters();
    // The flag covers the first build and tables that were invalidated; otherwise equal parameters
    // mean that the table still fits.
    if (m_table14Valid && parameters == m_parameters14) return;
    m_table14.resize(kLevels14);
    FillTable14(m_table14.data());
    // Must follow each fill, since EvaluateAll14 trusts it and would otherwise skip a curve that
    // does something.
    m_isIdentity14 = IsIdentity(m_table14);
    m_parameters14 = parameters;
    m_table14Valid = true;
}

// Keeps its own flag and parameters, so that the 8-bit and the 14-bit table can be refreshed
// independently.
void CBufferedCurve::UpdateTable8() {
    const Parameters parameters = GetParameters();
    if (m_table8Valid && parameters == m_parameters8) return;
    m_table8.resize(kLevels8);
    FillTable8(m_table8.data());
    m_parameters8 = parameters;
    m_table8Valid = true;
}

void CBufferedCurve::SetEnabled(bool enabled) {
    // The tables hold the identity for a disabled curve, so they no longer fit once the state
    // changes. Setting the same state again keeps them.
    if (enabled != m_enabled) InvalidateTables();
    m_enabled = enabled;
}

// Takes a snapshot of the curve, apart from the table that Evaluate8 uses. BuildDeltaTable
// measures changes from it. The pointer belongs to the curve, and the next call overwrites the
// contents.
const std::uint8_t* CBufferedCurve::GetLookupTable() {
    m_lookupTable.resize(kLevels8);
    FillTable8(m_lookupTable.data());
    return m_lookupTable.data();
}

void CBufferedCurve::BuildDeltaTable(std::uint8_t* table, bool reverse) const {
    // Without a snapshot from GetLookupTable the caller's table stays untouched.
    if (m_lookupTable.empty()) return;
    for (std::int32_t i = 0; i < kLevels8; ++i) {
        // If the snapshot holds 110 for level 100 and the curve now gives 130, the change is 20:
        // entry 100 becomes 120, or 80 in reverse.
        const std::int32_t change = Evaluate8(i) - m_lookupTable[i];
        table[i] = static_cast<std::uint8_t>(std::clamp(reverse ? i - change : i + change, 0, kMax8));
    }
}

// --- CContrastBrightnessCurve ---

void CContrastBrightnessCurve::SetOwner(const CImageCorrection* owner) {
    m_owner = owner;
    // Both tables are brought up to date at once, so the curve can be evaluated right after it
    // gets its owner.
    UpdateTable8();
    UpdateTable14();
}

void CContrastBrightnessCurve::UpdateParameters() {
    if (!m_owner) return;
    // Single-precision constants in double-precision sums.
    const double contrast = m_owner->GetContrast();
    const double brightness = m_owner->GetBrightness();
    // The two formulas meet at slope 1 for contrast 0. A contrast of -25 gives about 0.5 and -50
    // gives 0, a flat line; 30 gives 2.
    m_slope = static_cast<float>(contrast < 0 ? (contrast + 50) * 0.02f : contrast * 0.033333335f + 1);
    // Chosen so that one input always comes out at the middle, 8192, whatever the slope. At
    // brightness 0 that input is 8192 itself; at 25 it is about 4192, so the picture gets lighter.
    m_offset = static_cast<float>(8192 - (8192 - brightness * 0.02f * 8000) * m_slope);
}

std::int32_t CContrastBrightnessCurve::Evaluate14(std::int32_t level) const {
    const double value = static_cast<double>(level) * m_slope + m_offset;
    // With slope 2 and offset -8192, level 4096 gives 0 and 12288 gives 16384, which is limited to
    // 16383. Limiting comes before the cast, which drops the fraction.
    return static_cast<std::int32_t>(std::clamp<double>(value, 0, kMax14));
}

void CContrastBrightnessCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\ta %s\tb %s\n", FormatScientific(m_slope, 3).c_str(),
                 FormatScientific(m_offset, 3).c_str());
}

// --- CAggregateCurve ---

void CAggregateCurve::AddCurve(CCurve* curve, std::int32_t operation) {
    // A null curve, or one beyond the maximum number of members, is dropped without notice.
    if (curve && m_members.size() < kMaxMembers) m_members.push_back({curve, operation});
}

CCurve* CAggregateCurve::GetCurve(std::int32_t n) const {
    return n >= 0 && n < static_cast<std::int32_t>(m_members.size()) ? m_members[n].curve : nullptr;
}

std::int32_t CAggregateCurve::Evaluate8(std::int32_t level) const {
    std::int32_t result = level;
    // Holds what the last composed curve gave. Added and subtracted curves read this and not the
    // running result: if it is 100, an added curve that gives 30 makes 130, and a subtracted one
    // that gives 50 for 100 then makes 80.
    std::int32_t input = level;
    for (const Member& member : m_members) {
        switch (member.operation) {
            case kCompose:
                input = result = member.curve->Evaluate8(result);
                break;
            case kAdd:
                result += member.curve->Evaluate8(input);
                break;
            case kSubtract:
                result = std::clamp(result - member.curve->Evaluate8(input), 0, kMax8);
                break;
            default:
                break;
        }
    }
    return result;
}

std::int32_t CAggregateCurve::Evaluate14(std::int32_t level) const {
    // Members may look the level up in a table without checking it. The single level then takes
    // the same path as a block, so both ways agree.
    level = std::clamp(level, 0, kMax14);
    EvaluateAll14(&level, 1);
    return level;
}

void CAggregateCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    // The work arrays on the stack hold one block, so longer lines are cut: 2500 levels go as
    // 1024, 1024 and 452.
    for (std::int32_t start = 0; start < count; start += kBlockSize) {
        EvaluateBlock(levels + start, std::min(kBlockSize, count - start));
    }
}

void CAggregateCurve::EvaluateBlock(std::int32_t* levels, std::int32_t count) const {
    // What the last composed curve gave: added and subtracted curves start from it.
    std::int32_t inputs[kBlockSize];
    std::int32_t values[kBlockSize];
    // A sum may leave the range, and stays as it is until it goes through another curve.
    bool isSum = false;
    // Curves that are added or subtracted before any composed one start from the original levels.
    std::copy_n(levels, count, inputs);
    for (const Member& member : m_members) {
        if (member.operation == kCompose) {
            // The next curve may use the levels as table indices, so a sum has to be brought back
            // into the range first.
            if (isSum) LimitToRange(levels, count);
            isSum = false;
            member.curve->EvaluateAll14(levels, count);
            std::copy_n(levels, count, inputs);
        } else if (member.operation == kAdd || member.operation == kSubtract) {
            // The member works in place, and the inputs are still needed by the members after it.
            std::copy_n(inputs, count, values);
            member.curve->EvaluateAll14(values, count);
            // Subtract limits its result itself, so only an addition leaves something to limit.
            isSum = member.operation == kAdd;
            if (isSum) {
                Add(levels, values, count);
            } else {
                Subtract(levels, values, count);
            }
        }
    }
}

// The aggregate builds no table here; its members must be refreshed before it is evaluated.
void CAggregateCurve::UpdateTable14() {
    for (const Member& member : m_members) {
        member.curve->UpdateTable14();
    }
}

void CAggregateCurve::UpdateTable8() {
    for (const Member& member : m_members) {
        member.curve->UpdateTable8();
    }
}

void CAggregateCurve::Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                           std::int32_t mode, const std::uint16_t* table) const {
    CCurve::Dump(file, step, level, number, mode, table);
    if (mode != 1 && mode != 2) return;

    // Grows by one member per round, so mode 2 shows the levels as they stand after each step of
    // the chain. It shares the members' pointers, so an aggregate must not delete its curves.
    CAggregateCurve soFar;
    std::int32_t memberNumber = 0;
    for (const Member& member : m_members) {
        member.curve->Dump(file, step, level + 1, ++memberNumber, mode, table);
        soFar.AddCurve(member.curve, member.operation);
        if (mode == 2) {
            // The optional table is applied to the input first, as if it came before the chain.
            DumpLevels(file, step,
                       [&](std::int32_t input) { return soFar.Evaluate14(table ? table[input] : input); });
        }
    }
}

void CAggregateCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Contain %i curves\n", static_cast<int>(m_members.size()));
}

// --- CHighShadowCurve ---

void CHighShadowCurve::UpdateParameters() {
    // Neutral values first: without an owner, or with the histogram not applied, the inner curve
    // works on the unstretched range.
    m_shadow = 0;
    m_highlight = kMax14;
    m_dotMaximum = 0;
    m_dotMinimum = kMax14;
    m_xScale = m_yScale = 1.0f;
    m_shadowMode = m_highlightMode = 0;
    if (!m_owner || !m_owner->GetApplyHistogram()) return;

    // Dot values are 8-bit and become 14-bit: 128 gives 128 * 16383 / 255 = 8223. Channel 1 takes
    // entry 0 for the shadow end and entry 7 for the highlight end.
    m_dotMaximum = static_cast<std::uint16_t>(m_owner->GetDotColor(m_channel - 1) * kMax14 / kMax8);
    m_dotMinimum = static_cast<std::uint16_t>(m_owner->GetDotColor(m_channel + 6) * kMax14 / kMax8);
    m_shadow = m_owner->GetShadow(m_channel);
    m_highlight = m_owner->GetHighlight(m_channel);
    // No level lies between a highlight and a shadow that is not below it.
    m_xScale = m_highlight > m_shadow ? static_cast<float>(16383.0 / (m_highlight - m_shadow)) : 0.0f;
    // The output runs from m_dotMaximum at the shadow to m_dotMinimum at the highlight. With 0 and
    // 16383 the scale is 1.
    m_yScale = static_cast<float>((m_dotMinimum - m_dotMaximum) * (1.0 / kMax14));
    m_shadowMode = m_owner->GetEndPoint(0);
    m_highlightMode = m_owner->GetEndPoint(1);
}

std::int32_t CHighShadowCurve::EvaluateBelowShadow(std::int32_t level, std::int32_t shadow,
                                                   std::int32_t dotMaximum) const {
    switch (m_shadowMode) {
        case kEndStaysAtDot:
            return dotMaximum;
        case kEndRunsOn:
            // A straight line from 0 to the dot value. With shadow 2000 and dot 1000, level 500
            // gives 250. The divisor is not 0, because a level from 0 up that is below the shadow
            // needs a shadow above 0.
            return level * dotMaximum / shadow;
        case kEndIsBlackOrWhite:
            return 0;
        default:
            return level;
    }
}

std::int32_t CHighShadowCurve::EvaluateAboveHighlight(std::int32_t level, std::int32_t highlight,
                                                      std::int32_t dotMinimum, std::int32_t levels) const {
    switch (m_highlightMode) {
        case kEndStaysAtDot:
            return dotMinimum;
        case kEndRunsOn:
            // Runs from the dot value at the highlight towards the top of the range. With 256
            // levels, highlight 200 and dot 220, level 228 gives 28 * 35 / 56 + 220 = 237. The
            // highlight must be below the number of levels.
            return (level - highlight) * (levels - 1 - dotMinimum) / (levels - highlight) + dotMinimum;
        case kEndIsBlackOrWhite:
            return levels - 1;
        default:
            return level;
    }
}

std::int32_t CHighShadowCurve::Evaluate8(std::int32_t level) const {
    // Dropping six bits turns 14-bit limits into 8-bit ones: 16383 becomes 255. The two scales are
    // ratios and serve both depths.
    const std::int32_t shadow = m_shadow >> 6;
    const std::int32_t highlight = m_highlight >> 6;
    const std::int32_t dotMaximum = m_dotMaximum >> 6;
    if (level < shadow) return EvaluateBelowShadow(level, shadow, dotMaximum);
    // The highlight itself already counts as above, as it does in EvaluateAll14.
    if (level >= highlight) return EvaluateAboveHighlight(level, highlight, m_dotMinimum >> 6, kLevels8);
    const double stretched = (level - shadow) * static_cast<double>(m_xScale);
    const double inner = m_inner->Evaluate8(static_cast<std::int32_t>(stretched));
    return static_cast<std::int32_t>(inner * m_yScale + dotMaximum);
}

std::int32_t CHighShadowCurve::Evaluate14(std::int32_t level) const {
    level = std::clamp(level, 0, kMax14);
    EvaluateAll14(&level, 1);
    return level;
}

void CHighShadowCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    std::int32_t inner[kBlockSize];
    for (std::int32_t start = 0; start < count; start += kBlockSize, levels += kBlockSize) {
        const std::int32_t blockCount = std::min(kBlockSize, count - start);
        // The original levels stay untouched until the last loop, which needs them to tell which
        // side of the limits each one is on. Values computed for levels outside the limits are
        // simply not used.
        StretchRange(levels, inner, blockCount, m_shadow, m_highlight, m_xScale);
        m_inner->EvaluateAll14(inner, blockCount);
        ScaleAndShift(inner, blockCount, m_yScale, m_dotMaximum);
        for (std::int32_t i = 0; i < blockCount; ++i) {
            if (levels[i] < m_shadow) {
                levels[i] = EvaluateBelowShadow(levels[i], m_shadow, m_dotMaximum);
            } else if (levels[i] >= m_highlight) {
                levels[i] = EvaluateAboveHighlight(levels[i], m_highlight, m_dotMinimum, kLevels14);
            } else {
                levels[i] = inner[i];
            }
        }
    }
}

void CHighShadowCurve::UpdateTable14() {
    // Takes the owner's present settings; evaluation works on these copies and does not ask the
    // owner again.
    UpdateParameters();
    m_inner->UpdateTable14();
}

void CHighShadowCurve::UpdateTable8() {
    UpdateParameters();
    m_inner->UpdateTable8();
}

void CHighShadowCurve::Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                            std::int32_t mode, const std::uint16_t* table) const {
    CCurve::Dump(file, step, level, number, mode, table);
    if (mode != 1 && mode != 2) return;
    // The output follows the path of a level: the input scale, then the inner curve, then the
    // output scale.
    std::fprintf(file, "Parameters:\tX-scale %s\tShadow %i\tDotmax %i\n",
                 FormatScientific(m_xScale, 3).c_str(), m_shadow, m_dotMaximum);
    m_inner->Dump(file, step, level + 1, 1, mode, table);
    std::fprintf(file, "Parameters:\tY-scale %s\tDotmin %i\tDotmax %i\tHighlight %i\n",
                 FormatScientific(m_yScale, 3).c_str(), m_dotMinimum, m_dotMaximum, m_highlight);
}

void CHighShadowCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tHighlight %i\tShadow %i\tDotmax %i\tDotmin %i\n", m_highlight, m_shadow,
                 m_dotMaximum, m_dotMinimum);
}

// --- CThresholdCurve ---

std::int32_t CThresholdCurve::Evaluate8(std::int32_t level) const {
    // Outside line art the curve does nothing. The owner is asked on each call, so it must be set
    // before, and a change of mode or threshold acts at once.
    if (m_owner->GetMode() != kModeLineArt) return level;
    return level > m_owner->GetThreshold() ? kMax8 : 0;
}

std::int32_t CThresholdCurve::Evaluate14(std::int32_t level) const {
    if (m_owner->GetMode() != kModeLineArt) return level;
    // The threshold is an 8-bit level, and 64 brings it to 14 bits: 128 becomes 8192, which itself
    // still gives 0, while 8193 gives 16383.
    return level > m_owner->GetThreshold() * 64 ? kMax14 : 0;
}
