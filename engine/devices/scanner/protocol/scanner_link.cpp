/*
 * Runs commands on the scanner's transport and turns their failures into a shared state: aborted,
 * lost or silent. Execute, the usual path of a command, first finishes a pending read, repeats
 * what the scanner refuses as busy and records a loss. Scan data take their own path, either
 * blocking in ReadData or as StartRead followed by IsDataReady and WaitForData. An Operation
 * brackets a sequence of commands and reports a loss at its end. Sense errors queue up in the
 * transport until they are cleared or shown.
 */
#include "engine/devices/scanner/protocol/scanner_link.h"

#include <algorithm>
#include <exception>
#include <numeric>
#include <utility>
#include <vector>

#include "common/clock.h"
#include "common/scope_exit.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"

namespace {

constexpr std::uint32_t kTickMilliseconds = 17;

// How long a scanner may stay silent after a read, refuse a command as busy, and take to get ready.
constexpr std::int32_t kSilenceLimit = 10 * kTicksPerSecond;
constexpr std::int32_t kBusyLimit = 60 * kTicksPerSecond;
constexpr std::int32_t kReadyLimit = 300 * kTicksPerSecond;
// Of a read, in milliseconds: a little less than the scanner may stay silent, since the system tells only at
// the end whether the scanner was silent or busy.
constexpr std::uint32_t kReadTimeout = 9500;
// How long a scanner may keep the user waiting who has pressed Stop.
constexpr std::uint32_t kStopPatience = 5000;

constexpr std::int32_t kSenseErrorText = 9;
constexpr std::int32_t kNeedsAttentionText = 19;
constexpr std::int32_t kLightFailedNotice = 1;

// The user stopped the scan at the scanner, and needs no message about it.
constexpr std::int32_t kSenseScanStopped = 0x09F0;
// In the order of their texts in the catalogue.
constexpr std::int32_t kSenseCodes[] = {0x0400, 0x0401, 0x0525, 0x0800, 0x0900, 0x0901, 0x0902,
                                        0x0910, 0x0911, 0x0912, 0x0920, 0x0921, 0x0932, kSenseScanStopped,
                                        0x0930};

constexpr Cdb kStatusWordCommand = {kHwiScannerReady, 0, 0, 0, 2};

void ShowSenseError(std::int32_t code) {
    if (code == kSenseScanStopped) return;
    const auto known = std::ranges::find(kSenseCodes, code);
    if (known != std::end(kSenseCodes)) {
        // Texts count from 1, so 0x0400 shows text 1 and 0x0930 text 15. The stop code is never
        // shown but keeps its place in the list, or the last text would shift.
        ShowCatalogueText(kMessSenseErrors, static_cast<std::int32_t>(known - kSenseCodes) + 1);
    } else {
        ShowCatalogueText(kMessScanner, kSenseErrorText,
                          {std::to_string(code / 256), std::to_string(code % 256)});
    }
}

// Status 7 is a driver's "no such adapter".
bool IsTransportFailure(ScsiStatus status) {
    return status == ScsiStatus::Failed || status == ScsiStatus{7};
}

// Recognises the Failed that Receive puts in place of Good when bytes are missing; the transport
// itself has seen no failure.
bool WasAnswerShort(const CHWInterface& transport, ScsiStatus status) {
    return status == ScsiStatus::Failed && transport.GetLastStatus() == ScsiStatus::Good;
}

}  // namespace

void CTickTimer::Start(std::int32_t ticks) {
    m_deadline = GetTickCount64() + std::uint64_t(ticks) * kTickMilliseconds;
}

bool CTickTimer::IsExpired() const {
    return m_deadline == 0 || m_deadline < GetTickCount64();
}

CScannerLink::Operation::Operation(CScannerLink& link, CProgress* progress)
    : m_link(link), m_previous(link.m_progress) {
    // Only the outermost operation resumes the link and clears errors; a nested one must not hide
    // an abort from those around it. A silent scanner aborts it at once, instead of making each
    // command wait again, until Inquire or another transport ends the silence.
    if (m_link.m_operationDepth++ == 0) {
        m_link.Resume();
        m_link.ClearErrors();
        if (m_link.m_silent) m_link.Abort();
    }
    if (progress) m_link.m_progress = progress;
}

