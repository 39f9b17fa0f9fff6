/*
 * Turns a readout of the whole sensor into the corrected image, inside the one buffer it is given.
 * CorrectBackRawImage checks that the calibration data and the buffer fit; then CReadoutPass
 * measures the black rows and goes down the image once. A row is scaled with its offsets and
 * gains, its defects are repaired, spikes are cut back, noise near the dark signal is smoothed and
 * crosstalk is filtered out. The packed image grows from the start of the buffer while the readout
 * is still read further on. Saturated pixels are marked during scaling, and the later filters pass
 * the mark on.
 */
#include "engine/calibration/edition/readout_correction.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/hot_loop.h"
#include "engine/calibration/edition/pixel_correction.h"
#include "engine/pipeline/statistics/median_smoothed_mean.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

// Between the stages, values are signed and half as large as at the end; this one marks saturation.
constexpr std::int32_t kFull = 32767;
// Kept for saturated pixels; the others end at 65534 or below.
constexpr std::int32_t kSaturatedOutput = 65535;
// Also the number of extra turns in Run, as a row is copied out eight turns after it was scaled.
constexpr std::int32_t kRingRows = 8;

// What the black rows of this readout tell.
struct BlackRows {
    // Columns 3959 to 3982 against columns 3991 to 4011, averaged over the black rows.
    double darkSignal = 0;
    // Of their noise to that of the stored ones.
    double noiseRatio = 0;
    // Starts as the mean of the black rows and then follows the image rows in Scale.
    double level = 0;
};

struct Taps {
    double up, left, centre, right, down;
};

// Made for halved samples: a black level of 100 in the readout is 50 here, and the offset scale is
// halved likewise.
struct PixelScales {
    double offsetScale;
    double gainFactor;
    std::int32_t blackLevel;
};

HOT_LOOP void ScaleRow(std::span<std::int16_t> target, const std::uint16_t* raw, const std::int16_t* offsets,
                       const std::uint16_t* gains, const PixelScales scales) {
    for (std::size_t x = 0; x < target.size(); ++x) {
        // A raw value of 2001 with offset 10, an offset scale of 0.5 and black level 50 gives 1000
        // - 5 - 50 = 945.
        const std::int32_t value =
            raw[x] / 2 - static_cast<std::int32_t>(offsets[x] * scales.offsetScale) - scales.blackLevel;
        // A gain of 16384 means 1, so with a gain factor of 2 the 945 becomes 1890. The product
        // can outgrow 32 bits.
        const std::int64_t scaled =
            std::int64_t{static_cast<std::int32_t>(gains[x] * scales.gainFactor)} * value >> 14;
        // Stops at 32766, which leaves kFull to raw values of 65532 and up.
        const auto clamped = static_cast<std::int32_t>(
            std::min<std::int64_t>(std::max<std::int64_t>(scaled, -32768), kFull - 1));
        target[x] = static_cast<std::int16_t>(std::max(clamped, raw[x] >= 65532 ? kFull : -32768));
    }
}

