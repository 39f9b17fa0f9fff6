// The capture and raw-processing settings of the camera backs. The application owns the one record, which
// starts from the defaults at every run; the debug sheet edits a copy of it, so the order and the widths of
// the fields are shared with that library. It has no lock: only the main thread writes, while no capture
// runs.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/streamable.h"

// A 3 x 3 matrix, row by row.
using FloatMatrix = std::array<float, 9>;

enum class DefectInterpolation : std::int32_t { kOff = 0, kReplace = 1, kAverage = 2 };
enum class OutputColors : std::int32_t { kOwnColors = 0, kAdobeRGB = 1, kSRGB = 2 };
enum class ColorMethod : std::int32_t {
    kNormal = 0,
    kSingleMatrix = 1,
    kSectorsOptimized = 2,
    kSectorsFilmCurve = 3,
    kNoCorrection = 4,
};

struct CCameraPreferences : CStreamable {
    static constexpr std::uint8_t kRevision = 18;
    static constexpr std::uint8_t kKneeOn = 2;

    CCameraPreferences();

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::int16_t GetTypeID() const override { return 9; }

    void SetDefaults();
    void SetGammaPreset(std::int32_t kind);
    void SetGammas(double low, double high, double gammaGamma);

    // For a shot of that kind.
    bool WantsBlackShotSave(std::int32_t kind) const;
    bool WantsRawDataSave(std::int32_t kind) const;
    bool UsesBlackShot(std::int32_t kind) const { return m_bUseBlackShot && (kind == 1 || kind == 2); }
    bool UsesBlackShotForKind(std::int32_t kind) const { return m_bUseBlackShot && (kind == 1 || kind == 6); }

    // m_pRawDataStream, on m_RawDataFile.
    void OpenRawDataStream();
    void CloseRawDataStream();

    // Exposure scales of red, green and blue. The green one also divides exposure values.
    std::array<float, 3> m_afChannelScale;
    // Three for each group of sensors: 0 to 2 for most kinds, 3 to 5 for kind 3, 6 to 8 for kinds 4 and 6.
    std::array<FloatMatrix, 10> m_aafColorMatrix;
    // The film curve's gamma in the shadows.
    float m_fGammaLow;
    FloatMatrix m_afXYZMatrix;
    std::array<float, 3> m_afWhitePoint;
    bool m_bSubtractBlack;
    bool m_bApplyGainMap;
    DefectInterpolation m_nDefectInterpolation;
    // The camera works without a connected back.
    bool m_bSimulateBack;
    // The lower and the upper desaturation limit of the raw colour corrections.
    float m_fToneParam1;
    float m_fToneParam2;
    std::array<float, 3> m_afSpare1;
    std::array<float, 3> m_afSpare2;
    std::uint8_t m_nSpare;
    // Option bits of the colour-filter-array interpolation.
    std::uint8_t m_nDemosaicOptions;
    bool m_bBlackShotAtStart;
    // In standard deviations.
    std::int32_t m_nBlackNoiseLevel;
    std::int32_t m_nColumnNoiseLevel;
    bool m_bBlackCalibrationCheck;
    bool m_bUseBlackShot;
    bool m_bSaveBlackShot;
    CFileSpec m_BlackShotFile;
    bool m_bSaveRawData;
    CFileSpec m_RawDataFile;
    std::shared_ptr<CStream> m_pRawDataStream;
    bool m_bSpareFlag;
    bool m_bScaleBlackByExposure;
    bool m_bCaptureVariant;
    // Raw data pass neither the CCD line correction nor the calibration curves.
    bool m_bBypassCorrections;
    bool m_bFixedXYZMatrix;
    // Fractions: how much a later shot of a series may differ in brightness, and when a pixel has moved.
    float m_fShotTolerance;
    float m_fMotionThreshold;
    bool m_bUseXYZMatrix;
    // In pixels; 0 turns the repair off.
    std::uint8_t m_nHighlightRepairRadius;
    // The film curve's gamma in the highlights.
    float m_fGammaHigh;
    float m_fSpareFloat;
    bool m_bSpare1;
    std::array<float, 3> m_afLumaWeights;
    bool m_bSpare2;
    // The exponent that blends the low into the high gamma.
    float m_fGammaGamma;
    // With kKneeOn lines are clipped at m_fKneeLevel, an 8-bit level.
    std::uint8_t m_nKneeMode;
    bool m_bSharpenMultiShot;
    bool m_bSpare3;
    std::array<float, 3> m_afSpare3;
    float m_fKneeLevel;
    // The shadow range of the raw colour corrections.
    float m_fColorParam;
    std::uint8_t m_nSpare2;
    std::uint8_t m_nRevision;
    bool m_bSpare4;
    bool m_bUseCalibrationCurves;
    std::uint8_t m_nDarkCorrectionMode;
    float m_fSpare4;
    bool m_bShotPlacementCheck;
    std::array<std::int16_t, 4> m_anSpare;
    bool m_bSpare5;
    bool m_bSpare6;
    bool m_bSixteenShotPositionCorrection;
    bool m_bSpare7;
    std::array<std::int16_t, 9> m_anBackParams;
    bool m_bShotOption;
    bool m_bSpare8;
    bool m_bVirtualBackKind3;
    // The chrominance smoothing of multi-shot images is weighted by luminance.
    bool m_bMultiShotOption;
    bool m_bAutoBodyDetection;
    // The first five are the timings of a digital body.
    std::array<float, 6> m_afShotParams;
    // In kelvin.
    float m_fDefaultColorTemperature;
    std::array<bool, 5> m_abColorSwitches;
    // The shadow limit of the raw colour corrections.
    float m_fColorScale;
    std::uint16_t m_nExtraMatrixCount;
    std::array<FloatMatrix, 6> m_aafExtraMatrix;
    std::int16_t m_nSpare3;
    // 1 always, 2 when the capture asks for it, otherwise never.
    std::uint8_t m_nSixteenShotSmoothing;
    // The raw colour corrections only copy their lines.
    bool m_bColorDebug;
    bool m_bAlwaysReload;
    // The colour records stored with captures are ignored.
    bool m_bReuseUGain;
    std::uint8_t m_nMultiShotFlags;
    bool m_bSimpleColorCorrection;
    std::int8_t m_nPreviewDumpCounter;
    std::uint16_t m_nDarkLevel;
    OutputColors m_nOutputColors;
    ColorMethod m_nColorMethod;
};

// Null before the application has made its record, and after it has deleted it.
extern CCameraPreferences* gCameraPreferences;
void CreateCameraPreferences();
void DeleteCameraPreferences();

// The application's record, or one with the defaults while there is none.
const CCameraPreferences& GetCameraPreferences();
