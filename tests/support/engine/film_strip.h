#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

// Lines of a film strip that lies lengthwise in the scanner: a gap, a frame, a gap and so on, with bright
// light on both sides of the film. Levels have 14 bits.
struct FilmStrip {
    enum Kind { kPositive, kColorNegative, kBlackAndWhite };

    Kind kind = kColorNegative;
    // In pixels.
    std::int32_t width = 400;
    std::int32_t leftEdge = 40;
    std::int32_t rightEdge = 360;
    // In lines. The first gap reaches from the start of the scan to the first frame.
    std::int32_t gapLength = 24;
    std::int32_t frameLength = 420;

    bool IsFrame(std::int32_t y) const { return y % (gapLength + frameLength) >= gapLength; }

    std::vector<std::uint16_t> MakeLine(std::int32_t y) const {
        std::mt19937 random(static_cast<std::uint32_t>(y));
        std::normal_distribution<double> grain(0, 0.004);
        std::vector<std::uint16_t> line;
        for (std::int32_t x = 0; x < width; ++x) {
            const bool isFilm = x >= leftEdge && x < rightEdge;
            for (std::size_t channel = 0; channel < 3; ++channel) {
                const double level =
                    isFilm ? GetBase()[channel] * (GetLight(x, y, channel) + grain(random)) : 16200;
                line.push_back(static_cast<std::uint16_t>(std::clamp(level, 0.0, 16383.0)));
            }
        }
        return line;
    }

private:
    // What the film lets through where nothing is on it. Unexposed slides are black.
    std::array<double, 3> GetBase() const {
        if (kind == kColorNegative) return {10000, 5250, 2750};
        return {11000, 11000, 11000};
    }
    // The fraction of that light which passes at a place.
    double GetLight(std::int32_t x, std::int32_t y, std::size_t channel) const {
        if (!IsFrame(y)) return kind == kPositive ? 0.006 : 1;
        const double color = kind == kBlackAndWhite ? 0 : 1.5 * static_cast<double>(channel);
        const double shapes = std::sin(x * 0.05 + color) * std::sin(y * 0.03 + color);
        const double blocks = (x / 30 + y / 30) % 2 == 0 ? 0.15 : 0;
        const double light = 0.45 + 0.28 * shapes + blocks;
        // Slides have deep shadows.
        return kind == kPositive ? light * light * light : light;
    }
};
