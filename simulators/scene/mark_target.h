#pragma once

#include <cmath>

#include "simulators/scene/scene.h"

// The focus calibration's sheet. On grey, marks of three 0.6 mm bars (dark, bright, dark) at some distance,
// for the 57 mm aperture.
class MarkTarget : public CScene {
public:
    explicit MarkTarget(float centimetres) : m_distance(centimetres) {}
    float GetWidth() const override { return 1; }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const float across = (first.x + i * step.x - 0.5f) * 5.7f + 10 * m_distance;
            const int bar = static_cast<int>(std::fmod(across, m_distance) / 0.06f);
            const float level = bar > 2 ? 0.45f : bar == 1 ? 1 : 0;
            pixels[i] = {level, level, level};
        }
    }

private:
    float m_distance;
};
