#pragma once

#include <vector>

#include "platform/base/string.h"

// Keeps the raw-file plug-in up to date in every version of Photoshop that the registry names. Start-up runs
// it once. It tells the user nothing: what it decides stands in "QZPlugInLog.txt".
class CPluginInstallerPC {
public:
    explicit CPluginInstallerPC(const CString& sourceFolder) : m_sourceFolder(sourceFolder) {}

    void Install() const;

    // Each ends in a backslash. The plug-in's own folder is created on the way.
    static std::vector<CString> FindTargetFolders();

private:
    const CString m_sourceFolder;
};
