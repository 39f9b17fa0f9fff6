/*
 * Carries out the engine's file work: opening, replacing, renaming, listing and measuring files
 * and folders. New contents go through a CNewFile, which TryToMakeFile() picks: a CSafeFile where
 * the folder takes new files, otherwise a temporary copy that Commit() writes over the old file.
 * Callers fill the stream first and call Commit() last. Damaged files are queued by whichever
 * thread meets them and renamed on the thread that made the factory.
 */
#include "Win/Cross/Source/files/stream_factory_pc.h"

#include <algorithm>
#include <stdexcept>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/stream_pc.h"
#include "Win/Cross/Source/files/unfinished_files.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/streams/temporary_file.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/folder_search.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/base/thread.h"
#include "platform/base/thread_messages.h"
#include "platform/base/volume.h"

namespace {

constexpr char kSourceFile[] = "Win\\Cross\\Source\\UStreamFactoryPC";
constexpr std::size_t kMaxPathText = 1022;

// The list must hold lower-case extensions without a dot, since only the file's own extension is
// converted. An empty list accepts everything but "tmp", which is refused even when it is listed.
bool HasListedExtension(const CString& name, const std::vector<std::string>& extensions) {
    const std::string extension = LowerCase(GetExtensionAfterDot(name).String());
    if (extension == "tmp") return false;
    return extensions.empty() ||
           std::find(extensions.begin(), extensions.end(), extension) != extensions.end();
}

CFileSpec SpecIn(const CString& folder, const CString& name) {
    CFileSpec spec;
    spec.SetPath(folder.String());
    spec.SetName(name.String());
    return spec;
}

class CNewFilePC : public CNewFile {
public:
    // m_file must stay declared before m_stream: members are set in that order, and once the
    // stream has taken the file, get() would return null.
    explicit CNewFilePC(std::unique_ptr<CSafeFile> file) : m_file(file.get()), m_stream(std::move(file)) {}

    CStream& GetStream() override { return m_stream; }
    void SetFileSpec(const CFileSpec& spec) override { m_file->SetTarget(spec.GetFullPath()); }
    void Commit() override { m_file->Commit(); }

private:
    // The stream's.
    CSafeFile* m_file;
    CStreamPC m_stream;
};

// Collects the new contents in a temporary file.
class COverwrittenFile : public CNewFile {
public:
    explicit COverwrittenFile(std::unique_ptr<CFile> file)
        : m_file(std::move(file)), m_contents(CFileSpec(kNewTemporaryFilePattern, 0, 0, false, 0, 0)) {}

    CStream& GetStream() override { return m_contents; }
    // What needs more room is written first: where there is none, the old contents are still there.
    void Commit() override {
        // With 100 old bytes and 250 new ones, bytes 100 to 250 are written first, then 0 to 100.
        // With 40 new ones the first copy has nothing to do, bytes 0 to 40 are overwritten and
        // SetLength() cuts the rest.
        const std::int64_t oldSize = static_cast<std::int64_t>(m_file->GetLength());
        const std::int64_t size = m_contents.GetSize();
        try {
            CopyPart(std::min(oldSize, size), size);
        } catch (const CFileException&) {
            // Only bytes behind the old end have been written so far, so cutting them off restores
            // the old file.
            m_file->SetLength(oldSize);
            throw;
        }
        // The old bytes are touched only now, when the file has already grown as far as it must.
        CopyPart(0, std::min(oldSize, size));
        m_file->SetLength(size);
        m_file->Flush();
    }

private:
    void CopyPart(std::int64_t start, std::int64_t end) {
        m_contents.Seek(start);
        m_file->Seek(start, CFile::begin);
        std::vector<std::uint8_t> buffer(1 << 20);
        while (start < end) {
            // Pieces of at most 1 MiB keep the count within the 32 bits that Read() takes.
            const auto wanted = std::min<std::int64_t>(end - start, std::ssize(buffer));
            const std::int32_t count = m_contents.Read(buffer.data(), static_cast<std::int32_t>(wanted));
            // Read() may return less than wanted, and the loop then asks for the rest. Nothing at
            // all before the end would repeat forever, so it counts as a read error.
            if (count <= 0) throw CFileException(ERROR_READ_FAULT, m_file->GetFilePath());
            m_file->Write(buffer.data(), static_cast<std::size_t>(count));
            start += count;
        }
    }

