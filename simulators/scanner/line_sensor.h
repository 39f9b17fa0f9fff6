// The simulated scanner's zoom lens and its trilinear sensor.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "simulators/scene/scene.h"

// A thin lens. The zoom motor moves it, the focus motor moves the sensor: their difference sets the
// magnification, and moving both together shifts the plane that is sharp.
struct Lens {
    double zoomOrigin;
    double focusOrigin;

    // The positions at which the holder's plane is sharp.
    std::int32_t GetZoom(double resolution) const;
    std::int32_t GetFocus(double resolution) const;
    // Pixels per inch, in the plane that is sharp and on film that lies so many steps beside it.
    double GetResolution(std::int32_t zoom, std::int32_t focus) const;
    double GetScale(std::int32_t zoom, std::int32_t focus, double defocus) const;
    // How far the sharp plane is from the holder's, in motor steps.
    double GetPlane(std::int32_t zoom, std::int32_t focus) const;
};

// The light of one line, as the lens brings it to the sensor: a box blur whose radius, in pixels, need not be
// whole.
void BlurLine(std::span<SceneColour> pixels, float radius, std::vector<SceneColour>& scratch);

// Every pixel has a gain and a dark level of its own, the lamp falls off to both ends, and the first pixels
// are masked. With a take above 1 that many pixels are binned.
class CLineSensor {
public:
    static constexpr int kPixels = 8016;
    static constexpr int kMaskedPixels = 24;
    // Between the rows of two colours.
    static constexpr int kRowDistance = 12;

    CLineSensor() { SetTake(1); }
    void SetTake(int take);

    // Three 14-bit samples a pixel, from the binned pixel `first` on. Each colour has its own line of light;
    // exposure 1 brings white to about 14000.
    void Expose(int first, const std::array<const SceneColour*, 3>& light, float exposure,
                std::span<std::uint16_t> samples);

private:
    int m_take = 0;
    std::vector<float> m_gains;
    std::vector<float> m_darkLevels;
    std::uint32_t m_lines = 0;
};
