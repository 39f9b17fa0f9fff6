// A raw capture as a DNG file: the 8-bit preview with the camera's tags, below it the raw image and the Exif
// directory.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/foundation/devices/back_models.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/foundation/streams/stream_buffer.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_kinds.h"
#include "engine/pipeline/image/image_rotation.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/capture_file/gray_mode.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/dng/dng_tags.h"
#include "engine/rawfiles/dng/lossless_jpeg.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr std::uint32_t kImageEditorCreator = 0x3842494D;  // 8BIM
// Service staff get an uncompressed file with this by-line.
constexpr char kUncompressedByline[] = "tznoiqhda";

constexpr std::uint16_t kChunkyPlanes = 1;
constexpr std::uint16_t kColorAreaSensor = 2;
constexpr std::uint16_t kDaylight = 1;
// In a DNG file this code also covers lossless JPEG, the form that EncodeLosslessJPEG produces.
constexpr std::uint16_t kJpegCompression = 7;

// From XYZ to the camera's colours.
constexpr std::array<double, 9> kEditionMatrix = {1.743, -0.922, -0.054, -0.455, 1.333,
                                                  0.129, -0.093, 0.226,  0.782};
constexpr std::array<double, 9> kOtherMatrix = {0.852, -0.326, -0.028, -0.508, 1.346,
                                                0.174, -0.145, 0.296,  0.781};

// The colours of the image's first 2 x 2 samples: 0 red, 1 green, 2 blue. Every sensor begins with red in the
// corner of its margins.
std::array<std::uint8_t, 4> GetFilterPattern(const CRawImageBufferInfo& buffer) {
    // The parities of the sensor row and column add up to the colour. Without margins the pattern
    // is 0, 1, 1, 2; with a top margin of 1 and no left margin it is 1, 2, 0, 1.
    const auto colorAt = [&](int row, int column) {
        return static_cast<std::uint8_t>((buffer.m_nTop + row) % 2 + (buffer.m_nLeft + column) % 2);
    };
    return {colorAt(0, 0), colorAt(0, 1), colorAt(1, 0), colorAt(1, 1)};
}

bool IsOneShot(const CRawCaptureInfo& capture) {
    return capture.m_BufferInfo.m_nShotKind == CRawImageBufferInfo::kOneShot;
}

// --- The raw image ---

struct RawImage {
    // One sample a pixel for a one-shot mosaic, three for the other shot kinds.
    std::vector<std::uint16_t> samples;
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool isCompressed = false;
};

// Without its margins. Nothing when the file has fewer samples than the record says.
std::optional<RawImage> ReadRawImage(CRawImageFile& file, const CRawCaptureInfo& capture) {
    const CRawImageBufferInfo& buffer = capture.m_BufferInfo;
    const bool isOneShot = IsOneShot(capture);
    RawImage image;
    image.width = isOneShot ? buffer.GetActiveWidth() : capture.RawBufferOutputWidth();
    image.height = isOneShot ? buffer.GetActiveHeight() : capture.RawBufferOutputHeight();
    if (image.width == 0 || image.height == 0) return std::nullopt;
    // A negative margin could make the copy below reach outside the samples.
    if (std::min({buffer.m_nLeft, buffer.m_nRight, buffer.m_nTop, buffer.m_nBottom}) < 0) return std::nullopt;
    // A one-shot file holds the whole sensor with its margins, the others three samples for each
    // output pixel: 24 for an output of 4 x 2.
    const std::size_t count = isOneShot ? std::size_t(buffer.m_nWidth) * buffer.m_nHeight
                                        : std::size_t{3} * image.width * image.height;
    // Checked before the resize, so that a damaged record can't ask for more memory than the file
    // has samples.
    if (count > file.GetRawSampleCount()) return std::nullopt;
    image.samples.resize(count);
    if (file.ReadRawData(image.samples) != count) return std::nullopt;
    // Images of several shots have no margins to cut and stay uncompressed, as isCompressed is
    // still false.
    if (!isOneShot) return image;

    // The encoder is given both sides as 16-bit numbers, so an image with a side above 65535 is
    // written plain.
    image.isCompressed = file.GetIPTCTag(CTagIPTC::kByline).GetText() != kUncompressedByline &&
                         std::max(image.width, image.height) <= UINT16_MAX;
    // Packs the active rows together in place. With a buffer width of 10, an active width of 7, a
    // left margin of 2 and a top margin of 1, row 0 moves from sample 12 to 0 and row 1 from 22 to
    // 7. A row never lands behind its source, so going from the top down overwrites no row that is
    // still to be moved.
    for (std::size_t row = 0; row < std::size_t(image.height); ++row) {
        std::memmove(&image.samples[row * image.width],
                     &image.samples[(buffer.m_nTop + row) * buffer.m_nWidth + buffer.m_nLeft],
                     image.width * sizeof(std::uint16_t));
    }
    image.samples.resize(std::size_t(image.width) * image.height);
    return image;
}

