// Reading a file's tree, and the image tags of its directories.

#include <algorithm>

#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/tree_reading.h"

namespace {

constexpr std::uint16_t kMagic = 42;
// A directory with more entries than this counts as empty.
constexpr std::uint32_t kMaximumEntries = 2999;

}  // namespace

// A negative stream size stands for an unknown length, and then any range is accepted. The sum is
// taken in 64 bits so that a 32-bit offset near 4 GB doesn't wrap to a small one. In a file of 100
// bytes, offset 90 with size 10 fits, and with size 11 it doesn't.
bool CImageFileDirectory::Holds(std::uint64_t offset, std::uint64_t size) const {
    const std::int64_t fileSize = m_pStream->GetSize();
    return fileSize < 0 || offset + size <= static_cast<std::uint64_t>(fileSize);
}

// Returns where the first directory is; 0 when the file cannot be read.
std::uint32_t CImageFileDirectory::ReadHeader() {
    constexpr std::int64_t leastSize = 21;
    const std::int64_t fileSize = m_pStream->GetSize();
    if (fileSize >= 0 && fileSize < leastSize) return 0;

    m_pStream->Seek(0);
    char order[2] = {};
    m_pStream->Read(order, 2);
    if (order[0] != order[1] || (order[0] != 'M' && order[0] != 'I')) return 0;
    // Kept so that a file refused below leaves the stream in the byte order it came with.
    const bool previousOrder = m_pStream->IsBigEndian();
    // Has to come before the numbers are read: the bytes 2A 00 of an "II" file are 42 in
    // little-endian order but 10752 in big-endian.
    m_pStream->SetBigEndian(order[0] == 'M');

    const std::uint16_t magic = m_pStream->ReadUInt16();
    const std::uint32_t offset = m_pStream->ReadUInt32();
    TreeReading reading(fileSize);
    // ReadChain() reports just on its first directory, so a circle further down the chain has to
    // be asked for separately.
    if (magic == kMagic && ReadChain(reading, offset, nullptr, 0) && !reading.HasCircle()) return offset;
    m_pStream->SetBigEndian(previousOrder);
    return 0;
}

// The chain can be long, so it is no recursion. A later directory may be of a kind that the system doesn't
// read; it stays in the tree, so that the links of the file can be written again.
bool CImageFileDirectory::ReadChain(TreeReading& reading, std::uint32_t offset, CImageFileDirectory* parent,
                                    std::uint16_t parentTag) {
    if (!ReadDirectory(reading, offset, parent, parentTag)) return false;
    for (CImageFileDirectory* last = this; last->m_bValid && last->m_nNextOffset != 0;
         last = last->m_pNext.get()) {
        last->m_pNext = std::make_unique<CImageFileDirectory>(m_pStream, false);
        // The result is left to the loop's check of m_bValid. The parent of a later directory is
        // the one before it, and the tag 0 makes it a top-level image directory even in a chain
        // that began at a SubIFD or a child.
        last->m_pNext->ReadDirectory(reading, last->m_nNextOffset, last, 0);
    }
    return true;
}

// ReadEntries() must come before the other steps, which look up their tags in m_Tags. Exif
// directories and maker notes skip the image tags, as they need no width or strips.
bool CImageFileDirectory::ReadDirectory(TreeReading& reading, std::uint32_t offset,
                                        CImageFileDirectory* parent, std::uint16_t parentTag) {
    Clear(m_pStream, offset);
    m_pParent = parent;
    m_bTopLevel = parentTag == 0;
    m_bImage = parentTag == 0 || parentTag == kTagSubIFDs;
    if (!reading.EnterDirectory(offset) || !ReadEntries(reading)) return false;
    m_bValid = !m_bImage || ParseImageTags(reading);
    if (!m_bValid) return false;
    // A child that can't be read is merely left out, whereas an unreadable SubIFD makes this whole
    // directory invalid.
    ReadChild(reading);
    m_bValid = ReadSubIFDs(reading);
    return m_bValid;
}

