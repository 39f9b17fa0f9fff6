/*
 * Reads a whole file into a string, or replaces a file's contents through a CSafeFile, which
 * Commit completes.
 */
#include "Win/Cross/Source/files/whole_file.h"

#include "platform/base/file.h"

std::string ReadWholeFile(const CString& path) {
    CFile file(path, CFile::modeRead | CFile::shareDenyNone);
    return ReadWholeFile(file);
}

std::string ReadWholeFile(CFile& file) {
    std::string contents(file.GetLength(), '\0');
    // Cuts the string to the bytes that Read delivered.
    contents.resize(file.Read(contents.data(), contents.size()));
    return contents;
}

void WriteWholeFile(const CString& path, std::string_view contents) {
    CSafeFile file(path);
    file.Write(contents.data(), contents.size());
    file.Commit();
}
