/*
 * Reads a capture's date from its raw file and compares it with a known one, taking year 0 for
 * unknown.
 */
#include "engine/rawfiles/capture_file/capture_date.h"

#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

CDateTime ReadCaptureDate(const CFileSpec& file) try {
    return CRawImageFile(file).GetCaptureDate();
} catch (const std::exception&) {
    return {};
}

bool HoldsCapture(const CFileSpec& file, const CDateTime& captureDate) {
    // Without this test a missing file would give an empty date and pass.
    if (!gStreamFactory->FileExists(file)) return false;
    const CDateTime now = ReadCaptureDate(file);
    return captureDate.GetYear() == 0 || now.GetYear() == 0 || now.IsEqual(captureDate);
}
