/*
 * Reports the processor, memory, user, processes and loaded modules of a Linux system, largely
 * from text files under /proc. GetMemoryStatus and GetHardwareInfo share a small reader that keeps
 * its text on the stack, and the former takes the page size from the latter. The system version is
 * not asked of the system: it is a stored value behind one mutex, which starts with the defaults
 * of SystemVersion. The lists of processes and modules are built line by line or entry by entry
 * while the system runs on, so an entry may vanish halfway and is then left out.
 */
#include "platform/base/system_info.h"

#if defined(__x86_64__)
#include <cpuid.h>
#include <elf.h>
#include <sys/uio.h>
#endif
#include <fcntl.h>
#include <pwd.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <sstream>
#include <string>
#include <string_view>

#include "platform/base/path.h"

namespace {

std::mutex versionGuard;

std::optional<SystemVersion>& Version() {
    // Never deleted, so code that runs while global objects are destroyed can still read it. The
    // optional starts filled, not empty.
    static auto& version = *new std::optional<SystemVersion>(SystemVersion{});
    return version;
}

// A file of the system's own figures, as far as it fits.
class SystemFile {
public:
    explicit SystemFile(const char* path) {
        const int file = open(path, O_RDONLY | O_CLOEXEC);
        if (file == -1) {
            return;
        }
        // One read of at most 8192 bytes: what stands further back is not found. A failed read
        // gives -1, which becomes length 0, so that each lookup then yields 0.
        const ssize_t length = read(file, m_text, sizeof m_text);
        m_length = static_cast<std::size_t>(std::max<ssize_t>(length, 0));
        close(file);
    }
    // The first number after the label; 0 when there is none.
    std::uint64_t NumberAfter(std::string_view label) const {
        const std::string_view text(m_text, m_length);
        std::size_t position = text.find(label);
        if (position == std::string_view::npos) {
            return 0;
        }
        // Skips blanks and whatever else stands before the digits, even a line end. In "MemTotal:
        // 16384 kB" the search starts after the colon and the loop builds 16384. Without a digit
        // the position is npos, the loop does not run and the result is 0.
        position = text.find_first_of("0123456789", position + label.size());
        std::uint64_t number = 0;
        for (; position < text.size() && text[position] >= '0' && text[position] <= '9'; ++position) {
            number = number * 10 + static_cast<std::uint64_t>(text[position] - '0');
        }
        return number;
    }

private:
    char m_text[8192];
    std::size_t m_length = 0;
};

// Where programs of 64 bits may live.
constexpr std::uint64_t kAddressSpace = 0x7FFFFFFFF000;

}  // namespace

std::optional<SystemVersion> GetSystemVersion() {
    const std::lock_guard lock(versionGuard);
    // Copied while the lock is held, so the caller's version stays whole when another thread sets
    // a new one.
    return Version();
}

void SetSystemVersion(std::optional<SystemVersion> version) {
    const std::lock_guard lock(versionGuard);
    Version() = std::move(version);
}

bool GetMemoryStatus(MemoryStatus& status) {
    const SystemFile memory("/proc/meminfo");
    // The kernel gives these figures in units of 1024 bytes.
    const auto bytes = [&](std::string_view label) { return memory.NumberAfter(label) * 1024; };
    status.totalPhysical = bytes("MemTotal:");
    // A running system has memory, so 0 means that the file could not be read or understood. This
    // also keeps the division below from dividing by zero.
    if (status.totalPhysical == 0) {
        return false;
    }
    // The limit keeps the subtraction for percentInUse from wrapping around, as the values are
    // unsigned.
    status.availablePhysical = std::min(bytes("MemAvailable:"), status.totalPhysical);
    status.totalPageFile = status.totalPhysical + bytes("SwapTotal:");
    status.availablePageFile = status.availablePhysical + bytes("SwapFree:");
    status.totalVirtual = kAddressSpace;
    // The first figure in statm is the size of the program's address space in pages, hence the
    // factor.
    const std::uint64_t used = SystemFile("/proc/self/statm").NumberAfter("") * GetHardwareInfo().pageSize;
    status.availableVirtual = kAddressSpace - std::min(used, kAddressSpace);
    // Multiplied before dividing, since whole numbers would otherwise give 0 for anything below
    // full use: with 8000 in total and 2000 available, 6000 * 100 / 8000 is 75.
    status.percentInUse = static_cast<std::uint32_t>((status.totalPhysical - status.availablePhysical) * 100 /
                                                     status.totalPhysical);
    return true;
}