bool CImageFileDirectory::ReadEntries(TreeReading& reading) {
    if (!Holds(m_nOffset, 2)) return false;
    m_pStream->Seek(m_nOffset);
    m_nEntryCount = m_pStream->ReadUInt16();
    if (m_nEntryCount == 0) return false;
    // Leaves before the tags and the next offset are read. An image directory then fails in
    // ParseSizes() for lack of a width, while one without an image passes as empty.
    if (m_nEntryCount > kMaximumEntries) return true;

    const std::uint32_t byteCount = m_nEntryCount * CTag::kEntryBytes;
    // Both checks stand before the allocation, so a count that a file of known size can't back up
    // is turned down before memory is taken for it.
    if (!Holds(std::uint64_t{m_nOffset} + 2, byteCount) || !reading.Take(byteCount)) return false;
    std::vector<std::uint8_t> bytes(byteCount);
    m_pStream->Read(bytes.data(), static_cast<std::int32_t>(byteCount));
    // Makers' own directories may end without this.
    m_nNextOffset = m_pStream->ReadUInt32();

    CStreamDirectMemory entries(bytes.data(), byteCount);
    entries.SetBigEndian(m_pStream->IsBigEndian());
    m_Tags.reserve(m_nEntryCount);
    for (std::uint32_t i = 0; i < m_nEntryCount; ++i) {
        m_Tags.emplace_back(entries);
    }
    // An entry whose data are nowhere in the file says nothing, and new blocks need not go after them.
    std::erase_if(m_Tags, [this](const CTag& tag) { return tag.IsOutOfLine() && !Holds(tag.m_nValue, 1); });
    // m_nEntryCount stays the count in the file, not the size of m_Tags, since WriteLinkToThis()
    // uses it to find the link behind the entries on disk. The flag makes IsWhole() refuse such a
    // directory.
    m_bLostEntries = m_Tags.size() < m_nEntryCount;
    // TIFF wants ascending tag numbers, and WriteEntries() writes the entries as they stand here.
    // Equal numbers keep the order of the file.
    std::ranges::stable_sort(m_Tags, {}, &CTag::m_nTag);
    return true;
}

// A maker note is often something else than a directory; then there is no child.
void CImageFileDirectory::ReadChild(TreeReading& reading) {
    // An Exif directory wins over a maker note, as there is room for one child. m_nChildTag
    // records which entry led to it, so that UpdateLinks() can write its new place there.
    const std::uint16_t tag = FindTag(kTagExifDirectory) ? kTagExifDirectory : kTagMakerNote;
    const std::uint32_t offset = GetTagValue(tag);
    const TreeReading::Level level(reading);
    if (offset == 0 || level.IsTooDeep()) return;
    auto child = std::make_unique<CImageFileDirectory>(m_pStream, false);
    if (!child->ReadChain(reading, offset, this, tag)) return;
    m_pChild = std::move(child);
    m_nChildTag = tag;
}

bool CImageFileDirectory::ReadSubIFDs(TreeReading& reading) {
    const CTag* const tag = m_bImage ? FindTag(kTagSubIFDs) : nullptr;
    if (!tag || tag->m_nCount == 0) return true;
    const TreeReading::Level level(reading);
    std::vector<std::uint32_t> offsets;
    if (level.IsTooDeep() || !ReadNumbers(reading, *tag, offsets)) return false;
    for (const std::uint32_t offset : offsets) {
        auto& directory = *m_SubIFDs.emplace_back(std::make_unique<CImageFileDirectory>(m_pStream, false));
        const bool isRead = directory.ReadChain(reading, offset, this, kTagSubIFDs);
        // Set after reading, because ReadDirectory() starts with Clear(). The index counts from 0
        // in the order of the offsets.
        directory.m_nSubIFDIndex = static_cast<std::int32_t>(m_SubIFDs.size()) - 1;
        if (!isRead) return false;
    }
    return true;
}

// --- Image tags ---

namespace {

bool IsWholeNumber(const CTag& tag) {
    return tag.m_nType == kTiffShort || tag.m_nType == kTiffLong;
}

bool IsSingle(const CTag* tag, std::uint16_t type) {
    return tag && tag->m_nType == type && tag->m_nCount == 1;
}

bool IsSingleNumber(const CTag* tag) {
    return tag && IsWholeNumber(*tag) && tag->m_nCount == 1;
}

}  // namespace

