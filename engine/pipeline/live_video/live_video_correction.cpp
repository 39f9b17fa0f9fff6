/*
 * Turns raw 8-bit sensor frames into a picture on the screen and steers the exposure by their
 * brightness. SetupLiveVideoCorrection sets geometry, margins, rotation and gains, and must run
 * before the first frame. ProcessFrame8 then has PrepareFrame remove dark levels or smear and
 * measure the frame, builds the tone table from the measured levels, and renders. Rendering
 * interpolates the missing colours of each pixel from m_prepared, applies gains and tones and
 * places the pixel according to the rotation. The tone table and the exposure outlast a frame. For
 * 16-bit frames the setup also keeps what finding bad columns needs.
 */
#include "engine/pipeline/live_video/live_video_correction.h"

#include <algorithm>
#include <cmath>

#include "engine/pipeline/statistics/median.h"

bool GetLiveVideoLevels(const CLiveVideoParams& params, double& position, double& level) {
    if (params.kind == CLiveVideoParams::kSixteenBit) {
        position = 0;
        level = 0;
        return false;
    }
    // A logarithmic scale: exposure 1 gives 0, 10 gives 0.5, and 100 or more gives 1. Below 1 the
    // position is negative, and the exposure must be above 0.
    position = std::min(std::log10(params.exposure) / 2, 1.0);
    level = params.levelValue * 0.01;
    return params.automaticExposure;
}

CLiveVideoCorrection::CLiveVideoCorrection(const CLiveVideoPixelWriter& pixelWriter)
    : m_pixelWriter(pixelWriter) {
    std::array<std::uint8_t, 64> pixel;
    // PutPixel returns the place after the pixel it wrote, so one trial pixel tells how many bytes
    // the writer's format takes. GetRowAddress steps by that number.
    m_pixelBytes = m_pixelWriter.PutPixel(pixel.data(), 0, 0, 0) - pixel.data();
}

// --- Settings ---

void SetupLiveVideoCorrection(const CLiveVideoParams& params, CLiveVideoCorrection& correction) {
    // An odd origin shifts the colour pattern by one row or column. Row origin 3 and column origin
    // 2 give phase 2.
    const std::int32_t phase = 2 * (params.rowOrigin & 1) + (params.columnOrigin & 1);
    // Has to come first, because it resets the stride, the binning and the reference row that the
    // 16-bit branch then sets.
    correction.SetGeometry(params.color, params.columns, params.rows, params.kind, params.smear, phase);
    if (params.kind == CLiveVideoParams::kSixteenBit) {
        // The calibration's columns begin with some that no picture shows.
        constexpr std::int32_t hiddenColumns = 34;
        correction.m_referenceRow = params.hasReferenceRow ? params.referenceRow : -1;
        correction.m_badColumnOrigin = params.columnOrigin + hiddenColumns;
        correction.m_stride = params.rowStride;
        correction.m_binned = params.binned;
        correction.m_whiteBalanceTarget = nullptr;
        correction.m_sampleCount = params.frameBytes / 2;
        correction.m_margins = {};
    } else {
        correction.m_margins = params.margins;
    }
    correction.m_rotation = params.rotation;
    for (std::size_t i = 0; i < 3; ++i) {
        // Fixed-point gains with 8 fractional bits: 1.0 becomes 256 and 1.5 becomes 384.
        correction.m_gains[i] = static_cast<std::int32_t>(params.gains[i] * 256);
    }
}

void CLiveVideoCorrection::SetGeometry(bool color, std::int32_t width, std::int32_t height, std::int32_t kind,
                                       std::int32_t smearDivisor, std::int32_t phase) {
    m_color = color;
    // PrepareRow divides by it, so 0 must not get through.
    m_smearDivisor = std::max(smearDivisor, 1);
    m_phase = phase;
    m_width = m_stride = width;
    m_height = height;
    m_kind = kind;
    m_binned = false;
    m_referenceRow = -1;
    // Exposure is metered in the middle third of each direction: rows 160 to 320 of 480.
    m_metering = {height / 3, width / 3, 2 * height / 3, 2 * width / 3};
    if (kind != CLiveVideoParams::kSixteenBit) BuildToneTable(0, 255);
}

