// The full-size picture of a capture: its size, its processing, and its way into the file.
#include "engine/camera/camera.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// From this budget on the picture goes into its file in one piece.
constexpr std::int64_t kUnlimitedBudget = 1'000'000'000;

}  // namespace

// Without a processor the largest raw size stands in. Sixteen shots double both sides, so 4000 x
// 3000 becomes 8000 x 6000.
ImageSize CCamera::GetCaptureBufferSize(CaptureType type) const {
    const std::int32_t shots = GetShotCount(type);
    if (m_pRawProcessor)
        return {m_pRawProcessor->OutputWidth(false, shots), m_pRawProcessor->OutputHeight(false, shots)};
    const std::int32_t scale = type == CaptureType::kSixteenShot ? 2 : 1;
    return {m_maxRawSize.width * scale, m_maxRawSize.height * scale};
}

// Adds the thumbnail, the mask, the raw data or the series' picture, and the full picture at 6
// bytes a pixel. A single shot of 4000 x 3000 without a processor gives 180026 + 1500000 +
// 24000000 + 72000000 + 1252 = 97681278 bytes. Types outside the known range get neither mask nor
// raw data.
std::int64_t CCamera::EstimateCaptureFileSize(CaptureType type) const {
    const std::int64_t thumbnail = m_maxRawSize.width <= 4000 ? 180026 : 271034;
    const auto [width, height] = GetCaptureBufferSize(type);
    const std::int64_t pixels = std::int64_t{width} * height;
    if (type < CaptureType::kSingleShot || type > CaptureType::kRegionPreview)
        return thumbnail + 6 * pixels + 1024;
    const std::int64_t mosaic =
        m_pRawProcessor ? std::int64_t(m_pRawProcessor->GetFrame().SampleCount()) : pixels;
    const std::int64_t mask = std::int64_t{width / 8} * height;
    return thumbnail + mask + (IsSeries(type) ? 6 * pixels : 2 * mosaic) + 6 * pixels + 1252;
}

// Develops the capture into the capture buffer and returns the state it leaves behind. Without
// queues it doesn't wait for the shot and cannot be cancelled from outside.
CaptureState CCamera::CreateFull(CTaskQueues* queues, std::int32_t kind) {
    CTaskQueues unwatched;
    CTaskQueues& progress = queues ? *queues : unwatched;
    // First of all: until then the main thread still works with the buffers.
    while (queues && m_CaptureInfo.GetState() == CaptureState::kWaitingForShot &&
           !progress.IsCancelRequested())
        Idle();

    CRawProcessor* const processor = m_CaptureInfo.GetRawProcessor();
    CaptureState state = m_CaptureInfo.GetState();
    if (!processor) {
        state = CaptureState::kNoProcessor;
    } else if (m_workBuffer.empty() || GetCaptureBuffer().empty()) {
        state = CaptureState::kNoData;
    } else if (state == CaptureState::kImageReady || state == CaptureState::kMoved) {
        m_CaptureInfo.SetState(CaptureState::kProcessing);
        m_heldCapture = 0;
        const bool isDone = processor->ProcessFullSize(m_workBuffer, GetCaptureBuffer(), progress, kind != 0,
                                                       m_nProcessingFlags, m_nSensorVariant >= kSensor16M);
        // While the other buffer holds the full picture, the first one is free for the half-size
        // picture that GetTransferImage hands out.
        if (isDone && !m_firstBufferActive)
            processor->MakeHalfSize(m_firstBuffer.GetSamples(), GetCaptureBuffer(), &progress);
        // A cancel that comes after the processing has finished still makes the capture a
        // cancelled one.
        state = isDone && !progress.IsCancelRequested() ? CaptureState::kDone
                                                        : CaptureState::kProcessingCancelled;
        if (state == CaptureState::kDone) m_nProcessingFlags |= kProcessingDone;
    }
    m_CaptureInfo.SetState(state);
    // Reached on every path, also without a processor or data, so that a watcher sees the progress
    // end.
    progress.AddProgress(UINT16_MAX);
    return state;
}

std::optional<TransferImage> CCamera::GetTransferImage() const {
    if (!m_pRawProcessor) return std::nullopt;
    return TransferImage{m_pRawProcessor->OutputWidth(true, 1), m_pRawProcessor->OutputHeight(true, 1),
                         m_firstBuffer.block.get(), m_pRawProcessor->GetClipMap()};
}

// Hands over at once, or over several calls: the first with whole set prepares the file, and later
// ones without it copy up to the budget each until kDone comes back.
CaptureState CCamera::HandOverCapture(bool whole, CRawImageFile* file, TransferImage& image,
                                      std::int64_t budget) {
    if (!m_pRawProcessor) return CaptureState::kSaveCancelled;
    if (whole && m_CaptureInfo.GetState() != CaptureState::kDone) return m_CaptureInfo.GetState();
    const std::int32_t width = m_pRawProcessor->OutputWidth(true);
    const std::int32_t height = m_pRawProcessor->OutputHeight(true);
    const std::size_t sampleCount = std::size_t(width) * height * 3;
    // Without this test, taking the first sampleCount samples below could reach past the buffer.
    if (GetCaptureBuffer().size() < sampleCount) return CaptureState::kNoData;
    const CaptureImage picture{GetCaptureBuffer().first(sampleCount), width, height};

    const bool isOnePiece = !file || budget >= kUnlimitedBudget;
    if (whole || isOnePiece) {
        image = *GetTransferImage();
        // The count lives on between calls, so each new hand-over must start it at 0.
        m_bytesHandedOver = 0;
        if (file) SaveImageToRawFile(*file, *this, picture, {.copyData = isOnePiece});
        if (!isOnePiece) return CaptureState::kMoreToHandOver;
    } else if (CopyImageChunkToRawFile(*file, picture.samples, budget, m_bytesHandedOver)) {
        StoreCaptureFlags(*file, m_nProcessingFlags);
    } else {
        return CaptureState::kMoreToHandOver;
    }
    // Freed only after the last piece; the calls before it return early because the next one still
    // reads the capture buffer.
    FreeSecondCaptureBuffer();
    return CaptureState::kDone;
}
