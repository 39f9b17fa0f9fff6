// Comparing the versions inside firmware files with those of the back.
#include <algorithm>

#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/inquiry.h"

namespace {

using Bytes = std::span<const std::uint8_t>;

// "Stamp,name,1234"
std::uint64_t ReadStampVersion(Bytes file) {
    int commas = 0;
    for (std::size_t i = 0; i < 60 && i + 4 < file.size(); ++i) {
        if (file[i] == ',' && ++commas == 2) return ReadFirstNumber(file.subspan(i + 1, 4));
    }
    return 0;
}

std::uint64_t ReadOldFpgaVersion(Bytes file) {
    if (!HasTextAt(file, 0, "QuibFpga")) return ReadStampVersion(file);
    return file.size() < 20 ? 0 : file[18] * 1000 + file[19] * 100;
}

// The image contains the texts with which the firmware replies to INQUIRY.
std::uint64_t ReadRevision(Bytes file, std::string_view vendor, std::string_view product,
                           std::string_view otherProduct) {
    for (std::size_t end = 40; end <= file.size(); ++end) {
        if (!HasTextAt(file, end - 40, vendor)) continue;
        if (!HasTextAt(file, end - 28, product) && !HasTextAt(file, end - 28, otherProduct)) continue;
        const Bytes revision = file.subspan(end - 8);
        const bool hasDigit =
            std::ranges::any_of(revision.first(8), [](auto c) { return c >= '0' && c <= '9'; });
        return hasDigit ? ReadFirstNumber(revision) : 0;
    }
    return 0;
}

std::uint64_t ReadLeadingWord(Bytes file) {
    return file.size() < 2 ? 0 : ReadLittleEndian(file, 0, 2);
}

std::uint64_t ReadFileVersion(std::int32_t kind, Bytes file) {
    switch (kind) {
        case kIdentOldFirmware:
            return ReadStampVersion(file);
        case kIdentOldFpga:
        case kIdentOldSecondFpga:
            return ReadOldFpgaVersion(file);
        case kIdentFirmware:
            return ReadRevision(file, "Tavrin", "Solvane", "Quorra");
        case kIdentEditionFirmware:
            return ReadRevision(file, "MARLO", "DIGITAL-RUKBACK", "DIGITAL-RUKBACK");
        default:
            return ReadLeadingWord(file);
    }
}

}  // namespace

bool CCameraBackProtocol::CheckFirmwareFile(std::int32_t kind, std::span<const std::uint8_t> file,
                                            bool& update) const {
    constexpr std::uint32_t standardDiskSectors = 0x4A85300;
    if (file.empty()) return true;
    const std::uint64_t ofFile = ReadFileVersion(kind, file);
    const std::uint32_t ofBack = GetIdentValue(true, kind);
    if (kind == kIdentFirmware &&
        ((ofFile > 144 && ofBack < 144) || (ofBack < 170 && m_Ident.diskSectors != standardDiskSectors))) {
        update = true;
    }
    return ofFile == ofBack;
}

bool CCameraBackProtocol::CheckFpgaFile(std::span<const std::uint8_t> file) const {
    if (file.empty()) return true;
    return IsOld() ? ReadOldFpgaVersion(file) == m_Info.version : ReadLeadingWord(file) == 0;
}
