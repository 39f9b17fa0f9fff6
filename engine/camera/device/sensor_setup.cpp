// The raw processor for a sensor, and the memory that it works in.
#include <cmath>
#include <new>

#include "engine/backstorage/records/image_data.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// These kinds share one set-up, and can switch between shifted and unshifted margins without a new
// one.
bool IsSmallSensor(std::int32_t variant) {
    return variant == kSensorFirst || variant == kSensor6M;
}

// 5 lies inside the range but is no kind that can be set up. SetUpSensor refuses it before it
// touches the processor.
bool IsKnownSensor(std::int32_t variant) {
    return variant >= kSensorFirst && variant <= kSensorEdition && variant != 5;
}

// The margin choice reaches the small kinds alone; for the others it has no effect.
void SetUpProcessor(CRawProcessor& processor, std::int32_t variant, bool shiftedMargins) {
    if (IsSmallSensor(variant)) return processor.SetupSensorKind12(shiftedMargins);
    if (variant == kSensorOld16M) return processor.SetupSensorKind3();
    variant == kSensorEdition ? processor.SetupSensorKind7(variant) : processor.SetupSensorKind46(variant);
}

ImageSize GetSensorSize(std::int32_t variant) {
    return {CCameraBackProtocol::GetSensorWidth(variant), CCameraBackProtocol::GetSensorHeight(variant)};
}

}  // namespace

// Gives an empty block instead of throwing when memory is short. The samples are not initialised.
CCamera::Block CCamera::AllocateBlock(std::size_t samples) {
    return Block(new (std::nothrow) std::uint16_t[samples]);
}

bool CCamera::Allocate(Buffer& buffer, std::size_t samples) {
    if (!buffer.block || buffer.size < samples) {
        // The old block goes first, so that the two don't need memory at the same time. Its
        // samples are lost.
        buffer = {};
        // A failed allocation leaves the wanted size beside an empty block, which is why the test
        // above looks at the block too: the next call then tries again.
        buffer = {AllocateBlock(samples), samples};
    }
    return buffer.block != nullptr;
}

bool CCamera::SetSensorVariant(const CPlanesLease&, std::int32_t variant, bool shiftedMargins) {
    return SetUpSensor(variant, GetSensorSize(variant), shiftedMargins);
}

// Finds the kind by its size alone. A size that fits neither of the two leaves the present set-up
// untouched.
bool CCamera::SetUpSensorOfSize(ImageSize size) {
    for (const std::int32_t variant : {kSensor6M, kSensorOld16M}) {
        if (GetSensorSize(variant) == size) return SetUpSensor(variant, size, true);
    }
    return false;
}

void CCamera::FollowBackSensor() {
    const std::int32_t variant = m_pProtocol->GetVariantCode();
    SetUpSensor(variant, GetSensorSize(variant), true);
}

// Some bank backs deliver only the middle of the sensor. A stored capture brings the frame of its own back.
void CCamera::FollowBackFrame() {
    if (GetBackType() != BackType::kBank) return;
    const bool isShort = m_pProtocol->IsInternalModel() && GetDarkCorrection() != kThreeDarkFrames;
    RawFrame frame = m_pRawProcessor->GetFrame();
    frame.bottomMargin = 4 + (isShort ? 2 * CY58_ImageData::kShortSensorMargin : 0);
    if (frame != m_pRawProcessor->GetFrame()) m_pRawProcessor->SetFrame(frame);
}

// As after a stored capture of another back was loaded.
bool CCamera::HoldsOtherSensor() const {
    const std::int32_t variant = m_pProtocol->GetVariantCode();
    return m_pRawProcessor &&
           (m_nSensorVariant != variant ||
            GetSensorSize(variant) != ImageSize{m_pRawProcessor->GetWidth(), m_pRawProcessor->GetHeight()});
}

// An unknown kind or a refused size leaves the former processor in use. When memory runs out there
// is none afterwards, since SetRawSize has dropped it by then.
bool CCamera::SetUpSensor(std::int32_t variant, ImageSize size, bool shiftedMargins) {
    bool recreated = false;
    if (!IsKnownSensor(variant) || !SetRawSize(size.width, size.height, recreated)) return false;
    if (!recreated && variant == m_nSensorVariant) {
        if (IsSmallSensor(variant)) m_pRawProcessor->SetMarginsOfSensorKind12(shiftedMargins);
        return true;
    }
    // If just the kind changes, the processor was kept and DropRawProcessor has not waited. A
    // preparation still under way would see its kind change.
    WaitForPreparation();
    SetUpProcessor(*m_pRawProcessor, variant, shiftedMargins);
    m_workBuffer.resize(CRawProcessor::ScratchSize(size.width));
    m_nSensorVariant = variant;
    if (HasLiveVideo()) InitLiveVideoGeometry();
    return true;
}

