// The two calibration records that a bank back keeps in its storage, and the files that hold their copies. A
// negative serial number means the connected back's.
#pragma once

#include <cstdint>

#include "engine/backstorage/records/calibration_file_spec.h"
#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CProgress;
class CStream;

// True too for a whole file of a back whose records are not listed. The stream is left at its start.
bool IsCalibrationFileCurrent(CCameraBackProtocol& back, std::int32_t serial, CStream& file,
                              CalibrationFile kind);

// Reads the gain map or the dark reference from the back, or from the local copy that its directory serves,
// and writes it in the form of the files. Nothing is written after a failure; a failure of the stream throws.
// The progress may be null.
BackResult ReadCalibrationRecord(CCameraBackProtocol& back, std::int32_t serial, CStream& file,
                                 CalibrationFile kind, CProgress* progress);
