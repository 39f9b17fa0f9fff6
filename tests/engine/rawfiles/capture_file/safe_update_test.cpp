// A raw capture file is the photographer's only copy: it must outlive a crash or a full disk at any write.

#include <gtest/gtest.h>

#include <functional>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
const CFileSpec kFile = NamedFile("capture.qvx");

// Lets one of the operations that change a file fail, a write when it is half done. After a crash all later
// ones fail too, so the file stays as a killed process would leave it.
class FailingDisk : public MemoryStreamFactory {
public:
    // The number of the operation that fails, counted from 0 in operations; a negative one lets
    // everything through. Whoever clears operations starts the count anew.
    int failingOperation = -1;
    // When false, the disk works again after the one failure, so whatever the writer does in
    // answer to the exception still reaches the file.
    bool isCrash = false;
    // A letter for each operation: h the header, w another write, f flush, l length.
    std::string operations;
    // Adds up the bytes asked for, not those delivered, so a read past the end counts in full.
    std::int64_t bytesRead = 0;

    Bytes GetBytes() { return files.at(kFile.GetFullPath())->GetBytes(); }
    void SetBytes(const Bytes& bytes) { WriteFile(kFile, bytes); }

    // Streams hold a reference to this disk and write their letters into it, so the disk has to
    // outlive every file object that uses it.
    std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override {
        return std::make_unique<Stream>(*this, MemoryStreamFactory::OpenFileStream(spec));
    }

private:
    struct Stream : CStream {
        FailingDisk& disk;
        std::unique_ptr<CStream> file;

        Stream(FailingDisk& disk, std::unique_ptr<CStream> file) : disk(disk), file(std::move(file)) {}
        // Notes the letter before it may throw, so a failed operation has a number too. Below the
        // failing number nothing else happens; at that number halfDone runs and the exception
        // follows; above it only a crash throws. With failingOperation 2 and "wf" noted so far,
        // the next operation is number 2 and fails.
        void Begin(
            char letter, const std::function<void()>& halfDone = [] {}) {
            const auto number = std::ssize(disk.operations);
            disk.operations += letter;
            if (disk.failingOperation < 0 || number < disk.failingOperation) return;
            if (number == disk.failingOperation) halfDone();
            if (number == disk.failingOperation || disk.isCrash)
                throw std::runtime_error("The disk has failed.");
        }
        void Write(const void* source, std::int32_t count) override {
            // A disk writes its first sector whole or not at all.
            const bool isHeader = Tell() == 0;
            // A failing write of 4000 bytes leaves 2000 in the file, a failing header none. The
            // position alone marks the header: any write at 0 counts as one.
            Begin(isHeader ? 'h' : 'w', [&] { file->Write(source, isHeader ? 0 : count / 2); });
            file->Write(source, count);
        }
        // Doesn't touch the file in memory; its letter is what lets a test check the order of
        // flushes and writes.
        void Flush() override { Begin('f'); }
        // Throws before the length changes, so a failed call leaves the file as long as it was.
        void SetLength(std::int64_t length) override {
            Begin('l');
            file->SetLength(length);
        }
        std::int32_t Read(void* destination, std::int32_t count) override {
            disk.bytesRead += count;
            return file->Read(destination, count);
        }
        void Seek(std::int64_t position) override { file->Seek(position); }
        std::int64_t Tell() override { return file->Tell(); }
        std::int64_t GetSize() override { return file->GetSize(); }
    };
};

// All that a user would miss.
std::string DescribeFile() {
    // A new object reads the stored bytes, so the text can't come from what the updating object
    // still has in memory.
    CRawImageFile file(kFile);
    if (!file.Open(CRawImageFile::kReadOnly) || !file.IsKnownRawFile()) return "unreadable";
    std::string text;
    const auto add = [&](const auto& values) {
        // Only texts made in the same run are compared, which matters because std::hash need not
        // give the same values in another run.
        const std::string_view bytes(reinterpret_cast<const char*>(values.data()),
                                     values.size() * sizeof values[0]);
        text += " " + std::to_string(std::hash<std::string_view>()(bytes));
    };
    std::vector<std::uint16_t> samples(file.GetRawSampleCount());
    file.ReadRawData(samples);
    add(samples);
    for (std::int32_t i = 0; i < file.GetSettingCount(); ++i)
        text += " " + file.GetSetting(i)->GetName();
    text += " " + file.GetIPTCTag(CTagIPTC::kByline).GetText() + (file.IsApproved() ? " approved" : "");
    text += file.ReadBurnoutBuffer() ? " mask" : "";

    std::int32_t width = 0, height = 0;
    Bytes thumbnail(kThumbnailBytes);
    if (file.ReadThumbnail(width, height, thumbnail) == RawFileStatus::kOK) add(thumbnail);
    for (const PreviewDepth depth : {PreviewDepth::k8Bit, PreviewDepth::k16Bit}) {
        // Zeroed again for both depths, so nothing that an earlier read left behind gets into the
        // hash. 1200 samples are room for 20 by 20 pixels of three channels.
        samples.assign(3 * 20 * 20, 0);
        if (file.ReadPreviewImage(samples, depth, width = 20, height = 20) == RawFileStatus::kOK)
            add(samples);
    }
    // The cast makes the product 64 bits wide before it can overflow. If SeekImageData returns
    // null, the zeros stay and are hashed, so their number still shows in the text.
    samples.assign(std::size_t{3} * file.GetWidth() * file.GetHeight(), 0);
    if (CStream* const image = file.SeekImageData())
        image->ReadInt16Array(samples.data(), std::ssize(samples));
    add(samples);
    return text;
}

