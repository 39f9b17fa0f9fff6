/*
 * Serves the engine's file calls from a map of shared memory streams, so that code under test
 * needs no disk. Opening a file hands out a thin wrapper around the stored stream, whereas a new
 * file is filled apart and enters the map on Commit. Two paths stand for failures: a locked file
 * and a full disk. As the constructor and destructor swap a global pointer, nested factories must
 * end in the reverse order of their making.
 */
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"

// A stream factory whose files live in memory. It is the engine's factory as long as it lives. A test looks
// at the files by their full paths, and names the one that cannot be written.
class MemoryStreamFactory : public CStreamFactory {
public:
    MemoryStreamFactory() : m_previous(std::exchange(gStreamFactory, this)) {}
    ~MemoryStreamFactory() override { gStreamFactory = m_previous; }

    std::map<std::string, std::shared_ptr<CStreamMemory>> files;
    // Opening this path gives a stream without a file, MakeNewFile throws and WriteFile returns
    // false. Removing and renaming do not look at it.
    std::string lockedFile;
    // Writing to it throws.
    std::string fullFile;

    std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override {
        const std::string path = spec.GetFullPath();
        if (path == lockedFile) return std::make_unique<FileStream>(nullptr);
        // Looking up an unknown path adds it, so merely opening a file creates it empty, and
        // FileExists is true from then on.
        std::shared_ptr<CStreamMemory>& file = files[path];
        if (!file) file = std::make_shared<CStreamMemory>();
        // The position belongs to the shared stream: opening a file again also rewinds the streams
        // already open on it.
        file->Seek(0);
        // The path is compared at each write, so a test can fill the disk while a stream is open.
        // The function holds this factory, which must therefore outlive the stream's writes.
        return std::make_unique<FileStream>(file, [this, path] { return path == fullFile; });
    }
    std::unique_ptr<CStream> OpenMemoryStream(std::int32_t) override {
        return std::make_unique<CStreamMemory>();
    }
    std::unique_ptr<CNewFile> MakeNewFile(const CFileSpec& spec) override {
        if (spec.GetFullPath() == lockedFile) throw std::runtime_error("The file cannot be made.");
        return std::make_unique<NewFile>(*this, spec.GetFullPath());
    }
    bool FileExists(const CFileSpec& spec) override { return files.contains(spec.GetFullPath()); }
    bool WriteFile(const CFileSpec& spec, std::span<const std::uint8_t> contents) override {
        if (spec.GetFullPath() == lockedFile) return false;
        // Puts a new stream in place of the old one; a wrapper that is still open keeps the
        // earlier contents.
        files[spec.GetFullPath()] =
            std::make_shared<CStreamMemory>(std::vector<std::uint8_t>(contents.begin(), contents.end()));
        return true;
    }
    bool RemoveFile(const CFileSpec& spec) override { return files.erase(spec.GetFullPath()) != 0; }
    bool RenameFile(const CFileSpec& from, const CFileSpec& to) override {
        // An existing target is refused, which also covers renaming a file to itself; otherwise
        // the removal below would lose it.
        if (!FileExists(from) || FileExists(to)) return false;
        files[to.GetFullPath()] = files[from.GetFullPath()];
        return RemoveFile(from);
    }
    double GetFreeSpace(const CFileSpec&) override { return 1e9; }
    bool IsTemporaryLocation(const CFileSpec&) override { return false; }
    std::vector<CFileSpec> ListFiles(const CFileSpec&, const std::vector<std::string>&, bool) override {
        return {};
    }
    // Without a stream the coder starts empty. With one it reads byteCount bytes' worth of keys,
    // and a runtime_error on the way becomes a null result, while other exceptions pass through.
    std::unique_ptr<CKeyCoder> CreateKeyCoder(CStream* stream, std::int32_t byteCount) override {
        if (!stream) return std::make_unique<CXmlKeyCoder>();
        try {
            return std::make_unique<CXmlKeyCoder>(*stream, byteCount);
        } catch (const std::runtime_error&) {
            return nullptr;
        }
    }
    bool CreateFolder(const CFileSpec&) override { return true; }
    CFileSpec CreateNumberedFolder(const CFileSpec& parent, const std::string&) override { return parent; }

private:
    class NewFile : public CNewFile {
    public:
        NewFile(MemoryStreamFactory& factory, std::string path)
            : m_factory(factory), m_path(std::move(path)) {}

        CStream& GetStream() override { return *m_file; }
        // Until this call the map keeps whatever it had at the path, so a new file that is dropped
        // uncommitted changes nothing.
        void Commit() override { m_factory.files[m_path] = m_file; }

    private:
        MemoryStreamFactory& m_factory;
        std::string m_path;
        std::shared_ptr<CStreamMemory> m_file = std::make_shared<CStreamMemory>();
    };

    // Like a stream on a file that could not be opened, it throws when it has no file.
    class FileStream : public CStream {
    public:
        explicit FileStream(std::shared_ptr<CStreamMemory> file, std::function<bool()> isFull = {})
            : m_file(std::move(file)), m_isFull(std::move(isFull)) {}

        std::int32_t Read(void* destination, std::int32_t count) override {
            return GetFile().Read(destination, count);
        }
        void Write(const void* source, std::int32_t count) override {
            // Checked before the write, so a full disk leaves the contents untouched. The first
            // test skips an empty function, which would throw an error of its own.
            if (m_isFull && m_isFull()) throw std::runtime_error("The disk is full.");
            GetFile().Write(source, count);
        }
        void Seek(std::int64_t position) override { GetFile().Seek(position); }
        // Tell and GetSize answer -1 without a file, where reading, writing, seeking and setting
        // the length throw.
        std::int64_t Tell() override { return m_file ? m_file->Tell() : -1; }
        void Flush() override {}
        std::int64_t GetSize() override { return m_file ? m_file->GetSize() : -1; }
        void SetLength(std::int64_t length) override { GetFile().SetLength(length); }

    private:
        CStreamMemory& GetFile() const {
            if (!m_file) throw std::runtime_error("The file is not open.");
            return *m_file;
        }

        std::shared_ptr<CStreamMemory> m_file;
        std::function<bool()> m_isFull;
    };

    CStreamFactory* m_previous;
};
