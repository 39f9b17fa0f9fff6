// The steps of the way from one profile to another, for many colours at once. They give what Little CMS gives
// for one colour after the other, many times quicker.
#pragma once

#include <lcms2.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/colour/color_transform.h"

// Colours side by side, channel by channel, from 0 to 1. Steps may work on whole vectors: what lies after
// the last colour means nothing.
class ColorBlock {
public:
    static constexpr std::int32_t kSize = 256;

    void Read(std::span<const ColorRecord> colors);
    void Write(std::span<ColorRecord> colors) const;

    alignas(32) float channels[4][kSize];
};

class CTransformStep {
public:
    virtual ~CTransformStep() = default;
    virtual void Apply(ColorBlock& colors, std::int32_t count) const = 0;
};

using TransformSteps = std::vector<std::unique_ptr<const CTransformStep>>;

// Empty when there is a step of a kind that only rare profiles have.
TransformSteps MakeTransformSteps(const cmsPipeline& pipeline);
