#pragma once

#include <cstdint>

// The backs report these codes, and the headers of their images hold them.
enum SensorVariant : std::int32_t {
    kSensorFirst = 1,
    kSensor6M = 2,
    kSensorOld16M = 3,
    kSensor16M = 4,
    kSensor22M = 6,
    kSensorEdition = 7,
    kSensorNone = 255,
};
