/*
 * Keeps a capture's raw file, state and progress around the processing, which derived classes
 * start and stop.
 */
#include "engine/capture/flow/active_capture.h"

#include "engine/foundation/streams/stream_factory.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

CActiveCapture::CActiveCapture(std::int32_t id, CCamera& camera, const CFileSpec& target, CaptureKind kind,
                               bool fileExists)
    : m_camera(camera), m_nKind(kind), m_nId(id), m_Target(target) {
    if (!fileExists) gStreamFactory->OpenFileStream(target)->SetLength(0);
    m_pRawFile = std::make_unique<CRawImageFile>(target);
}

// Defined here because the owned types are only declared in the header, and unique_ptr needs them
// complete to delete them.
CActiveCapture::~CActiveCapture() = default;

void CActiveCapture::FollowFile() {
    m_Target = m_pRawFile->GetFileSpec();
}

void CActiveCapture::StopAndMark() {
    Stop();
    m_nState = State::kStopped;
}

double CActiveCapture::GetProgress() const {
    if (m_nState != State::kStarted || !m_pQueues) return 0;
    std::uint16_t done = 0;
    std::uint16_t total = 0;
    m_pQueues->ReadProgress(done, total);
    // 30 of 120 gives 0.25, and a total of 0 gives 0.
    return total > 0 ? static_cast<double>(done) / total : 0;
}
