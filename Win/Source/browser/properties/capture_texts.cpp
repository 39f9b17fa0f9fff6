/*
 * Turns what a raw capture file holds into the texts and sizes that describe it. ReadCaptureFacts
 * opens the file and takes one of two ways: a film scan gives its scanner, frame and resolution,
 * anything else a camera name and an exposure. The exposure may come from the image record or from
 * the capture info; both are brought to the same indexes, which the two Format functions turn into
 * text. A fact without a usable value, such as an ISO of 0, keeps its default.
 */
#include "Win/Source/browser/properties/capture_texts.h"

#include <algorithm>
#include <cmath>

#include "Win/Source/framework/texts/text_functions.h"
#include "engine/backstorage/records/image_data.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/devices/back_models.h"
#include "engine/foundation/devices/camera_bodies.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/pipeline/source/scanner.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Whole stops only: an index counts thirds, so an entry covers three of them. The 16 entries reach
// index 47, and kLastShutterIndex must not go beyond that.
constexpr const char* kExposureTimes[] = {"1/1000", "1/500", "1/250", "1/125", "1/60", "1/30", "1/15", "1/8",
                                          "1/4",    "1/2",   "1",     "2",     "4",    "8",    "15",   "30"};
constexpr const char* kApertures[] = {"2", "2.8", "4", "5.6", "8", "11", "16", "22", "32", "45", "64", "90"};
// Index 34 reads "90+".
constexpr int kLastShownAperture = 34;
// Only these tell the back their aperture.
constexpr int kBodiesWithAperture[] = {116, 108, 117, 118, 128, 123};

// Of a capture record's back class.
constexpr std::int32_t kClassSolvane40 = 4;
constexpr std::int32_t kClassSolvane50C = 6;
constexpr std::int32_t kFirstVersionWithIso = 8;

// Shutter and aperture are indexes in thirds of a stop, not times or f-numbers. An iso of 0 means
// that it is unknown.
struct Exposure {
    int body = kBodyNone;
    int shutter = 0;
    int aperture = 0;
    long iso = 0;
};

// Older records tell the speed only through their gains.
long GetIso(const CRawCaptureInfo& capture) {
    if (capture.m_nFormatVersion >= kFirstVersionWithIso) return capture.m_nExposureIndex;
    // No speed is derived for these two classes; the 0 leaves the ISO text out.
    if (capture.m_nBackClass == kClassSolvane40 || capture.m_nBackClass == kClassSolvane50C) return 0;
    // The gain is taken relative to the scale of the first channel: a gain of 4 at a scale of 2
    // gives 100. A scale of 0 counts as 1, to avoid a division by zero.
    const auto scale = static_cast<float>(GetCameraPreferences().m_afChannelScale[0]);
    return RoundToLong(capture.m_BufferInfo.m_fGain[0] * 50 / (scale != 0 ? scale : 1));
}

Exposure GetExposure(const CRawCaptureInfo* capture, const CY58_ImageData* record) {
    // The image record wins when both exist. Its values have to be converted, while the codes of
    // the capture info already serve as indexes.
    if (record) {
        return {record->bodyCode, ShutterValueToIndex(record->shutterValue),
                ApertureValueToIndex(record->apertureValue), record->iso};
    }
    if (!capture) return {};
    return {capture->m_nBodyCode, capture->m_nShutterCode, capture->m_nApertureCode, GetIso(*capture)};
}

CString NameBack(const CRawCaptureInfo& capture, bool prefersModelCode) {
    const bool hasModel = capture.m_nModelCode != 0;
    // The class names the back only for these two classes, and only when the model code is missing
    // or not preferred. Other classes use the model code in either case; without one the back is
    // unknown.
    if (!hasModel || !prefersModelCode) {
        if (capture.m_nBackClass == kClassSolvane40) return BackModelName(kModelSolvane40);
        if (capture.m_nBackClass == kClassSolvane50C) return BackModelName(kModelSolvane50C);
    }
    return hasModel ? CString(BackModelName(capture.m_nModelCode))
                    : CString("Solvane ") + GetLocalizedString("- unknown camera back", 41871);
}