bool IsOK(RawFileStatus status) {
    return status == RawFileStatus::kOK;
}

// Stores a processed picture of 100 rows: first the size, then the place for the pixels, then the
// pixels, then the save. Without a stream no pixels are written and the status of SaveChanges
// decides. A width of 1000 makes 300000 samples, or 600000 bytes.
bool Process(CRawImageFile& file, std::int32_t width) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
    const std::vector<std::uint16_t> pixels = MakeSamples(3 * width * 100, 5);
    file.SetImageSize(width, 100);
    CStream* const stream = file.PrepareImageData();
    if (stream) stream->WriteInt16Array(pixels.data(), std::ssize(pixels));
    return IsOK(file.SaveChanges());
}

// One way to change the file, as the parameter of SafeUpdateTest. run returns false if the file
// object refuses the change; a failing disk shows as an exception instead. A plain function
// pointer only takes lambdas without captures.
struct Update {
    const char* name;
    bool (*run)(CRawImageFile&);
};

// An entry has to change something that DescribeFile looks at, since the first test demands a
// different text afterwards. A new entry goes through both parameterized tests by itself.
const Update kUpdates[] = {
    {"Settings",
     [](CRawImageFile& file) {
         file.RemoveSetting(0);
         file.InsertSetting(MakeSetting("Third"));
         return IsOK(file.SaveChanges());
     }},
    {"Texts",
     [](CRawImageFile& file) {
         file.SetIPTCTag(2, CTagIPTC::kByline, "Somebody else");
         return IsOK(file.SaveChanges());
     }},
    {"Approval", [](CRawImageFile& file) { return file.SetApproved(true); }},
    {"Thumbnail", [](CRawImageFile& file) { return IsOK(file.WriteThumbnail(4, 3, Bytes(36, 7))); }},
    {"Mask", [](CRawImageFile& file) { return IsOK(file.WriteBurnoutBuffer(CBitMap32Buffer(40, 30))); }},
    {"RawSamples", [](CRawImageFile& file) { return IsOK(file.WriteRawData(MakeSamples(2000, 4))); }},
    {"Preview",
     [](CRawImageFile& file) {
         // 144 samples are 6 by 8 pixels of three channels.
         return IsOK(file.WriteImageLines(PreviewDepth::k8Bit, MakeSamples(144), 6, 8));
     }},
    {"Processing", [](CRawImageFile& file) { return Process(file, 1000); }},
    {"Unprocessing", [](CRawImageFile& file) { return IsOK(file.Unprocess()); }},
};

// GoogleTest finds this by argument lookup, and PrintToStringParamName makes the test's name of
// it. Names must therefore be unique and consist of letters and digits.
void PrintTo(const Update& update, std::ostream* stream) {
    *stream << update.name;
}

class SafeUpdateTest : public testing::TestWithParam<Update> {
protected:
    FailingDisk disk;

    // Starts from a capture that is processed already, so that Unprocessing has a picture to
    // remove and the other updates have one to preserve.
    void SetUp() override {
        TestCapture().Write(kFile);
        CRawImageFile file(kFile);
        ASSERT_TRUE(Process(file, 1001));
    }
    // Clears the letters first, so operation numbers count from the start of this update. The file
    // object is gone when the caller looks at the file, even if an exception ends the update.
    bool Run() {
        disk.operations.clear();
        CRawImageFile file(kFile);
        return GetParam().run(file);
    }
};

