/*
 * Copies the process and module lists once and then hands them out entry by entry. Open fills a
 * local snapshot and keeps it only when complete; the First methods rewind a position, the Next
 * methods advance it. Processes and modules have separate positions, so the two walks can be
 * interleaved.
 */
#include "Win/Source/spare/toolhelp_snapshot.h"

#include <utility>

template <class Entry>
static bool TakeNext(const std::vector<Entry>& entries, std::size_t& next, Entry& entry) {
    if (next >= entries.size()) return false;
    entry = entries[next++];
    return true;
}

void CToolhelpSnapshot::Open(std::uint32_t flags, std::uint32_t processId) {
    Close();
    // The old snapshot is already closed, so zero flags leave none.
    if (flags == 0) return;
    Snapshot snapshot;
    if (flags & TH32CS_SNAPPROCESS) snapshot.processes = ListProcesses();
    if (flags & TH32CS_SNAPMODULE) {
        snapshot.modules = ListModules(processId == 0 ? GetCurrentProcessId() : processId);
        // An empty module list counts as a failure. With flags 10, which ask for both lists, the
        // processes just read are dropped too.
        if (snapshot.modules.empty()) return;
    }
    m_snapshot = std::move(snapshot);
}

bool CToolhelpSnapshot::Reopen(std::uint32_t flags, std::uint32_t processId) {
    Close();
    Open(flags, processId);
    return m_snapshot.has_value();
}

bool CToolhelpSnapshot::FirstProcess(ProcessInfo& process) {
    if (m_snapshot) m_snapshot->nextProcess = 0;
    return NextProcess(process);
}

bool CToolhelpSnapshot::NextProcess(ProcessInfo& process) {
    return m_snapshot && TakeNext(m_snapshot->processes, m_snapshot->nextProcess, process);
}

bool CToolhelpSnapshot::FirstModule(ModuleInfo& module) {
    if (m_snapshot) m_snapshot->nextModule = 0;
    return NextModule(module);
}

bool CToolhelpSnapshot::NextModule(ModuleInfo& module) {
    return m_snapshot && TakeNext(m_snapshot->modules, m_snapshot->nextModule, module);
}
