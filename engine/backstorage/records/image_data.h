#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "engine/backstorage/records/file_data.h"
#include "engine/colour/maths/color_matrix.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/rawfiles/capture_file/back_image_record.h"

class CRawColorCorrection;
class CRawTagReader;

// The header of an image in a back's storage, with its thumbnail. It is also made from the tags of the
// edition back's files, so that these are listed and exported like the others.
struct CY58_ImageData : CY58_FileData, BackShotValues, CBackImageRecord {
    // Values of `model`.
    static constexpr std::uint8_t kFirstModel = 8;
    static constexpr std::uint8_t kEditionModel = 13;
    // Its picture is the middle of the sensor, without kShortSensorMargin rows above and below.
    static constexpr std::uint8_t kShortSensorModel = 14;
    static constexpr std::int32_t kShortSensorMargin = 510;
    // Of `previewType`, once the thumbnail is RGB for display.
    static constexpr std::uint8_t kPreviewConverted = 2;
    // Takes 8-bit RGB from the profile that the file names to the display's, in place.
    using DisplayConversion = std::function<void(const CFileSpec& profile, std::span<std::uint8_t> rgb)>;

    // With `refresh` the head, the angle and the thumbnail stay. After a failure the record is useless.
    bool Unpack(std::span<const std::uint8_t> bytes, bool refresh);
    // The reader has read its tags. The digits of the file's name go into the image number.
    bool FromRawTags(CRawTagReader* reader, std::string_view fileName, std::uint32_t fallbackNumber);
    void SetGeometry(std::uint16_t newWidth, std::uint16_t newHeight, const CXRect& newCrop);
    void SetSourceFile(const CFileSpec& file, DisplayConversion owner);
    std::size_t GetThumbnailSize() const;
    // The header with its thumbnail, as a local copy holds it.
    std::int32_t GetHeaderBlockSize() const;
    CColorVector GetGains() const { return gains; }

    // Decodes the thumbnail for display, once. The correction may be null.
    void ConvertPreview(CRawColorCorrection* correction);
    // Fills a destination of GetThumbnailSize bytes with rotated 8-bit RGB.
    void CopyRotatedThumbnail(std::span<std::uint8_t> destination) const;

    Summary GetSummary() const override;
    void GetThumbnailPixels(std::span<std::uint8_t> rgb) const override { CopyRotatedThumbnail(rgb); }

    std::uint8_t bodyCode = 99;
    std::int16_t iso = 50;
    // Kelvin; with bit 15 a code for fixed gains, with bits 15 and 14 for the stored ones.
    std::uint16_t whiteBalance = 5700;
    std::array<float, 3> gains{2.3128f, 1.1519f, 1.4461f};
    std::array<float, 9> matrix{1.8799f, -1.5894f, 0.7100f,  -0.2258f, 0.6903f,
                                0.5357f, 0.0344f,  -0.5927f, 1.5584f};
    std::uint8_t model = kFirstModel;
    std::uint8_t revision = 0;

    // From sensor values to the colours of the stored thumbnail.
    CColorMatrix thumbnailMatrix;
    // The thumbnail has that many more rows above and below previewHeight.
    std::int32_t thumbnailCropRows = 0;
    std::vector<std::uint8_t> thumbnail;
    // The camera's colour correction of the moment, which develops the thumbnail. It may be empty, and return
    // null.
    std::function<CRawColorCorrection*()> getCorrection;

private:
    bool UnpackColors(std::span<const std::uint8_t> bytes);
    void ChooseGains();
    void AdjustCrop();
    bool IsPlausible() const;
    bool UnpackThumbnail(std::span<const std::uint8_t> bytes);
    std::vector<std::uint8_t> DecodeThumbnail(CRawColorCorrection* correction) const;
    void ConvertPreviewRow(CRawColorCorrection* correction, std::span<std::uint16_t> row,
                           std::uint8_t* rgb) const;

    CFileSpec m_sourceFile;
    DisplayConversion m_toDisplay;
};
