/*
 * Picks the image file that suits the scanner's model and sends it through the scanner link.
 * UpdateFirmware sends either the RAM microcode of the older protocols or the operating code,
 * which goes directly or through a loader, depending on the scanner's revision. UpdateFpga
 * compares the version in the file with the one that the scanner reports before it sends anything.
 * After an attempt to update the code, the transport is connected again.
 */
#include "engine/devices/scanner/protocol/scanner_firmware.h"

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>

#include "engine/devices/pages/scanner_pages.h"
#include "engine/devices/scanner/protocol/scanner_link.h"
#include "engine/devices/scanner/scanner_files.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/source/scanner_models.h"

namespace {

constexpr std::int32_t kFirmwareTitle = 3;
constexpr std::int32_t kMainFpgaTitle = 4;
constexpr std::int32_t kCcdFpgaTitle = 5;

// Up to this revision the operating code cannot replace itself and needs the loader.
constexpr std::int32_t kLastLoaderRevision = 129;
// The operating code travels under this type, not under the 0 of its FirmwareKind.
constexpr std::uint8_t kOperatingCodeType = 6;

// A window that stays alive during an update but never cancels it: half an image would ruin the scanner.
class UpdateProgress : public CProgress {
public:
    explicit UpdateProgress(const std::string& title)
        : m_window(gMessageFactory ? gMessageFactory->CreateProgress() : nullptr) {
        if (!m_window) return;
        m_window->Start(0, title.c_str());
        m_window->SetCancelable(false);
    }
    ~UpdateProgress() override {
        if (m_window) m_window->End();
    }

    // The inner call keeps the window alive and its answer is dropped, so a press on Stop does not
    // end the link's waits.
    bool CheckCancel() override {
        if (m_window) m_window->CheckCancel();
        return false;
    }

private:
    std::unique_ptr<CProgress> m_window;
};

}  // namespace

const char* CScannerFirmware::GetFileName(FirmwareKind kind) const {
    const ScannerModel& model = GetScannerModel(m_model);
    if (model.protocolClass != kModePageProtocol) {
        if (model.kind == ScannerKind::kFixedResolution) return "MICROCOD.DTP";
        return model.kind == ScannerKind::kFlatbed ? "MICROCOD.A3" : "MICROCOD.3XX";
    }
    const bool hasT70Boards = m_model == kScannerT70 || m_model == kScannerTQ;
    switch (kind) {
        case FirmwareKind::kMainFpga:
            return hasT70Boards ? "T70Main.bit" : "B3Main.bit";
        case FirmwareKind::kCcdFpga:
            return hasT70Boards ? "T70CCD.bit" : "B3CCD.bit";
        case FirmwareKind::kLoader:
            return "osloader2.bin";
        default:
            return "OSCode.BIN";
    }
}

CScannerFirmware::Image CScannerFirmware::ReadFirmwareFile(FirmwareKind kind) const {
    const std::string bytes = ReadScannerFile(GetFirmwareFileSpec(GetFileName(kind))).value_or("");
    return {bytes.begin(), bytes.end()};
}

// Finds the product name and reads the three digits that start 18 characters after the name's
// beginning. With the name at 100 and "162" at 118 the value grows 1, 16, 162. Null when the name
// or a digit is missing.
std::optional<std::int32_t> CScannerFirmware::GetFileRevision() const {
    constexpr std::size_t digitsOffset = 18;
    const Image image = ReadFirmwareFile(FirmwareKind::kOperatingCode);
    const std::string_view text(reinterpret_cast<const char*>(image.data()), image.size());
    const std::size_t product = text.find("Rolvenfax T50");
    if (product == std::string_view::npos || product + digitsOffset + 3 > text.size()) return std::nullopt;
    std::int32_t revision = 0;
    for (const char digit : text.substr(product + digitsOffset, 3)) {
        if (digit < '0' || digit > '9') return std::nullopt;
        revision = 10 * revision + (digit - '0');
    }
    return revision;
}

