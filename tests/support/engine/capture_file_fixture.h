// Makes raw capture files with the engine's stream factory.
#pragma once

#include <numeric>
#include <stdexcept>
#include <vector>

#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

// Fills a raw capture file through CRawImageFile, so that tests read back what the engine's own
// writer makes. TestCapture's constructor sets up the source info and samples that fit the sensor;
// a test may change the public members before Write puts everything into the named file. Write's
// steps share one open file and end with SaveChanges, and a status other than kOK from a checked
// step throws.
inline CFileSpec NamedFile(const std::string& name) {
    return CFileSpec(name, 0, 0, false, 0, 0);
}

inline std::unique_ptr<CImageSetting> MakeSetting(const std::string& name, std::int8_t contrast = 0) {
    auto setting = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                   std::make_unique<CImageDescription>());
    setting->SetName(name);
    setting->GetCorrection()->SetContrast(contrast);
    return setting;
}

// Counts up from `first` in steps that touch both bytes.
inline std::vector<std::uint16_t> MakeSamples(std::size_t count, std::uint16_t first = 1) {
    std::vector<std::uint16_t> samples(count);
    // 259 is 0x0103, so a step adds 3 to the low byte and 1 to the high one, plus any carry. From
    // 1 the samples run 1, 260, 519; the cast wraps at 65536, so index 254 holds 251.
    for (std::size_t i = 0; i < count; ++i)
        samples[i] = static_cast<std::uint16_t>(first + 259 * i);
    return samples;
}

// A single shot that is not processed. Its thumbnail is 4 x 3.
struct TestCapture {
    CSourceInfo source;
    // One value for each place on the sensor. The constructor sizes it once, so a test that
    // changes the buffer's width or height has to replace the samples too.
    std::vector<std::uint16_t> samples;
    std::string byline = "Somebody";
    // Of its previews and its main image.
    std::int32_t width = 8;
    std::int32_t height = 6;

    // The sensor's size, with margins of 3, 7, 6 and 4.
    explicit TestCapture(std::int32_t sensorWidth = 50, std::int32_t sensorHeight = 40)
        : samples(MakeSamples(std::size_t(sensorWidth) * sensorHeight)) {
        // Setting the kind also hands over the buffer info that the next lines fill.
        CRawImageBufferInfo& buffer = *source.SetSourceKind(RawSourceKind::kCameraCapture);
        source.SetDateTime(CDateTime(2005, 11, 30, 14, 5, 59));
        buffer.m_nFormatVersion = CRawImageBufferInfo::kFormatVersion;
        buffer.m_nWidth = sensorWidth;
        buffer.m_nHeight = sensorHeight;
        // Four different margins make a mixed-up side show. On the default sensor they leave 50 -
        // 3 - 7 = 40 columns and 40 - 6 - 4 = 30 rows.
        buffer.m_nLeft = 3;
        buffer.m_nRight = 7;
        buffer.m_nTop = 6;
        buffer.m_nBottom = 4;
        buffer.m_nShotKind = CRawImageBufferInfo::kOneShot;
        buffer.m_fGain = {1, 1, 1};
        buffer.m_fLevel = {2, 1, 1.25f};
        buffer.m_ColorInfo.InitDefaults();
        CRawCaptureInfo& capture = GetCapture();
        capture.m_nFormatVersion = CRawCaptureInfo::kFormatVersion;
        capture.m_nModelCode = 8;
        capture.m_nBodyCode = 131;
        capture.m_nShutterCode = 12;
        capture.m_nApertureCode = 10;
        capture.m_nExposureIndex = 100;
        capture.m_nCaptureValue = 77;
        capture.m_nBackSerial = 2001234;
    }

    CRawCaptureInfo& GetCapture() { return *source.GetCaptureInfo(); }

    // With the settings "First" and "Second", which is the current one.
    void Write(const CFileSpec& spec) const {
        const auto check = [](RawFileStatus status) {
            if (status != RawFileStatus::kOK)
                throw std::runtime_error("The test's capture could not be written.");
        };
        CRawImageFile file(spec);
        file.Open(CRawImageFile::kReadWrite);
        file.InsertSetting(MakeSetting("First", 10));
        // The index comes from the insertion itself, so the current setting is right wherever
        // "Second" is put.
        file.SetCurrentIndex(file.InsertSetting(MakeSetting("Second", 20)));
        file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kByline, byline);
        // 12 pixels of three bytes, counting from 100 to 135, so no byte wraps.
        std::vector<std::uint8_t> thumbnail(4 * 3 * 3);
        std::iota(thumbnail.begin(), thumbnail.end(), std::uint8_t{100});
        check(file.WriteThumbnail(4, 3, thumbnail));
        check(file.WriteSourceInfo(source));
        check(file.WriteRawData(samples));
        // Starts at 9000 to differ from the raw samples, which start at 1. The default 8 x 6
        // picture has 144 values and ends at 46037, below the wrap.
        const std::vector<std::uint16_t> picture = MakeSamples(std::size_t(width) * height * 3, 9000);
        // The size is set first because PrepareImageData is not given one.
        file.SetImageSize(width, height);
        file.PrepareImageData()->WriteInt16Array(picture.data(), static_cast<std::int32_t>(picture.size()));
        check(file.WriteImageBuffer(PreviewDepth::k8Bit, picture, width, height));
        check(file.WriteImageBuffer(PreviewDepth::k16Bit, picture, width, height));
        check(file.SaveChanges());
    }
};
