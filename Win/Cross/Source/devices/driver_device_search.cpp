// The search for devices on the scanner driver's ports.
#include <algorithm>

#include "Win/Cross/Source/devices/device_log.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/windows/device_wait.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "common/clock.h"
#include "common/scope_exit.h"
#include "engine/devices/transport/scsi.h"
#include "engine/foundation/texts/catalogue.h"
#include "platform/base/error.h"
#include "platform/base/scsi/scsi_port.h"
#include "platform/window/desktop.h"

namespace {

constexpr std::uint32_t kPortCount = 1000;
constexpr int kOpenRetries = 5;
constexpr std::uint32_t kRetryMilliseconds = 1000;
enum Text : std::int32_t { kHelpText = 41714, kNoResponseText = 41715, kNoPermissionText = 47001 };
constexpr std::int32_t kBusyDeviceText = 14;

bool IsAcceptedVendor(const CString& vendor) {
    return CStillImageManager::IsListed(vendor, CStillImageManager::MakeVendorList());
}

CString GetInquiryText(const InquiryData& inquiry, int offset, int length) {
    return CString(reinterpret_cast<const char*>(&inquiry[offset]), length).String().c_str();
}

std::shared_ptr<CScsiPort> OpenForProbing(std::uint32_t number) {
    std::shared_ptr<CScsiPort> port = CScsiPort::Open(number, PortAccess::ReadWrite);
    for (int retry = 1; !port && GetLastError() == ERROR_REQUEST_ABORTED && retry <= kOpenRetries; ++retry) {
        LogDevice("IOCTL_FindDevices - retry %d after error %d", retry, ERROR_REQUEST_ABORTED);
        Sleep(kRetryMilliseconds);
        port = CScsiPort::Open(number, PortAccess::ReadWrite);
    }
    // The kernel refuses vendor commands on a node that is open for reading only: without the right to write,
    // the user has to be told now.
    if (port || GetLastError() == ERROR_FILE_NOT_FOUND || GetLastError() == ERROR_ACCESS_DENIED) return port;
    return CScsiPort::Open(number, PortAccess::ReadOnly);
}

struct ProbeResult {
    // Null for a port without a device of ours.
    CDriverDevices::Record record;
    std::optional<ScsiAddress> address;
    std::uint32_t error = ERROR_SUCCESS;
};

ProbeResult IOCTL_FindDevices(std::uint32_t number) {
    const std::shared_ptr<CScsiPort> port = OpenForProbing(number);
    if (!port) return {nullptr, std::nullopt, GetLastError()};

    ProbeResult result{nullptr, port->GetAddress()};
    InquiryData inquiry{};
    const ScsiCommand command{.cdb = {kHwiInquiry, 0, 0, 0, kInquiryLength},
                              .direction = ScsiDirection::In,
                              .data = inquiry,
                              .timeout = CDriverDevices::kSearchTimeout};
    const auto ask = [&] {
        inquiry.fill(0);
        CDeviceWait wait(command.timeout, CDeviceWait::GivingUp::Allowed);
        return port->Execute(command, [&wait] { return wait.Continue(); });
    };
    ScsiResult answer = ask();
    // A device may stumble once. One that is busy or silent isn't asked again.
    const bool isShort = answer.outcome == ScsiResult::Outcome::Good && answer.transferred < inquiry.size();
    if (isShort || answer.outcome == ScsiResult::Outcome::CheckCondition) answer = ask();
    const ScsiResult::Outcome outcome = answer.outcome;
    if (outcome != ScsiResult::Outcome::Good) {
        LogDevice("ERROR! IOCTL_FindDevices - the inquiry failed on %s", GetScannerPortName(number));
        result.error = outcome == ScsiResult::Outcome::Busy       ? ERROR_BUSY
                       : outcome == ScsiResult::Outcome::TimedOut ? ERROR_TIMEOUT
                                                                  : ERROR_IO_DEVICE;
        return result;
    }

    const CString vendor = GetInquiryText(inquiry, 8, 8);
    const CString name =
        vendor + " " + GetInquiryText(inquiry, 16, 16) + " " + GetInquiryText(inquiry, 32, 4);
    if (!IsAcceptedVendor(vendor) || (result.address && result.address->lun != 0)) {
        LogDevice("IOCTL_FindDevices accepts TAVRIN, MARLO, KORVEL and BRANTV at LUN 0 - skipping %s", name);
        return result;
    }
    result.record = std::make_shared<CDriverDevice>();
    result.record->no = number;
    result.record->kind = result.address ? CDriverDevice::kScsi : CDriverDevice::kFireWire;
    result.record->devName = name;
    result.record->adapterName = GetScannerPortName(number);
    return result;
}

}  // namespace

