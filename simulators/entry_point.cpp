// What the port layer calls in the library Simulators.so.
#include <cstdlib>
#include <stdexcept>

#include "simulators/registry.h"
#include "simulators/scene/scene.h"
#include "simulators/simulated_device.h"

extern "C" __attribute__((visibility("default"))) CreateSimulatedDevicesFunction CreateSimulatedDevices;

void CreateSimulatedDevices(const std::string& names,
                            std::vector<std::shared_ptr<CPluggableScsiDevice>>& devices, std::string& error) {
    try {
        const char* picture = std::getenv("LUMIVISTA_SCENE");
        const auto made =
            MakeSimulatedDevices(names, picture && *picture ? LoadScene(picture) : GetDrawnScene());
        devices.assign(made.begin(), made.end());
    } catch (const std::exception& exception) {
        error = exception.what();
    }
}
