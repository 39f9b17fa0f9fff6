#include "platform/base/scsi/scsi_port.h"

#include <algorithm>

#include "common/clock.h"

namespace {

// The sense key "unit attention" with the code for power on, reset or bus reset.
bool TellsOfReset(const ScsiResult& result) {
    return result.outcome == ScsiResult::Outcome::CheckCondition && (result.sense[2] & 0x0F) == 6 &&
           result.sense[12] == 0x29;
}

}  // namespace

CString GetScannerPortName(std::uint32_t number) {
    return "\\\\.\\Scanner" + std::to_string(number);
}

std::shared_ptr<CScsiPort> CScsiPort::Open(std::uint32_t number, PortAccess access) {
    std::shared_ptr<CScsiDevice> device = CScsiBus::Get().Open(number, access);
    return device ? std::make_shared<CScsiPort>(std::move(device)) : nullptr;
}

CScsiPort::~CScsiPort() {
    std::unique_lock lock(m_guard);
    FinishStarted(lock);
}

ScsiResult CScsiPort::RunOnDevice(const ScsiCommand& command) {
    const ScsiResult result = m_device->Execute(command);
    return TellsOfReset(result) ? m_device->Execute(command) : result;
}

ScsiResult CScsiPort::Execute(ScsiCommand command) {
    {
        std::unique_lock lock(m_guard);
        FinishStarted(lock);
    }
    command.now = GetTickCount64();
    const ScsiResult result = RunOnDevice(command);
    if (result.duration != 0) Sleep(result.duration);
    return result;
}

void CScsiPort::Start(const ScsiCommand& command) {
    std::unique_lock lock(m_guard);
    FinishStarted(lock);
    if (m_buffer.size() < command.data.size()) m_buffer.resize(command.data.size());
    if (command.direction == ScsiDirection::Out) std::ranges::copy(command.data, m_buffer.begin());
    m_started = command;
    m_started.data = std::span(m_buffer).first(command.data.size());
    m_started.now = GetTickCount64();
    m_state = State::Started;

    if (!m_device->Blocks()) return RunStarted();
    if (!m_helper.joinable()) m_helper = std::jthread([this](std::stop_token stop) { RunHelper(stop); });
    m_changed.notify_all();
}

std::optional<ScsiResult> CScsiPort::Poll(std::span<std::uint8_t> data) {
    const std::lock_guard lock(m_guard);
    if (m_state != State::Completed) return std::nullopt;
    if (m_result.duration != 0 && GetTickCount64() - m_started.now < m_result.duration) {
        CClock::Get().OnWaiting();
        return std::nullopt;
    }
    if (m_started.direction == ScsiDirection::In)
        std::copy_n(m_buffer.begin(), std::min({m_result.transferred, data.size(), m_buffer.size()}),
                    data.begin());
    m_state = State::Idle;
    return m_result;
}

// Bounded by the command's own time-out, which the kernel enforces.
void CScsiPort::FinishStarted(std::unique_lock<std::mutex>& lock) {
    if (m_state == State::Started) m_changed.wait(lock, [this] { return m_state != State::Started; });
}

// A simulated device answers on the caller's thread. On a thread of its own it would race with a test's
// clock, which lets ten seconds pass in no time.
void CScsiPort::RunStarted() {
    m_result = RunOnDevice(m_started);
    m_state = State::Completed;
}

void CScsiPort::RunHelper(std::stop_token stop) {
    std::unique_lock lock(m_guard);
    while (m_changed.wait(lock, stop, [this] { return m_state == State::Started; })) {
        lock.unlock();
        const ScsiResult result = RunOnDevice(m_started);
        lock.lock();
        m_result = result;
        m_state = State::Completed;
        m_changed.notify_all();
    }
}
