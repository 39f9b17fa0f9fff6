/*
 * Makes the simulated devices that a comma-separated list names. Each entry of a constant table
 * pairs a name with a function that builds the device, and the list is worked through from left to
 * right. An unknown name throws, and the devices made before it are then released.
 */
#include "simulators/registry.h"

#include <sstream>
#include <stdexcept>

#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/mark_target.h"

namespace {

using Scene = std::shared_ptr<const CScene>;
using Device = std::shared_ptr<CSimulatedDevice>;

struct KnownDevice {
    const char* name;
    Device (*make)(const Scene& scene);
};

// The choices are template arguments because the table holds plain function pointers, which can
// carry nothing but the scene.
template <ScannerProfile profile, Film film, Holder holder>
Device MakeScanner(const Scene& scene) {
    return std::make_shared<CSimulatedScanner>(
        ScannerSetup{.profile = profile, .film = film, .holder = holder, .scenes = {scene}});
}

// The sheet lies flat, and its marks are half an inch apart.
Device MakeScannerWithFocusSheet(const Scene&) {
    // Leaves the caller's scene unused, as the sheet takes its place.
    return std::make_shared<CSimulatedScanner>(
        ScannerSetup{.scenes = {std::make_shared<MarkTarget>(1.27f)}, .filmSag = 0});
}

template <class Back, bool largeSensor = false>
Device MakeBack(const Scene& scene) {
    return std::make_shared<Back>(BackSetup{.largeSensor = largeSensor, .scene = scene});
}

// One line for each name; the README lists them too.
constexpr KnownDevice kKnownDevices[] = {
    {"scanner", MakeScanner<ScannerProfile::T50, Film::Slide, Holder::Medium60x60>},
    {"scanner-negative", MakeScanner<ScannerProfile::T50, Film::Negative, Holder::Medium60x60>},
    {"scanner-35mm", MakeScanner<ScannerProfile::T50, Film::Slide, Holder::Small24x36>},
    {"scanner-strip", MakeScanner<ScannerProfile::T50, Film::Negative, Holder::Strip24x36x4>},
    {"scanner-feeder", MakeScanner<ScannerProfile::T50, Film::Slide, Holder::BatchFeeder>},
    {"scanner-focus", MakeScannerWithFocusSheet},
    {"scanner-white", MakeScanner<ScannerProfile::T50, Film::Blank, Holder::Print>},
    {"scanner-birch", MakeScanner<ScannerProfile::BirchIII, Film::Slide, Holder::Medium60x60>},
    {"back1", MakeBack<CSimulatedOldBack>},
    {"back3", MakeBack<CSimulatedBankBack>},
    {"back3-22", MakeBack<CSimulatedBankBack, true>},
    {"back5", MakeBack<CSimulatedEditionBack>},
};

Device MakeDevice(const std::string& name, const Scene& scene) {
    std::string known;
    for (const KnownDevice& device : kKnownDevices) {
        if (name == device.name) return device.make(scene);
        // Only complete when no name has matched, which is the only case that uses it. The closing
        // "none" in the message is a word that MakeSimulatedDevices accepts.
        known += std::string(device.name) + ", ";
    }
    throw std::runtime_error("LUMIVISTA_SIMULATE names the unknown device \"" + name +
                             "\". Known are: " + known + "none.");
}

}  // namespace

// Keeps the order of the list, and a name that stands there twice gives two devices. An empty list
// or "none" gives no device.
std::vector<Device> MakeSimulatedDevices(const std::string& names, const Scene& scene) {
    std::vector<Device> devices;
    std::istringstream list(names);
    for (std::string name; std::getline(list >> std::ws, name, ',');) {
        // Leading blanks are gone already. For a name of blanks only, the search gives npos, and
        // npos + 1 is 0, so all of it is erased and the entry is skipped.
        name.erase(name.find_last_not_of(' ') + 1);
        if (!name.empty() && name != "none") devices.push_back(MakeDevice(name, scene));
    }
    return devices;
}