// From the pixel's row alone, for a pixel of a bad column.
double EstimateFromRow(const std::int16_t* x) {
    // Neighbours two columns away have the pixel's colour, those one and three away the other
    // colour of the row.
    double value = (x[-2] + x[2]) / 2;
    const double left = x[-1] + x[-3];
    // When both sides are bright enough to divide by, the estimate follows the other colour. With
    // 300 at -3, -2, 2 and 3 and 100 at -1 and 1, both sums are 400 and the result is 0.5 * 1.5 *
    // 200 = 150, where the plain mean gives 300.
    const double right = x[1] + x[3];
    if (left > 128 && right > 128)
        value = std::trunc(std::clamp(0.5 * (x[-2] / left + x[2] / right) * (x[-1] + x[1]), 0.0, 65535.0));
    const auto [low, high] = std::minmax<double>({1.0 * x[-2], 1.0 * x[2]});
    // Only a clear edge goes on, with a step of more than 128 and a ratio above 1.5.
    if (high - low <= 128 || low < 0 || high <= 1.5 * low) return value;

    // An edge takes its shape from the cubic through the other colour.
    const double cube = 0.0208 * (x[3] - x[-3]) + 0.0625 * (x[-1] - x[1]);
    // Cube, square, slope and centre are the coefficients of the curve through -3, -1, 1 and 3;
    // before and after are its values at -2 and 2.
    const double square = 0.0625 * (x[-3] + x[3]) - 0.0625 * (x[-1] + x[1]);
    const double slope = 0.0208 * (x[-3] - x[3]) + 0.5625 * (x[1] - x[-1]);
    const double centre = 0.5625 * x[-1] + 0.5624 * x[1] - 0.0625 * (x[-3] + x[3]);
    const double before = centre + 4 * square - 8 * cube - 2 * slope;
    const double after = centre + 4 * square + 8 * cube + 2 * slope;
    if (std::abs(before - after) <= 128) return value;
    // The pixel is placed between its own colour's neighbours as the curve's centre lies between
    // its ends. With 100, 130 and 200 on the curve and neighbours of 1000 and 3000, this is 1600.
    double edge = x[-2] + (x[2] - x[-2]) * (centre - before) / (after - before);
    // Fades the edge in between ratios of 1.5 and 2.5; at 2 both estimates count half. A low of 0
    // doesn't get to the division, since high is then not below 2.5 * low.
    if (high < 2.5 * low) edge = (2.5 - high / low) * value + (high / low - 1.5) * edge;
    return std::clamp(edge, low, high);
}

// Reads two rows up and two down, so only inner rows may be passed.
void SuppressSpikes(std::int16_t* row, std::int32_t width) {
    for (std::int16_t* p = row + 2; p < row + width - 2; ++p) {
        const std::int32_t low = std::min(std::min(p[-2], p[2]), std::min(p[-2 * width], p[2 * width]));
        const std::int32_t high = std::max(std::max(p[-2], p[2]), std::max(p[-2 * width], p[2 * width]));
        // Neighbours from 100 to 120 give a margin of 10, so the pixel may lie between 90 and 130,
        // and 500 becomes 130. A saturated pixel is left alone.
        const std::int32_t margin = (high - low) / 2;
        const std::int32_t limited =
            std::min({std::max<std::int32_t>(*p, low - margin), high + margin, kFull - 1});
        *p = static_cast<std::int16_t>(*p == kFull ? kFull : limited);
    }
}

// Blends a pixel with its neighbours, the more the closer it is to the dark signal.
HOT_LOOP void SmoothRow(std::int32_t* __restrict target, const std::int16_t* row, std::int32_t width,
                        std::int32_t y, double level, double darkTerm) {
    for (std::int32_t x = 2; x < width - 2; ++x) {
        const std::int16_t* p = row + x;
        const std::int32_t mean = std::max((p[-2] + p[2] + p[-2 * width] + p[2 * width]) / 4, 0);
        const std::int32_t diagonals = p[-width - 1] + p[-width + 1] + p[width - 1] + p[width + 1];
        // In a Bayer pattern green has its own colour on the diagonals, red and blue don't, so the
        // diagonals count for green alone.
        const std::int32_t isGreen = (x ^ y) & 1;
        const double around = 0.5 * (isGreen * diagonals + (8 - 4 * isGreen) * mean);
        // The pixel's own share, from 0.2 to 1. With level 4 and darkTerm 10, a mean of 0 gives
        // 0.15 and so 0.2, one of 100 gives 0.15 + 0.5 = 0.65, and from 170 on the pixel stays as
        // it is.
        const double own =
            std::min(std::max((level - 1) / (5 * level) + mean / (5 * level * darkTerm), 0.2), 1.0);
        const auto smooth = static_cast<std::int32_t>((1 - own) * around * 0.2 + own * *p);
        target[x] = std::max(smooth, *p == kFull ? kFull : -32768);
    }
}