// All values of an entry of 16-bit or 32-bit numbers.
bool CImageFileDirectory::ReadNumbers(TreeReading& reading, const CTag& tag,
                                      std::vector<std::uint32_t>& numbers) const {
    if (!IsWholeNumber(tag)) return false;
    if (!tag.IsOutOfLine()) {
        // Short data sit in the entry itself. Two 16-bit numbers share m_nValue, the second in the
        // upper half: 0x00100008 gives 8 and 16. The callers rule out a count of 0 beforehand.
        numbers = {tag.GetValue()};
        if (tag.m_nCount == 2) numbers.push_back(tag.m_nValue >> 16);
        return true;
    }
    if (!Holds(tag.m_nValue, tag.GetDataSize()) || !reading.Take(tag.GetDataSize())) return false;
    m_pStream->Seek(tag.m_nValue);
    numbers.resize(tag.m_nCount);
    const auto count = static_cast<std::int32_t>(tag.m_nCount);
    // 16-bit numbers go through a second array to be widened. A short read gives false, which
    // matters where the file size is unknown and Holds() accepted the range.
    if (tag.m_nType == kTiffLong) return m_pStream->ReadInt32Array(numbers.data(), count) == count;
    std::vector<std::uint16_t> shorts(tag.m_nCount);
    const bool isComplete = m_pStream->ReadInt16Array(shorts.data(), count) == count;
    std::ranges::copy(shorts, numbers.begin());
    return isComplete;
}

bool CImageFileDirectory::ParseImageTags(TreeReading& reading) {
    // The order counts: ParseStrips() needs the image length from ParseSizes() and the compression
    // from ParseSampleLayout().
    if (!ParseSizes() || !ParseSampleLayout(reading)) return false;
    ParseTexts(reading);
    if (!ParseStrips(reading) || !ParseResolution()) return false;
    const CTag* const subIFDs = FindTag(kTagSubIFDs);
    // WriteOffsetArrays() puts 32-bit places into this array without looking at the type, so
    // 16-bit entries would be overrun.
    if (subIFDs && subIFDs->m_nType != kTiffLong) return false;
    m_nOutputMode = FindOutputMode();
    return true;
}

bool CImageFileDirectory::ParseSizes() {
    const CTag* const subfileType = FindTag(kTagNewSubfileType);
    if (subfileType && !IsSingle(subfileType, kTiffLong)) return false;
    if (subfileType) m_nSubfileType = subfileType->GetValue();

    const CTag* const width = FindTag(kTagImageWidth);
    const CTag* const length = FindTag(kTagImageLength);
    if (!IsSingleNumber(width) || !IsSingleNumber(length)) return false;
    m_nImageWidth = width->GetValue();
    m_nImageLength = length->GetValue();
    return m_nImageWidth != 0 && m_nImageLength != 0;
}

bool CImageFileDirectory::ParseSampleLayout(TreeReading& reading) {
    const CTag* const bits = FindTag(kTagBitsPerSample);
    if (!bits || bits->m_nType != kTiffShort) return false;
    if (bits->m_nCount != 1 && bits->m_nCount != 3 && bits->m_nCount != 4) return false;
    std::vector<std::uint32_t> values;
    if (!ReadNumbers(reading, *bits, values)) return false;
    // One depth is kept for all samples, so 8, 8, 8 passes and 5, 6, 5 is refused.
    if (std::ranges::count(values, values.front()) != std::ssize(values)) return false;
    m_nBitsPerSample = static_cast<std::uint16_t>(values.front());

    constexpr std::uint32_t jpeg = 7;
    const CTag* const compression = FindTag(kTagCompression);
    if (compression) {
        if (!IsSingle(compression, kTiffShort)) return false;
        m_nCompression = static_cast<std::uint16_t>(compression->GetValue());
        if (m_nCompression != kUncompressed && m_nCompression != jpeg) return false;
    }

    const CTag* const photometric = FindTag(kTagPhotometric);
    if (!IsSingle(photometric, kTiffShort)) return false;
    m_nPhotometric = static_cast<std::uint16_t>(photometric->GetValue());
    return true;
}

void CImageFileDirectory::ParseTexts(TreeReading& reading) {
    const std::pair<std::uint16_t, std::string*> texts[] = {
        {kTagImageDescription, &m_sDescription}, {kTagMake, &m_sMake}, {kTagModel, &m_sModel}};
    for (const auto& [number, text] : texts) {
        const CTag* const tag = FindTag(number);
        // Take() is asked before the text is loaded. A text that is refused or of another type
        // stays as it was, and the directory remains valid.
        if (tag && tag->m_nType == kTiffAscii && reading.Take(tag->m_nCount)) *text = GetString(number);
    }
}

