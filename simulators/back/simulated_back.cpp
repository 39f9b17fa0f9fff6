#include "simulators/back/simulated_back.h"

namespace {

// The paths of the piezo stage: in pixels for 4 shots, in half pixels for 16.
constexpr SensorShift kFourShots[] = {{0, 0}, {0, -1}, {1, 0}, {1, -1}};
constexpr SensorShift kSixteenShots[] = {{0, 1}, {0, -1}, {2, 1}, {2, -1}, {0, 0}, {0, -2}, {2, 0}, {2, -2},
                                         {1, 1}, {1, -1}, {3, 1}, {3, -1}, {1, 0}, {1, -2}, {3, 0}, {3, -2}};
constexpr SensorShift kLargeFourShots[] = {{1, 0}, {0, 0}, {1, -1}, {0, -1}};
constexpr SensorShift kLargeSixteenShots[] = {{3, 1},  {1, 1},  {3, -1}, {1, -1}, {2, 1},  {0, 1},
                                              {2, -1}, {0, -1}, {3, 0},  {1, 0},  {3, -2}, {1, -2},
                                              {2, 0},  {0, 0},  {2, -2}, {0, -2}};
constexpr int kLargeSensorPixels = 18'000'000;
constexpr std::uint16_t kRowMark = 0xAA55;

}  // namespace

CSimulatedBack::CSimulatedBack(const BackSetup& setup, const SensorModel& model, std::uint32_t usualSerial,
                               std::uint32_t usualFirmware, std::uint8_t bodyCode)
    : m_serial(setup.serial ? setup.serial : usualSerial),
      m_firmware(setup.firmware ? setup.firmware : usualFirmware),
      m_scene(setup.scene),
      m_sensor(model),
      m_body{.code = bodyCode} {}

void CSimulatedBack::PressShutter() {
    const auto lock = Lock();
    OnShutterPressed();
}

void CSimulatedBack::BecomeAnother(std::uint32_t serial) {
    const auto lock = Lock();
    Unplug();
    m_serial = serial;
    Plug();
}

void CSimulatedBack::SetRotation(int degrees) {
    const auto lock = Lock();
    m_rotation = degrees;
}

void CSimulatedBack::SetScene(std::shared_ptr<const CScene> scene) {
    const auto lock = Lock();
    m_scene = std::move(scene);
    m_image.reset();
}

void CSimulatedBack::SetLight(float factor) {
    const auto lock = Lock();
    m_light = factor;
}

void CSimulatedBack::SetShutterAndAperture(std::uint32_t microseconds, std::uint32_t aperture) {
    const auto lock = Lock();
    m_body.shutterMicroseconds = microseconds;
    m_body.aperture = aperture;
}

SimulatedBody CSimulatedBack::GetBody() const {
    const auto lock = Lock();
    return m_body;
}

int CSimulatedBack::GetExposureCount() const {
    const auto lock = Lock();
    return m_exposures;
}

void CSimulatedBack::SetShotFilter(ShotFilter filter) {
    const auto lock = Lock();
    m_filter = std::move(filter);
}

void CSimulatedBack::SetTemperature(int degrees) {
    const auto lock = Lock();
    m_temperature = degrees;
}

void CSimulatedBack::SetBodyNumber(int number) {
    const auto lock = Lock();
    m_body.number = number;
}

Shot CSimulatedBack::Filter(Shot shot) {
    if (m_filter) m_filter(shot, m_body, GetAdcCodes());
    return shot;
}

const std::shared_ptr<COpticalImage>& CSimulatedBack::GetImage(int rotation) {
    if (!m_image || m_image->GetRotation() != rotation)
        m_image = std::make_shared<COpticalImage>(m_scene, GetSensorModel().optics, rotation);
    return m_image;
}

float CSimulatedBack::GetExposure(float microseconds) const {
    constexpr SimulatedBody usual;
    const float opening =
        static_cast<float>(usual.aperture) / static_cast<float>(std::max(m_body.aperture, 10u));
    return m_light * opening * opening * microseconds / usual.shutterMicroseconds;
}

Shot CSimulatedBack::TakeDarkShot(std::uint32_t milliseconds) {
    return Filter({.milliseconds = milliseconds, .noiseSeed = ++m_readouts});
}

Shot CSimulatedBack::TakeShot(std::uint32_t milliseconds, SensorShift shift) {
    ++m_exposures;
    const float open =
        milliseconds > kShortestIntegration
            ? 1000.0f * static_cast<float>(milliseconds)
            : static_cast<float>(std::min(m_body.shutterMicroseconds, 1000 * kShortestIntegration));
    return Filter({GetImage(m_rotation), GetExposure(open), milliseconds, shift, ++m_readouts});
}

Shot CSimulatedBack::TakeLiveShot(std::uint32_t milliseconds) {
    // Most of a frame's time passes with flushing the sensor.
    constexpr float microsecondsPerMillisecond = 60;
    const float exposure = GetExposure(microsecondsPerMillisecond * static_cast<float>(milliseconds));
    return {GetImage(m_rotation), exposure, milliseconds, {}, ++m_readouts};
}

Shot CSimulatedBack::RecallShot(int rotation, SensorShift shift, std::uint32_t noiseSeed) {
    return {GetImage(rotation), 1, kShortestIntegration, shift, noiseSeed};
}

SensorShift CSimulatedBack::GetShift(int shotCount, int index) const {
    const SensorOptics& optics = GetSensorModel().optics;
    const bool isLarge = optics.width * optics.height > kLargeSensorPixels;
    if (shotCount == 16) return isLarge ? kLargeSixteenShots[index % 16] : kSixteenShots[index % 16];
    if (shotCount != 4) return {};
    const SensorShift pixels = isLarge ? kLargeFourShots[index % 4] : kFourShots[index % 4];
    return {2 * pixels.x, 2 * pixels.y};
}

CDataStream CSimulatedBack::ReadOut(const Shot& shot, Bytes head, CDataStream::Order order) {
    const auto readRow = [this, shot](int row, std::span<std::uint16_t> samples) {
        m_sensor.ReadRow(shot, row, samples);
        if (GetSensorModel().marksRows) samples[0] = kRowMark;
    };
    return CDataStream(std::move(head), shot.replacement ? shot.replacementWidth : GetSensorModel().width,
                       shot.replacement ? shot.replacementHeight : GetSensorModel().height, readRow, order);
}
