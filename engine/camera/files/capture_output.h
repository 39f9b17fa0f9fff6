#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/rgb_image.h"

class CRawColorCorrection;
struct BackShotValues;

// The size of an exported image's preview.
struct PreviewLayout {
    // At most 900 pixels wide, and rotated.
    static PreviewLayout Of(const BackShotValues& image);

    std::int32_t binSize = 2;
    std::int32_t width = 0;
    std::int32_t height = 0;
};

// Writes a capture that comes from a back's storage or from one of its files into a raw capture file. Nothing
// of it takes effect before Commit; without that the file is closed as it was. Every function throws when the
// file cannot be written.
class CCaptureOutput {
public:
    // The size of the raw data is that in the capture record.
    CCaptureOutput(CRawImageFile& file, const CSourceInfo& info, std::int32_t previewWidth,
                   std::int32_t previewHeight);
    ~CCaptureOutput();
    CCaptureOutput(const CCaptureOutput&) = delete;
    CCaptureOutput& operator=(const CCaptureOutput&) = delete;

    // The next samples, in host byte order.
    void AppendSamples(std::span<const std::uint16_t> samples);
    void WriteSaturationMap(const CBitMap32Buffer& map);

    // White-balanced sensor RGB, to be filled by the caller.
    RgbImage GetPreview() { return RgbImage::Packed(m_preview.data(), m_previewWidth, m_previewHeight); }
    std::span<std::uint16_t> GetPreviewSamples() { return m_preview; }
    // Develops the preview, and stores it as thumbnail, main image and both previews. The correction may be
    // null.
    void WritePictures(CRawColorCorrection* correction);
    // Throws too when samples are missing.
    void Commit();

private:
    CRawImageFile& m_file;
    bool m_wasOpen;
    bool m_isCommitted = false;
    bool m_swapsSamples = false;
    CStream* m_rawData = nullptr;
    std::int64_t m_missingBytes = 0;
    std::int32_t m_previewWidth;
    std::int32_t m_previewHeight;
    std::vector<std::uint16_t> m_preview;
};
