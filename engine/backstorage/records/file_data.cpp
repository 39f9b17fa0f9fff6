/*
 * Decodes the head and the shot values of a back's image record, and finds where its preview
 * starts. The fields are read one after another, so the order of the reads is the stored layout,
 * and a read added or dropped shifts all that follow. Too few bytes show in the return value, by
 * which time fields may already be overwritten.
 */
#include "engine/backstorage/records/file_data.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::size_t kNameLength = 32;
constexpr std::size_t kSensorKindOffset = 101;
constexpr std::size_t kTimingsOffset = 230;

}  // namespace

bool CY58_FileData::Unpack(std::span<const std::uint8_t> bytes) {
    CPackedReader reader(bytes);
    version = reader.ReadUInt8();
    kind = BackImageKind{reader.ReadUInt8()};
    reader.Skip(4);
    imageNumber = reader.ReadUInt32();
    dataOffset = reader.ReadUInt32();
    shotIndex = reader.ReadUInt8();
    date.Read(reader);
    name.resize(kNameLength);
    for (char& letter : name)
        letter = static_cast<char>(reader.ReadUInt8());
    // Cuts the name at its first zero. Without one, find returns npos and the minimum keeps all 32
    // letters.
    name.resize(std::min(name.find('\0'), kNameLength));
    controllerSerial = reader.ReadInt32();
    serial = reader.ReadInt32();
    return bytes.size() >= kHeadSize;
}

CDateTime CY58_FileData::GetDateTime() const {
    return {date.year, date.month, date.day, date.hour, date.minute, date.second};
}

void BackShotValues::SetAngle(float degrees) {
    // 350 becomes -10 and 315 becomes -45. A value that is not finite counts as upright.
    angle = std::isfinite(degrees) ? degrees - 360 * std::floor((degrees + 45) / 360) : 0;
}

std::int16_t BackShotValues::GetQuarterTurn() const {
    // Relies on the range that SetAngle keeps: -10 gives 0, and 314 gives 270.
    return angle < 45 ? 0 : angle < 135 ? 90 : angle < 225 ? 180 : 270;
}

bool BackShotValues::UnpackShotValues(std::span<const std::uint8_t> bytes, std::uint8_t version) {
    *this = {};
    CPackedReader reader(bytes, kSensorKindOffset);
    sensorKind = reader.ReadUInt8();
    for (float& temperature : temperatures)
        temperature = reader.ReadUInt16() / 256.0f;
    apertureValue = reader.ReadUInt8();
    shutterValue = reader.ReadUInt8();
    exposureTime = reader.ReadUInt16();
    integrationTime = reader.ReadUInt16();
    SetAngle(reader.ReadUInt16() / 64.0f);
    imageCorrection = reader.ReadUInt8();
    reader.Skip(1);
    const std::uint32_t error = reader.ReadUInt32();
    // The value is read in either case, to keep the reader in step, but version 0 does not use it.
    errorCode = version == 0 ? 0 : error;
    width = reader.ReadUInt16();
    height = reader.ReadUInt16();
    for (std::int32_t* edge : {&crop.m_left, &crop.m_top, &crop.m_right, &crop.m_bottom})
        *edge = reader.ReadInt16();
    for (PiezoPosition& position : piezoPositions)
        reader.ReadArray(position);
    previewType = reader.ReadUInt8();
    previewScale = reader.ReadUInt8();
    previewWidth = reader.ReadInt16();
    previewHeight = reader.ReadInt16();
    // Version 0 ends here, so its timings keep the defaults of the struct.
    if (version == 0) return reader.IsOK();

    reader.Seek(kTimingsOffset);
    for (std::int32_t* timing : {&flushTime, &flushRate, &readRate, &preFlushRate})
        *timing = reader.ReadInt32();
    // The rate before the exposure is never taken as lower than the read rate.
    preFlushRate = std::max(preFlushRate, readRate);
    return reader.IsOK();
}

std::optional<std::size_t> FindPreviewOffset(std::span<const std::uint8_t> header, std::uint8_t version) {
    constexpr std::int32_t longestBlock = 4096;
    // Two blocks follow the fixed part, each led by a 16-bit length. A negative or overlong length
    // is refused before it is used to skip.
    CPackedReader reader(header, version == 0 ? 230 : 306);
    for (int block = 0; block < 2; ++block) {
        const std::int32_t length = reader.ReadInt16();
        if (!reader.IsOK() || length < 0 || length > longestBlock || !reader.Holds(length))
            return std::nullopt;
        reader.Skip(length);
    }
    // Rounds up to a multiple of four: 325 becomes 328, and 328 stays.
    return (reader.Tell() + 3) / 4 * 4;
}
