// Corrects lines for the screen, up to the colour transform: what the preview's own passes and the detail
// window share. Sharpening comes after it.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/pipeline/lines/sample_levels.h"

class CLineSettings;

// Takes corrected pixels to the monitor's colours, or to what the output would look like on it. Grey output
// types show grey; the grey buffer has room for all pixels.
void ConvertForScreen(const CLineSettings& settings, bool proofs, std::uint16_t* pixels, std::uint16_t* gray,
                      std::int32_t pixelCount);

// What clipped and masked pixels are painted with.
constexpr std::uint16_t kSignalColor[3] = {kMaxLevel, 0, kMaxLevel};

class CDisplayCorrection {
public:
    // For lines of up to this width. The corrections have been prepared.
    CDisplayCorrection(const CLineSettings& settings, std::int32_t width);

    // Returns the corrected line, which stays valid until the next call. The detail window applies the shadow
    // depth itself.
    std::uint16_t* Correct(const std::uint16_t* source, std::int32_t pixelCount, bool applyLightness = true);
    // Paints the pixels of the last line whose source clips.
    void ShowClipping(const std::uint16_t* source, std::int32_t pixelCount);

private:
    const CLineSettings& m_settings;
    float m_noiseLevel;
    std::vector<std::uint16_t> m_line;
    std::vector<std::uint16_t> m_gray;
};