// The strip's size is known only afterwards, and noise can make it larger than the samples. So it is reserved
// for the worst case, which also makes it the file's last block.
bool WriteCompressedStrip(CImageFileDirectory& directory, const RawImage& image) {
    constexpr std::uint64_t mostBytesPerSample = 7;
    constexpr std::uint64_t headerBytes = 100;
    // A million samples reserve 7000100 bytes. The cap takes effect above some 306 million samples
    // and keeps the room within a signed 32-bit size.
    const std::uint64_t room =
        std::min<std::uint64_t>(headerBytes + mostBytesPerSample * image.samples.size(), INT32_MAX);
    CStream* const stream = directory.PrepareStrip(0, static_cast<std::uint32_t>(room));
    if (!stream) return false;
    constexpr std::int32_t bufferBytes = 1 << 20;
    std::uint64_t byteCount = 0;
    CStreamBuffer buffered(bufferBytes, stream);
    // The two colours of a row are components, so that each sample is predicted from one of its colour. Many
    // readers take no other form of a mosaic.
    const std::uint8_t colors = image.width % 2 == 0 ? 2 : 1;
    // A width of 4000 is passed as 2000 columns of two components, an odd one such as 4001 as 4001
    // columns of one. Either way a row has all its samples.
    EncodeLosslessJPEG(colors, image.samples, static_cast<std::uint16_t>(image.width / colors),
                       static_cast<std::uint16_t>(image.height), [&](std::span<const std::uint8_t> bytes) {
                           buffered.Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
                           byteCount += bytes.size();
                       });
    // The last bytes have to leave the buffer before the directory is asked for the strip again.
    buffered.Flush();
    // The second call gives strip 0 its real size in place of the reserved one. More bytes than
    // the room make the export fail.
    return byteCount <= room && directory.PrepareStrip(0, static_cast<std::uint32_t>(byteCount));
}

bool WritePlainStrip(CImageFileDirectory& directory, const RawImage& image) {
    // Each sample takes two bytes.
    CStream* const stream = directory.PrepareStrip(0, static_cast<std::uint32_t>(2 * image.samples.size()));
    if (stream)
        stream->WriteInt16Array(image.samples.data(), static_cast<std::int32_t>(image.samples.size()));
    return stream != nullptr;
}

bool WriteRawDirectory(CImageFileDirectory& directory, const RawImage& image,
                       const CRawCaptureInfo& capture) {
    if (image.isCompressed) directory.AddValueTag(kTagCompression, kJpegCompression, kTiffShort);
    directory.AddValueTag(kTagPlanarConfiguration, kChunkyPlanes, kTiffShort);
    directory.AddValueTag(kTagLightSource, kDaylight, kTiffShort);
    directory.AddValueTag(kTagSensingMethod, kColorAreaSensor, kTiffShort);
    constexpr double noAntiAliasFilter = 0;
    // Rational tags are handed over as doubles, here and in the functions below.
    directory.AddTagData(kTagAntiAliasStrength, kTiffRational, 1, &noAntiAliasFilter);

    if (IsOneShot(capture)) {
        // Some readers take every image with these tags for a mosaic.
        constexpr std::uint16_t cellSize[] = {2, 2};
        directory.AddTagData(kTagCFARepeatPatternDim, kTiffShort, 2, cellSize);
        // The array that GetFilterPattern returns lives until the end of this statement, so its
        // data outlasts the call.
        directory.AddTagData(kTagCFAPattern, kTiffByte, 4, GetFilterPattern(capture.m_BufferInfo).data());
        directory.SetOutputMode(kModeGray16, kPhotometricCFA);
    } else {
        // With three colours for each pixel there is no mosaic to resolve, so the image is
        // declared as linear RGB.
        directory.SetOutputMode(kModeRGB16, kPhotometricLinearRaw);
    }
    directory.SetImageWidth(image.width);
    directory.SetImageLength(image.height);
    directory.SetResolution(kNominalResolution);
    directory.SetResolutionUnit(kNoResolutionUnit);
    return image.isCompressed ? WriteCompressedStrip(directory, image) : WritePlainStrip(directory, image);
}

// --- The first directory ---

