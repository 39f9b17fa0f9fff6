// The three records that are stored with every camera capture, one inside the other. Plain values; their
// binary form is a file format. The legacy form is the memory image that the oldest files hold: no version
// byte, no sizes, but padding.
//
// What fills them from a raw processor or applies them to one is in engine/rawprocessing/processor_records.h,
// what fills them from a back in engine/camera/capture_records.h.
#pragma once

#include <array>
#include <cstdint>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/streams/streamable.h"

class CRawColorCorrection;
struct CRawCaptureParams;

enum class RecordForm { kCurrent, kLegacy };

// The state of the raw colour correction.
struct CRawColorCorrectionInfo : CStreamable {
    static constexpr std::int32_t kFormatVersion = 6;

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    void ReadFields(CStream& stream, RecordForm form);

    void InitDefaults();
    // With the matrix of a back's capture record, or with the correction's values when there is one.
    void InitFromCapture(const std::array<float, 9>& captureMatrix, const CRawColorCorrection* correction);
    // Leaves the gains and the tone power as they are.
    void FillFrom(const CRawColorCorrection& correction);
    // With keepDefaultMatrix a stored matrix that is the default one doesn't replace the correction's. False
    // for a record that is too old.
    bool ApplyTo(CRawColorCorrection& correction, bool keepDefaultMatrix) const;

    std::int32_t m_nFormatVersion = 0;
    std::array<float, 3> m_fGain{};
    std::array<float, 9> m_fMatrix{};
    float m_fToneLow = 0;
    float m_fToneHigh = 0;
    float m_fTonePower = 0;
    double m_dDesatLow = 0;
    double m_dDesatHigh = 0;
    std::uint8_t m_bReserved = 0;
    std::array<std::int32_t, 3> m_nReserved{};
};

// The geometry and the shot layout of the raw samples.
struct CRawImageBufferInfo : CStreamable {
    static constexpr std::int32_t kFormatVersion = 5;
    // Values of m_nShotKind. Kinds 2 and 3 are RGB of the whole sensor.
    static constexpr std::int16_t kOneShot = 1;
    static constexpr std::int16_t kFourShots = 4;
    static constexpr std::int16_t kSixteenShots = 16;

    struct ShotPosition {
        std::uint16_t x;
        std::uint16_t y;
    };

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    void ReadFields(CStream& stream, RecordForm form);

    // False for a record that is too old, or whose sizes no buffer can have.
    bool GetDataSize(std::int32_t& bytes, bool& isRGB, std::int32_t& width, std::int32_t& height) const;
    // Where the image lies in the buffer.
    CXRect GetImageRect(float rotation) const;
    // Without the margins; 0 when they leave nothing.
    std::int32_t GetActiveWidth() const;
    std::int32_t GetActiveHeight() const;

    std::array<double, 3> GetGains() const { return {m_fGain[0], m_fGain[1], m_fGain[2]}; }
    void SetGains(const std::array<double, 3>& gains);

    void FillFromTags(const CRawCaptureParams& params);
    // From the positions of the sensor, which are spread over four steps along each axis.
    void SetShotPositions(const std::array<ShotPosition, 16>& positions);
    // From those steps: x and y of each shot in turn.
    void SetShotSteps(const std::array<std::int8_t, 32>& steps);
    // Whether the two processor parameters may be used. useStored decides for newer records than ours.
    bool AreProcParamsTrusted(bool useStored) const;

    std::int32_t m_nFormatVersion = 0;
    std::int32_t m_nWidth = 0;
    std::int32_t m_nHeight = 0;
    // The margins around the active area.
    std::int32_t m_nLeft = 0;
    std::int32_t m_nRight = 0;
    std::int32_t m_nTop = 0;
    std::int32_t m_nBottom = 0;
    std::int16_t m_nShotKind = 0;
    // The raw processor's parameter set, and its values.
    std::int16_t m_nVariant = 0;
    std::array<std::int32_t, 3> m_nVariantValue{};
    // Two bits for x and two for y of each shot, from the top of each byte down.
    std::array<std::uint8_t, 8> m_ShotPositions{};
    std::array<std::uint8_t, 14> m_CorrectionState{};
    std::int16_t m_nProcParamB = 0;
    std::array<float, 3> m_fGain{};
    std::array<float, 3> m_fLevel{};
    std::int16_t m_nProcParamA = 0;
    CRawColorCorrectionInfo m_ColorInfo;
    // Written, but never read back.
    std::uint8_t m_bTrailerA = 0;
    std::uint8_t m_bTrailerB = 0;
    std::array<float, 3> m_fTrailer{};
};

// How a capture was taken, and with what.
struct CRawCaptureInfo : CStreamable {
    static constexpr std::int32_t kFormatVersion = 8;
    // Raw data of older records cannot be processed.
    static constexpr std::int32_t kOldestUsableVersion = 3;
    static constexpr std::int16_t kDefaultFlags = 0x100;
    // Only legacy files keep the approval here.
    static constexpr std::int16_t kApprovedFlag = 0x800;
    static constexpr std::int32_t kEditionBackClass = 7;
    static constexpr std::int32_t kEditionModelCode = 13;

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    void ReadFields(CStream& stream, RecordForm form);

    // The size of the image after crop and rotation.
    std::int32_t RawBufferOutputWidth() const;
    std::int32_t RawBufferOutputHeight() const;
    // Where a rectangle of that image lies in the raw buffer, grown by `expand` on every side.
    CXRect GetRawRect(const CXRect& output, std::int32_t expand) const;

    std::int32_t m_nFormatVersion = 0;
    std::uint8_t m_nBodyCode = 0;
    // Indexes as in exposure_codes.h.
    std::uint8_t m_nShutterCode = 0;
    std::uint8_t m_nApertureCode = 0;
    std::uint8_t m_nShutterCode2 = 0;
    std::int16_t m_nFlags = 0;
    std::int16_t m_nSensorTemperature = 0;
    std::int16_t m_nInfoB = 0;
    std::int32_t m_nInfoC = 0;
    std::int16_t m_nCaptureKind = 0;
    std::int16_t m_nInfoD = 0;
    std::int32_t m_nBackSerial = 0;
    std::int16_t m_nInfoF = 0;
    std::int32_t m_nInfoG = 0;
    // With the serial number it names the image on its back.
    std::int32_t m_nCaptureValue = 0;
    std::int32_t m_nBackClass = 0;
    // Clockwise, in degrees.
    float m_fRotation = 0;
    std::int32_t m_nModelCode = 0;
    std::int16_t m_nBackRevision = 0;
    // The ISO speed.
    std::int16_t m_nExposureIndex = 0;
    // In kelvin.
    std::int32_t m_nColorTemperature = 0;
    CRawImageBufferInfo m_BufferInfo;
};

// The record of a DNG-style raw file of the edition back.
CRawCaptureInfo CRawCaptureInfoFromTags(const CRawCaptureParams& params);

// The ISO speed that a green gain stands for, before rounding.
double ExposureIndexOfGain(double greenGain);
