// The parts that the records of a back's images share. They are stored in the byte order of packed_block.h.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/time/date_time.h"
#include "engine/rawprocessing/records/packed_block.h"

enum class BackImageKind : std::uint8_t {
    kNone = 0,
    kSingleShot = 1,
    // Listed, but never exported.
    kListedOnly = 2,
    kFourShots = 3,
    kSixteenShots = 4,
    // Files of the edition back without a plain raw image.
    kOtherFile = 9,
    kOtherFileVariant = 10,
};

// The head of every item in a back's storage.
struct CY58_FileData {
    static constexpr std::size_t kHeadSize = 66;

    virtual ~CY58_FileData() = default;
    // False when the bytes are too few.
    bool Unpack(std::span<const std::uint8_t> bytes);
    CDateTime GetDateTime() const;

    std::uint8_t version = 0;
    BackImageKind kind = BackImageKind::kNone;
    std::uint32_t imageNumber = 0;
    // Of the samples in a file of the edition back.
    std::uint32_t dataOffset = 0;
    // Within a series, from 0.
    std::uint8_t shotIndex = 0;
    BackDate date;
    std::string name;
    std::int32_t controllerSerial = 0;
    std::int32_t serial = 0;
};

// How an image was taken and read out.
struct BackShotValues {
    // Bits of imageCorrection; most tell what the back has done already.
    enum Correction : std::uint8_t {
        kGainsApplied = 0x02,
        kBigEndian = 0x04,
        kChargeReturned = 0x08,
        kDefectsRepaired = 0x10,
        kDarkSubtracted = 0x20,
        // Set by the host only: size and crop are those of the corrected image, not of the readout.
        kGeometryConverted = 0x80,
    };
    using PiezoPosition = std::array<std::uint16_t, 2>;

    // Brings the angle into [-45, 315).
    void SetAngle(float degrees);
    // 0, 90, 180 or 270: the one rounding for sizes, previews and thumbnails.
    std::int16_t GetQuarterTurn() const;
    bool IsSideways() const { return GetQuarterTurn() % 180 != 0; }
    std::size_t GetSampleCount() const { return std::size_t{width} * height; }

    std::uint8_t sensorKind = 2;
    // In degrees Celsius.
    std::array<float, 2> temperatures{25, 25};
    // The codes of exposure_codes.h.
    std::uint8_t apertureValue = 80;
    std::uint8_t shutterValue = 70;
    // In milliseconds.
    std::uint16_t exposureTime = 100;
    std::uint16_t integrationTime = 100;
    float angle = 0;
    std::uint8_t imageCorrection = 0;
    std::uint32_t errorCode = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    CXRect crop;
    std::array<PiezoPosition, 16> piezoPositions{};

    // 0 for none.
    std::uint8_t previewType = 0;
    std::uint8_t previewScale = 0;
    std::int16_t previewWidth = 0;
    std::int16_t previewHeight = 0;

    // The time in milliseconds, the rates in rows a second.
    std::int32_t flushTime = 137;
    std::int32_t flushRate = 30182;
    std::int32_t readRate = 2297;
    std::int32_t preFlushRate = 2297;

protected:
    // Reads the fields above from a whole header. False when the bytes are too few.
    bool UnpackShotValues(std::span<const std::uint8_t> bytes, std::uint8_t version);
};

// Where the preview's pixels begin, after the header's two blocks of variable length. Null when these are
// impossible.
std::optional<std::size_t> FindPreviewOffset(std::span<const std::uint8_t> header, std::uint8_t version);
