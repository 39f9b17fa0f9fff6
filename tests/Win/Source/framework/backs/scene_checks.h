// Compares a developed picture of a simulated back with the scene.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "platform/image/raster_image.h"
#include "simulators/back/simulated_back.h"
#include "simulators/scene/test_cards.h"

// The 8-bit level that the default tone curve gives to light of the scene, in a well exposed picture.
inline double GetToneOf(double light) {
    const double exposed = std::min(0.55 * light, 1.0);
    return 255 * std::pow(exposed, 1 / (2.02 + 11.08 * exposed));
}

// A picture, or a part of one that begins at (left, top) of the whole.
struct ScenePicture {
    ScenePicture(ImagePixels image) : pixels(std::move(image)), width(pixels.width), height(pixels.height) {}

    std::pair<int, int> Locate(ScenePoint point) const {
        const double unit = std::min(width, height);
        return {static_cast<int>(width / 2.0 + (point.x - 0.75) * unit) - left,
                static_cast<int>(height / 2.0 + (point.y - 0.5) * unit) - top};
    }
    int At(int x, int y, int channel) const {
        return pixels.samples.at(pixels.channels * (std::size_t(y) * pixels.width + x) + channel);
    }
    std::array<double, 3> GetMean(const ScenePatch& patch) const {
        const auto [centreX, centreY] = Locate(patch.centre);
        const int radius = static_cast<int>(0.5 * patch.radius * std::min(width, height));
        std::array<double, 3> mean{};
        for (int y = centreY - radius; y <= centreY + radius; ++y) {
            for (int i = 0; i < 3 * (2 * radius + 1); ++i)
                mean[i % 3] += At(centreX - radius + i / 3, y, i % 3) / std::pow(2 * radius + 1, 2);
        }
        return mean;
    }

    // How coloured the Siemens star is on average. It has no colour of its own, so this tells how well the
    // three channels lie on each other.
    double GetFringeInStar() const {
        const auto [centreX, centreY] = Locate(kStarCentre);
        const int radius = static_cast<int>(kStarRadius * std::min(width, height));
        double fringe = 0;
        for (int y = -radius; y < radius; ++y) {
            for (int x = -radius; x < radius; ++x) {
                const auto [least, most] =
                    std::minmax({At(centreX + x, centreY + y, 0), At(centreX + x, centreY + y, 1),
                                 At(centreX + x, centreY + y, 2)});
                fringe += most - least;
            }
        }
        return fringe / (4 * radius * radius);
    }

    ImagePixels pixels;
    int width;
    int height;
    int left = 0;
    int top = 0;
};

// The picture is in wide-gamut RGB. Strong colours are less exact, since the host bends them.
inline void ExpectChart(const ScenePicture& picture, double exposure = 1) {
    ASSERT_FALSE(picture.pixels.samples.empty());
    std::ostringstream wrong;
    for (int i = 0; i < kChartPatches; ++i) {
        const ScenePatch patch = GetChartPatch(i);
        const auto [r, g, b] = patch.colour;
        const double wide[] = {0.7152 * r + 0.2848 * g, g, 0.0412 * g + 0.9588 * b};
        const std::array<double, 3> mean = picture.GetMean(patch);
        for (int channel = 0; channel < 3; ++channel) {
            const double error = mean[channel] - GetToneOf(exposure * wide[channel]);
            if (std::abs(error) > (i < kFirstGreyPatch ? 26 : 4))
                wrong << " " << i << "RGB"[channel] << " " << error;
        }
    }
    EXPECT_EQ(wrong.str(), "") << "these patches are off";
}

// Where the picture is smooth around a defect of the sensor, it is smooth at the defect too.
inline void ExpectNoDefects(const ScenePicture& picture, const CSimulatedBack& back, int rotation) {
    const SensorModel& sensor = back.GetSensorModel();
    const double scale =
        double(std::max(picture.width, picture.height)) / std::max(sensor.optics.width, sensor.optics.height);
    const auto getRange = [&](int centreX, int centreY, int from, int to, int channel) {
        int least = 255, most = 0;
        for (int y = -to; y <= to; ++y) {
            for (int x = -to; x <= to; ++x) {
                if (std::max(std::abs(x), std::abs(y)) < from) continue;
                least = std::min(least, picture.At(centreX + x, centreY + y, channel));
                most = std::max(most, picture.At(centreX + x, centreY + y, channel));
            }
        }
        return most - least;
    };
    int checked = 0;
    for (const SensorDefect& defect : back.GetDefects()) {
        double u = defect.column - sensor.left - sensor.optics.width / 2.0 + 0.5;
        double v = defect.row - sensor.top - sensor.optics.height / 2.0 + 0.5;
        for (int turned = 0; turned < rotation; turned += 90)
            v = std::exchange(u, -v);
        const int x = static_cast<int>(picture.width / 2.0 + scale * u) - picture.left;
        const int y = static_cast<int>(picture.height / 2.0 + scale * v) - picture.top;
        const int reach = static_cast<int>(4 * scale);
        if (std::min({x, y, picture.pixels.width - x, picture.pixels.height - y}) <= 2 * reach) continue;
        for (int channel = 0; channel < 3; ++channel) {
            const int around = getRange(x, y, reach, 2 * reach, channel);
            if (around > 12) continue;
            ++checked;
            EXPECT_LE(getRange(x, y, 0, reach, channel), around + 8)
                << "defect of kind " << int(defect.kind) << " at " << x << ", " << y;
        }
    }
    EXPECT_TRUE(checked > 10 || back.GetDefects().empty());
}
