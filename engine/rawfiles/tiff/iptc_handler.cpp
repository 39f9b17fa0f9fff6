/*
 * Carries IPTC texts between a TIFF directory and a list of CTagIPTC. Read() takes the bytes from
 * one of two tags, parses them in the byte order that makes more sense of them, and turns the
 * texts into UTF-8 unless they name another character set. AddTag() and AddTagsOf() change the
 * list in memory. Write() makes one record of the list and stores the same bytes in three places:
 * both IPTC tags and the image editor's resources, whose other entries are copied along.
 */
#include "engine/rawfiles/tiff/iptc_handler.h"

#include <algorithm>
#include <optional>
#include <ranges>

#include "common/older_texts.h"
#include "common/utf8.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr std::uint8_t kMarker = 0x1C;

// Stands in front of texts in UTF-8. Without it other programs take them for texts in their system's code
// page.
constexpr std::uint8_t kEnvelopeRecord = 1;
constexpr std::uint8_t kCharacterSet = 90;
constexpr const char* kUtf8 = "\x1B%G";
constexpr const char* kLatin1 = "\x1B.A";

bool TellsCharacterSet(const CTagIPTC& tag) {
    return tag.GetRecord() == kEnvelopeRecord && tag.GetDataSet() == kCharacterSet;
}

// Of the application record, only a rasterized caption and a preview of the picture are no texts.
bool IsText(const CTagIPTC& tag) {
    constexpr std::uint8_t rasterizedCaption = 125;
    constexpr std::uint8_t firstOfPreview = 200;
    return tag.GetRecord() == CTagIPTC::kApplicationRecord && tag.GetDataSet() != rasterizedCaption &&
           tag.GetDataSet() < firstOfPreview;
}

// Texts from other times and programs become UTF-8, as those are that will be added to them. A character set
// that is neither UTF-8 nor a part of Windows-1252 stays with its texts.
void MakeTextsUtf8(std::vector<CTagIPTC>& tags) {
    // The two known marks go first, so that one left afterwards means a character set unknown
    // here, and the texts stay unconverted. MakeRecord() puts a new mark in front when it is
    // needed.
    std::erase_if(tags, [](const CTagIPTC& tag) {
        return TellsCharacterSet(tag) && (tag.GetText() == kUtf8 || tag.GetText() == kLatin1);
    });
    if (std::ranges::any_of(tags, TellsCharacterSet)) return;
    for (CTagIPTC& tag : tags | std::views::filter(IsText))
        tag.SetText(ToValidUtf8(tag.GetText()));
}

// True when the texts don't tell it themselves.
bool MustTellUtf8(const std::vector<CTagIPTC>& tags) {
    const auto isAscii = [](const CTagIPTC& tag) { return IsAscii(tag.GetText()); };
    const auto isUtf8 = [](const CTagIPTC& tag) { return IsValidUtf8(tag.GetText()); };
    auto texts = tags | std::views::filter(IsText);
    // "Zurich" needs no mark, "Zürich" in UTF-8 does. One text that isn't UTF-8 is enough to leave
    // the mark out, as it would be wrong for that text. An empty list gives false.
    return !std::ranges::all_of(texts, isAscii) && std::ranges::all_of(texts, isUtf8) &&
           std::ranges::none_of(tags, TellsCharacterSet);
}

}  // namespace

void CTagIPTC::Write(CStream& stream) const {
    // Other programs take a length with the highest bit for something else.
    const std::string text = CutText(m_sText, INT16_MAX);
    // Five bytes go before the text, with the length in the byte order of the stream. In
    // big-endian order the UTF-8 mark becomes 1C 01 5A 00 03 1B 25 47.
    stream.WriteUInt8(kMarker);
    stream.WriteUInt8(m_nRecord);
    stream.WriteUInt8(m_nDataSet);
    stream.WriteUInt16(static_cast<std::uint16_t>(text.size()));
    stream.Write(text.data(), static_cast<std::int32_t>(text.size()));
}

bool CTagIPTC::Read(CStream& stream) {
    // The object changes after the whole text has been read, so a failure, thrown or not, leaves
    // it as it was, though the stream may have moved on.
    try {
        if (stream.ReadUInt8() != kMarker) return false;
        const std::uint8_t record = stream.ReadUInt8();
        const std::uint8_t dataSet = stream.ReadUInt8();
        std::string text(stream.ReadUInt16(), '\0');
        const auto size = static_cast<std::int32_t>(text.size());
        if (stream.Read(text.data(), size) != size) return false;
        *this = CTagIPTC(record, dataSet, std::move(text));
        return true;
    } catch (...) {
        return false;
    }
}

void CIPTCHandler::AddTag(const CTagIPTC& tag) {
    if (tag.GetDataSet() == CTagIPTC::kKeywords) {
        if (std::ranges::find(m_Tags, tag) != m_Tags.end()) return;
    } else {
        // Takes away the first tag with this number, whatever its record; further ones stay.
        RemoveDataSet(tag.GetDataSet());
    }
    m_Tags.push_back(tag);
}

