/*
 * Two lookups stand behind the codes that remote clients are told. One turns a code into its
 * protocol name, the other turns the number of a capture result into a code. Both read constant
 * tables and keep no state, so the order of calls doesn't matter.
 */
#include "Win/Source/remote/error_codes.h"

#include <algorithm>
#include <iterator>
#include <utility>

const char* ErrorCodeName(std::int32_t code) {
    // The codes have gaps, from 1 to 113 for example, so the table is searched by code and not
    // indexed. A code added to EError needs its own row here to get a name.
    static constexpr std::pair<std::int32_t, const char*> kNames[] = {
        {eErrorOK, "eErrorOK"},
        {eErrorNOK, "eErrorNOK"},
        {eErrorLumiVista, "eErrorLumiVista"},
        {eErrorLumiVistaBusy, "eErrorLumiVistaBusy"},
        {eErrorLumiVistaUnsupportedEvent, "eErrorLumiVistaUnsupportedEvent"},
        {eErrorLumiVistaCaptureTypeInvalid, "eErrorLumiVistaCaptureTypeInvalid"},
        {eErrorLumiVistaPathInvalid, "eErrorLumiVistaPathInvalid"},
        {eErrorLumiVistaExposureInvalid, "eErrorLumiVistaExposureInvalid"},
        {eErrorLumiVistaApertureInvalid, "eErrorLumiVistaApertureInvalid"},
        {eErrorLumiVistaISOInvalid, "eErrorLumiVistaISOInvalid"},
        {eErrorCaptureError, "eErrorCaptureError"},
        {eErrorCaptureMemoryFull, "eErrorCaptureMemoryFull"},
        {eErrorCaptureNotSupported, "eErrorCaptureNotSupported"},
        {eErrorCaptureBadMultiLight, "eErrorCaptureBadMultiLight"},
        {eErrorCaptureBadMultiPixel, "eErrorCaptureBadMultiPixel"},
        {eErrorCaptureCancelled, "eErrorCaptureCancelled"},
        {eErrorCaptureBadBlackShot, "eErrorCaptureBadBlackShot"},
        {eErrorCaptureLightTooLow, "eErrorCaptureLightTooLow"},
        {eErrorCaptureNoDiskSpace, "eErrorCaptureNoDiskSpace"},
        {eErrorGeneralCaptureError, "eErrorGeneralCaptureError"},
    };
    const auto found = std::ranges::find(kNames, code, &std::pair<std::int32_t, const char*>::first);
    // 122 has no row and gives null, so a caller must check before making a string of it.
    return found == std::end(kNames) ? nullptr : found->second;
}

// The place in the table is the mapping, and it differs from the order of EError: a new result
// belongs at the end.
EError MapCaptureResultToError(std::int32_t captureResult) {
    // For the results 0, -1, -2 and so on.
    static constexpr EError kErrors[] = {eErrorOK,
                                         eErrorCaptureError,
                                         eErrorCaptureCancelled,
                                         eErrorCaptureMemoryFull,
                                         eErrorCaptureNotSupported,
                                         eErrorCaptureBadMultiLight,
                                         eErrorCaptureBadMultiPixel,
                                         eErrorCaptureLightTooLow,
                                         eErrorCaptureBadBlackShot,
                                         eErrorCaptureNoDiskSpace};
    // With ten entries this takes 0 down to -9. -2 gives kErrors[2], eErrorCaptureCancelled, while
    // -10 and positive numbers give eErrorGeneralCaptureError. The size must be signed, or its
    // negation would be a huge number.
    const bool isKnown = captureResult <= 0 && captureResult > -std::ssize(kErrors);
    return isKnown ? kErrors[-captureResult] : eErrorGeneralCaptureError;
}
