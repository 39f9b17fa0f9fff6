// Frames that are no pictures: position frames and dark frames.
#include <cmath>
#include <exception>
#include <numeric>

#include "common/hot_loop.h"
#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/moments.h"

namespace {

// Of the medians of three along a row.
HOT_LOOP Moments MeasureRow(const std::uint16_t* row, std::int32_t width) {
    // A single hot pixel vanishes in the medians and cannot inflate the noise by which it is
    // judged: 10, 500, 12 gives 12. The width must be at least 3.
    std::uint64_t sum = 0;
    std::uint64_t squares = 0;
    for (std::int32_t x = 1; x < width - 1; ++x) {
        const std::uint32_t median = MedianOf3(row[x - 1], row[x], row[x + 1]);
        sum += median;
        // Fits into 32 bits, as 65535 squared is just below 2^32.
        squares += median * median;
    }
    return {width - 2, static_cast<std::int64_t>(sum), static_cast<std::int64_t>(squares)};
}

// The same, had the offset been added to every value.
Moments Shift(const Moments& moments, std::int64_t offset) {
    // Spares a second pass over the pixels. For 3 and 5, the sum is 8 and the squares 34; an
    // offset of -4 turns them into 0 and 2, as for -1 and 1.
    return {moments.count, moments.sum + moments.count * offset,
            moments.sumOfSquares + 2 * offset * moments.sum + moments.count * offset * offset};
}

// The level of a row is taken from itself and up to 31 rows below it. The window shrinks towards
// the end, until the last row stands alone.
std::vector<std::int32_t> GetRowLevels(std::span<const Moments> rows, std::int32_t width) {
    constexpr std::size_t windowRows = 32;
    std::vector<std::int32_t> levels(rows.size());
    for (std::size_t y = 0; y < rows.size(); ++y) {
        const auto window = rows.subspan(y, std::min(windowRows, rows.size() - y));
        std::int64_t sum = 0;
        for (const Moments& row : window)
            sum += row.sum;
        levels[y] = static_cast<std::int32_t>(sum / std::ssize(window) / width);
    }
    return levels;
}

// The bounds low and high belong to the noise, and a value equal to hotAbove is not yet hot. As an
// int, hotAbove may exceed 65535, and then no pixel is hot.
struct NoiseBand {
    std::int32_t low;
    std::int32_t high;
    std::int32_t hotAbove;
    std::uint16_t flatLevel;
};

HOT_LOOP void JudgeRow(std::uint16_t* __restrict row, std::uint16_t* __restrict gains, std::int32_t width,
                       const NoiseBand band) {
    for (std::int32_t x = 0; x < width; ++x) {
        const std::uint16_t value = row[x];
        // The mask is all ones or 0, so a good pixel keeps its gain, a hot one gets 0, and a
        // defect marked earlier stays one.
        gains[x] &= static_cast<std::uint16_t>(-(value <= band.hotAbove));
        const auto isNoise = static_cast<std::uint16_t>(-((value >= band.low) & (value <= band.high)));
        // Only values within the noise are flattened. Those outside it, hot or not, keep their
        // value.
        row[x] = (band.flatLevel & isNoise) | (value & ~isNoise);
    }
}

}  // namespace

bool CY58RawCorrector::PlaceMiddleBand(std::span<const std::uint16_t> values) {
    const CXRect& area = m_record.crop;
    const std::int32_t rows = area.Height() / 3;
    // An active area of 4080 rows from row 6 gives 1360 rows, starting at row 1366.
    const std::int32_t first = area.m_top + (area.Height() - rows) / 2;
    if (m_record.rawBuffer.size() < std::size_t(rows) * kImageWidth) return false;
    m_state.lines.Add(values, [&](std::span<const std::uint16_t> line, std::int32_t index) {
        // Dropped lines are negative already and remain so after the subtraction.
        const std::int32_t y = GetImageRow(index) - first;
        if (y < 0 || y >= rows) return;
        PlaceRow(line, &m_record.rawBuffer[std::size_t(y) * kImageWidth]);
        // Counts rows of the band here, not of the image, so Reset must come before the same image
        // goes through ProcessChunk.
        m_state.rowsReceived = y + 1;
    });
    return rows > 0 && m_state.rowsReceived == rows;
}

