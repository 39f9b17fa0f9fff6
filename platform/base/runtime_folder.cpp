#include "platform/base/runtime_folder.h"

#include <unistd.h>

#include <cstdlib>

#include "platform/base/host_files.h"

std::string GetRuntimeFolder() {
    const char* session = std::getenv("XDG_RUNTIME_DIR");
    if (session && session[0] == '/') {
        const std::string folder = std::string(session) + "/lumivista";
        if (MakePrivateHostFolder(folder)) {
            return folder + "/";
        }
    }
    const std::string folder = "/tmp/lumivista-" + std::to_string(geteuid());
    return MakePrivateHostFolder(folder) ? folder + "/" : std::string();
}