void CLiveVideoCorrection::BuildToneTable(std::int32_t low, std::int32_t high) {
    constexpr std::int32_t leastRange = 15;
    constexpr double largestExponent = 3.0;
    // Too narrow a range would only amplify noise, so it is widened around its middle; this also
    // catches high below low. From 100 and 104 it becomes 102 to 117. Near white it stays shorter:
    // 250 and 255 give 252 to 255.
    if (high - low < leastRange) {
        low = std::max((low + high) / 2, 0);
        high = std::min(low + leastRange, 255);
    }
    m_tones.assign(256, 0);
    double exponent = 2.2;
    for (std::int32_t i = low + 1; i < high; ++i) {
        const double share = static_cast<double>(i - low) / (high - low);
        m_tones[i] = static_cast<std::uint8_t>(std::clamp(std::pow(share, 1 / exponent) * 255, 0.0, 255.0));
        // The exponent climbs from 2.2 to 3 within the first few levels, which tempers the steep
        // start of the curve. With the range 0 to 255, level 1 becomes 20 and level 128 becomes
        // 202.
        exponent = std::min(exponent + 0.2, largestExponent);
    }
    std::fill(m_tones.begin() + high, m_tones.end(), std::uint8_t{255});
}

bool CLiveVideoCorrection::SetExposure(double exposure) {
    const double before = GetExposure();
    m_halvings = 0;
    // An exposure above the maximum is halved as often as allowed, and the rest is limited. With a
    // maximum of 100, 300 becomes 75 with 2 halvings, but 100 if just one is allowed.
    while (exposure > m_maximumExposure && m_halvings < m_maximumHalvings) {
        exposure /= 2;
        ++m_halvings;
    }
    m_exposure = std::clamp(exposure, m_minimumExposure, m_maximumExposure);
    // A request that the limits turn into the present exposure counts as no change.
    return GetExposure() != before;
}

void CLiveVideoCorrection::SetExposureRange(double minimum, double maximum, std::int32_t maximumHalvings) {
    // The new limits apply from the next SetExposure on, whereas SetOffsetRange limits the present
    // offset at once.
    m_minimumExposure = minimum;
    m_maximumExposure = maximum;
    m_maximumHalvings = maximumHalvings;
}

void CLiveVideoCorrection::SetOffsetRange(double minimum, double maximum) {
    m_minimumOffset = minimum;
    m_maximumOffset = maximum;
    SetOffset(m_offset);
}

void CLiveVideoCorrection::SetOffset(double offset) {
    m_offset = std::clamp(offset, m_minimumOffset, m_maximumOffset);
}

void CLiveVideoCorrection::BuildBadColumnMap(std::int32_t count, const std::uint16_t* values) {
    constexpr std::uint16_t leastGood = 4096;
    m_badColumnCount = count;
    m_badColumns.assign((count + 7) / 8, 0);
    for (std::int32_t i = 0; i < count; ++i) {
        // One bit for each column, the highest bit first: column 10 is bit 0x20 of byte 1.
        if (values[i] < leastGood) m_badColumns[i / 8] |= 0x80 >> (i % 8);
    }
}

bool CLiveVideoCorrection::IsBadColumn(std::int32_t column) const {
    const std::int32_t place = column + m_badColumnOrigin;
    // Columns outside the map count as good. With an origin of 34, column 0 is looked up at place
    // 34, which is bit 0x20 of byte 4.
    return place >= 0 && place < m_badColumnCount && (m_badColumns[place / 8] & 0x80 >> (place % 8)) != 0;
}

std::uint8_t* CLiveVideoCorrection::GetRowAddress(std::ptrdiff_t& step, std::uint8_t* base, std::int32_t row,
                                                  std::int32_t stride) const {
    // Finds where a picture row begins in the destination and sets the step from one column to the
    // next. At 90 degrees row 0 becomes the rightmost column, written downwards; at 270 it becomes
    // the leftmost, written upwards. The destination then needs a line for each active column.
    const std::ptrdiff_t lineBytes = stride;
    const std::ptrdiff_t lastRow = GetActiveRows() - 1;
    const std::ptrdiff_t lastColumn = GetActiveColumns() - 1;
    switch (m_rotation) {
        case 0:
            step = m_pixelBytes;
            return base + row * lineBytes;
        case 90:
            step = lineBytes;
            return base + m_pixelBytes * (lastRow - row);
        case 180:
            step = -m_pixelBytes;
            return base + m_pixelBytes * lastColumn + lineBytes * (lastRow - row);
        case 270:
        case -90:
            step = -lineBytes;
            return base + m_pixelBytes * row + lineBytes * lastColumn;
        default:
            return base;
    }
}

// --- 8-bit frames ---

bool CLiveVideoCorrection::ProcessFrame8(std::uint8_t* destination, std::int32_t stride,
                                         const std::uint8_t* frame, bool detailView, bool automaticExposure) {
    // Demosaic8 takes a neighbour inwards from each border, which needs two rows and two columns.
    if (GetActiveRows() < 2 || GetActiveColumns() < 2) return false;
    const Levels levels = PrepareFrame(frame);
    if (automaticExposure || detailView) {
        // Sets what is shown as black. With a reference row the dark levels are already
        // subtracted, so black stays at 0. The detail view stretches from the darkest level for
        // full contrast, and otherwise half of that level keeps some of the haze.
        const std::int32_t low = m_kind == CLiveVideoParams::kReferenceRow ? 0
                                 : detailView                              ? levels.smallest
                                                                           : levels.smallest / 2;
        BuildToneTable(low, levels.windowMaximum);
    }
    RenderBayer8(destination, stride);
    // The exposure is changed after rendering and so serves later frames. True tells the caller
    // that it has a new one.
    return automaticExposure && AdjustExposure(levels.windowMaximum);
}

