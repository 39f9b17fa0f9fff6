#include "platform/base/scsi/scsi_port.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "common/clock.h"
#include "platform/base/thread.h"

namespace {

constexpr std::uint32_t kTurnMilliseconds = 50;
// What the kernel may need beyond a command's time limit to tell of its end.
constexpr std::uint32_t kGraceMilliseconds = 1000;
constexpr std::uint32_t kAtOnceMilliseconds = 500;

// The sense key "unit attention" with the code for power on, reset or bus reset.
bool TellsOfReset(const ScsiResult& result) {
    return result.outcome == ScsiResult::Outcome::CheckCondition && (result.sense[2] & 0x0F) == 6 &&
           result.sense[12] == 0x29;
}

}  // namespace

// A command on its way. It works on a copy of the data, so that whoever sent it may give up on it.
struct CScsiPort::Transfer {
    explicit Transfer(const ScsiCommand& sent) : buffer(sent.data.begin(), sent.data.end()), command(sent) {
        command.data = buffer;
        command.now = GetTickCount64();
    }

    void Run(CScsiDevice& device) {
        result = device.Execute(command);
        wasReset = TellsOfReset(result);
        if (wasReset) result = device.Execute(command);
        hasRun.SetEvent();
    }

    // False when the time was over first.
    bool Wait(std::uint32_t milliseconds) {
        if (!hasRun.Lock(milliseconds)) return false;
        const std::uint64_t end = command.now + result.duration;
        const std::uint64_t now = GetTickCount64();
        if (now >= end) return true;
        if (milliseconds == 0)
            CClock::Get().OnWaiting();
        else
            Sleep(static_cast<std::uint32_t>(std::min<std::uint64_t>(end - now, milliseconds)));
        return GetTickCount64() >= end;
    }

    bool HasFailed() const {
        return result.outcome != ScsiResult::Outcome::Good &&
               result.outcome != ScsiResult::Outcome::CheckCondition;
    }

    std::vector<std::uint8_t> buffer;
    ScsiCommand command;
    ScsiResult result;
    bool wasReset = false;
    CEvent hasRun{CEvent::Reset::Manual};
};

// Runs the commands of a device that blocks, on a thread of its own. Both outlive the port when the device
// doesn't answer.
class CScsiPort::Worker {
public:
    // False when the system has no more threads.
    static bool Begin(const std::shared_ptr<Worker>& worker, std::shared_ptr<CScsiDevice> device) {
        const auto run = [worker, device = std::move(device)] {
            while (const std::shared_ptr<Transfer> transfer = worker->Take())
                transfer->Run(*device);
            return 0u;
        };
        return static_cast<bool>(CThread::Begin("SCSI port", run));
    }

    void Add(std::shared_ptr<Transfer> transfer) {
        const std::lock_guard lock(m_guard);
        m_waiting.push_back(std::move(transfer));
        m_changed.notify_one();
    }

    // What waits is dropped.
    void End() {
        const std::lock_guard lock(m_guard);
        m_hasEnded = true;
        m_changed.notify_one();
    }

private:
    // Null at the end.
    std::shared_ptr<Transfer> Take() {
        std::unique_lock lock(m_guard);
        m_changed.wait(lock, [this] { return m_hasEnded || !m_waiting.empty(); });
        if (m_hasEnded) return nullptr;
        std::shared_ptr<Transfer> next = std::move(m_waiting.front());
        m_waiting.pop_front();
        return next;
    }

    std::mutex m_guard;
    std::condition_variable m_changed;
    std::deque<std::shared_ptr<Transfer>> m_waiting;
    bool m_hasEnded = false;
};

CString GetScannerPortName(std::uint32_t number) {
    return "\\\\.\\Scanner" + std::to_string(number);
}

std::shared_ptr<CScsiPort> CScsiPort::Open(std::uint32_t number, PortAccess access) {
    std::shared_ptr<CScsiDevice> device = CScsiBus::Get().Open(number, access);
    return device ? std::make_shared<CScsiPort>(std::move(device)) : nullptr;
}

CScsiPort::~CScsiPort() {
    if (m_worker) m_worker->End();
}

// A simulated device answers on the caller's thread. On a thread of its own it would race with a test's
// clock, which lets ten seconds pass in no time.
std::shared_ptr<CScsiPort::Transfer> CScsiPort::Send(const ScsiCommand& command) {
    auto transfer = std::make_shared<Transfer>(command);
    if (m_device->Blocks() && !m_worker) {
        auto worker = std::make_shared<Worker>();
        if (Worker::Begin(worker, m_device)) m_worker = std::move(worker);
    }
    if (m_worker)
        m_worker->Add(transfer);
    else
        transfer->Run(*m_device);
    return transfer;
}

