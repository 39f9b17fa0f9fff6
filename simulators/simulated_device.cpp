/*
 * Takes a SCSI command through a fixed series of stages: an unplugged device, a pending reset
 * notice, an injected fault, and only then the real answer. Run checks the command's form, answers
 * INQUIRY or hands over to the subclass, and turns a thrown Refusal into a check condition. Tests
 * set faults and filters and read counts and traces through the other methods. One recursive lock
 * guards all this state and is held for a whole command, so commands run one after another.
 */
#include "simulators/simulated_device.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint8_t kInquiry = 0x12;
constexpr std::size_t kMaxMalformedKept = 100;
constexpr std::uint16_t kSensePowerOnOrReset = 0x0629;

// The high byte of `sense` is the sense key and the low byte the additional sense code: 0x0629
// puts 6 in byte 2 and 0x29 in byte 12. Byte 7 counts the bytes that follow it, 18 in all.
ScsiResult MakeSenseResult(std::uint16_t sense) {
    ScsiResult result{.outcome = ScsiResult::Outcome::CheckCondition};
    result.sense[0] = 0x70;
    result.sense[2] = static_cast<std::uint8_t>(sense >> 8);
    result.sense[7] = 10;
    result.sense[12] = static_cast<std::uint8_t>(sense);
    return result;
}

// A field of spaces only gives npos, and npos + 1 is 0, so everything is erased.
std::string GetField(std::span<const std::uint8_t> field) {
    std::string text(field.begin(), field.end());
    return text.erase(text.find_last_not_of(' ') + 1);
}

}  // namespace

ScsiResult CSimulatedDevice::Execute(const ScsiCommand& command) {
    using enum ScsiResult::Outcome;
    const auto lock = Lock();
    if (!m_plugged) return {.outcome = Gone};
    // The notice takes the place of the answer: the command is not run, counted or traced, and
    // uses up no fault.
    if (TakeResetNotice(command)) return MakeSenseResult(kSensePowerOnOrReset);
    ++m_commandCount;
    TracedCommand traced{.length = command.data.size()};
    // The trace holds ten bytes at most. Run refuses a longer command anyway.
    std::copy_n(command.cdb.begin(), std::min(command.cdbLength, traced.cdb.size()), traced.cdb.begin());

    ScsiResult result;
    const std::optional<Fault::Kind> fault = TakeFault(command);
    if (fault == Fault::Kind::Unplug) {
        m_plugged = false;
        result.outcome = Gone;
    } else if (fault == Fault::Kind::Busy) {
        // Linux repeats the command until its time limit.
        const bool staysBusy = m_fault->count == Fault::kForever;
        // A fault that lasts forever keeps its count in TakeFault, so it can still be told apart
        // here.
        result = {.outcome = Busy, .duration = staysBusy ? command.timeout : 0};
    } else if (fault == Fault::Kind::SenseError) {
        result = MakeSenseResult(m_fault->sense);
    } else if (fault == Fault::Kind::Hang) {
        result = {.outcome = TimedOut, .duration = command.timeout};
    } else {
        result = Run(command, traced);
        if (m_trace && command.direction == ScsiDirection::Out && traced.refusal == 0)
            traced.written.assign(command.data.begin(), command.data.end());
        // The command has run in full and only the reported length is halved, rounding down: 96
        // becomes 48, 5 becomes 2.
        if (fault == Fault::Kind::ShortAnswer) result.transferred /= 2;
    }
    if (m_trace) m_trace->push_back(traced);
    return result;
}

bool CSimulatedDevice::TakeResetNotice(const ScsiCommand& command) {
    // The order matters: INQUIRY stops at the first test and leaves the notice for the next other
    // command.
    return command.cdb[0] != kInquiry && std::exchange(m_mustTellOfReset, false);
}

std::optional<Fault::Kind> CSimulatedDevice::TakeFault(const ScsiCommand& command) {
    if (!m_fault || m_fault->count == 0) return std::nullopt;
    if (m_fault->opcode && *m_fault->opcode != command.cdb[0]) return std::nullopt;
    // With after = 2 and count = 1, two matching commands pass and the third is hit.
    if (m_fault->after > 0) {
        --m_fault->after;
        return std::nullopt;
    }
    // Tested after `after` has run out, so a command that doesn't read can use up `after` but
    // never `count`.
    if (m_fault->kind == Fault::Kind::ShortAnswer && command.direction != ScsiDirection::In)
        return std::nullopt;
    if (m_fault->count != Fault::kForever) --m_fault->count;
    m_faultStruck = true;
    return m_fault->kind;
}

