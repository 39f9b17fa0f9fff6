/*
 * Keeps at most one asynchronous look running, so replacing the future never waits for a disk; a
 * finished answer is handed out only for the folder it was begun for.
 */
#include "Win/Source/browser/window/folder_look.h"

#include <chrono>

std::optional<FileInformation> CFolderLook::Take(const CString& folder) {
    std::optional<FileInformation> found;
    if (m_look.valid()) {
        if (m_look.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return {};
        found = m_look.get();
        if (m_folder != folder) found.reset();
    }
    m_folder = folder;
    m_look = std::async(std::launch::async, [folder] {
        FileInformation now;
        return GetFileInformation(folder, now) ? now : FileInformation();
    });
    return found;
}
