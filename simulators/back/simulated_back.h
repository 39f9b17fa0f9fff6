// What the three families of camera backs share: a sensor on its piezo stage, and a camera body with shutter
// and aperture that looks at the scene. At 1/60 s, f/5.6 and the lowest ISO speed the scene is well exposed.
#pragma once

#include "simulators/back/area_sensor.h"
#include "simulators/back/data_stream.h"
#include "simulators/simulated_device.h"

// A picture that was taken without a computer.
struct StoredPicture {
    std::string name;
    int rotation = 0;
    // 1, 4 or 16. The edition back takes only single shots.
    int shots = 1;
};

struct BackSetup {
    // 0 takes the family's usual one.
    std::uint32_t serial = 0;
    std::uint32_t firmware = 0;
    // 22 million pixels in place of 16 for a bank back, 16 in place of 6 for an old one.
    bool largeSensor = false;
    // Else it comes from the assembly line, and holds no calibration until the host writes one.
    bool isCalibrated = true;
    std::vector<StoredPicture> stored = {{"Lake", 0}, {"Turned", 90}, {"Series", 0, 4}};
    std::shared_ptr<const CScene> scene = GetDrawnScene();
};

struct SimulatedBody {
    std::uint8_t code = 0;
    std::uint32_t shutterMicroseconds = 16667;
    // The f-number times 10.
    std::uint32_t aperture = 56;
    // Of a digital body, or of the lamps of a light box in its place.
    std::array<std::uint16_t, 5> timings{};
    // What such a body calls itself.
    int number = 0;
};

struct AdcCodes {
    std::uint32_t offset = 0;
    std::uint32_t gain = 0;
};

class CSimulatedBack : public CSimulatedDevice {
public:
    // --- What the photographer does ---

    // Takes a picture, which waits in the back until the host fetches it.
    void PressShutter();
    // The picture will have to be turned clockwise by that many degrees. An old back cannot tell the host.
    void SetRotation(int degrees);
    void SetScene(std::shared_ptr<const CScene> scene);
    // Multiplies the light of the shots to come.
    void SetLight(float factor);
    void SetShutterAndAperture(std::uint32_t microseconds, std::uint32_t aperture);

    // --- For tests ---

    std::uint32_t GetSerial() const { return m_serial; }
    const SensorModel& GetSensorModel() const { return m_sensor.GetModel(); }
    // Of all that the back can read out, before it corrects anything.
    virtual const SensorModel& GetReadoutModel() const { return GetSensorModel(); }
    const std::vector<SensorDefect>& GetDefects() const { return m_sensor.GetDefects(); }
    SimulatedBody GetBody() const;
    // With the shutter open.
    int GetExposureCount() const;
    // Sees each shot when it is taken, dark ones too, and may change anything in it.
    using ShotFilter = std::function<void(Shot& shot, const SimulatedBody& body, AdcCodes codes)>;
    void SetShotFilter(ShotFilter filter);
    void SetTemperature(int degrees);
    void SetBodyNumber(int number);
    // Another back of this model, with as many pictures, is put on the cable.
    void BecomeAnother(std::uint32_t serial);

protected:
    CSimulatedBack(const BackSetup& setup, const SensorModel& model, std::uint32_t usualSerial,
                   std::uint32_t usualFirmware, std::uint8_t bodyCode);

    virtual void OnShutterPressed() = 0;
    virtual AdcCodes GetAdcCodes() { return {}; }

    std::uint32_t GetFirmware() const { return m_firmware; }
    int GetRotation() const { return m_rotation; }
    int GetTemperature(int usual) const { return m_temperature.value_or(usual); }
    CAreaSensor& GetSensor() { return m_sensor; }
    SimulatedBody& Body() { return m_body; }

    // The body's shutter makes the short times; the host's integration time, the long ones.
    Shot TakeShot(std::uint32_t milliseconds, SensorShift shift = {});
    Shot TakeDarkShot(std::uint32_t milliseconds);
    // With the shutter held open.
    Shot TakeLiveShot(std::uint32_t milliseconds);
    // A well exposed one, whatever the body is set to.
    Shot RecallShot(int rotation, SensorShift shift, std::uint32_t noiseSeed);
    // Where the piezo stage stands for a shot of a series of 4 or 16.
    SensorShift GetShift(int shotCount, int index) const;
    // Nobody wants to wait for a simulated long exposure.
    static std::uint32_t GetDuration(std::uint32_t milliseconds) { return std::min(milliseconds, 500u); }

    CDataStream ReadOut(const Shot& shot, Bytes head = {},
                        CDataStream::Order order = CDataStream::Order::BigEndian);

    static constexpr std::uint32_t kShortestIntegration = 125;

private:
    const std::shared_ptr<COpticalImage>& GetImage(int rotation);
    Shot Filter(Shot shot);
    float GetExposure(float microseconds) const;

    std::uint32_t m_serial;
    std::uint32_t m_firmware;
    std::shared_ptr<const CScene> m_scene;
    CAreaSensor m_sensor;
    SimulatedBody m_body;
    int m_rotation = 0;
    float m_light = 1;
    std::optional<int> m_temperature;
    std::shared_ptr<COpticalImage> m_image;
    std::uint32_t m_readouts = 0;
    int m_exposures = 0;
    ShotFilter m_filter;
};
