#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"

class CKeyCoder;

// A file that is being made. Only Commit() gives it its name and the place of an older file, when all of it
// is on the disk; what was not committed is gone with the object.
class CNewFile {
public:
    virtual ~CNewFile() = default;
    virtual CStream& GetStream() = 0;
    // Another name in its folder. One that replaces a file keeps that one's.
    virtual void SetFileSpec(const CFileSpec&) {}
    virtual void Commit() = 0;
};

// Tells a file from the one that was, or will be, under its name.
struct FileVersion {
    std::uint64_t size = 0;
    std::int64_t writeTime = 0;

    bool operator==(const FileVersion&) const = default;
};

// The engine's way to files, folders and keyed archives. What it creates belongs to the caller.
class CStreamFactory {
public:
    virtual ~CStreamFactory() = default;

    // A missing file is made, unless it is only to be read. A stream is there even when the file cannot be
    // opened: then its IsOK() is false, and reading or writing it throws.
    virtual std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) = 0;
    virtual std::unique_ptr<CStream> OpenMemoryStream(std::int32_t growBytes = 0) = 0;
    // Throws when the file cannot be made.
    virtual std::unique_ptr<CNewFile> MakeNewFile(const CFileSpec& spec) = 0;
    virtual bool FileExists(const CFileSpec& spec) = 0;
    // False when the file is there already, if only since a moment, or cannot be made.
    virtual bool MakeEmptyFile(const CFileSpec& spec) {
        return !FileExists(spec) && OpenFileStream(spec)->IsOK();
    }
    // Nothing without a file.
    virtual std::optional<FileVersion> GetFileVersion(const CFileSpec&) { return std::nullopt; }
    // Whether the file would lie at the top of a disk, whose place is an empty folder when it is gone.
    virtual bool IsAtTopOfDisk(const CFileSpec&) { return false; }
    // The same whatever the file is called; 0 without a file.
    virtual std::uint64_t GetFileIndex(const CFileSpec&) { return 0; }
    // Makes or replaces a file. An old one stays as it is until all contents are on the disk. False when the
    // file cannot be opened for writing; throws when something goes wrong later.
    virtual bool WriteFile(const CFileSpec& spec, std::span<const std::uint8_t> contents) = 0;
    // The full path, valid until the calling thread's next call; empty for a path of more than 1022
    // characters.
    virtual const char* GetPathText(const CFileSpec& spec);
    // The path of a file in the "Firmware" folder beside the program.
    virtual std::string GetFirmwarePath(const std::string& name) { return name; }
    // Opens that file, for diagnosis.
    std::unique_ptr<CStream> OpenFirmwareFile(const std::string& name);
    // Opening a read-only file for writing lifts the mark. Who writes unasked looks here first.
    virtual bool IsMarkedReadOnly(const CFileSpec&) { return false; }
    // Also removes a read-only file. False when there was none or it stays.
    virtual bool RemoveFile(const CFileSpec& spec) = 0;
    // False, and nothing changes, when the new name is taken.
    virtual bool RenameFile(const CFileSpec& from, const CFileSpec& to) = 0;
    // Gives the file behind the name "*temp*" a name of its own. It is removed when the program ends at the
    // latest. Nothing when it could not be moved.
    virtual std::optional<CFileSpec> SetTemporaryFileAside() { return std::nullopt; }
    // For CUnfinishedFile.
    virtual void NoteUnfinished(const CFileSpec&) {}
    virtual void ForgetUnfinished(const CFileSpec&) {}
    virtual double GetFreeSpace(const CFileSpec& spec) = 0;
    // Whether a stream threw this because its disk or the user's quota is full.
    virtual bool IsDiskFullError(const std::exception&) const { return false; }
    virtual bool IsTemporaryLocation(const CFileSpec& spec) = 0;
    // The files right in a folder whose extension is one of these ("tif", without a dot), or all files for an
    // empty list; never temporary ones ("tmp"). The folders in it follow unless only files are asked for.
    virtual std::vector<CFileSpec> ListFiles(const CFileSpec& folder,
                                             const std::vector<std::string>& extensions, bool filesOnly) = 0;
    // An archive with what the stream holds, or an empty one without a stream. A byte count of 0 says that
    // the count stands in front of the archive. Null when it cannot be read.
    virtual std::unique_ptr<CKeyCoder> CreateKeyCoder(CStream* stream, std::int32_t byteCount) = 0;
    virtual bool CreateFolder(const CFileSpec& spec) = 0;
    // Makes the folder "base name 008" when 007 is the highest number in the parent.
    virtual CFileSpec CreateNumberedFolder(const CFileSpec& parent, const std::string& baseName) = 0;
};

// Null until the application has made its factory, before any other object of the engine.
extern CStreamFactory* gStreamFactory;
