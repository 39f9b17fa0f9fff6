/*
 * Stateless helpers for stored images: they turn a crop into pixels, tell the scanner object how a
 * stored scan was made, delete a file that is not a known raw file, and write two previews.
 */
#include "engine/capture/flow/stored_image.h"

#include <algorithm>
#include <cmath>

#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

CXRect GetCropInPixels(const CImageDescription& description) {
    // Dividing by 2.54 turns centimetres into inches, so 5.08 cm at a resolution of 300 becomes
    // pixel 600. The clamp comes before the rounding because the result must fit into 32 bits.
    const auto toPixels = [&](float centimetres) {
        // A stored setting may hold anything.
        const double pixels = std::clamp(double{centimetres} * description.GetResolution() / 2.54, -1e9, 1e9);
        return static_cast<std::int32_t>(std::lround(pixels));
    };
    return {toPixels(description.GetCropLeft()), toPixels(description.GetCropTop()),
            toPixels(description.GetCropRight()), toPixels(description.GetCropBottom())};
}

void DescribeSource(CScannerTIFF& scanner, const std::optional<CSourceInfo>& source) {
    // Anything but a film scan sets both values to zero, which replaces what an earlier scan left
    // there.
    const bool isScan = source && source->GetSourceKind() == RawSourceKind::kFilmScan;
    scanner.SetForcedResolution(isScan ? static_cast<float>(source->GetScanValueB()) : 0.0f);
    scanner.SetNoiseLevel(isScan ? source->GetNoiseLevel() : 0.0f);
}

void RemoveUnfinishedFile(const CFileSpec& file) {
    if (!CRawImageFile(file).IsKnownRawFile()) gStreamFactory->RemoveFile(file);
}

bool WritePreviewPair(CRawImageFile& file, std::span<const std::uint16_t> corrected,
                      std::span<const std::uint16_t> uncorrected, std::int32_t width, std::int32_t height) {
    return file.WriteImageLines(PreviewDepth::k8Bit, corrected, width, height) == RawFileStatus::kOK &&
           file.WriteImageLines(PreviewDepth::k16Bit, uncorrected, width, height) == RawFileStatus::kOK;
}
