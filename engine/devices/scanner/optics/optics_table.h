// Where a film scanner's zoom and focus motors stand for each resolution: the calibrated rows by format key,
// the model's defaults for them, and the thin-lens model that fills the gaps. The scanner owns it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "common/saturate.h"
#include "engine/imagemodel/frames/frame_format.h"

constexpr std::int32_t kFormatKeyCount = 20;
constexpr std::int32_t kSensorCentreKey = 15;

struct OpticsRow {
    std::int32_t focus = 0;
    std::int32_t zoom = 0;
    // Resolution x 100; a start position for keys 0, 1, 4 and 10; a pixel for the sensor centre's key.
    std::int32_t value = 0;
    bool operator==(const OpticsRow&) const = default;
};
using OpticsRows = std::array<OpticsRow, kFormatKeyCount>;

struct FormatDefault {
    std::uint16_t modelMask;
    FrameCategory category;
    std::int32_t key;
    // 0 for the rows that are calibrated.
    std::int32_t nominalResolution;
    OpticsRow row;
};
std::span<const FormatDefault> GetFormatDefaults();

// The four calibrated keys of a frame category, from the highest resolution down.
std::span<const std::int32_t, 4> GetStandardKeys(FrameCategory category);

// Far beyond any motor's travel: sums of such positions, whatever a device states, do not overflow.
constexpr std::int32_t ClampPosition(double steps) {
    return std::clamp(SaturateToInt(steps), -100'000'000, 100'000'000);
}

struct MotorPositions {
    std::int32_t focus = 0;
    std::int32_t zoom = 0;
};

class COpticsTable {
public:
    // Holds the model's defaults.
    COpticsTable(std::int32_t model, std::int32_t sensorKind);

    const OpticsRows& GetRows() const { return m_rows; }
    const OpticsRow& GetRow(std::int32_t key) const { return m_rows.at(key); }
    void SetRow(std::int32_t key, const OpticsRow& row) { m_rows.at(key) = row; }
    void CopyMotorPositions(const OpticsRows& rows);

    // In centimetres.
    double GetPixelPitch() const { return m_sensorKind == 1 ? 0.0009 : 0.0012; }
    double GetMagnification(double resolution) const;
    // The resolution that a key is meant to have.
    float KeyResolution(std::int32_t key) const;
    std::int32_t GetSensorCentre() const;
    std::int32_t GetSensorCentreDefault() const;
    void SetSensorCentre(std::int32_t pixel) { m_rows[kSensorCentreKey].value = pixel; }
    std::int32_t GetStartPosition(FrameCategory category) const;

    // --- Defaults. The first two return whether a 3200 ppi row was set. ---

    // Without a reset only what is implausible is replaced.
    bool ApplyFormatDefaults(bool reset);
    // Computes the rows of the category's fixed formats from the calibrated ones.
    bool FillDefaultTables(FrameCategory category);
    bool CheckOpticsPlausible() const;

    // --- Positions for any resolution ---

    MotorPositions GetPositions(FrameCategory category, double resolution) const;
    // The shortest way out of focus. It changes the size across a little: 5 % for a descreen value of 50.
    MotorPositions Defocus(MotorPositions positions, double resolution, std::int32_t descreen) const;
    MotorPositions Interpolate(std::int32_t keyA, std::int32_t keyB, double resolution) const;
    // One of the two standard keys around a resolution; `lower` is the one earlier in their order.
    std::int32_t GetFormatKeyForResolution(FrameCategory category, bool lower, double resolution) const;

private:
    // With s the reciprocal of the magnification: zoom = (c1 - (1 + s)) / c3, focus = (c0 - (2 + s + 1 / s))
    // / c2.
    struct LensModel {
        double c0, c1, c2, c3;
    };
    std::optional<LensModel> FitLensModel(FrameCategory category) const;
    const FormatDefault* FindDefault(std::int32_t key) const;

    std::int32_t m_model;
    std::int32_t m_sensorKind;
    OpticsRows m_rows{};
};
