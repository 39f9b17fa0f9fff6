/*
 * Translates errno into system error codes, and those codes into exception causes and sentences
 * for the user. ErrorFromHost does the first step with a switch; the second looks the code up in
 * one table, which SystemErrorText and the CFileException constructors share. A failing call on
 * the host typically passes through both: ENOSPC becomes ERROR_DISK_FULL, then the cause diskFull
 * and its sentence. The last error is kept for each thread, while the reporter that shows messages
 * is one for the whole process.
 */
#include "platform/base/error.h"

#include <atomic>
#include <cerrno>

namespace {

// FindError takes the first row with a matching code, so a second row for the same code would have
// no effect.
struct ErrorEntry {
    std::uint32_t code;
    CFileException::Cause cause;
    const char* text;
};

using F = CFileException;

// System code, cause of a file exception, sentence for the user.
constexpr ErrorEntry errors[] = {
    {ERROR_SUCCESS, F::none, "The operation completed successfully."},
    {ERROR_INVALID_FUNCTION, F::genericException, "Incorrect function."},
    {ERROR_FILE_NOT_FOUND, F::fileNotFound, "The system cannot find the file specified."},
    {ERROR_PATH_NOT_FOUND, F::badPath, "The system cannot find the path specified."},
    {ERROR_TOO_MANY_OPEN_FILES, F::tooManyOpenFiles, "The system cannot open the file."},
    {ERROR_ACCESS_DENIED, F::accessDenied, "Access is denied."},
    {ERROR_INVALID_HANDLE, F::invalidFile, "The handle is invalid."},
    {ERROR_NOT_ENOUGH_MEMORY, F::genericException, "Not enough memory is available for this command."},
    {ERROR_INVALID_DATA, F::genericException, "The data is invalid."},
    {ERROR_INVALID_DRIVE, F::badPath, "The system cannot find the drive specified."},
    {ERROR_NOT_SAME_DEVICE, F::genericException, "The file cannot be moved to a different drive."},
    {ERROR_NO_MORE_FILES, F::genericException, "There are no more files."},
    {ERROR_WRITE_PROTECT, F::accessDenied, "The medium is write protected."},
    {ERROR_NOT_READY, F::hardIO, "The device is not ready."},
    {ERROR_SEEK, F::badSeek, "The drive cannot find the position asked for."},
    {ERROR_WRITE_FAULT, F::hardIO, "The system cannot write to the device."},
    {ERROR_READ_FAULT, F::hardIO, "The system cannot read from the device."},
    {ERROR_GEN_FAILURE, F::hardIO, "A device attached to the system is not functioning."},
    {ERROR_SHARING_VIOLATION, F::sharingViolation, "Another process is using the file."},
    {ERROR_LOCK_VIOLATION, F::lockViolation, "Another process has locked a part of the file."},
    {ERROR_HANDLE_EOF, F::endOfFile, "The end of the file has been reached."},
    {ERROR_HANDLE_DISK_FULL, F::diskFull, "The disk is full."},
    {ERROR_NOT_SUPPORTED, F::genericException, "The request is not supported."},
    {ERROR_FILE_EXISTS, F::accessDenied, "The file exists."},
    {ERROR_INVALID_PARAMETER, F::genericException, "The parameter is incorrect."},
    {ERROR_BROKEN_PIPE, F::genericException, "The connection has been closed."},
    {ERROR_DISK_FULL, F::diskFull, "There is not enough space on the disk."},
    {ERROR_SEM_TIMEOUT, F::hardIO, "The time allowed for the operation has passed."},
    {ERROR_INSUFFICIENT_BUFFER, F::genericException, "The buffer for the result is too small."},
    {ERROR_INVALID_NAME, F::badPath, "The file name, folder name or volume label is incorrect."},
    {ERROR_MOD_NOT_FOUND, F::genericException, "The module could not be found."},
    {ERROR_PROC_NOT_FOUND, F::genericException, "The function could not be found in the module."},
    {ERROR_DIR_NOT_EMPTY, F::accessDenied, "The folder is not empty."},
    {ERROR_BUSY, F::sharingViolation, "The file or device is in use."},
    {ERROR_ALREADY_EXISTS, F::accessDenied, "A file of that name exists already."},
    {ERROR_FILENAME_EXCED_RANGE, F::badPath, "The file name is too long."},
    {ERROR_MORE_DATA, F::genericException, "More data is available."},
    {ERROR_NO_MORE_ITEMS, F::genericException, "No more data is available."},
    {ERROR_DIRECTORY, F::badPath, "The folder name is invalid."},
    {ERROR_NOT_OWNER, F::genericException, "The caller does not own the lock."},
    {ERROR_TOO_MANY_POSTS, F::genericException, "The semaphore has been released too often."},
    {ERROR_OPERATION_ABORTED, F::genericException, "The operation has been ended."},
    {ERROR_IO_INCOMPLETE, F::genericException, "The operation has not finished yet."},
    {ERROR_IO_PENDING, F::genericException, "The operation is in progress."},
    {ERROR_IO_DEVICE, F::hardIO, "The device reported an error."},
    {ERROR_CANCELLED, F::genericException, "The user cancelled the operation."},
    {ERROR_REQUEST_ABORTED, F::genericException, "The request was aborted."},
    {ERROR_INVALID_WINDOW_HANDLE, F::genericException, "The window does not exist."},
    {ERROR_TIMEOUT, F::genericException, "The time allowed for the operation has passed."},
};

// Null for a code without a row; CauseOf and SystemErrorText each have their own answer to that.
const ErrorEntry* FindError(std::uint32_t code) {
    for (const ErrorEntry& entry : errors)
        if (entry.code == code) return &entry;
    return nullptr;
}

// A code that the table lacks still makes a usable exception: its cause is genericException, and
// m_lOsError keeps the number.
CFileException::Cause CauseOf(std::uint32_t systemError) {
    const ErrorEntry* entry = FindError(systemError);
    return entry ? entry->cause : CFileException::genericException;
}

// Gives "name: sentence", or the sentence alone without a name. With neither a name nor a known
// code the message is empty, and ReportError then shows nothing. The name passes through ValidUtf8
// for the message, while m_strFileName keeps it as it was given.
CString FileErrorMessage(std::uint32_t systemError, const CString& fileName) {
    const CString reason = SystemErrorText(systemError);
    return fileName.IsEmpty() ? reason : ValidUtf8(fileName.String()) + ": " + reason;
}

// Begins as success in a new thread and changes only through SetLastError: a call that succeeds
// doesn't clear an older error by itself.
thread_local std::uint32_t lastError = ERROR_SUCCESS;
// Atomic, because one thread may set it while another reports an exception.
std::atomic<CException::Reporter> reporter = nullptr;

}  // namespace