// Any difference counts, so a file of revision 135 also replaces 140 in the scanner. A file up to
// kLastLoaderRevision never does.
bool CScannerFirmware::IsRevisionOutdated(std::int32_t scannerRevision) const {
    const std::optional<std::int32_t> revision = GetFileRevision();
    return revision && *revision != scannerRevision && *revision > kLastLoaderRevision;
}

// --- The operating code ---

bool CScannerFirmware::UpdateFirmware(std::int32_t scannerRevision) {
    Image image = ReadFirmwareFile(FirmwareKind::kOperatingCode);
    if (!m_link.GetTransport() || image.empty()) return false;
    // Shows what earlier commands left behind, because the operation around an upload may clear
    // the errors.
    m_link.ReportTransportErrors();

    const bool hasModePages = GetScannerModel(m_model).protocolClass == kModePageProtocol;
    const bool restarted = hasModePages ? UploadOperatingCode(std::move(image), scannerRevision)
                                        : UploadMicrocode(std::move(image));
    m_link.ReportTransportErrors();
    m_link.Delay(330, true);
    if (CHWInterface* transport = m_link.GetTransport()) transport->Connect();
    m_link.Delay(20, true);
    // A scanner that restarts may drop the command that told it to.
    if (restarted) m_link.Resume();
    return restarted;
}

bool CScannerFirmware::UploadOperatingCode(Image image, std::int32_t scannerRevision) {
    UpdateProgress progress(GetCatalogueText(kMessProcessing, kFirmwareTitle) + " from R" +
                            std::to_string(scannerRevision) + " to R" +
                            std::to_string(GetFileRevision().value_or(0)) + " please wait...");
    // Declared after the progress window, so it is destroyed first and the link drops its pointer
    // while the window still exists.
    const CScannerLink::Operation operation(m_link, &progress);
    if (scannerRevision <= kLastLoaderRevision) return UploadWithLoader(std::move(image));

    if (!m_link.WriteTypedData(image, kOperatingCodeType)) return false;
    // WaitUntilReady returns true for a cancel, not for a ready scanner. Both failures leave
    // before the restart.
    if (m_link.WaitUntilReady() || m_link.HasFailed()) return false;
    Restart(m_model == kScannerT55 ? 2400 : 1500);
    return true;
}

// Sends the loader to area 18 and the image's two 64 KiB halves to areas 1 and 2. An image of
// 100,000 bytes fills area 1 and 34,464 bytes of area 2, and zeros pad the rest.
bool CScannerFirmware::UploadWithLoader(Image image) {
    constexpr std::uint8_t loaderArea = 18;
    constexpr std::size_t loaderSize = 0x2000;
    constexpr std::size_t areaSize = 0x10000;
    Image loader = ReadFirmwareFile(FirmwareKind::kLoader);
    if (loader.empty() || image.size() > 2 * areaSize) return false;
    loader.resize(loaderSize);
    image.resize(2 * areaSize);

    const auto eraseAndWrite = [this](std::uint8_t area, std::span<const std::uint8_t> data) {
        return DownloadArea(area) && DownloadArea(area, data);
    };
    // The chain stops at the first refused step, so the scanner restarts only after all of them.
    const bool isWhole =
        eraseAndWrite(loaderArea, loader) && eraseAndWrite(1, std::span(image).first(areaSize)) &&
        eraseAndWrite(2, std::span(image).last(areaSize)) && DownloadArea(12) && DownloadArea(9);
    if (isWhole) Restart(1000);
    return isWhole;
}

// Bytes that were not taken count as a failure, but only queued errors make SendUntilAccepted try
// again. It also returns early without a transport, so the lambda can use the pointer.
bool CScannerFirmware::DownloadArea(std::uint8_t area, std::span<const std::uint8_t> data) {
    const std::uint8_t mode = data.empty() ? 0 : 2;
    return m_link.SendUntilAccepted([&] {
        const ScsiStatus status = m_link.Send({kHwiFlashWrite, 0, mode, area}, data);
        return m_link.GetTransport()->GetResidue() > 0 ? ScsiStatus::Failed : status;
    });
}

