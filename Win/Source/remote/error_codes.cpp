#include "Win/Source/remote/error_codes.h"

#include <algorithm>
#include <iterator>
#include <utility>

const char* ErrorCodeName(std::int32_t code) {
    static constexpr std::pair<std::int32_t, const char*> kNames[] = {
        {0, "eErrorOK"},
        {1, "eErrorNOK"},
        {113, "eErrorLumiVista"},
        {115, "eErrorLumiVistaBusy"},
        {116, "eErrorLumiVistaUnsupportedEvent"},
        {117, "eErrorLumiVistaCaptureTypeInvalid"},
        {118, "eErrorLumiVistaPathInvalid"},
        {119, "eErrorLumiVistaExposureInvalid"},
        {120, "eErrorLumiVistaApertureInvalid"},
        {121, "eErrorLumiVistaISOInvalid"},
        {123, "eErrorCaptureError"},
        {124, "eErrorCaptureMemoryFull"},
        {125, "eErrorCaptureNotSupported"},
        {126, "eErrorCaptureBadMultiLight"},
        {127, "eErrorCaptureBadMultiPixel"},
        {128, "eErrorCaptureCancelled"},
        {129, "eErrorCaptureBadBlackShot"},
        {130, "eErrorCaptureLightTooLow"},
        {131, "eErrorCaptureNoDiskSpace"},
        {132, "eErrorGeneralCaptureError"},
    };
    const auto found = std::ranges::find(kNames, code, &std::pair<std::int32_t, const char*>::first);
    return found == std::end(kNames) ? nullptr : found->second;
}
