/*
 * Reads and writes files through host descriptors, memory, C streams and nameless scratch files,
 * and replaces a file as a whole once its new content is complete. CFile holds the descriptor and
 * turns failures of the host into a last error plus a CFileException; CStdioFile lays a buffered
 * stream over the same descriptor, so buffered bytes must go out before the host is asked about
 * the file. CSafeFile writes beside its target, which keeps its old content until Commit; without
 * Commit, Discard drops the new content. The Open methods report failure by their result and fill
 * the exception object if one is given.
 */
#include "platform/base/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <utility>

#include "platform/base/host_files.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"

namespace {

// A file that reaches the size limit of the user's session is no reason to end the program.
void TreatSizeLimitAsFullDisk() {
    // Being static, this runs once in the process. With the signal ignored, the write fails with
    // EFBIG instead, which ErrorFromHost turns into ERROR_DISK_FULL.
    [[maybe_unused]] static const auto previousHandler = std::signal(SIGXFSZ, SIG_IGN);
}

// O_TRUNC is left out on purpose: CheckOpenedFile empties the file after its checks, so a file
// that is refused keeps its content. O_NONBLOCK keeps the opening of a pipe from waiting for the
// other end.
int HostFlags(std::uint32_t flags) {
    int hostFlags = O_CLOEXEC | O_NONBLOCK;
    // To empty a file takes the right to write it.
    if (flags & CFile::modeReadWrite || (flags & CFile::modeCreate && !(flags & CFile::modeWrite)))
        hostFlags |= O_RDWR;
    else
        hostFlags |= flags & CFile::modeWrite ? O_WRONLY : O_RDONLY;
    if (flags & CFile::modeCreate) hostFlags |= O_CREAT;
    if (flags & CFile::modeNew) hostFlags |= O_EXCL;
    return hostFlags;
}

bool IsWriting(std::uint32_t flags) {
    return flags & (CFile::modeWrite | CFile::modeReadWrite | CFile::modeCreate);
}

// What an open file must be like, beyond what the host checks itself. 0 when all is well.
int CheckOpenedFile(int file, std::uint32_t flags) {
    struct stat status;
    if (fstat(file, &status) != 0) return errno;
    if (S_ISDIR(status.st_mode)) return EISDIR;
    if (S_ISFIFO(status.st_mode)) return EACCES;
    // Only the opening must not wait.
    if (!S_ISREG(status.st_mode)) fcntl(file, F_SETFL, fcntl(file, F_GETFL) & ~O_NONBLOCK);
    // No write bit for anybody counts as read-only, even where the host would allow the writing,
    // as it does for root: 0444 & 0222 is 0, 0644 & 0222 is not.
    const bool readOnly = (status.st_mode & 0222) == 0;
    if (IsWriting(flags) && readOnly) return EACCES;
    const bool empties = (flags & CFile::modeCreate) && !(flags & CFile::modeNoTruncate);
    if (empties && S_ISREG(status.st_mode) && status.st_size > 0 && ftruncate(file, 0) != 0) return errno;
    return 0;
}

// Keeps the slash: /a/b.tif gives /a/. Without a slash rfind returns npos, npos + 1 wraps to 0,
// and the result is empty.
std::string FolderOfHostPath(const std::string& path) {
    return path.substr(0, path.rfind('/') + 1);
}

// Those characters of a file's name that volumes of other systems refuse.
std::string DoubtfulCharactersOf(const std::string& path) {
    // For a:b?.tif the result is ":?"; it is cut at 16 characters so that the temporary name stays
    // short.
    std::string doubtful = path.substr(path.rfind('/') + 1);
    std::erase_if(doubtful, [](char character) { return !std::strchr("\"*:<>?\\|", character); });
    return doubtful.substr(0, 16);
}

}  // namespace

// If this throws, the destructor doesn't run; Open has closed the descriptor by then.
CFile::CFile(const CString& path, std::uint32_t flags) {
    CFileException error;
    if (!CFile::Open(path, flags, &error)) throw error;
}

// An error of close is lost here, as a destructor can't report it. Whoever wrote and must know
// calls Close first.
CFile::~CFile() {
    if (m_file >= 0) close(m_file);
}

