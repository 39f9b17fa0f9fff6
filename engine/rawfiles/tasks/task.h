#pragma once

// One background job as the main thread sees it: what is to be done, how far it is and how it ended. The task
// manager owns it; a task server does the work on its own thread. Only the context may be used on that
// thread.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/foundation/time/date_time.h"

class CTaskServer;
class CThreadMessage;

// Each kind of job has one server.
enum class TaskKind : std::int32_t {
    kPreprocess = 3,
    kSave = 4,
    kReadImageFiles = 5,
    kReadCalibrations = 6,
};

enum TaskState : std::int32_t {
    kTaskNotStarted = 0,
    kTaskActive = 1,
    kTaskSucceeded = 2,
    // Also refused or cancelled.
    kTaskFailed = 3,
};

// How a job ended. A save job may also end with a ScanStatus.
enum class [[nodiscard]] TaskResult : std::int16_t{
    kDiskMissing = -10,
    kProfileMissing = -9,
    // These three concern the images of a layered document.
    kLayersDiffer = -8,
    kLayersTooLarge = -7,
    kTooManyLayers = -5,
    kNotARawFile = -3,
    kFileNotRead = -2,
    kFailed = -1,
    kOK = 0,
    // Also raw processing or a reading of calibrations that failed.
    kCancelled = 1,
    kDiskFull = 14,
    kImageNotOpened = 16,
};

// Describes a job; each server has a derived class.
class CTaskContext {
public:
    explicit CTaskContext(TaskKind kind) : m_kind(kind) {}
    virtual ~CTaskContext() = default;
    TaskKind GetKind() const { return m_kind; }

private:
    const TaskKind m_kind;
};

class CTask {
public:
    // A small picture of the job's file for the task list, 3 bytes a pixel.
    struct Thumbnail {
        std::int32_t width = 0;
        std::int32_t height = 0;
        std::vector<std::uint8_t> pixels;
    };

    CTask(std::uint32_t id, std::string name, std::unique_ptr<CTaskContext> context, CTaskServer& server,
          std::int32_t userFlag, const CDateTime& created);
    CTask(const CTask&) = delete;
    CTask& operator=(const CTask&) = delete;

    std::uint32_t GetId() const { return m_id; }
    const std::string& GetName() const { return m_name; }
    TaskKind GetKind() const { return m_pContext->GetKind(); }
    CTaskContext& GetContext() const { return *m_pContext; }
    CTaskServer& GetServer() const { return m_server; }
    std::int32_t GetUserFlag() const { return m_userFlag; }

    TaskState GetState() const { return m_state; }
    bool HasEnded() const { return m_state == kTaskSucceeded || m_state == kTaskFailed; }
    // From 0 to 1.
    float GetProgress() const { return m_progress; }
    TaskResult GetResultCode() const { return m_resultCode; }
    const std::string& GetStatusText() const { return m_statusText; }
    // What the user has to know of a job although it has succeeded.
    const std::string& GetNote() const { return m_note; }
    void SetNote(std::string note) { m_note = std::move(note); }
    const CDateTime& GetCreated() const { return m_created; }
    const Thumbnail& GetThumbnail() const { return m_thumbnail; }
    void SetThumbnail(std::int32_t width, std::int32_t height, std::span<const std::uint8_t> pixels);

    // For a double click in the task list.
    void OpenResult();

private:
    friend class CTaskManager;

    // Hands the job to its idle server, unless that refuses it.
    void Run(const CDateTime& now);
    // Handles the replies that have arrived; with `wait` it first blocks for one. True when there were any.
    bool ProcessMessages(bool wait = false);
    void Cancel(bool wait);
    // Ends a job that has not started.
    void Drop();
    void OnDone(const CThreadMessage& reply);
    void OnProgress(const CThreadMessage& reply);
    void EndCancelled(TaskResult result);
    void Finish(TaskState state);

    const std::uint32_t m_id;
    const std::string m_name;
    const std::unique_ptr<CTaskContext> m_pContext;
    CTaskServer& m_server;
    const std::int32_t m_userFlag;
    CDateTime m_created;
    CDateTime m_started;
    CDateTime m_ended;
    float m_progress = 0.0f;
    TaskState m_state = kTaskNotStarted;
    TaskResult m_resultCode = TaskResult::kOK;
    std::string m_statusText;
    std::string m_note;
    Thumbnail m_thumbnail;
};

// The status of a job that the user stopped.
inline constexpr const char* kTaskCancelledText = "Cancelled";
// Tasks share their log level with the thumbnail browser.
inline constexpr std::uint32_t kDebugLogTasks = 64;
