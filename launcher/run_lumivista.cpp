/*
 * Looks up the library's entry points by name and calls them in a fixed order: the files and the
 * base address go in first, then come initialisation, the run and the matching shutdown.
 */
#include "launcher/run_lumivista.h"

#include <dlfcn.h>

#include <cstdio>

int RunLumiVista(const std::string& libraryPath, const std::vector<const char*>& filesToOpen) {
    // It stays loaded until the process ends.
    void* library = dlopen(libraryPath.c_str(), RTLD_NOW);
    // RTLD_NOW makes an unresolved function fail here, with a message, and not in the middle of
    // the run.
    if (!library) {
        std::fprintf(stderr, "%s\n", dlerror());
        return 1;
    }
    const auto find = [library](const char* name) { return dlsym(library, name); };
    const auto openFile = reinterpret_cast<void (*)(const char*)>(find("SetCmdLineArg"));
    for (const char* file : filesToOpen)
        openFile(file);
    reinterpret_cast<void (*)(void*)>(find("SetVMBaseAddress"))(nullptr);
    reinterpret_cast<bool (*)()>(find("OLEInitialiseLumivistaDLL"))();
    const int exitCode = reinterpret_cast<int (*)(const char*)>(find("RunLumivistaDLL"))("");
    reinterpret_cast<void (*)()>(find("OLEUnInitialiseLumivistaDLL"))();
    return exitCode;
}