bool CFile::Open(const CString& path, std::uint32_t flags, CFileException* error) {
    TreatSizeLimitAsFullDisk();
    if (m_file >= 0) CFile::Close();
    // Set before the attempt, so that the exception of a failed Open carries the full path too.
    m_path = FullPath(path);
    const std::string host = HostPath(path);
    m_file = Uninterrupted([&] { return open(host.c_str(), HostFlags(flags), 0666); });
    // errno is saved here because the close below may change it.
    int hostError = m_file < 0 ? errno : CheckOpenedFile(m_file, flags);
    if (hostError == 0) return true;
    if (m_file >= 0) close(m_file);
    m_file = -1;
    const std::uint32_t systemError = ErrorOfHostPath(hostError, host);
    SetLastError(systemError);
    if (error) *error = CFileException(systemError, m_path);
    return false;
}

void CFile::Close() {
    // The member is cleared before close can fail, so the descriptor isn't closed a second time
    // after an exception. On Linux it is released even when close reports EINTR.
    const int file = std::exchange(m_file, -1);
    // Network volumes and quotas report only now that what was written has no room.
    if (file >= 0 && close(file) != 0 && errno != EINTR) ThrowHostError();
}

// The host may deliver less than was asked for, so the loop goes on until count is reached or a
// read gives 0. A result below count therefore means the end of the data.
std::size_t CFile::Read(void* destination, std::size_t count) {
    std::size_t done = 0;
    while (done < count) {
        const ssize_t part = Uninterrupted(
            [&] { return read(m_file, static_cast<std::uint8_t*>(destination) + done, count - done); });
        if (part < 0) ThrowHostError();
        if (part == 0) break;
        done += static_cast<std::size_t>(part);
    }
    return done;
}

// Returns only when all bytes are handed over. After an exception a first part may already be in
// the file.
void CFile::Write(const void* source, std::size_t count) {
    for (std::size_t done = 0; done < count;) {
        const ssize_t part = Uninterrupted(
            [&] { return write(m_file, static_cast<const std::uint8_t*>(source) + done, count - done); });
        if (part < 0) ThrowHostError();
        done += static_cast<std::size_t>(part);
    }
}

std::uint64_t CFile::Seek(std::int64_t offset, SeekPosition from) {
    // Indexed by SeekPosition, so the order here must follow the values of that enum, as in the
    // other Seek methods.
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const off_t position = lseek(m_file, offset, origins[from]);
    if (position < 0) {
        // The host answers EINVAL to a position before the beginning, such as -10 from begin; the
        // general table would call that a wrong parameter.
        if (errno == EINVAL) throw CFileException(ERROR_SEEK, m_path);
        ThrowHostError();
    }
    return static_cast<std::uint64_t>(position);
}

std::uint64_t CFile::GetLength() {
    struct stat status;
    if (fstat(m_file, &status) != 0) ThrowHostError();
    return static_cast<std::uint64_t>(status.st_size);
}

// Besides the length this moves the position to the new end. A longer file is filled up with zeros
// by the host.
void CFile::SetLength(std::uint64_t length) {
    if (Uninterrupted([&] { return ftruncate(m_file, static_cast<off_t>(length)); }) != 0) ThrowHostError();
    Seek(static_cast<std::int64_t>(length), begin);
}

void CFile::Flush() {
    // Pipes and devices have nothing to bring to a disk.
    if (fdatasync(m_file) != 0 && errno != EINVAL) ThrowHostError();
}

CString CFile::GetFileName() const {
    const PathParts parts = SplitPath(m_path);
    return parts.name + parts.extension;
}

// Reads errno, so it must follow the failed call with nothing in between that could change it.
void CFile::ThrowHostError() const {
    // Of an open file only the folder can be missing.
    const std::uint32_t systemError = errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorFromHost(errno);
    SetLastError(systemError);
    throw CFileException(systemError, m_path);
}

std::size_t CMemFile::Read(void* destination, std::size_t count) {
    // Seek may have gone beyond the end; the subtraction below would then wrap around.
    if (m_position >= m_bytes.size()) return 0;
    // With 10 bytes, position 8 and a count of 5, two bytes are delivered.
    const std::size_t available = std::min<std::size_t>(count, m_bytes.size() - m_position);
    std::memcpy(destination, m_bytes.data() + m_position, available);
    m_position += available;
    return available;
}

