// One entry of a TIFF directory, and the numbers of the tags and types that the system itself reads or
// writes.
#pragma once

#include <cstdint>

class CStream;

enum TiffType : std::uint16_t {
    kTiffByte = 1,
    kTiffAscii = 2,
    kTiffShort = 3,
    kTiffLong = 4,
    kTiffRational = 5,
    kTiffSByte = 6,
    kTiffUndefined = 7,
    kTiffSShort = 8,
    kTiffSLong = 9,
    kTiffSRational = 10,
    kTiffFloat = 11,
    kTiffDouble = 12,
};

enum TiffTag : std::uint16_t {
    kTagNewSubfileType = 254,
    kTagImageWidth = 256,
    kTagImageLength = 257,
    kTagBitsPerSample = 258,
    kTagCompression = 259,
    kTagPhotometric = 262,
    kTagImageDescription = 270,
    kTagMake = 271,
    kTagModel = 272,
    kTagStripOffsets = 273,
    kTagOrientation = 274,
    kTagSamplesPerPixel = 277,
    kTagRowsPerStrip = 278,
    kTagStripByteCounts = 279,
    kTagXResolution = 282,
    kTagYResolution = 283,
    kTagPlanarConfiguration = 284,
    kTagResolutionUnit = 296,
    kTagSoftware = 305,
    kTagDateTime = 306,
    kTagArtist = 315,
    kTagSubIFDs = 330,
    kTagExtraSamples = 338,
    kTagXMP = 700,
    kTagCopyright = 33432,
    kTagIPTC = 33723,
    kTagIPTCCopy = 34152,
    kTagPhotoshopResources = 34377,
    kTagExifDirectory = 34665,
    kTagProfile = 34675,
    kTagGPSDirectory = 34853,
    kTagMakerNote = 37500,
    kTagEditorLayers = 37724,
    kTagColourSpace = 40961,
    kTagPixelWidth = 40962,
    kTagPixelHeight = 40963,
    kTagInteroperability = 40965,
    // The first and the last of the private tags of raw capture files.
    kTagFirstPrivate = 46272,
    kTagLastPrivate = 46281,
    kTagDNGVersion = 50706,
    kTagMakerNoteSafety = 50741,
};

// Data of at most 4 bytes stand in the entry itself; longer data are elsewhere in the file.
class CTag {
public:
    CTag(std::uint16_t tag, std::uint16_t type, std::uint32_t count, std::uint32_t value)
        : m_nTag(tag), m_nType(type), m_nCount(count), m_nValue(value) {}
    // Reads the 12 bytes at the stream's position.
    explicit CTag(CStream& stream);
    void Write(CStream& stream) const;

    static constexpr std::uint32_t kEntryBytes = 12;

    // 0 for a type that TIFF doesn't know.
    static std::uint32_t GetTypeSize(std::uint16_t type);
    std::uint32_t GetTypeSize() const { return GetTypeSize(m_nType); }
    std::uint64_t GetDataSize() const { return std::uint64_t{m_nCount} * GetTypeSize(); }
    bool IsOutOfLine() const { return GetDataSize() > 4; }
    // Where the data are, or the first value; 0 for signed numbers and floats.
    std::uint32_t GetValue() const;

    std::uint16_t m_nTag;
    std::uint16_t m_nType;
    std::uint32_t m_nCount;
    // Where the data are. Or the data: bytes and 16-bit values from the lowest part on, whatever the file's
    // byte order is.
    std::uint32_t m_nValue;

private:
    // The size of the parts that the value consists of: 1, 2 or 4.
    std::uint32_t GetPartSize() const;
};