void CIPTCHandler::AddTagsOf(const CIPTCHandler& other) {
    std::vector<CTagIPTC> added = other.m_Tags;
    // An empty text in the other handler must not wipe out what is here.
    std::erase_if(added, [](const CTagIPTC& tag) { return tag.GetText().empty(); });
    // A picture may have two photographers: what repeats there stays so.
    for (const CTagIPTC& tag : added)
        while (tag.GetDataSet() != CTagIPTC::kKeywords && RemoveDataSet(tag.GetDataSet())) {
        }
    // A loop of its own after the removals, or the second photographer would remove the first. If
    // A and B are here and C and D are added, C and D remain.
    for (const CTagIPTC& tag : added)
        tag.GetDataSet() == CTagIPTC::kKeywords ? AddTag(tag) : m_Tags.push_back(tag);
}

bool CIPTCHandler::RemoveDataSet(std::uint8_t dataSet) {
    const auto found = std::ranges::find(m_Tags, dataSet, &CTagIPTC::GetDataSet);
    if (found == m_Tags.end()) return false;
    m_Tags.erase(found);
    return true;
}

// The occurrence counts from 0 and goes down at matches alone. A missing tag comes back with an
// empty text, so it can't be told from an empty one.
CTagIPTC CIPTCHandler::GetTag(std::uint8_t dataSet, std::int32_t occurrence) const {
    for (const CTagIPTC& tag : m_Tags) {
        if (tag.GetDataSet() == dataSet && occurrence-- == 0) return tag;
    }
    return CTagIPTC(CTagIPTC::kApplicationRecord, dataSet, "");
}

