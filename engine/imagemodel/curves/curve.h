// Tone curves: each maps an input level to an output level, at 8 bits (0..255) for previews and editors and
// at 14 bits (0..16383) for the line pipeline. A correction owns its curves and updates them after a change
// of its settings; only then are their results current.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "engine/foundation/streams/streamable.h"

constexpr std::int32_t kLevels8 = 256;
constexpr std::int32_t kLevels14 = 16384;
constexpr std::int32_t kMaxLevel8 = kLevels8 - 1;
constexpr std::int32_t kMaxLevel14 = kLevels14 - 1;
// How many levels curves work on at once: few enough to stay in the first-level cache while one curve after
// the other passes over them.
constexpr std::int32_t kLevelBlock = 1024;

class CCurve : public CStreamable {
public:
    // Fill all 256 or 16384 entries; a curve that is off gives the identity.
    virtual void FillTable8(std::uint8_t* table) const;
    virtual void FillTable14(std::uint16_t* table) const;
    virtual void Reset() {}

    virtual std::int32_t Evaluate8(std::int32_t level) const = 0;
    virtual std::int32_t Evaluate14(std::int32_t level) const = 0;
    std::int32_t Evaluate14To8(std::int32_t level) const { return Evaluate14(level) >> 6; }
    // Evaluate14 for many levels of 0 to 16383 at once, in place: what full tables are made with.
    virtual void EvaluateAll14(std::int32_t* levels, std::int32_t count) const;

    virtual void UpdateTable14() {}
    virtual void UpdateTable8() {}

    // Writes the curve's parameters and every step-th value as text, to look at while developing.
    virtual void Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                      std::int32_t mode, const std::uint16_t* table = nullptr) const;

    virtual void SetEnabled(bool enabled) { m_enabled = enabled; }
    bool IsEnabled() const { return m_enabled; }

protected:
    virtual void DumpParameters(std::FILE* file) const {}

    bool m_enabled = true;
};

// A curve that keeps its levels in tables. The tables are made by the first update and refilled when what
// they depend on has changed.
class CBufferedCurve : public CCurve {
public:
    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;
    void EvaluateAll14(std::int32_t* levels, std::int32_t count) const override;
    void UpdateTable14() override;
    void UpdateTable8() override;
    void SetEnabled(bool enabled) override;

    // Null before the first update.
    const std::uint8_t* GetTable8() const { return m_table8.empty() ? nullptr : m_table8.data(); }
    const std::uint16_t* GetTable14() const { return m_table14.empty() ? nullptr : m_table14.data(); }

    // Keeps the curve as it is now, as the state before an edit, and hands the kept table out.
    const std::uint8_t* GetLookupTable();
    // The table that leads a preview from the kept state to the present one, or back (reverse). Leaves the
    // table alone when no state was kept.
    void BuildDeltaTable(std::uint8_t* table, bool reverse) const;

protected:
    // Every number that the fills depend on. The tables are refilled when one differs.
    using Parameters = std::array<double, 4>;
    virtual Parameters GetParameters() const { return {}; }

    void InvalidateTables() { m_table8Valid = m_table14Valid = false; }

private:
    std::vector<std::uint8_t> m_lookupTable;
    std::vector<std::uint8_t> m_table8;
    std::vector<std::uint16_t> m_table14;
    Parameters m_parameters8{};
    Parameters m_parameters14{};
    bool m_table8Valid = false;
    bool m_table14Valid = false;
    bool m_isIdentity14 = false;
};
