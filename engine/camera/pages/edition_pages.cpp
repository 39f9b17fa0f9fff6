#include "engine/camera/pages/edition_pages.h"

#include <algorithm>

std::int32_t CModePageMarloStatus::GetDegrees(std::uint16_t orientationCode) {
    return orientationCode >= 2 && orientationCode <= 4 ? (orientationCode - 1) * 90 : 0;
}

void CModePageMarloCapture::RequestShot(std::uint16_t mode, std::uint32_t exposureTime) {
    Set(kCaptureMode, mode);
    Set(kExposureTime, exposureTime);
    Set(kSecondExposure, 0);
    if (mode != 0) Set(kSpeed, 100);
    if (mode & kModeFlag) {
        Set(kWhiteBalance, 0xA001);
        Set(kShotFlag, false);
    }
}

EditionImageInfo CModePageMarloCapture::GetImageInfo() const {
    return {.mode = static_cast<std::uint16_t>(Get(kCaptureMode) & ~kModeFlag),
            .pixelsPerLine = Get(kPixelsPerLine),
            .lines = Get(kImageLines),
            .previewWidth = Get(kPreviewWidth),
            .previewHeight = Get(kPreviewHeight),
            .byteCount = Get(kPictureByteSize)};
}

std::uint8_t ExposureTimeToShutterValue(std::uint32_t numerator, std::uint32_t denominator) {
    constexpr std::uint8_t unknown = 254;
    // In seconds: where each stop ends.
    static constexpr double ends[] = {0.0002, 0.0003, 0.0007, 0.0015, 0.003, 0.006, 0.011, 0.022, 0.045, 0.09,
                                      0.18,   0.36,   0.71,   1.4,    2.8,   5.6,   11,    22,    45};
    if (denominator == 0) return unknown;
    const double* end = std::ranges::upper_bound(ends, double(numerator) / denominator);
    return end == std::end(ends) ? unknown : static_cast<std::uint8_t>(10 * (end - ends));
}

std::uint8_t FNumberToApertureValue(std::uint16_t fNumber10) {
    // The highest f-number of each half stop.
    static constexpr std::uint16_t lasts[] = {10,  12,  14,  17,  21,  25,  30,  36,  43,
                                              51,  61,  72,  86,  103, 122, 146, 173, 206,
                                              246, 292, 348, 414, 493, 586, 697, 829, 986};
    return static_cast<std::uint8_t>(5 * (std::ranges::lower_bound(lasts, fNumber10) - lasts));
}