    std::unique_ptr<CFile> m_file;
    CStreamPC m_contents;
};

// Null when there is no way to write the file. A folder that takes no new files may still hold one that can
// be written: then there is no other way than to write over it.
std::unique_ptr<CNewFile> TryToMakeFile(const CFileSpec& spec) {
    const CString path = spec.GetFullPath();
    // A read-only mark would keep the old file from being replaced or opened for writing, so it
    // goes before both attempts.
    if (FileOrFolderExists(path)) SetFileReadOnly(path, false);
    auto newFile = std::make_unique<CSafeFile>();
    if (newFile->Open(path)) return std::make_unique<CNewFilePC>(std::move(newFile));
    // Writing over the old file helps only against a refused folder. For other errors the number
    // is left for the caller, as MakeNewFile() puts it into its exception.
    if (GetLastError() != ERROR_ACCESS_DENIED) return nullptr;
    auto oldFile = std::make_unique<CFile>();
    if (oldFile->Open(path, CFile::modeReadWrite | CFile::shareDenyNone))
        return std::make_unique<COverwrittenFile>(std::move(oldFile));
    // That there is no old file is not why the new one failed.
    if (GetLastError() == ERROR_FILE_NOT_FOUND) SetLastError(ERROR_ACCESS_DENIED);
    return nullptr;
}

}  // namespace

// The constructor must run on the application's thread: AddDamagedFile() posts its message to the
// thread noted here.
CStreamFactoryPC::CStreamFactoryPC() : m_applicationThread(GetCurrentThreadId()) {}

std::unique_ptr<CStream> CStreamFactoryPC::OpenFileStream(const CFileSpec& spec) {
    return std::make_unique<CStreamPC>(spec);
}

std::unique_ptr<CStream> CStreamFactoryPC::OpenMemoryStream(std::int32_t growBytes) {
    return std::make_unique<CStreamPC>(std::make_unique<CMemFile>(growBytes > 0 ? growBytes : 1024));
}

bool CStreamFactoryPC::FileExists(const CFileSpec& spec) {
    // A folder of that name does not count, because GetFileVersion() gives nothing for folders.
    return GetFileVersion(spec).has_value();
}

bool CStreamFactoryPC::MakeEmptyFile(const CFileSpec& spec) {
    CFile file;
    return file.Open(spec.GetFullPath(), CFile::modeCreate | CFile::modeNew | CFile::modeWrite);
}

std::optional<FileVersion> CStreamFactoryPC::GetFileVersion(const CFileSpec& spec) {
    FileInformation information;
    // The shared temporary file is known by a pattern that is no path on the disk, so its real
    // place is put in.
    const CString path =
        spec.GetName() == kTemporaryFilePattern ? GetTemporaryStreamPath() : CString(spec.GetFullPath());
    if (!GetFileInformation(path, information) || information.isFolder) return std::nullopt;
    return FileVersion{.size = information.size, .writeTime = information.writeTime};
}

bool CStreamFactoryPC::IsAtTopOfDisk(const CFileSpec& spec) {
    // The question is about the folder that holds the file, not the file itself.
    return IsMountPoint(GetPathFolder(spec.GetFullPath()));
}

std::uint64_t CStreamFactoryPC::GetFileIndex(const CFileSpec& spec) {
    FileInformation information;
    return GetFileInformation(spec.GetFullPath(), information) ? information.fileIndex : 0;
}

bool CStreamFactoryPC::WriteFile(const CFileSpec& spec, std::span<const std::uint8_t> contents) {
    // False means that the file could not be opened for writing. Errors of the stream after that
    // arrive as exceptions, and without Commit() the new contents would not reach an overwritten
    // file.
    const std::unique_ptr<CNewFile> file = TryToMakeFile(spec);
    if (!file) return false;
    file->GetStream().Write(contents.data(), static_cast<std::int32_t>(contents.size()));
    file->Commit();
    return true;
}

std::unique_ptr<CNewFile> CStreamFactoryPC::MakeNewFile(const CFileSpec& spec) {
    std::unique_ptr<CNewFile> file = TryToMakeFile(spec);
    // This relies on TryToMakeFile() leaving the error that matters as the last one.
    if (!file) throw CFileException(GetLastError(), spec.GetFullPath());
    return file;
}

