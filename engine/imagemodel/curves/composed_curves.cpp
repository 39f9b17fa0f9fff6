/*
 * Builds one tone curve out of others and answers it at 8 and 14 bits. The aggregate sends a level
 * through its members in the order they were added. The high-shadow curve stretches the range
 * between shadow and highlight over its inner aggregate, scales the answer to the dot range, and
 * works out the levels outside that range separately. In both classes a single 14-bit level takes
 * the same block path as a full table. Results are not cached here: answers rest on the members'
 * own state and on parameters copied from the owner, so an update must come before evaluation.
 */
#include "engine/imagemodel/curves/composed_curves.h"

#include <algorithm>

#include "common/hot_loop.h"
#include "engine/imagemodel/curves/curve_text.h"
#include "engine/imagemodel/image_correction.h"

namespace {

// Does not limit the sum, so the block code has to remember that levels may now exceed 16383.
HOT_LOOP void Add(std::int32_t* levels, const std::int32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] += values[i];
    }
}

HOT_LOOP void LimitToRange(std::int32_t* levels, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = std::clamp(levels[i], 0, kMaxLevel14);
    }
}

HOT_LOOP void Subtract(std::int32_t* levels, const std::int32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = std::clamp(levels[i] - values[i], 0, kMaxLevel14);
    }
}

// Levels outside the range come out as its ends.
HOT_LOOP void StretchRange(const std::int32_t* levels, std::int32_t* stretched, std::int32_t count,
                           std::int32_t shadow, std::int32_t highlight, double scale) {
    for (std::int32_t i = 0; i < count; ++i) {
        // With shadow 1000, highlight 15000 and a scale of 16383 / 14000, level 8000 becomes 7000
        // * 1.1702 = 8191. Limiting first keeps the result within 0 to 16383, as the inner curve
        // requires.
        const std::int32_t inside = std::max(std::min(levels[i], highlight) - shadow, 0);
        stretched[i] = static_cast<std::int32_t>(inside * scale);
    }
}

HOT_LOOP void ScaleAndShift(std::int32_t* levels, std::int32_t count, double scale, double shift) {
    for (std::int32_t i = 0; i < count; ++i) {
        levels[i] = static_cast<std::int32_t>(levels[i] * scale + shift);
    }
}

}  // namespace

// --- CAggregateCurve ---

void CAggregateCurve::AddCurve(CCurve* curve, std::int32_t operation) {
    // The operation is not checked here; a member with an unknown one is held and updated, but
    // evaluation passes over it.
    if (curve && m_members.size() < kMaxMembers) m_members.push_back({curve, operation});
}

CCurve* CAggregateCurve::GetCurve(std::int32_t n) const {
    return n >= 0 && n < static_cast<std::int32_t>(m_members.size()) ? m_members[n].curve : nullptr;
}

std::int32_t CAggregateCurve::Evaluate8(std::int32_t level) const {
    std::int32_t result = level;
    // The answer of the last composed curve, or the level itself before there is one. Added and
    // subtracted members are evaluated at this value, not at the running result.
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
                result = std::clamp(result - member.curve->Evaluate8(input), 0, kMaxLevel8);
                break;
            default:
                break;
        }
    }
    return result;
}

std::int32_t CAggregateCurve::Evaluate14(std::int32_t level) const {
    // EvaluateAll14 takes levels of 0 to 16383 only, so a stray level is limited before it goes
    // in.
    level = std::clamp(level, 0, kMaxLevel14);
    EvaluateAll14(&level, 1);
    return level;
}

void CAggregateCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    // Each level is worked out by itself, so cutting the run into blocks changes no answer and
    // lets the work buffers have a fixed size on the stack.
    for (std::int32_t start = 0; start < count; start += kLevelBlock) {
        EvaluateBlock(levels + start, std::min(kLevelBlock, count - start));
    }
}

