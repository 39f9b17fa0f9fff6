/*
 * Answers the numbered SCSI commands of a simulated camera back. Answer takes the command from the
 * CDB and passes it to AnswerRead or AnswerWrite, which share one State. Expose and the camera's
 * shutter queue shots there; BeginImage turns the first shot, or a fresh live frame, into the open
 * transfer, which later reads drain until the end command drops it. Calibration files travel
 * through that same transfer. BeginImage refuses while a shot or frame still runs, and new file
 * writes are refused during a flash, so the host has to poll the status first.
 */
#include "simulators/back/old_back.h"

#include <cmath>
#include <utility>

namespace {

constexpr SensorModel kSmallSensor = {
    .width = 3120,
    .height = 2060,
    .left = 24,
    .top = 6,
    .optics = {3072,
               2048,
               {1.2011f, 1.1f, 1.4461f},
               {1.6405f, -0.9672f, 0.3262f, -0.3644f, 1.8143f, -0.4504f, -0.0015f, -0.7549f, 1.7559f}}};
// Takes over the small sensor's gains and matrix, so the optical image derives the same colour
// filters for both sensors.
constexpr SensorModel kLargeSensor = {
    .width = 4090,
    .height = 4090,
    .left = 3,
    .top = 6,
    .optics = {4080, 4080, kSmallSensor.optics.hostGains, kSmallSensor.optics.hostMatrix},
    .variant = 3};

constexpr std::uint8_t kTestUnitReady = 0x00;
constexpr std::uint8_t kRead = 0x08;
constexpr std::uint8_t kWrite = 0x0A;

// Bytes 1 and 5 of the CDB.
enum Command : std::uint16_t {
    kInitialize = 0x0000,
    kControllerIdentity = 0x0100,
    kSensorIdentity = 0x0101,
    kStatus = 0x8200,
    kSensorVersion = 0x8201,
    kControllerVersion = 0x8202,
    kBeginWrite = 0x821A,
    kWrittenData = 0x821B,
    kBeginFile = 0x821C,
    kFileData = 0x821D,
    kBoardNumber = 0x828F,
    kExposureTime = 0xE602,
    kSequence = 0xE613,
    kAperture = 0xE614,
    kShutter = 0xE615,
    kBodyRecord = 0xE616,
    kBodyCode = 0xE617,
    kLiveVideoSetup = 0xE61A,
    kCaptureMode = 0xE650,
    kFineTemperatures = 0xE653,
    kInformation = 0xE654,
    kSeekImage = 0xE659,
    kVerifiedData = 0xE65A,
    kReleaseDelay = 0xE68E,
    kExpose = 0xE690,
    kBeginImage = 0xE691,
    kImageData = 0xE692,
    kEndImage = 0xE693,
    kTemperatures = 0xE694,
    kFlashFile = 0xE6A1,
    kSelectFile = 0xE6A2,
    kBodyCharacter = 0xE6A7,
    kBodyReady = 0xE6A8,
    kAcknowledge = 0xE6AC,
    kBodyTimings = 0xE6DD,
};

// The values are codes, not shot counts: 8 asks for sixteen shots. Expose treats a value that is
// not listed here as a single shot.
enum Sequence : std::uint8_t { kFourShots = 4, kSixteenShots = 8, kLiveVideo = 16 };

constexpr std::uint8_t kHardware = 3;
constexpr std::uint32_t kSensorUnitVersion = 4600;
constexpr std::uint32_t kLastPlainFirmware = 6102;
constexpr int kDegrees = 27;
constexpr std::uint64_t kFlashMilliseconds = 700;
// Both count in third stops.
constexpr int kNarrowestAperture = 24;
constexpr int kFastestShutter = 45;

// The last four decimal digits are stored as plain numbers, not characters, with the highest
// first: 4600 puts 4, 6, 0, 0 into bytes 116 to 119. A fifth digit would be dropped.
Bytes MakeVersionBlock(std::uint32_t version) {
    Bytes block(126);
    for (std::size_t place = 119; place >= 116; --place, version /= 10)
        block[place] = static_cast<std::uint8_t>(version % 10);
    return block;
}

// A tag may have at most 7 characters, since byte 7 holds the version and a longer tag would
// overwrite it. The two counts are little-endian, but the checksum at the end is big-endian.
Bytes MakeFileHeader(std::string_view tag, std::size_t recordCount, std::size_t dataSize) {
    constexpr std::uint8_t version = 6;
    Bytes header = {0, 0, 0, 0, 0, 0, 0, version, 0, 2002 - 1900, 3, 14, 9, 26, 53};
    header.resize(32);
    std::ranges::copy(tag, header.begin());
    PutLittleEndian(header, 15, 4, recordCount);
    PutLittleEndian(header, 19, 4, dataSize);
    int sum = 0;
    // The sum is taken while bytes 30 and 31 are still 0, so it covers the other 30 bytes. It is
    // 7650 at most and fits its two bytes.
    for (const std::uint8_t byte : header)
        sum += byte;
    PutBigEndian(header, 30, 2, sum);
    return header;
}

}  // namespace

