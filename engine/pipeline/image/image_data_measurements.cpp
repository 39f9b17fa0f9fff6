// What the histogram, the levels and the colour pickers measure in the preview.

#include <algorithm>
#include <cmath>

#include "common/hot_loop.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/channel_tables.h"
#include "engine/pipeline/lines/sample_levels.h"
#include "engine/pipeline/statistics/picture_histograms.h"

using RGBLevels = CImageCorrection::RGBLevels;

namespace {

ChannelTables GetInversionTables(const CImageCorrection& correction) {
    return {correction.GetInversionCurve(1)->GetTable14(), correction.GetInversionCurve(2)->GetTable14(),
            correction.GetInversionCurve(3)->GetTable14()};
}

// Takes a signed level, since a moved shadow or highlight can fall below 0 or rise above the top
// before it is stored in 16 unsigned bits, where it would wrap round.
std::uint16_t ClampLevel(std::int32_t level) {
    return static_cast<std::uint16_t>(std::clamp(level, 0, kMaxLevel));
}

}  // namespace

// Source levels of negative film are turned into those of a positive; all others stay.
ChannelTables CImageData::GetLevelTables(bool raw) {
    // Only missing tables are made here; tables that exist are taken as they stand.
    if (!m_correction->GetChannelTable(1)) PrepareCorrections();
    return raw ? GetInversionTables(*m_correction) : ChannelTables(*m_correction);
}

// The crop, or the whole preview without one.
CXRect CImageData::GetPreviewCrop() const {
    if (!m_previewBuffer) return {};
    const std::int32_t width = m_previewBuffer->GetWidth();
    const std::int32_t height = m_previewBuffer->GetHeight();
    CScanner* const source = GetActiveSource();
    if (!m_description->HasCrop() || !source) return {0, 0, width, height};
    // Preview pixels for each unit in which the source and the crop are measured. A preview 1000
    // pixels wide for a source 4 units wide gives 250, so a crop that begins at 1.5 begins at
    // pixel 375.
    const float columns = width / source->GetMaxWidth();
    const float rows = height / source->GetMaxHeight();
    CXRect crop(static_cast<std::int32_t>(std::lround(m_description->GetCropLeft() * columns)),
                static_cast<std::int32_t>(std::lround(m_description->GetCropTop() * rows)),
                static_cast<std::int32_t>(std::lround(m_description->GetCropRight() * columns)),
                static_cast<std::int32_t>(std::lround(m_description->GetCropBottom() * rows)));
    // Callers index the buffer with this rectangle without further checks, so no edge may lie
    // outside the picture.
    crop.Intersect({0, 0, width, height});
    return crop;
}

// --- Histograms ---

namespace {

using Counts = CHistogram::Counts;

HOT_LOOP void FindCountPlaces(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* places) {
    // Gives each sample the index of its counter, 3 * level + channel: a green sample (channel 1)
    // of level 100 gets 301. The limit on the level keeps the index within the table of counters.
    for (std::int32_t i = 0; i < 3 * pixelCount; i += 3) {
        for (std::int32_t c = 0; c < 3; ++c) {
            places[i + c] =
                static_cast<std::uint16_t>(3 * std::min<std::uint16_t>(line[i + c], kMaxLevel) + c);
        }
    }
}

// Of the levels that a part of the preview has after the tables. The source's levels are counted, so that
// each passes the tables once and not once for each sample.
std::array<Counts, 3> CountLevels(const CImageBuffer& preview, const CXRect& part,
                                  const ChannelTables& tables) {
    // Interleaved like pixels.
    std::vector<std::uint32_t> sourceCounts(3 * kLevels14);
    std::vector<std::uint16_t> places(3 * std::size_t(part.Width()));
    for (std::int32_t y = part.m_top; y < part.m_bottom; ++y) {
        const std::size_t first = std::size_t(y) * preview.GetWidth() + part.m_left;
        // The places of a row are found before any are counted. They don't depend on each other,
        // while two samples of a row may raise the same counter and must be counted one after the
        // other.
        FindCountPlaces(preview.GetData() + 3 * first, part.Width(), places.data());
#pragma GCC unroll 8
        for (const std::uint16_t place : places) {
            ++sourceCounts[place];
        }
    }

    // A ramp with one grey pixel for each possible source level, laid out as the counters are:
    // entry 301 holds level 100 for green. After the tables, entry i tells which level the samples
    // counted in sourceCounts[i] have become.
    std::vector<std::uint16_t> levels(sourceCounts.size());
    for (std::size_t i = 0; i < levels.size(); ++i) {
        levels[i] = static_cast<std::uint16_t>(i / 3);
    }
    tables.Apply(levels.data(), kLevels14, levels.data());
    std::array<Counts, 3> counts{};
    for (std::size_t i = 0; i < levels.size(); ++i) {
        // Dropping six bits turns a 14-bit level into one of 256 steps, so 6400 to 6463 all count
        // in step 100. Levels that the tables bring together add up their counts.
        counts[i % 3][levels[i] >> 6] += sourceCounts[i];
    }
    return counts;
}

}  // namespace

