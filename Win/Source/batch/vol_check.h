// The account of one volume before a batch: its free space, and what the batch's files will take of it. On
// the way it asks the user about files that exist or cannot be reached.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/base/string.h"

class CBatchEntry;
class CWnd;

class CVolCheck {
public:
    // The drive is a mount point. The window owns the questions.
    explicit CVolCheck(const CString& drive, CWnd* parent = nullptr);

    const CString& GetDrive() const { return m_drive; }
    // Negative when the files that are replaced are the larger ones.
    std::int64_t GetNeededBytes() const { return m_neededBytes; }
    bool HasRoom() const;
    // What was counted for a file.
    void Take(std::int64_t bytes) { m_neededBytes += bytes; }

    // False when the user cancels the batch. An entry without a folder fails; it is not counted, nor is one
    // that has another drive afterwards.
    bool AddEntry(bool& replaceAll, CBatchEntry& entry);

private:
    // Empty when there is no such file.
    std::optional<std::int64_t> FindExistingLength(CBatchEntry& entry) const;

    CString m_drive;
    CWnd* m_parent;
    std::uint64_t m_freeBytes;
    std::int64_t m_neededBytes = 0;
};
