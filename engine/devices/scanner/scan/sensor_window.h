// The part of the sensor and of the film that a scan reads, as each protocol counts it. Pixels and lines are
// those of the take. The scanner owns one; its calibrations and searches change it and put it back.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/devices/scanner/protocol/scan_window.h"
#include "engine/pipeline/source/scanner.h"

// A model's sensor, at take 1.
struct SensorLayout {
    // Also the row of the table of takes.
    std::int32_t kind = 1;
    std::int32_t pixels = 7992;
    // They lie before the others and see no light.
    std::int32_t maskedPixels = 24;
    // In lines, from one colour's row to the next.
    std::int32_t rowDistance = 12;
    // The newer scanners send the masked pixels before every line. The older ones count them like the others,
    // and send them only when the window starts there.
    bool sendsMaskedPixels = false;
    // The later models hold their dark level steady themselves.
    bool drifts = true;

    std::int32_t GetEdgeMargin(std::int32_t take) const { return maskedPixels / take; }
};

SensorLayout GetSensorLayout(std::int32_t model, std::int32_t sensorKind);

class CSensorWindow {
public:
    // The furthest that colour rows may lie apart, in lines.
    static constexpr std::int32_t kLongestRowOffset = 24;

    // One line over the whole sensor.
    explicit CSensorWindow(const SensorLayout& sensor);

    const SensorLayout& GetSensor() const { return m_sensor; }
    std::int32_t GetTake() const { return m_take; }
    std::int32_t GetLeft() const { return m_left; }
    std::int32_t GetTop() const { return m_top; }
    std::int32_t GetPixels() const { return m_pixels; }
    std::int32_t GetLines() const { return m_lines; }
    // A raw line has so many pixels before the window's.
    std::int32_t GetRawLeftSkip() const { return m_rawLeftSkip; }
    std::int32_t GetRawPixels() const { return m_rawLeftSkip + m_pixels; }
    std::int32_t GetRawSamples() const { return 3 * GetRawPixels(); }
    // Of the whole sensor.
    std::int32_t GetWholePixels() const { return m_sensor.pixels / m_take; }
    std::int32_t GetEdgeMargin() const { return m_sensor.GetEdgeMargin(m_take); }
    ScannedSizes GetSizes() const { return {m_pixels, m_lines, m_marginPixels, m_marginLines}; }
    // For SET WINDOW.
    ScanWindow GetArea() const;
    // The place of a raw line's first sample in the line that was calibrated.
    std::size_t GetFirstShadingSample() const;
    // The column of the first pixel in the lines of a whole scan. A mirrored scanner delivers those from the
    // sensor's other end on.
    std::int32_t GetFirstColumn(bool isMirrored) const;
    // Whether the dark level's drift is followed, which takes the masked pixels.
    bool FollowsDrift() const { return m_sensor.drifts && m_take <= 2; }

    // Lines for each pixel's length.
    double GetLineFactor() const { return m_lineFactor; }
    // How many lines the sensor's colour rows lie apart, so that raw lines are kept until all three have
    // come.
    std::int32_t GetColourLineOffset() const { return m_colourLineOffset; }
    std::int32_t GetRingDepth() const { return 2 * m_colourLineOffset + 1; }

    void SetTake(std::int32_t take) { m_take = take; }
    // To be set before the lines.
    void SetLineFactor(double factor) { m_lineFactor = factor; }
    void SetFullWidth(std::int32_t take, std::int32_t lines, std::int32_t top = 0);
    // The whole sensor, and the same lines.
    void Widen();
    // From so many pixels further right on.
    void Narrow(std::int32_t offset, std::int32_t pixels);
    // With a border on both sides, as far as there is room.
    void SetPixels(std::int32_t left, std::int32_t pixels, std::int32_t border);
    void SetLines(double top, double lines, std::int32_t border);
    // Counts the lines as they are once each is as high as a pixel is wide.
    void CountResizedLines();

private:
    void CountLineBuffers();

    SensorLayout m_sensor;
    std::int32_t m_take = 1;
    std::int32_t m_left = 0;
    std::int32_t m_top = 0;
    std::int32_t m_pixels = 0;
    std::int32_t m_lines = 0;
    std::int32_t m_rawLeftSkip = 0;
    std::int32_t m_marginPixels = 0;
    std::int32_t m_marginLines = 0;
    double m_lineFactor = 1.0;
    std::int32_t m_colourLineOffset = 0;
};
