#include "Win/Source/shell/start/entry_points.h"

#include <memory>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/start/single_instance.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"
#include "platform/base/sync.h"
#include "platform/base/version_resource.h"

#define EXPORTED [[gnu::visibility("default")]]

MODULE_VERSION_RESOURCE((VersionDescription{.fileVersion = {1, 0, 0, 0},
                                            .productVersion = {1, 0, 0, 0},
                                            .companyName = "Korvelunde Ltd",
                                            .fileDescription = "LumiVista",
                                            .fileVersionText = "1.0.0",
                                            .internalName = "LumiVista",
                                            .originalFilename = "LumiVista.dll",
                                            .productName = "LumiVista",
                                            .productVersionText = "1.0.0"}));

namespace {

// Made when the library is loaded; it lives until the process ends.
CApp application;
const bool isInitialised = application.InitInstance();

// Held for the life of the program.
std::unique_ptr<CNamedMutex> launcherMutex;

}  // namespace

EXPORTED void SetCmdLineArg(const char* hostPath) {
    // Start-up changes the current folder.
    SetPendingFilePath(hostPath && *hostPath ? FullPath(ProgramPath(hostPath)) : CString());
}

// Address space is plentiful: there is no block to give back.
EXPORTED void SetVMBaseAddress(void*) {}

EXPORTED bool OLEInitialiseLumivistaDLL() {
    application.RegisterClipboardFormat();
    return true;
}

EXPORTED int RunLumivistaDLL(const char* mutexName) {
    if (mutexName && *mutexName && !launcherMutex) {
        auto mutex = std::make_unique<CNamedMutex>(mutexName);
        if (mutex->AlreadyExisted()) launcherMutex = std::move(mutex);
    }
    try {
        return application.Run();
    } catch (...) {
        ShowMessageBoxEx("An unrecoverable error has occurred.\nLumiVista will be terminated immediately.",
                         -1, "LumiVista: Fatal Error", MB_TOPMOST | MB_SETFOREGROUND | MB_ICONERROR);
        throw;
    }
}

EXPORTED void OLEUnInitialiseLumivistaDLL() {}
