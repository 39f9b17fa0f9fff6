// Sharpens the lightness of an image line by line, and blurs its colour noise. A finished line needs the
// lines below it, so the filter holds some back: after the last line of the image its owner passes that line
// again GetDelayLines() times. One thread uses a filter.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/pipeline/filters/sharpening_tables.h"

class CColorServices;
class CImageCorrection;
class CLineSettings;

class CSharpenAndBlur {
public:
    // The strength scales the radius.
    CSharpenAndBlur(CColorServices* colorManager, std::int32_t width, const CImageCorrection* correction,
                    const CLineSettings* settings, float noiseLevel, float strength);
    // For raw camera data. The limits are 14-bit levels.
    CSharpenAndBlur(std::uint16_t darkLimit, std::int32_t amount, CColorServices* colorManager,
                    std::int32_t width, std::uint16_t noiseLimit, float sharpSigma);
    virtual ~CSharpenAndBlur();
    CSharpenAndBlur(const CSharpenAndBlur&) = delete;
    CSharpenAndBlur& operator=(const CSharpenAndBlur&) = delete;

    // Takes the settings again and begins a new image.
    void Setup(CColorServices* colorManager, std::int32_t width, const CImageCorrection* correction,
               const CLineSettings* settings, float noiseLevel, float strength);
    // True when the destination holds a finished line.
    bool ProcessLine(const std::uint16_t* source, std::uint16_t* destination);
    std::int32_t GetDelayLines() const { return IsActive() ? m_kernels.radius : 0; }

protected:
    // A line on its way: what is filtered, in a plane for each channel with the edge pixels repeated on both
    // sides, the same after the horizontal pass, and what the finished line is made from.
    struct RingLine {
        std::array<std::vector<std::uint16_t>, 3> planes;
        std::array<std::vector<std::uint16_t>, 3> filteredPlanes;
        // The input line, or the pixels' intensities while colours are blurred.
        std::vector<std::uint16_t> base;
    };

    // Both passes form the weighted mean of some lines, sample by sample. A derived class may have a quicker
    // way to do that.
    using AverageLines = void (*)(const std::uint16_t* const* lines, const SharpeningKernels::Taps& taps,
                                  std::int32_t count, std::uint16_t* output);
    virtual void HorizontalPass(RingLine& line);
    virtual void VerticalPass();
    void FilterHorizontally(RingLine& line, AverageLines averageLines) const;
    void FilterVertically(AverageLines averageLines);
    bool BlursColors() const { return m_blurSigma > 0; }

private:
    bool IsActive() const { return m_amount != 0 || BlursColors(); }
    std::int32_t GetPlaneCount() const { return BlursColors() ? 3 : 1; }
    const SharpeningKernels::Taps& GetTaps(std::int32_t plane) const {
        return plane == 0 ? m_kernels.sharp : m_kernels.blur;
    }
    void BuildTables(std::uint16_t darkLimit, std::uint16_t noiseLimit, bool negative);
    void BeginImage(std::int32_t width);
    void TakeLine(const std::uint16_t* source, RingLine& line);
    void SplitColors(const std::uint16_t* source, RingLine& line);
    void FinishLine(const RingLine& line, std::uint16_t* destination);
    void JoinColors(const RingLine& line, std::uint16_t* destination);

    CColorServices* m_colorManager = nullptr;
    // In per cent; 0 does not sharpen, less softens.
    std::int32_t m_amount = 0;
    float m_sharpSigma = 0;
    float m_blurSigma = 0;
    SharpeningKernels m_kernels;
    std::vector<std::int16_t> m_amountTable;
    // Empty when all differences count in full.
    std::vector<std::uint8_t> m_noiseRamp;

    std::int32_t m_width = 0;
    std::vector<RingLine> m_ring;
    std::int32_t m_position = 0;
    std::int64_t m_linesTaken = 0;
    std::array<std::vector<std::uint16_t>, 3> m_blurred;
    // How strongly each pixel is sharpened, and by how much that changes it.
    std::vector<std::int16_t> m_amounts;
    std::vector<std::uint8_t> m_noiseWeights;
    std::vector<std::int16_t> m_changes;
    // Luminance and two colour shares for each pixel, as the colour manager gives and takes them.
    std::vector<std::uint16_t> m_triples;
};
