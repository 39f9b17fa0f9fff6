// The thumbnail of a raw capture file: as it is stored, and as the file's current setting renders it.

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/colour/color_manager.h"
#include "engine/colour/color_world.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/image/image_rotation.h"
#include "engine/pipeline/view/image_cache.h"
#include "engine/rawfiles/capture_file/back_image_record.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/capture_file/gray_mode.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

// Shared by all raw files, and null when there is no cache, so each use tests it first. Rendered
// pictures are then kept in the file object itself.
CImageCache* gThumbnailCache = nullptr;

// --- As it is stored ---

namespace {

// 0 when the picture is none or doesn't fit.
std::size_t GetByteCount(std::int64_t width, std::int64_t height, std::size_t room) {
    // The room counts at most kThumbnailBytes, even if the caller has more. Comparing pixels with
    // a third of the room avoids multiplying by 3 before the size is known to be small.
    const bool fits =
        width > 0 && height > 0 && std::cmp_less_equal(width * height, std::min(room, kThumbnailBytes) / 3);
    return fits ? static_cast<std::size_t>(3 * width * height) : 0;
}

bool ReadThumbnailTag(const CImageFileDirectory& directory, std::int32_t& width, std::int32_t& height,
                      std::span<std::uint8_t> rgb) {
    std::uint32_t size = 0;
    CStream* const stream = directory.SeekTagData(kTagThumbnail, size);
    if (!stream) return false;
    // The version comes first in the header and is skipped, as the layout is read the same way for
    // each.
    stream->ReadInt16();
    const std::int32_t storedWidth = stream->ReadInt16();
    const std::int32_t storedHeight = stream->ReadInt16();
    const auto byteCount = static_cast<std::int32_t>(GetByteCount(storedWidth, storedHeight, rgb.size()));
    // The header, the reserved part and the pixels must all lie within the tag, or the read would
    // run into whatever follows it. The caller's size is changed only after this test.
    if (byteCount == 0 || kThumbnailHeaderBytes + kThumbnailReservedBytes + byteCount > size) return false;
    // The reserved part lies between the header and the pixels and is not needed for reading.
    stream->Seek(stream->Tell() + std::int64_t{kThumbnailReservedBytes});
    width = storedWidth;
    height = storedHeight;
    return stream->Read(rgb.data(), byteCount) == byteCount;
}

// Each pixel is the mean of those that it covers in a line of 14-bit samples.
void ReduceLine(std::span<const std::uint16_t> line, std::span<std::uint8_t> reduced) {
    const std::size_t width = line.size() / 3;
    const std::size_t reducedWidth = reduced.size() / 3;
    for (std::size_t i = 0; i < reduced.size(); ++i) {
        // The pixel covers the columns from first up to, but not including, end. Reducing 10 to 4
        // gives the bounds 0, 2, 5, 7 and 10, so each column counts exactly once. The line must be
        // at least as wide as the result, or a range could be empty and the mean would divide by
        // 0.
        const std::size_t first = i / 3 * width / reducedWidth;
        const std::size_t end = (i / 3 + 1) * width / reducedWidth;
        std::uint64_t sum = 0;
        for (std::size_t x = first; x < end; ++x)
            sum += line[3 * x + i % 3];
        // The division binds tighter than the shift: first the mean, then from 14 bits to 8. 16383
        // >> 6 is 255.
        reduced[i] = static_cast<std::uint8_t>(sum / (end - first) >> 6);
    }
}

// The first image of a DNG file, reduced when it has too many pixels.
bool ReadFirstImage(CImageFileDirectory& directory, std::int32_t& width, std::int32_t& height,
                    std::span<std::uint8_t> rgb) {
    constexpr std::int64_t largestSide = 65535;
    const std::int64_t fullWidth = directory.GetImageWidth();
    const std::int64_t fullHeight = directory.GetImageLength();
    const std::int64_t longerSide = std::max(fullWidth, fullHeight);
    if (directory.GetOutputMode() != kModeRGB || longerSide > largestSide) return false;
    // An image that fits keeps its size. Otherwise its longer side becomes kThumbnailSide and the
    // other follows in proportion, so 6000 x 4000 gets a height of two thirds of that side. The
    // lower limit of 1 keeps a very narrow image from vanishing.
    const std::int64_t newLongerSide =
        GetByteCount(fullWidth, fullHeight, kThumbnailBytes) ? longerSide : kThumbnailSide;
    width = static_cast<std::int32_t>(std::max<std::int64_t>(fullWidth * newLongerSide / longerSide, 1));
    height = static_cast<std::int32_t>(std::max<std::int64_t>(fullHeight * newLongerSide / longerSide, 1));
    if (GetByteCount(width, height, rgb.size()) == 0) return false;

    std::vector<std::uint16_t> line(3 * fullWidth);
    for (std::int64_t y = 0; y < height; ++y) {
        // Takes the row at the middle of the band that each reduced row stands for: from 4000 rows
        // to 100, these are rows 20, 60, 100 and so on. At full size the formula gives y itself.
        // Rows are picked, while columns are averaged.
        if (!directory.ReadRow(static_cast<std::uint32_t>((2 * y + 1) * fullHeight / (2 * height)),
                               line.data()))
            return false;
        ReduceLine(line, rgb.subspan(3 * width * y, 3 * width));
    }
    return true;
}

bool ReadFromRecord(const CBackImageRecord& record, std::int32_t& width, std::int32_t& height,
                    std::span<std::uint8_t> rgb) {
    const CBackImageRecord::Summary image = record.GetSummary();
    if (GetByteCount(image.thumbnailWidth, image.thumbnailHeight, rgb.size()) == 0) return false;
    width = image.thumbnailWidth;
    height = image.thumbnailHeight;
    // A rotation within 45 degrees of 90 or 270 counts as a quarter turn, and the sides change
    // places: 100 does so, 200 doesn't. The byte count is the same either way, so the test above
    // holds for both.
    if (std::fabs(image.rotation - 90) < 45 || std::fabs(image.rotation - 270) < 45) std::swap(width, height);
    record.GetThumbnailPixels(rgb);
    return true;
}

}  // namespace

