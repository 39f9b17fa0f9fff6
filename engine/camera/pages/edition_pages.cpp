/*
 * Decodes the orientation, prepares a shot and reads back the picture's dimensions.
 */
#include "engine/camera/pages/edition_pages.h"

std::int32_t CModePageMarloStatus::GetDegrees(std::uint16_t orientationCode) {
    // Codes 2, 3 and 4 give 90, 180 and 270 degrees; others count as upright.
    return orientationCode >= 2 && orientationCode <= 4 ? (orientationCode - 1) * 90 : 0;
}

void CModePageMarloCapture::RequestShot(std::uint16_t mode, std::uint32_t exposureTime) {
    Set(kCaptureMode, mode);
    Set(kExposureTime, exposureTime);
    Set(kSecondExposure, 0);
    // Mode 0 leaves the speed as it was.
    if (mode != 0) Set(kSpeed, 100);
    if (mode & kModeFlag) {
        Set(kWhiteBalance, 0xA001);
        Set(kShotFlag, false);
    }
}

EditionImageInfo CModePageMarloCapture::GetImageInfo() const {
    // Removes the flag bit, so 0x8002 is reported as mode 2.
    return {.mode = static_cast<std::uint16_t>(Get(kCaptureMode) & ~kModeFlag),
            .pixelsPerLine = Get(kPixelsPerLine),
            .lines = Get(kImageLines),
            .previewWidth = Get(kPreviewWidth),
            .previewHeight = Get(kPreviewHeight),
            .byteCount = Get(kPictureByteSize)};
}
