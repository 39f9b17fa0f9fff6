#pragma once

#include <string>
#include <string_view>

#include "platform/base/string.h"

class CFile;

// All throw CFileException.
std::string ReadWholeFile(const CString& path);
std::string ReadWholeFile(CFile& file);
// Until the new contents are on the disk the old file stays as it is.
void WriteWholeFile(const CString& path, std::string_view contents);
