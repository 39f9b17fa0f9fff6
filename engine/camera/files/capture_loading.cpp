// Reading a stored capture back into the raw processor, and storing it again.
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/camera/files/stored_capture.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/processor_records.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Gives a preview of about 700 pixels.
PreviewRequest ChoosePreview(PreviewRequest request, const CRawProcessor& processor) {
    // Heights from 5440 take step 8, which makes 5440 rows into 680, and those from 2500 to 5439
    // take step 6. Lower ones keep the step of the request, except for the 6M sensor, which is
    // tested first and also gets its active area as region.
    const std::int32_t height = processor.GetHeight();
    if (height == CCameraBackProtocol::GetSensorHeight(kSensor6M)) {
        request.step = 4;
        request.region = processor.GetActiveRect();
    } else if (height >= 2500) {
        request.step = height >= 5440 ? 8 : 6;
    }
    return request;
}

// Gives nothing for a shot count that belongs to none of the three types. LoadCaptureFromRawFile
// uses this to refuse a record before it touches the sensor set-up.
std::optional<CaptureType> GetCaptureType(std::int32_t shotCount) {
    for (const CaptureType type :
         {CaptureType::kSingleShot, CaptureType::kFourShot, CaptureType::kSixteenShot}) {
        if (GetShotCount(type) == shotCount) return type;
    }
    return std::nullopt;
}

}  // namespace

// The lease is not read; asking for it makes callers hold one while the planes are in use.
CaptureResult CCamera::WriteCaptureToFile(const CPlanesLease&, CRawImageFile* destination,
                                          CProgress* progress) {
    if (!m_pRawProcessor) return CaptureResult::kImpossible;
    m_CaptureInfo.SetDestination(destination);
    if (m_pRawProcessor->GetShotCount() == 1) AllocateCaptureBuffers();
    // Must precede the save, which takes the step from this request when it has to make the
    // preview.
    m_pRawProcessor->SetPreviewSampling(ChoosePreview(m_CaptureRect, *m_pRawProcessor));
    CProgressRange range(progress, 0, 0, 1000);
    const CaptureResult result = SaveProcessedCapture(*this, destination, range, false);
    // Set whatever the result is, also after a failed or cancelled write.
    m_CaptureInfo.SetState(CaptureState::kImageReady);
    return result;
}

CaptureResult CCamera::LoadCaptureFromFile(const CPlanesLease&, CRawImageFile* file, bool reload) {
    // A capture that is under way uses the planes.
    const bool isCapturing = m_bBusy && m_CaptureInfo.GetState() == CaptureState::kWaitingForShot;
    // These refusals come before any change, so the capture held so far stays usable.
    if (!file || IsLiveVideoOn() || isCapturing) return CaptureResult::kFailed;
    WaitForPreparation();
    bool isLoaded = false;
    try {
        isLoaded = LoadCaptureFromRawFile(*file, reload);
    } catch (...) {
        // A file that cannot be read fails like a damaged one.
    }
    if (!isLoaded) {
        // The failed load may have overwritten part of the samples. Without an identity, the next
        // load has to read them again.
        m_heldCapture = 0;
        FreeSecondCaptureBuffer();
        m_CaptureInfo.SetState(CaptureState::kNoData);
        return CaptureResult::kFailed;
    }
    // The dereference needs a shot count that has a capture type, which is why records with
    // another one are refused while loading.
    m_CaptureInfo.Init(file, *GetCaptureType(m_pRawProcessor->GetShotCount()), m_nShutterIndex,
                       GetRawProcessor());
    m_CaptureInfo.SetState(CaptureState::kImageReady);
    return CaptureResult::kOK;
}

