// Installs a KVP package on the camera body that carries the back.
#pragma once

#include "engine/camera/firmware/kvp_report.h"

class CCamera;
class CFileSpec;
class CProgress;

// Asks the operator first, and shows every failure itself. True only when the body runs its new firmware. The
// progress may be null.
bool DownloadBodyFirmware(const KvpLogCallback& log, CCamera& camera, CProgress* progress,
                          const CFileSpec& packageFile);
