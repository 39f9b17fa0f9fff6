#include "simulators/cable.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "simulators/back/simulated_back.h"
#include "simulators/registry.h"
#include "simulators/scanner/simulated_scanner.h"

namespace {

const std::map<std::string, Holder> kHolders = {
    {"none", Holder::None},          {"small", Holder::Small24x36},   {"medium", Holder::Medium60x60},
    {"large", Holder::Large4x5},     {"strip", Holder::Strip24x36x4}, {"mount", Holder::SlideMount},
    {"feeder", Holder::SlideFeeder}, {"batch", Holder::BatchFeeder},  {"print", Holder::Print},
};
const std::map<std::string, Film> kFilms = {
    {"slide", Film::Slide}, {"negative", Film::Negative}, {"blank", Film::Blank}};
const std::map<std::string, Fault::Kind> kFaults = {{"unplug", Fault::Kind::Unplug},
                                                    {"busy", Fault::Kind::Busy},
                                                    {"short", Fault::Kind::ShortAnswer},
                                                    {"sense", Fault::Kind::SenseError},
                                                    {"hang", Fault::Kind::Hang}};

template <class Device>
Device& As(CSimulatedDevice& device) {
    if (auto* found = dynamic_cast<Device*>(&device)) return *found;
    throw std::runtime_error("not with this device");
}

CFilmHolder::Scenes LoadScenes(std::istream& words) {
    CFilmHolder::Scenes scenes;
    for (std::string path; words >> path;)
        scenes.push_back(LoadScene(path));
    return scenes;
}

}  // namespace

CCable::CCable(std::string path, std::shared_ptr<CSimulatedDevice> device)
    : m_path(std::move(path)), m_devices{{"first ", device}}, m_device(std::move(device)) {
    std::ifstream file(m_path);
    for (std::string line; std::getline(file, line); m_followed += line.size() + 1)
        FollowLine(line, false);
}

// Reads only what has been added, and only whole lines.
std::shared_ptr<CSimulatedDevice> CCable::Follow() const {
    const std::lock_guard lock(m_guard);
    std::error_code error;
    const auto size = std::filesystem::file_size(m_path, error);
    if (error || size <= m_followed) return m_device;
    std::ifstream file(m_path);
    file.seekg(static_cast<std::streamoff>(m_followed));
    for (std::string line; std::getline(file, line) && !file.eof(); m_followed += line.size() + 1)
        FollowLine(line, true);
    return m_device;
}

void CCable::FollowLine(const std::string& line, bool isNew) const {
    std::istringstream words(line);
    std::string order, first, second;
    words >> order;
    try {
        if (order == "plug") {
            words >> first >> second;
            Plug(first, second);
        } else if (order == "unplug") {
            m_device->Unplug();
        } else if (order == "shoot") {
            if (isNew) As<CSimulatedBack>(*m_device).PressShutter();
        } else if (order == "turn") {
            int degrees = 0;
            words >> degrees;
            As<CSimulatedBack>(*m_device).SetRotation(degrees);
        } else if (order == "light") {
            float factor = 1;
            words >> factor;
            As<CSimulatedBack>(*m_device).SetLight(factor);
        } else if (order == "show") {
            const auto scenes = LoadScenes(words);
            if (auto* scanner = dynamic_cast<CSimulatedScanner*>(m_device.get()))
                scanner->SetScenes(scenes);
            else
                As<CSimulatedBack>(*m_device).SetScene(scenes.at(0));
        } else if (order == "load") {
            words >> first >> second;
            auto& scanner = As<CSimulatedScanner>(*m_device);
            scanner.Load(kHolders.at(first), kFilms.at(second));
        } else if (order == "fail") {
            Fault fault;
            words >> first >> fault.after >> fault.count;
            fault.kind = kFaults.at(first);
            if (isNew) m_device->Inject(fault);
        } else if (!order.empty()) {
            throw std::runtime_error("unknown");
        }
    } catch (const std::exception& exception) {
        std::fprintf(stderr, "%s: \"%s\" was ignored: %s.\n", m_path.c_str(), line.c_str(), exception.what());
    }
}

void CCable::Plug(const std::string& model, const std::string& name) const {
    auto& device = m_devices[model + ' ' + name];
    if (!device) {
        const auto made =
            std::dynamic_pointer_cast<CSimulatedDevice>(MakeSimulatedDevices(model, GetDrawnScene()).at(0));
        const auto serial = 700 + static_cast<std::uint32_t>(m_devices.size());
        if (auto* back = dynamic_cast<CSimulatedBack*>(made.get()))
            back->BecomeAnother(serial);
        else
            As<CSimulatedScanner>(*made).BecomeAnother("RT7" + std::to_string(serial));
        made->SetTarget(m_target);
        device = made;
    }
    m_device->Unplug();
    m_device = device;
    m_device->Plug();
}

ScsiResult CCable::Execute(const ScsiCommand& command) {
    return Follow()->Execute(command);
}

std::optional<ScsiAddress> CCable::GetAddress() const {
    return Follow()->GetAddress();
}

bool CCable::ResetBus() {
    return Follow()->ResetBus();
}

std::optional<ScsiIdentity> CCable::GetIdentity() const {
    return Follow()->GetIdentity();
}

void CCable::SetTarget(std::uint8_t target) {
    const std::lock_guard lock(m_guard);
    m_target = target;
    for (const auto& [name, device] : m_devices)
        device->SetTarget(target);
}
