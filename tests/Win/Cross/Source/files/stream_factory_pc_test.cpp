/*
 * Streams, folders and file lists are made through gStreamFactory and compared with what really
 * lies on the disk. The fixture creates the factory anew for each test and sends temporary files
 * to a folder of its own. The last tests use CStreamPC directly: a slow disk is imitated, and a
 * service set up by CServiceDuringFlush must run while the stream waits.
 */
#include "Win/Cross/Source/files/stream_factory_pc.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_pc.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/temporary_file.h"
#include "platform/window/messages/message.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"

using testing::ElementsAre;
using testing::IsEmpty;

// In milliseconds.
static std::atomic<int> s_diskDelay = 0;

// Takes the place of the system's.
extern "C" int fdatasync(int file) {
    // The delay is atomic because the flush may run on another thread than the test that sets it.
    // The real work goes to fsync, since a call of fdatasync would end up here again.
    std::this_thread::sleep_for(std::chrono::milliseconds(s_diskDelay));
    return fsync(file);
}

namespace {

class StreamFactoryPC : public testing::Test {
protected:
    // The separator is set before the first CFileSpec is made, as the paths from m_folder use
    // backslashes.
    StreamFactoryPC() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        CreateStreamFactory();
        // The shared temporary file has one name for all tests that run at the same time.
        setenv("TMPDIR", m_folder.Host("").c_str(), 1);
    }
    ~StreamFactoryPC() override {
        // The folder is a member and so is destroyed after this body, when the factory has already
        // let go of its files.
        unsetenv("TMPDIR");
        ReleaseStreamFactory();
    }

    CFileSpec SpecOf(const char* name) const { return MakeFileSpec(m_folder.Program(name)); }
    std::vector<std::string> NamesIn(const char* folder, const std::vector<std::string>& extensions,
                                     bool filesOnly) const {
        std::vector<std::string> names;
        // Names stay in the order the factory gives, so the ElementsAre checks cover the sorting
        // too.
        for (const CFileSpec& spec : gStreamFactory->ListFiles(SpecOf(folder), extensions, filesOnly)) {
            names.push_back(spec.GetName());
        }
        return names;
    }

    const TemporaryFolder m_folder;
};

TEST_F(StreamFactoryPC, OpensMissingFilesForWritingAndOldOnesWithTheirContents) {
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(SpecOf("new.bin"));
    // The number is stored with its highest byte first, as "ABCD". Replacing the second byte gives
    // "AxCD", which reads back as 0x41784344.
    stream->WriteInt32(0x41424344);
    stream->Seek(1);
    stream->WriteInt8('x');
    EXPECT_EQ(stream->Tell(), 2);
    EXPECT_EQ(stream->GetSize(), 4);
    EXPECT_TRUE(stream->GetFileSpec().IsEqual(SpecOf("new.bin")));
    // The stream is still open here, so what was written must reach the file without waiting for
    // the close.
    EXPECT_EQ(m_folder.Read("new.bin"), "AxCD");

    const std::unique_ptr<CStream> again = gStreamFactory->OpenFileStream(SpecOf("new.bin"));
    EXPECT_EQ(again->ReadInt32(), 0x41784344);
    // Reading past the end gives 0 and doesn't throw.
    EXPECT_EQ(again->ReadInt32(), 0);
}

TEST_F(StreamFactoryPC, ReservesANameOnce) {
    EXPECT_TRUE(gStreamFactory->MakeEmptyFile(SpecOf("picture.qvx")));
    m_folder.Write("picture.qvx", "taken by another program");
    // The name is refused once a file has it, and the contents another program put there stay.
    EXPECT_FALSE(gStreamFactory->MakeEmptyFile(SpecOf("picture.qvx")));
    EXPECT_EQ(m_folder.Read("picture.qvx"), "taken by another program");
}

TEST_F(StreamFactoryPC, TakesTheWriteProtectionOff) {
    m_folder.Write("old.bin", "abc");
    chmod(m_folder.Host("old.bin").c_str(), 0444);
    CFileSpec spec = SpecOf("old.bin");
    // The spec's own flag decides. While it is set, the file can be read but writing throws; once
    // it is cleared, opening lifts the protection from the file on disk.
    spec.SetReadOnly(true);
    EXPECT_EQ(gStreamFactory->OpenFileStream(spec)->ReadInt8(), 'a');
    EXPECT_THROW(gStreamFactory->OpenFileStream(spec)->WriteInt8('x'), CFileException);
    spec.SetReadOnly(false);
    gStreamFactory->OpenFileStream(spec)->WriteInt8('x');
    EXPECT_EQ(m_folder.Read("old.bin"), "xbc");
}

