#pragma once

#include <cstdint>

// Where a device is attached: its bus and its unit on that bus.
class CDeviceID {
public:
    CDeviceID() = default;
    CDeviceID(std::int32_t bus, std::int32_t unit) : m_bus(bus), m_unit(unit) {}

    std::int32_t GetBus() const { return m_bus; }
    std::int32_t GetUnit() const { return m_unit; }
    std::uint32_t GetLun() const { return m_lun; }
    void SetBus(std::int32_t bus) { m_bus = bus; }
    void SetUnit(std::int32_t unit) { m_unit = unit; }

    bool operator==(const CDeviceID& other) const = default;

private:
    std::int32_t m_bus = 0;
    std::int32_t m_unit = 0;
    std::uint32_t m_lun = 0;
};