CSimulatedOldBack::CSimulatedOldBack(const BackSetup& setup)
    : CSimulatedBack(setup, setup.largeSensor ? kLargeSensor : kSmallSensor, 6417, 6110, 108),
      m_isCalibrated(setup.isCalibrated) {}

std::array<std::uint8_t, 96> CSimulatedOldBack::GetInquiry() const {
    auto inquiry = MakeInquiry(3, "Brantvek", "Vardelle 6190CPU", std::to_string(GetFirmware()));
    // No version of the SCSI standard. In the commands to devices of SCSI-1 and SCSI-2, Linux overwrites
    // three bits that these backs need.
    inquiry[2] = 0;
    return inquiry;
}

// Forgets queued shots, the open transfer and half-written files, and reports a reboot again. The
// flashed files and the damage counter lie outside State and survive.
void CSimulatedOldBack::OnPowerUp() {
    m_state = {};
}

void CSimulatedOldBack::OnShutterPressed() {
    constexpr std::size_t mostImages = 4;
    // The host's time is for its own shots, such as a dark one of 15 seconds.
    const std::uint32_t milliseconds = std::max(Body().shutterMicroseconds / 1000, kShortestIntegration);
    // Pictures from the camera queue up behind one another in the order they were taken. With four
    // images waiting, another press leaves no picture.
    if (m_state.images.size() < mostImages) m_state.images.push_back(TakeShot(milliseconds));
}

void CSimulatedOldBack::DamageVerifiedBlock(int after) {
    // SendVerifiedBlock counts this value down while it answers the host, so it is changed under
    // the lock.
    const auto lock = Lock();
    m_blocksUntilDamage = after;
}

void CSimulatedOldBack::Answer(Exchange& exchange) {
    // This succeeds even during an exposure or a flash. The host learns of those from kStatus.
    if (exchange.GetOpcode() == kTestUnitReady) return exchange.ExpectNoData();
    // Byte 1 is the high half: 0x82 there and 0x1A in byte 5 give 0x821A, kBeginWrite. The opcode
    // decides which of the two switches looks the number up, so a read command sent as a write is
    // refused.
    const auto command = static_cast<std::uint16_t>(exchange[1] << 8 | exchange[5]);
    const std::size_t length = exchange.GetField(2, 3);
    if (exchange.GetOpcode() == kRead) return AnswerRead(exchange, command, length);
    Require(exchange.GetOpcode() == kWrite, kSenseInvalidOpcode);
    // The data is received before the command is looked at, so an unknown write command is refused
    // only after its data phase.
    AnswerWrite(exchange, command, exchange.Receive(length));
}

