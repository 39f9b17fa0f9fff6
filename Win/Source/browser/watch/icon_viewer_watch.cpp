// How the viewer follows the changes in its folder. A notice tells what happened some time ago, so each
// reaction looks at the disk first. None of them changes a file.

#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/exact_file.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/watch/scratchpad_directory_watch.h"
#include "Win/Source/browser/window/writable_folder.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/volume.h"

namespace {

// A watch would keep a card from being ejected.
bool CanWatch(const CString& folder) {
    if (folder.IsEmpty() || !FolderExists(folder)) return false;
    const DriveType drive = GetDriveType(folder);
    return (drive == DRIVE_FIXED || drive == DRIVE_REMOTE || drive == DRIVE_RAMDISK) &&
           IsFolderWritable(folder) && !GetApp()->IsMediaVolume(folder);
}

}  // namespace

void CIconViewer::RestartDirectoryWatch() {
    StopDirectoryWatch();
    if (GetParent() && !IsAppQuitting() && CanWatch(m_Location.GetFullPath()))
        m_pDirectoryWatch->StartWatch();
}

void CIconViewer::RestoreLostWatch() {
    if (!std::exchange(m_bWatchLost, false)) return;
    RestartDirectoryWatch();
    Refresh();
}

void CIconViewer::StopDirectoryWatch() {
    m_pDirectoryWatch->StopWatch();
}

bool CIconViewer::SetBusy(bool busy) {
    const bool wasBusy = std::exchange(m_bBusy, busy);
    if (!busy && !m_UnshownChanges.empty()) ShowListChanges();
    if (!busy && std::exchange(m_bMissedChanges, false)) Refresh();
    return wasBusy;
}

bool CIconViewer::AcceptsNotice() {
    m_bMissedChanges |= m_bBusy;
    return !m_bBusy && !IsAppQuitting() && GetCaptureFlow();
}

// By another picture, which a save would write in place of the one that is shown. While the user's changes
// wait to be stored it stays, and leaving it asks.
bool CIconViewer::IsShownPictureReplaced(const CFileSpec& file) const {
    const CRawImageFile* listed = FindListedFile(file);
    return listed && GetOwningForm() && GetCaptureFlow()->IsCurrentImage(file) &&
           !HoldsCapture(file, listed->GetCaptureDate()) && GetCaptureFlow()->StoreChangedSettings();
}

void CIconViewer::On_ExploreFileAdded(const CString& name) try {
    if (!AcceptsNotice() || !FindExactFile(name)) return;
    LogFolderWatch("On_FileAdded: " + name);
    const CFileSpec file = MakeFileSpec(name);
    if (IsShownPictureReplaced(file)) DropEntry(file);
    if (ReadFile(file, false)) return;
    LogFolderWatch("On_FileAdded: " + name, " FAILED");
    // It has taken the place of a picture.
    if (FindListedFile(file)) DropEntry(file);
} catch (const std::exception& failure) {
    LogFolderWatch("On_FileAdded: " + name + ": " + failure.what(), " FAILED");
}

// Whatever the name stands for now is read anew once it is whole, even when its date is the entry's.
void CIconViewer::OnFileReplaced(const CString& name) {
    if (CRawImageFile* image = FindListedFile(MakeFileSpec(name))) image->SetFileDate({});
    m_pDirectoryWatch->QueueFileAction({CScratchpadDirectoryWatch::FileAction::Kind::kAdded, name, name});
}

void CIconViewer::On_ExploreFileRemoved(const CString& name) {
    if (!AcceptsNotice()) return;
    LogFolderWatch("On_FileRemoved: " + name);
    const CFileSpec file = MakeFileSpec(name);
    if (!FindListedFile(file)) return LogFolderWatch("On_FileRemoved: " + name + " NOT FOUND");
    // Some programs save by deleting and renaming.
    if (FindExactFile(name)) return OnFileReplaced(name);
    // A script may have fetched it, and would replace it by the next picture of its name.
    m_pThumbnailHandler->KeepName(file);
    DropEntry(file);
}

// Out of the list and out of the preview.
void CIconViewer::DropEntry(const CFileSpec& file) {
    FindListedFile(file)->InvalidateThumbnail();
    if (CPreviewWindow* form = GetOwningForm())
        form->ForgetDeletedFile(file);
    else
        m_pThumbnailHandler->RemoveImage(file);
    OnListChanged(ListChange::kVanished);
}

void CIconViewer::On_ExploreFileNameChanged(const CString& oldName, const CString& newName) {
    if (!AcceptsNotice()) return;
    LogFolderWatch("On_FileNameChanged: strOldFileName: " + oldName + " strNewFileName: " + newName);
    const bool staysListed = EndsWithNoCase(newName, IsImageBankShown() ? ".dng" : ".qvx");
    const CFileSpec oldFile = MakeFileSpec(oldName);
    const CRawImageFile* listed = FindListedFile(oldFile);
    // Who renumbers files gives the old name to the next one at once.
    const bool hasMoved =
        listed && (!FindExactFile(oldName) ||
                   (staysListed && listed->GetCaptureDate().GetYear() != 0 &&
                    ReadCaptureDate(MakeFileSpec(newName)).IsEqual(listed->GetCaptureDate())));
    if (!hasMoved) {
        // The entry of the old name, if there is one, is that of another file by now.
        On_ExploreFileRemoved(oldName);
        if (staysListed) OnFileReplaced(newName);
        return;
    }
    const CFileSpec newFile = MakeFileSpec(newName);
    const bool isDamaged = EndsWithNoCase(newName, ".qvx_DAMAGED");
    if (!isDamaged) RenameEntry(oldFile, newFile);
    if (staysListed) return;
    m_pThumbnailHandler->RemoveImage(isDamaged ? oldFile : newFile);
    OnListChanged(ListChange::kShrunk);
}

void CIconViewer::RenameEntry(const CFileSpec& oldFile, const CFileSpec& newFile) {
    if (FindListedFile(newFile)) DropEntry(newFile);
    CRawImageFile& image = *FindListedFile(oldFile);
    image.InvalidateThumbnail();
    image.SetFileSpec(newFile);
    image.InvalidateThumbnail();
    m_pThumbnailHandler->OnFileRenamed(oldFile, newFile);
    if (CPreviewWindow* form = GetOwningForm(); form && GetCaptureFlow()->IsCurrentImage(oldFile)) {
        GetCaptureFlow()->SetCurrentImageSpec(newFile);
        form->SendMessage(kMessageFileRenamed);
    }
    OnListChanged(ListChange::kReordered);
    // A read that began before would not find the entry under its new name.
    if (IsReadingFolder()) Refresh();
}
