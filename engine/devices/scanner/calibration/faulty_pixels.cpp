/*
 * Finds faulty sensor columns in calibration passes, lists them per colour in a FaultyPixelTable
 * and repairs them in scanned lines. AnalyseFaultyPixels drives the search: it collects
 * candidates, merges them with those of the first pass, thins them out and fills the table. It
 * keeps state between calls, so their order matters. GetLogText writes the result as text that
 * ParseFaultyPixelLog can read back. Samples lie interleaved, three to a pixel, and a deviation
 * may carry a tag of 4000 or 6000 that marks a strong trend at its column.
 */
#include "engine/devices/scanner/calibration/faulty_pixels.h"

#include <algorithm>
#include <sstream>

#include "engine/pipeline/lines/sample_levels.h"

namespace {

constexpr const char* kColourNames[] = {"Red", "Green", "Blue"};
constexpr std::int32_t kTagWithinLimit = 4000;
constexpr std::int32_t kTagBeyondLimit = 6000;

std::int16_t ToInt16(std::int32_t value) {
    return static_cast<std::int16_t>(std::clamp(value, -0x7FFF, 0x7FFF));
}

std::int16_t GetMagnitude(std::int32_t deviation) {
    // The thresholds lie 1000 below the tags so that negative deviations match too: 3880 is -120
    // with a tag of 4000 and gives 120, and 6150 gives 150.
    const std::int32_t tag = deviation >= 5000 ? kTagBeyondLimit : deviation >= 3000 ? kTagWithinLimit : 0;
    return ToInt16(std::abs(deviation - tag));
}

// A dark column is twice as visible as a bright one.
std::int32_t GetWeight(std::int32_t deviation) {
    return deviation < 0 ? -2 * deviation : deviation;
}

// A faulty column makes its neighbours stand out the other way.
void DropNeighbours(std::map<std::int32_t, std::int32_t>& candidates) {
    // Keeps the heavier of two neighbours, the left one on a tie. Weights 100, 150 and 120 at
    // columns 10 to 12 leave 11; with 200, 100 and 150 both 10 and 12 stay, as the column between
    // them has gone.
    for (auto left = candidates.begin(); left != candidates.end();) {
        const auto right = std::next(left);
        if (right == candidates.end() || right->first != left->first + 1) {
            left = right;
        } else if (GetWeight(left->second) >= GetWeight(right->second)) {
            left = candidates.erase(right);
        } else {
            left = candidates.erase(left);
        }
    }
}

}  // namespace

void FixFaultyPixels(const FaultyPixelTable& table, std::span<std::uint16_t> line, std::int32_t firstColumn,
                     std::optional<std::int32_t> patternLine) {
    const std::int32_t phase = patternLine ? *patternLine / 30 % 40 : 1;
    if (phase > 3) return;
    const auto lastPixel = static_cast<std::int32_t>(line.size() / 3) - 1;
    for (std::int32_t colour = 0; colour < 3; ++colour) {
        for (const FaultyPixel& faulty : table.colours[colour].pixels) {
            const std::int32_t x = faulty.column - firstColumn;
            // The mean needs a neighbour on both sides.
            if (x <= 0 || x >= lastPixel) continue;
            // In a line from column 100, column 105 has x 5; its green sample is 16, between 13
            // and 19.
            const std::int32_t i = 3 * x + colour;
            const std::int32_t mean = (line[i - 3] + line[i + 3]) / 2;
            line[i] = static_cast<std::uint16_t>(phase == 0 ? 0 : phase == 3 ? kMaxLevel : mean);
        }
    }
}

FaultyPixelTable ParseFaultyPixelLog(const std::string& log) {
    FaultyPixelTable table;
    table.flag = 1;
    for (FaultyPixelList& list : table.colours) {
        list.smallestDeviation = kMaxLevel + 1;
    }
    // In several joined logs the last limit stands before the entries of the latest one, so older
    // entries are skipped.
    const std::size_t lastHeading = log.rfind("limit:");
    std::istringstream words(log.substr(lastHeading == std::string::npos ? 0 : lastHeading));
    for (std::string word; words >> word;) {
        const auto name = std::ranges::find_if(
            kColourNames, [&](const char* name) { return word == name + std::string(":"); });
        std::int32_t column = 0;
        std::int32_t deviation = 0;
        // Numbers that fail to parse leave the stream in error, which ends the loop with the
        // entries found so far.
        if (name == std::end(kColourNames) || !(words >> column >> deviation)) continue;
        FaultyPixelList& list = table.colours[name - kColourNames];
        if (list.pixels.size() == kMostFaultyPixels || column < 0 || column > 9999) continue;
        list.pixels.push_back({static_cast<std::uint16_t>(column), ToInt16(deviation)});
        const std::int16_t magnitude = GetMagnitude(ToInt16(deviation));
        list.largestDeviation = std::max(list.largestDeviation, magnitude);
        list.smallestDeviation = std::min(list.smallestDeviation, magnitude);
    }
    return table;
}