TEST_F(StreamFactoryPC, AStreamOnAFileThatCannotBeOpenedThrowsWhenItIsUsed) {
    // Opening doesn't throw: the failure shows in IsOK and at the first read or write. No file may
    // turn up one folder higher either, as would happen if the missing folder were dropped from
    // the path.
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(SpecOf("missing\\a.bin"));
    EXPECT_FALSE(stream->IsOK());
    EXPECT_THROW(stream->ReadInt32(), CFileException);
    EXPECT_THROW(stream->WriteInt32(1), CFileException);
    EXPECT_FALSE(Exists(SpecOf("missing\\a.bin")));
    EXPECT_FALSE(Exists(SpecOf("a.bin")));
    EXPECT_FALSE(m_folder.Has("a.bin"));
}

TEST_F(StreamFactoryPC, ReadingAFileThatWasJustRenamedMakesNone) {
    CFileSpec spec = SpecOf("renamed.bin");
    // A missing file is normally created on opening; a read-only spec prevents that, so a reader
    // leaves no empty file under the old name.
    spec.SetReadOnly(true);
    EXPECT_FALSE(gStreamFactory->OpenFileStream(spec)->IsOK());
    EXPECT_FALSE(m_folder.Has("renamed.bin"));
}

TEST_F(StreamFactoryPC, ANewTemporaryFileHasNoNameWhereItLies) {
    gStreamFactory->CreateFolder(SpecOf("scans"));
    const CFileSpec beside = GetTemporaryBeside(SpecOf("scans\\a.tif"));
    std::unique_ptr<CStream> first = gStreamFactory->OpenFileStream(beside);
    // The same spec gives a new file each time, which is why the second is still empty after the
    // first is written.
    const std::unique_ptr<CStream> second = gStreamFactory->OpenFileStream(beside);
    first->WriteInt8('x');
    EXPECT_EQ(second->GetSize(), 0);
    EXPECT_THAT(NamesIn("scans", {}, true), IsEmpty());
    // The stream's spec names a symbolic link that leads into the folder. Through it the file can
    // be opened again for as long as the first stream holds it.
    const CFileSpec place = first->GetFileSpec();
    EXPECT_EQ(std::filesystem::read_symlink(HostPath(place.GetFullPath())).parent_path(),
              m_folder.Host("scans"));
    EXPECT_EQ(gStreamFactory->OpenFileStream(place)->ReadInt8(), 'x');
    // With its stream gone the file vanishes, and the link no longer leads anywhere.
    first.reset();
    EXPECT_FALSE(Exists(place));

    // Without a folder of its own, or one that is there, it lies with the program's.
    for (const CFileSpec& spec : {GetTemporaryBeside({}), GetTemporaryBeside(SpecOf("gone\\a.tif"))})
        EXPECT_TRUE(gStreamFactory->OpenFileStream(spec)->IsOK());
}

TEST_F(StreamFactoryPC, TheSharedTemporaryFileStays) {
    const CFileSpec shared("*temp*", 0, 0, false, 0, 0);
    // This stream is closed at the end of the statement, yet the next one finds its byte: unlike
    // the files made beside another, this one keeps its name and contents.
    gStreamFactory->OpenFileStream(shared)->WriteInt8('x');
    const std::unique_ptr<CStream> again = gStreamFactory->OpenFileStream(shared);
    EXPECT_EQ(again->GetFileSpec().GetName(), "QZTemp");
    EXPECT_EQ(again->ReadInt8(), 'x');
}

TEST_F(StreamFactoryPC, GrowsStreamsInMemory) {
    // From a size of 0 the memory must grow to 4000 bytes; the last number starts at 3996, and
    // reading it shows that growth kept the data in place.
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenMemoryStream(0);
    for (int i = 0; i < 1000; ++i)
        stream->WriteInt32(i);
    stream->Seek(4 * 999);
    EXPECT_EQ(stream->ReadInt32(), 999);
    EXPECT_EQ(stream->GetFileSpec().GetFullPath(), "");
}

