// How the platform layer reports failures: a last-error code for each thread, and exceptions.
#pragma once

#include <cstdint>
#include <exception>
#include <new>

#include "platform/base/string.h"

// The system's error codes. Callers compare with them and show them, so the numbers are fixed.
enum SystemError : std::uint32_t {
    ERROR_SUCCESS = 0,
    ERROR_INVALID_FUNCTION = 1,
    ERROR_FILE_NOT_FOUND = 2,
    ERROR_PATH_NOT_FOUND = 3,
    ERROR_TOO_MANY_OPEN_FILES = 4,
    ERROR_ACCESS_DENIED = 5,
    ERROR_INVALID_HANDLE = 6,
    ERROR_NOT_ENOUGH_MEMORY = 8,
    ERROR_INVALID_DATA = 13,
    ERROR_INVALID_DRIVE = 15,
    ERROR_NOT_SAME_DEVICE = 17,
    ERROR_NO_MORE_FILES = 18,
    ERROR_WRITE_PROTECT = 19,
    ERROR_NOT_READY = 21,
    ERROR_SEEK = 25,
    ERROR_WRITE_FAULT = 29,
    ERROR_READ_FAULT = 30,
    ERROR_GEN_FAILURE = 31,
    ERROR_SHARING_VIOLATION = 32,
    ERROR_LOCK_VIOLATION = 33,
    ERROR_HANDLE_EOF = 38,
    ERROR_HANDLE_DISK_FULL = 39,
    ERROR_NOT_SUPPORTED = 50,
    ERROR_FILE_EXISTS = 80,
    ERROR_INVALID_PARAMETER = 87,
    ERROR_BROKEN_PIPE = 109,
    ERROR_DISK_FULL = 112,
    ERROR_SEM_TIMEOUT = 121,
    ERROR_INSUFFICIENT_BUFFER = 122,
    ERROR_INVALID_NAME = 123,
    ERROR_MOD_NOT_FOUND = 126,
    ERROR_PROC_NOT_FOUND = 127,
    ERROR_DIR_NOT_EMPTY = 145,
    ERROR_BUSY = 170,
    ERROR_ALREADY_EXISTS = 183,
    ERROR_FILENAME_EXCED_RANGE = 206,
    ERROR_MORE_DATA = 234,
    ERROR_NO_MORE_ITEMS = 259,
    ERROR_DIRECTORY = 267,
    ERROR_NOT_OWNER = 288,
    ERROR_TOO_MANY_POSTS = 298,
    ERROR_OPERATION_ABORTED = 995,
    ERROR_IO_INCOMPLETE = 996,
    ERROR_IO_PENDING = 997,
    ERROR_IO_DEVICE = 1117,
    ERROR_CANCELLED = 1223,
    ERROR_REQUEST_ABORTED = 1235,
    ERROR_INVALID_WINDOW_HANDLE = 1400,
    ERROR_TIMEOUT = 1460,
};

// The calling thread's last error.
std::uint32_t GetLastError();
void SetLastError(std::uint32_t code);

// The code that stands for a value of errno.
std::uint32_t ErrorFromHost(int hostError);
// Takes over the value that a failed call of the host left in errno.
void SetLastErrorFromHost();

// The system's sentence for a code; empty when there is none.
CString SystemErrorText(std::uint32_t code);

// Thrown by value, caught by reference.
class CException : public std::exception {
public:
    explicit CException(const CString& message = {}) : m_message(message) {}

    const char* what() const noexcept override { return m_message; }
    const CString& GetErrorMessage() const { return m_message; }
    // Shows the message to the user. 0 when nothing was shown, so that the caller shows a text of its own.
    int ReportError(std::uint32_t messageBoxType = 0) const;

    // Message boxes live in the window layer, which sets this at start-up.
    using Reporter = int (*)(const CString& message, std::uint32_t messageBoxType);
    static void SetReporter(Reporter reporter);

private:
    CString m_message;
};

// Memory that runs out is reported by `new` itself; there is no second class for it.
using CMemoryException = std::bad_alloc;

class CFileException : public CException {
public:
    enum Cause {
        none,
        genericException,
        fileNotFound,
        badPath,
        tooManyOpenFiles,
        accessDenied,
        invalidFile,
        removeCurrentDir,
        directoryFull,
        badSeek,
        hardIO,
        sharingViolation,
        lockViolation,
        diskFull,
        endOfFile,
    };

    // For CFile::Open(), which fills it instead of throwing.
    CFileException() = default;
    CFileException(std::uint32_t systemError, const CString& fileName);
    CFileException(Cause cause, std::uint32_t systemError, const CString& fileName);

    Cause m_cause = none;
    std::uint32_t m_lOsError = 0;
    CString m_strFileName;
};
