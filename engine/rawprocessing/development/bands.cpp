/*
 * Splits an image among threads so that each can overwrite its rows while its neighbours still see
 * the old ones. ForEachBand copies the rows around each band before the parallel work starts, and
 * ImageBand::Row picks between those copies and the live image. FilterInPlace adds a ring of saved
 * rows for the part of a band it has overwritten itself. Work that needs no neighbouring rows goes
 * through ForEachRow, which makes no copies.
 */
#include "engine/rawprocessing/development/bands.h"

#include <algorithm>
#include <vector>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/pipeline/tasks/task_queues.h"

namespace {

constexpr std::int32_t kBandRows = 128;
constexpr std::int32_t kRowsBetweenReports = 25;

}  // namespace

bool ProgressStage::Report(std::int32_t done, std::int32_t total) const {
    if (!queues) return true;
    queues->AddProgress(static_cast<std::uint16_t>(start + std::int64_t{length} * done / std::max(total, 1)));
    return !queues->IsCancelRequested();
}

std::function<bool(std::int32_t)> ProgressStage::Over(std::int32_t total) const {
    // The stage is captured by value because the returned function may outlive it; only the queues
    // must still exist.
    return [stage = *this, total](std::int32_t done) { return stage.Report(done, total); };
}

const std::uint16_t* ImageBand::Row(std::int32_t y) const {
    y = std::clamp(y, 0, image.height - 1);
    // The last row of the copy is the one just above the band. With first at 128 and two rows
    // copied, row 126 is row 0 of the copy, so asking further away than the reach leads outside
    // it.
    if (y < first) return above.Row(y - first + above.height);
    return y < end ? image.Row(y) : below.Row(y - end);
}

bool ForEachBand(const RgbImage& image, std::int32_t reach, const ProgressStage& progress,
                 const std::function<void(const ImageBand&)>& work) {
    if (image.IsEmpty()) return true;
    // Growing with the reach keeps the copied rows to at most an eighth of a full band.
    const std::int32_t bandRows = std::max(kBandRows, 16 * reach);
    std::vector<std::vector<std::uint16_t>> copies;
    const auto copyRows = [&](std::int32_t first, std::int32_t end) {
        if (first == end) return RgbImage();
        // Growing the outer vector moves the inner ones without moving their samples, so the
        // pointers in earlier bands stay valid.
        std::vector<std::uint16_t>& samples =
            copies.emplace_back(std::size_t{3} * image.width * (end - first));
        const RgbImage copy = RgbImage::Packed(samples.data(), image.width, end - first);
        CopyPixels(image.Part(0, first, image.width, end - first), copy);
        return copy;
    };
    std::vector<ImageBand> bands;
    for (std::int32_t first = 0; first < image.height; first += bandRows) {
        const std::int32_t end = std::min(first + bandRows, image.height);
        bands.push_back({image, first, end, copyRows(std::max(first - reach, 0), first),
                         copyRows(end, std::min(end + reach, image.height))});
    }
    return ParallelFor(
        0, image.height, bandRows, [&](std::int32_t first, std::int32_t) { work(bands[first / bandRows]); },
        progress.Over(image.height));
}

bool ForEachRow(const RgbImage& image, const ProgressStage& progress,
                const std::function<void(std::span<std::uint16_t>, std::int32_t)>& work) {
    const auto workOnRows = [&](std::int32_t first, std::int32_t end) {
        for (std::int32_t y = first; y < end; ++y) {
            work({image.Row(y), std::size_t{3} * image.width}, y);
        }
    };
    return ParallelFor(0, image.height, kRowsBetweenReports, workOnRows, progress.Over(image.height));
}

bool FilterInPlace(const RgbImage& image, std::int32_t radius, const ProgressStage& progress,
                   const RowFilter& filter) {
    return ForEachBand(image, radius, progress, [&](const ImageBand& band) {
        const RowFilter ownFilter = filter;
        const std::size_t rowSize = std::size_t{3} * image.width;
        std::vector<std::uint16_t> ring((radius + 1) * rowSize);
        const auto saved = [&](std::int32_t y) { return &ring[y % (radius + 1) * rowSize]; };
        std::vector<const std::uint16_t*> rows(2 * radius + 1);
        for (std::int32_t y = band.first; y < band.end; ++y) {
            std::copy_n(image.Row(y), rowSize, saved(y));
            for (std::int32_t i = -radius; i <= radius; ++i) {
                const std::int32_t row = std::clamp(y + i, 0, image.height - 1);
                // Rows of the band up to y come from the ring, as the image already holds filtered
                // values above y and is about to get them at y. With radius 2 and y = 10, rows 8,
                // 9 and 10 sit in slots 2, 0 and 1.
                rows[radius + i] = row >= band.first && row <= y ? saved(row) : band.Row(row);
            }
            ownFilter(&rows[radius], y, image.Row(y));
        }
    });
}

bool CorrectColors(const RgbImage& image, CRawColorCorrection* correction, const ProgressStage& progress) {
    if (!correction) return true;
    return ForEachRow(image, progress,
                      [&](std::span<std::uint16_t> row, std::int32_t) { correction->CorrectLine(row, row); });
}