CScannerLink::Operation::~Operation() {
    const bool isOutermost = --m_link.m_operationDepth == 0;
    m_link.m_progress = isOutermost ? nullptr : m_previous;
    // A loss waits for the outermost operation, so that one message covers the whole sequence.
    // While an exception unwinds the stack, nothing is shown.
    if (!isOutermost || !m_link.m_lost || std::uncaught_exceptions() > 0) return;
    m_link.ReportLoss();
}

CScannerLink::CScannerLink(std::function<bool(ScannerCondition)> hasCondition)
    : m_hasCondition(std::move(hasCondition)) {}

void CScannerLink::SetTransport(CHWInterface* transport) {
    // A pending read and silence belong to the old transport. Clearing the flag keeps a read from
    // outliving its transport, which WaitForData relies on.
    if (transport != m_transport) m_readPending = m_silent = false;
    m_dataAhead.clear();
    m_transport = transport;
}

CProgress& CScannerLink::GetProgress() const {
    thread_local CProgress silent;
    return m_progress ? *m_progress : silent;
}

bool CScannerLink::IsStopped() const {
    return m_aborted || GetProgress().CheckCancel() || IsAppQuitting();
}

void CScannerLink::Lose(bool afterLongSilence) {
    m_aborted = m_lost = true;
    m_silent |= afterLongSilence;
}

void CScannerLink::ReportLoss() {
    const ScanStatus reason = GetLossReason();
    // A user who gave up the wait needs no message. Otherwise the flag allows one message until
    // Inquire gets an answer again.
    if (reason == ScanStatus::kCancelled || std::exchange(m_lossReported, true)) return;
    ShowCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(reason));
}

ScanStatus CScannerLink::GetLossReason() const {
    if (m_transport && m_transport->WasGivenUp()) return ScanStatus::kCancelled;
    return m_transport && m_transport->WasBusy() ? ScanStatus::kBusy : ScanStatus::kNotConnected;
}

// --- Commands ---

ScsiStatus CScannerLink::Execute(const std::function<ScsiStatus()>& command) {
    // A transport takes one command at a time.
    if (m_readPending) WaitForData();
    // Without a transport the command is skipped and counts as Good, so callers that need a real
    // answer test m_transport too.
    if (!m_transport) return ScsiStatus::Good;
    if (m_silent) return ScsiStatus::Failed;
    const CTickTimer patience(kSilenceLimit);
    const CTickTimer limit(kBusyLimit);
    ScsiStatus status = command();
    // One repeat for an answer that came up short; a second short one stays Failed and loses the
    // link.
    if (WasAnswerShort(*m_transport, status)) status = command();
    // A busy scanner gets the command again after 2 ticks, about 34 ms, until kBusyLimit. Still
    // busy then means failure, and as patience has run since before the first try, the scanner
    // also counts as silent.
    while (m_transport->IsBusy() && !m_lost && !limit.IsExpired()) {
        Delay(2, true);
        status = command();
    }
    if (m_transport->IsBusy()) status = ScsiStatus::Failed;
    if (IsTransportFailure(status)) Lose(patience.IsExpired());
    return status;
}

bool CScannerLink::Inquire(InquiryData& answer) {
    const auto inquire = [&] {
        answer.fill(0);
        return Execute(
            [&] { return m_transport->CheckDevice(answer) ? ScsiStatus::Good : ScsiStatus::CheckCondition; });
    };
    // An inquiry gives a silent scanner another chance; Execute would refuse it otherwise.
    if (std::exchange(m_silent, false)) Resume();
    const CTickTimer patience(kSilenceLimit);
    ScsiStatus status = inquire();
    // CheckDevice tells only success or failure, and CheckCondition does not lose the link in
    // Execute, so a long silence is recorded here.
    m_silent |= status != ScsiStatus::Good && patience.IsExpired();
    // A scanner may have less to say, so a second short answer counts, unless it has said more before.
    if (m_transport && status == ScsiStatus::Good && m_transport->GetResidue() > 0) status = inquire();
    if (!m_transport || status != ScsiStatus::Good || LacksWhatWasSaid(answer)) return false;
    m_longestAnswer = {answer, m_transport->GetResidue()};
    m_lossReported = false;
    return true;
}