CPictureHistograms CImageData::ComputeHistograms(bool raw) {
    const ChannelTables tables = GetLevelTables(raw);
    const CXRect crop = GetPreviewCrop();
    std::array<Counts, 3> counts{};
    // An area less than three pixels wide or high leaves all counts at zero. Without a preview the
    // crop is empty, so this test also keeps the missing buffer from being used.
    if (crop.Width() > 2 && crop.Height() > 2) counts = CountLevels(*m_previewBuffer, crop, tables);
    return CPictureHistograms(counts);
}

// --- Colour pickers ---

namespace {

// The part of a square around a place that lies in a picture. The place is a fraction of the picture's size.
CXRect FindSquare(float column, float row, std::int32_t radius, const CImageData::PixelSource& picture) {
    const auto toPixel = [](float fraction, std::int32_t size) {
        // A fraction of 1.0 would give the pixel after the last one: 800 in a width of 800, which
        // becomes 799.
        return std::clamp(static_cast<std::int32_t>(fraction * size), 0, size - 1);
    };
    const std::int32_t x = toPixel(column, picture.width);
    const std::int32_t y = toPixel(row, picture.height);
    // Right and bottom are exclusive, hence the + 1: a radius of 2 makes 5 by 5 pixels. In a
    // corner of the picture 3 by 3 of them remain.
    CXRect square(x - radius, y - radius, x + radius + 1, y + radius + 1);
    square.Intersect({0, 0, picture.width, picture.height});
    return square;
}

}  // namespace

RGBLevels CImageData::GetPixelValues(bool corrected, std::int32_t radius, double x, double y,
                                     const PixelSource* source) {
    PixelSource pixels{};
    if (source) {
        pixels = *source;
    } else if (m_previewBuffer) {
        pixels = {m_previewBuffer->GetData(), m_previewBuffer->GetWidth(), m_previewBuffer->GetHeight()};
    }
    if (pixels.width <= 0 || pixels.height <= 0) return {};

    auto column = static_cast<float>(x);
    auto row = static_cast<float>(y);
    // The point is mapped in a picture of size 1 by 1 and so stays a fraction, which FindSquare
    // scales to the pixels in use.
    m_description->MapPoint(column, row, 1.0f, 1.0f, true);
    const CXRect square = FindSquare(column, row, radius, pixels);
    const ChannelTables tables = GetLevelTables(!corrected);
    std::array<std::uint32_t, 3> sums{};
    for (std::int32_t pixelY = square.m_top; pixelY < square.m_bottom; ++pixelY) {
        for (std::int32_t pixelX = square.m_left; pixelX < square.m_right; ++pixelX) {
            const std::uint16_t* const pixel =
                pixels.pixels + 3 * (std::size_t(pixelY) * pixels.width + pixelX);
            RGBLevels levels{pixel[0], pixel[1], pixel[2]};
            // Pixels from a caller have 16 bits and the tables take 14, so 65535 becomes 16383.
            // Those of the preview are used as they are.
            if (source) {
                for (std::uint16_t& level : levels) {
                    level >>= 2;
                }
            }
            // Each pixel passes the tables before it is added, so the result is the mean of the
            // converted levels and not the converted mean.
            tables.Apply(levels.data(), 1, levels.data());
            for (std::size_t c = 0; c < sums.size(); ++c) {
                sums[c] += levels[c];
            }
        }
    }
    // Taken from the clipped square, so places at the edge are not darkened by pixels that don't
    // exist. The place itself lies in the picture, so with a radius of 0 or more the count is at
    // least 1. With 14-bit levels the 32-bit sums suffice up to a radius of 255.
    const std::uint32_t count = square.Width() * square.Height();
    return {static_cast<std::uint16_t>(sums[0] / count), static_cast<std::uint16_t>(sums[1] / count),
            static_cast<std::uint16_t>(sums[2] / count)};
}

// --- Levels ---