bool IsClearLight(std::vector<std::uint32_t> columnMeans) {
    // The weakest light of the calibration gives twice as much, and the dark level half.
    constexpr std::uint32_t darkest = 100;
    if (columnMeans.empty()) return false;
    std::ranges::sort(columnMeans);
    const auto getShare = [&](std::size_t percent) {
        return columnMeans[columnMeans.size() * percent / 100];
    };
    const std::uint32_t median = getShare(50);
    // Comparing the 5 and 95 percent marks keeps a few outlying columns from deciding: a median of
    // 1000 allows a spread of up to 99.
    return median > darkest && median < kMaxLevel && 10 * (getShare(95) - getShare(5)) < median;
}

CFaultyPixelSearch::Candidates CFaultyPixelSearch::FindCandidates(const Pass& pass,
                                                                  std::size_t colour) const {
    // Doubled to match the weights: a limit of 60 lets bright columns pass from 121 and dark ones
    // from -61.
    const auto isBeyond = [&](std::int32_t deviation) { return GetWeight(deviation) > 2 * m_limits[colour]; };
    Candidates candidates;
    for (std::size_t x = 1; x + 1 < pass.deviations.size() / 3; ++x) {
        std::int32_t deviation = pass.deviations[3 * x + colour];
        if (std::abs(pass.trends[3 * x + colour]) >= pass.trendThreshold) {
            // With a limit of 60 a deviation of -30 becomes 3970 and so is listed below, which it
            // would not be without the tag.
            deviation += isBeyond(deviation) ? kTagBeyondLimit : kTagWithinLimit;
        }
        if (isBeyond(deviation)) candidates[static_cast<std::int32_t>(x)] = deviation;
    }
    return candidates;
}

void CFaultyPixelSearch::Tabulate(const Candidates& candidates, std::size_t colour) {
    FaultyPixelList& list = m_table.colours[colour];
    list.pixels.clear();
    list.largestDeviation = 0;
    for (const auto& [column, deviation] : candidates) {
        // Candidates count from the start of the pass, the table from the start of the sensor.
        list.pixels.push_back({static_cast<std::uint16_t>(m_firstColumn + column), ToInt16(deviation)});
        list.largestDeviation = std::max(list.largestDeviation, GetMagnitude(deviation));
    }
    // A second pass leaves the first one's limit here.
    if (!m_isSecondPass) list.smallestDeviation = ToInt16(m_limits[colour]);
}

bool CFaultyPixelSearch::AnalyseFaultyPixels(const Pass& pass) {
    constexpr std::size_t mostOfColour[] = {20, 30, 40};
    constexpr std::size_t mostOfAll = 50;
    const std::int32_t highestLimit = m_isSecondPass ? 130 : 180;
    bool isAcceptable = true;
    std::size_t total = 0;
    for (std::size_t colour = 0; colour < 3; ++colour) {
        std::int32_t& limit = m_limits[colour];
        // A percentage below 100 is replaced by 300, so noise of 20 gives a limit of 60.
        limit = pass.noise[colour] * (m_percents[colour] < 100 ? 300 : m_percents[colour]) / 100;
        Candidates candidates = FindCandidates(pass, colour);
        for (const auto& [column, deviation] : m_firstPass[colour]) {
            // Looking up a column that this pass did not find inserts 0, so the first pass's value
            // replaces it.
            if (std::abs(deviation) > std::abs(candidates[column])) candidates[column] = deviation;
        }
        // Stored with neighbours still in, so that the second pass chooses between them using both
        // passes' values.
        if (!m_isSecondPass) m_firstPass[colour] = candidates;

        DropNeighbours(candidates);
        while (candidates.size() > kMostFaultyPixels) {
            // Drops the least visible columns first. `limit` refers into m_limits, so the raised
            // value also counts in the verdict below and appears in the log.
            ++limit;
            std::erase_if(candidates,
                          [&](const auto& candidate) { return GetWeight(candidate.second) <= 2 * limit; });
        }
        Tabulate(candidates, colour);
        total += candidates.size();
        isAcceptable &= candidates.size() <= mostOfColour[colour] && limit <= highestLimit;
    }
    // Set last, because the steps above and Tabulate depend on which pass this is.
    m_isSecondPass = true;
    return isAcceptable && total <= mostOfAll;
}

// Entries need the colon right after the colour name, as ParseFaultyPixelLog looks for that word;
// in the limit lines the name stands alone and is passed over.
std::string CFaultyPixelSearch::GetLogText() const {
    std::string text;
    for (std::size_t colour = 0; colour < 3; ++colour) {
        text += kColourNames[colour] + (" limit:\t" + std::to_string(m_limits[colour])) + "\n";
    }
    text += "\n";
    for (std::size_t colour = 0; colour < 3; ++colour) {
        for (const FaultyPixel& pixel : m_table.colours[colour].pixels) {
            text += kColourNames[colour] + (":\t" + std::to_string(pixel.column)) + "\t" +
                    std::to_string(pixel.deviation) + "\n";
        }
    }
    return text + "\n\n";
}
