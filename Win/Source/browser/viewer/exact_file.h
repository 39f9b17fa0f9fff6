#pragma once

#include <optional>

#include "platform/base/file_system.h"

// The file of exactly that name. GetFileInformation would also take one whose name is written in another
// letter case, and that may be another picture.
std::optional<FileInformation> FindExactFile(const CString& path);