void CSimulatedOldBack::AnswerRead(Exchange& exchange, std::uint16_t command, std::size_t length) {
    const auto send = [&](const Bytes& answer) { exchange.Send(answer, length); };
    const std::uint64_t now = exchange.GetMilliseconds();
    const auto degrees = static_cast<std::uint8_t>(GetTemperature(kDegrees));
    switch (command) {
        case kStatus:
            return send(GetStatus(now));
        case kControllerIdentity:
        case kSensorIdentity:
            // Only the low 16 bits of the serial number fit, high byte first: 0x12345 is sent as
            // 0x23, 0x45.
            return send({kHardware, static_cast<std::uint8_t>(GetSerial() >> 8),
                         static_cast<std::uint8_t>(GetSerial())});
        case kControllerVersion:
            return send(MakeVersionBlock(GetFirmware()));
        case kSensorVersion:
            return send(MakeVersionBlock(kSensorUnitVersion));
        case kBoardNumber:
            return send({0, 0x20, 0, 0, 0, 0, 0x12, 0x34});
        case kInformation:
            return send(GetInformation());
        case kBodyRecord:
            return send(GetBodyRecord());
        case kTemperatures:
            return send({0, degrees, 0, degrees});
        case kFineTemperatures:
            return send({degrees, 0x40, degrees, 0x80});
        case kExpose:
            exchange.ExpectNoData();
            return Expose(now);
        case kBodyReady:
            return send({1, 0, 0, 0});
        case kBeginImage:
            exchange.ExpectNoData();
            return BeginImage(now);
        case kBeginFile:
            exchange.ExpectNoData();
            // Uses the choice that an earlier kSelectFile left. Opening a file replaces any
            // transfer that was still open.
            m_state.transfer = OpenFile(m_state.sendsDefectList);
            return;
        case kImageData:
        case kFileData:
            // Images and files are read the same way, in pieces of the length the host asks for.
            // GetTransfer runs before BeginSend, so without an open transfer the command is
            // refused before an answer begins.
            return GetTransfer().Read(exchange.BeginSend(length));
        case kVerifiedData:
            // The block needs at least one sample word besides the word with its length, and whole
            // words throughout.
            Require(GetFirmware() > kLastPlainFirmware && length >= 4 && length % 2 == 0);
            return SendVerifiedBlock(exchange.BeginSend(length));
        case kEndImage:
            exchange.ExpectNoData();
            // The shot stays queued until here, so the host can begin the same image again after a
            // failed read. Since the transfer is dropped too, a repeated end command does not
            // remove a second shot.
            if (m_state.transfer && !m_state.images.empty()) m_state.images.pop_front();
            m_state.transfer.reset();
            return;
        default:
            Refuse(kSenseInvalidField);
    }
}

void CSimulatedOldBack::AnswerWrite(Exchange& exchange, std::uint16_t command,
                                    std::span<const std::uint8_t> data) {
    const auto expect = [&](std::size_t length) { Require(data.size() == length); };
    switch (command) {
        case kInitialize:
            return expect(0);
        case kAcknowledge:
            // Until this command arrives, GetStatus keeps the reboot bit 0x10 set.
            m_state.isRebooted = false;
            return expect(1);
        case kBodyCode:
            expect(2);
            Body().code = data[0];
            return;
        case kAperture:
            expect(2);
            // Six third stops double the value: 0 gives 20, 3 gives 28, 6 gives 40 and 24 gives
            // 320. Codes above 24 count as 24, whereas a shutter code out of range is refused.
            Body().aperture = std::lround(20 * std::exp2(std::min<int>(data[1], kNarrowestAperture) / 6.0));
            return;
        case kShutter:
            expect(2);
            // The codes run from slow to fast: 0 gives 16667 * 2048 microseconds, about 34 s, 33
            // gives 16667, and 45 gives 16667 / 16, about 1042.
            Require(data[1] <= kFastestShutter, kSenseInvalidParameter);
            // From 1/1000 s, in steps that lead to 1/60 s.
            Body().shutterMicroseconds =
                std::lround(16667 * std::exp2((kFastestShutter - data[1] - 12) / 3.0));
            return;
        case kExposureTime:
            expect(5);
            // Holds for the exposures that follow, until it is set again. A fifth byte other than
            // 0 makes them dark shots.
            m_state.milliseconds = GetLittleEndian(data, 0, 4);
            m_state.isDark = data[4] != 0;
            return;
        case kSequence:
            expect(1);
            return SetSequence(data[0], exchange.GetMilliseconds());
        case kLiveVideoSetup:
            expect(32);
            return SetUpLiveVideo(data);
        case kSelectFile:
            expect(4);
            // A file can't be chosen, nor a new one begun, until the last flash is over.
            Require(exchange.GetMilliseconds() >= m_state.flashedAt, kSenseWrongSequence);
            m_state.sendsDefectList = data[0] & 1;
            return;
        case kBeginWrite:
            Require(exchange.GetMilliseconds() >= m_state.flashedAt, kSenseWrongSequence);
            m_state.written.clear();
            return expect(0);
        case kWrittenData:
            // Pieces of any length are appended in the order they come. What they form is settled
            // only by kFlashFile.
            m_state.written.insert(m_state.written.end(), data.begin(), data.end());
            return;
        case kFlashFile:
            expect(4);
            // The size has 28 bits: the high four of byte 0, then bytes 1 to 3. Bytes 0x11, 0, 0,
            // 0x10 mean file 1 with 0x1000010 bytes. The written data is cut to that size or
            // filled up with zeros.
            m_state.written.resize(data[0] >> 4 << 24 | GetBigEndian(data, 1, 3));
            m_flashedFiles[data[0] & 1] = std::exchange(m_state.written, {});
            // The new file is in place at once; only the status and the refusals above act as if
            // the flash took its 700 ms.
            m_state.flashedAt = exchange.GetMilliseconds() + kFlashMilliseconds;
            return;
        case kSeekImage:
            expect(4);
            // Moves the open transfer, so a host can go back and read a block again. It needs a
            // begun image or file.
            return GetTransfer().Seek(GetLittleEndian(data, 0, 4));
        case kReleaseDelay:
            // This delay and the capture mode below are checked for their length and otherwise
            // ignored.
            return expect(2);
        case kCaptureMode:
            return expect(5);
        case kBodyTimings:
            expect(10);
            // Drops the rest of an unfinished message, whose bytes would otherwise shift the new
            // timings.
            m_state.toldBody.clear();
            return TellBody(data);
        case kBodyCharacter:
            expect(2);
            // Adds one byte, the second, to what kBodyTimings began. Byte 0 is ignored.
            return TellBody(data.subspan(1));
        default:
            Refuse(kSenseInvalidField);
    }
}

