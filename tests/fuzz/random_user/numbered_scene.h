// Scenes that can be told apart in any picture of them, whatever was done to it.
#pragma once

#include "simulators/scene/drawing.h"
#include "tests/fuzz/random_user/picture_user.h"

// Fields of strong colours that no other number has, over the drawn scene.
class NumberedScene final : public CScene {
public:
    explicit NumberedScene(int number, bool isGray = false)
        : m_number(static_cast<std::uint32_t>(number)), m_isGray(isGray) {}

    float GetWidth() const override { return m_drawn->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        m_drawn->Render(first, step, pixels);
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto index = static_cast<float>(i);
            pixels[i] =
                Mix(pixels[i], GetColour({first.x + index * step.x, first.y + index * step.y}), 0.75f);
        }
    }
    SceneColour GetColour(ScenePoint point) const {
        constexpr float fieldsInHeight = 5;
        const auto column = static_cast<std::uint32_t>((point.x + 1) * fieldsInHeight);
        const auto row = static_cast<std::uint32_t>((point.y + 1) * fieldsInHeight);
        const std::uint32_t seed = Hash(m_number, 64 * row + column);
        if (m_isGray) return SceneColour{1, 1, 1} * (0.1f + 0.9f * Random(seed, 1));
        return {0.1f + 0.9f * Random(seed, 1), 0.1f + 0.9f * Random(seed, 2), 0.1f + 0.9f * Random(seed, 3)};
    }

private:
    const std::uint32_t m_number;
    const bool m_isGray;
    const std::shared_ptr<const CScene> m_drawn = GetDrawnScene();
};

// What a slide holder shows when a black and white negative of the scene lies in it.
class BlackWhiteNegative final : public CScene {
public:
    explicit BlackWhiteNegative(std::shared_ptr<const CScene> scene) : m_scene(std::move(scene)) {}

    float GetWidth() const override { return m_scene->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override;

private:
    const std::shared_ptr<const CScene> m_scene;
};

// A mount without a slide: so much light passes that neither grain nor dust shows.
class EmptyMount final : public CScene {
public:
    float GetWidth() const override { return GetDrawnScene()->GetWidth(); }
    void Render(ScenePoint, ScenePoint, std::span<SceneColour> pixels) const override {
        std::ranges::fill(pixels, SceneColour{20, 20, 20});
    }
};

// The colours that a camera sees through a picture's fields, whose places `toScene` tells.
Fields GetFieldsOfScene(int number, const std::function<ScenePoint(Fraction)>& toScene, bool isGray = false);

// 1 for the same fields, also in other colours.
double Correlate(const Fields& first, const Fields& second);
double CorrelateInAnyOrientation(const Fields& first, const Fields& second);

struct FoundScene {
    int number = -1;
    double likeness = -1;
};
// Of those below `count`.
FoundScene FindScene(const Fields& fields, int count, bool isGray = false);
