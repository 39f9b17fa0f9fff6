// TIFF directories: what is written, where it stands in the file, and what is read of it.

#include "engine/rawfiles/tiff/image_file_directory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "engine/foundation/streams/stream_memory.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;

// Copies the bytes without a check of the range, so place + count must not go beyond the end of
// the file.
Bytes GetBytesAt(const CStreamMemory& file, std::size_t place, std::size_t count) {
    const auto begin = file.GetBytes().begin() + static_cast<std::ptrdiff_t>(place);
    return {begin, begin + static_cast<std::ptrdiff_t>(count)};
}

// Counts up from 1 and wraps from 255 to 0, so that a shift by a few bytes shows.
Bytes MakePixels(std::size_t count) {
    Bytes pixels(count);
    std::iota(pixels.begin(), pixels.end(), std::uint8_t{1});
    return pixels;
}

void Write(CStream& stream, const Bytes& bytes) {
    stream.Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
}

TEST(ImageFileDirectoryTest, ReadsTheImageThatItWrote) {
    struct Case {
        std::int32_t mode;
        std::uint16_t samples;
        std::uint16_t bits;
        std::uint16_t photometric;
        std::uint32_t byteCount;
    };
    // 101 x 3 pixels.
    for (const Case& expected : {Case{0, 3, 8, 2, 909}, Case{1, 3, 16, 2, 1818}, Case{2, 1, 8, 1, 303},
                                 Case{3, 1, 1, 1, 39}, Case{4, 4, 8, 5, 1212}, Case{5, 1, 16, 1, 606}}) {
        for (const bool bigEndian : {true, false}) {
            SCOPED_TRACE(expected.mode);
            CStreamMemory file;
            file.SetBigEndian(bigEndian);
            // The number of rows comes before the width, here and in SetImage.
            CImageFileDirectory written(&file, 3, 101, expected.mode, 300, 2);
            ASSERT_TRUE(written.IsWriteOK());
            // Pixels are written right away.
            EXPECT_EQ(file.Tell(), written.GetStripOffset(0));
            Write(file, MakePixels(expected.byteCount));
            EXPECT_EQ(GetBytesAt(file, 0, 8), bigEndian ? (Bytes{'M', 'M', 0, 42, 0, 0, 0, 8})
                                                        : (Bytes{'I', 'I', 42, 0, 8, 0, 0, 0}));

            // The copy is a new stream that was not told the byte order, so the reader must find
            // it in the header.
            CStreamMemory copy(file.GetBytes());
            const CImageFileDirectory read(&copy, true);
            ASSERT_TRUE(read.IsValid());
            EXPECT_EQ(read.IsBigEndian(), bigEndian);
            EXPECT_EQ(read.GetImageWidth(), 101u);
            EXPECT_EQ(read.GetImageLength(), 3u);
            EXPECT_EQ(read.GetOutputMode(), expected.mode);
            EXPECT_EQ(read.GetSamplesPerPixel(), expected.samples);
            EXPECT_EQ(read.GetBitsPerSample(), expected.bits);
            EXPECT_EQ(read.GetPhotometric(), expected.photometric);
            EXPECT_EQ(read.GetStripByteCount(0), expected.byteCount);
            EXPECT_EQ(read.GetXResolution(), 300);
            EXPECT_EQ(read.GetYResolution(), 300);
            EXPECT_EQ(read.GetResolutionUnit(), 2);
        }
    }
}

// Samples of 16 bits lose their two lowest bits: 65535 becomes 16383, and 1000 and 1001 both
// become 250.
TEST(ImageFileDirectoryTest, ReadsRowsAs14BitSamples) {
    for (const bool bigEndian : {true, false}) {
        CStreamMemory file;
        file.SetBigEndian(bigEndian);
        const CImageFileDirectory written(&file, 2, 2, 1, 300, 2);
        file.WriteInt16Array(
            std::array<std::uint16_t, 12>{0, 4, 65535, 32768, 1000, 1001, 7, 8, 9, 10, 11, 12}.data(), 12);
        CImageFileDirectory read(&file, true);
        std::array<std::uint16_t, 6> row{};
        EXPECT_TRUE(read.ReadRow(0, row.data()));
        EXPECT_THAT(row, ElementsAre(0, 1, 16383, 8192, 250, 250));
        // The last argument is the first column to read. From column 1 on, row 1 holds 10, 11 and
        // 12, which become 2, 2 and 3. The other three elements keep what the call before left
        // there.
        EXPECT_TRUE(read.ReadRow(1, row.data(), 1));
        EXPECT_THAT(row, ElementsAre(2, 2, 3, 8192, 250, 250));
        EXPECT_FALSE(read.ReadRow(2, row.data()));
        // The last row is cut.
        file.SetLength(file.GetSize() - 1);
        EXPECT_FALSE(read.ReadRow(1, row.data()));
    }

    CStreamMemory file;
    const CImageFileDirectory written(&file, 1, 3, 2, 72, 1);
    Write(file, {0, 1, 255});
    std::array<std::uint16_t, 3> row{};
    EXPECT_TRUE(CImageFileDirectory(&file, true).ReadRow(0, row.data()));
    // The scale reaches the full range: 255 becomes 16383, where a mere shift by six bits would
    // give 16320.
    EXPECT_THAT(row, ElementsAre(0, 64, 16383));
}

