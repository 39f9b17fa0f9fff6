// Shots, the memory slots and live video.
#include "simulators/back/bank_back.h"

#include <cstdio>
#include <utility>

namespace {

constexpr std::uint8_t kWriteMemory = 0x2A;
constexpr std::uint8_t kAbortSeries = 0xE6;
constexpr std::uint8_t kLiveVideo = 0xE7;
constexpr std::uint8_t kRelayI2C = 0xEE;

enum DataKind : std::uint8_t {
    kHeader = 0,
    kWholeImage = 1,
    kFirstChunk = 2,
    kMiddleChunk = 3,
    kLastChunk = 4,
    kBodyText = 5,
    kRoundedHeader = 7,
    kFirstDiskBlock = 8,
    kNextDiskBlock = 9,
    kGainRecord = 10,
    kDarkRecord = 11,
    kRestOfWholeImage = 12,
    kFat = 61,
    kHeaderSlots = 62,
    // For the service: the memory by its bytes, and the disk by its sectors.
    kBareMemory = 72,
    kBareDisk = 73,
};

enum Sequence : std::uint8_t { kSingleShot = 1, kSixteenShots = 4, kLiveSequence = 5 };

constexpr std::uint16_t kSenseMediumError = 0x0311;
// The lines of the live-video page count from here.
constexpr int kFirstLiveLine = 34;

// The host blends between four matrices for this sensor; this one comes closest to that for the chart's
// colours.
SensorModel GetSensorModelFor(const BackSetup& setup) {
    const int height = setup.largeSensor ? 5440 : 4080;
    return {
        .width = 4138,
        .height = setup.largeSensor ? 5491 : 4130,
        .left = 37,
        .top = 28,
        .optics = {4080,
                   height,
                   {1, 1, 1},
                   {1.5428f, -0.4985f, -0.0443f, -0.1854f, 1.3648f, -0.1794f, -0.1203f, -0.5303f, 1.6506f}},
        .variant = setup.largeSensor ? 6 : 4,
        .marksRows = setup.firmware == 0 || setup.firmware >= 135};
}

}  // namespace

CSimulatedBankBack::CSimulatedBankBack(const BackSetup& setup)
    : CSimulatedPagedBack(setup, GetSensorModelFor(setup), setup.largeSensor ? 2'054'022 : 2'041'016, 170,
                          100) {
    AddPages();
    FillDisk(setup.stored);
    for (std::size_t slot = 0; slot < m_writtenRecords.size(); ++slot)
        m_disk[slot].isDeleted = !setup.isCalibrated;
    Announce(kRebooted);
}

std::array<std::uint8_t, 96> CSimulatedBankBack::GetInquiry() const {
    char revision[12];
    std::snprintf(revision, sizeof revision, "%04u", GetFirmware());
    return MakeInquiry(3, "Tavrin", "Solvane", revision);
}

void CSimulatedBankBack::OnPowerUp() {
    CSimulatedPagedBack::OnPowerUp();
    m_slots = {};
    m_memory.clear();
    m_transfer.reset();
    m_isLive = false;
    m_liveFrameAt.reset();
    GetPage(kCapturePage)[8] = 0;
    PutLittleEndian(GetPage(kEepromPage), 88, 4, GetSerial());
    UseStoredAdcCodes();
    Announce(kRebooted);
}

void CSimulatedBankBack::SetIso(std::uint32_t iso) {
    const auto lock = Lock();
    PutLittleEndian(GetPage(kDisplayPage), 9, 2, iso);
    Announce(kSettingsChanged);
}

std::uint32_t CSimulatedBankBack::GetIso() {
    const auto lock = Lock();
    return GetLittleEndian(GetPage(kDisplayPage), 9, 2);
}

void CSimulatedBankBack::FailNextShot(std::uint32_t errorBits) {
    const auto lock = Lock();
    m_nextErrorBits = errorBits;
}

void CSimulatedBankBack::SetHoldsImages(bool holds) {
    const auto lock = Lock();
    m_holdsImages = holds;
}

