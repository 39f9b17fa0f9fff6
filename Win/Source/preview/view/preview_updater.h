#pragma once

// Lets the preview follow a slider at once: it keeps a copy of the visible part of the picture, and its
// thread writes that copy back through three lookup tables. The next real rendering ends the adjustment. The
// preview window owns it, and deletes it or calls EndAdjustment before the view goes.

#include <atomic>
#include <mutex>
#include <vector>

#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/view/pixel_lookup.h"
#include "platform/base/thread.h"

class CPreviewUpdater {
public:
    CPreviewUpdater();
    ~CPreviewUpdater();

    // Whether the display's gamma ramp could show an adjustment. No desktop that we run on lends it.
    static constexpr bool HasRealTimeVideo() { return false; }

    // Begins an adjustment by taking the copy, unless one is under way.
    void AttachPreview(CPreview& view);
    void ApplyLUT(const LevelTables& tables);
    bool IsActive() const { return m_bActive; }
    // Returns when the thread has let go of the picture, which stays as it is.
    void EndAdjustment();

private:
    void CreatePreviewUpdateThread();
    bool TakeBackup(CPreview& view);
    void RunWorker();
    LevelTables TakeTables();
    // False when it gave up for newer tables.
    bool RedrawVisibleArea(bool mayAbandon);

    CThread m_hThread;
    CEvent m_hEvent;
    std::atomic<bool> m_bActive = false;
    // Sets of tables that have come since the running pass took its own.
    std::atomic<int> m_nPending = 0;

    std::mutex m_tablesLock;
    LevelTables m_tables{};

    // Held for a whole pass; guards all below. It comes before the picture's mutex.
    std::mutex m_backupLock;
    std::vector<std::uint8_t> m_backup;
    CRect m_rcBackup;
    CImageDIB* m_pSourceDIB = nullptr;
    CWnd* m_pView = nullptr;
};
