/*
 * Builds the list of devices and keeps track of which one is selected. A search walks the buses
 * with a probe transport, asks what answers for its inquiry data, lets the scanner and then the
 * camera object identify it, and gives each device it lists a transport of its own. Remembered
 * devices follow from their folder names, and virtual ones come last. Selecting detaches the
 * previous device before it attaches the next, since both may use the same scanner or camera
 * object. A new search deletes the old devices, so addresses are copied beforehand and used to
 * find the selection again.
 */
#include "engine/capture/devices/device_manager.h"

#include <algorithm>
#include <utility>

#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/inquiry.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/device_name.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/devices/back_models.h"
#include "engine/foundation/texts/catalogue.h"

namespace {

// Rescan takes a selected unit of 8 or more for a virtual device, so this must stay the lower of
// the two virtual units.
constexpr std::int32_t kVirtualCameraUnit = 8;
constexpr std::int32_t kVirtualScannerUnit = 9;
constexpr std::int32_t kVirtualScannerModel = 3;
constexpr std::int32_t kExtraBus = 5;

constexpr std::int32_t kVirtualScannerText = 11;
constexpr std::int32_t kVirtualCameraText = 12;
constexpr std::int32_t kOldScsiText = 13;
constexpr std::int32_t kBusyDeviceText = 14;
constexpr std::int32_t kSilentDeviceText = 15;
constexpr std::int32_t kDevicesFolderText = 1;

std::string GetTextOr(MessageGroupId group, std::int32_t number, const char* defaultText) {
    const std::string text = GetCatalogueText(group, number);
    return text.empty() ? defaultText : text;
}

bool HasID(const CDevice& device, const CDeviceID& id) {
    // A remembered device has no transport and so matches no address.
    return device.GetTransport() && device.GetTransport()->GetDeviceID() == id;
}

std::string GetProductName(const InquiryData& inquiry) {
    const auto getField = [&](std::size_t offset, std::size_t size) {
        const std::string field(inquiry.begin() + offset, inquiry.begin() + offset + size);
        // The fields are padded with spaces. For a field of nothing but spaces the search gives
        // npos, and npos + 1 wraps to 0, which leaves an empty string.
        return field.substr(0, field.find_last_not_of(' ') + 1);
    };
    return MakeSafeDeviceName(getField(8, 8) + " " + getField(16, 16));
}

// A device may have less to say, so a second short answer counts.
bool AskForInquiry(CHWInterface& probe, InquiryData& inquiry) {
    const auto ask = [&] {
        // Clearing before each question keeps bytes of the first answer from showing through a
        // shorter second one.
        inquiry.fill(0);
        return probe.CheckDevice(inquiry);
    };
    const bool answers = ask();
    return answers && probe.GetResidue() > 0 ? ask() : answers;
}

// In the commands to a device that claims SCSI-1 or SCSI-2, Linux writes the LUN over three bits, which the
// oldest backs need. Some host adapters keep it from doing so.
bool MayGetChangedCommands(const InquiryData& inquiry) {
    // The version is in the low three bits of byte 2, so the higher bits must not take part in the
    // comparison.
    const int version = inquiry[2] & 7;
    return (version == 1 || version == 2) && GetBackTypeOfInquiry(inquiry) == BackType::kOld;
}

// The number of the text that says why a device cannot be used; 0 when there is nothing to say.
std::int32_t FindComplaint(const CHWInterface& probe, const InquiryData& inquiry, bool isKnown) {
    // Being known silences just the text about old commands. A busy or silent device is reported
    // either way.
    switch (probe.GetProbeResult()) {
        case CHWInterface::ProbeResult::Busy:
            return kBusyDeviceText;
        case CHWInterface::ProbeResult::Silent:
            return kSilentDeviceText;
        default:
            return !isKnown && MayGetChangedCommands(inquiry) ? kOldScsiText : 0;
    }
}

// The newer backs put their family before their number.
const char* GuessModelName(DeviceKind kind, const std::string& folderName) {
    // A remembered device can't be asked, so the folder name has to do. A camera folder with
    // neither of the two marks gets the default model.
    if (kind == DeviceKind::Scanner) return "Rolvenfax";
    if (folderName.starts_with("C MarloRuk")) return "MarloRuk";
    return folderName.find("C SV") != std::string::npos ? "Solvane" : BackModelName(kModelSkarnvold6190);
}

}  // namespace

