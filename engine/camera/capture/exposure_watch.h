// Notices a shot at the camera while the edition back sends a picture. It has memory for one, so that neither
// can be relied on then.
#pragma once

#include <cstdint>

class CCameraBackProtocol;

class ExposureWatch {
public:
    // Begins before the transfer. Other backs have memory for several pictures, and are not asked.
    explicit ExposureWatch(CCameraBackProtocol& back);
    // Asks the back, which then no longer announces that shot.
    bool HasSeenShot();

private:
    CCameraBackProtocol& m_back;
    bool m_canTell = false;
    std::uint32_t m_shotsBefore = 0;
};
