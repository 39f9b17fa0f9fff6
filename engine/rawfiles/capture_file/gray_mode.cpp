/*
 * Reduces each RGB triple to one weighted gray value, which line art then cuts to black or white
 * at the correction's threshold.
 */
#include "engine/rawfiles/capture_file/gray_mode.h"

#include <algorithm>

#include "engine/imagemodel/image_correction.h"

bool ApplyGrayMode(std::span<std::uint8_t> rgb, const CImageCorrection& correction) {
    const OutputMode mode = correction.GetMode();
    const bool isLineArt = mode == kModeLineArt;
    if (mode != kModeGray && mode != kModeGray16 && !isLineArt) return false;
    for (std::size_t i = 0; i + 3 <= rgb.size(); i += 3) {
        // The colour manager's weights.
        const int gray = (2125 * rgb[i] + 7154 * rgb[i + 1] + 721 * rgb[i + 2]) / 10000;
        // The comparison is strict: pure green weighs in at 182, so a threshold of 182 still makes
        // it black.
        const int level = !isLineArt ? gray : gray > correction.GetThreshold() ? 255 : 0;
        std::fill_n(&rgb[i], 3, static_cast<std::uint8_t>(level));
    }
    return true;
}
