#include "engine/camera/capture_records.h"

#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

void TakeBackIdentification(CRawCaptureInfo& info, const CCameraBackProtocol& back) {
    constexpr std::int32_t oldFpgaVersion = 1;
    constexpr std::int32_t bankFpgaVersion = 4;
    const bool isOld = back.GetBackType() == BackType::kOld;
    info.m_nInfoB = static_cast<std::int16_t>(back.GetControllerFirmware());
    info.m_nCaptureKind = static_cast<std::int16_t>(back.GetControllerType());
    info.m_nInfoD =
        static_cast<std::int16_t>(back.GetIdentValue(false, isOld ? oldFpgaVersion : bankFpgaVersion));
    info.m_nInfoF = static_cast<std::int16_t>(back.GetFirmwareVersion());
    info.m_nInfoG = static_cast<std::int32_t>(back.GetMemoryMegabytes());
}

}  // namespace

void FillFromBackState(CRawCaptureInfo& info, CCameraBackProtocol& back, const CaptureCodes& codes,
                       const CRawProcessor* processor) {
    info.m_nFormatVersion = CRawCaptureInfo::kFormatVersion;
    info.m_nBodyCode = codes.body;
    info.m_nShutterCode = codes.shutter;
    info.m_nApertureCode = codes.aperture;
    info.m_nShutterCode2 = codes.secondShutter;
    info.m_nFlags = codes.flags;

    if (back.GetTemperature(info.m_nSensorTemperature) != BackResult::kOK) info.m_nSensorTemperature = 0;
    TakeBackIdentification(info, back);
    info.m_nInfoC = static_cast<std::int32_t>(back.GetControllerSerial());
    info.m_nBackSerial = static_cast<std::int32_t>(back.GetSerialNumber());
    info.m_nBackClass = back.GetVariantCode();
    info.m_nModelCode = back.GetBackModel();
    info.m_nBackRevision = static_cast<std::int16_t>(back.GetHardwareRevision());
    info.m_nColorTemperature = 0;

    constexpr double baseExposureIndex = 50;
    info.m_nCaptureValue = processor ? processor->GetImageId() : 0;
    info.m_fRotation = processor ? processor->GetRotation() : 0;
    info.m_nExposureIndex = static_cast<std::int16_t>(
        processor ? ExposureIndexOfGain(processor->GetGains()[kGreenChannel]) : baseExposureIndex);
    if (processor) FillFromProcessor(info.m_BufferInfo, *processor);
}
