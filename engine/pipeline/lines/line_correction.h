// Applies an image's correction to its lines, one at a time, and hands each finished line to an end handler.
// Sharpening needs the lines below, so finished lines come some lines late, and the stage must be flushed at
// the end of the image. One thread uses it, for lines of one width.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/pipeline/lines/channel_tables.h"
#include "engine/pipeline/lines/line_stage.h"

class CColorServices;
class CGammaNegCurve;
class CImageCorrection;
class CImageData;
class CLineHandler;
class CLineSettings;
class CPixelCorrection;
class CSharpenAndBlur;
class CStream;

class CLineCorrection final : public CLineStage {
public:
    // With the settings' own correction. Raw mode gives a camera's raw data a curve and a fixed sharpening
    // instead. The pre-transform converts source lines first; it is not owned.
    CLineCorrection(std::int32_t width, const CLineSettings& settings,
                    std::unique_ptr<CLineHandler> endHandler, CPixelCorrection* preTransform,
                    float noiseLevel, float strength, bool rawMode);
    // With another one.
    CLineCorrection(CColorServices* colorManager, const CImageCorrection& correction, std::int32_t width,
                    const CLineSettings& settings, std::unique_ptr<CLineHandler> endHandler, float noiseLevel,
                    float strength);
    // Into a stream, in the correction's output type; without a stream there is no end handler.
    CLineCorrection(std::int32_t width, CImageData& imageData, CStream* output, float noiseLevel,
                    CPixelCorrection* preTransform);
    ~CLineCorrection() override;
    CLineCorrection(const CLineCorrection&) = delete;
    CLineCorrection& operator=(const CLineCorrection&) = delete;

    // Returns the end handler's status when a finished line came out, and nothing while the filter holds
    // lines back.
    std::optional<ScanStatus> ProcessLine(const std::uint16_t* source) override;
    // Passes the held lines on and flushes the end handler. Returns its last failure.
    ScanStatus Flush() override;
    // How many lines late the finished ones come.
    std::int32_t GetDelayLines() const;
    // Takes the correction again, also when the settings have another one now, and begins a new image, whose
    // lines are no wider than the first one's.
    void Reconfigure(std::int32_t width, float noiseLevel, float strength);

    // A line of the caller's that receives a copy of each finished line.
    void SetCopyOut(std::uint16_t* line) { m_copyOut = line; }
    void SetMirrorAllowed(bool allowed) { m_mirrorAllowed = allowed; }
    // Brings out one of the held lines; false when there is none.
    bool DrainOne();

private:
    void AllocateLines(std::int32_t width);
    void SetFilter(std::unique_ptr<CSharpenAndBlur> filter);
    const std::uint16_t* Transform(const std::uint16_t* source);
    void ApplyRawCurve(const std::uint16_t* source);
    void Correct(const std::uint16_t* source);
    void MirrorLine();
    bool Sharpen();
    ScanStatus PassOn();

    CColorServices* m_colorManager = nullptr;
    const CImageCorrection* m_correction = nullptr;
    const CLineSettings& m_settings;
    std::unique_ptr<CLineHandler> m_endHandler;
    std::unique_ptr<CSharpenAndBlur> m_filter;
    float m_noiseLevel;
    ChannelTables m_tables;
    std::int32_t m_width = 0;
    std::vector<std::uint16_t> m_workingLine;
    std::vector<std::uint16_t> m_outputLine;
    std::uint16_t* m_copyOut = nullptr;
    CPixelCorrection* m_preTransform = nullptr;
    // Raw mode only.
    std::unique_ptr<CGammaNegCurve> m_rawCurve;
    std::int32_t m_heldLines = 0;
    bool m_hasOwnCorrection = false;
    bool m_mirrorAllowed = true;
};
