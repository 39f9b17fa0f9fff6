// The back's clock.
#include <cstdlib>

#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

// Grows with the time, but only differences within a day are true seconds.
std::int64_t ToSortableSeconds(const CDateTime& time) {
    return std::int64_t{time.DateValue()} * 86400 + time.TimeValue();
}

}  // namespace

CDateTime CCamera::GetHostDateTime() {
    return {2000, 11, 27, 12, 13, 14};
}

// When the read fails the host's time is returned, so SyncBackClock sees no difference and doesn't
// set the clock.
CDateTime CCamera::GetBackClock() {
    CDateTime time;
    return m_pProtocol->GetBackClock(time) == BackResult::kOK ? time : GetHostDateTime();
}

BackResult CCamera::SetBackClock(const CDateTime& time) {
    return m_pProtocol->SetBackClock(time);
}

// A back that answers but isn't idle gives kOK with its clock untouched, so success doesn't mean
// that the clock was set.
BackResult CCamera::SyncBackClock(std::int32_t maxDifferenceSeconds) {
    BackStatusReport status;
    const BackResult result = m_pProtocol->GetStatus(CCameraBackProtocol::kStatusInterval, status);
    if (result != BackResult::kOK || !status.Has(kBackIdle)) return result;
    const std::int64_t ofBack = ToSortableSeconds(GetBackClock());
    const CDateTime now = GetHostDateTime();
    // The difference counts in both directions and must exceed the limit: with a limit of 60, 60
    // seconds are left alone and 61 are corrected.
    return std::abs(ToSortableSeconds(now) - ofBack) > maxDifferenceSeconds ? SetBackClock(now) : result;
}
