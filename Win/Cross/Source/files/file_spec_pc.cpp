#include "Win/Cross/Source/files/file_spec_pc.h"

#include "engine/foundation/application_services.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/base/sync.h"

namespace {

// Held while names are looked at and changed.
CCriticalSection fileNameLock;

CString WithoutIllegalCharacters(CString text) {
    for (const char character : GetIllegalNameCharacters().String())
        text.Remove(character);
    return text;
}

}  // namespace

const CString& GetIllegalNameCharacters() {
    static const CString characters = GetLocalizedString("\\/:*?<>|", 45044);
    return characters;
}

bool IsLegalName(const CString& text) {
    return !text.IsEmpty() && text.FindOneOf(GetIllegalNameCharacters()) < 0;
}

bool HasLegalName(const CFileSpec& spec) {
    const CSingleLock lock(&fileNameLock, true);
    const std::string path = spec.GetFullPath();
    return IsLegalName(path.substr(path.find_last_of('\\') + 1));
}

bool MakeLegalName(CFileSpec& spec, bool renameAllowed) {
    const CSingleLock lock(&fileNameLock, true);
    const CString path = spec.GetFullPath();
    const PathParts parts = SplitPath(path);
    const CString folder = parts.drive + parts.directory;
    if (parts.name.IsEmpty() || folder.IsEmpty()) return false;

    CString name = WithoutIllegalCharacters(parts.name);
    const CString extension = WithoutIllegalCharacters(parts.extension);
    if (name == parts.name && extension == parts.extension) return true;
    if (!renameAllowed) return false;
    if (name.IsEmpty()) name = "Renamed";
    if (!MoveFile(path, folder + name + extension)) return false;
    spec.SetPath(folder.String());
    spec.SetName((name + extension).String());
    return true;
}

bool Exists(const CFileSpec& spec) {
    return ExistsPath(spec.GetFullPath());
}

bool ExistsPath(const CString& path) {
    CFile file;
    return !path.IsEmpty() && file.Open(path, CFile::modeRead | CFile::shareDenyNone);
}

CFileSpec MakeFileSpec(const CString& path) {
    const PathParts parts = SplitPath(path);
    const CString folder = parts.drive + parts.directory;
    CFileSpec spec;
    spec.SetPath(folder.String());
    // Cut, it would name another folder.
    if (spec.GetPath() != folder.String()) return CFileSpec();
    spec.SetName((parts.name + parts.extension).String());
    return spec;
}