// A null object makes its kind not allowed from the start, and the two setters keep it so.
// IdentifyDevice depends on this when it uses the objects without a check of its own.
CDeviceManager::CDeviceManager(CScannerSCSI* scanner, CCamera* camera)
    : m_scannerEngine(scanner), m_cameraEngine(camera), m_cameraAllowed(camera), m_scannerAllowed(scanner) {}

CDeviceManager::~CDeviceManager() = default;

// The planes may become another back's.
std::unique_ptr<CPlanesLease> CDeviceManager::TakePlanes() const {
    // The lease lasts as long as the caller keeps the pointer, so callers hold it in a local
    // variable until they return. Without a camera there is nothing to lease.
    return m_cameraEngine ? std::make_unique<CPlanesLease>(*m_cameraEngine) : nullptr;
}

void CDeviceManager::Rescan(bool addVirtual, const CDeviceID* preferred) {
    const auto planes = TakePlanes();
    // The address may be that of a transport which the search is about to delete.
    const std::optional<CDeviceID> wanted = preferred ? std::optional(*preferred) : std::nullopt;
    const CDevice* selected = GetSelectedDevice();
    std::optional<CDeviceID> selectedID;
    // With a wanted address the old selection isn't noted, and so this search doesn't restore it.
    // Otherwise the address is copied now, because clearing the list deletes the transport it
    // comes from.
    if (!wanted && selected && selected->GetTransport()) selectedID = selected->GetTransport()->GetDeviceID();
    if (wanted) m_preferred = wanted;

    // The index goes before the list does, or it would point at whatever device later lands in the
    // same place.
    m_selected = kNoDevice;
    m_devices.clear();
    m_missesScanner = false;
    PrepareDeviceFolder(GetDevicesFolder());
    const bool found = SearchBuses(wanted);
    AddRememberedDevices();
    // Virtual devices are added on request, when the buses gave nothing, or when one was selected
    // before, so that Reselect can find it again. Remembered devices don't count as found.
    if (addVirtual || !found || (selectedID && selectedID->GetUnit() >= kVirtualCameraUnit)) {
        AddVirtualDevice(DeviceKind::Camera);
        AddVirtualDevice(DeviceKind::Scanner);
    }
    if (selectedID) Reselect(*selectedID);
    TellOfUnusableDevices();
}

void CDeviceManager::TellOfUnusableDevices() {
    // The set is taken out of the member and left empty before the first message is shown, so the
    // next search starts without old complaints.
    for (const std::string& complaint : std::exchange(m_complaints, {})) {
        DebugLog(kDebugLogAlways, "%s", complaint.c_str());
        ShowMessageText(complaint.c_str());
    }
}

bool CDeviceManager::SearchBuses(const std::optional<CDeviceID>& preferred) {
    // The wanted address is tried alone first. If it gives no device, the buses are searched after
    // all, but then the first device found ends the search.
    if (preferred && Probe(*preferred, false, false)) return true;
    const bool oneIsEnough = preferred.has_value();
    // The |= below runs its Probe even when something was found already. Just the test in front of
    // it, for a wanted address, can skip a bus.
    bool found = Probe({0, 0}, true, oneIsEnough);
    if (CanSearchBus5() && !(found && oneIsEnough)) found |= Probe({kExtraBus, 0}, true, oneIsEnough);
    if (CanSearchFireWire() && !(found && oneIsEnough))
        found |= Probe({CDeviceID::kFireWireBus, 0}, true, oneIsEnough);
    return found;
}

bool CDeviceManager::Probe(const CDeviceID& start, bool iterate, bool stopAtFirst) {
    // This transport serves the walk alone. A device that is found gets another one in MakeDevice.
    const std::unique_ptr<CHWInterface> probe = CreateInterface(start);
    if (!probe) return false;
    bool found = false;
    // The continue below jumps to the loop's condition, so NextDevice still moves the probe on
    // from an address that is already listed.
    do {
        // The walk may come to its starting address again.
        if (FindDeviceIndex(probe->GetDeviceID()) != kNoDevice) continue;
        if (std::unique_ptr<CDevice> device = ProbeDevice(*probe)) {
            AddDevice(std::move(device));
            found = true;
        }
    } while (iterate && !(stopAtFirst && found) && probe->NextDevice());
    return found;
}

