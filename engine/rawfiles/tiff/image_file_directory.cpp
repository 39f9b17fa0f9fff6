// The tree and the tags of its directories.

#include "engine/rawfiles/tiff/image_file_directory.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/foundation/streams/stream.h"

// When the header can't be read, whatever was filled in so far is reset and an empty directory on
// the same stream remains.
CImageFileDirectory::CImageFileDirectory(CStream* stream, bool read) : m_pStream(stream) {
    if (stream && read && ReadHeader() == 0) Clear(stream);
}

CImageFileDirectory::CImageFileDirectory(CStream* stream, std::uint32_t length, std::uint32_t width,
                                         std::int32_t outputMode, std::uint16_t resolution,
                                         std::uint16_t unit)
    : m_pStream(stream) {
    SetImage(length, width, outputMode, resolution, unit);
}

CImageFileDirectory::CImageFileDirectory(CStream* stream, CImageFileDirectory& source) : m_pStream(stream) {
    CopyImageFrom(source, false);
}

// The chain can be long, so its directories don't delete each other.
CImageFileDirectory::~CImageFileDirectory() {
    // Each step takes over the rest of the chain before the old neighbour is deleted. With A, B
    // and C in a chain, A first gets C, then B dies with no successor, then C, so the calls never
    // nest deeper.
    while (m_pNext) {
        m_pNext = std::move(m_pNext->m_pNext);
    }
}

// Makes the object as good as new for another stream or place. The chain, the child and the
// sub-directories are owned and get deleted; the parent is only pointed at, so its pointer is just
// set to null.
void CImageFileDirectory::Clear(CStream* stream, std::uint32_t offset) {
    while (m_pNext) {
        m_pNext = std::move(m_pNext->m_pNext);
    }
    m_pStream = stream;
    m_nOffset = offset;
    m_nNextOffset = 0;
    m_pParent = nullptr;
    m_pChild.reset();
    m_nChildTag = 0;
    m_Tags.clear();
    m_nEntryCount = 0;
    m_SubIFDs.clear();
    m_nSubIFDIndex = -1;
    m_bTopLevel = true;
    m_bImage = true;
    m_bDirty = m_bValid = m_bWriteOK = m_bWriting = m_bLostEntries = false;
    m_nImageWidth = m_nImageLength = 0;
    m_nOutputMode = -1;
    m_nSamplesPerPixel = m_nBitsPerSample = m_nPhotometric = 0;
    m_nCompression = kUncompressed;
    m_nSubfileType = 0;
    m_nRowsPerStrip = 0;
    m_Strips.clear();
    m_XResolution = m_YResolution = {};
    m_nResolutionUnit = 0;
    m_sDescription.clear();
    m_sMake.clear();
    m_sModel.clear();
}

// Needs a stream, as the byte order is kept there.
bool CImageFileDirectory::IsBigEndian() const {
    return m_pStream->IsBigEndian();
}

// --- The tree ---

CImageFileDirectory& CImageFileDirectory::GetRoot() {
    // In a chain the parent is the previous directory, so this also walks back along the chain and
    // not only up from sub-directories.
    CImageFileDirectory* directory = this;
    while (directory->m_pParent) {
        directory = directory->m_pParent;
    }
    return *directory;
}

CImageFileDirectory* CImageFileDirectory::GetSubIFD(std::uint32_t index) const {
    return index < m_SubIFDs.size() ? m_SubIFDs[index].get() : nullptr;
}

// Counts all steps to the root, those along a chain included: the third directory of the main
// chain has depth 2.
std::int32_t CImageFileDirectory::GetDepth() const {
    std::int32_t depth = 0;
    for (const CImageFileDirectory* parent = m_pParent; parent; parent = parent->m_pParent) {
        ++depth;
    }
    return depth;
}

// Appends at the end of the chain, whichever member it is called on. The new directory's parent is
// the one before it.
CImageFileDirectory* CImageFileDirectory::AppendDirectory() {
    CImageFileDirectory* last = this;
    while (last->m_pNext) {
        last = last->m_pNext.get();
    }
    last->m_pNext = std::make_unique<CImageFileDirectory>(m_pStream, false);
    last->m_pNext->m_pParent = last;
    return last->m_pNext.get();
}

CImageFileDirectory* CImageFileDirectory::AddSubIFD() {
    // The reference is to the directory, not to the pointer in the vector, so it stays good when
    // the vector grows.
    auto& directory = *m_SubIFDs.emplace_back(std::make_unique<CImageFileDirectory>(m_pStream, false));
    directory.m_pParent = this;
    directory.m_bTopLevel = false;
    // The index is the position in the list: the first one gets 0, as the size is 1 by now.
    directory.m_nSubIFDIndex = static_cast<std::int32_t>(m_SubIFDs.size()) - 1;
    m_bDirty = true;
    return &directory;
}

