#pragma once

// Writes the full-size image of a developed capture into its file. That goes in short steps, so that the
// program stays responsive, and the file stays as it was until the last one.

#include <cstdint>
#include <memory>

#include "engine/capture/flow/active_capture.h"

struct TransferImage;

// How far the hand-over of a processed capture is.
enum class PendingState : std::int32_t { kIdle = 0, kCopying = 1, kFinishing = 2 };

// What a step of the pending work reports. A capture that ended without an image gives its CaptureState.
enum class PendingStatus : std::int32_t {
    kNothing = 0,
    kImageReady = 2,
    kNoProcessor = 3,
    kNoMemory = 6,
    kNotWritten = 7,
    kLightChanged = 8,
    kMoved = 9,
    kNotLoaded = 10,
    kCancelled = 11,
    kCopying = 12,
    // The full-image reader has ended, or was aborted.
    kReaderEnded = 14,
};

class CHandOver {
public:
    // The camera holds the developed capture.
    CHandOver(CCamera& camera, std::shared_ptr<CActiveCapture> capture);
    ~CHandOver();

    // Copies no more than so many bytes. Afterwards the state is idle when the file has its image, or when
    // the status says what prevented that.
    PendingStatus Step(std::int64_t bytes);
    // To be called when a step has failed or thrown.
    void Discard();

    PendingState GetState() const { return m_state; }
    const CFileSpec& GetFileSpec() const { return m_capture->GetFileSpec(); }
    // What the camera has developed. It owns the pixels.
    const TransferImage& GetImage() const { return *m_image; }

private:
    PendingStatus Begin(std::int64_t bytes);
    PendingStatus Copy(bool isFirst, std::int64_t bytes);
    PendingStatus Save();

    CCamera& m_camera;
    const std::shared_ptr<CActiveCapture> m_capture;
    const std::unique_ptr<TransferImage> m_image;
    PendingState m_state = PendingState::kIdle;
};
