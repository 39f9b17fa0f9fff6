// The property windows that are open for the files of a browser's model.

#include <algorithm>

#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
#include "platform/base/main_thread.h"

namespace {

std::pair<std::int32_t, std::string> GetKey(const CFileSpec& file) {
    return {file.GetParID(), file.GetFullPath()};
}

// Expects that the caller has taken the window out of m_InfoWindows. The posted function does
// nothing but hold the last reference until the main thread gets to it.
void Close(const std::shared_ptr<CQvxInfoWindow>& window) {
    window->ShowWindow(SW_HIDE);
    window->DestroyWindow();
    // One of its own functions may be running.
    PostToMainThread([window] {});
}

}  // namespace

// The pointer is borrowed: the map owns the window, and closing it ends the use of the pointer.
CQvxInfoWindow* CThumbnailHandlerPC::FindInfoWindow(const CFileSpec& file) const {
    const auto found = m_InfoWindows.find(GetKey(file));
    return found == m_InfoWindows.end() ? nullptr : found->second.get();
}

// With a wanted window this tells whether it is one of ours, visible or not. With null it gives
// the first visible one.
CQvxInfoWindow* CThumbnailHandlerPC::FindVisibleInfoWindow(const CWnd* wanted) const {
    for (const auto& [key, window] : m_InfoWindows) {
        if (wanted ? window.get() == wanted : window->IsWindowVisible()) return window.get();
    }
    return nullptr;
}

CQvxInfoWindow* CThumbnailHandlerPC::FindInfoWindowByKey(std::uint32_t command) const {
    for (const auto& [key, window] : m_InfoWindows) {
        if (window->GetMenuCommand() == static_cast<std::int32_t>(command)) return window.get();
    }
    return nullptr;
}

bool CThumbnailHandlerPC::OpenInfoWindow(const CFileSpec& file) {
    CRawImageFile* image = FindImage(file);
    if (!image || !m_pView) return false;
    std::shared_ptr<CQvxInfoWindow> window;
    // The key comes from the image that was found, not from the argument, so that both branches
    // use the same one.
    if (const auto found = m_InfoWindows.find(GetKey(image->GetFileSpec())); found != m_InfoWindows.end()) {
        window = found->second;
        window->SetFile(image);
    } else {
        window = CQvxInfoWindow::CreateForFile(*image, *this);
        if (!window) return false;
        m_InfoWindows[GetKey(image->GetFileSpec())] = window;
    }
    window->Activate();
    return true;
}

void CThumbnailHandlerPC::UpdateInfoWindowImage(const CFileSpec& file) {
    const auto found = m_InfoWindows.find(GetKey(file));
    if (found == m_InfoWindows.end()) return;
    // Held weakly, so that the function posted below doesn't keep a closed window alive.
    const std::weak_ptr<CQvxInfoWindow> window = found->second;
    CRawImageFile* image = FindImage(file);
    // May be null. The window then stays open without an image until it is decided below whether
    // the file is really gone.
    found->second->SetFile(image);
    if (image) return;
    if (!FileOrFolderExists(file.GetFullPath())) return CloseUnusedInfoWindow(file);
    // A file that is read again leaves the list for a moment. A window that is open has its model.
    PostToMainThread([this, window, file] {
        const std::shared_ptr<CQvxInfoWindow> open = window.lock();
        // Nothing is left to do when the window was closed in the meantime or has been given an
        // image again.
        if (!open || !open->m_hWnd || open->GetFile()) return;
        // This second run finds the image, sets it and returns before it could post again.
        if (FindImage(file)) return UpdateInfoWindowImage(file);
        if (CWnd::GetActiveWindow() != open.get()) CloseUnusedInfoWindow(file);
    });
}

// What is typed on would become commands of the main window.
void CThumbnailHandlerPC::CloseUnusedInfoWindow(const CFileSpec& file) {
    const CQvxInfoWindow* window = FindInfoWindow(file);
    if (window && !window->IsTypedInto() && !window->HasUnstoredText()) CloseInfoWindow(file);
}

bool CThumbnailHandlerPC::RefreshInfoWindow(const CFileSpec& file) {
    if (!FindInfoWindow(file) || !FindImage(file)) return false;
    UpdateInfoWindowImage(file);
    // The window is still there, because with an image UpdateInfoWindowImage closes nothing.
    FindInfoWindow(file)->ReloadThumbnail();
    FindInfoWindow(file)->Invalidate();
    FindInfoWindow(file)->UpdateWindow();
    return true;
}

void CThumbnailHandlerPC::RefreshInfoWindowsOfSelection() {
    for (const CFileSpec& file : GetFilesOfScope(JobScope::kSelected)) {
        if (!RefreshInfoWindow(file)) continue;
        FindInfoWindow(file)->SelectLastSetting();
    }
}

void CThumbnailHandlerPC::OnFileRenamed(const CFileSpec& from, const CFileSpec& to) {
    CThumbnailHandler::OnFileRenamed(from, to);
    if (m_pView) m_pView->FollowRename(from, to);
    // Takes the entry out with its window, so that only the key changes and the window stays open
    // under the new name.
    auto entry = m_InfoWindows.extract(GetKey(from));
    if (!entry) return;
    // A window of a file that had the new name must go first: insert does nothing when the key
    // exists, and the renamed window would be lost without being closed.
    CloseInfoWindow(to);
    entry.key() = GetKey(to);
    m_InfoWindows.insert(std::move(entry));
}

bool CThumbnailHandlerPC::CloseInfoWindow(const CFileSpec& file) {
    // Taken out before it is destroyed, so that a lookup made meanwhile can't find a window that
    // is going away.
    const auto entry = m_InfoWindows.extract(GetKey(file));
    if (entry) Close(entry.mapped());
    return !entry.empty();
}

void CThumbnailHandlerPC::LeaveInfoWindows() {
    // Keys are collected first, because taking entries out during the loop would break its
    // iterator. A key that has gone by the second loop is skipped.
    std::vector<std::pair<std::int32_t, std::string>> keys;
    for (const auto& [key, window] : m_InfoWindows) {
        // A card was pulled out, for example. The text is still there to be copied.
        if (window->HasUnstoredText() || CWnd::GetActiveWindow() == window.get())
            window->SetFile(nullptr);
        else
            keys.push_back(key);
    }
    for (const auto& key : keys)
        if (const auto entry = m_InfoWindows.extract(key)) Close(entry.mapped());
}

// A client's scans go into a folder of their own, and then the list is that of the user's folder again.
void CThumbnailHandlerPC::ReturnToInfoWindows() {
    for (const auto& [key, window] : m_InfoWindows) {
        // Only windows that were left without an image, as by LeaveInfoWindows, get theirs back.
        // The others keep what they show.
        if (window->GetFile()) continue;
        if (CRawImageFile* image = FindImage(window->GetFormerFile())) window->SetFile(image);
    }
}

void CThumbnailHandlerPC::CloseAllInfoWindows() {
    // Starts from begin() each time, so no iterator has to outlive the closing of a window.
    while (!m_InfoWindows.empty())
        Close(m_InfoWindows.extract(m_InfoWindows.begin()).mapped());
}
