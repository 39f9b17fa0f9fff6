/*
 * Fills an image record from one of two sources: the header bytes of a back's file, or the tags of
 * an edition back's file. With a header, the shot values come first, then the colours, from which
 * gains and crop are settled; a plausibility check then guards the copying of the thumbnail. The
 * tags fill the same fields directly and leave the thumbnail empty. previewHeight and
 * thumbnailCropRows have to change together, since only both give the number of stored rows.
 */
#include "engine/backstorage/records/image_data.h"

#include <algorithm>

#include "engine/backstorage/records/sensor_variant.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"

namespace {

constexpr std::size_t kBodyCodeOffset = 100;
constexpr std::size_t kIsoOffset = 202;
constexpr std::size_t kModelOffset = 246;
constexpr std::uint16_t kFixedGains = 0x8000;
constexpr std::uint16_t kStoredGains = 0xC000;
constexpr std::uint8_t kDevelopedPreview = 3;

// Values below 0x8000 are temperatures already. Codes whose top three bits are 101 choose a preset
// with their low four bits, so 0xA002 gives 5200. An index past the table, as in 0xA006, and the
// remaining codes give 5000.
std::uint16_t ToKelvin(std::uint16_t whiteBalanceCode) {
    constexpr std::array<std::uint16_t, 6> presets{3200, 4100, 5200, 5400, 6000, 7000};
    if (whiteBalanceCode < kFixedGains) return whiteBalanceCode;
    const std::size_t preset = whiteBalanceCode & 0x0F;
    return whiteBalanceCode >> 13 == 0b101 && preset < presets.size() ? presets[preset] : 5000;
}

// From the edition back's white-balanced sensor values to the colours of its previews.
CColorMatrix GetEditionPreviewMatrix() {
    constexpr CColorMatrix first(1.88818359375, -0.9444580078125, -0.150146484375, -0.8377685546875,
                                 1.7376708984375, 0.0849609375, 0.3155517578125, -0.5196533203125,
                                 1.473388671875);
    constexpr CColorMatrix second(0.5418701171875, 0.427734375, -0.0054931640625, 0.2001953125, 0.89013671875,
                                  -0.09033203125, 0.041259765625, -0.2320556640625, 1.0157470703125);
    return first.Multiply(second);
}

// Appends the digits of the name in decimal: 12 with "A34" gives 1234. The fallback counts only
// when the number is zero, and from 0xFFFF0000 up it keeps its low 16 bits, so 0xFFFF0005 becomes
// 5. Too many digits wrap round modulo 2^32.
std::uint32_t MakeImageNumber(std::uint32_t number, std::uint32_t fallback, std::string_view name) {
    // Higher numbers name calibration records.
    if (number == 0) number = fallback >= 0xFFFF0000 ? fallback & 0xFFFF : fallback;
    for (const char letter : name) {
        if (letter >= '0' && letter <= '9') number = number * 10 + (letter - '0');
    }
    return number;
}

}  // namespace

// A refresh doesn't read the head, so it relies on the version that an earlier full read has left.
bool CY58_ImageData::Unpack(std::span<const std::uint8_t> bytes, bool refresh) {
    if (!refresh && (!CY58_FileData::Unpack(bytes) || version > 1)) return false;
    // On a refresh the thumbnail in memory may be converted already. previewType has to go on
    // describing that one, not the one in the bytes.
    const BackShotValues before = *this;
    if (!UnpackShotValues(bytes, version)) return false;
    if (refresh) {
        angle = before.angle;
        previewType = before.previewType;
    }
    if (imageCorrection == 0 || imageCorrection == 0x40) imageCorrection |= kBigEndian;
    // previewType must be settled by now, as the thumbnail's matrix depends on it. AdjustCrop in
    // turn needs the model that is read here.
    if (!UnpackColors(bytes)) return false;
    ChooseGains();
    AdjustCrop();
    // The check has to come first, because the thumbnail's size is computed from fields that must
    // not be negative.
    return IsPlausible() && (refresh || UnpackThumbnail(bytes));
}

