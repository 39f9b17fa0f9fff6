// Brings the copies of an old back's gain map and defect list in the camera's calibration folder up to date.
#pragma once

#include "engine/camera/protocol/back_codes.h"

class CCamera;
class CProgress;

// The progress may be null. A copy that was interrupted is shorter than its header says, and is made again.
BackResult UpdateOldCalibrationFiles(CCamera& camera, CProgress* progress);
