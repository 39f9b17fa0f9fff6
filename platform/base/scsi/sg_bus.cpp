/*
 * Finds SCSI generic devices through sysfs and sends them commands through their nodes. ListPorts
 * and Open both ask MayBeImagingDevice first, so a storage device is neither listed nor opened.
 * Open hands the file descriptor to a CSgDevice, which closes it at its end and has its own copy
 * of the ioctl function, so it doesn't need the bus any more. Execute turns a command into an
 * sg_io_hdr, blocks until the kernel returns, and has GetOutcome reduce the three status fields to
 * one outcome. Host adapters are numbered in the order in which opened devices reveal them.
 */
#include "platform/base/scsi/sg_bus.h"

#include <fcntl.h>
#include <scsi/scsi.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "platform/base/error.h"

namespace {

// The kernel's codes, which no user-space header names.
enum HostStatus { kHostOk = 0, kHostNoConnect = 1, kHostBusBusy = 2, kHostTimeOut = 3, kHostBadTarget = 4 };
enum DriverStatus { kDriverOk = 0, kDriverBusy = 1, kDriverTimeOut = 6, kDriverSense = 8 };
enum TargetStatus { kTargetGood = 0, kTargetCheckCondition = 2, kTargetBusy = 8, kTargetQueueFull = 0x28 };

// Disk, tape, write-once, CD, optical, changer, RAID, enclosure, simplified disk, zoned disk.
constexpr int kStorageTypes[] = {0x00, 0x01, 0x04, 0x05, 0x07, 0x08, 0x0C, 0x0D, 0x0E, 0x14};
// Higher port numbers mean FireWire to the program.
constexpr std::size_t kHighestPort = 8;

// The order of the tests decides when several fields report something. A missing device and a
// timeout come before the target's status, and a check condition before busy. With status 2 and
// driver status 8, for example, the result is CheckCondition. A code that no test knows ends as
// Failed, because Good needs all three fields to be zero.
ScsiResult::Outcome GetOutcome(const sg_io_hdr& header) {
    using enum ScsiResult::Outcome;
    // Only the low four bits are compared, so 0x18 counts as 8, kDriverSense.
    const int driver = header.driver_status & 0x0F;
    if (header.host_status == kHostNoConnect || header.host_status == kHostBadTarget) return Gone;
    if (header.host_status == kHostTimeOut || driver == kDriverTimeOut) return TimedOut;
    if (header.status == kTargetCheckCondition || driver == kDriverSense) return CheckCondition;
    if (header.status == kTargetBusy || header.status == kTargetQueueFull) return Busy;
    if (header.host_status == kHostBusBusy || driver == kDriverBusy) return Busy;
    return header.host_status == kHostOk && driver == kDriverOk && header.status == kTargetGood ? Good
                                                                                                : Failed;
}

// In and Out are seen from the program: In moves data from the device to memory.
int GetSgDirection(ScsiDirection direction) {
    if (direction == ScsiDirection::None) return SG_DXFER_NONE;
    return direction == ScsiDirection::In ? SG_DXFER_FROM_DEV : SG_DXFER_TO_DEV;
}

class CSgDevice final : public CScsiDevice {
public:
    CSgDevice(int file, std::optional<ScsiAddress> address, CSgBus::Ioctl ioctl)
        : m_file(file), m_address(address), m_ioctl(std::move(ioctl)) {}
    ~CSgDevice() override { close(m_file); }

    // A call that a signal interrupts is not repeated: the device may have the command already.
    ScsiResult Execute(const ScsiCommand& command) override {
        // Must come before SG_IO, since the transfer below is what uses the reserve.
        ReserveBuffer(command.data.size());
        ScsiResult result;
        // The header wants a pointer to bytes that may be changed, and the command is const, so a
        // copy is passed. It lives until the call returns.
        auto cdb = command.cdb;
        // Fields that aren't set below stay zero. A zero iovec_count makes dxferp a plain buffer
        // and not a list of buffers.
        sg_io_hdr header{};
        header.interface_id = 'S';
        header.dxfer_direction = GetSgDirection(command.direction);
        header.cmdp = cdb.data();
        header.cmd_len = static_cast<unsigned char>(command.cdbLength);
        header.dxferp = command.data.data();
        header.dxfer_len = static_cast<unsigned>(command.data.size());
        header.sbp = result.sense.data();
        header.mx_sb_len = static_cast<unsigned char>(result.sense.size());
        header.timeout = command.timeout;

        // A negative return means that the call itself failed, so the header holds no status to
        // evaluate. Only errno tells a vanished device from other failures.
        if (m_ioctl(m_file, SG_IO, &header) < 0) {
            result.outcome =
                errno == ENODEV || errno == ENXIO ? ScsiResult::Outcome::Gone : ScsiResult::Outcome::Failed;
            return result;
        }
        result.outcome = GetOutcome(header);
        // resid is the number of bytes that were not transferred. It is limited to between 0 and
        // the requested length, so that the unsigned subtraction can't wrap: of 512 bytes, a resid
        // of 112 gives 400, 600 gives 0 and -4 gives 512.
        result.transferred =
            header.dxfer_len - std::min<unsigned>(std::max(header.resid, 0), header.dxfer_len);
        return result;
    }