void CMemFile::Write(const void* source, std::size_t count) {
    // Writing nothing after a Seek beyond the end leaves the length as it is.
    if (count == 0) return;
    const std::uint64_t newPosition = m_position + count;
    if (newPosition > m_bytes.size()) {
        // Doubling keeps many small writes cheap.
        if (newPosition > m_bytes.capacity()) m_bytes.reserve(std::max(newPosition, m_bytes.capacity() * 2));
        // This also fills the gap when the position was beyond the old end.
        m_bytes.resize(newPosition);
    }
    std::memcpy(m_bytes.data() + m_position, source, count);
    m_position = newPosition;
}

std::uint64_t CMemFile::Seek(std::int64_t offset, SeekPosition from) {
    const std::uint64_t origins[] = {0, m_position, m_bytes.size()};
    const std::int64_t position = static_cast<std::int64_t>(origins[from]) + offset;
    // Thrown before m_position changes, so a refused Seek leaves the position where it was. There
    // is no upper limit here; a later Write extends the data.
    if (position < 0) throw CFileException(ERROR_SEEK, {});
    return m_position = static_cast<std::uint64_t>(position);
}

CStdioFile::CStdioFile(const CString& path, std::uint32_t flags) {
    CFileException error;
    if (!CStdioFile::Open(path, flags, &error)) throw error;
}

CStdioFile::~CStdioFile() {
    if (m_stream) std::fclose(m_stream);
    // fclose has closed the descriptor along with the stream; the destructor of CFile must not
    // close that number again.
    m_file = -1;
}

bool CStdioFile::Open(const CString& path, std::uint32_t flags, CFileException* error) {
    if (m_stream) CStdioFile::Close();
    if (!CFile::Open(path, flags, error)) return false;
    // Unlike fopen, fdopen with "w" doesn't empty the file, so modeNoTruncate still holds.
    const char* mode = flags & modeReadWrite ? "r+" : flags & modeWrite ? "w" : "r";
    m_stream = fdopen(m_file, mode);
    if (!m_stream) throw std::bad_alloc();
    m_text = !(flags & typeBinary);
    m_direction = Direction::None;
    return true;
}

void CStdioFile::Close() {
    std::FILE* stream = std::exchange(m_stream, nullptr);
    m_file = -1;
    // fclose writes out what is still buffered, so a full disk may show up only here.
    if (stream && std::fclose(stream) != 0) ThrowHostError();
}

// The C library wants a change of position between reading and writing.
void CStdioFile::Turn(Direction direction) {
    if (!m_stream) throw CFileException(ERROR_INVALID_HANDLE, m_path);
    if (m_direction != Direction::None && m_direction != direction && std::fseek(m_stream, 0, SEEK_CUR) != 0)
        ThrowHostError();
    m_direction = direction;
}

std::size_t CStdioFile::Read(void* destination, std::size_t count) {
    Turn(Direction::Reading);
    const std::size_t done = std::fread(destination, 1, count, m_stream);
    // A short count is normal at the end of the file; ferror tells a real failure from that.
    if (done < count && std::ferror(m_stream)) ThrowHostError();
    return done;
}

void CStdioFile::Write(const void* source, std::size_t count) {
    Turn(Direction::Writing);
    if (std::fwrite(source, 1, count, m_stream) != count) ThrowHostError();
}

// Passing the current direction makes Turn check only that the file is open. Afterwards the host
// has the bytes, though not necessarily the disk.
void CStdioFile::WriteBuffered() {
    Turn(m_direction);
    if (std::fflush(m_stream) != 0) ThrowHostError();
}

std::uint64_t CStdioFile::Seek(std::int64_t offset, SeekPosition from) {
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    Turn(m_direction);
    if (fseeko(m_stream, offset, origins[from]) != 0) ThrowHostError();
    // The change of position has just happened, so either direction may follow without another
    // one.
    m_direction = Direction::None;
    return static_cast<std::uint64_t>(ftello(m_stream));
}

// fstat doesn't see the buffer: with 100 bytes in the file and 20 waiting to be appended, the
// answer would be 100 instead of 120.
std::uint64_t CStdioFile::GetLength() {
    WriteBuffered();
    return CFile::GetLength();
}

void CStdioFile::SetLength(std::uint64_t length) {
    WriteBuffered();
    if (ftruncate(m_file, static_cast<off_t>(length)) != 0) ThrowHostError();
    Seek(static_cast<std::int64_t>(length), begin);
}

void CStdioFile::Flush() {
    WriteBuffered();
    CFile::Flush();
}

