#pragma once

#include <optional>

#include "platform/base/file_system.h"

// Nothing for a folder or a device.
std::optional<FileInformation> FindExactFile(const CString& path);
// Whether the name has come to mean another file since FindExactFile gave `before`. Not when it means none.
bool IsAnotherFileNow(const CString& path, const std::optional<FileInformation>& before);