class CDriverDevices::Search {
public:
    Search(CDriverDevices& devices, std::uint32_t maxBlockSize)
        : m_devices(devices), m_maxBlockSize(maxBlockSize) {}

    // Returns what the user must be told.
    std::vector<CString> Run() {
        ListExpectedDevices();
        for (std::uint32_t number = 0; number < kPortCount; ++number) {
            const ProbeResult probe = IOCTL_FindDevices(number);
            if (probe.record)
                Add(probe);
            else
                NoteMissing(number, probe);
            if (m_expected != 0 && m_found >= m_expected) {
                LogDevice("Bingo! now found all %d valid device(s).", m_found);
                break;
            }
        }
        if (const std::string error = CScsiBus::Get().TakeError(); !error.empty())
            m_messages.emplace_back(error);
        return m_messages;
    }

private:
    void ListExpectedDevices() {
        m_ports = CScsiBus::Get().ListPorts();
        std::erase_if(m_ports,
                      [](const ScsiPortInfo& port) { return !IsAcceptedVendor(port.identity.vendor); });
        m_stillImage = CStillImageManager::GetInstance();
        if (!m_stillImage) return LogDevice("STI manager not supported!\n");
        m_stillImage->SetRefreshNeeded();
        m_expected = m_stillImage->GetPortNames(true, CStillImageManager::MakeVendorList()).size();
    }

    const CStillImageManager::Device* FindListed(std::uint32_t number) const {
        return m_expected == 0 ? nullptr
                               : m_stillImage->FindDevice(CStillImageManager::Field::PortName,
                                                          GetScannerPortName(number));
    }

    void Add(const ProbeResult& probe) {
        CDriverDevice& device = *probe.record;
        const CStillImageManager::Device* listed = FindListed(device.no);
        if (!device.Open()) {
            const std::uint32_t error = GetLastError();
            if (m_expected == 0)
                LogDevice(
                    "3.Current device doesn't response correctly (IOCTL_InitDevice):\nScanner_name\n%s "
                    "\nLastError:%d",
                    device.devName, error);
            else if (listed)
                LogDevice(
                    "2.Current Tavrin device doesn't response correctly (IOCTL_InitDevice):\nDeviceInfo\n%s "
                    "\nLastError:%d",
                    CStillImageManager::DumpDevice(*listed), error);
            return;
        }
        device.scsiInfo = probe.address
                              ? *probe.address
                              : ScsiAddress{.port = CDeviceID::kFireWireBus, .target = m_fireWireCount++};
        device.maxBlock = m_maxBlockSize;
        if (listed) device.GUID = listed->szDeviceInternalName;
        LogDevice("%s", device.Describe(false));
        ++m_found;

        if (device.kind == CDriverDevice::kScsi && CanRunIOCTL())
            m_devices.m_scsi.push_back(probe.record);
        else if (CanRunFirewire())
            m_devices.m_fireWire.push_back(probe.record);
        else
            LogDevice(
                "1.Current Tavrin device is not accepted since the protocol is either wrong or the hardware "
                "interface can't run it "
                "(dev.mode:%d) CanRunFirewire:%d CanRunIOCTL:%d",
                device.kind, CanRunFirewire(), CanRunIOCTL());
    }

