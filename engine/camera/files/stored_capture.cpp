#include "engine/camera/files/stored_capture.h"

#include "engine/rawfiles/capture_file/raw_image_file.h"

std::optional<StoredCapture> ReadStoredCapture(CRawImageFile& file) {
    const std::optional<CSourceInfo> info = file.ReadSourceInfo();
    if (!info || !info->GetCaptureInfo()) return std::nullopt;
    StoredCapture stored{.record = *info->GetCaptureInfo()};
    const CRawImageBufferInfo& buffer = stored.record.m_BufferInfo;
    std::int32_t bytes = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool isRGB = false;
    if (stored.record.m_nFormatVersion < CRawCaptureInfo::kOldestUsableVersion ||
        !buffer.GetDataSize(bytes, isRGB, width, height)) {
        return std::nullopt;
    }
    stored.sampleCount = bytes / 2;
    return stored.sampleCount <= file.GetRawSampleCount() ? std::optional(stored) : std::nullopt;
}
