#include "engine/camera/firmware/firmware_files.h"

#include "engine/foundation/streams/stream_factory.h"

const char* GetFirmwareFileName(FirmwareKind kind) {
    constexpr const char* names[] = {"FwDebug.bin",
                                     "PgaDebug.bin",
                                     "PgaDebug.bin",
                                     "OSCodeCC.bin",
                                     "Bank.bit",
                                     "Link.bit",
                                     "CCD.bit",
                                     "Chinese_1.bit",
                                     "Chinese_2.bit",
                                     "Chinese_3.bit",
                                     "CCD.bit",
                                     "MarloRuk_OSCode.bin",
                                     "MarloRuk_FPGA.bit",
                                     "MarloRuk_CygnalA.bin",
                                     "MarloRuk_CygnalB.bin",
                                     "MarloRuk_DSP.bin",
                                     "CCD.bit",
                                     "MarloRuk_CPLD.bit"};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(names) ? names[index] : "CCD.bit";
}

std::vector<std::uint8_t> LoadFirmwareFile(FirmwareKind kind) {
    return ReadFirmwareFolderFile(GetFirmwareFileName(kind)).value_or(std::vector<std::uint8_t>());
}

std::optional<std::vector<std::uint8_t>> ReadFirmwareFolderFile(const std::string& name) {
    if (!gStreamFactory) return std::nullopt;
    const CFileSpec spec(gStreamFactory->GetFirmwarePath(name), 0, 0, true, 0, 0);
    if (!gStreamFactory->FileExists(spec)) return std::nullopt;
    return ReadWholeFirmware(*gStreamFactory->OpenFileStream(spec));
}

std::vector<std::uint8_t> ReadWholeFirmware(CStream& stream) try {
    constexpr std::int64_t sizeLimit = 64 << 20;
    const std::int64_t size = stream.IsOK() ? stream.GetSize() : 0;
    if (size <= 0 || size > sizeLimit) return {};
    std::vector<std::uint8_t> contents(size);
    if (stream.Read(contents.data(), static_cast<std::int32_t>(size)) != size) return {};
    return contents;
} catch (...) {
    // The engine doesn't know the platform's file exceptions.
    return {};
}
