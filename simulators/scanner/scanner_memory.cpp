// What the simulated scanner remembers: mode pages, calibration buffers, white tables and firmware. Offsets
// into pages count from the page code.
#include <cstdio>
#include <numeric>

#include "simulators/scanner/scanner_facts.h"
#include "simulators/scanner/simulated_scanner.h"

namespace {

enum Page : std::uint8_t {
    kMainboard = 0x20,
    kCcd = 0x21,
    kDrum = 0x22,
    kFocus = 0x23,
    kMotorFactors = 0x24,
    kHardware = 0x25,
    kTexts = 0x26,
    kStatus = 0x27,
    kTiming = 0x28,
    kOptions = 0x29,
    kMotorTable = 0x2C,
};
// Whole sizes, with the code and the two length bytes. The CCD page is given without entries, and
// the focus page with four rows: 4 + 4 * 12 = 52.
constexpr std::pair<Page, std::size_t> kPageSizes[] = {
    {kMainboard, 25}, {kCcd, 27},    {kDrum, 91},   {kFocus, 52},  {kMotorFactors, 23}, {kHardware, 15},
    {kTexts, 47},     {kStatus, 12}, {kTiming, 21}, {kOptions, 6}, {kMotorTable, 4}};
constexpr std::size_t kModeHeaderSize = 8;

constexpr std::uint8_t kWorkingBuffer = 0xE0, kStoredBuffer = 0xD8;
constexpr std::size_t kBufferSize = 8192;

// Data of an even type below 112 are announced by a header of the type one lower, so firmware, 6,
// follows header 5. The types above 112 share header 112.
enum DataType : std::uint8_t { kMainFpga = 2, kCcdFpga = 4, kFirmware = 6, kWhiteTableHeader = 112 };
constexpr std::size_t kLargestUpload = 16 << 20;
constexpr std::size_t kLargestPiece = 4096;
constexpr std::uint8_t kWhiteTableRest = 0x10;

// The resolutions that the factory calibrates, with their rows in the older scanners' record.
constexpr std::pair<int, int> kOpticsKeys[] = {{3, 5760}, {16, 2800}, {7, 1440}, {18, 960}};
constexpr int kSensorCentre = 4000;

void PutText(Bytes& bytes, std::size_t offset, std::string_view text) {
    std::ranges::copy(text, bytes.begin() + static_cast<std::ptrdiff_t>(offset));
}

void PutOpticsRow(Bytes& record, int key, int focus, int zoom, int value) {
    char row[40];
    // Three fields of seven characters and a comma each make the 24 bytes of a row. The width is
    // only a minimum, so a longer number would push the rest of its row into the next one.
    std::snprintf(row, sizeof row, "%7d,%7d,%7d,", focus, zoom, value);
    PutText(record, 66 + 24 * key, row);
}

}  // namespace

void CSimulatedScanner::CalibrateAtFactory() {
    IsClass2() ? WriteFactoryPages() : WriteFactoryBuffers();
}

void CSimulatedScanner::WriteFactoryPages() {
    // Index 1 is the set that hosts address as 2. UpdateLivePages writes to set 1, whose pages
    // must have these sizes by then.
    auto& pages = m_pages[1];
    for (const auto& [code, size] : kPageSizes) {
        pages[code].resize(size);
        pages[code][0] = code;
        PutLittleEndian(pages[code], 1, 2, static_cast<std::int64_t>(size) - 3);
    }
    // Writes the values one after another, each in size bytes, from the offset on. The page must
    // already be large enough, which the loop above sees to.
    const auto put = [&pages](Page page, std::size_t offset, std::size_t size,
                              std::initializer_list<int> values) {
        for (const int value : values) {
            PutLittleEndian(pages[page], offset, size, value);
            offset += size;
        }
    };
    // The three zeros land at offsets 11, 13 and 15, where UpdateLivePages puts the amplifiers'
    // offsets in the live set.
    put(kMainboard, 3, 2, {CLineSensor::kMaskedPixels, 1000, 1000, 1000, 0, 0, 0, 16});
    put(kCcd, 3, 2, {kSensorCentre});
    std::fill(pages[kDrum].begin() + 3, pages[kDrum].end(), 0xFF);
    put(kDrum, 3, 4, {kHomePosition, kWhitePosition, kBlackPosition, kCodePosition});
    // The number of rows that follow. SelectMode works out from this byte how long a focus page
    // has to be.
    put(kFocus, 3, 1, {4});
    std::size_t offset = 4;
    for (const auto& [key, resolution] : kOpticsKeys) {
        // Twelve bytes a row: focus, zoom and the resolution in hundredths, so 5760 is stored as
        // 576000.
        put(kFocus, offset, 4, {m_lens.GetFocus(resolution), m_lens.GetZoom(resolution), 100 * resolution});
        offset += 12;
    }
    // Millimetres and steps of each motor.
    put(kMotorFactors, 3, 2, {1, 1130, 3, 12800, 3, 12800, 1, 260, 1, 310});
    put(kHardware, 3, 2, {256});
    // The 20 and the 12 land at offsets 7 and 8, the two bytes that WriteTypedData raises after an
    // FPGA upload.
    put(kHardware, 5, 1, {3, 2, 20, 12, 1, 1, CLineSensor::kRowDistance, 31, 38, 1});
    PutText(pages[kTexts], 3, "----------");
    PutText(pages[kTexts], 14, m_setup.serial.substr(0, 10));
    PutText(pages[kTexts], 25, "MB00004711");
    PutText(pages[kTexts], 36, "CC00000815");
    put(kTiming, 3, 2, {3600, 15});
}

