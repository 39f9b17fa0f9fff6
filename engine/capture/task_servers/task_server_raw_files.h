#pragma once

// What the servers share that work on stored captures.

#include "engine/foundation/file_spec.h"
#include "engine/rawfiles/tasks/task_server.h"

class CCaptureFlow;
class CRawImageFile;
class CStream;
class CXRect;

inline constexpr const char* kTaskFailedText = "Errors occured!";

class CTaskServerRawFiles : public CTaskServer {
protected:
    // The controller owns the task manager and so outlives the server.
    CTaskServerRawFiles(std::string name, TaskKind kind, CCaptureFlow& flow)
        : CTaskServer(std::move(name), kind), m_flow(flow) {}

    // On the worker: develops a capture at full size, into the stream or for null into its own file. False
    // when that failed or was cancelled.
    bool ProcessCapture(CRawImageFile& file, CStream* output, const CXRect* crop, CProgress& progress);

    // On the main thread.
    static void LoadThumbnail(CTask& client, const CFileSpec& file);
    void ShowProcessingProgress(const CFileSpec& file, double fraction);
    // Tells the browser and the preview that a job has finished with the file.
    void RefreshFile(const CFileSpec& file);

    CCaptureFlow& m_flow;
};