// A last line without a line end still counts: in text mode "a\r\nb" gives a, then b, then false.
// An empty line gives true with empty text. getc_unlocked takes no lock, so two threads must not
// use the stream at once.
bool CStdioFile::ReadString(CString& line) {
    Turn(Direction::Reading);
    std::string text;
    int character;
    while ((character = getc_unlocked(m_stream)) != EOF && character != '\n')
        text += static_cast<char>(character);
    if (std::ferror(m_stream)) ThrowHostError();
    const bool found = character == '\n' || !text.empty();
    if (m_text && character == '\n' && text.ends_with('\r')) text.pop_back();
    line = std::move(text);
    return found;
}

// In text mode "a\nb" goes out as four bytes; ReadString takes the added character away again.
void CStdioFile::WriteString(const CString& text) {
    CString onDisk = text;
    if (m_text) onDisk.Replace("\n", "\r\n");
    Write(onDisk, static_cast<std::size_t>(onDisk.GetLength()));
}

namespace {

// Those network places of the desktop can't that take a file only from its beginning to its end.
bool CanWriteAfterReading(int file) {
    // For new, empty files only: the test overwrites the first byte and leaves the length at 0.
    // The file position doesn't move, since pwrite and pread take their own.
    char byte = 0;
    return pwrite(file, &byte, 1, 0) == 1 && pread(file, &byte, 1, 0) == 1 &&
           pwrite(file, &byte, 1, 0) == 1 && ftruncate(file, 0) == 0;
}

}  // namespace