bool CLiveVideoCorrection::AdjustExposure(std::int32_t windowMaximum) {
    constexpr std::int32_t tooDark = 127;
    constexpr double wantedMaximum = 204;
    // At 255 the true brightness is unknown, so the exposure goes down by a fixed factor. If the
    // sensor responds linearly, 255 comes to about 178, inside the range that is left alone, which
    // avoids swinging to and fro.
    if (windowMaximum == 255) return SetExposure(GetExposure() * 0.7);
    // Scaled to bring the maximum to 204: a maximum of 102 doubles the exposure. The lower limit
    // of 1 prevents a division by zero for a black frame.
    if (windowMaximum < tooDark)
        return SetExposure(GetExposure() * wantedMaximum / std::max(windowMaximum, 1));
    return false;
}

// What the columns read without light, from the frame's last row where that got none.
void CLiveVideoCorrection::FindDarkLevels(const std::uint8_t* frame) {
    const std::int32_t columns = GetActiveColumns();
    // The zeros let PrepareRow subtract without a further check for frames that have no reference
    // row.
    m_darkLevels.assign(columns, 0);
    if (m_kind != CLiveVideoParams::kReferenceRow) return;
    const std::uint8_t* const reference = frame + std::ptrdiff_t{m_height - 1} * m_width + m_margins.left;
    for (std::int32_t j = 0; j < columns; ++j) {
        const bool isInside = j > 0 && j < columns - 1;
        // The median drops a single stray reading: 10, 200 and 12 give 12. The outermost columns
        // lack a neighbour and keep their own reading.
        m_darkLevels[j] =
            isInside ? MedianOf3(reference[j - 1], reference[j], reference[j + 1]) : reference[j];
    }
}

// Takes away what bright places have smeared down their columns, or what the sensor reads without light.
void CLiveVideoCorrection::PrepareRow(const std::uint8_t* input, std::uint8_t* output) {
    const std::int32_t columns = GetActiveColumns();
    if (m_kind != CLiveVideoParams::kSmearCorrected) {
        for (std::int32_t j = 0; j < columns; ++j) {
            output[j] = static_cast<std::uint8_t>(std::max(input[j] - m_darkLevels[j], 0));
        }
        return;
    }
    for (std::int32_t j = 0; j < columns; ++j) {
        // The smear is the sum of the corrected levels above, divided by m_smearDivisor. With a
        // sum of 20000 and a divisor of 1000, a level of 100 becomes 80 and the sum 20080. Rows
        // must therefore come from top to bottom.
        const std::int32_t smear = m_smearSums[j] / m_smearDivisor;
        output[j] = static_cast<std::uint8_t>(std::max(input[j] - smear, 0));
        m_smearSums[j] += output[j];
    }
}

CLiveVideoCorrection::Levels CLiveVideoCorrection::PrepareFrame(const std::uint8_t* frame) {
    const std::int32_t columns = GetActiveColumns();
    // Rows lie m_width apart although just the active columns are filled. Demosaic8 counts on the
    // same distance.
    m_prepared.resize(std::size_t(GetActiveRows()) * m_width);
    // The sums must start at 0 in each frame, or the smear of the last one would be taken from
    // this one.
    m_smearSums.assign(columns, 0);
    FindDarkLevels(frame);

    Levels levels;
    std::uint8_t* output = m_prepared.data();
    for (std::int32_t row = m_margins.top; row < m_height - m_margins.bottom; ++row, output += m_width) {
        PrepareRow(frame + std::ptrdiff_t{row} * m_width + m_margins.left, output);
        levels.smallest =
            std::min<std::int32_t>(levels.smallest, *std::min_element(output, output + columns));
        // The darkest level comes from the whole picture, the brightest from the metering window
        // alone. The window is in frame coordinates, as is the row.
        if (row <= m_metering.top || row > m_metering.bottom - 2) continue;
        // Output starts at the left margin, so it is subtracted. With a width of 640 and a margin
        // of 8, columns 206 to 418 are metered.
        const std::int32_t first = std::max(m_metering.left + 1 - m_margins.left, 0);
        const std::int32_t end = std::min(m_metering.right + 1 - m_margins.left, columns);
        // Margins can cut the window off entirely, and max_element would then have no element to
        // point to.
        if (first >= end) continue;
        levels.windowMaximum =
            std::max<std::int32_t>(levels.windowMaximum, *std::max_element(output + first, output + end));
    }
    return levels;
}

