#pragma once

#include <atomic>

#include "engine/pipeline/source/full_image_reader.h"
#include "platform/base/thread.h"

// Reads on a worker thread. Its destructor stops the thread and waits for it.
class CFullImageReaderPC : public CFullImageReader {
public:
    using CFullImageReader::CFullImageReader;
    ~CFullImageReaderPC() override;

    void Start() override;
    // Until the image is complete, or the reading was stopped or failed.
    void Wait() override;
    bool Poll() override;
    // The user has been told.
    bool HasFailed() const { return m_failed; }

private:
    std::uint32_t ReadImage();

    CThread m_thread;
    std::atomic<bool> m_failed = false;
};
