#pragma once

// How the data of a raw capture file are worded for the user, in its properties window and in its tip.

#include <cstdint>
#include <optional>

#include "platform/base/string.h"

class CRawImageFile;
class CSourceInfo;

struct CaptureFacts {
    CString created;
    // With the camera body.
    CString device;
    CString software;
    std::int32_t width = 0;
    std::int32_t height = 0;
    // In whole megabytes, with the unit.
    CString size;
    bool isScan = false;
    // Each is empty when it is not known. The first two belong to scans, the others to camera captures.
    CString frame;
    CString resolution;
    CString exposureTime;
    CString aperture;
    CString iso;
};

// Unless the model code is preferred, the older backs are named by their family.
CaptureFacts ReadCaptureFacts(CRawImageFile& file, std::uint64_t fileBytes, bool prefersModelCode);

// Of an index in third stops, as the window Exposure has them: a whole stop with a "+" for each third more,
// of the time or of the f-number. Empty for an index outside the scale.
CString FormatExposureTime(int index);
CString FormatAperture(int index);

// Half away from zero.
long RoundToLong(float value);
