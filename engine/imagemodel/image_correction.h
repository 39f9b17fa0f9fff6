// Every setting that turns the 14-bit RGB lines of a scan or capture into the finished image, with the tone
// curves and tables made from them and the steps that run on each line. The preferences keep the current
// one; one pipeline at a time uses a correction.
//
// After a change of settings call UpdateGrayBalance, BuildLookupTables and PrepareColorCorrection, in this
// order, before lines are corrected.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/streamable.h"
#include "engine/imagemodel/curves/point_curve.h"
#include "engine/imagemodel/image_kinds.h"

class CAggregateCurve;
class CColorServices;
class CCurveNetwork;
class CGammaNegCurve;
class CSinglePointCurve;

class CImageCorrection : public CStreamable {
public:
    CImageCorrection();
    ~CImageCorrection() override;
    CImageCorrection& operator=(const CImageCorrection&) = delete;
    // A copy of the settings and of the tables made from them, for threads that correct lines while this one
    // changes. It has no curves.
    std::unique_ptr<const CImageCorrection> Freeze() const;

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::uint8_t GetVersion() const override { return 11; }
    std::int16_t GetTypeID() const override { return 2; }
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // The keyed form of one CorrectionGroup.
    void WriteTaggedGroup(CorrectionGroup group, CKeyCoder& coder) const;
    void ReadTaggedGroup(CorrectionGroup group, CKeyCoder& coder);

    // --- Resets. The defaults of gamma and shadows depend on the image-source kind. ---

    void SetDefaults();
    void ResetToneSettings();
    void ResetColorCorrection();
    void ResetTone();
    void ResetLevels();
    // The gradations become straight lines.
    void ResetCurveCaches();

    // --- Tone ---

    std::int8_t GetContrast() const { return m_contrast; }
    void SetContrast(std::int8_t contrast) { m_contrast = contrast; }
    std::int8_t GetBrightness() const { return m_brightness; }
    void SetBrightness(std::int8_t brightness) { m_brightness = brightness; }
    float GetGamma() const { return m_gamma; }
    void SetGamma(float gamma) { m_gamma = gamma; }
    // The shadow depth, 0 to 100. Setting it reshapes the lightness curve.
    std::int16_t GetLightness() const { return m_lightness; }
    void SetLightness(std::int16_t lightness);
    // For line art, in 8-bit levels.
    std::uint16_t GetThreshold() const { return m_threshold; }
    void SetThreshold(std::uint16_t threshold) { m_threshold = threshold; }

    // 0 master, 1 to 3 red, green and blue, 4 to 6 the same subtracted.
    static constexpr std::int32_t kGradationCount = 7;
    CPointCurve& GetGradation(std::int32_t n) { return m_gradations[n]; }
    const CPointCurve& GetGradation(std::int32_t n) const { return m_gradations[n]; }
    std::int8_t GetGradationSlider(std::int32_t n) const { return m_gradationSliders[n]; }
    void SetGradationSlider(std::int32_t n, std::int8_t value) { m_gradationSliders[n] = value; }

    // --- Levels: 0 master, 1 to 3 red, green and blue ---

    // 14-bit, and the same in 8-bit levels.
    std::uint16_t GetShadow(std::int32_t channel) const { return m_shadow[channel]; }
    void SetShadow(std::int32_t channel, std::uint16_t level) { m_shadow[channel] = level; }
    std::uint8_t GetShadow8(std::int32_t channel) const { return m_shadow[channel] >> 6; }
    void SetShadow8(std::int32_t channel, std::uint8_t level) { m_shadow[channel] = level * 64; }
    std::uint16_t GetHighlight(std::int32_t channel) const { return m_highlight[channel]; }
    void SetHighlight(std::int32_t channel, std::uint16_t level) { m_highlight[channel] = level; }
    std::uint8_t GetHighlight8(std::int32_t channel) const { return m_highlight[channel] >> 6; }
    void SetHighlight8(std::int32_t channel, std::uint8_t level) { m_highlight[channel] = level * 64; }
    // The grey point, in 8-bit levels.
    std::uint16_t GetGray(std::int32_t channel) const { return m_gray[channel]; }
    void SetGray(std::int32_t channel, std::uint16_t level) { m_gray[channel] = level; }
    std::uint8_t GetGray8(std::int32_t channel) const { return static_cast<std::uint8_t>(m_gray[channel]); }

