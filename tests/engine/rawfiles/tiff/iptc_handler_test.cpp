/*
 * Checks that CIPTCHandler keeps texts about a picture by its own rules and carries them through
 * the tags of a TIFF directory and back. The first test uses the handler alone; the others pass
 * tag bytes between handlers and a CImageFileDirectory with Write and Read, and compare texts or,
 * through GetTagBytes, raw bytes. Data sets share one layout: 0x1C, record, number, two bytes of
 * length, value. A directory works on a stream given by pointer, so the stream is declared first
 * and outlives it.
 */
#include "engine/rawfiles/tiff/iptc_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// SeekTagData leaves the stream at the data, so the read has to follow at once. A missing tag
// gives an empty vector, which then fails the comparison.
Bytes GetTagBytes(const CImageFileDirectory& directory, std::uint16_t tag) {
    std::uint32_t size = 0;
    CStream* const stream = directory.SeekTagData(tag, size);
    if (!stream) return {};
    Bytes bytes(size);
    stream->Read(bytes.data(), static_cast<std::int32_t>(size));
    return bytes;
}

TEST(IPTCHandlerTest, KeepsEachKeywordAndTheLastOfTheRest) {
    CIPTCHandler handler;
    // The third keyword repeats the first and is dropped. Two keywords, one caption and one byline
    // make the count of 4.
    for (const char* keyword : {"sea", "sky", "sea"}) {
        handler.AddTag(CTagIPTC(2, CTagIPTC::kKeywords, keyword));
    }
    handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "A"));
    handler.AddTag(CTagIPTC(2, CTagIPTC::kByline, "Somebody"));
    handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "B"));
    EXPECT_EQ(handler.GetCount(), 4);
    EXPECT_EQ(handler.GetTag(CTagIPTC::kKeywords, 1).GetText(), "sky");
    EXPECT_EQ(handler.GetTag(CTagIPTC::kCaption).GetText(), "B");
    EXPECT_EQ(handler.GetTag(CTagIPTC::kCaption, 1), CTagIPTC(2, CTagIPTC::kCaption, ""));
    EXPECT_TRUE(handler.RemoveDataSet(CTagIPTC::kKeywords));
    EXPECT_EQ(handler.GetTag(CTagIPTC::kKeywords).GetText(), "sky");
    EXPECT_FALSE(handler.RemoveDataSet(CTagIPTC::kRightsNotice));
}

TEST(IPTCHandlerTest, WritesThreePlacesThatItReadsAgain) {
    for (const bool bigEndian : {true, false}) {
        CStreamMemory file;
        file.SetBigEndian(bigEndian);
        CImageFileDirectory directory(&file, false);
        CIPTCHandler handler;
        EXPECT_EQ(handler.Write(directory), 0);
        // Even an empty handler writes one data set, number 0 of record 2. Its seven bytes are
        // filled up with a zero to two 32-bit words, and they keep this order in files of either
        // byte order.
        const Bytes words = {0x1C, 2, 0, 0, 2, 0, 4, 0};
        EXPECT_EQ(GetTagBytes(directory, kTagIPTC), words);
        EXPECT_EQ(GetTagBytes(directory, kTagIPTCCopy), words);
        EXPECT_EQ(directory.GetTagType(kTagIPTC), kTiffLong);
        Bytes resource = {'8', 'B', 'I', 'M', 4, 4, 0, 0, 0, 0, 0, 8};
        std::ranges::copy(words, std::back_inserter(resource));
        EXPECT_EQ(GetTagBytes(directory, kTagPhotoshopResources), resource);

        handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "K\xC3\xBCste"));
        // Longer than a data set can be; no character is cut in two.
        std::string notice(32766, 'x');
        // 32766 + 2 makes 32768 bytes, one more than fits. A cut at 32767 would leave half of the
        // last character, so 32766 bytes remain.
        notice += "\xC3\xBC";
        handler.AddTag(CTagIPTC(2, CTagIPTC::kRightsNotice, notice));
        handler.AddTag(CTagIPTC(2, CTagIPTC::kKeywords, std::string("\0\1", 2)));
        EXPECT_EQ(handler.Write(directory), 0);
        CIPTCHandler read;
        // Read replaces what the handler held. The byline goes, and the 4 are caption, notice,
        // keyword and the data set 0 that Write adds.
        read.AddTag(CTagIPTC(2, CTagIPTC::kByline, "forgotten"));
        read.Read(directory);
        EXPECT_EQ(read.GetCount(), 4);
        EXPECT_EQ(read.GetTag(CTagIPTC::kCaption).GetText(), "K\xC3\xBCste");
        EXPECT_EQ(read.GetTag(CTagIPTC::kRightsNotice).GetText(), std::string(32766, 'x'));
        EXPECT_EQ(read.GetTag(CTagIPTC::kKeywords).GetText(), std::string("\0\1", 2));
        // Other programs may have written only the second place.
        directory.RemoveTag(kTagIPTC);
        CIPTCHandler copy;
        copy.Read(directory);
        EXPECT_EQ(copy.GetCount(), 4);
    }
}

