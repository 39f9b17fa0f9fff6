// What the back is called in the device list, in colour management and in the about box.
#include <cstdio>

#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/devices/back_models.h"
#include "engine/foundation/texts/catalogue.h"

namespace {

constexpr std::int32_t kUnreadBackText = 7;
constexpr std::int32_t kBootingBackText = 8;
constexpr std::int32_t kVirtualCameraText = 12;

// Each number is cast to int, so the formats may only use int conversions. Text beyond 39
// characters is cut off.
template <class... Numbers>
std::string FormatNumbers(const char* format, Numbers... numbers) {
    char text[40];
    std::snprintf(text, sizeof text, format, static_cast<int>(numbers)...);
    return text;
}

}  // namespace

const char* CCamera::GetBackModelName(std::int32_t model) {
    return BackModelName(model);
}

const char* CCamera::GetCameraBodyName(std::int32_t body) {
    return CameraBodyName(body);
}

// The order of the checks matters: a back without an image directory is reported as booting before
// its type, serial or info is used. An empty serial text marks a back that can't be identified
// yet.
BackName CCamera::GetSerialName() const {
    const CCameraBackProtocol& back = *m_pProtocol;
    if (back.HasNoImageDirectory()) return {"", GetCatalogueText(kMessCamera, kBootingBackText)};
    if (GetBackType() == BackType::kEdition)
        return {FormatNumbers("MarloRuk%08d", GetBackSerial()), "MarloRuk"};
    if (GetBackType() == BackType::kBank) {
        return {FormatNumbers("SV%08d", GetBackSerial()),
                back.IsInternalModel() ? BackModelName(kModelQuorra) : "Solvane"};
    }
    // Once the other two types are ruled out, a back without info gets the text for an unread back
    // if at least its controller has a serial number, and otherwise no name at all.
    if (!back.HasInfo())
        return {"", back.GetControllerSerial() != 0 ? GetCatalogueText(kMessCamera, kUnreadBackText) : ""};
    // Serial 1234 with firmware 6100 gives "1234_6100".
    return {
        FormatNumbers("%d_%d", GetBackSerial(), back.GetFirmwareVersion()),
        BackModelName(back.GetVariantCode() == kSensorOld16M ? kModelSkarnvold8150 : kModelSkarnvold6190)};
}

std::string CCamera::GetFamilyText(std::int32_t model) const {
    // Unknown stands for the connected back's own model.
    if (model == kModelUnknown) model = m_pProtocol->GetBackModel();
    const bool isMultiShot = model == kModelSkarnvold6190 || model == kModelSkarnvold8150;
    return GetCatalogueText(kMessCameraProfiles, isMultiShot ? 2 : model == kModelSkarnvold8150S ? 3 : 1);
}

// Without an extra the result is just prefix and name. With one, an empty string tells the caller
// that the device is virtual or in boot mode and has no name to use.
std::string CCamera::ComposeBackName(bool isBack, std::string_view name, const char* extra) {
    std::string text = (isBack ? "Cb" : "Cc") + std::string(name);
    if (!extra) return text;
    const bool isVirtual = *extra == 0 || extra == GetCatalogueText(kMessDeviceStuff, kVirtualCameraText);
    return isVirtual || name.starts_with("In Boot Mode") ? "" : text + " " + extra;
}

void CCamera::SetDeviceProfile(const std::string& deviceName, bool force) {
    // An empty device name is passed on with an empty family as well.
    if (!m_pColorManager) return;
    (void)m_pColorManager->SelectDevice(deviceName.empty() ? "" : GetFamilyText(), deviceName,
                                        force || m_rescanning);
}

void CCamera::ShowBackName(bool force) {
    // Serial 1234 gives "Cb00001234". The null extra skips the tests for virtual devices and boot
    // mode.
    SetDeviceProfile(ComposeBackName(true, FormatNumbers("%.8i", GetBackSerial()), nullptr), force);
}

CCamera::Versions CCamera::GetBackInfo() const {
    // The order of version, serial and hardware must stay, since FormatBackInfo unpacks them by
    // position.
    return {m_pProtocol->GetControllerFirmware(), m_pProtocol->GetControllerSerial(),
            m_pProtocol->GetControllerType()};
}

CCamera::VersionTexts CCamera::FormatBackInfo() const {
    const auto [version, serial, hardware] = GetBackInfo();
    VersionTexts texts{FormatNumbers("%d", version), FormatNumbers("SV%08d", serial),
                       FormatNumbers("%d", hardware)};
    if (GetBackType() == BackType::kEdition) {
        texts.version = "Rxxxx";
    } else if (GetBackType() == BackType::kBank) {
        // Bank backs show the controller's firmware and the first FPGA version together, as in
        // "R12 V3".
        texts.version = FormatNumbers("R%d V%d", version, m_pProtocol->GetIdentValue(false, kIdentFirstFpga));
    } else {
        // The remaining backs show the bare number, 1234 instead of SV00001234.
        texts.serial = FormatNumbers("%d", serial);
    }
    return texts;
}

CCamera::Versions CCamera::GetBackVersions() const {
    // Without info all three values are zero, and FormatBackVersions formats those zeros like real
    // numbers.
    if (!m_pProtocol->HasInfo()) return {};
    return {m_pProtocol->GetInfo().version, m_pProtocol->GetSerialNumber(), m_pProtocol->GetInfo().hardware};
}

CCamera::VersionTexts CCamera::FormatBackVersions() const {
    const auto [version, serial, hardware] = GetBackVersions();
    // The version text set here survives only for an edition back, as both branches below replace
    // it.
    VersionTexts texts{"xxxX", FormatNumbers("SV%08d", serial), FormatNumbers("%d", hardware)};
    if (GetBackType() == BackType::kBank) {
        // These versions are shown in hexadecimal: 26 appears as 1A.
        texts.version = FormatNumbers("%X %X", m_pProtocol->GetIdentValue(false, kIdentFirstFpga + 1),
                                      m_pProtocol->GetIdentValue(false, kIdentLastFpga));
    } else if (GetBackType() != BackType::kEdition) {
        texts.version = FormatNumbers("%d", version);
        texts.serial = FormatNumbers("%d", serial);
    }
    return texts;
}

std::uint32_t CCamera::GetBoardRevision() const {
    // The same number goes into the capture record as m_nInfoG.
    return m_pProtocol->GetMemoryMegabytes();
}
