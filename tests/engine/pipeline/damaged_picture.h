// A smooth picture with film grain, as it was taken and with what dirt does to it: specks, a hair, a scratch.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

struct Picture {
    std::int32_t width;
    std::int32_t height;
    // 14-bit samples, three for each pixel.
    std::vector<std::uint16_t> samples;

    std::uint16_t* Line(std::int32_t y) { return samples.data() + std::size_t(y) * 3 * width; }
    const std::uint16_t* Line(std::int32_t y) const { return samples.data() + std::size_t(y) * 3 * width; }

    // Lets through only a part of the light at a place, fading over the given distance from its middle.
    void Darken(double x, double y, double radius, double transmission) {
        const double reach = radius + 1;
        for (std::int32_t row = std::max(0, int(y - reach)); row <= std::min(height - 1, int(y + reach) + 1);
             ++row) {
            for (std::int32_t column = std::max(0, int(x - reach));
                 column <= std::min(width - 1, int(x + reach) + 1); ++column) {
                const double inside = std::clamp(radius + 0.5 - std::hypot(column - x, row - y), 0.0, 1.0);
                for (std::int32_t channel = 0; channel < 3; ++channel) {
                    std::uint16_t& sample = Line(row)[3 * column + channel];
                    const double darkened = 1 - inside * (1 - transmission);
                    if (darkened < Opacity(row, column)) {
                        sample = static_cast<std::uint16_t>(
                            clean[std::size_t(row) * 3 * width + 3 * column + channel] * darkened);
                    }
                }
                Opacity(row, column) = std::min(Opacity(row, column), float(1 - inside * (1 - transmission)));
            }
        }
    }
    float& Opacity(std::int32_t y, std::int32_t x) { return opacity[std::size_t(y) * width + x]; }

    std::vector<std::uint16_t> clean;
    std::vector<float> opacity;
};

inline Picture MakeGrainyPicture(std::int32_t width, std::int32_t height, double grain) {
    Picture picture{width, height, {}, {}, {}};
    picture.samples.resize(std::size_t(3) * width * height);
    std::mt19937 random(7);
    std::normal_distribution<double> noise(0, grain);
    // Grain is wider than a pixel and partly the same in all channels.
    std::vector<double> raw(std::size_t(4) * (width + 1) * (height + 1));
    for (double& value : raw)
        value = noise(random);
    const auto grainAt = [&](int x, int y, int c) {
        const auto at = [&](int i, int j) {
            return raw[std::size_t(4) * ((y + j) * (width + 1) + x + i) + c];
        };
        return (at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1)) / 2;
    };
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x) {
            const double u = double(x) / width;
            const double v = double(y) / height;
            const double light[3] = {5000 + 6000 * u, 8000 + 3000 * std::sin(3 * v + u), 11000 - 5000 * v};
            for (std::int32_t c = 0; c < 3; ++c) {
                const double value = light[c] + 0.7 * grainAt(x, y, 3) + 0.7 * grainAt(x, y, c);
                picture.Line(y)[3 * x + c] = static_cast<std::uint16_t>(std::clamp(value, 0.0, 16383.0));
            }
        }
    }
    picture.clean = picture.samples;
    picture.opacity.assign(std::size_t(width) * height, 1.0f);
    return picture;
}

inline void AddDirt(Picture& picture) {
    std::mt19937 random(11);
    std::uniform_real_distribution<double> any(0, 1);
    for (int i = 0; i < picture.width * picture.height / 9000; ++i) {
        picture.Darken(any(random) * picture.width, any(random) * picture.height,
                       0.6 + 3.5 * any(random) * any(random), 0.2 + 0.5 * any(random));
    }
    // A curled hair.
    for (double t = 0; t < 1; t += 0.0005) {
        picture.Darken(picture.width * (0.15 + 0.6 * t), picture.height * (0.35 + 0.25 * std::sin(7 * t)),
                       1.8, 0.35);
    }
    // A faint scratch from top to bottom.
    for (double y = 0; y < picture.height; y += 0.5) {
        picture.Darken(picture.width * 0.8 + y * 0.02, y, 0.7, 0.75);
    }
}
