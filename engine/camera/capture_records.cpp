/*
 * Builds the capture record by two routes. FillFromBackState questions a connected back and takes
 * the picture's values from a raw processor, while FillFromCamera translates the header of an
 * image that the back had stored. Both use TakeBackIdentification for what the back reports about
 * itself, and each has its own way to the nested buffer record. The second route clears the record
 * first, the first one writes over what the caller passes in.
 */
#include "engine/camera/capture_records.h"

#include "engine/backstorage/records/image_data.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Old backs keep their FPGA version under another index than the rest, so the type is asked first.
// An edition back counts as not old here and is read at index 4.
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

void FillFromCapture(CRawImageBufferInfo& buffer, const CY58_ImageData& image,
                     const CRawColorCorrection* correction) {
    // Clears a reused record, so that fields which are not set below don't keep values of an
    // earlier capture.
    buffer = {};
    buffer.m_nFormatVersion = buffer.kFormatVersion;
    buffer.m_nWidth = image.width;
    buffer.m_nHeight = image.height;
    buffer.m_nLeft = image.crop.m_left;
    // The crop counts its right and bottom margins from the far edges, the record wants
    // coordinates from the origin. A width of 4000 with a right margin of 20 gives 3980.
    buffer.m_nRight = image.width - image.crop.m_right;
    buffer.m_nTop = image.crop.m_top;
    buffer.m_nBottom = image.height - image.crop.m_bottom;
    buffer.m_nShotKind = image.kind == BackImageKind::kFourShots      ? buffer.kFourShots
                         : image.kind == BackImageKind::kSixteenShots ? buffer.kSixteenShots
                                                                      : buffer.kOneShot;
    // All 16 positions are copied whatever the shot kind, so m_nShotKind has to tell how the
    // picture was taken.
    std::array<CRawImageBufferInfo::ShotPosition, 16> positions;
    for (std::size_t i = 0; i < positions.size(); ++i)
        positions[i] = {image.piezoPositions[i][0], image.piezoPositions[i][1]};
    buffer.SetShotPositions(positions);
    buffer.m_fGain = {1, 1, 1};
    // The header's gains go into the level, and the gain itself stays neutral at 1 for each
    // channel.
    buffer.m_fLevel = image.gains;
    buffer.m_nProcParamA = 1100;
    buffer.m_ColorInfo.InitFromCapture(image.matrix, correction);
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

    // A failed read is stored as 0, so a reader can't tell it from a measured zero.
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
    // Without a processor there is no gain to derive the index from, and 50 is stored. The cast
    // drops any fraction.
    info.m_nExposureIndex = static_cast<std::int16_t>(
        processor ? ExposureIndexOfGain(processor->GetGains()[kGreenChannel]) : baseExposureIndex);
    if (processor) FillFromProcessor(info.m_BufferInfo, *processor);
}

void FillFromCamera(CRawCaptureInfo& info, const CY58_ImageData& image, const CCameraBackProtocol* back,
                    const CRawColorCorrection* correction) {
    info = {};
    info.m_nFormatVersion = info.kFormatVersion;
    info.m_nBodyCode = image.bodyCode;
    // The header has a single shutter value, so both shutter codes get the same index.
    info.m_nShutterCode = info.m_nShutterCode2 =
        static_cast<std::uint8_t>(ShutterValueToIndex(image.shutterValue));
    info.m_nApertureCode = static_cast<std::uint8_t>(ApertureValueToIndex(image.apertureValue));
    info.m_nFlags = info.kDefaultFlags;
    info.m_nSensorTemperature = static_cast<std::int16_t>(image.temperatures[0]);
    info.m_nInfoC = image.controllerSerial;
    info.m_nBackSerial = image.serial;
    info.m_nCaptureValue = static_cast<std::int32_t>(image.imageNumber);
    info.m_nBackClass = image.sensorKind;
    info.m_fRotation = image.GetQuarterTurn();
    info.m_nExposureIndex = image.iso;
    info.m_nColorTemperature = image.whiteBalance;
    info.m_nModelCode = image.model;
    info.m_nBackRevision = image.revision;
    // Without a connected back the five fields that this fills keep the values of the cleared
    // record.
    if (back) TakeBackIdentification(info, *back);
    // The headers of this model don't tell it from the one before.
    constexpr std::uint16_t secondModelFlag = 0x04;
    // The flag belongs to the connected back, so it counts only if the serial number shows that
    // this same back took the image. The model code then moves from kFirstModel to the next one.
    // This must follow the assignment of m_nModelCode above.
    if (back && image.model == image.kFirstModel && back->GetModelFlags() & secondModelFlag &&
        back->GetSerialNumber() == static_cast<std::uint32_t>(image.serial)) {
        ++info.m_nModelCode;
    }
    FillFromCapture(info.m_BufferInfo, image, correction);
}