std::unique_ptr<CDevice> CDeviceManager::ProbeDevice(CHWInterface& probe) {
    InquiryData inquiry{};
    bool answers = false;
    std::optional<Identity> identity;
    // A device may stumble once. One that is busy or silent isn't asked again.
    for (int attempt = 0; attempt < 2 && !identity; ++attempt) {
        // A second attempt is made for a device that answers but wasn't identified. The result
        // read here is that of the first attempt.
        if (attempt > 0 && probe.GetProbeResult() != CHWInterface::ProbeResult::Answers) break;
        probe.BeginProbe();
        answers = AskForInquiry(probe, inquiry);
        if (answers) identity = IdentifyDevice(probe, inquiry);
    }
    // The complaint about old commands concerns camera backs, so it is also held back when cameras
    // aren't allowed.
    const std::int32_t complaint = FindComplaint(probe, inquiry, identity || !m_cameraAllowed);
    // The inquiry data names the product only after an answer. Without one, the connection has to
    // stand in for the name.
    const std::string name = answers ? GetProductName(inquiry) : GetConnectionName(probe.GetDeviceID());
    if (complaint != 0) m_complaints.insert(GetCatalogueText(kMessDeviceStuff, complaint, {name}));
    // Something that answers, can't be used and isn't a camera back is taken for a scanner that is
    // missing. IsForScannersOnly reads this later.
    m_missesScanner |= complaint != 0 && answers && !IsCameraBackInquiry(inquiry);
    // A complaint keeps even an identified device off the list.
    if (complaint != 0 || !identity) return nullptr;

    // The probe lets go of the address before the device's own transport is created for it.
    probe.Disconnect();
    return MakeDevice(probe.GetDeviceID(), *identity);
}

std::unique_ptr<CDevice> CDeviceManager::MakeDevice(const CDeviceID& id, const Identity& identity) {
    auto device =
        std::make_unique<CDevice>(m_scannerEngine, identity.kind, m_cameraEngine, CreateInterface(id));
    device->SetNames(identity.name, identity.modelName);
    // The folder is named after the device, so the names must be set by now.
    GiveFolder(*device);
    return device;
}

std::int32_t CDeviceManager::AddDevice(std::unique_ptr<CDevice> device) {
    m_devices.push_back(std::move(device));
    return GetCount() - 1;
}

std::optional<CDeviceManager::Identity> CDeviceManager::IdentifyDevice(CHWInterface& probe,
                                                                       const InquiryData& inquiry) {
    // The scanner object is asked first, and the camera object just when that one declines. For a
    // back, the serial becomes the name and the family the model name.
    Identity scanner{DeviceKind::Scanner, {}, {}};
    if (m_scannerAllowed && m_scannerEngine->IdentifyDevice(probe, inquiry, scanner.name, scanner.modelName))
        return scanner;
    const std::optional<BackName> back =
        m_cameraAllowed ? m_cameraEngine->IdentifyDevice(inquiry, probe) : std::nullopt;
    if (!back) return std::nullopt;
    return Identity{DeviceKind::Camera, back->serial, back->family};
}

void CDeviceManager::AddRememberedDevices() {
    for (const std::string& folderName : ListDeviceFolders()) {
        const DeviceKind kind = folderName.starts_with('C') ? DeviceKind::Camera : DeviceKind::Scanner;
        // The name begins after two characters, as in "C 1234" for the camera 1234. A shorter
        // folder name would make substr throw.
        if (folderName.size() < 2 || !IsKindAllowed(kind)) continue;
        auto device = std::make_unique<CDevice>(m_scannerEngine, kind, m_cameraEngine, nullptr);
        device->SetNames(folderName.substr(2), GuessModelName(kind, folderName));
        // Compared after SetNames, because listed names have been cut and made safe too. A device
        // found on the buses thus takes precedence over its own folder.
        if (FindDeviceByName(*device) == kNoDevice) m_devices.push_back(std::move(device));
    }
}

void CDeviceManager::AddVirtualDevice(DeviceKind kind) {
    if (!IsKindAllowed(kind)) return;
    const bool isCamera = kind == DeviceKind::Camera;
    const CDeviceID id(0, isCamera ? kVirtualCameraUnit : kVirtualScannerUnit);
    auto device = std::make_unique<CDevice>(m_scannerEngine, kind, m_cameraEngine,
                                            std::make_unique<CHWInterfaceVirtual>(id));
    if (isCamera)
        device->SetNames(GetTextOr(kMessDeviceStuff, kVirtualCameraText, "Virtual camera"),
                         BackModelName(kModelSkarnvold6190));
    else
        device->SetNames(GetTextOr(kMessDeviceStuff, kVirtualScannerText, "Virtual scanner"),
                         CScanner::GetModelName(kVirtualScannerModel));
    m_devices.push_back(std::move(device));
}

