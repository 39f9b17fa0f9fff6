#include "Win/Cross/Source/devices/device_manager_pc.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/devices/device_log.h"
#include "Win/Cross/Source/devices/hw_interface_ioctl_pc.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/system/system_version.h"
#include "common/scoped_value.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/progress.h"
#include "platform/window/desktop.h"

namespace {

constexpr char kActionSection[] = "Action";
constexpr char kImportKey[] = "ImportDeviceFolder";
constexpr std::int32_t kImportingText = 41848;

CDriverDevices::Record FindRecord(const CDevice& device) {
    const auto* transport = dynamic_cast<const CHWInterfaceIOCTLPC*>(device.GetTransport());
    return transport ? CDriverDevices::Get().FindDeviceRecord(transport->GetDeviceID()) : nullptr;
}

bool IsSameFolder(const CString& first, const CString& second) {
    return JoinFolder(first) == JoinFolder(second);
}

bool IsMissingOrEmpty(const std::string& folder) {
    return CountFilesInTree(folder) <= 0 && CountFoldersInTree(folder) <= 0;
}

std::vector<std::string> ListDeviceFoldersIn(const std::string& folder) {
    CLumiVistaDirFetcher fetcher(folder);
    fetcher.SetDepthLimit(0);
    fetcher.FetchFiles();
    std::vector<std::string> names;
    for (std::int32_t index = 0; index < fetcher.GetFolderCount(); ++index)
        names.push_back(fetcher.GetFolder(index, true));
    std::ranges::sort(names);
    return names;
}

}  // namespace

CDeviceManagerPC::CDeviceManagerPC(CScannerSCSI* scanner, CCamera* camera, const CPreferencesPC* preferences)
    : CDeviceManager(scanner, camera), m_preferences(preferences) {
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    m_importDevicesFolder = links.Load() && links.GetInt(kActionSection, kImportKey, 0) != 0;
}

CDeviceManagerPC::~CDeviceManagerPC() {
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (links.Load()) links.SetString(kActionSection, kImportKey, "1");
}

void CDeviceManagerPC::Rescan(bool addVirtual, const CDeviceID* preferred) {
    CDriverDevices::Get().SetSearchPending();
    CDeviceManager::Rescan(addVirtual, preferred);
}

bool CDeviceManagerPC::SearchBuses(const std::optional<CDeviceID>& preferred) {
    if (GetAccessSystemKind() == kSystemWindows98SE) return SearchWithBothAccessKinds(preferred);
    return CDeviceManager::SearchBuses(preferred);
}

// That system reaches FireWire devices through the driver and SCSI devices through ASPI.
bool CDeviceManagerPC::SearchWithBothAccessKinds(const std::optional<CDeviceID>& preferred) {
    std::int32_t& accessKind = GetDebugOptions()->scsiProtocol;
    const ScopedValue trying(accessKind, accessKind);
    constexpr ScsiAccessKind kKinds[] = {kScsiAccessDriver, kScsiAccessAspi};
    for (const ScsiAccessKind kind : kKinds) {
        accessKind = kind;
        if (preferred && Probe(*preferred, false, false)) return true;
    }
    bool found = false;
    for (const ScsiAccessKind kind : kKinds) {
        accessKind = kind;
        found |= Probe({0, 0}, true, preferred.has_value());
        if (kind == kScsiAccessDriver && IsKindAllowed(DeviceKind::Scanner))
            found |= Probe({CDeviceID::kFireWireBus, 0}, false, false);
    }
    return found;
}

std::unique_ptr<CHWInterface> CDeviceManagerPC::CreateInterface(const CDeviceID& id) {
    const std::int32_t accessKind = GetDebugOptions()->scsiProtocol;
    std::unique_ptr<CHWInterface> transport;
    if (CanRunFirewire() && accessKind == kScsiAccessDriver)
        transport = std::make_unique<CHWInterfaceIOCTLPC>(id);
    else if (IsASPIAllowed() && accessKind == kScsiAccessAspi)
        transport = std::make_unique<CHWInterfaceSCSIPC>();
    if (transport) transport->SetDeviceID(id);
    return transport;
}

bool CDeviceManagerPC::SelectDeviceOfKind(DeviceKind kind, bool isVirtual, bool notify) {
    const std::int32_t index = FindDevice([&](const CDevice& device) {
        return device.GetTransport() && device.GetKind() == kind && device.IsVirtual() == isVirtual;
    });
    if (index == kNoDevice) return false;
    Select(index);
    if (notify) OnSelectionChanged(index, true);
    return true;
}

void CDeviceManagerPC::OnSelectionChanged(std::int32_t index, bool force) {
    const CDevice* device = GetDevice(index);
    if (!device || m_changingSelection || IsAppQuitting()) return;
    const ScopedValue changing(m_changingSelection, true);

    CString systemName = GetDeviceSystemName(*device);
    if (systemName.IsEmpty()) systemName = GetStillImageName(*device);
    if (!systemName.IsEmpty())
        ApplyDeviceProfile(*device, systemName.String(), nullptr, force);
    else if (IsHardwareDevice(*device, false))
        CDeviceManager::OnSelectionChanged(index, force);
}