RawFileStatus CRawImageFile::WriteThumbnail(std::int32_t width, std::int32_t height,
                                            std::span<const std::uint8_t> rgb) {
    const std::size_t byteCount = GetByteCount(width, height, rgb.size());
    // The sides are stored as 16-bit numbers, so a longer one could not be read back.
    if (byteCount == 0 || std::max(width, height) > INT16_MAX) return RawFileStatus::kFailed;
    const RawFileStatus status = Change([&](CImageFileDirectory& directory) {
        CStream* const stream = directory.AddTagBlock(
            kTagThumbnail, kTiffByte,
            static_cast<std::uint32_t>(kThumbnailHeaderBytes + kThumbnailReservedBytes + byteCount));
        if (!stream) return false;
        stream->WriteInt16(kThumbnailVersion);
        stream->WriteInt16(static_cast<std::int16_t>(width));
        stream->WriteInt16(static_cast<std::int16_t>(height));
        // The reserved part gets the first bytes of the picture, padded with zeros if the picture
        // is shorter. The complete pixels follow after it, where ReadThumbnailTag looks for them.
        std::uint8_t reserved[kThumbnailReservedBytes] = {};
        std::copy_n(rgb.begin(), std::min(byteCount, sizeof reserved), reserved);
        stream->Write(reserved, sizeof reserved);
        stream->Write(rgb.data(), static_cast<std::int32_t>(byteCount));
        return true;
    });
    // Whatever was rendered came from the former picture. It is dropped even if the write failed,
    // which costs no more than rendering it again.
    InvalidateThumbnail();
    return status;
}

RawFileStatus CRawImageFile::ReadThumbnail(std::int32_t& width, std::int32_t& height,
                                           std::span<std::uint8_t> rgb) {
    if (m_fileKind == RawFileKind::kBackImage) {
        // The separate status tells GetThumbnailImage that the picture came from the record and
        // that the file's settings are not to be applied to it.
        return ReadFromRecord(*m_pImageRecord, width, height, rgb) ? RawFileStatus::kFromRecord
                                                                   : RawFileStatus::kFailed;
    }
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen()) return RawFileStatus::kFailed;
    // A DNG file has its small picture as its first image, the others under a tag of their own.
    const bool isRead = m_fileKind == RawFileKind::kDNG ? ReadFirstImage(*m_pDirectory, width, height, rgb)
                                                        : ReadThumbnailTag(*m_pDirectory, width, height, rgb);
    return isRead ? RawFileStatus::kOK : RawFileStatus::kFailed;
}

// --- Rendering ---