bool CY58_ImageData::UnpackColors(std::span<const std::uint8_t> bytes) {
    CPackedReader reader(bytes, kBodyCodeOffset);
    bodyCode = reader.ReadUInt8();
    reader.Seek(kIsoOffset);
    iso = reader.ReadInt16();
    whiteBalance = reader.ReadUInt16();
    // Fixed-point numbers with 4096 as 1.0: a stored 8192 is a gain of 2, and a signed matrix
    // element of -2048 is -0.5.
    for (float& gain : gains)
        gain = reader.ReadUInt16() / 4096.0f;
    for (float& element : matrix)
        element = reader.ReadInt16() / 4096.0f;
    // This takes the gains as stored, so it has to happen before ChooseGains replaces them.
    thumbnailMatrix =
        previewType < kDevelopedPreview ? CColorMatrix() : CColorMatrix(matrix).ScaleColumns(gains);
    reader.Seek(kModelOffset);
    // A stored model below 8 counts as 8. Version 0 gets fixed values without reading either byte.
    model = version == 0 ? kFirstModel : std::max(reader.ReadUInt8(), kFirstModel);
    revision = version == 0 ? 0 : reader.ReadUInt8();
    return reader.IsOK();
}

void CY58_ImageData::ChooseGains() {
    if (whiteBalance >= kStoredGains) {
        if (std::ranges::count(gains, 0.0f) == 0) return;
        // Stored gains with a zero among them are given up; 4600 leads to the branch below 5000,
        // which sets 1.952, 1 and 1.2769.
        whiteBalance = 4600;
    }
    // The codes must be caught before the temperatures are compared, or they would pass for very
    // high ones.
    if (whiteBalance >= kFixedGains) {
        gains = {2, 1, 1.25f};
    } else if (whiteBalance < 4000) {
        gains = {1.6592f, 1, 1.9888f};
    } else if (whiteBalance < 5000) {
        gains = {1.952f, 1, 1.2769f};
    } else {
        gains = {2.44f, 1, 1.13f};
    }
}

void CY58_ImageData::AdjustCrop() {
    // Serial number 13456 has 3 as its thousands digit, so a first model with it is treated as the
    // short-sensor one.
    if (model == kFirstModel && serial / 1000 % 10 == 3) model = kShortSensorModel;
    thumbnailCropRows = 0;
    if (model == kShortSensorModel) {
        crop.m_top += kShortSensorMargin;
        crop.m_bottom -= kShortSensorMargin;
        // An eighth of the rows goes at either end: 120 rows become 90, with 15 cut above and
        // below.
        thumbnailCropRows = previewHeight / 8;
        previewHeight = static_cast<std::int16_t>(previewHeight - 2 * thumbnailCropRows);
    }
    // Other left edges stay as they are; the replaced crop is 4080 columns wide.
    if (sensorKind == kSensor16M && crop.m_left == 35) {
        crop.m_left = 37;
        crop.m_right = 4117;
    }
}

// The crop must be ordered and lie within the image, though it may be empty. kGeometryConverted is
// refused because SetGeometry sets it, once a record no longer has the geometry it was read with.
bool CY58_ImageData::IsPlausible() const {
    const bool isKnownKind = kind >= BackImageKind::kSingleShot && kind <= BackImageKind::kSixteenShots;
    const bool holdsCrop = crop.m_left >= 0 && crop.m_top >= 0 && crop.m_right >= crop.m_left &&
                           crop.m_bottom >= crop.m_top && width >= crop.m_right && height >= crop.m_bottom;
    return isKnownKind && holdsCrop && width <= INT16_MAX && height <= INT16_MAX && previewWidth >= 0 &&
           previewHeight >= 0 && previewType <= kDevelopedPreview && !(imageCorrection & kGeometryConverted);
}

bool CY58_ImageData::UnpackThumbnail(std::span<const std::uint8_t> bytes) {
    thumbnail.clear();
    const std::optional<std::size_t> offset = FindPreviewOffset(bytes, version);
    // A missing offset is a failure, but a header without a preview succeeds with an empty
    // thumbnail.
    if (!offset || previewType == 0) return offset.has_value();
    const std::size_t size = std::size_t{3} * previewWidth * (previewHeight + 2 * thumbnailCropRows);
    if (*offset + size > bytes.size()) return false;
    thumbnail.assign(bytes.begin() + *offset, bytes.begin() + *offset + size);
    return true;
}

