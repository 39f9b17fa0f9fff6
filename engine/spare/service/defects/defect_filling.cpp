/*
 * Replaces each pixel of the defect map by the mean of good pixels around it. The public functions
 * differ in the neighbourhoods they hand to Fill, which tries them in order until one has enough
 * good pixels. Defects never contribute to a mean, so the order of filling doesn't affect the
 * result. MarkDefectsInImage makes defects visible as zeros instead.
 */
#include "engine/spare/service/defects/defect_filling.h"

#include "engine/rawprocessing/moments.h"
#include "engine/spare/service/defects/sensor_defects.h"

namespace {

struct Neighbourhood {
    int step = 1;
    int reach = 1;
    bool axesOnly = false;
    // Fewer good pixels pass the work on to the next neighbourhood.
    int needed = 1;
};

Moments GatherGood(const SensorPlane& image, const CSensorDefects& defects, int x, int y,
                   const Neighbourhood& around) {
    Moments good;
    for (int row = y - around.reach; row <= y + around.reach; row += around.step) {
        for (int column = x - around.reach; column <= x + around.reach; column += around.step) {
            if (around.axesOnly && row != y && column != x) continue;
            if (image.Bounds().Contains(column, row) && !defects.IsDefect(column, row))
                good.Add(image.At(column, row));
        }
    }
    return good;
}

void Fill(const SensorPlane& image, const CSensorDefects& defects,
          std::initializer_list<Neighbourhood> choices) {
    // Only the first choice's step sets the border that is left unfilled. Wider choices may reach
    // past the image, where GatherGood skips the positions. The list must not be empty.
    const SensorRect inner = image.Bounds().Inset(choices.begin()->step, choices.begin()->step);
    defects.GetMap().ForEach([&](int x, int y) {
        if (!inner.Contains(x, y)) return;
        for (const Neighbourhood& around : choices) {
            const Moments good = GatherGood(image, defects, x, y, around);
            // With at least 1 needed, the division can't be by zero. If no choice suffices, the
            // pixel keeps its value.
            if (good.count < around.needed) continue;
            image.At(x, y) = static_cast<std::uint16_t>(good.sum / good.count);
            return;
        }
    });
}

}  // namespace

void FillDefects(const SensorPlane& image, const CSensorDefects& defects) {
    Fill(image, defects, {{1, 1}});
}

void FillDefectsSameColor(const SensorPlane& image, const CSensorDefects& defects) {
    Fill(image, defects, {{2, 2}});
}

void FillDefectsFromNearest(const SensorPlane& image, const CSensorDefects& defects) {
    // First the four pixels two away along the axes, if two are good, then the eight around at
    // that distance, then up to 48 within six.
    Fill(image, defects, {{2, 2, true, 2}, {2, 2}, {2, 6}});
}

void MarkDefectsInImage(const SensorPlane& image, const CSensorDefects& defects) {
    for (int y = 0; y < image.height; ++y) {
        // Good pixels are raised to at least 1, so that 0 marks defects alone in the columns
        // covered; the first and last column stay untouched.
        for (int x = 1; x < image.width - 1; ++x)
            image.At(x, y) = defects.IsDefect(x, y) ? 0 : std::max<std::uint16_t>(image.At(x, y), 1);
    }
}
