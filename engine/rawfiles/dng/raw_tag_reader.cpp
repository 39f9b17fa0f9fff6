/*
 * Reads the tags of a raw file into capture parameters and leads the caller to its raw samples and
 * its preview. ReadCaptureTags walks the directories, decides which one describes the raw image
 * and which the preview, and copies entries into m_Params by way of Entries, which treats a
 * missing directory like a missing entry. It also keeps the sides, offsets and sample format that
 * the Seek methods and ReadPreviewImage check later. It has to succeed before them: until then the
 * offsets are 0 and they return false or nothing.
 */
#include "engine/rawfiles/dng/raw_tag_reader.h"

#include <algorithm>
#include <cctype>
#include <optional>

#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/dng/dng_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

// The entries of the Exif directory or of the maker note, either of which may be missing. A field changes
// only when its entry is there.
class Entries {
public:
    // The directory may be null. It is not owned and has to outlive this object.
    explicit Entries(const CImageFileDirectory* directory) : m_directory(directory) {}

    // Signed; a fraction gives two. Of data inside the entry only the first.
    std::vector<std::int32_t> ReadValues(std::uint16_t number) const {
        // Bounds the allocation whatever size the file states: at most 80 characters, 40 shorts or
        // 20 longs are read.
        constexpr std::uint32_t mostBytes = 80;
        const CTag* const tag = Find(number);
        if (!tag || tag->m_nType < kTiffByte || tag->m_nType > kTiffSRational) return {};
        // The 8 bytes of a fraction are read as two 4-byte values, numerator first.
        const std::uint32_t unit = std::min(tag->GetTypeSize(), 4u);
        // Values are sign-extended even when the type is unsigned: a 16-bit 40000 comes out as
        // -25536 and is 40000 again only once it is cast to an unsigned 16-bit field.
        if (!tag->IsOutOfLine()) return {SignExtend(tag->GetValue(), unit)};

        std::uint32_t size = 0;
        CStream* const stream = m_directory->SeekTagData(number, size);
        std::vector<std::int32_t> values(stream ? std::min(size, mostBytes) / unit : 0);
        for (std::int32_t& value : values) {
            value = unit == 1 ? stream->ReadInt8() : unit == 2 ? stream->ReadInt16() : stream->ReadInt32();
        }
        return values;
    }

    // Tells whether the entry was there, so that a caller can tell a stored 0 from a missing
    // value.
    template <class Field>
    bool Take(std::uint16_t number, Field& field) const {
        const std::vector<std::int32_t> values = ReadValues(number);
        if (!values.empty()) field = static_cast<Field>(values.front());
        return !values.empty();
    }

    // Exif counts normal, low, high.
    void TakeLevel(std::uint16_t number, std::int32_t& field) const {
        constexpr std::int32_t levels[] = {CRawCaptureParams::kNormal, CRawCaptureParams::kLow,
                                           CRawCaptureParams::kHigh};
        // Starts outside the table; a code beyond 2 leaves the field alone, just as a missing
        // entry does.
        std::int32_t code = -1;
        if (Take(number, code) && code >= 0 && code < std::ssize(levels)) field = levels[code];
    }

    struct Fraction {
        std::int64_t numerator;
        std::int64_t denominator;
    };
    std::optional<Fraction> ReadFraction(std::uint16_t number) const {
        const std::vector<std::int32_t> values = ReadValues(number);
        // Two shorts or two longs also give two values, so the type's size has to show that it is
        // a fraction. Find can't return null here, since ReadValues found the entry.
        if (values.size() < 2 || Find(number)->GetTypeSize() != 8) return std::nullopt;
        return Fraction{values[0], values[1]};
    }

    template <class Field>
    void TakeQuotient(std::uint16_t number, std::int64_t factor, Field& field) const {
        // Multiplies before it divides, to keep the decimals that the factor asks for: 28/10 with
        // factor 10 gives 280 / 10 = 28. The 64-bit product of two 32-bit values can't overflow,
        // and a denominator of zero leaves the field as it was.
        const std::optional<Fraction> fraction = ReadFraction(number);
        if (fraction && fraction->denominator != 0)
            field = static_cast<Field>(fraction->numerator * factor / fraction->denominator);
    }

    // 16-bit values with 13 bits after the point.
    template <std::size_t count>
    std::optional<std::array<double, count>> ReadFixedPoint(std::uint16_t number) const {
        const std::vector<std::int32_t> values = ReadValues(number);
        // All or nothing: another number of values, or another size of type, gives no result.
        if (values.size() != count || Find(number)->GetTypeSize() != 2) return std::nullopt;
        std::array<double, count> result{};
        // 8192 becomes 1.0 and -4096 becomes -0.5.
        std::ranges::transform(values, result.begin(), [](std::int32_t value) { return value / 8192.0; });
        return result;
    }

