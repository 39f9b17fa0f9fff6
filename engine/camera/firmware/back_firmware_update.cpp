// Brings a back that has just been identified to the firmware that came with the program.
#include <algorithm>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/firmware/firmware_files.h"
#include "engine/camera/firmware/firmware_transfer.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"

namespace {

struct Module {
    FirmwareKind kind;
    FirmwareModuleId id;
    CameraText title;
    std::vector<std::uint8_t> image{};
};

class BankBackUpdate {
public:
    BankBackUpdate(CCameraBackProtocol& protocol, CProgress* progress)
        : m_protocol(protocol), m_progress(progress) {}

    // False when there is nothing to send.
    bool FindModules();
    // True when every module arrived and the back is there again.
    bool Run();

private:
    bool IsBooting() const { return m_protocol.GetBackType() == BackType::kBankBoot; }
    void AddIfNeeded(Module module);
    void SendOSCodeEarly();
    void Send(const Module& module);
    void PrepareCrossOver();
    void RestartOnNewOSCode();
    void RestartAtEnd();
    void LetBackRestart();
    bool Reconnect();
    void SetTitle(CameraText text);
    // Both return whether the user wants to cancel.
    bool ShowProgress();
    bool Wait(std::uint32_t milliseconds);
    // The transport can be taken away whenever the progress lets messages through.
    void ConnectTransport();

