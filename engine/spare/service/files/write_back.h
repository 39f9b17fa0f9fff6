// Moves finished calibration files into the back. Nothing is tried twice: the first failure ends it.
#pragma once

#include <string>

#include "engine/backstorage/records/calibration_file_spec.h"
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
// Into the named file. Without a name they go to an old back, and continue the area that is being sent.
bool WriteCurvesV2(CCamera& camera, CCalibrationHost& host, const std::string& name,
                   const CurveMeasurements& measurements);
bool WriteCurvesV3(CCamera& camera, CCalibrationHost& host, const std::string& name,
                   const CurveMeasurements& measurements);
// Of the gain map or the dark reference.
BackResult ReadCcdHeaderFromBack(CCamera& camera, CalibrationFile file, CY58_CCDCalibration& record);
