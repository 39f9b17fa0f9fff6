// The mountain lake. Outlines are lookup tables of heights and textures come from one tile of fractal noise,
// so a pixel costs a few lookups and its edges are sharp at any resolution.
#include <cmath>
#include <vector>

#include "simulators/scene/drawing.h"
#include "simulators/scene/scene.h"
#include "simulators/scene/test_cards.h"

// Takes 0xRRGGBB and undoes the sRGB curve, so that colours are mixed as amounts of light. A level
// of 0x80 is 0.502 and becomes about 0.216; levels up to 10 fall on the straight part of the
// curve.
SceneColour FromSrgb(std::uint32_t colour) {
    const auto linear = [colour](int shift) {
        const float level = static_cast<float>(colour >> shift & 0xFF) / 255;
        return level <= 0.04045f ? level / 12.92f : std::pow((level + 0.055f) / 1.055f, 2.4f);
    };
    return {linear(16), linear(8), linear(0)};
}

namespace {

constexpr float kWidth = 1.5f;
// More sky and more meadow.
constexpr float kReach = 0.25f;
// Heights grow downwards: the picture runs from 0 at the top to 1 at the bottom, so a smaller y is
// higher up.
constexpr float kWaterline = 0.62f;
constexpr ScenePoint kSun = {1.06f, 0.405f};

// Value noise, 0 to 1.
float Noise(float x, std::uint32_t seed) {
    const float cell = std::floor(x);
    // The detour through a signed integer matters for negative cells: converting a negative float
    // straight to unsigned is undefined, while the signed value wraps.
    const auto index = static_cast<std::uint32_t>(static_cast<std::int32_t>(cell));
    return std::lerp(Random(index, seed), Random(index + 1, seed), x - cell);
}

// About -1 to 1.
float FractalNoise(float x, std::uint32_t seed, int octaves) {
    float sum = 0, weight = 1;
    // Octave weights 1, 0.5, 0.25 and so on add up to less than 2, and each term is within 0.5 of
    // zero, which gives the range. Each octave uses the next seed, so callers must leave room:
    // seed 10 with 8 octaves takes 10 to 17.
    for (int octave = 0; octave < octaves; ++octave, x *= 2.1f, weight *= 0.5f)
        sum += weight * (Noise(x, seed + static_cast<std::uint32_t>(octave)) - 0.5f);
    return sum;
}

// Fractal noise around 0.5 that repeats with a period of 1.
class Texture {
public:
    Texture() : m_values(kSize * kSize, 0.5f) {
        float weight = 0.5f;
        // Six octaves, from 4 to 128 cells across. Doubling keeps the cell count a divisor of
        // kSize, which AddOctave needs for whole cell sizes.
        for (std::uint32_t cells = 4; cells < kSize; cells *= 2, weight *= 0.56f)
            AddOctave(cells, weight);
    }

    float operator()(float x, float y) const {
        // The offset makes coordinates down to -64 positive, so that the casts below round down,
        // and as a whole number of periods it doesn't move the pattern. For -0.25 the column is
        // 16320, which At wraps to 192, the same as for 0.75.
        x = (x + 64) * kSize;
        y = (y + 64) * kSize;
        const int left = static_cast<int>(x), top = static_cast<int>(y);
        const float across = x - static_cast<float>(left), down = y - static_cast<float>(top);
        const float upper = At(left, top) + across * (At(left + 1, top) - At(left, top));
        const float lower = At(left, top + 1) + across * (At(left + 1, top + 1) - At(left, top + 1));
        return upper + down * (lower - upper);
    }

private:
    static constexpr std::uint32_t kSize = 256;

    // Masking wraps because kSize is a power of two. The neighbour of column 255 is column 0, so
    // interpolation runs across the seam of the tile.
    float At(int x, int y) const { return m_values[(y & (kSize - 1)) * kSize + (x & (kSize - 1))]; }