TEST(IPTCHandlerTest, ReadsLengthsInEitherOrderFromLittleEndianFiles) {
    // The second form stores its lengths low byte first. Read the other way, 2, 0 would be 512,
    // far more than the 16 bytes of the tag, so only 2 can be meant.
    for (const Bytes& bytes : {Bytes{0x1C, 2, 120, 0, 2, 'A', 'B', 0x1C, 2, 80, 0, 1, 'C', 0, 0, 0},
                               Bytes{0x1C, 2, 120, 2, 0, 'A', 'B', 0x1C, 2, 80, 1, 0, 'C', 0, 0, 0}}) {
        CStreamMemory file;
        file.SetLittleEndian();
        CImageFileDirectory directory(&file, false);
        directory.AddTagData(kTagIPTC, kTiffUndefined, 16, bytes.data());
        CIPTCHandler handler;
        handler.Read(directory);
        EXPECT_EQ(handler.GetTag(CTagIPTC::kCaption).GetText(), "AB");
        EXPECT_EQ(handler.GetTag(CTagIPTC::kByline).GetText(), "C");
    }
}

TEST(IPTCHandlerTest, TakesOverTwoPhotographersInPlaceOfItsOwn) {
    const Bytes bytes{0x1C, 2, 80, 0, 1, 'A', 0x1C, 2, 80, 0, 1, 'B'};
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    directory.AddTagData(kTagIPTC, kTiffUndefined, 12, bytes.data());
    CIPTCHandler other, handler;
    other.Read(directory);
    handler.AddTag(CTagIPTC(2, CTagIPTC::kByline, "own"));
    // Replaces by data set, not text by text: the handler's own byline goes, then A and B both
    // come in. AddTag for each would leave only B.
    handler.AddTagsOf(other);
    EXPECT_EQ(handler.GetTag(CTagIPTC::kByline).GetText(), "A");
    EXPECT_EQ(handler.GetTag(CTagIPTC::kByline, 1).GetText(), "B");
    EXPECT_EQ(handler.GetCount(), 2);
}

TEST(IPTCHandlerTest, KeepsTheOtherResourcesOfAnImageEditor) {
    // Names and contents are filled up to an even length that the length fields do not count: a
    // zero follows the name ab, another the content 1, 2, 3. Skipping by the bare length would
    // miss the next signature.
    const Bytes path = {'8', 'B', 'I', 'M', 7, 208, 2, 'a', 'b', 0, 0, 0, 0, 3, 1, 2, 3, 0};
    const Bytes oldTexts = {'8', 'B', 'I', 'M', 4, 4, 0, 0, 0, 0, 0, 6, 0x1C, 2, 120, 0, 1, 'A'};
    const Bytes angle = {'8', 'B', 'I', 'M', 4, 13, 0, 0, 0, 0, 0, 2, 0, 30};
    const Bytes newTexts = {'8', 'B', 'I', 'M', 4, 4, 0, 0, 0, 0, 0, 8, 0x1C, 2, 0, 0, 2, 0, 4, 0};
    const auto join = [](std::initializer_list<Bytes> resources) {
        Bytes bytes;
        for (const Bytes& resource : resources)
            std::ranges::copy(resource, std::back_inserter(bytes));
        return bytes;
    };
    CStreamMemory file;
    file.SetLittleEndian();
    CImageFileDirectory directory(&file, false);
    const Bytes before = join({path, oldTexts, angle});
    directory.AddTagData(kTagPhotoshopResources, kTiffByte, static_cast<std::uint32_t>(before.size()),
                         before.data());
    // The old texts go from the middle and the new ones are put at the end; the neighbours keep
    // their bytes and their order.
    ASSERT_EQ(CIPTCHandler().Write(directory), 0);
    EXPECT_EQ(GetTagBytes(directory, kTagPhotoshopResources), join({path, angle, newTexts}));

    EXPECT_TRUE(HasPaths(directory));
    directory.AddTagData(kTagPhotoshopResources, kTiffByte, static_cast<std::uint32_t>(angle.size()),
                         angle.data());
    EXPECT_FALSE(HasPaths(directory));
}

