#pragma once

#include "Win/Cross/Source/system/processor.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"

// Sharpening whose two passes use hand-written SIMD instructions while colours are blurred, which filters
// three planes. A blurred level may differ by one from the plain way's.
class CSharpenAndBlurPC : public CSharpenAndBlur {
public:
    using CSharpenAndBlur::CSharpenAndBlur;

    // Chosen for the processor that is there, unless somebody says what it has.
    void SelectPaths(std::uint32_t features) { m_averageLines = ChooseVectors(features); }

protected:
    void HorizontalPass(RingLine& line) override;
    void VerticalPass() override;

private:
    static AverageLines ChooseVectors(std::uint32_t features);
    bool UsesVectors() const { return m_averageLines && BlursColors(); }

    // Null for the plain way.
    AverageLines m_averageLines = ChooseVectors(GetCPUFeatureFlags());
};
