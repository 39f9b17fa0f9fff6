// The film scanner's line to its device: it sends commands, waits for the device, reports sense errors and
// knows whether the running operation must stop. The scanner owns it; the transport and the progress are not
// owned. Every wait is bounded, and without a transport nothing is sent.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "engine/devices/pages/mode_page.h"
#include "engine/devices/scanner/scanner_types.h"
#include "engine/devices/transport/scsi.h"
#include "engine/pipeline/source/scan_status.h"

class CHWInterface;
class CProgress;

// The protocol counts in ticks of 1/60 s, each taken as 17 ms.
constexpr std::int32_t kTicksPerSecond = 60;

// A deadline on the replaceable clock. One that was never started has expired.
class CTickTimer {
public:
    CTickTimer() = default;
    explicit CTickTimer(std::int32_t ticks) { Start(ticks); }
    void Start(std::int32_t ticks);
    bool IsExpired() const;

private:
    std::uint64_t m_deadline = 0;
};

// Sense errors that the driver acts on.
enum ScannerSense : std::int32_t { kSenseLightOutOfRange = 0x0900, kSenseExposureOutOfRange = 0x0902 };

class CScannerLink {
public:
    // The scope of something that a caller asked for. The outermost one starts afresh after a failure,
    // without the errors of others, and tells the user at its end when the scanner was lost. A progress is
    // used for as long as the scope lasts.
    class Operation {
    public:
        explicit Operation(CScannerLink& link, CProgress* progress = nullptr);
        ~Operation();
        Operation(const Operation&) = delete;
        Operation& operator=(const Operation&) = delete;

    private:
        CScannerLink& m_link;
        CProgress* m_previous;
    };

    // The function tells what a scanner that is not ready is waiting for.
    explicit CScannerLink(std::function<bool(ScannerCondition)> hasCondition);

    CHWInterface* GetTransport() const { return m_transport; }
    void SetTransport(CHWInterface* transport);
    // Never null: without an operation it is one that shows nothing.
    CProgress& GetProgress() const;
    bool HasProgress() const { return m_progress != nullptr; }

    // --- Stopping ---

    bool IsAborted() const { return m_aborted; }
    void Abort() { m_aborted = true; }
    // The scanner is gone, or has forgotten what it was told.
    void Lose(bool afterLongSilence = false);
    // Aborted, or cancelled by the user.
    bool IsStopped() const;
    // Aborted, or a sense error waits to be reported.
    bool HasFailed() const { return m_aborted || HasErrors(); }
    // Once after a part of a line was lost, which a neighbour has lent.
    bool TakeMadeUpData() { return std::exchange(m_hasMadeUpData, false); }
    // Forgets an abort: the scanner was expected to be away, or its absence is told in another way.
    void Resume() { m_aborted = m_lost = false; }
    // A scanner that is still there is waited for again, so that it can be tidied up.
    void ResumeUnlessLost() { m_aborted = m_lost; }
    // It has kept us waiting in vain. Nothing more is sent before Inquire has asked whether it is there.
    bool IsSilent() const { return m_silent; }
    // What to call it: kCancelled when the user gave up on the scanner and needs no message, kBusy when it
    // last answered that it is busy, else kNotConnected.
    ScanStatus GetLossReason() const;

    // --- Commands. A busy scanner is asked again, and one whose answer was short, once. What fails then
    // aborts the operation. What the scanner refuses leaves an error, and nothing that looks like an answer.
    // ---

    bool Inquire(InquiryData& answer);
    ScsiStatus Send(const Cdb& cdb, std::span<const std::uint8_t> data = {});
    ScsiStatus Receive(const Cdb& cdb, std::span<std::uint8_t> answer);
    template <class Page>
    [[nodiscard]] std::optional<Page> ReadPage(PageSet set = PageSet::Working) {
        Page page;
        return TryRefreshPage(page, set) ? std::optional(std::move(page)) : std::nullopt;
    }
    // For a page that the operation cannot do without: when it doesn't come, it keeps its former values, and
    // the operation is aborted.
    void RefreshPage(CModePage& page, PageSet set = PageSet::Working);
    // Up to three attempts; the errors of the last are reported.
    bool WriteModePage(CModePage& page, PageSet set = PageSet::Working);
    // Sends up to three times, until the scanner has no complaint about it.
    bool SendUntilAccepted(const std::function<ScsiStatus()>& send);
    // WRITE(10): a header with length and checksum, then pieces. False when any of them failed.
    bool WriteTypedData(std::span<const std::uint8_t> data, std::uint8_t type);