// What it leaves out would make another model of it.
bool CScannerLink::LacksWhatWasSaid(const InquiryData& answer) const {
    constexpr std::size_t product = 8;
    constexpr std::size_t length = 24;
    const auto& [longest, residue] = m_longestAnswer;
    // Bytes 8 to 31 hold vendor and product. After a full answer, one with the same names that
    // lacks 20 bytes is refused, while a different product may answer with less.
    return m_transport->GetResidue() > residue &&
           std::ranges::equal(std::span(answer).subspan(product, length),
                              std::span(longest).subspan(product, length));
}

ScsiStatus CScannerLink::Send(const Cdb& cdb, std::span<const std::uint8_t> data) {
    // Lines kept by MendShortRead are meant for the next read; a command sent in between drops
    // them.
    m_dataAhead.clear();
    // SCAN carries two bytes although the transport counts it among the commands that read.
    std::vector<std::uint8_t> copy(data.begin(), data.end());
    return Execute([&] { return m_transport->SendCommand(cdb, copy, Completion::Wait); });
}

ScsiStatus CScannerLink::Receive(const Cdb& cdb, std::span<std::uint8_t> answer) {
    std::ranges::fill(answer, 0);
    return Execute([&] {
        const ScsiStatus status = m_transport->SendCommand(cdb, answer, Completion::Wait);
        // Missing bytes turn Good into Failed, which lets Execute repeat the command once.
        return status == ScsiStatus::Good && m_transport->GetResidue() > 0 ? ScsiStatus::Failed : status;
    });
}

bool CScannerLink::TryRefreshPage(CModePage& page, PageSet set) {
    return IsGoodOrTolerated(Execute([&] { return page.Read(m_transport, set); })) && m_transport;
}

void CScannerLink::RefreshPage(CModePage& page, PageSet set) {
    if (!TryRefreshPage(page, set) && m_transport) Abort();
}

bool CScannerLink::SendUntilAccepted(const std::function<ScsiStatus()>& send) {
    ReportTransportErrors();
    if (!m_transport) return false;
    constexpr std::int32_t attempts = 3;
    for (std::int32_t attempt = 1; attempt <= attempts && !m_aborted; ++attempt) {
        ClearErrors();
        const ScsiStatus status = send();
        WaitUntilReady();
        // The errors decide on a repeat, not the status: only queued ones lead to another of the
        // three attempts. The wait comes first because the scanner may raise an error while it
        // carries out the command.
        if (!HasErrors()) return IsGoodOrTolerated(status) && !m_aborted;
    }
    ReportTransportErrors();
    return false;
}

bool CScannerLink::WriteModePage(CModePage& page, PageSet set) {
    return SendUntilAccepted([&] { return Execute([&] { return page.Write(m_transport, set); }); });
}

// Sends a header under a type of its own, then the data in pieces. The header holds length and
// byte sum, low byte first: 10,000 bytes give the length 10 27 00 00 and pieces of 4096, 4096 and
// 1808. True only when the scanner took everything.
bool CScannerLink::WriteTypedData(std::span<const std::uint8_t> data, std::uint8_t type) {
    const auto write = [this](std::uint8_t dataType, std::span<const std::uint8_t> bytes) {
        const Cdb cdb = MakeCdb(kHwiWriteExt, std::uint32_t{dataType} << 24 | 1,
                                static_cast<std::uint32_t>(bytes.size()));
        return m_transport && Send(cdb, bytes) == ScsiStatus::Good && m_transport->GetResidue() == 0;
    };
    const auto length = static_cast<std::uint32_t>(data.size());
    const std::uint32_t checksum = std::accumulate(data.begin(), data.end(), 0u);
    std::array<std::uint8_t, 8> header;
    for (std::size_t i = 0; i < 4; ++i) {
        header[i] = static_cast<std::uint8_t>(length >> 8 * i);
        header[4 + i] = static_cast<std::uint8_t>(checksum >> 8 * i);
    }
    constexpr std::uint8_t tableHeaderType = 112;
    // Type 6 has its header under 5. Type 0 wraps to 255 and is capped to 112, as are types above
    // 113.
    if (!write(std::min<std::uint8_t>(type - 1, tableHeaderType), header)) return false;

    // The scanner counts the bytes, so the pieces after a refused one are still sent.
    constexpr std::size_t pieceSize = 4096;
    bool isWhole = true;
    for (std::size_t offset = 0; offset < data.size() && !m_lost; offset += pieceSize) {
        isWhole &= write(type, data.subspan(offset, std::min(pieceSize, data.size() - offset)));
    }
    return isWhole && !m_lost;
}

