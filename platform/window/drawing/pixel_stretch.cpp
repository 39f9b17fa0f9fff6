/*
 * Draws a rectangle of 32-bit source pixels into a rectangle of the target image, resized to fit,
 * and dims or colours what lies outside a crop. An Axis for each direction tells which source
 * pixel a visible target pixel shows. Each row is then averaged when either direction shrinks,
 * else copied or picked pixel by pixel, and the crop mask is applied to it in the same pass. The
 * pixels come out opaque.
 */
#include "platform/window/drawing/pixel_stretch.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/pixel_shrink.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr std::uint32_t kOpaque = 0xFF000000;
constexpr int kPixelBytes = 4;
constexpr std::uint8_t kUnchanged = 255;

// Which source pixel each target pixel of one axis shows, for those that are visible and have one.
struct Axis {
    Axis(int toStart, int toLength, int visibleStart, int visibleLength, int fromStart, int fromLength,
         int sourceLength) {
        sources.reserve(static_cast<std::size_t>(visibleLength));
        for (int place = visibleStart; place < visibleStart + visibleLength; ++place) {
            // Takes the centre of the target pixel, counted in half pixels to stay with whole
            // numbers. For two source pixels on four, the centres 1, 3, 5 and 7 times 2 / 8 give
            // 0, 0, 1 and 1.
            const std::int64_t centre = 2 * (std::int64_t{place} - toStart) + 1;
            const std::int64_t source = fromStart + centre * fromLength / (2 * std::int64_t{toLength});
            // Sources never decrease along the axis, so what is skipped lies at the ends and the
            // rest is one unbroken run from `start`.
            if (source < 0 || source >= sourceLength) continue;
            if (sources.empty()) start = place;
            sources.push_back(static_cast<int>(source));
        }
    }
    int Count() const { return static_cast<int>(sources.size()); }
    // Turns a source position into an offset in that run: with the sources 0, 0, 1, 1, two come
    // before source 1.
    int CountBefore(int source) const {
        return static_cast<int>(std::ranges::lower_bound(sources, source) - sources.begin());
    }

    CoveredPixels Cover(int toStart, int toLength, int fromStart, int fromLength, int sourceLength) const {
        return {fromStart, fromLength, toLength, start - toStart, sources, sourceLength};
    }

    int start = 0;
    std::vector<int> sources;
};

#if defined(__x86_64__)
// Eight pixels at a time; returns how many are done. value * brightness / 255 is the high word of
// value * (brightness * 257 + 1), exactly, for every brightness below 255.
[[gnu::target("avx2")]] int DimRunWithAvx2(std::uint32_t* to, const std::uint8_t* from, int count,
                                           std::uint8_t brightness) {
    constexpr int lanes = 8;
    // At brightness 128 the factor is 32897; a value of 200 then gives 6579400, whose high word is
    // 100, like 200 * 128 / 255. At 255 the factor would wrap to 0, hence the test in the loop.
    const __m256i factor = _mm256_set1_epi16(static_cast<short>(brightness * 257 + 1));
    const __m256i lowBytes = _mm256_set1_epi16(0xFF);
    const __m256i opaque = _mm256_set1_epi32(static_cast<int>(kOpaque));
    int x = 0;
    for (; x + lanes <= count; x += lanes) {
        __m256i pixels =
            _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from + std::ptrdiff_t{x} * kPixelBytes));
        if (brightness != kUnchanged) {
            const __m256i low = _mm256_mulhi_epu16(pixels & lowBytes, factor);
            // These values stand 8 bits higher in their words, so the result lands in the upper
            // byte, and the mask below drops the fraction under it.
            const __m256i high = _mm256_mulhi_epu16(pixels & ~lowBytes, factor);
            pixels = low | (high & ~lowBytes);
        }
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + x), pixels | opaque);
    }
    return x;
}
#endif

// Copies opaque pixels at brightness / 255. `to` may be `from`.
void DimRun(std::uint32_t* to, const std::uint8_t* from, int count, std::uint8_t brightness) {
    int x = 0;
#if defined(__x86_64__)
    if (__builtin_cpu_supports("avx2")) x = DimRunWithAvx2(to, from, count, brightness);
#endif
    for (; x < count; ++x) {
        const std::uint8_t* pixel = from + std::ptrdiff_t{x} * kPixelBytes;
        to[x] = qRgb(pixel[2] * brightness / 255, pixel[1] * brightness / 255, pixel[0] * brightness / 255);
    }
}

