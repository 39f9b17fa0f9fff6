#pragma once

#include <deque>

#include "Win/Cross/Source/files/stream_pc.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/input_block.h"

// While one lives, the name for the next images can't be typed, as all of a series or a film get the same
// one.
class CNameFieldHold {
public:
    explicit CNameFieldHold(bool holds = true);
    ~CNameFieldHold();
    CNameFieldHold(const CNameFieldHold&) = delete;
    CNameFieldHold& operator=(const CNameFieldHold&) = delete;

private:
    const bool m_holds;
    static inline int s_holds = 0;
};

// A camera may wait a minute for the flash. Meanwhile the user goes on with the windows that leave the
// capture alone: the main window's menus, remote control and the lists of work. All others refuse their input
// at once, for the scope of this object: a click that waited would surprise the user later.
class CFreeWindows {
public:
    explicit CFreeWindows(bool isSeries);
    ~CFreeWindows();

    // Handles what the user does there.
    static void Serve();

private:
    const CNameFieldHold m_name;
    std::deque<CInputBlock> m_blocks;
    const CFileDialogHold m_fileDialogs;
    const CServiceDuringFlush m_service{&CFreeWindows::Serve};
};