// The body takes its timings when it has them all.
void CSimulatedOldBack::TellBody(std::span<const std::uint8_t> bytes) {
    Bytes& told = m_state.toldBody;
    told.insert(told.end(), bytes.begin(), bytes.end());
    // Until two bytes for each timing are there, the body keeps its old values. Surplus bytes are
    // thrown away with the rest once the timings are set.
    if (told.size() < 2 * Body().timings.size()) return;
    for (std::size_t i = 0; i < Body().timings.size(); ++i)
        Body().timings[i] = static_cast<std::uint16_t>(GetLittleEndian(told, 2 * i, 2));
    told.clear();
}

// Byte 3 says that the last shot is over, byte 4 counts the images that wait, and byte 5 is the shot's stage.
Bytes CSimulatedOldBack::GetStatus(std::uint64_t now) const {
    const std::uint8_t state = m_state.isRebooted ? 0x10 : 0;
    if (now < m_state.flashedAt) {
        constexpr std::uint8_t working = 3;
        // Runs from 0 to 100 over the flash: with 350 of the 700 ms left it is 100 - 50 = 50. The
        // check above keeps the unsigned difference from wrapping.
        const std::uint64_t percent = 100 - 100 * (m_state.flashedAt - now) / kFlashMilliseconds;
        return {static_cast<std::uint8_t>(state | working), 0, static_cast<std::uint8_t>(percent), 0, 0, 0};
    }
    if (now < m_state.readyAt) return {state, 0, 0, 0, 0, 0};
    // Live video has no queue, so a finished frame counts as one waiting image.
    const std::size_t images = m_state.sequence == kLiveVideo ? 1 : m_state.images.size();
    return {state, 0, 0, 1, static_cast<std::uint8_t>(images), 4};
}

Bytes CSimulatedOldBack::GetInformation() const {
    Bytes block(126);
    // A colour word other than 0 tells of the piezo stage.
    PutLittleEndian(block, 58, 2, 1200);
    PutLittleEndian(block, 82, 2, GetSerial());
    // Mounted upright; version of the calibration; the smaller sensor; level word.
    PutLittleEndian(block, 88, 2, 2);
    PutLittleEndian(block, 104, 2, 3);
    PutLittleEndian(block, 108, 2, GetSensorModel().variant == kSmallSensor.variant);
    PutLittleEndian(block, 114, 2, kStoredCodes.gain);
    // Which calibration files are there.
    PutLittleEndian(block, 122, 2, m_isCalibrated || !m_flashedFiles[0].empty());
    PutLittleEndian(block, 124, 2, m_isCalibrated || !m_flashedFiles[1].empty());
    return block;
}

Bytes CSimulatedOldBack::GetBodyRecord() {
    Bytes record(48);
    // Gives back the code that the host set with kBodyCode. The two limits below are those that
    // the aperture and shutter commands keep to.
    record[1] = Body().code;
    record[16] = kNarrowestAperture;
    record[20] = kFastestShutter;
    return record;
}

// Also ends a sequence: waiting pictures and the open transfer are lost and the shifts start again
// from the first. For live video the first frame is ready one frame time from now; otherwise
// nothing has to be waited for.
void CSimulatedOldBack::SetSequence(std::uint8_t sequence, std::uint64_t now) {
    m_state.sequence = sequence;
    m_state.shotIndex = 0;
    m_state.images.clear();
    m_state.transfer.reset();
    m_state.readyAt = sequence == kLiveVideo ? now + GetDuration(m_state.live.milliseconds) : 0;
}

