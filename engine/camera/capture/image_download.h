// Brings the image of a shot from a back. While one chunk is on its way, the one before it is handed on, so
// that its correction overlaps the transfer. A transfer that is cancelled or fails is closed, and the back is
// ready for the next shot.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CProgress;

// From an old back, straight into the target and in the host's byte order. `onData` is told how many samples
// are there. The progress, which may be null, is only asked for a cancel. With `keepsImage` an image that
// could not be read stays in the back.
BackResult ReceiveImage(CCameraBackProtocol& back, std::span<std::uint16_t> target, CProgress* progress,
                        const std::function<void(std::size_t)>& onData, bool keepsImage = false);

struct ImageDownload {
    std::size_t byteCount = 0;
    // Gets the bytes as the back sends them, perhaps a few more than asked for, and may change them. It
    // starts over at offset 0 when a bank back turns out to hold the whole image already.
    std::function<void(std::span<std::uint8_t>, std::size_t offset)> sink{};
    CProgress* progress = nullptr;
    // Which shot of a series.
    std::int32_t idIndex = 0;
    // Called once the back has begun to deliver, when it can be given the next shot.
    std::function<void()> onStarted{};
    // An image that a bank back holds as a whole stays there.
    bool keepsHeldImage = false;
};

BackResult DownloadBankImage(CCameraBackProtocol& back, const ImageDownload& download);
// The sink gets the samples alone: the back's preview and the header before them are dropped.
BackResult DownloadEditionImage(CCameraBackProtocol& back, const ImageDownload& download);
