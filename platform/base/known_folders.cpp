#include "platform/base/known_folders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <cstdlib>
#include <string>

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

// In a folder that everybody may write, another user could have been quicker with this name.
bool IsOwnFolder(const std::string& folder) {
    mkdir(folder.c_str(), 0700);
    struct stat status;
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & 0077) == 0;
}

}  // namespace

CString GetKnownFolder(KnownFolder folder) {
    const QString path = QStandardPaths::writableLocation(Location(folder));
    const bool forData =
        folder == KnownFolder::ApplicationData || folder == KnownFolder::LocalApplicationData;
    if (forData && !path.isEmpty()) QDir().mkpath(path);
    return ProgramPath(QFile::encodeName(path).toStdString());
}

CString GetTemporaryFolder() {
    // /tmp often lies in memory, which images of some hundred megabytes would fill.
    const char* chosen = std::getenv("TMPDIR");
    const std::string name = "/lumivista-" + std::to_string(geteuid());
    for (const std::string& parent : {std::string(chosen ? chosen : ""), std::string("/var/tmp")})
        if (parent.starts_with('/') && IsOwnFolder(parent + name)) return ProgramPath(parent + name + "/");
    const CString own = GetKnownFolder(KnownFolder::LocalApplicationData) + "\\lumivista-temporary";
    IsOwnFolder(HostPath(own));
    return own + "\\";
}