// How far the back was turned clockwise. The buffers of several shots are upright already.
std::int32_t GetRotation(const CRawCaptureInfo& capture) {
    // The fraction is dropped before the comparison: 90.7 counts as 90, but 89.9 becomes 89 and so
    // no turn at all.
    const float degrees = IsOneShot(capture) ? std::trunc(capture.m_fRotation) : 0;
    return degrees == 90 || degrees == 180 || degrees == 270 ? static_cast<std::int32_t>(degrees) : 0;
}

// What readers have to do with the raw image: turn it as the back was, then mirror and turn it as the
// description says.
std::uint16_t GetOrientation(const CRawCaptureInfo& capture, const CImageDescription& description) {
    // For each quarter turn clockwise. The second row mirrors from left to right before it turns.
    constexpr std::uint16_t orientations[2][4] = {{1, 6, 3, 8}, {2, 7, 4, 5}};
    const bool mirrors = description.GetMirror();
    // A turn before the mirroring is one the other way after it.
    const std::int32_t degrees = description.GetRotation() + GetRotation(capture) * (mirrors ? -1 : 1);
    // The mask brings any number of quarter turns into 0 to 3, negative ones too. Without a
    // mirror, 90 from the description and 90 from the back make 180, index 2 and orientation 3.
    // With a mirror, 0 and 90 make -90, which is -1 and so index 3, orientation 5.
    return orientations[mirrors][degrees / 90 & 3];
}

// Of 8-bit RGB. Empty when they can't be read.
std::vector<std::uint8_t> ReadPixels(const CImageFileDirectory& preview) {
    std::uint32_t byteCount = 0;
    CStream* const stream = preview.SeekStrip(0, byteCount);
    // The callers count on three bytes a pixel, so another output mode gives an empty result.
    if (!stream || preview.GetOutputMode() != kModeRGB) return {};
    std::vector<std::uint8_t> pixels(byteCount);
    const std::int32_t readBytes = stream->Read(pixels.data(), static_cast<std::int32_t>(byteCount));
    // A partly read strip counts as unreadable. The comparison is between a signed and an unsigned
    // number, and cmp_equal keeps a negative one from matching a large count.
    return std::cmp_equal(readBytes, byteCount) ? pixels : std::vector<std::uint8_t>();
}

// A capture's preview is upright, but readers turn it like the raw image. So it is turned back.
bool TurnBack(CImageFileDirectory& preview, std::int32_t rotation) {
    if (rotation == 0) return true;
    std::vector<std::uint8_t> pixels = ReadPixels(preview);
    if (pixels.empty()) return false;
    // The turned pixels go into the strip they came from, so the source has to be a copy.
    CStreamMemory upright(std::move(pixels));
    // Takes the sides before they are swapped below. The 24 is the bits of an 8-bit RGB pixel.
    const ImageToRotate image{static_cast<std::int32_t>(preview.GetImageWidth()),
                              static_cast<std::int32_t>(preview.GetImageLength()), 24};
    // A quarter turn swaps the sides, so 640 x 480 becomes 480 x 640. The number of pixels stays
    // the same, and the result fits the same strip.
    if (rotation != 180) {
        preview.SetImageWidth(image.height);
        preview.SetImageLength(image.width);
    }
    std::uint32_t byteCount = 0;
    // Reading has moved the stream to the end of the strip, so it is sought again before writing.
    CStream* const stream = preview.SeekStrip(0, byteCount);
    // A back turned by 90 gives a turn of 270 here, which cancels it.
    return stream && RotateImage(upright, *stream, image, 360 - rotation, 0, [] { return false; });
}

// Other programs show the preview in the picture's place.
void RenderMode(const CImageFileDirectory& preview, const CImageCorrection& correction) {
    std::vector<std::uint8_t> pixels = ReadPixels(preview);
    // When no gray mode is applied, the strip stays as it is.
    if (!ApplyGrayMode(pixels, correction)) return;
    std::uint32_t byteCount = 0;
    if (CStream* const stream = preview.SeekStrip(0, byteCount))
        stream->Write(pixels.data(), static_cast<std::int32_t>(pixels.size()));
}

std::string FormatDate(const CDateTime& date) {
    // A date with a four-digit year takes 19 characters and the closing null, and snprintf cuts
    // off whatever would exceed the array.
    char text[40];
    std::snprintf(text, sizeof text, "%04i:%02i:%02i %02i:%02i:%02i", date.GetYear(), date.GetMonth(),
                  date.GetDay(), date.GetHour(), date.GetMinute(), date.GetSecond());
    return text;
}