    void AddOctave(std::uint32_t cells, float weight) {
        const std::uint32_t cellSize = kSize / cells;
        const auto corner = [cells](std::uint32_t x, std::uint32_t y) {
            // The remainder makes the last cell end on the corners of the first, without which the
            // tile would show a seam. The term with 977 gives each octave other random values.
            return Random(x % cells + 977 * cells, y % cells);
        };
        const auto ease = [cellSize](std::uint32_t position) {
            return SmoothStep(0, static_cast<float>(cellSize), static_cast<float>(position % cellSize));
        };
        for (std::uint32_t y = 0; y < kSize; ++y) {
            for (std::uint32_t x = 0; x < kSize; ++x) {
                const std::uint32_t left = x / cellSize, top = y / cellSize;
                const float upper = std::lerp(corner(left, top), corner(left + 1, top), ease(x));
                const float lower = std::lerp(corner(left, top + 1), corner(left + 1, top + 1), ease(x));
                // Taking off 0.5 keeps the average of the tile near 0.5 however many octaves are
                // added.
                m_values[y * kSize + x] += weight * (std::lerp(upper, lower, ease(y)) - 0.5f);
            }
        }
    }

    std::vector<float> m_values;
};

// The y of an edge for every x of the scene.
class Outline {
public:
    explicit Outline(const auto& function) : m_heights(kCount + 1) {
        // One height more than there are intervals, so that the interpolation always has a
        // right-hand neighbour.
        for (int i = 0; i <= kCount; ++i)
            m_heights[i] = function(static_cast<float>(i) * kWidth / kCount);
        // The smallest y is the highest point of the edge.
        m_top = std::ranges::min(m_heights);
    }

    float operator()(float x) const {
        // Stops just short of kCount, so index is at most 12287 and index + 1 still hits the last
        // height. An x outside the scene gets the height at its border.
        const float position = std::clamp(x * (kCount / kWidth), 0.0f, kCount - 0.01f);
        const int index = static_cast<int>(position);
        return m_heights[index] +
               (position - static_cast<float>(index)) * (m_heights[index + 1] - m_heights[index]);
    }
    // How much of the pixel lies below the edge.
    float CoverBelow(ScenePoint point, float pixelSize) const {
        // The shortcut skips the lookup for points above the whole edge and doesn't change the
        // result: a full pixel above, Cover is already 0 for an edge 1.5 pixels wide.
        return point.y < m_top - pixelSize ? 0 : Cover(point.y - (*this)(point.x), 1.5f * pixelSize);
    }

private:
    static constexpr int kCount = 12288;
    std::vector<float> m_heights;
    float m_top;
};

float Peak(float x, float centre, float halfWidth) {
    return std::max(0.0f, 1 - std::abs(x - centre) / halfWidth);
}

// The highest of a row of spikes: firs with their tiers of branches, or blades of grass.
float Spikes(float x, float pitch, float slope, float tier, std::uint32_t seed) {
    float height = 0;
    const int cell = static_cast<int>(x / pitch);
    // A tip lies anywhere within its own cell, so those left out are at least 2 pitches away. They
    // can't show as long as twice the slope is at least 1 + tier, as it is for 0.75 and 0.09; a
    // flatter slope would need more neighbours.
    for (int index = cell - 2; index <= cell + 2; ++index) {
        const auto key = static_cast<std::uint32_t>(index);
        const float distance = std::abs(x / pitch - static_cast<float>(index) - Random(key, seed));
        const float branches = tier * (distance * 7 - std::floor(distance * 7));
        // A tip is 0.45 to 1 high and falls by slope for each pitch of distance. The saw-tooth
        // term adds seven tiers per pitch; with a tier of 0 the sides are straight.
        height = std::max(height, 0.45f + 0.55f * Random(key, seed + 1) - slope * distance + branches);
    }
    return height;
}

float HighPeaks(float x) {
    // Each summit is a triangle and the highest one wins, so the ridges meet in valleys instead of
    // adding up. The noise grows with the height: 0.012 at the foot, but 0.039 at the 0.30 summit,
    // whose top is near y = 0.205.
    const float peaks = std::max({0.30f * Peak(x, 0.50f, 0.42f), 0.22f * Peak(x, 0.14f, 0.40f),
                                  0.17f * Peak(x, 0.78f, 0.30f), 0.20f * Peak(x, 1.42f, 0.40f)});
    return 0.505f - peaks + (0.012f + 0.09f * peaks) * FractalNoise(x * 13, 10, 8);
}
float FarHills(float x) {
    return 0.515f - 0.05f * Peak(x, 1.3f, 0.35f) + 0.035f * FractalNoise(x * 5, 30, 8);
}
float NearHills(float x) {
    return 0.575f - 0.10f * Peak(x, -0.05f, 0.75f) + 0.018f * FractalNoise(x * 6, 50, 4) -
           0.008f * Spikes(x, 0.003f, 0.9f, 0, 60);
}
float Forest(float x) {
    // The second step has its limits reversed and so falls with x. Trees are tall towards both
    // sides and smallest between 0.45 and 1.05, which leaves the middle open.
    const float size = 0.012f + 0.085f * SmoothStep(1.05f, 1.55f, x) + 0.05f * SmoothStep(0.45f, -0.05f, x);
    const float nearTrees = size * (0.3f + Spikes(x, 0.013f, 0.75f, 0.09f, 70)) - 0.01f;
    // Where the near trees are small, a fringe of tiny ones takes over. As Spikes is never
    // negative, the forest's edge stays at least 0.004 above the waterline.
    return kWaterline - 0.004f - std::max(nearTrees, 0.016f * Spikes(x, 0.004f, 0.6f, 0, 80));
}
float Shore(float x) {
    // Without noise and grass the shore runs from 0.87 on the left to 0.985 on the right, so the
    // meadow is deepest on the left.
    return 0.985f - 0.115f * SmoothStep(1.35f, 0.1f, x) + 0.012f * FractalNoise(x * 7, 90, 3) -
           0.028f * Spikes(x, 0.0035f, 1.5f, 0, 95);
}

class CDrawnScene final : public CScene {
public:
    CDrawnScene() {
        const SceneColour stops[] = {FromSrgb(0x1F4788), FromSrgb(0x3F74B5), FromSrgb(0x8DA9CC),
                                     FromSrgb(0xEBBFA4), FromSrgb(0xF9A860), FromSrgb(0xF08A4B)};
        for (std::size_t i = 0; i < m_sky.size(); ++i) {
            // Six stops have five gaps between them. The last entry gives 4.999, so stop is at
            // most 4 and stop + 1 stays within the array; entry 2048 gives 2.5, halfway between
            // the third and fourth colours.
            const float position = 5.0f * static_cast<float>(i) / static_cast<float>(m_sky.size());
            const int stop = static_cast<int>(position);
            m_sky[i] = Mix(stops[stop], stops[stop + 1], position - static_cast<float>(stop));
        }
    }

