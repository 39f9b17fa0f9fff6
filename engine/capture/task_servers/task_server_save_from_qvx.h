#pragma once

// Converts raw capture files into TIFF, JPEG and DNG files, or several of them into one layered document. An
// older file of the destination's name stays as it is until the new one is whole.

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/task_servers/developed_capture.h"
#include "engine/capture/task_servers/task_server_raw_files.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"

struct CTaskContextSaveFromQvx : CTaskContext {
    CTaskContextSaveFromQvx(const CFileSpec& destination, SaveOptions options);

    // The setting may be null for a DNG file.
    void AddFile(const CFileSpec& file, std::unique_ptr<CImageSetting> setting);
    // The pictures that these files had, under their present names: any program may rename a file while it
    // waits or is read.
    std::vector<CFileSpec> FindPictures(std::vector<CFileSpec> files) const;

    // For the main thread.
    std::vector<CFileSpec> m_files;
    std::vector<std::unique_ptr<CImageSetting>> m_settings;
    // Of the pictures that were meant; empty where it is not known.
    std::vector<CDateTime> m_captureDates;
    std::vector<std::uint64_t> m_fileIndices;
    // That were there when the job was ordered.
    std::vector<std::string> m_profiles;
    CFileSpec m_destination;
    // When the job was ordered.
    bool m_isAtTopOfDisk;
    // The file that the user was asked about. Another one of its name stays as it is.
    std::optional<FileVersion> m_replaced;
    // What another job of the queue saves there meanwhile, too.
    bool m_replacesSaved = false;
    SaveOptions m_options;
    // An unprocessed capture keeps its full-size image afterwards.
    bool m_processInPlace = false;
};

// Whether a job that has not ended will write that file.
bool IsSaveDestination(const CTaskManager& tasks, const CFileSpec& file);
// Whether a job that has not ended will read that raw capture file, or reads it.
bool IsSaveSource(const CTaskManager& tasks, const CFileSpec& file);
// The temporary capture that a job which has not ended will read, or reads.
std::optional<CFileSpec> FindTemporarySource(const CTaskManager& tasks);
// Whether a running job saves or develops that raw capture file. Its images must stay where they are until
// then.
bool IsBeingConverted(const CTaskManager& tasks, const CFileSpec& file);
// Returns when none does. Jobs that wait to start are not waited for.
void WaitForConversions(CTaskManager& tasks, const CFileSpec& file);
// The jobs that have not ended find the raw capture file under its new name.
void FollowRename(const CTaskManager& tasks, const CFileSpec& from, const CFileSpec& to);

class CTaskServerSaveFromQvx : public CTaskServerRawFiles {
public:
    // The image data comes with a colour manager, and can read files.
    CTaskServerSaveFromQvx(std::unique_ptr<CImageData> imageData, CCaptureFlow& flow);
    ~CTaskServerSaveFromQvx() override;

protected:
    void LoadTaskThumbnail(CTask& client) override;
    TaskResult CheckTask(CTask& client) override;
    TaskResult RunTask(CTask& client) override;
    void OnProgress(CTask& client) override;
    void FinishTask(CTask& client) override;
    void ReleaseTask(CTask& client) override;
    void OpenResult(CTask& client) override;

private:
    using Context = CTaskContextSaveFromQvx;
    class StagedProgress;
    // A part of the job's progress.
    struct Range {
        double low;
        double high;
    };
    struct Processing {
        CFileSpec file;
        Range range;
    };

    TaskResult Convert(const Context& context, std::uint32_t taskId);
    // Whether the sources are the pictures that were meant. Somebody may give the files other names, also
    // while they are read.
    bool HoldPictures(const Context& context) const;
    // False when nothing is there, or what nobody was asked about.
    bool MayReplace(const Context& context) const;
    // The destination's name gives the format, whatever the target is called.
    TaskResult SaveAs(const Context& context, const CFileSpec& target);
    TaskResult SaveLayers(const Context& context, const CFileSpec& target);
    TaskResult SaveDNG(const Context& context, const CFileSpec& target);
    TaskResult SaveJPEG(const Context& context, const CFileSpec& target);
    TaskResult SaveTIFF(const Context& context, const CFileSpec& target);
    // The location tells on which volume the output lies.
    TaskResult SaveFile(const Context& context, std::size_t index, CStream& output, const CFileSpec& location,
                        Range range);
    // Null when it failed or was cancelled.
    std::unique_ptr<CStream> Develop(CRawImageFile& file, bool mayCrop);
    void DevelopNextAhead();
    bool HasRoom(const CFileSpec& location);
    // Without them a picture is written in other colours than were ordered.
    bool HasProfiles(const Context& context) const;
    TaskResult WriteImage(CStream& output, const CFileSpec& location);
    void SetProcessing(std::optional<Processing> processing);
    void EndExport(const Context& context, bool written);

    // The present job's files; worker only while it runs.
    std::vector<CFileSpec> m_sources;
    CImageCorrection m_correction;
    CImageDescription m_description;
    std::unique_ptr<CImageData> m_pImageData;
    // The image data's.
    StagedProgress* m_progress;
    // By path, what the jobs have saved; worker only.
    std::map<std::string, FileVersion> m_saved;
    std::mutex m_processingGuard;
    std::optional<Processing> m_processing;

    // The job that waits behind the present one, if it will develop a capture.
    struct NextJob {
        CFileSpec file;
        CImageDescription description;
    };
    // The present job's capture; worker only.
    std::unique_ptr<CDevelopmentAhead> m_begun;
    std::mutex m_nextGuard;
    std::optional<NextJob> m_next;
    std::unique_ptr<CDevelopmentAhead> m_nextBegun;
};