    std::optional<ScsiAddress> GetAddress() const override { return m_address; }
    bool ResetBus() override {
        int kind = SG_SCSI_RESET_BUS;
        if (m_ioctl(m_file, SG_SCSI_RESET, &kind) == 0) return true;
        SetLastErrorFromHost();
        return false;
    }
    // SG_IO returns only when the command has ended, so CScsiPort runs this device on a thread of
    // its own.
    bool Blocks() const override { return true; }

private:
    // Without a reserve the kernel allocates for every transfer, which may fail for large ones.
    void ReserveBuffer(std::size_t size) {
        // The reserve only grows. The size is noted whatever the kernel grants, so the same
        // request isn't made before every transfer; the command is sent in either case.
        if (size <= m_reserved) return;
        int wanted = static_cast<int>(size);
        m_ioctl(m_file, SG_SET_RESERVED_SIZE, &wanted);
        m_reserved = size;
    }

    const int m_file;
    const std::optional<ScsiAddress> m_address;
    const CSgBus::Ioctl m_ioctl;
    std::size_t m_reserved = SG_DEF_RESERVED_SIZE;
};

// Gives the first line without the spaces that pad it: "ACME    " becomes "ACME". A file that is
// missing or holds only spaces gives an empty text, because npos + 1 is 0 and everything is
// erased.
std::string ReadAttribute(const std::string& path) {
    std::string text;
    std::getline(std::ifstream(path), text);
    return text.erase(text.find_last_not_of(' ') + 1);
}

}  // namespace

CSgBus::CSgBus()
    : CSgBus("/sys/class/scsi_generic/", "/dev/",
             [](int file, unsigned long request, void* argument) { return ioctl(file, request, argument); }) {
}

CSgBus::CSgBus(std::string sysfsFolder, std::string nodeFolder, Ioctl ioctl)
    : m_sysfsFolder(std::move(sysfsFolder)), m_nodeFolder(std::move(nodeFolder)), m_ioctl(std::move(ioctl)) {}

std::string CSgBus::GetDeviceFolder(std::uint32_t number) const {
    return m_sysfsFolder + "sg" + std::to_string(number) + "/device";
}

std::string CSgBus::GetNode(std::uint32_t number) const {
    return m_nodeFolder + "sg" + std::to_string(number);
}

// Without a type file there is no device at this number. A type that can't be read becomes 0
// through atoi, which is in the list, so in doubt the device counts as storage. The file holds a
// decimal number: "14" is 0x0E and is refused, "6" isn't listed and passes.
bool CSgBus::MayBeImagingDevice(std::uint32_t number) const {
    const std::string path = GetDeviceFolder(number) + "/type";
    if (access(path.c_str(), F_OK) != 0) return false;
    return std::ranges::find(kStorageTypes, std::atoi(ReadAttribute(path).c_str())) ==
           std::end(kStorageTypes);
}

std::vector<ScsiPortInfo> CSgBus::ListPorts() {
    std::vector<ScsiPortInfo> ports;
    std::error_code error;
    // With the error argument a missing folder gives an empty list and no exception.
    for (const auto& entry : std::filesystem::directory_iterator(m_sysfsFolder, error)) {
        unsigned number = 0;
        if (std::sscanf(entry.path().filename().c_str(), "sg%u", &number) != 1 || !MayBeImagingDevice(number))
            continue;
        const std::string folder = GetDeviceFolder(number);
        ports.push_back(
            {number, {ReadAttribute(folder + "/vendor"), ReadAttribute(folder + "/model")}, GetNode(number)});
    }
    // A directory is read in no particular order, but callers are promised ascending numbers.
    std::ranges::sort(ports, {}, &ScsiPortInfo::number);
    return ports;
}

// The device's folder is named host:channel:target:lun. That of a FireWire device has its EUI-64 in it.
std::optional<ScsiAddress> CSgBus::ReadAddress(std::uint32_t number) {
    std::error_code error;
    // Resolves the symbolic links, because only the real folder has the address as its name, such
    // as "3:0:5:0".
    const std::filesystem::path folder = std::filesystem::canonical(GetDeviceFolder(number), error);
    unsigned host = 0, channel = 0, target = 0, lun = 0;
    if (std::filesystem::exists(folder / "ieee1394_id", error) ||
        std::sscanf(folder.filename().c_str(), "%u:%u:%u:%u", &host, &channel, &target, &lun) != 4)
        return std::nullopt;

    const std::lock_guard lock(m_guard);
    // An adapter's index is its place in the order of first sight, and entries are never removed.
    // Hosts 6, 2 and 6 again give 0, 1 and 0. Search and insertion share one lock, so that two
    // threads can't add the same host twice.
    const auto index = static_cast<std::size_t>(std::ranges::find(m_hosts, host) - m_hosts.begin());
    if (index == m_hosts.size()) m_hosts.push_back(host);
    // From the ninth adapter on, all share number 8, which stays below the FireWire range.
    return ScsiAddress{static_cast<std::uint8_t>(std::min(index, kHighestPort)),
                       static_cast<std::uint8_t>(channel), static_cast<std::uint8_t>(target),
                       static_cast<std::uint8_t>(lun)};
}

std::shared_ptr<CScsiDevice> CSgBus::Open(std::uint32_t number, PortAccess access) {
    if (!MayBeImagingDevice(number)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return nullptr;
    }
    // O_NONBLOCK keeps the open from waiting for another program's exclusive use; SG_IO blocks regardless.
    const int file = open(GetNode(number).c_str(),
                          (access == PortAccess::ReadOnly ? O_RDONLY : O_RDWR) | O_NONBLOCK | O_CLOEXEC);
    // The error is taken from errno at once, before another call can change it.
    if (file < 0) {
        SetLastErrorFromHost();
        return nullptr;
    }
    return std::make_shared<CSgDevice>(file, ReadAddress(number), m_ioctl);
}
