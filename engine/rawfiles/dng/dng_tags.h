// The tags of DNG files and of their Exif directories, beyond those of plain TIFF files.
#pragma once

#include <cstdint>

enum DngTag : std::uint16_t {
    kTagCFARepeatPatternDim = 33421,
    kTagCFAPattern = 33422,
    kTagExposureTime = 33434,
    kTagFNumber = 33437,
    kTagISOSpeedRatings = 34855,
    kTagExifVersion = 36864,
    kTagDateTimeOriginal = 36867,
    kTagDateTimeDigitized = 36868,
    kTagShutterSpeedValue = 37377,
    kTagApertureValue = 37378,
    kTagMeteringMode = 37383,
    kTagLightSource = 37384,
    kTagFocalLength = 37386,
    kTagSensingMethod = 37399,
    kTagContrast = 41992,
    kTagSaturation = 41993,
    kTagSharpness = 41994,
    kTagImageUniqueID = 42016,
    kTagDNGBackwardVersion = 50707,
    kTagUniqueCameraModel = 50708,
    kTagColorMatrix1 = 50721,
    kTagAsShotNeutral = 50728,
    kTagCameraSerialNumber = 50735,
    kTagAntiAliasStrength = 50738,
    kTagCalibrationIlluminant1 = 50778,
};

inline constexpr std::uint16_t kPhotometricRGB = 2;
inline constexpr std::uint16_t kPhotometricCFA = 32803;
inline constexpr std::uint16_t kPhotometricLinearRaw = 34892;
// The bit of NewSubfileType that marks a preview.
inline constexpr std::uint32_t kReducedResolution = 1;