// The system's own list has the former one until somebody makes it look again.
void CDeviceManagerPC::OnModelExchanged(const CDevice& device, const std::string& product) {
    const auto lock = CDriverDevices::Get().Lock();
    if (const CDriverDevices::Record record = FindRecord(device)) record->GUID = product;
}

std::optional<CDeviceManagerPC::ChosenDevice> CDeviceManagerPC::GetChosenDevice() const {
    const CDevice* device = GetSelectedDevice();
    if (!device || device->IsVirtual()) return std::nullopt;
    return ChosenDevice{device->GetTransport()->GetDeviceID(),
                        {device->GetKind(), device->GetName(), device->GetModelName()},
                        FindRecord(*device)};
}

bool CDeviceManagerPC::SelectAgain(const ChosenDevice& chosen) {
    // A later search may have found it.
    if (Reselect(chosen.id)) return true;
    if (!chosen.record || !CDriverDevices::Get().KeepMissing(chosen.record)) return false;
    Select(AddDevice(MakeDevice(chosen.id, chosen.identity)));
    return true;
}

bool CDeviceManagerPC::IsHardwareDevice(const CDevice& device, bool checkName) {
    return device.GetTransport() && !(checkName && ContainsNoCase(device.GetName(), "VIRTUAL"));
}

bool CDeviceManagerPC::IsOnSCSIBus(const CDevice& device) {
    return device.GetTransport() && !device.GetTransport()->GetDeviceID().IsFireWire();
}

bool CDeviceManagerPC::MarkTransport(bool inUse) {
    CHWInterface* transport = GetSelectedDevice() ? GetSelectedDevice()->GetTransport() : nullptr;
    if (!transport) return false;
    bool changed = transport->IsConnected() != inUse;
    transport->SetConnected(inUse);
    if (auto* driverTransport = dynamic_cast<CHWInterfaceIOCTLPC*>(transport))
        changed |= driverTransport->SetDriverConnected(inUse);
    return changed;
}

CString CDeviceManagerPC::GetDeviceSystemName(const CDevice& device) {
    const auto lock = CDriverDevices::Get().Lock();
    const CDriverDevices::Record record = FindRecord(device);
    return record ? record->GUID : CString();
}

CString CDeviceManagerPC::GetStillImageName(const CDevice& device) {
    const auto lock = CDriverDevices::Get().Lock();
    const CDriverDevices::Record record = FindRecord(device);
    CStillImageManager* stillImage = CStillImageManager::GetInstance();
    if (!record || !stillImage) return {};
    stillImage->EnumerateDevices(CStillImageManager::MakeVendorList());
    const auto* listed = stillImage->FindDevice(CStillImageManager::Field::PortName, record->adapterName);
    return listed ? record->GUID = listed->szDeviceInternalName : CString();
}

std::size_t CDeviceManagerPC::GetStillImageCount() {
    CStillImageManager* stillImage = CStillImageManager::GetInstance();
    return stillImage ? stillImage->GetPortNames(true, CStillImageManager::MakeVendorList()).size() : 0;
}

CString CDeviceManagerPC::GetDeviceRootFolder() const {
    return m_preferences ? JoinFolder(m_preferences->GetDeviceRootFolder()) : CString();
}

CFileSpec CDeviceManagerPC::GetDevicesFolder() {
    CFileSpec folder = CDeviceManager::GetDevicesFolder();
    const CString root = GetDeviceRootFolder();
    if (root.IsEmpty() || !CreateFolderTree(root)) return folder;
    const CString name = JoinFolder(folder.GetName());
    const bool isNamedSo = EndsWithNoCase(root, "\\" + name);
    folder.SetPath(root.Left(root.GetLength() - (isNamedSo ? name.GetLength() : 0)).String());
    return folder;
}

std::vector<std::string> CDeviceManagerPC::ListDeviceFolders() {
    std::vector<std::string> names =
        ListDeviceFoldersIn(JoinFolder(GetDevicesFolder().GetFullPath()).String());
    LogDevice("1.DeviceFolders:%d", names.size());
    return names;
}

void CDeviceManagerPC::PrepareDeviceFolder(const CFileSpec& folder) {
    const CString path = JoinFolder(folder.GetFullPath());
    if (m_importDevicesFolder && IsSameFolder(path, GetDevicesFolder().GetFullPath()) &&
        IsMissingOrEmpty(path.String()))
        ImportDevicesFolder(folder);
    CreateFolderTree(path);
}

void CDeviceManagerPC::ImportDevicesFolder(const CFileSpec& target, CProgress* progress) {
    const std::string from = GetDeviceRootFolder().String(), to = JoinFolder(target.GetFullPath()).String();
    if (from.empty() || m_devicesFolderImported || IsFolderInside(from, to) || !CreateFolderTree(to)) return;

    const CWaitCursor wait;
    const CString title =
        GetLocalizedString("Importing Devices folder from previous installation...", kImportingText);
    // Device by device, since the target usually lies inside the source.
    const std::vector<std::string> names = ListDeviceFoldersIn(from);
    for (std::size_t index = 0; index < names.size(); ++index) {
        CopyFolderContents(from + names[index], to + names[index], [&](double percent) {
            const CString text =
                title +
                FormatText(" %u%%", {(100 * index + static_cast<std::size_t>(percent)) / names.size()});
            progress ? progress->SetTitle(text) : ShowStartupStatus(text);
        });
    }
    m_devicesFolderImported = true;
}
