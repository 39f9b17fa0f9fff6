#pragma once

// The large copy of the current image, which the preview is zoomed into, with all that has to fit it: the
// sizes that follow from each other, the mask, and the reader that fills it from the image's file. The
// capture controller owns the one copy. It is there as well where no memory could be had, and then holds no
// pixels.

#include <cstdint>
#include <memory>
#include <span>

#include "engine/camera/camera.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"

class CFullImageReader;

class CLargeCopy {
public:
    // Until the first image the preview has the shape of the camera's pictures.
    explicit CLargeCopy(ImageSize pictures);
    ~CLargeCopy();

    void Allocate(std::int64_t pixels);
    bool IsAllocated() const { return m_pixels != nullptr; }

    // 16-bit RGB; empty when the image does not fit.
    std::span<std::uint16_t> GetPixels() const;
    ImageSize GetSize() const { return m_size; }
    // Of the image in its file.
    ImageSize GetFullSize() const { return m_fullSize; }
    // Of the small preview, which other objects hold.
    ImageSize GetPreviewSize() const;
    // The small preview takes one of so many pixels along a side. It is even.
    std::int32_t GetSubsample() const { return m_subsample; }
    static std::int32_t GetSubsample(ImageSize image);

    // The camera's next picture, whose pixels come later.
    void ExpectPicture(ImageSize picture);
    void SetFullSize(ImageSize size) { m_fullSize = size; }
    // A stored image, which is halved until it fits.
    void MakeRoomFor(ImageSize stored);
    // 0 x 0 lets it follow from the image's size.
    void SetPreviewSize(ImageSize size) { m_previewSize = size; }
    // The same image in its full size. The small preview stays as it is.
    void Replace(const TransferImage& image);

    // The clipped pixels.
    CBitMap32Buffer& GetMask() { return m_mask; }
    void ClearMask() { m_mask.SetSize(m_size.width, true, m_size.height); }

    // The reader writes into the pixels; one that is not usable is dropped.
    void StartReader(std::unique_ptr<CFullImageReader> reader);
    bool IsReading() const;
    // False when there was none.
    bool StopReader();
    // True once, after the reader has come to its end.
    bool TakeEndOfReading();

private:
    void SetSize(ImageSize size);

    ImageSize m_size;
    std::int32_t m_subsample;
    ImageSize m_fullSize;
    ImageSize m_previewSize;
    std::unique_ptr<std::uint16_t[]> m_pixels;
    // In pixels.
    std::int64_t m_capacity = 0;
    CBitMap32Buffer m_mask;
    std::unique_ptr<CFullImageReader> m_reader;
};