CDevice* CDeviceManager::GetDevice(std::int32_t index) const {
    return index >= 0 && index < GetCount() ? m_devices[index].get() : nullptr;
}

std::int32_t CDeviceManager::FindDevice(const std::function<bool(const CDevice&)>& matches) const {
    // The first match in list order wins. After a search that puts devices found on the buses
    // before virtual ones.
    const auto found = std::ranges::find_if(m_devices, [&](const auto& device) { return matches(*device); });
    return found == m_devices.end() ? kNoDevice : static_cast<std::int32_t>(found - m_devices.begin());
}

std::int32_t CDeviceManager::FindDeviceIndex(const CDeviceID& id) const {
    return FindDevice([&id](const CDevice& device) { return HasID(device, id); });
}

std::int32_t CDeviceManager::FindDeviceByName(const CDevice& other) const {
    return FindDevice([&other](const CDevice& device) {
        return device.GetKind() == other.GetKind() && device.GetName() == other.GetName();
    });
}

bool CDeviceManager::IsKindAllowed(DeviceKind kind) const {
    return kind == DeviceKind::Camera ? m_cameraAllowed : m_scannerAllowed;
}

void CDeviceManager::Select(std::int32_t index) {
    const auto planes = TakePlanes();
    // The previous device must be detached before the next is attached, or its Detach would take
    // the new transport away from the shared object. Selecting the same index again attaches
    // without detaching.
    if (CDevice* previous = GetSelectedDevice(); previous && index != m_selected) previous->Detach();
    m_selected = GetDevice(index) ? index : kNoDevice;
    if (CDevice* device = GetSelectedDevice()) device->Attach();
}

bool CDeviceManager::Reselect(const CDeviceID& id) {
    const std::int32_t index = FindDeviceIndex(id);
    // A device that is selected already is left alone, and its profile isn't applied again, but
    // the result is still true.
    if (index != kNoDevice && index != m_selected) {
        Select(index);
        OnSelectionChanged(index, false);
    }
    return index != kNoDevice;
}

std::int32_t CDeviceManager::GetIndexToPropose() const {
    const CDevice* selected = GetSelectedDevice();
    // With a virtual device selected at index 3 and the preferred address listed at index 0, the
    // proposal is 0. If the preferred address isn't listed, it stays 3.
    const bool isStandIn = m_preferred && (!selected || selected->IsVirtual());
    const std::int32_t preferred = isStandIn ? FindDeviceIndex(*m_preferred) : kNoDevice;
    return preferred != kNoDevice ? preferred : m_selected;
}

// A scanner that is away must not leave its user with a camera that is not ready.
bool CDeviceManager::IsForScannersOnly() const {
    // Remembered means listed without a transport. One remembered scanner and no remembered camera
    // give true, while a remembered camera gives false in any case.
    const auto isRemembered = [this](DeviceKind kind) {
        return FindDevice([kind](const CDevice& device) {
                   return !device.GetTransport() && device.GetKind() == kind;
               }) != kNoDevice;
    };
    return (m_missesScanner || isRemembered(DeviceKind::Scanner)) && !isRemembered(DeviceKind::Camera);
}

bool CDeviceManager::SelectFirstWithTransport() {
    // The virtual camera is added before the virtual scanner, so it would be chosen first if it
    // weren't passed over here.
    const bool skipsVirtualCamera = IsForScannersOnly();
    const std::int32_t index = FindDevice([&](const CDevice& device) {
        return device.GetTransport() && !(skipsVirtualCamera && device.IsVirtual() && device.IsCamera());
    });
    if (index == kNoDevice) return false;
    Select(index);
    OnSelectionChanged(index, true);
    return true;
}

void CDeviceManager::OnSelectionChanged(std::int32_t index, bool force) {
    if (const CDevice* device = GetDevice(index))
        ApplyDeviceProfile(*device, device->GetModelName(), device->GetName().c_str(), force);
}

void CDeviceManager::ApplyDeviceProfile(const CDevice& device, const std::string& name, const char* variant,
                                        bool force) {
    // During the search that DeviceArrived starts, Reselect passes false, yet the profile is still
    // applied by force.
    force |= m_rescanning;
    if (device.IsCamera())
        m_cameraEngine->SetDeviceProfile(m_cameraEngine->ComposeBackName(true, name, variant), force);
    else
        m_scannerEngine->SetDeviceProfile(m_scannerEngine->GetDeviceProfileName(name, variant), force);
}

