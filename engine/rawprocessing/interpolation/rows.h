#pragma once

#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawprocessing/development/bands.h"

// Calls work(y) for independent rows on all cores. Returns false on cancel.
template <class Work>
bool ForRows(std::int32_t first, std::int32_t end, const Work& work, const ProgressStage& progress = {}) {
    constexpr std::int32_t rowsAtOnce = 50;
    const auto workOnRows = [&](std::int32_t from, std::int32_t to) {
        for (std::int32_t y = from; y < to; ++y) {
            work(y);
        }
    };
    return first >= end || ParallelFor(first, end, rowsAtOnce, workOnRows, progress.Over(end - first));
}
