// Turns a colour-filter-array mosaic into white-balanced RGB, by the method that the camera preferences name.
#pragma once

#include <cstdint>

class CTaskQueues;
struct CInterpolationImage;

enum class InterpolationMode : std::int32_t {
    // Whatever the preferences say.
    kBilinear = 0,
    kPreferred = 1,
    // The same; the classic chain then removes chroma spikes.
    kPreferredWithoutSpikes = 2,
};

// The bits of the preferences' demosaic options. Values below kAdaptiveChain choose the classic chain.
enum DemosaicOption : std::uint8_t {
    kGradientTest = 1,
    kNoChromaFilter = 2,
    kCubicWithGuard = 4,
    kBandKernels = 8,
    kWindowCheck = 16,
    kAdaptiveChain = 32,
    kCubicPass = 64,
};

// Fills the queues' present stage, if there are queues. After a cancel the output is incomplete.
void InterpolateCFA(bool estimateCrosstalk, InterpolationMode mode, const CInterpolationImage& image,
                    CTaskQueues* progress, bool cleanChroma = true);
