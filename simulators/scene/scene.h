// What all simulated devices look at: a picture that can be sampled at any resolution. Any thread may render.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

// Linear light with sRGB primaries, 0 to 1.
struct SceneColour {
    float red = 0;
    float green = 0;
    float blue = 0;

    float operator[](int channel) const { return channel == 0 ? red : channel == 1 ? green : blue; }
};

constexpr SceneColour operator+(SceneColour a, SceneColour b) {
    return {a.red + b.red, a.green + b.green, a.blue + b.blue};
}
constexpr SceneColour operator*(SceneColour a, SceneColour b) {
    return {a.red * b.red, a.green * b.green, a.blue * b.blue};
}
constexpr SceneColour operator*(SceneColour a, float factor) {
    return {a.red * factor, a.green * factor, a.blue * factor};
}
constexpr SceneColour Mix(SceneColour from, SceneColour to, float fraction) {
    return from * (1 - fraction) + to * fraction;
}

// From 0xRRGGBB in sRGB.
SceneColour FromSrgb(std::uint32_t colour);

// The unit is the scene's height, and y runs down: the scene covers (0, 0) to (GetWidth(), 1).
struct ScenePoint {
    float x = 0;
    float y = 0;
};

class CScene {
public:
    virtual ~CScene() = default;

    virtual float GetWidth() const = 0;
    // How far the picture goes on above and below, for those who look at more than the scene.
    virtual float GetReach() const { return 0; }
    // Pixel i is centred on first + i * step. Edges are antialiased for pixels of the step's size, and points
    // beyond its reach continue its border.
    virtual void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const = 0;
};

// A mountain lake in the evening, 1.5 wide, with the test cards of test_cards.h on its shore.
std::shared_ptr<const CScene> GetDrawnScene();
// A PNG, JPEG or TIFF file in sRGB, by its host path. Throws std::runtime_error when it cannot be read.
std::shared_ptr<const CScene> LoadScene(const std::string& path);