    // Output levels of red, green and blue: 0 to 2 for the shadow dot, 7 to 9 for the highlight dot.
    static constexpr std::int32_t kDotColorCount = 14;
    std::uint8_t GetDotColor(std::int32_t n) const { return m_dotColor[n]; }
    void SetDotColor(std::int32_t n, std::uint8_t level) { m_dotColor[n] = level; }
    // The EndPointMode of the shadow (0) and of the highlight (1).
    std::int32_t GetEndPoint(std::int32_t n) const { return m_endPoints[n]; }
    void SetEndPoint(std::int32_t n, std::int32_t mode) { m_endPoints[n] = mode; }

    // By how many per cent measured highlights and shadows are pulled in, and whether each channel keeps its
    // own measured level, which removes a colour cast.
    std::int8_t GetAutoHighlight() const { return m_autoHighlight; }
    void SetAutoHighlight(std::int8_t percent) { m_autoHighlight = percent; }
    std::int8_t GetAutoShadow() const { return m_autoShadow; }
    void SetAutoShadow(std::int8_t percent) { m_autoShadow = percent; }
    bool GetRemoveCastHighlight() const { return m_removeCastHighlight; }
    void SetRemoveCastHighlight(bool remove) { m_removeCastHighlight = remove; }
    bool GetRemoveCastShadow() const { return m_removeCastShadow; }
    void SetRemoveCastShadow(bool remove) { m_removeCastShadow = remove; }

    // Takes the levels from two measured points of 14-bit red, green and blue, and changes the points to
    // what it took.
    using RGBLevels = std::array<std::uint16_t, 3>;
    void SetLevelsFromPoints(RGBLevels& first, RGBLevels& second);

    // --- Colour ---

    // 6 amounts for each of the 6 hue sectors: entry 6 * sector + amount.
    static constexpr std::int32_t kColorCorrCount = 36;
    std::int16_t GetColorCorr(std::int32_t n) const { return m_colorCorr[n]; }
    void SetColorCorr(std::int32_t n, std::int16_t amount) { m_colorCorr[n] = amount; }
    std::int16_t GetSaturation() const { return m_saturation; }
    void SetSaturation(std::int16_t saturation) { m_saturation = saturation; }

    // --- Film and output ---

    FilmType GetFilmType() const { return m_filmType; }
    void SetFilmType(FilmType type) { m_filmType = type; }
    OutputMode GetMode() const { return m_mode; }
    void SetMode(OutputMode mode) { m_mode = mode; }
    // 1 film scanner, 2 file or camera. Kept by neither stored form.
    ImageSourceKind GetSourceKind() const { return m_sourceKind; }
    void SetSourceKind(ImageSourceKind kind) { m_sourceKind = kind; }
    bool GetEnhancedShadow() const { return m_enhancedShadow; }
    void SetEnhancedShadow(bool enhanced) { m_enhancedShadow = enhanced; }

    CFileSpec GetInputProfile() const { return m_inputProfile; }
    void SetInputProfile(const CFileSpec& profile) { m_inputProfile = profile; }
    CFileSpec GetRGBProfile() const { return m_rgbProfile; }
    void SetRGBProfile(const CFileSpec& profile) { m_rgbProfile = profile; }
    CFileSpec GetCMYKProfile() const { return m_cmykProfile; }
    void SetCMYKProfile(const CFileSpec& profile) { m_cmykProfile = profile; }
    CFileSpec GetGrayProfile() const { return m_grayProfile; }
    void SetGrayProfile(const CFileSpec& profile) { m_grayProfile = profile; }
    // Whether the output goes through the colour transform, and carries its profile.
    bool GetConvert() const { return m_convert; }
    void SetConvert(bool convert) { m_convert = convert; }
    bool GetSoftProof() const { return m_softProof; }
    void SetSoftProof(bool softProof) { m_softProof = softProof; }
    bool GetEmbedProfile() const { return m_embedProfile; }
    void SetEmbedProfile(bool embed) { m_embedProfile = embed; }

