// The image of a directory: its fields, the tags that are made from them, and its pixels.

#include <algorithm>
#include <array>
#include <bit>

#include "common/hot_loop.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

// Ties the image fields of a directory to its tags and its pixels. The setters change fields and
// mark the directory as dirty; PrepareImageTags then makes entries from the fields and, once all
// entries are in, finds places for the directory, its arrays and last the pixels. WriteImageArrays
// relies on those places, since it seeks to the offsets that stand in the entries. Pixels are
// written through PrepareStrip, which may give a strip a new place, and read through SeekStrip or
// ReadRow. All of them share one stream and move its position.
struct SampleLayout {
    std::uint16_t samples;
    std::uint16_t photometric;
    std::uint16_t bits;
};

// By output type: RGB, RGB with 16 bits, grey, line art, CMYK, grey with 16 bits.
constexpr std::array<SampleLayout, 6> kLayouts = {
    {{3, 2, 8}, {3, 2, 16}, {1, 1, 8}, {1, 1, 1}, {4, 5, 8}, {1, 1, 16}}};

bool IsOutputMode(std::int32_t mode) {
    return mode >= 0 && mode < std::ssize(kLayouts);
}

}  // namespace

// The inverse of the table: samples, photometric value and bits must all match. 1 sample,
// photometric 1 and 16 bits give 5; the same image with photometric 0 gives -1.
std::int32_t CImageFileDirectory::FindOutputMode() const {
    const auto isThis = [this](const SampleLayout& layout) {
        return layout.samples == m_nSamplesPerPixel && layout.photometric == m_nPhotometric &&
               layout.bits == m_nBitsPerSample;
    };
    const auto layout = std::ranges::find_if(kLayouts, isThis);
    return layout == kLayouts.end() ? -1 : static_cast<std::int32_t>(layout - kLayouts.begin());
}

void CImageFileDirectory::SetOutputMode(std::int32_t mode, std::uint16_t photometric) {
    // Nothing changes here, so the directory doesn't become dirty and needn't be written again.
    if (mode == m_nOutputMode && photometric == m_nPhotometric) return;
    m_nOutputMode = mode;
    if (IsOutputMode(mode)) {
        m_nSamplesPerPixel = kLayouts[mode].samples;
        m_nPhotometric = kLayouts[mode].photometric;
        m_nBitsPerSample = kLayouts[mode].bits;
    }
    constexpr std::uint16_t lastOfOutputTypes = 5;
    // Must come after the table's values, which would overwrite it. Mode 5 with 32803 gives one
    // sample of 16 bits and photometric 32803; mode 5 with 0 keeps the table's 1.
    if (photometric > lastOfOutputTypes) m_nPhotometric = photometric;
    m_bDirty = true;
}

void CImageFileDirectory::SetResolution(std::uint16_t pixelsPerUnit) {
    // The largest product, 65535 * 16384, still fits into 32 bits. 300 pixels become
    // 4915200/16384.
    constexpr std::uint32_t denominator = 16384;
    m_XResolution = m_YResolution = {pixelsPerUnit * denominator, denominator};
    m_bDirty = true;
}

bool CImageFileDirectory::SetImage(std::uint32_t length, std::uint32_t width, std::int32_t outputMode,
                                   std::uint16_t resolution, std::uint16_t unit) {
    SetImageLength(length);
    SetImageWidth(width);
    // Passing the present photometric value lets one above 5 survive the change of the output
    // type.
    SetOutputMode(outputMode, m_nPhotometric);
    SetResolutionUnit(unit);
    SetResolution(resolution);
    return Write();
}

bool CImageFileDirectory::CopyImageFrom(CImageFileDirectory& source, bool withStripTable) {
    SetImageWidth(source.m_nImageWidth);
    SetImageLength(source.m_nImageLength);
    SetOutputMode(source.m_nOutputMode, m_nPhotometric);
    SetResolutionUnit(source.m_nResolutionUnit);
    // The fraction is cut off and larger values are limited to 65535, so 72.5 becomes 72. The
    // horizontal value serves for both directions.
    SetResolution(static_cast<std::uint16_t>(std::min<double>(source.GetXResolution(), UINT16_MAX)));
    if (withStripTable) {
        // Only the table is copied, so both directories now refer to the same bytes. Compact
        // allows for this by moving blocks that overlap as one.
        m_nRowsPerStrip = source.m_nRowsPerStrip;
        m_Strips = source.m_Strips;
        return Write();
    }

    // Summed in 64 bits, because strips that each fit into 32 bits can exceed them together.
    std::uint64_t byteCount = 0;
    for (const Strip& strip : source.m_Strips) {
        byteCount += strip.byteCount;
    }
    if (byteCount > UINT32_MAX) return false;
    SetStripCount(m_nImageLength, 1);
    // The place is reserved before anything is copied. A source without pixel bytes ends here, as
    // PrepareStrip gives null for a size of 0.
    if (!PrepareStrip(0, static_cast<std::uint32_t>(byteCount))) return false;
    // The source's strips are laid one behind the other and form a single strip, in the order of
    // the source's table.
    std::uint64_t place = m_Strips.front().offset;
    for (const Strip& strip : source.m_Strips) {
        if (!CopyBytes(*source.m_pStream, strip.offset, *m_pStream, place, strip.byteCount)) return false;
        place += strip.byteCount;
    }
    return Write();
}

