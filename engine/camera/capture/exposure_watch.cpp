#include "engine/camera/capture/exposure_watch.h"

#include <utility>

#include "engine/camera/protocol/camera_back_protocol.h"

ExposureWatch::ExposureWatch(CCameraBackProtocol& back) : m_back(&back) {
    if (back.GetBackType() != BackType::kEdition) return;
    // The first status may tell of the shot that is about to be fetched. A back that goes on telling of it
    // cannot tell of another one.
    for (int poll = 0; poll < 2; ++poll) {
        m_shotsBefore = back.GetRemoteShotCount();
        m_canTell = back.PollStatusPage(0) == BackResult::kOK;
    }
    m_canTell = m_canTell && m_shotsBefore == back.GetRemoteShotCount();
}

bool ExposureWatch::HasSeenShot() {
    if (!m_canTell || m_back->PollStatusPage(0) != BackResult::kOK) return false;
    return m_back->GetRemoteShotCount() != std::exchange(m_shotsBefore, m_back->GetRemoteShotCount());
}
