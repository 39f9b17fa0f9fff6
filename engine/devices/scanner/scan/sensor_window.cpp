#include "engine/devices/scanner/scan/sensor_window.h"

#include <algorithm>
#include <utility>

#include "common/saturate.h"

namespace {

// More than any holder has at the highest resolution.
constexpr std::int32_t kMostLines = 1'000'000;

std::int32_t ToLines(double lines, std::int32_t least) {
    return std::clamp(SaturateToInt(lines), least, kMostLines);
}

}  // namespace

SensorLayout GetSensorLayout(std::int32_t model, std::int32_t sensorKind) {
    SensorLayout sensor;
    if (sensorKind == 0) sensor = {.kind = 0, .pixels = 5984, .maskedPixels = 16, .rowDistance = 8};
    sensor.sendsMaskedPixels = GetScannerModel(model).protocolClass == kModePageProtocol;
    sensor.drifts =
        model != kScannerT50 && model != kScannerT55 && model != kScannerT70 && model != kScannerTQ;
    return sensor;
}

CSensorWindow::CSensorWindow(const SensorLayout& sensor) : m_sensor(sensor) {
    SetFullWidth(1, 1);
}

ScanWindow CSensorWindow::GetArea() const {
    return {.left = m_left,
            .top = m_top,
            .width = m_sensor.sendsMaskedPixels ? m_pixels : GetRawPixels(),
            .length = m_lines,
            .take = m_take};
}

std::size_t CSensorWindow::GetFirstShadingSample() const {
    return m_sensor.sendsMaskedPixels ? 3 * std::size_t(m_left) : 0;
}

std::int32_t CSensorWindow::GetFirstColumn(bool isMirrored) const {
    const std::int32_t first = m_rawLeftSkip + m_left;
    return isMirrored ? 2 * m_sensor.maskedPixels + m_sensor.pixels - first - m_pixels : first;
}

void CSensorWindow::SetFullWidth(std::int32_t take, std::int32_t lines, std::int32_t top) {
    m_take = take;
    m_left = m_sensor.sendsMaskedPixels ? 0 : m_sensor.GetEdgeMargin(take);
    m_rawLeftSkip = m_sensor.sendsMaskedPixels ? m_sensor.GetEdgeMargin(take) : 0;
    m_pixels = m_sensor.pixels / take;
    m_top = top;
    m_lines = lines;
    CountLineBuffers();
}

void CSensorWindow::Widen() {
    SetPixels(0, GetWholePixels(), 0);
}

void CSensorWindow::Narrow(std::int32_t offset, std::int32_t pixels) {
    m_left += offset;
    m_pixels = pixels;
}

void CSensorWindow::SetPixels(std::int32_t left, std::int32_t pixels, std::int32_t border) {
    m_marginPixels = std::min(border, left);
    // The older scanners count the masked pixels as well. An output pixel that is only half on the film may
    // reach beyond the sensor's end.
    const std::int32_t end = GetWholePixels() + (m_sensor.sendsMaskedPixels ? 0 : GetEdgeMargin());
    m_left = std::min(left - m_marginPixels, end - 1);
    m_pixels = std::min(pixels + border + m_marginPixels, end - m_left);
    m_rawLeftSkip = 0;
    if (m_sensor.sendsMaskedPixels) {
        m_rawLeftSkip = GetEdgeMargin();
    } else if (FollowsDrift()) {
        m_rawLeftSkip = std::exchange(m_left, 0);
    }
}

void CSensorWindow::SetLines(double top, double lines, std::int32_t border) {
    m_top = ToLines(top, 0);
    m_marginLines = std::min(border, m_top);
    m_top -= m_marginLines;
    m_lines = ToLines(lines, 1) + border + m_marginLines;
    CountLineBuffers();
}

void CSensorWindow::CountResizedLines() {
    m_lines = ToLines(m_lines / m_lineFactor, 1);
    m_marginLines = ToLines(m_marginLines / m_lineFactor, 0);
}

void CSensorWindow::CountLineBuffers() {
    const std::int32_t rowDistance = m_sensor.rowDistance / m_take;
    m_colourLineOffset = std::clamp(SaturateToInt(rowDistance * m_lineFactor + 0.5), 0, kLongestRowOffset);
}