bool CImageFileDirectory::ParseStrips(TreeReading& reading) {
    const CTag* const offsets = FindTag(kTagStripOffsets);
    std::vector<std::uint32_t> values;
    if (!offsets || offsets->m_nCount == 0 || !ReadNumbers(reading, *offsets, values)) return false;
    m_Strips.resize(values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        m_Strips[i].offset = values[i];
    }

    // Grey pictures may leave it out.
    const CTag* const samples = FindTag(kTagSamplesPerPixel);
    if (samples && !IsSingle(samples, kTiffShort)) return false;
    m_nSamplesPerPixel = samples ? static_cast<std::uint16_t>(samples->GetValue()) : 1;
    if (m_nSamplesPerPixel != 1 && m_nSamplesPerPixel != 3 && m_nSamplesPerPixel != 4) return false;
    // Rows that hold one colour after the other would come out as a wrong picture.
    constexpr std::uint32_t separatePlanes = 2;
    const CTag* const planes = FindTag(kTagPlanarConfiguration);
    if (planes && planes->GetValue() == separatePlanes && m_nSamplesPerPixel > 1) return false;

    const CTag* const rows = FindTag(kTagRowsPerStrip);
    // Without this entry a single strip holds all rows, so m_nImageLength stands in; with more
    // strips nobody could tell where they divide the image.
    if (rows ? !IsSingleNumber(rows) : m_Strips.size() > 1) return false;
    m_nRowsPerStrip = rows ? rows->GetValue() : m_nImageLength;
    if (m_nRowsPerStrip == 0) return false;

    const CTag* const byteCounts = FindTag(kTagStripByteCounts);
    if (!byteCounts || byteCounts->m_nCount != m_Strips.size()) return false;
    if (!ReadNumbers(reading, *byteCounts, values)) return false;
    for (std::size_t i = 0; i < values.size(); ++i) {
        m_Strips[i].byteCount = values[i];
    }
    constexpr std::uint32_t widestJpeg = 65535;
    // Compressed strips keep the sizes that the file states. JPEG stores the width in 16 bits,
    // hence the limit.
    if (m_nCompression != kUncompressed) return m_nImageWidth <= widestJpeg;
    // The pixels may still be missing, since a file is often described before they are written. But rows of
    // any length that a damaged file states would take the memory of those who make room for them.
    constexpr std::uint64_t longestMissingRow = 1000000;
    // In a file of known size, a row of 1,200,000 bytes passes only if the file has at least that
    // many; rows up to the limit pass without a look at the file.
    if (GetRowBytes() > longestMissingRow && !Holds(0, GetRowBytes())) return false;
    if (m_Strips.size() > 1) return true;
    // A single uncompressed strip gets the computed size instead of the stated one. The cast may
    // cut a size above 32 bits, but then the next line refuses the directory.
    m_Strips.front().byteCount = static_cast<std::uint32_t>(GetImageBytes());
    return GetImageBytes() <= UINT32_MAX;
}

bool CImageFileDirectory::ParseResolution() {
    m_XResolution = ReadFraction(kTagXResolution);
    m_YResolution = ReadFraction(kTagYResolution);
    constexpr std::uint16_t inch = 2;
    if (m_XResolution.numerator != 0 || m_YResolution.numerator != 0) m_nResolutionUnit = inch;
    const CTag* const unit = FindTag(kTagResolutionUnit);
    if (!unit) return true;
    m_nResolutionUnit = static_cast<std::uint16_t>(unit->GetValue());
    return IsSingle(unit, kTiffShort) && m_nResolutionUnit >= 1 && m_nResolutionUnit <= 3;
}

// A missing or unfit entry gives the default Fraction rather than an error. The denominator is
// passed on as it stands in the file, so it may be 0.
CImageFileDirectory::Fraction CImageFileDirectory::ReadFraction(std::uint16_t number) const {
    Fraction fraction;
    const CTag* const tag = FindTag(number);
    if (!IsSingle(tag, kTiffRational) || !Holds(tag->m_nValue, tag->GetDataSize())) return fraction;
    m_pStream->Seek(tag->m_nValue);
    fraction.numerator = m_pStream->ReadUInt32();
    fraction.denominator = m_pStream->ReadUInt32();
    return fraction;
}
