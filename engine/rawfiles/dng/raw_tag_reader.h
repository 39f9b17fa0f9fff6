// Reads the capture parameters of a DNG-style raw file as the edition back writes it, and finds its raw image
// and its preview. The stream is not owned.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/colour/raw_records/raw_capture_params.h"

class CImageFileDirectory;
class CStream;

class CRawTagReader {
public:
    explicit CRawTagReader(CStream* stream) : m_pStream(stream) {}

    // False when the file has not the layout of such a file. What it doesn't tell keeps its default.
    bool ReadCaptureTags();
    bool AreTagsRead() const { return m_bTagsRead; }
    const CRawCaptureParams& GetParams() const { return m_Params; }
    const std::string& GetMake() const { return m_sMake; }
    // Clockwise, in degrees.
    std::int16_t GetOrientationAngle() const { return m_nOrientationAngle; }
    std::uint32_t GetRawDataOffset() const { return m_nRawDataOffset; }

    // Put the stream at the 16-bit samples of a plain raw image, or of one of the whole sensor. False when
    // the file has no such image.
    bool SeekRawImage();
    bool SeekFullRawImage();
    // 8-bit RGB; empty when there is none, or a side has 1000 pixels or more.
    std::vector<std::uint8_t> ReadPreviewImage();

private:
    bool SeekSamples(std::uint8_t rawKind, std::int32_t leastWidth, std::int32_t leastLength);

    CStream* m_pStream;
    CRawCaptureParams m_Params;
    std::uint16_t m_nBitsPerSample = 0;
    std::int16_t m_nOrientationAngle = 0;
    std::uint32_t m_nRawDataOffset = 0;
    std::uint32_t m_nPreviewDataOffset = 0;
    std::string m_sMake;
    bool m_bTagsRead = false;
    bool m_bRawIsCFA = false;
};