CLiveVideoCorrection::Site CLiveVideoCorrection::GetSite(std::int32_t row, std::int32_t column) const {
    // The phase shifts the row in its upper bit and the column in its lower one.
    const std::int32_t place = m_phase ^ (2 * (row & 1) + (column & 1));
    constexpr Site sites[4] = {Site::kFirst, Site::kGreenInFirstRow, Site::kGreenInThirdRow, Site::kThird};
    return sites[place];
}

void CLiveVideoCorrection::RenderBayer8(std::uint8_t* destination, std::int32_t stride) const {
    for (std::int32_t row = 0; row < GetActiveRows(); ++row) {
        std::ptrdiff_t step = 0;
        std::uint8_t* output = GetRowAddress(step, destination, row, stride);
        for (std::int32_t column = 0; column < GetActiveColumns(); ++column, output += step) {
            // CombineChannels limits its results to 0 to 255, which makes them valid places in the
            // tone table.
            const Pixel pixel = CombineChannels(Demosaic8(row, column));
            m_pixelWriter.PutPixel(output, m_tones[pixel.first], m_tones[pixel.green], m_tones[pixel.third]);
        }
    }
}

CLiveVideoCorrection::Pixel CLiveVideoCorrection::Demosaic8(std::int32_t row, std::int32_t column) const {
    const std::uint8_t* const here = m_prepared.data() + std::ptrdiff_t{row} * m_width + column;
    const bool isFirstRow = row == 0;
    const bool isLastRow = row == GetActiveRows() - 1;
    // At the top and bottom the missing row is replaced by the one on the other side, which has
    // the same colours, so neither pointer leaves the prepared picture.
    const std::uint8_t* const above = here + (isFirstRow ? m_width : -m_width);
    const std::uint8_t* const below = here + (isLastRow ? -m_width : m_width);
    const std::int32_t value = *here;

    std::int32_t horizontal;
    std::int32_t vertical;
    std::int32_t diagonal;
    // The greens around a coloured site, and a green site smoothed by the greens around it.
    std::int32_t cross;
    std::int32_t smoothed = value;
    // Tested before the rows, so it handles the corners too.
    if (column == 0 || column == GetActiveColumns() - 1) {
        // At the sides there is one neighbour for each.
        const std::ptrdiff_t inwards = column == 0 ? 1 : -1;
        horizontal = cross = here[inwards];
        vertical = *below;
        diagonal = below[inwards];
    } else if (isFirstRow || isLastRow) {
        horizontal = cross = (here[-1] + here[1]) >> 1;
        vertical = *below;
        diagonal = (below[-1] + below[1]) >> 1;
    } else {
        const std::int32_t diagonals = above[-1] + above[1] + below[-1] + below[1];
        horizontal = (here[-1] + here[1] + 1) >> 1;
        vertical = (*above + *below + 1) >> 1;
        diagonal = (diagonals + 2) >> 2;
        cross = (here[-1] + here[1] + *above + *below + 2) >> 2;
        // Half the weight stays with the site and an eighth goes to each diagonal green: 100 among
        // four of 120 gives 110.
        smoothed = (4 * value + diagonals + 4) >> 3;
    }
    switch (GetSite(row, column)) {
        case Site::kFirst:
            return {value, cross, diagonal};
        case Site::kThird:
            return {diagonal, cross, value};
        case Site::kGreenInFirstRow:
            // In a first-colour row the neighbours at the sides have the first colour and those
            // above and below the third. In the other rows it is the reverse.
            return {horizontal, smoothed, vertical};
        default:
            return {vertical, smoothed, horizontal};
    }
}

CLiveVideoCorrection::Pixel CLiveVideoCorrection::CombineChannels(const Pixel& pixel) const {
    const auto limit = [](std::int32_t value) { return std::clamp(value, 0, 255); };
    if (!m_color) {
        const std::int32_t gray = limit((4 * pixel.green + 3 * pixel.first + pixel.third) >> 3);
        return {gray, gray, gray};
    }
    // Green is limited only on return, because the differences below need its full value.
    const std::int32_t green = (pixel.green * m_gains[1]) >> 8;
    // The shift by 7 instead of 8 doubles the colour, so the result is the colour plus its
    // distance from green. At gains of 256, first 100 and green 80 give 120, while equal levels
    // stay neutral.
    return {limit(((pixel.first * m_gains[0]) >> 7) - green), limit(green),
            limit(((pixel.third * m_gains[2]) >> 7) - green)};
}
