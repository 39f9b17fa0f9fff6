// The record that is stored with a new capture.
#pragma once

#include "engine/rawprocessing/processor_records.h"

class CCameraBackProtocol;
class CRawColorCorrection;
struct CY58_ImageData;

// Asks the back for its temperature. Without a processor the buffer record stays as it is.
void FillFromBackState(CRawCaptureInfo& info, CCameraBackProtocol& back, const CaptureCodes& codes,
                       const CRawProcessor* processor);

// For an image from a back's storage, with the geometry that it has in the file. The connected back, and the
// correction that develops it, may be null.
void FillFromCamera(CRawCaptureInfo& info, const CY58_ImageData& image, const CCameraBackProtocol* back,
                    const CRawColorCorrection* correction);
