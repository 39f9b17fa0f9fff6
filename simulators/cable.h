// A cable whose device is exchanged and used while the program runs, by whoever tries the program. Each line
// that is written to its text file takes effect with the program's next command:
//
//     plug back3 studio       another device; the same name brings the same one back, with all that it holds
//     plug first              the device that the program began with
//     unplug
//     shoot                   presses the shutter of a back
//     turn 90                 turns the camera clockwise
//     light 0.5               multiplies the light of the next shots
//     show /tmp/portrait.png  is what the back sees, or the next film: then several, for its places in turn
//     load strip negative     puts a holder and its film in: kHolders and kFilms have the names
//     fail busy 3 2           after 3 commands, 2 others: unplug, busy, short, sense or hang
//
// A new start of the program follows the lines again, without the shots and the failures.
#pragma once

#include <map>
#include <string>

#include "simulators/simulated_device.h"

class CCable final : public CPluggableScsiDevice {
public:
    CCable(std::string path, std::shared_ptr<CSimulatedDevice> device);

    ScsiResult Execute(const ScsiCommand& command) override;
    std::optional<ScsiAddress> GetAddress() const override;
    bool ResetBus() override;
    bool Blocks() const override { return false; }
    std::optional<ScsiIdentity> GetIdentity() const override;
    void SetTarget(std::uint8_t target) override;

private:
    std::shared_ptr<CSimulatedDevice> Follow() const;
    void FollowLine(const std::string& line, bool isNew) const;
    void Plug(const std::string& model, const std::string& name) const;

    const std::string m_path;
    mutable std::mutex m_guard;
    // By model and name.
    mutable std::map<std::string, std::shared_ptr<CSimulatedDevice>> m_devices;
    mutable std::shared_ptr<CSimulatedDevice> m_device;
    mutable std::size_t m_followed = 0;
    std::uint8_t m_target = 0;
};