// Compares the middle third of the columns, in all rows of the band but the last two. The crop
// comes from the configured image, and both buffers must be laid out as by PlaceMiddleBand.
bool CY58RawCorrector::CompareMiddleBand(std::span<const std::uint16_t> earlier,
                                         std::span<const std::uint16_t> later) const {
    const CXRect& area = m_record.crop;
    const std::int32_t rows = area.Height() / 3 - 2;
    const std::int32_t columns = area.Width() / 3;
    if (rows <= 0 || std::min(earlier.size(), later.size()) < std::size_t(rows) * kImageWidth) return false;
    const auto forEachPair = [&](auto take) {
        for (std::int32_t y = 0; y < rows; ++y) {
            const std::size_t start = std::size_t(y) * kImageWidth + area.m_left + columns;
            for (std::size_t i = start; i < start + columns; ++i)
                take(earlier[i], later[i]);
        }
    };
    double earlierSum = 0;
    double laterSum = 0;
    forEachPair([&](double a, double b) {
        earlierSum += a;
        laterSum += b;
    });
    // Avoids a division by 0: a black later frame matches only a black earlier one.
    if (laterSum == 0) return earlierSum == 0;
    // Evens out the brightness. If the earlier frame is twice as bright, the later one is doubled
    // before the two are compared.
    const double gain = earlierSum / laterSum;
    double squares = 0;
    forEachPair([&](double a, double b) {
        // Relative to the earlier value, so dark and bright parts count alike. Where that value is
        // 0, the pixel counts as equal.
        const double deviation = a > 0 ? (a - b * gain) / a : 0;
        squares += deviation * deviation;
    });
    // The root mean square of the deviations must stay below 2 %.
    return std::sqrt(squares / rows / columns) < 0.02;
}

void CY58RawCorrector::DetectHotPixels(std::span<std::uint16_t> darkFrame, std::span<std::uint16_t> gainMap,
                                       std::int32_t width) {
    if (width < 3) return;
    // Only rows that are whole in both buffers are looked at.
    std::vector<Moments> rows(std::min(darkFrame.size(), gainMap.size()) / width);
    if (rows.empty()) return;
    for (std::size_t y = 0; y < rows.size(); ++y)
        rows[y] = MeasureRow(&darkFrame[y * width], width);
    const std::vector<std::int32_t> levels = GetRowLevels(rows, width);

    // Every row is judged by its distance from its own level.
    Moments noise;
    // All rows are measured before the first is changed, so flattening cannot influence the noise
    // or the levels of other rows.
    for (std::size_t y = 0; y < rows.size(); ++y)
        noise.Add(Shift(rows[y], -levels[y]));
    const double mean = noise.Mean();
    const double sigma = noise.Deviation();
    const bool flattensToZero = GetCameraPreferences().m_bBlackCalibrationCheck;
    for (std::size_t y = 0; y < rows.size(); ++y) {
        // Adding the mean distance returns what the levels lost by truncation. With a level of
        // 1000, a mean of 0.5 and a sigma of 4, values from 997 to 1004 are flattened, 1020 stays
        // as it is, and 1041 is a defect.
        const double centre = levels[y] + mean;
        JudgeRow(&darkFrame[y * width], &gainMap[y * width], width,
                 {.low = static_cast<std::int32_t>(std::ceil(centre - sigma)),
                  .high = static_cast<std::int32_t>(centre + sigma),
                  .hotAbove = static_cast<std::int32_t>(centre + 10 * sigma),
                  .flatLevel = static_cast<std::uint16_t>(flattensToZero ? 0 : levels[y])});
    }
}

// An exception ends in the log and does not reach the caller.
void CY58RawCorrector::SaveDarkTable(const CFileSpec& file) const try {
    const std::span<const std::uint16_t> table = m_blackShot.empty() ? m_darkTable : m_blackShot;
    if (!gStreamFactory || table.empty()) return;
    const std::unique_ptr<CNewFile> target = gStreamFactory->MakeNewFile(file);
    // Centres the dark table's signed offsets, which are stored in 16 unsigned bits: 0 becomes
    // 0x7FFF, and 0xFFFF, which stands for -1, wraps to 0x7FFE.
    const std::uint16_t offset = m_blackShot.empty() ? 0x7FFF : 0;
    std::vector<std::uint16_t> row(kImageWidth);
    for (std::size_t start = 0; start + kImageWidth <= table.size(); start += kImageWidth) {
        std::ranges::transform(table.subspan(start, kImageWidth), row.begin(),
                               [offset](std::uint16_t value) { return value + offset; });
        target->GetStream().WriteInt16Array(row.data(), kImageWidth);
    }
    // Reached only when every whole row has been written without an exception.
    target->Commit();
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "%s was not written: %s", file.GetName().c_str(), error.what());
}