// Example: level 1000 through a composed curve that gives 2000, an added one that gives 300 for
// 2000 and a subtracted one that gives 500 for 2000 ends as 2000 + 300 - 500 = 1800.
void CAggregateCurve::EvaluateBlock(std::int32_t* levels, std::int32_t count) const {
    // What the last composed curve gave: added and subtracted curves start from it.
    std::int32_t inputs[kLevelBlock];
    std::int32_t values[kLevelBlock];
    // A sum may leave the range, and stays as it is until it goes through another curve.
    bool isSum = false;
    std::copy_n(levels, count, inputs);
    for (const Member& member : m_members) {
        if (member.operation == kCompose) {
            // The next curve accepts only 0 to 16383, so a sum must be limited before it goes in.
            if (isSum) LimitToRange(levels, count);
            isSum = false;
            member.curve->EvaluateAll14(levels, count);
            std::copy_n(levels, count, inputs);
        } else if (member.operation == kAdd || member.operation == kSubtract) {
            // Evaluation overwrites its argument, and later members still need the inputs, so it
            // works on a copy.
            std::copy_n(inputs, count, values);
            member.curve->EvaluateAll14(values, count);
            // Subtract limits its own result, which clears the flag. A sum that goes straight into
            // a subtraction is not limited first: 17000 - 1000 gives 16000, not 15383.
            isSum = member.operation == kAdd;
            if (isSum) {
                Add(levels, values, count);
            } else {
                Subtract(levels, values, count);
            }
        }
    }
}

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

    // Grows by one member per round, so that mode 2 can print the combined levels after each step
    // as well as each member alone. It only borrows the members.
    CAggregateCurve soFar;
    std::int32_t memberNumber = 0;
    for (const Member& member : m_members) {
        member.curve->Dump(file, step, level + 1, ++memberNumber, mode, table);
        soFar.AddCurve(member.curve, member.operation);
        if (mode == 2) {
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
    // These defaults stay in force without an owner or with the histogram off. Range and scales
    // then change nothing, and the curve answers as its inner curve does within the range.
    m_shadow = 0;
    m_highlight = kMaxLevel14;
    m_dotMaximum = 0;
    m_dotMinimum = kMaxLevel14;
    m_xScale = m_yScale = 1.0f;
    m_shadowMode = m_highlightMode = 0;
    if (!m_owner || !m_owner->GetApplyHistogram()) return;

    // Brings an 8-bit dot colour to 14 bits, cutting the fraction: 10 becomes 163830 / 255 = 642,
    // and 245 becomes 15740. Channel 1 reads entry 0 for the dark end and entry 7 for the light
    // end.
    m_dotMaximum = static_cast<std::uint16_t>(m_owner->GetDotColor(m_channel - 1) * kMaxLevel14 / kMaxLevel8);
    m_dotMinimum = static_cast<std::uint16_t>(m_owner->GetDotColor(m_channel + 6) * kMaxLevel14 / kMaxLevel8);
    m_shadow = m_owner->GetShadow(m_channel);
    m_highlight = m_owner->GetHighlight(m_channel);
    // No level lies between a highlight and a shadow that is not below it.
    m_xScale = m_highlight > m_shadow ? static_cast<float>(16383.0 / (m_highlight - m_shadow)) : 0.0f;
    // The share of the full range that lies between the dots: (15740 - 642) / 16383 is about 0.92.
    m_yScale = static_cast<float>((m_dotMinimum - m_dotMaximum) * (1.0 / kMaxLevel14));
    m_shadowMode = m_owner->GetEndPoint(0);
    m_highlightMode = m_owner->GetEndPoint(1);
}

std::int32_t CHighShadowCurve::EvaluateBelowShadow(std::int32_t level, std::int32_t shadow,
                                                   std::int32_t dotMaximum) const {
    switch (m_shadowMode) {
        case kEndStaysAtDot:
            return dotMaximum;
        case kEndRunsOn:
            // Runs from 0 up to the dot: with shadow 1000 and dot 642, level 500 gives 321.
            // Callers come here only for a level below shadow, so for levels from 0 up the divisor
            // is at least 1.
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
            // Runs from the dot towards the top: with highlight 15000 and dot 15740, level 15692
            // gives 692 * 643 / 1384 + 15740 = 16061. The divisor is positive as long as highlight
            // is below levels.
            return (level - highlight) * (levels - 1 - dotMinimum) / (levels - highlight) + dotMinimum;
        case kEndIsBlackOrWhite:
            return levels - 1;
        default:
            return level;
    }
}

// An inner curve can end elsewhere than at black and white, or run from white to black. The levels beyond the
// range then go on from there, in its direction: the dark parts of an inverted picture are its lightest.
std::int32_t CHighShadowCurve::GoOnBelow(const InnerEnds& ends, std::int32_t value,
                                         std::int32_t dotMaximum) const {
    // Where the inner curve's answer for level 0 lands in the dot range. If that answer is 0, end
    // equals dotMaximum and value comes back unchanged.
    const std::int32_t end = dotMaximum + static_cast<std::int32_t>(ends.first * m_yScale);
    // The distance from the dot changes sign for a falling inner curve. With dots 642 and 15740
    // and an inner curve from 16383 to 0, a value of 321 lands about 321 above 15740 instead of
    // 321 below 642.
    const std::int32_t step = ends.first > ends.last ? dotMaximum - value : value - dotMaximum;
    return std::clamp(end + step, 0, ends.levels - 1);
}

std::int32_t CHighShadowCurve::GoOnAbove(const InnerEnds& ends, std::int32_t value,
                                         std::int32_t dotMinimum) const {
    // Measured down from dotMinimum, so an inner curve that ends at the top level leaves that dot
    // exact, with no rounding.
    const std::int32_t end = dotMinimum - static_cast<std::int32_t>((ends.levels - 1 - ends.last) * m_yScale);
    const std::int32_t step = ends.first > ends.last ? dotMinimum - value : value - dotMinimum;
    return std::clamp(end + step, 0, ends.levels - 1);
}

std::int32_t CHighShadowCurve::Evaluate8(std::int32_t level) const {
    const std::int32_t shadow = m_shadow >> 6;
    const std::int32_t highlight = m_highlight >> 6;
    const std::int32_t dotMaximum = m_dotMaximum >> 6;
    const std::int32_t dotMinimum = m_dotMinimum >> 6;
    // The highlight itself counts as outside. By default it is 255 here, so level 255 takes this
    // branch, and the step of 0 gives the inner curve's own last answer.
    if (level < shadow || level >= highlight) {
        const InnerEnds ends{m_inner->Evaluate8(0), m_inner->Evaluate8(kMaxLevel8), kLevels8};
        if (level < shadow)
            return GoOnBelow(ends, EvaluateBelowShadow(level, shadow, dotMaximum), dotMaximum);
        return GoOnAbove(ends, EvaluateAboveHighlight(level, highlight, dotMinimum, kLevels8), dotMinimum);
    }
    // The scale was made from 14-bit levels but is a ratio, so it serves 8-bit levels too.
    const double stretched = (level - shadow) * static_cast<double>(m_xScale);
    const double inner = m_inner->Evaluate8(static_cast<std::int32_t>(stretched));
    return static_cast<std::int32_t>(inner * m_yScale + dotMaximum);
}

std::int32_t CHighShadowCurve::Evaluate14(std::int32_t level) const {
    level = std::clamp(level, 0, kMaxLevel14);
    EvaluateAll14(&level, 1);
    return level;
}

void CHighShadowCurve::EvaluateAll14(std::int32_t* levels, std::int32_t count) const {
    // Each end costs a walk through all inner members, so both are fetched once for the whole run.
    const InnerEnds ends{m_inner->Evaluate14(0), m_inner->Evaluate14(kMaxLevel14), kLevels14};
    std::int32_t inner[kLevelBlock];
    for (std::int32_t start = 0; start < count; start += kLevelBlock, levels += kLevelBlock) {
        const std::int32_t blockCount = std::min(kLevelBlock, count - start);
        // The stretched levels go to a buffer of their own, because the loop below still needs the
        // original levels to choose a branch. Levels outside the range are computed too, and their
        // results dropped.
        StretchRange(levels, inner, blockCount, m_shadow, m_highlight, m_xScale);
        m_inner->EvaluateAll14(inner, blockCount);
        ScaleAndShift(inner, blockCount, m_yScale, m_dotMaximum);
        for (std::int32_t i = 0; i < blockCount; ++i) {
            if (levels[i] < m_shadow) {
                levels[i] =
                    GoOnBelow(ends, EvaluateBelowShadow(levels[i], m_shadow, m_dotMaximum), m_dotMaximum);
            } else if (levels[i] >= m_highlight) {
                levels[i] =
                    GoOnAbove(ends, EvaluateAboveHighlight(levels[i], m_highlight, m_dotMinimum, kLevels14),
                              m_dotMinimum);
            } else {
                levels[i] = inner[i];
            }
        }
    }
}

void CHighShadowCurve::UpdateTable14() {
    // The parameters serve both depths, so either update refreshes them, while the inner curve is
    // updated only for the depth asked for.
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
