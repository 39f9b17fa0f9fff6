// Brings a film scanner's firmware and FPGAs up to the files in the program's Firmware folder. A missing file
// means no update, and a scanner is only restarted when the whole image has arrived. Made for one update.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class CScannerLink;

// The numbers are also the data types under which the images are sent.
enum class FirmwareKind : std::uint8_t { kOperatingCode = 0, kMainFpga = 2, kCcdFpga = 4, kLoader = 6 };

class CScannerFirmware {
public:
    using Image = std::vector<std::uint8_t>;

    CScannerFirmware(CScannerLink& link, std::int32_t model) : m_link(link), m_model(model) {}

    // Empty when the file is missing.
    Image ReadFirmwareFile(FirmwareKind kind) const;
    // The revision number that the operating code states.
    std::optional<std::int32_t> GetFileRevision() const;
    bool IsRevisionOutdated(std::int32_t scannerRevision) const;

    // True when the scanner was restarted with the new code.
    bool UpdateFirmware(std::int32_t scannerRevision);
    // True when an image was sent.
    bool UpdateFpga(FirmwareKind kind, bool force);

private:
    const char* GetFileName(FirmwareKind kind) const;
    std::optional<std::int32_t> ReadFpgaVersion(FirmwareKind kind);
    void UploadFpga(FirmwareKind kind, std::span<const std::uint8_t> image);
    bool UploadOperatingCode(Image image, std::int32_t scannerRevision);
    bool UploadWithLoader(Image image);
    bool UploadMicrocode(Image image);
    bool DownloadArea(std::uint8_t area, std::span<const std::uint8_t> data = {});
    void Restart(std::int32_t ticks);

    CScannerLink& m_link;
    std::int32_t m_model;
};
