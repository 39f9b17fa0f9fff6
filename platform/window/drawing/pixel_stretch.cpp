#include "platform/window/drawing/pixel_stretch.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/window/drawing/dc.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr std::uint32_t kOpaque = 0xFF000000;
constexpr int kPixelBytes = 4;
constexpr int kLanes = 4;
using Pixels = std::uint32_t __attribute__((vector_size(16)));
using BytePairs = std::uint16_t __attribute__((vector_size(16)));

// Which source pixel each target pixel of one axis shows, for those that are visible and have one.
struct Axis {
    Axis(int toStart, int toLength, int visibleStart, int visibleLength, int fromStart, int fromLength,
         int sourceLength) {
        sources.reserve(static_cast<std::size_t>(visibleLength));
        for (int place = visibleStart; place < visibleStart + visibleLength; ++place) {
            const std::int64_t centre = 2 * (std::int64_t{place} - toStart) + 1;
            const std::int64_t source = fromStart + centre * fromLength / (2 * std::int64_t{toLength});
            if (source < 0 || source >= sourceLength) continue;
            if (sources.empty()) start = place;
            sources.push_back(static_cast<int>(source));
        }
    }
    int Count() const { return static_cast<int>(sources.size()); }
    int CountBefore(int source) const {
        return static_cast<int>(std::ranges::lower_bound(sources, source) - sources.begin());
    }

    int start = 0;
    std::vector<int> sources;
};

// `to` may be `from`.
template <typename Change>
void ChangeRun(std::uint32_t* to, const std::uint8_t* from, int count, Change change) {
    const auto step = [&](int first, std::size_t bytes) {
        Pixels pixels{};
        std::memcpy(&pixels, from + std::ptrdiff_t{first} * kPixelBytes, bytes);
        pixels = change(pixels) | kOpaque;
        std::memcpy(to + first, &pixels, bytes);
    };
    int x = 0;
    for (; x + kLanes <= count; x += kLanes)
        step(x, sizeof(Pixels));
    if (x < count) step(x, static_cast<std::size_t>(count - x) * kPixelBytes);
}

void CopyRun(std::uint32_t* to, const std::uint8_t* from, int count) {
    ChangeRun(to, from, count, [](Pixels pixels) { return pixels; });
}

void MaskRun(std::uint32_t* to, const std::uint8_t* from, int count, const CropMask& mask) {
    if (mask.colour != CLR_NONE) {
        std::fill_n(to, count, ToQColor(mask.colour).rgb());
        return;
    }
    const std::uint16_t brightness = mask.brightness;
    ChangeRun(to, from, count, [brightness](Pixels pixels) {
        // (v + 1 + v / 256) / 256 is v / 255 for every product of two bytes.
        const BytePairs low = (reinterpret_cast<BytePairs>(pixels) & 0xFF) * brightness;
        const BytePairs high = (reinterpret_cast<BytePairs>(pixels) >> 8) * brightness;
        return reinterpret_cast<Pixels>((low + 1 + (low >> 8)) >> 8 | ((high + 1 + (high >> 8)) & 0xFF00));
    });
}

void GatherRow(std::uint32_t* to, const std::uint8_t* row, const std::vector<int>& columns) {
    for (const int column : columns)
        std::memcpy(to++, row + std::ptrdiff_t{column} * kPixelBytes, kPixelBytes);
}

}  // namespace

void StretchPixels(QImage& target, const QRect& to, const QRect& clip, const SourcePixels& source,
                   const QRect& from, const CropMask* mask) {
    const QRect visible = to & clip & target.rect();
    if (visible.isEmpty() || from.isEmpty()) return;
    const Axis columns(to.x(), to.width(), visible.x(), visible.width(), from.x(), from.width(),
                       source.size.width());
    const Axis rows(to.y(), to.height(), visible.y(), visible.height(), from.y(), from.height(),
                    source.size.height());
    const int width = columns.Count();
    if (width == 0) return;
    const int keptStart = mask ? columns.CountBefore(mask->kept.left) : 0;
    const int keptEnd = mask ? std::max(columns.CountBefore(mask->kept.right), keptStart) : width;

    int y = rows.start;
    for (const int sourceY : rows.sources) {
        std::uint32_t* line = reinterpret_cast<std::uint32_t*>(target.scanLine(y++)) + columns.start;
        const std::uint8_t* pixels = source.topRow + sourceY * source.rowStep;
        if (to.width() == from.width()) {
            pixels += std::ptrdiff_t{columns.sources.front()} * kPixelBytes;
        } else {
            GatherRow(line, pixels, columns.sources);
            pixels = reinterpret_cast<const std::uint8_t*>(line);
        }
        if (!mask) {
            CopyRun(line, pixels, width);
        } else if (sourceY < mask->kept.top || sourceY >= mask->kept.bottom) {
            MaskRun(line, pixels, width, *mask);
        } else {
            MaskRun(line, pixels, keptStart, *mask);
            CopyRun(line + keptStart, pixels + keptStart * kPixelBytes, keptEnd - keptStart);
            MaskRun(line + keptEnd, pixels + keptEnd * kPixelBytes, width - keptEnd, *mask);
        }
    }
}