const char* CStreamFactoryPC::GetPathText(const CFileSpec& spec) {
    // The pointer stays good until the same thread calls again; other threads have a text of their
    // own.
    thread_local std::string text;
    text = spec.GetFullPath();
    // A path that is too long becomes empty rather than cut, since a cut one could name another
    // file.
    if (text.size() > kMaxPathText) text.clear();
    return text.c_str();
}

std::string CStreamFactoryPC::GetFirmwarePath(const std::string& name) {
    CFileSpec spec = GetApplicationFolderSpec();
    spec.AppendToName("Firmware");
    spec.AppendToName(name);
    return spec.GetFullPath();
}

bool CStreamFactoryPC::IsMarkedReadOnly(const CFileSpec& spec) {
    const CString path = spec.GetFullPath();
    FileInformation information;
    // The volume is asked only when the file itself is not marked. A file that cannot be found
    // counts as not marked.
    return GetFileInformation(path, information) && (information.isReadOnly || IsVolumeReadOnly(path));
}

bool CStreamFactoryPC::RemoveFile(const CFileSpec& spec) {
    const CString path = spec.GetFullPath();
    if (!FileOrFolderExists(path)) return false;
    // The system refuses to delete a file that is marked read-only.
    SetFileReadOnly(path, false);
    return DeleteFile(path);
}

bool CStreamFactoryPC::RenameFile(const CFileSpec& from, const CFileSpec& to) {
    if (!MoveFile(from.GetFullPath(), to.GetFullPath())) return false;
    KeepNameOnDisk(to.GetFullPath());
    return true;
}

std::optional<CFileSpec> CStreamFactoryPC::SetTemporaryFileAside() {
    const CFileSpec aside = SpecIn(MakeFolderForThisRun(), "Preview.qvx");
    // Once the shared file has moved away, the next stream opened on the temporary name makes a
    // new one.
    if (!MoveFile(GetTemporaryStreamPath(), aside.GetFullPath())) return std::nullopt;
    return aside;
}

void CStreamFactoryPC::NoteUnfinished(const CFileSpec& spec) {
    // A temporary file does not lie at its specification's full path, so noting that path would
    // point to the wrong place. ForgetUnfinished() leaves out the same files.
    if (!spec.IsTempFile()) NoteUnfinishedFile(spec.GetFullPath());
}

void CStreamFactoryPC::ForgetUnfinished(const CFileSpec& spec) {
    if (!spec.IsTempFile()) ForgetUnfinishedFile(spec.GetFullPath());
}

double CStreamFactoryPC::GetFreeSpace(const CFileSpec& spec) {
    // For a temporary file the folder counts, and without one the system's temporary folder, just
    // as CStreamPC chooses the place for a new one.
    const CString place = spec.IsTempFile() ? spec.GetPath() : spec.GetFullPath();
    const CString path = place.IsEmpty() ? GetTemporaryFolder() : place;
    std::uint64_t bytes = 0;
    // 0 also stands for a place that does not exist or cannot be measured.
    if (!FileOrFolderExists(path) || !GetVolumeFreeSpace(path, bytes)) return 0;
    return static_cast<double>(bytes);
}

bool CStreamFactoryPC::IsDiskFullError(const std::exception& failure) const {
    const auto* fileError = dynamic_cast<const CFileException*>(&failure);
    return fileError && fileError->m_cause == CFileException::diskFull;
}

bool CStreamFactoryPC::IsTemporaryLocation(const CFileSpec& spec) {
    if (spec.IsTempFile()) return true;
    const std::string path = LowerCase(spec.GetPath());
    const std::string drive = SplitPath(path).drive.String();
    for (const char* folder : {"\\windows\\temp", "\\winnt\\temp", "\\temp"}) {
        // Only the folder itself matches, not those below it: "C:\Windows\Temp" becomes
        // "c:\windows\temp", which equals the drive "c:" with the first entry.
        if (path == drive + folder) return true;
    }
    // The system's folder ends in a backslash, so the path gets one for the comparison.
    return path + "\\" == LowerCase(GetTemporaryFolder().String());
}

