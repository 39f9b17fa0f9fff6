// The capture record of a raw capture file whose samples are all there.
#pragma once

#include <cstddef>
#include <optional>

#include "engine/colour/raw_records/raw_records.h"

class CRawImageFile;

struct StoredCapture {
    CRawCaptureInfo record;
    std::size_t sampleCount = 0;
};

// Null for any other file, and for one that is too old or damaged.
std::optional<StoredCapture> ReadStoredCapture(CRawImageFile& file);
