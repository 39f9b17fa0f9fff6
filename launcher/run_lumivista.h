#pragma once

#include <string>

// Loads the program's library and runs it on this thread, with a file to open or null. Returns the program's
// exit code.
int RunLumiVista(const std::string& libraryPath, const char* fileToOpen);