std::vector<CFileSpec> CStreamFactoryPC::ListFiles(const CFileSpec& folder,
                                                   const std::vector<std::string>& extensions,
                                                   bool filesOnly) {
    const CString path = JoinFolder(folder.GetFullPath());
    if (IsAppQuitting() || !FolderExists(path)) return {};
    // Cut, the path would name files in another folder.
    if (SpecIn(path, "").GetPath() != path.String()) return {};

    std::vector<CFileSpec> files;
    std::vector<CFileSpec> folders;
    for (const FoundFile& entry : SearchFolder(path + "*.*")) {
        // A list cut short by quitting is dropped, so that nobody takes it for the whole folder.
        if (IsAppQuitting()) return {};
        const CFileSpec spec = SpecIn(path, entry.name);
        if (entry.isFolder) {
            // Folders pass whatever their extension; the filter and the check for system files
            // apply to files only.
            if (!filesOnly) folders.push_back(spec);
        } else if (!entry.isSystem && HasListedExtension(entry.name, extensions)) {
            files.push_back(spec);
        }
    }
    // Folders come after all files; neither group is sorted here.
    files.insert(files.end(), folders.begin(), folders.end());
    return files;
}

// The handlers cover the whole body, so a failure while the coder reads the stream ends in null.
// Without a stream the coder starts empty.
std::unique_ptr<CKeyCoder> CStreamFactoryPC::CreateKeyCoder(CStream* stream, std::int32_t byteCount) try {
    if (!stream) return std::make_unique<CXmlKeyCoder>();
    return std::make_unique<CXmlKeyCoder>(*stream, byteCount);
} catch (const std::runtime_error&) {
    // The caller goes on without the archive.
    return nullptr;
} catch (...) {
    ReportCurrentException(kSourceFile, __LINE__);
    return nullptr;
}

bool CStreamFactoryPC::CreateFolder(const CFileSpec& spec) {
    // The backslash that JoinFolder() adds matters: for "C:\Shots\Day" without it,
    // CreateFolderTree() would take "Day" for a file and make only "C:\Shots".
    return CreateFolderTree(JoinFolder(spec.GetFullPath()));
}

CFileSpec CStreamFactoryPC::CreateNumberedFolder(const CFileSpec& parent, const std::string& baseName) {
    std::int32_t highest = 0;
    for (const FoundFile& entry : SearchFolder(JoinFolder(parent.GetFullPath()) + "*.*")) {
        // Files count as well as folders, as either would occupy the name.
        UpdateHighestNumber(entry.name.String(), baseName, highest);
    }
    CString name;
    // Gaps are not filled: if the highest number found for "Roll" is 7, the new folder is "Roll
    // 008"; with none it is "Roll 001".
    name.Format("%s %03d", baseName, highest + 1);
    CFileSpec folder = parent;
    folder.AppendToName(name.String());
    CreateFolder(folder);
    return folder;
}

void CStreamFactoryPC::AddDamagedFile(const CFileSpec& spec) {
    // The file must be in the queue before the message is posted, or the handler could run and
    // find nothing.
    m_damagedFiles.Push(spec);
    PostThreadMessage(m_applicationThread, kMessageRenameDamagedFiles);
}

// A file that keeps its name waits until the next one is reported.
void CStreamFactoryPC::RenameDamagedFiles() {
    CFileSpec spec;
    // The count is taken once, because files that fail go back into the queue. With two waiting
    // and one that cannot be renamed, the loop ends after two instead of trying that one forever.
    for (std::int32_t count = m_damagedFiles.Count(); count > 0 && m_damagedFiles.Pop(spec); --count) {
        const CString path = spec.GetFullPath();
        if (!FileOrFolderExists(path)) continue;
        SetFileReadOnly(path, false);
        if (!MoveFile(path, path + "_DAMAGED")) m_damagedFiles.Push(spec);
    }
}

void CreateStreamFactory() {
    // An earlier factory is deleted first, so pointers to it must not be kept across this call.
    ReleaseStreamFactory();
    gStreamFactory = new CStreamFactoryPC;
}

void ReleaseStreamFactory() {
    delete gStreamFactory;
    // With the pointer at null, a second release does nothing.
    gStreamFactory = nullptr;
}