int CSimulatedBankBack::CountHeldImages() const {
    const auto lock = Lock();
    return static_cast<int>(
        std::ranges::count_if(m_slots, [](const auto& slot) { return slot.has_value(); }));
}

// The one for the image path copies the first part of the memory to the next.
void CSimulatedBankBack::RunDiagnostic(std::uint8_t test) {
    constexpr std::uint8_t imagePath = 2;
    constexpr std::uint32_t copiedBlocks = (32 << 20) / kSectorSize;
    if (test != imagePath) return;
    m_memory.erase(m_memory.lower_bound(copiedBlocks), m_memory.lower_bound(2 * copiedBlocks));
    for (const auto& [number, block] : Blocks(m_memory.begin(), m_memory.lower_bound(copiedBlocks)))
        m_memory[number + copiedBlocks] = block;
}

void CSimulatedBankBack::AnswerOther(Exchange& exchange) {
    switch (exchange.GetOpcode()) {
        case kArm:
            return Arm(exchange);
        case kDelete:
            return Delete(exchange.Receive(exchange.GetField(6, 3)));
        case kWriteMemory:
            return WriteMemory(exchange[2], (exchange[1] & 0x1F) << 24 | exchange.GetField(3, 3),
                               exchange.Receive(exchange.GetField(6, 3)));
        case kAbortSeries:
            BeBusyFor(0);
            Announce(kImageInMemory);
            return exchange.ExpectNoData();
        case kLiveVideo:
            m_isLive = exchange[2] != 0;
            Require(!m_isLive || GetPage(kCapturePage)[8] == kLiveSequence, kSenseWrongSequence);
            m_liveFrameAt = m_isLive ? std::optional(GetNow()) : std::nullopt;
            return exchange.ExpectNoData();
        case kRelayI2C:
            // Every register of every chip holds its own number.
            return exchange.Send(Bytes{exchange[5], 0}, exchange[8]);
        default:
            Refuse(kSenseInvalidOpcode);
    }
}

// --- Shots ---

ImageFacts CSimulatedBankBack::DescribeShot(ImageFacts::Kind kind, int index, std::uint32_t milliseconds) {
    ImageFacts facts = {.kind = kind,
                        .id = ++m_lastId,
                        .shotIndex = index,
                        .body = Body(),
                        .milliseconds = milliseconds,
                        .iso = GetLittleEndian(GetPage(kDisplayPage), 9, 2),
                        .rotation = GetRotation(),
                        .errorBits = std::exchange(m_nextErrorBits, 0)};
    if (milliseconds > kShortestIntegration) facts.body.shutterMicroseconds = 1000 * milliseconds;
    PutDate(facts.date, 0);
    return facts;
}

// An image that the host has given up makes room; when all are the photographer's, the new one is lost.
void CSimulatedBankBack::Hold(HeldImage image) {
    const auto rank = [](const std::optional<HeldImage>& slot) {
        return !slot ? 0 : slot->isFromHost ? slot->facts.id : UINT32_MAX;
    };
    std::optional<HeldImage>& slot = *std::ranges::min_element(m_slots, {}, rank);
    if (rank(slot) != UINT32_MAX) slot = std::move(image);
}

void CSimulatedBankBack::Arm(Exchange& exchange) {
    Bytes& page = GetPage(kCapturePage);
    Require(page[8] >= kSingleShot && page[8] <= kSixteenShots && !m_isLive, kSenseWrongSequence);
    const auto kind = static_cast<ImageFacts::Kind>(page[8]);
    const int shotCount = kind == ImageFacts::kFourShots ? 4 : kind == ImageFacts::kSixteenShots ? 16 : 1;
    const int index = m_shotIndex++ % shotCount;
    const std::uint32_t milliseconds = GetLittleEndian(page, 4, 4);
    const ImageFacts facts = DescribeShot(kind, index, milliseconds);
    Bytes id(4);
    PutLittleEndian(id, 0, 4, facts.id);
    exchange.Send(id, exchange[8]);

    Hold({facts,
          kind == ImageFacts::kBlackShot ? TakeDarkShot(milliseconds)
                                         : TakeShot(milliseconds, GetShift(shotCount, index)),
          true});
    PutLittleEndian(page, 38, 4, facts.errorBits);
    Withdraw(kImageInMemory);
    BeBusyFor(GetDuration(milliseconds));
}

