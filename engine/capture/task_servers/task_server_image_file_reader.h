#pragma once

// Reads the folder of a browser, and renders the thumbnails of its files into the cache.

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_server.h"

class CColorManager;

struct CTaskContextImageFileReader : CTaskContext {
    enum class Mode { kFolder, kThumbnail };

    // The colour manager may be null.
    CTaskContextImageFileReader(CThumbnailHandler& handler, CColorManager* colorManager, Mode mode,
                                const CFileSpec& fileSpec);
    ~CTaskContextImageFileReader() override;

    CThumbnailHandler& m_handler;
    CColorManager* const m_pColorManager;
    const Mode m_mode;
    const CFileSpec m_fileSpec;

    // What the model lists when the job starts, by path: the worker never looks into the model itself.
    std::map<std::string, CDateTime> m_listedDates;
    bool m_wantsDNG = false;

    // The folder in pieces, in its order. The main thread takes those that are read, so that the list of a
    // slow folder grows meanwhile.
    std::mutex m_guard;
    std::vector<std::optional<FolderContents>> m_pieces;
    std::size_t m_nextPiece = 0;
    std::uint64_t m_lastListed = 0;

    // The file with its thumbnail, for the listed image to take over.
    std::unique_ptr<CRawImageFile> m_thumbnailReader;
    PicturePart m_crop;
    bool m_cancelled = false;
};

class CTaskServerImageFileReader : public CTaskServer {
public:
    CTaskServerImageFileReader() : CTaskServer("ImageFile Reader", TaskKind::kReadImageFiles) {}

protected:
    TaskResult CheckTask(CTask& client) override;
    TaskResult RunTask(CTask& client) override;
    void OnProgress(CTask& client) override;
    void FinishTask(CTask& client) override;
    void ReleaseTask(CTask& client) override;

private:
    TaskResult ReadDirectory(CTask& client);
    TaskResult ReadThumbnail(CTask& client);
};
