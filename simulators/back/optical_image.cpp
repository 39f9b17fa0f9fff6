/*
 * Turns a scene into the light that falls on each sensor pixel, as the lens and colour filters let
 * it through. GetRow has the needed blocks of rows drawn once into 16-bit planes, one line per
 * filter, and mixes two of these into a row for the sensor's present shift. RenderSmall draws
 * straight from the scene and leaves the planes alone. GetRow fills the shared planes without a
 * lock, so calls on one image must not overlap.
 */
#include "simulators/back/optical_image.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "common/hot_loop.h"

namespace {

// Pixels around the sensor, for it to move in.
constexpr int kBorder = 2;
// The level of light 1. The planes thus hold light up to 65535 / 49152, about 1.33, before they
// clip.
constexpr float kWhite = 49152;
// The scene is drawn in blocks of rows, each when it is needed: in an emulated machine the whole takes longer
// than a command may.
constexpr int kBlockRows = 128;
// Each row adds up to 1, so neutral greys stay neutral.
constexpr Matrix3 kSceneToWideGamut = {0.7152f, 0.2848f, 0, 0, 1, 0, 0, 0.0412f, 0.9588f};

// By Cramer's rule.
Matrix3 Invert(const Matrix3& m) {
    // The indices wrap round, so each cofactor already has its right sign. The matrix must be
    // invertible, as the determinant is not checked.
    const auto at = [&](int row, int column) { return m[3 * (row % 3) + column % 3]; };
    const auto cofactor = [&](int r, int c) {
        return at(r + 1, c + 1) * at(r + 2, c + 2) - at(r + 1, c + 2) * at(r + 2, c + 1);
    };
    const float determinant = m[0] * cofactor(0, 0) + m[1] * cofactor(0, 1) + m[2] * cofactor(0, 2);
    Matrix3 inverse;
    for (int i = 0; i < 9; ++i)
        inverse[i] = cofactor(i % 3, i / 3) / determinant;
    return inverse;
}

// Works back from what the host does. It multiplies by its gains, then by its matrix, so the
// filters are the inverse matrix times the scene's conversion, with each row divided by its gain.
// The host's steps then give the scene's colours again.
Matrix3 MakeFilters(const SensorOptics& optics) {
    const Matrix3 inverse = Invert(optics.hostMatrix);
    Matrix3 filters{};
    for (int i = 0; i < 9; ++i) {
        for (int k = 0; k < 3; ++k)
            filters[i] += inverse[i / 3 * 3 + k] * kSceneToWideGamut[3 * k + i % 3] / optics.hostGains[i / 3];
    }
    return filters;
}

HOT_LOOP void ApplyFilters(Matrix3 m, std::span<SceneColour> pixels) {
    for (SceneColour& pixel : pixels) {
        const auto [r, g, b] = pixel;
        pixel = {m[0] * r + m[1] * g + m[2] * b, m[3] * r + m[4] * g + m[5] * b,
                 m[6] * r + m[7] * g + m[8] * b};
    }
}

// The lens spreads a point over its neighbours, in both directions.
SceneColour Blur(SceneColour before, SceneColour own, SceneColour after) {
    constexpr float spread = 0.2f;
    return own * (1 - 2 * spread) + (before + after) * spread;
}

// The lines are longer than the planes by one pixel at each end.
HOT_LOOP void StorePlanes(std::span<SceneColour> above, const SceneColour* own, const SceneColour* below,
                          std::uint16_t* planes) {
    const auto toLevel = [](float light) {
        return static_cast<std::uint16_t>(std::clamp(static_cast<int>(light * kWhite), 0, 65535));
    };
    // Blurs down the columns first and overwrites the line above, which the caller no longer
    // needs. The second pass then blurs along the line.
    for (std::size_t x = 0; x < above.size(); ++x)
        above[x] = Blur(above[x], own[x], below[x]);
    const std::size_t count = above.size() - 2;
    for (std::size_t x = 0; x < count; ++x) {
        const SceneColour pixel = Blur(above[x], above[x + 1], above[x + 2]);
        planes[x] = toLevel(pixel.red);
        planes[count + x] = toLevel(pixel.green);
        planes[2 * count + x] = toLevel(pixel.blue);
    }
}

// The rows of one filter, above and below a shifted pixel.
struct RowPair {
    const std::uint16_t* upper;
    const std::uint16_t* lower;
};

// `beside` is 1 when the pixels lie between two columns, else 0.
HOT_LOOP void Interleave(RowPair even, RowPair odd, std::size_t beside, std::span<float> light) {
    // With no shift in a direction, the same pixel enters twice and the mean leaves it unchanged.
    // The four levels are added as int, so they can't overflow.
    const auto mean = [=](RowPair rows, std::size_t x) {
        return static_cast<float>(rows.upper[x] + rows.upper[x + beside] + rows.lower[x] +
                                  rows.lower[x + beside]) *
               (0.25f / kWhite);
    };
    for (std::size_t pair = 0; pair < light.size() / 2; ++pair) {
        light[2 * pair] = mean(even, 2 * pair);
        light[2 * pair + 1] = mean(odd, 2 * pair + 1);
    }
}

}  // namespace

COpticalImage::COpticalImage(std::shared_ptr<const CScene> scene, const SensorOptics& optics, int rotation)
    : m_scene(std::move(scene)), m_optics(optics), m_rotation(rotation), m_filters(MakeFilters(optics)) {}

