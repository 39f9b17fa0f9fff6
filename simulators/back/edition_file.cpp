/*
 * Writes all of a DNG or TIFF file that comes before its raw samples: the file header, four
 * directories and the preview. Values are first gathered in Directory objects, whose Write then
 * lays them out at fixed places in the buffer. A DNG begins with the preview's directory and
 * refers to the raw image as a subdirectory; a TIFF begins with the raw image and links to the
 * preview as the next one. The raw samples have to follow the returned bytes directly, since their
 * offset is the length of the head.
 */
#include "simulators/back/edition_file.h"

#include <cstdio>
#include <map>

namespace {

enum Type : std::uint16_t {
    kByte = 1,
    kText = 2,
    kShort = 3,
    kLong = 4,
    kRational = 5,
    kOpaque = 7,
    kSignedShort = 8
};

enum Tag : std::uint16_t {
    kSubfileType = 254,
    kWidth = 256,
    kHeight = 257,
    kBitsPerSample = 258,
    kCompression = 259,
    kPhotometric = 262,
    kMake = 271,
    kModel = 272,
    kStripOffsets = 273,
    kOrientation = 274,
    kSamplesPerPixel = 277,
    kRowsPerStrip = 278,
    kStripByteCounts = 279,
    kDateTime = 306,
    kSubDirectories = 330,
    kPatternSize = 33421,
    kPattern = 33422,
    kExposureTime = 33434,
    kFNumber = 33437,
    kExif = 34665,
    kIsoSpeed = 34855,
    kFocalLength = 37386,
    kMakerNote = 37500,
    kUniqueId = 42016,
    kDngVersion = 50706,
};
enum MakerTag : std::uint16_t {
    kIsCorrected = 1,
    kWhiteBalanceCode = 5,
    kKelvin = 6,
    kGains = 13,
    kMatrix = 14
};

// Each directory has that much room for itself and its data.
constexpr std::uint32_t kRoom = 512;
// The first directory starts after the 8 bytes of the file header and so has 504 bytes. Nothing
// checks that a directory keeps to its room, so new entries have to be counted: too many would run
// into the next directory.
constexpr std::uint32_t kFirstAt = 8, kSecondAt = kRoom, kExifAt = 2 * kRoom, kMakerAt = 3 * kRoom,
                        kPreviewAt = 4 * kRoom;

class Directory {
public:
    void Add(std::uint16_t tag, Type type, const std::vector<std::int64_t>& values) {
        const std::size_t size = type == kLong || type == kRational       ? 4
                                 : type == kShort || type == kSignedShort ? 2
                                                                          : 1;
        // A rational is two numbers but counts as one value. Adding a tag again replaces its
        // entry.
        Entry& entry =
            m_entries[tag] = {type, values.size() / (type == kRational ? 2 : 1), Bytes(size * values.size())};
        for (std::size_t i = 0; i < values.size(); ++i)
            PutLittleEndian(entry.data, size * i, size, values[i]);
    }
    void AddText(std::uint16_t tag, const std::string& text) {
        // The text's final 0 belongs to the value and is counted: "Ruk" has a count of 4.
        Add(tag, kText, std::vector<std::int64_t>(text.c_str(), text.c_str() + text.size() + 1));
    }
    // With 13 bits after the point.
    void AddFixedPoint(std::uint16_t tag, std::span<const float> numbers) {
        std::vector<std::int64_t> values;
        // The factor cuts off toward zero, so 0.9045 becomes 7409. A signed 16-bit value has room
        // for numbers from -4 to just below 4.
        for (const float number : numbers)
            values.push_back(static_cast<std::int64_t>(8192 * number));
        Add(tag, kSignedShort, values);
    }
    // Refers to a block that is written elsewhere. The offset is stored as a 4-byte value, which
    // Write puts inside the entry, exactly where a reader looks for the offset of data longer than
    // 4 bytes. Type and count are then changed to describe the block itself.
    void AddBlock(std::uint16_t tag, std::uint32_t offset, std::size_t size) {
        Add(tag, kLong, {offset});
        m_entries[tag].type = kOpaque;
        m_entries[tag].count = size;
    }

