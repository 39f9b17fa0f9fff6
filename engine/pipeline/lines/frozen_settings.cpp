/*
 * Keeps a frozen correction, a copy of the description and plain values, but shares the colour
 * manager and the pre-converter. Filters are still made by the original settings, from the job
 * that is handed in.
 */
#include "engine/pipeline/lines/frozen_settings.h"

#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"

CFrozenSettings::CFrozenSettings(const CLineSettings& settings)
    : m_origin(settings),
      m_colorManager(settings.GetColorManager()),
      m_correction(settings.GetCorrection()->Freeze()),
      m_description(*settings.GetDescription()),
      m_preConverter(settings.GetPreConverter()),
      m_noiseLevel(settings.GetNoiseLevel()),
      m_sharpensByResolution(settings.SharpensByResolution()) {}

CFrozenSettings::~CFrozenSettings() = default;

std::unique_ptr<CSharpenAndBlur> CFrozenSettings::MakeSharpenFilter(const FilterJob& job) const {
    return m_origin.MakeSharpenFilter(job);
}