// The entry's value, and the size of a maker note, are known when the child is written.
CImageFileDirectory* CImageFileDirectory::SetChildDirectory(std::uint16_t tag) {
    // An earlier child is deleted here, and pointers to it become invalid.
    m_pChild = std::make_unique<CImageFileDirectory>(m_pStream, false);
    m_pChild->m_pParent = this;
    m_pChild->m_bTopLevel = tag == 0;
    m_pChild->m_bImage = tag == 0 || tag == kTagSubIFDs;
    m_nChildTag = tag;
    const bool isExif = tag == kTagExifDirectory;
    // An Exif entry is one long, the place of the directory. Any other tag starts with a count of
    // 0.
    AddTagEntry(tag, isExif ? kTiffLong : kTiffUndefined, isExif ? 1 : 0, 0);
    return m_pChild.get();
}

// --- Looking tags up ---

std::int32_t CImageFileDirectory::FindTagIndex(std::uint16_t tag) const {
    // A binary search, which works only while the tags are sorted by number. InsertTag keeps them
    // so.
    const auto found = std::ranges::lower_bound(m_Tags, tag, {}, &CTag::m_nTag);
    return found != m_Tags.end() && found->m_nTag == tag ? static_cast<std::int32_t>(found - m_Tags.begin())
                                                         : -1;
}

// The pointer is good only until a tag is added or removed, since the tags lie in a vector.
const CTag* CImageFileDirectory::FindTag(std::uint16_t tag) const {
    const std::int32_t index = FindTagIndex(tag);
    return index >= 0 ? &m_Tags[index] : nullptr;
}

// For data that lies outside the entry this is its place in the file. A result of 0 may mean a
// missing tag as well as a value of 0.
std::uint32_t CImageFileDirectory::GetTagValue(std::uint16_t number) const {
    const CTag* const tag = FindTag(number);
    return tag ? tag->m_nValue : 0;
}

std::uint16_t CImageFileDirectory::GetTagType(std::uint16_t number) const {
    const CTag* const tag = FindTag(number);
    return tag ? tag->m_nType : 0;
}

// The size is worked out in 64 bits and capped: 0x20000000 fractions of 8 bytes make 0x100000000
// bytes, which is returned as 0xFFFFFFFF and not as 0.
std::uint32_t CImageFileDirectory::GetTagDataSize(std::uint16_t number) const {
    const CTag* const tag = FindTag(number);
    return tag ? static_cast<std::uint32_t>(std::min<std::uint64_t>(tag->GetDataSize(), UINT32_MAX)) : 0;
}

// Moves the stream to the data of a tag and tells how much of it can be read. Null when the tag is
// missing, lies in its entry, has no place yet or starts at or behind the end of the file. `size`
// is set even then, so callers must test the pointer.
CStream* CImageFileDirectory::SeekTagData(std::uint16_t number, std::uint32_t& size) const {
    size = GetTagDataSize(number);
    const CTag* const tag = FindTag(number);
    if (!tag || !tag->IsOutOfLine() || tag->m_nValue == 0) return nullptr;
    const std::int64_t fileSize = m_pStream->GetSize();
    if (fileSize >= 0) {
        // In a file of 1000 bytes, a tag of 200 bytes at 900 gets a size of 100. When the stream
        // gives a negative size, nothing is cut.
        const std::int64_t left = std::max<std::int64_t>(fileSize - tag->m_nValue, 0);
        size = static_cast<std::uint32_t>(std::min<std::int64_t>(size, left));
        if (size == 0) return nullptr;
    }
    m_pStream->Seek(tag->m_nValue);
    return m_pStream;
}

