// The polled sequence that makes a back ready for its first shot on the light box.
#include "engine/camera/camera.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/spare/service/run/light_box_rig.h"

namespace {

void SelectDigitalBody(CCameraBackProtocol& back) {
    // Else a bank back keeps the body that was chosen on its display.
    back.ClearRemoteSetupChanged();
    (void)back.SetCameraBody(kBodyDigital, true);
}

}  // namespace

bool CLightBoxRig::PrepareBack() {
    // To be called again and again: each call takes one step and reports whether the back is ready
    // so far. The sequence has no end, since kSetBody leads back to kAskStatus, and so a later
    // restart of the back is noticed as well.
    if (m_bSkipPrepare) return true;
    m_nPrepareState = TakePrepareStep();
    return m_bPrepareResult;
}

CLightBoxRig::PrepareState CLightBoxRig::TakePrepareStep() {
    using enum PrepareState;
    constexpr std::uint32_t settlingTime = 1000;
    // Staying in the present state is how a step waits; the next call asks again.
    const auto goOnWhen = [&](bool isTime, PrepareState next) { return isTime ? next : m_nPrepareState; };
    std::uint32_t length = 0;
    switch (m_nPrepareState) {
        case kNew:
            return goOnWhen(m_back.GetInterface(), kAskStatus);
        case kAskStatus:
            return AskWhetherRestarted();
        case kAwaitIdle:
            // Renewed at each poll until the back is idle, so the settling time counts from the
            // poll that found it idle.
            m_nPrepareTick = m_camera.GetMilliseconds();
            return goOnWhen(m_back.IsIdle(), kSettle);
        case kSettle:
            return goOnWhen(m_camera.GetMilliseconds() - m_nPrepareTick >= settlingTime, kExpose);
        case kExpose:
            return StartClearingShot();
        case kAwaitCommand:
            return goOnWhen(!m_back.IsBusy(), kAwaitShot);
        case kAwaitShot:
            return FollowClearingShot();
        case kBeginRead:
            // Just a running read is waited for; one that is over at once, or refused, goes
            // straight to the end.
            return m_back.ReadImageData({}, {.first = true}, length) == BackResult::kRunning ? kAwaitRead
                                                                                             : kEndRead;
        case kAwaitRead:
            return goOnWhen(!m_back.IsBusy(), kEndRead);
        // Failed shots come here too, so the transfer is closed and the sequence ended on each way
        // out of the clearing shot.
        case kEndRead:
            (void)m_back.CloseTransfer();
            (void)m_back.ShotDone(kSequenceEnd);
            return kSetBody;
        case kSetBody:
            // Tried again in each round until it succeeds; after that a round does no more than
            // ask for the status.
            if (!m_bPrepareResult) MakeLightBoxTheBody();
    }
    return kAskStatus;
}

CLightBoxRig::PrepareState CLightBoxRig::AskWhetherRestarted() {
    BackStatusReport status;
    if (m_back.GetStatus(CCameraBackProtocol::kStatusInterval, status) != BackResult::kOK)
        return PrepareState::kAskStatus;
    // Without a restart the clearing shot is skipped. After one, the result falls back to false,
    // which makes kSetBody choose the body again.
    if (!status.Has(kBackRebooted)) return PrepareState::kSetBody;
    m_back.SetRebooted(false);
    m_bPrepareResult = false;
    return PrepareState::kAwaitIdle;
}

CLightBoxRig::PrepareState CLightBoxRig::StartClearingShot() {
    SelectDigitalBody(m_back);
    // The exposure time of 0 must be in place before the shot settings are written, and the light
    // must be off, as the frame is to clear the sensor.
    const ExposureTimeScope time(m_back, 0);
    SetLight({});
    (void)m_back.ShotDone(kSequenceSingle);
    const BackResult started = m_back.WriteShotSettings(BackShot::kBlack);
    // A shot that never started would be waited for in vain.
    if (!IsAccepted(started)) return PrepareState::kEndRead;
    // A command still running has to finish before the progress of the shot is polled.
    return started == BackResult::kRunning ? PrepareState::kAwaitCommand : PrepareState::kAwaitShot;
}

CLightBoxRig::PrepareState CLightBoxRig::FollowClearingShot() {
    BackResult result = BackResult::kOK;
    std::int32_t percent = 0;
    if (m_back.PollShotProgress(result, percent)) return PrepareState::kBeginRead;
    return IsAccepted(result) ? PrepareState::kAwaitShot : PrepareState::kEndRead;
}

void CLightBoxRig::MakeLightBoxTheBody() {
    SelectDigitalBody(m_back);
    (void)m_back.RefreshCameraSettings(m_back.GetReleaseDelay());
    // SetLight() is tried for each type, but its failure holds up an edition back alone.
    m_bPrepareResult = SetLight({}) || !Is(BackType::kEdition);
}
