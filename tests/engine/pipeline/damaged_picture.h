// A smooth picture with film grain, as it was taken and with what dirt does to it: specks, a hair, a scratch.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

struct Picture {
    std::int32_t width;
    std::int32_t height;
    // 14-bit samples, three for each pixel: with the dirt and without it.
    std::vector<std::uint16_t> samples;
    std::vector<std::uint16_t> clean;
    // How much light the dirt lets through at each pixel.
    std::vector<float> opacity;

    std::uint16_t* Line(std::int32_t y) { return samples.data() + std::size_t(y) * 3 * width; }
    const std::uint16_t* Line(std::int32_t y) const { return samples.data() + std::size_t(y) * 3 * width; }
    float& Opacity(std::int32_t y, std::int32_t x) { return opacity[std::size_t(y) * width + x]; }

    // Puts a round speck on the picture that lets a part of the light through. Its edge is a pixel wide.
    void Darken(double x, double y, double radius, double transmission) {
        const auto first = [&](double middle) {
            return std::max(0, static_cast<std::int32_t>(middle - radius - 1));
        };
        const auto last = [&](double middle, std::int32_t size) {
            return std::min(size - 1, static_cast<std::int32_t>(middle + radius + 2));
        };
        for (std::int32_t row = first(y); row <= last(y, height); ++row) {
            for (std::int32_t column = first(x); column <= last(x, width); ++column) {
                const double covered = std::clamp(radius + 0.5 - std::hypot(column - x, row - y), 0.0, 1.0);
                float& light = Opacity(row, column);
                light = std::min(light, static_cast<float>(1 - covered * (1 - transmission)));
                const std::size_t pixel = 3 * (std::size_t(row) * width + column);
                for (std::size_t i = pixel; i < pixel + 3; ++i) {
                    samples[i] = static_cast<std::uint16_t>(clean[i] * light);
                }
            }
        }
    }
};

// Grain is wider than a pixel, and partly the same in all channels.
class Grain {
public:
    Grain(std::int32_t width, std::int32_t height, double strength) : m_width(width + 1) {
        std::mt19937 random(7);
        std::normal_distribution<double> noise(0, strength);
        m_noise.resize(std::size_t(m_width) * (height + 1));
        for (auto& values : m_noise) {
            for (double& value : values) {
                value = noise(random);
            }
        }
    }
    double Get(std::int32_t x, std::int32_t y, std::size_t channel) const {
        return 0.7 * (GetLayer(x, y, channel) + GetLayer(x, y, 3));
    }

private:
    double GetLayer(std::int32_t x, std::int32_t y, std::size_t layer) const {
        const auto* const noise = &m_noise[std::size_t(y) * m_width + x];
        return (noise[0][layer] + noise[1][layer] + noise[m_width][layer] + noise[m_width + 1][layer]) / 2;
    }

    std::int32_t m_width;
    std::vector<std::array<double, 4>> m_noise;
};

inline Picture MakeGrainyPicture(std::int32_t width, std::int32_t height, double grainStrength) {
    Picture picture{width, height, {}, {}, std::vector<float>(std::size_t(width) * height, 1.0f)};
    const Grain grain(width, height, grainStrength);
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x) {
            const double u = static_cast<double>(x) / width;
            const double v = static_cast<double>(y) / height;
            const double light[3] = {5000 + 6000 * u, 8000 + 3000 * std::sin(3 * v + u), 11000 - 5000 * v};
            for (std::size_t channel = 0; channel < 3; ++channel) {
                const double value = std::clamp(light[channel] + grain.Get(x, y, channel), 0.0, 16383.0);
                picture.clean.push_back(static_cast<std::uint16_t>(value));
            }
        }
    }
    picture.samples = picture.clean;
    return picture;
}

inline void AddDirt(Picture& picture) {
    std::mt19937 random(11);
    std::uniform_real_distribution<double> any(0, 1);
    for (std::int32_t i = 0; i < picture.width * picture.height / 9000; ++i) {
        const double x = any(random) * picture.width;
        const double y = any(random) * picture.height;
        const double radius = 0.6 + 3.5 * any(random) * any(random);
        picture.Darken(x, y, radius, 0.2 + 0.5 * any(random));
    }
    // A curled hair, and a faint scratch from top to bottom.
    for (double t = 0; t < 1; t += 0.0005) {
        picture.Darken(picture.width * (0.15 + 0.6 * t), picture.height * (0.35 + 0.25 * std::sin(7 * t)),
                       1.8, 0.35);
    }
    for (double y = 0; y < picture.height; y += 0.5) {
        picture.Darken(picture.width * 0.8 + y * 0.02, y, 0.7, 0.75);
    }
}