bool CScannerLink::WriteBufferBlock(const BufferBlock& block, std::span<const std::uint8_t> data) {
    const auto high = [](std::uint16_t value) { return static_cast<std::uint8_t>(value >> 8); };
    const auto low = [](std::uint16_t value) { return static_cast<std::uint8_t>(value); };
    const std::uint8_t header[] = {
        block.code, high(block.address), low(block.address), high(block.area), low(block.area), 0, 0,
        0,          block.kind,          block.last};
    std::vector<std::uint8_t> list(sizeof header + data.size());
    std::ranges::copy(data, std::ranges::copy(header, list.begin()).out);
    const Cdb cdb = MakeCdb(kHwiWriteBuffer, 0, static_cast<std::uint32_t>(list.size()), 1);
    return m_transport && Send(cdb, list) == ScsiStatus::Good && m_transport->GetResidue() == 0;
}

bool CScannerLink::ReadBufferBytes(std::uint8_t bufferId, std::uint32_t offset,
                                   std::span<std::uint8_t> data) {
    const Cdb cdb = MakeCdb(kHwiReadBuffer, std::uint32_t{bufferId} << 24 | offset,
                            static_cast<std::uint32_t>(data.size()));
    return Receive(cdb, data) == ScsiStatus::Good && m_transport;
}

// --- Scan data ---

void CScannerLink::BeginRead(std::span<std::uint8_t> data) {
    // The count tells later whether the queue was empty before this read. The span is kept, so the
    // caller's buffer must live until the read has ended.
    m_errorsBeforeRead = m_transport->GetErrorCount();
    m_readData = data;
    m_shortData.reset();
}

ScsiStatus CScannerLink::SendRead(const std::function<ScsiStatus()>& send) {
    const std::uint32_t usualTimeout = m_transport->GetTimeout();
    m_transport->SetTimeout(kReadTimeout);
    // Restores the timeout as soon as the send returns, which for an asynchronous read may be
    // before its end.
    const ScopeExit restore([transport = m_transport, usualTimeout] { transport->SetTimeout(usualTimeout); });
    m_readStart = GetTickCount64();
    return send();
}

std::uint64_t CScannerLink::GetReadMilliseconds() const {
    return GetTickCount64() - m_readStart;
}

// The errors that a read has queued by coming too early are none.
bool CScannerLink::AsksForAnotherRead() {
    if (m_transport->IsBusy()) return true;
    if (m_transport->GetLastStatus() == ScsiStatus::Good && m_transport->GetResidue() > 0) {
        // Only one short answer is repeated. Of 1000 bytes with 200 missing, the first 800 are
        // kept for MendShortRead.
        if (m_shortData) return false;
        const auto received = m_readData.first(m_readData.size() - m_transport->GetResidue());
        m_shortData.emplace(received.begin(), received.end());
        return true;
    }
    if (!m_checkConditionMeansBusy || m_transport->GetLastStatus() != ScsiStatus::CheckCondition)
        return false;
    // With older errors in the queue nothing is cleared, since they are not this read's own.
    if (m_errorsBeforeRead == 0) ClearErrors();
    return true;
}

bool CScannerLink::FinishRead() {
    const ScsiStatus status = m_transport->GetLastStatus();
    if (status == ScsiStatus::Good && m_transport->GetResidue() == 0) {
        if (m_shortData) MendShortRead();
        return true;
    }
    // A sense error means that the scanner still talks, so the read is aborted but the link is not
    // lost. Anything else is a loss, and a busy scanner or 9.5 seconds of waiting make it a silent
    // one.
    if (status == ScsiStatus::CheckCondition && HasErrors()) {
        Abort();
    } else {
        Lose(m_transport->IsBusy() || GetReadMilliseconds() >= kReadTimeout);
    }
    return false;
}

