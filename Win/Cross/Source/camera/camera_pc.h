// The camera of this platform: files, dialogs and the application's windows. The preview window owns it.
#pragma once

#include <string>
#include <vector>

#include "engine/camera/camera.h"

// What the camera asks of the application, which lies above it.
class CCameraHost {
public:
    virtual ~CCameraHost() = default;
    virtual std::string GetSoftwareVersionText() = 0;
    // Empty when the system has no name for the current device.
    virtual std::string GetCurrentDeviceSystemName() = 0;
    // The window onto the images inside the back.
    virtual void ShowImportWindow(bool showCurrentDevice) = 0;
    virtual void CloseImportWindow() = 0;
};

class CCameraPC : public CCamera {
public:
    // The largest sensor that a back can have; the camera's memory is made for the one given here.
    static constexpr std::int32_t kLargestSensorPixels = 22'195'200;

    // None of the three is owned, and each may be null. A pixel count of 0 stands for a virtual back.
    CCameraPC(CImageData* context, CHWInterface* transport, std::int32_t sensorPixels,
              CCameraHost* host = nullptr);

    bool IsVirtualBack() const;
    bool CanCapture(CaptureType type) override;
    // Looks for the back again after its driver lost it.
    bool ReconnectDriverBack();
    void SetRefreshOnRelease(bool refresh) { m_bRefreshOnRelease = refresh; }

    std::string GetSoftwareVersion() override;
    CDateTime GetHostDateTime() override;
    void Idle() override;
    void OnBackInitialized() override;
    void PrepareBackForShot() override;
    void ReleaseCaptureResources() override;
    FirmwareOverrides GetFirmwareOverrides() override;
    Block AllocateBlock(std::size_t samples) override;
    std::string ComposeBackName(bool isBack, std::string_view name, const char* extra) override;
    std::unique_ptr<CStream> FetchCCDFile() override;
    std::unique_ptr<CStream> FetchPixelFile() override;
    SimulationResult LoadSimulatedShot(CRawProcessor& processor, CProgressRange& progress) override;
    std::shared_ptr<void> ShowWaitCursor() override;

private:
    CCameraHost* m_host;
    bool m_bRefreshOnRelease = true;
    std::string m_strFpgaFile;
    std::string m_strFirmwareFile;
    std::vector<std::uint8_t> m_fpgaImage;
    std::vector<std::uint8_t> m_firmwareImage;
};