// The status is ignored, as the scanner may go down before it answers. UpdateFirmware opens the
// connection again.
void CScannerFirmware::Restart(std::int32_t ticks) {
    (void)m_link.Send({kHwiBoot, 0, 0, 6});
    if (CHWInterface* transport = m_link.GetTransport()) transport->Disconnect();
    m_link.Delay(ticks);
}

// The older scanners keep their code in RAM, at addresses that count in units of 16 bytes.
bool CScannerFirmware::UploadMicrocode(Image image) {
    constexpr std::size_t blockSize = 4096;
    constexpr std::uint16_t codeAddress = 0x3000;
    constexpr std::uint16_t startArea = 14;
    // Rounds up to whole blocks, padded with zeros: 10,000 bytes become 12,288, or three blocks.
    image.resize((image.size() + blockSize - 1) / blockSize * blockSize);
    for (std::size_t offset = 0; offset < image.size(); offset += blockSize) {
        // The second block, at offset 4096, goes to 0x3000 + 0x100 = 0x3100. The 16 bits suffice
        // for images of up to 851,968 bytes.
        const auto address = static_cast<std::uint16_t>(codeAddress + offset / 16);
        if (!m_link.WriteBufferBlock({.code = 1, .address = address},
                                     std::span(image).subspan(offset, blockSize))) {
            return false;
        }
    }
    m_link.WriteBufferBlock({.address = codeAddress + 1, .area = startArea});
    return true;
}

// --- The FPGAs ---

// The version is read until it stands still; 0 when it never does, and null when it cannot be read.
std::optional<std::int32_t> CScannerFirmware::ReadFpgaVersion(FirmwareKind kind) {
    std::int32_t previous = -1;
    for (std::int32_t reading = 0; reading <= 10; ++reading) {
        const auto page = m_link.ReadPage<CModePageExtConf>();
        if (!page) return std::nullopt;
        const std::int32_t version =
            kind == FirmwareKind::kMainFpga ? page->GetMainboardFpgaSoftware() : page->GetCcdFpgaSoftware();
        // Two equal readings in a row settle it: 5, 7, 7 gives 7 at the third of at most eleven.
        if (version == previous) return version;
        previous = version;
    }
    // Lower than any file version but 0, so UpdateFpga then sends the image.
    return 0;
}

bool CScannerFirmware::UpdateFpga(FirmwareKind kind, bool force) {
    const Image image = ReadFirmwareFile(kind);
    if (image.empty()) return false;
    // The file's first byte is its version. With 0 there, force has no effect.
    const std::int32_t fileVersion = image.front();
    const std::optional<std::int32_t> version = ReadFpgaVersion(kind);
    const bool isWanted = version && (*version < fileVersion || (force && fileVersion != 0));
    if (!isWanted || m_link.IsAborted() || !m_link.GetTransport()) return false;

    UpdateProgress progress(
        GetCatalogueText(kMessProcessing, kind == FirmwareKind::kMainFpga ? kMainFpgaTitle : kCcdFpgaTitle));
    const CScannerLink::Operation operation(m_link, &progress);
    UploadFpga(kind, image);
    return true;
}

// The bit stream starts at its synchronisation word, after the file's own header.
void CScannerFirmware::UploadFpga(FirmwareKind kind, std::span<const std::uint8_t> image) {
    const auto start = std::search_n(image.begin(), image.end(), 4, std::uint8_t{0xFF});
    // Without four 0xFF bytes in a row, or with nothing after them, no data is sent.
    if (image.end() - start <= 4) return;
    m_link.GetTransport()->SetTimeout(30'000);
    m_link.ReportTransportErrors();
    m_link.WriteTypedData({start, image.end()}, static_cast<std::uint8_t>(kind));
    // Waits before the errors are read, so that those raised by the finished transfer are shown
    // too.
    m_link.WaitUntilReady();
    m_link.ReportTransportErrors();
    if (CHWInterface* transport = m_link.GetTransport()) transport->SetTimeout(10'000);
}