// --- Pixels ---

std::uint64_t CImageFileDirectory::GetRowBytes() const {
    // The row of one sample is rounded up to whole bytes, then taken once for each sample: 10
    // pixels of 1 bit take 2 bytes, 100 CMYK pixels of 8 bits take 400. Even the largest field
    // values stay within 64 bits.
    return (std::uint64_t{m_nBitsPerSample} * m_nImageWidth + 7) / 8 * m_nSamplesPerPixel;
}

std::uint64_t CImageFileDirectory::GetImageBytes() const {
    std::uint64_t byteCount = 0;
    // An overflow becomes the largest number, so that the 4 GB limit in PrepareStripTags refuses
    // the image instead of seeing a small wrapped size.
    return __builtin_mul_overflow(GetRowBytes(), m_nImageLength, &byteCount) ? UINT64_MAX : byteCount;
}

void CImageFileDirectory::SetStripCount(std::uint32_t rowsPerStrip, std::uint32_t count) {
    m_nRowsPerStrip = rowsPerStrip;
    // Strips that remain keep their places; new ones start with offset 0, which stands for no
    // place.
    m_Strips.resize(count);
    m_bDirty = true;
}

std::uint32_t CImageFileDirectory::GetStripOffset(std::uint32_t index) const {
    return index < m_Strips.size() ? m_Strips[index].offset : 0;
}

std::uint32_t CImageFileDirectory::GetStripByteCount(std::uint32_t index) const {
    return index < m_Strips.size() ? m_Strips[index].byteCount : 0;
}

CStream* CImageFileDirectory::PrepareStrip(std::uint32_t index, std::uint32_t byteCount) {
    if (m_Strips.empty()) SetStripCount(m_nImageLength, 1);
    if (index >= m_Strips.size() || byteCount == 0) return nullptr;
    Strip& strip = m_Strips[index];
    // A strip that shrinks from 1000 to 800 bytes stays where it is, unless a running update keeps
    // the old bytes; one that grows to 1200 needs a search, in which its own place counts as free.
    // With an unchanged size the old bytes are overwritten in place, even during an update.
    if (byteCount > strip.byteCount || strip.offset == 0 ||
        (byteCount < strip.byteCount && IsKept(strip.offset))) {
        const std::uint32_t place = FindSpace(byteCount, strip.offset, strip.byteCount);
        if (place == 0) return nullptr;
        strip.offset = place;
    }
    // The table has to know the new size at once, since FindSpace learns from it which bytes are
    // taken when the next block is placed.
    strip.byteCount = byteCount;
    m_bDirty = true;
    m_pStream->Seek(strip.offset);
    return m_pStream;
}

CStream* CImageFileDirectory::SeekStrip(std::uint32_t index, std::uint32_t& byteCount) const {
    // Set even when null is returned; it is 0 for an index beyond the table.
    byteCount = GetStripByteCount(index);
    if (GetStripOffset(index) == 0 || !Holds(GetStripOffset(index), byteCount)) return nullptr;
    m_pStream->Seek(GetStripOffset(index));
    return m_pStream;
}

namespace {

// The high bits fill the low ones, so that white stays white.
HOT_LOOP void From8Bits(const std::uint8_t* samples, std::size_t count, std::uint16_t* values) {
    for (std::size_t i = 0; i < count; ++i) {
        // 255 becomes 16320 + 63 = 16383, the largest 14-bit value, and 0 stays 0.
        values[i] = static_cast<std::uint16_t>(samples[i] << 6 | samples[i] >> 2);
    }
}

HOT_LOOP void From16Bits(const std::uint8_t* bytes, std::size_t count, bool bigEndian,
                         std::uint16_t* values) {
    // Position of the high byte in each pair; the other one is at 1 - high. Putting the bytes
    // together by hand makes the result independent of the machine's own order. The little-endian
    // bytes 34 12 (hexadecimal) give 0x1234, and shifted by two 0x048D.
    const std::size_t high = bigEndian ? 0 : 1;
    for (std::size_t i = 0; i < count; ++i) {
        values[i] = static_cast<std::uint16_t>((bytes[2 * i + high] << 8 | bytes[2 * i + 1 - high]) >> 2);
    }
}

}  // namespace