void AddCameraNames(CImageFileDirectory& directory, const CRawCaptureInfo& capture) {
    directory.AddStringTag(kTagMake, "Korvelunde/Tavrin");
    // Without a model code the file gets the make alone.
    if (capture.m_nModelCode == 0) return;
    const std::string back = BackModelName(capture.m_nModelCode);
    const std::string body = CameraBodyName(capture.m_nBodyCode);
    // The back's name stands alone when the body is unknown; otherwise both are joined by a dash.
    directory.AddStringTag(kTagModel, body == kUnknownModelName ? back : back + " - " + body);
}

void AddColorTags(CImageFileDirectory& directory, const CRawCaptureInfo& capture) {
    directory.AddValueTag(kTagLightSource, kDaylight, kTiffShort);
    directory.AddValueTag(kTagCalibrationIlluminant1, kDaylight, kTiffShort);
    const bool isEdition = capture.m_nModelCode == CRawCaptureInfo::kEditionModelCode;
    // The matrix has negative entries, hence the signed type.
    directory.AddTagData(kTagColorMatrix1, kTiffSRational, 9,
                         (isEdition ? kEditionMatrix : kOtherMatrix).data());
    std::array<double, 3> neutral;
    // The neutral colour is the reciprocal of the level: a level of 2 gives 0.5. Zero or less
    // gives 1, which avoids the division. The array has three places, so m_fLevel must not have
    // more.
    std::ranges::transform(capture.m_BufferInfo.m_fLevel, neutral.begin(),
                           [](double level) { return level > 0 ? 1 / level : 1; });
    directory.AddTagData(kTagAsShotNeutral, kTiffRational, 3, neutral.data());
}

void AddFirstDirectoryTags(CImageFileDirectory& directory, const CSourceInfo& source,
                           const CImageDescription& description, const CIPTCHandler& iptc,
                           bool isCompressed) {
    // Needs a source with a capture record, which ExportDNG has checked.
    const CRawCaptureInfo& capture = *source.GetCaptureInfo();
    // Readers take a JPEG difference of category 16 in a file of version 1.0 to have 16 more bits.
    const std::uint8_t version[] = {1, isCompressed ? std::uint8_t{1} : std::uint8_t{0}, 0, 0};
    directory.AddTagData(kTagDNGVersion, kTiffByte, 4, version);
    directory.AddTagData(kTagDNGBackwardVersion, kTiffByte, 4, version);
    // The first directory is the preview; the full image is in the directory below it.
    directory.SetSubfileType(kReducedResolution);
    directory.AddValueTag(kTagPlanarConfiguration, kChunkyPlanes, kTiffShort);
    directory.AddValueTag(kTagSensingMethod, kColorAreaSensor, kTiffShort);
    directory.AddValueTag(kTagOrientation, GetOrientation(capture, description), kTiffShort);
    directory.AddStringTag(kTagModel, BackModelName(capture.m_nModelCode));
    directory.AddStringTag(kTagUniqueCameraModel, BackModelName(capture.m_nModelCode));
    directory.AddStringTag(kTagImageDescription, iptc.GetTag(CTagIPTC::kCaption).GetText());
    directory.AddStringTag(kTagCopyright, iptc.GetTag(CTagIPTC::kRightsNotice).GetText());
    directory.AddStringTag(kTagDateTime, FormatDate(source.GetDateTime()));
    directory.AddStringTag(kTagDateTimeOriginal, FormatDate(source.GetDateTime()));
    directory.AddStringTag(kTagCameraSerialNumber, source.GetSerialNumber());
    AddColorTags(directory, capture);
}

// --- The Exif directory ---

void AddFraction(CImageFileDirectory& directory, std::uint16_t tag, std::uint16_t type, double value) {
    directory.AddTagData(tag, type, 1, &value);
}

// The thirds divide the way from one customary f-number to the next.
double GetFNumber(std::uint8_t apertureIndex) {
    // Index 3 is 2.8 itself, and index 4 lies a third of the way to 4, at 3.2. The table serves
    // indices up to 33, which is 90; a higher one would read past its end, so the caller has to
    // check the range.
    constexpr double stops[] = {2, 2.8, 4, 5.6, 8, 11, 16, 22, 32, 45, 64, 90};
    const int stop = apertureIndex / 3;
    const int thirds = apertureIndex % 3;
    return thirds == 0 ? stops[stop] : stops[stop] + (stops[stop + 1] - stops[stop]) * thirds / 3;
}

