// Where the processes of one session meet: sockets, which need not last longer. A host path; nobody else may
// read or write there.
#pragma once

#include <string>

// Ends in a slash. Empty when no safe folder can be had.
std::string GetRuntimeFolder();
