/*
 * Draws corrected lines into a 32-bit view and settles how images are sharpened. PutViewLine lets
 * FindRun work out the start and the step of the row in the view, reduces the samples to 8 bits,
 * and in gray and line art modes turns them to gray first. CreateSharpenFilter fills a job from
 * the settings where the caller gives nothing, and leaves the building to MakeSharpenFilter.
 */
#include "engine/pipeline/lines/line_settings.h"

#include <algorithm>
#include <cstring>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"

namespace {

// A row of view pixels that may run in any direction.
struct PixelRun {
    std::uint8_t* position;
    std::ptrdiff_t step;

    void Put(std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
        const std::uint32_t pixel = red << 16 | green << 8 | blue;
        // The pixel is 0x00RRGGBB, which lies in little-endian memory as blue, green, red, zero.
        std::memcpy(position, &pixel, sizeof pixel);
        position += step;
    }
};

// Where the pixels of an image row lie in the mirrored and turned view.
PixelRun FindRun(const CImageDescription& description, const ViewBits& view, std::int32_t column,
                 std::int32_t row) {
    const auto locate = [&](std::int32_t x) {
        std::int32_t y = row;
        description.MapPoint(x, y, view.height - 1, view.width - 1, false);
        return std::ptrdiff_t(y) * view.rowBytes + std::ptrdiff_t(x) * 4;
    };
    // The step is the distance between two mapped neighbours: 4 bytes in an upright view, -4 in a
    // mirrored one, a whole row in one turned by a quarter. The second point may lie outside the
    // view, as only its distance counts.
    const std::ptrdiff_t first = locate(column);
    return {view.bits + first, locate(column + 1) - first};
}

std::int32_t To8Bits(std::uint16_t level) {
    // 16383 becomes 255 and 8192 becomes 128. The mask keeps a larger sample out of the
    // neighbouring colour, but wraps it: 16384 gives 0.
    return level >> 6 & 0xFF;
}

}  // namespace

void CLineSettings::PutViewLine(const std::uint16_t* line, const ViewBits& view, std::int32_t firstColumn,
                                std::int32_t row, std::int32_t pixelCount) const {
    if (!view.bits || row < 0 || row >= view.height || firstColumn < 0) return;
    // A first column beyond the view makes the count negative, and then the loops draw nothing.
    pixelCount = std::min(pixelCount, view.width - firstColumn);
    PixelRun run = FindRun(*GetDescription(), view, firstColumn, row);

    const OutputMode mode = GetCorrection()->GetMode();
    if (mode != kModeGray && mode != kModeGray16 && mode != kModeLineArt) {
        for (const std::uint16_t* pixel = line; pixelCount > 0; --pixelCount, pixel += 3) {
            run.Put(To8Bits(pixel[0]), To8Bits(pixel[1]), To8Bits(pixel[2]));
        }
        return;
    }

    constexpr std::int32_t chunkPixels = 1024;
    std::uint16_t gray[chunkPixels];
    // Here -1 means no threshold. A level equal to the threshold turns black: with 128, level 128
    // gives 0 and 129 gives 255.
    const std::int32_t threshold = mode == kModeLineArt ? GetCorrection()->GetThreshold() : -1;
    while (pixelCount > 0) {
        const std::int32_t count = std::min(pixelCount, chunkPixels);
        GetColorManager()->RGBToGray(line, gray, count);
        for (std::int32_t i = 0; i < count; ++i) {
            std::int32_t level = To8Bits(gray[i]);
            if (threshold >= 0) level = level > threshold ? 255 : 0;
            run.Put(level, level, level);
        }
        line += 3 * count;
        pixelCount -= count;
    }
}

bool CLineSettings::GetAutoSharpening(float strength, AutoSharpening& sharpening) const {
    if (!SharpensByResolution()) return false;
    const bool negative = GetCorrection()->GetFilmType() == kFilmColorNegative;
    const std::uint16_t chosenAmount =
        GetDebugValue(negative ? DebugValue::kNegativeSharpening : DebugValue::kPositiveSharpening);
    // The radius grows by 0.5 for each 1000 of resolution: 1 at 1000, 1.5 at 2000. Its lower limit
    // holds before the strength is applied, so a strength below 1 can still bring sigma under 0.4.
    const double radius = 1 + (GetDescription()->GetEffectiveResolution() - 1000) * 0.0005;
    sharpening.sigma = static_cast<float>(std::max(radius, 0.4) * strength);
    sharpening.amount = chosenAmount != 0 ? chosenAmount : negative ? 120 : 200;
    return true;
}

std::unique_ptr<CSharpenAndBlur> CLineSettings::CreateSharpenFilter(std::int32_t width, float noiseLevel,
                                                                    float strength,
                                                                    const CImageCorrection* correction,
                                                                    CColorServices* colorManager) const {
    return MakeSharpenFilter({.settings = *this,
                              .correction = correction ? *correction : *GetCorrection(),
                              .colorManager = colorManager ? colorManager : GetColorManager(),
                              .width = width,
                              .noiseLevel = noiseLevel,
                              .strength = strength});
}
