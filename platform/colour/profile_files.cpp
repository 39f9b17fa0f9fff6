#include "platform/colour/profile_files.h"

#include <lcms2.h>

#include "platform/base/known_folders.h"
#include "platform/base/path.h"

CString GetColorDirectory() {
    // Where the desktop's own colour settings look for them, too.
    const CString folder = GetKnownFolder(KnownFolder::LocalApplicationData);
    return folder.IsEmpty() ? folder : folder + "\\icc";
}

bool IsColorProfileFile(const CString& path) {
    const cmsHPROFILE profile = cmsOpenProfileFromFile(HostPath(path).c_str(), "r");
    if (!profile) return false;
    cmsCloseProfile(profile);
    return true;
}
