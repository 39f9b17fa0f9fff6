/*
 * Gives the launcher plain C functions around the one application object, which is made and
 * initialised as the library loads. Files from the command line become full program paths and wait
 * in the application's list of pending files. RunLumivistaDLL then holds the calling thread until
 * the program ends.
 */
#include "Win/Source/shell/start/entry_points.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <memory>
#include <string>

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

// "a%20b" becomes "a b". A percent sign without two hexadecimal digits after it, as in "100%" or
// "%4G", is copied as it stands.
std::string DecodePercents(const std::string& text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned code = 0;
        const char* const digits = text.data() + i + 1;
        const bool isCode = text[i] == '%' && i + 2 < text.size() &&
                            std::from_chars(digits, digits + 2, code, 16).ptr == digits + 2;
        decoded += isCode ? static_cast<char>(code) : text[i];
        if (isCode) i += 2;
    }
    return decoded;
}

// Made when the library is loaded; it lives until the process ends.
CApp application;
// Objects of one source file are initialised in the order of their definitions, so this line has
// to stay below the application object that it uses.
const bool isInitialised = application.InitInstance();

// Held for the life of the program.
std::unique_ptr<CNamedMutex> launcherMutex;

// Some desktops hand over addresses. Start-up changes the current folder, so the path gets its root here.
CString FindArgument(std::string argument) {
    constexpr std::string_view scheme = "file://";
    if (argument.starts_with(scheme)) {
        // An empty host, or this one's name, comes before the path.
        const std::size_t path = argument.find('/', scheme.size());
        argument = DecodePercents(argument.substr(std::min(path, argument.size())));
    }
    return FullPath(ProgramPath(std::filesystem::absolute(argument).string()));
}

}  // namespace

EXPORTED void SetCmdLineArg(const char* hostPath) {
    if (hostPath && *hostPath) AddPendingFile(FindArgument(hostPath));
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
        // CNamedMutex makes the mutex if there is none of that name. Only one that was there
        // before is the launcher's and is kept; another is released at the end of this block.
        if (mutex->AlreadyExisted()) launcherMutex = std::move(mutex);
    }
    try {
        return application.Run();
    } catch (...) {
        ShowMessageBoxEx("An unrecoverable error has occurred.\nLumiVista will be terminated immediately.",
                         -1, "LumiVista: Fatal Error", MB_TOPMOST | MB_SETFOREGROUND | MB_ICONERROR);
        // The message only informs the user; the exception still goes on to the caller.
        throw;
    }
}

EXPORTED void OLEUnInitialiseLumivistaDLL() {}
