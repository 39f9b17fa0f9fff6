// The simulated devices by the names that LUMIVISTA_SIMULATE knows.
#pragma once

#include <memory>
#include <string>
#include <vector>

class CScene;
class CSimulatedDevice;

// For a list such as "scanner,back3". Throws std::runtime_error, with a text that lists the known names, for
// an unknown one.
std::vector<std::shared_ptr<CSimulatedDevice>> MakeSimulatedDevices(
    const std::string& names, const std::shared_ptr<const CScene>& scene);
