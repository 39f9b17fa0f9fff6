#pragma once

#include <cstdint>

// Carries out a remote request on the preview window, as if the user had changed its controls and pressed
// Capture. Main thread only.

struct CEventHeader;

// A request, a command, a dialog or a drag is under way, or the program ends.
bool IsRemoteBusy();
// A request that runs now is answered "busy".
bool IsCaptureButtonDisabled();
// For a shot that has waited so long, while the flash recharges: the photographer's next ones would have its
// exposure, or be lost by a back that has room for one picture only.
bool MustWaitForFlash(const CEventHeader& request, std::uint64_t waited);

// Only while IsRemoteBusy is false. Sends the response, whatever happens, and logs a failure. No message box
// opens meanwhile.
void HandleRemoteRequest(const CEventHeader& request);