    float GetWidth() const override { return kWidth; }
    float GetReach() const override { return kReach; }

    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        // The lower limit keeps Cover from dividing by zero when step is zero.
        const float pixelSize = std::max(std::hypot(step.x, step.y), 1e-6f);
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto index = static_cast<float>(i);
            // Points beyond the scene repeat the colour at its border.
            const ScenePoint point = {std::clamp(first.x + index * step.x, 0.0f, kWidth),
                                      std::clamp(first.y + index * step.y, -kReach, 1 + kReach)};
            const SceneColour landscape =
                IsCoveredByTestCards(point, pixelSize) ? SceneColour{} : DrawLandscape(point, pixelSize);
            pixels[i] = DrawTestCards(point, pixelSize, landscape);
        }
    }

private:
    SceneColour DrawLandscape(ScenePoint point, float pixelSize) const {
        const float shore = m_shore.CoverBelow(point, pixelSize);
        // Cover clamps to exactly 1, so the comparison is reliable and nothing hidden behind the
        // meadow gets drawn.
        if (shore == 1) return DrawMeadow(point, pixelSize);
        SceneColour colour =
            point.y < kWaterline ? DrawDistance(point, pixelSize) : DrawLake(point, pixelSize);
        if (shore > 0) colour = Mix(colour, DrawMeadow(point, pixelSize), shore);
        return {std::min(colour.red, 0.95f), std::min(colour.green, 0.95f), std::min(colour.blue, 0.95f)};
    }

    // From the front to the back, until the pixel is full.
    SceneColour DrawDistance(ScenePoint point, float pixelSize) const {
        SceneColour colour;
        float open = 1;
        // Adds a layer's share of what is still open. If the forest covers half the pixel and the
        // near hills all of it, each gives 0.5 and the rest is skipped. Passing the drawing as a
        // function saves its cost where a layer doesn't show.
        const auto add = [&](const Outline& outline, const auto& draw) {
            const float cover = open * outline.CoverBelow(point, pixelSize);
            if (cover > 0) colour = colour + draw() * cover;
            open -= cover;
            return open <= 0;
        };
        if (add(m_forest, [&] { return m_fir * (0.3f + 1.5f * m_texture(point.x * 11, point.y * 16)); }))
            return colour;
        if (add(m_nearHills, [&] { return DrawHills(point, m_nearHill, 0.53f, 0.66f); })) return colour;
        if (add(m_farHills, [&] { return DrawHills(point, m_farHill, 0.47f, 0.62f); })) return colour;
        if (add(m_peaks, [&] { return DrawPeaks(point); })) return colour;
        return colour + DrawBalloon(point, pixelSize, DrawSky(point)) * open;
    }

    static float GetSunGlow(ScenePoint point, float spread) {
        const float x = point.x - kSun.x, y = (point.y - kSun.y) * 1.4f;
        // Is 1 at the sun and a half where the squared distance equals spread: about 0.14 to the
        // side for 0.02, but less upwards because y is stretched.
        return spread / (spread + x * x + y * y);
    }

    SceneColour DrawSky(ScenePoint point) const {
        // The limit of 0.999 keeps the index inside the table. Everything above y = 0 takes the
        // first colour.
        const auto level = static_cast<std::size_t>(std::clamp(point.y / 0.54f, 0.0f, 0.999f) *
                                                    static_cast<float>(m_sky.size()));
        const float glow = GetSunGlow(point, 0.02f);
        SceneColour colour = Mix(m_sky[level], m_sunlight, 0.85f * glow);

        // A layer of cloud seen in perspective, lit from below.
        const float distance = 0.3f / (0.68f - point.y);
        // The distance grows from 0.44 at y = 0 to 5 at the waterline, which squeezes the clouds
        // together towards the horizon. Callers never pass a y below the waterline, so the divisor
        // stays at 0.06 or more.
        const float x = (point.x - 0.7f) * distance * 0.9f + 0.31f, y = distance * 1.9f + 0.1f;
        const float density = m_texture(x, y);
        if (density > 0.52f) {
            // Compares the density with that of a point a little nearer the horizon: where the
            // cloud thins out in that direction, its edge is lit.
            const float lit =
                std::clamp(0.5f + 7 * (density - m_texture(x + 0.006f, y + 0.02f)) + glow, 0.0f, 1.0f);
            const float cloud = SmoothStep(0.52f, 0.72f, density) * SmoothStep(0.46f, 0.30f, point.y);
            colour = Mix(colour, Mix(m_cloudShade, m_cloudLight, lit), 0.9f * cloud);
        }
        const float dx = point.x - kSun.x, dy = point.y - kSun.y;
        const float squared = dx * dx + dy * dy;
        // The disc is solid to a radius of about 0.022 and then fades with the squared distance.
        // The smooth step brings it to zero at 0.1, so that the shortcut leaves no visible rim.
        return squared > 0.01f
                   ? colour
                   : Mix(colour, {1, 0.97f, 0.85f},
                         SmoothStep(0.01f, 0, squared) * std::min(1.0f, 0.0005f / (squared + 1e-6f)));
    }

    // Slopes that face the sun are lit. Their borders run down from the ridge, bent by the texture.
    SceneColour DrawPeaks(ScenePoint point) const {
        const float depth = point.y - m_peaks(point.x);
        const float rough = m_texture(point.x * 2.3f, point.y * 2.3f) - 0.5f;
        const float fine = m_texture((point.x + 0.4f * point.y) * 9, point.y * 6) - 0.5f;
        // The shift grows with the depth below the ridge and is zero on it, so the borders of
        // light and shade start exactly at the summits.
        const float x = point.x + depth * (1.7f * rough + 0.35f * fine - 0.15f);
        const float reach = 0.004f + 0.12f * depth;
        // Measured over a wider stretch further down, which merges small facets into large ones.
        // As y points down, a positive slope descends to the right and faces a sun on that side.
        const float slope = (m_peaks(x + reach) - m_peaks(x - reach)) / (2 * reach);
        const float lit = SmoothStep(-0.05f, 0.45f, (point.x < kSun.x ? slope : -slope) + 1.3f * fine);
        // The snow line is at about 0.36, moved up and down by the textures so that it doesn't run
        // level.
        const float snow = SmoothStep(0.365f, 0.35f, point.y + 0.25f * rough + 0.33f * fine);
        const SceneColour surface = Mix(Mix(m_rockShade, m_rockLight, lit) * (1 + 1.2f * fine),
                                        Mix(m_snowShade, m_snowLight, lit), snow);
        const SceneColour haze = Mix(m_haze, m_sunlight, GetSunGlow(point, 0.03f));
        return Mix(surface, haze, 0.06f + 0.8f * SmoothStep(0.33f, 0.56f, point.y));
    }

    SceneColour DrawHills(ScenePoint point, SceneColour colour, float mistTop, float mistBottom) const {
        const SceneColour surface = colour * (0.7f + 0.6f * m_texture(point.x * 5, point.y * 9));
        return Mix(Mix(surface, m_haze, 0.7f * SmoothStep(mistTop, mistBottom, point.y)), m_ember,
                   0.8f * GetSunGlow(point, 0.014f));
    }

    SceneColour DrawBalloon(ScenePoint point, float pixelSize, SceneColour sky) const {
        constexpr ScenePoint kCentre = {0.90f, 0.17f};
        constexpr float kRadius = 0.058f;
        const float x = (point.x - kCentre.x) / kRadius, y = (point.y - kCentre.y) / kRadius;
        // Leaves early for points outside a box around the balloon. From here on, lengths are in
        // radii: the envelope starts at -1 and the basket ends at 1.765.
        if (std::abs(x) > 1.1f || y < -1.1f || y > 1.9f) return sky;
        const float pixel = pixelSize / kRadius;

        if (y > 1.38f) {
            // The ropes start 0.2 from the middle and draw in to about 0.1 at the basket, whose
            // half width is 0.11.
            const float ropes =
                y < 1.62f ? Cover(0.008f - std::abs(std::abs(x) - 0.2f + 0.4f * (y - 1.38f)), pixel) : 0;
            const float basket = Cover(std::min(0.11f - std::abs(x), 0.085f - std::abs(y - 1.68f)), pixel);
            return Mix(sky, {0.06f, 0.03f, 0.015f}, std::max(0.7f * ropes, basket));
        }
        // A sphere that runs out into a cone.
        const float halfWidth = y < 0.6f ? std::sqrt(std::max(1 - y * y, 1e-4f)) : 0.8f - 0.75f * (y - 0.6f);
        // Sphere and cone meet at y = 0.6, where both are 0.8 wide. The cone narrows by 0.75 per
        // unit of height, so 0.8 times the horizontal distance is the true distance from its side,
        // and the edge is equally sharp all round.
        const float cover =
            Cover(y < 0.6f ? 1 - std::sqrt(x * x + y * y) : 0.8f * (halfWidth - std::abs(x)), pixel);
        if (cover == 0) return sky;
        const float across = std::clamp(x / halfWidth, -0.999f, 0.999f);
        // The arcsine turns the flat position into an angle, so the gores get narrower towards the
        // sides. With across limited to 0.999 the result lies between 0.1 and 9.9, and index is
        // never negative.
        const float gore = std::asin(across) * 3.18f + 5;
        const int index = static_cast<int>(gore);
        const float within = gore - static_cast<float>(index);
        // Adding 3 selects the gore before this one without a negative remainder for index 0.
        const SceneColour cloth =
            Mix(m_gores[(index + 3) % 4], m_gores[index % 4], Cover(within, 4 * pixel + 0.02f));
        // Brighter towards the sun on the right. Each gore bulges: its middle gets the full light
        // and its seams 0.8 of it.
        const float light = (0.62f + 0.36f * across + 0.08f * y) * (0.8f + 0.8f * within * (1 - within));
        return Mix(sky, cloth * light, cover);
    }

    SceneColour DrawLake(ScenePoint point, float pixelSize) const {
        const float below = point.y - kWaterline;
        // The added 0.07 keeps this finite at the waterline, where the ripples are most tightly
        // packed.
        const float distance = 1 / (below + 0.07f);
        const float ripple = m_texture((point.x - 0.75f) * distance * 0.22f, distance * 2.6f) - 0.5f;
        // The mirror image is stretched a little and bent by the ripples: 0.1 below the waterline
        // and without ripple it shows y = 0.512. The clamp keeps it above the water, as DrawSky
        // needs.
        const ScenePoint mirrored = {
            point.x + ripple * below * 0.14f,
            std::clamp(kWaterline - below * (1.08f + 0.42f * ripple), 0.0f, kWaterline)};
        // The larger pixel size blurs the reflection more the nearer the water is.
        const SceneColour reflection =
            DrawDistance(mirrored, pixelSize + 0.012f * below) * SceneColour{0.80f, 0.82f, 0.82f};
        // The water's own colour takes over towards the viewer, except under the sun, where the
        // glow keeps the reflection.
        return Mix(reflection, m_water,
                   std::clamp(0.12f + 1.5f * below + 0.3f * ripple, 0.0f, 1.0f) *
                       (1 - GetSunGlow(mirrored, 0.008f)));
    }

    SceneColour DrawMeadow(ScenePoint point, float pixelSize) const {
        const float blades = 0.5f * m_texture(point.x * 7.3f + point.y * 2, point.y * 1.1f) +
                             0.5f * Noise(point.x * 520 + 7 * m_texture(point.x * 5, point.y * 1.5f), 5);
        const SceneColour grass =
            Mix(m_grassShade, m_grassLight,
                SmoothStep(0.25f, 1.1f, blades) * m_texture(point.x * 2, point.y * 4) * 1.6f);

        // At most one flower in each cell of a grid.
        constexpr float kCell = 0.016f;
        const auto column = static_cast<std::uint32_t>(point.x / kCell),
                   row = static_cast<std::uint32_t>(point.y / kCell);
        const std::uint32_t key = Hash(column, row);
        // On average one cell in four has a flower.
        if (key % 4 != 0) return grass;
        // The centre stays in the middle half of its cell, at least 0.004 from the border, and the
        // radius is at most 0.003. So no flower is cut off, and neighbouring cells needn't be
        // searched.
        const float x = point.x - kCell * (static_cast<float>(column) + 0.25f + 0.5f * Random(key, 1));
        const float y = point.y - kCell * (static_cast<float>(row) + 0.25f + 0.5f * Random(key, 2));
        const float radius = 0.0014f + 0.0016f * Random(key, 3);
        // The remainder by 4 is always 0 here, so the colour comes from the bits above it. It is
        // one of the first three gore colours.
        return Mix(grass, m_gores[key / 4 % 3] * 0.7f,
                   Cover(radius - std::sqrt(x * x + 1.8f * y * y), pixelSize));
    }

    const Texture m_texture;
    const Outline m_peaks{HighPeaks}, m_farHills{FarHills}, m_nearHills{NearHills}, m_forest{Forest},
        m_shore{Shore};
    std::array<SceneColour, 4096> m_sky;
    const SceneColour m_sunlight = FromSrgb(0xFFD998), m_ember = FromSrgb(0xE8935A),
                      m_haze = FromSrgb(0xA898B4);
    const SceneColour m_cloudShade = FromSrgb(0x7C7CA4), m_cloudLight = FromSrgb(0xFFD6BC);
    const SceneColour m_rockShade = FromSrgb(0x39426A), m_rockLight = FromSrgb(0xA87468);
    const SceneColour m_snowShade = FromSrgb(0x8A9CCB), m_snowLight = FromSrgb(0xFFDCC4);
    const SceneColour m_farHill = FromSrgb(0x50587F), m_nearHill = FromSrgb(0x27404F),
                      m_fir = FromSrgb(0x14291F);
    const SceneColour m_water = FromSrgb(0x163F58), m_grassShade = FromSrgb(0x182C14),
                      m_grassLight = FromSrgb(0x74883A);
    const SceneColour m_gores[4] = {FromSrgb(0xE2382C), FromSrgb(0xFFC72E), FromSrgb(0xF6EEE0),
                                    FromSrgb(0x1F8FA6)};
};

}  // namespace

std::shared_ptr<const CScene> GetDrawnScene() {
    // Built at the first call, which fills the noise tile and five outlines of 12289 heights each,
    // and then shared by all callers. Initialisation of a local static is thread-safe.
    static const auto scene = std::make_shared<const CDrawnScene>();
    return scene;
}
