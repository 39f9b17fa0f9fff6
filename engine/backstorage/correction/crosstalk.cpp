#include "engine/backstorage/correction/crosstalk.h"

#include <cstdlib>

#include "engine/backstorage/correction/wide_loop.h"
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

bool FitsIn32Bits(const CrosstalkKernel& kernel) {
    std::int64_t positive = 0;
    std::int64_t negative = 0;
    for (const std::int32_t weight : {kernel.centre, kernel.above, kernel.below, kernel.left, kernel.right})
        (weight > 0 ? positive : negative) += std::abs(weight);
    return std::max(positive, negative) <= INT16_MAX;
}

// Samples from `keptFrom` on stay as they are.
template <class Sum>
[[gnu::always_inline]] inline void FilterRow(std::uint16_t* __restrict target, RowTriple rows,
                                             std::int32_t first, std::int32_t end, CrosstalkKernel even,
                                             CrosstalkKernel odd, std::int32_t keptFrom) {
    for (std::int32_t x = first; x < end; ++x) {
        const bool isOdd = x & 1;
        const Sum sum = Sum{isOdd ? odd.centre : even.centre} * rows.own[x] +
                        Sum{isOdd ? odd.above : even.above} * rows.above[x] +
                        Sum{isOdd ? odd.below : even.below} * rows.below[x] +
                        Sum{isOdd ? odd.left : even.left} * rows.own[x - 1] +
                        Sum{isOdd ? odd.right : even.right} * rows.own[x + 1];
        const Sum floor = rows.own[x] >= keptFrom ? kSaturated : 0;
        target[x] =
            static_cast<std::uint16_t>(std::min<Sum>(std::max<Sum>(sum >> kKernelShift, floor), kSaturated));
    }
}

WIDE_LOOP void FilterRow32(std::uint16_t* __restrict target, RowTriple rows, std::int32_t first,
                           std::int32_t end, const CrosstalkKernels& kernels, std::int32_t keptFrom) {
    FilterRow<std::int32_t>(target, rows, first, end, kernels[0], kernels[1], keptFrom);
}

}  // namespace

CrosstalkKernels MakeCrosstalkKernels(const Diffusion& diffusion, std::int32_t y) {
    CrosstalkKernels kernels;
    for (std::int32_t x = 0; x < 2; ++x) {
        const double beside = diffusion.horizontal[SiteAt(y, x + 1)];
        const std::int32_t vertical = ToWeight(-diffusion.vertical[SiteAt(y + 1, x)]);
        const double lost = 2 * (diffusion.horizontal[SiteAt(y, x)] + diffusion.vertical[SiteAt(y, x)]);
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
    const std::int32_t keptFrom = keepsSaturated ? kSaturated : kSaturated + 1;
    if (std::ranges::all_of(kernels, FitsIn32Bits))
        return FilterRow32(planes.Row(y), rows, first, end, kernels, keptFrom);
    FilterRow<std::int64_t>(planes.Row(y), rows, first, end, kernels[0], kernels[1], keptFrom);
}
