/*
 * Applies dark frames, gains and neighbour corrections to a light frame in place.
 * CorrectDarkAndFlat treats each pixel alone, CorrectType3Rows chains three steps that use
 * neighbouring pixels, and CorrectRows builds its dark signal from a model with running column
 * sums. All of them scale through ApplyGain, which turns negative signals into 0. Since the image
 * is overwritten, no correction may run twice on the same rows.
 */
#include "engine/spare/service/measuring/frame_correction.h"

#include <vector>

#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/spare/service/defects/defect_filling.h"

namespace {

std::uint16_t ApplyGain(int signal, std::uint16_t gain, std::uint16_t highest) {
    return static_cast<std::uint16_t>(
        std::min<std::int64_t>(std::int64_t{std::max(signal, 0)} * gain >> 15, highest));
}

void ReturnSmear(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat,
                 double smearPerRow) {
    // Goes from the top down, as row y must give back its share from row y + 1 before that row's
    // own signal is read. With 0.000001 per row, a signal of 10000 in row 2000 regains about 20
    // counts.
    for (int y = 0; y < image.height; ++y) {
        // Below 1/65535 not even a full-scale signal would move one count. The last row has no row
        // beneath it to take from.
        const double smear = smearPerRow * y >= 1 / 65535.0 && y + 1 < image.height ? smearPerRow * y : 0;
        for (int x = 0; x < image.width; ++x) {
            const int signal = image.At(x, y) - dark.At(x, y);
            const auto moved = static_cast<int>(smear * signal);
            if (moved != 0) image.At(x, y + 1) = ClampToSample(image.At(x, y + 1) - moved);
            image.At(x, y) = ApplyGain(signal + moved, flat.At(x, y), UINT16_MAX);
        }
    }
}

// A five-tap filter whose weights add up to 1.
void RemoveCrosstalk(const SensorPlane& image, const SensorRect& area,
                     const std::array<float, 9>& diffusion) {
    // Which of the record's values a phase takes from its sides, and from above and below.
    constexpr int horizontal[] = {2, 0, 6, 4};
    constexpr int vertical[] = {5, 7, 1, 3};
    const float common = diffusion[8];
    // The filter needs uncorrected neighbours, but the image is overwritten row by row. The two
    // buffers keep the original of this row and the one above; the row below is still untouched.
    // The area must therefore leave a border of one pixel.
    std::vector<std::uint16_t> above(image.Row(area.top - 1), image.Row(area.top));
    std::vector<std::uint16_t> own(image.width);
    for (int y = area.top; y < area.bottom; ++y, above.swap(own)) {
        std::copy_n(image.Row(y), image.width, own.begin());
        for (int x = area.left; x < area.right; ++x) {
            const float across = diffusion[horizontal[SiteAt(y, x)]];
            const float down = diffusion[vertical[SiteAt(y, x)]];
            const int centre = own[x];
            image.At(x, y) = ClampToSample(
                double{centre + down * (2 * centre - above[x] - image.At(x, y + 1)) +
                       (across - common) * (centre - own[x - 1]) + across * (centre - own[x + 1])});
        }
    }
}

}  // namespace

void CorrectDarkAndFlat(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat) {
    for (std::size_t i = 0; i < image.All().size(); ++i) {
        std::uint16_t& sample = image.samples[i];
        // Leaves 65535 to saturated samples alone, by capping the others at 65534.
        if (sample != UINT16_MAX)
            sample = ApplyGain(sample - dark.samples[i], flat.samples[i], UINT16_MAX - 1);
    }
}

void CorrectType3Rows(const SensorPlane& image, const SensorPlane& dark, const SensorPlane& flat,
                      const SensorRect& active, const CSensorDefects& defects,
                      const CY58_ColorCalibration& record) {
    ReturnSmear(image, dark, flat, record.GetK()[1]);
    // Comes before the crosstalk filter, which would otherwise spread the wrong values of defects
    // into their neighbours.
    FillDefectsFromNearest(image, defects);
    RemoveCrosstalk(image, active.Inset(1, 1), record.GetD());
}

void CorrectRows(const SensorPlane& image, const SensorRect& region, const DarkModel& model,
                 const SensorPlane& gains, std::span<std::uint32_t> columnSums) {
    const auto scale = [](std::int64_t value, DarkModel::Factor factor) {
        return value * factor.value >> factor.shift;
    };
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            const std::uint16_t dark = model.dark.At(x, y);
            // The sum includes the pixel's own row. Rows must be passed in order, each once, or
            // the sums no longer match the position.
            columnSums[x] += dark;
            // With an offset of 12, a dark value of 40 at 3/2 and a column sum of 6400 shifted by
            // 4 and then scaled by 1/8, the correction is 12 + 60 + 50 = 122.
            const std::int64_t correction = model.profile[x % model.profile.size()] +
                                            scale(dark, model.ownFactor) +
                                            scale(columnSums[x] >> model.sumShift, model.sumFactor);
            image.At(x, y) = ApplyGain(ClampToSample(image.At(x, y) - correction),
                                       gains ? gains.At(x, y) : kUnityGain, UINT16_MAX);
        }
    }
}
