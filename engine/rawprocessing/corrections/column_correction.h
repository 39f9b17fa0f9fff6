#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/foundation/streams/streamable.h"

class CXRect;

// One bad column of a sensor.
class CColumnInfo : public CStreamable {
public:
    // Start codes that are no rows.
    static constexpr std::int32_t kWholeColumn = 1;
    static constexpr std::int32_t kStartUnknown = 32769;
    static constexpr std::int32_t kNewlyDetected = 32770;

    CColumnInfo() = default;
    CColumnInfo(std::int32_t column, std::int32_t startCode, std::int32_t count)
        : m_column(column), m_startCode(startCode), m_count(count) {}

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // Counted from the left edge of the detection band; for a whole column, from that of the frame.
    std::int32_t m_column = 0;
    // The row of the band at which the defect begins, or one of the codes above.
    std::int32_t m_startCode = 0;
    // How often it was detected again.
    std::int32_t m_count = 0;
};

// The bad columns of one back: learnt from its dark frames and stored with its calibration files. The raw
// processor holds one.
class CColumnCorrection : public CStreamable {
public:
    void WriteTagged(CKeyCoder& coder) const override;
    // Set the width first: a list with more entries than columns counts as empty.
    void ReadTagged(CKeyCoder& coder) override;

    void SetWidth(std::int32_t width);
    void Reset();

    // In ascending order.
    const std::vector<CColumnInfo>& GetColumns() const { return m_columns; }
    bool HasNewColumns() const;
    bool ContainsColumn(std::int32_t column) const;
    // False when the column, or one within two of it, is listed already.
    bool AddColumn(std::int32_t column);
    // Lists the columns whose gain is 0 in every row.
    void FlagWholeColumns(std::span<const std::uint16_t> gainMap, std::int32_t width, std::int32_t height);
    // Adds the columns that stand out in a band of a dark frame, and finds the row at which each listed one
    // begins. The band is clipped to the image.
    void DetectColumns(std::span<const std::uint16_t> image, std::int32_t stride, const CXRect& band);

    // Whether the list has changed since it was last stored.
    bool IsChanged() const { return m_changed; }
    void ClearChanged() { m_changed = false; }

    // The tables by column with which one image is corrected: prepare them, set levels, then scale these.
    void PrepareArrays();
    bool SetColumnLevel(std::int32_t column, std::uint16_t level);
    void ScaleLevels(std::uint16_t numerator, std::uint16_t denominator);
    std::int32_t GetWidth() const { return static_cast<std::int32_t>(m_flags.size()); }
    std::span<const std::uint8_t> GetFlags() const { return m_flags; }
    std::span<const std::uint16_t> GetStartCodes() const { return m_startCodes; }
    std::span<const std::uint16_t> GetAmounts() const { return m_amounts; }
    std::span<const std::uint16_t> GetLevels() const { return m_levels; }

private:
    std::vector<CColumnInfo>::iterator FindPlace(std::int32_t column);
    void SetStartCode(CColumnInfo& entry, std::int32_t startCode);
    void LocateStart(CColumnInfo& entry, const std::uint16_t* top, std::int32_t stride, std::int32_t rows);

    std::vector<CColumnInfo> m_columns;
    std::vector<std::uint8_t> m_flags;
    std::vector<std::uint16_t> m_startCodes;
    std::vector<std::uint16_t> m_amounts;
    std::vector<std::uint16_t> m_levels;
    bool m_changed = false;
};
