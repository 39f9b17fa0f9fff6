// The capture parameters in the tags of a DNG-style raw file, as CRawTagReader finds them, and the colour
// defaults that follow from them. "Maker n" is entry n of the maker note.
#pragma once

#include <cstdint>

#include "engine/colour/maths/color_matrix.h"

struct CRawCaptureParams {
    // Levels of sharpness, saturation and contrast.
    enum Level : std::int32_t { kHigh = 1, kNormal = 2, kLow = 3, kMonochrome = 4 };

    std::int32_t m_nSharpness = kNormal;
    std::int32_t m_nSaturation = kNormal;
    std::int32_t m_nContrast = kNormal;
    std::int32_t m_nMaker4 = 2;
    // 1 for a plain raw image, 0 for one of the whole sensor.
    std::uint8_t m_nMaker1 = 1;
    std::uint8_t m_nMaker2 = 0;
    std::int16_t m_nISO = 100;
    std::uint8_t m_bMaker3 = 0;
    // The white-balance code.
    std::uint16_t m_nMaker5 = 40963;
    std::uint16_t m_nColorTemperature = 5700;
    // The exposure time in seconds.
    std::uint16_t m_nExposureNum = 1;
    std::uint16_t m_nExposureDen = 8;
    std::uint16_t m_nFNumber10 = 56;
    std::int16_t m_nFocalLength = 200;
    std::int16_t m_nMaker7 = 0;
    std::uint16_t m_nYear = 0;
    std::uint8_t m_nMonth = 0;
    std::uint8_t m_nDay = 0;
    std::uint8_t m_nHour = 0;
    std::uint8_t m_nMinute = 0;
    std::uint8_t m_nSecond = 0;
    std::uint8_t m_nMeteringMode = 0;
    std::uint8_t m_nMaker8 = 0;
    std::uint8_t m_nMaker10 = 0;
    std::int16_t m_nRawWidth = 0;
    std::int16_t m_nRawLength = 0;
    std::int16_t m_nPreviewWidth = 0;
    std::int16_t m_nPreviewLength = 0;
    std::int32_t m_nMaker12 = 132;
    // The back's serial number and the image's number.
    std::uint32_t m_nUniqueID1 = 0;
    std::uint32_t m_nUniqueID2 = 0;
    CColorVector m_WhiteBalance;
    CColorMatrix m_ColorMatrix;
};

// The camera matrix for the saturation of the parameters, which may be null.
CColorMatrix InitDefaultCameraMatrix(const CRawCaptureParams* params);
// The white-balance gains for their white-balance code.
CColorVector GainsForColorTemperature(const CRawCaptureParams& params);
