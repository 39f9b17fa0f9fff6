#pragma once

#include "Win/Cross/Source/threads/safe_queue.h"
#include "engine/foundation/streams/stream_factory.h"

// Posted to the application's thread, whose handler calls CStreamFactoryPC::RenameDamagedFiles.
constexpr std::uint32_t kMessageRenameDamagedFiles = 30334;

// Gives the engine the files and folders of this system. The application makes one, on its main thread,
// before it makes anything of the engine.
class CStreamFactoryPC : public CStreamFactory {
public:
    CStreamFactoryPC();

    std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override;
    std::unique_ptr<CStream> OpenMemoryStream(std::int32_t growBytes) override;
    std::unique_ptr<CNewFile> MakeNewFile(const CFileSpec& spec) override;
    bool FileExists(const CFileSpec& spec) override;
    bool MakeEmptyFile(const CFileSpec& spec) override;
    std::optional<FileVersion> GetFileVersion(const CFileSpec& spec) override;
    bool IsAtTopOfDisk(const CFileSpec& spec) override;
    std::uint64_t GetFileIndex(const CFileSpec& spec) override;
    bool WriteFile(const CFileSpec& spec, std::span<const std::uint8_t> contents) override;
    const char* GetPathText(const CFileSpec& spec) override;
    std::string GetFirmwarePath(const std::string& name) override;
    bool IsMarkedReadOnly(const CFileSpec& spec) override;
    bool RemoveFile(const CFileSpec& spec) override;
    bool RenameFile(const CFileSpec& from, const CFileSpec& to) override;
    std::optional<CFileSpec> SetTemporaryFileAside() override;
    void NoteUnfinished(const CFileSpec& spec) override;
    void ForgetUnfinished(const CFileSpec& spec) override;
    double GetFreeSpace(const CFileSpec& spec) override;
    bool IsDiskFullError(const std::exception& failure) const override;
    bool IsTemporaryLocation(const CFileSpec& spec) override;
    std::vector<CFileSpec> ListFiles(const CFileSpec& folder, const std::vector<std::string>& extensions,
                                     bool filesOnly) override;
    std::unique_ptr<CKeyCoder> CreateKeyCoder(CStream* stream, std::int32_t byteCount) override;
    bool CreateFolder(const CFileSpec& spec) override;
    CFileSpec CreateNumberedFolder(const CFileSpec& parent, const std::string& baseName) override;

    // Any thread may report a file that cannot be read; the application's thread then appends "_DAMAGED" to
    // its name, so that nobody tries it again.
    void AddDamagedFile(const CFileSpec& spec);
    void RenameDamagedFiles();

private:
    CSafeQueue<CFileSpec> m_damagedFiles;
    std::uint32_t m_applicationThread;
};

// Make the factory behind gStreamFactory, and delete it.
void CreateStreamFactory();
void ReleaseStreamFactory();
