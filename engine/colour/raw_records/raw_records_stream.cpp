// The binary forms of the capture records.
//
// A record is written in the format version that it has, so one that was read from an old file keeps its
// meaning: the version decides whether it is trusted, and even the byte order of the raw samples.

#include <algorithm>
#include <span>

#include "engine/colour/raw_records/raw_records.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

namespace {

void ReadFloats(CStream& stream, std::span<float> values) {
    for (float& value : values)
        value = stream.ReadFloat();
}

void WriteFloats(CStream& stream, std::span<const float> values) {
    for (const float value : values)
        stream.WriteFloat(value);
}

void SkipLegacyPadding(CStream& stream, RecordForm form, std::int32_t byteCount) {
    if (form == RecordForm::kLegacy) stream.Seek(stream.Tell() + byteCount);
}

void ReadEmbedded(auto& record, CStream& stream, RecordForm form) {
    if (form == RecordForm::kLegacy) {
        record.ReadFields(stream, form);
    } else {
        record.ReadSized(stream);
    }
}

// Early captures of sensor kind 3 were stored with a matrix that is known by its second row.
bool IsRetiredMatrix(const std::array<float, 9>& matrix) {
    return matrix[3] >= -0.2011 && matrix[3] <= -0.2009 && matrix[4] >= 0.7712 && matrix[4] <= 0.7714 &&
           matrix[5] >= 0.4296 && matrix[5] <= 0.4298;
}

// What versions before 8 didn't store follows from the back's class and the sensor's width.
void FillInOlderVersion(CRawCaptureInfo& info) {
    const bool isLargeSensor = info.m_BufferInfo.m_nWidth > 4000;
    if (info.m_nFormatVersion < 5) {
        info.m_nCaptureValue = 0;
        info.m_nBackClass = isLargeSensor ? 3 : 2;
    }
    if (info.m_nFormatVersion < 6) info.m_fRotation = 0;
    info.m_nBackRevision = 0;
    info.m_nColorTemperature = 5700;
    if (info.m_nBackClass == 4) {
        info.m_nModelCode = 8;
        info.m_nExposureIndex = 50;
    } else {
        info.m_nModelCode = isLargeSensor ? 6 : 4;
        info.m_nExposureIndex =
            static_cast<std::int16_t>(ExposureIndexOfGain(info.m_BufferInfo.m_fGain[1]) + 0.4);
    }
}

}  // namespace

// --- The colour record ---

void CRawColorCorrectionInfo::Read(CStream& stream) {
    CStreamable::Read(stream);
    ReadFields(stream, RecordForm::kCurrent);
}

void CRawColorCorrectionInfo::ReadFields(CStream& stream, RecordForm form) {
    m_nFormatVersion = stream.ReadInt32();
    ReadFloats(stream, m_fGain);
    ReadFloats(stream, m_fMatrix);
    if (IsRetiredMatrix(m_fMatrix)) m_fMatrix = GetCameraPreferences().m_aafColorMatrix[3];
    m_fToneLow = stream.ReadFloat();
    m_fToneHigh = stream.ReadFloat();
    const bool hasLimits = m_nFormatVersion >= 5;
    m_fTonePower = hasLimits ? stream.ReadFloat() : 1;
    m_dDesatLow = hasLimits ? stream.ReadDouble() : 0.01;
    m_dDesatHigh = hasLimits ? stream.ReadDouble() : 0.09;
    m_bReserved = 0;
    if (m_nFormatVersion < 6) return;
    m_bReserved = stream.ReadUInt8();
    SkipLegacyPadding(stream, form, 3);
    stream.ReadInt32Array(m_nReserved.data(), std::ssize(m_nReserved));
}

void CRawColorCorrectionInfo::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteInt32(std::min(m_nFormatVersion, kFormatVersion));
    WriteFloats(stream, m_fGain);
    WriteFloats(stream, m_fMatrix);
    stream.WriteFloat(m_fToneLow);
    stream.WriteFloat(m_fToneHigh);
    if (m_nFormatVersion < 5) return;
    stream.WriteFloat(m_fTonePower);
    stream.WriteDouble(m_dDesatLow);
    stream.WriteDouble(m_dDesatHigh);
    if (m_nFormatVersion < 6) return;
    stream.WriteUInt8(m_bReserved);
    stream.WriteInt32Array(m_nReserved.data(), std::ssize(m_nReserved));
}

// --- The buffer record ---

void CRawImageBufferInfo::Read(CStream& stream) {
    CStreamable::Read(stream);
    ReadFields(stream, RecordForm::kCurrent);
}

