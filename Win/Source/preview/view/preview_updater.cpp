/*
 * Recolours the visible part of the preview on a thread of lowest priority while an adjustment is
 * under way. AttachPreview copies the pixels, ApplyLUT stores the newest tables and wakes the
 * thread, and each pass maps the unchanged copy into the picture, so adjustments don't pile up.
 * The tables have a lock of their own, so ApplyLUT doesn't wait for a pass.
 */
#include "Win/Source/preview/view/preview_updater.h"

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "engine/foundation/application/application_services.h"

CPreviewUpdater::CPreviewUpdater() {
    CreatePreviewUpdateThread();
}

CPreviewUpdater::~CPreviewUpdater() {
    // The thread uses the members, so it has to end before they are destroyed.
    m_bActive = false;
    m_hThread.RequestStop();
    WaitForManagedThread(m_hThread);
}

// Without the thread an adjustment shows only after the real rendering.
void CPreviewUpdater::CreatePreviewUpdateThread() {
    const auto procedure = [this] {
        RunWorker();
        return 0u;
    };
    CreateManagedThread(m_hThread, "CPreviewUpdater::CreatePreviewUpdateThread", procedure, {}, {},
                        kThreadPriorityLowest);
}

void CPreviewUpdater::AttachPreview(CPreview& view) {
    if (m_bActive) return;
    try {
        // The flag is set only after a complete copy; when memory runs out it stays false and
        // passes do nothing.
        m_bActive = TakeBackup(view);
    } catch (const std::bad_alloc&) {
        ReportCurrentException(__FILE__, __LINE__);
    }
}

bool CPreviewUpdater::TakeBackup(CPreview& view) {
    const std::lock_guard lock(m_backupLock);
    m_rcBackup = view.GetVisibleOffScreenRect();
    m_backup.resize(std::size_t{CImageDIB::kPixelBytes} * m_rcBackup.Width() * m_rcBackup.Height());
    m_pSourceDIB = &view.GetImageDIB();
    m_pView = &view;
    return m_pSourceDIB->CopyRectTo(m_backup, m_rcBackup);
}

void CPreviewUpdater::ApplyLUT(const LevelTables& tables) {
    {
        const std::lock_guard lock(m_tablesLock);
        m_tables = tables;
        ++m_nPending;
    }
    m_hEvent.SetEvent();
}

void CPreviewUpdater::EndAdjustment() {
    // The order matters: the lock waits for a running pass, and a pass that gets the lock later
    // finds the flag cleared.
    m_bActive = false;
    const std::lock_guard passHasEnded(m_backupLock);
}

void CPreviewUpdater::RunWorker() {
    bool abandoned = false;
    while (m_hEvent.LockUnlessStopped() == WaitResult::Signalled && !IsAppQuitting()) {
        // Never twice in a row, or a fast hand would see nothing at all.
        abandoned = !RedrawVisibleArea(!abandoned);
    }
}

LevelTables CPreviewUpdater::TakeTables() {
    const std::lock_guard lock(m_tablesLock);
    m_nPending = 0;
    return m_tables;
}

bool CPreviewUpdater::RedrawVisibleArea(bool mayAbandon) {
    const std::lock_guard lock(m_backupLock);
    if (!m_bActive) return true;
    const PixelLookup lookup(TakeTables());
    CSingleLock pictureLock(&m_pSourceDIB->GetMutex(), true);
    // The picture may have become smaller since the copy was taken, and writing the old rectangle
    // would then run past its pixels.
    if ((m_rcBackup & m_pSourceDIB->GetRect()) != m_rcBackup) return true;

    const std::size_t rowBytes = std::size_t{CImageDIB::kPixelBytes} * m_rcBackup.Width();
    const std::size_t pitch = m_pSourceDIB->GetRowBytes();
    std::uint8_t* const corner = m_pSourceDIB->GetBits() + pitch * m_rcBackup.top +
                                 std::size_t{CImageDIB::kPixelBytes} * m_rcBackup.left;
    for (int row = 0; row < m_rcBackup.Height(); ++row) {
        // Two newer sets must have come before a pass gives up. Their ApplyLUT calls also set the
        // event, which starts the next pass.
        if (mayAbandon && m_nPending > 1) return false;
        lookup.Apply(std::span(m_backup).subspan(row * rowBytes, rowBytes), corner + row * pitch);
    }
    // DrawWhole needs the same mutex, so it is released before the repaint is requested.
    pictureLock.Unlock();
    m_pView->Invalidate(false);
    return true;
}