TEST_P(SafeUpdateTest, LeavesTheOldFileOrTheNewOneWhereverItFails) {
    const Bytes bytes = disk.GetBytes();
    const std::string before = DescribeFile();
    // An undisturbed run supplies the list of operations and the text of the new file, against
    // which the failing runs are measured.
    ASSERT_TRUE(Run());
    const std::string operations = disk.operations;
    const std::string after = DescribeFile();
    ASSERT_NE(before, after);
    // Nor can a power cut bring the header to the disk before what it leads to, or anything later before it.
    for (std::size_t i = operations.find('h'); i != std::string::npos; i = operations.find('h', i + 1)) {
        // Takes the letter before the header and the one after it: in "wwfhfl" the header is at 3,
        // and the three letters from 2 are "fhf". A header without a flush on both sides doesn't
        // match.
        EXPECT_EQ(operations.substr(i - 1, 3), "fhf");
    }

    // Starting from the same bytes, an update has to repeat the same operations; otherwise the
    // number would hit another operation than the trace says.
    for (int failing = 0; failing < std::ssize(operations); ++failing) {
        for (const bool isCrash : {true, false}) {
            SCOPED_TRACE(operations.substr(0, failing + 1) + (isCrash ? " crash" : " full"));
            disk.SetBytes(bytes);
            disk.failingOperation = failing;
            disk.isCrash = isCrash;
            ASSERT_THROW(Run(), std::runtime_error);
            disk.failingOperation = -1;
            // The first header write decides which file counts, and as it fails it writes nothing.
            // With "wwfhf", failures 0 to 3 must leave the old file and failure 4 the new one.
            const bool isCommitted = failing > static_cast<int>(operations.find('h'));
            ASSERT_EQ(DescribeFile(), isCommitted ? after : before);
            // On a full disk the writer can still cut off what it had appended, so a failure
            // before the header must also give back the old size. After a crash nobody can, and
            // longer files are allowed.
            if (!isCrash && operations.find('h') > std::size_t(failing)) {
                ASSERT_EQ(disk.GetBytes().size(), bytes.size());
            }
        }
    }
}

// The update must return false and leave no letter at all: even a flush or a change of length
// would show in operations.
TEST_P(SafeUpdateTest, NeverWritesAFileThatIsDamagedOrNewer) {
    const Bytes sound = disk.GetBytes();
    CStreamMemory stream(sound);
    const CImageFileDirectory directory(&stream, true);
    const auto changed = [&](std::size_t place, std::uint8_t value) {
        Bytes bytes = sound;
        bytes[place] = value;
        return bytes;
    };
    const std::size_t source = directory.GetTagValue(kTagSourceInfo);
    // Adds up what lies between the start of the source record and the capture record. If that
    // layout changes, this sum must follow, or the case alters some other byte.
    const std::size_t captureRecord = source + 4 + 14 + CDateTime().GetSize(false) + 4;
    Bytes lostSamples = sound;
    stream.Seek(4);
    // Walks the TIFF directory, whose offset is at byte 4 of the file and which starts with a
    // count of two bytes. An entry's value comes 8 bytes in: with a directory at 1000, the first
    // entry is at 1002 and its value at 1010. The loop ends only when it finds kTagRawSamples, so
    // the capture must have that tag.
    for (std::size_t entry = stream.ReadUInt32() + 2;; entry += CTag::kEntryBytes) {
        stream.Seek(entry);
        if (stream.ReadUInt16() != kTagRawSamples) continue;
        std::fill_n(lostSamples.begin() + entry + 8, 4, 0);
        break;
    }
    // Most cases change a single byte of a sound file. Byte 2 belongs to the number 42 that marks
    // a TIFF file; the cut leaves 100 bytes of the first strip.
    const std::pair<const char*, Bytes> cases[] = {
        {"samples without an offset", lostSamples},
        {"no TIFF file", changed(2, 9)},
        {"cut off", Bytes(sound.begin(), sound.begin() + directory.GetStripOffset(0) + 100)},
        {"damaged keyed settings", changed(directory.GetTagValue(kTagKeyedSettings) + 2, 0)},
        {"damaged binary settings", changed(directory.GetTagValue(kTagBinarySettings) + 7, 3)},
        {"a newer setting", changed(directory.GetTagValue(kTagBinarySettings) + 12, 2)},
        {"a damaged source record", changed(source + 2, 0)},
        {"a newer source record", changed(source + 4, 4)},
        {"a newer capture record", changed(captureRecord + 4, 9)},
    };
    for (const auto& [name, bytes] : cases) {
        disk.SetBytes(bytes);
        EXPECT_FALSE(Run()) << name;
        EXPECT_EQ(disk.operations, "") << name;
    }
}

// Both tests run for all nine updates, which makes 18 tests, named after the update without a
// prefix.
INSTANTIATE_TEST_SUITE_P(, SafeUpdateTest, testing::ValuesIn(kUpdates), testing::PrintToStringParamName());

