/*
 * Turns the diffusion fractions of the Bayer sites into two five-point kernels for a row, one for
 * each column parity, and filters that row with them in place. The row itself and the one above
 * are read through the row history, the one below straight from the planes, so rows have to be
 * corrected from top to bottom. Whether the sums run in 32 or 64 bits is settled once for each
 * call, from the size of the weights.
 */
#include "engine/backstorage/correction/crosstalk.h"

#include <cstdlib>

#include "common/wide_loop.h"
#include "engine/rawprocessing/raw_frame.h"

namespace {

constexpr std::int32_t kKernelShift = 14;

struct RowTriple {
    const std::uint16_t* above;
    const std::uint16_t* own;
    const std::uint16_t* below;
};

std::int32_t ToWeight(double fraction) {
    return static_cast<std::int32_t>(fraction * (1 << kKernelShift));
}

// Positive and negative weights are summed apart, so that partial sums fit as well, in whatever
// order they are added. The largest possible is 32767 * 65535 = 2147385345, just below 2^31.
bool FitsIn32Bits(const CrosstalkKernel& kernel) {
    std::int64_t positive = 0;
    std::int64_t negative = 0;
    for (const std::int32_t weight : {kernel.centre, kernel.above, kernel.below, kernel.left, kernel.right})
        (weight > 0 ? positive : negative) += std::abs(weight);
    return std::max(positive, negative) <= INT16_MAX;
}

// The two kernels in turn, for as many columns as a SIMD vector holds: nothing is chosen for each sample.
struct ColumnWeights {
    // Has to be even: the blocks then all start on the same column parity, and one set of weights
    // serves the whole row.
    static constexpr std::int32_t kCount = 32;

    ColumnWeights(const CrosstalkKernels& kernels, std::int32_t firstColumn) {
        for (std::int32_t i = 0; i < kCount; ++i) {
            const CrosstalkKernel& kernel = kernels[(firstColumn + i) & 1];
            centre[i] = kernel.centre;
            above[i] = kernel.above;
            below[i] = kernel.below;
            left[i] = kernel.left;
            right[i] = kernel.right;
        }
    }
    std::array<std::int32_t, kCount> centre, above, below, left, right;
};

// A saturated sample falls no lower than `saturatedFloor`.
template <class Sum>
[[gnu::always_inline]] inline void FilterRow(std::uint16_t* __restrict target, RowTriple rows,
                                             std::int32_t first, std::int32_t end,
                                             const CrosstalkKernels& kernels, std::uint16_t saturatedFloor) {
    const ColumnWeights weights(kernels, first);
    const auto filter = [&](std::int32_t start, std::int32_t count) __attribute__((always_inline)) {
        for (std::int32_t i = 0; i < count; ++i) {
            const std::int32_t x = start + i;
            // Needs a column on either side. own[x - 1] must still be unfiltered, so the target
            // must not overlap the rows.
            const Sum sum = Sum{weights.centre[i]} * rows.own[x] + Sum{weights.above[i]} * rows.above[x] +
                            Sum{weights.below[i]} * rows.below[x] + Sum{weights.left[i]} * rows.own[x - 1] +
                            Sum{weights.right[i]} * rows.own[x + 1];
            // Never below 0, so it also catches negative sums before the cast.
            const std::uint16_t floor = rows.own[x] == kSaturated ? saturatedFloor : 0;
            const Sum level = std::max<Sum>(sum >> kKernelShift, floor);
            target[x] = static_cast<std::uint16_t>(level < kSaturated ? level : kSaturated);
        }
    };
    for (; first + ColumnWeights::kCount <= end; first += ColumnWeights::kCount)
        filter(first, ColumnWeights::kCount);
    filter(first, end - first);
}

WIDE_LOOP void FilterRow32(std::uint16_t* __restrict target, RowTriple rows, std::int32_t first,
                           std::int32_t end, const CrosstalkKernels& kernels, std::uint16_t saturatedFloor) {
    FilterRow<std::int32_t>(target, rows, first, end, kernels, saturatedFloor);
}

}  // namespace

CrosstalkKernels MakeCrosstalkKernels(const Diffusion& diffusion, std::int32_t y) {
    CrosstalkKernels kernels;
    // Fractions of 0.01 throughout, without asymmetry, give a centre of 1.04 * 16384 = 17039 and
    // -163 for each neighbour: 16387 in all, so that an even area keeps its level.
    for (std::int32_t x = 0; x < 2; ++x) {
        const double beside = diffusion.horizontal[SiteAt(y, x + 1)];
        const std::int32_t vertical = ToWeight(-diffusion.vertical[SiteAt(y + 1, x)]);
        const double lost = 2 * (diffusion.horizontal[SiteAt(y, x)] + diffusion.vertical[SiteAt(y, x)]);
        // The left neighbour sends its smaller share to the right, hence the asymmetry in this
        // weight alone.
        kernels[x] = {ToWeight(1 + lost), vertical, vertical, ToWeight(diffusion.asymmetry - beside),
                      ToWeight(-beside)};
    }
    return kernels;
}

void CorrectCrosstalk(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                      std::int32_t first, std::int32_t end, const CrosstalkKernels& kernels,
                      bool keepsSaturated) {
    history.Keep(planes, y);
    const RowTriple rows{history.Row(planes, y - 1), history.Row(planes, y), planes.Row(y + 1)};
    const std::uint16_t saturatedFloor = keepsSaturated ? kSaturated : 0;
    if (std::ranges::all_of(kernels, FitsIn32Bits))
        return FilterRow32(planes.Row(y), rows, first, end, kernels, saturatedFloor);
    FilterRow<std::int64_t>(planes.Row(y), rows, first, end, kernels, saturatedFloor);
}
