#include "launcher/run_lumivista.h"

#include <dlfcn.h>

#include <cstdio>

int RunLumiVista(const std::string& libraryPath, const char* fileToOpen) {
    // It stays loaded until the process ends.
    void* library = dlopen(libraryPath.c_str(), RTLD_NOW);
    if (!library) {
        std::fprintf(stderr, "%s\n", dlerror());
        return 1;
    }
    const auto find = [library](const char* name) { return dlsym(library, name); };
    reinterpret_cast<void (*)(const char*)>(find("SetCmdLineArg"))(fileToOpen);
    reinterpret_cast<void (*)(void*)>(find("SetVMBaseAddress"))(nullptr);
    reinterpret_cast<bool (*)()>(find("OLEInitialiseLumivistaDLL"))();
    const int exitCode = reinterpret_cast<int (*)(const char*)>(find("RunLumivistaDLL"))("");
    reinterpret_cast<void (*)()>(find("OLEUnInitialiseLumivistaDLL"))();
    return exitCode;
}
