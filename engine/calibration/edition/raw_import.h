// Turns a raw file of the edition back, or a dump of its sensor, into a raw capture file.
#pragma once

#include <memory>

#include "engine/calibration/edition/pixel_correction.h"

class CProgress;
class CRawImageFile;
class CStream;

// Empty at first; keep it for all files of one import.
using PixelCorrectionHolder = std::unique_ptr<CBackPixelCorrection>;

// Fills an empty holder from "Marlo.ccd" in the firmware folder. False when that is missing or damaged.
bool GetPixelCorrectionData(PixelCorrectionHolder& holder);

// A readout of the whole sensor is corrected, and needs that file. After a failure or a cancel the
// destination holds what it held before. The progress may be null.
bool ImportBackRawFile(PixelCorrectionHolder& holder, CRawImageFile& destination, CStream& input,
                       CProgress* progress);
