// Files whose saves have failed, or were given up, when the session ends. The task window forgets them then,
// and nobody may have sat there to read it. So the next start tells.
#pragma once

#include <string>
#include <vector>

void KeepUnsavedFiles(const std::vector<std::string>& files);
// Of a run that has ended with the session. One in each line.
void KeepUnscannedPlaces(const std::string& places);
void ForgetUnsavedFiles();
void TellOfUnsavedFiles();