// When a short read is repeated, the scanner may send the same lines again, or go on with the next. Then
// those lend the first ones the missing end, and wait for the next read. A lost line would make white
// calibration lines of the picture's first ones.
void CScannerLink::MendShortRead() {
    // The same beginning means that the scanner sent the lines again, and the buffer is right as
    // it is.
    if (std::ranges::equal(*m_shortData, m_readData.first(m_shortData->size()))) return;
    m_hasMadeUpData = true;
    // With 800 of 1000 bytes kept, the whole second block waits for the next read, and the buffer
    // gets the first 800 bytes before the second block's last 200.
    m_dataAhead.assign(m_readData.begin(), m_readData.end());
    std::ranges::copy(*m_shortData, m_readData.begin());
}

bool CScannerLink::TakeDataAhead(std::span<std::uint8_t> data) {
    const std::vector<std::uint8_t> ahead = std::exchange(m_dataAhead, {});
    if (ahead.empty() || ahead.size() != data.size()) return false;
    std::ranges::copy(ahead, data.begin());
    return true;
}

bool CScannerLink::ReadData(std::uint32_t address, std::span<std::uint8_t> data) {
    if (m_readPending) WaitForData();
    if (!m_transport) Lose();
    if (m_aborted) return false;
    if (TakeDataAhead(data)) return true;
    BeginRead(data);
    const CTickTimer limit(kBusyLimit);
    while (true) {
        (void)SendRead([&] { return m_transport->SendCDB(kHwiReadExt, address, data); });
        if (!AsksForAnotherRead() || limit.IsExpired()) return FinishRead();
        Delay(2, true);
    }
}

void CScannerLink::StartRead(std::uint32_t address, std::span<std::uint8_t> data) {
    if (!m_transport) Lose();
    // Data kept ahead need no transfer. No read is pending then, and WaitForData returns success
    // at once.
    if (m_aborted || TakeDataAhead(data)) return;
    BeginRead(data);
    m_busyTimer.reset();
    // A transport may also complete the read, or refuse it, at once.
    m_readPending = true;
    const auto send = [&] { return m_transport->SendCDB(kHwiReadExt, address, data, Completion::Async); };
    // Any other status is already the outcome; marking the data as ready lets the polling find it.
    if (SendRead(send) != ScsiStatus::Pending) m_transport->SetDataReady(true);
}

// True means that waiting has no more use, not that the data are good: it also comes for a silent
// scanner or one busy beyond its limit, and WaitForData tells these apart. The busy timer spans
// all repeats, while the silence timer starts afresh with each one.
bool CScannerLink::IsDataReady() {
    if (!m_readPending || !m_transport) return true;
    const bool hasCompleted = m_transport->DataReady();
    if (hasCompleted && !AsksForAnotherRead()) return true;
    if (!m_busyTimer) {
        m_busyTimer.emplace(kBusyLimit);
        m_silenceTimer.Start(kSilenceLimit);
    }
    if (!hasCompleted) return m_silenceTimer.IsExpired();
    if (m_busyTimer->IsExpired()) return true;
    (void)SendRead([this] { return m_transport->Resend(); });
    m_silenceTimer.Start(kSilenceLimit);
    return false;
}

bool CScannerLink::WaitForData() {
    while (!IsDataReady()) {
        // Keeps the progress window alive. A cancel takes effect once the transport is free again.
        if (GetProgress().CheckCancel() && GetReadMilliseconds() >= kStopPatience) {
            m_readPending = false;
            Abort();
            return false;
        }
        Sleep(1);
    }
    if (!std::exchange(m_readPending, false)) return !m_aborted;
    if (m_transport->DataReady()) return FinishRead();
    Lose(true);
    return false;
}

// --- Waiting ---

