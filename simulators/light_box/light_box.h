// The factory's light box: four lamps behind a square diffuser, and a controller that stands in the place of
// the camera body and burns each lamp for the time that the host has sent. A test makes one for a back, which
// stays mounted as long as the light box lives. Change it between shots only.
#pragma once

#include <memory>

#include "simulators/back/simulated_back.h"
#include "simulators/light_box/sensor_under_test.h"

class CSimulatedLightBox {
public:
    // What its controller calls itself.
    static constexpr int kNumber = 7;

    // The sensor takes the place of the back's own.
    CSimulatedLightBox(CSimulatedBack& back, const SensorTraits& sensor);
    ~CSimulatedLightBox();
    CSimulatedLightBox(const CSimulatedLightBox&) = delete;
    CSimulatedLightBox& operator=(const CSimulatedLightBox&) = delete;

    const CSensorUnderTest& GetSensor() const { return *m_sensor; }
    // 1 is that of new lamps.
    void SetLampStrength(float factor) { m_lampStrength = factor; }
    // Reaches the sensor in every shot, as a fraction of full scale.
    void SetStrayLight(float level) { m_strayLight = level; }
    // A perfectly flat field, in place of the diffuser's light, which falls off towards the corners.
    void SetEvenLight(bool isEven) { m_isEven = isEven; }

private:
    // How the light of a row falls off, at its middle and at its ends.
    struct RowShape {
        float middle = 1;
        float ends = 1;
    };

    void Illuminate(Shot& shot, const SimulatedBody& body, AdcCodes codes) const;

    CSimulatedBack& m_back;
    // The shots that the back still holds share these two.
    std::shared_ptr<const CSensorUnderTest> m_sensor;
    std::shared_ptr<const std::vector<RowShape>> m_shapes;
    float m_lampStrength = 1;
    float m_strayLight = 0;
    bool m_isEven = false;
};
