/*
 * Plays a back that is driven through pages, memory reads and a card of files. A shot, armed by
 * the host or released at the camera, goes through Expose, which puts a stream in m_transfer and
 * describes it in the capture page; the host then fetches it with kNextBlock. Opening a file with
 * kFirstFileBlock uses the same m_transfer, so a shot and a file transfer replace each other.
 * Calibration written by the host matters just for corrected shots of a replacement sensor.
 */
#include "simulators/back/edition_back.h"

#include <cmath>
#include <cstdio>

#include "simulators/back/edition_correction.h"
#include "simulators/back/edition_file.h"

namespace {

constexpr SensorOptics kOptics = {
    3884,
    2592,
    {1, 1, 1},
    {0.9045f, 0.3795f, -0.2839f, -0.1478f, 1.3659f, -0.2181f, 0.0062f, -0.3998f, 1.3935f}};
constexpr SensorModel kCorrectedFrame = {kOptics.width, kOptics.height, 0, 0, kOptics, 7, true};
// The image leaves 4012 - 60 - 3884 = 68 columns at its right and 2684 - 44 - 2592 = 48 rows
// below. With the left and top margins that makes the 128 columns and 92 rows that Expose takes
// off.
constexpr SensorModel kWholeReadout = {4012,    2684, CEditionCorrection::kLeft, CEditionCorrection::kTop,
                                       kOptics, 7};

constexpr std::uint8_t kCardPage = 0x2B;
enum DataKind : std::uint8_t {
    kFileStart = 7,
    kFirstFileBlock = 8,
    kNextBlock = 9,
    kFileTable = 80,
    kCalibration = 0x8A
};
constexpr std::size_t kBlockSize = 512;
constexpr std::size_t kEntrySize = 48;

constexpr int kPreviewWidth = 310;
constexpr int kPreviewHeight = 206;
// The pixels take 191580 bytes, which round up to 12 * 16384 = 196608.
constexpr std::size_t kPreviewBytes = RoundUp(3 * kPreviewWidth * kPreviewHeight, 16384);

// 8-bit RGB with a gamma of 2.
Bytes MakePreview(const COpticalImage& image, float exposure) {
    Bytes preview;
    for (const SceneColour& pixel : image.RenderSmall(kPreviewWidth, kPreviewHeight)) {
        for (int channel = 0; channel < 3; ++channel) {
            // Light beyond white is cut off before the root is taken. A quarter of full light has
            // the root 0.5 and is stored as 127.
            const float light =
                std::clamp(exposure * pixel[channel] * kOptics.hostGains[channel], 0.0f, 1.0f);
            preview.push_back(static_cast<std::uint8_t>(255 * std::sqrt(light)));
        }
    }
    return preview;
}

}  // namespace

CSimulatedEditionBack::CSimulatedEditionBack(const BackSetup& setup)
    : CSimulatedPagedBack(setup, kCorrectedFrame, 3'100'572, 130, 132),
      m_uncorrectedSensor(kWholeReadout),
      m_card{{"DCIM\\100MARLO"}, {"DCIM\\100MARLO\\L1000000.JPG"}} {
    // Number 0 stands for entries that are no pictures, so pictures count from 1: the first is
    // L1000001.DNG, the second L1000002.TIF.
    std::uint32_t number = 0;
    for (const StoredPicture& picture : setup.stored) {
        char name[40];
        ++number;
        std::snprintf(name, sizeof name, "DCIM\\100MARLO\\L1%06u.%s", number, number % 2 ? "DNG" : "TIF");
        m_card.push_back({name, number, picture.rotation});
    }
    AddPages();
}

std::array<std::uint8_t, 96> CSimulatedEditionBack::GetInquiry() const {
    return MakeInquiry(3, "MARLO", "DIGITAL-RUKBACK", "0" + std::to_string(GetFirmware()));
}

// No transfer outlives a power-up: kNextBlock is refused until a shot or a first file block starts
// a new one.
void CSimulatedEditionBack::OnPowerUp() {
    CSimulatedPagedBack::OnPowerUp();
    m_transfer.reset();
}

