// The last handlers of a chain: each turns 14-bit lines into the pixels of one output type and writes them.
// They write to their stream unconditionally, and overwrite the line on the way.
#pragma once

#include <vector>

#include "engine/pipeline/line_handler.h"

class CColorServices;
class CImageCorrection;

class CRGBLineHandler : public CLineHandler {
public:
    CRGBLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    std::vector<std::uint8_t> m_bytes;
};

// In the stream's byte order. Passes the line on too.
class CRGB16LineHandler : public CLineHandler {
public:
    // Previews and thumbnails keep the colours of their lines (convert false).
    CRGB16LineHandler(std::int32_t width, CColorServices* colorManager, CStream* output, bool convert = true);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    bool m_convert;
    std::vector<std::uint16_t> m_samples;
};

class CGrayLineHandler : public CLineHandler {
public:
    CGrayLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    std::vector<std::uint8_t> m_bytes;
};

// Big-endian whatever the stream's byte order is.
class CGray16LineHandler : public CLineHandler {
public:
    CGray16LineHandler(std::int32_t width, CColorServices* colorManager, CStream* output);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    std::vector<std::uint16_t> m_samples;
};

// One bit for each pixel, set where it is lighter than the threshold, which is an 8-bit level.
class CLineArtLineHandler : public CLineHandler {
public:
    CLineArtLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output,
                        std::uint16_t threshold);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    std::uint16_t m_threshold;
    std::vector<std::uint8_t> m_bits;
};

class CCMYKLineHandler : public CLineHandler {
public:
    CCMYKLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output);
    std::int16_t ProcessLine(std::uint16_t* line) override;

private:
    CColorServices* m_colorManager;
    std::vector<std::uint8_t> m_inks;
};

// The handler for the correction's output type; the one that writes lines as they are for an unknown type.
std::unique_ptr<CLineHandler> MakeOutputHandler(const CImageCorrection& correction, std::int32_t width,
                                                CColorServices* colorManager, CStream* output);
