// The live picture of a camera back: its two windows, the overview and a detail, and the transfer of its
// frames. They are read in chunks, one for each call, into two halves of the raw plane in turn, so that the
// next frame arrives while the last one is shown. The camera owns it; main thread only.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>

#include "engine/camera/camera.h"
#include "engine/pipeline/live_video/live_video_correction.h"

class CBackLiveVideo {
public:
    explicit CBackLiveVideo(CCamera& camera);

    // --- Windows ---

    void InitGeometry();
    bool Configure(const LiveVideoRequest& request);
    const CLiveVideoParams& GetSettings(bool detail) const { return m_settings[detail]; }
    void SetAngle(std::int16_t angle);
    // Of both windows.
    void SetColor(bool color);
    void SetLiveEvenBinning(bool allowed, bool detail);

    // --- Frames ---

    bool IsOn() const { return m_isOn; }
    bool SwitchOn();
    // False when the body may still have the video's aperture.
    bool SwitchOff();
    // Released at the camera since the start. The back has room for a few of them only.
    bool HasNewPicture() const;
    void StopLiveTransfer();
    // The body takes a new aperture only then, while the picture stands still.
    void Restart();
    LiveFrame ReadFrame(const CPlanesLease& planes, bool detail, std::uint8_t* output, std::int32_t stride,
                        std::string* rateText);
    // Several frames in a row could not be read.
    bool KeepsFailing() const { return m_failedFrames >= 3; }

    // --- Pointing at the picture, and its levels ---

    CLiveVideoCorrection& GetLiveCorrection() { return m_correction; }
    // Returns the display gains. Those of a bank back are measured in the next frame.
    CCamera::Gains SetLiveNeutralPoint(std::int32_t x, std::int32_t y);
    void SetLiveMeasurePoint(std::int32_t x, std::int32_t y);
    // How sharp the picture is around a point of the sensor.
    double GetLiveValueAt(std::int32_t x, std::int32_t y);
    // Bank backs have no such levels.
    void SetNeutralValues(const LiveExposure& exposure);
    LiveExposure GetLiveExposure() const;

private:
    // Blue, green, red and a spare byte.
    class PixelWriter : public CLiveVideoPixelWriter {
        std::uint8_t* PutPixel(std::uint8_t* destination, std::uint8_t red, std::uint8_t green,
                               std::uint8_t blue) const override;
    };
    enum class Transfer { kNone, kReading };

    CCameraBackProtocol& GetBack() const { return *m_camera.GetProtocol(); }
    bool IsBankBack() const;
    bool AllowsBinning(std::int32_t binning) const;
    void SetUpBankPicture(CLiveVideoParams& params, bool detail);
    void SetUpOldPicture(CLiveVideoParams& params, const LiveVideoRequest& request);
    void SendSettings(bool detail);
    // Empty when two frames don't fit into the plane.
    std::span<std::uint8_t> GetFrameMemory(bool secondHalf) const;
    void ReadNextChunk();
    void AbandonFrame();
    LiveFrame FinishFrame(std::uint8_t* output, std::int32_t stride, std::string* rateText);
    void ConvertFrame(std::span<std::uint8_t> frame, std::uint8_t* output, std::int32_t stride);
    void MeasureRate(std::string* rateText);

    CCamera& m_camera;
    PixelWriter m_pixelWriter;
    CLiveVideoCorrection m_correction{m_pixelWriter};
    // The overview, then the detail.
    std::array<CLiveVideoParams, 2> m_settings;
    bool m_refusesEvenBinning = false;
    bool m_detailConfigured = false;
    bool m_settingsChanged = true;

    bool m_isOn = false;
    std::int32_t m_picturesAtStart = 0;
    Transfer m_transfer = Transfer::kNone;
    bool m_fillsSecondHalf = false;
    std::size_t m_bytesRequested = 0;
    int m_failedFrames = 0;
    bool m_skipNextFrame = false;
    std::optional<std::uint32_t> m_nLastFrameTicks;
};
