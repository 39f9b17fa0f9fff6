// The base of the backs that keep their state in mode pages and send their data by memory reads. What the
// host writes into a page is there when it reads the page again.
#pragma once

#include <map>

#include "simulators/back/simulated_back.h"

class CSimulatedPagedBack : public CSimulatedBack {
public:
protected:
    using CSimulatedBack::CSimulatedBack;

    enum Opcode : std::uint8_t { kArm = 0xE1, kDelete = 0xE2 };
    enum PageCode : std::uint8_t {
        kIdentityPage = 0x20,
        kStatusPage = 0x21,
        kCapturePage = 0x23,
        kEepromPage = 0x24,
        kBodyPage = 0x25,
        kFatPage = 0x2A,
    };
    // Bits of the status page. Reading the page clears them.
    enum Event : std::uint16_t {
        kRebooted = 0x01,
        kExposedAtCamera = 0x02,
        kImageInMemory = 0x04,
        kSettingsChanged = 0x10,
        kLiveFrameReady = 0x20,
    };

    void Answer(Exchange& exchange) final;
    virtual void RunDiagnostic(std::uint8_t) {}
    // The commands that only one family knows.
    virtual void AnswerOther(Exchange& exchange) = 0;
    virtual void ReadMemory(Exchange& exchange, std::uint8_t kind, std::uint32_t address,
                            std::span<std::uint8_t> data) = 0;
    // Brings a page up to date before the host reads it.
    virtual void RefreshPage(std::uint8_t code, Bytes& page) = 0;
    // The host has written the page.
    virtual void OnPageWritten(std::uint8_t code, Bytes& page) = 0;

    // Offsets in a page count from its code.
    Bytes& AddPage(std::uint8_t code, std::size_t length, std::uint8_t version);
    Bytes& GetPage(std::uint8_t code);
    // What both families' pages of these kinds begin with.
    Bytes& AddIdentityPage(std::size_t length, std::uint16_t controllerType);
    void RefreshStatus(Bytes& page);
    void SetClock(const Bytes& statusPage);
    // Year, month, day, hour, minute and second in seven bytes.
    void PutDate(std::span<std::uint8_t> bytes, std::size_t offset) const;
    static void PutText(std::span<std::uint8_t> bytes, std::size_t offset, std::string_view text);
    static void PutByteSum(Bytes& page, std::size_t first, std::size_t offset);

    std::uint64_t GetNow() const { return m_now; }
    void Announce(std::uint16_t events) { m_events |= events; }
    void Withdraw(std::uint16_t events) { m_events &= ~events; }
    void BeBusyFor(std::uint32_t milliseconds) { m_busyUntil = m_now + milliseconds; }
    bool IsBusy() const { return m_now < m_busyUntil; }
    void OnPowerUp() override;

private:
    void SensePage(Exchange& exchange);
    void SelectPage(Exchange& exchange);

    std::map<std::uint8_t, Bytes> m_pages;
    std::uint16_t m_events = 0;
    std::uint64_t m_now = 0;
    std::uint64_t m_busyUntil = 0;
    // The back's clock less the host's ticks, in seconds since 1970.
    std::int64_t m_clockOffset = 1'120'000'000;
};
