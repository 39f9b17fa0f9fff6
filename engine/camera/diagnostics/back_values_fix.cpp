/*
 * Turns a service file into a set of EEPROM values, makes sure that they belong to the connected
 * back and writes them. FixBackValues drives it: it parses the file, then compares the serial
 * number with the back's calibration or disk, and goes on to the EEPROMs only when both steps have
 * passed. The disk directory serves twice, to recognise the back and to find the highest image
 * number in use. A file with serial 0 skips the check and the writing, and can still ask for the
 * neutral-position test.
 */
#include "engine/camera/diagnostics/back_values_fix.h"

#include <algorithm>
#include <cmath>

#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawprocessing/records/ccd_calibration.h"

namespace {

struct BackValues {
    // 0: no values are to be changed.
    std::uint32_t serial = 0;
    std::uint32_t ccdSerial = 0;
    std::uint8_t hardwareType = 0;
    ProductionRecord production;
    std::uint8_t ccdType = 0;
    std::uint16_t adcGain = 0;
    std::uint16_t adcOffset = 0;
    bool findsNeutralPosition = false;
    PiezoTable piezo;
};

// The order of the reads is the file's layout. The whole table is read before it is judged, and
// one infinite or NaN number is enough to refuse it.
bool ReadPiezoTable(CStream& stream, PiezoTable& piezo) {
    stream.ReadInt16Array(piezo.first.data(), 16);
    stream.ReadInt16Array(piezo.second.data(), 16);
    std::ranges::generate(piezo.coefficients, [&] { return stream.ReadFloat(); });
    std::ranges::generate(piezo.stuff, [&] { return stream.ReadFloat(); });
    std::ranges::generate(piezo.flags, [&] { return stream.ReadBool(); });
    const auto isNumber = [](double value) { return std::isfinite(value); };
    return std::ranges::all_of(piezo.coefficients, isNumber) && std::ranges::all_of(piezo.stuff, isNumber);
}

std::optional<BackValues> ParseBackValues(std::span<const std::uint8_t> file) {
    constexpr std::string_view identifier = "EEPROMFIX";
    constexpr std::size_t usedSize = 203;
    if (!HasTextAt(file, 0, identifier)) return std::nullopt;
    CStreamMemory stream({file.begin() + identifier.size(), file.end()});
    stream.SetLittleEndian();
    const std::uint32_t length = stream.ReadUInt32();
    // The length must exceed usedSize, so 204 is the smallest accepted, and it may not exceed the
    // whole file, identifier included.
    if (length <= usedSize || length > file.size() || stream.ReadUInt32() != 1) return std::nullopt;

    BackValues values;
    values.serial = stream.ReadUInt32();
    values.ccdSerial = stream.ReadUInt32();
    values.hardwareType = static_cast<std::uint8_t>(stream.ReadUInt32());
    // Three words become one: the year in the low 16 bits, then the month and the day in a byte
    // each. 2008, 5 and 17 give 0x110507D8, the layout that DumpEepromPage takes apart again.
    values.production.date = stream.ReadUInt32() & 0xFFFF;
    values.production.date |= (stream.ReadUInt32() & 0xFF) << 16;
    values.production.date |= stream.ReadUInt32() << 24;
    stream.ReadUInt32();  // reserved
    // The stream is little-endian, so the swap puts the signature's first byte on top: 41 42 43 44
    // is read as 0x44434241 and becomes 0x41424344.
    values.production.signature = __builtin_bswap32(stream.ReadUInt32());
    values.ccdType = static_cast<std::uint8_t>(stream.ReadUInt32());
    values.adcGain = static_cast<std::uint16_t>(stream.ReadUInt32());
    values.adcOffset = static_cast<std::uint16_t>(stream.ReadUInt32());
    values.findsNeutralPosition = stream.ReadUInt32() & 1;
    // Bad piezo numbers matter only if they would be written, so a file with serial 0 passes with
    // them.
    if (!ReadPiezoTable(stream, values.piezo) && values.serial != 0) return std::nullopt;
    return values;
}

struct DiskFile {
    std::uint32_t serial;
    std::uint32_t number;