bool CScannerLink::ProbeReady(bool useTestUnitReady, bool& wantsAttention) {
    // The probe goes past Execute, whose repeats would hold up the poll; a busy scanner is simply
    // not ready yet.
    std::array<std::uint8_t, 2> word{};
    const CTickTimer patience(kSilenceLimit);
    const ScsiStatus status = useTestUnitReady
                                  ? m_transport->SendCommand({kHwiUnitReady}, {}, Completion::Wait)
                                  : m_transport->SendCommand(kStatusWordCommand, word, Completion::Wait);
    if (IsTransportFailure(status)) Lose(patience.IsExpired());
    wantsAttention = word[1] & 0x80;
    // Fewer than 2 bytes missing means that the first one came; otherwise the zeros set above
    // would pass for ready.
    if (status == ScsiStatus::Good && word[0] == 0 && m_transport->GetResidue() < word.size()) return true;
    Delay(15, true);
    return false;
}

// Polls about every 255 ms plus the command's own time and returns true only for a cancel. A loss,
// an abort or a missing transport gives false just like a ready scanner, so callers must check for
// those themselves.
bool CScannerLink::WaitUntilReady(bool useTestUnitReady) {
    if (m_readPending) WaitForData();
    CProgress& progress = GetProgress();
    const CTickTimer limit(kReadyLimit);
    bool showsNotice = false;
    bool cancelled = false;
    for (std::int32_t poll = 1; m_transport && !m_silent; ++poll) {
        cancelled = progress.CheckCancel() || IsAppQuitting();
        bool wantsAttention = false;
        if (cancelled || !m_transport || ProbeReady(useTestUnitReady, wantsAttention)) break;
        if (limit.IsExpired()) Lose();
        if (m_aborted) break;
        // With progress to show, every seventh poll also asks for the scanner's condition, so
        // about every 2 seconds.
        if (!HasProgress() || poll % 7 != 0) continue;
        if (m_hasCondition(ScannerCondition::kStalled)) {
            Abort();
            progress.ShowNotice(kLightFailedNotice);
            break;
        }
        if (m_hasCondition(ScannerCondition::kNeedsAttention) || wantsAttention) {
            progress.SetTitle(GetCatalogueText(kMessScannerProgress, kNeedsAttentionText).c_str());
            showsNotice = true;
        }
    }
    if (showsNotice) progress.SetTitle("");
    return cancelled;
}

bool CScannerLink::IsMoving() {
    std::array<std::uint8_t, 2> word;
    return Receive(kStatusWordCommand, word) != ScsiStatus::Good || word[0] != 0 || word[1] != 0;
}

bool CScannerLink::WaitUntilIdle() {
    const CTickTimer limit(kReadyLimit);
    while (IsMoving() && !m_aborted) {
        if (Delay(5)) return true;
        if (limit.IsExpired()) Lose();
    }
    return false;
}

// Checks for a cancel before each 17 ms tick and returns true when one ends the wait. With
// ignoreCancel the progress is not asked at all.
bool CScannerLink::Delay(std::int32_t ticks, bool ignoreCancel) {
    for (std::int32_t tick = 0; tick < ticks; ++tick) {
        if (!ignoreCancel && (GetProgress().CheckCancel() || IsAppQuitting())) return true;
        Sleep(kTickMilliseconds);
    }
    return false;
}

// --- Sense errors ---

bool CScannerLink::HasErrors() const {
    return m_transport && m_transport->GetErrorCount() > 0;
}

std::int32_t CScannerLink::PopError() {
    return m_transport ? m_transport->PopError() : 0;
}

bool CScannerLink::RemoveError(std::int32_t code) {
    if (!m_transport || !m_transport->HasError(code)) return false;
    m_transport->RemoveError(code);
    return true;
}

void CScannerLink::ClearErrors() {
    if (m_transport) m_transport->ClearErrors();
}

// A scanner in trouble repeats its error for every poll; the user sees it once.
bool CScannerLink::ReportTransportErrors() {
    bool hadErrors = false;
    while (HasErrors()) {
        const std::int32_t code = PopError();
        RemoveError(code);
        if (code == 0) continue;
        // A stop at the scanner counts as an error here too, although it shows no message.
        hadErrors = true;
        ShowSenseError(code);
    }
    return hadErrors;
}
