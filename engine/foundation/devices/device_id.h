#pragma once

#include <cstdint>
#include <string>

// Where a device is attached: its bus and its unit on that bus.
class CDeviceID {
public:
    // FireWire devices are listed on this bus.
    static constexpr std::int32_t kFireWireBus = 9;

    CDeviceID() = default;
    CDeviceID(std::int32_t bus, std::int32_t unit) : m_bus(bus), m_unit(unit) {}

    std::int32_t GetBus() const { return m_bus; }
    std::int32_t GetUnit() const { return m_unit; }
    void SetBus(std::int32_t bus) { m_bus = bus; }
    void SetUnit(std::int32_t unit) { m_unit = unit; }

    bool IsFireWire() const { return m_bus >= kFireWireBus; }
    std::string GetText() const { return std::to_string(m_bus) + "-" + std::to_string(m_unit); }

    // Steps to the next unit, or the next bus's first; false after the last bus.
    bool Next(std::int32_t maxBus, std::int32_t maxUnit) {
        if (++m_unit > maxUnit) {
            m_unit = 0;
            ++m_bus;
        }
        return m_bus <= maxBus;
    }

    bool operator==(const CDeviceID& other) const = default;

private:
    std::int32_t m_bus = 0;
    std::int32_t m_unit = 0;
};
