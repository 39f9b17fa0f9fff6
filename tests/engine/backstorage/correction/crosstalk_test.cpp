/*
 * Compares one row corrected by CorrectCrosstalk with a plain loop over the same random samples.
 */
#include "engine/backstorage/correction/crosstalk.h"

#include <gtest/gtest.h>

#include <random>

TEST(Crosstalk, ARowEqualsThatOfAPlainLoop) {
    constexpr std::int32_t width = 110;
    std::minstd_rand random;
    // Three rows, of which the middle one is corrected with the neighbours above and below.
    std::vector<std::uint16_t> source(3 * width);
    // About one sample in nine is saturated, which gives the keepsSaturated case something to
    // keep.
    std::ranges::generate(source, [&] { return random() % 9 == 0 ? 65535 : random() % 65536; });
    // The second centre needs sums of 64 bits.
    for (const std::int32_t centre : {19000, 40000}) {
        const CrosstalkKernels kernels{{{centre, -900, -700, -500, -300}, {17000, -2100, -1300, 250, -1700}}};
        for (const auto& [first, keepsSaturated] : {std::pair{1, false}, {4, true}}) {
            std::vector<std::uint16_t> image = source, expected = source;
            for (std::int32_t x = first; x < width - 1; ++x) {
                // Reads source, not expected: the corrector works in place but has to use the
                // uncorrected values of the neighbours.
                const std::uint16_t* own = &source[width + x];
                const CrosstalkKernel& k = kernels[x % 2];
                // 40000 * 65535 is above 2 to the 31st. The weights are in units of 1 / 16384,
                // hence the shift by 14.
                const std::int64_t sum = std::int64_t{k.centre} * own[0] + k.above * own[-width] +
                                         k.below * own[width] + k.left * own[-1] + k.right * own[1];
                if (!keepsSaturated || *own != 65535)
                    expected[width + x] = std::clamp<std::int64_t>(sum >> 14, 0, 65535);
            }
            CorrectionPlanes planes;
            planes.image = image.data();
            planes.width = width;
            CRowHistory history;
            CorrectCrosstalk(planes, history, 1, first, width - 1, kernels, keepsSaturated);
            EXPECT_EQ(image, expected) << centre << " " << first;
        }
    }
}