void CSimulatedScanner::WriteFactoryBuffers() {
    Bytes record(kBufferSize);
    PutText(record, 0, "MB00001066");
    PutText(record, 11, "CC00001492");
    PutText(record, 22, "----------");
    PutText(record, 33, "0000000001");
    PutText(record, 44, "TAVRIN    ");
    PutText(record, 55, m_setup.serial.substr(0, 10));
    // Gives all 20 rows readable zeros first, then overwrites the calibrated ones, so an unused
    // row still parses as numbers.
    for (int key = 0; key < 20; ++key)
        PutOpticsRow(record, key, 0, 0, 0);
    for (const auto& [key, resolution] : kOpticsKeys)
        PutOpticsRow(record, key, m_lens.GetFocus(resolution), m_lens.GetZoom(resolution), 100 * resolution);
    // Rows 1 and 4 carry the film and the print start in their third field instead of a
    // resolution, and row 15 the sensor's centre.
    PutOpticsRow(record, 1, m_lens.GetFocus(3200), m_lens.GetZoom(3200), kClass1FilmStart);
    PutOpticsRow(record, 4, m_lens.GetFocus(960), m_lens.GetZoom(960), kClass1PrintStart);
    PutOpticsRow(record, 15, 0, 0, kSensorCentre);
    PutText(record, 1002, "TAVRIN    ");
    PutText(record, 1013, m_setup.serial.substr(0, 10));
    m_buffers[kWorkingBuffer] = m_buffers[kStoredBuffer] = record;
}

void CSimulatedScanner::UpdateLivePages() {
    // The amplifiers' offsets stand in the middle of their range until the first black calibration.
    Bytes& mainboard = m_pages[0][kMainboard];
    // After a black calibration the colours read 0x0790, 0x0798 and 0x07A0.
    for (int colour = 0; colour < 3; ++colour)
        PutLittleEndian(mainboard, 11 + 2 * colour, 2, m_offsetsAdjusted ? 0x0790 + 8 * colour : 0x0800);
    // Undoes the multiplication by the take in TakeClass2Window: an exposure of 24000 at take 4
    // reads as 6000.
    PutLittleEndian(mainboard, 19, 4, static_cast<std::int64_t>(m_exposure / m_window.take));
    PutLittleEndian(mainboard, 23, 2, m_view == View::Picture ? m_nextLine : 0);

    const Holder holder = m_holder.GetKind();
    Bytes& status = m_pages[0][kStatus];
    // The checked access throws if the live page is shorter than expected, instead of writing past
    // its end.
    status.at(3) = 1;
    status.at(4) = holder == Holder::SlideMount || holder == Holder::SlideFeeder;
    status.at(5) = holder == Holder::SlideFeeder ? 1 : holder == Holder::BatchFeeder ? 2 : 0;
}

void CSimulatedScanner::SenseMode(Exchange& exchange) {
    const int set = exchange[3];
    // The code is checked first, because the subscript below would otherwise add an empty page for
    // an unknown one.
    Require((set == 1 || set == 2) && exchange.GetField(4, 2) == 0 && m_pages[0].contains(exchange[2]));
    UpdateLivePages();
    const Bytes& page = m_pages[set - 1][exchange[2]];
    // An odd page gets a byte of padding, while the header keeps the true length: a page of 27
    // bytes makes an answer of 36 and announces 27.
    Bytes answer(kModeHeaderSize + page.size() + page.size() % 2);
    PutLittleEndian(answer, 0, 2, static_cast<std::int64_t>(page.size()));
    std::ranges::copy(page, answer.begin() + kModeHeaderSize);
    exchange.Send(answer, exchange.GetField(6, 3));
}

