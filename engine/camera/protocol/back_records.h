// What the protocol object knows of a back and of the camera body that carries it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// The header of a back's file allocation table.
struct FatSummary {
    std::uint32_t entryCount = 0;
    std::uint32_t fileCount = 0;
    // Sectors of a header slot and of an image slot.
    std::uint32_t smallSize = 0;
    std::uint32_t largeSize = 0;
    std::uint32_t firstBlock = 0;
    std::uint32_t lastBlock = 0;
    std::uint32_t version = 0;
};

// The check values of the two calibration copies that a disk holds for one back.
struct CalibrationKey {
    std::uint32_t serial = 0;
    std::uint32_t gainMapCheck = 0;
    std::uint32_t darkReferenceCheck = 0;
};

constexpr bool IsTestSerial(std::uint32_t serial) {
    return serial == 2009998 || serial == 2009999;
}

// Describes the back's controller.
struct BackIdentification {
    bool valid = false;
    std::uint32_t serial = 0;
    std::uint32_t hardware = 0;
    std::uint32_t firmware = 0;
    // In bytes.
    std::uint32_t memorySize = 0;

    // --- Old backs ---
    bool alarm = false;
    bool hasFeature = false;

    // --- Bank backs ---
    std::array<std::uint16_t, 3> runningFpga{};
    // The versions for the next start.
    std::array<std::uint16_t, 3> savedFpga{};
    std::uint8_t vendor = 0;
    std::array<std::uint8_t, 2> serialBufferSizes{};
    std::uint8_t slotCount = 0;
    std::uint32_t headerSize = 0;
    std::uint32_t previewSize = 0;
    std::uint32_t pictureSize = 0;
    std::uint32_t sectorSize = 0;
    // Of the edition back's storage too.
    std::uint32_t diskSectors = 0;
    FatSummary fat{};

    // --- The edition back ---
    std::array<std::uint16_t, 6> componentVersions{};
    std::array<std::uint32_t, 2> editionWords{};
    std::uint8_t editionByte = 0;
    std::uint32_t editionFileCount = 0;
    std::array<std::uint32_t, 2> editionDiskWords{};
    std::array<std::uint8_t, 12> editionFat{};
};

// How the sensor is moved between the shots of a series.
struct PiezoTable {
    std::array<std::uint16_t, 16> first{};
    std::array<std::uint16_t, 16> second{};
    std::array<double, 16> coefficients{};
    std::array<double, 2> stuff{};
    std::array<bool, 2> flags{};
};

// The four signature bytes as they stand, and year (low 16 bits), month and day.
struct ProductionRecord {
    std::uint32_t signature = 0;
    std::uint32_t date = 0;
};

using BackStatistics = std::array<std::uint32_t, 5>;

// What the header of a calibration file in an old back says.
struct BackFileRecord {
    static constexpr std::uint8_t kNoFile = 255;

    std::uint8_t version = kNoFile;
    std::uint16_t year = 0;
    // Month, day, hour, minute, second.
    std::array<std::uint8_t, 5> date{};
    // Of the gain map.
    bool marksDefects = false;
    bool packed = false;
    // Of the defect list.
    std::uint32_t recordCount = 0;
    std::uint32_t dataSize = 0;
    std::uint16_t checkSum = 0;
};

// The sensor's correction curves, stored after an old back's defect list. No values: the back has none.
struct BackCurves {
    std::array<char, 8> tag{};
    std::uint32_t dataSize = 0;
    std::array<std::uint16_t, 2> words{};
    std::vector<std::uint16_t> values;
};

// The ADC codes of a bank back that was never adjusted.
constexpr std::uint16_t kDefaultAdcOffset = 17;
constexpr std::uint16_t kDefaultAdcGain = 27;

// Describes the back's sensor unit.
struct BackInfo {
    bool valid = false;
    std::uint32_t serial = 0;
    std::uint32_t hardware = 0;
    std::uint32_t version = 0;

    // --- Old backs ---
    // Little-endian; old_info_block.h names its places.
    std::array<std::uint8_t, 128> block{};
    // By BackFile.
    std::array<BackFileRecord, 2> files;
    BackCurves curves;

    // --- Backs with mode pages ---
    std::uint16_t layoutVersion = 0;
    PiezoTable piezo;
    std::uint16_t modelFlags = 0;
    std::uint8_t orientation = 0;
    // Its first character is the most significant byte.
    std::uint32_t productionSignature = 0;
    std::uint32_t ccdSerial = 0;
    std::uint8_t ccdType = 0;
    std::uint16_t ccdWidth = 0;
    std::uint16_t ccdHeight = 0;
    std::uint16_t adcOffset = 0;
    std::uint16_t adcGain = 0;
    std::array<std::uint16_t, 3> referenceGray{};
    // The back's memory slots are large enough for a picture.
    bool holdsFullPicture = false;
};

// Apertures and shutter times are indices in third stops.
struct BodySettings {
    std::int32_t code = 0;
    std::uint16_t aperture = 0;
    std::uint16_t shutter = 0;
    std::uint16_t timing = 0;
    std::uint16_t highestAperture = 0;
    std::uint16_t lowestAperture = 0;
    // In the old backs' numbering, which runs the other way.
    std::uint16_t fastestShutter = 0;
    std::uint8_t battery = 0;
};

struct BackStatusReport {
    // Of BackStatusFlag.
    std::uint16_t flags = 0;
    // Percent, while the back is working.
    std::uint16_t progress = 0;
    // Images that wait in the back.
    std::uint16_t ready = 0;

    bool Has(std::uint16_t flag) const { return (flags & flag) != 0; }
};

// Events that the back reports once. They are kept until their consumer clears them.
struct BackEvents {
    bool rebooted = false;
    bool remoteExposure = false;
    bool previewReady = false;
    bool liveVideoReady = false;
    bool buttonWasDown = false;
    bool buttonIsDown = false;
    bool remoteSetupChanged = false;
    // Of the edition back.
    bool takeImage = false;
    bool editionEvent = false;
};

// The geometry of the edition back's last shot.
struct EditionImageInfo {
    std::uint16_t mode = 0;
    std::uint16_t pixelsPerLine = 0;
    std::uint16_t lines = 0;
    std::uint16_t previewWidth = 0;
    std::uint16_t previewHeight = 0;
    std::uint32_t byteCount = 0;
};

struct StoredImageId {
    std::uint32_t serial = 0;
    std::uint32_t image = 0;
};

struct ShotRequest {
    std::uint8_t previewScale = 0;
    std::int32_t index = 0;
    bool sixteenShots = false;
    bool firstArmFlag = false;
    bool secondArmFlag = false;
};

// One read of ReadImageData.
struct ImageChunk {
    bool first = false;
    bool last = false;
    bool async = false;
    // The shot of a series whose image is read.
    std::int32_t idIndex = 0;
};

// An exchange with a digital camera body.
struct BodyText {
    std::string command;
    std::size_t maxReplyLength = 16;
    std::uint32_t waitMilliseconds = 50;
};
