// The record that is stored with a new capture.
#pragma once

#include "engine/rawprocessing/processor_records.h"

class CCameraBackProtocol;

// Asks the back for its temperature. Without a processor the buffer record stays as it is.
void FillFromBackState(CRawCaptureInfo& info, CCameraBackProtocol& back, const CaptureCodes& codes,
                       const CRawProcessor* processor);

// PENDING(backstorage): FillFromCamera and FillFromCapture, which fill the record and its buffer record from
// a CY58_ImageCaptureData. Their steps are there: ShutterValueToIndex, ApertureValueToIndex,
// SetShotPositions, InitFromCapture, and TakeBackIdentification in capture_records.cpp.