bool CImageFileDirectory::ReadRow(std::uint32_t row, std::uint16_t* values, std::uint32_t firstPixel) {
    // Rows per strip are checked here because the next step divides by them. Compressed rows have
    // no fixed place that could be calculated.
    if (row >= m_nImageLength || m_nRowsPerStrip == 0 || m_nCompression != kUncompressed) return false;
    const std::uint32_t strip = row / m_nRowsPerStrip;
    if (strip >= m_Strips.size() || m_Strips[strip].offset == 0) return false;

    const std::uint64_t rowBytes = GetRowBytes();
    const std::uint64_t pixelBits = std::uint64_t{m_nSamplesPerPixel} * m_nBitsPerSample;
    // Limited to the row, so that the subtraction below can't wrap. Ten RGB pixels of 16 bits skip
    // 48 * 10 / 8 = 60 bytes.
    const std::uint64_t skippedBytes = std::min(pixelBits * firstPixel / 8, rowBytes);
    // With 10 rows per strip, row 25 is row 5 of strip 2. The sum is made in 64 bits, since a
    // damaged table may lead beyond 4 GB; Holds then refuses it.
    const std::uint64_t place = m_Strips[strip].offset + row % m_nRowsPerStrip * rowBytes + skippedBytes;
    const std::uint64_t byteCount = rowBytes - skippedBytes;
    if (byteCount > INT32_MAX || !Holds(place, byteCount)) return false;
    // The buffer is a member so that reading row after row doesn't allocate each time.
    m_RowBuffer.resize(byteCount);
    m_pStream->Seek(static_cast<std::int64_t>(place));
    const auto wanted = static_cast<std::int32_t>(byteCount);
    if (m_pStream->Read(m_RowBuffer.data(), wanted) != wanted) return false;
    // Everything from the first pixel to the row's end is converted, so the caller's array must
    // have room for all of these samples, not just for those it wants.
    if (m_nBitsPerSample == 8) From8Bits(m_RowBuffer.data(), byteCount, values);
    if (m_nBitsPerSample == 16) From16Bits(m_RowBuffer.data(), byteCount / 2, IsBigEndian(), values);
    return true;
}

// --- Making the tags. What is found in them decides where the blocks go, so their order is the file's. ---

bool CImageFileDirectory::PrepareImageTags() {
    AddTagEntry(kTagNewSubfileType, kTiffLong, 1, m_nSubfileType);
    constexpr std::uint32_t firstLong = 16384;
    for (const auto& [tag, size] :
         {std::pair(kTagImageWidth, m_nImageWidth), std::pair(kTagImageLength, m_nImageLength)}) {
        // 4000 is stored as a short, 20000 as a long. A size of 0 adds no entry.
        if (size != 0) AddTagEntry(tag, size < firstLong ? kTiffShort : kTiffLong, 1, size);
    }
    // Without a length or an output type no strips are laid out and nothing is placed, but the
    // entries added so far stay.
    if (m_nImageLength == 0 || !IsOutputMode(m_nOutputMode)) return false;
    PrepareSampleTags();
    if (!PrepareStripTags()) return false;
    PrepareResolutionTags();
    if (!m_SubIFDs.empty()) AddTagEntry(kTagSubIFDs, kTiffLong, GetSubIFDCount(), 0);
    return PlaceImageTags();
}

void CImageFileDirectory::PrepareSampleTags() {
    // One sample has its bits in the entry. Three or four shorts take 6 or 8 bytes, so the 0
    // stands for a place still to be found by PlaceImageTags.
    AddTagEntry(kTagBitsPerSample, kTiffShort, m_nSamplesPerPixel,
                m_nSamplesPerPixel == 1 ? m_nBitsPerSample : 0);
    // An entry that is already there decides, and the field follows it; this is how a compressed
    // image stays marked as such.
    if (const CTag* const compression = FindTag(kTagCompression)) {
        m_nCompression = static_cast<std::uint16_t>(compression->GetValue());
    } else {
        m_nCompression = kUncompressed;
        AddTagEntry(kTagCompression, kTiffShort, 1, kUncompressed);
    }
    AddTagEntry(kTagPhotometric, kTiffShort, 1, m_nPhotometric);
    AddTagEntry(kTagSamplesPerPixel, kTiffShort, 1, m_nSamplesPerPixel);
}