    void NoteMissing(std::uint32_t number, const ProbeResult& probe) {
        if (probe.error == ERROR_ACCESS_DENIED) return ExplainMissingPermission(number);
        if (probe.error == ERROR_BUSY) return TellOfBusyDevice(number);
        if (m_expected == 0 && probe.error != ERROR_FILE_NOT_FOUND)
            LogDevice(
                "5.Current device doesn't response correctly (IOCTL_FindDevices):\nScanner_name\n%s "
                "\nLastError:%d",
                GetScannerPortName(number), probe.error);
        const CStillImageManager::Device* listed = FindListed(number);
        if (!listed) return;

        if (probe.error != ERROR_SUCCESS)
            LogDevice(
                "4.Current Tavrin device doesn't response correctly (IOCTL_FindDevices):\nDeviceInfo\n%s "
                "\nLastError:%d",
                CStillImageManager::DumpDevice(*listed), probe.error);
        if (IsGhost(probe.address)) {
            LogDevice("4a.It's a scsi ghost device - just skip it");
            if (m_found < m_expected) --m_expected;
        } else if (probe.error == ERROR_TIMEOUT || (probe.error != ERROR_SUCCESS && m_found > 0)) {
            m_messages.push_back(
                GetLocalizedString("Current device doesn't respond correctly.", kNoResponseText) +
                FormatText("\n\nPort:%s\nName:%s\nError:%d\n\n",
                           {listed->pszPortName, listed->pszLocalName, probe.error}) +
                GetLocalizedString("Check that the device is switched on, that its cables are in place, and "
                                   "that the system lists it (lsscsi -g). Then let the system re-scan its "
                                   "buses, or restart the computer, and search for devices again.",
                                   kHelpText));
        }
    }

    // Some devices answer at every LUN.
    bool IsGhost(const std::optional<ScsiAddress>& address) const {
        return address && std::ranges::any_of(m_devices.m_scsi, [&](const Record& record) {
                   return record->scsiInfo.path == address->path &&
                          record->scsiInfo.target == address->target && record->scsiInfo.lun != address->lun;
               });
    }

    void ExplainMissingPermission(std::uint32_t number) {
        const ScsiPortInfo* port = FindPort(number);
        if (!port) return;
        const char* format = GetLocalizedString(
            "You have no permission to use the device %s (%s).\n\nAsk your administrator to install "
            "the udev rule from LumiVista's README, then switch the device off and on.",
            kNoPermissionText);
        m_messages.push_back(FormatText(format, {GetName(*port), port->hostName}));
    }

    void TellOfBusyDevice(std::uint32_t number) {
        if (const ScsiPortInfo* port = FindPort(number))
            m_messages.emplace_back(GetCatalogueText(kMessDeviceStuff, kBusyDeviceText, {GetName(*port)}));
    }

    const ScsiPortInfo* FindPort(std::uint32_t number) const {
        const auto port = std::ranges::find(m_ports, number, &ScsiPortInfo::number);
        return port == m_ports.end() ? nullptr : &*port;
    }

    static std::string GetName(const ScsiPortInfo& port) {
        return port.identity.vendor + " " + port.identity.product;
    }

    CDriverDevices& m_devices;
    const std::uint32_t m_maxBlockSize;
    // The ports at which the system knows a device of our makers.
    std::vector<ScsiPortInfo> m_ports;
    CStillImageManager* m_stillImage = nullptr;
    // 0: not known.
    std::size_t m_expected = 0;
    std::size_t m_found = 0;
    std::uint8_t m_fireWireCount = 0;
    std::vector<CString> m_messages;
};

void CDriverDevices::FindDevices(std::uint32_t maxBlockSize) {
    LogDevice("ENTER CHWInterfaceIOCTLPC::FindDevices");
    std::vector<CString> messages;
    {
        const auto lock = Lock();
        // Holding Ctrl logs a search.
        const ScopeExit logsAsBefore(
            [wasLogging = IsDebugLogEnabled()] { DebugOptions::LogEvent = wasLogging; });
        if (IsKeyDown(VK_CONTROL)) DebugOptions::LogEvent = true;
        ReleaseAllDevices();
        messages = Search(*this, maxBlockSize).Run();
    }
    // Outside the lock: a message box runs a message loop.
    for (const CString& message : messages)
        ShowMessageBox(message, MB_ICONERROR);
    LogDevice("EXIT CHWInterfaceIOCTLPC::FindDevices");
}
