/*
 * Builds and reads the header of a black reference file. Both directions share one table of byte
 * positions and one list of ramp fields, so a change to either changes the file format for both.
 * The key of mode, serial number and version is written into the header and compared on reading,
 * which decides whether a file may be reused.
 */
#include "engine/camera/calibration/black_file.h"

#include <algorithm>
#include <bit>

#include "engine/camera/protocol/byte_order.h"

namespace {

// The header is written as little-endian, but the dark plane goes out as it lies in memory. Only
// on such a host do the two agree.
static_assert(std::endian::native == std::endian::little);

enum Place : std::size_t {
    kKind = 8,
    kYear = 12,
    kDate = 14,
    kGeometry = 20,
    kSerial = 44,
    kVersion = 48,
    kFrameCount = 52,
    kReadNoise = 56,
    kIsValid = 58,
    kExposureTime = 60,
    kDarkMean = 62,
    kDarkNoise = 64,
    kRampCount = 92,
    kRamps = 94,
};
constexpr std::size_t kMaxRamps = 8;
// The order is part of the file format. Field 2 of ramp 1 lies at 94 + 2 * (1 * 5 + 2) = 108, and
// eight ramps end before byte 174, well inside the header.
constexpr std::array kRampFields{&ColumnRamp::column, &ColumnRamp::firstRow, &ColumnRamp::endRow,
                                 &ColumnRamp::startValue, &ColumnRamp::endValue};

bool IsLongFrame(const BlackFileKey& key) {
    return key.mode == DarkCorrection::kScaledBlackShot;
}

std::uint32_t GetFileKind(const BlackFileKey& key) {
    return IsLongFrame(key) ? 12 : 3;
}

std::size_t GetRampPlace(std::size_t ramp, std::size_t field) {
    return kRamps + 2 * (ramp * kRampFields.size() + field);
}

}  // namespace

BlackHeaderBytes MakeBlackHeader(const BlackFileKey& key, const CDateTime& time, const RawFrame& frame,
                                 const BlackShotRecord& record) {
    // Bytes that no field covers stay 0. The ramp count relies on this: it is written as one byte
    // but read as two.
    BlackHeaderBytes header{'B', 'L', 'A', 'C', 'K'};
    WriteLittleEndian(header, kKind, 4, GetFileKind(key));
    WriteLittleEndian(header, kYear, 2, time.GetYear());
    std::ranges::copy(
        std::array{time.GetMonth(), time.GetDay(), time.GetHour(), time.GetMinute(), time.GetSecond()},
        &header[kDate]);
    const std::array geometry{frame.width,      frame.height,       frame.topMargin,
                              frame.leftMargin, frame.bottomMargin, frame.rightMargin};
    for (std::size_t i = 0; i < geometry.size(); ++i)
        WriteLittleEndian(header, kGeometry + 4 * i, 4, geometry[i]);
    WriteLittleEndian(header, kSerial, 4, key.serial);
    WriteLittleEndian(header, kVersion, 4, key.version);
    WriteLittleEndian(header, kFrameCount, 4, IsLongFrame(key) ? 1 : 8);
    WriteLittleEndian(header, kReadNoise, 2, record.readNoise);
    WriteLittleEndian(header, kIsValid, 2, 1);
    // These times and the frame count above repeat what TakeLongBlackShot and TakeDarkPairs use
    // for their exposed frames and their series of eight.
    WriteLittleEndian(header, kExposureTime, 2, IsLongFrame(key) ? 15000 : 1000);
    WriteLittleEndian(header, kDarkMean, 2, record.darkMean);
    WriteLittleEndian(header, kDarkNoise, 2, record.darkNoise);

    const std::size_t rampCount = IsLongFrame(key) ? std::min(record.ramps.size(), kMaxRamps) : 0;
    header[kRampCount] = static_cast<std::uint8_t>(rampCount);
    for (std::size_t ramp = 0; ramp < rampCount; ++ramp) {
        for (std::size_t field = 0; field < kRampFields.size(); ++field) {
            WriteLittleEndian(header, GetRampPlace(ramp, field), 2, record.ramps[ramp].*kRampFields[field]);
        }
    }
    return header;
}

bool ParseBlackHeader(const BlackHeaderBytes& header, const BlackFileKey& key, BlackShotRecord& record) {
    // A header of zeros is refused too, since its kind is neither 3 nor 12. The record is
    // untouched after a refusal.
    if (ReadLittleEndian(header, kKind, 4) != GetFileKind(key) ||
        ReadLittleEndian(header, kSerial, 4) != key.serial ||
        ReadLittleEndian(header, kVersion, 4) != key.version) {
        return false;
    }
    const auto readWord = [&](std::size_t place) {
        return static_cast<std::uint16_t>(ReadLittleEndian(header, place, 2));
    };
    record.readNoise = readWord(kReadNoise);
    // The mean can be negative: -3 is stored as 65533, and the cast brings it back.
    record.darkMean = static_cast<std::int16_t>(readWord(kDarkMean));
    record.darkNoise = readWord(kDarkNoise);
    // The limit keeps a damaged count from reading past the ramp area.
    record.ramps.resize(std::min<std::size_t>(readWord(kRampCount), kMaxRamps));
    for (std::size_t ramp = 0; ramp < record.ramps.size(); ++ramp) {
        for (std::size_t field = 0; field < kRampFields.size(); ++field) {
            record.ramps[ramp].*kRampFields[field] = readWord(GetRampPlace(ramp, field));
        }
    }
    return true;
}