void CRawImageBufferInfo::ReadFields(CStream& stream, RecordForm form) {
    for (std::int32_t* field :
         {&m_nFormatVersion, &m_nWidth, &m_nHeight, &m_nLeft, &m_nRight, &m_nTop, &m_nBottom}) {
        *field = stream.ReadInt32();
    }
    m_nShotKind = stream.ReadInt16();
    m_nVariant = stream.ReadInt16();
    stream.ReadInt32Array(m_nVariantValue.data(), std::ssize(m_nVariantValue));
    stream.Read(m_ShotPositions.data(), std::ssize(m_ShotPositions));
    stream.Read(m_CorrectionState.data(), std::ssize(m_CorrectionState));
    m_nProcParamB = stream.ReadInt16();
    ReadFloats(stream, m_fGain);
    ReadFloats(stream, m_fLevel);
    m_nProcParamA = stream.ReadInt16();
    SkipLegacyPadding(stream, form, 2);
    ReadEmbedded(m_ColorInfo, stream, form);
}

void CRawImageBufferInfo::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteInt32(std::min(m_nFormatVersion, kFormatVersion));
    for (const std::int32_t field : {m_nWidth, m_nHeight, m_nLeft, m_nRight, m_nTop, m_nBottom}) {
        stream.WriteInt32(field);
    }
    stream.WriteInt16(m_nShotKind);
    stream.WriteInt16(m_nVariant);
    stream.WriteInt32Array(m_nVariantValue.data(), std::ssize(m_nVariantValue));
    stream.Write(m_ShotPositions.data(), std::ssize(m_ShotPositions));
    stream.Write(m_CorrectionState.data(), std::ssize(m_CorrectionState));
    stream.WriteInt16(m_nProcParamB);
    WriteFloats(stream, m_fGain);
    WriteFloats(stream, m_fLevel);
    stream.WriteInt16(m_nProcParamA);
    m_ColorInfo.WriteSized(stream);
    stream.WriteUInt8(m_bTrailerA);
    stream.WriteUInt8(m_bTrailerB);
    WriteFloats(stream, m_fTrailer);
}

// --- The capture record ---

void CRawCaptureInfo::Read(CStream& stream) {
    CStreamable::Read(stream);
    ReadFields(stream, RecordForm::kCurrent);
}

void CRawCaptureInfo::ReadFields(CStream& stream, RecordForm form) {
    m_nFormatVersion = stream.ReadInt32();
    for (std::uint8_t* code : {&m_nBodyCode, &m_nShutterCode, &m_nApertureCode, &m_nShutterCode2}) {
        *code = stream.ReadUInt8();
    }
    m_nFlags = stream.ReadInt16();
    m_nSensorTemperature = stream.ReadInt16();
    m_nInfoB = stream.ReadInt16();
    SkipLegacyPadding(stream, form, 2);
    m_nInfoC = stream.ReadInt32();
    m_nCaptureKind = stream.ReadInt16();
    m_nInfoD = stream.ReadInt16();
    m_nBackSerial = stream.ReadInt32();
    m_nInfoF = stream.ReadInt16();
    SkipLegacyPadding(stream, form, 2);
    m_nInfoG = stream.ReadInt32();
    if (m_nFormatVersion >= 5) {
        m_nCaptureValue = stream.ReadInt32();
        m_nBackClass = stream.ReadUInt8();
    }
    if (m_nFormatVersion == 6) m_fRotation = stream.ReadFloat();
    ReadEmbedded(m_BufferInfo, stream, form);
    if (m_nFormatVersion >= 7) m_fRotation = stream.ReadFloat();
    if (m_nFormatVersion < 8) return FillInOlderVersion(*this);
    m_nModelCode = stream.ReadUInt8();
    m_nBackRevision = stream.ReadInt16();
    m_nExposureIndex = stream.ReadInt16();
    m_nColorTemperature = stream.ReadInt32();
}

void CRawCaptureInfo::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteInt32(std::min(m_nFormatVersion, kFormatVersion));
    for (const std::uint8_t code : {m_nBodyCode, m_nShutterCode, m_nApertureCode, m_nShutterCode2}) {
        stream.WriteUInt8(code);
    }
    stream.WriteInt16(m_nFlags);
    stream.WriteInt16(m_nSensorTemperature);
    stream.WriteInt16(m_nInfoB);
    stream.WriteInt32(m_nInfoC);
    stream.WriteInt16(m_nCaptureKind);
    stream.WriteInt16(m_nInfoD);
    stream.WriteInt32(m_nBackSerial);
    stream.WriteInt16(m_nInfoF);
    stream.WriteInt32(m_nInfoG);
    if (m_nFormatVersion >= 5) {
        stream.WriteInt32(m_nCaptureValue);
        stream.WriteUInt8(static_cast<std::uint8_t>(m_nBackClass));
    }
    if (m_nFormatVersion == 6) stream.WriteFloat(m_fRotation);
    m_BufferInfo.WriteSized(stream);
    if (m_nFormatVersion >= 7) stream.WriteFloat(m_fRotation);
    if (m_nFormatVersion < 8) return;
    stream.WriteUInt8(static_cast<std::uint8_t>(m_nModelCode));
    stream.WriteInt16(m_nBackRevision);
    stream.WriteInt16(m_nExposureIndex);
    stream.WriteInt32(m_nColorTemperature);
}
