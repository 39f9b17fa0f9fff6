// Starts LumiVista. The program itself is a library in the folder DLLS beside this one.
#include <algorithm>
#include <filesystem>

#include "launcher/run_lumivista.h"

int main(int argc, char** argv) try {
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    return RunLumiVista(folder / "DLLS" / "LumiVista.so", {argv + std::min(argc, 1), argv + argc});
} catch (...) {
    // The program has told the user.
    return 1;
}