namespace {

using Bytes = std::vector<std::uint8_t>;

std::optional<Bytes> ReadTagBytes(const CImageFileDirectory& directory, std::uint16_t tag) {
    std::uint32_t size = 0;
    CStream* const stream = directory.SeekTagData(tag, size);
    if (!stream) return std::nullopt;
    // Read() takes a signed 32-bit size, so longer data are cut. Then the vector shrinks to what
    // was really read.
    Bytes bytes(std::min<std::uint32_t>(size, INT32_MAX));
    bytes.resize(stream->Read(bytes.data(), static_cast<std::int32_t>(bytes.size())));
    return bytes;
}

struct DataSets {
    std::vector<CTagIPTC> tags;
    // Nothing but padding follows them.
    bool areWhole = false;
};

DataSets ParseDataSets(Bytes& bytes, bool bigEndian) {
    CStreamDirectMemory data(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
    data.SetBigEndian(bigEndian);
    DataSets sets;
    std::int64_t end = 0;
    // The end moves after a complete data set, so what a failed Read() consumed still counts as
    // rest, which must be zeros for areWhole.
    for (CTagIPTC tag; end < data.GetSize() && tag.Read(data); end = data.Tell())
        sets.tags.push_back(tag);
    sets.areWhole =
        std::all_of(bytes.begin() + end, bytes.end(), [](std::uint8_t byte) { return byte == 0; });
    return sets;
}

}  // namespace

// IPTC is big-endian in any file, but our older little-endian files have the lengths in their own order.
void CIPTCHandler::Read(const CImageFileDirectory& directory) {
    std::optional<Bytes> bytes = ReadTagBytes(directory, kTagIPTC);
    if (!bytes) bytes = ReadTagBytes(directory, kTagIPTCCopy);
    if (!bytes) return;
    DataSets sets = ParseDataSets(*bytes, true);
    if (!directory.IsBigEndian()) {
        DataSets swapped = ParseDataSets(*bytes, false);
        const auto merit = [](const DataSets& read) { return std::pair(read.areWhole, read.tags.size()); };
        // Whole data beat a larger number of tags, and a tie keeps big-endian. A length of 5,
        // stored as 05 00, reads as 1280 in big-endian order and is likely to run past the end.
        if (merit(swapped) > merit(sets)) sets = std::move(swapped);
    }
    m_Tags = std::move(sets.tags);
    // Write() sees by itself what the texts are.
    MakeTextsUtf8(m_Tags);
}

namespace {

// 32-bit words, the last one filled up with zeros.
bool WriteWords(CImageFileDirectory& directory, std::uint16_t tag, const std::vector<std::uint8_t>& bytes) {
    // Ten bytes take 3 words and 2 zeros. No more than 3 zeros are needed, and the literal below
    // has three with its terminator.
    const auto words = static_cast<std::uint32_t>((bytes.size() + 3) / 4);
    CStream* const stream = directory.AddTagBlock(tag, kTiffLong, words);
    if (!stream) return false;
    stream->Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    stream->Write("\0\0", static_cast<std::int32_t>(words * 4 - bytes.size()));
    return true;
}

// An image editor keeps its settings as a row of resources: a signature, a number, a name, a size and the
// data. Name and data are padded to even lengths.
constexpr std::uint32_t kResourceSignature = 0x3842494D;  // 8BIM
constexpr std::uint16_t kIPTCResource = 1028;

// The range starts at the signature and ends before the padding of the data.
struct Resource {
    std::uint16_t number;
    std::int64_t start;
    std::int64_t end;
};

std::vector<Resource> FindResources(const Bytes& resources) {
    std::vector<Resource> found;
    CStreamMemory source(resources);
    for (std::int64_t start = 0; source.ReadUInt32() == kResourceSignature; start = source.Tell()) {
        const std::uint16_t number = source.ReadUInt16();
        const std::int64_t nameLength = source.ReadUInt8();
        // Together with its length byte the padded name is even, so a length of 0 skips 1 byte, 3
        // skips 3, and 4 skips 5.
        source.Seek(source.Tell() + (nameLength | 1));
        const std::int64_t dataStart = source.Tell() + 4;
        const std::int64_t size = source.ReadUInt32();
        // A size that goes past the end stops the search; the resources found before it remain.
        if (dataStart + size > source.GetSize()) break;
        found.push_back({number, start, dataStart + size});
        source.Seek(dataStart + size + size % 2);
    }
    return found;
}

void CopyOtherResources(const Bytes& resources, CStream& target) {
    for (const Resource& resource : FindResources(resources)) {
        if (resource.number == kIPTCResource) continue;
        const auto size = static_cast<std::int32_t>(resource.end - resource.start);
        target.Write(&resources[resource.start], size);
        // What stands before the data is even in length, so an odd size means odd data, whose
        // padding the range leaves out.
        if (size % 2) target.WriteUInt8(0);
    }
}

void WriteIPTCResource(CStream& resources, const Bytes& bytes) {
    resources.WriteUInt32(kResourceSignature);
    resources.WriteUInt16(kIPTCResource);
    // An empty name: the length byte 0 and its padding.
    resources.WriteUInt16(0);
    // The size includes the padding, so 7 bytes are stated as 8.
    resources.WriteUInt32(static_cast<std::uint32_t>(bytes.size() + bytes.size() % 2));
    resources.Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    if (bytes.size() % 2) resources.WriteUInt8(0);
}

bool WriteResources(CImageFileDirectory& directory, const Bytes& bytes) {
    CStreamMemory resources;
    // The former IPTC resource is left out of the copy, and the new one goes to the end.
    CopyOtherResources(ReadTagBytes(directory, kTagPhotoshopResources).value_or(Bytes()), resources);
    WriteIPTCResource(resources, bytes);
    return directory.AddTagData(kTagPhotoshopResources, kTiffByte,
                                static_cast<std::uint32_t>(resources.GetSize()), resources.GetBytes().data());
}

}  // namespace

bool HasPaths(const CImageFileDirectory& directory) {
    constexpr std::uint16_t first = 2000, last = 2998;
    const Bytes resources = ReadTagBytes(directory, kTagPhotoshopResources).value_or(Bytes());
    return std::ranges::any_of(FindResources(resources), [](const Resource& resource) {
        return resource.number >= first && resource.number <= last;
    });
}

std::vector<std::uint8_t> CIPTCHandler::MakeRecord() {
    if (GetTag(CTagIPTC::kRecordVersion).GetText().empty()) {
        // The length is given because the text starts with a zero byte, which would otherwise end
        // it. The tag stays in m_Tags, so this call can change the handler.
        AddTag(CTagIPTC(CTagIPTC::kApplicationRecord, CTagIPTC::kRecordVersion, std::string("\0\4", 2)));
    }
    CStreamMemory data;
    // Must precede the texts it describes. It goes to the output and not into m_Tags, so the need
    // for it is judged anew at each call.
    if (MustTellUtf8(m_Tags)) CTagIPTC(kEnvelopeRecord, kCharacterSet, kUtf8).Write(data);
    for (const CTagIPTC& tag : m_Tags) {
        tag.Write(data);
    }
    return data.GetBytes();
}

std::vector<std::uint8_t> CIPTCHandler::MakeImageResource() {
    CStreamMemory resource;
    WriteIPTCResource(resource, MakeRecord());
    return resource.GetBytes();
}

std::int16_t CIPTCHandler::Write(CImageFileDirectory& directory) {
    const std::vector<std::uint8_t> bytes = MakeRecord();
    // Stops at the first failure, and what was added to the directory before isn't taken back
    // here.
    const bool isWritten = WriteWords(directory, kTagIPTC, bytes) &&
                           WriteWords(directory, kTagIPTCCopy, bytes) && WriteResources(directory, bytes);
    return isWritten ? 0 : -1;
}