TEST_F(StreamFactoryPC, ListsTheFilesOfAFolder) {
    for (const char* name : {"a.TIF", "b.qvx", "c.tmp", "d", "e.tiff"})
        m_folder.Write(name, "");
    gStreamFactory->CreateFolder(SpecOf("sub\\deep"));
    m_folder.Write("sub/f.tif", "");
    // Whoever opens a pipe may wait for ever.
    ASSERT_EQ(mkfifo(m_folder.Host("pipe.tif").c_str(), 0600), 0);
    // The pipe has a wanted extension but must be left out, and e.tiff doesn't match "tif".
    EXPECT_THAT(NamesIn("", {"tif", "qvx"}, true), ElementsAre("a.TIF", "b.qvx"));
    // No extensions means all files except c.tmp. The folder appears because filesOnly is false,
    // but what lies in it is not listed.
    EXPECT_THAT(NamesIn("", {}, false), ElementsAre("a.TIF", "b.qvx", "d", "e.tiff", "sub"));
    EXPECT_THAT(NamesIn("missing", {}, false), ElementsAre());
    // Once the application is quitting, the list comes back empty.
    GetApplicationStandIn().quitting = true;
    EXPECT_THAT(NamesIn("", {}, false), ElementsAre());
}

TEST_F(StreamFactoryPC, NamesNoFilesOfAnotherFolderWhenThePathIsLong) {
    // A CFileSpec keeps 259 characters of a path: here those of the parent folder.
    const int parentLength = CFileSpec::GetMaxPathLength() - 1 - m_folder.Program("").GetLength();
    // 100 letters, a separator and parentLength - 101 letters add up to parentLength. Two parts
    // are needed because common file systems don't take so long a name in one piece.
    const std::string parent = std::string(100, 'x') + "\\" + std::string(parentLength - 101, 'y');
    CFileSpec folder = SpecOf("");
    folder.AppendToName(parent);
    folder.AppendToName("Scan 004");
    ASSERT_TRUE(gStreamFactory->CreateFolder(folder));
    // Counting starts at 001 inside the long folder. Were its parent searched instead, the "Scan
    // 004" there would lead to 005.
    ASSERT_TRUE(gStreamFactory->CreateNumberedFolder(folder, "Scan").GetFullPath().ends_with("Scan 001"));
    EXPECT_TRUE(gStreamFactory->CreateNumberedFolder(folder, "Scan").GetFullPath().ends_with("Scan 002"));
    // Two folders lie in it by now, but their paths don't fit into a CFileSpec, so they are left
    // out and not listed under a shortened path.
    EXPECT_TRUE(gStreamFactory->ListFiles(folder, {}, false).empty());
    EXPECT_EQ(MakeFileSpec(folder.GetFullPath() + "\\a.tif").GetFullPath(), "");
}

TEST_F(StreamFactoryPC, ListsNamesThatOtherSystemsHaveNoRoomFor) {
    m_folder.Write("What?.dng", "");
    std::filesystem::create_directory(m_folder.Host("12:30"));
    // Windows forbids "?" and ":" in names, yet existing files must be listed unchanged. Files
    // come before folders, although "12:30" would sort ahead of "What?.dng".
    EXPECT_THAT(NamesIn("", {}, false), ElementsAre("What?.dng", "12:30"));
    EXPECT_TRUE(m_folder.Has("What?.dng"));
}

TEST_F(StreamFactoryPC, NewNamesSuitEverySystem) {
    EXPECT_FALSE(IsLegalName(""));
    // A name that may be listed when it exists is still refused for a new file.
    EXPECT_FALSE(IsLegalName("a?"));
    EXPECT_TRUE(IsLegalName("a"));
}

TEST_F(StreamFactoryPC, NumbersFolders) {
    gStreamFactory->CreateFolder(SpecOf("Scan 001"));
    m_folder.Write("Scan 007.tif", "");
    CFileSpec parent;
    parent.SetPath(m_folder.Program("").String());
    // Files count as well as folders: the highest number in use is the 7 of the .tif, so the new
    // folder gets 008 and not 002.
    const CFileSpec created = gStreamFactory->CreateNumberedFolder(parent, "Scan");
    EXPECT_TRUE(created.IsEqual(SpecOf("Scan 008")));
    EXPECT_TRUE(m_folder.Has("Scan 008"));
    m_folder.Write("file", "");
    // A plain file can't hold a folder, so creation reports failure.
    EXPECT_FALSE(gStreamFactory->CreateFolder(SpecOf("file\\below")));
}

TEST_F(StreamFactoryPC, RemovesFiles) {
    EXPECT_FALSE(gStreamFactory->RemoveFile(SpecOf("a.tif")));
    m_folder.Write("a.tif", "");
    // Write protection must not stop the removal.
    chmod(m_folder.Host("a.tif").c_str(), 0444);
    EXPECT_TRUE(gStreamFactory->RemoveFile(SpecOf("a.tif")));
    EXPECT_FALSE(m_folder.Has("a.tif"));
}

