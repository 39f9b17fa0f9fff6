#pragma once

#include <deque>

#include "platform/window/input_block.h"

// Keeps the user out of the tool windows for a scope, but for those that are there to watch and stop the
// work. Their controls would change the settings that the work reads, or begin work of their own.
class CToolWindowsLock {
public:
    CToolWindowsLock();

private:
    std::deque<CInputBlock> m_blocks;
};
