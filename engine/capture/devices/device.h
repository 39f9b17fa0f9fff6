// One entry of the device list: a scanner or camera back that was found, is remembered, or is virtual. It
// owns its transport and lends it to the scanner or camera object while it is selected. CDeviceManager owns
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/foundation/streams/file_spec.h"

class CCamera;
class CHWInterface;
class CScannerSCSI;

enum class DeviceKind : std::uint32_t { Scanner = 0, Camera = 1 };

class CDevice {
public:
    // The scanner and the camera are not owned and may be null. A remembered device has no transport.
    CDevice(CScannerSCSI* scanner, DeviceKind kind, CCamera* camera, std::unique_ptr<CHWInterface> transport,
            const CFileSpec& folder = {});
    ~CDevice();
    CDevice(const CDevice&) = delete;
    CDevice& operator=(const CDevice&) = delete;

    // Hands the folder and the transport to the scanner or camera, which identifies the device.
    void Attach();
    void Detach();

    const std::string& GetName() const { return m_name; }
    const std::string& GetModelName() const { return m_modelName; }
    // Both are cut to 59 bytes and made safe for use in a path.
    void SetNames(std::string_view name, std::string_view modelName);
    void TakeCameraNames();

    DeviceKind GetKind() const { return m_kind; }
    bool IsCamera() const { return m_kind == DeviceKind::Camera; }
    CScannerSCSI* GetScanner() const { return m_scanner; }
    CCamera* GetCamera() const { return m_camera; }
    CHWInterface* GetTransport() const { return m_transport.get(); }
    // True without a transport, or with the virtual one.
    bool IsVirtual() const;

    const CFileSpec& GetFolder() const { return m_folder; }
    // Also tells the scanner or camera.
    void SetFolder(const CFileSpec& folder);

private:
    // Takes the transport back if the scanner or camera still holds it.
    void ReclaimTransport();

    std::string m_name;
    std::string m_modelName;
    CScannerSCSI* m_scanner;
    CCamera* m_camera;
    std::unique_ptr<CHWInterface> m_transport;
    DeviceKind m_kind;
    CFileSpec m_folder;
};