// An odd column takes its left neighbour as it is after smoothing.
HOT_LOOP void RemoveCrosstalk(std::uint16_t* __restrict target, const std::int32_t* centres,
                              const std::int16_t* row, std::int32_t width, const Taps even, const Taps odd) {
    const auto filter = [&](std::int32_t x, const Taps& taps, std::int32_t left) {
        // Up, down and right come from the row data before smoothing; only the centre is smoothed
        // for even and odd columns alike.
        const double sum = centres[x] * taps.centre + row[x - width] * taps.up + row[x + width] * taps.down +
                           row[x + 1] * taps.right + left * taps.left;
        // The sum is limited before the cast, as converting a double beyond the range of int32 is
        // undefined.
        const std::int32_t value =
            std::min(static_cast<std::int32_t>(std::min(std::max(sum, 0.0), 1e9)), kSaturatedOutput - 1);
        target[x] = static_cast<std::uint16_t>(std::max(value, row[x] == kFull ? kSaturatedOutput : 0));
    };
    for (std::int32_t x = 2; x < width - 2; x += 2) {
        filter(x, even, row[x - 1]);
        filter(x + 1, odd, centres[x]);
    }
}

// Doubles the halved value: 1000 with a gain of 1.5 becomes 3000.
std::uint16_t ToOutput(std::int32_t value, double gain) {
    if (value == kFull) return kSaturatedOutput;
    return static_cast<std::uint16_t>(std::clamp(2 * gain * value, 0.0, kSaturatedOutput - 1.0));
}

// One pass down the image. Each stage follows the one before by two rows, and a ring holds finished rows
// until the stages no longer read their place.
class CReadoutPass {
public:
    // The black rows must be measured here, while the readout is untouched, as Scale may write
    // image rows over them. Data and options are held by reference and must outlive the pass.
    CReadoutPass(const CBackPixelCorrection& data, std::span<std::uint16_t> samples,
                 const ReadoutCorrection& options)
        : m_data(data),
          m_header(data.GetHeader()),
          m_samples(samples),
          m_options(options),
          m_width(m_header.width),
          m_height(m_header.height),
          m_black(MeasureBlackRows()),
          m_line(m_width),
          m_centres(m_width),
          m_unityGains(m_width, 16384),
          m_ring(kRingRows * m_width) {}

    void Run() {
        const auto exists = [&](std::int32_t y) { return y >= 0 && y < m_height; };
        // At y = 10, row 10 is scaled, row 8 repaired, row 6 cleared of spikes, row 4 filtered and
        // row 2 copied out. The filters read up to two rows below their own, which the stage
        // before has just finished. The copy has to come last, as the filter for row 4 still reads
        // row 2 in its unfiltered state.
        for (std::int32_t y = 0; y < m_height + kRingRows; ++y) {
            if (exists(y)) Scale(y);
            if (exists(y - 2) && m_options.repairsDefects) RepairDefects(y - 2);
            if (IsInnerRow(y - 4)) SuppressSpikes(GetRow(y - 4), m_width);
            if (exists(y - 6)) FilterIntoRing(y - 6);
            if (exists(y - 8))
                std::copy_n(GetRingRow(y - 8), m_width, &m_samples[std::size_t(y - 8) * m_width]);
        }
    }

private:
    std::span<const std::uint16_t> GetReadoutRow(std::int32_t row) const {
        return m_samples.subspan(std::size_t(row) * kEditionReadoutWidth, kEditionReadoutWidth);
    }
    // The packed image shares the buffer with the readout, but its rows are m_width long. The
    // language allows access to uint16 values as int16.
    std::int16_t* GetRow(std::int32_t y) const {
        return reinterpret_cast<std::int16_t*>(&m_samples[std::size_t(y) * m_width]);
    }
    std::uint16_t* GetRingRow(std::int32_t y) { return &m_ring[y % kRingRows * m_width]; }
    bool IsInnerRow(std::int32_t y) const { return y >= 2 && y + 2 < m_height; }