namespace {

void ApplyCurves(std::span<std::uint8_t> rgb, CImageCorrection& correction, CColorManager* colorManager) {
    std::uint8_t tables[3][256];
    // The gray balance goes first, since the tables are built from the correction as it then
    // stands. Each sample is looked up in the table of its channel, which i % 3 selects.
    correction.UpdateGrayBalance(colorManager);
    correction.BuildPreviewTables(&tables[0][0]);
    for (std::size_t i = 0; i < rgb.size(); ++i)
        rgb[i] = tables[i % 3][rgb[i]];
}

void CorrectColors(std::span<std::uint8_t> rgb, CImageCorrection& correction) {
    correction.PrepareColorCorrection();
    // Leaves before the samples are copied if there is nothing to correct.
    if (!correction.GetApplyCC() || !correction.HasColorCorrection()) return;
    std::vector<std::uint16_t> samples(rgb.size());
    // The correction works on 14-bit samples. 255 becomes 16320 and returns as 255, so a level
    // that the correction leaves alone survives both shifts. The call below reads and writes the
    // same buffer.
    std::ranges::transform(rgb, samples.begin(),
                           [](std::uint8_t level) { return static_cast<std::uint16_t>(level << 6); });
    correction.ApplyColorCorrection(samples.data(), static_cast<std::int32_t>(samples.size()),
                                    samples.data());
    std::ranges::transform(samples, rgb.begin(),
                           [](std::uint16_t sample) { return static_cast<std::uint8_t>(sample >> 6); });
}

void ConvertToMonitor(std::span<std::uint8_t> rgb, const CImageCorrection& correction,
                      CColorManager& colorManager) {
    CFileSpec profile = correction.GetInputProfile();
    static_cast<void>(colorManager.ValidateProfile(kProfileInput, profile));
    // The input profile is preferred. The results of the validation can be ignored, because the
    // name is what decides: if it is empty, the RGB profile takes its place.
    if (profile.GetName().empty()) {
        profile = correction.GetRGBProfile();
        static_cast<void>(colorManager.ValidateProfile(kProfileRGB, profile));
    }
    CFileSpec monitor;
    // The monitor is named by a key instead of a profile file.
    monitor.SetName(kMonitorProfileKey);
    colorManager.ApplyColorWorld8(CColorWorld(profile, monitor), rgb.data(),
                                  static_cast<std::int32_t>(rgb.size() / 3));
}

}  // namespace

void CRawImageFile::ApplySettingToThumbnail(std::span<std::uint8_t> rgb, std::int32_t& width,
                                            std::int32_t& height, const CImageDescription& description,
                                            CImageCorrection& correction, CColorManager* colorManager) {
    // A size that doesn't match the pixels leaves them untouched. The test divides for the same
    // reason as in WritePreview.
    if (width <= 0 || height <= 0 || rgb.size() / 3 / width < std::size_t(height)) return;
    rgb = rgb.first(std::size_t{3} * width * height);
    // Width and height are references, so the caller gets the size of the turned picture. The
    // steps after this treat each pixel by itself and need no size.
    MirrorAndRotate(rgb, width, height, description.GetMirror(), description.GetRotation());
    ApplyCurves(rgb, correction, colorManager);
    CorrectColors(rgb, correction);
    // A picture made gray is finished. Without a colour manager the conversion is left out and the
    // colours stay in the profile of the file.
    if (!ApplyGrayMode(rgb, correction) && colorManager) ConvertToMonitor(rgb, correction, *colorManager);
}

// --- Keeping what was rendered ---

RawFileStatus CRawImageFile::GetThumbnailImage(std::int32_t& width, std::int32_t& height,
                                               std::span<std::uint8_t> rgb, bool& fromCache,
                                               CColorManager* colorManager) {
    // On entry fromCache set means that the caller wants only what is at hand. If neither this
    // object nor the cache has it, the call ends here without opening the file. On return it tells
    // whether the cache supplied the picture.
    if (fromCache && !m_pThumbnail && !IsThumbnailCached()) return RawFileStatus::kNotCached;
    fromCache = false;
    // The pixels are written before their size is known to the caller, so there must be room for
    // the largest thumbnail.
    if (rgb.size() < kThumbnailBytes) return RawFileStatus::kFailed;
    if (GetKeptThumbnail(width, height, rgb, fromCache)) return RawFileStatus::kOK;

    // Held to the end, so that reading the picture and loading the settings share one opening.
    const CTempOpen open(*this, kReadOnly);
    const RawFileStatus status = ReadThumbnail(width, height, rgb);
    if (status == RawFileStatus::kFailed) return status;
    if (status == RawFileStatus::kFromRecord) {
        // A picture from a record is returned as it is and not kept. Only for an image bank file
        // is it rendered, with a default correction and description, and then kept like the
        // others.
        if (!IsImageBankFile()) return RawFileStatus::kOK;
        CImageCorrection correction;
        ApplySettingToThumbnail(rgb, width, height, CImageDescription(), correction, colorManager);
    } else if (const CImageSetting* const setting = GetCurrentSetting();
               setting && setting->GetDescription() && setting->GetCorrection()) {
        ApplySettingToThumbnail(rgb, width, height, *setting->GetDescription(), *setting->GetCorrection(),
                                colorManager);
    }
    // Uses the size after rendering, which a rotation may have changed. A file without a complete
    // current setting keeps its picture as stored.
    KeepThumbnail(width, height, rgb.first(std::size_t{3} * width * height));
    return RawFileStatus::kOK;
}

