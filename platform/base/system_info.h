// What the program may know about the system it runs on. The figures use no heap, so that a crash report can
// hold them too.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/base/string.h"

struct SystemVersion {
    enum class Platform { Win32s, Windows, WindowsNT };

    Platform platform = Platform::WindowsNT;
    std::uint32_t major = 5;
    std::uint32_t minor = 1;
    std::uint32_t build = 2600;
    CString servicePack = "Service Pack 3";
};

// The system whose paths through the program are taken: XP, unless a test sets another. Nothing when the
// version cannot be read, which only a test brings about.
std::optional<SystemVersion> GetSystemVersion();
void SetSystemVersion(std::optional<SystemVersion> version);

// In bytes.
struct MemoryStatus {
    std::uint32_t percentInUse = 0;
    std::uint64_t totalPhysical = 0;
    std::uint64_t availablePhysical = 0;
    std::uint64_t totalPageFile = 0;  // memory and swap together
    std::uint64_t availablePageFile = 0;
    std::uint64_t totalVirtual = 0;
    std::uint64_t availableVirtual = 0;
    std::uint64_t availableExtendedVirtual = 0;
};
bool GetMemoryStatus(MemoryStatus& status);

struct HardwareInfo {
    std::uint32_t oemId = 9;  // the processor's architecture: 9 means 64 bits
    std::uint32_t processorCount = 0;
    std::uint32_t processorType = 8664;
    std::uint32_t pageSize = 0;
    std::uint64_t minimumApplicationAddress = 0;
    std::uint64_t maximumApplicationAddress = 0;
    std::uint64_t activeProcessorMask = 0;
};
HardwareInfo GetHardwareInfo();

enum ProcessorFeature : std::uint32_t {
    kProcessorMMX = 1,
    kProcessorSSE = 2,
    kProcessorSSE2 = 4,
    kProcessor3DNow = 8,
};
struct ProcessorInfo {
    char vendor[13] = "";  // "GenuineIntel", for example
    // What the processor reports, and what of it the system lets programs use.
    std::uint32_t processorFeatures = 0;
    std::uint32_t systemFeatures = 0;
};
// Returns the processor's features, and tells the rest to whom it concerns.
std::uint32_t DetectProcessor(ProcessorInfo* processor = nullptr);

// The language id of the user's texts, 1033 for English.
std::uint16_t GetUserLanguage();

CString GetUserName();
CString GetComputerName();

std::uint32_t GetCurrentProcessId();

struct ProcessInfo {
    std::uint32_t id = 0;
    std::uint32_t parentId = 0;
    std::uint32_t threadCount = 0;
    CString name;  // the program's, of which the system keeps 15 bytes
};
// Everybody's, as far as this user may see them.
std::vector<ProcessInfo> ListProcesses();

struct ModuleInfo {
    CString path;
    std::uint64_t baseAddress = 0;
    std::uint64_t size = 0;
};
// The programs and libraries in a process's memory, by address. Empty when the process is gone or not ours.
std::vector<ModuleInfo> ListModules(std::uint32_t processId);
// The address that a loaded module was linked for; 0 for one that may lie anywhere, or can't be read.
std::uint64_t GetModulePreferredBase(std::uint64_t moduleBase, std::uint32_t processId);
