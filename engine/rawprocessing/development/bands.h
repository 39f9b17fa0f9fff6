// Working on an RGB image in place, band by band on all cores.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "engine/rawprocessing/rgb_image.h"

class CRawColorCorrection;
class CTaskQueues;

// A stretch of a task's progress, counted from the steps that are done. The queues may be null.
struct ProgressStage {
    CTaskQueues* queues = nullptr;
    std::int32_t start = 0;
    std::int32_t length = 0;

    // One of `count` equal parts.
    ProgressStage Part(std::int32_t index, std::int32_t count) const {
        return {queues, start + length * index / count, length / count};
    }
    // Returns false on cancel.
    bool Report(std::int32_t done, std::int32_t total) const;
    // For ParallelFor.
    std::function<bool(std::int32_t)> Over(std::int32_t total) const;
};

// Some rows of an image, with copies of the rows around them that other bands overwrite.
struct ImageBand {
    RgbImage image;
    std::int32_t first = 0;
    std::int32_t end = 0;
    RgbImage above;
    RgbImage below;

    // A row of the band as it is now, or one beside it as it was. Beyond the image its edge is repeated.
    const std::uint16_t* Row(std::int32_t y) const;
};

// All of these want pixels side by side in memory, and return false on cancel.

bool ForEachBand(const RgbImage& image, std::int32_t reach, const ProgressStage& progress,
                 const std::function<void(const ImageBand&)>& work);

// Gets a row to change and its number.
bool ForEachRow(const RgbImage& image, const ProgressStage& progress,
                const std::function<void(std::span<std::uint16_t>, std::int32_t)>& work);

// Gets the unfiltered rows, rows[-radius] to rows[radius], and the number and the samples of the middle one
// to change. Each band works with a copy of the filter, which can so keep work space of its own.
using RowFilter =
    std::function<void(const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output)>;
bool FilterInPlace(const RgbImage& image, std::int32_t radius, const ProgressStage& progress,
                   const RowFilter& filter);

// Nothing without a correction.
bool CorrectColors(const RgbImage& image, CRawColorCorrection* correction, const ProgressStage& progress);
