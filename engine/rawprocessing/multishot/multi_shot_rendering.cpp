// Rendering an assembled series.
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

#include "common/hot_loop.h"
#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/rawprocessing/multishot/multi_shot_filters.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/multishot/position_kernels.h"
#include "engine/rawprocessing/preference_switches.h"

namespace {

// Turns the assembled target into a white-balanced picture that is still in the sensor's colours.
// PrepareRendering keeps the gains and the colour correction for later, so it comes before Render,
// which clips the rectangle, copies it to the output and works there in place. The full rendering
// converts bands of rows to luminance and two colour differences, sharpens the luminance and
// converts back. The light rendering applies the white balance and then leaves the work to one of
// two filters. For 16 shots the full one can first measure position errors over the whole target,
// which has to happen before a band is overwritten.
constexpr std::int32_t kRenderSteps = 1000;
// The share of kRenderSteps that measuring positions takes; the bands then report the other 700.
// Without measuring they report all 1000.
constexpr std::int32_t kMeasuringSteps = 300;

// The weights of a 5 x 5 Gaussian at (0, 0), (1, 0), (1, 1), (2, 0), (2, 1) and (2, 2).
using Gaussian = std::array<float, 6>;

// The exponent has no factor of 2, so sigma is the distance at which a weight falls to 1/e of the
// centre. For a sigma of 1 the centre gets about 0.318 and its direct neighbours 0.117.
Gaussian BuildGaussian(double sigma) {
    constexpr double squaredDistances[] = {0, 1, 2, 4, 5, 8};
    // How many of the 25 pixels share each weight. Dividing by the sum weighted with these makes
    // the whole kernel add up to 1, so a flat area keeps its value when blurred.
    constexpr double counts[] = {1, 4, 4, 4, 8, 4};
    const auto weightOf = [&](std::size_t i) { return std::exp(-squaredDistances[i] / (sigma * sigma)); };
    Gaussian weights;
    double sum = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) {
        sum += counts[i] * weightOf(i);
    }
    for (std::size_t i = 0; i < weights.size(); ++i) {
        weights[i] = static_cast<float>(weightOf(i) / sum);
    }
    return weights;
}

// From the sensor's RGB to the luminance and the red and blue differences of the corrected colours.
CColorMatrix MakeLumaChromaMatrix(const CColorMatrix& correction) {
    // Applying the transposed correction to the weights gives the luminance of the corrected
    // colours directly from sensor RGB, without correcting the pixel first.
    const CColorVector luminance = correction.Transpose().Apply({0.299, 0.578, 0.114});
    CColorMatrix matrix;
    matrix.SetRow(0, luminance);
    // Green needs no row of its own: the inverse matrix recovers it from the luminance and the two
    // differences.
    matrix.SetRow(1, correction.GetRow(0).Subtract(luminance));
    matrix.SetRow(2, correction.GetRow(2).Subtract(luminance));
    return matrix;
}

// What the bands share. It is filled before they start and they just read it, so no locking is
// needed.
struct FullRendering {
    FloatMatrix forward;
    FloatMatrix back;
    Gaussian gaussian;
    float amount = 0;
    std::optional<ByPosition<PositionKernel>> kernels;
    // Of the rendered rectangle in the whole image.
    std::int32_t left = 0;
    // The position kernels repeat over the whole image, so a band needs this origin to find the
    // right phase in a partial rectangle.
    std::int32_t top = 0;
};

// A row as three planes of floats.
struct FloatLine {
    explicit FloatLine(std::int32_t width)
        : luminance(width), redDifference(width), blueDifference(width), glare(width) {}

    std::vector<float> luminance;
    std::vector<float> redDifference;
    std::vector<float> blueDifference;
    // What each pixel takes from the sharpening amount of those around it, which would get dark halos.
    std::vector<float> glare;
};

HOT_LOOP void ConvertLine(const float* __restrict rgb, FloatMatrix m, std::int32_t width,
                          float* __restrict luminance, float* __restrict redDifference,
                          float* __restrict blueDifference, float* __restrict glare) {
    for (std::int32_t x = 0; x < width; ++x) {
        const float r = rgb[3 * x], g = rgb[3 * x + 1], b = rgb[3 * x + 2];
        const float y = m[0] * r + m[1] * g + m[2] * b;
        luminance[x] = y;
        redDifference[x] = m[3] * r + m[4] * g + m[5] * b;
        blueDifference[x] = m[6] * r + m[7] * g + m[8] * b;
        // Gives 0.5 above 50000 and 1 above 60000. SharpenLine subtracts the sum over 5 x 5 pixels
        // from its amount, so with an amount of 4, four pixels above 60000 or eight between the
        // limits switch the sharpening off around them.
        glare[x] = 0.5F * static_cast<float>((y > 50000) + (y > 60000));
    }
}