void CSimulatedEditionBack::SetLens(std::uint8_t id, std::uint16_t focalLength) {
    const auto lock = Lock();
    Bytes& page = GetPage(kBodyPage);
    PutLittleEndian(page, 10, 2, focalLength);
    page[16] = id;
}

std::vector<std::string> CSimulatedEditionBack::GetFileNames() const {
    const auto lock = Lock();
    std::vector<std::string> names;
    for (const CardEntry& entry : m_card)
        names.push_back(entry.name);
    return names;
}

// --- Pages ---

AdcCodes CSimulatedEditionBack::GetAdcCodes() {
    // These places hold the 50 and 165 that AddPages stores as the last two of its values.
    const Bytes& page = GetPage(kEepromPage);
    return {GetLittleEndian(page, 25, 2), GetLittleEndian(page, 27, 2)};
}

void CSimulatedEditionBack::AddPages() {
    Bytes& identity = AddIdentityPage(31, 1);
    // How much of a file comes before its raw samples.
    PutLittleEndian(identity, 12, 4, kPreviewBytes);
    for (std::size_t component = 0; component < 4; ++component)
        PutLittleEndian(identity, 21 + 2 * component, 2, 100 + component);

    Bytes& eeprom = AddPage(kEepromPage, 59, 1);
    PutText(eeprom, 7, "SIMU");
    std::ranges::copy(Bytes{2005 & 0xFF, 2005 >> 8, 3, 14, 1}, eeprom.begin() + 11);
    PutLittleEndian(eeprom, 16, 4, 55321);
    eeprom[20] = 7;
    const int values[] = {kWholeReadout.width, kWholeReadout.height, 50, 165};
    for (std::size_t i = 0; i < std::size(values); ++i)
        PutLittleEndian(eeprom, 21 + 2 * i, 2, values[i]);

    PutLittleEndian(AddPage(kCapturePage, 53, 1), 22, 4, kShortestIntegration);
    PutLittleEndian(AddPage(kCardPage, 32, 1), 16, 4, 2'000'000'000);
    AddPage(kStatusPage, 39, 1);
    AddPage(kFatPage, 139, 1);
    AddPage(kBodyPage, 18, 1);
    // The lens goes into the body page, which therefore has to exist by now.
    SetLens(12, 50);
}

// Puts the simulated state into those pages that show it; a page with another code stays as it is.
void CSimulatedEditionBack::RefreshPage(std::uint8_t code, Bytes& page) {
    constexpr std::uint32_t second = 1'000'000;
    switch (code) {
        case kStatusPage:
            RefreshStatus(page);
            return PutLittleEndian(page, 15, 2, 1 + GetRotation() / 90);
        case kEepromPage:
            return PutByteSum(page, 4, 49);
        case kCardPage:
            return PutLittleEndian(page, 4, 2, m_card.size());
        case kBodyPage: {
            // The lower limit rules out a division by 0 below and keeps the denominator at 8000 or
            // less.
            const std::uint32_t time = std::max(Body().shutterMicroseconds, 125u);
            // The time is given as a fraction of whole numbers: 16667 microseconds become 1 / 60,
            // and 2 seconds become 2 / 1. Neither part falls below 1, so 1.5 seconds are shown as
            // 1 / 1.
            PutLittleEndian(page, 4, 2, std::max(time / second, 1u));
            PutLittleEndian(page, 6, 2, std::max((second + time / 2) / time, 1u));
            PutLittleEndian(page, 8, 2, Body().aperture);
            page[17] = Body().code;
        }
    }
}

void CSimulatedEditionBack::OnPageWritten(std::uint8_t code, Bytes& page) {
    // The code is all that the body takes from its page. A shutter time or aperture written there
    // is replaced by the body's own at the next refresh.
    if (code == kBodyPage) Body().code = page[17];
    if (code == kStatusPage) SetClock(page);
    // The first timing, the delay, has no place in the page.
    for (std::size_t i = 1; code == kCapturePage && i < Body().timings.size(); ++i)
        Body().timings[i] = static_cast<std::uint16_t>(GetLittleEndian(page, 26 + 4 * i, 4));
}

// --- Shots ---

// The address is the place in the file.
void CSimulatedEditionBack::WriteCalibration(Exchange& exchange) {
    const std::span<const std::uint8_t> data = exchange.Receive(exchange.GetField(6, 3));
    // The address is split in the command: byte 1 is its top byte and bytes 3 to 5 are the rest,
    // with the kind of data between them in byte 2.
    const std::size_t address = exchange.GetField(1, 1) << 24 | exchange.GetField(3, 3);
    // An address past the end would leave a gap in the file, so blocks have to arrive in order.
    Require(exchange[2] == kCalibration && address <= m_calibration.size());
    // Everything from the address on is dropped. A write at 0 thus begins a new file, and a block
    // sent again replaces the old one along with all that came after it.
    m_calibration.resize(address);
    m_calibration.insert(m_calibration.end(), data.begin(), data.end());
}

void CSimulatedEditionBack::AnswerOther(Exchange& exchange) {
    constexpr std::uint8_t writeMemory = 0x2A;
    if (exchange.GetOpcode() == writeMemory) return WriteCalibration(exchange);
    Require(exchange.GetOpcode() == kArm || exchange.GetOpcode() == kDelete, kSenseInvalidOpcode);
    exchange.ExpectNoData();
    if (exchange.GetOpcode() == kDelete) {
        const std::size_t index = exchange.GetField(4, 2);
        Require(index < m_card.size());
        // Later entries move up by one, so an index that the host took from an older file table no
        // longer fits them.
        m_card.erase(m_card.begin() + static_cast<std::ptrdiff_t>(index));
        return BeBusyFor(20);
    }
    const Bytes& page = GetPage(kCapturePage);
    const std::uint32_t milliseconds = GetLittleEndian(page, 22, 4);
    // Byte 4 of the capture page selects between the corrected image and the whole readout.
    Expose(milliseconds, page[4] != 0);
    BeBusyFor(GetDuration(milliseconds));
}

void CSimulatedEditionBack::OnShutterPressed() {
    // The body's time is cut to whole milliseconds, so a short one would become 0 without the
    // lower limit. A shot from the camera is corrected whatever the capture page says.
    Expose(std::max(Body().shutterMicroseconds / 1000, kShortestIntegration), true);
    Announce(kExposedAtCamera | kImageInMemory);
}

// The back's own sensor comes with a perfect calibration; one that replaces it has to do with the written
// one.
CDataStream::RowMaker CSimulatedEditionBack::MakeCorrectedRows(const Shot& shot, int width,
                                                               int height) const {
    // The lambda owns copies of the shot and the calibration. Calibration data that arrives after
    // the shot does not change rows that are still to be read.
    return [shot, correction = CEditionCorrection(m_calibration, width, height),
            readout = std::vector<std::uint16_t>(shot.replacementWidth)](
               int row, std::span<std::uint16_t> samples) mutable {
        // Just the rows are shifted here; CorrectRow skips the columns left of the image itself.
        shot.replacement(CEditionCorrection::kTop + row, readout);
        correction.CorrectRow(readout, row, samples);
    };
}

// A corrected image comes after its preview; the whole readout has none.
void CSimulatedEditionBack::Expose(std::uint32_t milliseconds, bool corrected) {
    const Shot shot = TakeShot(milliseconds);
    // A replacement sensor brings its own size, and the same margins are taken off it.
    int width = shot.replacement ? shot.replacementWidth : kWholeReadout.width;
    int height = shot.replacement ? shot.replacementHeight : kWholeReadout.height;
    if (corrected) {
        width -= CEditionCorrection::kOtherColumns;
        height -= CEditionCorrection::kOtherRows;
        Bytes preview = MakePreview(*shot.image, shot.exposure);
        // The 5028 zeros added here make the samples begin where the identity page says they do.
        preview.resize(kPreviewBytes);
        m_transfer = shot.replacement ? CDataStream(std::move(preview), width, height,
                                                    MakeCorrectedRows(shot, width, height))
                                      : ReadOut(shot, std::move(preview));
    } else {
        // The lambda refers to this back's sensor, which works because the stream is kept in a
        // member of the same back.
        m_transfer.emplace(Bytes(), width, height, [this, shot](int row, std::span<std::uint16_t> samples) {
            m_uncorrectedSensor.ReadRow(shot, row, samples);
        });
    }
    Bytes& page = GetPage(kCapturePage);
    PutLittleEndian(page, 6, 2, width);
    PutLittleEndian(page, 8, 2, height);
    // The byte count covers the samples alone, without the preview before them: 2 * 3884 * 2592 =
    // 20134656 for the back's own corrected image.
    PutLittleEndian(page, 10, 4, 2 * width * height);
    PutLittleEndian(page, 18, 2, corrected ? kPreviewWidth : 0);
    PutLittleEndian(page, 20, 2, corrected ? kPreviewHeight : 0);
}

// Blocks of a transfer are not addressed: each read continues where the last one stopped, and past
// the end it gets zeros. For the file kinds the address is the entry's index in the card's table.
void CSimulatedEditionBack::ReadMemory(Exchange&, std::uint8_t kind, std::uint32_t address,
                                       std::span<std::uint8_t> data) {
    Require(data.size() % kBlockSize == 0);
    switch (kind) {
        case kFileTable:
            // The table is built anew for each read and read from its beginning, whatever the
            // address is. On an empty card the host gets nothing but zeros.
            return MakeFileTable().Read(data);
        case kFileStart:
            // This reads from a stream of its own, so a look at the start of a file does not
            // disturb a running transfer.
            return OpenFile(address).Read(data);
        case kFirstFileBlock:
            m_transfer = OpenFile(address);
            [[fallthrough]];
        case kNextBlock:
            Require(m_transfer.has_value(), kSenseWrongSequence);
            return m_transfer->Read(data);
        default:
            Refuse(kSenseInvalidField);
    }
}

// --- The card ---

CDataStream CSimulatedEditionBack::MakeFileTable() const {
    constexpr std::uint8_t folder = 0x10, plainFile = 0x20;
    Bytes table(kEntrySize * m_card.size());
    for (std::size_t i = 0; i < m_card.size(); ++i) {
        const std::span entry = std::span(table).subspan(kEntrySize * i, kEntrySize);
        // Just a folder's name has no point in it.
        entry[0] = m_card[i].name.find('.') == std::string::npos ? folder : plainFile;
        std::ranges::copy(Bytes{2005 & 0xFF, 2005 >> 8, 6, 21, 19, 45}, &entry[12]);
        PutText(entry, 20, m_card[i].name);
    }
    return CDataStream(std::move(table));
}

CDataStream CSimulatedEditionBack::OpenFile(std::size_t index) {
    Require(index < m_card.size());
    const CardEntry& entry = m_card[index];
    // The start and end markers of a JPEG with nothing between them; the folder gives the same
    // four bytes.
    if (entry.pictureNumber == 0) return CDataStream(Bytes{0xFF, 0xD8, 0xFF, 0xD9});
    const Shot shot = RecallShot(entry.rotation, {}, entry.pictureNumber);
    Bytes head = MakeEditionFileHead({.isDng = entry.name.ends_with("DNG"),
                                      .serial = GetSerial(),
                                      .number = entry.pictureNumber,
                                      .rotation = entry.rotation,
                                      .optics = kOptics,
                                      .previewWidth = kPreviewWidth,
                                      .previewHeight = kPreviewHeight,
                                      .preview = MakePreview(*shot.image, 1)});
    // The file's head declares little-endian numbers, so the samples have to follow in that order,
    // unlike those of a shot.
    return ReadOut(shot, std::move(head), CDataStream::Order::LittleEndian);
}
