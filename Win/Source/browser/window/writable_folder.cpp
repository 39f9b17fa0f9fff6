/*
 * An empty path fails before the file system is asked.
 */
#include "Win/Source/browser/window/writable_folder.h"

#include "platform/base/file_system.h"

bool IsFolderWritable(const CString& folder) {
    return !folder.IsEmpty() && FolderExists(folder) && MayWriteInFolder(folder);
}
