#include "simulators/back/paged_back.h"

#include <chrono>
#include <numeric>
#include <utility>

namespace {

constexpr std::uint8_t kTestUnitReady = 0x00;
constexpr std::uint8_t kSendDiagnostic = 0x1D;
constexpr std::uint8_t kReadMemory = 0x28;
constexpr std::uint8_t kModeSelect = 0x55;
constexpr std::uint8_t kModeSense = 0x5A;
constexpr std::uint8_t kRestart = 0xD0;
constexpr std::uint8_t kRemoteMode = 0xD1;
constexpr std::uint8_t kBusyStatus = 0xDF;

constexpr std::size_t kModeHeaderSize = 8;
constexpr std::size_t kDateOffset = 8;

}  // namespace

void CSimulatedPagedBack::OnPowerUp() {
    m_events = 0;
    m_busyUntil = 0;
    PutLittleEndian(GetPage(kIdentityPage), 8, 4, GetSerial());
}

void CSimulatedPagedBack::Answer(Exchange& exchange) {
    m_now = exchange.GetMilliseconds();
    switch (exchange.GetOpcode()) {
        case kSendDiagnostic:
            RunDiagnostic(exchange[2]);
            return exchange.ExpectNoData();
        case kTestUnitReady:
        case kRemoteMode:
            return exchange.ExpectNoData();
        case kModeSense:
            return SensePage(exchange);
        case kModeSelect:
            return SelectPage(exchange);
        case kBusyStatus:
            return exchange.Send(Bytes{static_cast<std::uint8_t>(IsBusy() ? 8 : 0), 0}, exchange[4]);
        case kRestart:
            OnPowerUp();
            return exchange.ExpectNoData();
        case kReadMemory:
            return ReadMemory(exchange, exchange[2], (exchange[1] & 0x1F) << 24 | exchange.GetField(3, 3),
                              exchange.BeginSend(exchange.GetField(6, 3)));
        default:
            return AnswerOther(exchange);
    }
}

Bytes& CSimulatedPagedBack::AddPage(std::uint8_t code, std::size_t length, std::uint8_t version) {
    Bytes& page = m_pages[code] = {code, 0, 0, version};
    page.resize(length);
    PutLittleEndian(page, 1, 2, length - 3);
    return page;
}

Bytes& CSimulatedPagedBack::GetPage(std::uint8_t code) {
    Require(m_pages.contains(code));
    return m_pages[code];
}

void CSimulatedPagedBack::SensePage(Exchange& exchange) {
    Bytes& page = GetPage(exchange[2]);
    RefreshPage(exchange[2], page);
    // The host asks for whole words.
    Bytes answer(RoundUp(kModeHeaderSize + page.size(), 2));
    PutLittleEndian(answer, 0, 2, page.size());
    std::ranges::copy(page, answer.begin() + kModeHeaderSize);
    exchange.Send(answer, exchange.GetField(6, 3));
}

void CSimulatedPagedBack::SelectPage(Exchange& exchange) {
    const std::span<const std::uint8_t> data = exchange.Receive(exchange.GetField(6, 3));
    const auto code = static_cast<std::uint8_t>(GetLittleEndian(data, kModeHeaderSize, 1));
    const std::span<const std::uint8_t> written = data.subspan(kModeHeaderSize);
    Bytes& page = GetPage(code);
    Require(GetLittleEndian(data, 0, 2) == written.size() &&
                GetLittleEndian(written, 1, 2) + 3 == written.size() && written.size() > 4 &&
                written.size() <= page.size(),
            kSenseInvalidParameter);
    // The layout's version is the back's own.
    std::copy(written.begin() + 4, written.end(), page.begin() + 4);
    OnPageWritten(code, page);
}

Bytes& CSimulatedPagedBack::AddIdentityPage(std::size_t length, std::uint16_t controllerType) {
    Bytes& page = AddPage(kIdentityPage, length, 1);
    PutLittleEndian(page, 4, 2, controllerType);
    PutLittleEndian(page, 6, 2, GetFirmware());
    PutLittleEndian(page, 8, 4, GetSerial());
    return page;
}

void CSimulatedPagedBack::RefreshStatus(Bytes& page) {
    constexpr std::uint8_t bankReady = 1, batteryFull = 100;
    const int degrees = GetTemperature(29);
    page[4] = bankReady;
    PutLittleEndian(page, 6, 2, std::exchange(m_events, 0));
    PutDate(page, kDateOffset);
    page[17] = batteryFull;
    PutLittleEndian(page, 19, 2, 256 * degrees);
    PutLittleEndian(page, 21, 2, 256 * degrees);
}

void CSimulatedPagedBack::PutDate(std::span<std::uint8_t> bytes, std::size_t offset) const {
    using namespace std::chrono;
    const sys_seconds now{seconds(m_clockOffset + static_cast<std::int64_t>(m_now / 1000))};
    const year_month_day date(floor<days>(now));
    const hh_mm_ss time(now - floor<days>(now));
    PutLittleEndian(bytes, offset, 2, static_cast<int>(date.year()));
    const std::int64_t rest[] = {static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                                 time.hours().count(), time.minutes().count(), time.seconds().count()};
    for (std::size_t i = 0; i < std::size(rest); ++i)
        PutLittleEndian(bytes, offset + 2 + i, 1, rest[i]);
}

void CSimulatedPagedBack::SetClock(const Bytes& statusPage) {
    using namespace std::chrono;
    const std::uint8_t* bytes = &statusPage[kDateOffset];
    const year_month_day date = year(bytes[0] | bytes[1] << 8) / month(bytes[2]) / day(bytes[3]);
    Require(date.ok(), kSenseInvalidParameter);
    const sys_seconds time = sys_days(date) + hours(bytes[4]) + minutes(bytes[5]) + seconds(bytes[6]);
    m_clockOffset = time.time_since_epoch().count() - static_cast<std::int64_t>(m_now / 1000);
}

void CSimulatedPagedBack::PutText(std::span<std::uint8_t> bytes, std::size_t offset, std::string_view text) {
    std::ranges::copy(text, bytes.subspan(offset).begin());
}

// The sum of the bytes from `first` up to the sum itself.
void CSimulatedPagedBack::PutByteSum(Bytes& page, std::size_t first, std::size_t offset) {
    PutLittleEndian(page, offset, 2, std::accumulate(&page[first], &page[offset], 0));
}
