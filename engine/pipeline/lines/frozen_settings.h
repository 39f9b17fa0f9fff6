// The settings of an image as they were when this was made, for a thread that draws while the user goes on
// changing the image's own. Nothing of it changes; the colour manager, which every thread may use at any
// time, is the image's.
#pragma once

#include <memory>

#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/lines/line_settings.h"

class CFrozenSettings final : public CLineSettings {
public:
    // On the thread that changes the settings, whose corrections are prepared. They must outlive this, since
    // they make the filters.
    explicit CFrozenSettings(const CLineSettings& settings);
    ~CFrozenSettings() override;

    CColorServices* GetColorManager() const override { return m_colorManager; }
    const CImageCorrection* GetCorrection() const override { return m_correction.get(); }
    const CImageDescription* GetDescription() const override { return &m_description; }
    CPixelCorrection* GetPreConverter() const override { return m_preConverter; }
    float GetNoiseLevel() const override { return m_noiseLevel; }
    std::unique_ptr<CSharpenAndBlur> MakeSharpenFilter(const FilterJob& job) const override;
    bool SharpensByResolution() const override { return m_sharpensByResolution; }

private:
    const CLineSettings& m_origin;
    CColorServices* const m_colorManager;
    const std::unique_ptr<const CImageCorrection> m_correction;
    const CImageDescription m_description;
    CPixelCorrection* const m_preConverter;
    const float m_noiseLevel;
    const bool m_sharpensByResolution;
};
