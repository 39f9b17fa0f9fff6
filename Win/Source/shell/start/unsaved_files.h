// Files whose saves have failed, or were given up, since the session was asked to end. Nobody may have sat
// there to read it in the task window, so the next start tells.
#pragma once

#include <string>
#include <vector>

void KeepUnsavedFiles(const std::vector<std::string>& files);
void TellOfUnsavedFiles();
