#pragma once

#include "platform/base/file.h"

// A file, open for reading and writing, in a place that takes files only from their beginning to their end:
// the folders of other machines that the desktop opens do so. The work goes on in a local copy, and Flush()
// puts it back as a whole. So does the end of the object, but then nobody hears of a failure.
class CWholeFile : public CScratchFile {
public:
    // Whether the file that is there opens in no other way.
    static bool IsNeededFor(const CString& path);

    ~CWholeFile() override;

    bool Open(const CString& path, std::uint32_t flags = modeReadWrite,
              CFileException* error = nullptr) override;
    void Close() override;
    void Write(const void* source, std::size_t count) override;
    void SetLength(std::uint64_t length) override;
    void Flush() override;

private:
    bool m_isChanged = false;
};
