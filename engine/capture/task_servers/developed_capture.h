// A stored capture that is developed into memory, for the job that saves it. The final pass reads it like a
// stored TIFF file.
#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <span>

#include "engine/camera/files/capture_mark.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/pixels/picture_memory.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_description.h"

class CRawImageFile;
class CXMutex;

class CDevelopedCapture : public CStreamDirectMemory {
public:
    // Null for a size that such a file cannot have.
    static std::unique_ptr<CDevelopedCapture> Create(std::int32_t width, std::int32_t height);

    // Rows of 16-bit RGB, to be filled.
    std::span<std::uint16_t> GetPixels() const { return m_pixels; }

private:
    CDevelopedCapture(PictureMemory memory, std::uint32_t byteCount);

    const PictureMemory m_memory;
    std::span<std::uint16_t> m_pixels;
};

// The pixels that a save needs: those of the crop, or all where it leaves out too little to be worth it.
struct RegionToDevelop {
    RegionToDevelop() = default;
    RegionToDevelop(CRawImageFile& file, const CImageDescription& description);

    CXRect pixels;
    bool isCrop = false;
};

// The development of the next job's capture on a thread of its own, while the present job writes its file.
// That alone would leave most cores idle. A failure has no consequence: the job then develops the capture
// itself.
class CDevelopmentAhead {
public:
    using Picture = std::unique_ptr<CDevelopedCapture>;
    using Develop = std::function<Picture(CRawImageFile& file, const CXRect& region, CProgress& progress)>;

    // The lock is that of raw files.
    CDevelopmentAhead(const CFileSpec& file, const CImageDescription& description, CXMutex& lock,
                      Develop develop);
    // Waits for the thread.
    ~CDevelopmentAhead();

    const CFileSpec& GetFile() const { return m_file; }
    // Soon ends the work and releases the memory, without waiting.
    void Cancel();
    // Waits for the picture. Null when there is none, when the progress is cancelled, and when the file holds
    // another capture by now or another region is wanted.
    Picture Take(CRawImageFile& file, const RegionToDevelop& region, CProgress& progress);

private:
    struct Progress : CProgress {
        void SetPosition(std::uint32_t position) override { done = position; }
        bool CheckCancel() override { return cancelled; }
        std::atomic<std::uint32_t> done = 0;
        std::atomic<bool> cancelled = false;
    };
    Picture Run(const CImageDescription& description, const Develop& develop);

    const CFileSpec m_file;
    CXMutex& m_lock;
    Progress m_progress;
    // The thread's until it has ended.
    std::optional<CaptureMark> m_mark;
    RegionToDevelop m_region;
    std::future<Picture> m_picture;
};