bool CImageFileDirectory::PrepareStripTags() {
    if (m_Strips.empty()) m_Strips.resize(1);
    const auto stripCount = GetStripCount();
    // A single strip has all rows, whatever was set before. With several strips the number must
    // come from SetStripCount.
    if (stripCount == 1) m_nRowsPerStrip = m_nImageLength;
    if (m_nRowsPerStrip == 0) return false;

    Strip& first = m_Strips.front();
    if (stripCount == 1 && m_nCompression == kUncompressed) {
        const std::uint64_t byteCount = GetImageBytes();
        if (byteCount > UINT32_MAX) return false;
        // The size follows from the image: 100 by 50 RGB pixels of 8 bits need 15000 bytes. If the
        // strip has another size its place is given up, and PlaceStrips looks for a new one.
        if (byteCount != first.byteCount) first = {0, static_cast<std::uint32_t>(byteCount)};
    }
    if (first.byteCount == 0) return false;
    AddTagEntry(kTagStripOffsets, kTiffLong, stripCount, 0);
    AddTagEntry(kTagRowsPerStrip, kTiffLong, 1, m_nRowsPerStrip);
    AddTagEntry(kTagStripByteCounts, kTiffLong, stripCount, stripCount == 1 ? first.byteCount : 0);
    return true;
}

void CImageFileDirectory::PrepareResolutionTags() {
    if (m_XResolution.numerator != 0) AddTagEntry(kTagXResolution, kTiffRational, 1, 0);
    if (m_YResolution.numerator != 0) AddTagEntry(kTagYResolution, kTiffRational, 1, 0);
    if (m_XResolution.numerator == 0 && m_YResolution.numerator == 0) return;
    constexpr std::uint16_t inch = 2;
    // The unit is written only along with a resolution; inch is also what TIFF assumes when the
    // tag is absent.
    AddTagEntry(kTagResolutionUnit, kTiffShort, 1, m_nResolutionUnit ? m_nResolutionUnit : inch);
}

bool CImageFileDirectory::PlaceImageTags() {
    // The directory's size depends on the number of entries, so none may be added from here on.
    if (!PlaceDirectory()) return false;
    for (const std::uint16_t number : {kTagBitsPerSample, kTagXResolution, kTagYResolution, kTagSubIFDs}) {
        CTag* const tag = FindTagToChange(number);
        // A value of 0 marks data without a place; entries that have one keep it. Place leaves
        // data of up to 4 bytes in the entry.
        if (tag && tag->m_nValue == 0 && !Place(*tag, tag->GetDataSize())) return false;
    }
    for (std::uint16_t number = kTagFirstPrivate; number <= kTagLastPrivate; ++number) {
        CTag* const tag = FindTagToChange(number);
        if (tag && tag->m_nValue == 0 && !Place(*tag, tag->m_nCount)) return false;
    }
    return PlaceStrips();
}

// Pixels come last: they are written after the directory, and often grow.
bool CImageFileDirectory::PlaceStrips() {
    // PrepareStripTags has just added this entry, so it needs no check for null.
    CTag& offsets = *FindTagToChange(kTagStripOffsets);
    // With several strips only the two tables get places here. The pixels must have theirs from
    // PrepareStrip already, and the first strip stands for the others in this check.
    if (m_Strips.size() > 1) {
        CTag& byteCounts = *FindTagToChange(kTagStripByteCounts);
        return Place(byteCounts, byteCounts.GetDataSize()) && Place(offsets, offsets.GetDataSize()) &&
               m_Strips.front().offset != 0;
    }
    Strip& strip = m_Strips.front();
    if (m_nCompression == kUncompressed) {
        // Both sizes are the same, so a strip that has a place keeps it and only one with offset 0
        // is searched for. A compressed strip isn't placed here: its offset must be known before.
        strip.offset = FindSpace(strip.byteCount, strip.offset, strip.byteCount);
    }
    offsets.m_nValue = strip.offset;
    return strip.offset != 0;
}

void CImageFileDirectory::WriteImageArrays() {
    if (!m_bImage) return;
    if (m_nSamplesPerPixel > 1) {
        // With more than one sample the entry holds the array's place, not the bits themselves.
        m_pStream->Seek(GetTagValue(kTagBitsPerSample));
        for (std::uint16_t i = 0; i < m_nSamplesPerPixel; ++i) {
            m_pStream->WriteUInt16(m_nBitsPerSample);
        }
    }
    for (const auto& [number, resolution] :
         {std::pair(kTagXResolution, m_XResolution), std::pair(kTagYResolution, m_YResolution)}) {
        const CTag* const tag = FindTag(number);
        if (!tag || !tag->IsOutOfLine()) continue;
        m_pStream->Seek(tag->m_nValue);
        m_pStream->WriteUInt32(resolution.numerator);
        m_pStream->WriteUInt32(resolution.denominator);
    }
    // The byte count of a single strip is in the entry itself.
    if (m_Strips.size() < 2) return;
    m_pStream->Seek(GetTagValue(kTagStripByteCounts));
    for (const Strip& strip : m_Strips) {
        m_pStream->WriteUInt32(strip.byteCount);
    }
}

void CImageFileDirectory::SeekFirstStrip() {
    if (!m_Strips.empty()) m_pStream->Seek(m_Strips.front().offset);
}