    // One character for each value; a closing zero in the data stays in the string, so callers
    // test for a least length, not an exact one.
    std::string ReadCharacters(std::uint16_t number) const {
        const std::vector<std::int32_t> values = ReadValues(number);
        return {values.begin(), values.end()};
    }

private:
    const CTag* Find(std::uint16_t number) const {
        return m_directory ? m_directory->FindTag(number) : nullptr;
    }
    static std::int32_t SignExtend(std::uint32_t value, std::uint32_t unit) {
        // Moves the value's sign bit to the top, so that the shift back fills the upper bits with
        // it: for one byte, 0xFF becomes -1.
        const std::uint32_t unusedBits = 32 - 8 * unit;
        return static_cast<std::int32_t>(value << unusedBits) >> unusedBits;
    }

    const CImageFileDirectory* m_directory;
};

// Of the 128 bits that 32 hexadecimal digits spell, only the last 64 are kept, in two halves.
// Checking the digits first keeps stoul from throwing.
void TakeUniqueID(const std::string& text, CRawCaptureParams& params) {
    const auto isDigit = [](unsigned char character) { return std::isxdigit(character) != 0; };
    if (text.size() < 32 || !std::all_of(text.begin(), text.begin() + 32, isDigit)) return;
    params.m_nUniqueID1 = static_cast<std::uint32_t>(std::stoul(text.substr(16, 8), nullptr, 16));
    params.m_nUniqueID2 = static_cast<std::uint32_t>(std::stoul(text.substr(24, 8), nullptr, 16));
}

// "2005:11:30 14:05:59".
void TakeDateTime(const std::string& text, CRawCaptureParams& params) {
    // A zero stands for a digit; at a colon the text may have a colon or a space, which lets the
    // gap between date and time through.
    constexpr std::string_view form = "0000:00:00:00:00:00";
    if (text.size() < form.size()) return;
    for (std::size_t i = 0; i < form.size(); ++i) {
        const bool isSeparator = form[i] == ':' && (text[i] == ':' || text[i] == ' ');
        if (!isSeparator && (text[i] < '0' || text[i] > '9')) return;
    }
    const auto twoDigits = [&](std::size_t place) {
        return static_cast<std::uint8_t>(std::stoi(text.substr(place, 2)));
    };
    // The year is put together from two pairs of digits: 20 and 05 give 2005.
    params.m_nYear = static_cast<std::uint16_t>(100 * twoDigits(0) + twoDigits(2));
    params.m_nMonth = twoDigits(5);
    params.m_nDay = twoDigits(8);
    params.m_nHour = twoDigits(11);
    params.m_nMinute = twoDigits(14);
    params.m_nSecond = twoDigits(17);
}

void TakeExifValues(const Entries& exif, CRawCaptureParams& params) {
    exif.TakeLevel(kTagSharpness, params.m_nSharpness);
    exif.TakeLevel(kTagSaturation, params.m_nSaturation);
    exif.TakeLevel(kTagContrast, params.m_nContrast);
    exif.Take(kTagISOSpeedRatings, params.m_nISO);
    exif.Take(kTagMeteringMode, params.m_nMeteringMode);
    // The back writes the time itself into ShutterSpeedValue, not its logarithm.
    std::optional<Entries::Fraction> time = exif.ReadFraction(kTagShutterSpeedValue);
    // The plain exposure time serves only when the first entry is missing or no fraction.
    if (!time) time = exif.ReadFraction(kTagExposureTime);
    if (time) {
        params.m_nExposureNum = static_cast<std::uint16_t>(time->numerator);
        params.m_nExposureDen = static_cast<std::uint16_t>(time->denominator);
    }
    exif.TakeQuotient(kTagFNumber, 10, params.m_nFNumber10);
    exif.TakeQuotient(kTagFocalLength, 1, params.m_nFocalLength);
    TakeUniqueID(exif.ReadCharacters(kTagImageUniqueID), params);
}

// Has to run after TakeExifValues: entry 16 replaces the saturation from the Exif directory, and
// is stored as it is, without the table of levels.
void TakeMakerValues(const Entries& maker, CRawCaptureParams& params) {
    maker.Take(1, params.m_nMaker1);
    maker.Take(2, params.m_nMaker2);
    if (std::int32_t flag = 0; maker.Take(3, flag)) params.m_bMaker3 = flag != 0;
    maker.Take(4, params.m_nMaker4);
    maker.Take(5, params.m_nMaker5);
    maker.Take(6, params.m_nColorTemperature);
    maker.Take(7, params.m_nMaker7);
    maker.Take(8, params.m_nMaker8);
    maker.Take(10, params.m_nMaker10);
    maker.Take(12, params.m_nMaker12);
    if (const auto gains = maker.ReadFixedPoint<3>(13)) params.m_WhiteBalance = *gains;
    if (const auto matrix = maker.ReadFixedPoint<9>(14)) params.m_ColorMatrix = *matrix;
    maker.Take(16, params.m_nSaturation);
}

