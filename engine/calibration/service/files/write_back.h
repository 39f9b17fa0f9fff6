// Moves finished calibration files into the back. Nothing is tried twice: the first failure ends it.
#pragma once

#include "engine/camera/protocol/back_codes.h"

class CBackFiles;
class CCalibrationHost;
class CCamera;
class CProgress;
class CY58_CCDCalibration;
struct CurveMeasurements;

struct WriteBackOptions {
    // Reads everything back and compares. The edition back cannot do that.
    bool verify = true;
    // That model wants its gains with the bytes swapped.
    bool quorraTarget = false;
    bool writeCcd = true;
    bool writeMapAndCurves = true;
};

BackResult WriteToBack(CCamera& camera, CCalibrationHost& host, const CBackFiles& files,
                       const WriteBackOptions& options, CProgress& progress);
// Adds curves to the defect list that an old back holds.
bool WriteCurvesToBack(CCamera& camera, CCalibrationHost& host, const CurveMeasurements& measurements,
                       CProgress& progress);
// Of kMemoryGainMap or kMemoryCurves.
BackResult ReadCcdHeaderFromBack(CCamera& camera, MemoryKind kind, CY58_CCDCalibration& record);