TEST_F(StreamFactoryPC, KnowsPathsAndVolumes) {
    EXPECT_GT(gStreamFactory->GetFreeSpace(SpecOf("")), 0);
    // A folder that doesn't exist has no space to report, and 0 stands for that.
    EXPECT_EQ(gStreamFactory->GetFreeSpace(SpecOf("missing")), 0);
    EXPECT_STREQ(gStreamFactory->GetPathText(SpecOf("a.tif")), m_folder.Program("a.tif"));
}

TEST_F(StreamFactoryPC, RenamesDamagedFilesOnTheApplicationsThread) {
    auto& factory = static_cast<CStreamFactoryPC&>(*gStreamFactory);
    m_folder.Write("a.qvx", "1");
    m_folder.Write("b.qvx", "2");
    m_folder.Write("b.qvx_DAMAGED", "3");
    // Files are only noted here and keep their names until RenameDamagedFiles runs. The message
    // that waits in the queue afterwards is the request for that call, which the test then makes
    // itself.
    factory.AddDamagedFile(SpecOf("a.qvx"));
    factory.AddDamagedFile(SpecOf("b.qvx"));
    factory.AddDamagedFile(SpecOf("missing.qvx"));
    MSG message;
    ASSERT_TRUE(PeekMessage(message, nullptr, 30334, 30334));
    factory.RenameDamagedFiles();
    EXPECT_EQ(m_folder.Read("a.qvx_DAMAGED"), "1");
    // The new name is taken, so neither file is touched and b.qvx stays noted for the next call.
    // The missing file must not hold up the others.
    EXPECT_EQ(m_folder.Read("b.qvx"), "2");
    EXPECT_EQ(m_folder.Read("b.qvx_DAMAGED"), "3");
    // The next time the name may be free.
    std::filesystem::remove(m_folder.Host("b.qvx_DAMAGED"));
    factory.RenameDamagedFiles();
    EXPECT_EQ(m_folder.Read("b.qvx_DAMAGED"), "2");
}

TEST_F(StreamFactoryPC, AnswersNothingForADamagedArchive) {
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenMemoryStream(0);
    // Without a stream a new coder is made, and saving it provides a sound archive to damage.
    gStreamFactory->CreateKeyCoder(nullptr, 0)->SaveToStream(*stream, true);
    stream->Seek(0);
    EXPECT_NE(gStreamFactory->CreateKeyCoder(stream.get(), 0), nullptr);
    stream->Seek(0);
    // Overwriting the first four bytes makes the archive unreadable; the answer is then null and
    // not an exception.
    stream->WriteInt32(5000);
    stream->Seek(0);
    EXPECT_EQ(gStreamFactory->CreateKeyCoder(stream.get(), 0), nullptr);
}

TEST(StreamPC, ServesTheUserWhileASlowDiskTakesAFile) {
    TemporaryFolder folder;
    CStreamPC stream(MakeFileSpec(folder.Program("slow.bin")));
    stream.Write("raw", 3);
    int count = 0;
    // Long enough that the service comes due while the flush is still waiting for the disk.
    s_diskDelay = 200;
    {
        // The service flushes the same stream. Were that flush served too, the function would call
        // itself again and again.
        const CServiceDuringFlush service([&] {
            ++count;
            // What is stored there isn't served in turn.
            stream.Flush();
        });
        stream.Flush();
    }
    EXPECT_GE(count, 1);
    {
        const CServiceDuringFlush service([&] { count = 100; });
        // Time has to pass since the last service, so that a plain Write finds the next one due.
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
        stream.Write("raw", 3);
    }
    EXPECT_EQ(count, 100);
    const int served = count;
    // Both services ended with their blocks, so even a slow flush leaves the count as it was. The
    // delay is cleared afterwards for later tests.
    stream.Flush();
    s_diskDelay = 0;
    EXPECT_EQ(count, served);
}

TEST(StreamPC, ServesTheUserWhileTheDiskStandsStillInTheMidstOfAFile) {
    // Declared before the stream, the flag outlives the file that refers to it.
    std::atomic<bool> isServed = false;
    struct StandingFile : CFile {
        explicit StandingFile(std::atomic<bool>& served) : isServed(served) {}
        void Write(const void*, std::size_t) override {
            // Writing ends as soon as the service has run. Without it the loop gives up after 1000
            // waits of 10 ms, about ten seconds, so the test fails and doesn't hang.
            for (int wait = 0; wait < 1000 && !isServed; ++wait)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        std::atomic<bool>& isServed;
    };
    CStreamPC stream(std::make_unique<StandingFile>(isServed));
    // It must exist before Write begins, as the file stands still until the flag is set.
    const CServiceDuringFlush service([&] { isServed = true; });
    stream.Write("raw", 3);
    EXPECT_TRUE(isServed);
}

}  // namespace
