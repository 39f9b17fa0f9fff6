// Does what a CLineCorrection into a stream does, with the same bytes, on all cores: it collects a batch of
// lines, and corrects it in bands while the batch before it is written. Its memory depends on the width only.
// No thread of it runs between two calls, so the caller may handle messages then.
#pragma once

#include <memory>
#include <vector>

#include "engine/pipeline/lines/line_stage.h"

class CImageData;
class CPixelCorrection;
class CStream;

class CBandCorrection : public CLineStage {
public:
    CBandCorrection(std::int32_t width, CImageData& imageData, CStream& output, float noiseLevel,
                    CPixelCorrection* preTransform);
    ~CBandCorrection() override;

    std::optional<ScanStatus> ProcessLine(const std::uint16_t* source) override;
    ScanStatus Flush() override;

private:
    class Band;

    std::uint16_t* GetLine(std::int32_t index) const { return m_lines.get() + index * m_lineSamples; }
    void Append(const std::uint16_t* line);
    void CorrectBatch();
    void WriteBatch();

    CImageData& m_imageData;
    CStream& m_output;
    CPixelCorrection* const m_preTransform;
    const float m_noiseLevel;
    const std::int32_t m_width;
    const std::size_t m_lineSamples;
    std::vector<std::unique_ptr<Band>> m_bands;
    // The lines above and below a band that sharpening needs.
    std::int32_t m_margin;
    // The batch with its margins.
    std::int32_t m_capacity;
    std::unique_ptr<std::uint16_t[]> m_lines;
    std::int32_t m_lineCount = 0;
    bool m_hasBegun = false;
    bool m_hasTransform = false;
};