TEST(ImageFileDirectoryTest, WritesSeveralStrips) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    // Two rows in a strip, three strips. That must be known before PrepareStrip, which here runs
    // before SetImage has given the size of the image.
    directory.SetStripCount(2, 3);
    for (std::uint32_t strip = 0; strip < 3; ++strip) {
        // The last strip has one row.
        const std::uint32_t rows = strip < 2 ? 2 : 1;
        CStream* const stream = directory.PrepareStrip(strip, 4 * rows);
        ASSERT_TRUE(stream);
        for (std::uint32_t i = 0; i < 4 * rows; ++i) {
            stream->WriteUInt8(static_cast<std::uint8_t>(10 * strip + i));
        }
    }
    // SetImage must keep the strips that were already filled, and not reserve new room for the
    // pixels.
    ASSERT_TRUE(directory.SetImage(5, 4, 2, 72, 1));
    CImageFileDirectory read(&file, true);
    ASSERT_TRUE(read.IsValid());
    EXPECT_EQ(read.GetStripCount(), 3u);
    std::array<std::uint16_t, 4> row{};
    EXPECT_TRUE(read.ReadRow(3, row.data()));
    // Row 3 is the second row of strip 1, so it starts with 10 * 1 + 4 = 14. The shift takes the
    // 14-bit value back to the 8-bit one.
    EXPECT_EQ(row[0] >> 6, 14);
    EXPECT_TRUE(read.ReadRow(4, row.data()));
    EXPECT_EQ(row[3] >> 6, 23);
    // Strips count from 0, so 3 is behind the last one.
    EXPECT_FALSE(directory.PrepareStrip(3, 4));
}

TEST(ImageFileDirectoryTest, KeepsTagsInOrderAndEachOnce) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    EXPECT_EQ(directory.AddValueTag(50706, 0x00000401, kTiffByte, 4), 0);
    // The result is the index of the entry. The lower tag goes before 50706 and gets index 0 as
    // well.
    EXPECT_EQ(directory.AddValueTag(305, 7, kTiffLong), 0);
    // Three shorts need 6 bytes and do not fit into the four of an entry.
    EXPECT_EQ(directory.AddValueTag(50721, 2, kTiffShort, 3), -1);
    // Replaces the number that was stored under 305, so the count stays at 3 after the next tag.
    EXPECT_TRUE(directory.AddStringTag(305, "Text"));
    EXPECT_TRUE(directory.AddStringTag(306, "abc"));
    EXPECT_EQ(directory.GetTagCount(), 3u);
    EXPECT_EQ(directory.FindTagIndex(305), 0);
    EXPECT_EQ(directory.FindTagIndex(50706), 2);
    // The photometric value is the image's.
    directory.AddValueTag(kTagPhotometric, 32803, kTiffShort);
    // Set aside until there is an image: it appears with SetImage, in place of the value that mode
    // 5 would give by itself.
    EXPECT_FALSE(directory.FindTag(kTagPhotometric));
    directory.SetImage(1, 1, 5, 72, 1);
    EXPECT_EQ(directory.GetTagValue(kTagPhotometric), 32803u);

    const CImageFileDirectory read(&file, true);
    EXPECT_EQ(read.GetString(305), "Text");
    EXPECT_EQ(read.GetString(306), "abc");
    // With its closing zero the text has four bytes, which just fit into the entry.
    EXPECT_FALSE(read.FindTag(306)->IsOutOfLine());
    // Byte 7 is the lowest byte of the directory's place in a big-endian file, which is enough
    // while the directory stands below 256. Two bytes of entry count follow there, then 12 bytes
    // for each entry, whose last four are the value.
    const std::size_t versionEntry = file.GetBytes()[7] + 2 + 12 * read.FindTagIndex(50706);
    // Byte values go into the entry from the lowest byte of the number on, also in a big-endian
    // file: 0x00000401 gives 1, 4, 0, 0.
    EXPECT_EQ(GetBytesAt(file, versionEntry + 8, 4), (Bytes{1, 4, 0, 0}));

    directory.RemoveTag(305);
    EXPECT_FALSE(directory.FindTag(305));
}