HOT_LOOP void ConvertLineBack(const float* luminance, const float* redDifference, const float* blueDifference,
                              FloatMatrix m, std::int32_t width, std::uint16_t* __restrict output) {
    for (std::int32_t x = 0; x < width; ++x) {
        const float y = luminance[x], red = redDifference[x], blue = blueDifference[x];
        output[3 * x] = ClampToSample(m[0] * y + m[1] * red + m[2] * blue);
        output[3 * x + 1] = ClampToSample(m[3] * y + m[4] * red + m[5] * blue);
        output[3 * x + 2] = ClampToSample(m[6] * y + m[7] * red + m[8] * blue);
    }
}

using FiveLines = std::array<const float*, 5>;

// Expects five consecutive rows, the middle one being the row to sharpen. Two pixels at either end
// are not written, so the caller must have filled them.
HOT_LOOP void SharpenLine(FiveLines lines, FiveLines glare, Gaussian weights, float amount,
                          std::int32_t width, float* __restrict sharpened) {
    for (std::int32_t x = 2; x < width - 2; ++x) {
        // Sums the four pixels that quarter turns make of one offset. For (2, 1) that misses the
        // mirrored four, which is why ring(1, 2) is added for the same weight.
        const auto ring = [&](std::int32_t right, std::int32_t down) {
            return lines[2 + down][x + right] + lines[2 + right][x - down] + lines[2 - down][x - right] +
                   lines[2 - right][x + down];
        };
        const auto glareInRow = [&](std::size_t y) {
            return glare[y][x - 2] + glare[y][x - 1] + glare[y][x] + glare[y][x + 1] + glare[y][x + 2];
        };
        // Half the pixel and an eighth of each direct neighbour. This is the base of the result,
        // so the luminance is slightly smoothed even when the amount is 0.
        const float smoothed = (4 * lines[2][x] + ring(1, 0)) / 8;
        const float blurred = weights[0] * lines[2][x] + weights[1] * ring(1, 0) + weights[2] * ring(1, 1) +
                              weights[3] * ring(2, 0) + weights[4] * (ring(2, 1) + ring(1, 2)) +
                              weights[5] * ring(2, 2);
        const float strength =
            amount - glareInRow(0) - glareInRow(1) - glareInRow(2) - glareInRow(3) - glareInRow(4);
        // Half of the strength plus its absolute value is the strength or 0, whichever is greater,
        // without a branch. With 25 pixels above 60000, 4 - 25 = -21 becomes 0 instead of turning
        // the sharpening into a blur. At full strength 4, a smoothed 1010 over a blurred 1000
        // gives 1010 + 4 * 10 = 1050.
        sharpened[x] = smoothed + (strength + std::abs(strength)) / 2 * (smoothed - blurred);
    }
}

// Renders one band in place through a ring of five converted lines.
class CBandRenderer {
public:
    CBandRenderer(const FullRendering& rendering, const ImageBand& band)
        : m_rendering(rendering),
          m_band(band),
          m_width(band.image.width),
          m_ring(5, FloatLine(m_width)),
          m_rgb(std::size_t{3} * m_width),
          m_sharpened(m_width) {}

    // Writing lags two rows behind reading, because a row needs the two below it. For a band from
    // 100 to 200, rows 98 to 201 are read and 100 to 199 written. The lag also permits working in
    // place: when row y - 2 is overwritten, the next read starts at row y. Below the image nothing
    // is read, but the loop goes on so that the last two rows are written.
    void Render() {
        for (std::int32_t y = std::max(m_band.first - 2, 0); y < m_band.end + 2; ++y) {
            if (y < m_band.image.height) ReadLine(y);
            if (y - 2 >= m_band.first) WriteLine(y - 2);
        }
    }

private:
    void ReadLine(std::int32_t y) {
        std::copy_n(m_band.Row(y), m_rgb.size(), m_rgb.begin());
        // The kernel needs a row above and below, so the first and last rows of the image stay
        // uncorrected.
        if (m_rendering.kernels && y > 0 && y < m_band.image.height - 1) CorrectPositions(y);
        // Five consecutive rows have different remainders, so a new line replaces the one five
        // rows up, which is no longer needed.
        FloatLine& line = m_ring[y % 5];
        ConvertLine(m_rgb.data(), m_rendering.forward, m_width, line.luminance.data(),
                    line.redDifference.data(), line.blueDifference.data(), line.glare.data());
    }

