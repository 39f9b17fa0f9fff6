#pragma once

// The camera's setup as one remote client sees it: the capture type and exposure through the preview window,
// the name and folder of new images through the browser. What a client asks for holds for its own shots only.
// The person at the computer keeps what they have chosen.

#include <functional>

#include "Win/Source/remote/events.h"

class CPreviewWindow;

struct RemoteResult {
    std::int32_t error = eErrorOK;
    std::string reason;
};

class CClientSetup {
public:
    // The user's own where the client has asked for nothing.
    void Read(const CPreviewWindow& form, CEventGetCameraSetupResponse& setup) const;
    // All or nothing: after a refusal the setup is as it was.
    RemoteResult Change(CPreviewWindow& form, const CEventPutCameraSetupRequest& request);
    // The same, and runs `shoot` with this setup in force. The type is for this shot only.
    RemoteResult Shoot(CPreviewWindow& form, RemoteCaptureType type,
                       const CEventPutCameraSetupRequest& request,
                       const std::function<RemoteResult()>& shoot);

private:
    CEventPutCameraSetupRequest m_wishes;
};