ScsiResult CScsiPort::Deliver(const Transfer& transfer, std::span<std::uint8_t> data) {
    const ScsiResult& result = transfer.result;
    m_wasReset |= transfer.wasReset;
    if (transfer.command.direction == ScsiDirection::In)
        std::copy_n(transfer.buffer.begin(),
                    std::min({result.transferred, data.size(), transfer.buffer.size()}), data.begin());
    return result;
}

bool CScsiPort::IsOccupied() const {
    return (m_started && !m_started->Wait(0)) || (m_unanswered && !m_unanswered->Wait(0));
}

// Returns why nobody waits any longer; nothing when the command has ended.
std::optional<ScsiResult::Outcome> CScsiPort::Await(Transfer& transfer, std::uint64_t deadline,
                                                    const KeepsWaiting& keepsWaiting) {
    while (!transfer.Wait(kTurnMilliseconds)) {
        if (GetTickCount64() > deadline) return ScsiResult::Outcome::TimedOut;
        if (keepsWaiting && !keepsWaiting()) return ScsiResult::Outcome::GivenUp;
    }
    return std::nullopt;
}

// Earlier commands are waited for first, so that none reaches the device after its sender has given up. When
// that takes so long because the device is busy, the end of the time doesn't make it a silent one.
ScsiResult CScsiPort::Run(const ScsiCommand& command, const KeepsWaiting& keepsWaiting) {
    using enum ScsiResult::Outcome;
    const std::uint64_t deadline = GetTickCount64() + command.timeout + kGraceMilliseconds;
    bool wasBusy = false;
    const auto await = [&](Transfer& transfer) {
        const std::optional<ScsiResult::Outcome> failure = Await(transfer, deadline, keepsWaiting);
        return failure == TimedOut && wasBusy ? Busy : failure;
    };
    for (const std::shared_ptr<Transfer>& earlier : {m_started, m_unanswered}) {
        if (!earlier || earlier->Wait(0)) continue;
        if (const auto failure = await(*earlier)) return {.outcome = *failure};
        wasBusy = earlier->result.outcome == Busy;
    }
    // Windows that are painted meanwhile may send a command, too.
    const std::shared_ptr<Transfer> transfer = m_unanswered = Send(command);
    if (const auto failure = await(*transfer)) return {.outcome = *failure};
    if (m_unanswered == transfer) m_unanswered.reset();
    return Deliver(*transfer, command.data);
}

ScsiResult CScsiPort::Execute(const ScsiCommand& command, const KeepsWaiting& keepsWaiting) {
    const bool hasJustGivenUp = m_givenUp && GetTickCount64() - m_givenUp->time < kAtOnceMilliseconds;
    const ScsiResult result = hasJustGivenUp && IsOccupied() ? ScsiResult{.outcome = m_givenUp->outcome}
                                                             : Run(command, keepsWaiting);
    NoteGivingUp(result.outcome);
    return result;
}

void CScsiPort::NoteGivingUp(ScsiResult::Outcome outcome) {
    m_givenUp.reset();
    if (outcome == ScsiResult::Outcome::GivenUp || outcome == ScsiResult::Outcome::TimedOut)
        m_givenUp = {GetTickCount64(), outcome};
}

ScsiResult CScsiPort::Glance(const ScsiCommand& command, const KeepsWaiting& keepsWaiting) {
    if (IsOccupied()) return {.outcome = ScsiResult::Outcome::GivenUp};
    // How the last glance has ended after all.
    const std::shared_ptr<Transfer> last = std::exchange(m_unanswered, nullptr);
    if (last && last->HasFailed()) return last->result;
    return Run(command, keepsWaiting);
}

void CScsiPort::Start(const ScsiCommand& command) {
    m_started = Send(command);
}

std::optional<ScsiResult> CScsiPort::Poll(std::span<std::uint8_t> data) {
    if (!m_started || !m_started->Wait(0)) return std::nullopt;
    return Deliver(*std::exchange(m_started, nullptr), data);
}

ScsiResult CScsiPort::Finish(std::span<std::uint8_t> data, const KeepsWaiting& keepsWaiting) {
    const std::shared_ptr<Transfer> started = m_started;
    if (!started) return {.outcome = ScsiResult::Outcome::Failed};
    const std::uint64_t deadline = started->command.now + started->command.timeout + kGraceMilliseconds;
    const std::optional<ScsiResult::Outcome> failure = Await(*started, deadline, keepsWaiting);
    const ScsiResult result = failure ? ScsiResult{.outcome = *failure} : Deliver(*started, data);
    if (!failure && m_started == started) m_started.reset();
    NoteGivingUp(result.outcome);
    return result;
}