TEST(ImageFileDirectoryTest, StoresValuesOfEveryType) {
    for (const bool bigEndian : {true, false}) {
        CStreamMemory file;
        file.SetBigEndian(bigEndian);
        CImageFileDirectory directory(&file, false);
        const double fractions[] = {1, 300, 0, -0.5};
        const std::uint16_t shorts[] = {1, 2, 60000};
        const double doubles[] = {-1.25e100};
        const std::int16_t signedShort = -5;
        // Fractions are handed over as doubles, and AddTagData finds numerator and denominator.
        EXPECT_TRUE(directory.AddTagData(1, kTiffSRational, 4, fractions));
        EXPECT_TRUE(directory.AddTagData(2, kTiffShort, 3, shorts));
        EXPECT_TRUE(directory.AddTagData(3, kTiffDouble, 1, doubles));
        EXPECT_TRUE(directory.AddTagData(4, kTiffSShort, 1, &signedShort));
        // With a count of 0 the length is taken from the text.
        EXPECT_TRUE(directory.AddTagData(5, kTiffAscii, 0, "Five"));
        EXPECT_TRUE(directory.AddTagData(6, kTiffByte, 3, "\1\2\3"));
        EXPECT_TRUE(directory.SetImage(1, 1, 0, 72, 1));

        const CImageFileDirectory read(&file, true);
        std::uint32_t count = 0;
        std::uint16_t type = 0;
        std::array<double, 5> numbers{};
        // The result is the number of values that were copied. The array has room for five, so the
        // last element stays 0.
        EXPECT_EQ(read.GetTagValues(1, count, type, sizeof numbers, numbers.data()), 4);
        EXPECT_THAT(numbers, ElementsAre(1, 300, 0, -0.5, 0));
        std::uint32_t size = 0;
        CStream* const stream = read.SeekTagData(1, size);
        ASSERT_TRUE(stream);
        EXPECT_EQ(size, 32u);
        std::array<std::uint32_t, 8> words{};
        // The denominators are powers of two, and a larger value gets a smaller one so that the
        // numerator fits into 32 bits with its sign: 300 is 300 * 2^21 over 2^21, and -0.5 is
        // -2^28 over 2^29.
        stream->ReadInt32Array(words.data(), 8);
        EXPECT_THAT(words,
                    ElementsAre(1 << 29, 1 << 29, 300 << 21, 1 << 21, 0, 1 << 29, -(1 << 28), 1 << 29));

        std::array<std::uint16_t, 2> two{};
        // The buffer has room for two of the three values. Two are copied, while count still tells
        // how many there are.
        EXPECT_EQ(read.GetTagValues(2, count, type, sizeof two, two.data()), 2);
        EXPECT_EQ(count, 3u);
        EXPECT_THAT(two, ElementsAre(1, 2));
        EXPECT_EQ(read.GetTagValues(3, count, type, sizeof numbers, numbers.data()), 1);
        EXPECT_EQ(numbers[0], -1.25e100);
        std::uint32_t value = 0;
        EXPECT_EQ(read.GetInlineValue(4, type, count, value), 0);
        // The 16 bits of -5 as they stand, without an extension of the sign.
        EXPECT_EQ(value, 0xFFFBu);
        EXPECT_EQ(read.GetInlineValue(6, type, count, value), 0);
        EXPECT_EQ(value, 0x010203u);
        // These values stand outside the entry, so there is no inline value, and the call fails as
        // it does for a missing tag.
        EXPECT_EQ(read.GetInlineValue(2, type, count, value), -1);
        EXPECT_EQ(read.GetTagValues(7, count, type), -1);
        EXPECT_EQ(read.GetString(5), "Five");
    }
}

TEST(ImageFileDirectoryTest, PlacesPrivateTagsBetweenTheArraysAndThePixels) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    // The two are added in reverse and without data. SetImage gives them their places, in the
    // order of the tags.
    directory.AddTagEntry(kTagLastPrivate, kTiffByte, 30, 0);
    directory.AddTagEntry(kTagFirstPrivate, kTiffByte, 11, 0);
    ASSERT_TRUE(directory.SetImage(2, 2, 0, 72, 1));
    // The header, 15 entries, three sample sizes and two resolutions.
    constexpr std::uint32_t afterArrays = 8 + (15 * 12 + 6) + 6 + 16;
    EXPECT_EQ(directory.GetTagValue(kTagFirstPrivate), afterArrays);
    EXPECT_EQ(directory.GetTagValue(kTagLastPrivate), afterArrays + 12);
    EXPECT_EQ(directory.GetStripOffset(0), afterArrays + 42);
}