// The path is that of a folder, and the flags are ignored: a scratch file is open for both reading
// and writing.
bool CScratchFile::Open(const CString& folder, std::uint32_t, CFileException* error) {
    TreatSizeLimitAsFullDisk();
    if (m_file >= 0) CFile::Close();
    const std::string host = HostPath(folder);
    m_file = open(host.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (m_file < 0) {
        // For volumes that know no files without a name: it is taken away at once.
        std::string name = host + "/.scratch-XXXXXX";
        // mkostemp puts the name it chose into the string itself, and unlink needs that name.
        m_file = mkostemp(name.data(), O_CLOEXEC);
        if (m_file >= 0) unlink(name.c_str());
        // Some network places write no file that has lost its name.
        if (m_file >= 0 && !CanWriteAfterReading(m_file)) close(std::exchange(m_file, -1));
    }
    if (m_file >= 0) {
        // This name leads to the file just as long as the descriptor is open.
        m_path = ProgramPath("/proc/self/fd/" + std::to_string(m_file));
        return true;
    }
    m_path = FullPath(folder);
    const std::uint32_t systemError = ErrorOfHostPath(errno, host);
    SetLastError(systemError);
    if (error) *error = CFileException(systemError, m_path);
    return false;
}

CSafeFile::CSafeFile(const CString& path) {
    CFileException error;
    if (!CSafeFile::Open(path, 0, &error)) throw error;
}

// Without a Commit the target keeps its old content.
CSafeFile::~CSafeFile() {
    Discard();
}

bool CSafeFile::Open(const CString& path, std::uint32_t, CFileException* error) {
    TreatSizeLimitAsFullDisk();
    Discard();
    m_isElsewhere = false;
    m_target = HostPath(path);
    // A link stays one: the file that it names is replaced.
    char* real = realpath(m_target.c_str(), nullptr);
    if (real) m_target = real;
    std::free(real);

    struct stat existing;
    const bool exists = stat(m_target.c_str(), &existing) == 0;
    // Must follow stat directly, as it reads the errno of that call.
    int hostError = !exists && errno == ENAMETOOLONG ? ENAMETOOLONG : 0;
    if (exists && S_ISDIR(existing.st_mode)) hostError = EISDIR;
    // The later rename asks for rights on the folder, not on the file, so without this check a
    // read-only file would be replaced.
    if (exists && (existing.st_mode & 0222) == 0) hostError = EACCES;
    if (m_target.empty()) hostError = ENOENT;
    if (hostError == 0 && !OpenWithoutName() && !OpenWithTemporaryName()) hostError = errno;
    m_path = FullPath(path);
    if (hostError == 0) {
        // The new file takes the place of the old one and so takes over its permissions; a target
        // that doesn't exist yet gets the usual ones.
        if (exists) fchmod(m_file, existing.st_mode & 0777);
        return true;
    }
    const std::uint32_t systemError = ErrorOfHostPath(hostError, m_target);
    SetLastError(systemError);
    if (error) *error = CFileException(systemError, m_path);
    return false;
}

// Nothing of such a file stays behind when the program is killed.
bool CSafeFile::OpenWithoutName() {
    // The file has to be on the target's volume, because neither linkat nor rename works across
    // volumes.
    const std::string folder = FolderOfHostPath(m_target);
    m_file = open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    return m_file >= 0;
}

// For volumes that know no files without a name.
bool CSafeFile::OpenWithTemporaryName() {
    const bool isMade = TakeTemporaryName([this](const char* name) {
        return m_file = open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    });
    // If the volume can't read back what was written, the content goes to a nameless file in the
    // temporary folder. The empty file made here keeps its name in m_temporary, and Commit copies
    // the content into it.
    if (!isMade || CanWriteAfterReading(m_file)) return isMade;
    close(m_file);
    m_file = open(HostPath(GetTemporaryFolder()).c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    m_isElsewhere = true;
    return m_file >= 0;
}

// Copies in parts of 1 MiB. pread takes its own place, so the position of m_file doesn't matter; a
// count of 0 at the end means that the whole file was copied, -1 that a step failed.
void CSafeFile::BringToTemporaryName() {
    const int target = open(m_temporary.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC);
    std::vector<char> part(1 << 20);
    ssize_t count = target < 0 ? -1 : 0;
    for (off_t place = 0; target >= 0 && (count = pread(m_file, part.data(), part.size(), place)) > 0;
         place += count) {
        if (write(target, part.data(), count) != count) {
            count = -1;
            break;
        }
    }
    const bool isWhole = count == 0;
    // The close below could overwrite the errno of the step that failed.
    const int error = errno;
    if (target >= 0 && close(target) != 0 && isWhole) ThrowHostError();
    errno = error;
    if (!isWhole) ThrowHostError();
}

// The function returns a negative number and sets errno on failure. Process number and counter
// keep names apart, and one that is taken leads to the next: /a/x.tif in process 500 tries
// /a/.saving-500-1.tmp, then /a/.saving-500-2.tmp.
bool CSafeFile::TakeTemporaryName(const std::function<int(const char* name)>& take) {
    static std::atomic<std::uint32_t> counter = 0;
    // A volume that refuses the target's name shall do so now, not when the picture is whole.
    const std::string ending = DoubtfulCharactersOf(m_target) + ".tmp";
    int result = -1;
    do {
        m_temporary = FolderOfHostPath(m_target) + ".saving-" + std::to_string(getpid()) + "-" +
                      std::to_string(++counter) + ending;
        result = take(m_temporary.c_str());
    } while (result < 0 && (errno == EEXIST || errno == EINTR));
    // A name left here would make Commit and Discard believe that the file exists.
    if (result < 0) m_temporary.clear();
    return result >= 0;
}

// Call it before Commit, with a path on the same volume. Links are not resolved here as in Open,
// and m_path keeps the name given to Open.
void CSafeFile::SetTarget(const CString& path) {
    m_target = HostPath(path);
}

void CSafeFile::Commit(Existing existing) {
    // Without the flush, a power failure could leave the name with nothing behind it.
    if (m_isElsewhere)
        BringToTemporaryName();
    else if (existing == Existing::Replace)
        Flush();
    // linkat can name an open file through this link in /proc. It doesn't replace an existing
    // file, hence the detour by a temporary name and rename, which swaps the target in one step.
    const std::string openFile = "/proc/self/fd/" + std::to_string(m_file);
    const bool named = !m_temporary.empty() || TakeTemporaryName([&](const char* name) {
        return linkat(AT_FDCWD, openFile.c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
    });
    if (!named) ThrowHostError();
    // Closed before the rename, so that a late write error throws while the old target is still in
    // place. After an exception m_temporary is still set, and Discard removes the file.
    Close();
    const bool renamed = existing == Existing::Replace ? rename(m_temporary.c_str(), m_target.c_str()) == 0
                                                       : RenameToFreeName(m_temporary, m_target);
    if (!renamed) ThrowHostError();
    // The temporary name is used up; Discard has nothing left to delete.
    m_temporary.clear();
    if (existing == Existing::Replace) SyncFolderOf(m_target);
}

// Can be called repeatedly and after Commit. A nameless file vanishes when its descriptor closes,
// one with a temporary name has to be unlinked.
void CSafeFile::Discard() {
    if (m_file >= 0) close(std::exchange(m_file, -1));
    if (!m_temporary.empty()) unlink(m_temporary.c_str());
    m_temporary.clear();
}
