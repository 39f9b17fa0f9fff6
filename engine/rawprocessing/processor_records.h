// Between the raw processor and the records that are stored with a capture.
#pragma once

#include "engine/colour/raw_records/raw_records.h"

class CRawProcessor;

void FillFromProcessor(CRawImageBufferInfo& info, const CRawProcessor& processor);

// Puts the processor and its colour correction back into the state of the capture. False, without a change,
// when the record is of another sensor; false too when its colour record is too old to be applied. useStored
// is as for AreProcParamsTrusted, and keeps the correction's matrix where the stored one is the default.
bool ApplyToProcessor(const CRawImageBufferInfo& info, CRawProcessor& processor, bool useStored);

// What a camera takes over from a stored capture.
struct CaptureCodes {
    std::uint8_t body = 0;
    std::uint8_t shutter = 0;
    std::uint8_t aperture = 0;
    std::uint8_t secondShutter = 0;
    std::int16_t flags = 0;
};
// As ApplyToProcessor. Of a record that is too old the codes stay as they are.
bool ApplyToCamera(const CRawCaptureInfo& info, CRawProcessor& processor, CaptureCodes& codes);