TEST(ImageFileDirectoryTest, FillsGapsAndKeepsPlaces) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    // Returns the place of the reserved block, or -1 if the data fits into the entry and needs no
    // block.
    const auto reserve = [&](std::uint16_t tag, std::uint32_t size) {
        CStream* const stream = directory.AddTagBlock(tag, kTiffByte, size);
        return stream ? stream->Tell() : -1;
    };
    EXPECT_EQ(reserve(1, 4), -1);
    EXPECT_EQ(reserve(1, 101), 8);
    // The first block ends at 109, and blocks start at even places.
    EXPECT_EQ(reserve(2, 10), 110);
    EXPECT_EQ(reserve(3, 10), 120);
    EXPECT_EQ(reserve(2, 10), 110);
    // It grows: after the last one. The next one finds its old place.
    EXPECT_EQ(reserve(2, 11), 130);
    // The room from 110 to 120 was left by tag 2 when it moved to 130, and ten bytes fill it
    // exactly.
    EXPECT_EQ(reserve(4, 10), 110);
    // Its own place is free with the gap after it.
    directory.RemoveTag(4);
    // Block 1 grows from 101 to 112 bytes without moving: 8 + 112 = 120, where block 3 begins. One
    // byte more would not fit.
    EXPECT_EQ(reserve(1, 112), 8);
    // The file holds what was reserved, though nobody wrote it.
    EXPECT_EQ(file.GetSize(), 141);

    ASSERT_TRUE(directory.SetImage(10, 10, 2, 72, 1));
    const std::uint32_t strip = directory.GetStripOffset(0);
    ASSERT_TRUE(directory.SetImage(10, 10, 2, 300, 2));
    // The new resolution must not move the pixels. The stream stands at the strip after SetImage,
    // so that a caller can write the pixels next.
    EXPECT_EQ(directory.GetStripOffset(0), strip);
    EXPECT_EQ(file.Tell(), strip);
}

// A chain of three images, the first with a sub-image, an Exif directory and a maker note.
void WriteTree(CStreamMemory& file) {
    // The order of the calls matters, because directories and test write through the same stream:
    // AddTagBlock and SetImage leave it where the data belongs, and the Write after them relies on
    // that. The ASSERTs leave this function alone; the calling test goes on.
    CImageFileDirectory root(&file, false);
    // A large block that is removed at the end, which leaves a gap of 3000 bytes for the
    // compaction.
    root.AddTagBlock(50000, kTiffByte, 3000);
    root.AddTagBlock(50001, kTiffByte, 7);
    file.Write("private", 7);
    root.AddValueTag(kTagMakerNoteSafety, 1, kTiffShort);
    CImageFileDirectory* const exif = root.SetChildDirectory(kTagExifDirectory);
    exif->AddStringTag(36867, "2026:12:26 10:00:00");
    CImageFileDirectory* const makerNote = exif->SetChildDirectory(kTagMakerNote);
    makerNote->AddValueTag(1, 77, kTiffLong);
    makerNote->AddStringTag(2, "out of line");
    ASSERT_TRUE(root.SetImage(4, 4, 0, 72, 1));
    Write(file, MakePixels(48));
    for (const std::uint32_t width : {5, 6}) {
        CImageFileDirectory* const subIFD = root.AddSubIFD();
        ASSERT_TRUE(subIFD->SetImage(1, width, 2, 72, 1));
        Write(file, MakePixels(width));
    }
    // AppendDirectory adds at the end of the chain, so a call on the root makes the second image
    // and then the third.
    for (const std::uint32_t width : {7, 8}) {
        ASSERT_TRUE(root.AppendDirectory()->SetImage(1, width, 2, 72, 1));
        Write(file, MakePixels(width));
    }
    // Called on the last directory of the chain, though the tree hangs on the first.
    EXPECT_TRUE(root.GetNext()->GetNext()->WriteFromRoot());
    root.RemoveTag(50000);
    EXPECT_TRUE(root.WriteAll());
}