std::uint32_t GetLastError() {
    return lastError;
}

void SetLastError(std::uint32_t code) {
    lastError = code;
}

// Several host errors may share one code, so the way back to errno is not possible. The codes
// returned here have rows in the table above; a new one needs a row too, or its message has no
// sentence.
std::uint32_t ErrorFromHost(int hostError) {
    switch (hostError) {
        case 0:
            return ERROR_SUCCESS;
        case ENOENT:
            return ERROR_FILE_NOT_FOUND;
        case ENOTDIR:
        case ELOOP:
            return ERROR_PATH_NOT_FOUND;
        case EMFILE:
        case ENFILE:
            return ERROR_TOO_MANY_OPEN_FILES;
        case EACCES:
        case EPERM:
        // The host says this when a folder is opened for writing as if it were a file.
        case EISDIR:
            return ERROR_ACCESS_DENIED;
        case EBADF:
            return ERROR_INVALID_HANDLE;
        case ENOMEM:
            return ERROR_NOT_ENOUGH_MEMORY;
        case EXDEV:
            return ERROR_NOT_SAME_DEVICE;
        case EROFS:
            return ERROR_WRITE_PROTECT;
        case ENXIO:
        case ENODEV:
        case ENOMEDIUM:
            return ERROR_NOT_READY;
        case ESPIPE:
            return ERROR_SEEK;
        case EIO:
            return ERROR_IO_DEVICE;
        // The host refuses to write to a program that is running, which to the caller is a file in
        // use by another process.
        case ETXTBSY:
        case EAGAIN:
            return ERROR_SHARING_VIOLATION;
        case EBUSY:
            return ERROR_BUSY;
        case EEXIST:
            return ERROR_ALREADY_EXISTS;
        case EINVAL:
            return ERROR_INVALID_PARAMETER;
        case EPIPE:
            return ERROR_BROKEN_PIPE;
        // A file that may not grow further and a used-up quota are a full disk to the caller.
        case ENOSPC:
        case EFBIG:
        case EDQUOT:
            return ERROR_DISK_FULL;
        case EILSEQ:
            return ERROR_INVALID_NAME;
        case ENAMETOOLONG:
            return ERROR_FILENAME_EXCED_RANGE;
        case ENOTEMPTY:
            return ERROR_DIR_NOT_EMPTY;
        case ENOSYS:
        // On Linux ENOTSUP has the same value, so a case of its own would not compile; EWOULDBLOCK
        // and EAGAIN above are such a pair too.
        case EOPNOTSUPP:
            return ERROR_NOT_SUPPORTED;
        case ECANCELED:
            return ERROR_OPERATION_ABORTED;
        case ETIMEDOUT:
            return ERROR_TIMEOUT;
        // An unlisted value must not end as success, since callers reach this after a failure.
        default:
            return ERROR_GEN_FAILURE;
    }
}

// Call it directly after the host call that failed: another library call in between may overwrite
// errno.
void SetLastErrorFromHost() {
    SetLastError(ErrorFromHost(errno));
}

// ERROR_SUCCESS has a sentence too, so an empty result means an unknown code and not the absence
// of an error.
CString SystemErrorText(std::uint32_t code) {
    const ErrorEntry* entry = FindError(code);
    return entry ? entry->text : "";
}

// The reporter is read once into a local, so the pointer that is tested is also the one that is
// called, even if SetReporter runs meanwhile.
int CException::ReportError(std::uint32_t messageBoxType) const {
    const Reporter show = reporter;
    return show && !m_message.IsEmpty() ? show(m_message, messageBoxType) : 0;
}

// Null takes the reporter away; ReportError then returns 0.
void CException::SetReporter(Reporter newReporter) {
    reporter = newReporter;
}

// Takes the cause from the table: ERROR_SHARING_VIOLATION gives sharingViolation, for example.
CFileException::CFileException(std::uint32_t systemError, const CString& fileName)
    : CFileException(CauseOf(systemError), systemError, fileName) {}

// The cause given here may differ from the table's, but the sentence still follows systemError.
// The message is composed once, so later changes to the public members don't alter it.
CFileException::CFileException(Cause cause, std::uint32_t systemError, const CString& fileName)
    : CException(FileErrorMessage(systemError, fileName)),
      m_cause(cause),
      m_lOsError(systemError),
      m_strFileName(fileName) {}
