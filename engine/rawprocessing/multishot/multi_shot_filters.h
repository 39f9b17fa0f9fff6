// The filters of a series' light rendering. All work in place and return false on cancel.
#pragma once

#include <optional>

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/raw_frame.h"

class CLabConverter;

// A pixel that is saturated in one channel becomes white.
bool ApplyWhiteBalance(const RgbImage& image, const ChannelGains& gains, const ProgressStage& progress);

// How the luminance is sharpened, after the zigzags that misplaced shots leave in it are smoothed.
enum class SeriesSharpening {
    kNone,
    // Slightly, and only clear zigzags are smoothed: for 4 shots.
    kGentle,
    kUnsharpMask,
    kCross,
};

struct ChromaSmoothing {
    // Without one there is no chroma to smooth, and each channel is sharpened like the luminance.
    const CLabConverter* converter = nullptr;
    bool smoothChroma = true;
    // Colour fades in between these luminances, unless both are 0.
    std::int32_t greyBelow = 0;
    std::int32_t fullColorFrom = 0;
    SeriesSharpening sharpening = SeriesSharpening::kNone;
    // The first pass then measures how far each column of 16 shots lies too high or low.
    bool twoPasses = false;
};
bool SmoothChroma(const RgbImage& image, const ChromaSmoothing& settings, const ProgressStage& progress);

// Blurs the pattern of 16 shots away and sharpens what is left. The converter may be null.
bool SmoothMicroStep(const RgbImage& image, const CLabConverter* converter, bool sharpen,
                     const ProgressStage& progress);

// Where the parabola through three values at -1, 0 and 1 reaches the level; of two places the nearer one.
std::optional<double> SolveParabolaCrossing(double level, double before, double middle, double after);