// Reads the tree anew from the file, so it tests what was stored and not what the writing objects
// still know. It also serves after a compaction, since it compares contents and relations but no
// absolute places.
void ExpectTree(CStreamMemory& file) {
    CImageFileDirectory root(&file, true);
    ASSERT_TRUE(root.IsValid());
    std::uint32_t size = 0;
    ASSERT_TRUE(root.SeekTagData(50001, size));
    EXPECT_EQ(GetBytesAt(file, file.Tell(), size), (Bytes{'p', 'r', 'i', 'v', 'a', 't', 'e'}));
    ASSERT_TRUE(root.GetChild());
    EXPECT_EQ(root.GetChild()->GetString(36867), "2026:12:26 10:00:00");
    const CImageFileDirectory* const makerNote = root.GetChild()->GetChild();
    ASSERT_TRUE(makerNote);
    EXPECT_EQ(makerNote->GetTagValue(1), 77u);
    EXPECT_EQ(makerNote->GetString(2), "out of line");
    EXPECT_EQ(makerNote->GetDepth(), 2);
    // The maker note and all its data are one block, which others may copy.
    EXPECT_EQ(root.GetChild()->GetTagDataSize(kTagMakerNote), 2 * 12 + 6 + 12u);
    // The text follows its directory directly, 30 bytes after its start.
    EXPECT_EQ(makerNote->GetTagValue(2), root.GetChild()->GetTagValue(kTagMakerNote) + 2 * 12 + 6);

    const auto expectImage = [&](const CImageFileDirectory* directory, std::uint32_t width,
                                 std::uint32_t bytes) {
        ASSERT_TRUE(directory);
        EXPECT_TRUE(directory->IsValid());
        EXPECT_EQ(directory->GetImageWidth(), width);
        std::uint32_t byteCount = 0;
        ASSERT_TRUE(directory->SeekStrip(0, byteCount));
        // SeekStrip has put the shared stream at the pixels, so Tell gives their place. Another
        // call on a directory in between could move it.
        EXPECT_EQ(GetBytesAt(file, file.Tell(), byteCount), MakePixels(bytes));
    };
    expectImage(&root, 4, 48);
    ASSERT_EQ(root.GetSubIFDCount(), 2u);
    expectImage(root.GetSubIFD(0), 5, 5);
    expectImage(root.GetSubIFD(1), 6, 6);
    EXPECT_FALSE(root.GetSubIFD(2));
    expectImage(root.GetNext(), 7, 7);
    expectImage(root.GetNext()->GetNext(), 8, 8);
    EXPECT_FALSE(root.GetNext()->GetNext()->GetNext());
}

TEST(ImageFileDirectoryTest, KeepsTheTreeThroughWritingAndCompaction) {
    for (const bool bigEndian : {true, false}) {
        CStreamMemory file;
        file.SetBigEndian(bigEndian);
        WriteTree(file);
        ExpectTree(file);
        const std::int64_t size = file.GetSize();

        CImageFileDirectory root(&file, true);
        // Any directory of the chain may start it; the whole file is compacted.
        const std::uint32_t newSize = root.GetNext()->Compact();
        // Most of the 3000 bytes of the removed block must be gone.
        EXPECT_LT(newSize, size - 2900);
        EXPECT_EQ(file.GetSize(), newSize);
        ExpectTree(file);
        // Without gaps it only cuts what is after the last block.
        file.SetLength(newSize + 1000);
        // The result 0 means that no block was moved. The file is still cut to its old end.
        EXPECT_EQ(root.Compact(), 0u);
        EXPECT_EQ(file.GetSize(), newSize);
        ExpectTree(file);
    }
}

// Room that was reserved for later may go beyond the end of an older file.
TEST(ImageFileDirectoryTest, CompactionKeepsABlockThatEndsBehindTheFile) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    directory.AddTagBlock(50000, kTiffByte, 1000);
    ASSERT_TRUE(directory.SetImage(1, 8, 2, 72, 1));
    Write(file, MakePixels(8));
    CStream* const stream = directory.AddTagBlock(50001, kTiffByte, 5000);
    // Taken before the write, while the stream stands at the start of the block.
    const std::int64_t end = stream->Tell() + 7;
    stream->Write("setting", 7);
    directory.RemoveTag(50000);
    ASSERT_TRUE(directory.WriteAll());
    // Cut after WriteAll, so the entry on file names 5000 bytes while just seven of them are
    // there.
    file.SetLength(end);

    EXPECT_GT(directory.Compact(), 0u);
    std::uint32_t size = 0;
    const CImageFileDirectory read(&file, true);
    // The entry keeps the full size, and the seven bytes have moved with their block.
    ASSERT_TRUE(read.SeekTagData(50001, size));
    EXPECT_EQ(size, 5000u);
    EXPECT_EQ(GetBytesAt(file, file.Tell(), 7), (Bytes{'s', 'e', 't', 't', 'i', 'n', 'g'}));
}