// A null reader leaves the record untouched. Otherwise everything is reset first, including
// getCorrection and the source file, so these have to be set after this call.
bool CY58_ImageData::FromRawTags(CRawTagReader* reader, std::string_view fileName,
                                 std::uint32_t fallbackNumber) {
    if (!reader) return false;
    const CRawCaptureParams& params = reader->GetParams();
    const bool isPlain = reader->SeekRawImage();
    *this = {};
    kind = isPlain                 ? BackImageKind::kSingleShot
           : params.m_nMaker1 == 2 ? BackImageKind::kOtherFileVariant
                                   : BackImageKind::kOtherFile;
    dataOffset = reader->GetRawDataOffset();
    date = {params.m_nYear, params.m_nMonth,  params.m_nDay,
            params.m_nHour, params.m_nMinute, params.m_nSecond};
    name = fileName.substr(0, 15);
    imageNumber = MakeImageNumber(params.m_nUniqueID2, fallbackNumber, name);
    serial = static_cast<std::int32_t>(params.m_nUniqueID1);

    bodyCode = static_cast<std::uint8_t>(params.m_nMaker12);
    sensorKind = kSensorEdition;
    model = kEditionModel;
    apertureValue = FNumberToApertureValue(params.m_nFNumber10);
    shutterValue = ExposureTimeToShutterValue(params.m_nExposureNum, params.m_nExposureDen);
    // Milliseconds, capped to fit 16 bits: 1/125 s gives 8 and 100 s gives 65535. A zero
    // denominator gives 0.
    exposureTime = integrationTime = static_cast<std::uint16_t>(
        params.m_nExposureDen == 0 ? 0
                                   : std::min(params.m_nExposureNum * 1000 / params.m_nExposureDen, 0xFFFF));
    iso = params.m_nISO;

    SetAngle(reader->GetOrientationAngle());
    width = std::max<std::int16_t>(params.m_nRawWidth, 0);
    height = std::max<std::int16_t>(params.m_nRawLength, 0);
    const std::int32_t margin = isPlain ? 4 : 0;
    crop = CXRect(margin, margin, width - margin, height - margin);
    previewWidth = std::max<std::int16_t>(params.m_nPreviewWidth, 0);
    previewHeight = std::max<std::int16_t>(params.m_nPreviewLength, 0);
    // Together with kEditionModel this makes GetCoding choose three developed samples for each
    // pixel.
    previewType = previewWidth > 0 && previewHeight > 0 ? kDevelopedPreview : 0;

    whiteBalance = ToKelvin(params.m_nMaker5);
    gains = params.m_WhiteBalance.ToFloats();
    matrix = params.m_ColorMatrix.ToFloats();
    thumbnailMatrix = GetEditionPreviewMatrix().ScaleColumns(params.m_WhiteBalance);
    return true;
}

void CY58_ImageData::SetGeometry(std::uint16_t newWidth, std::uint16_t newHeight, const CXRect& newCrop) {
    width = newWidth;
    height = newHeight;
    crop = newCrop;
    imageCorrection |= kGeometryConverted;
}

void CY58_ImageData::SetSourceFile(const CFileSpec& file, DisplayConversion owner) {
    m_sourceFile = file;
    m_toDisplay = std::move(owner);
}

std::size_t CY58_ImageData::GetThumbnailSize() const {
    return previewType != 0 ? std::size_t{3} * previewWidth * previewHeight : 0;
}

// A preview of 160 by 90 pixels with 15 rows cut at either end needs 1680 + 3 * 160 * 120 = 59280
// bytes.
std::int32_t CY58_ImageData::GetHeaderBlockSize() const {
    // With the rows that are cut off the thumbnail: without them the header could not be read again.
    const std::int32_t storedRows = previewHeight + 2 * thumbnailCropRows;
    return previewType != 0 ? 1680 + 3 * previewWidth * storedRows : 656;
}

CBackImageRecord::Summary CY58_ImageData::GetSummary() const {
    return {.name = name,
            .volumeNumber = serial,
            .folderNumber = static_cast<std::int32_t>(imageNumber),
            .date = GetDateTime(),
            .width = width,
            .height = height,
            .captureType = static_cast<std::int32_t>(kind),
            .rotation = angle,
            .crop = crop,
            .thumbnailWidth = previewWidth,
            .thumbnailHeight = previewHeight,
            .hasImage = previewType != 0 && !thumbnail.empty()};
}
