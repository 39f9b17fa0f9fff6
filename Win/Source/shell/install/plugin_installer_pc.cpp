/*
 * Copies the plug-in files of the source folder into one folder for each host version that has a
 * usable entry in the registry. FindTargetFolders goes through the versions and picks a place for
 * each; Install hands every pair of source and target to InstallFile, which copies when the write
 * times differ and logs what it did.
 */
#include "Win/Source/shell/install/plugin_installer_pc.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/framework/system/registry_functions.h"
#include "platform/base/file_system.h"

namespace {

constexpr const char* kVersions[] = {"4.0", "5.0", "5.5", "6.0", "7.0", "7.5", "8.0", "9.0"};

std::vector<std::string> ListPlugins(const CString& folder) {
    return CFileFetcher(folder.String(), {"8bi"}, CFileFetcher::kAnyDepth).FetchFiles();
}

// The folder of the first plug-in that all of the host's programs load; empty when there is none.
CString FindPluginFolder(const CString& folder) {
    for (const CString path : ListPlugins(folder)) {
        // A path with one of these texts belongs to a single program, so its folder would not
        // serve the others.
        if (path.Find("Adobe ImageReady Only") < 0 && path.Find("Adobe Photoshop Only") < 0)
            return GetPathFolder(path);
    }
    return {};
}

CString ChooseFolderBelow(const CString& plugins) {
    // The own folder is the first choice and is created when it is missing. If that fails, an
    // existing folder for formats is taken, and at last that of a plug-in already there.
    const CString own = JoinFolder(plugins, "LumiVista Formats");
    if (FolderExists(own) || CreateDirectory(own)) return own;
    for (const char* name : {"File Formats", "Formats"}) {
        if (FolderExists(JoinFolder(plugins, name))) return JoinFolder(plugins, name);
    }
    return FindPluginFolder(plugins);
}

// Some versions leave the value empty, and keep the text in a key of the same name. False without the value.
bool ReadFolder(const CString& key, const char* name, CString& folder) {
    if (!ReadRegistryString(HKEY_LOCAL_MACHINE, key, name, folder)) return false;
    if (folder.IsEmpty()) ReadRegistryString(HKEY_LOCAL_MACHINE, key + "\\" + name, "", folder);
    return true;
}

CString FindTargetFolder(const CString& key) {
    CString folder;
    // A value that exists decides, even when it is empty. The program's own path is tried when
    // there is no such value.
    if (ReadFolder(key, "PluginPath", folder)) return folder.IsEmpty() ? folder : ChooseFolderBelow(folder);
    if (!ReadFolder(key, "ApplicationPath", folder) || folder.IsEmpty()) return {};
    const CString plugins = JoinFolder(folder, "Plug-Ins");
    // Without the usual subfolder the program's folder is searched for plug-ins, and nothing is
    // created.
    return FolderExists(plugins) ? ChooseFolderBelow(plugins) : FindPluginFolder(folder);
}

void Log(const CString& line) {
    WriteLogRecord(GetLogFolder(true) + "QZPlugInLog.txt", line + "\n");
}

void InstallFile(const CString& source, const CString& target) {
    FileInformation wanted;
    FileInformation present;
    if (!GetFileInformation(source, wanted)) return;
    const CString step = "LumiVista Plugin Copy: " + source + " -> " + target;
    // The division drops the last three digits: 5001 and 5999 both give 5 and count as equal. A
    // target that is newer than the source is replaced as well.
    if (GetFileInformation(target, present) && present.writeTime / 1000 == wanted.writeTime / 1000)
        return Log(step + ". Skipped plugin installation");
    // The copy takes the old file's place only when it is complete, and keeps the source's time.
    Log(step + " result:" + (CopyFileWritable(source, target, false) ? "OK" : "FAILED!"));
}

}  // namespace

std::vector<CString> CPluginInstallerPC::FindTargetFolders() {
    std::vector<CString> folders;
    for (const char* version : kVersions) {
        const CString folder = FindTargetFolder(CString("SOFTWARE\\Adobe\\Photoshop\\") + version);
        if (!folder.IsEmpty()) folders.push_back(folder);
    }
    return folders;
}

void CPluginInstallerPC::Install() const {
    const std::vector<std::string> sources = ListPlugins(m_sourceFolder);
    for (const CString& folder : FindTargetFolders()) {
        for (const CString source : sources)
            InstallFile(source, folder + GetFileNameFromPath(source, true));
    }
}