    // Kept for the files that carry them; nothing here acts on them.
    std::int16_t GetFilmHighlightCompensation() const { return m_filmHighlightCompensation; }
    bool GetOptimizeBlackWhite() const { return m_optimizeBlackWhite; }

    // --- Sharpening, colour noise and dust ---

    std::int16_t GetUSMAmount() const { return m_usmAmount; }
    void SetUSMAmount(std::int16_t amount) { m_usmAmount = amount; }
    // In tenths of a pixel.
    std::int16_t GetUSMRadius() const { return m_usmRadius; }
    void SetUSMRadius(std::int16_t radius) { m_usmRadius = radius; }
    std::int16_t GetUSMDarkLimit() const { return m_usmDarkLimit; }
    void SetUSMDarkLimit(std::int16_t limit) { m_usmDarkLimit = limit; }
    std::uint8_t GetUSMNoiseLimit() const { return m_usmNoiseLimit; }
    void SetUSMNoiseLimit(std::uint8_t limit) { m_usmNoiseLimit = limit; }
    // Per cent for red (0), green and blue.
    std::uint16_t GetUSMColFactor(std::int32_t n) const { return m_usmColFactor[n]; }
    std::int32_t GetColorNoiseRadius() const { return m_colorNoiseRadius; }
    void SetColorNoiseRadius(std::int32_t radius) { m_colorNoiseRadius = radius; }
    // Levels of the repair filter, in per cent.
    std::uint8_t GetDustLevel() const { return m_dustLevel; }
    void SetDustLevel(std::uint8_t percent) { m_dustLevel = percent; }
    std::uint8_t GetSecondRepairLevel() const { return m_secondRepairLevel; }
    void SetSecondRepairLevel(std::uint8_t percent) { m_secondRepairLevel = percent; }
    // Paints the defects in signal colours instead of repairing them.
    bool GetShowDefects() const { return m_showDefects; }
    void SetShowDefects(bool show) { m_showDefects = show; }
    bool GetSmoothing() const { return m_smoothing; }
    void SetSmoothing(bool smoothing) { m_smoothing = smoothing; }

    // --- Which corrections are applied ---

    bool GetApplyCC() const { return m_applyCC; }
    void SetApplyCC(bool apply) { m_applyCC = apply; }
    bool GetApplyUSM() const { return m_applyUSM; }
    void SetApplyUSM(bool apply) { m_applyUSM = apply; }
    bool GetApplyDust() const { return m_applyDust; }
    void SetApplyDust(bool apply) { m_applyDust = apply; }
    bool GetApplySliders() const { return m_applySliders; }
    void SetApplySliders(bool apply) { m_applySliders = apply; }
    bool GetApplyCurves() const { return m_applyCurves; }
    void SetApplyCurves(bool apply) { m_applyCurves = apply; }
    bool GetApplyHistogram() const { return m_applyHistogram; }
    void SetApplyHistogram(bool apply) { m_applyHistogram = apply; }
    bool GetApplyCNFilter() const { return m_applyCNFilter; }
    void SetApplyCNFilter(bool apply) { m_applyCNFilter = apply; }
    // Set by the colour-picking tool while it measures.
    bool GetGrayBalanceSuspended() const { return m_grayBalanceSuspended; }
    void SetGrayBalanceSuspended(bool suspended) { m_grayBalanceSuspended = suspended; }

    // --- Curves and tables ---

    void BuildCurveNetwork();
    void UpdateCurveStates();
    void BuildLookupTables();
    // Fills 3 x 256 bytes: red, green, blue.
    void BuildPreviewTables(std::uint8_t* tables);
    // Moves each channel's grey point to their mean, less the cast that the output transform would add.
    void UpdateGrayBalance(CColorServices* colors);

    // Of channel 1 to 3. The table has 16384 entries; null before the first BuildLookupTables, the curves
    // before the first build of any table.
    const std::uint16_t* GetChannelTable(std::int32_t channel) const;
    CAggregateCurve* GetResultCurve(std::int32_t channel) const;
    CGammaNegCurve* GetInversionCurve(std::int32_t channel) const;
    CSinglePointCurve* GetGrayBalanceCurve(std::int32_t channel) const;

