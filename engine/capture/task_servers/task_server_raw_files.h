#pragma once

// What the servers share that work on stored captures.

#include <span>

#include "engine/foundation/streams/file_spec.h"
#include "engine/rawfiles/tasks/task_server.h"

class CCaptureFlow;
class CRawImageFile;
class CXRect;

inline constexpr const char* kTaskFailedText = "Errors occured!";
// In the group kMessMiscErrors.
inline constexpr std::int32_t kFileNotOpenedText = 1;

class CTaskServerRawFiles : public CTaskServer {
protected:
    // The controller owns the task manager and so outlives the server.
    CTaskServerRawFiles(std::string name, TaskKind kind, CCaptureFlow& flow)
        : CTaskServer(std::move(name), kind), m_flow(flow) {}

    // On the worker: develops a region of a capture at full size into 16-bit RGB rows, or without room for
    // them all of it into its own file. False when that failed or was cancelled.
    bool ProcessCapture(CRawImageFile& file, std::span<std::uint16_t> output, const CXRect* region,
                        CProgress& progress);
    // The same on any thread that holds the capture lock.
    bool Render(CRawImageFile& file, std::span<std::uint16_t> output, const CXRect* region,
                CProgress& progress);

    // On the main thread.
    static void LoadThumbnail(CTask& client, const CFileSpec& file);
    void ShowProcessingProgress(const CFileSpec& file, double fraction);
    // Tells the browser and the preview that a job has finished with the file.
    void RefreshFile(const CFileSpec& file);

    CCaptureFlow& m_flow;
};
