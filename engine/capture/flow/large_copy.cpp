/*
 * Keeps the buffer of the large copy in step with the sizes that describe it. Allocate fixes the
 * capacity, MakeRoomFor, ExpectPicture, Replace and StartReader set the size, and GetPixels gives
 * an empty span for a size beyond the capacity. The reader writes into the same buffer, so
 * whatever refills it here stops the reader first.
 */
#include "engine/capture/flow/large_copy.h"

#include <algorithm>

#include "engine/pipeline/source/full_image_reader.h"

namespace {

// No side of the small preview is longer.
constexpr std::int32_t kPreviewSide = 800;
// Room for the largest sixteen-shot. The mask's memory never moves, since the preview's threads read it.
constexpr std::int32_t kMaskWidth = 8160;
constexpr std::int32_t kMaskHeight = 11000;

}  // namespace

CLargeCopy::CLargeCopy(ImageSize pictures)
    : m_size(pictures),
      m_subsample(std::max(pictures.width, pictures.height) > 3600 ? 6 : 4),
      m_mask(kMaskWidth, kMaskHeight) {}

CLargeCopy::~CLargeCopy() = default;

void CLargeCopy::Allocate(std::int64_t pixels) {
    // The samples are undefined until an image has been written.
    m_pixels = std::make_unique_for_overwrite<std::uint16_t[]>(3 * pixels);
    m_capacity = pixels;
}

std::span<std::uint16_t> CLargeCopy::GetPixels() const {
    const std::int64_t pixels = std::int64_t{m_size.width} * m_size.height;
    return {m_pixels.get(), static_cast<std::size_t>(pixels <= m_capacity ? 3 * pixels : 0)};
}

// --- Sizes ---

std::int32_t CLargeCopy::GetSubsample(ImageSize image) {
    // A long side of 5000 gives 5000 / 800 + 1 = 7, made even 8, and so a preview side of 625.
    const std::int32_t factor = std::max(image.width, image.height) / kPreviewSide + 1;
    return factor + factor % 2;
}

ImageSize CLargeCopy::GetPreviewSize() const {
    if (m_previewSize != ImageSize()) return m_previewSize;
    const bool isHeld = m_size.width > 0;
    const ImageSize image = isHeld ? m_size : m_fullSize;
    // With no large copy held, the full size stands in, and the factor is not made even.
    const std::int32_t factor = isHeld ? m_subsample : std::max(image.width, image.height) / kPreviewSide + 1;
    const auto reduce = [factor](std::int32_t side) { return std::max(side / factor, side > 0 ? 1 : 0); };
    return {reduce(image.width), reduce(image.height)};
}

void CLargeCopy::SetSize(ImageSize size) {
    m_size = size;
    m_subsample = GetSubsample(size);
}

void CLargeCopy::ExpectPicture(ImageSize picture) {
    SetSize(picture);
    m_previewSize = {};
}

void CLargeCopy::MakeRoomFor(ImageSize stored) {
    StopReader();
    m_fullSize = stored;
    // With room for 10 million pixels, 6000 x 4000 is halved once to 3000 x 2000. Without any room
    // it ends at 0 x 0.
    while (std::int64_t{stored.width} * stored.height > m_capacity) {
        stored.width /= 2;
        stored.height /= 2;
    }
    SetSize(stored.width > 0 && stored.height > 0 ? stored : ImageSize());
    m_previewSize = {};
}

void CLargeCopy::Replace(const TransferImage& image) {
    StopReader();
    // Must precede the change of size, from which the preview's size would otherwise be derived
    // anew.
    m_previewSize = GetPreviewSize();
    const std::int64_t pixels = std::int64_t{image.width} * image.height;
    if (!image.pixels || pixels > m_capacity) {
        m_size = {};
        return;
    }
    SetSize({image.width, image.height});
    std::copy_n(image.pixels, 3 * pixels, m_pixels.get());
}

// --- The reader ---

void CLargeCopy::StartReader(std::unique_ptr<CFullImageReader> reader) {
    StopReader();
    if (!reader->IsUsable()) return;
    // The size has to be set before the reader starts to fill the pixels.
    SetSize({reader->GetOutputWidth(), reader->GetOutputHeight()});
    m_reader = std::move(reader);
    m_reader->Start();
}

bool CLargeCopy::IsReading() const {
    return m_reader && m_reader->Poll();
}

bool CLargeCopy::StopReader() {
    if (!m_reader) return false;
    m_reader->Stop();
    m_reader.reset();
    return true;
}

bool CLargeCopy::TakeEndOfReading() {
    if (!m_reader || m_reader->Poll()) return false;
    m_reader.reset();
    return true;
}