// In pixels.
float COpticalImage::GetSceneHeight() const {
    auto width = static_cast<float>(m_optics.width), height = static_cast<float>(m_optics.height);
    if (m_rotation % 180 != 0) std::swap(width, height);
    // The scale in pixels for a scene height of 1. The largest of the three keeps the picture
    // within the scene's width and its reach above and below: 3072 x 2048 pixels on a scene 1.2
    // wide give 3072 / 1.2 = 2560.
    return std::max(
        {std::min(width, height), width / m_scene->GetWidth(), height / (1 + 2 * m_scene->GetReach())});
}

// From the sensor's centre, in pixels, to the scene's centre.
ScenePoint COpticalImage::ToScene(float x, float y) const {
    // Each quarter turn makes (x, y) into (-y, x), so (1, 0) becomes (0, 1). The rotation has to
    // be a multiple of 90, from 0 up.
    for (int turned = 0; turned < m_rotation; turned += 90)
        y = std::exchange(x, -y);
    return {x / GetSceneHeight(), y / GetSceneHeight()};
}

void COpticalImage::RenderLine(float x, float y, float step, std::span<SceneColour> pixels) const {
    const ScenePoint first =
        ToScene(x - static_cast<float>(m_optics.width) / 2, y - static_cast<float>(m_optics.height) / 2);
    // ToScene only turns and scales about the origin, so it serves for the step between pixels as
    // well as for a point.
    m_scene->Render({first.x + m_scene->GetWidth() / 2, first.y + 0.5f}, ToScene(step, 0), pixels);
    ApplyFilters(m_filters, pixels);
}

std::uint16_t* COpticalImage::GetPlaneRow(int row, int filter) const {
    // The three filters of a row lie one after another, which StorePlanes relies on. The pointer
    // is to the left border, at column -2.
    return &m_planes[static_cast<std::size_t>(3 * (row + kBorder) + filter) * (m_optics.width + 2 * kBorder)];
}

void COpticalImage::RenderRows(int first, int end) {
    std::array<std::vector<SceneColour>, 3> lines;
    lines.fill(std::vector<SceneColour>(m_optics.width + 2 * kBorder + 2));
    // Draws the rows from first up to, but not including, end. One more line on either side is
    // rendered because the blur needs both neighbours.
    for (int row = first - 1; row <= end; ++row) {
        // The oldest line moves to the back, where the new one overwrites it.
        std::ranges::rotate(lines, lines.begin() + 1);
        // Starts at the centre of pixel -3, one before the border, for the blur along the line.
        RenderLine(-0.5f - kBorder, static_cast<float>(row) + 0.5f, 1, lines[2]);
        if (row > first) StorePlanes(lines[0], lines[1].data(), lines[2].data(), GetPlaneRow(row - 1, 0));
    }
}

void COpticalImage::RenderBlockOf(int row) {
    const int height = m_optics.height + 2 * kBorder;
    if (!m_planes) {
        m_planes = std::make_unique_for_overwrite<std::uint16_t[]>(std::size_t{3} *
                                                                   (m_optics.width + 2 * kBorder) * height);
        m_renderedBlocks.resize(height / kBlockRows + 1);
    }
    // Row -2 is the first of block 0. With 2048 rows and the border there are 2052, so the last
    // block, 16, has only 4.
    const int block = (row + kBorder) / kBlockRows;
    if (m_renderedBlocks[block]) return;
    m_renderedBlocks[block] = true;

    const int first = block * kBlockRows - kBorder;
    const int count = std::min(kBlockRows, height - block * kBlockRows);
    constexpr int bands = 4;
    // The threads are joined when this vector goes out of scope, so the block is complete on
    // return. Each band writes only its own rows.
    std::vector<std::jthread> workers;
    for (int band = 0; band < bands; ++band)
        workers.emplace_back(
            [=, this] { RenderRows(first + count * band / bands, first + count * (band + 1) / bands); });
}

void COpticalImage::GetRow(int row, SensorShift shift, std::array<int, 2> filters, std::span<float> light) {
    // Shifts count half pixels: 1 takes this row and the next, 2 takes the next one twice. The
    // border allows for shifts from -4 to 4.
    const int upper = row + (shift.y >> 1), lower = row + ((shift.y + 1) >> 1);
    // The two rows can lie in different blocks: with a shift of 1, row 125 is in block 0 and row
    // 126 in block 1.
    RenderBlockOf(upper);
    RenderBlockOf(lower);
    const auto rowsOf = [&](int filter) {
        const int column = kBorder + (shift.x >> 1);
        return RowPair{GetPlaneRow(upper, filter) + column, GetPlaneRow(lower, filter) + column};
    };
    Interleave(rowsOf(filters[0]), rowsOf(filters[1]), shift.x & 1, light);
}

std::vector<SceneColour> COpticalImage::RenderSmall(int width, int height) const {
    std::vector<SceneColour> pixels(static_cast<std::size_t>(width) * height);
    const float stepX = static_cast<float>(m_optics.width) / static_cast<float>(width);
    const float stepY = static_cast<float>(m_optics.height) / static_cast<float>(height);
    for (int y = 0; y < height; ++y) {
        // Samples the scene at the centre of each small pixel, without the lens blur: at 96 pixels
        // for 3072, the first lies at 16 and the step is 32.
        RenderLine(stepX / 2, (static_cast<float>(y) + 0.5f) * stepY, stepX,
                   std::span(pixels).subspan(static_cast<std::size_t>(y) * width, width));
    }
    return pixels;
}
