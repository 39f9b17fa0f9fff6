// Looks whether a folder is there without waiting for its disk: one that wakes up, or a network that stalls,
// would hold up the whole program, and what is typed and released meanwhile would come in another order.
#pragma once

#include <future>
#include <optional>

#include "platform/base/file_system.h"

class CFolderLook {
public:
    // What the last finished look has found, and begins the next one. Nothing as long as the disk owes the
    // answer, and when another folder was looked at before.
    std::optional<FileInformation> Take(const CString& folder);

private:
    CString m_folder;
    std::future<FileInformation> m_look;
};
