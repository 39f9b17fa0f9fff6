#pragma once

#include <cstdint>

// The results that remote clients are told. A failed capture or scan may also give other numbers up to
// kLastCaptureError.
enum EError : std::int32_t {
    eErrorOK = 0,
    eErrorNOK = 1,
    eErrorLumiVista = 113,
    eErrorLumiVistaBusy = 115,
    eErrorLumiVistaUnsupportedEvent = 116,
    eErrorLumiVistaCaptureTypeInvalid = 117,
    eErrorLumiVistaPathInvalid = 118,
    eErrorLumiVistaExposureInvalid = 119,
    eErrorLumiVistaApertureInvalid = 120,
    eErrorLumiVistaISOInvalid = 121,
    eErrorCaptureError = 123,
    eErrorCaptureMemoryFull = 124,
    eErrorCaptureNotSupported = 125,
    eErrorCaptureBadMultiLight = 126,
    eErrorCaptureBadMultiPixel = 127,
    eErrorCaptureCancelled = 128,
    eErrorCaptureBadBlackShot = 129,
    eErrorCaptureLightTooLow = 130,
    eErrorCaptureNoDiskSpace = 131,
    eErrorGeneralCaptureError = 132,
};
constexpr std::int32_t kLastCaptureError = 808;

// The remote-control protocol's name of an error code; null for a code without one.
const char* ErrorCodeName(std::int32_t code);
// For the number of a CaptureResult.
EError MapCaptureResultToError(std::int32_t captureResult);