bool CRawImageFile::GetKeptThumbnail(std::int32_t& width, std::int32_t& height, std::span<std::uint8_t> rgb,
                                     bool& fromCache) {
    // The object's own copy is preferred to the cache and is returned whatever size was asked for.
    if (m_pThumbnail) {
        width = m_pThumbnail->width;
        height = m_pThumbnail->height;
        std::ranges::copy(m_pThumbnail->rgb, rgb.begin());
        return true;
    }
    // On entry width and height hold the wanted size. It is noted first because Get overwrites
    // both.
    const std::int32_t wantedSide = std::max(width, height);
    const std::string key = GetCacheKey();
    fromCache = gThumbnailCache && gThumbnailCache->Get(key, width, height, rgb.data(), false);
    // A picture of half the wanted side or less is too small: for 300, a side of 150 is rejected
    // and 160 is accepted. The second answer then replaces the first, and if it fails the
    // thumbnail is rendered anew.
    const bool isTooSmall = fromCache && wantedSide / 2 >= std::max(width, height);
    if (isTooSmall) fromCache = gThumbnailCache->Get(key, width, height, rgb.data(), true);
    m_thumbnailFromCache = fromCache;
    return fromCache;
}

void CRawImageFile::KeepThumbnail(std::int32_t width, std::int32_t height,
                                  std::span<const std::uint8_t> rgb) {
    // DNG pictures stay in the object even when there is a cache.
    if (gThumbnailCache && m_fileKind != RawFileKind::kDNG) {
        gThumbnailCache->Put(GetCacheKey(), width, height, rgb.data());
    } else {
        m_pThumbnail = RenderedThumbnail{width, height, {rgb.begin(), rgb.end()}};
    }
}

void CRawImageFile::TakeThumbnail(CRawImageFile& reader, const PicturePart& crop) {
    // The exchange leaves the reader with no thumbnail. A plain move would leave it one with
    // emptied pixels, which it would still take for a kept picture.
    m_pThumbnail = std::exchange(reader.m_pThumbnail, std::nullopt);
    m_thumbnailCrop = crop;
}

// Another folder, or stick, may come under the same path and have files of the same names.
std::string CRawImageFile::GetCacheKey() const {
    // Put, Get, Contains and Remove must all use the same key. It includes the stored capture
    // date, which ReadSourceInfo sets, so a picture kept under an earlier date is no longer found
    // once the date changes.
    const CDateTime& date = m_storedCaptureDate;
    return std::to_string(static_cast<std::uint32_t>(m_fileSpec.GetParID())) + m_fileSpec.GetName() +
           m_fileSpec.GetPath() +
           StringPrintf("|%d-%d-%d %d:%d:%d", date.GetYear(), date.GetMonth(), date.GetDay(), date.GetHour(),
                        date.GetMinute(), date.GetSecond());
}

bool CRawImageFile::IsThumbnailCached() const {
    return gThumbnailCache && gThumbnailCache->Contains(GetCacheKey());
}

void CRawImageFile::InvalidateThumbnail() {
    // To be called whenever the current setting or the stored picture changes. It clears the
    // object's copy, its crop and the request mark along with the cache entry, since any one left
    // over would let the old picture return or keep a new one from being requested.
    m_pThumbnail.reset();
    m_thumbnailCrop.reset();
    m_thumbnailRequested = false;
    if (gThumbnailCache) gThumbnailCache->Remove(GetCacheKey());
}