TEST(CaptureFileDiskTest, KeepsNothingOfPixelsWhoseFailureTheCallerCaught) {
    FailingDisk disk;
    TestCapture().Write(kFile);
    const std::string before = DescribeFile();
    CRawImageFile file(kFile);
    file.Open(CRawImageFile::kReadWrite);
    CStream* const stream = file.PrepareRawData(4000);
    // The size is the number that the next operation gets, so exactly the write below fails.
    // isCrash stays false: the disk would accept the later save, and the object itself must
    // remember the failure.
    disk.failingOperation = static_cast<int>(disk.operations.size());
    EXPECT_THROW(stream->Write(Bytes(4000).data(), 4000), std::runtime_error);
    EXPECT_EQ(file.SaveChanges(), RawFileStatus::kFailed);
    file.Close();
    EXPECT_EQ(DescribeFile(), before);
    // Closing has dropped the failed change, so nothing is left to save and the failure doesn't
    // stick to the object.
    EXPECT_EQ(file.SaveChanges(), RawFileStatus::kOK);
}

TEST(CaptureFileDiskTest, LetsOnlyOneObjectWriteAtATime) {
    FailingDisk disk;
    TestCapture().Write(kFile);
    CRawImageFile first(kFile);
    CRawImageFile second(kFile);
    const std::vector<std::uint16_t> samples = MakeSamples(2000, 4);
    first.Open(CRawImageFile::kReadWrite);
    ASSERT_TRUE(IsOK(first.WriteRawData(samples)));
    EXPECT_FALSE(second.SetApproved(true));
    // Being refused as a writer must not keep the second object from reading.
    EXPECT_EQ(second.GetSettingCount(), 2);
    first.Close();
    EXPECT_TRUE(second.SetApproved(true));
    std::vector<std::uint16_t> stored(samples.size());
    // The second object had read the file before the first one was closed. Its own save must build
    // on the samples stored since then and not put the older ones back.
    second.ReadRawData(stored);
    EXPECT_EQ(stored, samples);
}

TEST(CaptureFileDiskTest, DoesNotGrowWithEverySaveAndShrinksWhenUnprocessed) {
    FailingDisk disk;
    TestCapture().Write(kFile);
    const std::size_t firstSize = disk.GetBytes().size();
    CRawImageFile file(kFile);
    // The limit stays the same for all ten saves, so room must be used again: a file growing by
    // 60200 bytes a time would reach it at the tenth.
    for (int i = 0; i < 10; ++i) {
        ASSERT_TRUE(file.SetApproved(i % 2));
        // A second place for both lists of settings.
        EXPECT_LT(disk.GetBytes().size(), firstSize + 602000);
    }
    // 4000 by 100 pixels take 2400000 bytes, so staying within 3000 bytes of the first size below
    // means that Unprocess has given their room back.
    ASSERT_TRUE(Process(file, 4000));
    ASSERT_TRUE(file.SetApproved(true));
    EXPECT_FALSE(file.IsUnprocessedCapture());
    ASSERT_EQ(file.Unprocess(), RawFileStatus::kOK);
    EXPECT_TRUE(file.IsUnprocessedCapture());
    EXPECT_LT(disk.GetBytes().size(), firstSize + 3000);
    EXPECT_EQ(file.Unprocess(), RawFileStatus::kFailed);
}

TEST(CaptureFileDiskTest, ReadsNoRawSamplesForTheBrowser) {
    FailingDisk disk;
    TestCapture(1000, 1000).Write(kFile);
    // Writing the capture may have read something too; only the calls below are to count.
    disk.bytesRead = 0;
    CRawImageFile file(kFile);
    Bytes rgb(kThumbnailBytes);
    std::int32_t width = 0, height = 0;
    bool fromCache = false;
    EXPECT_EQ(file.LoadInfo(), RawFileStatus::kOK);
    EXPECT_EQ(file.GetThumbnailImage(width, height, rgb, fromCache, nullptr), RawFileStatus::kOK);
    // The capture has a million samples, so reading even a small part of them would exceed this.
    EXPECT_LT(disk.bytesRead, 60000);
}

TEST(CaptureFileDiskTest, DoesNotBringBackAFileThatWasDeleted) {
    FailingDisk disk;
    TestCapture().Write(kFile);
    CRawImageFile file(kFile);
    // The file vanishes after the object was made, as when another program deletes it. Opening it
    // for writing must then fail instead of creating an empty file.
    disk.files.clear();
    EXPECT_FALSE(file.SetApproved(true));
    EXPECT_FALSE(CRawImageFile(kFile).IsKnownRawFile());
    EXPECT_TRUE(disk.files.empty());
}

}  // namespace