// Captures add their previews in this way, and close the file without writing the directories once more.
TEST(ImageFileDirectoryTest, FindsImagesThatWereAddedOneAfterTheOther) {
    CStreamMemory file;
    // Its pixels come later.
    static_cast<void>(CImageFileDirectory(&file, 3000, 4000, 1, 72, 1));
    {
        // The directories are gone at the end of this block, and WriteAll is not called.
        // AppendDirectory and SetImage must therefore have linked the new images into the chain by
        // themselves.
        CImageFileDirectory root(&file, true);
        ASSERT_TRUE(root.IsValid());
        for (const std::uint32_t width : {5, 6}) {
            CImageFileDirectory* const preview = root.AppendDirectory();
            ASSERT_TRUE(preview->SetImage(1, width, 2, 72, 1));
            // After SetImage the strip has its place, and PrepareStrip returns the stream standing
            // there.
            Write(*preview->PrepareStrip(0, width), MakePixels(width));
        }
    }
    const CImageFileDirectory root(&file, true);
    ASSERT_TRUE(root.GetNext());
    ASSERT_TRUE(root.GetNext()->GetNext());
    EXPECT_EQ(root.GetNext()->GetNext()->GetImageWidth(), 6u);
}

TEST(ImageFileDirectoryTest, CopiesImages) {
    CStreamMemory source;
    CImageFileDirectory original(&source, false);
    // One row in each of two strips, 6 bytes for two RGB pixels.
    original.SetStripCount(1, 2);
    Write(*original.PrepareStrip(0, 6), {1, 2, 3, 4, 5, 6});
    Write(*original.PrepareStrip(1, 6), {7, 8, 9, 10, 11, 12});
    ASSERT_TRUE(original.SetImage(2, 2, 0, 150, 2));

    CStreamMemory target;
    const CImageFileDirectory copy(&target, original);
    ASSERT_TRUE(copy.IsWriteOK());
    EXPECT_EQ(copy.GetXResolution(), 150);
    std::uint32_t byteCount = 0;
    ASSERT_TRUE(copy.SeekStrip(0, byteCount));
    // The copy joins the two strips into one, so all 12 bytes come from strip 0.
    EXPECT_EQ(GetBytesAt(target, target.Tell(), byteCount), MakePixels(12));

    CImageFileDirectory* const same = original.AppendDirectory();
    // With true the pixels stay where they are, and both directories point at the same strips.
    // That works because they are in the same file.
    EXPECT_TRUE(same->CopyImageFrom(original, true));
    EXPECT_EQ(same->GetStripOffset(1), original.GetStripOffset(1));
}

TEST(ImageFileDirectoryTest, KeepsTheFileWhenAnImageCannotBeWritten) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, 3, 3, 0, 72, 1);
    Write(file, MakePixels(27));
    const Bytes before = file.GetBytes();
    // The three cases are refused for their own reasons: no rows, an unknown mode, and 40000 *
    // 40000 * 3 bytes, which is 4.8 billion and more than a 32-bit offset can reach.
    EXPECT_FALSE(directory.SetImage(0, 3, 0, 72, 1));
    EXPECT_FALSE(directory.SetImage(3, 3, 6, 72, 1));
    // More than 4 GB.
    EXPECT_FALSE(directory.SetImage(40000, 40000, 0, 72, 1));
    EXPECT_EQ(file.GetBytes(), before);
    // Setting the same image again is allowed and must change nothing in the file, the pixels
    // included.
    EXPECT_TRUE(directory.SetImage(3, 3, 0, 72, 1));
    EXPECT_EQ(file.GetBytes(), before);
    EXPECT_FALSE(CImageFileDirectory(&file, 1, 0, 0, 72, 1).IsWriteOK());
}

// --- Other programs' files, and damaged ones ---

// A small big-endian file with one directory at 8. Entries hold tag, type, count and value.
class FileBuilder {
public:
    using Entry = std::array<std::uint32_t, 4>;

    // A grey image of 4 x 2 pixels at 300. A single short is shifted by 16, because the value is
    // written as one 32-bit word and the short belongs in its first half: 4 << 16 gives the bytes
    // 0, 4, 0, 0.
    std::vector<Entry> entries = {{256, 3, 1, 4 << 16}, {257, 3, 1, 2 << 16}, {258, 3, 1, 8 << 16},
                                  {262, 3, 1, 1 << 16}, {273, 4, 1, 300},     {277, 3, 1, 1 << 16},
                                  {279, 4, 1, 8}};
    std::uint32_t next = 0;
    // From place 200 on.
    std::vector<std::uint32_t> words;