bool CCamera::LoadCaptureFromRawFile(CRawImageFile& file, bool reload) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
    const std::optional<StoredCapture> stored = ReadStoredCapture(file);
    if (!stored) return false;
    const CRawCaptureInfo& record = stored->record;
    const CRawImageBufferInfo& buffer = record.m_BufferInfo;
    if (!GetCaptureType(buffer.m_nShotKind)) return false;
    const ImageSize size{buffer.m_nWidth, buffer.m_nHeight};
    // The back class in the record is tried first, and the image size alone serves as the
    // fallback.
    if (!SetUpSensor(record.m_nBackClass, size, true) && !SetUpSensorOfSize(size)) return false;

    CRawProcessor& processor = *m_pRawProcessor;
    // A temperature of zero or less leaves the processor's own value in place.
    if (record.m_nColorTemperature > 0)
        processor.SetColorTemperature(static_cast<std::int16_t>(record.m_nColorTemperature));
    processor.SetupColorCorrection(m_nSensorVariant);
    CaptureCodes codes;
    if (!ApplyToCamera(record, processor, codes)) return false;
    processor.SetRotation(record.m_fRotation);
    processor.SetShotKind(RawShotKind::kImage);
    processor.SetImageId(record.m_nCaptureValue);
    m_nProcessingFlags = static_cast<std::uint16_t>(codes.flags);
    AllocateCaptureBuffers();

    // Only backs that number their images give a capture an identity.
    const std::uint64_t identity =
        record.m_nCaptureValue != 0 && buffer.m_nShotKind == 1 ? file.GetCaptureIdentity() : 0;
    // An identity of 0 or a date without a year never matches. Series of several shots always get
    // 0 and are therefore read anew each time.
    const CDateTime date = file.GetCaptureDate();
    const bool isHeld = identity != 0 && identity == m_heldCapture && date.GetYear() != 0 &&
                        date.IsEqual(m_dateOfHeldCapture);
    // Skips only the samples. The record has been applied by now, so changed gains or rotation
    // take effect even for a held capture.
    if (isHeld && !reload && !IsSwitchOn(&CCameraPreferences::m_bAlwaysReload)) return true;
    if (!ReadStoredSamples(file, stored->sampleCount)) return false;
    // Remembered only after a complete read, so that an identity always stands for samples that
    // are really in memory.
    m_heldCapture = identity;
    m_dateOfHeldCapture = date;
    return true;
}

bool CCamera::ReadStoredSamples(CRawImageFile& file, std::size_t sampleCount) {
    CRawProcessor& processor = *m_pRawProcessor;
    const std::int32_t shots = processor.GetShotCount();
    const std::int32_t width = processor.OutputWidth(true);
    const std::int32_t height = processor.OutputHeight(true);
    const std::span<std::uint16_t> target = shots == 1 ? processor.GetRawPlane() : GetCaptureBuffer();
    // The size is compared first because first() must not go beyond the target. A file that ends
    // early fails as well.
    if (sampleCount > target.size() || file.ReadRawData(target.first(sampleCount)) != sampleCount)
        return false;
    if (shots > 1) {
        // Previews and the neutral picker work on the raw plane.
        CMultiShotImage series(MultiShotKindOf(shots), false);
        // The series has three samples per pixel, hence a row pitch of three times the width.
        series.SetTarget(target, 3 * width, width, height);
        series.SetShotOffsets(processor.GetShotOffsets(MultiShotKindOf(shots)));
        // Takes the last shot, which is index 3 of four.
        series.ExtractShot(processor, shots - 1);
    }
    CBitMap32Buffer& mask = *processor.GetClipMap();
    mask.SetSize(width, true, height);
    // Compared again after reading, because the file's mask may bring its own size. A missing or
    // unsuitable mask doesn't fail the load; the buffer just goes back to the picture's size.
    const bool fits = file.ReadBurnoutBuffer(mask) && mask.GetWidth() == width && mask.GetHeight() == height;
    if (!fits) mask.SetSize(width, true, height);
    return true;
}

// Returns the index of the deleted image, kNotFound when the deletion fails, and 0 when the back
// has no directory.
std::int32_t CCamera::DeleteStoredImage(const StoredImageId& id, std::string_view name, bool markOnly) {
    CY58_ImageDirectory* const directory = m_pProtocol->GetImageDirectory();
    if (!directory) return 0;
    const std::int32_t index = directory->FindImage(id, name);
    return directory->DeleteImage(index, markOnly) ? index : CY58_ImageDirectory::kNotFound;
}