void CSimulatedScanner::SelectMode(Exchange& exchange) {
    const int set = exchange[3] & 0x0F;
    Require(exchange[1] == 1 && (set == 1 || set == 2));
    const auto data = exchange.Receive(exchange.GetField(6, 3));
    Require(data.size() > kModeHeaderSize + 3 && data[5] == 1, kSenseInvalidParameter);
    const auto page = data.subspan(kModeHeaderSize);
    // Two lengths have to agree with the data: the one in the header counts the whole page, the
    // one in the page leaves out its first three bytes.
    Require(GetLittleEndian(data, 0, 2) == page.size() && GetLittleEndian(page, 1, 2) == page.size() - 3,
            kSenseInvalidParameter);
    Require(m_pages[0].contains(page[0]), kSenseInvalidParameter);

    Bytes& kept = m_pages[set - 1][page[0]];
    // The CCD page varies in length: it holds three counts, and each entry takes four bytes, so 10
    // + 10 + 10 entries need 147 bytes.
    if (page[0] == kCcd) {
        const std::size_t entries =
            GetLittleEndian(page, 7, 2) + GetLittleEndian(page, 9, 2) + GetLittleEndian(page, 11, 2);
        Require(page.size() == 27 + 4 * entries, kSenseInvalidParameter);
    } else {
        // A focus page may be longer than its rows need; the remaining pages must keep the size
        // they have.
        Require(page[0] == kFocus ? page.size() >= 4 + 12u * page[3] : page.size() == kept.size(),
                kSenseInvalidParameter);
    }
    kept.assign(page.begin(), page.end());
}

void CSimulatedScanner::SenseLog(Exchange& exchange) {
    Require(exchange[2] == 0x30);
    // The 24 is the length of the six four-byte counters that the loop appends.
    Bytes page = {0x30, 0, 0, 24};
    for (const std::uint32_t counter : {7200u, 600u, m_scanCounts[0], m_scanCounts[1], m_powerUps, 9000u}) {
        page.resize(page.size() + 4);
        PutLittleEndian(page, page.size() - 4, 4, counter);
    }
    exchange.Send(page, exchange.GetField(7, 2));
}

void CSimulatedScanner::ReadBuffer(Exchange& exchange) {
    const std::size_t offset = exchange.GetField(3, 3), length = exchange.GetField(6, 3);
    // Both numbers come from three bytes, so their sum can't overflow before it is compared.
    Require(exchange[1] == 0 && m_buffers.contains(exchange[2]) && offset + length <= kBufferSize);
    exchange.Send(std::span(m_buffers[exchange[2]]).subspan(offset), length);
}

// The data begin with: code, address (2), area (2), three zeros, kind, last-block flag.
void CSimulatedScanner::WriteBuffer(Exchange& exchange) {
    constexpr std::uint32_t kFirmwareAddress = 0x3000, kPowerSwitchAddress = 792, kStartArea = 14;
    Require(exchange[1] == 1 && exchange.GetField(2, 4) == 0);
    const auto block = exchange.Receive(exchange.GetField(6, 3));
    Require(block.size() >= 10 && GetBigEndian(block, 5, 3) == 0, kSenseInvalidParameter);
    const std::uint32_t address = GetBigEndian(block, 1, 2);
    const auto data = block.subspan(10);
    // The one write that both classes accept; what follows is for the older scanners only.
    if (address == kPowerSwitchAddress && block[9] == 1) return OnPowerUp();
    Require(!IsClass2(), kSenseInvalidParameter);

    if (GetBigEndian(block, 3, 2) == kStartArea) return Restart();
    if (block[0] == 1) {
        Require(address >= kFirmwareAddress && data.size() == kLargestPiece, kSenseInvalidParameter);
        // Addresses count in units of 16 bytes: 0x3000 is offset 0 and 0x3100 is offset 4096, just
        // one block further. Restart relies on such gapless offsets.
        m_firmwareBlocks[16 * (address - kFirmwareAddress)].assign(data.begin(), data.end());
        return;
    }
    const bool working = address == 0xE000 && block[8] == 5, stored = address == 0xD800 && block[8] == 4;
    Require((working || stored) && data.size() <= kBufferSize, kSenseInvalidParameter);
    // Shorter data replace only the beginning and leave the rest of the buffer as it was.
    std::ranges::copy(data, m_buffers[working ? kWorkingBuffer : kStoredBuffer].begin());
}