    bool IsCalibration() const { return number >= 0xFFFF0000; }
};

// Empty for a back without a usable disk, null when the directory cannot be read.
std::optional<std::vector<DiskFile>> ListDiskFiles(CCameraBackProtocol& protocol) {
    constexpr std::uint8_t directoryKind = 61;
    constexpr std::size_t entrySize = 32;
    constexpr std::size_t blockSize = CCameraBackProtocol::kBankBlockSize;
    const FatSummary fat = protocol.GetIdentification().fat;
    std::vector<DiskFile> files;
    if (fat.version != 2 || fat.entryCount <= 100 || fat.entryCount >= 5000) return files;
    const std::size_t size = fat.entryCount * entrySize;
    // The buffer is rounded up to whole blocks for the read, while the loop below stops at the
    // last real entry.
    std::vector<std::uint8_t> directory((size + blockSize - 1) / blockSize * blockSize);
    if (protocol.ReadMemory(0, directoryKind, directory) != BackResult::kOK) return std::nullopt;
    for (std::size_t entry = 0; entry < size; entry += entrySize) {
        if (static_cast<std::int32_t>(ReadLittleEndian(directory, entry, 4)) > 0)
            files.push_back(
                {ReadLittleEndian(directory, entry + 8, 4), ReadLittleEndian(directory, entry + 12, 4)});
    }
    return files;
}

// 0 when the calibration doesn't say whose it is.
std::uint32_t ReadCalibrationSerial(CCameraBackProtocol& protocol) {
    std::vector<std::uint8_t> block(135168);
    CY58_CCDCalibration calibration;
    // The order matters: the block must have been read before its version is looked at. The
    // version is signed, so 0xFFFF counts as -1 and is refused.
    const bool hasSerial = protocol.ReadMemory(0, kMemoryGainMap, block) == BackResult::kOK &&
                           static_cast<std::int16_t>(ReadBigEndian(block, 8, 2)) >= 2 &&
                           calibration.UnpackBlock(block, false);
    return hasSerial ? calibration.GetSerial() : 0;
}

// The EEPROM's own serial number is what may have been lost.
bool IsThisBack(CCameraBackProtocol& protocol, std::uint32_t serial) {
    // A serial number in the calibration settles the matter alone, even against the disk. The disk
    // is asked only when the calibration gives 0, and an unreadable directory then means no.
    if (const std::uint32_t own = ReadCalibrationSerial(protocol); own != 0) return own == serial;
    const auto files = ListDiskFiles(protocol);
    return files && std::ranges::any_of(*files, [&](const DiskFile& file) {
               return file.IsCalibration() && file.serial == serial;
           });
}

bool WriteValues(CCameraBackProtocol& protocol, const BackValues& values) {
    // New images must not get the numbers of those on the disk.
    const auto files = ListDiskFiles(protocol);
    if (!files) return false;
    std::uint32_t lastImage = 0;
    for (const DiskFile& file : *files) {
        // Calibration files have numbers from 0xFFFF0000 up and would spoil the maximum. With
        // files 12, 57 and 0xFFFF0003 the last image is 57 and the next number 58; an empty list
        // gives 0 and 1.
        if (!file.IsCalibration()) lastImage = std::max(lastImage, file.number);
    }
    BackInfo info = protocol.GetInfo();
    // These four values are not among the arguments of the two writes below, so they reach the
    // protocol only through SetInfo, which therefore comes first.
    info.serial = values.serial;
    info.ccdSerial = values.ccdSerial;
    info.adcGain = values.adcGain;
    info.adcOffset = values.adcOffset;
    protocol.SetInfo(info);
    return protocol.WriteEepromCalibration({0, lastImage, 0, 0, 0}, values.piezo, lastImage + 1) ==
               BackResult::kOK &&
           protocol.WriteBackEeprom(values.hardwareType, values.ccdType, false, &values.production) ==
               BackResult::kOK;
}

}  // namespace

BackValuesResult FixBackValues(CCameraBackProtocol& protocol, std::span<const std::uint8_t> file) {
    const std::optional<BackValues> values = ParseBackValues(file);
    if (!values) return {false, "Invalid back values file"};
    if (values->serial != 0) {
        if (!IsThisBack(protocol, values->serial)) return {false, "Failed to validate Back ID"};
        if (!WriteValues(protocol, *values)) return {false, "Failed to fix back values"};
    }
    if (values->findsNeutralPosition) {
        ShowInfoMessage("Please put the back in a neutral position. The camera must look down or up");
        (void)protocol.SendDiagnostic(static_cast<std::uint8_t>(SelfTest::kNeutralPosition));
    }
    return {true, values->serial != 0 ? "Back values fixed" : ""};
}
