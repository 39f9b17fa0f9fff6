/*
 * Pairs a task that carries nothing but its file with the server that works on it, which gets the
 * development itself from CTaskServerRawFiles.
 */
#pragma once

// Develops stored camera captures at full size, each into its own file.

#include "engine/capture/task_servers/task_server_raw_files.h"

struct CTaskContextPreprocess : CTaskContext {
    explicit CTaskContextPreprocess(const CFileSpec& file)
        : CTaskContext(TaskKind::kPreprocess), m_file(file) {}

    // Held by value, so the task does not depend on the caller's object while it waits.
    CFileSpec m_file;
};

class CTaskServerPreprocess : public CTaskServerRawFiles {
public:
    explicit CTaskServerPreprocess(CCaptureFlow& flow)
        : CTaskServerRawFiles("Preprocess", TaskKind::kPreprocess, flow) {}

protected:
    void LoadTaskThumbnail(CTask& client) override;
    TaskResult RunTask(CTask& client) override;
    void OnProgress(CTask& client) override;
    void FinishTask(CTask& client) override;
    void OpenResult(CTask& client) override;
};
