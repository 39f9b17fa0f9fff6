#pragma once

// Reads the folder of a browser, and renders the thumbnails of its files into the cache.

#include <map>
#include <string>

#include "engine/capture/browser/thumbnail_handler.h"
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

    FolderContents m_contents;
    bool m_cancelled = false;
};

class CTaskServerImageFileReader : public CTaskServer {
public:
    CTaskServerImageFileReader() : CTaskServer("ImageFile Reader", TaskKind::kReadImageFiles) {}

protected:
    TaskResult CheckTask(CTask& client) override;
    TaskResult RunTask(CTask& client) override;
    void FinishTask(CTask& client) override;
    void ReleaseTask(CTask& client) override;

private:
    TaskResult ReadDirectory(CTask& client);
    TaskResult ReadThumbnail(CTask& client);
};
