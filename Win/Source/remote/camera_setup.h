#pragma once

// Reads and writes the camera's setup for a remote client: the capture type and exposure through the preview
// window, the name and folder of new images through the browser.

#include "Win/Source/remote/events.h"

class CPreviewWindow;

struct RemoteResult {
    std::int32_t error = eErrorOK;
    std::string reason;
};

void ReadCameraSetup(const CPreviewWindow& form, CEventGetCameraSetupResponse& setup);
// All or nothing: after a refusal the setup is as it was.
RemoteResult WriteCameraSetup(CPreviewWindow& form, RemoteCaptureType captureType,
                              const CEventPutCameraSetupRequest& setup);