// Exactly one of the two may carry the preview bit. The raw image may be CFA or have a photometric
// value from 0 to 2; linear raw is refused.
bool IsRawAndPreview(const CImageFileDirectory& raw, const CImageFileDirectory& preview) {
    return raw.IsValid() && preview.IsValid() && !(raw.GetSubfileType() & kReducedResolution) &&
           (preview.GetSubfileType() & kReducedResolution) && preview.GetPhotometric() == kPhotometricRGB &&
           (raw.GetPhotometric() == kPhotometricCFA || raw.GetPhotometric() <= kPhotometricRGB);
}

// A plain cast would make 40000 negative, and it would then pass the upper limits on the sides.
// Clamped to 32767 it fails them.
std::int16_t ClampSide(std::uint32_t pixels) {
    return static_cast<std::int16_t>(std::min<std::uint32_t>(pixels, INT16_MAX));
}

}  // namespace

bool CRawTagReader::ReadCaptureTags() {
    if (!m_pStream) return false;
    const CImageFileDirectory first(m_pStream, true);
    const bool hasSubIFD = first.GetSubIFDCount() > 0;
    // Two layouts are known: the first directory is the preview and its first SubIFD the raw
    // image, or the first is the raw image and the next one the preview.
    const CImageFileDirectory* const raw = hasSubIFD ? first.GetSubIFD(0) : &first;
    const CImageFileDirectory* const preview = hasSubIFD ? &first : first.GetNext();
    // Nothing has been stored up to here, so a refused file leaves the defaults in place.
    if (!preview || !IsRawAndPreview(*raw, *preview)) return false;
    m_bTagsRead = true;

    const CImageFileDirectory* const exif = first.GetChild();
    TakeExifValues(Entries(exif), m_Params);
    TakeMakerValues(Entries(exif ? exif->GetChild() : nullptr), m_Params);
    TakeDateTime(Entries(&first).ReadCharacters(kTagDateTime), m_Params);
    if (first.GetTagDataSize(kTagMake) > 4) m_sMake = first.GetString(kTagMake);
    std::uint16_t orientation = 1;
    Entries(&first).Take(kTagOrientation, orientation);
    // The mirrored orientations 2, 4, 5 and 7 count as not turned.
    m_nOrientationAngle = orientation == 6 ? 90 : orientation == 3 ? 180 : orientation == 8 ? 270 : 0;

    m_Params.m_nRawWidth = ClampSide(raw->GetImageWidth());
    m_Params.m_nRawLength = ClampSide(raw->GetImageLength());
    m_Params.m_nPreviewWidth = ClampSide(preview->GetImageWidth());
    m_Params.m_nPreviewLength = ClampSide(preview->GetImageLength());
    m_nBitsPerSample = raw->GetBitsPerSample();
    // Only the first strip's offset is kept; the samples are expected to follow from there in one
    // piece.
    m_nRawDataOffset = raw->GetStripOffset(0);
    m_nPreviewDataOffset = preview->GetStripOffset(0);
    // Also true for the photometric values 0 and 1, not just for CFA.
    m_bRawIsCFA = raw->GetPhotometric() != kPhotometricRGB;
    return true;
}

// The stream moves only after every check has passed, so false leaves its position alone. A null
// stream never gets that far, because m_bRawIsCFA is then still false.
bool CRawTagReader::SeekSamples(std::uint8_t rawKind, std::int32_t leastWidth, std::int32_t leastLength) {
    constexpr std::int32_t largestSide = 14999;
    if (!m_bRawIsCFA || m_nRawDataOffset == 0 || m_nBitsPerSample != 16 || m_Params.m_nMaker1 != rawKind)
        return false;
    if (m_Params.m_nRawWidth < leastWidth || m_Params.m_nRawLength < leastLength) return false;
    if (std::max(m_Params.m_nRawWidth, m_Params.m_nRawLength) > largestSide) return false;
    m_pStream->Seek(m_nRawDataOffset);
    return true;
}

bool CRawTagReader::SeekRawImage() {
    return SeekSamples(1, 1, 1);
}

bool CRawTagReader::SeekFullRawImage() {
    return SeekSamples(0, 4001, 2601);
}

std::vector<std::uint8_t> CRawTagReader::ReadPreviewImage() {
    // Also keeps the byte count small: at most 3 * 999 * 999 = 2994003, which fits 32 bits.
    constexpr std::int32_t largestSide = 999;
    if (m_nPreviewDataOffset == 0 ||
        std::max(m_Params.m_nPreviewWidth, m_Params.m_nPreviewLength) > largestSide)
        return {};
    const std::int32_t byteCount = 3 * m_Params.m_nPreviewWidth * m_Params.m_nPreviewLength;
    std::vector<std::uint8_t> rgb(byteCount);
    m_pStream->Seek(m_nPreviewDataOffset);
    // A preview that is cut short counts as none, rather than being returned partly filled.
    if (m_pStream->Read(rgb.data(), byteCount) != byteCount) return {};
    return rgb;
}
