// Waiting for a back, and what its status means.
#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/vendor_opcodes.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/threads/progress.h"

namespace {

using StatusPage = CModePageShortStatus;

// The low bits of an old back's first status byte, and its other bits.
enum OldState {
    kOldIdle = 0,
    kOldUnknown = 1,
    kOldDeaf = 2,
    kOldWorking = 3,
    kOldStarting = 4,
    kOldStoring = 5
};
constexpr std::uint8_t kOldRebootedBit = 0x10;
constexpr std::uint8_t kOldFeatureBit = 0x20;
constexpr std::uint8_t kOldAlarmBit = 0x40;

std::uint8_t PackNibbles(std::uint8_t high, std::uint8_t low) {
    return static_cast<std::uint8_t>(high << 4 | (low & 0x0F));
}

}  // namespace

bool CCameraBackProtocol::PollTimer::IsDue(std::uint32_t interval) const {
    return interval == 0 || !m_last || GetTickCount() - *m_last >= std::max(interval, m_holdOff);
}

void CCameraBackProtocol::PollTimer::Note(std::uint32_t holdOff) {
    m_last = GetTickCount();
    m_holdOff = holdOff;
}

void CCameraBackProtocol::SetProgress(CProgress* progress, std::uint32_t duration) {
    m_progress = progress;
    m_progressStart = GetTickCount();
    m_progressDuration = duration;
}

void CCameraBackProtocol::UpdateProgress() {
    if (!m_progress) return;
    if (m_progressDuration > 0) {
        m_progress->SetFraction(std::min(double(GetTickCount() - m_progressStart) / m_progressDuration, 1.0));
    }
    // Only to keep the windows alive: whoever owns the progress acts on a cancel.
    m_progress->CheckCancel();
}

void CCameraBackProtocol::Idle() {
    m_camera ? m_camera->Idle() : Sleep(1);
}

bool CCameraBackProtocol::WaitFor(std::uint32_t timeOut, const std::function<bool()>& isDone) {
    for (const std::uint32_t start = GetTickCount(); !isDone(); Idle()) {
        if (GetTickCount() - start >= timeOut) return false;
        UpdateProgress();
    }
    return true;
}

void CCameraBackProtocol::Wait(std::uint32_t milliseconds) {
    WaitFor(milliseconds, [] { return false; });
}

bool CCameraBackProtocol::IsBusy() {
    if (!IsConnected()) AbandonCommand(BackResult::kUnavailable);
    if (m_pending) {
        m_asyncResult = Send(m_pending->cdb, m_pending->data, m_pending->async);
        if (m_asyncResult == BackResult::kBusy) return true;
        m_pending.reset();
    }
    return IsCommandRunning();
}

BackResult CCameraBackProtocol::Finish(BackResult started, std::uint32_t timeOut) {
    return FinishCommand(started, timeOut, [this] { return !IsBusy(); });
}

BackResult CCameraBackProtocol::FinishRead(BackResult started, std::uint32_t timeOut) {
    return FinishCommand(started, timeOut, [this] {
        if (m_asyncRunning && IsConnected()) m_pInterface->AwaitData();
        return !IsBusy();
    });
}

BackResult CCameraBackProtocol::FinishCommand(BackResult started, std::uint32_t timeOut,
                                              const std::function<bool()>& hasEnded) {
    if (started != BackResult::kRunning) return started;
    const bool ended = WaitFor(timeOut, [&] {
        if (!hasEnded()) return false;
        if (m_asyncResult != BackResult::kBusy) return true;
        m_pending = m_asyncCommand;
        return false;
    });
    if (!ended) AbandonCommand(BackResult::kTimeOut);
    return m_asyncResult;
}

BackResult CCameraBackProtocol::ReadBusyStatus(bool& busy) {
    std::array<std::uint8_t, 2> reply{};
    const BackResult result = Send({kOpBusyStatus, 0, 0, 0, reply.size()}, reply, false);
    m_trace.Add(kOpBusyStatus, reply[0], ByteOf(static_cast<std::uint16_t>(m_lastStatus), 0));
    m_busyPoll.Note();
    busy = reply[0] == static_cast<std::uint8_t>(ScsiStatus::Busy) && !WasRejected();
    return result == BackResult::kOK || WasRejected() ? BackResult::kOK : BackResult::kFailed;
}

bool CCameraBackProtocol::PollBusyStatus(bool force, BackResult& result) {
    if (!CanSendVendorCommands()) {
        result = BackResult::kNotSupported;
        return false;
    }
    if (!force && !m_busyPoll.IsDue(kBusyPollInterval)) return true;
    bool busy = false;
    if (ReadBusyStatus(busy) != BackResult::kOK) result = BackResult::kFailed;
    return busy;
}

