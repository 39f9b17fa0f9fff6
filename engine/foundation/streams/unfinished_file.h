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
