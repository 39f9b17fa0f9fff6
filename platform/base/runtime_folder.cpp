#include "platform/base/runtime_folder.h"

#include <unistd.h>

#include <cstdlib>

#include "platform/base/host_files.h"

std::string GetRuntimeFolder() {
    const std::string user = std::to_string(geteuid());
    const char* session = std::getenv("XDG_RUNTIME_DIR");
    const bool isNamed = session && session[0] == '/';
    // After "su -" the variable is missing, but what the user has started before is still there.
    const std::string folders[] = {(isNamed ? session : "/run/user/" + user) + "/lumivista",
                                   "/tmp/lumivista-" + user};
    for (const std::string& folder : folders)
        if (MakePrivateHostFolder(folder)) return folder + "/";
    return {};
}
