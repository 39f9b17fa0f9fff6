#pragma once

#include <deque>

#include "Win/Cross/Source/files/stream_pc.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/input_block.h"

// A camera may wait a minute for the flash. Meanwhile the user goes on with the windows that leave the
// capture alone: the main window's menus, remote control and the lists of work. All others refuse their input
// at once, for the scope of this object: a click that waited would surprise the user later.
class CFreeWindows {
public:
    // The progress window of a series takes the keys, so that a name would be cut in two.
    explicit CFreeWindows(bool isSeries);
    ~CFreeWindows();

    // Handles what the user does there.
    static void Serve();

private:
    std::deque<CInputBlock> m_blocks;
    const CFileDialogHold m_fileDialogs;
    const CServiceDuringFlush m_service{&CFreeWindows::Serve};
    const bool m_isSeries;
};