namespace {

// Reads values of a type, fractions as doubles, and returns how many there were.
std::uint32_t ReadValues(CStream& stream, std::uint16_t type, std::uint32_t count, void* buffer) {
    // The caller allows at most INT32_MAX bytes, so the count fits.
    const auto signedCount = static_cast<std::int32_t>(count);
    switch (type) {
        case kTiffShort:
        case kTiffSShort:
            return stream.ReadInt16Array(static_cast<std::uint16_t*>(buffer), signedCount);
        case kTiffLong:
        case kTiffSLong:
        // Floats are moved as 32-bit patterns; their bits are not converted to an integer.
        case kTiffFloat:
            return stream.ReadInt32Array(static_cast<std::uint32_t*>(buffer), signedCount);
        case kTiffRational:
        case kTiffSRational:
        case kTiffDouble:
            for (std::uint32_t i = 0; i < count; ++i) {
                double value;
                if (type == kTiffDouble) {
                    value = stream.ReadDouble();
                } else {
                    // Read in a statement of its own, because the order of two reads within one
                    // expression is not fixed.
                    const double numerator = stream.ReadInt32();
                    // The division is done in doubles, so a denominator of 0 gives infinity or NaN
                    // and does not stop the program.
                    value = numerator / stream.ReadInt32();
                }
                // Copied bytewise, as the buffer need not be aligned for doubles.
                std::memcpy(static_cast<char*>(buffer) + i * sizeof value, &value, sizeof value);
            }
            return count;
        default:
            return stream.Read(buffer, signedCount);
    }
}

}  // namespace

// Returns -1 for a missing tag, otherwise the number of values put into the buffer. Without a
// buffer it only reports count and type, so a caller can ask first and then make room. Fractions
// arrive as doubles, which take the same 8 bytes as in the file.
std::int32_t CImageFileDirectory::GetTagValues(std::uint16_t number, std::uint32_t& count,
                                               std::uint16_t& type, std::uint32_t bufferSize,
                                               void* buffer) const {
    const CTag* const tag = FindTag(number);
    if (!tag) return -1;
    count = tag->m_nCount;
    type = tag->m_nType;
    if (!buffer) return 0;
    if (!tag->IsOutOfLine()) {
        std::uint32_t value = 0;
        // The whole 32-bit word is copied, so even a single byte needs a buffer of 4.
        if (bufferSize < sizeof value) return 0;
        GetInlineValue(number, type, count, value);
        std::memcpy(buffer, &value, sizeof value);
        return static_cast<std::int32_t>(count);
    }
    std::uint32_t size = 0;
    CStream* const stream = SeekTagData(number, size);
    if (!stream) return 0;
    // Cut to the buffer and to what a signed count can hold. The division below then drops a
    // partial value: 20 bytes of fractions give 2 values.
    size = std::min({size, bufferSize, std::uint32_t{INT32_MAX}});
    return static_cast<std::int32_t>(ReadValues(*stream, type, size / tag->GetTypeSize(), buffer));
}

// Only for data that lies in the entry; returns -1 otherwise and leaves the outputs alone. Short
// values are packed with the first one in the highest bits. Types of other sizes, and floats, give
// 0.
std::int32_t CImageFileDirectory::GetInlineValue(std::uint16_t number, std::uint16_t& type,
                                                 std::uint32_t& count, std::uint32_t& value) const {
    const CTag* const tag = FindTag(number);
    if (!tag || tag->IsOutOfLine()) return -1;
    type = tag->m_nType;
    count = tag->m_nCount;
    value = 0;
    if (type == kTiffLong || type == kTiffSLong) {
        value = tag->m_nValue;
    } else if (const std::uint32_t size = tag->GetTypeSize(); size == 1 || size == 2) {
        const std::uint32_t bits = 8 * size;
        for (std::uint32_t i = 0; i < count; ++i) {
            // Two shorts kept as 0x00020001 give 1 after the first turn and 0x00010002 after the
            // second. The right shift stays below 32 because the data of an entry has at most 4
            // bytes.
            value = value << bits | (tag->m_nValue >> (i * bits) & ((1u << bits) - 1));
        }
    }
    return 0;
}

// Empty when the tag is missing, is no text or can't be reached in the file.
std::string CImageFileDirectory::GetString(std::uint16_t number) const {
    const CTag* const tag = FindTag(number);
    if (!tag || tag->m_nType != kTiffAscii) return {};
    std::string text;
    if (tag->IsOutOfLine()) {
        std::uint32_t size = 0;
        CStream* const stream = SeekTagData(number, size);
        if (!stream) return {};
        text.resize(std::min<std::uint32_t>(size, INT32_MAX));
        // Cut to what was really read, so a short read leaves no padding.
        text.resize(stream->Read(text.data(), static_cast<std::int32_t>(text.size())));
    } else {
        for (std::uint32_t i = 0; i < tag->m_nCount; ++i) {
            // The first character is in the lowest byte: 0x6948 gives "Hi". AddStringTag packs in
            // the same order.
            text += static_cast<char>(tag->m_nValue >> (8 * i));
        }
    }
    // Ends at the first null. When there is none, find returns npos and the whole text is taken.
    return text.substr(0, text.find('\0'));
}

// --- Changing tags ---