void CopyRun(std::uint32_t* to, const std::uint8_t* from, int count) {
    // More than a plain copy: it also sets the alpha byte, which is unused in the source.
    DimRun(to, from, count, kUnchanged);
}

void MaskRun(std::uint32_t* to, const std::uint8_t* from, int count, const CropMask& mask) {
    if (mask.colour == CLR_NONE)
        DimRun(to, from, count, mask.brightness);
    else
        std::fill_n(to, count, ToQColor(mask.colour).rgb());
}

void GatherRow(std::uint32_t* to, const std::uint8_t* row, const std::vector<int>& columns) {
    for (const int column : columns)
        std::memcpy(to++, row + std::ptrdiff_t{column} * kPixelBytes, kPixelBytes);
}

}  // namespace

void StretchPixels(QImage& target, const QRect& to, const QRect& clip, const SourcePixels& source,
                   const QRect& from, const CropMask* mask) {
    const QRect visible = to & clip & target.rect();
    // This also keeps a length of zero away from the division in Axis.
    if (visible.isEmpty() || from.isEmpty()) return;
    const Axis columns(to.x(), to.width(), visible.x(), visible.width(), from.x(), from.width(),
                       source.size.width());
    const Axis rows(to.y(), to.height(), visible.y(), visible.height(), from.y(), from.height(),
                    source.size.height());
    const int width = columns.Count();
    if (width == 0 || rows.Count() == 0) return;
    std::optional<PixelShrinker> shrinker;
    if (to.width() < from.width() || to.height() < from.height())
        shrinker.emplace(source.topRow, source.rowStep, source.size.width(),
                         columns.Cover(to.x(), to.width(), from.x(), from.width(), source.size.width()),
                         rows.Cover(to.y(), to.height(), from.y(), from.height(), source.size.height()));
    // The crop counts in source pixels, while these two are offsets into the target line. A crop
    // whose right edge lies before its left one gives an empty middle, not a negative length.
    const int keptStart = mask ? columns.CountBefore(mask->kept.left) : 0;
    const int keptEnd = mask ? std::max(columns.CountBefore(mask->kept.right), keptStart) : width;

    for (int step = 0; step < rows.Count(); ++step) {
        // In the order in which the source lies in memory, which the processor reads ahead best.
        const int row = source.rowStep < 0 ? rows.Count() - 1 - step : step;
        const int sourceY = rows.sources[static_cast<std::size_t>(row)];
        // The line is written as 32-bit pixels, so the target image needs a format of that size.
        std::uint32_t* line =
            reinterpret_cast<std::uint32_t*>(target.scanLine(rows.start + row)) + columns.start;
        const std::uint8_t* pixels = source.topRow + sourceY * source.rowStep;
        if (shrinker) {
            shrinker->MakeRow(static_cast<std::size_t>(row), line);
            // The averaged row already lies in the target, so the mask is applied to it in place.
            pixels = reinterpret_cast<const std::uint8_t*>(line);
        } else if (to.width() == from.width()) {
            // At equal width the shown columns are consecutive, so the row can be read straight
            // from the source.
            pixels += std::ptrdiff_t{columns.sources.front()} * kPixelBytes;
        } else {
            GatherRow(line, pixels, columns.sources);
            pixels = reinterpret_cast<const std::uint8_t*>(line);
        }
        if (!mask) {
            // MakeRow() writes opaque pixels, so an averaged row without a mask is finished.
            if (!shrinker) CopyRun(line, pixels, width);
        } else if (sourceY < mask->kept.top || sourceY >= mask->kept.bottom) {
            MaskRun(line, pixels, width, *mask);
        } else {
            MaskRun(line, pixels, keptStart, *mask);
            CopyRun(line + keptStart, pixels + keptStart * kPixelBytes, keptEnd - keptStart);
            MaskRun(line + keptEnd, pixels + keptEnd * kPixelBytes, width - keptEnd, *mask);
        }
    }
}
