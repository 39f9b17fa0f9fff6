/*
 * Builds the grid that Map interpolates, either as an identity in unit steps or from an archive
 * table that is checked before its values are used.
 */
#include "engine/colour/raw_correction/chroma_map.h"

#include "engine/foundation/archives/key_coder.h"

ChromaMap::ChromaMap() {
    m_points.reserve(std::size_t(m_columns) * m_rows);
    for (std::int32_t row = 0; row < m_rows; ++row) {
        for (std::int32_t column = 0; column < m_columns; ++column) {
            m_points.push_back({double(m_nCbMin + column), double(m_nCrMin + row)});
        }
    }
}

// The table has four values for each point: Cb, Cr, new Cb, new Cr.
std::optional<ChromaMap> ChromaMap::Read(CKeyCoder& archive) {
    constexpr char tableKey[] = "LUTTable";
    std::int32_t count = 0;
    archive.ReadDoubleArray(tableKey, nullptr, count);
    std::vector<double> table(count);
    archive.ReadDoubleArray(tableKey, table.data(), count);

    ChromaMap map;
    map.m_columns = archive.ReadLong("Cb");
    map.m_rows = archive.ReadLong("Cr");
    // The product of two 32-bit sizes needs 64 bits. The check below also ensures at least one
    // point, so table[0] and table[1] exist.
    const std::int64_t pointCount = std::int64_t{map.m_columns} * map.m_rows;
    if (map.m_columns <= 0 || map.m_rows <= 0 || pointCount > count / 4) return std::nullopt;
    constexpr double largestChroma = 1e6;
    // A value that is not a number fails this test too, and the bound lets the casts below fit 32
    // bits.
    if (!std::ranges::all_of(table, [](double value) { return std::fabs(value) < largestChroma; }))
        return std::nullopt;

    // Only the first point gives the origin. The others must follow row by row, one unit apart, as
    // their own Cb and Cr are ignored.
    map.m_nCbMin = static_cast<std::int32_t>(table[0]);
    map.m_nCrMin = static_cast<std::int32_t>(table[1]);
    map.m_points.resize(pointCount);
    for (std::size_t i = 0; i < map.m_points.size(); ++i)
        map.m_points[i] = {table[4 * i + 2], table[4 * i + 3]};
    return map;
}
