#include "engine/devices/pages/log_page.h"

#include "engine/devices/transport/hw_interface.h"

ScsiStatus CLogPage::Read(CHWInterface* transport) {
    if (!transport) return ScsiStatus::Good;
    return transport->SendCDB(kHwiLogSense, std::uint32_t{m_pageCode} << 24, m_buffer);
}

std::int32_t CLogPage::GetCounter(std::size_t offset) const {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < 4; ++i)
        value |= std::uint32_t{m_buffer[offset + i]} << (8 * i);
    return static_cast<std::int32_t>(value);
}
