/*
 * Turns the number that a capture or scan ends with into a text for the user or a remote client.
 * BuildErrorReasonText splits the codes at kCaptureErrorScanner: those from there on are read from
 * the catalogue of scanner messages, lower ones go to GetCaptureResultText. That one depends on
 * the form's mode, as the same number can mean different things for a camera and a scanner, and in
 * camera mode it hands over to GetResultCodeText with its table.
 */
#include "Win/Source/preview/capture/result_texts.h"

#include <algorithm>

#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/error_codes.h"
#include "engine/camera/camera_codes.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/pipeline/source/scanner.h"

namespace {

struct ResultText {
    std::int32_t code;
    std::int32_t stringId;
    const char* text;
};

// Searched from the start by code, so the order is free, but a code may stand here only once, as
// the first match wins. The string numbers don't run along with the codes: 17 has 34012.
constexpr ResultText kResultTexts[] = {
    {-9, 34007, "Not enough disk space!"},
    {-8, 34006, "You must make a black calibration before using the remote trigger!"},
    {-6, 34005, "Movement detected during multi-shot - marked in preview!"},
    {-5, 34004, "Light changed during multi shots"},
    {-4, 34003, "This capture type is not supported"},
    {-3, 34002, "Not enough temporary memory! Close other applications and try again."},
    {-1, 34001, "Capture failed"},
    {1, 34008, "Scan is cancelled"},
    {2, 34009, "Scan retry"},
    {3, 34010, "Scan not found"},
    {4, 34011, "Scan precision"},
    {6, 34013, "Scan timeout"},
    {7, 34014, "Scan unknown body"},
    {8, 34015, "Scan focus failed"},
    {9, 34016, "Scan define ccd center"},
    {10, 34017, "Scan invalid frame"},
    {11, 34018, "Scan holder unknown"},
    {12, 34019, "Scan model confusion"},
    {13, 34020, "Scan frame recognition failed"},
    {14, 34021, "Scan no disk space"},
    {15, 34022, "Scan sense error occurred"},
    {16, 34023, "Scan io error"},
    {17, 34012, "Scan white calibration"},
};

constexpr std::int32_t kFirstRemoteError = 100;
constexpr std::int32_t kFrameNotRecognized = -2;

}  // namespace

// A cancelled capture gives an empty text. A code with neither an entry nor a name is shown as a
// number: 50 becomes "Capture error: 50" in English.
CString GetResultCodeText(std::int32_t code) {
    if (code == static_cast<std::int32_t>(CaptureResult::kCancelled)) return {};
    const auto found = std::ranges::find(kResultTexts, code, &ResultText::code);
    if (found != std::end(kResultTexts)) return GetLocalizedString(found->text, found->stringId);
    const char* name = code >= kFirstRemoteError ? ErrorCodeName(code) : nullptr;
    // The string made by to_string lasts only to the end of this statement, so its characters have
    // to be joined on within it.
    return CString(GetLocalizedString("Capture error:", 34000)) + " " +
           (name ? name : std::to_string(code).c_str());
}

CString GetCaptureResultText(std::int32_t code) {
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!form) return {};
    if (form->IsCameraMode()) return GetResultCodeText(code);
    // Only outside camera mode does -2 mean this. It and the next code are picked out before the
    // rest is cast to a ScanStatus.
    if (code == kFrameNotRecognized) return GetLocalizedString("Frame not recognized.", 41770);
    if (code == kCaptureErrorFailed) return GetLocalizedString("Qvx scan failed!", 41746);
    return CScanner::GetScanErrorText(static_cast<ScanStatus>(code));
}

// Catalogue entries count from kCaptureErrorScanner, so that code itself is entry 0 and the third
// one after it entry 3.
CString BuildErrorReasonText(std::int32_t code, std::int32_t titleId) {
    const CString reason = code < kCaptureErrorScanner
                               ? GetCaptureResultText(code)
                               : CString(GetCatalogueText(kMessScannerErrors, code - kCaptureErrorScanner));
    if (IsRemoteRequestRunning()) return reason;
    return CString(GetLocalizedString("Error!", titleId)) + ". " + GetLocalizedString("Reason:", 41761) +
           " " + reason;
}