// A header with the length and the sum of the bytes, then the data in pieces.
void CSimulatedScanner::WriteTypedData(Exchange& exchange) {
    Require(exchange.GetField(3, 3) == 1);
    const std::uint8_t type = exchange[2];
    const auto data = exchange.Receive(exchange.GetField(6, 3));
    if (type == kWhiteTableHeader || (type < kWhiteTableHeader && type % 2 == 1)) {
        Require(data.size() == 8 && GetLittleEndian(data, 0, 4) <= kLargestUpload, kSenseInvalidParameter);
        // A new header discards an upload that was still under way.
        m_upload = Upload{type, GetLittleEndian(data, 0, 4), GetLittleEndian(data, 4, 4), {}};
        return;
    }
    Require(
        m_upload && m_upload->headerType == (type > kWhiteTableHeader ? int{kWhiteTableHeader} : type - 1),
        kSenseWrongSequence);
    Bytes& received = m_upload->data;
    // Compared with the announced length before anything is added, so the pieces must end exactly
    // on it.
    Require(data.size() <= kLargestPiece && received.size() + data.size() <= m_upload->length,
            kSenseInvalidParameter);
    received.insert(received.end(), data.begin(), data.end());
    if (received.size() < m_upload->length) return;

    // The sum wraps at 32 bits. A table or firmware takes its place in m_uploads only after the
    // sum has matched, so a failed upload leaves the earlier one in use.
    Require(std::accumulate(received.begin(), received.end(), 0u) == m_upload->sum, kSenseBadChecksum);
    m_uploads[type] = std::move(received);
    m_upload.reset();
    if (type == kMainFpga || type == kCcdFpga) {
        // Both sets count the new version, so the host reads the same number from either.
        for (auto& pages : m_pages)
            ++pages[kHardware][type == kMainFpga ? 7 : 8];
    }
}

// A table is read in two halves. One that was never written reads as zeros: version 0.
void CSimulatedScanner::ReadWhiteTable(Exchange& exchange) {
    const bool rest = exchange[2] & kWhiteTableRest;
    const auto type = static_cast<std::uint8_t>(exchange[2] & ~kWhiteTableRest);
    const std::size_t length = exchange.GetField(6, 3);
    Require(type <= 0x86);
    Bytes table = m_uploads.contains(type) ? m_uploads[type] : Bytes();
    // The second half begins where the last read of a first half ended: after a first read of 1000
    // bytes it starts at 1000. The first half therefore has to be read before it.
    const std::size_t offset = rest ? m_whiteTableOffset : 0;
    // Pads a copy with zeros up to the requested end; the stored table keeps its size.
    table.resize(std::max(table.size(), offset + length));
    exchange.Send(std::span(table).subspan(offset), length);
    if (!rest) m_whiteTableOffset = length;
}

// Mode 0 erases an area, mode 2 fills it. Areas 1 and 2 hold the firmware.
void CSimulatedScanner::DownloadArea(Exchange& exchange) {
    const int area = exchange[3];
    const std::size_t size = area == 16                 ? 0x8000
                             : area == 17 || area == 18 ? 0x2000
                             : area == 19               ? 0x4000
                                                        : 0x10000;
    Require(exchange[2] == 0 || exchange[2] == 2);
    const auto data = exchange.Receive(exchange[2] == 0 ? 0 : size);
    // Data for the other areas are received in full, so that the transfer completes, and then
    // dropped.
    if (area != 1 && area != 2) return;
    // The subscripts create both blocks if they don't exist. Erasing or filling one area thus
    // leaves the other known but possibly empty, which Restart takes for broken firmware.
    m_firmwareBlocks[0];
    m_firmwareBlocks[0x10000];
    m_firmwareBlocks[area == 1 ? 0 : 0x10000].assign(data.begin(), data.end());
}

void CSimulatedScanner::Restart() {
    ++m_restarts;
    // A header of type 5 still pending means that the firmware was only partly sent.
    if (m_upload && m_upload->headerType == kFirmware - 1) m_bricked = true;
    Bytes joined;
    for (const auto& [offset, block] : m_firmwareBlocks) {
        // Each block must begin where the one before it ended. With both areas filled, the first
        // is 0x10000 bytes long and the second starts at that offset; a gap or an erased area
        // bricks the scanner.
        if (offset != joined.size() || block.empty()) m_bricked = true;
        joined.insert(joined.end(), block.begin(), block.end());
    }
    // Without blocks, firmware that came through WriteTypedData stays in force.
    if (!joined.empty()) m_uploads[kFirmware] = joined;

    // The firmware has its number 18 bytes after the start of the product's name.
    const std::string firmware(m_uploads[kFirmware].begin(), m_uploads[kFirmware].end());
    const std::size_t name = firmware.find("Rolvenfax T50");
    // The three characters of the number must lie inside the firmware; otherwise the revision
    // stays as it is.
    if (IsClass2() && name != std::string::npos && name + 21 <= firmware.size())
        m_setup.revision.replace(1, 3, firmware, name + 18, 3);
    OnPowerUp();
}
