// Lets a simulated device answer the commands that the kernel's TCMU hands to user space:
//
//     hardware_target NAME /dev/uio0
//
// It runs in the guest of tests/hardware/run until that is switched off, and says when it is ready.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <stdexcept>
#include <thread>

// The header declares that structure too.
#define iovec kernel_iovec
#include <linux/target_core_user.h>
#undef iovec

#include "common/scsi_device.h"
#include "engine/devices/transport/scsi.h"
#include "simulators/registry.h"
#include "simulators/scene/scene.h"
#include "simulators/simulated_device.h"

namespace {

// Answers SCSI commands that arrive in shared memory. main builds the simulated device and hands
// it to CKernelTarget, which maps the memory and then blocks on the UIO node in Run. After a
// wake-up Run takes entries from the tail up to the head and writes to the node to tell the
// kernel. For a command, the scattered data are gathered in one buffer, the device executes it,
// and data and status go back into the shared memory. The tail moves last, because that gives the
// entry back to the kernel.
std::uint64_t GetMilliseconds() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

// The memory that the kernel shares with it holds a mailbox, a ring of commands, and their data. All offsets
// count from its start.
class CKernelTarget {
public:
    CKernelTarget(const std::string& node, CScsiDevice& device)
        : m_device(device), m_node(open(node.c_str(), O_RDWR | O_CLOEXEC)) {
        std::size_t size = 0;
        // The size stands there as a hexadecimal text. If it can't be read, size stays 0, and mmap
        // refuses a length of 0, so the constructor throws.
        std::ifstream("/sys/class/uio/" + node.substr(node.rfind('/') + 1) + "/maps/map0/size") >> std::hex >>
            size;
        void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, m_node, 0);
        if (memory == MAP_FAILED) throw std::runtime_error(node + ": " + std::strerror(errno));
        m_memory = static_cast<std::uint8_t*>(memory);
        m_mailbox = static_cast<volatile tcmu_mailbox*>(memory);
    }

    // Returns when the kernel lets go of the device.
    void Run() {
        std::uint32_t events = 0;
        while (read(m_node, &events, sizeof events) == sizeof events) {
            // The head is read again in each round, so entries that come during the work are taken
            // before the kernel is told.
            while (m_mailbox->cmd_tail != m_mailbox->cmd_head)
                TakeEntry();
            if (write(m_node, &events, sizeof events) != sizeof events) return;
        }
    }

private:
    void TakeEntry() {
        // What the kernel wrote into the entry must be seen after the head that announced it.
        std::atomic_thread_fence(std::memory_order_acquire);
        const std::uint32_t tail = m_mailbox->cmd_tail;
        auto& entry = *reinterpret_cast<tcmu_cmd_entry*>(m_memory + m_mailbox->cmdr_off + tail);
        const tcmu_opcode kind = tcmu_hdr_get_op(entry.hdr.len_op);
        // Padding fills the ring's end where an entry didn't fit, and is just skipped.
        if (kind == TCMU_OP_CMD)
            Answer(entry);
        else if (kind != TCMU_OP_PAD)
            entry.hdr.uflags |= TCMU_UFLAG_UNKNOWN_OP;
        std::atomic_thread_fence(std::memory_order_release);
        // The tail wraps: in a ring of 4096 bytes, an entry of 64 bytes at 4032 leads back to 0.
        m_mailbox->cmd_tail = (tail + tcmu_hdr_get_len(entry.hdr.len_op)) % m_mailbox->cmdr_size;
    }

    void Answer(tcmu_cmd_entry& entry) {
        std::vector<std::span<std::uint8_t>> parts;
        m_data.clear();
        for (std::uint32_t i = 0; i < entry.req.iov_cnt; ++i) {
            const kernel_iovec part = entry.req.iov[i];
            // The base is an offset into the shared memory here, not an address.
            parts.emplace_back(m_memory + reinterpret_cast<std::size_t>(part.iov_base), part.iov_len);
            m_data.insert(m_data.end(), parts.back().begin(), parts.back().end());
        }
        const ScsiCommand command = MakeCommand(m_memory + entry.req.cdb_off);
        const ScsiResult result = m_device.Execute(command);
        if (result.duration != 0) std::this_thread::sleep_for(std::chrono::milliseconds(result.duration));

        auto data = m_data.begin();
        for (const std::span<std::uint8_t> part : parts) {
            // A command that writes leaves the kernel's data as they are.
            if (command.direction == ScsiDirection::In) std::copy_n(data, part.size(), part.begin());
            data += static_cast<std::ptrdiff_t>(part.size());
        }
        Report(result, command, entry);
    }

    ScsiCommand MakeCommand(const std::uint8_t* cdb) {
        ScsiCommand command{.cdbLength = GetCdbLength(*cdb), .data = m_data, .now = GetMilliseconds()};
        std::copy_n(cdb, command.cdbLength, command.cdb.begin());
        // A command without data keeps the default direction.
        if (!m_data.empty()) command.direction = IsDataOut(*cdb) ? ScsiDirection::Out : ScsiDirection::In;
        return command;
    }

    static void Report(const ScsiResult& result, const ScsiCommand& command, tcmu_cmd_entry& entry) {
        constexpr std::uint8_t checkCondition = 2, busy = 8;
        // Zeros mean a good status, so success needs no branch of its own.
        std::memset(&entry.rsp, 0, sizeof entry.rsp);
        if (result.outcome == ScsiResult::Outcome::Busy) {
            entry.rsp.scsi_status = busy;
        } else if (result.outcome != ScsiResult::Outcome::Good) {
            entry.rsp.scsi_status = checkCondition;
            std::ranges::copy(result.sense, entry.rsp.sense_buffer);
        } else if (command.direction == ScsiDirection::In && result.transferred < command.data.size()) {
            // A device that gives 36 of 255 wanted bytes reports 36, and the flag makes the kernel
            // heed that number.
            entry.rsp.read_len = static_cast<std::uint32_t>(result.transferred);
            entry.hdr.uflags |= TCMU_UFLAG_READ_LEN;
        }
    }

    CScsiDevice& m_device;
    const int m_node;
    std::uint8_t* m_memory = nullptr;
    volatile tcmu_mailbox* m_mailbox = nullptr;
    std::vector<std::uint8_t> m_data;
};

}  // namespace

int main(int count, char** arguments) try {
    if (count != 3) throw std::runtime_error("hardware_target NAME /dev/uio0");
    const char* picture = std::getenv("LUMIVISTA_SCENE");
    const auto devices = MakeSimulatedDevices(arguments[1], picture ? LoadScene(picture) : GetDrawnScene());
    // Like a real one, it will tell that it was switched on.
    devices.at(0)->SetTarget(0);
    CKernelTarget target(arguments[2], *devices[0]);
    std::puts("ready");
    // Who waits for this line through a pipe would otherwise not get it from the buffer.
    std::fflush(stdout);
    target.Run();
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