    // Blue was measured half a period away from red in both directions, and the two greens in one each.
    void CorrectPositions(std::int32_t y) {
        constexpr std::int32_t half = kPositionPeriod / 2;
        const std::uint16_t* above = m_band.Row(y - 1);
        const std::uint16_t* own = m_band.Row(y);
        const std::uint16_t* below = m_band.Row(y + 1);
        // Pixels one period apart share their kernels, so these are prepared once for a phase and
        // used for every pixel of it in the row. The first and last columns lack a neighbour and
        // keep their values.
        for (std::int32_t firstX = 1; firstX <= kPositionPeriod; ++firstX) {
            const auto kernelAt = [&](std::int32_t right, std::int32_t down) {
                return (*m_rendering.kernels)[(m_rendering.top + y + down) % kPositionPeriod]
                                             [(m_rendering.left + firstX + right) % kPositionPeriod];
            };
            const PositionKernel a = kernelAt(0, half);
            const PositionKernel b = kernelAt(half, 0);
            // Each green pixel has samples from both green positions, so it gets the mean of their
            // kernels.
            const PositionKernel green{(a.up + b.up) / 2, (a.left + b.left) / 2, (a.centre + b.centre) / 2,
                                       (a.right + b.right) / 2, (a.down + b.down) / 2};
            const PositionKernel kernels[] = {kernelAt(0, 0), green, kernelAt(half, half)};
            for (std::int32_t x = firstX; x < m_width - 1; x += kPositionPeriod) {
                for (std::int32_t channel = 0, i = 3 * x; channel < 3; ++channel, ++i) {
                    const PositionKernel& k = kernels[channel];
                    // Reads the neighbours from the band and not from m_rgb, whose pixels may be
                    // corrected already. A step of 3 leads to the same channel of the next pixel.
                    m_rgb[i] = k.up * above[i] + k.left * own[i - 3] + k.centre * own[i] +
                               k.right * own[i + 3] + k.down * below[i];
                }
            }
        }
    }

    void WriteLine(std::int32_t y) {
        const FloatLine& line = m_ring[y % 5];
        // The edge columns, and the rows that skip SharpenLine, keep this plain luminance.
        m_sharpened = line.luminance;
        if (y >= 3 && y < m_band.image.height - 2) {
            FiveLines luminance;
            FiveLines glare;
            for (std::int32_t i = 0; i < 5; ++i) {
                // Puts the ring back in order from top to bottom: for y = 8 the slots are 1, 2, 3,
                // 4 and 0.
                luminance[i] = m_ring[(y - 2 + i) % 5].luminance.data();
                glare[i] = m_ring[(y - 2 + i) % 5].glare.data();
            }
            SharpenLine(luminance, glare, m_rendering.gaussian, m_rendering.amount, m_width,
                        m_sharpened.data());
        }
        // The colour differences go back unfiltered, so sharpening acts on brightness and adds no
        // colour fringes of its own.
        ConvertLineBack(m_sharpened.data(), line.redDifference.data(), line.blueDifference.data(),
                        m_rendering.back, m_width, m_band.image.Row(y));
    }

    // Both are references, so the rendering and the band must outlive the renderer. RenderFully
    // uses it as a temporary within one call.
    const FullRendering& m_rendering;
    const ImageBand& m_band;
    std::int32_t m_width;
    std::vector<FloatLine> m_ring;
    std::vector<float> m_rgb;
    std::vector<float> m_sharpened;
};

}  // namespace

// May be called again before another rendering. The correction is kept as a pointer and must live
// until Render has used it.
bool CMultiShotImage::PrepareRendering(const ChannelGains* gains,
                                       const CRawColorCorrection* colorCorrection) {
    if (gains) m_Gains = *gains;
    m_pColorCorrection = colorCorrection;
    // Dropped first, so that a converter from an earlier call is not used once the matrix is
    // switched off.
    m_pLabConversion.reset();
    if (IsSwitchedOn(&CCameraPreferences::m_bUseXYZMatrix)) {
        m_pLabConversion = std::make_unique<CLabConverter>();
        if (colorCorrection)
            m_pLabConversion->SetProductMatrix(colorCorrection->GetMatrix(),
                                               gCameraPreferences->m_afXYZMatrix);
    }
    return !m_target.IsEmpty();
}

// Without PrepareRendering the gains are 1 and there is neither a colour correction nor a Lab
// converter.
bool CMultiShotImage::Render(bool full, std::span<std::uint16_t> output, CTaskQueues* progress) {
    CXRect area = m_RenderRect;
    // The default rectangle is larger than a usual target and is cut down to it here. If nothing
    // remains, nothing is written and the result is true.
    area.Intersect(CXRect(0, 0, m_target.width, m_target.height));
    if (area.IsEmpty()) return true;
    const RgbImage image = RgbImage::Packed(output.data(), area.Width(), area.Height());
    if (output.size() < image.SampleCount())
        throw std::invalid_argument("The output is too small for the series.");
    const RgbImage source = m_target.Part(area.m_left, area.m_top, image.width, image.height);
    // The same first sample means that the output is the target; the copy is skipped and the
    // rendering overwrites the assembled series.
    if (source.origin != image.origin) CopyPixels(source, image);
    return full ? RenderFully(area, image, progress) : RenderLightly(image, progress);
}

