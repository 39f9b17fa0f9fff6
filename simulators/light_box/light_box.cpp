#include "simulators/light_box/light_box.h"

#include <algorithm>
#include <cmath>

namespace {

// In millimetres.
constexpr double kDiffuserSize = 36;
constexpr double kDiffuserDistance = 117;
constexpr int kRoomTemperature = 24;
constexpr float kReadoutMilliseconds = 1000;

// What a millisecond of each lamp gives behind the red, green and blue filters, as a fraction of full scale.
constexpr float kLampResponses[4][3] = {{0.006f, 0.0005f, 0.0003f},
                                        {0.0002f, 0.003f, 0.0002f},
                                        {0.0003f, 0.0004f, 0.0044f},
                                        {0.003f, 0.003f, 0.003f}};

// The cosine and inverse square laws, integrated over the diffuser with the midpoint rule.
float GetIrradiance(double x, double y) {
    constexpr int steps = 6;
    double sum = 0;
    for (int i = 0; i < steps * steps; ++i) {
        const double dx = x - kDiffuserSize * ((i % steps + 0.5) / steps - 0.5);
        const double dy = y - kDiffuserSize * ((i / steps + 0.5) / steps - 0.5);
        const double cosine = kDiffuserDistance / std::hypot(dx, dy, kDiffuserDistance);
        sum += cosine * cosine * cosine;
    }
    return static_cast<float>(sum / (steps * steps));
}

// There is no shutter. Lamps that start within the integration burn to their end before the readout begins;
// of those that start later, a row gets what has come when it is read.
std::array<float, 3> GetLight(const std::array<std::uint16_t, 5>& timings, float integration,
                              float readAfter) {
    const float delay = timings[0];
    std::array<float, 3> light{};
    for (int lamp = 0; lamp < 4; ++lamp) {
        const float whole = timings[lamp + 1];
        const float time =
            delay < integration ? whole : std::clamp(integration + readAfter - delay, 0.0f, whole);
        for (int colour = 0; colour < 3; ++colour)
            light[colour] += time * kLampResponses[lamp][colour];
    }
    return light;
}

}  // namespace

CSimulatedLightBox::CSimulatedLightBox(CSimulatedBack& back, const SensorTraits& sensor)
    : m_back(back), m_sensor(std::make_shared<CSensorUnderTest>(back.GetReadoutModel(), sensor)) {
    const SensorModel& model = m_sensor->GetModel();
    const double pitch = m_sensor->GetPixelPitch();
    std::vector<RowShape> shapes;
    for (int row = 0; row < model.height; ++row) {
        const double y = pitch * (row - model.height / 2);
        shapes.push_back({GetIrradiance(0, y), GetIrradiance(pitch * model.width / 2, y)});
    }
    m_shapes = std::make_shared<std::vector<RowShape>>(std::move(shapes));
    back.SetTemperature(kRoomTemperature);
    back.SetBodyNumber(kNumber);
    back.SetShotFilter(
        [this](Shot& shot, const SimulatedBody& body, AdcCodes codes) { Illuminate(shot, body, codes); });
}

CSimulatedLightBox::~CSimulatedLightBox() {
    m_back.SetShotFilter({});
}

void CSimulatedLightBox::Illuminate(Shot& shot, const SimulatedBody& body, AdcCodes codes) const {
    const SensorModel& model = m_sensor->GetModel();
    shot.replacementWidth = model.width;
    shot.replacementHeight = model.height;
    // A dark shot doesn't release the body, so no lamp burns.
    const auto timings = shot.image ? body.timings : decltype(body.timings){};
    const SensorExposure exposure{shot.milliseconds, codes, shot.noiseSeed};
    shot.replacement = [sensor = m_sensor, shapes = m_isEven ? nullptr : m_shapes, strength = m_lampStrength,
                        stray = m_strayLight, timings, exposure](int row, std::span<std::uint16_t> samples) {
        const float readAfter =
            kReadoutMilliseconds * static_cast<float>(row) / static_cast<float>(sensor->GetModel().height);
        const RowShape shape = shapes ? (*shapes)[row] : RowShape{};
        RowLight light{GetLight(timings, static_cast<float>(exposure.milliseconds), readAfter),
                       1 - shape.ends / shape.middle};
        for (float& level : light.levels)
            level = level * strength * shape.middle + stray;
        sensor->ReadRow(exposure, light, row, samples);
    };
}
