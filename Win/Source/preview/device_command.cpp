/*
 * Guards the time in which a command talks to the device: constructing CDeviceCommand marks it
 * busy and pauses the profile polling thread, and destroying it undoes both.
 */
#include "Win/Source/preview/device_command.h"

#include "Win/Source/preview/form_access.h"
#include "Win/Source/shell/app.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"

CProfilePollPause::CProfilePollPause() {
    if (const CApp* app = GetApp()) m_thread = app->GetICMPollThread();
    if (!m_thread) return;
    // The result is kept so that the destructor resumes only a thread that was really suspended
    // here.
    m_suspended = m_thread.Suspend();
    DebugLog(kDebugLogColorManager, "SuspendWorkThread ICMPollThread");
}

CProfilePollPause::~CProfilePollPause() {
    if (!m_suspended) return;
    m_thread.Resume();
    DebugLog(kDebugLogColorManager, "ResumeWorkThread ICMPollThread");
}

bool CanReachScanner() {
    CScannerSCSI* scanner = GetDeviceScanner();
    // Having no scanner object counts as reachable. A failed connection is reported unless it was
    // cancelled or a remote request is running.
    if (!scanner || scanner->EnsureConnected()) return true;
    const ScanStatus failure = scanner->GetConnectionFailure();
    if (failure != ScanStatus::kCancelled && !IsRemoteRequestRunning())
        ShowCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(failure));
    return false;
}

CDeviceCommand::CDeviceCommand() {
    m_busy.emplace();
    m_pause.emplace();
}

CDeviceCommand::~CDeviceCommand() {
    // The busy mark goes first, then the thread resumes, and remote events follow only when both
    // are released.
    m_busy.reset();
    m_pause.reset();
    ResumeRemoteEvents();
}
