/*
 * Deletes or bins listed files in turn and goes on past failures.
 */
#include "Win/Cross/Source/files/recycle_files.h"

#include "Win/Cross/Source/files/path_functions.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/base/recycle_bin.h"

static bool DeletePermanently(const CString& path) {
    MakeFileWritable(path);
    return DeleteFile(path);
}

int RecycleFiles(std::span<const CString> paths, bool permanent) {
    if (paths.empty()) return -1;
    int result = 0;
    for (const CString& path : paths) {
        const bool isGone = permanent ? DeletePermanently(path) : MoveToRecycleBin(path);
        // Only the first failure sets the result; its error number is read before the next file's
        // calls can replace it.
        if (!isGone && result == 0) result = GetLastError() != 0 ? static_cast<int>(GetLastError()) : -1;
    }
    return result;
}
