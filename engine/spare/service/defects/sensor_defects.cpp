/*
 * Keeps the defect bitmap, the marked pixels per column and the kind of each bad column. Pixels
 * are marked through MarkDefect, whether they come from a test, a loaded map or a whole row or
 * column, and that keeps the counts equal to the bits. Kinds are separate: marking pixels one by
 * one sets none, and clearing the pixels alone leaves them.
 */
#include "engine/spare/service/defects/sensor_defects.h"

#include "engine/camera/protocol/byte_order.h"
#include "engine/rawprocessing/defect_map.h"
#include "engine/spare/service/calibration_log.h"

CSensorDefects::CSensorDefects(int width, int height, CCalibrationLog& log)
    : m_log(log), m_map(width, height), m_columnCounts(width), m_columnStates(width) {}

int CSensorDefects::CountInColumn(int column, int first, int end) const {
    int count = 0;
    for (int y = first; y < end; ++y)
        count += IsDefect(column, y);
    return count;
}

// The other kinds are bad over their whole height. These two need 12 marked pixels from row 0 down
// to the given row, or to row 20 if that is lower down: row 5 looks at rows 0 to 20.
bool CSensorDefects::IsBadColumn(int column, int row) const {
    const ColumnDefect state = GetColumnState(column);
    if (state != ColumnDefect::kOther && state != ColumnDefect::kExtra) return state != ColumnDefect::kNone;
    return CountInColumn(column, 0, std::max(row, 20) + 1) >= 12;
}

int CSensorDefects::MarkDefect(int x, int y, bool logIt) {
    if (logIt) m_log.LogNumbers(std::array{x, y}, true);
    if (!m_map.Set(x, y)) return 0;
    // Set has refused positions outside the map by now, so the index is valid.
    ++m_columnCounts[x];
    return 1;
}

// The column must lie inside the sensor, since its state is written without a check. A listed
// column keeps its state and gives 0.
int CSensorDefects::MarkBadColumn(int fromRow, int column, ColumnDefect kind) {
    const bool isListed = IsColumnListed(column, false);
    m_log.LogLine(StringPrintf("Bad Column %d %d%s", column, fromRow, isListed ? " Ignored" : ""));
    if (isListed) return 0;
    // Earlier tests took this column for good, and may have marked pixels in and beside it because of it.
    const bool isNew = !HasColumnState(column) && column > 0 && column < m_map.GetWidth() - 1;
    int marked = 0;
    for (int y = fromRow; y < m_map.GetHeight(); ++y) {
        // Looks one row ahead in the column itself, because this loop has marked the rows above.
        if (isNew && !m_summary.m_bRetryNeeded &&
            (IsDefect(column, y + 1) || IsDefect(column - 1, y) || IsDefect(column + 1, y))) {
            m_log.LogLine(StringPrintf("Retry needed at column %d (%d)", column, static_cast<int>(kind)));
            m_summary.m_bRetryNeeded = true;
        }
        marked += MarkDefect(column, y);
    }
    m_columnStates[column] = kind;
    return marked;
}

int CSensorDefects::MarkBadRow(int row) {
    m_log.LogLine(StringPrintf("Bad Row %d", row));
    int marked = 0;
    for (int x = 0; x < m_map.GetWidth(); ++x)
        marked += MarkDefect(x, row);
    return marked;
}

void CSensorDefects::MarkZeroPixels(const SensorPlane& image, int limit) {
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) {
            if (image.At(x, y) < limit) MarkDefect(x, y);
        }
    }
}

void CSensorDefects::ClearPixels() {
    m_map.Clear();
    std::ranges::fill(m_columnCounts, 0);
}

void CSensorDefects::ClearDefects() {
    ClearPixels();
    std::ranges::fill(m_columnStates, ColumnDefect::kNone);
}

void CSensorDefects::ImportProcessorDefects(const CDefectMap& map) {
    ClearDefects();
    const int rows = static_cast<int>(map.GetWords().size()) / map.GetWordsPerRow();
    // Whole words can reach past the sensor's width; MarkDefect drops those pixels.
    for (int y = 0; y < rows; ++y)
        map.ForEachInRow(y, 0, 16 * map.GetWordsPerRow(), [&](int x) { MarkDefect(x, y); });
}

bool CSensorDefects::LoadMap(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < m_map.GetBytes().size()) return false;
    ClearPixels();
    const int wordsPerRow = m_map.GetWordsPerRow();
    // Marks bit by bit instead of copying words, so that the column counts are rebuilt. The
    // highest bit is leftmost: 0x40000000 in the second word of a row marks x = 33.
    for (int word = 0; word < wordsPerRow * m_map.GetHeight(); ++word) {
        std::uint32_t bits = ReadLittleEndian(bytes, 4 * word, 4);
        for (int x = word % wordsPerRow * 32; bits != 0; ++x, bits <<= 1) {
            if (bits >> 31) MarkDefect(x, word / wordsPerRow);
        }
    }
    return true;
}

void CSensorDefects::SetPositiveColumns(std::string_view text) {
    m_positiveColumns.clear();
    int number = 0;
    // The added line end closes a number at the end of the text. Column 0 cannot be listed, and
    // the cap keeps long digit runs from overflowing.
    for (const char character : std::string(text) + '\n') {
        const bool isDigit = character >= '0' && character <= '9';
        if (!isDigit && number > 0) m_positiveColumns.insert(number);
        number = isDigit ? std::min(number * 10 + character - '0', 1000000) : 0;
    }
}

bool CSensorDefects::IsColumnListed(int column, bool withOffsetEntries) const {
    return m_positiveColumns.contains(column) ||
           (withOffsetEntries && m_positiveColumns.contains(column + 10000));
}
