/*
 * Turns 14-bit lines into the samples of one output type and writes them to the stream. A handler
 * converts the line's colours through the colour manager, packs the result into m_samples and lets
 * WriteSamples send that buffer out. The buffer gets its size in the constructor and is refilled
 * for each line, so the width must fit the lines that arrive. MakeOutputHandler picks the handler
 * from the correction's mode.
 */
#include "engine/pipeline/lines/output_line_handlers.h"

#include <bit>

#include "common/hot_loop.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"

namespace {

HOT_LOOP void ToBytes(const std::uint16_t* levels, std::int32_t count, std::uint8_t* bytes) {
    for (std::int32_t i = 0; i < count; ++i) {
        // Dropping six bits maps 0 to 16383 onto 0 to 255: 16383 >> 6 is 255 and 8192 >> 6 is 128.
        bytes[i] = static_cast<std::uint8_t>(levels[i] >> 6);
    }
}

HOT_LOOP void To16Bits(const std::uint16_t* levels, std::int32_t count, bool bigEndian,
                       std::uint16_t* samples) {
    // True when the wanted order and the processor's agree, both big or both little, so that the
    // samples can be stored as they are.
    if (bigEndian == (std::endian::native == std::endian::big)) {
        for (std::int32_t i = 0; i < count; ++i) {
            // Two bits up fill 16 bits from 14, so the highest level 16383 becomes 65532, not
            // 65535.
            samples[i] = static_cast<std::uint16_t>(levels[i] << 2);
        }
    } else {
        for (std::int32_t i = 0; i < count; ++i) {
            const auto sample = static_cast<std::uint16_t>(levels[i] << 2);
            samples[i] = static_cast<std::uint16_t>(sample << 8 | sample >> 8);
        }
    }
}

}  // namespace

template <class Sample>
ScanStatus COutputLineHandler<Sample>::WriteSamples() {
    // Write takes a count of bytes, hence sizeof(Sample). The whole buffer goes out, so a handler
    // must have filled all of it.
    m_output->Write(m_samples.data(), static_cast<std::int32_t>(m_samples.size() * sizeof(Sample)));
    return ScanStatus::kOK;
}

ScanStatus CRGBLineHandler::ProcessLine(std::uint16_t* line) {
    if (m_showsPrint) {
        m_colorManager->RGBToRGB(kPrintInRGB, line, m_width, kOutCMYK);
    } else {
        m_colorManager->RGBToRGB(kSourceDestination, line, m_width, kOutRGB);
    }
    ToBytes(line, 3 * m_width, m_samples.data());
    return WriteSamples();
}

ScanStatus CRGB16LineHandler::ProcessLine(std::uint16_t* line) {
    // The conversion works in the line itself, so the next handler gets the converted colours.
    // They are still 14-bit levels there, because To16Bits puts its result into m_samples.
    if (m_convert) m_colorManager->RGBToRGB(kSourceDestination, line, m_width, kOutRGB);
    To16Bits(line, 3 * m_width, m_output->IsBigEndian(), m_samples.data());
    const ScanStatus status = WriteSamples();
    return status != ScanStatus::kOK ? status : PassOn(line);
}

ScanStatus CGrayLineHandler::ProcessLine(std::uint16_t* line) {
    // The grays replace the RGB samples at the front of the same line, so from here on just the
    // first m_width samples count.
    m_colorManager->RGBToGray(line, line, m_width);
    m_colorManager->GrayToGray(line, m_width);
    ToBytes(line, m_width, m_samples.data());
    return WriteSamples();
}

ScanStatus CGray16LineHandler::ProcessLine(std::uint16_t* line) {
    m_colorManager->RGBToGray(line, line, m_width);
    m_colorManager->GrayToGray(line, m_width);
    To16Bits(line, m_width, true, m_samples.data());
    return WriteSamples();
}

ScanStatus CLineArtLineHandler::ProcessLine(std::uint16_t* line) {
    m_colorManager->RGBToLineArt(line, m_samples.data(), m_width, m_threshold);
    return WriteSamples();
}

ScanStatus CCMYKLineHandler::ProcessLine(std::uint16_t* line) {
    m_colorManager->RGBToCMYK(kSourceDestination, line, m_samples.data(), m_width);
    return WriteSamples();
}

std::unique_ptr<CLineHandler> MakeOutputHandler(const CImageCorrection& correction, std::int32_t width,
                                                CColorServices* colorManager, CStream* output,
                                                bool makesJpeg) {
    switch (correction.GetMode()) {
        case kModeRGB:
            return std::make_unique<CRGBLineHandler>(width, colorManager, output);
        case kModeRGB16:
            return std::make_unique<CRGB16LineHandler>(width, colorManager, output);
        case kModeGray:
            return std::make_unique<CGrayLineHandler>(width, colorManager, output);
        case kModeLineArt:
            return std::make_unique<CLineArtLineHandler>(width, colorManager, output,
                                                         correction.GetThreshold());
        case kModeCMYK:
            // The flag matters in this mode alone. The last argument sets m_showsPrint, and the
            // line then leaves as three bytes for each pixel instead of four.
            if (makesJpeg) return std::make_unique<CRGBLineHandler>(width, colorManager, output, true);
            return std::make_unique<CCMYKLineHandler>(width, colorManager, output);
        case kModeGray16:
            return std::make_unique<CGray16LineHandler>(width, colorManager, output);
        default:
            return std::make_unique<CLineHandler>(width, output);
    }
}
