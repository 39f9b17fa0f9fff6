#pragma once

#include <string>

#include "platform/base/string.h"

// Installs the profiles in the folder Profiles of the program for this user. The first word of its file
// Install.txt, "Install", asks for it; afterwards the file says that it was done. A user whose own folder of
// profiles lacks some gets them later, too: others may have started the program first.
void InstallShippedProfiles(const CString& applicationFolder);

// The name of the installed file that holds this profile. One that came with a picture is installed first,
// since colours are converted with installed profiles only. A grey one is carried by an RGB profile. Empty
// when it is for other colours, or can't be written.
CString FindOrInstallRGBProfile(const std::string& pictureProfile);