void AddExifTags(CImageFileDirectory& exif, const CRawCaptureInfo& capture, const CDateTime& date) {
    // Exif takes the version as four characters without a closing null, hence the count of 4.
    exif.AddTagData(kTagExifVersion, kTiffUndefined, 4, "0210");
    // The exposure index is used only from format version 8 on, and zero or less is left out.
    if (capture.m_nFormatVersion >= 8 && capture.m_nExposureIndex > 0) {
        exif.AddValueTag(kTagISOSpeedRatings, capture.m_nExposureIndex, kTiffShort);
    }
    if (capture.m_nShutterCode <= kLastShutterIndex + 1) {
        const auto value = static_cast<std::int16_t>(ShutterIndexToValue(capture.m_nShutterCode));
        const double seconds = static_cast<double>(ShutterValueToMicroseconds(value)) * 0.000001;
        AddFraction(exif, kTagExposureTime, kTiffRational, seconds);
        // Exif wants the shutter speed as a negative power of two: a quarter of a second gives 2,
        // and two seconds give -1, hence the signed type.
        AddFraction(exif, kTagShutterSpeedValue, kTiffSRational, -std::log2(seconds));
    }
    if (capture.m_nApertureCode <= kLastApertureIndex) {
        const double fNumber = GetFNumber(capture.m_nApertureCode);
        AddFraction(exif, kTagFNumber, kTiffRational, fNumber);
        // The aperture counts in stops, twice the base-2 logarithm of the f-number: 8 gives 6.
        AddFraction(exif, kTagApertureValue, kTiffRational, 2 * std::log2(fNumber));
    }
    // A year of 0 marks a missing date, and both date tags are left out.
    if (date.GetYear() == 0) return;
    exif.AddStringTag(kTagDateTimeOriginal, FormatDate(date));
    exif.AddStringTag(kTagDateTimeDigitized, FormatDate(date));
}

}  // namespace

void CRawImageFile::WriteExifDirectory(CImageFileDirectory& first) {
    const std::optional<CSourceInfo> source = ReadSourceInfo();
    // A film scan gets neither an Exif directory nor camera names.
    if (!source || source->GetSourceKind() != RawSourceKind::kCameraCapture) return;
    CImageFileDirectory& exif = *first.SetChildDirectory(kTagExifDirectory);
    // The pointer can't be null here, since reading a camera capture always creates its record.
    AddExifTags(exif, *source->GetCaptureInfo(), m_captureDate);
    AddCameraNames(first, *source->GetCaptureInfo());
    // Only the child is written here. The names went into `first`, which the caller still has to
    // write, as ExportDNG does afterwards.
    exif.Write();
}

RawFileStatus CRawImageFile::ExportDNG(CFileSpec destination, const CImageDescription& description,
                                       const CImageCorrection& correction, CProgress* progress) {
    const auto report = [progress](double fraction) {
        if (progress) progress->SetFraction(fraction);
    };
    const CTempOpen open(*this, kReadOnly);
    // The preview is the directory after the capture file's first one.
    CImageFileDirectory* const preview = IsOpen() ? m_pDirectory->GetNext() : nullptr;
    const std::optional<CSourceInfo> source = ReadSourceInfo();
    if (!preview || !preview->IsValid() || !source || !source->GetCaptureInfo())
        return RawFileStatus::kFailed;
    const CRawCaptureInfo& capture = *source->GetCaptureInfo();
    LoadIPTC();
    // All samples are read before the new file is made, so a damaged capture fails without
    // starting one.
    const std::optional<RawImage> image = ReadRawImage(*this, capture);
    if (!image) return RawFileStatus::kFailed;
    report(0.1);

    destination.SetCreator(kImageEditorCreator);
    const std::unique_ptr<CNewFile> file = gStreamFactory->MakeNewFile(destination);
    CImageFileDirectory first(&file->GetStream(), *preview);
    // Works on the new file's directory, which was built from the preview. The turn has to
    // succeed, as the orientation tag set below counts on it.
    if (!first.IsValid() || !TurnBack(first, GetRotation(capture))) return RawFileStatus::kFailed;
    RenderMode(first, correction);
    AddFirstDirectoryTags(first, *source, description, m_iptc, image->isCompressed);
    // Here 0 means success, unlike the bool results around it.
    if (m_iptc.Write(first) != 0) return RawFileStatus::kFailed;
    report(0.4);

    if (!WriteRawDirectory(*first.AddSubIFD(), *image, capture)) return RawFileStatus::kFailed;
    report(0.9);

    WriteExifDirectory(first);
    // A cancel is looked at only here, once everything is written. It returns the same status as a
    // failure.
    if (!first.WriteFromRoot() || (progress && progress->CheckCancel())) return RawFileStatus::kFailed;
    // Each failure above returns before this line, so only a complete file is committed.
    file->Commit();
    report(1);
    return RawFileStatus::kOK;
}
