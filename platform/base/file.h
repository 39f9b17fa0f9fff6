// Files of the class library's shape: one on disk, one in memory, one for lines of text. Failures are thrown
// as CFileException; only Open() reports them in its result.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/string.h"

class CFile {
public:
    // The sharing flags are accepted and change nothing: the host lets everybody open a file at any time.
    // IsFileComplete() tells whether somebody still writes it.
    enum OpenFlags : std::uint32_t {
        modeRead = 0x0000,
        modeWrite = 0x0001,
        modeReadWrite = 0x0002,
        shareExclusive = 0x0010,
        shareDenyWrite = 0x0020,
        shareDenyRead = 0x0030,
        shareDenyNone = 0x0040,
        modeCreate = 0x1000,      // makes the file; empties one that exists
        modeNoTruncate = 0x2000,  // with modeCreate: keeps the contents of one that exists
        modeNew = 0x10000,        // with modeCreate: fails when the name is taken, if only by a link
        typeText = 0x4000,
        typeBinary = 0x8000,
    };
    enum SeekPosition { begin, current, end };

    CFile() = default;
    CFile(const CString& path, std::uint32_t flags);
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;
    virtual ~CFile();

    // Closes a file that is open already. Refuses a pipe, which would wait for another program.
    virtual bool Open(const CString& path, std::uint32_t flags, CFileException* error = nullptr);
    virtual bool IsOpen() const { return m_file >= 0; }
    // The data may still be in the system's memory; Flush() brings it to the disk.
    virtual void Close();

    // Fewer bytes than asked for only at the end of the file.
    virtual std::size_t Read(void* destination, std::size_t count);
    virtual void Write(const void* source, std::size_t count);
    // Returns the new position, which may lie after the end.
    virtual std::uint64_t Seek(std::int64_t offset, SeekPosition from);
    virtual std::uint64_t GetLength();
    virtual void SetLength(std::uint64_t length);
    virtual void Flush();

    void SeekToBegin() { Seek(0, begin); }
    std::uint64_t SeekToEnd() { return Seek(0, end); }
    std::uint64_t GetPosition() { return Seek(0, current); }

    // Empty for files in memory.
    const CString& GetFilePath() const { return m_path; }
    CString GetFileName() const;
    // For calls of the host that take a file; -1 when there is none.
    int GetHostFile() const { return m_file; }

protected:
    [[noreturn]] void ThrowHostError() const;

    int m_file = -1;
    CString m_path;
};

class CMemFile : public CFile {
public:
    explicit CMemFile(std::uint32_t growBytes = 1024) { m_bytes.reserve(growBytes); }

    bool IsOpen() const override { return true; }
    void Close() override { m_bytes.clear(); }
    std::size_t Read(void* destination, std::size_t count) override;
    void Write(const void* source, std::size_t count) override;
    std::uint64_t Seek(std::int64_t offset, SeekPosition from) override;
    std::uint64_t GetLength() override { return m_bytes.size(); }
    void SetLength(std::uint64_t length) override { m_bytes.resize(length); }
    void Flush() override {}

    // Until the next change of the file.
    std::span<const std::uint8_t> GetBytes() const { return m_bytes; }

private:
    std::vector<std::uint8_t> m_bytes;
    std::uint64_t m_position = 0;
};

// A buffered file of lines. They end with CR LF on disk and with \n in the program, unless it is opened with
// typeBinary.
class CStdioFile : public CFile {
public:
    CStdioFile() = default;
    CStdioFile(const CString& path, std::uint32_t flags);
    ~CStdioFile() override;

    bool Open(const CString& path, std::uint32_t flags, CFileException* error = nullptr) override;
    void Close() override;
    std::size_t Read(void* destination, std::size_t count) override;
    void Write(const void* source, std::size_t count) override;
    std::uint64_t Seek(std::int64_t offset, SeekPosition from) override;
    std::uint64_t GetLength() override;
    void SetLength(std::uint64_t length) override;
    void Flush() override;

    // The next line without its end; false after the last one.
    bool ReadString(CString& line);
    void WriteString(const CString& text);

private:
    enum class Direction { None, Reading, Writing };
    void Turn(Direction direction);
    void WriteBuffered();

    std::FILE* m_stream = nullptr;
    bool m_text = true;
    Direction m_direction = Direction::None;
};

// A file for work under way, on the volume of a folder. It has no name, so nothing of it stays behind when
// the program is killed. Its path opens it again as long as the object lives.
class CScratchFile : public CFile {
public:
    // Takes the path of the folder. It is always opened for reading and writing.
    bool Open(const CString& folder, std::uint32_t flags = modeReadWrite,
              CFileException* error = nullptr) override;
};

// Writes a file beside the one it shall replace, so that a full disk or a crash leaves the old one whole.
// What was not committed is gone with the object.
class CSafeFile : public CFile {
public:
    enum class Existing { Replace, Keep };

    CSafeFile() = default;
    explicit CSafeFile(const CString& path);
    ~CSafeFile() override;

    // The flags do not matter: it always begins with an empty file for reading and writing.
    bool Open(const CString& path, std::uint32_t flags = modeCreate | modeReadWrite,
              CFileException* error = nullptr) override;
    // Closes the file and gives it its name. With Existing::Keep a file that is there by now is an error.
    void Commit(Existing existing = Existing::Replace);
    // In the same folder.
    void SetTarget(const CString& path);

private:
    bool OpenWithoutName();
    bool OpenWithTemporaryName();
    // Tries names beside the target until one is free; `take` creates a file as the host's calls do.
    bool TakeTemporaryName(const std::function<int(const char* name)>& take);
    void BringToTemporaryName();
    void Discard();

    // In the temporary folder, until it is whole.
    bool m_isElsewhere = false;
    std::string m_temporary;  // empty while the file has no name
    std::string m_target;
};