    BlackRows MeasureBlackRows() const {
        BlackRows black;
        Moments now;
        Moments stored;
        for (std::int32_t i = 0; i < m_header.blackRows; ++i) {
            const auto readout = GetReadoutRow(m_header.firstBlackRow + i);
            const auto row = readout.subspan(m_header.GetFirstColumn());
            black.darkSignal +=
                MedianSmoothedMean(readout, 3959, 3983) - MedianSmoothedMean(readout, 3991, 4012);
            black.level += MedianSmoothedMean(row, std::max(m_width - 1024, 0), m_width);
            // The same image columns are taken from the readout and the stored rows, so that their
            // noise can be compared.
            for (std::int32_t x = 1024; x < std::min(m_width, 2048); ++x) {
                now.Add(row[x]);
                stored.Add(m_data.GetBlackRow(i)[x]);
            }
        }
        // Without black rows all three results are 0, so the offsets have no effect and SmoothRow
        // is not used.
        const std::int32_t rows = std::max<std::int32_t>(m_header.blackRows, 1);
        return {black.darkSignal / rows, stored.Deviation() > 0 ? now.Deviation() / stored.Deviation() : 0,
                black.level / rows};
    }

    void Scale(std::int32_t y) {
        const auto readout = GetReadoutRow(m_header.GetFirstRow() + y);
        // The level is carried from row to row, so Scale must run once for each row, from the top
        // down.
        m_black.level = StepTowards(m_black.level, MedianSmoothedMean(readout, 3965, 3983));
        const PixelScales scales{
            .offsetScale = m_options.usesOffsets ? std::min(m_black.noiseRatio / 2, 16384.0) : 0,
            .gainFactor = m_options.gainFactor,
            .blackLevel = m_options.usesRowBlackLevel ? static_cast<std::int32_t>(m_black.level / 2) : 0};
        // Goes through m_line, since the packed row and the readout row can overlap. Readout rows
        // still to come are not overwritten, as m_width is no more than the readout's width.
        ScaleRow(m_line, &readout[m_header.GetFirstColumn()], m_data.GetOffsetRow(y).data(),
                 m_options.usesGains ? m_data.GetGainRow(y).data() : m_unityGains.data(), scales);
        std::ranges::copy(m_line, GetRow(y));
    }

    void RepairDefects(std::int32_t y) {
        for (const PixelDefect& defect : m_data.GetDefects(y)) {
            const std::int32_t x = defect.column;
            // Skipped defects keep their value, and so does a pixel of a bad column with fewer
            // than three pixels on a side.
            if (defect.flags & defect.kUncorrected || x >= m_width) continue;
            if (!(defect.flags & defect.kInBadColumn)) {
                AverageNeighbours(x, y, defect.flags);
            } else if (x >= 3 && x + 3 < m_width) {
                GetRow(y)[x] =
                    static_cast<std::int16_t>(std::min<double>(EstimateFromRow(GetRow(y) + x), kFull));
            }
        }
    }

    void AverageNeighbours(std::int32_t x, std::int32_t y, std::uint16_t flags) {
        std::int32_t sum = 0;
        std::int32_t count = 0;
        for (std::size_t bit = 0; bit < PixelDefect::kNeighbours.size(); ++bit) {
            const std::int32_t column = x + PixelDefect::kNeighbours[bit][0];
            const std::int32_t row = y + PixelDefect::kNeighbours[bit][1];
            // Flags of 5 select entries 0 and 2 of kNeighbours; values of 100 and 103 there give
            // 101. The bounds are checked here too, as the flags come from the calibration data.
            if (!(flags >> bit & 1) || column < 0 || column >= m_width || row < 0 || row >= m_height)
                continue;
            sum += GetRow(row)[column];
            ++count;
        }
        if (count > 0) GetRow(y)[x] = static_cast<std::int16_t>(sum / count);
    }

