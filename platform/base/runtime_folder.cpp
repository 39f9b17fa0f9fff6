#include "platform/base/runtime_folder.h"

#include <unistd.h>

#include <cstdint>
#include <cstdlib>

#include "platform/base/host_files.h"

namespace {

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
        if (MakePrivateHostFolder(folder)) {
            return folder + "/";
        }
    }
    const std::string folder = "/tmp/lumivista-" + std::to_string(geteuid());
    return MakePrivateHostFolder(folder) ? folder + "/" : std::string();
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
