// Where the processes of one user meet: lock files and tables that need not last longer than the session.
// Host paths; nobody else may read or write there.
#pragma once

#include <string>

// Ends in a slash. Empty when no safe folder can be had.
std::string GetRuntimeFolder();
// A file name for any text, the same in all processes.
std::string ToRuntimeFileName(const std::string& text);
