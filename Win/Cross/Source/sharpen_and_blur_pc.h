#pragma once

#include "engine/pipeline/sharpen_and_blur.h"

// Sharpening whose two passes use the vector instructions of Intel's processors while colours are blurred,
// which filters three planes. A blurred level may differ by one from the plain way's.
class CSharpenAndBlurPC : public CSharpenAndBlur {
public:
    using CSharpenAndBlur::CSharpenAndBlur;

    // Chosen for the processor that is there, unless somebody says what it has.
    void SelectPaths(std::uint32_t features, bool isIntel);

protected:
    void HorizontalPass(RingLine& line) override;
    void VerticalPass() override;

private:
    static AverageLines ChooseVectors(std::uint32_t features, bool isIntel);
    static AverageLines GetProcessorsVectors();
    bool UsesVectors() const;

    // Null for the plain way.
    AverageLines m_averageLines = GetProcessorsVectors();
};