void CSimulatedBankBack::OnShutterPressed() {
    const std::uint32_t milliseconds = std::max(Body().shutterMicroseconds / 1000, kShortestIntegration);
    Hold({DescribeShot(ImageFacts::kSingleShot, 0, milliseconds), TakeShot(milliseconds)});
    Announce(kExposedAtCamera | kImageInMemory);
}

// --- Writing ---

// A record begins with address 0.
void CSimulatedBankBack::WriteMemory(std::uint8_t kind, std::uint32_t address,
                                     std::span<const std::uint8_t> data) {
    if (kind == kBodyText) return TellBody(std::string(data.begin(), std::ranges::find(data, 0)));
    if (kind == kBareMemory) return WriteBlocks(m_memory, address / kSectorSize, data);
    if (kind == kBareDisk) return WriteBlocks(m_sectors, address, data);
    Require(kind == kGainRecord || kind == kDarkRecord);
    Bytes& record = m_writtenRecords[kind == kDarkRecord];
    if (address == 0) record.clear();
    record.insert(record.end(), data.begin(), data.end());
    if (address == 0) ListWrittenRecord(kind == kDarkRecord);
}

// A digital body answers each line with its first letter.
void CSimulatedBankBack::TellBody(const std::string& line) {
    unsigned index = 0, value = 0;
    if (std::sscanf(line.c_str(), "t%1u=%5u", &index, &value) == 2 && index < Body().timings.size())
        Body().timings[index] = static_cast<std::uint16_t>(value);
    const std::string said = line.starts_with('v')   ? " V1.3-0"
                             : line.starts_with('b') ? std::to_string(Body().number)
                                                     : "";
    const std::string reply = line.substr(0, 1) + said + "\r\n";
    m_bodyReply.assign(reply.begin(), reply.end());
}

// --- Reading ---

std::uint32_t CSimulatedBankBack::GetSelectedId() {
    const Bytes& selection = GetPage(kSelectionPage);
    Require(GetLittleEndian(selection, 4, 4) == GetSerial(), kSenseInvalidParameter);
    return GetLittleEndian(selection, 8, 4);
}

std::optional<CSimulatedBankBack::HeldImage>& CSimulatedBankBack::GetSelectedSlot() {
    const std::uint32_t id = GetSelectedId();
    const auto slot =
        std::ranges::find_if(m_slots, [&](const auto& held) { return held && held->facts.id == id; });
    Require(slot != m_slots.end(), kSenseWrongSequence);
    return *slot;
}

void CSimulatedBankBack::ContinueTransfer(std::span<std::uint8_t> data) {
    Require(m_transfer.has_value(), kSenseWrongSequence);
    Require(!m_transferFails || m_transfer->GetPosition() == 0, kSenseMediumError);
    m_transfer->Read(data);
}

void CSimulatedBankBack::ReadMemory(Exchange& exchange, std::uint8_t kind, std::uint32_t address,
                                    std::span<std::uint8_t> data) {
    if (kind == kBodyText) return CDataStream(std::exchange(m_bodyReply, {})).Read(data);
    Require(data.size() % kBlockSize == 0);
    switch (kind) {
        case kGainRecord:
        case kDarkRecord:
            if (address == 0) m_transfer = OpenRecord(kind == kDarkRecord);
            return ContinueTransfer(data);
        case kFat:
            return MakeFat().Read(data);
        case kBareMemory:
            return ReadBlocks(m_memory, address / kSectorSize, data);
        case kBareDisk:
            return ReadBlocks(m_sectors, address, data);
        case kHeaderSlots:
            return ReadHeaderSlots(exchange, address, data);
        case kFirstDiskBlock:
            m_transfer = OpenSelectedItem();
            return ContinueTransfer(data);
        case kNextDiskBlock:
        case kMiddleChunk:
        case kRestOfWholeImage:
            return ContinueTransfer(data);
        default:
            if (!m_isLive) return ReadHeldImage(kind, data);
            Require(kind == kFirstChunk || kind == kLastChunk, kSenseWrongSequence);
            if (kind == kFirstChunk) m_transfer = MakeLiveFrame();
            return ContinueTransfer(data);
    }
}

