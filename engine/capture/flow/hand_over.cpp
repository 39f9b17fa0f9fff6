/*
 * Moves a developed picture from the camera into the raw file of its capture, one portion with
 * each call of Step. The state leads from call to call: idle opens the file and copies the first
 * portion, copying goes on, and finishing saves. A reported failure sets the state back to idle,
 * so the caller must not take idle alone for success.
 */
#include "engine/capture/flow/hand_over.h"

#include "engine/camera/camera.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

CHandOver::CHandOver(CCamera& camera, std::shared_ptr<CActiveCapture> capture)
    : m_camera(camera), m_capture(std::move(capture)), m_image(std::make_unique<TransferImage>()) {}

CHandOver::~CHandOver() = default;

PendingStatus CHandOver::Step(std::int64_t bytes) {
    switch (m_state) {
        case PendingState::kIdle:
            return Begin(bytes);
        case PendingState::kCopying:
            return Copy(false, bytes);
        default:
            return Save();
    }
}

void CHandOver::Discard() {
    m_capture->GetRawFile().DiscardChanges();
}

PendingStatus CHandOver::Begin(std::int64_t bytes) {
    const CaptureState state = m_camera.GetCaptureInfo().GetState();
    // The file isn't opened before the camera is done. Until then its state is passed on by
    // number.
    if (state != CaptureState::kDone) return static_cast<PendingStatus>(state);
    CRawImageFile& file = m_capture->GetRawFile();
    if (!file.Open(CRawImageFile::kReadWrite) || file.LoadInfo() != RawFileStatus::kOK)
        return PendingStatus::kNotWritten;
    return Copy(true, bytes);
}

PendingStatus CHandOver::Copy(bool isFirst, std::int64_t bytes) {
    const CaptureState state = m_camera.HandOverCapture(isFirst, &m_capture->GetRawFile(), *m_image, bytes);
    switch (state) {
        case CaptureState::kMoreToHandOver:
            m_state = PendingState::kCopying;
            return PendingStatus::kCopying;
        case CaptureState::kDone:
            // All is copied but not yet saved. The next Step does that, whatever its byte count.
            m_state = PendingState::kFinishing;
            return PendingStatus::kNothing;
        default:
            m_state = PendingState::kIdle;
            return static_cast<PendingStatus>(state);
    }
}

PendingStatus CHandOver::Save() {
    const bool isSaved = m_capture->GetRawFile().SaveChanges() == RawFileStatus::kOK;
    m_state = PendingState::kIdle;
    return isSaved ? PendingStatus::kImageReady : PendingStatus::kNotWritten;
}
