/*
 * Develops stored captures into memory laid out like a TIFF file, if wanted on a second thread
 * before the picture is needed. The constructor of CDevelopmentAhead starts Run, which examines
 * the file under the raw file lock and then develops without it. Take waits for the result and
 * hands it over if the region and the capture are still the ones wanted. Until the future is
 * ready, m_region and m_mark belong to the thread, so they are read after get.
 */
#include "engine/capture/task_servers/developed_capture.h"

#include <bit>
#include <chrono>

#include "engine/capture/flow/stored_image.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_kinds.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

// For the file's directory.
constexpr std::int64_t kHeaderBytes = 1024;
constexpr std::int64_t kPixelBytes = 6;
// Two larger pictures would need too much memory at the same time.
constexpr std::int64_t kLargestAheadBytes = 200 << 20;

}  // namespace

// --- The picture ---

std::unique_ptr<CDevelopedCapture> CDevelopedCapture::Create(std::int32_t width, std::int32_t height) {
    // The 64-bit constant comes first, so the sides are not multiplied in 32 bits: 8000 by 6000
    // gives 288,001,024 bytes. The upper limit is there because the stream takes its size as 32
    // bits.
    const std::int64_t byteCount = kHeaderBytes + kPixelBytes * width * height;
    if (width <= 0 || height <= 0 || byteCount > UINT32_MAX) return nullptr;
    std::unique_ptr<CDevelopedCapture> picture(new CDevelopedCapture(
        AllocatePicture(byteCount / sizeof(std::uint16_t)), static_cast<std::uint32_t>(byteCount)));
    const CImageFileDirectory directory(picture.get(), height, width, kModeRGB16, kScreenResolution,
                                        kNoResolutionUnit);
    if (!directory.IsWriteOK()) return nullptr;
    picture->m_pixels = {picture->m_memory.get() + directory.GetStripOffset(0) / sizeof(std::uint16_t),
                         std::size_t{3} * width * height};
    return picture;
}

// In the machine's byte order, so that the pixels need no conversion.
CDevelopedCapture::CDevelopedCapture(PictureMemory memory, std::uint32_t byteCount)
    : CStreamDirectMemory(memory.get(), byteCount), m_memory(std::move(memory)) {
    SetBigEndian(std::endian::native == std::endian::big);
}

RegionToDevelop::RegionToDevelop(CRawImageFile& file, const CImageDescription& description) {
    constexpr double largestCropFraction = 0.9;
    file.GetImageSize(pixels.m_right, pixels.m_bottom);
    if (!description.HasCrop()) return;
    CXRect crop = GetCropInPixels(description);
    ++crop.m_right;
    ++crop.m_bottom;
    crop.Intersect(pixels);
    // A crop that covers 95 percent of the picture is ignored and everything is developed. So is
    // one that lies wholly outside and is empty after the intersection.
    isCrop = !crop.IsEmpty() && crop.Area() < largestCropFraction * pixels.Area();
    if (isCrop) pixels = crop;
}

// --- Ahead ---

CDevelopmentAhead::CDevelopmentAhead(const CFileSpec& file, const CImageDescription& description,
                                     CXMutex& lock, Develop develop)
    : m_file(file), m_lock(lock) {
    // The description is copied and the function moved into the closure, as the thread may outlast
    // the constructor's arguments.
    const auto run = [this, description, develop = std::move(develop)]() -> Picture {
        try {
            return Run(description, develop);
        } catch (const std::exception& failure) {
            DebugLog(kDebugLogAlways, "%s was not developed ahead: %s", m_file.GetName().c_str(),
                     failure.what());
            return nullptr;
        }
    };
    try {
        m_picture = std::async(std::launch::async, run);
    } catch (const std::system_error&) {
        // There is no thread to be had.
    }
}

CDevelopmentAhead::~CDevelopmentAhead() {
    // The flag lets the development stop early. The future from std::async then waits in its own
    // destructor. As the last member it is destroyed first, while the thread can still use the
    // other members, so it must stay last.
    m_progress.cancelled = true;
}

CDevelopmentAhead::Picture CDevelopmentAhead::Run(const CImageDescription& description,
                                                  const Develop& develop) {
    std::optional<CMutexProtector> lock(m_lock);
    CRawImageFile file(m_file);
    if (!file.IsUnprocessedCapture()) return nullptr;
    m_region = RegionToDevelop(file, description);
    if (kPixelBytes * m_region.pixels.Area() > kLargestAheadBytes) return nullptr;
    // The mark is taken under the same lock as the checks and before the long work, so that Take
    // notices a capture that was replaced meanwhile.
    m_mark.emplace(file);
    lock.reset();
    Picture picture = develop(file, m_region.pixels, m_progress);
    return m_progress.cancelled ? nullptr : std::move(picture);
}

void CDevelopmentAhead::Cancel() {
    m_progress.cancelled = true;
    // A finished picture is fetched and dropped at once, which also leaves the future invalid, so
    // a later Take returns null. An unfinished one is dropped by Run when it sees the flag.
    if (m_picture.valid() && m_picture.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        m_picture.get();
}

CDevelopmentAhead::Picture CDevelopmentAhead::Take(CRawImageFile& file, const RegionToDevelop& region,
                                                   CProgress& progress) {
    if (!m_picture.valid()) return nullptr;
    // Waiting in steps of 5 ms lets the job show the thread's progress and notice its own
    // cancellation. Returning early does not stop the thread; Cancel or the destructor does.
    while (m_picture.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
        progress.SetFraction(double(m_progress.done) / m_progress.GetTotal());
        if (progress.CheckCancel()) return nullptr;
    }
    Picture picture = m_picture.get();
    if (!picture || !region.pixels.IsEqual(m_region.pixels)) return nullptr;
    const CMutexProtector lock(m_lock);
    return CaptureMark(file) == *m_mark ? std::move(picture) : nullptr;
}
