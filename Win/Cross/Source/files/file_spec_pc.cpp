#include "Win/Cross/Source/files/file_spec_pc.h"

#include "engine/foundation/application/application_services.h"
#include "platform/base/file.h"
#include "platform/base/path.h"

const CString& GetIllegalNameCharacters() {
    static const CString characters = GetLocalizedString("\\/:*?\"<>|", 45044);
    return characters;
}

bool IsLegalName(const CString& text) {
    return !text.IsEmpty() && text.FindOneOf(GetIllegalNameCharacters()) < 0;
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