TEST(IPTCHandlerTest, TellsOtherProgramsThatTextsAreUtf8) {
    const struct {
        std::string text;
        bool isMarked;
    } cases[] = {{"Kueste", false}, {"K\xC3\xBCste", true}, {"\xE6\xB5\xB7", true}};
    for (const auto& [text, isMarked] : cases) {
        CStreamMemory file;
        CImageFileDirectory directory(&file, false);
        CIPTCHandler handler;
        handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, text));
        handler.Write(directory);
        // ESC % G announces UTF-8 and has to stand before the texts it applies to. It is not
        // counted as a tag when read: the count of 2 below is the caption and data set 0.
        const Bytes mark = {0x1C, 1, 90, 0, 3, 0x1B, '%', 'G'};
        Bytes start = GetTagBytes(directory, kTagIPTC);
        start.resize(mark.size());
        EXPECT_EQ(start == mark, isMarked) << text;
        handler.Read(directory);
        EXPECT_EQ(handler.GetCount(), 2) << text;
        EXPECT_EQ(handler.GetTag(CTagIPTC::kCaption).GetText(), text);
    }
}

TEST(IPTCHandlerTest, MakesOlderTextsUtf8) {
    // The character set that another program has told, and what a byline and a preview of the picture become.
    const struct {
        std::string characterSet;
        std::string byline;
        bool isMarked;
    } cases[] = {
        {"", "J\xC3\xBCrgen", true}, {"\x1B.A", "J\xC3\xBCrgen", true}, {"\x1B-B", "J\xFCrgen", false}};
    constexpr std::uint8_t preview = 202;
    for (const auto& [characterSet, byline, isMarked] : cases) {
        CStreamMemory file;
        CImageFileDirectory directory(&file, false);
        CIPTCHandler older;
        if (!characterSet.empty()) older.AddTag(CTagIPTC(1, 90, characterSet));
        // 0xFC is a letter in Latin-1 but not valid UTF-8 by itself. With no character set named,
        // or with ESC . A, Read turns it into C3 BC; with ESC - B the byte stays as it is.
        older.AddTag(CTagIPTC(2, CTagIPTC::kByline, "J\xFCrgen"));
        older.AddTag(CTagIPTC(2, preview, "\xFF\xD8"));
        older.Write(directory);

        CIPTCHandler handler;
        handler.Read(directory);
        EXPECT_EQ(handler.GetTag(CTagIPTC::kByline).GetText(), byline);
        // The preview is picture data, so the conversion has to pass it by.
        EXPECT_EQ(handler.GetTag(preview).GetText(), "\xFF\xD8");
        handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "K\xC3\xBCste"));
        handler.Write(directory);
        const Bytes start = GetTagBytes(directory, kTagIPTC);
        // Skips the five bytes in front of the first value. Where the byline was not converted,
        // the old character set stays named, as a UTF-8 mark would not fit its 0xFC.
        EXPECT_EQ(std::string(start.begin() + 5, start.begin() + 8), isMarked ? "\x1B%G" : characterSet);
    }
}

TEST(IPTCHandlerTest, KeepsWhatIsInFrontOfDamage) {
    CStreamMemory file;
    CImageFileDirectory directory(&file, false);
    // The second data set is longer than the tag.
    const Bytes bytes = {0x1C, 2, 120, 0, 1, 'A', 0x1C, 2, 80, 0, 9, 'B'};
    directory.AddTagData(kTagIPTC, kTiffUndefined, static_cast<std::uint32_t>(bytes.size()), bytes.data());
    // With 20 more bytes behind the tag, reading nine would succeed in the stream. Only a check
    // against the end of the tag stops the second data set.
    file.Seek(file.GetSize());
    file.Write("more than nine bytes", 20);
    CIPTCHandler handler;
    handler.Read(directory);
    EXPECT_EQ(handler.GetCount(), 1);
    EXPECT_EQ(handler.GetTag(CTagIPTC::kCaption).GetText(), "A");

    directory.AddTagData(kTagIPTC, kTiffUndefined, 8, "no sets.");
    handler.Read(directory);
    EXPECT_EQ(handler.GetCount(), 0);
    // Without such a tag nothing changes.
    handler.AddTag(CTagIPTC(2, CTagIPTC::kCaption, "B"));
    directory.RemoveTag(kTagIPTC);
    handler.Read(directory);
    EXPECT_EQ(handler.GetCount(), 1);
}

}  // namespace