bool CCamera::SetRawSize(std::int32_t width, std::int32_t height, bool& recreated) {
    recreated = false;
    if (width <= 0 || height <= 0) return false;
    // The first size sets the limit, and it counts pixels, not sides: after 4000 x 4000, a size of
    // 5000 x 3000 passes with 15,000,000 of 16,000,000.
    if (GetMaxRawPixels() == 0) m_maxRawSize = {width, height};
    if (std::int64_t{width} * height > GetMaxRawPixels()) return false;
    if (m_pRawProcessor && m_pRawProcessor->GetWidth() == width && m_pRawProcessor->GetHeight() == height)
        return true;

    // Read before the old processor goes, and handed to the new one below.
    const std::int16_t temperature = GetColorTemperature();
    DropRawProcessor();
    recreated = true;
    for (Buffer& plane : m_apPlanes) {
        // The block size is in bytes and is rounded up to whole 16-bit samples: 7 bytes take (7 +
        // 1) / 2 = 4 samples.
        if (!Allocate(plane, (CRawProcessor::PlaneBlockSize(width, height) + 1) / 2)) return false;
    }
    auto& [raw, dark, gain] = m_apPlanes;
    // The processor gets plain pointers; the planes stay the camera's and have to outlive it.
    m_pRawProcessor =
        std::make_unique<CRawProcessor>(width, height, raw.block.get(), dark.block.get(), gain.block.get());
    m_pRawProcessor->SetColorTemperature(temperature);
    if (m_exposureScale) SetExposureScale(*m_exposureScale);
    AllocateCaptureBuffers();
    return true;
}

// The calibration goes with its planes, and has to be loaded again before the next capture.
void CCamera::DropRawProcessor() {
    // The order matters: whatever may still work with the processor ends first, then the processor
    // goes, and its planes last.
    WaitForPreparation();
    SwitchLiveVideoOff();
    // While the processor still exists, so that it is told that its output buffer has gone.
    FreeCaptureBuffers();
    m_CaptureInfo.SetRawProcessor(nullptr);
    m_pRawProcessor.reset();
    m_apPlanes = {};
    // With no kind noted, the next SetUpSensor does the whole set-up.
    m_nSensorVariant = kSensorNone;
    m_nLoadedCalibrationSerial = -1;
    m_heldCapture = 0;
    SetFlag(kCalibrationsPrepared, false);
    SetFlag(kBlackReferenceValid, false);
}

bool CCamera::CanHoldRawFile(CRawImageFile& file) const {
    std::int32_t width = 0;
    std::int32_t height = 0;
    if (const std::optional<CSourceInfo> info = file.ReadSourceInfo(); info && info->GetCaptureInfo()) {
        width = info->GetCaptureInfo()->m_BufferInfo.GetActiveWidth();
        height = info->GetCaptureInfo()->m_BufferInfo.GetActiveHeight();
    }
    // The limit is set by the first sensor.
    return GetMaxRawPixels() == 0 || std::int64_t{width} * height <= GetMaxRawPixels();
}

// Called again after FreeCaptureBuffers it brings back what is missing; buffers that are large
// enough stay.
void CCamera::AllocateCaptureBuffers() {
    if (!m_pRawProcessor) return;
    CRawProcessor& processor = *m_pRawProcessor;
    Allocate(m_firstBuffer, processor.GetFrame().SampleCount() * 3);
    // Up to four shots need the first buffer alone; from five on the full picture goes into the
    // second.
    m_firstBufferActive = processor.GetShotCount() < 5;
    if (!m_firstBufferActive) {
        Allocate(m_secondBuffer,
                 std::size_t(processor.OutputWidth(false)) * processor.OutputHeight(false) * 3);
    }
    // Comes last, because Allocate may have replaced the block that the processor was writing to.
    processor.SetOutputBuffer(GetCaptureBuffer());
}

std::span<std::uint16_t> CCamera::GetCaptureBuffer() const {
    // A sixteen-shot needs both: its half-size picture goes into the first.
    return m_firstBufferActive || !m_firstBuffer.block ? m_firstBuffer.GetSamples()
                                                       : m_secondBuffer.GetSamples();
}

void CCamera::FreeCaptureBuffers() {
    m_firstBuffer = {};
    FreeSecondCaptureBuffer();
}

void CCamera::FreeSecondCaptureBuffer() {
    m_secondBuffer = {};
    if (m_pRawProcessor) m_pRawProcessor->SetOutputBuffer(GetCaptureBuffer());
}

ImageSize CCamera::GetImageSize() const {
    if (!m_pRawProcessor) return {};
    return {m_pRawProcessor->OutputWidth(true, 1), m_pRawProcessor->OutputHeight(true, 1)};
}

void CCamera::FollowOrientation(const CPlanesLease&) {
    if (!m_pRawProcessor) return;
    // Rounds to the nearest quarter turn: 44 gives 0, 50 gives 95 / 90 = 1 and so 90 degrees, 340
    // gives 4 and so 360.
    const auto quarterTurns = static_cast<std::int32_t>((m_pProtocol->GetOrientation() + 45) / 90);
    m_pRawProcessor->SetRotation(quarterTurns * 90);
    // Takes the angle back from the processor, so that live video and pictures agree on it.
    m_liveVideo->SetAngle(m_pRawProcessor->GetRotation());
}
