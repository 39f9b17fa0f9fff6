/*
 * Ties one entry of the device list to the scanner or camera object that works with it. The
 * manager gives the same two objects to its devices, so they can hold the transport of one device
 * at a time: Attach lends this device's folder and transport, and Detach puts null in the
 * transport's place. Attach does nothing without a transport, so a remembered device can be
 * selected without touching either object.
 */
#include "engine/capture/devices/device.h"

#include "engine/camera/camera.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/device_name.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/texts/text_helpers.h"

namespace {

constexpr std::size_t kMaxNameLength = 59;

}  // namespace

CDevice::CDevice(CScannerSCSI* scanner, DeviceKind kind, CCamera* camera,
                 std::unique_ptr<CHWInterface> transport, const CFileSpec& folder)
    : m_scanner(scanner),
      m_camera(camera),
      m_transport(std::move(transport)),
      m_kind(kind),
      m_folder(folder) {}

CDevice::~CDevice() {
    // The body runs before the members are destroyed, so the transport still exists while its
    // borrower lets go of it.
    ReclaimTransport();
}

void CDevice::Attach() {
    if (!m_transport) return;
    SetFolder(m_folder);
    if (IsCamera() && m_camera) {
        m_camera->AttachInterface(m_transport.get(), true);
        m_camera->PrepareBackForShot();
    } else if (!IsCamera() && m_scanner) {
        m_scanner->AttachTransport(m_transport.get());
    }
}

void CDevice::Detach() {
    if (IsCamera() && m_camera) {
        m_camera->ReleaseCaptureResources();
        m_camera->AttachInterface(nullptr, true);
    } else if (!IsCamera() && m_scanner) {
        m_scanner->AttachTransport(nullptr);
    }
}

void CDevice::ReclaimTransport() {
    if (!m_transport) return;
    // The shared object may hold another device's transport by now, and that one must stay
    // attached.
    if (m_camera && m_camera->GetTransport() == m_transport.get()) m_camera->AttachInterface(nullptr, true);
    if (m_scanner && m_scanner->GetTransport() == m_transport.get()) m_scanner->AttachTransport(nullptr);
}

void CDevice::SetNames(std::string_view name, std::string_view modelName) {
    m_name = MakeSafeDeviceName(CutText(name, kMaxNameLength));
    m_modelName = MakeSafeDeviceName(CutText(modelName, kMaxNameLength));
}

void CDevice::TakeCameraNames() {
    if (!IsCamera() || !m_camera) return;
    const BackName name = m_camera->GetSerialName();
    SetNames(name.serial, name.family);
}

bool CDevice::IsVirtual() const {
    return !m_transport || m_transport->IsVirtual();
}

void CDevice::SetFolder(const CFileSpec& folder) {
    m_folder = folder;
    if (IsCamera() && m_camera) m_camera->SetCalibrationFolder(folder);
    if (!IsCamera() && m_scanner) m_scanner->SetFolder(folder);
}