HardwareInfo GetHardwareInfo() {
    HardwareInfo info;
    info.pageSize = static_cast<std::uint32_t>(sysconf(_SC_PAGESIZE));
    info.minimumApplicationAddress = SystemFile("/proc/sys/vm/mmap_min_addr").NumberAfter("");
    info.maximumApplicationAddress = kAddressSpace - 1;
    cpu_set_t processors;
    CPU_ZERO(&processors);
    // These are the processors that the calling thread may run on, which can be fewer than the
    // machine has. If the call fails, the set stays empty and the count is 0.
    sched_getaffinity(0, sizeof processors, &processors);
    info.processorCount = static_cast<std::uint32_t>(CPU_COUNT(&processors));
    // The mask has room for processors 0 to 63; higher ones are in the count only. Processors 0, 1
    // and 3 give a count of 3 and a mask of 11.
    for (int i = 0; i < 64; ++i) {
        if (CPU_ISSET(i, &processors)) {
            info.activeProcessorMask |= std::uint64_t{1} << i;
        }
    }
    return info;
}

std::uint32_t DetectProcessor(ProcessorInfo* processor) {
    ProcessorInfo info;
#if defined(__x86_64__)
    unsigned a = 0;
    unsigned b = 0;
    unsigned c = 0;
    unsigned d = 0;
    if (__get_cpuid(0, &a, &b, &c, &d)) {
        // The processor spreads its name over the registers in the order b, d, c: "Genu", "ineI",
        // "ntel". The 13th byte of vendor is not written and remains the closing zero.
        std::memcpy(info.vendor, &b, 4);
        std::memcpy(info.vendor + 4, &d, 4);
        std::memcpy(info.vendor + 8, &c, 4);
    }
    const auto note = [&](unsigned reported, unsigned bit, ProcessorFeature feature) {
        if (reported & bit) {
            info.processorFeatures |= feature;
        }
    };
    if (__get_cpuid(1, &a, &b, &c, &d)) {
        note(d, bit_MMX, kProcessorMMX);
        note(d, bit_SSE, kProcessorSSE);
        note(d, bit_SSE2, kProcessorSSE2);
    }
    // 3DNow is reported in the extended range. __get_cpuid returns 0 when the processor does not
    // know a number, and the features asked for there stay unset.
    if (__get_cpuid(0x80000001, &a, &b, &c, &d)) {
        note(d, bit_3DNOW, kProcessor3DNow);
    }
    // They all use registers that the system saves for every 64-bit program.
    info.systemFeatures = info.processorFeatures;
#endif
    if (processor) *processor = info;
    return info.processorFeatures;
}

std::uint16_t GetUserLanguage() {
    struct Language {
        std::string_view locale;
        std::uint16_t id;
    };
    // A language with several ids stands after its exceptions.
    static constexpr Language kLanguages[] = {
        {"de", 1031},    {"es", 1034},    {"fr", 1036}, {"it", 1040}, {"ja", 1041},
        {"zh_TW", 1028}, {"zh_HK", 3076}, {"zh", 2052}, {"da", 1030}, {"nl", 1043},
        {"nb", 1044},    {"pt_BR", 1046}, {"pt", 2070}, {"sv", 1053},
    };
    constexpr std::uint16_t kEnglish = 1033;
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        // An empty variable counts as unset. The first one with a value decides alone: LC_ALL=C
        // gives English even when LANG is de_DE.
        if (!value || value[0] == 0) {
            continue;
        }
        const std::string_view locale(value);
        const auto found =
            std::find_if(std::begin(kLanguages), std::end(kLanguages), [&](const Language& entry) {
                // The entry must match up to the end of the locale or up to a separator, so "de"
                // fits "de_AT.UTF-8" but not "den". "zh_TW.UTF-8" meets its own entry before "zh"
                // and gives 1028, while "zh_CN" falls through to 2052.
                return locale.starts_with(entry.locale) &&
                       (locale.size() == entry.locale.size() ||
                        std::string_view("_.@").find(locale[entry.locale.size()]) != std::string_view::npos);
            });
        return found == std::end(kLanguages) ? kEnglish : found->id;
    }
    return kEnglish;
}

CString GetUserName() {
    passwd entry{};
    passwd* found = nullptr;
    std::vector<char> buffer(16384);
    // A user without an entry is no error to getpwuid_r: it returns 0 and leaves found null, so
    // both are checked. The strings of the entry lie in buffer, which must outlive their use.
    if (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found) {
        return {};
    }
    return found->pw_name;
}

CString GetComputerName() {
    char name[256] = "";
    // The array starts as zeros and its last byte is withheld from the call, so the name is
    // terminated even when it had to be cut.
    gethostname(name, sizeof name - 1);
    return name;
}