    CCameraBackProtocol& m_protocol;
    CProgress* m_progress;
    // In the order in which they are sent.
    std::vector<Module> m_modules;
    const std::uint32_t m_start = GetTickCount();
    std::size_t m_estimatedSeconds = 30;
    // The new operating system lays the back's storage out differently.
    bool m_crossOver = false;
    // The running operating system cannot take the new sensor logic.
    bool m_twoStage = false;
    // By the user, or because the operating system that the other modules need didn't arrive.
    bool m_stopped = false;
    bool m_failed = false;
};

bool BankBackUpdate::FindModules() {
    AddIfNeeded({FirmwareKind::kBank, kModuleBank, CameraText::kUpdatingBank});
    AddIfNeeded({FirmwareKind::kLink, kModuleLink, CameraText::kUpdatingLink});
    AddIfNeeded({FirmwareKind::kCCD, kModuleCCD, CameraText::kUpdatingCCD});
    AddIfNeeded({FirmwareKind::kOSCode, kModuleOSCode, CameraText::kUpdatingOSCode});
    const auto has = [&](FirmwareKind kind) {
        return std::ranges::count(m_modules, kind, &Module::kind) > 0;
    };
    m_twoStage = !m_crossOver && has(FirmwareKind::kOSCode) && has(FirmwareKind::kCCD) &&
                 m_protocol.GetIdentValue(false, kIdentFirmware) < 162;
    m_estimatedSeconds += m_crossOver ? 5 : m_twoStage ? 20 : 0;
    if ((m_crossOver || m_twoStage) && has(FirmwareKind::kOSCode)) SendOSCodeEarly();
    // A module goes in one transfer. The others may need the one that is too long for that.
    for (const Module& module : m_modules) {
        if (module.image.size() <= kLongestScsiTransfer) continue;
        DebugLog(kDebugLogAlways, "ERROR! The back is not updated: firmware module %d has %zu bytes",
                 module.id, module.image.size());
        return false;
    }
    return !m_modules.empty();
}

void BankBackUpdate::AddIfNeeded(Module module) {
    constexpr std::size_t headSize = 64;
    constexpr std::size_t bytesPerSecond = 20000;
    module.image = LoadFirmwareFile(module.kind);
    if (module.image.size() <= headSize) return;
    if (!IsBooting() &&
        m_protocol.CheckFirmwareFile(static_cast<std::int32_t>(module.kind), module.image, m_crossOver))
        return;
    m_estimatedSeconds += module.image.size() / bytesPerSecond + 5;
    m_modules.push_back(std::move(module));
}

// It is the last so far. A back in boot mode still needs the bank's logic before it.
void BankBackUpdate::SendOSCodeEarly() {
    const bool afterBank = IsBooting() && m_modules.front().kind == FirmwareKind::kBank;
    std::rotate(m_modules.begin() + afterBank, m_modules.end() - 1, m_modules.end());
}

bool BankBackUpdate::Run() {
    constexpr std::uint32_t flashTimeOut = 60000;
    CHWInterface* const transport = m_protocol.GetInterface();
    if (!transport) return false;
    const std::uint32_t usualTimeOut = transport->GetTimeout();
    transport->SetTimeout(flashTimeOut);
    for (const Module& module : m_modules) {
        if (!m_stopped) Send(module);
    }
    if (!m_stopped) RestartAtEnd();
    const bool reconnected = Reconnect();
    if (m_protocol.GetInterface() == transport) transport->SetTimeout(usualTimeOut);
    return reconnected && !m_stopped && !m_failed;
}

void BankBackUpdate::Send(const Module& module) {
    const bool isOSCode = module.kind == FirmwareKind::kOSCode;
    SetTitle(module.title);
    m_stopped |= ShowProgress();
    if (m_stopped) return;

    // Once the back is prepared, it needs the new operating system: a cancel takes effect after it.
    if (isOSCode && m_crossOver) PrepareCrossOver();
    m_protocol.SetProgress(m_progress, 0);
    const bool arrived = WriteDataBlock(m_protocol, module.image, module.id | kModuleStore);
    m_failed |= !arrived;
    m_stopped |= Wait(2000);
    m_protocol.SetProgress(nullptr, 0);
    m_stopped |= !arrived && isOSCode && (m_twoStage || m_crossOver);
    if (arrived && isOSCode && m_twoStage) RestartOnNewOSCode();
}

void BankBackUpdate::PrepareCrossOver() {
    constexpr std::uint8_t crossOverBlock = 13;
    (void)m_protocol.SendBlock(crossOverBlock, {});
    (void)m_protocol.Disconnect(true);
    m_stopped |= Wait(10000);
    ConnectTransport();
}

// A back that has got new modules restarts when the host lets go of it.
void BankBackUpdate::LetBackRestart() {
    SetTitle(CameraText::kRestartingBack);
    ShowProgress();
    (void)m_protocol.Disconnect(true);
}

void BankBackUpdate::RestartOnNewOSCode() {
    LetBackRestart();
    Wait(20000);
    ConnectTransport();
}

void BankBackUpdate::RestartAtEnd() {
    LetBackRestart();
    m_protocol.SetRebooted(false);
    for (const std::uint32_t start = GetTickCount();
         !m_protocol.GetEvents().rebooted && GetTickCount() - start < 30000;) {
        Wait(1000);
        (void)m_protocol.PollStatusPage(0);
    }
}

bool BankBackUpdate::Reconnect() {
    m_protocol.SetProgress(m_progress, 0);
    const BackResult result = m_protocol.Disconnect(false);
    m_protocol.SetProgress(nullptr, 0);
    SetProgressFraction(m_progress, 1.0);
    return result == BackResult::kOK;
}

void BankBackUpdate::ConnectTransport() {
    CHWInterface* const transport = m_protocol.GetInterface();
    if (transport && !transport->IsConnected()) transport->Connect();
}

void BankBackUpdate::SetTitle(CameraText text) {
    if (m_progress) m_progress->SetTitle(GetCameraText(text).c_str());
}

bool BankBackUpdate::ShowProgress() {
    SetProgressFraction(m_progress, std::min((GetTickCount() - m_start) * 0.001 / m_estimatedSeconds, 1.0));
    return IsCancelled(m_progress);
}

bool BankBackUpdate::Wait(std::uint32_t milliseconds) {
    bool cancelled = false;
    for (const std::uint32_t start = GetTickCount(); GetTickCount() - start < milliseconds; Sleep(10))
        cancelled |= ShowProgress();
    return cancelled;
}

bool UpdateBankBack(CCamera& camera, CProgress* progress) {
    CCameraBackProtocol& protocol = *camera.GetProtocol();
    if (protocol.GetBackType() == BackType::kBank && protocol.GetIdentValue(false, kIdentFirmware) == 0) {
        ShowCameraNotice(CameraNotice::kInvalidIdentification);
        protocol.MarkDisconnected();
        return true;
    }
    BankBackUpdate update(protocol, progress);
    const bool isTestBack = protocol.IsNoBodySerial() || IsTestSerial(protocol.GetControllerSerial());
    if (isTestBack || !update.FindModules()) return true;
    if (!protocol.CheckMemoryModule()) {
        ShowCameraNotice(CameraNotice::kUnsupportedMemory);
        return true;
    }
    StartProgress(progress, CameraText::kUpdatingBack);
    const bool updated = update.Run();
    const bool wasCancelled = IsCancelled(progress);
    protocol.ExtractImageDirectory();
    EndProgress(progress);
    if (!updated && !wasCancelled) ShowCameraNotice(CameraNotice::kFirmwareNotUpdated);
    camera.ShowBackName(false);
    (void)protocol.SetRemoteMode(true);
    return updated;
}

bool UpdateOldBack(CCamera& camera, CProgress* progress) {
    CCameraBackProtocol& protocol = *camera.GetProtocol();
    const bool isBooting = protocol.GetBackType() == BackType::kOldBoot;
    auto [firmware, fpga] = camera.GetFirmwareOverrides();
    if (bool unused = false; !isBooting) {
        if (protocol.CheckFirmwareFile(kIdentOldFirmware, firmware, unused)) firmware = {};
        if (protocol.CheckFpgaFile(fpga)) fpga = {};
    }
    if (firmware.empty() && fpga.empty()) return true;
    StartProgress(progress, CameraText::kUpdatingBack);
    const BackResult result = DownloadFirmware(protocol, firmware, fpga, progress);
    EndProgress(progress);
    const bool updated = result == (isBooting ? BackResult::kNotSupported : BackResult::kOK);
    if (!updated && result != BackResult::kCancelled) ShowCameraNotice(CameraNotice::kFirmwareNotUpdated);
    return updated;
}

}  // namespace

bool CCamera::UpdateBackFirmware(CProgress* progress) {
    const BusyScope busy(*this);
    switch (GetBackType()) {
        case BackType::kBank:
        case BackType::kBankBoot:
            return UpdateBankBack(*this, progress);
        case BackType::kEdition:
            (void)m_pProtocol->SetRemoteMode(true);
            return true;
        default:
            return UpdateOldBack(*this, progress);
    }
}
