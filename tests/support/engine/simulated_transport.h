// A transport straight to a simulated device, for the engine's tests, which have no port layer. Asynchronous
// commands complete at once.
#pragma once

#include <algorithm>

#include "common/clock.h"
#include "common/scsi_device.h"
#include "engine/devices/transport/hw_interface.h"

// Hands each command directly to a device object and turns the result into a status, a residue
// and, where there is sense data, an error. A waiting command returns what Run gives. An
// asynchronous one runs just as early, through Resend, but its outcome is held in m_asyncResult
// until DataReady is asked, so callers still pass through the pending state.
class SimulatedTransport : public CHWInterface {
public:
    explicit SimulatedTransport(CScsiDevice& device) : m_device(device) { SetBusyMarkerCheck(true); }

    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
        const ScsiDirection direction = data.empty()        ? ScsiDirection::None
                                        : IsDataOut(cdb[0]) ? ScsiDirection::Out
                                                            : ScsiDirection::In;
        ScsiCommand command{
            .cdbLength = GetCdbLength(cdb[0]), .direction = direction, .data = data, .timeout = GetTimeout()};
        std::ranges::copy(cdb, command.cdb.begin());
        if (completion == Completion::Wait) return Run(command);
        // The copy holds only a view of the caller's data, so that buffer has to outlive any
        // Resend.
        m_async = command;
        static_cast<void>(Resend());
        // Pending covers the status that Run left; the real one is already in m_asyncResult.
        return m_lastStatus = ScsiStatus::Pending;
    }

    ScsiStatus Resend() override {
        static_cast<void>(Run(m_async));
        m_asyncResult = {m_lastStatus, m_residue};
        m_dataReady = false;
        return ScsiStatus::Good;
    }

    bool DataReady() override {
        // The first call after a command publishes its outcome; later ones just repeat the flag.
        if (!m_asyncResult) return m_dataReady;
        std::tie(m_lastStatus, m_residue) = *m_asyncResult;
        m_asyncResult.reset();
        return m_dataReady = true;
    }

private:
    ScsiStatus Run(ScsiCommand command) {
        command.now = GetTickCount64();
        const ScsiResult result = m_device.Execute(command);
        if (result.duration != 0) Sleep(result.duration);
        // Set before the outcome is looked at, so failed commands have a residue too. With 512
        // bytes asked for and 500 transferred it is 12.
        m_residue = command.data.size() - result.transferred;
        if (result.outcome == ScsiResult::Outcome::CheckCondition) {
            // The sense key goes into the high byte and the additional code into the low one: 0x06
            // and 0x29 give 0x0629.
            PushError(result.sense[2] << 8 | result.sense[12]);
            return m_lastStatus = ScsiStatus::CheckCondition;
        }
        if (result.outcome != ScsiResult::Outcome::Good)
            return m_lastStatus =
                       result.outcome == ScsiResult::Outcome::Busy ? ScsiStatus::Busy : ScsiStatus::Failed;
        m_lastStatus = ScsiStatus::Good;
        // A short read leaves zeros at the end, not what the buffer held before.
        if (command.direction == ScsiDirection::In) std::ranges::fill(command.data.last(m_residue), 0);
        CheckReadBusyMarker(command.cdb[0], command.data);
        return ScsiStatus::Good;
    }

    CScsiDevice& m_device;
    ScsiCommand m_async;
    std::optional<std::pair<ScsiStatus, std::size_t>> m_asyncResult;
};
