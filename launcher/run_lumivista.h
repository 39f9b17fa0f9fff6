#pragma once

#include <string>
#include <vector>

// Loads the program's library and runs it on this thread, with the files to open. Returns the program's exit
// code.
int RunLumiVista(const std::string& libraryPath, const std::vector<const char*>& filesToOpen = {});
