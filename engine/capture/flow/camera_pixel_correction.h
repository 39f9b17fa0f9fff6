#pragma once

// Puts the camera's raw colour correction in front of an image's own corrections. It is a service aid and
// normally disabled. The capture controller owns it.

#include "engine/imagemodel/pixel_correction.h"

class CCamera;

class CCameraPixelCorrection : public CPixelCorrection {
public:
    // The camera is not owned and may be null.
    explicit CCameraPixelCorrection(CCamera* camera) : m_camera(camera) { SetEnabled(false); }

    std::int32_t Convert(const std::uint16_t* source, std::uint16_t* destination,
                         std::int32_t pixelCount) override;

private:
    CCamera* const m_camera;
};