bool CDeviceManager::DeviceArrived(const CDeviceID& id) {
    if (!m_autoRescan) {
        m_listChanged = true;
        return false;
    }
    const CDevice* selected = GetSelectedDevice();
    // A selected device that is real and connected isn't disturbed. IsVirtual is also true without
    // a transport, so the pointer on the right is not null when it is used.
    if (!selected || (!selected->IsVirtual() && selected->GetTransport()->IsConnected())) return false;
    // The caller's reference may belong to a transport that Rescan deletes.
    const CDeviceID arrived = id;
    SetRescanning(true);
    Rescan(false);
    // Rescan may have selected the earlier device again. The one that has just arrived takes over
    // if it was found.
    Reselect(arrived);
    SetRescanning(false);
    return true;
}

void CDeviceManager::DeviceRemoved(const CDeviceID& id) {
    for (const auto& device : m_devices) {
        if (!HasID(*device, id)) continue;
        if (device.get() == GetSelectedDevice()) device->Detach();
        // The device stays in the list, marked as not connected, which lets DeviceArrived search
        // again while it is selected.
        device->GetTransport()->SetConnected(false);
    }
    m_listChanged = true;
}

void CDeviceManager::DeviceReconnected(const CDeviceID& id) {
    if (CDevice* selected = GetSelectedDevice(); selected && HasID(*selected, id)) selected->Attach();
}

void CDeviceManager::DeviceRemovedOnAllTransports(const CDeviceID& id) {
    const auto planes = TakePlanes();
    for (const auto& device : m_devices) {
        // Each transport in the list is told, not just the selected one, so this call must come
        // before the test for the selection.
        const bool removed = device->GetTransport() && device->GetTransport()->DeviceRemoved(id);
        if (removed && device.get() == GetSelectedDevice() && device->IsCamera())
            m_cameraEngine->ReleaseCaptureResources();
    }
    m_listChanged = true;
}

bool CDeviceManager::TestAndClearListChanged() {
    // Reading clears the mark, so one change is reported once.
    return std::exchange(m_listChanged, false);
}

void CDeviceManager::SetRescanning(bool rescanning) {
    m_rescanning = rescanning;
    if (m_cameraEngine) m_cameraEngine->SetRescanning(rescanning);
}

CFileSpec CDeviceManager::GetDevicesFolder() {
    CFileSpec folder;
    folder.SetName(GetTextOr(kMessDevices, kDevicesFolderText, "Devices"));
    return folder;
}

CFileSpec CDeviceManager::GetDeviceFolder(const CDevice* device) {
    CFileSpec folder = GetDevicesFolder();
    // The two-character prefix is what AddRememberedDevices reads the kind from and cuts off
    // again.
    if (device) folder.AppendToName((device->IsCamera() ? "C " : "S ") + device->GetName());
    return folder;
}

void CDeviceManager::RefreshDeviceFolder(CDevice& device) {
    // The names come first, because GiveFolder derives the folder from them.
    device.TakeCameraNames();
    GiveFolder(device);
}

void CDeviceManager::RefreshSelectedScanner() {
    CDevice* device = GetSelectedDevice();
    if (!device || device->IsCamera() || device->IsVirtual() || !device->GetTransport()) return;
    InquiryData inquiry{};
    std::string name;
    std::string modelName;
    // No answer, no scanner recognised, or both names unchanged: the device keeps its names and
    // folder.
    if (!AskForInquiry(*device->GetTransport(), inquiry) ||
        !m_scannerEngine->IdentifyDevice(*device->GetTransport(), inquiry, name, modelName) ||
        (name == device->GetName() && modelName == device->GetModelName()))
        return;
    // Called while the device still has its old names, so that an override can tell which model
    // was replaced.
    if (modelName != device->GetModelName()) OnModelExchanged(*device, GetProductName(inquiry));
    device->SetNames(name, modelName);
    GiveFolder(*device);
    OnSelectionChanged(m_selected, true);
}

void CDeviceManager::GiveFolder(CDevice& device) {
    const CFileSpec folder = GetDeviceFolder(&device);
    // The folder is prepared before SetFolder passes it on to the scanner or camera.
    PrepareDeviceFolder(folder);
    device.SetFolder(folder);
}
