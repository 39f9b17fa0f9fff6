#include "platform/base/runtime_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace {

// Another user could have put a folder or a link of this name into the shared temporary folder first.
bool MakePrivateFolder(const std::string& path) {
    mkdir(path.c_str(), 0700);
    struct stat status {};
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & 077) == 0;
}

std::string ToHex(std::uint64_t value) {
    std::string digits;
    for (int shift = 60; shift >= 0; shift -= 4) {
        digits += "0123456789abcdef"[(value >> shift) & 15];
    }
    return digits;
}

}  // namespace

std::string GetRuntimeFolder() {
    const char* session = std::getenv("XDG_RUNTIME_DIR");
    if (session && session[0] == '/') {
        const std::string folder = std::string(session) + "/lumivista";
        if (MakePrivateFolder(folder)) {
            return folder + "/";
        }
    }
    const std::string folder = "/tmp/lumivista-" + std::to_string(geteuid());
    return MakePrivateFolder(folder) ? folder + "/" : std::string();
}

std::string ToRuntimeFileName(const std::string& text) {
    std::uint64_t hash = 14695981039346656037u;  // FNV-1a
    std::string readable;
    for (const char character : text) {
        hash = (hash ^ static_cast<unsigned char>(character)) * 1099511628211u;
        const bool plain = (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
                           (character >= 'a' && character <= 'z');
        if (readable.size() < 60) {
            readable += plain ? character : '_';
        }
    }
    return readable + "-" + ToHex(hash);
}