CString NameCamera(const CRawImageFile& file, const CRawCaptureInfo* capture, const CY58_ImageData* record,
                   bool prefersModelCode) {
    if (!capture) {
        // With neither capture info nor record, the shape of the picture is all that is left to
        // choose a model by.
        const bool isSquare = file.GetWidth() == file.GetHeight();
        return BackModelName(record     ? int{record->model}
                             : isSquare ? kModelSkarnvold8150
                                        : kModelSkarnvold6190);
    }
    const CString back = NameBack(*capture, prefersModelCode);
    const CString body = GetCameraBodyName(capture->m_nBodyCode);
    return body.IsEmpty() ? back : back + " - " + body;
}

void DescribeScan(const CSourceInfo& source, CaptureFacts& facts) {
    facts.isScan = true;
    facts.device = CScanner::GetModelName(source.GetDeviceModel());
    // -1 stands for no frame, while 0 is looked up like other values.
    if (source.GetScanValueA() != -1)
        facts.frame = GetFrameManager().GetFrameName(FrameId{source.GetScanValueA()}, -1);
    if (source.GetScanValueB() > 0) facts.resolution = IntToString(source.GetScanValueB());
}

void DescribeExposure(const Exposure& exposure, CaptureFacts& facts) {
    facts.exposureTime = FormatExposureTime(exposure.shutter);
    // For other bodies the text stays empty; an index left at 0 would otherwise read as "2".
    if (std::ranges::count(kBodiesWithAperture, exposure.body) > 0)
        facts.aperture = FormatAperture(exposure.aperture);
    if (exposure.iso != 0) facts.iso = FormatCString("%d", exposure.iso);
}

std::uint64_t CountSampleBytes(const CRawImageFile& file, const CaptureFacts& facts) {
    const bool isMultiShot = file.GetShotCount() == CRawImageBufferInfo::kFourShots ||
                             file.GetShotCount() == CRawImageBufferInfo::kSixteenShots;
    // One factor is widened first, so that the product can't overflow 32 bits. 4000 by 4000 pixels
    // take 32,000,000 bytes, or 96,000,000 with four or sixteen shots.
    return static_cast<std::uint64_t>(std::int64_t{facts.width} * facts.height) * (isMultiShot ? 6 : 2);
}

}  // namespace

CaptureFacts ReadCaptureFacts(CRawImageFile& file, std::uint64_t fileBytes, bool prefersModelCode) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
    const std::optional<CSourceInfo> source = file.ReadSourceInfo();
    const auto* record = dynamic_cast<const CY58_ImageData*>(file.GetImageRecord());

    CaptureFacts facts;
    // A year of 0 counts as no date, and the capture date of the file steps in.
    const bool hasDate = source && source->GetDateTime().GetYear() != 0;
    facts.created = FormatRecordDateTime(hasDate ? source->GetDateTime() : file.GetCaptureDate());
    if (source) facts.software = source->GetSoftware();
    file.GetCropSize(facts.width, facts.height);
    // Needs the crop size, so it has to come after GetCropSize. With an image record the size is
    // computed from the pixels, otherwise `fileBytes` is used. The shift rounds down: 32,000,000
    // bytes show as 30 MB.
    facts.size = FormatCString("%u MB", (record ? CountSampleBytes(file, facts) : fileBytes) >> 20);
    if (source && source->GetSourceKind() == RawSourceKind::kFilmScan) {
        DescribeScan(*source, facts);
    } else {
        const CRawCaptureInfo* capture = source ? source->GetCaptureInfo() : nullptr;
        facts.device = NameCamera(file, capture, record, prefersModelCode);
        DescribeExposure(GetExposure(capture, record), facts);
    }
    return facts;
}

CString FormatExposureTime(int index) {
    if (index < 0 || index > kLastShutterIndex) return {};
    // Index 7 gives entry 2 and a remainder of 1, thus "1/250+". A whole stop has no plus.
    return kExposureTimes[index / 3] + CString('+', index % 3);
}

CString FormatAperture(int index) {
    if (index < 0 || index > kLastShownAperture) return {};
    // Index 13 gives entry 4 and a remainder of 1, thus "8+".
    return kApertures[index / 3] + CString('+', index % 3);
}

long RoundToLong(float value) {
    // Halves go away from zero: 2.5 becomes 3, and -2.5 becomes -3.
    return std::lround(value);
}
