#include "engine/foundation/threads/parallel_for.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

TEST(ParallelFor, CutsTheSamePiecesOnAnyNumberOfThreads) {
    for (const std::int32_t threads : {1, 5}) {
        const CThreadLimit limit(threads);
        std::vector<std::int32_t> ends(100);
        const std::thread::id caller = std::this_thread::get_id();
        EXPECT_TRUE(ParallelFor(
            3, 100, 7, [&](std::int32_t first, std::int32_t end) { ends[first] += end; },
            [&](std::int32_t) { return std::this_thread::get_id() == caller; }));
        for (std::int32_t i = 0; i < 100; ++i) {
            EXPECT_EQ(ends[i], i % 7 == 3 ? std::min(i + 7, 100) : 0);
        }
    }
}

TEST(ParallelFor, StopsWhenAskedAndPassesExceptionsOn) {
    std::int32_t pieces = 0;
    {
        const CThreadLimit limit(1);
        EXPECT_FALSE(ParallelFor(
            0, 100, 10, [&](std::int32_t, std::int32_t) { ++pieces; },
            [](std::int32_t done) { return done < 30; }));
    }
    EXPECT_EQ(pieces, 3);
    const CThreadLimit limit(4);
    EXPECT_THROW(ParallelFor(0, 100, 1, [](std::int32_t, std::int32_t) { throw std::range_error("piece"); }),
                 std::range_error);
}

}  // namespace
