/*
 * Adds up the bytes that a batch takes from one drive and compares the sum with the free space
 * that was read when the object was made. AddEntry first looks for a file at the entry's path,
 * asks the user when that file exists or cannot be reached, and only then counts the entry,
 * because the answers can change its path or make it fail. HasRoom judges the sum reached so far,
 * so it is asked after the entries have been added.
 */
#include "Win/Source/batch/vol_check.h"

#include <algorithm>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/batch/batch_entry.h"
#include "Win/Source/batch/batch_replace_dlg.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file.h"

namespace {

std::optional<std::int64_t> ReadLength(const CString& path, CFileException& error) {
    CFile file;
    if (!file.Open(path, CFile::modeRead, &error)) return std::nullopt;
    return file.GetLength();
}

}  // namespace

CVolCheck::CVolCheck(const CString& drive, CWnd* parent)
    : m_drive(drive), m_parent(parent), m_freeBytes(CApp::GetFreeDiskSpace(drive)) {}

bool CVolCheck::HasRoom() const {
    // The sum is negative when larger files are replaced by smaller ones. Cast as it is, -1 would
    // become a huge unsigned number, so it is raised to 0 first. A batch that needs exactly the
    // free bytes has no room.
    return static_cast<std::uint64_t>(std::max<std::int64_t>(m_neededBytes, 0)) < m_freeBytes;
}

std::optional<std::int64_t> CVolCheck::FindExistingLength(CBatchEntry& entry) const {
    CFileException error;
    const bool hasFolder = entry.HasFolder();
    const std::optional<std::int64_t> length = hasFolder ? ReadLength(entry.GetPath(), error) : std::nullopt;
    if (length || (hasFolder && error.m_cause == CFileException::fileNotFound)) return length;
    const CString folder = GetPathFolder(entry.GetPath());
    const CString reason =
        hasFolder ? FormatText(GetLocalizedString("%s cannot be opened. Choose another file.", 62033),
                               {GetFileNameFromPath(entry.GetPath(), true)})
                  : FormatText(GetLocalizedString("The folder %s does not exist. Choose another one.", 62034),
                               {folder});
    if (entry.AskForPath(m_parent, reason)) return ReadLength(entry.GetPath(), error);

    // A file that cannot be read must not be replaced unasked.
    entry.SetFailed(GetLocalizedString("The file cannot be opened", 62021));
    return std::nullopt;
}

bool CVolCheck::AddEntry(bool& replaceAll, CBatchEntry& entry) {
    std::optional<std::int64_t> replacedLength = FindExistingLength(entry);
    if (!replacedLength) {
        if (!entry.HasFolder()) entry.SetFailed(GetLocalizedString("The folder does not exist", 62022));
    } else if (!replaceAll && !entry.ReplacesFile()) {
        const ReplaceAnswer answer = CBatchReplaceDlg::AskReplaceExisting(entry, m_parent);
        if (answer == ReplaceAnswer::Cancel) return false;
        // The length belonged to the file at the former path, so nothing is deducted for it at the
        // new one.
        if (answer == ReplaceAnswer::NewDestination) replacedLength.reset();
        replaceAll = answer == ReplaceAnswer::ReplaceAll;
    }
    // An entry of 50 MB that replaces a file of 30 MB adds 20 MB.
    if (entry.GetState() != BatchState::Failed && entry.GetDrive() == m_drive)
        m_neededBytes += entry.GetByteSize() - replacedLength.value_or(0);
    return true;
}
