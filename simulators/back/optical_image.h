// The light that a camera's lens throws on a sensor, as its three colour filters see it. Shots share it, and
// it is rendered when the first of them is read. Not for several threads.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "simulators/scene/scene.h"

// Row by row.
using Matrix3 = std::array<float, 9>;

struct SensorOptics {
    // The pixels that get light.
    int width = 0;
    int height = 0;
    // What the host does to get wide-gamut RGB: the gains first, then the matrix. The filters undo both.
    std::array<float, 3> hostGains{};
    Matrix3 hostMatrix{};
};

// In half pixels.
struct SensorShift {
    int x = 0;
    int y = 0;
};

class COpticalImage {
public:
    // The picture is upright after it has been turned clockwise by the rotation: 0, 90, 180 or 270 degrees.
    // Its shorter side spans the scene's height, or less where the scene would not fill the longer side.
    COpticalImage(std::shared_ptr<const CScene> scene, const SensorOptics& optics, int rotation);

    int GetRotation() const { return m_rotation; }
    // What the pixels of a row see, by turns through the two filters. The scene's white is about 1.
    void GetRow(int row, SensorShift shift, std::array<int, 2> filters, std::span<float> light);
    // All three colours at a lower resolution, without rendering the whole.
    std::vector<SceneColour> RenderSmall(int width, int height) const;

private:
    float GetSceneHeight() const;
    ScenePoint ToScene(float x, float y) const;
    void RenderLine(float x, float y, float step, std::span<SceneColour> pixels) const;
    void RenderRows(int first, int end);
    void RenderBlockOf(int row);
    std::uint16_t* GetPlaneRow(int row, int filter) const;

    std::shared_ptr<const CScene> m_scene;
    SensorOptics m_optics;
    int m_rotation;
    Matrix3 m_filters;
    std::unique_ptr<std::uint16_t[]> m_planes;
    std::vector<bool> m_renderedBlocks;
};