void CImageData::FindRegionExtremes(const CXRect& region, RGBLevels& darkest, RGBLevels& brightest) const {
    // The start values are the wrong way round so that the first mean replaces both. A region
    // under three pixels in either direction has no means and returns them unchanged.
    darkest.fill(kMaxLevel);
    brightest.fill(0);
    const std::size_t rowSamples = 3 * std::size_t(m_previewBuffer->GetWidth());
    std::vector<std::uint32_t> columns(3 * std::size_t(region.Width()));
    // The outermost rows and columns only serve as neighbours, so nothing outside the region is
    // read. The region itself must lie within the preview.
    for (std::int32_t y = region.m_top + 1; y < region.m_bottom - 1; ++y) {
        const std::uint16_t* const middle = m_previewBuffer->GetData() + y * rowSamples + 3 * region.m_left;
        const std::uint16_t* const above = middle - rowSamples;
        const std::uint16_t* const below = middle + rowSamples;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            columns[i] = above[i] + middle[i] + below[i];
        }
        // With the sums of three rows ready, three neighbouring columns of the same channel, 3
        // samples apart, give the mean of 3 by 3 pixels. A single pixel of 16383 on black thus
        // counts as 1820 and can't set the highlight alone. Adding to i, in place of subtracting
        // from the size, avoids an unsigned wrap when there are no columns.
        for (std::size_t i = 3; i + 3 < columns.size(); ++i) {
            const auto mean = static_cast<std::uint16_t>((columns[i - 3] + columns[i] + columns[i + 3]) / 9);
            darkest[i % 3] = std::min(darkest[i % 3], mean);
            brightest[i % 3] = std::max(brightest[i % 3], mean);
        }
    }
}

void CImageData::FindLevelsByExtremes(const CXRect& crop, RGBLevels& shadow, RGBLevels& highlight) {
    FindRegionExtremes(crop, shadow, highlight);
    const ChannelTables tables = GetLevelTables(true);
    // Only the extremes found pass the inversion tables, as one pixel each, in place of the whole
    // crop.
    tables.Apply(shadow.data(), 1, shadow.data());
    tables.Apply(highlight.data(), 1, highlight.data());
    // The darkest places of a negative are its highlights.
    if (m_correction->GetFilmType() != kFilmPositive) std::swap(shadow, highlight);
}

void CImageData::FindLevelsByHistograms(RGBLevels& shadow, RGBLevels& highlight) {
    const CPictureHistograms histograms = ComputeHistograms(true);
    for (std::int32_t c = 0; c < 3; ++c) {
        const CHistogram& histogram = histograms.GetHistogram(c + 1);
        const std::int32_t dark = histogram.GetShadowLevel(m_correction->GetAutoShadow());
        const std::int32_t bright = histogram.GetHighlightLevel(m_correction->GetAutoHighlight());
        // Leads from a step of the histogram back to 14 bits, at the lower end of the step: 200
        // becomes 12800.
        shadow[c] = static_cast<std::uint16_t>(dark << 6);
        highlight[c] = static_cast<std::uint16_t>(bright << 6);
    }
}

void CImageData::MeasureLevels(std::int32_t mode) {
    const CXRect crop = GetPreviewCrop();
    // The correction keeps its levels when there is nothing to measure. The size is tested first
    // because an empty crop may mean that there is no buffer to ask.
    if (crop.Width() < 3 || crop.Height() < 3 || !m_previewBuffer->HasPicture()) return;
    RGBLevels shadow;
    RGBLevels highlight;
    if (mode == 0) {
        FindLevelsByExtremes(crop, shadow, highlight);
    } else {
        FindLevelsByHistograms(shadow, highlight);
    }
    // Unless a cast is to be removed, the channels share one level so that their balance stays:
    // shadows of 300, 500 and 400 all become 300, and highlights all take the largest. Otherwise
    // each channel keeps its own.
    if (!m_correction->GetRemoveCastShadow()) shadow.fill(*std::min_element(shadow.begin(), shadow.end()));
    if (!m_correction->GetRemoveCastHighlight()) {
        highlight.fill(*std::max_element(highlight.begin(), highlight.end()));
    }

    // The histograms have covered all percentages but those below -1. What is left moves the levels.
    const std::int8_t shadowPercent = m_correction->GetAutoShadow();
    const std::int8_t highlightPercent = m_correction->GetAutoHighlight();
    const bool movesShadow = mode == 0 || shadowPercent < -1;
    const bool movesHighlight = mode == 0 || highlightPercent < -1;
    for (std::int32_t c = 0; c < 3; ++c) {
        // Positive percentages move both ends inwards, negative ones outwards. With a shadow of
        // 1000, a highlight of 13000 and 2 percent, the step is 240 and the ends become 1240 and
        // 12760; with -5 percent they become 400 and 13600.
        const std::int32_t distance = highlight[c] - shadow[c];
        const std::int32_t shadowStep = movesShadow ? distance * shadowPercent / 100 : 0;
        const std::int32_t highlightStep = movesHighlight ? distance * highlightPercent / 100 : 0;
        m_correction->SetShadow(c + 1, ClampLevel(shadow[c] + shadowStep));
        m_correction->SetHighlight(c + 1, ClampLevel(highlight[c] - highlightStep));
    }
}