// Takes the area besides the image because the position kernels depend on where the rectangle lies
// in the target.
bool CMultiShotImage::RenderFully(const CXRect& area, const RgbImage& image, CTaskQueues* progress) const {
    const bool sixteenShots = m_Kind == MultiShotKind::kSixteenShots;
    CColorMatrix matrix =
        MakeLumaChromaMatrix(m_pColorCorrection ? m_pColorCorrection->GetMatrix() : CColorMatrix());
    bool invertible = false;
    // Called for the flag alone; the inverse itself is taken below, from whichever matrix is kept.
    matrix.InverseChecked(invertible);
    // A correction that makes a grey picture has no way back.
    if (!invertible) matrix = MakeLumaChromaMatrix(CColorMatrix());

    // The gains go into the forward matrix but not into the one back, so the white balance stays
    // in the result. With a red gain of 2 and no position kernels, a flat red of 1000 comes back
    // as 2000 unless it is clamped.
    FullRendering rendering{matrix.ScaleColumns(m_Gains).ToFloats(),
                            matrix.Inverse().ToFloats(),
                            BuildGaussian(sixteenShots ? 1.5 : 1.0),
                            IsSwitchedOn(&CCameraPreferences::m_bSharpenMultiShot) ? 4.0F : 0.0F,
                            std::nullopt,
                            area.m_left,
                            area.m_top};
    ProgressStage stage{progress, 0, kRenderSteps};
    if (sixteenShots && IsSwitchedOn(&CCameraPreferences::m_bSixteenShotPositionCorrection)) {
        const CXRect whole(0, 0, m_target.width, m_target.height);
        // Measures the whole target even for a small rectangle, so that a part is corrected like
        // the full picture. An empty result means that the measuring was cancelled.
        const auto statistics = MeasurePositions(m_target, whole, {progress, 0, kMeasuringSteps});
        if (!statistics) return false;
        rendering.kernels = BuildPositionKernels(*statistics, whole);
        stage = {progress, kMeasuringSteps, kRenderSteps - kMeasuringSteps};
    }
    // Three extra rows around a band: two for the 5 x 5 kernel, and one more because the outermost
    // of those takes a neighbour for its position correction.
    return ForEachBand(image, 3, stage,
                       [&](const ImageBand& band) { CBandRenderer(rendering, band).Render(); });
}

bool CMultiShotImage::RenderLightly(const RgbImage& image, CTaskQueues* progress) const {
    // Must come first, since the filters work on balanced colours. It gets no share of the
    // progress steps, but it can still be cancelled.
    if (!ApplyWhiteBalance(image, m_Gains, {progress, 0, 0})) return false;
    const ProgressStage stage{progress, 0, kRenderSteps};
    const bool sixteenShots = m_Kind == MultiShotKind::kSixteenShots;
    const bool sharpen = IsSwitchedOn(&CCameraPreferences::m_bSharpenMultiShot);
    // This filter replaces the chroma smoothing altogether, so neither m_strongSharpening nor the
    // settings below apply to it.
    if (sixteenShots && ShallSmoothMicroSteps()) {
        return SmoothMicroStep(image, m_pLabConversion.get(), sharpen, stage);
    }

    ChromaSmoothing settings;
    // Null unless PrepareRendering found the XYZ matrix switched on; SmoothChroma then leaves the
    // chroma alone.
    settings.converter = m_pLabConversion.get();
    if (IsSwitchedOn(&CCameraPreferences::m_bMultiShotOption)) {
        settings.greyBelow = 32;
        settings.fullColorFrom = 128;
    }
    if (sharpen) {
        // The strong option matters for 16 shots alone; 4 shots get the gentle sharpening whatever
        // it says.
        settings.sharpening = !sixteenShots        ? SeriesSharpening::kGentle
                              : m_strongSharpening ? SeriesSharpening::kCross
                                                   : SeriesSharpening::kUnsharpMask;
    }
    // The same switch as for the position kernels in RenderFully; here the filter does its own
    // measuring in a first pass.
    settings.twoPasses = sixteenShots && IsSwitchedOn(&CCameraPreferences::m_bSixteenShotPositionCorrection);
    return SmoothChroma(image, settings, stage);
}