void CImageFileDirectory::InsertTag(const CTag& tag) {
    // Finds either the tag with this number or the place where it belongs, so the list stays
    // sorted and holds each number once. With 256 and 258 present, 257 goes before 258.
    const auto place = std::ranges::lower_bound(m_Tags, tag.m_nTag, {}, &CTag::m_nTag);
    if (place != m_Tags.end() && place->m_nTag == tag.m_nTag) {
        *place = tag;
    } else {
        m_Tags.insert(place, tag);
    }
    m_bDirty = true;
}

// Stores the value as it is and does not check whether the data fits into the entry, so it also
// serves for places in the file.
void CImageFileDirectory::AddTagEntry(std::uint16_t tag, std::uint16_t type, std::uint32_t count,
                                      std::uint32_t value) {
    InsertTag(CTag(tag, type, count, value));
}

// Returns -1 when the data would not fit into the entry, and changes nothing then.
std::int16_t CImageFileDirectory::AddValueTag(std::uint16_t number, std::uint32_t value, std::uint16_t type,
                                              std::uint32_t count) {
    CTag tag(number, type, count, value);
    if (tag.IsOutOfLine()) return -1;
    // This one is kept in a member and not in the tag list; its type and count are not stored.
    if (number == kTagPhotometric) {
        m_nPhotometric = static_cast<std::uint16_t>(value);
        m_bDirty = true;
        return 0;
    }
    // What stands after the last value is 0.
    const auto size = static_cast<std::uint32_t>(tag.GetDataSize());
    // A short of 0x12345 is cut to 0x2345. Four bytes are left out of this, as a shift by 32 is
    // undefined.
    if (size < 4) tag.m_nValue &= (1u << (8 * size)) - 1;
    if (type == kTiffFloat) tag.m_nValue = 0;
    InsertTag(tag);
    return 0;
}

// Makes room in the file for data of more than 4 bytes and returns the stream at its start, where
// the caller writes exactly that many bytes. Null when the data belongs into the entry or no space
// was found; the tag list is then unchanged.
CStream* CImageFileDirectory::AddTagBlock(std::uint16_t number, std::uint16_t type, std::uint32_t count) {
    CTag tag(number, type, count, 0);
    if (!tag.IsOutOfLine()) return nullptr;
    tag.m_nValue = AllocateSpace(number, tag.GetDataSize());
    if (tag.m_nValue == 0) return nullptr;
    InsertTag(tag);
    ReserveInFile(tag.m_nValue, tag.GetDataSize());
    // Comes last, so that the stream stands at the block whatever was done to it before.
    m_pStream->Seek(tag.m_nValue);
    return m_pStream;
}

bool CImageFileDirectory::AddStringTag(std::uint16_t tag, const std::string& text) {
    // The count includes the closing null, and the cap keeps it within a signed number. "abc" has
    // a count of 4 and fits into the entry; "abcd" has 5 and needs a block.
    const auto count = static_cast<std::uint32_t>(std::min<std::size_t>(text.size(), INT32_MAX - 1) + 1);
    if (count > 4) {
        CStream* const stream = AddTagBlock(tag, kTiffAscii, count);
        if (stream) stream->Write(text.c_str(), static_cast<std::int32_t>(count));
        return stream != nullptr;
    }
    std::uint32_t value = 0;
    for (std::uint32_t i = 0; i < text.size(); ++i) {
        // At most three characters get here, so the highest byte stays 0 and closes the text.
        // "abc" becomes 0x00636261.
        value |= std::uint32_t{static_cast<std::uint8_t>(text[i])} << (8 * i);
    }
    AddTagEntry(tag, kTiffAscii, count, value);
    return true;
}

