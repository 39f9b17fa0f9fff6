/*
 * Replaces each red, green and blue sample by its entry in that channel's table. Apply first scans
 * the line and then picks a LookUp with or without a limit, so that no index goes beyond
 * kMaxLevel.
 */
#include "engine/pipeline/lines/channel_tables.h"

#include <algorithm>

#include "common/hot_loop.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// ORing never clears a bit, so the result is at least as large as the largest sample: 8192 and
// 4096 give 12288. A result within the limit therefore vouches for the whole line.
HOT_LOOP std::uint16_t CombineBits(const std::uint16_t* samples, std::int32_t count) {
    std::uint16_t bits = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        bits |= samples[i];
    }
    return bits;
}

}  // namespace

ChannelTables::ChannelTables(const CImageCorrection& correction)
    : m_red(correction.GetChannelTable(1)),
      m_green(correction.GetChannelTable(2)),
      m_blue(correction.GetChannelTable(3)) {}

void ChannelTables::Apply(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* output) const {
    // The red table stands for all three, so they must be set together or not at all.
    if (!m_red) {
        if (output != line) std::copy_n(line, 3 * pixelCount, output);
        return;
    }
    // Looking at a whole line at once is quicker than limiting each sample, which hardly any line needs.
    if (CombineBits(line, 3 * pixelCount) <= kMaxLevel) {
        LookUp(line, pixelCount, output, [](std::uint16_t level) { return level; });
    } else {
        LookUp(line, pixelCount, output,
               [](std::uint16_t level) { return std::min<std::int32_t>(level, kMaxLevel); });
    }
}

template <class Limit>
void ChannelTables::LookUp(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* output,
                           Limit limit) const {
    const std::uint16_t* const red = m_red;
    const std::uint16_t* const green = m_green;
    const std::uint16_t* const blue = m_blue;
    for (std::int32_t i = 0; i < 3 * pixelCount; i += 3) {
        output[i] = red[limit(line[i])];
        output[i + 1] = green[limit(line[i + 1])];
        output[i + 2] = blue[limit(line[i + 2])];
    }
}