    // Replaces an entry with the same tag. The new one goes to the end, so the tags may stand out
    // of order in the file.
    FileBuilder& Set(const Entry& entry) {
        std::erase_if(entries, [&](const Entry& other) { return other[0] == entry[0]; });
        entries.push_back(entry);
        return *this;
    }
    FileBuilder& Remove(std::uint32_t tag) {
        std::erase_if(entries, [&](const Entry& entry) { return entry[0] == tag; });
        return *this;
    }
    CStreamMemory Build() const {
        CStreamMemory file;
        // The star is the 42 of the header, and the octal 10 is the directory's place, 8.
        file.Write("MM\0*\0\0\0\10", 8);
        file.WriteUInt16(static_cast<std::uint16_t>(entries.size()));
        for (const Entry& entry : entries) {
            file.WriteUInt16(static_cast<std::uint16_t>(entry[0]));
            file.WriteUInt16(static_cast<std::uint16_t>(entry[1]));
            file.WriteUInt32(entry[2]);
            file.WriteUInt32(entry[3]);
        }
        file.WriteUInt32(next);
        // The directory must end before this place. Seven entries end at 98, and 15 are the most
        // that fit.
        file.Seek(200);
        file.WriteInt32Array(words.data(), static_cast<std::int32_t>(words.size()));
        // The bytes that were not written, such as the pixels at 300, are zeros.
        file.SetLength(400);
        return CStreamMemory(file.GetBytes());
    }
    bool IsRead() const {
        CStreamMemory file = Build();
        return CImageFileDirectory(&file, true).IsValid();
    }
};

TEST(ForeignTiffTest, ReadsWhatItCanShow) {
    struct Case {
        const char* what;
        FileBuilder file;
        bool isRead;
    };
    // A value such as 300 << 16 | 304 packs two shorts into one entry, here the places of two
    // strips. The width of 70000 is too large for JPEG, which stores it in 16 bits.
    const Case cases[] = {
        {"a plain image", FileBuilder(), true},
        {"LZW compression", FileBuilder().Set({259, 3, 1, 5 << 16}), false},
        {"JPEG compression", FileBuilder().Set({259, 3, 1, 7 << 16}), true},
        {"a width that is too large for JPEG",
         FileBuilder().Set({259, 3, 1, 7 << 16}).Set({256, 4, 1, 70000}), false},
        {"samples of different size", FileBuilder().Set({258, 3, 3, 200}), false},
        {"no photometric value", FileBuilder().Remove(262), false},
        {"grey without a number of samples", FileBuilder().Remove(277), true},
        {"two samples for each pixel", FileBuilder().Set({277, 3, 1, 2 << 16}), false},
        {"two strips without a row count",
         FileBuilder().Set({273, 3, 2, 300 << 16 | 304}).Set({279, 3, 2, 4 << 16 | 4}), false},
        {"two strips",
         FileBuilder()
             .Set({273, 3, 2, 300 << 16 | 304})
             .Set({279, 3, 2, 4 << 16 | 4})
             .Set({278, 3, 1, 1 << 16}),
         true},
        {"no rows in a strip", FileBuilder().Set({278, 3, 1, 0}), false},
        {"more byte counts than strips", FileBuilder().Set({279, 3, 2, 4 << 16 | 4}), false},
        {"colours one after the other",
         FileBuilder().Set({277, 3, 1, 3 << 16}).Set({262, 3, 1, 2 << 16}).Set({284, 3, 1, 2 << 16}), false},
        {"an unknown resolution unit", FileBuilder().Set({296, 3, 1, 4 << 16}), false},
    };
    for (const Case& test : cases) {
        FileBuilder file = test.file;
        // As shorts at place 200 these are 8, 8, 16 and 0. The case with samples of different size
        // points its three sample sizes there.
        file.words = {8 << 16 | 8, 16 << 16};
        EXPECT_EQ(file.IsRead(), test.isRead) << test.what;
    }
}

TEST(ForeignTiffTest, KeepsPagesThatItCannotRead) {
    FileBuilder builder;
    builder.next = 150;
    CStreamMemory file = builder.Build();
    // One entry, which makes no image.
    file.Seek(150);
    // The zeros behind the count serve as the entry.
    file.WriteUInt16(1);
    CImageFileDirectory directory(&file, true);
    ASSERT_TRUE(directory.IsValid());
    ASSERT_TRUE(directory.GetNext());
    EXPECT_FALSE(directory.GetNext()->IsValid());
    // Nobody knows where its pixels are: new blocks go after everything.
    EXPECT_EQ(directory.AddTagBlock(700, kTiffByte, 5)->Tell(), 400);
    // Compaction moves nothing here, since it could lose pixels that it does not know of.
    EXPECT_EQ(directory.Compact(), 0u);
    EXPECT_TRUE(directory.WriteAll());
    EXPECT_EQ(CImageFileDirectory(&file, true).GetNext()->GetTagCount(), 1u);
}

