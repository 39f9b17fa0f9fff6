// Notices a shot at the camera while the edition back sends a picture, or holds one. It has memory for one,
// so that the former one is lost, or both are damaged.
#pragma once

#include <cstdint>

class CCameraBackProtocol;

class ExposureWatch {
public:
    // Begins before a transfer. Other backs have memory for several pictures, and are not asked.
    explicit ExposureWatch(CCameraBackProtocol& back);
    bool HasSeenShot();
    bool CanTell() const { return m_canTell; }

private:
    CCameraBackProtocol* m_back;
    bool m_canTell = false;
    std::uint32_t m_shotsBefore = 0;
};
