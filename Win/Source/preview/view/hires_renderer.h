#pragma once

// The region worker of high-resolution mode: renders the visible area first, then the rest of the picture in
// bands, all with the settings as they were when the picture was begun. It gets one region at a time, so
// between TakeFinished and Continue nothing writes into the target. The view owns it. Main thread only.

#include "Win/Cross/Source/imaging/buffer_handler_pc.h"
#include "Win/Cross/Source/imaging/image_converter_offscreen_pc.h"
#include "Win/Cross/Source/windows/region_pc.h"
#include "Win/Source/preview/view/preview_image_dib.h"
#include "engine/pipeline/lines/frozen_settings.h"

class CHiresRenderer {
public:
    // Nothing is owned.
    struct Job {
        const std::uint16_t* source = nullptr;
        CSize sourceSize;
        // The clipped pixels to be marked; may be null.
        const CBitMap32Buffer* mask = nullptr;
        CSize targetSize;
        Orientation orientation;

        bool operator==(const Job&) const = default;
    };

    explicit CHiresRenderer(const CLineSettings& settings);

    // The corrections must be prepared. The target has the job's size, and stays as it is until Reset.
    void Begin(const Job& job, CImageDIB& target);
    bool HasJob(const Job& job) const { return job == m_job; }
    // Both return when the worker is idle. The first also forgets the job and what is finished.
    void Reset();
    void Pause();

    // The region that the worker has finished since the last call, or an empty one.
    CRect TakeFinished();
    // Gives an idle worker its next region.
    void Continue(const CRect& visible);
    bool IsRendered(const CRect& rect) const;
    bool IsWorking() const { return m_handler.HasPendingRegions(true); }
    bool IsComplete() const { return m_job.source && m_nextBand >= m_job.targetSize.cy; }
    const CImageConverter& GetConverter() const { return m_converter; }

private:
    CRect GetNextBand() const;

    const CLineSettings& m_current;
    std::unique_ptr<const CFrozenSettings> m_frozen;
    CImageConverterOffscreenPC m_converter;
    CBufferHandlerPC m_handler;
    Job m_job;
    // The handler's own record won't do: it counts the gaps between finished regions as finished.
    CRegionPC m_rendered;
    // All rows above it are finished.
    int m_nextBand = 0;
};