    // The vendor header of WRITE BUFFER.
    struct BufferBlock {
        std::uint8_t code = 0;
        std::uint16_t address = 0;
        std::uint16_t area = 0;
        std::uint8_t kind = 0;
        bool last = false;
    };
    bool WriteBufferBlock(const BufferBlock& block, std::span<const std::uint8_t> data = {});
    [[nodiscard]] bool ReadBufferBytes(std::uint8_t bufferId, std::uint32_t offset,
                                       std::span<std::uint8_t> data);

    // --- Scan data. A read that is short is repeated once; one that fails aborts the operation. ---

    // The oldest firmware has no busy status: it answers a read that comes too early with CHECK CONDITION.
    void SetCheckConditionMeansBusy(bool on) { m_checkConditionMeansBusy = on; }
    bool ReadData(std::uint32_t address, std::span<std::uint8_t> data);
    // The buffer must stay until WaitForData has returned.
    void StartRead(std::uint32_t address, std::span<std::uint8_t> data);
    // True when WaitForData will return at once.
    bool IsDataReady();
    bool WaitForData();

    // --- Waiting. These return true when the user cancelled. ---

    bool WaitUntilReady(bool useTestUnitReady = false);
    // Until the status word is 0: the motors stand.
    bool WaitUntilIdle();
    bool Delay(std::int32_t ticks, bool ignoreCancel = false);

    // --- The transport's queue of sense errors ---

    bool HasErrors() const;
    // 0 when there is none.
    std::int32_t PopError();
    // True when it was there.
    bool RemoveError(std::int32_t code);
    void ClearErrors();
    // Shows a message for each; true when there was any.
    bool ReportTransportErrors();

private:
    ScsiStatus Execute(const std::function<ScsiStatus()>& command);
    bool LacksWhatWasSaid(const InquiryData& answer) const;
    bool TryRefreshPage(CModePage& page, PageSet set);
    // Also when the scanner doesn't say.
    bool IsMoving();
    bool ProbeReady(bool useTestUnitReady, bool& wantsAttention);
    void BeginRead(std::span<std::uint8_t> data);
    ScsiStatus SendRead(const std::function<ScsiStatus()>& send);
    // Since the last read, or its last repetition, was sent.
    std::uint64_t GetReadMilliseconds() const;
    bool TakeDataAhead(std::span<std::uint8_t> data);
    bool AsksForAnotherRead();
    bool FinishRead();
    void MendShortRead();
    void ReportLoss();

    std::function<bool(ScannerCondition)> m_hasCondition;
    CHWInterface* m_transport = nullptr;
    CProgress* m_progress = nullptr;
    std::int32_t m_operationDepth = 0;
    bool m_aborted = false;
    // The scanner did not answer. The user is told once, until it has answered again.
    bool m_lost = false;
    bool m_lossReported = false;
    // It kept us waiting in vain, as it would for each further command.
    bool m_silent = false;
    // To an inquiry, and how many bytes it lacked.
    std::pair<InquiryData, std::size_t> m_longestAnswer;

    bool m_checkConditionMeansBusy = false;
    bool m_readPending = false;
    std::uint64_t m_readStart = 0;
    // The caller's.
    std::span<std::uint8_t> m_readData;
    // What a short read has brought before it was repeated.
    std::optional<std::vector<std::uint8_t>> m_shortData;
    // What the scanner has sent already for the next read.
    std::vector<std::uint8_t> m_dataAhead;
    bool m_hasMadeUpData = false;
    std::size_t m_errorsBeforeRead = 0;
    // From the first look at a pending read, and from its last repetition.
    std::optional<CTickTimer> m_busyTimer;
    CTickTimer m_silenceTimer;
};
