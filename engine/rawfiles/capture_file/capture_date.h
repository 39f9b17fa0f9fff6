#pragma once

// What waits to work on a capture knows its file by name only, and learns from the capture's date whether the
// name has gone to another picture.

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"

// When the picture in a raw capture file was taken; an empty date when that cannot be read.
CDateTime ReadCaptureDate(const CFileSpec& file);

// Whether the file is there and has the picture of that date. An empty date fits any.
bool HoldsCapture(const CFileSpec& file, const CDateTime& captureDate);
