#pragma once

#include "engine/foundation/streams/stream_factory.h"

// Lives while a new file is written. Should the program end meanwhile, its next start removes what there is
// of the file.
class CUnfinishedFile {
public:
    explicit CUnfinishedFile(const CFileSpec& file) : m_file(file) { gStreamFactory->NoteUnfinished(m_file); }
    ~CUnfinishedFile() { gStreamFactory->ForgetUnfinished(m_file); }
    CUnfinishedFile(const CUnfinishedFile&) = delete;
    CUnfinishedFile& operator=(const CUnfinishedFile&) = delete;

private:
    const CFileSpec m_file;
};

// Keeps the name of a new file for it, against another LumiVista in the same folder. It is a hidden one:
// programs that collect pictures would fetch an empty file under the name itself.
class CReservedName {
public:
    explicit CReservedName(const CFileSpec& newFile)
        : m_unfinished(GetHiddenFile(newFile)),
          m_hidden(GetHiddenFile(newFile)),
          m_isMade(gStreamFactory->MakeEmptyFile(m_hidden)) {}
    ~CReservedName() {
        if (m_isMade) gStreamFactory->RemoveFile(m_hidden);
    }
    CReservedName(const CReservedName&) = delete;
    CReservedName& operator=(const CReservedName&) = delete;

    // False when it is taken, or when no file can be made there.
    bool IsMade() const { return m_isMade; }

    static CFileSpec GetHiddenFile(CFileSpec newFile) {
        newFile.SetName("." + newFile.GetName());
        return newFile;
    }

private:
    const CUnfinishedFile m_unfinished;
    const CFileSpec m_hidden;
    const bool m_isMade;
};
