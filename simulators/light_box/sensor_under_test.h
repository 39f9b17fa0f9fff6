// A sensor on the light box, with the flaws that a test gives it, and the back's converter after it: gain and
// black level follow the converter's codes. The light box owns it.
#pragma once

#include <vector>

#include "simulators/back/simulated_back.h"

// A pixel, or a stretch of a column from there down. The places are those of the readout.
struct SensorFlaw {
    static constexpr int kToTheEnd = 1 << 20;

    static constexpr SensorFlaw DeadPixel(int column, int row) { return {column, row, 1, 0}; }
    static constexpr SensorFlaw WeakPixel(int column, int row) { return {column, row, 1, 0.6f}; }
    static constexpr SensorFlaw HotPixel(int column, int row) { return {column, row, 1, 1, 3000}; }
    static constexpr SensorFlaw DeadColumn(int column) { return {column, 0, kToTheEnd, 0}; }
    static constexpr SensorFlaw BrightColumn(int column) { return {column, 0, kToTheEnd, 1, 1100}; }
    // A trap that keeps much of the charge of all pixels from that row on.
    static constexpr SensorFlaw PartialColumn(int column, int row) { return {column, row, kToTheEnd, 0.7f}; }

    bool Covers(int y) const { return y >= row && y - row < rows; }

    int column = 0;
    int row = 0;
    int rows = 1;
    float sensitivity = 1;
    // Beyond the usual, in counts a second at gain 1.
    float darkCurrent = 0;
};

struct SensorTraits {
    // Of the pixels that get light; the masked margins stay as they are. 0 is the back's own size.
    int width = 0;
    int height = 0;
    std::vector<SensorFlaw> flaws{};
    // How far the dark current of single pixels lies from the usual, as a fraction.
    float darkSpread = 0.15f;
    // The fraction of its charge that a pixel leaves behind with each row that it is moved.
    float transferLoss = 0;
    // The fraction of its neighbours' light that a pixel gets from above and from below.
    float diffusion = 0;
};

struct SensorExposure {
    std::uint32_t milliseconds = 0;
    AdcCodes codes;
    std::uint32_t noiseSeed = 0;
};

struct RowLight {
    // Behind the red, green and blue filters at the row's middle, as fractions of full scale.
    std::array<float, 3> levels{};
    // The fraction that is missing at its ends; a parabola lies between.
    float falloff = 0;
};

class CSensorUnderTest {
public:
    CSensorUnderTest(const SensorModel& wholeSensor, const SensorTraits& traits);

    const SensorModel& GetModel() const { return m_model; }
    // In millimetres.
    double GetPixelPitch() const;
    bool IsFlawed(int column, int row) const;
    // About 1, without the flaws.
    float GetSensitivity(int column, int row) const;

    void ReadRow(const SensorExposure& exposure, const RowLight& light, int row,
                 std::span<std::uint16_t> samples) const;

private:
    bool IsLit(int row) const { return row >= m_model.top && row < m_model.top + m_model.optics.height; }
    float GetRowSensitivity(int row) const;
    std::array<float, 2> GetCharges(const RowLight& light, int row) const;

    SensorModel m_model;
    SensorTraits m_traits;
    // By column: the sensitivity, which is 0 under the mask; the square of the distance from the middle, 1 at
    // the ends; and the converter's own offset.
    std::vector<float> m_columnSensitivities;
    std::vector<float> m_offAxis;
    std::vector<float> m_columnOffsets;
};