namespace {

// A negative numerator is held in two's complement, so both signed and unsigned fractions can be
// written as 32-bit words.
struct WrittenFraction {
    std::uint32_t numerator;
    std::uint32_t denominator;
};

// Doubles both until one of them is large, to keep as many digits as there is room for.
WrittenFraction ToFraction(double value, bool isSigned) {
    constexpr double large = 0x1FFFFFFF;
    const double highest = isSigned ? double{INT32_MAX} : double{UINT32_MAX};
    // NaN becomes 0, and too large values, infinity included, become the highest one. Without that
    // the cast to an integer below would be undefined.
    double magnitude = std::isnan(value) ? 0 : std::min(std::fabs(value), highest);
    std::uint32_t denominator = 1;
    // 0.5 is doubled 29 times, until the denominator reaches 0x20000000, and gives 0x10000000 /
    // 0x20000000. 300 stops after 21 steps, because the numerator is large enough by then.
    while (std::floor(magnitude) < large && denominator < large) {
        magnitude *= 2;
        denominator *= 2;
    }
    const auto numerator = static_cast<std::uint32_t>(magnitude);
    // -0.5 gives the numerator 0xF0000000, which is -0x10000000 when read as signed.
    return {isSigned && value < 0 ? 0 - numerator : numerator, denominator};
}

// The counterpart of ReadValues: fractions are expected as doubles in memory, floats go out as
// their 32-bit patterns, and types not named here count as single bytes.
void WriteValues(CStream& stream, std::uint16_t type, std::uint32_t count, const void* data) {
    const auto signedCount = static_cast<std::int32_t>(count);
    switch (type) {
        case kTiffShort:
        case kTiffSShort:
            stream.WriteInt16Array(static_cast<const std::uint16_t*>(data), signedCount);
            break;
        case kTiffLong:
        case kTiffSLong:
        case kTiffFloat:
            stream.WriteInt32Array(static_cast<const std::uint32_t*>(data), signedCount);
            break;
        case kTiffRational:
        case kTiffSRational:
            for (std::uint32_t i = 0; i < count; ++i) {
                const WrittenFraction fraction =
                    ToFraction(static_cast<const double*>(data)[i], type == kTiffSRational);
                // The numerator goes first, as ReadValues expects it.
                stream.WriteUInt32(fraction.numerator);
                stream.WriteUInt32(fraction.denominator);
            }
            break;
        case kTiffDouble:
            for (std::uint32_t i = 0; i < count; ++i) {
                stream.WriteDouble(static_cast<const double*>(data)[i]);
            }
            break;
        default:
            stream.Write(data, signedCount);
    }
}

}  // namespace

// Puts the values into the entry when they fit, else into a block of their own. For text, `data`
// must end with a null and `count` is ignored. False means that no space was found.
bool CImageFileDirectory::AddTagData(std::uint16_t tag, std::uint16_t type, std::uint32_t count,
                                     const void* data) {
    if (type == kTiffAscii) return AddStringTag(tag, static_cast<const char*>(data));
    // Multiplied in 64 bits: 0x40000000 longs would come out as 0 bytes in 32 bits and be taken
    // for data that fits.
    const std::uint64_t size = std::uint64_t{count} * CTag::GetTypeSize(type);
    if (size > 4) {
        CStream* const stream = AddTagBlock(tag, type, count);
        if (stream) WriteValues(*stream, type, count, data);
        return stream != nullptr;
    }
    // One value of 32 bits, two of 16, or up to four bytes: all lie in memory as they do in the entry.
    std::uint32_t value = 0;
    // With no data the pointer may be null, so nothing is copied then. Bytes behind a short value
    // stay 0.
    if (size > 0) std::memcpy(&value, data, size);
    AddTagEntry(tag, type, count, value);
    return true;
}

// A tag that the source lacks, or whose data is cut off by the end of the file, is skipped and
// still counts as success. False means that there was no space for the copy.
bool CImageFileDirectory::CopyTag(const CImageFileDirectory& source, std::uint16_t number) {
    const CTag* const tag = source.FindTag(number);
    if (!tag) return true;
    if (!tag->IsOutOfLine()) {
        AddTagEntry(number, tag->m_nType, tag->m_nCount, tag->m_nValue);
        return true;
    }
    std::uint32_t size = 0;
    // SeekTagData lowers the size when the file ends too early, so a smaller size shows incomplete
    // data.
    if (!source.SeekTagData(number, size) || size < tag->GetDataSize()) return true;
    // Goes through GetString, which ends at the first null, so the copy can be shorter than the
    // original and may even fit into the entry.
    if (tag->m_nType == kTiffAscii) return AddStringTag(number, source.GetString(number));
    // No value takes more room in memory than in the file.
    std::vector<double> values(size / sizeof(double) + 1);
    std::uint32_t count = 0;
    std::uint16_t type = 0;
    // Reads everything into memory before anything is written, so both directories may use the
    // same stream. The size was checked above, so the reported count matches the data that the
    // file holds.
    source.GetTagValues(number, count, type, size, values.data());
    return AddTagData(number, type, count, values.data());
}

// Removes only the entry; data that it points to stays in the file. The directory is marked as
// changed even when the tag was not there.
void CImageFileDirectory::RemoveTag(std::uint16_t tag) {
    const std::int32_t index = FindTagIndex(tag);
    if (index >= 0) m_Tags.erase(m_Tags.begin() + index);
    m_bDirty = true;
}
