// Renders the preview: takes rows from a 16-bit buffer, brings them to the size of the view and draws them
// through the image's settings.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/pipeline/view/image_converter.h"

class CBitMap32Buffer;
class CIntegralDownsizer;
class CLineCorrection;
class CLineSettings;
class CPreviewLineHandler;
class CResize;

class CImageConverterOffscreen : public CImageConverter {
public:
    // The settings stay the caller's. While they change, no rendering may run.
    explicit CImageConverterOffscreen(const CLineSettings& settings);
    ~CImageConverterOffscreen() override;

    CXRect ImageToOffscreenRect(const CXRect& rect) const override;
    CXRect OffscreenToImageRect(const CXRect& rect) const override;

    // Between two renderings.
    void SetSettings(const CLineSettings& settings);
    // Three samples for each pixel, 14-bit values shifted left by 2. Buffer, bitmap and mask stay the
    // caller's; null for none.
    void SetSource(const CXRect& rect, const std::uint16_t* pixels);
    void SetDestination(const CXRect& rect, std::int32_t stride, std::uint8_t* bits,
                        const CBitMap32Buffer* mask);

protected:
    void UpdateRect(const CXRect& rect) override;

private:
    // The rows of a rendering, in the size of the view.
    class RowSource;

    void BuildChain(std::int32_t width);
    bool IsSideways() const;
    // The view's rectangle before mirroring and rotation, and the way back.
    CXRect ToUprightRect(CXRect rect) const;
    CXRect FromUprightRect(CXRect rect) const;
    CXRect GetUprightView() const;
    double GetRatio() const;

    const CLineSettings* m_settings;
    // The longest line that the chain takes; 0 while there is none for these settings.
    std::int32_t m_chainWidth = 0;
    std::unique_ptr<CLineCorrection> m_correction;
    // Belongs to the correction.
    CPreviewLineHandler* m_previewHandler = nullptr;
    std::unique_ptr<CIntegralDownsizer> m_downsizer;
    std::unique_ptr<CResize> m_resizer;
    const CBitMap32Buffer* m_mask = nullptr;
    std::uint8_t* m_bits = nullptr;
    std::int32_t m_stride = 0;
    const std::uint16_t* m_source = nullptr;
    std::vector<std::uint16_t> m_sourceLine;
    std::vector<std::uint16_t> m_line;
};
