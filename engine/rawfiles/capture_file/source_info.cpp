/*
 * Stores and restores a source record as one fixed order of fields. Write puts out the newest form
 * in full, while Read follows the same order and stops early for older versions. The capture
 * record is in the stream only for a camera capture, so the source kind comes before it.
 */
#include "engine/rawfiles/capture_file/source_info.h"

#include "engine/foundation/streams/stream.h"

void CSourceInfo::Write(CStream& stream) const {
    CStreamable::Write(stream);
    stream.WriteBool(m_bApproved);
    stream.WriteInt16(static_cast<std::int16_t>(m_nSourceKind));
    stream.WriteInt16(static_cast<std::int16_t>(m_nDeviceModel));
    stream.WriteFloat(m_fNoiseLevel);
    m_DateTime.WriteSized(stream);
    // Read expects a capture record for every camera capture, so an empty one is written when none
    // is set.
    if (m_nSourceKind == RawSourceKind::kCameraCapture)
        m_pCaptureInfo.value_or(CRawCaptureInfo()).WriteSized(stream);
    stream.WriteInt16(static_cast<std::int16_t>(m_nScanValueB));
    stream.WriteInt16(static_cast<std::int16_t>(m_nScanValueA));
    stream.WriteBool(m_bFlag);
    stream.WriteString(m_sSoftware);
    stream.WriteString(m_sSerialNumber);
}

void CSourceInfo::Read(CStream& stream) {
    CStreamable::Read(stream);
    m_bApproved = stream.ReadBool();
    // This also creates the capture record that is dereferenced below.
    SetSourceKind(static_cast<RawSourceKind>(stream.ReadInt16()));
    m_nDeviceModel = stream.ReadInt16();
    m_fNoiseLevel = stream.ReadFloat();
    m_DateTime.ReadSized(stream);
    if (m_nSourceKind == RawSourceKind::kCameraCapture) m_pCaptureInfo->ReadSized(stream);
    // Older records end here, and the later fields keep the values they had.
    if (m_readVersion < 2) return;
    m_nScanValueB = stream.ReadInt16();
    m_nScanValueA = stream.ReadInt16();
    if (m_readVersion < 3) return;
    m_bFlag = stream.ReadBool();
    m_sSoftware = stream.ReadString();
    m_sSerialNumber = stream.ReadString();
}

CRawImageBufferInfo* CSourceInfo::SetSourceKind(RawSourceKind kind) {
    m_nSourceKind = kind;
    if (kind != RawSourceKind::kCameraCapture) return nullptr;
    if (!m_pCaptureInfo) m_pCaptureInfo.emplace();
    return &m_pCaptureInfo->m_BufferInfo;
}

std::int32_t CSourceInfo::GetShotMode() const {
    // A new object is a camera capture without a record, so both are tested.
    const bool isCapture = m_nSourceKind == RawSourceKind::kCameraCapture && m_pCaptureInfo;
    return isCapture ? m_pCaptureInfo->m_nCaptureKind : kNoShotMode;
}
