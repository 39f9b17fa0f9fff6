// Where the image of a raw capture file came from: a camera capture with its capture record, or a film scan.
// A plain value.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/colour/raw_records/raw_records.h"
#include "engine/foundation/time/date_time.h"

// kUnknown is never stored: a file has it until its record is read.
enum class RawSourceKind : std::int32_t { kFilmScan = 0, kCameraCapture = 1, kUnknown = 2 };

class CSourceInfo : public CStreamable {
public:
    // The shot mode of what is no camera capture.
    static constexpr std::int32_t kNoShotMode = 5;

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::uint8_t GetVersion() const override { return 3; }

    CDateTime GetDateTime() const { return m_DateTime; }
    void SetDateTime(const CDateTime& time) { m_DateTime = time; }
    RawSourceKind GetSourceKind() const { return m_nSourceKind; }
    // A camera capture gets an empty capture record unless it has one. Returns its buffer record; null for a
    // scan.
    CRawImageBufferInfo* SetSourceKind(RawSourceKind kind);
    bool GetApproved() const { return m_bApproved; }
    void SetApproved(bool approved) { m_bApproved = approved; }
    const std::string& GetSoftware() const { return m_sSoftware; }
    void SetSoftware(const std::string& software) { m_sSoftware = software; }
    const std::string& GetSerialNumber() const { return m_sSerialNumber; }
    void SetSerialNumber(const std::string& serialNumber) { m_sSerialNumber = serialNumber; }

    // --- Camera captures ---

    // Null when there is none.
    CRawCaptureInfo* GetCaptureInfo() { return m_pCaptureInfo ? &*m_pCaptureInfo : nullptr; }
    const CRawCaptureInfo* GetCaptureInfo() const { return m_pCaptureInfo ? &*m_pCaptureInfo : nullptr; }
    void SetCaptureInfo(const CRawCaptureInfo& info) { m_pCaptureInfo = info; }
    std::int32_t GetShotMode() const;

    // --- Film scans ---

    // The scanner's row in the table of models.
    std::int32_t GetDeviceModel() const { return m_nDeviceModel; }
    void SetDeviceModel(std::int32_t model) { m_nDeviceModel = model; }
    // The holder's frame, -1 for none.
    std::int32_t GetScanValueA() const { return m_nScanValueA; }
    void SetScanValueA(std::int32_t value) { m_nScanValueA = value; }
    // The resolution, 0 for none.
    std::int32_t GetScanValueB() const { return m_nScanValueB; }
    void SetScanValueB(std::int32_t value) { m_nScanValueB = value; }
    float GetNoiseLevel() const { return m_fNoiseLevel; }
    void SetNoiseLevel(float level) { m_fNoiseLevel = level; }

private:
    CDateTime m_DateTime;
    RawSourceKind m_nSourceKind = RawSourceKind::kCameraCapture;
    bool m_bApproved = false;
    std::optional<CRawCaptureInfo> m_pCaptureInfo;
    std::int32_t m_nDeviceModel = 0;
    std::int32_t m_nScanValueA = -1;
    std::int32_t m_nScanValueB = 0;
    float m_fNoiseLevel = 0;
    bool m_bFlag = false;
    std::string m_sSoftware;
    std::string m_sSerialNumber;
};