// A GPS directory is not read, and nothing may be written over it.
TEST(ForeignTiffTest, LeavesUnreadDirectoriesAlone) {
    CStreamMemory file = FileBuilder().Set({34853, 4, 1, 200}).Build();
    CImageFileDirectory directory(&file, true);
    // 400 is the end of the file. The free room behind the first directory is not used, as the
    // unread one could have data there.
    EXPECT_EQ(directory.AddTagBlock(700, kTiffByte, 5)->Tell(), 400);
    EXPECT_EQ(directory.Compact(), 0u);
}

// A resolution of another type stands in the entry; it is no place in the file.
TEST(ForeignTiffTest, WritesNothingWhereAResolutionPoints) {
    // As a fraction the entry would hold a place, and 302 lies within the pixels. A long holds the
    // value itself, so nothing may be written to 302 when the directory is written again.
    CStreamMemory file = FileBuilder().Set({282, 4, 1, 302}).Build();
    file.Seek(300);
    Write(file, MakePixels(8));
    CImageFileDirectory directory(&file, true);
    EXPECT_TRUE(directory.AddStringTag(305, "A program"));
    EXPECT_TRUE(directory.Write());
    EXPECT_EQ(GetBytesAt(file, 300, 8), MakePixels(8));
}

TEST(DamagedTiffTest, IsRefused) {
    struct Case {
        const char* what;
        FileBuilder file;
    };
    FileBuilder circle;
    // The next directory is the first one itself.
    circle.next = 8;
    // The strip count 0x40000001 is chosen for its product: times 4 it is 0x100000004, which is
    // just 4 in 32 bits. A size that is computed in 32 bits would seem to fit into the file.
    const Case cases[] = {
        {"a chain in a circle", circle},
        {"an Exif directory that is the image's own", FileBuilder().Set({34665, 4, 1, 8})},
        {"a sub-image that is the image itself", FileBuilder().Set({330, 4, 1, 8})},
        {"more strips than the file has bytes",
         FileBuilder().Set({273, 4, 0x40000001, 200}).Set({279, 4, 0x40000001, 200})},
        {"more sub-images than the file has bytes", FileBuilder().Set({330, 4, 0xFFFFFFFF, 200})},
        {"rows that are longer than the file", FileBuilder().Set({256, 4, 1, 0xFFFFFFFF})},
    };
    for (const Case& test : cases) {
        EXPECT_FALSE(test.file.IsRead()) << test.what;
    }

    // A text goes as far as the file.
    CStreamMemory file = FileBuilder().Set({270, 2, 0xFFFFFFFF, 390}).Build();
    const CImageFileDirectory directory(&file, true);
    EXPECT_TRUE(directory.IsValid());
    // Ten bytes remain from 390 on, all zero, so the text ends at once.
    EXPECT_EQ(directory.GetString(270), "");
}

TEST(DamagedTiffTest, DoesNotGrowByWhatItSaysToHold) {
    // The block would stand at about one billion. The entry is dropped on reading, because keeping
    // it would make the file grow that far when it is written.
    CStreamMemory file = FileBuilder().Set({700, 1, 100, 0x3F000000}).Build();
    CImageFileDirectory directory(&file, true);
    EXPECT_TRUE(directory.IsValid());
    EXPECT_FALSE(directory.FindTag(700));
    EXPECT_TRUE(directory.AddStringTag(305, "A program"));
    EXPECT_TRUE(directory.WriteAll());
    EXPECT_LT(file.GetSize(), 1000);
}

TEST(DamagedTiffTest, CanBeCutAnywhere) {
    CStreamMemory whole;
    WriteTree(whole);
    // Tries each shorter length. A cut may hit the header, a directory, the data of a tag or the
    // pixels, and reading must end in one of two ways: an empty directory, or an image whose rows
    // are there or not.
    for (std::int64_t size = 0; size < whole.GetSize(); ++size) {
        CStreamMemory file(whole.GetBytes());
        file.SetLength(size);
        CImageFileDirectory directory(&file, true);
        if (!directory.IsValid()) {
            // A new directory, which can be written.
            EXPECT_EQ(directory.GetTagCount(), 0u);
            EXPECT_TRUE(file.IsBigEndian());
            continue;
        }
        std::array<std::uint16_t, 12> row{};
        for (std::uint32_t y = 0; y < 4; ++y) {
            // A row has four pixels of three bytes. It must be readable exactly when its last byte
            // is in the file: row 0 needs 12 bytes from the start of the strip, row 3 needs 48.
            const bool isThere = directory.GetStripOffset(0) + 12 * (y + 1) <= size;
            ASSERT_EQ(directory.ReadRow(y, row.data()), isThere) << size;
        }
    }
}

}  // namespace