    Taps GetTaps(std::int32_t y, std::int32_t column) const {
        const RowKernel& kernel = m_data.GetKernels(y)[column];
        // The 1 in the exponent undoes the halving: with a shift of 14, a tap of 16384 and a white
        // balance of 1.5 give 3.
        const double scale =
            std::ldexp(m_options.whiteBalance[ChannelAt(y, column)], 1 - m_header.kernelShift);
        return {kernel.up * scale, kernel.left * scale, kernel.centre * scale, kernel.right * scale,
                kernel.down * scale};
    }

    void FilterIntoRing(std::int32_t y) {
        const std::int16_t* row = GetRow(y);
        std::uint16_t* target = GetRingRow(y);
        // The first two and last two rows lack neighbours for the filters and get only the white
        // balance.
        if (!IsInnerRow(y)) {
            for (std::int32_t x = 0; x < m_width; ++x)
                target[x] = ToOutput(row[x], m_options.whiteBalance[ChannelAt(y, x)]);
            return;
        }
        const double factor = m_options.gainFactor;
        // Halved like the samples. SmoothRow divides by it, so it must be above 0.
        if (const double darkTerm = m_black.darkSignal * factor / 2; darkTerm > 0) {
            SmoothRow(m_centres.data(), row, m_width, y,
                      factor < 1.5 ? 4
                      : factor < 3 ? 3
                      : factor < 6 ? 2
                                   : 1,
                      darkTerm);
        } else {
            // RemoveCrosstalk reads m_centres whether or not there was any smoothing.
            std::copy_n(row, m_width, m_centres.begin());
        }
        RemoveCrosstalk(target, m_centres.data(), row, m_width, GetTaps(y, 0), GetTaps(y, 1));
        for (const std::int32_t x : {0, 1, m_width - 2, m_width - 1})
            target[x] = ToOutput(row[x], 1);
    }

    const CBackPixelCorrection& m_data;
    const PixelCorrectionHeader& m_header;
    std::span<std::uint16_t> m_samples;
    const ReadoutCorrection& m_options;
    std::int32_t m_width;
    std::int32_t m_height;
    // MeasureBlackRows uses the members above, so this one has to be declared after them.
    BlackRows m_black;
    std::vector<std::int16_t> m_line;
    std::vector<std::int32_t> m_centres;
    std::vector<std::uint16_t> m_unityGains;
    // Filtered rows can't go straight into the samples, as the next two rows still read the
    // unfiltered ones.
    std::vector<std::uint16_t> m_ring;
};

}  // namespace

bool CorrectBackRawImage(const CBackPixelCorrection& data, std::span<std::uint16_t> samples,
                         const ReadoutCorrection& options) {
    const PixelCorrectionHeader& header = data.GetHeader();
    // The number of rows the buffer must hold. An image of 2592 rows from row 44 on and 16 black
    // rows from row 6 on need max(2636, 22) = 2636.
    const std::size_t rows =
        std::max(header.GetFirstRow() + header.height, header.firstBlackRow + header.blackRows);
    if (!data.IsLoaded() || header.GetFirstRow() < 0 || header.GetFirstColumn() < 0 ||
        header.GetFirstColumn() + header.width > kEditionReadoutWidth ||
        samples.size() < rows * kEditionReadoutWidth) {
        return false;
    }
    // Comes after the checks, so the samples are unchanged when the result is false.
    if (options.swapsInput) ByteSwapInt16Array(samples);
    CReadoutPass(data, samples, options).Run();
    // Only the packed image counts now; what lies behind it is left over from the readout.
    if (options.swapsOutput) ByteSwapInt16Array(samples.first(header.GetPixelCount()));
    return true;
}
