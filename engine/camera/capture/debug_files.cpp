/*
 * Derives the names of a capture's debug copies from its file name and puts them into the camera
 * preferences, for just those copies that are switched on there.
 */
#include "engine/camera/capture/debug_files.h"

#include <algorithm>

#include "engine/imagemodel/preferences/camera_preferences.h"

CFileSpec MakeDebugFileSpec(const CFileSpec& source, std::string_view prefix, std::string_view suffix) {
    std::string name = std::string(prefix) + source.GetName();
    if (name.find('*') != name.npos) return {};
    // With BLK and raw, shot.tif becomes BLKshot.tif and then BLKshot.raw. The minimum guards
    // names under three characters.
    name.replace(name.size() - std::min<std::size_t>(name.size(), 3), name.npos, suffix);
    CFileSpec target = source;
    target.SetName(name);
    return target;
}

void NameDebugFiles(const CFileSpec* capture) {
    if (!gCameraPreferences) return;
    const auto makeName = [&](std::string_view prefix) {
        return capture ? MakeDebugFileSpec(*capture, prefix, "raw") : CFileSpec();
    };
    if (gCameraPreferences->m_bSaveBlackShot) gCameraPreferences->m_BlackShotFile = makeName("BLK");
    if (gCameraPreferences->m_bSaveRawData) gCameraPreferences->m_RawDataFile = makeName("RAW");
}