BackResult CCameraBackProtocol::WaitUntilReady(std::uint32_t timeOut, bool progressOnly) {
    if (!CanSendVendorCommands()) return BackResult::kNotSupported;
    m_busyPoll.Clear();
    progressOnly ? UpdateProgress() : Wait(kBusyPollInterval);

    BackResult result = BackResult::kOK;
    if (!WaitFor(timeOut, [&] { return !PollBusyStatus(false, result) || result != BackResult::kOK; })) {
        return BackResult::kTimeOut;
    }
    if (result != BackResult::kOK) return result;
    if (!progressOnly) Wait(kBusyPollInterval);
    return result;
}

BackResult CCameraBackProtocol::PollStatusPage(std::uint32_t minimumInterval) {
    if (!CanSendVendorCommands()) return BackResult::kUnavailable;
    if (!m_statusPoll.IsDue(minimumInterval)) return BackResult::kOK;
    CBackPage page = Is(BackType::kEdition) ? CBackPage(CModePageMarloStatus()) : CBackPage(StatusPage());
    return PollStatusPage(page);
}

BackResult CCameraBackProtocol::PollStatusPage(CBackPage& page) {
    if (!CanSendVendorCommands()) return BackResult::kUnavailable;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) {
        // The next poll must not take the state before the failure for a fresh one.
        m_statusPoll.Clear();
        return result;
    }
    m_statusPoll.Note();
    m_bankState = page.Get(StatusPage::kBankState);
    m_backState = Is(BackType::kEdition) ? 0 : page.Get(StatusPage::kBackState);
    if (Is(BackType::kEdition))
        m_editionOrientation =
            CModePageMarloStatus::GetDegrees(page.Get(CModePageMarloStatus::kOrientationCode));
    const std::uint16_t bits = page.Get(StatusPage::kStatusBits);
    m_trace.ReplaceLast(0x80 + StatusPage::kCode, m_backState, ByteOf(bits, 1), ByteOf(bits, 0));
    Is(BackType::kEdition) ? NoteEditionEvents(bits) : NoteBankEvents(bits);
    return BackResult::kOK;
}

void CCameraBackProtocol::NoteBankEvents(std::uint16_t bits) {
    const bool isReady = m_backState == StatusPage::kReady || m_backState == StatusPage::kStoring;
    if (bits & StatusPage::kRebooted || (isReady && !m_wasReady)) {
        m_events.rebooted = m_events.remoteSetupChanged = true;
    }
    m_wasReady = isReady;
    if (bits & StatusPage::kRemoteExposure && HasFirmware(120) && m_Ident.runningFpga[0] >= 22) {
        m_events.remoteExposure = true;
    }
    if (bits & StatusPage::kPreviewReady) m_events.previewReady = true;
    m_events.buttonIsDown = (bits & StatusPage::kButtonWasDown) != 0;
    if (m_events.buttonIsDown) m_events.buttonWasDown = true;
    if (!Is(BackType::kBank)) return;
    if (bits & StatusPage::kRemoteSetupChanged && HasFirmware(130)) m_events.remoteSetupChanged = true;
    if (bits & StatusPage::kLiveVideoReady && HasFirmware(136)) m_events.liveVideoReady = true;
}

void CCameraBackProtocol::NoteEditionEvents(std::uint16_t bits) {
    if (bits & CModePageMarloStatus::kRemoteExposure) {
        m_hasReplacedShot = std::exchange(m_events.remoteExposure, true);
        ++m_remoteShotCount;
        m_shotEnd = GetTickCount() + (HasFirmware(133) ? 2000 : 0);
    }
    if (bits & CModePageMarloStatus::kTakeImage) m_events.takeImage = true;
    if (bits & CModePageMarloStatus::kRemoteSetupChanged) m_events.remoteSetupChanged = true;
    if (bits & CModePageMarloStatus::kFurtherEvent) m_events.editionEvent = true;
}

BackResult CCameraBackProtocol::UpdateStatusFlags(bool abort) {
    if (abort) {
        if (!m_pInterface || !Is(BackType::kBank) || !HasFirmware(134)) return BackResult::kNotSupported;
        return SendVendorCommand({kOpAbortSeries});
    }
    if (const BackResult result = PollStatusPage(500); result != BackResult::kOK) return result;
    if (!m_events.previewReady) return BackResult::kRunning;
    m_events.previewReady = m_events.remoteExposure = false;
    return FreeHeldSlots();
}

BackResult CCameraBackProtocol::GetStatus(std::uint32_t minimumInterval, BackStatusReport& report) {
    report = {};
    if (!m_pInterface) return BackResult::kUnavailable;
    if (IsOld()) {
        const BackResult result = GetOldStatus(minimumInterval, report);
        return result == BackResult::kOK && report.Has(kBackRebooted) ? AcknowledgeRestart() : result;
    }
    if (const BackResult result = PollStatusPage(minimumInterval); result != BackResult::kOK) return result;
    if (m_bankState != StatusPage::kBankReady) return BackResult::kOK;
    Is(BackType::kEdition) ? ReportEditionStatus(report) : ReportBankStatus(report);
    if (m_events.rebooted) report.flags |= kBackRebooted;
    if (m_events.remoteSetupChanged) report.flags |= kBackSetupChanged;
    return BackResult::kOK;
}

