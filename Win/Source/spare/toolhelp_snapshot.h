#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/base/system_info.h"

enum SnapshotFlag : std::uint32_t { TH32CS_SNAPPROCESS = 2, TH32CS_SNAPMODULE = 8 };

// The system's processes, and the modules of one of them, as they were at one moment.
class CToolhelpSnapshot {
public:
    CToolhelpSnapshot() = default;
    explicit CToolhelpSnapshot(std::uint32_t flags, std::uint32_t processId = 0) { Open(flags, processId); }

    // The modules are this process's when the id is 0. Without flags, or when the modules cannot be read,
    // there is no snapshot afterwards.
    void Open(std::uint32_t flags, std::uint32_t processId = 0);
    void Close() { m_snapshot.reset(); }
    // Returns whether there is a snapshot now.
    bool Reopen(std::uint32_t flags, std::uint32_t processId = 0);

    // False, and nothing changed, after the last one.
    bool FirstProcess(ProcessInfo& process);
    bool NextProcess(ProcessInfo& process);
    bool FirstModule(ModuleInfo& module);
    bool NextModule(ModuleInfo& module);

private:
    struct Snapshot {
        std::vector<ProcessInfo> processes;
        std::vector<ModuleInfo> modules;
        std::size_t nextProcess = 0;
        std::size_t nextModule = 0;
    };
    std::optional<Snapshot> m_snapshot;
};
