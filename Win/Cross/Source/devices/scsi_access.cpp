/*
 * Decides from the kind of Windows which routes to devices may be used, and owns the ASPI library
 * with its entry point. The access modes are worked out on first use and answer the questions
 * about what is allowed or required. These answers in turn govern whether a load failure is shown
 * to the user and which protocol goes into the debug options. Commands reach the library only
 * after LoadASPI() has succeeded; until then SendASPICommand() fails them itself. The state is
 * shared and has no lock.
 */
#include "Win/Cross/Source/devices/scsi_access.h"

#include <utility>

#include "Win/Cross/Source/devices/aspi_request.h"
#include "Win/Cross/Source/devices/device_log.h"
#include "Win/Cross/Source/system/system_version.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "platform/base/error.h"
#include "platform/base/library.h"
#include "platform/window/messages/message.h"

namespace {

enum AccessMode : std::uint32_t { kAspi = 0x1, kDriverForScsi = 0x2, kDriver = 0x4 };
constexpr std::int32_t kAspiMissingText = 41572;

std::uint32_t m_accessModes = 0;
std::int32_t m_systemKind = kSystemUnknown;
CString m_osName;

CLibrary fASPIDLL;
std::uint32_t (*SendASPI32Command)(AspiRequestBlock*) = nullptr;
std::uint16_t m_aspiUsers = 0;
std::uint8_t m_hostAdapterCount = 0;

// The modes are bits to be tested with &. A kind that isn't listed gets 0, so every route is
// closed to it.
std::uint32_t GetAccessModesOf(std::int32_t kind) {
    switch (kind) {
        case kSystemWindowsNT:
        case kSystemWindows95:
        case kSystemWindows98:
            return kAspi;
        case kSystemWindows98SE:
            return kAspi | kDriver;
        case kSystemWindows2000:
        case kSystemWindowsXP:
        case kSystemWindowsMe:
        case kSystemServer2003:
        case kSystemWindowsVista:
            return kAspi | kDriverForScsi | kDriver;
        default:
            return 0;
    }
}

// True when the library is required, so that the user had to be told.
bool ReportAspiFailure(std::uint32_t error, bool quit) {
    if (!IsASPIRequired()) return false;
    CString text = GetLocalizedString(
        "Error %1 - loading WNASPI32.DLL. LumiVista requires the ASPI32 driver to be installed under %2. ",
        kAspiMissingText);
    text.Replace("%1", std::to_string(error).c_str());
    text.Replace("%2", m_osName);
    ShowMessageBox(text, MB_ICONERROR);
    if (quit) PostQuitMessage(0);
    return true;
}

}  // namespace

void InitAccessModes() {
    // 0 means not decided yet, so a kind without any mode is looked up again at each call.
    if (m_accessModes != 0) return;
    std::int32_t kind = kSystemUnknown;
    GetOSVersion(m_osName, kind);
    InitAccessModesFor(kind);
}

void InitAccessModesFor(std::int32_t systemKind) {
    m_systemKind = systemKind;
    m_accessModes = GetAccessModesOf(systemKind);
}

std::int32_t GetAccessSystemKind() {
    InitAccessModes();
    return m_systemKind;
}

bool IsASPIAllowed() {
    return GetAccessModesOf(GetAccessSystemKind()) & kAspi;
}

bool CanRunIOCTL() {
    return GetAccessModesOf(GetAccessSystemKind()) & kDriverForScsi;
}

bool CanRunFirewire() {
    return GetAccessModesOf(GetAccessSystemKind()) & kDriver;
}

bool IsASPIRequired() {
    // ASPI is required where it is the only route to SCSI devices. Windows 98 SE is such a case,
    // since its kDriver bit doesn't cover SCSI; on Windows 2000 the driver does, and a missing
    // library goes unreported.
    return IsASPIAllowed() && !CanRunIOCTL();
}

void SelectScsiAccessKind() {
    DebugOptions& options = *GetDebugOptions();
    // A library that is allowed but not loaded counts as unavailable, so LoadASPI() has to come
    // before this. The driver wins when both are there; with neither, the protocol options keep
    // their values.
    options.aspiAvailable = IsASPIAllowed() && IsASPILoaded();
    options.ioctlAvailable = CanRunIOCTL();
    if (options.ioctlAvailable) {
        options.scsiProtocol = kScsiAccessDriver;
        options.protocolName = "IOCtl";
    } else if (options.aspiAvailable) {
        options.scsiProtocol = kScsiAccessAspi;
        options.protocolName = "ASPI";
    }
}

AspiLoadResult LoadASPI() {
    if (IsASPILoaded()) return AspiLoadResult::Ok;
    if (!fASPIDLL.Load("wnaspi32.dll")) {
        // Fetched before anything is logged, because later system calls can overwrite the thread's
        // last error.
        const std::uint32_t error = GetLastError();
        LogDevice("AfxLoadLibrary on fASPIDLL failed...");
        return ReportAspiFailure(error, false) ? AspiLoadResult::NotLoaded : AspiLoadResult::Ok;
    }
    auto* getSupportInfo = fASPIDLL.GetEntry<std::uint32_t()>("GetASPI32SupportInfo");
    auto* sendCommand = fASPIDLL.GetEntry<std::uint32_t(AspiRequestBlock*)>("SendASPI32Command");
    if (!getSupportInfo || !sendCommand)
        return ReportAspiFailure(GetLastError(), true) ? AspiLoadResult::NotLoaded : AspiLoadResult::Ok;

    const std::uint32_t info = getSupportInfo();
    // The second byte holds the status and the lowest one the number of host adapters: 0x0103
    // means completed, with three adapters.
    if ((info >> 8 & 0xFF) != kAspiCompleted) {
        ReportAspiFailure(GetLastError(), true);
        return AspiLoadResult::NotWorking;
    }
    // Set only once the library has reported that it works, because IsASPILoaded() tests nothing
    // but this pointer.
    SendASPI32Command = sendCommand;
    m_hostAdapterCount = static_cast<std::uint8_t>(info);
    return AspiLoadResult::Ok;
}

bool IsASPILoaded() {
    return SendASPI32Command != nullptr;
}

void FreeASPI() {
    // Cleared before the library goes, so that no command can jump into unloaded code.
    SendASPI32Command = nullptr;
    fASPIDLL.Free();
    m_aspiUsers = 0;
}

void AddASPIUser() {
    // Only the step from 0 to 1 loads, so later users don't repeat a failed attempt. The result
    // can be dropped because commands without a library come back as kAspiInvalidAdapter.
    if (m_aspiUsers++ == 0 && IsASPIRequired()) static_cast<void>(LoadASPI());
}

void RemoveASPIUser() {
    // FreeASPI() sets the count to 0 while users may still be registered; without the test, their
    // removal would wrap it to 65535. The last removal doesn't unload the library.
    if (m_aspiUsers > 0) --m_aspiUsers;
}

std::int32_t TakeHostAdapterCount() {
    return std::exchange(m_hostAdapterCount, std::max<std::uint8_t>(m_hostAdapterCount, 1));
}

std::uint8_t SendASPICommand(AspiRequestBlock& block) {
    if (!IsASPILoaded()) return block.status = kAspiInvalidAdapter;
    return static_cast<std::uint8_t>(SendASPI32Command(&block));
}
