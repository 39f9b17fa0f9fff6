#pragma once

#include <optional>

#include "platform/base/file_system.h"

// The file of exactly that name. GetFileInformation would also take one whose name is written in another
// letter case, and that may be another picture.
std::optional<FileInformation> FindExactFile(const CString& path);
// Whether the name has come to mean another file since FindExactFile gave `before`. Not when it means none.
bool IsAnotherFileNow(const CString& path, const std::optional<FileInformation>& before);
