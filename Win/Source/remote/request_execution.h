#pragma once

// Carries out a remote request on the preview window, as if the user had changed its controls and pressed
// Capture. Main thread only.

struct CEventHeader;

// A request, a command, a dialog or a drag is under way, or the program ends.
bool IsRemoteBusy();
// A request that runs now is answered "busy".
bool IsCaptureButtonDisabled();
// For a shot, while the flash recharges: a back that has room for one picture only would lose what the
// photographer takes meanwhile.
bool MustWaitForFlash(const CEventHeader& request);

// Only while IsRemoteBusy is false. Sends the response, whatever happens, and logs a failure. No message box
// opens meanwhile.
void HandleRemoteRequest(const CEventHeader& request);