    // The buffer has to reach past the directory and its data already, as nothing here makes it
    // longer.
    void Write(Bytes& file, std::size_t at, std::uint32_t next = 0) const {
        constexpr std::size_t entrySize = 12;
        // Data that does not fit in the entries starts after the count, the entries of 12 bytes
        // and the 4-byte link to the next directory.
        std::size_t dataAt = at + 2 + entrySize * m_entries.size() + 4;
        PutLittleEndian(file, at, 2, m_entries.size());
        PutLittleEndian(file, dataAt - 4, 4, next);
        at += 2;
        for (const auto& [tag, entry] : m_entries) {
            PutLittleEndian(file, at, 2, tag);
            PutLittleEndian(file, at + 2, 2, entry.type);
            PutLittleEndian(file, at + 4, 4, entry.count);
            // Up to 4 bytes stand in the entry itself, in place of an offset.
            const bool isInside = entry.data.size() <= 4;
            if (!isInside) PutLittleEndian(file, at + 8, 4, dataAt);
            std::ranges::copy(entry.data, &file[isInside ? at + 8 : dataAt]);
            // TIFF wants values at even offsets, so 33 bytes of text take up 34.
            if (!isInside) dataAt += (entry.data.size() + 1) / 2 * 2;
            at += entrySize;
        }
    }

private:
    struct Entry {
        Type type;
        std::size_t count;
        Bytes data;
    };
    // TIFF wants entries in ascending order of their tags, and the map keeps them so in whatever
    // order they are added.
    std::map<std::uint16_t, Entry> m_entries;
};

// Either image is a single strip: the preview has three 8-bit samples for a pixel, the raw image
// one of 16 bits.
Directory DescribeImage(bool isPreview, int width, int height, std::uint32_t offset) {
    constexpr int rgb = 2, mosaic = 32803;
    Directory image;
    image.Add(kSubfileType, kLong, {isPreview});
    image.Add(kWidth, kLong, {width});
    image.Add(kHeight, kLong, {height});
    image.Add(kBitsPerSample, kShort, std::vector<std::int64_t>(isPreview ? 3 : 1, isPreview ? 8 : 16));
    image.Add(kCompression, kShort, {1});
    image.Add(kPhotometric, kShort, {isPreview ? rgb : mosaic});
    image.Add(kStripOffsets, kLong, {offset});
    image.Add(kSamplesPerPixel, kShort, {isPreview ? 3 : 1});
    image.Add(kRowsPerStrip, kLong, {height});
    image.Add(kStripByteCounts, kLong, {(isPreview ? 3 : 2) * width * height});
    if (isPreview) return image;
    image.Add(kPatternSize, kShort, {2, 2});
    // Red and green in even rows, green and blue in odd ones.
    image.Add(kPattern, kByte, {0, 1, 1, 2});
    return image;
}

void WriteCaptureValues(Bytes& file, const EditionFileFacts& facts) {
    char id[40];
    // 24 and 8 hexadecimal digits make up the 32 of a unique ID, and with the final 0 they take 33
    // of the 40 characters.
    std::snprintf(id, sizeof id, "%024x%08x", facts.serial, facts.number);
    Directory exif;
    exif.Add(kExposureTime, kRational, {1, 60});
    exif.Add(kFNumber, kRational, {56, 10});
    exif.Add(kIsoSpeed, kShort, {100});
    exif.Add(kFocalLength, kRational, {50, 1});
    exif.AddText(kUniqueId, id);
    exif.AddBlock(kMakerNote, kMakerAt, kRoom);
    exif.Write(file, kExifAt);

    constexpr int daylight = 5700;
    Directory maker;
    maker.Add(kIsCorrected, kByte, {1});
    maker.Add(kWhiteBalanceCode, kShort, {daylight});
    maker.Add(kKelvin, kShort, {daylight});
    maker.AddFixedPoint(kGains, facts.optics.hostGains);
    maker.AddFixedPoint(kMatrix, facts.optics.hostMatrix);
    maker.Write(file, kMakerAt);
}

}  // namespace

Bytes MakeEditionFileHead(const EditionFileFacts& facts) {
    Bytes file = {'I', 'I', 42, 0, kFirstAt};
    // The zeros added here also complete the 4-byte offset of the first directory, of which just
    // the low byte is given above.
    file.resize(kPreviewAt);
    file.insert(file.end(), facts.preview.begin(), facts.preview.end());
    Directory preview = DescribeImage(true, facts.previewWidth, facts.previewHeight, kPreviewAt);
    Directory raw = DescribeImage(false, facts.optics.width, facts.optics.height,
                                  static_cast<std::uint32_t>(file.size()));

    // TIFF's codes for 0, 90, 180 and 270 degrees; a rotation of 270 picks the last, 8.
    constexpr int orientations[] = {1, 6, 3, 8};
    // Values about the whole file go into whichever directory comes first, and they have to be
    // added before it is written.
    Directory& first = facts.isDng ? preview : raw;
    first.AddText(kMake, "Marlo Camera AG");
    first.AddText(kModel, "Ruk");
    first.AddText(kDateTime, "2005:06:21 19:45:00");
    first.Add(kOrientation, kShort, {orientations[facts.rotation / 90]});
    first.Add(kExif, kLong, {kExifAt});
    if (facts.isDng) {
        first.Add(kSubDirectories, kLong, {kSecondAt});
        first.Add(kDngVersion, kByte, {1, 0, 0, 0});
    }
    // In a DNG the link is 0, since the raw image is already reached through the subdirectory tag.
    first.Write(file, kFirstAt, facts.isDng ? 0 : kSecondAt);
    (facts.isDng ? raw : preview).Write(file, kSecondAt);
    WriteCaptureValues(file, facts);
    return file;
}
