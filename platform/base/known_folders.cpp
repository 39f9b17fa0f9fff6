/*
 * Finds the user's standard folders through Qt and returns them as program paths.
 * GetTemporaryFolder looks for a place that belongs to this user alone and falls back to the local
 * data folder. MakeFolderForThisRun makes a fresh folder inside it.
 */
#include "platform/base/known_folders.h"

#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <cstdlib>
#include <list>
#include <string>

#include "platform/base/host_files.h"
#include "platform/base/path.h"

namespace {

QStandardPaths::StandardLocation Location(KnownFolder folder) {
    switch (folder) {
        case KnownFolder::ApplicationData:
            return QStandardPaths::GenericConfigLocation;
        case KnownFolder::LocalApplicationData:
            return QStandardPaths::GenericDataLocation;
        case KnownFolder::Documents:
            return QStandardPaths::DocumentsLocation;
        case KnownFolder::Pictures:
            return QStandardPaths::PicturesLocation;
        default:
            return QStandardPaths::DesktopLocation;
    }
}

}  // namespace

CString GetKnownFolder(KnownFolder folder) {
    const QString path = QStandardPaths::writableLocation(Location(folder));
    // writableLocation only names a folder and does not make it. Documents, pictures and desktop
    // are left as they are.
    const bool forData =
        folder == KnownFolder::ApplicationData || folder == KnownFolder::LocalApplicationData;
    if (forData && !path.isEmpty()) QDir().mkpath(path);
    return ProgramPath(QFile::encodeName(path).toStdString());
}

CString GetTemporaryFolder() {
    // /tmp often lies in memory, which images of some hundred megabytes would fill.
    const char* chosen = std::getenv("TMPDIR");
    const std::string name = "/lumivista-" + std::to_string(geteuid());
    // An unset or relative TMPDIR fails the test for the leading slash, so /var/tmp is tried next.
    for (const std::string& parent : {std::string(chosen ? chosen : ""), std::string("/var/tmp")})
        if (parent.starts_with('/') && MakePrivateHostFolder(parent + name))
            return ProgramPath(parent + name + "/");
    // GetKnownFolder has to come first: it makes the parent, and MakePrivateHostFolder makes only
    // the last level.
    const CString own = GetKnownFolder(KnownFolder::LocalApplicationData) + "\\lumivista-temporary";
    MakePrivateHostFolder(HostPath(own));
    return own + "\\";
}

CString MakeFolderForThisRun() {
    // QTemporaryDir removes its folder when it is destroyed, so the objects are kept until the
    // static list goes at the end of the process.
    static std::list<QTemporaryDir> folders;
    const QString pattern = QString::fromStdString(HostPath(GetTemporaryFolder() + "run-XXXXXX"));
    const QTemporaryDir& folder = folders.emplace_back(pattern);
    // If no new folder could be made, the caller gets the shared temporary folder, which is not
    // removed at the end.
    return folder.isValid() ? ProgramPath(folder.path().toStdString() + "/") : GetTemporaryFolder();
}
