// What the port layer calls in the library Simulators.so.
#include <cstdlib>
#include <stdexcept>

#include "simulators/cable.h"
#include "simulators/registry.h"
#include "simulators/scene/scene.h"
#include "simulators/simulated_device.h"

extern "C" __attribute__((visibility("default"))) CreateSimulatedDevicesFunction CreateSimulatedDevices;

void CreateSimulatedDevices(const std::string& names,
                            std::vector<std::shared_ptr<CPluggableScsiDevice>>& devices, std::string& error) {
    try {
        const char* picture = std::getenv("LUMIVISTA_SCENE");
        const char* cables = std::getenv("LUMIVISTA_CABLES");
        for (const auto& device :
             MakeSimulatedDevices(names, picture && *picture ? LoadScene(picture) : GetDrawnScene())) {
            if (cables)
                devices.push_back(std::make_shared<CCable>(
                    std::string(cables) + '/' + std::to_string(devices.size() + 1), device));
            else
                devices.push_back(device);
        }
    } catch (const std::exception& exception) {
        error = exception.what();
    }
}