ScsiResult CSimulatedDevice::Run(const ScsiCommand& command, TracedCommand& traced) {
    Exchange exchange(command);
    try {
        // The top three bits of an opcode are its group. Groups 0 and 6 take 6 bytes here and the
        // others 10: 0x12 and 0xC5 are short, 0x28 is long.
        const bool isShort = exchange.GetOpcode() < 0x20 || (exchange.GetOpcode() & 0xE0) == 0xC0;
        Require(command.cdbLength == (isShort ? 6u : 10u) && command.data.size() <= kLongestScsiTransfer);
        if (exchange.GetOpcode() == kInquiry)
            exchange.Send(GetInquiry(), exchange.GetField(4, 1));
        else
            Answer(exchange);
    } catch (const Refusal& refusal) {
        traced.refusal = refusal.sense;
        // The shift binds tighter than ==, so this compares the sense keys alone. Other refusals
        // are not kept.
        if (refusal.sense >> 8 == kSenseInvalidField >> 8 && m_malformed.size() < kMaxMalformedKept)
            m_malformed.push_back(traced);
        return MakeSenseResult(refusal.sense);
    }

    const ScsiResult& result = exchange.GetResult();
    // The filter edits the host's buffer in place, limited to the bytes transferred. It runs with
    // the lock held and before a ShortAnswer fault halves the length.
    if (m_answerFilter && command.direction == ScsiDirection::In)
        m_answerFilter(exchange.GetOpcode(), command.data.first(result.transferred));
    return result;
}

std::optional<ScsiAddress> CSimulatedDevice::GetAddress() const {
    const auto lock = Lock();
    return m_address;
}

void CSimulatedDevice::SetAddress(std::optional<ScsiAddress> address) {
    const auto lock = Lock();
    m_address = address;
}

void CSimulatedDevice::SetTarget(std::uint8_t target) {
    const auto lock = Lock();
    if (m_address) m_address->target = target;
    // From now on the device is on a bus, so each later reset or return of power leaves a notice
    // too.
    m_isOnBus = m_mustTellOfReset = true;
}

bool CSimulatedDevice::ResetBus() {
    const auto lock = Lock();
    if (!m_plugged) return false;
    OnPowerUp();
    m_mustTellOfReset = m_isOnBus;
    return true;
}

// Bypasses Execute, so it uses up no fault or reset notice and isn't counted.
std::optional<ScsiIdentity> CSimulatedDevice::GetIdentity() const {
    const auto lock = Lock();
    if (!m_plugged) return std::nullopt;
    const auto inquiry = GetInquiry();
    return ScsiIdentity{GetField(std::span(inquiry).subspan(8, 8)),
                        GetField(std::span(inquiry).subspan(16, 16))};
}

std::array<std::uint8_t, 96> CSimulatedDevice::MakeInquiry(std::uint8_t deviceType, std::string_view vendor,
                                                           std::string_view product,
                                                           std::string_view revision) {
    // Byte 4 counts the bytes after it: 96 - 5 = 91.
    std::array<std::uint8_t, 96> inquiry{deviceType, 0, 2, 2, 91};
    // The three fields take 8 + 16 + 4 = 28 bytes. Short texts keep these spaces behind them,
    // which GetField strips, and longer ones are cut.
    std::fill_n(inquiry.begin() + 8, 28, ' ');
    std::ranges::copy(vendor.substr(0, 8), inquiry.begin() + 8);
    std::ranges::copy(product.substr(0, 16), inquiry.begin() + 16);
    std::ranges::copy(revision.substr(0, 4), inquiry.begin() + 32);
    return inquiry;
}

void CSimulatedDevice::Inject(const Fault& fault) {
    const auto lock = Lock();
    m_fault = fault;
    m_faultStruck = false;
}

bool CSimulatedDevice::HasFaultStruck() const {
    const auto lock = Lock();
    return m_faultStruck;
}

void CSimulatedDevice::ClearFaults() {
    const auto lock = Lock();
    m_fault.reset();
    m_answerFilter = nullptr;
    // Plug takes the lock again, which needs the recursive mutex.
    Plug();
}

void CSimulatedDevice::Unplug() {
    const auto lock = Lock();
    m_plugged = false;
}

void CSimulatedDevice::Plug() {
    const auto lock = Lock();
    // A device that is already plugged in keeps its state and gets no reset notice.
    if (m_plugged) return;
    OnPowerUp();
    m_plugged = true;
    m_mustTellOfReset = m_isOnBus;
}

void CSimulatedDevice::SetAnswerFilter(std::function<void(std::uint8_t, std::span<std::uint8_t>)> filter) {
    const auto lock = Lock();
    m_answerFilter = std::move(filter);
}

std::size_t CSimulatedDevice::GetCommandCount() const {
    const auto lock = Lock();
    return m_commandCount;
}

std::vector<TracedCommand> CSimulatedDevice::GetMalformedCommands() const {
    const auto lock = Lock();
    return m_malformed;
}

void CSimulatedDevice::StartTrace() {
    const auto lock = Lock();
    // Starting again drops the commands traced so far.
    m_trace.emplace();
}

std::vector<TracedCommand> CSimulatedDevice::GetTrace() const {
    const auto lock = Lock();
    return m_trace.value_or(std::vector<TracedCommand>{});
}