void CSimulatedOldBack::Expose(std::uint64_t now) {
    Require(m_state.sequence != kLiveVideo, kSenseWrongSequence);
    const int shotCount = m_state.sequence == kFourShots ? 4 : m_state.sequence == kSixteenShots ? 16 : 1;
    // The host's shot goes ahead of pictures taken at the camera, so the next kBeginImage gets it.
    // Only a light shot advances shotIndex, so a dark one in between does not skip a position of
    // the sensor.
    m_state.images.push_front(m_state.isDark
                                  ? TakeDarkShot(m_state.milliseconds)
                                  : TakeShot(m_state.milliseconds, GetShift(shotCount, m_state.shotIndex++)));
    // The shot is already in the queue, but until this time GetStatus reports no image and
    // BeginImage refuses.
    m_state.readyAt = now + GetDuration(m_state.milliseconds);
}

void CSimulatedOldBack::BeginImage(std::uint64_t now) {
    Require(now >= m_state.readyAt, kSenseWrongSequence);
    if (m_state.sequence == kLiveVideo) {
        // Each live frame is made when the host begins it, and the next one is ready a frame time
        // later.
        m_state.transfer.emplace(MakeLiveFrame());
        m_state.readyAt = now + GetDuration(m_state.live.milliseconds);
        return;
    }
    Require(!m_state.images.empty(), kSenseWrongSequence);
    // The shot is read out but not removed, as only kEndImage does that.
    m_state.transfer = ReadOut(m_state.images.front());
}

CDataStream& CSimulatedOldBack::GetTransfer() {
    Require(m_state.transfer.has_value(), kSenseWrongSequence);
    return *m_state.transfer;
}

// The last word is no sample: it counts the block's bytes.
void CSimulatedOldBack::SendVerifiedBlock(std::span<std::uint8_t> block) {
    // The samples fill all but the last two bytes, so the transfer advances by the block's length
    // less 2. A block of 512 bytes carries 510 of them and ends in 0x02, 0x00.
    GetTransfer().Read(block.first(block.size() - 2));
    PutBigEndian(block, block.size() - 2, 2, block.size());
    // Counts down to one damaged block: with 2, two blocks pass, the third finds 0 and is damaged,
    // and the counter stays at -1, which means no damage.
    if (m_blocksUntilDamage < 0 || m_blocksUntilDamage-- > 0) return;
    // The samples move up by one word and the length is no longer in the last word, which becomes
    // 0. That is how the host can notice the loss.
    std::shift_left(block.begin(), block.end(), 2);
    PutBigEndian(block, block.size() - 2, 2, 0);
}

// --- Calibration files ---

CDataStream CSimulatedOldBack::OpenFile(bool isDefectList) {
    // A flashed file takes the place of the factory's. A back without calibration gives an empty
    // stream until one is flashed.
    if (!m_flashedFiles[isDefectList].empty()) return CDataStream(m_flashedFiles[isDefectList]);
    if (!m_isCalibrated) return {};
    return isDefectList ? MakeDefectListFile() : MakeGainMapFile();
}

CDataStream CSimulatedOldBack::MakeGainMapFile() {
    const auto makeRow = [this](int row, std::span<std::uint16_t> gains) {
        GetSensor().GetGains(row, false, gains);
    };
    // The size covers the sensor's full width and height at two bytes a gain, 2 * 3120 * 2060 =
    // 12854400 for the small one. The rows are made by makeRow, so only the header is built here.
    return CDataStream(MakeFileHeader("CCDFILE", 0, 2 * GetSensorModel().width * GetSensorModel().height),
                       GetSensorModel().width, GetSensorModel().height, makeRow);
}

CDataStream CSimulatedOldBack::MakeDefectListFile() const {
    constexpr std::size_t recordSize = 6;
    Bytes records;
    for (const SensorDefect& defect : GetDefects()) {
        // Hot pixels are left out of the list, so the host has to find them by other means.
        if (defect.kind == SensorDefect::Kind::Hot) continue;
        records.resize(records.size() + recordSize);
        // In each record of 6 bytes the first two stay 0, the column follows at 2 and the row at
        // 4. Two defects give a count of 2 and a size of 12.
        PutLittleEndian(records, records.size() - 4, 2, defect.column);
        PutLittleEndian(records, records.size() - 2, 2, defect.row);
    }
    Bytes file = MakeFileHeader("PIXFILE", records.size() / recordSize, records.size());
    file.insert(file.end(), records.begin(), records.end());
    return CDataStream(std::move(file));
}