    // --- Steps on a line of 14-bit RGB pixels; a sample count is three times the pixel count ---

    virtual void SuppressShadowNoise(std::uint16_t* line, std::int32_t sampleCount, float noiseLevel) const;
    void PrepareColorCorrection();
    bool HasColorCorrection() const;
    // The output may be the line itself.
    void ApplyColorCorrection(const std::uint16_t* line, std::int32_t sampleCount,
                              std::uint16_t* output) const;
    void ApplyLightness(std::uint16_t* line, std::int32_t pixelCount) const;

    // The output levels of the shadow point, for the dark limit of the sharpening.
    RGBLevels GetShadowLevels(float noiseLevel) const;
    // 1 to 6 for red, green, blue, cyan, magenta and yellow: the sector that a colour leans to most.
    static std::int32_t GetHueSector(std::int32_t red, std::int32_t green, std::int32_t blue);

private:
    CImageCorrection(const CImageCorrection&) = default;
    void ResetSharpening();
    void ReadFirstVersion(CStream& stream);
    void EnableGradations();

    std::array<CPointCurve, kGradationCount> m_gradations;
    // Not shared with anybody, but a unique pointer would forbid copies.
    std::shared_ptr<CCurveNetwork> m_network;
    CPointCurve m_lightnessCurve;
    // Red, green and blue, 16384 entries each; empty before the first build.
    std::vector<std::uint16_t> m_channelTables;

    std::int8_t m_contrast = 0;
    std::int8_t m_brightness = 0;
    float m_gamma = 2.2f;
    std::int16_t m_lightness = 0;
    std::uint16_t m_threshold = 128;
    std::array<std::int8_t, 6> m_gradationSliders{};

    std::array<std::uint16_t, 4> m_shadow{};
    std::array<std::uint16_t, 4> m_gray{};
    std::array<std::uint16_t, 4> m_highlight{};
    std::array<std::uint8_t, kDotColorCount> m_dotColor{};
    std::array<std::int32_t, 2> m_endPoints{};
    std::int8_t m_autoHighlight = 0;
    std::int8_t m_autoShadow = 0;
    bool m_removeCastHighlight = false;
    bool m_removeCastShadow = false;

    std::array<std::int16_t, kColorCorrCount> m_colorCorr{};
    std::int16_t m_saturation = 0;
    // For each output channel the weight of each hue sector.
    std::array<std::array<std::int16_t, 6>, 3> m_colorCorrSums{};

    FilmType m_filmType = kFilmPositive;
    OutputMode m_mode = kModeRGB;
    ImageSourceKind m_sourceKind = kSourceScanner;
    bool m_enhancedShadow = false;

    CFileSpec m_inputProfile;
    CFileSpec m_rgbProfile;
    CFileSpec m_cmykProfile;
    CFileSpec m_grayProfile;
    bool m_convert = false;
    bool m_softProof = false;
    bool m_embedProfile = false;

    std::int16_t m_filmMidpoint = 50;
    std::int16_t m_filmShadowCompensation = 50;
    std::int16_t m_filmHighlightCompensation = 50;
    bool m_optimizeBlackWhite = true;

    std::int16_t m_usmAmount = 0;
    std::int16_t m_usmRadius = 10;
    std::int16_t m_usmDarkLimit = 10;
    std::uint8_t m_usmNoiseLimit = 0;
    std::array<std::uint16_t, 3> m_usmColFactor{};
    std::int32_t m_colorNoiseRadius = 0;
    std::uint8_t m_dustLevel = 50;
    std::uint8_t m_secondRepairLevel = 50;
    bool m_showDefects = false;
    bool m_smoothing = false;

    bool m_applyCC = true;
    bool m_applyUSM = true;
    bool m_applyDust = false;
    bool m_applySliders = true;
    bool m_applyCurves = true;
    bool m_applyHistogram = true;
    bool m_applyCNFilter = true;
    bool m_grayBalanceSuspended = false;
};
