/*
 * Takes a line of source pixels through the image corrections and on to the screen's colours.
 * Correct works in a buffer of its own and leaves the source alone; ConvertForScreen, its last
 * step, can also be used by itself. ShowClipping paints over the line that Correct left in the
 * buffer, so it must follow it with the same source.
 */
#include "engine/pipeline/view/display_correction.h"

#include <algorithm>

#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/pixel_correction.h"
#include "engine/pipeline/lines/channel_tables.h"
#include "engine/pipeline/lines/line_settings.h"

void ConvertForScreen(const CLineSettings& settings, bool proofs, std::uint16_t* pixels, std::uint16_t* gray,
                      std::int32_t pixelCount) {
    CColorServices& colors = *settings.GetColorManager();
    const OutputMode mode = settings.GetCorrection()->GetMode();
    // Black and white look alike everywhere, and the threshold has to meet the levels that it meets in the
    // file.
    if (mode == kModeLineArt) return;
    const ColorTarget target = proofs ? kSoftProof : kSourceSystem;
    if (mode == kModeGray || mode == kModeGray16) {
        // The way through one grey sample for each pixel drops the colour, so that the screen
        // shows what a grey file will hold.
        colors.RGBToGray(pixels, gray, pixelCount);
        colors.GrayToRGB(target, gray, pixels, pixelCount);
    } else {
        // The output is imitated as CMYK only when proofs are wanted and the mode is CMYK;
        // otherwise the pixels are treated as RGB.
        colors.RGBToRGB(target, pixels, pixelCount, proofs && mode == kModeCMYK ? kOutCMYK : kOutRGB);
    }
}

CDisplayCorrection::CDisplayCorrection(const CLineSettings& settings, std::int32_t width)
    : m_settings(settings),
      m_noiseLevel(settings.GetNoiseLevel()),
      m_line(3 * std::size_t(width)),
      m_gray(width) {}

std::uint16_t* CDisplayCorrection::Correct(const std::uint16_t* source, std::int32_t pixelCount,
                                           bool applyLightness) {
    const CImageCorrection& correction = *m_settings.GetCorrection();
    std::uint16_t* const line = m_line.data();
    // Either branch fills the buffer, and all later steps change it in place.
    if (CPixelCorrection* const converter = m_settings.GetPreConverter()) {
        converter->Convert(source, line, pixelCount);
    } else {
        std::copy_n(source, 3 * pixelCount, line);
    }
    correction.SuppressShadowNoise(line, 3 * pixelCount, m_noiseLevel);
    ChannelTables(correction).Apply(line, pixelCount, line);
    correction.ApplyColorCorrection(line, 3 * pixelCount, line);
    if (applyLightness) correction.ApplyLightness(line, pixelCount);
    ConvertForScreen(m_settings, correction.GetConvert(), line, m_gray.data(), pixelCount);
    return line;
}

void CDisplayCorrection::ShowClipping(const std::uint16_t* source, std::int32_t pixelCount) {
    constexpr std::uint16_t clippedLevel = 16300;
    for (std::int32_t i = 0; i < 3 * pixelCount; i += 3) {
        // Judges the uncorrected source, because the corrections may have moved a clipped level.
        // One channel is enough: 16301 in red alone paints the pixel, while 16300 in all three
        // doesn't.
        const std::uint16_t brightest = std::max({source[i], source[i + 1], source[i + 2]});
        if (brightest > clippedLevel) std::copy_n(kSignalColor, 3, &m_line[i]);
    }
}