// --- Live video ---

void CSimulatedOldBack::SetUpLiveVideo(std::span<const std::uint8_t> data) {
    const auto word = [&](std::size_t offset) { return static_cast<int>(GetLittleEndian(data, offset, 2)); };
    // Without a window it only sets the converter.
    if (word(7) == 0 && word(9) == 0) {
        m_state.codes = {GetLittleEndian(data, 17, 2), GetLittleEndian(data, 15, 2)};
        return;
    }
    // Bit 7 of byte 2 turns binning on: 0x84 means 4, and 0x80 means 0, which is refused below.
    // The window's end is given, not its size. The gain is a fine part times a power of two: 64
    // with exponent 1 gives (1 + 576 / 1024) * 2 = 3.125. At least 1 ms is kept because the smear
    // is divided by it.
    const LiveWindow window = {.binning = data[2] & 0x80 ? data[2] & 0x3F : 1,
                               .top = word(3),
                               .left = word(5),
                               .rows = word(7) - word(3),
                               .columns = word(9) - word(5),
                               .gain = std::ldexp(1 + static_cast<float>(word(15)) * 9 / 1024, data[14] & 7),
                               .milliseconds = static_cast<std::uint32_t>(std::max(word(20), 1))};
    // Rows and columns count the samples that are sent, not the pixels they span. A binned window
    // may therefore reach past the sensor, and pick holds it at the edge.
    Require(window.binning > 0 && window.rows > 0 && window.rows <= GetSensorModel().height &&
                window.columns > 0 && window.columns <= GetSensorModel().width,
            kSenseInvalidParameter);
    m_state.live = window;
}

// There is no shutter between the frames, so each row gathers light on its way past the rows above it: smear.
// A window further down is reached by a fast flush, which leaves none.
Bytes CSimulatedOldBack::MakeLiveFrame() {
    const LiveWindow& live = m_state.live;
    const int clocks = 3 * live.columns + (live.binning > 1 ? 6 : 3) * GetSensorModel().width;
    // A line takes longer the more it reads: 640 columns of the small sensor at binning 4 need
    // 1920 + 18720 = 20640 clocks, so 40 + 645 = 685 microseconds. At 100 ms a frame, the smear is
    // then 0.00685 of the light above.
    const float lineMicroseconds = static_cast<float>(10 * live.binning + clocks / 32);
    const bool isFlushed = live.top > 10 && live.binning == 1;
    const float smear = isFlushed ? 0 : lineMicroseconds / (1000.0f * static_cast<float>(live.milliseconds));
    // The picked pixels keep the colour pattern.
    const auto pick = [&](int first, int index, int limit) {
        // With even binning the odd samples go one pixel further, or all would have one colour:
        // binning 4 picks 0, 5, 8, 13. Odd binning alternates by itself: 0, 3, 6, 9. Past the
        // edge, the last two pixels repeat, each with its own parity.
        const int position = first + index * live.binning + (live.binning % 2 == 0 ? index % 2 : 0);
        return std::min(position, limit - 2 + position % 2);
    };

    const Shot shot = TakeLiveShot(live.milliseconds);
    // Brings 16-bit samples down to bytes: at gain 4, a sample of 32768 over black becomes 128.
    const float scale = live.gain / 1024;
    std::vector<std::uint16_t> samples(GetSensorModel().width);
    std::vector<float> above(live.columns);
    Bytes frame;
    for (int row = 0; row < live.rows; ++row) {
        GetSensor().ReadRow(shot, pick(live.top, row, GetSensorModel().height), samples);
        // The amplifier is clamped to the masked pixels.
        const int black = samples.back();
        for (int column = 0; column < live.columns; ++column) {
            const int sample = std::max(samples[pick(live.left, column, GetSensorModel().width)] - black, 0);
            const float level = scale * static_cast<float>(sample);
            frame.push_back(static_cast<std::uint8_t>(std::min(level + smear * above[column], 255.0f)));
            // The sum takes the level without smear and before the cut at 255, so a bright spot
            // smears by its real light, and only onto the rows below it.
            above[column] += level;
        }
    }
    return frame;
}