bool CCameraBackProtocol::IsIdle() {
    BackStatusReport report;
    return GetStatus(kStatusInterval, report) == BackResult::kOK && report.Has(kBackIdle);
}

void CCameraBackProtocol::ReportBankStatus(BackStatusReport& report) const {
    switch (m_backState) {
        case StatusPage::kStarting:
            report.flags = kBackStarting;
            break;
        case StatusPage::kStandBy:
        case StatusPage::kReady:
            report.flags = kBackIdle;
            break;
        case StatusPage::kStoring:
            report.flags = kBackIdle | kBackStoring;
            break;
        case StatusPage::kWorking:
            report.flags = kBackIdle | kBackWorking;
            break;
    }
    if (m_Body.change == BodyChange::kLimitsChanged) report.flags |= kBackBodyChanged;
    report.ready = m_events.remoteExposure;
}

void CCameraBackProtocol::ReportEditionStatus(BackStatusReport& report) {
    report.flags = kBackIdle;
    // Whoever reads the status for another reason leaves it standing.
    report.ready = m_events.remoteExposure && m_events.takeImage;
}

BackResult CCameraBackProtocol::PollOldStatus(std::uint32_t minimumInterval) {
    if (!m_statusPoll.IsDue(minimumInterval)) return BackResult::kOK;
    auto& status = m_oldStatus = {};
    if (const BackResult result = SendNumberedCommand(kOldStatus, status); result != BackResult::kOK) {
        m_statusPoll.Clear();
        return result;
    }
    m_trace.ReplaceLast(kOldStatus, PackNibbles(status[0], status[1]), PackNibbles(status[2], status[3]),
                        PackNibbles(status[4], status[5]));
    if (status[0] & kOldRebootedBit) m_events.rebooted = true;
    if (status[0] & kOldAlarmBit) m_Ident.alarm = true;
    m_statusPoll.Note((status[0] & 0x0F) == kOldDeaf ? 2500 : 0);
    return BackResult::kOK;
}

bool CCameraBackProtocol::IsOldBackIdle() {
    if (!HasFirmware(6000) || PollOldStatus(0) != BackResult::kOK) return false;
    const bool isShotOver = m_oldStatus[5] == 3 || m_oldStatus[5] == 4;
    return (m_oldStatus[0] & 0x0F) == kOldIdle && isShotOver;
}

BackResult CCameraBackProtocol::GetOldStatus(std::uint32_t minimumInterval, BackStatusReport& report) {
    if (Is(BackType::kOld) && HasFirmware(6000) && PollOldStatus(minimumInterval) == BackResult::kOK) {
        const int state = m_oldStatus[0] & 0x0F;
        if (state != kOldUnknown && state <= kOldStoring) {
            DecodeOldStatus(report);
            return BackResult::kOK;
        }
    }
    return GetShortOldStatus(report);
}

void CCameraBackProtocol::DecodeOldStatus(BackStatusReport& report) const {
    static constexpr std::uint16_t flagsByState[] = {kBackIdle,     0,           0, kBackWorking,
                                                     kBackStarting, kBackStoring};
    const auto& status = m_oldStatus;
    const int state = status[0] & 0x0F;
    report.flags = flagsByState[state];
    if (m_events.rebooted && state != kOldDeaf) report.flags |= kBackRebooted;
    if (m_Ident.alarm) report.flags |= kBackAlarm;
    if (status[0] & kOldFeatureBit && m_Ident.hasFeature) report.flags |= kBackFeatureActive;
    if (status[1] & 3) report.flags |= kBackCondition;
    if ((status[1] & 3) == 1) report.flags |= kBackFirstCondition;
    if (report.Has(kBackWorking)) {
        report.progress = status[2];
    } else if (status[2] != 0) {
        report.flags |= kBackWorkDone;
        report.progress = 100;
    }
    report.ready = status[5] == 3 || status[5] == 4 ? status[4] : 0;
}

BackResult CCameraBackProtocol::GetShortOldStatus(BackStatusReport& report) {
    std::array<std::uint8_t, 3> status{};
    if (const BackResult result = SendNumberedCommand(kOldStatus, status); result != BackResult::kOK)
        return result;
    report = {.flags = kBackIdle, .progress = status[2]};
    switch (status[0] & 0x1F) {
        case kOldIdle:
            if (status[2] == 1) report = {.flags = kBackIdle, .ready = 1};
            break;
        case kOldDeaf:
            report.flags = 0;
            break;
        case kOldWorking:
            report.flags |= kBackWorking;
            break;
        case kOldRebootedBit:
            report.flags |= kBackRebooted;
            m_Info.valid = false;
            break;
    }
    if (status[0] & kOldFeatureBit && m_Ident.hasFeature) report.flags |= kBackFeatureActive;
    return BackResult::kOK;
}

BackResult CCameraBackProtocol::AcknowledgeRestart() {
    return HasFirmware(5013, 5026) || HasFirmware(6000) ? SendOldBytes(kOldAcknowledge, {1})
                                                        : BackResult::kOK;
}