void CSimulatedBankBack::ReadHeldImage(std::uint8_t kind, std::span<std::uint8_t> data) {
    std::optional<HeldImage>& slot = GetSelectedSlot();
    switch (kind) {
        case kHeader:
        case kRoundedHeader:
            return CDataStream(MakeImageHeader(slot->facts, GetSensorModel(), GetSerial(), nullptr))
                .Read(data);
        case kFirstChunk:
            if (m_holdsImages) Announce(kImageInMemory);
            [[fallthrough]];
        case kWholeImage:
            m_transfer = ReadOut(slot->shot);
            m_transferFails = false;
            return ContinueTransfer(data);
        case kLastChunk:
            ContinueTransfer(data);
            return slot.reset();
        default:
            Refuse(kSenseInvalidField);
    }
}

// --- Live video ---

CSimulatedBankBack::LiveWindow CSimulatedBankBack::GetLiveWindow() {
    constexpr std::uint8_t whole = 1, pairsOfLines = 7;
    const Bytes& page = GetPage(kLiveVideoPage);
    const auto word = [&](std::size_t offset) { return static_cast<int>(GetLittleEndian(page, offset, 2)); };
    const int step = page[4] == whole ? 1 : std::max<int>(page[13], 1);
    const int group = page[4] == pairsOfLines ? 2 : 1;
    const LiveWindow window = {word(5) - kFirstLiveLine, word(9), (word(7) - word(5)) * group / step,
                               word(11) - word(9),       group,   step};
    Require(window.top >= 0 && window.lines > 0 && window.lines <= GetSensorModel().height &&
                window.width > 0 && window.width <= 2 * kTableWidth,
            kSenseInvalidParameter);
    return window;
}

void CSimulatedBankBack::TakeLiveVideoPage(Bytes& page) {
    const LiveWindow window = GetLiveWindow();
    PutLittleEndian(page, 18, 4, RoundUp(std::size_t{2} * window.width * (window.lines + 1), kBlockSize));
    PutLittleEndian(page, 22, 2, window.width);
    PutLittleEndian(page, 24, 2, window.lines);
    PutLittleEndian(page, 26, 2, 1);
}

// Only lines are left out, never columns. A masked line comes last.
CDataStream CSimulatedBankBack::MakeLiveFrame() {
    const LiveWindow window = GetLiveWindow();
    const std::uint32_t milliseconds = GetLittleEndian(GetPage(kLiveVideoPage), 14, 4);
    m_liveFrameAt = GetNow() + GetDuration(milliseconds) / 2;
    m_transferFails = false;
    auto makeLine = [this, window, shot = TakeLiveShot(milliseconds),
                     whole = std::vector<std::uint16_t>(GetSensorModel().width)](
                        int line, std::span<std::uint16_t> samples) mutable {
        const int row = window.top + line / window.group * window.step + line % window.group;
        const int lastRow = GetTableHeight(GetSensorModel()) - 1;
        GetSensor().ReadRow(shot, ToSensorRow(line == window.lines ? 0 : std::min(row, lastRow)), whole);
        for (int x = 0; x < window.width; ++x)
            samples[x] = whole[ToSensorColumn(std::min(window.left + x, kTableWidth - 1))];
    };
    return CDataStream({}, window.width, window.lines + 1, makeLine);
}