std::uint32_t GetCurrentProcessId() {
    return static_cast<std::uint32_t>(getpid());
}

std::vector<ProcessInfo> ListProcesses() {
    std::vector<ProcessInfo> processes;
    std::error_code error;
    std::filesystem::directory_iterator entry("/proc", error);
    // The error code takes the place of exceptions: a failure ends the loop, and the processes
    // found so far are returned.
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string number = entry->path().filename();
        ProcessInfo process;
        const auto [end, fault] = std::from_chars(number.data(), number.data() + number.size(), process.id);
        // Only names that are numbers throughout are processes. "1234" leaves end at the closing
        // zero; "self" sets fault, and a name such as "12ab" stops at the 'a'.
        if (fault != std::errc() || *end != 0) continue;
        // 1234 (name) S parent ...; the name may hold anything. It is gone when the process has just ended.
        std::ifstream file(entry->path() / "stat");
        const std::string text(std::istreambuf_iterator<char>(file), {});
        // When there is no bracket, npos + 1 wraps around to 0, which the check below takes for a
        // missing name. An empty text from a process that has ended goes the same way.
        const std::size_t nameBegin = text.find('(') + 1;
        // The last closing bracket is the right one, because the name may contain some itself: "7
        // (a) b) S 1" gives the name "a) b".
        const std::size_t nameEnd = text.rfind(')');
        if (nameBegin == 0 || nameEnd == std::string::npos) continue;
        process.name = text.substr(nameBegin, nameEnd - nameBegin);
        std::istringstream fields(text.substr(nameEnd + 1));
        std::string skipped;
        fields >> skipped >> process.parentId;
        // The parent is field 4 of the line and the thread count field 20, so fields 5 to 19 lie
        // between them.
        constexpr int kFieldsBeforeThreadCount = 15;
        for (int i = 0; i < kFieldsBeforeThreadCount; ++i)
            fields >> skipped;
        fields >> process.threadCount;
        processes.push_back(std::move(process));
    }
    return processes;
}

std::vector<ModuleInfo> ListModules(std::uint32_t processId) {
    std::ifstream maps("/proc/" + std::to_string(processId) + "/maps");
    std::vector<ModuleInfo> modules;
    std::string modulePath;
    // Belongs to the last entry of modules: whether one of its mappings seen so far is executable.
    bool isProgramCode = false;
    for (std::string line; std::getline(maps, line);) {
        // 7f12a000-7f12c000 r-xp 00002000 08:01 1234    /usr/lib/libname.so
        std::istringstream fields(line);
        std::uint64_t begin = 0;
        std::uint64_t end = 0;
        char dash = 0;
        std::string rights;
        std::string offset;
        std::string device;
        std::string node;
        std::string path;
        fields >> std::hex >> begin >> dash >> end >> rights >> offset >> device >> node >> std::ws;
        // Takes the rest of the line, so a path may contain blanks. Anonymous memory has no path
        // and the kernel's own areas have names like "[stack]"; both are passed over without
        // ending the current module.
        std::getline(fields, path);
        if (!path.starts_with('/')) {
            continue;
        }
        if (path != modulePath) {
            // Files that are only read as data are no modules.
            if (!modulePath.empty() && !isProgramCode) {
                modules.pop_back();
            }
            modulePath = path;
            isProgramCode = false;
            modules.push_back({ProgramPath(path), begin, 0});
        }
        isProgramCode = isProgramCode || rights.find('x') != std::string::npos;
        // A file is mapped in several pieces, and each one extends the module up to its own end,
        // gaps included. Pieces at 1000-3000 and 5000-6000 (hex) give base 1000 and size 5000.
        modules.back().size = end - modules.back().baseAddress;
    }
    // The loop judges a module when the next one begins, so the last one is judged here.
    if (!modules.empty() && !isProgramCode) {
        modules.pop_back();
    }
    return modules;
}

std::uint64_t GetModulePreferredBase(std::uint64_t moduleBase, std::uint32_t processId) {
    Elf64_Ehdr header{};
    const iovec local{&header, sizeof header};
    const iovec remote{reinterpret_cast<void*>(moduleBase), sizeof header};
    // Reads from the other process without stopping it. A short read counts as failure too, since
    // the header would be incomplete.
    if (process_vm_readv(static_cast<pid_t>(processId), &local, 1, &remote, 1, 0) != sizeof header) return 0;
    // A file of type ET_EXEC has fixed addresses, so where it lies is where it was linked to lie.
    // Shared libraries and position-independent programs are of another type and give 0.
    return std::memcmp(header.e_ident, ELFMAG, SELFMAG) == 0 && header.e_type == ET_EXEC ? moduleBase : 0;
}
